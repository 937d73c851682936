#pragma once

#include "DBKeys.h"

namespace Velmar {

// Where a file's temporary file has what a saved session leaves, by its kind.
inline HBKey<40> HibernationPath(HBAbstractKey const& kind, HBAbstractKey const& key) {
  HBKey<40> path;
  path.Concat(KHibernation, kind, key);
  return path;
}

// Of a found set: its new records that have got other numbers, until all transactions have theirs.
inline constexpr HBKey<2> KMovedRows(0x56);
// Of any set: the row on which its user stands is one of these, and has its new number already.
inline constexpr HBKey<2> KHasMoved(0x57);

}  // namespace Velmar
