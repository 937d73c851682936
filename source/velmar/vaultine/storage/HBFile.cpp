#include "HBFile.h"

#include <unistd.h>

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <utility>

#include "DBTaskKind.h"
#include "HBEncryptionInfo.h"
#include "HBLogFile.h"
#include "support/Clock.h"
#include "support/LockOrder.h"
#include "support/Machine.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBPad.h"
#include "vaultine/storage/HBTree.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFileLock.h"
#include "vaultine/storage/HFlushJournal.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

// The file object, its locks, its page numbers and its changed pages. Its header: HBFileHeader.cpp; opening
// and closing: HBFileOpen.cpp; the logs: HBFileLog.cpp.

namespace {
// Shared by all files: who waits here is about to free its own.
std::mutex sFlushersMutex;
auto& sFlushersLeft = *new std::condition_variable;

thread_local HBFile const* tInRecoverCode = nullptr;
}  // namespace

HBFile::HBFile() : HBFile(UniversalPath()) {}

HBFile::HBFile(UniversalPath const& path)
    : File(path),
      mSerialNumber(GetNewSerialNumber()),
      mProcess(::getpid()),
      mEncryptionInfo(std::make_unique<HBEncryptionInfo>()),
      mRandomSeed((Tick::CurrentTick().GetValue() + 35) * 11),
      mName(path.GetBasename()),
      mFileLock(std::make_unique<HFileLock>(*this)),
      mIndexSearches(std::max(Machine::GetProcessorCount(), 2)),
      mRootPosition(HBTree::Get().NewPosition()),
      mTempKey(1),
      mFlushJournal(std::make_unique<HFlushJournal>(*this)) {
  if (path.IsHosted()) {
    mSerialNumber = -mSerialNumber;
    SetKind(kKindHosted);
    mType = kHosted;
  }
  if (HBEngine::sEngine) HBEngine::sEngine->GetFileList().AtomicAddItem(this);
}

HBFile::~HBFile() {
  MemoryReserve const reserve;         // it can't fail
  static_cast<void>(HBFile::Close());  // nobody is left to tell
  if (HBEngine::sEngine) HBEngine::sEngine->GetFileList().AtomicRemoveItem(this);
  {
    std::unique_lock lock(sFlushersMutex);
    sFlushersLeft.wait(lock, [this] { return mFlushers == 0; });
  }
  HBTree::Get().DeletePosition(mRootPosition);
}

void HBFile::SetOpeningFlags(std::uint32_t flags) {
  mOpeningFlags = flags;
  SetStatsGathering((flags & kOpenGatherStats) != 0);
}

bool HBFile::IsInRecoverCode() const noexcept { return tInRecoverCode == this; }
void HBFile::SetInRecoverCode(bool on) noexcept { tInRecoverCode = on ? this : nullptr; }

// --- Locks -------------------------------------------------------------------------------------------------

LongWaitMutex& HBFile::GetHBAMLock() const noexcept { return *mFileLock; }

// Where all files have the engine's lock in common, their own still tell a flush which of them its thread may be changing.
void HBFile::WriterGrab(bool held, Thread* thread) const {
  if (held) return;
  if (!HBEngine::sEngine->LocksFilesApart()) HBEngine::sEngine->GrabHBAM(thread);
  mFileLock->Grab(thread);
}

void HBFile::WriterRelease(bool held, Thread*) const {
  if (held) return;
  mFileLock->Release();
  if (!HBEngine::sEngine->LocksFilesApart()) HBEngine::sEngine->ReleaseHBAM();
}

void HBFile::ReaderGrab(bool held, Thread* thread) const { WriterGrab(held, thread); }
void HBFile::ReaderRelease(bool held, Thread* thread) const { WriterRelease(held, thread); }

bool HBFile::TryWriterGrab(bool held, Thread* thread) const {
  return !held && HBEngine::sEngine->LocksFilesApart() && mFileLock->TryGrab(thread);
}

void HBFile::ReadWriteGrab(HBFile* first, HBFile* second, Thread* thread) {
  if (!HBEngine::sEngine->LocksFilesApart()) {
    if (first) first->WriterGrab(false, thread);
    if (second) second->WriterGrab(false, thread);
    return;
  }
  if (!first || second == first) std::swap(first, second);
  if (!first) return;
  first->mFileLock->Grab(thread);
  if (!second || second == first) return;
  // Nobody waits for one while he has taken the other here: somebody who changes a database needs a temporary file, too.
  while (!second->mFileLock->TryGrab(thread)) {
    first->mFileLock->Release();
    std::swap(first, second);
    first->mFileLock->Grab(thread);
  }
}

