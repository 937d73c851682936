#include "vaultine/tranlog/TLHBFile.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "support/Random.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFlushJournal.h"
#include "vaultine/tranlog/TLBytes.h"
#include "vaultine/tranlog/TLLog.h"

namespace Velmar {

// A group has these records, one behind the other in one log file:
//
//     kHBBegin       the database
//     kHBConsistnpt  its change number at that moment
//     kHBChange      of page 0, where no page of the tree lies: a page image of 40 bytes, little-endian. u64 number
//                    of the file's opening, u64 number of its last flush, u64 the system's number for the file, u32
//                    length of the file in pages, u32 which of its groups this is, u64 the system's number without
//                    that of the disk. Without these last two it has only what the flush under way makes needless.
//                    The record's unit tells how many flushes had ended
//     kHBChange      for each page, with its image up to the last byte that is not 0; that of an encrypted file is
//                    encrypted as the file has it
//     kHBChange      without a change: its page and unit are the lower and upper half of the sum of all images. Older builds don't have it
//     kHBCommit      without it the group counts for nothing

namespace {

void SortOut(std::vector<std::uint32_t>& pages) {
  std::sort(pages.begin(), pages.end());
  pages.erase(std::unique(pages.begin(), pages.end()), pages.end());
}

HBTranLogRecord MakeImage(std::uint32_t page, std::uint64_t scn, std::string image) {
  HBTranLogRecord record;
  record.type = HBTranLogRecord::kHBChange;
  record.page = page;
  HBTranLogChange& change = record.changes.emplace_back();
  change.type = HBTranLogChange::kHBPageUpdate;
  change.SCN = change.beforeSCN = scn;
  change.page = page;
  change.data = std::move(image);
  return record;
}

std::string CopyPage(HBFile& file, HFrame const& frame) {
  unsigned char block[HPage::kBlockSize];
  file.PageToBlock(frame.GetPage(), frame.GetPageNumber(), block);
  std::size_t size = HPage::kBlockSize;
  constexpr unsigned char kZeros[64] = {};  // most of a page that is new
  while (size > 0 && std::memcmp(block + size - sizeof kZeros, kZeros, sizeof kZeros) == 0)
    size -= sizeof kZeros;
  while (size > 0 && block[size - 1] == 0) --size;
  return {reinterpret_cast<char const*>(block), size};
}

}  // namespace

// The log is the process's that has opened it.
bool TLHBFile::IsLogging() const noexcept { return !mLog.IsDisabled() && !HBEngine::IsForked(); }

void TLHBFile::BeginOpening(HFlushJournal& journal) {
  mJournal = &journal;
  mIdentifier = mFile.GetFileIdentifier();
  mIdentifierOnDisk = mFile.GetIdentifierOnDisk();
  HBLoggedOpening opening;
  {
    // No flush is under way, and the file has all of the last one.
    MutexHolder const lock(mMutex);
    opening.flush = mEndedFlush = NextFlush();
  }
  {
    MutexHolder const lock(mShowing);
    mShowsNeed = false;  // it gets its header anew
  }
  opening.folder = mLog.GetLogFolder();
  opening.folderNumber = mLog.GetFolderNumber();
  mOpening = IsLogging() && Random::BytesOfSystem(&opening.number, sizeof opening.number) &&
                     opening.number != 0 && journal.NameOpening(opening)
                 ? opening.number
                 : 0;
}

void TLHBFile::NoteChange(std::uint32_t page) {
  MutexHolder const lock(mMutex);
  if (!mChanged.empty() && mChanged.back() == page) return;
  mChanged.push_back(page);
  if (mChanged.size() < mMostNoted) return;
  SortOut(mChanged);
  mMostNoted = std::max<std::size_t>(1024, 2 * mChanged.size());
}

bool TLHBFile::LacksChanges() {
  MutexHolder const lock(mMutex);
  return !mChanged.empty() || !mFlushing.empty();
}

std::uint64_t TLHBFile::BeginFlush() {
  MutexHolder const lock(mMutex);
  mFlushing.insert(mFlushing.end(), mChanged.begin(), mChanged.end());
  mChanged.clear();
  mFirstSinceFlush = 0;
  return NextFlush();
}

void TLHBFile::EndFlush(bool done) {
  {
    MutexHolder const lock(mMutex);
    if (done) {
      mEndedFlush = mFlushNumber;
      mFirstNeeded = mFirstSinceFlush;
    } else {
      mChanged.insert(mChanged.end(), mFlushing.begin(), mFlushing.end());
    }
    mFlushing.clear();
  }
  ShowNeed();
}

Error TLHBFile::EndWriting(HBFile& file) {
  MutexHolder const lock(mShowing);
  mShowsNeed = GetFirstNeeded() != 0;
  return mShowsNeed ? Error(0) : HBTranLogManager::EndWriting(file);
}

std::uint64_t TLHBFile::GetFirstNeeded() {
  MutexHolder const lock(mMutex);
  return mFirstNeeded;
}

// What the log can't take a flush has to bring to the disk instead, and on a full one it brings only what makes the file no longer.
bool TLHBFile::HasRoom(std::uint64_t changed, std::uint64_t made) {
  constexpr std::uint64_t kMore =
      1 << 20;  // for pages that are split, and those who commit at the same moment
  constexpr std::uint64_t kAmple = 64 << 20;
  std::uint64_t pages = (changed + made) / HPage::kBlockSize + 1;
  {
    MutexHolder const lock(mMutex);
    SortOut(mChanged);
    pages += mChanged.size() + mFlushing.size();
  }
  return mLog.HasRoom(pages, kMore) || mFile.GetFreeSpaceOnVol() >= pages * HPage::kBlockSize + kAmple ||
         Flush() != kErrorDiskFull;
}

Error TLHBFile::Harden() { return mLog.Harden(*this); }

bool TLHBFile::Collect(std::size_t mostPages) {
  mGroup.clear();
  // While the file is copied its changes wait for the first group after that, and its journal has them. It may just have gone on, and is
  // flushed then.
  if (Error const error = GrabToCollect(); error != 0)
    return error == kErrorRetry &&
           ((!mFile.IsAtRest() && mFile.IsFilePaused()) || mFile.Flush() == kErrorRetry);
  {
    MutexHolder const lock(mMutex);
    mHasNews = !mChanged.empty();
    if (mHasNews) ++mGroupCount;
    mCollectedAfter = mFlushNumber;
    mFlushesBefore = static_cast<std::uint32_t>(mEndedFlush >> 32);
    mCollected = std::move(mFlushing);
    mCollected.insert(mCollected.end(), mChanged.begin(), mChanged.end());
    mFlushing.clear();
    mChanged.clear();
  }
  SortOut(mCollected);
  // The log has each file for itself. What several have in common a flush brings to the disk at once.
  bool const isDone =
      !HJointFiles::Has(mFile) && (mCollected.empty() || (mCollected.size() <= mostPages && CopyPages()));
  mFile.WriterRelease();
  if (!isDone) PutBack();
  return isDone;
}

// The next opening must know of the log before that has anything. Meanwhile others may bring the file to rest, and then
// it would not look there.
Error TLHBFile::GrabToCollect() {
  for (;;) {
    if (!mFile.IsOpen()) return kErrorFileNotOpen;
    if (Error const error = mFile.DoFirstWrite(true); error != 0) return error;
    if (mOpening == 0) return kErrorMissing;
    mFile.WriterGrab();
    if (mFile.DidFirstWrite() && mFile.IsOpen()) return 0;
    mFile.WriterRelease();
  }
}

// A flush may have begun, or even ended, since the group was made.
void TLHBFile::NoteLogged(std::uint64_t round) {
  MutexHolder const lock(mMutex);
  bool const isNeeded = mHasNews ? mEndedFlush <= mCollectedAfter : mEndedFlush < mCollectedAfter;
  if (mFirstNeeded == 0 && isNeeded) mFirstNeeded = round;
  if (mFirstSinceFlush == 0 && mHasNews && mFlushNumber == mCollectedAfter) mFirstSinceFlush = round;
}

// The file tells that it lacks something, should its journal not be there. What can't be written is told by the file's next
// flush, and until then the journal leads to the log as ever.
void TLHBFile::ShowNeed() {
  MutexHolder const lock(mShowing);
  bool const isNeeded = GetFirstNeeded() != 0;
  if (isNeeded != std::exchange(mShowsNeed, isNeeded))
    static_cast<void>(FlushJournalFile::SetNeedsJournal(mFile, isNeeded));
}

// From now on the next opening misses the group if it is not there.
void TLHBFile::ShowLogged(bool isHardened) {
  ShowNeed();
  if (!isHardened || !mHasNews) return;
  mJournal->NoteLogged(mGroupCount);
  mFile.TLSetLoggedSCN(mGroup[1].maxSCN);
}

void TLHBFile::PutBack() {
  MutexHolder const lock(mMutex);
  if (mHasNews) --mGroupCount;
  mChanged.insert(mChanged.end(), mCollected.begin(), mCollected.end());
  mCollected.clear();
}

void TLHBFile::ForgetPages() {
  MutexHolder const lock(mMutex);
  std::vector<HBTranLogRecord>().swap(mGroup);
  for (auto* const pages : {&mChanged, &mFlushing, &mCollected}) std::vector<std::uint32_t>().swap(*pages);
}

bool TLHBFile::CopyPages() {
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HBTranLogRecord begin;
  begin.type = HBTranLogRecord::kHBBegin;
  // Nothing is answered for at a new place before the journal is there, too. If the file moves on, the next opening finds
  // it by this path.
  UniversalPath const path = mJournal->FollowDatabase();
  if (!path.IsValid()) return false;  // nobody would look into the log
  begin.fileName = path.GetName().ToUTF8();
  begin.filePath = path.GetPath().ToUTF8();
  mGroup.push_back(std::move(begin));
  HBTranLogRecord state;
  state.type = HBTranLogRecord::kHBConsistnpt;
  state.maxSCN = mFile.GetSCN();
  mGroup.push_back(std::move(state));
  HFrame* const root = cache.PinPage(0, &mFile, 1);
  if (!root) return false;
  std::uint32_t const length = root->GetPage().GetNextPage() + 1;
  cache.UnpinPage(0, root);
  std::string identity;
  TLPut(identity, mOpening.load());
  TLPut(identity, mFlushNumber);
  TLPut(identity, mIdentifier);
  TLPut(identity, length);
  if (mHasNews) {
    TLPut(identity, mGroupCount);
    TLPut(identity, mIdentifierOnDisk);
  }
  mGroup.push_back(MakeImage(0, mFile.GetSCN(), std::move(identity)));
  mGroup.back().subTran = mFlushesBefore;

  for (std::uint32_t const page : mCollected) {
    bool const isCut = page >= length;  // the file has become shorter
    HFrame* const frame =
        cache.PinPage(0, &mFile, page, isCut ? kPinFindOnly | kPinNoFreeCheck : kPinNoFreeCheck);
    if (!frame && !isCut) return false;
    if (!isCut) {
      mGroup.push_back(MakeImage(page, frame->GetSCN(), CopyPage(mFile, *frame)));
      mGroup.back().changes[0].isEncrypted = mFile.IsEncrypted();
    }
    if (frame) frame->TLClearDirty();
    cache.UnpinPage(0, frame);
  }
  std::uint64_t sum = 0;
  for (std::size_t i = 2; i < mGroup.size(); ++i) sum = mGroup[i].SumUp(sum);
  HBTranLogRecord check;
  check.type = HBTranLogRecord::kHBChange;
  check.page = static_cast<std::uint32_t>(sum);
  check.subTran = static_cast<std::uint32_t>(sum >> 32);
  mGroup.push_back(std::move(check));
  HBTranLogRecord commit;
  commit.type = HBTranLogRecord::kHBCommit;
  mGroup.push_back(std::move(commit));
  return mFile.IsOpen();  // a page that could not be encrypted is no image, and has closed the file
}

}  // namespace Velmar
