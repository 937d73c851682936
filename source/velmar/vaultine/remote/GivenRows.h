#pragma once

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <vector>

#include "HBKey.h"

namespace Velmar {

// The numbers for new records that a login has been given, each until the end of the transaction that wanted it. Nobody else may
// create a record under one of them.
class GivenRows {
public:
  void Add(std::uint32_t transaction, HBSerialKey<5> const& table, std::uint64_t first, std::uint32_t count) {
    constexpr std::size_t kMost = 1 << 16;  // a login that never ends any forgets the oldest
    std::lock_guard const lock(mMutex);
    if (!mRanges.empty() && mRanges.back().transaction == transaction && mRanges.back().table == table &&
        mRanges.back().end == first) {
      mRanges.back().end += count;
      return;
    }
    if (mRanges.size() >= kMost) mRanges.erase(mRanges.begin(), mRanges.begin() + kMost / 2);
    mRanges.push_back({transaction, table, first, first + count});
  }
  bool Have(HBSerialKey<5> const& table, std::uint64_t row) const {
    std::lock_guard const lock(mMutex);
    return std::any_of(mRanges.rbegin(), mRanges.rend(), [&](Range const& range) {
      return row >= range.first && row < range.end && range.table == table;
    });
  }
  void Drop(std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    std::erase_if(mRanges, [&](Range const& range) { return range.transaction == transaction; });
  }
  void Clear() {
    std::lock_guard const lock(mMutex);
    mRanges.clear();
  }

private:
  struct Range {
    std::uint32_t transaction;
    HBSerialKey<5> table;
    std::uint64_t first;
    std::uint64_t end;
  };
  mutable std::mutex mMutex;
  std::vector<Range> mRanges;
};

}  // namespace Velmar
