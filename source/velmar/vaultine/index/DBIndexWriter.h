/*
 * Files the row changes of an index one key at a time, each key leading to the bitmap blocks of
 * its rows. A key whose changes all add rows is first offered whole to mWriter; what that path
 * refuses is worked into the entry block by block. The totals change in memory only, so whoever
 * writes has to take them from GetCounts at the end and store them with DBIndexCounts::Write.
 */
#pragma once

#include <algorithm>
#include <optional>
#include <span>
#include <utility>

#include "DBBitmap.h"
#include "DBKeys.h"
#include "DBMetaTree.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/index/DBIndexKeys.h"

namespace Velmar {

inline constexpr unsigned char kFirstIndexCount = 0x10;

// Counts stand beside the lists: kind 2 has its list under 2 and its counts under 0x12.
inline HBKey<2> IndexCountKey(int kind) noexcept { return HBKey<2>(kFirstIndexCount + kind); }

inline HBKey<15> GetIndexPath(HBSerialKey<5> const& table, HBSerialKey<5> const& field) {
  HBKey<15> path;
  path.Concat(table, KIndex, field);
  return path;
}

struct DBIndexCounts {
  std::int64_t total = 0;
  std::int64_t unique = 0;

  bool Read(HBPosition& index, int kind) {
    std::uint64_t stored[2] = {};
    std::uint32_t size = 0;
    // A missing or differently sized record leaves both counts as they were.
    if (index.Get(IndexCountKey(kind), stored, size, sizeof stored) == HBPosition::kNoNode ||
        size != sizeof stored)
      return false;
    total = static_cast<std::int64_t>(__builtin_bswap64(stored[0]));
    unique = static_cast<std::int64_t>(__builtin_bswap64(stored[1]));
    return true;
  }
  void Write(HBPosition& index, int kind) const {
    std::uint64_t const stored[] = {__builtin_bswap64(static_cast<std::uint64_t>(total)),
                                    __builtin_bswap64(static_cast<std::uint64_t>(unique))};
    index.Put(IndexCountKey(kind), stored, sizeof stored);
  }
};

// Keys that stand for no value of their own are filed, but not counted.
inline bool IsCountedIndexKey(std::string_view key) noexcept {
  return static_cast<unsigned char>(key[0]) != 0xFF;
}

// Writes to the lists of one kind, in the order of their keys.
class DBIndexWriter {
public:
  DBIndexWriter(HBPosition const& index, int kind, DBIndexCounts const& counts) : mCounts(counts) {
    mList.SetAnchor(index, HBKey<2>(kind));
    mWriter.emplace(mList);
  }
  DBIndexCounts const& GetCounts() const noexcept { return mCounts; }

  // All changes of one key.
  void Write(std::string_view bytes, std::span<DBIndexChanges::Change const> changes) {
    // Two length bytes go first: a key of 3 bytes begins with 4, 3.
    unsigned char raw[256];
    raw[0] = static_cast<unsigned char>(bytes.size() + 1);
    raw[1] = static_cast<unsigned char>(bytes.size());
    std::copy(bytes.begin(), bytes.end(), raw + 2);
    HBKey<225> const key(raw);
    // Both paths count rows whatever the key is, so the total is put back for a key that isn't
    // counted.
    std::int64_t const before = mCounts.total;
    bool const isNew = AddEntry(key, changes);
    bool const isGone = !isNew && ChangeEntry(key, changes);
    if (!IsCountedIndexKey(bytes)) {
      mCounts.total = before;
    } else {
      mCounts.unique += isNew || mMadeEntry;
      mCounts.unique -= isGone;
    }
  }

private:
  // Mostly a key is new, and has one row.
  bool AddEntry(HBAbstractKey const& key, std::span<DBIndexChanges::Change const> changes) {
    mMadeEntry = false;
    if (changes.size() > kMostAtOnce ||
        !std::all_of(changes.begin(), changes.end(), [](auto const& c) { return c.adds; }))
      return false;
    mRows.clear();
    mValues.clear();
    // Only neighbours are compared, so rows must come in order: 64 and 95 share word 2 and are
    // refused, 95 and 96 are not.
    for (auto const& change : changes) {
      // Rows of one word share an entry, and so a block.
      if (!mRows.empty() && change.row / 32 == mLastRow / 32) return false;
      mRows.emplace_back(mLastRow = change.row);
    }
    // The values point into mRows, which may move while it grows, so they are made once it is
    // complete.
    for (HBSerialKey<9> const& row : mRows) mValues.push_back({&row, {}});
    if (!mWriter->Put(key, mValues)) return false;
    mCounts.total += static_cast<std::int64_t>(changes.size());
    return true;
  }

  // Whether the entry went with its last row.
  bool ChangeEntry(HBAbstractKey const& key, std::span<DBIndexChanges::Change const> changes) {
    mWriter->Pause();
    bool const onlyWithdraws =
        std::none_of(changes.begin(), changes.end(), [](auto const& change) { return change.adds; });
    if (onlyWithdraws) {
      // Withdrawing from a key without an entry must not make one.
      if (!mRowsOfKey.GetAnchor(mList, key)) return false;
    } else {
      mMadeEntry = mRowsOfKey.SetAnchor(mList, key);
    }
    DBBitmap block;
    bool hasRows = false;
    // The inner loop advances i, so sorted rows load and store each block once.
    for (std::size_t i = 0; i < changes.size();) {
      block.Load(mRowsOfKey, changes[i].row);
      bool isChanged = false;
      for (; i < changes.size() && block.Contains(changes[i].row); ++i) {
        bool const changed = changes[i].adds ? block.SetRow(changes[i].row) : block.ClearRow(changes[i].row);
        isChanged = isChanged || changed;
        // Adding a row that is already there counts nothing.
        if (changed) mCounts.total += changes[i].adds ? 1 : -1;
      }
      if (isChanged) block.Store(mRowsOfKey);
      hasRows = hasRows || !block.IsClear();
    }
    if (hasRows) return false;
    HBKey<255> row;
    // Blocks that were not loaded may still have rows.
    mRowsOfKey.GetBegin();
    if (mRowsOfKey.GetNext(row) != HBPosition::kNoNode) return false;
    // An entry made and emptied in the same call leaves the unique count alone: neither flag
    // remains set.
    return mList.Delete(key) && !std::exchange(mMadeEntry, false);
  }

  static constexpr std::size_t kMostAtOnce = 32;
  bool mMadeEntry = false;
  DBIndexCounts mCounts;
  HBPosition mList;
  HBPosition mRowsOfKey;
  // Optional because mList needs its anchor first.
  std::optional<HBRowWriter> mWriter;
  std::vector<HBSerialKey<9>> mRows;
  std::vector<HBPosition::KeyValue> mValues;
  std::uint64_t mLastRow = 0;
};

}  // namespace Velmar
