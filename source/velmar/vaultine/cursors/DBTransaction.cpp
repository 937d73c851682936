#include "DBTransaction.h"

#include <algorithm>
#include <map>
#include <optional>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/cursors/DBCursorValues.h"
#include "vaultine/cursors/DBDependencyList.h"
#include "vaultine/cursors/DBRowValues.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

namespace {

enum : int { kFileClosed = 100, kNoRecord = 101 };
constexpr std::uint32_t kMostWait =
    10;  // seconds for locks that a commit needs: two commits may wait for each other
constexpr std::uint32_t kWritten[] = {0, 0x0101, 0x0201, 0x0401};  // what others are told, by state

HBKey<30> RowKey(HBAbstractKey const& table, std::uint64_t row) {
  HBKey<30> path;
  path.Concat(table, KItems, HBSerialKey<9>(row));
  return path;
}

// Sets the counter of a table back, if it still stands where a block of ids ended. In one step: another
// session may be taking ids at this moment.
class CounterReturner : public HBTransformer {
public:
  CounterReturner(std::uint64_t next, std::uint64_t end) noexcept
      : HBTransformer(nullptr, 0), mValue(mCounter.GetKeyString(), 0, 11), mNext(next), mEnd(end) {}
  BlobProxy& Blob() override { return mValue; }
  bool operator()(bool exists) override {
    if (!exists || mCounter.GetSerialKeyValue() != mEnd - 1) return false;
    mCounter.SetSerialKeyValue(mNext - 1);
    mValue.SetSize(mCounter.Length());
    return true;
  }

private:
  HBKey<10> mCounter{KNull};
  PStringProxy mValue;
  std::uint64_t const mNext;
  std::uint64_t const mEnd;
};

// Of values that need more than one node.
void DeleteCopies(DBFileUser& fileUser, HBKey<30> const& path, DBRowValues const& values) {
  auto const& all = values.GetAll();
  if (std::any_of(all.begin(), all.end(),
                  [](auto const& value) { return value.kind == DBRowValues::kInFile; })) {
    HBPosition(fileUser.GetTempFile(), KNull).Delete(path);
  }
}

}  // namespace

struct DBTransaction::Table : DBHeldRows {
  Table(DBTableProxy* proxy, std::pmr::memory_resource* memory) : DBHeldRows(memory), proxy(proxy) {
    proxy->AddHeldRows(*this);
  }
  ~Table() { proxy->RemoveHeldRows(*this); }
  DBTableProxy* proxy;
  // Its indexes, and the lock on them during a commit.
  std::unique_ptr<DBRecordFollower> follower;
  std::optional<DBLock> indexLock;

  // Tells the follower of all its records: before and after the commit.
  template <class Tell>
  DBError ForEachChange(Tell&& tell) const {
    DBFileUser& fileUser = proxy->GetFileUser();
    DBRecordCursor stored(fileUser, proxy->GetTableKey());
    DBRecordCursor changed(stored);
    stored.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors | DBCursor::kInFile);
    changed.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
    DBCursorValues const before(stored);
    DBCursorValues const after(changed);
    std::vector<HBKey<10>> keys;
    for (auto const& [row, held] : rows) {
      HBSerialKey<9> const key(row);
      stored.Set(key);
      changed.Set(key);
      keys.clear();
      if (held.state == kModified) {
        for (DBRowValues::Value const& value : held.values.GetAll()) keys.push_back(value.key);
        if (keys.empty()) continue;
      }
      DBRecordChange const change{key, held.state == kNew ? nullptr : &before,
                                  held.state == kDeleted ? nullptr : &after, keys};
      if (DBError const error = tell(*follower, change); error != 0) return error;
    }
    return 0;
  }
};

struct DBTransaction::File {
  std::shared_ptr<DBFileUser> fileUser;
  std::map<HBSerialKey<5>, Table> tables;
};

DBTransaction::DBTransaction() : mId(DBLockMgr::NextTransactionId()) {}
DBTransaction::~DBTransaction() {
  Abort();
  ReturnRowIds();
}

// --- Held records ------------------------------------------------------------------------------------------

