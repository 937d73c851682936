#include <gtest/gtest.h>

#include <array>
#include <barrier>
#include <functional>
#include <random>
#include <thread>
#include <utility>

#include "LockSessions.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBLockError.h"

namespace Velmar {
namespace {

constexpr std::uint32_t kForever = 0xFFFFFFFF;

struct DBLockThreadsTest : LockTestBase {
  // A request on a thread of its own; the result is there once it has been joined.
  struct Request {
    int result = -1;
    std::jthread thread;
    int Join() {
      thread.join();
      return result;
    }
  };
  void Ask(Request& request, DBLockUser const& user, DBLockPathPtr const& path, DBLockType type,
           std::uint32_t timeout = kForever) {
    request.thread =
        std::jthread([&, path, type, timeout] { request.result = Lock(user, path, type, timeout); });
    WaitUntilAsked(user, path, type);
  }
};

TEST_F(DBLockThreadsTest, WaitsForOthersInTurn) {
  ASSERT_EQ(Lock(anna, Record(7), kDBLockR), 0);
  Request ofBen;
  Ask(ofBen, ben, Record(7), kDBLockX);
  DBLockError ahead(0);
  ASSERT_TRUE(ahead.Retrieve(locks.Lock(kDBLockR, cleo, Record(7), 0, nullptr)));
  EXPECT_EQ(ahead.GetUserNameList(), u"user 2 (account)") << "stands behind the one who waits";
  EXPECT_EQ(Lock(anna, Record(7), kDBLockW), 0) << "is waited for anyway";
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockW), 0);
  DBLockUser const annasOther(1, 5, nullptr);  // as an edit of the schema has, for each catalog
  EXPECT_EQ(Lock(annasOther, Record(7), kDBLockR), 0) << "her session is waited for anyway";
  EXPECT_EQ(Unlock(annasOther, Record(7), kDBLockR), 0);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockR), 0);
  EXPECT_EQ(ofBen.Join(), 0);

  // On a level above, behind those who hold records.
  Request ofAnna, ofCleo;
  Ask(ofAnna, anna, Table(), kDBLockX);
  ofCleo.thread = std::jthread([&] { ofCleo.result = Lock(cleo, Record(9), kDBLockW, kForever); });
  EXPECT_EQ(Unlock(ben, Record(7), kDBLockX), 0);
  EXPECT_EQ(ofAnna.Join(), 0);
  EXPECT_EQ(Lock(ben, Record(8), kDBLockR), 8003);
  EXPECT_EQ(Unlock(anna, Table(), kDBLockX), 0);
  EXPECT_EQ(ofCleo.Join(), 0);
  EXPECT_EQ(Unlock(cleo, Record(9), kDBLockW), 0);
  ExpectNothingLeft(File());
}

// Anna changes a record that others read, and wants to store it: she waits until the last of them has gone.
// One window of a thread waits, and its user goes on in another one.
TEST_F(DBLockThreadsTest, NobodyWaitsBehindHisOwnThread) {
  struct Window : TaskHandler {
    bool Continue(Task&) override {
      if (!std::exchange(isAsked, true)) result = goOn();
      return false;
    }
    std::function<int()> goOn;
    bool isAsked = false;
    int result = -1;
  } window;
  ASSERT_EQ(Lock(anna, Record(7), kDBLockR), 0);
  window.goOn = [&] { return Lock(cleo, Record(7), kDBLockR, kForever); };
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockX, kForever), 1);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(window.result, 0);
  EXPECT_EQ(Unlock(cleo, Record(7), kDBLockR), 0);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockR), 0);
  ExpectNothingLeft(File());
}

TEST_F(DBLockThreadsTest, AnUpgradeOutlastsSeveralReaders) {
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  ASSERT_EQ(Lock(ben, Record(7), kDBLockR), 0);
  ASSERT_EQ(Lock(cleo, Record(7), kDBLockR), 0);
  int result = -1;
  std::jthread upgrade(
      [&] { result = locks.Upgrade(kDBLockW, kDBLockX, anna, Record(7), kForever).GetCode(); });
  WaitUntilAsked(anna, Record(7), kDBLockX);
  EXPECT_EQ(Unlock(ben, Record(7), kDBLockR), 0);
  EXPECT_EQ(locks.FindLock(anna, Record(7), kDBLockX), kDBLockX);
  EXPECT_EQ(Unlock(cleo, Record(7), kDBLockR), 0);
  upgrade.join();
  EXPECT_EQ(result, 0);
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockX), 0);
  ExpectNothingLeft(File());
}

