#include <algorithm>
#include <new>

#include "HBEncryptionInfo.h"
#include "HBFile.h"
#include "HBLogFile.h"
#include "support/Debug.h"
#include "support/Task.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBTree.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HFlushJournal.h"
#include "vaultine/storage/HPageChange.h"

namespace Velmar {

// A file's life: created or opened, changed, closed. The clean-close mark in its header says whether the
// pages on disk belong together. It goes, and reaches the disk, before the first page is written, and comes
// back only when every page of a close got there; a file found without it is verified at its next opening.

namespace {

constexpr int kRecoveryWaitsForKey = 112;

void AttachLog(HBFile& file) {
  HBTranLog* const log = HBEngine::IsForked() ? nullptr : HBTranLog::sLog.load();  // which is the parent's
  if (log && !file.TLManager() && !file.IsFilePaused() && !file.IsReadOnly() &&
      file.GetKind() != File::kKindTemporary && !file.HasOpeningFlag(HBFile::kOpenNoTranLog) &&
      !file.HasOpeningFlag(HBFile::kOpenReadOnly))
    log->Attach(file);
}
void DetachLog(HBFile& file) {
  HBTranLog* const log = HBTranLog::sLog;
  if (!log || !file.TLManager()) return;
  if (!HBEngine::IsForked()) return log->Detach(file);
  file.TLSetManager(nullptr);  // the log is the parent's, and so are those who work for it
  file.SetTranLogEnable(false);
}

}  // namespace

Error HBFile::CreateOpen(std::uint32_t const* createAttributes, HBEncryptionInfo const* info) {
  if (mType == kHosted) return kErrorCannotCreate;
  bool const encrypts = info && info->GetEncryptionType() != HBEncryptionInfo::kPlain;
  // Keys that come from no pass phrase are zeros, and any phrase would open the file.
  bool const isForAll = encrypts && GetKind() != kKindTemporary &&
                        info->GetKeyDerivationKind() != HBEncryptionInfo::kFromPassPhrase;
  if (encrypts && (!info->HasKeys() || isForAll)) return kErrorKeyMissing;
  ForgetFormerUse();
  bool created = false;
  Error error;
  if (GetKind() != kKindTemporary || !Exists()) {
    error = createAttributes ? Create(*createAttributes) : Create();
    if (error == kErrorExistsAlready && TakeOverRemains() == 0) error = 0;
    if (error != 0) return error;
    created = true;
  }
  if (!IsOpen()) {
    error = File::Open(kPermissionReadWrite);
    // Another process may have taken it for what is left of a creation before this one had its lock, and have a database there now.
    std::int64_t size = 0;
    if (error == 0 && created) error = GetEOF(size);
    if (size != 0) {
      static_cast<void>(File::Close());  // it is not ours
      return kErrorExistsAlready;
    }
  }
  if (error == 0) {
    if (created) HFlushJournal::MakeWayFor(*this);
    mType = kCurrentFormat;
    mBlockSize = mDataStart = HBEngine::sEngine->GetDefaultPageSize();
    *mEncryptionInfo = encrypts ? *info : HBEncryptionInfo();
    mEncryptionType = static_cast<std::uint8_t>(mEncryptionInfo->GetEncryptionType());
    mPageDataSize = mBlockSize - (encrypts ? 52 : 20);
    mOpenedClean = true;
    error = CreateSmallBlockHeader(true, mBlockSize);
    if (error == 0) {
      AttachLog(*this);
      HBTree::Get().CreateInitialPages(*this);
      SetLastPageNum(2, true);
      HBTree::Get().AnchorToRoot(*mRootPosition, this);
    }
  }
  if (error == 0) {
    // Without a name nobody else reads a temporary file, and none stays behind a process that is killed.
    if (GetKind() == kKindTemporary && Delete() == 0) ClearDeleteOnClose();
    return 0;
  }
  static_cast<void>(HBEngine::sEngine->GetCacheMgr()->FlushFile(this, kFlushInvalidate | kFlushDiscard));
  // A file that was there before is not this call's to delete, nor is what somebody makes of this one once he has its lock.
  if (created && IsOpen()) static_cast<void>(Delete());
  static_cast<void>(File::Close());
  DetachLog(*this);
  return error;
}

Error HBFile::KeepInMemory(bool keeps) {
  mPaused = keeps;
  if (keeps) return 0;
  // The log knows nothing of the changes so far, and can follow once they are on the disk.
  Error const error = Flush();
  if (error == 0) AttachLog(*this);
  if (!TLManager()) return error;
  mFirstWriteDone = false;
  return DoFirstWrite();
}

// A creation that was broken off leaves a file that never had a page. It is no database, and its name is free.
// The lock keeps off those who are about to create the same file.
Error HBFile::TakeOverRemains() {
  Error error = File::Open(kPermissionReadWrite);
  if (error != 0) return error;
  static_cast<void>(SetHBType());
  // Its first flush may have been broken off, too.
  HBLoggedOpening logged;
  if (mType == kCurrentFormat && !IsEncrypted() && !HasFirstPage())
    error = HFlushJournal::Settle(*this, false, true, false, logged);
  mType = kNotYetOpened;
  if (error == 0 && logged.number == 0 && HasNoPages()) return 0;
  static_cast<void>(File::Close());  // it is not ours
  return kErrorExistsAlready;
}

Error HBFile::Open(Permission permission) {
  if (mType == kHosted) return 20600;
  mType = kBeingOpened;
  ForgetFormerUse();
  Error error = File::Open(permission);
  if (error != 0) return error;
  error = SetHBType();
  if (mType == kNotADatabase && error != kErrorPermission && (error != kErrorNeedsRecovery || HasNoPages()))
    error = kErrorNotADatabase;
  if (mType == kOlderLayout) error = kErrorCannotConvert;
  bool const writes = permission != kPermissionRead && permission != kPermissionProbe;
  bool keyMissing = false;
  if (mType == kCurrentFormat) {
    if (writes) error = CheckHardLinks();
    if (error == 0) {
      error = RequestEncryptionKeyIfNeeded();
      keyMissing = error == kErrorKeyMissing;
      if (keyMissing && HFlushJournal::HasLog(*this))
        EngineEventSender::Send(kRecoveryWaitsForKey, GetPath(), 0, 0);
      if (keyMissing && HasOpeningFlag(kOpenAllowEncryptedData)) error = 0;
    }
    if (error == 0) {
      error = SettleFlush(permission, keyMissing, HasOpeningFlag(kOpenForceClean));
      if (error == 0 && HasNoPages()) error = kErrorNotADatabase;
      if (!keyMissing && error == 0) {
        if (writes) AttachLog(*this);
        HBTree::Get().AnchorToRoot(*mRootPosition, this);
        if (!IsOpen()) error = kErrorNeedsRecovery;  // a damaged root page has closed the file by force
        if (error == 0 && mOpenedClean && !HasOpeningFlag(kOpenForceClean) && LacksPages())
          mOpenedClean = false;
      }
    }
    if (error == 0 && permission != kPermissionProbe && (IsForceVerify() || !mOpenedClean)) {
      error = keyMissing ? Error(kErrorKeyMissing) : VerifyAtOpen(permission);
      mTLInRecovery = false;
    } else if (error == 0 && mTLInRecovery) {
      error = DoFirstWrite();  // so that its close marks it
    }
  }
  if (error != 0) {
    static_cast<void>(HBEngine::sEngine->GetCacheMgr()->FlushFile(this, kFlushInvalidate | kFlushDiscard));
    static_cast<void>(File::Close());  // the first error is the one to report
    DetachLog(*this);
    // Who opens it again, to verify it or to change it first, need not ask again.
    bool const isTriedAgain =
        error == kErrorRetry || error == kErrorPermission || error == kErrorNeedsRecovery;
    if (!isTriedAgain || !HasOpeningFlag(kOpenKeepKeyIfRetry)) ForgetPassPhrase();
  }
  return error;
}

// Each way of opening comes through here before it reads a page. Only a probe may look at a file in use, and
// without the key no page is read.
Error HBFile::SettleFlush(Permission permission, bool keyMissing, bool insists) {
  bool clean = ReadCleanCloseAndSCN() != 0;
  bool const writes = permission != kPermissionRead;
  if (clean && permission != kPermissionProbe && !keyMissing) {
    bool hasMore = false;
    Error error = HFlushJournal::FindRest(*this, writes, insists, hasMore);
    if (hasMore) error = WriteCleanCloseAndSCN(false);
    if (hasMore && error == 0) error = File::Flush(false);
    if (error != 0) return error;
    if (hasMore) HFlushJournal::KeepRestFromCopies(*this);
    clean = !hasMore;
  }
  mOpenedClean = clean || HasOpeningFlag(kOpenForceClean);
  if (permission == kPermissionProbe || keyMissing) return 0;
  unsigned char mark = 0;
  if (!clean && !insists && ReadWhole(*this, &mark, 1, HBFileHeader::kNeedsJournalAt) &&
      mark == HBFileHeader::kUnfinished)
    return kErrorNeedsRecovery;
  Error error = clean && writes ? FindLastChange() : Error(0);
  HBLoggedOpening logged;
  if (error == 0) error = HFlushJournal::Settle(*this, clean, writes, insists, logged);
  return error == 0 && logged.number != 0 ? FollowLog(logged, writes, insists) : error;
}

// Older builds marked a closed file without its last change. If new changes got lower numbers than its pages have, the journal of
// a flush that is broken off would be taken for that of another file.
Error HBFile::FindLastChange() {
  std::uint32_t pages = 0;
  if (HFlushJournal::FindNewestChange(*this, 1, 2) <= GetSCN() || GetPagedEOF(pages, HPage::kBlockSize) != 0)
    return 0;
  if (HasOpeningFlag(kOpenRetryOnVerify))
    return kErrorRetry;  // to read every page takes as long as a verification
  SetSCN(HFlushJournal::FindNewestChange(*this, 1, pages));
  static_cast<void>(WriteCleanCloseAndSCN(true));  // else the next opening looks again
  return 0;
}

// Each flush of a logged file is whole, and so is what the log adds. So its pages fit together, and no
// verification has to look at them all; which of them are free its close finds out. Those of a copy may be of several moments.
// Who insists on a file gets it as its last flush left it when the log can't be read.
Error HBFile::FollowLog(HBLoggedOpening const& logged, bool writes, bool insists) {
  HBTranLog* const log = HBTranLog::sLog;
  if (GetSCN() < logged.scn) SetSCN(logged.scn);
  HBLoggedOpening followed = logged;
  Error error = log ? log->Recover(*this, followed, writes) : Error(0);
  if (log && error == 0 && writes) {
    mOpenedClean = !followed.isOfCopy;
    mTLInRecovery = true;
    mLookedAt = UINT32_MAX;
  }
  if (error == 0 && writes) error = HFlushJournal::DeleteFollowed(*this);
  return error != kErrorPermission && insists ? Error(0) : error;
}

Error HBFile::CheckHardLinks() {
  // Two paths to one file would give two caches over the same pages.
  char const* const reason =
      HBEngine::sEngine->MultithreadedAccess()
          ? (GetHardLinkCount() > 1 ? "HardLinkCount " : nullptr)
          : (IsHardLinkedServerBackup() ? "IsHardLinkedServerBackup, count " : nullptr);
  if (!reason) return 0;
  DebugPrint(10) << "Open returning Permission error because " << reason << GetHardLinkCount() << " on "
                 << GetPath().GetUserEntryFormat();
  return kErrorPermission;
}

// The file is verified as it lies on the disk, and may be written again only then, with what the verification repaired in memory. Its lock
// stays: whoever got it in between could change what was read already.
Error HBFile::VerifyAtOpen(Permission permission) {
  if (HasOpeningFlag(kOpenRetryOnVerify)) return kErrorRetry;
  std::uint64_t const scn = GetSCN();
  bool const writes = permission != kPermissionRead;
  mOpeningForWriting = writes;
  SetWritable(false);
  Error error = Verify(nullptr);
  SetWritable(writes);
  mOpeningForWriting = false;
  // The pages in memory don't belong to what somebody has put in its place meanwhile.
  bool const isReplaced = File(GetPath()).GetFileIdentifier() != GetFileIdentifier();
  if (isReplaced && (error == 0 || error == kErrorCancelled)) error = kErrorDoesNotExist;
  if (error == 0 && !IsReadOnly()) error = StoreLastPageNumber();
  if (error != 0 && error != kErrorCancelled) return error;
  if (!mOpenedClean || GetSCN() != scn) {
    Error const marked = DoFirstWrite();
    if (error == 0) error = marked;
  }
  if (error == 0) mOpenedClean = true;
  return error;
}

// A copy that was broken off still has the header of a file that was closed cleanly, and so has one that somebody else has made while the
// file began to change. The last page is newer then, which is written before all others. Older builds marked a closed file without its
// last change, which its root then shows, too.
bool HBFile::LacksPages() {
  std::uint32_t pages = 0;
  if (GetPagedEOF(pages, HPage::kBlockSize) != 0) return true;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  HFrame* const root = cache.PinPage(999, this, 1);
  if (!root) return true;
  std::uint32_t const last = root->GetPage().GetNextPage();
  cache.UnpinPage(999, root);
  unsigned char closed[10];  // the mark, and behind it the change
  if (last >= pages || !ReadWhole(*this, closed, sizeof closed, HBFileHeader::kCleanCloseAt)) return true;
  if (closed[0] != HBFileHeader::kClean) return false;  // the log has brought it forward since
  auto const isNewer = [&](std::uint32_t page) {
    return HFlushJournal::FindNewestChange(*this, page, page + 1) > GetBig64(closed + 2);
  };
  return !isNewer(1) && (isNewer(last) || (last != pages - 1 && isNewer(pages - 1)));
}

// A file that grew before a crash can end behind the last page that its root knows of.
Error HBFile::StoreLastPageNumber() {
  std::uint32_t pages = 0;
  Error const error = GetPagedEOF(pages, HPage::kBlockSize);
  if (error != 0) return error;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  WriterGrab();
  HFrame* const root = cache.PinPage(999, this, 1);
  bool const stale = root && root->GetPage().GetNextPage() != pages - 1;
  if (stale) HPageChange(*root).LinkNext(pages - 1);
  cache.UnpinPage(999, root);
  WriterRelease();
  return root ? 0 : kErrorDamaged;
}

Error HBFile::ForceOpen(Permission permission) {
  if (mType == kHosted) return kErrorCannotCreate;
  mType = kBeingOpened;
  ForgetFormerUse();
  Error error = File::Open(permission);
  if (error != 0) return error;
  static_cast<void>(SetHBType());  // what can't be read shows in the type
  if (EncryptionInfoRec encryption;
      mType != kCurrentFormat && HBFileHeader::HasPagesBehind(*this, encryption)) {
    mType = kCurrentFormat;
    mEncryptionInfo->FromDiskFormat(encryption);
    mEncryptionType = encryption.bytes[0];
  }
  bool keyMissing = false;
  if (mType == kCurrentFormat) {
    mBlockSize = mDataStart = HPage::kBlockSize;
    mPageDataSize = mEncryptionType ? HPage::kBlockSize - 52 : HPage::kBlockSize - 20;
    error = RequestEncryptionKeyIfNeeded();
    keyMissing = error == kErrorKeyMissing;
    if (keyMissing && HasOpeningFlag(kOpenAllowEncryptedData)) error = 0;
    if (error == 0) error = SettleFlush(permission, keyMissing, true);
  } else {
    error = mType == kOlderLayout ? kErrorOtherVersion : kErrorNotADatabase;
  }
  if (error != 0) {
    static_cast<void>(File::Close());
    ForgetPassPhrase();
    return error;
  }
  if (!keyMissing) {
    HBTree::Get().AnchorToRoot(*mRootPosition, this);
    if (!mOpenedClean && !IsReadOnly()) ScanForFreeList();
  }
  return 0;
}

Error HBFile::DoFirstWrite(bool isForLog) {
  if (mFirstWriteDone.load(std::memory_order_acquire)) return 0;
  MutexHolder lock(mFirstWriteMutex);
  if (mFirstWriteDone || IsReadOnly()) return 0;
  if (isForLog && mPaused) return kErrorRetry;
  unsigned char closed[18] = {};  // the mark, and behind it the change and the opening
  bool const isMarked = ReadWhole(*this, closed, sizeof closed, HBFileHeader::kCleanCloseAt) &&
                        closed[0] == HBFileHeader::kClean;
  if (isMarked && GetBig64(closed + 2) != mFlushJournal->GetMarked()) return kErrorDoesNotExist;
  // Tried again, it stays with the opening that the header names by now: a kill would part the file from what was committed in its pause.
  std::uint64_t const opening = mFlushJournal->GetOpening();
  bool const isNamed = opening != 0 && mFlushJournal->HoldsRest() && GetBig64(closed + 10) == opening;
  if (HBTranLogManager* const log = TLManager(); log && !isNamed) log->BeginOpening(*mFlushJournal);
  ForgetFlushFailure();  // the disk has all pages, and gets the header anew
  mFlushJournal->SetEndAtRest(std::max(CountPages(), 1u) - 1);
  Error error = mFlushJournal->LetGoOfRest(false);
  if (error == 0) error = WriteCleanCloseAndSCN(false);
  // A power cut must not leave new pages under the old mark, nor take a new file from its folder.
  if (error == 0 && GetKind() != kKindTemporary) error = File::Flush(true);
  if (error == 0) error = mFlushJournal->LetGoOfRest(true);
  if (error != 0) return error;
  mDirty = true;
  mFirstWriteDone.store(true, std::memory_order_release);
  return 0;
}

// Every page is in the file, and nobody changes one before the mark is there, too.
Error HBFile::MarkClean(bool clean) {
  if (Error const error = WriteCleanCloseAndSCN(clean); error != 0) {
    // A part of the header may be there, and with it the mark.
    mFirstWriteDone = WriteCleanCloseAndSCN(false) == 0;
    return error;
  }
  mFirstWriteDone = false;
  mDirty = false;
  // With the time of that, by which the journal of a paused file knows it.
  Error error = File::Flush(true);
  if (error == 0) return error;
  ForgetFlushFailure();  // the disk has all pages, and gets the header anew: a fault that passes costs nothing
  error = WriteCleanCloseAndSCN(clean);
  return error == 0 ? File::Flush(true) : error;
}

Error HBFile::Flush() {
  if (!IsOpen()) return mForcedBy.load();  // then what was changed last is lost
  if (mType != kCurrentFormat || IsReadOnly() || IsOfParent()) return 0;
  return GetKind() == kKindTemporary ? File::Flush(false)
                                     : HBEngine::sEngine->GetCacheMgr()->WriteInPassing(*this, true);
}

Error HBFile::PrepareForHibernation() {
  if (mType != kCurrentFormat || !IsOpen()) return 0;
  if (mPaused || !mOpenedClean) {
    Error const error = Flush();
    return error == kErrorRetry ? Error(0) : error;  // its journal has all of it
  }
  if (Error const error = RemoveFreeBlocksBeforePause(); error != 0) return error;
  HBEngine::sEngine->GetCacheMgr()->GrabWithoutJointChanges(*this);
  bool const isOthers = mPaused;  // since this waited
  Error const error = isOthers ? Error(0) : PauseNow();
  if (error == 0 && !isOthers) mPaused = mIsAtRest = false;  // nobody has changed anything
  WriterRelease();
  return error;
}

Error HBFile::Close() {
  mShared = false;
  mPaused = mIsAtRest = false;
  ForgetPassPhrase();
  if (mType != kCurrentFormat || !HBEngine::sEngine) return IsOpen() ? File::Close() : WhyClosed();
  if (IsOfParent() && IsOpen()) {
    static_cast<void>(LeaveToParent(kErrorSingleUser));
  } else if (GetKind() != kKindTemporary) {  // of which this would make a copy, only to delete it
    static_cast<void>(TakeOver());
  }
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  bool const isKept = GetKind() != kKindTemporary && !IsReadOnly();
  bool const givesRoom = isKept && mRemoveFreeBlocks && !HasOpeningFlag(kOpenAllowEncryptedData);
  std::vector<HBFile*> others;  // that have no room either
  if (isKept && HJointFiles::Has(*this) && Flush() == kErrorDiskFull)
    HJointFiles::ForEachOther(*this, [&](HBFile& other) { others.push_back(&other); });
  // This may take long, and asks whether to go on: meanwhile others use the file. It changes many pages, and a disk without room for
  // these must not take along what was committed before.
  bool const isTried =
      givesRoom && (mFirstWriteDone || HasChangedPages()) && (IsFreeListClear() || Flush() == 0);
  Error const tried = isTried ? RemoveFreeBlocks() : Error(0);
  // What is moved at once below stays in memory until then.
  constexpr std::uint32_t kMostAtOnce = 4096;
  bool const isStopped =
      tried == kErrorCancelled || (tried == kErrorDiskFull && CountFreePages() > kMostAtOnce);

  // Others may still work in a file that is taken from them: what they have ended goes along, and then they find it closed.
  cache.GrabWithoutJointChanges(*this);
  bool const isForced = !IsOpen();
  Error error = isForced ? WhyClosed() : Error(0);
  bool isClean = false;
  if (!isForced && isKept) {
    error = cache.FlushFile(this, kFlushLocked);
    // No other flush will try it again.
    if (error == kErrorDiskFull && IsOpen()) error = cache.FlushFile(this, kFlushLocked | kFlushLast);
    if (error == 0 && mFirstWriteDone && givesRoom && !isStopped &&
        HBTree::Get().RemoveFreeBlocks(*mRootPosition, true) == 0) {
      mPaused = true;  // commits that wait for the log have all they need here, and would take the mark away
      error = MarkClean(mOpenedClean);
      isClean = error == 0;
    }
  }
  HBTree::Get().Disassociate(*mRootPosition);
  static_cast<void>(cache.FlushFile(this, kFlushLocked | kFlushInvalidate | kFlushDiscard));
  mFlushJournal->Delete(isClean);
  if (!isForced) {
    mForcedBy = error.GetCode();  // for commits that have yet to answer
    error.Set(File::Close());
  }
  mPaused = false;
  mFirstWriteDone = false;
  mDirty = false;
  {
    MutexHolder lock(mFreeListMutex);
    mFreeList.Clear();
    mLastPageNumber = -1;
  }
  WriterRelease();
  // The next opening of this one finds its part of what they have in common.
  HBEngine::sEngine->UseEach(others, [](HBFile& other) { static_cast<void>(other.Flush()); });
  DetachLog(*this);  // waits for those who still write down what is logged
  mFlushJournal->Close();
  if (isForced) {
    MutexHolder lock(mRedoLogMutex);
    mRedoLog.reset();  // as it is: it ends with the last whole flush
  } else {
    std::unique_ptr<HBLogFile> none;
    error.Set(ResetLogFile(none));
  }
  return error;
}

void HBFile::ForceClose(Error const& error) {
  mShared = false;
  if (!IsOpen()) return;
  mForcedBy = error.GetCode();
  ForgetPassPhrase();
  std::int32_t ordinal = 0;
  std::int64_t detail = 0;
  ErrorDetail::Retrieve(error, ordinal, detail);
  DebugPrint(2) << "ForceClose on file " << GetPath().GetUserEntryFormat() << ", error code "
                << error.GetCode() << ", ordinal " << ordinal << ", details " << detail;
  static_cast<void>(mType == kCurrentFormat ? File::Close()
                                            : Close());  // the error that led here is the one told
  // What its disk had no room for is in memory.
  if (GetKind() == kKindTemporary) mFlushJournal->ForgetAll();
  std::uint32_t const page =
      static_cast<std::uint32_t>(std::min<std::uint64_t>(detail / HPage::kBlockSize, 0xFFFFFFFF));
  try {
    EngineEventSender::Send(50, *this, error.GetCode(), ordinal, page);
  } catch (std::bad_alloc const&) {  // whoever closes it for want of memory has others to let go
  }
}

Error HBFile::SetPagedEOF(std::uint32_t pages, std::uint16_t pageSize) {
  Error const error = SetEOF(static_cast<std::int64_t>(pages) * pageSize);
  if (error == 0) HBEngine::sEngine->MirrorLength(*this, pages);
  return error;
}

Error HBFile::GetPagedEOF(std::uint32_t& pages, std::uint16_t pageSize) {
  std::int64_t eof = 0;
  Error const error = GetEOF(eof);
  if (error == 0) pages = static_cast<std::uint32_t>(eof / pageSize);
  return error;
}

Error HBFile::Verify(HVerifyStats* stats) {
  if (!HBTree::Get().IsAnchored(*mRootPosition)) return kErrorNotADatabase;
  return HBTree::Get().VerifyFilePages(*this, stats);
}

Error HBFile::RecoverFile(HBFile* source, HBFile* destination, HBFile* temporary, HRecoverStats& stats) {
  return HBTree::Get().RecoverFile(*source, *destination, *temporary, stats);
}

// --- Pausing -----------------------------------------------------------------------------------------------

Error HBFile::Pause() {
  if (mType != kCurrentFormat || !IsOpen()) return WhyClosed();
  Error const error = RemoveFreeBlocksBeforePause();
  return error != 0 ? error : PauseNow();
}

// This may take long, and asks whether to go on: meanwhile others use the file.
Error HBFile::RemoveFreeBlocksBeforePause() {
  return mFirstWriteDone || HasChangedPages() ? RemoveFreeBlocks() : Error();
}

Error HBFile::PauseNow() {
  if (!IsOpen()) return WhyClosed();
  // What somebody changed, or brought to the log, between the last page that is written and the mark would be lost.
  HBEngine::sEngine->GetCacheMgr()->GrabWithoutJointChanges(*this);
  Error error = IsReadOnly() ? Error() : HBEngine::sEngine->GetCacheMgr()->FlushFile(this, kFlushLocked);
  if (error == 0 && mFirstWriteDone) error = HBTree::Get().RemoveFreeBlocks(*mRootPosition, true);
  if (error == 0) {
    MutexHolder const lock(mFirstWriteMutex);  // the log may be about to take the mark away
    if (mFirstWriteDone) {
      error = MarkClean(true);
    } else if (!IsReadOnly()) {
      error = File::Flush(true);
    }
    if (error == 0) mIsAtRest = true;
    if (error == 0 && mPaused.exchange(true)) {
      DebugPrint(14) << "**Pause of already paused file " << GetPath().GetUserEntryFormat();
    }
  }
  WriterRelease();
  return error;
}

bool HBFile::Resume() {
  if (mFirstWriteDone) {
    DebugPrint(14) << "**Resume: DidFirstWrite already on file " << GetPath().GetUserEntryFormat();
  }
  {
    MutexHolder const untilItEnds(mFlushing);  // one that leaves the file as it is
    if (!mPaused.exchange(false)) {
      DebugPrint(14) << "**Resume of non-paused file " << GetPath().GetUserEntryFormat();
    }
  }
  // What others have committed meanwhile was answered for, and neither the file nor the log has it.
  static_cast<void>(Flush());
  return true;
}

bool HBFile::IsRootPageSane() {
  std::uint32_t pages = 0;
  if (GetPagedEOF(pages, HPage::kBlockSize) != 0) return false;
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  WriterGrab();
  HFrame* const root = cache.PinPage(0, this, 1);
  bool sane = false;
  if (root) {
    HPage const& page = root->GetPage();
    sane = page.GetLevel() >= 1 && page.GetLevel() <= 16 &&
           page.GetFreeSpace() <= static_cast<std::int32_t>(mPageDataSize) &&
           page.GetNextPage() + 1 == pages && page.GetPreviousPage() < pages &&
           HBTree::Get().VerifySlots(*root);
  }
  cache.UnpinPage(0, root);
  WriterRelease();
  return sane;
}

}  // namespace Velmar
