#include "support/MsgQ.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <thread>
#include <vector>

#include "Killed.h"
#include "support/Locks.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

std::int32_t TakeCode(MsgQ& queue) { return std::unique_ptr<Msg>(queue.GetMsg())->GetCode(); }

TEST(QueuesThreadsTest, MessagesOfEachSenderArriveInOrder) {
  constexpr int kSenders = 4, kMessages = 3000;
  MsgQ queue;
  std::vector<std::thread> senders;
  for (int sender = 0; sender < kSenders; ++sender) {
    senders.emplace_back([&queue, sender] {
      for (int i = 0; i < kMessages; ++i) queue.PostNewMsg(sender * kMessages + i);
    });
  }
  std::vector<int> next(kSenders);
  for (int i = 0; i < kSenders * kMessages; ++i) {
    std::int32_t const code = TakeCode(queue);
    ASSERT_EQ(code % kMessages, next[code / kMessages]++);
  }
  EXPECT_EQ(queue.TryGetMsg(), nullptr);
  for (std::thread& sender : senders) sender.join();
  queue.PostNewMsg(1);
  EXPECT_EQ(queue.Count(), 1u);  // and goes with the queue
}

TEST(QueuesThreadsTest, TimersPostOnceForEachArming) {
  std::shared_ptr<MsgQ> const& mine = Thread::CurrentThread()->GetMyMsgQ();
  Thread::InitializeSupport();
  Timer timer(0, 502);
  EXPECT_EQ(TakeCode(*mine), 502);
  timer.SetTilTriggerTime(0, new Msg(7));
  EXPECT_EQ(TakeCode(*mine), 7);
  timer.SetTilTriggerTime(0);
  EXPECT_EQ(TakeCode(*mine), 502);

  // A timer that is armed anew, cancelled or without its queue stays silent; a later one shows that its time
  // is over.
  auto other = std::make_shared<MsgQ>();
  Timer rearmed(0, 1, other);
  rearmed.SetTilTriggerTime(100000);
  Timer cancelled(0, 2, other);
  cancelled.Cancel(true);
  std::uint32_t const before = other->Count();
  Timer orphan(100000, 3, std::weak_ptr<MsgQ>(std::make_shared<MsgQ>()));
  orphan.SetTilTriggerTime(0);
  Semaphore later(0);
  Timer last(0, later);
  later.P();
  EXPECT_EQ(other->Count(), before);
  EXPECT_EQ(mine->Count(), 0u);
  Thread::ShutdownSupport();
}

// Many machines let nobody have more than so many threads.
TEST(QueuesThreadsTest, TimersWaitForAThread) {
  EXPECT_EQ(WaitForProcess(StartProcess([] {
              ::alarm(60);  // rather than wait for ever
              rlimit most;
              if (::setresuid(65534, 65534, 65534) != 0 && ::geteuid() == 0) return 1;
              if (::getrlimit(RLIMIT_NPROC, &most) != 0) return 2;
              rlimit const none{0, most.rlim_max};
              if (::setrlimit(RLIMIT_NPROC, &none) != 0) return 3;
              Semaphore due(0);
              Timer const first(0, due);
              if (::setrlimit(RLIMIT_NPROC, &most) != 0) return 4;
              Timer const second(0, due);
              due.P();
              due.P();
              return 0;
            })),
            0);
}

TEST(QueuesThreadsTest, TimersOutliveManyStartsAndShutdowns) {
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([] {
      for (int n = 0; n < 200; ++n) {
        Thread::InitializeSupport();
        Semaphore due(0);
        Timer timer(0, due);
        due.P();
        timer.SetTilTriggerTime(n % 2 ? 0 : 100000);  // some go while they are armed
        Thread::ShutdownSupport();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace Velmar
