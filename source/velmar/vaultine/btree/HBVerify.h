#pragma once

#include "HBFile.h"

namespace Velmar {

// Checks every page of an open file, its links and its index. 0 when all is sound or was set right, 805 when
// it is damaged, 1 when cancelled. Findings go to the debug output and, as engine events, to the application.
Error VerifyFilePages(HBFile& file, HVerifyStats* stats);

}  // namespace Velmar
