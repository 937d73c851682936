#include "vaultine/controller/PlugInIdleThread.h"

#include "DBPlugIn.h"
#include "support/MemoryReserve.h"

namespace Velmar {

PlugInIdleThread::PlugInIdleThread() {
  SetName(u"PlugInIdleThread");
  SetStackSize(kMaxMainStackSize);  // they may evaluate formulas
}

// However long they take there is time between two calls: a plug-in can't be disabled or exchanged during one.
void PlugInIdleThread::Main() {
  constexpr std::uint8_t kWhenNothingHappens = 4;
  constexpr std::int32_t kBetween = 1000;
  do {
    MemoryReserve const reserve;  // this thread has nobody to tell
    DBPlugIn::IdleAll(kWhenNothingHappens, 0);
  } while (!mQuitting.P(kBetween));
  mEnded.V();
}

void PlugInIdleThread::Stop(std::unique_ptr<PlugInIdleThread> thread) {
  constexpr std::int32_t kPatience = 3000;
  thread->SetTerminated(true);
  thread->mQuitting.V();
  if (!thread->mEnded.P(kPatience)) static_cast<void>(thread.release());
}

}  // namespace Velmar
