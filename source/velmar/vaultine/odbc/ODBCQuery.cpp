#include "ODBCQuery.h"

#include <chrono>

#include "DBSession.h"
#include "DBTaskKind.h"
#include "HBFile.h"
#include "support/Clock.h"
#include "support/Digits.h"
#include "support/Task.h"
#include "support/Unicode.h"
#include "vaultine/odbc/ODBCBatch.h"
#include "vaultine/odbc/ODBCColumn.h"
#include "vaultine/odbc/ODBCHost.h"
#include "vaultine/odbc/ODBCResultWatch.h"
#include "vaultine/odbc/OdbcApi.h"

namespace QNODBC {

using namespace Velmar;

namespace {

constexpr SQLULEN kMostBound = 1024;        // characters; longer columns are read in pieces
constexpr std::uint32_t kMostWidth = 8192;  // that buffers are made for
constexpr int kErrorNoParameter = -1;       // has the data that the driver asks for

bool HasRun(SQLRETURN result) {
  return SQL_SUCCEEDED(result) || result == SQL_NO_DATA;  // no row was changed
}

// MySQL refuses some values with the state of a warning, which its driver takes for success. Lower numbers are warnings of the driver's
// own.
bool WasRefused(ODBCConnection const& connection, SQLHSTMT statement, SQLRETURN result) {
  constexpr long kFirstOfServer = 1000;
  unistring messages;
  unistring states;
  long number = 0;
  return result == SQL_SUCCESS_WITH_INFO && connection.IsMySQL() &&
         ODBCConnection::GetODBCErrorDetail(result, messages, states, SQL_HANDLE_STMT, statement, number) &&
         number >= kFirstOfServer;
}

// MariaDB's driver refuses shorter ones itself, and keeps its connection locked then: all other threads would wait for that for ever.
unistring MakeLongEnough(unistring text) {
  constexpr std::size_t kLeast = 5;
  if (text.size() < kLeast) text.append(kLeast - text.size(), u' ');
  return text;
}

// The text of a statement, as its driver reads it.
template <class Wide, class Narrow>
SQLRETURN Send(Wide& wide, Narrow& narrow, bool isNarrow, SQLHSTMT statement, unistring const& text) {
  if (!isNarrow) return wide(statement, Units(text.c_str()), static_cast<SQLINTEGER>(text.size()));
  std::string bytes = text.ToUTF8();
  return narrow(statement, reinterpret_cast<SQLCHAR*>(bytes.data()), static_cast<SQLINTEGER>(bytes.size()));
}

// Whether it may have several commands. Values have semicolons, too.
bool HasSemicolon(unistring const& text) noexcept {
  char16_t quote = 0;
  for (std::size_t at = 0; at < text.size(); ++at) {
    char16_t const c = text[at];
    if (quote != 0) {
      if (c == quote) quote = 0;
      at += c == u'\\' && quote != u'`';
    } else if (c == u'\'' || c == u'"' || c == u'`') {
      quote = c;
    } else if (c == u';') {
      return true;
    }
  }
  return quote != 0;  // one in a comment
}

// One command has no other results behind one without columns.
bool HasOnlyCount(SQLHSTMT statement, long& rows) {
  SQLSMALLINT columns = 0;
  if (!SQL_SUCCEEDED(SQLNumResultCols(statement, &columns)) || columns != 0) return false;
  SQLLEN count = -1;
  rows = SQL_SUCCEEDED(SQLRowCount(statement, &count)) ? count : -1;
  return true;
}

// The end of a piece of a text, which parts no surrogate pair: the whole statement would fail.
std::size_t FindPieceEnd(char16_t const* text, std::size_t begin, std::size_t length) {
  constexpr std::size_t kPiece = 1000;
  std::size_t const end = std::min(begin + kPiece, length);
  return end < length && Unicode::IsHighSurrogate(text[end - 1]) ? end - 1 : end;
}

// Still SQL_NEED_DATA: the driver doesn't say for which parameter.
SQLRETURN PutLongValues(SQLHSTMT statement) {
  SQLPOINTER token = nullptr;
  SQLRETURN result;
  while ((result = SQLParamData(statement, &token)) == SQL_NEED_DATA && token) {
    auto& parameter = *static_cast<ODBCColumn*>(token);
    auto* const text = static_cast<char16_t*>(parameter.GetBuffer());
    std::size_t const length = static_cast<std::size_t>(parameter.GetBufferLength()) / sizeof(char16_t) - 1;
    for (std::size_t begin = 0, end; begin < length; begin = end) {
      end = FindPieceEnd(text, begin, length);
      result = SQLPutData(statement, text + begin, static_cast<SQLLEN>((end - begin) * sizeof(char16_t)));
      if (!SQL_SUCCEEDED(result)) return result;
    }
  }
  return result;
}

SQLRETURN ReadValue(SQLHSTMT statement, ODBCColumn& column, SQLUSMALLINT number) {
  column.BeginPieces();
  for (;;) {
    std::int64_t room = 0;
    void* const place = column.GetNextPiece(room);
    std::int64_t rest = 0;
    SQLRETURN const result = SQLGetData(statement, number, column.GetCType(), place, room, &rest);
    if (result == SQL_NO_DATA) return SQL_SUCCESS;  // the last piece filled its room
    if (!SQL_SUCCEEDED(result)) return result;
    if (!column.TookPiece(rest)) break;
  }
  // It has moved to a larger place, and the next row comes there.
  return column.isBound ? SQLBindCol(statement, number, column.GetCType(), column.GetBuffer(),
                                     column.GetBufferLength(), &column.indicator)
                        : SQLRETURN{SQL_SUCCESS};
}

SQLRETURN Fetch(SQLHSTMT statement, ODBCBatch::Columns const& columns) {
  SQLRETURN result = SQLFetch(statement);
  for (std::size_t i = 0; i < columns.size() && SQL_SUCCEEDED(result); ++i) {
    ODBCColumn& column = *columns[i];
    // Some drivers say less than what then comes.
    if (!column.isBound || column.IsCut())
      result = ReadValue(statement, column, static_cast<SQLUSMALLINT>(i + 1));
  }
  return result;
}

using Clock = std::chrono::steady_clock;
using Rows = std::deque<std::vector<ODBCValue>>;

SQLRETURN FetchRows(SQLHSTMT statement, ODBCBatch::Columns const& columns, Rows& rows,
                    Clock::time_point end) {
  SQLRETURN result;
  do {
    result = Fetch(statement, columns);
    if (!SQL_SUCCEEDED(result)) break;
    std::vector<ODBCValue>& row = rows.emplace_back();
    for (auto const& column : columns) row.push_back(column->GetValue());
  } while (Clock::now() < end);
  return result;
}

}  // namespace

ODBCQuery::ODBCQuery(ODBCConnection& connection, bool scrollable)
    : mConnection(&connection), mWantsScrolling(scrollable) {
  LockMutex const lock(connection.mMutex);
  ++connection.mOpenStatements;
}

ODBCQuery::~ODBCQuery() {
  LockMutex const lock(mConnection->mMutex);
  Reset();
  --mConnection->mOpenStatements;
  mConnection->mLastUse = CurrentTime();
}

// --- Statements --------------------------------------------------------------------------------------------

void ODBCQuery::Release() {
  LockMutex const lock(mConnection->mMutex);
  // The connection has freed the statements that it had before it opened anew.
  if (mHandle && mConnection->mHandle && mConnection->mOpening == mOpening)
    mConnection->Call([statement = mHandle] { return SQLFreeHandle(SQL_HANDLE_STMT, statement); });
  mHandle = nullptr;
  mRows.clear();
  mIsWhole = false;
}

void ODBCQuery::Reset() {
  Release();
  mBatch.reset();
  mColumns.clear();
  mParameters.clear();
  mIndexes.clear();
  mFetchError = 0;
  mRowCount = -1;
  mColumnCount = -1;
  mHasFetched = false;
  mMayHaveMore = false;
}

// A driver goes on when nobody waits for it any more, and still writes into the columns and parameters that it knows.
short ODBCQuery::Await(std::function<short()> const& call) {
  return mConnection->Await([call, columns = mColumns, parameters = mParameters] { return call(); });
}

DBError ODBCQuery::GetError() const {
  return mConnection->GetError(SQL_HANDLE_STMT, mHandle, kErrorStatementFailed);
}

DBError ODBCQuery::SetupStatement() {
  Reset();
  auto const made = std::make_shared<SQLHSTMT>();
  auto const make = [made, handle = mConnection->mHandle] {
    return SQLAllocHandle(SQL_HANDLE_STMT, handle, made.get());
  };
  if (SQL_SUCCEEDED(mConnection->Call(make))) {
    mHandle = *made;
  } else {
    DBError const error = mConnection->GetError(SQL_HANDLE_DBC, mConnection->mHandle, kErrorNoStatement);
    return error == kErrorConnectionLost ? error : DBError(kErrorNoStatement);
  }
  mOpening = mConnection->mOpening;
  auto const set = [this](SQLINTEGER attribute, std::uintptr_t value) {
    return SQL_SUCCEEDED(SQLSetStmtAttrW(mHandle, attribute, reinterpret_cast<SQLPOINTER>(value), 0));
  };
  mIsScrollable =
      mWantsScrolling && !mConnection->IsMySQL() && set(SQL_ATTR_CURSOR_SCROLLABLE, SQL_SCROLLABLE);
  if (mIsScrollable) {
    set(SQL_ATTR_CURSOR_TYPE, SQL_CURSOR_STATIC);
    set(SQL_ATTR_CURSOR_SENSITIVITY, SQL_INSENSITIVE);
  }
  return 0;
}

DBError ODBCQuery::AskHost(ODBCRequest const& request) {
  LockMutex const lock(mConnection->mMutex);
  Reset();
  auto batch = std::make_unique<ODBCBatch>(mConnection->GetDBMSType());
  if (DBError const error = mConnection->mHosted->Ask(request, batch->GetPosition()); error != 0)
    return error;
  if (!batch->Read(mRowCount, mColumns, mParameters)) return kErrorHostLost;
  mColumnCount = static_cast<short>(mColumns.size());
  mBatch = std::move(batch);
  return 0;
}

// A guest's join may have more rows than any disk, and he may be gone before the last one.
DBError ODBCQuery::BatchResults(HBPosition& position, long long maxRows, std::size_t inputs) {
  constexpr long long kRowsAtOnce = 64;
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  ODBCBatch batch(mConnection->GetDBMSType(), position);
  batch.PutRowCount(mRowCount);
  for (std::size_t i = 0; i < mColumns.size(); ++i) batch.PutColumn(i + 1, *mColumns[i]);
  for (std::size_t i = 0; i < mParameters.size(); ++i)
    batch.PutParameter(i + 1, *mParameters[i], i >= inputs);
  for (long long row = 0; (maxRows < 0 || row < maxRows) && NextRow(); ++row) {
    batch.PutRow(mColumns);
    if (!task.Continue()) return kErrorCancelled;
    if (row % kRowsAtOnce == 0 &&
        position.GetFilePtr()->GetFreeSpaceOnVol() < DBSession::GetMinDiskSpaceForWrites())
      return kErrorDiskFull;
  }
  return mFetchError != 0 || batch.IsReadable() ? mFetchError : DBError(kErrorReadWrite);
}

// `operation` tells whether its statement has run. What happened once doesn't happen again, and within a transaction nothing
// may: what came before is lost.
DBError ODBCQuery::Execute(std::function<DBError(bool&)> const& operation) {
  LockMutex const lock(mConnection->mMutex);
  void* connection = nullptr;
  if (DBError const error = mConnection->GetNativeConnection(connection); error != 0) return error;
  for (bool isAgain = false;; isAgain = true) {
    bool hasRun = false;
    DBError error = SetupStatement();
    if (error == 0) error = operation(hasRun);
    bool const isOver = isAgain || !mConnection->IsAutoCommitEnabled() || mConnection->mWasAwaited;
    if (error != kErrorConnectionLost || isOver) return error;
    Reset();
    DBError const failed = mConnection->Reconnect();  // also for the next one
    if (hasRun) return error;
    if (failed != 0) return failed;
  }
}

bool ODBCQuery::Prepare(unistring const& text) {
  auto const prepare = [statement = mHandle, sent = MakeLongEnough(text), isNarrow = mConnection->mIsNarrow] {
    return Send(SQLPrepareW, SQLPrepare, isNarrow, statement, sent);
  };
  return SQL_SUCCEEDED(Await(prepare));
}

bool ODBCQuery::MayHaveSeveral(unistring const& text) const {
  return mConnection->IsMySQL() && HasSemicolon(text);
}

// Whether MySQL gets several commands on a connection that takes one at a time. It refuses them, and the driver for MariaDB keeps the
// connection locked then, too, unless it was only to prepare them. And it crashes when it is asked for more results of a command with others
// in it, as for a trigger.
bool ODBCQuery::NeedsCare(unistring const& text) { return MayHaveSeveral(text) && !Prepare(u"DO 1; DO 1"); }

// To prepare them does no harm. Afterwards the statement has the reason.
bool ODBCQuery::RefusesCommands(unistring const& text) {
  constexpr long kNotPrepared = 1295;  // but run
  if (Prepare(text)) return false;
  unistring messages;
  unistring states;
  long number = 0;
  if (mConnection->mHandle)
    ODBCConnection::GetODBCErrorDetail(SQL_ERROR, messages, states, SQL_HANDLE_STMT, mHandle, number);
  return number != kNotPrepared;
}

// False when a guest's result is larger than his host has room for. MariaDB's driver keeps the connection for the thread that has begun
// with several commands for ever: so it gets one for them, and for all that follows.
bool ODBCQuery::RunDriver(bool hasSeveral, std::function<short()> const& call, short& result) {
  if (mIsOfGuest) ODBCResultWatch::Begin(mHandle);
  if (hasSeveral && !mConnection->mOwnThread) mConnection->mOwnThread = MakeDriverThread();
  result = Await(call);
  return !mIsOfGuest || ODBCResultWatch::End();
}

// A database that is lost amid a statement may have run it. So one that doesn't only read is never sent again, and who is gone has to
// show before.
bool ODBCQuery::IsReady(unistring const& statement) const {
  return !mConnection->IsAutoCommitEnabled() ||
         ODBCRequest{ODBCRequest::kExecute, {statement}}.OnlyReads(*mConnection) || !mConnection->IsDead();
}

DBError ODBCQuery::GetErrorOf(unistring const& statement, bool& mayHaveRun) const {
  DBError const error = GetError();
  mayHaveRun = error == kErrorConnectionLost &&
               !ODBCRequest{ODBCRequest::kExecute, {statement}}.OnlyReads(*mConnection);
  return error;
}

DBError ODBCQuery::ExecuteDirect(unistring const& statement, long long maxRows) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kExecute, {statement, maxRows > 0 ? ToDigits(maxRows) : unistring()}});
  DBError const error = Execute([&](bool& hasRun) -> DBError {
    if (!IsReady(statement)) return kErrorConnectionLost;
    bool const needsCare = NeedsCare(statement);
    if (needsCare) {
      if (RefusesCommands(statement)) return GetError();
      if (DBError const error = SetupStatement(); error != 0) return error;
    }
    if (maxRows > 0)
      SQLSetStmtAttrW(mHandle, SQL_ATTR_MAX_ROWS, reinterpret_cast<SQLPOINTER>(std::uintptr_t(maxRows)), 0);
    auto const run = [handle = mHandle, text = MakeLongEnough(statement), isNarrow = mConnection->mIsNarrow] {
      return Send(SQLExecDirectW, SQLExecDirect, isNarrow, handle, text);
    };
    SQLRETURN result = SQL_SUCCESS;
    if (!RunDriver(!needsCare && MayHaveSeveral(statement), run, result)) return kErrorOutOfMemory;
    hasRun = HasRun(result);
    if (!hasRun) return GetErrorOf(statement, hasRun);
    if (needsCare && HasOnlyCount(mHandle, mRowCount)) return 0;
    DBError const error =
        SetupColumns(mConnection->IsOracle() || mConnection->IsMSSQLServer() || mConnection->IsMySQL());
    return error != 0 ? error : KeepRows(statement, needsCare);
  });
  if (error != 0) Reset();
  return error;
}

