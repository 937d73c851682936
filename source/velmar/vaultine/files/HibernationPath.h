#pragma once

#include "DBKeys.h"

namespace Velmar {

// Where a file's temporary file has what a saved session leaves, by its kind.
inline HBKey<40> HibernationPath(HBAbstractKey const& kind, HBAbstractKey const& key) {
  HBKey<40> path;
  path.Concat(KHibernation, kind, key);
  return path;
}

}  // namespace Velmar
