#include "vaultine/remote/DBRemoteLocks.h"

#include <functional>
#include <list>
#include <mutex>
#include <set>

#include "DBNotifications.h"
#include "DBSession.h"
#include "DBTable.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBGuestLockCount.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/HostEdits.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/RoomToDelete.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

constexpr int kWaits = 8001;  // the answer of a host that will tell later how it ended

// What he says of those who have the lock; see DBLockError. 0: nothing.
constexpr std::uint8_t kWithItself = 1;
constexpr std::uint8_t kPassing = 2;

// --- Those who wait for a host's word ----------------------------------------------------------------------

// A request on its thread's stack, which the host knows by a number.
class Waiter {
public:
  explicit Waiter(DBLockUser const& user, HBAbstractKey* modCount) : mUser(user), mModCount(modCount) {
    std::lock_guard const lock(sMutex);
    mNumber = ++sLastNumber;
    sWaiting.push_back(this);
  }
  ~Waiter() {
    std::lock_guard const lock(sMutex);
    sWaiting.remove(this);
  }
  Waiter(Waiter const&) = delete;
  Waiter& operator=(Waiter const&) = delete;

  std::uint64_t GetNumber() const noexcept { return mNumber; }
  bool WantsModCount() const noexcept { return mModCount != nullptr; }
  // The reply, or the word that comes later: the result, and behind it what it has. False: it is still to come, or has come before the
  // reply.
  bool Take(RCTransaction& call) {
    std::lock_guard const lock(sMutex);
    return TakeFirst(call);
  }
  // False: nobody has said anything.
  bool Wait(std::uint32_t timeout) {
    constexpr std::uint32_t kLonger = 2;  // than the host, who tells how it ended
    std::uint32_t const longest = timeout < UINT32_MAX - kLonger ? timeout + kLonger : timeout;
    if (!mIsDone && mBlock.Block(MicroTick::CurrentTick(), longest) == DBLockBlock::kCancelled)
      mIsCancelled = true;
    std::lock_guard const lock(sMutex);
    return mIsDone;
  }
  // Has the host end the wait, and hears how it ended: he may have granted the lock at this very moment. False: he has said nothing. Hosts
  // of former releases go on, and what they say later finds nobody.
  bool GiveUp(DBLockPathPtr const& path) {
    constexpr std::uint64_t kMost = 1'000'000;  // microseconds
    MicroTick const start = MicroTick::CurrentTick();
    bool const isTold =
        mUser.GetConnection()->IsConnected() && DBLockRemote::Get().Unlock(kDBLockNone, mUser, path, {}) == 0;
    while (isTold && !Wait(0) && start.DiffCurrentMicroSecs() < kMost) {
    }
    std::lock_guard const lock(sMutex);
    sWaiting.remove(this);
    return mIsDone;
  }
  DBError GetError(DBLockType type, DBLockPathPtr const& path) const {
    if (mResult == 0) return 0;
    bool const isOwnEnd = mIsDone ? mResult == kErrorLockCancelled : mUser.GetConnection()->IsConnected();
    if (mIsCancelled && isOwnEnd) return kErrorCancelled;
    DBLockError detail(mResult, type, mUser, path);
    detail.SetUserNameList(mNames);
    detail.SetSelfConflict(mConflict == kWithItself);
    detail.SetPassing(mConflict == kPassing);
    return DBError(detail);
  }

