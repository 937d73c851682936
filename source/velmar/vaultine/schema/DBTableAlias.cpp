#include "DBTableAlias.h"

#include <algorithm>
#include <set>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRelation.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "support/Unicode.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/KnownDefinitions.h"

namespace Velmar {

// Below the node of an occurrence:
//   02      definition: key of the file reference · key of the table · 4 coordinates · 2 words · color,
//           4 bytes each. Keys begin with the byte of their length.
//   FB / O  the relationship that leads to occurrence O
// The catalog's data hold the map of all ways:
//   08 / X / Y    the first relationship on the way from X to Y
//   0E            see DBDependTriggers.cpp

namespace {

constexpr std::uint64_t kFirstAlias = 0x104080;
constexpr std::uint64_t kLastAlias = 0x20407F;

}  // namespace

DBTableAlias::DBTableAlias(DBTableAliasCatalog& catalog, HBAbstractKey const& key)
    : DBSchemaMember(catalog, key) {}

void DBTableAlias::ClearCachedData() {
  mIsLoaded = false;
  DBSchemaMember::ClearCachedData();
}

DBError DBTableAlias::Create(HBSerialKey<5> const& baseTable, HBSerialKey<5> const& file) {
  if (DBError const error = DBSchemaMember::Create(); error != 0) return error;
  mDefinition = Definition();
  mDefinition.file = file;
  mDefinition.table = baseTable;
  mIsLoaded = true;
  PutDefinition();
  return 0;
}

DBTableAlias::Definition const& DBTableAlias::GetDefinition() const {
  if (mIsLoaded) return mDefinition;
  mIsLoaded = true;
  mDefinition = Definition();
  if (!IsAliasTableKey(GetKey())) {
    mDefinition.table = GetKey();
    if (!(GetKey() == KUnknown) && IsBaseTableKey(GetKey()))
      mDefinition.file = DBTable(GetTableCatalog(), GetKey()).GetFileRefKey();
    return mDefinition;
  }
  auto const read = [](SwapIStream& stream, Definition& definition) {
    ReadKey(stream, definition.file);
    ReadKey(stream, definition.table);
    for (double& coordinate : definition.view.rectangle) stream.Get(coordinate);
    stream.Get(definition.view.words[0]).Get(definition.view.words[1]).Get(definition.view.color);
    return !stream.HasFailed();
  };
  DBTableAliasCatalog& catalog = GetTableAliasCatalog();
  return mDefinition =
             FindDefinition(*this, catalog.mDefinitionsMutex, catalog.mChanges, catalog.mDefinitions, read);
}

void DBTableAlias::PutDefinition() {
  BufferSwapOStream stream;
  stream.PutKey(mDefinition.file.GetKeyString()).PutKey(mDefinition.table.GetKeyString());
  for (double const coordinate : mDefinition.view.rectangle) stream.Put(coordinate);
  stream.Put(mDefinition.view.words[0]).Put(mDefinition.view.words[1]).Put(mDefinition.view.color);
  SetMemberData(KType, stream.GetBytes().data(), static_cast<std::uint32_t>(stream.GetBytes().size()));
  GetTableAliasCatalog().ClearCachedData(GetKey(), this);
}

void DBTableAlias::SetBaseTableKey(HBSerialKey<5> const& table) {
  if (!IsOpen()) return;
  GetDefinition();
  mDefinition.table = table;
  PutDefinition();
}

void DBTableAlias::SetViewAttributes(ViewAttributes const& view) {
  if (!IsOpen()) return;
  GetDefinition();
  mDefinition.view = view;
  PutDefinition();
}

DBError DBTableAlias::GetAccessError() const {
  if (!IsExternalTable()) return GetTableCatalog().MemberExists(GetBaseTableKey()) ? 0 : kErrorNoTable;
  if (DBDataSource* const source =
          IsForeignTable(true) ? GetFileUser().GetForeignDataSource(GetBaseTableFileKey(), true) : nullptr) {
    if (DBError const error = source->Connect(GetSchemaPtr()); error != 0) return error;
    return GetTableCatalog().MemberExists(GetBaseTableKey())
               ? source->LookupTable(GetBaseTableKey(), GetSchemaPtr())
               : DBError(kErrorNoTable);
  }
  std::shared_ptr<DBFileUser> other;
  DBError const error = GetFileUser().GetReferencedFileUser(GetBaseTableFileKey(), other);
  if (error != 0) return error == kErrorNoFileReference ? DBError(kErrorNoDataSource) : error;
  return other->GetTableCatalog().MemberExists(GetBaseTableKey()) ? 0 : kErrorNoTable;
}

DBFileUser& DBTableAlias::GetBaseTableFile() const {
  return IsExternalTable() ? GetTableProxy().GetFileUser() : GetFileUser();
}

void DBTableAlias::SetBaseTableFile(HBSerialKey<5> const& file) {
  if (!IsOpen()) return;
  GetDefinition();
  mDefinition.file = file;
  PutDefinition();
}

bool DBTableAlias::IsForeignTable(bool here) const {
  return IsExternalTable() && (GetFileUser().IsForeignReference(GetBaseTableFileKey()) ||
                               (!here && GetTableProxy().IsForeignTable()));
}

RefCountedObjPtr<DBTableIdentity> DBTableAlias::GetTableIdentity() const {
  return DBTable(GetTableCatalog(), GetBaseTableKey()).GetTableIdentity();
}

DBTableProxy& DBTableAlias::GetTableProxy() const { return GetFileUser().GetTableProxy(GetKey()); }

// --- Names -------------------------------------------------------------------------------------------------

unistring DBTableAlias::GetName() const {
  return IsTempTableKey(GetKey()) ? unistring() : DBSchemaMember::GetName();
}
DBError DBTableAlias::SetName(unistring const& name) {
  return IsTempTableKey(GetKey()) ? DBError(kErrorTemporaryTable) : DBSchemaMember::SetName(name);
}

DBError DBTableAlias::ValidateName(unistring const& name) const {
  DBTableAliasCatalog& catalog = GetTableAliasCatalog();
  DBError const error = CheckName(name, catalog);
  return error != 0 || DBFormulaContext::Get().IsTableName(catalog, name) ? error
                                                                          : DBError(kErrorNotFormulaName);
}

// In other sessions, and in this file's next ones, a temporary table of the same key is another one.
DBError DBTableAlias::DoCommitProcessing(InteractiveErrorHandler* handler) {
  DBError const error = Validate(handler);
  return error != 0 ? error : CheckNameAgain(GetTableAliasCatalog());
}

DBError DBTableAlias::Validate(InteractiveErrorHandler*) {
  return IsTempTableKey(GetKey()) || IsTempTableKey(GetBaseTableKey()) ? kErrorTemporaryTable : 0;
}

// The relationships stay with the original.
DBError DBTableAlias::Duplicate(DBCatalogMember const& source) {
  if (DBError const error = CreateCopy(source); error != 0) return error;
  HBPosition node;
  if (GetDataPos(node)) node.Delete(KRelations);
  return 0;
}

// --- Links -------------------------------------------------------------------------------------------------

std::vector<std::pair<HBSerialKey<5>, HBSerialKey<7>>> DBTableAlias::GetLinks() const {
  std::vector<std::pair<HBSerialKey<5>, HBSerialKey<7>>> links;
  HBPosition list;
  HBKey<255> neighbour;
  HBKey<7> relation;
  if (!GetDataPos(list, KRelations, false)) return links;
  while (list.GetNext(neighbour, relation) != HBPosition::kNoNode) {
    if (neighbour.Length() <= 5) links.emplace_back(neighbour, relation);
  }
  return links;
}

bool DBTableAlias::GetLink(HBAbstractKey const& neighbour, HBAbstractKey& relation) const {
  HBPosition list;
  return GetDataPos(list, KRelations, false) && list.Get(neighbour, relation) != HBPosition::kNoNode;
}

// Of an occurrence that isn't open they go into the file at once, and no commit asks whether its user may do that.
static bool MayChangeLinks(DBTableAlias const& alias) {
  DBFileUser const& fileUser = alias.GetFileUser();
  return alias.IsOpen() || (fileUser.HasGlobalAccess() && !fileUser.IsReadOnly());
}

void DBTableAlias::AddLink(HBAbstractKey const& neighbour, HBAbstractKey const& relation) {
  HBPosition list;
  if (MayChangeLinks(*this) && GetDataPos(list, KRelations, true)) list.Put(neighbour, relation);
}

bool DBTableAlias::DeleteLink(HBAbstractKey const& neighbour) {
  HBPosition list;
  return MayChangeLinks(*this) && GetDataPos(list, KRelations, false) && list.Delete(neighbour);
}

bool DBTableAlias::HasCascade() const {
  auto const links = GetLinks();
  return std::any_of(links.begin(), links.end(), [&](auto const& link) {
    DBRelation const relation(GetRelationCatalog(), link.second);
    return relation.GetOption(DBRelation::kCascadeDeletes, relation.GetDirection(GetKey()));
  });
}

DBError DBTableAlias::DoDeleteProcessing(InteractiveErrorHandler*) {
  if (HasRelated()) return kErrorInUse;
  return DBDepend::DeleteDependencyTable(GetTableAliasCatalog(), HBSerialKey<5>(GetKey()));
}

// --- The catalog -------------------------------------------------------------------------------------------

DBTableAliasCatalog::DBTableAliasCatalog(DBFileUser& fileUser)
    : DBSchemaCatalog(fileUser, KAliases, KTableAliasCatalog),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)) {}

