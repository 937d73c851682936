#include "DBTransaction.h"

#include <algorithm>
#include <functional>
#include <iterator>
#include <optional>
#include <set>

#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"
#include "support/StackObjects.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

DBTransaction::DBTransaction(bool deferLocalNotifications)
    : mId(DBLockMgr::NextTransactionId()),
      mLockId(mId),
      mMemory(std::make_unique<Memory>()),
      mDefersNotices(deferLocalNotifications) {
  StackObjects::Note(this);
}
DBTransaction::DBTransaction(bool deferLocalNotifications, std::uint32_t lockId)
    : DBTransaction(deferLocalNotifications) {
  mLockId = lockId;
}
DBTransaction::~DBTransaction() {
  Abort();
  DeferLocalNotifications(false);
  StackObjects::Forget(this);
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
    std::shared_ptr<DBFileUser> const fileUser = mTables[i].FindFileUser();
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

DBError DBTransaction::Calculate(DBHeldRow& held) {
  return held.hasStale ? GetCalculator(held).Calculate(held) : DBError();
}

DBTransaction::RowState DBTransaction::GetRowState(DBRecordCursor const& cursor) const {
  DBHeldRow const* const held = Find(cursor);
  return held ? static_cast<RowState>(held->state) : kNotHeld;
}

bool DBTransaction::IsHeld(DBFileUser const& fileUser, HBSerialKey<5> const& table) const {
  DBTableAliasCatalog& aliases = fileUser.GetTableAliasCatalog();
  HBSerialKey<5> const baseTable = aliases.GetBaseTableKey(table);
  DBFileUser const& owner = aliases.GetBaseFileUser(table);
  return std::any_of(mFiles.begin(), mFiles.end(), [&](auto const& file) {
    auto const found = file->tables.find(baseTable);
    return found != file->tables.end() && &found->second.proxy->GetFileUser() == &owner &&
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
  Memory::Use const calculating(*held);
  static_cast<void>(Calculate(*held));  // what finds no room has changed, too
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

static HBSerialKey<7> GetPrivilegeSet(DBFileUser const& fileUser) {
  DBPrivileges const* const set = fileUser.GetPrivileges();
  return set ? HBSerialKey<7>(set->GetKey()) : HBSerialKey<7>(KUnknown);
}

std::uint32_t DBTransaction::Table::NoteLogin() {
  if (proxy->HasOwnRecords()) return 0;
  DBFileUser const& fileUser = proxy->GetFileUser();
  std::uint32_t const version = fileUser.GetAccessVersion();
  if (lastLogin != 0 && lastLoginVersion == version) return lastLogin;
  bool const isOfScript = fileUser.IsGivenFullAccess();
  auto const known = std::find_if(logins.begin(), logins.end(), [&](Login const& login) {
    return login.isOfScript == isOfScript && IsSameLogin(login);
  });
  auto const place = static_cast<std::uint32_t>(known - logins.begin());
  if (known == logins.end()) {
    logins.push_back({HBKey<15>(fileUser.GetUserAccountKey()), fileUser.GetUserNameW(),
                      GetPrivilegeSet(fileUser), isOfScript});
  }
  lastLoginVersion = version;
  return lastLogin = place + 1;
}

bool DBTransaction::Table::IsSamePerson(Login const& login) const {
  DBFileUser const& fileUser = proxy->GetFileUser();
  unistring const& name = fileUser.GetUserNameW();
  // A script may have its rights with the key of another account.
  return (login.isOfScript || login.account == fileUser.GetUserAccountKey()) &&
         (login.name == name || login.name.CaseInsensitiveEqual(name));
}

bool DBTransaction::Table::IsSameLogin(Login const& login) const {
  return IsSamePerson(login) &&
         (login.isOfScript || login.privileges == GetPrivilegeSet(proxy->GetFileUser()));
}

bool DBTransaction::Table::IsOfSameLogin(DBHeldRow const& held) const {
  return held.login == 0 || IsSameLogin(logins[held.login - 1]);
}
bool DBTransaction::Table::IsOfSamePerson(DBHeldRow const& held) const {
  return held.login == 0 || IsSamePerson(logins[held.login - 1]);
}

DBHeldRow& DBTransaction::AddRow(DBRecordCursor const& cursor, RowState state) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  if (mSessionId == 0) {
    mSessionId = fileUser.GetSessionID();
    fileUser.GetSession().GetTransactionList().AtomicAddItem(this);
  }
  if (mLastProxy != &proxy || !mLastTable) {
    auto file = std::find_if(mFiles.begin(), mFiles.end(),
                             [&](auto const& known) { return known->fileUser.get() == &fileUser; });
    if (file == mFiles.end()) {
      mFiles.push_back(std::make_unique<File>());
      file = std::prev(mFiles.end());
      (*file)->fileUser = fileUser.shared_from_this();
      (*file)->hostLogin = fileUser.GetHostLogin();
      if (fileUser.GetSessionID() != mSessionId) {
        auto& transactions = fileUser.GetSession().GetTransactionList();
        transactions.AtomicAddItem(this);
        (*file)->isInSession.reset(
            this, [&transactions](DBTransaction* self) { transactions.AtomicRemoveItem(self); });
      }
      if (fileUser.IsRemote()) (*file)->opening = fileUser.GetMainFile()->GetIncarnationID();
    }
    mLastTable = &(*file)
                      ->tables.try_emplace(proxy.GetTableKey(), *this, &proxy, mMemory->rows, mMemory->values)
                      .first->second;
  }
  Table& table = *mLastTable;
  std::size_t const before = table.GetCount();
  DBHeldRow& held = table.Add(cursor.GetRowKey().GetValue());
  mRowCount += table.GetCount() != before;
  if (before == 0 && fileUser.IsRemote()) {
    table.identities = GetCalculator(held).GetIdentities(proxy);
    table.fieldsVersion = GetCalculator(held).GetFieldsVersion(proxy);
  }
  mLastProxy = &proxy;
  mLastRow = held.row;
  mLastHeld = &held;
  CountChange(table, held.state, -1);
  if (held.state == kNotHeld) {
    held.login = table.NoteLogin();
    held.isImported = cursor.mDeferred != nullptr;
  }
  held.state = state;
  CountChange(table, state, 1);
  held.isWhole = state == kNew;
  if (state == kDeleted) {
    DeleteCopies(proxy, held);
    held.Clear();
    held.NoteChange();
  }
  // Formulas and checks may look for it before the sets hear of it, and at a host these never do.
  if (state != kModified) proxy.NoteRow(cursor.GetRowKey(), state == kNew);
  if (cursor.mDeferred) mDefersDependencies = true;  // an import goes on behind a commit
  proxy.TouchDirtyCount();
  return held;
}

// Records that it holds: they go from all sets at once, which have them again when this is taken back.
void DBTransaction::DeleteHeld(DBRecordCursor& cursor, std::vector<std::uint64_t> const& rows) {
  MemoryReserve const reserve;  // some would be deleted with the next commit, and their sets still have them
  DBTableProxy& proxy = cursor.GetTableProxy();
  std::optional<DBTempRidList> many;  // one row needs no list, and who stands on it goes on from there
  if (rows.size() > 1) many.emplace(proxy.GetFileUser());
  Table* table = nullptr;
  std::vector<HBSerialKey<9>> made;
  for (std::uint64_t const number : rows) {
    HBSerialKey<9> const key(number);
    cursor.Set(key);
    if (!IsHeld(cursor)) continue;  // whoever has heard of another table's has given it up
    if (IsNew(cursor)) {
      made.push_back(key);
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
  // Only then does anybody hear of one: he may give up all of them, or commit them.
  bool const defers = std::exchange(mDefersNotices, true);
  for (HBSerialKey<9> const& key : made) {
    cursor.Set(key);
    static_cast<void>(RemoveRow(cursor));
  }
  if (!defers) FindUse(proxy).notices = 0;
  mDefersNotices = defers;
  for (std::uint64_t const number : rows) {
    HBSerialKey<9> const key(number);
    NotifyDataChange(proxy, kRowsWent, &key, nullptr);
  }
}

DBError DBTransaction::RemoveRow(DBRecordCursor const& cursor) {
  if (IsFixed()) return kErrorInUse;
  DBHeldRow* const held = Find(cursor);
  if (!held) return kErrorNoRecord;
  for (auto const& file : mFiles) {
    auto const table = file->tables.find(cursor.GetTableProxy().GetTableKey());
    if (table == file->tables.end() || table->second.proxy != &cursor.GetTableProxy()) continue;
    DropRow(*file, table->second, *held);
    break;
  }
  if (mRowCount == 0) mIsInvalid ? Reset() : ReleaseIfIdle();
  return 0;
}

// Whoever hears of it may change the record again, or give up all of them.
void DBTransaction::DropRow(File& file, Table& table, DBHeldRow& held) {
  DBTableProxy& proxy = *table.proxy;
  HBSerialKey<9> const row(held.row);
  if (held.state == kNew) {
    // Sorted sets look for its place, which may take long enough for another click of its user.
    std::uint32_t const id = mId;
    held.isLeaving = true;  // others' commits have the table list its records anew
    {
      Memory::Use const use(*this);
      proxy.PruneRecordSets(row);
    }
    if (mId != id || table.Find(row.GetValue()) != &held) return;
  }
  std::uint32_t const notice = Revert(file, table, held);
  table.Remove(held.row);
  mLastProxy = nullptr;  // sets have perhaps asked for it
  --mRowCount;
  if (notice != 0) NotifyDataChange(proxy, notice, &row, nullptr);
}

// All at once, and while they still have the values by which sorted sets find them.
void DBTransaction::PruneNewRows(File const& file, Table const& table) {
  if (table.made == 0) return;
  DBTempRidList made(*file.fileUser);
  for (DBHeldRow& held : table) held.isLeaving = held.state == kNew;
  for (DBHeldRow const& held : table) {
    if (held.state != kNew) continue;
    HBSerialKey<9> const row(held.row);
    if (table.made == 1) return table.proxy->PruneRecordSets(row);  // who stands on it goes on from there
    made.Add(row);
  }
  table.proxy->PruneRecordSets(made);
}

// Its copy goes, the sets have a deleted one again, and others may change it. Answers what there is to tell.
std::uint32_t DBTransaction::Revert(File& file, Table& table, DBHeldRow& held) {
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
  if (state == kNew && !isTemporary) proxy.TouchChangeCount();  // found sets that were put away still have it
  constexpr std::uint32_t kNotices[] = {0, kRowsWent, kFieldsChanged, kRowsCame};
  std::uint32_t const notice = isChanged ? kNotices[state] : 0;
  if (isTemporary || state == kNew || !proxy.GetRowLocks().Unlock(held.row, mId)) return notice;
  if (mLeavesLocks || (mIsEnding && fileUser.IsRemote())) return notice;
  static_cast<void>(DBLockMgr::Get().Unlock(DBLockUser(fileUser, mLockId),
                                            DBLock::MakePath(fileUser, RowKey(proxy.GetTableKey(), held.row)),
                                            kDBLockAny, 0, DBMesgAddr::sNoAddress));
  return notice;
}

void DBTransaction::Abort() {
  if (mIsEnding) return;  // somebody hears of it
  if (mIsCommitting || mMemory->uses != 0) {
    mIsGivenUp = true;
    return;
  }
  MemoryReserve const reserve;  // it comes with the end of the transaction, too, which can't fail
  while (!mUndo.empty()) {
    std::function<void()> const undo = std::move(mUndo.back());
    mUndo.pop_back();
    TellApplication(undo);
  }
  if (mRowCount != 0) mAbortedRows = mRowCount;
  mIsEnding = true;
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      PruneNewRows(*file, table);
      // Neighbours' locks stand side by side: those at the end go without moving others.
      table.ForEachBackwards([&, &rows = table](std::uint64_t row) {
        std::uint32_t const notice = Revert(*file, rows, *rows.Find(row));
        HBSerialKey<9> const key(row);
        if (notice != 0) NotifyDataChange(*rows.proxy, notice, &key, nullptr);
      });
    }
  }
  Reset();
}

// After a failure, or when its last record was given up: what it has reserved stays with it.
void DBTransaction::ReleaseIfIdle() {
  bool const hasReserved =
      std::any_of(mTables.begin(), mTables.end(), [](TableUse const& use) { return !use.keyLogins.empty(); });
  if (mRowCount == 0 && !hasReserved && !mIsInvalid) Reset();
}

void DBTransaction::Reset() {
  if (mIsCommitting || mMemory->uses != 0) return;  // its end does it
  mLastProxy = nullptr;
  std::vector<std::shared_ptr<DBFileUser>> sweptFiles;
  if (std::exchange(mReleasesContainers, false) || mMemory->values.HasKept()) {
    for (auto const& file : mFiles) sweptFiles.push_back(file->fileUser);
  }
  ReleaseTables(kOfAll);
  if (DBSession* const session = mSessionId ? DBSession::GetSessionFromID(mSessionId) : nullptr)
    session->GetTransactionList().AtomicRemoveItem(this);
  mSessionId = 0;
  mRowCount = 0;
  mFiles.clear();
  mMemory->rows.Release();
  mMemory->values.Release();
  mMemory->versions.clear();
  mMemory->isHidden.clear();
  mMemory->permits.Forget();
  mIsInvalid = mIsEnding = mDefersDependencies = false;
  mId = mLockId = DBLockMgr::NextTransactionId();
  for (auto const& fileUser : sweptFiles) DBContainerStore::Get().Sweep(*fileUser);
}

// --- Tables ------------------------------------------------------------------------------------------------

DBTransaction::TableUse& DBTransaction::FindUse(DBTableProxy& proxy) {
  for (TableUse& use : mTables) {
    if (use.proxy == &proxy && use.table == proxy.GetTableKey() && !use.fileUser.expired()) return use;
  }
  std::erase_if(mTables, [](TableUse const& use) { return !use.FindFileUser(); });
  mTables.push_back({proxy.GetFileUser().weak_from_this(), &proxy, proxy.GetTableKey()});
  return mTables.back();
}

std::shared_ptr<DBFileUser> DBTransaction::TableUse::FindFileUser() const {
  std::shared_ptr<DBFileUser> found = fileUser.lock();
  bool const isThere = found && (!IsTempTableKey(table) || found->FindTableProxy(table) == proxy);
  return isThere ? found : nullptr;
}

// As long as it works in a table, nobody changes that as a whole.
DBError DBTransaction::LockTable(DBTableProxy& proxy) {
  if (IsFixed()) return kErrorInUse;
  DBFileUser& fileUser = proxy.GetFileUser();
  // Two uses of one file would wait for each other's locks, and store their parts one by one. But a guest has a session here for each of
  // his files.
  if (mSessionId != 0 && mSessionId != fileUser.GetSessionID() &&
      (mFiles.empty() ||
       !DBLockUser(*mFiles.front()->fileUser, mLockId).IsSameSession(DBLockUser(fileUser, mLockId))))
    return kErrorNotPossible;
  if (proxy.HasOwnRecords()) return 0;
  Silence::EndOwn();
  TableUse& use = FindUse(proxy);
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
  MemoryReserve const reserve;  // until somebody knows of the lock
  if (DBError const error = LockRecords(proxy, user); error != 0) return error;
  // Now that nobody can change the table: it may be another one than before, or gone.
  fileUser.FollowSchema();
  if (DBError const error = proxy.GetStatus(); error != 0) {
    static_cast<void>(
        DBLockMgr::Get().Unlock(user, RecordsPath(proxy), kDBLockIW, 0, DBMesgAddr::sNoAddress));
    return error;
  }
  use.isLocked = true;
  proxy.GetRowLocks().Begin(user, mId);
  return 0;
}

void DBTransaction::ReleaseTables(Released which) {
  std::set<DBFileUser const*> hosted;
  for (TableUse& use : mTables) {
    std::shared_ptr<DBFileUser> const fileUser = use.FindFileUser();
    if (!fileUser || !fileUser->GetMainFile()) continue;
    if (which == kOfStored && std::any_of(mFiles.begin(), mFiles.end(), [&](auto const& file) {
          return file->fileUser == fileUser && file->IsHeld();
        }))
      continue;
    bool const isRemote = fileUser->IsRemote();
    if (fileUser->HasFile() && !isRemote) ReturnRowIds(use);
    use.keyLogins.clear();
    bool const isLocked = std::exchange(use.isLocked, false);
    if (isRemote) {
      use.proxy->GetRowLocks().End(mId);
      use.nextRow = use.endOfRows;
      // A single call drops whatever it still has there, also when a full disk has closed what is here of the file.
      if (isLocked && hosted.insert(fileUser.get()).second)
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
    for (std::uint64_t const row : moved) {
      if (mLeavesLocks) break;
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
  mFreeSpace = DBLockMgr::Get().GetFreeSpace(file.GetSerialNumber());
  if (mFreeSpace >= least) return 0;
  DBLockMgr::SendLowDiskEvent(file, mFreeSpace);
  return kErrorDiskFull;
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

}  // namespace Velmar