  // He stands on another thread's stack, and is there only under the mutex.
  static void Finish(RCTransaction& call) {
    auto const number = call.Pop<std::uint64_t>();
    std::lock_guard const lock(sMutex);
    for (Waiter* const waiter : sWaiting) {
      if (waiter->mNumber != number || waiter->mUser.GetConnection() != &call.GetConnection()) continue;
      waiter->TakeFirst(call);
      waiter->mBlock.Awaken();
      return;
    }
  }
  static void CancelLost() {
    std::lock_guard const lock(sMutex);
    for (Waiter* const waiter : sWaiting) {
      if (!waiter->mIsDone && !waiter->mUser.GetConnection()->IsConnected()) waiter->mBlock.Awaken();
    }
  }

private:
  // Whoever waits reads it from then on, and a host may say more than one word.
  bool TakeFirst(RCTransaction& call) {
    auto const result = call.Pop<std::uint16_t>();
    if (mIsDone || call.HasFailed() || result == kWaits) return false;
    if (result != 0) {
      call.Pop(mNames);
      mConflict = call.Pop<std::uint8_t>();
    } else if (mModCount) {
      HBKey<255> count(KNull);
      call.Pop(count);
      *mModCount = count;
    }
    mResult = result;
    mIsDone = true;
    return true;
  }

  static inline std::mutex sMutex;
  static inline auto& sWaiting = *new std::list<Waiter*>;
  static inline std::uint64_t sLastNumber = 0;

  DBLockUser const mUser;
  HBAbstractKey* const mModCount;
  std::uint64_t mNumber = 0;
  DBLockBlock mBlock;
  int mResult = kErrorHostLost;
  bool mIsCancelled = false;  // here
  unistring mNames;
  std::uint8_t mConflict = 0;
  std::atomic<bool> mIsDone{false};
};

// --- Both ends of each call --------------------------------------------------------------------------------

