#pragma once

#include <pthread.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "support/Export.h"
#include "support/MsgQ.h"
#include "support/Unistring.h"

namespace Velmar {

class TaskHandler;

// A thread of the process. Subclasses override Main. The object belongs to its maker, who waits for the
// thread before letting go of it; started detached, it frees itself at its end. Threads that the library did
// not start get an object when they first ask for one.
class VELMAR_EXPORT Thread {
public:
  static constexpr std::size_t kMaxMainStackSize = 8 << 20;

  // Start and end what all threads share, the timers. Calls are counted, and threads may outlive the last
  // end.
  static void InitializeSupport(void* = nullptr);
  static void ShutdownSupport();

  Thread();
  virtual ~Thread();
  virtual unistring GetName() const;

protected:
  // All three run on the new thread.
  virtual void Main() {}
  virtual void Construct() {}
  virtual void Destroy() {}

public:
  virtual void RunThread();
  Thread(Thread const&) = delete;
  Thread& operator=(Thread const&) = delete;

  void SetName(unistring const& name);  // before Start, or by the thread itself
  void SetStackSize(std::size_t bytes) noexcept { mStackSize = bytes; }  // before Start
  bool Start(bool detached = false);  // false: the system gives no thread, or this one still runs
  void Wait();                        // until the thread has ended; at once when it never started

  static Thread* CurrentThread() { return sCurrent ? sCurrent : Adopt(); }  // never null
  static std::atomic<Thread*> sMainThread;  // the one that first started the library
  std::uint32_t GetID() const noexcept { return mID; }
  std::shared_ptr<MsgQ> const& GetMyMsgQ() const noexcept { return mQueue; }

  // Whether too little of the stack is left for one more level of nesting. Cheap enough to ask at every node.
  static bool OutOfStack() noexcept {
    char here;
    auto const place = reinterpret_cast<std::uintptr_t>(&here);
    return place < sStackLimit || (!sStackLimit && FindStackLimit(place));
  }
  // For what nests without asking at each level: how many bytes it may take.
  static std::size_t GetStackLeft() noexcept;
  // The thread, or the handler of its task, was told to stop.
  bool IsTerminated() const noexcept;
  void SetTerminated(bool terminated) noexcept { mTerminated.store(terminated, std::memory_order_relaxed); }
  bool CanPresentUI() const;
  TaskHandler* GetTaskHandler() const noexcept { return mHandler.load(std::memory_order_acquire); }
  void SetTaskHandler(TaskHandler* handler) noexcept { mHandler.store(handler, std::memory_order_release); }
  static void Sleep(std::uint32_t milliseconds);  // 0 lets others run

  // Base of objects of which each thread has its own, one for each class. They are made when first asked for
  // and go with the thread.
  class VELMAR_EXPORT Storage {
  public:
    virtual ~Storage() = default;
    // For a thread that this one starts, unless it has one already; nothing by default.
    virtual std::unique_ptr<Storage> CopyToChildThread() const { return nullptr; }

    template <class T>
    static T& Get(Thread* thread = nullptr) {
      static std::size_t const index = NextIndex();
      std::unique_ptr<Storage>& place = (thread ? thread : CurrentThread())->StorageAt(index);
      if (!place) place = std::make_unique<T>();
      return static_cast<T&>(*place);
    }

  private:
    static std::size_t NextIndex() noexcept;
  };

private:
  static Thread* Adopt();  // makes the object of a thread that the library did not start
  static void* Run(void* thread);
  static bool FindStackLimit(std::uintptr_t here) noexcept;
  void ShowName() const;
  std::unique_ptr<Storage>& StorageAt(std::size_t index) {
    if (index >= mStorage.size()) mStorage.resize(index + 1);
    return mStorage[index];
  }

  // Both are asked for all the time, and cost one load this way.
  [[gnu::tls_model("initial-exec")]] static constinit thread_local Thread* sCurrent;
  [[gnu::tls_model("initial-exec")]] static constinit thread_local std::uintptr_t sStackLimit;

  std::mutex mJoining;  // guards the two below; held while one of several waiters joins the thread
  pthread_t mHandle{};
  bool mJoinable = false;
  std::atomic<bool> mRunning{false};
  bool mDetached = false;
  std::atomic<bool> mTerminated{false};
  std::uint32_t const mID;
  std::size_t mStackSize = 0;
  unistring mName;
  std::shared_ptr<MsgQ> const mQueue;
  std::atomic<TaskHandler*> mHandler{nullptr};
  std::vector<std::unique_ptr<Storage>> mStorage;
};

// Gives the calling thread, which the library did not start, an object under a name until the end of the
// block.
class VELMAR_EXPORT ExternalThread {
public:
  explicit ExternalThread(unistring const& name);
  ~ExternalThread();
  ExternalThread(ExternalThread const&) = delete;
  ExternalThread& operator=(ExternalThread const&) = delete;

private:
  unistring mFormerName;
};

}  // namespace Velmar
