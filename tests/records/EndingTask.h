#pragma once

#include <unistd.h>

#include <csignal>

#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

// Ends its process after so many steps of what its thread does, once all files have what was done so far.
struct EndingTask : TaskHandler {
  explicit EndingTask(int steps) : left(steps) { Thread::CurrentThread()->SetTaskHandler(this); }
  bool Continue(Task&) override {
    ::usleep(5'000);  // the next step is a moment later, and so asks again
    if (left-- > 0) return true;
    HBEngine::sEngine->GetCacheMgr()->FlushPages(0, true);
    ::raise(SIGKILL);
    return false;
  }
  int left;
};

}  // namespace Velmar
