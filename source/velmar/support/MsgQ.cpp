#include "support/MsgQ.h"

namespace Velmar {

MsgQ::~MsgQ() {
  for (Msg* message : mMessages) delete message;
}

void MsgQ::PostMsg(Msg* message) {
  // Signalled under the mutex: the receiver may drop the queue as soon as it has the message.
  std::lock_guard lock(mMutex);
  mMessages.push_back(message);
  mPosted.notify_one();
}

Msg* MsgQ::GetMsg() {
  std::unique_lock lock(mMutex);
  mPosted.wait(lock, [this] { return !mMessages.empty(); });
  Msg* const message = mMessages.front();
  mMessages.pop_front();
  return message;
}

Msg* MsgQ::TryGetMsg() {
  std::lock_guard lock(mMutex);
  if (mMessages.empty()) return nullptr;
  Msg* const message = mMessages.front();
  mMessages.pop_front();
  return message;
}

std::uint32_t MsgQ::Count() const {
  std::lock_guard lock(mMutex);
  return static_cast<std::uint32_t>(mMessages.size());
}

}  // namespace Velmar
