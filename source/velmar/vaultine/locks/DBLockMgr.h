#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "vaultine/locks/DBLock.h"
#include "vaultine/locks/DBLockContinueThread.h"
#include "vaultine/locks/DBLockTable.h"

namespace Velmar {

class DBLockError;
class HBFile;
struct DBNotifyPkg;

// Orders the access of sessions and guests to the contents of files. A lock is taken on a path: a file, or a
// node of its tree with all that lies below. Requests of local users are served here, those of guest users by
// the host behind their connection; a user who is neither gets 0 and no lock.
//
// The engine makes the one lock manager when it starts. Any thread may call it. Time-outs are seconds: 0 does
// not wait, kNoTimeLimit waits without limit. A wait also ends when the thread's task is cancelled, with
// error 1.
class VELMAR_EXPORT DBLockMgr {
public:
  DBLockMgr();
  ~DBLockMgr();
  DBLockMgr(DBLockMgr const&) = delete;
  DBLockMgr& operator=(DBLockMgr const&) = delete;
  static DBLockMgr& Get() noexcept { return *sLockMgr; }

  void SetQuitting() noexcept { mQuitting = true; }  // from now on every request is answered 8002
  void Shutdown();  // ends all waits, and returns when the last who waited has let go

  static std::uint32_t NextTransactionId() noexcept;  // never 0
  static std::atomic<std::uint32_t> sNextTransactionId;

