/*
 * Carries out finds on a found set: new ones, ones that narrow or extend it, and quick finds of
 * several words. CheckTable first refuses a find in another table. The finds of DBResultSet then
 * hold mIsPartial while the rows change, and afterwards clear the sort order or leave it to be
 * rebuilt. Requests are parsed into a DBFind by WithFind and then go the same way.
 */
#include "DBFileUser.h"
#include "DBFind.h"
#include "DBQuickFind.h"
#include "DBRecordSet.h"
#include "DBRequestSet.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "vaultine/records/DBRowReader.h"

namespace Velmar {

// Finds in found sets. The set has its old records until the new ones are known.

namespace {

// Holds the flag at true for as long as it lives, so each way out of a find sets it back, an
// exception included. Two must not overlap on one flag: the first to end would clear it for the
// other.
class Filling {
public:
  explicit Filling(std::atomic<bool>& flag) noexcept : mFlag(flag) { mFlag = true; }
  ~Filling() { mFlag = false; }

private:
  std::atomic<bool>& mFlag;
};

// The requests may have been made for another occurrence of the set's table: their fields are those of that one.
template <class Action>
DBError WithFind(DBResultSet& set, std::shared_ptr<DBRequestSet> const& requests, Action&& action) {
  if (!requests) return kErrorNoRequest;
  DBRowSet& asked = set.IsSameBaseTable(*requests) ? static_cast<DBRowSet&>(*requests) : set;
  DBFind find(asked.GetFileUser(), asked.GetTableKey());
  DBError const error = find.Parse(requests);
  return error != 0 ? error : action(find);
}

// What is found in another table would pass for records of the set's own one; and what has come under the number of a lost record, for that.
DBError CheckTable(DBResultSet const& set, DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  if (set.GetStatus() != 0) return set.GetStatus();
  DBTableProxy& own = set.GetTableProxy();
  own.FollowReplacedRows();
  DBTableProxy const& asked = fileUser.GetTableProxy(table);
  // Equal table keys are not enough, since tables of two files may share one, so the main files
  // are compared too. The error is given only if both tables have status 0.
  bool const isOther = !(asked.GetTableKey() == own.GetTableKey()) ||
                       asked.GetFileUser().GetMainFile() != own.GetFileUser().GetMainFile();
  return isOther && asked.GetStatus() == 0 && own.GetStatus() == 0 ? DBError(kErrorNoRelationship)
                                                                   : DBError();
}

}  // namespace

DBError DBResultSet::Find(DBFind& find) {
  if (DBError const error = CheckTable(*this, find.GetFileUser(), find.GetFindTableKey()); error != 0)
    return error;
  Filling const filling(mIsPartial);
  UseOwnList(false);
  DBError const error = find.Find(*mRows);
  ClearOrder();
  return error;
}

DBError DBResultSet::Constrain(DBFind& find) {
  if (DBError const error = CheckTable(*this, find.GetFileUser(), find.GetFindTableKey()); error != 0)
    return error;
  Filling const filling(mIsPartial);
  if (mHasAll) UseOwnList(true);
  ++mChoice;
  DBError const error = find.Constrain(*mRows, *mRows);
  RebuildOrderLater();
  ResetCursorOffsets();
  return error;
}

DBError DBResultSet::Extend(DBFind& find) {
  if (DBError const error = CheckTable(*this, find.GetFileUser(), find.GetFindTableKey()); error != 0)
    return error;
  Filling const filling(mIsPartial);
  DBError error;
  // A set with all records can't gain any, so the find isn't run and no error of its own can show
  // up.
  if (mHasAll) {
    UseOwnList(true);
  } else {
    error = find.Extend(*mRows, *mRows);
    RebuildOrderLater();
  }
  ResetCursorOffsets();
  return error;
}

DBError DBFind::Find(std::shared_ptr<DBResultSet> const& set) { return set->Find(*this); }

DBError DBFind::Find(std::shared_ptr<DBResultSet> const& set, Task& task) {
  if (DBError const error = CheckTable(*set, mFileUser, mTable); error != 0) return error;
  // Gathered aside, so the set keeps its rows during the search. They are replaced even if the
  // find fails, by what it had found until then.
  DBTempRidList found(mFileUser);
  DBError const error = Find(found, task);
  set->ExcludeAll();
  set->GetRowIdList().Take(found);
  return error;
}

// Each word narrows down what those before it have found.
DBError DBResultSet::Find(DBQuickFind const& quickFind) {
  if (DBError const error = CheckTable(*this, quickFind.GetFileUser(), quickFind.GetTable()); error != 0)
    return error;
  DBQuickFind find(quickFind);
  if (DBError const error = find.FollowFields(); error != 0) return error;
  Filling const filling(mIsPartial);
  UseOwnList(false);
  std::vector<DBQuickFind::Entry> const& words = find.GetFindList();
  Task task(kFinding, Task::kCancellable, 0, static_cast<std::int64_t>(words.size()));
  task.Begin();
  DBError error;
  for (std::size_t i = 0; i < words.size() && error == 0; ++i) {
    task.Reset(0, static_cast<std::int64_t>(words.size()), static_cast<std::int64_t>(i), words[i].searchTerm);
    DBTempRidList found(GetFileUser());
    Task wordTask(kFinding, Task::kCancellable, 0, 0);
    // The first word searches all records of the table, each later one only what mRows has kept.
    // With two words, the second sees just the matches of the first.
    error = words[i].find->Find(found, i == 0 ? GetTableProxy().GetMasterRecList() : *mRows, wordTask);
    mRows->Copy(found);
    if (error == 0 && !task.Continue()) error = task.GetError();
  }
  if (error == 0) error = GetLoss(GetTableProxy());  // fields of a lost file have been passed over
  ClearOrder();
  // An empty result is reported as kErrorNoMatch only if nothing else went wrong, so it never
  // hides an earlier error.
  return error == 0 && mRows->IsClear() ? DBError(kErrorNoMatch) : error;
}

DBError DBResultSet::Find(std::shared_ptr<DBRequestSet> const& requests) {
  return WithFind(*this, requests, [this](DBFind& find) { return Find(find); });
}
DBError DBResultSet::Constrain(std::shared_ptr<DBRequestSet> const& requests) {
  return WithFind(*this, requests, [this](DBFind& find) { return Constrain(find); });
}
DBError DBResultSet::Extend(std::shared_ptr<DBRequestSet> const& requests) {
  return WithFind(*this, requests, [this](DBFind& find) { return Extend(find); });
}

}  // namespace Velmar
