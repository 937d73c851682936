#include "DBFileUser.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <utility>

#include "DBAuthFile.h"
#include "DBBaseDirectory.h"
#include "DBCursor.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBFontMapper.h"
#include "DBFunction.h"
#include "DBPlugIn.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBRelation.h"
#include "DBRowSet.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "support/Clock.h"
#include "support/Digest.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/files/BriefUse.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/files/DBSafeDeleteMgr.h"
#include "vaultine/files/DocumentThumbnails.h"
#include "vaultine/files/HandedEnds.h"
#include "vaultine/files/HostedEnd.h"
#include "vaultine/files/UnsettledFile.h"
#include "vaultine/files/UsedForGuests.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/schema/KeptNotices.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/valuelists/DBValueListCache.h"

namespace Velmar {

std::atomic<std::uint32_t> DBFileUser::sCreateCount{0};
std::atomic<std::int32_t> DBFileUser::sCloseCount{0};

namespace {

constexpr char16_t kStandbyFieldEnd = 0xE004;  // stands before the first field, too

}  // namespace

// --- Life --------------------------------------------------------------------------------------------------

DBFileUser::DBFileUser(DBSession& session, DBFile* file, std::unique_ptr<HBFile> tempFile)
    : mSession(session),
      mSessionId(session.GetSessionID()),
      mFile(file),
      mTempFile(std::move(tempFile)),
      mCreateStamp(sCreateCount.fetch_add(1, std::memory_order_relaxed) + 1),
      mSafeDeleteMgr(std::make_unique<DBSafeDeleteMgr>()),
      mTableCatalog(std::make_unique<DBTableCatalog>(*this)),
      mTableAliasCatalog(std::make_unique<DBTableAliasCatalog>(*this)),
      mRelationCatalog(std::make_unique<DBRelationCatalog>(*this)),
      mFunctionCatalog(std::make_unique<DBFunctionCatalog>(*this, GetLocale())),
      mFontCatalog(std::make_unique<DBFontCatalog>(*this)),
      mFontMapper(std::make_unique<DBFontMapper>(*this)),
      mUserAccountCatalog(std::make_unique<DBUserAccountCatalog>(*this)),
      mPrivilegesCatalog(std::make_unique<DBPrivilegesCatalog>(*this)),
      mPrivilegeExtensionsCatalog(std::make_unique<DBPrivilegeExtensionsCatalog>(*this)),
      mAuthFileCatalog(std::make_unique<DBAuthFileCatalog>(*this)),
      mValueListCatalog(std::make_unique<DBValueListCatalog>(*this)),
      mOwnValueLists(std::make_unique<DBValueListCache>()),
      mFileRefCatalog(std::make_unique<DBFileRefCatalog>(*this)),
      mBaseDirectoryCatalog(std::make_unique<DBBaseDirectoryCatalog>(*this)) {}

std::shared_ptr<DBFileUser> DBFileUser::Initialize(std::unique_ptr<DBFileUser> made) {
  MemoryReserve const reserve;
  std::shared_ptr<DBFileUser> fileUser(made.release(), [](DBFileUser* last) { last->Destroy(); });
  if (!fileUser->mFile) return fileUser;
  fileUser->mSeenSchemaVersion = fileUser->mFile->GetSchemaVersion();  // it has read nothing yet
  fileUser->mFile->AddFileUser(*fileUser);
  if (fileUser->IsRemote())
    return fileUser;  // his login has a file user at the host, who hears of everything
  DBLock* lock = nullptr;
  DBMesgAddr const address(fileUser->mSession.GetSessionID(), nullptr);
  static_cast<void>(DBLockMgr::Get().RequestNotification(
      lock, DBLockUser(*fileUser, 0), DBLock::MakePath(*fileUser, KNull), address, DBLockArgs::kAllCodes));
  fileUser->mNotifyLock.reset(lock);
  return fileUser;
}

bool DBFileUser::IsOfParent() const noexcept {
  return HBEngine::IsLeftAsItIs() || (mFile && mFile->IsOfParent());
}

void DBFileUser::Destroy() {
  if (IsOfParent()) return;
  if (!mHasSession) {
    delete this;
    return;
  }
  MemoryReserve const reserve;
  std::function<void()> const end = HandedEnds::Hand(mSession, [this] {
    if (!mIsDestroyed.exchange(true) && mSession.ShouldDestroyFileUser())
      static_cast<void>(mSession.DestroyFileUser(*this));
    mSession.RemoveFileUser(*this);
    delete this;
  });
  if (!mSession.PerformFunctionOnRenderThreadIfNeeded(true, end)) end();
}

namespace {

// Work for a guest ends when his line has gone, or the engine stops. A file that he is the last to have is closed to the end all the
// same, on whichever thread: else its next opening would verify it.
class Unhurried {
public:
  Unhurried() : mFormer(Thread::CurrentThread()->GetTaskHandler()) {
    Thread::CurrentThread()->SetTaskHandler(nullptr);
  }
  ~Unhurried() { Thread::CurrentThread()->SetTaskHandler(mFormer); }
  Unhurried(Unhurried const&) = delete;
  Unhurried& operator=(Unhurried const&) = delete;

private:
  TaskHandler* const mFormer;
};

}  // namespace

DBFileUser::~DBFileUser() {
  if (mFile) DBPlugIn::SendFileShutdown(mSessionId, GetSerialNumber());
  if (mHasSession && IsShared() && !mInitiatedSharing && mPrivileges) {
    DBEventSender::Send(DBEventSender::kLogout, mCredentials, *this);
    if (!mGuest && !mSession.HasFileUsers())
      DBEventSender::Send(DBEventSender::kLastLogout, mCredentials, *this);
  }
  if (mPauseLock) static_cast<void>(Resume());
  if (mNotifyLock) static_cast<void>(DBLockMgr::Get().Unlock(*mNotifyLock, 0, DBMesgAddr::sNoAddress));
  mGlobalVars.ClearVariables();
  mScopedVars.ClearVariables();
  // Proxies and catalogs read the files, and give back what they have locked.
  mPrivileges = nullptr;
  mKnownPrivileges.clear();
  mTableProxies.clear();
  mDataSources.clear();
  mBaseDirectoryCatalog.reset();
  mFileRefCatalog.reset();
  mValueListCatalog.reset();
  mAuthFileCatalog.reset();
  mPrivilegeExtensionsCatalog.reset();
  mPrivilegesCatalog.reset();
  mUserAccountCatalog.reset();
  mFontMapper.reset();
  mFontCatalog.reset();
  mFunctionCatalog.reset();
  mRelationCatalog.reset();
  mTableAliasCatalog.reset();
  mTableCatalog.reset();
  EndUse();
  if (!mFile) return;

  // Before others have to wait for this: a host may take long to answer.
  if (!IsOpenAgain()) {
    if (DBHost* const host = mFile->GetHost()) {
      host->Logout(*this);
    } else if (!mGuest) {  // a guest's end with his login
      DBLockMgr::Get().KillAllLocks(*this);
    }
  }
  std::optional<LockMutex<LongWaitMutex>> opening;
  if (mHasSession) opening.emplace(mSession.mOpeningMutex);
  MutexHolder list(DBSession::sDBFileListChangeMutex);
  mFile->RemoveFileUser(*this);
  if (mFile->CountFileUsers() > 0) {
    // What this session has committed may be lost as well when the file was closed by force.
    if (mCloseResult && mFile->IsLocal() && !mFile->IsOpen()) mCloseResult->Set(mFile->Flush());
    return;
  }
  DBSession::sDBFileList.AtomicRemoveItem(mFile);
  // Others go on with their files, however long this takes. A hosted one waits for what is on its way, and whoever opens it meanwhile has
  // another copy.
  std::optional<UnsettledFile> closing;
  if (mFile->IsLocal()) closing.emplace(mFile->GetOpenedIdentifier());
  list.Release();
  opening.reset();
  if (mFile->GetHost() && HostedEnd::sEndsLater(*mFile)) return;
  BriefUse const use(*mFile);
  std::optional<Unhurried> unhurried;
  if (IsUsedForGuests(*this)) unhurried.emplace();
  DBError const closed = mFile->Close();
  unhurried.reset();
  if (mCloseResult && closed != 0) *mCloseResult = closed;
  delete mFile;
  sCloseCount.fetch_add(1, std::memory_order_relaxed);
}

// Locks, jobs and logins are the session's, and by now the next one's. A former one that somebody still has needs none.
bool DBFileUser::IsOpenAgain() const {
  return mFile && mFile->HasFileUser([this](DBFileUser const& other) {
    return &other != this && other.mSessionId == mSessionId && other.mGuest == mGuest &&
           (other.mIsOpen || other.mIsShutOut);
  });
}

void DBFileUser::EndUse() {
  mIsOpen = false;
  mIsShutOut = false;
  if (mHasSession) mSession.RemoveFileUser(*this);
  DBSession::sPutOut.Remove(this);
}

void DBFileUser::Disconnect(unistring const& message, bool quick) {
  if (mPauseLock) static_cast<void>(Resume());  // guests who save something wait for it, and leave after that
  mIsOpen = false;
  if (IsLocal()) DBSharing::Get().Disconnect(*this, message, quick);
  EndUse();
  // Who still has it may have it longer than its session lasts, which has to tell it so.
  if (auto const self = weak_from_this().lock(); self && mHasSession) DBSession::sPutOut.Add(self);
  if (DBHost* const host = GetHost(); host && !IsOpenAgain()) host->Logout(*this);
}

void DBFileUser::FlushCachedMembers() {
  for (DBTableProxy* const proxy : GetTableProxyList()) proxy->ClearCachedData();
  mOwnValueLists->Clear();
}

bool DBFileUser::IsReadOnly(Error& reason) const {
  if (mFile) return mFile->IsReadOnly(reason);
  reason = kErrorNotChangeable;
  return true;
}

bool DBFileUser::IsDirty() const {
  if (!mFile) return false;
  static_cast<void>(mFile->Flush());  // what it could not write is left
  return mFile->IsDirty();
}

void DBFileUser::SetDeleteOnClose() noexcept {
  if (HasFile() && HasGlobalAccess()) mFile->SetDeleteOnClose();
}
void DBFileUser::ClearDeleteOnClose() noexcept {
  if (mFile) mFile->ClearDeleteOnClose();
}

UniversalPath DBFileUser::GetDefaultParentPath() const {
  return mHasSession ? mSession.GetTempSessionDirectory().GetPath() : UniversalPath();
}
DBFileUser::FileFilter DBFileUser::GetDefaultFileFilter() const {
  return [](UniversalPath const&, void*, bool) { return false; };
}

void DBFileUser::GetMainFilePos(HBPosition& position) const { position = HBPosition(mFile, KNull); }
void DBFileUser::GetTempFilePos(HBPosition& position) const { position = HBPosition(mTempFile.get(), KNull); }

bool DBFileUser::GetStatsInfo(StatsItem<2>& readsAndWrites, bool reset) {
  readsAndWrites.Clear();
  if (!mFile) return false;
  StatsItem<2> own;
  readsAndWrites += mFile->GetStatsInfo(own, reset);
  if (mTempFile) readsAndWrites += mTempFile->GetStatsInfo(own, reset);
  return true;
}

bool DBFileUser::SetStatsGathering(bool on) {
  if (!mFile) return false;
  mFile->SetStatsGathering(on);
  if (mTempFile) mTempFile->SetStatsGathering(on);
  return true;
}

unistring DBFileUser::GetDisplayName() const {
  unistring const name = GetUniversalPath().GetBasename();
  RCConnection const* const host = mFile ? mFile->GetConnection() : nullptr;
  return host ? unistring(name + u" (" + RCConnectionAccess::Get().GetRemoteName(*host) + u")") : name;
}

bool DBFileUser::IsHostedOnCloud2() const {
  constexpr unsigned kSecond = 2;
  return GetHost() && GetHost()->GetIdentity().cloudVersion >= kSecond;
}

bool DBFileUser::IsExclusive() const {
  if (!IsLocal()) return false;
  int const count = mFile->CountFileUsers();
  return count == 1 || (count == 2 && DBSharing::Get().HasBegun(*mFile));
}
bool DBFileUser::IsShared() const {
  return mFile && (mFile->GetSharingFlag() || mFile->CountFileUsers() != 1);
}

namespace {

// Guests who are just coming or going have the file for a moment, and so has whoever asks the host about it. They are waited for: when
// nobody here has it any more, somebody may put another file in its place.
DBError EndSharing(DBFileUser const& fileUser, std::function<bool(DBFileUser const& other)> const& isHere) {
  constexpr std::uint32_t kLongest = 2'500;  // milliseconds; a wrong password takes a quarter of that
  DBFile& file = *fileUser.GetMainFile();
  auto const isOtherHere = [&](DBFileUser const& other) {
    return &other != &fileUser && isHere(other) && !IsUsedForGuests(other);
  };
  bool const wasShared = file.GetSharingFlag();
  bool hasEnded = false;
  Tick const start = Tick::CurrentTick();
  for (DBError error;; Thread::Sleep(1)) {
    if (!hasEnded && fileUser.GuestCount() > 0) {
      error = kErrorHasGuests;
    } else if ((!fileUser.IsExclusive() && file.HasFileUser(isOtherHere)) ||
               start.DiffCurrentmSecs() >= kLongest) {
      error = kErrorInUse;
    } else {
      DBSharing::Get().LetGo(file);
      if (!hasEnded && fileUser.IsExclusive()) {
        file.SetSharingFlag(false);  // before the host lets go: nobody new gets in
        DBSharing::Get().End(file);
        hasEnded = !DBSharing::Get().HasBegun(file);
      }
      if (!hasEnded || file.CountFileUsers() > 1) continue;
    }
    if (hasEnded) return 0;
    file.SetSharingFlag(wasShared);
    return error;
  }
}

}  // namespace

DBError DBFileUser::SetShareable(bool shareable) {
  if (!IsLocal()) return shareable ? -1 : 0;
  if (shareable && !HasFile()) return -1;
  std::uint32_t flags = mFile->GetFlags() & ~0x09u;
  if (mPreferences.flags & DocumentPrefs::kShareOnNetwork) flags |= 0x01;
  if (mPreferences.flags & DocumentPrefs::kSharePages) flags |= 0x08;
  mFile->SetFlags(flags);
  // Another session that closes it at the same time leaves this to the one that shares it.
  if (!shareable) return EndSharing(*this, [](DBFileUser const& other) { return !other.mIsDestroyed; });
  if (!mFile->GetSharingFlag()) mInitiatedSharing = true;
  mFile->SetSharingFlag(true);
  bool const hasHost = DBSharing::Get().HasBegun(*mFile);
  if (MayHaveGuests()) return hasHost ? DBError() : DBSharing::Get().Begin(*this);
  if (hasHost) DBSharing::Get().End(*mFile);
  return 0;
}

void DBFileUser::ResetShareable() const {
  if (mInitiatedSharing) static_cast<void>(const_cast<DBFileUser*>(this)->SetShareable(IsShared()));
}

std::uint32_t DBFileUser::GuestCount() const { return IsLocal() ? DBSharing::Get().CountGuests(*mFile) : 0; }

// By one of the ways for which somebody has a right.
bool DBFileUser::MayHaveGuests() const {
  static constexpr char16_t const* kKeywords[] = {u"qnxdbc", u"qnpagelane", u"qnxml", u"qnphp"};
  std::size_t const count = HBEngine::sEngine->MultithreadedAccess() ? std::size(kKeywords) : 1;
  bool const isHidden = mFile->GetFlags() & 0x06;
  return (!isHidden && mPrivilegeExtensionsCatalog->IsEnabled(u"qnapp")) ||
         std::any_of(kKeywords, kKeywords + count, [&](char16_t const* keyword) {
           return mPrivilegeExtensionsCatalog->IsEnabled(keyword);
         });
}

// --- Tables and catalogs -----------------------------------------------------------------------------------

DBTableProxy& DBFileUser::GetTableProxy(HBAbstractKey const& table) const {
  bool const isAlias = IsAliasTableKey(table);
  std::uint32_t changes = 0;
  {
    SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kShared);
    changes = mAliasChanges;
    if (isAlias) {
      if (auto const found = mAliasProxies.find(table); found != mAliasProxies.end()) return *found->second;
    } else if (auto const found = mTableProxies.find(table); found != mTableProxies.end()) {
      return *found->second;
    }
  }
  if (isAlias) {
    DBTableAlias const alias(*mTableAliasCatalog, table);
    // Tables of external sources are listed here, too.
    if (alias.IsExternalTable() && !IsForeignReference(alias.GetBaseTableFileKey()))
      return GetReferencedTable(alias, changes);
  }
  HBSerialKey<5> base = isAlias ? mTableAliasCatalog->GetBaseTableKey(table) : HBSerialKey<5>(table);
  // A guest may name any, and each would have a proxy as long as he is there.
  if ((mGuest || !IsTempTableKey(base)) && !mTableCatalog->TableExists(base)) base = KUnknown;
  std::unique_ptr<DBTableProxy> made(ResetTableProxy(base));
  SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kExclusive);
  DBTableProxy& proxy = *mTableProxies.try_emplace(base, std::move(made)).first->second;
  if (isAlias && !(base == KUnknown) && changes == mAliasChanges) mAliasProxies.emplace(table, &proxy);
  return proxy;
}

