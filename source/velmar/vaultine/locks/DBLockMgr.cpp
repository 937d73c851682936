#include "vaultine/locks/DBLockMgr.h"

#include <algorithm>

#include "DBResource.h"
#include "support/LockOrder.h"
#include "support/MemoryReserve.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/locks/DBRecordLockCount.h"

namespace Velmar {

DBLockMgr* DBLockMgr::sLockMgr = nullptr;
std::atomic<std::uint32_t> DBLockMgr::sNextTransactionId{0};

DBLockMgr::DBLockMgr() {
  unistring const host = GetMessageText(120), guest = GetMessageText(119);
  DBLockError::sHostName = host.empty() ? u"Admin" : host;
  DBLockError::sGuestName = guest.empty() ? u"Guest" : guest;
  if (!mContinueThread.Start()) throw std::bad_alloc();  // guests would wait for ever
  sLockMgr = this;
}

DBLockMgr::~DBLockMgr() {
  Shutdown();
  if (sLockMgr == this) sLockMgr = nullptr;
}

void DBLockMgr::Shutdown() {
  SetQuitting();
  GarbageCollect();
  mContinueThread.Quit();
  mContinueThread.Wait();
  mContinueThread.DropWaiting();
  mTable.EndAllWaits();
}

// The serial keys that begin with 80 to CF are those of base tables.
bool DBLockMgr::IsBaseTable(HBAbstractKey const& key) noexcept {
  return key.Length() > 2 && key[1] > 1 && key[1] <= 4 && key[2] >= 0x80 && key[2] <= 0xCF;
}

void DBLockMgr::ShowRecordLock(DBLockPathObj const& path) {
  if (path.Depth() != DBRecordLockCount::kTableLevel + 1 || !IsBaseTable(path.GetKey())) return;
  HBKey<DBLockPathObj::kMaxKeyLength> list;
  path.GetKey().Extract(list, 2);
  if (list == KItems) DBLockSessions::Get().ShowRecordLocks(&path);
}

void DBLockMgr::Adopt(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path) {
  DBLockRequest request{type, kDBLockNone, user, path, nullptr, 0, nullptr};
  static_cast<void>(mTable.Lock(request));  // its user has the table for such locks, and the record is free
}

void DBLockMgr::DumpLockTable() {
  DBLockSessions::Get().ShowRecordLocks(nullptr);
  mTable.Dump();
}

std::uint32_t DBLockMgr::NextTransactionId() noexcept {
  std::uint32_t id;
  do {
    id = ++sNextTransactionId;
  } while (id == 0);
  return id;
}

DBError DBLockMgr::Start(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path) const {
  if (type >= kDBLockTypes) return kErrorOutOfRange;  // the number comes from another machine
  if (mQuitting.load(std::memory_order_relaxed) || user.IsLost()) return kErrorLockCancelled;
  return path->Depth() == 0 ? DBError(kErrorFileClosed) : DBError();
}

// --- Requests ----------------------------------------------------------------------------------------------

DBError DBLockMgr::Lock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                        std::uint32_t timeout, DBLockArgs const* args) {
  if (type == kDBLockNone) return {};
  if (user.IsLocal()) return LocalLock(type, kDBLockNone, user, path, args, timeout);
  if (!user.GetConnection()) return {};
  if (mQuitting) return kErrorLockCancelled;
  if (user.IsLost()) return kErrorHostLost;
  MemoryReserve const reserve;  // once the host has given it, nobody else would let go of it
  DBError const error = DBLockRemote::Get().Lock(type, user, path, timeout, args);
  // With the answer came what others have changed; the caller is about to read it. But the application hears of it, too, and would wait
  // for itself if it changed records while this keeps changes out, or wanted the same turn.
  if (type > kDBLockR && type != kDBLockRR && IsBaseTable(path->GetKey())) {
    DBLockSessions::Get().ProcessNotifications(user.GetSessionId());
  }
  return error;
}

DBError DBLockMgr::Lock(DBLock*& outLock, DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                        std::uint32_t timeout, DBLockArgs const* args) {
  outLock = nullptr;
  DBError const error = Lock(type, user, path, timeout, args);
  if (!error.IsError()) outLock = new DBLock(user, path, type, args ? *args : DBLockArgs());
  return error;
}

DBError DBLockMgr::Upgrade(DBLockType fromType, DBLockType toType, DBLockUser const& user,
                           DBLockPathPtr const& path, std::uint32_t timeout) {
  if (fromType == kDBLockNone) return Lock(toType, user, path, timeout, nullptr);
  if (user.IsLocal()) return LocalUpgrade(fromType, toType, user, path, timeout);
  if (user.GetConnection()) return DBLockRemote::Get().Upgrade(fromType, toType, user, path, timeout);
  return {};
}

