#pragma once

namespace Velmar {

// Stands beside a mutex that all threads take all the time. Whoever forks has it at that moment: else the new process would wait for ever for
// a thread that it doesn't have, as soon as it makes a session or a file of its own.
class ForkLock {
public:
  template <class Mutex>
  explicit ForkLock(Mutex& mutex) noexcept : ForkLock(&mutex, &TryGrab<Mutex>, &Release<Mutex>) {}
  ~ForkLock();
  ForkLock(ForkLock const&) = delete;
  ForkLock& operator=(ForkLock const&) = delete;

  // Waits for a moment at which nobody has one of them, but no longer than a second. It keeps none while it waits: so they may have any order.
  static void GrabAll() noexcept;
  static void ReleaseAll() noexcept;  // in both processes

private:
  template <class Mutex>
  static bool TryGrab(void* object) {
    auto& mutex = *static_cast<Mutex*>(object);
    if constexpr (requires { mutex.TryGrab(); }) {
      return mutex.TryGrab();
    } else {
      return mutex.try_lock();
    }
  }
  template <class Mutex>
  static void Release(void* object) {
    auto& mutex = *static_cast<Mutex*>(object);
    if constexpr (requires { mutex.Release(); }) {
      mutex.Release();
    } else {
      mutex.unlock();
    }
  }

  ForkLock(void* mutex, bool (*tryGrab)(void*), void (*release)(void*)) noexcept;
  static bool TryGrabAll() noexcept;
  static void ReleaseUntil(ForkLock const* end) noexcept;

  void* const mMutex;
  bool (*const mTryGrab)(void*);
  void (*const mRelease)(void*);
  ForkLock* mNext;
  ForkLock* mPrevious = nullptr;
};

}  // namespace Velmar
