#include "vaultine/records/DBDependents.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBNotifications.h"
#include "DBRelation.h"
#include "DBRowData.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"
#include "support/StopWatch.h"
#include "vaultine/calc/DBBuiltins.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/calc/DBOccurrence.h"
#include "vaultine/records/DBHeldCalculator.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/FirstRecord.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/RCSerialize.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

// Which Get function gives what is entered; both halves of the list of variables are the same.
constexpr std::uint16_t kSelectors[] = {1002, 1029, 1063, 1031, 1032};

bool HasRepeatingMatchFields(DBRecordCursor const& cursor, HBSerialKey<5> const& related) {
  DBRelation relation(cursor.GetRecordFileUser().GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  if (!relation.SetAtFirst(cursor.GetTableAliasKey(), related, fromLeft)) return false;
  auto const predicates = relation.GetJoinPredicates();
  return std::any_of(predicates.begin(), predicates.end(), [&](auto const& numbered) {
    return numbered.second.GetType() < DBJoinPred::kJoinCartesian &&
           DBField(cursor.GetTableProxy().GetFieldCatalog(), numbered.second.GetRelatedField(!fromLeft))
                   .GetMaxRepetitions() > 1;
  });
}

// By which a new record may have another value there than its number.
constexpr std::uint32_t kEntersOthers = DBField::kEnterVariable | DBField::kEnterConstant |
                                        DBField::kEnterLastVisited | DBField::kEnterCalculation |
                                        DBField::kLookup | DBField::kGlobal;

// Of one record, rather than of the whole table.
bool IsOfRecord(DBField const& field) {
  return field.GetFieldType() == DBField::kCalculation && !field.HasOptions(DBField::kGlobal);
}

// Below the node are those that its formula names.
bool FindUsed(DBField const& field, HBPosition& used) {
  HBKey<15> path;
  path.Concat(KDependencies, KDirect, field.GetKey());
  return field.GetFieldCatalog().GetDataPos(used, path, false);
}

template <class Test>
bool UsesAny(DBField const& field, Test&& test, bool alsoAsWhole = true) {
  HBPosition used;
  HBKey<255> key;
  std::uint8_t type = 0;
  for (bool more = FindUsed(field, used); more && used.GetNextSwapped(key, type);) {
    if (key == KCreation || key == KCreationPure || (type == kDependWhole && !alsoAsWhole)) continue;
    DBFieldSpec spec{HBKey<15>(key)};
    if (spec.GetTableKey() == KUnknown) spec.SetTableKey(field.GetBaseTableKey());
    if (test(DBField(field.GetFileUser(), spec))) return true;
  }
  return false;
}

// Whether a calculation has the same value in all repetitions, such as a sum. New records have it once.
bool HasOneValue(DBField const& field) {
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kFieldFormula);
  return formula && !DBFieldSources(field.GetFileUser(), *formula).FindsByName() &&
         !UsesAny(
             field, [](DBField const& used) { return used.GetMaxRepetitions() > 1; }, false);
}

// Such as one that cuts off decimals of what was entered.
bool UsesItself(DBField const& field) {
  HBPosition used;
  return FindUsed(field, used) && used.NodeExists(field.GetKey());
}

}  // namespace

// What is being entered into a record, or among the values that its table has once. Formulas may call functions of the application, and these
// do as they like: take the cursor elsewhere, write by it, make records, give up this one. So an entry has a cursor of its own, which reads for
// the formulas and writes their results. The other one is as its application knows it, and stands at the record again in the end.
class DBDependents::Entry {
public:
  Entry(DBDependents& dependents, DBTransaction& transaction, unsigned flags) noexcept
      : mOwner(dependents), mTransaction(transaction), mFlags(flags) {}
  ~Entry() {
    if (mRecord) mOwner.mSpare = std::move(mRecord);
  }
  Entry(Entry const&) = delete;
  Entry& operator=(Entry const&) = delete;
  DBError Make(std::vector<Dependent> const& dependents, std::int16_t repetition);
  void NoteWritten(DBFieldSpec const& spec, bool isGlobal);
  void Tell();  // of all that was written
  DBError const& WhyIncomplete() const noexcept { return mLoss; }

private:
  void StandAtRecord();
  DBError MakeEach(std::vector<Dependent> const& dependents, std::int16_t repetition);
  bool IsGivenUp() const noexcept;
  HBKey<10> GetValueKey() const {
    HBKey<10> key;
    mSpec.GetFieldRepetitionKey(key);
    return key;
  }
  bool Waits(Dependent const& dependent) const;
  void LetWait(std::vector<Dependent> const& dependents, std::int16_t repetition);
  void LetWait(Dependent const& dependent, std::int16_t repetition);
  std::int16_t GetLastStored(DBField const& field) const;
  DBError EvalAllReps(Dependent const& dependent);
  DBError EvalImportedReps(Dependent const& dependent);
  DBError EvalOneRep(Dependent const& dependent);
  DBError Enter(DBField const& field);
  bool HasValue(DBFieldSpec const& spec, DBField const& field);
  DBError EnterSerial(DBField const& field, bool& entered);
  DBError EnterVariable(DBField const& field, bool& entered);
  void EnterCalculation(DBField const& field);
  void EnterLookup(DBField const& field);
  void CopyLookupData(DBField const& field, DBField::LookupDef const& lookup, DBRecordCursor const* record,
                      DBError const& error, bool copiesAll);
  DBError Solve(DBCalcFormula& formula, DBField const& field, bool autoExtend);
  // What is being written, or what that reads.
  bool LacksFunctions() const noexcept { return DBExternalHost::CountMissingFunctions() != mMissing; }
  bool IsLeftToHost(DBField const& field, bool isMissed = false);
  DBError Write(DBField const& field);
  DBError FindLoss(DBError const& error) const;
  void NoteLoss(DBError const& error);
  // What can't be entered since something wasn't to be had now. Who stops a sum wants no other value.
  void LeaveMissed(DBField const& field, DBError const& error);

