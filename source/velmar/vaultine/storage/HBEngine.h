#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "support/ForkLock.h"
#include "support/LockableList.h"
#include "support/Locks.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

class HBEncryptionInfo;
class HBFile;
class HBPosition;
class HCacheMgr;
class RCNetworkStack;
class Thread;

// The storage engine of the process: its options, its page cache and the list of all its files. It exists
// from the first Startup to the Shutdown that matches it, and the options stay as they were at the first.
class VELMAR_EXPORT HBEngine {
public:
  static void Startup(bool multithreadedAccess, std::uint32_t cacheSizeKB, HBEncryptionInfo const* encryption,
                      bool pageLevelLocking, bool transactSupport);
  static void Shutdown();
  static HBEngine* sEngine;
  // An exit() has begun to write what is in memory: nobody writes what comes now, unless who changes it does so himself.
  static bool IsEnding() noexcept { return sIsEnding; }
  // In a process that was forked while the engine ran. It has all that its parent had open, and none of his threads.
  static bool IsForked() noexcept { return sEngine && sEngine->mIsForked; }
  // Whether it has something from this process, which goes on with that. A daemon whose parent has gone has all to itself.
  static bool IsSharedWith(int process) noexcept;
  // Mostly it was to run another program, found none, and ends while its parent goes on: then nothing may end here of the files, logs
  // and lines that both have. Whoever has opened or committed something here ends as ever, but for his parent's files.
  // Nor may anything end when the handler of a signal has called exit(), and interrupted a change: it is as after a kill then.
  static bool IsLeftAsItIs() noexcept;
  static void NoteUse() noexcept {
    if (sEngine && sEngine->mIsIdleCopy.load(std::memory_order_relaxed)) sEngine->TakeOver();
  }
  virtual ~HBEngine();
  HBEngine(HBEngine const&) = delete;
  HBEngine& operator=(HBEngine const&) = delete;

  bool MultithreadedAccess() const noexcept { return mMultithreadedAccess; }
  bool PageLevelLocking() const noexcept { return mPageLevelLocking; }
  bool LocksFilesApart() const noexcept { return mMultithreadedAccess || mPageLevelLocking; }
  bool TransactSupport() const noexcept { return mTransactSupport; }
  bool OpTracing() const noexcept { return mOpTracing; }
  bool GetClientOnlySharing() const noexcept { return mClientOnlySharing; }
  void SetClientOnlySharing(bool on) noexcept { mClientOnlySharing = on; }

  HCacheMgr* GetCacheMgr() const noexcept { return mCache.get(); }
  LockableList<HBFile*>& GetFileList() noexcept { return mFiles; }
  bool IsFileOpen(UniversalPath const& path);
  // The path of a shared file by its exact base name.
  bool SearchForFile(unistring const& name, UniversalPath& path);

  unistring const& GetDefaultExtension() const noexcept { return mDefaultExtension; }
  unistring const& SetDefaultExtension(unistring const& extension) { return mDefaultExtension = extension; }
  std::int32_t GetDefaultPageSize() const noexcept { return mDefaultPageSize; }
  // Returns the size that new files get: the format has just one.
  std::int32_t SetDefaultPageSize(std::int32_t) noexcept { return mDefaultPageSize; }
  // With keys that end with the process, for temporary files.
  HBEncryptionInfo const& GetDefaultEncryptionInfo() const noexcept { return *mEncryptionInfo; }

  // When the last one was lost with its disk there is a new one, as soon as it can be made. What lay in the old one is gone.
  HBFile* GetGlobalTempFile();
  HBPosition& GetGlobalUnusedPosition() const noexcept { return *mUnusedPosition; }  // belongs to no file

  void SetNetworkStack(RCNetworkStack* network) noexcept { mNetwork = network; }
  bool HasNetworkStackNow() const noexcept { return mNetwork != nullptr; }
  RCNetworkStack& Network() const noexcept { return *mNetwork; }

  // The one storage lock of all files, while files have none of their own.
  void GrabHBAM(Thread* thread = nullptr);
  void ReleaseHBAM();

  void DumpHBAMInfo() const;

  // The open files with changed pages that a flush of the whole cache writes. Each stays alive until the
  // flush lets it go.
  std::vector<HBFile*> HoldChangedFiles();
  // Calls a function with each of some files that is still there. Whoever closes one waits until the function is done with that alone.
  void UseEach(std::vector<HBFile*> const& files, std::function<void(HBFile&)> const& use);
  void SyncFiles();

  // A copy of a file at work, in a file that the caller has made and closes. Add the pair, begin, back up, and, while
  // nobody changes the source, end: the mirror is then what the source is at that moment. An error of
  // BackupMirroredFile forgets all pairs. With `transform` the mirror keeps its own keys.
  Error AddMirrorFile(HBFile* source, HBFile* mirror);
  HBFile* FindMirrorFile(HBFile const* source);  // null before the begin
  void BeginMirroring();
  Error BackupMirroredFile(HBFile* source, bool transform);
  void FlushMirroredFiles();
  void EndMirroring();
  void ClearMirrorFiles();
  // What was written to a file, or cut off, follows in its mirror.
  void MirrorPages(HBFile const& source, unsigned char const* blocks, std::uint32_t firstPage,
                   std::uint32_t count);
  void MirrorLength(HBFile const& source, std::uint32_t pages);

protected:
  HBEngine(bool multithreadedAccess, std::uint32_t cacheSizeKB, HBEncryptionInfo const* encryption,
           bool pageLevelLocking, bool transactSupport);

private:
  static void FlushAtExit();
  static std::atomic<bool> sIsEnding;
  static void BeforeFork() noexcept;
  static void AfterFork() noexcept;
  static void NoteFork() noexcept;
  static int const sHearsOfForks;
  void TakeOver() noexcept;

  int mProcess;  // which has used it last
  std::atomic<bool> mIsForked{false};
  std::atomic<bool> mIsIdleCopy{false};
  std::atomic<bool> mIsInterrupted{false};
  std::uint16_t mStartCount = 0;
  LockableList<HBFile*> mFiles;
  unistring mDefaultExtension = u".jkd12";
  std::int32_t const mDefaultPageSize = 4096;
  std::unique_ptr<HBEncryptionInfo> const mEncryptionInfo;
  bool const mMultithreadedAccess;
  bool const mPageLevelLocking;
  bool const mTransactSupport;
  bool mOpTracing = false;
  std::atomic<bool> mClientOnlySharing{true};
  ReentrantMutex mHBAMLock;
  std::atomic<RCNetworkStack*> mNetwork{nullptr};
  std::unique_ptr<HCacheMgr> mCache;
  std::atomic<HBFile*> mTempFile{nullptr};
  std::mutex mTempFilesMutex;
  std::vector<std::unique_ptr<HBFile>> mTempFiles;  // the lost ones, too, since positions refer to them
  HBPosition* mUnusedPosition = nullptr;
  ForkLock const mFilesAtFork{mFiles.GetMutex()};
};

}  // namespace Velmar
