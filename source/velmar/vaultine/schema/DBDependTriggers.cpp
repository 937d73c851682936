#include "DBFileUser.h"
#include "DBRelation.h"
#include "DBTable.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {

// Below the data of the occurrence catalog, in 0E / T for each table T; F and G are fields, n the place of G
// in the order of evaluation, O and P occurrences:
//   FF 03                       version: 02 00 0E
//   FF / G                      n
//   F / 00                      F decides which records are related
//   F / 01                      F depends on itself
//   F / n+1                     G depends on F
//   FF 00, FF 01, FF 02 / n+1   G is evaluated when a record is created, or modified
//   FF FA, FF FB, FF FC / F     containers, summaries and what depends on them, fields with checks
//   00 / O / K / G              G depends on field K of another table; 00 / O / FF / G on any
//   00 / F / O / P              F is a match or sort field on the way from O to P
// A trigger is its type, its flags and the field with the length of its key.

namespace {

constexpr std::uint32_t kHasSameUses = 14;  // what a field uses is listed as today since this version

HBSerialKey<9> PlaceAfter(std::uint64_t number) { return HBSerialKey<9>(number + 1); }
bool IsField(HBAbstractKey const& used) { return !DBFieldSpec::IsPackedKey(used) && used < KAll; }

}  // namespace

void DBDepend::DBTriggerRec::SetField(DBField const& dependent) {
  field = dependent.GetKey();
  flags = dependent.GetFieldType();
  if (dependent.HasOptions(DBField::kUnstored)) flags |= kUnstored;
  if (dependent.HasOptions(DBField::kGlobal)) flags |= kGlobal;
}

void DBDepend::DBTriggerRec::Write(HBPosition& position, HBAbstractKey const& key) const {
  unsigned char bytes[8] = {type, flags};
  std::memcpy(bytes + 2, field.GetKeyString(), field.Length() + 1);
  position.Put(key, bytes, field.Length() + 3);
}

bool DBDepend::DBTriggerRec::ReadNext(HBPosition& position, HBAbstractKey& key) {
  unsigned char bytes[14] = {};
  std::uint32_t size = 0;
  *this = DBTriggerRec();
  if (position.GetNext(key, bytes, size, sizeof bytes) == HBPosition::kNoNode) return false;
  if (size < 3 || bytes[2] > 5 || size < bytes[2] + 3u || !HBAbstractKey::IsValid(bytes + 2)) return true;
  type = bytes[0];
  flags = bytes[1];
  field = HBKey<5>(bytes + 2);
  return true;
}

std::uint32_t DBDepend::ReadVersion(HBPosition lists) {
  HBInt16Key version;
  bool const hasAny = lists.Get(KDependencyVersion, version, 4) != HBPosition::kNoNode;
  return hasAny && version.Length() == 3 ? version.GetValue() : 0;
}

// --- Making the triggers of a table ------------------------------------------------------------------------

DBError DBDepend::RebuildTriggerTable(bool rebuildDirect) {
  if (rebuildDirect) {
    if (DBError const error = mFields.Open(); error != 0) return error;
    DBMemberTypedIterator<DBField> fields(mFields, DBCatalog::kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField* const field = fields.GetNext()) UpdateDependencies(*field, false);
  }
  BuildDirectDependencyList();
  HBPosition tables;
  if (!mAliases.GetDataPos(tables, KDependencies, true)) return kErrorReadWrite;
  HBPosition node;
  node.PutAnchor(tables, mFields.GetTableKey());
  node.Put(KDependencyVersion, HBInt16Key(kVersion));
  ExpandDependencies(node);
  HBKey<15> strict;
  strict.Concat(KRequired, KBegin);
  if (mFields.IsForeignTable()) node.PutNodeIfMissing(strict);
  MarkPureCalcs();
  SetAggregateDependencies();
  ConstructTriggerTable(node);
  return 0;
}

// A stored value can't follow what is not stored with its record.
void DBDepend::MakeUnstored(DBField& field) {
  std::uint32_t options = field.GetOptions() | DBField::kUnstored;
  if (mFields.IsOpen()) {
    options &= 0x47FFFFFF;
    mFields.PutDeferredOps(field,
                           (mFields.GetDeferredOps(field) & ~std::uint32_t{DBFieldCatalog::kBuildIndex}) |
                               DBFieldCatalog::kDeleteValues | DBFieldCatalog::kDeleteIndex);
  }
  field.OverrideOptions(options, mFields.IsOpen());
}