void HBFile::ReadWriteRelease(HBFile* first, HBFile* second, Thread*) {
  if (!HBEngine::sEngine->LocksFilesApart()) {
    if (first) first->WriterRelease();
    if (second) second->WriterRelease();
    return;
  }
  if (first) first->mFileLock->Release();
  if (second && second != first) second->mFileLock->Release();
}

void HBFile::IndexFindGrab() {
  if (HBEngine::sEngine->MultithreadedAccess()) mIndexSearches.P();
}

void HBFile::IndexFindRelease() {
  if (HBEngine::sEngine->MultithreadedAccess()) mIndexSearches.V();
}

// --- Page numbers ------------------------------------------------------------------------------------------

// Without page-level locking the callers hold the storage lock, and the mutex costs next to nothing.

void HBFile::AddFreePageNum(std::uint32_t page) {
  MutexHolder lock(mFreeListMutex);
  mFreeList.Add(page);
}

bool HBFile::GetFirstFreePageAndRemove(std::uint32_t& page) {
  MutexHolder lock(mFreeListMutex);
  if (mFreeList.IsEmpty()) return false;
  page = mFreeList.First();
  mFreeList.Remove(page);
  return true;
}

// Who closes the file asks whether there are any, without its lock.
void HBFile::RemoveFreePageNum(std::uint32_t page) {
  MutexHolder lock(mFreeListMutex);
  mFreeList.Remove(page);
}

void HBFile::ClearFreeList() {
  MutexHolder lock(mFreeListMutex);
  mFreeList.Clear();
}

bool HBFile::IsFreePage(std::uint32_t page) const {
  MutexHolder lock(mFreeListMutex);
  return mFreeList.Contains(page);
}

bool HBFile::IsFreeListClear() const {
  MutexHolder lock(mFreeListMutex);
  return mFreeList.IsEmpty();
}

std::uint32_t HBFile::CountFreePages() const {
  MutexHolder lock(mFreeListMutex);
  return mFreeList.Count();
}

void HBFile::GrabFreeListMutexes(HBFile* first, HBFile* second, Thread* /*thread*/) {
  if (std::less<>()(second, first)) std::swap(first, second);
  if (first) first->mFreeListMutex.Grab();
  if (second && second != first) second->mFreeListMutex.Grab();
}

void HBFile::ReleaseFreeListMutexes(HBFile* first, HBFile* second, Thread* /*thread*/) {
  if (first) first->mFreeListMutex.Release();
  if (second && second != first) second->mFreeListMutex.Release();
}

std::uint32_t HBFile::CountPages() {
  std::uint32_t pages = 0;
  return GetPagedEOF(pages, HPage::kBlockSize) == 0 ? pages : 0;
}

std::uint32_t HBFile::GetLastPageNum(bool lock) const {
  if (!lock) return mLastPageNumber;
  MutexHolder holder(mFreeListMutex);
  return mLastPageNumber;
}

std::uint32_t HBFile::GetLastPageNumAndInc(bool lock) {
  if (!lock) return mLastPageNumber++;
  MutexHolder holder(mFreeListMutex);
  return mLastPageNumber++;
}

void HBFile::SetLastPageNum(std::uint32_t page, bool lock) {
  if (!lock) {
    mLastPageNumber = page;
    return;
  }
  MutexHolder holder(mFreeListMutex);
  mLastPageNumber = page;
}

// Whether the disk is nearly full, asked for each new page. While there is room, only every 64th asks the
// system: the others could not fill what is left.
bool HBFile::IsSpaceShort() {
  constexpr std::uint64_t kLittleSpace = 25 << 20;
  if (mPagesUntilSpaceCheck != 0) {
    --mPagesUntilSpaceCheck;
    return false;
  }
  if (GetFreeSpaceOnVol() < kLittleSpace) return true;
  mPagesUntilSpaceCheck = 63;
  return false;
}

void HBFile::ScanForFreeList() {
  if (mType != kCurrentFormat) return;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  std::uint32_t pages = 0;
  cache.GrabWithoutJointChanges(*this);
  // The length of the file tells which page is the last one, and new ones may be in memory alone.
  if (!IsReadOnly() && cache.FlushFile(this, kFlushLocked) != 0) return WriterRelease();
  HFrame* const root = cache.PinPage(8, this, 1);
  if (!root || GetPagedEOF(pages, HPage::kBlockSize) != 0) {
    cache.UnpinPage(8, root);
    WriterRelease();
    return;
  }
  std::uint32_t const last = pages - 1;
  bool const stale = root->GetPage().GetNextPage() != last;
  if (stale) HPageChange(*root).LinkNext(last);
  cache.UnpinPage(8, root);
  WriterRelease();

  Task task(kFindingFreePages, 0, 2, last);
  task.Begin();
  for (std::uint32_t page = 2; page <= last; ++page) {
    WriterGrab();
    HFrame* const frame = cache.PinPage(9, this, page, kPinNoFreeCheck | kPinRawRead);
    if (frame && frame->GetPage().IsFree()) AddFreePageNum(page);
    bool const read = frame != nullptr;
    cache.UnpinPage(9, frame);
    // Its nodes were not looked at, so nobody may find it like this.
    if (read) cache.Invalidate(this, page);
    WriterRelease();
    if (!read || !task.Continue(page)) break;
  }
  task.End();
}

