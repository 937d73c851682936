#include "DBRelatedSet.h"

#include <algorithm>
#include <chrono>
#include <typeinfo>

#include "DBCalc.h"
#include "DBFileUser.h"
#include "DBFilterCalc.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBPortalFilter.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/records/LongFinds.h"
#include "vaultine/records/RecordFunctions.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/records/RowSetThread.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

// Below 0F, the keys of both occurrences, that of the record, and two bytes for the repetition, whose first
// bit tells that all records may be seen, when there are many:
//     05  the rows     FE  the version of all that they were found by     09  what functions have given over them
// Sets of a find request lie below its set, under 0F, its number and the key of the other occurrence. An order and a filter of
// their own give sets another last sub-key, and so do other files where nobody's rights count: the first 8 bytes of a digest.

namespace {

constexpr std::int64_t kFew = 1000;  // found again sooner than stored and read

}  // namespace

// In memory, or at a node of its own when it is too large for that. What lies at the node of the set stays as it was stored.
class DBRelatedSet::Rows : public DBAbstractRidList {
public:
  explicit Rows(HBFile* file) : DBAbstractRidList(true), mFile(file) { InitializeInMemory(); }

private:
  HBPosition& GetRidListPosition() override {
    if (!mNode) mNode = std::make_unique<HBTempPosition>(mFile);
    return *mNode;
  }
  bool IsOpen() const override { return !mNode || mNode->IsValid(true); }
  HBFile* const mFile;
  std::unique_ptr<HBTempPosition> mNode;
};

DBRelatedSet::Finder DBRelatedSet::sFinder = nullptr;

DBRelatedSet::DBRelatedSet(DBCursor const& parent, HBSerialKey<5> const& related, HBAbstractKey const& key,
                           std::int16_t repetition, bool isUnrestricted)
    : DBRecordSet(parent.GetAliasFileUser(), related, parent.GetAliasFileUser().GetTableProxy(related), key,
                  kGivenKeyWithoutOrder),
      mParent(parent.MakeLastingCursor()),
      mRows(std::make_unique<Rows>(GetFileUser().GetTempFile())),
      mRepetition(repetition),
      mIsUnrestricted(isUnrestricted) {
  WaitForLongFinds(*mParent);
}

DBRelatedSet::~DBRelatedSet() {
  mSetup.reset();
  mSorter.reset();
}

DBAbstractRidList& DBRelatedSet::GetRowIdList() const { return *mRows; }

namespace {

// Whether its reader sees the record as it was a moment ago, or without what its user has entered. What is related to it then is nobody
// else's.
bool IsFormer(DBCursor const& parent) {
  auto const* const record = dynamic_cast<DBRecordCursor const*>(&parent);
  if (!record) return false;
  std::uint64_t const row = parent.GetRowKey().GetValue();
  if (parent.HasAccessFlag(DBCursor::kInFile) && parent.GetTableProxy().IsHeld(row)) return true;
  DBFormerRows const* const rows = DBCursorValues::GetFormerRows(*record);
  return rows && rows->Find(row);
}

bool LeavesFile(DBCursor const& parent, HBSerialKey<5> const& related) {
  auto const way = DBRelationWay::Find(parent.GetAliasFileUser(), parent.GetTableAliasKey(), related);
  return way && !way->IsWithinFile();
}

// Whoever has full access here may see less in another file. What the engine finds for its own rules isn't for him then.
bool PassesOthersRights(DBCursor const& parent, HBSerialKey<5> const& related, DBFileUser::AllAccess why) {
  return (why == DBFileUser::kCursorIgnoresPrivileges || why == DBFileUser::kAccessFormula) &&
         LeavesFile(parent, related);
}

// Tells the sets of one parent apart.
HBKey<10> MakeVariant(DBSortSpec const* order, DBFilterCalc const* filter, std::int16_t repetition,
                      bool isUnrestricted, bool passesOthersRights) {
  HBInt16Key const common(static_cast<std::uint16_t>(repetition | (isUnrestricted ? 0x8000 : 0)));
  if (!order && !filter && !passesOthersRights) return HBKey<10>(common);
  CRCContext context;
  context.Update(common.GetKeyString(), common.Length() + 1);
  // Rules are told what the engine's own cursors do without.
  unsigned char const asker = DBSessionInfo::Get().ruleOf ? 2 : 1;
  if (passesOthersRights) context.Update(&asker, 1);
  if (order) order->UpdateCRC(context);
  if (filter) filter->UpdateCRC(context);
  HBKey<10> variant(KNull);
  variant.Set(context.Get().GetBytes(), 8);
  return variant;
}

// Who comes while it is at work may come again with each news of it, and so hears only of its end.
void TellWhenDone(std::shared_ptr<RowSetThread> const& setup, TaskHandler::UpdateFunction const& progress) {
  auto const tell = std::make_shared<TaskHandler::UpdateFunction>(progress);
  std::weak_ptr<RowSetThread> const awaited = setup;
  setup->GetHandler()->AddUpdateFunction(tell.get(), [tell, awaited](TaskData const& data) {
    std::shared_ptr<RowSetThread> const atWork = awaited.lock();
    if (!atWork || atWork->WaitFor(0)) (*tell)(data);
  });
}

}  // namespace

