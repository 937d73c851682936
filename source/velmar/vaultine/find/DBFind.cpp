#include "DBFind.h"

#include <algorithm>
#include <optional>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRidList.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "vaultine/find/DBFindRowSolver.h"
#include "vaultine/find/DBFindWatch.h"
#include "vaultine/find/DBHostFinder.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/DBPredicateBuilder.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/RelatedMoment.h"

namespace Velmar {

namespace {

bool MayView(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  DBTableProxy const& proxy = fileUser.GetTableProxy(table);
  return proxy.GetFileUser().HasGlobalAccess() ||
         DBAccess(proxy.GetFileUser(), proxy.GetTableKey()).GetRowAccessLevel(DBAccess::kView) !=
             DBAccess::kNoRows;
}
bool SeesSomeRows(DBTableProxy const& table) {
  DBFileUser const& owner = table.GetFileUser();
  return !table.HasOwnRecords() && !table.IsForeignTable() && !owner.HasGlobalAccess() &&
         DBAccess(owner, table.GetTableKey()).GetRowAccessLevel(DBAccess::kView) == DBAccess::kLimitedRows;
}

}  // namespace

// --- Criteria of one table ---------------------------------------------------------------------------------

void DBFindSubRow::Optimize(DBFileUser const& fileUser) {
  if (mFinders.size() < 2 || mFinders[0]->HasOptions(DBFinder::kUnstored)) return;
  auto const group = [&](DBFinder const* finder) {
    DBFinder::FindKind const kind = finder->GetKind();
    if (kind == DBFinder::kMatch) return 2;
    if (kind == DBFinder::kIndexScan || kind == DBFinder::kFindDuplicates ||
        kind == DBFinder::kFindDupsMinusFirst)
      return 1;
    DBFieldSpec const& spec = finder->GetFieldSpec();
    DBField const field(fileUser.GetTableProxy(spec.GetTableKey()).GetFieldCatalog(), spec.GetFieldKey());
    DBError const error = field.CanBuildIndexIfMissing(finder->IndexTypeNeeded());
    return error == 0 || error == kErrorNoIndex ? 0 : 1;
  };
  std::vector<std::pair<int, DBFinder*>> groups;
  for (DBFinder* const finder : mFinders) groups.emplace_back(group(finder), finder);
  std::stable_sort(groups.begin(), groups.end(),
                   [](auto const& a, auto const& b) { return a.first < b.first; });
  std::transform(groups.begin(), groups.end(), mFinders.begin(),
                 [](auto const& each) { return each.second; });
}

namespace {

// All of them must hold. What was found before an error counts only when none is left to be asked.
DBError RunFinders(DBFileUser& fileUser, std::vector<DBFinder*> const& finders, DBAbstractRidList& found,
                   DBAbstractRidList& base, Task& task) {
  DBError error;
  if (finders.empty()) {
    found.Copy(base);
  } else {
    error = finders[0]->Find(fileUser, found, base, task);
  }
  bool isLast = finders.size() < 2;
  for (std::size_t i = 1; i < finders.size() && error == 0 && !found.IsClear(); ++i) {
    DBTempRidList fewer(fileUser);
    error = finders[i]->Find(fileUser, fewer, found, task);
    found.Take(fewer);
    if (error == 0 && !task.Continue()) error = task.GetError();
    isLast = i + 1 == finders.size();
  }
  if (error != 0 && !isLast) found.Clear();
  return error;
}

// What the host of the table's file has found is looked at further here.
DBError FindWithHost(DBFind& find, HBSerialKey<5> const& table, std::vector<DBFinder*> const& finders,
                     DBAbstractRidList& found, DBAbstractRidList& base, Task& task) {
  DBFileUser& fileUser = find.GetFileUser();
  std::vector<DBFinder*> left = finders;
  DBHostFinder host(fileUser, table);
  if (!host.Take(left)) return RunFinders(fileUser, finders, found, base, task);
  DBTempRidList there(fileUser);
  DBError const error = host.Find(there, base, task);
  if (HostWork::CanBeDoneHere(error)) return RunFinders(fileUser, finders, found, base, task);
  if (left.empty()) find.NoteAnswerOfHost();
  return error != 0 ? error : RunFinders(fileUser, left, found, there, task);
}

}  // namespace

// An external source finds what it can by itself, and the engine looks at the rest. The records that transactions hold are another
// matter: the source doesn't know them yet.
DBError DBFindSubRow::FindInSource(DBAbstractRidList& found, DBAbstractRidList& base, Task& task) const {
  DBFileUser& fileUser = mFind->GetFileUser();
  DBTableProxy& proxy = fileUser.GetTableProxy(mTable);
  auto const isOfHidden = [&](DBFinder const* finder) {
    return finder->IsOfHidden(DBField(proxy.GetFieldCatalog(), finder->GetFieldSpec().GetFieldKey()));
  };
  if (std::any_of(mFinders.begin(), mFinders.end(), isOfHidden))
    return RunFinders(fileUser, mFinders, found, base, task);  // the source knows nothing of privileges
  std::vector<DBFinder*> left = mFinders;
  DBTempRidList there(fileUser);
  if (DBError const error = proxy.GetForeignDataSource()->Find(proxy.GetTableKey(), left, there); error != 0)
    return error;
  // What was read of them before may be another value by now. Of those that the source has looked for it is forgotten already.
  bool const hasAll = there.GetCount() == proxy.GetMasterRecList().GetCount();
  bool const readsAll = hasAll && !left.empty() && mFind->IsFirstToRead(proxy.GetTableKey());
  DBTempRidList all(fileUser);
  if (readsAll) {
    proxy.DropLoadedRecords();
    all.Copy(there);
  }
  there.AndRids(base);
  if (DBError const error = GetLoss(proxy); error != 0)
    return error;  // those that only the engine can judge are looked for in its list
  DBTempRidList held(fileUser);
  DBTempRidList foundHere(fileUser);
  DBError error;
  if (proxy.GetHeldRows(held)) {
    there.PruneRids(held);
    held.AndRids(base);
    error = RunFinders(fileUser, mFinders, foundHere, held, task);
  }
  if (error == 0) error = RunFinders(fileUser, left, found, there, task);
  found.OrRids(foundHere);
  if (!readsAll || error != 0) return error;
  // Which ones others have put in place of some shows only while these are read.
  DBTempRidList others(fileUser);
  others.DiffRids(proxy.GetMasterRecList(), all);
  if (others.IsClear()) return 0;
  found.Clear();
  return FindInSource(found, base, task);
}

DBError DBFindSubRow::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task,
                           bool filterByAccess) const {
  DBFileUser& fileUser = mFind->GetFileUser();
  if (!MayView(fileUser, mTable)) {
    result.Clear();
    return 0;
  }
  DBTempRidList found(fileUser);
  bool const isExternal = fileUser.GetTableProxy(mTable).IsForeignTable() && !mFinders.empty();
  DBError const error = isExternal ? FindInSource(found, base, task)
                                   : FindWithHost(*mFind, mTable, mFinders, found, base, task);
  if (error == 0 && filterByAccess) DBHostFinder::FilterByAccess(fileUser, mTable, found);
  result.Take(found);
  return error;
}

