#include "VaultineController.h"

#include <cassert>
#include <new>
#include <utility>

#include "DBCalc.h"
#include "DBCalcScan.h"
#include "DBData.h"
#include "DBNotifications.h"
#include "DBResource.h"
#include "DBSession.h"
#include "HBTranLogManagerMain.h"
#include "ODBCConnection.h"
#include "RCNetworkStack.h"
#include "network/orb/QNSSLContext.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/DiskCache.h"
#include "support/MemoryReserve.h"
#include "support/Random.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/calc/DBFormulas.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/containers/DBContainers.h"
#include "vaultine/controller/DBBackgroundThread.h"
#include "vaultine/controller/DBNotifyThread.h"
#include "vaultine/extsources/DBDataSources.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/index/DBIndexes.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/plugins/DBPlugIns.h"
#include "vaultine/records/DBCursors.h"
#include "vaultine/remote/Hosts.h"
#include "vaultine/sessions/DBSessions.h"
#include "vaultine/sql/Sql.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

constexpr std::uint64_t kMostCachedInMemory = 128 << 20;
constexpr std::uint64_t kMostCachedOnDisk = std::uint64_t{2} << 30;

void Forward(DBMesg const& message) {
  VaultineController::sEngineController->ForwardMesg(std::make_unique<DBMesg>(message));
}
std::uint32_t CountPending() { return VaultineController::sEngineController->GetSendMesgCount(); }
bool QueueJob(std::unique_ptr<DeferredJob> job) {
  return VaultineController::sEngineController->QueueDeferredJob(std::move(job));
}

}  // namespace

VaultineController* VaultineController::sEngineController = nullptr;

VaultineController::VaultineController()
    : mBackgroundThread(std::make_unique<DBBackgroundThread>()),
      mNotifyThread(std::make_unique<DBNotifyThread>()),
      mNetwork(std::make_unique<RCNetworkStack>(mBackgroundThread->GetMyMsgQ())) {
  assert(!sEngineController);
  sEngineController = this;
  Thread::InitializeSupport();
}

VaultineController::~VaultineController() {
  // The threads are the parent's, and to destroy what they wait for would take for ever.
  if (HBEngine::IsForked() || HBEngine::IsLeftAsItIs()) {
    VaultineController::Shutdown();
    static_cast<void>(mBackgroundThread.release());
    static_cast<void>(mNotifyThread.release());
    static_cast<void>(mNetwork.release());
    static_cast<void>(mLockMgr.release());
    return;
  }
  VaultineController::Shutdown();
  Thread::ShutdownSupport();
  sEngineController = nullptr;
}

bool VaultineController::Start(bool multithreadedAccess, std::uint32_t cacheSizeKB,
                               HBEncryptionInfo const* encryption, bool pageLevelLocking,
                               bool transactSupport) {
  if (mStarted) return true;
  bool const lockPages = pageLevelLocking || gDebugger.HasExtraFlag("pageLevelLockingOnDebugOnly");
  DebugPrint(14) << "VaultineController::Start with pageLevelLocks: " << int{lockPages}
                 << ", oldFlag: " << int{pageLevelLocking};
  try {
    // Who undoes a start asks for the names of all functions, and those that came later would stay unknown.
    InstallCalcFunctions();
    HBEngine::Startup(multithreadedAccess, cacheSizeKB, encryption, lockPages, transactSupport);
  } catch (std::bad_alloc const&) {
    return false;
  }
  HBTranLogManagerMain::Install();
  HBEngine::sEngine->SetNetworkStack(mNetwork.get());
  mQuitting = false;
  try {
    // Where there can be no log, commits wait for a flush instead.
    if (HBEngine::sEngine->TransactSupport()) static_cast<void>(HBTranLogManagerMain::instance().Startup());
    mStarted = StartServices();
  } catch (std::bad_alloc const&) {
  }
  if (!mStarted) StopServices();
  return mStarted;
}

