#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "vaultine/cursors/DBDependencyList.h"
#include "vaultine/cursors/DBRowValues.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

namespace {

enum : int {
  kCannotReserve = 3,
  kNotPossible = 5,
  kFileClosed = 100,
  kNoRecord = 101,
  kNoTable = 106,
  kNoRepetition = 111,
  kNoAccess = 200,
  kNoWriteAccess = 201,
  kRecordInUse = 301,
  kTableInUse = 302,
  kDiskFull = 809,
  kLockedElsewhere = 8003,
};
constexpr std::uint32_t kNoTimeout = 0xFFFFFFFF;

}  // namespace

DBDependencyList& DBRecordCursor::GetDependencies() const {
  if (!mDependencies) mDependencies = std::make_unique<DBDependencyList>(const_cast<DBRecordCursor&>(*this));
  return *mDependencies;
}

// --- Records for change ------------------------------------------------------------------------------------

DBError DBRecordCursor::OpenRow(DBTransaction& transaction) {
  if (DBError const error = HoldRow(transaction); error != 0) return error;
  DBError const error = SetupRow();
  if (error == 0) mHeldBy = transaction.GetId();
  return error;
}

// From here on nobody else changes the record. Its new values stay with the transaction.
DBError DBRecordCursor::HoldRow(DBTransaction& transaction) {
  DBTransaction::RowState const state = transaction.GetRowState(*this);
  if (!mFileUser->IsOpen()) return kFileClosed;
  if (state == DBTransaction::kDeleted) return kNoRecord;
  if (state != DBTransaction::kNotHeld) return 0;
  if (mFileUser->IsAboutToClose()) return kFileClosed;
  if (!mRow.IsKnownKey()) return kNoRecord;
  bool const isTemporary = IsTempTableKey(mProxy->GetTableKey());
  if (isTemporary) {
    transaction.AddRow(*this, DBTransaction::kModified);
    return 0;
  }
  if (Error reason; mFileUser->GetMainFile()->IsReadOnly(reason))
    return reason != 0 ? DBError(reason) : DBError(kNoAccess);

  DBError error = transaction.LockForNewRows(*mProxy);
  if (error == 0) error = transaction.CheckFreeSpace(*mFileUser->GetMainFile());
  if (error != 0) return error;
  std::uint64_t const row = mRow.GetKey().GetValue();
  if (!mProxy->GetRowLocks().TryLock(row, transaction.GetId())) {
    HBKey<30> path;
    path.Concat(mProxy->GetTableKey(), KItems, mRow.GetKey());
    return DBLockMgr::Get().MakeRecordConflict(kRecordInUse, DBLockUser(*mFileUser, transaction.GetId()),
                                               DBLock::MakePath(*mFileUser, path));
  }
  ResetState();  // it may have changed since it was read
  if (!RowExists()) {
    error = kNoRecord;
  } else if (!IsWriteable()) {
    error = kNoAccess;
  }
  if (error != 0) {
    mProxy->GetRowLocks().Unlock(row, transaction.GetId());
    return error;
  }
  transaction.AddRow(*this, DBTransaction::kModified);
  return 0;
}

DBError DBRecordCursor::GetCreateAccess() const {
  if (DBError const error = mRowSet->GetStatus(); error != 0) return error;
  HBSerialKey<5> const& table = mProxy->GetTableKey();
  if (IsTempTableKey(table)) return 0;
  if (!mFileUser->IsOpen()) return kFileClosed;
  if (Error reason; mFileUser->GetMainFile()->IsReadOnly(reason))
    return reason != 0 ? DBError(reason) : DBError(kNoAccess);
  if (HasAccessFlag(kIgnorePrivileges) || mFileUser->HasGlobalAccess()) return 0;
  return DBAccess(*mFileUser, table).GetRowAccessLevel(DBAccess::kCreate) == DBAccess::kAllRows ? 0
                                                                                                : kNoAccess;
}

// New ids come from the table's counter in the file.
DBError DBRecordCursor::ReserveRows(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count) {
  HBSerialKey<5> const& table = mProxy->GetTableKey();
  HBPosition node;
  if (IsTempTableKey(table)) {
    if (!node.SetAnchor(mFileUser->GetTempFile(), table)) return kNoTable;
    first.GenerateSerialKey(node, count);
    return 0;
  }
  HBKey<30> records;
  records.Concat(table, KItems);
  DBLock turn(DBLockUser(*mFileUser, transaction.GetId()), DBLock::MakePath(*mFileUser, records), kDBLockIX);
  if (DBError const error = turn.Lock(kNoTimeout); error != 0)
    return error == kLockedElsewhere ? DBLockError::WithCode(error, kTableInUse) : error;
  node.SetAnchor(mFileUser->GetMainFile(), table);
  first.GenerateSerialKey(node, count);
  return turn.Unlock(0);
}

