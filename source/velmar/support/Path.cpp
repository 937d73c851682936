#include "support/Path.h"

#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <iterator>

#include "support/Directory.h"
#include "support/File.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

bool IsSeparator(char16_t c) noexcept { return c == u'/' || c == u'\\'; }

bool SameText(std::u16string_view a, std::u16string_view b) noexcept {
  return a.size() == b.size() && Unicode::StringCaseCompare(a.data(), a.size(), b.data(), b.size()) == 0;
}

constexpr std::u16string_view kTypes[] = {
    kType_File,  u"filewin",   u"filemac",  u"fileunix",           kType_Image,  u"imagewin",
    u"imagemac", u"imageunix", kType_Movie, u"moviewin",           u"moviemac",  u"movieunix",
    kType_QNNet, kType_Odbc,   kType_Size,  kType_RemoteContainer, kType_Cistern};

bool IsKnownType(std::u16string_view type) noexcept {
  return std::any_of(std::begin(kTypes), std::end(kTypes),
                     [type](auto known) { return SameText(known, type); });
}

}  // namespace

UniversalPath::UniversalPath(std::u16string_view type, unistring const& path, unistring const& name)
    : mType(type) {
  SetPath(path);
  SetName(name);
}

int UniversalPath::Compare(UniversalPath const& other) const noexcept {
  if (int const order = mType.CaseInsensitiveCompare(other.mType)) return order;
  if (mFolders != other.mFolders) return mFolders < other.mFolders ? -1 : 1;
  return mName.compare(other.mName);
}

void UniversalPath::SetType(std::u16string_view type) { mType = type; }

unistring UniversalPath::GetPath() const {
  unistring path;
  for (unistring const& folder : mFolders) {
    path += folder;
    path += kCharPathSeparator;
  }
  return path;
}

void UniversalPath::SetPath(std::u16string_view path) {
  mFolders.clear();
  if (!path.empty() && IsSeparator(path[0])) mFolders.emplace_back();
  if (IsWindowsUNCPath(path) && SameText(mType, kType_FileWin)) mFolders.emplace_back();
  SetToChild(path);
}

void UniversalPath::SetName(unistring const& name) {
  std::size_t begin = name.size();
  if (!SameText(mType, kType_Odbc)) {
    while (begin > 0 && !IsSeparator(name[begin - 1])) --begin;
    SetToChild(std::u16string_view(name).substr(0, begin));
  } else {
    begin = 0;  // a data source is called what it is called
  }
  mName = name.substr(begin);
}

void UniversalPath::SetToChild(std::u16string_view folders) {
  for (std::size_t begin = 0; begin < folders.size();) {
    std::size_t end = begin;
    while (end < folders.size() && !IsSeparator(folders[end])) ++end;
    if (end > begin) mFolders.emplace_back(folders.substr(begin, end - begin));
    begin = end + 1;
  }
}

unistring UniversalPath::GetBasename() const {
  std::size_t const dot = mName.rfind(u'.');
  return dot == unistring::npos || dot == 0 ? mName : unistring(mName.substr(0, dot));
}

unistring UniversalPath::GetExtension() const {
  std::size_t const dot = mName.rfind(u'.');
  return dot == unistring::npos || dot == 0 ? unistring() : unistring(mName.substr(dot + 1));
}

void UniversalPath::SetExtension(std::u16string_view extension) {
  if (mName.empty()) return;
  if (!extension.empty() && extension[0] == u'.') extension.remove_prefix(1);
  mName = GetBasename();
  if (extension.empty()) return;
  mName += u'.';
  mName += extension;
}

bool UniversalPath::RemoveExtensionIfMatch(std::u16string_view extension) {
  if (!extension.empty() && extension[0] == u'.') extension.remove_prefix(1);
  if (extension.empty() || !SameText(GetExtension(), extension)) return false;
  mName = GetBasename();
  return true;
}

void UniversalPath::Clear() { *this = UniversalPath(); }

void UniversalPath::SetPathElement(std::uint32_t i, unistring const& element) {
  if (i >= mFolders.size()) mFolders.resize(i + 1);
  mFolders[i] = element;
}

