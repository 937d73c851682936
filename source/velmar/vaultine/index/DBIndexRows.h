#pragma once

#include "vaultine/index/DBIndexEntries.h"

namespace Velmar {

// Gathers the rows of single entries of an index.
class DBIndexRows {
public:
  DBIndexRows(HBPosition const& index, DBAbstractRidList& result) : mEntry(index), mResult(result) {}

  void Add(HBAbstractKey const& key) {
    if (mEntry.Find(key)) mEntry.AddRowsTo(mResult);
  }
  // Whether there is such an entry. The rows are then those of DBIndexEntries.
  bool Read(HBAbstractKey const& key) { return mEntry.Find(key); }
  std::span<std::uint64_t const> GetRows() const noexcept { return mEntry.GetRows(); }
  bool HasAllRows() const noexcept { return mEntry.HasAllRows(); }

private:
  DBIndexEntries mEntry;
  DBAbstractRidList& mResult;
};

}  // namespace Velmar