// All of them or none.
DBError DBRecordCursor::LockRows(DBTransaction& transaction, HBSerialKey<9> const& first,
                                 std::uint32_t count) {
  if (IsTempTableKey(mProxy->GetTableKey())) return 0;
  DBLockUser const user(*mFileUser, transaction.GetId());
  auto const pathOf = [&](std::uint32_t i) {
    HBKey<30> path;
    path.Concat(mProxy->GetTableKey(), KItems, HBSerialKey<9>(first.GetValue() + i));
    return DBLock::MakePath(*mFileUser, path);
  };
  DBError error;
  std::uint32_t locked = 0;
  while (locked < count &&
         (error = DBLockMgr::Get().Lock(kDBLockW, user, pathOf(locked), kNoTimeout, nullptr)) == 0)
    ++locked;
  if (error == 0) return 0;
  while (locked > 0)
    static_cast<void>(DBLockMgr::Get().Unlock(user, pathOf(--locked), kDBLockW, 0, DBMesgAddr::sNoAddress));
  return error == kLockedElsewhere ? DBError(kTableInUse) : error;
}

// --- New records -------------------------------------------------------------------------------------------

DBError DBRecordCursor::Create(DBTransaction& transaction, DBCursor const* source, bool atEnd) {
  if (auto const* const record = dynamic_cast<DBRecordCursor const*>(source)) {
    if (DBError const error = record->GetReadAccess(); error != 0) return error;
  }
  if (DBError const error = GetCreateAccess(); error != 0) return error;
  // A transaction that makes many records takes their ids in blocks.
  HBSerialKey<9> row;
  if (!transaction.TakeRowId(*mProxy, row)) {
    std::uint32_t const count = transaction.GetBlockSize(*mProxy);
    if (DBError const error = ReserveRows(transaction, row, count); error != 0) return error;
    transaction.KeepRowIds(*mProxy, row.GetValue() + 1, count - 1);
  }
  // Nobody else knows the record before the commit: only the table as a whole must stay as it is.
  DBError const error = transaction.LockForNewRows(*mProxy);
  return error != 0 ? error : CreateWithKey(transaction, row, source, atEnd);
}

DBError DBRecordCursor::CreateKeys(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count) {
  if (IsTempTableKey(mProxy->GetTableKey())) return kCannotReserve;
  DBError error = GetCreateAccess();
  if (error == 0) error = ReserveRows(transaction, first, count);
  return error != 0 ? error : LockRows(transaction, first, count);
}

void DBRecordCursor::CopyValues(DBRecordCursor const& source) {
  if (source.SetupRow() != 0 || SetupRow() != 0) return;
  source.Calculate();
  HBKey<30> const path = GetKeyPath();
  auto const copy = [&](DBRowValues const& values, DBRowValues::Value const& value,
                        HBPosition const& record) {
    if (value.key == KModCount) return;
    if (DBField const field(mProxy->GetFieldCatalog(), DBFieldSpec(value.key).GetFieldKey());
        field.HasOptions(DBField::kUnmodifiable))
      return;
    if (value.kind == DBRowValues::kInFile) {
      HBPosition target;
      target.SetAnchor(mFileUser->GetTempFile(), path);
      target.CopyFrom(record, value.key, value.key, 0, nullptr);
    }
    mWorking->Set(value.key, value.kind, values.GetBytes(value));
  };
  if (!source.mWorking || !source.mWorking->isWhole) {
    for (DBRowValues::Value const& value : source.mStored->GetAll())
      copy(*source.mStored, value, source.StoredPosition());
  }
  if (!source.mWorking) return;
  HBPosition changed;
  changed.GetAnchor(mFileUser->GetTempFile(), source.GetKeyPath());
  for (DBRowValues::Value const& value : source.mWorking->GetAll()) copy(*source.mWorking, value, changed);
}

