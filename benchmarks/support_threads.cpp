/*
 * Times locks and a pool of objects against their counterparts in the standard library. Repeat
 * makes kTimes calls of a small operation, and Team lets eight waiting threads do that at once on
 * the same lock or pool. The sharing lock and the pool are timed both by one thread and by the
 * team, with the same lambdas, so the rows differ only in contention.
 */
#include <array>
#include <barrier>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <thread>
#include <vector>

#include "Benchmark.h"
#include "support/LockFreeStack.h"
#include "support/Locks.h"

using namespace Velmar;

namespace {

constexpr int kTimes = 1000;

template <class Work>
void Repeat(Work work) {
  for (int i = 0; i < kTimes; ++i) work();
}

// Threads that wait for the next piece of work, so that their making is not measured.
class Team {
public:
  static constexpr int kThreads = 8;

  // The workers and the caller of Run meet here, so it takes nine arrivals to let them go on.
  Team() : mBarrier(kThreads + 1) {
    for (std::thread& thread : mThreads) {
      thread = std::thread([this] {
        for (;;) {
          // The first meeting starts a round and the second ends it. Run writes mWork before the
          // first and the threads read it after, so the barrier orders these accesses and no lock
          // is needed.
          mBarrier.arrive_and_wait();
          if (!mWork) return;
          Repeat(mWork);
          mBarrier.arrive_and_wait();
        }
      });
    }
  }
  ~Team() {
    // Empty work tells the threads to leave. They return after the first meeting, so there is just
    // one wait here, and they are joined before the barrier goes away.
    mWork = nullptr;
    mBarrier.arrive_and_wait();
    for (std::thread& thread : mThreads) thread.join();
  }

  // Returns when all threads are done. Each makes kTimes calls, 8,000 together. The work must not
  // be empty: the threads would end and the second wait would never return.
  void Run(std::function<void()> work) {
    mWork = std::move(work);
    mBarrier.arrive_and_wait();
    mBarrier.arrive_and_wait();
  }

private:
  std::barrier<> mBarrier;
  std::function<void()> mWork;
  std::array<std::thread, kThreads> mThreads;
};

struct Value : LockFreeStackItem {
  char room[240];
};
struct PlainValue {
  char room[256];
};

}  // namespace

void BenchmarkThreads() {
  // Lent out through a pointer, as the engine does.
  std::unique_ptr<MutexBase> const mutex = std::make_unique<Mutex>(),
                                   reentrant = std::make_unique<LongWaitMutex>();
  std::mutex stdMutex;
  std::recursive_mutex stdReentrant;
  auto const lockOurs = [](MutexBase& lock) {
    Repeat([&lock] {
      lock.Grab();
      lock.Release();
    });
  };
  auto const lockTheirs = [](auto& lock) {
    Repeat([&lock] {
      lock.lock();
      lock.unlock();
    });
  };
  CompareWithPeer(
      "mutex", "std", kTimes, [&] { lockOurs(*mutex); }, [&] { lockTheirs(stdMutex); });
  CompareWithPeer(
      "reentrant_mutex", "std", kTimes, [&] { lockOurs(*reentrant); }, [&] { lockTheirs(stdReentrant); });

  Team team;
  SharingLock sharing;
  std::shared_mutex stdSharing;
  auto const read = [&sharing] {
    sharing.ReaderGrab();
    sharing.ReaderRelease();
  };
  auto const stdRead = [&stdSharing] {
    stdSharing.lock_shared();
    stdSharing.unlock_shared();
  };
  CompareWithPeer(
      "sharing_lock", "std", kTimes, [&] { Repeat(read); }, [&] { Repeat(stdRead); });
  CompareWithPeer(
      "sharing_lock_8_threads", "std", kTimes, [&] { team.Run(read); }, [&] { team.Run(stdRead); });
  // One in a hundred writes.
  auto const mixed = [&] {
    // Each thread counts for itself, so counting adds no contention. The count goes on from one
    // Run to the next: with 1,000 calls a thread writes ten times in each.
    static thread_local int turn = 0;
    if (++turn % 100 != 0) return read();
    sharing.WriterGrab();
    sharing.WriterRelease();
  };
  auto const stdMixed = [&] {
    static thread_local int turn = 0;
    if (++turn % 100 != 0) return stdRead();
    stdSharing.lock();
    stdSharing.unlock();
  };
  CompareWithPeer(
      "sharing_lock_8_mixed", "std", kTimes, [&] { team.Run(mixed); }, [&] { team.Run(stdMixed); });

  LockFreeStack<Value> pool(true);
  // Each thread holds at most one value at a time, so 100 are plenty for eight threads.
  for (int i = 0; i < 100; ++i) pool.Push(new Value);
  // Allocates only when Pop gives nothing; the new value then stays in the pool.
  auto const take = [&pool] {
    Value* value = pool.Pop();
    if (!value) value = new Value;
    Consume(value);
    pool.Push(value);
  };
  // Leaves the pool out: a Value is allocated and freed at once, to be set against the same with a
  // PlainValue.
  auto const make = [] { Consume(std::unique_ptr<Value>(new Value)); };
  auto const makePlain = [] { Consume(std::unique_ptr<PlainValue>(new PlainValue)); };
  CompareWithPeer(
      "pool", "new", kTimes, [&] { Repeat(take); }, [&] { Repeat(makePlain); });
  CompareWithPeer(
      "pool_8_threads", "new", kTimes, [&] { team.Run(take); }, [&] { team.Run(makePlain); });
  CompareWithPeer(
      "pool_memory", "new", kTimes, [&] { Repeat(make); }, [&] { Repeat(makePlain); });
}
