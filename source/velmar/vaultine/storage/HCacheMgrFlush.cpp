#include <algorithm>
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

  HPage& image = frame.GetPage();
  image.SetNodeAreaSize(static_cast<std::uint16_t>(file->GetPageDataSize()));
  std::uint32_t count = 0;
  Error error = file->Read(image.GetImage(), HPage::kBlockSize, file->GetPageOffset(page), count);
  if (error == 0 && count != HPage::kBlockSize) error = kErrorEndOfFile;
  if (error != 0) {
    if (error == kErrorEndOfFile && (mode & kPinAllowEOF)) return error;
    return fail(error, "read error");
  }

  image.HeaderFromDisk();
  if (image.GetModificationCount() == 0) image.SetModificationCount(1);
  if (image.IsFree() && !tolerant && !(mode & kPinNoFreeCheck)) return fail(824, "unexpected free page");
  if (!(mode & kPinRawRead) && !image.FromDiskFmt(tolerant)) return fail(824, "invalid slot table");
  return 0;
}

// --- Writing -----------------------------------------------------------------------------------------------

// The page's change is in the transaction log, or need not be.
bool HCacheMgr::MayWrite(HFrame const& frame, HBFile const& file) {
  HBTranLogManager const* const log = file.GetTranLogEnable() ? file.TLManager() : nullptr;
  if (!log || !log->IsLogging() || frame.mOutsideLog.load(std::memory_order_relaxed)) return true;
  return frame.GetSCN() <= file.TLGetLoggedSCN();
}

Error HCacheMgr::WriteBlocks(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                             std::uint32_t count, std::uint64_t const* scns) {
  Error error = file.DoFirstWrite();
  if (error == 0) error = file.WritePages(blocks, firstPage, count, scns);
  if (error != 0) {
    DebugPrint(2) << "***FlushFrameToFile error: " << error.GetCode() << ", pageNum: " << firstPage
                  << ", count: " << count;
    file.ForceClose(error);
  }
  return error;
}

Error HCacheMgr::ConvertAndWrite(HFrame& frame, HBFile& file) {
  unsigned char* const block = FourKBuffer::GetFromThread().Buffer();
  frame.GetPage().ToDiskFmt(block);
  std::uint64_t const scn = frame.GetSCN();
  return WriteBlocks(file, block, frame.GetPageNumber(), 1, &scn);
}

Error HCacheMgr::WritePage(HFrame* frame) { return ConvertAndWrite(*frame, *frame->GetFile()); }

namespace {

// Changed pages in their form for the disk, neighbours together.
struct Run {
  static constexpr std::uint32_t kMost = 64;
  alignas(4096) unsigned char blocks[kMost][HPage::kBlockSize];
  std::uint64_t scns[kMost];
  std::uint32_t firstPage = 0;
  std::uint32_t count = 0;
};

}  // namespace

