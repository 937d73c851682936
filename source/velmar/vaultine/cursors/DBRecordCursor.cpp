#include "DBRecordCursor.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "vaultine/cursors/DBDependencyList.h"

namespace Velmar {

// A record lies below its table's key and 05: each value under the key of its field, longer by the number of the
// repetition unless it is the first, and under FC how often it was changed. Field 1 of record 7 in table 129, repetition 3:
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

DBRecordCursor::DBRecordCursor(std::shared_ptr<DBRecordSet> const& set, HBSerialKey<9> const& row) : mProxy(&set->GetTableProxy()) {
  SetRowSet(set);
  mRow.SetKey(row);
}

DBRecordCursor::DBRecordCursor(DBRecordCursor const& other) : DBCursor(), mProxy(other.mProxy) {
  SetRowSet(other.mRowSet);
  mRow = other.mRow;
  mFlags = other.mFlags;
}

DBRecordCursor::~DBRecordCursor() { SetRowSet(nullptr); }

void DBRecordCursor::ResetState() const noexcept {
  DBCursor::ResetState();
  mHasPosition = false;
}

HBKey<30> DBRecordCursor::GetKeyPath() const {
  HBKey<30> path;
  path.Concat(mProxy->GetTableKey(), KItems, mRow.GetKey());
  return path;
}

// While a transaction changes a record, its session reads the transaction's copy. The place holds until something in the
// table changes; what is read through it is found anew each time.
DBError DBRecordCursor::SetupRowPos() const {
  std::uint32_t const stamp = mProxy->GetDirtyCount();
  if (mHasPosition && mPositionStamp == stamp) return 0;
  mHasPosition = false;
  if (!mRow.IsKnownKey()) return kNoRecord;
  if (!mFileUser->IsOpen()) return kFileClosed;
  HBKey<30> const path = GetKeyPath();
  bool const isTemporary = IsTempTableKey(mProxy->GetTableKey());
  bool const mayBeHeld = !HasAccessFlag(kInFile) && mFileUser->GetSession().GetTransactionList().GetCount() > 0;
  if ((isTemporary || mayBeHeld) && mRowPosition.GetAnchor(mFileUser->GetTempFile(), path)) {
    mHasPosition = true;
  } else if (!isTemporary) {
    mHasPosition = (!mayBeHeld || RowExists()) && mRowPosition.GetAnchor(mFileUser->GetMainFile(), path);
  }
  mPositionStamp = stamp;
  return mHasPosition ? 0 : kNoRecord;
}

bool DBRecordCursor::RowExists() const { return mRow.IsKnownKey() && mProxy->GetMasterRecList().IsSet(mRow.GetKey()); }

std::uint64_t DBRecordCursor::GetModCount() const {
  HBSerialKey<9> count = KBegin;
  if (GetReadAccess() != 0 || mRowPosition.Get(KModCount, count, 10) == HBPosition::kNoNode) return 0;
  return count.GetValue();
}

// --- Access ---------------------------------------------------------------------------------------------------

namespace {

bool MayDo(DBRecordCursor const& cursor, DBAccess::Selector selector) {
  DBFileUser& fileUser = cursor.GetFileUser();
  return fileUser.HasGlobalAccess() || DBAccess(fileUser, cursor.GetTableProxy().GetTableKey()).HasRowAccess(selector, &cursor);
}

}  // namespace

bool DBRecordCursor::IsReadable() const {
  if (HasAccessFlag(kIgnorePrivileges)) return true;
  if (!HasAccessFlag(kReadChecked)) mFlags |= MayDo(*this, DBAccess::kView) ? kReadChecked | kReadGranted : kReadChecked;
  return HasAccessFlag(kReadGranted);
}

bool DBRecordCursor::IsWriteable() const {
  if (mFileUser->IsReadOnly() && !IsTempTableKey(mProxy->GetTableKey())) return false;
  if (HasAccessFlag(kIgnorePrivileges)) return true;
  if (!HasAccessFlag(kWriteChecked)) mFlags |= IsReadable() && MayDo(*this, DBAccess::kEdit) ? kWriteChecked | kWriteGranted : kWriteChecked;
  return HasAccessFlag(kWriteGranted);
}

bool DBRecordCursor::IsDeleteable() const { return HasAccessFlag(kIgnorePrivileges) || MayDo(*this, DBAccess::kDelete); }

DBError DBRecordCursor::GetReadAccess() const {
  if (!IsReadable()) return RowExists() ? kNoAccess : kNoRecord;
  return SetupRowPos();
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
  if (table == mTable || table == KUnknown || table == mProxy->GetTableKey()) return true;
  return !IsAliasTableKey(mTable) && &mFileUser->GetTableProxy(table) == mProxy;
}

// --- Reading --------------------------------------------------------------------------------------------------

DBError DBRecordCursor::GetData(DBData& value, DBFieldSpec const& spec, DBField const& field, unsigned parts, std::uint16_t /*options*/) const {
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  value.Clear(static_cast<DBDataType>(definition.dataType));
  if (!mFileUser->IsOpen() || mFileUser->IsAboutToClose()) return kFileClosed;
  bool const isGlobal = definition.options & DBField::kGlobal;
  if (!IsSameTable(spec)) {
    if (!isGlobal) return kNoRecord;  // NOT BUILT YET: values of related records
    return DBRecordCursor(*mFileUser, spec.GetTableKey()).GetData(value, spec, field, parts);
  }
  if (definition.fieldType == DBField::kUntyped || field.GetAccessLevel() == DBField::kNoAccess) {
    if (DBError const error = GetAccessError(kNoReadAccess, field); error != 0) return error;
  }
  if (DBError const error = mFileUser->OnDataRequest(*this, field, spec.GetRepetition(), value); error != kMissing) {
    return error == 0 && parts == DBData::kPresenceOnly && value.IsEmpty() ? DBError(kEmpty) : error;
  }
  if (definition.fieldType == DBField::kSummary) return kNotPossible;  // NOT BUILT YET
  if (definition.options & DBField::kUnstored) return GetCalculatedData(value, spec, field);

  HBPosition globals;
  if (DBError const error = isGlobal ? mProxy->GetGlobalRowPos(globals) : GetReadAccess(); error != 0) return error;
  HBKey<10> key;
  spec.GetFieldRepetitionKey(key);
  auto const type = static_cast<DBDataType>(definition.dataType);
  DBError const error = value.Load(*mFileUser, isGlobal ? globals : mRowPosition, key, type, parts, mProxy->GetTableKey());
  if (error != kMissing) return error;
  return parts == DBData::kPresenceOnly ? kEmpty : 0;  // a field without a value is as good as any
}

DBError DBRecordCursor::GetCalculatedData(DBData& value, DBFieldSpec const& spec, DBField const& field) const {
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
