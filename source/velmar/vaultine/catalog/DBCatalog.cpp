#include "DBCatalog.h"

#include <algorithm>
#include <optional>

#include "DBFileUser.h"
#include "DBMemberOrdering.h"
#include "DBResource.h"
#include "support/MemoryReserve.h"
#include "support/StackObjects.h"
#include "support/Unicode.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/catalog/PassingEdit.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

// A catalog in a file. P is its path, such as 03 10 for the tables; numbers are big-endian, keys stand as
// values without their total length.
//   P / 05 / K               member K: nodes with its data
//   P / 01 / 04              number of members, 4 bytes
//   P / 01 / 00              the last key given to a member
//   P / 01 / FC              modification count, a serial key
//   P / 01 / F2              flags, 8 bytes: 1 checked out
//   P / 01 / 20              the usual order: its number, 0x80 for descending
//   P / 01 / 07 / K          one node for each member, when members can be opened by themselves
//   P / 01 / 01, 03, 06, 08  the orders; see DBMemberOrdering.cpp
// The first table is 80 01, so that its name lies under 03 10 05 80 01 10.
//
// An open catalog has the same nodes once more in the temporary file, but there are only those that the edit
// has changed or deleted, and P / FE / K for each member that is open; P / FE / L / K is its copy for the opening L (from 1 on, 4 bytes)
// within that.

namespace {

constexpr std::uint64_t kCheckedOutFlag = 1;
constexpr std::uint32_t kCatalogNames = 148;
constexpr std::uint32_t kMemberKindNames = 149;

}  // namespace

DBCatalog::DBCatalog(DBFileUser& fileUser, HBAbstractKey const& key, HBAbstractKey const& path,
                     std::uint32_t options)
    : DBCatalogCommon(key), RefCountedObj(true), mFileUser(fileUser), mPath(path), mOptions(options) {
  fileUser.AddCatalog(*this);
  StackObjects::Note(this);
}

DBError DBCatalog::MayStore(DBCatalogMember const*, bool) {
  return (mOptions & kNeedsFullAccess) && !mFileUser.HasGlobalAccess() ? kErrorNeedsFullAccess : 0;
}

DBCatalog::~DBCatalog() {
  StackObjects::Forget(this);
  mFileUser.RemoveCatalog(*this);
  std::lock_guard const lock(mMembersMutex);
  for (DBCatalogMember* const member : mMembers) {
    member->Close();  // its lock and its copy lie in files that go now, too
    member->mCatalog = nullptr;
    member->ForgetHolds();
  }
}

bool DBCatalog::IsTouched(HBAbstractKey const& path) const { return path.IsEmpty() || path.Contains(mPath); }

bool DBCatalog::Exists() const {
  HBPosition position;
  HBKey<255> key;
  return !(GetKey() == KUnknown) && GetDataPos(position) && position.GetNext(key) != HBPosition::kNoNode;
}

void DBCatalog::ClearCachedData() {
  std::lock_guard const lock(mMembersMutex);
  for (DBCatalogMember* const member : mMembers) member->ClearCachedData();
}

void DBCatalog::ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) {
  std::lock_guard const lock(mMembersMutex);
  for (DBCatalogMember* const member : mMembers) {
    if (member != spare && member->GetKey() == key) member->ClearCachedData();
  }
}

// --- Opening and committing --------------------------------------------------------------------------------

DBError DBCatalog::Open(bool force) {
  if (PassingEdit::IsAround(*this)) return kErrorLockConflict;
  if (IsOpen()) return 0;
  if (!force) {
    if (IsCheckedOut()) return kErrorCheckedOut;
    if (!(mOptions & kIgnoreAllowsCatalogModFlag) && !mFileUser.AllowsCatalogMods())
      return kErrorNotChangeable;
  }
  return DoOpen(KNull);
}