// Only a clean close looks at all pages of a file that the log has brought forward. Until then whoever needs a new one looks at some, those
// behind all others first: else the file of a program that is always killed would grow each time by what was free.
void HBFile::LookForFreePages() {
  constexpr std::uint32_t kAtOnce = 256;
  if (mLookedAt <= 2 || !IsFreeListClear()) return;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HFrame* const root = cache.PinPage(8, this, 1);
  std::uint32_t const end = root ? std::min(mLookedAt, root->GetPage().GetNextPage() + 1) : 2;
  cache.UnpinPage(8, root);
  mLookedAt = std::max(end, 2 + kAtOnce) - kAtOnce;
  for (std::uint32_t page = mLookedAt; page < end; ++page) {
    HFrame* frame = cache.PinPage(9, this, page, kPinNoFreeCheck | kPinFindOnly);
    bool const isRead = !frame;
    if (isRead) frame = cache.PinPage(9, this, page, kPinNoFreeCheck | kPinRawRead | kPinTolerant);
    if (frame && frame->GetPage().IsFree()) AddFreePageNum(page);
    cache.UnpinPage(9, frame);
    if (isRead && frame) cache.Invalidate(this, page);  // its nodes were not looked at
  }
}

namespace {

// A file that the log has brought forward was opened without a look at all its pages.
void FindFreePages(HBFile& file) {
  if (!file.TLGetInRecovery()) return;
  file.TLSetInRecovery(false);
  file.ScanForFreeList();
}

}  // namespace

Error HBFile::RemoveFreeBlocks() {
  FindFreePages(*this);
  return HBTree::Get().RemoveFreeBlocks(*mRootPosition, false);
}
Error HBFile::MergeBlocks(std::uint32_t& pagesFreed) {
  FindFreePages(*this);
  return HBTree::Get().MergeBlocks(*mRootPosition, pagesFreed);
}
Error HBFile::Cluster() {
  FindFreePages(*this);
  return HBTree::Get().Cluster(*mRootPosition);
}

// --- Changed pages -----------------------------------------------------------------------------------------

void HBFile::NoteChangedFrame(HFrame* frame) {
  mDirty.store(true, std::memory_order_relaxed);
  if (GetKind() == kKindTemporary) return;  // no flush ever asks for them
  MutexHolder lock(mChangedFramesMutex);
  mChangedFrames.push_back(frame);
  if (HBEngine::sEngine->GetCacheMgr()->IsFilledBy(mChangedFrames.size())) mFillsCache = true;
}

// Frames that meanwhile hold pages of other files are left out.
std::vector<HBFile::ChangedPage> HBFile::TakeChangedPages() {
  std::vector<HFrame*> frames;
  {
    MutexHolder lock(mChangedFramesMutex);
    frames.swap(mChangedFrames);
    mFillsCache = false;
    mPagesToFlush += static_cast<std::uint32_t>(frames.size());
  }
  std::vector<ChangedPage> pages;
  pages.reserve(frames.size());
  for (HFrame* frame : frames) {
    if (frame->GetFile() == this) pages.push_back({frame, frame->GetPageNumber()});
  }
  return pages;
}

void HBFile::BeginWholeChange() {
  MakeRoomInCache();
  WriterGrab();
  mWholeChanges.fetch_add(1, std::memory_order_relaxed);
}

Error HBFile::EndWholeChange() {
  Error const error = WhyClosed();
  mWholeChanges.fetch_sub(1, std::memory_order_relaxed);
  WriterRelease();
  return error;
}

Error HBFile::WhyClosed() const noexcept {
  if (IsOpen()) return 0;
  int const reason = mForcedBy;
  return reason != 0 ? reason : kErrorFileNotOpen;
}

void HBFile::WriteOut() {
  // Who has a file can't wait for those that were changed together with this one. What has no room in the cache waits beside it.
  if (LockOrder::HasFile() && HJointFiles::Has(*this)) return;
  if (!IsOfParent()) static_cast<void>(HBEngine::sEngine->GetCacheMgr()->WriteInPassing(*this));
}

bool HBFile::HasChangedPages() const {
  MutexHolder lock(mChangedFramesMutex);
  return !mChangedFrames.empty() || mFlushJournal->HasPagesAside();
}

