#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "support/Locks.h"

namespace Velmar {

class HBFile;

// The storage lock of one file. As a mutex it gives the file to one thread alone. Beside that, threads that
// read or change the nodes of single pages share it, each for the time of one call and with the lock of the
// page where it works; the pages' order, the index and the file stay as they are meanwhile.
//
// Those who share count themselves in cells that they seldom have in common, so that they don't slow each
// other down.
//
// To split a page takes the whole file, and to get that from many threads takes long. So a page in the cache
// may outgrow its block by a few nodes while the file is shared, and the next owner of the mutex first splits
// all such pages: whoever has the file alone meets none.
class HFileLock final : public LongWaitMutex {
public:
  using Cell = std::atomic<std::uint32_t>;

  explicit HFileLock(HBFile& file) noexcept : mFile(file) {}

  void Grab(Thread* thread = nullptr) override;
  void Release() override;
  bool TryGrab(Thread* thread = nullptr) override;

  std::uint32_t GetDepth() const noexcept { return mDepth; }  // of the thread that has it

  // Takes the mutex only if that is free and nobody shares, this thread included.
  bool TryGrabAlone();

  // Null when this thread has the mutex already, which is more. Never take the mutex while sharing.
  Cell* Share();
  void Leave(Cell* cell) noexcept {
    if (cell && cell->fetch_sub(1) == 1 && mExclusive.load()) WakeOne(*cell);
  }

  // By someone who shares and has the page's lock.
  bool NoteOutgrownPage(std::uint32_t page);  // true when there are many

private:
  static constexpr std::uint32_t kCells = 16;

  Cell& CellOfThread() noexcept;
  void WaitForSharers() noexcept;
  void Begin();

  HBFile& mFile;
  std::mutex mOutgrownMutex;
  std::vector<std::uint32_t> mOutgrownPages;
  std::atomic<std::uint32_t> mOutgrownCount{0};

  // Whoever shares raises its cell before it looks here, and the owner of the mutex sets this before it looks
  // at the cells: at least one of them sees the other.
  std::atomic<bool> mExclusive{false};
  std::uint32_t mDepth = 0;
  struct alignas(64) {
    Cell sharers{0};
  } mCells[kCells];
};

}  // namespace Velmar
