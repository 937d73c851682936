#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

// Who watches over long operations: shows their progress, or stops them. Any thread may stop one.
class VELMAR_EXPORT TaskHandler {
public:
  static constexpr std::uint32_t kUpdateInterval = 50;  // milliseconds; no polling wait is longer
  // When a function of the application may run: within a call, beside it, or either.
  enum ExecuteType : int { kAsynchronous = 1, kSynchronous = 2, kBoth = 3 };
  using UpdateFunction = std::function<void()>;

  virtual ~TaskHandler() = default;
  virtual bool CanPresentUI() { return false; }
  virtual void Begin(unistring const& /*title*/) {}
  virtual void Reset(std::int64_t /*from*/, std::int64_t /*total*/, unistring const& /*text*/) {}
  virtual void End() {}
  virtual bool Continue(std::int64_t /*progress*/) { return true; }
  virtual void StartNetworking() {}
  virtual void EndNetworking() {}

  bool IsTerminated() const noexcept { return mTerminated.load(std::memory_order_relaxed); }
  void SetTerminated(bool terminated) noexcept { mTerminated.store(terminated, std::memory_order_relaxed); }
  bool IsAbortable() const noexcept { return mAbortable; }
  void SetAbortable(bool abortable) noexcept { mAbortable = abortable; }

  // Functions that run at each update of the progress.
  void AddUpdateFunction(void const* key, UpdateFunction function);
  void RemoveUpdateFunction(void const* key);
  std::size_t GetUpdateFunctionCount() const;
  void CallUpdateFunctions();

  static std::function<bool(int)> GetExecuteFunction(ExecuteType type, bool flag);

private:
  std::atomic<bool> mTerminated{false};
  std::atomic<bool> mAbortable{true};
  mutable std::mutex mMutex;
  std::map<void const*, UpdateFunction> mUpdateFunctions;
};

// Progress and cancellation of one operation. Continue is asked at every record and page, so it costs next to
// nothing until some time has passed. Once it has answered false it always does, and the error is 1.
class VELMAR_EXPORT Task {
public:
  static inline TaskHandler* const kThreadHandler = reinterpret_cast<TaskHandler*>(~std::uintptr_t{0});
  enum Mode : int { kNotCancellable = 0, kCancellable = 1 };  // by the user; others always can

  Task(int kind, int mode, std::int64_t from, std::int64_t to, TaskHandler* handler = kThreadHandler);
  ~Task() { End(); }
  Task(Task const&) = delete;
  Task& operator=(Task const&) = delete;

  void Begin(unistring const& title = {});
  void End();
  void Reset(unistring const& title);
  void Reset(std::int64_t total);
  void Reset(std::int64_t from, std::int64_t total, std::int64_t current, unistring const& text);

  bool Continue() { return ContinueIncrement(0); }
  bool Continue(std::int64_t progress) {
    mCurrent = progress;
    return ContinueIncrement(0);
  }
  bool ContinueIncrement(std::int64_t count);  // may be negative

  Error GetError() const noexcept { return mStopped ? Error(kErrorCancelled) : Error(); }
  std::int64_t GetCurrentValue() const noexcept { return mCurrent; }
  std::int32_t PercentDone() const noexcept;  // in hundredths
  int GetKind() const noexcept { return mKind; }
  int GetMode() const noexcept { return mMode; }
  void SetNetworkingActive(bool active);

  // Until when the caller must answer, in milliseconds of the coarse clock; 0 latency lets waits last 5 ms.
  static std::atomic<std::uint32_t> sLatency;
  std::uint64_t GetTimeout() const noexcept { return mTimeout; }

private:
  int const mKind;
  int const mMode;
  std::int64_t mFrom;
  std::int64_t mTo;
  std::int64_t mCurrent;
  TaskHandler* mHandler;
  std::uint64_t mNextUpdate = 0;
  std::uint64_t mTimeout;
  bool mBegun = false;
  bool mStopped = false;
};

// What a task stood at, to be kept or passed on.
struct TaskData {
  explicit TaskData(Task const& task) noexcept : kind(task.GetKind()), mode(task.GetMode()), current(task.GetCurrentValue()) {}
  int kind;
  int mode;
  std::int64_t current;
};

}  // namespace Velmar