  DBDependents& mOwner;
  DBTransaction& mTransaction;
  unsigned const mFlags;
  std::unique_ptr<DBRecordCursor> mRecord;
  DBHeldRow* mHeld = nullptr;     // its values, if the transaction has it
  DBFieldSpec mSpec;              // what is being written
  bool mIsOneRepetition = false;  // the others stay as they are
  bool mHasMoreRepetitions = false;
  std::uint32_t mMissing = 0;  // functions, when that began
  DBData mValue;
  struct Written {
    DBFieldSpec spec;
    bool isGlobal;
  };
  std::vector<Written> mWritten;  // that nobody has been told of yet
  DBError mLoss;
};

// Read once for as long as the schema stays.
DBDependents::List& DBDependents::LoadList(HBAbstractKey const& list) {
  std::uint32_t const version = mTable.GetFileUser().GetLocalSchemaVersion();
  if (version != mSchemaVersion) mFormerLists.merge(mLists);
  mSchemaVersion = version;
  std::uint64_t name = 0;
  std::memcpy(&name, list.GetKeyString(), std::min<std::size_t>(list.Length() + 1, sizeof name));
  if (auto const known = mLists.find(name); known != mLists.end()) return known->second;
  MemoryReserve const reserve;  // the record may have the value already
  DBFieldCatalog& fields = mTable.GetFieldCatalog();
  std::map<std::uint64_t, List> whole;  // known when it is whole: memory may run short before
  List& made = whole[name];
  HBPosition position;
  HBKey<255> key;
  DBDepend::DBTriggerRec trigger;
  bool usesCalculations = false;
  for (bool more = fields.GetDependencyListPos(position, list); more && trigger.ReadNext(position, key);) {
    if (trigger.flags & DBDepend::DBTriggerRec::kRelational) made.deciding.push_back(trigger.field);
    bool const isSelf = trigger.field == list && trigger.type < kDependRelational;
    if (isSelf && DBDepend::StaysAsTyped(DBField(fields, trigger.field))) continue;
    if (!AddDependent(made.dependents, trigger)) {
      if (trigger.type < kDependRelational) made.unstored.push_back(trigger);
      continue;
    }
    // It comes first, and its formula may use what is calculated of the new value.
    Dependent& dependent = made.dependents.back();
    if (isSelf) {
      usesCalculations = UsesAny(
          *dependent.field, [](DBField const& used) { return used.GetFieldType() == DBField::kCalculation; });
    }
    dependent.waits = usesCalculations || trigger.flags & DBDepend::DBTriggerRec::kRelational;
    // A value that the table has only once is written at once: it has no place in the record, where the others wait.
    made.isCalculatedOnly = made.isCalculatedOnly && trigger.GetFieldType() == DBField::kCalculation &&
                            !(trigger.flags & DBDepend::DBTriggerRec::kGlobal);
  }
  if (!mTable.GetFileUser().HasFile()) --mSchemaVersion;  // not all of it may have come
  mLists.merge(whole);
  return mLists.at(name);
}

DBError DBDependents::FindFollowers(HBAbstractKey const& field, bool& hasAny) {
  List const& known = LoadList(field);
  hasAny = !known.dependents.empty() || !known.unstored.empty() || !known.deciding.empty();
  DBFileUser const& fileUser = mTable.GetFileUser();
  return fileUser.HasFile() ? DBError() : fileUser.WhyClosed();
}

// From which occurrences others are found by a field.
void DBDependents::AddWays(std::vector<Way>& ways, HBPosition& origins) {
  HBPosition targets;
  HBKey<255> from;
  HBKey<255> to;
  while (origins.GetNext(from) != HBPosition::kNoNode) {
    if (!targets.GetAnchor(origins, from)) continue;
    while (targets.GetNext(to) != HBPosition::kNoNode) ways.emplace_back(from, to);
  }
}

void DBDependents::LoadWays(List& list) const {
  if (!list.ways.empty()) return;
  MemoryReserve const reserve;
  std::vector<Way> ways;
  for (HBSerialKey<5> const& field : list.deciding) {
    HBPosition origins;
    HBKey<15> path;
    path.Concat(KRelationDepend, field);
    if (mTable.GetFieldCatalog().GetDependencyListPos(origins, path)) AddWays(ways, origins);
  }
  list.ways = std::move(ways);
}

// Another file that shows the table may relate its records by the field, or by what follows from it.
DBDependents::Elsewhere DBDependents::FindElsewhere(DBTransaction const& transaction,
                                                    HBAbstractKey const& field, List const& list) const {
  DBRowSet const& set = *mCursor.mRowSet;
  DBFileUser& shown = set.GetFileUser();
  HBPosition tables;
  if (transaction.AreNotificationsDeferred() || &shown == &mTable.GetFileUser() || !shown.HasFile() ||
      !shown.GetTableAliasCatalog().GetDataPos(tables))
    return {};
  MemoryReserve const reserve;
  Elsewhere found{mCursor.mRowSet, {}};
  auto const add = [&](HBAbstractKey const& by) {
    HBPosition origins;
    HBKey<30> path;
    path.Concat(KDependencies, set.GetTableKey(), KRelationDepend, by);
    if (origins.GetAnchor(tables, path)) AddWays(found.ways, origins);
  };
  add(field);
  for (Dependent const& dependent : list.dependents) add(dependent.trigger.field);
  for (DBDepend::DBTriggerRec const& trigger : list.unstored) add(trigger.field);
  return found;
}

void DBDependents::NotifyRelations(DBTransaction const& transaction, HBAbstractKey const& field,
                                   HBSerialKey<9> const* row, Elsewhere const& elsewhere) {
  if (transaction.AreNotificationsDeferred()) return;
  List& list = LoadList(field);
  LoadWays(list);
  auto const tell = [&](DBFileUser& fileUser, std::vector<Way> const& ways) {
    for (Way const& way : ways)
      TellApplication([&] { fileUser.OnRelationChange(way.first, way.second, row, nullptr); });
  };
  tell(mTable.GetFileUser(), list.ways);
  if (elsewhere.set) tell(elsewhere.set->GetFileUser(), elsewhere.ways);
}

