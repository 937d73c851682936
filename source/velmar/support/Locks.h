#pragma once

#include <pthread.h>
#include <time.h>

#include <atomic>
#include <cstdint>
#include <mutex>
#include <utility>

#include "support/Export.h"

namespace Velmar {

class Thread;

// Sleeps while a word has a value, and wakes those who do; both may end early. The waits of the standard library offer
// the processor to others first, who on a busy machine keep it for milliseconds.
VELMAR_EXPORT void SleepWhile(std::atomic<std::uint32_t> const& word, std::uint32_t value) noexcept;
VELMAR_EXPORT void WakeOne(std::atomic<std::uint32_t> const& word) noexcept;
VELMAR_EXPORT void WakeAll(std::atomic<std::uint32_t> const& word) noexcept;

// The word behind the mutexes: taken and given back in one step each while nobody else wants it.
class VELMAR_EXPORT MutexWord {
public:
  void lock() noexcept {
    std::uint32_t free = kFree;
    if (!mState.compare_exchange_strong(free, kLocked, std::memory_order_acquire)) WaitForLock();
  }
  bool try_lock() noexcept {
    std::uint32_t free = kFree;
    return mState.compare_exchange_strong(free, kLocked, std::memory_order_acquire);
  }
  void unlock() noexcept {
    if (mState.exchange(kFree, std::memory_order_release) == kWaitedFor) WakeOne(mState);
  }

private:
  enum : std::uint32_t { kFree, kLocked, kWaitedFor };
  void WaitForLock() noexcept;

  std::atomic<std::uint32_t> mState{kFree};
};

// All locks here can be global objects: they work before the first start of the library and after its last
// shutdown, on any thread. Waiters sleep. The thread arguments are for callers that lend locks out through
// pointers; the locks know by themselves who calls.
class VELMAR_EXPORT MutexBase {
public:
  virtual ~MutexBase() = default;
  virtual void Grab(Thread* thread = nullptr) = 0;
  virtual void Release() = 0;
  virtual bool TryGrab(Thread* thread = nullptr) = 0;
};

// Taken and given back by the same thread, though perhaps in different functions.
class VELMAR_EXPORT Mutex : public MutexBase {
public:
  constexpr Mutex() noexcept = default;
  void Grab(Thread* = nullptr) override { mWord.lock(); }
  void Release() override { mWord.unlock(); }
  bool TryGrab(Thread* = nullptr) override { return mWord.try_lock(); }

private:
  MutexWord mWord;
};

// May be taken again by the thread that has it, and is free when that thread has released it as often.
class VELMAR_EXPORT ReentrantMutex : public MutexBase {
public:
  constexpr ReentrantMutex() noexcept = default;
  void Grab(Thread* = nullptr) override {
    if (!IsMine()) {
      mWord.lock();
      mOwner.store(pthread_self(), std::memory_order_relaxed);
    }
    ++mDepth;
  }
  void Release() override {
    if (--mDepth != 0) return;
    mOwner.store(pthread_t{}, std::memory_order_relaxed);
    mWord.unlock();
  }
  bool TryGrab(Thread* = nullptr) override {
    if (!IsMine()) {
      if (!mWord.try_lock()) return false;
      mOwner.store(pthread_self(), std::memory_order_relaxed);
    }
    ++mDepth;
    return true;
  }
  // Another thread may be the owner that is read here, but it never reads as this one.
  bool IsMine() const noexcept { return mOwner.load(std::memory_order_relaxed) == pthread_self(); }

private:
  MutexWord mWord;
  std::uint32_t mDepth = 0;  // the owner's alone
  std::atomic<pthread_t> mOwner{};
};

// For locks that are held through file and host access.
class VELMAR_EXPORT LongWaitMutex : public ReentrantMutex {};

// Many readers or one writer, in four bytes: every page frame has one. A waiting writer stops new readers, so
// a thread must not take it shared twice; made with kReadersFirst it lets them pass, and a thread may. A
// reader's hold may outlast the call that took it, and is never upgraded.
class VELMAR_EXPORT SharingLock {
public:
  enum Preference : std::uint32_t { kWritersFirst = 0, kReadersFirst = 1u << 30 };

