#include "DBTableProxy.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRowSet.h"
#include "DBTable.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"
#include "support/Thread.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/locks/AskPatiently.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/rowlists/DBRidListView.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/KeptNotices.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// Below the key of a table, at the root of a file:
//   05 / R    record R            0D    the list of all records
//   08        the global values   01    the indexes

namespace {

// Far from where any other one has begun or will end.
std::uint64_t BeginCount() noexcept {
  static std::atomic<std::uint64_t> begins{0};
  return begins.fetch_add(std::uint64_t{1} << 40, std::memory_order_relaxed);
}

DBTableChanges* FindChanges(DBFileUser const& fileUser, HBAbstractKey const& table) {
  return fileUser.GetMainFile() && IsBaseTableKey(table) ? &fileUser.GetMainFile()->GetTableChanges(table)
                                                         : nullptr;
}

}  // namespace

DBTableProxy::DBTableProxy(DBFileUser& fileUser, HBAbstractKey const& table)
    : mFileUser(fileUser),
      mTable(table),
      mNotifications(
          std::make_unique<DBRecordNotifications>(FindChanges(fileUser, table), fileUser.GetSessionID())),
      mValueCount(BeginCount()),
      mShownList(std::make_unique<DBRidListView>(
          [this]() -> DBAbstractRidList& { return GetMasterRecList(); },
          [none = std::make_shared<DBRidList>()]() -> DBAbstractRidList& { return *none; })) {
  // Also while somebody brings a lost host back, whose user isn't logged in yet.
  if (IsBaseTableKey(mTable) && mFileUser.GetMainFile()) {
    HBSerialKey<5> const reference = DBTable(mFileUser.GetTableCatalog(), mTable).GetFileRefKey();
    if (!(reference == KLocalToFile)) mSource = mFileUser.GetForeignDataSource(reference, true);
    if (!mSource && !(mTable == KUnknown)) GetFacts().ShowRecords(*mFileUser.GetMainFile(), mTable);
  }
  std::uint32_t count = 0;
  HBKey<30> path;
  path.Concat(KTableCatalog, KItems, mTable);
  if (HBPosition node; node.GetAnchor(fileUser.GetMainFile(), path) && node.GetSwapped(KDataModCount, count))
    mChangeCount = count;
}

// The count goes on from here when the file is opened again, unless others have counted further.
DBTableProxy::~DBTableProxy() {
  HBFile* const file = mFileUser.GetMainFile();
  HBKey<30> path;
  path.Concat(KTableCatalog, KItems, mTable);
  HBPosition node;
  if (!mFileUser.HasFile() || !mFileUser.IsLocal() || mFileUser.IsReadOnly() || !file->IsDirty() ||
      !node.GetAnchor(file, path))
    return;
  std::uint32_t stored = 0;
  node.GetSwapped(KDataModCount, stored);
  if (stored < mChangeCount) node.PutSwapped(KDataModCount, mChangeCount.load());
}

// A table may have been deleted since its proxy was made.
DBError DBTableProxy::GetStatus() const {
  auto const missing = [&] { return mFileUser.HasFile() ? DBError(kErrorNoTable) : mFileUser.WhyClosed(); };
  if (mTable == KUnknown) return missing();
  if (!IsBaseTableKey(mTable) || !mFileUser.HasFile()) return 0;
  if (mSource) {
    DBError const error = mSource->Connect();
    return error != 0 ? error : mSource->LookupTable(mTable);
  }
  // Odd while somebody changes it.
  std::uint32_t const version = mFileUser.GetMainFile()->GetSchemaVersion() & ~1u;
  if (mKnownVersion.load(std::memory_order_relaxed) == version) return 0;
  if (!mFileUser.GetTableCatalog().TableExists(mTable)) return missing();
  mKnownVersion.store(version, std::memory_order_relaxed);
  return 0;
}

bool DBTableProxy::IsReadOnly() const { return mFileUser.IsReadOnly() && !IsForeignTable(); }

HBFile* DBTableProxy::GetRecordFile() const noexcept {
  return HasOwnRecords() ? mFileUser.GetTempFile() : mFileUser.GetMainFile();
}

HBKey<30> DBTableProxy::GetCopyPath(std::uint64_t row) const {
  HBKey<30> path;
  path.Concat(mTable, HasOwnRecords() ? KModified : KItems, HBSerialKey<9>(row));
  return path;
}

// --- External sources --------------------------------------------------------------------------------------

DBError DBTableProxy::LoadRecords(DBAbstractRidList& rows) {
  return mSource ? mSource->LoadData(mTable, rows) : 0;
}

DBError DBTableProxy::LoadRecordsFrom(HBSerialKey<9> const& row, std::int64_t count) {
  if (!mSource) return 0;
  DBTempRidList next(mFileUser);
  DBRidListIter all(GetMasterRecList());
  all.GotoRid(HBSerialKey<9>(row.GetValue() - 1));
  for (HBSerialKey<9> each; count-- > 0 && all.NextRid(each);) next.Add(each);
  return LoadRecords(next);
}

DBError DBTableProxy::NumberRecords() {
  if (!mSource) return 0;
  std::vector<DBFinder*> nothingElse;
  DBTempRidList all(mFileUser);
  return mSource->Find(mTable, nothingElse, all);
}

// The source is asked outside of the lock: it works with this table itself. One that can't answer is asked again.
DBRidList& DBTableProxy::GetForeignList() {
  {
    std::lock_guard const lock(mRowsMutex);
    if (mHasLoadedList) return GetOwnList();
  }
  DBError const error = mSource->LoadMasterList(GetOwnList(), mTable);
  std::lock_guard const lock(mRowsMutex);
  mHasLoadedList = mHasLoadedList || error == 0;
  mListError = error;
  return GetOwnList();
}

DBError DBTableProxy::TakeListError() const {
  if (!mSource) return 0;
  std::lock_guard const lock(mRowsMutex);
  return std::exchange(mListError, DBError());
}

