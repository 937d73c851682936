#include "vaultine/containers/ExternalFile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "support/Random.h"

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

Error ToError(int number) {
  return number == ENOSPC || number == EDQUOT ? kErrorDiskFull : kErrorCannotStoreFile;
}

}  // namespace

ExternalFile::ExternalFile(std::string const& folder) : mFolder(folder) {
  std::error_code ignored;  // the open tells
  std::filesystem::create_directories(folder, ignored);
  mFile = ::open(folder.c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600);
  if (mFile >= 0) return;
  mOwnName = folder + "." + UUniqueID::GenerateAsHex(false) + ".new";
  mFile = ::open(mOwnName.c_str(), O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
}

ExternalFile::~ExternalFile() {
  if (mFile >= 0) ::close(mFile);
  if (!mOwnName.empty()) ::unlink(mOwnName.c_str());
}

Error ExternalFile::Write(ByteBuffer const& data, CRC& digest) {
  if (mFile < 0) return kErrorCannotStoreFile;
  CRCContext context;
  for (std::uint64_t at = 0; at < data.GetSize();) {
    unsigned char const* bytes = nullptr;
    std::uint32_t available = 0;
    if (Error const error = data.GetUnitPointer(at, bytes, available); error != 0) return error;
    context.Update(bytes, available);
    at += available;
    while (available > 0) {
      ssize_t const count = ::write(mFile, bytes, available);
      if (count < 0 && errno == EINTR) continue;
      if (count < 0) return ToError(errno);
      bytes += count;
      available -= static_cast<std::uint32_t>(count);
    }
  }
  digest = context.Get();
  return 0;
}

Error ExternalFile::Sync() { return ::fdatasync(mFile) == 0 ? Error() : ToError(errno); }

std::uint64_t ExternalFile::GetIdentity() const { return MakeIdentity(mFile, "", AT_EMPTY_PATH); }

bool ExternalFile::SetName(std::string const& name) {
  std::string const to = mFolder + name;
  if (!mOwnName.empty()) return ::link(mOwnName.c_str(), to.c_str()) == 0;
  std::string const self = "/proc/self/fd/" + std::to_string(mFile);
  return ::linkat(AT_FDCWD, self.c_str(), AT_FDCWD, to.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

std::uint64_t ExternalFile::GetIdentity(std::string const& path) {
  return MakeIdentity(AT_FDCWD, path.c_str(), AT_SYMLINK_NOFOLLOW);
}

void ExternalFile::SyncFolder(std::string const& folder) {
  int const file = ::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (file < 0) return;
  ::fsync(file);
  ::close(file);
}

}  // namespace Velmar