DBTableProxy* DBFileUser::ResetTableProxy(HBSerialKey<5> const& table) const {
  return new DBTableProxy(const_cast<DBFileUser&>(*this), table);
}

DBTableProxy* DBFileUser::FindTableProxy(HBAbstractKey const& table) const {
  SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kShared);
  auto const found = mTableProxies.find(table);
  return found != mTableProxies.end() ? found->second.get() : nullptr;
}

void DBFileUser::RemoveTempTableProxy(HBSerialKey<5> const& table) {
  std::unique_ptr<DBTableProxy> removed;  // goes outside of the lock
  std::vector<std::shared_ptr<DBRowSet>> sets;
  SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kExclusive);
  auto const found = mTableProxies.find(table);
  if (found == mTableProxies.end()) return;
  found->second->GetRowSetPtrList(sets);
  if (!sets.empty()) return;
  removed = std::move(found->second);
  mTableProxies.erase(found);
}

std::vector<DBTableProxy*> DBFileUser::GetTableProxyList() const {
  std::vector<DBTableProxy*> list;
  SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kShared);
  for (auto const& [key, proxy] : mTableProxies) list.push_back(proxy.get());
  return list;
}

void DBFileUser::AddCatalog(DBCatalog& catalog) {
  LockMutex const lock(mCatalogsMutex);
  mCatalogs.push_back(&catalog);
}

