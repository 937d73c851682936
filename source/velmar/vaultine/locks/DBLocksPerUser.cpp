/*
 * Keeps the books for each user: his counted intents, his list of locks, and the share that owns
 * both. Entries and locks that fall idle go to spare lists, from which FindOrAdd and NewLock draw
 * before they allocate. Nothing here takes the share's gate, so the caller must hold it.
 */
#include "vaultine/locks/DBLocksPerUser.h"

#include <algorithm>
#include <cassert>

#include "vaultine/locks/DBGuestLockCount.h"
#include "vaultine/locks/DBRecordLockCount.h"

namespace Velmar {

void DBLocksPerUser::AddIntent(DBLockPathPtr const& path, int level, DBLockType type, bool isOwn) {
  for (Intent& intent : intents) {
    if (intent.level == level && intent.type == type && intent.isOwn == isOwn &&
        intent.path->IsSameTo(level, *path)) {
      // Equal intents share an entry: a second lock below the same place raises the count to 2.
      // The guest's count follows entries, not this number.
      ++intent.count;
      return;
    }
  }
  intents.push_back({path, 1, static_cast<std::uint8_t>(level), type, isOwn});
  DBGuestLockCount::Add(user, DBGuestLockCount::kTables);
}

void DBLocksPerUser::Release(Intent& intent, std::uint32_t count) {
  assert(intent.count >= count);
  intent.count -= count;
  if (intent.count != 0) return;
  // The last entry fills the gap, so the order changes, and pointers or references to either entry
  // must not be used afterwards. The test avoids moving an entry onto itself.
  if (&intent != &intents.back()) intent = std::move(intents.back());
  intents.pop_back();
  DBGuestLockCount::Remove(user, DBGuestLockCount::kTables);
}

void DBLocksPerUser::RemoveIntent(DBLockPathObj const& path, int level, DBLockType type,
                                  std::uint32_t count) {
  for (Intent& intent : intents) {
    // The user's own intents are passed over; they are found with FindOwnIntent and given back
    // through Release.
    if (intent.level != level || intent.type != type || intent.isOwn || !intent.path->IsSameTo(level, path))
      continue;
    Release(intent, count);
    return;
  }
  assert(!"an intent is given back that was never taken");
}

DBLocksPerUser::Intent* DBLocksPerUser::FindOwnIntent(DBLockPathObj const& path, int level,
                                                      DBLockType type) noexcept {
  for (Intent& intent : intents) {
    if (intent.isOwn && intent.level == level && (type == kDBLockAny || intent.type == type) &&
        intent.path->IsSameTo(level, path))
      return &intent;
  }
  return nullptr;
}

DBLocksPerUser* DBLocksPerUserTable::Share::Find(DBLockUser const& user) noexcept {
  for (auto const& candidate : users) {
    if (candidate->user == user) return candidate.get();
  }
  return nullptr;
}

DBLocksPerUser& DBLocksPerUserTable::Share::FindOrAdd(DBLockUser const& user) {
  if (DBLocksPerUser* const found = Find(user)) return *found;
  if (mSpareUsers.empty()) {
    // Each entry is allocated by itself because locks point to it: its address must hold while the
    // vector grows.
    users.push_back(std::make_unique<DBLocksPerUser>());
  } else {
    users.push_back(std::move(mSpareUsers.back()));
    mSpareUsers.pop_back();
  }
  users.back()->user = user;
  DBGuestLockCount::Add(user, DBGuestLockCount::kTables);
  return *users.back();
}

void DBLocksPerUserTable::Share::RemoveIfIdle(DBLocksPerUser& user) {
  if (user.locks || !user.intents.empty()) return;
  // Must come before Clear, which takes the connection out of the user that is counted here.
  DBGuestLockCount::Remove(user.user, DBGuestLockCount::kTables);
  user.user.Clear();
  auto const at =
      std::find_if(users.begin(), users.end(), [&](auto const& entry) { return entry.get() == &user; });
  std::unique_ptr<DBLocksPerUser> entry = std::move(*at);
  if (at != users.end() - 1) *at = std::move(users.back());
  users.pop_back();
  // With 128 spares already there, the entry is destroyed on return. Either way the caller's
  // reference is no longer his to use.
  if (mSpareUsers.size() < kMaxSpares) mSpareUsers.push_back(std::move(entry));
}

DBInternalLock* DBLocksPerUserTable::Share::NewLock(DBLocksPerUser& user, DBLockPathPtr const& path) {
  DBInternalLock* lock = mSpareLocks;
  if (lock) {
    mSpareLocks = lock->next;
    --mSpareLockCount;
    lock->next = nullptr;
  } else {
    lock = new DBInternalLock;
  }
  lock->path = path;
  // Counts only for paths deeper than the table level, 3. FreeLock takes it back from the same
  // path, so a lock's path must not change in between.
  DBRecordLockCount::Add(*path);
  DBGuestLockCount::Add(user.user, DBGuestLockCount::kLocks);
  lock->user = &user;
  lock->refCount = 1;
  lock->status = kDBLockInvalid;
  lock->previousOfUser = nullptr;
  lock->nextOfUser = user.locks;
  if (user.locks) user.locks->previousOfUser = lock;
  user.locks = lock;
  return lock;
}

void DBLocksPerUserTable::Share::FreeLock(DBInternalLock* lock) noexcept {
  DBRecordLockCount::Remove(*lock->path);
  DBGuestLockCount::Remove(lock->user->user, DBGuestLockCount::kLocks);
  (lock->previousOfUser ? lock->previousOfUser->nextOfUser : lock->user->locks) = lock->nextOfUser;
  if (lock->nextOfUser) lock->nextOfUser->previousOfUser = lock->previousOfUser;
  if (mSpareLockCount == kMaxSpares) {
    delete lock;
    return;
  }
  // A spare must not keep its path alive. Its next link now chains the spares, so the lock has to
  // be out of its bucket's list before it comes here.
  lock->path = nullptr;
  lock->notifyAddr = {};
  lock->next = mSpareLocks;
  mSpareLocks = lock;
  ++mSpareLockCount;
}

DBLocksPerUserTable::Share::~Share() {
  while (DBInternalLock* const lock = mSpareLocks) {
    mSpareLocks = lock->next;
    delete lock;
  }
}

}  // namespace Velmar
