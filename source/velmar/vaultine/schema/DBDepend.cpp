#include "vaultine/schema/DBDepend.h"

#include "DBFileUser.h"
#include "DBRelation.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// Below the data of a field catalog, for each field F that uses others:
//   0E / FF F0 / F / R          how F depends on R by its formula, its entry or its summary, 1 byte
//   0E / FF F1 / F / R          the same for its validation
//   0E / FB / F / C / O         F reaches occurrence O from C
// R is the key of a field, with its table for another occurrence, or one of KCreation, KCreationPure,
// KModification and KSummaryFields. The triggers that are made of these are described in
// DBDependTriggers.cpp.

DBDependType DBDepend::CombineFieldDependencies(DBDependType a, DBDependType b) noexcept {
  if (a == kDependWhole || b == kDependWhole) return a == b ? kDependWhole : kDependBoth;
  return a == kDependBoth || b == kDependBoth ? kDependBoth : kDependSameRep;
}

DBDependType DBDepend::CombineExpansionDependencies(DBDependType first, DBDependType second) noexcept {
  if (first == kDependSameRep && second == kDependSameRep) return kDependSameRep;
  if (second == kDependWhole) return kDependWhole;
  return first == kDependWhole && second == kDependSameRep ? kDependWhole : kDependBoth;
}

void DBDepend::UpdateDependencies(DBField& field, bool deleteOnly) {
  DBFieldCatalog& catalog = field.GetFieldCatalog();
  HBPosition position;
  if (!catalog.GetDataPos(position, KDependencies, true)) return;
  for (HBAbstractKey const* const list :
       {static_cast<HBAbstractKey const*>(&KRelations), static_cast<HBAbstractKey const*>(&KDirect),
        static_cast<HBAbstractKey const*>(&KValidation)}) {
    HBKey<15> path;
    path.Concat(*list, field.GetKey());
    position.Delete(path);
  }
  if (deleteOnly) return;
  auto const forgetForeignData = [&] {
    field.OverrideOptions(field.GetOptions() & ~std::uint32_t{DBField::kForeignData}, false);
  };
  if (!catalog.IsForeignTable()) forgetForeignData();

  if (DBField::LookupDef lookup; field.HasOptions(DBField::kLookup) && field.GetLookupDef(lookup)) {
    WriteRelationalDependency(position, field, lookup.context, lookup.source.GetTableKey());
  }
  DBFormulaContext& formulas = DBFormulaContext::Get();
  HBKey<15> own;
  own.Concat(KDirect, field.GetKey());
  HBPosition direct;
  auto const put = [&](HBAbstractKey const& key, std::uint8_t value) { direct.Put(key, &value, 1); };
  DBField::SummaryDef summary;
  if (field.GetFieldType() == DBField::kCalculation) {
    formulas.WriteDependencies(field, DBField::kFieldFormula, position);
  } else if (field.HasOptions(DBField::kEnterCalculation)) {
    formulas.WriteDependencies(field, DBField::kEntryFormula, position);
  } else if (field.GetSummaryDef(summary) && summary.field.GetTableKey() == KUnknown &&
             direct.SetAnchor(position, own)) {
    HBKey<15> key;
    summary.field.GetFieldSpecKey(key);
    put(key, kDependWhole);
    if (summary.HasFlags(DBField::SummaryDef::kAuxiliary) && !(summary.auxiliary.GetFieldKey() == KUnknown)) {
      summary.auxiliary.GetFieldSpecKey(key);
      put(key, kDependBoth);
    }
  }
  std::uint32_t const options = field.GetOptions();
  if (options & 0x21F) {
    direct.SetAnchor(position, own);  // where a formula may have its fields already
    if (options & DBField::kEnterSerialOnCommit) put(KModification, 1);
    if (options & 0x1F) put(KCreation, 1);
    if ((options & DBField::kEnterVariable) && field.GetEntryVariable() >= DBField::kModificationDate)
      put(KModification, 1);
  }
  if (field.HasAnyOfValidationOptions(0x03))
    formulas.WriteDependencies(field, DBField::kValidationFormula, position);
  if (!catalog.IsForeignTable() && !field.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored))
    forgetForeignData();
}