void DBFileUser::RemoveCatalog(DBCatalog& catalog) {
  LockMutex const lock(mCatalogsMutex);
  std::erase(mCatalogs, &catalog);
}

// Catalogs may go while others are told, so each is asked for anew. Nothing that they forget takes long.
void DBFileUser::ForgetCatalogs(HBAbstractKey const& path) {
  if (path.IsEmpty() && mFile) mSeenSchemaVersion = mFile->GetSchemaVersion();
  {
    LockMutex const lock(mCatalogsMutex);
    bool const areAll = path.IsEmpty();  // there may be thousands, of tables that were deleted long ago
    for (DBCatalog* const catalog : mCatalogs) {
      HBKey<15> const& place = catalog->GetCatalogKeyPath();
      if (areAll || place.Contains(path)) {
        catalog->ClearCachedData();
      } else if (path.Contains(place)) {
        HBKey<255> member;
        path.Extract(member, place.SubKeyCount() + 2);  // behind the node of all members
        if (member.IsEmpty()) {
          catalog->ClearCachedData();
        } else {
          catalog->ClearCachedData(member, nullptr);
        }
      }
    }
  }
  {
    SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kExclusive);
    mAliasProxies.clear();
    ++mAliasChanges;
  }
  if (path.Contains(KPrivileges)) FlushCachedMembers();  // fields know what their user may do with them
  if (path.Contains(KFileReferences)) ForgetReferences();
  // Statements and readers that were made ready rely on what their user might do then, and formulas that decide about it
  // call functions. Records may stand in the order of a value list.
  if (path.IsEmpty() || path.Contains(KFileReferences) || path.Contains(KPrivileges) ||
      path.Contains(KGlobalFunctions) || path.Contains(KValueLists))
    mLocalSchemaVersion.fetch_add(1, std::memory_order_relaxed);
}

