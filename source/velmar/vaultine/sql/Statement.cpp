#include "vaultine/sql/Statement.h"

#include <algorithm>

#include "DBTransaction.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/SelectQuery.h"

namespace VQL {

Statement::Statement(DBFileUser& fileUser, Query::QueryType type)
    : mFileUser(fileUser),
      mOwner(fileUser.shared_from_this()),
      mType(type),
      mSchemaVersion(fileUser.GetLocalSchemaVersion()),
      mEnv{.fileUser = &fileUser} {}

DBError Statement::Execute(DBTransaction& transaction, Task& task) {
  if (Thread::OutOfStack()) return kErrorTooDeep;
  if (!mFileUser.IsOpen() || mFileUser.IsAboutToClose()) return kErrorFileClosed;
  if (mFileUser.GetLocalSchemaVersion() != mSchemaVersion)
    return VQLError(VQLError::kMeaning, {}, kSchemaChanged);
  mEnv.transaction = &transaction;
  mEnv.task = &task;
  ++mEnv.run;
  mHeldRows.clear();
  mResultSize = 0;
  mLastModifiedRow = KUnknown;
  try {
    if (!mIsPrepared) {
      for (std::unique_ptr<RowQuery> const& query : mQueries) {
        if (DBError const error = query->Prepare(); error != 0) return error;
      }
      mIsPrepared = true;
    }
    return Run();
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
}

// When somebody has committed anything before the records were held, the query runs again: what it finds then of
// those that are held stays.
DBError Statement::HoldRows(SelectQuery& query, std::size_t column) {
  DBTransaction& transaction = *mEnv.transaction;
  DBRecordCursor& cursor = query.GetTables()[0]->GetCursor();
  DBFile const* const file = cursor.GetFileUser().GetMainFile();
  if (!file) return kErrorFileClosed;
  for (;; ++mEnv.run) {
    std::uint32_t const stamp = file->GetRecordStamp();
    if (DBError const error = DBError(query.Run()); error != 0) return error;
    bool hadAll = true;
    ResultRows const& rows = query.GetRows();
    for (std::size_t row = 0; row < rows.GetCount(); ++row) {
      auto const number = static_cast<std::uint64_t>(rows[row][column].GetNumber().AsLongLong());
      cursor.Set(HBSerialKey<9>(number));
      if (transaction.IsHeld(cursor)) continue;
      hadAll = false;
      DBError const error = cursor.HoldRow(transaction);
      if (error == 0) mHeldRows.push_back(number);
      if (error == 0 || error == kErrorNoRecord) continue;
      for (std::uint64_t const held : mHeldRows) {
        cursor.Set(HBSerialKey<9>(held));
        static_cast<void>(transaction.RemoveRow(cursor));
      }
      mHeldRows.clear();
      return error;
    }
    if (!std::is_sorted(mHeldRows.begin(), mHeldRows.end())) std::sort(mHeldRows.begin(), mHeldRows.end());
    if (hadAll || file->GetRecordStamp() == stamp) return 0;
  }
}

DBError SelectStatement::Run() {
  RowQuery& query = *GetResult();
  if (mLocksRows && !mTable) return kErrorNoRecordsBehind;
  DBError const error =
      mLocksRows ? HoldRows(static_cast<SelectQuery&>(query), GetRowIdColumn()) : DBError(query.Run());
  if (error == 0) mResultSize = static_cast<std::int64_t>(query.GetRows().GetCount());
  return error;
}

int UnionQuery::Gather(std::size_t most) {
  std::size_t const columns = mColumns.size();
  mRows.Reset(columns);
  for (RowQuery* const input : mInputs) {
    if (int const error = input->Update(kAllRows); error != 0) return error;
    ResultRows const& rows = input->GetRows();
    for (std::size_t row = 0; row < rows.GetCount(); ++row) {
      if (mRows.GetCount() == most && !HasOrder()) return 0;
      std::copy(rows[row], rows[row] + columns, mRows.Add());
    }
  }
  return 0;
}

}  // namespace VQL
