#include <algorithm>

#include "HBFile.h"
#include "HBLogFile.h"
#include "support/Clock.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// What a file does for its two logs: the redo log, which follows every write, and the transaction log, which
// goes ahead of it.

// --- Redo log ----------------------------------------------------------------------------------------------

Error HBFile::Write(void const* data, std::uint32_t size, std::uint64_t scn, std::uint32_t page,
                    std::int64_t offset, std::uint32_t& written, std::uint32_t logLength) {
  {
    MutexHolder lock(mRedoLogMutex);
    if (mRedoLog) mRedoLog->AddNewRecord(std::make_unique<HBLogRecord>(scn, page, data, logLength));
  }
  return File::Write(data, size, offset, written);
}

// Neighbouring pages go in one write, unless a redo log wants each by itself.
Error HBFile::WritePages(unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count) {
  {
    MutexHolder lock(mRedoLogMutex);
    for (std::uint32_t i = 0; mRedoLog && i < count; ++i) {
      unsigned char const* const block = blocks + std::size_t{i} * mBlockSize;
      mRedoLog->AddNewRecord(std::make_unique<HBLogRecord>(GetChangeOfBlock(block, firstPage + i),
                                                           firstPage + i, block, mBlockSize));
    }
  }
  std::uint32_t written = 0;
  Error const error = File::Write(blocks, count * mBlockSize, GetPageOffset(firstPage), written);
  if (error == 0) HBEngine::sEngine->MirrorPages(*this, blocks, firstPage, count);
  return error == 0 && written != count * mBlockSize ? Error(kErrorReadWrite) : error;
}

void HBFile::LogPagedEOF(std::uint32_t pages) {
  MutexHolder lock(mRedoLogMutex);
  if (!mRedoLog) return;
  // What others have changed since the flush took its pages isn't here yet. After a kill it never comes, and the next log must begin
  // higher.
  mRedoLog->AddNewRecord(std::make_unique<HBLogRecord>(HBLogRecord::kNewEOF, pages, GetFlushSCNMin()));
  // A log that can't be written ends with an earlier flush.
  static_cast<void>(mRedoLog->KeepRecords());
}

Error HBFile::ApplyRedoLog(HBLogRecord const& record) {
  if (record.GetType() != HBLogRecord::kPageImage) return 0;
  if (record.GetPage() == 0) return -1;  // that would be the header
  // One with other keys could never be read here.
  if (GetChangeOfBlock(record.GetData(), record.GetPage()) != record.GetLSN()) return kErrorDamaged;
  WriterGrab();
  Error error = DoFirstWrite();
  if (error == 0) {
    error = WritePages(record.GetData(), record.GetPage(), 1);
    // What was read of the file before counts no more.
    HBEngine::sEngine->GetCacheMgr()->Forget(this, record.GetPage());
    MutexHolder lock(mFreeListMutex);
    mFreeList.Clear();
  }
  mOpenedClean =
      false;  // nobody knows whether the log ended with a whole flush, so the next opening verifies
  if (error == 0 && record.GetLSN() > GetSCN()) SetSCN(record.GetLSN());
  WriterRelease();
  return error;
}

Error HBFile::SetLogFile(UniversalPath const& path) {
  // Each log ends with a whole flush: a copy that follows the file no further would have half a commit.
  MutexHolder const untilItEnds(mFlushing);
  std::unique_ptr<HBLogFile> log;
  if (path.IsValid()) {
    if (GetLogFilePath() == path) return 0;
    log = std::make_unique<HBLogFile>(path);
  }
  Error const error = ResetLogFile(log);
  if (log) static_cast<void>(log->Delete());  // the same call succeeds next time
  return error;
}

Error HBFile::ResetLogFile(std::unique_ptr<HBLogFile>& newLog) {
  MutexHolder lock(mRedoLogMutex);
  Error error;
  if (newLog && !newLog->IsOpen()) {
    // What has changed since the last one was written is on its way to this one.
    std::uint64_t const start = mRedoLog && mRedoLog->IsOpen() ? mRedoLog->GetMSN() : GetSCN();
    error = newLog->CreateOpen(GetUUID(), start);
    if (error != 0) {
      newLog.reset();  // the file of that name may be another's
      return error;
    }
  }
  if (mRedoLog) {
    error = mRedoLog->Close(!IsOpen());
    mRedoLog.reset();
  }
  if (error == 0) mRedoLog = std::move(newLog);
  return error;
}

