#include "DBTransaction.h"

#include <algorithm>
#include <map>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "vaultine/cursors/DBDependencyList.h"
#include "vaultine/cursors/DBRowValues.h"
#include "vaultine/locks/DBLockMgr.h"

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

// Of values that need more than one node.
void DeleteCopies(DBFileUser& fileUser, HBKey<30> const& path, DBRowValues const& values) {
  auto const& all = values.GetAll();
  if (std::any_of(all.begin(), all.end(),
                  [](auto const& value) { return value.kind == DBRowValues::kInFile; })) {
    HBPosition(fileUser.GetTempFile(), KNull).Delete(path);
  }
}

}  // namespace

struct DBTransaction::HeldRow {
  RowState state = kNotHeld;
  bool isFinished = false;  // it has what is entered at the commit
  DBRowValues values;
};

struct DBTransaction::Table {
  DBTableProxy* proxy;
  std::map<std::uint64_t, HeldRow> rows;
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
    auto const row = table->second.rows.find(key);
    return mLastHeld = row != table->second.rows.end() ? &row->second : nullptr;
  }
  return nullptr;
}

DBTransaction::RowState DBTransaction::GetRowState(DBRecordCursor const& cursor) const {
  HeldRow const* const row = Find(cursor);
  return row ? row->state : kNotHeld;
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
  Table& table = (*file)->tables.try_emplace(proxy.GetTableKey(), Table{&proxy, {}}).first->second;
  auto const [row, isNew] = table.rows.try_emplace(cursor.GetRowKey().GetValue());
  mRowCount += isNew;
  HeldRow& held = row->second;
  mLastProxy = &proxy;
  mLastRow = row->first;
  mLastHeld = &held;
  held.state = state;
  held.values.isWhole = state == kNew;
  if (state == kDeleted) held.values.Clear();
  if (isNew) proxy.SetWorkingValues(cursor.GetRowKey(), &held.values);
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
  proxy.SetWorkingValues(HBSerialKey<9>(row), nullptr);
  if (held.state == kNew) proxy.PruneRecordSets(HBSerialKey<9>(row));
  if (held.state == kDeleted) proxy.ExtendRecordSets(HBSerialKey<9>(row));
  proxy.TouchDirtyCount();
  if (isTemporary) return;
  static_cast<void>(DBLockMgr::Get().Unlock(DBLockUser(fileUser, mId), DBLock::MakePath(fileUser, path),
                                            kDBLockAny, 0, DBMesgAddr::sNoAddress));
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
  ReturnRowIds();
  if (DBSession* const session = DBSession::GetSessionFromID(mSessionId))
    session->GetTransactionList().AtomicRemoveItem(this);
  mSessionId = 0;
  mRowCount = 0;
  mFiles.clear();
  mId = DBLockMgr::NextTransactionId();
}

// --- Ids of new records ------------------------------------------------------------------------------------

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
    HBSerialKey<9> last;
    node.Get(KSerNum, last, 9);
    if (last.GetValue() == ids.end - 1) node.Put(KSerNum, HBSerialKey<9>(ids.next - 1));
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
  for (std::size_t i = 0; i < mFiles.size() && error == 0; ++i) {
    error = mFiles[i]->fileUser->IsOpen() ? Validate(*mFiles[i], handler, validateAll, dropFailed)
                                          : DBError(kFileClosed);
  }
  if (error != 0 || mRowCount == 0) {
    if (error != 0 && dropFailed) Abort();
    return error;
  }
  for (auto const& file : mFiles) Finish(*file);

  std::vector<std::pair<Table*, HBSerialKey<9>>> upgraded;
  std::size_t locked = 0;
  while (locked < mFiles.size() && error == 0) error = LockForCommit(*mFiles[locked++], upgraded);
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
    if (dropFailed) Abort();
    return error;
  }
  for (auto const& file : mFiles) Release(*file);
  Reset();
  return error;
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
      DBError const error = DBLockMgr::Get().Upgrade(kDBLockW, kDBLockX, user,
                                                     DBLock::MakePath(fileUser, RowKey(key, row)), kMostWait);
      if (error != 0) return error;
      upgraded.emplace_back(&table, HBSerialKey<9>(row));
    }
  }
  return 0;
}

namespace {

// Puts the values of a record in place. A record without values has a node all the same.
bool StoreRow(HBPosition& record, HBPosition const& rows, HBSerialKey<9> const& row, bool isNew,
              DBRowValues const& values, HBPosition const& copies, HBKey<30> const& path) {
  std::vector<HBPosition::KeyValue> plain;
  plain.reserve(values.GetAll().size() + 1);
  for (DBRowValues::Value const& value : values.GetAll()) {
    if (value.kind == DBRowValues::kBytes) plain.push_back({&value.key, values.GetBytes(value)});
  }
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
    bool const isTemporary = IsTempTableKey(key);
    HBFile* const where = isTemporary ? fileUser.GetTempFile() : &main;
    DBRidList* const list = isTemporary ? nullptr : &main.GetMasterRecList(key);
    HBKey<15> records;
    records.Concat(key, KItems);
    HBPosition rows(where, records);
    HBPosition record;
    std::uint64_t firstNew = 0;
    std::int64_t newCount = 0;
    auto const addNew = [&] {
      if (newCount > 0 && list) list->AddRange(HBSerialKey<9>(firstNew), newCount);
      newCount = 0;
    };
    for (auto const& [row, held] : table.rows) {
      HBSerialKey<9> const rowKey(row);
      if (held.state == kDeleted) {
        rows.Delete(rowKey);
        if (list) list->Remove(rowKey);
        continue;
      }
      if (held.state == kModified && held.values.IsEmpty()) continue;
      if (!StoreRow(record, rows, rowKey, held.state == kNew, held.values, copies, RowKey(key, row)) &&
          error == 0)
        error = kErrorReadWrite;
      if (held.state != kNew) continue;
      if (newCount > 0 && row != firstNew + static_cast<std::uint64_t>(newCount)) addNew();
      if (newCount++ == 0) firstNew = row;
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
  DBLockUser const user(fileUser, mId);
  DBMesgAddr const self(fileUser.GetSessionID(), nullptr);
  for (auto& [key, table] : file.tables) {
    for (auto const& [row, held] : table.rows) {
      HBKey<30> const path = RowKey(key, row);
      HBSerialKey<9> const rowKey(row);
      DeleteCopies(fileUser, path, held.values);
      table.proxy->SettleRow(rowKey);
      table.proxy->SetWorkingValues(rowKey, nullptr);
      if (IsTempTableKey(key)) continue;
      bool const isWritten = held.state != kModified || !held.values.IsEmpty();
      static_cast<void>(DBLockMgr::Get().Unlock(user, DBLock::MakePath(fileUser, path),
                                                held.state == kNew ? kDBLockW : kDBLockX,
                                                isWritten ? kWritten[held.state] : 0, self));
    }
    table.proxy->TouchChangeCount();
    table.proxy->TouchDirtyCount();
  }
}

}  // namespace Velmar
