#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

namespace Velmar {

// Ends what takes longer than so many milliseconds: `cut` is called once then, on another thread. The ORB's own limits go by the
// wall clock, and when somebody sets that, they are over at once or never.
class RCTimeLimit {
public:
  RCTimeLimit(std::uint32_t milliseconds, std::function<void()> cut);
  ~RCTimeLimit();
  RCTimeLimit(RCTimeLimit const&) = delete;
  RCTimeLimit& operator=(RCTimeLimit const&) = delete;
  static void Stop();  // that thread; the next limit starts it again

private:
  using Clock = std::chrono::steady_clock;
  class Watch;
  Clock::time_point const mEnd;
  std::function<void()> const mCut;
  bool mIsOver = false;
};

}  // namespace Velmar
