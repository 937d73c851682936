#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "HBKey.h"

namespace Velmar {

// The numbers for new records that a login has been given, each until the end of the transaction that wanted it. Nobody else may
// create a record under one of them.
class GivenRows {
public:
  struct Range {
    std::uint32_t transaction;
    HBSerialKey<5> table;
    std::uint64_t first;
    std::uint64_t end;
    bool Has(HBSerialKey<5> const& ofTable, std::uint64_t row) const noexcept {
      return row >= first && row < end && table == ofTable;
    }
  };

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
    return std::any_of(mRanges.rbegin(), mRanges.rend(),
                       [&](Range const& range) { return range.Has(table, row); });
  }
  void Drop(std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    std::erase_if(mRanges, [&](Range const& range) { return range.transaction == transaction; });
  }
  void Clear() {
    std::lock_guard const lock(mMutex);
    mRanges.clear();
  }
  void NoteBegun(std::uint64_t commit) noexcept { mBegun = commit; }
  bool HasBegun(std::uint64_t commit) const noexcept { return mBegun == commit; }  // last; it may have ended
  // The transaction has been committed, and its login may not have heard of it yet. The commit has a number of its own, or 0: that of an
  // older guest, or of one who had nothing to store.
  void NoteStored(std::uint32_t transaction, std::uint64_t commit) {
    std::lock_guard const lock(mMutex);
    if (commit != 0) mCommit = commit;
    auto const stored = std::stable_partition(
        mRanges.begin(), mRanges.end(), [&](Range const& range) { return range.transaction != transaction; });
    mStored.assign(stored, mRanges.end());
    mRanges.erase(stored, mRanges.end());
  }
  std::vector<Range> GetAll() const {
    std::lock_guard const lock(mMutex);
    return mRanges;
  }
  std::vector<Range> GetStored() const {  // last
    std::lock_guard const lock(mMutex);
    return mStored;
  }
  std::uint64_t GetCommit() const noexcept { return mCommit; }  // last

private:
  mutable std::mutex mMutex;
  std::vector<Range> mRanges;
  std::vector<Range> mStored;
  std::atomic<std::uint64_t> mBegun = 0;
  std::atomic<std::uint64_t> mCommit = 0;
};

}  // namespace Velmar
