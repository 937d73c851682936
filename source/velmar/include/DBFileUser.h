#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBDataSource.h"
#include "DBError.h"
#include "DBFile.h"
#include "DBVarMap.h"
#include "DocumentPrefs.h"
#include "support/DateTime.h"

namespace Velmar {

class CRCContext;
class DBAccess;
class DBAuthFileCatalog;
class DBBaseDirectoryCatalog;
class DBBinaryData;
class DBCatalog;
class DBCursor;
class DBData;
class DBField;
class DBFontCatalog;
class DBFontMapper;
class DBFileRefCatalog;
class DBFunctionCatalog;
class DBAbstractRidList;
class DBFieldSpec;
class DBLock;
class DBMesgAddr;
struct DBNotifyPkg;
class DBPrivileges;
class DBPrivilegeExtensionsCatalog;
class DBPrivilegesCatalog;
class DBRelationCatalog;
class DBRequestSet;
class DBRidListIter;
class DBSafeDeleteMgr;
class DBTableAlias;
class DBTableAliasCatalog;
class DBTableCatalog;
class DBTableProxy;
class DBUserAccountCatalog;
class DBValueListCache;
class DBValueListCatalog;
class RecoverInfo;
class SwapIStream;
class SwapOStream;
class Task;
template <int N>
class StatsItem;

// One session's use of one open file: its login, its privileges, and the file's catalogs as this session sees them.
// Sessions make it and hand it out as a shared pointer; the last one to go closes the file when nobody else uses it.
// Applications may derive their own.
class VELMAR_EXPORT DBFileUser : public std::enable_shared_from_this<DBFileUser> {
public:
  // Either file may be missing: then nothing is open, and temporary data lie in the engine's own file.
  DBFileUser(DBSession& session, DBFile* file, std::unique_ptr<HBFile> tempFile);
  virtual ~DBFileUser();
  DBFileUser(DBFileUser const&) = delete;
  DBFileUser& operator=(DBFileUser const&) = delete;
  // Every file user is handed out this way: with the last pointer it ends, after its session's last work on
  // it.
  static std::shared_ptr<DBFileUser> Initialize(std::unique_ptr<DBFileUser> fileUser);

  // --- For everybody who works in the file -------------------------------------------------------------------
  // The floors below `files`, too, and they call nothing of it but this part: all that is virtual or inline, so that they
  // link without the floors above. `tests/floors` sees to it.

  // The file, and whose it is.
  DBSession& GetSession() const noexcept { return mSession; }  // while the file user is open
  bool HasSession() const noexcept { return mHasSession; }     // else it has outlasted that
  std::uint32_t GetSessionID() const noexcept { return mSessionId; }
  DBFile* GetMainFile() const noexcept { return mFile; }
  DBHost* GetHost() const noexcept { return mFile ? mFile->GetHost() : nullptr; }
  HBFile* GetTempFile() const noexcept { return mTempFile.get(); }
  // What the opening asked for that made it: HBFile's opening flags. The file may have been opened with
  // others.
  std::uint32_t GetOpeningFlags() const noexcept { return mOpeningFlags; }
  std::uint32_t GetCreateStamp() const noexcept { return mCreateStamp; }  // older ones have lower numbers
  // An error of the disk closes the file too, or the temporary one: then lists of records that lie there read as empty. The catalogs
  // of a closed file may know no names any more: before a table or a field is taken for missing (106, 102), this is to be asked, and
  // WhyClosed tells whether the host was lost, for DBSession::ReconnectFile. That also helps a guest whose own disk was full (809), once there
  // is room again.
  bool IsOpen() const noexcept { return HasFile() && !HasLostTempFile(); }
  // Enough to commit what was entered.
  bool HasFile() const noexcept { return mIsOpen && mFile && mFile->IsOpen(); }
  DBError WhyClosed() const {
    if (mIsShutOut) return kErrorHostLost;
    int const reason = mIsOpen && mFile ? mFile->GetLossReason() : 0;
    if (reason != 0) return reason;
    return HasFile() && HasLostTempFile() ? kErrorReadWrite : kErrorFileClosed;
  }
  bool IsLocal() const noexcept { return mFile && mFile->IsLocal(); }
  bool IsRemote() const noexcept { return mFile && !mFile->IsLocal(); }
  bool IsReadOnly() const noexcept { return !mFile || mFile->IsReadOnly(); }
  // At the host of the file: how often he has begun there with nothing. The locks that he had before are lost.
  std::uint32_t GetHostLogin() const noexcept { return mHostLogin; }
  void NoteHostLogin() noexcept { ++mHostLogin; }
  std::int32_t GetSerialNumber() const noexcept { return mFile ? mFile->GetSerialNumber() : 0; }
  UniversalPath GetUniversalPath() const { return mFile ? mFile->GetPath() : UniversalPath(); }
  Locale GetLocale() const { return mFile ? mFile->GetLocale() : Locale(); }