void DBTableProxy::ForgetRows(DBAbstractRidList& rows) {
  NoteRows(rows, false);
  mNotifications->AddNotification(rows, kRecordsDeleted);
}

// What a transaction changes stays as it was read: its commit compares that with what the source has then.
void DBTableProxy::DropLoadedRecords() {
  if (!mSource) return;
  HBKey<15> path;
  path.Concat(mTable, KItems);
  if (!HasHeldRows()) {
    HBPosition(mFileUser.GetTempFile(), KNull).Delete(path);
    return;
  }
  HBPosition records;
  std::vector<HBSerialKey<9>> loaded;
  HBKey<255> row;
  for (bool more = records.GetAnchor(mFileUser.GetTempFile(), path);
       more && records.GetNext(row) != HBPosition::kNoNode;)
    loaded.emplace_back(row);
  for (HBSerialKey<9> const& each : loaded) {
    if (!IsHeld(each.GetValue())) records.Delete(each);
  }
}

void DBTableProxy::ResetForeignDataSource(DBDataSource* source) {
  constexpr std::uint32_t kAllChanged = 0x701;
  if (!mSource) return;
  DropLoadedRecords();
  {
    std::lock_guard const lock(mRowsMutex);
    if (mSource.get() != source) {
      GetOwnList().Clear();
      mSource = source;
    }
    mHasLoadedList = false;
  }
  ClearCachedData();
  TouchChangeCount();
  // An order of all records lacks those that the source counts from now on.
  std::vector<std::shared_ptr<DBRowSet>> sets;
  GetRowSetPtrList(sets);
  for (auto const& set : sets) {
    if (set->IsMasterSet()) set->FilterRows();
  }
  mNotifications->AddNotification(kAllChanged);
}

DBFieldCatalog& DBTableProxy::MakeFieldCatalog() {
  bool isOutdated = false;
  {
    std::unique_lock lock(mLoadMutex);
    if (IsForeignTable() && mFileUser.IsRemote() &&
        mFieldsVersion != (mFileUser.GetMainFile()->GetSchemaVersion() & ~1u)) {
      // What a host has of them comes first: the application is asked meanwhile, and may want them, too.
      lock.unlock();
      HBKey<15> path(mTable);
      path.Append(KCatalog);
      HBPosition().GetAnchor(mFileUser.GetMainFile(), path);
      lock.lock();
    }
    if (!mFields) {
      mFields = std::make_unique<DBFieldCatalog>(mFileUser, mTable, IsForeignTable());
    } else if (!mMadeFields.load(std::memory_order_relaxed)) {
      mFileUser.AddCatalog(*mFields);  // somebody asks for those of a deleted table
      isOutdated = true;
    }
    isOutdated = (IsForeignTable() && CopyFields()) || isOutdated;
    mMadeFields.store(mFields.get(), std::memory_order_release);
  }
  if (isOutdated) mFields->ClearCachedData();
  return *mFields;
}

// Columns may change at any time, and each file user sees those that his own source has found. So he has the fields in a copy,
// made anew after each edit of the schema, where the source notes what has become of them.
bool DBTableProxy::CopyFields() {
  DBFile* const file = mFileUser.GetMainFile();
  std::uint32_t const version = file ? file->GetSchemaVersion() & ~1u : mFieldsVersion;
  if (version == mFieldsVersion || mFields->IsOpen()) return false;
  HBKey<15> path(mTable);
  path.Append(KCatalog);
  if (!HBPosition(mFileUser.GetTempFile(), KNull).CopyFrom(HBPosition(file, KNull), path, 0, nullptr))
    return false;
  mFields->SetAccessMode(DBCatalogCommon::kAccessPrivate);
  mFieldsVersion = version;
  return true;
}

DBRidList& DBTableProxy::GetOwnList() {
  if (!mOwnList) {
    HBKey<15> path(mTable);
    path.Append(KMasterList);
    mOwnList = std::make_unique<DBRidList>(mFileUser.GetTempFile(), path);
  }
  return *mOwnList;
}

namespace {

// Others make and delete records while a transaction is open. False when there are so many of them that the list is sooner
// copied again.
bool FollowOthers(DBRecordNotifications& notifications, DBRidList& own, DBRidList& stored,
                  std::vector<DBHeldRows*> const& heldRows) {
  constexpr std::uint64_t kMany = 10'000;
  DBNotifyLists news;
  notifications.ReadNewsOfRecords(news);
  std::uint64_t count = 0;
  for (DBRowRanges const* const rows : {&news.created, &news.deleted})
    rows->ForEachRange([&](std::uint64_t first, std::uint64_t last) { count += last - first + 1; });
  if (news.truncated || count > kMany) return false;
  for (DBRowRanges const* const rows : {&news.created, &news.deleted}) {
    rows->ForEachRow([&](HBSerialKey<9> const& row) {
      bool exists = stored.IsSet(row);
      for (DBHeldRows* const held : heldRows) {
        DBHeldRow const* const holding = held->Find(row.GetValue());
        if (holding && (holding->state == 1 || holding->state == 3)) exists = holding->state == 1;
      }
      if (exists) {
        own.Add(row);
      } else {
        own.Remove(row);
      }
    });
  }
  return true;
}

}  // namespace

DBRidList& DBTableProxy::GetMasterRecList() {
  if (mSource) return GetForeignList();
  std::unique_lock lock(mRowsMutex);
  if (IsTempTableKey(mTable) || mTable == KUnknown || !mFileUser.GetMainFile()) return GetOwnList();
  if (!mStoredList) {
    // A host may have to bring it. And whoever finds the next one keeps others from the copy, and asks here what somebody holds.
    lock.unlock();
    DBRidList& made = mFileUser.GetMainFile()->GetMasterRecList(mTable);
    lock.lock();
    mStoredList = &made;
  }
  DBRidList& stored = *mStoredList;
  if (!HasPendingRows()) {
    mOwnListIsCurrent = false;
    return stored;
  }
  DBRidList& own = GetOwnList();
  if (mOwnListIsCurrent && mNotifications->HasNewsOfRecords())
    mOwnListIsCurrent = FollowOthers(*mNotifications, own, stored, mHeldRows);
  if (!mOwnListIsCurrent) {
    mNotifications->FollowRecords();
    own.Copy(stored);
    for (DBHeldRows const* const held : mHeldRows) {
      for (DBHeldRow const& holding : *held) {
        if (holding.state == 1 && !holding.isLeaving) own.Add(HBSerialKey<9>(holding.row));
        if (holding.state == 3) own.Remove(HBSerialKey<9>(holding.row));
      }
    }
    mOwnListIsCurrent = true;
  }
  return own;
}

