/*
 * Grants, queues and releases locks on paths, usually level by level from the file downwards.
 * Lock() goes through LockFromTop(), LockFrom() and LockLevel(); what can't be granted is refused
 * or put into its bucket's waiting list, and EndWait() settles it when its wait is over. Giving
 * something back leads to TryWaitingLocks(), which decides for those who wait and wakes them. A
 * bucket's lists change under its gate, the intents kept with users under the gate of the user's
 * share. A bucket's gate is taken first and a share's gate inside it; the other way round, two
 * threads could wait for each other.
 */
#include "vaultine/locks/DBLockTable.h"

#include <algorithm>
#include <chrono>
#include <new>
#include <thread>

#include "vaultine/locks/DBLockContinueThread.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

namespace {

void Push(DBInternalLock*& list, DBInternalLock& lock, DBLockStatus status) noexcept {
  lock.status = status;
  lock.next = list;
  list = &lock;
}

// Walks by the address of the link, so the first lock needs no case of its own. The lock must be
// in this very list, for the search doesn't look for the end.
void Unlink(DBInternalLock*& list, DBInternalLock& lock) noexcept {
  DBInternalLock** at = &list;
  while (*at != &lock) at = &(*at)->next;
  *at = lock.next;
  lock.next = nullptr;
}

// Definitions are read, and changed ones put into their place, within milliseconds. But the whole file is locked for as long as a copy
// of it takes, and whoever does something in the midst of his own change would wait for himself.
bool IsPassing(DBInternalLock const& wanted, DBLockUser const& holder, DBLockType type) {
  constexpr DBLockTypeSet kChanges{kDBLockIX, kDBLockRIX, kDBLockX};
  if (wanted.level == 1) return false;
  // R passes whoever holds it, a change only when another session holds it; any other type counts
  // as lasting.
  return type == kDBLockR || (kChanges.Has(type) && !holder.IsSameSession(wanted.user->user));
}

}  // namespace

DBLockTable::DBLockTable()
    : mUpperBuckets(std::make_unique<Bucket[]>(kUpperBuckets)),
      mBuckets(std::make_unique<Bucket[]>(kBuckets)) {}

DBLockTable::~DBLockTable() {
  // Only these buckets are ever split, so the upper ones have no children to delete.
  for (std::uint32_t i = 0; i < kBuckets; ++i) DeleteChildren(mBuckets[i]);
}

// --- Buckets -----------------------------------------------------------------------------------------------

// A bucket may be split while its gate is waited for.
DBLockTable::BucketHold::BucketHold(DBLockTable& table, DBLockPathObj const& path, int level) noexcept {
  if (level <= kUpperLevels) {
    mBucket = &table.UpperBucketOf(path, level);
    mBucket->gate.Grab();
    return;
  }
  // The low 14 bits choose the bucket, and each step down uses the next 3. Hash 0x1C005 gives
  // bucket 5, then child 7, then child 0. Split() has to cut the hash in the same way, or locks
  // would not be found again.
  std::uint32_t hash = path.Hash(level);
  mBucket = &table.mBuckets[hash % kBuckets];
  hash >>= kBucketBits;
  for (int depth = 0;; ++depth) {
    // Pairs with the release in Split(): whoever sees the children without having had the gate
    // also sees the lists that were moved into them.
    Bucket* children = mBucket->children.load(std::memory_order_acquire);
    if (!children) {
      mBucket->gate.Grab();
      children = mBucket->children.load(std::memory_order_relaxed);
      if (!children) {
        // (32 - 14) / 3 is 6: depths 0 to 5 use up bits 14 to 31. At depth 6 no hash is left, and
        // a bucket there takes any number of locks.
        if (depth < static_cast<int>((32 - kBucketBits) / kChildBits)) Split(*mBucket, depth);
        children = mBucket->children.load(std::memory_order_relaxed);
      }
      if (!children) return;
      mBucket->gate.Release();
    }
    mBucket = &children[hash % kChildren];
    hash >>= kChildBits;
  }
}

