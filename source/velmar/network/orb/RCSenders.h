#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <new>
#include <vector>

namespace Velmar {

// The threads on which calls and news travel while their senders do something else. They are made as they are needed, and stay.
// Whoever has many peers that stand still may have to wait for their time-outs, but never for the work to be taken.
class RCSenders {
public:
  // News, farewells, and the question whether somebody lives. All of it has a time limit.
  static RCSenders& Get();
  // Calls whose callers wait, for as long as the peer takes. Only the others find out that he stands still, and so they have threads of
  // their own.
  static RCSenders& ForCalls();
  void Run(std::function<void()> work);
  bool IsOneFree() const;
  void Stop();  // once all is done: the connections are closed by then
  void LeaveToParent() { new (this) RCSenders(mMost); }  // in a forked process, which has no threads

private:
  explicit RCSenders(std::size_t most);
  class SendingThread;
  void Work();

  std::size_t const mMost;
  mutable std::mutex mMutex;
  std::condition_variable mChanged;
  std::deque<std::function<void()>> mWaiting;
  std::vector<std::unique_ptr<SendingThread>> mThreads;
  std::size_t mIdle = 0;
  bool mStops = false;
};

}  // namespace Velmar
