#pragma once

#include <atomic>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <new>

namespace Velmar {

class Thread;

// Tells silent guests what is new for them, as soon as there is something. Who was heard a moment ago gets it with his next
// answer, or when he has said nothing for that long. It runs while this process is a host.
class RCHerald {
public:
  static RCHerald& Get();
  void Start();
  void Stop();
  void Announce();                               // any thread: somebody may have to be told
  void LeaveToParent() { new (this) RCHerald; }  // in a forked process, which has no threads

private:
  class HeraldThread;
  void Work();

  std::atomic<bool> mHasNews{true};  // so nobody wakes a thread that isn't there
  std::mutex mMutex;
  std::condition_variable mChanged;
  bool mStops = false;
  std::unique_ptr<Thread> mThread;
};

}  // namespace Velmar
