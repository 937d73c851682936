#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cstdint>
#include <ctime>

namespace Velmar {

// What has happened to the clocks of the machine, in seconds. The program's code sees it, that of the C library doesn't. Not for sources
// with tests of threads: the thread sanitizer has a clock of its own.
struct MachineClock {
  static inline std::atomic<std::int64_t> isAhead{0};  // until somebody has set it
  static inline std::atomic<std::int64_t> jumps{0};    // by so much each time when somebody asks
  static inline std::atomic<std::int64_t> hasSlept{0};
};

}  // namespace Velmar

extern "C" [[gnu::used, gnu::visibility("default")]] inline int clock_gettime(clockid_t clock,
                                                                              timespec* time) noexcept {
  using Velmar::MachineClock;
  int const result = static_cast<int>(::syscall(SYS_clock_gettime, clock, time));
  if (clock == CLOCK_REALTIME) time->tv_sec += MachineClock::isAhead += MachineClock::jumps;
  if (clock == CLOCK_BOOTTIME) time->tv_sec += MachineClock::hasSlept;
  return result;
}