bool DBTableAliasCatalog::HasAccessToMember(HBAbstractKey const& key) const {
  DBFileUser& fileUser = GetFileUser();
  if (DBTableAlias(const_cast<DBTableAliasCatalog&>(*this), key).IsExternalTable()) {
    // The file that has the table decides. Those of external sources are this one's.
    DBTableProxy const& proxy = fileUser.GetTableProxy(key);
    return proxy.GetFileUser().MayUseTable(proxy.GetTableKey());
  }
  return fileUser.HasGlobalAccess() || fileUser.MayUseTable(HBSerialKey<5>(key));
}

void DBTableAliasCatalog::ClearCachedData() {
  {
    std::lock_guard const lock(mDefinitionsMutex);
    mDefinitions.clear();
    mPlaces.reset();
    ++mChanges;
  }
  DBSchemaCatalog::ClearCachedData();
}

void DBTableAliasCatalog::ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) {
  {
    std::lock_guard const lock(mDefinitionsMutex);
    mDefinitions.erase(HBSerialKey<7>(key));
    mPlaces.reset();
    ++mChanges;
  }
  DBSchemaCatalog::ClearCachedData(key, spare);
}

DBError DBTableAliasCatalog::GenerateMemberKey(HBAbstractKey& key) {
  HBPosition data;
  if (!IsOpen() || !GetDataPos(data)) return 0;
  HBSerialKey<7> last;
  data.Get(KSerNum, last);
  std::uint64_t const stored = last.IsEmpty() ? kFirstAlias : last.GetValue();
  bool const isGiven = !key.IsEmpty();
  std::uint64_t const start = isGiven ? HBSerialKey<7>(key).GetValue() - 1 : stored;
  std::uint64_t value = start;
  do {
    value = (value >= kLastAlias ? kFirstAlias : value) + 1;
    if (value == start) return kErrorTooManyTables;
  } while (MemberExists(HBSerialKey<7>(value)));
  key = HBSerialKey<7>(value);
  // They begin anew behind the last one. Value lists may still name one that was deleted, and must not get the next.
  if (!isGiven || stored < value) data.Put(KSerNum, key);
  return 0;
}

