#include "vaultine/valuelists/DBValueListCache.h"

#include <algorithm>

#include "DBCalcFormula.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "support/Clock.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kShortWhile = 2000;  // milliseconds

void Append(std::string& name, HBAbstractKey const& key) {
  name.append(reinterpret_cast<char const*>(key.GetKeyString()), key.Length() + 1u);
}

// Formulas may ask who it is, what time it is and anything else, so their results are kept for a short while, and for one
// user.
void KeepForUser(DBValueListCache::Place& place, DBFileUser const& fileUser) {
  place.isPersonal = true;
  place.stamp.push_back(fileUser.GetCreateStamp());  // of another file it may have a new one
  place.stamp.push_back(Tick::CurrentTick().GetValue() / kShortWhile);
  place.stamp.push_back(fileUser.GetAccessVersion());  // he may have logged in as somebody else
  std::uint64_t globals = 0;  // of any table, which he may change just before he asks
  DBCatalog::DBMemberIterator tables(fileUser.GetTableCatalog(), DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (tables.Next()) {
    if (DBTableProxy const* const table = fileUser.FindTableProxy(tables.CurrentKey()))
      globals += table->CountGlobalChanges();
  }
  place.stamp.push_back(globals);
}

// Records of other tables, and the variables of all files, since formulas lead from one to the next. Scripts set some all the time, so only
// lists that follow them are made anew.
void AddSources(DBValueListCache::Place& place, DBFileUser& fileUser, DBFieldSources&& sources) {
  bool const readsVariables = sources.MayReadVariables();
  place.stamp.push_back(sources.CountRecordChanges());
  if (!readsVariables) return;
  std::uint64_t changes = fileUser.GetGlobalVars().CountChanges();
  if (fileUser.HasSession()) {
    for (std::shared_ptr<DBFileUser> const& other : fileUser.GetSession().GetFileUserListCopy())
      changes += other->GetGlobalVars().CountChanges();
  }
  place.stamp.push_back(changes);
}

// Whoever has the same privilege set sees the same records, unless a formula hides some, or those that others have made.
void AddTable(DBValueListCache::Place& place, DBFileUser& user, HBSerialKey<5> const& table) {
  DBTableProxy& proxy = user.GetTableProxy(table);
  DBFileUser& fileUser = proxy.GetFileUser();
  DBFile* const file = fileUser.GetMainFile();
  place.stamp.push_back(file ? file->GetTableChanges(proxy.GetTableKey()).GetCommitCount() : 0);
  if (proxy.HasOwnRecords()) {  // which are this user's alone
    place.isPersonal = true;
    place.stamp.push_back(fileUser.GetCreateStamp());
    place.stamp.push_back(proxy.GetDataVersion());
  }
  Append(place.name, proxy.GetTableKey());
  place.stamp.push_back(fileUser.GetSerialNumber());  // another file has a new one each time it is opened
  place.name += fileUser.HasGlobalAccess() ? '*' : '/';
  if (fileUser.HasGlobalAccess()) return;
  if (DBPrivileges const* const privileges = fileUser.GetPrivileges()) {
    Append(place.name, privileges->GetKey());
    place.stamp.push_back(privileges->GetModCount().GetValue());
  }
  DBAccess const access(fileUser, proxy.GetTableKey());
  if (access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows) return;
  KeepForUser(place, fileUser);
  if (DBCalcFormula const* const rule = access.GetAccessFilter(DBAccess::kView))
    AddSources(place, fileUser, {fileUser, *rule});
}

// Of related records their user sees what he has not committed yet, and nobody else may.
void AddRelatedTable(DBValueListCache::Place& place, DBFileUser& user, HBSerialKey<5> const& table) {
  AddTable(place, user, table);
  DBTableProxy& proxy = user.GetTableProxy(table);
  if (!proxy.HasHeldRows()) return;
  KeepForUser(place, proxy.GetFileUser());
  place.stamp.push_back(proxy.GetDataVersion());
}

// As this user has them: they may decide which records are related, and formulas read them.
void AddGlobals(DBValueListCache::Place& place, DBTableProxy& proxy) {
  HBKey<15> path(proxy.GetTableKey());
  path.Append(KGlobal);
  HBPosition globals;
  std::string values;
  if (proxy.GetGlobalRowPos(globals) == 0)
    HBPosition(proxy.GetFileUser().GetTempFile(), KNull).ReadTree(path, values, SIZE_MAX);
  place.stamp.push_back(std::hash<std::string>()(values));
}

void AddField(DBValueListCache::Place& place, DBFileUser& fileUser, DBFieldSpec const& spec) {
  Append(place.name, spec.GetTableKey());
  Append(place.name, spec.GetFieldKey());
  DBField const field(fileUser.GetTableProxy(spec.GetTableKey()).GetFieldCatalog(), spec.GetFieldKey());
  place.stamp.push_back(field.GetModCount().GetValue());
  // What is calculated anew each time depends on more than records, and global values are each user's own.
  if (!field.HasAnyOfOptions(DBField::kUnstored | DBField::kGlobal)) return;
  KeepForUser(place, fileUser);
  if (&field.GetFileUser() != &fileUser) KeepForUser(place, field.GetFileUser());
  AddSources(place, fileUser, {fileUser, spec});
}

// The same values are related otherwise once they are numbers, or words of another language, and then another one may come first.
void AddWay(DBValueListCache::Place& place, DBFileUser& fileUser, DBRelationWay const& way) {
  auto const add = [&](DBFieldSpec const& field) {
    if (field.HasSpec()) place.stamp.push_back(DBField(fileUser, field).GetModCount().GetValue());
  };
  for (DBRelationWay::Step const& step : way.GetSteps())
    std::for_each(step.fields.begin(), step.fields.end(), add);
  if (!way.GetOrder()) return;
  for (DBSortSpec::Entry const& entry : way.GetOrder()->GetEntries()) {
    add(entry.GetFieldSpec());
    if (entry.GetValueListKey().IsEmpty()) continue;
    place.stamp.push_back(DBValueList(fileUser, entry.GetValueListKey()).GetModCount().GetValue());
  }
}

}  // namespace

