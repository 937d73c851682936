#pragma once

#include <vector>

#include "DBBitmap.h"
#include "DBRidList.h"

namespace Velmar {

// Gathers the rows of many entries of an index: most of them have a few, which are added one by one.
class DBIndexRows {
public:
  DBIndexRows(HBPosition& index, DBAbstractRidList& result) : mIndex(index), mResult(result) {}

  void Add(HBAbstractKey const& key) {
    if (!Read(key)) return;
    if (mRows.size() <= kMostAtOnce) {
      for (std::uint64_t const row : mRows) mResult.Add(HBSerialKey<9>(row));
      return;
    }
    DBRidList rows(false);
    if (rows.Initialize(mIndex, key, false)) mResult.OrRids(rows);
  }
  // Whether there is such an entry. Of one with more than kMostAtOnce rows only some are read.
  bool Read(HBAbstractKey const& key) {
    mRows.clear();
    if (!mEntry.GetAnchor(mIndex, key)) return false;
    mEntry.VisitChildren([this](HBAbstractKey const& row, HBPosition::NodeState, std::string_view bits) {
      if (!DBBitmap::IsRowKey(row) || mRows.size() > kMostAtOnce) return;
      std::uint64_t const first = row.GetSerialKeyValue();
      if (bits.empty()) mRows.push_back(first);
      for (std::size_t at = 0; at < bits.size(); ++at) {
        // Words are big-endian, with the lowest row in their last bit.
        for (auto byte = static_cast<unsigned char>(bits[at]); byte != 0;
             byte &= static_cast<unsigned char>(byte - 1))
          mRows.push_back(first + at / 4 * 32 + (3 - at % 4) * 8 +
                          static_cast<unsigned>(__builtin_ctz(byte)));
      }
    });
    return true;
  }
  std::vector<std::uint64_t> const& GetRows() const noexcept { return mRows; }
  bool HasAllRows() const noexcept { return mRows.size() <= kMostAtOnce; }

private:
  static constexpr std::size_t kMostAtOnce = 256;
  HBPosition& mIndex;
  HBPosition mEntry;
  DBAbstractRidList& mResult;
  std::vector<std::uint64_t> mRows;
};

}  // namespace Velmar
