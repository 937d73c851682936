#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "DBFileUser.h"
#include "VQLQuery.h"
#include "vaultine/sql/RowQuery.h"

namespace VQL {

class SelectQuery;

// What a statement does, with all that belongs to it.
class Statement {
public:
  Statement(DBFileUser& fileUser, Query::QueryType type);
  virtual ~Statement() = default;
  Statement(Statement const&) = delete;
  Statement& operator=(Statement const&) = delete;

  Query::QueryType GetType() const noexcept { return mType; }
  void SetType(Query::QueryType type) noexcept { mType = type; }
  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  // One whose tables it has: it stays open as long as the statement, and ends that by changing them.
  void UseFile(DBFileUser& fileUser);
  QueryEnv& GetEnv() noexcept { return mEnv; }
  std::shared_ptr<Parameters> parameters;

  template <class Node, class... Arguments>
  Node& Add(Arguments&&... arguments) {
    auto node = std::make_unique<Node>(std::forward<Arguments>(arguments)...);
    Node& added = *node;
    if constexpr (std::derived_from<Node, RowQuery>) {
      mQueries.push_back(std::move(node));
    } else {
      mExpressions.push_back(std::move(node));
    }
    return added;
  }

  DBError Execute(DBTransaction& transaction, Task& task);
  bool IsRunning() const noexcept { return mIsRunning; }
  // Global fields have their values at once, outside of the transaction: as they were, when that could not be committed.
  virtual void PutGlobalsBack() {}
  RowQuery* GetResult() const noexcept { return mResult; }  // null: it gives no rows
  void SetResult(RowQuery& result) noexcept { mResult = &result; }
  std::int64_t GetResultSize() const noexcept { return mResultSize; }
  HBSerialKey<9> const& GetLastModifiedRow() const noexcept { return mLastModifiedRow; }
  // The column in which a row of the result has the number of its record; 0: it has none.
  std::size_t GetRowIdColumn() const noexcept { return mRowIdColumn; }
  void SetRowIdColumn(std::size_t column) noexcept { mRowIdColumn = column; }

protected:
  virtual DBError Run() = 0;
  // Where memory ends, what it has made for itself may be half there: so it has to be read again, as if the tables had changed.
  template <class Work>
  DBError Try(Work const& work) {
    try {
      return work();
    } catch (std::bad_alloc const&) {
      for (UsedFile& used : mFiles) --used.schemaVersion;
      return kErrorOutOfMemory;
    }
  }
  // Runs a query with all that lie in it, on the tables as they are at one moment.
  DBError RunAtOnce(std::function<int()> const& run);
  DBError RunAtOnce(RowQuery& query) {
    return RunAtOnce([&query] { return query.Run(); });
  }
  bool HasQueries() const noexcept { return !mQueries.empty(); }
  DBError TakeNews() const;     // of hosts, before records are changed by what a query finds
  DBError CheckTables() const;  // 8309: others have changed them since the statement was read
  // Runs one whose rows are records, with their numbers in this column, and holds them all: nobody can change any
  // more what was found. After an error it holds none.
  DBError HoldRows(SelectQuery& query, std::size_t column,
                   DBRecordCursor::HoldPurpose purpose = DBRecordCursor::kToChange);
  DBError HoldFound(SelectQuery& query, std::size_t column, DBRecordCursor::HoldPurpose purpose);
  void ReleaseRows(TableInfo const& table);  // that are held since then
  bool ReleaseLost(SelectQuery& query, std::size_t column);
  DBError HoldResult(SelectQuery& query, std::size_t column, DBRecordCursor::HoldPurpose purpose, bool& isNew,
                     bool& haveGone);
  DBError KeepHeld(SelectQuery& query, std::size_t column);
  bool HoldsByItself(std::uint64_t row) const {
    return std::binary_search(mHeldRows.begin(), mHeldRows.end(), row);
  }

  DBFileUser& mFileUser;
  std::int64_t mResultSize = 0;
  HBSerialKey<9> mLastModifiedRow = KUnknown;
  std::vector<std::uint64_t> mHeldRows;  // that were free before it ran, or not there
  using Globals = std::vector<std::pair<DBFieldSpec, DBData>>;
  Globals mGlobals;  // as they were then

private:
  int RunInMoments(std::function<int()> const& run);
  DBError CheckColumns() const;
  struct UsedFile {
    std::shared_ptr<DBFileUser> fileUser;
    std::uint32_t schemaVersion;
  };
  std::vector<UsedFile> mFiles;
  Query::QueryType mType;
  QueryEnv mEnv;
  Velmar::DBMoment mMoment;  // goes behind those who read
  std::vector<std::unique_ptr<Expression>> mExpressions;
  std::vector<std::unique_ptr<RowQuery>> mQueries;
  RowQuery* mResult = nullptr;
  std::size_t mRowIdColumn = 0;
  bool mIsPrepared = false;
  bool mIsRunning = false;
};

class SelectStatement final : public Statement {
public:
  explicit SelectStatement(DBFileUser& fileUser) : Statement(fileUser, Query::kSelectQuery) {}
  void LockRows(TableInfo* table) noexcept {  // null: its rows are no records
    mLocksRows = true;
    mTable = table;
  }

protected:
  DBError Run() override;

private:
  bool mLocksRows = false;
  TableInfo* mTable = nullptr;
};

// A query that joins the rows of others.
class UnionQuery final : public RowQuery {
public:
  using RowQuery::RowQuery;
  void AddInput(RowQuery& input) {
    mInputs.push_back(&input);
    for (TableInfo* const table : input.GetOuterTables()) AddOuterTable(*table);
  }
  DBError Prepare() override { return 0; }

protected:
  int Gather(std::size_t most) override;

private:
  std::vector<RowQuery*> mInputs;
};

}  // namespace VQL
