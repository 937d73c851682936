#include "vaultine/sql/RowQuery.h"

#include <algorithm>
#include <new>
#include <numeric>
#include <unordered_set>

#include "support/Machine.h"
#include "support/Task.h"

namespace VQL {

// Whoever forgets a condition asks for more rows than any memory has room for, and the system would end the application for
// them. What applications get of a result takes eight times as much again.
void ResultRows::Grow() {
  static std::uint64_t const most = (Machine::GetPhysicalMemorySize() << 20) / 16 / sizeof(Value);
  std::size_t const capacity = 2 * std::max(mValues.capacity(), mColumns);
  if (most != 0 && capacity > most) throw std::bad_alloc();
  mValues.reserve(capacity);
}

void ResultRows::Arrange(std::vector<std::size_t> const& rows) {
  std::vector<Value> arranged;
  arranged.reserve(rows.size() * mColumns);
  for (std::size_t const row : rows)
    std::move((*this)[row], (*this)[row] + mColumns, std::back_inserter(arranged));
  mValues = std::move(arranged);
  mCount = rows.size();
}

void RowQuery::AddOuterTable(TableInfo& table) {
  if (std::find(mOuterTables.begin(), mOuterTables.end(), &table) == mOuterTables.end())
    mOuterTables.push_back(&table);
}

int RowQuery::Update(std::size_t most) {
  if (IsCorrelated() || mLastRun != mEnv.run || mLastMost < most) return Run(most);
  return mLastError;
}

int RowQuery::Run(std::size_t most) {
  mLastRun = mEnv.run;
  mLastMost = most;
  mKept = 0;
  bool const needsAll = mIsDistinct || mLimit.isPercent || mLimit.hasTies;
  std::size_t needed = most;
  if (mLimit.hasCount && !mLimit.isPercent)
    needed = std::min(needed, static_cast<std::size_t>(mLimit.count.AsLongLong()));
  if (needed != kAllRows) needed += mLimit.offset;
  mLastError = Gather(needsAll ? kAllRows : needed);
  if (mLastError == 0) Finish();
  if (mLastError == 0 && !mEnv.task->Continue()) mLastError = mEnv.task->GetError().GetCode();
  if (mLastError != 0) mRows.Reset(mRows.GetColumnCount());
  return mLastError;
}

void RowQuery::Finish() {
  if (mIsDistinct) RemoveDuplicates();
  if (mIsDistinct || !mOrder.empty()) Sort();
  ApplyLimit();
}

void RowQuery::RemoveDuplicates() {
  std::size_t const columns = mColumns.size();
  auto const hash = [&](std::size_t row) {
    std::size_t bits = 0;
    for (std::size_t i = 0; i < columns; ++i) bits = bits * 31 + mRows[row][i].GetHash();
    return bits;
  };
  auto const isEqual = [&](std::size_t a, std::size_t b) {
    return std::equal(mRows[a], mRows[a] + columns, mRows[b]);
  };
  std::unordered_set<std::size_t, decltype(hash), decltype(isEqual)> seen(mRows.GetCount(), hash, isEqual);
  std::vector<std::size_t> kept;
  for (std::size_t row = 0; row < mRows.GetCount(); ++row) {
    if (seen.insert(row).second) kept.push_back(row);
  }
  if (kept.size() < mRows.GetCount()) mRows.Arrange(kept);
}

int RowQuery::CompareRows(std::size_t a, std::size_t b) const {
  for (Order const& order : mOrder) {
    if (int const sign = Value::Compare(mRows[a][order.column], mRows[b][order.column]); sign != 0)
      return order.isDescending ? -sign : sign;
  }
  return 0;
}

// Rows that differ in something come in the order of their columns, where nothing else decides.
void RowQuery::Sort() {
  std::vector<std::size_t> rows(mRows.GetCount());
  std::iota(rows.begin(), rows.end(), std::size_t{0});
  std::size_t const columns = mIsDistinct ? mColumns.size() : 0;
  std::stable_sort(rows.begin(), rows.end(), [&](std::size_t a, std::size_t b) {
    int sign = CompareRows(a, b);
    for (std::size_t i = 0; sign == 0 && i < columns; ++i) sign = Value::Compare(mRows[a][i], mRows[b][i]);
    return sign < 0;
  });
  if (!std::is_sorted(rows.begin(), rows.end())) mRows.Arrange(rows);
}

void RowQuery::KeepFirst(std::size_t count) {
  Sort();
  std::vector<std::size_t> rows(std::min(count, mRows.GetCount()));
  std::iota(rows.begin(), rows.end(), std::size_t{0});
  mRows.Arrange(rows);
  mKept = rows.size();
}

bool RowQuery::KeepsFew() const {
  constexpr std::size_t kFew = 1000;
  return HasOrder() && !mIsDistinct && mLimit.hasCount && !mLimit.isPercent && !mLimit.hasTies &&
         mLimit.offset < kFew && mLimit.count < FixPt(kFew);
}

void RowQuery::ApplyLimit() {
  std::size_t const all = mRows.GetCount();
  std::size_t const begin = std::min(mLimit.offset, all);
  std::size_t end = all;
  if (mLimit.hasCount) {
    FixPt count = mLimit.isPercent ? mLimit.count * FixPt(all) / FixPt(100) : mLimit.count;
    count.Ceiling();
    std::size_t const left = all - begin;
    end = begin + static_cast<std::size_t>(
                      std::min<std::int64_t>(count.AsLongLong(), static_cast<std::int64_t>(left)));
    while (mLimit.hasTies && end > begin && end < all && CompareRows(end - 1, end) == 0) ++end;
  }
  if (begin == 0 && end == all) return;
  std::vector<std::size_t> rows(end - begin);
  std::iota(rows.begin(), rows.end(), begin);
  mRows.Arrange(rows);
}

}  // namespace VQL
