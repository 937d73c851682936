#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "support/Export.h"

namespace Velmar {

class DBLockMgr;
class HBEncryptionInfo;

// Starts and stops the engine. An application makes one, before anything else of the engine and on the thread that also
// destroys it; sessions and files must be gone by then.
class VELMAR_EXPORT VaultineController {
public:
  VaultineController();
  virtual ~VaultineController();
  VaultineController(VaultineController const&) = delete;
  VaultineController& operator=(VaultineController const&) = delete;

  // The cache holds pages of all files. Without information about encryption new files are not encrypted.
  virtual void Start(bool multithreadedAccess, std::uint32_t cacheSizeKB, HBEncryptionInfo const* encryption, bool pageLevelLocking,
                     bool transactSupport);
  virtual void Shutdown();

  static std::uint32_t GetEngineBuildNumber() noexcept { return 378649; }
  void SetQuitting() noexcept { mIsQuitting.store(true, std::memory_order_relaxed); }  // long work may end early
  bool IsQuitting() const noexcept { return mIsQuitting.load(std::memory_order_relaxed); }
  DBLockMgr* GetLockMgr() const noexcept { return mLockMgr.get(); }

  static VaultineController* sEngineController;

private:
  std::unique_ptr<DBLockMgr> mLockMgr;
  bool mIsStarted = false;
  std::atomic<bool> mIsQuitting{false};
};

}  // namespace Velmar
