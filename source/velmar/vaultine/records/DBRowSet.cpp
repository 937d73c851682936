#include "DBRowSet.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

#include "DBCursor.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "support/Task.h"
#include "vaultine/calc/DBFieldSources.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/records/SteadyValues.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBRelationWay.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// The node of a set, in the temporary file or wherever it was saved:
//   03  the row on which its user stands, as a key
//   05  its rows     02  their order, 1 byte     0A  by what they are sorted     FF  nothing: it has all rows
//   04  its table, or the occurrence that tells which file's table has this number; its order names fields as that one's. Nothing for
//       external ones
//   FB  of a found set: the choice of its records, 4 bytes; see DBResultSet::GetChoice

namespace {

constexpr HBKey<2> kDefaultRow(0x03);
constexpr std::uint16_t kKeepsOrder = 1;  // a flag of sort specifications
std::atomic<std::uint32_t> sLastUnique{0};
std::mutex sNextKeyMutex;

// The order then depends on all values of the groups.
bool HasSummaries(DBSortSpec const& spec) {
  return std::any_of(spec.GetEntries().begin(), spec.GetEntries().end(), DBSortTree::HasSummary);
}

// An order for another occurrence of its table: fields that were those of the records themselves still are.
void RenameOwnFields(DBSortSpec& spec, DBFileUser const& fileUser, HBSerialKey<5> const& from,
                     HBSerialKey<5> const& to) {
  auto const rename = [&](DBFieldSpec field) {
    if (field.HasSpec() && DBSortKeys::AreOwn(fileUser, field.GetTableKey(), from)) field.SetTableKey(to);
    return field;
  };
  if (from == to) return;
  for (DBSortSpec::Entry& entry : spec.GetEntries()) {
    entry.SetFieldSpec(rename(entry.GetFieldSpec()));
    entry.SetSummarySpec(rename(entry.GetSummarySpec()));
  }
}

// The next number that no set below the node has.
void AppendNextKey(HBFile* file, HBKey<30>& path) {
  std::lock_guard const lock(sNextKeyMutex);
  HBPosition sets;
  sets.SetAnchor(file, path);
  HBSerialKey<5> last = KBegin;
  sets.Get(KSerNum, last);
  do last.IncrementSerialKey(1);
  while (sets.NodeExists(last));
  sets.Put(KSerNum, last);
  path.Append(last);
}

// Tells whether anything has changed of which a value is made.
class Sources : public DBFieldSources {
public:
  using DBFieldSources::DBFieldSources;
  // Compared for equality only. A variable that only a text names may be any, and scripts count with some while they read each group.
  std::string CountChanges() {
    std::string changes;
    for (std::size_t i = 0; i < mFields.size(); ++i) {
      DBTableProxy& proxy = mFields[i].first->GetTableProxy(mFields[i].second.GetTableKey());
      DBField const field(proxy.GetFieldCatalog(), mFields[i].second.GetFieldKey());
      if (field.HasOptions(DBField::kGlobal)) {
        // With its length: "Ann Lee" and "Bo" are others than "Ann" and "Lee Bo".
        std::string const value = GetGlobal(proxy, mFields[i], field);
        changes += ' ' + std::to_string(value.size()) + ' ' + value;
      }
      if (!field.HasOptions(DBField::kUnstored)) continue;
      FollowWays(field, changes);
      FollowFormula(field);
    }
    return changes + GetVariables();
  }

private:
  // Their values: others may change with each group that somebody reads.
  static constexpr std::uint32_t kShortText = 1000;
  static std::string GetGlobal(DBTableProxy& proxy, std::pair<DBFileUser*, DBFieldSpec> const& place,
                               DBField const& field) {
    DBTempDataPtr value;
    bool const isShort =
        field.GetMaxRepetitions() == 1 &&
        DBRecordCursor(*place.first, place.second.GetTableKey()).GetData(*value, place.second, field) == 0 &&
        value->GetAsText().GetLength() <= kShortText;
    return isShort ? value->GetAsText().AsUnistring().ToUTF8() : std::to_string(proxy.CountGlobalChanges());
  }
};

}  // namespace

