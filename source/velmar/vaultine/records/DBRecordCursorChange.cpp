#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "DBUserAccount.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/DBCascader.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

namespace {

bool BeginsNumber(char16_t c) noexcept { return (c >= u'0' && c <= u'9') || c == u'.' || c == u','; }

// Numbers may be typed with full-width digits, signs and separators, and with a dash for the minus. All else of their text
// stays as it was entered.
void CleanDigits(DBData& value) {
  if (value.IsTyped(kDataNumber)) return;
  bool isBeforeNumber = false;
  for (std::uint32_t i = value.GetAsText().GetLength(); i-- > 0;) {
    char16_t const c = value.GetAsText().View()[i];
    bool const isWide = (c >= 0xFF10 && c <= 0xFF19) || (isBeforeNumber && c >= 0xFF0B && c <= 0xFF0E);
    bool const isMinus = i == 0 && isBeforeNumber && c >= 0x2010 && c <= 0x2015;
    char16_t const plain = isWide ? static_cast<char16_t>(c - 0xFEE0) : isMinus ? u'-' : c;
    if (plain != c) value->Replace(i, 1, std::u16string_view(&plain, 1));
    isBeforeNumber = BeginsNumber(plain);
  }
}

// Whether a plain field takes a value as it is. Numbers are what a field asks for that wants nothing else.
bool IsTakenAsItIs(DBData const& value, DBField const& field, DBDataType type) {
  if (type == kDataDate) return value.GetNativeType() == type && value.IsTyped(type);
  if (type != kDataNumber) return true;
  bool const isNumber = value.IsTyped(type) && value.GetAsNumber().LastParsingResults() == FixPt::kNumber;
  return isNumber || field.GetFieldDefinition().validation == 0;
}

// Whether each new record gets a key by it that no other one has.
bool IsEnteredAsId(DBField const& field) {
  if (!field.HasOptions(DBField::kEnterCalculation) || field.HasOptions(DBField::kReplaceExisting))
    return false;
  DBCalcFormula const* const formula = field.GetCalculationCode(DBField::kEntryFormula);
  return formula && DBFieldSources(field.GetFileUser(), *formula).MakesId();
}

// Who uses a temporary table may give its records ids of his own, in any order.
bool IsTaken(DBTableProxy& table, HBSerialKey<9> const& row) {
  return table.GetMasterRecList().IsSet(row) || table.IsHeld(row.GetValue());
}

// Nobody else knows such a record, and so it has no lock. But another transaction of its user may hold it.
DBError CheckTemporaryRow(DBTableProxy& table, HBSerialKey<9> const& row) {
  if (table.IsHeld(row.GetValue())) return kErrorRecordInUse;
  return table.GetMasterRecList().IsSet(row) ? DBError() : DBError(kErrorNoRecord);
}

// Where a cursor changes a record. Whoever hears of that, or is asked about it, may take the cursor elsewhere.
class Place {
public:
  explicit Place(DBRecordCursor& cursor)
      : mCursor(cursor), mSet(cursor.GetRecordSet()), mRow(cursor.GetRowKey()) {}
  void GoBack() const {
    if (mCursor.GetRowSet() != mSet.get()) mCursor.SetRecordSet(mSet);
    mCursor.Set(mRow);
  }

private:
  DBRecordCursor& mCursor;
  std::shared_ptr<DBRecordSet> const mSet;
  HBSerialKey<9> const mRow;
};

}  // namespace

DBDependents& DBRecordCursor::GetDependencies() const {
  if (mDependencies) return *mDependencies;
  MemoryReserve const reserve;  // the record may have a value already that others follow
  mDependencies = std::make_unique<DBDependents>(const_cast<DBRecordCursor&>(*this));
  return *mDependencies;
}

bool DBRecordCursor::DeferDependencies(DBTransaction& transaction, HBPosition& fields,
                                       bool entersChanges) const {
  if (entersChanges) fields.Put(KModification, nullptr, 0);
  std::vector<HBSerialKey<5>> changed;
  HBPosition list(fields);
  HBKey<255> field;
  for (list.GetBegin(); list.GetNext(field) != HBPosition::kNoNode;) changed.emplace_back(field);
  mDeferred = std::make_unique<DBTempDependents>(const_cast<DBRecordCursor&>(*this), changed);
  transaction.mDefersDependencies = true;
  return mDeferred->HasDependencies();
}

// Nobody is told here: what can't be done now the commit tries again, and tells why not.
void DBRecordCursor::DoDeferredDependencies(DBTransaction& transaction) const {
  if (!mDeferred) return;
  DBHeldRow const* const before = transaction.Find(*this);
  unsigned const keeps = before && before->hasNumbers ? DBDependents::kKeepNumbers : 0u;
  DBError error = mDeferred->Eval(transaction, DBDependents::kOnModify | keeps);
  if (!mDeferred) return;  // whoever heard of it has taken the cursor elsewhere
  if (!mFileUser->HasFile()) error = mFileUser->WhyClosed();
  DBHeldRow* const held = transaction.Find(*this);
  if (!held) return;
  if (error == 0) held->hasNumbers = held->state == DBTransaction::kNew;
  auto& table = static_cast<DBTransaction::Table&>(held->rows);
  table.unfollowed.erase(held->row);
  table.unfinished.erase(held->row);
  if (error != 0)
    table.unfinished.emplace(held->row, DBTransaction::Table::Unfinished{*this, mDeferred->GetChanged()});
}

void DBRecordCursor::ResetDependencies() const {
  auto const leave = [](auto& dependents) {
    if (dependents && dependents->Leave()) static_cast<void>(dependents.release());
    dependents.reset();
  };
  leave(mDeferred);
  leave(mDependencies);
}

// --- Records for change ------------------------------------------------------------------------------------

DBError DBRecordCursor::OpenRow(DBTransaction& transaction) {
  if (DBError const error = HoldRow(transaction, kToChangeAtOnce); error != 0) return error;
  DBError const error = SetupRow();
  if (error == 0) mHeldBy = transaction.GetId();
  return error;
}

// Whether its host was lost since somebody had that login, also when another session has found him again: what was locked there is so no
// more, and what was read of it since may not be all.
static bool IsLostSince(std::uint32_t hostLogin, DBTableProxy const& table) {
  DBFileUser const& fileUser = table.GetFileUser();
  return fileUser.IsRemote() && !table.HasOwnRecords() &&
         (!fileUser.HasFile() || fileUser.GetHostLogin() != hostLogin);
}

