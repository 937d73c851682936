#include "support/Directory.h"

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <map>
#include <mutex>

#include "support/MemoryReserve.h"

namespace Velmar {

namespace {

namespace fs = std::filesystem;

constexpr std::int64_t kDaysTo1970 = 719163;  // from 1 January of year 1, which is day 1

int ErrorForCode(std::error_code const& error) noexcept {
  if (!error) return 0;
  if (error == std::errc::file_exists) return kErrorExistsAlready;
  if (error == std::errc::no_such_file_or_directory || error == std::errc::not_a_directory)
    return kErrorDoesNotExist;
  if (error == std::errc::no_space_on_device) return kErrorDiskFull;
  if (error == std::errc::permission_denied || error == std::errc::operation_not_permitted ||
      error == std::errc::read_only_file_system || error == std::errc::directory_not_empty) {
    return kErrorPermission;
  }
  return kErrorReadWrite;
}

// Paths are text. A folder whose name isn't would be looked for elsewhere.
std::string FromEnvironment(char const* name) {
  char const* const value = std::getenv(name);
  return value && unistring::FromUTF8(value).ToUTF8() == value ? value : "";
}

std::string HomeFolder() {
  if (std::string const home = FromEnvironment("HOME"); !home.empty()) return home;
  passwd entry;
  passwd* found = nullptr;
  char buffer[4096];
  return getpwuid_r(getuid(), &entry, buffer, sizeof buffer, &found) == 0 && found ? found->pw_dir
                                                                                   : "/nonexistent";
}

std::string BaseFolder() {
  if (std::string const home = FromEnvironment("VELMAR_HOME"); !home.empty()) return home;
  if (std::string const data = FromEnvironment("XDG_DATA_HOME"); !data.empty()) return data + "/velmar";
  return HomeFolder() + "/.local/share/velmar";
}

std::string CachesFolder() {
  if (std::string const home = FromEnvironment("VELMAR_HOME"); !home.empty()) return home + "/Caches";
  if (std::string const cache = FromEnvironment("XDG_CACHE_HOME"); !cache.empty()) return cache + "/velmar";
  return HomeFolder() + "/.cache/velmar";
}

// Files in it are trusted when they are read back, so nobody else may have made it or put something there.
bool MakeOwnFolder(std::string const& folder) {
  std::error_code error;
  if (::mkdir(folder.c_str(), 0700) != 0 && errno == ENOENT) {
    fs::create_directories(fs::path(folder).parent_path(), error);
    ::mkdir(folder.c_str(), 0700);
  }
  struct stat info;
  if (::lstat(folder.c_str(), &info) != 0 || !S_ISDIR(info.st_mode) || info.st_uid != geteuid()) return false;
  return (info.st_mode & 0077) == 0 || ::chmod(folder.c_str(), 0700) == 0;
}

Directory FolderFrom(std::string const& path) {
  return Directory(UniversalPath(unistring::FromUTF8(path + "/")));
}

// The standard library ends the process when it finds no memory for an entry.
fs::directory_iterator Enter(Directory const& folder, std::error_code& error) {
  MemoryReserve const reserve;
  return fs::directory_iterator(folder.GetPath().StdioPath(), error);
}
void GoOn(fs::directory_iterator& at, std::error_code& error) {
  MemoryReserve const reserve;
  at.increment(error);
}

std::mutex sFoldersMutex;
std::map<int, Directory>& SetFolders() {
  static auto* const folders = new std::map<int, Directory>;
  return *folders;
}

}  // namespace

UniversalPath Directory::MakeUniversalPath(unistring const& name) const {
  UniversalPath path = mPath;
  path.SetName(name);
  return path;
}

bool Directory::Exists() const {
  std::error_code error;
  return mSet && fs::is_directory(mPath.StdioPath(), error);
}

Error Directory::Create() {
  if (!mSet) return kErrorDoesNotExist;
  return ::mkdir(mPath.StdioPath().c_str(), 0777) == 0
             ? Error()
             : Error(ErrorForCode(std::error_code(errno, std::generic_category())));
}

Error Directory::CreateIfNotExists() { return Exists() ? Error() : CreateAll(); }

Error Directory::CreateAll() {
  if (!mSet) return kErrorDoesNotExist;
  if (mPath.StdioPath().empty()) return 0;  // of a plain file name it is the working folder
  std::error_code error;
  fs::create_directories(mPath.StdioPath(), error);
  return Exists() ? 0 : error ? ErrorForCode(error) : kErrorExistsAlready;
}

Error Directory::Delete() {
  if (!mSet) return kErrorDoesNotExist;
  return ::rmdir(mPath.StdioPath().c_str()) == 0
             ? Error()
             : Error(ErrorForCode(std::error_code(errno, std::generic_category())));
}

Error Directory::DeleteAll() {
  // The root alone is no folder that anybody means, and a path that climbs can lead there.
  bool allowed = mSet && mPath.CountPathElements() > (mPath.IsAbsolute() ? 1u : 0u);
  for (std::uint32_t i = 0; i < mPath.CountPathElements(); ++i) {
    unistring const element = mPath.GetPathElement(i);
    if (element == u"." || element == u"..") allowed = false;
  }
  if (!allowed) return kErrorNotPossible;
  if (!Exists()) return kErrorDoesNotExist;
  std::error_code error;
  MemoryReserve const reserve;  // as above
  fs::remove_all(mPath.StdioPath(), error);
  return ErrorForCode(error);
}

std::vector<Directory::Entry> Directory::EnumerateContents(
    std::function<bool(Entry const&)> const& filter) const {
  std::vector<Entry> entries;
  std::error_code error;
  for (fs::directory_iterator at = Enter(*this, error), end; !error && at != end; GoOn(at, error)) {
    Entry entry;
    entry.name = unistring::FromUTF8(at->path().filename().string());
    entry.extension = MakeUniversalPath(entry.name).GetExtension();
    struct stat info;
    if (stat(at->path().c_str(), &info) != 0) continue;
    entry.isFolder = S_ISDIR(info.st_mode);
    entry.changed = info.st_mtime / 86400 + kDaysTo1970;
    if (!filter || filter(entry)) entries.push_back(std::move(entry));
  }
  return entries;
}

namespace {

// Links to folders count as nothing: whoever deletes what he has walked means this folder alone.
Error Walk(Directory const& folder, std::function<Error(UniversalPath const&)> const& process, int depth) {
  std::error_code error;
  Error result;
  for (fs::directory_iterator at = Enter(folder, error), end; !error && result == 0 && at != end;
       GoOn(at, error)) {
    unistring const name = unistring::FromUTF8(at->path().filename().string());
    std::error_code ignored;
    if (!at->is_directory(ignored)) {
      result = process(folder.MakeUniversalPath(name));
    } else if (depth > 1 && !at->is_symlink(ignored)) {
      Directory child = folder;
      child.SetToChild(name);
      result = Walk(child, process, depth - 1);
    }
  }
  return result != 0 ? result : ErrorForCode(error);
}

}  // namespace

Error Directory::ProcessFiles(std::function<Error(UniversalPath const&)> const& process, int depth) const {
  return Walk(*this, process, depth);
}

Directory Directory::GetTemporaryDirectory() {
  std::string const shared = FromEnvironment("TMPDIR");
  std::string const own = "/velmar-" + std::to_string(geteuid());
  std::string folder = (shared.empty() ? "/tmp" : shared) + own;
  if (!MakeOwnFolder(folder)) {
    folder = BaseFolder() + "/Temporary";
    // A service may have the TMPDIR of who has started it, and no home. If this fails, too, whoever makes a file there gets the error.
    if (!MakeOwnFolder(folder) && MakeOwnFolder("/tmp" + own)) folder = "/tmp" + own;
  }
  return FolderFrom(folder);
}

static std::string LastingFolderOf(uid_t user) { return "/var/tmp/velmar-" + std::to_string(user); }

Directory Directory::GetLastingDirectory() {
  std::error_code error;
  std::string const folder = LastingFolderOf(geteuid());
  return fs::is_directory("/var/tmp", error) && MakeOwnFolder(folder) ? FolderFrom(folder)
                                                                      : GetTemporaryDirectory();
}

Directory Directory::FindLastingDirectory(UniversalPath const& ownersFile) {
  struct stat file;
  struct stat folder;
  if (geteuid() != 0 || ::stat(ownersFile.StdioPath().c_str(), &file) != 0 || file.st_uid == 0) return {};
  std::string const place = LastingFolderOf(file.st_uid);
  bool const isHis = ::lstat(place.c_str(), &folder) == 0 && S_ISDIR(folder.st_mode) &&
                     folder.st_uid == file.st_uid && (folder.st_mode & 0077) == 0;
  return isHis ? FolderFrom(place) : Directory();
}

Directory Directory::GetDirectory(int number) {
  {
    std::lock_guard lock(sFoldersMutex);
    auto const set = SetFolders().find(number);
    if (set != SetFolders().end()) return set->second;
  }
  std::string const base = BaseFolder();
  switch (number) {
    case 0: {
      std::error_code error;
      fs::path const program = fs::read_symlink("/proc/self/exe", error);
      return error ? Directory() : FolderFrom(program.parent_path().string());
    }
    case 1:
      return FolderFrom(base + "/Application");
    case 2:
      return FolderFrom(base + "/Shared");
    case 4:
      return FolderFrom(base + "/Resources");
    case 6:
      return FolderFrom(base + "/Documents");
    case 9:
      return FolderFrom(CachesFolder());
    case 13:
      return FolderFrom(base + "/Data");
    default:
      return {};
  }
}

void Directory::SetDirectory(int number, Directory const& folder) {
  std::lock_guard lock(sFoldersMutex);
  if (folder.IsSet()) {
    SetFolders()[number] = folder;
  } else {
    SetFolders().erase(number);
  }
}

}  // namespace Velmar
