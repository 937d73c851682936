#include <algorithm>
#include <memory>
#include <set>
#include <vector>

#include "DBFileUser.h"
#include "ODBCConnection.h"
#include "support/MemoryReserve.h"
#include "support/Thread.h"
#include "vaultine/odbc/ODBCHost.h"
#include "vaultine/odbc/OdbcApi.h"

// All connections of the process, the thread that closes those which nobody uses, and the data sources that can be connected.

namespace QNODBC {

using namespace Velmar;

namespace {

// Both outlive what else is global, whose connections may go last. No connection is waited for behind this mutex, and no driver:
// whoever connects needs it.
constinit Mutex gConnectionsMutex;
std::set<ODBCConnection*>& GetConnections() {
  static auto* const connections = new std::set<ODBCConnection*>;
  return *connections;
}

constinit LongWaitMutex gCloserMutex;

}  // namespace

class ODBCConnection::Closer : public Thread {
public:
  enum : std::int32_t { kQuit = 100, kCloseIdle = 501 };
  Closer() { SetName(u"ODBC Closer Thread"); }

private:
  void Main() override {
    while (std::unique_ptr<Msg>(GetMyMsgQ()->GetMsg())->GetCode() != kQuit) CloseIdle();
  }
  // One that is busy isn't idle. And one whose mutex is held here doesn't go before that is released.
  static void CloseIdle() {
    MemoryReserve::Patience const patience;  // this thread has nobody to tell
    std::vector<ODBCConnection*> all;
    {
      LockMutex const lock(gConnectionsMutex);
      all.assign(GetConnections().begin(), GetConnections().end());
    }
    for (ODBCConnection* const connection : all) {
      {
        LockMutex const lock(gConnectionsMutex);
        if (!GetConnections().contains(connection) || !connection->mMutex.TryGrab()) continue;
      }
      connection->Disconnect(false, true);
      connection->mMutex.Release();
    }
  }
};

static std::unique_ptr<ODBCConnection::Closer>& GetCloser() {
  static auto* const closer = new std::unique_ptr<ODBCConnection::Closer>;
  return *closer;
}

void ODBCConnection::Register() {
  LockMutex const lock(gConnectionsMutex);
  GetConnections().insert(this);
}

ODBCConnection::~ODBCConnection() {
  {
    LockMutex const lock(gConnectionsMutex);
    GetConnections().erase(this);
  }
  Disconnect(true, false);
}

void ODBCConnection::DeleteODBCConnection(ODBCConnection* connection) {
  if (connection) connection->Release();
}

void ODBCConnection::CloseInactiveConnections() {
  LockMutex const lock(gCloserMutex);
  {
    LockMutex const connectionsLock(gConnectionsMutex);
    if (GetConnections().empty()) return;
  }
  std::unique_ptr<Closer>& closer = GetCloser();
  if (!closer) {
    closer = std::make_unique<Closer>();
    closer->Start();
  }
  if (closer->GetMyMsgQ()->Count() == 0) closer->GetMyMsgQ()->PostNewMsg(Closer::kCloseIdle);
}

void ODBCConnection::Shutdown() {
  std::unique_ptr<Closer> closer;
  {
    LockMutex const lock(gCloserMutex);
    closer = std::move(GetCloser());
  }
  if (!closer) return;
  closer->GetMyMsgQ()->PostNewMsg(Closer::kQuit);
  closer->Wait();
}

void GetDSNList(DBFileUser const* fileUser, DSNList& list, bool systemOnly) {
  list.clear();
  if (fileUser && fileUser->IsRemote()) {
    if (ODBCHosts::sInstalled)
      static_cast<void>(ODBCHosts::sInstalled->GetSources(*fileUser, list, systemOnly));
    std::sort(list.begin(), list.end());
    return;
  }
  SQLHENV environment = nullptr;  // of its own: who goes through the list of one moves its place there
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment))) return;
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  constexpr SQLSMALLINT kRoom = 256;
  char16_t name[kRoom] = {};
  char16_t description[kRoom] = {};
  SQLUSMALLINT which = systemOnly ? SQL_FETCH_FIRST_SYSTEM : SQL_FETCH_FIRST;
  SQLSMALLINT ignored = 0;
  while (SQL_SUCCEEDED(SQLDataSourcesW(environment, which, Units(name), kRoom, &ignored, Units(description),
                                       kRoom, &ignored))) {
    list.push_back({name, description});
    which = SQL_FETCH_NEXT;
  }
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  std::sort(list.begin(), list.end());
}

}  // namespace QNODBC