  // What the file holds.
  DBTableCatalog& GetTableCatalog() const noexcept { return *mTableCatalog; }
  DBTableAliasCatalog& GetTableAliasCatalog() const noexcept { return *mTableAliasCatalog; }
  DBRelationCatalog& GetRelationCatalog() const noexcept { return *mRelationCatalog; }
  DBFunctionCatalog& GetFunctionCatalog() const noexcept { return *mFunctionCatalog; }
  DBFontCatalog& GetFontCatalog() const noexcept { return *mFontCatalog; }
  DBFontMapper& GetFontMapper() const noexcept { return *mFontMapper; }
  DBUserAccountCatalog& GetUserAccountCatalog() const noexcept { return *mUserAccountCatalog; }
  DBPrivilegesCatalog& GetPrivilegesCatalog() const noexcept { return *mPrivilegesCatalog; }
  DBPrivilegeExtensionsCatalog& GetPrivilegeExtensionsCatalog() const noexcept {
    return *mPrivilegeExtensionsCatalog;
  }
  DBAuthFileCatalog& GetAuthFileCatalog() const noexcept { return *mAuthFileCatalog; }
  DBValueListCatalog& GetValueListCatalog() const noexcept { return *mValueListCatalog; }
  DBValueListCache& GetOwnValueLists() const noexcept { return *mOwnValueLists; }
  DBFileRefCatalog& GetFileRefCatalog() const noexcept { return *mFileRefCatalog; }
  DBBaseDirectoryCatalog& GetBaseDirectoryCatalog() const noexcept { return *mBaseDirectoryCatalog; }

  // The file that a reference leads to, as the session has it; opened when that is wanted and the session's
  // AutoOpenMode lets it. 100: it can't be reached, and a DBFileError says why; 114: there is no such
  // reference; 825: it does not admit this file. After a failure it is not tried again until `retry`, or
  // until some file was opened.
  virtual DBError GetReferencedFileUser(HBAbstractKey const& reference, std::shared_ptr<DBFileUser>& fileUser,
                                        bool open = true, bool retry = false) const;
  // The external source that a reference leads to; null only when it was not made yet.
  virtual DBDataSource* GetForeignDataSource(HBAbstractKey const& reference, bool create) const;
  virtual bool IsForeignReference(HBAbstractKey const& reference) const;  // rather than to a file

  // The runtime state of a table, or of the one that an occurrence stands for.
  virtual DBTableProxy& GetTableProxy(HBAbstractKey const& table) const;
  // Makes that state; an application may have its own kind.
  virtual DBTableProxy* ResetTableProxy(HBSerialKey<5> const& table) const;
  virtual DBTableProxy* FindTableProxy(HBAbstractKey const& table) const;  // null: nobody has asked for it
  virtual void RemoveTempTableProxy(HBSerialKey<5> const& table);  // unless some set still has its rows
  // The next ones of tables in the temporary file, and of fields in these; see DBTempTableMgr.
  struct TempKeys {
    std::mutex mutex;
    std::uint64_t nextTable = 0x204080;
    std::uint64_t nextField = 0x204080;
  };
  TempKeys& GetTempKeys() noexcept { return mTempKeys; }
  // Nodes of the temporary file that somebody works with. A clean-up leaves them, and all that lies above them,
  // where they are. Those who share a node may ask for the mutex that belongs to it.
  virtual MutexBase* AddSafeDeleteKey(HBAbstractKey const& key, bool wantsMutex) const;
  virtual void RemoveSafeDeleteKey(HBAbstractKey const& key) const;

