#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "HBFile.h"
#include "support/Error.h"
#include "support/ForkLock.h"
#include "support/Stats.h"
#include "vaultine/storage/HFrame.h"

namespace Velmar {

// How PinPage finds and locks a page.
enum PinMode : int {
  kPinNoFreeCheck = 0x01,  // a free page is no error
  kPinRawRead = 0x02,      // the header is enough: nodes are not looked at
  kPinTolerant = 0x04,     // failures neither print nor close the file
  kPinFindOnly = 0x08,     // only a page that is in the cache already
  kPinAllowEOF = 0x10,     // past the end of the file stands an empty free page
  kPinShared = 0x20,
  kPinExclusive = 0x40,
  kPinTryExclusive = 0x80,  // no pin when the frame's lock is busy
};

// What whoever was led to a page knows of it. A disk may bring back another one, or one of yesterday: it is asked of each page
// that comes from the database, and false closes the file.
class HPageProof {
public:
  virtual bool Fits(HPage const& page) const = 0;

protected:
  ~HPageProof() = default;
};

// What FlushFile does.
enum FlushMode : int {
  kFlushLocked = 0x01,      // the caller holds the file's storage lock
  kFlushInvalidate = 0x02,  // afterwards no page of the file is in the cache
  kFlushDiscard = 0x04,     // changed pages are dropped, not written
  kFlushLast = 0x08,        // on a full disk they are left to the next opening
};

// The pages of all open files, shared by every thread. A pinned page stays in memory: unpin it as soon as its
// bytes are read, and never wait for another file's lock with one in hand.
//
// A page in the cache is found and pinned without any lock, through the head of its bucket. Only a miss, and
// a page that another thread is just reading or writing out, go through the bucket's mutex.
//
// Applications size it, say how long changes may wait, and read its counts; the rest is the engine's.
class HCacheMgr {
public:
  HCacheMgr(std::uint32_t sizeKB, bool multithreadedAccess);
  ~HCacheMgr();  // writes all changed pages first
  HCacheMgr(HCacheMgr const&) = delete;
  HCacheMgr& operator=(HCacheMgr const&) = delete;

  VELMAR_EXPORT std::uint32_t SetCacheSize(std::uint32_t sizeKB);  // returns the size it got
  std::uint32_t GetCacheSize() const noexcept {
    return mFrameCount.load(std::memory_order_relaxed) * kKBPerFrame;
  }
  std::uint32_t GetMinCacheSize() const noexcept { return mLeastFrames * kKBPerFrame; }
  std::uint32_t GetMaxCacheSize() const noexcept { return mFrames.GetCapacity() * kKBPerFrame; }
  VELMAR_EXPORT std::uint32_t GetMaxHashDepth() const;  // of all buckets

  // Null when the page can't be had. The tag names the caller in diagnostics; the hint is the frame where the
  // caller last saw the page.
  HFrame* PinPage(int tag, HBFile* file, std::uint32_t page, int mode = 0, HFrame* hint = nullptr,
                  HPageProof const* proof = nullptr);
  void UnpinPage(int tag, HFrame* frame);
  // Begins to bring a page that is in the cache to the processor, for someone who will soon want it.
  void PrefetchPage(HBFile const* file, std::uint32_t page) const noexcept {
    if (HFrame const* const head = Bucket(Hash(file, page)).load(std::memory_order_acquire)) {
      __builtin_prefetch(head);
      head->GetPage().Prefetch();
    }
  }

  // An index page, for reading by someone who holds or shares the file's storage lock. Mostly it comes
  // without a pin: it leaves the cache only while nobody has that lock, so that searches by many threads
  // don't have to count themselves in the few frames that all of them go through. `pinned` tells whether it
  // must be unpinned.
  HFrame* FindIndexPage(HBFile* file, std::uint32_t page, bool& pinned);

  // Pages that have outgrown their blocks stay in the cache until they are split: no more than it can bear.
  bool AddOutgrownPage() noexcept {
    if (mOutgrownCount.load(std::memory_order_relaxed) >= CountUsableFrames() / 8) return false;
    mOutgrownCount.fetch_add(1, std::memory_order_relaxed);
    return true;
  }
  void RemoveOutgrownPages(std::size_t count) noexcept {
    mOutgrownCount.fetch_sub(static_cast<std::uint32_t>(count), std::memory_order_relaxed);
  }

