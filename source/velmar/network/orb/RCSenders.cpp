#include "network/orb/RCSenders.h"

#include <utility>

#include <omniORB4/CORBA.h>

#include "support/Locks.h"
#include "support/Thread.h"

namespace Velmar {

class RCSenders::SendingThread final : public Thread {
public:
  explicit SendingThread(RCSenders& senders) : mSenders(senders) {}
  unistring GetName() const override { return u"Velmar::RCNetworkStack::SendingThread"; }
  void Give(std::function<void()> work) {  // none: the end
    mWork = std::move(work);
    mGiven.V();
  }

protected:
  void Main() override {
    omni_thread::ensure_self const self;  // once for all its calls
    for (;;) {
      mGiven.P();
      if (!mWork) return;
      std::exchange(mWork, nullptr)();
      std::lock_guard const lock(mSenders.mMutex);
      mSenders.mIdle.push_back(this);
      mSenders.mHasIdle.notify_all();
    }
  }

private:
  RCSenders& mSenders;
  Semaphore mGiven;
  std::function<void()> mWork;
};

RCSenders& RCSenders::Get() {
  static auto* const senders = new RCSenders;
  return *senders;
}

bool RCSenders::IsOneFree() const {
  std::lock_guard const lock(mMutex);
  return !mIdle.empty() || mAll.size() < kMost;
}

void RCSenders::Run(std::function<void()> work) {
  std::unique_lock lock(mMutex);
  mHasIdle.wait(lock, [&] { return !mIdle.empty() || mAll.size() < kMost; });
  if (mIdle.empty()) {
    mAll.push_back(std::make_unique<SendingThread>(*this));
    mIdle.push_back(mAll.back().get());
    mAll.back()->Start();
  }
  SendingThread* const thread = mIdle.back();
  mIdle.pop_back();
  lock.unlock();
  thread->Give(std::move(work));
}

void RCSenders::Stop() {
  std::vector<std::unique_ptr<SendingThread>> all;
  {
    std::unique_lock lock(mMutex);
    mHasIdle.wait(lock, [&] { return mIdle.size() == mAll.size(); });
    all.swap(mAll);
    mIdle.clear();
  }
  for (auto const& thread : all) thread->Give(nullptr);
  for (auto const& thread : all) thread->Wait();
}

}  // namespace Velmar