DBError DBCatalog::DoOpen(HBAbstractKey const& key) {
  MemoryReserve const reserve;  // half an edit would count as one
  AccessMode const mode = GetAccessMode();
  if (DBError const error = MayWorkDirectly(); error != 0) return error;
  if (mode == kAccessTemporary || mode == kAccessPrivate) {
    mLock = std::make_unique<DBBundleLock>(mFileUser.GetTempFile());
  } else {
    // Who may not change it would only keep it from those who may. A member asks for itself.
    if (DBError const error = key.IsEmpty() ? MayStore(nullptr, false) : DBError(); error != 0) return error;
    if (!mFileUser.GetMainFile()) return kErrorNotChangeable;
    if (Error error; mFileUser.GetMainFile()->IsReadOnly(error))
      return error == 0 ? DBError(kErrorNotChangeable) : DBError(error);
    HBKey<255> path(mPath);
    path.Append(key);
    // Whoever has a member open keeps others from opening the whole catalog. They only lock its data for a moment, when they change a
    // member: to wait for that later would be under the file's lock. Somebody else may find it open, and that for hours.
    bool const hasMember = !key.IsEmpty() && [this] {
      std::lock_guard const lock(mMembersMutex);
      return std::any_of(mMembers.begin(), mMembers.end(),
                         [](DBCatalogMember const* member) { return member->mLock != nullptr; });
    }();
    bool const waits = ((hasMember && GetPatience(mFileUser) != 0) || (mOptions & kWaitForWriteLocks)) &&
                       !PassingEdit::IsAroundPlace(*this);
    DBLockType const type = mode == kAccessDirect || !key.IsEmpty() ? kDBLockX : kDBLockW;
    std::unique_ptr<DBBundleLock> lock;
    DBError error;
    if (OpeningUnderHisLock::IsOf(*this)) {
      lock = std::make_unique<DBBundleLock>(mFileUser.GetTempFile());
    } else {
      error = waits ? DBBundleLock::Await(lock, mFileUser, path, type)
                    : DBBundleLock::Create(lock, mFileUser, path, type, nullptr);
      if (DBHost* const host = mFileUser.GetHost(); host && error == 0) error = host->FollowBeforeEdit(mPath);
    }
    if (error != 0) return error;
    mLock = std::move(lock);
    mFileUser.FollowSchema();
  }
  if (KeepsChangesApart()) BeginData(GetStoredRoot());
  HoldKey();
  return 0;
}

DBError DBCatalog::Commit(bool abortOnError, InteractiveErrorHandler* handler) {
  if (IsOpen() && Committing::IsAround(*this)) return kErrorLockConflict;
  if (!IsOpen() || PassingEdit::IsAround(*this)) return 0;
  std::optional<Committing> committing(std::in_place, *this);
  DBError error = MayStore(nullptr, false);
  if (error == 0) error = DoCommitProcessing(handler);
  if (error == 0) error = StoreCommitted();
  committing.reset();  // who hears of it may begin the next edit
  if (error != 0) {
    if (abortOnError) Abort();
    return error;
  }
  mFileUser.NotifyCatalogChange(mPath, false);
  DBFile* const file = WorksInFile() ? mFileUser.GetMainFile() : nullptr;
  return file ? HardenChanges(*file) : Error(0);
}

// --- What an edit changes ----------------------------------------------------------------------------------

bool DBCatalog::KeepsChangesApart() const noexcept {
  AccessMode const mode = GetAccessMode();
  return mLock && (mode == kAccessNormal || mode == kAccessTemporary);
}

HBPosition DBCatalog::GetStoredRoot() const {
  return WorksInFile() ? GetMainRoot(mFileUser) : GetTempRoot(mFileUser);
}

HBPosition DBCatalog::GetMemberRoot(HBAbstractKey const& key) const {
  HBPosition root = GetRoot();
  HBKey<255> path(mPath);
  path.Append(KItems, key);
  return KeepsChangesApart() && !root.NodeExists(path) ? GetStoredRoot() : root;
}

void DBCatalog::TakeIntoEdit(HBAbstractKey const& key) {
  HBPosition root = GetRoot();
  HBKey<255> path(mPath);
  path.Append(KItems, key);
  if (KeepsChangesApart() && !root.NodeExists(path)) root.CopyFrom(GetStoredRoot(), path, 0, nullptr);
}

DBCatalogList DBCatalog::GetList(HBAbstractKey const& path) const {
  HBKey<30> whole(KIndex);
  whole.Append(path);
  return GetNode(whole);
}

DBCatalogList DBCatalog::GetNode(HBAbstractKey const& path) const {
  HBPosition stored;
  HBPosition edited;
  if (!mLock || KeepsChangesApart()) stored.GetAnchor(GetStoredRoot(), mPath);
  if (mLock) edited.SetAnchor(GetRoot(), mPath);
  return DBCatalogList(stored, edited, path);
}

