#include "vaultine/controller/DBBackgroundThread.h"

#include "DBFileUser.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

void VaultineController::DBBackgroundThread::Main() {
  Timer timer(1, kTick);
  for (;;) {
    std::unique_ptr<Msg> const message(GetMyMsgQ()->GetMsg());
    switch (message->GetCode()) {
      case kQuit: return;
      case kTick:
        OnTick();
        timer.SetTilTriggerTime(1);
        break;
      case kCollectLocks: CollectLocks(); break;
    }
  }
}

// NOT BUILT YET: keeping the connections of guests alive, the host's own session, plug-ins, and logins to external sources.
void VaultineController::DBBackgroundThread::OnTick() {
  constexpr std::uint32_t kMostTicks = 200;
  // A file that was closed can leave requests for its locks behind.
  if (++mTicksSinceCollection >= kMostTicks || DBFileUser::sCloseCount != mCloseCountAtCollection) CollectLocks();
}

void VaultineController::DBBackgroundThread::CollectLocks() {
  mTicksSinceCollection = 0;
  mCloseCountAtCollection = DBFileUser::sCloseCount;
  DBLockMgr::Get().GarbageCollect();
}

void VaultineController::DBBackgroundThread::Stop() {
  GetMyMsgQ()->PostNewMsg(kQuit);
  Wait();
  while (std::unique_ptr<Msg>(GetMyMsgQ()->TryGetMsg())) {
  }
}

}  // namespace Velmar