UniversalPath HBFile::GetLogFilePath() const {
  MutexHolder lock(mRedoLogMutex);
  return mRedoLog && mRedoLog->IsOpen() ? mRedoLog->GetPath() : UniversalPath();
}

bool HBFile::AddRedoLogForRemoteStorageChange(unistring const& path, unistring const& a, unistring const& b,
                                              bool deleted) {
  MutexHolder lock(mRedoLogMutex);
  if (!mRedoLog || !mRedoLog->IsOpen()) return true;  // or it has ended early
  IsBackupRCCall const isBackup = sIsBackupRCCall;
  if (isBackup && !isBackup(GetPath())) return true;
  RCRootPathCall const rootPath = sGetRCRootPathCall;
  UniversalPath root = rootPath ? rootPath(GetPath()) : GetPath();
  if (!rootPath) root.SetName({});
  if (!rootPath && !path.starts_with(root.GetCommandLineFormat())) {  // it was opened by a link
    root = GetResolvedPath();
    root.SetName({});
  }
  unistring const folder = root.GetCommandLineFormat();
  unistring relative = path;
  if (relative.ReplaceAll(folder, {}) != 1) return true;  // not below the folder that the log follows
  auto const type = deleted ? HBLogRecord::kContainerDeleted : HBLogRecord::kContainerStored;
  // The store of the cloud has the files of its databases by then, and none is here.
  return mRedoLog->AddNewRecord(std::make_unique<HBLogRecord>(GetSCN(), folder, relative, a, b, type),
                                !GetPath().IsInCistern());
}

// --- Transaction log ---------------------------------------------------------------------------------------

void HBFile::TLUnuse() noexcept {
  std::uint32_t count = mTLUseCount;
  while (count != 0 && !mTLUseCount.compare_exchange_weak(count, count - 1)) {
  }
}

void HBFile::TLSetLoggedSCN(std::uint64_t scn) {
  {
    LockMutex lock(mLogWaitMutex);
    if (scn <= mLoggedSCN) return;
    mLoggedSCN = scn;
  }
  TLSignalWAL();
}

void HBFile::TLSetLogSCN(std::uint64_t scn) {
  LockMutex lock(mLogWaitMutex);
  mLoggedSCN = scn;
}

// Waits until the log holds all changes up to `scn`.
bool HBFile::TLWaitWAL(std::uint64_t scn, std::int32_t timeoutSeconds) {
  std::int64_t const start = CurrentTime();
  LockMutex lock(mLogWaitMutex);
  while (scn > mLoggedSCN) {
    if (timeoutSeconds == 0 || CurrentTime() - start >= timeoutSeconds) return false;
    ++mLogWaiters;
    int const status = mLogWaitCondition.Wait(mLogWaitMutex, 1000);
    --mLogWaiters;
    if (status == 2) return false;
  }
  return true;
}

bool HBFile::TLSignalWAL() {
  LockMutex lock(mLogWaitMutex);
  return mLogWaiters == 0 || mLogWaitCondition.Broadcast();
}

// The bookkeeping of a flush: `sequence` numbers the pass, and the bound is the lowest change that it had to
// hold back. Each update is one step with respect to the others.
void HBFile::SetFlushSeq(std::uint32_t sequence, std::uint64_t scn) {
  LockMutex lock(mLogWaitMutex);
  if (sequence != mFlushSequence) {
    mFlushSCNMin = 0;
    mFlushSCNBound = scn;
    mFlushSequence = sequence;
  } else if (scn < mFlushSCNBound) {
    mFlushSCNBound = scn;
  }
}

void HBFile::SetFlushSCN(std::uint64_t scn) {
  LockMutex lock(mLogWaitMutex);
  if (scn == 0) {
    mFlushSCNMin = 0;
    return;
  }
  if (mFlushSCNMin == 0 || mFlushSCNMin > scn) mFlushSCNMin = scn;
  if (scn > mFlushSCNMax) mFlushSCNMax = scn;
}

void HBFile::SetFlushedSCN() {
  LockMutex lock(mLogWaitMutex);
  if (mFlushSCNMin > mFlushedSCN && mFlushSCNMin <= mFlushSCNBound) mFlushedSCN.store(mFlushSCNMin);
}

void HBFile::ClrFlushedSCN() {
  LockMutex lock(mLogWaitMutex);
  mFlushedSCN = 0;
}

}  // namespace Velmar
