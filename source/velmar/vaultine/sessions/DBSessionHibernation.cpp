#include <algorithm>
#include <filesystem>
#include <optional>

#include "DBFileReference.h"
#include "DBHost.h"
#include "DBRidList.h"
#include "DBRowSet.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBUserAccount.h"
#include "HBEncryptionInfo.h"
#include "HBStreams.h"
#include "support/Digest.h"
#include "support/Digits.h"
#include "support/Encoding.h"
#include "support/KeyStorage.h"
#include "support/MemoryReserve.h"
#include "support/Random.h"
#include "support/WholeFile.h"
#include "vaultine/files/HibernationPath.h"
#include "vaultine/files/OpenFlags.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/sessions/Hibernation.h"
#include "vaultine/sessions/Opening.h"
#include "vaultine/sessions/SessionFolders.h"
#include "vaultine/storage/HBPad.h"

namespace Velmar {

// The file VIZIVUZO_Hibernate_17 in the system's temporary folder has two lines, when it was written in seconds, and the session's
// folder or U+E000, and then one for each file user in the order in which they were made. Its fields, numbers in hexadecimal:
//   1 when it is encrypted, as all are beside an encrypted file, else 0; the seed of its pad; the number of the temporary file; "1beef", or
//   the folder below the caches where an encrypted one lies; its name
// The file of that name has the file's status, and below [F3] of the temporary file, which itself has no name:
//   01  the path, the file's identifier, 8 bytes; account and password, which only this user can read; type of the account, 4;
//       kind of client; the file's number, 4; who stands by for its host; 1 when it may log in by itself; after how many minutes its
//       user is asked again, 4, or -1; 1 when the connection to its host was encrypted, which former builds leave out
//   02  what the file user keeps of itself     17  key of its account
//   FD  incarnation of the file, 8 bytes       FF  its disk had failed
// Beside it lie the sets of records and of requests, as in any temporary file. Other files with such names are permits, see CommitPermits.

namespace {

constexpr char16_t const* kName = u"VIZIVUZO_Hibernate_17";
constexpr char16_t const* kPlainMark = u"1beef";
constexpr char16_t const* kNoFolder = u"\xE000";
constexpr std::uint32_t kKeptFlags = kOpenForReference | kHasOtherUser | HBFile::kOpenReadOnly;
constexpr std::uint32_t kIsScratch =
    0x80000000;  // among those that are saved: the file was to go when it is closed
constexpr std::uint32_t kIsSpare =
    0x40000000;  // there too: it was open only since others refer to it, and nothing was entered in it
constexpr std::uint32_t kIsUntouched =
    0x20000000;  // such a one on this machine, where he has no values of his own either
constexpr std::int64_t kSecondsAMinute = 60;
constexpr std::int64_t kLongAway = 1 << 30;  // minutes: the clock has been set back

// Below the caches, which all sessions of the user have in common, while each temporary folder has a state of its own.
unistring GetEncryptedFolder() {
  CRCContext context;
  context.Update(Directory::GetTemporaryDirectory().GetPath().GetPath());
  return u"Hibernated" + context.Get().ConvertToBase16String();
}

UniversalPath GetStatePath() { return Directory::GetTemporaryDirectory().MakeUniversalPath(kName); }

// Somebody has begun to restore it and has not got all: nothing else may take its place. Its mode says so, as that can be changed when the
// disk is full or the process has too many files open, and goes with it. Where a disk keeps no modes, all files look executable, but none
// has this bit.
constexpr std::filesystem::perms kAwaited = std::filesystem::perms::sticky_bit;

void SetAwaited() {
  std::error_code none;
  std::filesystem::permissions(GetStatePath().StdioPath(), kAwaited, std::filesystem::perm_options::add,
                               none);
}
bool IsAwaited() {
  std::error_code none;
  std::filesystem::file_status const state = std::filesystem::status(GetStatePath().StdioPath(), none);
  return std::filesystem::is_regular_file(state) &&
         (state.permissions() & kAwaited) != std::filesystem::perms::none;
}

Error ReadState(std::vector<unistring>& lines) {
  std::string bytes;
  unistring text;
  Error const error = ReadWholeFile(GetStatePath(), bytes);
  if (error != 0 || !text.ConvertFromStdString(bytes, Unicode::kUTF16)) return error;
  std::size_t end = 0;
  for (std::size_t at = text.starts_with(u'\xFEFF'); at < text.size(); at = end + 1) {
    end = std::min(text.find(u'\n', at), text.size());
    lines.push_back(text.substr(at, end - at));
  }
  return 0;
}

HBKey<5> PathOf(HBAbstractKey const& key) {
  HBKey<5> path;
  path.Concat(KHibernation, key);
  return path;
}

struct Line {
  std::uint64_t isEncrypted = 0;
  std::uint64_t padSeed = 0;
  std::uint64_t serial = 0;
  unistring folder = kPlainMark;
  unistring name;

