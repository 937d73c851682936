/*
 * Repairs the schema of a damaged file and reports through RecoverInfo what it finds and changes.
 * The schema is opened, its catalogs and then their members are put right, and one commit keeps
 * the result, or an abort drops it. The DoRecover overrides let their base class repair first, add
 * checks of their own and return whether anything was changed. What lies below the root of the
 * main file decides about tables: one without a node there is deleted, and a node without a table
 * gets one. Relationships and links in turn last only while the occurrences they name exist.
 */
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBRelation.h"
#include "DBResource.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "support/Task.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// What a damaged file has left of a schema; see DBCatalogRecover.cpp. All catalogs are put in order in one edit: first
// which members there are and what they are called, since the members name each other, and then each one by itself.

namespace {

HBPosition RootOf(DBFileUser const& fileUser) { return HBPosition(fileUser.GetMainFile(), KNull); }

// The length is tested first, since keys from a damaged file can have up to 255 bytes: one of 200
// is refused before anything else looks at it.
bool IsOccurrence(DBTableAliasCatalog const& aliases, HBAbstractKey const& key) {
  return key.Length() <= 5 && key.IsValidSerialKey() && IsAliasTableKey(key) && aliases.MemberExists(key);
}

}  // namespace

bool DBSchema::Recover(Task& task, RecoverInfo& info) {
  // Nothing has been edited yet, so this way out needs no Abort.
  if (Open() != 0) {
    info.Log(66, 0);
    return false;
  }
  info.Log(58, 0);
  RecoverCatalogs(task, info);
  // A cancelled task never reaches Commit. It takes the same way to Abort as a failed commit, but
  // isn't logged as a failure.
  DBError const error = task.Continue() ? Commit(nullptr) : DBError(kErrorCancelled);
  if (error == 0) return true;
  if (error != kErrorCancelled) info.LogFailure(error);
  Abort();
  return false;
}

void DBSchema::RecoverCatalogs(Task& task, RecoverInfo& info) {
  constexpr std::uint64_t kTables = 22, kRelations = 23, kFields = 24;
  std::vector<DBFieldCatalog*> fields;
  auto const begin = [&](DBCatalog& catalog, unistring const& name) {
    if (!task.Continue()) return;
    task.Reset(name);
    // Without its catalog, a table would hide all that its records still have.
    bool const exists = RootOf(mFileUser).NodeExists(catalog.GetCatalogKeyPath());
    // The two calls report in opposite ways: BeginRecovery returns true on success, Create returns
    // 0. After a failure the lists are left alone, and the loops below pass over the catalog
    // unless it is open.
    if (exists ? !catalog.BeginRecovery(info) : catalog.Create() != 0) return;
    catalog.RecoverLists(task, info);
  };
  // Tables that come back get an occurrence, whose name must be free.
  begin(*mAliases, GetMessageText(kTables));
  begin(*mTables, GetMessageText(kTables));
  begin(*mRelations, GetMessageText(kRelations));
  DBCatalog::DBMemberIterator tables(*mTables, DBCatalog::kByKey);
  // Otherwise tables that the user may not see would be left out of the repair.
  tables.SetIgnorePrivileges(true);
  while (tables.Next()) {
    HBSerialKey<7> const key = tables.CurrentKey();
    // A table without a node has no fields worth reading. It stays in the list for now, and
    // DBTable::DoRecover deletes it.
    if (!RootOf(mFileUser).NodeExists(key)) continue;
    unistring const name = tables.Current().GetName();
    info.Log(55, 0, name);
    fields.push_back(&FindFieldCatalog(key));
    begin(*fields.back(), DBResource::SetParamText(kMessageTexts, kFields, 1, std::vector{name}));
  }
  // Occurrences come behind the relationships, of which they keep links.
  for (DBCatalog* const catalog :
       {static_cast<DBCatalog*>(mTables.get()), static_cast<DBCatalog*>(mRelations.get()),
        static_cast<DBCatalog*>(mAliases.get())}) {
    if (catalog->IsOpen() && task.Continue()) catalog->RecoverMembers(task, info);
  }
  for (DBFieldCatalog* const catalog : fields) {
    if (catalog->IsOpen() && task.Continue()) static_cast<DBCatalog*>(catalog)->RecoverMembers(task, info);
  }
}

// --- Tables ------------------------------------------------------------------------------------------------

bool DBTable::DoRecover(Task& task, RecoverInfo& info) {
  bool const repaired = DBSchemaMember::DoRecover(task, info);
  // RecoverName stands before repaired, or a repair by the base class would short-circuit it and
  // leave the name unchecked.
  if (RootOf(GetFileUser()).NodeExists(GetKey())) return RecoverName(info, GetTableCatalog()) || repaired;
  info.Log(81, 8467);
  return Delete() == 0 || repaired;
}

