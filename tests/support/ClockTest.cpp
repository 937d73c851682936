#include "support/Clock.h"

#include <gtest/gtest.h>

#include <ctime>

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

}  // namespace
}  // namespace Velmar
