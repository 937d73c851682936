#pragma once

#include <atomic>
#include <cstdint>

#include "vaultine/locks/DBLockPathObj.h"

namespace Velmar {

// How many locks the lock manager has, or is asked for, on a single record. While there are none, transactions
// keep theirs themselves; see DBRowLocks. Records may share a count: that costs time and nothing else. And as each has its
// own, threads that lock different records have none in common.
class DBRecordLockCount {
public:
  static constexpr int kTableLevel = 3;  // the path of all records of a table

  static bool HasNone(DBLockPathObj const& records, HBAbstractKey const& record) noexcept {
    return At(records.HashBelow(record)).load() == 0;
  }
  static void Add(DBLockPathObj const& path) noexcept {
    if (path.Depth() > kTableLevel) At(path.Hash(kTableLevel + 1)).fetch_add(1);
  }
  static void Remove(DBLockPathObj const& path) noexcept {
    if (path.Depth() > kTableLevel) At(path.Hash(kTableLevel + 1)).fetch_sub(1);
  }
  // For the time of a request.
  explicit DBRecordLockCount(DBLockPathObj const& path) noexcept : mPath(path) { Add(mPath); }
  ~DBRecordLockCount() { Remove(mPath); }
  DBRecordLockCount(DBRecordLockCount const&) = delete;
  DBRecordLockCount& operator=(DBRecordLockCount const&) = delete;

private:
  static constexpr std::uint32_t kCounts = 1 << 14;
  static inline std::atomic<std::uint32_t> sCounts[kCounts];
  static std::atomic<std::uint32_t>& At(std::uint32_t hash) noexcept { return sCounts[hash % kCounts]; }
  DBLockPathObj const& mPath;
};

}  // namespace Velmar