  // Catalogs tell where they are, so that a change reaches all of them.
  virtual void AddCatalog(DBCatalog& catalog);
  virtual void RemoveCatalog(DBCatalog& catalog);
  // After a change at the path or below; the empty path stands for everything.
  virtual bool NotifyCatalogChange(HBAbstractKey const& path, bool deleteFromTempFile);
  // What is remembered of tables, fields and functions goes when somebody has changed them since. Whoever
  // gets a lock on a record, a field or a catalog asks for it, so that nothing is stored by what was;
  // messages tell of changes later. True when there was one.
  virtual bool FollowSchema();
  // After an edit of its own, whose commit found the schema at this version: only what it remembers of these
  // places has to go.
  virtual void FollowOwnEdit(std::uint32_t before, std::vector<HBKey<15>> const& places);
  virtual bool AllowsCatalogMods() const { return !(mPreferences.flags & DocumentPrefs::kNoCatalogMods); }
  std::uint32_t GetLocalSchemaVersion() const noexcept {
    return mLocalSchemaVersion.load(std::memory_order_relaxed);
  }
  // Changes with it, and at any time when somebody changes a privilege set: what was found out about access
  // holds as long as this number.
  std::uint32_t GetAccessVersion() const noexcept {
    return GetLocalSchemaVersion() + (mFile ? mFile->GetRightsVersion() : 0);
  }

  // The login and what it allows.
  virtual DBAuthenticationInfo const& GetAuthenticationInfo() const { return mCredentials; }
  unistring const& GetUserNameW() const { return GetAuthenticationInfo().GetUserNameW(); }
  virtual HBAbstractKey const& GetUserAccountKey() const { return mAccountKey; }
  bool HasAccount(HBAbstractKey const& account) const;  // for other threads, while somebody may log in
  virtual DBPrivileges const* GetPrivileges() const;    // as its account has them now
  virtual bool HasGlobalAccess() const;
  bool IsGivenFullAccess() const noexcept { return mIsGivenFullAccess; }  // by a script: see SetPrivileges
  virtual bool HasAccess(std::uint16_t options) const;  // any of the privilege set's options
  // What the privilege set allows; fields by DBField::AccessLevel.
  virtual std::uint8_t GetFieldAccess(HBSerialKey<5> const& table, HBSerialKey<5> const& field) const;
  virtual bool MayUseTable(HBSerialKey<5> const& table) const;
  virtual bool MayEditRecords(HBSerialKey<5> const& table) const;
  virtual bool MayEnterRecords(HBSerialKey<5> const& table) const;  // creates or edits them
  // Whether a privilege set names the field of one of the occurrences, and which.
  virtual bool FindPrivilegesWithField(std::vector<HBSerialKey<5>> const& tables, HBSerialKey<5> const& field,
                                       unistring& name) const;
  // What tells this file's accounts from those of others, at the front of their checksums.
  virtual void InitSecureCRC(CRCContext& context) const;
  virtual unistring const& GetUpdatedPassword() const {
    return mUpdatedPassword ? mUpdatedPassword->Get() : GetAuthenticationInfo().GetPassword();
  }
  virtual void SetUpdatedPassword(unistring const& password) const {
    mUpdatedPassword = std::make_unique<unistringSecure>(password);
  }

  // What formulas ask for.
  virtual DBVarMap& GetGlobalVars() const { return mGlobalVars; }
  virtual DBVarMap& GetScopedVars() const { return mScopedVars; }
  // Where a formula's or a script's own files go, and which of a folder's files count unless somebody says so. Formulas of a file that another
  // process shares read no files of this machine but those below that folder, and the session's own: its host may have written any path there.
  virtual UniversalPath GetDefaultParentPath() const;
  using FileFilter = bool (*)(UniversalPath const& path, void* context, bool flag);
  virtual FileFilter GetDefaultFileFilter() const;
  // What the Get functions of formulas answer.
  virtual DBError GetValue(std::uint16_t selector, DBCursor const* cursor, std::int16_t repetition,
                           DBData& value);
  // What an application's player tells of itself; an application without one leaves the value empty.
  virtual DBError GetAVPlayerAttribute(DBData const& /*attribute*/, DBData& /*value*/) { return 0; }
  // 10: the application does not supply the value.
  virtual DBError OnDataRequest(DBCursor const&, DBField const&, std::int16_t, DBData&) {
    return kErrorMissing;
  }
  // What an application tells of its layouts and of the machine's sensors. The numbers are those of the names
  // in formulas, -1 for an unknown one.
  virtual DBError GetLayoutObjectAttribute(DBCursor const*, unistring const& /*object*/,
                                           std::int16_t /*attribute*/, std::int64_t /*portalRow*/,
                                           std::int16_t /*repetition*/, DBData& /*value*/) const {
    return 0;
  }
  virtual DBError GetSensor(DBCursor const*, std::int16_t /*sensor*/, double /*option1*/, double /*option2*/,
                            DBData& /*value*/) const {
    return 0;
  }
  virtual std::int16_t FindAttribute(unistring const& name) const;  // of a layout object
  virtual std::int16_t FindSensorName(unistring const& name) const;
  virtual std::int16_t FindContainerAttribute(unistring const& name) const;  // of what a container holds

