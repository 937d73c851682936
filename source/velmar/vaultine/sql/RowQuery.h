#pragma once

#include <memory>
#include <vector>

#include "vaultine/sql/Expression.h"
#include "vaultine/sql/ResultRows.h"
#include "vaultine/sql/RowSorter.h"

namespace Velmar {
class DBTransaction;
class Task;
}  // namespace Velmar

namespace VQL {

// What all queries of a statement share while it runs.
struct QueryEnv {
  DBFileUser* fileUser;
  DBTransaction* transaction = nullptr;
  Task* task = nullptr;
  bool writes = false;    // then nothing that its user may not read is taken for empty
  std::uint64_t run = 0;  // the number of the run: what was found in others is found anew
  bool asksForTime = false;
  DateTime now = {};  // for all rows, however long they take
};

// A query that gives rows: a SELECT or a UNION of others. It belongs to a statement and may run many times,
// also for each row of the query around it.
class RowQuery {
public:
  struct Column {
    unistring name;  // may be empty
    DBDataType type = kDataNone;
    QuadChar stream;  // of a container, that is wanted
  };
  struct Order {
    std::size_t column;  // from the first one that is shown on, then those that are there to sort by
    bool isDescending;
  };
  static constexpr std::size_t kAllRows = ~std::size_t{0};

  explicit RowQuery(QueryEnv& env) noexcept : mEnv(env) {}
  virtual ~RowQuery() = default;
  RowQuery(RowQuery const&) = delete;
  RowQuery& operator=(RowQuery const&) = delete;

  QueryEnv& GetEnv() const noexcept { return mEnv; }
  std::vector<Column>& GetColumns() noexcept { return mColumns; }
  std::vector<Column> const& GetColumns() const noexcept { return mColumns; }

  // Tables of the queries around it that it reads. Without any it gives the same rows all through a run.
  void AddOuterTable(TableInfo& table);
  std::vector<TableInfo*> const& GetOuterTables() const noexcept { return mOuterTables; }
  bool IsCorrelated() const noexcept { return !mOuterTables.empty(); }

  void SetDistinct(bool isDistinct) noexcept { mIsDistinct = isDistinct; }
  bool IsDistinct() const noexcept { return mIsDistinct; }
  // By whoever only asks whether a value is among the rows. When these find no room in memory, equal ones go and the others
  // come in order.
  void SetAskedForValues() noexcept { mIsAskedForValues = true; }
  void AddOrder(Order order) { mOrder.push_back(order); }
  bool HasOrder() const noexcept { return !mOrder.empty(); }
  struct Limit {
    std::size_t offset = 0;
    bool hasCount = false;
    FixPt count;
    bool isPercent = false;
    bool hasTies = false;
  };
  void SetLimit(Limit const& limit) { mLimit = limit; }
  bool HasLimit() const noexcept { return mLimit.hasCount || mLimit.offset != 0; }
  void SetMostValues(std::uint64_t most) noexcept { mMostValues = most; }  // see Query

  // Finds the rows, as many as somebody wants to see. An error code; the environment may know more.
  int Run(std::size_t most = kAllRows);
  // The same, unless it is known what would come.
  int Update(std::size_t most);
  ResultRows& GetRows() noexcept { return mRows; }

  virtual DBError Prepare() = 0;  // once, before the first run: what its user may not do is found out here

protected:
  // Gathers rows; no more than `most` are needed, and all of them when kAllRows are.
  virtual int Gather(std::size_t most) = 0;
  // After each row that was added. Results may be larger than memory.
  int EndRow() { return mRows.IsFull() ? MakeRoom() : 0; }
  // Of many rows in order it keeps the first ones. Whether the last row may be one of them: the columns by
  // which it is sorted have to be there.
  void KeepFirst(std::size_t count);
  bool MayStay() const { return mKept == 0 || CompareRows(mRows.GetCount() - 1, mKept - 1) < 0; }
  // The same by the first of these columns, which mostly decides.
  bool IsPastKept(Value const& first) const noexcept {
    int const sign = Value::Compare(first, GetLastKept());
    return mOrder[0].isDescending ? sign < 0 : sign > 0;
  }
  bool HasKept() const noexcept { return mKept != 0; }
  Value const& GetLastKept() const noexcept { return mRows[mKept - 1][mOrder[0].column]; }
  bool KeepsFew() const;  // of all that it sorts
  // Whether nobody counts equal rows.
  bool DropsEqual() const noexcept { return mIsDistinct || (mIsAskedForValues && !HasLimit()); }
  std::vector<Order> const& GetOrder() const noexcept { return mOrder; }

  QueryEnv& mEnv;
  std::vector<Column> mColumns;
  ResultRows mRows;

private:
  int Finish();
  int MakeRoom();
  int SortParts();
  int TakeSorted(RowSorter& sorter);
  bool HasTooMany(std::size_t rows) const noexcept {
    return mColumns.size() != 0 && rows > mMostValues / mColumns.size();
  }
  void RemoveDuplicates();
  void Sort();
  int CompareColumns(Value const* a, Value const* b) const;
  int CompareOrder(Value const* a, Value const* b) const;
  int CompareRows(std::size_t a, std::size_t b) const;
  void ApplyLimit();

  std::vector<TableInfo*> mOuterTables;
  bool mIsDistinct = false;
  bool mIsAskedForValues = false;
  std::vector<Order> mOrder;
  Limit mLimit;
  std::size_t mKept = 0;  // they stand at the beginning, in order
  std::uint64_t mMostValues = ~std::uint64_t{0};
  std::unique_ptr<RowSorter> mSorter;  // has those that found no room in memory, when they come in order
  std::uint64_t mLastRun = 0;
  std::size_t mLastMost = 0;
  int mLastError = 0;
};

}  // namespace VQL
