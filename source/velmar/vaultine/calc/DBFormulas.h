#pragma once

#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// Lets fields have formulas. The engine's controller does this when it starts.
void InstallFormulas();

}  // namespace Velmar
