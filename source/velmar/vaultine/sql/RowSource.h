#pragma once

#include <memory>
#include <unordered_map>
#include <vector>

#include "DBRidList.h"
#include "vaultine/sql/Expression.h"

namespace VQL {

struct QueryEnv;

// Finds the rows of one table that may suit the rows which the statement looks at in the tables around it:
// all of them, or those that an index has for some values. What it finds is to be checked again, since an
// index knows values by their first line and a part of it, and not what its user is changing.
class RowSource {
public:
  explicit RowSource(TableInfo& table) : mTable(table) {}

  // What a condition asks of a column: to be one of some values, or to lie between two, of which one may be
  // null. None of them may need the table's own row.
  struct Criterion {
    TableInfo::Column* column = nullptr;
    std::vector<Expression*> values;
    Expression* low = nullptr;
    Expression* high = nullptr;
    // Where the column stands on the left, values are taken as its kind; otherwise it is taken as theirs.
    bool convertsValues = true;
  };
  // About how many rows it leaves, for each search; -1 when no index helps. `rows`: without it.
  static double Estimate(TableInfo const& table, Criterion const& criterion, double rows);
  void Use(Criterion criterion) { mCriterion = std::move(criterion); }
  // Without an index: rows are found by their values, which are gathered at the first search.
  void UseValues(Criterion criterion) {
    Use(std::move(criterion));
    mGathersValues = true;
  }

  int Begin(std::uint64_t run);  // an error code
  bool Next(std::uint64_t& row);
  std::size_t GetRowCount();

private:
  void BeginAll();
  bool OpenIndex();
  int Search();
  int SearchRowIds();
  int SearchValues();
  bool MakeKey(Value value, HBAbstractKey& key, bool isRange);
  void AddRows(HBAbstractKey const& key);
  void AddRange(HBAbstractKey const& low, HBAbstractKey const& high);

  TableInfo& mTable;
  Criterion mCriterion;
  bool mGathersValues = false;
  std::uint64_t mRun = 0;

  bool mTakesAll = false;
  bool mHasAll = false;
  DBRidListIter mAll;  // must go before its list
  std::vector<std::uint64_t> mRows;
  std::size_t mAt = 0;

  HBPosition mIndex;
  HBPosition mEntry;
  bool mHasIndex = false;
  std::vector<std::uint64_t> mHeldRows;

  struct Hash {
    std::size_t operator()(Value const& value) const { return value.GetHash(); }
  };
  std::unordered_map<Value, std::vector<std::uint64_t>, Hash> mRowsByValue;
};

}  // namespace VQL