// Under its gate, and only when it has too many locks. They keep their order.
void DBLockTable::Split(Bucket& bucket, int depth) {
  std::uint32_t count = 0;
  // Stops at 9, so that a long list costs no more than a short one. Only granted locks count,
  // though all three lists move. Locks of one place have the same hash and stay together however
  // often they are split.
  for (DBInternalLock const* lock = bucket.granted; lock && count <= kMostLocks; lock = lock->next) ++count;
  if (count <= kMostLocks) return;
  Bucket* const children = new (std::nothrow) Bucket[kChildren];
  // Without memory the bucket goes on as it is, and the next one who comes to it tries again.
  if (!children) return;
  std::uint32_t const shift = kBucketBits + static_cast<std::uint32_t>(depth) * kChildBits;
  for (DBInternalLock* Bucket::*const list : {&Bucket::granted, &Bucket::waiting, &Bucket::notify}) {
    DBInternalLock** ends[kChildren];
    for (std::uint32_t i = 0; i < kChildren; ++i) ends[i] = &(children[i].*list);
    for (DBInternalLock* lock = std::exchange(bucket.*list, nullptr); lock;) {
      DBInternalLock* const next = std::exchange(lock->next, nullptr);
      // Each child's list grows at its end. CanGrant() takes the first waiting lock of a place as
      // the next in turn, so a changed order would let others overtake it.
      DBInternalLock**& end = ends[(lock->path->Hash(lock->level) >> shift) % kChildren];
      *end = lock;
      end = &lock->next;
      lock = next;
    }
  }
  // Comes last: from now on others pass through this bucket without its gate and must find the
  // children complete.
  bucket.children.store(children, std::memory_order_release);
}

void DBLockTable::DeleteChildren(Bucket& bucket) noexcept {
  Bucket* const children = bucket.children;
  if (!children) return;
  for (std::uint32_t i = 0; i < kChildren; ++i) DeleteChildren(children[i]);
  delete[] children;
}

// The callers have the gate of the user's share, which is why relaxed reads will do. Whoever marks
// a bucket looks through the shares afterwards: he either comes later and finds the intent, or
// came earlier, and then the gate makes his mark visible here. Level 0 is quiet.
bool DBLockTable::IsQuiet(DBLockPathObj const& path, int level) noexcept {
  for (; level > 0; --level) {
    if (UpperBucketOf(path, level).busy.load(std::memory_order_relaxed) != 0) return false;
  }
  return true;
}

// Every Mark() needs its one Unmark(). A mark left behind would keep the place from being quiet
// again, and all intents there would have to go through the bucket.
void DBLockTable::Mark(Bucket& bucket, int level) noexcept {
  if (level <= kUpperLevels) bucket.busy.fetch_add(1, std::memory_order_relaxed);
}

void DBLockTable::Unmark(Bucket& bucket, int level) noexcept {
  if (level <= kUpperLevels) bucket.busy.fetch_sub(1, std::memory_order_relaxed);
}

// --- Locking -----------------------------------------------------------------------------------------------

DBError DBLockTable::Lock(DBLockRequest& request) {
  struct Leave {
    // Runs after the Unlock() below, too, so EndAllWaits() doesn't see the count fall while this
    // thread still uses the table.
    ~Leave() {
      if (request.hasWaited) table.mWaitingThreads.fetch_sub(1);
    }
    DBLockTable& table;
    DBLockRequest& request;
  } const leave{*this, request};
  DBError const error = LockFromTop(request);
  if (error.IsError() || !request.hasWaited || !mEndsWaits) return error;
  // Granted because the engine's end took it from somebody else.
  static_cast<void>(Unlock(request.user, *request.path, request.type));
  return kErrorLockCancelled;
}

