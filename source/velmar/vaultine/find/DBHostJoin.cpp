#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBQueryProgramRunner.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "support/Task.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/HostWork.h"

namespace Velmar {

// A relationship to a table of a file that another process shares. Its host looks for the keys of the given rows in his indexes; he
// makes them himself where he has these rows as they are seen here. What the user has changed in the wanted table is looked at here.

// A key is made for one field of the other side, and only of all repetitions.
bool DBJoin::ShouldAskHost() const {
  DBTableProxy& to = mFileUser.GetTableProxy(mStep.to);
  if (!HostWork::MayAsk(to) || mStep.predicates.empty() || mRepetition != 0 ||
      (mIsUnrestricted && to.GetFileUser().GetAllAccess() != DBFileUser::kFullAccessSet))
    return false;
  std::vector<HBSerialKey<5>> given;
  for (Predicate const& predicate : mStep.predicates) {
    if (!HostWork::KnowsValues(DBField(to.GetFieldCatalog(), predicate.wanted)) ||
        std::find(given.begin(), given.end(), predicate.given) != given.end())
      return false;
    given.push_back(predicate.given);
  }
  return std::any_of(mStep.predicates.begin(), mStep.predicates.end(),
                     [&](Predicate const& predicate) { return HostWork::ShouldAsk(to, predicate.wanted); });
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

DBError DBJoin::AskHost(DBAbstractRidList& result, DBAbstractRidList& rows) const {
  DBTableProxy& to = mFileUser.GetTableProxy(mStep.to);
  DBFileUser& owner = to.GetFileUser();
  DBQueryProgramRunner runner(owner);
  runner.SetRemoteConnection(&owner);
  DBProgramPosition& program = runner.GetProgram();
  HBKey<15> projected;
  HBKey<15> predicates;
  HBKey<15> answer;
  program.GetNextUploadDataKey(projected);
  program.GetNextUploadDataKey(predicates);
  program.GetNextDownloadDataKey(answer);
  auto const add = [&](DBQueryProgram::Opcode opcode, DBTableProxy const& table, HBAbstractKey const& source,
                       HBAbstractKey const& listName, HBAbstractKey const& list,
                       HBAbstractKey const& destination) {
    HBPosition instruction;
    HBSerialKey<5> number;
    program.CreateNextInstruction(opcode, instruction, number);
    instruction.Put(KTableKey, table.GetTableKey());
    instruction.PutSwapped(KFileId, owner.GetMainFile()->GetRemoteSerialNumber());
    instruction.Put(KSrc, source);
    instruction.Put(listName, list);
    instruction.Put(KDest, destination);
  };
  std::vector<DBFieldSpec> specs;
  std::vector<DBJoinFieldInfo> infos;
  HBPosition compared;
  program.GetDataPosition(compared, predicates);
  HBSerialKey<5> number(1);
  for (Predicate const& predicate : mStep.predicates) {
    specs.emplace_back(mStep.from, predicate.given);
    infos.emplace_back(DBField(to.GetFieldCatalog(), predicate.wanted));
    HBCharOStream stream(static_cast<HBPosition const&>(compared), number);
    DBJoinPred(predicate.type, predicate.wanted, predicate.given).Write(stream);
    number.IncrementSerialKey(1);
  }
  if (HasHostGivenRows()) {
    HBKey<15> given;
    HBKey<15> fields;
    HBPosition projectedFields;
    program.GetNextUploadDataKey(given);
    program.GetNextUploadDataKey(fields);
    program.GetDataPosition(projectedFields, fields);
    for (std::size_t i = 0; i < specs.size(); ++i)
      projectedFields.Put(specs[i].GetFieldKey(), &infos[i], sizeof infos[i]);
    DBRidList(program.GetRoot(), given).Copy(rows);
    add(DBQueryProgram::kProjectionOp, mFileUser.GetTableProxy(mStep.from), given, KProjList, fields,
        projected);
  } else {
    DBError const error = DBQueryProgram::LocalProjection(mFileUser, specs, infos, mStep.from, rows,
                                                          program.GetRoot(), projected);
    if (error != 0) return error;
  }
  add(DBQueryProgram::kJoinProjectionOp, to, projected, KJoinPreds, predicates, answer);
  if (DBError const error = runner.Execute(nullptr); error != 0) return error;
  DBRidList found(program.GetRoot(), answer);
  result.AndRids(found, to.GetMasterRecList());
  return 0;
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

}  // namespace Velmar
