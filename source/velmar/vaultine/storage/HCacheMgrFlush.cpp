#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <cstring>

#include "HBFile.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "support/MsgQ.h"
#include "support/Thread.h"
#include "vaultine/storage/FourKBuffer.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFlushJournal.h"

namespace Velmar {

// Pages on their way between frames and files. A page is always converted into a buffer of its own before it
// is written, in whole blocks with zeros after its last node, so that the frame can go on being used.

// --- Reading -----------------------------------------------------------------------------------------------

Error HCacheMgr::ReadPage(HFrame& frame, HBFile* file, std::uint32_t page, int mode) {
  if (!file) return -1;
  bool const tolerant = (mode & kPinTolerant) || file->IsInRecoverCode();
  auto const fail = [&](Error const& error, char const* what) {
    if (!tolerant) {
      DebugPrint(2) << "***ReadPage " << what << ", pageNum: " << page;
      file->ForceClose(error);
    }
    return error;
  };
  if (page == 0) return fail(-1, "invalid pageNum");

  HPage& image = frame.PageToChange();
  image.SetNodeAreaSize(static_cast<std::uint16_t>(file->GetPageDataSize()));
  std::uint32_t count = 0;
  Error error;
  if (!file->mFlushJournal->Read(page, image.GetImage(), error) && error == 0) {
    error = file->Read(image.GetImage(), HPage::kBlockSize, file->GetPageOffset(page), count);
    if (error == 0 && count != HPage::kBlockSize) error = kErrorEndOfFile;
  }
  if (error == 0) error = file->DecryptBlock(image.GetImage(), page);
  if (error != 0) {
    if (error == kErrorEndOfFile && (mode & kPinAllowEOF)) return error;
    return fail(error, "read error");
  }

  image.HeaderFromDisk();
  if (image.GetModificationCount() == 0) image.SetModificationCount(1);
  if (image.IsFree() && !tolerant && !(mode & kPinNoFreeCheck)) return fail(824, "unexpected free page");
  if (!(mode & kPinRawRead) && !image.FromDiskFmt(mode & kPinTolerant))
    return fail(824, "invalid slot table");
  return 0;
}

// --- Writing -----------------------------------------------------------------------------------------------

Error HCacheMgr::WriteBlocks(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                             std::uint32_t count) {
  Error error = file.DoFirstWrite();
  if (error == 0) error = file.WritePages(blocks, firstPage, count);
  if (error != 0) {
    DebugPrint(2) << "***FlushFrameToFile error: " << error.GetCode() << ", pageNum: " << firstPage
                  << ", count: " << count;
    file.ForceClose(error);
  }
  return error;
}

Error HCacheMgr::WritePage(HFrame* frame) {
  unsigned char* const block = FourKBuffer::GetFromThread().Buffer();
  frame->GetFile()->PageToBlock(frame->GetPage(), frame->GetPageNumber(), block);
  return WriteBlocks(*frame->GetFile(), block, frame->GetPageNumber(), 1);
}

// Brings a changed page out of the cache before the next flush. Temporary files need none.
void HCacheMgr::PutAside(HFrame& frame, HBFile& file) {
  unsigned char* const block = FourKBuffer::GetFromThread().Buffer();
  std::uint32_t const page = frame.GetPageNumber();
  file.PageToBlock(frame.GetPage(), page, block);
  if (file.GetKind() == File::kKindTemporary) {
    static_cast<void>(WriteBlocks(file, block, page, 1));
  } else {
    file.mFlushJournal->PutAside(page, block);
  }
}

// --- Flushing ----------------------------------------------------------------------------------------------

// A flush writes a file as it is at one moment. Under the storage lock the changed pages are only marked;
// they are converted after its release, in page order, and who changes a marked page before its turn copies
// it first. The journal makes one step of it: what a killed process leaves is the file as it was after one
// flush or another. That is a sound tree, but not always a whole commit: the cleaner, and changes that fill
// the cache, flush in the midst of a large one too.

void HCacheMgr::GrabForFlush(HBFile& file, bool locked) {
  for (;;) {
    file.WriterGrab(locked);
    assert(file.mWholeChanges == 0 && "no flush parts a change that is to reach the disk as one");
    if (file.mFlushing.TryGrab()) return;
    file.WriterRelease(locked);
    MutexHolder const untilItEnds(file.mFlushing);
  }
}

namespace {

// Null when the page has left the cache. Waits while another thread has it on its way out.
HFrame* PinChanged(HCacheMgr& cache, HBFile& file, HFrame* frame, std::uint32_t page) {
  return cache.PinPage(0, &file, page, kPinFindOnly | kPinNoFreeCheck, frame);
}

}  // namespace

// What there is to flush, marked.
std::vector<HBFile::ChangedPage> HCacheMgr::MarkChangedPages(HBFile& file, std::uint32_t length,
                                                             Error& error) {
  HFlushJournal& journal = *file.mFlushJournal;
  std::vector<HBFile::ChangedPage> pages = file.TakeChangedPages();
  if (pages.empty() && !journal.HasPagesAside()) return {};
  std::uint32_t before = 0;
  error = file.DoFirstWrite();
  if (error == 0) error = file.GetPagedEOF(before, HPage::kBlockSize);
  if (error == kErrorDiskFull) {
    for (HBFile::ChangedPage const& changed : pages) file.NoteChangedFrame(changed.frame);
    return {};
  }
  if (error != 0) {
    file.ForceClose(error);
    return pages;
  }

  HBTranLogManager* const log = file.TLManager();
  journal.SetLogIsOver(log && !log->IsLogging());
  // A single page gets there whole or not at all.
  journal.Begin(before, file.GetSCN(), pages.size() == 1 && !journal.HasPagesAside() && !length,
                log ? log->BeginFlush() : 0);
  file.SetFlushSeq(file.GetFlushSeq() + 1, file.GetSCN());
  file.SetFlushSCN(file.GetSCN());
  file.mPagesToFlush.store(static_cast<std::uint32_t>(pages.size()));
  std::size_t count = 0;
  for (HBFile::ChangedPage const& changed : pages) {
    HFrame* const frame = PinChanged(*this, file, changed.frame, changed.page);
    if (!frame) continue;
    if (frame->IsDirty()) {
      frame->GetPage().AwaitFlush();
      frame->ClearDirty();
      pages[count++] = {frame, changed.page};
    }
    frame->Unpin();
  }
  file.mPagesToFlush.fetch_sub(static_cast<std::uint32_t>(pages.size() - count));
  pages.resize(count);
  journal.TakePagesAside();
  return pages;
}

// False on a full disk, which leaves the file open: its pages wait for better times.
bool HCacheMgr::Append(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                       std::uint32_t count) {
  if (!file.IsOpen()) return true;
  Error const error = file.WritePages(blocks, firstPage, count);
  if (error == kErrorDiskFull) {
    file.mFlushJournal->NoteFullDisk();
    return false;
  }
  if (error != 0) file.ForceClose(error);
  return true;
}

// Pages that take the place of others go to the journal. New ones can stand behind the end of the file at
// once: no page of it leads to them yet.
void HCacheMgr::StoreForFlush(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                              std::uint32_t count) {
  HFlushJournal& journal = *file.mFlushJournal;
  if (journal.Takes(firstPage, count) || !Append(file, blocks, firstPage, count)) {
    journal.Add(firstPage, blocks, count);
  }
  mFlushCount.fetch_add(count, std::memory_order_relaxed);
  file.mPagesToFlush.fetch_sub(count, std::memory_order_release);
}

void HPage::CopyForFlush() const noexcept { HBEngine::sEngine->GetCacheMgr()->CopyForFlush(*this); }

void HCacheMgr::CopyForFlush(HPage const& page) noexcept {
  if (page.BeginCopy()) {
    HFrame const& frame = HFrame::OfPage(page);
    alignas(64) unsigned char block[HPage::kBlockSize];
    frame.GetFile()->PageToBlock(page, frame.GetPageNumber(), block);
    StoreForFlush(*frame.GetFile(), block, frame.GetPageNumber(), 1);
    page.EndCopy();
  } else {
    while (page.IsBeingCopied()) __builtin_ia32_pause();
  }
}

void HCacheMgr::WriteMarkedPages(HBFile& file, std::vector<HBFile::ChangedPage>& pages) {
  std::sort(pages.begin(), pages.end(), [](auto const& a, auto const& b) { return a.page < b.page; });
  constexpr std::uint32_t kMost = 64;
  struct Run {
    alignas(4096) unsigned char blocks[kMost][HPage::kBlockSize];
    HFrame* frames[kMost];  // pinned until their pages can be read again from where they went
  };
  auto const run = std::make_unique_for_overwrite<Run>();
  std::uint32_t const before = file.mFlushJournal->GetLengthBefore();
  std::uint32_t first = 0;
  std::uint32_t count = 0;
  auto const store = [&] {
    if (count) StoreForFlush(file, run->blocks[0], first, count);
    while (count) run->frames[--count]->Unpin();
  };
  for (HBFile::ChangedPage const& marked : pages) {
    HFrame* const frame = PinChanged(*this, file, marked.frame, marked.page);
    if (!frame) continue;
    if (frame->GetPage().BeginCopy()) {
      if (count == kMost || marked.page != first + count || marked.page == before) store();
      if (count == 0) first = marked.page;
      file.PageToBlock(frame->GetPage(), marked.page, run->blocks[count]);
      frame->GetPage().EndCopy();
      run->frames[count++] = frame;
    } else {
      frame->Unpin();
    }
  }
  store();
  // Others may still be copying pages that they are about to change.
  while (file.mPagesToFlush.load(std::memory_order_acquire) != 0) ::usleep(10);
}

Error HCacheMgr::FlushMarked(HBFile& file, std::vector<HBFile::ChangedPage>& pages, std::uint32_t length) {
  HFlushJournal& journal = *file.mFlushJournal;
  HBTranLogManager* const log = file.TLManager();
  WriteMarkedPages(file, pages);
  std::uint32_t const before = journal.GetLengthBefore();
  std::uint32_t const grown = pages.empty() ? before : std::max(before, pages.back().page + 1);
  if (file.IsOpen() && !journal.Commit(length ? length : grown, length != 0)) {
    journal.PutBack();
    if (log) log->EndFlush(false);
    return kErrorDiskFull;
  }
  Error error;
  if (file.IsOpen()) {
    error = journal.WriteAll([&](unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count) {
      return WriteBlocks(file, blocks, firstPage, count);
    });
  }
  if (error == 0 && length) error = file.SetPagedEOF(length, HPage::kBlockSize);
  if (error == 0 && log && file.IsOpen()) error = file.File::Flush(false);
  if (error == 0 && file.IsOpen()) error = journal.End();
  // What is half written belongs to the next opening.
  if (error != 0) file.ForceClose(error);
  if (!file.IsOpen()) error = file.WhyClosed();
  if (error == 0) file.SetFlushedSCN();
  if (log) log->EndFlush(error == 0);
  return error;
}

Error HCacheMgr::FlushGrabbed(HBFile& file, bool locked, std::uint32_t length,
                              std::function<void(Error const&)> const& whenWritten) {
  Error error;
  std::vector<HBFile::ChangedPage> pages = MarkChangedPages(file, length, error);
  file.WriterRelease(locked);
  if (!pages.empty() || file.mFlushJournal->HasFlush()) error = FlushMarked(file, pages, length);
  if (whenWritten) whenWritten(error);
  file.mFlushing.Release();
  return error;
}

void HCacheMgr::FlushBetween(HBFile& file, std::function<void()> const& atMoment,
                             std::function<void(Error const&)> const& whenWritten) {
  GrabForFlush(file, false);
  atMoment();
  static_cast<void>(FlushGrabbed(file, false, 0, whenWritten));
}

// The file may have been paused while this waited for it.
void HCacheMgr::WriteInPassing(HBFile& file) {
  GrabForFlush(file, false);
  if (!file.IsFilePaused()) {
    static_cast<void>(
        FlushGrabbed(file, false, 0));  // a file that could not be written has been closed by force
    return;
  }
  file.mFlushing.Release();
  file.WriterRelease();
}

Error HCacheMgr::WriteChangedPages(HBFile& file, bool locked, std::uint32_t length) {
  GrabForFlush(file, locked);
  return FlushGrabbed(file, locked, length);
}

// False, and nothing is done, for a file that a large operation keeps busy.
bool HCacheMgr::TryWriteChangedPages(HBFile& file) {
  if (!file.HasChangedPages()) return true;
  if (!mMultithreadedAccess) {
    WriteInPassing(file);
    return true;
  }
  for (int attempts = 200; !file.TryWriterGrab(); ::usleep(100)) {
    if (--attempts == 0) return false;
  }
  if (!file.mFlushing.TryGrab()) {
    file.WriterRelease();
    return false;
  }
  if (file.IsFilePaused()) {  // meanwhile
    file.mFlushing.Release();
    file.WriterRelease();
  } else {
    static_cast<void>(FlushGrabbed(file, false, 0));
  }
  return true;
}

// Marks the changed pages of a file as unchanged without writing them.
void HCacheMgr::ForgetChanges(HBFile& file, bool locked) {
  GrabForFlush(file, locked);
  for (HBFile::ChangedPage const& changed : file.TakeChangedPages()) {
    HFrame* const frame = PinChanged(*this, file, changed.frame, changed.page);
    if (!frame) continue;
    frame->ClearDirty();
    frame->Unpin();
  }
  file.mFlushJournal->ForgetAll();
  file.mFlushing.Release();
  file.WriterRelease(locked);
}

// Takes every page of a file out of the cache, also one that somebody still has pinned: a new file may get
// the same address, and would find it.
void HCacheMgr::DropPages(HBFile& file) {
  for (std::uint32_t i = 0; i < mFramesInUse.load(std::memory_order_acquire); ++i) {
    HFrame& candidate = Frame(i);
    if (candidate.GetFile() != &file) continue;
    if (candidate.IsFreeFrame()) candidate.SetIdentity(nullptr, kNoPage);  // a page past the end of the file
    Forget(&file, candidate.GetPageNumber());
  }
}

void HCacheMgr::ForgetDamagedPages(HBFile& file) {
  for (std::uint32_t i = 0; i < mFramesInUse.load(std::memory_order_acquire); ++i) {
    HFrame const& candidate = Frame(i);
    if (candidate.GetFile() == &file && !candidate.IsFreeFrame() && !candidate.GetPage().IsWhole())
      Forget(&file, candidate.GetPageNumber());
  }
}

void HCacheMgr::Forget(HBFile* file, std::uint32_t page) {
  HFrame* const frame = PinPage(0, file, page, kPinFindOnly | kPinNoFreeCheck);
  file->mFlushJournal->Forget(page);
  if (!frame) return;
  frame->GetPage().BeforeChange();
  frame->ClearDirty();
  Unhash(*frame);
  frame->Unpin();
  NoteSpareFrame(*frame);
}

Error HCacheMgr::FlushFile(HBFile* file, int mode, std::uint32_t length) {
  bool const locked = (mode & kFlushLocked) != 0;
  Error result;
  if (mode & kFlushDiscard) {
    ForgetChanges(*file, locked);
  } else {
    result = WriteChangedPages(*file, locked, length);
  }
  if (mode & kFlushInvalidate) {
    GrabForFlush(*file, locked);
    DropPages(*file);
    file->mFlushing.Release();
    file->WriterRelease(locked);
  }
  // Each flush of a logged file has waited for the disk.
  if (!(mode & kFlushDiscard) && !file->TLManager() && file->IsOpen()) result.Set(file->File::Flush(false));
  return result;
}

void HCacheMgr::FlushPages(std::uint32_t count, bool useFlushLock) { FlushFiles(count, useFlushLock, true); }

// Files that are busy for long come last, or are left to the next time.
void HCacheMgr::FlushFiles(std::uint32_t count, bool useFlushLock, bool waits) {
  if (useFlushLock) GrabFlushLock();
  std::uint64_t const enough = count ? GetFlushCount() + count : ~0ull;
  std::vector<HBFile*> busy;
  // The files are only noted under the list's lock, and stay alive until the flush lets go of them.
  for (HBFile* file : HBEngine::sEngine->HoldChangedFiles()) {
    bool const isCopied = file->IsFilePaused();
    if (!isCopied && GetFlushCount() < enough && !TryWriteChangedPages(*file) && waits) {
      busy.push_back(file);
    } else {
      file->EndFlush();
    }
  }
  for (HBFile* file : busy) {
    if (GetFlushCount() < enough) WriteInPassing(*file);
    file->EndFlush();
  }
  if (useFlushLock) ReleaseFlushLock();
}

bool HCacheMgr::FlushEntireCache() {
  FlushPages(0, true);
  HBEngine::sEngine->SyncFiles();
  return true;
}

void HCacheMgr::Invalidate(HBFile* file, std::uint32_t page) {
  HFrame* const frame = PinPage(0, file, page, kPinFindOnly | kPinNoFreeCheck);
  if (!frame) return;
  frame->Unpin();
  // Others may have it pinned, and then it stays.
  if (!frame->TryClaim()) return;
  if (frame->GetFile() == file && frame->GetPageNumber() == page && TakeOverFrame(*frame)) {
    frame->ReleaseClaim();
    NoteSpareFrame(*frame);
  } else {
    GiveBack(*frame);
  }
}

namespace {
Mutex sFlushLock;
}

void HCacheMgr::GrabFlushLock() { sFlushLock.Grab(); }
void HCacheMgr::ReleaseFlushLock() { sFlushLock.Release(); }

// --- Marking changes ---------------------------------------------------------------------------------------

void HFrame::SetDirty() {
  HBFile* const file = GetFile();
  if (!file) return;
  if (!mDirty.load(std::memory_order_relaxed) && !mDirty.exchange(true, std::memory_order_acq_rel)) {
    HCacheMgr::sDirtyCount.fetch_add(1, std::memory_order_relaxed);
    file->NoteChangedFrame(this);
  }
  PageToChange().SetModificationCount(file->IncrementSCN());
  if (mIsNoted.load(std::memory_order_relaxed)) return;
  if (HBTranLogManager* const log = file->TLManager();
      log && !mIsNoted.exchange(true, std::memory_order_relaxed))
    log->NoteChange(GetPageNumber());
}

void HFrame::ClearDirty() {
  TLClearDirty();
  if (mDirty.exchange(false, std::memory_order_acq_rel))
    HCacheMgr::sDirtyCount.fetch_sub(1, std::memory_order_relaxed);
}

// --- The cleaner -------------------------------------------------------------------------------------------

// Writes changed pages every second, or every flush delay, so that little is left for those who need a frame.
class HCacheMgr::PageCleanerThread : public Thread {
public:
  explicit PageCleanerThread(HCacheMgr& cache) : mCache(cache) {}
  unistring GetName() const override { return u"PageCleanerThread"; }