DBError DBLockTable::LockFromTop(DBLockRequest& request) {
  DBLockPathObj const& path = *request.path;
  bool const isOwnIntent =
      IsIntentType(request.type) && request.previousType == kDBLockNone && path.Depth() <= kUpperLevels;
  // The deepest level whose intent can stay with the user. A lock at depth 5 gives 3 and goes on
  // in the buckets at 4; an X at depth 2 gives 1 and goes on at 2; a lock on the file gives 0. An
  // intent asked for itself at depth 2 gives 2, and is then complete.
  int const upper = isOwnIntent ? path.Depth() : std::min(path.Depth() - 1, kUpperLevels);
  DBLockType const intent = DBLockIntentOf(request.type);
  int level = 1;
  DBInternalLock* lock;
  {
    DBLocksPerUserTable::Share& share = mUsers.ShareOf(request.user);
    LockMutex hold(share.gate);
    DBLocksPerUser& user = share.FindOrAdd(request.user);
    // Looked at under the share's gate, in which the intent is also added. Between a look and a
    // later entry somebody could mark the bucket, count the intents and miss this one.
    bool const isQuiet = intent != kDBLockIN && IsQuiet(path, upper);
    if (isQuiet && upper > 0) user.AddIntent(request.path, upper, intent, isOwnIntent);
    if (isQuiet && isOwnIntent) return {};
    lock = share.NewLock(user, request.path);
    if (intent == kDBLockIN) {
      level = path.Depth();  // it would stand beside everything
    } else if (isQuiet) {
      level = upper + 1;
    }
  }
  return LockFrom(request, level, lock);
}

// A lock object that LockLevel() leaves behind, because an intent went to the user or a held lock
// was shared, serves for the next level. A null one stayed in the table, and a new one is made.
DBError DBLockTable::LockFrom(DBLockRequest& request, int level, DBInternalLock* lock) {
  for (; level <= request.path->Depth(); ++level) {
    if (!lock) lock = NewLock(request);
    DBError const error = LockLevel(request, level, lock);
    // The lock and the request's further course belong to the continuation now, so nothing may be
    // given back here.
    if (error == kErrorLockContinues) return error;
    if (error.IsError()) {
      // The failed level has nothing of this request any more; the intents of the levels above it
      // are given back together with the lock object.
      ReleaseAbove(request.user, *request.path, level - 1, DBLockIntentOf(request.type), 1, lock);
      return error;
    }
  }
  if (lock) FreeLock(lock);
  return {};
}

DBError DBLockTable::LockLevel(DBLockRequest& request, int level, DBInternalLock*& lock) {
  DBLockPathObj const& path = *request.path;
  bool const isTarget = level == path.Depth();
  lock->level = static_cast<std::uint8_t>(level);
  lock->type = isTarget ? request.type : DBLockIntentOf(request.type);
  lock->upgradeFrom = isTarget ? request.previousType : DBLockIntentOf(request.previousType);

  bool const staysHere = !StaysWithUser(*lock);
  BucketHold hold(*this, path, level);
  Bucket& bucket = *hold;
  // Notify locks conflict with nobody: they are neither checked nor counted as busy.
  if (DBLockIsNotify(lock->type)) {
    lock->notifyMask = request.args ? request.args->GetNotifyMask() : DBLockArgs::kAllCodes;
    if (request.args) lock->notifyAddr = request.args->GetNotifyAddr();
    Push(bucket.notify, *lock, kDBLockIsNotify);
    lock = nullptr;
    return {};
  }
  // Another reference to a lock that is already granted and marked needs no decision.
  if (staysHere && ShareHeldLock(bucket, *lock)) return {};

  // Must come before the users' intents are counted. From here on new intents on this place no
  // longer pass by the bucket, so none can slip in unseen.
  Mark(bucket, level);
  Holders const holders = GetHolders(bucket, path, level, lock->user);
  // An intent that the user already has here is granted without regard to those who wait, as it
  // adds nothing that could keep them off.
  if ((!isTarget && holders.own.Has(lock->type)) || CanGrant(bucket, *lock, holders)) {
    if (staysHere) {
      Push(bucket.granted, *lock, kDBLockGranted);
      lock = nullptr;
    } else {
      // The bucket was marked only for the decision. With the intent kept by its user, the place
      // can become quiet again.
      TakeIntent(*lock);
      Unmark(bucket, level);
    }
    return {};
  }

  // A thread that serves guests must not sleep: only the file itself is waited for in the background.
  bool const mayWait = request.timeout != 0 && (!request.continuation || level == 1);
  if (!mayWait || IsRefusedAtOnce(*lock, holders)) {
    Conflicts const conflicts = GetConflicts(bucket, *lock);
    Unmark(bucket, level);
    // The error is built without the gate, as that includes asking after remote users.
    hold.Release();
    return MakeConflict(request, conflicts);
  }
  AddToWaitList(bucket, *lock);
  if (request.continuation) {
    // All this happens under the gate: TryWaitingLocks() wakes through `block` without checking
    // it, so no lock may be seen in the waiting list before it has one. After the move the
    // continuation may no longer be touched.
    DBLockContinuation& continuation = **request.continuation;
    continuation.SetLock(*lock);
    lock->block = &continuation.GetBlock();
    lock = nullptr;
    continuation.GetThread().AddContinuation(std::move(*request.continuation));
    return kErrorLockContinues;
  }
  DBLockBlock block;
  lock->block = &block;
  // Counted once per request, however many levels it waits on, and before the gate is released, so
  // that nobody can end a wait that isn't counted yet.
  if (!std::exchange(request.hasWaited, true)) mWaitingThreads.fetch_add(1);
  hold.Release();
  // Set at the first wait only: the timeout covers the waits on all levels together.
  if (request.start.GetValue() == 0) request.start = MicroTick::CurrentTick();
  return EndWait(request, lock, block.Block(request.start, request.timeout));
}

