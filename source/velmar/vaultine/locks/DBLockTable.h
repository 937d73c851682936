#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "DBError.h"
#include "support/Clock.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockBlock.h"
#include "vaultine/locks/DBLocksPerUser.h"

namespace Velmar {

class DBLockContinuation;
struct DBNotifyPkg;

// What one request wants. The request's owner keeps what it refers to.
struct DBLockRequest {
  DBLockType type;
  DBLockType previousType;  // before an upgrade
  DBLockUser const& user;
  DBLockPathPtr const& path;
  DBLockArgs const* args;
  std::uint32_t timeout;
  // For requests that must not keep their thread waiting: goes on in the background, when it has to wait for
  // the file itself. On deeper levels such a request is refused.
  std::unique_ptr<DBLockContinuation>* continuation;
  MicroTick start = {};  // of its first wait: those who never wait need not know the time
  bool hasWaited = false;
};

// The codes of the lock manager's errors.

// All locks of the files of this process. A lock stands on its own level of its path, in the bucket of that
// place, and has an intent on each level above.
//
// The intents on the upper levels (file, table, and the list of a table's records) are common to all locks of
// a table, and all threads would meet there. They are therefore kept with their users, as long as nobody
// holds or awaits a lock on such a level itself; who wants one counts the users' intents. So locking a record
// touches nothing that other threads write but the record's own bucket.
//
// Nothing is lost between the two sides: a lock on an upper level first marks its bucket as busy and then
// looks through the users, one gate after the other; an intent is taken under its user's gate after a look at
// the mark. Who asks for such an intent itself, as whoever adds records does, gets it in the same way.
//
// A bucket with many locks hands them on to buckets of its own: the table grows with its locks, one place
// after the other, while all the rest goes on.
class DBLockTable {
public:
  DBLockTable();
  ~DBLockTable();

  DBError Lock(DBLockRequest& request);
  // Goes on with a request that waited for its file in the background.
  DBError Continue(DBLockRequest& request, DBInternalLock* lock, DBLockBlock::Result result);
  // One reference of the user's lock; its type may be kDBLockAny.
  DBError Unlock(DBLockUser const& user, DBLockPathObj const& path, DBLockType type);
  // Whatever the user holds or waits for, in one file or, with 0, in all; with anyTransaction all that the
  // user's session does. Those who wait are woken and answer that they were cancelled.
  void KillAllLocks(DBLockUser const& user, std::int32_t fileId, bool anyTransaction);
  void KillAllLocks();
  // The same of waits for the file of the path alone, as those in the background are.
  void EndWaitForFile(DBLockUser const& user, DBLockPathObj const& path);
  // Until the last one who waited has done with the table. From now on nobody may ask for more.
  void EndAllWaits();
  void CancelLostUsers();  // the waits of guests whose connection is gone

  DBLockType FindLock(DBLockUser const& user, DBLockPathObj const& path, DBLockType type);
  // The same for any transaction of the user's session, which `user` has then.
  DBLockType FindLockOfSession(DBLockUser& user, DBLockPathObj const& path);
  DBLockType HasLock(DBLockPathObj const& path);  // all that is held at the path, as one type

  // Tells the notify locks on the path and on all levels above, but not the one of `from`.
  void Notify(DBLockPathObj const& path, std::uint32_t code, DBNotifyPkg const& package,
              DBMesgAddr const& from);
  // Tells the users whose locks keep the given one from being granted.
  void NotifyOfConflict(DBLockUser const& user, DBLockPathObj const& path, DBLockType type,
                        std::uint32_t code, DBNotifyPkg const& package);
  void Dump();

private:
  static constexpr int kUpperLevels = 3;

  struct Bucket {
    DBLockGate gate;
    std::atomic<std::uint32_t> busy{0};      // locks held, awaited or being decided here; not notify locks
    std::atomic<Bucket*> children{nullptr};  // which have its locks since there were too many
    DBInternalLock* granted = nullptr;
    DBInternalLock* waiting = nullptr;  // the first to come, first
    DBInternalLock* notify = nullptr;
  };

  // What is held at a place, as one requester sees it.
  struct Holders {
    DBLockTypeSet others;
    DBLockTypeSet session;  // of the others: of other transactions of the requester's session
    DBLockTypeSet own;
  };

  Bucket& UpperBucketOf(DBLockPathObj const& path, int level) noexcept {
    return mUpperBuckets[path.Hash(level) % kUpperBuckets];
  }
  // The bucket of a place, with its gate.
  class BucketHold {
  public:
    BucketHold(DBLockTable& table, DBLockPathObj const& path, int level) noexcept;
    ~BucketHold() { Release(); }
    BucketHold(BucketHold const&) = delete;
    BucketHold& operator=(BucketHold const&) = delete;
    void Release() noexcept {
      if (std::exchange(mHeld, false)) mBucket->gate.Release();
    }
    Bucket& operator*() const noexcept { return *mBucket; }
    Bucket* operator->() const noexcept { return mBucket; }