  UniversalPath GetPath() const {
    return isEncrypted
               ? HBFile::GetCachesDirectoryForHostedFile(folder, true)
                     .MakeUniversalPath(name + u"." + unistring(HBFile::kCacheFileExtension))
               : Directory::GetTemporaryDirectory().MakeUniversalPath(name + unistring(kTempFileExtension));
  }
  std::unique_ptr<HBFile> MakeFile() const {
    auto file = std::make_unique<HBFile>(GetPath());
    if (!isEncrypted) file->SetCryptPad(std::make_unique<HBPad>(static_cast<std::uint32_t>(padSeed)));
    return file;
  }
  unistring GetText() const {
    return ToHexDigits(isEncrypted) + u" " + ToHexDigits(padSeed) + u" " + ToHexDigits(serial) + u" " +
           folder + u" " + name + u"\n";
  }
  bool Read(std::u16string_view text) {
    if (!unifileistream::GetHexField(text, isEncrypted) || !unifileistream::GetHexField(text, padSeed) ||
        !unifileistream::GetHexField(text, serial) || !unifileistream::GetField(text, folder))
      return false;
    name = unistring(text);
    auto const isPlain = [](unistring const& part) {
      return !part.empty() && part[0] != u'.' && part.find(u'/') == unistring::npos;
    };
    return isPlain(name) && isPlain(folder);
  }
  // What keeps it from being read for the moment: the process has too many files open, or its user's keychain lies on a disk that isn't
  // there yet.
  Error FindObstacle() const {
    unistringSecure key;
    Error const error = File(GetPath()).Open(File::kPermissionProbe);
    if (error != 0) return error == kErrorReadWrite ? error : Error();
    return isEncrypted ? PasswordKeychain::LookupEARPassword(PasswordKeychain::kCacheFileKeys, name, key)
                       : Error();
  }
  void Delete() const {
    static_cast<void>(File(GetPath()).Delete());
    if (isEncrypted)
      static_cast<void>(PasswordKeychain::DeletePassword(PasswordKeychain::kCacheFileKeys, name));
  }
};

// What opens a file user again.
struct Record {
  unistring path;
  std::uint64_t identifier = 0;
  unistring account;
  unistringSecure password;
  std::uint32_t accountType = 0;
  unistring keyword;
  std::int32_t serial = 0;
  unistring standbySettings;
  std::uint8_t mayLogInAlone = 0;
  std::int32_t minutes = -1;
  std::uint8_t wasEncrypted = 0;