// In the background only level 1 is waited for. So on failure there are no intents above to give
// back, and on success the request goes on at level 2.
DBError DBLockTable::Continue(DBLockRequest& request, DBInternalLock* lock, DBLockBlock::Result result) {
  DBError const error = EndWait(request, lock, result);
  if (!error.IsError()) return LockFrom(request, 2, lock);
  FreeLock(lock);
  return error;
}

// The outcome is what stands in the lock, not what woke the thread: it may have been granted at the last
// moment.
DBError DBLockTable::EndWait(DBLockRequest& request, DBInternalLock*& lock, DBLockBlock::Result result) {
  int const level = lock->level;
  // Looked up anew, since the bucket may have been split during the wait.
  BucketHold hold(*this, *request.path, level);
  Bucket& bucket = *hold;
  lock->block = nullptr;
  if (lock->status == kDBLockGranted) {
    // TryWaitingLocks() puts every granted lock into the bucket, even an intent that belongs with
    // its user. It moves there now, under the same gate, so that it is counted all the time.
    if (StaysWithUser(*lock)) {
      TakeIntent(*lock);
      Unlink(bucket.granted, *lock);
      Unmark(bucket, level);
    } else {
      lock = nullptr;
    }
    return {};
  }
  // KillLocksAt() has already taken it out of its list and removed its mark.
  if (lock->status == kDBLockCanceled) return kErrorLockCancelled;

  // Comes before the lock leaves the waiting list. If it is the first there, the search stops at
  // it; once it is gone, somebody behind it would be named as the one who keeps it off.
  Conflicts const conflicts = GetConflicts(bucket, *lock);
  if (lock->status == kDBLockWaiting) {
    Unlink(bucket.waiting, *lock);
    lock->status = result == DBLockBlock::kCancelled ? kDBLockCanceled : kDBLockTimeout;
    Unmark(bucket, level);
    TryWaitingLocks(bucket, *request.path, level);  // others may have waited for this request's turn alone
    if (result == DBLockBlock::kCancelled) return kErrorCancelled;
  }
  hold.Release();
  return MakeConflict(request, conflicts);
}

// One entry at the deepest upper level reached stands for the levels above it as well, so it moves
// down with the request: level 1 adds 1, level 2 adds 2 and removes 1, level 3 adds 3 and removes
// 2. ReleaseAbove() therefore removes just one entry per reference.
void DBLockTable::TakeIntent(DBInternalLock& lock) {
  LockMutex hold(mUsers.ShareOf(lock.user->user).gate);
  lock.user->AddIntent(lock.path, lock.level, lock.type, !lock.IsIntent());
  if (lock.level > 1) lock.user->RemoveIntent(*lock.path, lock.level - 1, lock.type, 1);
}

bool DBLockTable::ShareHeldLock(Bucket& bucket, DBInternalLock const& lock) noexcept {
  for (DBInternalLock* held = bucket.granted; held; held = held->next) {
    // With a block, the lock is granted but its thread hasn't taken it over yet and it may still
    // be cancelled, so nobody else may share it.
    if (held->user == lock.user && held->type == lock.type && !held->block &&
        held->IsAt(*lock.path, lock.level) && held->IsIntent() == lock.IsIntent()) {
      ++held->refCount;
      return true;
    }
  }
  return false;
}

