#include "DBTransaction.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <list>
#include <map>
#include <optional>
#include <set>
#include <typeinfo>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBRecordSet.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "support/Digest.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBDependencyList.h"
#include "vaultine/records/DBHeldCalculator.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

constexpr int kErrorLocksLost = 307;  // of a transaction, with its host
constexpr std::uint32_t kMostWait =
    10;  // seconds for locks that a commit needs: two commits may wait for each other
constexpr std::uint32_t kWritten[] = {0, 0x0101, 0x0201, 0x0401};  // what others are told, by state
constexpr std::uint16_t kAsEngine = DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors;

HBKey<30> RowKey(HBAbstractKey const& table, std::uint64_t row) {
  HBKey<30> path;
  path.Concat(table, KItems, HBSerialKey<9>(row));
  return path;
}

// Of values that are too long for memory.
void DeleteCopies(DBTableProxy& proxy, DBHeldRow const& held) {
  if (held.hasFiles) HBPosition(proxy.GetFileUser().GetTempFile(), KNull).Delete(proxy.GetCopyPath(held.row));
}

}  // namespace

namespace {

// New records on their way to the file, in the form that they have there: it takes many at once in much less time than
// one by one.
class NewRows {
public:
  bool IsFull(std::size_t mostBytes) const noexcept { return mNodes.size() >= mostBytes; }
  void Add(DBHeldRow& held) {
    mRows.push_back({&held, mNodes.size()});
    HNode::OpenList(mNodes, HSubKey(HBSerialKey<9>(held.row).GetKeyString() + 1));
    mNodes += held.GetNodes();
    HNode::CloseList(mNodes);
  }
  // Those that find no place like this are stored by `storeRow`.
  template <class StoreOne>
  void Store(HBRowWriter& writer, StoreOne const& storeRow) const {
    std::size_t at = 0;
    for (std::size_t i = 0; at < mNodes.size(); ++i) {
      if (at > mRows[i].begin) continue;
      at += writer.PutTrees(std::string_view(mNodes).substr(at));
      if (at > mRows[i].begin) continue;
      storeRow(*mRows[i].held);
      at = i + 1 < mRows.size() ? mRows[i + 1].begin : mNodes.size();
    }
  }
  void GiveMemoryBack() {
    for (Row const& row : mRows) row.held->GiveMemoryBack();
    mRows.clear();
    mNodes.clear();
  }

private:
  struct Row {
    DBHeldRow* held;
    std::size_t begin;  // of its nodes
  };
  std::vector<Row> mRows;
  std::string mNodes;
};

// What a commit does to the records of a table: neighbours with the same fate are one.
struct WrittenRows {
  struct Range {
    std::uint64_t first;
    std::uint64_t last;
    std::uint8_t state;
  };
  void Add(DBHeldRow const& held) {
    if (ranges.empty() || ranges.back().last + 1 != held.row || ranges.back().state != held.state) {
      ranges.push_back({held.row, held.row, held.state});
    } else {
      ranges.back().last = held.row;
    }
  }
  std::vector<Range> ranges;
};

// A found set that had records which are deleted. It has them again when that is taken back, unless its user has chosen
// others meanwhile.
struct FoundSetGap {
  FoundSetGap(std::shared_ptr<DBResultSet> const& found, DBFileUser const& fileUser)
      : set(found), choice(found->GetChoice()), rows(fileUser) {}
  std::weak_ptr<DBResultSet> const set;
  std::uint32_t const choice;
  DBTempRidList rows;
};

}  // namespace

struct DBTransaction::Table : DBHeldRows {
  Table(DBTableProxy* tableProxy, DBRowMemory& rows, DBRowMemory& values)
      : DBHeldRows(rows, values), proxy(tableProxy) {
    proxy->AddHeldRows(*this);
  }
  ~Table() {
    if (calculator) {
      calculator->Rest();
      proxy->KeepPrepared(std::move(calculator));
    }
    proxy->RemoveHeldRows(*this);
  }
  DBTableProxy* const proxy;
  std::unique_ptr<DBHeldCalculator> calculator;
  // Its indexes, and the lock on them during a commit.
  std::unique_ptr<DBRecordFollower> follower;
  std::optional<DBLock> indexLock;
  // What of a commit is ready before it has the file.
  NewRows readyRows;
  std::size_t readyCount = 0;
  WrittenRows written;
  std::list<FoundSetGap> gaps;
  std::vector<std::shared_ptr<DBRowSet>> openSets;  // room for them

  // Before the rows go from the sets.
  template <class AddRows>
  void NoteGaps(AddRows&& addRows) {
    proxy->GetRowSetPtrList(openSets);
    for (auto const& open : openSets) {
      if (DBRowSet const& one = *open; typeid(one) != typeid(DBResultSet)) continue;
      auto const set = std::static_pointer_cast<DBResultSet>(open);
      DBTempRidList lost(proxy->GetFileUser());
      addRows(lost);
      if (!set->IsMasterSet()) lost.AndRids(set->GetRowIdList());
      if (lost.IsClear()) continue;
      auto gap = std::find_if(gaps.begin(), gaps.end(), [&](FoundSetGap const& known) {
        return known.set.lock() == set && known.choice == set->GetChoice();
      });
      if (gap == gaps.end()) gap = gaps.emplace(gap, set, proxy->GetFileUser());
      gap->rows.OrRids(lost);
    }
    openSets.clear();
  }
  void FillGaps(HBSerialKey<9> const& row) {
    for (FoundSetGap& gap : gaps) {
      if (!gap.rows.Remove(row)) continue;
      std::shared_ptr<DBResultSet> const set = gap.set.lock();
      if (set && set->GetChoice() == gap.choice && !set->IsMasterSet()) set->AddRow(DBRow(row), DBRow(KEnd));
    }
  }

  // Tells the follower of all its records: before and after the commit.
  template <class Tell>
  DBError ForEachChange(Tell&& tell) const {
    return ForEachChange(tell, *follower);
  }
  template <class Tell, class Listener>
  DBError ForEachChange(Tell&& tell, Listener& listener) const {
    DBRecordCursor stored(proxy->GetFileUser(), proxy->GetTableKey());
    DBRecordCursor changed(stored);
    stored.SetAccessFlags(kAsEngine | DBCursor::kInFile);
    changed.SetAccessFlags(kAsEngine);
    DBCursorValues const before(stored);
    DBCursorValues const after(changed);
    std::vector<HBKey<15>> keys;
    for (DBHeldRow const& held : *this) {
      HBSerialKey<9> const key(held.row);
      stored.Set(key);
      changed.Set(key);
      keys.clear();
      if (held.state == kModified) {
        for (DBRowValues::Value const value : held) keys.emplace_back(value.GetKey());
        if (keys.empty()) continue;
      }
      DBRecordChange const change{key, held.state == kNew ? nullptr : &before,
                                  held.state == kDeleted ? nullptr : &after, keys};
      if (DBError const error = tell(listener, change); error != 0) return error;
    }
    return 0;
  }
};

struct DBTransaction::Memory {
  DBRowMemory rows;
  DBRowMemory values;
  // Of records at hosts, as they were when they were locked.
  std::map<std::pair<DBTableProxy const*, std::uint64_t>, std::uint64_t> versions;
  // What hosts look at again: all that fields ask for, unless the user of this commit has let something pass.
  bool checksAll = true;
  bool hasLetPass = false;
  bool isSecondTry = false;
};

struct DBTransaction::File {
  std::shared_ptr<DBFileUser> fileUser;
  std::map<HBSerialKey<5>, Table> tables;

  // Commits, and whoever copies the file or has paused it, keep each other off.
  DBError LockOutCopies(DBTransaction& transaction, std::uint32_t timeout);
  void AllowCopies(DBTransaction& transaction);
  static DBError LockOutCopiesOfAll(DBTransaction& transaction);