std::shared_ptr<DBRelatedSet> DBRelatedSet::Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                                   std::int16_t repetition, DBError* error) {
  return Create(parent, related, nullptr, nullptr, repetition, error);
}

std::shared_ptr<DBRelatedSet> DBRelatedSet::Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                                   DBSortSpec const* order, DBFilterCalc const* filter,
                                                   std::int16_t repetition, DBError* error,
                                                   Progress const& progress) {
  DBFileUser& fileUser = parent.GetAliasFileUser();
  if (filter && !filter->GetCalcFormula()) filter = nullptr;
  // Where others have given a match field another type or language, its index has other keys.
  fileUser.FollowSchema();
  bool const isRequest = parent.IsFindRequest();
  DBFileUser::AllAccess const why = fileUser.GetAllAccess(parent.GetAccessFlags());
  bool const isUnrestricted = why != DBFileUser::kNotAll;
  HBKey<10> const variant =
      MakeVariant(order, filter, repetition, isUnrestricted, PassesOthersRights(parent, related, why));
  HBKey<30> key;
  if (isRequest) {
    key.Concat(parent.GetRowSet()->GetKeyPath(), KJoinResults, parent.GetRowKey(), related, variant);
  } else {
    key.Concat(KJoinResults, parent.GetTableAliasKey(), related, parent.GetRowKey(), variant);
  }
  // A guest has other files by his own logins, and there also what he is about to commit.
  if (fileUser.GetGuest() && fileUser.GetAllAccess() != DBFileUser::kAccessFormula &&
      LeavesFile(parent, related))
    DBExternalHost::NoteMissing();
  DBTableProxy& proxy = fileUser.GetTableProxy(related);
  proxy.GetFileUser().FollowSchema();
  bool const isFormer = IsFormer(parent);
  auto set = isFormer ? nullptr : std::dynamic_pointer_cast<DBRelatedSet>(proxy.FindRowSet(fileUser, key));
  if (!set) {
    set.reset(new DBRelatedSet(parent, related, key, repetition, isUnrestricted));
    if (order) set->mOwnOrder = *order;
    if (filter) set->mFilter = std::make_unique<DBFilterCalc>(*filter);
    if (!isFormer) proxy.AddRowSet(set);
  }
  // Who has stopped the reading of others has not stopped that of these.
  if (DBDataSource* const source = proxy.GetForeignDataSource())
    source->EnableDataFetch(proxy.GetTableKey(), true);
  // Formulas whose results are stored are calculated within a transaction, and so wait for all records.
  bool const accepts = (parent.GetAccessFlags() & kAcceptsDeferred) && !isRequest && fileUser.HasSession() &&
                       fileUser.GetSession().GetTransactionList().GetCount() == 0;
  if (set->mSetup && accepts && progress) TellWhenDone(set->mSetup, progress);
  DBError result = set->mSetup ? set->AwaitSetup(accepts) : DBError();
  if (result == 0) {
    // The record as it is now decides, whenever its cursor has read it.
    bool const isOutdated = !isRequest && static_cast<DBRecordCursor const&>(parent).IsOutdated();
    std::unique_ptr<DBCursor> const current = isOutdated ? set->mParent->MakeCursor() : nullptr;
    result = set->Refresh(current ? *current : parent, false, accepts ? &progress : nullptr);
    if (result == kErrorWorkDeferred) result = set->AwaitSetup(true);
  }
  if (error) *error = result;
  return set;
}

