#include "vaultine/locks/DBLockBlock.h"

#include <algorithm>

#include "support/Task.h"
#include "vaultine/locks/DBLockContinueThread.h"

namespace Velmar {

DBLockBlock::Result DBLockBlock::Block(MicroTick start, std::uint32_t timeoutSeconds) {
  constexpr int kWaitForLock = 3;
  constexpr std::int64_t kPoll = TaskHandler::kUpdateInterval * 1000;
  struct Waiting {
    Waiting() noexcept { ++sWaits; }
    ~Waiting() { --sWaits; }
  } const waiting;
  Task task(kWaitForLock, Task::kCancellable, 0, 0);
  task.Begin();
  for (;;) {
    std::int64_t rest = kPoll;
    if (timeoutSeconds != kNoTimeLimit) {
      rest = std::min(rest, timeoutSeconds * std::int64_t{1000000} -
                                static_cast<std::int64_t>(start.DiffCurrentMicroSecs()));
    }
    if (rest <= 0) return kTimedOut;
    if (mSemaphore.Wait(static_cast<std::int32_t>(rest / 1000 + 1)) == FastSemaphore::kSignalled)
      return kAwakened;
    if (!task.Continue()) return kCancelled;
  }
}

void DBLockBlock::Awaken() {
  mContinuation ? mContinuation->GetThread().ContinuationIsReady(*mContinuation) : mSemaphore.Signal();
}

}  // namespace Velmar
