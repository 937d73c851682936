/*
 * Gives deferred jobs what they have in common: whom to notify, when that last happened, and the
 * blockers that are released with the job's error. A job keeps the session's id and the file's
 * serial number rather than the file user, which is looked up when a notification is sent. The
 * mutex guards the notifiers and the time of the last notification.
 */
#include "DeferredJob.h"

#include <algorithm>
#include <typeinfo>
#include <utility>

#include "DBNotifications.h"
#include "DBSession.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// --- JobNotifier -------------------------------------------------------------------------------------------

void JobNotifier::Notify(std::uint32_t sessionId, std::int32_t fileSerial) const {
  // The file may have been closed since the job was made; then there is nobody to tell.
  std::shared_ptr<DBFileUser> const fileUser = DBSession::GetFileUserRefFromIDs(sessionId, fileSerial);
  if (!fileUser) return;
  HBKey<31> key = KNull;
  std::uint32_t type = 0;
  if (field.HasSpec()) {
    key.Concat(field.GetTableKey(), rowPath);
    type = DBNotifications::kRecord;
    if (!(field.GetFieldKey() == KUnknown)) {
      HBKey<7> value;
      field.GetFieldRepetitionKey(value);
      key.Append(value);
      type = DBNotifications::kFieldValue;
      DBRecordContext::Get().NotifyUnstored(*fileUser, field.GetTableKey(), HBSerialKey<9>(rowPath), field);
    }
  } else if (!(ownerKey == KUnknown)) {
    // The high byte comes first: an index of 300 gives the bytes 01 2C.
    unsigned char const index[] = {static_cast<unsigned char>(ownerIndex >> 8),
                                   static_cast<unsigned char>(ownerIndex)};
    key.Concat(ownerKey, HBKey<3>(index, sizeof index));
    type = DBNotifications::kLayout;
  }
  // With neither a field nor an owner, the key stays null and the type is 0, without kLocal.
  DBNotifications::SendMesg(*fileUser, key, type ? type | DBNotifications::kLocal : 0);
}

// --- DeferredJob -------------------------------------------------------------------------------------------

DeferredJob::DeferredJob(DBFileUser const& fileUser, HBSerialKey<5> const& baseTable)
    : mSessionId(fileUser.GetSessionID()), mFileSerial(fileUser.GetSerialNumber()), mBaseTable(baseTable) {}

DeferredJob::~DeferredJob() {
  // Has to be set before the release, which hands mError to each blocker.
  mError.Set(kErrorFileClosed);
  ReleaseBlockers();
}

bool DeferredJob::operator==(DeferredJob const& other) const {
  // Notifiers don't count: equal jobs may have different ones.
  return typeid(*this) == typeid(other) && mSessionId == other.mSessionId &&
         mFileSerial == other.mFileSerial && mBaseTable == other.mBaseTable;
}

void DeferredJob::AddNotifier(JobNotifier const& notifier) {
  LockMutex const lock(mMutex);
  mNotifiers.push_back(notifier);
}

void DeferredJob::AddNotifierFromJob(DeferredJob const& job) {
  // Copied before this job's mutex is taken, so that the mutexes of two jobs are never held
  // together here. Only the first notifier is taken over.
  std::vector<JobNotifier> const others = job.GetNotifiers();
  LockMutex const lock(mMutex);
  if (!others.empty() && std::find(mNotifiers.begin(), mNotifiers.end(), others.front()) == mNotifiers.end())
    mNotifiers.push_back(others.front());
}

void DeferredJob::RemoveNotifierFromJob(DeferredJob const& job) {
  std::vector<JobNotifier> const others = job.GetNotifiers();
  LockMutex const lock(mMutex);
  if (!others.empty()) std::erase(mNotifiers, others.front());
}

std::vector<JobNotifier> DeferredJob::GetNotifiers() const {
  LockMutex const lock(mMutex);
  return mNotifiers;
}

void DeferredJob::SendNotifications() {
  // Goes through a copy, so the mutex is free while Notify runs.
  for (JobNotifier const& notifier : GetNotifiers()) notifier.Notify(mSessionId, mFileSerial);
  SetNotified();
}

void DeferredJob::SetNotified() {
  LockMutex const lock(mMutex);
  mLastNotified = Tick::CurrentTick();
}

std::uint32_t DeferredJob::SecondsSinceNotified(Tick now) const {
  LockMutex const lock(mMutex);
  // 0 also stands for a job that has never notified.
  return mLastNotified.IsNever() ? 0 : now.DiffSecs(mLastNotified);
}

std::shared_ptr<JobBlocker> DeferredJob::CreateBlocker() {
  return mBlockers.emplace_back(std::make_shared<JobBlocker>());
}

void DeferredJob::ReleaseBlockers() {
  // The list is emptied before the first release, so a later call, such as the destructor's,
  // doesn't release a blocker twice.
  for (std::shared_ptr<JobBlocker> const& blocker : std::exchange(mBlockers, {})) blocker->Release(mError);
}

}  // namespace Velmar
