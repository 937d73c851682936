#pragma once

#include <atomic>
#include <thread>

#include "Engine.h"

namespace Velmar {

// Another session of a shared file, which does the same thing again and again for as long as this lives.
class Meanwhile {
public:
  // The work gets the session's own file user. It holds nothing of it from one time to the next.
  template <class Work>
  Meanwhile(Engine const& engine, Work work)
      : mThread([this, &engine, work = std::move(work)]() mutable {
          DBSession session;
          std::shared_ptr<DBFileUser> fileUser;
          ASSERT_EQ(session.OpenFileUser(fileUser, engine.GetPath()), 0);
          while (!mIsOver && !::testing::Test::HasFatalFailure()) work(*fileUser);
        }) {}
  ~Meanwhile() {
    mIsOver = true;
    mThread.join();
  }
  Meanwhile(Meanwhile const&) = delete;
  Meanwhile& operator=(Meanwhile const&) = delete;

private:
  std::atomic<bool> mIsOver{false};
  std::thread mThread;
};

}  // namespace Velmar
