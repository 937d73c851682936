#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

class ByteBuffer;
class SwapIStream;
class SwapOStream;
class TextBuffer;

inline constexpr char16_t kCharPathSeparator = u'/';

// The kinds of paths, the same on all machines since paths are stored and sent. Letter case counts nothing.
inline constexpr std::u16string_view kType_File = u"file";
inline constexpr std::u16string_view kType_FileWin = u"filewin";
inline constexpr std::u16string_view kType_FileMac = u"filemac";
inline constexpr std::u16string_view kType_FileUnix = u"fileunix";
inline constexpr std::u16string_view kType_FilePlatform = kType_FileUnix;
inline constexpr std::u16string_view kType_Image = u"image";
inline constexpr std::u16string_view kType_Movie = u"movie";
inline constexpr std::u16string_view kType_QNNet = u"qnnet";
inline constexpr std::u16string_view kType_Odbc = u"odbc";
inline constexpr std::u16string_view kType_Size = u"size";
inline constexpr std::u16string_view kType_RemoteContainer = u"remote";
inline constexpr std::u16string_view kType_Cistern = u"cistern";

// Where a file is: its kind, its folders and its name. A value, which may be relative and need not exist; a
// path without a name is a folder. Every setter also reads "\" as a separator.
class VELMAR_EXPORT UniversalPath {
public:
  UniversalPath() = default;
  explicit UniversalPath(unistring const& commandLineFormat) { SetCommandLineFormat(commandLineFormat); }
  UniversalPath(std::u16string_view type, unistring const& path, unistring const& name);

  friend bool operator==(UniversalPath const& a, UniversalPath const& b) noexcept {
    return a.Compare(b) == 0;
  }
  friend bool operator<(UniversalPath const& a, UniversalPath const& b) noexcept { return a.Compare(b) < 0; }

  unistring const& GetType() const noexcept { return mType; }
  void SetType(std::u16string_view type);
  unistring GetPath() const;  // the folders, with the separator behind each
  void SetPath(std::u16string_view path);
  unistring const& GetName() const noexcept { return mName; }  // with its extension; empty for a folder
  void SetName(unistring const& name);  // what stands before a separator in it goes to the folders
  unistring GetBasename() const;
  unistring GetExtension() const;                    // without its dot
  void SetExtension(std::u16string_view extension);  // with or without its dot
  bool RemoveExtensionIfMatch(std::u16string_view extension);
  void Clear();

  // The folders from 0; an absolute path has the empty root as element 0.
  std::uint32_t CountPathElements() const noexcept { return static_cast<std::uint32_t>(mFolders.size()); }
  unistring GetPathElement(std::uint32_t i) const { return i < mFolders.size() ? mFolders[i] : unistring(); }
  void SetPathElement(std::uint32_t i, unistring const& element);
  bool SetToParent();
  void SetToChild(std::u16string_view folders);
  unistring GetChildSubPath(UniversalPath const& base) const;  // what leads from a folder to this path

  bool IsHosted() const noexcept;
  bool IsInCistern() const noexcept;
  bool IsLocalFile() const noexcept;  // a database file that is not hosted
  bool IsAbsolute() const noexcept { return !mFolders.empty() && mFolders[0].empty(); }
  bool IsValid() const noexcept { return !mName.empty() || !mFolders.empty(); }
  // Both change nothing when they fail.
  bool SetRelativeTo(UniversalPath const& folder);
  bool SetAbsoluteFrom(UniversalPath const& base);
  void ConvertAbsolutePathToRelativePath();

  bool Exists() const;
  Error Delete() const;
  // The same file behind all links; a missing extension counts as the default one.
  bool SameFile(UniversalPath const& other, std::u16string_view defaultExtension = {}) const;

