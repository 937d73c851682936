#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "support/Error.h"
#include "support/Path.h"
#include "support/Stats.h"

namespace Velmar {

inline constexpr std::uint32_t kDefaultCopyBufferSize = 1 << 20;
inline constexpr std::u16string_view kTempFilePrefix = u"velmar_";
inline constexpr std::u16string_view kTempFileExtension = u".qntmp";

// Changes the blocks of a file while it is copied. They start on multiples of the buffer's size.
class VELMAR_EXPORT FileCopyTransformer {
public:
  virtual ~FileCopyTransformer() = default;
  virtual Error operator()(void* buffer, std::uint32_t length, std::int64_t offset) = 0;
};

// Lets tests stand between files and the system: see tests/support/FileFaults.h.
class VELMAR_EXPORT FileWatcher {
public:
  enum Operation { kRead, kWrite, kFlush, kSetEOF, kClose };
  virtual ~FileWatcher() = default;
  // An error number other than 0 makes the call fail with it; a lowered `size` makes it come up short.
  virtual int Before(Operation operation, int descriptor, std::int64_t offset, std::size_t& size) = 0;
  // Follows, on the same thread, each Before that let the call go on, whether it succeeded or not.
  virtual void After(Operation operation, int descriptor) = 0;

  static std::atomic<FileWatcher*> sWatcher;  // none outside of tests
};

// Gives what was just opened another number, or fails with -1, where it has that of a standard stream: a program that has closed these may
// still print, and that would get into the file. Hundreds of files get numbers above those that a program may have for itself.
VELMAR_EXPORT int KeepOffStreams(int descriptor) noexcept;

// An open platform file. Any number of threads read and write it at once, each at its own offset, also while
// one closes it: closing waits for the calls under way. Opening, closing, moving and the position belong to
// one thread at a time. Errors other than a plain end carry an ErrorDetail with the offset.
class VELMAR_EXPORT File {
public:
  // How it is opened. All but the probe take a lock that other processes see, and are refused where theirs
  // stands against it.
  enum Permission : int {
    kPermissionRead = 0,
    kPermissionWrite = 1,
    kPermissionReadWrite = 2,
    kPermissionExclusive = 3,
    kPermissionProbe = 4,  // reads a file that may be in use elsewhere
  };
  enum OpenFlag : std::uint32_t { kReopen = 1, kWriteThrough = 0x80000000 };
  enum Kind : std::uint32_t { kKindLocal = 0, kKindTemporary = 1, kKindHosted = 2 };

  explicit File(UniversalPath const& path = {});  // no path: a temporary file in the temporary folder
  virtual ~File();
  File(File const&) = delete;
  File& operator=(File const&) = delete;

  Error Create(unsigned mode = 0600, bool = false);  // does not open it; 20406 when it exists
  Error PlatformCreate() { return Create(); }
  Error Open(Permission permission,
             std::uint32_t flags = 0);  // an open file is closed first, and never deleted
  Error Close();
  // A forked process has one lock on the file with its parent. This gets it one of its own, for writing, once he has closed the file or
  // ended; 20402 when he goes on with it.
  Error TakeOver(int milliseconds);
  // And this gets one to the parent, who leaves the common one: it would stay when he has ended. False: somebody else was faster, and has
  // the file now.
  bool TakeBack();
  bool IsOpen() const noexcept { return mDescriptor.load(std::memory_order_acquire) >= 0; }

  // `count` tells what was moved. A read that meets the end gives what there is and 20401; a write past the
  // end leaves zeros between.
  Error Read(void* buffer, std::uint32_t size, std::int64_t offset, std::uint32_t& count) const;
  Error Write(void const* data, std::uint32_t size, std::int64_t offset, std::uint32_t& count);
  Error Read(void* buffer, std::uint32_t size, std::uint32_t& count);  // from the position on
  Error Write(void const* data, std::uint32_t size, std::uint32_t& count);
  std::int64_t GetSeekPos() const noexcept { return mPosition; }
  void SetSeekPos(std::int64_t position) noexcept { mPosition = position; }