  // What others have changed, for applications that derive their own. What these throw goes no further. This
  // session's own edits of definitions are told, too, once their locks have gone, and so are indexes that its fields have got.
  virtual void OnCatalogChange(HBAbstractKey const& /*path*/, HBAbstractKey const& /*member*/) {}
  // Others have changed records of a table that this file user has in use (GetTableProxy). They come as lists, by the
  // second form; the first one tells of all at once. The kind is 0x101 for new ones, 0x201 for changed ones (0x701: any
  // of them may have), 0x401 for deleted ones, 1 for what is not told. 0x1100, 0x1200 and 0x1400 are the same of this
  // session's own transactions, which tell it at once, by the first form; several may come as one.
  virtual void OnDataChange(std::uint32_t /*kind*/, DBTableProxy&, HBSerialKey<9> const* /*row*/,
                            DBFieldSpec const* /*field*/) {}
  virtual void OnDataChange(std::uint32_t /*kind*/, DBTableProxy&, DBAbstractRidList& /*rows*/,
                            DBRidListIter&, DBFieldSpec const* /*field*/) {}
  // A record of the first occurrence, or each one of them, now has other related records in the second one: a field by
  // which they are found has changed.
  virtual void OnRelationChange(HBSerialKey<5> const& /*from*/, HBSerialKey<5> const& /*to*/,
                                HBSerialKey<9> const* /*row*/, HBAbstractKey const* /*requestSet*/) {}
  // A request of a find has come (0x100, also when what it omits has changed, and then without its number), has
  // another criterion (0x200) or has gone (0x400; without a number: all).
  virtual void OnFindRequestChange(std::uint32_t /*kind*/, DBTableProxy&, DBRequestSet&,
                                   HBSerialKey<9> const* /*request*/, DBFieldSpec const* /*field*/) {}

  // --- For applications, and the floors from `files` on ------------------------------------------------------

  // On a host: all locks of this user are those of a guest's session.
  void ActForGuest(std::uint32_t session, RCConnection* connection) noexcept {
    mGuestSession = session;
    mGuest = connection;
  }
  RCConnection* GetGuest() const noexcept { return mGuest; }
  std::uint32_t GetGuestSession() const noexcept { return mGuestSession; }
  bool IsHostedOnCloud2() const;         // by a host of the cloud's second generation, or a later one
  bool IsReadOnly(Error& reason) const;  // whether the file can't be written, and why
  bool IsMarkedExclusive() const noexcept { return !mFile || !mFile->GetSharingFlag(); }
  bool IsDirty() const;  // whether something is left to write, when it has written what it could
  bool IsDeleteOnClose() const noexcept { return mFile && mFile->IsDeleteOnClose(); }
  void SetDeleteOnClose() noexcept;  // nothing without full access: others lose the file, too
  void ClearDeleteOnClose() noexcept;
  bool IsAboutToClose() const noexcept { return mFile && mFile->IsAboutToClose(); }
  void SetAboutToClose() noexcept {
    if (mFile) mFile->SetFlags(mFile->GetFlags() | DBFile::kAboutToClose);
  }
  bool IsExclusive() const;
  bool IsShared() const;
  // Lets other sessions open the file too, and guests on other machines where an extended privilege for them has been given to a privilege
  // set (RCNetworkStack tells how they get here). 12: guests have another file of this name, and get no second one. When it is to end while
  // others still have the file open, 13, or while it has guests, 823, it stays shared. Who is just going is waited for, two seconds or so.
  virtual DBError SetShareable(bool shareable);
  void ResetShareable() const;  // after a change of who may come
  bool InitiatedSharing() const noexcept { return mInitiatedSharing; }
  std::uint32_t GuestCount() const;  // on other machines
  // What the file's host tells of those who stand by for him, for DBSession::ReconnectFile.
  unistring const& GetStandbySettings() const noexcept { return mStandbySettings; }
  void SetStandbySettings(unistring const& settings) { mStandbySettings = settings; }
  // A lost host may let others of this process in again, and not this one, whose password has changed. Then the file is
  // lost for him alone, until DBSession::ReconnectFile.
  void SetShutOut(bool isShutOut) noexcept {
    if (isShutOut ? !mIsOpen : !mIsShutOut) return;  // it was closed otherwise
    mIsShutOut = isShutOut;
    mIsOpen = !isShutOut;
  }
  // An identity service has found out who has signed in there again.
  void NoteSignIn(DBAuthenticationInfo const& credentials) { mCredentials = credentials; }
  static void ParseStandbySettings(unistring const& text, std::vector<unistring>& fields);
  static void EncodeStandbySettings(std::vector<unistring> const& fields, unistring& text);
  unistring GetStandbyAddress() const;  // of the first one
  // Where an application's web services put what they are sent. It is kept for them alone.
  unistring const& GetWebserviceUploadFolderUri() const noexcept { return mUploadFolder; }
  void SetWebserviceUploadFolderUri(unistring const& folder) { mUploadFolder = folder; }
  // Ends this use of the file. Guests of a shared one are told why, and have some seconds to leave.
  virtual void Disconnect(unistring const& message, bool quick);
  virtual void DisconnectFromNotify() { Disconnect({}, false); }
  void FlushCachedMembers();

