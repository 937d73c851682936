#pragma once

#include <cstdint>
#include <map>
#include <mutex>

#include "DBCatalog.h"
#include "HBStreams.h"

namespace Velmar {

// The definition of a member, as its catalog remembers it while neither of them is edited, or else as `read(stream,
// definition)` finds it in the file. One that `read` refuses is left empty. Nobody reads under the mutex: whoever has the file may be
// about to take that. `changes` counts how often the catalog was told to forget, and what was read before the last time isn't kept.
template <class Definition, class Read>
Definition FindDefinition(DBCatalogMember const& member, std::mutex& mutex, std::uint32_t const& changes,
                          std::map<HBSerialKey<7>, Definition>& known, Read&& read) {
  bool const remembers = !member.IsOpen() && !member.GetParentCatalog().IsOpen();
  std::uint32_t asked = 0;
  if (remembers) {
    std::lock_guard const lock(mutex);
    if (auto const found = known.find(member.GetKey()); found != known.end()) return found->second;
    asked = changes;
  }
  HBPosition position;
  if (!member.GetDataPos(position)) return Definition();
  HBCharIStream bytes(position, KType);
  Definition definition;
  if (!read(static_cast<SwapIStream&>(bytes), definition)) definition = Definition();
  if (remembers) {
    std::lock_guard const lock(mutex);
    if (changes == asked) known.emplace(member.GetKey(), definition);
  }
  return definition;
}

}  // namespace Velmar
