#include "DBFileUser.h"
#include "DBRelation.h"
#include "DBTable.h"
#include "vaultine/schema/DBDepend.h"

namespace Velmar {

// Below the data of the occurrence catalog, in 0E / T for each table T; F and G are fields, n the place of G
// in the order of evaluation, O and P occurrences:
//   FF 03                       version: 02 00 0A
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

constexpr unsigned char kVersion[] = {2, 0, 10};
constexpr std::uint32_t kCurrentVersion = 10;

bool IsEmptyNode(HBPosition const& parent, HBAbstractKey const& key) {
  HBPosition node;
  HBKey<255> child;
  return !node.GetAnchor(parent, key) || node.GetNext(child) == HBPosition::kNoNode;
}

HBSerialKey<9> PlaceAfter(std::uint64_t number) { return HBSerialKey<9>(number + 1); }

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

// --- Making the triggers of a table ------------------------------------------------------------------------

void DBDepend::RebuildTriggerTable(bool rebuildDirect) {
  if (mAliases.Open() != 0) return;
  if (rebuildDirect && mFields.Open() == 0) {
    DBMemberTypedIterator<DBField> fields(mFields, DBCatalog::kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField* const field = fields.GetNext()) UpdateDependencies(*field, false);
  }
  BuildDirectDependencyList();
  HBPosition tables;
  if (!mAliases.GetDataPos(tables, KDependencies, true)) return;
  HBPosition node;
  node.PutAnchor(tables, mFields.GetTableKey());
  node.Put(KDependencyVersion, kVersion, sizeof kVersion);
  ExpandDependencies(node);
  HBKey<15> strict;
  strict.Concat(KRequired, KBegin);
  if (mFields.IsForeignTable()) node.PutNodeIfMissing(strict);
  MarkPureCalcs();
  SetAggregateDependencies();
  ConstructTriggerTable(node);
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

void DBDepend::ConstructTriggerTable(HBPosition& node) {
  std::uint64_t number = 0;
  HBPosition stored;
  HBKey<5> list;
  list.Concat(KDependencies, KDirect);
  bool const hasStored = mFields.GetDataPos(stored, list, false);
  for (auto const& [size, key] : mOrder) {
    ++number;
    DBField field(mFields, key);
    bool const isCalculation = field.GetFieldType() == DBField::kCalculation;
    Closure const& closure = mClosures[key];
    auto const isField = [](HBAbstractKey const& used) {
      return !DBFieldSpec::IsPackedKey(used) && used < KAll;
    };
    for (auto const& [used, type] : closure) {
      if (!isCalculation || field.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored)) break;
      HBKey<30> reference;  // by the formula itself: not a field that only finds the related records
      reference.Concat(key, used);
      if (!isField(used) || !hasStored || !stored.NodeExists(reference)) continue;
      DBField const source(mFields, used);
      if (source.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored) ||
          source.GetFieldType() == DBField::kSummary)
        MakeUnstored(field);
    }
    DBTriggerRec trigger;
    trigger.SetField(field);
    std::uint8_t const flags = trigger.flags;

    HBKey<30> place;
    place.Concat(KAll, key);
    node.Put(place, HBSerialKey<9>(number));
    for (auto const& [used, type] : closure) {
      trigger.type = type;
      trigger.flags = flags;
      if (DBFieldSpec::IsPackedKey(used)) {
        DBFieldSpec const other{HBKey<15>(used)};
        std::uint8_t const fieldType = field.GetFieldType();
        for (HBAbstractKey const* const what : {static_cast<HBAbstractKey const*>(&other.GetFieldKey()),
                                                static_cast<HBAbstractKey const*>(&KAll)}) {
          place.Concat(KBegin, other.GetTableKey(), *what, key);
          node.Put(place, &fieldType, 1);
        }
        if (isCalculation && DBField(mFields.GetFieldCatalog(other.GetTableKey()), other.GetFieldKey())
                                 .HasOptions(DBField::kForeignData)) {
          field.OverrideOptions(field.GetOptions() | DBField::kForeignData, mFields.IsOpen());
        }
        continue;
      }
      if (!isField(used)) {
        if (used == KSummaryFields) {
          place.Concat(KSummaryFields, key);
          node.Put(place, nullptr, 0);
          continue;
        }
      } else if (isCalculation) {
        DBField const source(mFields, used);
        if (field.HasOptions(DBField::kUnstored) && source.HasOptions(DBField::kGlobal))
          trigger.flags |= DBTriggerRec::kGlobalScope;
        if (source.HasOptions(DBField::kForeignData))
          field.OverrideOptions(field.GetOptions() | DBField::kForeignData, mFields.IsOpen());
      }
      if (used == key) {
        place.Concat(used, KOne);
      } else {
        place.Concat(used, PlaceAfter(number));
      }
      trigger.Write(node, place);
    }
  }
}