DBTransaction::HeldRow* DBTransaction::Find(DBRecordCursor const& cursor) const {
  if (mRowCount == 0) return nullptr;
  DBTableProxy* const proxy = &cursor.GetTableProxy();
  std::uint64_t const key = cursor.GetRowKey().GetValue();
  if (proxy == mLastProxy && key == mLastRow) return mLastHeld;
  mLastProxy = proxy;
  mLastRow = key;
  mLastHeld = nullptr;
  for (auto const& file : mFiles) {
    auto const table = file->tables.find(proxy->GetTableKey());
    if (table == file->tables.end() || table->second.proxy != proxy) continue;
    // Mostly records come in their order.
    if (table->second.rows.empty() || key > table->second.rows.rbegin()->first) return nullptr;
    auto const row = table->second.rows.find(key);
    return mLastHeld = row != table->second.rows.end() ? &row->second : nullptr;
  }
  return nullptr;
}

DBTransaction::RowState DBTransaction::GetRowState(DBRecordCursor const& cursor) const {
  HeldRow const* const row = Find(cursor);
  return row ? static_cast<RowState>(row->state) : kNotHeld;
}

bool DBTransaction::IsHeld(DBFileUser const& fileUser, HBSerialKey<5> const& table) const {
  return std::any_of(mFiles.begin(), mFiles.end(), [&](auto const& file) {
    auto const found = file->tables.find(table);
    return found != file->tables.end() && &found->second.proxy->GetFileUser() == &fileUser &&
           !found->second.rows.empty();
  });
}

std::vector<DBFieldSpec> DBTransaction::GetModifiedFields(DBRecordCursor const& cursor) const {
  std::vector<DBFieldSpec> fields;
  HeldRow const* const row = Find(cursor);
  if (!row || row->state == kDeleted) return fields;
  for (DBRowValues::Value const& value : row->values.GetAll()) {
    DBFieldSpec spec;
    spec.Set(value.key);
    spec.SetTableKey(cursor.GetTableAliasKey());
    fields.push_back(spec);
  }
  return fields;
}

void DBTransaction::CountChange(Table& table, std::uint8_t state, int step) {
  if (state == kNew) table.made += static_cast<std::uint64_t>(step);
  if (state == kDeleted) table.deleted += static_cast<std::uint64_t>(step);
}

void DBTransaction::AddRow(DBRecordCursor const& cursor, RowState state) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  if (mRowCount == 0) {
    mSessionId = fileUser.GetSessionID();
    fileUser.GetSession().GetTransactionList().AtomicAddItem(this);
  }
  auto file = std::find_if(mFiles.begin(), mFiles.end(),
                           [&](auto const& known) { return known->fileUser.get() == &fileUser; });
  if (file == mFiles.end()) {
    mFiles.push_back(std::make_unique<File>());
    file = mFiles.end() - 1;
    (*file)->fileUser = fileUser.shared_from_this();
  }
  Table& table = (*file)->tables.try_emplace(proxy.GetTableKey(), &proxy, &mMemory).first->second;
  std::size_t const before = table.rows.size();
  auto const row = table.rows.try_emplace(table.rows.end(), cursor.GetRowKey().GetValue(), &mMemory);
  bool const isNew = table.rows.size() != before;
  mRowCount += isNew;
  HeldRow& held = row->second;
  mLastProxy = &proxy;
  mLastRow = row->first;
  mLastHeld = &held;
  CountChange(table, held.state, -1);
  held.state = state;
  CountChange(table, state, 1);
  held.values.isWhole = state == kNew;
  if (state == kDeleted) held.values.Clear();
  proxy.TouchDirtyCount();
}

DBError DBTransaction::RemoveRow(DBRecordCursor const& cursor) {
  std::uint64_t const key = cursor.GetRowKey().GetValue();
  for (auto const& file : mFiles) {
    auto const table = file->tables.find(cursor.GetTableProxy().GetTableKey());
    if (table == file->tables.end() || table->second.proxy != &cursor.GetTableProxy()) continue;
    auto const row = table->second.rows.find(key);
    if (row == table->second.rows.end()) break;
    Revert(*file, table->second, key, row->second);
    table->second.rows.erase(row);
    if (--mRowCount == 0) Reset();
    return 0;
  }
  return kNoRecord;
}

// Its copy goes, the sets have it again or no longer, and others may change it.
void DBTransaction::Revert(File& file, Table& table, std::uint64_t row, HeldRow& held) {
  mLastProxy = nullptr;
  DBTableProxy& proxy = *table.proxy;
  DBFileUser& fileUser = *file.fileUser;
  HBKey<30> const path = RowKey(proxy.GetTableKey(), row);
  bool const isTemporary = IsTempTableKey(proxy.GetTableKey());
  if (!isTemporary) DeleteCopies(fileUser, path, held.values);
  std::uint8_t const state = held.state;
  CountChange(table, state, -1);
  held.state = kNotHeld;
  if (state == kNew) proxy.PruneRecordSets(HBSerialKey<9>(row));
  if (state == kDeleted) proxy.ExtendRecordSets(HBSerialKey<9>(row));
  proxy.TouchDirtyCount();
  if (isTemporary || state == kNew) return;
  proxy.GetRowLocks().Unlock(row, mId);
}

