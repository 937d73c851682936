#include "vaultine/storage/HBEngine.h"

#include <dlfcn.h>
#include <poll.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <unwind.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "HBEncryptionInfo.h"
#include "HBFile.h"
#include "support/Debug.h"
#include "support/LockOrder.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBJointChange.h"
#include "vaultine/storage/HBTree.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

HBEngine* HBEngine::sEngine = nullptr;
std::atomic<bool> HBEngine::sIsEnding{false};

namespace {
LongWaitMutex sStartLock;
}

void HBEngine::Startup(bool multithreadedAccess, std::uint32_t cacheSizeKB,
                       HBEncryptionInfo const* encryption, bool pageLevelLocking, bool transactSupport) {
  MutexHolder lock(sStartLock);
  if (!sEngine) {
    try {
      new HBEngine(multithreadedAccess, cacheSizeKB, encryption, pageLevelLocking, transactSupport);
    } catch (...) {
      EngineEventSender::Accept(false);
      sEngine = nullptr;  // there was no memory for the cache
      throw;
    }
  } else if (cacheSizeKB > sEngine->mCache->GetCacheSize()) {
    sEngine->mCache->SetCacheSize(cacheSizeKB);
  }
  ++sEngine->mStartCount;
  HBFileHeader::sLacksRest = [](File const& file, bool isInUse) {
    return FlushJournalFile::CheckForRest(file, isInUse) != 0;
  };
  // At a limit on the size of files a write shall fail as on a full disk. By default the system ends the process.
  struct sigaction atLimit;
  if (::sigaction(SIGXFSZ, nullptr, &atLimit) == 0 && atLimit.sa_handler == SIG_DFL)
    std::signal(SIGXFSZ, SIG_IGN);
  static bool const hearsOfEnds =
      std::atexit(&HBEngine::FlushAtExit) == 0 && std::at_quick_exit(&HBEngine::FlushAtExit) == 0;
  static_cast<void>(hearsOfEnds);
}

namespace {

// Whether the handler of a signal has called exit() in the midst of something that the engine does: then nobody gives back its locks, and
// whatever ends here would wait for them.
class InterruptedEngine {
public:
  static bool IsThere() noexcept {
    InterruptedEngine look;
    return ::dladdr(&HBEngine::sEngine, &look.mEngine) != 0 &&
           (_Unwind_Backtrace(&LookAt, &look), look.mIsThere);
  }

private:
  static _Unwind_Reason_Code LookAt(_Unwind_Context* frame, void* object) noexcept {
    auto& look = *static_cast<InterruptedEngine*>(object);
    int isInterrupted = 0;
    auto* const place = reinterpret_cast<void*>(_Unwind_GetIPInfo(frame, &isInterrupted));
    if (isInterrupted) look.mIsInHandler = true;
    Dl_info part;
    if (look.mIsInHandler && ::dladdr(place, &part) != 0 && part.dli_fbase == look.mEngine.dli_fbase)
      look.mIsThere = true;
    return look.mIsThere ? _URC_END_OF_STACK : _URC_NO_REASON;
  }
  Dl_info mEngine{};
  bool mIsInHandler = false;
  bool mIsThere = false;
};

}  // namespace

// A program that ends by exit() leaves what it has on its stacks as it is, with the engine among it.
void HBEngine::FlushAtExit() {
  if (IsForked()) return;             // there is no cleaner
  if (!sStartLock.TryGrab()) return;  // another thread may be just stopping it
  if (sEngine && sEngine->mCache && !sEngine->mIsInterrupted) {
    sEngine->mIsInterrupted = LockOrder::HasFile() || sEngine->mHBAMLock.IsMine();
    if (!sEngine->mIsInterrupted) {
      bool const isInterrupted = InterruptedEngine::IsThere();
      sIsEnding = !isInterrupted;
      sEngine->mCache->FlushAtExit(isInterrupted);
      sEngine->mIsInterrupted = isInterrupted;
    }
  }
  sStartLock.Release();
}