HBSerialKey<5> DBTableAliasCatalog::GetBaseTableKey(HBAbstractKey const& key) {
  return IsAliasTableKey(key) ? DBTableAlias(*this, key).GetBaseTableKey() : HBSerialKey<5>(key);
}

// The triggers that the edit made are whole, but for what it kept; those that it left empty go.
bool DBTableAliasCatalog::StoreDerivedList(HBPosition const& target, HBPosition const& edited) const {
  HBPosition list;
  HBPosition stored;
  HBKey<255> table;
  if (!list.GetAnchor(edited, KDependencies)) return true;
  stored.SetAnchor(target, KDependencies);
  bool copied = true;
  while (copied && list.GetNext(table) != HBPosition::kNoNode) {
    HBPosition below;
    HBKey<255> first;
    if (!below.GetAnchor(list, table) || below.GetNext(first) == HBPosition::kNoNode) {
      stored.Delete(table);
    } else {
      copied = DBCatalogList::Replace(stored, list, table);
    }
  }
  return copied;
}

std::vector<DBTableAliasCatalog::Place> DBTableAliasCatalog::GetPlaces(HBAbstractKey const& baseTable) {
  // An edit that leaves the occurrences alone need not look at all of them.
  if (GetSchemaPtr() && GetSchemaPtr()->IsOpen() && GetChangedMembers(false).empty() &&
      GetChangedMembers(true).empty())
    return GetFileUser().GetTableAliasCatalog().GetPlaces(baseTable);
  std::uint32_t asked;
  {
    std::lock_guard const lock(mDefinitionsMutex);
    if (mPlaces) return (*mPlaces)[HBSerialKey<5>(baseTable)];
    asked = mChanges;
  }
  std::map<HBSerialKey<5>, std::vector<Place>> places;
  DBMemberTypedIterator<DBTableAlias> aliases(*this, kByKey);
  aliases.SetIgnorePrivileges(true);
  while (DBTableAlias const* const alias = aliases.GetNext()) {
    places[alias->GetBaseTableKey()].push_back(
        {HBSerialKey<5>(alias->GetKey()), alias->GetBaseTableFileKey()});
  }
  std::vector<Place> const found = places[HBSerialKey<5>(baseTable)];
  std::lock_guard const lock(mDefinitionsMutex);
  if (mChanges == asked) mPlaces = std::move(places);
  return found;
}