// Who holds a record may go on, also when a rule no longer lets him in since he has changed it. Somebody else who has taken his place, or he
// himself with another privilege set, may do what he may do with the record as it is stored. What was entered before stays.
DBError DBRecordCursor::GetHeldAccess(DBHeldRow const& held) const {
  if (HasAccessFlag(kEvaluatingDependents) ||
      static_cast<DBTransaction::Table const&>(held.rows).IsOfSameLogin(held))
    return 0;
  if (held.state == DBTransaction::kNew) return GetCreateAccess();
  DBRecordCursor stored(*this);
  stored.SetAccessFlags(static_cast<std::uint16_t>((mFlags & ~kCheckedAccess) | kInFile));
  return stored.IsWriteable() ? DBError() : DBError(kErrorNoRecordAccess);
}

// For something else than before, perhaps.
DBError DBRecordCursor::HoldAgain(DBHeldRow& held, HoldPurpose purpose) {
  if (purpose == kToDelete) {
    bool const isChanged = held.state == DBTransaction::kModified && !held.IsEmpty();
    if (!isChanged || !mFileUser->IsRemote() || mProxy->HasOwnRecords()) return 0;
    DBRecordCursor stored(*this);  // its host never hears how it has changed before it goes
    stored.SetAccessFlags(GetAccessFlags() | kInFile);
    return stored.IsDeleteable() ? DBError() : DBError(kErrorNoRecordAccess);
  }
  if (DBError const error = GetHeldAccess(held); error != 0) return error;
  if (!held.isToDelete) return 0;
  ResetState();
  if (!IsWriteable()) return kErrorNoRecordAccess;
  held.isToDelete = false;
  return 0;
}

// Its new values stay with the transaction. Some may delete what they may not change, and others the reverse.
DBError DBRecordCursor::HoldRow(DBTransaction& transaction, HoldPurpose purpose) {
  if (transaction.IsFixed()) return kErrorInUse;
  std::uint32_t const hostLogin = mFileUser->GetHostLogin();
  DBHeldRow* const former = transaction.Find(*this);
  if (!mFileUser->HasFile()) return mFileUser->WhyClosed();
  if (former && former->state == DBTransaction::kDeleted) return kErrorNoRecord;
  if (purpose == kToDelete && !IsDeleteable()) return RowExists() ? kErrorNoRecordAccess : kErrorNoRecord;
  if (former && former->state != DBTransaction::kNotHeld) return HoldAgain(*former, purpose);
  // Whoever has begun something ends it, also an edit of fields that these records follow.
  if (mFileUser->IsAboutToClose() && !HasAccessFlag(kNoLocking)) return kErrorFileClosed;
  mProxy->FollowReplacedRows();
  if (!mRow.IsKnownKey()) return kErrorNoRecord;
  MemoryReserve const reserve;  // until the transaction knows of the lock, which would stay
  DBError error = mProxy->HasOwnRecords() ? transaction.LockTable(*mProxy) : LockRow(transaction, purpose);
  if (error == 0 && mProxy->IsForeignTable()) error = CheckExternalRow(purpose);
  if (error == 0 && IsTempTableKey(mProxy->GetTableKey())) error = CheckTemporaryRow(*mProxy, mRow.GetKey());
  if (error != 0) {
    transaction.ReleaseIfIdle();
    return mFileUser->IsOpen() ? error
                               : mFileUser->WhyClosed();  // without its host nobody knows what is missing
  }
  bool const isAtHand =
      mIsSetUp && !mWorking && !HasAccessFlag(kInFile) && mTableStamp == mProxy->GetDirtyCount();
  DBHeldRow& held = transaction.AddRow(*this, DBTransaction::kModified);
  mProxy->GetNotifications().GetOwnEntries().NoteHeldRow();
  if (IsLostSince(hostLogin, *mProxy)) {
    static_cast<void>(transaction.RemoveRow(*this));
    return kErrorHostLost;
  }
  held.isToDelete = purpose == kToDelete;
  held.isUnlocked = HasAccessFlag(kNoLocking);
  if (held.isUnlocked) held.isFinished = true;  // no person has changed it
  if (isAtHand) {
    mWorking = &held;
    mTableStamp = mProxy->GetDirtyCount();
  }
  return 0;
}

// Under its lock no transaction has other values for it.
bool DBRecordCursor::ReadLocked() {
  mFileStamp = mFileUser->GetMainFile()->GetRecordStamp();
  if (!ReadStored()) return false;
  mAskedFor.clear();
  mWorking = nullptr;
  mTableStamp = mProxy->GetDirtyCount();
  return mIsSetUp = true;
}

// Its source has no locks for as long as a person thinks. What others change meanwhile shows at the commit, which compares the
// record as it is read now with what the source has then.
DBError DBRecordCursor::CheckExternalRow(HoldPurpose purpose) {
  if (mProxy->IsHeld(mRow.GetKey().GetValue())) return kErrorRecordInUse;  // by another transaction of his
  ResetState();
  if (DBError const error = SetupRow(); error != 0) return error;
  bool const mayDo = purpose == kToDelete ? IsDeleteable() : IsWriteable();
  return mayDo ? DBError() : DBError(kErrorNoRecordAccess);
}

// As the lock manager tells it.
HBKey<10> DBRecordCursor::CountStoredChanges() const {
  HBPosition root(mFileUser->GetMainFile(), KNull);
  HBKey<30> const record(GetKeyPath());
  HBKey<30> path(record);
  path.Append(KModCount);
  HBKey<10> count(KNull);
  if (root.Get(path, count) == HBPosition::kNoNode && root.NodeExists(record)) count = KBegin;
  return count;
}

