/*
 * Has the host answer all related criteria of one request in a single program. ShouldAskHost tells
 * whether it can and should; Solve relies on its yes, as it doesn't look at the results of
 * TakeAll, GetRelatedTableList or VisitSteps again. Solve makes a path for each related sub-row,
 * then joins and shortens the paths table by table until one is left that has reached the find's
 * table. All this merely adds instructions to mProgram; there are no rows to read until the runner
 * has executed it.
 */
#include "vaultine/find/DBFindRowSolver.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBQueryProgramRunner.h"
#include "DBRidList.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "vaultine/find/DBHostFinder.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/HostWork.h"

namespace Velmar {

DBFindRowSolver::DBFindRowSolver(DBFindRow const& request)
    : mRequest(request), mFileUser(request.GetParentFind().GetFileUser()) {}

// Each relationship on the way back, as DBFindRow follows it.
template <class Visit>
static bool VisitSteps(DBFileUser& fileUser, std::vector<HBSerialKey<5>> const& tables, Visit&& visit) {
  // From the far end to the near one: tables A, B, C give the step from C to B, then that from B
  // to A. One table alone has no step and gives true.
  for (std::size_t i = tables.size(); --i > 0;) {
    std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(fileUser, tables[i], tables[i - 1]);
    if (!way || way->GetSteps().size() != 1 || !visit(DBJoin(fileUser, way->GetSteps()[0]))) return false;
  }
  return true;
}

bool DBFindRowSolver::ShouldAskHost(DBAbstractRidList& candidates) {
  constexpr std::int64_t kFew = 1000;
  HBSerialKey<5> const& table = mRequest.GetParentFind().GetFindTableKey();
  DBTableProxy& proxy = mFileUser.GetTableProxy(table);
  bool const hasOwn = !mRequest.GetMainSubRow().IsEmpty() || !mRequest.GetMainClientOnlySubRow().IsEmpty();
  // With criteria of its own, a request with 999 candidates has too few to ask and one with 1000
  // has enough; without such criteria the count isn't looked at.
  if (!HostWork::MayAsk(proxy) || (hasOwn && candidates.GetCount() < kFew) ||
      !HostWork::ShouldAsk(proxy, KUnknown))
    return false;
  for (DBFindSubRow const& related : mRequest.GetRelatedSubRows()) {
    std::vector<HBSerialKey<5>> tables;
    if (related.IsClientOnly() || mFileUser.GetTableProxy(related.GetFindTableKey()).HasHeldRows() ||
        !DBHostFinder(mFileUser, related.GetFindTableKey()).TakeAll(related.GetList()) ||
        !mFileUser.GetTableAliasCatalog().GetRelatedTableList(table, related.GetFindTableKey(), tables) ||
        !VisitSteps(mFileUser, tables, [](DBJoin const& join) { return join.CanHostFollow(); }))
      return false;
  }
  return true;
}

// The longest way goes first, so that all that is asked of one table has met there before it is left.
DBError DBFindRowSolver::Solve(DBAbstractRidList& result) {
  HBSerialKey<5> const& table = mRequest.GetParentFind().GetFindTableKey();
  DBFileUser& owner = mFileUser.GetTableProxy(table).GetFileUser();
  DBQueryProgramRunner runner(owner);
  mProgram = &runner.BeginForHost();
  std::vector<Path> paths;
  for (DBFindSubRow const& related : mRequest.GetRelatedSubRows()) {
    Path& path = paths.emplace_back();
    mFileUser.GetTableAliasCatalog().GetRelatedTableList(table, related.GetFindTableKey(), path.tables);
    mProgram->GetNextUploadDataKey(path.rows);
    DBHostFinder finder(mFileUser, related.GetFindTableKey());
    finder.TakeAll(related.GetList());
    finder.AddTo(*mProgram, path.rows, nullptr);
  }
  for (;;) {
    // Sorted anew each round, since the path just shortened may no longer be the longest. With
    // A-B-C and A-B, the first shrinks to A-B, both are joined there, and the one left shrinks to
    // A, where the loop ends.
    std::sort(paths.begin(), paths.end(),
              [](Path const& a, Path const& b) { return a.tables.size() > b.tables.size(); });
    CombineResults(paths);
    if (paths[0].tables.size() < 2) break;
    ProjectTable(paths[0]);
  }
  if (DBError const error = runner.Execute(nullptr); error != 0) return error;
  DBRidList found(mProgram->GetRoot(), paths[0].rows);
  result.Copy(found);
  return 0;
}

void DBFindRowSolver::CombineResults(std::vector<Path>& paths) {
  // From the back, so that an erased path moves none that is still to be looked at. paths[0] stays
  // and keeps the rows that all paths of the same tables share.
  for (std::size_t i = paths.size(); --i > 0;) {
    if (paths[i].tables != paths[0].tables) continue;
    HBPosition instruction;
    HBSerialKey<5> number;
    mProgram->CreateNextInstruction(DBQueryProgram::kAndRidlistOp, instruction, number);
    instruction.Put(KSrc, paths[i].rows);
    instruction.Put(KDest, paths[0].rows);
    paths.erase(paths.begin() + static_cast<std::ptrdiff_t>(i));
  }
}

// What reaches the find's table comes back, and all else stays with the host.
void DBFindRowSolver::ProjectTable(Path& path) {
  HBKey<15> answer;
  path.tables.size() == 2 ? mProgram->GetNextDownloadDataKey(answer) : mProgram->GetNextUploadDataKey(answer);
  // Just the last two tables, hence a single step. path.rows has to name the source until that
  // step is added.
  std::vector<HBSerialKey<5>> const step(path.tables.end() - 2, path.tables.end());
  VisitSteps(mFileUser, step, [&](DBJoin const& join) {
    join.AddTo(*mProgram, path.rows, answer);
    return true;
  });
  path.tables.pop_back();
  path.rows = answer;
}

}  // namespace Velmar