bool DBFileUser::FollowSchema() {
  if (!mFile || mFile->GetSchemaVersion() == mSeenSchemaVersion) return false;
  ForgetCatalogs(KNull);
  return true;
}

void DBFileUser::FollowOwnEdit(std::uint32_t before, std::vector<HBKey<15>> const& places) {
  if (mSeenSchemaVersion == before && !places.empty() && !places.front().IsEmpty()) {
    mSeenSchemaVersion = before + 2;
    for (HBKey<15> const& place : places) ForgetCatalogs(place);
    mLocalSchemaVersion.fetch_add(1, std::memory_order_relaxed);
  } else {
    ForgetCatalogs(KNull);
  }
  DBSharing::Get().Announce();
}

bool DBFileUser::NotifyCatalogChange(HBAbstractKey const& path, bool deleteFromTempFile) {
  // Its own change, which no message has told: others lose a right at once, whether or not they ask for news.
  bool const isOfRights = path.Contains(KPrivileges) || path.Contains(KUserAccounts);
  if (mFile && !deleteFromTempFile && isOfRights) mFile->TouchRights();
  if (!deleteFromTempFile) DBSharing::Get().Announce();
  ForgetCatalogs(path);
  if (deleteFromTempFile && IsRemote()) {
    HBPosition copies(mTempFile.get(), KNull);
    SafeDelete(copies, path);
  }
  if (path.Contains(KPrivilegeExtensions)) ResetShareable();
  if (HasFile() && (path.IsEmpty() || path.Contains(KFileReferences))) RefreshForeignDataSourceList();
  KeptNotices::TellOfCatalogs(*this, path);
  return true;
}