DBEvalErrors& DBEvalErrors::Get() { return Thread::Storage::Get<DBEvalErrors>(); }

void DBDependencyList::NotifyUnstored(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                      HBSerialKey<9> const& row, DBFieldSpec const& field) {
  using Trigger = DBDepend::DBTriggerRec;
  DBFieldCatalog& fields = fileUser.GetTableProxy(table).GetFieldCatalog();
  HBPosition position;
  HBKey<255> name;
  Trigger trigger;
  for (bool more = fields.GetDependencyListPos(position, field.GetFieldKey());
       more && trigger.ReadNext(position, name);) {
    if (trigger.type == kDependRelational || !(trigger.flags & Trigger::kUnstored)) continue;
    bool const isOfAllRows = trigger.GetFieldType() == DBField::kSummary ||
                             (trigger.flags & (Trigger::kGlobal | Trigger::kGlobalScope));
    HBKey<31> place(table);
    if (!isOfAllRows) place.Append(row);
    HBKey<10> value;
    DBFieldSpec(table, trigger.field, 0).GetFieldRepetitionKey(value);
    place.Append(value);
    DBNotifications::SendMesg(fields.GetFileUser(), place,
                              std::uint32_t{DBNotifications::kFieldValue} | DBNotifications::kLocal);
  }
}

bool DBDependencyList::IsLookupTrigger(DBField const& field) {
  DBFieldCatalog& fields = field.GetFieldCatalog();
  HBPosition position;
  HBKey<255> key;
  DBDepend::DBTriggerRec trigger;
  for (bool more = fields.GetDependencyListPos(position, field.GetKey());
       more && trigger.ReadNext(position, key);) {
    if (DBField(fields, trigger.field).HasOptions(DBField::kLookup)) return true;
  }
  return false;
}

// False for what has no value in the record.
bool DBDependents::AddDependent(std::vector<Dependent>& dependents,
                                DBDepend::DBTriggerRec const& trigger) const {
  if (trigger.type >= kDependRelational || trigger.flags & DBDepend::DBTriggerRec::kUnstored ||
      trigger.GetFieldType() == DBField::kSummary)
    return false;
  DBFieldCatalog& fields = mTable.GetFieldCatalog();
  dependents.push_back({trigger, std::make_unique<DBField>(fields, trigger.field)});
  return true;
}

std::vector<DBDependents::Dependent> const& DBTempDependents::Load() {
  std::int64_t const version = mCursor.GetRecordFileUser().GetLocalSchemaVersion();
  if (version == std::exchange(mVersion, version)) return mDependents;
  std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> triggers;
  decltype(triggers) last;
  DBDepend::ExpandDependencyList(mTable.GetFieldCatalog(), mChanged, false, triggers, mEntersAnew);
  // What waits for the commit when somebody types may find any of the others by its name.
  DBDepend::ExpandDependencyList(mTable.GetFieldCatalog(), {HBSerialKey<5>(KModification)}, false, last);
  mDependents.clear();
  for (bool const isLast : {false, true}) {
    for (auto const& [number, trigger] : triggers) {
      if (last.contains(number) == isLast) AddDependent(mDependents, trigger);
    }
  }
  for (Dependent& dependent : mDependents) dependent.isGiven = !mEntersAnew && IsGiven(*dependent.field);
  return mDependents;
}

// An import of names enters their numbers, and not the names anew by the former numbers. With both of them each follows the other.
bool DBTempDependents::IsGiven(DBField const& field) const {
  std::vector<HBSerialKey<5>> others = mChanged;
  if (std::erase(others, HBSerialKey<5>(field.GetKey())) == 0 || !DBDepend::StaysAsTyped(field)) return false;
  std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> triggers;
  DBDepend::ExpandDependencyList(mTable.GetFieldCatalog(), others, false, triggers);
  return std::none_of(triggers.begin(), triggers.end(),
                      [&](auto const& numbered) { return numbered.second.field == field.GetKey(); });
}

void DBDependents::NotifyUnstored(DBTransaction& transaction, List const& list, std::int16_t repetition,
                                  HBSerialKey<9> const* row) const {
  for (DBDepend::DBTriggerRec const& trigger : list.unstored) {
    bool const isOfAllRows =
        !row || trigger.GetFieldType() == DBField::kSummary ||
        (trigger.flags & (DBDepend::DBTriggerRec::kGlobal | DBDepend::DBTriggerRec::kGlobalScope));
    DBFieldSpec const spec(mTable.GetTableKey(), trigger.field,
                           trigger.type == kDependSameRep ? repetition : std::int16_t{0});
    transaction.NotifyDataChange(mTable, DBTransaction::kFieldsChanged, isOfAllRows ? nullptr : row, &spec);
  }
}

void DBDependents::FollowGlobal(DBTransaction& transaction, DBFieldSpec const& written) {
  Work const work(*this);
  HBSerialKey<5> const field = written.GetFieldKey();
  std::int16_t const repetition = written.GetRepetition();
  Entry entry(*this, transaction, 0);
  entry.NoteWritten(written, true);
  List const& list = LoadList(field);
  Elsewhere const elsewhere = FindElsewhere(transaction, field, list);
  static_cast<void>(entry.Make(list.dependents, repetition));
  entry.Tell();
  NotifyRelations(transaction, field, nullptr, elsewhere);
  if (!transaction.AreNotificationsDeferred())
    NotifyUnstored(transaction, LoadList(field), repetition, nullptr);
}

