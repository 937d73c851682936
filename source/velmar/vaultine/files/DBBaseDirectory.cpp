#include "DBBaseDirectory.h"

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "DBField.h"
#include "DBFileUser.h"
#include "support/File.h"
#include "vaultine/files/LinkedFile.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

// Below the node of a folder, whose key is a number of 4 bytes:
//   10  its path     F0  1 when that begins at the folder of the file, 1 byte
//
// In the header of the file, from byte 3072 on, 1024 bytes:
//   "EAFI:RC" return · a line for each folder · spaces · return "CR:IFAE"
// A line is "R,Sales/" or "A,/data/Sales/" and a return, in UTF-8.

namespace {

enum : int { kKeyInUse = -1 };
constexpr std::uint32_t kHeaderAt = 3072;
constexpr std::uint32_t kHeaderSize = 1024;
constexpr std::uint32_t kMarkSize = 8;

bool EndsWithSeparator(unistring const& path) noexcept {
  return !path.empty() && (path.back() == u'/' || path.back() == u'\\');
}
void EndWithSeparator(unistring& path) {
  if (!EndsWithSeparator(path)) path += u'/';
}

std::uint32_t CountBytes(unistring const& path) { return static_cast<std::uint32_t>(path.ToUTF8().size()); }

// Where a relative folder begins. Whoever comes by a link finds it beside the file itself, unless there is one beside the link. That of an
// open file that somebody has moved is where the next opening looks for it, unless it has stayed behind.
unistring GetParentOf(unistring const& folder, File const& file) {
  auto const getParent = [](UniversalPath path) {
    path.SetName({});
    return path.GetCommandLineFormat();
  };
  auto const hasFolder = [&](unistring const& parent) {
    return UniversalPath(unistring(parent + folder)).Exists();
  };
  unistring const parent = getParent(file.GetPath());
  std::optional<UniversalPath> const place = FollowLink(file);
  if (!place) return parent;
  unistring const own = getParent(*place);
  return hasFolder(parent) && !(HasLeftItsPath(file) && hasFolder(own)) ? parent : own;
}

template <class Visit>
void ForEachEntry(DBBaseDirectoryCatalog& catalog, Visit&& visit) {
  DBMemberTypedIterator<DBBaseDirectoryEntry> entries(catalog, DBCatalog::kByKey);
  while (DBBaseDirectoryEntry* const entry = entries.GetNext()) {
    if (!visit(*entry)) return;
  }
}

}  // namespace

// --- One folder --------------------------------------------------------------------------------------------