// Fields that its formula itself names count, and not those that only find related records.
void DBDepend::FollowUnstored(DBField& field, HBPosition& direct) {
  if (field.GetFieldType() != DBField::kCalculation) return;
  for (auto const& [used, type] : mClosures[field.GetKey()]) {
    if (field.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored)) return;
    HBKey<30> reference;
    reference.Concat(field.GetKey(), used);
    if (!IsField(used) || !direct.NodeExists(reference)) continue;
    DBField const source(mFields, used);
    if (source.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored) ||
        source.GetFieldType() == DBField::kSummary)
      MakeUnstored(field);
  }
}

void DBDepend::WriteTrigger(HBPosition& node, DBField& field, std::uint64_t number, HBKey<15> const& used,
                            DBDependType type) {
  bool const isCalculation = field.GetFieldType() == DBField::kCalculation;
  HBKey<30> place;
  auto const follow = [&](DBField const& source) {
    if (source.HasOptions(DBField::kForeignData))
      field.OverrideOptions(field.GetOptions() | DBField::kForeignData, mFields.IsOpen());
  };
  if (DBFieldSpec::IsPackedKey(used)) {
    DBFieldSpec const other{used};
    std::uint8_t const fieldType = field.GetFieldType();
    for (HBAbstractKey const* const what : {static_cast<HBAbstractKey const*>(&other.GetFieldKey()),
                                            static_cast<HBAbstractKey const*>(&KAll)}) {
      place.Concat(KBegin, other.GetTableKey(), *what, field.GetKey());
      node.Put(place, &fieldType, 1);
    }
    if (isCalculation) follow(DBField(mFields.GetFieldCatalog(other.GetTableKey()), other.GetFieldKey()));
    return;
  }
  if (used == KSummaryFields) {
    place.Concat(KSummaryFields, field.GetKey());
    node.Put(place, nullptr, 0);
    return;
  }
  DBTriggerRec trigger;
  trigger.type = type;
  trigger.SetField(field);
  if (IsField(used) && isCalculation) {
    DBField const source(mFields, used);
    if (field.HasOptions(DBField::kUnstored) && source.HasOptions(DBField::kGlobal))
      trigger.flags |= DBTriggerRec::kGlobalScope;
    follow(source);
  }
  if (used == field.GetKey()) {
    place.Concat(used, KOne);
  } else {
    place.Concat(used, PlaceAfter(number));
  }
  trigger.Write(node, place);
}

void DBDepend::ConstructTriggerTable(HBPosition& node) {
  std::uint64_t number = 0;
  HBPosition direct;
  HBKey<5> list;
  list.Concat(KDependencies, KDirect);
  bool const hasDirect = mFields.GetDataPos(direct, list, false);
  for (auto const& [size, key] : mOrder) {
    ++number;
    DBField field(mFields, key);
    if (hasDirect) FollowUnstored(field, direct);
    HBKey<30> place;
    place.Concat(KAll, key);
    node.Put(place, HBSerialKey<9>(number));
    for (auto const& [used, type] : mClosures[key]) WriteTrigger(node, field, number, used, type);
  }
}

bool DBDepend::ExpandDependencyList(DBFieldCatalog const& fields, std::vector<HBSerialKey<5>> const& changed,
                                    bool includeUnstored, std::map<HBSerialKey<7>, DBTriggerRec>& triggers,
                                    bool includeEntered) {
  HBPosition numbers;
  if (!fields.GetDependencyListPos(numbers, KAll)) return !triggers.empty();
  auto const add = [&](DBTriggerRec const& trigger) {
    HBSerialKey<7> number;
    if (numbers.Get(trigger.field, number, 8) != HBPosition::kNoNode) triggers.emplace(number, trigger);
  };
  for (HBSerialKey<5> const& key : changed) {
    DBField const field(const_cast<DBFieldCatalog&>(fields), key);
    if ((field.GetFieldType() == DBField::kCalculation && !field.HasOptions(DBField::kUnstored)) ||
        field.HasOptions(DBField::kEnterCalculation | DBField::kReplaceExisting) ||
        (includeEntered && field.HasAnyOfOptions(DBField::kEnterCalculation | DBField::kLookup))) {
      DBTriggerRec own;
      own.SetField(field);
      own.type = kDependBoth;
      add(own);
    }
    HBPosition list;
    HBKey<255> place;
    DBTriggerRec trigger;
    for (bool more = fields.GetDependencyListPos(list, key); more && trigger.ReadNext(list, place);) {
      if (trigger.type < kDependRelational && (includeUnstored || !(trigger.flags & DBTriggerRec::kUnstored)))
        add(trigger);
    }
  }
  return !triggers.empty();
}

// --- Fields that decide which records are related ----------------------------------------------------------