// Writes the changed pages of a file, in page order. The storage lock is held all the while, and a journal
// makes one step of it: what a killed process leaves is the file as it was after one flush or another. That
// is a sound tree, but not always a whole commit: the cleaner, and changes that fill the cache, flush in the
// midst of a large one too.
Error HCacheMgr::WriteChangedPages(HBFile& file, bool locked, std::uint32_t length) {
  file.WriterGrab(locked);
  std::vector<HBFile::ChangedPage> const pages = file.TakeChangedPages();
  std::unique_ptr<Run> const run = pages.empty() ? nullptr : std::make_unique_for_overwrite<Run>();
  if (run) run->count = 0;
  unsigned char* blocks = run ? run->blocks[0] : nullptr;  // where the next run is converted to
  auto const convert = [&](auto first, auto last, bool clean, auto const& write) {
    auto const writeRun = [&] {
      if (run->count) write();
      run->count = 0;
    };
    for (; first != last; ++first) {
      // Waits when another thread is just writing the page to reuse its frame.
      HFrame* const frame = first->frame->TryPin(&file, first->page)
                                ? first->frame
                                : PinPage(0, &file, first->page, kPinFindOnly | kPinNoFreeCheck);
      if (!frame) continue;
      if (frame->IsDirty() && !MayWrite(*frame, file)) {
        if (clean) file.NoteChangedFrame(frame);
      } else if (frame->IsDirty()) {
        if (run->count == Run::kMost || first->page != run->firstPage + run->count) writeRun();
        if (run->count == 0) run->firstPage = first->page;
        frame->GetPage().ToDiskFmt(blocks + std::size_t{run->count} * HPage::kBlockSize);
        run->scns[run->count++] = frame->GetSCN();
        if (clean) frame->ClearDirty();
      }
      frame->Unpin();
    }
    writeRun();
  };

  Error result;
  if (run) {
    std::uint32_t before = 0;
    bool const known = file.GetPagedEOF(before, HPage::kBlockSize) == 0;
    // A single page gets there whole or not at all.
    HFlushJournal* const journal = known && (pages.size() > 1 || length) ? &file.GetFlushJournal() : nullptr;
    auto const behind = std::lower_bound(pages.begin(), pages.end(), before,
                                         [](auto const& a, std::uint32_t page) { return a.page < page; });
    auto const writeToFile = [&] {
      if (journal) journal->NoteWritten(*std::max_element(run->scns, run->scns + run->count));
      if (result == 0) result = WriteBlocks(file, blocks, run->firstPage, run->count, run->scns);
      mFlushCount.fetch_add(run->count, std::memory_order_relaxed);
    };
    if (journal) journal->Begin(before, file.GetSCN());
    convert(behind, pages.end(), true, writeToFile);
    if (journal && result == 0) {
      // What the journal gets is written to the file as it is: converting it once more would take as long again.
      constexpr std::size_t kMostKept = 8192;
      struct Kept {
        std::uint32_t firstPage;
        std::uint32_t count;
        std::uint64_t newest;
        unsigned char const* blocks;
      };
      std::vector<Kept> runs;
      static thread_local std::unique_ptr<unsigned char[]> memory;
      static thread_local std::size_t room = 0;
      std::size_t const count = static_cast<std::size_t>(behind - pages.begin());
      bool const keeps = count > 1 && count <= kMostKept;
      if (keeps && room < count) {
        memory = std::make_unique_for_overwrite<unsigned char[]>((count + Run::kMost) * HPage::kBlockSize);
        room = count;
      }
      if (keeps) blocks = memory.get();
      convert(pages.begin(), behind, false, [&] {
        journal->Add(blocks, run->firstPage, run->count);
        if (!keeps) return;
        runs.push_back({run->firstPage, run->count, *std::max_element(run->scns, run->scns + run->count), blocks});
        blocks += std::size_t{run->count} * HPage::kBlockSize;
      });
      journal->Commit(length ? length : std::max(before, pages.back().page + 1));
      if (keeps) {
        for (Kept const& kept : runs) {
          journal->NoteWritten(kept.newest);
          std::uint64_t scns[Run::kMost];
          std::fill_n(scns, kept.count, kept.newest);
          if (result == 0) result = WriteBlocks(file, kept.blocks, kept.firstPage, kept.count, scns);
          mFlushCount.fetch_add(kept.count, std::memory_order_relaxed);
        }
        for (auto page = pages.begin(); page != behind; ++page) {
          HFrame* const frame = page->frame->TryPin(&file, page->page)
                                    ? page->frame
                                    : PinPage(0, &file, page->page, kPinFindOnly | kPinNoFreeCheck);
          if (!frame) continue;
          frame->ClearDirty();
          frame->Unpin();
        }
        if (length && result == 0) result = file.SetPagedEOF(length, HPage::kBlockSize);
        if (result == 0) journal->End();
        file.WriterRelease(locked);
        return result;
      }
    }
    convert(pages.begin(), behind, true, writeToFile);
    if (length && result == 0) result = file.SetPagedEOF(length, HPage::kBlockSize);
    if (journal && result == 0) journal->End();
  }
  file.WriterRelease(locked);
  return result;
}

// Marks the changed pages of a file as unchanged without writing them.
void HCacheMgr::ForgetChanges(HBFile& file, bool locked) {
  file.WriterGrab(locked);
  for (HBFile::ChangedPage const& changed : file.TakeChangedPages()) {
    HFrame* const frame = PinPage(0, &file, changed.page, kPinFindOnly | kPinNoFreeCheck);
    if (!frame) continue;
    frame->ClearDirty();
    frame->Unpin();
  }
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

void HCacheMgr::Forget(HBFile* file, std::uint32_t page) {
  HFrame* const frame = PinPage(0, file, page, kPinFindOnly | kPinNoFreeCheck);
  if (!frame) return;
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
    file->WriterGrab(locked);
    DropPages(*file);
    file->WriterRelease(locked);
  }
  if (!(mode & kFlushDiscard) && file->IsOpen()) result.Set(file->File::Flush(false));
  return result;
}

void HCacheMgr::FlushPages(std::uint32_t count, bool useFlushLock) {
  if (GetDirtyCount() == 0) return;
  if (useFlushLock) GrabFlushLock();
  std::uint64_t const enough = count ? GetFlushCount() + count : ~0ull;
  // The files are only noted under the list's lock, and stay alive until the flush lets go of them.
  for (HBFile* file : HBEngine::sEngine->HoldChangedFiles()) {
    // A file that could not be written has been closed by force.
    if (GetFlushCount() < enough) static_cast<void>(WriteChangedPages(*file, false));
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
  if (frame->IsDirty() && ConvertAndWrite(*frame, *file) == 0) frame->ClearDirty();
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
  GetPage().SetModificationCount(file->IncrementSCN());
}

void HFrame::TLRSetDirty() {
  SetDirty();
  mOutsideLog.store(true, std::memory_order_relaxed);
}

void HFrame::ClearDirty() {
  mOutsideLog.store(false, std::memory_order_relaxed);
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
        mCache.FlushPages(0, true);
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