void DBTransaction::Abort() {
  if (mRowCount == 0) return;
  mAbortedRows = mRowCount;
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      for (auto& [row, held] : table.rows) Revert(*file, table, row, held);
    }
  }
  Reset();
}

void DBTransaction::Reset() {
  mLastProxy = nullptr;
  for (DBTableProxy* const proxy : mTablesWithNewRows) {
    HBKey<15> records;
    records.Concat(proxy->GetTableKey(), KItems);
    DBFileUser& fileUser = proxy->GetFileUser();
    static_cast<void>(DBLockMgr::Get().Unlock(DBLockUser(fileUser, mId), DBLock::MakePath(fileUser, records),
                                              kDBLockIW, 0, DBMesgAddr::sNoAddress));
  }
  mTablesWithNewRows.clear();
  ReturnRowIds();
  if (DBSession* const session = DBSession::GetSessionFromID(mSessionId))
    session->GetTransactionList().AtomicRemoveItem(this);
  mSessionId = 0;
  mRowCount = 0;
  mFiles.clear();
  mMemory.release();
  mId = DBLockMgr::NextTransactionId();
}

// --- Ids of new records ------------------------------------------------------------------------------------

DBError DBTransaction::CheckFreeSpace(DBFile& file) {
  constexpr std::uint32_t kRecordsAtOnce = 64;
  std::uint64_t const least = DBSession::GetMinDiskSpaceForWrites();
  if (mFreeSpace >= least && ++mSpaceChecks % kRecordsAtOnce != 0) return 0;
  mFreeSpace = file.GetFreeSpaceOnVol();
  if (mFreeSpace >= least) return 0;
  DBLockMgr::SendLowDiskEvent(file, mFreeSpace);
  return 809;
}

DBError DBTransaction::LockForNewRows(DBTableProxy& proxy) {
  if (std::find(mTablesWithNewRows.begin(), mTablesWithNewRows.end(), &proxy) != mTablesWithNewRows.end() ||
      IsTempTableKey(proxy.GetTableKey()))
    return 0;
  DBFileUser& fileUser = proxy.GetFileUser();
  HBKey<15> records;
  records.Concat(proxy.GetTableKey(), KItems);
  DBError const error = DBLockMgr::Get().Lock(kDBLockIW, DBLockUser(fileUser, mId),
                                              DBLock::MakePath(fileUser, records), 0xFFFFFFFF, nullptr);
  if (error == 0) mTablesWithNewRows.push_back(&proxy);
  return error == 8003 ? DBLockError::WithCode(error, 302) : error;
}

DBTransaction::RowIds& DBTransaction::FindRowIds(DBTableProxy& proxy) {
  for (RowIds& ids : mRowIds) {
    if (ids.proxy == &proxy && !ids.fileUser.expired()) return ids;
  }
  mRowIds.push_back({proxy.GetFileUser().weak_from_this(), &proxy, 0, 0, 0});
  return mRowIds.back();
}

bool DBTransaction::TakeRowId(DBTableProxy& proxy, HBSerialKey<9>& row) {
  RowIds& ids = FindRowIds(proxy);
  if (ids.next == ids.end) return false;
  row = HBSerialKey<9>(ids.next++);
  return true;
}

std::uint32_t DBTransaction::GetBlockSize(DBTableProxy& proxy) {
  constexpr std::uint32_t kMost = 64;
  RowIds& ids = FindRowIds(proxy);
  return ids.blockSize = std::clamp<std::uint32_t>(ids.blockSize * 2, 1, kMost);
}

void DBTransaction::KeepRowIds(DBTableProxy& proxy, std::uint64_t first, std::uint32_t count) {
  RowIds& ids = FindRowIds(proxy);
  ids.next = first;
  ids.end = first + count;
}