  bool Write(SwapOStream& out) const {
    std::string clear = password.Get().ToUTF8();
    std::string sealed;
    bool const isSealed = DataProtection::Protect(clear, sealed);
    SecureClear(clear);
    out.Put(path).Put(identifier).Put(account).PutString(sealed.data(), sealed.size());
    out.Put(accountType).Put(keyword).Put(serial).Put(standbySettings).Put(mayLogInAlone).Put(minutes);
    out.Put(wasEncrypted);
    return isSealed && !out.HasFailed();
  }
  bool Read(SwapIStream& in) {
    std::string sealed;
    std::string clear;
    in.Get(path);
    in.Get(identifier);
    in.Get(account);
    in.GetString(sealed);
    in.Get(accountType);
    in.Get(keyword);
    in.Get(serial);
    in.Get(standbySettings);
    in.Get(mayLogInAlone);
    in.Get(minutes);
    if (in.HasFailed() || !DataProtection::Unprotect(sealed, clear)) return false;
    in.Get(wasEncrypted);
    unistring text = unistring::FromUTF8(clear);
    password = text;
    text.SecureClear();
    SecureClear(clear);
    return true;
  }
};

// Those of a process that was killed while it saved stand in no list.
std::vector<UniversalPath> FindSaved() {
  unistring const begin = GetSavedPrefix();
  std::vector<UniversalPath> saved;
  for (Directory const& folder : {Directory::GetTemporaryDirectory(),
                                  HBFile::GetCachesDirectoryForHostedFile(GetEncryptedFolder(), false)}) {
    for (Directory::Entry const& entry : folder.EnumerateContents(
             [&](Directory::Entry const& found) { return !found.isFolder && found.name.starts_with(begin); }))
      saved.push_back(folder.MakeUniversalPath(entry.name));
  }
  return saved;
}

// Encrypted ones have a key, too.
void DeleteSaved(std::vector<UniversalPath> const& saved, std::vector<UniversalPath> const& kept = {}) {
  for (UniversalPath const& path : saved) {
    if (std::find(kept.begin(), kept.end(), path) != kept.end()) continue;
    static_cast<void>(File(path).Delete());
    if (path.GetExtension() == HBFile::kCacheFileExtension)
      static_cast<void>(
          PasswordKeychain::DeletePassword(PasswordKeychain::kCacheFileKeys, path.GetBasename()));
  }
  Directory encrypted = HBFile::GetCachesDirectoryForHostedFile(GetEncryptedFolder(), false);
  static_cast<void>(encrypted.Delete());  // only when it is empty
}

// Who is away for good leaves nothing that could be read.
Error CreateEncrypted(HBFile& file, unistring const& name, char type) {
  unistring key = unistring::FromASCII(UUniqueID::GenerateAsHex(false));
  HBEncryptionInfo info;
  info.GenerateWithUserKeyAndType(key, type, 1);
  std::string text;
  std::string bytes(reinterpret_cast<char const*>(key.data()), key.size() * sizeof(char16_t));
  Error error = ConversionUtils::ConvertToBase64(bytes, text);
  if (error == 0)
    error = PasswordKeychain::AddOrUpdateEARPassword(PasswordKeychain::kCacheFileKeys, name,
                                                     unistringSecure(unistring::FromASCII(text)));
  key.SecureClear();
  SecureClear(bytes);
  SecureClear(text);
  return error == 0 ? file.CreateOpen(nullptr, &info) : error;
}

Error ReadAll(UniversalPath const& path) {
  File file(path);
  char bytes[1 << 16];
  std::uint32_t count = 0;
  Error error = file.Open(File::kPermissionProbe);
  for (std::int64_t at = 0; error == 0; at += count) error = file.Read(bytes, sizeof bytes, at, count);
  return error == kErrorEndOfFile ? Error() : error;
}

// What is damaged nobody can restore any more, and reads that fail don't tell of that: their disk may still be asleep.
Error OpenSaved(Line const& line, std::unique_ptr<HBFile>& file) {
  Error error = -1;
  for (int attempt = 1; attempt <= 2 && error != 0; ++attempt) {
    file = line.MakeFile();
    error = file->Open(File::kPermissionRead);
    if (error == 0) error = file->Verify(nullptr);
    if (error != 0 && ReadAll(line.GetPath()) == kErrorReadWrite) return kErrorReadWrite;
  }
  return error;
}

// Of the session that has been saved. It will be deleted with this one, so it has to be such a folder.
Directory FindSessionFolder(unistring const& commandLine) {
  UniversalPath wanted;
  wanted.SetCommandLineFormat(commandLine);
  Directory const parent = Directory::GetTemporaryDirectory();
  for (Directory::Entry const& entry : parent.EnumerateContents([](Directory::Entry const& found) {
         return found.isFolder && found.name.size() > 1 && found.name[0] == u'S' && found.name[1] >= u'0' &&
                found.name[1] <= u'9';
       })) {
    Directory folder = parent;
    folder.SetToChild(entry.name);
    if (folder.GetPath() == wanted) return folder;
  }
  return {};
}

// Numbers only go up: one that is gone stays so.
void LeadSerialNumbersTo(std::int64_t wanted) {
  constexpr std::int64_t kMost = 1 << 20;  // of a file that somebody has written by hand
  for (std::int64_t next = HBFile::GetNewSerialNumber(); next + 1 < std::min(wanted, kMost);)
    next = HBFile::GetNewSerialNumber();
}

// --- Sets --------------------------------------------------------------------------------------------------

// Whoever makes a set has it in his temporary file, also when its table is another file's.
bool IsOfTable(HBAbstractKey const& path) { return IsBaseTableKey(path) || IsAliasTableKey(path); }

bool IsSpare(DBFileUser const& fileUser) {
  auto const tables = fileUser.GetTableProxyList();
  return fileUser.GetOpeningFlags() & kOpenForReference &&
         std::none_of(tables.begin(), tables.end(),
                      [](DBTableProxy* const table) { return table->HasHeldRows(); });
}

// Variables, and what an application has to keep of him: a transaction may be saved with any file, whatever records it has. Empty lists are
// zeroes. Beside them lie the global values that he has entered.
bool HasOwnValues(std::string const& kept, HBPosition const& saved) {
  if (std::any_of(kept.begin(), kept.end(), [](char byte) { return byte != 0; })) return true;
  HBPosition tables;
  HBPosition values;
  HBKey<255> key;
  for (bool more = tables.GetAnchor(saved, PathOf(KModified));
       more && tables.GetNext(key) != HBPosition::kNoNode;) {
    if (values.GetAnchor(tables, key) && values.GetNext(key) != HBPosition::kNoNode) return true;
  }
  return false;
}

bool SaveSets(DBFileUser const& fileUser, std::vector<std::shared_ptr<DBFileUser>> const& open,
              HBPosition& saved) {
  constexpr HBKey<2> kDefaultRow(0x03);
  std::vector<HBKey<30>> external;  // sets of all records, which get other numbers in another process
  std::vector<std::shared_ptr<DBRowSet>> sets;
  for (std::shared_ptr<DBFileUser> const& owner : open) {
    for (DBTableProxy* const table : owner->GetTableProxyList()) {
      table->GetRowSetPtrList(sets);
      for (auto const& set : sets) {
        bool const isOwn = &set->GetFileUser() == &fileUser && set->GetStatus() == 0;
        if (!isOwn || !IsOfTable(set->GetKeyPath()) || set->IsPrivateRowSet()) continue;
        if (set->IsMasterSet() && table->IsForeignTable()) external.push_back(set->GetKeyPath());
        if (!set->IsMasterSet()) {
          set->FlushToDisk();
        } else if (HBPosition place; !table->IsForeignTable() &&
                                     place.GetAnchor(fileUser.GetTempFile(), set->GetKeyPath()) &&
                                     !place.NodeExists(KAlias)) {
          place.Put(KAlias, set->GetTableKey());  // its user may stand on a new record
        }
      }
    }
  }
  bool isWhole = true;
  HBPosition const own(fileUser.GetTempFile(), KNull);
  HBPosition tables(own);
  for (HBKey<255> table; tables.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<10> path;
    path.Concat(table, KList);
    if (IsOfTable(table) && HBPosition(own).NodeExists(path))
      isWhole = saved.CopyFrom(own, path, 0, nullptr) && isWhole;
  }
  for (HBKey<30> const& path : external) {
    if (HBPosition set; set.GetAnchor(saved, path)) set.Delete(kDefaultRow);
  }
  return isWhole;
}

// Their records may have gone meanwhile, while the table's count of changes may have begun anew.
bool RestoreSets(HBPosition const& saved, HBPosition& own) {
  constexpr std::uint32_t kOutdated = UINT32_MAX;
  bool isWhole = true;
  HBPosition tables(saved);
  for (HBKey<255> table; tables.GetNext(table) != HBPosition::kNoNode;) {
    if (!IsOfTable(table)) continue;
    HBKey<10> path;
    path.Concat(table, KList);
    isWhole = own.CopyFrom(saved, path, 0, nullptr) && isWhole;
    HBPosition sets;
    sets.GetAnchor(own, path);
    for (HBKey<255> key; sets.GetNext(key) != HBPosition::kNoNode;) {
      HBPosition set;
      HBPosition counts;
      if (!set.GetAnchor(sets, key) || !counts.GetAnchor(set, KModified)) continue;
      for (HBKey<255> counted; counts.GetNext(counted) != HBPosition::kNoNode;)
        counts.PutSwapped(counted, kOutdated);
      if (!set.NodeExists(KAlias))
        sets.Delete(key);  // what external sources have gets other numbers in another process
    }
  }
  return isWhole;
}

// Its application may have opened some already.
void AddMovedRows(DBFileUser& fileUser) {
  HBPosition const own(fileUser.GetTempFile(), KNull);
  HBPosition tables(own);
  for (HBKey<255> table; tables.GetNext(table) != HBPosition::kNoNode;) {
    HBKey<10> path;
    path.Concat(table, KList);
    HBPosition sets;
    if (!IsOfTable(table) || !sets.GetAnchor(own, path)) continue;
    for (HBKey<255> key; sets.GetNext(key) != HBPosition::kNoNode;) {
      HBPosition set;
      HBSerialKey<5> found;
      if (!set.GetAnchor(sets, key)) continue;
      set.Delete(KHasMoved);
      // Former builds had those of other files' tables at the same places.
      if (table.IsValidSerialKey() && set.Get(KAlias, found) != HBPosition::kNoNode &&
          &fileUser.GetTableProxy(found).GetFileUser() != &fileUser) {
        sets.Delete(key);
        continue;
      }
      if (!set.NodeExists(KMovedRows)) continue;
      set.Get(KAlias, found);
      DBRidList moved(set, KMovedRows);
      if (std::shared_ptr<DBRowSet> const open =
              fileUser.GetTableProxy(found).FindRowSet(fileUser, set.GetAnchorPath())) {
        DBRidListIter rows(moved);
        for (HBSerialKey<9> row; !open->IsMasterSet() && rows.NextRid(row);)
          open->AddRow(DBRow(row), DBRow(KEnd));
      } else {
        DBRidList(set, KItems).OrRids(moved);
      }
      moved.Disassociate();
      set.Delete(KMovedRows);
    }
  }
}

}  // namespace

// --- The state ---------------------------------------------------------------------------------------------

static Error CreateOpen(File& state) {
  Error error = state.Create();
  if (error == 0) error = state.SetDataProtectionLevel(2);
  return error == 0 ? state.Open(File::kPermissionReadWrite) : error;
}

DBError DBSession::CreateHibernationFile() {
  if (!mHibernation) mHibernation = std::make_unique<Hibernation>();
  mHibernation->written.reset();
  auto file = std::make_unique<File>(GetStatePath());
  // Who restores the last one deletes all that is saved when he has it.
  Error error = file->Open(File::kPermissionReadWrite);
  mHibernation->isOfLast = error == 0;
  if (error == 0 && IsAwaited()) error = kErrorInUse;
  if (error == kErrorDoesNotExist) error = CreateOpen(*file);
  if (error == 0) mHibernation->written = std::move(file);
  return DBError(error);
}

void DBSession::CloseHibernationFile(bool deleteIt) {
  bool const isOfLast = WritingHibernationFile() && mHibernation->isOfLast;
  if (deleteIt && !isOfLast) static_cast<void>(File(GetStatePath()).Delete());
  if (mHibernation) mHibernation->written.reset();
}

// All at once: a process that is killed before has left the last one as it was. Until then it lies among what is saved, where the next
// saving deletes it.
Error DBSession::Hibernation::Write(unistring const& lines) {
  auto next = std::make_unique<File>(
      Directory::GetTemporaryDirectory().MakeUniversalPath(MakeSavedName() + unistring(kTempFileExtension)));
  std::string bytes;
  std::uint32_t count = 0;
  if (!unistring(u"\xFEFF" + lines).ConvertToStdString(bytes, Unicode::kUTF16)) return kErrorReadWrite;
  MemoryReserve const reserve;  // it can't break off when this one has taken the place of the last
  Error error = CreateOpen(*next);
  if (error == 0) error = next->Write(bytes.data(), static_cast<std::uint32_t>(bytes.size()), 0, count);
  if (error == 0) error = next->Flush(false);
  if (error == 0) error = next->Rename(GetStatePath());
  if (error == 0) error = next->Flush(true);  // a machine that sleeps may run out of power
  if (error != 0) {
    static_cast<void>(next->Delete());
    return error;
  }
  written = std::move(next);
  isOfLast = false;
  return 0;
}

bool DBSession::WritingHibernationFile() const noexcept { return mHibernation && mHibernation->written; }
bool DBSession::HasHibernationState() { return GetStatePath().Exists(); }

void DBSession::DeleteHibernationState(bool deleteTempFiles) {
  UniversalPath const path = GetStatePath();
  std::vector<unistring> lines;
  if (deleteTempFiles) static_cast<void>(ReadState(lines));
  // From then on others may save something.
  std::vector<UniversalPath> const saved = deleteTempFiles ? FindSaved() : std::vector<UniversalPath>();
  // First: a process that is killed on the way leaves no list of what is gone.
  static_cast<void>(File(path).Delete());
  for (std::size_t i = 2; i < lines.size(); ++i) {
    if (Line line; line.Read(lines[i])) line.Delete();
  }
  if (deleteTempFiles) DeleteSaved(saved);
}

bool DBSession::IsRestoringFromHibernation() const noexcept { return mHibernation && mHibernation->task; }
bool DBSession::PostponeRestoring(DBError const& error) noexcept {
  if (!IsRestoringFromHibernation()) return false;
  mHibernation->postponedBy = error;
  return true;
}
Task* DBSession::RestoreFromHibernationTask() const noexcept {
  return mHibernation ? mHibernation->task : nullptr;
}
unistring DBSession::GetCurrentHibernationUsername() const {
  return mHibernation ? mHibernation->userName : unistring();
}

// With what everybody knows who opens the file.
bool DBSession::AllowAutoLoginAfterRestore(DBFileUser const& fileUser) {
  DBAuthenticationInfo const& credentials = fileUser.GetAuthenticationInfo();
  if (credentials.GetType() == DBAuthenticationInfo::kOAuth) return false;
  if (credentials.GetType() == DBAuthenticationInfo::kGuest) return true;
  DBUserAccountCatalog const& accounts = fileUser.GetUserAccountCatalog();
  return credentials.GetUserNameW() == accounts.GetDocumentDefaultUserName() &&
         credentials.GetPassword() == accounts.GetDocumentDefaultPassword();
}

// --- Saving ------------------------------------------------------------------------------------------------

namespace {

// Whoever has lost a file may have opened it anew. A session has it under one account, the last one.
bool IsOpenAsAnother(DBFileUser const& fileUser, std::vector<std::shared_ptr<DBFileUser>> const& open) {
  return std::any_of(open.begin(), open.end(), [&](std::shared_ptr<DBFileUser> const& other) {
    return other->GetCreateStamp() > fileUser.GetCreateStamp() &&
           other->GetUniversalPath() == fileUser.GetUniversalPath() &&
           !other->GetUserNameW().CaseInsensitiveEqual(fileUser.GetUserNameW());
  });
}

}  // namespace

// What has not come to its end leaves nothing, also for want of memory or when the application throws. The next saving would take its
// state for one that the application finishes.
class DBSession::Hibernation::Saving {
public:
  Saving(DBSession& session, bool isOwn) : mSession(session), mIsOwn(isOwn) {}
  ~Saving() {
    MemoryReserve const reserve;
    try {
      if (isWhole) {
        DeleteSaved(*last);
      } else if (last) {
        DeleteSaved(FindSaved(), *last);  // before others may save something
      }
      if (mIsOwn) mSession.CloseHibernationFile(!isWhole);
    } catch (...) {  // it goes no further
      if (mIsOwn) mSession.mHibernation->written.reset();
    }
  }
  Saving(Saving const&) = delete;
  Saving& operator=(Saving const&) = delete;

