#pragma once

#include <cstdint>

#include "support/Directory.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

// The logs of other runs, below one folder: those that were kept for files which have not been opened since, and the
// ones that processes write just now, since a file may have been taken from one that still runs. Reading changes
// none of them.
class TLOldLogs {
public:
  static constexpr std::uint32_t kMostFiles = 32;  // of one log
  static unistring NameOf(std::uint32_t number);
  static constexpr char16_t const* kClaimName = u"restore.lock";

  // The file that claims a folder also has a random number, by which the folder is known again: 0 when it has none.
  static std::uint64_t GetNumber(Directory const& folder);
  static Error PutNumber(File& claim);

  // Moves the log that a process has left in its own folder to the archive, if it holds anything.
  static Error KeepAside(Directory const& from, Directory const& folder);
  // Those whose files have all been opened, and those whose missing files have had a month to come back.
  static void DropNeedless(Directory const& folder);
  // Where a file lay when its last group was logged.
  static UniversalPath FindPlace(Directory const& folder, std::uint64_t file, std::uint64_t opening);
  // Brings a file forward, and counts its pages that were logged. An error when a log is damaged, or its folder
  // can't be found: the file stays as it was, for another attempt.
  static Error Recover(HBFile& file, HBLoggedOpening& opening, bool writes, std::uint32_t& pages);
};

}  // namespace Velmar