// Whether one of the fields reaches another table over another relationship than before the edit.
static bool HasOtherStarts(DBSchema& schema, DBFieldCatalog const& fields) {
  DBTableAliasCatalog const& aliases = schema.GetTableAliasCatalog();
  DBTableAliasCatalog const& stored = schema.GetFileUser().GetTableAliasCatalog();
  HBPosition starts;
  HBKey<15> path;
  path.Concat(KDependencies, KRelations);
  if (!fields.GetDataPos(starts, path, false)) return false;
  for (HBKey<255> field; starts.GetNext(field) != HBPosition::kNoNode;) {
    HBPosition contexts;
    if (!contexts.GetAnchor(starts, field)) continue;
    for (HBKey<255> context; contexts.GetNext(context) != HBPosition::kNoNode;) {
      HBPosition targets;
      if (!targets.GetAnchor(contexts, context)) continue;
      for (HBKey<255> target; targets.GetNext(target) != HBPosition::kNoNode;) {
        HBKey<7> before(KNull);
        HBKey<7> now(KNull);
        if (stored.GetNextRelation(context, target, before) !=
                aliases.GetNextRelation(context, target, now) ||
            !(before == now))
          return true;
      }
    }
  }
  return false;
}

// Of the tables that the edit has touched, and of all when the graph of relationships has changed: that
// reaches far.
DBError DBDepend::RebuildDependencies(DBSchema& schema) {
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  DBTableCatalog& tableCatalog = schema.GetTableCatalog();
  HBPosition tables;
  if (!aliases.GetDataPos(tables, KDependencies, true)) return kErrorReadWrite;
  HBKey<15> path;
  path.Concat(KTableAliasCatalog, KIndex, KDependencies);
  HBPosition stored;
  bool const wasStored = stored.GetAnchor(schema.GetFileUser().GetMainFile(), path);
  bool const hasOtherGraph = tables.NodeExists(KAll);
  std::atomic<bool>& hasCurrentLists = schema.GetFileUser().GetTableAliasCatalog().mHasCurrentLists;
  std::vector<HBSerialKey<7>> keys = tableCatalog.GetChangedMembers(false);
  std::set<HBSerialKey<7>> touched(keys.begin(), keys.end());
  HBKey<255> listed;
  for (tables.GetBegin(); tables.GetNext(listed) != HBPosition::kNoNode;) {
    if (listed.Length() <= 7 && tableCatalog.MemberExists(listed)) touched.emplace(listed);
  }
  keys.assign(touched.begin(), touched.end());
  if (hasOtherGraph || !hasCurrentLists) {
    keys.clear();
    DBCatalog::DBMemberIterator table(tableCatalog, DBCatalog::kByKey);
    table.SetIgnorePrivileges(true);
    while (table.Next()) keys.push_back(table.CurrentKey());
  }
  bool areCurrent = true;
  for (HBSerialKey<7> const& tableKey : keys) {
    HBSerialKey<5> const key(tableKey);
    HBPosition former;
    bool const isStored = wasStored && former.GetAnchor(stored, key);
    std::uint32_t const version = isStored ? ReadVersion(former) : kVersion;
    bool const isOutdated = version < kVersion;
    areCurrent = areCurrent && !isOutdated && (isStored || touched.contains(tableKey));
    if (!isStored || isOutdated || tables.NodeExists(key) ||
        (hasOtherGraph && HasOtherStarts(schema, schema.GetFieldCatalog(key)))) {
      DBDepend triggers(schema.GetFieldCatalog(key), aliases);
      if (DBError const error = triggers.RebuildTriggerTable(version < kHasSameUses); error != 0)
        return error;
    } else if (hasOtherGraph) {
      tables.CopyFrom(stored, key, 0, nullptr);
      DeleteRelationalDependents(tables, key);
    } else {
      continue;
    }
    WriteRelationalDependents(schema, tables, key, aliases.GetAllLocalTableAliases(key),
                              isStored && !isOutdated && !hasOtherGraph);
  }
  if (areCurrent) hasCurrentLists = true;
  if (!hasOtherGraph) return 0;
  DBMemberTypedIterator<DBTableAlias> alias(aliases, DBCatalog::kByKey);
  alias.SetIgnorePrivileges(true);
  while (DBTableAlias const* const external = alias.GetNext()) {
    HBSerialKey<5> const key(external->GetKey());
    if (!external->IsExternalTable()) continue;
    tables.PutNode(key);
    WriteRelationalDependents(schema, tables, key, {key}, false);
  }
  return 0;
}

