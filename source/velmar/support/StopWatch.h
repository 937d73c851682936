#pragma once

#include <cstdint>

namespace Velmar {

// Whether somebody has stopped a task of this thread since this was made. An outer task goes on when one within it is stopped, and the
// error 1 of a formula doesn't tell: an application's own function may mean anything by it. For one thread.
class StopWatch {
public:
  StopWatch() noexcept : mBefore(sStops) {}
  bool HasStopped() const noexcept { return sStops != mBefore; }
  // What was stopped has changed nothing: there is another way.
  void Forget() const noexcept { sStops = mBefore; }

private:
  friend class Task;
  [[gnu::tls_model("initial-exec")]] static constinit thread_local std::uint32_t sStops;

  std::uint32_t const mBefore;
};

}  // namespace Velmar
