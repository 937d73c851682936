#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <cassert>
#include <chrono>
#include <cstring>
#include <exception>
#include <new>
#include <optional>
#include <set>
#include <utility>

#include "HBFile.h"
#include "support/Debug.h"
#include "support/LockOrder.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/FourKBuffer.h"
#include "vaultine/storage/HBBesideFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBTree.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFileLock.h"
#include "vaultine/storage/HFlushJournal.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

// Pages on their way between frames and files. A page is always converted into a buffer of its own before it
// is written, in whole blocks with zeros after its last node, so that the frame can go on being used.

// --- Reading -----------------------------------------------------------------------------------------------

Error HCacheMgr::ReadPage(HFrame& frame, HBFile* file, std::uint32_t page, int mode,
                          HPageProof const* proof) {
  if (!file) return -1;
  MemoryReserve const reserve;  // for the cipher: others wait for the page
  bool const tolerant = (mode & kPinTolerant) || file->IsInRecoverCode();
  auto const fail = [&](Error const& error, char const* what) {
    if (!tolerant) {
      DebugPrint(2) << "***ReadPage " << what << ", pageNum: " << page << ", error " << error.GetCode()
                    << " in " << file->GetPath().GetUserEntryFormat();
      file->ForceClose(error);
    }
    return error;
  };
  if (page == 0) return fail(-1, "invalid pageNum");

  HPage& image = frame.PageToChange();
  image.SetNodeAreaSize(static_cast<std::uint16_t>(file->GetPageDataSize()));
  std::uint32_t count = 0;
  auto const read = [&] {
    Error error;
    if (!file->mFlushJournal->Read(page, image.GetImage(), error) && error == 0) {
      error = file->Read(image.GetImage(), HPage::kBlockSize, file->GetPageOffset(page), count);
      if (error == 0 && count != HPage::kBlockSize) error = kErrorEndOfFile;
    }
    return error;
  };
  Error error = read();
  if (error == kErrorReadWrite) error = read();  // a fault that passes costs nobody his last commits
  if (error == 0) error = file->DecryptBlock(image.GetImage(), page);
  if (error != 0) {
    if (error == kErrorEndOfFile && (mode & kPinAllowEOF)) return error;
    return fail(error, "read error");
  }

  image.HeaderFromDisk();
  if (image.GetModificationCount() == 0) image.SetModificationCount(1);
  if (image.IsFree() && !tolerant && !(mode & kPinNoFreeCheck)) return fail(824, "unexpected free page");
  if (!(mode & kPinRawRead) && !image.FromDiskFmt(mode & kPinTolerant) && !HBTree::Get().MendPage(image))
    return fail(824, "invalid slot table");
  // A page that was put aside may be amid a change of its index. Whoever verifies a file reads what there is.
  if (proof && !tolerant && count != 0 && !proof->Fits(image)) return fail(824, "another page in its place");
  return 0;
}

// --- Writing -----------------------------------------------------------------------------------------------

// Somebody has begun to copy a backup into the open file, whose pages don't fit those of this. The next
// opening has that as it is.
static bool IsReplaced(HBFile const& file) {
  unsigned char header[HBFileHeader::kCleanCloseAt + 1];
  std::uint32_t count = 0;
  Error const error = file.Read(header, sizeof header, 0, count);
  if (error != 0) return error == kErrorEndOfFile;  // a disk that fails has replaced nothing
  return header[HBFileHeader::kFormatAt] == 0 || header[HBFileHeader::kCleanCloseAt] != 0;
}

Error HCacheMgr::WriteBlocks(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                             std::uint32_t count) {
  Error error = file.DoFirstWrite();
  if (error == 0 && IsReplaced(file)) error = kErrorDoesNotExist;
  if (error == 0) error = file.WritePages(blocks, firstPage, count);
  if (error != 0) {
    DebugPrint(2) << "***FlushFrameToFile error: " << error.GetCode() << ", pageNum: " << firstPage
                  << ", count: " << count;
  }
  return error;
}

// Without any room the page waits for a flush that finds some.
Error HCacheMgr::WritePage(HFrame* frame) {
  HBFile& file = *frame->GetFile();
  unsigned char* const block = FourKBuffer::GetFromThread().Buffer();
  file.PageToBlock(frame->GetPage(), frame->GetPageNumber(), block);
  Error error = file.DoFirstWrite();
  if (error == 0) error = file.WritePages(block, frame->GetPageNumber(), 1);
  if (error == kErrorDiskFull) return 0;
  if (error != 0) file.ForceClose(error);
  return error;
}

// Brings a changed page out of the cache before the next flush. Temporary files need none, and nobody reads a free page
// of theirs again.
void HCacheMgr::PutAside(HFrame& frame, HBFile& file) {
  MemoryReserve const reserve;
  std::uint32_t const page = frame.GetPageNumber();
  bool const isTemporary = file.GetKind() == File::kKindTemporary;
  if (isTemporary && frame.GetPage().IsFree()) return file.mFlushJournal->Forget(page);
  unsigned char* const block = FourKBuffer::GetFromThread().Buffer();
  file.PageToBlock(frame.GetPage(), page, block);
  if (!isTemporary) return file.mFlushJournal->PutAside(page, block);
  auto const write = [&](unsigned char const* bytes, std::uint32_t firstPage, std::uint32_t count) {
    if (file.IsOfParent()) return Error(kErrorDiskFull);  // there is no room in his
    Error error = file.TakeOver();
    if (error == 0) error = file.DoFirstWrite();
    return error != 0 ? error : file.WritePages(bytes, firstPage, count);
  };
  // Without room on its disk the file goes on in memory, but must leave most of that to others.
  std::uint32_t const most = mFrames.GetCapacity() / 4;
  if (Error const error = file.mFlushJournal->WriteOrKeep(page, block, most, write); error != 0)
    file.ForceClose(error);
}