bool DBRelatedSet::IsCached(DBCursor const& parent, HBSerialKey<5> const& related,
                            HBSerialKey<9> const& row) {
  DBFileUser& fileUser = parent.GetAliasFileUser();
  std::vector<HBSerialKey<5>> between;
  if (auto const way = DBRelationWay::Find(fileUser, parent.GetTableAliasKey(), related);
      way && !parent.IsFindRequest()) {
    for (DBRelationWay::Step const& step : way->GetSteps()) {
      if (!(step.to == related)) between.push_back(step.to);
    }
  }
  std::vector<std::shared_ptr<DBRowSet>> sets;
  fileUser.GetTableProxy(related).GetRowSetPtrList(sets);
  return std::any_of(sets.begin(), sets.end(), [&](std::shared_ptr<DBRowSet> const& open) {
    auto const* const set = dynamic_cast<DBRelatedSet const*>(open.get());
    if (!set || !(set->GetTableKey() == related) || !set->GetRowIdList().IsSet(row)) return false;
    DBCursor const& other = set->GetParent();
    return other.IsSameRow(parent) ||
           std::find(between.begin(), between.end(), other.GetTableAliasKey()) != between.end();
  });
}

DBError DBRelatedSet::Refresh(bool force) {
  StopDeferredSetup(false);
  return Refresh(*mParent->MakeCursor(), force);
}

// Of all that decides about the rows. Empty when that can't be told.
std::string DBRelatedSet::GetVersion(DBCursor const& parent) const {
  std::string version =
      mWay && !mFilter && !IsFormer(parent) ? mWay->GetVersion(GetFileUser()) : std::string();
  if (version.empty() || !parent.IsFindRequest()) return version;
  std::uint64_t const changes = parent.GetModCount();
  return version.append(reinterpret_cast<char const*>(&changes), sizeof changes);
}

DBError DBRelatedSet::Refresh(DBCursor const& parent, bool force, Progress const* progress) {
  DBError const status = GetTableProxy().GetStatus();
  if (status != 0) return status;
  std::shared_ptr<DBRelationWay const> const former = std::move(mWay);  // until the new one is there
  mWay = DBRelationWay::Find(GetFileUser(), parent.GetTableAliasKey(), GetTableKey());
  std::string version = GetVersion(parent);
  if (!force && !version.empty() && version == mVersion) {
    mDeferrals = 0;
    if (HasLostOrder() || HasOutdatedOrder()) SortByRelation();
    return 0;
  }
  mVersion.clear();
  // Where others commit all the time, somebody must wait in the end. And who works through the records would find none to go on with.
  constexpr int kMostDeferrals = 3;
  if (progress && (mDeferrals >= kMostDeferrals || IsWalked(kAcceptsDeferred))) progress = nullptr;
  if (force || !LoadRows(version)) {
    if (progress && !version.empty() && MayFindElsewhere(parent) && Defer(&parent, version, *progress))
      return kErrorWorkDeferred;
    // Whoever has the set keeps what he had when the host is lost, as he does until he asks for it anew.
    std::optional<DBTempRidList> former;
    if (GetTableProxy().GetFileUser().IsRemote() && !mRows->IsClear())
      former.emplace(GetFileUser()).Copy(*mRows);
    StopWatch const stop;
    DBError error = FindRows(parent, version);
    if (error == 0 && stop.HasStopped()) error = kErrorCancelled;
    if (error == 0) error = GetLoss(GetTableProxy());
    // Nor does one that is lost have relationships.
    if (DBError const loss = GetLoss(GetFileUser()); loss != 0) error = loss;
    SetStatus(error);
    if (error == kErrorHostLost && former) {
      mRows->Copy(*former);
      return error;
    }
    // What was found by half must not pass for the whole.
    if (error != 0) {
      mRows->Clear();
      ClearOrder();
      return error;
    }
    if (!version.empty() && IsLimitedByOthers()) version.clear();
    Keep(std::move(version), mRows->GetCount() > kFew);
  }
  constexpr std::int64_t kManyToSort = 20000;
  if (progress && !mVersion.empty() && GetWantedOrder() && mRows->GetCount() > kManyToSort &&
      Defer(nullptr, mVersion, *progress))
    return kErrorWorkDeferred;
  mDeferrals = 0;
  SortByRelation();
  return 0;
}

