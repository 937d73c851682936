#include <algorithm>

#include "DBAuthFile.h"
#include "DBAuthenticationInfo.h"
#include "DBFileReference.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "vaultine/files/OpenFlags.h"

namespace Velmar {

// A file keeps those open that it refers to, as long as it is open itself: what it has read of their fields
// and records belongs to them. Files may refer to each other. Whoever closes one makes the others forget it;
// they find it again when they need it, and open it if need be.

namespace {

// A login that was refused will be refused again, and every attempt costs time.
bool IsLoginRefused(DBError const& error) {
  auto const* const details = dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
  int const code = details ? details->GetFileError().GetCode() : error.GetCode();
  return code == kErrorAccessDenied || (code >= kErrorFixedPassword && code <= kErrorAccountLocked);
}

}  // namespace

DBError DBFileUser::GetReferencedFileUser(HBAbstractKey const& reference,
                                          std::shared_ptr<DBFileUser>& fileUser, bool open,
                                          bool retry) const {
  std::shared_ptr<DBFileUser> const self =
      fileUser.get() == this ? fileUser : nullptr;  // lasts until the end
  HBSerialKey<7> const key(reference);
  std::uint32_t const now = sCreateCount.load(std::memory_order_relaxed);
  bool const mayOpen = open && mAuthStatus != 1;
  DBError former;
  bool isKnown = false;
  Reference result;
  fileUser.reset();
  {
    SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kShared);
    result.aliasChanges = mAliasChanges;
  }
  {
    std::lock_guard const lock(mReferencesMutex);
    if (auto const found = mReferences.find(key); found != mReferences.end()) {
      Reference const& known = found->second;
      if (known.fileUser && known.fileUser->HasFile()) fileUser = known.fileUser;
      if (!known.fileUser && !retry) former = known.error;
      // A file that can't be opened is tried again when another one was opened: it may be that one.
      isKnown = fileUser || (former != 0 && known.createCount == now);
      bool const mayLeadElsewhere = former != 0 && known.places.find(u'$') != unistring::npos;
      if (isKnown && known.aliasChanges == result.aliasChanges && !mayLeadElsewhere) return former;
    }
  }
  // Somebody else may have changed it since.
  DBFileReference const member(*mFileRefCatalog, key);
  result.places = member.GetUniversalPathListAsString();
  std::vector<UniversalPath> paths = member.GetUniversalPathList();
  ExpandVariables(paths);
  result.sought = UniversalPathListToUnistring(paths);
  bool const isUnchanged = !HasFile() || [&] {
    std::lock_guard const lock(mReferencesMutex);
    auto const found = mReferences.find(key);
    if (found == mReferences.end() || found->second.places != result.places) return false;
    if (former != 0 && found->second.sought != result.sought) return false;
    found->second.aliasChanges = result.aliasChanges;
    return true;
  }();
  if (isKnown && isUnchanged) return former;
  DBError const refused = isUnchanged && IsLoginRefused(former) ? former : DBError();
  fileUser.reset();
  // People may be asked there.
  DBError there;
  if (mayOpen && refused == 0 && mHasSession && mSession.PerformFunctionOnRenderThreadIfNeeded(false, [&] {
        there = GetReferencedFileUser(key, fileUser, open, retry);
      }))
    return there;
  result.error = FindReferencedFile(key, result.fileUser, mayOpen && refused == 0);
  if (result.error != 0 && result.fileUser) return result.error;  // lost, and perhaps back at any moment
  if (result.error != 0 && refused != 0) result.error = refused;
  bool const isItself = result.fileUser.get() == this;  // it does not keep itself open
  if (!isItself && (result.error == 0 || mayOpen)) {
    result.createCount = sCreateCount.load(std::memory_order_relaxed);
    std::lock_guard const lock(mReferencesMutex);
    Reference& known = mReferences[key];
    if (known.fileUser) mFormerReferences.push_back(std::move(known.fileUser));
    known = result;
  }
  fileUser = std::move(result.fileUser);
  return result.error;
}