std::vector<HBSerialKey<7>> DBCatalog::GetChangedMembers(bool deleted) const {
  std::vector<HBSerialKey<7>> keys;
  HBKey<255> path(mPath);
  path.Append(KItems);
  HBPosition members;
  HBKey<255> key;
  if (!KeepsChangesApart() || !members.GetAnchor(GetRoot(), path)) return keys;
  while (members.GetNext(key) != HBPosition::kNoNode) {
    if (DBCatalogList::IsMark(members, key) == deleted) keys.emplace_back(key);
  }
  return keys;
}

// Lists that may be long are read where they lie; see DBCatalogList.h. Catalogs without an order may keep something else
// under its key.
bool DBCatalog::IsReadInPlace(HBAbstractKey const& list) const {
  return list == KList || list == KGlobal ||
         std::any_of(mOrderings.begin(), mOrderings.end(),
                     [&](DBMemberOrdering const* ordering) { return list == ordering->GetOrderedListKey(); });
}

// An edit begins with the small values of the catalog's data.
void DBCatalog::BeginData(HBPosition const& stored) {
  HBPosition root = GetRoot();
  HBKey<255> data(mPath);
  data.Append(KIndex);
  root.PutNodeIfMissing(data);
  HBPosition lists;
  HBKey<255> list;
  for (bool more = lists.GetAnchor(stored, data); more && lists.GetNext(list) != HBPosition::kNoNode;) {
    if (IsReadInPlace(list) || list == GetDerivedListKey()) continue;
    HBKey<255> path(data);
    path.Append(list);
    root.CopyFrom(stored, path, 0, nullptr);
  }
}

bool DBCatalog::StoreMembers(HBPosition const& target) const {
  HBKey<255> path(mPath);
  path.Append(KItems);
  HBPosition changed;
  HBPosition members;
  HBKey<255> key;
  if (!changed.GetAnchor(GetRoot(), path)) return true;
  members.SetAnchor(target, path);
  bool stored = true;
  while (stored && changed.GetNext(key) != HBPosition::kNoNode) {
    if (DBCatalogList::IsMark(changed, key)) {
      members.Delete(key);
    } else {
      stored = members.CopyFrom(changed, key, 0, nullptr);
    }
  }
  return stored;
}

bool DBCatalog::StoreData(HBPosition const& target) const {
  HBKey<255> path(mPath);
  path.Append(KIndex);
  HBPosition edited;
  HBPosition stored;
  if (!edited.GetAnchor(GetRoot(), path)) return true;
  stored.SetAnchor(target, path);
  auto const isWhole = [&](HBAbstractKey const& list) {
    return !IsReadInPlace(list) && !(list == GetDerivedListKey());
  };
  std::vector<HBKey<255>> gone;
  HBKey<255> list;
  while (stored.GetNext(list) != HBPosition::kNoNode) {
    if (isWhole(list) && !edited.NodeExists(list)) gone.push_back(list);
  }
  for (HBKey<255> const& key : gone) stored.Delete(key);
  bool copied = true;
  for (edited.GetBegin(); copied && edited.GetNext(list) != HBPosition::kNoNode;) {
    if (IsReadInPlace(list)) {
      DBCatalogList::Store(stored, edited, list);
    } else {
      copied = isWhole(list) ? stored.CopyFrom(edited, list, 0, nullptr) : StoreDerivedList(stored, edited);
    }
  }
  return copied;
}

bool DBCatalog::HasNewOpenMembers(HBAbstractKey const* key) {
  std::lock_guard const lock(mMembersMutex);
  return std::any_of(mMembers.begin(), mMembers.end(), [&](DBCatalogMember const* member) {
    return member->IsNew() && member->IsOpen() && (!key || member->GetKey() == *key);
  });
}

// Writes the working copy back. With `onlyData` the members are in place already, and their catalog's data
// follow.
DBError DBCatalog::Store(bool onlyData) {
  DBError const error = PutInPlace(onlyData);
  if (error == 0) LetGo(onlyData);
  return error;
}

