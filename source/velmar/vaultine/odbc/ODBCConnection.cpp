#include "ODBCConnection.h"

#include <chrono>

#include "DBFileUser.h"
#include "DBTaskKind.h"
#include "support/ApplicationInfo.h"
#include "support/Clock.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "support/Unicode.h"
#include "vaultine/odbc/ODBCHost.h"
#include "vaultine/odbc/ODBCResultWatch.h"
#include "vaultine/odbc/OdbcApi.h"

namespace QNODBC {

using namespace Velmar;

namespace {

// One for the process, until it ends.
SQLHENV GetEnvironment() {
  static auto& mutex = *new Mutex;
  static SQLHENV environment = nullptr;
  LockMutex const lock(mutex);
  if (environment) return environment;
  SQLHENV made = nullptr;
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &made))) return nullptr;
  if (SQL_SUCCEEDED(
          SQLSetEnvAttr(made, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0)))
    return environment = made;
  SQLFreeHandle(SQL_HANDLE_ENV, made);
  return nullptr;
}

unistring AskText(SQLHDBC connection, SQLUSMALLINT what) {
  char16_t text[64] = {};
  SQLSMALLINT ignored = 0;
  SQLGetInfoW(connection, what, text, sizeof text, &ignored);
  return unistring(text);
}

std::uint32_t AskNumber(SQLHDBC connection, SQLUSMALLINT what) {
  SQLUINTEGER number = 0;
  return SQL_SUCCEEDED(SQLGetInfoW(connection, what, &number, sizeof number, nullptr)) ? number : 0;
}

ODBCConnection::DBMSType FindSystem(unistring const& name) {
  constexpr std::pair<char16_t const*, ODBCConnection::DBMSType> kSystems[] = {
      {u"Microsoft SQL Server", ODBCConnection::kDBMS_SQLServer},
      {u"Oracle", ODBCConnection::kDBMS_Oracle},
      {u"MySQL", ODBCConnection::kDBMS_MySQL},
      {u"ACCESS", ODBCConnection::kDBMS_Access},
      {u"DBASE", ODBCConnection::kDBMS_DBase},
      {u"EXCEL", ODBCConnection::kDBMS_Excel}};
  for (auto const& [part, system] : kSystems) {
    if (name.find(part) != unistring::npos) return system;
  }
  return ODBCConnection::kDBMS_Other;
}

void Free(SQLHDBC connection, bool rollsBack) {
  if (rollsBack) SQLEndTran(SQL_HANDLE_DBC, connection, SQL_ROLLBACK);
  SQLDisconnect(connection);
  SQLFreeHandle(SQL_HANDLE_DBC, connection);
}

// A driver waits for a server that stands still as long as it likes. So `call` has a thread of its own, and all that it needs. None
// when it isn't back in time and `isThere` can't say that the server still answers: then it goes on alone, and `tidyUp` follows it.
std::optional<SQLRETURN> AwaitDriver(std::function<SQLRETURN()> const& call,
                                     std::function<void()> const& tidyUp,
                                     std::shared_ptr<ODBCDriverThreads> const& thread,
                                     std::function<bool()> const& isThere = {}) {
  using Clock = std::chrono::steady_clock;
  struct Call {
    ~Call() {
      if (!isLeft) return;
      MemoryReserve const reserve;  // there is nobody to tell
      tidyUp();
    }
    std::function<void()> tidyUp;
    SQLRETURN result = SQL_ERROR;
    bool isLeft = false;
  };
  auto const state = std::make_shared<Call>();
  state->tidyUp = tidyUp;
  std::chrono::milliseconds const patience(ODBCConnection::sPatience);
  Clock::time_point end = Clock::now() + patience;
  auto const isWanted = [&] {
    if (Clock::now() < end) return true;
    if (!isThere || !isThere()) return false;
    end = Clock::now() + patience;
    return true;
  };
  auto const work = [state, call]() -> DBError {
    state->result = call();
    return 0;
  };
  state->isLeft = ODBCResultWatch::Await(work, isWanted, thread.get()) != 0;
  return state->isLeft ? std::nullopt : std::optional(state->result);
}

}  // namespace

std::atomic<std::uint32_t> ODBCConnection::sFirstWait{5000};
std::atomic<std::uint32_t> ODBCConnection::sPatience{60000};

ODBCConnection::ODBCConnection() noexcept : RefCountedObj(true) {
  mDescription.hostType = ApplicationInfo::MaskExeType(ApplicationInfo::GetExecutableType());
}