bool UniversalPath::SetToParent() {
  if (!mName.empty()) {
    mName.clear();
    return true;
  }
  if (mFolders.size() <= (IsAbsolute() ? 1u : 0u)) return false;
  mFolders.pop_back();
  return true;
}

unistring UniversalPath::GetChildSubPath(UniversalPath const& base) const {
  if (base.mFolders.size() > mFolders.size() ||
      !std::equal(base.mFolders.begin(), base.mFolders.end(), mFolders.begin())) {
    return {};
  }
  unistring path;
  for (std::size_t i = base.mFolders.size(); i < mFolders.size(); ++i) {
    path += mFolders[i];
    path += kCharPathSeparator;
  }
  return path + mName;
}

bool UniversalPath::IsHosted() const noexcept { return SameText(mType, kType_QNNet); }
bool UniversalPath::IsInCistern() const noexcept { return SameText(mType, kType_Cistern); }
bool UniversalPath::IsLocalFile() const noexcept { return SameText(mType.substr(0, 4), kType_File); }

bool UniversalPath::SetRelativeTo(UniversalPath const& folder) {
  if (!IsAbsolute() || !folder.IsAbsolute()) return false;
  std::size_t same = 0;
  while (same < mFolders.size() && same < folder.mFolders.size() && mFolders[same] == folder.mFolders[same])
    ++same;
  std::vector<unistring> relative(folder.mFolders.size() - same, u"..");
  relative.insert(relative.end(), mFolders.begin() + static_cast<std::ptrdiff_t>(same), mFolders.end());
  mFolders = std::move(relative);
  return true;
}

bool UniversalPath::SetAbsoluteFrom(UniversalPath const& base) {
  if (IsAbsolute()) return true;
  if (!base.IsAbsolute()) return false;
  std::vector<unistring> folders = base.mFolders;
  for (unistring const& folder : mFolders) {
    if (folder == u"..") {
      if (folders.size() <= 1) return false;
      folders.pop_back();
    } else if (folder != u".") {
      folders.push_back(folder);
    }
  }
  mFolders = std::move(folders);
  return true;
}

void UniversalPath::ConvertAbsolutePathToRelativePath() {
  if (IsAbsolute()) mFolders.erase(mFolders.begin());
}

bool UniversalPath::Exists() const {
  struct stat info;
  // What another machine holds can have the path of a file that is here.
  return !IsHosted() && !IsInCistern() && stat(StdioPath().c_str(), &info) == 0;
}

Error UniversalPath::Delete() const { return File(*this).Delete(); }

bool UniversalPath::SameFile(UniversalPath const& other, std::u16string_view defaultExtension) const {
  UniversalPath a = *this;
  UniversalPath b = other;
  if (a.GetExtension().empty()) a.SetExtension(defaultExtension);
  if (b.GetExtension().empty()) b.SetExtension(defaultExtension);
  struct stat infoA;
  struct stat infoB;
  if (a.IsLocalFile() && b.IsLocalFile() && stat(a.StdioPath().c_str(), &infoA) == 0 &&
      stat(b.StdioPath().c_str(), &infoB) == 0) {
    return infoA.st_dev == infoB.st_dev && infoA.st_ino == infoB.st_ino;
  }
  return a == b;
}

// --- Text forms --------------------------------------------------------------------------------------------

// A path without a type is a variable that holds the whole of it.
unistring UniversalPath::GetUserEntryFormat() const {
  return mType.empty() ? GetCommandLineFormat() : unistring(mType + u":" + GetCommandLineFormat());
}

bool UniversalPath::SetUserEntryFormat(std::u16string_view text) {
  std::size_t const colon = text.find(u':');
  if (colon == std::u16string_view::npos || !IsKnownType(text.substr(0, colon))) return false;
  UniversalPath path;
  path.mType = text.substr(0, colon);
  path.mType.Lowercase();
  if (!path.SetCommandLineFormat(text.substr(colon + 1))) return false;
  *this = std::move(path);
  return true;
}

bool UniversalPath::SetCommandLineFormat(std::u16string_view text) {
  std::size_t name = text.size();
  while (name > 0 && !IsSeparator(text[name - 1])) --name;
  SetPath(text.substr(0, name));
  mName = text.substr(name);
  return !text.empty();
}

