// Texts that name storage and files.

#include <algorithm>

#include "DBBinaryData.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

namespace {

bool IsSeparator(char16_t c) noexcept { return c == u'/' || c == u'\\'; }

// Calls for each line that has a kind, until one answers false.
template <class Call>
void ForEachLine(unistring const& text, Call&& call) {
  std::u16string_view rest = text;
  while (!rest.empty()) {
    std::u16string_view const line = rest.substr(0, rest.find(u'\r'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    std::size_t const colon = line.find(u':');
    if (colon != line.npos && !call(unistring(line.substr(0, colon)), line.substr(colon + 1))) return;
  }
}

}  // namespace

void DBBinaryData::AppendForwardSlashIfNeeded(unistring& path) {
  if (path.empty() || !IsSeparator(path.back())) path += u'/';
}

void DBBinaryData::CleanupForURL(unistring& text) {
  std::replace_if(
      text.begin(), text.end(),
      [](char16_t c) { return std::u16string_view(u"&<>{} `^%;#").find(c) != std::u16string_view::npos; },
      u'_');
}

void DBBinaryData::CleanupForHTML(unistring& text) {
  text.ReplaceAll(u"&", u"&amp;");
  text.ReplaceAll(u"<", u"&lt;");
  text.ReplaceAll(u">", u"&gt;");
  text.ReplaceAll(u"\"", u"&quot;");
  text.ReplaceAll(u"'", u"&apos;");
}

// Nothing lies below the folder of secure storage.
void DBBinaryData::CleanupOpenStoragePath(unistring& path) {
  constexpr std::u16string_view kSecure = u"secure/";
  path.erase(0, std::min(path.find_first_not_of(u" /\\"), path.size()));
  path = CleanupRelativePath(path);
  while (unistring(path.substr(0, kSecure.size())).CaseInsensitiveEqual(unistring(kSecure)))
    path.erase(0, kSecure.size());
  if (!path.empty() && path.back() != u':') AppendForwardSlashIfNeeded(path);
}

Error DBBinaryData::IsBaseDirectoryValid(unistring const& path, bool& relative) {
  constexpr std::size_t kLongest = 200;
  relative = false;
  if (path.empty() || path.size() > kLongest) return kErrorBadBaseFolder;
  bool const isWindows = IsWindowsAbsolutePath(path) || IsWindowsUNCPath(path);
  bool const isMac = !isWindows && IsMacAbsolutePath(path);
  relative = !isWindows && !isMac;
  if (!isMac &&
      HasUnsupportedWindowsCharacters(std::u16string_view(path).substr(IsWindowsAbsolutePath(path) ? 2 : 0)))
    return kErrorBadBaseFolder;
  if (!isWindows && HasUnsupportedMacCharacters(path)) return kErrorBadBaseFolder;
  if (relative && path.find(u'/') != path.npos && path.find(u'\\') != path.npos) return kErrorBadBaseFolder;

  unistring rest = path.substr(IsWindowsAbsolutePath(path) ? 3 : isWindows ? 2 : isMac ? 1 : 0);
  if (!isMac) std::replace(rest.begin(), rest.end(), u'\\', u'/');
  if (rest.empty()) return 0;
  if (rest.back() != u'/') rest += u'/';
  for (std::size_t begin = 0; begin < rest.size();) {
    std::size_t const end = rest.find(u'/', begin);
    std::u16string_view const segment = std::u16string_view(rest).substr(begin, end - begin);
    if (segment.empty() || segment == u"." || segment == u"..") return kErrorBadBaseFolder;
    if (!isMac &&
        (segment.front() == u' ' || segment.back() == u' ' || IsUnsupportedWindowsPathSegment(segment)))
      return kErrorBadBaseFolder;
    begin = end + 1;
  }
  return 0;
}

bool DBBinaryData::IsPathFromContainerCache(unistring const& path) {
  return path.find(u"/Quenlar/ContainerCache") != path.npos;
}

bool DBBinaryData::IsFileReferenceValid(unistring const& text, unistring& kind) {
  kind.clear();
  ForEachLine(text, [&](unistring const& word, std::u16string_view) {
    if (word.CaseInsensitiveEqual(unistring(kType_RemoteContainer))) return false;
    for (std::u16string_view const known : {kType_File, kType_Image, kType_Movie}) {
      if (word.CaseInsensitiveEqual(unistring(known)) ||
          word.CaseInsensitiveEqual(unistring(known) + unistring(u"unix")))
        kind = known;
    }
    return kind.empty();
  });
  return !kind.empty();
}

CoordSize DBBinaryData::GetImageDimensionsFromFileReference(unistring const& text) {
  CoordSize size;
  ForEachLine(text, [&](unistring const& word, std::u16string_view path) {
    std::size_t const comma = path.find(u',');
    if (!word.CaseInsensitiveEqual(unistring(kType_Size)) || comma == path.npos) return true;
    size = {static_cast<double>(unistring(path.substr(0, comma)).StringToNum()),
            static_cast<double>(unistring(path.substr(comma + 1)).StringToNum())};
    return false;
  });
  return size;
}

bool DBBinaryData::ResolveFileReference(unistring const& text, unistring const& kind,
                                        DBFileUser const& fileUser, UniversalPath& found, QuadChar& type,
                                        ReferenceReader reader) {
  type = {};
  std::vector<UniversalPath> candidates;
  if (!DBValueContext::Get().MayReadFiles(fileUser) || !UnistringToUniversalPathList(text, candidates))
    return false;
  // What may not be read is not there, and nobody hears of its name.
  auto const finds = [&](UniversalPath const& parent, UniversalPath const& candidate) {
    UniversalPath file;
    if (!FindFile({candidate}, parent, file) ||
        (reader == kFormula && !DBValueContext::Get().MayFormulasRead(fileUser, file)))
      return false;
    found = file;
    return true;
  };
  std::vector<UniversalPath> const parents = DBValueContext::Get().GetParentPaths(fileUser);
  if (std::none_of(parents.begin(), parents.end(), [&](UniversalPath const& parent) {
        return std::any_of(candidates.begin(), candidates.end(),
                           [&](UniversalPath const& candidate) { return finds(parent, candidate); });
      }))
    return false;
  type = kind == kType_File ? QuadChar(QuadChar::kType_FILE)
                            : QuadChar::GetTypeFromFileExtension(found.GetExtension());
  return true;
}

}  // namespace Velmar