// An index tells which records are related, and another list which ones there are. When somebody replaces records in between, the former
// ones have gone and the new ones weren't there yet: so all begins anew. Nobody is kept waiting for that, since whoever asks may hold
// what others wait for.
DBError DBRelatedSet::FindRows(DBCursor const& parent, std::string& version) {
  constexpr int kAttempts = 4;
  if (!sFinder) return kErrorNotPossible;
  if (!mWay) return kErrorNoRelationship;
  StopWatch const stop;
  for (int attempt = 1;; ++attempt) {
    DBFile const* const file = GetTableProxy().GetFileUser().GetMainFile();
    std::uint32_t const stamp = file ? file->GetRecordStamp() : 0;
    std::string const changes = mWay->CountChanges(GetFileUser());
    DBError error = sFinder(*this, parent, *mRows);
    if (error == 0 && mFilter) error = ApplyClientOnlyFilterCalc(parent);
    bool const isLast = error != 0 || attempt == kAttempts || FindsOnce::IsHere() || stop.HasStopped();
    if (isLast || !file || file->GetRecordStamp() == stamp) return error;
    if (mWay->CountChanges(GetFileUser()) == changes) return error;  // it was about other records
    version = GetVersion(parent);
  }
}

void DBRelatedSet::Keep(std::string version, bool forLater) {
  mVersion = std::move(version);
  if (mVersion.empty() || !forLater) return;
  StoreRows();
  sHasLargeSets = true;
  GetPosition().Delete(KSummary);
  GetPosition().Put(KModified, mVersion.data(), static_cast<std::uint32_t>(mVersion.size()));
  mWay->hasStoredRows = true;
}

// One that can't be evaluated hides its record. Among many, an index may tell which ones are worth asking about.
DBError DBRelatedSet::ApplyClientOnlyFilterCalc(DBCursor const& asked) {
  Task task(0, Task::kCancellable, 0, 0);
  task.Begin();
  // Who doesn't wait for long finds would get none of the records for which the formula needs one.
  std::unique_ptr<DBCursor> const waiting = asked.MakeLastingCursor();
  WaitForLongFinds(*waiting);
  DBCursor const& parent = *waiting;
  TotalsOfAll const totals(parent);
  // The formula may count the records of its row's set: these are the related ones.
  DBError failure;
  DBRecordCursor record(Create(parent, GetTableKey(), mRepetition, &failure));
  if (failure != 0) return failure;
  constexpr std::int64_t kFewToAsk = 100;
  if (mRows->GetCount() > kFewToAsk && !parent.IsFindRequest()) {
    DBFilterCalc filter(*mFilter);
    filter.Evaluate(parent);
    DBPortalFilter::KeepPossible(record, filter, *mRows);
  }
  DBTempDataPtr value;
  DBTempRidList hidden(GetFileUser());
  DBRidListIter rows(*mRows);
  mFilter->SetAutoExtend(true);
  // The formula may have been written for either side.
  DBCalcFormula const* const formula = mFilter->GetCalcFormula();
  bool const isOfRelated = formula && formula->GetCalcTableAliasKey() == GetTableKey();
  DBCursor const& first = isOfRelated ? record : parent;
  DBCursor const& second = isOfRelated ? parent : record;
  for (HBSerialKey<9> row; rows.NextRid(row);) {
    if (!task.Continue()) return task.GetError();
    record.Set(row);
    DBError const error = mFilter->Solve(*value, &first, &second);
    // An application's function may mean anything by 1. But who has stopped an external source gets no other records.
    if (error != 0 && (error != kErrorCancelled || GetTableProxy().IsForeignTable())) {
      if (DBError const loss = GetLoss(GetTableProxy(), error); loss != 0) return loss;
    }
    bool const isAdmitted = error == 0 && !value->IsEmpty() &&
                            (value->GetNativeType() == kDataContainer ||
                             (!value->GetAsNumber().IsNaN() && !value->GetAsNumber().IsZero()));
    if (!isAdmitted) hidden.Add(row);
  }
  mRows->PruneRids(hidden);
  return 0;
}

