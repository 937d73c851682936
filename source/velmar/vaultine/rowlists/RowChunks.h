#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>
#include <vector>

#include "vaultine/rowlists/RowChunk.h"

namespace Velmar {

class HBPosition;

// What all lists of rows have in memory. Each may take half of what the others leave, so that there is always some
// for the next one, and a little in any case.
class RowListMemory {
public:
  explicit RowListMemory(std::size_t most) noexcept : mMost(most) {}
  // A list has other rows in memory than before. Returns how much it may have.
  std::size_t Count(std::size_t former, std::size_t now) noexcept {
    std::size_t const all = mUsed.fetch_add(now - former, std::memory_order_relaxed) + now - former;
    std::size_t const others = std::min(all - now, mMost);
    return std::max((mMost - others) / 2, mMost / 256);
  }
  std::size_t GetUsed() const noexcept { return mUsed.load(std::memory_order_relaxed); }

  static RowListMemory sOfEngine;

private:
  std::size_t const mMost;
  std::atomic<std::size_t> mUsed{0};
};

// The rows of one list: the chunks of it that were needed are in memory, where all changes are made, and
// Write brings these to the list's node. A list that outgrows its memory is written and begins to load anew.
// Used under the lock of its list; a chunk that it gave out holds until it is asked for the next one.
class RowChunks {
public:
  // Of one list: for some 8 million scattered rows, or 130 million in a row.
  static constexpr std::size_t kMostBytes = 16 << 20;

  explicit RowChunks(std::size_t mostBytes = kMostBytes,
                     RowListMemory& memory = RowListMemory::sOfEngine) noexcept
      : mMostBytes(mostBytes), mMemory(memory) {}
  ~RowChunks() { mMemory.Count(mBytes, 0); }
  // The anchor of the list; all rows are forgotten.
  void SetNode(HBPosition& position) noexcept {
    mPosition = &position;
    mIsDamaged = false;
    Drop();
  }
  // A list without rows, whose node is made when it outgrows its memory. Mostly it never does.
  void SetNodeMaker(std::function<HBPosition*()> makeNode) {
    mMakeNode = std::move(makeNode);
    Clear();
  }
  HBPosition* GetNode() { return mPosition || !mMakeNode ? mPosition : mPosition = mMakeNode(); }
  bool IsDamaged() const noexcept { return mIsDamaged; }

  RowChunk& Get(std::uint64_t number) {  // perhaps without rows
    if (mLast < mChunks.size()) [[likely]] {
      if (mChunks[mLast].GetNumber() == number) return mChunks[mLast];
      // Where it is in a list without gaps.
      std::uint64_t const guess = number - mChunks.front().GetNumber();
      if (guess < mChunks.size() && mChunks[guess].GetNumber() == number) return mChunks[guess];
    }
    return Find(number);
  }
  RowChunk* GetNext(std::uint64_t number);      // the first with rows, from a number on; null for none
  RowChunk* GetPrevious(std::uint64_t number);  // the last with rows before a number
  bool LoadAll();                               // false when that is too much
  void Write();
  void Drop() noexcept;                           // forgets all rows, also what was not written
  void Clear() noexcept;                          // leaves a list without rows
  void Add(std::span<std::uint64_t const> rows);  // in any order

  // Makes this what two lists give; either may be this one, but not both.
  void Combine(RowChunk::Operation operation, RowChunks& a, RowChunks& b);
  void Copy(RowChunks& other);
  void Take(RowChunks& other);  // without a copy, where that is possible; the other one is left without rows

private:
  std::size_t LowerBound(std::uint64_t number) const noexcept;
  bool IsKnownBefore(std::size_t at) const noexcept {
    return at == 0 ? mIsKnownAtFront : mChunks[at - 1].isKnownBehind;
  }
  bool IsWhole() const noexcept;
  RowChunk& Find(std::uint64_t number);
  void MakeRoom(std::size_t& at);
  void AddInOrder(std::span<std::uint64_t const> rows);  // each once
  bool HasRoom() noexcept;
  void StoreIfLarge();
  void Read(std::size_t& at, std::uint64_t number, std::uint32_t most);
  void Merge(RowChunk::Operation operation, RowChunks const& a, RowChunks const& b);
  void Apply(RowChunk::Operation operation, RowChunks& other, bool reverse);
  void CopyNode(RowChunks& other);

  std::size_t const mMostBytes;
  RowListMemory& mMemory;
  std::size_t mBytes = 0;  // when they were counted last
  HBPosition* mPosition = nullptr;
  std::function<HBPosition*()> mMakeNode;
  std::vector<RowChunk> mChunks;  // by number; also those without rows that somebody asked for
  std::size_t mLast = 0;          // where the last one was found
  std::uint32_t mReads = 0;       // chunks since the memory was counted
  bool mIsKnownAtFront = false;   // no rows are stored before the first chunk
  bool mIsNew = false;            // nothing that is stored counts any more
  bool mIsDamaged = false;
};

}  // namespace Velmar