  HFrame* GetNewPage(HBFile* file,
                     std::uint32_t& page);  // an empty page, pinned; null when the file can't grow
  HFrame* WriteNewPage(HBFile* file,
                       std::uint32_t page);  // the same under a page number that the caller chose
  void FreePage(HFrame* frame);              // and unpins it
  // Lets two pinned pages trade their page numbers; frames and contents stay together.
  void SwapPages(HFrame* a, HFrame* b);

  Error WritePage(HFrame* frame);  // now; it stays marked as changed
  VELMAR_EXPORT void FlushPages(std::uint32_t count,
                                bool useFlushLock);  // of all files; 0: all that are changed now
  // With a length the file has so many pages afterwards.
  Error FlushFile(HBFile* file, int mode, std::uint32_t length = 0);
  // Tells in the midst of a flush when the moment is whose state it writes, and when it is written: until then nobody
  // else changes the file on the disk. The first is told under the storage lock.
  void FlushBetween(HBFile& file, std::function<void()> const& atMoment,
                    std::function<void(Error const&)> const& whenWritten);
  // Leaves a paused file as it is. What that lacks waits for the end of its pause (kErrorRetry), in its journal.
  // Each flush has waited for the disk, but copies are written past their pages, too: these do so only with `syncs`.
  Error WriteInPassing(HBFile& file, bool syncs = false);
  // Answers 0 once neither a kill nor a power cut can take back what was done to the file so far. While it is paused, or has no room to
  // grow, its journal has that.
  Error Harden(HBFile& file);
  Error WriteChangedPages(HBFile& file, bool locked, std::uint32_t length = 0);
  // Takes the storage lock at a moment when the disk has all that other files were changed together with this one: whoever has it can't
  // wait for them.
  void GrabWithoutJointChanges(HBFile& file);
  // Whether so many changed pages of one file are too many to be left in the cache: the next operations must
  // find others whose frames they can take.
  bool IsFilledBy(std::size_t changedPages) const noexcept {
    std::uint32_t const frames = CountUsableFrames();
    return changedPages >= 64 && GetDirtyCount() >= frames / 4 * 3 &&
           mFramesInUse.load(std::memory_order_relaxed) >= frames - frames / 16;
  }
  // For a change that is about to come, of so many bytes in pages that are there and in new ones: its flush has room beside the file then,
  // also when others fill the disk before that is written. False when the disk has none any more, or the log of the file. As long as somebody
  // keeps it nobody else gets it.
  bool TakeRoomToFlush(HBFile& file, std::uint64_t changed, std::uint64_t made = 0,
                       std::shared_ptr<void>* kept = nullptr);
  // Drops one page, put aside first when changed. It stays when others have it pinned, unless it lacks nodes.
  void Invalidate(HBFile* file, std::uint32_t page);
  void Forget(HBFile* file, std::uint32_t page);  // drops one page as it is
  // Drops pages that were read tolerantly and lack nodes, before anyone else finds them. The caller has had the
  // file alone since he read them.
  void ForgetDamagedPages(HBFile& file);
  std::uint32_t CountDamagedReads() const noexcept { return mDamagedReads.load(std::memory_order_relaxed); }
  VELMAR_EXPORT bool FlushEntireCache();  // and waits for the disk
  // Like the cleaner, which does it at once. Whoever calls exit() may have been interrupted with any lock in his hand, and so this
  // waits for a few seconds at most. Told to, it also closes files that would need a verification, since nobody else can any more.
  void FlushAtExit(bool closes);
  // Whether the disk of a file has been at work for more than a second, or stands still. Whoever would write to it here waits, too.
  bool IsSlow(HBFile const& file) const;
  // How long changes may wait in memory. 0, as usual: a second.
  void SetFlushDelay(std::uint32_t seconds) noexcept {
    mFlushDelay.store(seconds, std::memory_order_relaxed);
  }

  // Of a page that a flush awaits, by someone who is about to change it.
  void CopyForFlush(HPage const& page) noexcept;

  // Whoever forks takes it. Flushes of the whole cache share it, and so does what the engine's threads do for sessions.
  static SharingLock& GetFlushLock() noexcept;
  static bool GrabFlushLock() noexcept;  // false: that took too long
  static void ReleaseFlushLock() noexcept;
  static void ForgetFlushLock() noexcept;  // in the new process, where nobody has it