  private:
    Bucket* mBucket;
    bool mHeld = true;
  };
  static void Split(Bucket& bucket, int depth);
  static void DeleteChildren(Bucket& bucket) noexcept;
  bool IsQuiet(DBLockPathObj const& path, int level) noexcept;
  static void Mark(Bucket& bucket, int level) noexcept;
  static void Unmark(Bucket& bucket, int level) noexcept;

  DBError LockFromTop(DBLockRequest& request);
  DBError LockFrom(DBLockRequest& request, int level, DBInternalLock* lock);
  // Leaves `lock` null when it stays in the table or with a continuation.
  DBError LockLevel(DBLockRequest& request, int level, DBInternalLock*& lock);
  DBError EndWait(DBLockRequest& request, DBInternalLock*& lock, DBLockBlock::Result result);
  void TakeIntent(DBInternalLock& lock);
  bool ReleaseOwnIntent(DBLockUser const& user, DBLockPathObj const& path, DBLockType type);
  void WakeWaiters(DBLockPathObj const& path, int level);
  // The intents on the upper levels stay with their users.
  static bool StaysWithUser(DBInternalLock const& lock) noexcept {
    return lock.level <= kUpperLevels && (lock.IsIntent() || IsIntentType(lock.type));
  }
  static constexpr bool IsIntentType(DBLockType type) noexcept {
    return type < kDBLockTypes && type != kDBLockIN && DBLockIntentOf(type) == type;
  }
  static bool ShareHeldLock(Bucket& bucket, DBInternalLock const& lock) noexcept;

  template <class Visitor>
  void ForEachHolder(Bucket& bucket, DBLockPathObj const& path, int level, Visitor&& visit);
  Holders GetHolders(Bucket& bucket, DBLockPathObj const& path, int level, DBLocksPerUser const* own);
  struct Conflicts {
    std::vector<DBLockUser> users;
    bool arePassing = true;
  };
  Conflicts GetConflicts(Bucket& bucket, DBInternalLock const& lock);
  static DBError MakeConflict(DBLockRequest const& request, Conflicts const& conflicts);
  bool CanGrant(Bucket& bucket, DBInternalLock const& lock, Holders const& holders);
  static bool IsRefusedAtOnce(DBInternalLock const& lock, Holders const& holders) noexcept;
  static void AddToWaitList(Bucket& bucket, DBInternalLock& lock) noexcept;
  void TryWaitingLocks(Bucket& bucket, DBLockPathObj const& path, int level);

  DBInternalLock* NewLock(DBLockRequest const& request);
  void FreeLock(DBInternalLock* lock);
  // `released` gets the lock when this was its last reference.
  bool UnlockLevel(DBLockUser const& user, DBLockPathObj const& path, int level, DBLockType& type,
                   DBInternalLock*& released);
  void ReleaseAbove(DBLockUser const& user, DBLockPathObj const& path, int level, DBLockType intent,
                    std::uint32_t count, DBInternalLock* lock);
  template <class Filter>
  void KillLocks(bool waitsOnly, std::int32_t fileId, Filter&& isMeant);
  void KillLocksAt(DBLockUser const& user, DBLockPathObj const& path, int level, bool waitsOnly);

  static constexpr std::uint32_t kUpperBuckets = 4096;
  static constexpr std::uint32_t kBucketBits = 14;
  static constexpr std::uint32_t kBuckets = 1 << kBucketBits;
  static constexpr std::uint32_t kChildBits = 3;
  static constexpr std::uint32_t kChildren = 1 << kChildBits;
  static constexpr std::uint32_t kMostLocks = 8;  // in one bucket, while it can still be split
  std::unique_ptr<Bucket[]> const mUpperBuckets;
  std::unique_ptr<Bucket[]> const mBuckets;
  DBLocksPerUserTable mUsers;
  std::atomic<std::uint32_t> mWaitingThreads{0};
  std::atomic<bool> mEndsWaits{false};
};

template <class Visitor>
void DBLockTable::ForEachHolder(Bucket& bucket, DBLockPathObj const& path, int level, Visitor&& visit) {
  for (DBInternalLock* held = bucket.granted; held; held = held->next) {
    if (held->IsAt(path, level)) visit(*held->user, held->type);
  }
  if (level <= kUpperLevels) mUsers.ForEachIntent(path, level, visit);
}

}  // namespace Velmar
