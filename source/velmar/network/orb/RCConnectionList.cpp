#include "RCConnectionList.h"

#include <algorithm>

#include "RCNetworkStack.h"
#include "network/orb/RCSenders.h"
#include "support/Debug.h"
#include "support/Thread.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kJustNow = 250;      // milliseconds since which somebody was heard
constexpr std::uint32_t kOneDay = 86400000;  // a longer silence is a clock that has wrapped

RCConnectionPtr HoldConnected(RCConnection* connection) {
  return connection && connection->IsConnected() ? connection : nullptr;
}

}  // namespace

// --- Lookups -------------------------------------------------------------------------------------------------------------

RCConnection* RCConnectionList::FindNoLock(std::uint32_t id, Peers peers) const {
  auto const found = mConnections.find({peers, id});
  return found != mConnections.end() ? found->second : nullptr;
}

RCConnection* RCConnectionList::FindNoLock(RCNetAddress const& address, bool bindOnly) const {
  for (auto const& [key, connection] : mConnections) {
    if (!connection->IsConnected() || (bindOnly && !connection->GotFromBindCall())) continue;
    if (connection->GetResolvedAddress() == address || connection->GetRemoteAddress() == address)
      return connection;
  }
  return nullptr;
}

RCConnectionPtr RCConnectionList::GetAndIncrementIfConnected(std::uint32_t id, Peers peers) const {
  SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
  return HoldConnected(FindNoLock(id, peers));
}

RCConnectionPtr RCConnectionList::GetAndIncrementIfConnected(RCNetAddress const& address,
                                                             bool bindOnly) const {
  SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
  return FindNoLock(address, bindOnly);
}

RCConnectionPtr RCConnectionList::GetAndIncrementIfConnected(unistring const& macAddress,
                                                             unistring const& persistentId,
                                                             RCConnection::ProtocolEnum protocol,
                                                             std::uint16_t port, bool bindOnly) const {
  SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
  for (auto const& [key, connection] : mConnections) {
    if (connection->IsConnected() && (!bindOnly || connection->GotFromBindCall()) &&
        connection->GetRemoteProtocolVersion() == protocol &&
        connection->GetRemoteMACAddress() == macAddress &&
        connection->GetRemotePersistentID() == persistentId &&
        connection->GetResolvedAddress().GetPort() == port)
      return connection;
  }
  return {};
}

RCConnection* RCConnectionList::GrabAndHold(std::uint32_t id, Peers peers) const {
  mLock.GrabAndHold();
  return FindNoLock(id, peers);
}

std::uint32_t RCConnectionList::GetConnectionId(RCConnection const* connection) const {
  SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
  for (auto const& [key, one] : mConnections) {
    if (one == connection) return one->IsConnected() ? key.second : 0;
  }
  return 0;
}

std::vector<RCConnectionPtr> RCConnectionList::GetAllInUse() const {
  SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
  std::vector<RCConnectionPtr> all;
  for (auto const& [key, connection] : mConnections) {
    if (connection->IsConnected() && connection->GetReferenceCount() > 0) all.emplace_back(connection);
  }
  return all;
}

// --- Coming and going ----------------------------------------------------------------------------------------------------

// A guest who comes a second time may have lost his first connection without our knowing.
static bool MayReplace(RCConnection const& connection, RCConnection const& former) {
  if (connection.GotFromBindCall() || former.GotFromBindCall() || !former.IsConnected()) return false;
  if (connection.GetPeerObject() == former.GetPeerObject()) return true;  // the same process
  return !connection.IsRemoteMultiSession() && !former.IsRemoteMultiSession() &&
         !connection.GetRemotePersistentID().empty() &&
         connection.GetRemotePersistentID() == former.GetRemotePersistentID();
}

void RCConnectionList::Add(RCConnection* connection) {
  if (!connection) return;
  RCConnectionPtr former;
  {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    for (auto const& [key, other] : mConnections) {
      if (!former && MayReplace(*connection, *other)) former = other;
    }
    connection->mIsListed = true;
    mConnections[{connection->GotFromBindCall() ? kHosts : kGuests, connection->GetConnectionId()}] =
        connection;
  }
  if (!former) return;
  DebugPrint(16) << "RCConn Add: pinged possible duplicate connection, id " << former->GetConnectionId();
  // A living one answers at once. One that is gone must have lost its locks before the new one asks for them.
  constexpr std::int32_t kLongest = 3000;
  former->Check()->P(kLongest);
}

// Those on which nobody has counted for a while.
void RCConnectionList::RemoveUnused() {
  constexpr std::uint32_t kLongest = 60000;
  std::vector<RCConnectionPtr> unused;
  {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    std::erase_if(mConnections, [&](auto const& entry) {
      RCConnection* const connection = entry.second;
      std::lock_guard const references(connection->mReferencesMutex);
      if (connection->mReferenceCount > 0 || connection->mUnusedSince.DiffCurrentmSecs() < kLongest)
        return false;
      connection->mIsListed = false;
      unused.emplace_back(connection);
      return true;
    });
  }
  for (RCConnectionPtr const& connection : unused) connection->Disconnect();
}

void RCConnectionList::RemoveAll() {
  std::vector<RCConnectionPtr> all;
  {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    for (auto const& [key, connection] : mConnections) {
      std::lock_guard const references(connection->mReferencesMutex);
      connection->mIsListed = false;
      all.emplace_back(connection);
    }
    mConnections.clear();
  }
  for (RCConnectionPtr const& connection : all) connection->Disconnect();
}

void RCConnectionList::DisconnectAll() {
  std::vector<RCConnectionPtr> all;
  ForEach([&](RCConnection& connection) { all.emplace_back(&connection); });
  for (RCConnectionPtr const& connection : all) connection->Disconnect();
}

// --- Keep-alive ----------------------------------------------------------------------------------------------------------

bool RCConnectionList::TickleAConnection() {
  RemoveUnused();
  RCNetworkStack::Patience const& patience = RCNetworkStack::GetPatience();
  std::uint32_t longest = patience.silence;
  RCConnectionPtr chosen;
  for (RCConnectionPtr const& connection : GetAllInUse()) {
    if (connection->IsReconnecting() || connection->mIsTickled) continue;
    std::uint32_t silence = Tick(connection->GetLastHeardFrom()).DiffCurrentmSecs();
    if (silence < kJustNow || connection->PushBackChannelMsgs(false) == 0) continue;
    if (silence > kOneDay) silence = 0;
    if (silence <= longest + (connection->GotFromBindCall() ? 0 : patience.guests.load())) continue;
    longest = silence;
    chosen = connection;
  }
  if (!chosen) return false;
  // Its answer may take half a minute, and the engine has other things to do.
  chosen->mIsTickled = true;
  RCSenders::Get().Run([chosen] {
    static_cast<void>(chosen->HandleTimeout());
    chosen->mIsTickled = false;
  });
  return true;
}

}  // namespace Velmar
