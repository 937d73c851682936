#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "vaultine/cursors/DBDependencyList.h"
#include "vaultine/cursors/DBRowValues.h"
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

DBDependencyList& DBRecordCursor::GetDependencies() {
  if (!mDependencies) mDependencies = std::make_unique<DBDependencyList>(*this);
  return *mDependencies;
}

// --- Records for change ------------------------------------------------------------------------------------

DBError DBRecordCursor::OpenRow(DBTransaction& transaction) {
  DBError const error = HoldRow(transaction);
  return error != 0 ? error : SetupRow();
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

  HBKey<30> const path = GetKeyPath();
  DBLockUser const user(*mFileUser, transaction.GetId());
  DBLockPathPtr const place = DBLock::MakePath(*mFileUser, path);
  DBError error = DBLockMgr::Get().Lock(kDBLockW, user, place, kNoTimeout, nullptr);
  if (error == kLockedElsewhere) error = kRecordInUse;
  if (error != 0) return error;
  ResetState();  // it may have changed since it was read
  if (!RowExists()) {
    error = kNoRecord;
  } else if (!IsWriteable()) {
    error = kNoAccess;
  }
  if (error != 0) {
    static_cast<void>(DBLockMgr::Get().Unlock(user, place, kDBLockW, 0, DBMesgAddr::sNoAddress));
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
    return error == kLockedElsewhere ? DBError(kTableInUse) : error;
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

DBError DBRecordCursor::Create(DBTransaction& transaction, DBRecordCursor const* source) {
  if (source) {
    if (DBError const error = source->GetReadAccess(); error != 0) return error;
  }
  if (DBError const error = GetCreateAccess(); error != 0) return error;
  // A transaction that makes many records takes their ids in blocks.
  HBSerialKey<9> row;
  if (!transaction.TakeRowId(*mProxy, row)) {
    std::uint32_t const count = transaction.GetBlockSize(*mProxy);
    if (DBError const error = ReserveRows(transaction, row, count); error != 0) return error;
    transaction.KeepRowIds(*mProxy, row.GetValue() + 1, count - 1);
  }
  DBError const error = LockRows(transaction, row, 1);
  return error != 0 ? error : CreateWithKey(transaction, row, source);
}

DBError DBRecordCursor::CreateKeys(DBTransaction& transaction, HBSerialKey<9>& first, std::uint32_t count) {
  if (IsTempTableKey(mProxy->GetTableKey())) return kCannotReserve;
  DBError error = GetCreateAccess();
  if (error == 0) error = ReserveRows(transaction, first, count);
  return error != 0 ? error : LockRows(transaction, first, count);
}

void DBRecordCursor::CopyValues(DBRecordCursor const& source) {
  if (source.SetupRow() != 0 || SetupRow() != 0) return;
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
    source.LoadStored();
    for (DBRowValues::Value const& value : source.mStored->GetAll())
      copy(*source.mStored, value, source.mStoredPosition);
  }
  if (!source.mWorking) return;
  HBPosition changed;
  changed.GetAnchor(mFileUser->GetTempFile(), source.GetKeyPath());
  for (DBRowValues::Value const& value : source.mWorking->GetAll()) copy(*source.mWorking, value, changed);
}

DBError DBRecordCursor::CreateWithKey(DBTransaction& transaction, HBSerialKey<9> const& row,
                                      DBRecordCursor const* source) {
  if (DBError const error = mRowSet->GetStatus(); error != 0) return error;
  DBRow const former = mRow;
  Set(row);
  transaction.AddRow(*this, DBTransaction::kNew);
  mFlags |= kCheckedAccess;
  DBFieldCatalog& fields = mProxy->GetFieldCatalog();
  if (source && source->mProxy == mProxy) CopyValues(*source);

  DBError error;
  if (fields.Test(DBFieldCatalog::kHasCreationList)) {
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
  DBAccess::NoteCreatedRow(*mFileUser, mProxy->GetTableKey(), row);
  mProxy->ExtendRecordSets(row, mRowSet.get());
  if (!mRowSet->IsMasterSet()) mRowSet->AddRow(mRow);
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

DBError DBRecordCursor::Delete(DBTransaction& transaction, std::int64_t count) {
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

DBError DBRecordCursor::DeleteAll(DBTransaction& transaction) {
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

DBError DBRecordCursor::PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                                DBField const& field, InteractiveErrorHandler* handler, bool validate) {
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  bool const isGlobal = definition.options & DBField::kGlobal;
  if (!IsSameTable(spec)) {
    if (!isGlobal) return kNoRecord;  // NOT BUILT YET: values of related records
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

  HBPosition place;
  if (DBError const error = isGlobal ? mProxy->GetGlobalRowPos(place) : OpenRow(transaction); error != 0)
    return error;
  if (DBError const error = ValidateData(transaction, value, field, spec, handler, validate); error != 0)
    return error;
  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  auto const type = static_cast<DBDataType>(definition.dataType);
  std::string bytes;
  if (!isGlobal && value.SaveBytes(*mFileUser, type, bytes)) {
    mWorking->Set(key, bytes.empty() ? DBRowValues::kDeleted : DBRowValues::kBytes, bytes);
  } else {
    if (!isGlobal) {
      HBFile* const copies = mFileUser->GetTempFile();
      if (std::uint64_t const free = copies->GetFreeSpaceOnVol();
          free < DBSession::GetMinDiskSpaceForWrites()) {
        DBLockMgr::SendLowDiskEvent(*copies, free);
        return kDiskFull;
      }
      place.SetAnchor(copies, GetKeyPath());
    }
    if (DBError const error = value.Save(*mFileUser, place, key, type, mProxy->GetTableKey(), this);
        error != 0)
      return error;
    if (isGlobal) {
      mProxy->SetGlobalRecordDirty();
    } else {
      mWorking->Set(key, value.IsEmpty() ? DBRowValues::kDeleted : DBRowValues::kInFile);
    }
  }
  if (mProxy->GetFieldCatalog().Test(DBFieldCatalog::kHasSummaryDependents)) {
    mProxy->FlushSummaries(isGlobal ? nullptr : &mRow.GetKey(), &spec.GetFieldKey());
  }
  if (!HasAccessFlag(kEvaluatingDependents))
    static_cast<void>(GetDependencies().Eval(transaction, spec.GetFieldKey(), 0, spec.GetRepetition()));
  return 0;
}

}  // namespace Velmar
