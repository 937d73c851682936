#pragma once

#include <cstdint>

namespace Velmar {

// Flags of DBSession::OpenFileUser, beside those of HBFile.
constexpr std::uint32_t kOpenIfInUse = 0x4000;       // 100 when nobody in the process has the file open
constexpr std::uint32_t kOpenForReference = 0x8000;  // the application has not opened it itself

}  // namespace Velmar
