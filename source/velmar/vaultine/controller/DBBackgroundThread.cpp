#include "vaultine/controller/DBBackgroundThread.h"

#include <utility>

#include "DBPlugIn.h"
#include "DBSession.h"
#include "support/ApplicationInfo.h"
#include "support/MemoryReserve.h"
#include "support/Workers.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/remote/Hosts.h"

namespace Velmar {

class VaultineController::DBBackgroundThread::DeferredJobRequest : public Msg {
public:
  explicit DeferredJobRequest(std::unique_ptr<DeferredJob> job) : Msg(kJob), mJob(std::move(job)) {}
  std::unique_ptr<DeferredJob> TakeJob() { return std::move(mJob); }

private:
  std::unique_ptr<DeferredJob> mJob;
};

class VaultineController::DBBackgroundThread::DeferredJobTask : public ParallelMultiTaskHandler::Task {
public:
  explicit DeferredJobTask(std::unique_ptr<DeferredJob> job) : mJob(std::move(job)) {}
  Error Run() override {
    DBSession::PerformDeferredJob(std::move(mJob));
    return 0;
  }

private:
  std::unique_ptr<DeferredJob> mJob;
};

VaultineController::DBBackgroundThread::DBBackgroundThread() {
  SetName(u"DBBackgroundThread");
  SetStackSize(kMaxMainStackSize);  // jobs evaluate formulas
  SetTaskHandler(this);
}

// --- Calls of other threads --------------------------------------------------------------------------------

bool VaultineController::DBBackgroundThread::StartJobs() {
  mQuitting = false;
  if (!Start()) return false;
  std::lock_guard const lock(mTakingMutex);
  return mTakesJobs = true;
}

bool VaultineController::DBBackgroundThread::QueueJob(std::unique_ptr<DeferredJob> job) {
  std::lock_guard const lock(mTakingMutex);
  if (mTakesJobs) GetMyMsgQ()->PostMsg(new DeferredJobRequest(std::move(job)));
  return mTakesJobs;
}

void VaultineController::DBBackgroundThread::Stop() {
  {
    std::lock_guard const lock(mTakingMutex);
    mTakesJobs = false;
    GetMyMsgQ()->PostNewMsg(kQuit);  // behind every job
  }
  Wait();
  while (std::unique_ptr<Msg>(GetMyMsgQ()->TryGetMsg())) {
  }
}

// --- The thread --------------------------------------------------------------------------------------------

void VaultineController::DBBackgroundThread::Main() {
  constexpr unsigned kWorkers = 5;
  std::optional<MemoryReserve::Patience> patience(std::in_place);  // this thread has nobody to tell
  int const application = ApplicationInfo::GetApplicationType();
  bool const isTool = application == ApplicationInfo::kTool || application == ApplicationInfo::kOtherTool;
  ParallelMultiTaskHandler workers(kWorkers);
  bool const hasWorkers = !isTool && workers.Run() == 0;
  mTimer.emplace(1, kTick);
  while (!mQuitting) {
    patience.reset();  // the reserve is filled again
    std::unique_ptr<Msg> message(GetMyMsgQ()->GetMsg());
    patience.emplace();
    Handle(std::move(message));
    while (!mJobs.empty()) {
      std::unique_ptr<DeferredJob> job = std::move(mJobs.front());
      mJobs.pop_front();
      if (hasWorkers) {
        // It only fails once they have ended, which is below.
        static_cast<void>(workers.PostTask(std::make_unique<DeferredJobTask>(std::move(job))));
      } else {
        DBSession::PerformDeferredJob(std::move(job));
      }
    }
  }
  workers.WaitForFinish();
  if (mPlugIns) PlugInIdleThread::Stop(std::move(mPlugIns));
  mTimer.reset();
}

// A job on this thread asks now and then. One message at a time, and none within another.
bool VaultineController::DBBackgroundThread::Continue(Task&) {
  if (!mQuitting && !mIsHandling) {
    if (std::unique_ptr<Msg> message{GetMyMsgQ()->TryGetMsg()}) Handle(std::move(message));
  }
  return !mQuitting;
}

void VaultineController::DBBackgroundThread::Handle(std::unique_ptr<Msg> message) {
  MemoryReserve::Patience const patience;  // jobs have none, and a tick that is broken off would be the last
  mIsHandling = true;
  switch (message->GetCode()) {
    case kQuit:
      mQuitting = true;
      break;
    case kTick:
      OnTick();
      break;
    case kJob:
      mJobs.push_back(static_cast<DeferredJobRequest&>(*message).TakeJob());
      break;
    case kCollectLocks:
      CollectLocks();
      break;
  }
  mIsHandling = false;
}

void VaultineController::DBBackgroundThread::OnTick() {
  constexpr std::uint32_t kMostTicks = 200;
  // A file that was closed can leave requests for its locks behind.
  if (++mTicksSinceCollection >= kMostTicks || DBFileUser::sCloseCount != mCloseCountAtCollection)
    CollectLocks();
  Silence::EndLong();
  TickHosts();
  GivePlugInsTime();
  mTimer->SetTilTriggerTime(1);
}

void VaultineController::DBBackgroundThread::GivePlugInsTime() {
  if (mPlugIns || !DBPlugIn::HasIdlers()) return;
  auto thread = std::make_unique<PlugInIdleThread>();
  if (thread->Start()) mPlugIns = std::move(thread);
}

void VaultineController::DBBackgroundThread::CollectLocks() {
  mTicksSinceCollection = 0;
  mCloseCountAtCollection = DBFileUser::sCloseCount;
  DBLockMgr::Get().GarbageCollect();
}

}  // namespace Velmar
