#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "DBError.h"
#include "DBSortSpec.h"
#include "HBPosition.h"

namespace Velmar {

class DBAbstractRidList;
class DBRowSet;
class DBSortKeys;
class Task;

// The rows of a set in the order that a DBSortSpec asks for; rows that are equal in it stand in the order of
// their ids. Rows have places, counted from 1. Those that agree from the first level of sorting down to some
// level are a group at that level: at level 1, the last one, only rows that are equal in everything, and
// behind the first level all rows.
//
// The order lies in the file user's temporary file, some hundred rows to a node, and what is in memory is the
// list of these nodes. It belongs to its set and does not follow the records by itself. Any thread may walk
// it.
class VELMAR_EXPORT DBSortTree {
public:
  DBSortTree(DBRowSet& rows, DBSortSpec const& spec);
  ~DBSortTree();
  DBSortTree(DBSortTree const&) = delete;
  DBSortTree& operator=(DBSortTree const&) = delete;

  // Sorts the rows of a list, on all processors where that can be done. 1: cancelled; then there are none.
  DBError Build(DBAbstractRidList& rows, Task& task);
  // Puts the groups of each level that asks for it into the order of a summary's values, once the set has this order. Rows
  // then find no place in it by their values: they come to the end, until it is built anew. 1: cancelled.
  DBError SortGroups(DBSortSpec const& spec, Task& task);
  static bool HasSummary(DBSortSpec::Entry const& entry) noexcept;
  void Clear();
  // Whether a formula by which it is sorted is at work for it: whoever has asked it for a place goes on in it afterwards.
  bool IsInUse() const noexcept { return mUsesKeys; }

  // The order as it travels, below a node. False, and no order: it is not one of just these rows.
  void Save(HBPosition const& position) const;
  bool Load(HBPosition const& position, DBAbstractRidList& rows);
  // Those of a table whose file another process shares its host may sort sooner. False: they must be sorted here. A higher floor
  // sets it.
  using HostCall = bool (*)(DBRowSet& set, DBAbstractRidList& rows, DBSortSpec const& spec,
                            DBSortTree& sorted, DBError& error);
  static inline HostCall sAskHost = nullptr;

  std::int64_t GetCount() const;
  bool GetRow(std::int64_t place, HBSerialKey<9>& row) const;
  std::int64_t Find(HBSerialKey<9> const& row) const;  // 0: it isn't there

  std::int64_t Add(HBSerialKey<9> const& row);                // where it belongs; answers its place
  void AddAt(HBSerialKey<9> const& row, std::int64_t place);  // whatever its values are
  void AddAtEnd(HBSerialKey<9> const& row) { AddAt(row, GetCount() + 1); }
  std::int64_t Remove(HBSerialKey<9> const& row);  // answers the place that it had, or 0
  void Remove(DBAbstractRidList& rows);
  // The row of a place and the one before it, if they belong the other way round by the values that they have now.
  bool GetExchanged(std::int64_t place, HBSerialKey<9>& before, HBSerialKey<9>& row) const;

  // The first place of the group behind or before that of a place, and of its own. 0: there is none.
  std::int64_t GetNextGroup(std::int64_t place, int level) const;
  std::int64_t GetPrevGroup(std::int64_t place, int level) const;
  std::int64_t GetGroupBegin(std::int64_t place, int level) const;
  // The place to which somebody comes who goes from one to another, or as far as the group of the first one reaches.
  std::int64_t StayInGroup(std::int64_t from, std::int64_t to, int level) const;

private:
  struct Entry {
    std::uint64_t row;
    std::uint8_t
        level;  // the most significant one in which it differs from the row before; 0 when it doesn't
  };
  struct Block {
    std::uint32_t id;
    std::uint16_t count;
    std::uint8_t highest;  // of the levels of its entries
  };
  class Builder;
  class KeysInUse;

  std::vector<Entry>& Load(std::size_t block) const;
  void Store() const;
  void Touch(std::size_t block);
  void Drop(std::size_t block);
  void CloseGap(std::int64_t place, std::uint8_t level);
  std::size_t FindBlock(std::int64_t place) const;
  std::int64_t FirstOf(std::size_t block) const;
  bool GetEntry(std::int64_t place, Entry& entry) const;
  void Append(std::vector<Entry> const& entries);
  template <class Search>
  std::int64_t Insert(Search const& search, std::uint64_t row, std::string const& key);
  std::int64_t FindPlace(std::string const& key, std::uint64_t row) const;
  std::int64_t Scan(std::uint64_t row) const;
  std::string KeyOf(std::uint64_t row) const;
  template <class First, class LevelBetween>
  void MoveGroups(std::vector<std::uint32_t> const& order, First const& first,
                  LevelBetween const& levelBetween);
  std::int64_t SearchBack(std::int64_t place, int level) const;

  static constexpr std::size_t kMostEntries = 110;  // 9 bytes each
  DBRowSet& mRows;
  int const mLevels;
  mutable std::unique_ptr<DBSortKeys> mKeys;
  mutable std::recursive_mutex mMutex;
  mutable HBTempPosition mNode;
  std::vector<Block> mBlocks;
  std::uint32_t mLastId = 0;
  std::uint32_t mChangeCount = 0;
  std::int64_t mLastInserted = 0;  // a place, as it was then
  bool mHasKeyOrder = true;
  // Formulas by which it is sorted may ask for places in it, and are answered without keys: else each would ask for the next.
  mutable bool mUsesKeys = false;
  mutable std::vector<std::int64_t> mFirst;  // places before each block; empty when they must be counted
  mutable std::size_t mLoaded = ~std::size_t{0};
  mutable std::vector<Entry> mEntries;  // of the block that was looked at last
  mutable bool mIsChanged = false;
};

}  // namespace Velmar