DBError DBRecordCursor::LockRow(DBTransaction& transaction, HoldPurpose purpose) {
  if (Error reason; mFileUser->GetMainFile()->IsReadOnly(reason))
    return reason != 0 ? DBError(reason) : DBError(kErrorNoRecordAccess);
  // Without locks: the caller has the table.
  auto const mayDo = [&] { return purpose == kToDelete ? IsDeleteable() : IsWriteable(); };
  Place const here(*this);  // with a host's lock comes what others have changed
  DBError error = HasAccessFlag(kNoLocking) ? DBError() : transaction.LockTable(*mProxy);
  here.GoBack();
  if (error == 0) error = transaction.CheckFreeSpace(*mFileUser->GetMainFile());
  if (error != 0) return error;
  if (HasAccessFlag(kNoLocking)) {
    // Another transaction of the session would have the same values.
    if (mProxy->FindWorkingValues(mRow.GetKey())) return kErrorRecordInUse;
    return !RowExists() ? kErrorNoRecord : mayDo() ? DBError() : DBError(kErrorNoRecordAccess);
  }
  std::uint64_t const row = mRow.GetKey().GetValue();
  // A new one of another transaction of his, which has no lock, since nobody else knows it.
  if (mProxy->IsHeld(row) &&
      !mFileUser->GetMainFile()->GetMasterRecList(mProxy->GetTableKey()).IsSet(mRow.GetKey()))
    return kErrorRecordInUse;
  DBRowLocks& locks = mProxy->GetRowLocks();
  std::uint32_t const holder = transaction.GetId();
  DBLockUser const user(*mFileUser, transaction.GetLockId());
  auto const path = [&] { return DBLock::MakePath(*mFileUser, GetKeyPath()); };
  DBHost* const host = mFileUser->GetHost();
  if (host || !locks.TryLock(row, holder)) {
    // Somebody has it, or may have it: the lock manager knows, and tells who. With a host's lock comes how often the record has
    // changed there: what he tells of it may be on its way to another thread.
    HBKey<255> changes(KNull);
    DBLockArgs const wantsChanges(*mFileUser, &changes);
    error = DBLockMgr::Get().Lock(kDBLockW, user, path(), kNoTimeLimit, host ? &wantsChanges : nullptr);
    here.GoBack();
    if (error == kErrorLockConflict) error = DBLockError::WithCode(error, kErrorRecordInUse);  // tells who
    if (error != 0) return error;
    // He may also have deleted the record, or have stored or given up the transaction, and the lock has gone with that.
    if (transaction.GetId() != holder || transaction.Find(*this)) return HoldRow(transaction, purpose);
    locks.NoteMoved(row, holder);
    if (host && !(changes == CountStoredChanges())) host->NoteChanged(mProxy->GetTableKey(), mRow.GetKey());
    if (host) mFileUser->FollowSchema();  // the answer brought what others have edited before
  }
  ResetState();  // it may have changed since it was read
  if (!(purpose == kToChangeAtOnce ? ReadLocked() : RowExists())) {
    error = kErrorNoRecord;
  } else if (!mayDo()) {
    error = kErrorNoRecordAccess;
  }
  if (error == 0 && host) transaction.NoteLockedAtHost(*mProxy, row);
  if (error != 0 && locks.Unlock(row, transaction.GetId()))
    static_cast<void>(DBLockMgr::Get().Unlock(user, path(), kDBLockW, 0, DBMesgAddr::sNoAddress));
  return error;
}

DBError DBRecordCursor::GetCreateAccess(DBCursor const* source) const {
  if (DBError const error = mRowSet->GetStatus(); error != 0) return error;
  // A copy tells all that the record holds.
  if (auto const* const record = dynamic_cast<DBRecordCursor const*>(source)) {
    if (DBError const error = record->GetReadAccess(); error != 0) return error;
  }
  HBSerialKey<5> const& table = mProxy->GetTableKey();
  if (IsTempTableKey(table)) return mFileUser->HasSession() ? DBError() : mFileUser->WhyClosed();
  if (!mFileUser->HasFile()) return mFileUser->WhyClosed();
  if (Error reason; !mProxy->IsForeignTable() && mFileUser->GetMainFile()->IsReadOnly(reason))
    return reason != 0 ? DBError(reason) : DBError(kErrorNoRecordAccess);
  if (HasAccessFlag(kIgnorePrivileges) || mFileUser->HasGlobalAccess()) return 0;
  return DBAccess(*mFileUser, table).GetRowAccessLevel(DBAccess::kCreate) == DBAccess::kAllRows
             ? 0
             : kErrorNoRecordAccess;
}

// They are the transaction's until it ends.
DBError DBRecordCursor::ReserveRows(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count) {
  HBSerialKey<5> const& table = mProxy->GetTableKey();
  if (IsTempTableKey(table)) {
    HBPosition node(mFileUser->GetTempFile(), KNull);
    if (!node.NodeExists(table)) return kErrorNoTable;
    node.SetAnchor(node, table);
    first.GenerateSerialKey(node, count);
    return 0;
  }
  if (DBDataSource* const source = mProxy->GetForeignDataSource())
    return source->CreateRecords(table, count, first);
  if (DBError const error = transaction.LockTable(*mProxy); error != 0) return error;
  if (DBHost* const host = mFileUser->GetHost()) {
    if (DBError const error = host->ReserveRows(*mFileUser, transaction.GetLockId(), table, count, first);
        error != 0)
      return error;
    mProxy->GetRowLocks().Reserve(count, transaction.GetId(), [&] { return first.GetValue(); });
    return 0;
  }
  auto const take = [&](std::uint32_t rows) {
    return mProxy->GetFacts().TakeRowIds(mFileUser->GetMainFile(), table, rows);
  };
  static_cast<void>(take(0));  // what it reads in the file it has then
  first =
      HBSerialKey<9>(mProxy->GetRowLocks().Reserve(count, transaction.GetId(), [&] { return take(count); }));
  return 0;
}

// --- New records -------------------------------------------------------------------------------------------

DBError DBRecordCursor::Create(DBTransaction& transaction, DBCursor const* source, bool atEnd) {
  std::uint32_t const hostLogin = mFileUser->GetHostLogin();
  if (DBError const error = GetCreateAccess(source); error != 0) return error;
  // Nobody else knows the record before the commit: only the table as a whole must stay as it is.
  if (DBError const error = transaction.LockTable(*mProxy); error != 0) return error;
  if (!mProxy->HasOwnRecords()) {
    if (DBError const error = transaction.CheckFreeSpace(*mFileUser->GetMainFile()); error != 0) return error;
  }
  // A transaction that makes many records takes their ids in blocks. Those of a host take a call each.
  std::uint32_t const mostAtOnce = mFileUser->IsRemote() ? 1024 : 64;
  DBTransaction::TableUse& use = transaction.FindUse(*mProxy);
  HBSerialKey<9> row;
  do {
    if (use.nextRow == use.endOfRows) {
      bool const isFirst = use.blockSize == 0 && !mProxy->HasOwnRecords();
      std::uint32_t const usual = isFirst ? mProxy->GetFacts().GetUsualCount(mFileUser->GetSessionID()) : 0;
      use.blockSize = usual != 0 ? usual : std::clamp<std::uint32_t>(use.blockSize * 2, 1, mostAtOnce);
      HBSerialKey<9> first;
      if (DBError const error = ReserveRows(transaction, first, use.blockSize); error != 0) return error;
      use.nextRow = first.GetValue();
      use.endOfRows = use.nextRow + use.blockSize;
      // The host's answer brought what others have edited since: the record begins with what its fields enter by now.
      if (mFileUser->IsRemote() && mFileUser->FollowSchema()) {
        if (DBError const error = GetCreateAccess(source); error != 0) return error;
      }
    }
    row = use.nextRow++;
  } while (IsTempTableKey(mProxy->GetTableKey()) && IsTaken(*mProxy, row));
  return MakeRow(transaction, row, hostLogin, source, atEnd);
}