void DBDepend::WriteRelationalDependency(HBPosition const& dependencies, DBField const& field,
                                         HBSerialKey<5> const& context, HBSerialKey<5> const& target) {
  HBKey<30> path;
  path.Concat(KRelations, field.GetKey(), context, target);
  HBPosition(dependencies).PutNodeIfMissing(path);
}

bool DBDepend::HasDependency(DBField const& field, DBFieldSpec& dependent) {
  DBFieldCatalog const& catalog = field.GetFieldCatalog();
  HBPosition position;
  if (!catalog.GetDataPos(position, KDependencies, false)) return false;
  HBSerialKey<5> key = KUnknown;
  bool const found = FindDependency(position, KDirect, field.GetKey(), key) ||
                     FindDependency(position, KValidation, field.GetKey(), key);
  dependent = DBFieldSpec(catalog.GetTableKey(), key);
  return found;
}

bool DBDepend::FindDependency(HBPosition const& dependencies, HBAbstractKey const& list,
                              HBAbstractKey const& field, HBSerialKey<5>& dependent) {
  HBPosition fields;
  HBKey<255> key;
  if (!fields.GetAnchor(dependencies, list)) return false;
  while (fields.GetNext(key) != HBPosition::kNoNode) {
    HBPosition used;
    if (key == field || !used.GetAnchor(fields, key) || !used.NodeExists(field)) continue;
    dependent = key;
    return true;
  }
  return false;
}

// The fields of its own table by which a field finds related data. The position is at its occurrences.
template <class Visit>
static void VisitMatchFields(DBTableAliasCatalog& aliases, HBPosition& contexts, Visit&& visit) {
  HBKey<255> context;
  HBKey<255> target;
  while (contexts.GetNext(context) != HBPosition::kNoNode) {
    HBPosition targets;
    if (!targets.GetAnchor(contexts, context)) continue;
    while (targets.GetNext(target) != HBPosition::kNoNode) {
      HBSerialKey<7> key;
      if (!aliases.GetNextRelation(context, target, key)) continue;
      DBRelation const relation(aliases.GetRelationCatalog(), key);
      for (auto const& [place, predicate] : relation.GetJoinPredicates())
        visit(predicate.GetRelatedField(!relation.GetDirection(context)));
    }
  }
}

// Others may lead back to it: the number and the name of a customer each look up the other, and what they have stored still belongs to the
// former value. Where the field itself is used, also by calculations, it is entered once more, such as a number without its blanks.
bool DBDepend::StaysAsTyped(DBField const& field) {
  DBFieldCatalog& catalog = field.GetFieldCatalog();
  HBPosition list;
  HBPosition dependencies;
  if (field.GetFieldType() != DBField::kDataField ||
      !field.HasAnyOfOptions(DBField::kReplaceExisting | DBField::kLookup) ||
      !catalog.GetDependencyListPos(list, field.GetKey()) || !list.NodeExists(KOne) ||
      !catalog.GetDataPos(dependencies, KDependencies, false))
    return false;
  std::set<HBSerialKey<7>> found;
  std::vector<HBSerialKey<7>> pending{field.GetKey()};
  auto const add = [&](HBAbstractKey const& used) {
    if (found.emplace(used).second && DBField(catalog, used).GetFieldType() == DBField::kCalculation)
      pending.emplace_back(used);
  };
  while (!pending.empty() && !found.contains(field.GetKey())) {
    HBSerialKey<7> const user = pending.back();
    pending.pop_back();
    HBKey<255> key;
    HBKey<15> path;
    path.Concat(KDirect, user);
    for (bool more = list.GetAnchor(dependencies, path); more && list.GetNext(key) != HBPosition::kNoNode;) {
      if (!DBFieldSpec::IsPackedKey(key) && key < KAll) add(DBFieldSpec(HBKey<15>(key)).GetFieldKey());
    }
    path.Concat(KRelations, user);
    if (list.GetAnchor(dependencies, path)) VisitMatchFields(catalog.GetTableAliasCatalog(), list, add);
  }
  return !found.contains(field.GetKey());
}

