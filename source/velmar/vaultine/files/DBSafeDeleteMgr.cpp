#include "vaultine/files/DBSafeDeleteMgr.h"

namespace Velmar {

MutexBase* DBSafeDeleteMgr::Add(HBAbstractKey const& key, bool wantsMutex) {
  if (!CanBeHeld(key)) return nullptr;
  std::lock_guard const lock(mMutex);
  // An entry that exists has held its parents already.
  for (HBKey<255> path(key); !path.IsEmpty() && ++mEntries[path].holds == 1;) path.TruncateLast();
  if (!wantsMutex) return nullptr;
  std::unique_ptr<ReentrantMutex>& mutex = mEntries[key].mutex;
  if (!mutex) mutex = std::make_unique<ReentrantMutex>();
  return mutex.get();
}

void DBSafeDeleteMgr::Remove(HBAbstractKey const& key) {
  if (!CanBeHeld(key)) return;
  std::lock_guard const lock(mMutex);
  for (HBKey<255> path(key); !path.IsEmpty(); path.TruncateLast()) {
    auto const entry = mEntries.find(path);
    if (entry == mEntries.end() || --entry->second.holds > 0) return;
    mEntries.erase(entry);
  }
}

bool DBSafeDeleteMgr::Exist(HBAbstractKey const& key) const {
  std::lock_guard const lock(mMutex);
  return mEntries.contains(key);
}

}  // namespace Velmar
