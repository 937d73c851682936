#pragma once

#include <memory>

#include "HBPosition.h"
#include "vaultine/locks/DBLock.h"

namespace Velmar {

// The state of a catalog or member that is open for change: its lock, and the place of its working copy in
// the file user's temporary file. Both go with it. One without a lock is for changes that only their user
// sees.
class DBBundleLock {
public:
  explicit DBBundleLock(HBFile* tempFile) : mPosition(tempFile) {}
  ~DBBundleLock();
  DBBundleLock(DBBundleLock const&) = delete;
  DBBundleLock& operator=(DBBundleLock const&) = delete;

  // Waits for those alone who have it for a moment; see DBLockError::IsPassing. `modCount`, which may be null, gets the modification
  // count of what is locked.
  static DBError Create(std::unique_ptr<DBBundleLock>& outBundle, DBFileUser const& fileUser,
                        HBAbstractKey const& key, DBLockType type, HBAbstractKey* modCount);
  // Waits as long as others have it, unless the calling thread's task is stopped.
  static DBError Await(std::unique_ptr<DBBundleLock>& outBundle, DBFileUser const& fileUser,
                       HBAbstractKey const& key, DBLockType type);

  // To exclusive, before the changes are written to the file. 809 when its disk has no room for them.
  DBError Upgrade(HBFile* file, std::uint32_t timeout);
  // Bytes of the pages that the changes take there, and of those whose place they take.
  std::uint64_t GetRoom(HBFile& file) const;
  void Downgrade();  // when they could not be: others may read again while they wait for the next attempt
  // To be asked once the change has begun: until then another session may still bring the next host.
  bool IsLost(DBFileUser const& fileUser) const;
  // Tells the others the code, but not `user`, if given.
  DBError Unlock(std::uint32_t code, DBLockUser const* user);

  DBLock* GetLock() const noexcept { return mLock.get(); }
  HBTempPosition& GetPosition() noexcept { return mPosition; }

private:
  static DBError Try(std::unique_ptr<DBBundleLock>& outBundle, DBFileUser const& fileUser,
                     HBAbstractKey const& key, DBLockType type, HBAbstractKey* modCount);

  std::unique_ptr<DBLock> mLock;
  HBTempPosition mPosition;
};

}  // namespace Velmar
