#pragma once

#include "support/File.h"

namespace Velmar {

// While a process opens or closes a file, its locks there come and go, and keep off others who could have the file a moment later. As long as
// this lives they know it, also in other processes, and try again. It ends with its process. Where a folder takes no locks nobody learns
// of it.
class BriefUse {
public:
  explicit BriefUse(File const& file);
  ~BriefUse();
  BriefUse(BriefUse const&) = delete;
  BriefUse& operator=(BriefUse const&) = delete;

  bool HasOthers() const noexcept;  // who open or close the same file

private:
  std::int64_t const mPlace;
  // Of the file's folder, where it meets no lock of the file. Those of one description don't keep off each other.
  int const mFolder;
};

}  // namespace Velmar
