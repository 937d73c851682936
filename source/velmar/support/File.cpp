#include "support/File.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "support/Directory.h"
#include "support/Machine.h"

namespace Velmar {

std::atomic<FileWatcher*> FileWatcher::sWatcher{nullptr};
thread_local bool File::sUIAllowedOnResolve = true;

struct File::Descriptor {
  ~Descriptor() { Close(); }
  int Close() noexcept {
    int const number = std::exchange(value, -1);
    return number >= 0 && ::close(number) != 0 && errno != EINTR ? errno : 0;
  }
  int value = -1;
  bool writes = false;
};

namespace {

UniversalPath TemporaryPath() {
  static std::atomic<std::uint32_t> counter{0};
  Directory const folder = Directory::GetTemporaryDirectory();
  std::string const name = "velmar_" + std::to_string(Machine::GetProcessID()) + "E" + std::to_string(++counter) + ".qntmp";
  return folder.MakeUniversalPath(unistring::FromASCII(name));
}

int ErrorFor(int number) noexcept {
  switch (number) {
    case ENOSPC:
    case EDQUOT:
    case EFBIG: return kErrorDiskFull;
    case EACCES:
    case EPERM:
    case EROFS:
    case ETXTBSY:
    case EWOULDBLOCK: return kErrorPermission;
    case ENOENT:
    case ENOTDIR: return kErrorDoesNotExist;
    case EEXIST: return kErrorExistsAlready;
    case EBADF: return kErrorFileNotOpen;
    default: return kErrorReadWrite;
  }
}

int Announce(FileWatcher::Operation operation, int descriptor, std::int64_t offset, std::size_t& size) {
  FileWatcher* const watcher = FileWatcher::sWatcher.load(std::memory_order_relaxed);
  return watcher ? watcher->Before(operation, descriptor, offset, size) : 0;
}

void Report(FileWatcher::Operation operation, int descriptor, std::int64_t offset, void const* data, std::size_t size) {
  if (FileWatcher* const watcher = FileWatcher::sWatcher.load(std::memory_order_relaxed)) {
    watcher->After(operation, descriptor, offset, data, size);
  }
}

}  // namespace

File::File(UniversalPath const& path) : mPath(path) {
  if (path.IsValid()) return;
  mPath = TemporaryPath();
  mKind = kKindTemporary;
  mDeleteOnClose = kDelete;
}

File::~File() { static_cast<void>(Close()); }

Error File::Failure(int number, std::int64_t offset) const { return ErrorDetail(ErrorFor(number), number, offset); }

std::shared_ptr<File::Descriptor> File::GetDescriptor() const {
  std::lock_guard lock(mMutex);
  return mDescriptor;
}

// --- Opening and closing --------------------------------------------------------------------------------------

Error File::Create(unsigned mode, bool) {
  int const number = ::open(mPath.StdioPath().c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, mode);
  if (number < 0) {
    int const code = ErrorFor(errno);
    return code == kErrorReadWrite ? kErrorCannotCreate : code;
  }
  ::close(number);
  mFolderChanged = true;
  return 0;
}

Error File::Open(Permission permission, std::uint32_t flags) {
  if (IsOpen()) static_cast<void>(Close());
  bool const writes = permission >= kPermissionWrite && permission <= kPermissionExclusive;
  int const mode = (writes ? O_RDWR : O_RDONLY) | O_CLOEXEC | (flags & kWriteThrough ? O_DSYNC : 0);
  auto descriptor = std::make_shared<Descriptor>();
  descriptor->value = ::open(mPath.StdioPath().c_str(), mode);
  if (descriptor->value < 0) return ErrorFor(errno);
  struct stat info;
  if (fstat(descriptor->value, &info) == 0 && !S_ISREG(info.st_mode) && !S_ISCHR(info.st_mode)) return kErrorPermission;
  descriptor->writes = writes;
  if (permission != kPermissionProbe && ::flock(descriptor->value, (writes ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0) {
    // A file system without locks goes on without.
    if (errno == EWOULDBLOCK) return kErrorPermission;
  }
  mPosition = 0;
  std::lock_guard lock(mMutex);
  mDescriptor = std::move(descriptor);
  mOpen.store(true, std::memory_order_release);
  return 0;
}

Error File::Close() {
  std::shared_ptr<Descriptor> descriptor;
  {
    std::lock_guard lock(mMutex);
    descriptor.swap(mDescriptor);
    mOpen.store(false, std::memory_order_release);
  }
  if (!descriptor) return kErrorFileNotOpen;
  std::size_t size = 0;
  int number = Announce(FileWatcher::kClose, descriptor->value, 0, size);
  Report(FileWatcher::kClose, descriptor->value, 0, nullptr, 0);
  // The lock goes now, the number when the last call under way has ended.
  ::flock(descriptor->value, LOCK_UN);
  if (descriptor.use_count() == 1) {
    int const closed = descriptor->Close();
    if (number == 0) number = closed;
  }
  if (mDeleteOnClose == kDelete) static_cast<void>(Delete());
  return number ? Failure(number, 0) : Error();
}

// --- Reading and writing --------------------------------------------------------------------------------------

Error File::Read(void* buffer, std::uint32_t size, std::int64_t offset, std::uint32_t& count) const {
  count = 0;
  auto const descriptor = GetDescriptor();
  if (!descriptor) return kErrorFileNotOpen;
  std::size_t wanted = size;
  if (int const number = Announce(FileWatcher::kRead, descriptor->value, offset, wanted)) return Failure(number, offset);
  while (count < wanted) {
    ssize_t const moved = ::pread(descriptor->value, static_cast<char*>(buffer) + count, wanted - count, offset + count);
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
  auto const descriptor = GetDescriptor();
  if (!descriptor) return kErrorFileNotOpen;
  if (mForcedReadOnly) return kErrorPermission;
  std::size_t wanted = size;
  if (int const number = Announce(FileWatcher::kWrite, descriptor->value, offset, wanted)) return Failure(number, offset);
  int number = 0;
  while (count < wanted) {
    ssize_t const moved = ::pwrite(descriptor->value, static_cast<char const*>(data) + count, wanted - count, offset + count);
    if (moved < 0 && errno == EINTR) continue;
    if (moved <= 0) {
      number = moved < 0 ? errno : ENOSPC;
      break;
    }
    count += static_cast<std::uint32_t>(moved);
  }
  Report(FileWatcher::kWrite, descriptor->value, offset, data, count);
  if (mGatherStats) mStats.Add(1, count);
  if (number == 0 && count != size) number = ENOSPC;
  return number ? Failure(number, offset + count) : Error();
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
  auto const descriptor = GetDescriptor();
  int const result = descriptor ? fstat(descriptor->value, &info) : stat(mPath.StdioPath().c_str(), &info);
  if (result != 0) return ErrorFor(errno);
  eof = info.st_size;
  return 0;
}

Error File::SetEOF(std::int64_t eof) {
  auto const descriptor = GetDescriptor();
  if (!descriptor) return kErrorFileNotOpen;
  std::size_t size = 0;
  int number = Announce(FileWatcher::kSetEOF, descriptor->value, eof, size);
  if (number == 0 && ::ftruncate(descriptor->value, eof) != 0) number = errno;
  if (number) return Failure(number, eof);
  Report(FileWatcher::kSetEOF, descriptor->value, eof, nullptr, 0);
  return 0;
}

Error File::Flush(bool full) {
  auto const descriptor = GetDescriptor();
  if (!descriptor) return kErrorFileNotOpen;
  std::size_t size = 0;
  int number = Announce(FileWatcher::kFlush, descriptor->value, 0, size);
  if (number == 0 && (full ? ::fsync(descriptor->value) : ::fdatasync(descriptor->value)) != 0) number = errno;
  if (number == EINVAL) number = 0;  // nothing that could be flushed, such as a pipe
  if (number == 0 && full && mFolderChanged.exchange(false)) {
    // The name is in the folder, and the folder has a disk copy of its own.
    UniversalPath folder = mPath;
    folder.SetName({});
    std::string const name = folder.StdioPath();
    int const handle = ::open(name.empty() ? "." : name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (handle >= 0) {
      if (::fsync(handle) != 0 && errno != EINVAL) number = errno;
      ::close(handle);
    }
  }
  if (number) return Failure(number, 0);
  Report(FileWatcher::kFlush, descriptor->value, 0, nullptr, 0);
  return 0;
}

Error File::CopyData(File& destination, std::uint32_t bufferSize, FileCopyTransformer* transformer) {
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

// --- The file behind the path ---------------------------------------------------------------------------------

Error File::Delete() { return ::unlink(mPath.StdioPath().c_str()) == 0 ? Error() : Error(ErrorFor(errno)); }

Error File::Rename(UniversalPath const& path) {
  if (::rename(mPath.StdioPath().c_str(), path.StdioPath().c_str()) != 0) return ErrorFor(errno);
  mPath = path;
  mFolderChanged = true;
  return 0;
}

UniversalPath File::GetResolvedPath() const {
  std::unique_ptr<char, decltype(&std::free)> const name(::realpath(mPath.StdioPath().c_str(), nullptr), &std::free);
  if (!name) return mPath;
  UniversalPath path = mPath;
  path.SetCommandLineFormat(unistring::FromUTF8(name.get()));
  return path;
}

std::uint32_t File::GetHardLinkCount() const {
  struct stat info;
  return stat(mPath.StdioPath().c_str(), &info) == 0 ? static_cast<std::uint32_t>(info.st_nlink) : 0;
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
  auto const descriptor = GetDescriptor();
  if (descriptor && fstatvfs(descriptor->value, &info) == 0) return std::uint64_t{info.f_bavail} * info.f_frsize;
  return FreeSpaceOnLocalVol(mPath);
}

std::uint64_t File::GetFileIdentifier() const {
  struct statx info;
  if (::statx(AT_FDCWD, mPath.StdioPath().c_str(), 0, STATX_INO | STATX_BTIME, &info) != 0) return 0;
  std::uint64_t hash = 0xCBF29CE484222325;
  for (std::uint64_t const part : {std::uint64_t{info.stx_dev_major} << 32 | info.stx_dev_minor, std::uint64_t{info.stx_ino},
                                   static_cast<std::uint64_t>(info.stx_btime.tv_sec) * 1000000000 + info.stx_btime.tv_nsec}) {
    hash = (hash ^ part) * 0x100000001B3;
    hash ^= hash >> 32;
  }
  return hash;
}

Error File::SetDataProtectionLevel(int level) {
  if (level != 2) return 0;
  return ::chmod(mPath.StdioPath().c_str(), 0600) == 0 ? Error() : Error(ErrorFor(errno));
}

bool File::IsReadOnly(Error& reason) const {
  if (mForcedReadOnly) {
    reason = kErrorPermission;
    return true;
  }
  if (auto const descriptor = GetDescriptor()) {
    if (descriptor->writes) return false;
    reason = kErrorPermission;
    return true;
  }
  if (::access(mPath.StdioPath().c_str(), W_OK) == 0) return false;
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

StatsItem<2>& File::GetStatsInfo(StatsItem<2>& readsAndWrites, bool reset) { return readsAndWrites = mStats.Get(reset); }

}  // namespace Velmar
