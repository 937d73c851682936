#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "vaultine/remote/RCConnection.h"

namespace Velmar {

// A remote call on its way. Who has made it may go before it comes back.
struct RCCall {
  std::shared_ptr<RCConnection> connection;
  std::unique_ptr<unsigned char[]> bytes;  // the request, and then the reply
  std::uint32_t capacity = 0;
  std::uint32_t length = 0;
  OctetSeq_var news;
  Error result;
  std::mutex mutex;
  std::condition_variable ended;
  bool isDone = false;
};

// The threads on which remote calls and news travel. They are made as they are needed, and stay.
class RCSenders {
public:
  static RCSenders& Get();
  void Run(std::function<void()> work);  // waits while too many are under way
  void Stop();

private:
  static constexpr std::size_t kMost = 40;
  class Sender;
  std::mutex mMutex;
  std::condition_variable mHasIdle;
  std::vector<std::unique_ptr<Sender>> mAll;
  std::vector<Sender*> mIdle;
};

}  // namespace Velmar