DBValueListCache::Place DBValueListCache::MakePlace(DBFileUser& fileUser, DBFieldValuesSpec const& spec) {
  Place place;
  AddField(place, fileUser, spec.primary);
  place.name += static_cast<char>(spec.byWord);
  place.name += static_cast<char>(spec.language);
  HBSerialKey<5> const& from = spec.primary.GetTableKey();
  AddTable(place, fileUser, from);
  if (!spec.secondary.HasSpec()) return place;

  AddField(place, fileUser, spec.secondary);
  place.name += std::to_string(spec.secondary.GetRepetition());  // of the first field all are listed
  place.name += static_cast<char>(spec.sortsBySecondary);
  HBSerialKey<5> const& to = spec.secondary.GetTableKey();
  place.stamp.push_back(fileUser.GetRelationCatalog().GetModCount().GetValue());
  std::vector<HBSerialKey<5>> way;
  if (!(from == to)) fileUser.GetTableAliasCatalog().GetRelatedTableList(from, to, way);
  for (std::size_t i = 1; i < way.size(); ++i) AddRelatedTable(place, fileUser, way[i]);
  auto const relations = way.empty() ? nullptr : DBRelationWay::Find(fileUser, from, to);
  if (relations && relations->GetVersion(fileUser).empty()) KeepForUser(place, fileUser);
  if (relations) AddWay(place, fileUser, *relations);
  if (way.empty()) way.push_back(from);
  for (std::size_t i = 0; place.isPersonal && i < way.size(); ++i)
    AddGlobals(place, fileUser.GetTableProxy(way[i]));
  return place;
}

DBValueListCache::Place DBValueListCache::MakePlace(DBValueList const& typedValues, DBDataType type) {
  Place place{"typed", {typedValues.GetModCount().GetValue()}};
  place.name += static_cast<char>(type);
  Append(place.name, typedValues.GetKey());
  return place;
}

RefCountedObjPtr<DBValueListData> DBValueListCache::Find(Place const& place) {
  RefCountedObjPtr<DBValueListData> outdated;  // goes after the mutex
  std::lock_guard const lock(mMutex);
  auto const found = mEntries.find(place.name);
  if (found == mEntries.end()) return nullptr;
  if (found->second.stamp == place.stamp && found->second.data->IsReadable()) return found->second.data;
  outdated = std::move(found->second.data);
  mEntries.erase(found);
  return nullptr;
}

void DBValueListCache::Clear() {
  std::map<std::string, Entry> entries;  // go after the mutex
  std::lock_guard const lock(mMutex);
  entries.swap(mEntries);
}

void DBValueListCache::Store(Place const& place, RefCountedObjPtr<DBValueListData> const& data) {
  Entry entry{place.stamp, data};
  std::lock_guard const lock(mMutex);
  std::swap(mEntries[place.name], entry);
}

}  // namespace Velmar