// Who is told may read all at once, store the record or give it up. So everything is noted or made before.
DBError DBDependents::Follow(DBTransaction& transaction, DBHeldRow& held, DBFieldSpec const& written) {
  Work const work(*this);
  HBSerialKey<5> const field = written.GetFieldKey();
  std::int16_t const repetition = written.GetRepetition();
  HBSerialKey<9> const row = mCursor.GetRowKey();
  List const& list = LoadList(field);
  Elsewhere const elsewhere = FindElsewhere(transaction, field, list);
  if (!list.isCalculatedOnly) {
    Entry entry(*this, transaction, 0);
    entry.NoteWritten(written, false);
    static_cast<void>(entry.Make(list.dependents, repetition));
    entry.Tell();
    NotifyRelations(transaction, field, &row, elsewhere);
    NotifyUnstored(transaction, LoadList(field), repetition, &row);
    return entry.WhyIncomplete();
  }
  auto const isSameRepetition = [](Dependent const& dependent) {
    return dependent.trigger.type == kDependSameRep;
  };
  {
    MemoryReserve const reserve;  // else the record could have the value, and be stored with former results
    DBTransaction::Memory::Use const calculating(held);
    for (Dependent const& dependent : list.dependents) {
      HBKey<10> key;
      DBFieldSpec(KUnknown, dependent.trigger.field,
                  isSameRepetition(dependent) ? repetition : std::int16_t{1})
          .GetFieldRepetitionKey(key);
      DBTransaction::GetCalculator(held).Note(mCursor, held, key, !isSameRepetition(dependent));
    }
  }
  transaction.NotifyDataChange(mTable, DBTransaction::kFieldsChanged, &row, &written);
  List const& now = LoadList(field);  // somebody may have edited fields meanwhile
  NotifyRelations(transaction, field, &row, elsewhere);
  NotifyUnstored(transaction, now, repetition, &row);
  if (transaction.AreNotificationsDeferred()) return 0;  // the field that they follow has been told of
  for (Dependent const& dependent : now.dependents) {
    DBFieldSpec const spec(mTable.GetTableKey(), dependent.trigger.field,
                           isSameRepetition(dependent) ? repetition : std::int16_t{1});
    transaction.NotifyDataChange(mTable, DBTransaction::kFieldsChanged, &row, &spec);
  }
  return 0;
}

// What is only calculated when it is read follows what a commit enters, too.
DBError DBDependents::Eval(DBTransaction& transaction, HBAbstractKey const& list, unsigned flags,
                           std::int16_t repetition) {
  Work const work(*this);
  HBSerialKey<9> const row = mCursor.GetRowKey();
  DBError const result = Eval(transaction, LoadList(list).dependents, flags, repetition);
  if ((flags & kOnModify) && !transaction.AreNotificationsDeferred())
    NotifyUnstored(transaction, LoadList(list), repetition, &row);
  return result;
}

DBError DBDependents::Eval(DBTransaction& transaction, std::vector<Dependent> const& dependents,
                           unsigned flags, std::int16_t repetition) {
  if (dependents.empty()) return 0;
  Work const work(*this);
  Entry entry(*this, transaction, flags);
  DBError const result = entry.Make(dependents, repetition);
  entry.Tell();
  return result;
}

DBDependents::Half::Half(DBTransaction& transaction) noexcept : mCount(transaction.mMemory->halves) {
  ++mCount;
}

void DBDependents::LeaveToCommit(DBHeldRow& held) {
  MemoryReserve const reserve;  // the record has the value already
  static_cast<DBTransaction::Table&>(held.rows).unfollowed.insert(held.row);
}

void DBDependents::PutBack(DBRecordCursor const& record, DBHeldRow& held, DBFieldSpec const& place,
                           DBData& value, DBDataType type) {
  MemoryReserve const reserve;
  HBKey<10> key;
  place.GetFieldRepetitionKey(key);
  record.GetTableProxy().NoteWorkingValue();
  std::string tree;
  if (value.IsEmpty()) {
    held.Delete(key);
  } else if (type == kDataContainer && value.GetBinaryData().GetStored()) {
    value.SaveReference(key, tree);  // the transaction still holds what lies there
    held.SetTree(key, tree);
  } else if (record.StoreValue(held, value, key, type) != 0) {
    if (value.SaveTree(key, tree)) {
      held.SetTree(key, tree);
    } else {  // a value that isn't there keeps the record from being committed with the wrong one
      DBTableProxy const& table = record.GetTableProxy();
      HBPosition(table.GetFileUser().GetTempFile(), table.GetCopyPath(held.row)).Delete(key);
      held.Set(key, DBRowValues::kInFile);
    }
  }
  held.NoteChange();
}

void DBDependents::CalculateAnew(DBRecordCursor const& record, DBHeldRow& held,
                                 std::vector<HBSerialKey<5>> const& calculations) {
  MemoryReserve const reserve;
  DBTransaction::Memory::Use const calculating(held);
  for (HBSerialKey<5> const& field : calculations) {
    HBKey<10> key;
    DBFieldSpec(KUnknown, field, 1).GetFieldRepetitionKey(key);
    DBTransaction::GetCalculator(held).Note(record, held, key, true);
  }
}

void DBDependents::LeaveCopyToCommit(DBRecordCursor const& copy, DBHeldRow& held, DBHeldRow const& original) {
  auto const& from = static_cast<DBTransaction::Table const&>(original.rows);
  if (from.unfollowed.contains(original.row)) LeaveToCommit(held);
  if (original.lacksFunctions) {
    for (HBSerialKey<5> const& field : std::vector(from.uncalculated)) held.NoteMissingFunction(field);
    for (HBKey<10> const& value : original.GetLeftToHost()) held.LeaveToHost(value);
  }
  auto const unfinished = from.unfinished.find(original.row);
  if (unfinished == from.unfinished.end()) return;
  static_cast<DBTransaction::Table&>(held.rows).unfinished.emplace(
      held.row, DBTransaction::Table::Unfinished{copy, unfinished->second.changed});
}

bool DBDependents::IsOfGlobals(DBField const& field) {
  return field.GetFieldType() == DBField::kCalculation && field.HasOptions(DBField::kGlobal) &&
         !UsesAny(field, [](DBField const& used) { return !used.HasOptions(DBField::kGlobal); });
}

// --- What is being entered ---------------------------------------------------------------------------------

