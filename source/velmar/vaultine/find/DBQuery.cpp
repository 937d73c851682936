#include "DBQuery.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFilterCalc.h"
#include "DBIndexTree.h"
#include "DBQueryProgramRunner.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTempPosition.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "vaultine/find/DBFinderByIndex.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

DBError DBQuery::PerformJoin(DBRelatedSet& set, DBFilterCalc* filter) {
  DBTempRidList found(set.GetFileUser());
  DBError const error = DBJoin::FindRelated(set, *set.GetParent().MakeCursor(), found);
  if (error == 0 && filter && filter->GetCalcFormula())
    found.FilterByPortalCalc(set.GetFileUser(), set.GetTableKey(), filter);
  set.BecomePrivate();
  set.GetRowIdList().Take(found);
  set.FilterRows();
  return error;
}

DBError DBQuery::FullJoin(DBCursor const& cursor, std::shared_ptr<DBResultSet> const& result) {
  DBFileUser& fileUser = cursor.GetAliasFileUser();
  auto const way = DBRelationWay::Find(fileUser, cursor.GetTableAliasKey(), result->GetTableKey());
  if (!way) {
    DBError const loss = GetLoss(fileUser);
    return loss != 0 ? loss : DBError(kErrorNoRelationship);
  }
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  DBTempRidList rows(fileUser);
  auto const follow = [&] {
    rows.Copy(cursor.GetRowSet()->GetRowIdList());
    DBError error;
    for (DBRelationWay::Step const& step : way->GetSteps()) {
      DBTempRidList related(fileUser);
      if (error == 0) error = DBJoin(fileUser, step).Find(related, rows, task);
      rows.Take(related);
    }
    return error;
  };
  // What others move from one of these records to another one is related to some of them all the time, and must not be missed.
  constexpr std::int64_t kMany = 20'000;
  DBTableProxy const& table = result->GetTableProxy();
  HBSerialKey<5> const ends[] = {cursor.GetTableAliasKey(), result->GetTableKey()};
  bool const isShared = !table.HasOwnRecords() && !table.IsForeignTable();
  StopWatch const stop;
  DBError error = isShared ? ReadAtOneMoment(table, fileUser, ends,
                                             cursor.GetRowSet()->GetRowIdList().GetCount() > kMany, follow)
                           : follow();
  if (error == 0 && stop.HasStopped()) error = kErrorCancelled;
  if (error == 0) error = table.GetStatus();  // of a file that isn't open
  // To what nobody can read any more nothing was related.
  if (DBError const loss = GetLoss(fileUser); loss != 0) error = loss;
  result->ExcludeAll();
  if (error == 0) result->GetRowIdList().Take(rows);
  return error;
}

bool DBQuery::HasRepeatingMatchFields(DBRecordCursor const& cursor, HBSerialKey<5> const& related) {
  DBFileUser const& fileUser = cursor.GetAliasFileUser();
  HBSerialKey<7> key;
  if (!fileUser.GetTableAliasCatalog().GetNextRelation(cursor.GetTableAliasKey(), related, key)) return false;
  DBRelation const relation(fileUser.GetRelationCatalog(), key);
  bool const fromLeft = relation.GetDirection(cursor.GetTableAliasKey());
  for (auto const& [number, predicate] : relation.GetJoinPredicates()) {
    DBField const field(cursor.GetTableProxy().GetFieldCatalog(), predicate.GetRelatedField(!fromLeft));
    if (field.GetMaxRepetitions() > 1) return true;
  }
  return false;
}