// --- Who may have it ---------------------------------------------------------------------------------------

DBLockTable::Holders DBLockTable::GetHolders(Bucket& bucket, DBLockPathObj const& path, int level,
                                             DBLocksPerUser const* own) {
  Holders holders;
  ForEachHolder(bucket, path, level, [&](DBLocksPerUser const& user, DBLockType type) {
    if (&user == own) {
      holders.own.Add(type);
      return;
    }
    holders.others.Add(type);
    if (own && user.user.IsSameSession(own->user)) holders.session.Add(type);
  });
  return holders;
}

DBLockTable::Conflicts DBLockTable::GetConflicts(Bucket& bucket, DBInternalLock const& lock) {
  Conflicts conflicts;
  auto const add = [&](DBLockUser const& user, DBLockType type) {
    // Judged for each lock, even when the user is already in the list: a single lasting one is
    // enough to make the whole conflict lasting.
    conflicts.arePassing = conflicts.arePassing && IsPassing(lock, user, type);
    if (std::find(conflicts.users.begin(), conflicts.users.end(), user) == conflicts.users.end())
      conflicts.users.push_back(user);
  };
  ForEachHolder(bucket, *lock.path, lock.level, [&](DBLocksPerUser const& user, DBLockType type) {
    if (&user != lock.user && DBLockConflicts(lock.type, type)) add(user.user, type);
  });
  if (!conflicts.users.empty()) return conflicts;
  // Then it stands back for somebody who waits.
  for (DBInternalLock const* first = bucket.waiting; first; first = first->next) {
    // A bucket also has locks of other places. Only the first one waiting at this place matters,
    // as in CanGrant().
    if (!first->IsAt(*lock.path, lock.level)) continue;
    if (first->user != lock.user && DBLockConflicts(first->type, lock.type))
      add(first->user->user, first->type);
    break;
  }
  return conflicts;
}

DBError DBLockTable::MakeConflict(DBLockRequest const& request, Conflicts const& conflicts) {
  DBLockError error(kErrorLockConflict, request.type, request.user, request.path);
  RCConnection const* const guest = request.user.GetConnection();
  error.SetWithinGuest(guest &&
                       std::all_of(conflicts.users.begin(), conflicts.users.end(),
                                   [&](DBLockUser const& user) { return user.GetConnection() == guest; }));
  error.SetPassing(conflicts.arePassing);
  for (DBLockUser const& user : conflicts.users) {
    error.AppendUser(user);
    if (user.IsSameSession(request.user)) error.SetSelfConflict(true);
    if (user.GetConnection()) DBLockRemote::Get().AskAfter(user);
  }
  return error;
}

// A request stands back for the first one that waits, unless that one waits for the same session anyway: a transaction
// or an edit of the schema has several users of its own, and whoever waits for one of them must not hold up the others.
// Nor does anybody stand back whose thread waits for another lock already, and asks its application meanwhile: the first one may be that.
// Nor do guests stand back for whoever copies or builds an index and is kept off by somebody here anyway: he may be committing to a file of
// theirs, too, where he stands back for others like that, who wait for them. Others from here stand back, so that their turn comes.
bool DBLockTable::CanGrant(Bucket& bucket, DBInternalLock const& lock, Holders const& holders) {
  DBLockType const group = holders.others.GetGroupType();
  if (lock.type == kDBLockRR && holders.others.Has(kDBLockRR)) return false;  // also beside a stronger one
  // An upgrade is not held off by others whose locks amount to RR; a fresh request is.
  if (DBLockConflicts(lock.type, group) && !(lock.upgradeFrom != kDBLockNone && group == kDBLockRR))
    return false;

  DBInternalLock const* first = bucket.waiting;
  while (first && !first->IsAt(*lock.path, lock.level)) first = first->next;
  // Say A holds what agrees with C's request but not with B's, and B waits: C stands back behind
  // B. Another transaction of A's session gets the lock at once, as B has to wait for that session
  // anyway.
  if (!first || first->user == lock.user || !DBLockConflicts(first->type, lock.type)) return true;
  // With a block, this is decided by some other thread on behalf of one that waits, so the block
  // is asked instead of the current thread.
  if (lock.block ? lock.block->IsWithinAnother() : DBLockBlock::IsThreadWaiting()) return true;
  if (holders.own.Conflicts(first->type) || holders.session.Conflicts(first->type)) return true;
  bool passes = false;
  if (lock.user->user.GetConnection()) {
    ForEachHolder(bucket, *lock.path, lock.level, [&](DBLocksPerUser const& user, DBLockType type) {
      // What he has himself, as whoever is about to store a record, keeps nobody off.
      passes = passes ||
               (&user != first->user && !user.user.GetConnection() && DBLockConflicts(first->type, type));
    });
  }
  return passes;
}