DBError ODBCQuery::PrepareAndExecute(unistring const& statement, std::vector<unistring> const& values) {
  if (mConnection->IsRemoteConnection())
    return AskHost({ODBCRequest::kPrepareAndExecute,
                    {statement},
                    {0, 0, static_cast<std::uint16_t>(values.size())},
                    values});
  DBError const error = Execute([&](bool& hasRun) -> DBError {
    if (!IsReady(statement)) return kErrorConnectionLost;
    bool const needsCare = NeedsCare(statement);
    if (!Prepare(statement)) return GetError();
    if (DBError const wrong = SetupParameters(values); wrong != 0) return wrong;
    auto const run = [handle = mHandle] {
      SQLRETURN const result = SQLExecute(handle);
      return result == SQL_NEED_DATA ? PutLongValues(handle) : result;
    };
    SQLRETURN result = SQL_SUCCESS;
    if (!RunDriver(!needsCare && MayHaveSeveral(statement), run, result)) return kErrorOutOfMemory;
    if (result == SQL_NEED_DATA) return kErrorNoParameter;
    hasRun = HasRun(result) && !WasRefused(*mConnection, mHandle, result);
    if (needsCare && hasRun && HasOnlyCount(mHandle, mRowCount)) return 0;
    if (!hasRun) return GetErrorOf(statement, hasRun);
    DBError const wrong = SetupColumns(true);
    return wrong != 0 ? wrong : KeepRows(statement, needsCare);
  });
  if (error != 0) Reset();
  return error;
}

