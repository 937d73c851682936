#pragma once

#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// Lets fields have formulas. The engine's controller does this when it starts.
void InstallFormulas();

// See DBFormulaContext::SetContext.
bool SetFormulaContext(HBPosition const& node, HBAbstractKey const& key, HBSerialKey<5> const& context);

}  // namespace Velmar