DBError DBRecordCursor::CreateKeys(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count) {
  if (mProxy->HasOwnRecords()) return kErrorNotAvailable;
  std::uint32_t const hostLogin = mFileUser->GetHostLogin();
  DBError error = GetCreateAccess();
  if (error == 0) error = transaction.LockTable(*mProxy);
  if (error == 0) error = ReserveRows(transaction, first, count);
  if (error != 0) return error;
  DBTransaction::TableUse& use = transaction.FindUse(*mProxy);
  auto const next = use.keyLogins.upper_bound(first.GetValue());
  if (next == use.keyLogins.begin() || std::prev(next)->second != hostLogin)
    use.keyLogins[first.GetValue()] = hostLogin;
  return 0;
}

namespace {

// What a new record gets of the values of another one.
class CopiedValues {
public:
  explicit CopiedValues(DBRecordCursor const& made)
      : mMade(made),
        mTable(made.GetTableProxy()),
        mFileUser(made.GetRecordFileUser()),
        mHasContainers(mTable.GetFieldCatalog().Test(DBFieldCatalog::kHasContainerList)) {}

  // Long ones lie in the file, below the path of their record.
  void Copy(DBHeldRow& to, bool getsNumbers, DBRowValues const& values, HBFile* file,
            HBKey<30> const& source) {
    for (DBRowValues::Value const value : values) {
      HBKey<10> const key = value.GetKey();
      if (key == KModCount) continue;
      DBField const field(mTable.GetFieldCatalog(), DBFieldSpec(key).GetFieldKey());
      if (field.HasOptions(DBField::kUnmodifiable)) continue;
      if (key == field.GetKey() && GetsAnother(field, getsNumbers)) {
        mNumbers.emplace(key);
      } else if (value.GetKind() == DBRowValues::kInFile) {
        // A commit refuses a long value that is not there.
        if (CopyNodes(key, file, source) || IsLost(key, KUnknown)) to.Set(key, DBRowValues::kInFile);
      } else if (value.GetKind() == DBRowValues::kDeleted) {
        to.Delete(key);
      } else if (!mHasContainers || field.GetDataType() != kDataContainer || KeepPicture(to, key, value)) {
        to.SetTree(key, value.GetTree());
      } else if (mFileUser.IsRemote() &&
                 !field.HasAnyOfOptions(DBField::kEnterCalculation | DBField::kLookup)) {
        to.NoteMissingFunction(
            field.GetKey());  // it is hidden from its user, and the host enters what follows
      }
    }
  }

  // Somebody has deleted something of the source since it was read. What it still names when it is read anew is lost.
  bool IsToBeRepeated() noexcept { return std::exchange(mIsOutdated, false); }
  // Ids that stay with the original.
  std::set<HBSerialKey<5>> const& GetNumbers() const noexcept { return mNumbers; }

private:
  // It is entered, a number with the commit. Until then all that belongs to the original would belong to the copy, too.
  bool GetsAnother(DBField const& field, bool getsNumbers) const {
    if (getsNumbers && field.HasOptions(DBField::kEnterSerialOnCommit)) return true;
    HBSerialKey<5> const key(field.GetKey());
    return mMade.IsAutoEntryEnabled() && mMade.IsAutoEntryEnabled(&key) && IsEnteredAsId(field);
  }

  bool CopyNodes(HBKey<10> const& key, HBFile* file, HBKey<30> const& source) const {
    HBPosition record;
    HBPosition target;
    target.SetAnchor(mFileUser.GetTempFile(), mTable.GetCopyPath(mMade.GetRowKey().GetValue()));
    return record.GetAnchor(file, source) && target.CopyFrom(record, key, key, 0, nullptr);
  }

  // From these very nodes: the cursor may read newer ones. False: it is lost, or its host has it for the copy.
  bool KeepPicture(DBHeldRow& to, HBKey<10> const& key, DBRowValues::Value const& value) {
    DBTempDataPtr container;
    static_cast<void>(
        value.GetKind() == DBRowValues::kBytes
            ? container->LoadBytes(mFileUser, value.GetBytes(), kDataContainer)
            : container->LoadTree(mFileUser, value.GetTree(), kDataContainer, DBData::kAllParts));
    container->BindContainer(mFileUser, mTable.GetTableKey());
    DBBinaryData const& picture = container->GetBinaryData();
    HBSerialKey<5> const entry(picture.GetKey());
    if (!(entry == KUnknown) && !picture.GetStored() && IsLost(key, entry)) return false;
    // Its host keeps it, too: the source may get another one before this is committed.
    if (picture.GetStored() && mFileUser.IsRemote() &&
        DBHostContainers::Get().Keep(mFileUser, mTable.GetTableKey(), entry) != 0) {
      // Others of this process may see what is hidden from its user.
      if (mFileUser.GetFieldAccess(mTable.GetTableKey(), DBFieldSpec(key).GetFieldKey()) ==
          DBField::kNoAccess)
        return false;
      static_cast<void>(IsLost(key, entry));
    }
    to.Keep(picture.GetStored());
    return true;
  }

  bool IsLost(HBKey<10> const& value, HBSerialKey<5> const& entry) {
    if (!mMissing.emplace(value, entry).second) return true;
    mIsOutdated = true;
    return false;
  }

  DBRecordCursor const& mMade;
  DBTableProxy& mTable;
  DBFileUser& mFileUser;
  bool const mHasContainers;
  std::set<std::pair<HBKey<10>, HBSerialKey<5>>> mMissing;  // with the entry of a container
  std::set<HBSerialKey<5>> mNumbers;
  bool mIsOutdated = false;
};

}  // namespace

void DBRecordCursor::CopyValues(DBRecordCursor const& source) {
  CopiedValues copied(*this);
  for (;;) {
    if (source.SetupRow() != 0 || SetupRow() != 0) return;
    if (source.mWorking) DBTransaction::Calculate(*source.mWorking);
    bool const getsNumbers = !mWorking->isImported;
    if (!source.mWorking || !source.mWorking->isWhole)
      copied.Copy(*mWorking, getsNumbers, source.GetStored(), mProxy->GetRecordFile(), source.GetKeyPath());
    if (source.mWorking)
      copied.Copy(*mWorking, getsNumbers, *source.mWorking, mFileUser->GetTempFile(),
                  mProxy->GetCopyPath(source.GetRowKey().GetValue()));
    if (!copied.IsToBeRepeated()) break;
    mWorking->Clear();
    source.ResetState();
  }
  if (copied.GetNumbers().empty()) return;
  // Nor may it keep what was calculated of them: the others may belong to that. What is entered comes next.
  DBHeldRow const& held = *mWorking;
  DBTransaction& transaction = static_cast<DBTransaction::Table&>(held.rows).transaction;
  DBRecordCursor made(*mFileUser, mProxy->GetTableKey(), mRow.GetKey());
  made.SetAccessFlags(kAsEngine);
  made.SetAutoEntryEnabled(false);
  for (HBSerialKey<5> const& number : copied.GetNumbers()) {
    if (held.state != DBTransaction::kNew) return;  // whoever heard of it has given it up
    static_cast<void>(made.GetDependencies().Eval(transaction, number, 0, 1));
  }
}