HBSerialKey<5> DBTableAliasCatalog::GetFirstTableAliasKey(HBAbstractKey const& baseTable) {
  std::vector<HBSerialKey<5>> const all = GetAllLocalTableAliases(baseTable);
  return all.empty() ? HBSerialKey<5>(KUnknown) : all.front();
}

DBFileUser& DBTableAliasCatalog::GetBaseFileUser(HBAbstractKey const& key) const {
  return IsAliasTableKey(key) ? GetFileUser().GetTableProxy(key).GetFileUser() : GetFileUser();
}

HBSerialKey<5> DBTableAliasCatalog::GetFirstTableAliasKey(DBFileUser const& fileUser,
                                                          HBAbstractKey const& baseTable) {
  if (&fileUser == &GetFileUser()) return GetFirstTableAliasKey(baseTable);
  for (Place const& place : GetPlaces(baseTable)) {
    std::shared_ptr<DBFileUser> other;
    if (!(place.file == KLocalToFile) && GetFileUser().GetReferencedFileUser(place.file, other, false) == 0 &&
        other.get() == &fileUser)
      return place.alias;
  }
  return KUnknown;
}

std::vector<HBSerialKey<5>> DBTableAliasCatalog::GetAllLocalTableAliases(HBAbstractKey const& baseTable) {
  std::vector<HBSerialKey<5>> found;
  HBSerialKey<5> const file = DBTable(GetTableCatalog(), baseTable).GetFileRefKey();
  for (Place const& place : GetPlaces(baseTable)) {
    if (place.file == file) found.push_back(place.alias);
  }
  return found;
}