namespace {

// Whether a rule gets another answer while the record and its user's login stay the same: by the time, or by what the user calls himself.
bool MayChangeByItself(DBCalcFormula const& rule) {
  constexpr std::uint16_t kAccountName = 1032;
  constexpr std::uint16_t kPrivilegeSetName = 1034;
  BufferSwapIStream stream(rule.GetPolish().data(), rule.GetPolish().size());
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  return !tree || !tree->ForEach([&](DBCalc const& node) {
    if (node.GetOpcode() != DBCalc::kGetOp) return true;
    auto const selector = node.Get<std::uint16_t>();
    return selector == kAccountName || selector == kPrivilegeSetName;
  });
}

}  // namespace

// Whether a privilege set hides records by more than they hold themselves: that changes without them.
bool DBRelatedSet::IsLimitedByOthers() const {
  auto const& steps = mWay->GetSteps();
  return std::any_of(steps.begin(), steps.end(), [&](DBRelationWay::Step const& step) {
    DBTableProxy const& proxy = GetFileUser().GetTableProxy(step.to);
    DBFileUser& owner = proxy.GetFileUser();
    if (mIsUnrestricted && &owner == &GetFileUser()) return false;
    DBAccess const access(owner, proxy.GetTableKey());
    DBCalcFormula const* const formula = access.GetAccessFilter(DBAccess::kView);
    if (access.GetRowAccessLevel(DBAccess::kView) != DBAccess::kLimitedRows || !formula) return false;
    DBFilterCalc filter(owner, *formula);
    filter.SetFilterType(formula->GetCalcTableAliasKey());
    return !filter.IsOptimizable() || MayChangeByItself(*formula);
  });
}

// An earlier set of the same record may have left them.
bool DBRelatedSet::LoadRows(std::string const& version) {
  char known[200] = {};
  std::uint32_t size = 0;
  if (version.empty() || version.size() > sizeof known || !mWay->hasStoredRows || !FindPosition() ||
      GetPosition().Get(KModified, known, size, sizeof known) != HBPosition::kLeafNode ||
      version != std::string_view(known, size))
    return false;
  DBRidList stored(GetPosition(), KItems);
  mRows->Copy(stored);
  if (!stored.IsValid()) return false;  // a full disk has closed the file in which they lie
  mVersion = version;
  SetStatus(0);
  return true;
}

// Unless the set has an order of its own, the last relationship on the way says in which one its records stand.
DBSortSpec const* DBRelatedSet::GetWantedOrder() const {
  DBSortSpec const* const order = mOwnOrder ? &*mOwnOrder : mWay->GetOrder();
  return order && !order->IsEmpty() ? order : nullptr;
}

