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

// Those who may write a database. What others may read there is no reason to show them its pictures.
class Writers {
public:
  explicit Writers(std::string const& database) : mAreKnown(::stat(database.c_str(), &mDatabase) == 0) {}

  void Share(int made, mode_t rightsOfGroup) const {
    constexpr auto kAsItIs = static_cast<uid_t>(-1);
    if (!mAreKnown) return;
    bool const hasGroup = (mDatabase.st_mode & S_IWGRP) != 0;
    gid_t const group = hasGroup ? mDatabase.st_gid : kAsItIs;
    // Not everybody can give a file away, but to a group of his own.
    bool const isGiven = ::fchown(made, mDatabase.st_uid, group) == 0 || ::fchown(made, kAsItIs, group) == 0;
    struct stat info;
    if (hasGroup && isGiven && ::fstat(made, &info) == 0)
      static_cast<void>(::fchmod(made, (info.st_mode & 07777) | rightsOfGroup));
  }

private:
  struct stat mDatabase = {};
  bool mAreKnown;
};

// With its parents. Answers it, or the system's number below 0. None of them is looked for by its path once it is made: somebody may have
// put a link there, and would be given what it leads to.
int MakeFolder(std::filesystem::path const& path, Writers const& writers) {
  int const there = ::open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
  if (there >= 0) return there;
  if (errno != ENOENT || !path.has_relative_path()) return -errno;
  if (!path.has_filename()) return MakeFolder(path.parent_path(), writers);
  int const parent = MakeFolder(path.parent_path(), writers);
  if (parent < 0) return parent;
  std::string const name = path.filename();
  bool const isNew = ::mkdirat(parent, name.c_str(), 0777) == 0;
  int folder = isNew || errno == EEXIST
                   ? ::openat(parent, name.c_str(), O_DIRECTORY | O_CLOEXEC | (isNew ? O_NOFOLLOW : O_PATH))
                   : -1;
  if (folder < 0) folder = -errno;
  if (isNew && folder >= 0) writers.Share(folder, S_IRWXG);
  ::close(parent);
  return folder;
}

}  // namespace

ExternalFile::ExternalFile(std::string const& base, std::string const& folder, std::string const& database) {
  Writers const writers(database);
  int const made = MakeFolder(folder, writers);
  if (made < 0) {
    mFailure = -made;
    return;
  }
  mFolder = ::openat(made, ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  ::close(made);
  if (mFolder < 0) return;
  std::error_code failed;
  // Somebody may have put a link there that leads elsewhere.
  std::string const place = std::filesystem::read_symlink(GetLink(mFolder), failed).string();
  if (!IsPathBelow(std::filesystem::canonical(base, failed).string(), place)) return;
  mFile = KeepOffStreams(::openat(mFolder, ".", O_TMPFILE | O_RDWR | O_CLOEXEC, 0600));
  if (mFile < 0) {
    mOwnName = "." + UUniqueID::GenerateAsHex(false) + ".new";
    mFile = KeepOffStreams(::openat(mFolder, mOwnName.c_str(), O_CREAT | O_EXCL | O_RDWR | O_CLOEXEC, 0600));
    mFailure = errno;
  }
  if (mFile >= 0) writers.Share(mFile, S_IRGRP | S_IWGRP);
}

ExternalFile::~ExternalFile() {
  if (mFile >= 0) ::close(mFile);
  if (!mOwnName.empty()) ::unlinkat(mFolder, mOwnName.c_str(), 0);
  if (mFolder >= 0) ::close(mFolder);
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
