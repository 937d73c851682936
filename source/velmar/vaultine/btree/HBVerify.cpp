#include "vaultine/btree/HBVerify.h"

#include "DBTaskKind.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPageVerify.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

namespace {

class Verifier {
public:
  Verifier(HBFile& file, HVerifyStats* stats)
      : mFile(file),
        mStats(stats),
        mCache(*HBEngine::sEngine->GetCacheMgr()),
        mThorough(ApplicationInfo::GetApplicationType() == ApplicationInfo::kTool) {}

  Error Run();

private:
  Error CheckFile();
  Error CheckRoot();
  Error CheckPage(std::uint32_t number);
  Error CheckWalk();
  Error CheckAll();
  Error CheckCounts();
  bool LeadsTo(HPage const& page, std::uint32_t number, bool first);
  void Report(Error const& error);
  void ForgetDamagedPages();
  void Tell(std::int32_t event, std::uint32_t a = 0, std::uint32_t b = 0, std::uint32_t c = 0) {
    EngineEventSender::Send(event, mFile, a, b, c);
  }

  HBFile& mFile;
  HVerifyStats* mStats;
  HCacheMgr& mCache;
  bool const mThorough;     // searches each page's keys, also when a file is opened
  std::uint32_t mLast = 0;  // page
  bool mChecks = true;      // off after a cancel that lets the walk go on
  bool mIsAlone = false;    // holds the file from the first page to the last
  bool mWasChanged = false;
  std::uint64_t mChangeNumber = 0;  // of the file as the walk began
  std::uint32_t mDamagedReads = 0;
  HLinkMaps mLinks;
  BitList mReferenced;
  std::uint64_t mHighestSCN = 0;
};

// Others go on with the file between two pages. What was counted before a change and what is counted after it
// don't fit each other, so the first change that is met makes the walk begin anew, with the file for itself.
Error Verifier::Run() {
  RecoverMark const mark(mFile);
  Error error = CheckFile();
  if (mWasChanged) {
    FileLock const lock(&mFile, mCache);
    mIsAlone = true;
    mLinks = {};
    mReferenced = {};
    error = CheckFile();
  }
  Report(error);
  return error;
}

Error Verifier::CheckFile() {
  FileLock lock(&mFile, mCache);
  // New pages may still be in the cache alone, and the file's length has to tell the last one. A paused file stays as it is.
  if (Error const error = mFile.Flush(); error != 0) return error;
  std::uint32_t pages = 0;
  if (Error const error = mFile.GetPagedEOF(pages, HPage::kBlockSize); error != 0) return error;
  mLast = pages ? pages - 1 : 0;
  if (mStats) *mStats = {0, mLast, 0};
  if (!mIsAlone) {
    DebugPrint(14) << "QNVERIFY: started verification of '" << mFile.GetPath().GetUserEntryFormat()
                   << "', total blocks to process=" << mLast;
    Tell(mStats || mFile.IsForceVerify() ? 90 : 96, mLast);
  }
  Error const error = CheckRoot();
  ForgetDamagedPages();
  mChangeNumber = mFile.GetSCN();
  lock.Release();
  if (error != 0 && mStats) {
    ++mStats->badBlocks;
    ++mStats->processedBlocks;
  }
  return error == 0 ? CheckWalk() : error;
}

// A page that was read in spite of its damage lacks nodes. Whoever found it in the cache would write it like
// that.
void Verifier::ForgetDamagedPages() {
  std::uint32_t const reads = mCache.CountDamagedReads();
  if (std::exchange(mDamagedReads, reads) != reads) mCache.ForgetDamagedPages(mFile);
}

Error Verifier::CheckRoot() {
  HFrame* const root = mCache.PinPage(403, &mFile, 1, kPinNoFreeCheck | kPinTolerant);
  if (!root) {
    DebugPrint(14) << "QNVERIFY: *ROOT* page could not be pinned";
    Tell(61, 1, kErrorDamaged);
    return kErrorNeedsRecovery;
  }
  HPage const& page = root->GetPage();
  Error error;
  if (page.IsFree() || !page.IsWhole() || page.MaxLevel() == 0 || !page.IsIndex()) {
    DebugPrint(14) << "QNVERIFY: *ROOT* page is marked free";
    Tell(75);
    error = kErrorNeedsRecovery;
  } else if (page.GetNextPage() != mLast) {
    DebugPrint(14) << "QNVERIFY: Last page #" << page.GetNextPage() << " doesn't match EOF page #" << mLast;
    Tell(60, page.GetNextPage(), mLast);
    // A file that grew before a crash is no damaged file. Opened for reading alone on its way to being opened
    // for writing, it is set right there.
    if (!mFile.IsReadOnly()) {
      HPageChange(*root).LinkNext(mLast);
    } else if (!mFile.IsOpeningForWriting()) {
      error = kErrorNeedsRecovery;
    }
  }
  mCache.UnpinPage(403, root);
  return error;
}

Error Verifier::CheckWalk() {
  Error kept;                                                // the last one, when all are counted
  Error error = mChecks ? Error() : Error(kErrorCancelled);  // in the first walk
  // Whoever is asked may use the file, also on another thread for which he waits. So it ends behind the last lock.
  Task task(kVerifyingFile, Task::kCancellable, 1, mLast, mIsAlone ? nullptr : Task::kThreadHandler);
  task.Begin(mFile.GetPath().GetUserEntryFormat());
  std::uint32_t number = 1;
  for (; number <= mLast; ++number) {
    if (!task.Continue(number) || (mIsAlone && Thread::CurrentThread()->IsTerminated())) {
      if (mStats || mFile.IsForceVerify()) {
        DebugPrint(14) << "QNVERIFY: user abort, aborting rest of verification from page #" << number;
        if (mFile.IsForceVerify()) Tell(95, number);
        return kErrorCancelled;
      }
      // The rest is only looked through for free pages.
      if (mChecks) {
        DebugPrint(14) << "QNVERIFY: user abort, skipping rest of verification from page #" << number;
        Tell(95, number);
      }
      mChecks = false;
      error = kErrorCancelled;
    }
    FileLock const lock(&mFile);
    mWasChanged = !mIsAlone && mFile.GetSCN() != mChangeNumber;
    if (mWasChanged) return 0;
    Error const found = CheckPage(number);
    ForgetDamagedPages();
    if (found != 0 && !mStats) return found;
    if (mStats) {
      ++mStats->processedBlocks;
      if (found != 0) {
        ++mStats->badBlocks;
        kept = found;
      }
    }
  }
  FileLock const lock(&mFile);
  mWasChanged = !mIsAlone && mFile.GetSCN() != mChangeNumber;
  if (mWasChanged) return 0;
  if (mFile.GetSCN() < mHighestSCN) {
    DebugPrint(14) << "QNVERIFY: reset maxSCN from " << mFile.GetSCN() << " to " << mHighestSCN;
    Tell(97, static_cast<std::uint32_t>(mHighestSCN >> 32), static_cast<std::uint32_t>(mHighestSCN));
    mFile.SetSCN(mHighestSCN);
  }
  if (mChecks && error == 0 && kept == 0) error = CheckCounts();
  return error != 0 ? error : kept;
}

Error Verifier::CheckPage(std::uint32_t number) {
  HFrame* const frame =
      mCache.PinPage(404, &mFile, number, kPinNoFreeCheck | kPinTolerant | (mChecks ? 0 : kPinRawRead));
  if (!frame) {
    DebugPrint(14) << "QNVERIFY: Page #" << number << " could not be pinned";
    Tell(61, number, kErrorDamaged);
    return kErrorNeedsRecovery;
  }
  HPage const& page = frame->GetPage();
  mHighestSCN = std::max(mHighestSCN, page.GetModificationCount());
  bool sound = true;
  if (page.IsFree()) {
    if (!mFile.IsFreePage(number)) {
      DebugPrint(14) << "QNVERIFY FREE: Page #" << number << " not present in free list";
      Tell(62, number);
      mFile.AddFreePageNum(number);
    }
  } else if (mChecks) {
    sound = VerifyLinks(*frame, &mLinks) && VerifyIndexPages(*frame, &mReferenced);
    if (sound && (mThorough || mStats) && !page.IsIndex() && page.CountOf(1) != 0)
      sound = LeadsTo(page, number, true) && LeadsTo(page, number, false);
  }
  mCache.UnpinPage(404, frame);
  // The walk must not push out what others work with.
  if (!mChecks || (!mThorough && mReferenced.Contains(number))) mCache.Invalidate(&mFile, number);
  return sound ? 0 : kErrorNeedsRecovery;
}

// Whether a search through the index for a page's first or last key ends in that page.
bool Verifier::LeadsTo(HPage const& page, std::uint32_t number, bool first) {
  HBKey<255> key;
  first ? page.GetFirstKey(key) : page.GetLastKey(key);
  std::uint32_t const found = HPosInfo::FindDataPage(mFile, key);
  if (found == number) return true;
  DebugPrint(14) << "QNVERIFY DATA: Index does not lead to " << (first ? "first" : "last")
                 << " entry of page #" << number << ", instead it goes to page #" << found;
  Tell(first ? 63 : 64, number, found);
  return false;
}

Error Verifier::CheckCounts() {
  std::uint32_t const indexed = mReferenced.Count() + 1;
  std::uint32_t const free = mFile.GetFreeList().Count();
  if (indexed + free != mLast) {
    DebugPrint(14) << "QNVERIFY: indexedCount " << indexed << " plus freeCount " << free << " = "
                   << indexed + free << " doesn't match page count " << mLast;
    for (std::uint32_t number = 2; number <= mLast; ++number) {
      if (mReferenced.Contains(number) || mFile.IsFreePage(number)) continue;
      DebugPrint(14) << "QNVERIFY: Index does not lead to page #" << number;
      Tell(63, number);
    }
    return kErrorNeedsRecovery;
  }
  for (std::uint32_t level = 0; level <= 16; ++level) {
    if (mLinks.next[level] == mLinks.previous[level]) continue;
    DebugPrint(14) << "QNVERIFY: Next/Prev link mismatch " << level;
    Tell(66, 0, level);
    return kErrorNeedsRecovery;
  }
  return 0;
}

void Verifier::Report(Error const& error) {
  unistring const path = mFile.GetPath().GetUserEntryFormat();
  std::uint32_t const code = static_cast<std::uint32_t>(error.GetCode());
  if (error == 0) {
    DebugPrint(14) << "QNVERIFY: completed verification of '" << path << "', blocks processed=" << mLast;
    Tell(91, mLast);
  } else if (!mStats) {
    if (error == kErrorCancelled) return;
    DebugPrint(14) << "QNVERIFY: failed verification of '" << path << "', error " << code;
    Tell(94, code);
  } else if (error == kErrorCancelled) {
    DebugPrint(14) << "QNVERIFY: aborted verification of '" << path << "'; found " << mStats->badBlocks
                   << " bad blocks out of " << mStats->processedBlocks << " processed";
    Tell(93, mStats->badBlocks, mStats->processedBlocks);
  } else {
    DebugPrint(14) << "QNVERIFY: failed verification of '" << path << "', error " << code << "; found "
                   << mStats->badBlocks << " bad blocks out of " << mStats->processedBlocks << " processed";
    Tell(92, code, mStats->badBlocks, mStats->processedBlocks);
  }
}

}  // namespace

Error VerifyFilePages(HBFile& file, HVerifyStats* stats) { return Verifier(file, stats).Run(); }

}  // namespace Velmar
