#pragma once

#include "RCTransaction.h"
#include "vaultine/odbc/ODBCHost.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/RCUploadDownload.h"

// A guest's external tables lie where his file does: its host has the drivers and the data sources, and connects for him.

namespace QNODBC {

using Velmar::DBFileUser;
using Velmar::HBPosition;
using Velmar::RCConnection;
using Velmar::RCConnectionPtr;
using Velmar::RCTransaction;
using Velmar::RCUploadDownload;

void InstallODBCHosts();
// A guest has gone, or one of his logins has ended. What he had connected closes once the last call on it has ended.
void DropODBCConnections(RCConnection const& guest);
void DropODBCConnections(Velmar::NetGuestId const& login);
bool HasODBCConnections(RCConnection const& guest);

// 20: the data sources of the host, for those who have a file open there.
class RCGetDSNList final : public RCUploadDownload {
public:
  explicit RCGetDSNList(DBFileUser const& fileUser) : RCUploadDownload(fileUser, 20, 1048618) {}
  using RCUploadDownload::RCUploadDownload;
  DBError Call(DSNList& list, bool systemOnly);

private:
  void PushRequest() override { Push(mSystemOnly); }
  void PopRequest() override { Pop(mSystemOnly); }
  bool TakesData() const noexcept override { return false; }
  void PerformOperation() override;
  std::uint16_t mSystemOnly = 0;
};

// 21: connects.
class RCODBCConnect final : public RCTransaction {
public:
  explicit RCODBCConnect(DBFileUser const& fileUser) : RCTransaction(fileUser, 21, 17966) {}
  using RCTransaction::RCTransaction;
  DBError Call(unistring const& dataSource, Velmar::DBAuthenticationInfo const& credentials,
               bool isConnectionString, bool autoCommit, ODBCDescription& description, std::uint32_t& number);
  bool Perform() override;

private:
  Velmar::PasswordHash MakeHash(unistring const& dataSource) const;
  DBError Connect(ODBCDescription& description, std::uint32_t& number);
};

// 22: commits, and the like. It names no session: the connection is the guest's by the line over which it comes.
class RCODBCCommand final : public RCTransaction {
public:
  explicit RCODBCCommand(RCConnectionPtr const& host) : RCTransaction(host, 22, 514, 0, 0) {}
  using RCTransaction::RCTransaction;
  DBError Call(std::uint32_t connection, std::uint16_t command);
  bool ValidTransaction() const override { return true; }
  bool Perform() override;
};

// 23: a statement, with all that it answers.
class RCODBCQuery final : public RCUploadDownload {
public:
  explicit RCODBCQuery(RCConnectionPtr const& host) : RCUploadDownload(host, 23, 1048624, 0, 0) {}
  using RCUploadDownload::RCUploadDownload;
  DBError Call(std::uint32_t connection, ODBCRequest const& request, HBPosition& batch);
  bool ValidTransaction() const override { return true; }

private:
  void PerformOperation() override;
  void PushResult() override;
  void PopResult() override;
  DBError mError;
};

}  // namespace QNODBC
