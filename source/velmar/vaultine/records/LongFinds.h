#pragma once

#include "DBRelatedSet.h"

namespace Velmar {

// For who needs all that is related: his own cursor waits for long finds, too, though he has it from a window that doesn't.
inline void WaitForLongFinds(DBCursor& cursor) {
  cursor.SetAccessFlags(
      static_cast<std::uint16_t>(cursor.GetAccessFlags() & ~DBRelatedSet::kAcceptsDeferred));
}

}  // namespace Velmar
