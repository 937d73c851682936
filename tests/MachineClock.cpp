#include "support/MachineClock.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <ctime>

// Not inline: the address sanitizer has one that would come before it.
extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) noexcept {
  using Velmar::MachineClock;
  int const result = static_cast<int>(::syscall(SYS_clock_gettime, clock, time));
  if (clock == CLOCK_REALTIME) time->tv_sec += MachineClock::isAhead += MachineClock::jumps;
  if (clock == CLOCK_BOOTTIME) time->tv_sec += MachineClock::hasSlept;
  return result;
}
