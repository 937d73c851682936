#pragma once

#include "DBError.h"
#include "support/ErrorCodes.h"
#include "support/ThreadScope.h"

namespace Velmar {

// Whoever can do without an index reads the records then: it doesn't come to a guest, its field is edited, its file mustn't change, or the
// disk has no room for it.
inline bool IsIndexOutOfReach(DBError const& error) {
  return error == kErrorNotPossible || error == kErrorSchemaInUse || error == kErrorPermission ||
         error == kErrorDiskFull;
}

// For who walks through an index itself. Others read the records when it doesn't come to a guest, since commits make it outdated on its
// way. He has nothing else, and waits.
class NeedsIndex : public ThreadScope<NeedsIndex> {};

// For who reads the records also when others build indexes of the table for long. He would wait for all of theirs.
class DoesWithoutIndex : public ThreadScope<DoesWithoutIndex> {
public:
  static constexpr std::uint32_t kMostWait = 2;  // seconds
};

}  // namespace Velmar
