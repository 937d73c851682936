#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>
#include <functional>
#include <iterator>
#include <mutex>
#include <utility>
#include <vector>

#include "vaultine/locks/DBLockType.h"
#include "vaultine/locks/DBLockUser.h"
#include "vaultine/locks/DBRecordLockCount.h"

namespace Velmar {

// Which transaction changes which record of a table. A lock of the lock manager for each record would cost
// more than the record. So a transaction has one there on all records of the table, and keeps count of the
// single ones here, for as long as nobody else asks for one of them. Whoever does, asks the lock manager,
// which first has the lock that stands here moved over: from then on the holder has a usual one, which others
// see, wait for, and are told of. A record on which the lock manager has one already is its affair.
class DBRowLocks {
public:
  // Gives a user the lock on a record in the lock manager.
  using Move = std::function<void(DBLockUser const& user, std::uint64_t row, DBLockType type)>;

  explicit DBRowLocks(DBLockPathPtr records) noexcept : mRecords(std::move(records)) {}

  // The transaction has its lock on all records, and is about to change some of them.
  void Begin(DBLockUser const& user, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    if (!FindHolder(transaction)) mHolders.emplace_back(user, transaction);
  }
  // False: the lock manager decides, and NoteMoved tells when it has granted the lock.
  bool TryLock(std::uint64_t row, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    // Whoever asks the lock manager is counted first, and then looks here.
    if (!DBRecordLockCount::HasNone(*mRecords, HBSerialKey<9>(row))) return false;
    if (2 * (mCount + 1) > mPlaces.size()) Grow();
    Place& place = Find(row);
    if (place.transaction != 0) return false;
    Take(place, {row, transaction});
    ++mCount;
    return true;
  }
  void NoteMoved(std::uint64_t row, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    if (Holder* const holder = FindHolder(transaction)) holder->moved.push_back(row);
  }
  // Records that will be new. Whoever knows that their numbers have been taken, and wants to lock one, finds them here.
  template <class Take>
  std::uint64_t Reserve(std::uint32_t count, std::uint32_t transaction, Take const& take) {
    std::lock_guard const lock(mMutex);
    std::uint64_t const first = take();
    if (Holder* const holder = FindHolder(transaction)) holder->reserved.push_back({first, first + count});
    return first;
  }
  bool IsReserved(std::uint64_t row, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    Holder const* const holder = FindHolder(transaction);
    return holder && holder->HasReserved(row);
  }
  bool IsReserved(std::uint64_t row) {  // by any transaction of this process
    std::lock_guard const lock(mMutex);
    return std::any_of(mHolders.begin(), mHolders.end(),
                       [&](Holder const& holder) { return holder.HasReserved(row); });
  }

  // The records that the lock manager has now. From here to the end others may not even read what the rest of
  // them are locked for.
  std::vector<std::uint64_t> BeginCommit(std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    Holder* const holder = FindHolder(transaction);
    if (!holder) return {};
    holder->type = kDBLockX;
    return holder->moved;
  }
  std::vector<std::uint64_t> CancelCommit(std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    Holder* const holder = FindHolder(transaction);
    if (!holder) return {};
    holder->type = kDBLockW;
    return holder->moved;
  }
  // True when the lock manager has the lock, and is to release it.
  bool Unlock(std::uint64_t row, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    UnlockOne(row, transaction);
    Holder* const holder = FindHolder(transaction);
    if (!holder) return false;
    // Who gives up many goes backwards: it is mostly the last.
    auto const found = std::find(holder->moved.rbegin(), holder->moved.rend(), row);
    if (found == holder->moved.rend()) return false;
    holder->moved.erase(std::next(found).base());
    return true;
  }
  // All that is left of a transaction; the answer is again what the lock manager has.
  template <class Rows>
  std::vector<std::uint64_t> End(Rows const& rows, std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    if (mCount != 0 && mHolders.size() == 1 && 4 * rows.GetCount() > mPlaces.size()) {
      std::fill(mPlaces.begin(), mPlaces.end(), Place());
      mCount = mFarthest = 0;
    } else if (mCount != 0) {
      // From the end on: neighbours stand side by side, and none has to move.
      rows.ForEachBackwards([&](std::uint64_t row) { UnlockOne(row, transaction); });
    }
    if (mCount == 0 && mPlaces.size() > kMostKept) mPlaces = {};
    return RemoveHolder(transaction);
  }
  std::vector<std::uint64_t> End(std::uint32_t transaction) {
    std::lock_guard const lock(mMutex);
    return RemoveHolder(transaction);
  }

