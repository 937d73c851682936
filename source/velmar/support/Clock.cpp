#include "support/Clock.h"

#include <time.h>

#include <chrono>

namespace Velmar {

namespace {

template <class Unit>
std::int64_t Steady() noexcept {
  return std::chrono::duration_cast<Unit>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

// Of the clock that goes on while the machine sleeps, as the steady one doesn't.
std::chrono::nanoseconds SinceBoot() noexcept {
  timespec now;
  clock_gettime(CLOCK_BOOTTIME, &now);
  return std::chrono::seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec);
}

}  // namespace

std::int64_t CurrentTime() noexcept {
  using namespace std::chrono;
  static nanoseconds const start = system_clock::now().time_since_epoch() - SinceBoot();
  return duration_cast<seconds>(start + SinceBoot()).count();
}

std::int64_t MillisecondsAwakeOrAsleep() noexcept {
  return std::chrono::duration_cast<std::chrono::milliseconds>(SinceBoot()).count();
}

Tick Tick::CurrentTick() noexcept {
  std::uint32_t const now = static_cast<std::uint32_t>(Steady<std::chrono::milliseconds>());
  return Tick(now ? now : 1);
}

std::uint32_t Tick::CurrentSec() noexcept {
  return static_cast<std::uint32_t>(Steady<std::chrono::seconds>());
}

MicroTick MicroTick::CurrentTick() noexcept {
  return MicroTick(static_cast<std::uint64_t>(Steady<std::chrono::microseconds>()));
}

}  // namespace Velmar