  // Copies for which the user needs the right to copy (9), of a file on this machine (819). See DBFile. Pictures that fields keep outside
  // of the file are not in a copy, which reads those of the original until they are deleted there: a backup takes along their folder, too
  // (DBBaseDirectoryCatalog). A copy never deletes them, also where it has taken the place of the original: DBContainerTransfer gives it
  // files of its own. Whoever is shown how far one is can't begin another one with Copy there (13).
  DBError Copy(UniversalPath const& destination);
  DBError CopyCompressed(UniversalPath const& destination, bool clone);
  // Give back the room of what was deleted, and put the pages in order. Others wait meanwhile, if they change anything: this
  // takes full access (9).
  DBError Compact();
  DBError Optimize();
  // Leaves the file on the disk as a clean close would, for somebody who copies it there, until Resume. With the lock kDBLockR of
  // vaultine/locks/DBLockType.h others wait with their changes; the time, in seconds, is for those who are changing something. With
  // kDBLockNone they go on: what they commit lies in the ".flush" beside the file, where the next opening finds it after a kill. Only
  // CopyCompressed has it meanwhile, Copy doesn't. 5: it is paused already, or not when it is to be resumed; 9: its user has no full access.
  DBError Pause(std::uint32_t lockType, std::uint32_t timeout);
  DBError Resume();
  // Puts in order what a damaged file has left, once it was made anew (DBDamagedFile). Takes full access; the log tells the
  // rest. A task that is stopped ends it after the last whole step.
  virtual void Recover(Task& task, RecoverInfo& info);
  // Drops from its temporary file what can be found again.
  virtual void PurgeTempFile(Task& task) const;

  // The root of the file and of the temporary one; without them, of the engine's own.
  void GetMainFilePos(HBPosition& position) const;
  void GetTempFilePos(HBPosition& position) const;
  // How often both files were read and written. False: there is none.
  bool GetStatsInfo(StatsItem<2>& readsAndWrites, bool reset);
  bool SetStatsGathering(bool on);
  virtual unistring GetDisplayName() const;           // "Shop", and of another machine's "Shop (Office)"
  bool IsValid() const noexcept { return mIsValid; }  // until its session ends it
  void SetIsValid(bool valid) noexcept { mIsValid = valid; }