DBRowSet::DBRowSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
                   HBAbstractKey const& key, RowSetKeyType type)
    : mStatus(proxy.GetStatus()),
      mOwner(fileUser.weak_from_this().lock()),
      mTableOwner(proxy.GetFileUser().weak_from_this().lock()),
      mFileUser(fileUser),
      mTable(table),
      mProxy(proxy),
      mKeyPath(key) {
  // Whoever looks for a table without its host finds none, and another session may have found him since.
  if (mStatus == kErrorNoTable && fileUser.IsRemote() && fileUser.GetTableProxy(table).GetStatus() == 0)
    mStatus = kErrorHostLost;
  if (mStatus != 0) return;
  if (type == kNextKey) AppendNextKey(fileUser.GetTempFile(), mKeyPath);
  if (type == kUniqueKey) {
    std::uint32_t const number = sLastUnique.fetch_add(1, std::memory_order_relaxed) + 1;
    unsigned char const bytes[] = {0xFF, static_cast<unsigned char>(number >> 16),
                                   static_cast<unsigned char>(number >> 8),
                                   static_cast<unsigned char>(number)};
    mKeyPath.Append(bytes, sizeof bytes);
  }
  if (type == kGivenKey) LoadOrder();
}

// The orders go first: they have cursors on the set.
DBRowSet::~DBRowSet() { RebuildOrderLater(); }

HBPosition& DBRowSet::GetPosition() {
  if (!mPosition.IsValid(true)) mPosition.SetAnchor(mFileUser.GetTempFile(), mKeyPath);
  return mPosition;
}

bool DBRowSet::FindPosition() {
  return mPosition.IsValid(true) || mPosition.GetAnchor(mFileUser.GetTempFile(), mKeyPath);
}

DBAbstractRidList& DBRowSet::GetRowIdList() const { return mProxy.GetShownRecList(); }

// The list of all rows is that of the table, for everybody.
void DBRowSet::AddRow(DBRow const& row) {
  if (!IsMasterSet()) GetOwnRowIdList().Add(row.GetKey());
  AppendToOrder(row.GetKey());
  ResetCursorOffsets();
}

void DBRowSet::AddRow(DBRow const& row, DBRow const& place) {
  if (!IsMasterSet()) GetOwnRowIdList().Add(row.GetKey());
  bool const isPlaced = mSortTree && place.IsKnownKey() && !mSortedRows->IsSet(row.GetKey());
  std::int64_t const before = isPlaced ? mSortTree->Find(place.GetKey()) : 0;
  if (before != 0) {
    PlaceInOrder(row.GetKey(), before + 1);
  } else {
    AppendToOrder(row.GetKey());
  }
  ResetCursorOffsets(before);
}

HBSerialKey<5> DBRowSet::GetSetKey() const {
  HBKey<30> key;
  mKeyPath.ExtractLast(key);
  return HBSerialKey<5>(key);
}

bool DBRowSet::HasAnyRowData() {
  std::unique_ptr<DBCursor> const cursor = MakeCursor();
  while (cursor->GetNext()) {
    if (!cursor->IsEmpty()) return true;
  }
  return false;
}

HBSerialKey<9> DBRowSet::GetDefaultRowKey() const {
  HBSerialKey<9> row;
  HBPosition position;
  bool const isThere = position.GetAnchor(mFileUser.GetTempFile(), mKeyPath) &&
                       position.Get(kDefaultRow, row) != HBPosition::kNoNode;
  return isThere ? row : HBSerialKey<9>(KUnknown);
}

void DBRowSet::SetDefaultRowKey(HBSerialKey<9> const& row) { GetPosition().Put(kDefaultRow, row); }

bool DBRowSet::RemoveRow(DBRow const& row) {
  if (IsMasterSet()) return false;
  bool const was = GetOwnRowIdList().Remove(row.GetKey());
  std::int64_t const place = RemoveFromOrder(row.GetKey());
  ResetCursorOffsets(place != 0 ? place : row.GetOffset());
  return was;
}

// --- Order -------------------------------------------------------------------------------------------------

void DBRowSet::SetRowOrder(RowOrder order) {
  mOrder = order;
  StoreOrder();
}

void DBRowSet::StoreOrder() {
  if (mOrder != kUnsorted) mSortSpec.Write(GetPosition(), KSortOrder);
  if (!mProxy.IsForeignTable()) GetPosition().Put(KAlias, mTable);
  GetPosition().PutSwapped(KStatus, static_cast<std::uint8_t>(mOrder));
}

