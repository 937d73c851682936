#include "vaultine/storage/HCacheMgr.h"

#include <sys/mman.h>
#include <sys/resource.h>

#include <algorithm>
#include <bit>
#include <cassert>
#include <thread>

#include "HBFile.h"
#include "support/Debug.h"
#include "support/Machine.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HFileLock.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

// Finding, pinning and reusing frames. Reading, writing and flushing pages: HCacheMgrFlush.cpp.

namespace {

// 0 when the system does not tell. A process may be allowed less than the machine has, and needs most of that for other things: what the
// cache could grow to counts, too.
std::uint64_t MostCacheKB() {
  auto const most = static_cast<std::uint64_t>(Machine::GetPhysicalMemorySize() * 0.9) << 10;
  rlimit allowed{};
  if (::getrlimit(RLIMIT_AS, &allowed) != 0 || allowed.rlim_cur == RLIM_INFINITY) return most;
  return std::min<std::uint64_t>(most, allowed.rlim_cur / 4 >> 10);
}
std::uint32_t LimitCacheKB(std::uint32_t sizeKB) {
  std::uint64_t const most = MostCacheKB();
  return most != 0 && sizeKB >= most ? static_cast<std::uint32_t>(most) : sizeKB;
}

}  // namespace

HCacheMgr::HCacheMgr(std::uint32_t sizeKB, bool multithreadedAccess)
    : mMultithreadedAccess(multithreadedAccess),
      mLeastFrames(std::max(LimitCacheKB(sizeKB) / kKBPerFrame, kFewestFrames)),
      mStripes(std::make_unique<Stripe[]>(kStripes)),
      mFrames(std::max<std::uint64_t>(MostCacheKB() / kKBPerFrame, mLeastFrames)) {
  SetCacheSize(sizeKB);
  StartCleaner();
}

HCacheMgr::~HCacheMgr() {
  FlushPages(0, true);
  StopCleaner();
  for (std::uint32_t i = 0; i < mFramesInUse.load(); ++i) std::destroy_at(&Frame(i).GetPage());
}

// --- Size --------------------------------------------------------------------------------------------------

std::uint32_t HCacheMgr::SetCacheSize(std::uint32_t sizeKB) {
  std::lock_guard sizeLock(mSizeMutex);
  std::uint32_t const target = mFrames.Provide(std::max(LimitCacheKB(sizeKB) / kKBPerFrame, kFewestFrames));
  mFrameCount.store(target, std::memory_order_release);
  std::uint32_t const inUse = mFramesInUse.load();
  for (std::uint32_t count = inUse; count > target; --count) {
    // A frame that a position may still remember stays behind, claimed and without its page.
    HFrame& last = Frame(count - 1);
    for (;; std::this_thread::yield()) {
      if (!last.TryClaim()) continue;
      if (TakeOverFrame(last)) break;
      GiveBack(last);
    }
    std::destroy_at(&last.GetPage());
    mFramesInUse.store(count - 1, std::memory_order_release);
  }
  if (inUse > target) mFrames.GiveBackPages(target, inUse);
  mLeastFrames = std::min(mLeastFrames, target);
  GrowBuckets(target);
  return GetCacheSize();
}

