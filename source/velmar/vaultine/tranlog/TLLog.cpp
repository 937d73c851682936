#include "vaultine/tranlog/TLLog.h"

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>

#include "HBTranLogManagerMain.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "support/Digits.h"
#include "support/FileTurn.h"
#include "support/LockOrder.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"
#include "vaultine/tranlog/TLOldLogs.h"

namespace Velmar {

namespace {

constexpr int kFileRecovered = 111;
constexpr int kFileNotRecovered = 113;
constexpr int kLogFailed = 114;
constexpr int kConfigured = 116;
constexpr int kStarted = 117;
constexpr int kNotStarted = 118;
constexpr int kDisabled = 119;
constexpr int kFolderSet = 122;
constexpr int kMegabytesSet = 123;
constexpr int kFileCountSet = 124;

constexpr int kMostProcesses = 64;
constexpr char16_t const* kTurnName = u"start.lock";
// A file of the ring goes on being used only as long as the next one is needed, so that the log stays where the disk
// has taken it before, and a recovery has little to read.
constexpr std::uint64_t kUsualSize = 4 << 20;
constexpr std::uint64_t kPageInLog = HPage::kBlockSize + 100;  // an image with all that is around it

Directory GetPrefFolder() {
  UniversalPath const& folder = HBTranLogManagerMain::instance().GetPrefLogPath();
  if (folder.IsValid()) {
    // The next process may begin in another folder, and must find the log.
    std::error_code none;
    std::string const path = std::filesystem::absolute(folder.StdioPath(), none).string();
    return Directory(UniversalPath(unistring::FromUTF8(path)));
  }
  Directory usual = Directory::GetDirectory(1);
  usual.SetToParent();
  usual.SetToChild(u"Data");
  usual.SetToChild(u"Restoration");
  return usual;
}

void SendFailure(Error const& error) {
  std::int32_t system = 0;
  std::int64_t detail = 0;
  ErrorDetail::Retrieve(error, system, detail);
  EngineEventSender::Send(kLogFailed, static_cast<std::uint32_t>(system),
                          static_cast<std::uint32_t>(error.GetCode()), 0);
}

}  // namespace

TLLog& TLLog::instance() {
  static TLLog* const one = new TLLog;  // files may outlive static objects
  return *one;
}

// --- Starting and stopping ---------------------------------------------------------------------------------

Error TLLog::Startup() {
  mWaits = HBTranLogManagerMain::instance().GetPrefSyncWrite() != 0;
  mFolder = GetPrefFolder();
  Error error = mFolder.CreateIfNotExists();
  if (error == 0) {
    // Processes that start together would bring their old logs to the same place, or take those on their way there for needless.
    FileTurn const turn(mFolder.MakeUniversalPath(kTurnName));
    error = turn.GetError();
    if (error == 0) error = ClaimFolder();
    if (error == 0) TLOldLogs::DropNeedless(mFolder);
    if (error == 0) error = OpenRing(1);
  }
  if (error != 0) {
    DebugPrint(2) << "The transaction log could not be started in " << mFolder.GetPath().GetUserEntryFormat()
                  << ", error " << error.GetCode();
    mRing.clear();
  }
  mStart = error;
  mHasToldStart = false;
  mDisabled = error != 0;
  if (error == 0) {
    mWriter = std::make_unique<TLThread>(u"TLFlushThread", [this] { WriteLate(); });
    mCheckpoint = std::make_unique<TLThread>(u"TLCheckpointThread", [this] { Checkpoint(); });
  }
  mIsRunning = true;
  sLog = this;
  return error;
}

// With the first file: before the engine has started nobody can listen.
void TLLog::TellStart() {
  if (mHasToldStart.exchange(true)) return;
  if (mStart == 0) {
    EngineEventSender::Send(kFolderSet, mFolder.GetPath(), 0, 0);
    EngineEventSender::Send(kMegabytesSet, static_cast<std::uint32_t>(mFileSize >> 20), 0, 0);
    EngineEventSender::Send(kFileCountSet, static_cast<std::uint32_t>(mRing.size()), 0, 0);
    EngineEventSender::Send(kConfigured, 0);
  } else {
    SendFailure(mStart);
  }
  EngineEventSender::Send(mStart == 0 ? kStarted : kNotStarted, 0);
}

// Processes that run side by side have rings of their own: the first in the folder itself, others in those below it
// that have a number. What a killed one has left is kept aside until its files have been opened.
Error TLLog::ClaimFolder() {
  mFolderClaim.reset();
  for (int number = 1; number <= kMostProcesses; ++number) {
    Directory folder = mFolder;
    if (number > 1) folder.SetToChild(ToDigits(number));
    if (mFolderClaim && !folder.Exists()) break;
    if (Error const error = folder.CreateIfNotExists(); error != 0) return error;
    auto claim = std::make_unique<File>(folder.MakeUniversalPath(TLOldLogs::kClaimName));
    if (Error const error = claim->Create(); error != 0 && error != kErrorExistsAlready) return error;
    if (claim->Open(File::kPermissionReadWrite) != 0) continue;  // somebody works there
    if (number == 1 && TLOldLogs::GetNumber(folder) == 0) {
      if (Error const error = TLOldLogs::PutNumber(*claim); error != 0) return error;
    }
    if (Error const error = TLOldLogs::KeepAside(folder, mFolder); error != 0) return error;
    if (mFolderClaim) continue;
    mFolderClaim = std::move(claim);
    mRingFolder = folder;
  }
  mFolderNumber = TLOldLogs::GetNumber(mFolder);
  return mFolderClaim ? 0 : kErrorPermission;
}

Error TLLog::OpenRing(std::uint32_t generation) {
  constexpr int kUsualCount = 4;
  constexpr std::uint32_t kUsualMegabytes = 2048;
  int files = 0;
  std::uint32_t megabytes = 0;
  HBTranLogManagerMain::instance().GetPrefLogSize(files, megabytes);
  std::uint32_t const count = static_cast<std::uint32_t>(files ? files : kUsualCount);
  std::uint64_t const size = std::uint64_t{megabytes ? megabytes : kUsualMegabytes} << 20;
  mFileSize = size;
  std::vector<RingFile> opened;
  for (std::uint32_t i = 0; i < count; ++i) {
    auto file =
        std::make_unique<HBTranLogFile>(mRingFolder.MakeUniversalPath(TLOldLogs::NameOf(i + 1)), size);
    if (i == 0 && file->GetFreeSpaceOnVol() < std::min(size, kUsualSize) * count) return kErrorDiskFull;
    if (file->OpenLog(true) != HBTranLogFileStatus::kOpened)
      return file->GetError() != 0 ? file->GetError() : Error(kErrorReadWrite);
    opened.push_back({std::move(file), 0});
  }
  mRing = std::move(opened);
  mCurrent = 0;
  return mRing[0].file->Use(generation);
}

void TLLog::Shutdown() {
  mWriter.reset();
  mCheckpoint.reset();
  mIsRunning = false;
  mDisabled = true;
  bool const isNeeded = IsNeeded(mRound) || IsNeededByOrphan(mRound);
  for (RingFile& ring : mRing) {
    UniversalPath const path = ring.file->GetPath();
    static_cast<void>(ring.file->CloseLog());
    if (!isNeeded) static_cast<void>(path.Delete());
  }
  mRing.clear();
  mOrphans.clear();
  mClosed.clear();
  mFolderClaim.reset();  // its file stays: others may have it open and believe in their lock
}

void TLLog::Attach(HBFile& file) {
  if (!mIsRunning) return;
  TellStart();
  std::lock_guard const lock(mMutex);
  file.TLSetManager(mFiles.emplace_back(std::make_unique<TLHBFile>(*this, file)).get());
  file.SetTranLogEnable(true);
}

void TLLog::Detach(HBFile& file) {
  HBTranLogManager* const manager = file.TLManager();
  file.TLSetManager(nullptr);
  file.SetTranLogEnable(false);
  std::unique_lock lock(mMutex);
  auto const isIt = [&](auto& one) { return one.get() == manager; };
  auto found = std::find_if(mFiles.begin(), mFiles.end(), isIt);
  if (found == mFiles.end()) return;
  // Its last commits may not have waited for the log.
  for (TLHBFile const& last = **found; last.mIsServed;) mRoundEnded.wait(lock);
  found = std::find_if(mFiles.begin(), mFiles.end(), isIt);
  // A file that was closed by force is brought forward by its next opening.
  if (std::uint64_t const first = (*found)->GetFirstNeeded())
    mOrphans.push_back({(*found)->GetOpening(), first});
  // The last flush has taken along whatever others have committed, or has failed for all of them.
  (*found)->mHardened = ~std::uint64_t{0};
  (*found)->mError = file.Flush();
  (*found)->ForgetPages();
  mRoundEnded.notify_all();
  mClosed[&file] = std::move(*found);
  mFiles.erase(found);
}

Error TLLog::Recover(HBFile& file, HBLoggedOpening& opening, bool writes) {
  std::uint32_t pages = 0;
  Error const error = TLOldLogs::Recover(file, opening, writes, pages);
  if (error == 0 && pages == 0) return 0;
  DebugPrint(2) << "Brought " << pages << " pages forward in " << file.GetPath().GetUserEntryFormat()
                << ", error " << error.GetCode();
  EngineEventSender::Send(error == 0 ? kFileRecovered : kFileNotRecovered, file, static_cast<int>(pages), 0,
                          0);
  if (error != 0) return error;
  std::lock_guard const lock(mMutex);
  std::erase_if(mOrphans, [&](Orphan const& orphan) { return orphan.opening == opening.number; });
  return 0;
}

UniversalPath TLLog::FindFormerPlace(File const& file) {
  return TLOldLogs::FindPlace(GetPrefFolder(), file.GetFileIdentifier(), FlushJournalFile::ReadOpening(file));
}

// --- Rounds ------------------------------------------------------------------------------------------------

std::uint64_t TLLog::GetMostPages() const noexcept {
  return std::min<std::uint64_t>(4096, mFileSize / kPageInLog / 4);
}

bool TLLog::HasRoom(std::uint64_t pages, std::uint64_t more) const {
  constexpr std::uint64_t kPlenty = 1 << 30;
  constexpr std::uint32_t kMoment = 16;  // milliseconds, in which hardly any disk loses that
  if (mDisabled || pages > GetMostPages()) return false;
  // Each commit asks, and the system takes as long to answer as the rest of a small one.
  Tick const now = Tick::CurrentTick();
  Tick const hadPlenty(mHadPlenty.load(std::memory_order_relaxed));
  std::uint64_t const wanted = pages * kPageInLog + more;
  if (wanted < kPlenty / 2 && !hadPlenty.IsNever() && now.DiffmSecs(hadPlenty) < kMoment) return true;
  std::uint64_t const free = mFolderClaim->GetFreeSpaceOnVol();
  if (free >= wanted + kPlenty) mHadPlenty.store(now.GetValue(), std::memory_order_relaxed);
  return free >= wanted;
}

Error TLLog::Harden(TLHBFile& file) {
  LockOrder::AssertMayWait();
  MemoryReserve const reserve;  // others wait for what it does
  std::unique_lock lock(mMutex);
  std::uint64_t const wanted = file.mCollections + 1;  // the one under way may have missed the last changes
  ++mCounts.commits;
  if (++file.mWaiting == file.mUsual) mGathered.notify_all();
  if (!mWaits && !mDisabled) {
    if (file.mWaiting == 1) mWriter->Wakeup();
    return file.mError;
  }
  while (file.mHardened < wanted) file.mIsServed ? mRoundEnded.wait(lock) : Serve(file, lock);
  return file.mError;
}

// One thread does it for all that wait for the same file. Those who waited the last time mostly come again at once, and
// are worth waiting for: else each of them would need a sync more. A file that somebody keeps busy holds up no other.
void TLLog::Serve(TLHBFile& file, std::unique_lock<std::mutex>& lock) {
  file.mIsServed = true;
  if (file.mWaiting < file.mUsual)
    mGathered.wait_for(lock, mLastTime / 4, [&] { return file.mWaiting >= file.mUsual; });
  file.mUsual = std::exchange(file.mWaiting, 0);
  std::uint64_t const number = ++file.mCollections;
  ++mCollecting;
  lock.unlock();
  bool isLogged = !mDisabled && file.Collect(static_cast<std::size_t>(GetMostPages()));
  lock.lock();
  if (--mCollecting == 0) mGathered.notify_all();
  if (isLogged && file.HasGroup()) {
    file.mIsReady = true;
    while (file.mIsReady) mInRound ? mRoundEnded.wait(lock) : MakeRound(lock);
    isLogged = file.mIsLogged;
    if (isLogged) {
      lock.unlock();
      file.ShowLogged(mWaits);
      lock.lock();
    }
  }
  Error error;
  if (!isLogged) {
    ++mCounts.flushes;
    lock.unlock();
    error = file.Flush();
    lock.lock();
  }
  file.mError = error;
  file.mHardened = number;
  file.mIsServed = false;
  mRoundEnded.notify_all();
}

void TLLog::MakeRound(std::unique_lock<std::mutex>& lock) {
  mInRound = true;
  if (mCollecting != 0) mGathered.wait_for(lock, mLastTime / 4, [this] { return mCollecting == 0; });
  std::uint64_t const round = ++mRound;
  std::vector<TLHBFile*> files;
  for (auto const& file : mFiles) {
    if (file->mIsReady) files.push_back(file.get());
  }
  lock.unlock();
  auto const start = std::chrono::steady_clock::now();
  WriteRound(files, round);
  lock.lock();
  mLastTime = std::chrono::steady_clock::now() - start;
  for (TLHBFile* const file : files) file->mIsReady = false;
  if (std::exchange(mIsLong, false)) BeginCheckpoint();
  mInRound = false;
  mRoundEnded.notify_all();
}

void TLLog::WriteRound(std::vector<TLHBFile*> const& files, std::uint64_t round) {
  bool isAnythingNew = false;
  for (TLHBFile* const file : files) {
    file->mIsLogged = !mDisabled && Put(file->mGroup, round);
    file->mIsLogged ? file->NoteLogged(round) : file->PutBack();
    isAnythingNew = isAnythingNew || file->mIsLogged;
  }
  if (!isAnythingNew) return;
  HBTranLogFile& current = *mRing[mCurrent].file;
  Error const error = current.IsInPlace() ? current.Harden(mWaits) : Error(kErrorDoesNotExist);
  if (error == 0) return;
  Abort(error);
  for (TLHBFile* const file : files) {
    if (std::exchange(file->mIsLogged, false)) file->PutBack();
  }
}

// For commits that don't wait.
void TLLog::WriteLate() {
  constexpr std::uint32_t kMilliseconds = 5;
  Thread::Sleep(kMilliseconds);
  std::unique_lock lock(mMutex);
  for (;;) {
    auto const due = std::find_if(mFiles.begin(), mFiles.end(),
                                  [](auto& file) { return file->mWaiting != 0 && !file->mIsServed; });
    if (due == mFiles.end()) return;
    (*due)->mUsual = 0;
    Serve(**due, lock);
  }
}

void TLLog::BeginCheckpoint() {
  if (std::exchange(mInCheckpoint, true)) return;
  mCheckpointBegun = std::chrono::steady_clock::now();
  mCheckpoint->Wakeup();
}

// Where the disk of a file stands still it never ends, and all commits wait here. Those for which the log has no room are flushed instead.
void TLLog::AwaitCheckpoint() {
  constexpr std::chrono::seconds kLongest{2};
  std::unique_lock lock(mMutex);
  BeginCheckpoint();
  mRoundEnded.wait_until(lock, mCheckpointBegun + kLongest, [this] { return !mInCheckpoint; });
}

// Lets the log go on with its next file: no recovery needs that any more.
void TLLog::Checkpoint() {
  HBEngine::sEngine->GetCacheMgr()->FlushPages(0, false);
  std::lock_guard const lock(mMutex);
  mInCheckpoint = false;
  ++mCounts.checkpoints;
  mRoundEnded.notify_all();
}

// A group lies in one file of the ring.
bool TLLog::Put(std::vector<HBTranLogRecord>& group, std::uint64_t round) {
  HBTranLogFile const& current = *mRing[mCurrent].file;
  bool const isFull = current.GetRoom() < group.size() * kPageInLog + 70000;
  if ((isFull || current.GetUsed() >= kUsualSize) && !Rotate(isFull)) return false;
  RingFile& ring = mRing[mCurrent];
  for (HBTranLogRecord& record : group) {
    record.tranId = group.front().LSN;
    if (!ring.file->Put(record)) {
      Abort(ring.file->GetError());
      return false;
    }
  }
  ring.lastRound = round;
  return true;
}

// By a file that is open: its next flush makes that needless.
bool TLLog::IsNeeded(std::uint64_t round) {
  std::lock_guard const lock(mMutex);
  return std::any_of(mFiles.begin(), mFiles.end(), [round](auto& file) {
    std::uint64_t const first = file->GetFirstNeeded();
    return first != 0 && first <= round;
  });
}
bool TLLog::IsNeededByOrphan(std::uint64_t round) {
  std::lock_guard const lock(mMutex);
  return std::any_of(mOrphans.begin(), mOrphans.end(),
                     [round](Orphan const& file) { return file.firstNeeded <= round; });
}

// Goes on with the next file, if no recovery would need it. True when there is room for a group then.
bool TLLog::Rotate(bool isFull) {
  std::size_t const next = (mCurrent + 1) % mRing.size();
  // One that is under way may have come past a file before it was logged last.
  for (int i = 0; i < 2 && isFull && IsNeeded(mRing[next].lastRound); ++i) {
    ++mCounts.waits;
    AwaitCheckpoint();
  }
  if (IsNeeded(mRing[next].lastRound)) {
    mIsLong = true;
    return !isFull;
  }
  if (IsNeededByOrphan(mRing[next].lastRound)) return BeginNewRing() || !isFull;
  HBTranLogFile& before = *mRing[mCurrent].file;
  Error error = before.Harden();
  if (error == 0) error = mRing[next].file->Use(before.GetGenID() + 1);
  if (error != 0) {
    Abort(error);
    return false;
  }
  mCurrent = next;
  return true;
}

// A file that was closed without its last changes may never be opened again. So the log waits for it in the archive, and goes on without. What
// open files need goes along, and is found there, too.
bool TLLog::BeginNewRing() {
  File turn(mFolder.MakeUniversalPath(kTurnName));
  if (turn.Open(File::kPermissionExclusive) != 0)
    return false;  // another process starts, which may take long
  HBTranLogFile& before = *mRing[mCurrent].file;
  if (before.GetFreeSpaceOnVol() < kUsualSize * mRing.size()) return false;  // it may have room later
  Error error = before.Harden();
  if (error == 0) error = TLOldLogs::KeepAside(mRingFolder, mFolder);
  if (error == 0) error = OpenRing(before.GetGenID() + 1);
  if (error != 0) {
    Abort(error);
    return false;
  }
  std::lock_guard const lock(mMutex);
  mOrphans.clear();
  return true;
}

void TLLog::Dump() {
  std::unique_lock lock(mMutex);
  mRoundEnded.wait(lock, [this] { return !mInRound; });
  DebugPrint(2) << "QNTS: log in " << mRingFolder.GetPath().GetUserEntryFormat()
                << (mDisabled ? ", disabled" : "") << ": rounds " << mRound << ", commits " << mCounts.commits
                << ", flushes instead " << mCounts.flushes << ", waits for room " << mCounts.waits
                << ", checkpoints " << mCounts.checkpoints;
  for (RingFile const& ring : mRing) {
    DebugPrint(2) << "QNTS: LogFile " << ring.file->GetPath().GetName() << " generation "
                  << ring.file->GetGenID() << " used " << ring.file->GetUsed() << " last round "
                  << ring.lastRound;
  }
  for (auto const& file : mFiles) {
    DebugPrint(2) << "QNTS: File " << file->GetFile().GetPath().GetUserEntryFormat() << " first round needed "
                  << file->GetFirstNeeded();
  }
}

// From now on each commit flushes its file.
void TLLog::Abort(Error const& error) {
  if (mDisabled.exchange(true)) return;
  DebugPrint(2) << "Transaction logging is disabled due to log file access error " << error.GetCode();
  SendFailure(error);
  EngineEventSender::Send(kDisabled, 0);
}

}  // namespace Velmar