  // Lets tables that read from one source read from another, or anew.
  virtual void ResetForeignDataSourceTables(DBDataSource* from, DBDataSource* to) const;
  void RefreshForeignDataSourceList() const;  // after references were changed
  // From then on statements, sets and formulas have what others have changed in the tables of external databases. It is for whoever is
  // about to report on them: until somebody asks for this, or has a find ask the database, they have them as they were read before.
  void SyncAllDataSources() const;
  std::vector<DBTableProxy*> GetTableProxyList() const;  // those that exist
  // Settings that a catalog wants to have in the file, where they are missing and its user may write them.
  virtual void WriteCatalogDefaults();
  // What the container fields of all tables ask for: to keep their data in the file, or outside of it, openly or
  // encrypted. Answers that are true already stay so; with `untilOpen` the search ends at the first open one.
  void HasContainerFieldStorageTypes(bool& inFile, bool& open, bool& encrypted, bool untilOpen) const;
  // The same of the containers that are there, wherever their fields want new ones to be.
  void HasContainerDataStorageTypes(bool& inFile, bool& open, bool& encrypted, bool untilOpen) const;

  // Somebody asks that the file, or a record of it, be let go, or the file has lost its host. The package has
  // his words and the seconds that he gives. The session tells it when it processes its messages.
  void NotifyCloseRequest(std::uint32_t code, DBNotifyPkg const& package, DBMesgAddr const& from);
  void NotifyDisconnect(std::uint32_t code, DBNotifyPkg const& package);
  virtual void OnCloseRequest(std::uint32_t /*code*/, DBNotifyPkg const&, DBMesgAddr const& /*from*/) {}
  virtual void OnDisconnect(std::uint32_t /*code*/, DBNotifyPkg const&) {}

  // Who works with it. The privileges are those of an account; without one there are none. A script that may do more than
  // its user has full access until the next call, as long as he has an account. At a guest it gets 202 for what the host keeps back from
  // its user, and so do finds that may miss records which are hidden from him: RCPerformScriptOnHost runs it where everything is.
  void SetPrivileges(HBAbstractKey const& accountKey, bool fullAccess);
  // Logs in again, perhaps as somebody else: with these credentials, or with `prompt` as the application answers, so many
  // times at most. The former login holds until that has succeeded. 100: it is closed; others are those of a login.
  DBError Relogin(DBAuthenticationInfo const& credentials, bool prompt, int attempts);
  // Why everything is allowed, whatever the privilege set says. This is decided here alone.
  enum AllAccess : std::uint8_t {
    kNotAll,  // the privilege set decides, and before a login nothing is allowed
    kNothingOpen,
    kFullAccessSet,
    kEngineWork,     // see DBSessionInfo::FullAccess
    kAccessFormula,  // the thread finds out about somebody's access
    kCursorIgnoresPrivileges,
    kCursorPassesFields,  // for the engine's own formulas; says nothing of records
  };
  AllAccess GetAllAccess(std::uint16_t cursorFlags = 0) const;
  AllAccess GetAllFieldAccess(std::uint16_t cursorFlags) const;  // to fields that the set hides or protects
  bool HasNormalMenuAccess() const;
  bool HasExtendedPrivilege(unistring const& keyword) const;
  // Those that any privilege set has, with a "*" before those whose files are shared by themselves.
  std::vector<unistring> GetEnabledExtendedPrivileges() const;
  bool EnableQnappWithFullAccess();
  bool IsOpenNonShareable() const;  // no network access is enabled
  bool IsGuestAccountEnabled() const;
  unistring GetPrivilegeSetNameNonLocalized() const;
  // Accounts of older versions get the digests of this one.
  DBError ResetTamperCRCs(bool commit);
  // Those of somebody who looks for faults in the application's scripts while its user works. They give him no rights here.
  DBAuthenticationInfo const& GetDebugAuthenticationInfo() const noexcept { return mDebugCredentials; }
  void SetDebugAuthenticationInfo(DBAuthenticationInfo const& credentials) {
    mDebugCredentials = credentials;
  }
  void ClearDebugAuthenticationInfo() noexcept { mDebugCredentials.Clear(); }
  bool IsDebugAuthenticated() const noexcept { return !mDebugCredentials.GetUserNameW().empty(); }
  DateTime& TimeLastAuthenticated() noexcept { return mTimeLastAuthenticated; }
  std::int32_t AuthStatus() const noexcept { return mAuthStatus; }  // 1 while it logs in

