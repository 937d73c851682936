#pragma once

#include <cstdint>

#include "support/Clock.h"
#include "support/Locks.h"
#include "vaultine/locks/DBLockType.h"

namespace Velmar {

class DBLockContinuation;

// What a request waits on: a thread sleeps in Block, a continuation is handed to the thread that owns it. The
// block is signalled once, when the request has been decided.
class DBLockBlock {
public:
  enum Result : int { kAwakened, kTimedOut, kCancelled };  // the last one by the thread's task

  explicit DBLockBlock(DBLockContinuation* continuation = nullptr) noexcept : mContinuation(continuation) {}
  Result Block(MicroTick start, std::uint32_t timeoutSeconds);
  void Awaken();
  // While a thread waits its application is asked, and may want another lock there.
  static bool IsThreadWaiting() noexcept { return sWaits != 0; }
  bool IsWithinAnother() const noexcept { return mIsWithinAnother; }

private:
  FastSemaphore mSemaphore{0, 1};
  DBLockContinuation* const mContinuation;
  bool const mIsWithinAnother = IsThreadWaiting();
  static inline constinit thread_local int sWaits = 0;  // one within the other
};

}  // namespace Velmar