  constexpr explicit SharingLock(Preference preference = kWritersFirst) noexcept : mState(preference) {}
  SharingLock(SharingLock const&) = delete;
  SharingLock& operator=(SharingLock const&) = delete;

  void ReaderGrab() noexcept {
    if (MayRead(mState.fetch_add(1, std::memory_order_acquire))) return;
    ReaderRelease();
    WaitForRead();
  }
  void GrabAndHold() noexcept { ReaderGrab(); }
  bool ReaderTryGrab() noexcept {
    std::uint32_t state = mState.load(std::memory_order_relaxed);
    while (MayRead(state)) {
      if (mState.compare_exchange_weak(state, state + 1, std::memory_order_acquire)) return true;
    }
    return false;
  }
  void ReaderRelease() noexcept {
    std::uint32_t const state = mState.fetch_sub(1, std::memory_order_release);
    if ((state & kReaders) == 1 && (state & kWaitingWriters)) Wake(state);
  }

  void WriterGrab() noexcept {
    if (!WriterTryGrab()) WaitForWrite();
  }
  // Also fails while a reader is about to find out that it must wait.
  bool WriterTryGrab() noexcept {
    std::uint32_t state = mState.load(std::memory_order_relaxed);
    while (!(state & (kReaders | kWriter))) {
      if (mState.compare_exchange_weak(state, state | kWriter, std::memory_order_acquire)) return true;
    }
    return false;
  }
  // Nobody has it; whoever takes it from now on sees what was written before.
  bool IsFree() noexcept { return !(mState.fetch_add(0, std::memory_order_acq_rel) & (kReaders | kWriter)); }
  void WriterRelease() noexcept {
    std::uint32_t const state = mState.fetch_and(~(kWriter | kReadersSleep), std::memory_order_release);
    if (state & (kReadersSleep | kWaitingWriters)) Wake(state);
  }

private:
  static constexpr std::uint32_t kReaders = 0x00007FFF;
  static constexpr std::uint32_t kWaitingWriters = 0x1FFF8000;
  static constexpr std::uint32_t kOneWaitingWriter = 0x00008000;
  static constexpr std::uint32_t kReadersSleep = 0x20000000;
  static constexpr std::uint32_t kWriter = 0x80000000;

  static constexpr bool MayRead(std::uint32_t state) noexcept {
    return !(state & kWriter) && (!(state & kWaitingWriters) || (state & kReadersFirst));
  }
  void WaitForRead() noexcept;
  void WaitForWrite() noexcept;
  void Wake(std::uint32_t state) noexcept;

  std::atomic<std::uint32_t> mState;
};

// A mutex with which a ConditionVar can wait.
class VELMAR_EXPORT CMutex : public MutexBase {
public:
  constexpr CMutex() noexcept = default;
  void Grab(Thread* = nullptr) override { mMutex.lock(); }
  void Release() override { mMutex.unlock(); }
  bool TryGrab(Thread* = nullptr) override { return mMutex.try_lock(); }

private:
  friend class ConditionVar;
  std::mutex mMutex;
};

// A signal without a waiter is lost: keep a flag beside it. Waits can end without a signal, too.
class VELMAR_EXPORT ConditionVar {
public:
  enum : int { kWoken = 0, kTimedOut = 1, kFailed = 2 };

  constexpr ConditionVar() noexcept = default;
  ~ConditionVar() { pthread_cond_destroy(&mCondition); }
  ConditionVar(ConditionVar const&) = delete;
  ConditionVar& operator=(ConditionVar const&) = delete;

  int Wait(CMutex& mutex, std::int32_t milliseconds);  // below 0: without limit
  bool Signal() noexcept { return pthread_cond_signal(&mCondition) == 0; }
  bool Broadcast() noexcept { return pthread_cond_broadcast(&mCondition) == 0; }

private:
  friend class Semaphore;
  int WaitUntil(CMutex& mutex, timespec const* end) noexcept;