std::string UniversalPath::StdioPath() const {
  std::string path = GetCommandLineFormat().ToUTF8();
  // The system reads a name up to its first zero, so "Notes\0.txt" would open "Notes". No file can have one.
  for (std::size_t at = 0; (at = path.find('\0', at)) != std::string::npos;)
    path.replace(at, 1, "\xEF\xBF\xBD");
  return path;
}

std::string UniversalPath::GetAsRelativeURL() const {
  std::string url;
  for (unistring const& folder : mFolders) {
    if (!folder.empty()) url += folder.ConvertToUTF8URL() + '/';
  }
  return url + mName.ConvertToUTF8URL();
}

// A path of Windows keeps its place behind the root: "//srv/share/a" has two empty folders before the server,
// "C:\a" is "/C:/a".
bool UniversalPath::IsServerPath() const noexcept {
  return mFolders.size() > 2 && mFolders[0].empty() && mFolders[1].empty();
}

bool UniversalPath::IsDrivePath() const noexcept {
  return SameText(mType, kType_FileWin) && mFolders.size() > 1 && mFolders[0].empty() &&
         mFolders[1].size() == 2 && mFolders[1][1] == u':';
}

Error UniversalPath::GetPosixPath(unistring& text) const {
  if (!IsLocalFile() || !IsAbsolute() || SameText(mType, kType_FileWin)) return kErrorBadPath;
  text = GetCommandLineFormat();
  return 0;
}

Error UniversalPath::SetWithPosixPath(std::u16string_view text) {
  if (text.empty() || text[0] != u'/') return kErrorBadPath;
  Clear();
  SetCommandLineFormat(text);
  return 0;
}

Error UniversalPath::GetWinUNCPath(unistring& text) const {
  if (!IsServerPath()) return kErrorBadPath;
  text = GetCommandLineFormat();
  return 0;
}

Error UniversalPath::SetWithWinUNCPath(std::u16string_view text) {
  if (!IsWindowsUNCPath(text)) return kErrorBadPath;
  Clear();
  mType = kType_FileWin;
  SetCommandLineFormat(text);
  return 0;
}

Error UniversalPath::GetWinDrivePath(unistring& text) const {
  if (!IsDrivePath()) return kErrorBadPath;
  text = GetCommandLineFormat().substr(1);
  std::replace(text.begin(), text.end(), u'/', u'\\');
  return 0;
}

Error UniversalPath::SetWithWinDrivePath(std::u16string_view text) {
  if (!IsWindowsAbsolutePath(text)) return kErrorBadPath;
  Clear();
  mType = kType_FileWin;
  SetCommandLineFormat(unistring(u"/") + unistring(text));
  return 0;
}

Error UniversalPath::GetURLPath(unistring& text) const {
  if (!IsLocalFile() || !IsAbsolute()) return kErrorBadPath;
  UniversalPath rest = *this;
  text = IsServerPath() ? u"file://" : u"file:///";
  if (IsDrivePath()) {
    text += mFolders[1] + u"/";
    rest.mFolders.erase(rest.mFolders.begin(), rest.mFolders.begin() + 2);
  }
  text += unistring::FromASCII(rest.GetAsRelativeURL());
  return 0;
}

Error UniversalPath::SetWithURLPath(std::u16string_view text) {
  constexpr std::u16string_view kScheme = u"file://";
  unistring path;
  if (!SameText(text.substr(0, kScheme.size()), kScheme) ||
      !path.ConvertFromUTF8URL(unistring(text.substr(kScheme.size())).ToUTF8()) || path.empty()) {
    return kErrorBadPath;
  }
  if (path[0] != u'/') return SetWithWinUNCPath(unistring(u"//") + path);
  std::u16string_view const drive = std::u16string_view(path).substr(1);
  return IsWindowsAbsolutePath(drive) ? SetWithWinDrivePath(drive) : SetWithPosixPath(path);
}

UniversalPath GetWorkingFolder() {
  std::error_code error;
  return UniversalPath(unistring::FromUTF8(std::filesystem::current_path(error).string() + "/"));
}

// --- Rules for texts ---------------------------------------------------------------------------------------