// For want of memory the record would be stored without what is entered, or with former results.
DBError DBDependents::Entry::Make(std::vector<Dependent> const& dependents, std::int16_t repetition) {
  if (dependents.empty()) return 0;
  MemoryReserve const reserve;
  DBTransaction::Memory::Use const entering(
      mTransaction);  // else a record that is given up would get the rest
  std::optional<Half> half;
  if (!(mFlags & kOnModify)) half.emplace(mTransaction);  // each commit enters anew what it has to
  StandAtRecord();
  DBRecordCursor& cursor = mOwner.mCursor;
  std::uint16_t const flags = cursor.mFlags;
  DBError const result = MakeEach(dependents, repetition);
  if (cursor.mRowSet != mRecord->mRowSet || !(cursor.GetRowKey() == mRecord->GetRowKey())) {
    cursor = *mRecord;
    cursor.mFlags = flags;
  }
  return result;
}

void DBDependents::Entry::StandAtRecord() {
  DBRecordCursor const& cursor = mOwner.mCursor;
  mRecord = std::move(mOwner.mSpare);
  if (mRecord) {
    *mRecord = cursor;
  } else {
    mRecord = std::make_unique<DBRecordCursor>(cursor);
  }
  if (cursor.SetupRow() == 0 && cursor.mWorking) {
    // Its new values may hide the record from its user, and are what the others follow all the same.
    mHeld = cursor.mWorking;
    mRecord->TakeStored(cursor);
    mRecord->StandOn(*mHeld);
  }
  mRecord->mFlags |= DBCursor::kHideAccessErrors | DBCursor::kEvaluatingDependents;
}

DBError DBDependents::Entry::MakeEach(std::vector<Dependent> const& dependents, std::int16_t repetition) {
  DBOccurrence const own(mRecord.get(), &mRecord->GetRecordFileUser(), KUnknown);
  LetWait(dependents, repetition);
  DBError result;
  for (Dependent const& dependent : dependents) {
    if (IsGivenUp()) break;
    if ((mFlags & kOnlyGlobals) && !IsOfGlobals(*dependent.field)) continue;
    if (dependent.isGiven && !(mFlags & kKeepsLookups)) continue;
    bool const isOne = dependent.trigger.type == kDependSameRep && !(mFlags & kAllRepetitions);
    mSpec = DBFieldSpec(mOwner.mTable.GetTableKey(), dependent.trigger.field,
                        isOne ? repetition : std::int16_t{1});
    mIsOneRepetition = isOne && dependent.field->GetMaxRepetitions() > 1;
    if (Waits(dependent)) {
      LetWait(dependent, repetition);  // again: who has asked for it was too early
      NoteWritten(mSpec, false);
      continue;
    }
    if (isOne) {
      if (repetition != 1 && repetition > dependent.field->GetMaxRepetitions()) continue;
      mHasMoreRepetitions = false;
      result = EvalOneRep(dependent);
    } else {
      result = EvalAllReps(dependent);
      if (result == 0) result = EvalImportedReps(dependent);
    }
    // A number that can't be had now can be later, but only by a record that isn't there yet.
    if (result == kErrorSchemaInUse || result == kErrorDiskFull ||
        (result != 0 && GetLoss(mOwner.mTable, result) != 0))
      break;
    result = 0;  // the others follow all the same
  }
  LetWait(dependents, repetition);  // those that were asked for have perhaps come too early
  // Nor does what a full disk has taken from its user pass for nothing, or a lookup that he has stopped.
  bool const isOwnLoss = mLoss != 0 && GetLoss(mRecord->GetRecordFileUser()) != 0;
  if (result == 0 && (mLoss == kErrorDiskFull || mLoss == kErrorCancelled || isOwnLoss)) result = mLoss;
  return result;
}

// By a formula's function. What is entered then would be stored without the rest.
bool DBDependents::Entry::IsGivenUp() const noexcept {
  return mHeld && mHeld->state == DBTransaction::kNotHeld;
}

// Nobody knows which fields some formulas name. So what is calculated with a commit waits until all is entered, or asks for it. So does what
// decides about related records, since what is entered may find this one among them, and what the written field itself uses.
bool DBDependents::Entry::Waits(Dependent const& dependent) const {
  return mHeld && (mFlags & kOnModify || (mFlags == 0 && dependent.waits)) && IsOfRecord(*dependent.field);
}

void DBDependents::Entry::LetWait(std::vector<Dependent> const& dependents, std::int16_t repetition) {
  for (Dependent const& dependent : dependents) {
    if (Waits(dependent)) LetWait(dependent, repetition);
  }
}

// Who makes all repetitions ends where the formula reads nothing that has more. So only that one waits which follows what is written; with a
// commit nobody knows which have changed.
void DBDependents::Entry::LetWait(Dependent const& dependent, std::int16_t repetition) {
  if (mRecord->SetupRow() != 0 || !mRecord->mWorking) return;  // a formula may have had it given up
  bool const isOne = dependent.trigger.type == kDependSameRep && mFlags == 0;
  HBKey<10> key;
  DBFieldSpec(KUnknown, dependent.trigger.field, isOne ? repetition : std::int16_t{1})
      .GetFieldRepetitionKey(key);
  DBTransaction::GetCalculator(*mRecord->mWorking).Note(*mRecord, *mRecord->mWorking, key, !isOne);
}

// The record has the value already. Want of memory here would keep what follows from it out.
void DBDependents::Entry::NoteWritten(DBFieldSpec const& spec, bool isGlobal) {
  MemoryReserve const reserve;
  mWritten.push_back({spec, isGlobal});
}

void DBDependents::Entry::Tell() {
  HBSerialKey<9> const row = mOwner.mCursor.GetRowKey();
  for (auto const& [spec, isGlobal] : std::exchange(mWritten, {}))
    mTransaction.NotifyDataChange(mOwner.mTable, DBTransaction::kFieldsChanged, isGlobal ? nullptr : &row,
                                  &spec);
}

// When the temporary file is gone a formula may still have an error of its own.
DBError DBDependents::Entry::FindLoss(DBError const& error) const {
  if (error == 0) return 0;
  DBError const loss = GetLoss(mOwner.mTable, error);
  bool const isOwn =
      loss == kErrorReadWrite && !(error == kErrorReadWrite) && mRecord->GetRecordFileUser().HasFile();
  return isOwn ? DBError() : loss;
}