class LockCall : public RCTransaction {
public:
  LockCall(DBLockUser const& user, signed char opcode, std::uint32_t size, std::int32_t file)
      : RCTransaction(user.GetConnection(), opcode, size, user.GetSessionId(), file) {}
  using RCTransaction::RCTransaction;

protected:
  // At the host: the guest's place in its lock manager, in files alone to which he has logged in.
  DBLockUser GetUser(std::uint32_t transaction) const {
    return {GetSessionId(), transaction, &GetConnection(), true};
  }
  bool IsAllowed(std::int32_t file) const {
    return file == static_cast<std::int32_t>(GetFileId()) && FindGuest(*this);
  }
  // What somebody is told stands at the end of a request.
  void PushNews(std::uint32_t code, DBNotifyPkg const& package, std::uint32_t mostText) {
    Push(package.text1, mostText);
    Push(package.text2, mostText);
    Push(code);
  }
  std::uint32_t PopNews(DBNotifyPkg& package) {
    auto const code = Pop<std::uint32_t>();
    Pop(package.text2);
    Pop(package.text1);
    return code;
  }
  // Guests tell of changes, and ask others to let something go. That a file is closed, which machine stands by for its own, or that records
  // are gone, nobody says but a host.
  static bool MayTell(std::uint32_t code) noexcept {
    constexpr std::uint32_t kType = 0xFF;
    constexpr std::uint32_t kStandby = 48;
    if ((code & kType) < DBNotifications::kFirstMessage)
      return (code & kType) != DBNotifications::kRecord || (code & DBNotifications::kDeleted) == 0;
    return code < DBNotifications::kFirstDisconnection && code != kStandby;
  }
  // Whoever asks how often the record has changed knows that it was there, and hears from that when it is gone.
  DBError CheckRight(std::int32_t file, std::uint16_t type, HBAbstractKey const& key, bool isKnown) const {
    RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
    bool const isLock = type >= kDBLockIR && type < kDBLockTypes && type != kDBLockN;
    if (file != static_cast<std::int32_t>(GetFileId()) || !guest || !isLock) return kErrorFileClosed;
    if (!DBGuestLockCount::HasRoom(GetUser(0))) return kErrorOutOfMemory;
    if (!MayGuestLock(*guest, static_cast<DBLockType>(type), key))
      return key.SubKeyCount() == 3 ? kErrorNoRecordAccess : kErrorAccessDenied;
    // A few pass. Who is back after a loss may have made some of them, which this login doesn't know, and one that is refused now would take
    // all that he has entered along: his commit tells which one it is.
    constexpr int kMostInVain = 20;
    if (type >= kDBLockW && !MayGuestEverChange(*guest, key) && ++guest->locksInVain > kMostInVain)
      return kErrorNoRecordAccess;
    // Who is to delete a table locks it so. As long as his host has been sent nothing he keeps his edit, and can try again.
    if (type == kDBLockXR && key.IsValidSerialKey() && IsBaseTableKey(key))
      return CheckRoomToDelete(*guest->GetFileUser().GetMainFile(), {HBSerialKey<5>(key)});
    return type >= kDBLockW ? CheckNewRecord(*guest, key, isKnown) : DBError();
  }
  // Another login may be about to create it. Or he has done so himself, was lost before he heard that, and others have deleted it since.
  static DBError CheckNewRecord(NetGuestFile const& guest, HBAbstractKey const& key, bool isKnown) {
    HBKey<255> table;
    HBKey<255> part;
    HBKey<255> row;
    if (key.SubKeyCount() != 3) return 0;
    key.Extract(table, 1);
    key.Extract(part, 2);
    key.Extract(row, 3);
    std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
    if (!host || !(part == KItems) || !table.IsValidSerialKey() || !IsBaseTableKey(table) ||
        !row.IsValidSerialKey())
      return 0;
    HBSerialKey<5> const owner(table);
    std::uint64_t const number = row.GetSerialKeyValue();
    NetGuestId const& id = guest.GetId();
    DBFileUser& fileUser = guest.GetFileUser();
    if (!fileUser.GetTableCatalog().TableExists(owner)) return 0;
    DBFile* const file = fileUser.GetMainFile();
    DBTableFacts& facts = file->GetTableFacts(owner);
    auto const exists = [&] { return HBPosition(file, KNull).NodeExists(key); };
    // Who comes back has had the numbers of his new records taken before. Those that nobody has taken others will get. That is looked at
    // first: whoever takes one now has it by then.
    if (!facts.WasTaken(file, owner, number) && !exists())
      return isKnown ? kErrorNoRecord : kErrorLockConflict;
    if (host->GetIndex().IsGivenToOther(id, owner, number) ||
        (host->GetIndex().WasGivenToLost(guest, owner, number) && !exists()))
      return kErrorLockConflict;
    if (isKnown || exists()) return 0;
    bool const isGone = host->GetIndex().WasCreatedByLost(id.file, owner, number) || facts.WasDeleted(number);
    return isGone ? kErrorNoRecord : 0;
  }
  void PushResult(DBError const& error) {
    if (error == 0 || error == kWaits) return;
    std::uint8_t conflict = 0;
    unistring names;
    if (DBLockError detail(error.GetCode()); detail.Retrieve(error)) {
      if (detail.IsSelfConflict()) conflict = kWithItself;
      if (detail.IsPassing()) conflict = kPassing;
      names = detail.GetUserNameList().substr(0, kMostNames);
    }
    Push(conflict);
    Push(names);
  }
  // One that is short is not waited for here: it would begin unnoticed. His process asks again.
  DBError LockForGuest(DBLockType type, DBLockPathPtr const& path, std::uint32_t transaction,
                       std::uint32_t timeout, std::function<DBError(std::uint32_t)> const& lock) const {
    RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
    std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
    bool const isShort = guest && IsGuestLockShort(*guest, type, path->GetKey());
    if (isShort && !guest->MayHaveShortLock()) return kErrorLockConflict;
    if (isShort && IsGuestReading(type) && host && host->GetIndex().IsAwaitedByOther(guest->GetId(), *path))
      return kErrorLockConflict;
    // Nor is anything in a daemon: the thread that would tell him is its parent's.
    DBError const error = lock(isShort || HBEngine::IsForked() ? 0 : timeout);
    if (error == 0 && isShort) guest->NoteShortLock(type, GetUser(transaction), path);
    if (guest && DBLockConflicts(type, kDBLockR))
      guest->NoteAwaited(error == kErrorLockConflict ? path : nullptr);
    if (error == 0) DropLockIfGone(GetUser(transaction), path, type);
    return error;
  }
};

