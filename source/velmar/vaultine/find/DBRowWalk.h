#pragma once

#include <vector>

#include "DBRidList.h"
#include "vaultine/records/DBRowReader.h"

namespace Velmar {

// Moves a reader through the rows of a list, many of which it then reads at once.
class DBRowWalk {
public:
  DBRowWalk(DBRowReader& reader, DBAbstractRidList& rows) : mReader(reader), mIterator(rows) {}
  bool Next(std::uint64_t& row) {
    if (mAt == mRows.size() && !Fetch()) return false;
    row = mRows[mAt++];
    mReader.SetRow(row);
    return true;
  }

private:
  static constexpr std::size_t kAtOnce = 4096;
  bool Fetch() {
    mRows.clear();
    mAt = 0;
    for (HBSerialKey<9> row; mRows.size() < kAtOnce && mIterator.NextRid(row);)
      mRows.push_back(row.GetValue());
    if (mRows.empty()) return false;
    bool const isDense = mRows.back() - mRows.front() < mRows.size() * 3 / 2;
    isDense ? mReader.ExpectAll() : mReader.Expect(mRows);
    return true;
  }

  DBRowReader& mReader;
  DBRidListIter mIterator;
  std::vector<std::uint64_t> mRows;
  std::size_t mAt = 0;
};

}  // namespace Velmar
