#include "vaultine/schema/DBRelationWay.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"

namespace Velmar {

std::shared_ptr<DBRelationWay const> DBRelationWay::Find(DBFileUser& fileUser, HBSerialKey<5> const& from,
                                                         HBSerialKey<5> const& to) {
  return fileUser.GetRelationCatalog().FindWay(from, to);
}

DBRelationWay::DBRelationWay(DBFileUser& fileUser, std::vector<HBSerialKey<5>> const& tables)
    : mTables(tables) {
  for (HBSerialKey<5> const& table : mTables)
    mIsWithinFile = mIsWithinFile && &fileUser.GetTableProxy(table).GetFileUser() == &fileUser;
  mSchemaVersion = GetSchemaVersion(fileUser);
  mSteps.reserve(mTables.size() - 1);
  for (std::size_t i = 1; i < mTables.size(); ++i) AddStep(fileUser, mTables[i - 1], mTables[i]);
}

void DBRelationWay::AddStep(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
  Step& step = mSteps.emplace_back();
  step.from = from;
  step.to = to;
  HBSerialKey<7> key;
  if (!fileUser.GetTableAliasCatalog().GetNextRelation(from, to, key)) return;
  DBRelation const relation(fileUser.GetRelationCatalog(), key);
  bool const fromLeft = relation.GetDirection(from);
  mIsSorted = relation.GetOption(DBRelation::kSortRelated, fromLeft);
  mOrder = relation.GetSortSpec(fromLeft);
  mCreatesRelated = relation.GetOption(DBRelation::kCreateRelated, fromLeft);
  step.takesAll = relation.IsCartesianProduct(fromLeft);
  for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
    if (predicate.GetType() >= DBJoinPred::kJoinCartesian) continue;
    Predicate const one{fromLeft ? DBJoinPred::TransposeType(predicate.GetType()) : predicate.GetType(),
                        predicate.GetRelatedField(fromLeft), predicate.GetRelatedField(!fromLeft)};
    step.fields.emplace_back(to, one.wanted);
    step.fields.emplace_back(from, one.given);
    DBField const wanted(fileUser, step.fields[step.fields.size() - 2]);
    DBField const given(fileUser, step.fields.back());
    for (DBField const* const field : {&wanted, &given})
      mLacksField = mLacksField || (field->GetFileUser().HasFile() && !field->Exists());
    mIsSteady = mIsSteady && !wanted.HasOptions(DBField::kUnstored) &&
                !given.HasAnyOfOptions(DBField::kUnstored | DBField::kGlobal);
    // One value for the whole table tells no rows apart.
    if (!step.takesAll && !wanted.HasOptions(DBField::kGlobal)) step.predicates.push_back(one);
  }
}

// Others may change the fields of their files.
std::uint64_t DBRelationWay::GetSchemaVersion(DBFileUser& fileUser) const {
  std::uint64_t version = fileUser.GetLocalSchemaVersion();
  if (mIsWithinFile) return version;
  for (HBSerialKey<5> const& table : mTables)
    version =
        version << 7 ^ version >> 57 ^ fileUser.GetTableProxy(table).GetFileUser().GetLocalSchemaVersion();
  return version;
}

std::string DBRelationWay::CountChanges(DBFileUser& fileUser) const {
  std::string version;
  version.reserve((mTables.size() + 2) * sizeof mSchemaVersion);
  auto const add = [&](std::uint64_t count) {
    version.append(reinterpret_cast<char const*>(&count), sizeof count);
  };
  add(mSchemaVersion);
  std::uint64_t rights = 0;  // they decide which records are found
  for (HBSerialKey<5> const& table : mTables) {
    DBTableProxy const& proxy = fileUser.GetTableProxy(table);
    add(proxy.GetDataVersion());
    rights += proxy.GetFileUser().GetAccessVersion();
  }
  add(rights);
  return version;
}

// --- What the catalog keeps --------------------------------------------------------------------------------

std::shared_ptr<DBRelationWay const> DBRelationCatalog::FindWay(HBSerialKey<5> const& from,
                                                                HBSerialKey<5> const& to) {
  DBFileUser& fileUser = GetFileUser();
  std::uint32_t changes = 0;
  std::shared_ptr<DBRelationWay const> known;
  {
    std::lock_guard const lock(mDefinitionsMutex);
    changes = mChanges;
    if (auto const found = mWays.find({from, to}); found != mWays.end()) known = found->second;
  }
  // Outside of the lock: this may open another file, and then take in what others changed in this one.
  if (known && known->GetSchemaVersion(fileUser) == known->mSchemaVersion) return known;
  std::vector<HBSerialKey<5>> tables;
  if (!fileUser.GetTableAliasCatalog().GetRelatedTableList(from, to, tables)) return nullptr;
  std::shared_ptr<DBRelationWay const> const way(new DBRelationWay(fileUser, tables));
  std::shared_ptr<DBRelationWay const> former;  // goes outside of the lock
  std::lock_guard const lock(mDefinitionsMutex);
  if (changes == mChanges) former = std::exchange(mWays[{from, to}], way);
  return way;
}

}  // namespace Velmar
