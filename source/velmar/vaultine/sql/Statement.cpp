#include "vaultine/sql/Statement.h"

#include "support/Task.h"
#include "support/Thread.h"

namespace VQL {

namespace {

enum : int { kOutOfStack = 7, kFileClosed = 100, kNoRecords = 8307, kSchemaChanged = 47 };

}  // namespace

Statement::Statement(DBFileUser& fileUser, Query::QueryType type)
    : mFileUser(fileUser),
      mOwner(fileUser.shared_from_this()),
      mType(type),
      mSchemaVersion(fileUser.GetLocalSchemaVersion()),
      mEnv{.fileUser = &fileUser} {}

DBError Statement::Execute(DBTransaction& transaction, Task& task) {
  if (Thread::OutOfStack()) return kOutOfStack;
  if (!mFileUser.IsOpen() || mFileUser.IsAboutToClose()) return kFileClosed;
  if (mFileUser.GetLocalSchemaVersion() != mSchemaVersion)
    return VQLError(VQLError::kMeaning, {}, kSchemaChanged);
  mEnv.transaction = &transaction;
  mEnv.task = &task;
  mEnv.error = 0;
  ++mEnv.run;
  mResultSize = 0;
  mLastModifiedRow = KUnknown;
  if (!mIsPrepared) {
    for (std::unique_ptr<RowQuery> const& query : mQueries) {
      if (DBError const error = query->Prepare(); error != 0) return error;
    }
    mIsPrepared = true;
  }
  return Run();
}

DBError Statement::RunQuery(RowQuery& query) {
  int const error = query.Run();
  return error != 0 && mEnv.error == error ? mEnv.error : DBError(error);
}

DBError SelectStatement::Run() {
  RowQuery& query = *GetResult();
  if (DBError const error = RunQuery(query); error != 0) return error;
  ResultRows const& rows = query.GetRows();
  mResultSize = static_cast<std::int64_t>(rows.GetCount());
  if (!mLocksRows) return 0;
  if (!mTable) return kNoRecords;
  for (std::size_t row = 0; row < rows.GetCount(); ++row) {
    mTable->SetRow(static_cast<std::uint64_t>(rows[row][GetRowIdColumn()].GetNumber().AsLongLong()));
    if (DBError const error = mTable->GetCursor().OpenRow(*GetEnv().transaction); error != 0) return error;
  }
  return 0;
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
