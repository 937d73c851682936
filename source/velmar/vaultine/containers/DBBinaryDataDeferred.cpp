// What is on another machine: streams that are not here yet, and the host.

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "DBSession.h"
#include "DeferredJob.h"
#include "RCConnection.h"
#include "support/ApplicationInfo.h"
#include "vaultine/containers/ContainerStore.h"

namespace Velmar {

namespace {

class DeferredLoadStream final : public DeferredJob {
public:
  DeferredLoadStream(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& key,
                     QuadChar type)
      : DeferredJob(fileUser, table), mKey(key), mType(type) {}

  void Perform(DBFileUser& fileUser) override {
    std::shared_ptr<DBStoredContainer> const stored =
        DBContainerStore::Get().Hold(fileUser, GetBaseTable(), mKey);
    SetError(stored ? stored->Fetch(mType) : Error(kErrorMissing));
  }
  bool operator==(DeferredJob const& other) const override {
    auto const* const job = dynamic_cast<DeferredLoadStream const*>(&other);
    return job && DeferredJob::operator==(other) && job->mKey == mKey && job->mType == mType;
  }

private:
  HBSerialKey<5> const mKey;
  QuadChar const mType;
};

}  // namespace

int DBBinaryData::GetHostPlatform() const noexcept {
  constexpr int kUnknownPlatform = 15;
  if (mSourceFile == 0) return kUnknownPlatform;
  std::shared_ptr<DBFileUser> const fileUser = mStored ? mStored->FindFileUser(mSourceFile) : nullptr;
  DBHost const* const host = fileUser ? fileUser->GetHost() : nullptr;
  return ApplicationInfo::MaskExeType(host ? host->GetConnection()->GetRemoteExecutableType()
                                           : ApplicationInfo::GetExecutableType());
}

void DBBinaryData::AddNotifierTo(DeferredJob& job) const {
  if (!mDeferred) return;
  JobNotifier notifier;
  notifier.rowPath = mDeferred->row;
  notifier.field = mDeferred->field;
  notifier.ownerKey = mDeferred->layoutObject;
  notifier.ownerIndex = static_cast<std::uint16_t>(mDeferred->layoutObjectNumber);
  job.AddNotifier(notifier);
}

std::unique_ptr<DeferredJob> DBBinaryData::CreateDeferredLoadStreamJob(QuadChar const& type) const {
  std::shared_ptr<DBFileUser> const fileUser = mStored ? mStored->FindFileUser(mSourceFile) : nullptr;
  if (!fileUser) return nullptr;
  auto job = std::make_unique<DeferredLoadStream>(*fileUser, mTable, mKey, type);
  AddNotifierTo(*job);
  return job;
}

// Who names nobody to be told waits, also for others who have asked for the same.
Error ContainerStore::Fetch(DBBinaryData& value, QuadChar type) {
  std::shared_ptr<DBStoredContainer> const stored = value.GetStored();
  std::shared_ptr<DBFileUser> const fileUser = stored ? stored->FindFileUser(value.GetSourceFile()) : nullptr;
  if (!fileUser) return kErrorMissing;
  if (!value.IsDeferrable() && stored->MayBeReadFromAfar()) return 0;
  DBError result;
  if (fileUser->GetSession().ScheduleJob(value.CreateDeferredLoadStreamJob(type), value.IsDeferrable(),
                                         result))
    return result;
  return stored->IsHere(type) ? Error() : stored->Fetch(type);
}

}  // namespace Velmar
