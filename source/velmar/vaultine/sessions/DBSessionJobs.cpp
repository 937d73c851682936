#include <algorithm>
#include <chrono>
#include <new>

#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DeferredJob.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

// A session has one job at work at a time: from the moment it is queued for the engine's threads until those
// whom it concerns have been told. The others wait, and the newest is next, since it is for what the user
// looks at now. A job that failed is kept for a while, so that its work is not tried again at once.

namespace {

constexpr std::uint32_t kSecondsOfFailure = 30;

// Whose job the thread is at: it must never wait for itself.
constinit thread_local DBSession const* sOwnSession = nullptr;

}  // namespace

void DBSession::WaitForJob(std::unique_lock<std::mutex>& lock, std::function<bool()> const& isDone) {
  if (HBEngine::IsForked()) {  // the thread that has it is the parent's
    mRunningJob = nullptr;
    mJobHasThread = false;
    mJobFile.reset();
  }
  while (!mJobEnded.wait_for(lock, std::chrono::milliseconds(10), isDone)) {
    lock.unlock();
    DoWhatJobsAskFor();
    lock.lock();
  }
}

// --- On the engine's threads -------------------------------------------------------------------------------

void DBSession::PerformDeferredJob(std::unique_ptr<DeferredJob> job) {
  SharingLockHolder const noFork(HCacheMgr::GetFlushLock(), SharingLockHolder::kShared);
  DBSession* session = nullptr;
  sSessionList.ForEach([&](DBSession* candidate) {
    if (candidate->mSessionId != job->GetSessionID()) return true;
    {
      std::lock_guard const lock(candidate->mJobsMutex);
      if (candidate->mRunningJob == job.get()) {
        session = candidate;
        session->mJobHasThread = true;  // from now on the session does not end without it
        return false;
      }
    }
    // One that was dropped meanwhile has an error. This one an application has given to the engine itself.
    if (job->GetError() == 0) static_cast<void>(candidate->AddDeferredJob(std::move(job)));
    return false;
  });
  if (!session) return;

  sOwnSession = session;
  try {
    MemoryReserve::Pause const untilItsEnd;  // it may take any amount
    DBSessionInfo::Get().sessionId = session->mSessionId;
    if (std::shared_ptr<DBFileUser> const fileUser = session->GetFileUserRefFromID(job->GetSerialNumber()))
      job->Perform(*fileUser);
  } catch (std::bad_alloc const&) {  // it would end the process
    job->SetError(kErrorOutOfMemory);
  } catch (...) {  // so would the application's own
    job->SetError(kErrorPlugInFailed);
  }
  session->DeferredJobFinished(std::move(job));
  sOwnSession = nullptr;
}

void DBSession::DeferredJobFinished(std::unique_ptr<DeferredJob> job) {
  MemoryReserve const reserve;  // the session has no other job, nor an end, before all of this is done
  std::int32_t const fileSerial = job->GetSerialNumber();
  std::vector<JobNotifier> notifiers;
  {
    std::lock_guard const lock(mJobsMutex);
    mRunningJob = nullptr;
    notifiers = job->GetNotifiers();
    job->ReleaseBlockers();
    job->SetNotified();
    if (job->GetError() != 0) mFailedJobs.push_back(std::move(job));
  }
  job.reset();
  for (JobNotifier const& notifier : notifiers) notifier.Notify(mSessionId, fileSerial);

  std::lock_guard const lock(mJobsMutex);
  mJobHasThread = false;
  mJobFile.reset();
  if (!mJobsPaused) StartNextJob();
  mJobEnded.notify_all();
}

// --- Queue -------------------------------------------------------------------------------------------------

// A job may have the last found set or cursor of a file, which closes that file and drops its jobs. So those that are dropped go when the
// mutex is free.
template <class Condition>
void DBSession::TakeOut(JobList& from, JobList& dropped, Condition const& isDropped) {
  for (auto job = from.begin(); job != from.end();) {
    auto const taken = job++;
    if (isDropped(**taken)) dropped.splice(dropped.end(), from, taken);
  }
}

// These four are called under the mutex.
bool DBSession::QueueDeferredJob(std::unique_ptr<DeferredJob> job) {
  DeferredJob* const queued = job.get();
  std::int32_t const file = job->GetSerialNumber();
  JobQueue const queue = sJobQueue;
  if (!queue || !queue(std::move(job))) return false;
  mRunningJob = queued;  // its thread looks here under the mutex, too
  mJobFile = file;
  return true;
}

std::unique_ptr<DeferredJob> DBSession::PickHighestPriorityJob() {
  if (mWaitingJobs.empty()) return nullptr;
  std::unique_ptr<DeferredJob> job = std::move(mWaitingJobs.back());
  mWaitingJobs.pop_back();
  return job;
}