DBError DBRowSet::Sort(DBSortSpec const& spec) {
  if (mStatus != 0) return mStatus;
  BecomePrivate();
  ClearOrder();
  if (spec.IsEmpty()) return 0;
  mProxy.GetFileUser().FollowSchema();  // a field may have another type or language by now
  SortLater(spec);
  return Resort();
}

void DBRowSet::SortLater(DBSortSpec const& spec) {
  RebuildOrderLater();
  mSortSpec = spec;
  for (DBSortSpec::Entry& entry : mSortSpec.GetEntries()) {
    DBFieldSpec field = entry.GetFieldSpec();
    if (!field.HasSpec()) field.SetTableKey(mTable);
    entry.SetFieldSpec(field);
  }
  SetRowOrder(kSorted);
  ResetCursorOffsets();
}

DBError DBRowSet::Resort() {
  DBError const error = SortRows();
  if (error != 0) {
    ClearOrder();
    mNeedsResort = true;
  }
  return error;
}

// Whoever hears how far it is may ask for another order. He was told that the set has it, and so it is made next.
DBError DBRowSet::SortRows() {
  DBError error;
  DBSortSpec spec;
  do {
    if (mOrder == kUnsorted || IsSorting()) return error;
    spec = mSortSpec;
    error = SortRows(spec);
  } while (!(mSortSpec == spec));
  return error;
}

DBError DBRowSet::SortRows(DBSortSpec const& spec) {
  RebuildOrderLater();
  if (DBDataSource* const source = mProxy.GetForeignDataSource())
    source->EnableDataFetch(mProxy.GetTableKey(), true);
  struct Sorting {
    ~Sorting() {  // whoever asks after an exception has it done anew
      if (std::exchange(set.mIsSorting, false)) set.RebuildOrderLater();
    }
    DBRowSet& set;
  } const sorting{*this};
  mIsSorting = true;
  mNeedsResort = false;
  DBError error = IsMasterSet() ? mProxy.NumberRecords() : DBError();
  mSortVersion = GetOrderVersion();
  Task task(kSorting, Task::kCancellable, 0, 0);
  auto rows = std::make_unique<DBTempRidList>(mFileUser);
  rows->Copy(GetRowIdList());
  std::shared_ptr<DBSortTree> sorted = TakeSortedRows(*rows, mSortVersion);
  if (error == 0 && mProxy.IsForeignTable()) {  // what its source doesn't give has no place in the order
    DBTempRidList wanted(mFileUser);
    wanted.Copy(*rows);
    error = mProxy.LoadRecords(wanted);
    if (error == 0) error = GetLoss(mProxy);
    // Which ones others have deleted or made since they were counted shows only now.
    rows->Copy(GetRowIdList());
    rows->AndRids(mProxy.GetMasterRecList());
  }
  if (!sorted && error == 0) {
    sorted = std::make_shared<DBSortTree>(*this, spec);
    bool const isSorted = DBSortTree::sAskHost && mProxy.GetFileUser().IsRemote() &&
                          DBSortTree::sAskHost(*this, *rows, spec, *sorted, error);
    if (!isSorted) error = sorted->Build(*rows, task);
  }
  // A disk that fails has closed it, and everything in it reads as empty.
  if (error == 0 && !mFileUser.GetTempFile()->IsOpen()) error = kErrorReadWrite;
  for (DBSortSpec::Entry const& entry : spec.GetEntries()) {  // and what a lost host had
    DBFileUser const& owner = mFileUser.GetTableProxy(entry.GetFieldSpec().GetTableKey()).GetFileUser();
    if (error == 0 && owner.GetMainFile() && !owner.IsOpen()) error = owner.WhyClosed();
  }
  if (error == 0 && mSortSpec == spec) {
    mSortTree = std::move(sorted);
    mSortedRows = std::move(rows);
    mMisplacedRows = std::make_unique<DBTempRidList>(mFileUser);
    if (mOrder == kPartlySorted) SetRowOrder(kSorted);
    ResetCursorOffsets();  // sums of groups are known by places of the former order
    error = mSortTree->SortGroups(spec, task);
  }
  mIsSorting = false;
  if (error != 0 || !(mSortSpec == spec)) {
    RebuildOrderLater();
    ResetCursorOffsets();
    return error;
  }
  if (mIsOutdated) {  // a formula, or whoever hears how far it is, has changed the rows; mostly he has found the same anew
    DBTempRidList both(mFileUser);
    both.AndRids(*mSortedRows, GetRowIdList());
    std::int64_t const count = both.GetCount();
    mIsOutdated = count != mSortedRows->GetCount() || count != GetRowIdList().GetCount();
  }
  ResetCursorOffsets();
  return 0;
}

