#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "DBMetaTree.h"
#include "HBPosition.h"

namespace Velmar {

class DBAbstractRidList;
class DBRidList;
class HPosInfo;

// Walks the entries of an index, from a position on the list of a kind, in the order of their keys, and knows the
// rows of each. It reads many entries at a time, so that the next one costs no search. Between two calls it holds
// nothing, and others may change the index: what it has read by then stays as it was.
class DBIndexEntries {
public:
  explicit DBIndexEntries(HBPosition const& index) : mIndex(index) {}  // those of all values

  // The entries between two keys. The walk begins anew, at the first one, or at the last to go back from there.
  struct End {
    HBAbstractKey const& key;
    bool isIncluded = true;
  };
  void SetRange(End const& low, End const& high, bool forward = true);
  bool Next();
  // Leaves out what lies before a key on the way.
  bool SkipTo(HBAbstractKey const& key);
  // To one entry, wherever it is. Nothing follows it.
  bool Find(HBAbstractKey const& key);
  // Whether the index was there when it was last read. Else nothing will be found any more, even if it comes again.
  bool HasIndex() noexcept { return mIndex.IsValid(true); }

  // Before those of some keys, which ascend; the bytes are those of their only sub-key.
  void FindEach(std::span<std::string const> keys);

  // Of the entry where the walk stands.
  HBKey<225> GetKey() const noexcept { return HBKey<225>(&mKeys[mEntries[mAt].key]); }
  // Nearly always these are all rows, in their order. Of a longer list some may be missing.
  std::span<std::uint64_t const> GetRows() const noexcept {
    return {mRows.data() + mEntries[mAt].firstRow, mEntries[mAt].rowCount};
  }
  bool HasAllRows() const noexcept { return mEntries[mAt].hasAllRows; }
  // Appends the rows, and answers false when there are more than so many.
  bool ReadRows(std::vector<std::uint64_t>& rows, std::size_t most) const;
  std::int64_t CountRows() const;
  void AddRowsTo(DBAbstractRidList& rows) const { AddRowsTo(rows, mIndex, GetKey()); }
  // Of one entry, for who wants no more than that.
  static void AddRowsTo(DBAbstractRidList& rows, HBPosition const& index, HBAbstractKey const& key);
  void AppendRowsTo(std::vector<std::uint64_t>& rows) const;

private:
  friend class DBIndexRows;
  static constexpr std::uint32_t kMostRows = 256;  // of one entry
  static constexpr std::size_t kLongList = 4096;   // from there on it is united whole
  static bool ReadRows(std::vector<std::uint64_t>& rows, HBPosition const& index, HBAbstractKey const& key,
                       std::size_t most);
  static void UniteRowsWith(DBAbstractRidList& rows, HBPosition const& index, HBAbstractKey const& key);
  struct Entry {
    std::uint32_t key;
    std::uint32_t firstRow;
    std::uint32_t rowCount;
    bool hasAllRows;
  };
  void Forget() noexcept;
  bool Read();
  void Take(HPosInfo const& walker);
  int CompareOnWay(HBAbstractKey const& a, HBAbstractKey const& b) const noexcept {
    return mIsForward ? a.Compare(b) : b.Compare(a);
  }

  HBPosition mIndex;
  HBKey<225> mFrom = DBMetaTree::KNullEntry;
  HBKey<225> mTo = DBMetaTree::KInvalidEntry;
  bool mHasFrom = false;
  bool mHasTo = false;
  bool mIsForward = true;
  bool mHasBegun = false;
  bool mIsDone = false;
  std::uint32_t mAtOnce = kFirstAtOnce;  // many ranges are short
  static constexpr std::uint32_t kFirstAtOnce = 16;
  static constexpr std::uint32_t kMostAtOnce = 512;

  // What was read, and the entry where the walk stands.
  std::vector<Entry> mEntries;
  std::vector<unsigned char> mKeys;
  std::vector<std::uint64_t> mRows;
  std::size_t mAt = 0;
};

}  // namespace Velmar
