#pragma once

#include <atomic>
#include <cstdint>

namespace Velmar {

// What has happened to the clocks of the machine, in seconds. The program's code sees it, that of the C library doesn't. Programs that use
// it have tests/MachineClock.cpp, but not under the thread sanitizer, which has a clock of its own: so not for sources with tests of threads.
struct MachineClock {
  static inline std::atomic<std::int64_t> isAhead{0};  // until somebody has set it
  static inline std::atomic<std::int64_t> jumps{0};    // by so much each time when somebody asks
  static inline std::atomic<std::int64_t> hasSlept{0};
};

}  // namespace Velmar
