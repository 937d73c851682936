#include "vaultine/storage/HCacheMgr.h"

#include <algorithm>
#include <bit>
#include <cassert>
#include <thread>

#include "HBFile.h"
#include "support/Debug.h"
#include "support/Machine.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// Finding, pinning and reusing frames. Reading, writing and flushing pages: HCacheMgrFlush.cpp.

HCacheMgr::HCacheMgr(std::uint32_t sizeKB, bool multithreadedAccess)
    : mMultithreadedAccess(multithreadedAccess),
      mLeastFrames(std::max(sizeKB / kKBPerFrame, kFewestFrames)),
      mStripes(std::make_unique<Stripe[]>(kStripes)) {
  SetCacheSize(sizeKB);
  StartCleaner();
}

HCacheMgr::~HCacheMgr() {
  FlushPages(0, true);
  StopCleaner();
}

// --- Size -----------------------------------------------------------------------------------------------------

std::uint32_t HCacheMgr::SetCacheSize(std::uint32_t sizeKB) {
  std::uint64_t const limitMB = static_cast<std::uint64_t>(Machine::GetPhysicalMemorySize() * 0.9);
  if (limitMB != 0 && (sizeKB >> 10) >= limitMB) sizeKB = static_cast<std::uint32_t>(limitMB << 10);
  std::uint32_t const target = std::max(sizeKB / kKBPerFrame, kFewestFrames);

  std::lock_guard sizeLock(mSizeMutex);
  std::uint32_t count = mFrameCount.load();
  try {
    for (; count < target; ++count) {
      HFrame& frame = NewFrame(count);
      if (!frame.mPage) frame.mPage = std::make_unique<HPage>();
      frame.ReleaseClaim();
      mFrameCount.store(count + 1, std::memory_order_release);
    }
  } catch (std::bad_alloc const&) {
    // The cache works with what it could get.
  }
  while (count > target) {
    // A frame that a position may still remember stays behind, claimed for good and without its page.
    HFrame& last = Frame(count - 1);
    while (!last.TryClaim()) std::this_thread::yield();
    TakeOverFrame(last);
    last.mPage.reset();
    mFrameCount.store(--count, std::memory_order_release);
  }
  mLeastFrames = std::min(mLeastFrames, count);
  GrowBuckets(count);
  return GetCacheSize();
}

HFrame& HCacheMgr::Frame(std::uint32_t index) const noexcept {
  std::uint32_t const chunk = std::bit_width(index + kFirstChunk) - std::bit_width(kFirstChunk);
  return mChunks[chunk][index + kFirstChunk - (kFirstChunk << chunk)];
}

// The frame of a number that is not in use yet, claimed.
HFrame& HCacheMgr::NewFrame(std::uint32_t index) {
  std::uint32_t const chunk = std::bit_width(index + kFirstChunk) - std::bit_width(kFirstChunk);
  if (!mChunks[chunk]) {
    std::uint32_t const size = kFirstChunk << chunk;
    mChunks[chunk] = std::make_unique<HFrame[]>(size);
    for (std::uint32_t i = 0; i < size; ++i) mChunks[chunk][i].mPins.store(HFrame::kClaimed);
  }
  return Frame(index);
}

// --- Buckets --------------------------------------------------------------------------------------------------

std::uint32_t HCacheMgr::Hash(HBFile const* file, std::uint32_t page) noexcept {
  // Neighbouring pages of a file lie in neighbouring buckets; files begin far apart.
  return static_cast<std::uint32_t>((reinterpret_cast<std::uintptr_t>(file) >> 6) * 0x9E3779B97F4A7C15u >> 32) + page;
}

std::atomic<HFrame*>& HCacheMgr::Bucket(std::uint32_t hash) const noexcept {
  return mBuckets.load(std::memory_order_acquire)->At(hash);
}

void HCacheMgr::GrowBuckets(std::uint32_t frames) {
  std::uint32_t const wanted = std::bit_ceil(std::max<std::uint32_t>(frames * 2, 8192));
  BucketTable* const old = mBuckets.load();
  if (old && old->mask + 1 >= wanted) return;

  auto table = std::make_unique<BucketTable>(wanted);
  for (std::uint32_t i = 0; i < kStripes; ++i) mStripes[i].mutex.lock();
  for (std::uint32_t i = 0; i < mFrameCount.load(); ++i) {
    HFrame& frame = Frame(i);
    if (!frame.mHashed) continue;
    std::atomic<HFrame*>& bucket = table->At(Hash(frame.GetFile(), frame.GetPageNumber()));
    frame.mBucketLink = bucket.load(std::memory_order_relaxed);
    bucket.store(&frame, std::memory_order_relaxed);
  }
  mBuckets.store(table.get(), std::memory_order_release);
  mBucketTables.push_back(std::move(table));
  for (std::uint32_t i = kStripes; i-- > 0;) mStripes[i].mutex.unlock();
}