  DBError Validate(DBTransaction& transaction, Table& table, std::vector<HBSerialKey<5>> const& fields,
                   InteractiveErrorHandler* handler, bool dropFailed, DBUniqueValues& uniqueValues,
                   Task* task);
  DBError ValidateEntered(DBTransaction& transaction, InteractiveErrorHandler* handler, bool validateAll,
                          bool dropFailed, DBUniqueValues& uniqueValues);
  DBError CheckLongValues() const;
  bool CanBeWrittenByOthers() const;
  bool ChangesFile() const {  // rather than what lies elsewhere
    return std::any_of(tables.begin(), tables.end(),
                       [](auto const& each) { return !each.second.proxy->HasOwnRecords(); });
  }
  void Prepare(DBTransaction& transaction);
  DBError Write();  // by whoever has the file and the lists of its tables
  DBError WriteTable(HBSerialKey<5> const& key, Table& table);
};

DBTransaction::DBTransaction(bool deferLocalNotifications)
    : mId(DBLockMgr::NextTransactionId()),
      mLockId(mId),
      mMemory(std::make_unique<Memory>()),
      mDefersNotices(deferLocalNotifications) {}
DBTransaction::DBTransaction(bool deferLocalNotifications, std::uint32_t lockId)
    : DBTransaction(deferLocalNotifications) {
  mLockId = lockId;
}
DBTransaction::~DBTransaction() {
  Abort();
  DeferLocalNotifications(false);
}

// --- Notices to the application ----------------------------------------------------------------------------

void DBTransaction::NotifyDataChange(DBTableProxy& proxy, std::uint32_t kind, HBSerialKey<9> const* row,
                                     DBFieldSpec const* field) {
  // A global value is no matter of rows.
  if (mDefersNotices && (row || !field)) {
    // Mostly it is noted already, and the table in which records are held is there.
    if (mLastTable && &proxy == mLastProxy && !mTables.empty() && mTables.back().proxy == &proxy &&
        (mTables.back().notices & kind) == kind)
      return;
    FindUse(proxy).notices |= kind;
  } else {
    proxy.NotifyDataChange(kind, row, field);
  }
}

void DBTransaction::DeferLocalNotifications(bool defer) {
  if (!std::exchange(mDefersNotices, defer) || defer) return;
  for (std::size_t i = 0; i < mTables.size(); ++i) {  // who is told may use the transaction
    std::shared_ptr<DBFileUser> const fileUser = mTables[i].fileUser.lock();
    std::uint32_t const notices = std::exchange(mTables[i].notices, 0);
    if (fileUser && notices != 0) mTables[i].proxy->NotifyDataChange(notices, nullptr, nullptr);
  }
}

std::shared_ptr<DBFileUser> DBTransaction::GetFileUserFromID(std::int32_t fileSerial) const {
  return DBSession::GetFileUserRefFromIDs(mSessionId, fileSerial);
}

// --- Held records ------------------------------------------------------------------------------------------

DBHeldRow* DBTransaction::Find(DBRecordCursor const& cursor) const {
  if (mRowCount == 0) return nullptr;
  DBTableProxy* const proxy = &cursor.GetTableProxy();
  std::uint64_t const key = cursor.GetRowKey().GetValue();
  if (proxy == mLastProxy && key == mLastRow) return mLastHeld;
  if (proxy != mLastProxy) {
    mLastProxy = proxy;
    mLastTable = nullptr;
    for (auto const& file : mFiles) {
      auto const table = file->tables.find(proxy->GetTableKey());
      if (table != file->tables.end() && table->second.proxy == proxy) mLastTable = &table->second;
    }
  }
  mLastRow = key;
  return mLastHeld = mLastTable ? mLastTable->Find(key) : nullptr;
}

DBHeldCalculator& DBTransaction::GetCalculator(DBHeldRow const& held) {
  Table& table = static_cast<Table&>(held.rows);
  if (!table.calculator) {
    table.calculator.reset(static_cast<DBHeldCalculator*>(table.proxy->TakePrepared().release()));
    if (!table.calculator) table.calculator = std::make_unique<DBHeldCalculator>();
  }
  return *table.calculator;
}

void DBTransaction::Calculate(DBHeldRow& held) {
  if (held.HasStale()) GetCalculator(held).Calculate(held);
}

DBTransaction::RowState DBTransaction::GetRowState(DBRecordCursor const& cursor) const {
  DBHeldRow const* const held = Find(cursor);
  return held ? static_cast<RowState>(held->state) : kNotHeld;
}

bool DBTransaction::IsHeld(DBFileUser const& fileUser, HBSerialKey<5> const& table) const {
  return std::any_of(mFiles.begin(), mFiles.end(), [&](auto const& file) {
    auto const found = file->tables.find(table);
    return found != file->tables.end() && &found->second.proxy->GetFileUser() == &fileUser &&
           !found->second.IsEmpty();
  });
}

bool DBTransaction::IsDirty(DBRecordCursor const& cursor) const {
  DBHeldRow const* const held = Find(cursor);
  return held && held->state != kNotHeld && (held->state != kModified || !held->IsEmpty());
}

std::vector<DBFieldSpec> DBTransaction::GetModifiedFields(DBRecordCursor const& cursor) const {
  std::vector<DBFieldSpec> fields;
  DBHeldRow* const held = Find(cursor);
  if (!held || held->state == kDeleted) return fields;
  Calculate(*held);
  for (DBRowValues::Value const value : *held) {
    DBFieldSpec spec;
    spec.Set(value.GetKey());
    spec.SetTableKey(cursor.GetTableAliasKey());
    fields.push_back(spec);
  }
  return fields;
}

DBError DBTransaction::Add(DBRecordCursor& cursor) { return cursor.OpenRow(*this); }

void DBTransaction::CountChange(Table& table, std::uint8_t state, int step) {
  if (state == kNew) table.made += static_cast<std::uint64_t>(step);
  if (state == kDeleted) table.deleted += static_cast<std::uint64_t>(step);
}

DBHeldRow& DBTransaction::AddRow(DBRecordCursor const& cursor, RowState state) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  if (mRowCount == 0) {
    mSessionId = fileUser.GetSessionID();
    fileUser.GetSession().GetTransactionList().AtomicAddItem(this);
  }
  if (mLastProxy != &proxy || !mLastTable) {
    auto file = std::find_if(mFiles.begin(), mFiles.end(),
                             [&](auto const& known) { return known->fileUser.get() == &fileUser; });
    if (file == mFiles.end()) {
      mFiles.push_back(std::make_unique<File>());
      file = mFiles.end() - 1;
      (*file)->fileUser = fileUser.shared_from_this();
    }
    mLastTable = &(*file)
                      ->tables.try_emplace(proxy.GetTableKey(), &proxy, mMemory->rows, mMemory->values)
                      .first->second;
  }
  Table& table = *mLastTable;
  std::size_t const before = table.GetCount();
  DBHeldRow& held = table.Add(cursor.GetRowKey().GetValue());
  mRowCount += table.GetCount() != before;
  mLastProxy = &proxy;
  mLastRow = held.row;
  mLastHeld = &held;
  CountChange(table, held.state, -1);
  held.state = state;
  CountChange(table, state, 1);
  held.isWhole = state == kNew;
  if (state == kDeleted) {
    DeleteCopies(proxy, held);
    held.Clear();
  }
  proxy.TouchDirtyCount();
  return held;
}

