#pragma once

#include <cstdint>
#include <deque>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "vaultine/index/DBIndexKeys.h"

namespace Velmar {

// What commits change of a table while kinds of a field's index are built beside them. Whoever builds files the records that none of them has
// touched. Those here he leaves out from the moment on that they are here, and files what the commits have noted instead: so it doesn't
// matter whether he has read such a record before or amid a change.
class DBIndexNotes {
public:
  DBIndexNotes(HBSerialKey<5> const& builtField, std::uint8_t builtKinds)
      : field(builtField), kinds(builtKinds) {}
  HBSerialKey<5> const field;
  std::uint8_t const kinds;

  // By a commit that has the file, before it writes the records there: of each all keys that it has now, and those that it has no more.
  void Add(DBIndexChanges changes) {
    std::lock_guard const lock(mMutex);
    for (DBIndexChanges::Change const& change : changes.GetAll())
      mRows[change.row / 64] |= std::uint64_t{1} << change.row % 64;
    mChanges.push_back(std::move(changes));
  }
  // Asked when a record has been read.
  bool HasRow(std::uint64_t row) const {
    std::lock_guard const lock(mMutex);
    auto const found = mRows.find(row / 64);
    return found != mRows.end() && (found->second >> row % 64 & 1) != 0;
  }
  // Those that came since the last time, in the order of their commits.
  std::deque<DBIndexChanges> Take() {
    std::lock_guard const lock(mMutex);
    return std::exchange(mChanges, {});
  }

private:
  mutable std::mutex mMutex;
  std::unordered_map<std::uint64_t, std::uint64_t> mRows;  // a bit for each of 64 neighbours
  std::deque<DBIndexChanges> mChanges;                     // which grows by little, since others wait then
};

}  // namespace Velmar
