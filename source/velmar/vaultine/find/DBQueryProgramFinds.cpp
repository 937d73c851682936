#include "DBFieldCatalog.h"
#include "DBFind.h"
#include "DBIndexTree.h"
#include "DBPrivileges.h"
#include "DBTaskKind.h"
#include "HBStreams.h"
#include "support/Task.h"
#include "vaultine/find/DBProgramOperands.h"
#include "vaultine/rowlists/StoredRows.h"

namespace Velmar {

// Instructions that find and sort records. A host runs them for its guests, so all that they name may be anything: the rows that
// they answer are those that the login may see.

namespace {

// A damaged list closes the file where it lies, and that would be the engine's own.
bool IsSoundList(HBPosition const& from, HBAbstractKey const& key) {
  HBPosition node;
  if (!node.GetAnchor(from, key)) return true;
  StoredRows stored(node, 0);
  while (stored) stored.Next();
  return !stored.IsDamaged();
}

std::unique_ptr<DBFinder> ReadFinder(HBPosition const& criteria, HBAbstractKey const& number,
                                     HBSerialKey<5> const& table) {
  auto finder = std::make_unique<DBFinder>(DBFieldSpec(table, KUnknown), DBFinder::kIndexMatch);
  HBCharIStream stream(criteria, number);
  if (!finder->Read(stream) || stream.SwapIStream::HasFailed()) return nullptr;
  finder->SetFieldSpec(
      DBFieldSpec(table, finder->GetFieldSpec().GetFieldKey(), finder->GetFieldSpec().GetRepetition()));
  // The others compare with an index of a file on the guest's machine.
  bool const isKnown =
      finder->GetKind() <= DBFinder::kFindDupsMinusFirst && finder->GetScope() <= kFindRepetition;
  return isKnown ? std::move(finder) : nullptr;
}

}  // namespace

bool DBQueryProgram::ReadRows(HBPosition const& from, HBAbstractKey const& key, DBAbstractRidList& rows) {
  if (!IsSoundList(from, key)) return false;
  DBRidList stored(from, key);
  rows.Copy(stored);
  return true;
}

void DBQueryProgram::WriteRows(HBAbstractKey const& key, DBAbstractRidList& rows) {
  Delete(key);
  DBRidList stored(*this, key);
  stored.Copy(rows);
}

// A host of guests puts their records in the place of these names.
void DBQueryProgram::NameFirstRows(HBAbstractKey const& key, DBAbstractRidList& rows) {
  constexpr int kMost = 25;
  HBPosition names;
  names.SetAnchor(*this, key);
  DBRidListIter each(rows);
  HBSerialKey<9> row;
  for (int i = 0; i < kMost && each.NextRid(row); ++i) names.Put(row, nullptr, 0);
}

// --- Lists of rows -----------------------------------------------------------------------------------------

DBError DBQueryProgram::CombineRidLists(HBPosition& instruction, std::uint8_t opcode) {
  HBKey<255> const source = ReadProgramKey(instruction, KSrc);
  HBKey<255> const destination = ReadProgramKey(instruction, KDest);
  DBTempRidList others;
  DBTempRidList rows;
  Task task(kFinding, Task::kCancellable, 0, 0);
  if (!task.Continue()) return task.GetError();  // a program may have any number of these
  if (source.IsEmpty() || destination.IsEmpty() || !ReadRows(*this, source, others) ||
      !ReadRows(*this, destination, rows))
    return kRefused;
  if (opcode == kAndRidlistOp) rows.AndRids(others);
  if (opcode == kOrRidlistOp) rows.OrRids(others);
  if (opcode == kDiffRidlistOp) rows.PruneRids(others);
  WriteRows(destination, rows);
  return 0;
}

DBError DBQueryProgram::InvertRidList(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KNull, Operands::kNoSource);
  if (operands.error != 0) return operands.error;
  DBTempRidList rows(*operands.fileUser);
  if (!IsBaseTableKey(operands.table) || !ReadRows(*this, operands.destination, rows)) return kRefused;
  rows.InvertRids(operands.fileUser->GetTableProxy(operands.table).GetMasterRecList());
  rows.FilterByAccess(*operands.fileUser, operands.table);
  WriteRows(operands.destination, rows);
  return 0;
}

// --- Finds -------------------------------------------------------------------------------------------------

