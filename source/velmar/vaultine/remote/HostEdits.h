#pragma once

#include <cstdint>

#include "DBFile.h"
#include "RCTransaction.h"

namespace Velmar {

// How many edits the definitions of a host's file have seen, as some of his replies tell it. What he has edited is told along with
// one answer, and the thread that gets that takes a while to bring it. So whoever relies on definitions from here on compares the
// number with that of the copy. It lies below all else in the reply: who doesn't ask for it doesn't see it, and from hosts who
// don't tell it is 0.
// An edit counts as soon as somebody could get its locks, which may be before it is whole in the file.
inline std::uint32_t CountEdits(DBFile const& file) {
  return file.GetSettledSchemaVersion() & ~std::uint32_t{1};
}
inline void PushEdits(RCTransaction& reply, DBFile const* file) { reply.Push(file ? CountEdits(*file) : 0); }
inline std::uint32_t PopEdits(RCTransaction& reply) {
  return reply.ContentAvailable() >= sizeof(std::uint32_t) ? reply.Pop<std::uint32_t>() : 0;
}

}  // namespace Velmar
