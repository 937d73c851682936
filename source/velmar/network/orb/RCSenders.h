#pragma once

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace Velmar {

// The threads on which calls and news travel while their senders do something else. They are made as they are needed, and stay.
class RCSenders {
public:
  static RCSenders& Get();
  void Run(std::function<void()> work);  // waits while too many are under way
  bool IsOneFree() const;
  void Stop();  // once all are done: their connections are closed by then

private:
  static constexpr std::size_t kMost = 40;
  class SendingThread;
  mutable std::mutex mMutex;
  std::condition_variable mHasIdle;
  std::vector<std::unique_ptr<SendingThread>> mAll;
  std::vector<SendingThread*> mIdle;
};

}  // namespace Velmar