void HCacheMgr::HashLocked(HFrame& frame, std::uint32_t hash) noexcept {
  std::atomic<HFrame*>& bucket = Bucket(hash);
  frame.mBucketLink = bucket.load(std::memory_order_relaxed);
  frame.mHashed = true;
  bucket.store(&frame, std::memory_order_release);
}

void HCacheMgr::UnhashLocked(HFrame& frame, std::uint32_t hash) noexcept {
  if (!frame.mHashed) return;
  std::atomic<HFrame*>& bucket = Bucket(hash);
  HFrame* at = bucket.load(std::memory_order_relaxed);
  if (at == &frame) {
    bucket.store(frame.mBucketLink, std::memory_order_release);
  } else {
    while (at && at->mBucketLink != &frame) at = at->mBucketLink;
    assert(at && "a hashed frame stands in its bucket");
    if (at) at->mBucketLink = frame.mBucketLink;
  }
  frame.mBucketLink = nullptr;
  frame.mHashed = false;
}

// --- Pinning --------------------------------------------------------------------------------------------------

HFrame* HCacheMgr::PinPage(int, HBFile* file, std::uint32_t page, int mode, HFrame* hint) {
  HFrame* frame = hint && hint->TryPin(file, page) ? hint : nullptr;
  std::uint32_t const hash = Hash(file, page);
  if (!frame) {
    HFrame* const head = Bucket(hash).load(std::memory_order_acquire);
    if (head && head != hint && head->TryPin(file, page)) frame = head;
  }
  bool const hit = frame != nullptr;
  if (!hit) frame = PinThroughBucket(file, page, hash, mode);
  if (frame) {
    if (!frame->mUsed.load(std::memory_order_relaxed)) frame->mUsed.store(true, std::memory_order_relaxed);
    if (mode & (kPinShared | kPinExclusive | kPinTryExclusive)) frame = LockPinned(frame, file, page, mode);
  }
  if (mGatherStats.load(std::memory_order_relaxed)) {
    (hit ? mHits : mMisses).fetch_add(1, std::memory_order_relaxed);
  }
  return frame;
}

HFrame* HCacheMgr::PinThroughBucket(HBFile* file, std::uint32_t page, std::uint32_t hash, int mode) {
  Stripe& stripe = StripeOf(hash);
  HFrame* spare = nullptr;
  std::unique_lock lock(stripe.mutex);
  for (;;) {
    HFrame* found = Bucket(hash).load(std::memory_order_relaxed);
    while (found && !(found->GetPageNumber() == page && found->GetFile() == file)) found = found->mBucketLink;
    if (found) {
      if (found->TryPin(file, page)) {
        // At the head of its bucket it is found without the mutex next time.
        if (Bucket(hash).load(std::memory_order_relaxed) != found) {
          UnhashLocked(*found, hash);
          HashLocked(*found, hash);
        }
        if (spare) spare->ReleaseClaim();
        return found;
      }
      // Another thread is reading the page in, or writing it out to reuse its frame.
      stripe.Wait(lock);
      continue;
    }
    if (mode & kPinFindOnly) {
      if (spare) spare->ReleaseClaim();
      return nullptr;
    }
    if (spare) break;
    lock.unlock();
    spare = FindFrame();
    lock.lock();
  }
  spare->SetIdentity(file, page);
  HashLocked(*spare, hash);
  lock.unlock();

  mFaultCount.fetch_add(1, std::memory_order_relaxed);
  Error const error = ReadPage(*spare, file, page, mode);
  if (error == 0) {
    spare->ClaimToPin();
    stripe.WakeWaiters();
    return spare;
  }
  Unhash(*spare);
  if (error == kErrorEndOfFile && (mode & kPinAllowEOF)) {
    FormatEmptyPage(*spare, *file);
    spare->mPage->MarkFree();
    spare->SetIdentity(file, kNoPage);
    spare->ClaimToPin();
    return spare;
  }
  spare->ReleaseClaim();
  return nullptr;
}