// Whoever changes a record keeps it for long, so that nobody waits for him.
bool DBLockTable::IsRefusedAtOnce(DBInternalLock const& lock, Holders const& holders) noexcept {
  DBLockType const group = holders.others.GetGroupType();
  return group == kDBLockW || group == kDBLockXR || (group == kDBLockRR && lock.upgradeFrom == kDBLockNone);
}

// An upgrade goes before those who can't be granted while its user has the old lock.
void DBLockTable::AddToWaitList(Bucket& bucket, DBInternalLock& lock) noexcept {
  lock.status = kDBLockWaiting;
  DBInternalLock** at = &bucket.waiting;
  // Without an upgrade the condition never holds and the lock goes to the end. An upgrade stops
  // before the first one at its place that conflicts with the type its user already has.
  while (*at && !(lock.upgradeFrom != kDBLockNone && (*at)->IsAt(*lock.path, lock.level) &&
                  DBLockConflicts((*at)->type, lock.upgradeFrom))) {
    at = &(*at)->next;
  }
  lock.next = *at;
  *at = &lock;
}

void DBLockTable::TryWaitingLocks(Bucket& bucket, DBLockPathObj const& path, int level) {
  for (DBInternalLock *lock = bucket.waiting, *next; lock; lock = next) {
    // Fetched first, because Unlink() and Push() change the link.
    next = lock->next;
    if (!lock->IsAt(path, level)) continue;
    // Determined anew for each one, since a lock granted in the step before now counts against the
    // next.
    Holders const holders = GetHolders(bucket, path, level, lock->user);
    if (CanGrant(bucket, *lock, holders)) {
      Unlink(bucket.waiting, *lock);
      // The mark from the time of waiting stays and now counts for the granted lock; only a
      // refusal removes it.
      Push(bucket.granted, *lock, kDBLockGranted);
    } else if (IsRefusedAtOnce(*lock, holders)) {
      Unlink(bucket.waiting, *lock);
      lock->status = kDBLockRejected;
      Unmark(bucket, level);
    } else {
      continue;
    }
    // The block may be on the stack of the waiting thread. It is still there, because that thread
    // needs this gate in EndWait() before it can leave.
    lock->block->Awaken();
  }
}

// --- Releasing ---------------------------------------------------------------------------------------------

DBInternalLock* DBLockTable::NewLock(DBLockRequest const& request) {
  DBLocksPerUserTable::Share& share = mUsers.ShareOf(request.user);
  LockMutex hold(share.gate);
  return share.NewLock(share.FindOrAdd(request.user), request.path);
}

void DBLockTable::FreeLock(DBInternalLock* lock) {
  // Taken out of the lock before that is freed, as the entry is still needed afterwards. The lock
  // must have left its bucket already.
  DBLocksPerUser& user = *lock->user;
  DBLocksPerUserTable::Share& share = mUsers.ShareOf(user.user);
  LockMutex hold(share.gate);
  share.FreeLock(lock);
  share.RemoveIfIdle(user);
}

DBError DBLockTable::Unlock(DBLockUser const& user, DBLockPathObj const& path, DBLockType type) {
  if (type != kDBLockAny && IsIntentType(type) && ReleaseOwnIntent(user, path, type)) return {};
  DBInternalLock* released = nullptr;
  if (!UnlockLevel(user, path, path.Depth(), type, released)) {
    return type == kDBLockAny && ReleaseOwnIntent(user, path, type) ? DBError()
                                                                    : DBError(kErrorNotOpenForChange);
  }
  // Each reference has its own intents. After two equal locks at depth 5, the locks at levels 5
  // and 4 have 2 references each and the user 2 intents at level 3; one Unlock() takes one from
  // each, even if `released` stays null.
  ReleaseAbove(user, path, path.Depth() - 1, DBLockIntentOf(type), 1, released);
  return {};
}

