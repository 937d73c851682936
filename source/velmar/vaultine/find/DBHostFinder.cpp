#include "vaultine/find/DBHostFinder.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBHost.h"
#include "DBPrivileges.h"
#include "DBQueryProgramRunner.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "support/Task.h"
#include "vaultine/find/DBFinderByIndex.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/HostWork.h"

namespace Velmar {

static bool HasLimitedRows(DBTableProxy const& table) {
  DBFileUser const& owner = table.GetFileUser();
  return !owner.HasGlobalAccess() &&
         DBAccess(owner, table.GetTableKey()).GetRowAccessLevel(DBAccess::kView) == DBAccess::kLimitedRows;
}

DBHostFinder::DBHostFinder(DBFileUser& fileUser, HBSerialKey<5> const& table)
    : mFileUser(fileUser), mProxy(fileUser.GetTableProxy(table)) {}

bool DBHostFinder::Take(std::vector<DBFinder*>& finders) {
  if (!HostWork::MayAsk(mProxy)) return false;
  std::vector<DBFinder*> taken;
  std::copy_if(finders.begin(), finders.end(), std::back_inserter(taken),
               [this](DBFinder const* finder) { return MayTake(*finder); });
  if (std::none_of(taken.begin(), taken.end(),
                   [this](DBFinder const* finder) { return ShouldTake(*finder); }))
    return false;
  mFinders = std::move(taken);
  std::erase_if(finders, [this](DBFinder* finder) {
    return !IsCut(*finder) && std::find(mFinders.begin(), mFinders.end(), finder) != mFinders.end();
  });
  return true;
}

bool DBHostFinder::TakeAll(std::vector<DBFinder*> const& finders) {
  mFinders = finders;
  return HostWork::MayAsk(mProxy) &&
         std::all_of(finders.begin(), finders.end(),
                     [this](DBFinder const* finder) { return MayTake(*finder) && !IsCut(*finder); });
}

// Criteria travel without the whole texts behind cut keys. So the host finds all that have such a key, and this machine looks at them
// again.
bool DBHostFinder::IsCut(DBFinder const& finder) noexcept {
  return finder.GetKind() == DBFinder::kIndexRange &&
         (DBFinderByRows::MayBeCut(finder.GetBeginKey()) || DBFinderByRows::MayBeCut(finder.GetEndKey()));
}

bool DBHostFinder::MayTake(DBFinder const& finder) const {
  DBField const field(mProxy.GetFieldCatalog(), finder.GetFieldSpec().GetFieldKey());
  bool const readsOthers =
      finder.GetKind() == DBFinder::kFindDuplicates || finder.GetKind() == DBFinder::kFindDupsMinusFirst;
  return finder.GetKind() <= DBFinder::kFindDupsMinusFirst && !finder.IgnoresPrivileges() &&
         !finder.HasOptions(DBFinder::kClientOnly) && !(readsOthers && mProxy.HasHeldRows()) &&
         field.GetAccessLevel() >= DBField::kReadOnly && HostWork::KnowsValues(field);
}

bool DBHostFinder::ShouldTake(DBFinder const& finder) const {
  DBField const field(mProxy.GetFieldCatalog(), finder.GetFieldSpec().GetFieldKey());
  DBError const error = field.CanBuildIndexIfMissing(finder.IndexTypeNeeded());
  bool const isIndexed = finder.GetKind() != DBFinder::kMatch && (error == 0 || error == kErrorNoIndex);
  return HostWork::ShouldAsk(mProxy, isIndexed ? HBSerialKey<5>(field.GetKey()) : HBSerialKey<5>(KUnknown));
}

DBError DBHostFinder::FindHere(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const {
  result.Copy(base);
  DBError error;
  for (std::size_t i = 0; i < mFinders.size() && error == 0 && !result.IsClear(); ++i) {
    DBField const field(mProxy.GetFieldCatalog(), mFinders[i]->GetFieldSpec().GetFieldKey());
    DBTempRidList fewer(mFileUser);
    error = DBFinderByRows(*mFinders[i], mFileUser, field).Find(fewer, result, task);
    result.Take(fewer);
  }
  return error;
}

DBError DBHostFinder::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const {
  DBTempRidList found(mFileUser);
  if (DBError const error = Ask(found, base, true); error != 0) return error;
  if (&base.GetShown() != &mProxy.GetMasterRecList()) {
    found.AndRids(base);
  } else {
    // Of the records that this machine has not heard of yet, some stand in the place of others that are gone. But the host doesn't know
    // what its user is about to delete.
    DBTempRidList made(mFileUser);
    DBTempRidList deleted(mFileUser);
    mProxy.GetPendingRows(made, deleted);
    found.PruneRids(deleted);
    DBTempRidList known(mFileUser);
    known.AndRids(found, mProxy.GetMasterRecList());
    // Nobody could read those that were made a moment ago before this machine hears of them.
    DBHost* const host = known.GetCount() != found.GetCount() ? mProxy.GetFileUser().GetHost() : nullptr;
    if (host) host->TakeNews();
  }
  if (DBTempRidList held(mFileUser); GetChangedRows(held)) {
    found.PruneRids(held);
    held.AndRids(base);
    DBTempRidList foundHere(mFileUser);
    if (DBError const error = FindHere(foundHere, held, task); error != 0) return error;
    found.OrRids(foundHere);
  }
  result.Take(found);
  return 0;
}

// Where a formula decides which records its user sees, any change may have made one of them his.
bool DBHostFinder::GetChangedRows(DBAbstractRidList& rows) const {
  if (HasLimitedRows(mProxy)) return mProxy.GetHeldRows(rows);
  bool hasAny = false;
  for (DBFinder const* const finder : mFinders) {
    DBField const field(mProxy.GetFieldCatalog(), finder->GetFieldSpec().GetFieldKey());
    if (DBFinderByIndex::GetChangedRows(rows, mProxy, field)) hasAny = true;
  }
  return hasAny;
}

DBError DBHostFinder::Ask(DBAbstractRidList& result, DBAbstractRidList& base, bool takesRecords) const {
  DBFileUser& owner = mProxy.GetFileUser();
  DBQueryProgramRunner runner(owner);
  DBProgramPosition& program = runner.BeginForHost();
  DBAbstractRidList& all = mProxy.GetMasterRecList();
  bool const isPart = &base.GetShown() != &all && base.GetCount() != all.GetCount();
  HBKey<15> answer;
  HBKey<15> records(KNull);
  program.GetNextDownloadDataKey(answer);
  if (takesRecords) program.GetNextDownloadDataKey(records);
  AddTo(program, answer, isPart ? &base : nullptr, records);
  if (DBError const error = runner.Execute(nullptr); error != 0) return error;
  DBRidList found(program.GetRoot(), answer);
  result.Copy(found);
  return 0;
}

// The host finds all that he may see where nothing is asked for.
void DBHostFinder::FilterByAccess(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                  DBAbstractRidList& rows) {
  constexpr std::int64_t kFew = 10;
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  DBFileUser const& owner = proxy.GetFileUser();
  if (!HostWork::MayAsk(proxy) || !HasLimitedRows(proxy) || !HostWork::ShouldAsk(proxy, KUnknown) ||
      rows.GetCount() <= kFew || !HostWork::KnowsGlobals(owner))
    return rows.FilterByAccess(fileUser, table);
  DBTempRidList admitted(fileUser);
  if (DBHostFinder(fileUser, table).Ask(admitted, rows, false) != 0)
    return rows.FilterByAccess(fileUser, table);
  admitted.AndRids(rows);
  if (DBTempRidList held(fileUser); proxy.GetHeldRows(held)) {
    admitted.PruneRids(held);
    held.AndRids(rows);
    held.FilterByAccess(fileUser, table);
    admitted.OrRids(held);
  }
  rows.Take(admitted);
}

void DBHostFinder::AddTo(DBProgramPosition& program, HBAbstractKey const& answer, DBAbstractRidList* base,
                         HBAbstractKey const& firstRecords) const {
  HBKey<15> criteria;
  program.GetNextUploadDataKey(criteria);
  HBPosition instruction = program.AddInstruction(DBQueryProgram::kSimpleFindOp, mProxy.GetFileUser(),
                                                  mProxy.GetTableKey(), criteria, answer);
  if (!firstRecords.IsEmpty()) instruction.Put(KFirstRecords, firstRecords);
  HBPosition data;
  program.GetDataPosition(data, criteria);
  HBSerialKey<5> next(1);
  for (DBFinder const* const finder : mFinders) {
    HBCharOStream stream(static_cast<HBPosition const&>(data), next);
    if (IsCut(*finder)) {
      DBFinder wide(finder->GetFieldSpec(), finder->GetBeginKey(), finder->GetEndKey());
      wide.SetScope(finder->GetScope());
      wide.SetOptions(finder->GetOptions() | DBFinder::kIncludeBegin | DBFinder::kIncludeEnd);
      wide.Write(stream, mProxy.GetTableKey());
    } else {
      finder->Write(stream, mProxy.GetTableKey());
    }
    next.IncrementSerialKey(1);
  }
  if (!base) return;
  HBKey<15> rows;
  program.GetNextUploadDataKey(rows);
  instruction.Put(KMasterList, rows);
  DBRidList(program.GetRoot(), rows).Copy(*base);
}

}  // namespace Velmar