// They are sorted when somebody asks for the first one.
void DBRelatedSet::SortByRelation() {
  mSorter.reset();
  if (DBSortSpec const* const order = GetWantedOrder()) {
    SortBy(*order);
  } else {
    ClearOrder();
  }
}

void DBRelatedSet::SortBy(DBSortSpec const& order) {
  SortLater(order);
  auto const& entries = GetSortSpec().GetEntries();
  mSortsByOthers = std::any_of(entries.begin(), entries.end(), [&](DBSortSpec::Entry const& entry) {
    DBFieldSpec const& by = entry.GetFieldSpec();
    return !DBSortKeys::AreOwn(GetFileUser(), by.GetTableKey(), GetTableKey()) ||
           DBField(GetTableProxy().GetFieldCatalog(), by.GetFieldKey()).HasOptions(DBField::kUnstored);
  });
  mSortsByVariables = mSortsByOthers && MaySortByVariables();
  if (mSortsByOthers) mAllChanges = CountAllChanges();
}

std::uint64_t DBRelatedSet::CountAllChanges() const {
  return CountChangesOfAll(GetTableProxy().GetFileUser(), kRecords | (mSortsByVariables ? kVariables : 0));
}

// What is calculated when somebody reads it may follow from any record, and not only from those on the way. An order that a user
// has chosen is his.
bool DBRelatedSet::HasOutdatedOrder() const {
  DBSortSpec const* const order = mSortsByOthers && !IsSorting() ? GetWantedOrder() : nullptr;
  return order && GetRowOrder() != kUnsorted && GetSortSpec() == *order && mAllChanges != CountAllChanges();
}

bool DBRelatedSet::GetResult(HBAbstractKey const& name, FixPt& number) {
  unsigned char bytes[FixPt::kMaxPolishSize];
  std::uint32_t size = 0;
  return !mVersion.empty() && mRows->GetCount() > kFew &&
         GetPosition().Get(name, bytes, size, sizeof bytes) == HBPosition::kLeafNode &&
         number.ReadAsPolish({bytes, size}) != 0;
}

void DBRelatedSet::KeepResult(HBAbstractKey const& name, FixPt const& number) {
  unsigned char bytes[FixPt::kMaxPolishSize];
  if (mVersion.empty() || mRows->GetCount() <= kFew) return;
  auto const size = static_cast<std::uint32_t>(number.WriteAsPolish(bytes));
  FixPt stored;
  stored.SetPrecision(FixPt::kMaxPrecision);
  // Only what comes back as it was.
  if (stored.ReadAsPolish({bytes, size}) != 0 && (stored == number || number.IsEmpty()))
    GetPosition().Put(name, bytes, size);
}

void DBRelatedSet::StoreRows() { DBRidList(GetPosition(), KItems).Copy(*mRows); }

void DBRelatedSet::FlushToDisk() {
  DBRowSet::StoreOrder();
  StoreRows();
  // What its user has chosen is not for the next set of the record.
  if (mIsPrivate) GetPosition().Delete(KModified);
}

void DBRelatedSet::AddRow(DBRow const& row) {
  StopDeferredSetup(false);
  DBRowSet::AddRow(row);
}

void DBRelatedSet::AddRow(DBRow const& row, DBRow const& place) {
  StopDeferredSetup(false);
  DBRowSet::AddRow(row, place);
}

bool DBRelatedSet::RemoveRow(DBRow const& row) {
  BecomePrivate();
  return DBRowSet::RemoveRow(row);
}

// --- On another thread -------------------------------------------------------------------------------------

// An application's own class may give fields other values than the file has.
bool DBRelatedSet::MaySupplyValues(DBCursor const& parent) const {
  DBFileUser& fileUser = GetFileUser();
  if (typeid(fileUser) == typeid(DBFileUser)) return false;
  DBRelationWay::Step const& first = mWay->GetSteps()[0];
  DBTempDataPtr value;
  return mWay->GetSteps().size() > 1 ||
         std::any_of(first.predicates.begin(), first.predicates.end(), [&](auto const& predicate) {
           DBField const given(parent.GetTableProxy().GetFieldCatalog(), predicate.given);
           return fileUser.OnDataRequest(parent, given, 1, *value) != kErrorMissing;
         });
}

