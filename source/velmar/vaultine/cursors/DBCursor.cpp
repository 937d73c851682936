#include "DBCursor.h"

#include "DBRowSet.h"

namespace Velmar {

void DBCursor::SetRowSet(std::shared_ptr<DBRowSet> const& set) {
  if (set == mRowSet) return;
  if (mRowSet) mRowSet->RemoveCursor(*this);
  mRowSet = set;
  mRow.Reset();
  if (!mRowSet) return;
  mFileUser = &mRowSet->GetFileUser();
  mTable = mRowSet->GetTableKey();
  mRowSet->AddCursor(*this);
}

void DBCursor::Set(HBSerialKey<9> const& row) {
  if (row == mRow.GetKey()) return;
  mRow.Set(row, 0);
  ResetState();
}

bool DBCursor::Get(std::int64_t offset) {
  ResetState();
  return mRowSet && mRowSet->GetRowIdList().GetRidAbsolute(offset, mRow);
}

bool DBCursor::Offset(std::int64_t count) {
  ResetState();
  return mRowSet && mRowSet->GetRowIdList().GetRidRelative(count, mRow);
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
  if (!mRow.IsKnownOffset() && mRowSet && mRow.IsKnownKey()) mRowSet->GetRowIdList().GetRowOffset(mRow);
  return mRow.GetOffset();
}

bool DBCursor::IsRowInSet() const { return mRowSet && IsValidRowKey() && mRowSet->HasRow(mRow.GetKey()); }

}  // namespace Velmar
