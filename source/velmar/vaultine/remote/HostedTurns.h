#pragma once

#include "support/MemoryReserve.h"
#include "vaultine/remote/HostedCopy.h"

namespace Velmar {

// While a thread brings or edits something it can't follow what comes along with the host's answers. Others wait for that, and for ever if
// it were broken off.
class HostedCopy::OwnWork {
public:
  OwnWork() noexcept { BeginOwnWork(); }
  ~OwnWork() { EndOwnWork(); }
  OwnWork(OwnWork const&) = delete;
  OwnWork& operator=(OwnWork const&) = delete;
  // What comes while it follows the first waits for its turn: others may go on for long.
  static bool WillFollow() noexcept;

private:
  MemoryReserve const mReserve;
};

// Editors go first, but one may follow the other for as long as somebody edits definitions at the host. So each of them lets those
// begin who waited before the last one ended.
template <class IsReady>
void HostedCopy::WaitForTurn(std::unique_lock<std::mutex>& lock, IsReady const& isReady) {
  std::uint64_t const ended = mEndedEdits;
  ++mWaitingOthers;
  if (!isReady(MayBegin())) LeaveOwn();
  mChanged.wait(lock, [&] { return isReady(MayBegin() || (mEdits == 0 && mEndedEdits != ended)); });
  --mWaitingOthers;
  if (mEndedEdits != ended && --mFirstOthers == 0) mChanged.notify_all();
}

}  // namespace Velmar