void DBRowSet::ResortRow(HBSerialKey<9> const& row) {
  if (!mSortTree || !mSortedRows->IsSet(row)) return;
  if (HasSummaries(mSortSpec)) return static_cast<void>(Resort());
  mSortTree->Remove(row);
  mSortTree->Add(row);
  mMisplacedRows->Remove(row);
  CheckOrder();
  ResetCursorOffsets();
}

// Rows that were taken out to be placed anew may have left the set, or come back to it, meanwhile.
void DBRowSet::CheckOrder() { mIsOutdated = mIsOutdated || mSortTree->GetCount() != mSortedRows->GetCount(); }

void DBRowSet::NoteMisplaced(HBSerialKey<9> const& row) {
  if (mSortTree && mSortedRows->IsSet(row)) mMisplacedRows->Add(row);
}

void DBRowSet::NoteAdded(HBSerialKey<9> const& row) {
  NoteMisplaced(row);
  if (mOrder == kSorted && mSortSpec.HasFlags(kKeepsOrder)) SetRowOrder(kPartlySorted);
}

void DBRowSet::FlushSummary(HBSerialKey<9> const* row, HBSerialKey<5> const* /*field*/) {
  if (row) NoteMisplaced(*row);
}

bool DBRowSet::AdjustOrder(std::uint32_t change, HBSerialKey<5> const& table, HBSerialKey<9> const* row,
                           DBAbstractRidList* rows, DBFieldSpec const* field) {
  constexpr std::uint32_t kValuesChanged = 0x300;
  bool const isOwn = table == mTable || table == mProxy.GetTableKey();
  if (mOrder != kSorted || !(change & kValuesChanged)) return false;
  // Who tells of a change names the table itself, perhaps that of another file, and the order names occurrences of it.
  auto const isChanged = [&](DBFieldSpec const& by) {
    if (!by.HasSpec() || (field && !(by.GetFieldKey() == field->GetFieldKey()))) return false;
    DBTableProxy const& proxy = mFileUser.GetTableProxy(by.GetTableKey());
    return (isOwn && &proxy == &mProxy) || &proxy == &mFileUser.GetTableProxy(table);
  };
  // With another match value a record leads to other values of a related field. What others change comes without its fields: mostly it is
  // something else, and to sort all anew with each of their commits would take long.
  auto const isOnWay = [&](DBFieldSpec const& by) {
    if (!field || DBSortKeys::AreOwn(mFileUser, by.GetTableKey(), mTable)) return false;
    auto const way = DBRelationWay::Find(mFileUser, mTable, by.GetTableKey());
    return way && std::any_of(way->GetSteps().begin(), way->GetSteps().end(), [&](auto const& step) {
             return std::any_of(step.fields.begin(), step.fields.end(), isChanged);
           });
  };
  auto const& entries = mSortSpec.GetEntries();
  bool const isSortedBy = std::any_of(entries.begin(), entries.end(), [&](DBSortSpec::Entry const& entry) {
    return isChanged(entry.GetFieldSpec()) || isChanged(entry.GetSummarySpec()) ||
           isOnWay(entry.GetFieldSpec());
  });
  bool const bySummaries = isOwn && HasSummaries(mSortSpec);
  if (!isSortedBy && (field ? !bySummaries : !isOwn)) return false;
  if (mSortSpec.HasFlags(kKeepsOrder)) {
    if (isOwn && row && !HasRow(*row)) return false;
    SetRowOrder(kPartlySorted);
    return true;
  }
  if (!mSortTree) {  // it will be made of what the records are then, unless they are being read for it
    mNeedsResort = mNeedsResort || mIsSorting;
    return true;
  }
  bool const byRelated = std::any_of(entries.begin(), entries.end(), [&](DBSortSpec::Entry const& entry) {
    DBFieldSpec const& by = entry.GetFieldSpec();
    return !DBSortKeys::AreOwn(mFileUser, by.GetTableKey(), mTable) && isChanged(by);
  });
  if (!isOwn || byRelated || bySummaries || (!row && !rows)) {
    // Any row may be related to those of another table, or to others of its own. Sums of groups are known by places of the former
    // order. A global value, which is counted nowhere, may have changed once more.
    if (!std::exchange(mNeedsResort, true) || (!row && !rows)) ResetCursorOffsets();
    return true;
  }
  if (row) {
    NoteMisplaced(*row);
    return mSortedRows->IsSet(*row);
  }
  DBTempRidList changed(mFileUser);
  changed.AndRids(*rows, *mSortedRows);
  mMisplacedRows->OrRids(changed);
  return !changed.IsClear();
}