// Among the files that the session has open, or by opening it. One that is lost comes along with the error.
DBError DBFileUser::FindReferencedFile(HBSerialKey<7> const& key, std::shared_ptr<DBFileUser>& fileUser,
                                       bool open) const {
  DBFileReference const reference(*mFileRefCatalog, key);
  if (!HasFile() || !mHasSession || !reference.Exists()) return kErrorNoFileReference;
  std::vector<UniversalPath> paths = reference.GetUniversalPathList();
  ExpandVariables(paths);
  if (paths.empty()) return kErrorFileClosed;
  if (DBFileReference::IsForeignReference(paths.front())) {  // whose tables are among those of this file
    fileUser = std::const_pointer_cast<DBFileUser>(shared_from_this());
    return 0;
  }
  bool isOpenSomewhere = false;
  static_cast<void>(mSession.FindFileUser(fileUser, paths, this, &isOpenSomewhere));
  std::uint32_t const isLeft = mOpeningFlags & kIsLeft;
  if (fileUser && mIsValid && fileUser->mOpeningFlags & ~isLeft & kIsLeft)
    fileUser.reset();  // the opening logs in
  if (fileUser) {
    if (fileUser.get() == this) return 0;
    // Nor does it know any more whom it admits.
    if (!fileUser->HasFile()) return fileUser->WhyClosed();
    DBError const error = mSession.CheckAuthorization(*fileUser, this);
    if (error != 0) fileUser.reset();
    return error;
  }
  UniversalPath const first = paths.front();
  DBSession::AutoOpenMode const mode = mSession.GetAutoOpenMode();
  if (!open || mode == DBSession::kAutoOpenRestoring) return kErrorFileClosed;
  std::erase_if(paths, [&](UniversalPath const& path) {
    return (mode == DBSession::kAutoOpenLocal && path.IsHosted()) ||
           (mode == DBSession::kAutoOpenHostedOrRelative && !path.IsHosted() && path.IsAbsolute()) ||
           (mode == DBSession::kAutoOpenUsual && !isOpenSomewhere);
  });
  // Somebody may just close it. Whoever opened it anew would have it for himself, and perhaps for long.
  std::uint32_t const flags =
      kOpenForReference | isLeft | (mode == DBSession::kAutoOpenUsual ? kOpenIfInUse : 0);
  DBError const error =
      mSession.OpenFileUser(fileUser, paths, this, DBAuthenticationInfo::EmptyInfo(), flags);
  if (error == 0) return 0;
  fileUser.reset();
  DBError const answer = mSession.OpenFileUserFailed(error, key, *this, fileUser);
  if (answer == 0 && fileUser) return 0;
  fileUser.reset();
  if (error == kErrorNotAuthorized) return error;
  // What went wrong with which file goes along.
  return answer == kErrorFileClosed ? DBError(DBFileError(kErrorFileClosed, error, first, first.GetName()))
                                    : answer;
}

// Its cached formulas and fields go first: some belong to the other files.
void DBFileUser::TakeReferences(std::vector<std::shared_ptr<DBFileUser>>& taken, DBFileUser const* to) {
  {
    std::lock_guard const lock(mReferencesMutex);
    bool const refers = std::any_of(mReferences.begin(), mReferences.end(), [&](auto const& entry) {
      return entry.second.fileUser && (!to || entry.second.fileUser.get() == to);
    });
    if (!refers && std::none_of(mFormerReferences.begin(), mFormerReferences.end(),
                                [&](auto const& former) { return !to || former.get() == to; }))
      return;
  }
  NotifyCatalogChange(KNull, false);
  {
    std::lock_guard const lock(mReferencesMutex);
    std::erase_if(mReferences, [&](auto& entry) {
      if (to && entry.second.fileUser.get() != to) return false;
      if (entry.second.fileUser) taken.push_back(std::move(entry.second.fileUser));
      return true;
    });
    std::erase_if(mFormerReferences, [&](std::shared_ptr<DBFileUser>& former) {
      if (to && former.get() != to) return false;
      taken.push_back(std::move(former));
      return true;
    });
  }
  ForgetCatalogs(KNull);  // an application may have read them again when it was told
}

std::vector<DBFileUser const*> DBFileUser::GetReferences() const {
  std::vector<DBFileUser const*> held;
  std::lock_guard const lock(mReferencesMutex);
  for (auto const& [key, known] : mReferences) {
    if (known.fileUser) held.push_back(known.fileUser.get());
  }
  for (auto const& former : mFormerReferences) held.push_back(former.get());
  return held;
}

