#include "support/Locks.h"

#include <errno.h>
#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <climits>

#include "support/TimeAccounting.h"

namespace Velmar {

namespace {

// Whoever has given something back may be gone, and the word with him: the system finds sleepers by the address alone.
void Futex(std::atomic<std::uint32_t> const& word, int operation, std::uint32_t value) noexcept {
  ::syscall(SYS_futex, &word, operation, value, nullptr, nullptr, 0);
}

}  // namespace

void SleepWhile(std::atomic<std::uint32_t> const& word, std::uint32_t value) noexcept {
  constexpr int kAttempts = 40;  // some that wait get it before they would have fallen asleep
  for (int i = 0; i < kAttempts; ++i) {
    if (word.load(std::memory_order_relaxed) != value) return;
    __builtin_ia32_pause();
  }
  TimeAccounting::Span const span(TimeAccounting::kSleep);
  Futex(word, FUTEX_WAIT_PRIVATE, value);
}
void WakeOne(std::atomic<std::uint32_t> const& word) noexcept { Futex(word, FUTEX_WAKE_PRIVATE, 1); }
void WakeAll(std::atomic<std::uint32_t> const& word) noexcept { Futex(word, FUTEX_WAKE_PRIVATE, INT_MAX); }

void MutexWord::WaitForLock() noexcept {
  // Most that is done under a mutex takes less time than falling asleep, and waking somebody costs its owner as much.
  for (int pauses = 4; pauses <= 1024; pauses *= 2) {
    for (int i = 0; i < pauses; ++i) __builtin_ia32_pause();
    if (mState.load(std::memory_order_relaxed) == kFree && try_lock()) return;
  }
  // Whoever has waited leaves the word marked, since others may still wait.
  while (mState.exchange(kWaitedFor, std::memory_order_acquire) != kFree) {
    SleepWhile(mState, kWaitedFor);
  }
}

void SharingLock::WaitForRead() noexcept {
  std::uint32_t state = mState.load(std::memory_order_relaxed);
  for (;;) {
    if (MayRead(state)) {
      if (mState.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) return;
    } else if ((state & kReadersSleep) ||
               mState.compare_exchange_weak(state, state | kReadersSleep, std::memory_order_relaxed)) {
      SleepWhile(mState, state | kReadersSleep);
      state = mState.load(std::memory_order_relaxed);
    }
  }
}

void SharingLock::WaitForWrite() noexcept {
  std::uint32_t state = mState.fetch_add(kOneWaitingWriter, std::memory_order_relaxed) + kOneWaitingWriter;
  for (;;) {
    if (state & (kReaders | kWriter)) {
      SleepWhile(mState, state);
      state = mState.load(std::memory_order_relaxed);
    } else if (mState.compare_exchange_weak(state, (state - kOneWaitingWriter) | kWriter,
                                            std::memory_order_acquire)) {
      return;
    }
  }
}

void SharingLock::Wake(std::uint32_t state) noexcept {
  // One waiting writer is enough when only writers sleep; with readers among them it could be the wrong one.
  state& kReadersSleep ? WakeAll(mState) : WakeOne(mState);
}

namespace {

timespec After(std::int32_t milliseconds) noexcept {
  timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  time.tv_sec += milliseconds / 1000;
  time.tv_nsec += milliseconds % 1000 * 1000000L;
  if (time.tv_nsec >= 1000000000L) {
    ++time.tv_sec;
    time.tv_nsec -= 1000000000L;
  }
  return time;
}

}  // namespace

int ConditionVar::WaitUntil(CMutex& mutex, timespec const* end) noexcept {
  TimeAccounting::Span const span(TimeAccounting::kSleep);
  pthread_mutex_t* const handle = mutex.mMutex.native_handle();
  int const result = end ? pthread_cond_clockwait(&mCondition, handle, CLOCK_MONOTONIC, end)
                         : pthread_cond_wait(&mCondition, handle);
  return result == 0 ? kWoken : result == ETIMEDOUT ? kTimedOut : kFailed;
}

int ConditionVar::Wait(CMutex& mutex, std::int32_t milliseconds) {
  if (milliseconds < 0) return WaitUntil(mutex, nullptr);
  timespec const end = After(milliseconds);
  return WaitUntil(mutex, &end);
}

bool Semaphore::P(std::int32_t milliseconds) {
  LockMutex lock(mMutex);
  if (mCount <= 0) {
    timespec const end = milliseconds < 0 ? timespec() : After(milliseconds);
    do {
      if (mCondition.WaitUntil(mMutex, milliseconds < 0 ? nullptr : &end) == ConditionVar::kTimedOut &&
          mCount <= 0) {
        return false;
      }
    } while (mCount <= 0);
  }
  --mCount;
  return true;
}

void Semaphore::V() {
  // Signalled under the mutex: who wakes may destroy the semaphore at once.
  LockMutex lock(mMutex);
  if (mCount < mMost) ++mCount;
  mCondition.Signal();
}

std::int32_t Semaphore::Count() const {
  LockMutex lock(mMutex);
  return mCount;
}

}  // namespace Velmar
