#pragma once

#include <algorithm>
#include <cstdint>
#include <mutex>
#include <vector>

namespace Velmar {

// Which transaction changes which record of a table. The table as a whole is locked by the lock manager, once
// for each transaction; who wants a record asks here.
class DBRowLocks {
public:
  bool TryLock(std::uint64_t row, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    if (2 * (mCount + 1) > mPlaces.size()) Grow();
    Place& place = Find(row);
    if (place.transaction != 0) return place.transaction == transaction;
    place = {row, transaction};
    ++mCount;
    return true;
  }
  template <class Rows>
  void Unlock(Rows const& rows, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    // From the end on: neighbours stand side by side, and none has to move.
    for (auto row = rows.rbegin(); row != rows.rend(); ++row) UnlockOne(row->first, transaction);
  }
  void Unlock(std::uint64_t row, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    UnlockOne(row, transaction);
  }
  // The transaction that changes a record; 0: nobody does.
  std::uint32_t GetHolder(std::uint64_t row) {
    std::lock_guard const lock(mMutex);
    return mPlaces.empty() ? 0 : Find(row).transaction;
  }

private:
  struct Place {
    std::uint64_t row = 0;
    std::uint32_t transaction = 0;  // 0: free
  };
  std::size_t Start(std::uint64_t row) const noexcept { return row & (mPlaces.size() - 1); }
  Place& Find(std::uint64_t row) noexcept {
    std::size_t at = Start(row);
    while (mPlaces[at].transaction != 0 && mPlaces[at].row != row) at = (at + 1) & (mPlaces.size() - 1);
    return mPlaces[at];
  }
  void UnlockOne(std::uint64_t row, std::uint32_t transaction) noexcept {
    if (mPlaces.empty()) return;
    std::size_t const mask = mPlaces.size() - 1;
    std::size_t at = static_cast<std::size_t>(&Find(row) - mPlaces.data());
    if (mPlaces[at].transaction != transaction) return;
    --mCount;
    // Those behind it move up, so that no search ends too early.
    for (std::size_t next = (at + 1) & mask; mPlaces[next].transaction != 0; next = (next + 1) & mask) {
      std::size_t const start = Start(mPlaces[next].row);
      if (((next - start) & mask) < ((next - at) & mask)) continue;
      mPlaces[at] = mPlaces[next];
      at = next;
    }
    mPlaces[at] = {};
  }
  void Grow() {
    std::vector<Place> former(std::max<std::size_t>(64, 2 * mPlaces.size()));
    former.swap(mPlaces);
    for (Place const& place : former) {
      if (place.transaction != 0) Find(place.row) = place;
    }
  }
  std::mutex mMutex;
  std::vector<Place> mPlaces;
  std::size_t mCount = 0;
};

}  // namespace Velmar
