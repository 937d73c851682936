#pragma once

#include <cstdint>

#include "DBError.h"
#include "HBKey.h"
#include "support/Unistring.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/DBLockPathObj.h"
#include "vaultine/locks/DBLockType.h"

namespace Velmar {

class DBFileUser;
class DBLockContinuation;
class DBLockArgs;
class DBLockUser;
class HBFile;

// What travels with a notification whose code is from 16 to 112, in place of a key.
struct DBNotifyPkg {
  unistring text1;
  unistring text2;
  std::int32_t value = 0;
};

// What the lock manager needs to know of a file user, who lives on a floor above.
struct DBLockFileUser {
  std::uint32_t sessionId = 0;
  RCConnectionPtr connection;     // to the host of its file
  std::int32_t hostFileId = 0;    // the file's number where its locks are kept; 0 without a file
  std::int32_t clientFileId = 0;  // its number here
  bool isHosted = false;
  bool isOpen = false;
  HBFile* tempFile = nullptr;
  std::uint32_t hostLogin = 0;  // see DBFileUser::GetHostLogin
};

// What the lock manager asks of the sessions and files that stand on it. They install their one instance
// while the library loads; until then nobody has a name and nobody is told anything.
class DBLockSessions {
public:
  static DBLockSessions& Get() noexcept { return *sInstance; }
  static void Install(DBLockSessions* sessions) noexcept { sInstance = sessions ? sessions : &sNobody; }
  virtual ~DBLockSessions() = default;

  virtual DBLockFileUser Describe(DBFileUser const& /*fileUser*/) { return {}; }
  virtual unistring GetDisplayName(DBFileUser const& /*fileUser*/) { return {}; }
  // Who holds a lock, as other users are told: the names of the user and of its account, with the kind of the
  // client behind the latter unless it is the usual one. False leaves both as they are.
  virtual bool GetHolderNames(DBLockUser const& /*user*/, std::int32_t /*fileId*/, unistring& /*name*/,
                              unistring& /*account*/) {
    return false;
  }
  virtual bool GetAccountName(DBLockUser const& /*user*/, std::int32_t /*fileId*/, unistring& /*account*/) {
    return false;
  }
  virtual void SendMesg(DBMesg const& /*message*/) {}                // to the session of its address
  virtual void ProcessNotifications(std::uint32_t /*sessionId*/) {}  // those that came with a host's answer
  // Transactions keep their locks on single records themselves until somebody asks for one. This brings it to
  // the lock manager, through Adopt; without a path, all of them.
  virtual void ShowRecordLocks(DBLockPathObj const* /*record*/) {}

private:
  static DBLockSessions sNobody;
  static inline DBLockSessions* sInstance = &sNobody;
};

// The operations of a guest on its host's locks, and the host's word to a guest whose request had to wait.
// Without a network each of them answers that the host can't be reached.
class DBLockRemote {
public:
  static DBLockRemote& Get() noexcept { return *sInstance; }
  static void Install(DBLockRemote* remote) noexcept { sInstance = remote ? remote : &sNoNetwork; }
  virtual ~DBLockRemote() = default;

  virtual DBError Lock(DBLockType, DBLockUser const&, DBLockPathPtr const&, std::uint32_t /*timeout*/,
                       DBLockArgs const*) {
    return kErrorHostLost;
  }
  virtual DBError Upgrade(DBLockType /*from*/, DBLockType /*to*/, DBLockUser const&, DBLockPathPtr const&,
                          std::uint32_t /*timeout*/) {
    return kErrorHostLost;
  }
  virtual DBError Unlock(DBLockType, DBLockUser const&, DBLockPathPtr const&, DBLockArgs const&) {
    return kErrorHostLost;
  }
  virtual DBError RequestNotification(DBLockUser const&, DBLockPathPtr const&, DBLockArgs const&) {
    return kErrorHostLost;
  }
  virtual DBError Notify(DBLockFileUser const&, HBAbstractKey const&, std::uint32_t /*code*/,
                         DBNotifyPkg const&, DBMesgAddr const& /*from*/) {
    return kErrorHostLost;
  }
  virtual DBError NotifyOfConflict(DBLockUser const&, DBLockPathPtr const&, DBLockType,
                                   std::uint32_t /*code*/, DBNotifyPkg const&) {
    return kErrorHostLost;
  }
  virtual DBError KillAllLocks(DBLockUser const&, std::int32_t /*fileId*/, bool /*anyTransaction*/) {
    return kErrorHostLost;
  }
  virtual void LockFinished(DBError const&, DBLockContinuation const&) {}
  virtual void CancelLostWaiters() {}  // ends the waits for hosts whose connection is gone
  // Others want what a guest has, who may have been killed: nobody tells as long as he is not called.
  virtual void AskAfter(DBLockUser const& /*guest*/) {}

private:
  static DBLockRemote sNoNetwork;
  static inline DBLockRemote* sInstance = &sNoNetwork;
};

}  // namespace Velmar