TEST_F(DBLockThreadsTest, EachWaitEndsWithItsOwnError) {
  ASSERT_EQ(Lock(anna, Record(7), kDBLockX), 0);
  DBError const late = locks.Lock(kDBLockR, ben, Record(7), 1, nullptr);
  DBLockError conflict(0);
  ASSERT_TRUE(conflict.Retrieve(late));
  EXPECT_EQ(conflict.GetCode(), 8003);
  EXPECT_EQ(conflict.GetUserNameList(), u"user 1 (account)");

  int cancelled = -1;
  TaskHandler handler;
  std::jthread thread([&] {
    Thread::CurrentThread()->SetTaskHandler(&handler);
    cancelled = Lock(ben, Record(7), kDBLockR, kForever);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
  });
  WaitUntilAsked(ben, Record(7), kDBLockR);
  handler.SetTerminated(true);
  thread.join();
  EXPECT_EQ(cancelled, 1);

  Request killed, killedAbove;
  Ask(killed, ben, Record(7), kDBLockR);
  Ask(killedAbove, ben, Table(), kDBLockX);
  locks.KillAllLocks(ben, 1, false);
  EXPECT_EQ(killed.Join(), 8002);
  EXPECT_EQ(killedAbove.Join(), 8002);

  // Someone who begins to change the record sends away those who wanted it for themselves.
  ASSERT_EQ(Unlock(anna, Record(7), kDBLockX), 0);
  ASSERT_EQ(Lock(anna, Record(7), kDBLockR), 0);
  ASSERT_EQ(Lock(cleo, Record(7), kDBLockR), 0);
  Request rejected;
  Ask(rejected, ben, Record(7), kDBLockX);
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  EXPECT_EQ(Unlock(cleo, Record(7), kDBLockR), 0);
  EXPECT_EQ(rejected.Join(), 8003);
  locks.KillAllLocks();
  ExpectNothingLeft(File());
}

// The table goes when the last of them has let go of it.
TEST_F(DBLockThreadsTest, TheEngineStopsUnderThoseWhoWait) {
  for (int round = 0; round < 50; ++round) {
    auto manager = std::make_unique<DBLockMgr>();
    ASSERT_EQ(manager->Lock(kDBLockX, anna, Record(7), 0, nullptr), 0);
    std::vector<std::jthread> threads;
    std::atomic<int> cancelled{0};
    for (std::uint32_t i = 2; i < 6; ++i) {
      DBLockUser const user(i, i, nullptr);
      threads.emplace_back(
          [&, user] { cancelled += manager->Lock(kDBLockX, user, Record(7), kForever, nullptr) == 8002; });
      while (manager->FindLock(user, Record(7), kDBLockX) == kDBLockNone) std::this_thread::yield();
    }
    manager.reset();
    threads.clear();
    EXPECT_EQ(cancelled, 4);
  }
}