DBError DBCatalog::PutInPlace(bool onlyData) {
  AccessMode const mode = GetAccessMode();
  if (mLock->IsLost(mFileUser)) return kErrorHostLost;  // or the next host would lock it for nothing
  if (!mIsNew && WorksInFile()) IncrementModCount();
  if (mLock->GetLock()) {
    if (DBError const error = mLock->Upgrade(mFileUser.GetMainFile(), GetPatience(mFileUser)); error != 0)
      return error;
  }
  if (mode == kAccessDirect) {
    // It is there already, and nobody has heard of it.
    return DBFile::SchemaChange(mFileUser.GetMainFile()).End();
  }
  if (KeepsChangesApart()) {
    DBFile::SchemaChange change(mode == kAccessNormal ? mFileUser.GetMainFile() : nullptr);
    if (mLock->IsLost(mFileUser)) return kErrorHostLost;
    if (HasLostCopies()) return kErrorReadWrite;
    if (DBHost* const host = mode == kAccessNormal ? mFileUser.GetHost() : nullptr) {
      HBKey<255> path(mPath);
      path.Append(KIndex);
      host->NoteEdited(mFileUser, path);
      // The others stay as they are there: fields give out serial numbers meanwhile.
      for (bool const areDeleted : {false, true}) {
        if (onlyData) break;
        for (HBSerialKey<7> const& member : GetChangedMembers(areDeleted)) {
          path = mPath;
          path.Append(KItems, member);
          host->NoteEdited(mFileUser, path);
        }
      }
    }
    HBPosition const target = GetStoredRoot();
    bool const stored = (onlyData || StoreMembers(target)) && StoreData(target) && !HasLostCopies();
    if (!stored && mode == kAccessNormal) GiveUpHalf();
    if (DBError const closed = change.End(stored ? 0 : kErrorReadWrite); closed != 0) return closed;
    if (!stored) return kErrorReadWrite;
  }
  return 0;
}

void DBCatalog::LetGo(bool onlyData) {
  if (mLock->GetLock()) {
    DBLockUser const user(mFileUser, 0);
    static_cast<void>(mLock->Unlock(onlyData ? 0 : 2, &user));  // it is stored, whoever has the lock
  }
  Close();
}

// Members that are still open have nothing to lie in any more: what they have not committed is gone.
void DBCatalog::Close() {
  if (IsOpen()) ReleaseKey();
  mLock.reset();
  mIsNew = mIsDirty = false;
  std::lock_guard const lock(mMembersMutex);
  for (DBCatalogMember* const member : mMembers) {
    if (!member->mInCatalogLock) continue;
    member->Close();
    member->ClearCachedData();
  }
}

void DBCatalog::Abort() {
  if (!IsOpen() || PassingEdit::IsAround(*this)) return;
  DoAbortProcessing();
  Close();
  ClearCachedData();
}

DBError DBCatalog::Create() {
  if (DBError const error = Open(false); error != 0) return error;
  if (Exists()) return 0;  // somebody may have made it just now
  mIsNew = true;
  HBPosition root = GetRoot();
  HBKey<255> data(mPath);
  data.Append(KIndex);
  root.PutNodeIfMissing(data);
  mIsDirty = true;
  return 0;
}

// --- Members -----------------------------------------------------------------------------------------------

bool DBCatalog::MemberExists(HBAbstractKey const& key) const {
  if (key.IsEmpty()) return false;
  if (!LocksAllMembers()) return GetList(KList).Exists(key);
  HBKey<255> path(mPath);
  path.Append(KItems, key);
  HBPosition member;
  return member.GetAnchor(GetMemberRoot(key), path);
}

// Accounts, formulas and rules may name a member whose edit is not committed yet, and are stored before it. When that is given up, or
// ends with the process, the next member must not get its key.
static DBError StoreLastKey(DBCatalog const& catalog, DBBundleLock const& lock, HBPosition const& stored) {
  DBFileUser& fileUser = catalog.GetFileUser();
  bool const isInFile = catalog.GetAccessMode() == DBCatalog::kAccessNormal;
  DBHost* const host = isInFile ? fileUser.GetHost() : nullptr;
  if (lock.IsLost(fileUser)) return kErrorHostLost;
  HBKey<255> path(catalog.GetCatalogKeyPath());
  path.Append(KIndex);
  HBPosition data;
  HBSerialKey<7> const last(catalog.GetLastMemberKey());
  if (HBSerialKey<7> known;
      data.GetAnchor(stored, path) && data.Get(KSerNum, known) != HBPosition::kNoNode && !(known < last))
    return 0;
  // The commit writes the right one, and others that are given up leave a gap.
  constexpr std::uint64_t kAtOnce = 64;
  DBFile::SchemaChange change(isInFile ? fileUser.GetMainFile() : nullptr);
  if (host) host->NoteEdited(fileUser, path);
  data.SetAnchor(stored, path);
  data.Put(KSerNum, HBSerialKey<7>(last.GetValue() + kAtOnce - 1));
  return change.End();
}

