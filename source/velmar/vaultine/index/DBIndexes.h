#pragma once

#include "DBError.h"

namespace Velmar {

class DBField;

// Lets commits keep the indexes of their tables up to date, and fields build theirs. The engine's controller
// does this when it starts.
void InstallIndexes();

}  // namespace Velmar
