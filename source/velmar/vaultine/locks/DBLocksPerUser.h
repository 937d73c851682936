#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "support/ForkLock.h"
#include "support/Locks.h"
#include "vaultine/locks/DBInternalLock.h"
#include "vaultine/locks/DBLockUser.h"

namespace Velmar {

// A mutex of four bytes, so that every bucket of the table can have its own. Nobody stays in for long.
class DBLockGate {
public:
  void Grab() noexcept { mWord.lock(); }
  bool TryGrab() noexcept { return mWord.try_lock(); }
  void Release() noexcept { mWord.unlock(); }

private:
  MutexWord mWord;
};

// All that one transaction of a session holds or waits for.
struct DBLocksPerUser {
  // Stands for an intent of the type on each level of the path down to this one, for as many locks below. The
  // user's own has none below: he has asked for the intent itself.
  struct Intent {
    DBLockPathPtr path;
    std::uint32_t count;
    std::uint8_t level;
    DBLockType type;
    bool isOwn;
  };

  void AddIntent(DBLockPathPtr const& path, int level, DBLockType type, bool isOwn);
  void RemoveIntent(DBLockPathObj const& path, int level, DBLockType type, std::uint32_t count);
  Intent* FindOwnIntent(DBLockPathObj const& path, int level, DBLockType type) noexcept;
  void Release(Intent& intent, std::uint32_t count);

  DBLockUser user;
  std::vector<Intent> intents;
  DBInternalLock* locks = nullptr;
};

// The users with their locks, in shares: two threads that work for different users seldom meet. Whoever needs
// both takes a bucket's gate before a share's, and never two shares at once.
class DBLocksPerUserTable {
public:
  class Share {
  public:
    DBLocksPerUser& FindOrAdd(DBLockUser const& user);
    DBLocksPerUser* Find(DBLockUser const& user) noexcept;
    // A lock that is in no bucket yet.
    DBInternalLock* NewLock(DBLocksPerUser& user, DBLockPathPtr const& path);
    void FreeLock(DBInternalLock* lock) noexcept;
    void RemoveIfIdle(DBLocksPerUser& user);
    ~Share();

    DBLockGate gate;
    ForkLock const atFork{gate};
    std::vector<std::unique_ptr<DBLocksPerUser>> users;

  private:
    static constexpr std::uint32_t kMaxSpares = 128;
    std::vector<std::unique_ptr<DBLocksPerUser>> mSpareUsers;
    DBInternalLock* mSpareLocks = nullptr;
    std::uint32_t mSpareLockCount = 0;
  };

  // Sessions and transactions are numbered in turn: eight of each in any combination get shares of their own.
  Share& ShareOf(DBLockUser const& user) noexcept {
    std::uint64_t const connection = reinterpret_cast<std::uintptr_t>(user.GetConnection()) >> 6;
    return mShares[(user.GetSessionId() + 8 * user.GetTransactionId() + connection) % kShares].share;
  }

  // Calls `visit(user)` for every user, one share after the other.
  template <class Visitor>
  void ForEachUser(Visitor&& visit) {
    for (Padded& padded : mShares) {
      LockMutex hold(padded.share.gate);
      for (auto const& user : padded.share.users) visit(*user);
    }
  }
  // Calls `visit(user, type)` for every intent that stands on a level of a path.
  template <class Visitor>
  void ForEachIntent(DBLockPathObj const& path, int level, Visitor&& visit) {
    ForEachUser([&](DBLocksPerUser& user) {
      for (DBLocksPerUser::Intent const& intent : user.intents) {
        if (intent.level >= level && intent.path->IsSameTo(level, path)) visit(user, intent.type);
      }
    });
  }

private:
  static constexpr int kShares = 64;
  struct alignas(128) Padded {
    Share share;
  };
  Padded mShares[kShares];
};

}  // namespace Velmar
