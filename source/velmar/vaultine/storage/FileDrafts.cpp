#include "vaultine/storage/FileDrafts.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <ctime>
#include <string>

#include "HBFile.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "support/Random.h"
#include "vaultine/storage/CheckSum.h"
#include "vaultine/storage/FlushJournalFile.h"

namespace Velmar {

namespace {

constexpr std::u16string_view kDraftPrefix = u"velmar_copy_";

// Of all drafts for a name: by its sum, since the name itself may be as long as names can be.
unistring MakePrefix(UniversalPath const& place) {
  std::string const name = place.GetName().ToUTF8();
  return unistring(kDraftPrefix) + ToDigits(CheckSum(0, name.data(), name.size())) + u"_";
}

// One that somebody has put there leads to a database whose journal would go with the draft.
bool IsLink(UniversalPath const& path) {
  struct stat info;
  return ::lstat(path.StdioPath().c_str(), &info) == 0 && S_ISLNK(info.st_mode);
}

bool IsInUse(UniversalPath const& path) { return File(path).Open(File::kPermissionReadWrite) != 0; }

// Most of those at work are written all the time, also on disks of networks where no lock tells of them.
bool IsOld(UniversalPath const& path) {
  constexpr std::time_t kDay = 24 * 60 * 60;
  struct stat info;
  return ::stat(path.StdioPath().c_str(), &info) == 0 && info.st_mtime + kDay < std::time(nullptr);
}

}  // namespace

UniversalPath FileDrafts::MakePath(UniversalPath const& place) {
  UniversalPath path = place;
  path.SetType(kType_File);  // whatever it becomes
  path.SetName(MakePrefix(place) + unistring::FromASCII(UUniqueID::GenerateAsHex(false)) +
               unistring(kTempFileExtension));
  return path;
}

void FileDrafts::CopyRights(UniversalPath const& place, UniversalPath const& draft) {
  // Not by its name: somebody may have put a link there meanwhile, and would be given what it leads to.
  int const made = ::open(draft.StdioPath().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (made < 0) return;
  struct stat info;
  if (::stat(place.StdioPath().c_str(), &info) == 0) {
    // Not everybody can give a file away, but to a group of his own.
    bool const hasGroup = ::fchown(made, info.st_uid, info.st_gid) == 0 ||
                          ::fchown(made, static_cast<uid_t>(-1), info.st_gid) == 0;
    static_cast<void>(::fchmod(made, info.st_mode & (hasGroup ? 07777 : 07707)));
  }
  ::close(made);
}

void FileDrafts::Delete(UniversalPath const& draft) {
  HBFile file(draft);
  if (file.GetFileIdentifier() == 0) return;  // it is not there
  if (File made(draft); made.Open(File::kPermissionProbe) == 0)
    static_cast<void>(FlushJournalFile::DeleteSpare(FlushJournalFile::SparePath(made)));
  static_cast<void>(FlushJournalFile::DiscardJournals(file));
  static_cast<void>(file.Delete());
}

void FileDrafts::DeleteLeft(UniversalPath const& place) {
  Directory const folder(place);
  unistring const ours = MakePrefix(place);
  auto const isLeft = [&](Directory::Entry const& entry) {
    if (entry.isFolder || !entry.name.starts_with(kDraftPrefix) || !entry.name.ends_with(kTempFileExtension))
      return false;
    UniversalPath const path = folder.MakeUniversalPath(entry.name);
    return (entry.name.starts_with(ours) || IsOld(path)) && !IsLink(path) && !IsInUse(path);
  };
  for (Directory::Entry const& entry : folder.EnumerateContents(isLeft))
    Delete(folder.MakeUniversalPath(entry.name));
}

}  // namespace Velmar