DBError ODBCConnection::Connect(DBFileUser const* fileUser, unistring const& dataSource,
                                DBAuthenticationInfo const& credentials, bool isConnectionString,
                                bool autoCommit) {
  LockMutex const lock(mMutex);
  mHosted.reset();
  if (fileUser && fileUser->IsRemote()) {
    if (!ODBCHosts::sInstalled) return kErrorNotPossible;
    return ODBCHosts::sInstalled->Connect(*fileUser, dataSource, credentials, isConnectionString, autoCommit,
                                          mDescription, mHosted);
  }
  if (!GetEnvironment()) return kErrorNoOdbc;
  mDataSource = dataSource;
  mCredentials = credentials;
  mIsConnectionString = isConnectionString;
  mAutoCommit = autoCommit;
  mDescription.system = kDBMS_Other;
  mWasAwaited = false;
  if (DBError const error = LoopConnect(); error != 0) return error;
  AskDriver();
  // Who wants a transaction must not get statements that others see at once.
  if (DBError const error = ApplyCommitMode(); error != 0 && !autoCommit) {
    Close();
    return error;
  }
  static_cast<void>(SetupConnection());  // a system that lacks one of the settings can be read all the same
  Register();
  return 0;
}

void ODBCConnection::AskDriver() {
  std::uint32_t const functions = AskNumber(mHandle, SQL_TIMEDATE_FUNCTIONS);
  auto const hasAll = [functions](std::uint32_t wanted) { return (functions & wanted) == wanted; };
  mDescription.hasYearMonthDay = hasAll(SQL_FN_TD_YEAR | SQL_FN_TD_MONTH | SQL_FN_TD_DAYOFMONTH);
  mDescription.hasHourMinuteSecond = hasAll(SQL_FN_TD_HOUR | SQL_FN_TD_MINUTE | SQL_FN_TD_SECOND);
  mDescription.hasDayOfWeek = hasAll(SQL_FN_TD_DAYOFWEEK);
  mDescription.hasExtract = hasAll(SQL_FN_TD_EXTRACT);

  constexpr std::uint32_t kUsualLength = 8000;
  std::uint32_t const longest = AskNumber(mHandle, SQL_MAX_STATEMENT_LEN);
  mDescription.maxQueryLength = longest != 0 ? longest : kUsualLength;
  mDescription.system = FindSystem(AskText(mHandle, SQL_DBMS_NAME));
  mIsOfFiles = AskNumber(mHandle, SQL_FILE_USAGE) != SQL_FILE_NOT_SUPPORTED;
  mDescription.version = AskText(mHandle, SQL_DBMS_VER);
  mEscape = AskText(mHandle, SQL_SEARCH_PATTERN_ESCAPE).c_str()[0];
  mDescription.quote = AskText(mHandle, SQL_IDENTIFIER_QUOTE_CHAR).c_str()[0];
  bool const isBlank = Unicode::GetCategory(mDescription.quote) == Unicode::kSpace ||
                       (mDescription.quote >= u'\t' && mDescription.quote <= u'\r');
  if (isBlank) mDescription.quote = 0;
  if (IsOracle()) mDescription.quote = u'"';
  // It takes this one in any mode, and the mode that the driver asks about ends with SetupConnection.
  if (IsMySQL()) mDescription.quote = u'`';

  // For a driver without wide characters its manager cuts each letter to a byte; where the locale is UTF-8, only with an emoji among them.
  constexpr char16_t kLetters[] = u"SELECT 'Ł😀'";
  char16_t echo[std::size(kLetters)] = {};
  SQLINTEGER ignored = 0;
  mIsNarrow = mDescription.system == kDBMS_Other &&
              SQL_SUCCEEDED(
                  SQLNativeSqlW(mHandle, Units(kLetters), SQL_NTS, Units(echo), std::size(echo), &ignored)) &&
              unistring(echo).starts_with(u"SELECT 'A");
}

