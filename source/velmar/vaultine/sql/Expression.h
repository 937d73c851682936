#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "vaultine/sql/SqlTree.h"
#include "vaultine/sql/TableInfo.h"
#include "vaultine/sql/Value.h"

namespace VQL {

class Parameters;
class RowQuery;
struct QueryEnv;

constexpr DBDataType kUndetermined{8};  // the type of a parameter

// Something that has a value for the rows on which the tables of a statement stand. The statement owns its
// expressions, which may be part of several others.
class Expression {
public:
  Expression() = default;
  virtual ~Expression() = default;
  Expression(Expression const&) = delete;
  Expression& operator=(Expression const&) = delete;

  virtual DBDataType GetType() const = 0;
  virtual int Solve(Value& result) = 0;  // after an error the value is NULL
  // Itself and all that it is made of, but not the queries within.
  virtual void ForEach(std::function<void(Expression&)> const& visit) { visit(*this); }
  virtual RowQuery* GetSubQuery() const noexcept { return nullptr; }  // that it asks
};

class Constant final : public Expression {
public:
  explicit Constant(Value value, bool isDefault = false) : mValue(std::move(value)), mIsDefault(isDefault) {}
  Value const& GetValue() const noexcept { return mValue; }
  bool IsNull() const noexcept { return mValue.IsNull(); }
  bool IsDefault() const noexcept { return mIsDefault; }  // what a new record gets by itself
  DBDataType GetType() const override { return IsNull() ? kDataText : mValue.GetType(); }
  int Solve(Value& result) override {
    result = mValue;
    return 0;
  }

private:
  Value const mValue;
  bool const mIsDefault;
};

class FieldRef final : public Expression {
public:
  FieldRef(TableInfo& table, TableInfo::Column& column, RowQuery& query) noexcept
      : mTable(table), mColumn(column), mQuery(query) {}
  TableInfo& GetTable() const noexcept { return mTable; }
  TableInfo::Column& GetColumn() const noexcept { return mColumn; }
  RowQuery& GetQuery() const noexcept { return mQuery; }  // whose table it is
  std::int16_t GetRepetition() const noexcept { return mRepetition; }
  void SetRepetition(std::int16_t repetition) noexcept { mRepetition = repetition; }
  void SetSubscript(Expression* subscript) noexcept { mSubscript = subscript; }
  bool HasDynamicRepetition() const noexcept { return mSubscript != nullptr; }
  bool IsSameColumn(FieldRef const& other) const noexcept {
    return &mColumn == &other.mColumn && mRepetition == other.mRepetition && !mSubscript && !other.mSubscript;
  }
  DBDataType GetType() const override { return mColumn.type; }
  int Solve(Value& result) override;
  void ForEach(std::function<void(Expression&)> const& visit) override {
    visit(*this);
    if (mSubscript) mSubscript->ForEach(visit);
  }

private:
  TableInfo& mTable;
  TableInfo::Column& mColumn;
  RowQuery& mQuery;
  std::int16_t mRepetition = 1;
  Expression* mSubscript = nullptr;
};

// A value that comes with each run of the statement.
class Param final : public Expression {
public:
  Param(Parameters const& parameters, unsigned number, bool isNamed) noexcept
      : mParameters(parameters), mNumber(number), mIsNamed(isNamed) {}
  DBDataType GetType() const override { return kUndetermined; }
  int Solve(Value& result) override;

private:
  Parameters const& mParameters;
  unsigned const mNumber;
  bool const mIsNamed;
};

// An operator, a predicate or a function, as the table in Functions.cpp has it.
class Expr : public Expression {
public:
  Expr(ExprType type, std::vector<Expression*> operands) : mType(type), mOperands(std::move(operands)) {}
  ExprType GetExprType() const noexcept { return mType; }
  std::vector<Expression*> const& GetArgs() const noexcept { return mOperands; }
  DBDataType GetType() const override;
  int Solve(Value& result) override;
  void ForEach(std::function<void(Expression&)> const& visit) override;

  bool IsValid() const noexcept;  // it has as many operands as it takes
  // The first operand whose type does not suit, or -1. Given apart, since parameters take that of others.
  int FindInvalidOperand(std::vector<DBDataType> const& types) const;
  static bool IsComparable(DBDataType a, DBDataType b) noexcept;
  // With the operands exchanged; kNoExprType when there is none.
  static ExprType TransposeType(ExprType type) noexcept;
  static bool InvertOperation(ExprType& type) noexcept;  // into its negation; false: it has none
  static ExprType FindFunction(unistring const& name) noexcept;
  // A comparison with NULL is never true. The second value is taken as the first one's kind.
  static bool DataCompare(ExprType type, Value const& a, Value b);
  // As functions are that don't join texts.
  bool IsNullWithAnyOperand() const noexcept {
    return mType > kNot && mType != kConcat && mType != kConcatTrim;
  }

private:
  int SolveCondition(Value& result);
  int SolveLogical(Value& result);

