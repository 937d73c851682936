/*
 * Evaluates the expressions of a query as a tree: each node solves its operands, combines their
 * values and returns an error code, with the answer in the result that its caller passed. Null is
 * an ordinary value, not an error. Comparisons go through Expr::DataCompare, where null makes the
 * answer false; Quantified replaces many of them by one search in a set where it can. GetType and
 * the checks of operands work without evaluating anything, and ForEach visits a node before what
 * is below it.
 */
#include "vaultine/sql/Expression.h"

#include <algorithm>
#include <cctype>

#include "DBFileUser.h"
#include "VQLParameters.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/sql/Functions.h"
#include "vaultine/sql/RowQuery.h"

namespace VQL {

namespace {

constexpr std::size_t kFew = 8;           // they are looked at one after the other
constexpr std::size_t kRowsOfSign = 100;  // see Quantified::mSigns

// What the letter of an operand asks for.
DBDataType GetWantedType(char letter) noexcept {
  // Case only tells whether an operand is required, see IsValid. Other letters, such as C, ask for
  // no conversion.
  switch (std::toupper(letter)) {
    case 'T':
      return kDataText;
    case 'N':
      return kDataNumber;
    case 'D':
      return kDataDate;
    case 'H':
      return kDataTime;
    default:
      return kDataNone;
  }
}

}  // namespace

int FieldRef::Solve(Value& result) {
  std::int16_t repetition = mRepetition;
  if (mSubscript) {
    int const error = mSubscript->Solve(result);
    if (error != 0) return error;
    result.ConvertTo(kDataNumber);
    std::int64_t const number = result.IsNull() ? 0 : result.GetNumber().AsLongLong();
    result.SetNull();
    // A subscript that is null or out of range gives null, not an error. The range is checked
    // before the cast, which would turn 65537 into 1.
    if (number < 1 || number > mColumn.repetitions) return 0;
    repetition = static_cast<std::int16_t>(number);
  }
  return mTable.Read(mColumn, repetition, result);
}

int Param::Solve(Value& result) {
  result = mIsNamed ? mParameters.GetNamedValue(mNumber) : mParameters.GetDynamicValue(mNumber);
  return 0;
}

int CurrentUser::Solve(Value& result) {
  unistring const& name = mFileUser.GetAuthenticationInfo().GetUserNameW();
  result.SetText(name == DBAuthenticationInfo::kPredefined ? unistring(u"[Guest]") : name);
  return 0;
}

CurrentMoment::CurrentMoment(QueryEnv& env, DBDataType type) noexcept : mEnv(env), mType(type) {
  // Set as soon as the expression exists, so that it is known before the query runs. Solve doesn't
  // look at the clock but takes mEnv.now, which has to be filled by then.
  env.asksForTime = true;
}

int CurrentMoment::Solve(Value& result) {
  result.SetTime(mEnv.now, mType);
  return 0;
}

// --- Types -------------------------------------------------------------------------------------------------

DBDataType Expr::GetType() const {
  DBDataType const type = GetFunctionInfo(mType).result;
  // Without a fixed result type, the type follows from the first two operands, so both must be
  // there.
  return type == kDataNone ? GetSumType(mOperands[0]->GetType(), mOperands[1]->GetType()) : type;
}

bool Expr::IsValid() const noexcept {
  // A capital letter stands for a required operand, a small one for an optional one, and a star at
  // the end for any number more. So \"TNn\" takes 2 or 3 operands, and \"TT*\" at least 2.
  std::string_view const letters = GetFunctionInfo(mType).operands;
  bool const isOpen = letters.ends_with('*');
  std::size_t const most = letters.size() - isOpen;
  auto const least = static_cast<std::size_t>(
      std::count_if(letters.begin(), letters.end(), [](char letter) { return std::isupper(letter); }));
  return mType != kNoExprType && mOperands.size() >= least && (isOpen || mOperands.size() <= most);
}

bool Expr::IsComparable(DBDataType a, DBDataType b) noexcept {
  // The order matters: a date may be compared with a text but not a text with a date, since
  // DataCompare converts the second value to the type of the first. Two undetermined types give no
  // type to compare in.
  if (a == b) return a != kUndetermined && a != kDataNone;
  if (IsNumberType(a) && IsNumberType(b)) return true;
  if (IsDateTimeType(a) && b == kDataText) return true;
  return (a == kUndetermined && b != kDataNone) || (b == kUndetermined && a != kDataNone);
}

int Expr::FindInvalidOperand(std::vector<DBDataType> const& types) const {
  std::string_view const letters = GetFunctionInfo(mType).operands;
  // Gives the index of the first operand that doesn't fit, or -1. The letter C compares with the
  // first operand, so a first one of undetermined type fails against itself.
  for (std::size_t i = 0; i < types.size() && i < letters.size(); ++i) {
    DBDataType const type = types[i];
    bool isValid = true;
    switch (std::toupper(letters[i])) {
      case 'C':
        isValid = IsComparable(types[0], type);
        break;
      case 'T':
        isValid = type == kDataText || type == kUndetermined;
        break;
      case 'N':
        isValid = IsNumberType(type) || type == kUndetermined;
        break;
      case 'D':
      case 'H':
        isValid = type == GetWantedType(letters[i]) || type == kDataTimeStamp || type == kUndetermined;
        break;
      default:
        break;
    }
    if (!isValid) return static_cast<int>(i);
  }
  bool const isSum = GetFunctionInfo(mType).result == kDataNone;
  // If two types can't be added up, the second operand is the one reported.
  return isSum && types.size() == 2 && GetSumType(types[0], types[1]) == kDataNone ? 1 : -1;
}

ExprType Expr::TransposeType(ExprType type) noexcept {
  // For exchanged operands: a < b is the same as b > a. Whatever has no such counterpart gives
  // kNoExprType.
  switch (type) {
    case kEqual:
    case kNotEqual:
      return type;
    case kLess:
      return kGreater;
    case kLessEqual:
      return kGreaterEqual;
    case kGreater:
      return kLess;
    case kGreaterEqual:
      return kLessEqual;
    default:
      return kNoExprType;
  }
}

bool Expr::InvertOperation(ExprType& type) noexcept {
  // For kAnd and kOr the operands have to be inverted too. With null, a comparison and its
  // counterpart are both false, so the inverted one isn't the same as kNot around the first.
  // Without a counterpart the type stays as it is.
  static constexpr ExprType kPairs[][2] = {{kEqual, kNotEqual},     {kLess, kGreaterEqual},
                                           {kLessEqual, kGreater},  {kIsNull, kIsNotNull},
                                           {kBetween, kNotBetween}, {kAnd, kOr}};
  for (auto const& [a, b] : kPairs) {
    if (type != a && type != b) continue;
    type = type == a ? b : a;
    return true;
  }
  return false;
}

void Expr::ForEach(std::function<void(Expression&)> const& visit) {
  visit(*this);
  for (Expression* const operand : mOperands) operand->ForEach(visit);
}

// --- Evaluation --------------------------------------------------------------------------------------------

bool Expr::DataCompare(ExprType type, Value const& a, Value b) {
  // Null on either side gives false, even for kNotEqual. The first value's type counts: the number
  // 12 equals the text \"12\", which is converted, and b is a copy for that reason.
  if (a.IsNull()) return false;
  if (type == kLike || type == kPart) {
    Value text = a;
    text.ConvertTo(kDataText);
    b.ConvertTo(kDataText);
    if (b.IsNull()) return false;
    // kPart looks for the first text within the second, not the other way round.
    return type == kLike ? MatchesPattern(text.GetText(), b.GetText())
                         : b.GetText().find(text.GetText()) != std::u16string_view::npos;
  }
  if (a.GetType() != b.GetType()) b.ConvertTo(a.GetType());
  if (b.IsNull()) return false;
  int const order = Value::Compare(a, b);
  switch (type) {
    case kEqual:
      return order == 0;
    case kNotEqual:
      return order != 0;
    case kLess:
      return order < 0;
    case kLessEqual:
      return order <= 0;
    case kGreater:
      return order > 0;
    default:
      return order >= 0;
  }
}

int Expr::Solve(Value& result) {
  // Expressions nest as deeply as the query does; an error here comes before the recursion
  // exhausts the stack.
  if (Thread::OutOfStack()) return kErrorTooDeep;
  // Relies on the order of ExprType: all conditions come up to kNot, all functions with a solve of
  // their own behind it.
  if (mType <= kNot) return SolveCondition(result);
  FunctionInfo const& info = GetFunctionInfo(mType);
  std::size_t const count = mOperands.size();
  // There is room for three, so no function behind kNot may take more operands.
  Value operands[3];
  for (std::size_t i = 0; i < count; ++i) {
    Value& operand = operands[i];
    if (int const error = mOperands[i]->Solve(operand); error != 0) {
      result.SetNull();
      return error;
    }
    if (DBDataType const wanted = GetWantedType(info.operands[i]); wanted != kDataNone)
      operand.ConvertTo(wanted);
    // The first null decides, and later operands aren't solved. Only the two kinds of
    // concatenation get to see nulls.
    bool const takesNull = mType == kConcat || mType == kConcatTrim;
    if (operand.IsNull() && !takesNull) {
      result.SetNull();
      return 0;
    }
  }
  result.SetNull();
  return info.solve(operands, count, result);
}

int Expr::SolveCondition(Value& result) {
  if (mType == kAnd || mType == kOr) return SolveLogical(result);
  if (int const error = mOperands[0]->Solve(result); error != 0) return error;
  switch (mType) {
    case kNot:
      // Null stays null here, while kIsNull and its like turn it into true or false.
      if (!result.IsNull()) result.SetBool(!result.IsTrue());
      return 0;
    case kIsNull:
    case kIsEmpty:
    case kIsUnknown:
      result.SetBool(result.IsNull());
      return 0;
    case kIsNotNull:
      result.SetBool(!result.IsNull());
      return 0;
    case kIsTrue:
    case kIsFalse:
      result.ConvertTo(kDataNumber);
      // For 0, kIsFalse gives true, since false equals false; null remains null.
      if (!result.IsNull()) result.SetBool(result.IsTrue() == (mType == kIsTrue));
      return 0;
    default:
      break;
  }
  Value other;
  if (int const error = mOperands[1]->Solve(other); error != 0) {
    result.SetNull();
    return error;
  }
  if (mType != kBetween && mType != kNotBetween) {
    result.SetBool(DataCompare(mType, result, std::move(other)));
    return 0;
  }
  bool const isBetween = mType == kBetween;
  bool holds = DataCompare(isBetween ? kGreaterEqual : kLess, result, std::move(other));
  // The second bound is solved only if the first one hasn't decided. 5 between 3 and 7 passes 5 >=
  // 3 and goes on to 5 <= 7; 2 not between 3 and 7 already holds with 2 < 3.
  if (holds == isBetween) {
    if (int const error = mOperands[2]->Solve(other); error != 0) {
      result.SetNull();
      return error;
    }
    holds = DataCompare(isBetween ? kLessEqual : kGreater, result, std::move(other));
  }
  result.SetBool(holds);
  return 0;
}

// Stops where the rest can't change the answer.
int Expr::SolveLogical(Value& result) {
  // True decides an OR, false an AND. A null doesn't stop the loop, because a later operand may
  // still decide: null AND false is false, null AND true is null. Errors of operands behind the
  // deciding one don't show.
  bool const decides = mType == kOr;
  bool hasNull = false;
  for (Expression* const operand : mOperands) {
    if (int const error = operand->Solve(result); error != 0) {
      result.SetNull();
      return error;
    }
    if (result.IsNull()) {
      hasNull = true;
    } else if (result.IsTrue() == decides) {
      result.SetBool(decides);
      return 0;
    }
  }
  if (hasNull) {
    result.SetNull();
  } else {
    result.SetBool(!decides);
  }
  return 0;
}

// --- Comparisons with many ---------------------------------------------------------------------------------

Quantified::Quantified(ExprType type, Modifier modifier, Expression& value, std::vector<Expression*> others,
                       RowQuery* query)
    : mType(type),
      mIsAll(modifier == kAll),
      mValue(value),
      mOthers(std::move(others)),
      mQuery(query),
      mAsksForMember(type == (mIsAll ? kNotEqual : kEqual)),
      mHasConstants(mOthers.size() > kFew &&
                    std::all_of(mOthers.begin(), mOthers.end(), [](Expression* other) {
                      // FillSet casts them to Constant without another check, so a single other
                      // kind rules the set out.
                      return dynamic_cast<Constant*>(other) != nullptr;
                    })) {
  // Only equal to any and different from all can be answered by a set, and only if the rows don't
  // depend on the outer row.
  if (mQuery && mAsksForMember && !mQuery->IsCorrelated()) mQuery->SetAskedForValues();
}

void Quantified::ForEach(std::function<void(Expression&)> const& visit) {
  visit(*this);
  mValue.ForEach(visit);
  for (Expression* const other : mOthers) other->ForEach(visit);
}

int Quantified::Solve(Value& result) {
  Value value;
  int error = mValue.Solve(value);
  // The answer for an empty list: true for all, false for any. The first comparison that differs
  // from it ends the search: 5 > all of (3, 7, 1) stops at 7 with false.
  bool holds = mIsAll;
  if (mQuery) {
    if (error == 0) error = CompareWithRows(value, holds);
  } else if (error != 0 || !mHasConstants || !FindInSet(value, holds)) {
    for (Expression* const other : mOthers) {
      if (error == 0) error = other->Solve(result);
      if (error != 0) break;
      holds = Expr::DataCompare(mType, value, std::move(result));
      if (holds != mIsAll) break;
    }
  }
  if (error == 0) {
    result.SetBool(holds);
  } else {
    result.SetNull();
  }
  return error;
}

int Quantified::CompareWithRows(Value const& value, bool& holds) {
  if (mSolved) mSolved->SetValue(value);
  if (int const error = mQuery->Update(RowQuery::kAllRows); error != 0) return error;
  ResultRows const& rows = mQuery->GetRows();
  // Few rows are compared one by one, as are those for which FindInSet has no answer. The loop
  // needs holds to come in as mIsAll.
  if (rows.GetCount() > kFew && FindInSet(value, holds)) return 0;
  Task& task = *mQuery->GetEnv().task;
  for (std::size_t row = 0; row < rows.GetCount() && holds == mIsAll; ++row) {
    // A result may be long, so the task can end the loop between rows, and its error becomes that
    // of the expression.
    if (!task.Continue()) return task.GetError().GetCode();
    holds = Expr::DataCompare(mType, value, rows[row][0]);
  }
  return 0;
}

DBDataType Quantified::GetSetType() const { return mQuery ? mQuery->GetColumns()[0].type : mValue.GetType(); }

bool Quantified::FindInSet(Value const& value, bool& holds) {
  // Returns false if it can't tell, and the caller then compares one by one. It is called only
  // with more than kFew values, so the set behind it is never that of an empty list.
  if (!mAsksForMember || (mQuery && mQuery->IsCorrelated())) return false;
  if (value.IsNull()) {  // equals none, and differs from none
    holds = false;
    return true;
  }
  // DataCompare would convert each value to this one's type, while the set holds them in the
  // column's type; a search could answer differently.
  if (value.GetType() != GetSetType()) return false;
  std::uint64_t const run = mQuery ? mQuery->GetEnv().run : 1;  // constants stay
  // Filled once for each run of the query, also when the attempt ends without a usable set.
  if (std::exchange(mSetRun, run) != run) FillSet();
  if (!mHasSet) return false;
  bool const isMember = mSigns.empty() ? mSet.Has(value) : IsAmongStored(value);
  // A null among the values makes different from all false, just as DataCompare does in the loop:
  // 5 differs from 3 but not from null.
  holds = mIsAll ? !mSetHasNull && !isMember : isMember;
  return true;
}

// A CASE may give values of several kinds. All are compared as values of the column's type.
void Quantified::FillSet() {
  DBDataType const type = GetSetType();
  mSet.Clear();
  mSigns.clear();
  mHasSet = true;
  mSetHasNull = false;
  auto const add = [&](Value value) {
    value.ConvertTo(type);
    if (value.IsNull()) {
      mSetHasNull = true;
    } else {
      mSet.Add(value);
    }
  };
  for (Expression* const other : mOthers) add(static_cast<Constant*>(other)->GetValue());
  if (!mQuery) return;
  ResultRows const& rows = mQuery->GetRows();
  if (rows.IsStored()) {
    // Stored rows are relied on to be sorted with null in front, so the first row tells whether
    // there is one.
    mSetHasNull = rows[0][0].IsNull();
    // Kinds come one after the other.
    mHasSet =
        rows[mSetHasNull ? 1 : 0][0].GetType() == type && rows[rows.GetCount() - 1][0].GetType() == type;
    // Only every 100th value is kept in memory: 250 rows leave those of rows 0, 100 and 200. That
    // mSigns isn't empty tells FindInSet to search the rows instead of mSet.
    for (std::size_t row = 0; mHasSet && row < rows.GetCount(); row += kRowsOfSign)
      mSigns.push_back(rows[row][0]);
    return;
  }
  for (std::size_t row = 0; row < rows.GetCount(); ++row) add(rows[row][0]);
}

bool Quantified::IsAmongStored(Value const& value) const {
  ResultRows const& rows = mQuery->GetRows();
  // Finds the first sign above the value; the block before it is the only one that can hold the
  // value.
  auto const behind =
      std::upper_bound(mSigns.begin(), mSigns.end(), value,
                       [](Value const& a, Value const& b) { return Value::Compare(a, b) < 0; });
  std::size_t end =
      std::min(static_cast<std::size_t>(behind - mSigns.begin()) * kRowsOfSign, rows.GetCount());
  // With 250 rows and 2 signs not above the value, rows 100 to 199 are searched; with 3, the end
  // is cut to 250 and the begin is 200. With none, both are 0 and no row is read. A block takes at
  // most 7 comparisons.
  std::size_t begin = end - (end == 0 ? 0 : (end - 1) % kRowsOfSign + 1);
  while (begin < end) {
    std::size_t const middle = begin + (end - begin) / 2;
    int const order = Value::Compare(rows[middle][0], value);
    if (order == 0) return true;
    (order < 0 ? begin : end) = order < 0 ? middle + 1 : middle;
  }
  return false;
}

// --- Cases and queries -------------------------------------------------------------------------------------

namespace {

bool IsNullConstant(Expression const& expression) noexcept {
  // Meant for a null written as a constant; an expression that merely turns out null has a type of
  // its own.
  auto const* const constant = dynamic_cast<Constant const*>(&expression);
  return constant && constant->IsNull();
}

}  // namespace

DBDataType Case::GetType() const {
  // ELSE comes first, then the branches from the last to the first. Null constants are passed over
  // as they tell no type; if there is nothing else, it is text.
  if (mElse && !IsNullConstant(*mElse)) return mElse->GetType();
  for (auto pair = mCases.rbegin(); pair != mCases.rend(); ++pair) {
    if (!IsNullConstant(*pair->result)) return pair->result->GetType();
  }
  return kDataText;
}

int Case::Solve(Value& result) {
  if (Thread::OutOfStack()) return kErrorTooDeep;
  Value operand;
  // Solved once, before the branches, and not again for each of them.
  if (int const error = mOperand ? mOperand->Solve(operand) : 0; error != 0) {
    result.SetNull();
    return error;
  }
  for (Pair const& pair : mCases) {
    if (int const error = pair.condition->Solve(result); error != 0) {
      result.SetNull();
      return error;
    }
    // A null operand equals nothing, not even a null condition, so such a case ends at ELSE. Only
    // the result of the chosen branch is solved.
    bool const holds = mOperand ? Expr::DataCompare(kEqual, operand, std::move(result)) : result.IsTrue();
    if (holds) return pair.result->Solve(result);
  }
  result.SetNull();
  return mElse ? mElse->Solve(result) : 0;
}

void Case::ForEach(std::function<void(Expression&)> const& visit) {
  visit(*this);
  if (mOperand) mOperand->ForEach(visit);
  for (Pair const& pair : mCases) {
    pair.condition->ForEach(visit);
    pair.result->ForEach(visit);
  }
  if (mElse) mElse->ForEach(visit);
}

DBDataType Alternative::GetType() const {
  if (mKind == kUnlessEqual) return mValues[0]->GetType();
  auto const last = std::find_if(mValues.rbegin(), mValues.rend(),
                                 [](Expression const* value) { return !IsNullConstant(*value); });
  return last == mValues.rend() ? kDataText : (*last)->GetType();
}

int Alternative::Solve(Value& result) {
  if (Thread::OutOfStack()) return kErrorTooDeep;
  if (mKind == kFirstValue) {
    int error = 0;
    // The first value is solved in any case, as the result may still hold something old. Of (null,
    // 3, 4) the second is the answer, and the third isn't solved.
    for (std::size_t i = 0; i < mValues.size() && (i == 0 || (error == 0 && result.IsNull())); ++i)
      error = mValues[i]->Solve(result);
    return error;
  }
  Value other;
  int error = mValues[0]->Solve(result);
  if (error == 0) error = mValues[1]->Solve(other);
  // 5 and 5 give null, 5 and 6 give 5. If the second is null, the first one stays, since the
  // comparison is false.
  if (error != 0 || Expr::DataCompare(kEqual, result, std::move(other))) result.SetNull();
  return error;
}

void Alternative::ForEach(std::function<void(Expression&)> const& visit) {
  visit(*this);
  for (Expression* const value : mValues) value->ForEach(visit);
}

DBDataType SubQueryExpr::GetType() const {
  if (mType != kNoExprType) return kDataBoolean;
  return mQuery.GetColumns().empty() ? kDataText : mQuery.GetColumns()[0].type;
}

int SubQueryExpr::Solve(Value& result) {
  result.SetNull();
  // One row is enough to know that some exist. Otherwise two are asked for, since a second one
  // already shows that there isn't just one.
  if (int const error = mQuery.Update(mType == kExists ? 1 : 2); error != 0) return error;
  ResultRows const& rows = mQuery.GetRows();
  if (mType == kExists) {
    result.SetBool(rows.GetCount() > 0);
  } else if (mType == kUnique) {
    result.SetBool(rows.GetCount() == 1);
  } else if (rows.GetCount() > 1) {
    // A query used as a value may give one row at most; without a row it is null, as set at the
    // beginning.
    return kErrorManyRows;
  } else if (rows.GetCount() == 1) {
    result = rows[0][0];
  }
  return 0;
}

DBDataType Aggregate::GetType() const {
  DBDataType const type = GetFunctionInfo(mType).result;
  // Without a fixed type, the aggregate has that of its single operand, unlike Expr, which
  // combines two.
  return type == kDataNone ? mOperand->GetType() : type;
}

}  // namespace VQL
