#include "network/orb/RemoteRunLoop.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "support/MemoryReserve.h"

namespace Velmar {

std::atomic<int> RemoteRunLoop::sPatience{30000};

RemoteRunLoop::RemoteRunLoop(unistring const& name, std::function<void()> ask)
    : mAsk(std::move(ask)), mWake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {
  SetName(name);
}

RemoteRunLoop::~RemoteRunLoop() {
  Finish();
  mQuestions.clear();
  close(mWake);
}

void RemoteRunLoop::Add(Ondrel::ServiceRef reference) {
  int const socket = Ondrel::DNSServiceRefSockFD(reference);
  if (socket == -1) return;
  {
    std::lock_guard const lock(mMutex);
    mQuestions[socket] = Question(reference, Freer());
  }
  eventfd_write(mWake, 1);
}

void RemoteRunLoop::Remove(Ondrel::ServiceRef reference) {
  Question last;  // goes when the mutex is free again
  {
    std::lock_guard const lock(mMutex);
    auto const found = std::find_if(mQuestions.begin(), mQuestions.end(),
                                    [&](auto const& question) { return question.second.get() == reference; });
    if (found == mQuestions.end()) return;
    last = std::move(found->second);
    mQuestions.erase(found);
  }
  eventfd_write(mWake, 1);
}

void RemoteRunLoop::Finish() {
  {
    std::lock_guard const lock(mMutex);
    mStops = true;
  }
  eventfd_write(mWake, 1);
  Wait();
}

void RemoteRunLoop::Main() {
  for (;;) {
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    std::vector<pollfd> sockets{{mWake, POLLIN, 0}};
    std::vector<Question> questions{nullptr};
    {
      std::lock_guard const lock(mMutex);
      if (mStops) return;
      for (auto const& [socket, question] : mQuestions) {
        sockets.push_back({socket, POLLIN, 0});
        questions.push_back(question);
      }
    }
    bool const isIdle = sockets.size() == 1 && mAsk;
    int const ready = poll(sockets.data(), sockets.size(), isIdle ? sPatience.load() : -1);
    if (ready < 0) continue;
    if (ready == 0) mAsk();
    eventfd_t changes;
    eventfd_read(mWake, &changes);
    for (std::size_t i = 1; i < sockets.size(); ++i) {
      if (!sockets[i].revents) continue;
      bool isWanted = false;
      {
        std::lock_guard const lock(mMutex);
        auto const found = mQuestions.find(sockets[i].fd);
        isWanted = !mStops && found != mQuestions.end() && found->second == questions[i];
      }
      // A service that has gone would keep us busy with its socket.
      if (isWanted && Ondrel::DNSServiceProcessResult(questions[i].get()) != Ondrel::kNoError)
        Remove(questions[i].get());
    }
  }
}

}  // namespace Velmar