bool DBDepend::ExpandDependencyList(DBFieldCatalog const& fields, std::vector<HBSerialKey<5>> const& changed,
                                    bool includeUnstored, std::map<HBSerialKey<7>, DBTriggerRec>& triggers) {
  HBPosition numbers;
  if (!fields.GetDependencyListPos(numbers, KAll)) return !triggers.empty();
  auto const add = [&](DBTriggerRec const& trigger) {
    HBSerialKey<7> number;
    if (numbers.Get(trigger.field, number, 8) != HBPosition::kNoNode) triggers.emplace(number, trigger);
  };
  for (HBSerialKey<5> const& key : changed) {
    DBField const field(const_cast<DBFieldCatalog&>(fields), key);
    if ((field.GetFieldType() == DBField::kCalculation && !field.HasOptions(DBField::kUnstored)) ||
        field.HasOptions(DBField::kEnterCalculation | DBField::kReplaceExisting)) {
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

void DBDepend::RebuildDependencies(DBSchema& schema) {
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  HBPosition tables;
  if (!aliases.GetDataPos(tables, KDependencies, true)) return;
  HBKey<15> path;
  path.Concat(KTableAliasCatalog, KIndex, KDependencies);
  HBPosition stored;
  bool const wasStored = stored.GetAnchor(schema.GetFileUser().GetMainFile(), path);
  DeleteRelationalDependents(tables);
  DBMemberTypedIterator<DBTable> table(schema.GetTableCatalog(), DBCatalog::kByKey);
  table.SetIgnorePrivileges(true);
  while (table.Next()) {
    HBSerialKey<5> const key(table.CurrentKey());
    bool const hasNode = tables.NodeExists(key);
    HBPosition former;
    HBKey<3> version(KNull);
    bool const isOutdated =
        wasStored && former.GetAnchor(stored, key) &&
        (former.Get(KDependencyVersion, version, 4) == HBPosition::kNoNode || version.Length() != 3 ||
         static_cast<std::uint32_t>(version[2] << 8 | version[3]) < kCurrentVersion);
    if (hasNode && !isOutdated) continue;
    DBDepend(schema.GetFieldCatalog(key), aliases).RebuildTriggerTable(isOutdated);
  }
  ExpandRelationalDependencies(schema, tables);
}

void DBDepend::DeleteRelationalDependents(HBPosition& tables) {
  HBKey<255> table;
  std::vector<HBKey<7>> emptyTables;
  tables.GetBegin();
  while (tables.GetNext(table) != HBPosition::kNoNode) {
    HBPosition node;
    if (!node.GetAnchor(tables, table)) continue;
    HBPosition list;
    HBKey<255> key;
    std::vector<HBKey<30>> obsolete;
    for (bool more = list.GetAnchor(node, KBegin); more && list.GetNext(key) != HBPosition::kNoNode;) {
      if (IsAliasTableKey(key)) continue;
      HBKey<30> path;
      path.Concat(KBegin, key);
      obsolete.push_back(path);
    }
    for (bool more = true; more && node.GetNext(key) != HBPosition::kNoNode && key < KAll;) {
      if (key == KBegin || !list.GetAnchor(node, key)) continue;
      DBTriggerRec trigger;
      HBKey<255> place;
      HBPosition writer(list);
      std::vector<HBKey<9>> relational;
      while (trigger.ReadNext(list, place)) {
        if (trigger.type == kDependRelational) {
          relational.emplace_back(place);
        } else if (trigger.flags & DBTriggerRec::kRelational) {
          trigger.flags &= static_cast<std::uint8_t>(~DBTriggerRec::kRelational);
          trigger.Write(writer, place);
        }
      }
      for (HBKey<9> const& record : relational) writer.Delete(record);
      if (IsEmptyNode(node, key)) obsolete.emplace_back(key);
    }
    for (HBKey<30> const& path : obsolete) node.Delete(path);
    if (IsEmptyNode(tables, table)) emptyTables.emplace_back(table);
  }
  for (HBKey<7> const& key : emptyTables) tables.Delete(key);
}

void DBDepend::ExpandRelationalDependencies(DBSchema& schema, HBPosition& tables) {
  DBTableAliasCatalog& aliases = schema.GetTableAliasCatalog();
  HBPosition map;
  HBKey<255> from;
  if (!aliases.GetDataPos(map, KGlobal, true)) return;
  while (map.GetNext(from) != HBPosition::kNoNode) {
    DBTableAlias const alias(aliases, from);
    HBSerialKey<5> const table = alias.IsExternalTable() ? HBSerialKey<5>(from) : alias.GetBaseTableKey();
    HBPosition ways;
    HBKey<255> to;
    HBKey<7> relationKey;
    if (!ways.GetAnchor(map, from)) continue;
    while (ways.GetNext(to, relationKey, 8) != HBPosition::kNoNode) {
      DBRelation const relation(schema.GetRelationCatalog(), relationKey);
      bool const isLeft = relation.GetDirection(from);
      auto const put = [&](HBSerialKey<5> const& field) {
        HBKey<30> path;
        path.Concat(table, KBegin, field, from, to);
        tables.PutNodeIfMissing(path);
      };
      for (auto const& [place, predicate] : relation.GetJoinPredicates())
        put(predicate.GetRelatedField(!isLeft));
      if (!relation.GetOption(DBRelation::kSortRelated, !isLeft)) continue;
      for (DBSortSpec::Entry const& entry : relation.GetSortSpec(!isLeft).GetEntries())
        put(entry.GetFieldSpec().GetFieldKey());
    }
  }
  WriteRelationalEntries(schema, tables);
}

void DBDepend::WriteRelationalEntries(DBSchema& schema, HBPosition& tables) {
  HBKey<255> table;
  tables.GetBegin();
  while (tables.GetNext(table) != HBPosition::kNoNode) {
    HBPosition node;
    HBPosition related;
    if (!node.GetAnchor(tables, table) || !related.GetAnchor(node, KBegin)) continue;
    HBKey<255> key;
    while (node.GetNext(key) != HBPosition::kNoNode && key < KAll) {
      HBPosition list;
      if (key == KBegin || !list.GetAnchor(node, key)) continue;
      HBPosition writer(list);
      DBTriggerRec trigger;
      HBKey<255> place;
      while (trigger.ReadNext(list, place)) {
        if (!HBPosition(related).NodeExists(trigger.field)) continue;
        trigger.flags |= DBTriggerRec::kRelational;
        trigger.Write(writer, place);
      }
    }
    DBFieldCatalog& fields = schema.GetFieldCatalog(table);
    while (related.GetNext(key) != HBPosition::kNoNode) {
      if (IsAliasTableKey(key)) continue;
      DBTriggerRec own;
      own.SetField(DBField(fields, key));
      own.flags |= DBTriggerRec::kRelational;
      own.type = kDependRelational;
      HBKey<30> path;
      path.Concat(key, KBegin);
      own.Write(node, path);
    }
  }
}

}  // namespace Velmar
