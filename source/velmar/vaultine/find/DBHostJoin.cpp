#include <algorithm>
#include <cstdlib>
#include <memory>
#include <set>

#include "DBData.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBHost.h"
#include "DBPrivileges.h"
#include "DBQueryProgramRunner.h"
#include "DBRecordCursor.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "support/BloomFilter.h"
#include "support/Task.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/records/DBRowReader.h"

namespace Velmar {

// A relationship to a table of a file that another process shares. Its host looks for the keys of the given rows in his indexes; he
// makes them himself where he has these rows as they are seen here. What the user has changed in the wanted table is looked at here.

// Whether its user has the same answer as somebody from whom nothing is hidden.
bool DBJoin::IsAllSeen() const {
  auto const seesAllRows = [this](HBSerialKey<5> const& name) {
    DBTableProxy const& table = mFileUser.GetTableProxy(name);
    return table.GetFileUser().HasGlobalAccess() ||
           DBAccess(table.GetFileUser(), table.GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
               DBAccess::kAllRows;
  };
  return seesAllRows(mStep.from) && seesAllRows(mStep.to) && !IsHidden();
}

// Keys are made of all repetitions, and those of a field for one field of the other side.
bool DBJoin::CanProject() const {
  std::set<HBSerialKey<5>> given;
  return !mStep.predicates.empty() && mRepetition == 0 &&
         std::all_of(mStep.predicates.begin(), mStep.predicates.end(),
                     [&](Predicate const& predicate) { return given.insert(predicate.given).second; });
}

bool DBJoin::CanHostFind() const {
  DBTableProxy& to = mFileUser.GetTableProxy(mStep.to);
  return HostWork::MayAsk(to) && CanProject() && (!mIsUnrestricted || IsAllSeen()) &&
         std::all_of(mStep.predicates.begin(), mStep.predicates.end(), [&](Predicate const& predicate) {
           return HostWork::KnowsValues(DBField(to.GetFieldCatalog(), predicate.wanted));
         });
}

bool DBJoin::ShouldAskHost() const {
  return CanHostFind() &&
         std::any_of(mStep.predicates.begin(), mStep.predicates.end(), [this](Predicate const& predicate) {
           return HostWork::ShouldAsk(mFileUser.GetTableProxy(mStep.to), predicate.wanted);
         });
}

// Whether the host can make the keys of the given rows.
bool DBJoin::HasHostGivenRows() const {
  DBTableProxy& from = mFileUser.GetTableProxy(mStep.from);
  return HostWork::MayAsk(from) && &from.GetFileUser() == &mFileUser.GetTableProxy(mStep.to).GetFileUser() &&
         !from.HasHeldRows() &&
         std::all_of(mStep.predicates.begin(), mStep.predicates.end(), [&](Predicate const& predicate) {
           return HostWork::KnowsValues(DBField(from.GetFieldCatalog(), predicate.given));
         });
}

bool DBJoin::CanHostFollow() const {
  return mStep.TellsByAll() && CanHostFind() && HasHostGivenRows() &&
         !mFileUser.GetTableProxy(mStep.to).HasHeldRows() && !IsHidden() &&
         std::all_of(mStep.predicates.begin(), mStep.predicates.end(),
                     [this](Predicate const& predicate) { return IsMutual(predicate); });
}

// --- Its program -------------------------------------------------------------------------------------------

DBJoin::Projected DBJoin::GetProjected() const {
  Projected projected;
  DBFieldCatalog& wanted = mFileUser.GetTableProxy(mStep.to).GetFieldCatalog();
  for (Predicate const& predicate : mStep.predicates) {
    projected.specs.emplace_back(mStep.from, predicate.given);
    projected.infos.emplace_back(DBField(wanted, predicate.wanted));
  }
  return projected;
}

HBPosition DBJoin::AddProjection(DBProgramPosition& program, HBAbstractKey const& rows,
                                 HBAbstractKey const& answer) const {
  Projected const projected = GetProjected();
  HBKey<15> list;
  HBPosition fields;
  program.GetNextUploadDataKey(list);
  program.GetDataPosition(fields, list);
  for (std::size_t i = 0; i < projected.specs.size(); ++i)
    fields.Put(projected.specs[i].GetFieldKey(), &projected.infos[i], sizeof projected.infos[i]);
  DBTableProxy const& from = mFileUser.GetTableProxy(mStep.from);
  HBPosition instruction = program.AddInstruction(DBQueryProgram::kProjectionOp, from.GetFileUser(),
                                                  from.GetTableKey(), rows, answer);
  instruction.Put(KProjList, list);
  return instruction;
}

void DBJoin::AddJoin(DBProgramPosition& program, HBAbstractKey const& projected,
                     HBAbstractKey const& answer) const {
  HBKey<15> list;
  HBPosition predicates;
  program.GetNextUploadDataKey(list);
  program.GetDataPosition(predicates, list);
  HBSerialKey<5> number(1);
  for (Predicate const& predicate : mStep.predicates) {
    HBCharOStream stream(static_cast<HBPosition const&>(predicates), number);
    DBJoinPred(predicate.type, predicate.wanted, predicate.given).Write(stream);
    number.IncrementSerialKey(1);
  }
  DBTableProxy const& to = mFileUser.GetTableProxy(mStep.to);
  program
      .AddInstruction(DBQueryProgram::kJoinProjectionOp, to.GetFileUser(), to.GetTableKey(), projected,
                      answer)
      .Put(KJoinPreds, list);
}

void DBJoin::AddTo(DBProgramPosition& program, HBAbstractKey const& rows, HBAbstractKey const& answer) const {
  HBKey<15> projected;
  program.GetNextUploadDataKey(projected);
  AddProjection(program, rows, projected);
  AddJoin(program, projected, answer);
}

// --- Finding -----------------------------------------------------------------------------------------------

namespace {

// What a host is asked about some records or values that he is given.
struct HostQuestion {
  explicit HostQuestion(DBFileUser& fileUser) : runner(fileUser), program(runner.BeginForHost()) {
    program.GetNextUploadDataKey(given);
    program.GetNextDownloadDataKey(answer);
  }
  void Give(DBAbstractRidList& rows) { DBRidList(program.GetRoot(), given).Copy(rows); }
  // The answer is records of that table.
  DBError Ask(DBAbstractRidList& result, DBTableProxy& table) {
    if (DBError const error = runner.Execute(nullptr); error != 0) return error;
    DBRidList found(program.GetRoot(), answer);
    result.AndRids(found, table.GetMasterRecList());
    if (result.GetCount() != found.GetCount() && !table.HasHeldRows()) {
      // Nobody may have told here yet of those that were made a moment ago.
      if (DBHost* const host = table.GetFileUser().GetHost()) host->TakeNews();
      result.AndRids(found, table.GetMasterRecList());
    }
    return GetLoss(table);  // the answer lies in a temporary file, and the list may come from the host
  }

  DBQueryProgramRunner runner;
  DBProgramPosition& program;
  HBKey<15> given;
  HBKey<15> answer;
};

}  // namespace

DBError DBJoin::AskHost(DBAbstractRidList& result, DBAbstractRidList& rows) const {
  DBTableProxy& to = mFileUser.GetTableProxy(mStep.to);
  HostQuestion question(to.GetFileUser());
  DBProgramPosition& program = question.program;
  if (HasHostGivenRows()) {
    question.Give(rows);
    AddTo(program, question.given, question.answer);
  } else {
    Projected const projected = GetProjected();
    DBError const error =
        Project(MakeGivenCursor(), projected.specs, projected.infos, rows, program.GetRoot(), question.given);
    if (error != 0) return error;
    AddJoin(program, question.given, question.answer);
  }
  return question.Ask(result, to);
}

DBError DBJoin::FindWithHost(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  if (DBError const error = AskHost(result, rows); error != 0) return error;
  DBTempRidList held(mFileUser);
  if (!mFileUser.GetTableProxy(mStep.to).GetHeldRows(held)) return 0;
  result.PruneRids(held);
  DBTempRidList changed(mFileUser);
  mBase = &held;
  DBError const error = FindRowByRow(changed, rows, task);
  mBase = nullptr;
  if (!mIsUnrestricted) changed.FilterByAccess(mFileUser, mStep.to);
  result.OrRids(changed);
  return error;
}

// --- Records that are deleted with others ------------------------------------------------------------------

// As they lie at the host.
static DBError AskForDeletedWith(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                 DBAbstractRidList& rows, DBAbstractRidList& result) {
  HostQuestion question(fileUser);
  question.Give(rows);
  question.program
      .AddInstruction(DBQueryProgram::kDeletedWithOp, fileUser, to, question.given, question.answer)
      .Put(KOperand1, from);
  return question.Ask(result, fileUser.GetTableProxy(to));
}

// Takes out the records that the user has given to others, which the host doesn't know yet.
void DBJoin::PruneMoved(DBAbstractRidList& rows) const {
  DBRecordCursor now(mFileUser, mStep.to);
  now.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRecordCursor before(now);
  before.SetAccessFlags(now.GetAccessFlags() | DBCursor::kInFile);
  DBTempRidList moved(mFileUser);
  mFileUser.GetTableProxy(mStep.to).GetHeldRows(moved);
  moved.AndRids(rows);
  DBRidListIter iterator(moved);
  for (HBSerialKey<9> row; iterator.NextRid(row);) {
    now.Set(row);
    before.Set(row);
    bool const isMoved =
        std::any_of(mStep.predicates.begin(), mStep.predicates.end(), [&](Predicate const& predicate) {
          DBFieldSpec const spec(mStep.to, predicate.wanted);
          DBField const field(mFileUser, spec);
          DBTempDataPtr value;
          DBTempDataPtr former;
          return now.GetData(*value, spec, field) == 0 && before.GetData(*former, spec, field) == 0 &&
                 !DBData::ExactEqual(*value, *former, field.GetDataType());
        });
    if (isMoved) rows.Remove(row);
  }
}

// Records that are hidden from a guest don't come here, and would stay behind when he deletes what they belong to. So would those that
// he sees, when what they belong to is hidden.
DBError DBJoin::FindDeletedWith(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                                DBAbstractRidList& rows, DBAbstractRidList& result) {
  if (DBError const error = FindAll(fileUser, from, to, rows, result); error != 0) return error;
  DBTableProxy& table = fileUser.GetTableProxy(to);
  DBFileUser& owner = table.GetFileUser();
  std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(fileUser, from, to);
  // All records would go, or all that have the rest in common.
  if (way && !way->GetSteps()[0].TellsByAll()) {
    result.Clear();
    return 0;
  }
  if (DBError const error = PruneStrangers(fileUser, from, to, rows, result); error != 0) return error;
  if (!owner.IsRemote() || !way) return 0;
  DBJoin const join(fileUser, way->GetSteps()[0]);
  if (table.HasOwnRecords() || join.IsAllSeen()) return 0;
  DBTableProxy const& given = fileUser.GetTableProxy(from);
  if (&fileUser != &owner || &given.GetFileUser() != &owner || given.HasOwnRecords()) {
    // One host knows the relationship, and another one these records; or the given ones have other numbers for him.
    DBAccess const access(owner, table.GetTableKey());
    return access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kNoRows ? DBError(kErrorNoRecordAccess)
                                                                          : DBError();
  }

  DBTempRidList related(fileUser);
  if (DBError const error = AskForDeletedWith(fileUser, from, to, rows, related); error != 0) return error;
  if (join.IsHidden()) {
    join.PruneMoved(related);
  } else {  // what he sees he may have changed
    DBTempRidList seen(fileUser);
    seen.Copy(related);
    seen.FilterByAccess(fileUser, to);
    related.PruneRids(seen);
    DBTempRidList hidden(fileUser);
    seen.Copy(rows);
    seen.FilterByAccess(fileUser, from);
    hidden.DiffRids(rows, seen);
    if (!hidden.IsClear()) {
      DBTempRidList others(fileUser);
      if (DBError const error = AskForDeletedWith(fileUser, from, to, hidden, others); error != 0)
        return error;
      join.PruneMoved(others);
      related.OrRids(others);
    }
  }
  result.OrRids(related);
  return 0;
}

// --- Match values ------------------------------------------------------------------------------------------

// They are less than the records that they stand in.
bool DBJoin::CanHostProject(DBAbstractRidList& rows) const {
  constexpr std::int64_t kFew = 10;
  DBTableProxy& from = mFileUser.GetTableProxy(mStep.from);
  return HostWork::MayAsk(from) && !mIsUnrestricted && CanProject() && !from.HasHeldRows() &&
         rows.GetCount() > kFew && HostWork::ShouldAsk(from, KUnknown) &&
         std::all_of(mStep.predicates.begin(), mStep.predicates.end(), [&](Predicate const& predicate) {
           return HostWork::KnowsValues(DBField(from.GetFieldCatalog(), predicate.given));
         });
}

// Where few records are wanted, a filter that has their values keeps most others from travelling.
DBError DBJoin::AddFilter(HBPosition& instruction, DBAbstractRidList& wanted) const {
  constexpr std::int64_t kMost = 8192;  // with more it lets nearly all pass
  bool const areEqual =
      std::all_of(mStep.predicates.begin(), mStep.predicates.end(),
                  [](Predicate const& predicate) { return predicate.type == DBJoinPred::kJoinEqual; });
  if (!areEqual || wanted.GetCount() > kMost) return 0;
  std::vector<DBFieldSpec> fields;
  for (Predicate const& predicate : mStep.predicates) fields.emplace_back(mStep.to, predicate.wanted);
  BloomFilter filter;
  HBTempPosition scratch(mFileUser.GetTempFile());
  DBError const error = DBQueryProgram::LocalProjection(mFileUser, fields, GetProjected().infos, mStep.to,
                                                        wanted, scratch, KBegin, &filter, true);
  std::size_t size = 0;
  std::unique_ptr<unsigned char, decltype(&std::free)> const bytes(filter.Serialize(size), &std::free);
  if (error != 0 || !bytes) return error;
  instruction.PutSwapped(KOperand1, static_cast<std::uint32_t>(size));
  instruction.Put(KOperand2, bytes.get(), static_cast<std::uint32_t>(size));
  return 0;
}

DBError DBJoin::ReadEachOfHost(DBAbstractRidList& rows, DBAbstractRidList* wanted,
                               RowReader const& read) const {
  DBTableProxy& from = mFileUser.GetTableProxy(mStep.from);
  HostQuestion question(from.GetFileUser());
  question.Give(rows);
  HBPosition instruction = AddProjection(question.program, question.given, question.answer);
  if (wanted) {
    if (DBError const error = AddFilter(instruction, *wanted); error != 0) return error;
  }
  if (DBError const error = question.runner.Execute(nullptr); error != 0) return error;
  HBPosition projected;
  bool const hasAny = projected.GetAnchor(question.program.GetRoot(), question.answer);
  std::vector<Given> values;
  for (HBKey<255> row; hasAny && ReadProjected(projected, row, values);) read(HBSerialKey<9>(row), values);
  return GetLoss(from);  // the answer lies in a temporary file
}

// From a host's file to another one.
bool DBJoin::ShouldAskForValues(DBAbstractRidList& rows) const {
  return &mFileUser.GetTableProxy(mStep.from).GetFileUser() !=
             &mFileUser.GetTableProxy(mStep.to).GetFileUser() &&
         CanHostProject(rows);
}

DBError DBJoin::FindByValuesOfHost(DBAbstractRidList& result, DBAbstractRidList& rows) const {
  DBFileUser& owner = mFileUser.GetTableProxy(mStep.from).GetFileUser();
  HostQuestion question(owner);
  question.Give(rows);
  HBPosition instruction = AddProjection(question.program, question.given, question.answer);
  if (mCandidates) {
    if (DBError const error = AddFilter(instruction, *mCandidates); error != 0) return error;
  }
  if (DBError const error = question.runner.Execute(nullptr); error != 0) return error;
  std::vector<DBJoinPred> predicates;
  for (Predicate const& predicate : mStep.predicates)
    predicates.emplace_back(predicate.type, predicate.wanted, predicate.given);
  HBPosition projected;
  if (!projected.GetAnchor(question.program.GetRoot(), question.answer)) return 0;
  return FindProjected(mFileUser, predicates, mStep.to, projected, result);
}

}  // namespace Velmar