namespace {

// Perhaps with a number behind it.
bool HasNameOf(unistring const& name, unistring const& table) {
  if (!name.starts_with(table)) return false;
  std::size_t const rest = table.size() + (name.compare(table.size(), 1, u" ") == 0 ? 1 : 0);
  return std::all_of(name.begin() + rest, name.end(), [](char16_t c) { return Unicode::IsNumber(c); });
}

}  // namespace

// The commit of the table calls it, and so may the application afterwards: "Orders 2" is no "Orders" then that has yet to follow.
DBError DBTableAliasCatalog::UpdateAliasNames(DBTable const& table, unistring const& oldName) {
  if (!GetSchemaPtr()) return 0;
  if (DBError const error = Open(); error != 0) return error;
  unistring const newName = table.GetName();
  if (newName == oldName) return 0;
  HBSerialKey<5> const file = table.GetFileRefKey();
  DBMemberTypedIterator<DBTableAlias> aliases(*this, kByKey);
  aliases.SetIgnorePrivileges(true);
  while (DBTableAlias* const alias = aliases.GetNext()) {
    unistring const name = alias->GetName();
    if (!(alias->GetBaseTableKey() == table.GetKey()) || !(alias->GetBaseTableFileKey() == file) ||
        !HasNameOf(name, oldName) || (newName.size() > oldName.size() && HasNameOf(name, newName)))
      continue;
    unistring const follower(newName + name.substr(oldName.size()));
    if (DBError const error = alias->ValidateName(follower); error != 0 && error != kErrorNotFormulaName)
      continue;
    static_cast<void>(ChangeInEdit(*alias, GetRoot(), [&](HBPosition& node) {
      unistring now;
      node.Get(KName, now);
      if (now == name) node.Put(KName, follower);  // else the application has just given it another one
    }));
  }
  return 0;
}

namespace {

// Formulas know even the fields of their own record by the occurrence that they were written for. Where that goes, another one of the
// table takes its place, or the table itself until it has one again. Their results stay as they are.
DBError KeepFormulas(DBFieldCatalog& fields, DBTableAliasCatalog& aliases,
                     std::set<HBSerialKey<5>> const& deleted) {
  HBSerialKey<5> const table = fields.GetTableKey();
  std::vector<HBSerialKey<5>> places = aliases.GetAllLocalTableAliases(table);
  if (places.empty()) places.push_back(table);
  DBMemberTypedIterator<DBField> members(fields, DBCatalog::kByKey);
  members.SetIgnorePrivileges(true);
  while (DBField* const field = members.GetNext()) {
    bool isChanged = false;
    for (DBField::CalculationSelector const selector :
         {DBField::kFieldFormula, DBField::kValidationFormula, DBField::kStoragePathFormula}) {
      DBCalcFormula const* const formula = field->GetCalculationCode(selector);
      HBSerialKey<5> const former = formula ? formula->GetCalcTableAliasKey() : HBSerialKey<5>(KUnknown);
      if (!deleted.contains(former) && (!(former == table) || places.front() == table)) continue;
      if (DBError const error = fields.Open(); error != 0) return error;
      HBPosition node;
      field->OverrideOptions(field->GetOptions(), true);  // which takes it into the edit
      bool const isKept =
          field->GetDataPos(node) &&
          std::any_of(places.begin(), places.end(), [&](HBSerialKey<5> const& place) {
            return DBFormulaContext::Get().SetContext(node, DBField::GetCalculationKey(selector), place);
          });
      if (!isKept) return DBFieldError(kErrorInUse, fields.GetFileUser(), {table, field->GetKey()});
      isChanged = true;
    }
    if (!isChanged) continue;
    field->ClearCachedData();
    DBDepend::UpdateDependencies(*field, false);
    if (DBError const error = DBDepend::DeleteDependencyTable(aliases, table); error != 0) return error;
  }
  return 0;
}

}  // namespace

