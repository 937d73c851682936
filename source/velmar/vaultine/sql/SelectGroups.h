#pragma once

#include <functional>
#include <memory>
#include <unordered_set>
#include <vector>

#include "vaultine/sql/RowQuery.h"

namespace VQL {

// Rows gathered by the values of some columns, and what aggregates make of each group. Without columns all
// rows are one group.
class SelectGroups {
public:
  SelectGroups(std::vector<FieldRef*> const& columns, std::vector<Aggregate*> const& aggregates);

  int AddRow();                               // the one on which the tables stand; an error code
  void AddCount(std::int64_t rows);           // so many, of which nobody wants to know more
  void AddWholeIfMissing();                   // also no row at all makes a group
  std::vector<std::size_t> GetOrder() const;  // of their values
  // Tables and aggregates have the values of a group from then on.
  void Show(std::size_t group, std::vector<std::unique_ptr<TableInfo>> const& tables);
  static void Hide(std::vector<std::unique_ptr<TableInfo>> const& tables);

private:
  struct Total {
    FixPt sum;
    std::int64_t count = 0;
    Value best;
    bool isDecided = false;  // a condition that failed for one row, or held for one
    std::unique_ptr<ValueSet> seen;
  };
  std::size_t FindGroup();
  int Add(Aggregate const& aggregate, Total& total);
  static Value GetResult(Aggregate const& aggregate, Total const& total);

  std::vector<FieldRef*> const& mColumns;
  std::vector<Aggregate*> const& mAggregates;
  ResultRows mKeys;
  std::vector<Total> mTotals;  // of the first group, then of the next
  std::unordered_set<std::size_t, std::function<std::size_t(std::size_t)>,
                     std::function<bool(std::size_t, std::size_t)>>
      mGroups;
  std::vector<TableInfo::GroupValue> mShown;
  Value mValue;
};

}  // namespace VQL