// --- A request ---------------------------------------------------------------------------------------------

DBFindRow::DBFindRow(DBFind& find, bool omits)
    : mFind(find),
      mOmits(omits),
      mMain(find, find.GetFindTableKey()),
      mMainClientOnly(find, find.GetFindTableKey()) {}

void DBFindRow::OnlyAdd(std::unique_ptr<DBFinder> finder) {
  if (finder->HasOptions(DBFinder::kIsOptional | DBFinder::kUnstored)) return;
  HBSerialKey<5> const table = finder->GetFieldSpec().GetTableKey();
  DBFinder* const added = mLast = mFind.Save(std::move(finder));
  if (table == mFind.GetFindTableKey()) {
    DBField const field(mFind.GetFileUser().GetTableProxy(table).GetFieldCatalog(),
                        added->GetFieldSpec().GetFieldKey());
    if (field.HasOptions(DBField::kForeignData) &&
        field.HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored))
      added->AddOptions(DBFinder::kClientOnly);
    (added->HasOptions(DBFinder::kClientOnly) ? mMainClientOnly : mMain).Add(added);
    return;
  }
  auto subRow = std::find_if(mRelated.begin(), mRelated.end(), [&](DBFindSubRow const& known) {
    return known.GetFindTableKey() == table &&
           known.IsClientOnly() == added->HasOptions(DBFinder::kClientOnly);
  });
  if (subRow == mRelated.end()) subRow = mRelated.emplace(mRelated.end(), mFind, table);
  subRow->Add(added);
}