// For a flush of the whole cache, called under the lock of the file list: whether the file has something to
// write, in which case it stays alive until LetGo. Pages of temporary files leave the cache only for want
// of room.
bool HBFile::BeginFlush() {
  if (mType != kCurrentFormat || GetKind() == kKindTemporary) return false;
  if (!mDirty || IsOfParent()) return false;
  Keep();
  return true;
}

bool HBFile::FlushesAlone() const noexcept { return mPaused && (!mIsAtRest || mFirstWriteDone); }

void HBFile::Keep() {
  std::lock_guard lock(sFlushersMutex);
  ++mFlushers;
}

void HBFile::LetGo() {
  std::lock_guard lock(sFlushersMutex);
  --mFlushers;
  sFlushersLeft.notify_all();
}

// --- Forked processes --------------------------------------------------------------------------------------

bool HBFile::IsOfParent() const noexcept { return HBEngine::IsSharedWith(mProcess); }
bool HBFile::IsOwn() const noexcept { return !HBEngine::IsForked() || mProcess == ::getpid(); }

void HBFile::ForgetFormerUse() noexcept {
  mForcedBy = 0;
  mFlushJournal->ForgetSaved();
  mProcess = ::getpid();
}

void HBFile::NoteFork() noexcept {
  if (IsOwn()) mLastShared = GetSCN();
}

void HBFile::TakeBack() {
  if (mLastShared == 0 || mLastShared == GetSCN() || !IsOpen() || IsReadOnly()) return;
  MutexHolder const noFlush(mFlushing);  // for a moment nobody has a lock
  mFlushJournal->TakeBack();
  if (!File::TakeBack()) ForceClose(kErrorSingleUser);
}

// What several files had in common at the fork this process has in all of them, or in none. One that the parent has closed since has it on
// the disk, like the others.
Error HBFile::TakeOver() {
  if (IsOwn() || !IsOpen()) return 0;
  static std::mutex sOneAtATime;  // who commits, flushes or closes
  std::lock_guard const lock(sOneAtATime);
  if (!IsOpen()) return mForcedBy.load();  // since another one has left it to the parent
  if (IsOwn()) return 0;
  if (GetKind() == kKindTemporary) {
    if (Error const error = File::TakeOver(0); error != 0) return error;
    mProcess = ::getpid();
    return 0;
  }
  std::vector<HBFile*> files{this};
  Error error = TakeOverAlone();
  if (mFirstWriteDone) HJointFiles::AddOthersAtFork(files);
  std::for_each(files.begin() + 1, files.end(), [&](HBFile* other) {
    if (error == 0) error = other->TakeOverAlone();
  });
  for (HBFile* const file : files) {
    if (error != 0) {
      static_cast<void>(file->LeaveToParent(error));
    } else {
      file->mProcess = ::getpid();  // from now on others may end it
    }
  }
  if (error == 0 && files.size() > 1) HJointFiles::Add(files);
  return error;
}

Error HBFile::TakeOverAlone() {
  constexpr int kLongest = 2000;  // milliseconds; the parent of a daemon ends sooner
  if (IsReadOnly()) return 0;
  Error const error = File::TakeOver(kLongest);
  if (error != 0 && error != kErrorPermission) return error;
  return error != 0 || HasNews() || !mFlushJournal->TakeOver(*this) ? Error(kErrorSingleUser) : Error(0);
}

// The parent may have written what both had in memory, and even have closed the file. But nothing newer fits the pages in memory here.
bool HBFile::HasNews() {
  mFirstWriteDone = ReadCleanCloseAndSCN() == 0;
  if (mFirstWriteDone) return !mFlushJournal->HasNothingSince(mLastShared);
  unsigned char last[8];
  return !ReadWhole(*this, last, sizeof last, HBFileHeader::kSCNAt) || GetBig64(last) > mLastShared;
}

Error HBFile::LeaveToParent(Error const& reason) {
  mForcedBy = reason.GetCode();
  mFlushJournal->Leave();
  ClearDeleteOnClose();
  static_cast<void>(File::Close());
  // What is left of it here goes like that of any closed file, also while the parent lives.
  mProcess = ::getpid();
  return reason;
}

// --- Keys --------------------------------------------------------------------------------------------------

void HBFile::GetRootPosition(HBPosition& position) const { HBTree::Get().AnchorToRoot(position, this); }
bool HBFile::DeleteNode(HBAbstractKey const& key) { return HBTree::Get().DeleteNode(*this, key); }

void HBFile::GetNextTempKey(HBAbstractKey& key) {
  MutexHolder lock(mTempKeyMutex);
  key = mTempKey;
  mTempKey = mTempKey.Length() >= 9 ? HBSerialKey<9>(1) : HBSerialKey<9>(mTempKey.GetSerialKeyValue() + 1);
}

}  // namespace Velmar