// Values travel as texts, which the driver turns into what the system wants.
DBError ODBCQuery::SetupParameters(std::vector<unistring> const& values) {
  constexpr std::int64_t kMostBytes = 8192;  // of a value that goes with the statement; others follow it
  SQLSMALLINT count = 0;
  if (!SQL_SUCCEEDED(SQLNumParams(mHandle, &count))) return GetError();
  for (std::uint16_t number = 1; number <= count; ++number) {
    SQLSMALLINT type = 0;
    SQLSMALLINT digits = 0;
    SQLSMALLINT nullable = 0;
    SQLULEN size = 0;
    if (!SQL_SUCCEEDED(SQLDescribeParam(mHandle, number, &type, &size, &digits, &nullable)))
      return GetError();
    auto owned = std::make_unique<ODBCColumn>();
    ODBCColumn& parameter = *owned;
    mParameters.push_back(std::move(owned));
    parameter.sqlType = type == SQL_VARCHAR ? SQLSMALLINT{SQL_WVARCHAR} : type;
    parameter.width = static_cast<std::uint32_t>(std::min<SQLULEN>(size, kMostWidth));
    parameter.scale = digits;
    bool const isInput = number <= values.size();
    if (isInput) {
      parameter.SetText(values[number - 1u]);
    } else {
      parameter.MakeRoom(mConnection->GetDBMSType());
      parameter.indicator = SQL_NTS;
    }
    SQLPOINTER place = parameter.GetBuffer();
    std::int64_t const length = parameter.indicator;
    SQLULEN characters = parameter.width;
    if (isInput && length > kMostBytes) {
      parameter.sqlType = SQL_WLONGVARCHAR;
      parameter.indicator = SQL_LEN_DATA_AT_EXEC(length);
      characters = std::max(characters, static_cast<SQLULEN>(length));
      place = &parameter;
    }
    if (!SQL_SUCCEEDED(SQLBindParameter(mHandle, number, isInput ? SQL_PARAM_INPUT : SQL_PARAM_OUTPUT,
                                        parameter.GetCType(), parameter.sqlType, characters, digits, place,
                                        parameter.GetBufferLength(), &parameter.indicator)))
      return GetError();
  }
  return 0;
}

