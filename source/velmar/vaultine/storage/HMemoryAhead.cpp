#include "vaultine/storage/HMemoryAhead.h"

#include <sys/mman.h>

#include <memory>
#include <mutex>
#include <utility>

#include "support/Workers.h"

namespace Velmar {

namespace {

std::mutex sMutex;
std::unique_ptr<WorkerPool> sThread;

}  // namespace

void HMemoryAhead::Begin() {
  std::lock_guard const lock(sMutex);
  sThread = std::make_unique<WorkerPool>(u"MemoryAhead", 1);
}

void HMemoryAhead::End() {
  std::unique_ptr<WorkerPool> ended;  // after the mutex, which its work may want
  std::lock_guard const lock(sMutex);
  ended.swap(sThread);
}

void HMemoryAhead::Do(std::function<void()> work) {
  std::lock_guard const lock(sMutex);
  if (sThread && sThread->Start()) sThread->Post(std::move(work));
}

// Older systems don't know how: there the memory comes when it is touched.
void HMemoryAhead::Clear(void* hugePage) noexcept {
#ifdef MADV_POPULATE_WRITE
  ::madvise(hugePage, kHugePage, MADV_POPULATE_WRITE);
#else
  static_cast<void>(hugePage);
#endif
}

}  // namespace Velmar