class DBRemoteLock final : public LockCall {
public:
  DBRemoteLock(DBLockUser const& user, std::int32_t file) : LockCall(user, 60, 2085, file) {}
  using LockCall::LockCall;

  DBError Call(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path, std::uint32_t timeout,
               DBLockArgs const* args) {
    Waiter waiter(user, args ? args->GetModCount() : nullptr);
    ResetCallPush();
    Push(waiter.GetNumber());
    Push(timeout);
    Push(std::uint8_t{waiter.WantsModCount()});
    Push(path->GetKey());
    Push(waiter.WantsModCount() ? path->GetHostFileId() : 0);
    Push(path->GetHostFileId());
    Push(user.GetTransactionId());
    Push(static_cast<std::uint16_t>(type));
    if (Send() != 0) return kErrorHostLost;
    bool const hasToWait = !waiter.Take(*this);
    if (HasFailed()) return kErrorHostLost;  // refused: nobody will ever say more
    std::int32_t const file = path->GetHostFileId();
    if (!hasToWait) DBHostedFile::FollowEdits(GetConnection(), file, PopEdits(*this));
    if (waiter.Wait(timeout) || waiter.GiveUp(path)) {
      // What others have changed until then may come later than the word that he has it.
      if (hasToWait) DBHostedFile::HearNews(GetConnectionPtr(), user.GetSessionId(), file);
      return waiter.GetError(type, path);
    }
    // One that is granted now would stay for nobody.
    if (user.GetConnection()->IsConnected())
      static_cast<void>(DBLockRemote::Get().Unlock(type, user, path, {}));
    return waiter.GetError(type, path);
  }

  bool Perform() override {
    auto const type = Pop<std::uint16_t>();
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    Pop<std::uint32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    bool const wantsCount = Pop<std::uint8_t>() != 0;
    auto const timeout = Pop<std::uint32_t>();
    auto const waiter = Pop<std::uint64_t>();
    HBKey<255> count(KNull);
    DBLockArgs args(file, wantsCount ? &count : nullptr);
    DBLockPathPtr const path = DBLock::MakePath(file, key, 0);
    DBError error = CheckRight(file, type, path->GetKey(), wantsCount);
    if (error == 0) {
      auto const wanted = static_cast<DBLockType>(type);
      error = LockForGuest(wanted, path, transaction, timeout, [&](std::uint32_t patience) {
        return DBLockMgr::Get().LocalLockNonBlocking(wanted, kDBLockNone, GetUser(transaction), path, &args,
                                                     patience, waiter);
      });
    }
    ResetPerformPush();
    std::shared_ptr<NetHostInternalFileUser> const locked = error == 0 ? FindSharedFile(*this) : nullptr;
    PushEdits(*this, locked ? locked->GetMainFile() : nullptr);
    PushResult(error);
    if (error == 0 && wantsCount) Push(count);
    Push(static_cast<std::uint16_t>(error.GetCode()));
    return true;
  }
};

class DBRemoteUpgrade final : public LockCall {
public:
  DBRemoteUpgrade(DBLockUser const& user, std::int32_t file) : LockCall(user, 61, 80, file) {}
  using LockCall::LockCall;

  DBError Call(DBLockType from, DBLockType to, DBLockUser const& user, DBLockPathPtr const& path,
               std::uint32_t timeout) {
    Waiter waiter(user, nullptr);
    ResetCallPush();
    Push(waiter.GetNumber());
    Push(timeout);
    Push(path->GetKey());
    Push(path->GetHostFileId());
    Push(user.GetTransactionId());
    Push(static_cast<std::uint16_t>(to));
    Push(static_cast<std::uint16_t>(from));
    if (Send() != 0) return kErrorHostLost;
    auto const result = Pop<std::uint16_t>();
    if (HasFailed()) return kErrorHostLost;
    if (result != kWaits) return result;
    if (!waiter.Wait(timeout)) waiter.GiveUp(path);
    return waiter.GetError(to, path).GetCode();
  }

