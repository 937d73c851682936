#pragma once

#include <cstdint>

namespace Velmar {

// Flags of DBSession::OpenFileUser, beside those of HBFile.
constexpr std::uint32_t kOpenIfInUse = 0x4000;       // 100 when nobody in the process has the file open
constexpr std::uint32_t kOpenForReference = 0x8000;  // the application has not opened it itself
constexpr std::uint32_t kWasEncrypted = 0x40000;     // the connection to its host, when the session was saved
// Not asked for, but noted beside them: somebody else has taken the place of the session's user here, or where the file was opened from.
constexpr std::uint32_t kHasOtherUser = 0x10000;
// Somebody still has the file, such as a window, after all that referred to it was closed. Whoever refers to it next logs in. What is
// opened from there is his, too: it may refer back to the file, in which he goes on as he was.
constexpr std::uint32_t kIsLeft = 0x80000;
// Of a file, noted like that: its path named no host, and whoever nearby has one of that name has answered.
constexpr std::uint32_t kIsAnybodys = 0x20000;

}  // namespace Velmar