// Records that it holds: they go from all sets at once, which have them again when this is taken back.
void DBTransaction::DeleteHeld(DBRecordCursor& cursor, std::vector<std::uint64_t> const& rows) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  std::optional<DBTempRidList> many;  // one row needs no list, and who stands on it goes on from there
  if (rows.size() > 1) many.emplace(proxy.GetFileUser());
  Table* table = nullptr;
  for (std::uint64_t const number : rows) {
    HBSerialKey<9> const key(number);
    cursor.Set(key);
    if (IsNew(cursor)) {
      static_cast<void>(RemoveRow(cursor));
      continue;
    }
    AddRow(cursor, kDeleted);
    table = mLastTable;
    if (many) many->Add(key);
  }
  if (table && many) {
    table->NoteGaps([&](DBAbstractRidList& gone) { gone.Copy(*many); });
    proxy.PruneRecordSets(*many);
  } else if (table) {
    HBSerialKey<9> const key(rows.front());
    table->NoteGaps([&](DBAbstractRidList& gone) { gone.Add(key); });
    proxy.PruneRecordSets(key);
  }
  for (std::uint64_t const number : rows) {
    HBSerialKey<9> const key(number);
    NotifyDataChange(proxy, kRowsWent, &key, nullptr);
  }
}

DBError DBTransaction::RemoveRow(DBRecordCursor const& cursor) {
  DBHeldRow* const held = Find(cursor);
  if (!held) return kErrorNoRecord;
  for (auto const& file : mFiles) {
    auto const table = file->tables.find(cursor.GetTableProxy().GetTableKey());
    if (table == file->tables.end() || table->second.proxy != &cursor.GetTableProxy()) continue;
    DropRow(*file, table->second, *held);
    break;
  }
  if (mRowCount == 0) Reset();
  return 0;
}

void DBTransaction::DropRow(File& file, Table& table, DBHeldRow& held) {
  if (held.state == kNew) table.proxy->PruneRecordSets(HBSerialKey<9>(held.row));
  Revert(file, table, held);
  table.Remove(held.row);
  --mRowCount;
}

// All at once, and while they still have the values by which sorted sets find them.
void DBTransaction::PruneNewRows(File const& file, Table const& table) {
  if (table.made == 0) return;
  DBTempRidList made(*file.fileUser);
  for (DBHeldRow const& held : table) {
    if (held.state != kNew) continue;
    HBSerialKey<9> const row(held.row);
    if (table.made == 1) return table.proxy->PruneRecordSets(row);  // who stands on it goes on from there
    made.Add(row);
  }
  table.proxy->PruneRecordSets(made);
}

// Its copy goes, the sets have a deleted one again, and others may change it.
void DBTransaction::Revert(File& file, Table& table, DBHeldRow& held) {
  mLastProxy = nullptr;
  DBTableProxy& proxy = *table.proxy;
  DBFileUser& fileUser = *file.fileUser;
  HBSerialKey<9> const row(held.row);
  bool const isTemporary = proxy.HasOwnRecords();
  DeleteCopies(proxy, held);
  // The source may have refused it for what others have made of the row.
  if (proxy.IsForeignTable())
    HBPosition(fileUser.GetTempFile(), KNull).Delete(RowKey(proxy.GetTableKey(), held.row));
  std::uint8_t const state = held.state;
  bool const isChanged = state != kModified || !held.IsEmpty();
  CountChange(table, state, -1);
  held.state = kNotHeld;
  held.Clear();
  if (state == kDeleted) {
    proxy.ExtendRecordSets(row);
    table.FillGaps(row);
  }
  proxy.TouchDirtyCount();
  constexpr std::uint32_t kNotices[] = {0, kRowsWent, kFieldsChanged, kRowsCame};
  if (state != kNotHeld && isChanged) NotifyDataChange(proxy, kNotices[state], &row, nullptr);
  if (isTemporary || state == kNew || !proxy.GetRowLocks().Unlock(held.row, mId)) return;
  if (mLeavesLocks || (mIsEnding && fileUser.IsRemote())) return;
  static_cast<void>(DBLockMgr::Get().Unlock(DBLockUser(fileUser, mLockId),
                                            DBLock::MakePath(fileUser, RowKey(proxy.GetTableKey(), held.row)),
                                            kDBLockAny, 0, DBMesgAddr::sNoAddress));
}

void DBTransaction::Abort() {
  while (!mUndo.empty()) {
    std::function<void()> const undo = std::move(mUndo.back());
    mUndo.pop_back();
    undo();
  }
  if (mRowCount != 0) mAbortedRows = mRowCount;
  mIsEnding = true;
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      PruneNewRows(*file, table);
      for (DBHeldRow& held : table) Revert(*file, table, held);
    }
  }
  Reset();
}

// After a failure: what it has reserved stays with it.
void DBTransaction::ReleaseIfIdle() {
  bool const hasReserved =
      std::any_of(mTables.begin(), mTables.end(), [](TableUse const& use) { return use.hasKeys; });
  if (mRowCount == 0 && !hasReserved) Reset();
}

void DBTransaction::Reset() {
  mLastProxy = nullptr;
  std::vector<std::shared_ptr<DBFileUser>> sweptFiles;
  if (std::exchange(mReleasesContainers, false) || mMemory->values.HasKept()) {
    for (auto const& file : mFiles) sweptFiles.push_back(file->fileUser);
  }
  ReleaseTables();
  if (DBSession* const session = mSessionId ? DBSession::GetSessionFromID(mSessionId) : nullptr)
    session->GetTransactionList().AtomicRemoveItem(this);
  mSessionId = 0;
  mRowCount = 0;
  mFiles.clear();
  mMemory->rows.Release();
  mMemory->values.Release();
  mMemory->versions.clear();
  mIsInvalid = mIsEnding = false;
  mId = mLockId = DBLockMgr::NextTransactionId();
  for (auto const& fileUser : sweptFiles) DBContainerStore::Get().Sweep(*fileUser);
}

// --- Tables ------------------------------------------------------------------------------------------------

DBTransaction::TableUse& DBTransaction::FindUse(DBTableProxy& proxy) {
  for (TableUse& use : mTables) {
    if (use.proxy == &proxy && !use.fileUser.expired()) return use;
  }
  std::erase_if(mTables, [](TableUse const& use) { return use.fileUser.expired(); });
  mTables.push_back({proxy.GetFileUser().weak_from_this(), &proxy});
  return mTables.back();
}

// As long as it works in a table, nobody changes that as a whole.
DBError DBTransaction::LockTable(DBTableProxy& proxy) {
  if (proxy.HasOwnRecords()) return 0;
  TableUse& use = FindUse(proxy);
  DBFileUser& fileUser = proxy.GetFileUser();
  if (use.isLocked) {
    fileUser.FollowSchema();
    return 0;
  }
  DBLockUser const user(fileUser, mLockId);
  if (fileUser.IsRemote()) {  // whose host locks it with the first record
    fileUser.FollowSchema();
    if (DBError const error = proxy.GetStatus(); error != 0) return error;
    use.isLocked = true;
    proxy.GetRowLocks().Begin(user, mId);
    return 0;
  }
  std::uint32_t const patience = GetPatience(fileUser);
  DBError error = DBLockMgr::Get().Lock(kDBLockIW, user, RecordsPath(proxy), patience, nullptr);
  // An edit of the schema has the table while its new fields come into place: mostly that is over in a moment, but the lock
  // manager refuses at once. An edit of this session would wait for its own end.
  if (error == kErrorLockConflict && patience != 0 &&
      DBLockMgr::Get().FindLock(DBLockUser(fileUser, 0), RecordsPath(proxy), kDBLockAny) == kDBLockNone) {
    constexpr int kMostAttempts = 200;
    constexpr std::int32_t kPause = 5;  // milliseconds
    for (int i = 0; i < kMostAttempts && error == kErrorLockConflict; ++i) {
      Thread::Sleep(kPause);
      error = DBLockMgr::Get().Lock(kDBLockIW, user, RecordsPath(proxy), patience, nullptr);
    }
  }
  if (error != 0) return error == kErrorLockConflict ? DBLockError::WithCode(error, kErrorTableInUse) : error;
  // Now that nobody can change the table: it may be another one than before, or gone.
  fileUser.FollowSchema();
  error = proxy.GetStatus();
  if (error != 0) {
    static_cast<void>(
        DBLockMgr::Get().Unlock(user, RecordsPath(proxy), kDBLockIW, 0, DBMesgAddr::sNoAddress));
    return error;
  }
  use.isLocked = true;
  proxy.GetRowLocks().Begin(user, mId);
  return 0;
}

