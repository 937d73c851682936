#pragma once

#include <memory>

#include "support/Locks.h"
#include "support/Thread.h"

namespace Velmar {

// Gives plug-ins time when nothing happens. One that doesn't return from that keeps only this thread.
class PlugInIdleThread : public Thread {
public:
  PlugInIdleThread();

  // Waits for the end of a call for some seconds, and then leaves the thread to it.
  static void Stop(std::unique_ptr<PlugInIdleThread> thread);

private:
  void Main() override;

  Semaphore mQuitting;
  Semaphore mEnded;
};

}  // namespace Velmar
