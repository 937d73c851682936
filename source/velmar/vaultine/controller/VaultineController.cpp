#include "VaultineController.h"

#include "DBCalcScan.h"
#include "DBResource.h"
#include "support/Debug.h"
#include "support/Thread.h"
#include "vaultine/calc/DBFormulas.h"
#include "vaultine/cursors/DBCursors.h"
#include "vaultine/files/DBFiles.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

VaultineController* VaultineController::sEngineController = nullptr;

VaultineController::VaultineController() {
  sEngineController = this;
  Thread::InitializeSupport();
}

VaultineController::~VaultineController() {
  VaultineController::Shutdown();
  Thread::ShutdownSupport();
  sEngineController = nullptr;
}

void VaultineController::Start(bool multithreadedAccess, std::uint32_t cacheSizeKB, HBEncryptionInfo const* encryption, bool pageLevelLocking,
                               bool transactSupport) {
  if (mIsStarted) return;
  bool const isForced = gDebugger.HasExtraFlag("pageLevelLockingOnDebugOnly");
  DebugPrint(14) << "VaultineController::Start with pageLevelLocks: " << (pageLevelLocking || isForced) << ", oldFlag: " << pageLevelLocking;
  HBEngine::Startup(multithreadedAccess, cacheSizeKB, encryption, pageLevelLocking || isForced, transactSupport);
  static_cast<void>(DBResource::OpenResource());  // without it errors have numbers, but no words
  DBCalcScan::Setup();
  InstallFormulas();
  InstallFiles();
  InstallCursors();
  mLockMgr = std::make_unique<DBLockMgr>();
  mIsStarted = true;
}

void VaultineController::Shutdown() {
  SetQuitting();
  if (!mIsStarted) return;
  mLockMgr->Shutdown();
  mLockMgr.reset();
  DBCalcScan::UnSetup();
  DBResource::CloseResource();
  HBEngine::Shutdown();
  mIsStarted = false;
}

}  // namespace Velmar