// --- Results -----------------------------------------------------------------------------------------------

// The server may still be at work on it. False: see RunDriver.
bool ODBCQuery::NextResult(short& result) {
  auto const goOn = [handle = mHandle] { return SQLMoreResults(handle); };
  return RunDriver(false, goOn, result);
}

// Those of a statement that answers several begin with the first that has columns.
DBError ODBCQuery::SetupColumns(bool mayBind) {
  SQLSMALLINT count = 0;
  for (;;) {
    if (!SQL_SUCCEEDED(SQLNumResultCols(mHandle, &count))) return GetError();
    SQLLEN rows = -1;
    mRowCount = SQL_SUCCEEDED(SQLRowCount(mHandle, &rows)) ? rows : -1;
    if (count != 0) break;
    SQLRETURN more = SQL_SUCCESS;
    if (!NextResult(more)) return kErrorOutOfMemory;
    if (more == SQL_NO_DATA) return 0;
    if (!SQL_SUCCEEDED(more)) return GetError();
  }
  mColumnCount = count;
  for (SQLUSMALLINT number = 1; number <= count; ++number) {
    char16_t name[256] = {};
    SQLSMALLINT length = 0;
    SQLSMALLINT type = 0;
    SQLSMALLINT digits = 0;
    SQLSMALLINT nullable = 0;
    SQLULEN size = 0;
    if (!SQL_SUCCEEDED(
            SQLDescribeColW(mHandle, number, Units(name), 256, &length, &type, &size, &digits, &nullable)))
      return GetError();
    auto owned = std::make_unique<ODBCColumn>();
    ODBCColumn& column = *owned;
    mColumns.push_back(std::move(owned));
    column.name = name;
    column.sqlType = type;
    column.width = static_cast<std::uint32_t>(std::min<SQLULEN>(size, kMostWidth));
    column.scale = digits;
    if (nullable != SQL_NO_NULLS) column.flags |= ODBCColumn::kNullable;
    if (type == SQL_CHAR || type == SQL_WCHAR) column.flags |= ODBCColumn::kFixedWidth;
    column.MakeRoom(mConnection->GetDBMSType());
    // Behind one that is read in pieces all others must be asked for, too.
    mayBind = mayBind && size > 0 && size <= kMostBound;
    column.isBound = mayBind;
    if (mayBind && !SQL_SUCCEEDED(SQLBindCol(mHandle, number, column.GetCType(), column.GetBuffer(),
                                             column.GetBufferLength(), &column.indicator)))
      return GetError();
  }
  return 0;
}

