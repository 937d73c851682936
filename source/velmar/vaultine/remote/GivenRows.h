#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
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
  // Several of his threads may commit at once.
  void NoteBegun(std::uint64_t commit) {
    std::lock_guard const lock(mMutex);
    Remember(mBegun, commit);
  }
  bool HasBegun(std::uint64_t commit) const {  // lately; it may have ended
    std::lock_guard const lock(mMutex);
    return std::find(mBegun.begin(), mBegun.end(), commit) != mBegun.end();
  }
  // The transaction has been committed, and its login may not have heard of it yet. The commit has a number of its own, or 0: that of an
  // older guest, or of one who had nothing to store.
  void NoteStored(std::uint32_t transaction, std::uint64_t commit) {
    std::lock_guard const lock(mMutex);
    if (commit != 0) Remember(mCommits, commit);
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
  bool HasStored(std::uint64_t commit) const {
    std::lock_guard const lock(mMutex);
    return std::find(mCommits.begin(), mCommits.end(), commit) != mCommits.end();
  }
  std::deque<std::uint64_t> GetCommits() const {  // the last ones
    std::lock_guard const lock(mMutex);
    return mCommits;
  }

private:
  // Others go on while one line is silent, which shows after a minute and a half.
  static void Remember(std::deque<std::uint64_t>& commits, std::uint64_t commit) {
    constexpr std::size_t kMost = 1000;
    commits.push_back(commit);
    if (commits.size() > kMost) commits.pop_front();
  }

  mutable std::mutex mMutex;
  std::vector<Range> mRanges;
  std::vector<Range> mStored;
  std::deque<std::uint64_t> mBegun;
  std::deque<std::uint64_t> mCommits;
};

}  // namespace Velmar