void DBDependents::Entry::NoteLoss(DBError const& error) {
  if (mLoss == 0) mLoss = FindLoss(error);
}

// A host enters all repetitions anew, also prices that somebody has typed, or that are those of a former day.
void DBDependents::Entry::LeaveMissed(DBField const& field, DBError const& error) {
  if (mIsOneRepetition) return;
  DBError const loss = FindLoss(error);
  if (loss != 0 && !(loss == kErrorCancelled)) static_cast<void>(IsLeftToHost(field, true));
}

// What a table has once is not among the values of its records.
std::int16_t DBDependents::Entry::GetLastStored(DBField const& field) const {
  HBSerialKey<5> const key(field.GetKey());
  if (!field.HasOptions(DBField::kGlobal)) return mRecord->GetLastRepetition(key);
  DBFieldSpec behind(mRecord->GetTableAliasKey(), key,
                     static_cast<std::int16_t>(field.GetMaxRepetitions() + 1));
  DBError error;
  DBFieldIterator values(*mRecord, behind, field);
  return values.GetPrevRepetition(behind, error) ? behind.GetRepetition() : std::int16_t{1};
}

DBError DBDependents::Entry::EvalAllReps(Dependent const& dependent) {
  DBField const& field = *dependent.field;
  std::int16_t const last = static_cast<std::int16_t>(field.GetMaxRepetitions());
  std::int16_t lastStored =
      last > 1 && field.GetFieldType() == DBField::kCalculation ? GetLastStored(field) : std::int16_t{1};
  // After an edit its former formula may have left more.
  bool const isEdit = mFlags & (kKeepsLookups | kOnlyGlobals);
  if (isEdit && lastStored > 1 && HasOneValue(field)) {
    for (mValue.Clear(); lastStored > 1; --lastStored) {
      mSpec.SetRepetition(lastStored);
      static_cast<void>(Write(field));
    }
  }
  for (std::int16_t repetition = 1;; ++repetition) {
    mSpec.SetRepetition(repetition);
    mHasMoreRepetitions = repetition < last;
    DBError const error = EvalOneRep(dependent);
    if (error != 0 || repetition >= last || (!mHasMoreRepetitions && repetition >= lastStored)) return error;
  }
}

// Behind those for which the formula has asked: Self tells it of no others. What an import has written there changes as if somebody had
// typed it. Numbers and the like are entered only once.
DBError DBDependents::Entry::EvalImportedReps(Dependent const& dependent) {
  constexpr std::uint32_t kOnlyOnce =
      DBField::kEnterSerialOnCommit | DBField::kEnterVariable | DBField::kLookup;
  DBField const& field = *dependent.field;
  auto const last = static_cast<std::int16_t>(field.GetMaxRepetitions());
  bool const isImport = mHeld && (mFlags & (kAllRepetitions | kKeepsLookups)) == kAllRepetitions;
  if (!isImport || mSpec.GetRepetition() >= last || field.HasAnyOfOptions(kOnlyOnce) ||
      !field.HasOptions(DBField::kEnterCalculation | DBField::kReplaceExisting) || !UsesItself(field))
    return 0;
  DBError error;
  while (error == 0 && mSpec.GetRepetition() < last && !IsGivenUp()) {
    mSpec.SetRepetition(static_cast<std::int16_t>(mSpec.GetRepetition() + 1));
    DBRowValues::Value const value = mHeld->Find(GetValueKey());
    if (value && value.GetKind() != DBRowValues::kDeleted) error = EvalOneRep(dependent);
  }
  return error;
}

DBError DBDependents::Entry::EvalOneRep(Dependent const& dependent) {
  DBField const& field = *dependent.field;
  mMissing = DBExternalHost::CountMissingFunctions();
  if (mHeld && DBTransaction::GetCalculator(*mHeld).NoteOutdated(*mHeld, GetValueKey())) return 0;
  if (field.GetFieldType() != DBField::kCalculation)
    return mRecord->IsAutoEntryEnabled(&dependent.trigger.field) ? Enter(field) : 0;
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kFieldFormula);
  if (!formula) return 0;
  StopWatch const stop;
  DBError const error = Solve(*formula, field, false);
  if (error == 0 || !stop.HasStopped() || !mHeld || IsGivenUp() || !IsOfRecord(field)) return Write(field);
  // Who goes on with the record nevertheless gets its result with the commit.
  DBTransaction::GetCalculator(*mHeld).Note(*mRecord, *mHeld, GetValueKey(), false);
  NoteWritten(mSpec, false);
  return 0;
}

DBError DBDependents::Entry::Solve(DBCalcFormula& formula, DBField const& field, bool autoExtend) {
  formula.SetRepNumber(mSpec.GetRepetition());
  formula.SetAlwaysEvaluate(field.HasOptions(DBField::kAlwaysEvaluate));
  formula.SetAutoExtend(autoExtend);
  formula.SetHasMoreReps(mHasMoreRepetitions);
  // The value tells what went wrong.
  std::optional<DBHeldCalculator::Solving> solving;
  if (mHeld) solving.emplace(DBTransaction::GetCalculator(*mHeld), *mHeld, GetValueKey());
  StopWatch const stop;
  DBError error;
  do error = formula.Solve(mValue, *mRecord, mSpec, field);
  while (solving && solving->IsOnceMore());
  // A sum shows "?" when its user stops it, and only the next ones answer an error.
  if (error == 0 && stop.HasStopped() && !mRecord->GetRecordFileUser().GetSession().GetSummariesEnabled())
    error = kErrorCancelled;
  if (error != 0) DBEvalErrors::Get().AddError(mSpec.GetFieldKey());
  if (mHeld && IsOfRecord(field) && LacksFunctions()) mHeld->NoteMissingFunction(field.GetKey());
  // An application's function may mean anything by 1. It would keep each new record out, and others from being stored.
  if (mFlags == 0 || !(FindLoss(error) == kErrorCancelled) || stop.HasStopped()) NoteLoss(error);
  mHasMoreRepetitions = formula.GetHasMoreReps();
  mValue.ConvertData(field.GetDataType());
  return error;
}

