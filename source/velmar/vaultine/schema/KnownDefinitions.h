#pragma once

#include <map>
#include <mutex>

#include "DBCatalog.h"
#include "HBStreams.h"

namespace Velmar {

// The definition of a member, as its catalog remembers it while neither of them is edited, or else as `read(stream,
// definition)` finds it in the file. One that `read` refuses is left empty. Another thread that reads one just now may wait for the
// file, which this one may have: then nobody waits for the other.
template <class Definition, class Read>
Definition FindDefinition(DBCatalogMember const& member, std::mutex& mutex,
                          std::map<HBSerialKey<7>, Definition>& known, Read&& read) {
  std::unique_lock const lock(mutex, std::try_to_lock);
  bool const remembers = lock && !member.IsOpen() && !member.GetParentCatalog().IsOpen();
  if (remembers) {
    if (auto const found = known.find(member.GetKey()); found != known.end()) return found->second;
  }
  HBPosition position;
  if (!member.GetDataPos(position)) return Definition();
  HBCharIStream bytes(position, KType);
  Definition definition;
  if (!read(static_cast<SwapIStream&>(bytes), definition)) definition = Definition();
  if (remembers) known.emplace(member.GetKey(), definition);
  return definition;
}

}  // namespace Velmar