void DBDepend::DeleteRelationalDependents(HBPosition const& tables, HBSerialKey<5> const& table) {
  HBPosition node;
  HBPosition list;
  HBKey<255> key;
  std::vector<HBKey<30>> obsolete;
  if (!node.GetAnchor(tables, table)) return;
  for (bool more = list.GetAnchor(node, KBegin); more && list.GetNext(key) != HBPosition::kNoNode;) {
    if (IsAliasTableKey(key)) continue;
    HBKey<30> path;
    path.Concat(KBegin, key);
    obsolete.push_back(path);
  }
  while (node.GetNext(key) != HBPosition::kNoNode && key < KAll) {
    if (key == KBegin || !list.GetAnchor(node, key)) continue;
    DBTriggerRec trigger;
    HBKey<255> place;
    HBPosition writer(list);
    bool hasOthers = false;
    while (trigger.ReadNext(list, place)) {
      if (trigger.type == kDependRelational) {
        HBKey<30> path;
        path.Concat(key, place);
        obsolete.push_back(path);
        continue;
      }
      hasOthers = true;
      if (!(trigger.flags & DBTriggerRec::kRelational)) continue;
      trigger.flags &= static_cast<std::uint8_t>(~DBTriggerRec::kRelational);
      trigger.Write(writer, place);
    }
    if (!hasOthers) obsolete.emplace_back(key);
  }
  for (HBKey<30> const& path : obsolete) node.Delete(path);
}

// By which records on the other side of a relationship are found and sorted.
std::vector<HBSerialKey<5>> DBDepend::GetFieldsOfStep(DBSchema& schema, HBSerialKey<7> const& relationKey,
                                                      HBSerialKey<5> const& from) {
  DBRelation const relation(schema.GetRelationCatalog(), relationKey);
  bool const isLeft = relation.GetDirection(from);
  std::vector<HBSerialKey<5>> fields;
  for (auto const& [place, predicate] : relation.GetJoinPredicates())
    fields.push_back(predicate.GetRelatedField(!isLeft));
  if (!relation.GetOption(DBRelation::kSortRelated, !isLeft)) return fields;
  for (DBSortSpec::Entry const& entry : relation.GetSortSpec(!isLeft).GetEntries())
    fields.push_back(entry.GetFieldSpec().GetFieldKey());
  return fields;
}

// For the ways that begin at occurrences of the table. With `keepsWays` the file has them already.
void DBDepend::WriteRelationalDependents(DBSchema& schema, HBPosition const& tables,
                                         HBSerialKey<5> const& table,
                                         std::vector<HBSerialKey<5>> const& occurrences, bool keepsWays) {
  HBPosition node;
  HBPosition lists(tables);
  std::set<HBSerialKey<7>> fields;
  for (HBSerialKey<5> const& from : occurrences) {
    // Many ways have the same first step.
    std::map<HBSerialKey<7>, std::vector<HBSerialKey<5>>> steps;
    auto const getFields = [&](HBSerialKey<7> const& relation) -> std::vector<HBSerialKey<5>> const& {
      auto const [known, isNew] = steps.try_emplace(relation);
      if (isNew) known->second = GetFieldsOfStep(schema, relation, from);
      fields.insert(known->second.begin(), known->second.end());
      return known->second;
    };
    if (keepsWays) {
      for (auto const& [neighbour, relation] : DBTableAlias(schema.GetTableAliasCatalog(), from).GetLinks())
        getFields(relation);
      continue;
    }
    DBCatalogList ways = schema.GetTableAliasCatalog().GetWays(from);
    HBKey<255> to;
    HBKey<7> relation;
    while (ways.GetNext(to, relation)) {
      for (HBSerialKey<5> const& field : getFields(relation)) {
        HBKey<30> path;
        path.Concat(table, KBegin, field, from, to);
        lists.PutNodeIfMissing(path);
      }
    }
  }
  for (HBSerialKey<7> const& field : fields) {
    HBKey<30> path;
    path.Concat(table, KBegin, field);
    if (keepsWays) DBCatalogList::PutKeptMark(lists, path);
  }
  if (fields.empty() || !node.GetAnchor(tables, table)) return;

  HBKey<255> key;
  while (node.GetNext(key) != HBPosition::kNoNode && key < KAll) {
    HBPosition list;
    if (key == KBegin || !list.GetAnchor(node, key)) continue;
    HBPosition writer(list);
    DBTriggerRec trigger;
    HBKey<255> place;
    while (trigger.ReadNext(list, place)) {
      if (!fields.contains(trigger.field)) continue;
      trigger.flags |= DBTriggerRec::kRelational;
      trigger.Write(writer, place);
    }
  }
  DBFieldCatalog& catalog = schema.GetFieldCatalog(table);
  for (HBSerialKey<7> const& field : fields) {
    DBTriggerRec own;
    own.SetField(DBField(catalog, field));
    own.flags |= DBTriggerRec::kRelational;
    own.type = kDependRelational;
    HBKey<30> path;
    path.Concat(field, KBegin);
    own.Write(node, path);
  }
}

}  // namespace Velmar