// Above all he asks that the file be let go. But he also tells who stands by for him.
void DBFileUser::NotifyCloseRequest(std::uint32_t code, DBNotifyPkg const& package, DBMesgAddr const& from) {
  constexpr std::uint32_t kStandby = 48;
  if (code == kStandby) {
    unistring const former = GetStandbyAddress();
    mStandbySettings = package.text1.starts_with(kStandbyFieldEnd) ? package.text1 : package.text2;
    RCConnection* const host = mFile ? mFile->GetConnection() : nullptr;
    if (unistring const address = GetStandbyAddress(); host && address != former)
      RCConnectionAccess::Get().SetStandbyAddress(*host, address);
  }
  OnCloseRequest(code, package, from);
}

void DBFileUser::ParseStandbySettings(unistring const& text, std::vector<unistring>& fields) {
  fields.clear();
  if (!text.starts_with(kStandbyFieldEnd)) return;
  for (std::size_t at = 1, end; (end = text.find(kStandbyFieldEnd, at)) != unistring::npos; at = end + 1)
    fields.push_back(text.substr(at, end - at));
}

void DBFileUser::EncodeStandbySettings(std::vector<unistring> const& fields, unistring& text) {
  text.assign(1, kStandbyFieldEnd);
  for (unistring const& field : fields) text += field + kStandbyFieldEnd;
}

unistring DBFileUser::GetStandbyAddress() const {
  std::vector<unistring> fields;
  ParseStandbySettings(mStandbySettings, fields);
  return fields.empty() ? unistring() : fields.front();
}

void DBFileUser::NotifyDisconnect(std::uint32_t code, DBNotifyPkg const& package) {
  constexpr std::uint32_t kThisFile = 96;
  if (code == kThisFile && mFile) {
    DisconnectFromNotify();
  } else if (RCConnection* const host = mFile ? mFile->GetConnection() : nullptr) {
    mSession.DisconnectFrom(*host);
  }
  OnDisconnect(code, package);
}

void DBFileUser::WriteCatalogDefaults() {
  if (IsReadOnly() || !mValueListCatalog->AnyValueListEditable() || !mValueListCatalog->WriteDefaults())
    return;
  static_cast<void>(mValueListCatalog->Commit());  // the next one who opens the file tries again
}

