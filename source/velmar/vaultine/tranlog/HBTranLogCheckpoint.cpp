#include "vaultine/tranlog/HBTranLogCheckpoint.h"

#include "support/MsgQ.h"
#include "support/Thread.h"
#include "vaultine/tranlog/HBTranLogManagerMain.h"

namespace Velmar {

class HBTranLogCheckpoint::TLCheckpointThread : public Thread {
public:
  enum : int { kEnd = 0, kCheck = 1 };

  explicit TLCheckpointThread(HBTranLogManagerMain& log) : mLog(log) {}
  unistring GetName() const override { return u"TLCheckpointThread"; }

protected:
  void Main() override {
    std::shared_ptr<MsgQ> const queue = GetMyMsgQ();
    for (;;) {
      std::unique_ptr<Msg> const message(queue->GetMsg());
      if (message->GetCode() == kEnd) return;
      mLog.Checkpoint();
    }
  }

private:
  HBTranLogManagerMain& mLog;
};

HBTranLogCheckpoint::HBTranLogCheckpoint(HBTranLogManagerMain& log)
    : mThread(std::make_unique<TLCheckpointThread>(log)) {
  static_cast<void>(mThread->Start());  // without it a full log makes its own room
}

HBTranLogCheckpoint::~HBTranLogCheckpoint() {
  mThread->GetMyMsgQ()->PostNewMsg(TLCheckpointThread::kEnd);
  mThread->Wait();
}

void HBTranLogCheckpoint::Wakeup() { mThread->GetMyMsgQ()->PostNewMsg(TLCheckpointThread::kCheck); }

}  // namespace Velmar