  bool Perform() override {
    auto const from = Pop<std::uint16_t>();
    auto const to = Pop<std::uint16_t>();
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    auto const timeout = Pop<std::uint32_t>();
    auto const waiter = Pop<std::uint64_t>();
    bool const isUpgrade = from < kDBLockTypes && to < kDBLockTypes &&
                           !IsGuestReading(static_cast<DBLockType>(to)) &&
                           DBLockGroupOf(static_cast<DBLockType>(from), static_cast<DBLockType>(to)) == to;
    DBLockPathPtr const path = DBLock::MakePath(file, key, 0);
    DBError error = isUpgrade ? CheckRight(file, to, path->GetKey(), true) : DBError(kErrorFileClosed);
    if (error == 0) {
      auto const wanted = static_cast<DBLockType>(to);
      error = LockForGuest(wanted, path, transaction, timeout, [&](std::uint32_t patience) {
        return DBLockMgr::Get().LocalUpgradeNonBlocking(static_cast<DBLockType>(from), wanted,
                                                        GetUser(transaction), path, patience, waiter);
      });
    }
    ResetPerformPush();
    Push(static_cast<std::uint16_t>(error.GetCode()));
    return true;
  }
};

class DBRemoteUnlock final : public LockCall {
public:
  DBRemoteUnlock(DBLockUser const& user, std::int32_t file) : LockCall(user, 62, 76, file) {}
  using LockCall::LockCall;

  DBError Call(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path, DBLockArgs const& args) {
    ResetCallPush();
    Push(args.GetNotifyAddr().GetSessionId());
    Push(args.GetNotifyMask());
    Push(path->GetKey());
    Push(path->GetHostFileId());
    Push(user.GetTransactionId());
    Push(static_cast<std::uint16_t>(type));
    return Send() != 0 ? kErrorHostLost : 0;
  }

  bool Perform() override {
    auto type = static_cast<DBLockType>(Pop<std::uint16_t>());
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    auto const code = Pop<std::uint32_t>();
    auto const session = Pop<std::uint32_t>();
    DBLockUser const user = GetUser(transaction);
    DBLockPathPtr const path = DBLock::MakePath(file, key, 0);
    RefCountedObjPtr<NetGuestFile> const guest = IsAllowed(file) ? FindGuest(*this) : nullptr;
    if (guest && type == kDBLockNone) {
      DBLockMgr::Get().LocalEndWait(user, path);
    } else if (guest) {
      guest->GiveBack(transaction, [&] {
        if (type == kDBLockAny) type = DBLockMgr::Get().FindLock(user, path, type);
        DBLockArgs const args(DBMesgAddr(session, &GetConnection()), MayTell(code) ? code : 0);
        if (type != kDBLockNone && type < kDBLockTypes)
          static_cast<void>(DBLockMgr::Get().LocalUnlock(user, path, type, &args));
      });
    }
    ResetPerformPush();
    return true;
  }
};

class DBRemoteRequestNotification final : public LockCall {
public:
  DBRemoteRequestNotification(DBLockUser const& user, std::int32_t file) : LockCall(user, 63, 72, file) {}
  using LockCall::LockCall;

  DBError Call(DBLockPathPtr const& path, DBLockArgs const& args) {
    ResetCallPush();
    Push(args.GetNotifyMask());
    Push(args.GetNotifyAddr().GetSessionId());
    Push(path->GetKey());
    Push(path->GetHostFileId());
    Push(path->GetClientFileId());
    if (Send() != 0) return kErrorHostLost;
    auto const result = Pop<std::uint16_t>();
    return HasFailed() ? kErrorHostLost : int{result};
  }