bool DBRowSet::UpdateOrder() {
  constexpr std::int64_t kFew = 50;        // each is searched for
  constexpr std::size_t kMost = 2 * kFew;  // with those beside them
  FollowList();
  if (mOrder != kSorted || !mSortTree || (!mNeedsResort && mMisplacedRows->IsClear())) return false;
  if (mNeedsResort || mMisplacedRows->GetCount() > kFew || HasSummaries(mSortSpec)) {
    static_cast<void>(Resort());  // an error leaves the set unsorted, which its order tells
    return true;
  }
  // All of them go first: the others are in order, and so places among them can be searched for.
  std::vector<HBSerialKey<9>> rows;
  {
    DBRidListIter misplaced(*mMisplacedRows);  // sorting anew ends the list
    for (HBSerialKey<9> row; misplaced.NextRid(row);) rows.push_back(row);
  }
  std::set<HBSerialKey<9>> gone;
  auto const remove = [&](HBSerialKey<9> const& row) {
    return gone.insert(row).second ? mSortTree->Remove(row) : 0;
  };
  for (HBSerialKey<9> const& row : rows) {
    // Others may stand beside it instead of where they belong: they were placed when it had changed and the set hadn't heard of that.
    HBSerialKey<9> before;
    HBSerialKey<9> behind;
    for (std::int64_t place = remove(row);
         gone.size() <= kMost && mSortTree->GetExchanged(place, before, behind); --place) {
      remove(behind);
      remove(before);
    }
  }
  for (HBSerialKey<9> const& row : gone) mSortTree->Add(row);
  mMisplacedRows->Clear();
  CheckOrder();
  ResetCursorOffsets();
  // Somebody has changed them all: one by one they would take minutes, and some would find no place among the others.
  if (gone.size() > kMost) static_cast<void>(Resort());
  return true;
}

void DBRowSet::ClearOrder() {
  RebuildOrderLater();
  if (mOrder != kUnsorted) SetRowOrder(kUnsorted);
  mNeedsResort = false;
  ResetCursorOffsets();
}

DBError DBRowSet::MakeOrder() {
  FollowList();
  if (mIsOutdated) RebuildOrderLater();
  return mSortTree ? DBError() : SortRows();
}

// Whoever walks the rows asks with each step: what somebody has stopped none of these is to begin again.
DBSortTree* DBRowSet::GetSortTree() {
  FollowList();
  if (mIsOutdated) RebuildOrderLater();
  if (!mSortTree) static_cast<void>(Resort());
  return mOrder == kUnsorted ? nullptr : mSortTree.get();
}

bool DBRowSet::IsSorting() const noexcept {
  return mIsSorting || mIsSortingValues || (mSortTree && mSortTree->IsInUse());
}