bool DBTableProxy::HasPendingRows() const noexcept {
  for (DBHeldRows const* const held : mHeldRows) {
    if (held->made + held->deleted != 0) return true;
  }
  return false;
}

void DBTableProxy::NoteRow(HBSerialKey<9> const& row, bool exists) {
  // A list that is made from here on has it by itself.
  if (!mOwnListIsCurrent && !HasOwnRecords()) return;
  std::lock_guard const lock(mRowsMutex);
  if (HasOwnRecords()) {
    if (exists) {
      GetOwnList().Add(row);
    } else {
      GetOwnList().Remove(row);
    }
    return;
  }
  if (!mOwnListIsCurrent) return;
  if (exists) {
    mOwnList->Add(row);
  } else {
    mOwnList->Remove(row);
  }
}

void DBTableProxy::NoteRows(DBAbstractRidList& rows, bool exist) {
  std::lock_guard const lock(mRowsMutex);
  if (!HasOwnRecords() && !mOwnListIsCurrent) return;
  if (exist) {
    GetOwnList().OrRids(rows);
  } else {
    GetOwnList().PruneRids(rows);
  }
}

DBRowLocks& DBTableProxy::FindRowLocks() { return mFileUser.GetMainFile()->GetRowLocks(mTable); }
DBTableFacts& DBTableProxy::FindFacts() { return mFileUser.GetMainFile()->GetTableFacts(mTable); }

void DBTableProxy::AddHeldRows(DBHeldRows& rows) {
  std::lock_guard const lock(mRowsMutex);
  mHeldRows.push_back(&rows);
}

void DBTableProxy::RemoveHeldRows(DBHeldRows& rows) {
  std::lock_guard const lock(mRowsMutex);
  std::erase(mHeldRows, &rows);
  mOwnListIsCurrent = false;
}

DBHeldRow* DBTableProxy::FindWorkingValues(HBSerialKey<9> const& row) {
  std::lock_guard const lock(mRowsMutex);
  for (DBHeldRows* const held : mHeldRows) {
    DBHeldRow* const found = held->Find(row.GetValue());
    if (found && found->state != 0 && found->state != 3) return found;
  }
  return nullptr;
}

bool DBTableProxy::HasHeldRows() {
  std::lock_guard const lock(mRowsMutex);
  return std::any_of(mHeldRows.begin(), mHeldRows.end(),
                     [](DBHeldRows const* held) { return !held->IsEmpty(); });
}

bool DBTableProxy::IsInTransaction() {
  std::lock_guard const lock(mRowsMutex);
  return !mHeldRows.empty();
}

void DBTableProxy::GetPendingRows(DBAbstractRidList& made, DBAbstractRidList& deleted) {
  std::lock_guard const lock(mRowsMutex);
  for (DBHeldRows* const held : mHeldRows) {
    if (held->made + held->deleted == 0) continue;
    for (DBHeldRow const& holding : *held) {
      if (holding.state == 1 && !holding.isLeaving) made.Add(HBSerialKey<9>(holding.row));
      if (holding.state == 3) deleted.Add(HBSerialKey<9>(holding.row));
    }
  }
}

bool DBTableProxy::IsHeld(std::uint64_t row) {
  std::lock_guard const lock(mRowsMutex);
  return std::any_of(mHeldRows.begin(), mHeldRows.end(),
                     [&](DBHeldRows const* held) { return held->Find(row); });
}

std::vector<DBHeldRows*> DBTableProxy::GetHeldRows() {
  std::lock_guard const lock(mRowsMutex);
  return mHeldRows;
}

bool DBTableProxy::GetHeldRows(DBAbstractRidList& rows, HBAbstractKey const* field) {
  std::lock_guard const lock(mRowsMutex);
  bool hasAny = false;
  for (DBHeldRows const* const held : mHeldRows) {
    for (DBHeldRow const& holding : *held) {
      if (!holding.IsWorking()) continue;
      if (field && holding.state == 2 && !holding.Find(*field) && !holding.FindStale(*field)) continue;
      rows.Add(HBSerialKey<9>(holding.row));
      hasAny = true;
    }
  }
  return hasAny;
}

// --- Global values -----------------------------------------------------------------------------------------

namespace {

// Those for which edits of their fields have left no place. A text that refers to a picture is one of a field that had pictures.
std::vector<HBKey<10>> FindMisplaced(DBFileUser const& fileUser, DBFieldCatalog& fields,
                                     std::set<HBSerialKey<5>> const& others, HBPosition values) {
  std::vector<HBKey<10>> misplaced;
  for (HBKey<255> key; values.GetNext(key) != HBPosition::kNoNode && key < KModCount;) {
    HBSerialKey<5> owner;
    std::int16_t repetition = 1;
    DBFieldSpec::ExtractRepetition(key, owner, repetition);
    DBField const field(fields, owner);
    DBTempDataPtr text;
    HBSerialKey<5> entry;
    bool const hasPlace = field.Exists() && !others.contains(owner) && field.HasOptions(DBField::kGlobal) &&
                          repetition <= field.GetMaxRepetitions() &&
                          (field.GetDataType() == kDataContainer ||
                           text->Load(fileUser, values, key, kDataText, DBData::kAllParts, KUnknown) != 0 ||
                           !DBData::ReadContainerKey(text->GetAsText(), entry));
    if (!hasPlace) misplaced.emplace_back(key);
  }
  return misplaced;
}

}  // namespace