// While a procedure has more results, MariaDB's driver refuses all other statements of the connection, and crashes as the procedure's goes.
// So its rows are kept. They take many times the memory that the driver has for them, and so those of a SELECT are not. A host writes those of
// a guest to the disk at once.
DBError ODBCQuery::KeepRows(unistring const& statement, bool needsCare) {
  bool const isSelect = unistring(statement.substr(0, 6)).CaseInsensitiveEqual(u"SELECT");
  unistring const command = statement.substr(0, statement.find_last_not_of(u"; \t\r\n") + 1);
  if (mColumnCount <= 0 || !mConnection->IsMySQL() || (isSelect && !HasSemicolon(command))) return 0;
  mMayHaveMore = !needsCare;
  if (mIsOfGuest) return 0;
  auto const rows = std::make_shared<Rows>();
  SQLRETURN const result = Await([=, handle = mHandle, columns = mColumns] {
    return FetchRows(handle, columns, *rows, Clock::time_point::max());
  });
  if (result != SQL_NO_DATA) return GetError();
  if (DBError const error = HearRest(); error != 0) return error;
  Release();
  mRows = std::move(*rows);
  mIsWhole = true;
  return 0;
}

// What fails behind the first result shows only there.
DBError ODBCQuery::HearRest() {
  LockMutex const lock(mConnection->mMutex);
  for (SQLRETURN more = SQL_SUCCESS; mMayHaveMore && more != SQL_NO_DATA;) {
    if (!NextResult(more)) return kErrorOutOfMemory;
    if (!HasRun(more)) return GetError();
  }
  return 0;
}