  std::optional<std::vector<UniversalPath>> last;  // what is saved already
  bool isWhole = false;

private:
  DBSession& mSession;
  bool const mIsOwn;
};

DBError DBSession::SaveForHibernation() {
  bool const isOwn = !WritingHibernationFile();
  // Whoever has lost his host or his disk, or was put out, has still entered something.
  std::vector<std::shared_ptr<DBFileUser>> open = GetAllFileUsers();
  if (isOwn) {
    DBError const error = CreateHibernationFile();
    if (error != 0) return error == kErrorInUse && open.empty() ? DBError() : error;
  }
  Hibernation::Saving saving(*this, isOwn);
  saving.last = FindSaved();
  std::erase_if(open, [all = open](std::shared_ptr<DBFileUser> const& fileUser) {
    // Where somebody has taken another's place who has no account there, nobody could log in again.
    bool const hasLogin = fileUser->GetPrivileges() &&
                          fileUser->GetAuthenticationInfo().GetType() != DBAuthenticationInfo::kNone;
    return !hasLogin || IsOpenAsAnother(*fileUser, all);
  });
  std::sort(open.begin(), open.end(),
            [](auto const& a, auto const& b) { return a->GetCreateStamp() < b->GetCreateStamp(); });
  unistring lines = ToDigits(CurrentTime()) + u"\n";
  lines += mTempFolder.IsSet() ? mTempFolder.GetPath().GetCommandLineFormat() : unistring(kNoFolder);
  lines += u"\n";
  DBError error;
  for (std::shared_ptr<DBFileUser> const& fileUser : open) {
    if (error == 0) error = SaveFileUser(*fileUser, lines);
  }
  DBError notStored;  // of what was committed last
  for (std::shared_ptr<DBFileUser> const& fileUser : open) {
    Error const stored = fileUser->GetMainFile()->PrepareForHibernation();
    if (!fileUser->IsRemote()) notStored.Set(DBError(stored));
  }
  if (error == 0) error = DBError(mHibernation->Write(lines));
  saving.isWhole = error == 0;
  if (saving.isWhole) mHibernation->isSaved = true;
  return error != 0 ? error : notStored;
}

DBError DBSession::SaveFileUser(DBFileUser& fileUser, unistring& lines) {
  DBFile const& file = *fileUser.GetMainFile();
  std::vector<std::shared_ptr<DBFileUser>> const open = GetAllFileUsers();
  DBAuthenticationInfo const& credentials = fileUser.GetAuthenticationInfo();
  double minutes = -1;
  Record record;
  record.path = GetSavedPath(file.GetPath());
  record.identifier = file.IsLocal() ? file.GetFileIdentifier() : 0;
  record.account = credentials.GetUserNameW();
  record.password = fileUser.GetUpdatedPassword();
  record.accountType = credentials.GetAccountType();
  record.keyword = credentials.GetPrivilegeExtension();
  record.serial = file.GetSerialNumber();
  record.standbySettings = fileUser.GetStandbySettings();
  record.mayLogInAlone = AllowAutoLoginAfterRestore(fileUser);
  if (CheckReauthenticateSetting(fileUser, minutes)) record.minutes = static_cast<std::int32_t>(minutes);
  record.wasEncrypted = fileUser.GetHost() && fileUser.GetHost()->GetIdentity().certificate.IsValid();

  HBFile& tempFile = *fileUser.GetTempFile();
  HBPosition state(&tempFile, KNull);
  state.Delete(KHibernation);
  BufferSwapOStream own;
  fileUser.SaveForHibernation(own);
  SaveSensitiveInfoForHibernation(tempFile);
  bool isWhole = !own.HasFailed();
  {
    HBCharOStream stream(state, PathOf(KIndex));
    isWhole = record.Write(stream) && isWhole;
  }
  HBCharOStream(state, PathOf(KType)).PutBytes(own.GetBytes().data(), own.GetBytes().size());
  state.Put(PathOf(KAccess), fileUser.GetUserAccountKey());
  state.PutSwapped(PathOf(KIncarnationID), file.GetIncarnationID());
  bool const isSpare = IsSpare(fileUser);
  bool const isUntouched = isSpare && file.IsLocal() && !HasOwnValues(own.GetBytes(), state);
  state.PutSwapped(PathOf(KFlags), (fileUser.GetOpeningFlags() & kKeptFlags) |
                                       (file.IsDeleteOnClose() ? kIsScratch : 0) | (isSpare ? kIsSpare : 0) |
                                       (isUntouched ? kIsUntouched : 0));
  if (!fileUser.HasFile() && !fileUser.IsRemote()) state.Put(PathOf(KEnd), nullptr, 0);

  // With it go values of the others: transactions and variables may have some of any file.
  auto const encrypted = std::find_if(open.begin(), open.end(), [](auto const& other) {
    return other->GetMainFile() && other->GetMainFile()->IsEncrypted();
  });
  Line line;
  line.isEncrypted = encrypted != open.end();
  line.padSeed = line.isEncrypted ? 0 : Tick::CurrentmSec();
  line.serial = static_cast<std::uint32_t>(tempFile.GetSerialNumber());
  if (line.isEncrypted) line.folder = GetEncryptedFolder();
  line.name = MakeSavedName();
  std::unique_ptr<HBFile> const saved = line.MakeFile();
  Error error =
      line.isEncrypted
          ? CreateEncrypted(
                *saved, line.name,
                static_cast<char>((*encrypted)->GetMainFile()->GetEncryptionInfo().GetEncryptionType()))
          : saved->CreateOpen();
  if (error == 0) {
    HBPosition copy(saved.get(), KNull);
    isWhole = copy.CopyFrom(state, KStatus, 0, nullptr) && copy.CopyFrom(state, KHibernation, 0, nullptr) &&
              SaveSets(fileUser, open, copy) && isWhole;
    error = saved->Close();
  }
  state.Delete(KHibernation);
  if (error == 0) lines += line.GetText();
  return error != 0 ? DBError(error) : isWhole ? DBError() : DBError(kErrorDiskFull);
}

// --- Restoring ---------------------------------------------------------------------------------------------

// The session is as it was before, unless it has got all: also when its application throws.
class DBSession::Hibernation::Attempt {
public:
  explicit Attempt(DBSession& session) : mSession(session), mState(*session.mHibernation) {
    task.Begin();
    mState.task = &task;
    mState.postponedBy = 0;
  }
  ~Attempt() {
    if (!isOpen) {
      try {
        GiveUp();
      } catch (...) {  // whatever it throws once more goes no further
      }
      mSession.mTempFolder = mFolder;
    }
    mState.restored.insert(mState.restored.end(), mFormer.begin(), mFormer.end());
    mState.confirmed.clear();
    mState.seconds.clear();
    mState.tempFile.reset();
    mState.task = nullptr;
    mSession.mAutoOpenMode = mMode;
  }
  Attempt(Attempt const&) = delete;
  Attempt& operator=(Attempt const&) = delete;

