#include "support/File.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <climits>
#include <cstdlib>
#include <memory>
#include <thread>
#include <vector>

#include "support/Directory.h"
#include "support/Locks.h"
#include "support/Machine.h"
#include "support/MemoryReserve.h"
#include "support/TimeAccounting.h"
#include "support/WatchedCall.h"

namespace Velmar {

std::atomic<FileWatcher*> FileWatcher::sWatcher{nullptr};
std::atomic<std::uint32_t> WatchedCall::sTelling{0};
thread_local bool File::sUIAllowedOnResolve = true;

// It looks again once it counts: so whoever ends the watch waits for it, or it finds nobody.
WatchedCall::Use::Use() noexcept {
  if (!FileWatcher::sWatcher.load(std::memory_order_relaxed)) [[likely]]
    return;
  ++sTelling;
  watcher = FileWatcher::sWatcher;
  if (!watcher) --sTelling;
}

WatchedCall::Use::~Use() {
  if (watcher) [[unlikely]]
    --sTelling;
}

WatchedCall::WatchedCall(FileWatcher::Operation operation, int descriptor, std::int64_t offset,
                         std::size_t& size)
    : mOperation(operation), mDescriptor(descriptor) {
  if (mUse.watcher) [[unlikely]]
    failure = mUse.watcher->Before(operation, descriptor, offset, size);
}

WatchedCall::~WatchedCall() {
  if (mUse.watcher && failure == 0) [[unlikely]]
    mUse.watcher->After(mOperation, mDescriptor);
}

void WatchedCall::EndWatch() noexcept {
  FileWatcher::sWatcher = nullptr;
  while (sTelling != 0) std::this_thread::yield();
}

// Keeps the descriptor open for as long as a call needs it: once closed, its number can belong to another
// file.
class File::Call {
public:
  explicit Call(File const& file) noexcept : mFile(file) {
    mFile.mCalls.fetch_add(1);
    descriptor = mFile.mDescriptor.load();
  }
  ~Call() { mFile.mCalls.fetch_sub(1); }
  Call(Call const&) = delete;
  Call& operator=(Call const&) = delete;

