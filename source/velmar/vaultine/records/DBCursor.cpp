#include "DBCursor.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRidList.h"
#include "DBRowSet.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "support/StackObjects.h"

namespace Velmar {

namespace {

constexpr std::int64_t kLastRow = 72'624'976'668'147'839;

bool SetToPlace(DBSortTree const& order, std::int64_t place, DBRow& row) {
  HBSerialKey<9> key;
  bool const found = place > 0 && order.GetRow(place, key);
  if (!found) key = place > 0 ? KEnd : KBegin;
  row.Set(key, found ? place : 0);
  return found;
}

std::int64_t FindPlace(DBSortTree const& order, bool forward, DBRow const& row) {
  if (!row.IsKnownKey()) return row.GetKey() == KEnd ? order.GetCount() + 1 : 0;
  std::int64_t const place = row.GetOffset();
  HBSerialKey<9> there;
  if (place != 0 && order.GetRow(place, there) && there == row.GetKey()) return place;
  if (row.GetPath().IsClear()) return order.Find(row.GetKey());
  // It has left the set, and stood between that one and the next.
  HBSerialKey<9> const before(row.GetPath().GetBinPath());
  return (before == KBegin ? 0 : order.Find(before)) + (forward ? 0 : 1);
}

// To the first row of a later group, or the last one of an earlier.
std::int64_t MoveByGroups(DBSortTree const& order, std::int64_t place, std::int64_t count, int level) {
  std::int64_t const end = order.GetCount() + 1;
  for (; count > 0 && place < end; --count) {
    place = order.GetNextGroup(place, level);
    if (place == 0) place = end;
  }
  for (; count < 0 && place > 0; ++count)
    place = place == end ? end - 1 : order.GetGroupBegin(place, level) - 1;
  return place;
}

bool MoveInOrder(DBSortTree const& order, std::int64_t count, DBRow& row) {
  constexpr std::uint16_t kWholeSet = 0xFFFF;
  std::int64_t const from = FindPlace(order, count > 0, row);
  int const level = row.GetMinLevel();
  std::int64_t const place = level == 0 ? from + count : MoveByGroups(order, from, count, level);
  if (row.GetMaxLevel() == kWholeSet || !row.IsKnownKey()) return SetToPlace(order, place, row);
  std::int64_t const last = order.StayInGroup(from, place, row.GetMaxLevel() + 1);
  return SetToPlace(order, last, row) && last == place;
}

}  // namespace

DBCursor::DBCursor() = default;
DBCursor::~DBCursor() = default;

DBData& DBCursor::GetUtilityBuffer() const {
  if (!mUtilityBuffer) mUtilityBuffer = DBData::GetTempDBData();
  return *mUtilityBuffer;
}

DBFileUser& DBCursor::GetBaseTableFile() const noexcept { return mProxy->GetFileUser(); }
HBSerialKey<5> const& DBCursor::GetBaseTableKey() const noexcept { return mProxy->GetTableKey(); }

bool DBCursor::IsSameBaseTable(HBSerialKey<5> const& table) const {
  return table == mTable || table == GetBaseTableKey() ||
         (IsAliasTableKey(table) && &mAliasFileUser->GetTableProxy(table) == mProxy);
}

bool DBCursor::SetTableAlias(DBFileUser& fileUser, HBSerialKey<5> const& table) const {
  if (&fileUser == mAliasFileUser && table == mTable) return true;
  if (&fileUser.GetTableProxy(table) != mProxy) return false;
  mAliasFileUser = &fileUser;
  mTable = table;
  return true;
}

void DBCursor::SetRowSet(std::shared_ptr<DBRowSet> const& set) {
  if (set == mRowSet) return;
  EndIteration();
  if (mRowSet) {
    mRowSet->RemoveCursor(*this);
    StackObjects::Forget(this);
  }
  mRowSet = set;
  mFlags = 0;
  mRow.Reset();
  if (!mRowSet) return;
  mProxy = &mRowSet->GetTableProxy();
  mFileUser = &mProxy->GetFileUser();
  mAliasFileUser = &mRowSet->GetFileUser();
  mTable = mRowSet->GetTableKey();
  mRowSet->AddCursor(*this);
  StackObjects::Note(this);
}

void DBCursor::GoOnBehind(HBSerialKey<9> const& row) {
  DBMetaTree::Path path;
  path.SetBinPath(row);
  mRow.Set(mRow.GetKey(), 0, path);
}

void DBCursor::Disassociate() {
  GetBegin();
  SetRowSet(nullptr);
}

bool DBCursor::IsAutoEntryEnabled(HBSerialKey<5> const* field) const noexcept {
  if (!field || !mEnteredFields) return mEntersData;
  return std::find(mEnteredFields->begin(), mEnteredFields->end(), *field) != mEnteredFields->end();
}

void DBCursor::SetAutoEntryEnabled(bool on, std::vector<HBSerialKey<5>> const* fields) {
  mEntersData = on;
  if (fields) mEnteredFields = std::make_shared<std::vector<HBSerialKey<5>> const>(*fields);
}

void DBCursor::Set(HBSerialKey<9> const& row) {
  if (row == mRow.GetKey()) return;
  ResetState();
  mRow.Set(row, 0);
  if (mIterator) mIterator->GotoRid(row);
}

bool DBCursor::Get(std::int64_t offset) {
  ResetState();
  if (!mRowSet) return false;
  if (mRowSet->HasOwnOrder()) {
    mRow.Set(KBegin, 0);
    return mRowSet->MoveRow(mRow, offset);
  }
  if (!MakeOrder()) return false;
  if (DBSortTree const* const order = GetOrder()) return SetToPlace(*order, offset, mRow);
  bool const found = mRowSet->GetRowIdList().GetRidAbsolute(offset, mRow);
  if (mIterator) mIterator->GotoRid(mRow.GetKey());
  return found;
}

bool DBCursor::Offset(std::int64_t count) {
  ResetState();
  if (!mRowSet) return false;
  if (mRowSet->HasOwnOrder()) return mRowSet->MoveRow(mRow, count);
  if (!MakeOrder()) return false;
  if (DBSortTree const* const order = GetOrder()) {
    if (!mRow.GetPath().IsClear() && IsRowInSet()) mRow.Reset();  // its deletion was given up
    return MoveInOrder(*order, count, mRow);
  }
  bool const found = mRowSet->GetRowIdList().GetRidRelative(count, mRow);
  if (mIterator) mIterator->GotoRid(mRow.GetKey());
  return found;
}

bool DBCursor::IsInOrder() const noexcept {
  return mRowSet->HasOwnOrder() || (!mIgnoresOrder && mRowSet->GetRowOrder() != DBRowSet::kUnsorted);
}

// Whoever hears how far that is may take the cursor elsewhere, and the former set goes with it: then it stays where it was taken.
bool DBCursor::MakeOrder() const {
  if (mIgnoresOrder || !mRowSet->LacksOrder()) return true;
  std::shared_ptr<DBRowSet> const set = mRowSet;
  static_cast<void>(set->GetSortTree());
  return mRowSet == set;
}

DBSortTree* DBCursor::GetOrder() const { return mIgnoresOrder ? nullptr : mRowSet->GetSortTree(); }

void DBCursor::SetTraversalMode(bool byRowId) noexcept {
  if (byRowId == mIgnoresOrder) return;
  mIgnoresOrder = byRowId;
  mRow.Reset();
  EndIteration();
}

bool DBCursor::SetToFirstOfNextBucket(std::uint16_t level) {
  if (mRowSet && !MakeOrder()) return false;
  if (!mRowSet || !GetOrder()) return GetNext();
  SetTraversalLevels(level + 1, 0xFFFF);
  bool const found = Offset(1);
  SetTraversalLevels(0, level);
  return found;
}

bool DBCursor::SetToFirstOfCurrentBucket(std::uint16_t level) {
  if (mRowSet && !MakeOrder()) return false;
  DBSortTree const* const order = mRowSet ? GetOrder() : nullptr;
  if (!order) {
    GetBegin();
    return GetNext();
  }
  SetTraversalLevels(0, level);
  ResetState();
  std::int64_t const place = mRow.IsKnownKey() ? order->Find(mRow.GetKey()) : 0;
  return place != 0 && SetToPlace(*order, order->GetGroupBegin(place, level + 1), mRow);
}

void DBCursor::BeginIteration() {
  if (!mRowSet || IsInOrder()) return;
  mIterator = std::make_unique<DBRidListIter>();
  mIterated = nullptr;
}

void DBCursor::EndIteration() noexcept { mIterator.reset(); }

bool DBCursor::Step(bool forward) {
  if (IsInOrder()) {
    EndIteration();  // it was sorted meanwhile
    return Offset(forward ? 1 : -1);
  }
  ResetState();
  // A transaction that makes or deletes rows gives the set another list.
  if (DBAbstractRidList& rows = mRowSet->GetRowIdList().GetShown(); &rows != mIterated) {
    mIterator->Disassociate();
    mIterator->Associate(rows);
    mIterator->GotoRid(mRow.GetKey());
    mIterated = &rows;
  }
  std::int64_t const offset = mRow.GetOffset();
  HBSerialKey<9> row;
  bool const found = forward ? mIterator->NextRid(row) : mIterator->PrevRid(row);
  if (!found) row = forward ? KEnd : KBegin;
  mRow.Set(row, !found || offset == 0 ? 0 : offset + (forward ? 1 : -1));
  return found;
}

bool DBCursor::GetNearest() {
  if (IsRowInSet()) return false;
  if (!mRowSet || mRowSet->IsEmpty()) {
    bool const moves = !(mRow.GetKey() == KBegin);
    GetBegin();
    return moves;
  }
  if (GetNext() || GetPrev()) return true;
  GetBegin();
  GetNext();
  return true;
}

std::int64_t DBCursor::GetRowOffset() const {
  if (mRow.IsKnownOffset() || !mRowSet || !mRow.IsKnownKey()) return mRow.GetOffset();
  if (mRowSet->HasOwnOrder()) {
    std::int64_t offset = 0;
    DBRow row(mRow);
    do ++offset;
    while (mRowSet->MoveRow(row, -1));
    mRow.SetOffset(offset);
  } else if (!MakeOrder()) {
    return 0;
  } else if (DBSortTree const* const order = GetOrder()) {
    mRow.SetOffset(order->Find(mRow.GetKey()));
  } else {
    mRowSet->GetRowIdList().GetRowOffset(mRow);
  }
  return mRow.GetOffset();
}

bool DBCursor::IsRowInSet() const { return mRowSet && IsValidRowKey() && mRowSet->HasRow(mRow.GetKey()); }

// Rows of an external source have other numbers for others, and the source a name for each.
DBError DBCursor::GetUniqueId(unistring& id) const {
  if (!IsValidRowKey()) return kErrorNoRecord;
  if (DBDataSource* const source = mProxy->GetForeignDataSource())
    return source->GetUniqueIdForRowKey(mProxy->GetTableKey(), mRow.GetKey(), id);
  id = FixPt(static_cast<std::int64_t>(mRow.GetKey().GetValue())).AsUnistring(Locale(Locale::kExact));
  return 0;
}

DBError DBCursor::SetUniqueId(unistring const& id) {
  if (DBDataSource* const source = mProxy->GetForeignDataSource()) {
    HBSerialKey<9> row;
    bool exists = false;
    DBError error = source->GetRowKeyForUniqueId(mProxy->GetTableKey(), id, row);
    if (error == 0) error = source->RowExists(mProxy->GetTableKey(), row, exists);
    if (error != 0 || !exists) return error != 0 ? error : DBError(kErrorNoRecord);
    Set(row);
    return 0;
  }
  FixPt number;
  if (number.Set(id, Locale(Locale::kExact)) != FixPt::kNumber) return kErrorNoRecord;
  std::int64_t const row = number.AsLongLong();
  if (row < 1 || row > kLastRow) {
    GetEnd();
    return kErrorNoRecord;
  }
  Set(HBSerialKey<9>(static_cast<std::uint64_t>(row)));
  return RowExists() ? 0 : kErrorNoRecord;
}

}  // namespace Velmar
