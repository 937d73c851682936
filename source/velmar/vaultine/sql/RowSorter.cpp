#include "vaultine/sql/RowSorter.h"

#include <algorithm>
#include <numeric>

namespace VQL {

int RowSorter::AddPart(ResultRows& rows) {
  std::vector<std::size_t> order(rows.GetCount());
  std::iota(order.begin(), order.end(), std::size_t{0});
  std::stable_sort(order.begin(), order.end(),
                   [&](std::size_t a, std::size_t b) { return mCompare(rows[a], rows[b]) < 0; });
  mCount += rows.GetCount();
  Part& part = mParts.emplace_back();
  part.rows = std::make_unique<StoredRows>(mFileUser, mColumns);
  for (std::size_t const row : order) {
    if (int const error = part.rows->Add(rows[row]); error != 0) return error;
  }
  rows.Reset(mColumns);
  return 0;
}

bool RowSorter::Step(Part& part) {
  if (part.next == part.rows->GetCount()) return false;
  part.first = part.rows->Get(part.next++);
  if (!part.first) mError = kErrorFileClosed;
  return part.first != nullptr;
}

Value const* RowSorter::Next() {
  auto const isBehind = [this](std::size_t a, std::size_t b) {
    int const order = mCompare(mParts[a].first, mParts[b].first);
    return order != 0 ? order > 0 : a > b;
  };
  if (!std::exchange(mHasBegun, true)) {
    for (std::size_t i = 0; i < mParts.size(); ++i) {
      if (Step(mParts[i])) mQueue.push_back(i);
    }
    std::make_heap(mQueue.begin(), mQueue.end(), isBehind);
  }
  while (mError == 0 && !mQueue.empty()) {
    std::pop_heap(mQueue.begin(), mQueue.end(), isBehind);
    Part& part = mParts[mQueue.back()];
    bool const isDropped = mDropsEqual && !mLast.empty() && mCompare(mLast.data(), part.first) == 0;
    if (!isDropped) mLast.assign(part.first, part.first + mColumns);
    if (Step(part)) {
      std::push_heap(mQueue.begin(), mQueue.end(), isBehind);
    } else {
      mQueue.pop_back();
      part.rows.reset();
    }
    if (!isDropped && mError == 0) return mLast.data();
  }
  return nullptr;
}

}  // namespace VQL