  // std::condition_variable could not be part of a global object that works before its constructor has run.
  pthread_cond_t mCondition = PTHREAD_COND_INITIALIZER;
};

// A count that waits at 0; may be taken on one thread and given on another. V beyond `most` is dropped.
class VELMAR_EXPORT Semaphore {
public:
  constexpr explicit Semaphore(std::int32_t count = 0, std::int32_t most = 0x7FFFFFFF) noexcept
      : mCount(count), mMost(most) {}
  void P() { P(-1); }
  bool P(std::int32_t milliseconds);  // false: timed out; below 0: without limit
  void V();
  std::int32_t Count() const;

private:
  mutable CMutex mMutex;
  ConditionVar mCondition;
  std::int32_t mCount;
  std::int32_t const mMost;
};

// Keeps a signal that comes before the wait; a second one is dropped once `most` are kept.
class VELMAR_EXPORT FastSemaphore {
public:
  enum Result : int { kSignalled = 0, kTimedOut = 1, kFailed = 2 };

  constexpr FastSemaphore(std::int32_t count, std::int32_t most) noexcept : mSemaphore(count, most) {}
  void Signal() { mSemaphore.V(); }
  Result Wait(std::int32_t milliseconds = -1) { return mSemaphore.P(milliseconds) ? kSignalled : kTimedOut; }

private:
  Semaphore mSemaphore;
};

// Holds a lock until the end of its block.
template <class Lock>
class LockMutex {
public:
  explicit LockMutex(Lock& lock) : mLock(lock) { mLock.Grab(); }
  ~LockMutex() { mLock.Release(); }
  LockMutex(LockMutex const&) = delete;
  LockMutex& operator=(LockMutex const&) = delete;

private:
  Lock& mLock;
};

// The same, but may let go early and take the lock again. Letting go twice does nothing.
template <class Lock = MutexBase>
class MutexHolder {
public:
  explicit MutexHolder(Lock& lock) : mLock(&lock) { Grab(); }
  ~MutexHolder() { Release(); }
  MutexHolder(MutexHolder const&) = delete;
  MutexHolder& operator=(MutexHolder const&) = delete;

  void Grab() {
    if (!std::exchange(mHeld, true)) mLock->Grab();
  }
  void Release() {
    if (std::exchange(mHeld, false)) mLock->Release();
  }

private:
  Lock* mLock;
  bool mHeld = false;
};

class SharingLockHolder {
public:
  // kUntilFree waits until nobody has the lock, and then holds nothing.
  enum Side : int { kShared = 1, kExclusive = 2, kUntilFree = 3 };

  SharingLockHolder(SharingLock& lock, Side side) noexcept : mLock(lock), mSide(side) {
    side == kShared ? mLock.ReaderGrab() : mLock.WriterGrab();
    if (side == kUntilFree) {
      mLock.WriterRelease();
      mSide = 0;
    }
  }
  ~SharingLockHolder() { Release(); }
  SharingLockHolder(SharingLockHolder const&) = delete;
  SharingLockHolder& operator=(SharingLockHolder const&) = delete;

  void Release() noexcept {
    int const side = std::exchange(mSide, 0);
    if (side == kShared) mLock.ReaderRelease();
    if (side == kExclusive) mLock.WriterRelease();
  }

private:
  SharingLock& mLock;
  int mSide;
};

// A pointer that holds the mutex of what it points to; empty when nothing was found.
template <class T>
class MutexPtr {
public:
  MutexPtr() noexcept = default;
  // Takes over a mutex that the caller has already grabbed.
  MutexPtr(T* object, MutexBase& mutex) noexcept : mObject(object), mMutex(&mutex) {}
  MutexPtr(MutexPtr&& other) noexcept
      : mObject(std::exchange(other.mObject, nullptr)), mMutex(std::exchange(other.mMutex, nullptr)) {}
  MutexPtr& operator=(MutexPtr&& other) noexcept {
    MutexPtr taken(std::move(other));
    std::swap(mObject, taken.mObject);
    std::swap(mMutex, taken.mMutex);
    return *this;
  }
  ~MutexPtr() { Release(); }

  void Release() noexcept {
    mObject = nullptr;
    if (MutexBase* const mutex = std::exchange(mMutex, nullptr)) mutex->Release();
  }
  bool Holds(MutexBase const& mutex) const noexcept { return mMutex == &mutex; }
  T* get() const noexcept { return mObject; }
  T& operator*() const noexcept { return *mObject; }
  T* operator->() const noexcept { return mObject; }
  explicit operator bool() const noexcept { return mObject != nullptr; }

private:
  T* mObject = nullptr;
  MutexBase* mMutex = nullptr;
};

}  // namespace Velmar