void DBFindRow::Clear() noexcept {
  mMain.Clear();
  mMainClientOnly.Clear();
  mRelated.clear();
  mLast = nullptr;
}

void DBFindRow::Optimize() {
  mMain.Optimize(mFind.GetFileUser());
  mMainClientOnly.Optimize(mFind.GetFileUser());
  for (DBFindSubRow& related : mRelated) related.Optimize(mFind.GetFileUser());
}

namespace {

// What was found in a related table, on its way back to the table of the find.
struct FoundPath {
  explicit FoundPath(DBFileUser const& fileUser) : rows(std::make_unique<DBTempRidList>(fileUser)) {}
  std::vector<HBSerialKey<5>> tables;  // from the find's to the one that has the rows
  std::unique_ptr<DBTempRidList> rows;
};

// Where few records may be found at all, only what is related to them needs to be followed back.
DBError KeepRelated(DBFileUser& fileUser, FoundPath& path, DBAbstractRidList& candidates, Task& task) {
  constexpr int kWorthIt = 4;
  if (candidates.GetCount() * kWorthIt > path.rows->GetCount()) return 0;
  DBTempRidList rows(fileUser);
  rows.Copy(candidates);
  for (std::size_t i = 1; i < path.tables.size(); ++i) {
    if (!DBJoin::LeadsBack(fileUser, path.tables[i - 1], path.tables[i])) return 0;
    DBTempRidList related(fileUser);
    DBError const error =
        DBJoin::FindVisible(fileUser, path.tables[i - 1], path.tables[i], rows, related, task);
    if (error != 0) return error;
    rows.Take(related);
  }
  path.rows->AndRids(rows);
  return 0;
}

// The longest way goes first, so that all that is asked of one table has met there before it is left: the
// same related record must satisfy all of it.
DBError FollowBack(DBFileUser& fileUser, std::vector<FoundPath>& paths, DBAbstractRidList& candidates,
                   Task& task) {
  for (;;) {
    std::sort(paths.begin(), paths.end(),
              [](FoundPath const& a, FoundPath const& b) { return a.tables.size() > b.tables.size(); });
    FoundPath& longest = paths[0];
    for (std::size_t i = paths.size(); --i > 0;) {
      if (paths[i].tables != longest.tables) continue;
      longest.rows->AndRids(*paths[i].rows);
      paths.erase(paths.begin() + static_cast<std::ptrdiff_t>(i));
    }
    if (longest.tables.size() < 2) return 0;
    HBSerialKey<5> const from = longest.tables.back();
    longest.tables.pop_back();
    auto related = std::make_unique<DBTempRidList>(fileUser);
    DBError const error = DBJoin::FindBack(fileUser, from, longest.tables.back(), *longest.rows, *related,
                                           task, longest.tables.size() == 1 ? &candidates : nullptr);
    if (error != 0) return error;
    longest.rows = std::move(related);
  }
}

// Leaves those that have all the related records that the request asks for.
DBError KeepWithRelated(DBFindRow const& request, DBAbstractRidList& found, Task& task) {
  DBFileUser& fileUser = request.GetParentFind().GetFileUser();
  HBSerialKey<5> const& table = request.GetParentFind().GetFindTableKey();
  if (DBFindRowSolver solver(request); solver.ShouldAskHost(found)) {
    DBTempRidList related(fileUser);
    DBError const error = solver.Solve(related);
    if (error == 0) found.AndRids(related);
    if (!HostWork::CanBeDoneHere(error)) return error;
  }
  std::vector<FoundPath> paths;
  for (DBFindSubRow const& related : request.GetRelatedSubRows()) {
    HBSerialKey<5> const& key = related.GetFindTableKey();
    FoundPath& path = paths.emplace_back(fileUser);
    if (!fileUser.GetTableAliasCatalog().GetRelatedTableList(table, key, path.tables))
      return kErrorNoRelationship;
    DBError error = related.Find(*path.rows, fileUser.GetTableProxy(key).GetMasterRecList(), task, true);
    if (error == 0) error = KeepRelated(fileUser, path, found, task);
    if (error != 0) return error;
  }
  if (DBError const error = FollowBack(fileUser, paths, found, task); error != 0) return error;
  found.AndRids(*paths[0].rows);
  return 0;
}

}  // namespace

