#include "vaultine/records/RecordFunctions.h"

#include <algorithm>

#include "DBCalc.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRelatedSet.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "support/StopWatch.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/calc/DBOpcodes.h"
#include "vaultine/calc/DBRecordFunctions.h"
#include "vaultine/calc/DBSums.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBSummary.h"
#include "vaultine/records/FirstRecord.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

// Functions that look beyond one value: at several operands, at the repetitions of a field or, for a field of
// another occurrence, at all records that are related.

namespace {

// Beside one of the related records, such as the row of a portal, functions of many values take those of all.
bool IsBesideOne(DBExpressionEnv const& env, HBSerialKey<5> const& table) {
  DBCursor const* const one = env.GetOtherCursor();
  return one && one->GetTableAliasKey() == table && env.GetCursor() && env.GetCursor(table) == one;
}

// The field that the first operand stands for, and the cursor from which the way to it begins.
struct Reference {
  explicit Reference(DBArguments const& a, bool isOfAll = false) {
    DBFieldSpec const* const named = a[0].GetSpec();
    if (!named || !a.GetFileUser()) return;
    spec = *named;
    field.emplace(a.GetFileUser()->GetTableProxy(spec.GetTableKey()).GetFieldCatalog(), spec.GetFieldKey());
    cursor = isOfAll && IsBesideOne(a.env, spec.GetTableKey()) ? a.env.GetCursor()
                                                               : a.env.GetCursor(spec.GetTableKey());
    error = cursor ? 0 : kErrorNoExpression;
    isOwn = cursor && (cursor->IsSameTableAlias(spec.GetTableKey()) || field->HasOptions(DBField::kGlobal));
  }
  DBFieldSpec spec;
  std::optional<DBField> field;
  DBCursor const* cursor = nullptr;
  DBError error = kErrorNoField;
  bool isOwn = false;
};

DBError SetResult(DBArguments const& a, DBData const& value, bool found) {
  if (found && a.inputWasSeen) *a.inputWasSeen = true;
  a.Result().SetEmpty();
  DBData& result = a.Result().EditData(a.GetFileUser());
  result = value;
  if (a.GetFileUser()) BringIn(result, *a.GetFileUser());
  a.Result().Update();
  return 0;
}
DBError SetResult(DBArguments const& a, FixPt number, bool found = true) {
  if (found && a.inputWasSeen) *a.inputWasSeen = true;
  number.SetPrecision(a.precision);
  number.SetExtraPrecision(DBDataArg::kGuardDigits);
  a.Result() = DBDataArg(number);
  return 0;
}

// --- Of many values ----------------------------------------------------------------------------------------

// Why nothing can be said of all values, when one of them can't be read.
DBError GetEnd(DBTableProxy const& table, DBError const& error) {
  return error == kErrorTooDeep || error == kErrorFileClosed ? error : GetLoss(table, error);
}

template <class Visitor>
DBError VisitRepetitions(DBCursor const& cursor, DBFieldSpec spec, DBField const& field, Visitor&& visit) {
  DBTempDataPtr value;
  auto const last = static_cast<std::int16_t>(field.GetMaxRepetitions());
  for (std::int16_t repetition = 1; repetition <= last; ++repetition) {
    spec.SetRepetition(repetition);
    DBError const error = cursor.GetData(*value, spec, field);
    if (DBError const end = GetEnd(cursor.GetTableProxy(), error); end != 0) return end;
    if (error == 0 && !value->IsEmpty()) visit(*value);
  }
  return 0;
}

// The values that a field has in the records related to one.
class RelatedValues {
public:
  RelatedValues(DBArguments const& a, Reference const& reference, bool inOrder) noexcept
      : mReference(reference),
        mTable(a.GetFileUser()->GetTableProxy(reference.spec.GetTableKey())),
        mInOrder(inOrder) {}

