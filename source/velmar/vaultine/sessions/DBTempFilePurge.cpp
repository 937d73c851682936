#include <algorithm>
#include <chrono>

#include "DBSession.h"
#include "DBTaskKind.h"
#include "support/Debug.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// Temporary files grow while sessions work. When their disk gets full, they give back what they can do without.

namespace {

constexpr std::uint64_t kMiB = 1 << 20;
constexpr std::uint64_t kRoomAbove = 7000 * kMiB;  // that a purge begins before the room runs out
constexpr std::int32_t kPurgeEvent = 33;

// One purge at a time works in the process, and these belong to it.
std::atomic<bool> sIsPurging{false};
std::uint64_t sWarnBelow = 0;  // bytes; the next warning needs less room than the last one
std::uint64_t sUsualSize = 0;  // of the temporary files that were seen
bool sHasPrintedSettings = false;

struct PurgeMark {
  PurgeMark() : isMine(!sIsPurging.exchange(true)) {}
  ~PurgeMark() {
    if (isMine) sIsPurging = false;
  }
  PurgeMark(PurgeMark const&) = delete;
  PurgeMark& operator=(PurgeMark const&) = delete;
  bool const isMine;
};

std::int64_t GetSize(HBFile const* file) {
  std::int64_t size = 0;
  return file && file->GetEOF(size) == 0 ? size : 0;
}

// A host asks with each call of a guest. While there is plenty, that doesn't go within milliseconds.
std::uint64_t GetFreeSpace(HBFile const& engineFile, std::uint64_t plenty) {
  using Clock = std::chrono::steady_clock;
  static std::uint64_t free = 0;
  static Clock::time_point isKnownUntil;
  Clock::time_point const now = Clock::now();
  if (free > plenty && now < isKnownUntil) return free;
  isKnownUntil = now + std::chrono::milliseconds(10);
  return free = engineFile.GetFreeSpaceOnVol();
}

struct Purge {
  std::uint64_t free;        // bytes of the disk, before it
  std::uint64_t total;       // of all temporary files
  std::uint32_t files = 1;   // the engine's own
  std::uint64_t purged = 0;  // bytes that came back
  std::uint32_t purgedFiles = 0;
};

void WarnOfFullDisk(HBFile& engineFile, Purge const& purge) {
  DebugPrint(2) << "PurgeTempFile kErrorDiskFull WARNING: low temp disk space " << purge.free / 1024
                << "KB; total pre-purge " << purge.total / 1024 << "KB in " << purge.files
                << " temp files; purged " << purge.purged / 1024 << "KB from " << purge.purgedFiles;
  auto const inKB = [](std::uint64_t bytes) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(bytes / 1024, 0xFFFFFFFF));
  };
  EngineEventSender::Send(kPurgeEvent, engineFile, inKB(purge.free), purge.purgedFiles, inKB(purge.purged));
}

}  // namespace

