#include "support/LockFreeStack.h"

#include <map>
#include <mutex>
#include <new>

namespace Velmar {

namespace {

// What was deleted, by size, chained through its first bytes behind the link that a late reader may still look at.
struct Freed {
  void* link;
  Freed* next;
};

struct Store {
  std::mutex mutex;
  std::map<std::size_t, Freed*> bySize;
};

// Items are deleted while the process ends, too.
Store& TheStore() {
  static Store* const store = new Store;
  return *store;
}

std::size_t Rounded(std::size_t size) noexcept { return (size + 63) / 64 * 64; }

}  // namespace

void* LockFreeStackItem::operator new(std::size_t size) {
  size = Rounded(size);
  Store& store = TheStore();
  std::lock_guard const lock(store.mutex);
  Freed*& first = store.bySize[size];
  if (Freed* const item = first) {
    first = item->next;
    return item;
  }
  return ::operator new(size, std::align_val_t(64));
}

void LockFreeStackItem::operator delete(void* item, std::size_t size) noexcept {
  if (!item) return;
  Store& store = TheStore();
  std::lock_guard const lock(store.mutex);
  Freed*& first = store.bySize[Rounded(size)];
  static_cast<Freed*>(item)->next = first;
  first = static_cast<Freed*>(item);
}

}  // namespace Velmar