  // Nobody's commit counts by half. Which records are related is found out first, and their values are read afterwards: when
  // somebody commits in between, the two need not belong together, and all begins anew, `result` with them. In a busy file
  // there is always one more commit, and at last they have to wait.
  template <class Result, class Visitor>
  DBError Visit(Result& result, Visitor const& visit) {
    constexpr int kAttempts = 4;
    Result const nothing = result;
    HBSerialKey<5> const way[] = {mReference.cursor->GetTableAliasKey(), mReference.spec.GetTableKey()};
    std::optional<Silence> silence;
    StopWatch const stop;
    for (int attempt = 1;; ++attempt) {
      if (attempt == kAttempts) silence.emplace(mTable);
      RelatedMoment const moment(mTable, mReference.cursor->GetAliasFileUser(), way);
      std::unique_ptr<DBCursor> related;
      DBError error;
      {
        FindsOnce const once;
        error = mReference.cursor->GetRelated(mReference.spec.GetTableKey(), related);
      }
      if (error == 0 && mInOrder) error = related->GetRowSet()->MakeOrder();
      if (error != 0) return error;
      ListRows(static_cast<DBRecordCursor&>(*related));
      bool const isOver = VisitRecords(static_cast<DBRecordCursor&>(*related), moment, error, visit);
      if (error == 0 && stop.HasStopped()) error = kErrorCancelled;
      if (error == 0) error = GetLoss(mTable);
      if (error != 0 || !isOver || attempt == kAttempts) return error;
      result = nothing;
    }
  }

private:
  void ListRows(DBRecordCursor& records) {
    DBRowSet const& set = *records.GetRowSet();
    mRows.clear();
    if (mInOrder && set.GetRowOrder() != DBRowSet::kUnsorted) {
      while (records.GetNext()) mRows.push_back(records.GetRowKey().GetValue());
    } else {
      DBRidListIter list(set.GetRowIdList());
      for (HBSerialKey<9> row; list.NextRid(row);) mRows.push_back(row.GetValue());
    }
  }

  // Of many records one by one takes much longer than in the order of their numbers. Whether the moment was over before all
  // was read.
  template <class Visitor>
  bool VisitRecords(DBRecordCursor& records, RelatedMoment const& moment, DBError& error,
                    Visitor const& visit) {
    DBField const& field = *mReference.field;
    if (field.GetMaxRepetitions() > 1) {
      for (std::size_t i = 0; error == 0 && i < mRows.size(); ++i) {
        records.Set(HBSerialKey<9>(mRows[i]));
        error = VisitRepetitions(records, mReference.spec, field, visit);
      }
      return moment.IsOver();
    }
    DBRowReader reader(records);
    std::size_t const column = reader.AddField(field);
    reader.ExpectAtOnce(mRows);
    DBTempDataPtr value;
    bool isOver = false;
    for (std::size_t i = 0; error == 0 && i < mRows.size(); ++i) {
      reader.SetRow(mRows[i]);
      if (i == 0 && !moment.IsOfGuest()) isOver = moment.IsOver();
      DBError const failure = reader.GetData(*value, column);
      if (failure == 0 && !value->IsEmpty()) visit(*value);
      if (failure != 0) error = GetEnd(mTable, failure);
    }
    bool const isReadAtOnce = reader.ReadsPages() && !moment.IsOfGuest() && !mTable.IsForeignTable();
    return isReadAtOnce ? isOver : moment.IsOver();
  }