// An empty node says it, and the entry for all that the graph of relationships is another one now.
DBError DBDepend::DeleteDependencyTable(DBTableAliasCatalog& aliases, HBSerialKey<5> const& table) {
  if (IsTempTableKey(table)) return 0;
  if (DBError const error = aliases.Open(); error != 0) return error;
  HBPosition tables;
  if (!aliases.GetDataPos(tables, KDependencies, true)) return kErrorReadWrite;
  tables.PutNode(table);
  if (!IsAliasTableKey(table)) return 0;
  tables.PutNode(KAll);
  // Fields that start from this occurrence have other triggers now.
  DBFieldCatalog& fields = aliases.GetFieldCatalog(table);
  HBPosition starts;
  HBKey<255> field;
  HBKey<15> path;
  path.Concat(KDependencies, KRelations);
  if (&fields.GetFileUser() != &aliases.GetFileUser() || !fields.GetDataPos(starts, path, false)) return 0;
  while (starts.GetNext(field) != HBPosition::kNoNode) {
    HBKey<255> context;
    context.Concat(field, table);
    if (!HBPosition(starts).NodeExists(context)) continue;
    tables.PutNode(fields.GetKey());
    break;
  }
  return 0;
}

// --- Everything that a field reaches -----------------------------------------------------------------------

// The stored dependencies, and those on the fields by which related data are found.
void DBDepend::BuildDirectDependencyList() {
  HBPosition dependencies;
  if (!mFields.GetDataPos(dependencies, KDependencies, false)) return;
  HBPosition list;
  HBKey<255> field;
  for (bool more = list.GetAnchor(dependencies, KDirect);
       more && list.GetNext(field) != HBPosition::kNoNode;) {
    HBPosition used;
    if (!used.GetAnchor(list, field)) continue;
    Closure& direct = mDirect[HBSerialKey<7>(field)];
    HBKey<255> key;
    std::uint8_t type = 0;
    while (used.GetNextSwapped(key, type)) {
      if (key.Length() <= 15) direct[HBKey<15>(key)] = static_cast<DBDependType>(type);
    }
  }
  for (bool more = list.GetAnchor(dependencies, KRelations);
       more && list.GetNext(field) != HBPosition::kNoNode;) {
    HBPosition contexts;
    if (!contexts.GetAnchor(list, field)) continue;
    DBField const user(mFields, field);
    bool const repeats = user.GetMaxRepetitions() > 1;
    VisitMatchFields(mAliases, contexts, [&](HBSerialKey<5> const& match) {
      // Related is what goes with any repetition of a match field. Only lookups keep to their own.
      bool const matchRepeats = DBField(mFields, match).GetMaxRepetitions() > 1;
      bool const mixes = repeats ? !matchRepeats : matchRepeats && !user.HasOptions(DBField::kLookup);
      Closure& direct = mDirect[HBSerialKey<7>(field)];
      if (user.HasOptions(DBField::kUnstored)) {
        direct.emplace(match, kDependWhole);  // which leaves it as pure as its formula is
      } else {
        direct[HBKey<15>(match)] = mixes ? kDependBoth : kDependSameRep;
      }
    });
  }
}

