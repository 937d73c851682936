#include <thread>

#include "Workers.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {
namespace {

using SleepingGuestsTest = WorkersTest;

// Two wait for a file that somebody has for himself, and the laptop of the first one falls asleep.
TEST_F(SleepingGuestsTest, KeepNobodyElseWaiting) {
  pid_t const host = StartWorker(folder.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    worker.Create("Shared.jkd12");
    worker.Expect(worker.Add(1) == 0 && worker.Add(2) == 0, "can't add");
    DBLock lock(DBLockUser(*worker.file, 1), DBLock::MakePath(*worker.file, KNull), kDBLockX);
    std::thread([&] {
      while (board.isDone == 0) ::usleep(1000);
      worker.Expect(lock.Lock(0) == 0, "can't lock");
      board.isDone = 2;
      while (board.isDone == 2) ::usleep(1000);
      worker.Expect(lock.Unlock(0) == 0, "can't unlock");
    }).detach();
    worker.Share(board);
  });
  ASSERT_TRUE(WaitUntil(host, [&] { return board.port > 0; }));
  auto const start = [&](std::uint64_t row) {
    return StartWorker(other.GetPath(), [&, row](Worker& worker) {
      worker.Start(false);
      worker.OpenAsGuest(board);
      HBKey<30> record;
      record.Concat(worker.Begin().GetBaseTableKey(), KItems, HBSerialKey<9>(row));
      ++board.answered;
      while (board.isDone != 2) ::usleep(1000);
      if (row == 2) ::usleep(300'000);
      ++board.answered;
      DBError const error = DBLockMgr::Get().Lock(kDBLockW, DBLockUser(*worker.file, 1),
                                                  DBLock::MakePath(*worker.file, record), 60, nullptr);
      worker.Expect(error == 0, "not locked", error.GetCode());
    });
  };
  pid_t const asleep = start(1);
  pid_t const awake = start(2);
  ASSERT_TRUE(WaitUntil(awake, [&] { return board.answered == 2; }));
  board.isDone = 1;
  ASSERT_TRUE(WaitUntil(awake, [&] { return board.answered == 4; }));
  ::usleep(300'000);
  ::kill(asleep, SIGSTOP);
  Tick const begin = Tick::CurrentTick();
  board.isDone = 3;
  EXPECT_EQ(WaitForProcess(awake), 0);
  EXPECT_LT(begin.DiffCurrentSecs(), 20u);
  KillProcess(asleep);
  KillProcess(host);
}

// His machine falls asleep while he puts changed fields into their place.
TEST_F(SleepingGuestsTest, CostNobodyElseTheFile) {
  pid_t const host = StartHost();
  pid_t const asleep = StartWorker(folder.GetPath(), [&](Worker& worker) {
    worker.Start(false);
    worker.OpenAsGuest(board);
    HBKey<15> fields(worker.Begin().GetBaseTableKey());
    fields.Append(KCatalog);
    DBLock lock(DBLockUser(*worker.file, 1), DBLock::MakePath(*worker.file, fields), kDBLockX);
    worker.Expect(lock.Lock(0) == 0, "can't lock");
    ++board.answered;
    for (;;) ::pause();
  });
  ASSERT_TRUE(WaitUntil(asleep, [&] { return board.answered == 1; }));
  ::kill(asleep, SIGSTOP);
  EXPECT_EQ(WaitForProcess(StartWorker(other.GetPath(),
                                       [&](Worker& worker) {
                                         worker.Start(false);
                                         worker.OpenAsGuest(board);
                                         DBError const error = worker.Add(7);
                                         worker.Expect(error == 0, "can't add", error.GetCode());
                                         worker.Expect(worker.ReadAll() == std::vector{7}, "can't read");
                                       })),
            0);
  KillProcess(asleep);
  KillProcess(host);
}

}  // namespace
}  // namespace Velmar
