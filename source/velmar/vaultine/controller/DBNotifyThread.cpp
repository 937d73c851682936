#include "vaultine/controller/DBNotifyThread.h"

#include "DBNotifications.h"
#include "support/Locks.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

// Tells who waits that the queue has come this far: by being deleted, handled or not.
class VaultineController::DBNotifyThread::SignalMsg : public Msg {
public:
  explicit SignalMsg(std::shared_ptr<Semaphore> passed) : Msg(kMarker), mPassed(std::move(passed)) {}
  ~SignalMsg() override { mPassed->V(); }

private:
  std::shared_ptr<Semaphore> const mPassed;
};

void VaultineController::DBNotifyThread::Forward(std::unique_ptr<DBMesg> message) {
  constexpr std::uint32_t kEnoughCalls = 4;  // each of them delivers all that waits
  mPending.AddMessage(std::move(message));
  if (GetMyMsgQ()->Count() < kEnoughCalls) GetMyMsgQ()->PostNewMsg(kDeliver);
}

bool VaultineController::DBNotifyThread::WaitUntilForwarded(std::int32_t milliseconds) {
  auto const passed = std::make_shared<Semaphore>();
  GetMyMsgQ()->PostMsg(new SignalMsg(passed));
  return passed->P(milliseconds);
}

void VaultineController::DBNotifyThread::Main() {
  for (;;) {
    std::unique_ptr<Msg> const message(GetMyMsgQ()->GetMsg());
    SharingLockHolder const noFork(HCacheMgr::GetFlushLock(), SharingLockHolder::kShared);
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    if (message->GetCode() == kQuit) return;
    mPending.ProcessMessages(
        [](DBSession*, DBMesg& notification) {
          // Those for guests on other machines go out on their connections, never through here.
          if (!notification.SendTo().GetConnection()) DBNotifications::LocalSendMesg(notification);
          return true;
        },
        nullptr);
  }
}

void VaultineController::DBNotifyThread::Stop() {
  GetMyMsgQ()->PostNewMsg(kQuit);
  Wait();
  while (std::unique_ptr<Msg>(GetMyMsgQ()->TryGetMsg())) {
  }
  while (mPending.GetMessageW()) {
  }
}

}  // namespace Velmar
