#pragma once

#include <cstdint>
#include <cstring>

#include "HBKey.h"
#include "support/RefCounted.h"

namespace Velmar {

class DebugStreamMsg;

// What is locked: a file, or a node of its tree. Level 1 is the whole file, each further level one more
// sub-key. Immutable, so that all threads may share one.
class VELMAR_EXPORT DBLockPathObj : public RefCountedObj {
public:
  static constexpr int kMaxKeyLength = 31;
  static constexpr int kMaxDepth = 16;  // each sub-key takes at least two bytes

  // A key that is longer than a path can hold locks the deepest node above it that fits.
  DBLockPathObj(std::int32_t hostFileId, HBAbstractKey const& key, std::int32_t clientFileId = 0) noexcept;

  std::int32_t GetHostFileId() const noexcept { return mHostFileId; }      // where its locks are kept
  std::int32_t GetClientFileId() const noexcept { return mClientFileId; }  // on the requesting side, or 0
  HBAbstractKey const& GetKey() const noexcept { return mKey; }
  int Depth() const noexcept { return mDepth; }  // 0 without a file

  // Of the path cut off behind a level; levels count from 1.
  std::uint32_t Hash(int level) const noexcept { return mHash[level - 1]; }
  // The same of a node below this one, without a path of its own.
  std::uint32_t HashBelow(HBAbstractKey const& subKey) const noexcept {
    return mHashBelow + static_cast<std::uint32_t>(NumberOf(subKey.GetKeyString() + 1, subKey.Length()));
  }
  bool IsSameTo(int level, DBLockPathObj const& other) const noexcept {
    if (this == &other) return true;
    return mHash[level - 1] == other.mHash[level - 1] && mHostFileId == other.mHostFileId &&
           mEnd[level - 1] == other.mEnd[level - 1] &&
           std::memcmp(mKey.GetKeyString() + 1, other.mKey.GetKeyString() + 1, mEnd[level - 1]) == 0;
  }
  friend bool operator==(DBLockPathObj const& a, DBLockPathObj const& b) noexcept {
    return &a == &b || (a.mHostFileId == b.mHostFileId && a.mKey == b.mKey);
  }

private:
  // Neighbours get neighbouring values: who locks one record after the other walks through the lock table.
  static std::uint64_t NumberOf(unsigned char const* subKey, std::uint32_t length) noexcept {
    std::uint64_t number = 0;
    for (std::uint32_t i = 0; i < length; ++i) number = number << 8 ^ number >> 56 ^ subKey[i];
    return number;
  }

  std::int32_t mHostFileId;
  std::int32_t mClientFileId;
  int mDepth = 0;
  HBKey<kMaxKeyLength> mKey;
  std::uint8_t mEnd[kMaxDepth] = {};  // of each level's last sub-key
  std::uint32_t mHash[kMaxDepth];
  std::uint32_t mHashBelow = 0;
};

using DBLockPathPtr = RefCountedObjPtr<DBLockPathObj>;

DebugStreamMsg& operator<<(DebugStreamMsg& stream, DBLockPathObj const& path);

}  // namespace Velmar