// Under any other id there may be a record already, or one to come.
DBError DBRecordCursor::CreateWithKey(DBTransaction& transaction, HBSerialKey<9> const& row,
                                      DBCursor const* source, bool atEnd) {
  std::uint32_t const hostLogin = mFileUser->GetHostLogin();
  if (DBError const error = GetCreateAccess(source); error != 0) return error;
  if (DBError const error = transaction.LockTable(*mProxy); error != 0) return error;
  if (mProxy->IsForeignTable()) return kErrorNotAvailable;
  std::uint32_t givenTo = hostLogin;
  if (IsTempTableKey(mProxy->GetTableKey())) {
    if (IsTaken(*mProxy, row)) return kErrorRecordInUse;
  } else {
    DBRecordCursor wanted(*this);
    wanted.Set(row);
    if (!mProxy->GetRowLocks().IsReserved(row.GetValue(), transaction.GetId()) || transaction.IsHeld(wanted))
      return kErrorRecordInUse;
    // Create is about to give these to others.
    DBTransaction::TableUse const& use = transaction.FindUse(*mProxy);
    if (row.GetValue() >= use.nextRow && row.GetValue() < use.endOfRows) return kErrorRecordInUse;
    if (auto const next = use.keyLogins.upper_bound(row.GetValue()); next != use.keyLogins.begin())
      givenTo = std::prev(next)->second;
  }
  if (DBError const error = MakeRow(transaction, row, hostLogin, source, atEnd); error != 0) return error;
  // The next host doesn't know who has it, until it is locked there like what was entered before.
  for (auto const& file : transaction.mFiles) {
    if (file->fileUser.get() == mFileUser && IsLostSince(givenTo, *mProxy)) file->hostLogin = givenTo;
  }
  return 0;
}

DBError DBRecordCursor::MakeRow(DBTransaction& transaction, HBSerialKey<9> const& row,
                                std::uint32_t hostLogin, DBCursor const* source, bool atEnd) {
  if (source == this) {  // who is about to leave it
    DBRecordCursor const former(*this);
    return MakeRow(transaction, row, hostLogin, &former, atEnd);
  }
  MemoryReserve const reserve;  // until it has all that it begins with, or others could store it without
  mFlags &= static_cast<std::uint16_t>(~kInFile);  // where the record is not yet
  DBRow const former = mRow;
  Set(row);
  Place const here(*this);
  DBHeldRow& held = transaction.AddRow(*this, DBTransaction::kNew);
  FollowRights();
  mFlags |= kCheckedAccess;
  if (mFileUser->HasFile()) {  // all of it is at hand
    mWorking = &held;
    mIsRead = false;
    mAskedFor.clear();
    mFileStamp = mFileUser->GetMainFile()->GetRecordStamp();
    mTableStamp = mProxy->GetDirtyCount();
    mIsSetUp = true;
  }
  DBFieldCatalog& fields = mProxy->GetFieldCatalog();
  bool const entersNumbers = !mDeferred || mDeferred->EntersChanges();
  std::uint32_t const schema = mFileUser->GetLocalSchemaVersion();
  if (entersNumbers) static_cast<DBTransaction::Table&>(held.rows).NoteAwaited(held.row);
  DBError error;
  if (auto const* const record = dynamic_cast<DBRecordCursor const*>(source);
      record && IsSameBaseTable(*record)) {
    DBTransaction::Memory::Use const copying(held);
    std::optional<DBTransaction::Memory::Use> calculating;
    if (record->SetupRow() == 0 && record->mWorking) calculating.emplace(*record->mWorking);
    CopyValues(*record);
    here.GoBack();
    DBHeldRow const* const other = record->mWorking;
    held.source =
        other && other->state == DBTransaction::kNew ? other->source : record->GetRowKey().GetValue();
    if (other) DBDependents::LeaveCopyToCommit(*this, held, *other);
    if (held.IsEmpty()) error = record->SetupRow();  // somebody may have deleted it meanwhile
  }

  if (error == 0 && IsAutoEntryEnabled() && fields.Test(DBFieldCatalog::kHasCreationList)) {
    error = GetDependencies().Eval(transaction, KCreation, DBDependents::kOnCreate, 1);
  } else if (error == 0 && fields.Test(DBFieldCatalog::kHasCreationPureList)) {
    error = GetDependencies().Eval(transaction, KCreationPure, DBDependents::kOnCreate, 1);
  }
  here.GoBack();
  auto const isGivenUp = [&] { return !transaction.Find(*this) && !RowExists(); };
  if (IsLostSince(hostLogin, *mProxy)) error = kErrorHostLost;
  if (error == 0 && isGivenUp()) error = kErrorNoRecord;
  if (error != 0) {
    static_cast<void>(transaction.RemoveRow(*this));
    mRow = former;
    ResetState();
    return error;
  }
  // Whoever has edited a field meanwhile has left its number to the commit.
  if (entersNumbers && schema != mFileUser->GetLocalSchemaVersion()) {
    if (DBHeldRow* const made = transaction.Find(*this))
      static_cast<DBTransaction::Table&>(made->rows).NoteAwaited(made->row);
  }
  if (SetupRow() == 0) mHeldBy = transaction.GetId();
  DBAccess::NoteCreatedRow(*mFileUser, mProxy->GetTableKey(), row);
  mProxy->ExtendRecordSets(row, mRowSet.get());
  mRowSet->AddRow(DBRow(row), atEnd ? DBRow(KEnd) : former);
  transaction.NotifyDataChange(*mProxy, DBTransaction::kRowsCame, &row, nullptr);
  here.GoBack();
  return isGivenUp() ? DBError(kErrorNoRecord) : DBError();
}

// --- Deleted records ---------------------------------------------------------------------------------------

// Whether other records go with those of the table.
bool DBRecordCursor::HasCascades() const {
  if (!mFileUser->HasFile()) return false;
  std::vector<std::shared_ptr<DBFileUser>> const files = mFileUser->GetSession().GetFileUserListCopy();
  std::uint64_t version = 1;
  for (auto const& file : files) {
    file->FollowSchema();  // others may have just told which records go with which
    constexpr std::uint64_t kPrime = 0x9E3779B97F4A7C15;  // tells files and their versions apart
    version =
        (version ^ (std::uint64_t{file->GetCreateStamp()} << 32 | file->GetLocalSchemaVersion())) * kPrime;
    version ^= version >> 32;
  }
  if (mCascadesVersion == version) return mHasCascades;
  mHasCascades = std::any_of(files.begin(), files.end(), [&](std::shared_ptr<DBFileUser> const& file) {
    auto const occurrences = DBCascader::GetOccurrences(*file, *mProxy);
    return std::any_of(occurrences.begin(), occurrences.end(), [&](HBSerialKey<5> const& key) {
      return DBTableAlias(file->GetTableAliasCatalog(), key).HasCascade();
    });
  });
  mCascadesVersion = version;
  return mHasCascades;
}