// Whoever edits fields brings the values of the file up to date. Those of other file users are their own, and what is calculated of them
// would go on with the former formula.
void DBTableProxy::FollowGlobalFields() {
  std::int64_t const version = mFileUser.GetLocalSchemaVersion();
  if (!IsBaseTableKey(mTable) || mSource) return;
  std::map<HBSerialKey<5>, GlobalField> former;
  {
    std::lock_guard const lock(mLoadMutex);
    if (version == mGlobalsVersion) return;
    former = mGlobalFields;
  }
  std::map<HBSerialKey<5>, GlobalField> now;
  std::set<HBSerialKey<5>> others;  // with the numbers of former ones
  DBMemberTypedIterator<DBField> fields(GetFieldCatalog(), DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    if (!field->HasOptions(DBField::kGlobal)) continue;
    HBSerialKey<5> const key(field->GetKey());
    now[key] = {field->GetDataModCount(), GetIdentity(*field)};
    if (auto const known = former.find(key);
        known != former.end() && IsAnother(*field, known->second.identity))
      others.insert(key);
  }
  // Where the file is, whoever edits it deletes them for all of its users.
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  HBPosition own;
  std::vector<HBKey<10>> misplaced;
  if (mFileUser.IsRemote() && own.GetAnchor(mFileUser.GetTempFile(), path))
    misplaced = FindMisplaced(mFileUser, GetFieldCatalog(), others, own);
  if (!mFileUser.HasFile()) return;  // which has not shown all of them
  std::vector<HBSerialKey<5>> changed;
  {
    std::lock_guard const lock(mLoadMutex);
    if (version == mGlobalsVersion) return;  // another thread was faster: what is there now is new
    for (HBKey<10> const& value : misplaced) {
      own.Delete(value);
      mGlobalContainers.erase(value);
      mEnteredGlobals.erase(value);
      mUnstoredGlobals.erase(value);
    }
    bool const isFirst = std::exchange(mGlobalsVersion, version) == -1;
    mGlobalFields.swap(now);
    for (auto const& [key, field] : mGlobalFields) {
      auto const known = now.find(key);
      if (!isFirst &&
          (known == now.end() || !(known->second.changes == field.changes) || others.contains(key)))
        changed.push_back(key);
    }
  }
  if (changed.empty()) return;
  bool const wasDirty = mGlobalRecordIsDirty;
  DBRecordContext::Get().CalculateGlobals(mFileUser, mTable, changed);
  mGlobalRecordIsDirty = wasDirty;
}

// What a host has of them, with their pictures. While that comes the application is asked, and may read them, too: so it comes before anybody
// locks them.
static DBContainerStore::Globals BringGlobals(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  DBContainerStore::Globals held;
  HBKey<15> path(table);
  path.Append(KGlobal);
  if (fileUser.IsRemote() && HBPosition().GetAnchor(fileUser.GetMainFile(), path))
    static_cast<void>(DBContainerStore::Get().HoldGlobals(fileUser, fileUser.GetMainFile(), table, held));
  return held;
}

DBError DBTableProxy::GetGlobalRowPos(HBPosition& position) {
  if (!mFileUser.HasFile()) return mFileUser.WhyClosed();
  if (mTable == KUnknown) return kErrorNoTable;
  FollowGlobalFields();
  DBContainerStore::Globals come;
  std::unique_lock lock(mLoadMutex);
  auto const isHere = [this] { return mGlobalRow.IsAssociated() && mGlobalRow.IsValid(false); };
  if (!isHere()) {
    lock.unlock();
    come = BringGlobals(mFileUser, mTable);
    lock.lock();
  }
  if (!isHere()) {
    HBKey<15> path(mTable);
    path.Append(KGlobal);
    HBFile* const tempFile = mFileUser.GetTempFile();
    if (!mGlobalRow.GetAnchor(tempFile, path)) {
      HBPosition stored;
      if (stored.GetAnchor(mFileUser.GetMainFile(), path)) {
        // Somebody may replace a picture in the midst. What is still missing then is really lost.
        for (int attempts = 3; attempts > 0; --attempts) {
          if (!HBPosition(tempFile, KNull)
                   .CopyFrom(HBPosition(mFileUser.GetMainFile(), KNull), path, 0, nullptr)) {
            HBPosition(tempFile, KNull).Delete(path);  // else the next one takes what has come for all
            return mFileUser.IsOpen() ? DBError(kErrorReadWrite) : mFileUser.WhyClosed();
          }
          if (DBContainerStore::Get().HoldGlobals(mFileUser, tempFile, mTable, mGlobalContainers)) break;
        }
      }
      if (!mFileUser.IsOpen()) return mFileUser.WhyClosed();  // either of its files may have some
      mGlobalRow.SetAnchor(tempFile, path);
    }
  }
  position = mGlobalRow;
  return 0;
}

std::shared_ptr<DBStoredContainer> DBTableProxy::GetKeptContainer(HBAbstractKey const& value) {
  std::lock_guard const lock(mLoadMutex);
  auto const found = mGlobalContainers.find(HBKey<10>(value));
  return found != mGlobalContainers.end() ? found->second : nullptr;
}

// Those that were read lie in the temporary file.
bool DBTableProxy::HasOtherGlobals() const {
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  std::string own;
  std::string common;
  return HBPosition(mFileUser.GetTempFile(), KNull).ReadTree(path, own, SIZE_MAX) &&
         (!HBPosition(mFileUser.GetMainFile(), KNull).ReadTree(path, common, SIZE_MAX) || own != common);
}

