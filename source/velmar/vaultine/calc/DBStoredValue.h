#pragma once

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
  bytes.resize(static_cast<std::size_t>(stream.SizeOf()));
  return static_cast<SwapIStream&>(stream).GetBytes(bytes.data(), bytes.size());
}

}  // namespace Velmar