// The system reads and writes values in the form that this engine does, and refuses what it can't store. Weeks begin on Sunday.
DBError ODBCConnection::SetupConnection() {
  switch (mDescription.system) {
    case kDBMS_Oracle: {
      DBError error = RunPlainly(u"ALTER SESSION SET NLS_TERRITORY = 'AMERICA'");
      if (error == 0)
        error = RunPlainly(u"ALTER SESSION SET NLS_TIMESTAMP_FORMAT = 'YYYY-MM-DD HH24:MI:SS.FF6'");
      if (error == 0)
        SQLSetConnectAttrW(mHandle, SQL_ATTR_METADATA_ID, reinterpret_cast<SQLPOINTER>(SQL_TRUE), 0);
      return error;
    }
    case kDBMS_SQLServer:
      static_cast<void>(RunPlainly(u"SET ARITHABORT, CONCAT_NULL_YIELDS_NULL ON;"));
      static_cast<void>(RunPlainly(u"SET NUMERIC_ROUNDABORT OFF;"));
      return RunPlainly(u"SET DATEFIRST 7;");
    case kDBMS_MySQL:
      return RunPlainly(u"SET SQL_MODE='STRICT_ALL_TABLES'");
    default:
      return 0;
  }
}

// On the connection as it is: a statement of ODBCQuery would open it again, and so come back here.
DBError ODBCConnection::RunPlainly(char16_t const* statement) {
  SQLHSTMT handle = nullptr;
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_STMT, mHandle, &handle))) return kErrorNoStatement;
  DBError error;
  if (!SQL_SUCCEEDED(Await([=] { return SQLExecDirectW(handle, Units(statement), SQL_NTS); })))
    error = GetError(SQL_HANDLE_STMT, handle, kErrorStatementFailed);
  if (mHandle) SQLFreeHandle(SQL_HANDLE_STMT, handle);
  return error;
}

DBError ODBCConnection::LoopConnect() {
  constexpr int kAttempts = 5;
  constexpr std::uint32_t kPoll = 100;
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  DBError error = TryConnect();
  std::uint32_t wait = sFirstWait;
  int const attempts = std::exchange(mWasAwaited, false) ? 1 : kAttempts;
  for (int attempt = 1; attempt < attempts && error == kErrorConnectionLost; ++attempt, wait *= 2) {
    for (Tick const begin = Tick::CurrentTick(); begin.DiffCurrentmSecs() < wait;) {
      if (!task.Continue()) return kErrorCancelled;
      Thread::Sleep(std::min(kPoll, wait));
    }
    error = TryConnect();
  }
  mWasAwaited = error == kErrorConnectionLost;
  return error;
}

DBError ODBCConnection::TryConnect() {
  Close();
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_DBC, GetEnvironment(), &mHandle))) {
    mHandle = nullptr;
    return kErrorNoConnection;
  }
  ++mOpening;
  mOwnThread.reset();
  SQLSetConnectAttrW(mHandle, SQL_ATTR_QUIET_MODE, nullptr, 0);  // no driver asks people anything
  auto const connect = [handle = mHandle, dataSource = mDataSource, credentials = mCredentials,
                        isString = mIsConnectionString] {
    unistring const& user = credentials.GetUserNameW();
    unistring const& password = credentials.GetPassword();
    Name const source(dataSource);
    return isString
               ? SQLDriverConnectW(handle, nullptr, source.GetUnits(), source.GetLength(), nullptr, 0,
                                   nullptr, SQL_DRIVER_NOPROMPT)
               : SQLConnectW(handle, source.GetUnits(), source.GetLength(), Units(user.c_str()),
                             Name(user).GetLength(), Units(password.c_str()), Name(password).GetLength());
  };
  std::optional<SQLRETURN> const result =
      AwaitDriver(connect, [handle = mHandle] { Free(handle, false); }, {});
  if (!result) {
    mHandle = nullptr;
    mWasAwaited = true;
    return kErrorConnectionLost;
  }
  if (SQL_SUCCEEDED(*result)) {
    DebugPrint(8) << "A connection is open: " << mHandle;
    return 0;
  }
  DBError error = GetError(SQL_HANDLE_DBC, mHandle, kErrorWrongAccount);
  if (error == kErrorAccessDenied) error = kErrorWrongAccount;
  SQLFreeHandle(SQL_HANDLE_DBC, std::exchange(mHandle, nullptr));
  return error;
}

DBError ODBCConnection::Reconnect() {
  LockMutex const lock(mMutex);
  if (DBError const error = TryConnect(); error != 0) return error;
  if (DBError const error = ApplyCommitMode(); error != 0) return error;
  return SetupConnection();
}