void DBTableProxy::RenewGlobalRecord() {
  std::lock_guard const lock(mLoadMutex);
  if (mGlobalRecordIsDirty || !mFileUser.HasFile()) return;
  mEnteredGlobals.clear();
  mUnstoredGlobals.clear();
  if (!HasOtherGlobals()) return;
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  HBPosition own(mFileUser.GetTempFile(), KNull);
  // In their place, where somebody may be reading them. Half of them would be taken for all.
  if (!own.CopyFrom(HBPosition(mFileUser.GetMainFile(), KNull), path, 0, nullptr)) own.Delete(path);
  static_cast<void>(
      DBContainerStore::Get().HoldGlobals(mFileUser, mFileUser.GetTempFile(), mTable, mGlobalContainers));
  ++mGlobalsCount;
}

void DBTableProxy::GiveUpGlobals() {
  mGlobalRecordIsDirty = false;
  RenewGlobalRecord();
}

bool DBTableProxy::IsEnteredGlobal(HBAbstractKey const& value) const {
  std::lock_guard const lock(mLoadMutex);
  return mEnteredGlobals.contains(KNull) || mEnteredGlobals.contains(HBKey<10>(value));
}

std::set<HBKey<10>> DBTableProxy::GetEnteredGlobals() const {
  std::lock_guard const lock(mLoadMutex);
  return mEnteredGlobals;
}

void DBTableProxy::ForgetEnteredGlobal(HBAbstractKey const& value) {
  std::lock_guard const lock(mLoadMutex);
  mEnteredGlobals.erase(HBKey<10>(value));
  mUnstoredGlobals.erase(HBKey<10>(value));
}

bool DBTableProxy::IsStoredGlobal(HBAbstractKey const& value) const {
  std::lock_guard const lock(mLoadMutex);
  return !mUnstoredGlobals.contains(KNull) && !mUnstoredGlobals.contains(HBKey<10>(value));
}

void DBTableProxy::SetStoredGlobal(HBAbstractKey const& value) {
  std::lock_guard const lock(mLoadMutex);
  mEnteredGlobals.emplace(value);
  ++mGlobalsCount;
}

void DBTableProxy::SetGlobalRecordDirty(HBAbstractKey const& value) {
  std::lock_guard const lock(mLoadMutex);
  mEnteredGlobals.emplace(value);
  mUnstoredGlobals.emplace(value);
  mGlobalRecordIsDirty = true;
  ++mGlobalsCount;
}

namespace {

std::set<HBKey<10>> FindDifferent(DBRowValues const& own, DBRowValues const& stored) {
  std::set<HBKey<10>> different;
  auto const find = [&](DBRowValues const& these, DBRowValues const& those) {
    for (DBRowValues::Value const value : these) {
      HBKey<10> const key = value.GetKey();
      DBRowValues::Value const other = those.Find(key);
      bool const isSame = other && other.GetTree() == value.GetTree();
      if (!isSame && key < KModCount) different.insert(key);
    }
  };
  find(own, stored);
  find(stored, own);
  return different;
}

}  // namespace

void DBTableProxy::TakeGlobalsOfOthers() { TakeGlobals(mEnteredGlobals); }

// Others may have stored some since they were read here.
std::set<HBKey<10>> DBTableProxy::TakeGlobals(std::set<HBKey<10>> const& except) {
  if (DBHost* const host = mFileUser.GetHost()) host->TakeNews();
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  HBPosition own(mFileUser.GetTempFile(), KNull);
  HBPosition common(mFileUser.GetMainFile(), KNull);
  std::string nodes[2];
  if (!own.ReadTree(path, nodes[0], SIZE_MAX)) return {};
  if (!common.ReadTree(path, nodes[1], SIZE_MAX) && common.NodeExists(path)) return {};
  if (!mFileUser.IsOpen()) return {};  // either file may have shown only some
  DBRowValues here;
  DBRowValues there;
  here.LookAt(nodes[0]);
  there.LookAt(nodes[1]);
  std::set<HBKey<10>> values = FindDifferent(here, there);
  DBContainerStore::Globals const come =
      values.empty() ? DBContainerStore::Globals() : BringGlobals(mFileUser, mTable);
  std::vector<HBSerialKey<5>> changed;
  {
    std::lock_guard const lock(mLoadMutex);
    std::erase_if(values,
                  [&](HBKey<10> const& value) { return except.contains(KNull) || except.contains(value); });
    if (values.empty()) return {};
    for (HBKey<10> const& value : values) {
      HBKey<30> place(path);
      place.Append(value);
      own.CopyFrom(common, place, 0, nullptr);  // or deletes it
      changed.push_back(DBFieldSpec(value).GetFieldKey());
    }
    DBContainerStore::Globals held;
    static_cast<void>(DBContainerStore::Get().HoldGlobals(mFileUser, mFileUser.GetTempFile(), mTable, held));
    for (HBKey<10> const& value : values) mGlobalContainers[value] = held[value];
    ++mGlobalsCount;
  }
  DBRecordContext::Get().CalculateGlobals(mFileUser, mTable, changed);
  return values;
}

DBError DBTableProxy::WithCommonGlobals(std::function<DBError()> const& work) {
  std::unique_lock lock(mLoadMutex);
  bool const hasStoredSome = mEnteredGlobals != mUnstoredGlobals;
  auto containers = mGlobalContainers;
  lock.unlock();
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  HBPosition here(mFileUser.GetTempFile(), KNull);
  if (!hasStoredSome || !here.NodeExists(path)) return work();
  HBTempPosition own(mFileUser.GetTempFile());
  if (!own.CopyFrom(here, path, 0, nullptr)) return kErrorReadWrite;
  std::set<HBKey<10>> const others = TakeGlobals(mUnstoredGlobals);
  DBError const error = work();
  std::vector<HBSerialKey<5>> changed;
  lock.lock();
  for (HBKey<10> const& value : others) {
    if (mUnstoredGlobals.contains(value)) continue;  // entered meanwhile, or calculated of these
    HBKey<30> place(path);
    place.Append(value);
    here.CopyFrom(own, place, 0, nullptr);  // or deletes it
    mGlobalContainers[value] = containers[value];
    changed.push_back(DBFieldSpec(value).GetFieldKey());
  }
  if (changed.empty()) return error;
  ++mGlobalsCount;
  lock.unlock();
  bool const wasDirty = mGlobalRecordIsDirty;
  DBRecordContext::Get().CalculateGlobals(mFileUser, mTable, changed);
  mGlobalRecordIsDirty = wasDirty;  // what follows from his own alone is for nobody else
  return error;
}

