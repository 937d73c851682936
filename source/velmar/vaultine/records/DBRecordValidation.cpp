#include <optional>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBRowData.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DBTempPosition.h"
#include "DBTransaction.h"
#include "DBValueListIter.h"
#include "support/MemoryReserve.h"
#include "support/StopWatch.h"
#include "support/TextIterator.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/valuelists/ListRights.h"
#include "vaultine/values/DBRowValues.h"
#include "vaultine/values/DateTypes.h"

namespace Velmar {

namespace {

// What is being entered into a value that the table has only once. Formulas read it by the field's name, too, so it stands there while one
// checks it. What was there is back before anybody hears of the answer.
class GlobalOnTrial {
public:
  explicit GlobalOnTrial(DBRecordCursor const& cursor)
      : mCursor(cursor), mTable(cursor.GetTableProxy()), mFormer(cursor.GetRecordFileUser()) {}
  ~GlobalOnTrial() {
    if (!mIsThere) return;
    MemoryReserve const reserve;
    mPlace.CopyFrom(mFormer, mKey, 0, nullptr);
    mTable.NoteWorkingValue();
  }
  GlobalOnTrial(GlobalOnTrial const&) = delete;
  GlobalOnTrial& operator=(GlobalOnTrial const&) = delete;

  DBError Enter(DBData& value, DBFieldSpec const& spec, DBDataType type) {
    if (DBError const error = mTable.GetGlobalRowPos(mPlace); error != 0) return error;
    spec.GetFieldRepetitionKey(mKey);
    if (!mFormer.CopyFrom(mPlace, mKey, 0, nullptr)) return kErrorReadWrite;  // the temporary file is gone
    mIsThere = true;
    mTable.NoteWorkingValue();  // related records may stand in another order by it
    return value.Save(mCursor.GetRecordFileUser(), mPlace, mKey, type, mTable.GetTableKey(), &mCursor);
  }

private:
  DBRecordCursor const& mCursor;
  DBTableProxy& mTable;
  DBTempPosition mFormer;
  HBPosition mPlace;
  HBKey<10> mKey;
  bool mIsThere = false;
};

}  // namespace

DBError DBRecordCursor::ValidateData(DBTransaction& transaction, DBData& value, DBField const& field,
                                     DBFieldSpec const& spec, InteractiveErrorHandler* handler,
                                     bool validate) {
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  auto const type = static_cast<DBDataType>(definition.dataType);
  std::uint32_t const options = definition.validation;
  // What the engine enters by itself only gets the usual form.
  if (!validate && !(options & DBField::kStrictType)) {
    if (IsDateOrTime(type) && !value.IsEmpty()) static_cast<void>(value.Validate(type, false, true));
    return 0;
  }
  DBError error;
  if (!value.IsEmpty()) {
    // A number or a date is checked as the text that it will be, however this machine writes it.
    if (type == kDataText && value.GetNativeType() != kDataText) BringIn(value, *mFileUser);
    DBDataType checked = kDataNone;
    bool isStrict = true;
    if (options & DBField::kMustBeNumber) {
      checked = kDataNumber;
    } else if (options & DBField::kMustBeDate) {
      checked = type == kDataTimeStamp ? kDataTimeStamp : kDataDate;
    } else if (options & DBField::kMustBeTime) {
      checked = kDataTime;
    } else if (IsDateOrTime(type)) {
      checked = type;
      isStrict = false;
    }
    if (checked != kDataNone) error = value.Validate(checked, isStrict, !validate);
    ProcessFieldError(*mFileUser, spec, handler, error);
    if (error == 0) error = ValidateFieldOptions(value, field, spec, handler, validate);
  }
  if (error == 0 && validate && (options & (DBField::kUnique | DBField::kExisting)) &&
      !(definition.options & DBField::kGlobal)) {
    error = DBUniqueValues(transaction, false).CheckEntered(*this, field, value);
    ProcessFieldError(*mFileUser, spec, handler, error);
  }
  if (error != 0 || !(definition.options & DBField::kGlobal)) return error;

  // A global value belongs to no record that a commit would check.
  if ((options & DBField::kNotEmpty) && value.IsEmpty()) error = kErrorMustNotBeEmpty;
  if (error == 0 && (options & DBField::kValidCalculation)) {
    GlobalOnTrial entered(*this);
    error = entered.Enter(value, spec, type);
    if (error == 0) error = ValidateByCalc(field, spec);
  }
  ProcessFieldError(*mFileUser, spec, handler, error);
  return error;
}

DBError DBRecordCursor::ValidateFieldOptions(DBData const& value, DBField const& field,
                                             DBFieldSpec const& spec, InteractiveErrorHandler* handler,
                                             bool validate) {
  DBField::FieldDefinition const& definition = field.GetFieldDefinition();
  auto const type = static_cast<DBDataType>(definition.dataType);
  DBError error;
  if (definition.validation & DBField::kInRange) {
    // Texts are compared in the language of the first one, which is to be the file's, not that of whoever types.
    DBTempDataPtr limit;
    Locale const locale = mFileUser->GetLocale();
    static_cast<void>(limit->SetAsText(field.GetValidRangeMinValue(), locale, type));
    if (DBData::Compare(*limit, value, type) > 0) error = kErrorOutsideLimits;
    static_cast<void>(limit->SetAsText(field.GetValidRangeMaxValue(), locale, type));
    if (DBData::Compare(*limit, value, type) < 0) error = kErrorOutsideLimits;
    ProcessFieldError(*mFileUser, spec, handler, error);
  }
  if (error == 0 && (definition.validation & DBField::kMemberOfValueList)) {
    error = ValidateByValueList(value, field);
    ProcessFieldError(*mFileUser, spec, handler, error);
  }
  if (error == 0 && (definition.validation & DBField::kMaxLength)) {
    bool const isTooLong =
        type != kDataContainer
            ? value.GetAsText().CountGraphemes() > definition.maxDataLength
            : !validate && value.GetBinaryData().GetMasterSize() > definition.maxDataLength * 1000ull;
    if (isTooLong) error = kErrorTooLong;
    ProcessFieldError(*mFileUser, spec, handler, error);
  }
  return error;
}

// Every line of it. A field whose list is not chosen yet takes all values. The same values are right for everybody, also for who may not see
// the list, or its values. Fields of temporary tables are their user's own: he could give one any list, and learn from it what he may not see.
DBError DBRecordCursor::ValidateByValueList(DBData const& value, DBField const& field) {
  HBSerialKey<5> key;
  if (!field.GetValidValueListKey(key)) return 0;
  DBValueList const values(field.GetFileUser(), key);
  std::optional<DBSessionInfo::AccessOverride> seesAll;
  if (!IsTempTableKey(mProxy->GetTableKey()) && !HasTemporaryFields(values)) seesAll.emplace();
  Locale const& locale = value.GetLocale();
  DBValueListIterPtr list;
  list.SetupForUse(values, *this, field.GetDataType(), locale, true);
  for (TextIterator line(value.GetAsText().View(), locale); line.GetNextValue();) {
    if (list->IsValuePresent(Text(line.GetValue()))) continue;
    // One that can't be read says nothing of the value.
    DBError const& failure = list->GetStatus();
    return failure == kErrorFileClosed || IsLoss(failure) ? failure : DBError(kErrorNotInValueList);
  }
  return 0;
}

DBError DBRecordCursor::ValidateByCalc(DBField const& field, DBFieldSpec const& spec) {
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kValidationFormula);
  if (!formula) return 0;
  formula->SetRepNumber(spec.GetRepetition());
  formula->SetAutoExtend(true);
  DBTempDataPtr result;
  std::uint32_t const missing = DBExternalHost::CountMissing();
  StopWatch const stop;
  DBError const error = formula->Solve(*result, *this, spec, field);
  if (error == 0 && result->GetAsBoolean()) return 0;
  if (stop.HasStopped()) return kErrorCancelled;
  // What a guest has stored he has checked with all that his process has, also in files that can't be opened here.
  bool const isMissed = error == kErrorFileClosed || DBExternalHost::CountMissing() != missing;
  if (mWorking && mWorking->isFinished && isMissed) return 0;
  // What can't be read says nothing of the value. An application's function may mean anything by 1.
  return IsLoss(error) && !(error == kErrorCancelled) ? error : DBError(kErrorNotValid);
}

