#include "support/Workers.h"

#include <gtest/gtest.h>

#include <atomic>
#include <new>
#include <thread>

#include "support/Locks.h"

namespace Velmar {
namespace {

struct CountedTask : ParallelMultiTaskHandler::Task {
  explicit CountedTask(std::atomic<int>& runs, int error = 0) : mRuns(runs) {
    mError = error;
    ++sLiving;
  }
  ~CountedTask() override { --sLiving; }
  Error Run() override {
    ++mRuns;
    return mError;
  }
  std::atomic<int>& mRuns;
  static inline std::atomic<int> sLiving{0};
};

TEST(WorkersThreadsTest, EndsWithItsTasksAndHoldsTheFirstError) {
  std::atomic<int> runs{0};
  ParallelMultiTaskHandler::FinishedTasks finished;
  ParallelMultiTaskHandler handler(1, &finished, true, true);
  for (int const error : {0, 20405, 5, 0}) {
    EXPECT_TRUE(handler.PostTask(std::make_unique<CountedTask>(runs, error)) == 0);
  }
  EXPECT_EQ(runs, 0);
  EXPECT_TRUE(handler.Run() == 0);
  handler.WaitForFinish();
  EXPECT_EQ(runs, 4);
  EXPECT_TRUE(handler.GetError() == 20405);
  EXPECT_EQ(finished.size(), 4u);
  EXPECT_FALSE(handler.PostTask(std::make_unique<CountedTask>(runs)) == 0);
  EXPECT_EQ(CountedTask::sLiving, 0);
}

TEST(WorkersThreadsTest, LivesOnForMoreTasks) {
  std::atomic<int> runs{0};
  ParallelMultiTaskHandler handler(5);
  EXPECT_TRUE(handler.Run() == 0);
  std::vector<std::thread> senders;
  for (int i = 0; i < 4; ++i) {
    senders.emplace_back([&] {
      for (int n = 0; n < 500; ++n) EXPECT_TRUE(handler.PostTask(std::make_unique<CountedTask>(runs)) == 0);
    });
  }
  handler.GetFinishedTaskWithThreshold(0, 2000);
  EXPECT_EQ(runs, 2000);
  EXPECT_EQ(CountedTask::sLiving, 0);
  handler.WaitForFinish();
  EXPECT_TRUE(handler.PostTask(std::make_unique<CountedTask>(runs)) == 0);
  handler.GetFinishedTaskWithThreshold(0, 2001);
  for (std::thread& sender : senders) sender.join();
  handler.Stop(true);
  handler.GetFinishedTaskWithThreshold(0, 5000);  // nothing to wait for any more
}

TEST(WorkersThreadsTest, DropsWhatHasNotBegun) {
  std::atomic<int> runs{0};
  {
    ParallelMultiTaskHandler neverRun(5);
    EXPECT_TRUE(neverRun.PostTask(std::make_unique<CountedTask>(runs)) == 0);
    neverRun.WaitForFinish();
  }
  EXPECT_EQ(runs, 0);
  for (int round = 0; round < 200; ++round) {
    ParallelMultiTaskHandler stopped(4);
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(stopped.PostTask(std::make_unique<CountedTask>(runs)) == 0);
    EXPECT_TRUE(stopped.Run() == 0);
    stopped.Stop(false);
  }
  EXPECT_EQ(CountedTask::sLiving, 0);
}

TEST(WorkersThreadsTest, DoesWithoutThreadsWhatItIsAskedFor) {
  std::atomic<int> runs{0};
  ParallelMultiTaskHandler handler(0);
  EXPECT_TRUE(handler.PostTask(std::make_unique<CountedTask>(runs)) == 0);
  EXPECT_TRUE(handler.Run() == 0);
  EXPECT_TRUE(handler.PostTask(std::make_unique<CountedTask>(runs)) == 0);
  handler.GetFinishedTaskWithThreshold(0, 2);
  EXPECT_EQ(runs, 2);
  handler.Stop(true);
  EXPECT_FALSE(handler.PostTask(std::make_unique<CountedTask>(runs)) == 0);
}

// Notes its number and goes, and may send another one after it.
struct Numbered : DispatchQueueObject {
  Numbered(DispatchQueueGroupBase& group, std::vector<int>& order, Mutex& mutex, int number, bool last = true)
      : group(group), order(order), mutex(mutex), number(number), last(last) {}
  void dispatchCallBack() override {
    {
      LockMutex lock(mutex);
      order.push_back(number);
    }
    if (!last) group.DispatchTaskAsync(new Numbered(group, order, mutex, number + 1000));
    delete this;
  }
  DispatchQueueGroupBase& group;
  std::vector<int>& order;
  Mutex& mutex;
  int number;
  bool last;
};

TEST(WorkersThreadsTest, DispatchQueuesWaitForAllThatWasSubmitted) {
  Mutex mutex;
  std::vector<int> serial, parallel;
  {
    DispatchSerialQueueGroup serialGroup("IndexSerial");
    DispatchQueueGroup group("IndexBuildAll");
    for (int i = 0; i < 1000; ++i) {
      serialGroup.DispatchTaskAsync(new Numbered(serialGroup, serial, mutex, i));
      group.DispatchTaskAsync(new Numbered(group, parallel, mutex, i, false));
    }
    serialGroup.WaitUntilDrained();
    LockMutex lock(mutex);
    ASSERT_EQ(serial.size(), 1000u);
    for (int i = 0; i < 1000; ++i) ASSERT_EQ(serial[i], i);
  }
  EXPECT_EQ(parallel.size(), 2000u);
}

TEST(WorkersThreadsTest, WhoeverDrainsThemHearsWhatTheirWorkHasThrown) {
  WorkerPool pool(u"Worker", 2);
  ASSERT_TRUE(pool.Start());
  std::atomic<int> done{0};
  for (int i = 0; i < 10; ++i) {
    pool.Post([&, i] {
      if (i == 3) throw std::bad_alloc();
      ++done;
    });
  }
  EXPECT_THROW(pool.Drain(), std::bad_alloc);
  EXPECT_EQ(done, 9);
  EXPECT_NO_THROW(pool.Drain());
}

}  // namespace
}  // namespace Velmar
