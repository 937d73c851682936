#include "support/FileOwner.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "support/Directory.h"

namespace Velmar {

void GiveToOwner(UniversalPath const& made, UniversalPath const& place) {
  struct stat owner;
  struct stat former;
  if (::geteuid() != 0 || ::stat(Directory(place).GetPath().StdioPath().c_str(), &owner) != 0) return;
  // Where everybody may write it can be anybody's.
  if (!(made == place) && !(owner.st_mode & S_IWOTH) && ::lstat(place.StdioPath().c_str(), &former) == 0 &&
      S_ISREG(former.st_mode))
    owner = former;
  int const file = ::open(made.StdioPath().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (file < 0) return;
  struct stat info;
  // Somebody may have put another one there meanwhile.
  if (::fstat(file, &info) == 0 && S_ISREG(info.st_mode) && info.st_size == 0 && info.st_nlink == 1)
    static_cast<void>(::fchown(file, owner.st_uid, owner.st_gid));
  ::close(file);
}

}  // namespace Velmar