  bool MultithreadedAccess() const noexcept { return mMultithreadedAccess; }
  void SetStatsGathering(bool on) noexcept { mGatherStats.store(on, std::memory_order_relaxed); }
  bool GetStatsGathering() const noexcept { return mGatherStats.load(std::memory_order_relaxed); }
  VELMAR_EXPORT StatsItem<2>& GetAndResetCacheHitStatsInfo(StatsItem<2>& hitsAndMisses);
  std::uint32_t GetDirtyCount() const noexcept { return sDirtyCount.load(std::memory_order_relaxed); }
  std::uint64_t GetFlushCount() const noexcept { return mFlushCount.load(std::memory_order_relaxed); }
  VELMAR_EXPORT void DumpCacheInfo() const;

private:
  friend class HFrame;
  class Flush;
  class PageCleanerThread;

  static constexpr std::uint32_t kKBPerFrame = 6;
  static constexpr std::uint32_t kFewestFrames = 673;
  static constexpr std::uint32_t kStripes = 32;

  struct BucketTable {
    explicit BucketTable(std::uint32_t size) : mask(size - 1), heads(new std::atomic<HFrame*>[size] {}) {}
    std::atomic<HFrame*>& At(std::uint32_t hash) const noexcept { return heads[hash & mask]; }
    std::uint32_t const mask;
    std::unique_ptr<std::atomic<HFrame*>[]> const heads;
  };

  // Address space for as many frames and their pages as the machine could hold. It takes memory only as
  // frames come into use, and in huge pages where the system has them: else each random read would begin with
  // a walk through the page tables.
  class FrameMemory {
  public:
    explicit FrameMemory(std::uint64_t mostFrames);
    ~FrameMemory();
    FrameMemory(FrameMemory const&) = delete;
    FrameMemory& operator=(FrameMemory const&) = delete;
    HFrame* At(std::uint32_t index) const noexcept {
      std::size_t const slab = index / HFrame::kFramesPerSlab;
      return reinterpret_cast<HFrame*>(mSlabs + slab * HFrame::kSlabSize) + index % HFrame::kFramesPerSlab;
    }
    std::uint32_t GetCapacity() const noexcept {
      return static_cast<std::uint32_t>(CountSlabs() * HFrame::kFramesPerSlab);
    }
    std::uint32_t Provide(std::uint32_t frames) noexcept;  // returns for how many there is room
    void GiveBackPages(std::uint32_t first, std::uint32_t end) noexcept;

  private:
    std::size_t CountSlabs() const noexcept {
      return (mSize - (mSlabs - static_cast<unsigned char*>(mMapping))) / HFrame::kSlabSize;
    }
    std::size_t mSize = 0;
    std::size_t mUsable = 0;
    void* mMapping = nullptr;
    unsigned char* mSlabs = nullptr;
  };

  // Guards every 32nd bucket, and holds those who wait for a page that is on its way in or out.
  struct alignas(64) Stripe {
    void Wait(std::unique_lock<std::mutex>& lock) {
      ++waiters;
      arrived.wait(lock);
      --waiters;
    }
    void WakeWaiters() {
      std::lock_guard lock(mutex);
      if (waiters) arrived.notify_all();
    }
    std::mutex mutex;
    ForkLock const atFork{mutex};
    std::condition_variable arrived;
    std::uint32_t waiters = 0;
  };

  static std::uint32_t Hash(HBFile const* file, std::uint32_t page) noexcept {
    // Neighbouring pages of a file lie in neighbouring buckets; files begin far apart.
    return static_cast<std::uint32_t>((reinterpret_cast<std::uintptr_t>(file) >> 6) * 0x9E3779B97F4A7C15u >>
                                      32) +
           page;
  }
  std::atomic<HFrame*>& Bucket(std::uint32_t hash) const noexcept {
    return mBuckets.load(std::memory_order_acquire)->At(hash);
  }
  Stripe& StripeOf(std::uint32_t hash) const noexcept { return mStripes[hash % kStripes]; }
  void GrowBuckets(std::uint32_t frames);
  void HashLocked(HFrame& frame, std::uint32_t hash) noexcept;
  void UnhashLocked(HFrame& frame, std::uint32_t hash) noexcept;
  void Unhash(HFrame& frame);

