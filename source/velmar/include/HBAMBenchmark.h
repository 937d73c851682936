#pragma once

#include <cstdint>

#include "support/Export.h"

namespace Velmar {

class DBFileUser;

// Measures the tree of an open file by 26 tests at three depths, and prints their milliseconds at level 2. The file stays as
// it is. With the usual number of operations it takes some minutes.
VELMAR_EXPORT void Benchmark_HBAM(DBFileUser& fileUser, std::uint32_t operations = 2500000);

}  // namespace Velmar
