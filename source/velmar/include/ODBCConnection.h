#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBError.h"
#include "support/Locks.h"
#include "support/RefCounted.h"

namespace Velmar {
class DBFileUser;
}

// The client of database systems that have an ODBC driver on this machine.
namespace QNODBC {

using Velmar::DBError;
using Velmar::unistring;

// A login at a data source. Any thread may use it, but the systems run its statements one after another. It closes while nobody
// uses it and opens by itself when it is needed again.
//
// Errors: 212 a refused login, 9 a refused statement, 1413 a lost connection, 1408 with the driver's text for all others.
class VELMAR_EXPORT ODBCConnection : public Velmar::RefCountedObj {
public:
  enum DBMSType : std::uint32_t {
    kDBMS_Other = 0,
    kDBMS_Excel = 1,
    kDBMS_Access = 2,
    kDBMS_Oracle = 3,
    kDBMS_DBase = 4,
    kDBMS_SQLServer = 5,
    kDBMS_MySQL = 6,
  };

  // Whoever makes one gives it back with DeleteODBCConnection. Statements that are still in use keep it until they end.
  ODBCConnection() noexcept : RefCountedObj(true) {}
  static void DeleteODBCConnection(ODBCConnection* connection);

  // `dataSource` is a name, or a whole connection string. A source that can't be reached is tried five times within 75 seconds,
  // unless the thread's task is cancelled; once that was in vain, each statement tries it once. Hosts that connect for the file user's file are NOT BUILT YET.
  DBError Connect(Velmar::DBFileUser const* fileUser, unistring const& dataSource,
                  Velmar::DBAuthenticationInfo const& credentials, bool isConnectionString, bool autoCommit);
  // Without `force` only when no statement is in use. What was not committed is rolled back.
  void Disconnect(bool force, bool onlyIfIdle);

  DBError SetAutoCommitMode(long mode);  // 1: each statement by itself; else they wait for Commit
  DBError Commit(short completionType);  // 0, or 1 to roll back. 1413: the changes are lost
  bool IsAutoCommitEnabled() const noexcept { return mAutoCommit; }

  // What the system is and can do; known once it has connected.
  DBMSType GetDBMSType() const noexcept { return mSystem; }
  bool IsMSAccess() const noexcept { return mSystem == kDBMS_Access; }
  bool IsOracle() const noexcept { return mSystem == kDBMS_Oracle; }
  bool IsMSSQLServer() const noexcept { return mSystem == kDBMS_SQLServer; }
  bool IsMySQL() const noexcept { return mSystem == kDBMS_MySQL; }
  unistring const& GetVersionString() const noexcept { return mVersion; }
  bool IsVersion10() const noexcept { return mVersion.starts_with(u"10"); }
  bool GreaterOrEqualVersion10() const noexcept {
    return mVersion.size() >= 2 && mVersion[0] >= u'1' && mVersion[1] >= u'0';
  }
  char16_t GetQuoteChar() const noexcept { return mQuote; }  // around names; 0: there is none
  std::uint32_t GetMaxQueryLength() const noexcept { return mMaxQueryLength; }
  bool SetMaxQueryLength(unsigned length);  // of the packets that travel
  bool HasDayOfWeekFunction() const noexcept { return mHasDayOfWeek; }
  bool HasYearMonthDayFunctions() const noexcept { return mHasYearMonthDay; }
  bool HasHourMinuteSecondFunctions() const noexcept { return mHasHourMinuteSecond; }
  bool HasExtractFunction() const noexcept { return mHasExtract; }
  int GetConnectionHostType() const noexcept;  // what kind of program talks to the driver

  // Connections that nobody has used for two minutes close on a thread of their own, until Shutdown ends it.
  static void CloseInactiveConnections();
  static void Shutdown();

  // All messages and SQLSTATEs that a handle has, a line each. False when there are none.
  static bool GetODBCErrorDetail(long result, unistring& messages, unistring& states, short handleType,
                                 void* handle, long& nativeError);

  // Before the second attempt to connect; each later wait is twice as long.
  static std::atomic<std::uint32_t> sFirstWait;  // milliseconds

  class Closer;

private:
  friend class ODBCQuery;
  ~ODBCConnection() override;

  DBError GetNativeConnection(void*& handle);
  DBError LoopConnect();
  DBError TryConnect();
  DBError Reconnect();  // once, for a statement whose connection was lost
  void AskDriver();
  DBError SetupConnection();
  DBError RunPlainly(char16_t const* statement);
  DBError ApplyCommitMode();
  void Register();
  void Close();
  bool IsDead() const;
  DBError GetError(short handleType, void* handle, DBError const& without) const;
  DBError ProcessExtendedError(unistring const& state, unistring const& message, long nativeError) const;

  mutable Velmar::ReentrantMutex mMutex;  // held while it connects and disconnects
  void* mHandle = nullptr;                // the driver manager's
  std::uint32_t mOpening = 0;             // statements of an earlier one have gone with it
  std::int32_t mOpenStatements = 0;
  std::int64_t mLastUse = 0;
  bool mWasAwaited = false;  // in vain, the last time

  unistring mDataSource;
  Velmar::DBAuthenticationInfo mCredentials;
  bool mIsConnectionString = false;
  std::atomic<bool> mAutoCommit{false};

  DBMSType mSystem = kDBMS_Other;
  unistring mVersion;
  std::uint32_t mMaxQueryLength = 8000;
  char16_t mQuote = 0;
  char16_t mEscape = 0;  // in patterns of names
  bool mHasDayOfWeek = false;
  bool mHasYearMonthDay = false;
  bool mHasHourMinuteSecond = false;
  bool mHasExtract = false;
};

struct DSNInfo {
  unistring name;
  unistring description;
  friend bool operator<(DSNInfo const& a, DSNInfo const& b) noexcept {
    return a.name.CaseInsensitiveCompare(b.name) < 0;
  }
};
using DSNList = std::vector<DSNInfo>;

// The data sources of this machine by name. Those of the host that has the file are NOT BUILT YET.
VELMAR_EXPORT void GetDSNList(Velmar::DBFileUser const* fileUser, DSNList& list, bool systemOnly);

}  // namespace QNODBC
