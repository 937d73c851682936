#pragma once

#include <atomic>
#include <cstdint>

#include "DBError.h"
#include "HBPosition.h"

namespace Velmar {

class DBField;
class DBFileUser;
class DBIndexChanges;
class DBRidList;
class Task;

// The index of one field: for each kind of entry a list of keys in their order, and under each key the rows
// whose values give it. DBIndexTree.cpp shows how it is stored. Reading needs no more than a position on the
// list of a kind: its children are the entries, and each is the node of a list of rows.
//
// It holds nothing in memory, so any number of these may exist for one index. Its changes belong to whoever
// changes the records, in the same hold of the file: an index has at every moment what the records have.
class VELMAR_EXPORT DBIndexTree {
public:
  enum IndexKind : std::uint8_t { kByValue = 0, kByWord = 1, kByRelaxedValue = 2, kByRelaxedWord = 3 };
  static constexpr int kKinds = 4;
  // The option of the field that asks for a kind, and the kinds that some options ask for, a bit for each.
  static constexpr std::uint32_t GetOption(IndexKind kind) noexcept {
    constexpr std::uint32_t kOptions[kKinds] = {0x80000000, 0x20000000, 0x10000000, 0x08000000};
    return kOptions[kind];
  }
  static constexpr std::uint8_t GetKinds(std::uint32_t options) noexcept {
    std::uint8_t kinds = 0;
    for (int kind = 0; kind < kKinds; ++kind) {
      if (options & GetOption(static_cast<IndexKind>(kind))) kinds |= static_cast<std::uint8_t>(1 << kind);
    }
    return kinds;
  }

  DBIndexTree(HBFile* file, HBSerialKey<5> const& table, HBSerialKey<5> const& field);

  // The kinds that are built, a bit for each. A kind that a field asks for may still be missing.
  std::uint8_t GetKinds() const;
  bool HasIndexFlavor(IndexKind kind) const { return GetKinds() >> kind & 1; }
  // Rows under all keys of a kind, and how many keys there are. Both 0 for a kind that is missing.
  void GetCounts(IndexKind kind, std::int64_t& total, std::int64_t& unique) const;
  // On the list of a kind of a field's index, which is built when it is missing. The errors are those of
  // DBField::BuildIndexIfMissing, and 107: an index without any value. 303 also when others are building some of the table for long.
  static DBError Open(HBPosition& position, DBField& field, IndexKind kind);
  // The definition of a field is changed before its index is. Until then that has the keys of the former one, and tells nothing.
  static bool IsLate(DBField const& field);
  // Grows when an index goes, of whatever field. Who has read one that went meanwhile has seen a part of it; he reads
  // this before he opens the index and behind his last entry, and begins again when it is another.
  static std::uint64_t GetDropCount() noexcept { return sDropCount.load(); }
  // Then he reads the records: a guest's index goes with each commit of others, which may come faster than he reads it.
  static constexpr int kMostReadings = 10;
  // By whoever has the file, and takes one from it in another way.
  static void CountDrop() noexcept { ++sDropCount; }
  // The same as Open, without building it. False when it is missing.
  static bool GetIndexPosition(HBPosition& position, HBFile const* file, HBSerialKey<5> const& table,
                               HBSerialKey<5> const& field, IndexKind kind);
  bool GetIndexPosition(HBPosition& position, IndexKind kind) const {
    return GetIndexPosition(position, mFile, mTable, mField, kind);
  }

  // Writes changes that were sorted. The caller has the file.
  void Apply(DBIndexChanges const& changes);
  // Builds these kinds afresh from the records of a list, on all processors; others stay as they are. Nobody
  // may change the records meanwhile. 1: cancelled; then, as after any error, these kinds are missing.
  DBError Build(DBFileUser const& fileUser, DBField const& field, DBRidList& rows, std::uint8_t kinds,
                Task& task);
  void Delete(std::uint8_t kinds);
  void DeleteCounts(std::uint8_t kinds);  // which makes these kinds missing, and changes hardly a page
  // Makes the histogram of the values, for whoever estimates how many rows a search finds. Without values
  // there is none. 1: cancelled, and the former one stays.
  DBError RecomputeStatistics(DBField const& field);

private:
  static std::atomic<std::uint64_t> sDropCount;
  HBFile* const mFile;
  HBSerialKey<5> const mTable;
  HBSerialKey<5> const mField;
  HBKey<15> mPath;
};

}  // namespace Velmar
