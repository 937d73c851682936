#include "DBRelatedSet.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBFilterCalc.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "vaultine/records/DBPortalFilter.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

// Below 0F, the keys of both occurrences, that of the record, and two bytes for the repetition, whose first
// bit tells that all records may be seen, when there are many:
//     05  the rows     FE  the version of all that they were found by     09  what functions have given over them
// Sets of a find request lie below its set, under 0F, its number and the key of the other occurrence. An order and a filter of
// their own give sets another last sub-key: the first 8 bytes of a digest.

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
      mParent(parent.MakeCursor()),
      mRows(std::make_unique<Rows>(GetFileUser().GetTempFile())),
      mRepetition(repetition),
      mIsUnrestricted(isUnrestricted) {}

DBRelatedSet::~DBRelatedSet() = default;

DBAbstractRidList& DBRelatedSet::GetRowIdList() const { return *mRows; }

namespace {

// Tells the sets of one parent apart.
HBKey<10> MakeVariant(DBSortSpec const* order, DBFilterCalc const* filter, std::int16_t repetition,
                      bool isUnrestricted) {
  HBInt16Key const common(static_cast<std::uint16_t>(repetition | (isUnrestricted ? 0x8000 : 0)));
  if (!order && !filter) return HBKey<10>(common);
  CRCContext context;
  context.Update(common.GetKeyString(), common.Length() + 1);
  if (order) order->UpdateCRC(context);
  if (filter) filter->UpdateCRC(context);
  HBKey<10> variant(KNull);
  variant.Set(context.Get().GetBytes(), 8);
  return variant;
}

}  // namespace

std::shared_ptr<DBRelatedSet> DBRelatedSet::Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                                   std::int16_t repetition, DBError* error) {
  return Create(parent, related, nullptr, nullptr, repetition, error);
}

std::shared_ptr<DBRelatedSet> DBRelatedSet::Create(DBCursor const& parent, HBSerialKey<5> const& related,
                                                   DBSortSpec const* order, DBFilterCalc const* filter,
                                                   std::int16_t repetition, DBError* error) {
  DBFileUser& fileUser = parent.GetAliasFileUser();
  // Where others have given a match field another type or language, its index has other keys.
  fileUser.FollowSchema();
  bool const isRequest = parent.IsFindRequest();
  bool const isUnrestricted = fileUser.GetAllAccess(parent.GetAccessFlags()) != DBFileUser::kNotAll;
  HBKey<10> const variant = MakeVariant(order, filter, repetition, isUnrestricted);
  HBKey<30> key;
  if (isRequest) {
    key.Concat(parent.GetRowSet()->GetKeyPath(), KJoinResults, parent.GetRowKey(), related, variant);
  } else {
    key.Concat(KJoinResults, parent.GetTableAliasKey(), related, parent.GetRowKey(), variant);
  }
  DBTableProxy& proxy = fileUser.GetTableProxy(related);
  proxy.GetFileUser().FollowSchema();
  auto set = std::dynamic_pointer_cast<DBRelatedSet>(proxy.FindRowSet(fileUser, key));
  if (!set) {
    set.reset(new DBRelatedSet(parent, related, key, repetition, isUnrestricted));
    if (order) set->mOwnOrder = *order;
    if (filter) set->mFilter = std::make_unique<DBFilterCalc>(*filter);
    proxy.AddRowSet(set);
  }
  // The record as it is now decides, whenever its cursor has read it.
  bool const isOutdated = !isRequest && static_cast<DBRecordCursor const&>(parent).IsOutdated();
  DBError const result = isOutdated ? set->Refresh() : set->Refresh(parent, false);
  if (error) *error = result;
  return set;
}

DBError DBRelatedSet::Refresh(bool force) { return Refresh(*mParent->MakeCursor(), force); }

// Of all that decides about the rows. Empty when that can't be told.
std::string DBRelatedSet::GetVersion(DBCursor const& parent) const {
  std::string version = mWay && !mFilter ? mWay->GetVersion(GetFileUser()) : std::string();
  if (version.empty() || !parent.IsFindRequest()) return version;
  std::uint64_t const changes = parent.GetModCount();
  return version.append(reinterpret_cast<char const*>(&changes), sizeof changes);
}

DBError DBRelatedSet::Refresh(DBCursor const& parent, bool force) {
  DBError const status = GetTableProxy().GetStatus();
  if (status != 0) return status;
  std::shared_ptr<DBRelationWay const> const former = std::move(mWay);  // until the new one is there
  mWay = DBRelationWay::Find(GetFileUser(), parent.GetTableAliasKey(), GetTableKey());
  std::string version = GetVersion(parent);
  if (!force && !version.empty() && version == mVersion) return 0;
  mVersion.clear();
  if (!force && LoadRows(version)) {
    SortByRelation();
    return 0;
  }
  DBError error = !sFinder ? kErrorNotPossible
                  : mWay   ? sFinder(*this, parent, *mRows)
                           : DBError(kErrorNoRelationship);
  if (error == 0 && mFilter) error = ApplyClientOnlyFilterCalc(parent);
  SetStatus(error);
  // What was found by half must not pass for the whole.
  if (error != 0) {
    mRows->Clear();
    ClearOrder();
    return error;
  }
  if (!version.empty() && IsLimitedByOthers()) version.clear();
  mVersion = version;
  if (!version.empty() && mRows->GetCount() > kFew) {
    StoreRows();
    sHasLargeSets = true;
    GetPosition().Delete(KSummary);
    GetPosition().Put(KModified, version.data(), static_cast<std::uint32_t>(version.size()));
    mWay->hasStoredRows = true;
  }
  SortByRelation();
  return 0;
}

// One that can't be evaluated hides its record. Among many, an index may tell which ones are worth asking about.
DBError DBRelatedSet::ApplyClientOnlyFilterCalc(DBCursor const& parent) {
  Task task(0, Task::kCancellable, 0, 0);
  task.Begin();
  DBRecordCursor record(GetFileUser(), GetTableKey());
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
    bool const isAdmitted = mFilter->Solve(*value, &first, &second) == 0 && !value->IsEmpty() &&
                            (value->GetNativeType() == kDataContainer ||
                             (!value->GetAsNumber().IsNaN() && !value->GetAsNumber().IsZero()));
    if (!isAdmitted) hidden.Add(row);
  }
  mRows->PruneRids(hidden);
  return 0;
}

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
    return !filter.IsOptimizable();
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
  mVersion = version;
  SetStatus(0);
  return true;
}

// Unless the set has an order of its own, the last relationship on the way says in which one its records stand. They are sorted when somebody asks for
// the first one.
void DBRelatedSet::SortByRelation() {
  DBSortSpec const* const order = mOwnOrder ? &*mOwnOrder : mWay->GetOrder();
  if (order && !order->IsEmpty()) {
    SortLater(*order);
  } else {
    ClearOrder();
  }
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
}

void DBRelatedSet::AddRow(DBRow const& row) {
  DBRowSet::AddRow(row);
  ResetCursorOffsets();
}

bool DBRelatedSet::CanCreateRelated() const {
  return mParent->IsValidRowKey() && !mParent->IsFindRequest() && mWay && mWay->CreatesRelated();
}

}  // namespace Velmar
