#include "vaultine/locks/DBLockContinueThread.h"

#include <algorithm>

#include "support/MemoryReserve.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

DBLockContinuation::DBLockContinuation(DBLockContinueThread& thread, DBLockType type, DBLockType previousType,
                                       DBLockUser const& user, DBLockPathPtr const& path,
                                       DBLockArgs const* args, std::uint32_t timeout,
                                       std::uint64_t clientLockBlock)
    : mThread(thread),
      mType(type),
      mPreviousType(previousType),
      mUser(user),
      mPath(path),
      mArgs(args ? *args : DBLockArgs()),
      mModCount(KNull),
      mTimeout(timeout),
      mClientLockBlock(clientLockBlock) {
  // The caller's own place for the count is gone by the time it is known.
  if (mArgs.GetModCount()) mArgs.SetModCount(&mModCount);
}

DBLockRequest DBLockContinuation::GetRequest(std::unique_ptr<DBLockContinuation>& self) const noexcept {
  return {mType, mPreviousType, mUser, mPath, &mArgs, mTimeout, &self};
}

bool DBLockContinuation::IsDue() const noexcept {
  return mIsReady ||
         (mTimeout != kNoTimeLimit && mStart.DiffCurrentMicroSecs() >= mTimeout * std::uint64_t{1000000});
}

void DBLockContinueThread::AddContinuation(std::unique_ptr<DBLockContinuation> continuation) {
  LockMutex hold(mMutex);
  mWaiting.push_back(std::move(continuation));
  mCondition.Signal();  // its time runs from now on
}

void DBLockContinueThread::ContinuationIsReady(DBLockContinuation& continuation) {
  LockMutex hold(mMutex);
  continuation.mIsReady = true;
  mCondition.Signal();
}

void DBLockContinueThread::Quit() {
  LockMutex hold(mMutex);
  mQuit = true;
  mCondition.Signal();
}

// Those that were woken or have run out of time; waits a while when there are none.
std::vector<std::unique_ptr<DBLockContinuation>> DBLockContinueThread::TakeDue() {
  constexpr std::int32_t kPoll = 100;  // milliseconds by which a time-out may be late
  std::vector<std::unique_ptr<DBLockContinuation>> due;
  LockMutex hold(mMutex);
  auto const first =
      std::stable_partition(mWaiting.begin(), mWaiting.end(), [](auto const& c) { return !c->IsDue(); });
  std::move(first, mWaiting.end(), std::back_inserter(due));
  mWaiting.erase(first, mWaiting.end());
  if (due.empty() && !mQuit) mCondition.Wait(mMutex, mWaiting.empty() ? -1 : kPoll);
  return due;
}

void DBLockContinueThread::Main() {
  while (!mQuit) {
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    // Finished outside of the mutex: others take it while they hold a bucket's gate.
    for (auto const& continuation : TakeDue()) mLockMgr.Finish(*continuation, true);
  }
}

void DBLockContinueThread::DropWaiting() {
  std::vector<std::unique_ptr<DBLockContinuation>> dropped;
  {
    LockMutex hold(mMutex);
    dropped.swap(mWaiting);
  }
  for (auto const& continuation : dropped) mLockMgr.Finish(*continuation, false);
}

}  // namespace Velmar