// Where they stand by stored values of their own it doesn't matter what else their user changes.
static std::uint64_t CountRowChanges(DBRowSet const& set) {
  DBTableProxy& table = set.GetTableProxy();
  std::set<HBSerialKey<5>> fields;
  for (DBSortSpec::Entry const& entry : set.GetSortSpec().GetEntries()) {
    DBFieldSpec const& by = entry.GetFieldSpec();
    if (!DBSortKeys::AreOwn(set.GetFileUser(), by.GetTableKey(), set.GetTableKey()) ||
        !DBRowReader::IsStored(DBField(table.GetFieldCatalog(), by.GetFieldKey())) ||
        DBSortTree::HasSummary(entry) || !entry.GetValueListKey().IsEmpty())
      return table.GetDataVersion();
    fields.insert(by.GetFieldKey());
  }
  bool const seesAll =
      DBAccess(table.GetFileUser(), table.GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
      DBAccess::kAllRows;
  return table.GetDataVersion() - (seesAll ? SteadyValues::CountOthers(table, fields) : 0);
}

// All by which the rows are sorted, as far as its changes are counted.
std::string DBRowSet::GetOrderVersion() const {
  std::string version = std::to_string(CountRowChanges(*this));
  version += ' ' + std::to_string(mFileUser.GetLocalSchemaVersion());
  for (DBSortSpec::Entry const& entry : mSortSpec.GetEntries()) {
    version += Sources(mFileUser, entry.GetFieldSpec()).CountChanges();
    HBSerialKey<5> const& table = entry.GetFieldSpec().GetTableKey();
    if (DBSortKeys::AreOwn(mFileUser, table, mTable)) continue;
    if (auto const way = DBRelationWay::Find(mFileUser, mTable, table))
      version += way->CountChanges(mFileUser);
  }
  return version;
}

bool DBRowSet::MaySortByVariables() const {
  auto const& entries = mSortSpec.GetEntries();
  return std::any_of(entries.begin(), entries.end(), [&](DBSortSpec::Entry const& entry) {
    return DBFieldSources(mFileUser, entry.GetFieldSpec()).MayReadVariables();
  });
}

std::shared_ptr<DBSortTree const> DBRowSet::GetOrderOfValues() {
  if (!GetSortTree()) return nullptr;
  if (mIsSorting) return mSortTree;  // which is new; else it is made anew with every commit of others
  std::string version = GetOrderVersion();
  if (version == mSortVersion && !mNeedsResort && mMisplacedRows->IsClear()) return mSortTree;
  version += ' ' + std::to_string(mRowChanges);
  if (mValuesOrder && version == mValuesVersion) return mValuesOrder;
  if (std::exchange(mIsSortingValues, true)) return nullptr;  // a value by which they are sorted asks for it
  struct Sorting {
    ~Sorting() { isUnderWay = false; }
    bool& isUnderWay;
  } const sorting{mIsSortingValues};
  auto sorted = std::make_shared<DBSortTree>(*this, mSortSpec);
  Task task(kSorting, Task::kCancellable, 0, 0);
  DBTempRidList rows(mFileUser);  // also those of which the set hasn't heard yet
  rows.Copy(GetRowIdList());
  if (sorted->Build(rows, task) != 0) return nullptr;
  mValuesOrder = std::move(sorted);
  mValuesVersion = std::move(version);
  return mValuesOrder;
}

void DBRowSet::LoadOrder() {
  RebuildOrderLater();
  std::uint8_t order = kUnsorted;
  if (FindPosition()) mPosition.GetSwapped(KStatus, order);
  mSortSpec = DBSortSpec();
  mOrder = order != kUnsorted && mSortSpec.Read(mPosition, KSortOrder) ? kSorted : kUnsorted;
  HBSerialKey<5> former;
  if (mOrder != kUnsorted && mPosition.Get(KAlias, former) != HBPosition::kNoNode)
    RenameOwnFields(mSortSpec, mFileUser, former, mTable);
}

void DBRowSet::CopyOrder(DBRowSet const& other) {
  ClearOrder();
  if (other.mOrder == kUnsorted || &other.mFileUser != &mFileUser) return;
  DBSortSpec spec = other.mSortSpec;
  RenameOwnFields(spec, mFileUser, other.mTable, mTable);
  SortLater(spec);
}

// The order may have been made after the row, but before the message of it.
void DBRowSet::AppendToOrder(HBSerialKey<9> const& row) {
  mIsOutdated = mIsOutdated || mIsSorting;
  if (!mSortTree || mSortedRows->IsSet(row)) return;
  PlaceInOrder(row, FindFormerPlace(row));
}

// A formula by which it is sorted, or whoever hears how far that is, may give the row up, or have it placed already.
void DBRowSet::PlaceInOrder(HBSerialKey<9> const& row, std::int64_t place) {
  mSortTree->AddAt(row, place);
  if (mSortedRows->IsSet(row)) return static_cast<void>(mSortTree->Remove(row));
  mSortedRows->Add(row);
  NoteAdded(row);
  if (!HasRow(row)) RemoveFromOrder(row);
}

void DBRowSet::AppendRestToOrder() {
  mIsOutdated = mIsOutdated || mIsSorting;
  if (!mSortTree) return;
  DBTempRidList rest(mFileUser);
  rest.DiffRids(GetRowIdList(), *mSortedRows);
  if (rest.IsClear()) return;
  DBRidListIter added(rest);
  for (HBSerialKey<9> row; added.NextRid(row);) AppendToOrder(row);
  ResetCursorOffsets();
}

std::int64_t DBRowSet::RemoveFromOrder(HBSerialKey<9> const& row) {
  mIsOutdated = mIsOutdated || mIsSorting;
  if (!mSortTree || !mSortedRows->Remove(row)) return 0;
  mMisplacedRows->Remove(row);
  if (HasSummaries(mSortSpec)) mNeedsResort = true;  // what is left of its group comes to another sum
  std::int64_t const place = mSortTree->Remove(row);
  HBSerialKey<9> before = KBegin;
  if (HBSerialKey<9> behind; mSortTree->GetExchanged(place, before, behind)) {  // see UpdateOrder
    NoteMisplaced(before);
    NoteMisplaced(behind);
  }
  mSortTree->GetRow(place - 1, before);
  MoveCursors(row, before);
  return place;
}

// Each is searched for, unless there are many of them.
void DBRowSet::RemoveFromOrder(DBAbstractRidList& rows) {
  constexpr std::int64_t kFew = 50;
  mIsOutdated = mIsOutdated || mIsSorting;
  if (!mSortTree) return;
  DBTempRidList gone(mFileUser);
  gone.AndRids(rows, *mSortedRows);
  if (gone.GetCount() <= kFew) {
    DBRidListIter removed(gone);
    for (HBSerialKey<9> row; removed.NextRid(row);) {
      if (!HasRow(row)) RemoveFromOrder(row);  // or somebody has given its deletion up meanwhile
    }
    return;
  }
  std::vector<HBSerialKey<9>> stoodOn;
  {
    std::lock_guard const lock(mCursorsMutex);
    for (DBCursor const* const cursor : mCursors) {
      stoodOn.push_back(cursor->GetRowKey());
      stoodOn.push_back(cursor->GetOrderedRowKey());
    }
  }
  for (HBSerialKey<9> const& row : stoodOn) {
    if (!gone.IsSet(row)) continue;
    std::int64_t place = mSortTree->Find(row);
    HBSerialKey<9> before;
    bool isThere = false;
    do isThere = mSortTree->GetRow(--place, before);
    while (isThere && gone.IsSet(before));
    MoveCursors(row, isThere ? before : HBSerialKey<9>(KBegin));
  }
  gone.PruneRids(GetRowIdList());
  // Whoever sorts counts on his places. Where all go, nobody is on his way, and they may come back.
  if (IsSorting() || gone.GetCount() == mSortedRows->GetCount()) return RebuildOrderLater();
  mSortedRows->PruneRids(gone);
  mMisplacedRows->PruneRids(gone);
  if (HasSummaries(mSortSpec)) mNeedsResort = true;
  mSortTree->Remove(gone);
}

void DBRowSet::NoteListChange() {
  mListHasChanged = true;
  mIsOutdated = mIsOutdated || mIsSorting;
  ResetCursorOffsets();
}

// Who walks the rows and takes some out of the list goes on behind these.
void DBRowSet::FollowList() {
  if (!mListHasChanged) return;  // several threads may read the set
  mListHasChanged = false;
  if (!mSortTree) return;
  DBTempRidList gone(mFileUser);
  gone.DiffRids(*mSortedRows, GetRowIdList());
  if (!gone.IsClear()) RemoveFromOrder(gone);
  AppendRestToOrder();
}

void DBRowSet::RebuildOrderLater() noexcept {
  mValuesOrder.reset();
  mIsOutdated = IsSorting();
  if (!mIsOutdated) mSortTree.reset();
}

// --- Stored sets -------------------------------------------------------------------------------------------

void DBRowSet::FlushToDisk() { GetRowIdList().Flush(false); }

void DBRowSet::SaveSet(HBPosition& position, HBAbstractKey const& key) {
  if (mStatus != 0) {
    position.Delete(key);
    return;
  }
  FlushToDisk();
  position.CopyFrom(GetPosition(), KNull, key, 0, nullptr);
}

void DBRowSet::LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder) {
  if (mStatus != 0) return;
  HBPosition(mFileUser.GetTempFile(), KNull).CopyFrom(position, key, mKeyPath, 0, nullptr);
  mPosition.SetAnchor(mFileUser.GetTempFile(), mKeyPath);
  if (resetOrder) {
    mPosition.Delete(KSortOrder);
    mPosition.Delete(KSorted);
  }
  LoadOrder();
  ResetCursorOffsets();
}