bool ODBCQuery::NextRow() {
  LockMutex const lock(mConnection->mMutex);
  if (mBatch) return mFetchError == 0 && mBatch->NextRow(mColumns, mFetchError);
  mHasFetched = true;
  if (mRows.empty() && !mIsWhole) {
    if (!mHandle || mColumnCount <= 0 || mFetchError != 0) return false;
    if (mOpening != mConnection->mOpening || !mConnection->mHandle) {
      mFetchError = kErrorConnectionLost;
      return false;
    }
    bool const areHere = mRowCount > 0 && !mIsScrollable;  // the driver has counted them
    SQLRETURN const result = areHere ? Fetch(mHandle, mColumns) : FetchAhead();
    mIsWhole = result == SQL_NO_DATA;
    if (!mIsWhole && !SQL_SUCCEEDED(result)) mFetchError = GetError();
    if (areHere) return SQL_SUCCEEDED(result);
  }
  if (mRows.empty()) return false;
  for (std::size_t i = 0; i < mColumns.size(); ++i) mColumns[i]->SetValue(mRows.front()[i]);
  mRows.pop_front();
  return true;
}

// They may still have to come. To ask for each on another thread would take longer than most rows do.
short ODBCQuery::FetchAhead() {
  constexpr std::chrono::milliseconds kAhead(5);
  auto const rows = std::make_shared<Rows>();
  SQLRETURN const result = Await([=, handle = mHandle, columns = mColumns] {
    return FetchRows(handle, columns, *rows, Clock::now() + kAhead);
  });
  if (mConnection->mHandle) mRows = std::move(*rows);  // else the driver goes on with them
  return result;
}