// Those that are deleted together are held first, and given back when one of them can't be had.
DBError DBRecordCursor::DeleteRows(DBTransaction& transaction, std::vector<std::uint64_t> const& rows,
                                   InteractiveErrorHandler* handler) {
  bool const cascades = !HasAccessFlag(kNoCascade);
  if (handler || (cascades && HasCascades()))
    return DBCascader(transaction, handler).Delete(*this, rows, cascades);
  std::uint32_t const version = mFileUser->GetLocalSchemaVersion();
  std::optional<DBRecordCursor> another;
  bool const isOwn = rows.size() == 1 && HBSerialKey<9>(rows.front()) == mRow.GetKey();
  DBRecordCursor& row = isOwn ? *this : another.emplace(*this);
  std::vector<std::uint64_t> held;
  DBError error;
  Task task(kDeletingRecords, Task::kCancellable, 0, 0);
  if (rows.size() > 1) task.Begin();
  for (std::uint64_t const number : rows) {
    row.Set(HBSerialKey<9>(number));
    bool const wasHeld = transaction.IsHeld(row);
    error = row.HoldRow(transaction, kToDelete);
    if (error != 0) break;
    if (!wasHeld) held.push_back(number);
    // An application that is told of it may end the transaction.
    if (bool const isHeld = transaction.IsHeld(row);
        rows.size() > 1 && (!task.Continue() || isHeld != transaction.IsHeld(row))) {
      error = kErrorCancelled;
      break;
    }
  }
  // With the locks came what others had edited before. Whoever hears of that may also have ended the transaction, and what it held.
  bool const isOutdated =
      error == 0 && ((cascades && version != mFileUser->GetLocalSchemaVersion() && HasCascades()) ||
                     std::any_of(rows.begin(), rows.end(), [&](std::uint64_t number) {
                       row.Set(HBSerialKey<9>(number));
                       return !transaction.IsHeld(row);
                     }));
  if (error != 0 || isOutdated) {
    for (std::uint64_t const number : held) {
      row.Set(HBSerialKey<9>(number));
      static_cast<void>(transaction.RemoveRow(row));
    }
    return isOutdated ? row.DeleteRows(transaction, rows, nullptr) : error;
  }
  transaction.DeleteHeld(row, rows);
  return 0;
}

DBError DBRecordCursor::Delete(DBTransaction& transaction, std::int64_t count,
                               InteractiveErrorHandler* handler) {
  if (count < 1) return 0;
  if (!mRow.IsKnownKey()) return kErrorNoRecord;
  std::vector<std::uint64_t> rows{mRow.GetKey().GetValue()};
  if (count > 1) {
    std::shared_ptr<DBRowSet> const set = mRowSet;
    if (DBError const error = mIgnoresOrder ? DBError() : set->MakeOrder(); error != 0) return error;
    if (mRowSet != set) return kErrorInUse;  // whoever heard how far that was has taken the cursor elsewhere
    // Nor can he know yet which ones follow.
    if (!mIgnoresOrder && mRowSet->GetRowOrder() != DBRowSet::kUnsorted && !mRowSet->GetSortTree())
      return kErrorInUse;
    DBRecordCursor row(*this);
    while (--count > 0 && row.GetNext()) rows.push_back(row.GetRowKey().GetValue());
  }
  DBError const error = DeleteRows(transaction, rows, handler);
  ResetState();
  return error;
}

DBError DBRecordCursor::DeleteAll(DBTransaction& transaction, InteractiveErrorHandler* handler) {
  if (DBError const error = mRowSet->GetStatus(); error != 0) return error;
  std::vector<std::uint64_t> rows;
  DBRidListIter row(mRowSet->GetRowIdList());
  for (HBSerialKey<9> key; row.NextRid(key);) rows.push_back(key.GetValue());
  // A list that can't be read any more reads as empty.
  DBError loss = GetLoss(*mProxy);
  if (loss == 0) loss = GetLoss(mRowSet->GetFileUser());
  return loss != 0 ? loss : DeleteRows(transaction, rows, handler);
}

// --- Values ------------------------------------------------------------------------------------------------

DBRecordCursor::FieldPlan& DBRecordCursor::GetPlan(DBField const& field) const {
  std::uint32_t const version = mFileUser->GetLocalSchemaVersion();
  if (version != mPlansVersion) mPlans.clear();
  mPlansVersion = version;
  auto const isOfField = [&](FieldPlan const& plan) {
    return plan.field == &field && plan.key == field.GetKey();
  };
  // Mostly it is the one that came behind the last one before.
  if (std::size_t const next = mLastPlan + 1; next < mPlans.size() && isOfField(mPlans[next]))
    return mPlans[mLastPlan = next];
  if (auto const known = std::find_if(mPlans.begin(), mPlans.end(), isOfField); known != mPlans.end()) {
    mLastPlan = static_cast<std::size_t>(known - mPlans.begin());
    return *known;
  }
  constexpr std::size_t kMostPlans = 500;  // a field that is made for one reading is never found again
  if (mPlans.size() >= kMostPlans) mPlans.clear();
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  auto const type = static_cast<DBDataType>(definition.dataType);
  // What the engine may do for a moment, as in a formula about access, says nothing of later ones.
  bool const mayDoAll = mFileUser->GetAllAccess(0) == DBFileUser::kFullAccessSet;
  bool const isOwn = field.GetBaseTableKey() == mProxy->GetTableKey();
  bool const isScriptAtGuest =
      mFileUser->IsGivenFullAccess() && mFileUser->IsRemote();  // see TakesFromOriginal
  std::uint32_t const numbersOnly = type == kDataNumber ? DBField::kStrictType | DBField::kMustBeNumber : 0;
  bool const isPlain =
      isOwn && definition.fieldType == DBField::kDataField && mayDoAll && !isScriptAtGuest &&
      field.GetAccessLevel() == DBField::kReadWrite && (definition.validation & ~numbersOnly) == 0 &&
      !(definition.options & (DBField::kGlobal | DBField::kUnstored | DBField::kEnterSerialOnCommit)) &&
      (type == kDataText || type == kDataNumber || type == kDataDate) &&
      !mProxy->GetFieldCatalog().Test(DBFieldCatalog::kHasSummaryDependents) &&
      !field.GetCalculationCode(DBField::kFieldFormula);
  bool const isReadable =
      isOwn &&
      (definition.fieldType == DBField::kDataField || definition.fieldType == DBField::kCalculation) &&
      !(definition.options & (DBField::kGlobal | DBField::kUnstored)) && type != kDataContainer && mayDoAll;
  mPlans.push_back({&field, HBSerialKey<5>(field.GetKey()), type, isPlain, isReadable});
  mLastPlan = mPlans.size() - 1;
  return mPlans.back();
}