DBError DBQueryProgram::SimpleFind(DBSession& session, HBPosition& instruction) {
  constexpr std::size_t kLongestPattern = 1000;  // in memory it takes some hundred times as much
  Operands const operands(session, instruction, KMasterList, Operands::kNoList);
  if (operands.error != 0) return operands.error;
  DBFileUser& fileUser = *operands.fileUser;
  HBPosition criteria;
  bool const hasCriteria = criteria.GetAnchor(*this, operands.source);
  DBFind find(fileUser, operands.table);
  find.SetIsLocalFind(true);
  auto request = std::make_unique<DBFindRow>(find, hasCriteria && criteria.NodeExists(KBegin));
  if (hasCriteria) criteria.GetBegin();
  for (HBKey<255> number; hasCriteria && criteria.GetNext(number) != HBPosition::kNoNode;) {
    std::unique_ptr<DBFinder> finder = ReadFinder(criteria, number, operands.table);
    if (!finder) continue;
    if (finder->GetRegexTypes().size() > kLongestPattern) return kRefused;
    if (fileUser.GetFieldAccess(operands.table, finder->GetFieldSpec().GetFieldKey()) < DBField::kReadOnly)
      return kErrorAccessDenied;
    request->OnlyAdd(std::move(finder));
  }
  request->Optimize();
  find.Add(std::move(request));
  DBTempRidList base(fileUser);
  if (!operands.list.IsEmpty() && !ReadRows(*this, operands.list, base)) return kRefused;
  DBAbstractRidList& all = fileUser.GetTableProxy(operands.table).GetMasterRecList();
  if (!operands.list.IsEmpty()) base.AndRids(all);
  Task task(kFinding, Task::kCancellable, 0, 0);
  DBTempRidList found(fileUser);
  DBError const error = find.Find(found, operands.list.IsEmpty() ? all : base, task);
  WriteRows(operands.destination, found);
  HBKey<255> const records = ReadProgramKey(instruction, KFirstRecords);
  if (!records.IsEmpty()) NameFirstRows(records, found);
  return error;
}

// Of records that are hidden from it a login hears only what it needs to enter values that are valid.
static bool HearsOfHiddenRows(DBAccess const& access, DBField const& field) {
  bool const mayEnter = access.GetRowAccessLevel(DBAccess::kCreate) != DBAccess::kNoRows ||
                        access.GetRowAccessLevel(DBAccess::kEdit) != DBAccess::kNoRows;
  return mayEnter &&
         (field.HasValidationOptions(DBField::kUnique) || field.HasValidationOptions(DBField::kExisting));
}

// Whether some row has one of the values, but for those that are excepted.
DBError DBQueryProgram::ExistsInIndex(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KExcludeRows, Operands::kNoList);
  if (operands.error != 0) return operands.error;
  DBFileUser& fileUser = *operands.fileUser;
  HBSerialKey<5> const key(ReadProgramKey(instruction, KFieldKey));
  if (fileUser.GetFieldAccess(operands.table, key) < DBField::kReadOnly) return kErrorAccessDenied;
  DBTableProxy& table = fileUser.GetTableProxy(operands.table);
  DBField field(table.GetFieldCatalog(), key);
  DBAccess const access(table.GetFileUser(), table.GetTableKey());
  bool const countsAll = HearsOfHiddenRows(access, field);
  if (!countsAll && access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kNoRows) return kErrorAccessDenied;
  constexpr std::uint32_t kByValue = DBIndexTree::GetOption(DBIndexTree::kByValue);
  if (DBError const error = field.BuildIndexIfMissing(kByValue); error != 0) return error;
  DBTempRidList excepted(fileUser);
  HBPosition nodes;
  HBKey<255> name;
  if (!operands.list.IsEmpty() && nodes.GetAnchor(*this, operands.list)) {
    while (nodes.GetNext(name) != HBPosition::kNoNode) excepted.Add(HBSerialKey<9>(name));
  }
  DBFinder finder(DBFieldSpec(operands.table, key), DBFinder::kIndexMatch);
  finder.SetIgnoresPrivileges(true);
  Task task(kFinding, Task::kCancellable, 0, 0);
  bool isFound = false;
  if (nodes.GetAnchor(*this, operands.source)) {
    while (!isFound && nodes.GetNext(name) != HBPosition::kNoNode) {
      if (!task.Continue()) return task.GetError();
      DBTempRidList rows(fileUser);
      finder.SetBeginKey(name);
      if (DBError const error = finder.Find(fileUser, rows, table.GetMasterRecList(), task); error != 0)
        return error;
      rows.PruneRids(excepted);
      if (!countsAll) rows.FilterByAccess(fileUser, operands.table);
      isFound = !rows.IsClear();
    }
  }
  HBKey<255> path(operands.destination);
  path.Append(KBegin);
  Put(path, isFound ? KTrue : KFalse);
  return 0;
}

}  // namespace Velmar
