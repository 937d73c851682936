/*
 * Runs the statements that declare, open, fetch from, close and remove cursors, and keeps the
 * cursors themselves. A declaration adds a named cursor to SQLCursors; the other statements find
 * it by its id. Opening executes the query, and fetching only moves the row number within its
 * result, from which GetData and GetRowKey then read.
 */
#include "vaultine/sql/CursorStatement.h"

#include <algorithm>

#include "vaultine/sql/SelectQuery.h"

namespace VQL {

namespace {

SQLCursorEntry::SQLFetchType GetFetchType(StatementNode const& node) noexcept {
  if (node.kind != StatementNode::kFetch) return SQLCursorEntry::kFetchNone;
  if (node.isAbsolute)
    return node.isBackward ? SQLCursorEntry::kFetchAbsoluteBack : SQLCursorEntry::kFetchAbsoluteFront;
  return node.isBackward ? SQLCursorEntry::kFetchRelativeBack : SQLCursorEntry::kFetchRelativeForward;
}

}  // namespace

// For a node that isn't a declaration: mName and mDeclared stay empty here, and Run would add a
// cursor without a query.
CursorStatement::CursorStatement(DBFileUser& fileUser, SQLCursors& cursors, int id, StatementNode const& node)
    : Statement(fileUser, Query::kCursorQuery),
      mCursors(cursors),
      mId(id),
      mAction(node.kind),
      mFetch(GetFetchType(node)),
      mCount(node.count) {}

DBError CursorStatement::Run() {
  if (mAction == StatementNode::kDeclare)
    return mCursors.AddCursor(mName, mDeclared) ? DBError() : DBError(kErrorCursorDeclared);
  // Looked up at each run, since the cursor may have been removed since this statement was made.
  SQLCursorEntry* const cursor = mCursors.FindCursor(mId);
  if (!cursor) return kErrorNoCursor;
  switch (mAction) {
    case StatementNode::kOpenCursor:
      return cursor->Open(*GetEnv().transaction, *GetEnv().task);
    case StatementNode::kFetch:
      return cursor->Fetch(mFetch, mCount);
    case StatementNode::kCloseCursor:
      return cursor->Close();
    default:
      return mCursors.RemoveCursor(mId);
  }
}

// --- Cursors -----------------------------------------------------------------------------------------------

std::atomic<int> SQLCursorEntry::sNextId{1};

// The counter is shared by all lists of cursors and starts at 1, so ids from different lists don't
// collide.
SQLCursorEntry::SQLCursorEntry(unistring const& name, std::shared_ptr<Query> query)
    : mName(name), mId(sNextId++), mQuery(std::move(query)) {}

DBError SQLCursorEntry::Open(DBTransaction& transaction, Task& task) {
  if (mIsOpen) return kErrorCursorIsOpen;
  DBError const error = mQuery->Execute(transaction, task);
  // Row 0 lies before the first row but counts as in range, so that a step of 1 forward leads to
  // row 1. When the query fails, the cursor stays closed and can be opened again.
  mIsOpen = mIsInRange = error == 0;
  mRow = 0;
  return error;
}

DBError SQLCursorEntry::Close() {
  return std::exchange(mIsOpen, false) ? DBError() : DBError(kErrorCursorNotOpen);
}

// Off an end there is no row, and no step leads back.
DBError SQLCursorEntry::Fetch(SQLFetchType type, std::uint32_t count) {
  if (!mIsOpen) return kErrorCursorNotOpen;
  // Rows count from 1. With 10 rows the end is 11: from row 9, 3 forward gives 12, which is kept
  // as 11 and out of range. Fetch still returns 0.
  std::int64_t const end = mQuery->GetResultSize() + 1;
  std::int64_t row = 0;
  switch (type) {
    case kFetchRelativeForward:
      row = mIsInRange ? mRow + count : end;
      break;
    case kFetchRelativeBack:
      row = mIsInRange ? mRow - count : 0;
      break;
    case kFetchAbsoluteFront:
      row = count == 0 ? end : count;
      break;
    case kFetchAbsoluteBack:
      // With 10 rows, 1 gives row 10 and 10 gives row 1; 0 and 11 both give the end.
      row = end - count;
      if (row < 1) row = end;
      break;
    default:
      return 0;
  }
  mIsInRange = row > 0 && row < end;
  mRow = std::clamp<std::int64_t>(row, 0, end);
  return 0;
}

DBError SQLCursorEntry::GetData(unsigned column, DBData& value) const {
  if (!mIsOpen) return kErrorCursorNotOpen;
  return mQuery->GetData(mRow, column, value);
}

HBSerialKey<9> SQLCursorEntry::GetRowKey() const {
  Statement const& statement = *mQuery->mStatement;
  std::size_t const column = statement.GetRowIdColumn();
  bool const isOnRow = mIsOpen && mRow >= 1 && mRow <= mQuery->GetResultSize();
  // A column of 0 means that the statement has no row id.
  if (!isOnRow || column == 0) return KUnknown;
  return VQL::GetRowKey(statement.GetResult()->GetRows()[static_cast<std::size_t>(mRow) - 1][column]);
}

SQLCursorEntry* SQLCursors::FindCursor(int id) const {
  auto const found = mCursors.find(id);
  return found == mCursors.end() ? nullptr : found->second.get();
}

SQLCursorEntry* SQLCursors::FindCursor(unistring const& name) const {
  for (auto const& [id, cursor] : mCursors) {
    if (cursor->GetName().CaseInsensitiveEqual(name)) return cursor.get();
  }
  return nullptr;
}

SQLCursorEntry* SQLCursors::AddCursor(unistring const& name, std::shared_ptr<Query> query) {
  // Names are compared without regard to case, so two cursors can't differ in case alone.
  if (FindCursor(name)) return nullptr;
  auto cursor = std::make_unique<SQLCursorEntry>(name, std::move(query));
  SQLCursorEntry* const added = cursor.get();
  mCursors.emplace(added->GetId(), std::move(cursor));
  return added;
}

DBError SQLCursors::RemoveCursor(int id) {
  mCursors.erase(id);
  return 0;
}

}  // namespace VQL