  // For whoever asks the lock manager about a record, or about all of them.
  void Show(std::uint64_t row, Move const& move) {
    std::lock_guard const lock(mMutex);
    if (mCount != 0) {
      if (Place const place = Find(row); place.transaction != 0) {
        MoveOne(row, place.transaction, move);
        UnlockOne(row, place.transaction);
        return;
      }
    }
    for (Holder const& holder : mHolders) {
      if (!holder.HasReserved(row)) continue;  // of the others there may be a million
      bool const isMoved = std::find(holder.moved.begin(), holder.moved.end(), row) != holder.moved.end();
      if (!isMoved) return MoveOne(row, holder.transaction, move);
    }
  }
  void ShowAll(Move const& move) {
    std::vector<std::uint64_t> rows;
    {
      std::lock_guard const lock(mMutex);
      for (Place const& place : mPlaces) {
        if (place.transaction != 0) rows.push_back(place.row);
      }
    }
    std::sort(rows.begin(), rows.end());  // the lock manager has neighbours side by side, too
    for (std::uint64_t const row : rows) Show(row, move);
  }

private:
  struct Place {
    std::uint64_t row = 0;
    std::uint32_t transaction = 0;  // 0: free
  };
  struct Range {
    std::uint64_t first;
    std::uint64_t end;
  };
  struct Holder {
    Holder(DBLockUser const& lockUser, std::uint32_t number) : user(lockUser), transaction(number) {}
    bool HasReserved(std::uint64_t row) const noexcept {
      return std::any_of(reserved.begin(), reserved.end(),
                         [&](Range const& range) { return row >= range.first && row < range.end; });
    }
    DBLockUser user;
    std::uint32_t
        transaction;  // of this process; guests of several machines may give theirs the same numbers
    DBLockType type = kDBLockW;
    std::vector<std::uint64_t> moved;
    std::vector<Range> reserved;
  };

  Holder* FindHolder(std::uint32_t transaction) noexcept {
    for (Holder& holder : mHolders) {
      if (holder.transaction == transaction) return &holder;
    }
    return nullptr;
  }
  std::vector<std::uint64_t> RemoveHolder(std::uint32_t transaction) {
    std::vector<std::uint64_t> moved;
    std::erase_if(mHolders, [&](Holder& holder) {
      if (holder.transaction != transaction) return false;
      moved = std::move(holder.moved);
      return true;
    });
    return moved;
  }
  void MoveOne(std::uint64_t row, std::uint32_t transaction, Move const& move) {
    Holder* const holder = FindHolder(transaction);
    if (!holder) return;
    move(holder->user, row, holder->type);
    holder->moved.push_back(row);
  }

  // A table of places that are looked through from a row's own on. Up to 64 neighbours stand side by side, and such blocks are
  // scattered: of two long runs of rows that began at the same places each row would have to pass all those of the other.
  std::size_t Start(std::uint64_t row) const noexcept {
    std::uint64_t const scattered =
        ((row >> 6) * 0x9E3779B97F4A7C15u) >> std::countl_zero(mPlaces.size() - 1);
    return (scattered & ~std::uint64_t{63}) | (row & 63);
  }
  Place& Find(std::uint64_t row) noexcept {
    std::size_t at = Start(row);
    while (mPlaces[at].transaction != 0 && mPlaces[at].row != row) at = (at + 1) & (mPlaces.size() - 1);
    return mPlaces[at];
  }
  void Take(Place& place, Place const& taken) noexcept {
    place = taken;
    std::size_t const at = static_cast<std::size_t>(&place - mPlaces.data());
    mFarthest = std::max(mFarthest, (at - Start(taken.row)) & (mPlaces.size() - 1));
  }
  void UnlockOne(std::uint64_t row, std::uint32_t transaction) noexcept {
    if (mPlaces.empty()) return;
    std::size_t const mask = mPlaces.size() - 1;
    std::size_t at = static_cast<std::size_t>(&Find(row) - mPlaces.data());
    if (mPlaces[at].transaction != transaction) return;
    if (--mCount == 0) mFarthest = 0;
    // Those behind it move up, so that no search ends too early. Mostly neighbours stand at their own starts, and none has to.
    for (std::size_t next = (at + 1) & mask;
         mPlaces[next].transaction != 0 && ((next - at) & mask) <= mFarthest; next = (next + 1) & mask) {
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
    mFarthest = 0;
    for (Place const& place : former) {
      if (place.transaction != 0) Take(Find(place.row), place);
    }
  }

  static constexpr std::size_t kMostKept = 1 << 14;
  DBLockPathPtr const mRecords;
  std::mutex mMutex;
  std::vector<Place> mPlaces;
  std::size_t mCount = 0;
  std::size_t mFarthest = 0;  // from its own start that a row stands
  std::vector<Holder> mHolders;
};

}  // namespace Velmar