void DBRowSet::FilterRows() {
  RebuildOrderLater();
  ResetCursorOffsets();
}

// --- Cursors -----------------------------------------------------------------------------------------------

void DBRowSet::AddCursor(DBCursor& cursor) {
  std::lock_guard const lock(mCursorsMutex);
  mCursors.push_back(&cursor);
}

void DBRowSet::RemoveCursor(DBCursor& cursor) {
  std::lock_guard const lock(mCursorsMutex);
  std::erase(mCursors, &cursor);
}

bool DBRowSet::IsWalked(std::uint16_t except) {
  std::lock_guard const lock(mCursorsMutex);
  return std::any_of(mCursors.begin(), mCursors.end(), [except](DBCursor const* cursor) {
    return cursor->IsValidRowKey() && !(cursor->GetAccessFlags() & except);
  });
}

// Who stands on a row that leaves the order goes on behind another one, also when the rest is sorted anew. It may have left before and
// come back, and then stand elsewhere.
void DBRowSet::MoveCursors(HBSerialKey<9> const& from, HBSerialKey<9> const& behind) {
  std::lock_guard const lock(mCursorsMutex);
  for (DBCursor* const cursor : mCursors) {
    if (cursor->GetRowKey() == from || cursor->GetOrderedRowKey() == from) cursor->GoOnBehind(behind);
  }
}