DBError ODBCConnection::GetNativeConnection(void*& handle) {
  LockMutex const lock(mMutex);
  DBError error;
  if (!mHandle) {
    if (mDataSource.empty()) return kErrorNoConnection;  // Connect has not been called
    if (mHasLostChanges) return kErrorConnectionLost;    // the rest would be saved without them
    error = LoopConnect();
    if (error == 0) error = ApplyCommitMode();
    if (error == 0) error = SetupConnection();
  }
  handle = mHandle;
  return error;
}

void ODBCConnection::Disconnect(bool force, bool onlyIfIdle) {
  constexpr std::int64_t kIdleTime = 120;  // seconds
  LockMutex const lock(mMutex);
  mHosted.reset();  // the host's own closes while nobody uses it
  if (onlyIfIdle ? !mAutoCommit || mOpenStatements != 0 || CurrentTime() <= mLastUse + kIdleTime
                 : !force && mOpenStatements != 0)
    return;
  Close();
}

// Its statements go with it.
void ODBCConnection::Close() {
  mHasLostChanges = false;
  SQLHDBC const handle = std::exchange(mHandle, nullptr);
  if (!handle) return;
  AwaitDriver([handle, rollsBack = !mAutoCommit] { return Free(handle, rollsBack), SQLRETURN{SQL_SUCCESS}; },
              [] {}, std::exchange(mOwnThread, nullptr));
}

// A statement may take long. So when the patience ends another connection shows whether the server still answers. Where it doesn't,
// this one is lost.
SQLRETURN ODBCConnection::Await(std::function<SQLRETURN()> const& call) {
  if (!mHandle) return SQL_ERROR;
  auto const isThere = [this] {
    ODBCConnection other;
    other.mDataSource = mDataSource;
    other.mCredentials = mCredentials;
    other.mIsConnectionString = mIsConnectionString;
    return other.TryConnect() != kErrorConnectionLost;
  };
  std::optional<SQLRETURN> const result = AwaitDriver(
      call, [handle = mHandle, rollsBack = !mAutoCommit] { Free(handle, rollsBack); }, mOwnThread, isThere);
  if (!result) {
    mHandle = nullptr;
    mWasAwaited = true;
    mHasLostChanges = !mAutoCommit;
  }
  return result.value_or(SQL_ERROR);
}

SQLRETURN ODBCConnection::Call(std::function<SQLRETURN()> const& call) {
  return mOwnThread ? Await(call) : call();
}

DBError ODBCConnection::ApplyCommitMode() {
  auto const mode = static_cast<std::uintptr_t>(mAutoCommit ? SQL_AUTOCOMMIT_ON : SQL_AUTOCOMMIT_OFF);
  auto const apply = [handle = mHandle, mode] {
    return SQLSetConnectAttrW(handle, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<SQLPOINTER>(mode), 0);
  };
  return SQL_SUCCEEDED(Await(apply)) ? DBError() : GetError(SQL_HANDLE_DBC, mHandle, kErrorStatementFailed);
}

DBError ODBCConnection::SetAutoCommitMode(long mode) {
  LockMutex const lock(mMutex);
  if (mHosted)
    return mHosted->Do(mode == 1 ? ODBCHostedConnection::kAutoCommit : ODBCHostedConnection::kManualCommit);
  mAutoCommit = mode == 1;  // the next connection begins with it, too
  if (mHandle) return ApplyCommitMode();
  return std::exchange(mHasLostChanges, false) ? kErrorConnectionLost : 0;
}

DBError ODBCConnection::Commit(short completionType) {
  LockMutex const lock(mMutex);
  if (mHosted)
    return mHosted->Do(completionType == SQL_COMMIT ? ODBCHostedConnection::kCommit
                                                    : ODBCHostedConnection::kRollback);
  if (!mHandle) {
    mHasLostChanges = false;
    return completionType == SQL_COMMIT && !mAutoCommit ? DBError(kErrorConnectionLost) : DBError();
  }
  // Others are refused meanwhile what a commit of this engine holds.
  std::optional<SQLRETURN> const result = AwaitDriver(
      [handle = mHandle, completionType] { return SQLEndTran(SQL_HANDLE_DBC, handle, completionType); },
      [handle = mHandle, rollsBack = !mAutoCommit] { Free(handle, rollsBack); }, mOwnThread);
  if (!result) {
    mHandle = nullptr;
    return kErrorConnectionLost;
  }
  DBError const error =
      SQL_SUCCEEDED(*result) ? DBError() : GetError(SQL_HANDLE_DBC, mHandle, kErrorStatementFailed);
  // What was lost with its connection is over, and the next transaction gets another one. Some drivers roll back there with success.
  if (error == kErrorConnectionLost || (completionType != SQL_COMMIT && IsDead())) Close();
  return error;
}