  bool Perform() override {
    auto const clientFile = Pop<std::int32_t>();
    auto const file = Pop<std::int32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    auto const session = Pop<std::uint32_t>();
    auto const mask = Pop<std::uint32_t>();
    DBLockPathPtr const path = DBLock::MakePath(file, key, clientFile);
    DBError error = kErrorFileClosed;
    if (!IsAllowed(file)) {
    } else if (DBLockMgr::Get().FindLock(GetUser(0), path, kDBLockN) != kDBLockNone) {
      error = 0;  // he hears of each change once, however often he asks
    } else if (!DBGuestLockCount::HasRoom(GetUser(0))) {
      error = kErrorOutOfMemory;
    } else {
      error = DBLockMgr::Get().LocalRequestNotification(
          GetUser(0), path, DBLockArgs(DBMesgAddr(session, &GetConnection()), mask));
      if (error == 0) DropLockIfGone(GetUser(0), path, kDBLockN);
    }
    ResetPerformPush();
    Push(static_cast<std::uint16_t>(error.GetCode()));
    return true;
  }
};

class DBRemoteKillAllLocks final : public LockCall {
public:
  DBRemoteKillAllLocks(DBLockUser const& user, std::int32_t file) : LockCall(user, 65, 29, file) {}
  using LockCall::LockCall;

  DBError Call(DBLockUser const& user, std::int32_t file, bool anyTransaction) {
    ResetCallPush();
    Push(file);
    Push(user.GetTransactionId());
    Push(std::uint8_t{anyTransaction});
    return Send() != 0 ? kErrorHostLost : 0;
  }

  bool Perform() override {
    bool const anyTransaction = Pop<std::uint8_t>() != 0;
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    RefCountedObjPtr<NetGuestFile> const guest = IsAllowed(file) ? FindGuest(*this) : nullptr;
    if (guest && anyTransaction) {
      NetGuestFile::Turn const turn(*guest);  // as when he goes: what is under way may rely on any of them
      DBLockMgr::Get().LocalKillAllLocks(GetUser(transaction), file, true);
      guest->GetGivenRows().Clear();
    } else if (guest) {
      guest->GiveBack(transaction, [&] {
        DBLockMgr::Get().LocalKillAllLocks(GetUser(transaction), file, false);
        guest->GetGivenRows().Drop(transaction);
      });
    }
    ResetPerformPush();
    return true;
  }
};

// From a host to the guest whose request had to wait.
class DBRemoteLockFinished final : public LockCall {
public:
  explicit DBRemoteLockFinished(DBLockContinuation const& continuation)
      : LockCall(continuation.GetUser(), 66, 193 + 4 * kMostNames, 0) {}
  using LockCall::LockCall;

  void Call(DBError const& error, DBLockContinuation const& continuation) {
    ResetCallPush();
    PushResult(error);
    if (HBAbstractKey const* const count = continuation.GetModCount(); error == 0 && count) Push(*count);
    Push(static_cast<std::uint16_t>(error.GetCode()));
    Push(continuation.GetClientLockBlock());
    static_cast<void>(SendOn());  // the same thread tells all of them
  }

  bool Perform() override {
    Waiter::Finish(*this);
    ResetPerformPush();
    return true;
  }
};

class DBRemoteNotifyConflict final : public LockCall {
public:
  DBRemoteNotifyConflict(DBLockUser const& user, std::int32_t file) : LockCall(user, -67, 1604, file) {}
  using LockCall::LockCall;

  DBError Call(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type, std::uint32_t code,
               DBNotifyPkg const& package) {
    ResetCallPush();
    Push(path->GetKey());
    Push(path->GetHostFileId());
    Push(user.GetTransactionId());
    Push(static_cast<std::uint16_t>(type));
    PushNews(code, package, kMostText);
    return Send() != 0 ? kErrorHostLost : 0;
  }

  bool Perform() override {
    DBNotifyPkg package;
    std::uint32_t const code = PopNews(package);
    auto const type = static_cast<DBLockType>(Pop<std::uint16_t>());
    auto const transaction = Pop<std::uint32_t>();
    auto const file = Pop<std::int32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    if (IsAllowed(file) && type < kDBLockTypes && MayTell(code))
      DBLockMgr::Get().LocalNotifyOfConflict(GetUser(transaction), DBLock::MakePath(file, key, 0), type, code,
                                             package);
    ResetPerformPush();
    return true;
  }

private:
  static constexpr std::uint32_t kMostText = 600;
};

