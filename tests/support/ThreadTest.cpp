#include "support/Thread.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>
#include <thread>

#include "NoMemory.h"
#include "Sanitized.h"
#include "support/Locks.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"

namespace Velmar {
namespace {

class Worker : public Thread {
public:
  explicit Worker(std::function<void()> work) : mWork(std::move(work)) {}
  ~Worker() override { Wait(); }

protected:
  void Construct() override { ++mStep; }
  void Main() override {
    EXPECT_EQ(mStep, 1);
    mWork();
  }
  void Destroy() override { mStep = 0; }

private:
  std::function<void()> mWork;
  int mStep = 0;
};

// How many objects of the kind there are, and one number that a child thread takes over.
struct Counted : Thread::Storage {
  Counted() { ++sLiving; }
  ~Counted() override {
    // Objects may ask for their thread and for others on their way out.
    EXPECT_NE(Thread::CurrentThread(), nullptr);
    --sLiving;
  }
  std::unique_ptr<Storage> CopyToChildThread() const override {
    if (!inherited) return nullptr;
    auto copy = std::make_unique<Counted>();
    copy->number = number;
    return copy;
  }
  int number = 0;
  bool inherited = false;
  static inline std::atomic<int> sLiving{0};
};

TEST(ThreadsTest, RunsAgainAndAgain) {
  int runs = 0;
  Worker thread([&runs] { ++runs; });
  thread.Wait();  // never started
  for (int i = 1; i <= 3; ++i) {
    ASSERT_TRUE(thread.Start());
    thread.Wait();
    EXPECT_EQ(runs, i);
  }
  Semaphore end(0);
  Worker busy([&end] { end.P(); });
  ASSERT_TRUE(busy.Start());
  EXPECT_FALSE(busy.Start());
  end.V();
}

#ifndef VELMAR_SANITIZED
// It has nobody to tell then, and would end the program.
TEST(ThreadsTest, BeginsWithoutMemory) {
  class Named : public Worker {
  public:
    using Worker::Worker;
    unistring GetName() const override {
      NoMemoryBeyondReserve const none;
      EXPECT_NO_THROW(std::string(1000, 'x'));
      return {};
    }
  };
  MemoryReserve::Install();
  Named thread([] {});
  EXPECT_TRUE(thread.Start());
  thread.Wait();
  MemoryReserve::Remove();
}
#endif

TEST(ThreadsTest, KnowsTheCurrentThread) {
  Thread* const outside = Thread::CurrentThread();
  EXPECT_EQ(Thread::CurrentThread(), outside);
  Thread* inside = nullptr;
  Worker thread([&inside] { inside = Thread::CurrentThread(); });
  EXPECT_NE(thread.GetID(), outside->GetID());
  ASSERT_TRUE(thread.Start());
  thread.Wait();
  EXPECT_EQ(inside, &thread);

  // A thread that the library did not start: its object goes after everything that may ask for it.
  struct AsksAtTheEnd {
    ~AsksAtTheEnd() { EXPECT_EQ(Thread::CurrentThread(), thread); }
    Thread* thread = nullptr;
  };
  int const before = Counted::sLiving;
  std::thread([] {
    static thread_local AsksAtTheEnd asks;
    ExternalThread const named(unistring::FromASCII("Visitor"));
    EXPECT_EQ(Thread::CurrentThread()->GetName(), unistring::FromASCII("Visitor"));
    Thread::Storage::Get<Counted>();
    asks.thread = Thread::CurrentThread();
  }).join();
  EXPECT_EQ(Counted::sLiving, before);
}

TEST(ThreadsTest, KeepsItsOwnStorage) {
  Thread::Storage::Get<Counted>().number = 1;
  {
    int seen = 0;
    Worker thread([&seen] { seen = Thread::Storage::Get<Counted>().number; });
    ASSERT_TRUE(thread.Start());
    thread.Wait();
    EXPECT_EQ(seen, 0);
    EXPECT_EQ(Thread::Storage::Get<Counted>(&thread).number, 0);

    Thread::Storage::Get<Counted>().inherited = true;
    Worker child([&seen] { seen = Thread::Storage::Get<Counted>().number; });
    ASSERT_TRUE(child.Start());
    child.Wait();
    EXPECT_EQ(seen, 1);

    // What its maker has prepared for it counts more.
    Worker prepared([&seen] { seen = Thread::Storage::Get<Counted>().number; });
    Thread::Storage::Get<Counted>(&prepared).number = 5;
    ASSERT_TRUE(prepared.Start());
    prepared.Wait();
    EXPECT_EQ(seen, 5);
    Thread::Storage::Get<Counted>().inherited = false;
  }
  EXPECT_EQ(Counted::sLiving, 1);
}

TEST(ThreadsTest, ADetachedThreadFreesItself) {
  Semaphore freed(0);
  class Detached : public Thread {
  public:
    explicit Detached(Semaphore& freed) : mFreed(freed) {}
    ~Detached() override { mFreed.V(); }
    Semaphore& mFreed;
  };
  ASSERT_TRUE((new Detached(freed))->Start(true));
  freed.P();
}

TEST(ThreadsTest, TellsWhenTheStackEnds) {
  // Nested until it says stop, with frames as large as those of an evaluated formula.
  struct Nested {
    [[gnu::noinline]] static int Count(int depth) {
      char frame[4096];
      int const reached = Thread::OutOfStack() ? depth : Count(depth + 1);
      asm volatile(""
                   :
                   : "r"(frame)
                   : "memory");  // still needed, so that no loop takes the place of the calls
      return reached;
    }
  };
  for (std::size_t const size : {768u << 10, 8u << 20, 256u << 20}) {
    int depth = 0;
    Worker thread([&depth] { depth = Nested::Count(0); });
    thread.SetStackSize(size);
    ASSERT_TRUE(thread.Start());
    thread.Wait();
    std::size_t const reserve = size >= (1 << 20) ? 256 << 10 : size / 4;
    std::size_t const most = std::min(size - reserve, std::size_t{64} << 20);
    EXPECT_LT(depth * 4096u, most);
    // The system's own part of a small stack can be most of it.
    if (size > 1 << 20) {
      EXPECT_GT(depth * 4096u, most / 2);
    }
  }
}

TEST(ThreadsTest, IsToldToStopByItselfOrByItsHandler) {
  Thread* const thread = Thread::CurrentThread();
  TaskHandler handler;
  EXPECT_FALSE(thread->IsTerminated());
  thread->SetTaskHandler(&handler);
  EXPECT_FALSE(thread->IsTerminated());
  handler.SetTerminated(true);
  EXPECT_TRUE(thread->IsTerminated());
  thread->SetTaskHandler(nullptr);
  EXPECT_FALSE(thread->IsTerminated());
  thread->SetTerminated(true);
  EXPECT_TRUE(thread->IsTerminated());
  thread->SetTerminated(false);
  EXPECT_FALSE(thread->CanPresentUI());
}

}  // namespace
}  // namespace Velmar