  // The steps. Where the files can't be opened, or are lost again, all waits for the next attempt. An error of RestoreWork only tells of
  // something that is not as it was.
  DBError OpenFiles(std::vector<unistring> const& lines);
  DBError RestoreWork();
  DBError FindLoss(bool areOpen) const;
  void LetGoOfReferred();

  Task task{kRestoringSession, Task::kCancellable, 0, 0};
  bool isDamaged = false;  // something that was saved, which the others can do without
  bool isOpen = false;

private:
  // What transactions have got back would keep the files open, and all of it is still saved.
  void GiveUp() {
    auto const restored = mState.restored;  // whoever hears of it may close some
    for (std::shared_ptr<DBFileUser> const& fileUser : restored)
      DBRecordContext::Get().GiveUpTransactions(*fileUser);
    while (!mState.restored.empty()) {
      std::shared_ptr<DBFileUser> fileUser = mState.restored.back();
      mState.restored.pop_back();
      static_cast<void>(mSession.CloseFileUser(fileUser));
    }
  }

  DBSession& mSession;
  Hibernation& mState;
  Directory const mFolder = mSession.mTempFolder;
  AutoOpenMode const mMode = std::exchange(mSession.mAutoOpenMode, kAutoOpenRestoring);
  std::vector<std::shared_ptr<DBFileUser>> const mFormer = std::exchange(mState.restored, {});
};

namespace {

bool Has(std::vector<std::shared_ptr<DBFileUser>> const& list, std::shared_ptr<DBFileUser> const& fileUser) {
  return std::find(list.begin(), list.end(), fileUser) != list.end();
}

}  // namespace

// Each line has one of them.
DBError DBSession::Hibernation::Attempt::OpenFiles(std::vector<unistring> const& lines) {
  constexpr std::size_t kFirstFile = 2;
  DBError error;
  for (std::size_t i = kFirstFile; error == 0 && i < lines.size(); ++i) {
    Line line;
    if (!task.Continue()) {
      error = kErrorCancelled;
    } else if (!line.Read(lines[i])) {
      isDamaged = isDamaged || !lines[i].empty();
    } else if (Error const obstacle = line.FindObstacle(); obstacle != 0) {
      error = DBError(obstacle);
    } else if (Error const opened = OpenSaved(line, mState.tempFile); opened == kErrorReadWrite) {
      error = DBError(opened);  // or the process has hardly a descriptor left
    } else {
      if (opened == 0) error = mSession.RestoreFileUser(mState.restored);
      isDamaged = isDamaged || opened != 0;  // also when somebody has cleared the folder where it lay
      // Others don't wait for a disk that may never work again.
      if (error != 0 && HBPosition(mState.tempFile.get(), KNull).NodeExists(PathOf(KEnd))) {
        error = 0;
        isDamaged = true;
      }
      mState.tempFile.reset();
    }
  }
  return error;
}

// What their user had there: variables, found sets, transactions.
DBError DBSession::Hibernation::Attempt::RestoreWork() {
  DBError error;
  std::vector<std::weak_ptr<DBFileUser>> const opened(mState.restored.begin(), mState.restored.end());
  for (std::size_t i = 0; i < opened.size(); ++i) {
    std::shared_ptr<DBFileUser> const fileUser = opened[i].lock();
    if (!fileUser || !Has(mState.restored, fileUser)) continue;  // whoever heard of another one has closed it
    HBPosition own(fileUser->GetTempFile(), KNull);
    if (auto const found = mState.seconds.find(i); found != mState.seconds.end()) {
      HBPosition const second(found->second.get(), KNull);
      isDamaged |= !own.CopyFrom(second, KHibernation, 0, nullptr) || !RestoreSets(second, own);
    }
    std::uint32_t flags = 0;
    if (own.GetSwapped(PathOf(KFlags), flags)) fileUser->mOpeningFlags |= flags & kKeptFlags;
    HBCharIStream stream(own, PathOf(KType));
    DBError const restored = fileUser->RestoreFromHibernation(stream);
    if (restored == kErrorDiskFull || restored == kErrorCannotStoreFile) mSession.PostponeRestoring(restored);
    error.Set(restored);
    stream.Disassociate();
    own.Delete(KHibernation);
  }
  return error;
}

// Why all of it waits for the next attempt. A host that was lost again can't have shown all fields, nor taken all that was entered; nor can
// a disk.
DBError DBSession::Hibernation::Attempt::FindLoss(bool areOpen) const {
  if (mState.postponedBy != 0) return mState.postponedBy;
  auto const isLost = [](std::shared_ptr<DBFileUser> const& fileUser) { return !fileUser->IsOpen(); };
  auto const lost = std::find_if(mState.restored.begin(), mState.restored.end(), isLost);
  if (!areOpen || lost == mState.restored.end()) return 0;
  return (*lost)->IsRemote() ? DBError(kErrorHostLost) : (*lost)->WhyClosed();
}

// Files that others refer to are open for as long as these.
void DBSession::Hibernation::Attempt::LetGoOfReferred() {
  std::vector<std::shared_ptr<DBFileUser>> kept;  // whoever breaks off here still gives up all
  for (std::shared_ptr<DBFileUser> const& fileUser : mState.restored) {
    bool isReferred = false;
    for (std::shared_ptr<DBFileUser> const& other : mSession.GetFileUserListCopy()) {
      if (fileUser->GetOpeningFlags() & kOpenForReference && other != fileUser)
        isReferred |= other->GetFileRefCatalog().Find(*fileUser) != nullptr;
    }
    if (!isReferred) kept.push_back(fileUser);
  }
  mState.restored = std::move(kept);
}

DBError DBSession::RestoreFromHibernation() {
  // Two who go on with the same work would both commit it.
  File claim(GetStatePath());
  std::vector<unistring> lines;
  Error unread = claim.Open(File::kPermissionReadWrite);
  if (unread == kErrorDoesNotExist || unread == kErrorPermission) return DBError(unread);
  if (unread == 0) unread = ReadState(lines);
  std::int64_t saved = 0;
  std::u16string_view time;
  if (!lines.empty()) time = lines.front();
  if (unread == 0 && !unifileistream::GetField(time, saved)) return kErrorDoesNotExist;
  SetAwaited();
  if (unread != 0) return DBError(unread);
  if (!mHibernation) mHibernation = std::make_unique<Hibernation>();
  Hibernation& state = *mHibernation;
  Hibernation::Attempt attempt(*this);
  std::int64_t const now = CurrentTime();
  state.minutesAway = now < saved ? kLongAway : (now - saved) / kSecondsAMinute;
  if (Directory const folder = lines.size() > 1 ? FindSessionFolder(lines[1]) : Directory(); folder.IsSet())
    mTempFolder = folder;
  DBError error = attempt.OpenFiles(lines);
  bool const areOpen = error == 0;
  if (areOpen) error = attempt.RestoreWork();
  // Only now has no set a former number any more, which another new record may have got.
  for (std::shared_ptr<DBFileUser> const& fileUser : GetFileUserListCopy()) AddMovedRows(*fileUser);
  DBError const loss = attempt.FindLoss(areOpen);
  if (loss != 0) error = loss;
  if (attempt.isDamaged) error.Set(DBError(kErrorNeedsRecovery));  // the others are open
  // A host may be out of reach for the moment: what was entered is still there for the next attempt.
  if (!areOpen || loss != 0) return error;
  attempt.LetGoOfReferred();
  attempt.isOpen = true;
  DeleteHibernationState(true);
  if (mTempFolder.IsSet()) static_cast<void>(SessionFolders::Hold(mSessionId, mTempFolder));
  return error;
}

// The session's saved temporary file tells what to open.
DBError DBSession::RestoreFileUser(std::vector<std::shared_ptr<DBFileUser>>& restored) {
  Hibernation& state = *mHibernation;
  Record record;
  {
    HBCharIStream stream(HBPosition(state.tempFile.get(), KNull), PathOf(KIndex));
    if (!stream.good() || !record.Read(stream)) return kErrorFileClosed;
  }
  UniversalPath path;
  bool isDocument = false;
  if (!FindSavedPath(record.path, path, isDocument)) return kErrorFileClosed;
  std::uint32_t flags = 0;
  HBPosition(state.tempFile.get(), KNull).GetSwapped(PathOf(KFlags), flags);
  // As it should be, or its disk isn't there yet. What refers to it opens it when that is needed.
  if (flags & (kIsScratch | kIsUntouched) && !File(path).Exists()) return 0;
  // Another one by now, or the same that was made anew to be smaller or encrypted.
  bool const isReplaced = isDocument && File(path).GetFileIdentifier() != record.identifier;
  std::vector<UniversalPath> paths{path};
  std::vector<unistring> standby;
  DBFileUser::ParseStandbySettings(record.standbySettings, standby);
  for (unistring const& host : path.IsHosted() ? standby : std::vector<unistring>()) {
    paths.push_back(path);
    paths.back().SetPath(u"/" + host + u"/");
  }

  std::pair const login(record.account, record.password.Get());
  bool const asks = record.minutes >= 0 && record.minutes <= state.minutesAway && record.mayLogInAlone == 0 &&
                    !state.confirmed.contains(login);
  DBAuthenticationInfo credentials(record.account, asks ? unistring() : record.password.Get());
  credentials.SetAccountType(record.accountType);
  if (asks) {
    credentials.SetPromptForAuth(true);
  } else {
    credentials.SetPrivilegeExtension(record.keyword);
  }
  state.userName = record.account;
  LeadSerialNumbersTo(std::abs(std::int64_t{record.serial}));
  std::shared_ptr<DBFileUser> fileUser;
  bool const isSpare = flags & kIsSpare;
  flags = (flags & HBFile::kOpenReadOnly) | HBFile::kOpenFromHibernated |
          (record.wasEncrypted != 0 ? kWasEncrypted : 0);
  DBError const error = OpenFileUser(fileUser, paths, nullptr, credentials, flags);
  bool const isThere = Has(restored, fileUser);
  // Whoever has no account there any more, and no answer when he is asked, still has what he has entered elsewhere.
  bool const isRefused =
      error == kErrorWrongAccount || error == kErrorAccountInactive || error == kErrorCancelled;
  if (isSpare && !asks && !isThere && isRefused) return 0;
  if (error != 0 && !isThere)
    return isReplaced && (error == kErrorFileClosed || error == kErrorCannotOpenFile) ? kErrorMissing : error;
  // The session had it open already, and may have other work in it.
  if (!HBPosition(fileUser->GetTempFile(), KNull).NodeExists(KHibernation)) return kErrorInUse;
  restored.push_back(fileUser);
  HBKey<15> account(KNull);
  HBPosition(state.tempFile.get(), KNull).Get(PathOf(KAccess), account);
  if (!Opening::IsSamePerson(*fileUser, record.account, account)) return kErrorWrongAccount;
  if (isThere) state.seconds.emplace(restored.size() - 1, std::move(state.tempFile));
  if (asks) state.confirmed.emplace(fileUser->GetUserNameW(), fileUser->GetUpdatedPassword());
  return 0;
}

// What a file user had when it was saved. 20404: the file is another one by now.
DBError DBSession::FillFromSavedTempFile(DBFile const& file, HBFile& tempFile) {
  if (!mHibernation || !mHibernation->tempFile) return 0;
  HBPosition const saved(mHibernation->tempFile.get(), KNull);
  HBKey<5> created;
  created.Concat(KStatus, KModified);
  std::uint32_t before = 0;
  std::uint32_t now = 0;
  HBPosition(saved).GetSwapped(created, before);
  HBPosition(&tempFile, KNull).GetSwapped(created, now);
  if (before != now) return DBFileError(kErrorFileClosed, Error(20404), file.GetPath(), unistring());
  HBPosition own(&tempFile, KNull);
  bool const isWhole = own.CopyFrom(saved, KHibernation, 0, nullptr) && RestoreSets(saved, own);
  return isWhole ? DBError() : DBError(kErrorReadWrite);
}

}  // namespace Velmar