namespace {

// Who stores his has taken what the others had stored until then, and stores that, too. So he keeps them from storing more in between.
class TurnToStore {
public:
  TurnToStore(DBFileUser const& fileUser, HBAbstractKey const& globals)
      : mLock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, globals), kDBLockRR) {}
  ~TurnToStore() {
    if (mIsHis) static_cast<void>(mLock.Unlock(0));
  }
  TurnToStore(TurnToStore const&) = delete;
  TurnToStore& operator=(TurnToStore const&) = delete;

  // Others take a moment each, but the lock manager refuses at once. Where there is no such lock he stores his without.
  DBError Await() {
    constexpr std::uint32_t kPause = 1;
    constexpr std::uint32_t kPauseOfGuests = 10;
    DBError const error =
        AskPatiently([this] { return mLock.Lock(0); }, mLock.IsLocal() ? kPause : kPauseOfGuests);
    mIsHis = error == 0;
    return error == kErrorLockConflict ? error : 0;
  }

private:
  DBLock mLock;
  bool mIsHis = false;
};

}  // namespace

DBError DBTableProxy::UploadGlobalRecord(bool isForCopy) {
  DBFile* const file = mFileUser.GetMainFile();
  if (!mGlobalRecordIsDirty || !file || file->IsReadOnly()) return 0;
  if (!mFileUser.MayEditRecords(mTable)) return kErrorNoRecordAccess;
  mFileUser.FollowSchema();
  FollowGlobalFields();
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  MemoryReserve const reserve;  // who heard of an error would take for lost what is stored
  KeptNotices const kept;       // who hears of them may store others, and would wait for this
  TurnToStore turn(mFileUser, path);
  if (DBError const error = turn.Await(); error != 0) return error;
  TakeGlobalsOfOthers();
  return WithCommonGlobals([&] { return StoreGlobals(isForCopy); });
}

DBError DBTableProxy::StoreGlobals(bool isForCopy) {
  DBFile* const file = mFileUser.GetMainFile();
  HBKey<15> path(mTable);
  path.Append(KGlobal);
  // What can't be read there any more has to show before the first byte of the database changes.
  HBPosition source(mFileUser.GetTempFile(), KNull);
  bool const exists = source.NodeExists(path);
  std::int64_t const size = exists ? HBPosition(mFileUser.GetTempFile(), path).SizeOfBelow() : 0;
  if (!source.IsValid(true)) return kErrorReadWrite;
  if (!exists) return 0;
  auto const noteStored = [this] {
    std::lock_guard const lock(mLoadMutex);
    mUnstoredGlobals.clear();
    mGlobalRecordIsDirty = false;
  };
  if (DBHost* const host = mFileUser.GetHost()) {
    DBError const error = host->Upload(mFileUser, path);
    if (error == 0) noteStored();
    return error;
  }
  bool const isGone = file->GetHardLinkCount() == 0;
  if (isGone && !isForCopy) return kErrorDiskFull;  // they would go with the file
  // A flush finds room for a little on another disk. Nobody could save a file from a full one else, once he has entered some.
  constexpr std::int64_t kLittle = 16 << 10;
  if (!isGone && size > kLittle) {
    auto const room = static_cast<std::uint64_t>(size);
    DBError const error = DBLockMgr::TakeRoomToFlush(*file, room, room);
    if (error != 0) return error;
  }
  {
    DBFile::SchemaChange const change(file);  // guests hear of that
    DBContainerStore::Get().CountGlobals(mFileUser, mTable);
    if (!HBPosition(file, KNull).CopyFrom(source, path, 0, nullptr)) {
      file->ForceClose(kErrorReadWrite);  // half of it must not stay
      return kErrorReadWrite;
    }
  }
  noteStored();
  return HardenChanges(*file);
}

void DBTableProxy::SetNextVisitedRow(HBSerialKey<9> const& row) {
  if (row == mNextVisitedRow) return;
  // A new record that was given up had no values to be entered again.
  if (GetMasterRecList().IsSet(mNextVisitedRow)) mLastVisitedRow = mNextVisitedRow;
  if (!(row == KUnknown) && !(row == KEnd)) mNextVisitedRow = row;
}

// --- Sets of records ---------------------------------------------------------------------------------------

void DBTableProxy::AddRowSet(std::shared_ptr<DBRowSet> const& set) {
  std::lock_guard const lock(mRowSetsMutex);
  std::erase_if(mRowSets, [](OpenSet const& known) { return known.set.expired(); });
  mRowSets.push_back({set->GetKeyPath().Hash(), set.get(), set});
}

std::shared_ptr<DBRowSet> DBTableProxy::FindRowSet(DBFileUser const& fileUser, HBAbstractKey const& key,
                                                   HBSerialKey<5> const& table) const {
  std::uint32_t const hash = key.Hash();
  std::vector<std::shared_ptr<DBRowSet>> others;  // go outside of the lock
  std::lock_guard const lock(mRowSetsMutex);
  for (OpenSet const& known : mRowSets) {
    if (known.hash != hash) continue;
    std::shared_ptr<DBRowSet> set = known.set.lock();
    if (!set) continue;
    if (set->GetKeyPath() == key && &set->GetFileUser() == &fileUser &&
        (table == KUnknown || set->GetTableKey() == table) && !set->IsPrivateRowSet())
      return set;
    others.push_back(std::move(set));
  }
  return nullptr;
}

// The caller works with the sets outside of the lock: the last reference to one may go there.
void DBTableProxy::GetRowSetPtrList(std::vector<std::shared_ptr<DBRowSet>>& sets) const {
  sets.clear();
  std::lock_guard const lock(mRowSetsMutex);
  for (OpenSet const& known : mRowSets) {
    if (std::shared_ptr<DBRowSet> set = known.set.lock()) sets.push_back(std::move(set));
  }
}

