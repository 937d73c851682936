#include "vaultine/sql/Statement.h"

#include <algorithm>

#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Clock.h"
#include "support/MemoryReserve.h"
#include "support/StopWatch.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/SelectQuery.h"

namespace VQL {

Statement::Statement(DBFileUser& fileUser, Query::QueryType type)
    : mFileUser(fileUser), mType(type), mEnv{.fileUser = &fileUser} {
  UseFile(fileUser);
}

void Statement::UseFile(DBFileUser& fileUser) {
  bool const isKnown = std::any_of(mFiles.begin(), mFiles.end(),
                                   [&](UsedFile const& used) { return used.fileUser.get() == &fileUser; });
  std::shared_ptr<DBFileUser> user = fileUser.weak_from_this().lock();  // none when there is no such file
  if (isKnown || !user) return;
  fileUser.FollowSchema();  // others may have changed types and languages, and the indexes with them
  mFiles.push_back({std::move(user), fileUser.GetAccessVersion()});
}

DBError Statement::CheckTables() const {
  for (UsedFile const& used : mFiles) {
    used.fileUser->FollowSchema();  // it may have been read a while ago
    if (!used.fileUser->IsOpen()) return used.fileUser->WhyClosed();
    if (used.fileUser->GetAccessVersion() != used.schemaVersion)
      return VQLError(VQLError::kMeaning, {}, kSchemaChanged);
  }
  return 0;
}

DBError Statement::Execute(DBTransaction& transaction, Task& task) {
  if (mIsRunning) return kErrorInUse;  // formulas and task handlers may ask for it within its own run
  struct Running {
    explicit Running(bool& flag) noexcept : isRunning(flag) { isRunning = true; }
    ~Running() { isRunning = false; }
    bool& isRunning;
  } const running(mIsRunning);
  mGlobals.clear();  // also when it can't begin
  if (Thread::OutOfStack()) return kErrorTooDeep;
  if (!mFileUser.IsOpen()) return mFileUser.WhyClosed();
  // Formulas still read by statements, for what somebody saves before he leaves.
  bool const reads = mType == Query::kSelectQuery || mType == Query::kUnionQuery;
  if (mFileUser.IsAboutToClose() && !reads) return kErrorFileClosed;
  if (DBError const error = CheckTables(); error != 0) return error;
  mEnv.transaction = &transaction;
  mEnv.task = &task;
  if (mEnv.asksForTime) mEnv.now = DateTime::Now();  // which takes a third as long as a short statement
  ++mEnv.run;
  mHeldRows.clear();
  mResultSize = 0;
  mLastModifiedRow = KUnknown;
  return Try([&]() -> DBError {
    if (!mIsPrepared) {
      for (std::unique_ptr<RowQuery> const& query : mQueries) {
        if (DBError const error = query->Prepare(); error != 0) return error;
      }
      for (std::unique_ptr<RowQuery> const& query : mQueries) {
        auto* const select = dynamic_cast<SelectQuery*>(query.get());
        if (!select) continue;
        for (std::unique_ptr<TableInfo> const& table : select->GetTables()) table->AddTo(mMoment);
      }
      mIsPrepared = true;
    }
    DBError const error = Run();
    return error != 0 ? error : Velmar::GetLoss(mFileUser);  // rows that lay there were read as NULL
  });
}

// In the end it takes the tables as they are: others have changed more than anybody could keep for it.
int Statement::RunInMoments(std::function<int()> const& run) {
  Velmar::DBMoment::Guard const guard(mMoment);
  for (int attempt = 0; attempt < Velmar::DBMoment::kAttempts; ++attempt, ++mEnv.run) {
    mMoment.Begin(attempt);
    int const error = run();
    if (mMoment.End() || error != 0) return error;
  }
  return run();
}

// What others have deleted meanwhile has read as nothing, and that must not pass for what there was. Nor must a hidden record: a guest
// may not have heard yet that he sees fewer of them now. And some of the records may have been judged by former rights.
DBError Statement::CheckColumns() const {
  DBError const change = CheckTables();
  for (std::unique_ptr<RowQuery> const& query : mQueries) {
    auto* const select = dynamic_cast<SelectQuery*>(query.get());
    if (!select) continue;
    for (std::unique_ptr<TableInfo> const& table : select->GetTables()) {
      if (table->WasRefused()) return TakeNews();
      if (change != 0 && !(table->HasAllColumns() && table->HasFormerRules())) return change;
    }
  }
  return 0;
}

DBError Statement::RunAtOnce(std::function<int()> const& run) {
  StopWatch const stop;
  int const error = RunInMoments(run);
  if (error == kErrorCancelled || (error == 0 && stop.HasStopped())) return kErrorCancelled;
  DBError const change = CheckColumns();
  return change != 0 ? change : DBError(error);
}

// Whoever finds no record asks its host nothing, and would leave out those that have been committed a moment ago. In a table that
// has gone meanwhile there are none, though another one may have its name by now. External databases have no news, so their records are
// read again: they may be others than those that were read, and would be deleted all the same.
DBError Statement::TakeNews() const {
  if (!HasQueries()) return 0;  // it reads nothing
  for (UsedFile const& used : mFiles) {
    if (DBHost* const host = used.fileUser->GetHost()) host->TakeNews();
  }
  for (std::unique_ptr<RowQuery> const& query : mQueries) {
    auto* const select = dynamic_cast<SelectQuery*>(query.get());
    if (!select) continue;
    for (std::unique_ptr<TableInfo> const& table : select->GetTables()) {
      table->ExpectNews();
    }
  }
  return CheckTables();
}

// When somebody has committed anything before the records were held, the query runs again: what it finds then of
// those that are held stays. In the end it leaves out others that have come: in a busy table there is always one more. But when some that
// it had found have gone, the others may be what has taken their place.
DBError Statement::HoldFound(SelectQuery& query, std::size_t column, DBRecordCursor::HoldPurpose purpose) {
  constexpr int kMostRuns = 3;
  constexpr std::int64_t kPatience = 5;  // seconds
  DBFile const* const file =
      query.GetTables()[0]->GetProxy().GetFileUser().GetMainFile();  // that has the records
  if (!file) return kErrorFileClosed;
  DBError error = TakeNews();
  if (error != 0) return error;
  MicroTick const start = MicroTick::CurrentTick();
  bool haveGone = false;
  for (int run = 1; error == 0; ++run, ++mEnv.run) {
    std::uint32_t const stamp = file->GetRecordStamp();
    error = RunAtOnce(query);
    if (error == 0 && ReleaseLost(query, column)) haveGone = true;
    bool isNew = false;
    bool const isLast =
        run >= kMostRuns && (!haveGone || start.DiffCurrentMicroSecs() >= kPatience * 1000000);
    if (error == 0 && isLast) {
      error = KeepHeld(query, column);
    } else if (error == 0) {
      error = HoldResult(query, column, purpose, isNew, haveGone);
    }
    if (error != 0 || !isNew || (!haveGone && file->GetRecordStamp() == stamp)) break;
    if (haveGone) error = TakeNews();  // a guest may not have heard of it yet
  }
  return error;
}

DBError Statement::HoldRows(SelectQuery& query, std::size_t column, DBRecordCursor::HoldPurpose purpose) {
  DBError const error = Try([&] { return HoldFound(query, column, purpose); });
  std::sort(mHeldRows.begin(), mHeldRows.end());
  if (error != 0) ReleaseRows(*query.GetTables()[0]);
  return error;
}

void Statement::ReleaseRows(TableInfo const& table) {
  MemoryReserve const reserve;  // it may have failed for want of it
  mResultSize = 0;
  mLastModifiedRow = KUnknown;
  DBRecordCursor& cursor = table.GetCursor();
  for (std::uint64_t const held : mHeldRows) {
    cursor.Set(HBSerialKey<9>(held));
    static_cast<void>(mEnv.transaction->RemoveRow(cursor));
  }
  mHeldRows.clear();
}

// What was held, but isn't found any more: others had changed it before, or deleted it, which guests hear a moment later.
bool Statement::ReleaseLost(SelectQuery& query, std::size_t column) {
  if (mHeldRows.empty()) return false;
  ResultRows const& rows = query.GetRows();
  std::vector<std::uint64_t> found;
  for (std::size_t row = 0; row < rows.GetCount(); ++row)
    found.push_back(GetRowKey(rows[row][column]).GetValue());
  std::sort(found.begin(), found.end());
  DBRecordCursor& cursor = query.GetTables()[0]->GetCursor();
  return std::erase_if(mHeldRows, [&](std::uint64_t held) {
           if (std::binary_search(found.begin(), found.end(), held)) return false;
           cursor.Set(HBSerialKey<9>(held));
           static_cast<void>(mEnv.transaction->RemoveRow(cursor));
           return true;
         }) != 0;
}

DBError Statement::HoldResult(SelectQuery& query, std::size_t column, DBRecordCursor::HoldPurpose purpose,
                              bool& isNew, bool& haveGone) {
  haveGone = false;
  DBRecordCursor& cursor = query.GetTables()[0]->GetCursor();
  ResultRows const& rows = query.GetRows();
  for (std::size_t row = 0; row < rows.GetCount(); ++row) {
    cursor.Set(GetRowKey(rows[row][column]));
    if (mEnv.transaction->IsHeld(cursor)) continue;
    isNew = true;
    mHeldRows.push_back(cursor.GetRowKey().GetValue());  // before memory may end
    DBError const error = cursor.HoldRow(*mEnv.transaction, purpose);
    if (error == 0) continue;
    mHeldRows.pop_back();
    if (error != kErrorNoRecord) return error;
    haveGone = true;
  }
  return 0;
}

DBError Statement::KeepHeld(SelectQuery& query, std::size_t column) {
  DBRecordCursor& cursor = query.GetTables()[0]->GetCursor();
  ResultRows& rows = query.GetRows();
  std::vector<std::size_t> kept;
  for (std::size_t row = 0; row < rows.GetCount(); ++row) {
    cursor.Set(GetRowKey(rows[row][column]));
    if (mEnv.transaction->IsHeld(cursor)) kept.push_back(row);
  }
  return rows.Arrange(kept);
}

DBError SelectStatement::Run() {
  RowQuery& query = *GetResult();
  if (mLocksRows && !mTable) return kErrorNoRecordsBehind;
  DBError const error =
      mLocksRows ? HoldRows(static_cast<SelectQuery&>(query), GetRowIdColumn()) : RunAtOnce(query);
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
      if (int const error = EndRow(); error != 0) return error;
    }
  }
  return 0;
}

}  // namespace VQL
