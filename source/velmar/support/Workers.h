#pragma once

#include <condition_variable>
#include <cstdint>
#include <exception>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "support/Error.h"
#include "support/Random.h"
#include "support/Thread.h"
#include "support/Unistring.h"

namespace Velmar {

// Threads that take work from one queue, in its order. Any thread may post; the owner starts and ends it.
class VELMAR_EXPORT WorkerPool {
public:
  WorkerPool(unistring const& name, unsigned threads) : mName(name), mMostThreads(threads) {}
  ~WorkerPool() { End(true); }
  WorkerPool(WorkerPool const&) = delete;
  WorkerPool& operator=(WorkerPool const&) = delete;

  bool Start();                           // false when the system gives not even one thread
  bool Post(std::function<void()> work);  // false once it has ended; may come before the start
  void Wait();                            // until nothing waits or runs; at once when it does not run
  void Drain();                           // the same, and throws what any of it has thrown
  void End(bool wait);                    // drops what waits, and lets what runs come to its end

private:
  class Worker;
  void Work();

  unistring const mName;
  unsigned const mMostThreads;
  std::mutex mMutex;
  std::condition_variable mPosted;
  std::condition_variable mDrained;
  std::list<std::function<void()>> mQueue;
  std::vector<std::unique_ptr<Thread>> mWorkers;
  unsigned mBusy = 0;
  bool mEnded = false;
  std::exception_ptr mThrown;
};

// Runs tasks on a few threads at once. Tasks may be posted before and after Run, from any thread.
class VELMAR_EXPORT ParallelMultiTaskHandler {
public:
  class VELMAR_EXPORT Task {
  public:
    Task() : mID(true) {}
    virtual Error Run() = 0;
    virtual ~Task() = default;
    UUniqueID const& GetID() const noexcept { return mID; }

  protected:
    Error mError;

  private:
    UUniqueID mID;
  };
  using FinishedTasks = std::map<UUniqueID, Error>;

  // The error of each task goes into the map, when there is one; read it once the tasks have finished. With
  // `untilDone` the handler ends with its tasks, else it waits for more. With `keepErrors` it holds the first
  // error of all tasks, else that of the last one.
  explicit ParallelMultiTaskHandler(unsigned threads, FinishedTasks* map = nullptr, bool untilDone = false,
                                    bool keepErrors = false);
  ~ParallelMultiTaskHandler() { Stop(true); }

  Error PostTask(std::unique_ptr<Task> task);  // fails once the handler has ended; the task is then gone
  Error Run();
  // Waits until so many tasks have finished in all, or the time is over; 0 milliseconds are without limit.
  void GetFinishedTaskWithThreshold(std::uint32_t milliseconds, std::uint32_t count);
  void WaitForFinish();
  void Stop(bool wait);  // tasks that have not begun are dropped; those that have come to their end
  Error GetError() const;

private:
  void RunNext();

  FinishedTasks* const mMap;
  bool const mUntilDone;
  bool const mKeepErrors;
  mutable std::mutex mMutex;
  std::condition_variable mFinishedOne;
  std::list<std::unique_ptr<Task>> mTasks;
  std::uint32_t mFinished = 0;
  bool mRuns = false;
  bool mRunsHere = false;  // without a thread to spare the work is done by those who ask for it
  bool mEnded = false;
  Error mError;
  WorkerPool mPool;  // last, so that its threads end before the rest goes
};

// What a dispatch queue calls back. The queue does not touch it afterwards, so it may delete itself then. What it throws nobody
// hears of.
class VELMAR_EXPORT DispatchQueueObject {
public:
  virtual ~DispatchQueueObject() = default;
  virtual void dispatchCallBack() = 0;
};

// Calls back what is submitted to it, on threads of its own. Its end waits for all of it, and so for what
// these calls submit in their turn.
class VELMAR_EXPORT DispatchQueueGroupBase {
public:
  enum DispQueuePriority : int { kNormalPriority = 1 };

  virtual ~DispatchQueueGroupBase() { mPool.Wait(); }
  void DispatchTaskAsync(DispatchQueueObject* object);
  void WaitUntilDrained() { mPool.Wait(); }

protected:
  DispatchQueueGroupBase(char const* name, unsigned threads);

private:
  WorkerPool mPool;
  bool const mRuns;
};

// Several at a time, as many as there are processors.
class VELMAR_EXPORT DispatchQueueGroup : public DispatchQueueGroupBase {
public:
  explicit DispatchQueueGroup(char const* name, DispQueuePriority = kNormalPriority);
};

// One at a time, in the order in which they were submitted.
class VELMAR_EXPORT DispatchSerialQueueGroup : public DispatchQueueGroupBase {
public:
  explicit DispatchSerialQueueGroup(char const* name, DispQueuePriority = kNormalPriority);
};

}  // namespace Velmar
