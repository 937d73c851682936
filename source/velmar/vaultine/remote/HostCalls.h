#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "DBError.h"
#include "DBSession.h"
#include "HBPosition.h"
#include "RCNetworkStack.h"
#include "vaultine/remote/Hosts.h"

namespace Velmar {

Error BindHost(std::string const& host, std::uint16_t port, RCConnectionPtr& connection);
// What travels when a guest opens a file and logs in to it.
Error CallOpenFile(RCConnectionPtr const& connection, unistring const& name, std::int32_t& remoteSerial,
                   std::uint32_t& randomSeed, std::uint64_t& incarnation, bool& isReadOnly);
DBError CallLogin(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                  std::uint32_t number, DBAuthenticationInfo& credentials, HBAbstractKey& account);
void CallLogout(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial);
// Brings the node under `key` of a hosted file to the same place below another root. kNoNode: the host has none.
Error CallDownload(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                   HBAbstractKey const& key, HBPosition const& to, HBPosition::NodeState& state);
// Which of these nodes the host has with another count of changes, or not at all.
Error CallCompareModCounts(RCConnectionPtr const& connection, std::uint32_t session,
                           std::int32_t remoteSerial, HBPosition const& counts, HBPosition& different);
// The children of a node whose keys the children of `list` have.
Error CallDownloadList(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                       HBAbstractKey const& parent, HBPosition const& list, HBPosition& to);

Error CallCreateRecord(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                       std::uint32_t transaction, HBAbstractKey const& table, std::uint32_t count,
                       std::uint64_t& first);
DBError CallSerialize(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                      HBAbstractKey const& table, HBAbstractKey const& field, unistring& value,
                      std::int32_t step, std::uint32_t flags);
DBError CallBuildIndex(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                       HBAbstractKey const& table, HBAbstractKey const& field, std::uint32_t options);
// Runs a query program at the host, and puts what it answers below the program's KDownload.
DBError CallProgram(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                    HBPosition& program);
DBError CallCommit(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t remoteSerial,
                   std::uint32_t transaction, HBPosition const& records, HBPosition const& held);

}  // namespace Velmar
