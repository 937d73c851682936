#include "vaultine/storage/HFileLock.h"

#include <pthread.h>

#include <utility>

#include "support/LockOrder.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/HBTree.h"

namespace Velmar {

namespace {

// What others do under the lock mostly takes less time than falling asleep.
template <class Condition>
bool SpinUntil(Condition const& condition) noexcept {
  for (int i = 0; i < 2000; ++i) {
    if (condition()) return true;
    __builtin_ia32_pause();
  }
  return false;
}

}  // namespace

void HFileLock::Grab(Thread* thread) {
  ReentrantMutex::Grab(thread);
  LockOrder::TookFile();
  if (mDepth++ == 0) Begin();
}

bool HFileLock::TryGrab(Thread* thread) {
  if (!ReentrantMutex::TryGrab(thread)) return false;
  LockOrder::TookFile();
  if (mDepth++ == 0) Begin();
  return true;
}

bool HFileLock::TryGrabAlone() {
  if (IsMine() || !ReentrantMutex::TryGrab()) return false;
  LockOrder::TookFile();
  mDepth = 1;
  mExclusive.store(true);
  for (auto& cell : mCells) {
    if (cell.sharers.load() == 0) continue;
    Release();
    return false;
  }
  return true;
}

void HFileLock::Release() {
  LockOrder::GaveFile();
  if (--mDepth == 0) mExclusive.store(false, std::memory_order_release);
  ReentrantMutex::Release();
}

void HFileLock::Begin() {
  WaitForSharers();
  if (mOutgrownCount.load(std::memory_order_relaxed) == 0) return;
  std::vector<std::uint32_t> const pages = std::exchange(mOutgrownPages, {});
  mOutgrownCount.store(0, std::memory_order_relaxed);
  HBTree::Get().SplitOutgrownPages(mFile, pages);
}

bool HFileLock::NoteOutgrownPage(std::uint32_t page) {
  MemoryReserve const reserve;  // nobody would split it, and its block can't hold it
  std::lock_guard lock(mOutgrownMutex);
  mOutgrownPages.push_back(page);
  mOutgrownCount.store(static_cast<std::uint32_t>(mOutgrownPages.size()), std::memory_order_relaxed);
  return mOutgrownPages.size() >= 32;
}

void HFileLock::WaitForSharers() noexcept {
  mExclusive.store(true);
  for (auto& cell : mCells) {
    if (cell.sharers.load() == 0 || SpinUntil([&] { return cell.sharers.load() == 0; })) continue;
    while (std::uint32_t const sharers = cell.sharers.load()) SleepWhile(cell.sharers, sharers);
  }
}

HFileLock::Cell& HFileLock::CellOfThread() noexcept {
  // Threads' own blocks lie at regular distances.
  return mCells[(pthread_self() >> 12) * 0x9E3779B97F4A7C15u >> 60].sharers;
}

HFileLock::Cell* HFileLock::Share() {
  if (IsMine()) return nullptr;
  Cell& cell = CellOfThread();
  do {
    cell.fetch_add(1);
    if (!mExclusive.load()) return &cell;
    Leave(&cell);
  } while (SpinUntil([this] { return !mExclusive.load(std::memory_order_relaxed); }));
  // In line with those who want the file alone.
  ReentrantMutex::Grab();
  cell.fetch_add(1);
  ReentrantMutex::Release();
  return &cell;
}

}  // namespace Velmar