bool DBLockTable::UnlockLevel(DBLockUser const& user, DBLockPathObj const& path, int level, DBLockType& type,
                              DBInternalLock*& released) {
  bool const isIntent = level < path.Depth();
  BucketHold const hold(*this, path, level);
  Bucket& bucket = *hold;
  for (DBInternalLock** const list : {&bucket.granted, &bucket.notify}) {
    for (DBInternalLock** at = list; *at; at = &(*at)->next) {
      DBInternalLock& lock = **at;
      if ((lock.type != type && type != kDBLockAny) || lock.block || !lock.IsAt(path, level) ||
          lock.IsIntent() != isIntent || lock.user->user != user) {
        continue;
      }
      // Turns kDBLockAny into the type found, from which Unlock() derives the intent to give back.
      type = lock.type;
      if (--lock.refCount != 0) return true;
      *at = lock.next;
      lock.next = nullptr;
      released = &lock;
      if (lock.status == kDBLockGranted) {
        Unmark(bucket, level);
        // The lock is out of the list by now, so it no longer counts against those who wait.
        TryWaitingLocks(bucket, path, level);
      }
      lock.status = kDBLockInvalid;
      return true;
    }
  }
  return false;
}

// Gives back the intents of `count` locks from a level upwards, and the lock itself when it has left its
// bucket.
void DBLockTable::ReleaseAbove(DBLockUser const& user, DBLockPathObj const& path, int level,
                               DBLockType intent, std::uint32_t count, DBInternalLock* lock) {
  // Locks with this intent were taken at their own level only, so there is nothing above them.
  if (intent == kDBLockIN) level = 0;
  for (; level > kUpperLevels; --level) {
    DBInternalLock* released = nullptr;
    for (std::uint32_t i = 0; i < count; ++i) UnlockLevel(user, path, level, intent, released);
    if (released) FreeLock(released);
  }
  {
    DBLocksPerUserTable::Share& share = mUsers.ShareOf(user);
    LockMutex hold(share.gate);
    DBLocksPerUser* const entry = lock ? lock->user : share.Find(user);
    if (!entry) return;  // another thread of the user has given back the last lock meanwhile
    if (level > 0) entry->RemoveIntent(path, level, intent, count);
    if (lock) share.FreeLock(lock);
    share.RemoveIfIdle(*entry);
    // Without a mark nobody waits on these levels, and no bucket has to be touched.
    if (IsQuiet(path, level)) return;
  }
  // Runs after the share's gate is released, since it takes the gates of buckets.
  WakeWaiters(path, level);
}

void DBLockTable::WakeWaiters(DBLockPathObj const& path, int level) {
  for (; level > 0; --level) {
    BucketHold const hold(*this, path, level);
    TryWaitingLocks(*hold, path, level);
  }
}

bool DBLockTable::ReleaseOwnIntent(DBLockUser const& user, DBLockPathObj const& path, DBLockType type) {
  if (path.Depth() > kUpperLevels) return false;
  {
    DBLocksPerUserTable::Share& share = mUsers.ShareOf(user);
    LockMutex hold(share.gate);
    DBLocksPerUser* const entry = share.Find(user);
    DBLocksPerUser::Intent* const intent = entry ? entry->FindOwnIntent(path, path.Depth(), type) : nullptr;
    if (!intent) return false;
    entry->Release(*intent, 1);
    share.RemoveIfIdle(*entry);
    // Looks at the full depth, unlike ReleaseAbove(): this intent is itself the lock at the last
    // level of its path.
    if (IsQuiet(path, path.Depth())) return true;
  }
  WakeWaiters(path, path.Depth());
  return true;
}

