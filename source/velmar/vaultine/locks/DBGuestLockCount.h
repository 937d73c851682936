#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>

#include "support/Machine.h"
#include "vaultine/locks/DBInternalLock.h"
#include "vaultine/locks/DBLockUser.h"

namespace Velmar {

// How much the lock manager has to remember for guests, by the lines over which they ask. Somebody who changes ten million records
// needs as many locks, and somebody else only wants to fill the host's memory: so each line gets two thirds of what the others have
// left, and always leaves some. Lines may share a count.
class DBGuestLockCount {
public:
  // Transactions, and the tables in which they have locks: whoever locks a whole table looks at each.
  enum Kind : std::uint8_t { kLocks, kTables, kKinds };

  static void Add(DBLockUser const& user, Kind kind, std::uint64_t count = 1) noexcept {
    if (!user.GetConnection()) return;
    At(user)[kind] += count;
    if (kind == kLocks) sAll += count;
  }
  static void Remove(DBLockUser const& user, Kind kind) noexcept { Add(user, kind, UINT64_MAX); }
  static bool HasRoom(DBLockUser const& guest) noexcept {
    std::uint64_t const most = sMostLocks;
    std::uint64_t const all = sAll;
    return At(guest)[kTables] < kMostTables && all < most && At(guest)[kLocks] < 2 * (most - all);
  }
  // Of all guests: as many as half of the memory takes.
  static inline std::atomic<std::uint64_t> sMostLocks{
      (std::max<std::uint64_t>(Machine::GetPhysicalMemorySize(), 1024) << 19) /
      (sizeof(DBInternalLock) + sizeof(DBLockPathObj))};

private:
  static constexpr std::uint64_t kMostTables = 1 << 16;
  static constexpr std::size_t kCounts = 1 << 12;
  using Counts = std::array<std::atomic<std::uint64_t>, kKinds>;
  static Counts& At(DBLockUser const& guest) noexcept {
    return sCounts[reinterpret_cast<std::uintptr_t>(guest.GetConnection()) / 64 % kCounts];
  }
  static inline std::array<Counts, kCounts> sCounts;
  static inline std::atomic<std::uint64_t> sAll{0};
};

}  // namespace Velmar