DBError DBLockMgr::Upgrade(DBLock& lock, DBLockType toType, std::uint32_t timeout) {
  DBLockType const held = lock.Type();
  if (toType == held) return {};
  if (DBLockGroupOf(toType, held) == held || toType == kDBLockRR) return kErrorUpgradeAddsNothing;
  DBError const error = Upgrade(held, toType, lock.GetUser(), lock.GetPath(), timeout);
  if (!error.IsError()) lock.SetType(toType);
  return error;
}

DBError DBLockMgr::Unlock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
                          std::uint32_t code, DBMesgAddr const& from) {
  if (type == kDBLockNone) return {};
  MemoryReserve const reserve;  // nobody else would let go of it, and others wait
  DBLockArgs const args(from, code);
  if (user.IsLocal()) return LocalUnlock(user, path, type, &args);
  // The host drops the locks of a guest who can't reach it, so that a lost connection is no failure to
  // unlock.
  if (user.GetConnection()) static_cast<void>(DBLockRemote::Get().Unlock(type, user, path, args));
  return {};
}

DBError DBLockMgr::Unlock(DBLock& lock, std::uint32_t code, DBMesgAddr const& from) {
  if (lock.Type() == kDBLockNone) return {};
  MemoryReserve const reserve;  // as above
  DBLockArgs const args(from, code);
  if (lock.IsLocal()) return LocalUnlock(lock.GetUser(), lock.GetPath(), lock.Type(), &args);
  if (!lock.GetUser().GetConnection()) return {};
  return DBLockRemote::Get().Unlock(lock.Type(), lock.GetUser(), lock.GetPath(), args);
}

// --- Notifications -----------------------------------------------------------------------------------------

DBError DBLockMgr::RequestNotification(DBLock*& outLock, DBLockUser const& user, DBLockPathPtr const& path,
                                       DBMesgAddr const& to, std::uint32_t mask) {
  outLock = nullptr;
  DBLockArgs const args(to, mask);
  DBError error;
  if (user.IsLocal()) {
    error = LocalRequestNotification(user, path, args);
  } else if (user.GetConnection()) {
    error = DBLockRemote::Get().RequestNotification(user, path, args);
  }
  if (!error.IsError()) outLock = new DBLock(user, path, kDBLockN, args);
  return error;
}

DBError DBLockMgr::Notify(DBFileUser const& fileUser, HBAbstractKey const& key, std::uint32_t code,
                          DBMesgAddr const& from, DBNotifyPkg const& package) {
  DBLockFileUser const described = DBLockSessions::Get().Describe(fileUser);
  if (!described.isHosted) {
    LocalNotify(DBLock::MakePath(described.hostFileId, key, described.clientFileId), code, package, from);
  } else if (described.connection) {
    return DBLockRemote::Get().Notify(described, key, code, package, from);
  }
  return {};
}

DBError DBLockMgr::NotifyOfConflict(DBLock const& lock, std::uint32_t code, DBNotifyPkg const& package) {
  if (lock.IsLocal()) {
    LocalNotifyOfConflict(lock.GetUser(), lock.GetPath(), lock.Type(), code, package);
  } else if (lock.GetUser().GetConnection()) {
    return DBLockRemote::Get().NotifyOfConflict(lock.GetUser(), lock.GetPath(), lock.Type(), code, package);
  }
  return {};
}

void DBLockMgr::LocalNotifyOfConflict(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
                                      std::uint32_t code, DBNotifyPkg const& package) {
  if (path) ShowRecordLock(*path);
  if (path && path->Depth() > 0) mTable.NotifyOfConflict(user, *path, type, code, package);
}

// --- Dropping locks, and questions -------------------------------------------------------------------------

void DBLockMgr::KillAllLocks(DBLockUser const& user, std::int32_t fileId, bool anyTransaction) {
  if (user.IsLocal()) {
    LocalKillAllLocks(user, fileId, anyTransaction);
  } else if (user.GetConnection()) {
    static_cast<void>(DBLockRemote::Get().KillAllLocks(user, fileId, anyTransaction));  // as for Unlock
  }
}

void DBLockMgr::KillAllLocks(DBFileUser const& fileUser) {
  DBLockFileUser const described = DBLockSessions::Get().Describe(fileUser);
  KillAllLocks(DBLockUser(described.sessionId, 0, described.connection.get(), !described.isHosted),
               described.hostFileId, true);
}

