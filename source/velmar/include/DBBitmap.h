#pragma once

#include <atomic>
#include <cstdint>
#include <iosfwd>

#include "HBKey.h"

namespace Velmar {

class DBRow;
class HBPosition;

// A block of a list of rows: 3968 ids in a row, a bit for each. See DBBitmap.cpp for how blocks are stored.
// Used under the lock of the list that it belongs to.
class VELMAR_EXPORT DBBitmap {
public:
  static constexpr std::uint32_t kWords = 124;
  static constexpr std::uint32_t kRows = kWords * 32;
  static constexpr std::uint64_t kEndRow = ~0ull;  // KEnd as a number: behind all rows

  static std::uint64_t RowNumber(HBAbstractKey const& rid) noexcept {
    return rid[1] == 1 && rid[2] == 0xFF ? kEndRow : rid.GetSerialKeyValue();
  }
  static std::uint64_t RowNumber(HBSerialKey<9> const& rid) noexcept {
    return rid[1] == 1 && rid[2] == 0xFF ? kEndRow : rid.GetValue();
  }
  static std::uint64_t FirstOfBlock(std::uint64_t row) noexcept { return row - row % kRows; }
  static void GetLoadKey(HBSerialKey<9> const& rid, HBSerialKey<9>& out) noexcept {
    out = FirstOfBlock(RowNumber(rid));
  }
  static void GetNextLoadKey(HBSerialKey<9> const& rid, HBSerialKey<9>& out) noexcept {
    out = FirstOfBlock(RowNumber(rid)) + kRows;
  }
  static bool GetPrevLoadKey(HBSerialKey<9> const& rid,
                             HBSerialKey<9>& out) noexcept;  // false in the first block

  DBBitmap() noexcept = default;
  DBBitmap(DBBitmap const& other) noexcept { *this = other; }
  DBBitmap& operator=(DBBitmap const& other) noexcept;
  void Initialize(std::uint64_t first = 0) noexcept;  // empty, and neither valid nor changed

  std::uint64_t GetFirst() const noexcept { return mFirst; }
  std::uint64_t GetLast() const noexcept { return mFirst + kRows - 1; }
  bool Contains(std::uint64_t row) const noexcept { return row - mFirst < kRows; }
  std::uint32_t operator[](std::uint32_t i) const noexcept { return mWords[i]; }  // as stored

  // Whether it holds what the list holds there; a list clears this mark in the blocks of its iterators.
  bool IsValid() const noexcept { return mValid.load(std::memory_order_relaxed); }
  void SetValid(bool valid) noexcept { mValid.store(valid, std::memory_order_relaxed); }
  bool IsDirty() const noexcept { return mDirty && IsValid(); }
  void SetDirty(bool dirty) noexcept { mDirty = dirty; }
  bool IsAtEnd() const noexcept { return mAtEnd; }  // nothing was stored behind it when it was loaded
  void SetAtEnd(bool atEnd) noexcept { mAtEnd = atEnd; }

  // Below the node where the position is anchored. A block without rows has no entries: Load is false then,
  // and the block empty. So it is with damaged entries, which also close the file, as damaged pages do.
  bool Load(HBPosition& position, std::uint64_t row);
  bool LoadNext(HBPosition& position,
                std::uint64_t first);  // the first block with rows, from that of a block on
  bool LoadPrev(HBPosition& position,
                std::uint64_t behind);                   // the last one before the block that begins there
  void Store(HBPosition& position, bool isNew = false);  // new: there is nothing of it yet
  void Flush(HBPosition& position) {
    if (IsDirty()) Store(position);
  }
  static bool Test(HBPosition& position, HBSerialKey<9> const& rid);  // without loading the block
  static bool IsRowKey(HBAbstractKey const& key) noexcept {
    return key.Length() <= 9 && key.IsValidSerialKey();
  }
  static bool IsSoundEntry(std::uint64_t row, std::uint32_t length) noexcept;

  // True when it was not there.
  bool Set(HBSerialKey<9> const& rid) noexcept { return SetRow(RowNumber(rid)); }
  bool Clr(HBSerialKey<9> const& rid) noexcept { return ClearRow(RowNumber(rid)); }  // true when it was there
  bool Test(HBSerialKey<9> const& rid) const noexcept { return TestRow(RowNumber(rid)); }
  bool SetRow(std::uint64_t row) noexcept;
  bool ClearRow(std::uint64_t row) noexcept;
  bool TestRow(std::uint64_t row) const noexcept {
    std::uint64_t const at = row - mFirst;
    return at < kRows && (Bits(static_cast<std::uint32_t>(at / 32)) >> at % 32 & 1);
  }
  // Sets so many rows in a row, as far as the block goes. Moves both on to the next block, and returns how
  // many were new.
  std::uint32_t SetBits(std::uint64_t& row, std::int64_t& count) noexcept;

  void Take(std::uint64_t first,
            std::uint64_t const* bits) noexcept;  // a bit for each row, the first the lowest
  void Clear() noexcept;
  bool IsClear() const noexcept;
  std::uint32_t GetCount() const noexcept;
  std::uint32_t GetRank(std::uint64_t row) const noexcept;  // how many rows there are up to and with it
  bool GetRowOffset(DBRow& row) const noexcept;
  std::uint64_t GetRow(std::uint32_t rank) const noexcept;  // counted from 1; kEndRow beyond the last
  bool GetRid(DBRow& row) const noexcept;
  // Whole words of zeros that part two runs: at the front, at the end, or four or more between.
  bool FindHole(std::uint32_t& word, std::uint32_t& count) const noexcept;

  // With another block of the same rows; how many bits changed.
  std::uint32_t And(DBBitmap const& other) noexcept;
  std::uint32_t Or(DBBitmap const& other) noexcept;
  std::uint32_t Diff(DBBitmap const& other) noexcept;

  // The next row behind and the last before another; kEndRow when the block has none.
  std::uint64_t NextRow(std::uint64_t row) const noexcept;  // kEndRow: from the first
  std::uint64_t PrevRow(std::uint64_t row) const noexcept;  // kEndRow: from the last

  friend std::ostream& operator<<(std::ostream& stream, DBBitmap const& bitmap);

private:
  std::uint32_t Bits(std::uint32_t word) const noexcept { return __builtin_bswap32(mWords[word]); }
  std::uint32_t FirstAtOrBehind(std::uint32_t at) const noexcept;  // kRows when there is none
  template <class Combine>
  std::uint32_t CombineWith(DBBitmap const& other, Combine combine) noexcept;

  std::uint64_t mFirst = 0;
  alignas(8) std::uint32_t mWords[kWords] = {};
  std::atomic<bool> mValid{false};
  bool mDirty = false;
  bool mAtEnd = false;
};

std::ostream& operator<<(std::ostream& stream, DBBitmap const& bitmap);

}  // namespace Velmar
