#include "vaultine/files/BriefUse.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

namespace Velmar {

namespace {

// Folders can't be opened for writing, which an exclusive lock would need. So several may have this one.
struct flock MakeLock(short type, std::int64_t place) noexcept {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = place, .l_len = 1, .l_pid = 0};
}

int OpenFolder(File const& file) {
  if (file.GetPath().IsHosted()) return -1;
  std::filesystem::path const path = file.GetResolvedPath().StdioPath();
  return KeepOffStreams(::open(path.parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

}  // namespace

BriefUse::BriefUse(File const& file)
    : mPlace(static_cast<std::int64_t>(file.GetFileIdentifier() >> 2)), mFolder(OpenFolder(file)) {
  struct flock lock = MakeLock(F_RDLCK, mPlace);
  if (mFolder >= 0) ::fcntl(mFolder, F_OFD_SETLK, &lock);
}

BriefUse::~BriefUse() {
  if (mFolder < 0) return;
  struct flock lock = MakeLock(F_UNLCK, mPlace);
  ::fcntl(mFolder, F_OFD_SETLK, &lock);  // a process that was forked meanwhile has it, too
  ::close(mFolder);
}

bool BriefUse::HasOthers() const noexcept {
  struct flock lock = MakeLock(F_WRLCK, mPlace);
  return mFolder >= 0 && ::fcntl(mFolder, F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

}  // namespace Velmar
