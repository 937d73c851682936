#pragma once

#include "HBFile.h"

namespace Velmar {

// Holds a file's storage lock until the end of its block. Make it before the walker that works under it.
class FileLock {
public:
  explicit FileLock(HBFile const* file) : mFile(file) {
    if (mFile) mFile->WriterGrab();
  }
  ~FileLock() { Release(); }
  FileLock(FileLock const&) = delete;
  FileLock& operator=(FileLock const&) = delete;

  void Release() {
    if (HBFile const* const file = std::exchange(mFile, nullptr)) file->WriterRelease();
  }

private:
  HBFile const* mFile;
};

}  // namespace Velmar
