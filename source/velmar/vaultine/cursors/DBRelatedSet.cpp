#include "DBRelatedSet.h"

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRelation.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"

namespace Velmar {

// Below 0F, the keys of both occurrences, that of the record, and two bytes for the repetition, whose first
// bit tells that all records may be seen, when there are many:
//     05  the rows     FE  the version of all that they were found by

namespace {

enum : int { kNotPossible = 5, kNoRelationship = 103 };
constexpr std::int64_t kFew = 1000;  // found again sooner than stored and read

}  // namespace

// At the node of the set, but stored only when somebody says so.
class DBRelatedSet::Rows : public DBAbstractRidList {
public:
  explicit Rows(HBPosition const& set) : DBAbstractRidList(true) { Initialize(set, KItems, true); }

private:
  HBPosition& GetRidListPosition() override { return mPosition; }
  HBPosition mPosition;
};

DBRelatedSet::Finder DBRelatedSet::sFinder = nullptr;

DBRelatedSet::DBRelatedSet(DBRecordCursor const& parent, HBSerialKey<5> const& related,
                           HBAbstractKey const& key, std::int16_t repetition, bool isUnrestricted)
    : DBRecordSet(parent.GetAliasFileUser(), related, parent.GetAliasFileUser().GetTableProxy(related), key,
                  kGivenKey),
      mParent(parent),
      mRows(std::make_unique<Rows>(GetPosition())),
      mRepetition(repetition),
      mIsUnrestricted(isUnrestricted) {}

std::shared_ptr<DBRelatedSet> DBRelatedSet::Create(DBRecordCursor const& parent,
                                                   HBSerialKey<5> const& related, std::int16_t repetition,
                                                   DBError* error) {
  DBFileUser& fileUser = parent.GetAliasFileUser();
  bool const isUnrestricted = fileUser.GetAllAccess(parent.GetAccessFlags()) != DBFileUser::kNotAll;
  HBKey<30> key;
  key.Concat(KJoinResults, parent.GetTableAliasKey(), related, parent.GetRowKey(),
             HBInt16Key(static_cast<std::uint16_t>(repetition | (isUnrestricted ? 0x8000 : 0))));
  DBTableProxy& proxy = fileUser.GetTableProxy(related);
  std::vector<std::shared_ptr<DBRowSet>> sets;
  proxy.GetRowSetPtrList(sets);
  std::shared_ptr<DBRelatedSet> set;
  for (auto const& known : sets) {
    if (known->GetKeyPath() == key) set = std::dynamic_pointer_cast<DBRelatedSet>(known);
  }
  if (!set) {
    set.reset(new DBRelatedSet(parent, related, key, repetition, isUnrestricted));
    proxy.AddRowSet(set);
  }
  DBError const result = set->Refresh();
  if (error) *error = result;
  return set;
}

// How often everything on the way was changed. It is compared for equality only.
std::string DBRelatedSet::GetVersion() const {
  DBFileUser& fileUser = GetFileUser();
  std::string version;
  auto const add = [&](std::uint64_t count) {
    version.append(reinterpret_cast<char const*>(&count), sizeof count);
  };
  add(fileUser.GetLocalSchemaVersion());
  std::vector<HBSerialKey<5>> way;
  fileUser.GetTableAliasCatalog().GetRelatedTableList(mParent.GetTableAliasKey(), GetTableKey(), way);
  for (HBSerialKey<5> const& table : way) add(fileUser.GetTableProxy(table).GetDataVersion());
  return version;
}

DBError DBRelatedSet::Refresh(bool force) {
  DBError const status = GetTableProxy().GetStatus();
  if (status != 0) return status;
  std::string const version = GetVersion();
  if (!force && version == mVersion) return 0;
  mVersion.clear();
  char known[200] = {};
  std::uint32_t size = 0;
  bool const hasKnown = GetPosition().Get(KModified, known, size, sizeof known) == HBPosition::kLeafNode;
  if (!force && hasKnown && version == std::string_view(known, std::min<std::size_t>(size, sizeof known))) {
    mRows->Flush(true);  // they are read anew
    mVersion = version;
    return 0;
  }
  DBError error = sFinder ? sFinder(*this, *mRows) : DBError(kNotPossible);
  SetStatus(error);
  if (error == 0) {
    error = SortByRelation();
    SetStatus(error);
  }
  ResetCursorOffsets();
  // What was found by half must not pass for the whole.
  if (error != 0) mRows->Clear();
  if (error == 0) mVersion = version;
  if (error == 0 && mRows->GetCount() > kFew) {
    mRows->Flush(false);
    GetPosition().Put(KModified, version.data(), static_cast<std::uint32_t>(version.size()));
  } else if (hasKnown) {
    GetPosition().Delete(KModified);
  }
  return error;
}

// The last relationship on the way says in which order its records stand.
DBError DBRelatedSet::SortByRelation() {
  DBRelation relation(GetFileUser().GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  if (relation.SetAtLast(mParent.GetTableAliasKey(), GetTableKey(), fromLeft) &&
      relation.GetOption(DBRelation::kSortRelated, fromLeft))
    return Sort(relation.GetSortSpec(fromLeft));
  ClearOrder();
  return 0;
}

void DBRelatedSet::AddRow(DBRow const& row) {
  DBRowSet::AddRow(row);
  ResetCursorOffsets();
}

bool DBRelatedSet::CanCreateRelated() const {
  DBRelation relation(GetFileUser().GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  return mParent.IsValidRowKey() && relation.SetAtLast(mParent.GetTableAliasKey(), GetTableKey(), fromLeft) &&
         relation.GetOption(DBRelation::kCreateRelated, fromLeft);
}

}  // namespace Velmar