void DBTransaction::ReleaseTables() {
  std::set<DBFileUser const*> hosted;
  for (TableUse& use : mTables) {
    std::shared_ptr<DBFileUser> const fileUser = use.fileUser.lock();
    if (!fileUser || !fileUser->GetMainFile()) continue;
    bool const isRemote = fileUser->IsRemote();
    if (fileUser->IsOpen() && !isRemote) ReturnRowIds(use);
    use.hasKeys = false;
    bool const isLocked = std::exchange(use.isLocked, false);
    if (isRemote) {
      use.proxy->GetRowLocks().End(mId);
      use.nextRow = use.endOfRows;
      // A single call drops whatever it still has there.
      if (isLocked && fileUser->IsOpen() && hosted.insert(fileUser.get()).second)
        DBLockMgr::Get().KillAllLocks(DBLockUser(*fileUser, mLockId),
                                      fileUser->GetMainFile()->GetRemoteSerialNumber(), false);
      continue;
    }
    if (!isLocked) continue;
    HBSerialKey<5> const& key = use.proxy->GetTableKey();
    DBLockUser const user(*fileUser, mLockId);
    Table const* held = nullptr;
    for (auto const& file : mFiles) {
      auto const found = file->tables.find(key);
      if (found != file->tables.end() && found->second.proxy == use.proxy) held = &found->second;
    }
    std::vector<std::uint64_t> const moved =
        held ? use.proxy->GetRowLocks().End(*held, mId) : use.proxy->GetRowLocks().End(mId);
    if (mLeavesLocks) continue;
    for (std::uint64_t const row : moved) {
      static_cast<void>(DBLockMgr::Get().Unlock(user, DBLock::MakePath(*fileUser, RowKey(key, row)),
                                                kDBLockAny, 0, DBMesgAddr::sNoAddress));
    }
    DBLockPathPtr const records = RecordsPath(*use.proxy);
    if (std::exchange(use.isCommitted, false))
      static_cast<void>(DBLockMgr::Get().Unlock(user, records, kDBLockIX, 0, DBMesgAddr::sNoAddress));
    static_cast<void>(DBLockMgr::Get().Unlock(user, records, kDBLockIW, 0, DBMesgAddr::sNoAddress));
  }
}

// Unless somebody has taken others since.
void DBTransaction::ReturnRowIds(TableUse& use) {
  if (use.nextRow == use.endOfRows || use.proxy->HasOwnRecords()) return;
  use.proxy->GetFacts().ReturnRowIds(use.nextRow, use.endOfRows);
  use.nextRow = use.endOfRows;
}

DBError DBTransaction::CheckFreeSpace(DBFile& file) {
  constexpr std::uint32_t kRecordsAtOnce = 64;
  std::uint64_t const least = DBSession::GetMinDiskSpaceForWrites();
  if (mFreeSpace >= least && ++mSpaceChecks % kRecordsAtOnce != 0) return 0;
  mFreeSpace = file.GetFreeSpaceOnVol();
  if (mFreeSpace >= least) return 0;
  DBLockMgr::SendLowDiskEvent(file, mFreeSpace);
  return kErrorDiskFull;
}

// --- Commit ------------------------------------------------------------------------------------------------

// Everything that can fail comes first: the checks, and the locks of all files. Then each file gets its
// changes in one piece, so that what reaches the disk has all of them or none.
DBError DBTransaction::Commit(InteractiveErrorHandler* handler, bool validateAll, bool dropFailed) {
  mAbortedRows = 0;
  if (mRowCount == 0) {
    mUndo.clear();
    Reset();
    return 0;
  }
  if (mIsInvalid) return kErrorLocksLost;
  // All who commit to several files take their locks in one order, and so do not wait for each other.
  std::sort(mFiles.begin(), mFiles.end(), [](auto const& a, auto const& b) {
    return std::less<>()(a->fileUser->GetMainFile(), b->fileUser->GetMainFile());
  });
  // Short commits are over before anybody could see them.
  constexpr std::int64_t kFewRows = 200;
  std::optional<Task> task;
  if (mRowCount > kFewRows) task.emplace(141, Task::kCancellable, 0, 2 * mRowCount);
  if (task) task->Begin();
  bool const allowedDirtyWrites = mAllowsDirtyWrites;
  mMemory->checksAll = validateAll;
  if (!std::exchange(mMemory->isSecondTry, false)) mMemory->hasLetPass = false;
  Calculate();
  for (auto const& file : mFiles) file->fileUser->FollowSchema();  // its rules hold for what is committed now
  // Before any lock that others wait for only a while. But no copy waits for the answers of a person.
  DBError error = handler ? DBError() : File::LockOutCopiesOfAll(*this);
  DBUniqueValues uniqueValues(*this, true);  // until the end of the commit nobody else brings the same
  if (error == 0)
    error = ValidateRecords(handler, validateAll, dropFailed, uniqueValues, task ? &*task : nullptr);
  if (error == 0 && mRowCount != 0) {
    for (auto const& file : mFiles) Finish(*file);
    Calculate();
    for (auto const& file : mFiles) {
      if (error == 0) error = file->ValidateEntered(*this, handler, validateAll, dropFailed, uniqueValues);
      if (error == 0) error = file->CheckLongValues();
    }
    // A source may let us wait for others, who would wait for our locks here. And nobody waits there for the answer of a person.
    if (error == 0) error = WriteToSources(handler, dropFailed);
    if (error == kErrorChangedMeanwhile && handler && !mAllowsDirtyWrites) {
      static_cast<void>(EndInSources(true));
      handler->Process(error);
      mAllowsDirtyWrites = error == 0;
      if (error == 0) error = WriteToSources(handler, dropFailed);
    }
    if (error == 0) error = File::LockOutCopiesOfAll(*this);
    for (auto const& file : mFiles) {
      if (error == 0) error = LockForCommit(*file);
    }
    for (auto const& file : mFiles) {
      if (error == 0) error = LockIndexes(*file);
    }
    // Those that can refuse come first: hosts, then external sources. From there on nothing keeps the files from being written.
    bool isLocked = error == 0;
    bool isStored = false;
    for (bool const isRemote : {true, false}) {
      if (!isRemote) {
        DBError const refused = EndInSources(error != 0 && !isStored);
        isStored = isStored || (isLocked && error == 0 && refused == 0);
        if (error == 0) error = refused;
        mAllowsDirtyWrites = allowedDirtyWrites;
      }
      for (auto const& file : mFiles) {
        if (!isLocked || (error != 0 && !isStored) || file->fileUser->IsRemote() != isRemote) continue;
        DBError const failure = Store(*file);
        isStored = isStored || (failure == 0 && file->ChangesFile());
        if (error == 0) error = failure;
        if (task) task->ContinueIncrement(mRowCount / static_cast<std::int64_t>(mFiles.size()));
      }
    }
    bool const isRefused = isLocked && !isStored;
    isLocked = isLocked && isStored;
    for (auto const& file : mFiles) UnlockIndexes(*file);
    for (auto const& file : mFiles) isLocked ? Release(*file) : UnlockAfterFailure(*file);
    if (isLocked) {
      for (auto const& file : mFiles) {
        if (!file->ChangesFile()) continue;
        if (DBError const failure = HardenChanges(*file->fileUser->GetMainFile()); error == 0)
          error = failure;
      }
      mUndo.clear();
      Reset();
      return error;
    }
    // A host has no word for why it refuses. So what it looks at is looked at here, too.
    if (isRefused && error == kErrorTableInUse) {
      std::int64_t const dropped = mAbortedRows;
      bool const hadLetPass = mMemory->hasLetPass;
      bool hasOtherRules = false;  // they have come along with its answer
      for (auto const& file : mFiles) hasOtherRules = file->fileUser->FollowSchema() || hasOtherRules;
      DBUniqueValues values(*this, false);
      DBError const found = ValidateRecords(handler, validateAll, dropFailed, values, nullptr);
      if (found != 0) error = found;
      if (std::int64_t const all = mAbortedRows;
          found == 0 && (all != dropped || hasOtherRules || mMemory->hasLetPass != hadLetPass)) {
        mAllowsDirtyWrites = allowedDirtyWrites;
        mMemory->isSecondTry = true;
        error = Commit(handler, validateAll, dropFailed);
        mAbortedRows += all;
        return error;
      }
    }
  }
  mAllowsDirtyWrites = allowedDirtyWrites;
  for (auto const& file : mFiles) file->AllowCopies(*this);
  if (error != 0 && dropFailed) Abort();
  if (mRowCount == 0) Reset();
  return error;
}

