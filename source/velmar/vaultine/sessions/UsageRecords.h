#pragma once

#include <cstdint>

namespace Velmar {

class DBFileUser;

constexpr std::uint32_t kOpenWithoutNotingUsage = 0x800;  // a flag of DBSession::OpenFileUser

// Notes in a file that has been changed by what: versions of the application, platforms, and builds of the engine. For whoever is
// to find out later what is wrong with it.
void NoteUsage(DBFileUser const& fileUser);

}  // namespace Velmar