DBError DBDependents::Entry::Write(DBField const& field) {
  if (IsGivenUp()) return 0;
  DBError const error = mRecord->PutData(mTransaction, mValue, mSpec, field, nullptr, false);
  if (error == 0) {
    NoteWritten(mSpec, field.HasOptions(DBField::kGlobal));
    return 0;
  }
  DBEvalErrors::Get().AddError(mSpec.GetFieldKey());
  if (error == kErrorDiskFull && mLoss == 0) mLoss = error;
  if (!mHeld || !IsOfRecord(field)) {
    NoteLoss(error);
    LeaveMissed(field, error);
  } else if (!IsGivenUp()) {  // a picture, which the commit tries to store again
    DBTransaction::GetCalculator(*mHeld).Note(*mRecord, *mHeld, GetValueKey(), false);
  }
  return 0;
}

// --- Data that is entered by itself ------------------------------------------------------------------------

DBError DBDependents::Entry::Enter(DBField const& field) {
  if (field.GetFieldType() == DBField::kUntyped) return 0;  // its column has gone
  DBError error;
  bool entered = false;
  if (mFlags & kOnCreate) {
    if (field.HasOptions(DBField::kEnterSerial)) {
      error = EnterSerial(field, entered);
    } else if (field.HasOptions(DBField::kEnterVariable)) {
      error = EnterVariable(field, entered);
    } else if (field.HasOptions(DBField::kEnterConstant)) {
      error = mValue.SetAsText(field.GetEntryConstant(), mRecord->GetRecordFileUser().GetLocale());
      entered = true;
    } else if (field.HasOptions(DBField::kEnterLastVisited)) {
      mOwner.mTable.SetNextVisitedRow(mRecord->GetRowKey());
      DBRecordCursor visited(*mRecord);
      visited.Set(mOwner.mTable.GetLastVisitedRow());
      entered = visited.GetData(mValue, mSpec, field) == 0;
    }
  } else if (mFlags & kOnModify) {
    if (field.HasOptions(DBField::kEnterSerialOnCommit)) {
      // The field may have entered it at once until somebody edited that, and others know it since.
      bool const isNumbered = mHeld && mHeld->state == DBTransaction::kNew && mHeld->Find(GetValueKey()) &&
                              !field.HasAnyOfOptions(kEntersOthers);
      bool const isKept = isNumbered || (mFlags & kKeepNumbers && HasValue(mSpec, field));
      // Whoever imports 1, 2 and 3 goes on with 4. For one that was typed that is done.
      bool const isImport = mFlags & kAllRepetitions;
      if (isKept && !isImport) return 0;
      error = EnterSerial(field, entered);
      if (isKept) return error;
    } else if (field.HasOptions(DBField::kEnterVariable) &&
               field.GetEntryVariable() >= DBField::kModificationDate) {
      error = EnterVariable(field, entered);
    }
  }
  if (entered) {
    mHasMoreRepetitions = false;
    return error != 0 ? error : Write(field);
  }
  if (error == kErrorSchemaInUse) return error;
  if (field.HasOptions(DBField::kLookup)) {
    if (mFlags & kKeepsLookups) return error;
    EnterLookup(field);
  }
  if (field.HasOptions(DBField::kEnterCalculation)) EnterCalculation(field);
  return error;
}

bool DBDependents::Entry::HasValue(DBFieldSpec const& spec, DBField const& field) {
  return mRecord->GetData(mValue, spec, field, DBData::kPresenceOnly) != kErrorEmpty;
}

// Once for each record, in the transaction that makes it.
DBError DBDependents::Entry::EnterSerial(DBField const& field, bool& entered) {
  if (mTransaction.GetRowState(*mRecord) != DBTransaction::kNew) return 0;
  DBFileUser& fileUser = mRecord->GetRecordFileUser();
  unistring next;
  DBError const error =
      RCSerialize::NextSerialValue(fileUser, mOwner.mTable.GetTableKey(), HBSerialKey<5>(field.GetKey()),
                                   next, field.GetSerialIncrement(), RCSerialize::kAdvance);
  if (error != 0) return error;
  entered = true;
  return mValue.SetAsText(next, fileUser.GetLocale());
}

DBError DBDependents::Entry::EnterVariable(DBField const& field, bool& entered) {
  unsigned const variable = field.GetEntryVariable();
  entered = variable < 2 * std::size(kSelectors);
  if (!entered) return 0;
  return mRecord->GetRecordFileUser().GetValue(kSelectors[variable % std::size(kSelectors)], mRecord.get(),
                                               mSpec.GetRepetition(), mValue);
}

void DBDependents::Entry::EnterCalculation(DBField const& field) {
  DBError const former = field.HasOptions(DBField::kReplaceExisting)
                             ? DBError(kErrorEmpty)
                             : mRecord->GetData(mValue, mSpec, field, DBData::kPresenceOnly);
  bool const isKept = former != kErrorEmpty;
  if (isKept) {
    LeaveMissed(field, former);
    if (!mHasMoreRepetitions || field.HasOptions(DBField::kLookup)) return;
    // The formula may take long, or count something. It is evaluated only where it may have a value for an empty one behind this.
    mHasMoreRepetitions = UsesAny(field, [](DBField const& used) { return used.GetMaxRepetitions() > 1; });
    DBFieldSpec next = mSpec;
    next.SetRepetition(static_cast<std::int16_t>(mSpec.GetRepetition() + 1));
    if (!mHasMoreRepetitions || HasValue(next, field)) return;
  }
  RefCountedObjPtr<DBCalcFormula> const formula = field.GetCalculationCode(DBField::kEntryFormula);
  if (!formula) return;
  DBError const error = Solve(*formula, field, true);
  if (isKept) return;
  // As with lookups, what was entered stays when nobody can tell what would replace it.
  if (error == kErrorFileClosed || FindLoss(error) != 0) return LeaveMissed(field, error);
  if (IsLeftToHost(field)) return;
  // Nor does "?" take its place when the function is missing that was to bring it into another form. A formula may know another way then.
  bool const lacksAny = (LacksFunctions() || error == kErrorPlugInFailed) && UsesItself(field);
  if (lacksAny && (error != 0 || mValue.GetAsText().AsUnistring().find(u'?') != unistring::npos)) return;
  static_cast<void>(Write(field));
}