  DocumentPrefs& GetPreferences() const noexcept { return mPreferences; }
  bool HasDocumentPref(std::uint32_t flags) const noexcept { return mPreferences.flags & flags; }
  bool GetFileFormatVersion(std::uint16_t& version) const;  // false: the file doesn't tell
  // The picture that the file has of itself. 10: it has none of that size.
  DBError GetDocumentThumbnail(DBFileThumbnails::ThumbnailSize size, DBBinaryData& thumbnail) const;
  // Show it in the cache that lists of files read, or take it out there, as the file's settings say.
  DBError ApplyDocumentThumbnail(DBFileThumbnails::ThumbnailSize size);
  DBError ApplyDocumentThumbnails();
  // What becomes of thumbnails of its containers; see DBBaseDirectoryCatalog.
  void ApplyRemoteThumbnailStorageManagerSettings();
  void ClearThumbnailCaches();  // of those that are not to be kept
  // For everybody, so it takes full access. What others have changed since they were read stays, and shows here from then on.
  virtual void SavePreferences() const;
  void ReadPreferences();  // as the file has them, but for what was changed here and not saved
  void SetAllowCatalogMods(bool allow) noexcept;
  // How lists of fields are ordered: by DBCatalog::OrderingID.
  std::uint8_t GetFieldViewOrderID() const noexcept { return mPreferences.fieldViewOrder; }
  void SetFieldViewOrderID(std::uint8_t order) const noexcept { mPreferences.fieldViewOrder = order; }
  bool GetFieldViewAscending() const noexcept { return mPreferences.fieldViewAscending; }
  void SetFieldViewAscending(bool ascending) const noexcept { mPreferences.fieldViewAscending = ascending; }
  static constexpr int kLangOption = 76;
  void SetLangOptions(int option) const;  // that one is noted in the file, once
  bool IsLangOptionsChecked() const noexcept { return mLangOptionsChecked; }
  void SetLangOptionsChecked() noexcept { mLangOptionsChecked = true; }

  // The variables, for DBSession::SaveForHibernation. An application adds what else its file user must know again.
  virtual void SaveForHibernation(SwapOStream& out);
  virtual DBError RestoreFromHibernation(SwapIStream& in);
  bool SafeDeleteKeyExists(HBAbstractKey const& key) const;  // whether somebody works with that node
  // Deletes a node of the position unless somebody works with it; whether it did.
  bool SafeDelete(HBPosition& position, HBAbstractKey const& key) const;

  void ExpandVariables(std::vector<UniversalPath>& paths) const;  // "$folder/Sales"

  static std::atomic<std::uint32_t> sCreateCount;
  static std::atomic<std::int32_t> sCloseCount;  // of files that their last user closed
  static std::int32_t GetCloseCount() noexcept { return sCloseCount.load(std::memory_order_relaxed); }

private:
  friend class DBSession;
  bool HasLostTempFile() const noexcept { return mTempFile && !mTempFile->IsOpen(); }
  void Destroy();
  bool IsOfParent() const noexcept;  // in a forked process; see HBFile
  bool IsOpenAgain()
      const;  // its session has left it, and got another file user while somebody still had this one
  void ForgetCatalogs(HBAbstractKey const& path);  // at the path or below
  void FollowOwnAccount() const;
  void UsePrivileges(HBSerialKey<7> const& ofAccount) const;
  DBTableProxy& GetReferencedTable(DBTableAlias const& alias, std::uint32_t aliasChanges) const;
  DBError FindReferencedFile(HBSerialKey<7> const& key, std::shared_ptr<DBFileUser>& fileUser,
                             bool open) const;
  // Hands over what it holds of the other files, or of one of them.
  void TakeReferences(std::vector<std::shared_ptr<DBFileUser>>& taken, DBFileUser const* to);
  void ForgetReferences();
  std::vector<DBFileUser const*> GetReferences() const;
  void EndUse();
  bool MayHaveGuests() const;
  unistring GetExtendedPrivSetString(HBAbstractKey const& privilegeSet) const;
  unistring GetDocumentsListing(DBCursor const* cursor, std::int16_t repetition);

  DBSession& mSession;
  std::uint32_t const mSessionId;
  std::uint32_t mGuestSession = 0;
  RCConnection* mGuest = nullptr;
  std::atomic<bool> mHasSession{true};  // applications may hold it longer than its session
  DBFile* mFile;
  std::unique_ptr<HBFile> mTempFile;
  std::uint32_t const mCreateStamp;
  std::uint32_t mOpeningFlags = 0;
  std::atomic<bool> mIsOpen{true};
  std::atomic<bool> mIsValid{true};
  std::atomic<bool> mInitiatedSharing{false};  // the last one of a process who has the file ends it
  std::atomic<bool> mIsShutOut{false};
  std::atomic<std::uint32_t> mHostLogin{0};
  std::shared_ptr<DBError> mCloseResult;  // for the session that closes it
  std::atomic<bool> mIsDestroyed{false};  // its session does its last work on it, or has done so

