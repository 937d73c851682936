#pragma once

#include <deque>
#include <mutex>
#include <optional>

#include "DeferredJob.h"
#include "VaultineController.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/controller/PlugInIdleThread.h"

namespace Velmar {

// The engine's housekeeping, once a second, and the jobs of sessions, which a few threads of its own perform.
// Tools have no such threads: there the jobs run on this one, and its other work is done whenever they ask
// whether to go on. The controller starts and stops it.
class VaultineController::DBBackgroundThread : public Thread, public TaskHandler {
public:
  DBBackgroundThread();

  bool StartJobs();  // with the thread
  void Stop();       // once all jobs that it has taken are done

  // Any thread. False once it stops; the job is then gone.
  bool QueueJob(std::unique_ptr<DeferredJob> job);

private:
  enum : std::int32_t { kQuit = 100, kTick = 502, kJob = 504, kCollectLocks = 505 };
  class DeferredJobRequest;
  class DeferredJobTask;

  void Main() override;
  bool Continue(Task& task) override;
  void Handle(std::unique_ptr<Msg> message);
  void OnTick();
  void GivePlugInsTime();
  void CollectLocks();

  std::mutex mTakingMutex;
  bool mTakesJobs = false;

  // The thread's own.
  std::optional<Timer> mTimer;
  std::unique_ptr<PlugInIdleThread> mPlugIns;  // null until one wants time
  std::deque<std::unique_ptr<DeferredJob>> mJobs;
  bool mQuitting = false;
  bool mIsHandling = false;
  std::uint32_t mTicksSinceCollection = 0;
  std::int32_t mCloseCountAtCollection = 0;
};

}  // namespace Velmar
