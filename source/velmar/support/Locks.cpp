#include "support/Locks.h"

namespace Velmar {

void SharingLock::WaitForRead() noexcept {
  for (;;) {
    std::uint32_t state = mState.load(std::memory_order_relaxed);
    if (!MayRead(state)) {
      mState.wait(state, std::memory_order_relaxed);
    } else if (mState.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) {
      return;
    }
  }
}

void SharingLock::WaitForWrite() noexcept {
  mState.fetch_add(kOneWaitingWriter, std::memory_order_relaxed);
  for (;;) {
    std::uint32_t state = mState.load(std::memory_order_relaxed);
    if (state & (kReaders | kWriter)) {
      mState.wait(state, std::memory_order_relaxed);
    } else if (mState.compare_exchange_weak(state, (state - kOneWaitingWriter) | kWriter, std::memory_order_acquire)) {
      return;
    }
  }
}

int ConditionVar::Wait(CMutex& mutex, std::int32_t milliseconds) {
  std::unique_lock lock(mutex.mMutex, std::adopt_lock);
  int result = kWoken;
  if (milliseconds < 0) {
    mCondition.wait(lock);
  } else if (mCondition.wait_for(lock, std::chrono::milliseconds(milliseconds)) == std::cv_status::timeout) {
    result = kTimedOut;
  }
  lock.release();
  return result;
}

void Semaphore::P() {
  std::unique_lock lock(mMutex);
  mCondition.wait(lock, [this] { return mCount > 0; });
  --mCount;
}

bool Semaphore::P(std::int32_t milliseconds) {
  std::unique_lock lock(mMutex);
  if (!mCondition.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return mCount > 0; })) return false;
  --mCount;
  return true;
}

void Semaphore::V() {
  // Signalled under the mutex: who wakes may destroy the semaphore at once.
  std::lock_guard lock(mMutex);
  if (mCount < mMost) ++mCount;
  mCondition.notify_one();
}

std::int32_t Semaphore::Count() const {
  std::lock_guard lock(mMutex);
  return mCount;
}

}  // namespace Velmar