void DBDepend::ExpandDependencies(HBPosition& node) {
  DBMemberTypedIterator<DBField> fields(mFields, DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  auto const put = [&](HBAbstractKey const& list, HBAbstractKey const& key) {
    HBKey<30> path;
    path.Concat(list, key);
    node.Put(path, nullptr, 0);
  };
  while (DBField* const field = fields.GetNext()) {
    if (field->HasOptions(DBField::kPure))
      field->OverrideOptions(field->GetOptions() & ~std::uint32_t{DBField::kPure}, mFields.IsOpen());
    DBField::FieldType const type = field->GetFieldType();
    if (type == DBField::kCalculation || type == DBField::kSummary || field->HasAnyOfOptions(0x61F))
      ComputeClosure(node, *field);
    if (field->GetDataType() == kDataContainer && !field->HasOptions(DBField::kUnstored))
      put(KContainer, field->GetKey());
    if (type == DBField::kSummary) put(KSummaryFields, field->GetKey());
    if (!field->HasAnyOfValidationOptions(0x39)) continue;
    put(KRequired, field->GetKey());
    if (field->HasValidationOptions(DBField::kStrictType)) {
      HBKey<15> strict;
      strict.Concat(KRequired, KBegin);
      put(strict, field->GetKey());
    }
  }
}

void DBDepend::ComputeClosure(HBPosition& node, DBField const& field) {
  auto const direct = mDirect.find(field.GetKey());
  if (direct == mDirect.end()) return;
  Closure& closure = mClosures[field.GetKey()];
  closure = direct->second;
  bool const isCalculation = field.GetFieldType() == DBField::kCalculation;
  auto const noteSummary = [&](HBAbstractKey const& used) {
    if (!isCalculation || DBFieldSpec::IsPackedKey(used) || !(used < KAll) ||
        DBField(mFields, used).GetFieldType() != DBField::kSummary)
      return;
    HBKey<30> path;
    path.Concat(KSummaryFields, field.GetKey());
    node.Put(path, nullptr, 0);
  };
  Closure pending;
  for (auto const& [key, type] : closure) {
    if (!DBFieldSpec::IsPackedKey(key)) pending.emplace(key, type);
  }
  while (!pending.empty()) {
    Closure next;
    for (auto const& [used, type] : pending) {
      noteSummary(used);
      HBSerialKey<7> const usedKey(used);
      auto const computed = usedKey == field.GetKey() ? mClosures.end() : mClosures.find(usedKey);
      bool const isComputed = computed != mClosures.end();
      auto const list = isComputed ? computed : mDirect.find(usedKey);
      if (list == (isComputed ? mClosures.end() : mDirect.end())) continue;
      // A field may use itself: its list grows while it is walked.
      Closure const reached = list->second;
      for (auto const& [key, way] : reached) {
        DBDependType const combined = CombineExpansionDependencies(type, way);
        auto const [entry, isNew] = closure.emplace(key, combined);
        DBDependType const merged = isNew ? combined : CombineFieldDependencies(entry->second, combined);
        if (isComputed) noteSummary(key);
        if (!isNew && merged == entry->second) continue;
        entry->second = merged;
        // What comes from a whole closure has been followed already.
        if (!isComputed && !DBFieldSpec::IsPackedKey(key)) next[key] = merged;
      }
    }
    pending = std::move(next);
  }
  // One that uses itself reaches no less than those that use it, and yet comes before them.
  mOrder.emplace(closure.size() - closure.count(HBKey<15>(field.GetKey())), field.GetKey());
}

void DBDepend::MarkPureCalcs() {
  for (auto const& [size, key] : mOrder) {
    DBField field(mFields, key);
    if (field.GetFieldType() != DBField::kCalculation) continue;
    bool isPure = true;
    for (auto const& [used, type] : mClosures[key]) {
      if (!(used < KAll) || type == kDependWhole) continue;
      isPure = !DBFieldSpec::IsPackedKey(used) && DBField(mFields, used).HasOptions(DBField::kPure);
      if (!isPure) break;
    }
    if (isPure) field.OverrideOptions(field.GetOptions() | DBField::kPure, mFields.IsOpen());
  }
}

void DBDepend::SetAggregateDependencies() {
  for (auto const& [size, key] : mOrder) {
    DBField const field(mFields, key);
    if ((field.GetFieldType() != DBField::kCalculation && !field.HasOptions(DBField::kEnterCalculation)) ||
        field.HasOptions(DBField::kPure)) {
      continue;
    }
    for (auto& [used, type] : mClosures[key]) {
      if (type == kDependWhole) type = kDependBoth;
    }
  }
}

}  // namespace Velmar