  ExprType const mType;
  std::vector<Expression*> const mOperands;
};

// Values that were met, to find one again.
class ValueSet {
public:
  bool Add(Value const& value) { return mValues.insert(value).second; }  // false: it was there
  template <class Visit>
  void ForEach(Visit const& visit) const {
    std::for_each(mValues.begin(), mValues.end(), visit);
  }
  bool Has(Value const& value) const { return mValues.contains(value); }
  void Clear() { mValues.clear(); }

private:
  struct Hash {
    std::size_t operator()(Value const& value) const { return value.GetHash(); }
  };
  std::unordered_set<Value, Hash> mValues;
};

// What somebody has solved for a query that he asks.
class Solved final : public Expression {
public:
  explicit Solved(DBDataType type) noexcept : mType(type) {}
  void SetValue(Value const& value) { mValue = value; }
  DBDataType GetType() const override { return mType; }
  int Solve(Value& result) override {
    result = mValue;
    return 0;
  }

private:
  DBDataType const mType;
  Value mValue;
};

// A comparison with some values, or all rows of a query: it holds for one of them, or for each.
class Quantified final : public Expression {
public:
  Quantified(ExprType type, Modifier modifier, Expression& value, std::vector<Expression*> others,
             RowQuery* query);
  // Whether it asks for rows whose value is one of some constants.
  bool IsList() const noexcept { return mType == kEqual && !mIsAll && !mQuery; }
  bool MayHoldForNull() const noexcept { return mIsAll && mQuery; }  // it does when there are no rows
  Expression& GetValue() const noexcept { return mValue; }
  std::vector<Expression*> const& GetOthers() const noexcept { return mOthers; }
  // By it the query may leave out rows that don't decide.
  void SetSolved(Solved& solved) noexcept { mSolved = &solved; }
  RowQuery* GetSubQuery() const noexcept override { return mQuery; }
  DBDataType GetType() const override { return kDataBoolean; }
  int Solve(Value& result) override;
  void ForEach(std::function<void(Expression&)> const& visit) override;

private:
  int CompareWithRows(Value const& value, bool& holds);
  DBDataType GetSetType() const;
  bool FindInSet(Value const& value, bool& holds);
  void FillSet();
  bool IsAmongStored(Value const& value) const;

  ExprType const mType;
  bool const mIsAll;
  Expression& mValue;
  std::vector<Expression*> const mOthers;
  RowQuery* const mQuery;
  Solved* mSolved = nullptr;
  bool const mAsksForMember;  // whether a value is among many, or is none of them
  bool const mHasConstants;   // many others, and nothing but these
  ValueSet mSet;              // of them or of a query's rows, unless those have no room in memory
  std::vector<Value> mSigns;  // then each of these begins some of the stored ones, which come in order
  std::uint64_t mSetRun = 0;
  bool mHasSet = false;  // which tells the same as all rows
  bool mSetHasNull = false;
};

// The result of the first case that holds. Each holds when its condition is true, or with an operand when that equals its value.
class Case final : public Expression {
public:
  void SetOperand(Expression& operand) noexcept { mOperand = &operand; }
  void Add(Expression& condition, Expression& result) { mCases.push_back({&condition, &result}); }
  void SetElse(Expression& result) noexcept { mElse = &result; }
  DBDataType GetType() const override;
  int Solve(Value& result) override;
  void ForEach(std::function<void(Expression&)> const& visit) override;

private:
  struct Pair {
    Expression* condition;
    Expression* result;
  };
  Expression* mOperand = nullptr;
  std::vector<Pair> mCases;
  Expression* mElse = nullptr;
};

// The first of some values that is there; or the first one, unless it equals the second.
class Alternative final : public Expression {
public:
  enum Kind : std::uint8_t { kFirstValue, kUnlessEqual };
  Alternative(Kind kind, std::vector<Expression*> values) : mKind(kind), mValues(std::move(values)) {}
  DBDataType GetType() const override;
  int Solve(Value& result) override;
  void ForEach(std::function<void(Expression&)> const& visit) override;

private:
  Kind const mKind;
  std::vector<Expression*> const mValues;
};

// The value of a query with one column and at most one row; or whether it has any row, or exactly one.
class SubQueryExpr final : public Expression {
public:
  SubQueryExpr(RowQuery& query, ExprType type = kNoExprType) noexcept : mQuery(query), mType(type) {}
  RowQuery* GetSubQuery() const noexcept override { return &mQuery; }
  DBDataType GetType() const override;
  int Solve(Value& result) override;

private:
  RowQuery& mQuery;
  ExprType const mType;
};

// A value of many rows. The query that gathers them puts it here for each group.
class Aggregate final : public Expression {
public:
  Aggregate(ExprType type, Expression* operand, bool isDistinct) noexcept
      : mType(type), mOperand(operand), mIsDistinct(isDistinct) {}
  ExprType GetExprType() const noexcept { return mType; }
  Expression* GetOperand() const noexcept { return mOperand; }  // null: it counts rows
  bool IsDistinct() const noexcept { return mIsDistinct; }
  void SetValue(Value value) noexcept { mValue = std::move(value); }
  DBDataType GetType() const override;
  int Solve(Value& result) override {
    result = mValue;
    return 0;
  }

private:
  ExprType const mType;
  Expression* const mOperand;
  bool const mIsDistinct;
  Value mValue;
};

// What functions need to know of a statement's user.
class CurrentUser final : public Expression {
public:
  explicit CurrentUser(DBFileUser const& fileUser) noexcept : mFileUser(fileUser) {}
  DBDataType GetType() const override { return kDataText; }
  int Solve(Value& result) override;

private:
  DBFileUser const& mFileUser;
};

// The date, the time or both, when the statement began.
class CurrentMoment final : public Expression {
public:
  CurrentMoment(QueryEnv& env, DBDataType type) noexcept;
  DBDataType GetType() const override { return mType; }
  int Solve(Value& result) override;

private:
  QueryEnv const& mEnv;
  DBDataType const mType;
};

}  // namespace VQL