// Unless somebody has taken others since.
void DBTransaction::ReturnRowIds() {
  for (RowIds& ids : mRowIds) {
    std::shared_ptr<DBFileUser> const fileUser = ids.fileUser.lock();
    if (!fileUser || ids.next == ids.end || !fileUser->IsOpen() || IsTempTableKey(ids.proxy->GetTableKey()))
      continue;
    HBKey<15> records;
    records.Concat(ids.proxy->GetTableKey(), KItems);
    DBLock turn(DBLockUser(*fileUser, mId), DBLock::MakePath(*fileUser, records), kDBLockIX);
    if (turn.Lock(kMostWait) != 0) continue;
    HBPosition node(fileUser->GetMainFile(), ids.proxy->GetTableKey());
    CounterReturner returner(ids.next, ids.end);
    node.Transform(KSerNum, returner);
    static_cast<void>(turn.Unlock(0));
    ids.next = ids.end;
  }
  std::erase_if(mRowIds, [](RowIds const& ids) { return ids.fileUser.expired(); });
}

// --- Commit ------------------------------------------------------------------------------------------------

// Everything that can fail comes first: the checks, and the locks of all files. Then each file gets its
// changes in one piece, so that what reaches the disk has all of them or none.
DBError DBTransaction::Commit(InteractiveErrorHandler* handler, bool validateAll, bool dropFailed) {
  mAbortedRows = 0;
  if (mRowCount == 0) return 0;
  DBError error;
  Calculate();
  for (std::size_t i = 0; i < mFiles.size() && error == 0; ++i) {
    error = mFiles[i]->fileUser->IsOpen() ? Validate(*mFiles[i], handler, validateAll, dropFailed)
                                          : DBError(kFileClosed);
  }
  if (error != 0 || mRowCount == 0) {
    if (error != 0 && dropFailed) Abort();
    return error;
  }
  for (auto const& file : mFiles) Finish(*file);
  Calculate();

  std::vector<std::pair<Table*, HBSerialKey<9>>> upgraded;
  std::size_t locked = 0;
  while (locked < mFiles.size() && error == 0) error = LockForCommit(*mFiles[locked++], upgraded);
  for (auto file = mFiles.begin(); file != mFiles.end() && error == 0; ++file) error = LockIndexes(**file);
  if (error == 0) {
    for (auto const& file : mFiles) {
      if (DBError const failure = Store(*file); error == 0) error = failure;
    }
  } else {
    for (auto const& [table, row] : upgraded) {
      DBFileUser& fileUser = table->proxy->GetFileUser();
      static_cast<void>(DBLockMgr::Get().Upgrade(
          kDBLockX, kDBLockW, DBLockUser(fileUser, mId),
          DBLock::MakePath(fileUser, RowKey(table->proxy->GetTableKey(), row.GetValue())), 0));
    }
    for (auto const& file : mFiles) UnlockIndexes(*file);
    if (dropFailed) Abort();
    return error;
  }
  for (auto const& file : mFiles) UnlockIndexes(*file);
  for (auto const& file : mFiles) Release(*file);
  Reset();
  return error;
}

void DBTransaction::Calculate() {
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      std::optional<DBRecordCursor> cursor;
      for (auto& [row, held] : table.rows) {
        if (held.values.stale.empty()) continue;
        if (!cursor) cursor.emplace(*file->fileUser, key);
        cursor->SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
        cursor->Set(HBSerialKey<9>(row));
        cursor->Calculate();
      }
    }
  }
}

DBError DBTransaction::Validate(File& file, InteractiveErrorHandler* handler, bool validateAll,
                                bool dropFailed) {
  for (auto& [key, table] : file.tables) {
    DBFieldCatalog& fields = table.proxy->GetFieldCatalog();
    if (!fields.Test(validateAll ? DBFieldCatalog::kHasRequiredList : DBFieldCatalog::kHasRequiredBeginList))
      continue;
    HBKey<10> list(KRequired);
    if (!validateAll) list.Append(KBegin);
    std::vector<HBSerialKey<5>> required;
    HBPosition position;
    HBKey<255> name;
    for (bool more = fields.GetDependencyListPos(position, list);
         more && position.GetNext(name) != HBPosition::kNoNode;) {
      if (!(name == KBegin)) required.emplace_back(name);
    }
    DBRecordCursor cursor(table.proxy->GetFileUser(), key);
    cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
    for (auto row = table.rows.begin(); row != table.rows.end();) {
      auto const current = row++;
      if (current->second.state == kDeleted) continue;
      cursor.Set(HBSerialKey<9>(current->first));
      DBError const error =
          cursor.ValidateRow(GetModifiedFields(cursor), current->second.state == kNew, required, handler);
      if (error == 0) continue;
      if (!dropFailed) return error;
      Revert(file, table, current->first, current->second);
      table.rows.erase(current);
      --mRowCount;
      ++mAbortedRows;
    }
  }
  if (mRowCount == 0) Reset();
  return 0;
}