DBError DBTableAliasCatalog::DoCommitProcessing(InteractiveErrorHandler*) {
  DBSchema* const schema = GetSchemaPtr();
  if (!schema) return 0;
  DBFileUser& fileUser = GetFileUser();
  std::set<HBSerialKey<5>> tables;
  std::set<HBSerialKey<5>> deleted;
  std::vector<HBSerialKey<7>> gone = GetChangedMembers(true);
  for (HBSerialKey<7> const& key : GetChangedMembers(false)) {
    DBTableAlias const former(fileUser.GetTableAliasCatalog(), key);
    DBTableAlias const now(*this, key);
    bool const isSame = former.GetBaseTableKey() == now.GetBaseTableKey() &&
                        former.GetBaseTableFileKey() == now.GetBaseTableFileKey();
    if (former.Exists() && !isSame) gone.push_back(key);  // it is another table's
  }
  for (HBSerialKey<7> const& member : gone) {
    HBSerialKey<5> const key(member);
    DBTableAlias const former(fileUser.GetTableAliasCatalog(), key);
    HBSerialKey<5> const table = former.GetBaseTableKey();
    if (former.IsExternalTable() && !former.IsForeignTable(true)) continue;
    if (!schema->GetTableCatalog().MemberExists(table)) continue;
    // Rules are changed with their privilege set alone, and value lists by themselves.
    if (unistring name; !GetAllLocalTableAliases(table).empty()) {
      if (fileUser.FindPrivilegesWithField({key}, KNull, name))
        return ErrorString(kErrorUsedByPrivileges, name);
      if (DBRecordContext::Get().FindValueList(fileUser, key, name)) return ErrorString(kErrorInUse, name);
    }
    deleted.insert(key);
    tables.insert(table);
  }
  for (HBSerialKey<7> const& key : GetChangedMembers(false)) {
    HBSerialKey<5> const table = GetBaseTableKey(key);
    bool const hadNone = fileUser.GetTableCatalog().MemberExists(table) &&
                         fileUser.GetTableAliasCatalog().GetAllLocalTableAliases(table).empty();
    if (hadNone) tables.insert(table);
  }
  for (HBSerialKey<5> const& table : tables) {
    if (!schema->GetTableCatalog().MemberExists(table)) continue;
    if (DBError const error = KeepFormulas(schema->GetFieldCatalog(table), *this, deleted); error != 0)
      return error;
  }
  return DBDepend::RebuildDependencies(*schema);
}

// --- The graph ---------------------------------------------------------------------------------------------

// Between two occurrences there is one way at most. The map knows the first step of every way, so that no
// search is needed.
bool DBTableAliasCatalog::GetNextRelation(HBAbstractKey const& from, HBAbstractKey const& to,
                                          HBAbstractKey& relation) const {
  return GetWays(from).Get(to, relation);
}

DBCatalogList DBTableAliasCatalog::GetWays(HBAbstractKey const& from) const {
  HBKey<10> path(KGlobal);
  path.Append(from);
  return GetList(path);
}

namespace {

using Ways = std::vector<std::pair<HBKey<5>, HBKey<7>>>;

Ways ReadWays(DBCatalogList list) {
  Ways ways;
  HBKey<255> to;
  HBKey<7> relation;
  while (list.GetNext(to, relation)) {
    if (to.Length() <= 5) ways.emplace_back(to, relation);
  }
  return ways;
}

}  // namespace