  enum : int { kEnd = 0, kTick = 1 };

protected:
  void Main() override {
    std::shared_ptr<MsgQ> const queue = GetMyMsgQ();
    Timer timer(1, kTick, queue, nullptr);
    Tick lastFlush;
    for (;;) {
      std::unique_ptr<Msg> const message(queue->GetMsg());
      if (message->GetCode() == kEnd) break;
      std::uint32_t const delay = mCache.mFlushDelay.load(std::memory_order_relaxed);
      if (delay == 0 || lastFlush.DiffCurrentSecs() >= delay) {
        mCache.FlushFiles(0, true, false);
        lastFlush = Tick::CurrentTick();
      }
      timer.SetTilTriggerTime(1);
    }
    timer.Cancel(true);
  }

private:
  HCacheMgr& mCache;
};

void HCacheMgr::DeleteCleaner::operator()(PageCleanerThread* cleaner) const noexcept { delete cleaner; }

void HCacheMgr::StartCleaner() {
  mCleaner.reset(new PageCleanerThread(*this));
  mCleaner->Start(false);
}

void HCacheMgr::StopCleaner() {
  mCleaner->GetMyMsgQ()->PostNewMsg(PageCleanerThread::kEnd);
  mCleaner->Wait();
  mCleaner.reset();
}

}  // namespace Velmar