// An engine that stops takes no more jobs. Then all of them go, and who waits for them hears of it.
void DBSession::StartNextJob() {
  while (std::unique_ptr<DeferredJob> job = PickHighestPriorityJob()) {
    if (QueueDeferredJob(std::move(job))) return;
  }
}

// The one that is queued for a thread, as long as none has begun it. It stays in the queue.
void DBSession::DropQueuedJob() {
  if (!mJobFile || mJobHasThread) return;
  mRunningJob->SetError(kErrorFileClosed);
  mRunningJob->ReleaseBlockers();
  mRunningJob = nullptr;
  mJobFile.reset();
}

// The thread that is to do a job finds its session by the number that it has of its file user.
bool DBSession::AddDeferredJob(std::unique_ptr<DeferredJob> job) {
  if (!job || job->GetSessionID() != mSessionId) return false;
  std::lock_guard const lock(mJobsMutex);
  if (!mJobFile && !mJobsPaused) return QueueDeferredJob(std::move(job));
  mWaitingJobs.push_back(std::move(job));
  return true;
}

DBError DBSession::LookupDeferredJob(DeferredJob const& job, bool defer) {
  if (sOwnSession) return 0;
  std::shared_ptr<JobBlocker> blocker;
  {
    JobList forgotten;
    std::lock_guard const lock(mJobsMutex);
    DeferredJob* match = mRunningJob && *mRunningJob == job ? mRunningJob : nullptr;
    if (!match) {
      auto const found = std::find_if(mWaitingJobs.begin(), mWaitingJobs.end(),
                                      [&](auto const& waiting) { return *waiting == job; });
      if (found == mWaitingJobs.end()) return FindFailure(job, forgotten);
      if (mJobsPaused && !defer) return 0;  // whoever needs it now does it himself: nobody else begins it
      match = found->get();
      mWaitingJobs.splice(mWaitingJobs.end(), mWaitingJobs, found);  // it is next
    }
    if (defer) {
      match->AddNotifierFromJob(job);
      return kErrorWorkDeferred;
    }
    blocker = match->CreateBlocker();
  }
  return blocker->Wait([this] { DoWhatJobsAskFor(); });
}

DBError DBSession::FindFailure(DeferredJob const& job, JobList& forgotten) {
  Tick const now = Tick::CurrentTick();
  TakeOut(mFailedJobs, forgotten,
          [&](DeferredJob const& failed) { return failed.SecondsSinceNotified(now) > kSecondsOfFailure; });
  auto const found = std::find_if(mFailedJobs.begin(), mFailedJobs.end(),
                                  [&](auto const& failed) { return *failed == job; });
  if (found == mFailedJobs.end()) return 0;
  (*found)->RemoveNotifierFromJob(job);
  return (*found)->GetError();
}

bool DBSession::ScheduleJob(std::unique_ptr<DeferredJob> job, bool defer, DBError& error) {
  if (!job || HBEngine::IsForked()) return false;  // which has no thread for it
  error = LookupDeferredJob(*job, defer);
  if (error != 0) return true;
  if (!defer) return false;
  error = AddDeferredJob(std::move(job)) ? kErrorWorkDeferred : kErrorFileClosed;
  return true;
}

bool DBSession::HasDeferredJob() const {
  std::lock_guard const lock(mJobsMutex);
  return mJobFile || !mFailedJobs.empty();
}

// --- Pausing and dropping ----------------------------------------------------------------------------------

void DBSession::PauseDeferredJobs() {
  std::unique_lock lock(mJobsMutex);
  mJobsPaused = true;
  if (sOwnSession != this) WaitForJob(lock, [this] { return !mJobFile; });
}

void DBSession::ResumeDeferredJobs() {
  std::lock_guard const lock(mJobsMutex);
  mJobsPaused = false;
  if (!mJobFile) StartNextJob();
}

void DBSession::DrainDeferredJobs(DBFileUser const& fileUser) {
  std::int32_t const file = fileUser.GetSerialNumber();
  auto const isOfFile = [&](DeferredJob const& job) { return job.GetSerialNumber() == file; };
  JobList dropped;
  std::unique_lock lock(mJobsMutex);
  TakeOut(mWaitingJobs, dropped, isOfFile);
  TakeOut(mFailedJobs, dropped, isOfFile);
  if (mJobFile == file) DropQueuedJob();
  if (!mJobFile && !mJobsPaused) StartNextJob();
  lock.unlock();
  dropped.clear();  // the one at work may be waiting for somebody who waits for these
  if (sOwnSession == this) return;
  lock.lock();
  WaitForJob(lock, [&] { return mJobFile != file; });
}

void DBSession::EndDeferredJobs() {
  JobList dropped;
  std::unique_lock lock(mJobsMutex);
  mJobsPaused = true;
  dropped.swap(mWaitingJobs);
  DropQueuedJob();
  lock.unlock();
  dropped.clear();  // as above
  lock.lock();
  WaitForJob(lock, [this] { return !mJobFile; });
}

}  // namespace Velmar
