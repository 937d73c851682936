#include "DBRecordCursor.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "vaultine/cursors/DBCursorValues.h"
#include "vaultine/cursors/DBDependencyList.h"
#include "vaultine/cursors/DBRowValues.h"

namespace Velmar {

// A record lies below its table's key and 05: each value under the key of its field, longer by the number of
// the repetition unless it is the first, and under FC how often it was changed. Field 1 of record 7 in table
// 129, repetition 3:
//   80 01 · 05 · 07 · 01 03

namespace {

enum : int {
  kNotPossible = 5,
  kEmpty = 8,
  kMissing = 10,
  kFileClosed = 100,
  kNoRecord = 101,
  kNoField = 102,
  kNoAccess = 200,
  kNoWriteAccess = 201,
  kNoReadAccess = 202,
};

}  // namespace

DBRecordCursor::DBRecordCursor(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<9> const& row)
    : DBRecordCursor(DBRecordSet::Create(fileUser, table), row) {}

DBRecordCursor::DBRecordCursor(std::shared_ptr<DBRecordSet> const& set, HBSerialKey<9> const& row) {
  SetRowSet(set);
  mRow.SetKey(row);
}

DBRecordCursor::DBRecordCursor(DBRecordCursor const& other) : DBCursor() {
  SetRowSet(other.mRowSet);
  mFileUser = other.mFileUser;
  mTable = other.mTable;
  mRow = other.mRow;
  mFlags = other.mFlags;
  mEntersData = other.mEntersData;
}

DBRecordCursor::~DBRecordCursor() { SetRowSet(nullptr); }

void DBRecordCursor::ResetState() const noexcept {
  // What follows is calculated while all is at hand.
  if (mIsSetUp && mWorking && mTableStamp == mProxy->GetDirtyCount() && !mWorking->stale.empty()) {
    DBFile const* const file = mFileUser->GetMainFile();
    if (file && file->GetRecordStamp() == mFileStamp) Calculate();
  }
  DBCursor::ResetState();
  mHeldBy = 0;
  mIsSetUp = false;
}

bool DBRecordCursor::SetTableAlias(DBFileUser& fileUser, HBSerialKey<5> const& table) const {
  if (!DBCursor::SetTableAlias(fileUser, table)) return false;
  mOwnAlias = KUnknown;
  return true;
}

HBKey<30> DBRecordCursor::GetKeyPath() const {
  HBKey<30> path;
  path.Concat(mProxy->GetTableKey(), KItems, mRow.GetKey());
  return path;
}

// What was found holds until a record of the table is changed or, elsewhere, one of the file.
DBError DBRecordCursor::SetupRow() const {
  DBFile* const file = mFileUser->GetMainFile();
  std::uint32_t const tableStamp = mProxy->GetDirtyCount();
  std::uint32_t const fileStamp = file ? file->GetRecordStamp() : 0;
  if (mIsSetUp && mTableStamp == tableStamp && mFileStamp == fileStamp) return 0;
  mIsSetUp = false;
  mWorking = nullptr;
  if (!mRow.IsKnownKey()) return kNoRecord;
  if (!mFileUser->IsOpen()) return kFileClosed;
  bool const mayBeHeld =
      !HasAccessFlag(kInFile) && mFileUser->GetSession().GetTransactionList().GetCount() > 0;
  if (mayBeHeld) mWorking = mProxy->FindWorkingValues(mRow.GetKey());
  if (!mWorking || !mWorking->isWhole) {
    if (mayBeHeld && !mWorking && !RowExists()) return kNoRecord;
    if (!ReadStored()) return kNoRecord;
  }
  // Somebody else may have changed what decides about the record, unless this session holds it.
  if (mFileStamp != fileStamp && !mWorking && !mHeldBy) mFlags &= ~std::uint16_t{kCheckedAccess};
  mTableStamp = tableStamp;
  mFileStamp = fileStamp;
  mIsSetUp = true;
  return 0;
}

// One value is read where it lies. Who wants a second one will want more, and the same of the next record.
DBError DBRecordCursor::LoadValue(DBData& value, HBAbstractKey const& key, DBDataType type,
                                  unsigned parts) const {
  for (;;) {
    if (DBError const error = GetReadAccess(); error != 0) return error;
    DBError const error = LoadValueOfRow(value, key, type, parts);
    // No value, perhaps because the record has just been deleted: then it is looked for again, and missed.
    DBFile const* const file = mFileUser->GetMainFile();
    if (error != kMissing || !file || file->GetRecordStamp() == mFileStamp) return error;
  }
}

DBError DBRecordCursor::LoadValueOfRow(DBData& value, HBAbstractKey const& key, DBDataType type,
                                       unsigned parts) const {
  auto const take = [&](DBRowValues const& values, DBRowValues::Value const* found,
                        HBPosition const& record) -> DBError {
    if (!found || found->kind == DBRowValues::kDeleted) return kMissing;
    if (parts == DBData::kPresenceOnly) return 0;
    if (found->kind == DBRowValues::kBytes) return value.LoadBytes(*mFileUser, values.GetBytes(*found), type);
    return value.Load(*mFileUser, &record == &mStoredPosition ? StoredPosition() : record, key, type, parts,
                      mProxy->GetTableKey());
  };
  if (mWorking) {
    if (!mWorking->stale.empty()) {
      if (DBRowValues::Stale const* const stale = mWorking->FindStale(key)) {
        std::uint16_t const former = mFlags;
        mFlags |= kHideAccessErrors | kEvaluatingDependents;
        GetDependencies().Calculate(*mWorking, static_cast<std::size_t>(stale - mWorking->stale.data()));
        mFlags = former;
      }
    }
    DBRowValues::Value const* const found = mWorking->Find(key);
    if (found && found->kind == DBRowValues::kInFile) {
      HBPosition copy;
      return copy.GetAnchor(mFileUser->GetTempFile(), GetKeyPath()) ? take(*mWorking, found, copy)
                                                                    : DBError(kMissing);
    }
    if (found || mWorking->isWhole) return take(*mWorking, found, mStoredPosition);
  }
  return take(*mStored, mStored->Find(key), mStoredPosition);
}

// The record as it lies in the file, in one search.
bool DBRecordCursor::ReadStored() const {
  if (!mStored) mStored = std::make_unique<DBRowValues>();
  mStored->Clear();
  mHasPosition = false;
  if (!mRows.IsValid(true)) {
    HBKey<15> records;
    records.Concat(mProxy->GetTableKey(), KItems);
    HBFile* const where =
        IsTempTableKey(mProxy->GetTableKey()) ? mFileUser->GetTempFile() : mFileUser->GetMainFile();
    if (!mRows.GetAnchor(where, records)) return false;
  }
  int const read =
      mRows.VisitList(mRow.GetKey(), [this](HBAbstractKey const& key, HBPosition::NodeState state,
                                            std::string_view bytes) { AppendStored(key, state, bytes); });
  if (read >= 0) return read > 0;
  if (!StoredPosition().IsValid(true)) return false;
  LoadStored();
  return true;
}

HBPosition& DBRecordCursor::StoredPosition() const {
  if (!std::exchange(mHasPosition, true)) {
    HBFile* const where =
        IsTempTableKey(mProxy->GetTableKey()) ? mFileUser->GetTempFile() : mFileUser->GetMainFile();
    mStoredPosition.GetAnchor(where, GetKeyPath());
  }
  return mStoredPosition;
}

void DBRecordCursor::AppendStored(HBAbstractKey const& key, HBPosition::NodeState state,
                                  std::string_view bytes) const {
  if (key.Length() > 10) return;
  bool const isPlain = state == HBPosition::kLeafNode;
  mStored->Append(key, isPlain ? DBRowValues::kBytes : DBRowValues::kInFile,
                  isPlain ? bytes : std::string_view());
}

void DBRecordCursor::LoadStored() const {
  mStored->Clear();
  StoredPosition().VisitChildren([this](HBAbstractKey const& key, HBPosition::NodeState state,
                                        std::string_view bytes) { AppendStored(key, state, bytes); });
}

bool DBRecordCursor::HasValue(HBAbstractKey const& key) const {
  if (SetupRow() != 0) return false;
  Calculate();
  if (mWorking) {
    if (DBRowValues::Value const* const found = mWorking->Find(key))
      return found->kind != DBRowValues::kDeleted;
    if (mWorking->isWhole) return false;
  }
  return StoredPosition().NodeExists(key);
}

bool DBRecordCursor::IsEmpty() const {
  if (GetReadAccess() != 0) return false;
  HBKey<10> key(KBegin);
  return !DBCursorValues(*this).GetNext(key);
}

bool DBRecordCursor::RowExists() const {
  return mRow.IsKnownKey() && mProxy->GetMasterRecList().IsSet(mRow.GetKey());
}

std::uint64_t DBRecordCursor::GetModCount() const {
  HBSerialKey<9> count;
  if (GetReadAccess() != 0 || (mWorking && mWorking->isWhole) ||
      StoredPosition().Get(KModCount, count, 10) == HBPosition::kNoNode)
    return 0;
  return count.GetValue();
}

// --- Access ------------------------------------------------------------------------------------------------

namespace {

bool MayDo(DBRecordCursor const& cursor, DBAccess::Selector selector) {
  DBFileUser& fileUser = cursor.GetFileUser();
  return fileUser.HasGlobalAccess() ||
         DBAccess(fileUser, cursor.GetTableProxy().GetTableKey()).HasRowAccess(selector, &cursor);
}

}  // namespace

// A formula that decides about a record reads all of it. That says nothing of what its user may.
bool DBRecordCursor::MayDoAll() const {
  DBFileUser::AllAccess const why = mFileUser->GetAllAccess(mFlags);
  return why == DBFileUser::kCursorIgnoresPrivileges || why == DBFileUser::kAccessFormula;
}

// What was found out about the record's access holds until the record may have changed.
bool DBRecordCursor::HasAccess(bool toWrite) const {
  AccessFlags const checked = toWrite ? kWriteChecked : kReadChecked;
  AccessFlags const granted = toWrite ? kWriteGranted : kReadGranted;
  if (HasAccessFlag(checked)) static_cast<void>(SetupRow());  // drops it when it is too old
  while (!HasAccessFlag(checked)) {
    std::uint32_t const stamp = mFileStamp;
    bool const mayDo = MayDo(*this, toWrite ? DBAccess::kEdit : DBAccess::kView);
    if (stamp != mFileStamp && mIsSetUp) continue;  // it changed under the formula
    mFlags |= mayDo ? checked | granted : checked;
  }
  return HasAccessFlag(granted);
}

bool DBRecordCursor::IsReadable() const { return MayDoAll() || HasAccess(false); }

bool DBRecordCursor::IsWriteable() const {
  if (mFileUser->IsReadOnly() && !IsTempTableKey(mProxy->GetTableKey())) return false;
  return MayDoAll() || (IsReadable() && HasAccess(true));
}

bool DBRecordCursor::IsDeleteable() const { return MayDoAll() || MayDo(*this, DBAccess::kDelete); }

DBError DBRecordCursor::GetReadAccess() const {
  for (;;) {
    if (DBError const error = SetupRow(); error != 0) return error;
    std::uint32_t const stamp = mFileStamp;
    if (!IsReadable()) return kNoAccess;
    if (stamp == mFileStamp) return 0;  // the record that is at hand is the one that may be read
  }
}

DBError DBRecordCursor::GetAccessError(int code, DBField const& field) const {
  if (!mFileUser->IsOpen() || mFileUser->IsAboutToClose()) return kFileClosed;
  if (DBError const status = mProxy->GetStatus(); status != 0) return status;
  if (!field.Exists()) return kNoField;
  bool const isHidden = HasAccessFlag(kHideAccessErrors) && (code == kNoWriteAccess || code == kNoReadAccess);
  return isHidden ? 0 : code;
}

bool DBRecordCursor::IsSameTable(DBFieldSpec const& spec) const {
  HBSerialKey<5> const& table = spec.GetTableKey();
  if (table == mTable || table == KUnknown || table == mProxy->GetTableKey() || table == mOwnAlias)
    return true;
  if (IsAliasTableKey(mTable) || &mFileUser->GetTableProxy(table) != mProxy) return false;
  mOwnAlias = table;
  return true;
}

// --- Reading -----------------------------------------------------------------------------------------------

DBError DBRecordCursor::GetData(DBData& value, DBFieldSpec const& spec, DBField const& field, unsigned parts,
                                std::uint16_t /*options*/) const {
  // Most readings are of a stored value in a record that is at hand.
  if (mIsSetUp && (mFlags & (kReadGranted | kIgnorePrivileges)) && parts == DBData::kAllParts &&
      spec.GetRepetition() == 1 && (spec.GetTableKey() == mTable || spec.GetTableKey() == mOwnAlias) &&
      mTableStamp == mProxy->GetDirtyCount() && !mFileUser->IsAboutToClose()) {
    DBFile const* const file = mFileUser->GetMainFile();
    FieldPlan const& plan = GetPlan(field);
    if (plan.isReadable && file && file->IsOpen() && file->GetRecordStamp() == mFileStamp &&
        (!mWorking || !mWorking->FindStale(plan.key))) {
      if (DBError const error = mFileUser->OnDataRequest(*this, field, 1, value); error != kMissing)
        return error;
      DBRowValues::Value const* found = mWorking ? mWorking->Find(plan.key) : nullptr;
      DBRowValues const* const from = found || (mWorking && mWorking->isWhole) ? mWorking : mStored.get();
      if (!found && from == mStored.get()) found = mStored->Find(plan.key);
      if (found && found->kind == DBRowValues::kBytes) {
        DBError const error = value.LoadBytes(*mFileUser, from->GetBytes(*found), plan.type);
        return error == kMissing ? DBError() : error;
      }
    }
  }
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  value.Clear(static_cast<DBDataType>(definition.dataType));
  if (!mFileUser->IsOpen() || mFileUser->IsAboutToClose()) return kFileClosed;
  bool const isGlobal = definition.options & DBField::kGlobal;
  if (!IsSameTable(spec)) {
    if (!isGlobal) return kNotPossible;  // NOT BUILT YET: values of related records
    return DBRecordCursor(*mFileUser, spec.GetTableKey()).GetData(value, spec, field, parts);
  }
  if (definition.fieldType == DBField::kUntyped || field.GetAccessLevel() == DBField::kNoAccess) {
    if (DBError const error = GetAccessError(kNoReadAccess, field); error != 0) return error;
  }
  if (DBError const error = mFileUser->OnDataRequest(*this, field, spec.GetRepetition(), value);
      error != kMissing) {
    return error == 0 && parts == DBData::kPresenceOnly && value.IsEmpty() ? DBError(kEmpty) : error;
  }
  if (definition.fieldType == DBField::kSummary) return kNotPossible;  // NOT BUILT YET
  if (definition.options & DBField::kUnstored) return GetCalculatedData(value, spec, field);

  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  auto const type = static_cast<DBDataType>(definition.dataType);
  DBError error;
  if (isGlobal) {
    HBPosition globals;
    error = mProxy->GetGlobalRowPos(globals);
    if (error == 0) error = value.Load(*mFileUser, globals, key, type, parts, mProxy->GetTableKey());
  } else {
    error = LoadValue(value, key, type, parts);
  }
  if (error != kMissing) return error;
  return parts == DBData::kPresenceOnly ? kEmpty : 0;  // a field without a value is as good as any
}

DBError DBRecordCursor::GetCalculatedData(DBData& value, DBFieldSpec const& spec,
                                          DBField const& field) const {
  DBCalcFormula* const formula = field.GetCalculationCode(DBField::kFieldFormula);
  if (!formula) return 0;
  RefCountedObjPtr<DBCalcFormula> const hold(formula);
  struct Evaluating {
    ~Evaluating() { flags = former; }
    std::uint16_t& flags;
    std::uint16_t const former;
  } const evaluating{mFlags, mFlags};
  mFlags |= kHideAccessErrors | kEvaluating;
  formula->SetRepNumber(spec.GetRepetition());
  formula->SetAlwaysEvaluate(field.HasOptions(DBField::kAlwaysEvaluate));
  formula->SetAutoExtend(false);
  DBFieldSpec const own(mProxy->GetTableKey(), spec.GetFieldKey(), spec.GetRepetition());
  DBError const error = formula->Solve(value, *this, own, field);
  value.ConvertData(field.GetDataType());
  return error == 2 || error == 7 ? error : DBError();  // of the others the value tells
}

}  // namespace Velmar