// A host serves its guests on a few threads, which must not wait.
TEST_F(DBLockThreadsTest, GuestsWaitInTheBackground) {
  RCConnection connection;
  DBLockUser const guest(7, 7, &connection, true);
  auto const ask = [&](DBLockPathPtr const& path, DBLockType type, std::uint32_t timeout,
                       std::uint64_t request) {
    return locks.LocalLockNonBlocking(type, kDBLockNone, guest, path, nullptr, timeout, request).GetCode();
  };
  EXPECT_EQ(ask(Record(7), kDBLockR, 5, 1), 0);
  ASSERT_EQ(Lock(anna, Record(8), kDBLockX), 0);
  EXPECT_EQ(ask(Record(8), kDBLockR, 5, 2), 8003) << "only the file is waited for";
  EXPECT_EQ(ask(File(), kDBLockR, 1, 3), 8001);
  EXPECT_EQ(guests.WaitFor(3), 8003);
  EXPECT_EQ(ask(File(), kDBLockR, kForever, 4), 8001);
  ASSERT_EQ(Unlock(anna, Record(8), kDBLockX), 0);
  EXPECT_EQ(guests.WaitFor(4), 0);
  ASSERT_EQ(Unlock(guest, File(), kDBLockR), 0);

  // The rest of the way is gone in the background too, and an upgrade gives back what it replaces.
  ASSERT_EQ(Lock(anna, File(), kDBLockR), 0);
  EXPECT_EQ(locks.LocalUpgradeNonBlocking(kDBLockR, kDBLockW, guest, Record(7), kForever, 5).GetCode(), 8001);
  ASSERT_EQ(Unlock(anna, File(), kDBLockR), 0);
  EXPECT_EQ(guests.WaitFor(5), 0);
  EXPECT_EQ(locks.FindLock(guest, Record(7), kDBLockAny), kDBLockW);
  EXPECT_EQ(Lock(ben, Record(7), kDBLockW), 8003);

  // A guest who goes away while waiting.
  locks.KillAllLocks(guest, 0, true);
  ASSERT_EQ(Lock(anna, File(), kDBLockRR), 0);
  EXPECT_EQ(ask(Table(), kDBLockW, kForever, 6), 8003) << "refused at once";
  EXPECT_EQ(Unlock(anna, File(), kDBLockRR), 0);
  ASSERT_EQ(Lock(anna, File(), kDBLockR), 0);
  EXPECT_EQ(ask(Table(), kDBLockW, kForever, 7), 8001);
  connection.connected = false;
  locks.GarbageCollect();
  EXPECT_EQ(guests.WaitFor(7), 8002);
  ASSERT_EQ(Unlock(anna, File(), kDBLockR), 0);
  ExpectNothingLeft(File());

  // One that still waits when the engine stops.
  connection.connected = true;
  ASSERT_EQ(Lock(anna, File(), kDBLockX), 0);
  EXPECT_EQ(ask(File(), kDBLockR, kForever, 8), 8001);
  locks.Shutdown();
  EXPECT_EQ(connection.references, 1) << "the guest's own";
}

// Anna's commit has changed a file here, and goes on at another host. Somebody there waits to copy his file, or to build an index, and that
// waits for a commit which comes here next.
TEST_F(DBLockThreadsTest, GuestsPassThoseWhomOthersKeepOff) {
  struct {
    DBLockType commits;
    DBLockType waits;
  } const cases[] = {{kDBLockIX, kDBLockR}, {kDBLockR, kDBLockX}};
  RCConnection connection;
  DBLockUser const guest(7, 7, &connection, true);
  DBLockUser const later(8, 8, &connection, true);
  for (auto const& [commits, waits] : cases) {
    SCOPED_TRACE(waits);
    ASSERT_EQ(Lock(anna, File(), commits), 0);
    Request other;
    Ask(other, ben, File(), waits);
    EXPECT_EQ(Lock(cleo, File(), commits), 8003);
    EXPECT_EQ(Lock(guest, File(), commits), 0);
    EXPECT_EQ(Unlock(anna, File(), commits), 0);
    EXPECT_EQ(Lock(later, File(), commits), 8003) << "now it is his turn";
    EXPECT_EQ(Unlock(guest, File(), commits), 0);
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Unlock(ben, File(), waits), 0);
    ExpectNothingLeft(File());
  }

  // Nobody but guests keeps her from storing a record.
  ASSERT_EQ(Lock(anna, Record(7), kDBLockW), 0);
  ASSERT_EQ(Lock(guest, Record(7), kDBLockR), 0);
  std::jthread upgrade(
      [&] { EXPECT_EQ(locks.Upgrade(kDBLockW, kDBLockX, anna, Record(7), 90).GetCode(), 0); });
  WaitUntilAsked(anna, Record(7), kDBLockX);
  EXPECT_EQ(Lock(later, Record(7), kDBLockR), 8003);
  EXPECT_EQ(Unlock(guest, Record(7), kDBLockR), 0);
  upgrade.join();
  EXPECT_EQ(Unlock(anna, Record(7), kDBLockX), 0);
  ExpectNothingLeft(File());
}

