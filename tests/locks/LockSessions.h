#pragma once

#include <condition_variable>
#include <mutex>
#include <vector>

#include "vaultine/locks/DBLockContinueThread.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

class RCConnection {
public:
  std::atomic<int> references{0};
  std::atomic<bool> connected{true};
};

class DBFileUser {
public:
  DBLockFileUser described;
};

class TestConnections : public RCConnectionAccess {
public:
  void AddReference(RCConnection& connection) noexcept override { ++connection.references; }
  void ReleaseReference(RCConnection& connection) noexcept override { --connection.references; }
  bool IsConnected(RCConnection const& connection) override { return connection.connected; }
  std::uint32_t GetTransactionCount(RCConnection const&, std::uint32_t) override { return 0; }
  std::uint32_t GetConnectionId(RCConnection const&) override { return 1; }
  unistring GetRemoteName(RCConnection const&) override { return u"guest"; }
  void Tell(RCConnection&, std::uint32_t, std::unique_ptr<unsigned char[]>, std::uint32_t) override {}
  void Disconnect(RCConnection&) override {}
  void SetStandbyAddress(RCConnection&, unistring const&) override {}
};

// Stands for the floors above the lock manager: names sessions by their numbers and keeps what they are told.
class TestSessions : public DBLockSessions {
public:
  struct Message {
    std::uint32_t session;
    std::uint32_t code;
    std::int32_t file;
    bool operator==(Message const&) const = default;
  };

  DBLockFileUser Describe(DBFileUser const& fileUser) override { return fileUser.described; }
  bool GetHolderNames(DBLockUser const& user, std::int32_t, unistring& name, unistring& account) override {
    name = u"user " + unistring::FromASCII(std::to_string(user.GetSessionId()));
    account = u"account";
    return true;
  }
  void SendMesg(DBMesg const& message) override {
    std::lock_guard lock(mutex);
    messages.push_back({message.SendTo().GetSessionId(), message.AttnCode(), message.GetFileId()});
    lastMesg = message;
  }
  std::vector<Message> Take() {
    std::lock_guard lock(mutex);
    return std::exchange(messages, {});
  }

  std::mutex mutex;
  std::vector<Message> messages;
  DBMesg lastMesg;
};

// Keeps what guests are told of requests that had to wait.
class TestGuests : public DBLockRemote {
public:
  void LockFinished(DBError const& error, DBLockContinuation const& continuation) override {
    std::lock_guard lock(mutex);
    outcomes.emplace_back(continuation.GetClientLockBlock(), error.GetCode());
    told.notify_all();
  }
  int WaitFor(std::uint64_t request) {
    std::unique_lock lock(mutex);
    for (;; told.wait(lock)) {
      for (auto const& [block, code] : outcomes) {
        if (block == request) return code;
      }
    }
  }

  std::mutex mutex;
  std::condition_variable told;
  std::vector<std::pair<std::uint64_t, int>> outcomes;
};

// One file with a table of records.
struct LockTestBase : testing::Test {
  LockTestBase() {
    RCConnectionAccess::Install(connections);
    DBLockSessions::Install(&sessions);
    DBLockRemote::Install(&guests);
  }
  ~LockTestBase() override {
    DBLockSessions::Install(nullptr);
    DBLockRemote::Install(nullptr);
  }

  static DBLockPathPtr File(std::int32_t file = 1) { return DBLock::MakePath(file, KNull, 0); }
  static DBLockPathPtr Table(std::uint64_t table = 0x81, std::int32_t file = 1) {
    return DBLock::MakePath(file, HBSerialKey<5>(table), 0);
  }
  static DBLockPathPtr Record(std::uint64_t record, std::uint64_t table = 0x81, std::int32_t file = 1) {
    HBKey<31> key;
    key.Concat(HBSerialKey<5>(table), KItems, HBSerialKey<9>(record));
    return DBLock::MakePath(file, key, 0);
  }
  static DBLockPathPtr Field(std::uint64_t record, unsigned char field) {
    HBKey<31> key;
    key.Concat(Record(record)->GetKey(), HBKey<2>(field));
    return DBLock::MakePath(1, key, 0);
  }

  int Lock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type, std::uint32_t timeout = 0) {
    return locks.Lock(type, user, path, timeout, nullptr).GetCode();
  }
  int Unlock(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type) {
    return locks.Unlock(user, path, type, 0, DBMesgAddr::sNoAddress).GetCode();
  }
  // Until the request of another thread stands in the table; it may have been granted by then.
  void WaitUntilAsked(DBLockUser const& user, DBLockPathPtr const& path, DBLockType type) {
    while (locks.FindLock(user, path, type) == kDBLockNone) std::this_thread::yield();
  }
  void ExpectNothingLeft(DBLockPathPtr const& file) {
    DBLockUser const stranger(999, 999, nullptr);
    EXPECT_EQ(Lock(stranger, file, kDBLockX), 0);
    EXPECT_EQ(Unlock(stranger, file, kDBLockX), 0);
  }

  TestConnections connections;
  TestSessions sessions;
  TestGuests guests;
  DBLockMgr locks;
  DBLockUser const anna{1, 1, nullptr};
  DBLockUser const ben{2, 2, nullptr};
  DBLockUser const cleo{3, 3, nullptr};
};

}  // namespace Velmar
