#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "network/orb/Ondrel.h"
#include "support/Thread.h"

namespace Velmar {

// Waits for the answers of the service, and has its library work them off: their callbacks run on this thread. Others, and the
// callbacks themselves, add questions and take them back.
class RemoteRunLoop : public Thread {
public:
  // `ask`, if there is one, runs on the thread when no question has been left for a while.
  explicit RemoteRunLoop(unistring const& name, std::function<void()> ask = {});
  ~RemoteRunLoop() override;  // takes back what is left
  void Add(Ondrel::ServiceRef reference);
  void Remove(Ondrel::ServiceRef reference);
  void Finish();  // once its present callback has returned; not on the thread itself

  static std::atomic<int> sPatience;  // milliseconds

protected:
  void Main() override;

private:
  struct Freer {
    void operator()(_DNSServiceRef_t* reference) const { Ondrel::DNSServiceRefDeallocate(reference); }
  };
  using Question = std::shared_ptr<_DNSServiceRef_t>;  // of each there is one owner, and whoever works it off

  std::function<void()> const mAsk;
  std::mutex mMutex;
  std::map<int, Question> mQuestions;  // by their sockets
  bool mStops = false;
  int mWake = -1;  // readable when any of these has changed
};

}  // namespace Velmar