  Reference const& mReference;
  DBTableProxy const& mTable;
  bool const mInOrder;
  std::vector<std::uint64_t> mRows;
};

// Brings all values into the result. One that its user can't read is left out, like one that isn't there.
enum class Order : bool { kAny, kOfSet };
template <class Result, class Visitor>
DBError VisitValues(DBArguments const& a, Order order, Result& result, Visitor const& visit) {
  for (std::uint32_t i = 0; a.count > 1 && i < a.count; ++i) {
    if (!a[i].IsEmpty()) visit(a[i].GetData(a.GetFileUser()));
  }
  if (a.count > 1) return 0;
  Reference const reference(a, true);
  if (reference.error != 0) return reference.error;
  if (reference.isOwn) return VisitRepetitions(*reference.cursor, reference.spec, *reference.field, visit);
  return RelatedValues(a, reference, order == Order::kOfSet).Visit(result, visit);
}

DBError AddUp(DBArguments const& a, DBSums& sums) {
  return VisitValues(a, Order::kAny, sums, [&](DBData const& value) { sums.Add(value.GetAsNumber()); });
}

DBError Sum(DBArguments const& a) {
  DBSums sums;
  if (DBError const error = AddUp(a, sums); error != 0) return error;
  return SetResult(a, sums.GetCount() ? sums.GetSum() : FixPt(FixPt::kNothing), sums.GetCount() != 0);
}

DBError Average(DBArguments const& a) {
  DBSums sums;
  if (DBError const error = AddUp(a, sums); error != 0) return error;
  if (sums.GetCount() == 0) return SetResult(a, FixPt(FixPt::kNothing), false);
  FixPt average;
  a.PrepareNumber(average);
  DBError const error = sums.GetAverage(average);
  return error != 0 ? error : SetResult(a, average);
}

DBError Count(DBArguments const& a) {
  std::int64_t count = 0;
  DBError const error = VisitValues(a, Order::kAny, count, [&](DBData const& value) {
    count += value.GetNativeType() == kDataNumber ? !value.GetAsNumber().IsNaN() : value.IsValid();
  });
  return error != 0 ? error : SetResult(a, FixPt(count), count != 0);
}

DBError FindExtreme(DBArguments const& a, int wanted) {
  // A truth value is 1 or 0.
  auto const getType = [](DBData const& value) {
    return IsNumberType(value.GetNativeType()) ? kDataNumber : value.GetNativeType();
  };
  std::optional<DBData> best;
  DBError const error = VisitValues(a, Order::kOfSet, best, [&](DBData const& value) {
    bool const isNumber = getType(value) == kDataNumber;
    if (isNumber ? !DBSums::IsUsable(value.GetAsNumber()) : !value.IsValid()) return;
    if (!best || DBData::Compare(value, *best, isNumber ? kDataNumber : getType(*best)) * wanted > 0)
      best = value;
  });
  if (error != 0) return error;
  return best ? SetResult(a, *best, true) : SetResult(a, FixPt(FixPt::kNothing), false);
}
DBError Max(DBArguments const& a) { return FindExtreme(a, 1); }
DBError Min(DBArguments const& a) { return FindExtreme(a, -1); }

DBError List(DBArguments const& a) {
  Text list;
  DBFileUser const* const fileUser = a.GetFileUser();
  DBError error = VisitValues(a, Order::kOfSet, list, [&](DBData const& value) {
    if (list.GetLength() > DBArguments::kLongestText) return;
    if (!list.IsEmpty()) AppendWhole(list, u'\r');
    std::uint32_t const fonts = value.GetFontSourceFile();
    if (!fileUser || fonts == 0 || fonts == fileUser->GetCreateStamp()) {
      AppendWhole(list, value.GetAsText(), 0u, TextBuffer::kPastEnd);
    } else {
      DBData own(value);
      BringIn(own, *fileUser);
      AppendWhole(list, own.GetAsText(), 0u, TextBuffer::kPastEnd);
    }
  });
  DBData value;
  if (error == 0) error = value.SetAsText(list, fileUser);
  return error != 0 ? error : SetResult(a, value, !list.IsEmpty());
}

DBError Spread(DBArguments const& a, bool isPopulation, bool takesRoot) {
  DBSums sums;
  DBError error = VisitValues(a, Order::kAny, sums,
                              [&](DBData const& value) { sums.AddWithSquare(value.GetAsNumber()); });
  if (error != 0) return error;
  if (sums.GetCount() == 0) return SetResult(a, FixPt(FixPt::kNothing), false);
  if (a.inputWasSeen) *a.inputWasSeen = true;  // also of what has no result
  if (sums.GetCount() == 1) return isPopulation && takesRoot ? SetResult(a, FixPt(0)) : kErrorDivisionByZero;
  constexpr int kMoreDigits = 4;
  FixPt spread;
  a.PrepareNumber(spread);
  spread.SetPrecision(spread.GetPrecision() + kMoreDigits);
  error = takesRoot ? sums.GetDeviation(isPopulation, spread) : sums.GetVariance(isPopulation, spread);
  return error != 0 ? error : SetResult(a, spread);
}
DBError StDev(DBArguments const& a) { return Spread(a, false, true); }
DBError StDevP(DBArguments const& a) { return Spread(a, true, true); }
DBError Variance(DBArguments const& a) { return Spread(a, false, false); }
DBError VarianceP(DBArguments const& a) { return Spread(a, true, false); }

// Payments at the end of each period, at today's value.
DBError Npv(DBArguments const& a) {
  if (a.GetNumber(1).IsNaN()) {
    a.Result().SetToNaN();
    return 0;
  }
  std::vector<FixPt> payments;
  DBError error = VisitValues(DBArguments{a.values, 1, a.env, a.precision}, Order::kOfSet, payments,
                              [&](DBData const& value) { payments.push_back(value.GetAsNumber()); });
  if (error != 0) return error;
  FixPt factor = a.MakeNumber();
  FixPt(1).Add(a.GetNumber(1), factor);
  FixPt total;
  a.PrepareNumber(total);
  std::int64_t period = 0;
  for (FixPt const& payment : payments) {
    if (payment.IsNaN()) total.SetToNaN();
    if (!DBSums::IsUsable(payment)) continue;
    FixPt term;
    a.PrepareNumber(term);
    error = factor.Power(FixPt(++period), term);
    if (error == 0) error = payment.Divide(term, term);
    if (error != 0) return error;
    total += term;
  }
  return SetResult(a, total, period != 0);
}

// --- Of one record among many ------------------------------------------------------------------------------

// The last repetition that has a value.
DBError ReadLastValue(DBCursor const& cursor, DBFieldSpec spec, DBField const& field, DBData& value,
                      bool& found) {
  for (std::int32_t repetition = field.GetMaxRepetitions(); repetition > 0 && !found; --repetition) {
    spec.SetRepetition(static_cast<std::int16_t>(repetition));
    DBError const error = cursor.GetData(value, spec, field);
    if (DBError const end = GetEnd(cursor.GetTableProxy(), error); end != 0) return end;
    if (error == kErrorNoRecord) return error;
    found = error == 0 && !value.IsEmpty();
  }
  return 0;
}

DBError Last(DBArguments const& a) {
  Reference const reference(a);
  if (reference.error != 0) return reference.error;
  DBTempDataPtr value;
  bool found = false;
  DBError error;
  if (reference.isOwn) {
    error = ReadLastValue(*reference.cursor, reference.spec, *reference.field, *value, found);
  } else {
    std::unique_ptr<DBCursor> related;
    error = ReadFound(related, [&] {
      DBError failure = reference.cursor->GetRelated(reference.spec.GetTableKey(), related);
      if (failure == 0) failure = related->GetRowSet()->MakeOrder();
      if (failure != 0) return failure;
      related->GetEnd();
      while (failure == 0 && !found && related->GetPrev())
        failure = ReadLastValue(*related, reference.spec, *reference.field, *value, found);
      return failure != 0 ? failure : GetLoss(related->GetTableProxy());
    });
  }
  if (error != 0 && error != kErrorNoRecord) return error;
  if (!found) value->Clear(reference.field->GetDataType());
  return SetResult(a, *value, found);
}

DBError GetNthRecord(DBArguments const& a) {
  Reference const reference(a);
  if (reference.error != 0) return reference.error;
  std::int64_t const number = a.GetInteger(1);
  DBTempDataPtr value;
  std::unique_ptr<DBCursor> record;
  DBError const error = ReadFound(record, [&]() -> DBError {
    if (reference.isOwn) {
      record = reference.cursor->MakeCursor();
    } else if (DBError const failure = reference.cursor->GetRelated(reference.spec.GetTableKey(), record);
               failure != 0) {
      return failure;
    }
    if (DBRowSet* const set = record->GetRowSet()) {
      if (DBError const failure = set->MakeOrder(); failure != 0) return failure;
    }
    if (number < 1 || !record->Get(number)) {
      DBError const loss = GetLoss(record->GetTableProxy());
      return loss != 0 ? loss : DBError(kErrorOutOfRange);
    }
    return record->GetData(*value, reference.spec, *reference.field);
  });
  return error != 0 ? error : SetResult(a, *value, !value->IsEmpty());
}

// Over all records, when the second field is the summary itself, or over the group of the record in a set
// that is sorted by the second field.
DBError GetSummary(DBArguments const& a) {
  Reference const summary(a);
  DBFieldSpec const* const group = a[1].GetSpec();
  if (summary.error != 0 || !group) return summary.error != 0 ? summary.error : DBError(kErrorNoField);
  DBTempDataPtr value;
  value->Clear(kDataNumber);
  DBError error;
  if (summary.field->GetFieldType() == DBField::kSummary) {
    std::uint16_t level = 0;
    DBRowSet const* const set = summary.cursor->GetRowSet();
    bool const isGrand = *group == summary.spec;
    if (!isGrand && set && set->GetRowOrder() == DBRowSet::kSorted) {
      level = DBSummary::FindLevel(*set, *a.GetFileUser(), *group);
      DBFieldSpec const first(group->GetTableKey(), group->GetFieldKey());
      if (level == 0) level = DBSummary::FindLevel(*set, *a.GetFileUser(), first);
    }
    if (isGrand || level != 0)
      error = summary.cursor->GetData(*value, summary.spec, *summary.field, DBData::kAllParts, level);
  }
  return error != 0 ? error : SetResult(a, *value, !value->IsEmpty());
}

DBError LookUp(DBArguments const& a, DBCursor::LookupType type) {
  Reference const source(a);
  if (source.error != 0) return source.error;
  HBSerialKey<5> const& table = source.spec.GetTableKey();
  DBTempDataPtr value;
  std::unique_ptr<DBCursor> record;
  DBError const error = ReadFound(record, [&] {
    HBSerialKey<9> row;
    DBError failure = source.cursor->FindLookupRow(table, a.env.GetRepetition(), type, row);
    if (failure == 0) failure = source.cursor->GetRelated(table, record);
    if (failure != 0) return failure;
    record->Set(row);
    return record->GetData(*value, source.spec, *source.field);
  });
  return error != 0 ? error : SetResult(a, *value, !value->IsEmpty());
}

DBError Lookup(DBArguments const& a) {
  DBError const error = LookUp(a, DBCursor::kLookupExact);
  if (error != kErrorNoMatch || a.count != 2) return error;
  a.Result() = a[1];
  if (a.inputWasSeen && !a.Result().IsEmpty()) *a.inputWasSeen = true;
  return 0;
}
DBError LookupNext(DBArguments const& a) {
  return LookUp(a, a.GetInteger(1) == 0 ? DBCursor::kLookupLower : DBCursor::kLookupHigher);
}

// What a function gives over many related records is kept with the list of these: nobody reads them again before something
// changes.
class KeptResult {
public:
  KeptResult(std::uint16_t opcode, DBArguments const& a) : mOpcode(opcode) {
    if (a.count != 1 || !DBRelatedSet::HasLargeSets() || (opcode != kSum && opcode != kCount)) return;
    Reference const reference(a, true);
    if (reference.error != 0 || reference.isOwn || reference.field->GetFieldType() == DBField::kSummary ||
        reference.field->HasAnyOfOptions(DBField::kUnstored | DBField::kGlobal))
      return;
    HBSerialKey<5> const& table = reference.spec.GetTableKey();
    std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(
        reference.cursor->GetAliasFileUser(), reference.cursor->GetTableAliasKey(), table);
    if (!way || !way->hasStoredRows || reference.cursor->GetRelated(table, mRecords) != 0) return;
    mSet = dynamic_cast<DBRelatedSet*>(mRecords->GetRowSet());
    mName.Concat(KSummary, reference.field->GetKey(), HBInt16Key(opcode),
                 HBInt16Key(static_cast<std::uint16_t>(a.precision)));
  }
  bool Read(DBArguments const& a) const {
    FixPt number;
    if (!mSet || !mSet->GetResult(mName, number)) return false;
    static_cast<void>(SetResult(a, number, !number.IsEmpty() && !(mOpcode == kCount && number.IsZero())));
    return true;
  }
  void Write(DBArguments const& a) const {
    if (mSet && a.Result().IsNumber()) mSet->KeepResult(mName, a.Result().GetNumber());
  }

private:
  static constexpr std::uint16_t kCount = 128;
  static constexpr std::uint16_t kSum = 133;
  std::uint16_t const mOpcode;
  std::unique_ptr<DBCursor> mRecords;
  DBRelatedSet* mSet = nullptr;
  HBKey<20> mName;
};

DBError SolveAnew(std::uint16_t opcode, DBArguments const& a) {
  switch (opcode) {
    case 127:
      return Average(a);
    case 128:
      return Count(a);
    case 129:
      return Max(a);
    case 130:
      return Min(a);
    case 131:
      return StDev(a);
    case 132:
      return StDevP(a);
    case 133:
      return Sum(a);
    case 134:
      return GetSummary(a);
    case 135:
      return List(a);
    case 138:
      return Last(a);
    case 139:
      return GetNthRecord(a);
    case 141:
      return Npv(a);
    case 160:
      return Variance(a);
    case 161:
      return VarianceP(a);
    case 224:
      return Lookup(a);
    case 225:
      return LookupNext(a);
    default:
      return kErrorNotPossible;
  }
}

DBError Solve(std::uint16_t opcode, DBArguments const& a) {
  TotalsOfAll::Total* const total = TotalsOfAll::Find(opcode, a);
  if (total && total->isKnown) {
    a.Result() = total->value;
    if (a.inputWasSeen && !a.Result().IsEmpty()) *a.inputWasSeen = true;
    return 0;
  }
  KeptResult const kept(opcode, a);
  if (kept.Read(a)) return 0;
  DBError const error = SolveAnew(opcode, a);
  if (error == 0) kept.Write(a);
  if (error == 0 && total) {
    total->value = a.Result();
    total->isKnown = true;
  }
  return error;
}

}  // namespace