DBError DBFindRow::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const {
  DBFileUser& fileUser = mFind.GetFileUser();
  HBSerialKey<5> const& table = mFind.GetFindTableKey();
  if (!MayView(fileUser, table)) {
    result.Clear();
    return 0;
  }
  DBTempRidList found(fileUser);
  // A copy of the base would lack the records that an external table gets while they are looked for.
  bool const isOnlyOfClient = mMain.IsEmpty() && !mMainClientOnly.IsEmpty();
  DBError error = (isOnlyOfClient ? mMainClientOnly : mMain).Find(found, base, task, false);
  if (error == 0 && !isOnlyOfClient && !mMainClientOnly.IsEmpty())
    error = mMainClientOnly.Find(found, found, task, false);
  if (error == 0 && !mRelated.empty() && !mFind.GetIsLocalFind() && !found.IsClear())
    error = KeepWithRelated(*this, found, task);
  if (error != 0 && !(mMainClientOnly.IsEmpty() && mRelated.empty())) found.Clear();
  bool const isUnsearchable = error == kErrorCannotIndex || error == kErrorNoField;  // or its column has gone
  if (isUnsearchable && mFind.GetIgnoreNonIndexable()) error = 0;
  if (error == 0 && !task.Continue()) error = task.GetError();
  if (error == 0 && mOmits) {
    result.DiffRids(base, found);
  } else if (error == 0 || (error == kErrorCancelled && !mOmits)) {
    result.Take(found);
  } else {
    result.Clear();  // what is known so far is not what was asked for
  }
  DBHostFinder::FilterByAccess(fileUser, table, result);
  if (error == 0 && !task.Continue()) error = task.GetError();  // filtering, too, takes its time
  return error;
}

// --- All requests ------------------------------------------------------------------------------------------

DBFind::DBFind(DBFileUser& fileUser, HBSerialKey<5> const& table) : mFileUser(fileUser), mTable(table) {}
DBFind::~DBFind() = default;

DBFinder* DBFind::Save(std::unique_ptr<DBFinder> finder) {
  return mFinders.emplace_back(std::move(finder)).get();
}

// Whoever hears how far a find is may want to find something else by the same object. What is at work relies on its requests.
struct DBFind::Use {
  explicit Use(DBFind& used) noexcept : find(used) { ++find.mUses; }
  ~Use() { --find.mUses; }
  DBFind& find;
};

void DBFind::Clear() noexcept {
  if (mUses == 0) DropRequests();
}

void DBFind::DropRequests() noexcept {
  mParsed.reset();
  mSchemaVersion.reset();
  mRequests.clear();
  mFinders.clear();
}

void DBFind::Optimize() {
  for (auto const& request : mRequests) request->Optimize();
}

// Whether others have changed a definition since its user has heard of them.
bool DBFind::FollowSchema() const {
  bool hasChanged = mFileUser.FollowSchema();
  for (auto const& finder : mFinders) {
    DBFileUser& owner = mFileUser.GetTableProxy(finder->GetFieldSpec().GetTableKey()).GetFileUser();
    hasChanged = owner.FollowSchema() || hasChanged;
  }
  return hasChanged;
}

std::uint32_t DBFind::GetSchemaVersion() const {
  std::uint32_t version = mFileUser.GetLocalSchemaVersion();
  for (auto const& finder : mFinders)
    version +=
        mFileUser.GetTableProxy(finder->GetFieldSpec().GetTableKey()).GetFileUser().GetLocalSchemaVersion();
  return version;
}

// Its user may have heard of a change by other work, too, or have made it.
bool DBFind::IsOutdated() const {
  if (!mParsed) return false;
  FollowSchema();
  return GetSchemaVersion() != mSchemaVersion;
}