  Mutex mCatalogsMutex;
  std::vector<DBCatalog*> mCatalogs;
  DBAuthenticationInfo mCredentials;
  unistring mLoginName;  // of who works with it, also while a lost host is shown other credentials
  DBAuthenticationInfo mDebugCredentials;
  unistring mStandbySettings;
  unistring mUploadFolder;
  HBKey<15> mAccountKey = KNull;
  // Its account's, and those that it had before: other threads may still be reading them.
  mutable std::atomic<DBPrivileges const*> mPrivileges{nullptr};
  mutable std::vector<std::unique_ptr<DBPrivileges>> mKnownPrivileges;
  mutable std::mutex mPrivilegesMutex;                       // of these
  std::atomic<bool> mIsGivenFullAccess{false};               // whatever his account may do
  mutable std::atomic<std::uint32_t> mSeenRightsVersion{0};  // of the file, when the account was last asked
  DateTime mTimeLastAuthenticated;
  std::int32_t mAuthStatus = 0;
  mutable std::unique_ptr<unistringSecure> mUpdatedPassword;
  std::unique_ptr<DBLock> mNotifyLock;
  std::unique_ptr<DBLock> mPauseLock;  // while it is paused
  mutable std::atomic<std::uint32_t> mLocalSchemaVersion{0};
  std::atomic<std::uint32_t> mSeenSchemaVersion{0};  // the file's, when it last forgot everything
  mutable DocumentPrefs mPreferences;
  mutable DocumentPrefs mStoredPreferences;  // as they were last read or saved
  mutable std::atomic<bool> mLangOptionsChecked{false};
  mutable DBVarMap mGlobalVars;
  mutable DBVarMap mScopedVars;
  std::unique_ptr<DBSafeDeleteMgr> mSafeDeleteMgr;

  struct Reference {
    std::shared_ptr<DBFileUser> fileUser;
    DBError error;
    std::uint32_t createCount = 0;
    unistring places;                // where it leads
    unistring sought;                // the same with the values of variables
    std::uint32_t aliasChanges = 0;  // when it still did
  };
  mutable std::mutex mReferencesMutex;
  mutable std::map<HBSerialKey<7>, Reference> mReferences;
  mutable std::vector<std::shared_ptr<DBFileUser>> mFormerReferences;
  mutable std::map<HBSerialKey<7>, RefCountedObjPtr<DBDataSource>> mDataSources;

  std::unique_ptr<DBTableCatalog> mTableCatalog;
  std::unique_ptr<DBTableAliasCatalog> mTableAliasCatalog;
  std::unique_ptr<DBRelationCatalog> mRelationCatalog;
  std::unique_ptr<DBFunctionCatalog> mFunctionCatalog;
  std::unique_ptr<DBFontCatalog> mFontCatalog;
  std::unique_ptr<DBFontMapper> mFontMapper;
  std::unique_ptr<DBUserAccountCatalog> mUserAccountCatalog;
  std::unique_ptr<DBPrivilegesCatalog> mPrivilegesCatalog;
  std::unique_ptr<DBPrivilegeExtensionsCatalog> mPrivilegeExtensionsCatalog;
  std::unique_ptr<DBAuthFileCatalog> mAuthFileCatalog;
  std::unique_ptr<DBValueListCatalog> mValueListCatalog;
  std::unique_ptr<DBValueListCache> const mOwnValueLists;
  std::unique_ptr<DBFileRefCatalog> mFileRefCatalog;
  std::unique_ptr<DBBaseDirectoryCatalog> mBaseDirectoryCatalog;
  TempKeys mTempKeys;
  mutable SharingLock mTableProxiesLock;
  mutable std::map<HBSerialKey<5>, std::unique_ptr<DBTableProxy>> mTableProxies;
  mutable std::map<HBSerialKey<5>, DBTableProxy*> mAliasProxies;  // of occurrences, until the schema changes
  std::uint32_t mAliasChanges = 0;  // so that what was looked up before one is not kept behind it
};

}  // namespace Velmar
