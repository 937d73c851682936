#pragma once

#include <cstdint>

namespace Velmar {

// A flag of DBSession::OpenFileUser, beside those of HBFile: 100 when nobody in the process has the file open.
constexpr std::uint32_t kOpenIfInUse = 0x4000;

}  // namespace Velmar