TotalsOfAll::Total* TotalsOfAll::Find(std::uint16_t opcode, DBArguments const& a) {
  DBFieldSpec const* const field = sCurrent && a.count == 1 ? a[0].GetSpec() : nullptr;
  if (!field || !DBOpcodes::IsAggregate(opcode) || a.env.GetCursor() != &sCurrent->mParent ||
      !IsBesideOne(a.env, field->GetTableKey()))
    return nullptr;
  DBFileUser& fileUser = sCurrent->mParent.GetAliasFileUser();
  std::deque<Total>& totals = sCurrent->mTotals;
  auto found = std::find_if(totals.begin(), totals.end(), [&](Total const& total) {
    return total.opcode == opcode && total.precision == a.precision && total.field == *field;
  });
  if (found == totals.end()) {
    DBFieldSources sources(fileUser, *field);
    bool const readsVariables = sources.MayReadVariables();
    found = totals.insert(found, Total{opcode, a.precision, *field, std::move(sources), readsVariables});
  }
  if (!found->readsVariables) return &*found;
  // The formula may set them anew for each record. But often it sets others, such as to count those that are above it.
  std::string variables = found->sources.GetVariables();
  if (found->sources.MayReadAnyVariable()) {
    variables += ' ' + std::to_string(fileUser.GetGlobalVars().CountChanges() +
                                      fileUser.GetScopedVars().CountChanges());
  }
  if (found->variables != variables) found->isKnown = false;
  found->variables = std::move(variables);
  return &*found;
}

void InstallRecordFunctions() { DBRecordFunctions::Install(Solve); }

}  // namespace Velmar