void DBSession::PurgeTempFile(bool force) {
  // The purge waits for the job at work, which may wait for the function that leads here. There will be another.
  if (!force && mProcessingFunctions != 0) return;
  PurgeMark const mark;
  HBFile* const engineFile = HBEngine::sEngine ? HBEngine::sEngine->GetGlobalTempFile() : nullptr;
  if (!mark.isMine || !engineFile) return;
  std::uint64_t const warnLevel = sMinTempFileVolumeSpace;
  std::uint64_t const startBelow = warnLevel / kMiB * kMiB + kRoomAbove;
  std::uint64_t leastSize = kMiB;
  if (HBEngine::sEngine->PageLevelLocking())
    leastSize = std::max(leastSize, startBelow / std::max<std::uint32_t>(sMinPurgeSizeDivisor, 1));
  if (sWarnBelow == 0) sWarnBelow = warnLevel;
  if (!std::exchange(sHasPrintedSettings, true)) {
    DebugPrint(10) << "Purge TempFile setting minTempVolMB " << warnLevel / kMiB << " startPurgeMB "
                   << startBelow / kMiB << " minPurgeSizeKB " << leastSize / 1024;
  }
  std::uint64_t const free = GetFreeSpace(*engineFile, startBelow + kRoomAbove);
  if (!force && free >= startBelow) {
    sWarnBelow = warnLevel;
    return;
  }
  if (!mLastPurge.IsNever() && mLastPurge.DiffCurrentSecs() < sMinSecsToNextPurge) return;

  struct PausedJobs {
    explicit PausedJobs(DBSession& session) : session(session) { session.PauseDeferredJobs(); }
    ~PausedJobs() { session.ResumeDeferredJobs(); }
    DBSession& session;
  } const paused(*this);
  mLastPurge = Tick::CurrentTick();
  std::uint64_t const worthIt = std::max(sUsualSize, leastSize);
  Purge purge{free, static_cast<std::uint64_t>(GetSize(engineFile))};
  // What can't be given back now is free for new pages all the same.
  auto const giveBack = [&purge](HBFile& file) {
    std::int64_t const size = GetSize(&file);
    static_cast<void>(file.RemoveFreeBlocks());
    ++purge.purgedFiles;
    purge.purged += static_cast<std::uint64_t>(std::max<std::int64_t>(size - GetSize(&file), 0));
  };
  Task task(kMakingRoom, Task::kCancellable, 0, 0);
  task.Begin();
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    HBFile* const file = fileUser->GetTempFile();
    std::uint64_t const size = static_cast<std::uint64_t>(GetSize(file));
    if (size == 0) continue;
    sUsualSize = std::max(sUsualSize < size ? (size + sUsualSize) / 2 : size, leastSize);
    ++purge.files;
    purge.total += size;
    if (!force && size < worthIt) continue;
    DebugPrint(10) << "Session " << mSessionId << " Purge tmpfile " << file->GetPath().GetName()
                   << " fileEnd " << size << " minPurgeSize " << worthIt << " fname "
                   << fileUser->GetDisplayName();
    fileUser->PurgeTempFile(task);
    giveBack(*file);
    if (!task.Continue()) break;
  }
  // The engine's own is there for all sessions, and what guests send for their commits is there, too.
  if (force || std::uint64_t{engineFile->CountFreePages()} * HPage::kBlockSize >= leastSize)
    giveBack(*engineFile);
  task.End();
  if (purge.purgedFiles != 0) {
    DebugPrint(10) << "Session " << mSessionId << " low disk free space KB " << free / 1024 << " minSpaceKB "
                   << warnLevel / 1024 << " totalTempKB " << purge.total / 1024 << " purgedFiles "
                   << purge.purgedFiles << " purgedKB " << purge.purged / 1024;
  }
  if (force || free >= sWarnBelow) return;
  PostError(kErrorDiskFull);
  WarnOfFullDisk(*engineFile, purge);
  sWarnBelow = std::min(free, warnLevel);
}

// --- How large the files are -------------------------------------------------------------------------------

std::int64_t DBSession::GetTotalLocalFileSize() const {
  std::int64_t total = HBEngine::sEngine ? GetSize(HBEngine::sEngine->GetGlobalTempFile()) : 0;
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    total += GetSize(fileUser->GetTempFile());
    if (fileUser->IsLocal()) total += GetSize(fileUser->GetMainFile());
  }
  return total;
}

void DBSession::GetTotalLocalFileStats(StatsItem<2>& stats, bool reset) const {
  stats.Clear();
  auto const add = [&](HBFile* file) {
    StatsItem<2> own;
    if (file) stats += file->GetStatsInfo(own, reset);
  };
  for (std::shared_ptr<DBFileUser> const& fileUser : mFileUsers.GetCopy()) {
    if (!fileUser->GetMainFile()) continue;
    add(fileUser->GetMainFile());
    add(fileUser->GetTempFile());
  }
  if (HBEngine::sEngine) add(HBEngine::sEngine->GetGlobalTempFile());
}

}  // namespace Velmar
