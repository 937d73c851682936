#pragma once

#include "HBFile.h"
#include "support/LockOrder.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFileLock.h"

namespace Velmar {

// Holds a file's storage lock until the end of its block. Make it before the walker that works under it.
class FileLock {
public:
  explicit FileLock(HBFile const* file) : mFile(file) {
    if (!mFile) return;
    const_cast<HBFile*>(mFile)->MakeRoomInCache();
    mFile->WriterGrab();
  }
  // For somebody who will flush the file with it: then nobody can wait for those that were changed together with this one.
  FileLock(HBFile* file, HCacheMgr& cache) : mFile(file) { cache.GrabWithoutJointChanges(*file); }
  ~FileLock() { Release(); }
  FileLock(FileLock const&) = delete;
  FileLock& operator=(FileLock const&) = delete;

  void Release() {
    if (HBFile const* const file = std::exchange(mFile, nullptr)) file->WriterRelease();
  }

private:
  HBFile const* mFile;
};

// Shares a file's storage lock with others that work in single pages, until the end of its block. Where files
// have no lock of their own it takes the engine's.
class FileShare {
public:
  explicit FileShare(HBFile const* file) : mFile(file) {
    const_cast<HBFile*>(mFile)->MakeRoomInCache();
    LockOrder::BeganToShareFile();
    if (HBEngine::sEngine->MultithreadedAccess()) {
      mCell = mFile->mFileLock->Share();
    } else {
      mFile->WriterGrab();
    }
  }
  ~FileShare() {
    if (HBEngine::sEngine->MultithreadedAccess()) {
      mFile->mFileLock->Leave(mCell);
    } else {
      mFile->WriterRelease();
    }
    LockOrder::EndedToShareFile();
  }
  // Whether others work in the file at the same time.
  bool IsShared() const noexcept { return mCell != nullptr; }
  // True when it is time to take the whole file and split such pages.
  bool NoteOutgrownPage(std::uint32_t page) const { return mFile->mFileLock->NoteOutgrownPage(page); }
  FileShare(FileShare const&) = delete;
  FileShare& operator=(FileShare const&) = delete;

private:
  HBFile const* const mFile;
  HFileLock::Cell* mCell = nullptr;
};

// While a thread verifies or recovers a file, pages that it finds damaged don't close it.
class RecoverMark {
public:
  explicit RecoverMark(HBFile& file) : mFile(file) { mFile.SetInRecoverCode(true); }
  ~RecoverMark() { mFile.SetInRecoverCode(false); }
  RecoverMark(RecoverMark const&) = delete;
  RecoverMark& operator=(RecoverMark const&) = delete;

private:
  HBFile& mFile;
};

}  // namespace Velmar