DBError DBCatalog::GenerateMemberKey(HBAbstractKey& key) {
  if (PassingEdit::IsAround(*this)) return kErrorLockConflict;
  PassingEdit const edit(*this);
  bool const wasOpen = IsOpen();
  if (!wasOpen) {
    // Whoever may add nothing would use up the keys of those who do.
    if (DBError const error = MayStore(nullptr, false); error != 0) return error;
    if (DBError const error = DoOpen(KIndex); error != 0) return error;
  }
  DBError error;
  HBPosition data;
  if (GetDataPos(data)) {
    if (key.IsEmpty()) {
      HBSerialKey<7> last;
      data.Get(KSerNum, last);
      std::uint64_t next = last.IsEmpty() ? 1 : last.GetValue() + 1;
      // A disk may have lost what was last written to the page of the counter and the lists: the new member would take the place of one
      // that is there.
      auto const isTaken = [&] {
        HBKey<255> path(mPath);
        path.Append(KItems, HBSerialKey<7>(next));
        return GetMemberRoot(HBSerialKey<7>(next)).NodeExists(path);
      };
      while (isTaken()) ++next;
      key = HBSerialKey<7>(next);
      data.Put(KSerNum, key);
    } else if (MemberExists(key)) {
      error = -1;
    } else {
      HBSerialKey<7> last;
      if (data.Get(KSerNum, last) == HBPosition::kNoNode || last < key) data.Put(KSerNum, key);
    }
  }
  if (wasOpen) {
    // The file has nothing of a schema's edit before its end.
    bool const isStored = error == 0 && !mIsNew && !LocksAllMembers() && KeepsChangesApart();
    return isStored ? StoreLastKey(*this, *mLock, GetStoredRoot()) : error;
  }
  return error == 0 ? Store(true) : error;  // what is committed to an open catalog waits for its own commit
}

HBSerialKey<7> DBCatalog::GetLastMemberKey() const {
  HBSerialKey<7> key(KBegin);
  GetMemberData(KSerNum, key, 8);
  return key;
}

std::uint32_t DBCatalog::GetMemberCount(bool ignoreFolders) {
  if (!ignoreFolders && (!HasAccessControl() || mFileUser.HasGlobalAccess())) {
    std::uint32_t count = 0;
    GetMemberDataSwapped(KCount, count);
    return count;
  }
  DBMemberIterator iterator(*this, kByKey);
  if (ignoreFolders) iterator.AddFilter(std::make_unique<DBTypeFilter>(*this, DBTypeFilter::kPlainMembers));
  return iterator.GetNumberAccessible();
}

std::uint64_t DBCatalog::GetFolderState(HBAbstractKey const& key) {
  return MakeMember(key)->GetFolderState();
}

unistring DBCatalog::GetMemberName(HBAbstractKey const& key) const {
  unistring name;
  HBPosition root = GetMemberRoot(key);
  HBKey<255> path(mPath);
  path.Append(KItems, key);
  path.Append(KName);
  root.Get(path, name);
  return name;
}

void DBCatalog::AdjustMemberCount(std::int32_t delta) {
  std::uint32_t count = 0;
  GetMemberDataSwapped(KCount, count);
  HBPosition data;
  if (GetDataPos(data))
    data.PutSwapped(KCount, delta < 0 && count == 0 ? 0u : count + static_cast<std::uint32_t>(delta));
}

// Somebody else may have given it to another member, or to a new one, since it was found to be free.
DBError DBCatalog::CheckName(DBCatalogMember const& member) const {
  unistring const name = member.GetMemberData(KName);
  bool const isFormerOne = !member.IsNew() && name == GetMemberName(member.GetKey());
  if (!(mOptions & kNeedMemberNameUnique) || isFormerOne || name.empty() || member.IsFolderEntry()) return 0;
  for (DBMemberOrdering const* const ordering : mOrderings) {
    auto const* const names = dynamic_cast<M_DBNameList const*>(ordering);
    if (names && !names->IsNameUnique(name, member.GetKey())) return kErrorNameInUse;
  }
  return 0;
}

