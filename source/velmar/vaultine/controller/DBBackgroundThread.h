#pragma once

#include "VaultineController.h"
#include "support/Thread.h"

namespace Velmar {

// The engine's housekeeping, once a second. The controller starts and stops it.
class VaultineController::DBBackgroundThread : public Thread {
public:
  DBBackgroundThread() { SetName(u"DBBackgroundThread"); }

  void Stop();

private:
  enum : std::int32_t { kQuit = 100, kTick = 502, kCollectLocks = 505 };

  void Main() override;
  void OnTick();
  void CollectLocks();

  std::uint32_t mTicksSinceCollection = 0;
  std::int32_t mCloseCountAtCollection = 0;
};

}  // namespace Velmar