// Records of which each stands for itself are saved there at once, and no longer held here. The handler hears why one is refused,
// as it does of the engine's own checks; a source that can't be reached refuses none.
DBError DBTransaction::WriteToSources(InteractiveErrorHandler* handler, bool eachAlone) {
  std::uint32_t const flags = (mAllowsDirtyWrites ? std::uint32_t{DBDataSource::kOverwrite} : 0) |
                              (eachAlone ? std::uint32_t{DBDataSource::kEachAlone} : 0);
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      DBDataSource* const source = table.proxy->GetForeignDataSource();
      if (!source) continue;
      std::vector<std::uint64_t> saved;
      std::vector<std::uint64_t> failed;
      auto const write = [&, &table = table](DBDataSource& to, DBRecordChange const& change) -> DBError {
        HBSerialKey<5> const& name = table.proxy->GetTableKey();
        DBError const refused = to.ValidateRow(mId, name, change, flags);
        if (!eachAlone || refused == kErrorConnectionLost || refused == kErrorHostLost) return refused;
        DBError answer = refused;
        if (refused != 0 && handler) handler->Process(answer);
        bool const mayOverwrite = refused == kErrorChangedMeanwhile && answer == 0;
        bool const isSaved =
            refused == 0 ||
            (mayOverwrite && to.ValidateRow(mId, name, change, flags | DBDataSource::kOverwrite) == 0);
        (isSaved ? saved : failed).push_back(change.row.GetValue());
        return 0;
      };
      // Another record may get what a deleted one had.
      DBError error;
      for (bool const deletes : {true, false}) {
        if (error != 0 || (deletes && table.deleted == 0)) continue;
        error = table.ForEachChange(
            [&](DBDataSource& to, DBRecordChange const& change) {
              return deletes == (change.after == nullptr) ? write(to, change) : DBError();
            },
            *source);
      }
      for (std::uint64_t const row : failed) DropRow(*file, table, *table.Find(row));
      mAbortedRows += static_cast<std::int64_t>(failed.size());
      for (std::uint64_t const row : saved) {
        DBHeldRow const& held = *table.Find(row);
        DeleteCopies(*table.proxy, held);
        CountChange(table, held.state, -1);
        table.Remove(row);
        --mRowCount;
      }
      mLastProxy = nullptr;
      if (error != 0) return error;
    }
  }
  return 0;
}

// There is no way to make several sources agree: the first that refuses ends it.
DBError DBTransaction::EndInSources(bool rollback) {
  DBError error;
  std::vector<DBDataSource*> sources;
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      if (DBDataSource* const source = table.proxy->GetForeignDataSource();
          source && std::find(sources.begin(), sources.end(), source) == sources.end())
        sources.push_back(source);
    }
  }
  for (DBDataSource* const source : sources) {
    DBError const ended = source->FinishTransaction(mId, rollback || error != 0);
    if (error == 0) error = ended;
  }
  return error;
}

void DBTransaction::Calculate() {
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      while (DBHeldRow* const held = table.GetStale()) Calculate(*held);
    }
  }
}

// --- Checks ------------------------------------------------------------------------------------------------

namespace {

// The fields that a commit checks.
std::vector<HBSerialKey<5>> GetRequiredFields(DBTableProxy& proxy, bool all) {
  std::vector<HBSerialKey<5>> required;
  DBFieldCatalog const& fields = proxy.GetFieldCatalog();
  if (!fields.Test(all ? DBFieldCatalog::kHasRequiredList : DBFieldCatalog::kHasRequiredBeginList))
    return required;
  HBKey<10> list(KRequired);
  if (!all) list.Append(KBegin);
  HBPosition position;
  HBKey<255> name;
  for (bool more = fields.GetDependencyListPos(position, list);
       more && position.GetNext(name) != HBPosition::kNoNode;) {
    if (!(name == KBegin)) required.emplace_back(name);
  }
  return required;
}

}  // namespace

DBError DBTransaction::ValidateRecords(InteractiveErrorHandler* handler, bool validateAll, bool dropFailed,
                                       DBUniqueValues& uniqueValues, Task* task) {
  for (auto const& file : mFiles) {
    if (!file->fileUser->IsOpen()) return file->fileUser->WhyClosed();
    for (auto& [key, table] : file->tables) {
      std::vector<HBSerialKey<5>> const fields = GetRequiredFields(*table.proxy, validateAll);
      DBError const error = file->Validate(*this, table, fields, handler, dropFailed, uniqueValues, task);
      if (error != 0) return error;
    }
  }
  return 0;
}

DBError DBTransaction::File::Validate(DBTransaction& transaction, Table& table,
                                      std::vector<HBSerialKey<5>> const& fields,
                                      InteractiveErrorHandler* handler, bool dropFailed,
                                      DBUniqueValues& uniqueValues, Task* task) {
  if (fields.empty()) return 0;
  DBRecordCursor cursor(*fileUser, table.proxy->GetTableKey());
  cursor.SetAccessFlags(kAsEngine);
  if (DBError const error = uniqueValues.Lock(cursor, fields, table); error != 0) return error;
  for (bool isDone = false; !isDone;) {
    std::vector<DBHeldRow*> failed;
    for (DBHeldRow& held : table) {
      if (task && !task->ContinueIncrement(1)) return DBError(task->GetError());
      if (held.state == kDeleted) continue;
      cursor.Set(HBSerialKey<9>(held.row));
      DBError const error = transaction.ValidateRow(cursor, fields, uniqueValues, handler);
      if (error == 0) continue;
      if (!dropFailed) return error;
      failed.push_back(&held);
      uniqueValues.Drop(*table.proxy, held.row);
    }
    // They have their former values again, which others may have taken.
    for (DBHeldRow* const held : failed) transaction.DropRow(*this, table, *held);
    transaction.mAbortedRows += static_cast<std::int64_t>(failed.size());
    isDone = failed.empty();
    if (!isDone) uniqueValues.BeginAgain();
  }
  return 0;
}

// Numbers that new records have got only now.
DBError DBTransaction::File::ValidateEntered(DBTransaction& transaction, InteractiveErrorHandler* handler,
                                             bool validateAll, bool dropFailed,
                                             DBUniqueValues& uniqueValues) {
  for (auto& [key, table] : tables) {
    DBFieldCatalog& catalog = table.proxy->GetFieldCatalog();
    if (table.made == 0 || !catalog.Test(DBFieldCatalog::kHasModificationList)) continue;
    std::vector<HBSerialKey<5>> fields = GetRequiredFields(*table.proxy, validateAll);
    std::erase_if(fields, [&](HBSerialKey<5> const& field) {
      return !DBField(catalog, field).HasOptions(DBField::kEnterSerialOnCommit);
    });
    DBError const error = Validate(transaction, table, fields, handler, dropFailed, uniqueValues, nullptr);
    if (error != 0) return error;
  }
  return 0;
}

