#pragma once

#include "HBFile.h"
#include "support/MemoryReserve.h"

namespace Velmar {

// A change that reaches the disk as one, whatever its size: after a kill or a power cut the file has all that
// was done while this existed, or nothing. It holds the file's storage lock, and no flush can part it; what
// the cache has no room for waits beside the file. Changes may lie within each other, and the outermost
// counts. Not for use with a flush, a verification or a close of the same file inside.
class HBWholeChange {
public:
  explicit HBWholeChange(HBFile* file) : mFile(file) {  // null: there is nothing to hold
    if (mFile) mFile->BeginWholeChange();
  }
  ~HBWholeChange() { static_cast<void>(End()); }
  HBWholeChange(HBWholeChange const&) = delete;
  HBWholeChange& operator=(HBWholeChange const&) = delete;

  // Lets go of the file. Answers the error for which it was closed by force, since before or in the midst of
  // the change: nothing of that will ever be on the disk.
  Error End() {
    HBFile* const file = std::exchange(mFile, nullptr);
    return file ? file->EndWholeChange() : Error(0);
  }

private:
  MemoryReserve const mReserve;
  HBFile* mFile;
};

}  // namespace Velmar
