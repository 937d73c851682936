#pragma once

#include <cstdint>

#include "support/Directory.h"

namespace Velmar {

// The folders that sessions have for temporary files. Other processes have sessions of the same numbers, and so names don't tell whose a
// folder is. But each is locked for as long as it is used, and that the system ends with its process.
class SessionFolders {
public:
  static bool Hold(std::uint32_t session, Directory const& folder);  // false: somebody else has or deletes it
  static void LetGo(std::uint32_t session);
  static void DeleteIfLeft(Directory& folder);
};

}  // namespace Velmar