// With a handler all errors of the record are found first. It clears those that its user lets pass.
DBError DBTransaction::ValidateRow(DBRecordCursor& cursor, std::vector<HBSerialKey<5>> const& fields,
                                   DBUniqueValues& uniqueValues, InteractiveErrorHandler* handler) {
  std::vector<std::pair<DBFieldSpec, DBError>> found;
  DBError error = cursor.ValidateRow(GetModifiedFields(cursor), IsNew(cursor), fields, uniqueValues,
                                     handler ? &found : nullptr);
  for (auto& [field, failure] : found) {
    if (error != 0) break;
    bool const isDirtyWrite = failure == kErrorChangedMeanwhile;
    if (isDirtyWrite && mAllowsDirtyWrites) continue;
    ProcessFieldError(cursor.GetRecordFileUser(), field, handler, failure);
    error = failure;
    mMemory->hasLetPass = mMemory->hasLetPass || error == 0;
    mAllowsDirtyWrites = mAllowsDirtyWrites || (isDirtyWrite && error == 0);
  }
  return error;
}

DBError DBTransaction::Validate(DBRecordCursor const& cursor, InteractiveErrorHandler* handler) {
  if (RowState const state = GetRowState(cursor); state == kNotHeld || state == kDeleted) return 0;
  std::vector<HBSerialKey<5>> const fields = GetRequiredFields(cursor.GetTableProxy(), true);
  if (fields.empty()) return 0;
  DBRecordCursor own(cursor);
  own.SetAccessFlags(kAsEngine);
  DBUniqueValues uniqueValues(*this, false);
  return ValidateRow(own, fields, uniqueValues, handler);
}

// What is entered when a record is changed.
void DBTransaction::Finish(File& file) {
  if (mDefersDependencies) return;
  for (auto& [key, table] : file.tables) {
    if (!table.proxy->GetFieldCatalog().Test(DBFieldCatalog::kHasModificationList)) continue;
    DBRecordCursor cursor(*file.fileUser, key);
    cursor.SetAccessFlags(kAsEngine);
    for (DBHeldRow& held : table) {
      if (held.state == kDeleted || held.isFinished || (held.state == kModified && held.IsEmpty())) continue;
      held.isFinished = true;
      cursor.Set(HBSerialKey<9>(held.row));
      static_cast<void>(cursor.GetDependencies().Eval(*this, KModification, DBDependencyList::kOnModify, 1));
    }
  }
}

// --- Locks of a commit -------------------------------------------------------------------------------------

DBError DBTransaction::File::LockOutCopies(DBTransaction& transaction, std::uint32_t timeout) {
  if (!fileUser->IsOpen()) return fileUser->WhyClosed();
  if (fileUser->IsRemote()) return 0;
  DBLockUser const user(*fileUser, transaction.mLockId);
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) continue;
    TableUse& use = transaction.FindUse(*table.proxy);
    if (!use.isLocked || use.isCommitted) continue;
    // Beside the one that it has: a change of that would take far longer.
    DBError const error = DBLockMgr::Get().Lock(kDBLockIX, user, RecordsPath(*table.proxy), timeout, nullptr);
    if (error != 0) return error;
    use.isCommitted = true;
  }
  return 0;
}

// Also of a file that was closed within the commit: who still has it could wait for this for ever.
void DBTransaction::File::AllowCopies(DBTransaction& transaction) {
  DBLockUser const user(*fileUser, transaction.mLockId);
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords() || !std::exchange(transaction.FindUse(*table.proxy).isCommitted, false))
      continue;
    static_cast<void>(
        DBLockMgr::Get().Unlock(user, RecordsPath(*table.proxy), kDBLockIX, 0, DBMesgAddr::sNoAddress));
  }
}

// While it waits for one file it has no other: who keeps it off may be about to copy that.
DBError DBTransaction::File::LockOutCopiesOfAll(DBTransaction& transaction) {
  auto const& files = transaction.mFiles;
  File* awaited = files.size() == 1 ? files.front().get() : nullptr;
  for (;;) {
    File* busy = nullptr;
    DBError error =
        awaited ? awaited->LockOutCopies(transaction, GetPatience(*awaited->fileUser)) : DBError();
    for (auto const& file : files) {
      if (error != 0) break;
      error = file->LockOutCopies(transaction, 0);
      if (error == kErrorLockConflict) busy = file.get();
    }
    if (error == 0) return 0;
    for (auto const& file : files) file->AllowCopies(transaction);
    if (!busy) return error;
    awaited = busy;
  }
}

// Whoever reads a record under a lock has to be waited for. Those without a lock read it whole, before or after.
DBError DBTransaction::LockForCommit(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote()) return 0;  // its host does
  if (!fileUser.IsOpen()) return kErrorFileClosed;
  DBLockUser const user(fileUser, mLockId);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (std::uint64_t const row : table.proxy->GetRowLocks().BeginCommit(mId)) {
      DBError const error = DBLockMgr::Get().Upgrade(kDBLockW, kDBLockX, user,
                                                     DBLock::MakePath(fileUser, RowKey(key, row)), kMostWait);
      if (error != 0) return error;
    }
  }
  return 0;
}

void DBTransaction::UnlockAfterFailure(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote() || !fileUser.IsOpen()) return;
  DBLockUser const user(fileUser, mLockId);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (std::uint64_t const row : table.proxy->GetRowLocks().CancelCommit(mId)) {
      DBLockPathPtr const path = DBLock::MakePath(fileUser, RowKey(key, row));
      if (DBLockMgr::Get().FindLock(user, path, kDBLockX) == kDBLockX)
        static_cast<void>(DBLockMgr::Get().Upgrade(kDBLockX, kDBLockW, user, path, 0));
    }
  }
}

