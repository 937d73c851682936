#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "support/Error.h"
#include "support/Unistring.h"

namespace Velmar {

class Task;

// What a task stood at: a copy to keep, or to show on another thread.
struct VELMAR_EXPORT TaskData {
  TaskData() = default;
  explicit TaskData(Task const& task);

  int kind = 0;
  int mode = 0;
  std::int64_t from = 0;
  std::int64_t to = 0;
  std::int64_t current = 0;
  unistring text;
};

// Who watches over the long operations of a thread: shows their progress, or stops them. The operations call the virtual functions on
// their own thread; the others may be called from any. A thread has its handler by Thread::CurrentThread()->SetTaskHandler(&handler), and
// asks it until it gets another one, or null: before the handler goes. That is never while it is asked or told: what is still under way for
// it comes back to it, and so a window that closes at its Stop button goes once the operation has ended. What they throw ends here. They must
// not wait for threads that use the same files: these may wait for a lock that the operation has.
class VELMAR_EXPORT TaskHandler {
public:
  static constexpr std::uint32_t kUpdateInterval = 50;  // milliseconds; no polling wait is longer

  // How a function that waits for another thread is run there: while its sender goes on, or while he waits.
  enum FunctionType : int { kAsynchronous = 1, kSynchronous = 2, kBoth = 3 };
  using Condition = std::function<bool(FunctionType)>;
  using FunctionList = std::list<std::pair<Condition, std::function<void()>>>;
  using UpdateFunction = std::function<void(TaskData const&)>;

  TaskHandler() = default;
  // With a receiver the update functions run where it has them run, such as the thread with the windows.
  explicit TaskHandler(std::function<void(FunctionList)> receiver) : mReceiver(std::move(receiver)) {}
  TaskHandler(TaskHandler const&) = delete;
  TaskHandler& operator=(TaskHandler const&) = delete;

  virtual ~TaskHandler() = default;
  virtual bool CanPresentUI() { return false; }
  virtual void Begin(Task&) {}
  virtual void Reset(Task&) {}  // it has another text or another span
  virtual void End(Task&) {}
  // False when the user wants to stop, and so is whatever it throws. Asked every few milliseconds.
  virtual bool Continue(Task&) { return true; }
  virtual void OnStartNetworkingActivity() {}
  virtual void OnEndNetworkingActivity() {}

  // Stops every task, also those that the user cannot cancel.
  void SetTerminated(bool terminated) noexcept { mTerminated.store(terminated, std::memory_order_release); }
  bool IsTerminated() const noexcept { return mTerminated.load(std::memory_order_acquire); }
  bool IsAbortable() const noexcept { return mAbortable.load(std::memory_order_relaxed); }
  void SetAbortable(bool abortable) noexcept { mAbortable.store(abortable, std::memory_order_relaxed); }

  // Functions that are told now and then how far the running task is.
  void AddUpdateFunction(void const* key, UpdateFunction function);
  void RemoveUpdateFunction(void const* key);
  std::uint32_t GetUpdateFunctionCount() const;
  void CallUpdateFunctions(Task const& task);
  // Whether the task goes on, for it or for a handler that stands before this one.
  bool Ask(Task& task, bool callsUpdateFunctions);

  // Whether a function of this type may run now, when functions of the given type are run.
  static Condition GetExecuteFunction(FunctionType type, bool = false) {
    return [type](FunctionType running) { return (type & running) != 0; };
  }

private:
  struct Update;

  std::function<void(FunctionList)> const mReceiver;
  std::atomic<bool> mTerminated{false};
  std::atomic<bool> mAbortable{true};
  mutable std::mutex mMutex;
  std::map<void const*, std::shared_ptr<Update>> mUpdates;
};

// Progress and cancellation of one operation, on the thread that does it. Continue is asked at every record
// and page, so it costs next to nothing until some time has passed. Once it has answered false it always
// does, and the operation ends with error 1. Its kind tells a handler what it is: a DBTaskKind, or 0 for an application's own, within
// which the engine's tasks run.
class VELMAR_EXPORT Task {
public:
  static inline TaskHandler* const kThreadHandler = reinterpret_cast<TaskHandler*>(~std::uintptr_t{0});
  enum Mode : int { kNotCancellable = 0, kCancellable = 1 };  // by the user; a terminated handler stops both

  Task(int kind, int mode, std::int64_t from, std::int64_t to, TaskHandler* handler = kThreadHandler);
  ~Task() { End(); }
  Task(Task const&) = delete;
  Task& operator=(Task const&) = delete;

  void Begin(unistring const& title = {});
  void End();
  void Reset(unistring const& title);
  void Reset(std::int64_t total) { Reset(0, total, 0, {}); }
  void Reset(std::int64_t from, std::int64_t total, std::int64_t current, unistring const& text);
  // Shows what the task of another thread stands at; called from there.
  void Set(TaskData const& data);

  bool Continue() { return !mHandler || Ask(); }
  bool Continue(std::int64_t progress) {
    mCurrent.store(progress, std::memory_order_relaxed);
    return Continue();
  }
  bool ContinueIncrement(std::int64_t count) {  // may be negative
    return Continue(mCurrent.load(std::memory_order_relaxed) + count);
  }
  Error GetError() const noexcept { return mStopped ? Error(kErrorCancelled) : Error(); }

  int GetKind() const noexcept { return mKind; }
  std::int64_t GetCurrentValue() const noexcept { return mCurrent.load(std::memory_order_relaxed); }
  bool ShowsProgress() const noexcept { return mTo > mFrom; }
  std::int32_t PercentDone() const noexcept;  // in hundredths
  unistring GetText() const;
  void SetNetworkingActive(bool active);

  // How many milliseconds a thread may take to answer its caller, and the coarse clock's time when the
  // calling thread must have done so, counted from its outermost task. With a latency of 0 no wait is longer
  // than 5 ms.
  static std::atomic<std::uint32_t> sLatency;
  static std::uint64_t GetTimeout() noexcept;

private:
  friend struct TaskData;
  bool Ask();

  int const mKind;
  int const mMode;
  std::atomic<std::int64_t> mFrom;
  std::atomic<std::int64_t> mTo;
  std::atomic<std::int64_t> mCurrent;
  TaskHandler* const mHandler;
  std::uint64_t mLastAsked = 0;
  std::uint64_t mNextUpdate = 0;
  void const* mTimeout = nullptr;  // the thread whose time to answer began with this task
  bool mBegun = false;
  bool mStopped = false;
  mutable std::mutex mTextMutex;
  unistring mText;
};

}  // namespace Velmar
