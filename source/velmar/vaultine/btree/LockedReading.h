#pragma once

#include "HBPosition.h"
#include "HBSupplier.h"
#include "vaultine/btree/FileLock.h"

namespace Velmar {

// Reads what lies below a node in one piece, with the file locked by what `lock` answers. A hosted file may lack the node: then
// it comes before, since whoever brings it needs the file, too. Where there is none, `read` finds none.
template <class Lock, class Read>
auto ReadLocked(HBPosition const& position, HBAbstractKey const& key, Lock const& lock, Read const& read) {
  HBFile const* const file = position.GetFilePtr();
  HBSupplier* supplier = file && !key.IsEmpty() ? file->GetSupplier() : nullptr;
  for (;;) {
    std::uint64_t const before = supplier ? supplier->CountArrivals() : 0;
    {
      auto const held = lock();
      HBSupplier::OnlyLooking const looking;
      if (!supplier || HBPosition(position).NodeExists(key)) return read();
    }
    HBKey<255> path = position.GetAnchorPath();
    path.Append(key);
    if (!supplier->Supply(path, before)) supplier = nullptr;
  }
}
template <class Read>
auto ReadLocked(HBPosition const& position, HBAbstractKey const& key, Read const& read) {
  return ReadLocked(
      position, key, [&] { return FileLock(position.GetFilePtr()); }, read);
}

}  // namespace Velmar
