#pragma once

#include "DBKeys.h"

namespace Velmar {

// A commit to several files of one host goes there as one. What DBHost::Commit gets for the first of them has what the others get below this
// node, each under the number that the file has there.
inline HBKey<15> GetPathOfParts() {
  HBKey<15> path;
  path.Concat(KFileReferences, KEnd);
  return path;
}
inline HBKey<15> GetPathOfPart(std::int32_t file) {
  HBKey<15> path = GetPathOfParts();
  path.Append(HBSerialKey<5>(static_cast<std::uint64_t>(file)));
  return path;
}

}  // namespace Velmar