  HFrame& Frame(std::uint32_t index) const noexcept { return *mFrames.At(index); }
  // Pages of many small nodes take more memory than their frames have, and leave room for fewer others.
  std::uint32_t CountUsableFrames() const noexcept {
    std::uint32_t const frames = mFrameCount.load(std::memory_order_relaxed);
    std::uint32_t const taken = static_cast<std::uint32_t>(HPage::GetSlotMemory() / HPage::kRoom);
    return frames > taken + kFewestFrames ? frames - taken : std::min(frames, kFewestFrames);
  }
  void DropPagesOfSmallNodes();
  HFrame* TakeSpareFrame();
  void NoteSpareFrame(HFrame& frame);
  HFrame* FindFrame();
  // The page as which a frame is resident, in one number that no other page ever has.
  static std::uint64_t ResidentName(HBFile const& file, std::uint32_t page) noexcept;
  void EndResidence(HFrame& frame) noexcept;  // by someone who has the file alone
  bool TryEndResidence(HFrame& frame);
  bool TakeOverFrame(HFrame& frame);
  void GiveBack(HFrame& frame);

  HFrame* PinThroughBucket(HBFile* file, std::uint32_t page, std::uint32_t hash, int mode,
                           HPageProof const* proof);
  HFrame* LockPinned(HFrame* frame, HBFile* file, std::uint32_t page, int mode);
  static void ReleaseLock(HFrame& frame, std::uint8_t side) noexcept;

  static Error ReadPage(HFrame& frame, HBFile* file, std::uint32_t page, int mode, HPageProof const* proof);
  static Error WriteBlocks(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                           std::uint32_t count);
  void PutAside(HFrame& frame, HBFile& file);
  void StoreForFlush(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count);
  bool TryWriteChangedPages(HBFile& file, int mode);
  void FlushFiles(std::vector<HBFile*> const& files, std::uint32_t count, bool waits, int mode = 0);
  void DropPages(HBFile& file);
  void Drop(HFrame& frame);  // that the caller has pinned, as it is
  void StartCleaner();
  void StopCleaner();

  bool const mMultithreadedAccess;
  std::uint32_t mLeastFrames;
  std::atomic<std::uint32_t> mFrameCount{0};
  std::atomic<std::uint32_t> mFramesInUse{0};  // the first so many have a page, though perhaps no file's
  std::atomic<std::uint32_t> mResidentCount{0};
  std::atomic<std::uint32_t> mOutgrownCount{0};
  std::uint32_t mFramesMade = 0;  // to these positions may keep pointers
  std::atomic<std::uint32_t> mSweepHand{0};
  std::atomic<BucketTable*> mBuckets{nullptr};
  std::unique_ptr<Stripe[]> mStripes;

  FrameMemory mFrames;
  std::vector<std::unique_ptr<BucketTable>> mBucketTables;  // outgrown ones stay: readers take no lock
  std::mutex mSizeMutex;
  ForkLock const mSizeAtFork{mSizeMutex};

  // Frames that lost their page to no other: with these, or with new ones, nobody else's page has to go.
  std::mutex mSpareMutex;
  ForkLock const mSpareAtFork{mSpareMutex};
  std::vector<HFrame*> mSpareFrames;
  std::atomic<bool> mHasSpareFrames{false};

  static constinit SharingLock sFlushLock;
  // The process has one cache at a time, and frames count themselves here.
  static inline std::atomic<std::uint32_t> sDirtyCount{0};
  std::atomic<std::uint32_t> mSwapCount{0};
  std::atomic<std::uint32_t> mFaultCount{0};
  std::atomic<std::uint32_t> mDamagedReads{0};
  std::atomic<std::uint64_t> mFlushCount{0};
  std::atomic<std::uint32_t> mFlushDelay{0};
  static constexpr std::uint64_t kNoDisk = ~0ull;
  static constexpr std::uint64_t kSeveralDisks = 0;  // of files that have changes in common
  std::atomic<std::uint64_t> mSlowDisk{kNoDisk};     // whose flush has taken more than a second by now
  std::atomic<int> mLeftAtExit{0};                   // disks, and the one who looks for them
  std::atomic<bool> mGatherStats{false};
  std::atomic<std::uint64_t> mHits{0};
  std::atomic<std::uint64_t> mMisses{0};

  struct DeleteCleaner {
    void operator()(PageCleanerThread* cleaner) const noexcept;
  };
  std::unique_ptr<PageCleanerThread, DeleteCleaner> mCleaner;
};

}  // namespace Velmar
