#include "network/orb/RCSenders.h"

#include <optional>
#include <utility>

#include <omniORB4/CORBA.h>

#include "support/MemoryReserve.h"
#include "support/Thread.h"

namespace Velmar {

class RCSenders::SendingThread final : public Thread {
public:
  explicit SendingThread(RCSenders& senders) : mSenders(senders) {}
  unistring GetName() const override { return u"Velmar::RCNetworkStack::SendingThread"; }

protected:
  void Main() override {
    std::optional<omni_thread::ensure_self> self;  // once for all its calls
    {
      MemoryReserve::Patience const patience;  // it has nobody to tell
      self.emplace();
    }
    mSenders.Work();
  }

private:
  RCSenders& mSenders;
};

RCSenders::RCSenders(std::size_t most) : mMost(most) {}

RCSenders& RCSenders::Get() {
  constexpr std::size_t kMost = 40;
  static auto* const senders = new RCSenders(kMost);
  return *senders;
}

RCSenders& RCSenders::ForCalls() {
  static auto* const senders = new RCSenders(SIZE_MAX);  // each caller has a thread already
  return *senders;
}

void RCSenders::Work() {
  std::unique_lock lock(mMutex);
  for (;;) {
    ++mIdle;
    mChanged.wait(lock, [&] { return !mWaiting.empty() || mStops; });
    --mIdle;
    if (mWaiting.empty()) return;
    std::function<void()> work = std::move(mWaiting.front());
    mWaiting.pop_front();
    lock.unlock();
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    work();
    work = nullptr;  // whatever it holds goes without the mutex
    lock.lock();
  }
}

bool RCSenders::IsOneFree() const {
  std::lock_guard const lock(mMutex);
  return mWaiting.size() < mIdle || mThreads.size() < mMost;
}

void RCSenders::Run(std::function<void()> work) {
  std::lock_guard const lock(mMutex);
  mWaiting.push_back(std::move(work));
  mChanged.notify_one();
  if (mWaiting.size() <= mIdle || mThreads.size() == mMost) return;
  mThreads.push_back(std::make_unique<SendingThread>(*this));
  if (!mThreads.back()->Start()) mThreads.pop_back();  // then the others do it
}

void RCSenders::Stop() {
  std::vector<std::unique_ptr<SendingThread>> threads;
  {
    std::lock_guard const lock(mMutex);
    mStops = true;
    threads.swap(mThreads);
  }
  mChanged.notify_all();
  for (auto const& thread : threads) thread->Wait();
  std::lock_guard const lock(mMutex);
  mStops = false;
}

}  // namespace Velmar
