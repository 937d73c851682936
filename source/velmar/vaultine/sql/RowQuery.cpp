#include "vaultine/sql/RowQuery.h"

#include <algorithm>
#include <numeric>
#include <unordered_set>

#include "support/Task.h"

namespace VQL {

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
  mSorter.reset();
  bool const needsAll = mIsDistinct || mLimit.isPercent || mLimit.hasTies;
  std::size_t needed = most;
  if (mLimit.hasCount && !mLimit.isPercent)
    needed = std::min(needed, static_cast<std::size_t>(mLimit.count.AsLongLong()));
  if (needed != kAllRows) needed += mLimit.offset;
  mLastError = Gather(needsAll ? kAllRows : needed);
  if (mLastError == 0) mLastError = Finish();
  if (mLastError == 0 && !mEnv.task->Continue()) mLastError = mEnv.task->GetError().GetCode();
  if (mLastError != 0) mRows.Reset(mRows.GetColumnCount());
  return mLastError;
}

int RowQuery::Finish() {
  if (mSorter) {
    if (int const error = SortParts(); error != 0) return error;
  } else {
    if (mIsDistinct) RemoveDuplicates();
    if (mIsDistinct || !mOrder.empty()) Sort();
  }
  ApplyLimit();
  return HasTooMany(mRows.GetCount()) ? kErrorOutOfMemory : 0;
}

// --- More than memory has room for -------------------------------------------------------------------------

// Of many rows mostly few differ.
int RowQuery::MakeRoom() {
  if (!mEnv.task->Continue()) return mEnv.task->GetError().GetCode();
  bool const dropsEqual = DropsEqual();
  bool const staysWhole = !dropsEqual && !mLimit.hasCount;
  if (staysWhole && HasTooMany(mRows.GetCount() + (mSorter ? mSorter->GetCount() : 0)))
    return kErrorOutOfMemory;
  if (!dropsEqual && mOrder.empty()) return mRows.Store(*mEnv.fileUser);
  if (dropsEqual) {
    std::size_t const before = mRows.GetCount();
    RemoveDuplicates();
    if (mRows.GetCount() < before / 2) return 0;
  }
  if (!mSorter) {
    auto const compare = [this, dropsEqual](Value const* a, Value const* b) {
      return dropsEqual ? CompareColumns(a, b) : CompareOrder(a, b);
    };
    mSorter = std::make_unique<RowSorter>(*mEnv.fileUser, mRows.GetColumnCount(), compare, dropsEqual);
  }
  mKept = 0;
  return mSorter->AddPart(mRows);
}

int RowQuery::SortParts() {
  std::unique_ptr<RowSorter> const sorter = std::move(mSorter);
  int error = sorter->AddPart(mRows);
  if (error != 0 || !mIsDistinct || mOrder.empty()) return error != 0 ? error : TakeSorted(*sorter);
  // Without duplicates, and in the order of their columns, which decides where the other one doesn't.
  RowSorter ordered(
      *mEnv.fileUser, mRows.GetColumnCount(),
      [this](Value const* a, Value const* b) { return CompareOrder(a, b); }, false);
  while (Value const* const row = error == 0 ? sorter->Next() : nullptr) {
    std::copy(row, row + mRows.GetColumnCount(), mRows.Add());
    if (mRows.IsFull()) error = ordered.AddPart(mRows);
  }
  if (error == 0) error = sorter->GetError();
  if (error == 0) error = ordered.AddPart(mRows);
  return error == 0 ? TakeSorted(ordered) : error;
}

int RowQuery::TakeSorted(RowSorter& sorter) {
  while (Value const* const row = sorter.Next()) {
    std::copy(row, row + mRows.GetColumnCount(), mRows.Add());
    if (!mRows.IsFull()) continue;
    if (!mEnv.task->Continue()) return mEnv.task->GetError().GetCode();
    if (int const error = mRows.Store(*mEnv.fileUser); error != 0) return error;
  }
  return sorter.GetError();
}

// --- Order -------------------------------------------------------------------------------------------------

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
  if (kept.size() < mRows.GetCount()) static_cast<void>(mRows.Arrange(kept));
  mRows.CountMemory();
}

int RowQuery::CompareRows(std::size_t a, std::size_t b) const { return CompareOrder(mRows[a], mRows[b]); }

int RowQuery::CompareOrder(Value const* a, Value const* b) const {
  for (Order const& order : mOrder) {
    if (int const sign = Value::Compare(a[order.column], b[order.column]); sign != 0)
      return order.isDescending ? -sign : sign;
  }
  return 0;
}

int RowQuery::CompareColumns(Value const* a, Value const* b) const {
  return Value::Compare(a, b, mColumns.size());
}

// Rows that differ in something come in the order of their columns, where nothing else decides.
void RowQuery::Sort() {
  std::vector<std::size_t> rows(mRows.GetCount());
  std::iota(rows.begin(), rows.end(), std::size_t{0});
  std::stable_sort(rows.begin(), rows.end(), [&](std::size_t a, std::size_t b) {
    int const sign = CompareRows(a, b);
    return sign != 0 || !mIsDistinct ? sign < 0 : CompareColumns(mRows[a], mRows[b]) < 0;
  });
  if (!std::is_sorted(rows.begin(), rows.end())) static_cast<void>(mRows.Arrange(rows));
}

void RowQuery::KeepFirst(std::size_t count) {
  Sort();
  mKept = std::min(count, mRows.GetCount());
  mRows.Keep(0, mKept);
  mRows.CountMemory();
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
  mRows.Keep(begin, end);
}

}  // namespace VQL
