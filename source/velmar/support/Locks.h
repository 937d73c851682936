#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <utility>

#include "support/Export.h"

namespace Velmar {

class Thread;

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
  void Grab(Thread* = nullptr) override { mMutex.lock(); }
  void Release() override { mMutex.unlock(); }
  bool TryGrab(Thread* = nullptr) override { return mMutex.try_lock(); }

private:
  std::mutex mMutex;
};

// May be taken again by the thread that has it, and is free when that thread has released it as often.
class VELMAR_EXPORT ReentrantMutex : public MutexBase {
public:
  constexpr ReentrantMutex() noexcept = default;
  void Grab(Thread* = nullptr) override {
    void const* const self = ThreadMark();
    if (mOwner.load(std::memory_order_relaxed) != self) {
      mMutex.lock();
      mOwner.store(self, std::memory_order_relaxed);
    }
    ++mDepth;
  }
  void Release() override {
    if (--mDepth != 0) return;
    mOwner.store(nullptr, std::memory_order_relaxed);
    mMutex.unlock();
  }
  bool TryGrab(Thread* = nullptr) override {
    void const* const self = ThreadMark();
    if (mOwner.load(std::memory_order_relaxed) != self) {
      if (!mMutex.try_lock()) return false;
      mOwner.store(self, std::memory_order_relaxed);
    }
    ++mDepth;
    return true;
  }
  bool IsMine() const noexcept { return mOwner.load(std::memory_order_relaxed) == ThreadMark(); }

private:
  // An address that no other living thread has.
  static void const* ThreadMark() noexcept {
    static thread_local char mark;
    return &mark;
  }

  std::mutex mMutex;
  std::atomic<void const*> mOwner{nullptr};
  std::uint32_t mDepth = 0;  // the owner's alone
};

// For locks that are held through file and host access.
class VELMAR_EXPORT LongWaitMutex : public ReentrantMutex {};

// Many readers or one writer, in four bytes: every page frame has one. A waiting writer stops new readers, so a
// thread must not take it shared twice; made with kReadersFirst it lets them pass, and a thread may. A reader's
// hold may outlast the call that took it, and is never upgraded.
class VELMAR_EXPORT SharingLock {
public:
  enum Preference : std::uint32_t { kWritersFirst = 0, kReadersFirst = 1u << 30 };

  constexpr explicit SharingLock(Preference preference = kWritersFirst) noexcept : mState(preference) {}
  SharingLock(SharingLock const&) = delete;
  SharingLock& operator=(SharingLock const&) = delete;

  void ReaderGrab() noexcept {
    std::uint32_t state = mState.load(std::memory_order_relaxed);
    if (MayRead(state) && mState.compare_exchange_strong(state, state + 1, std::memory_order_acquire)) return;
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
    if ((state & kReaders) == 1 && (state & kWaitingWriters)) mState.notify_all();
  }

  void WriterGrab() noexcept {
    if (!WriterTryGrab()) WaitForWrite();
  }
  bool WriterTryGrab() noexcept {
    std::uint32_t state = mState.load(std::memory_order_relaxed);
    while (!(state & (kReaders | kWriter))) {
      if (mState.compare_exchange_weak(state, state | kWriter, std::memory_order_acquire)) return true;
    }
    return false;
  }
  void WriterRelease() noexcept {
    mState.fetch_and(~kWriter, std::memory_order_release);
    mState.notify_all();
  }

private:
  static constexpr std::uint32_t kReaders = 0x000FFFFF;
  static constexpr std::uint32_t kWaitingWriters = 0x3FF00000;
  static constexpr std::uint32_t kOneWaitingWriter = 0x00100000;
  static constexpr std::uint32_t kWriter = 0x80000000;

  static bool MayRead(std::uint32_t state) noexcept {
    return !(state & kWriter) && (!(state & kWaitingWriters) || (state & kReadersFirst));
  }
  void WaitForRead() noexcept;
  void WaitForWrite() noexcept;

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

// A signal without a waiter is lost: keep a flag beside it.
class VELMAR_EXPORT ConditionVar {
public:
  enum : int { kWoken = 0, kTimedOut = 1, kFailed = 2 };
  int Wait(CMutex& mutex, std::int32_t milliseconds);  // below 0: without limit
  bool Signal() noexcept {
    mCondition.notify_one();
    return true;
  }
  bool Broadcast() noexcept {
    mCondition.notify_all();
    return true;
  }

private:
  std::condition_variable mCondition;
};

// A count that waits at 0; may be taken on one thread and given on another. V beyond `most` is dropped.
class VELMAR_EXPORT Semaphore {
public:
  explicit Semaphore(std::int32_t count = 0, std::int32_t most = 0x7FFFFFFF) noexcept : mCount(count), mMost(most) {}
  void P();
  bool P(std::int32_t milliseconds);  // false: timed out
  void V();
  std::int32_t Count() const;

private:
  mutable std::mutex mMutex;
  std::condition_variable mCondition;
  std::int32_t mCount;
  std::int32_t const mMost;
};

// Keeps a signal that comes before the wait; a second one is dropped once `most` are kept.
class VELMAR_EXPORT FastSemaphore {
public:
  enum Result : int { kSignalled = 0, kTimedOut = 1, kFailed = 2 };
  FastSemaphore(std::int32_t count, std::int32_t most) noexcept : mSemaphore(count, most) {}
  void Signal() { mSemaphore.V(); }
  Result Wait() {
    mSemaphore.P();
    return kSignalled;
  }
  Result Wait(std::int32_t milliseconds) { return mSemaphore.P(milliseconds) ? kSignalled : kTimedOut; }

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
  enum Side : int { kShared = 1, kExclusive = 2 };
  SharingLockHolder(SharingLock& lock, Side side) noexcept : mLock(lock), mSide(side) {
    side == kShared ? mLock.ReaderGrab() : mLock.WriterGrab();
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
    std::swap(mObject, other.mObject);
    std::swap(mMutex, other.mMutex);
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
