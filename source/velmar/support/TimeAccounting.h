#pragma once

#include <atomic>
#include <cstdint>

#include "support/Export.h"

namespace Velmar {

// While it lives, the microseconds that its thread sleeps, and those that it spends with files, are added to two counters.
class VELMAR_EXPORT TimeAccounting {
public:
  using Counter = std::atomic<std::int32_t>;
  TimeAccounting(Counter* slept, Counter* waitedForFiles) noexcept;
  ~TimeAccounting();
  TimeAccounting(TimeAccounting const&) = delete;
  TimeAccounting& operator=(TimeAccounting const&) = delete;

  // Put around whatever takes such time. Costs a look at the thread when nobody counts.
  enum Kind : int { kSleep, kFiles };
  class Span {
  public:
    explicit Span(Kind kind) noexcept : mCounter(sCounters[kind]) {
      if (mCounter) mBegin = Now();
    }
    ~Span() {
      if (mCounter) mCounter->fetch_add(static_cast<std::int32_t>(Now() - mBegin), std::memory_order_relaxed);
    }
    Span(Span const&) = delete;
    Span& operator=(Span const&) = delete;

  private:
    Counter* const mCounter;
    std::int64_t mBegin = 0;
  };

private:
  static std::int64_t Now() noexcept;
  [[gnu::tls_model("initial-exec")]] static constinit thread_local Counter* sCounters[2];
  Counter* const mFormer[2];
};

}  // namespace Velmar