DBError DBRecordCursor::CreateWithKey(DBTransaction& transaction, HBSerialKey<9> const& row,
                                      DBCursor const* source, bool atEnd) {
  if (DBError const error = mRowSet->GetStatus(); error != 0) return error;
  DBRow const former = mRow;
  Set(row);
  transaction.AddRow(*this, DBTransaction::kNew);
  mFlags |= kCheckedAccess;
  DBFieldCatalog& fields = mProxy->GetFieldCatalog();
  if (auto const* const record = dynamic_cast<DBRecordCursor const*>(source);
      record && IsSameBaseTable(*record))
    CopyValues(*record);

  DBError error;
  if (IsAutoEntryEnabled() && fields.Test(DBFieldCatalog::kHasCreationList)) {
    error = GetDependencies().Eval(transaction, KCreation, DBDependencyList::kOnCreate, 1);
  } else if (fields.Test(DBFieldCatalog::kHasCreationPureList)) {
    error = GetDependencies().Eval(transaction, KCreationPure, DBDependencyList::kOnCreate, 1);
  }
  if (error != 0) {
    static_cast<void>(transaction.RemoveRow(*this));
    mRow = former;
    ResetState();
    return error;
  }
  if (SetupRow() == 0) mHeldBy = transaction.GetId();
  DBAccess::NoteCreatedRow(*mFileUser, mProxy->GetTableKey(), row);
  mProxy->ExtendRecordSets(row, mRowSet.get());
  if (!mRowSet->IsMasterSet()) mRowSet->AddRow(mRow, atEnd ? DBRow(KEnd) : former);
  return 0;
}

// --- Deleted records ---------------------------------------------------------------------------------------

// NOT BUILT YET: what relationships delete with it.
DBError DBRecordCursor::DeleteRow(DBTransaction& transaction) {
  if (!IsDeleteable()) return kNoAccess;
  if (transaction.GetRowState(*this) == DBTransaction::kNew) return transaction.RemoveRow(*this);
  if (DBError const error = HoldRow(transaction); error != 0) return error;
  transaction.AddRow(*this, DBTransaction::kDeleted);
  mProxy->PruneRecordSets(mRow.GetKey());
  return 0;
}

DBError DBRecordCursor::Delete(DBTransaction& transaction, std::int64_t count,
                               InteractiveErrorHandler* /*handler*/) {
  if (!mRow.IsKnownKey()) return kNoRecord;
  if (count == 1) {
    DBError const error = DeleteRow(transaction);
    ResetState();
    return error;
  }
  DBRecordCursor row(*this);
  DBError error;
  while (count-- > 0 && error == 0) {
    DBRecordCursor const current(row);
    bool const more = count > 0 && row.GetNext();
    error = DBRecordCursor(current).DeleteRow(transaction);
    if (!more) break;
    row.ResetOffset(0);
  }
  ResetState();
  return error;
}

DBError DBRecordCursor::DeleteAll(DBTransaction& transaction, InteractiveErrorHandler* /*handler*/) {
  DBRecordCursor row(*this);
  row.GetBegin();
  DBError error;
  while (error == 0 && row.GetNext()) {
    error = row.DeleteRow(transaction);
    row.ResetOffset(0);
  }
  return error;
}

// --- Values ------------------------------------------------------------------------------------------------

DBRecordCursor::FieldPlan& DBRecordCursor::GetPlan(DBField const& field) const {
  std::uint32_t const version = mFileUser->GetLocalSchemaVersion();
  if (version != mPlansVersion) mPlans.clear();
  mPlansVersion = version;
  // Mostly the same fields are written in the same order.
  for (std::size_t i = 0; i < mPlans.size(); ++i) {
    if (mNextPlan >= mPlans.size()) mNextPlan = 0;
    FieldPlan& plan = mPlans[mNextPlan++];
    if (plan.field == &field && plan.key == field.GetKey()) return plan;
  }
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  auto const type = static_cast<DBDataType>(definition.dataType);
  bool const isPlain = definition.fieldType == DBField::kDataField && mFileUser->HasGlobalAccess() &&
                       field.GetAccessLevel() == DBField::kReadWrite && definition.validation == 0 &&
                       !(definition.options & (DBField::kGlobal | DBField::kUnstored)) &&
                       (type == kDataText || type == kDataNumber || type == kDataDate) &&
                       !mProxy->GetFieldCatalog().Test(DBFieldCatalog::kHasSummaryDependents);
  bool const isReadable =
      (definition.fieldType == DBField::kDataField || definition.fieldType == DBField::kCalculation) &&
      !(definition.options & (DBField::kGlobal | DBField::kUnstored)) && type != kDataContainer &&
      mFileUser->HasGlobalAccess();
  mPlans.push_back({&field, HBSerialKey<5>(field.GetKey()), type, isPlain, isReadable});
  mNextPlan = mPlans.size();
  return mPlans.back();
}