namespace {

// One search there finds all records that are related by one value.
bool HasIndex(DBTableProxy& table, DBRelationWay::Step const& step) {
  return step.predicates.empty() ||
         DBIndexTree(table.GetFileUser().GetMainFile(), table.GetTableKey(), step.predicates[0].wanted)
             .HasIndexFlavor(DBIndexTree::kByValue);
}

}  // namespace

// Another thread sees all records as they are in this file, but numbers those of external sources in its own way. It isn't worth
// its while where little is to be done.
bool DBRelatedSet::MayFindElsewhere(DBCursor const& parent) const {
  constexpr std::uint64_t kFewRecords = 5000;
  if (!mWay || mWay->GetSteps().empty() || mFilter || DBSessionInfo::Get().hasAccessOverride) return false;
  DBFileUser& fileUser = GetFileUser();
  std::uint64_t records = 0;
  auto const isOpen = [&](HBSerialKey<5> const& table) {
    DBTableProxy& proxy = fileUser.GetTableProxy(table);
    records += proxy.GetRowCount();
    return &proxy.GetFileUser() == &fileUser && IsBaseTableKey(proxy.GetTableKey()) &&
           !proxy.IsForeignTable() &&
           (mIsUnrestricted ||
            DBAccess(fileUser, proxy.GetTableKey()).GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows);
  };
  auto const& steps = mWay->GetSteps();
  if (!isOpen(steps[0].from)) return false;
  if (steps.size() == 1 && steps[0].predicates.size() <= 1 &&
      HasIndex(fileUser.GetTableProxy(steps[0].to), steps[0]))
    return false;
  for (DBRelationWay::Step const& step : steps) {
    bool const isHidden =
        !mIsUnrestricted && std::any_of(step.fields.begin(), step.fields.end(), [&](auto& field) {
          return DBField(fileUser, field).GetAccessLevel() == DBField::kNoAccess;
        });
    if (isHidden || !isOpen(step.to)) return false;
  }
  return records >= kFewRecords && !MaySupplyValues(parent);
}

// Without a record the rows are there, and only have to be sorted.
bool DBRelatedSet::Defer(DBCursor const* parent, std::string const& version, Progress const& progress) {
  RowSetThread::Job work;
  work.version = version;
  work.rows = std::make_unique<DBTempRidList>(GetFileUser());
  if (DBSortSpec const* const order = GetWantedOrder()) {
    work.order = *order;
    work.orderVersion = GetOrderVersion();
    // Any thread may sort by what lies in the file.
    if (DBSortKeys(*this, *order).MayRunInParallel())
      work.sorted = std::make_shared<DBSortTree>(*this, *order);
  }
  if (parent) {
    mRows->Clear();
    work.parentTable = parent->GetTableAliasKey();
    work.parentRow = parent->GetRowKey();
    work.table = GetTableKey();
    work.repetition = mRepetition;
  } else if (work.sorted) {
    work.rows->Copy(*mRows);
  } else {
    return false;
  }
  ClearOrder();
  auto setup = std::make_shared<RowSetThread>(GetFileUser(), std::move(work), progress);
  setup->GetHandler()->AddUpdateFunction(this, [set = weak_from_this()](TaskData const&) {
    if (auto const deferred = std::static_pointer_cast<DBRelatedSet>(set.lock())) deferred->TellOfParent();
  });
  if (!setup->Start()) return false;
  mSetup = std::move(setup);
  ++mDeferrals;
  return true;
}

// Who shows fields of the first one hears of it as he does of changes. What somebody has stopped nobody is to begin again by that.
void DBRelatedSet::TellOfParent() {
  if (IsDeferred() || GetStatus() == kErrorCancelled || !GetFileUser().IsOpen()) return;
  HBSerialKey<9> const row = mParent->GetRowKey();
  mParent->GetTableProxy().NotifyDataChange(kRecordsTouched, &row, nullptr);
}

