#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "ODBCConnection.h"

namespace Velmar {
class HBPosition;
class SwapIStream;
class SwapOStream;
}  // namespace Velmar

// Who has a file of another machine open uses the drivers and data sources of that machine: its host connects for him.

namespace QNODBC {

class ODBCQuery;

// What a guest's statement asks of the host. Operations have the numbers by which all hosts know them.
struct ODBCRequest {
  enum Operation : std::uint16_t {
    kNone = 0,
    kColumnInfo = 1,
    kExecute = 2,
    kStatistics = 3,
    kPrimaryKeys = 4,
    kTables = 5,
    kSpecialColumns = 6,
    kColumns = 7,
    kPrepareAndExecute = 8,
  };
  Operation operation = kNone;
  unistring texts[4];
  std::uint16_t numbers[3] = {};
  std::vector<unistring> values = {};  // of the parameters

  void Write(std::uint32_t connection, Velmar::SwapOStream& stream) const;
  bool Read(std::uint32_t& connection, Velmar::SwapIStream& stream);
  // False for all that might change something there, and for what can be read in several ways.
  bool OnlyReads(ODBCConnection const& connection) const;
  // Whether the driver would send files of this machine to the database.
  bool SendsFiles() const;
  // On the host: what the statement answers lies below `batch` then. 5: there is no such operation.
  DBError Run(ODBCConnection& connection, Velmar::HBPosition& batch,
              std::function<bool()> const& isWanted) const;
};

// A connection that a host has for a guest, as the guest uses it.
class ODBCHostedConnection {
public:
  enum Command : std::uint16_t {
    kDisconnect = 1,
    kAutoCommit = 2,
    kManualCommit = 3,
    kCommit = 4,
    kRollback = 5
  };
  virtual ~ODBCHostedConnection() = default;  // disconnects
  virtual DBError Ask(ODBCRequest const& request, Velmar::HBPosition& batch) = 0;
  virtual DBError Do(Command command) = 0;
};

// The way to the hosts, which the floor that knows them hands in.
class ODBCHosts {
public:
  virtual ~ODBCHosts() = default;
  virtual DBError Connect(Velmar::DBFileUser const& fileUser, unistring const& dataSource,
                          Velmar::DBAuthenticationInfo const& credentials, bool isConnectionString,
                          bool autoCommit, ODBCDescription& description,
                          std::unique_ptr<ODBCHostedConnection>& connection) = 0;
  virtual DBError GetSources(Velmar::DBFileUser const& fileUser, DSNList& list, bool systemOnly) = 0;
  static inline ODBCHosts* sInstalled = nullptr;
};

// What a guest asks to be connected with: a data source that this machine has, or a string that names one or a registered driver,
// and beside it a server, a port, a database and an account. False for all else: drivers load libraries that other keys name.
// `account` is the one that he has named beside it, and then the one with which the driver connects; empty: none.
bool RestrictConnection(unistring& source, bool isConnectionString, unistring& account,
                        unistring const& password);
// Databases of this machine may let that of its process in without a password. Whoever names it comes as the host himself.
bool IsAccountOfHost(unistring account);

}  // namespace QNODBC
