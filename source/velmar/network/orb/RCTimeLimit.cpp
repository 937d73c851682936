#include "network/orb/RCTimeLimit.h"

#include <algorithm>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "support/Thread.h"

namespace Velmar {

class RCTimeLimit::Watch {
public:
  static Watch& Get() {
    static auto* const watch = new Watch;
    return *watch;
  }

  void Add(RCTimeLimit& limit) {
    std::lock_guard const lock(mMutex);
    mLimits.push_back(&limit);
    if (!mThread) {
      mThread = std::make_unique<WatchThread>(*this);
      if (!mThread->Start()) mThread.reset();  // the next one tries it again
    }
    if (std::min(limit.mEnd, mLast) < mNext) mChanged.notify_all();
  }
  void Remove(RCTimeLimit& limit) {
    std::lock_guard const lock(mMutex);
    std::erase(mLimits, &limit);
  }
  void Hurry(std::chrono::milliseconds patience) {
    std::lock_guard const lock(mMutex);
    mLast = Clock::now() + patience;
    mChanged.notify_all();
  }
  void Stop() {
    std::unique_ptr<Thread> thread;
    {
      std::lock_guard const lock(mMutex);
      mLast = Clock::time_point::max();
      thread.swap(mThread);
    }
    mChanged.notify_all();
    if (thread) thread->Wait();
  }

private:
  class WatchThread final : public Thread {
  public:
    explicit WatchThread(Watch& watch) : mWatch(watch) {}
    unistring GetName() const override { return u"Velmar::RCTimeLimit"; }

  protected:
    void Main() override { mWatch.Work(*this); }

  private:
    Watch& mWatch;
  };

  void Work(Thread const& self) {
    std::unique_lock lock(mMutex);
    while (mThread.get() == &self) {
      Clock::time_point const now = Clock::now();
      Clock::time_point next = now + std::chrono::hours(1);
      for (RCTimeLimit* const limit : mLimits) {
        if (limit->mIsOver) continue;
        if (now < mLast && limit->HasLeft(now)) {
          next = std::min({next, limit->mEnd, mLast});
        } else {
          limit->mIsOver = true;
          limit->mCut();
        }
      }
      mNext = next;
      mChanged.wait_until(lock, next);
    }
  }

  std::mutex mMutex;  // guards all of it
  std::condition_variable mChanged;
  std::vector<RCTimeLimit*> mLimits;
  Clock::time_point mNext;                             // when the thread looks at them again
  Clock::time_point mLast = Clock::time_point::max();  // of all of them
  std::unique_ptr<Thread> mThread;
};

RCTimeLimit::RCTimeLimit(std::uint32_t milliseconds, std::function<void()> cut,
                         std::function<std::uint32_t()> getSilence)
    : mPatience(milliseconds),
      mEnd(Clock::now() + mPatience),
      mCut(std::move(cut)),
      mGetSilence(std::move(getSilence)) {
  Watch::Get().Add(*this);
}
RCTimeLimit::~RCTimeLimit() { Watch::Get().Remove(*this); }
bool RCTimeLimit::HasLeft(Clock::time_point now) {
  if (mEnd <= now && mGetSilence)
    mEnd = now + mPatience - std::min(mPatience, std::chrono::milliseconds(mGetSilence()));
  return mEnd > now;
}
void RCTimeLimit::Hurry(std::uint32_t milliseconds) {
  Watch::Get().Hurry(std::chrono::milliseconds(milliseconds));
}
void RCTimeLimit::Stop() { Watch::Get().Stop(); }
void RCTimeLimit::LeaveToParent() { new (&Watch::Get()) Watch; }

}  // namespace Velmar