HFrame* HCacheMgr::LockPinned(HFrame* frame, HBFile* file, std::uint32_t page, int mode) {
  for (;;) {
    std::uint8_t side = 0;
    if (mode & kPinShared) {
      frame->mLock.ReaderGrab();
      side = kPinShared;
    } else if (mode & kPinExclusive) {
      frame->mLock.WriterGrab();
      side = kPinExclusive;
    } else if (frame->mLock.WriterTryGrab()) {
      side = kPinExclusive;
    } else {
      frame->Unpin();
      return nullptr;
    }
    if (frame->GetPageNumber() == page || frame->IsFreeFrame()) {
      frame->mLockMode = side;
      return frame;
    }
    // The page traded its number away while this thread waited for the lock.
    ReleaseLock(*frame, side);
    frame->Unpin();
    frame = PinPage(0, file, page, mode & ~(kPinShared | kPinExclusive | kPinTryExclusive));
    if (!frame) return nullptr;
  }
}

void HCacheMgr::ReleaseLock(HFrame& frame, std::uint8_t side) noexcept {
  if (side == kPinShared) frame.mLock.ReaderRelease();
  if (side == kPinExclusive) frame.mLock.WriterRelease();
}

void HCacheMgr::UnpinPage(int, HFrame* frame, bool setDirty) {
  if (!frame) return;
  if (setDirty) frame->SetDirty();
  if (frame->mLockMode) {
    std::uint8_t const side = frame->mLockMode;
    // A shared side may have other holders, which find the mode as they left it.
    if (side == kPinExclusive) frame->mLockMode = 0;
    ReleaseLock(*frame, side);
  }
  frame->Unpin();
}

// --- Reusing frames -------------------------------------------------------------------------------------------

// A claimed frame without a page. Sweeps over all frames and takes the first that nobody has pinned or used
// since the last sweep; it never fails while frames can become unpinned.
HFrame* HCacheMgr::FindFrame() {
  std::uint32_t tried = 0;
  for (;;) {
    std::uint32_t const count = mFrameCount.load(std::memory_order_acquire);
    HFrame& frame = Frame(mSweepHand.fetch_add(1, std::memory_order_relaxed) % count);
    if (++tried % (count * 3) == 0) std::this_thread::yield();
    if (frame.mPins.load(std::memory_order_relaxed) != 0) continue;
    if (frame.mUsed.load(std::memory_order_relaxed) && !frame.IsFreeFrame()) {
      frame.mUsed.store(false, std::memory_order_relaxed);
      continue;
    }
    if (!frame.TryClaim()) continue;
    if (TakeOverFrame(frame)) return &frame;
    GiveBack(frame);
  }
}

// Writes a claimed frame's page if it has changed and takes it out of its bucket. While the page is on its way
// to the disk, whoever wants it finds the claimed frame and waits.
bool HCacheMgr::TakeOverFrame(HFrame& frame) {
  HBFile* const file = frame.GetFile();
  if (!frame.mHashed) return true;
  if (frame.IsDirty()) {
    if (!MayWrite(frame, *file)) return false;
    mSwapCount.fetch_add(1, std::memory_order_relaxed);
    // A failed write has closed the file by force; its pages are of no more use. The mark goes last: a flush of
    // the file that still sees it waits for this page.
    static_cast<void>(ConvertAndWrite(frame, *file));
    frame.ClearDirty();
  }
  Unhash(frame);
  return true;
}

// Ends a claim on a frame that keeps its page.
void HCacheMgr::GiveBack(HFrame& frame) {
  Stripe& stripe = StripeOf(Hash(frame.GetFile(), frame.GetPageNumber()));
  frame.ReleaseClaim();
  stripe.WakeWaiters();
}

void HCacheMgr::Unhash(HFrame& frame) {
  std::uint32_t const hash = Hash(frame.GetFile(), frame.GetPageNumber());
  Stripe& stripe = StripeOf(hash);
  {
    std::lock_guard lock(stripe.mutex);
    UnhashLocked(frame, hash);
    frame.SetIdentity(nullptr, kNoPage);
  }
  stripe.WakeWaiters();
}

// --- New, freed and swapped pages -----------------------------------------------------------------------------

void HCacheMgr::FormatEmptyPage(HFrame& frame, HBFile const& file) noexcept {
  frame.mPage->SetNodeAreaSize(static_cast<std::uint16_t>(file.GetPageDataSize()));
  frame.mPage->FormatEmpty();
}

