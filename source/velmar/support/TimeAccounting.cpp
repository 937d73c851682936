#include "support/TimeAccounting.h"

#include <chrono>

namespace Velmar {

constinit thread_local TimeAccounting::Counter* TimeAccounting::sCounters[2] = {};

TimeAccounting::TimeAccounting(Counter* slept, Counter* waitedForFiles) noexcept
    : mFormer{sCounters[kSleep], sCounters[kFiles]} {
  sCounters[kSleep] = slept;
  sCounters[kFiles] = waitedForFiles;
}

TimeAccounting::~TimeAccounting() {
  sCounters[kSleep] = mFormer[kSleep];
  sCounters[kFiles] = mFormer[kFiles];
}

std::int64_t TimeAccounting::Now() noexcept {
  return std::chrono::duration_cast<std::chrono::microseconds>(
             std::chrono::steady_clock::now().time_since_epoch())
      .count();
}

}  // namespace Velmar
