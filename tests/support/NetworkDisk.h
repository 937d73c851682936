#pragma once

#include <fcntl.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string>

namespace Velmar {

// As long as it lives no file that this process has open can be replaced: whoever tries it gets an error, and that file is gone once it is
// closed. So do some disks of networks. On others nothing gets another name. For one source of a test program, which renames its files by
// way of this.
class NetworkDisk {
public:
  explicit NetworkDisk(bool renames = true) {
    sIsThere = true;
    sRenames = renames;
  }
  ~NetworkDisk() { sIsThere = false; }
  NetworkDisk(NetworkDisk const&) = delete;
  NetworkDisk& operator=(NetworkDisk const&) = delete;

  static bool IsThere() noexcept { return sIsThere; }
  static bool Renames() noexcept { return sRenames; }
  static bool IsOpen(std::string const& path) {
    std::error_code ignored;
    for (auto const& entry : std::filesystem::directory_iterator("/proc/self/fd")) {
      std::string const file = std::filesystem::read_symlink(entry.path(), ignored).string();
      if (file == path || file == path + " (deleted)") return true;
    }
    return false;
  }

private:
  static inline bool sIsThere = false;
  static inline bool sRenames = true;
};

}  // namespace Velmar

extern "C" [[gnu::visibility("default")]] int rename(char const* from, char const* to) noexcept {
  bool const isThere = Velmar::NetworkDisk::IsThere();
  if (isThere && !Velmar::NetworkDisk::Renames()) {
    errno = EPERM;
    return -1;
  }
  if (!isThere || !Velmar::NetworkDisk::IsOpen(to)) return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
  ::unlink(to);
  errno = ENOENT;
  return -1;
}

extern "C" [[gnu::visibility("default")]] int renameat2(int fromFolder, char const* from, int toFolder,
                                                        char const* to, unsigned flags) noexcept {
  if (!Velmar::NetworkDisk::IsThere())
    return static_cast<int>(::syscall(SYS_renameat2, fromFolder, from, toFolder, to, flags));
  errno = EINVAL;
  return -1;
}
