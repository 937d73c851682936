#pragma once

#include <chrono>
#include <cstdint>
#include <functional>

namespace Velmar {

// Ends what takes longer than so many milliseconds: `cut` is called once then, on another thread. The ORB's own limits go by the
// wall clock, and when somebody sets that, they are over at once or never. `getSilence` tells for how long the peer has not been heard:
// then only that counts, since others' messages may keep a slow line for minutes.
class RCTimeLimit {
public:
  RCTimeLimit(std::uint32_t milliseconds, std::function<void()> cut,
              std::function<std::uint32_t()> getSilence = nullptr);
  ~RCTimeLimit();
  RCTimeLimit(RCTimeLimit const&) = delete;
  RCTimeLimit& operator=(RCTimeLimit const&) = delete;
  static void Hurry(std::uint32_t milliseconds);  // nothing takes longer from now on, until Stop
  static void Stop();                             // that thread; the next limit starts it again
  static void LeaveToParent();                    // the same in a forked process, which hasn't got it

private:
  using Clock = std::chrono::steady_clock;
  class Watch;
  bool HasLeft(Clock::time_point now);

  std::chrono::milliseconds const mPatience;
  Clock::time_point mEnd;
  std::function<void()> const mCut;
  std::function<std::uint32_t()> const mGetSilence;
  bool mIsOver = false;
};

}  // namespace Velmar
