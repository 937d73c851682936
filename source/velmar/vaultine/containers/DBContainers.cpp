#include "vaultine/containers/DBContainers.h"

#include <algorithm>
#include <map>

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "DBResource.h"
#include "HBPosition.h"
#include "vaultine/containers/ContainerFunctions.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/storage/HBBesideFile.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

namespace {

using Key = HBSerialKey<5>;

// Counts with each commit how many records have which entry, in the same change of the file.
class ContainerFollower final : public DBRecordFollower {
public:
  static std::unique_ptr<DBRecordFollower> Make(DBFileUser& fileUser, Key const& table, std::uint32_t) {
    if (IsTempTableKey(table)) return nullptr;
    std::shared_ptr<std::vector<Key> const> fields = ContainerStore::GetFields(fileUser, table);
    if (fields->empty()) return nullptr;
    auto follower = std::make_unique<ContainerFollower>();
    follower->mFile = fileUser.GetMainFile();
    follower->mTable = table;
    follower->mFields = std::move(fields);
    return follower;
  }

  DBError Check(DBRecordChange const& change) override {
    if (change.before && change.after) {
      for (HBKey<15> const& key : change.changed) {
        if (!IsContainer(key)) continue;
        Count(*change.before, key, -1);
        Count(*change.after, key, 1);
      }
      return 0;
    }
    DBRecordValues const& values = change.before ? *change.before : *change.after;
    for (Key const& field : *mFields) {
      HBKey<15> key(field);
      if (values.Has(key)) Count(values, key, change.before ? -1 : 1);
      while (values.GetNext(key) && DBFieldSpec(key).GetFieldKey() == field)
        Count(values, key, change.before ? -1 : 1);
    }
    return 0;
  }
  void Follow(DBRecordChange const&) override {
    if (std::exchange(mIsDone, true)) return;
    for (auto const& [key, delta] : mDeltas) {
      if (delta != 0) ContainerStore::ChangeCount(*mFile, mTable, key, delta);
    }
  }
  bool HasWork() const override { return !mDeltas.empty(); }
  bool ReleasesContainers() const override {
    return std::any_of(mDeltas.begin(), mDeltas.end(), [](auto const& entry) { return entry.second < 0; });
  }

private:
  bool IsContainer(HBKey<15> const& key) const {
    return std::find(mFields->begin(), mFields->end(), DBFieldSpec(key).GetFieldKey()) != mFields->end();
  }
  void Count(DBRecordValues const& values, HBKey<15> const& key, std::int32_t delta) {
    DBTempDataPtr value;
    Key entry;
    if (values.Get(*value, key, kDataText) == 0 && DBData::ReadContainerKey(value->GetAsText(), entry))
      mDeltas[entry] += delta;
  }

  DBFile* mFile = nullptr;
  Key mTable;
  std::shared_ptr<std::vector<Key> const> mFields;
  std::map<Key, std::int32_t> mDeltas;
  bool mIsDone = false;
};

}  // namespace

void InstallContainers() {
  static auto& store = *new ContainerStore;
  InstallContainerFunctions();
  DBContainerStore::Install(&store);
  HBBesideFile::SetSyncCall([](HBFile& file) {
    auto* const database = dynamic_cast<DBFile*>(&file);
    if (database && database->GetContainerUses()->hasCompanion)
      database->GetContainerUses()->companion->BeforeFlush();
  });
  HBBesideFile::SetReplaceCall(OutsideList::HandOver);
  DBRecordFollower::Install(ContainerFollower::Make, DBRecordFollower::kContainers);
}

DBError DBResource::GetRuntimeClosingSplashImage(DBBinaryData& picture) {
  HBKey<5> key;
  key.Concat(HBSerialKey<2>(2), HBSerialKey<2>(78));
  HBPosition place;
  if (!sResourceRootPosition || !place.GetAnchor(*sResourceRootPosition, key)) return kErrorMissing;
  return picture.Load(place);
}

}  // namespace Velmar
