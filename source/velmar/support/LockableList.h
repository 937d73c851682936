#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <type_traits>
#include <vector>

#include "support/Locks.h"

namespace Velmar {

// A list for all threads: 32 sub-lists under one lock. Nothing vanishes during a walk; entries may be added
// and removed in one's own, since whole logins run inside walks. T is a pointer or a plain number.
template <class T>
class LockableList {
public:
  static constexpr int kSubLists = 32;

  void AtomicAddItem(T item) {
    LockMutex lock(mMutex);
    mLists[SubListOf(item)].push_back(item);
    mCount.fetch_add(1, std::memory_order_relaxed);
  }

  bool AtomicRemoveItem(T item) {
    LockMutex lock(mMutex);
    std::vector<T>& list = mLists[SubListOf(item)];
    for (std::size_t i = 0; i < list.size(); ++i) {
      if (list[i] != item) continue;
      list.erase(list.begin() + static_cast<std::ptrdiff_t>(i));
      // Walks under way on this thread go on with the entry that took its place.
      for (Walk* walk = mWalks; walk; walk = walk->outer) {
        if (walk->list == &list && i < walk->next) --walk->next;
      }
      mCount.fetch_sub(1, std::memory_order_relaxed);
      return true;
    }
    return false;
  }

  std::uint32_t GetCount() const noexcept { return mCount.load(std::memory_order_relaxed); }
  void GrabLists() { mMutex.Grab(); }
  void ReleaseLists() { mMutex.Release(); }
  ReentrantMutex& GetMutex() noexcept { return mMutex; }

  // Visits the sub-lists from the last to the first, each from its first entry, until the visitor answers
  // false.
  template <class Visitor>
  void ForEach(Visitor&& visit) {
    LockMutex lock(mMutex);
    Walk walk{mWalks, nullptr, 0};
    mWalks = &walk;
    struct Leave {
      ~Leave() { list.mWalks = walk.outer; }
      LockableList& list;
      Walk& walk;
    } leave{*this, walk};
    for (int i = kSubLists; i-- > 0;) {
      walk.list = &mLists[i];
      walk.next = 0;
      while (walk.next < walk.list->size()) {
        T const item = (*walk.list)[walk.next++];
        if (!visit(item)) return;
      }
    }
  }

private:
  struct Walk {
    Walk* outer;
    std::vector<T>* list;
    std::size_t next;
  };

  static std::size_t SubListOf(T item) noexcept {
    if constexpr (std::is_pointer_v<T>) {
      return reinterpret_cast<std::uintptr_t>(item) >> 4 & (kSubLists - 1);
    } else {
      return static_cast<std::size_t>(item) >> 4 & (kSubLists - 1);
    }
  }

  ReentrantMutex mMutex;
  std::array<std::vector<T>, kSubLists> mLists;
  std::atomic<std::uint32_t> mCount{0};
  Walk* mWalks = nullptr;
};

}  // namespace Velmar
