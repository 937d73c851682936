#include "vaultine/sessions/DBSideThread.h"

#include <chrono>
#include <vector>

#include "DBSession.h"
#include "DBTaskKind.h"
#include "support/MemoryReserve.h"

namespace Velmar {

namespace {

std::mutex sThreadsMutex;  // guards their turns, too
auto& sThreads = *new std::vector<std::pair<DBFileUser const*, DBSideThread*>>;
std::uint64_t sTimesWanted = 0;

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
  {
    std::lock_guard const lock(sThreadsMutex);
    mTurn.notify_one();
  }
  Wait();
}

// Or the end, before it has begun.
void DBSideThread::AwaitTurn() {
  std::unique_lock lock(sThreadsMutex);
  mState = kWaiting;
  GiveTurn(mFileUser);
  mTurn.wait(lock, [this] { return mState == kAtWork || mHandler->IsTerminated(); });
}

// Each that works has a session and a temporary file.
void DBSideThread::GiveTurn(DBFileUser const& fileUser) {
  constexpr int kMostAtOnce = 16;
  int atWork = 0;
  DBSideThread* next = nullptr;
  for (auto const& [user, thread] : sThreads) {
    if (user != &fileUser) continue;
    atWork += thread->mState == kAtWork;
    if (thread->mState == kWaiting && (!next || thread->mLastWanted >= next->mLastWanted)) next = thread;
  }
  if (!next || atWork >= kMostAtOnce) return;
  next->mState = kAtWork;
  next->mTurn.notify_one();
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
  for (DBSideThread* const thread : threads) thread->mHandler->SetTerminated(true);
  for (DBSideThread* const thread : threads) thread->End();
}

bool DBSideThread::WaitFor(std::uint32_t milliseconds) {
  if (milliseconds != 0) {
    std::lock_guard const lock(sThreadsMutex);
    mLastWanted = ++sTimesWanted;
    mTurn.notify_one();  // it may have been stopped
  }
  std::unique_lock lock(mMutex);
  return mEnded.wait_for(lock, std::chrono::milliseconds(milliseconds), [this] { return mHasEnded; });
}

void DBSideThread::Main() {
  MemoryReserve const reserve;  // others wait for its end
  Task task(kSorting, Task::kCancellable, 0, 0);
  task.Begin();
  AwaitTurn();
  {
    MemoryReserve::Pause const untilItsEnd;  // it may take any amount
    Work(task);
  }
  {
    std::lock_guard const lock(sThreadsMutex);
    mState = kIdle;
    GiveTurn(mFileUser);
  }
  {
    std::lock_guard const lock(mMutex);
    mHasEnded = true;
    mEnded.notify_all();
  }
  mHandler->CallUpdateFunctions(task);
}

}  // namespace Velmar
