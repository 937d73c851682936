#pragma once

#include <algorithm>
#include <string>

#include "HBStreams.h"
#include "vaultine/btree/FileLock.h"

namespace Velmar {

// A long value lies in pieces, which another session may replace while they are read: who reads one, or
// several values that belong together, holds the file for the time.
inline bool ReadWhole(HBPosition const& position, HBAbstractKey const& key, std::string& bytes) {
  FileLock const lock(position.GetFilePtr());
  HBCharIStream stream(position, key);
  bytes.clear();
  if (stream.GetNodeState() == HBPosition::kNoNode) return false;
  // A damaged one may claim any length.
  constexpr std::size_t kPiece = 1 << 16;
  std::size_t const size = static_cast<std::size_t>(stream.SizeOf());
  bool isWhole = true;
  while (isWhole && bytes.size() < size) {
    std::size_t const from = bytes.size();
    bytes.resize(std::min(size, from + kPiece));
    isWhole = static_cast<SwapIStream&>(stream).GetBytes(bytes.data() + from, bytes.size() - from);
  }
  return isWhole;
}

}  // namespace Velmar