bool ODBCConnection::SetMaxQueryLength(unsigned length) {
  LockMutex const lock(mMutex);
  return mHandle &&
         SQL_SUCCEEDED(SQLSetConnectAttrW(mHandle, SQL_ATTR_PACKET_SIZE,
                                          reinterpret_cast<SQLPOINTER>(std::uintptr_t{length}), 0));
}

// --- Errors ------------------------------------------------------------------------------------------------

bool ODBCConnection::GetODBCErrorDetail(long, unistring& messages, unistring& states, short handleType,
                                        void* handle, long& nativeError) {
  constexpr SQLSMALLINT kLongest = 1023;
  messages.clear();
  states.clear();
  nativeError = 0;
  for (SQLSMALLINT record = 1;; ++record) {
    char16_t state[6] = {};
    char16_t message[kLongest + 1] = {};
    SQLINTEGER number = 0;
    SQLSMALLINT length = 0;
    if (!SQL_SUCCEEDED(SQLGetDiagRecW(handleType, handle, record, Units(state), &number, Units(message),
                                      kLongest, &length)))
      return record > 1;
    if (nativeError == 0) nativeError = number;
    if (record > 1) {
      messages += u'\n';
      states += u'\n';
    }
    messages.append(message, static_cast<std::size_t>(std::clamp<SQLSMALLINT>(length, 0, kLongest)));
    states += state;
  }
}

DBError ODBCConnection::GetError(short handleType, void* handle, DBError const& without) {
  if (!mHandle) return kErrorConnectionLost;
  unistring messages;
  unistring states;
  long number = 0;
  DBError const error = GetODBCErrorDetail(SQL_ERROR, messages, states, handleType, handle, number)
                            ? ProcessExtendedError(states, messages, number)
                            : without;
  return error != kErrorAccessDenied && IsDead() ? DBError(kErrorConnectionLost) : error;
}

// Drivers that lose their connection within a statement report all kinds of things, but know it when they are asked.
bool ODBCConnection::IsDead() {
  if (!mHandle) return false;
  auto const isDead = std::make_shared<SQLUINTEGER>(SQL_CD_FALSE);
  SQLRETURN const result = Await([handle = mHandle, isDead] {
    return SQLGetConnectAttrW(handle, SQL_ATTR_CONNECTION_DEAD, isDead.get(), 0, nullptr);
  });
  return !mHandle || (SQL_SUCCEEDED(result) && *isDead == SQL_CD_TRUE);
}

// A system that is not known yet, since the login failed, may be any.
DBError ODBCConnection::ProcessExtendedError(unistring const& state, unistring const& message,
                                             long nativeError) const {
  auto const has = [&message](char16_t const* part) { return message.find(part) != unistring::npos; };
  auto const isAmong = [nativeError](std::initializer_list<long> numbers) {
    return std::find(numbers.begin(), numbers.end(), nativeError) != numbers.end();
  };
  bool const isOther = !IsOracle() && !IsMSSQLServer() && !IsMySQL();
  if (IsOracle() || isOther) {
    // The driver manager gives the old state "S1000" its new name.
    bool const isGeneral = state == u"S1000" || state == u"HY000";
    if (isGeneral && has(u"TNS:protocol adapter error")) return kErrorConnectionLost;
    if (state == u"28000") return kErrorAccessDenied;
  }
  if (IsMySQL() || isOther) {
    // No server, a server that has gone, and a connection that broke while it was written to.
    if (has(u"Lost connection to MySQL") || has(u"MySQL server has gone away") ||
        isAmong({2002, 2003, 2006, 2013, 5014}))
      return kErrorConnectionLost;
    if (has(u"Access denied")) return kErrorAccessDenied;
  }
  if (IsMSSQLServer() || isOther) {
    if (state.starts_with(u"28000")) return kErrorAccessDenied;
    if ((state.starts_with(u"37000") || state.starts_with(u"42000")) &&
        isAmong({229, 230, 262, 4834, 7416, 15067, 15483, 18456}))
      return kErrorAccessDenied;
  }
  if (state == u"08S01" || state == u"08001") return kErrorConnectionLost;
  return ErrorString(kErrorExternalDatabase, message);
}

}  // namespace QNODBC