// What is entered when a record is changed.
void DBTransaction::Finish(File& file) {
  for (auto& [key, table] : file.tables) {
    if (!table.proxy->GetFieldCatalog().Test(DBFieldCatalog::kHasModificationList)) continue;
    DBRecordCursor cursor(*file.fileUser, key);
    cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
    for (auto& [row, held] : table.rows) {
      if (held.state == kDeleted || held.isFinished || (held.state == kModified && held.values.IsEmpty()))
        continue;
      held.isFinished = true;
      cursor.Set(HBSerialKey<9>(row));
      static_cast<void>(cursor.GetDependencies().Eval(*this, KModification, DBDependencyList::kOnModify, 1));
    }
  }
}

DBError DBTransaction::LockForCommit(File& file, std::vector<std::pair<Table*, HBSerialKey<9>>>& upgraded) {
  DBFileUser& fileUser = *file.fileUser;
  if (!fileUser.IsOpen()) return kFileClosed;
  DBLockUser const user(fileUser, mId);
  for (auto& [key, table] : file.tables) {
    if (IsTempTableKey(key)) continue;
    for (auto const& [row, held] : table.rows) {
      if (held.state == kNew) continue;  // nobody else knows it
      if (true) break;  // W keeps all other writers away, and readers wait for the file's lock
      DBError const error = DBLockMgr::Get().Upgrade(kDBLockW, kDBLockX, user,
                                                     DBLock::MakePath(fileUser, RowKey(key, row)), kMostWait);
      if (error != 0) return error;
      upgraded.emplace_back(&table, HBSerialKey<9>(row));
    }
  }
  return 0;
}

// Whoever builds an index has all of them, and then no commit may pass. With that lock nothing stands in the
// way of the changes but values that must be unique.
DBError DBTransaction::LockIndexes(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  for (auto& [key, table] : file.tables) {
    if (IsTempTableKey(key)) continue;
    bool const sharesFiles = HBEngine::sEngine->MultithreadedAccess();
    HBKey<15> path;
    path.Concat(key, KIndex);
    if (sharesFiles) path.Append(KEnd);
    table.indexLock.emplace(DBLockUser(fileUser, mId), DBLock::MakePath(fileUser, path),
                            sharesFiles ? kDBLockR : kDBLockX);
    if (DBError const error = table.indexLock->Lock(kMostWait); error != 0) {
      table.indexLock.reset();
      return error;
    }
    // Only now: an index may have been built until here.
    table.follower = DBRecordFollower::Make(fileUser, key, mId);
    if (!table.follower) continue;
    DBError const error = table.ForEachChange(
        [](DBRecordFollower& follower, DBRecordChange const& change) { return follower.Check(change); });
    if (error != 0) return error;
  }
  return 0;
}

void DBTransaction::UnlockIndexes(File& file) {
  for (auto& [key, table] : file.tables) {
    table.follower.reset();
    if (table.indexLock) static_cast<void>(table.indexLock->Unlock(0));
    table.indexLock.reset();
  }
}

namespace {

// Puts the values of a record in place. A record without values has a node all the same.
bool StoreRow(HBRowWriter& writer, std::vector<HBPosition::KeyValue>& plain, HBPosition& record,
              HBPosition const& rows, HBSerialKey<9> const& row, bool isNew, DBRowValues const& values,
              HBPosition const& copies, HBAbstractKey const& table) {
  plain.clear();
  for (DBRowValues::Value const& value : values.GetAll()) {
    if (value.kind == DBRowValues::kBytes) plain.push_back({&value.key, values.GetBytes(value)});
  }
  bool const isPlain = plain.size() == values.GetAll().size();
  if (isPlain && (isNew ? writer.Put(row, plain) : writer.Patch(row, plain, KModCount))) return true;
  writer.Pause();
  HBKey<30> const path = RowKey(table, row.GetValue());
  if (isNew) {
    record.PutAnchor(rows, row, plain);
  } else {
    record.SetAnchor(rows, row);
    HBSerialKey<9> changes(0);
    record.Get(KModCount, changes, 10);
    changes.IncrementSerialKey(1);
    plain.push_back(
        {&KModCount, {reinterpret_cast<char const*>(changes.GetKeyString() + 1), changes.Length()}});
    record.Put(plain);
  }
  bool stored = true;
  for (DBRowValues::Value const& value : values.GetAll()) {
    if (value.kind == DBRowValues::kDeleted) record.Delete(value.key);
    if (value.kind != DBRowValues::kInFile) continue;
    HBKey<255> source;
    source.Concat(path, value.key);
    stored = record.CopyFrom(copies, source, value.key, 0, nullptr) && stored;
  }
  return stored;
}

}  // namespace