DBError DBRecordCursor::PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                DBField const& field, InteractiveErrorHandler* handler, bool validate) {
  if (mHeldBy == transaction.GetId() && mIsSetUp && mWorking && spec.GetRepetition() == 1 &&
      spec.GetTableKey() == mTable && mTableStamp == mProxy->GetDirtyCount() &&
      !HasAccessFlag(kEvaluatingDependents)) {
    FieldPlan& plan = GetPlan(field);
    if (plan.hasFollowers < 0) plan.hasFollowers = GetDependencies().HasFollowers(plan.key);
    if (plan.isPlain && (plan.type != kDataDate || value.IsTyped(plan.type))) {
      if (value.SaveBytes(*mFileUser, plan.type, mBytes)) {
        mWorking->Set(plan.key, mBytes.empty() ? DBRowValues::kDeleted : DBRowValues::kBytes, mBytes);
        if (plan.hasFollowers) GetDependencies().Follow(transaction, *mWorking, plan.key, 1);
        return 0;
      }
    }
  }
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  bool const isGlobal = definition.options & DBField::kGlobal;
  if (!IsSameTable(spec)) {
    if (!isGlobal) return kNotPossible;  // NOT BUILT YET: values of related records
    return DBRecordCursor(*mFileUser, spec.GetTableKey())
        .PutData(transaction, value, spec, field, handler, validate);
  }
  if (!HasAccessFlag(kEvaluatingDependents) &&
      (definition.fieldType != DBField::kDataField || field.GetAccessLevel() != DBField::kReadWrite)) {
    if (DBError const error = GetAccessError(kNoWriteAccess, field); error != 0) return error;
  }
  if (DBError const error = mRowSet->GetStatus(); error != 0 && !isGlobal) return error;
  if (spec.GetRepetition() < 1 || spec.GetRepetition() > field.GetMaxRepetitions()) return kNoRepetition;
  if (definition.options & DBField::kUnstored) return kNotPossible;

  if (!isGlobal) {
    if (DBError const error = OpenRow(transaction); error != 0) return error;
  }
  if (DBError const error = ValidateData(transaction, value, field, spec, handler, validate); error != 0)
    return error;
  auto const type = static_cast<DBDataType>(definition.dataType);
  if (!isGlobal) {
    if (DBError const error = StoreValue(*mWorking, value, spec, type); error != 0) return error;
  } else {
    HBPosition place;
    if (DBError const error = mProxy->GetGlobalRowPos(place); error != 0) return error;
    HBKey<10> key;
    spec.GetFieldRepetitionKey(key);
    if (DBError const error = value.Save(*mFileUser, place, key, type, mProxy->GetTableKey(), this);
        error != 0)
      return error;
    mProxy->SetGlobalRecordDirty();
  }
  if (mProxy->GetFieldCatalog().Test(DBFieldCatalog::kHasSummaryDependents)) {
    mProxy->FlushSummaries(isGlobal ? nullptr : &mRow.GetKey(), &spec.GetFieldKey());
  }
  if (HasAccessFlag(kEvaluatingDependents)) return 0;
  if (isGlobal) {
    static_cast<void>(GetDependencies().Eval(transaction, spec.GetFieldKey(), 0, spec.GetRepetition()));
  } else {
    GetDependencies().Follow(transaction, *mWorking, spec.GetFieldKey(), spec.GetRepetition());
  }
  return 0;
}

// Short values stay in memory.
DBError DBRecordCursor::StoreValue(DBRowValues& values, DBData& value, DBFieldSpec const& spec,
                                   DBDataType type) const {
  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  if (value.SaveBytes(*mFileUser, type, mBytes)) {
    values.Set(key, mBytes.empty() ? DBRowValues::kDeleted : DBRowValues::kBytes, mBytes);
    return 0;
  }
  HBFile* const copies = mFileUser->GetTempFile();
  if (std::uint64_t const free = copies->GetFreeSpaceOnVol(); free < DBSession::GetMinDiskSpaceForWrites()) {
    DBLockMgr::SendLowDiskEvent(*copies, free);
    return kDiskFull;
  }
  HBPosition place;
  place.SetAnchor(copies, GetKeyPath());
  if (DBError const error = value.Save(*mFileUser, place, key, type, mProxy->GetTableKey(), this); error != 0)
    return error;
  values.Set(key, value.IsEmpty() ? DBRowValues::kDeleted : DBRowValues::kInFile);
  return 0;
}

void DBRecordCursor::Calculate() const {
  if (SetupRow() != 0 || !mWorking || mWorking->stale.empty()) return;
  std::uint16_t const former = mFlags;
  mFlags |= kHideAccessErrors | kEvaluatingDependents;
  DBRowValues& values = *mWorking;
  while (!values.stale.empty()) GetDependencies().Calculate(values, 0);
  mFlags = former;
}

}  // namespace Velmar