DBBaseDirectoryEntry::DBBaseDirectoryEntry(DBBaseDirectoryCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBBaseDirectoryEntry::~DBBaseDirectoryEntry() {
  if (IsOpen()) Abort();
}

DBError DBBaseDirectoryEntry::CreateNewEntry(unistring const& path, bool relative, std::uint32_t key) {
  DBError error = GetParentCatalog().Open();
  HBInt32Key const wanted(key);
  if (error == 0) error = Create(key != kAnyKey ? &wanted : nullptr);
  if (error != 0) return error;
  SetRelative(relative);
  static_cast<void>(SetName(path));
  return Commit();
}

DBError DBBaseDirectoryEntry::DeleteEntry() {
  if (DBError const error = GetParentCatalog().Open(); error != 0) return error;
  return DBContainerStore::Get().IsUsed(GetFileUser(), GetKeyValue()) ? DBError(kErrorInUse) : Delete();
}

DBError DBBaseDirectoryEntry::SetName(unistring const& path) {
  SetMemberData(KName, path);
  return 0;
}

void DBBaseDirectoryEntry::SetRelative(bool relative) {
  SetMemberDataSwapped(KFlags, static_cast<std::uint8_t>(relative));
}

bool DBBaseDirectoryEntry::GetRelative() const {
  std::uint8_t flags = 0;
  return GetMemberDataSwapped(KFlags, flags) && (flags & 1);
}

DBError DBBaseDirectoryEntry::GetAbsoluteDirectory(unistring& path) const {
  path.clear();
  unistring folder = GetName();
  if (GetRelative()) {
    if (IsMacAbsolutePath(folder)) return kErrorBadPath;
    auto const& catalog = static_cast<DBBaseDirectoryCatalog const&>(GetParentCatalog());
    unistring base = catalog.GetPathPrefix();
    if (base.empty()) {
      bool const isAtOriginal = catalog.GetCopyMode() == DBBaseDirectoryCatalog::kFromOriginal ||
                                (catalog.GetCopyMode() == DBBaseDirectoryCatalog::kToDestination &&
                                 !catalog.GetUseDestinationPath());
      File const original(catalog.GetPathToOriginal());
      base = GetParentOf(folder, isAtOriginal ? original : *GetFileUser().GetMainFile());
    }
    EndWithSeparator(base);
    folder = base + folder;
  }
  EndWithSeparator(folder);
  std::replace(folder.begin(), folder.end(), u'/', u'\\');
  path = folder;
  return 0;
}

std::uint32_t DBBaseDirectoryEntry::GetKeyValue() const { return GetBig32(GetKey().GetKeyString() + 2); }

DBError DBBaseDirectoryEntry::CompleteDuplicate(DBBaseDirectoryEntry const& source) {
  HBKey<7> const key(source.GetKey());
  return CreateCopy(source, &key);
}

// --- Those of a file ---------------------------------------------------------------------------------------

// They say where everybody's containers are written.
DBBaseDirectoryCatalog::DBBaseDirectoryCatalog(DBFileUser& fileUser)
    : DBCatalog(fileUser, KBaseDirectories, KBaseDirectories,
                kLocksAllMembers | kPreloadAllMembers | kNeedsFullAccess) {}

// Numbers begin at 0 and never come again.
DBError DBBaseDirectoryCatalog::GenerateMemberKey(HBAbstractKey& key) {
  HBPosition data;
  if (!IsOpen() || !GetDataPos(data)) return kKeyInUse;
  HBKey<5> last;
  bool const hasLast = data.Get(KSerNum, last) != HBPosition::kNoNode && last.Length() == 5;
  if (key.IsEmpty() || key == KUnknown) {
    key = HBInt32Key(hasLast ? GetBig32(last.GetKeyString() + 2) + 1 : 0);
  } else if (MemberExists(key)) {
    return kKeyInUse;
  } else if (hasLast && !(last < key)) {
    return 0;
  }
  data.Put(KSerNum, key);
  return 0;
}

void DBBaseDirectoryCatalog::StoreOptions() {
  if (!mPendingOptions) return;
  GetFileUser().GetPreferences().number7 = *mPendingOptions;
  mPendingOptions.reset();
  GetFileUser().SavePreferences();
}

// Whoever hears of the commit may begin the next edit, and give that up.
DBError DBBaseDirectoryCatalog::StoreCommitted() {
  DBError const error = DBCatalog::StoreCommitted();
  if (error == 0) StoreOptions();
  return error;
}

// The list in the header follows, so that it is right whenever the file is looked at.
DBError DBBaseDirectoryCatalog::Commit(bool abortOnError, InteractiveErrorHandler* handler) {
  if (!IsOpen()) StoreOptions();
  if (DBError const error = DBCatalog::Commit(abortOnError, handler); error != 0) return error;
  // The catalog has them in any case; those who add folders have asked whether they fit.
  static_cast<void>(DBBaseDirectoryFileHeaderUtility(*this).SerializeIntoHeader());
  return 0;
}

void DBBaseDirectoryCatalog::Abort() {
  DBCatalog::Abort();
  if (!IsOpen()) mPendingOptions.reset();  // else they are being stored
}

std::unique_ptr<DBBaseDirectoryEntry> DBBaseDirectoryCatalog::Find(std::uint32_t key) {
  HBInt32Key const wanted(key);
  return MemberExists(wanted) ? std::make_unique<DBBaseDirectoryEntry>(*this, wanted) : nullptr;
}

bool DBBaseDirectoryCatalog::GetKeyByName(unistring const& path, HBInt32Key& key) {
  bool found = false;
  ForEachEntry(*this, [&](DBBaseDirectoryEntry const& entry) {
    found = entry.GetName().CaseInsensitiveEqual(path);
    if (found) key.SetValue(entry.GetKeyValue());
    return !found;
  });
  return found;
}

bool DBBaseDirectoryCatalog::CreateDefaultEntry(std::uint32_t key) {
  if ((key == DBBaseDirectoryEntry::kAnyKey && GetMemberCount() > 0) || !GetFileUser().HasFile())
    return false;
  unistring const folder =
      CleanupRelativePath(unistring(GetFileUser().GetUniversalPath().GetBasename() + u"/"));
  DBBaseDirectoryEntry entry(*this, KUnknown);
  if (entry.CreateNewEntry(folder, true, key) != 0) return false;
  SetGenerateThumbnails(true);
  SetThumbnailsAreTemporary(true);
  return true;
}

std::uint16_t DBBaseDirectoryCatalog::GetOptions() const {
  return mPendingOptions.value_or(GetFileUser().GetPreferences().number7);
}

void DBBaseDirectoryCatalog::SetOption(ThumbnailOptions option, bool on) {
  std::uint16_t const others = static_cast<std::uint16_t>(GetOptions() & ~option);
  mPendingOptions = static_cast<std::uint16_t>(on ? others | option : others);
}

// --- The list in the header --------------------------------------------------------------------------------

DBBaseDirectoryFileHeaderUtility::DBBaseDirectoryFileHeaderUtility(DBBaseDirectoryCatalog& catalog)
    : mCatalog(catalog) {
  ForEachEntry(catalog, [this](DBBaseDirectoryEntry const& entry) {
    mUsed += CountBytes(entry.GetName()) + kPerEntry;
    return true;
  });
}

std::uint32_t DBBaseDirectoryFileHeaderUtility::GetRemainingForAMember() const noexcept {
  std::uint32_t const rest = GetRemainingTotalAllowed();
  return rest < 800 ? rest : 797;
}

bool DBBaseDirectoryFileHeaderUtility::ShouldAllowThisNewValue(unistring const& path, bool commit) {
  std::uint32_t const total = mUsed + CountBytes(path) + kPerEntry;
  if (total >= kLimit) return false;
  if (commit) mUsed = total;
  return true;
}

bool DBBaseDirectoryFileHeaderUtility::ShouldAllowAlteredValue(std::uint32_t key, unistring const& path,
                                                               bool commit) {
  std::uint32_t const before = mUsed;
  if (std::unique_ptr<DBBaseDirectoryEntry> const entry = mCatalog.Find(key))
    DidDeleteValue(entry->GetName());
  bool const isAllowed = ShouldAllowThisNewValue(path, commit);
  if (!isAllowed || !commit) mUsed = before;
  return isAllowed;
}

void DBBaseDirectoryFileHeaderUtility::DidDeleteValue(unistring const& path) {
  mUsed -= std::min(mUsed, CountBytes(path) + kPerEntry);
}

DBError DBBaseDirectoryFileHeaderUtility::SerializeIntoHeader() {
  DBFile* const file = mCatalog.GetFileUser().GetMainFile();
  if (!file || !file->IsLocal() || file->IsReadOnly()) return 0;
  std::vector<std::string> lines;
  ForEachEntry(mCatalog, [&](DBBaseDirectoryEntry const& entry) {
    lines.push_back((entry.GetRelative() ? "R," : "A,") + entry.GetName().ToUTF8() + "\r");
    return true;
  });
  std::string block = "EAFI:RC\r";
  for (std::string const& line : lines) {
    if (block.size() + line.size() < kHeaderSize - kMarkSize) {
      block += line;
    } else if (&line != &lines.back()) {
      return kErrorTooLong;
    }
  }
  block.resize(kHeaderSize - kMarkSize, ' ');
  block += "\rCR:IFAE";
  // Others who change the header write all of it.
  file->WriterGrab();
  std::uint32_t count = 0;
  Error const error = file->Write(block.data(), kHeaderSize, kHeaderAt, count);
  file->WriterRelease();
  return error;
}

namespace {

// Calls a function with each line: whether it is relative, and its path.
template <class Visit>
Error ReadLines(UniversalPath const& path, Visit&& visit) {
  File file(path);
  if (Error const error = file.Open(File::kPermissionProbe); error != 0) return error;
  std::string block(kHeaderSize, '\0');
  std::uint32_t count = 0;
  if (Error const error = file.Read(block.data(), kHeaderSize, kHeaderAt, count); error != 0) return error;
  if (count <= 2 * kMarkSize) return 0;
  std::string_view lines(block.data() + kMarkSize, count - 2 * kMarkSize);
  for (std::size_t end; (end = lines.find('\r')) != lines.npos; lines.remove_prefix(end + 1)) {
    std::string_view const line = lines.substr(0, end);
    if (line.starts_with("R,") || line.starts_with("A,"))
      visit(line[0] == 'R', unistring::FromUTF8(std::string(line.substr(2))));
  }
  return 0;
}

}  // namespace

Error DBBaseDirectoryFileHeaderUtility::ReadFile(UniversalPath const& file, std::vector<unistring>& paths) {
  paths.clear();
  return ReadLines(file, [&](bool, unistring const& path) { paths.push_back(path); });
}

Error DBBaseDirectoryFileHeaderUtility::ReadFile(UniversalPath const& file,
                                                 std::vector<UniversalPath>& folders) {
  folders.clear();
  return ReadLines(file, [&](bool isRelative, unistring const& path) {
    folders.push_back(isRelative ? UniversalPath(unistring(GetParentOf(path, File(file)) + path))
                                 : FilePlatformSpec(path));
  });
}

// --- The folder of a field ---------------------------------------------------------------------------------

// The number stands low byte first, unlike all others.
std::uint32_t DBField::GetBaseDirectoryID() const {
  unsigned char bytes[4] = {};
  std::uint32_t size = 0;
  if (!GetMemberData(KBaseDirectories, bytes, size, sizeof bytes)) return 0xFFFFFFFF;
  return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | static_cast<std::uint32_t>(bytes[3]) << 24;
}

bool DBField::SetBaseDirectoryID(std::uint32_t id) {
  unsigned char const bytes[4] = {static_cast<unsigned char>(id), static_cast<unsigned char>(id >> 8),
                                  static_cast<unsigned char>(id >> 16), static_cast<unsigned char>(id >> 24)};
  SetMemberData(KBaseDirectories, bytes, sizeof bytes);
  return GetFileUser().GetBaseDirectoryCatalog().MemberExists(HBInt32Key(id));
}

}  // namespace Velmar
