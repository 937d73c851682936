#pragma once

#include <atomic>
#include <cstdint>

#include "support/Locks.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

class HBFile;

inline constexpr std::uint32_t kNoPage = 0xFFFFFFFF;

// One place of the page cache: it holds one page of one file, or none. Only the cache makes frames, and they
// live as long as it does, since positions keep pointers to them as hints. Touch the page only while the
// frame is pinned. Who may change it is settled by the file's storage lock or, where pages are locked one by
// one, by the frame's own lock.
class alignas(64) HFrame {
public:
  HFrame() = default;
  HFrame(HFrame const&) = delete;
  HFrame& operator=(HFrame const&) = delete;

  HBFile* GetFile() const noexcept { return mFile.load(std::memory_order_relaxed); }
  std::uint32_t GetPageNumber() const noexcept { return mPageNumber.load(std::memory_order_relaxed); }
  // To change it: HPageChange.h.
  HPage const& GetPage() const noexcept { return *reinterpret_cast<HPage const*>(PageRoom()); }
  std::uint64_t GetSCN() const noexcept { return GetPage().GetModificationCount(); }

  // Marks the page as changed and stamps it with the file's next change sequence number.
  void SetDirty(bool isNews = true);  // else the page gets the number of the last change
  void ClearDirty();
  // The log has the page as it is: the next change is news to it again.
  void TLClearDirty() noexcept { mIsNoted.store(false, std::memory_order_relaxed); }

  // The lock of the page, for those who share the file with others; one page at a time for each thread.
  void LockPage(bool exclusive) noexcept { exclusive ? mLock.WriterGrab() : mLock.ReaderGrab(); }
  void UnlockPage(bool exclusive) noexcept { exclusive ? mLock.WriterRelease() : mLock.ReaderRelease(); }

  bool IsDirty() const noexcept { return mDirty.load(std::memory_order_acquire); }
  bool IsPinned() const noexcept { return (mPins.load(std::memory_order_relaxed) & ~kClaimed) != 0; }
  bool IsFreeFrame() const noexcept { return GetPageNumber() == kNoPage; }

private:
  friend class HCacheMgr;
  friend class HPageChange;
  HPage& PageToChange() const noexcept { return *reinterpret_cast<HPage*>(PageRoom()); }

  // Frames stand at the front of their slab, their pages behind them in the same order. So a page can be on
  // its way to the processor before the frame is, and the whole slab fits into one huge page.
  static constexpr std::uintptr_t kSlabSize = 2 << 20;
  static constexpr std::uint32_t kFramesPerSlab = kSlabSize / (64 + HPage::kRoom);
  unsigned char* PageRoom() const noexcept {
    std::uintptr_t const address = reinterpret_cast<std::uintptr_t>(this);
    std::uintptr_t const slab = address & ~(kSlabSize - 1);
    return reinterpret_cast<unsigned char*>(slab + 64 * kFramesPerSlab +
                                            (address - slab) / 64 * HPage::kRoom);
  }
  static HFrame& OfPage(HPage const& page) noexcept {
    std::uintptr_t const address = reinterpret_cast<std::uintptr_t>(&page);
    std::uintptr_t const slab = address & ~(kSlabSize - 1);
    return reinterpret_cast<HFrame*>(slab)[(address - slab - 64 * kFramesPerSlab) / HPage::kRoom];
  }

  // Pins are counted without a lock. A thread that gives the frame another page first claims it, which works
  // only while nobody has it pinned; a pin that meets the claim is taken back at once.
  static constexpr std::uint32_t kClaimed = 0x80000000;

  bool TryPin(HBFile const* file, std::uint32_t page) noexcept {
    std::uint32_t const before = mPins.fetch_add(1, std::memory_order_acquire);
    if (!(before & kClaimed) && GetPageNumber() == page && GetFile() == file) return true;
    mPins.fetch_sub(1, std::memory_order_release);
    return false;
  }
  void Unpin() noexcept { mPins.fetch_sub(1, std::memory_order_release); }
  bool TryClaim() noexcept {
    std::uint32_t none = 0;
    return mPins.compare_exchange_strong(none, kClaimed, std::memory_order_acq_rel,
                                         std::memory_order_relaxed);
  }
  void ReleaseClaim() noexcept { mPins.fetch_sub(kClaimed, std::memory_order_release); }
  void ClaimToPin() noexcept { mPins.fetch_add(1 - kClaimed, std::memory_order_release); }
  void SetIdentity(HBFile* file, std::uint32_t page) noexcept {
    mFile.store(file, std::memory_order_relaxed);
    mPageNumber.store(page, std::memory_order_relaxed);
    TLClearDirty();
  }

  std::atomic<std::uint32_t> mPins{0};
  std::atomic<std::uint32_t> mPageNumber{kNoPage};
  std::atomic<HBFile*> mFile{nullptr};
  std::atomic<std::uint64_t> mResidentAs{0};  // see HCacheMgr::FindIndexPage
  HFrame* mBucketLink = nullptr;              // both under the bucket's mutex
  bool mHashed = false;
  std::atomic<bool> mDirty{false};
  std::atomic<bool> mUsed{false};     // since the sweep for frames to reuse last came by
  std::atomic<bool> mIsNoted{false};  // by the transaction log, as changed
  std::uint8_t mLockMode = 0;         // which side of the lock the pin holds: kPinShared, kPinExclusive or 0
  SharingLock mLock;
};
static_assert(sizeof(HFrame) == 64);

}  // namespace Velmar