// Threads lock records, tables and files at random and in any order, while each checks on its own books that
// nobody else has what it holds. Run it for long with --gtest_repeat.
TEST_F(DBLockThreadsTest, ManyUsersNeverHoldConflictingLocks) {
  constexpr int kThreads = 8, kRounds = 20000, kTables = 2, kRecords = 6;
  enum Use : int { kRead, kWrite, kExclusive, kUses };
  struct Books {
    std::atomic<int> uses[kUses]{};
  };
  std::array<std::array<Books, kRecords>, kTables> books;
  std::atomic<int> conflicts{0}, granted{0}, refused{0}, otherErrors{0};

  std::barrier start(kThreads);
  auto const work = [&](std::uint32_t seed) {
    std::mt19937 random(seed);
    auto const pick = [&](int count) { return static_cast<int>(random() % count); };
    DBLockUser const user(seed, 1, nullptr);
    std::array<std::array<std::array<int, kUses>, kRecords>, kTables> mine{};
    struct Held {
      DBLockPathPtr path;
      DBLockType type;
      int table, record;  // -1: all
      Use use;
    };
    std::vector<Held> held;
    auto const forEachRecord = [&](Held const& lock, auto&& visit) {
      for (int t = 0; t < kTables; ++t) {
        for (int r = 0; r < kRecords; ++r) {
          if ((lock.table < 0 || lock.table == t) && (lock.record < 0 || lock.record == r)) visit(t, r);
        }
      }
    };
    start.arrive_and_wait();
    for (int round = 0; round < kRounds; ++round) {
      while (!held.empty() && (held.size() == 3 || pick(2))) {
        std::swap(held[pick(static_cast<int>(held.size()))], held.back());
        Held const& lock = held.back();
        forEachRecord(lock, [&](int t, int r) {
          --mine[t][r][lock.use];
          --books[t][r].uses[lock.use];
        });
        if (Unlock(user, lock.path, lock.type) != 0) ++otherErrors;
        held.pop_back();
      }
      int const level = pick(20);
      Held lock{nullptr, kDBLockR, level == 0 ? -1 : pick(kTables), level < 3 ? -1 : pick(kRecords), kRead};
      lock.path = lock.table < 0    ? File()
                  : lock.record < 0 ? Table(0x81 + lock.table)
                                    : Record(lock.record, 0x81 + lock.table);
      lock.use = static_cast<Use>(pick(kUses));
      lock.type = std::array{kDBLockR, kDBLockW, kDBLockX}[lock.use];
      // A few wait, so that some of them wait for each other.
      int const result = Lock(user, lock.path, lock.type, pick(100) == 0 ? 1 : 0);
      if (result != 0) {
        ++(result == 8003 ? refused : otherErrors);
        continue;
      }
      ++granted;
      forEachRecord(lock, [&](int t, int r) {
        ++mine[t][r][lock.use];
        ++books[t][r].uses[lock.use];
        auto const others = [&](Use use) { return books[t][r].uses[use] != mine[t][r][use]; };
        if (others(kExclusive) || (lock.use != kRead && others(kWrite)) ||
            (lock.use == kExclusive && others(kRead))) {
          ++conflicts;
        }
      });
      held.push_back(lock);
      if (pick(8) == 0) std::this_thread::yield();
    }
    for (Held const& lock : held) forEachRecord(lock, [&](int t, int r) { --books[t][r].uses[lock.use]; });
    locks.KillAllLocks(user, 0, false);
  };
  {
    std::vector<std::jthread> threads;
    for (std::uint32_t i = 1; i <= kThreads; ++i) threads.emplace_back(work, i);
  }
  EXPECT_EQ(conflicts, 0);
  EXPECT_EQ(otherErrors, 0);
  EXPECT_GT(granted, kThreads * kRounds / 10);
  EXPECT_GT(refused, 0);
  ExpectNothingLeft(File());
}

}  // namespace
}  // namespace Velmar