  Error GetEOF(std::int64_t& eof) const;
  Error GetFileSize(std::int64_t& size) const { return GetEOF(size); }
  std::int64_t GetWriteTime() const;  // when somebody has written there last, in nanoseconds
  Error SetEOF(std::int64_t eof);     // cuts and extends
  // Takes room on the disk for all that is to be written between the two, where nothing is yet. The file ends there then, or after an error at
  // the first of them.
  Error TakeRoom(std::int64_t begin, std::int64_t end);
  // To the disk; `full` also what the system knows about the file and, after a create or rename, its folder.
  // Once it has failed, every later flush fails too until the file is opened anew: something written is lost.
  Error Flush(bool full);
  void ForgetFlushFailure() noexcept { mFlushFailure = 0; }  // by who writes all of that again
  Error CopyData(File& destination, std::uint32_t bufferSize, FileCopyTransformer* transformer);

  UniversalPath const& GetPath() const noexcept { return mPath; }
  void SetPath(UniversalPath const& path) { mPath = path; }  // of a closed file
  bool TrySetRemotePath(unistring const& path);              // the host's part of a hosted file's path
  Kind GetKind() const noexcept { return mKind; }
  void SetKind(Kind kind) noexcept { mKind = kind; }
  bool Exists() const { return mPath.Exists(); }
  Error Delete();
  Error Rename(UniversalPath const& path);  // moves and replaces in one step
  UniversalPath GetResolvedPath() const;
  std::uint32_t GetHardLinkCount() const;
  bool IsHardLinkedServerBackup() const noexcept { return false; }
  Error SetLocked(bool locked);
  // None for an open file that somebody has deleted or replaced: it can still be read and copied, but whatever is added goes with it.
  std::uint64_t GetFreeSpaceOnVol() const;
  std::uint64_t GetFileIdentifier() const;  // of the file behind the path, whatever its name
  // The same when the system gives the disk another number. 0 where the disk doesn't tell when a file was made.
  std::uint64_t GetIdentifierOnDisk() const;
  std::uint64_t GetDisk() const noexcept { return mDisk; }  // the system's number, as of the last opening
  Error SetDataProtectionLevel(int level);
  bool IsReadOnly() const {
    Error reason;
    return IsReadOnly(reason);
  }
  bool IsReadOnly(Error& reason) const;  // whether it can't be written, and why
  void ForceReadOnly() noexcept { mForcedReadOnly = true; }
  // While it is open: it keeps its lock.
  void SetWritable(bool isWritable) noexcept { mWritable = isWritable; }

  // Deletes the file when it is closed. Once settled (2) nobody changes it.
  enum DeleteOnClose : int { kKeep = 0, kDelete = 1, kSettled = 2 };
  bool IsDeleteOnClose() const noexcept { return mDeleteOnClose == kDelete; }
  void SetDeleteOnClose() noexcept;
  void ClearDeleteOnClose() noexcept;

  void SetStatsGathering(bool on) noexcept { mGatherStats = on; }
  StatsItem<2>& GetStatsInfo(StatsItem<2>& readsAndWrites, bool reset);

  // Whether looking for a file may ask the user; one for each thread.
  static thread_local bool sUIAllowedOnResolve;

private:
  class Call;
  Error CloseDescriptor();
  std::uint64_t Identify(bool hasDisk) const;
  bool HasLostDescriptor() const;
  bool Replace(int shared, int own, int milliseconds);
  Error Failure(int number, std::int64_t offset) const;

  UniversalPath mPath;
  Kind mKind = kKindLocal;
  std::atomic<int> mDescriptor{-1};
  std::atomic<std::uint64_t> mDisk{0};
  std::uint64_t mNode = 0;
  int mOpenedBy = 0;                             // the process, to whom the lock belongs
  mutable std::atomic<std::uint32_t> mCalls{0};  // under way
  std::mutex mFlushing;
  std::atomic<int> mFlushFailure{0};
  std::atomic<bool> mWritable{false};
  std::atomic<bool> mForcedReadOnly{false};
  std::atomic<bool> mFolderChanged{false};
  std::atomic<int> mDeleteOnClose{kKeep};
  std::atomic<bool> mGatherStats{false};
  std::int64_t mPosition = 0;
  mutable StatsRecorder<2> mStats;
};

}  // namespace Velmar