// Before its commit, by the fields that ask for it.
DBError DBRecordCursor::ValidateRow(std::vector<DBFieldSpec> const& changed, bool isNew,
                                    std::vector<HBSerialKey<5>> const& fields, DBUniqueValues& uniqueValues,
                                    std::vector<std::pair<DBFieldSpec, DBError>>* found) {
  if (DBError const error = SetupRow(); error != 0) return error;
  DBRowDataIterator values;
  if (DBError const error = values.Reset(*this, false); error != 0) return error;
  for (HBSerialKey<5> const& key : fields) {
    DBField const field(mProxy->GetFieldCatalog(), key);
    DBField::FieldDefinition const& definition = field.GetFieldDefinition();
    if (definition.fieldType == DBField::kUntyped || (definition.options & DBField::kGlobal)) continue;
    if (mWorking && mWorking->GetLeftToHost().contains(HBKey<10>(key)))
      continue;  // who checks what he enters there
    DBFieldSpec spec(mProxy->GetTableKey(), key);
    DBError error;
    // An import brings numbers of its own, and the commit enters none.
    bool const hasAll = mWorking && (mWorking->isFinished || mWorking->isEntered);
    bool const entersLater = isNew && (definition.options & DBField::kEnterSerialOnCommit) && !hasAll &&
                             !(mWorking && mWorking->hasNumbers && values.Get(key));
    if ((definition.validation & DBField::kNotEmpty) && !entersLater && !values.Get(key))
      error = kErrorMustNotBeEmpty;

    if ((definition.validation & (DBField::kUnique | DBField::kExisting)) && !entersLater) {
      DBTempDataPtr value;
      for (DBFieldSpec const& change : changed) {
        if (change.GetFieldKey() != key || error != 0 || GetData(*value, change, field, 0) != 0) continue;
        spec = change;
        error = uniqueValues.Check(*this, field, *value);
      }
    }
    if (error == 0 && (definition.validation & DBField::kValidCalculation)) {
      bool isChanged = false;
      for (DBFieldSpec const& change : changed) {
        if (change.GetFieldKey() != key || error != 0) continue;
        isChanged = true;
        spec = change;
        error = ValidateByCalc(field, spec);
      }
      if (!isChanged && (definition.validation & DBField::kValidAfterAnyChange))
        error = ValidateByCalc(field, spec);
    }
    if (error == 0) continue;
    // Who has stopped it isn't asked, nor anybody whether he takes a value that others may be storing.
    if (!found || error == kErrorCancelled || error == kErrorLockConflict) {
      ProcessFieldError(*mFileUser, spec, nullptr, error);
      return error;
    }
    found->emplace_back(spec, error);
  }
  return 0;
}

}  // namespace Velmar