namespace {
thread_local bool tKeepsFlushesOff = false;
int sParent = 0;
}  // namespace

// As soon as the library loads: a program may hold locks of its own at its forks, and calls the engine under them. So it has them before this
// takes the engine's.
int const HBEngine::sHearsOfForks =
    ::pthread_atfork(&HBEngine::BeforeFork, &HBEngine::AfterFork, &HBEngine::NoteFork);

// The new process has no cleaner and none who does jobs, but all that they have locked at this moment. So they rest then, unless that takes
// long.
void HBEngine::BeforeFork() noexcept {
  tKeepsFlushesOff = HCacheMgr::GrabFlushLock();
  ForkLock::GrabAll();
  if (!sStartLock.TryGrab()) return;  // another thread may be just stopping it
  if (sEngine) {
    sEngine->mFiles.ForEach([](HBFile* file) {
      file->NoteFork();
      return true;
    });
  }
  sStartLock.Release();
}

void HBEngine::AfterFork() noexcept {
  ForkLock::ReleaseAll();
  if (tKeepsFlushesOff) HCacheMgr::ReleaseFlushLock();
}

void HBEngine::NoteFork() noexcept {
  ForkLock::ReleaseAll();
  HCacheMgr::ForgetFlushLock();  // whoever has it isn't here
  HJointFiles::NoteFork();
  sParent = ::getppid();
  if (sEngine) sEngine->mIsForked = sEngine->mIsIdleCopy = true;
}

// One that has ended keeps its number until somebody has awaited it, but has no file any more. Its children have another parent a moment
// before that, and may go on as soon as they see it.
static bool IsRunning(int process) noexcept {
  constexpr int kLongestEnd = 1000;  // milliseconds
  int const handle = static_cast<int>(::syscall(SYS_pidfd_open, process, 0));
  if (handle < 0) return ::kill(process, 0) == 0 || errno == EPERM;
  pollfd end{handle, POLLIN, 0};
  bool const hasEnded = ::poll(&end, 1, process == sParent && ::getppid() != process ? kLongestEnd : 0) > 0;
  ::close(handle);
  return !hasEnded;
}

bool HBEngine::IsSharedWith(int process) noexcept {
  return IsForked() && process != ::getpid() && IsRunning(process);
}

bool HBEngine::IsLeftAsItIs() noexcept {
  return sEngine && (sEngine->mIsInterrupted || (sEngine->mIsIdleCopy && IsSharedWith(sEngine->mProcess)));
}

void HBEngine::TakeOver() noexcept {
  mProcess = ::getpid();
  mIsIdleCopy = false;
}

void HBEngine::Shutdown() {
  MutexHolder lock(sStartLock);
  if (sEngine && --sEngine->mStartCount == 0) delete sEngine;
}

namespace {

// Never without page-level locking, which alone lets commits of one file go on while others wait for the disk.
bool UsesLog(bool pageLevelLocking, bool asked) {
  if (!pageLevelLocking || gDebugger.HasExtraFlag("TransactSupportOff")) return false;
  return asked || gDebugger.HasExtraFlag("TransactSupportOn");
}

}  // namespace

HBEngine::HBEngine(bool multithreadedAccess, std::uint32_t cacheSizeKB, HBEncryptionInfo const* encryption,
                   bool pageLevelLocking, bool transactSupport)
    : mProcess(::getpid()),
      mEncryptionInfo(encryption ? std::make_unique<HBEncryptionInfo>(*encryption)
                                 : std::make_unique<HBEncryptionInfo>()),
      mMultithreadedAccess(multithreadedAccess),
      mPageLevelLocking(pageLevelLocking),
      mTransactSupport(UsesLog(pageLevelLocking, transactSupport)) {
  if (!encryption) mEncryptionInfo->GenerateForThisProcess();
  sEngine = this;
  EngineEventSender::Accept(true);
  mCache = std::make_unique<HCacheMgr>(cacheSizeKB, multithreadedAccess);
  GetGlobalTempFile();  // without it the engine still serves all others
  mUnusedPosition = HBTree::Get().NewTempPosition();
  mOpTracing = HBTree::Get().ReadTraceConfiguration();
  MemoryReserve::Install();
  // Static objects that have files may end before what was registered at the first start. But exit() begins with the objects of its thread, and
  // what it interrupts is mostly the work of this one.
  static thread_local struct End {
    ~End() {
      if (LockOrder::HasFile() || InterruptedEngine::IsThere()) FlushAtExit();
    }
  } end;
  static_cast<void>(end);
}

