#pragma once

#include <cstdint>

#include "DBMetaTree.h"

namespace Velmar {

// One record in a set of rows: its id, its place in the order of the set, and where it lies in a sorted one.
class VELMAR_EXPORT DBRow {
public:
  DBRow() noexcept : mKey(KUnknown) {}
  explicit DBRow(HBSerialKey<9> const& key) noexcept : mKey(key) {}

  HBSerialKey<9> const& GetKey() const noexcept { return mKey; }
  bool IsKnownKey() const noexcept { return !(mKey == KBegin) && !(mKey == KEnd); }
  void SetKey(HBSerialKey<9> const& key) noexcept { mKey = key; }
  void Set(HBSerialKey<9> const& key, long long const& offset) noexcept {
    mKey = key;
    mOffset = offset;
    mPath.Clear();
  }
  void Set(HBSerialKey<9> const& key, long long const& offset, DBMetaTree::Path const& path) {
    mKey = key;
    mOffset = offset;
    mPath = path;
  }
  void Reset() noexcept {  // forgets all but the id
    mOffset = 0;
    mPath.Clear();
  }

  // Counted from 1; 0 is not known.
  std::int64_t GetOffset() const noexcept { return mOffset; }
  bool IsKnownOffset() const noexcept { return mOffset != 0; }
  void SetOffset(std::int64_t offset) noexcept { mOffset = offset; }
  void ResetOffset() noexcept { mOffset = 0; }

  DBMetaTree::Path const& GetPath() const noexcept { return mPath; }
  void SetPath(DBMetaTree::Path const& path) { mPath = path; }

  // The levels of sorting that a walk respects.
  void SetLevels(std::uint16_t first, std::uint16_t last) noexcept {
    mFirstLevel = first;
    mLastLevel = last;
  }
  std::uint16_t GetMinLevel() const noexcept { return mFirstLevel; }
  std::uint16_t GetMaxLevel() const noexcept { return mLastLevel; }
  char GetFlavor() const noexcept { return mFlavor; }
  void SetFlavor(char flavor) noexcept {
    mFlavor = flavor;
    mOffset = 0;
  }

private:
  HBSerialKey<9> mKey;
  std::int64_t mOffset = 0;
  DBMetaTree::Path mPath;
  std::uint16_t mFirstLevel = 0;
  std::uint16_t mLastLevel = 0xFFFF;
  char mFlavor = 0;
};

}  // namespace Velmar