DBError DBRecordCursor::PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                DBField const& field, InteractiveErrorHandler* handler, bool validate) {
  if (!(spec.GetFieldKey() == field.GetKey())) return kErrorNoField;
  if (spec.GetRepetition() == 1 && spec.GetTableKey() == mTable && mRow.IsKnownKey() &&
      !(mFlags & (kEvaluatingDependents | kInFile))) {
    FieldPlan& plan = GetPlan(field);
    if (plan.isPlain && IsTakenAsItIs(value, field, plan.type)) {
      if (mHeldBy == transaction.GetId() && mIsSetUp && mWorking && mTableStamp == mProxy->GetDirtyCount() &&
          !transaction.IsFixed())
        return PutPlainData(transaction, value, spec, plan);
      if (DBError const error = mRowSet->GetStatus(); error != 0) return error;
      if (DBError const error = OpenRow(transaction); error != 0) return error;
      // The former record may have needed others. Since then its user may have lost the right, or the field may have another type.
      if (FieldPlan& current = GetPlan(field); current.isPlain && IsTakenAsItIs(value, field, current.type))
        return PutPlainData(transaction, value, spec, current);
    }
  }
  return PutCheckedData(transaction, value, spec, field, handler, validate);
}

// Somebody may have opened it before. The day of its last change is the one that the import brings all the same.
static void NoteImport(DBHeldRow& held) noexcept {
  if (held.state == DBTransaction::kModified) held.isImported = true;
}

DBError DBRecordCursor::PutPlainData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                     FieldPlan& plan) {
  if (plan.hasFollowers < 0) {
    bool hasFollowers = false;
    if (DBError const error = GetDependencies().FindFollowers(plan.key, hasFollowers); error != 0)
      return error;
    plan.hasFollowers = hasFollowers;
  }
  if (plan.type == kDataNumber) CleanDigits(value);
  if (DBError const error = StoreValue(*mWorking, value, plan.key, plan.type); error != 0) return error;
  mWorking->NoteChange();
  if (mDeferred) NoteImport(*mWorking);
  // Another file that shows the table may find others by the field, and hears of that.
  bool const isTold =
      &mRowSet->GetFileUser() != &mProxy->GetFileUser() && !transaction.AreNotificationsDeferred();
  if (!mDeferred && (plan.hasFollowers || isTold))
    return GetDependencies().Follow(transaction, *mWorking, spec);
  if (plan.hasFollowers) DBDependents::LeaveToCommit(*mWorking);
  transaction.NotifyDataChange(*mProxy, DBTransaction::kFieldsChanged, &mRow.GetKey(), &spec);
  return 0;
}

// A host gives a copy what his guest may not change from its original. A script there may have changed it all the same, and must hear
// that its user may not.
static bool TakesFromOriginal(DBHeldRow const& copy, DBTableProxy const& table, HBSerialKey<5> const& field) {
  DBFileUser const& fileUser = table.GetFileUser();
  if (copy.source == 0 || !fileUser.IsGivenFullAccess() || !fileUser.IsRemote()) return false;
  HBSerialKey<7> const set = DBUserAccount(fileUser, fileUser.GetUserAccountKey()).GetPrivilegesKey();
  return DBPrivileges(fileUser, set).GetFieldAccess(table.GetTableKey(), field) != DBAccessLevel::kReadWrite;
}

// Whether its user may write there, and whether anybody can.
DBError DBRecordCursor::CheckPlace(DBFieldSpec const& spec, DBField const& field) const {
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  // Another table's field would leave its value under a key that some later field gets.
  if (!(field.GetBaseTableKey() == mProxy->GetTableKey())) return kErrorNoField;
  if (!HasAccessFlag(kEvaluatingDependents) &&
      (definition.fieldType != DBField::kDataField || field.GetAccessLevel() != DBField::kReadWrite)) {
    if (DBError const error = GetAccessError(kErrorNoWriteAccess, field); error != 0) return error;
  }
  if (DBError const error = mRowSet->GetStatus(); error != 0 && !(definition.options & DBField::kGlobal))
    return error;
  if (spec.GetRepetition() < 1 || spec.GetRepetition() > field.GetMaxRepetitions()) return kErrorNoRepetition;
  return definition.options & DBField::kUnstored ? DBError(kErrorNotPossible) : DBError();
}

DBError DBRecordCursor::PutCheckedData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                       DBField const& field, InteractiveErrorHandler* handler,
                                       bool validate) {
  // What others have edited comes with the lock of a record, and global values have none.
  if (field.HasOptions(DBField::kGlobal)) mFileUser->FollowSchema();
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  bool const isGlobal = definition.options & DBField::kGlobal;
  if (!IsSameTableAlias(spec.GetTableKey())) {
    if (!isGlobal) return PutRelatedData(transaction, value, spec, field, handler, validate);
    return DBRecordCursor(*mAliasFileUser, spec.GetTableKey())
        .PutData(transaction, value, spec, field, handler, validate);
  }
  if (HasAccessFlag(kInFile) && !isGlobal) {
    // What the file has only changes with the commit.
    DBRecordCursor writer(*this);
    writer.SetAccessFlags(static_cast<std::uint16_t>(mFlags & ~(kInFile | kCheckedAccess)));
    return writer.PutData(transaction, value, spec, field, handler, validate);
  }
  if (DBError const error = CheckPlace(spec, field); error != 0) return error;
  if (!isGlobal) {
    if (!mRow.IsKnownKey()) return PutIntoNewRecord(transaction, value, spec, field, handler, validate);
    std::uint32_t const version = mFileUser->GetLocalSchemaVersion();
    if (DBError const error = OpenRow(transaction); error != 0) return error;
    if (version != mFileUser->GetLocalSchemaVersion())  // it may be another field by now
      return PutCheckedData(transaction, value, spec, field, handler, validate);
  }
  Place const here(*this);
  DBError const refusal = ValidateData(transaction, value, field, spec, handler, validate);
  here.GoBack();
  if (refusal != 0) return refusal;
  // The commit leaves a number that somebody gives a new record. As with those that are entered at once, who gives 1, 2 and 3 goes on with 4.
  // What enters the rest of an import sees to that.
  bool const isNumbered = definition.options & DBField::kEnterSerialOnCommit && !isGlobal &&
                          !HasAccessFlag(kEvaluatingDependents) && !value.IsEmpty() &&
                          transaction.GetRowState(*this) == DBTransaction::kNew;
  if (unistring passed; isNumbered && !mDeferred) {
    if (DBError const error = field.GenerateSerialValue(passed); error != 0) return error;
  }
  // Who was asked may have taken long, and looked at the record when its file had closed, or given it up.
  if (DBError const error = isGlobal ? DBError() : OpenRow(transaction); error != 0) return error;
  if (!isGlobal && !HasAccessFlag(kEvaluatingDependents)) {
    bool hasFollowers = false;
    DBError const error = GetDependencies().FindFollowers(spec.GetFieldKey(), hasFollowers);
    if (error != 0) return error;
  }
  auto const type = static_cast<DBDataType>(definition.dataType);
  if (type == kDataNumber) CleanDigits(value);
  DBError const error =
      isGlobal ? PutIntoTable(value, spec, type) : PutIntoHeldRecord(transaction, value, spec, type);
  if (error != 0) return error;
  if (isNumbered) mWorking->hasNumbers = true;
  return FollowValue(transaction, spec, isGlobal);
}