class DBRemoteNotify final : public LockCall {
public:
  DBRemoteNotify(DBLockUser const& user, std::int32_t file) : LockCall(user, -64, 1092, file) {}
  using LockCall::LockCall;

  DBError Call(HBAbstractKey const& key, std::uint32_t code, DBNotifyPkg const& package,
               DBMesgAddr const& from) {
    ResetCallPush();
    Push(key);
    Push(from.GetSessionId());
    Push(package.value);
    PushNews(code, package, kMostText);
    return Send() != 0 ? kErrorHostLost : 0;
  }

  bool Perform() override {
    DBNotifyPkg package;
    std::uint32_t const code = PopNews(package);
    Pop(package.value);
    auto const session = Pop<std::uint32_t>();
    HBKey<255> key(KNull);
    Pop(key);
    auto const file = static_cast<std::int32_t>(GetFileId());
    if (IsAllowed(file) && MayTell(code))
      DBLockMgr::Get().LocalNotify(DBLock::MakePath(file, key, 0), code, package,
                                   DBMesgAddr(session, &GetConnection()));
    ResetPerformPush();
    return true;
  }

private:
  static constexpr std::uint32_t kMostText = 400;
};

// --- As the lock manager knows them ------------------------------------------------------------------------

bool IsRecord(HBAbstractKey const& key) {
  HBKey<255> part(KNull);
  if (key.SubKeyCount() == 3) key.Extract(part, 2);
  return part == KItems && IsBaseTableKey(key);
}
bool AreAllRecords(HBAbstractKey const& key) {
  HBKey<255> part(KNull);
  if (key.SubKeyCount() == 2) key.Extract(part, 2);
  return part == KItems && IsBaseTableKey(key);
}

class RemoteLocks final : public DBLockRemote {
public:
  DBError Lock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path, std::uint32_t timeout,
               DBLockArgs const* args) override {
    constexpr std::uint32_t kPatience = 10;  // seconds
    DBError const error = Ask(type, user, path, timeout, args);
    if (error != kErrorLockConflict || type != kDBLockW || !IsRecord(path->GetKey())) return error;
    // It may be that nobody has the record, but somebody the whole table for a moment, to read it as one.
    HBKey<255> records(path->GetKey());
    records.TruncateLast();
    DBLockPathPtr const table = DBLock::MakePath(path->GetHostFileId(), records, path->GetClientFileId());
    if (Ask(kDBLockIW, user, table, kPatience, nullptr) != 0) return error;
    DBError const second = Ask(type, user, path, timeout, args);
    static_cast<void>(Unlock(kDBLockIW, user, table, {}));
    return second;
  }
  DBError Upgrade(DBLockType from, DBLockType to, DBLockUser const& user, DBLockPathPtr const& path,
                  std::uint32_t timeout) override {
    return AskAgain(timeout, true, [&] {
      return DBRemoteUpgrade(user, path->GetHostFileId()).Call(from, to, user, path, timeout);
    });
  }
  DBError Unlock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                 DBLockArgs const& args) override {
    return DBRemoteUnlock(user, path->GetHostFileId()).Call(type, user, path, args);
  }
  DBError RequestNotification(DBLockUser const& user, DBLockPathPtr const& path,
                              DBLockArgs const& args) override {
    return DBRemoteRequestNotification(user, path->GetHostFileId()).Call(path, args);
  }
  DBError Notify(DBLockFileUser const& fileUser, HBAbstractKey const& key, std::uint32_t code,
                 DBNotifyPkg const& package, DBMesgAddr const& from) override {
    DBLockUser const user(fileUser.sessionId, 0, fileUser.connection.get(), false);
    return DBRemoteNotify(user, fileUser.hostFileId).Call(key, code, package, from);
  }
  DBError NotifyOfConflict(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
                           std::uint32_t code, DBNotifyPkg const& package) override {
    return DBRemoteNotifyConflict(user, path->GetHostFileId()).Call(user, path, type, code, package);
  }
  DBError KillAllLocks(DBLockUser const& user, std::int32_t file, bool anyTransaction) override {
    if (file != 0) return DBRemoteKillAllLocks(user, file).Call(user, file, anyTransaction);
    // In all files: a host goes by the login to each. None is held meanwhile, or others could not close theirs.
    std::set<std::int32_t> files;
    {
      std::vector<std::shared_ptr<DBFileUser>> fileUsers;
      DBSession::VisitSession(user.GetSessionId(),
                              [&](DBSession& session) { fileUsers = session.GetFileUserListCopy(); });
      for (std::shared_ptr<DBFileUser> const& fileUser : fileUsers) {
        DBFile const* const each = fileUser->GetMainFile();
        if (each && each->GetConnection() == user.GetConnection())
          files.insert(each->GetRemoteSerialNumber());
      }
    }
    DBError error;
    for (std::int32_t const each : files) {
      DBError const failure = DBRemoteKillAllLocks(user, each).Call(user, each, anyTransaction);
      if (error == 0) error = failure;
    }
    return error;
  }
  void LockFinished(DBError const& error, DBLockContinuation const& continuation) override {
    if (error == 0) DropLockIfGone(continuation.GetUser(), continuation.GetPath(), continuation.GetType());
    DBRemoteLockFinished(continuation).Call(error, continuation);
  }
  void CancelLostWaiters() override { Waiter::CancelLost(); }
  void AskAfter(DBLockUser const& guest) override { guest.GetConnection()->CheckIfSilent(); }