  // "file:/data/Sales.jkd12", for users, logs and stored paths; false without a known type.
  unistring GetUserEntryFormat() const;
  bool SetUserEntryFormat(std::u16string_view text);
  // "/data/Sales.jkd12"; a folder ends with "/" and a relative path begins with none, so texts can be joined.
  unistring GetCommandLineFormat() const { return GetPath() + mName; }
  bool SetCommandLineFormat(std::u16string_view text);
  unistring MakePlatformSpec() const { return GetCommandLineFormat(); }
  std::string StdioPath() const;  // for the system and C libraries
  std::string StdStreamPath() const { return StdioPath(); }
  std::string GetAsRelativeURL() const;

  // The forms of all systems, each read back as the same path; error 826 when a text or path has no such
  // form.
  Error GetPosixPath(unistring& text) const;
  Error SetWithPosixPath(std::u16string_view text);
  Error GetWinUNCPath(unistring& text) const;
  Error SetWithWinUNCPath(std::u16string_view text);
  Error GetWinDrivePath(unistring& text) const;
  Error SetWithWinDrivePath(std::u16string_view text);
  Error GetURLPath(unistring& text) const;
  Error SetWithURLPath(std::u16string_view text);

private:
  bool IsServerPath() const noexcept;
  bool IsDrivePath() const noexcept;
  int Compare(UniversalPath const& other) const noexcept;

  unistring mType{kType_File};
  std::vector<unistring> mFolders;
  unistring mName;
};

// A path in the system's own form.
inline UniversalPath FilePlatformSpec(unistring const& text) { return UniversalPath(text); }

VELMAR_EXPORT UniversalPath GetWorkingFolder();  // from where relative paths count

// Lists of paths, as user entry formats between returns. The reader fills what it can and still tells a
// failure.
VELMAR_EXPORT unistring UniversalPathListToUnistring(std::vector<UniversalPath> const& list,
                                                     char16_t separator = u'\r');
VELMAR_EXPORT bool UnistringToUniversalPathList(std::u16string_view text, std::vector<UniversalPath>& list,
                                                char16_t separator = u'\r');
VELMAR_EXPORT bool TextToUniversalPathList(TextBuffer const& text, std::vector<UniversalPath>& list);

VELMAR_EXPORT void UniversalPathListToStream(std::vector<UniversalPath> const& list, SwapOStream& stream);
VELMAR_EXPORT bool StreamToUniversalPathList(SwapIStream& stream, std::vector<UniversalPath>& list);
VELMAR_EXPORT Error UniversalPathListToByteBuffer(std::vector<UniversalPath> const& list, ByteBuffer& buffer);
VELMAR_EXPORT bool ByteBufferToUniversalPathList(ByteBuffer const& buffer, std::vector<UniversalPath>& list);

// Rules for texts that were written on some system, without a look at the disk.
VELMAR_EXPORT bool IsMacAbsolutePath(std::u16string_view text) noexcept;
VELMAR_EXPORT bool IsWindowsAbsolutePath(std::u16string_view text) noexcept;
VELMAR_EXPORT bool IsWindowsUNCPath(std::u16string_view text) noexcept;
VELMAR_EXPORT bool HasUnsupportedWindowsCharacters(std::u16string_view text) noexcept;
VELMAR_EXPORT bool HasUnsupportedMacCharacters(std::u16string_view text) noexcept;
VELMAR_EXPORT bool IsUnsupportedWindowsPathSegment(std::u16string_view segment) noexcept;

// Any text as one plain name, and any as a path that can't climb. Peers send such texts.
VELMAR_EXPORT unistring CleanupFileName(std::u16string_view text);
VELMAR_EXPORT unistring CleanupRelativePath(std::u16string_view text);

VELMAR_EXPORT std::uint64_t FreeSpaceOnLocalVol(UniversalPath const& path);
// Whether the file, or a new one in its folder, can be written.
VELMAR_EXPORT bool FindWritableFile(UniversalPath& path);
VELMAR_EXPORT bool CreateOrVerifyDirectoriesForPath(unistring const& folder, bool create,
                                                    UniversalPath& path);
// The first candidate that exists, relative ones looked for below the parent.
VELMAR_EXPORT bool FindFile(std::vector<UniversalPath> const& candidates, UniversalPath const& parent,
                            UniversalPath& found);

}  // namespace Velmar