DBDataSource* DBFileUser::GetForeignDataSource(HBAbstractKey const& reference, bool create) const {
  HBSerialKey<7> const key(reference);
  {
    std::lock_guard const lock(mReferencesMutex);
    auto const known = mDataSources.find(key);
    if (known != mDataSources.end() || !create)
      return known != mDataSources.end() ? known->second.get() : nullptr;
  }
  RefCountedObjPtr<DBDataSource> const made =
      DBDataSource::FactoryCreate(DBFileReference(*mFileRefCatalog, reference));
  std::lock_guard const lock(mReferencesMutex);
  return mDataSources.try_emplace(key, made).first->second.get();
}

void DBFileUser::ResetForeignDataSourceTables(DBDataSource* from, DBDataSource* to) const {
  std::vector<DBTableProxy*> tables;
  {
    SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kShared);
    for (auto const& [key, proxy] : mTableProxies) {
      if (proxy->GetForeignDataSource() == from) tables.push_back(proxy.get());
    }
  }
  for (DBTableProxy* const table : tables) table->ResetForeignDataSource(to);
}

void DBFileUser::RefreshForeignDataSourceList() const {
  std::map<HBSerialKey<7>, RefCountedObjPtr<DBDataSource>> known;
  {
    std::lock_guard const lock(mReferencesMutex);
    known = mDataSources;
  }
  for (auto const& [key, source] : known) {
    DBFileReference const reference(*mFileRefCatalog, key);
    bool const isDead = source->GetSourceType() == DBDataSource::kDeadSource;
    if (isDead ? !reference.IsOdbcReference()
               : reference.IsOdbcReference() && reference.GetDsn() == source->GetSourceName())
      continue;
    RefCountedObjPtr<DBDataSource> const made = DBDataSource::FactoryCreate(reference);
    {
      std::lock_guard const lock(mReferencesMutex);
      mDataSources[key] = made;
    }
    static_cast<void>(made->Connect());  // the session has been told
    ResetForeignDataSourceTables(source.get(), made.get());
  }
}

void DBFileUser::SyncAllDataSources() const {
  std::vector<RefCountedObjPtr<DBDataSource>> sources;
  {
    std::lock_guard const lock(mReferencesMutex);
    for (auto const& [key, source] : mDataSources) sources.push_back(source);
  }
  for (auto const& source : sources) source->SyncAllTables(nullptr);
}

bool DBFileUser::IsForeignReference(HBAbstractKey const& reference) const {
  return DBFileReference(*mFileRefCatalog, reference).IsForeignReference();
}

// The table as the other file's user has it. Of a file that can't be reached there is one without fields and
// records, whose status is 100. One that is lost has its own, and so nobody takes its records for missing.
DBTableProxy& DBFileUser::GetReferencedTable(DBTableAlias const& alias, std::uint32_t aliasChanges) const {
  HBSerialKey<7> const reference(alias.GetBaseTableFileKey());
  std::shared_ptr<DBFileUser> other;
  DBError const error = GetReferencedFileUser(reference, other);
  if (error == kErrorHostLost) static_cast<void>(FindReferencedFile(reference, other, false));
  if (!other) return (mHasSession ? mSession.GetNullFileUser() : *this).GetTableProxy(KUnknown);
  DBTableProxy& proxy = other->GetTableProxy(alias.GetBaseTableKey());
  if (error != 0) {
    std::lock_guard const lock(mReferencesMutex);
    if (std::find(mFormerReferences.begin(), mFormerReferences.end(), other) == mFormerReferences.end())
      mFormerReferences.push_back(std::move(other));
    return proxy;
  }
  SharingLockHolder const lock(mTableProxiesLock, SharingLockHolder::kExclusive);
  if (!(proxy.GetTableKey() == KUnknown) && aliasChanges == mAliasChanges)
    mAliasProxies.emplace(HBSerialKey<5>(alias.GetKey()), &proxy);
  return proxy;
}

// A reference that was changed leads elsewhere from now on.
void DBFileUser::ForgetReferences() {
  std::lock_guard const lock(mReferencesMutex);
  for (auto& [key, known] : mReferences) {
    if (known.fileUser) mFormerReferences.push_back(std::move(known.fileUser));
  }
  mReferences.clear();
}

}  // namespace Velmar