DBLockType DBLockMgr::HasLock(DBFileUser const& fileUser, HBAbstractKey const& key) {
  DBLockPathPtr const path = DBLock::MakePath(fileUser, key);
  ShowRecordLock(*path);
  return path->Depth() > 0 ? mTable.HasLock(*path) : kDBLockNone;
}

bool DBLockMgr::IsTableLock(DBLockError const& error) {
  DBLockPathPtr const& path = error.GetLock().GetPath();
  if (!path || path->GetKey().SubKeyCount() != 2 || !IsBaseTable(path->GetKey())) return false;
  HBKey<DBLockPathObj::kMaxKeyLength> second;
  path->GetKey().Extract(second, 2);
  return second == KItems;
}

void DBLockMgr::GarbageCollect() {
  if (mCollecting.exchange(true)) return;
  mTable.CancelLostUsers();
  DBLockRemote::Get().CancelLostWaiters();
  mCollecting = false;
}

// --- The table of this process -----------------------------------------------------------------------------

DBError DBLockMgr::LocalLock(DBLockType type, DBLockType previousType, DBLockUser const& user,
                             DBLockPathPtr const& path, DBLockArgs const* args, std::uint32_t timeout) {
  if (timeout != 0) LockOrder::AssertMayWait();
  DBError error = Start(std::max(type, previousType), user, path);
  if (error.IsError()) return error;
  MemoryReserve const reserve;  // what it has of the lock by then would stay, and nobody knows of it
  DBRecordLockCount const counted(*path);
  ShowRecordLock(*path);
  DBLockRequest request{type, previousType, user, path, args, timeout, nullptr};
  error = mTable.Lock(request);
  return error.IsError() ? error : CompleteLocalLock(type, user, path, args, true);
}

DBError DBLockMgr::LocalLockNonBlocking(DBLockType type, DBLockType previousType, DBLockUser const& user,
                                        DBLockPathPtr const& path, DBLockArgs const* args,
                                        std::uint32_t timeout, std::uint64_t clientLockBlock) {
  DBError error = Start(std::max(type, previousType), user, path);
  if (error.IsError())
    return error == kErrorFileClosed ? DBError() : error;  // guests lock file 0 where they have none
  DBRecordLockCount const counted(*path);
  ShowRecordLock(*path);
  auto continuation = std::make_unique<DBLockContinuation>(mContinueThread, type, previousType, user, path,
                                                           args, timeout, clientLockBlock);
  DBLockRequest request{type, previousType, user, path, args, timeout, &continuation};
  error = mTable.Lock(request);
  return error.IsError() ? error : CompleteLocalLock(type, user, path, args, false);
}

DBError DBLockMgr::LocalUpgrade(DBLockType fromType, DBLockType toType, DBLockUser const& user,
                                DBLockPathPtr const& path, std::uint32_t timeout) {
  DBError const error = LocalLock(toType, fromType, user, path, nullptr, timeout);
  if (!error.IsError())
    static_cast<void>(mTable.Unlock(user, *path, fromType));  // held or not, the new lock counts
  return error;
}

DBError DBLockMgr::LocalUpgradeNonBlocking(DBLockType fromType, DBLockType toType, DBLockUser const& user,
                                           DBLockPathPtr const& path, std::uint32_t timeout,
                                           std::uint64_t clientLockBlock) {
  DBError const error = LocalLockNonBlocking(toType, fromType, user, path, nullptr, timeout, clientLockBlock);
  if (!error.IsError()) static_cast<void>(mTable.Unlock(user, *path, fromType));
  return error;
}

// The others are told first: whoever gets the lock next tells them of his own changes after these.
DBError DBLockMgr::LocalUnlock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
                               DBLockArgs const* args) {
  if (path->Depth() == 0) return kErrorNotOpenForChange;
  if (args) mTable.Notify(*path, args->GetNotifyMask(), {}, args->GetNotifyAddr());
  return mTable.Unlock(user, *path, type);
}

void DBLockMgr::Finish(DBLockContinuation& continuation, bool tellGuest) {
  std::unique_ptr<DBLockContinuation> taken;  // on deeper levels the request may not wait again
  DBLockRequest request = continuation.GetRequest(taken);
  DBError error = mTable.Continue(request, continuation.GetLock(), DBLockBlock::kTimedOut);
  if (!error.IsError())
    error = CompleteLocalLock(request.type, request.user, request.path, request.args, false);
  if (!error.IsError() && request.previousType != kDBLockNone) {
    static_cast<void>(mTable.Unlock(request.user, *request.path, request.previousType));
  }
  if (tellGuest && request.user.GetConnection()) DBLockRemote::Get().LockFinished(error, continuation);
}

}  // namespace Velmar