bool VaultineController::StartServices() {
  // Without its texts the engine is silent, but it serves its files.
  if (!DBResource::OpenResource()) DebugPrint(2) << "VaultineController::Start found no texts.";
  DBCalcScan::Setup();
  InstallFormulas();
  InstallPlugIns();
  InstallSessions();
  InstallIndexes();
  InstallCursors();
  InstallContainers();
  InstallFinds();
  InstallDataSources();
  InstallHosts();
  VQL::InstallSql();
  if (std::int64_t seed = 0; Random::Bytes(&seed, sizeof seed)) DBCalc::SetRandSeed(seed);
  DBData::InitTempBufferPool();
  mLockMgr = std::make_unique<DBLockMgr>();
  if (!mBackgroundThread->StartJobs() || !mNotifyThread->Start()) return false;
  DBSession::SetJobQueue(&QueueJob);
  DBNotifications::SetForwarder(&Forward, &CountPending);
  if (!gSharedCacheManager) {
    Directory folder = Directory::GetDirectory(9);
    folder.SetToChild(u"Quenlar/ContainerCache");
    static_cast<void>(folder.CreateIfNotExists());  // without one it keeps what needs no file
    gSharedCachePath = folder.GetPath().GetCommandLineFormat();
    gSharedCacheManager = new DiskCache(kMostCachedInMemory, kMostCachedOnDisk);
  }
  return true;
}

void VaultineController::SetQuitting() noexcept {
  mQuitting = true;
  if (mLockMgr) mLockMgr->SetQuitting();
}

namespace {

// Objects that outlive the engine, such as file users in static variables, give back their locks when they
// go.
void KeepForLatecomers(std::unique_ptr<DBLockMgr> stopped) {
  static auto* const last = new std::unique_ptr<DBLockMgr>;
  stopped->Shutdown();
  *last = std::move(stopped);
}

}  // namespace

// Undoes a start, however far it came.
void VaultineController::StopServices() {
  if (mLockMgr) {
    mLockMgr->SetQuitting();
    mLockMgr->KillAllLocks();  // jobs may wait for those of someone who does not come back
  }
  DBSession::SetJobQueue(nullptr);
  DBNotifications::SetForwarder(nullptr);
  mNotifyThread->Stop();
  mBackgroundThread->Stop();
  QNODBC::ODBCConnection::Shutdown();
  if (mLockMgr) KeepForLatecomers(std::move(mLockMgr));
  DBCalcScan::UnSetup();
  DBResource::CloseResource();
  DBData::ClearCachedTempBuffers();
  delete std::exchange(gSharedCacheManager, nullptr);
  static_cast<void>(mNetwork->Uninitialize());
  HBTranLogManagerMain::instance().Shutdown();
  HBEngine::sEngine->SetNetworkStack(nullptr);
  HBEngine::Shutdown();
}

bool VaultineController::SetSSLContext(unistring const& folder, unistringSecure const& keyPassphrase,
                                       QNSSLContext const** context) {
  bool const isWhole = folder.empty() || folder.ends_with(kCharPathSeparator);  // none isn't that of the disk
  unistring const separator(isWhole ? 0 : 1, kCharPathSeparator);
  return QNSSLContext::SetUp(Directory(UniversalPath(folder + separator)), keyPassphrase, context);
}

void VaultineController::Shutdown() {
  MemoryReserve const reserve;  // it comes with the end of the program, too, which can't fail
  if (HBEngine::IsLeftAsItIs()) return;
  if (HBEngine::IsForked()) return DBSession::CloseFiles();
  // What an application still has open loses nothing, and is closed from then on.
  if (mStarted) DBSharing::Get().Stop();
  if (mStarted) DBSession::CloseFiles();
  SetQuitting();
  if (!mStarted) return;
  StopServices();
  mStarted = false;
}

// --- Jobs --------------------------------------------------------------------------------------------------

bool VaultineController::QueueDeferredJob(std::unique_ptr<DeferredJob> job) {
  return mBackgroundThread->QueueJob(std::move(job));
}
bool VaultineController::IsDeferredJobThread() const {
  return Thread::CurrentThread() == mBackgroundThread.get();
}

// --- Notifications -----------------------------------------------------------------------------------------

void VaultineController::ForwardMesg(std::unique_ptr<DBMesg> message) {
  mNotifyThread->Forward(std::move(message));
}
std::uint32_t VaultineController::GetSendMesgCount() const { return mNotifyThread->CountMessages(); }

DBError VaultineController::WaitForNotificationFowarding() {
  constexpr std::int32_t kLongest = 1000;
  return mNotifyThread->WaitUntilForwarded(kLongest) ? 0 : kErrorRetry;
}

}  // namespace Velmar
