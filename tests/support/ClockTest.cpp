#include "support/Clock.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <ctime>
#include <fstream>

#include "Killed.h"

namespace Velmar {
namespace {

TEST(ClockTest, SpansAreRightAcrossTheWrap) {
  struct {
    std::uint32_t from, to, milliseconds, seconds;
  } const cases[] = {
      {1, 1, 0, 0},
      {1000, 2999, 1999, 1},
      {0xFFFFFF00, 0x100, 512, 0},
      {0xFFFFFFFF, 1, 2, 0},
      {5000, 4999, 0xFFFFFFFF, 4294967},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.from);
    EXPECT_EQ(Tick(c.to).DiffmSecs(Tick(c.from)), c.milliseconds);
    EXPECT_EQ(Tick(c.to).DiffSecs(Tick(c.from)), c.seconds);
  }
  EXPECT_TRUE(Tick().IsNever());
  EXPECT_FALSE(Tick::CurrentTick().IsNever());
}

TEST(ClockTest, TellsTheTimeOfTheWallClock) {
  std::int64_t const before = std::time(nullptr);
  std::int64_t const now = CurrentTime();
  EXPECT_GE(now, before - 1);  // its own seconds begin a little earlier or later
  EXPECT_LE(now, std::time(nullptr) + 1);
}

// The system can tell processes of a namespace that the machine has slept since they were begun.
TEST(ClockTest, GoesOnWhileTheMachineSleeps) {
  constexpr std::int64_t kSlept = 36000;
  enum { kRight, kWrong, kImpossible };
  std::int64_t const before = CurrentTime();
  int const result = WaitForProcess(StartProcess([&]() -> int {
    if (::unshare(CLONE_NEWUSER) != 0 || ::unshare(CLONE_NEWTIME) != 0 ||
        !(std::ofstream("/proc/self/timens_offsets") << "boottime " << kSlept << " 0\n").flush())
      return kImpossible;
    return WaitForProcess(StartProcess([&] { return CurrentTime() - before >= kSlept ? kRight : kWrong; }));
  }));
  if (result == kImpossible) GTEST_SKIP() << "the system gives no namespaces here";
  EXPECT_EQ(result, kRight);
}

}  // namespace
}  // namespace Velmar