DBError DBTransaction::Store(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  DBFile& main = *fileUser.GetMainFile();
  HBPosition const copies(fileUser.GetTempFile(), KNull);
  DBError error;
  // A full cache in the midst of it would write the first half alone, and a kill would then leave just that.
  main.MakeRoomInCache(2 * static_cast<std::size_t>(mRowCount));
  std::vector<DBRidList const*> lists;
  for (auto const& [key, table] : file.tables) {
    if (!IsTempTableKey(key)) lists.push_back(&main.GetMasterRecList(key));
  }
  std::sort(lists.begin(), lists.end(), std::less<>());
  for (DBRidList const* const list : lists) list->Grab();
  main.WriterGrab();
  for (auto& [key, table] : file.tables) {
    if (!table.follower) continue;
    static_cast<void>(table.ForEachChange([](DBRecordFollower& follower, DBRecordChange const& change) {
      follower.Follow(change);
      return DBError();
    }));
  }
  for (auto& [key, table] : file.tables) {
    bool const isTemporary = IsTempTableKey(key);
    HBFile* const where = isTemporary ? fileUser.GetTempFile() : &main;
    DBRidList* const list = isTemporary ? nullptr : &main.GetMasterRecList(key);
    HBKey<15> records;
    records.Concat(key, KItems);
    HBPosition rows(where, records);
    HBPosition record;
    HBRowWriter writer(rows);
    std::vector<HBPosition::KeyValue> plain;
    std::vector<HBSerialKey<9>> deleted;
    std::uint64_t firstNew = 0;
    std::int64_t newCount = 0;
    auto const addNew = [&] {
      if (newCount > 0 && list) list->AddRange(HBSerialKey<9>(firstNew), newCount);
      newCount = 0;
    };
    for (auto const& [row, held] : table.rows) {
      HBSerialKey<9> const rowKey(row);
      if (held.state == kDeleted) {
        deleted.push_back(rowKey);
        if (list) list->Remove(rowKey);
        continue;
      }
      if (held.state == kModified && held.values.IsEmpty()) continue;
      if (!StoreRow(writer, plain, record, rows, rowKey, held.state == kNew, held.values, copies, key) &&
          error == 0)
        error = kErrorReadWrite;
      if (held.state != kNew) continue;
      if (newCount > 0 && row != firstNew + static_cast<std::uint64_t>(newCount)) addNew();
      if (newCount++ == 0) firstNew = row;
    }
    for (std::span<HBSerialKey<9> const> left(deleted); !left.empty();) {
      std::size_t const gone = writer.Delete(left);
      if (gone == 0) {
        writer.Pause();
        rows.Delete(left.front());
      }
      left = left.subspan(std::max<std::size_t>(gone, 1));
    }
    addNew();
    if (list) list->Flush(false);
  }
  main.TouchRecordStamp();
  main.WriterRelease();
  for (DBRidList const* const list : lists) list->Release();
  return error;
}

void DBTransaction::Release(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  for (auto& [key, table] : file.tables) {
    bool const isTemporary = IsTempTableKey(key);
    DBTableChanges* const others = isTemporary ? nullptr : &fileUser.GetMainFile()->GetTableChanges(key);
    bool const hasOthers = others && others->HasOthers();
    DBNotifyLists changes;
    for (auto const& [row, held] : table.rows) {
      if (held.values.hasFiles) DeleteCopies(fileUser, RowKey(key, row), held.values);
      bool const isWritten = held.state != kModified || !held.values.IsEmpty();
      if (hasOthers && isWritten) changes.Add(row, row, kWritten[held.state]);
    }
    if (!changes.IsEmpty()) others->Add(fileUser.GetSessionID(), changes);
    if (!isTemporary) table.proxy->GetRowLocks().Unlock(table.rows, mId);
    table.proxy->TouchChangeCount();
    table.proxy->TouchDirtyCount();
  }
}

}  // namespace Velmar