DBError ODBCQuery::Restart(unistring const& statement) {
  {
    LockMutex const lock(mConnection->mMutex);
    bool const isOpen =
        mHandle && mColumnCount > 0 && mConnection->mHandle && mOpening == mConnection->mOpening;
    if ((isOpen || mIsWhole) && !mHasFetched) return 0;
    if (isOpen && mIsScrollable) {
      SQLRETURN const result =
          Await([statement = mHandle] { return SQLFetchScroll(statement, SQL_FETCH_ABSOLUTE, 0); });
      mRows.clear();
      mIsWhole = false;
      mFetchError = 0;
      return HasRun(result) ? DBError() : GetError();
    }
  }
  return ExecuteDirect(statement);
}

// --- Columns -----------------------------------------------------------------------------------------------

ODBCColumn const* ODBCQuery::FindColumn(int index) const {
  return index >= 0 && static_cast<std::size_t>(index) < mColumns.size()
             ? mColumns[static_cast<std::size_t>(index)].get()
             : nullptr;
}

bool ODBCQuery::GetFlag(int index, std::uint32_t flag) const {
  ODBCColumn const* const column = FindColumn(index);
  return column && (column->flags & flag);
}

unistring ODBCQuery::GetColumnName(int index) const {
  ODBCColumn const* const column = FindColumn(index);
  return column ? column->name : unistring();
}

int ODBCQuery::GetColumnIndexByName(unistring const& name) {
  if (mIndexes.empty()) {
    for (std::size_t i = 0; i < mColumns.size(); ++i) mIndexes[mColumns[i]->name] = static_cast<int>(i);
  }
  auto const found = mIndexes.find(name);
  return found == mIndexes.end() ? -1 : found->second;
}