private:
  // Who has a record, or edits definitions, may do so for long, and nobody waits for him. But all records of a table are mostly free soon.
  static DBError Ask(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                     std::uint32_t timeout, DBLockArgs const* args) {
    return AskAgain(timeout, type != kDBLockW || AreAllRecords(path->GetKey()), [&] {
      return DBRemoteLock(user, path->GetHostFileId()).Call(type, user, path, timeout, args);
    });
  }
  // The host keeps no thread waiting. Where he can't wait without one he refuses, and is asked again.
  static DBError AskAgain(std::uint32_t timeout, bool isShort, std::function<DBError()> const& ask) {
    constexpr int kPause = 20;  // milliseconds
    constexpr int kWaitForLock = 3;
    Task task(kWaitForLock, Task::kCancellable, 0, 0);
    MicroTick const start = MicroTick::CurrentTick();
    for (;;) {
      DBError const error = ask();
      if (error != kErrorLockConflict || !isShort || start.DiffCurrentMicroSecs() / 1000000 >= timeout)
        return error;
      if (!task.Continue()) return DBError(task.GetError());
      Thread::Sleep(kPause);
    }
  }
};

}  // namespace

void DropLockIfGone(DBLockUser const& guest, DBLockPathPtr const& path, DBLockType type) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host || !host->GetIndex().Find({guest.GetConnection(), guest.GetSessionId(), path->GetHostFileId()}))
    static_cast<void>(DBLockMgr::Get().LocalUnlock(guest, path, type, nullptr));
}

void InstallRemoteLocks() {
  static auto& locks = *new RemoteLocks;
  DBLockRemote::Install(&locks);
  RCNetworkStack& network = RCNetworkStack::Get();
  network.Register<DBRemoteLock>(60, "Lock");
  network.Register<DBRemoteRequestNotification>(63, "Request Notification");
  network.Register<DBRemoteUpgrade>(61, "Upgrade");
  network.Register<DBRemoteUnlock>(62, "Unlock");
  network.Register<DBRemoteNotify>(-64, "Notify");
  network.Register<DBRemoteNotifyConflict>(-67, "NotifyOfConflict");
  network.Register<DBRemoteKillAllLocks>(65, "Kill All Locks");
  network.Register<DBRemoteLockFinished>(66, "Lock Finished");
}

}  // namespace Velmar
