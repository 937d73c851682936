#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <vector>

#include "DBError.h"
#include "support/Clock.h"
#include "support/Locks.h"

namespace Velmar {

class DBFileUser;

// Lets a thread wait for a job.
class VELMAR_EXPORT JobBlocker {
public:
  DBError Wait() {  // for the outcome of the job
    mReleased.P();
    return mError;
  }
  // The same, and does something now and then that the job may wait for.
  template <class Function>
  DBError Wait(Function const& meanwhile) {
    while (!mReleased.P(10)) meanwhile();
    return mError;
  }
  void Release(DBError const& error) {
    mError = error;
    mReleased.V();
  }

private:
  Semaphore mReleased;
  DBError mError;
};

// What a job brings up to date: a field of a record, a whole record, or something with a key and an index of
// its own. The session of the job is told when it has changed.
struct VELMAR_EXPORT JobNotifier {
  HBKey<9> rowPath = KNull;  // below the table
  DBFieldSpec field;
  HBSerialKey<5> ownerKey = KUnknown;  // counts when the field has no table
  std::uint16_t ownerIndex = 0;

  void Notify(std::uint32_t sessionId, std::int32_t fileSerial) const;
  friend bool operator==(JobNotifier const& a, JobNotifier const& b) noexcept {
    return a.rowPath == b.rowPath && a.field == b.field && a.ownerKey == b.ownerKey &&
           a.ownerIndex == b.ownerIndex;
  }
};

// Work that a session does later, on a thread of the engine; subclasses do it in Perform. It names its
// session and file by their numbers, so that both may go before it runs: it is made with a file user of the
// session that gets it, which takes no other one. Any thread may add notifiers; all else is done by its session.
class VELMAR_EXPORT DeferredJob {
public:
  DeferredJob() = default;
  DeferredJob(DBFileUser const& fileUser, HBSerialKey<5> const& baseTable);
  virtual ~DeferredJob();  // whoever still waits for it gets 100
  DeferredJob(DeferredJob const&) = delete;
  DeferredJob& operator=(DeferredJob const&) = delete;

  virtual void Perform(DBFileUser& /*fileUser*/) {}
  // Whether both do the same work: then DBSession::ScheduleJob does one of them alone. Here all of one class do, for one file and table:
  // a class whose jobs differ in more than that says so, or its jobs are lost.
  virtual bool operator==(DeferredJob const& other) const;

  std::uint32_t GetSessionID() const noexcept { return mSessionId; }
  std::int32_t GetSerialNumber() const noexcept { return mFileSerial; }  // of the file; 0 for none
  HBSerialKey<5> const& GetBaseTable() const noexcept { return mBaseTable; }
  DBError const& GetError() const noexcept { return mError; }
  void SetError(DBError const& error) { mError = error; }

  void AddNotifier(JobNotifier const& notifier);
  void AddNotifierFromJob(DeferredJob const& job);  // its first one, unless it is here already
  void RemoveNotifierFromJob(DeferredJob const& job);
  std::vector<JobNotifier> GetNotifiers() const;
  void SendNotifications();  // also while it runs
  void SetNotified();
  std::uint32_t SecondsSinceNotified(Tick now) const;  // 0 for never

  std::shared_ptr<JobBlocker> CreateBlocker();
  void ReleaseBlockers();

private:
  std::uint32_t const mSessionId = 0;
  std::int32_t const mFileSerial = 0;
  HBSerialKey<5> const mBaseTable;
  DBError mError;
  std::deque<std::shared_ptr<JobBlocker>> mBlockers;

  mutable Mutex mMutex;  // guards the two below
  std::vector<JobNotifier> mNotifiers;
  Tick mLastNotified;
};

}  // namespace Velmar