void DBRelatedSet::TakeDeferredRows() {
  std::shared_ptr<RowSetThread> const setup = std::move(mSetup);
  RowSetThread::Job& work = setup->GetJob();
  if (work.error == 0 && !GetFileUser().IsOpen()) work.error = GetFileUser().WhyClosed();
  SetStatus(work.error);
  if (work.error != 0) {
    mRows->Clear();
    mVersion.clear();
    return;
  }
  if (!(work.parentTable == KUnknown)) {
    mRows->AndRids(*work.rows, GetTableProxy().GetMasterRecList());  // some may have been deleted since
    // However few they are, it took long to find them.
    Keep(std::move(work.version), true);
    RebuildOrderLater();  // its user may have sorted it while it had none
  }
  ResetCursorOffsets();
  if (!work.order || GetRowOrder() != kUnsorted) return;  // its user has sorted it himself
  SortBy(*work.order);
  if (work.sorted) mSorter = setup;
}

std::shared_ptr<DBSortTree> DBRelatedSet::TakeSortedRows(DBAbstractRidList& rows,
                                                         std::string const& version) {
  std::shared_ptr<RowSetThread> const sorter = std::move(mSorter);
  if (!sorter || sorter->GetJob().orderVersion != version) return nullptr;
  RowSetThread::Job& job = sorter->GetJob();
  if (!(*job.order == GetSortSpec())) return nullptr;
  DBTempRidList both(GetFileUser());
  both.AndRids(rows, *job.rows);
  if (both.GetCount() != rows.GetCount() || both.GetCount() != job.rows->GetCount()) return nullptr;
  return std::move(job.sorted);
}

bool DBRelatedSet::WaitForDeferredThread(std::uint32_t milliseconds) {
  if (mSetup && mSetup->WaitFor(milliseconds)) TakeDeferredRows();
  return !mSetup;
}

void DBRelatedSet::StopDeferredSetup(bool terminate, Task* task) {
  std::shared_ptr<RowSetThread> const setup = mSetup;
  if (!setup) return;
  TaskHandler& handler = *setup->GetHandler();
  if (terminate) handler.SetTerminated(true);
  if (task) handler.AddUpdateFunction(task, [task](TaskData const& data) { task->Set(data); });
  while (!setup->WaitFor(TaskHandler::kUpdateInterval)) {
    GetFileUser().GetSession().ProcessFunctions(TaskHandler::kBoth);
    if (task && !task->Continue()) handler.SetTerminated(true);
  }
  if (task) handler.RemoveUpdateFunction(task);
  if (setup == mSetup) TakeDeferredRows();  // a function may have looked at the set
}

std::shared_ptr<TaskHandler> DBRelatedSet::GetDeferredTaskHandler() const {
  return mSetup ? mSetup->GetHandler() : nullptr;
}

// Who accepts a set that isn't done waits as long as his own caller has time for, the others until it is or they cancel.
DBError DBRelatedSet::AwaitSetup(bool accepts) {
  if (accepts) {
    constexpr std::int64_t kLeast = 5;
    constexpr std::int64_t kMost = 50;
    auto const now = std::chrono::duration_cast<std::chrono::milliseconds>(
        std::chrono::steady_clock::now().time_since_epoch());
    std::int64_t const left = static_cast<std::int64_t>(Task::GetTimeout()) - now.count();
    if (!WaitForDeferredThread(static_cast<std::uint32_t>(std::clamp(left, kLeast, kMost))))
      return kErrorWorkDeferred;
    return GetStatus();
  }
  Task task(kSorting, Task::kCancellable, 0, 0);
  task.Begin();
  StopDeferredSetup(false, &task);
  return task.GetError();
}

bool DBRelatedSet::CanCreateRelated() const {
  return mParent->IsValidRowKey() && !mParent->IsFindRequest() && mWay && mWay->CreatesRelated();
}

}  // namespace Velmar
