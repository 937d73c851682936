#pragma once

#include <atomic>
#include <cstdint>

#include "vaultine/locks/DBLockPathObj.h"

namespace Velmar {

// How many locks the lock manager has, or is asked for, on single records of a table. While there are none,
// transactions keep theirs themselves; see DBRowLocks. Tables may share a count: that costs time and nothing
// else.
class DBRecordLockCount {
public:
  static constexpr int kTableLevel = 3;  // the path of all records of a table

  static std::atomic<std::uint32_t>& Of(DBLockPathObj const& path) noexcept {
    return sCounts[path.Hash(kTableLevel) % kCounts];
  }
  static void Add(DBLockPathObj const& path) noexcept {
    if (path.Depth() > kTableLevel) Of(path).fetch_add(1);
  }
  static void Remove(DBLockPathObj const& path) noexcept {
    if (path.Depth() > kTableLevel) Of(path).fetch_sub(1);
  }
  // For the time of a request.
  explicit DBRecordLockCount(DBLockPathObj const& path) noexcept : mPath(path) { Add(mPath); }
  ~DBRecordLockCount() { Remove(mPath); }
  DBRecordLockCount(DBRecordLockCount const&) = delete;
  DBRecordLockCount& operator=(DBRecordLockCount const&) = delete;

private:
  static constexpr std::uint32_t kCounts = 256;
  static inline std::atomic<std::uint32_t> sCounts[kCounts];
  DBLockPathObj const& mPath;
};

}  // namespace Velmar
