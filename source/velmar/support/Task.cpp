#include "support/Task.h"

#include <time.h>

#include "support/Thread.h"

namespace Velmar {

namespace {

// Moves every few milliseconds, and costs a few nanoseconds to read.
std::uint64_t CoarseMilliseconds() noexcept {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
  return static_cast<std::uint64_t>(now.tv_sec) * 1000 + static_cast<std::uint64_t>(now.tv_nsec) / 1000000;
}

}  // namespace

void TaskHandler::AddUpdateFunction(void const* key, UpdateFunction function) {
  std::lock_guard lock(mMutex);
  mUpdateFunctions[key] = std::move(function);
}

void TaskHandler::RemoveUpdateFunction(void const* key) {
  std::lock_guard lock(mMutex);
  mUpdateFunctions.erase(key);
}

std::size_t TaskHandler::GetUpdateFunctionCount() const {
  std::lock_guard lock(mMutex);
  return mUpdateFunctions.size();
}

void TaskHandler::CallUpdateFunctions() {
  std::map<void const*, UpdateFunction> functions;
  {
    std::lock_guard lock(mMutex);
    if (mUpdateFunctions.empty()) return;
    functions = mUpdateFunctions;  // they may add or remove others
  }
  for (auto const& [key, function] : functions) function();
}

std::function<bool(int)> TaskHandler::GetExecuteFunction(ExecuteType type, bool flag) {
  return [type, flag](int callType) { return !flag || (type & callType) != 0; };
}

std::atomic<std::uint32_t> Task::sLatency{0};

Task::Task(int kind, int mode, std::int64_t from, std::int64_t to, TaskHandler* handler)
    : mKind(kind),
      mMode(mode),
      mFrom(from),
      mTo(to),
      mCurrent(from),
      mHandler(handler == kThreadHandler ? Thread::CurrentThread()->GetTaskHandler() : handler),
      mTimeout(CoarseMilliseconds() + (sLatency ? sLatency.load() : 5)) {}

void Task::Begin(unistring const& title) {
  mBegun = true;
  if (mHandler) mHandler->Begin(title);
}

void Task::End() {
  if (!mBegun) return;
  mBegun = false;
  if (mHandler) mHandler->End();
}

void Task::Reset(unistring const& title) {
  if (mHandler) mHandler->Reset(mFrom, mTo, title);
}

void Task::Reset(std::int64_t total) { Reset(0, total, 0, {}); }

void Task::Reset(std::int64_t from, std::int64_t total, std::int64_t current, unistring const& text) {
  mFrom = from;
  mTo = total;
  mCurrent = current;
  if (mHandler) mHandler->Reset(from, total, text);
}

bool Task::ContinueIncrement(std::int64_t count) {
  mCurrent += count;
  if (mStopped) return false;
  if (!mHandler) return true;
  if (mHandler->IsTerminated()) {
    mStopped = true;
    return false;
  }
  std::uint64_t const now = CoarseMilliseconds();
  if (now < mNextUpdate) return true;
  mNextUpdate = now + TaskHandler::kUpdateInterval;
  mHandler->CallUpdateFunctions();
  // The user's wish to cancel counts only where the operation can be given up.
  bool const goesOn = mHandler->Continue(mCurrent) || mMode == kNotCancellable;
  if (!goesOn || mHandler->IsTerminated()) mStopped = true;
  Thread::Sleep(0);
  return !mStopped;
}

std::int32_t Task::PercentDone() const noexcept {
  if (mTo <= mFrom) return 0;
  std::int64_t const done = mCurrent < mFrom ? 0 : mCurrent > mTo ? mTo - mFrom : mCurrent - mFrom;
  return static_cast<std::int32_t>(static_cast<double>(done) / static_cast<double>(mTo - mFrom) * 10000);
}

void Task::SetNetworkingActive(bool active) {
  if (!mHandler) return;
  active ? mHandler->StartNetworking() : mHandler->EndNetworking();
}

}  // namespace Velmar
