#include "vaultine/containers/ExternalFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <vector>

#include "support/File.h"
#include "support/FileBelow.h"
#include "support/Random.h"
#include "support/Streams.h"

namespace Velmar {

namespace {

// Numbers of files are given out again, so the time when it was made belongs to it.
std::uint64_t MakeIdentity(int folder, char const* path, int flags) {
  struct statx info;
  if (::statx(folder, path, flags, STATX_INO | STATX_BTIME, &info) != 0) return 0;
  std::uint64_t hash = 0xCBF29CE484222325;
  for (std::uint64_t const part :
       {std::uint64_t{info.stx_ino},
        static_cast<std::uint64_t>(info.stx_btime.tv_sec) * 1000000000 + info.stx_btime.tv_nsec}) {
    hash = (hash ^ part) * 0x100000001B3;
    hash ^= hash >> 32;
  }
  return hash == 0 ? 1 : hash;
}

constexpr char const* kOwnerAttribute = "user.velmar.owner";  // in decimal digits
constexpr char const* kEntryAttribute = "user.velmar.entry";  // the numbers of its table and its own

std::string GetAttribute(std::string const& path, char const* name) {
  char text[48];
  ssize_t const size = ::getxattr(path.c_str(), name, text, sizeof text);
  return std::string(text, size > 0 ? static_cast<std::size_t>(size) : 0);
}

std::string GetLink(int file) { return "/proc/self/fd/" + std::to_string(file); }

Error ToError(int number) {
  return number == ENOSPC || number == EDQUOT ? kErrorDiskFull : kErrorCannotStoreFile;
}

}  // namespace

ExternalFile::ExternalFile(std::string const& base, std::string const& folder) {
  std::error_code failed;
  std::filesystem::create_directories(folder, failed);  // the open tells
  mFailure = failed.value();
  mFolder = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (mFolder < 0) return;
  // Somebody may have put a link there that leads elsewhere.
  std::string const place = std::filesystem::read_symlink(GetLink(mFolder), failed).string();
  if (!IsPathBelow(std::filesystem::canonical(base, failed).string(), place)) return;
  mFile = KeepOffStreams(::openat(mFolder, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
  if (mFile >= 0) return;
  mOwnName = "." + UUniqueID::GenerateAsHex(false) + ".new";
  mFile = KeepOffStreams(::openat(mFolder, mOwnName.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600));
  mFailure = errno;
}

ExternalFile::~ExternalFile() {
  if (mFile >= 0) ::close(mFile);
  if (!mOwnName.empty()) ::unlinkat(mFolder, mOwnName.c_str(), 0);
  if (mFolder >= 0) ::close(mFolder);
}

void ExternalFile::GiveToOwnerOf(std::string const& database) {
  struct stat info;
  if (::stat(database.c_str(), &info) == 0)
    static_cast<void>(::fchown(mFile, info.st_uid, static_cast<gid_t>(-1)));
}

Error ExternalFile::Write(ByteBuffer const& data, CRC& digest, Task& task) {
  constexpr std::uint32_t kLarge = 256 << 10;
  if (mFile < 0) return ToError(mFailure);
  CRCContext context;
  for (std::uint64_t at = 0; at < data.GetSize();) {
    unsigned char const* bytes = nullptr;
    std::uint32_t available = 0;
    if (Error const error = data.GetUnitPointer(at, bytes, available); error != 0) return error;
    if (!task.ContinueIncrement(available)) return task.GetError();
    for (std::uint32_t done = 0; done < available;) {
      ssize_t const count = ::write(mFile, bytes + done, available - done);
      if (count < 0 && errno == EINTR) continue;
      if (count < 0) return ToError(errno);
      done += static_cast<std::uint32_t>(count);
    }
    // The disk works meanwhile, so that who has to wait for it at last waits for little.
    if (available >= kLarge)
      ::sync_file_range(mFile, static_cast<off64_t>(at), available, SYNC_FILE_RANGE_WRITE);
    context.Update(bytes, available);
    at += available;
  }
  digest = mDigest = context.Get();
  return 0;
}

void ExternalFile::StartSync() { ::sync_file_range(mFile, 0, 0, SYNC_FILE_RANGE_WRITE); }

Error ExternalFile::Sync() { return ::fsync(mFile) == 0 && ::fsync(mFolder) == 0 ? Error() : ToError(errno); }

Error ExternalFile::SyncAgain() {
  struct stat info;
  if (::fstat(mFile, &info) != 0) return ToError(errno);
  if (info.st_nlink == 0) return 0;
  std::vector<char> bytes(1 << 20);
  // The system still has it in memory, mostly.
  auto const forEachPart = [&](auto const& use) {
    ssize_t count = 0;
    for (off_t at = 0; (count = ::pread(mFile, bytes.data(), bytes.size(), at)) > 0; at += count) {
      if (!use(static_cast<std::size_t>(count), at)) return false;
    }
    return count == 0;
  };
  CRCContext context;
  if (!forEachPart([&](std::size_t count, off_t) { return context.Update(bytes.data(), count), true; }))
    return ToError(errno);
  if (!(context.Get() == mDigest)) return 0;
  bool const isWritten = forEachPart([&](std::size_t count, off_t at) {
    return ::pwrite(mFile, bytes.data(), count, at) == static_cast<ssize_t>(count);
  });
  return isWritten ? Sync() : ToError(errno);
}

std::uint64_t ExternalFile::GetIdentity() const { return MakeIdentity(mFile, "", AT_EMPTY_PATH); }

bool ExternalFile::SetName(std::string const& name) {
  if (mOwnName.empty())
    return ::linkat(AT_FDCWD, GetLink(mFile).c_str(), mFolder, name.c_str(), AT_SYMLINK_FOLLOW) == 0;
  // Many of these disks know one name for a file, and others can't say that it must be free.
  bool const isNamed = ::renameat2(mFolder, mOwnName.c_str(), mFolder, name.c_str(), RENAME_NOREPLACE) == 0 ||
                       (::linkat(mFolder, mOwnName.c_str(), mFolder, name.c_str(), 0) == 0 &&
                        ::unlinkat(mFolder, mOwnName.c_str(), 0) == 0);
  if (isNamed) mOwnName.clear();
  return isNamed;
}

void ExternalFile::SetOwner(std::uint64_t owner, DBContainerUses::Entry const& entry) {
  std::string const numbers =
      std::to_string(entry.first.GetValue()) + " " + std::to_string(entry.second.GetValue());
  for (auto const& [name, text] :
       {std::pair{kOwnerAttribute, std::to_string(owner)}, {kEntryAttribute, numbers}})
    static_cast<void>(::fsetxattr(mFile, name, text.data(), text.size(), 0));
}

std::uint64_t ExternalFile::GetOwner(std::string const& path) {
  return std::strtoull(GetAttribute(path, kOwnerAttribute).c_str(), nullptr, 10);
}

std::optional<DBContainerUses::Entry> ExternalFile::GetEntry(std::string const& path) {
  WordReader numbers(GetAttribute(path, kEntryAttribute));
  std::uint64_t table = 0;
  std::uint64_t entry = 0;
  if (!(numbers >> table >> entry)) return std::nullopt;
  return DBContainerUses::Entry(table, entry);
}

std::uint64_t ExternalFile::GetIdentity(std::string const& path) {
  return MakeIdentity(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW);
}

void ExternalFile::SyncFolder(std::string const& folder) {
  int const handle = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (handle < 0) return;              // it has gone, too
  static_cast<void>(::fsync(handle));  // what comes back then is no record's
  ::close(handle);
}

bool ExternalFile::IsOnDiskOf(std::string const& file, std::string const& folder) {
  struct stat its;
  struct stat that;
  return ::stat(folder.c_str(), &its) != 0 || ::stat(file.c_str(), &that) != 0 || its.st_dev == that.st_dev;
}

}  // namespace Velmar
