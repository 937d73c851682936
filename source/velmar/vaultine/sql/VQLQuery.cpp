/*
 * Lets callers run an analyzed Statement and read its result by row and column. Nearly everything
 * is passed on to the statement; what is added here are the bounds and the answers for statements
 * without a result, which have no columns. Rows count from 1 and columns from 0.
 */
#include "VQLQuery.h"

#include <new>

#include "vaultine/records/DBRowReader.h"
#include "vaultine/sql/Statement.h"

namespace VQL {

namespace {

// An empty one when the statement has no such column: an INSERT has none at all.
RowQuery::Column const& FindResultColumn(Statement const& statement, unsigned column) {
  static RowQuery::Column const none;
  RowQuery const* const result = statement.GetResult();
  return result && column < result->GetColumns().size() ? result->GetColumns()[column] : none;
}

}  // namespace

Query::Query(std::unique_ptr<Statement> statement) : mStatement(std::move(statement)) {}
Query::~Query() = default;

Query::QueryType Query::GetQueryType() const noexcept { return mStatement->GetType(); }
DBError Query::Execute(DBTransaction& transaction, Task& task) {
  return mStatement->Execute(transaction, task);
}
void Query::PutGlobalsBack() {
  // Does nothing while the statement runs, without a word to the caller.
  if (!mStatement->IsRunning()) mStatement->PutGlobalsBack();
}
void Query::SetMostValues(std::uint64_t most) noexcept {
  if (RowQuery* const result = mStatement->GetResult()) result->SetMostValues(most);
}
std::int64_t Query::GetResultSize() const noexcept { return mStatement->GetResultSize(); }
HBSerialKey<9> const& Query::GetLastModifiedRow() const noexcept { return mStatement->GetLastModifiedRow(); }

unsigned Query::GetColumnCount() const noexcept {
  RowQuery const* const result = mStatement->GetResult();
  // Outputs added for ordering or as row ids have no entry in GetColumns, so they aren't counted
  // here and GetData doesn't give them out.
  return result ? static_cast<unsigned>(result->GetColumns().size()) : 0;
}
unistring const& Query::GetColumnName(unsigned column) const {
  return FindResultColumn(*mStatement, column).name;
}
DBDataType Query::GetColumnType(unsigned column) const {
  DBDataType const type = FindResultColumn(*mStatement, column).type;
  return type == kUndetermined ? kDataText : type;
}
QuadChar Query::GetColumnStream(unsigned column) const {
  return FindResultColumn(*mStatement, column).stream;
}
DBError Query::GetData(std::int64_t row, unsigned column, DBData& value) const {
  // Also guards the lines below: without a result the column count is 0, so GetResult isn't null
  // past this point.
  if (row < 1 || row > GetResultSize() || column >= GetColumnCount()) return kErrorNoRecord;
  ResultRows const& rows = mStatement->GetResult()->GetRows();
  Value const* const values = rows[static_cast<std::size_t>(row) - 1];
  try {
    values[column].Get(value);
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
  // Asked after the value was read, so a caller may get a value and an error at once.
  return rows.IsLost(values) ? Velmar::GetLoss(mStatement->GetFileUser()) : DBError();
}

}  // namespace VQL
