#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <optional>
#include <string>

#include "../support/TestFolder.h"
#include "DBCalcScan.h"
#include "DBResource.h"
#include "DBSession.h"
#include "support/Thread.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/calc/DBFormulas.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/sessions/DBSessions.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// The engine up to its files and sessions, and a folder for them.
class Engine {
public:
  explicit Engine(std::string const& folder = {}) : mFolder(folder) {
    if (folder.empty()) mFolder = mOwnFolder.emplace().GetPath();
    Thread::InitializeSupport();
    HBEngine::Startup(true, 16384, nullptr, false, false);
    if (!DBResource::OpenResource()) std::abort();
    InstallCalcFunctions();
    DBCalcScan::Setup();
    InstallFormulas();
    InstallSessions();
    mLocks = std::make_unique<DBLockMgr>();
  }
  ~Engine() {
    DBSharing::Get().Stop();
    mLocks.reset();
    DBCalcScan::UnSetup();
    DBResource::CloseResource();
    HBEngine::Shutdown();
    Thread::ShutdownSupport();
  }
  UniversalPath GetPath(std::string const& name = "Shop.jkd12") const {
    return UniversalPath(unistring::FromUTF8(mFolder + "/" + name));
  }

private:
  std::string mFolder;
  std::optional<TestFolder> mOwnFolder;
  std::unique_ptr<DBLockMgr> mLocks;
};

// Before the engine of a fixture, it has one lock for all files: as an application starts it that has one thread.
struct EngineForOneThread {
  EngineForOneThread() { HBEngine::Startup(false, 16384, nullptr, false, false); }
  ~EngineForOneThread() { HBEngine::Shutdown(); }
};

}  // namespace Velmar
