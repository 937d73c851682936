#pragma once

#include "DBRidList.h"
#include "vaultine/index/DBIndexEntries.h"

namespace Velmar {

// Gathers the rows of many entries of an index for one list. Mostly an entry has a few, and those of many reach the list
// together; long lists are united whole.
class DBIndexRows {
public:
  explicit DBIndexRows(DBAbstractRidList& list) noexcept : mList(list) {}
  void Add(std::span<std::uint64_t const> rows) {
    mRows.insert(mRows.end(), rows.begin(), rows.end());
    if (mRows.size() >= kMostRows) Finish();
  }
  void Add(DBIndexEntries const& entry) {
    std::size_t const before = mRows.size();
    if (!entry.ReadRows(mRows, DBIndexEntries::kLongList)) {
      mRows.resize(before);
      DBIndexEntries::UniteRowsWith(mList, entry.mIndex, entry.GetKey());
    }
    if (mRows.size() >= kMostRows) Finish();
  }
  void Finish() {  // the list has all of them then
    mList.Add(mRows);
    mRows.clear();
  }

private:
  static constexpr std::size_t kMostRows = 1 << 20;
  DBAbstractRidList& mList;
  std::vector<std::uint64_t> mRows;
};

}  // namespace Velmar
