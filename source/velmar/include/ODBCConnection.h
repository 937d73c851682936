#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBError.h"
#include "support/Locks.h"
#include "support/RefCounted.h"

namespace Velmar {
class DBFileUser;
}

// The client of database systems that have an ODBC driver on this machine, or on that of a file's host.
namespace QNODBC {

class ODBCDriverThreads;
class ODBCHostedConnection;

using Velmar::DBError;
using Velmar::unistring;

struct ODBCSystems {
  enum DBMSType : std::uint32_t {
    kDBMS_Other = 0,
    kDBMS_Excel = 1,
    kDBMS_Access = 2,
    kDBMS_Oracle = 3,
    kDBMS_DBase = 4,
    kDBMS_SQLServer = 5,
    kDBMS_MySQL = 6,
  };
};

// What a system is and can do.
struct ODBCDescription : ODBCSystems {
  DBMSType system = kDBMS_Other;
  unistring version;
  std::uint32_t maxQueryLength = 8000;
  char16_t quote = 0;  // around names; 0: there is none
  bool hasDayOfWeek = false;
  bool hasYearMonthDay = false;
  bool hasHourMinuteSecond = false;
  bool hasExtract = false;
  int hostType = 0;  // the kind of program that talks to the driver
};

// A login at a data source. Any thread may use it, but the systems run its statements one after another. It closes while nobody
// uses it and opens by itself when it is needed again.
//
// Errors: 212 a refused login, 9 a refused statement, 1413 a lost connection, 1408 with the driver's text for all others; 20603
// when the host that has it can't be reached.
class VELMAR_EXPORT ODBCConnection : public Velmar::RefCountedObj, public ODBCSystems {
public:
  // Whoever makes one gives it back with DeleteODBCConnection. Statements that are still in use keep it until they end.
  ODBCConnection() noexcept;
  static void DeleteODBCConnection(ODBCConnection* connection);

  // `dataSource` is a name, or a whole connection string. A source that can't be reached is tried five times within 75 seconds,
  // unless the thread's task is cancelled; once that was in vain, each statement tries it once. Where the file
  // user is a guest, the host of his file connects with its own data sources.
  DBError Connect(Velmar::DBFileUser const* fileUser, unistring const& dataSource,
                  Velmar::DBAuthenticationInfo const& credentials, bool isConnectionString, bool autoCommit);
  // Without `force` only when no statement is in use. What was not committed is rolled back.
  void Disconnect(bool force, bool onlyIfIdle);

  DBError SetAutoCommitMode(long mode);  // 1: each statement by itself; else they wait for Commit
  DBError Commit(short completionType);  // 0, or 1 to roll back. 1413: the changes may be lost
  bool IsAutoCommitEnabled() const noexcept { return mAutoCommit; }

  // What the system is and can do; known once it has connected.
  ODBCDescription const& GetDescription() const noexcept { return mDescription; }
  DBMSType GetDBMSType() const noexcept { return mDescription.system; }
  bool IsMSAccess() const noexcept { return mDescription.system == kDBMS_Access; }
  bool IsOracle() const noexcept { return mDescription.system == kDBMS_Oracle; }
  bool IsMSSQLServer() const noexcept { return mDescription.system == kDBMS_SQLServer; }
  bool IsMySQL() const noexcept { return mDescription.system == kDBMS_MySQL; }
  unistring const& GetVersionString() const noexcept { return mDescription.version; }
  bool IsVersion10() const noexcept { return mDescription.version.starts_with(u"10"); }
  bool GreaterOrEqualVersion10() const noexcept {
    return mDescription.version.size() >= 2 && mDescription.version[0] >= u'1' &&
           mDescription.version[1] >= u'0';
  }
  char16_t GetQuoteChar() const noexcept { return mDescription.quote; }  // around names; 0: there is none
  std::uint32_t GetMaxQueryLength() const noexcept { return mDescription.maxQueryLength; }
  bool SetMaxQueryLength(unsigned length);  // of the packets that travel
  bool HasDayOfWeekFunction() const noexcept { return mDescription.hasDayOfWeek; }
  bool HasYearMonthDayFunctions() const noexcept { return mDescription.hasYearMonthDay; }
  bool HasHourMinuteSecondFunctions() const noexcept { return mDescription.hasHourMinuteSecond; }
  bool HasExtractFunction() const noexcept { return mDescription.hasExtract; }
  int GetConnectionHostType() const noexcept { return mDescription.hostType; }
  bool IsRemoteConnection() const noexcept { return mHosted != nullptr; }
  // Whether the database is files that the driver reads and writes as this process, whatever account it is given.
  bool IsOfFiles() const noexcept { return mIsOfFiles; }

  // Connections that nobody has used for two minutes close on a thread of their own, until Shutdown ends it.
  static void CloseInactiveConnections();
  static void Shutdown();

  // All messages and SQLSTATEs that a handle has, a line each. False when there are none.
  static bool GetODBCErrorDetail(long result, unistring& messages, unistring& states, short handleType,
                                 void* handle, long& nativeError);

  // Before the second attempt to connect; each later wait is twice as long.
  static std::atomic<std::uint32_t> sFirstWait;  // milliseconds
  // With a server that stands still: then it counts as lost. Statements may take longer while it answers others.
  static std::atomic<std::uint32_t> sPatience;  // milliseconds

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
  short Await(std::function<short()> const& call);  // of the driver, which has all that it needs
  short Call(std::function<short()> const& call);   // the same, but it doesn't wait for the server
  bool IsDead();
  DBError GetError(short handleType, void* handle, DBError const& without);
  DBError ProcessExtendedError(unistring const& state, unistring const& message, long nativeError) const;

  mutable Velmar::ReentrantMutex mMutex;  // held while it connects and disconnects
  void* mHandle = nullptr;                // the driver manager's
  std::uint32_t mOpening = 0;             // statements of an earlier one have gone with it
  std::int32_t mOpenStatements = 0;
  std::int64_t mLastUse = 0;
  bool mWasAwaited = false;                       // in vain, the last time
  bool mHasLostChanges = false;                   // of a transaction that goes on
  std::shared_ptr<ODBCDriverThreads> mOwnThread;  // for all that the driver does for this opening, or none

  unistring mDataSource;
  Velmar::DBAuthenticationInfo mCredentials;
  bool mIsConnectionString = false;
  std::atomic<bool> mAutoCommit{false};

  ODBCDescription mDescription;
  bool mIsOfFiles = false;
  bool mIsNarrow = false;                         // the driver, which gets statements in UTF-8
  char16_t mEscape = 0;                           // in patterns of names
  std::unique_ptr<ODBCHostedConnection> mHosted;  // in place of the driver manager's
};

struct DSNInfo {
  unistring name;
  unistring description;
  friend bool operator<(DSNInfo const& a, DSNInfo const& b) noexcept {
    return a.name.CaseInsensitiveCompare(b.name) < 0;
  }
};
using DSNList = std::vector<DSNInfo>;

// The data sources by name: those of the host that has the file, or of this machine.
VELMAR_EXPORT void GetDSNList(Velmar::DBFileUser const* fileUser, DSNList& list, bool systemOnly);

}  // namespace QNODBC
