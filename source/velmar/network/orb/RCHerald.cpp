/*
 * One thread sleeps on a condition variable until Announce sets mHasNews, then has the connection
 * list push the news. PushNews returns the milliseconds after which it wants to be called again,
 * or 0 to wait for the next announcement. The mutex guards mStops and mThread and is let go during
 * the push.
 */
#include "network/orb/RCHerald.h"

#include <chrono>

#include "RCNetworkStack.h"
#include "support/Thread.h"

namespace Velmar {

class RCHerald::HeraldThread final : public Thread {
public:
  explicit HeraldThread(RCHerald& herald) : mHerald(herald) {}
  unistring GetName() const override { return u"Velmar::RCHerald"; }

protected:
  void Main() override { mHerald.Work(); }

private:
  RCHerald& mHerald;
};

RCHerald& RCHerald::Get() {
  static auto* const herald = new RCHerald;
  return *herald;
}

void RCHerald::Start() {
  std::lock_guard const lock(mMutex);
  if (mThread) return;
  mStops = false;
  mThread = std::make_unique<HeraldThread>(*this);
  if (!mThread->Start()) mThread.reset();  // then guests hear of it once a second
}

void RCHerald::Stop() {
  std::unique_ptr<Thread> thread;
  {
    std::lock_guard const lock(mMutex);
    mStops = true;
    thread.swap(mThread);
  }
  mChanged.notify_all();
  // Waits outside the mutex, which Work needs in order to see mStops and return.
  if (thread) thread->Wait();
}

void RCHerald::Announce() {
  if (mHasNews.exchange(true)) return;
  { std::lock_guard const lock(mMutex); }  // it doesn't fall asleep just now
  mChanged.notify_all();
}

void RCHerald::Work() {
  constexpr std::chrono::milliseconds kPause(10);  // many commits cost one look
  std::unique_lock lock(mMutex);
  std::chrono::milliseconds next(0);  // until somebody has been silent long enough
  for (;;) {
    auto const isWanted = [&] { return mStops || mHasNews; };
    if (next.count() == 0) {
      mChanged.wait(lock, isWanted);
    } else {
      mChanged.wait_for(lock, next, isWanted);
    }
    // Cleared before the push, so news that comes during it sets the flag again and leads to
    // another round.
    mHasNews = mStops;
    if (mStops) return;
    lock.unlock();
    next = std::chrono::milliseconds(RCNetworkStack::Get().GetConnectionList().PushNews());
    lock.lock();
    mChanged.wait_for(lock, kPause, [&] { return mStops; });
  }
}

}  // namespace Velmar