DBError DBRecordCursor::PutIntoHeldRecord(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                          DBDataType type) {
  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  if (HasAccessFlag(kEvaluatingDependents)) return StoreValue(*mWorking, value, key, type);
  // The field may have been a calculation until a moment ago, whose last result would come over what is entered.
  if (mWorking->FindStale(key)) {
    {
      DBTransaction::Memory::Use const calculating(*mWorking);
      static_cast<void>(transaction.Calculate(*mWorking));
    }
    if (DBError const error = OpenRow(transaction); error != 0) return error;
  }
  if (DBError const error = StoreValue(*mWorking, value, key, type); error != 0) return error;
  if (TakesFromOriginal(*mWorking, *mProxy, spec.GetFieldKey())) mWorking->source = 0;
  mWorking->NoteChange();
  return 0;
}

// Its table has it no more, or its user doesn't see it. Else a text would take the place of what is there.
static bool IsLostPicture(DBBinaryData const& value) noexcept {
  return value.GetCount() == 0 && !value.GetStored() && !(value.GetKey() == KUnknown);
}

// A value that it has once, for all records.
DBError DBRecordCursor::PutIntoTable(DBData& value, DBFieldSpec const& spec, DBDataType type) {
  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  HBPosition place;
  if (DBError const error = mProxy->GetGlobalRowPos(place); error != 0) return error;
  if (!place.IsValid(true)) return kErrorReadWrite;  // the temporary file is gone
  if (type == kDataContainer && value.GetNativeType() == type && IsLostPicture(value.GetBinaryData()))
    return kErrorMissing;
  if (DBError const error = value.Save(*mFileUser, place, key, type, mProxy->GetTableKey(), this); error != 0)
    return error;
  if (type == kDataContainer) mProxy->KeepGlobalContainer(key, value.GetBinaryData().GetStored());
  mProxy->SetGlobalRecordDirty(key);
  return 0;
}

// Brings up to date what depends on a new value, and tells of it.
DBError DBRecordCursor::FollowValue(DBTransaction& transaction, DBFieldSpec const& spec, bool isGlobal) {
  HBSerialKey<9> const* const row = isGlobal ? nullptr : &mRow.GetKey();
  if (mProxy->GetFieldCatalog().Test(DBFieldCatalog::kHasSummaryDependents))
    mProxy->FlushSummaries(row, &spec.GetFieldKey());
  if (HasAccessFlag(kEvaluatingDependents))
    return 0;  // who writes what follows tells of it when all is there
  if (mDeferred) {
    if (!isGlobal) {
      NoteImport(*mWorking);
      DBDependents::LeaveToCommit(*mWorking);
    }
    transaction.NotifyDataChange(*mProxy, DBTransaction::kFieldsChanged, row, &spec);
    return 0;
  }
  if (!isGlobal) return GetDependencies().Follow(transaction, *mWorking, spec);
  GetDependencies().FollowGlobal(transaction, spec);
  return 0;
}

// All but long values stay in memory.
DBError DBRecordCursor::StoreValue(DBHeldRow& held, DBData& value, HBAbstractKey const& key,
                                   DBDataType type) const {
  constexpr std::uint32_t kShortText = 1000;
  mProxy->NoteWorkingValue();
  mProxy->GetNotifications().GetOwnEntries().NoteValue(key);
  char bytes[DBData::kMostInNode];
  if (std::optional<std::size_t> const size = value.SaveBytes(*mFileUser, type, bytes)) {
    if (*size == 0) {
      held.Delete(key);
    } else {
      held.Set(key, DBRowValues::kBytes, {bytes, *size});
    }
    return 0;
  }
  if (type == kDataContainer && IsLostPicture(value.GetBinaryData())) return kErrorMissing;
  if (type == kDataContainer && value.GetBinaryData().GetCount() != 0) {
    if (DBError const error =
            value.SaveContainer(*mFileUser, mProxy->GetTableKey(), DBFieldSpec(key).GetFieldKey(), this);
        error != 0)
      return error;
    held.Keep(value.GetBinaryData().GetStored());
    if (IsTempTableKey(mProxy->GetTableKey())) mProxy->KeepContainer(value.GetBinaryData().GetStored());
    value.SaveReference(key, mTree);
    held.SetTree(key, mTree);
    return 0;
  }
  HBFile* const copies = mFileUser->GetTempFile();
  bool const isShort = value.GetAsText().GetLength() <= kShortText;
  if (std::uint64_t const free = isShort ? UINT64_MAX : copies->GetFreeSpaceOnVol();
      free < DBSession::GetMinDiskSpaceForWrites()) {
    DBLockMgr::SendLowDiskEvent(*copies, free);
    return kErrorDiskFull;
  }
  if (type != kDataContainer && value.SaveTree(key, mTree)) {
    held.SetTree(key, mTree);
    return 0;
  }
  HBPosition place;
  place.SetAnchor(copies, mProxy->GetCopyPath(mRow.GetKey().GetValue()));
  if (DBError const error = value.Save(*mFileUser, place, key, type, mProxy->GetTableKey(), this); error != 0)
    return error;
  if (!value.IsEmpty()) {
    held.Set(key, DBRowValues::kInFile);
    return 0;
  }
  held.Delete(key);
  // The place of a record that has nothing there would stay for as long as the session.
  if (!held.hasFiles) HBPosition(copies, KNull).Delete(mProxy->GetCopyPath(mRow.GetKey().GetValue()));
  return 0;
}

}  // namespace Velmar
