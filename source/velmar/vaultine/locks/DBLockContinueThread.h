#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "support/Thread.h"
#include "vaultine/locks/DBLockTable.h"

namespace Velmar {

class DBLockContinueThread;
class DBLockMgr;

// A guest's request that waits for its file while no thread does. It keeps what the request referred to.
class DBLockContinuation {
public:
  DBLockContinuation(DBLockContinueThread& thread, DBLockType type, DBLockType previousType,
                     DBLockUser const& user, DBLockPathPtr const& path, DBLockArgs const* args,
                     std::uint32_t timeout, std::uint64_t clientLockBlock);

  DBLockRequest GetRequest(std::unique_ptr<DBLockContinuation>& self) const noexcept;
  DBLockType GetType() const noexcept { return mType; }
  DBLockUser const& GetUser() const noexcept { return mUser; }
  DBLockPathPtr const& GetPath() const noexcept { return mPath; }
  DBLockArgs const& GetArgs() const noexcept { return mArgs; }
  // The guest's own name for its request, and, when it asked for one, the modification count.
  std::uint64_t GetClientLockBlock() const noexcept { return mClientLockBlock; }
  HBAbstractKey const* GetModCount() const noexcept { return mArgs.GetModCount(); }

  DBLockContinueThread& GetThread() const noexcept { return mThread; }
  DBLockBlock& GetBlock() noexcept { return mBlock; }
  DBInternalLock* GetLock() const noexcept { return mLock; }
  void SetLock(DBInternalLock& lock) noexcept { mLock = &lock; }

private:
  friend class DBLockContinueThread;
  bool IsDue() const noexcept;

  DBLockContinueThread& mThread;
  DBLockType const mType;
  DBLockType const mPreviousType;
  DBLockUser const mUser;
  DBLockPathPtr const mPath;
  DBLockArgs mArgs;
  HBKey<255> mModCount;
  MicroTick const mStart = MicroTick::CurrentTick();
  std::uint32_t const mTimeout;
  std::uint64_t const mClientLockBlock;
  DBLockBlock mBlock{this};
  DBInternalLock* mLock = nullptr;
  bool mIsReady = false;  // guarded by the thread's mutex
};

// Finishes the requests that wait in the background, and tells their guests. The lock manager owns it.
class DBLockContinueThread : public Thread {
public:
  explicit DBLockContinueThread(DBLockMgr& lockMgr) : mLockMgr(lockMgr) {}
  unistring GetName() const override { return u"Velmar::DBLockContinueThread"; }

  // Both may be called under a bucket's gate.
  void AddContinuation(std::unique_ptr<DBLockContinuation> continuation);
  void ContinuationIsReady(DBLockContinuation& continuation);
  void Quit();
  void DropWaiting();  // once the thread has ended: those who still wait, without a word to their guests

protected:
  void Main() override;

private:
  std::vector<std::unique_ptr<DBLockContinuation>> TakeDue();

  DBLockMgr& mLockMgr;
  CMutex mMutex;
  ConditionVar mCondition;
  std::vector<std::unique_ptr<DBLockContinuation>> mWaiting;
  std::atomic<bool> mQuit{false};
};

}  // namespace Velmar
