#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>

#include "support/Export.h"

namespace Velmar {

// Base of what lies in a LockFreeStack. A thread that pops reads the link of an item that another one may just have
// popped and deleted, so the memory of items goes back to a store of its own and never to the system.
class VELMAR_EXPORT LockFreeStackItem {
public:
  static void* operator new(std::size_t size);
  static void* operator new(std::size_t, void* place) noexcept { return place; }
  static void operator delete(void* item, std::size_t size) noexcept;

protected:
  LockFreeStackItem() noexcept = default;
  LockFreeStackItem(LockFreeStackItem const&) noexcept {}
  LockFreeStackItem& operator=(LockFreeStackItem const&) noexcept { return *this; }
  ~LockFreeStackItem() = default;

private:
  template <class T>
  friend class LockFreeStack;
  std::atomic<LockFreeStackItem*> mNext{nullptr};
};

// A pool for all threads: the item that was put back last comes out first.
template <class T>
class LockFreeStack {
public:
  explicit LockFreeStack(bool deleteOnClear = false) noexcept : mDeleteOnClear(deleteOnClear) {}
  virtual ~LockFreeStack() { LockFreeStack::Clear(); }
  LockFreeStack(LockFreeStack const&) = delete;
  LockFreeStack& operator=(LockFreeStack const&) = delete;

  virtual void Push(T* item) noexcept { PushChain(item, item, 1); }
  virtual T* Pop() noexcept {  // null when it is empty
    std::uint64_t head = mHead.load(std::memory_order_acquire);
    while (LockFreeStackItem* const item = Pointer(head)) {
      std::uint64_t const next = Word(item->mNext.load(std::memory_order_relaxed), head);
      if (!mHead.compare_exchange_weak(head, next, std::memory_order_acquire)) continue;
      mDepth.fetch_sub(1, std::memory_order_relaxed);
      return static_cast<T*>(item);
    }
    return nullptr;
  }
  virtual void Clear() {  // deletes what is in it when it was told to
    while (T* const item = Pop()) {
      if (mDeleteOnClear) delete item;
    }
  }
  virtual std::uint32_t GetDepth() const noexcept { return mDepth.load(std::memory_order_relaxed); }
  virtual void PushArray(T* first, std::uint32_t count) noexcept {
    if (count == 0) return;
    for (std::uint32_t i = 0; i + 1 < count; ++i) Link(first[i]).store(&Base(first[i + 1]), std::memory_order_relaxed);
    PushChain(first, first + (count - 1), count);
  }

  void SetDeleteOnClear(bool on) noexcept { mDeleteOnClear = on; }

private:
  // The upper 16 bits count the pushes and pops: an item that left and came back between a thread's two looks at the
  // head gives a different word.
  static constexpr std::uint64_t kPointerBits = (1ull << 48) - 1;
  static LockFreeStackItem* Pointer(std::uint64_t word) noexcept {
    return reinterpret_cast<LockFreeStackItem*>(word & kPointerBits);
  }
  static std::uint64_t Word(LockFreeStackItem* item, std::uint64_t former) noexcept {
    return (reinterpret_cast<std::uintptr_t>(item) & kPointerBits) | ((former & ~kPointerBits) + kPointerBits + 1);
  }
  static LockFreeStackItem& Base(T& item) noexcept { return item; }
  static std::atomic<LockFreeStackItem*>& Link(T& item) noexcept { return Base(item).mNext; }

  void PushChain(T* first, T* last, std::uint32_t count) noexcept {
    std::uint64_t head = mHead.load(std::memory_order_relaxed);
    do {
      Link(*last).store(Pointer(head), std::memory_order_relaxed);
    } while (!mHead.compare_exchange_weak(head, Word(first, head), std::memory_order_release, std::memory_order_relaxed));
    mDepth.fetch_add(count, std::memory_order_relaxed);
  }

  alignas(64) std::atomic<std::uint64_t> mHead{0};
  std::atomic<std::uint32_t> mDepth{0};
  bool mDeleteOnClear;
};

}  // namespace Velmar