// Asks the host of the field's file whether a row has the value in its index, but for the excepted ones. False: it can't tell.
static bool AskHost(DBField const& field, HBAbstractKey const& entry, HBPosition const& except,
                    bool& exists) {
  DBFileUser& fileUser = field.GetFileUser();
  DBTableProxy const& table = fileUser.GetTableProxy(field.GetFieldCatalog().GetTableKey());
  HBSerialKey<5> const key(field.GetKey());
  if (!HostWork::MayAsk(table) || !HostWork::KnowsValues(field) || !HostWork::ShouldAsk(table, key))
    return false;
  DBQueryProgramRunner runner(fileUser);
  DBProgramPosition& program = runner.BeginForHost();
  HBKey<15> wanted;
  HBKey<15> excepted;
  HBKey<20> answer;
  program.GetNextUploadDataKey(wanted);
  program.GetNextUploadDataKey(excepted);
  program.GetNextDownloadDataKey(answer);
  HBPosition instruction =
      program.AddInstruction(DBQueryProgram::kExistsInIndexOp, fileUser, table.GetTableKey(), wanted, answer);
  instruction.Put(KFieldKey, key);
  HBPosition data;
  program.GetDataPosition(data, wanted);
  data.Put(entry, nullptr, 0);
  if (except.IsAssociated()) {
    instruction.Put(KExcludeRows, excepted);
    program.GetRoot().CopyFrom(except, KNull, excepted, 0, nullptr);
  }
  if (runner.Execute(nullptr) != 0) return false;
  HBKey<5> told(KNull);
  answer.Append(KBegin);
  program.GetRoot().Get(answer, told);
  exists = told == KTrue;
  return told == KTrue || told == KFalse;
}

void InstallUniqueValuesOfHosts() {
  DBUniqueValues::Install(
      [](DBField const& field, HBAbstractKey const& key, DBAbstractRidList& except, bool& exists) {
        DBTempPosition rows(field.GetFileUser());
        DBRidListIter each(except);
        for (HBSerialKey<9> row; each.NextRid(row);) rows.Put(row, nullptr, 0);
        return AskHost(field, key, rows, exists);
      });
}

bool DBQuery::IsExisting(DBRecordCursor const& cursor, HBSerialKey<5> const& field,
                         HBAbstractKey const& entry, HBPosition const& except, DBData const* value) {
  DBField indexed(cursor.GetTableProxy().GetFieldCatalog(), field);
  bool const mayAsk =
      cursor.HasAccessFlag(DBCursor::kIgnorePrivileges) || indexed.GetAccessLevel() >= DBField::kReadOnly;
  bool const isCut = value && DBUniqueValues::IsCut(indexed, entry);
  if (bool exists = false; mayAsk && !isCut && AskHost(indexed, entry, except, exists)) return exists;
  constexpr std::uint32_t kByValue = DBIndexTree::GetOption(DBIndexTree::kByValue);
  if (!mayAsk || indexed.CanBuildIndexIfMissing(kByValue) == kErrorCannotIndex) return false;
  DBRecordCursor other(cursor);
  other.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors | DBCursor::kInFile);
  DBIndexKeys keys(indexed, 1 << DBIndexTree::kByValue, indexed.GetFileUser().GetLocale());
  auto const hasEntry = [&] {
    std::shared_ptr<DBRecordValues const> values;
    if (other.GetValues(values) != 0) return false;
    keys.Read(*values);
    return keys.Any([&](std::string_view key) { return key == DBFinderByRows::GetBytes(entry); });
  };
  for (int readings = 1;; ++readings) {
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    HBPosition entries;
    // Where the index can't tell, the records themselves do.
    bool const readsRows = readings > DBIndexTree::kMostReadings ||
                           !DBFinderByIndex::Open(entries, indexed, DBIndexTree::kByValue);
    DBRidList filed(false);
    if (!readsRows) filed.Initialize(entries, entry, false);
    HBPosition excepted(except);
    DBRidListIter rows(readsRows ? cursor.GetTableProxy().GetMasterRecList() : filed);
    for (HBSerialKey<9> row; rows.NextRid(row);) {
      if (excepted.IsAssociated() && excepted.NodeExists(row)) continue;
      other.Set(row);
      if (readsRows && !hasEntry()) continue;
      if (!isCut || DBUniqueValues::HasValue(other, indexed, entry, *value)) return true;
    }
    if (readsRows || drops == DBIndexTree::GetDropCount()) return false;
  }
}

}  // namespace Velmar
