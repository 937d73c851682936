#pragma once

#include <map>
#include <memory>
#include <mutex>

#include "HBKey.h"
#include "support/Locks.h"

namespace Velmar {

// Which nodes of a file user's files somebody works with: they outlive every clean-up, with all that lies
// above them. A node can lend a mutex to those who share it.
class DBSafeDeleteMgr {
public:
  MutexBase* Add(HBAbstractKey const& key, bool wantsMutex);
  void Remove(HBAbstractKey const& key);
  bool Exist(HBAbstractKey const& key) const;

private:
  struct Entry {
    std::uint32_t holds = 0;  // of the node itself, and one for each entry right below
    std::unique_ptr<ReentrantMutex> mutex;
  };
  static bool CanBeHeld(HBAbstractKey const& key) noexcept { return key.Length() >= 2 && key[1] != 0; }

  mutable std::mutex mMutex;
  std::map<HBKey<255>, Entry> mEntries;
};

}  // namespace Velmar
