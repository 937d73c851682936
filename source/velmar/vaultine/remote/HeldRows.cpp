#include "vaultine/remote/HeldRows.h"

#include <algorithm>
#include <iterator>

namespace Velmar {

std::uint64_t HeldRows::FindEnd(std::uint64_t row) const noexcept {
  auto const next = mRuns.upper_bound(row);
  return next != mRuns.begin() && std::prev(next)->second >= row ? std::prev(next)->second : 0;
}

void HeldRows::Add(std::uint64_t first, std::uint64_t last) {
  auto next = mRuns.upper_bound(first);
  if (next != mRuns.begin() && std::prev(next)->second + 1 >= first) {
    --next;
    first = next->first;
  }
  while (next != mRuns.end() && next->first <= last + 1) {
    last = std::max(last, next->second);
    next = mRuns.erase(next);
  }
  mRuns.emplace_hint(next, first, last);
}

bool HeldRows::Remove(std::uint64_t row) {
  auto const next = mRuns.upper_bound(row);
  if (next == mRuns.begin() || std::prev(next)->second < row) return false;
  auto const run = std::prev(next);
  std::uint64_t const last = run->second;
  if (last > row) mRuns.emplace_hint(next, row + 1, last);
  if (run->first == row) {
    mRuns.erase(run);
  } else {
    run->second = row - 1;
  }
  return true;
}

}  // namespace Velmar
