#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string>

#include "DBBitmap.h"
#include "HBBulkPosition.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// The entries of a list of rows, as they are stored below its node; see DBBitmap.cpp. Holds the file as long as it
// lives.
class StoredRows {
public:
  // Begins with the first entry at or behind a row.
  StoredRows(HBPosition& list, std::uint64_t from) : mKey(HBSerialKey<9>(from)) {
    mIsThere = mBulk.Grab(list);
    if (!mIsThere) return;
    bool const isFound = mBulk.Get(mKey, mBytes, mLength, sizeof mBytes) != HBPosition::kNoNode;
    isFound ? Check() : Next();
  }

  explicit operator bool() const noexcept { return mIsThere; }  // there is an entry, and it is sound
  bool IsDamaged() const noexcept { return mIsDamaged; }
  bool IsAtEnd() const noexcept { return mIsAtEnd; }  // nothing at all follows the last one
  void Next() {
    mIsAtEnd = mBulk.GetNext(mKey, mBytes, mLength, sizeof mBytes) == HBPosition::kNoNode;
    mIsThere = !mIsAtEnd;
    if (mIsThere) Check();
  }

  std::uint64_t GetRow() const noexcept { return mRow; }
  std::uint32_t GetLength() const noexcept { return mLength; }  // 0 for a row by itself
  unsigned char const* GetBytes() const noexcept { return mBytes; }

private:
  void Check() noexcept {
    mIsThere = DBBitmap::IsRowKey(mKey);
    if (!mIsThere) return;
    mRow = mKey.GetSerialKeyValue();
    mIsDamaged = mRow < mFree || !DBBitmap::IsSoundEntry(mRow, mLength);
    mIsThere = !mIsDamaged;
    mFree = mRow + std::max(mLength * 8, 1u);
  }

  HBBulkPosition mBulk;
  HBKey<255> mKey;
  unsigned char mBytes[DBBitmap::kWords * 4 + 1];  // longer ones show themselves
  std::uint32_t mLength = 0;
  std::uint64_t mRow = 0;
  std::uint64_t mFree = 0;  // the first row that the next entry may hold
  bool mIsThere = false;
  bool mIsDamaged = false;
  bool mIsAtEnd = false;
};

// Appends the entries of such a list as nodes of the tree, in its order. The rows are sorted.
inline void AppendStoredRows(std::string& nodes, std::span<std::uint64_t const> rows) {
  for (std::size_t i = 0; i < rows.size();) {
    // A run ends with its block, or before four words without rows.
    std::uint64_t const block = DBBitmap::FirstOfBlock(rows[i]);
    std::uint64_t const firstWord = rows[i] / 32;
    std::size_t end = i + 1;
    while (end < rows.size() && rows[end] / 32 - rows[end - 1] / 32 <= 4 &&
           DBBitmap::FirstOfBlock(rows[end]) == block)
      ++end;
    unsigned char bits[DBBitmap::kWords * 4];
    std::size_t const length = end - i == 1 ? 0 : (rows[end - 1] / 32 - firstWord + 1) * 4;
    std::fill_n(bits, length, static_cast<unsigned char>(0));
    HBSerialKey<9> const key(length == 0 ? rows[i] : firstWord * 32);
    for (; i < end; ++i) {
      if (length != 0)
        bits[(rows[i] / 32 - firstWord) * 4 + 3 - rows[i] % 32 / 8] |=
            static_cast<unsigned char>(1 << rows[i] % 8);
    }
    HNode::AppendTo(nodes, HSubKey(key.GetKeyString() + 1), {reinterpret_cast<char const*>(bits), length});
  }
}

}  // namespace Velmar