// --- Flushing ----------------------------------------------------------------------------------------------

static constinit std::atomic<int> sWaitingForks{0};
static constinit std::atomic<int> sFlushesAtDisk{0};  // they have all locks that they need

void HCacheMgr::StoreForFlush(HBFile& file, unsigned char const* blocks, std::uint32_t firstPage,
                              std::uint32_t count) {
  file.mFlushJournal->Add(firstPage, blocks, count);
  mFlushCount.fetch_add(count, std::memory_order_relaxed);
  file.mPagesToFlush.fetch_sub(count, std::memory_order_release);
}

void HPage::CopyForFlush() const noexcept { HBEngine::sEngine->GetCacheMgr()->CopyForFlush(*this); }

void HCacheMgr::CopyForFlush(HPage const& page) noexcept {
  MemoryReserve const reserve;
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

// One flush of a file, which writes it as it is at one moment. Under the storage lock the changed pages are only
// marked; they are stored after its release, in page order, and who changes a marked page before its turn copies
// it first. The journal makes one step of it: what a killed process leaves is the file as it was after one flush
// or another. That is a sound tree, but not always a whole commit: the cleaner, and changes that fill the cache,
// flush in the midst of a large one too.
//
// As long as this lives, no other flush of the file begins.
class HCacheMgr::Flush {
public:
  // Whoever forks waits for this, too: the new process would wait for ever for a flush that it has half done.
  // But one that begins as somebody forks waits no longer than its patience, since he may wait for a lock of
  // its thread's.
  class NoFork {
  public:
    explicit NoFork(int patience = 0) noexcept {  // in milliseconds
      while (patience-- > 0 && (sWaitingForks != 0 || !Try())) ::usleep(1000);
      if (!mIsHeld) Try();
    }
    ~NoFork() {
      if (mIsHeld) sFlushLock.ReaderRelease();
    }

  private:
    bool Try() noexcept { return mIsHeld = sFlushLock.ReaderTryGrab(); }
    bool mIsHeld = false;
  };

  // Waits for the storage lock, unless the caller has it, and for the flush under way.
  Flush(HCacheMgr& cache, HBFile& file, bool isLocked);
  // Of a file whose storage lock and turn the caller has taken.
  Flush(HCacheMgr& cache, HBFile& file) noexcept : mCache(cache), mFile(file), mHoldsFile(true) {}
  ~Flush() {
    mFile.mFlushing.Release();
    ReleaseFile();
    if (mIsKept) mFile.LetGo();
  }
  Flush(Flush const&) = delete;
  Flush& operator=(Flush const&) = delete;

  // Files that have had joint changes with this one come along. Whoever has it locked tries for a moment to
  // have them, too: false when somebody keeps one of them busy.
  bool TakeOthers();

  // Its storage lock is the caller's then, and stays with him.
  void LeaveFileToCaller() noexcept { mHoldsFile = false; }

  // With a length the file has so many pages afterwards. At rest it stays as it is, and its journal gets what
  // has changed.
  Error Write(std::uint32_t length = 0, bool isAtRest = false) {
    assert(mFile.mWholeChanges == 0 && "no flush parts a change that is to reach the disk as one");
    static_cast<void>(mFile.TakeOver());  // or it is closed
    static_cast<void>(TakeOthers());
    // The journal of a file that was closed by force may have the rest of a flush, which the next opening ends.
    if (!mFile.IsOpen()) {
      CloseWithLost();
      return mFile.mForcedBy.load();
    }
    try {
      return WriteAll(length, isAtRest);
    } catch (std::exception const&) {  // for want of memory
      // What was taken from the cache would never reach the disk.
      for (auto const& other : mOthers) {
        if (other->mJournal.HasFlush()) other->mFile.ForceClose(kErrorReadWrite);
      }
      mFile.ForceClose(kErrorReadWrite);
      return mFile.WhyClosed();
    }
  }
  // What a paused file lacks then waits for its end (16).
  Error WriteInPassing() {
    if (!mFile.IsFilePaused()) return Write();
    Error const error = mFile.IsAtRest() ? Write(0, true) : Error(0);
    return error == 0 && mFile.HasChangedPages() ? Error(kErrorRetry) : error;
  }
  void Discard();  // the changes instead
  void Leave() { mJournal.LeaveFlush(mFile, GetLengthOfTree()); }
  void CutLater() { mJournal.SetHasTail(true); }  // by the next one

  // That a flush has yet to bring to the journal.
  static std::uint32_t CountWaiting(HBFile& file) {
    MutexHolder const lock(file.mChangedFramesMutex);
    return file.mPagesToFlush + static_cast<std::uint32_t>(file.mChangedFrames.size());
  }

private:
  void ReleaseFile() {
    if (std::exchange(mHoldsFile, false)) mFile.WriterRelease();
  }
  // Null when the page has left the cache. Waits while another thread has it on its way out.
  HFrame* Pin(HBFile::ChangedPage const& changed) {
    return mCache.PinPage(0, &mFile, changed.page, kPinFindOnly | kPinNoFreeCheck, changed.frame);
  }
  // Since its last flush. No log has what several files have in common. What a backup has taken the place of
  // is gone in any case.
  bool HasLostChanges() const {
    std::int32_t const reason = mFile.mForcedBy;
    return !mFile.IsOpen() && reason != 0 && reason != kErrorDoesNotExist &&
           !mJournal.HasSaved(mFile.GetSCN());
  }
  bool MayTakeOthers() const;
  bool GrabWithOthers();
  void AddOther(HBFile& other) {
    mOthers.push_back(std::make_unique<Flush>(mCache, other));
    mOthers.back()->mIsKept = true;
  }
  void CloseWithLost();
  Error WriteAll(std::uint32_t length, bool isAtRest);
  Error Begin(std::uint32_t length, bool isAtRest);
  static bool CommitAll(std::vector<Flush*> flushes, bool stays = false);
  static void StayInJournals(std::vector<Flush*> const& flushes);
  std::uint32_t GetLengthOfTree();
  void RenewEndAtRest();
  Error Mark();
  void MarkPages();
  void StoreMarked();
  bool TakeRoom();
  bool Commit();
  Error WriteToPlaces(std::uint32_t length);
  Error End(std::uint32_t length);
  Error PutBack();

  NoFork const mNoFork;
  MemoryReserve const mReserve;
  HCacheMgr& mCache;
  HBFile& mFile;
  HFlushJournal& mJournal = *mFile.mFlushJournal;
  HBTranLogManager* mLog = nullptr;  // of the file when the flush began
  std::vector<HBFile::ChangedPage> mPages;
  std::uint32_t mLength = 0;
  bool mHoldsFile;
  bool mIsAtRest = false;
  bool mIsKept = false;
  std::vector<std::unique_ptr<Flush>> mOthers;
};

HCacheMgr::Flush::Flush(HCacheMgr& cache, HBFile& file, bool isLocked)
    : mCache(cache), mFile(file), mHoldsFile(!isLocked) {
  bool const isFirst = !LockOrder::HasFile();
  while (!isFirst || !GrabWithOthers()) {
    file.WriterGrab(isLocked);
    bool const isAlone = !isFirst || !MayTakeOthers();  // this may have waited for their first joint change
    if (isAlone && file.mFlushing.TryGrab()) return;
    file.WriterRelease(isLocked);
    if (isAlone) MutexHolder const untilItEnds(file.mFlushing);
  }
}

// Whoever has another file locked, too, may be in the midst of a change there, and goes without.
bool HCacheMgr::Flush::MayTakeOthers() const {
  std::uint32_t const own = mFile.GetHBAMLock().IsMine() ? mFile.mFileLock->GetDepth() : 0;
  return HJointFiles::Has(mFile) && !mFile.FlushesAlone() && !mJournal.IsLast() &&
         !LockOrder::HasMoreThan(own);
}

// Waits for one at a time, while it has no other. False when there are none.
bool HCacheMgr::Flush::GrabWithOthers() {
  if (!MayTakeOthers()) return false;
  for (;;) {
    std::vector<HBFile*> files{&mFile};
    HJointFiles::ForEachOther(mFile, [&](HBFile& other) {
      if (other.FlushesAlone()) return;
      other.Keep();
      files.push_back(&other);
    });
    HJointFiles::Grab(files);
    auto const busy =
        std::find_if_not(files.begin(), files.end(), [](HBFile* file) { return file->mFlushing.TryGrab(); });
    // One that was closed meanwhile has left its part to the next opening, perhaps, and belongs to them no longer.
    std::vector<HBFile*> now{&mFile};
    HJointFiles::ForEachOther(mFile, [&](HBFile& other) {
      if (!other.FlushesAlone()) now.push_back(&other);
    });
    if (busy == files.end() && std::is_permutation(files.begin(), files.end(), now.begin(), now.end())) {
      std::for_each(files.begin() + 1, files.end(), [this](HBFile* other) { AddOther(*other); });
      return true;
    }
    std::for_each(files.begin(), busy, [](HBFile* file) { file->mFlushing.Release(); });
    for (HBFile* const file : files) file->WriterRelease();
    if (busy != files.end()) MutexHolder const untilItEnds((*busy)->mFlushing);
    std::for_each(files.begin() + 1, files.end(), [](HBFile* other) { other->LetGo(); });
  }
}

bool HCacheMgr::Flush::TakeOthers() {
  constexpr std::chrono::milliseconds kLongest(20);
  if (!mOthers.empty() || !MayTakeOthers()) return true;
  auto const end = std::chrono::steady_clock::now() + kLongest;
  for (;;) {
    HBFile* next = nullptr;
    HJointFiles::ForEachOther(mFile, [&](HBFile& other) {
      bool const isTaken = std::any_of(mOthers.begin(), mOthers.end(),
                                       [&](auto const& taken) { return &taken->mFile == &other; });
      if (next || isTaken || other.FlushesAlone()) return;
      other.Keep();
      next = &other;
    });
    if (!next) return true;
    auto const tryToTake = [next] {
      // With the engine's one lock in hand nobody else has the file.
      if (!HBEngine::sEngine->LocksFilesApart()) {
        next->WriterGrab();
      } else if (!next->TryWriterGrab()) {
        return false;
      }
      if (next->mFlushing.TryGrab()) return true;
      next->WriterRelease();
      return false;
    };
    while (!tryToTake()) {
      if (std::chrono::steady_clock::now() < end) continue;
      next->LetGo();
      mOthers.clear();
      return false;
    }
    AddOther(*next);
    bool isOther = false;  // still
    HJointFiles::ForEachOther(mFile, [&](HBFile& other) { isOther = isOther || &other == next; });
    if (!isOther) mOthers.pop_back();
  }
}

Error HCacheMgr::Flush::Begin(std::uint32_t length, bool isAtRest) {
  mIsAtRest = isAtRest;
  if (length == 0 && mJournal.HasTail()) length = GetLengthOfTree();
  if (length != 0) mJournal.SetHasTail(true);
  mLength = length;
  return Mark();
}

// What one of them has lost, when its disk fails or somebody has met a damaged page there, the others may not
// keep. But a disk that fails, such as a network drive that is gone, takes nothing from those on others.
void HCacheMgr::Flush::CloseWithLost() {
  std::set<std::uint64_t> disks;
  if (HasLostChanges()) disks.insert(mFile.GetDisk());
  for (auto const& other : mOthers) {
    if (other->HasLostChanges()) disks.insert(other->mFile.GetDisk());
  }
  if (disks.empty()) return;
  if (disks.contains(mFile.GetDisk())) mFile.ForceClose(kErrorReadWrite);
  for (auto const& other : mOthers) {
    if (disks.contains(other->mFile.GetDisk())) other->mFile.ForceClose(kErrorReadWrite);
  }
}

Error HCacheMgr::Flush::WriteAll(std::uint32_t length, bool isAtRest) {
  struct AtDisk {
    AtDisk() noexcept { ++sFlushesAtDisk; }
    ~AtDisk() { --sFlushesAtDisk; }
  } const atDisk;
  Error error = Begin(length, isAtRest);
  bool isFull = false;
  std::vector<HBFile*> files{&mFile};
  std::vector<Flush*> flushes;
  if (mJournal.HasFlush()) flushes.push_back(this);
  for (auto const& other : mOthers) {
    files.push_back(&other->mFile);
    if (error != 0 || !other->mFile.IsOpen()) continue;
    Error const begun = other->Begin(0, other->mFile.IsAtRest());
    if (begun == 0 && other->mJournal.HasFlush()) flushes.push_back(other.get());
    isFull = isFull || begun == kErrorDiskFull;
  }
  CloseWithLost();
  if (!mFile.IsOpen()) error.Set(mFile.WhyClosed());
  // One that is closed has its lock until the end, and belongs to the others until it has saved its part.
  bool const isLast = error == 0 && mJournal.IsLast();
  if (error == 0 && !isLast) HJointFiles::BeginFlush(files);
  ReleaseFile();
  for (auto const& other : mOthers) other->ReleaseFile();
  for (Flush* const flush : flushes) {
    flush->StoreMarked();
    HBBesideFile::Sync(flush->mFile);
  }
  // What is committed can't be put back when its place turns out to be full.
  bool const hasRoom =
      !isFull && std::all_of(flushes.begin(), flushes.end(), [](Flush* flush) { return flush->TakeRoom(); });
  bool const isPutBack = !hasRoom || !CommitAll(flushes);
  if (!isFull && !hasRoom) StayInJournals(flushes);
  if (isPutBack) CloseWithLost();
  for (Flush* const flush : flushes) {
    // Also when these are closed by now.
    flush->mJournal.SetWaitsWithOthers(isPutBack && (files.size() > 1 || flush->mJournal.WaitsWithOthers()));
    bool const ends = !isPutBack || !flush->mFile.IsOpen();
    Error const ended = ends ? flush->End(flush->mLength) : flush->PutBack();
    if (flush == this) error = ended;
  }
  if (isPutBack && files.size() > 1) HJointFiles::Add(files);
  if (isLast && !isPutBack) HJointFiles::BeginFlush(files);
  HJointFiles::EndFlush(files);
  return error;
}

// After a kill the next openings end all of them, or none. The first one commits for the others, which are
// ready by then; and before any page takes the place of another each of these says for itself that it is
// committed. False when the disk has no room for one: then all of them are to wait. The same when they are to
// stay in their journals and one would have to go elsewhere: nobody could take back at once what all of them
// have committed.
bool HCacheMgr::Flush::CommitAll(std::vector<Flush*> flushes, bool stays) {
  auto const countElsewhere = [&] {
    return std::count_if(flushes.begin(), flushes.end(),
                         [](Flush const* flush) { return flush->mJournal.IsElsewhere(); });
  };
  for (bool isCommitted = false; !isCommitted;) {
    if (flushes.size() > 1) {
      // Those that have no room anywhere tell it before the first one commits.
      std::stable_partition(flushes.begin(), flushes.end(),
                            [](Flush* flush) { return flush->mJournal.FindPlace(); });
      std::vector<HFlushJournal*> journals;
      for (Flush* const flush : flushes) journals.push_back(&flush->mJournal);
      HFlushJournal::Join(journals);
    }
    auto const elsewhere = countElsewhere();
    if (stays && elsewhere != 0) return false;
    isCommitted = std::all_of(flushes.rbegin(), flushes.rend(), [](Flush* flush) { return flush->Commit(); });
    // Nobody finds one that has just had to go elsewhere by what the others say.
    if (!isCommitted && (stays || countElsewhere() == elsewhere)) {
      for (Flush* const flush : flushes) {
        if (!flush->mJournal.TakeBackCommit()) flush->mFile.ForceClose(kErrorReadWrite);
      }
      return false;
    }
  }
  bool const areReady = std::all_of(flushes.begin(), flushes.end(),
                                    [](Flush* flush) { return flush->mJournal.CommitWithFirst(); });
  // The next opening of one that can't say so finds it by the journal of the first one, which has to stay.
  for (Flush* const flush : flushes) {
    if (!areReady) flush->mFile.ForceClose(kErrorReadWrite);
  }
  return true;
}

// The files have no room for it, but their journals do. What somebody was answered for stays there however
// long that takes.
void HCacheMgr::Flush::StayInJournals(std::vector<Flush*> const& flushes) {
  auto const staysWhole = [](Flush const* flush) { return flush->mJournal.StaysWhole(); };
  if (std::all_of(flushes.begin(), flushes.end(), staysWhole) || !CommitAll(flushes, true)) return;
  if (std::any_of(flushes.begin(), flushes.end(), [](Flush* flush) { return flush->mJournal.IsElsewhere(); }))
    return;
  for (Flush* const flush : flushes) flush->mJournal.StayCommitted();
}

// In pages, with that of the header.
std::uint32_t HCacheMgr::Flush::GetLengthOfTree() {
  HFrame* const root = mCache.PinPage(0, &mFile, 1);
  std::uint32_t const length = root ? root->GetPage().GetNextPage() + 1 : 0;
  mCache.UnpinPage(0, root);
  return length;
}

// A damaged one stays as it is. One that the tree has given up is cut off, and must not come back into the
// cache: positions would take it for what they have left there.
void HCacheMgr::Flush::RenewEndAtRest() {
  std::uint32_t const page = mJournal.GetEndAtRest();
  if (page == 0 || page >= GetLengthOfTree()) return;
  HFrame* const end = mCache.PinPage(0, &mFile, page, kPinNoFreeCheck | kPinTolerant);
  if (!end) return;
  bool const isWhole = end->GetPage().IsWhole();
  // Nothing in it is new: a forked process goes on with the file when it knows all up to this number.
  if (isWhole && !end->IsDirty()) end->SetDirty(false);
  mCache.UnpinPage(0, end);
  if (!isWhole) mCache.Invalidate(&mFile, page);
  for (HBFile::ChangedPage const& changed : mFile.TakeChangedPages()) mPages.push_back(changed);
}

// After an error nothing has begun. On a full disk the pages stay as changed as they were.
Error HCacheMgr::Flush::Mark() {
  mPages = mFile.TakeChangedPages();
  if (mPages.empty() && !(mIsAtRest ? mJournal.HasNewsAside() : mJournal.HasPagesAside())) {
    mFile.mPagesToFlush = 0;
    return 0;
  }
  std::uint32_t before = 0;
  Error error = mIsAtRest ? Error(0) : mFile.DoFirstWrite();
  // Nothing is written yet, so that a fault which passes costs nothing.
  if (error != 0 && error != kErrorDiskFull) error = mFile.DoFirstWrite();
  if (error == 0) error = mFile.GetPagedEOF(before, HPage::kBlockSize);
  if (error == 0 && !mIsAtRest && IsReplaced(mFile)) error = kErrorDoesNotExist;
  if (error == 0) error = mJournal.ComeBack();
  if (error == kErrorDiskFull) {
    for (HBFile::ChangedPage const& changed : mPages) mFile.NoteChangedFrame(changed.frame);
  } else if (error != 0) {
    mFile.ForceClose(error);
  }
  if (error != 0) {
    mFile.mPagesToFlush = 0;
    return error;
  }

  if (mIsAtRest) {
    mJournal.Begin(before, mFile.GetSCN(), mJournal.GetEndedFlush(), true);
    MarkPages();
    return 0;
  }
  mLog = mFile.TLManager();
  mJournal.SetLogLacksChanges(mLog && mLog->LacksChanges());
  RenewEndAtRest();
  mJournal.SetLogIsOver(mLog && !mLog->IsLogging());
  mJournal.Begin(before, mFile.GetSCN(), mLog ? mLog->BeginFlush() : 0);
  mFile.SetFlushSeq(mFile.GetFlushSeq() + 1, mFile.GetSCN());
  mFile.SetFlushSCN(mFile.GetSCN());
  MarkPages();
  return 0;
}

void HCacheMgr::Flush::MarkPages() {
  mFile.mPagesToFlush.store(static_cast<std::uint32_t>(mPages.size()));
  std::size_t count = 0;
  for (HBFile::ChangedPage const& changed : mPages) {
    HFrame* const frame = Pin(changed);
    if (!frame) continue;
    if (frame->IsDirty()) {
      frame->GetPage().AwaitFlush();
      frame->ClearDirty();
      mPages[count++] = {frame, changed.page};
    }
    frame->Unpin();
  }
  mFile.mPagesToFlush.fetch_sub(static_cast<std::uint32_t>(mPages.size() - count));
  mPages.resize(count);
  mJournal.TakePagesAside();
}

void HCacheMgr::Flush::StoreMarked() {
  std::sort(mPages.begin(), mPages.end(), [](auto const& a, auto const& b) { return a.page < b.page; });
  constexpr std::uint32_t kMost = 64;
  struct Run {
    alignas(4096) unsigned char blocks[kMost][HPage::kBlockSize];
    HFrame* frames[kMost];  // pinned until their pages can be read again from where they went
  };
  auto const run = std::make_unique_for_overwrite<Run>();
  std::uint32_t first = 0;
  std::uint32_t count = 0;
  auto const store = [&] {
    if (count) mCache.StoreForFlush(mFile, run->blocks[0], first, count);
    while (count) run->frames[--count]->Unpin();
  };
  for (HBFile::ChangedPage const& marked : mPages) {
    HFrame* const frame = Pin(marked);
    if (!frame) continue;
    if (frame->GetPage().BeginCopy()) {
      if (count == kMost || marked.page != first + count) store();
      if (count == 0) first = marked.page;
      mFile.PageToBlock(frame->GetPage(), marked.page, run->blocks[count]);
      frame->GetPage().EndCopy();
      run->frames[count++] = frame;
    } else {
      frame->Unpin();
    }
  }
  store();
  // Others may still be copying pages that they are about to change.
  while (mFile.mPagesToFlush.load(std::memory_order_acquire) != 0) ::usleep(10);
}

// False on a full disk: what is committed can't be put back when its place turns out to be full. A file that was closed meanwhile has
// nothing to commit, and ends with the reason.
bool HCacheMgr::Flush::TakeRoom() {
  if (!mFile.IsOpen() || mIsAtRest) return true;
  std::uint32_t const end = mLength ? mLength : mJournal.GetEnd();
  return end <= mJournal.GetLengthBefore() ||
         mJournal.GiveRoomTo(mFile, end, [this] { return CountWaiting(mFile); });
}

// As above.
bool HCacheMgr::Flush::Commit() {
  if (!mFile.IsOpen()) return true;
  std::uint32_t const before = mJournal.GetLengthBefore();
  std::uint32_t const grown = mPages.empty() ? before : std::max(before, mPages.back().page + 1);
  return mJournal.Commit(mLength ? mLength : grown, mLength != 0);
}

Error HBTranLogManager::EndWriting(HBFile& file) { return FlushJournalFile::SetNeedsJournal(file, false); }

// Who copies the file without its journal after a kill would have half of the flush, and not know it. The mark goes
// before the sync: a disk would keep it until the next one, and a copy of that disk would seem to lack something.
Error HCacheMgr::Flush::WriteToPlaces(std::uint32_t length) {
  bool const isMarked = mJournal.IsCommitted() && FlushJournalFile::MarkFlush(mFile);
  Error error =
      mJournal.WriteAll([&](unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count) {
        return WriteBlocks(mFile, blocks, firstPage, count);
      });
  if (error == 0 && IsReplaced(mFile)) error = kErrorDoesNotExist;
  if (error == 0 && length) error = mFile.SetPagedEOF(length, HPage::kBlockSize);
  if (error == 0) mJournal.SetEndAtRest(0);
  if (error == 0 && isMarked)
    error = mLog ? mLog->EndWriting(mFile) : FlushJournalFile::SetNeedsJournal(mFile, false);
  return error == 0 ? mFile.File::Flush(false) : error;
}

Error HCacheMgr::Flush::End(std::uint32_t length) {
  if (mIsAtRest && mFile.IsOpen()) {
    mJournal.StayCommitted();
    // Where no journal can be made nobody waits for one.
    bool const isSaved = mJournal.StaysWhole() || !mJournal.FindPlace();
    mJournal.PutBack();
    return isSaved ? Error(0) : Error(kErrorReadWrite);
  }
  Error error;
  if (mFile.IsOpen()) error = WriteToPlaces(length);
  // When a disk can't be written or synced, nobody knows what it has. A fault that passes costs nothing, since
  // the journal still has all pages.
  if (error != 0 && mFile.IsOpen()) {
    mFile.ForgetFlushFailure();
    error = WriteToPlaces(length);
  }
  if (error == 0 && mFile.IsOpen()) error = mJournal.End();
  // What is half written belongs to the next opening.
  if (error != 0) mFile.ForceClose(error);
  if (!mFile.IsOpen()) error = mFile.WhyClosed();
  if (error == 0) {
    mFile.SetFlushedSCN();
    mJournal.SetHasTail(false);
    // Also when this process is killed, or its disk lost, a redo log ends with a whole flush.
    if (length != 0 || mFile.GetPagedEOF(length, HPage::kBlockSize) == 0) mFile.LogPagedEOF(length);
  }
  if (mLog) mLog->EndFlush(error == 0);
  return error;
}

// To be tried again by the next flush.
Error HCacheMgr::Flush::PutBack() {
  mJournal.PutBack();
  if (mLog) mLog->EndFlush(false);
  return kErrorDiskFull;
}

void HCacheMgr::Flush::Discard() {
  for (HBFile::ChangedPage const& changed : mFile.TakeChangedPages()) {
    HFrame* const frame = Pin(changed);
    if (!frame) continue;
    frame->ClearDirty();
    frame->Unpin();
  }
  mFile.mPagesToFlush = 0;
  mJournal.ForgetAll();
}

// A process that may not write to the end of a file could begin its flush, but not end it.
static bool MayWriteAllOf(HBFile const& file) {
  rlimit most{};
  std::int64_t size = 0;
  return ::getrlimit(RLIMIT_FSIZE, &most) != 0 || most.rlim_cur == RLIM_INFINITY || file.GetEOF(size) != 0 ||
         static_cast<rlim_t>(size) <= most.rlim_cur;
}

bool HCacheMgr::TakeRoomToFlush(HBFile& file, std::uint64_t changed, std::uint64_t made,
                                std::shared_ptr<void>* kept) {
  if (file.GetKind() == File::kKindTemporary) return true;  // it has no flushes
  // Asked by who changes it first: the others are stored with him.
  if (!file.HasChangedPages() && !MayWriteAllOf(file)) return false;
  // Nobody is answered for days with success for what a kill would take.
  if (file.mFlushJournal->WaitsWithOthers() && (LockOrder::HasFile() || file.Flush() == kErrorDiskFull))
    return false;
  // Some disks have no room for what takes the place of something else either, and then no flush could begin.
  if (file.IsOpen() && file.IsOwn() && file.DoFirstWrite(true) == kErrorDiskFull) return false;
  HBTranLogManager* const log = file.TLManager();
  // The log goes by what the disk has, and so is asked before the journal takes that.
  if (log && !log->HasRoom(changed, made)) return false;
  auto const take = [&] {
    return file.mFlushJournal->TakeRoomToFlush([&file] { return Flush::CountWaiting(file); }, changed, made,
                                               kept);
  };
  // On a full disk there is what a flush leaves.
  return take() || (!LockOrder::HasFile() && WriteInPassing(file) == 0 && take());
}

void HCacheMgr::FlushBetween(HBFile& file, std::function<void()> const& atMoment,
                             std::function<void(Error const&)> const& whenWritten) {
  Flush flush(*this, file, false);
  atMoment();
  whenWritten(file.IsFilePaused() ? Error(0) : flush.Write());
}

// Each flush has waited for the disk, but copies are written past their pages, too, as are backups that a redo log brings
// forward.
static Error SyncCopy(HBFile& file) {
  bool const isCopy = file.HasOpeningFlag(HBFile::kOpenNoTranLog) || !file.OpenedClean();
  return isCopy && file.IsOpen() ? file.File::Flush(false) : Error(0);
}

Error HCacheMgr::WriteInPassing(HBFile& file, bool syncs) {
  // Where threads flush all the time, there is always one that has begun.
  constexpr int kLongest = 100;
  Flush::NoFork const noFork(LockOrder::HasFile() ? 0 : kLongest);
  Error error = Flush(*this, file, false).WriteInPassing();
  if (syncs) error.Set(SyncCopy(file));
  return error;
}

Error HCacheMgr::Harden(HBFile& file) {
  std::uint64_t const change = file.GetSCN();
  Error const error = file.Flush();
  return error == kErrorRetry || file.mFlushJournal->HasSaved(change) ? Error(0) : error;
}

Error HCacheMgr::WriteChangedPages(HBFile& file, bool locked, std::uint32_t length) {
  if (file.GetKind() == File::kKindTemporary)
    return length != 0 && file.IsOpen() ? file.SetPagedEOF(length, HPage::kBlockSize) : file.WhyClosed();
  Flush flush(*this, file, locked);
  if (!flush.TakeOthers() && length != 0) {
    flush.CutLater();
    return 0;
  }
  return flush.Write(length);
}

void HCacheMgr::GrabWithoutJointChanges(HBFile& file) {
  Flush flush(*this, file, false);
  flush.LeaveFileToCaller();
  if (!HJointFiles::Has(file) || file.IsFilePaused()) return;
  static_cast<void>(flush.Write());
}

namespace {

// On a full disk the next opening gets what no other flush will try again. Whoever closes the file behind
// that would take it for whole. Nobody commits to it and others between their last flushes. A disk that dies
// between these would part what the files have in common, so that it is tried once more as one step before.
void LeaveChangesOf(HBFile& file) {
  if (HJointFiles::Has(file) && file.Flush() != kErrorDiskFull) return;
  std::vector<HBFile*> files{&file};
  HJointFiles::ForEachOther(file, [&](HBFile& other) {
    other.Keep();
    files.push_back(&other);
  });
  HJointFiles::Grab(files);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  for (HBFile* const each : files) {
    if (cache.FlushFile(each, kFlushLocked | kFlushLast) == kErrorDiskFull) each->ForceClose(kErrorDiskFull);
  }
  for (HBFile* const each : files) each->WriterRelease();
  std::for_each(files.begin() + 1, files.end(), [](HBFile* other) { other->LetGo(); });
}

}  // namespace

// False, and nothing is done, for a file that a large operation keeps busy.
bool HCacheMgr::TryWriteChangedPages(HBFile& file, int mode) {
  // The last time this waits also for those that a flush under way has taken, but for nobody who only keeps
  // the file busy.
  bool const isFlushing = (mode & kFlushLast) && !file.mFlushing.TryGrab();
  bool const isChanged = isFlushing || file.HasChangedPages();
  if ((mode & kFlushLast) && !isFlushing) file.mFlushing.Release();
  if (!isChanged) return true;
  if (!mMultithreadedAccess) {
    static_cast<void>(WriteInPassing(file));  // a file that can't be written is closed by force
    return true;
  }
  for (int attempts = 200; !file.TryWriterGrab(); ::usleep(100)) {
    if (--attempts == 0) return false;
  }
  if (!file.mFlushing.TryGrab()) {
    file.WriterRelease();
    return false;
  }
  Error error;
  {
    Flush flush(*this, file);
    if (!flush.TakeOthers() && HJointFiles::MayWait(file)) return false;
    error = flush.WriteInPassing();
  }
  if (error == kErrorDiskFull && (mode & kFlushLast)) LeaveChangesOf(file);
  return true;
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
  if (frame) Drop(*frame);
}

void HCacheMgr::Drop(HFrame& frame) {
  frame.GetPage().BeforeChange();
  frame.ClearDirty();
  Unhash(frame);
  frame.Unpin();
  NoteSpareFrame(frame);
}

Error HCacheMgr::FlushFile(HBFile* file, int mode, std::uint32_t length) {
  Flush::NoFork const noFork;
  bool const locked = (mode & kFlushLocked) != 0;
  Error result;
  if (mode & kFlushDiscard) {
    Flush(*this, *file, locked).Discard();
  } else {
    if (mode & kFlushLast) file->mFlushJournal->SetIsLast();
    bool const isPaused = (mode & kFlushLast) && file->IsFilePaused();
    result = isPaused ? WriteInPassing(*file) : WriteChangedPages(*file, locked, length);
    if (result == kErrorDiskFull && (mode & kFlushLast) && file->IsOpen() && file->DidFirstWrite())
      Flush(*this, *file, locked).Leave();
  }
  if (mode & kFlushInvalidate) {
    Flush const none(*this, *file, locked);  // may be under way
    DropPages(*file);
  }
  if (!(mode & kFlushDiscard)) result.Set(SyncCopy(*file));
  return result;
}

void HCacheMgr::FlushPages(std::uint32_t count, bool useFlushLock) {
  std::optional<SharingLockHolder> lock;
  if (useFlushLock) lock.emplace(sFlushLock, SharingLockHolder::kShared);
  std::vector<HBFile*> const changed = HBEngine::sEngine->HoldChangedFiles();
  for (HBFile* const file : changed) file->LetGo();
  FlushFiles(changed, count, true);
}

constinit SharingLock HCacheMgr::sFlushLock{SharingLock::kReadersFirst};  // a job may flush

SharingLock& HCacheMgr::GetFlushLock() noexcept {
  while (sWaitingForks != 0) ::usleep(1000);  // a busy host has a job at work at any moment
  return sFlushLock;
}

// A second for a job, but half a minute for a disk: the new process could never commit to a file whose flush it has half done. Beside long
// ones only the first one who forks waits for long.
bool HCacheMgr::GrabFlushLock() noexcept {
  constexpr int kLongest = 30'000;  // milliseconds
  static constinit std::atomic<int> patience{kLongest};
  ++sWaitingForks;
  bool isMine = sFlushLock.WriterTryGrab();
  for (int i = 0; !isMine && i < patience; i += sFlushesAtDisk != 0 ? 1 : 30) {
    ::usleep(1000);
    isMine = sFlushLock.WriterTryGrab();
  }
  --sWaitingForks;
  patience = isMine ? kLongest : kLongest / 20;
  return isMine;
}

void HCacheMgr::ReleaseFlushLock() noexcept { sFlushLock.WriterRelease(); }
void HCacheMgr::ForgetFlushLock() noexcept {
  new (&sFlushLock) SharingLock(SharingLock::kReadersFirst);
  sWaitingForks = sFlushesAtDisk = 0;
}

// Files that are busy for long come last, or are left to the next time.
void HCacheMgr::FlushFiles(std::vector<HBFile*> const& files, std::uint32_t count, bool waits, int mode) {
  std::uint64_t const enough = count ? GetFlushCount() + count : ~0ull;
  std::vector<HBFile*> busy;
  HBEngine::sEngine->UseEach(files, [&](HBFile& file) {
    if (GetFlushCount() >= enough || (file.IsFilePaused() && !file.IsAtRest())) return;
    if (!TryWriteChangedPages(file, mode) && waits) busy.push_back(&file);
  });
  HBEngine::sEngine->UseEach(busy, [&](HBFile& file) {
    if (GetFlushCount() >= enough) return;
    if (WriteInPassing(file) == kErrorDiskFull && (mode & kFlushLast)) LeaveChangesOf(file);
  });
}

bool HCacheMgr::FlushEntireCache() {
  FlushPages(0, true);
  HBEngine::sEngine->SyncFiles();
  return true;
}

void HCacheMgr::Invalidate(HBFile* file, std::uint32_t page) {
  HFrame* const frame = PinPage(0, file, page, kPinFindOnly | kPinNoFreeCheck);
  if (!frame) return;
  // Whoever found one that lacks nodes would write it like that. Nobody has changed it.
  if (!frame->GetPage().IsWhole()) return Drop(*frame);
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

// --- Marking changes ---------------------------------------------------------------------------------------

void HFrame::SetDirty(bool isNews) {
  HBFile* const file = GetFile();
  if (!file) return;
  if (!mDirty.load(std::memory_order_relaxed) && !mDirty.exchange(true, std::memory_order_acq_rel)) {
    HCacheMgr::sDirtyCount.fetch_add(1, std::memory_order_relaxed);
    file->NoteChangedFrame(this);
  }
  PageToChange().SetModificationCount(isNews ? file->IncrementSCN() : file->GetSCN());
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

}  // namespace Velmar
