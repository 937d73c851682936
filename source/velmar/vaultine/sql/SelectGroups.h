#pragma once

#include <functional>
#include <memory>
#include <unordered_set>
#include <vector>

#include "vaultine/calc/DBSums.h"
#include "vaultine/sql/RowQuery.h"

namespace VQL {

// Rows gathered by the values of some columns, and what aggregates make of each group. Without columns all
// rows are one group. Groups that have no room in memory wait in the temporary file, as far as they are known.
class SelectGroups {
public:
  SelectGroups(QueryEnv const& env, std::vector<FieldRef*> const& columns,
               std::vector<Aggregate*> const& aggregates);
  ~SelectGroups();

  int AddRow();                      // the one on which the tables stand; an error code
  void AddCount(std::int64_t rows);  // so many, of which nobody wants to know more
  void AddWholeIfMissing();          // also no row at all makes a group

  // Then the groups in the order of their values. Tables and aggregates have those of the next one from here on; false behind the
  // last one, and after an error.
  bool ShowNext(std::vector<std::unique_ptr<TableInfo>> const& tables);
  int GetError() const noexcept { return mError; }
  static void Hide(std::vector<std::unique_ptr<TableInfo>> const& tables);

private:
  struct Total {
    Total() { sum.SetExtraPrecision(DBSums::kAllDigits); }
    FixPt sum;
    std::int64_t count = 0;
    Value best;
    bool isDecided = false;  // a condition that failed for one row, or held for one
    std::unique_ptr<ValueSet> seen;
  };
  struct Stored;
  std::size_t FindGroup();
  int Add(Aggregate const& aggregate, Total& total);
  static void AddValue(Aggregate const& aggregate, Total& total, Value& value);
  static Value GetResult(Aggregate const& aggregate, Total const& total);
  int CompareKeys(Value const* a, Value const* b) const;
  int Store();
  bool LoadNext();
  void Clear();

  QueryEnv const& mEnv;
  std::vector<FieldRef*> const& mColumns;
  std::vector<Aggregate*> const& mAggregates;
  ResultRows mKeys;
  std::vector<Total> mTotals;  // of the first group, then of the next
  std::unordered_set<std::size_t, std::function<std::size_t(std::size_t)>,
                     std::function<bool(std::size_t, std::size_t)>>
      mGroups;
  std::size_t mMemory = 0;  // that all this takes, roughly
  std::unique_ptr<Stored> mStored;
  std::vector<std::size_t> mOrder;  // of those in memory, once they are shown
  std::size_t mShownCount = 0;
  std::vector<TableInfo::GroupValue> mShown;
  Value mValue;
  int mError = 0;
};

}  // namespace VQL
