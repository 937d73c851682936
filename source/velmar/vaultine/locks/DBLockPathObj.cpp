#include "vaultine/locks/DBLockPathObj.h"

#include "support/Debug.h"

namespace Velmar {

DBLockPathObj::DBLockPathObj(std::int32_t hostFileId, HBAbstractKey const& key,
                             std::int32_t clientFileId) noexcept
    : mHostFileId(hostFileId), mClientFileId(clientFileId) {
  mKey.Clear();
  if (hostFileId == 0) return;

  constexpr std::uint64_t kMultiplier = 0x9E3779B97F4A7C15;
  std::uint64_t hash = (static_cast<std::uint32_t>(hostFileId) + 1ull) * kMultiplier;
  mHash[mDepth++] = static_cast<std::uint32_t>(hash >> 32);
  unsigned char const* const bytes = key.GetKeyString();
  std::uint32_t const length = bytes[0];
  for (std::uint32_t at = 0; at < length;) {
    // A sub-key without bytes is followed by a marker.
    std::uint32_t const end = at + 1 + (bytes[at + 1] ? bytes[at + 1] : 1);
    if (end > length || end > kMaxKeyLength) break;
    std::uint64_t const number = NumberOf(bytes + at + 1, end - at);
    at = end;
    mEnd[mDepth] = static_cast<std::uint8_t>(end);
    mHash[mDepth++] = static_cast<std::uint32_t>((hash >> 32) + number);
    hash = (hash ^ number) * kMultiplier;
  }
  mHashBelow = static_cast<std::uint32_t>(hash >> 32);
  std::uint8_t const used = mEnd[mDepth - 1];
  std::memcpy(mKey.GetKeyString() + 1, bytes + 1, used);
  mKey.GetKeyString()[0] = used;
}

DebugStreamMsg& operator<<(DebugStreamMsg& stream, DBLockPathObj const& path) {
  stream << "<";
  path.GetHostFileId() == 0 ? stream << "<no fileuser>" : stream << path.GetHostFileId();
  return stream << "," << path.GetKey().KeyToText() << ">";
}

}  // namespace Velmar
