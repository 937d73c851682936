#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>

#include "DBFileUser.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {

// A thread that works for a file user while the application's own goes on with him. It looks at the file through a DBFileView,
// and may read of the file user what any thread may. His session ends it before the file is closed. Of very many some work at a time, first
// those for which somebody has waited last: their user may have gone on since he has asked for the others.
class DBSideThread : public Thread {
public:
  DBSideThread(DBFileUser& fileUser, TaskHandler::UpdateFunction const& progress);
  ~DBSideThread() override;

  // The progress function runs when the session processes its functions, and once more when all is done.
  std::shared_ptr<TaskHandler> const& GetHandler() const noexcept { return mHandler; }
  bool WaitFor(std::uint32_t milliseconds);  // whether it is done
  static void EndAll(DBFileUser const& fileUser);

protected:
  virtual void Work(Task& task) = 0;  // must not throw
  void End();                         // for the destructors of those who have what it works with

private:
  void Main() override;
  void AwaitTurn();
  static void GiveTurn(DBFileUser const& fileUser);

  DBFileUser const& mFileUser;
  std::shared_ptr<TaskHandler> const mHandler;
  std::mutex mMutex;
  std::condition_variable mEnded;
  bool mHasEnded = false;
  std::condition_variable mTurn;
  enum : std::uint8_t { kIdle, kWaiting, kAtWork } mState = kIdle;
  std::uint64_t mLastWanted = 0;
};

}  // namespace Velmar