// The host of a file may have functions that are missing here, and has what a broken line has kept away. So he enters what needs them, and
// what follows from that.
bool DBDependents::Entry::IsLeftToHost(DBField const& field, bool isMissed) {
  DBFile const* const file = mRecord->GetRecordFileUser().GetMainFile();
  if (!mHeld || !file || !file->HasHostOptions(DBFile::kEntersForGuests) || mOwner.mTable.HasOwnRecords())
    return false;
  auto const follows = [&](HBAbstractKey const& source) {
    auto const& dependents = mOwner.LoadList(source).dependents;
    return std::any_of(dependents.begin(), dependents.end(),
                       [&](Dependent const& each) { return each.trigger.field == field.GetKey(); });
  };
  std::vector<HBSerialKey<5>> const& calculations = mHeld->rows.uncalculated;
  std::set<HBKey<10>> const& entered = mHeld->GetLeftToHost();
  bool const isLeft =
      isMissed || LacksFunctions() ||
      (mHeld->lacksFunctions && std::any_of(calculations.begin(), calculations.end(), follows)) ||
      std::any_of(entered.begin(), entered.end(),
                  [&](HBKey<10> const& value) { return follows(DBFieldSpec(value).GetFieldKey()); });
  if (isLeft) mHeld->LeaveToHost(GetValueKey());
  return isLeft;
}

// With match fields that repeat, each repetition is looked up for itself; otherwise one record gives all.
void DBDependents::Entry::EnterLookup(DBField const& field) {
  mHasMoreRepetitions = false;
  DBField::LookupDef lookup;
  if (!field.GetLookupDef(lookup)) return;
  DBOccurrence const context(mRecord.get(), &mRecord->GetRecordFileUser(), lookup.context);
  if (!(mRecord->GetTableAliasKey() == lookup.context)) return;
  HBSerialKey<5> const& source = lookup.source.GetTableKey();
  bool const matchesRepeat = HasRepeatingMatchFields(*mRecord, source);
  DBFieldSpec const own = mSpec;  // which a formula may still replace
  auto const last = static_cast<std::int16_t>(field.GetMaxRepetitions());
  for (std::int16_t repetition = mSpec.GetRepetition();; ++repetition) {
    mSpec.SetRepetition(repetition);
    std::unique_ptr<DBRecordCursor> found;
    DBError error;
    static_cast<void>(ReadFound(found, [&] {
      HBSerialKey<9> row = KUnknown;
      error = mRecord->FindLookupRow(source, matchesRepeat ? repetition : std::int16_t{0},
                                     static_cast<DBCursor::LookupType>(lookup.type), row);
      if (error != 0) return error;
      found = std::make_unique<DBRecordCursor>(mRecord->GetRecordFileUser(), source, row);
      found->SetAccessFlags(DBCursor::kEvaluatingDependents);  // it may calculate what it gives
      return found->SetupRow();
    }));
    if (error == kErrorNoMatch) {  // or its file was closed meanwhile
      DBError const loss = GetLoss(mRecord->GetRecordFileUser().GetTableProxy(source));
      if (loss != 0) error = loss;
    }
    NoteLoss(error);
    LeaveMissed(field, error);
    CopyLookupData(field, lookup, found.get(), error, !matchesRepeat);
    mHasMoreRepetitions = matchesRepeat && repetition < last;
    if (!mHasMoreRepetitions || !(mFlags & kAllRepetitions)) break;
  }
  mSpec = own;
}

void DBDependents::Entry::CopyLookupData(DBField const& field, DBField::LookupDef const& lookup,
                                         DBRecordCursor const* record, DBError const& error, bool copiesAll) {
  constexpr std::uint8_t kEnterConstantType = 3;
  constexpr std::uint8_t kCopyEmpty = 0x01;
  bool const isConstant = error == kErrorNoMatch && lookup.type == kEnterConstantType;
  // Nobody can tell whether there is something to copy, such as from the file of a host that is gone.
  if (error != 0 && error != kErrorNoMatch) DBEvalErrors::Get().AddError(mSpec.GetFieldKey());
  if (error != 0 && !isConstant) return;
  DBFileUser& fileUser = mRecord->GetRecordFileUser();
  DBFieldSpec from = lookup.source;
  DBField const source(fileUser.GetTableProxy(from.GetTableKey()).GetFieldCatalog(), from.GetFieldKey());
  std::int16_t const first = copiesAll ? std::int16_t{1} : mSpec.GetRepetition();
  std::int16_t const last =
      copiesAll ? static_cast<std::int16_t>(std::min(source.GetMaxRepetitions(), field.GetMaxRepetitions()))
                : first;
  for (std::int16_t repetition = first; repetition <= last; ++repetition) {
    if (isConstant) {
      static_cast<void>(mValue.SetAsText(field.GetLookupConstant(), fileUser.GetLocale()));
    } else {
      if (source.GetMaxRepetitions() > 1) from.SetRepetition(repetition);
      if (DBError const read = record->GetData(mValue, from, source); read != 0) {
        NoteLoss(read);
        LeaveMissed(field, read);
        DBEvalErrors::Get().AddError(mSpec.GetFieldKey());
        return;
      }
      if (&source.GetFileUser() != &fileUser) BringIn(mValue, fileUser);
    }
    if (!(lookup.flags & kCopyEmpty) && mValue.IsEmpty()) continue;
    mSpec.SetRepetition(repetition);
    if (!IsLeftToHost(field)) static_cast<void>(Write(field));
  }
}

}  // namespace Velmar
