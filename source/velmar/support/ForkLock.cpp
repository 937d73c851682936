#include "support/ForkLock.h"

#include <unistd.h>

#include <mutex>

#include "support/Locks.h"

namespace Velmar {

namespace {
constinit MutexWord sListMutex;  // whoever forks has it, too
constinit ForkLock* sFirst = nullptr;
constinit bool sAreHeld = false;
}  // namespace

ForkLock::ForkLock(void* mutex, bool (*tryGrab)(void*), void (*release)(void*)) noexcept
    : mMutex(mutex), mTryGrab(tryGrab), mRelease(release) {
  std::lock_guard const lock(sListMutex);
  mNext = sFirst;
  if (mNext) mNext->mPrevious = this;
  sFirst = this;
}

ForkLock::~ForkLock() {
  std::lock_guard const lock(sListMutex);
  (mPrevious ? mPrevious->mNext : sFirst) = mNext;
  if (mNext) mNext->mPrevious = mPrevious;
}

void ForkLock::GrabAll() noexcept {
  constexpr int kLongest = 1000;  // milliseconds
  for (int i = 0;; ++i) {
    sListMutex.lock();
    sAreHeld = TryGrabAll();
    if (sAreHeld || i == kLongest) return;
    sListMutex.unlock();
    ::usleep(1000);
  }
}

void ForkLock::ReleaseAll() noexcept {
  if (sAreHeld) ReleaseUntil(nullptr);
  sListMutex.unlock();
}

bool ForkLock::TryGrabAll() noexcept {
  for (ForkLock const* lock = sFirst; lock; lock = lock->mNext) {
    if (lock->mTryGrab(lock->mMutex)) continue;
    ReleaseUntil(lock);
    return false;
  }
  return true;
}

void ForkLock::ReleaseUntil(ForkLock const* end) noexcept {
  for (ForkLock const* lock = sFirst; lock != end; lock = lock->mNext) lock->mRelease(lock->mMutex);
}

}  // namespace Velmar
