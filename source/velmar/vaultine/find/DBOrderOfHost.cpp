#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBQueryProgramRunner.h"
#include "DBRecordSet.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "HBSupplier.h"
#include "RCConnection.h"
#include "support/Machine.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/find/DBProgramOperands.h"
#include "vaultine/find/HostWork.h"

namespace Velmar {

// Both ends of a found set that a host sorts for its guest. The rows lie below the instruction, as DBRowSet stores a set.

namespace {

constexpr int kSortHere = -1;

}  // namespace

// --- At the host -------------------------------------------------------------------------------------------

// An order would tell of records that the login may not see.
DBError DBQueryProgram::SortList(DBSession& session, HBPosition& instruction) {
  if (static_cast<std::uint32_t>(Machine::CPUsageSampling()) > sMostLoad) return kErrorNotAvailable;
  HostWork::Place const work;
  if (!work) return kErrorNotAvailable;
  Operands const operands(session, instruction, KNull, Operands::kNoSource);
  if (operands.error != 0) return operands.error;
  DBFileUser& fileUser = *operands.fileUser;
  DBSortSpec spec;
  constexpr std::size_t kMostLevels = 100;
  if (HBCharIStream stream(instruction, KOperand1);
      !spec.Read(stream) || spec.IsEmpty() || spec.GetEntries().size() > kMostLevels)
    return kSortHere;
  HBKey<5> path;
  path.Concat(KSrc, KAll);
  DBAbstractRidList& all = fileUser.GetTableProxy(operands.table).GetMasterRecList();
  HBTempPosition const place(fileUser.GetTempFile());
  DBRidList rows(place, KItems);
  if (instruction.NodeExists(path)) {
    rows.Copy(all);
  } else {
    path.Concat(KSrc, KItems);
    if (!ReadRows(instruction, path, rows)) return kSortHere;
    rows.AndRids(all);
  }
  rows.FilterByAccess(fileUser, operands.table);
  std::shared_ptr<DBResultSet> const set = DBResultSet::Create(fileUser, operands.table, rows);
  DBError const error = set->GetStatus() == 0 ? set->Sort(spec) : set->GetStatus();
  Delete(operands.destination);
  HBPosition answer;
  answer.SetAnchor(*this, operands.destination);
  if (DBSortTree const* const sorted = error == 0 ? set->GetSortTree() : nullptr) sorted->Save(answer);
  return error;
}

// --- Where it is asked -------------------------------------------------------------------------------------

namespace {

// The host has the records as they were committed, and sorts by fields of their own table.
bool ShouldSortAtHost(DBFileUser& fileUser, DBRowSet const& set, DBAbstractRidList& rows,
                      DBSortSpec const& spec) {
  constexpr std::size_t kFew = 10;
  DBTableProxy& table = set.GetTableProxy();
  RCConnection const* const connection = fileUser.GetMainFile()->GetConnection();
  // He knows another file's occurrences by none of its keys.
  if (!HostWork::MayAsk(table) || &set.GetFileUser() != &fileUser || spec.IsEmpty() || !connection ||
      connection->GetHostCPUUsage() > DBQueryProgram::sMostLoad || table.HasHeldRows() ||
      !HostWork::ShouldAsk(table, KUnknown))
    return false;
  for (DBSortSpec::Entry const& entry : spec.GetEntries()) {
    HBSerialKey<5> const& name = entry.GetFieldSpec().GetTableKey();
    if (!(name == set.GetTableKey()) && !(name == table.GetTableKey())) return false;
    DBField const field(table.GetFieldCatalog(), entry.GetFieldSpec().GetFieldKey());
    if (!HostWork::KnowsValues(field) || DBSortTree::HasSummary(entry)) return false;
  }
  HBKey<15> path;
  path.Concat(table.GetTableKey(), KItems);
  HBSupplier* const supplier = fileUser.GetMainFile()->GetSupplier();
  std::size_t missing = 0;
  std::vector<std::uint64_t> some;
  DBRidListIter each(rows);
  for (HBSerialKey<9> row; missing <= kFew && each.NextRid(row);) {
    some.push_back(row.GetValue());
    if (some.size() < 100) continue;
    missing += supplier->CountMissing(path, some);
    some.clear();
  }
  return missing + supplier->CountMissing(path, some) > kFew;
}

}  // namespace

DBError DBQueryProgramRunner::RemoteSort(DBRowSet const& rows, DBSortSpec const& spec,
                                         HBPosition& destination, HBAbstractKey const& destinationKey) {
  DBAbstractRidList& list = rows.GetRowIdList();
  if (!mFileUser.IsRemote() || rows.GetStatus() != 0 || !ShouldSortAtHost(mFileUser, rows, list, spec))
    return kSortHere;
  DBProgramPosition& program = BeginForHost();
  HBKey<15> answer;
  program.GetNextDownloadDataKey(answer);
  HBPosition instruction =
      program.AddInstruction(DBQueryProgram::kSortListOp, mFileUser, rows.GetTableKey(), KNull, answer);
  instruction.Put(KOperand2, rows.GetTableKey());
  HBKey<5> path;
  path.Concat(KSrc, rows.IsMasterSet() ? KAll : KItems);
  if (rows.IsMasterSet()) {
    instruction.Put(path, nullptr, 0);
  } else {
    DBRidList(instruction, path).Copy(list);
  }
  {
    HBCharOStream stream(static_cast<HBPosition const&>(instruction), KOperand1);
    spec.Write(stream);
  }
  if (DBError const error = Execute(nullptr); error != 0) return error;
  HBPosition sorted;
  program.GetDataPosition(sorted, answer);
  return destination.CopyFrom(sorted, KNull, destinationKey, 0, nullptr) ? DBError() : DBError(kSortHere);
}

void InstallOrdersOfHosts() {
  DBSortTree::sAskHost = [](DBRowSet& set, DBAbstractRidList& rows, DBSortSpec const& spec,
                            DBSortTree& sorted, DBError& error) {
    DBFileUser& owner = set.GetTableProxy().GetFileUser();
    HBTempPosition order(owner.GetTempFile());
    DBError const asked = DBQueryProgramRunner(owner).RemoteSort(set, spec, order, KDest);
    HBPosition below;
    if (asked == 0) return below.GetAnchor(order, KDest) && sorted.Load(below, rows);
    if (asked == kErrorCancelled || asked == kErrorHostLost) error = asked;
    return error != 0;
  };
}

}  // namespace Velmar