bool IsMacAbsolutePath(std::u16string_view text) noexcept { return !text.empty() && text[0] == u'/'; }

bool IsWindowsAbsolutePath(std::u16string_view text) noexcept {
  return text.size() >= 3 && ((text[0] | 32) >= u'a' && (text[0] | 32) <= u'z') && text[1] == u':' &&
         IsSeparator(text[2]);
}

bool IsWindowsUNCPath(std::u16string_view text) noexcept {
  return text.size() >= 3 && IsSeparator(text[0]) && IsSeparator(text[1]) && !IsSeparator(text[2]);
}

bool HasUnsupportedWindowsCharacters(std::u16string_view text) noexcept {
  return std::any_of(text.begin(), text.end(), [](char16_t c) {
    return c < 32 || std::u16string_view(u"<>:\"|?*").find(c) != std::u16string_view::npos;
  });
}

bool HasUnsupportedMacCharacters(std::u16string_view text) noexcept {
  return text.find(u':') != std::u16string_view::npos || text.find(u'\0') != std::u16string_view::npos;
}

bool IsUnsupportedWindowsPathSegment(std::u16string_view segment) noexcept {
  if (segment.empty() || segment.back() == u'.' || segment.back() == u' ') return true;
  std::u16string_view const base = segment.substr(0, segment.find(u'.'));
  for (std::u16string_view const name : {u"con", u"prn", u"aux", u"nul"}) {
    if (SameText(base, name)) return true;
  }
  return base.size() == 4 && base[3] >= u'1' && base[3] <= u'9' &&
         (SameText(base.substr(0, 3), u"com") || SameText(base.substr(0, 3), u"lpt"));
}

unistring CleanupFileName(std::u16string_view text) {
  unistring name;
  for (char16_t c : text) {
    if (c >= 32 && (c < 127 || c > 159) && !IsSeparator(c)) name += c;
  }
  if (name == u"." || name == u"..") name = u"_";
  name.TruncateTo(255);
  // Counted as the file system does, and never cut inside a character.
  while (name.ToUTF8().size() > 255) name.TruncateTo(name.size() - 1);
  return name.empty() ? unistring(u"_") : name;
}

unistring CleanupRelativePath(std::u16string_view text) {
  unistring path;
  bool const folder = !text.empty() && IsSeparator(text.back());
  for (unistring const& element : unistring(text).Tokenize(u"/\\")) {
    if (element == u"." || element == u"..") continue;
    if (!path.empty()) path += kCharPathSeparator;
    path += CleanupFileName(element);
  }
  if (folder && !path.empty()) path += kCharPathSeparator;
  return path;
}

// --- Looking at the disk -----------------------------------------------------------------------------------

std::uint64_t FreeSpaceOnLocalVol(UniversalPath const& path) {
  UniversalPath folder = path;
  folder.SetName({});
  struct statvfs info;
  std::string const name = folder.StdioPath();
  if (statvfs(name.empty() ? "." : name.c_str(), &info) != 0) return 0;
  return std::uint64_t{info.f_bavail} * info.f_frsize;
}

bool FindWritableFile(UniversalPath& path) {
  if (path.Exists()) return eaccess(path.StdioPath().c_str(), W_OK) == 0;
  UniversalPath folder = path;
  folder.SetName({});
  std::string const name = folder.StdioPath();
  return eaccess(name.empty() ? "." : name.c_str(), W_OK) == 0;
}

bool CreateOrVerifyDirectoriesForPath(unistring const& folder, bool create, UniversalPath& path) {
  UniversalPath found;
  unistring text = folder;
  if (!text.empty() && text.back() != u'/') text += u'/';
  if (!found.SetCommandLineFormat(text)) return false;
  Directory directory(found);
  if (!directory.Exists() && (!create || directory.CreateAll() != 0)) return false;
  path = found;
  return true;
}

bool FindFile(std::vector<UniversalPath> const& candidates, UniversalPath const& parent,
              UniversalPath& found) {
  for (UniversalPath candidate : candidates) {
    if (!candidate.SetAbsoluteFrom(parent) || !candidate.Exists()) continue;
    found = candidate;
    return true;
  }
  return false;
}

}  // namespace Velmar