void DBTableProxy::ExtendRecordSets(HBSerialKey<9> const& row, DBRowSet const* except) {
  NoteRow(row, true);
  std::vector<std::shared_ptr<DBRowSet>> sets;
  {
    // Mostly there is none but the one that the row was made in.
    std::lock_guard const lock(mRowSetsMutex);
    for (OpenSet const& open : mRowSets) {
      if (open.place == except) continue;
      if (std::shared_ptr<DBRowSet> set = open.set.lock()) sets.push_back(std::move(set));
    }
  }
  for (auto const& set : sets) set->IncludeRow(row);
}

// Sorted sets look for its place. Whoever hears how far that is may give its deletion up, and then the others still have it.
void DBTableProxy::PruneRecordSets(HBSerialKey<9> const& row) {
  std::uint32_t const changes = GetDirtyCount();
  if (row == KAll) {
    // The list that all sessions have went empty with the records, and others have made new ones since.
    std::lock_guard const lock(mRowsMutex);
    if (HasOwnRecords()) GetOwnList().Clear();
    mOwnListIsCurrent = false;
  } else {
    NoteRow(row, false);
  }
  std::shared_ptr<DBRowSet> first;  // mostly there is no other
  std::vector<std::shared_ptr<DBRowSet>> others;
  {
    std::lock_guard const lock(mRowSetsMutex);
    for (OpenSet const& open : mRowSets) {
      std::shared_ptr<DBRowSet> set = open.set.lock();
      if (!set) continue;
      if (first) {
        others.push_back(std::move(set));
      } else {
        first = std::move(set);
      }
    }
  }
  if (first) first->PruneRow(row);
  for (auto const& set : others) {
    if (!(row == KAll) && GetDirtyCount() != changes && GetMasterRecList().IsSet(row)) return;
    set->PruneRow(row);
  }
}

void DBTableProxy::ExtendRecordSets(DBAbstractRidList& rows, DBRowSet const* except) {
  NoteRows(rows, true);
  if (mSource) TouchChangeCount();  // what was found among the others lacks them
  std::vector<std::shared_ptr<DBRowSet>> sets;
  GetRowSetPtrList(sets);
  for (auto const& set : sets) {
    if (set.get() != except) set->IncludeRows(rows);
  }
}

void DBTableProxy::PruneRecordSets(DBAbstractRidList& rows) {
  NoteRows(rows, false);
  std::vector<std::shared_ptr<DBRowSet>> sets;
  GetRowSetPtrList(sets);
  std::uint32_t const changes = GetDirtyCount();
  for (auto const& set : sets) {
    if (GetDirtyCount() != changes) rows.PruneRids(GetMasterRecList());
    set->PruneRows(rows);
  }
}

// --- Changes of others -------------------------------------------------------------------------------------

std::uint64_t DBTableProxy::GetDataVersion() const {
  return mNotifications->CountChanges() + GetChangeCount() + GetDirtyCount() +
         mValueCount.load(std::memory_order_relaxed);
}

bool DBTableProxy::HasNotifications() const { return mNotifications->HasNotifications(); }

void DBTableProxy::FollowReplacedRows() {
  if (mNotifications->HasReplaced()) ProcessNotifications();
}

namespace {

void AddTo(DBAbstractRidList& list, DBRowRanges const& rows) {
  rows.ForEachRange([&](std::uint64_t first, std::uint64_t last) {
    list.AddRange(HBSerialKey<9>(first), static_cast<std::int64_t>(last - first + 1));
  });
}

}  // namespace

// The list of all records is the same for everybody, and changed already.
void DBTableProxy::ProcessNotifications() {
  if (!HasNotifications()) return;
  mNotifications->SwapLists();
  DBNotifyLists const news = mNotifications->GetNotifyLists();  // who hears of it may ask for more
  if (news.IsEmpty()) return;
  TouchChangeCount();
  TouchDirtyCount();
  {
    std::lock_guard const lock(mRowsMutex);
    mOwnListIsCurrent = false;
  }
  std::vector<std::shared_ptr<DBRowSet>> sets;
  GetRowSetPtrList(sets);
  if (news.truncated) {
    for (auto const& set : sets) set->PruneRow(KAll);
    NotifyDataChange(kRecordsDeleted, nullptr, nullptr);
  }
  news.replaced.ForEachRange([&](std::uint64_t first, std::uint64_t last) {
    for (auto const& set : sets) set->LeaveRows(first, last);
  });
  DBRidList& all = GetMasterRecList();
  // Full ranges tell of more rows than there are: between old records and new ones lie the numbers of all that have gone since, which
  // may be billions.
  auto const tellSets = [&](DBRowRanges const& rows, auto&& tell) {
    if (sets.empty()) return;
    auto const visit = [&](HBSerialKey<9> const& row) {
      for (auto const& set : sets) tell(*set, row);
    };
    if (!rows.IsFull()) return rows.ForEachRow(visit);
    DBTempRidList existing(mFileUser);
    AddTo(existing, rows);
    existing.AndRids(all);
    DBRidListIter each(existing);
    for (HBSerialKey<9> row; each.NextRid(row);) visit(row);
  };
  tellSets(news.created, [&](DBRowSet& set, HBSerialKey<9> const& row) {
    if (all.IsSet(row)) set.IncludeRow(row);
  });
  NotifyDataChange(kRecordsCreated, news.created);
  if (news.allChanged) {
    FlushSummaries(nullptr, nullptr);
    NotifyDataChange(kAnyRecordChanged, nullptr, nullptr);
  }
  for (DBRowRanges const* const rows : {&news.created, &news.changed, &news.deleted, &news.others})
    tellSets(*rows, [](DBRowSet& set, HBSerialKey<9> const& row) { set.FlushSummary(&row, nullptr); });
  NotifyDataChange(kRecordsChanged, news.changed);
  if (!news.deleted.IsEmpty()) {
    DBTempRidList gone(mFileUser);
    AddTo(gone, news.deleted);
    gone.PruneRids(all);
    GetRowSetPtrList(sets);  // with those that were made when others were told of
    for (auto const& set : sets) {
      if (!gone.IsClear()) set->PruneRows(gone);
    }
  }
  if (news.deleted.IsFull()) {
    NotifyDataChange(kRecordsTouched, nullptr, nullptr);  // nobody knows any more which ones went
  } else {
    NotifyDataChange(kRecordsDeleted, news.deleted);
  }
  NotifyDataChange(kRecordsTouched, news.others);
}

