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

private:
  FastSemaphore mSemaphore{0, 1};
  DBLockContinuation* const mContinuation;
};

}  // namespace Velmar