DBError DBFind::Parse(std::shared_ptr<DBRequestSet> const& requests) {
  return mUses == 0 ? ReadRequests(requests) : DBError(kErrorInUse);
}

// The keys of the finders depend on the types and languages of the fields, and so do the indexes: where one of them is
// another now, keys of the former one would find nothing. Some of the requests would find other records than all of them: what can't be
// read now the next find reads again.
DBError DBFind::ReadRequests(std::shared_ptr<DBRequestSet> const& requests) {
  constexpr int kAttempts = 5;
  Use const use(*this);
  std::shared_ptr<DBRequestSet> const parsed = requests;
  DBError error;
  for (int i = 0; i == 0 || (i < kAttempts && FollowSchema()); ++i) {
    DropRequests();
    mParsed = parsed;
    error = DBPredicateBuilder::ParseRequestSet(*this, parsed);
  }
  if (error != 0) return error;
  mSchemaVersion = GetSchemaVersion();
  Optimize();
  return 0;
}

DBError DBFind::CheckTables() const {
  auto const check = [this](HBSerialKey<5> const& table) {
    DBTableProxy const& proxy = mFileUser.GetTableProxy(table);
    if (!proxy.GetFileUser().IsOpen()) return proxy.GetFileUser().WhyClosed();
    return proxy.IsForeignTable() ? DBError() : proxy.GetStatus();
  };
  DBError error = check(mTable);
  for (std::size_t i = 0; i < mFinders.size() && error == 0; ++i)
    error = check(mFinders[i]->GetFieldSpec().GetTableKey());
  return error;
}

DBError DBFind::Find(DBAbstractRidList& result, DBAbstractRidList& base, Task& task) {
  constexpr int kAttempts = 5;
  if (mRequests.empty() && !mParsed) return kErrorNoRequest;
  bool const isWithinAnother = mUses != 0;
  Use const use(*this);
  task.Begin();
  mReadTables.clear();
  DBTempRidList found(mFileUser);
  DBError error;
  StopWatch const stop;
  auto const find = [&] {
    found.Clear();
    return FindAll(found, base, task);
  };
  // Where rules hide some records, those that are found are looked at once more, and a commit may put others in their place meanwhile.
  constexpr std::int64_t kMany = 20'000;
  DBTableProxy const& table = mFileUser.GetTableProxy(mTable);
  for (int i = 0; i == 0 || (i < kAttempts && error == 0 && IsOutdated()); ++i) {
    if (i > 0 || IsOutdated()) {
      error = CheckTables();
      if (error == 0) error = isWithinAnother ? DBError(kErrorInUse) : ReadRequests(mParsed);
    }
    if (error != 0) break;
    error = SeesSomeRows(table)
                ? ReadAtOneMoment(table, mFileUser, {&mTable, 1}, base.GetCount() > kMany, find)
                : find();
  }
  task.End();
  // Rules that say which records its user may see are formulas, too.
  if (error == 0 && stop.HasStopped()) error = kErrorCancelled;
  // A disk that fails has closed it, and all lists read as empty. So do the places of a host who is gone, and a table that others
  // have deleted meanwhile. What else has failed may have come of that.
  if (error == 0 && !mFileUser.GetTempFile()->IsOpen()) error = kErrorReadWrite;
  if (DBError const missing = CheckTables(); missing != 0) error = missing;
  result.Take(found);
  return error == 0 && !mIsLocal && result.IsClear() ? DBError(kErrorNoMatch) : error;
}

// Whether it finds records for what they do not have.
bool DBFind::TakesOthers() const {
  return std::any_of(mRequests.begin(), mRequests.end(),
                     [](auto const& request) { return request->IsOmit(); }) ||
         std::any_of(mFinders.begin(), mFinders.end(), [](auto const& finder) {
           return finder->GetKind() == DBFinder::kNotIndexMatch ||
                  finder->GetKind() == DBFinder::kIndexNotFilter;
         });
}

bool DBFind::OnlyComparesRecords() const {
  return mFinders.size() == 1 && (mFinders[0]->GetKind() == DBFinder::kFindDuplicates ||
                                  mFinders[0]->GetKind() == DBFinder::kFindDupsMinusFirst);
}