// `isMeant` chooses the users: one may hold a million locks, and the others' closing must not wait for that.
template <class Filter>
void DBLockTable::KillLocks(bool waitsOnly, std::int32_t fileId, Filter&& isMeant) {
  // The places are only noted during the walk and dealt with afterwards, as killing locks changes
  // the very lists that are walked here.
  std::vector<std::pair<DBLockUser, DBLockPathPtr>> found;
  mUsers.ForEachUser([&](DBLocksPerUser const& user) {
    if (!isMeant(user.user)) return;
    auto const add = [&](DBLockPathPtr const& path) {
      if (fileId == 0 || path->GetHostFileId() == fileId) found.emplace_back(user.user, path);
    };
    for (DBInternalLock const* lock = user.locks; lock; lock = lock->nextOfUser) add(lock->path);
    for (DBLocksPerUser::Intent const& intent : user.intents) {
      if (intent.isOwn && !waitsOnly) add(intent.path);
    }
  });
  for (auto const& [user, path] : found) {
    // A request may be waiting on any level of its path, so all of them are visited, from the
    // deepest up.
    for (int level = path->Depth(); level > 0; --level) KillLocksAt(user, *path, level, waitsOnly);
    while (!waitsOnly && ReleaseOwnIntent(user, *path, kDBLockAny)) {
    }
  }
}

void DBLockTable::KillLocksAt(DBLockUser const& user, DBLockPathObj const& path, int level, bool waitsOnly) {
  std::vector<DBInternalLock*> released;
  {
    BucketHold const hold(*this, path, level);
    Bucket& bucket = *hold;
    for (DBInternalLock** const list : {&bucket.granted, &bucket.notify, &bucket.waiting}) {
      for (DBInternalLock** at = list; *at;) {
        DBInternalLock& lock = **at;
        // Intents that nobody waits for go with the locks below them.
        bool const isMeant = lock.block || (!waitsOnly && !lock.IsIntent());
        if (!isMeant || !lock.IsAt(path, level) || lock.user->user != user) {
          at = &lock.next;
          continue;
        }
        *at = lock.next;
        lock.next = nullptr;
        if (lock.status != kDBLockIsNotify) Unmark(bucket, level);
        if (lock.block) {
          // Set before the wake-up, because EndWait() goes by the status.
          lock.status = kDBLockCanceled;  // its thread lets go of it when it wakes
          lock.block->Awaken();
        } else {
          lock.status = kDBLockInvalid;
          // Released only after this gate is given back, as ReleaseAbove() takes the gates of the
          // levels above.
          released.push_back(&lock);
        }
      }
    }
    TryWaitingLocks(bucket, path, level);
  }
  for (DBInternalLock* const lock : released) {
    // Keeps its own pointer to the path, since ReleaseAbove() frees the lock that has the other
    // one.
    DBLockPathPtr const held = lock->path;
    // All references go at once: with 3 of them, 3 intents are given back on each level above.
    ReleaseAbove(user, *held, held->Depth() - 1, DBLockIntentOf(lock->type), lock->refCount, lock);
  }
}

void DBLockTable::KillAllLocks(DBLockUser const& user, std::int32_t fileId, bool anyTransaction) {
  KillLocks(false, fileId, [&](DBLockUser const& holder) {
    return anyTransaction ? holder.IsSameSession(user) : holder == user;
  });
}

void DBLockTable::KillAllLocks() {
  KillLocks(false, 0, [](DBLockUser const&) { return true; });
}

void DBLockTable::EndWaitForFile(DBLockUser const& user, DBLockPathObj const& path) {
  if (path.Depth() > 0) KillLocksAt(user, path, 1, true);
}

// Some may only be about to wait.
void DBLockTable::EndAllWaits() {
  // Set before the first round: a waiting request that is granted because of it then gives its
  // lock back in Lock().
  mEndsWaits = true;
  for (KillAllLocks(); mWaitingThreads.load() != 0; KillAllLocks())
    std::this_thread::sleep_for(std::chrono::microseconds(100));
}

// Ends only the waits of lost guests; locks they have already taken over stay.
void DBLockTable::CancelLostUsers() {
  std::vector<DBLockUser> guests;
  mUsers.ForEachUser([&](DBLocksPerUser const& user) {
    if (user.user.GetConnection() && user.locks) guests.push_back(user.user);
  });
  std::erase_if(guests, [](DBLockUser const& guest) { return !guest.IsLost(); });
  for (DBLockUser const& guest : guests) {
    KillLocks(true, 0, [&](DBLockUser const& holder) { return holder == guest; });
  }
}

}  // namespace Velmar