HCacheMgr::FrameMemory::FrameMemory(std::uint64_t mostFrames) {
  for (std::uint64_t slabs = mostFrames / HFrame::kFramesPerSlab + 2; !mMapping; slabs /= 2) {
    if (slabs == 0) throw std::bad_alloc();
    mSize = slabs * HFrame::kSlabSize;
    void* const mapping =
        ::mmap(nullptr, mSize, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (mapping != MAP_FAILED) mMapping = mapping;
  }
  std::uintptr_t const unaligned = -reinterpret_cast<std::uintptr_t>(mMapping) & (HFrame::kSlabSize - 1);
  mSlabs = static_cast<unsigned char*>(mMapping) + unaligned;
}

HCacheMgr::FrameMemory::~FrameMemory() { ::munmap(mMapping, mSize); }

std::uint32_t HCacheMgr::FrameMemory::Provide(std::uint32_t frames) noexcept {
  std::size_t const wanted =
      std::min<std::size_t>((frames - 1) / HFrame::kFramesPerSlab + 1, CountSlabs()) * HFrame::kSlabSize;
  if (wanted > mUsable) {
    std::size_t const more = wanted - mUsable;
    if (::mprotect(mSlabs + mUsable, more, PROT_READ | PROT_WRITE) == 0) {
      ::madvise(mSlabs + mUsable, more, MADV_HUGEPAGE);
      mUsable = wanted;
    }
  }
  return std::min<std::uint32_t>(frames, mUsable / HFrame::kSlabSize * HFrame::kFramesPerSlab);
}

void HCacheMgr::FrameMemory::GiveBackPages(std::uint32_t first, std::uint32_t end) noexcept {
  constexpr std::uintptr_t kPage = 4096;
  while (first < end) {
    std::uint32_t const count =
        std::min(end - first, HFrame::kFramesPerSlab - first % HFrame::kFramesPerSlab);
    std::uintptr_t const begin = reinterpret_cast<std::uintptr_t>(At(first)->PageRoom());
    std::uintptr_t const whole = (begin + kPage - 1) & ~(kPage - 1);
    std::uintptr_t const wholeEnd = (begin + count * HPage::kRoom) & ~(kPage - 1);
    if (whole < wholeEnd) ::madvise(reinterpret_cast<void*>(whole), wholeEnd - whole, MADV_DONTNEED);
    first += count;
  }
}

void HCacheMgr::NoteSpareFrame(HFrame& frame) {
  std::lock_guard lock(mSpareMutex);
  mSpareFrames.push_back(&frame);
  mHasSpareFrames.store(true, std::memory_order_relaxed);
}

// A frame without a page, claimed: first those whose memory is there already.
HFrame* HCacheMgr::TakeSpareFrame() {
  if (mHasSpareFrames.load(std::memory_order_relaxed)) {
    std::lock_guard lock(mSpareMutex);
    while (!mSpareFrames.empty()) {
      HFrame* const frame = mSpareFrames.back();
      mSpareFrames.pop_back();
      // The sweep may have found it meanwhile.
      if (!frame->TryClaim()) continue;
      if (!frame->mHashed) return frame;
      GiveBack(*frame);
    }
    mHasSpareFrames.store(false, std::memory_order_relaxed);
  }
  // Who makes the cache smaller has the mutex until all pages in its way are unpinned, those of this thread,
  // too.
  std::unique_lock lock(mSizeMutex, std::defer_lock);
  do {
    if (mFramesInUse.load(std::memory_order_relaxed) >= CountUsableFrames()) return nullptr;
  } while (!lock.try_lock());
  std::uint32_t const index = mFramesInUse.load(std::memory_order_relaxed);
  if (index >= mFrameCount.load(std::memory_order_relaxed)) return nullptr;
  HFrame* const frame = &Frame(index);
  if (index == mFramesMade) {
    new (frame) HFrame;
    frame->mPins.store(HFrame::kClaimed, std::memory_order_relaxed);
    ++mFramesMade;
  }
  HPage::PlaceIn(frame->PageRoom());
  mFramesInUse.store(index + 1, std::memory_order_release);
  return frame;
}

// --- Buckets -----------------------------------------------------------------------------------------------

void HCacheMgr::GrowBuckets(std::uint32_t frames) {
  std::uint32_t const wanted = std::bit_ceil(std::max<std::uint32_t>(frames * 2, 8192));
  BucketTable* const old = mBuckets.load();
  if (old && old->mask + 1 >= wanted) return;

  auto table = std::make_unique<BucketTable>(wanted);
  for (std::uint32_t i = 0; i < kStripes; ++i) mStripes[i].mutex.lock();
  for (std::uint32_t i = 0; i < mFramesInUse.load(); ++i) {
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

std::uint32_t HCacheMgr::GetMaxHashDepth() const {
  std::uint32_t most = 0;
  for (std::uint32_t stripe = 0; stripe < kStripes; ++stripe) {
    std::lock_guard const lock(mStripes[stripe].mutex);
    BucketTable const& table = *mBuckets.load();
    for (std::uint32_t bucket = stripe; bucket <= table.mask; bucket += kStripes) {
      std::uint32_t depth = 0;
      for (HFrame const* at = table.heads[bucket].load(std::memory_order_relaxed); at; at = at->mBucketLink)
        ++depth;
      most = std::max(most, depth);
    }
  }
  return most;
}

// --- Pinning -----------------------------------------------------------------------------------------------

HFrame* HCacheMgr::PinPage(int, HBFile* file, std::uint32_t page, int mode, HFrame* hint,
                           HPageProof const* proof) {
  HFrame* frame = hint && hint->TryPin(file, page) ? hint : nullptr;
  std::uint32_t const hash = Hash(file, page);
  if (!frame) {
    HFrame* const head = Bucket(hash).load(std::memory_order_acquire);
    if (head && head != hint) {
      head->GetPage().Prefetch();
      if (head->TryPin(file, page)) frame = head;
    }
  }
  bool const hit = frame != nullptr;
  if (!hit) frame = PinThroughBucket(file, page, hash, mode, proof);
  if (frame) {
    if (!frame->mUsed.load(std::memory_order_relaxed)) frame->mUsed.store(true, std::memory_order_relaxed);
    if (mode & (kPinShared | kPinExclusive | kPinTryExclusive)) frame = LockPinned(frame, file, page, mode);
  }
  if (mGatherStats.load(std::memory_order_relaxed)) {
    (hit ? mHits : mMisses).fetch_add(1, std::memory_order_relaxed);
  }
  return frame;
}

std::uint64_t HCacheMgr::ResidentName(HBFile const& file, std::uint32_t page) noexcept {
  return std::uint64_t{static_cast<std::uint32_t>(file.GetSerialNumber())} << 32 | page;
}

HFrame* HCacheMgr::FindIndexPage(HBFile* file, std::uint32_t page, bool& pinned) {
  std::uint64_t const name = ResidentName(*file, page);
  HFrame* frame = Bucket(Hash(file, page)).load(std::memory_order_acquire);
  pinned = !frame || frame->mResidentAs.load(std::memory_order_acquire) != name;
  if (!pinned) {
    if (!frame->mUsed.load(std::memory_order_relaxed)) frame->mUsed.store(true, std::memory_order_relaxed);
    return frame;
  }
  frame = PinPage(0, file, page);
  // Without a lock of its own a file can't be asked whether somebody uses it. Other pages must find room,
  // too.
  if (frame && mMultithreadedAccess && frame->GetPage().IsIndex() &&
      mResidentCount.load(std::memory_order_relaxed) < mFrameCount.load(std::memory_order_relaxed) / 4) {
    if (frame->mResidentAs.exchange(name, std::memory_order_acq_rel) == 0) {
      mResidentCount.fetch_add(1, std::memory_order_relaxed);
    }
    frame->Unpin();
    pinned = false;
  }
  return frame;
}

HFrame* HCacheMgr::PinThroughBucket(HBFile* file, std::uint32_t page, std::uint32_t hash, int mode,
                                    HPageProof const* proof) {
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
  Error error;
  try {
    error = ReadPage(*spare, file, page, mode, proof);
  } catch (std::exception const&) {  // for want of memory
    Unhash(*spare);
    spare->ReleaseClaim();
    throw;
  }
  if (error == 0) {
    if (!spare->GetPage().IsWhole() && !(mode & kPinRawRead))
      mDamagedReads.fetch_add(1, std::memory_order_relaxed);
    spare->ClaimToPin();
    stripe.WakeWaiters();
    return spare;
  }
  Unhash(*spare);
  if (error == kErrorEndOfFile && (mode & kPinAllowEOF)) {
    HPage& empty = spare->PageToChange();
    empty.SetNodeAreaSize(static_cast<std::uint16_t>(file->GetPageDataSize()));
    empty.FormatEmpty();
    empty.MarkFree();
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

void HCacheMgr::UnpinPage(int, HFrame* frame) {
  if (!frame) return;
  if (frame->mLockMode) {
    std::uint8_t const side = frame->mLockMode;
    // A shared side may have other holders, which find the mode as they left it.
    if (side == kPinExclusive) frame->mLockMode = 0;
    ReleaseLock(*frame, side);
  }
  frame->Unpin();
}

// Frames that were in use before their pages got so many nodes keep their memory; the pages go, until an eighth more
// than the size of the cache is left. Those that are changed wait for their flush.
void HCacheMgr::DropPagesOfSmallNodes() {
  constexpr int kMostTried = 64;
  std::uint32_t const frames = mFrameCount.load(std::memory_order_relaxed);
  std::uint32_t const inUse = mFramesInUse.load(std::memory_order_acquire);
  for (int tried = 0; tried < kMostTried; ++tried) {
    if (inUse <= CountUsableFrames() + frames / 8) return;
    HFrame& frame = Frame(mSweepHand.fetch_add(1, std::memory_order_relaxed) % inUse);
    if (frame.mPins.load(std::memory_order_relaxed) != 0 || frame.IsDirty() ||
        frame.GetPage().AwaitsFlush() || !frame.TryClaim())
      continue;
    if (frame.GetPage().HasOwnSlots() && TakeOverFrame(frame)) {
      frame.PageToChange().FormatEmpty();
      frame.ReleaseClaim();
      NoteSpareFrame(frame);
    } else {
      GiveBack(frame);
    }
  }
}

// --- Reusing frames ----------------------------------------------------------------------------------------

// A claimed frame without a page. Sweeps over all frames and takes the first that nobody has pinned or used
// since the last sweep; it never fails while frames can become unpinned.
HFrame* HCacheMgr::FindFrame() {
  constexpr std::uint32_t kNearBy = 100;
  if (HPage::GetSlotMemory() != 0) DropPagesOfSmallNodes();
  if (HFrame* const spare = TakeSpareFrame()) return spare;
  std::uint32_t tried = 0;
  for (;;) {
    std::uint32_t const count = mFramesInUse.load(std::memory_order_acquire);
    HFrame& frame = Frame(mSweepHand.fetch_add(1, std::memory_order_relaxed) % count);
    if (++tried % (count * 3) == 0) {
      mSlowDisk = kNoDisk;  // there are no others, and until the next tick nobody seeks them in vain
      std::this_thread::yield();
    }
    if (frame.mPins.load(std::memory_order_relaxed) != 0) continue;
    if (frame.mUsed.load(std::memory_order_relaxed) && !frame.IsFreeFrame()) {
      frame.mUsed.store(false, std::memory_order_relaxed);
      continue;
    }
    // Those that are changed are left to the flushes while others can be found near by: put aside one by one
    // they are written twice, and those of a slow disk come last of all. For temporary files there are no flushes.
    if (tried <= count * 3 && (frame.IsDirty() || frame.GetPage().AwaitsFlush())) {
      HBFile const* const file = frame.GetFile();
      bool const isLeft = file && (tried <= kNearBy || IsSlow(*file));
      if (isLeft && file->GetKind() != File::kKindTemporary) continue;
    }
    if (!frame.TryClaim()) continue;
    if (TakeOverFrame(frame)) return &frame;
    GiveBack(frame);
  }
}

void HCacheMgr::EndResidence(HFrame& frame) noexcept {
  if (frame.mResidentAs.exchange(0, std::memory_order_acq_rel) != 0) {
    mResidentCount.fetch_sub(1, std::memory_order_relaxed);
  }
}

// Makes sure that nobody reads a claimed frame without a pin.
bool HCacheMgr::TryEndResidence(HFrame& frame) {
  if (frame.mResidentAs.load(std::memory_order_relaxed) == 0) return true;
  HFileLock& lock = *frame.GetFile()->mFileLock;
  if (!lock.TryGrabAlone()) return false;
  EndResidence(frame);
  lock.Release();
  return true;
}

// Takes a claimed frame's page out of its bucket, and puts it aside if it has changed. While the page is on
// its way out, whoever wants it finds the claimed frame and waits.
bool HCacheMgr::TakeOverFrame(HFrame& frame) {
  HBFile* const file = frame.GetFile();
  if (!frame.mHashed) return true;
  if (!TryEndResidence(frame)) return false;
  frame.GetPage().BeforeChange();
  if (frame.IsDirty()) {
    // A page that has outgrown its block waits for its split. Those of a file that was closed by force are of
    // no more use.
    if (file->IsOpen() && frame.GetPage().GetFreeSpace() < 0) return false;
    if (file->IsOpen()) PutAside(frame, *file);
    mSwapCount.fetch_add(1, std::memory_order_relaxed);
    // The mark goes last: a flush of the file that still sees it waits for this page.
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
  EndResidence(frame);
  {
    std::lock_guard lock(stripe.mutex);
    UnhashLocked(frame, hash);
    frame.SetIdentity(nullptr, kNoPage);
  }
  stripe.WakeWaiters();
}

// --- New, freed and swapped pages --------------------------------------------------------------------------

HFrame* HCacheMgr::GetNewPage(HBFile* file, std::uint32_t& page) {
  std::uint32_t reused = 0;
  file->LookForFreePages();
  if (file->GetFirstFreePageAndRemove(reused)) {
    page = reused;
    return WriteNewPage(file, page);
  }
  // The root page keeps the number of the last page.
  HFrame* const root = PinPage(3, file, 1);
  if (!root) return nullptr;
  std::uint32_t const last = root->GetPage().GetNextPage();
  if (last >= 0x80000000) {
    UnpinPage(3, root);
    file->ForceClose(kErrorDiskFull);  // whatever finds no room would be lost without a word
    return nullptr;
  }
  page = last + 1;
  HFrame* frame = WriteNewPage(file, page);
  HPageChange(*root).LinkNext(page);
  file->SetLastPageNum(page, true);
  UnpinPage(3, root);
  std::uint32_t end = 0;
  if (file->GetKind() != File::kKindTemporary && !file->IsFilePaused() && file->IsOwn() &&
      file->IsSpaceShort() && file->GetPagedEOF(end, HPage::kBlockSize) == 0 && page == end) {
    // On a nearly full disk the block is taken at once, so that no later write of it can fail for space. It
    // lies there as a free page, since no other knows of it yet. One that the file has may still be needed there: the tree can
    // have become shorter since the last flush. Behind others that have no room yet it would leave a gap, and the next flush would take
    // that for room.
    frame->PageToChange().MarkFree();
    Error const error = WritePage(frame);
    frame->PageToChange().SetLevel(0);
    if (error != 0) {
      DebugPrint(2) << "***GetNewPage set EOF failed, to pageNum: " << page + 1
                    << ", pageSize: " << file->GetPageSize();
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
  HPageChange(*frame).Create(static_cast<std::uint16_t>(file->GetPageDataSize()));
  return frame;
}

void HCacheMgr::FreePage(HFrame* frame) {
  HBFile* const file = frame->GetFile();
  EndResidence(*frame);
  HPageChange(*frame).Free();
  file->AddFreePageNum(frame->GetPageNumber());
  UnpinPage(9, frame);
}

void HCacheMgr::SwapPages(HFrame* a, HFrame* b) {
  HBFile* const fileA = a->GetFile();
  HBFile* const fileB = b->GetFile();
  std::uint32_t const pageA = a->GetPageNumber();
  std::uint32_t const pageB = b->GetPageNumber();
  a->GetPage().BeforeChange();
  b->GetPage().BeforeChange();
  std::uint32_t const hashA = Hash(fileA, pageA);
  std::uint32_t const hashB = Hash(fileB, pageB);
  Stripe* first = &StripeOf(hashA);
  Stripe* second = &StripeOf(hashB);
  if (second < first) std::swap(first, second);
  {
    std::unique_lock lockFirst(first->mutex);
    std::unique_lock<std::mutex> lockSecond;
    if (second != first) lockSecond = std::unique_lock(second->mutex);
    EndResidence(*a);
    EndResidence(*b);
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
  std::uint32_t const frames = mFrameCount.load(std::memory_order_relaxed);
  std::uint32_t pinned = 0;
  for (std::uint32_t i = 0; i < mFramesInUse.load(std::memory_order_acquire); ++i)
    pinned += Frame(i).IsPinned();
  std::string const line(96, '-');
  DebugPrint(2) << "-- HBAM info: " << line.substr(14);
  DebugPrint(2) << "Cache: current " << GetCacheSize() << ", min " << GetMinCacheSize() << ", max "
                << GetMaxCacheSize() << ", delay " << mFlushDelay.load(std::memory_order_relaxed);
  DebugPrint(2) << "Machine: memory " << Machine::GetPhysicalMemorySize() << " MB, processors "
                << Machine::GetProcessorCount();
  DebugPrint(2) << "Pages: total " << frames << ", hash depth " << GetMaxHashDepth() << ", dirty "
                << GetDirtyCount() << ", swapped " << mSwapCount.load(std::memory_order_relaxed)
                << ", faults " << mFaultCount.load(std::memory_order_relaxed);
  DebugPrint(2) << " Pin Cnt : " << pinned << "; flushed " << GetFlushCount() << ", memory of small nodes "
                << HPage::GetSlotMemory();
  DebugPrint(2) << line;
}

}  // namespace Velmar