  int descriptor;

private:
  TimeAccounting::Span const mSpan{TimeAccounting::kFiles};
  File const& mFile;
};

namespace {

// Process numbers come again, after a restart or in another container, and an earlier file may still be
// there.
UniversalPath TemporaryPath() {
  static std::atomic<std::uint32_t> counter{0};
  Directory const folder = Directory::GetTemporaryDirectory();
  std::string const process = std::to_string(Machine::GetProcessID()) + 'E';
  UniversalPath path;
  do {
    unistring name(kTempFilePrefix);
    name += unistring::FromASCII(process + std::to_string(++counter));
    name += kTempFileExtension;
    path = folder.MakeUniversalPath(name);
  } while (path.Exists());
  return path;
}

int ErrorFor(int number) noexcept {
  switch (number) {
    case ENOSPC:
    case EDQUOT:
    case EFBIG:
      return kErrorDiskFull;
    case EACCES:
    case EPERM:
    case EROFS:
    case ETXTBSY:
    case EWOULDBLOCK:
      return kErrorPermission;
    case ENOENT:
    case ENOTDIR:
      return kErrorDoesNotExist;
    case EEXIST:
      return kErrorExistsAlready;
    case EBADF:
      return kErrorFileNotOpen;
    default:
      return kErrorReadWrite;
  }
}

// A signal may break off what a disk of another machine has to answer.
template <class SystemCall>
int Insist(SystemCall const& call) {
  int result = 0;
  do result = call();
  while (result < 0 && errno == EINTR);
  return result;
}

// The name of a file is in its folder, which has a disk copy of its own.
int FlushFolder(UniversalPath folder, int descriptor) {
  folder.SetName({});
  std::string const name = folder.StdioPath();
  int const handle = ::open(name.empty() ? "." : name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  // A folder that may be written but not read can only be flushed with all the rest.
  if (handle < 0) return ::syncfs(descriptor) == 0 ? 0 : errno;
  int const number = ::fsync(handle) == 0 || errno == EINVAL ? 0 : errno;
  ::close(handle);
  return number;
}

}  // namespace

// A process may have few descriptors at first, since select() knows none above 1023. Whoever opens hundreds of databases needs more: from
// a quarter of them on, files get numbers behind those, which the system gives out while the limit is raised, and it stays as it was for
// all that the program opens itself.
static int KeepOffSockets(int descriptor) noexcept {
  rlimit usual{};
  if (::getrlimit(RLIMIT_NOFILE, &usual) != 0 || static_cast<rlim_t>(descriptor) < usual.rlim_cur / 4)
    return descriptor;
  constinit static Mutex changing;
  LockMutex const lock(changing);
  if (::getrlimit(RLIMIT_NOFILE, &usual) != 0 || usual.rlim_cur >= usual.rlim_max) return descriptor;
  rlimit const most{usual.rlim_max, usual.rlim_max};
  if (::setrlimit(RLIMIT_NOFILE, &most) != 0) return descriptor;
  int const other = ::fcntl(descriptor, F_DUPFD_CLOEXEC, static_cast<int>(usual.rlim_cur));
  ::setrlimit(RLIMIT_NOFILE, &usual);
  if (other < 0) return descriptor;
  ::close(descriptor);
  return other;
}

int KeepOffStreams(int descriptor) noexcept {
  if (descriptor > STDERR_FILENO) return KeepOffSockets(descriptor);
  if (descriptor < 0) return descriptor;
  int const other = ::fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  int const number = errno;
  ::close(descriptor);
  errno = number;
  return other;
}

File::File(UniversalPath const& path) : mPath(path), mKind(path.IsHosted() ? kKindHosted : kKindLocal) {
  if (path.IsValid()) return;
  mPath = TemporaryPath();
  mKind = kKindTemporary;
  mDeleteOnClose = kDelete;
}

File::~File() {
  MemoryReserve const reserve;  // it can't fail
  static_cast<void>(Close());
}

Error File::Failure(int number, std::int64_t offset) const {
  return ErrorDetail(ErrorFor(number), number, offset);
}

// --- Opening and closing -----------------------------------------------------------------------------------

Error File::Create(unsigned mode, bool) {
  int const descriptor =
      Insist([&] { return ::open(mPath.StdioPath().c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, mode); });
  if (descriptor < 0) {
    int const number = errno;
    int const code = ErrorFor(number);
    return ErrorDetail(code == kErrorReadWrite ? int{kErrorCannotCreate} : code, number, 0);
  }
  ::close(descriptor);
  mFolderChanged = true;
  return 0;
}

static bool IsAt(std::string const& path, struct stat const& file) {
  struct stat found;
  return ::stat(path.c_str(), &found) == 0 && found.st_dev == file.st_dev && found.st_ino == file.st_ino;
}

Error File::Open(Permission permission, std::uint32_t flags) {
  if (IsOpen()) {
    if (Error error = CloseDescriptor(); error != 0) return error;
  }
  constexpr int kMostAttempts = 100;  // on disks where a file has another number each time
  std::string const path = mPath.StdioPath();
  bool const writes = permission >= kPermissionWrite && permission <= kPermissionExclusive;
  // Without O_NONBLOCK a pipe would hold the thread until somebody writes into it.
  int const mode =
      (writes ? O_RDWR : O_RDONLY) | O_CLOEXEC | O_NONBLOCK | (flags & kWriteThrough ? O_DSYNC : 0);
  int descriptor = -1;
  struct stat info;
  for (int attempt = 1;; ++attempt) {
    descriptor = KeepOffStreams(Insist([&] { return ::open(path.c_str(), mode); }));
    if (descriptor < 0) return Failure(errno, 0);
    bool refused = ::fstat(descriptor, &info) != 0 || !(S_ISREG(info.st_mode) || S_ISCHR(info.st_mode));
    // A file system without locks goes on without.
    if (!refused && permission != kPermissionProbe &&
        Insist([&] { return ::flock(descriptor, (writes ? LOCK_EX : LOCK_SH) | LOCK_NB); }) != 0) {
      refused = errno == EWOULDBLOCK;
    }
    // Who had the lock until now may have put another file in its place, and what is written here would be lost.
    if (!refused && (attempt == kMostAttempts || IsAt(path, info))) break;
    ::close(descriptor);
    if (refused) return kErrorPermission;
  }
  mPosition = 0;
  mDisk = info.st_dev;
  mNode = info.st_ino;
  mWritable = writes;
  mFlushFailure = 0;
  mOpenedBy = ::getpid();
  mDescriptor.store(descriptor, std::memory_order_release);
  return 0;
}

// To have a lock that no other process has.
static int OpenAgain(int descriptor) {
  std::string const link = "/proc/self/fd/" + std::to_string(descriptor);
  int const mode = ::fcntl(descriptor, F_GETFL) | O_CLOEXEC;
  return KeepOffStreams(Insist([&] { return ::open(link.c_str(), mode); }));
}

// Many a daemon closes all descriptors that its parent has left to it, and opens files of its own.
bool File::HasLostDescriptor() const {
  struct stat info;
  return mOpenedBy != ::getpid() &&
         (::fstat(mDescriptor, &info) != 0 || info.st_dev != mDisk || info.st_ino != mNode);
}

Error File::TakeOver(int milliseconds) {
  int const shared = mDescriptor;
  if (shared < 0) return kErrorFileNotOpen;
  if (mOpenedBy == ::getpid()) return 0;
  if (HasLostDescriptor()) {
    mDescriptor = -1;
    return kErrorFileNotOpen;
  }
  int own = -1;
  if (mKind == kKindTemporary) {  // others that the parent has forked write there, too
    File copy;
    std::int64_t size = 0;
    Error error = GetEOF(size);
    if (error == 0) error = copy.Create();
    if (error == 0) error = copy.Open(kPermissionReadWrite);
    if (error == 0) error = copy.Delete();
    // Whoever finds no room tries it again with each page.
    if (error == 0 && copy.GetFreeSpaceOnVol() < static_cast<std::uint64_t>(size)) error = kErrorDiskFull;
    if (error == 0) error = CopyData(copy, 0, nullptr);
    if (error != 0) return error;
    own = copy.mDescriptor.exchange(-1);
    mDisk = copy.mDisk.load();
    mNode = copy.mNode;
  } else {
    own = OpenAgain(shared);
  }
  if (own < 0) return ErrorFor(errno);
  return Replace(shared, own, milliseconds) ? Error() : Error(kErrorPermission);
}

bool File::TakeBack() {
  int const shared = mDescriptor;
  int const own = shared < 0 ? -1 : OpenAgain(shared);
  return own < 0 || Replace(shared, own, 0);
}

bool File::Replace(int shared, int own, int milliseconds) {
  if (int former = shared; !mDescriptor.compare_exchange_strong(former, own)) {
    ::close(own);  // another thread has closed the file
    return true;
  }
  while (mCalls.load() != 0) std::this_thread::sleep_for(std::chrono::microseconds(50));
  if (mOpenedBy == ::getpid()) ::flock(shared, LOCK_UN);
  ::close(shared);
  for (; Insist([&] { return ::flock(own, LOCK_EX | LOCK_NB); }) != 0 && errno == EWOULDBLOCK;
       --milliseconds) {
    if (milliseconds <= 0) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  mOpenedBy = ::getpid();
  return true;
}

Error File::CloseDescriptor() {
  bool const isLost = IsOpen() && HasLostDescriptor();
  int const descriptor = mDescriptor.exchange(-1);
  if (descriptor < 0 || isLost) return kErrorFileNotOpen;
  while (mCalls.load() != 0) std::this_thread::sleep_for(std::chrono::microseconds(50));
  std::size_t size = 0;
  int number = 0;
  {
    WatchedCall const watched(FileWatcher::kClose, descriptor, 0, size);
    number = watched.failure;
  }
  // A process that this one is just starting has the file, too, and would keep the lock for a moment more. But it gives back none
  // that its parent still needs.
  if (mOpenedBy == ::getpid()) ::flock(descriptor, LOCK_UN);
  if (::close(descriptor) != 0 && errno != EINTR && number == 0) number = errno;
  return number ? Failure(number, 0) : Error();
}

Error File::Close() {
  if (!IsOpen()) return kErrorFileNotOpen;
  // Somebody may have put another file in its place, and whoever has the lock next may make something of this one.
  if (mDeleteOnClose == kDelete && File(mPath).GetFileIdentifier() == GetFileIdentifier())
    static_cast<void>(Delete());
  return CloseDescriptor();
}

// --- Reading and writing -----------------------------------------------------------------------------------

Error File::Read(void* buffer, std::uint32_t size, std::int64_t offset, std::uint32_t& count) const {
  count = 0;
  Call const call(*this);
  if (call.descriptor < 0) return kErrorFileNotOpen;
  std::size_t wanted = size;
  WatchedCall const watched(FileWatcher::kRead, call.descriptor, offset, wanted);
  if (watched.failure) return Failure(watched.failure, offset);
  while (count < wanted) {
    ssize_t const moved =
        ::pread(call.descriptor, static_cast<char*>(buffer) + count, wanted - count, offset + count);
    if (moved < 0 && errno == EINTR) continue;
    if (moved < 0) return Failure(errno, offset + count);
    if (moved == 0) break;
    count += static_cast<std::uint32_t>(moved);
  }
  if (mGatherStats) mStats.Add(0, count);
  return count == size ? 0 : kErrorEndOfFile;
}

Error File::Write(void const* data, std::uint32_t size, std::int64_t offset, std::uint32_t& count) {
  count = 0;
  Call const call(*this);
  if (call.descriptor < 0) return kErrorFileNotOpen;
  if (mForcedReadOnly || !mWritable) return kErrorPermission;
  std::size_t wanted = size;
  WatchedCall const watched(FileWatcher::kWrite, call.descriptor, offset, wanted);
  if (watched.failure) return Failure(watched.failure, offset);
  while (count < wanted) {
    ssize_t const moved =
        ::pwrite(call.descriptor, static_cast<char const*>(data) + count, wanted - count, offset + count);
    if (moved < 0 && errno == EINTR) continue;
    if (moved < 0) return Failure(errno, offset + count);
    if (moved == 0) break;
    count += static_cast<std::uint32_t>(moved);
  }
  if (mGatherStats) mStats.Add(1, count);
  return count == size ? Error() : Failure(ENOSPC, offset + count);
}

Error File::Read(void* buffer, std::uint32_t size, std::uint32_t& count) {
  Error const error = Read(buffer, size, mPosition, count);
  mPosition += count;
  return error;
}

Error File::Write(void const* data, std::uint32_t size, std::uint32_t& count) {
  Error const error = Write(data, size, mPosition, count);
  mPosition += count;
  return error;
}

Error File::GetEOF(std::int64_t& eof) const {
  struct stat info;
  Call const call(*this);
  int const result =
      call.descriptor >= 0 ? ::fstat(call.descriptor, &info) : ::stat(mPath.StdioPath().c_str(), &info);
  if (result != 0) return ErrorFor(errno);
  eof = info.st_size;
  return 0;
}

std::int64_t File::GetWriteTime() const {
  struct stat info;
  Call const call(*this);
  if (call.descriptor < 0 || ::fstat(call.descriptor, &info) != 0) return 0;
  return std::int64_t{info.st_mtim.tv_sec} * 1'000'000'000 + info.st_mtim.tv_nsec;
}

Error File::SetEOF(std::int64_t eof) {
  Call const call(*this);
  if (call.descriptor < 0) return kErrorFileNotOpen;
  if (mForcedReadOnly || !mWritable) return kErrorPermission;
  std::size_t size = 0;
  WatchedCall const watched(FileWatcher::kSetEOF, call.descriptor, eof, size);
  if (watched.failure) return Failure(watched.failure, eof);
  int const result = Insist([&] { return ::ftruncate(call.descriptor, eof); });
  return result == 0 ? Error() : Failure(errno, eof);
}

// Where a file system can't do that, the system writes to each block.
Error File::TakeRoom(std::int64_t begin, std::int64_t end) {
  Call const call(*this);
  if (call.descriptor < 0) return kErrorFileNotOpen;
  if (mForcedReadOnly || !mWritable) return kErrorPermission;
  std::size_t const size = static_cast<std::size_t>(end - begin);
  std::size_t wanted = size;
  WatchedCall const watched(FileWatcher::kWrite, call.descriptor, begin, wanted);
  int number = wanted == size ? watched.failure : ENOSPC;
  if (number == 0) {
    do number = ::posix_fallocate(call.descriptor, begin, end - begin);
    while (number == EINTR);
    // It may have taken what there was.
    if (number != 0 && ::ftruncate(call.descriptor, begin) != 0) number = errno;
  }
  return number == 0 ? Error() : Failure(number, begin);
}

Error File::Flush(bool full) {
  Call const call(*this);
  if (call.descriptor < 0) return kErrorFileNotOpen;
  // The system tells of a lost write once, to one of those who ask, and the next flush succeeds without the
  // data.
  std::lock_guard const lock(mFlushing);
  if (int const number = mFlushFailure) return Failure(number, 0);
  std::size_t size = 0;
  WatchedCall const watched(FileWatcher::kFlush, call.descriptor, 0, size);
  int number = watched.failure;
  while (number == 0 && (full ? ::fsync(call.descriptor) : ::fdatasync(call.descriptor)) != 0) {
    if (errno == EINVAL) break;  // a device, which has nothing to flush
    if (errno != EINTR) number = errno;
  }
  if (number) {
    mFlushFailure = number;
    return Failure(number, 0);
  }
  if (full && mFolderChanged.exchange(false)) {
    number = FlushFolder(mPath, call.descriptor);
    if (number) mFolderChanged = true;
  }
  return number ? Failure(number, 0) : Error();
}

Error File::CopyData(File& destination, std::uint32_t bufferSize, FileCopyTransformer* transformer) {
  if (bufferSize == 0) bufferSize = kDefaultCopyBufferSize;
  std::vector<char> buffer(bufferSize);
  for (std::int64_t offset = 0;;) {
    std::uint32_t count = 0;
    Error error = Read(buffer.data(), bufferSize, offset, count);
    bool const atEnd = error == kErrorEndOfFile;
    if (error != 0 && !atEnd) return error;
    if (count != 0) {
      if (transformer) {
        error = (*transformer)(buffer.data(), count, offset);
        if (error != 0) return error;
      }
      std::uint32_t written = 0;
      error = destination.Write(buffer.data(), count, offset, written);
      if (error != 0) return error;
    }
    offset += count;
    if (atEnd) return destination.SetEOF(offset);
  }
}

// --- The file behind the path ------------------------------------------------------------------------------

Error File::Delete() { return ::unlink(mPath.StdioPath().c_str()) == 0 ? Error() : Error(ErrorFor(errno)); }

Error File::Rename(UniversalPath const& path) {
  if (::rename(mPath.StdioPath().c_str(), path.StdioPath().c_str()) != 0) return ErrorFor(errno);
  mPath = path;
  mFolderChanged = true;
  return 0;
}

// An open file is found where it is now, whatever was done to its name since. The system knows the place, and marks that of a
// deleted one; each commit that is logged asks for it.
UniversalPath File::GetResolvedPath() const {
  Call const call(*this);
  std::string name;
  if (call.descriptor >= 0) {
    constexpr std::string_view kDeleted = " (deleted)";
    char place[PATH_MAX];
    ssize_t const size =
        ::readlink(("/proc/self/fd/" + std::to_string(call.descriptor)).c_str(), place, sizeof place);
    if (size > 0 && size < ssize_t{sizeof place} && place[0] == '/')
      name.assign(place, static_cast<std::size_t>(size));
    if (name.ends_with(kDeleted) && ::access(name.c_str(), F_OK) != 0) name.clear();
  }
  if (name.empty()) {
    std::unique_ptr<char, decltype(&std::free)> const found(::realpath(mPath.StdioPath().c_str(), nullptr),
                                                            &std::free);
    if (!found) return mPath;
    name = found.get();
  }
  UniversalPath path = mPath;
  path.SetCommandLineFormat(unistring::FromUTF8(name));
  return path;
}

bool File::TrySetRemotePath(unistring const& path) {
  if (mKind != kKindHosted) return false;
  mPath.SetPath(path);
  return true;
}

std::uint32_t File::GetHardLinkCount() const {
  struct stat info;
  Call const call(*this);
  int const result =
      call.descriptor >= 0 ? ::fstat(call.descriptor, &info) : ::stat(mPath.StdioPath().c_str(), &info);
  return result == 0 ? static_cast<std::uint32_t>(info.st_nlink) : 0;
}

Error File::SetLocked(bool locked) {
  struct stat info;
  std::string const name = mPath.StdioPath();
  if (stat(name.c_str(), &info) != 0) return ErrorFor(errno);
  mode_t const mode = locked ? info.st_mode & ~0222u : info.st_mode | S_IWUSR;
  return ::chmod(name.c_str(), mode & 07777) == 0 ? Error() : Error(ErrorFor(errno));
}

std::uint64_t File::GetFreeSpaceOnVol() const {
  struct statvfs info;
  struct stat file;
  Call const call(*this);
  bool const hasName = call.descriptor >= 0 && mKind != kKindTemporary;
  if (hasName && ::fstat(call.descriptor, &file) == 0 && file.st_nlink == 0) return 0;
  if (call.descriptor >= 0 && ::fstatvfs(call.descriptor, &info) == 0)
    return std::uint64_t{info.f_bavail} * info.f_frsize;
  return FreeSpaceOnLocalVol(mPath);
}

std::uint64_t File::Identify(bool hasDisk) const {
  struct statx info;
  Call const call(*this);
  bool const isOpen = call.descriptor >= 0;
  if (::statx(isOpen ? call.descriptor : AT_FDCWD, isOpen ? "" : mPath.StdioPath().c_str(),
              isOpen ? AT_EMPTY_PATH : 0, STATX_INO | STATX_BTIME, &info) != 0)
    return 0;
  if (!hasDisk && (info.stx_mask & STATX_BTIME) == 0) return 0;
  std::uint64_t const disk = std::uint64_t{info.stx_dev_major} << 32 | info.stx_dev_minor;
  std::uint64_t hash = 0xCBF29CE484222325;
  for (std::uint64_t const part :
       {hasDisk ? disk : 0, std::uint64_t{info.stx_ino},
        static_cast<std::uint64_t>(info.stx_btime.tv_sec) * 1000000000 + info.stx_btime.tv_nsec}) {
    hash = (hash ^ part) * 0x100000001B3;
    hash ^= hash >> 32;
  }
  return hash;
}

std::uint64_t File::GetFileIdentifier() const { return Identify(true); }
std::uint64_t File::GetIdentifierOnDisk() const { return Identify(false); }

Error File::SetDataProtectionLevel(int level) {
  if (level != 2) return 0;
  return ::chmod(mPath.StdioPath().c_str(), 0600) == 0 ? Error() : Error(ErrorFor(errno));
}

bool File::IsReadOnly(Error& reason) const {
  if (mForcedReadOnly) {
    reason = kErrorPermission;
    return true;
  }
  if (IsOpen()) {
    if (mWritable) return false;
    reason = kErrorPermission;
    return true;
  }
  if (::eaccess(mPath.StdioPath().c_str(), W_OK) == 0) return false;
  reason = ErrorFor(errno);
  return true;
}

void File::SetDeleteOnClose() noexcept {
  int expected = kKeep;
  mDeleteOnClose.compare_exchange_strong(expected, kDelete);
}

void File::ClearDeleteOnClose() noexcept {
  int expected = kDelete;
  mDeleteOnClose.compare_exchange_strong(expected, kKeep);
}

StatsItem<2>& File::GetStatsInfo(StatsItem<2>& readsAndWrites, bool reset) {
  return readsAndWrites = mStats.Get(reset);
}

}  // namespace Velmar
