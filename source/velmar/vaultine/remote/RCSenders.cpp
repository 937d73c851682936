#include "vaultine/remote/RCSenders.h"

#include "support/Thread.h"

namespace Velmar {

class RCSenders::Sender final : public Thread {
public:
  explicit Sender(RCSenders& senders) : mSenders(senders) {}
  unistring GetName() const override { return u"Velmar::RCNetworkStack::SendingThread"; }
  void Give(std::function<void()> work) {  // none: the end
    std::lock_guard const lock(mMutex);
    mWork = std::move(work);
    mHasWork = true;
    mWoken.notify_one();
  }

protected:
  void Main() override {
    omni_thread::ensure_self const self;  // for all its calls
    for (;;) {
      std::function<void()> work;
      {
        std::unique_lock lock(mMutex);
        mWoken.wait(lock, [&] { return mHasWork; });
        mHasWork = false;
        work = std::move(mWork);
      }
      if (!work) return;
      work();
      work = nullptr;
      {
        std::lock_guard const lock(mSenders.mMutex);
        mSenders.mIdle.push_back(this);
      }
      mSenders.mHasIdle.notify_one();
    }
  }

private:
  RCSenders& mSenders;
  std::mutex mMutex;
  std::condition_variable mWoken;
  std::function<void()> mWork;
  bool mHasWork = false;
};

RCSenders& RCSenders::Get() {
  static auto* const senders = new RCSenders;
  return *senders;
}

void RCSenders::Run(std::function<void()> work) {
  std::unique_lock lock(mMutex);
  mHasIdle.wait(lock, [&] { return !mIdle.empty() || mAll.size() < kMost; });
  Sender* sender = nullptr;
  if (mIdle.empty()) {
    mAll.push_back(std::make_unique<Sender>(*this));
    sender = mAll.back().get();
    sender->Start();
  } else {
    sender = mIdle.back();
    mIdle.pop_back();
  }
  lock.unlock();
  sender->Give(std::move(work));
}

// All connections are closed: whatever is still under way comes back now.
void RCSenders::Stop() {
  std::vector<std::unique_ptr<Sender>> all;
  {
    std::unique_lock lock(mMutex);
    mHasIdle.wait(lock, [&] { return mIdle.size() == mAll.size(); });
    all.swap(mAll);
    mIdle.clear();
  }
  for (auto const& sender : all) sender->Give(nullptr);
  for (auto const& sender : all) sender->Wait();
}

}  // namespace Velmar
