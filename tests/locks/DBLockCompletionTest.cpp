#include <gtest/gtest.h>

#include <thread>

#include "../support/TestFolder.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "LockSessions.h"
#include "support/Task.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {
namespace {

struct Engine {
  Engine() { HBEngine::Startup(true, 4096, nullptr, false, false); }
  ~Engine() { HBEngine::Shutdown(); }
};

// A file with one table, whose rows have been numbered up to 10.
struct DBLockCompletionTest : Engine, LockTestBase {
  DBLockCompletionTest() : file(folder.Get("table.db")) {
    EXPECT_EQ(file.CreateOpen().GetCode(), 0);
    HBPosition table;
    EXPECT_TRUE(table.SetAnchor(&file, HBSerialKey<5>(0x81)));
    table.Put(KSerNum, HBSerialKey<9>(10));
    HBPosition rows(table, KItems);
    for (std::uint64_t const row : {1, 2, 3}) rows.PutNode(HBSerialKey<9>(row));
    HBKey<20> count;
    count.Concat(HBSerialKey<9>(1), KModCount);
    rows.Put(count, HBSerialKey<9>(77));
    count.Concat(HBSerialKey<9>(2), KModCount);
    rows.PutNode(count);
    id = file.GetSerialNumber();
  }
  ~DBLockCompletionTest() override {
    DBLockMgr::sMinDiskSpaceForWrites = 0;
    EXPECT_EQ(file.Close().GetCode(), 0);
  }

  TestFolder folder;
  HBFile file;
  std::int32_t id = 0;
};

TEST_F(DBLockCompletionTest, TellsTheStateOfWhatIsLocked) {
  struct {
    char const* what;
    DBLockPathPtr path;
    HBKey<20> count;
  } const cases[] = {
      {"a row with a count", Record(1, 0x81, id), HBSerialKey<9>(77)},
      {"a count without a value", Record(2, 0x81, id), KNull},
      {"a row without a count", Record(3, 0x81, id), KBegin},
      {"a row that was deleted", Record(9, 0x81, id), KNull},
      {"a row that never was", Record(11, 0x81, id), KEnd},
      {"a row of no table", Record(1, 0x82, id), KEnd},
      {"a table", Table(0x81, id), KBegin},
      {"no table", Table(0x82, id), KNull},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.what);
    HBKey<255> count(0x55);
    DBLockArgs const args(id, &count);
    ASSERT_EQ(locks.Lock(kDBLockR, anna, c.path, 0, &args).GetCode(), 0);
    EXPECT_EQ(count.KeyToText(), c.count.KeyToText());
    EXPECT_EQ(count, c.count);
  }
  HBKey<255> count(0x55);
  DBLockArgs const ofNoFile(id + 1000, &count);
  ASSERT_EQ(locks.Lock(kDBLockR, anna, Record(1, 0x81, id), 0, &ofNoFile).GetCode(), 0);
  EXPECT_EQ(count, HBKey<2>(0x55));
}

TEST_F(DBLockCompletionTest, RefusesChangesWhenTheDiskIsNearlyFull) {
  DBLockMgr::sMinDiskSpaceForWrites = UINT64_MAX;
  for (DBLockType const type : {kDBLockW, kDBLockXR, kDBLockRR}) {
    EXPECT_EQ(Lock(anna, Record(1, 0x81, id), type), 809);
    ExpectNothingLeft(File(id));
  }
  // Nor is there a need of room to go back from more to less.
  EXPECT_EQ(Lock(anna, Record(1, 0x81, id), kDBLockX), 0);
  EXPECT_EQ(locks.Upgrade(kDBLockX, kDBLockW, anna, Record(1, 0x81, id), 0), 0);
  EXPECT_EQ(Lock(ben, Record(1, 0x81, id), kDBLockR), 0);
  EXPECT_EQ(Unlock(ben, Record(1, 0x81, id), kDBLockR), 0);
  EXPECT_EQ(Unlock(anna, Record(1, 0x81, id), kDBLockW), 0);
  ExpectNothingLeft(File(id));
}

TEST_F(DBLockCompletionTest, OpensCatalogsForChange) {
  DBFileUser fileUser;
  fileUser.described = {1, nullptr, id, id, false, true, &file};
  std::unique_ptr<DBBundleLock> bundle, second;
  HBKey<255> count;
  ASSERT_EQ(DBBundleLock::Create(bundle, fileUser, KItems, kDBLockW, &count).GetCode(), 0);
  ASSERT_TRUE(bundle);
  bundle->GetPosition().PutNode(KItems);
  EXPECT_EQ(DBBundleLock::Create(second, fileUser, KItems, kDBLockW, nullptr).GetCode(), 8003);
  EXPECT_FALSE(second);
  TaskHandler stopped;
  stopped.SetTerminated(true);
  Thread::CurrentThread()->SetTaskHandler(&stopped);
  EXPECT_EQ(DBBundleLock::Await(second, fileUser, KItems, kDBLockW).GetCode(), 1);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(bundle->Upgrade(nullptr, kNoTimeLimit).GetCode(), 0);
  EXPECT_EQ(bundle->GetLock()->Type(), kDBLockX);
  DBLockMgr::sMinDiskSpaceForWrites = UINT64_MAX;
  bundle->Downgrade();
  EXPECT_EQ(bundle->GetLock()->Type(), kDBLockW);
  bundle.reset();
  ExpectNothingLeft(File(id));

  EXPECT_EQ(DBBundleLock::Create(bundle, fileUser, KItems, kDBLockX, nullptr).GetCode(), 809);
  fileUser.described.isOpen = false;
  EXPECT_EQ(DBBundleLock::Create(bundle, fileUser, KItems, kDBLockX, nullptr).GetCode(), 100);
  ExpectNothingLeft(File(id));
}

using DBLockCompletionThreadsTest = DBLockCompletionTest;

TEST_F(DBLockCompletionThreadsTest, LowDiskSpaceEndsAWait) {
  DBLockMgr::sMinDiskSpaceForWrites = UINT64_MAX;
  ASSERT_EQ(Lock(ben, Table(0x81, id), kDBLockX), 0);
  int result = -1;
  std::jthread waiting([&] { result = Lock(anna, Table(0x81, id), kDBLockW, 60); });
  WaitUntilAsked(anna, Table(0x81, id), kDBLockW);
  EXPECT_EQ(Unlock(ben, Table(0x81, id), kDBLockX), 0);
  waiting.join();
  EXPECT_EQ(result, 809);
  ExpectNothingLeft(File(id));
}

}  // namespace
}  // namespace Velmar