  // A second user who wants to change what somebody changes already is refused at once; other conflicts are
  // waited for. Both end in 8003 with a DBLockError that names the others.
  DBError Lock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path, std::uint32_t timeout,
               DBLockArgs const* args);
  DBError Lock(DBLock*& outLock, DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
               std::uint32_t timeout, DBLockArgs const* args);  // the caller owns the handle
  DBError Upgrade(DBLockType fromType, DBLockType toType, DBLockUser const& user, DBLockPathPtr const& path,
                  std::uint32_t timeout);
  DBError Upgrade(DBLock& lock, DBLockType toType, std::uint32_t timeout);
  // With a code other than 0, the notify locks on the path are told it, except the one of `from`.
  DBError Unlock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type, std::uint32_t code,
                 DBMesgAddr const& from);
  DBError Unlock(DBLock& lock, std::uint32_t code, DBMesgAddr const& from);

  // Notifications of changes at the path and below go to `to` from now on, for the codes in `mask`.
  DBError RequestNotification(DBLock*& outLock, DBLockUser const& user, DBLockPathPtr const& path,
                              DBMesgAddr const& to, std::uint32_t mask);
  DBError Notify(DBFileUser const& fileUser, HBAbstractKey const& key, std::uint32_t code,
                 DBMesgAddr const& from, DBNotifyPkg const& package);
  DBError NotifyOfConflict(DBLock const& lock, std::uint32_t code, DBNotifyPkg const& package);

  void KillAllLocks() { mTable.KillAllLocks(); }
  void KillAllLocks(DBLockUser const& user, std::int32_t fileId, bool anyTransaction);
  void KillAllLocks(DBFileUser const& fileUser);

  DBLockType HasLock(DBFileUser const& fileUser, HBAbstractKey const& key);
  static bool IsTableLock(DBLockError const& error);
  void GarbageCollect();  // ends the waits of those whose connection is gone
  void DumpLockTable();
  // A lock on a record that its transaction has kept itself; nobody else has one there. See DBLockSessions.
  void Adopt(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path);

  // In this process's table, whoever the user is: what the host does for its guests. The second form never
  // keeps its thread waiting: it answers 8001, and the guest hears later how it ended, or refuses.
  DBError LocalLock(DBLockType type, DBLockType previousType, DBLockUser const& user,
                    DBLockPathPtr const& path, DBLockArgs const* args, std::uint32_t timeout);
  DBError LocalLockNonBlocking(DBLockType type, DBLockType previousType, DBLockUser const& user,
                               DBLockPathPtr const& path, DBLockArgs const* args, std::uint32_t timeout,
                               std::uint64_t clientLockBlock);
  DBError LocalUpgrade(DBLockType fromType, DBLockType toType, DBLockUser const& user,
                       DBLockPathPtr const& path, std::uint32_t timeout);
  DBError LocalUpgradeNonBlocking(DBLockType fromType, DBLockType toType, DBLockUser const& user,
                                  DBLockPathPtr const& path, std::uint32_t timeout,
                                  std::uint64_t clientLockBlock);
  DBError LocalUnlock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
                      DBLockArgs const* args);
  DBError LocalRequestNotification(DBLockUser const& user, DBLockPathPtr const& path,
                                   DBLockArgs const& args) {
    return LocalLock(kDBLockN, kDBLockNone, user, path, &args, 0);
  }
  void LocalNotify(DBLockPathPtr const& path, std::uint32_t code, DBNotifyPkg const& package,
                   DBMesgAddr const& from) {
    if (path->Depth() > 0) mTable.Notify(*path, code, package, from);
  }
  void LocalNotifyOfConflict(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
                             std::uint32_t code, DBNotifyPkg const& package);
  void LocalKillAllLocks(DBLockUser const& user, std::int32_t fileId, bool anyTransaction) {
    mTable.KillAllLocks(user, fileId, anyTransaction);
  }
  // The type that the user holds at the path, or 0; kDBLockAny looks for whatever it is.
  DBLockType FindLock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type) {
    ShowRecordLock(*path);
    return path->Depth() > 0 ? mTable.FindLock(user, *path, type) : kDBLockNone;
  }
  // For a guest who has enough of waiting. He hears that it was cancelled (8002), unless he has just got the lock.
  void LocalEndWait(DBLockUser const& user, DBLockPathPtr const& path) { mTable.EndWaitForFile(user, *path); }
  // One that any transaction of the user's session holds there goes.
  void UnlockSession(DBLockUser user, DBLockPathPtr const& path) {
    DBLockType const type = mTable.FindLockOfSession(user, *path);
    if (type != kDBLockNone) static_cast<void>(LocalUnlock(user, path, type, nullptr));
  }
  // Whether one of them keeps changes of others off the place.
  bool HasSessionLocked(DBLockUser user, DBLockPathPtr const& path) {
    DBLockType const type = mTable.FindLockOfSession(user, *path);
    return type == kDBLockW || type == kDBLockX || type == kDBLockXR;
  }

  // Bytes that must be free on a file's volume for locks that allow changes.
  static std::atomic<std::uint64_t> sMinDiskSpaceForWrites;
  std::uint64_t GetFreeSpace(std::int32_t fileId);  // as it was a moment ago
  static void SendLowDiskEvent(HBFile const& file, std::uint64_t freeBytes);
  // Before each change, of so many bytes in pages that are there and in new ones. Without room of its own, its flush would take that of records
  // which are committed already, and on a full disk all of them would be lost with it. So it is refused there, and also when somebody has deleted
  // or replaced the open file, with which it would go. As long as somebody keeps the room nobody else gets it.
  static DBError TakeRoomToFlush(HBFile& file, std::uint64_t changed, std::uint64_t made,
                                 std::shared_ptr<void>* kept = nullptr);

private:
  friend class DBLockContinueThread;

  static bool IsBaseTable(HBAbstractKey const& key) noexcept;  // whether a path leads through one
  static void ShowRecordLock(DBLockPathObj const& path);       // when it is that of a record
  DBError Start(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path) const;
  void Finish(DBLockContinuation& continuation, bool tellGuest);
  DBError CompleteLocalLock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                            DBLockArgs const* args, bool isBlocking);
  static void ReadModCount(HBFile& file, HBAbstractKey const& key, HBAbstractKey& count);

  static DBLockMgr* sLockMgr;

  // The free space of a few files' volumes, measured a moment ago: asking the system costs more than the
  // lock.
  struct FreeSpace {
    std::atomic<std::uint64_t> stamp{0};  // the file's number and the time
    std::atomic<std::uint64_t> bytes{0};
    DBLockGate gate;  // for those who measure
  };
  static constexpr std::uint32_t kFreeSpaces = 64;

  std::atomic<bool> mQuitting{false};
  std::atomic<bool> mCollecting{false};
  FreeSpace mFreeSpaces[kFreeSpaces];
  DBLockTable mTable;
  DBLockContinueThread mContinueThread{*this};
};

}  // namespace Velmar