// Of a row that comes back, since its deletion was given up, while somebody still stands where it was. Others come to the end.
std::int64_t DBRowSet::FindFormerPlace(HBSerialKey<9> const& row) {
  HBSerialKey<9> before = row;
  {
    std::lock_guard const lock(mCursorsMutex);
    for (DBCursor const* const cursor : mCursors) {
      if (cursor->GetRowKey() == row && before == row) before = cursor->GetOrderedRowKey();
    }
  }
  return before == row ? mSortTree->GetCount() + 1 : before == KBegin ? 1 : mSortTree->Find(before) + 1;
}

void DBRowSet::LeaveRows(std::uint64_t first, std::uint64_t last) {
  auto const isLeft = [&](HBSerialKey<9> const& row) {
    DBHeldRow const* const held = mProxy.FindWorkingValues(row);
    return row.GetValue() >= first && row.GetValue() <= last && !(held && held->state == DBTransaction::kNew);
  };
  if (IsMasterSet()) {
    PruneRow(KAll);  // the order alone: the list is right
  } else {
    DBTempRidList left(mFileUser);
    DBRidListIter each(GetRowIdList());
    if (first > 1) each.GotoRid(HBSerialKey<9>(first - 1));
    for (HBSerialKey<9> row; each.NextRid(row) && row.GetValue() <= last;) {
      if (isLeft(row)) left.Add(row);
    }
    PruneRows(left);
  }
  std::lock_guard const lock(mCursorsMutex);
  for (DBCursor* const cursor : mCursors) {
    if (cursor->IsValidRowKey() && !cursor->IsFindRequest() && isLeft(cursor->GetRowKey())) cursor->GetEnd();
  }
}

void DBRowSet::ResetCursorOffsets(std::int64_t behind) {
  std::lock_guard const lock(mCursorsMutex);
  ++mRowChanges;
  for (DBCursor* const cursor : mCursors) cursor->ResetOffset(behind);
}

}  // namespace Velmar
