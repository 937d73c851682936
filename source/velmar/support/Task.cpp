#include "support/Task.h"

#include <time.h>

#include <algorithm>
#include <vector>

#include "support/Application.h"
#include "support/StopWatch.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

// Moves every few milliseconds, and costs a few nanoseconds to read.
std::uint64_t CoarseMilliseconds() noexcept {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return static_cast<std::uint64_t>(now.tv_sec) * 1000 + static_cast<std::uint64_t>(now.tv_nsec) / 1000000;
}

// When the thread's outermost task must have answered; 0 while it has none.
constinit thread_local std::uint64_t sTimeout = 0;

}  // namespace

TaskData::TaskData(Task const& task)
    : kind(task.mKind),
      mode(task.mMode),
      from(task.mFrom),
      to(task.mTo),
      current(task.mCurrent),
      text(task.GetText()) {}

// --- TaskHandler -------------------------------------------------------------------------------------------

// An update function and the news that it has not seen yet: it waits in its receiver's queue once at most,
// however seldom that is emptied.
struct TaskHandler::Update {
  void Run() {
    std::unique_lock lock(mutex);
    waits = false;
    TaskData const data = latest;
    UpdateFunction const function = this->function;
    lock.unlock();
    if (function) function(data);
  }

  std::mutex mutex;
  UpdateFunction function;  // empty once it is removed
  TaskData latest;
  bool waits = false;
};

void TaskHandler::AddUpdateFunction(void const* key, UpdateFunction function) {
  auto update = std::make_shared<Update>();
  update->function = std::move(function);
  RemoveUpdateFunction(key);
  std::lock_guard lock(mMutex);
  mUpdates[key] = std::move(update);
}

void TaskHandler::RemoveUpdateFunction(void const* key) {
  std::lock_guard lock(mMutex);
  auto const found = mUpdates.find(key);
  if (found == mUpdates.end()) return;
  {
    std::lock_guard updateLock(found->second->mutex);
    found->second->function = nullptr;
  }
  mUpdates.erase(found);
}

std::uint32_t TaskHandler::GetUpdateFunctionCount() const {
  std::lock_guard lock(mMutex);
  return static_cast<std::uint32_t>(mUpdates.size());
}

void TaskHandler::CallUpdateFunctions(Task const& task) {
  std::vector<std::shared_ptr<Update>> updates;  // they may add or remove others
  {
    std::lock_guard lock(mMutex);
    if (mUpdates.empty()) return;
    for (auto const& [key, update] : mUpdates) updates.push_back(update);
  }
  FunctionList list;
  for (auto const& update : updates) {
    {
      std::lock_guard lock(update->mutex);
      update->latest = TaskData(task);
      if (std::exchange(update->waits, true)) continue;
    }
    if (mReceiver) {
      list.emplace_back(GetExecuteFunction(kAsynchronous), [update] { update->Run(); });
    } else {
      update->Run();
    }
  }
  if (!list.empty()) mReceiver(std::move(list));
}

bool TaskHandler::Ask(Task& task, bool callsUpdateFunctions) {
  return AskApplication([&] {
    if (callsUpdateFunctions) CallUpdateFunctions(task);
    return Continue(task);
  });
}

constinit thread_local std::uint32_t StopWatch::sStops = 0;

// --- Task --------------------------------------------------------------------------------------------------

std::atomic<std::uint32_t> Task::sLatency{0};

Task::Task(int kind, int mode, std::int64_t from, std::int64_t to, TaskHandler* handler)
    : mKind(kind),
      mMode(mode),
      mFrom(from),
      mTo(to),
      mCurrent(from),
      mHandler(handler == kThreadHandler ? Thread::CurrentThread()->GetTaskHandler() : handler) {}

void Task::Begin(unistring const& title) {
  if (!title.empty()) {
    std::lock_guard lock(mTextMutex);
    mText = title;
  }
  if (std::exchange(mBegun, true)) return;
  // The outermost task decides, and one that ended on another thread no longer does once its time is over.
  if (std::uint64_t const now = CoarseMilliseconds(); sTimeout < now) {
    sTimeout = now + sLatency;
    mTimeout = &sTimeout;
  }
  if (mHandler) TellApplication([this] { mHandler->Begin(*this); });
}

void Task::End() {
  if (!std::exchange(mBegun, false)) return;
  if (mTimeout == &sTimeout) sTimeout = 0;
  mTimeout = nullptr;
  if (mHandler) TellApplication([this] { mHandler->End(*this); });
}

void Task::Reset(unistring const& title) {
  {
    std::lock_guard lock(mTextMutex);
    mText = title;
  }
  if (mHandler) TellApplication([this] { mHandler->Reset(*this); });
}

void Task::Reset(std::int64_t from, std::int64_t total, std::int64_t current, unistring const& text) {
  mFrom = from;
  mTo = total;
  mCurrent = current;
  Reset(text);
}

void Task::Set(TaskData const& data) {
  mFrom = data.from;
  mTo = data.to;
  mCurrent = data.current;
  std::lock_guard lock(mTextMutex);
  mText = data.text;
}

bool Task::Ask() {
  if (mStopped) return false;
  if (!mHandler->IsTerminated()) {
    std::uint64_t const now = CoarseMilliseconds();
    if (now == mLastAsked) return true;
    bool const isFirst = std::exchange(mLastAsked, now) == 0;
    bool const isUpdate = now >= mNextUpdate;
    if (isUpdate) mNextUpdate = now + TaskHandler::kUpdateInterval;
    // What the user cannot cancel goes on whatever he says, such as a commit that has begun to write.
    bool const goesOn = mHandler->Ask(*this, isUpdate) || mMode == kNotCancellable;
    if (!isFirst) Thread::Sleep(0);  // what takes but a moment keeps its turn
    if (goesOn && !mHandler->IsTerminated()) return true;
  }
  mStopped = true;
  ++StopWatch::sStops;
  return false;
}

std::int32_t Task::PercentDone() const noexcept {
  double const from = static_cast<double>(mFrom), span = static_cast<double>(mTo) - from;
  if (span <= 0) return 0;
  return static_cast<std::int32_t>(std::clamp((static_cast<double>(mCurrent) - from) / span, 0.0, 1.0) *
                                   10000);
}

std::uint64_t Task::GetTimeout() noexcept { return sTimeout ? sTimeout : CoarseMilliseconds() + sLatency; }

unistring Task::GetText() const {
  std::lock_guard lock(mTextMutex);
  return mText;
}

void Task::SetNetworkingActive(bool active) {
  if (!mHandler) return;
  TellApplication(
      [&] { active ? mHandler->OnStartNetworkingActivity() : mHandler->OnEndNetworkingActivity(); });
}

}  // namespace Velmar