DBError DBFind::FindAll(DBAbstractRidList& found, DBAbstractRidList& base, Task& task) const {
  DBFindWatch watch(*this);
  std::uint32_t const answers = mAnswersOfHost;
  DBError error;
  if (TakesOthers()) {
    DBTableProxy& table = mFileUser.GetTableProxy(mTable);
    if (&base.GetShown() == &table.GetMasterRecList()) error = table.NumberRecords();
    if (error != 0) return error;
    // Whoever comes while an index or the records are read would be taken for one that does not match.
    DBTempRidList former(mFileUser);
    former.Copy(base);
    error = FindOnce(found, former, task);
    found.AndRids(base);
  } else {
    error = FindOnce(found, base, task);
  }
  // What a host has answered in one piece is as it was there at one moment. Records that are looked at again would be of a later one.
  bool const isOfOnePiece = mAnswersOfHost == answers + 1 && mRequests.size() == 1 &&
                            mRequests[0]->GetRelatedSubRows().empty() &&
                            mRequests[0]->GetMainClientOnlySubRow().IsEmpty();
  return error == 0 && !isOfOnePiece ? LookAgain(found, base, watch, task) : error;
}

DBError DBFind::FindOnce(DBAbstractRidList& found, DBAbstractRidList& base, Task& task) const {
  DBError error;
  for (std::size_t i = 0; i < mRequests.size() && error == 0; ++i) {
    DBFindRow const& request = *mRequests[i];
    DBTempRidList more(mFileUser);
    error = request.Find(more, i > 0 && request.IsOmit() ? found : base, task);
    if (error != 0 && request.IsOmit()) break;  // nothing of it is known: what was found before stays
    if (i == 0 || request.IsOmit()) {
      found.Take(more);
    } else {
      found.OrRids(more);
    }
  }
  return error;
}

// Until nothing has changed since the last look. Where somebody commits all the time, he has to wait for the last one. If he can't, or
// commits to related tables, it must do that no record has changed while it was looked at itself: then it is found, or not, as it was at
// one moment.
DBError DBFind::LookAgain(DBAbstractRidList& found, DBAbstractRidList& base, DBFindWatch& watch,
                          Task& task) const {
  constexpr int kForAll = 4;
  constexpr int kMost = 100;
  DBTempRidList last(mFileUser);
  std::optional<Silence> silence;
  for (int look = 0; look < kMost; ++look) {
    if (look == kForAll) silence.emplace(mFileUser.GetTableProxy(mTable));
    DBTempRidList changed(mFileUser);
    if (!watch.GetChanges(changed, found, look == 0)) break;
    if (look > kForAll) changed.AndRids(last);
    if (changed.IsClear()) break;
    DBTempRidList left(mFileUser);
    left.AndRids(changed, base);  // some may have been deleted
    DBTempRidList again(mFileUser);
    if (DBError const error = FindOnce(again, left, task); error != 0) return error;
    found.PruneRids(changed);
    found.OrRids(again);
    last.Take(changed);
  }
  return 0;
}

DBError DBFind::Find(DBAbstractRidList& result) {
  Task task(kFinding, Task::kCancellable, 0, 0);
  return Find(result, task);
}

DBError DBFind::Find(DBAbstractRidList& result, Task& task) {
  return Find(result, mFileUser.GetTableProxy(mTable).GetMasterRecList(), task);
}

DBError DBFind::Constrain(DBAbstractRidList& foundSet, DBAbstractRidList& result) {
  Task task(kFinding, Task::kCancellable, 0, 0);
  DBTempRidList found(mFileUser);
  DBError const error = Find(found, foundSet, task);
  if (error == 0 || error == kErrorNoMatch) result.Take(found);
  return error;
}

DBError DBFind::Extend(DBAbstractRidList& foundSet, DBAbstractRidList& result) {
  DBTempRidList found(mFileUser);
  DBError const error = Find(found);
  if (error != 0 && error != kErrorNoMatch) return error;
  found.OrRids(foundSet);
  result.Take(found);
  return error == 0 && result.IsClear() ? DBError(kErrorNoMatch) : error;
}

}  // namespace Velmar
