#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "support/Export.h"

namespace Velmar {

// Base of what lies in a LockFreeStack. A thread that pops reads the link of an item that another one may
// just have popped and deleted, so the memory of items goes back to a store of its own and never to the
// system.
class VELMAR_EXPORT LockFreeStackItem {
public:
  static void* operator new(std::size_t size);
  static void* operator new(std::size_t, void* place) noexcept { return place; }
  static void operator delete(void* item) noexcept;

protected:
  // The link is left as it is: an item is made where such a late reader may still look.
  LockFreeStackItem() noexcept {}
  LockFreeStackItem(LockFreeStackItem const&) noexcept {}
  LockFreeStackItem& operator=(LockFreeStackItem const&) noexcept { return *this; }
  ~LockFreeStackItem() = default;

private:
  friend class LockFreeLane;

  LockFreeStackItem* mNext;
  std::uint32_t mDepth;  // how many there are from here on down
};

// One list of items. Threads begin at lanes of their own, since a head that all of them change at once costs
// more than the memory that it hands out.
class alignas(64) VELMAR_EXPORT LockFreeLane {
public:
  static constexpr unsigned kLanes = 8;
  static unsigned OfThisThread() noexcept {
    return sOfThisThread < kLanes ? sOfThisThread : ChooseForThisThread();
  }

  LockFreeStackItem* Pop() noexcept {
    std::uint64_t head = mHead.load(std::memory_order_acquire);
    while (LockFreeStackItem* const item = ItemOf(head)) {
      std::uint64_t const next = WordOf(LateRead(item->mNext), head);
      if (mHead.compare_exchange_weak(head, next, std::memory_order_acquire)) return item;
    }
    return nullptr;
  }
  void Push(LockFreeStackItem& item) noexcept {
    std::uint64_t head = mHead.load(std::memory_order_acquire);
    do {
      LockFreeStackItem* const below = ItemOf(head);
      // Who has read the head before the item left may be reading these.
      __atomic_store_n(&item.mNext, below, __ATOMIC_RELAXED);
      __atomic_store_n(&item.mDepth, below ? LateRead(below->mDepth) + 1 : 1, __ATOMIC_RELAXED);
    } while (!mHead.compare_exchange_weak(head, WordOf(&item, head + 1), std::memory_order_acq_rel,
                                          std::memory_order_acquire));
  }
  // Begins with the calling thread's own lane, and takes from the others only when that is empty.
  static LockFreeStackItem* PopFromAny(LockFreeLane* lanes) noexcept {
    unsigned const own = OfThisThread();
    for (unsigned i = 0; i < kLanes; ++i) {
      if (LockFreeStackItem* const item = lanes[(own + i) % kLanes].Pop()) return item;
    }
    return nullptr;
  }
  std::uint32_t GetDepth() const noexcept {
    for (std::uint64_t head = mHead.load(std::memory_order_acquire);;) {
      LockFreeStackItem const* const item = ItemOf(head);
      std::uint32_t const depth = item ? LateRead(item->mDepth) : 0;
      std::uint64_t const now = mHead.load(std::memory_order_acquire);
      if (now == head) return depth;
      head = now;
    }
  }

private:
  // The upper 45 bits are the address, which is a multiple of 8 below 2^48; the lower 19 count the pushes. An
  // item that left and came back between a thread's two looks at the head gives another word.
  static constexpr std::uint64_t kPushes = (1 << 19) - 1;
  static LockFreeStackItem* ItemOf(std::uint64_t word) noexcept {
    return reinterpret_cast<LockFreeStackItem*>(word >> 19 << 3);
  }
  static std::uint64_t WordOf(LockFreeStackItem* item, std::uint64_t pushes) noexcept {
    return reinterpret_cast<std::uintptr_t>(item) << 16 | (pushes & kPushes);
  }

  // Whoever popped the item may be writing here. The head has changed then, and what was read is thrown away.
  template <class Value>
  __attribute__((no_sanitize("thread"))) static Value LateRead(Value const& value) noexcept {
    return __atomic_load_n(&value, __ATOMIC_RELAXED);
  }

  static unsigned ChooseForThisThread() noexcept;
  [[gnu::tls_model("initial-exec")]] static constinit thread_local unsigned sOfThisThread;

  std::atomic<std::uint64_t> mHead{0};
};

// A pool for all threads, of items that derive from LockFreeStackItem. What a thread has put back last it
// gets first.
template <class T>
class LockFreeStack {
public:
  constexpr explicit LockFreeStack(bool deleteOnClear = false) noexcept : mDeleteOnClear(deleteOnClear) {}
  virtual ~LockFreeStack() { LockFreeStack::Clear(); }
  LockFreeStack(LockFreeStack const&) = delete;
  LockFreeStack& operator=(LockFreeStack const&) = delete;

  virtual void Push(T* item) noexcept { mLanes[LockFreeLane::OfThisThread()].Push(*item); }
  virtual T* Pop() noexcept {  // null when it is empty
    return static_cast<T*>(LockFreeLane::PopFromAny(mLanes));
  }
  virtual void Clear() {  // deletes the items when it owns them
    while (T* const item = Pop()) {
      if (mDeleteOnClear) delete item;
    }
  }
  virtual std::uint32_t GetDepth() const noexcept {
    std::uint32_t depth = 0;
    for (LockFreeLane const& lane : mLanes) depth += lane.GetDepth();
    return depth;
  }
  virtual void PushArray(T* first, std::uint32_t count) noexcept {  // items that lie one after another
    while (count > 0) LockFreeStack::Push(&first[--count]);
  }

private:
  LockFreeLane mLanes[LockFreeLane::kLanes];
  bool const mDeleteOnClear;
};

}  // namespace Velmar