// Whoever builds an index has all of them, and then no commit may pass. With that lock nothing stands in the
// way of the changes but values that must be unique.
DBError DBTransaction::LockIndexes(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote()) return 0;
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    bool const sharesFiles = HBEngine::sEngine->MultithreadedAccess();
    HBKey<15> path;
    path.Concat(key, KIndex);
    if (sharesFiles) path.Append(KEnd);
    table.indexLock.emplace(DBLockUser(fileUser, mLockId), DBLock::MakePath(fileUser, path),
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
    mReleasesContainers = mReleasesContainers || table.follower->ReleasesContainers();
    if (!table.follower->HasWork()) table.follower.reset();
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

// --- Writing -----------------------------------------------------------------------------------------------

namespace {

// Puts the values of a record in place. A record without values has a node all the same.
bool StoreRow(HBRowWriter& writer, HBPosition const& rows, DBHeldRow const& held, HBPosition const& copies,
              DBTableProxy const& table) {
  HBSerialKey<9> const row(held.row);
  bool const isNew = held.state == DBTransaction::kNew;
  if (!held.hasFiles &&
      (isNew ? writer.Put(row, held.GetNodes()) : writer.Patch(row, held.GetNodes(), KModCount)))
    return true;
  writer.Pause();
  HBPosition record;
  if (isNew) {
    record.PutAnchor(rows, row);
  } else {
    record.SetAnchor(rows, row);
    HBSerialKey<9> changes(0);
    record.Get(KModCount, changes, 10);
    changes.IncrementSerialKey(1);
    record.Put(KModCount, changes);
  }
  bool stored = true;
  for (DBRowValues::Value const value : held) {
    HBKey<10> const key = value.GetKey();
    switch (value.GetKind()) {
      case DBRowValues::kBytes:
      case DBRowValues::kBranch:
        record.PutTrees(value.GetTree());
        break;
      case DBRowValues::kInFile: {
        HBKey<255> source;
        source.Concat(table.GetCopyPath(held.row), key);
        stored = record.CopyFrom(copies, source, key, 0, nullptr) && stored;
        break;
      }
      default:
        record.Delete(key);
    }
  }
  return stored;
}

// What a commit brings into one file.
struct FilePart : DBCommitLine::Entry {
  DBFile* file = nullptr;
  std::vector<DBRidList*> lists;                                // of its tables
  std::vector<std::pair<HBSerialKey<5>, DBTableFacts*>> grown;  // tables with new records
  std::function<DBError()> write;
  DBError error;
};

// Parts of several commits have the same tables. Each of them is whole in the file or not there, since all are one
// change.
void WriteParts(std::vector<DBCommitLine::Entry*> const& parts) {
  FilePart const& first = static_cast<FilePart&>(*parts.front());
  for (DBRidList* const list : first.lists) list->Grab();
  HBWholeChange change(first.file);
  std::vector<std::pair<HBSerialKey<5>, DBTableFacts*>> grown;
  for (DBCommitLine::Entry* const entry : parts) {
    FilePart& part = static_cast<FilePart&>(*entry);
    part.error = part.write();
    if (!part.grown.empty()) grown = part.grown;
  }
  for (DBRidList* const list : first.lists) list->Flush(false);
  for (auto const& [table, facts] : grown) facts->StoreRowIds(first.file, table);
  // A disk that fails in the midst of it takes the whole change with it.
  if (DBError const closed = change.End(); closed != 0) {
    for (DBCommitLine::Entry* const entry : parts) static_cast<FilePart&>(*entry).error = closed;
  }
  for (DBRidList* const list : first.lists) list->Release();
}

}  // namespace

// Those that lie in the temporary file. One that can't be read there any more has to show before the first byte of the
// database changes.
DBError DBTransaction::File::CheckLongValues() const {
  HBFile* const copies = fileUser->GetTempFile();
  for (auto const& [key, table] : tables) {
    for (DBHeldRow const& held : table) {
      if (!held.hasFiles) continue;
      for (DBRowValues::Value const value : held) {
        if (value.GetKind() != DBRowValues::kInFile) continue;
        HBKey<255> path;
        path.Concat(table.proxy->GetCopyPath(held.row), value.GetKey());
        HBPosition copy(copies, KNull);
        HBPosition::NodeState const state = copy.Get(path);
        if (state == HBPosition::kBranchNode && copy.GetAnchor(copies, path))
          static_cast<void>(copy.SizeOfBelow());  // which reads all of it
        if (state == HBPosition::kNoNode || !copies->IsOpen()) return kErrorReadWrite;
      }
    }
  }
  return 0;
}

// Indexes are changed by cursors of its own session, and large commits would keep the others waiting.
bool DBTransaction::File::CanBeWrittenByOthers() const {
  constexpr std::size_t kMostRows = 1000;
  if (tables.size() != 1) return false;
  auto const& [key, table] = *tables.begin();
  return !table.proxy->HasOwnRecords() && !table.follower && table.GetCount() <= kMostRows;
}

// Two calls: the records as they are to be, and what has happened to which.
DBError DBTransaction::StoreAtHost(File& file) {
  if (!file.ChangesFile()) return 0;
  DBFileUser& fileUser = *file.fileUser;
  HBTempPosition records(fileUser.GetTempFile());
  HBTempPosition held(fileUser.GetTempFile());
  HBPosition const own(fileUser.GetTempFile(), KNull);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    HBKey<15> items;
    items.Concat(key, KItems);
    HBPosition stored;
    stored.GetAnchor(fileUser.GetMainFile(), items);
    std::string tree;
    for (DBHeldRow const& row : table) {
      HBKey<30> const path = RowKey(key, row.row);
      if (row.state == kDeleted || row.state == kNew) {
        held.Put(path, &row.state, 1);
      } else {
        if (row.IsEmpty()) continue;
        HBPosition fields;
        fields.PutAnchor(held, path);
        for (DBRowValues::Value const value : row) fields.Put(value.GetKey(), nullptr, 0);
      }
      if (row.state == kDeleted) continue;
      HBPosition record;
      record.PutAnchor(records, path);
      if (row.state == kModified) {
        tree.clear();
        if (stored.ReadTree(HBSerialKey<9>(row.row), tree, 1 << 20)) record.PutTrees(tree);
      }
      for (DBRowValues::Value const value : row) {
        HBKey<10> const field = value.GetKey();
        HBKey<255> source;
        source.Concat(path, field);
        if (value.GetKind() == DBRowValues::kInFile) {
          record.CopyFrom(own, source, field, 0, nullptr);
        } else if (value.GetKind() == DBRowValues::kDeleted) {
          record.Delete(field);
        } else {
          record.PutTrees(value.GetTree());
        }
      }
    }
  }
  DBError const error = fileUser.GetHost()->Commit(fileUser, mLockId, records, held,
                                                   mMemory->checksAll && !mMemory->hasLetPass);
  for (TableUse& use : mTables) {
    if (error == 0 && use.fileUser.lock().get() == &fileUser)
      use.isLocked = false;  // he has released all that it had there
  }
  return error;
}

// Of a record as its file has it; 0: it has none. How often it has changed tells less: a file may have lost its last changes, or be
// another copy.
static std::uint64_t GetVersion(DBTableProxy& proxy, std::uint64_t row) {
  constexpr std::size_t kMost = 64 << 10;  // of one value
  HBKey<15> records;
  records.Concat(proxy.GetTableKey(), KItems);
  HBPosition position;
  std::string nodes;
  if (!position.GetAnchor(proxy.GetFileUser().GetMainFile(), records) ||
      !position.ReadTree(HBSerialKey<9>(row), nodes, kMost))
    return 0;
  CRCContext digest;
  digest.Update(nodes.data(), nodes.size());
  CRC const version = digest.Get();
  std::uint64_t first = 0;
  std::memcpy(&first, version.GetBytes(), sizeof first);
  return first | 1;
}

// Those of temporary tables go with their session.
void DBTransaction::ForEachHeld(std::function<void(DBTableProxy&, DBHeldRow const&)> const& visit) const {
  for (auto const& file : mFiles) {
    for (auto const& [key, table] : file->tables) {
      if (IsTempTableKey(key)) continue;
      for (DBHeldRow const& held : table) {
        if (held.state != kNotHeld) visit(*table.proxy, held);
      }
    }
  }
}

std::uint64_t DBTransaction::GetLockedVersion(DBTableProxy& table, std::uint64_t row) const {
  auto const known = mMemory->versions.find({&table, row});
  return known != mMemory->versions.end() ? known->second : GetVersion(table, row);
}

bool DBTransaction::IsLocking(DBRecordCursor const& cursor) const {
  return !mIsInvalid && !cursor.HasAccessFlag(DBCursor::kNoLocking) &&
         !cursor.GetTableProxy().IsForeignTable();
}

void DBTransaction::NoteLockedAtHost(DBTableProxy& proxy, std::uint64_t row) {
  mMemory->versions[{&proxy, row}] = GetVersion(proxy, row);
}

// A host that has begun anew may give the numbers of its new records to others.
DBError DBTransaction::KeepNumbers(Table const& table) {
  std::uint64_t last = 0;
  for (DBHeldRow const& row : table) {
    if (row.state == kNew) last = row.row;
  }
  DBFileUser const& fileUser = table.proxy->GetFileUser();
  auto const reserve = [&](std::uint64_t count, HBSerialKey<9>& first) {
    return fileUser.GetHost()->ReserveRows(
        fileUser, mLockId, table.proxy->GetTableKey(),
        static_cast<std::uint32_t>(std::min<std::uint64_t>(count, UINT32_MAX)), first);
  };
  HBSerialKey<9> next;
  DBError const error = reserve(1, next);
  return error == 0 && next.GetValue() < last ? reserve(last - next.GetValue(), next) : error;
}

