/*
 * Looks up the locks that stand at a path and sends messages about changes and conflicts there.
 * FindLock asks the user's share for intents he requested himself and then the path's bucket; the
 * other look-ups begin at the bucket. Both notifiers climb from the path's own level to level 1,
 * gather addresses bucket by bucket, and only then have Send build one message for each.
 */
#include "support/Debug.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/locks/DBLockTable.h"

namespace Velmar {

namespace {

// A notification: the number of the file as its receiver knows it, then the key of what changed, or for the
// codes of a whole file the package: its second text, its first, and its number.
void Send(DBMesgAddr const& receiver, std::uint32_t code, std::uint32_t flags, std::int32_t fileId,
          DBLockPathObj const& path, DBNotifyPkg const& package) {
  // Tested on the bare code, before the flags are joined to it: code 16 with the flag 0x800 makes
  // 2064, yet still carries its package.
  bool const hasPackage = code >= 16 && code <= 112;
  constexpr std::uint32_t kTextItem = 2 * DBMesg::kMostTextUnits + 2;
  DBMesg message(DBMesg::kUsualCapacity + (hasPackage ? 2 * kTextItem : 0));
  message.SendTo() = receiver;
  message.AttnCode() = code | flags;
  message.Push(fileId);
  if (hasPackage) {
    message.Push(package.text2);
    message.Push(package.text1);
    message.Push(package.value);
  } else {
    message.Push(path.GetKey());
  }
  DBLockSessions::Get().SendMesg(message);
}

}  // namespace

DBLockType DBLockTable::FindLock(DBLockUser const& user, DBLockPathObj const& path, DBLockType type) {
  {
    // The share's gate is dropped at the end of this block, before the bucket is held: whoever
    // needs both must take the bucket's first.
    DBLocksPerUserTable::Share& share = mUsers.ShareOf(user);
    LockMutex const hold(share.gate);
    DBLocksPerUser* const entry = share.Find(user);
    if (DBLocksPerUser::Intent const* const own =
            entry ? entry->FindOwnIntent(path, path.Depth(), type) : nullptr)
      return own->type;
  }
  BucketHold const bucket(*this, path, path.Depth());
  // Waiting locks are found too, so a result does not prove a grant. Granted ones come first: with
  // kDBLockAny, a user who holds R and waits for X gets R.
  for (DBInternalLock const* lock : {bucket->granted, bucket->notify, bucket->waiting}) {
    for (; lock; lock = lock->next) {
      if ((type == kDBLockAny || lock->type == type) && lock->IsAt(path, path.Depth()) && !lock->IsIntent() &&
          lock->user->user == user) {
        return lock->type;
      }
    }
  }
  return kDBLockNone;
}

// Any transaction of the session matches. The holder found is written back into the user, whose
// transaction number may change by it; with kDBLockNone the user stays as he was.
DBLockType DBLockTable::FindLockOfSession(DBLockUser& user, DBLockPathObj const& path) {
  BucketHold const bucket(*this, path, path.Depth());
  for (DBInternalLock const* lock = bucket->granted; lock; lock = lock->next) {
    if (!lock->IsAt(path, path.Depth()) || lock->IsIntent() || !lock->user->user.IsSameSession(user))
      continue;
    user = lock->user->user;
    return lock->type;
  }
  return kDBLockNone;
}

DBLockType DBLockTable::HasLock(DBLockPathObj const& path) {
  BucketHold const bucket(*this, path, path.Depth());
  return GetHolders(*bucket, path, path.Depth(), nullptr).others.GetGroupType();
}

void DBLockTable::Notify(DBLockPathObj const& path, std::uint32_t code, DBNotifyPkg const& package,
                         DBMesgAddr const& from) {
  if (code == 0) return;
  struct Receiver {
    DBMesgAddr address;
    std::int32_t fileId;
  };
  // Filled while a bucket is held and used after the last is released, so that no message is sent
  // from inside one. The file number is copied because the lock may be gone by then.
  std::vector<Receiver> receivers;
  for (int level = path.Depth(); level > 0; --level) {
    BucketHold const bucket(*this, path, level);
    for (DBInternalLock const* lock = bucket->notify; lock; lock = lock->next) {
      if (lock->type == kDBLockN && (lock->notifyMask & code) != 0 && lock->IsAt(path, level) &&
          lock->notifyAddr != from) {
        receivers.push_back({lock->notifyAddr, lock->path->GetClientFileId()});
      }
    }
  }
  for (Receiver const& receiver : receivers) {
    Send(receiver.address, code, 0, receiver.fileId, path, package);
  }
}

void DBLockTable::NotifyOfConflict(DBLockUser const& user, DBLockPathObj const& path, DBLockType type,
                                   std::uint32_t code, DBNotifyPkg const& package) {
  constexpr std::uint32_t kConflict = 0x800;
  if (code == 0) return;
  std::vector<DBMesgAddr> receivers;
  for (int level = path.Depth(); level > 0; --level) {
    bool const isTarget = level == path.Depth();
    // Above its own level a request stands only as an intent. An X on a record wants IX on the
    // table, so a holder of R there is told and a holder of IX is not.
    DBLockType const wanted = isTarget ? type : DBLockIntentOf(type);
    BucketHold const bucket(*this, path, level);
    ForEachHolder(*bucket, path, level, [&](DBLocksPerUser const& holder, DBLockType held) {
      // The order of the arguments matters: R may begin beside a held IW, but IW is refused beside
      // a held R.
      if (holder.user == user || !DBLockConflicts(wanted, held)) return;
      receivers.emplace_back(holder.user.GetSessionId(), holder.user.GetConnection());
    });
  }
  for (DBMesgAddr const& receiver : receivers) {
    Send(receiver, code, kConflict, path.GetHostFileId(), path, package);
  }
}

void DBLockTable::Dump() {
  if (!gDebugger.IsPrintable(2)) return;
  auto const print = [](DBInternalLock const* lock) {
    static constexpr char const* kStatus[] = {"Invalid", "Waiting",  "Granted", "Is Notify",
                                              "Timeout", "Rejected", "Canceled"};
    for (; lock; lock = lock->next) {
      DebugPrint(2) << "\tType " << DBLockTypeName(lock->type) << " Status " << kStatus[lock->status] << " "
                    << *lock->path << " Depth " << int{lock->level} << " " << lock->user->user
                    << " RefCnt: " << lock->refCount;
    }
  };
  // A lambda cannot name itself, so it is handed in as self to descend into the children.
  auto const printAll = [&](auto const& self, Bucket* buckets, std::uint32_t count) -> void {
    for (std::uint32_t i = 0; i < count; ++i) {
      {
        LockMutex const hold(buckets[i].gate);
        print(buckets[i].granted);
        print(buckets[i].notify);
        print(buckets[i].waiting);
      }
      if (Bucket* const children = buckets[i].children) self(self, children, kChildren);
    }
  };
  printAll(printAll, mUpperBuckets.get(), kUpperBuckets);
  printAll(printAll, mBuckets.get(), kBuckets);
  mUsers.ForEachUser([](DBLocksPerUser const& user) {
    for (DBLocksPerUser::Intent const& intent : user.intents) {
      DebugPrint(2) << "\tType " << DBLockTypeName(intent.type) << " down to depth " << int{intent.level}
                    << " of " << *intent.path << " " << user.user << " Count: " << intent.count;
    }
  });
}

}  // namespace Velmar