// No commit of the file tells of them.
void DBTableProxy::NoteForeignChange(std::uint32_t kind) noexcept {
  constexpr std::uint32_t kRecords = 0x700;
  if (mSource && kind & kRecords) TouchChangeCount();
}

void DBTableProxy::NotifyDataChange(std::uint32_t kind, HBSerialKey<9> const* row, DBFieldSpec const* field) {
  NoteForeignChange(kind);
  KeptNotices::TellOfData(*this, kind, row, field);
}

void DBTableProxy::NotifyDataChange(std::uint32_t kind, DBRowRanges const& rows) {
  if (rows.IsEmpty()) return;
  NoteForeignChange(kind);
  DBTempRidList list(mFileUser);
  AddTo(list, rows);
  if (rows.IsFull()) list.AndRids(GetMasterRecList());
  DBRidListIter iterator(list);
  TellApplication([&] { mFileUser.OnDataChange(kind, *this, list, iterator, nullptr); });
}

void DBTableProxy::FlushSummaries(HBSerialKey<9> const* row, HBSerialKey<5> const* field) {
  std::vector<std::shared_ptr<DBRowSet>> sets;
  GetRowSetPtrList(sets);
  for (auto const& set : sets) set->FlushSummary(row, field);
}

namespace {

// Which kinds of entries it has stands in their counts: without them nobody would write to it again.
void EmptyIndex(HBPosition& indexes, HBAbstractKey const& name) {
  constexpr int kFirstCount = 0x10;
  constexpr int kLastCount = 0x1F;
  std::vector<HBKey<2>> counts;
  HBPosition index;
  HBKey<255> key;
  for (bool more = index.GetAnchor(indexes, name); more && index.GetNext(key) != HBPosition::kNoNode;) {
    if (key.Length() == 2 && key[2] >= kFirstCount && key[2] <= kLastCount) counts.emplace_back(key);
  }
  indexes.PutNode(name);
  if (counts.empty() || !index.GetAnchor(indexes, name)) return;
  std::uint64_t const none[2] = {};
  for (HBKey<2> const& count : counts) {
    index.Put(count, none, sizeof none);
    index.PutNode(HBKey<2>(count[2] - kFirstCount));  // else whoever opens it takes it for missing
  }
}

}  // namespace

void DBTableProxy::DeleteAllRows() {
  if (IsForeignTable()) return;
  HBFile* const file = IsTempTableKey(mTable)   ? mFileUser.GetTempFile()
                       : IsBaseTableKey(mTable) ? mFileUser.GetMainFile()
                                                : nullptr;
  HBPosition table;
  if (!file || mTable == KUnknown || !table.GetAnchor(file, mTable)) return;
  if (!IsTempTableKey(mTable) &&
      (mFileUser.IsRemote() || !mFileUser.HasFile() || !mFileUser.HasGlobalAccess()))
    return;
  bool const isTemporary = IsTempTableKey(mTable);
  // A deleted table takes its list along, and who deletes it has the file already.
  bool const keepsList = !isTemporary && mFileUser.GetTableCatalog().TableExists(mTable);
  DBRidList* const list = keepsList ? &mFileUser.GetMainFile()->GetMasterRecList(mTable) : nullptr;
  if (list) list->Grab();
  {
    // The file has the records with their list and the counts of their pictures, or nothing of these.
    HBWholeChange const change(isTemporary ? nullptr : file);
    if (!isTemporary) GetFacts().GetReaders()->ForEach([](DBFormerRows& reader) { reader.Lose(); });
    HBPosition indexes;
    HBKey<255> index;
    std::vector<HBKey<30>> names;
    for (bool more = indexes.GetAnchor(table, KIndex); more && indexes.GetNext(index) != HBPosition::kNoNode;)
      names.emplace_back(index);
    for (HBKey<30> const& name : names) EmptyIndex(indexes, name);
    table.Delete(KItems);
    if (isTemporary) table.Delete(KLibrary);
    if (isTemporary) mOwnContainers.clear();
    if (list) {
      list->Clear();
      list->Flush(false);
    }
    if (!isTemporary) mFileUser.GetMainFile()->TouchRecordStamp();
    // After a kill in between nobody would know that no record has them. Some may still be in somebody's hands, and their keys
    // must not come again meanwhile.
    if (IsBaseTableKey(mTable)) DBContainerStore::Get().ReleaseAll(mFileUser, mTable);
    // Before others commit: what they make from now on is told behind it.
    if (DBTableChanges* const changes = FindChanges(mFileUser, mTable)) {
      DBNotifyLists all;
      all.truncated = true;
      changes->Add(mFileUser.GetSessionID(), all);
      changes->CountCommit();
    }
  }
  if (list) list->Release();
  PruneRecordSets(KAll);
  FlushSummaries(nullptr, nullptr);
  TouchChangeCount();
  if (isTemporary || keepsList) return;
  // Whoever still has its fields may keep them, but each edit of the schema would tell them of it, and so take longer with every table
  // that was ever deleted. Who reads something here for the first time may be waiting for the file, and goes on using them.
  std::unique_lock const lock(mLoadMutex, std::try_to_lock);
  if (lock && mMadeFields.exchange(nullptr, std::memory_order_relaxed)) mFileUser.RemoveCatalog(*mFields);
}

void DBTableProxy::ClearCachedData() {
  mPrepared.reset();
  if (mFields) mFields->ClearCachedData();
}

}  // namespace Velmar
