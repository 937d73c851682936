#pragma once

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>

#include "DBBitmap.h"

namespace Velmar {

// 16 blocks of a list of rows in memory, in whatever form is small there: the places of its rows, a bit for
// each, or runs. A place is the distance from the chunk's first row. Used under the lock of its list.
class RowChunk {
public:
  static constexpr std::uint32_t kBlocks = 16;
  static constexpr std::uint32_t kRows = kBlocks * DBBitmap::kRows;  // 63,488: a place has 16 bits
  static constexpr std::uint32_t kWords = kRows / 64;
  static constexpr std::uint32_t kBitBytes = kWords * 8;
  static constexpr std::uint64_t kNone = ~0ull;  // the number behind all chunks
  enum Operation { kAnd, kOr, kDiff };

  // A bit for each row, to work with.
  struct Bits {
    void SetRun(std::uint32_t first, std::uint32_t last) noexcept;
    alignas(64) std::uint64_t words[kWords];
  };

  explicit RowChunk(std::uint64_t number = 0) noexcept : mNumber(number) {}
  static std::uint64_t NumberOf(std::uint64_t row) noexcept { return row / kRows; }
  std::uint64_t GetNumber() const noexcept { return mNumber; }
  std::uint64_t GetFirstRow() const noexcept { return mNumber * kRows; }
  std::uint32_t GetCount() const noexcept { return mCount; }
  std::uint32_t GetMemory() const noexcept { return mCapacity; }

  // Each says whether, or how many, rows changed.
  bool Set(std::uint32_t place);
  bool Clear(std::uint32_t place);
  std::uint32_t SetRun(std::uint32_t first, std::uint32_t last);
  void Add(std::span<std::uint16_t> places);  // in any order, which they lose
  bool Append(std::span<std::uint16_t const>
                  places);      // ascending; false, and nothing done, unless all follow its own
  void Take(Bits const& bits);  // in the smallest form
  // Makes this what two others give; it may be neither of them. Its number and marks stay.
  void Combine(Operation operation, RowChunk const& a, RowChunk const& b);
  void CopyRows(RowChunk const& other);
  void SwapRows(RowChunk& other) noexcept;
  void ClearRows() noexcept { mSize = mCount = 0, mForm = kPlaces; }

  bool Test(std::uint32_t place) const noexcept {
    return mForm == kBits ? Words()[place / 64] >> place % 64 & 1 : TestPlace(place);
  }
  std::uint32_t GetRank(std::uint32_t place) const noexcept;  // how many rows there are up to and with it
  std::uint32_t GetPlace(std::uint32_t rank) const noexcept;  // counted from 1, at most the count
  // The first places from one on, or the last before one, as many as there is room for. Ascending in both
  // cases.
  std::uint32_t GetPlacesFrom(std::uint32_t place, std::uint16_t* out, std::uint32_t most) const noexcept;
  std::uint32_t GetPlacesBefore(std::uint32_t place, std::uint16_t* out, std::uint32_t most) const noexcept;
  void GetBits(Bits& bits) const noexcept;
  void GetBlock(std::uint32_t block, std::uint64_t* words) const noexcept;  // a bit for each of its rows
  // After single changes, which may have left it in a large form. Looking for a smaller one takes as long as many of them.
  void Shrink();

  // A bit for each block that differs from what is stored.
  std::uint32_t changedBlocks = 0;
  bool isKnownBehind = false;  // no rows are stored between this chunk and the next one in memory

private:
  enum Form : std::uint8_t { kPlaces, kBits, kRuns };
  struct Run {
    std::uint16_t first;
    std::uint16_t last;
  };
  static constexpr std::uint32_t kMostPlaces = 2000;  // beyond them bits are faster, and not much larger
  static constexpr std::uint32_t kMostRuns = 1000;
  static constexpr std::uint8_t kManyChanges = 64;
  // Runs that are mostly single rows take more room than these.
  static bool AreRunsSmall(std::uint32_t runs, std::uint32_t count) noexcept {
    return runs <= kMostRuns && 2 * runs <= count;
  }

  std::uint16_t* Places() const noexcept { return reinterpret_cast<std::uint16_t*>(mData.get()); }
  std::uint64_t* Words() const noexcept { return reinterpret_cast<std::uint64_t*>(mData.get()); }
  Run* Runs() const noexcept { return reinterpret_cast<Run*>(mData.get()); }
  void Reserve(std::uint32_t bytes);  // loses what is there
  void Grow(std::uint32_t bytes);
  // The last that begins at or before the place; null for none.
  Run const* FindRun(std::uint32_t place) const noexcept;
  bool TestPlace(std::uint32_t place) const noexcept;
  static void Sort(std::span<std::uint16_t> places) noexcept;  // at most kMostPlaces
  bool SetInRuns(std::uint32_t place);  // false, and nothing done, when other forms are smaller then
  bool ClearInRuns(std::uint32_t place);
  void Unfold();  // from runs to what can be changed row by row
  void NoteChange(std::uint32_t place) noexcept {
    changedBlocks |= 1u << place / DBBitmap::kRows;
    if (mChanges < kManyChanges) ++mChanges;
  }
  static std::uint32_t CountBits(std::uint64_t const* words) noexcept;  // of kWords, wherever they lie
  void TakeWords(std::uint32_t count);
  void Unite(RowChunk const& a, RowChunk const& b);
  void CombineRuns(Operation operation, RowChunk const& a, RowChunk const& b);
  void Filter(RowChunk const& a, RowChunk const& b, bool keep);

  struct Free {
    void operator()(void* memory) const noexcept { std::free(memory); }
  };
  std::uint64_t mNumber;
  std::unique_ptr<void, Free> mData;
  std::uint32_t mCapacity = 0;  // in bytes
  std::uint32_t mCount = 0;
  std::uint16_t mSize = 0;  // of the places or runs
  Form mForm = kPlaces;
  std::uint8_t mChanges = 0;  // since the last look for a small form
};

}  // namespace Velmar
