/*
 * Works out, once for a login, which fields the engine has to read for it, and answers from the
 * stored result afterwards. The constructor does all the work: it enters the fields that are
 * needed at first hand, then follows those whose values are made when read until nothing new turns
 * up, and draws its conclusions about whole tables last. A field's reach only rises on the way,
 * from records that the login sees to all records. The steps that ask for the login's own rights
 * have to run before full access is taken, and the rest runs under it.
 */
#include "vaultine/remote/NeededFields.h"

#include <algorithm>

#include "DBCalc.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBPrivileges.h"
#include "DBRelation.h"
#include "DBSessionInfo.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBValueList.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"

namespace Velmar {

namespace {

constexpr DBAccess::Selector kRuleSelectors[] = {DBAccess::kCreate, DBAccess::kView, DBAccess::kEdit,
                                                 DBAccess::kDelete};

// What the visitor returns is dropped, so it can't end the walk early. Visitors that look for
// something keep a flag outside and leave it alone once it is settled.
template <class Catalog, class Member, class Visit>
void ForEachMember(Catalog& catalog, Visit&& visit) {
  DBMemberTypedIterator<Member> members(catalog, DBCatalog::kByKey);
  // A member that the login may not see can still be read by a rule or a relationship, so it must
  // be visited, too.
  members.SetIgnorePrivileges(true);
  while (Member* const member = members.GetNext()) visit(*member);
}
template <class Visit>
void ForEachField(DBFileUser& fileUser, HBSerialKey<5> const& table, Visit&& visit) {
  ForEachMember<DBFieldCatalog, DBField>(fileUser.GetTableProxy(table).GetFieldCatalog(), visit);
}

DBCalc::Ptr ReadTree(std::string const& polish) {
  BufferSwapIStream stream(polish.data(), polish.size());
  return DBCalc::ReadAsPolish(stream);
}

// Whether it has no value of its own in a record.
bool IsMadeWhenRead(DBField const& field) {
  // A stored calculation answers false: its value lies in the record, so reading it needs none of
  // the fields in its formula. AddChanges reads that formula separately, for records that the
  // login changes.
  return field.GetFieldType() == DBField::kSummary ||
         (field.GetFieldType() == DBField::kCalculation &&
          (field.HasAnyOfOptions(DBField::kUnstored | DBField::kGlobal) || DBRowReader::IsAwaited(field)));
}

// References name files with or without an extension, or by a variable. Names may have dots.
bool MayLeadTo(DBFileReference const& reference, DBFileUser const& file) {
  // Both forms are compared because a dot need not begin an extension. For a file whose name
  // without extension is "Orders.v2", a reference to "Orders.v2" matches by its full name, while
  // its own basename would be "Orders". A name with a variable counts as a match, as its value
  // isn't known here: too many matches cost some needless fields, too few would lose needed ones.
  std::vector<UniversalPath> const paths = reference.GetUniversalPathList();
  unistring const name = file.GetUniversalPath().GetBasename();
  return std::any_of(paths.begin(), paths.end(), [&](UniversalPath const& path) {
    return path.GetName().find(u'$') != unistring::npos || path.GetName().CaseInsensitiveEqual(name) ||
           path.GetBasename().CaseInsensitiveEqual(name);
  });
}

}  // namespace

NeededFields::NeededFields(DBFileUser& fileUser) : mFileUser(fileUser) {
  // This, the test for changeable tables and AddRules ask what the login itself may do. After
  // FullAccess they would get the answers for somebody who may do everything.
  AddVisible();
  std::vector<HBSerialKey<5>> changeable = GetTables();
  std::erase_if(changeable, [&](HBSerialKey<5> const& table) { return !MayChangeRecords(fileUser, table); });
  AddRules();
  DBSessionInfo::FullAccess const all(fileUser);  // the rest doesn't depend on who may see it
  AddRelationships(fileUser);
  for (HBSerialKey<5> const& table : changeable) AddChanges(table);
  AddOtherFiles();
  while (!mOpen.empty()) {
    // A copy, since Follow may add to mOpen while it still uses the place. The reach is looked up
    // now and not when the place was entered, so it is the highest known so far.
    Place const place = mOpen.back();
    mOpen.pop_back();
    Follow(place, mFields[place]);
  }
  Finish();
}

std::vector<HBSerialKey<5>> NeededFields::GetTables() const {
  std::vector<HBSerialKey<5>> tables;
  ForEachMember<DBTableCatalog, DBTable>(mFileUser.GetTableCatalog(),
                                         [&](DBTable& table) { tables.emplace_back(table.GetKey()); });
  return tables;
}

bool NeededFields::Has(HBSerialKey<5> const& table, HBSerialKey<5> const& field, bool isSeen) const {
  // A field entered with kSeen is there for a visible record but not for a hidden one, which asks
  // for kAll. mAnything is held against the same measure and then speaks for every field of every
  // table.
  Reach const least = isSeen ? kSeen : kAll;
  if (mAnything >= least) return true;
  auto const found = mFields.find({table, field});
  return found != mFields.end() && found->second >= least;
}

// --- What is needed ----------------------------------------------------------------------------------------

void NeededFields::Add(HBSerialKey<5> const& table, HBSerialKey<5> const& field, Reach reach) {
  // A new entry begins as kNone, below whatever is asked. A place is queued again when its reach
  // rises, because what it reads must rise with it: first kSeen, later kAll, so twice at most.
  // That is why the loop in the constructor ends even when calculations refer to each other in a
  // circle.
  Reach& known = mFields[{table, field}];
  if (known >= reach) return;
  known = reach;
  mOpen.emplace_back(table, field);
}

// By an occurrence of one of this file's tables. KUnknown: it is none of them.
NeededFields::Place NeededFields::Find(DBFileUser& fileUser, DBFieldSpec const& field) const {
  DBTableAliasCatalog& occurrences = fileUser.GetTableAliasCatalog();
  HBSerialKey<5> const& table = field.GetTableKey();
  Place const none(KUnknown, KUnknown);
  if (table == KUnknown || field.GetFieldKey() == KUnknown) return none;
  // The key of a base table means something in its own file alone. In another file the same key
  // would name another table.
  if (IsBaseTableKey(table)) return &fileUser == &mFileUser ? Place(table, field.GetFieldKey()) : none;
  DBTableAlias const occurrence(occurrences, table);
  bool const isOfThis =
      &fileUser == &mFileUser
          ? !occurrence.IsExternalTable() || occurrence.IsForeignTable(true)
          : occurrence.IsExternalTable() &&
                MayLeadTo(DBFileReference(fileUser, occurrence.GetBaseTableFileKey()), mFileUser);
  // The base table's key, so that several occurrences of one table share one entry in mFields.
  return isOfThis ? Place(occurrence.GetBaseTableKey(), field.GetFieldKey()) : none;
}

void NeededFields::Add(DBFileUser& fileUser, DBFieldSpec const& field, Reach reach) {
  auto const [table, key] = Find(fileUser, field);
  if (!(table == KUnknown)) Add(table, key, reach);
}

void NeededFields::AddVisible() {
  for (HBSerialKey<5> const& table : GetTables()) {
    if (!DBAccess(mFileUser, table).HasAnyAccess()) continue;
    ForEachField(mFileUser, table, [&](DBField& field) {
      HBSerialKey<5> const key(field.GetKey());
      if (mFileUser.GetFieldAccess(table, key) >= DBField::kReadOnly) Add(table, key, kSeen);
    });
  }
}

void NeededFields::AddRules() {
  for (HBSerialKey<5> const& table : GetTables()) {
    DBAccess const access(mFileUser, table);
    for (DBAccess::Selector const selector : kRuleSelectors) {
      // A rule belongs to no field, hence KUnknown. It gets kAll because it must also be answered
      // for the records that it hides.
      if (access.GetRowAccessLevel(selector) == DBAccess::kLimitedRows)
        Read(access.GetAccessFilter(selector), {table, KUnknown}, kAll);
    }
    // No rows at all needs no rule, so the answer can't waver. With limited rows the table is
    // entered only if the rule is steady; otherwise HidesRecords says no, and its records count as
    // seen.
    DBAccess::RowLevel const level = access.GetRowAccessLevel(DBAccess::kView);
    if (level == DBAccess::kNoRows ||
        (level == DBAccess::kLimitedRows && IsSteady(mFileUser, access.GetAccessFilter(DBAccess::kView))))
      mJudgedTables.insert(table);
  }
}

// Records are found by them, also for those who may see neither the field nor all records.
void NeededFields::AddRelationships(DBFileUser& fileUser) {
  ForEachMember<DBRelationCatalog, DBRelation>(fileUser.GetRelationCatalog(), [&](DBRelation& relation) {
    // Both sides of each predicate are entered, while the sort order counts just for a side that
    // has it switched on. When the relationships are those of another file, Find drops the fields
    // that aren't of this one.
    for (bool const isLeft : {true, false}) {
      for (auto const& [number, predicate] : relation.GetJoinPredicates())
        Add(fileUser, DBFieldSpec(relation.GetRelatedTable(!isLeft), predicate.GetRelatedField(!isLeft)),
            kAll);
      if (relation.GetOption(DBRelation::kSortRelated, isLeft))
        AddOrder(fileUser, relation.GetSortSpec(isLeft));
    }
  });
}

void NeededFields::AddOrder(DBFileUser& fileUser, DBSortSpec const& order) {
  for (DBSortSpec::Entry const& entry : order.GetEntries()) {
    Add(fileUser, entry.GetFieldSpec(), kAll);
    Add(fileUser, entry.GetSummarySpec(), kAll);
    // AddList looks the key up in this file, where the key of another file's list could name a
    // different one.
    if (&fileUser == &mFileUser && !entry.GetValueListKey().IsEmpty()) AddList(entry.GetValueListKey());
  }
}

void NeededFields::AddList(HBAbstractKey const& valueList) {
  DBValueList const values(mFileUser, valueList);
  for (DBFieldSpec const* const shown : {&values.GetPrimaryFieldSpec(), &values.GetSecondaryFieldSpec()})
    Add(mFileUser, *shown, kAll);
}

// Values that a field takes alone.
void NeededFields::NoteListOf(DBFileUser& fileUser, DBField const& field) {
  HBSerialKey<5> list = KUnknown;
  if (field.HasValidationOptions(DBField::kMemberOfValueList) && field.GetValidValueListKey(list))
    NoteList(fileUser, list);
}

// That of another file may stand for one of this file.
void NeededFields::NoteList(DBFileUser& fileUser, HBAbstractKey const& valueList) {
  DBValueList const values(fileUser, valueList);
  // A list of related values depends on the record from which it is asked, so it doesn't stand for
  // the values of the field as a whole.
  if (values.GetType() == DBValueList::kFieldValues && !values.HasOptions(DBValueList::kOnlyRelated)) {
    DBFieldSpec const& second = values.GetSecondaryFieldSpec();
    bool const isSorted = second.HasSpec() && values.HasOptions(DBValueList::kSortBySecondary);
    Place const place = Find(fileUser, values.GetPrimaryFieldSpec());
    // The order is noted with the field: KUnknown for a list in its own order, the second field's
    // key for one sorted by that. If the second field comes by another occurrence, nothing is
    // noted, as the key alone wouldn't tell whose field it is.
    if (!(place.first == KUnknown) &&
        (!isSorted || second.GetTableKey() == values.GetPrimaryFieldSpec().GetTableKey()))
      mListed.emplace(place, isSorted ? second.GetFieldKey() : HBSerialKey<5>(KUnknown));
  } else if (values.GetType() == DBValueList::kExternalList && &fileUser != &mFileUser &&
             MayLeadTo(DBFileReference(fileUser, values.GetExternalFileReference()), mFileUser)) {
    // This goes one step deep at most: the next call is for this file, for which the branch is
    // closed.
    NoteList(mFileUser, values.GetExternalValueListKey());
  }
}

// What the login's changes of a record calculate, enter and check anew, whether it sees these fields or not.
void NeededFields::AddChanges(HBSerialKey<5> const& table) {
  ForEachField(mFileUser, table, [&](DBField& field) {
    HBSerialKey<5> const key(field.GetKey());
    if (field.GetFieldType() == DBField::kCalculation && !field.HasOptions(DBField::kUnstored))
      Read(field.GetCalculationCode(DBField::kFieldFormula), {table, key}, kSeen);
    if (field.HasOptions(DBField::kEnterCalculation))
      Read(field.GetCalculationCode(DBField::kEntryFormula), {table, key}, kSeen);
    // Without kReplaceExisting the value that is already there decides whether the calculation
    // enters one, so the field itself is needed besides what its formula reads.
    bool const keepsValue =
        field.HasOptions(DBField::kEnterCalculation) && !field.HasOptions(DBField::kReplaceExisting);
    if (keepsValue || field.HasOptions(DBField::kEnterLastVisited) ||
        field.HasValidationOptions(DBField::kNotEmpty))
      Add(table, key, kSeen);
    if (field.GetDataType() == kDataContainer)
      Read(field.GetCalculationCode(DBField::kStoragePathFormula), {table, key}, kSeen);
    if (field.HasAnyOfValidationOptions(DBField::kValidCalculation))
      Read(field.GetCalculationCode(DBField::kValidationFormula), {table, key}, kSeen);
    // Such a check compares with the values of other records, including those that are hidden from
    // the login, so kSeen wouldn't do.
    if (field.HasAnyOfValidationOptions(DBField::kUnique | DBField::kExisting)) Add(table, key, kAll);
    HBSerialKey<5> list = KUnknown;
    // Ends the visit of this field alone; the walk goes on with the next.
    if (!field.HasValidationOptions(DBField::kMemberOfValueList) || !field.GetValidValueListKey(list)) return;
    AddList(list);
    HBSerialKey<5> const from = Find(mFileUser, DBValueList(mFileUser, list).GetPrimaryFieldSpec()).first;
    // The values of others come, and his own changes of them count there.
    if (!(from == KUnknown) && mFileUser.GetTableProxy(from).IsForeignTable()) NoteList(mFileUser, list);
  });
}

void NeededFields::Follow(Place const& place, Reach reach) {
  auto const& [table, key] = place;
  DBField const field(mFileUser.GetTableProxy(table).GetFieldCatalog(), key);
  if (!IsMadeWhenRead(field)) return;
  if (DBField::SummaryDef summary; field.GetSummaryDef(summary)) {
    for (DBFieldSpec const* const used : {&summary.field, &summary.auxiliary}) {
      // A summary may name its field without a table and then means its own. Find would drop such
      // a reference, so it is entered here by its key; for one with a table the call below does
      // it.
      if (used->GetTableKey() == KUnknown && !(used->GetFieldKey() == KUnknown))
        Add(table, used->GetFieldKey(), reach);
      Add(mFileUser, *used, reach);
    }
  } else {
    Read(field.GetCalculationCode(DBField::kFieldFormula), place, reach);
  }
}

// --- Formulas ----------------------------------------------------------------------------------------------

void NeededFields::Read(DBCalcFormula const* formula, Place const& own, Reach reach) {
  DBCalc::Ptr const tree = formula ? ReadTree(formula->GetPolish()) : nullptr;
  if (tree) Read(*tree, formula->GetCalcTableAliasKey(), own, reach);
}

// In its own record it reads everything, in others what its user may see; a rule reads all there is.
void NeededFields::Read(DBCalc const& formula, HBSerialKey<5> const& context, Place const& own, Reach reach) {
  constexpr std::uint16_t kExecuteSqlOp = 2302;  // elsewhere with the rights of its user
  formula.ForEach([&](DBCalc const& node) {
    switch (node.GetOpcode()) {
      case DBCalc::kDBFieldOp:
      case DBCalc::kDBFieldRefOp: {
        DBFieldSpec const& field = node.Get<DBCalc::FieldReference>().field;
        // Either the formula's own occurrence or the base table itself: both mean the record for
        // which it is calculated.
        if (field.GetTableKey() == context || field.GetTableKey() == own.first) {
          Add(own.first, field.GetFieldKey(), reach);
        } else if (reach == kAll) {
          // With kSeen there is nothing to enter for other records: AddVisible already has the
          // fields that the login may see there.
          Add(mFileUser, field, kAll);
        }
        break;
      }
      case DBCalc::kSelfOp:
        Add(own.first, own.second, reach);
        break;
      case DBCalc::kDBFncCallOp:
      case DBCalc::kDBTailCallOp: {
        HBSerialKey<5> const& function = node.Get<HBSerialKey<5>>();
        std::string polish;
        std::uint16_t arity = 0;
        // The function is marked before its body is read, so one that calls itself, directly or
        // through others, is read once and the recursion ends.
        if (!mFunctions.insert(function).second ||
            !DBFunction(mFileUser.GetFunctionCatalog(), function).GetBody(polish, arity))
          break;
        // Whoever calls it next may have more in reach.
        if (DBCalc::Ptr const body = ReadTree(polish)) Read(*body, KUnknown, own, kAll);
        break;
      }
      case DBCalc::kEvaluateOp:
      case DBCalc::kGetFieldOp:
      case DBCalc::kDBPluginOp:
        // The fields that these name can't be found in the tree, so everything counts as needed,
        // as far as the formula reaches.
        mAnything = std::max(mAnything, reach);
        break;
      case kExecuteSqlOp:
        if (reach == kAll) mAnything = kAll;
        break;
      default:
        break;
    }
    return true;
  });
}

// False is the cautious answer, also for a missing rule or one nested too deep. The rule itself
// has depth 0 and unstored calculations below it 1 to 9; a tenth in the chain gets no tree and
// makes the whole rule unsteady. That also ends a circle of calculations.
bool NeededFields::IsSteady(DBFileUser& fileUser, DBCalcFormula const* rule, int depth) {
  constexpr int kMostDepth = 10;
  DBCalc::Ptr const tree = rule && depth < kMostDepth ? ReadTree(rule->GetPolish()) : nullptr;
  if (!tree) return false;
  HBSerialKey<5> const& context = rule->GetCalcTableAliasKey();
  return tree->ForEach([&](DBCalc const& node) {
    if (node.GetOpcode() != DBCalc::kDBFieldOp && node.GetOpcode() != DBCalc::kDBFieldRefOp)
      return DBFieldSources::IsSteady(node);
    DBFieldSpec const& used = node.Get<DBCalc::FieldReference>().field;
    // A field by another occurrence can change while this record stays as it is.
    if (!(used.GetTableKey() == context)) return false;
    DBField const field(fileUser, used);
    // A summary depends on other records, and a global value belongs to none.
    if (field.GetFieldType() == DBField::kSummary || field.HasOptions(DBField::kGlobal)) return false;
    // A stored value changes with its record alone. An unstored one is as steady as its formula,
    // which is judged in its own context.
    return !field.HasOptions(DBField::kUnstored) ||
           IsSteady(fileUser, field.GetCalculationCode(DBField::kFieldFormula), depth + 1);
  });
}

// --- Files that refer to this one --------------------------------------------------------------------------

void NeededFields::AddOtherFiles() {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host || mFileUser.IsRemote()) return;  // a guest doesn't know them
  for (GuestIndex::File const& file : host->GetIndex().GetFiles()) {
    // Compared by main file, since two file users may stand for the same one.
    if (file->GetMainFile() == mFileUser.GetMainFile()) continue;
    NetHostInternalFileUser::Question const question(*file);
    bool refersHere = false;
    ForEachMember<DBFileRefCatalog, DBFileReference>(
        file->GetFileRefCatalog(),
        [&](DBFileReference& reference) { refersHere = refersHere || MayLeadTo(reference, mFileUser); });
    if (!refersHere) continue;
    AddRelationships(*file);
    ForEachMember<DBTableCatalog, DBTable>(file->GetTableCatalog(), [&](DBTable& table) {
      // Fields of that file may take their values from a list of this file's field, which IsListed
      // has to know.
      ForEachField(*file, HBSerialKey<5>(table.GetKey()), [&](DBField& field) { NoteListOf(*file, field); });
    });
  }
}

// --- What comes of it --------------------------------------------------------------------------------------

void NeededFields::Finish() {
  for (HBSerialKey<5> const& table : GetTables()) {
    // Must come after the loop has emptied mOpen, since it asks for the finished fields. A table
    // that hides records is never whole, even if the login may see every field, so kSeen is enough
    // for the others. One without fields counts as whole.
    if (HidesRecords(table)) continue;
    bool isWhole = true;
    ForEachField(mFileUser, table, [&](DBField& field) {
      isWhole = isWhole && Has(table, HBSerialKey<5>(field.GetKey()), true);
    });
    if (isWhole) mWholeTables.insert(table);
  }
}

}  // namespace Velmar
