#include "vaultine/sessions/DBSideThread.h"

#include <chrono>
#include <vector>

#include "DBSession.h"
#include "DBTaskKind.h"

namespace Velmar {

namespace {

std::mutex sThreadsMutex;
std::vector<std::pair<DBFileUser const*, DBSideThread*>> sThreads;

}  // namespace

DBSideThread::DBSideThread(DBFileUser& fileUser, TaskHandler::UpdateFunction const& progress)
    : mFileUser(fileUser),
      mHandler(
          std::make_shared<TaskHandler>([&session = fileUser.GetSession()](TaskHandler::FunctionList news) {
            session.AddFunctions(std::move(news));
          })) {
  SetStackSize(kMaxMainStackSize);
  SetTaskHandler(mHandler.get());
  if (progress) mHandler->AddUpdateFunction(this, progress);
  std::lock_guard const lock(sThreadsMutex);
  sThreads.emplace_back(&mFileUser, this);
}

DBSideThread::~DBSideThread() {
  std::lock_guard const lock(sThreadsMutex);
  std::erase(sThreads, std::pair(&mFileUser, this));
}

void DBSideThread::End() {
  mHandler->SetTerminated(true);
  Wait();
}

// The file user's session calls it, and only that lets go of his threads.
void DBSideThread::EndAll(DBFileUser const& fileUser) {
  std::vector<DBSideThread*> threads;
  {
    std::lock_guard const lock(sThreadsMutex);
    for (auto const& [user, thread] : sThreads) {
      if (user == &fileUser) threads.push_back(thread);
    }
  }
  for (DBSideThread* const thread : threads) thread->End();
}

bool DBSideThread::WaitFor(std::uint32_t milliseconds) {
  std::unique_lock lock(mMutex);
  return mEnded.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return mHasEnded; });
}

void DBSideThread::Main() {
  Task task(kSorting, Task::kCancellable, 0, 0);
  task.Begin();
  Work(task);
  {
    std::lock_guard const lock(mMutex);
    mHasEnded = true;
    mEnded.notify_all();
  }
  mHandler->CallUpdateFunctions(task);
}

}  // namespace Velmar
