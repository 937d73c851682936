#include "vaultine/tranlog/TLThread.h"

#include "support/MemoryReserve.h"
#include "support/MsgQ.h"

namespace Velmar {

namespace {
enum : int { kEnd = 0, kWork = 1 };
}

TLThread::~TLThread() {
  mThread.GetMyMsgQ()->PostNewMsg(kEnd);
  mThread.Wait();
}

void TLThread::Wakeup() { mThread.GetMyMsgQ()->PostNewMsg(kWork); }

void TLThread::Worker::Main() {
  std::shared_ptr<MsgQ> const queue = GetMyMsgQ();
  while (std::unique_ptr<Msg>(queue->GetMsg())->GetCode() != kEnd) {
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    mWork();
  }
}

}  // namespace Velmar