void DBFileUser::HasContainerFieldStorageTypes(bool& inFile, bool& open, bool& encrypted,
                                               bool untilOpen) const {
  DBMemberTypedIterator<DBTable> tables(*mTableCatalog, DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (DBTable const* const table = tables.GetNext()) {
    DBMemberTypedIterator<DBField> fields(GetTableProxy(table->GetKey()).GetFieldCatalog(),
                                          DBCatalog::kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField const* const field = fields.GetNext()) {
      if ((inFile && open && encrypted) || (open && untilOpen)) return;
      if (field->GetDataType() != kDataContainer) continue;
      bool& kind = !field->HasOptions(DBField::kRemoteContainer) ? inFile
                   : field->HasOptions(DBField::kOpenContainer)  ? open
                                                                 : encrypted;
      kind = true;
    }
  }
}

void DBFileUser::HasContainerDataStorageTypes(bool& inFile, bool& open, bool& encrypted,
                                              bool untilOpen) const {
  DBMemberTypedIterator<DBTable> tables(*mTableCatalog, DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (DBTable const* const table = tables.GetNext()) {
    HBSerialKey<5> const key(table->GetKey());
    HBKey<15> library;
    library.Concat(key, KLibrary, KIndex);
    library.Append(KList);  // which guests have, too
    HBPosition entries;
    HBKey<255> entry;
    for (bool more = entries.GetAnchor(mFile, library);
         more && entries.GetNext(entry) != HBPosition::kNoNode;) {
      if ((inFile && open && encrypted) || (open && untilOpen)) return;
      DBBinaryData container(this, key, entry);
      if (container.GetCount() == 0) continue;  // it is being written
      DBBinaryData::RCType const type = container.GetRCType();
      bool& kind = type == DBBinaryData::kEmbedded      ? inFile
                   : type == DBBinaryData::kOpenStorage ? open
                                                        : encrypted;
      kind = true;
    }
  }
}

// Related records that were found stay there for the next one who asks, and can be found again.
void DBFileUser::PurgeTempFile(Task& task) const {
  std::vector<HBKey<30>> used;
  for (DBTableProxy* const table : GetTableProxyList()) {
    if (!task.Continue()) return;
    HBKey<15> library;
    library.Concat(table->GetTableKey(), KLibrary);
    table->DropLoadedRecords();
    if (!mSafeDeleteMgr->Exist(library)) HBPosition(mTempFile.get(), KNull).Delete(library);
    std::vector<std::shared_ptr<DBRowSet>> sets;
    table->GetRowSetPtrList(sets);
    for (auto const& set : sets) used.push_back(set->GetKeyPath());
  }
  HBPosition found;
  if (!found.GetAnchor(mTempFile.get(), KJoinResults)) return;
  std::vector<HBKey<255>> unused;
  for (HBKey<255> from; found.GetNext(from) != HBPosition::kNoNode;) {
    HBKey<255> path(KJoinResults);
    if (from.Length() > 5) continue;
    path.Append(from);
    if (std::none_of(used.begin(), used.end(), [&](auto const& set) { return set.Contains(path); }))
      unused.push_back(from);
  }
  for (HBKey<255> const& from : unused) found.Delete(from);
}

// --- Access ------------------------------------------------------------------------------------------------

// Its account and what that allows change as one, whoever is just looking what the former one may do.
void DBFileUser::SetPrivileges(HBAbstractKey const& accountKey, bool fullAccess) {
  bool const hasAccount = !accountKey.IsEmpty();
  HBSerialKey<7> set = KIndex;
  if (hasAccount && !fullAccess) set = DBUserAccount(*mUserAccountCatalog, accountKey).GetPrivilegesKey();
  std::lock_guard const lock(mPrivilegesMutex);
  if (&accountKey != &mAccountKey) mAccountKey = accountKey;
  mIsGivenFullAccess = fullAccess;
  if (mAuthStatus == 0 && hasAccount) --mSeenRightsVersion;  // he may have lost his account since his login
  if (hasAccount || fullAccess) {
    UsePrivileges(set);
  } else {
    mPrivileges = nullptr;
  }
  // What was found out about access was another's.
  mLocalSchemaVersion.fetch_add(1, std::memory_order_relaxed);
}

bool DBFileUser::HasAccount(HBAbstractKey const& account) const {
  std::lock_guard const lock(mPrivilegesMutex);
  return mAccountKey == account;
}

// Those of his account, which another thread may have read before he was given more. Under their mutex.
void DBFileUser::UsePrivileges(HBSerialKey<7> const& ofAccount) const {
  bool const hasAll = mIsGivenFullAccess && !(ofAccount == KUnknown);
  HBSerialKey<7> const& set = hasAll ? DBPrivileges::KFullAccess() : ofAccount;
  auto known = std::find_if(mKnownPrivileges.begin(), mKnownPrivileges.end(),
                            [&](auto const& privileges) { return privileges->GetKey() == set; });
  if (known == mKnownPrivileges.end())
    known = mKnownPrivileges.insert(known, std::make_unique<DBPrivileges>(*mPrivilegesCatalog, set));
  mPrivileges = known->get();
}

DBPrivileges const* DBFileUser::GetPrivileges() const {
  if (mFile && mSeenRightsVersion.load(std::memory_order_relaxed) != mFile->GetRightsVersion())
    FollowOwnAccount();
  return mPrivileges;
}

// One that has gone or is disabled has no rights. The engine's own file users have none. Whatever thread notices a change looks for
// itself: so none goes by what another one has still to find out.
void DBFileUser::FollowOwnAccount() const {
  static thread_local DBFileUser const* tFollowing = nullptr;  // reading its account asks for its rights
  struct Reading {
    ~Reading() { tFollowing = former; }  // also when there is no memory for it
    DBFileUser const* const former;
  };
  bool const isOfHost = mCredentials.GetType() == DBAuthenticationInfo::kDefaultAdministrator;
  if (!mPrivileges || mAuthStatus != 0 || isOfHost || tFollowing == this) return;
  // He may give up what he is just making of the accounts, and nobody else changes them meanwhile.
  if (mUserAccountCatalog->IsOpen()) return;
  std::uint32_t const version = mFile->GetRightsVersion();
  HBKey<15> const own = [this] {
    std::lock_guard const lock(mPrivilegesMutex);
    return mAccountKey;
  }();
  if (own.IsEmpty()) return;
  HBSerialKey<7> const set = [&] {
    Reading const reading{std::exchange(tFollowing, this)};
    DBUserAccount const account(*mUserAccountCatalog, own);
    return account.IsEnabled() ? account.GetPrivilegesKey() : HBSerialKey<7>(KUnknown);
  }();
  std::lock_guard const lock(mPrivilegesMutex);
  if (!(own == mAccountKey)) return;  // somebody else has logged in meanwhile
  if (!(set == mPrivileges.load()->GetKey())) {
    UsePrivileges(set);
    mLocalSchemaVersion.fetch_add(1, std::memory_order_relaxed);
  }
  mSeenRightsVersion.store(version, std::memory_order_release);
}

bool DBFileUser::HasGlobalAccess() const { return GetAllAccess() != kNotAll; }

DBFileUser::AllAccess DBFileUser::GetAllAccess(std::uint16_t cursorFlags) const {
  if (cursorFlags & DBCursor::kIgnorePrivileges) return kCursorIgnoresPrivileges;
  DBSessionInfo const& thread = DBSessionInfo::Get();
  if (thread.hasAccessOverride) return kAccessFormula;
  if (thread.HasFullAccess(*this)) return kEngineWork;
  if (!mFile) return kNothingOpen;
  DBPrivileges const* const privileges = GetPrivileges();
  return privileges && privileges->GetKey() == KIndex ? kFullAccessSet : kNotAll;
}

DBFileUser::AllAccess DBFileUser::GetAllFieldAccess(std::uint16_t cursorFlags) const {
  return cursorFlags & DBCursor::kHideAccessErrors ? kCursorPassesFields : kNotAll;
}

bool DBFileUser::HasAccess(std::uint16_t options) const {
  if (HasGlobalAccess()) return true;
  DBPrivileges const* const privileges = GetPrivileges();
  return privileges && (privileges->GetFileOptions() & options) != 0;
}

bool DBFileUser::HasExtendedPrivilege(unistring const& keyword) const {
  HBSerialKey<7> key;
  if (!GetPrivileges() || !mPrivilegeExtensionsCatalog->GetKeyByName(keyword, key)) return false;
  DBPrivilegeExtensions const found(*mPrivilegeExtensionsCatalog, key);  // the list of names has no digest
  return found.GetName().CaseInsensitiveEqual(keyword) &&
         found.IsPrivilegeSetInList(GetPrivileges()->GetKey());
}

bool DBFileUser::HasNormalMenuAccess() const {
  constexpr std::uint16_t kBoth = 0x6000;
  return HasGlobalAccess() || (GetPrivileges() && (GetPrivileges()->GetFileOptions() & kBoth) == kBoth);
}

std::vector<unistring> DBFileUser::GetEnabledExtendedPrivileges() const {
  std::vector<unistring> keywords;
  DBMemberTypedIterator<DBPrivilegeExtensions> privileges(*mPrivilegeExtensionsCatalog, DBCatalog::kByKey);
  while (DBPrivilegeExtensions* const privilege = privileges.GetNext()) {
    if (!privilege->AnyPrivilegeSetInList()) continue;
    unistring const keyword = privilege->GetName();
    bool const isMarked =
        (mPreferences.flags & DocumentPrefs::kShareOnNetwork && keyword.CaseInsensitiveEqual(u"qnapp")) ||
        (mPreferences.flags & DocumentPrefs::kSharePages && keyword.CaseInsensitiveEqual(u"qnpagelane"));
    keywords.push_back(isMarked ? unistring(u"*" + keyword) : keyword);
  }
  return keywords;
}

bool DBFileUser::EnableQnappWithFullAccess() {
  DBPrivilegeExtensions privilege(*this, DBPrivilegeExtensions::kApp);
  if (privilege.Open() != 0) return false;
  privilege.AddPrivilegeSet(KIndex);
  return privilege.Commit() == 0;
}

bool DBFileUser::IsOpenNonShareable() const {
  for (char16_t const* const keyword : {u"qnapp", u"qnpagelane", u"qnxdbc", u"qnxml", u"qnphp"}) {
    if (mPrivilegeExtensionsCatalog->IsEnabled(keyword)) return false;
  }
  return true;
}

bool DBFileUser::IsGuestAccountEnabled() const {
  return DBUserAccount(*mUserAccountCatalog, KIndex).IsEnabled();
}

unistring DBFileUser::GetPrivilegeSetNameNonLocalized() const {
  return HasFile() && GetPrivileges() ? GetPrivileges()->GetNameNonLocalized() : unistring();
}

void DBFileUser::InitSecureCRC(CRCContext& context) const {
  if (!mFile) return;
  HBPosition root(mFile, KNull);
  HBKey<255> path;
  path.Concat(KStatus, KVersion);
  std::uint16_t version = 0;
  if (!root.GetSwapped(path, version) || version < DBFile::kCRC2Version) return;

  std::uint32_t size = 0;
  unsigned char id[17];
  path.Concat(KAuthFiles, KIndex, KName);
  if (root.Get(path, id, size, sizeof id) != HBPosition::kNoNode && size == 16) context.Update(id, 16);
  std::uint32_t const created = mFile->InternalCreation();
  unsigned char const stamp[] = {
      static_cast<unsigned char>(created >> 24), static_cast<unsigned char>(created >> 16),
      static_cast<unsigned char>(created >> 8), static_cast<unsigned char>(created)};
  context.Update(stamp, sizeof stamp);
}

DBError DBFileUser::ResetTamperCRCs(bool commit) {
  DBError const error = mUserAccountCatalog->UpdateCRCMethod();
  return error == 0 && commit ? mUserAccountCatalog->Commit(true, nullptr) : error;
}

std::uint8_t DBFileUser::GetFieldAccess(HBSerialKey<5> const& table, HBSerialKey<5> const& field) const {
  if (HasGlobalAccess()) return DBField::kReadWrite;
  DBPrivileges const* const privileges = mPrivileges;
  if (!privileges) return DBField::kNoAccess;
  return static_cast<std::uint8_t>(
      privileges->GetFieldAccess(mTableAliasCatalog->GetBaseTableKey(table), field));
}

bool DBFileUser::MayUseTable(HBSerialKey<5> const& table) const {
  return HasGlobalAccess() || DBAccess(*this, mTableAliasCatalog->GetBaseTableKey(table)).HasAnyAccess();
}

bool DBFileUser::MayEditRecords(HBSerialKey<5> const& table) const {
  return HasGlobalAccess() ||
         DBAccess(*this, mTableAliasCatalog->GetBaseTableKey(table)).GetRowAccessLevel(DBAccess::kEdit) !=
             DBAccess::kNoRows;
}

bool DBFileUser::MayEnterRecords(HBSerialKey<5> const& table) const {
  return MayEditRecords(table) ||
         DBAccess(*this, mTableAliasCatalog->GetBaseTableKey(table)).GetRowAccessLevel(DBAccess::kCreate) !=
             DBAccess::kNoRows;
}

bool DBFileUser::FindPrivilegesWithField(std::vector<HBSerialKey<5>> const& tables,
                                         HBSerialKey<5> const& field, unistring& name) const {
  HBSerialKey<7> const set = mPrivilegesCatalog->FindFieldReference(tables, field);
  if (set == KUnknown) return false;
  name = DBPrivileges(*mPrivilegesCatalog, set).GetName();
  return true;
}

// --- Preferences and variables -----------------------------------------------------------------------------

bool DBFileUser::GetFileFormatVersion(std::uint16_t& version) const {
  if (!HasFile()) return false;
  HBPosition const root(mFile, KNull);
  HBKey<5> path;
  path.Concat(KStatus, KVersion);
  unsigned char bytes[3];
  std::uint32_t size = 0;
  if (HBPosition(root).Get(path, bytes, size, sizeof bytes) == HBPosition::kNoNode || size != 2) return false;
  version = static_cast<std::uint16_t>(bytes[0] << 8 | bytes[1]);
  return true;
}

static HBKey<5> GetPreferencesPath() {
  HBKey<5> path;
  path.Concat(KStatus, KDefaults);
  return path;
}

void DBFileUser::ReadPreferences() {
  HBPosition root(mFile, KNull);
  DocumentPrefs stored;
  if (!stored.Read(root, GetPreferencesPath()) || stored == mStoredPreferences) return;
  DocumentPrefs const own = std::exchange(mPreferences, stored);
  mPreferences.TakeChanges(std::exchange(mStoredPreferences, stored), own);
}

void DBFileUser::SavePreferences() const {
  if (!mFile || mFile->IsReadOnly() || !HasGlobalAccess()) return;
  HBKey<5> const path = GetPreferencesPath();
  HBKey<5> pictures;
  pictures.Concat(KStatus, KThumbNails);
  DBHost* const host = GetHost();
  if (host) host->TakeNews();
  HBPosition temporary(mTempFile.get(), KNull);
  HBPosition root(host ? mTempFile.get() : mFile, KNull);
  HBPosition file(mFile, KNull);
  DocumentPrefs stored;
  // Mostly there is nothing to tell, and everybody would read all definitions anew.
  bool const areStored = mPreferences == mStoredPreferences && stored.Read(file, path);
  if (areStored) {
    mPreferences = mStoredPreferences = stored;
  } else {
    // Guests hear of it as of an edit, and read them anew.
    DBFile::SchemaChange const change(host ? nullptr : mFile);
    if (!stored.Read(file, path)) stored = mStoredPreferences;
    DocumentPrefs merged = stored;
    merged.TakeChanges(mStoredPreferences, mPreferences);
    merged.Write(root, path);
    mPreferences = merged;
    mStoredPreferences = host && host->Upload(*this, path) != 0 ? stored : merged;
  }
  bool const hasPictures = temporary.NodeExists(pictures);
  bool const isDone = hasPictures && (host ? host->Upload(*this, pictures) == 0
                                           : root.CopyFrom(temporary, pictures, 0, nullptr));
  if (isDone) temporary.Delete(pictures);
  // Everybody at the host reads them again, also the one who shares the file: it may be for other people now.
  constexpr std::uint32_t kChanged = 0x200;
  if (!areStored || isDone)
    static_cast<void>(DBLockMgr::Get().Notify(*this, path, kChanged, DBMesgAddr::sNoAddress, {}));
}

void DBFileUser::SetAllowCatalogMods(bool allow) noexcept {
  mPreferences.flags = allow ? mPreferences.flags & ~DocumentPrefs::kNoCatalogMods
                             : mPreferences.flags | DocumentPrefs::kNoCatalogMods;
}

void DBFileUser::SetLangOptions(int option) const {
  if (option != kLangOption || !IsLocal() || mFile->IsReadOnly() || mLangOptionsChecked.exchange(true))
    return;
  HBKey<10> path;
  path.Concat(KStatus, KLangOption, HBSerialKey<5>(kLangOption));
  HBPosition anchor;
  anchor.PutAnchor(HBPosition(mFile, KNull), path);
}

MutexBase* DBFileUser::AddSafeDeleteKey(HBAbstractKey const& key, bool wantsMutex) const {
  return mSafeDeleteMgr->Add(key, wantsMutex);
}
void DBFileUser::RemoveSafeDeleteKey(HBAbstractKey const& key) const { mSafeDeleteMgr->Remove(key); }
bool DBFileUser::SafeDeleteKeyExists(HBAbstractKey const& key) const { return mSafeDeleteMgr->Exist(key); }
bool DBFileUser::SafeDelete(HBPosition& position, HBAbstractKey const& key) const {
  return !SafeDeleteKeyExists(key) && position.Delete(key);
}

void DBFileUser::ExpandVariables(std::vector<UniversalPath>& paths) const {
  static constexpr std::u16string_view kEnds = u"/:\r";
  unistring text = UniversalPathListToUnistring(paths);
  bool changed = false;
  for (std::size_t at = 0; (at = text.find(u'$', at)) != unistring::npos;) {
    std::size_t const end = std::min(text.find_first_of(kEnds, at), text.size());
    bool const isReference = (at == 0 || kEnds.find(text[at - 1]) != kEnds.npos) && end - at >= 2;
    if (!isReference) {
      ++at;
      continue;
    }
    unistring const name = text.substr(at, end - at);
    DBVarMap const& variables = name.size() > 2 && name[1] == u'$' ? GetGlobalVars() : GetScopedVars();
    DBTempDataPtr value;
    if (!variables.GetVariableValue(name, *value)) {
      at = end;
      continue;
    }
    unistring const found = value->GetAsText().AsUnistring();
    text.replace(at, end - at, found);
    at += found.size();  // a value is never expanded again
    changed = true;
  }
  if (changed) {
    paths.clear();
    static_cast<void>(UnistringToUniversalPathList(text, paths));
  }
}

}  // namespace Velmar
