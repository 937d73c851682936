#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>

#include "DBData.h"
#include "HBKey.h"
#include "VQLError.h"
#include "VQLParameters.h"

namespace Velmar {
class DBTransaction;
class Task;
}  // namespace Velmar

namespace VQL {

class SQLCursors;
class Statement;
class VQLSQLSemanticAnalyzer;

// A statement that was read once and can be run many times, each time with the parameters as they are then.
// It belongs to whoever took it from its driver, and must go before its file is closed. One thread at a time.
//
// Errors of a run: 1 cancelled, 13 it is asked for within its own run, as by a task handler, 100 the file is closed, 200 and 202 the user
// may not see a table or a field, 301 somebody else changes a record, 8303 a query that should have one row has more, 8307 the rows of a
// result are no records that could be locked, 8309 the tables have changed since it was read.
class VELMAR_EXPORT Query {
public:
  enum QueryType {
    kSelectQuery = 0,
    kUnionQuery = 1,
    kValuesQuery = 2,
    kInsertQuery = 3,
    kUpdateQuery = 4,
    kDeleteQuery = 5,
    kCreateQuery = 6,
    kAlterQuery = 7,
    kDropQuery = 8,
    kCursorQuery = 9,
    kTruncateQuery = 10,
  };
  explicit Query(std::unique_ptr<Statement> statement);
  ~Query();
  Query(Query const&) = delete;
  Query& operator=(Query const&) = delete;

  QueryType GetQueryType() const noexcept;
  // Changes of records stay in the transaction until its owner commits it; those of tables are made at once.
  // An INSERT or UPDATE leaves out records that can't be stored, and fails only when none is left.
  DBError Execute(DBTransaction& transaction, Task& task);
  // Global fields have their values at once, and the former ones again after this: for a transaction that could not be committed.
  void PutGlobalsBack();
  // For who takes all of the result into memory: 2 as soon as it has more values than these.
  void SetMostValues(std::uint64_t most) noexcept;
  std::int64_t GetResultSize() const noexcept;                // rows that it has found or changed
  HBSerialKey<9> const& GetLastModifiedRow() const noexcept;  // KUnknown: none

  // The result of a query; rows count from 1, columns from 0. A column that it has not is without a name, and its data are 101.
  unsigned GetColumnCount() const noexcept;
  unistring const& GetColumnName(unsigned column) const;  // may be empty
  DBDataType GetColumnType(unsigned column) const;
  // What GETAS asks for: a type, or kType_main for the stream that stands for the value. The value has all of them.
  QuadChar GetColumnStream(unsigned column) const;
  // Large results lie in the temporary file of their user: an error says why they can't be read any more.
  DBError GetData(std::int64_t row, unsigned column, DBData& value) const;

private:
  friend class SQLCursorEntry;
  friend class VQLSQLSemanticAnalyzer;
  std::unique_ptr<Statement> mStatement;
};

// A query whose result stays open between statements, and the row on which it stands.
class VELMAR_EXPORT SQLCursorEntry {
public:
  enum SQLFetchType {
    kFetchNone = 0,
    kFetchRelativeForward = 1,
    kFetchRelativeBack = 2,
    kFetchAbsoluteFront = 3,
    kFetchAbsoluteBack = 4,
  };
  SQLCursorEntry(unistring const& name, std::shared_ptr<Query> query);

  unistring const& GetName() const noexcept { return mName; }
  int GetId() const noexcept { return mId; }
  Query& GetQuery() const noexcept { return *mQuery; }
  bool IsOpen() const noexcept { return mIsOpen; }
  bool IsInRange() const noexcept { return mIsInRange; }  // it has not run off an end
  std::int64_t GetRow() const noexcept { return mRow; }   // 0 before the first one

  DBError Open(DBTransaction& transaction, Task& task);  // 8311: it is open; it stands before the first row
  DBError Close();                                       // 8312: it isn't open
  DBError Fetch(SQLFetchType type, std::uint32_t count);
  DBError GetData(unsigned column, DBData& value) const;  // of its row; 101: it stands on none
  // The record that its row is; KUnknown when there is none.
  HBSerialKey<9> GetRowKey() const;

private:
  static std::atomic<int> sNextId;
  unistring const mName;
  int const mId;
  std::shared_ptr<Query> const mQuery;
  bool mIsOpen = false;
  bool mIsInRange = false;
  std::int64_t mRow = 0;
};

// The cursors that a caller has declared: it hands them to each of its statements. One thread at a time.
class VELMAR_EXPORT SQLCursors {
public:
  SQLCursorEntry* FindCursor(int id) const;
  SQLCursorEntry* FindCursor(unistring const& name) const;  // in any case of letters
  SQLCursorEntry* AddCursor(unistring const& name,
                            std::shared_ptr<Query> query);  // null: there is one already
  DBError RemoveCursor(int id);

private:
  std::map<int, std::unique_ptr<SQLCursorEntry>> mCursors;
};

}  // namespace VQL