HFrame* HCacheMgr::GetNewPage(HBFile* file, std::uint32_t& page) {
  bool const pageLocks = HBEngine::sEngine->PageLevelLocking();
  std::uint32_t reused = 0;
  if (file->GetFirstFreePageAndRemove(reused)) {
    page = reused;
    return WriteNewPage(file, page);
  }
  // Without page locks the root page keeps the number of the last page.
  HFrame* const root = pageLocks ? nullptr : PinPage(3, file, 1);
  if (!pageLocks && !root) return nullptr;
  std::uint32_t const last = pageLocks ? file->GetLastPageNum(true) : root->GetPage().GetNextPage();
  if (last >= 0x80000000) {
    UnpinPage(3, root);
    return nullptr;
  }
  page = pageLocks ? file->GetLastPageNumAndInc(true) + 1 : last + 1;
  HFrame* frame = WriteNewPage(file, page);
  if (root) {
    root->GetPage().SetNextPage(page);
    UnpinPage(3, root, true);
  }
  if (file->GetFreeSpaceOnVol() < kLittleSpace) {
    // On a nearly full disk the block is taken at once, so that no later write of it can fail for space.
    Error const error = WritePage(frame);
    if (error != 0) {
      DebugPrint(2) << "***GetNewPage set EOF failed, to pageNum: " << page + 1 << ", pageSize: " << file->GetPageSize();
      file->ForceClose(error);
      UnpinPage(3911, frame);
      return nullptr;
    }
  }
  return frame;
}

HFrame* HCacheMgr::WriteNewPage(HBFile* file, std::uint32_t page) {
  // A freed page can still be in the cache.
  HFrame* frame = PinPage(0, file, page, kPinFindOnly | kPinNoFreeCheck);
  if (!frame) {
    frame = FindFrame();
    std::uint32_t const hash = Hash(file, page);
    std::lock_guard lock(StripeOf(hash).mutex);
    frame->SetIdentity(file, page);
    HashLocked(*frame, hash);
    frame->ClaimToPin();
  }
  if (HBEngine::sEngine->PageLevelLocking()) {
    frame->mLock.WriterGrab();
    frame->mLockMode = kPinExclusive;
  }
  FormatEmptyPage(*frame, *file);
  frame->SetDirty();
  return frame;
}

void HCacheMgr::FreePage(HFrame* frame) {
  HBFile* const file = frame->GetFile();
  FormatEmptyPage(*frame, *file);
  frame->mPage->MarkFree();
  file->AddFreePageNum(frame->GetPageNumber());
  UnpinPage(9, frame, true);
}

void HCacheMgr::SwapPages(HFrame* a, HFrame* b) {
  HBFile* const fileA = a->GetFile();
  HBFile* const fileB = b->GetFile();
  std::uint32_t const pageA = a->GetPageNumber();
  std::uint32_t const pageB = b->GetPageNumber();
  std::uint32_t const hashA = Hash(fileA, pageA);
  std::uint32_t const hashB = Hash(fileB, pageB);
  Stripe* first = &StripeOf(hashA);
  Stripe* second = &StripeOf(hashB);
  if (second < first) std::swap(first, second);
  {
    std::unique_lock lockFirst(first->mutex);
    std::unique_lock<std::mutex> lockSecond;
    if (second != first) lockSecond = std::unique_lock(second->mutex);
    UnhashLocked(*a, hashA);
    UnhashLocked(*b, hashB);
    a->SetIdentity(fileB, pageB);
    b->SetIdentity(fileA, pageA);
    HashLocked(*a, hashB);
    HashLocked(*b, hashA);
  }
  a->SetDirty();
  b->SetDirty();
}

StatsItem<2>& HCacheMgr::GetAndResetCacheHitStatsInfo(StatsItem<2>& hitsAndMisses) {
  hitsAndMisses[0] = mHits.exchange(0, std::memory_order_relaxed);
  hitsAndMisses[1] = mMisses.exchange(0, std::memory_order_relaxed);
  return hitsAndMisses;
}

void HCacheMgr::DumpCacheInfo() const {
  DebugPrint(0) << "Cache: " << GetCacheSize() << " KB in " << mFrameCount.load(std::memory_order_relaxed)
                << " frames, " << GetDirtyCount() << " changed pages, " << GetFlushCount() << " flushes";
}

}  // namespace Velmar
