#include "support/Workers.h"

#include <chrono>
#include <utility>

#include "support/Machine.h"

namespace Velmar {

// --- WorkerPool --------------------------------------------------------------------------------------------

class WorkerPool::Worker : public Thread {
public:
  explicit Worker(WorkerPool& pool) : mPool(pool) {
    SetName(pool.mName);
    SetStackSize(kMaxMainStackSize);  // tasks evaluate formulas
  }

private:
  void Main() override { mPool.Work(); }
  WorkerPool& mPool;
};

bool WorkerPool::Start() {
  std::lock_guard lock(mMutex);
  mWorkers.reserve(
      mMostThreads);  // a worker for whom there is no place would be waited for, and he waits for the mutex
  while (!mEnded && mWorkers.size() < mMostThreads) {
    auto worker = std::make_unique<Worker>(*this);
    if (!worker->Start()) break;
    mWorkers.push_back(std::move(worker));
  }
  return !mWorkers.empty();
}

bool WorkerPool::Post(std::function<void()> work) {
  std::lock_guard lock(mMutex);
  if (mEnded) return false;
  mQueue.push_back(std::move(work));
  mPosted.notify_one();
  return true;
}

void WorkerPool::Work() {
  std::unique_lock lock(mMutex);
  for (;;) {
    mPosted.wait(lock, [this] { return mEnded || !mQueue.empty(); });
    if (mEnded) return;
    std::function<void()> work = std::move(mQueue.front());
    mQueue.pop_front();
    ++mBusy;
    lock.unlock();
    std::exception_ptr thrown;
    try {
      work();
    } catch (...) {  // on this thread it would end the process
      thrown = std::current_exception();
    }
    work = nullptr;  // whatever it holds goes without the mutex
    lock.lock();
    if (!mThrown) mThrown = std::move(thrown);
    --mBusy;
    if (mBusy == 0 && mQueue.empty()) mDrained.notify_all();
  }
}

void WorkerPool::Wait() {
  std::unique_lock lock(mMutex);
  mDrained.wait(lock, [this] { return mWorkers.empty() || mEnded || (mBusy == 0 && mQueue.empty()); });
}

void WorkerPool::Drain() {
  Wait();
  std::unique_lock lock(mMutex);
  std::exception_ptr const thrown = std::exchange(mThrown, nullptr);
  lock.unlock();
  if (thrown) std::rethrow_exception(thrown);
}

void WorkerPool::End(bool wait) {
  std::list<std::function<void()>> dropped;  // needs no memory, unlike a deque
  std::vector<std::unique_ptr<Thread>> workers;
  {
    std::lock_guard lock(mMutex);
    mEnded = true;
    dropped.swap(mQueue);
    if (wait) workers.swap(mWorkers);
    mPosted.notify_all();
    mDrained.notify_all();
  }
  for (auto const& worker : workers) worker->Wait();
}

// --- ParallelMultiTaskHandler ------------------------------------------------------------------------------

ParallelMultiTaskHandler::ParallelMultiTaskHandler(unsigned threads, FinishedTasks* map, bool untilDone,
                                                   bool keepErrors)
    : mMap(map),
      mUntilDone(untilDone),
      mKeepErrors(keepErrors),
      mPool(unistring::FromASCII("TaskWorker"), threads) {}

Error ParallelMultiTaskHandler::PostTask(std::unique_ptr<Task> task) {
  std::unique_lock lock(mMutex);
  mTasks.push_back(std::move(task));
  if (mRunsHere) {
    lock.unlock();
    RunNext();
    return 0;
  }
  if (mPool.Post([this] { RunNext(); })) return 0;
  task = std::move(mTasks.back());
  mTasks.pop_back();
  return kErrorNotPossible;
}

Error ParallelMultiTaskHandler::Run() {
  bool const runs = mPool.Start();
  std::unique_lock lock(mMutex);
  if (mEnded) return kErrorNotPossible;
  mRuns = runs;
  mRunsHere = !runs;
  while (mRunsHere && !mTasks.empty()) {
    lock.unlock();
    RunNext();
    lock.lock();
  }
  return 0;
}

void ParallelMultiTaskHandler::RunNext() {
  std::unique_lock lock(mMutex);
  if (mTasks.empty()) return;  // dropped meanwhile
  std::unique_ptr<Task> task = std::move(mTasks.front());
  mTasks.pop_front();
  lock.unlock();
  Error error = task->Run();
  UUniqueID const id = task->GetID();
  task.reset();  // before anybody hears that it has finished
  lock.lock();
  if (mMap) (*mMap)[id] = error;
  if (!mKeepErrors) mError = 0;
  mError.Set(error);
  ++mFinished;
  mFinishedOne.notify_all();
}

void ParallelMultiTaskHandler::GetFinishedTaskWithThreshold(std::uint32_t milliseconds, std::uint32_t count) {
  std::unique_lock lock(mMutex);
  auto const enough = [&] { return mFinished >= count || !mRuns; };
  if (milliseconds == 0) {
    mFinishedOne.wait(lock, enough);
  } else {
    mFinishedOne.wait_for(lock, std::chrono::milliseconds(milliseconds), enough);
  }
}

void ParallelMultiTaskHandler::WaitForFinish() {
  mPool.Drain();
  if (mUntilDone) Stop(true);
}

void ParallelMultiTaskHandler::Stop(bool wait) {
  mPool.End(wait);
  std::list<std::unique_ptr<Task>> dropped;  // they go after the mutex, since they may wake others
  std::lock_guard lock(mMutex);
  dropped.swap(mTasks);
  mRuns = mRunsHere = false;
  mEnded = true;
  mFinishedOne.notify_all();
}

Error ParallelMultiTaskHandler::GetError() const {
  std::lock_guard lock(mMutex);
  return mError;
}

// --- Dispatch queues ---------------------------------------------------------------------------------------

DispatchQueueGroupBase::DispatchQueueGroupBase(char const* name, unsigned threads)
    : mPool(unistring::FromASCII(name), threads), mRuns(mPool.Start()) {}

void DispatchQueueGroupBase::DispatchTaskAsync(DispatchQueueObject* object) {
  if (mRuns) {
    mPool.Post([object] { object->dispatchCallBack(); });
  } else {
    object->dispatchCallBack();  // a system without a thread to spare still gets its work done
  }
}

DispatchQueueGroup::DispatchQueueGroup(char const* name, DispQueuePriority)
    : DispatchQueueGroupBase(name, static_cast<unsigned>(Machine::GetProcessorCount())) {}

DispatchSerialQueueGroup::DispatchSerialQueueGroup(char const* name, DispQueuePriority)
    : DispatchQueueGroupBase(name, 1) {}

}  // namespace Velmar
