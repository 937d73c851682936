#include <algorithm>
#include <atomic>
#include <filesystem>

#include "HBFile.h"
#include "support/Clock.h"
#include "support/Directory.h"
#include "support/KeyStorage.h"

namespace Velmar {

// Databases that the engine keeps for itself in a folder of the user's, such as what it has read of files on other machines.
// Their pass phrases are in the user's keychain. What nobody has changed for three weeks goes, with its pass phrase, and before that
// what together takes too much room.

namespace {

constexpr int kCachesFolder = 9;
constexpr std::int64_t kMostDays = 21;
constexpr std::uintmax_t kMostSize = std::uintmax_t{2} << 30;

std::atomic<bool> sCleanUp{true};
std::atomic<bool> sSkips{false};

// With the journals that killed processes have left beside them. Saved sessions lie there, too, and have what nobody else has.
bool IsCacheFile(Directory::Entry const& entry) {
  return !entry.isFolder && entry.name.starts_with(HBFile::kCachePrefixFile) &&
         (entry.extension.CaseInsensitiveEqual(HBFile::kCacheFileExtension) ||
          entry.name.ends_with(u".fch.flush"));
}

// Today, counted as folders count it.
std::int64_t GetToday() {
  constexpr std::int64_t kDaysTo1970 = 719163;
  return CurrentTime() / 86400 + kDaysTo1970;
}

void Delete(UniversalPath const& path) {
  if (File(path).Delete() == 0)
    static_cast<void>(PasswordKeychain::DeletePassword(PasswordKeychain::kCacheFileKeys, path.GetBasename()));
}

void DeleteOldFiles(Directory const& folder) {
  std::int64_t const today = GetToday();
  for (Directory::Entry const& entry : folder.EnumerateContents(IsCacheFile)) {
    if (entry.changed + kMostDays >= today) continue;
    Delete(folder.MakeUniversalPath(entry.name));
  }
}

// What was changed last stays, and what another process has open.
void KeepRoom(Directory const& caches) {
  struct Copy {
    std::filesystem::file_time_type changed;
    std::uintmax_t size = 0;
    UniversalPath path;
  };
  std::vector<Copy> copies;
  std::uintmax_t size = 0;
  static_cast<void>(caches.ProcessFiles(
      [&](UniversalPath const& path) {
        if (!path.GetName().starts_with(HBFile::kCachePrefixFile)) return Error();
        std::error_code gone;
        std::string const name = path.StdioPath();
        Copy const copy{std::filesystem::last_write_time(name, gone), std::filesystem::file_size(name, gone),
                        path};
        if (gone) return Error();
        copies.push_back(copy);
        size += copy.size;
        return Error();
      },
      2));
  std::sort(copies.begin(), copies.end(), [](Copy const& a, Copy const& b) { return a.changed < b.changed; });
  for (Copy const& copy : copies) {
    if (size <= kMostSize) return;
    File file(copy.path);
    if (file.Open(File::kPermissionReadWrite) != 0) continue;
    Delete(copy.path);
    size -= copy.size;
  }
}

}  // namespace

HBFile::HBFile(UniversalPath const& path, unistring const& subfolder) : HBFile(path) {
  SetupCacheFile(path.GetBasename(), subfolder);
}

Directory HBFile::GetCachesDirectory() {
  Directory folder = Directory::GetDirectory(kCachesFolder);
  folder.SetToChild(u"Quenlar");
  if (folder.CreateIfNotExists() != 0) return folder;
  folder.SetToChild(u"DBCache");
  static_cast<void>(folder.CreateIfNotExists());
  return folder;
}

Directory HBFile::GetCachesDirectoryForHostedFile(unistring const& subfolder, bool create) {
  Directory folder = GetCachesDirectory();
  if (subfolder.empty()) return folder;
  folder.SetToChild(subfolder);
  if (create) static_cast<void>(folder.CreateIfNotExists());
  return folder;
}

bool HBFile::isCacheFile() const { return GetPath().GetExtension() == kCacheFileExtension; }
void HBFile::SkipCacheFolderCleanup() noexcept {
  sSkips = true;
  sCleanUp = false;
}

void HBFile::SetupCacheFile(unistring const& name, unistring const& subfolder) {
  Directory const target = GetCachesDirectoryForHostedFile(subfolder, true);
  Directory const caches = GetCachesDirectory();
  if (sCleanUp.exchange(false)) {
    DeleteOldFiles(caches);
    KeepRoom(caches);
    for (Directory::Entry const& entry :
         caches.EnumerateContents([](Directory::Entry const& found) { return found.isFolder; })) {
      Directory folder = caches;
      folder.SetToChild(entry.name);
      DeleteOldFiles(folder);
      bool const isTarget = !subfolder.empty() && entry.name == subfolder;
      if (!isTarget) static_cast<void>(folder.Delete());  // only an empty one goes
    }
  } else if (!sSkips && !name.empty() && !Exists()) {
    KeepRoom(caches);  // a program may run for months, and a host have any number of files
  }
  if (!name.empty() && !Exists())
    static_cast<void>(PlatformCreate());  // whoever opens it learns why it is missing
}

}  // namespace Velmar