HBEngine::~HBEngine() {
  mCache->FlushPages(0, true);
  HBTree::Get().DeletePosition(mUnusedPosition);
  mTempFile = nullptr;
  mTempFiles.clear();
  // Temporary files of those who have not let go of them yet.
  mFiles.ForEach([](HBFile* file) {
    static_cast<void>(file->Close());
    return true;
  });
  mCache.reset();
  MemoryReserve::Remove();
  EngineEventSender::Accept(false);
  sEngine = nullptr;
}

HBFile* HBEngine::GetGlobalTempFile() {
  HBFile* const file = mTempFile;
  if (file && file->IsOpen()) return file;
  // Outside of the mutex, since it takes a storage lock, which somebody may have who waits for the mutex.
  auto made = std::make_unique<HBFile>();
  bool const isOpen = made->CreateOpen(nullptr, mEncryptionInfo.get()) == 0;
  std::lock_guard const lock(mTempFilesMutex);
  if (mTempFile != file) return mTempFile;
  if (!isOpen && file) return file;
  mTempFile = made.get();
  mTempFiles.push_back(std::move(made));
  return mTempFile;
}

void HBEngine::GrabHBAM(Thread* thread) {
  if (!mPageLevelLocking) mHBAMLock.Grab(thread);
}

void HBEngine::ReleaseHBAM() {
  if (!mPageLevelLocking) mHBAMLock.Release();
}

bool HBEngine::SearchForFile(unistring const& name, UniversalPath& path) {
  bool found = false;
  mFiles.ForEach([&](HBFile* file) {
    if (!file->GetSharingFlag() || file->GetPath().GetBasename() != name) return true;
    path = file->GetPath();
    found = true;
    return false;
  });
  return found;
}

bool HBEngine::IsFileOpen(UniversalPath const& path) {
  bool found = false;
  mFiles.ForEach([&](HBFile* file) {
    found = file->IsOpen() && file->GetPath() == path;
    return !found;
  });
  return found;
}

std::vector<HBFile*> HBEngine::HoldChangedFiles() {
  std::vector<HBFile*> files;
  mFiles.ForEach([&](HBFile* file) {
    if (file->BeginFlush()) files.push_back(file);
    return true;
  });
  return files;
}

void HBEngine::UseEach(std::vector<HBFile*> const& files, std::function<void(HBFile&)> const& use) {
  struct LetGo {
    void operator()(HBFile* file) const { file->LetGo(); }
  };
  for (HBFile* const noted : files) {
    std::unique_ptr<HBFile, LetGo> held;
    mFiles.ForEach([&](HBFile* file) {
      if (file != noted) return true;
      file->Keep();
      held.reset(file);
      return false;
    });
    if (held) use(*held);
  }
}

void HBEngine::SyncFiles() {
  std::vector<HBFile*> files;
  mFiles.ForEach([&](HBFile* file) {
    if (file->GetHBType() == HBFile::kCurrentFormat && file->IsOpen()) files.push_back(file);
    return true;
  });
  // A file whose flush fails reports it when it is closed.
  UseEach(files, [](HBFile& file) { static_cast<void>(file.File::Flush(false)); });
}

void HBEngine::DumpHBAMInfo() const { mCache->DumpCacheInfo(); }

}  // namespace Velmar
