#include "support/Locks.h"

#include <gtest/gtest.h>

#include <functional>
#include <thread>
#include <vector>

namespace Velmar {
namespace {

// All can be part of global objects.
constinit Mutex sMutex;
constinit LongWaitMutex sLongWaitMutex;
constinit SharingLock sSharingLock;
constinit ConditionVar sConditionVar;
constinit Semaphore sSemaphore(1);
constinit FastSemaphore sFastSemaphore(0, 1);

void OnThreads(int count, std::function<void(int)> work) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(work, i);
  for (std::thread& thread : threads) thread.join();
}

// What another thread gets while this one keeps its locks.
bool OnAnotherThread(std::function<bool()> question) {
  bool answer = false;
  std::thread([&] { answer = question(); }).join();
  return answer;
}

template <class Lock>
void CountUnder(Lock& lock) {
  int count = 0;
  OnThreads(6, [&](int) {
    for (int i = 0; i < 5000; ++i) {
      LockMutex holder(lock);
      ++count;
    }
  });
  EXPECT_EQ(count, 30000);
}

TEST(LocksThreadsTest, AMutexLetsOneInAtATime) {
  CountUnder(sMutex);
  CountUnder(sLongWaitMutex);
}

TEST(LocksThreadsTest, AReentrantMutexIsFreeAfterAsManyReleases) {
  MutexBase& lent = sLongWaitMutex;
  auto const isFree = [&] {
    if (!lent.TryGrab()) return false;
    lent.Release();
    return true;
  };
  lent.Grab();
  EXPECT_TRUE(lent.TryGrab());
  lent.Release();
  EXPECT_TRUE(sLongWaitMutex.IsMine());
  EXPECT_FALSE(OnAnotherThread(isFree));
  lent.Release();
  EXPECT_FALSE(sLongWaitMutex.IsMine());
  EXPECT_TRUE(OnAnotherThread(isFree));
}

TEST(LocksThreadsTest, HoldersLetGoOnceHoweverOftenTheyAreAsked) {
  auto const isFree = [] {
    if (!sMutex.TryGrab()) return false;
    sMutex.Release();
    return true;
  };
  {
    MutexHolder<> holder(sMutex);
    holder.Release();
    holder.Release();
    EXPECT_TRUE(OnAnotherThread(isFree));
    holder.Grab();
    holder.Grab();
    EXPECT_FALSE(OnAnotherThread(isFree));
  }
  EXPECT_TRUE(OnAnotherThread(isFree));

  int value = 3;
  Mutex other;
  sMutex.Grab();
  other.Grab();
  MutexPtr<int> pointer(&value, sMutex);
  pointer = MutexPtr<int>(&value, other);
  EXPECT_TRUE(OnAnotherThread(isFree));  // what it held before
  EXPECT_TRUE(pointer.Holds(other));
  pointer.Release();
  EXPECT_FALSE(pointer);
  EXPECT_TRUE(other.TryGrab());
  other.Release();
}

TEST(LocksThreadsTest, SharingLockKeepsWritersApartFromAll) {
  SharingLock readersFirst(SharingLock::kReadersFirst);
  for (SharingLock* const lock : {&sSharingLock, &readersFirst}) {
    int first = 0, second = 0;
    OnThreads(8, [&](int thread) {
      for (int i = 0; i < 4000; ++i) {
        if ((thread + i) % 8 == 0) {
          SharingLockHolder holder(*lock, SharingLockHolder::kExclusive);
          ++first;
          ++second;
        } else if (i % 64 == 0 && lock->WriterTryGrab()) {
          ++first;
          ++second;
          lock->WriterRelease();
        } else if (i % 2 == 0 || lock->ReaderTryGrab()) {
          if (i % 2 == 0) lock->ReaderGrab();
          ASSERT_EQ(first, second);
          lock->ReaderRelease();
        }
      }
    });
    EXPECT_GE(first, 4000);
    EXPECT_EQ(first, second);
    EXPECT_TRUE(lock->WriterTryGrab());  // nothing is left behind
    EXPECT_FALSE(lock->ReaderTryGrab());
    lock->WriterRelease();
  }
}

TEST(LocksThreadsTest, AWaitingWriterStopsNewReadersUnlessTheyGoFirst) {
  for (auto const preference : {SharingLock::kWritersFirst, SharingLock::kReadersFirst}) {
    SharingLock lock(preference);
    lock.ReaderGrab();
    std::thread writer([&lock] {
      lock.WriterGrab();
      lock.WriterRelease();
    });
    if (preference == SharingLock::kReadersFirst) {
      std::this_thread::yield();
      lock.ReaderGrab();  // the same thread again, whether the writer waits by now or not
      lock.ReaderRelease();
    } else {
      while (lock.ReaderTryGrab()) {  // until the writer waits
        lock.ReaderRelease();
        std::this_thread::yield();
      }
    }
    lock.ReaderRelease();
    writer.join();
    SharingLockHolder(lock, SharingLockHolder::kUntilFree);
    EXPECT_TRUE(lock.WriterTryGrab());
    lock.WriterRelease();
  }
}

TEST(LocksThreadsTest, ConditionVarTellsWhetherItWasSignalled) {
  CMutex mutex;
  bool ready = false;
  LockMutex lock(mutex);
  EXPECT_TRUE(sConditionVar.Signal());  // lost
  EXPECT_EQ(sConditionVar.Wait(mutex, 1), ConditionVar::kTimedOut);
  std::thread signaller([&] {
    LockMutex inner(mutex);
    ready = true;
    sConditionVar.Broadcast();
  });
  int result = ConditionVar::kWoken;
  while (!ready) result = sConditionVar.Wait(mutex, 600000);
  EXPECT_EQ(result, ConditionVar::kWoken);
  mutex.Release();
  signaller.join();
  mutex.Grab();
}

TEST(LocksThreadsTest, SemaphoresCount) {
  EXPECT_EQ(sSemaphore.Count(), 1);
  sSemaphore.P();
  EXPECT_FALSE(sSemaphore.P(0));
  EXPECT_FALSE(sSemaphore.P(1));
  std::thread giver([] { sSemaphore.V(); });  // taken here, given back there
  EXPECT_TRUE(sSemaphore.P(600000));
  giver.join();
  sSemaphore.V();

  EXPECT_EQ(sFastSemaphore.Wait(0), FastSemaphore::kTimedOut);
  sFastSemaphore.Signal();  // kept, as nobody waits
  sFastSemaphore.Signal();  // dropped
  EXPECT_EQ(sFastSemaphore.Wait(), FastSemaphore::kSignalled);
  EXPECT_EQ(sFastSemaphore.Wait(0), FastSemaphore::kTimedOut);

  // Whoever was woken may destroy it at once.
  for (int i = 0; i < 500; ++i) {
    auto* const semaphore = new Semaphore(0);
    std::thread thread([semaphore] { semaphore->V(); });
    semaphore->P();
    delete semaphore;
    thread.join();
  }
}

}  // namespace
}  // namespace Velmar