// With the lock comes what others have committed; so the record is read after it. A host that is lost again meanwhile says
// nothing about the records.
DBError DBTransaction::RelockRecords() {
  DBError error;
  for (auto const& file : mFiles) {
    DBFileUser& fileUser = *file->fileUser;
    if (!fileUser.IsRemote()) continue;
    DBLockUser const user(fileUser, mLockId);
    unistring const ownName = GetHolderName(fileUser);
    auto const take = [&](DBLockType type, DBLockPathPtr const& path) {
      return LockPatiently(fileUser, ownName,
                           [&] { return DBLockMgr::Get().Lock(type, user, path, 0, nullptr); });
    };
    for (auto& [key, table] : file->tables) {
      if (table.proxy->HasOwnRecords() || error != 0) continue;
      error = take(kDBLockIW, RecordsPath(*table.proxy));
      if (error == 0 && table.made != 0) error = KeepNumbers(table);
      for (DBHeldRow const& row : table) {
        if (row.state == kNotHeld) continue;
        if (error == 0) error = take(kDBLockW, DBLock::MakePath(fileUser, RowKey(key, row.row)));
        if (error != 0) break;
        std::uint64_t const before = row.state == kNew ? 0 : GetLockedVersion(*table.proxy, row.row);
        if (GetVersion(*table.proxy, row.row) != before) error = kErrorLocksLost;
      }
    }
    if (user.IsLost() || !fileUser.IsOpen()) return kErrorHostLost;
  }
  if (error == 0) return 0;
  mIsInvalid = true;
  for (auto const& file : mFiles) {
    if (file->fileUser->IsRemote())
      DBLockMgr::Get().KillAllLocks(DBLockUser(*file->fileUser, mLockId),
                                    file->fileUser->GetMainFile()->GetRemoteSerialNumber(), false);
  }
  return DBLockError::WithCode(error, kErrorLocksLost);  // tells who
}

DBError DBTransaction::Store(File& file) {
  if (file.fileUser->IsRemote()) return StoreAtHost(file);
  FilePart part;
  part.file = file.fileUser->GetMainFile();
  part.write = [&] {
    DBError const error = file.Write();
    part.file->TouchRecordStamp();
    TellOthers(file);
    return error;
  };
  for (auto const& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    part.lists.push_back(&part.file->GetMasterRecList(key));
    if (table.made != 0) part.grown.emplace_back(key, &table.proxy->GetFacts());
  }
  std::sort(part.lists.begin(), part.lists.end(), std::less<>());
  file.Prepare(*this);
  if (!file.ChangesFile()) {  // which may be one that can't be changed
    part.error = part.write();
  } else if (file.CanBeWrittenByOthers()) {
    file.tables.begin()->second.proxy->GetFacts().GetCommitLine().Write(part, WriteParts);
  } else {
    WriteParts({&part});
  }
  return part.error;
}

// Others wait while a commit has the file. So new records are brought into their form before, unless they are too many.
void DBTransaction::File::Prepare(DBTransaction& transaction) {
  constexpr std::size_t kMostBytes = 1 << 20;
  for (auto& [key, table] : tables) {
    for (DBHeldRow& held : table) {
      if (held.state != kNew || held.hasFiles) continue;
      if (table.readyRows.IsFull(kMostBytes)) break;
      table.readyRows.Add(held);
      table.written.Add(held);
      ++table.readyCount;
    }
    if (table.proxy->HasOwnRecords() || table.made == 0) continue;
    transaction.ReturnRowIds(transaction.FindUse(*table.proxy));
    table.proxy->GetFacts().NoteCount(fileUser->GetSessionID(), table.made);
  }
}

DBError DBTransaction::File::Write() {
  for (auto& [key, table] : tables) {
    if (!table.follower) continue;
    static_cast<void>(table.ForEachChange([](DBRecordFollower& follower, DBRecordChange const& change) {
      follower.Follow(change);
      return DBError();
    }));
  }
  DBError error;
  for (auto& [key, table] : tables) error.Set(WriteTable(key, table));
  return error;
}

DBError DBTransaction::File::WriteTable(HBSerialKey<5> const& key, Table& table) {
  constexpr std::size_t kMostBytes = 32 << 10;  // at once, of those that are not ready
  if (table.proxy->IsForeignTable()) return 0;  // their source has them
  DBFile& main = *fileUser->GetMainFile();
  HBPosition const copies(fileUser->GetTempFile(), KNull);
  bool const isTemporary = table.proxy->HasOwnRecords();
  HBFile* const where = isTemporary ? fileUser->GetTempFile() : &main;
  DBRidList* const list = isTemporary ? nullptr : &main.GetMasterRecList(key);
  HBKey<15> records;
  records.Concat(key, KItems);
  HBPosition rows(where, records);
  HBRowWriter writer(rows);
  std::vector<HBSerialKey<9>> deleted;
  DBError error;
  auto const storeRow = [&](DBHeldRow const& held) {
    if (StoreRow(writer, rows, held, copies, *table.proxy)) return;
    // Half a commit must not reach the disk, and a closed file keeps what it had before.
    where->ForceClose(kErrorReadWrite);
    error = kErrorReadWrite;
  };
  table.readyRows.Store(writer, storeRow);
  NewRows made;
  auto const storeMade = [&] {
    made.Store(writer, storeRow);
    made.GiveMemoryBack();
  };
  std::size_t ready = table.readyCount;  // the first ones of their kind
  bool const areAllReady = ready == table.GetCount();
  for (auto at = areAllReady ? table.end() : table.begin(); !(at == table.end()); ++at) {
    DBHeldRow& held = *at;
    if (ready > 0 && held.state == kNew && !held.hasFiles) {
      --ready;
      continue;
    }
    if (held.state == kModified && held.IsEmpty()) continue;
    if (held.isUnlocked && held.state != kDeleted && list && !list->IsSet(HBSerialKey<9>(held.row))) continue;
    table.written.Add(held);
    if (held.state == kDeleted) {
      deleted.emplace_back(held.row);
    } else if (held.state == kNew && !held.hasFiles) {
      if (made.IsFull(kMostBytes)) storeMade();
      made.Add(held);
    } else {
      storeMade();
      storeRow(held);
      held.GiveMemoryBack();
    }
  }
  storeMade();
  for (std::span<HBSerialKey<9> const> left(deleted); !left.empty();) {
    std::size_t const gone = writer.Delete(left);
    if (gone == 0) {
      writer.Pause();
      rows.Delete(left.front());
    }
    left = left.subspan(std::max<std::size_t>(gone, 1));
  }
  for (WrittenRows::Range const& range : table.written.ranges) {
    if (!list || range.state == kModified) continue;
    if (range.state == kNew) {
      list->AddRange(HBSerialKey<9>(range.first), static_cast<std::int64_t>(range.last - range.first + 1));
    } else {
      for (std::uint64_t row = range.first; row <= range.last; ++row) list->Remove(HBSerialKey<9>(row));
    }
  }
  return error;
}

// Others hear of it, unless there are none: as long as the file is held, so that whoever reads something new can know that
// there is news.
void DBTransaction::TellOthers(File& file) {
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    DBTableChanges& others = file.fileUser->GetMainFile()->GetTableChanges(key);
    if (others.HasOthers() && !table.written.ranges.empty()) {
      DBNotifyLists changes;
      for (WrittenRows::Range const& range : table.written.ranges)
        changes.Add(range.first, range.last, kWritten[range.state]);
      others.Add(file.fileUser->GetSessionID(), changes);
    }
    others.CountCommit();
  }
}

void DBTransaction::Release(File& file) {
  for (auto& [key, table] : file.tables) {
    for (DBHeldRow const& held : table) DeleteCopies(*table.proxy, held);
    table.proxy->TouchChangeCount();
    table.proxy->TouchDirtyCount();
  }
}

}  // namespace Velmar