short ODBCQuery::GetColumnType(int index) const {
  ODBCColumn const* const column = FindColumn(index);
  return column ? column->sqlType : short{0};
}
DBDataType ODBCQuery::GetColumnDBDataType(int index) const {
  return ODBCColumn::GetDataType(GetColumnType(index), GetColumnWidth(index), mConnection->GetDBMSType());
}
short ODBCQuery::GetFixedDateTimeType(unsigned long long width) const {
  bool const isDate = ODBCColumn::GetDataType(SQL_TYPE_TIMESTAMP, static_cast<std::uint32_t>(width),
                                              mConnection->GetDBMSType()) == kDataDate;
  return isDate ? SQL_DATE : SQL_TYPE_TIMESTAMP;
}
std::uint32_t ODBCQuery::GetColumnWidth(int index) const {
  ODBCColumn const* const column = FindColumn(index);
  return column ? column->width : 0;
}
short ODBCQuery::GetColumnScale(int index) const {
  ODBCColumn const* const column = FindColumn(index);
  return column ? column->scale : short{0};
}
bool ODBCQuery::GetColumnNullable(int index) const { return GetFlag(index, ODBCColumn::kNullable); }
bool ODBCQuery::GetColumnAutoUniqueValue(int index) const { return GetFlag(index, ODBCColumn::kAutoUnique); }
bool ODBCQuery::GetColumnHasUnicodeType(int index) const { return GetFlag(index, ODBCColumn::kUnicode); }
bool ODBCQuery::GetColumnHasDatetimeSecondPrecision(int index) const {
  return GetFlag(index, ODBCColumn::kSmallDatetime);
}
bool ODBCQuery::GetColumnIsGUID(int index) const { return GetFlag(index, ODBCColumn::kGUID); }
bool ODBCQuery::GetColumnIsDatetimeOffset(int index) const {
  return GetFlag(index, ODBCColumn::kDatetimeOffset);
}
bool ODBCQuery::GetColumnIsDatetime2(int index) const { return GetFlag(index, ODBCColumn::kDatetime2); }
bool ODBCQuery::GetColumnIsEnumeration(int index) const { return GetFlag(index, ODBCColumn::kEnumeration); }
bool ODBCQuery::GetColumnIsRanked(int index) const { return GetFlag(index, ODBCColumn::kRanked); }

bool ODBCQuery::GetColumnHasDefaultValue(int index) const {
  ODBCColumn const* const column = FindColumn(index);
  return column && column->defaultValue;
}
void ODBCQuery::GetColumnDefaultValueAsUnistring(int index, unistring& text, bool& isNull) const {
  isNull = !GetColumnHasDefaultValue(index);
  text = isNull ? unistring() : *FindColumn(index)->defaultValue;
}

// --- Values ------------------------------------------------------------------------------------------------

void ODBCQuery::GetColumnData(int index, DBData& data) {
  ODBCColumn const* const column = FindColumn(index);
  column ? static_cast<void>(column->GetData(data)) : data.Clear();
}

DBData& ODBCQuery::GetTempDBData() {
  if (!mValue) mValue.reset(DBData::GrabTempBuffer());
  mValue->SetLocale(Locale::kExact);
  return *mValue;
}
DBData& ODBCQuery::GetColumnDBData(int index) {
  GetColumnData(index, GetTempDBData());
  return *mValue;
}

unistring ODBCQuery::GetColumnUnistringData(int index, bool* isNull) {
  ODBCColumn const* const column = FindColumn(index);
  unistring text;
  bool const hasValue = column && column->GetText(text);
  if (isNull) *isNull = !hasValue;
  return text;
}

void ODBCQuery::GetOutputParameterAsUnistring(int index, unistring& text, bool& isNull) {
  bool const exists = index >= 0 && static_cast<std::size_t>(index) < mParameters.size();
  isNull = !exists || !mParameters[static_cast<std::size_t>(index)]->GetText(text);
  if (isNull) text.clear();
}

}  // namespace QNODBC