DBError DBTableAliasCatalog::ConnectAliases(HBSerialKey<5> const& a, HBSerialKey<5> const& b,
                                            HBAbstractKey const& relation) {
  if (DBError const error = Open(); error != 0) return error;
  if (a == KUnknown || b == KUnknown) return 0;
  for (auto const& [from, to] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    DBTableAlias alias(*this, *from);
    DBError const error = ChangeInEdit(alias, GetRoot(), [&to = *to, &relation](HBPosition& node) {
      HBPosition(node, KRelations).Put(to, relation);
    });
    if (error != 0) return error;
  }
  Ways const fromA = ReadWays(GetWays(a));
  Ways const fromB = ReadWays(GetWays(b));
  for (auto const& [near, far, nearWays, farWays] :
       {std::tuple(&a, &b, &fromA, &fromB), std::tuple(&b, &a, &fromB, &fromA)}) {
    auto const connect = [&far = *far, &farWays = *farWays](DBCatalogList ways, HBAbstractKey const& step) {
      ways.Put(far, step);
      for (auto const& [beyond, first] : farWays) ways.Put(beyond, step);
    };
    connect(GetWays(*near), relation);
    // Who reached the near end goes on to the far one with the same first step.
    for (auto const& [other, first] : *nearWays) {
      DBCatalogList ways = GetWays(other);
      HBKey<7> step;
      if (!ways.Get(*near, step) || !step.IsValidSerialKey()) return -1;
      connect(ways, step);
    }
  }
  SetDirty(true);
  return 0;
}

void DBTableAliasCatalog::DisconnectAliases(HBSerialKey<5> const& a, HBSerialKey<5> const& b) {
  if (a == KUnknown || b == KUnknown || Open() != 0) return;
  for (auto const& [from, to] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    DBTableAlias alias(*this, *from);
    static_cast<void>(ChangeInEdit(alias, GetRoot(), [&to = *to](HBPosition& node) {
      if (HBPosition links; links.GetAnchor(node, KRelations)) links.Delete(to);
    }));
  }
  HBKey<7> removed;
  if (!GetNextRelation(a, b, removed)) return;
  // Each side: its end, and those that reach the other end through it.
  std::vector<HBKey<5>> sides[2] = {{HBKey<5>(a)}, {}};
  for (auto const& [to, first] : ReadWays(GetWays(a))) (first == removed ? sides[1] : sides[0]).push_back(to);
  for (int const from : {0, 1}) {
    for (HBKey<5> const& left : sides[from]) {
      DBCatalogList ways = GetWays(left);
      for (HBKey<5> const& right : sides[1 - from]) ways.Delete(right);
    }
  }
  SetDirty(true);
}

HBSerialKey<5> DBTableAliasCatalog::FindMatchField(std::vector<HBSerialKey<5>> const& occurrences,
                                                   HBSerialKey<5> const& field) {
  for (HBSerialKey<5> const& occurrence : occurrences) {
    for (auto const& [neighbour, key] : DBTableAlias(*this, occurrence).GetLinks()) {
      DBRelation const relation(GetRelationCatalog(), key);
      bool const isLeft = relation.GetDirection(occurrence);
      auto const predicates = relation.GetJoinPredicates();
      if (std::any_of(predicates.begin(), predicates.end(),
                      [&](auto const& entry) { return entry.second.GetRelatedField(!isLeft) == field; })) {
        return occurrence;
      }
    }
  }
  return KUnknown;
}

bool DBTableAliasCatalog::GetRelatedTableList(HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                              std::vector<HBSerialKey<5>>& path) {
  if (from == to) {
    if (!MemberExists(from)) return false;
    path.push_back(from);
    return true;
  }
  std::size_t const before = path.size();
  std::uint32_t steps = GetMemberCount();  // a damaged map might lead in a circle
  HBSerialKey<5> current = from;
  HBKey<7> relation;
  while (!(current == to) && steps-- > 0 && GetNextRelation(current, to, relation)) {
    path.push_back(current);
    DBRelation const step(GetRelationCatalog(), relation);
    current = step.GetRelatedTable(step.GetDirection(current));
  }
  if (current == to) {
    path.push_back(to);
    return true;
  }
  path.resize(before);
  return false;
}

}  // namespace Velmar