// Records without a table get one.
bool DBTableCatalog::DoRecover(Task& task, RecoverInfo& info) {
  bool repaired = DBSchemaCatalog::DoRecover(task, info);
  std::vector<HBSerialKey<7>> lost;
  HBPosition root = RootOf(GetFileUser());
  HBKey<255> key;
  for (HBPosition::NodeState state; (state = root.GetNext(key)) != HBPosition::kNoNode;) {
    // KUnknown is left out because it stands for no member, as in the constructor call below.
    bool const isTable =
        state == HBPosition::kBranchNode && key.Length() <= 5 && !(key == KUnknown) && ValidateMemberKey(key);
    if (isTable && !MemberExists(key)) lost.emplace_back(key);
  }
  for (HBSerialKey<7> const& found : lost) {
    DBTable table(*this, KUnknown);
    // The table is created under the key that its records already have; under a new one they would
    // still belong to none. If one table fails, the others still get their turn.
    if (table.Create(&found) != 0) continue;
    table.RecoverName(info, *this);
    unistring const name = table.GetName();
    if (table.Commit(true, nullptr) != 0) continue;
    info.Log(88, 8473, name);
    repaired = true;
  }
  return repaired;
}

// --- Occurrences and relationships -------------------------------------------------------------------------

bool DBTableAlias::DoRecover(Task& task, RecoverInfo& info) {
  bool repaired = DBSchemaMember::DoRecover(task, info);
  repaired |= RecoverName(info, GetTableAliasCatalog());
  HBPosition links;
  if (!GetDataPos(links, KRelations, false)) return repaired;
  std::vector<HBKey<255>> damaged;
  HBKey<255> neighbour;
  HBKey<7> relation;
  while (links.GetNext(neighbour, relation) != HBPosition::kNoNode) {
    // Relationships recover before occurrences, so one deleted there is missing here, and its link
    // goes too.
    if (!IsOccurrence(GetTableAliasCatalog(), neighbour) || relation.IsEmpty() ||
        !GetRelationCatalog().MemberExists(relation))
      damaged.push_back(neighbour);
  }
  // Links are deleted only after the walk, which would otherwise lose its footing in the node it
  // reads.
  for (HBKey<255> const& link : damaged) links.Delete(link);
  return repaired || !damaged.empty();
}

// The graph goes, and the relationships build it anew when they recover. So do the lists of what depends on what.
bool DBTableAliasCatalog::DoRecover(Task& task, RecoverInfo& info) {
  bool const repaired = DBSchemaCatalog::DoRecover(task, info);
  info.Log(65, 0);
  GetList(KGlobal).Clear();
  HBPosition lists;
  HBKey<15> path;
  path.Concat(KTableAliasCatalog, KIndex, KDependencies);
  if (lists.GetAnchor(RootOf(GetFileUser()), path)) {
    std::vector<HBKey<255>> versions;
    for (HBKey<255> table; lists.GetNext(table) != HBPosition::kNoNode;) {
      if (table.Length() > 7) continue;
      // Just the version below the table's key is marked for deletion, not the table's whole node.
      versions.push_back(table);
      versions.back().Append(KDependencyVersion);
    }
    for (HBKey<255> const& version : versions) lists.Delete(version);
  }
  GetFileUser().GetTableAliasCatalog().mHasCurrentLists = false;
  if (HBPosition edited; GetDataPos(edited, KDependencies, true)) edited.PutNode(KAll);
  return repaired;
}

bool DBRelation::DoRecover(Task& task, RecoverInfo& info) {
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  HBSerialKey<5> const left = GetLeftTable();
  HBSerialKey<5> const right = GetRightTable();
  info.Log(
      54, 0,
      std::vector<unistring>{DBTableAlias(aliases, left).GetName(), DBTableAlias(aliases, right).GetName()});
  bool const repaired = DBSchemaMember::DoRecover(task, info);
  // The ends are set again although they are the same, which puts the relationship back into the
  // cleared graph. With an end missing, SetTables isn't even tried and the relationship is
  // deleted.
  if (IsOccurrence(aliases, left) && IsOccurrence(aliases, right) && SetTables(left, right) == 0)
    return repaired;
  info.Log(70, 8465);
  return Delete() == 0 || repaired;
}

// --- Fields ------------------------------------------------------------------------------------------------

bool DBField::DoRecover(Task& task, RecoverInfo& info) {
  bool const wasRepaired = DBSchemaMember::DoRecover(task, info);
  bool repaired = false;
  // A field without a data type becomes an ordinary text field.
  if (GetDataType() == kDataNone) {
    SetFieldType(kDataField);
    SetDataType(kDataText);
    info.Log(120, 8488);
    repaired = true;
  }
  repaired |= RecoverName(info, GetFieldCatalog());
  HBPosition node;
  for (HBKey<2> const& formula : {KFormula, KValidateFormula}) {
    repaired |= GetDataPos(node) && DBFormulaContext::Get().Recover(node, formula, GetTableAliasCatalog(),
                                                                    GetFileUser().GetLocale(), info);
  }
  // A count of kMaxRepetitions + 1 is cut to kMaxRepetitions; one exactly at the limit stays.
  if (GetFieldDefinition().maxRepetitions > kMaxRepetitions) {
    SetMaxRepetitions(kMaxRepetitions);
    info.Log(121, 8489);
    repaired = true;
  }
  repaired |= RecoverReferences(info);
  // Options are normalized only if none of the steps above repaired anything. What the base class
  // did doesn't count here, which is why wasRepaired is kept apart until the return.
  if (!repaired && NormalizeOptions()) {
    info.Log(114, 8483);
    repaired = true;
  }
  return repaired || wasRepaired;
}

}  // namespace Velmar
