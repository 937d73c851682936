#pragma once

#include "VaultineController.h"
#include "support/Thread.h"
#include "vaultine/frame/DBMesg.h"

namespace Velmar {

// Hands notifications to the sessions that they are for, so that whoever changes a record does not do the
// work of all who look at it. Any thread forwards; the controller starts and stops it.
class VaultineController::DBNotifyThread : public Thread {
public:
  DBNotifyThread() { SetName(u"DBNotifyThread"); }

  void Stop();  // what has not been delivered by then is dropped

  void Forward(std::unique_ptr<DBMesg> message);
  std::uint32_t CountMessages() const { return mPending.CountMessages(); }
  bool WaitUntilForwarded(std::int32_t milliseconds);

private:
  enum : std::int32_t { kQuit = 100, kDeliver = 501, kMarker = 507 };
  class SignalMsg;

  void Main() override;

  DBMesgList mPending;
};

}  // namespace Velmar
