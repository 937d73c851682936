#include "support/Clock.h"

#include <chrono>

namespace Velmar {

namespace {

template <class Unit>
std::int64_t Steady() noexcept {
  return std::chrono::duration_cast<Unit>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

}  // namespace

std::int64_t CurrentTime() noexcept {
  using namespace std::chrono;
  static nanoseconds const start =
      system_clock::now().time_since_epoch() - steady_clock::now().time_since_epoch();
  return duration_cast<seconds>(start + steady_clock::now().time_since_epoch()).count();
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