DBError DBCatalog::BeginUpdate(DBCatalogMember& member, bool deleting, bool& wasOpen) {
  wasOpen = IsOpen();
  if (!wasOpen) {
    if (DBError const error = DoOpen(KIndex); error != 0) return error;
  }
  DBError error = MayStore(&member, deleting);
  if (error == 0 && !LocksAllMembers() && !deleting) error = CheckName(member);
  if (error == 0 && !wasOpen) error = ValidateChange(member, deleting);
  if (error != 0) return error;
  if (deleting || member.IsNew()) AdjustMemberCount(deleting ? -1 : 1);
  if (!LocksAllMembers()) {
    DBCatalogList list = GetList(KList);
    if (deleting) {
      list.Delete(member.GetKey());
    } else if (!list.Exists(member.GetKey())) {
      list.Put(member.GetKey(), KNull);
    }
  }
  for (DBMemberOrdering* const ordering : mOrderings) ordering->Update(member, deleting);
  return 0;
}

DBError DBCatalog::EndUpdate(DBCatalogMember& member, bool deleting, bool wasOpen) {
  mIsDirty = true;
  UpdateCatalog(member, deleting);
  return wasOpen ? DBError() : PutInPlace(true);
}

// --- Flags and the usual order -----------------------------------------------------------------------------

bool DBCatalog::IsCheckedOut() const {
  std::uint64_t flags = 0;
  GetMemberDataSwapped(KCatalogFlags, flags);
  return flags & kCheckedOutFlag;
}

DBError DBCatalog::CheckOut() {
  if (IsCheckedOut()) return kErrorCheckedOut;
  SetMemberDataSwapped(KCatalogFlags, kCheckedOutFlag);
  return 0;
}

DBError DBCatalog::CheckIn() {
  if (!IsCheckedOut()) return -1;
  SetMemberDataSwapped(KCatalogFlags, std::uint64_t{0});
  return 0;
}

void DBCatalog::GetDefaultOrdering(OrderingID& ordering, bool& ascending) const {
  std::uint8_t byte = 0;
  bool const found = GetMemberDataSwapped(KLastViewOrdering, byte);
  ordering = found ? static_cast<OrderingID>(byte & 0x7F) : kByKey;
  ascending = !(byte & 0x80);
}

void DBCatalog::SetDefaultOrdering(OrderingID ordering, bool ascending) {
  SetMemberDataSwapped(KLastViewOrdering, static_cast<std::uint8_t>(ordering | (ascending ? 0 : 0x80)));
}

bool DBCatalog::WriteDefaults() {
  std::uint8_t byte = 0;
  if (GetMemberDataSwapped(KLastViewOrdering, byte)) return false;
  bool const wasOpen = IsOpen();
  if (!wasOpen && Open(false) != 0) return false;
  SetDefaultOrdering(kByKey, true);
  return !wasOpen;
}

// --- Names -------------------------------------------------------------------------------------------------

unistring DBCatalog::GetCatalogName(HBAbstractKey const& path, bool ofMember) {
  HBKey<15> first;
  HBKey<15> last;
  path.Extract(first, 1);
  path.ExtractLast(last);
  bool const ofTable = path.SubKeyCount() == 2 && IsBaseTableKey(first);
  struct {
    HBKey<4> path;
    std::uint32_t id;
  } const names[] = {
      {KLayoutDefs, 1},      {KScriptDefs, 2},           {KValueLists, 3},      {KFontList, 4},
      {KTableCatalog, 6},    {KTableAliasCatalog, 7},    {KRelationCatalog, 8}, {KLibrary, 9},
      {KFileReferences, 10}, {KCustomMenuSets, 11},      {KCustomMenus, 12},    {KUserAccounts, 13},
      {KPrivileges, 14},     {KPrivilegeExtensions, 15}, {KAuthFiles, 16},      {KGlobalFunctions, 17},
      {KThemeDefs, 18},      {KBaseDirectories, 19}};
  std::uint32_t id = ofTable && last == KCatalog ? 5 : ofTable && last == KLibrary ? 9 : 0;
  for (auto const& name : names) {
    if (path == name.path) id = name.id;
  }
  if (id != 0) return DBResource::GetResourceString(ofMember ? kMemberKindNames : kCatalogNames, id, 1);
  if (path.IsEmpty()) return u"<0>";
  return IsBaseTableKey(first) ? last.KeyToText() : path.KeyToText();
}

unistring DBCatalog::GetCatalogName() const {
  unistring name = GetCatalogName(mPath, false);
  HBKey<15> first;
  mPath.Extract(first, 1);
  if (!IsBaseTableKey(first)) return name;
  HBPosition root = GetMainRoot(mFileUser);
  HBKey<30> path;
  path.Concat(KTableCatalog, KItems, first, KName);
  unistring table;
  root.Get(path, table);
  return unistring(name + u" '" + table + u"'");
}

}  // namespace Velmar
