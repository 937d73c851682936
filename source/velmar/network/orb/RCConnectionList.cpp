#include "RCConnectionList.h"

#include <algorithm>

#include "RCNetworkStack.h"
#include "network/orb/RCSenders.h"
#include "support/Debug.h"
#include "support/MemoryReserve.h"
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

std::vector<RCConnectionPtr> RCConnectionList::GetHostsLike(RCConnection::Peer const& peer) const {
  SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
  std::vector<RCConnectionPtr> hosts;
  for (auto const& [key, connection] : mConnections) {
    if (connection->IsConnected() && connection->GotFromBindCall() &&
        connection->GetRemoteProtocolVersion() == peer.protocol &&
        connection->GetRemoteMACAddress() == peer.macAddress &&
        connection->GetRemotePersistentID() == peer.persistentId)
      hosts.emplace_back(connection);
  }
  return hosts;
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

// Where it lives, without its own name: a machine that was switched off may be back with another process.
static std::string_view GetPlace(RCConnection const& connection) {
  std::string_view const object = connection.GetPeerObject();
  return object.substr(0, object.find("QNRPO"));
}

// A guest who comes a second time may have lost his first connection without our knowing. One by which he has not called yet may not
// have reached him.
static bool MayReplace(RCConnection const& connection, RCConnection const& former) {
  if (connection.GotFromBindCall() || former.GotFromBindCall() || !former.IsConnected() ||
      !former.HasCalled())
    return false;
  if (GetPlace(connection) == GetPlace(former)) return true;
  return !connection.IsRemoteMultiSession() && !former.IsRemoteMultiSession() &&
         !connection.GetRemotePersistentID().empty() &&
         connection.GetRemotePersistentID() == former.GetRemotePersistentID();
}

// Another process of the same machine, at the port that the former one had: so that has ended. A machine that is made from the same image,
// and has the address in another network, looks the same, but answers.
static bool IsNextProcess(RCConnection const& connection, RCConnection const& former) {
  return connection.GetPeerObject() != former.GetPeerObject() && GetPlace(connection) == GetPlace(former) &&
         !connection.GetRemotePersistentID().empty() &&
         connection.GetRemotePersistentID() == former.GetRemotePersistentID();
}

// It goes with the last who counts on it.
RCConnectionPtr RCConnectionList::TakeOut(RCConnection* connection) {
  if (!connection) return {};
  std::lock_guard const references(connection->mReferencesMutex);
  connection->mIsListed = false;
  return connection;
}

void RCConnectionList::Add(RCConnection* connection) {
  constexpr std::size_t kMostUnused = 1000;  // whoever connects without end must not fill the memory
  if (!connection) return;
  RCConnectionPtr former;
  RCConnectionPtr replaced;  // one that has ended, and had its number
  std::size_t unused = 0;
  {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    for (auto const& [key, other] : mConnections) {
      if (other->GetReferenceCount() == 0) {
        ++unused;  // it has no locks
      } else if (!former && MayReplace(*connection, *other)) {
        former = other;
      }
    }
    connection->mIsListed = true;
    RCConnection*& place =
        mConnections[{connection->GotFromBindCall() ? kHosts : kGuests, connection->GetConnectionId()}];
    replaced = TakeOut(place);
    place = connection;
  }
  if (unused > kMostUnused) RemoveUnused(0, unused - kMostUnused);
  // Each who waits for the answer takes a thread from the line by which it comes.
  if (!former || former->mIsChecked.exchange(true)) return;
  DebugPrint(16) << "RCConn Add: pinged possible duplicate connection, id " << former->GetConnectionId();
  // A living one answers at once. One that is gone must have lost its locks before the new one asks for them.
  constexpr std::int32_t kLongest = 3000;
  bool const hasAnswered = former->Check()->P(kLongest);
  // Where its machine was switched off, a firewall may keep us from hearing that it is gone.
  if (!hasAnswered && IsNextProcess(*connection, *former)) static_cast<void>(former->HandleTimeout());
  former->mIsChecked = false;
}

// Up to so many on which nobody has counted for so many milliseconds; those of guests by their age. A guest lets go before his
// host does: else he would call by a connection that is there for him alone.
void RCConnectionList::RemoveUnused(std::uint32_t longest, std::size_t most) {
  constexpr std::uint32_t kLater = 10000;
  std::vector<RCConnectionPtr> unused;
  {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    for (auto entry = mConnections.begin(); entry != mConnections.end() && unused.size() < most;) {
      RCConnection* const connection = entry->second;
      std::uint32_t const patience = longest + (longest > 0 && !connection->GotFromBindCall() ? kLater : 0);
      std::lock_guard const references(connection->mReferencesMutex);
      bool const isInUse =
          connection->mReferenceCount > 0 ||
          (connection->IsConnected() && connection->mUnusedSince.DiffCurrentmSecs() < patience);
      if (isInUse) {
        ++entry;
        continue;
      }
      connection->mIsListed = false;
      unused.emplace_back(connection);
      entry = mConnections.erase(entry);
    }
  }
  for (RCConnectionPtr const& connection : unused)
    static_cast<void>(connection->InternalDisconnect(connection->GotFromBindCall()));
}

void RCConnectionList::RemoveAll() {
  std::vector<RCConnectionPtr> all;
  {
    SharingLockHolder const lock(mLock, SharingLockHolder::kExclusive);
    for (auto const& [key, connection] : mConnections) all.push_back(TakeOut(connection));
    mConnections.clear();
  }
  for (RCConnectionPtr const& connection : all) static_cast<void>(connection->InternalDisconnect(true));
}

void RCConnectionList::DisconnectAll() {
  std::vector<RCConnectionPtr> all;
  ForEach([&](RCConnection& connection) { all.emplace_back(&connection); });
  for (RCConnectionPtr const& connection : all) static_cast<void>(connection->InternalDisconnect(true));
}

// --- Keep-alive ----------------------------------------------------------------------------------------------------------

std::uint32_t RCConnectionList::PushNews() {
  MemoryReserve::Patience const patience;  // the herald's thread has nobody to tell
  std::uint32_t next = 0;
  for (RCConnectionPtr const& connection : GetAllInUse()) {
    if (connection->GotFromBindCall()) continue;
    std::uint32_t const silence = Tick(connection->GetLastHeardFrom()).DiffCurrentmSecs();
    bool const isSilent = silence >= kJustNow;
    // Whoever is being told something has an answer to give.
    if (isSilent && connection->PushBackChannelMsgs(false) != 0 && connection->mSendsInProgress == 0)
      continue;
    std::uint32_t const rest = isSilent ? kJustNow : kJustNow - silence;
    next = next == 0 ? rest : std::min(next, rest);
  }
  return next;
}

void RCConnectionList::CheckGuests() const {
  MemoryReserve const reserve;  // the ORB's threads come here when a line ends, and have nobody to tell
  for (RCConnectionPtr const& connection : GetAllInUse()) {
    if (!connection->GotFromBindCall() && connection->mLines.HasEnded()) connection->CheckOnce();
  }
}

bool RCConnectionList::TickleAConnection() {
  constexpr std::uint32_t kLongestUnused = 60000;
  RemoveUnused(kLongestUnused, SIZE_MAX);
  CheckGuests();
  // Also of connections on which nobody counts any more.
  ForEach([](RCConnection& connection) {
    connection.EndLateCalls();
    connection.mLines.LetGoOfIdle();
  });
  RCNetworkStack::Patience const& patience = RCNetworkStack::GetPatience();
  std::uint32_t longest = patience.silence;
  RCConnectionPtr chosen;
  // Its answer may take half a minute, and the engine has other things to do.
  auto const ask = [](RCConnectionPtr const& connection) {
    connection->mIsTickled = true;
    RCSenders::Get().Run([connection] {
      static_cast<void>(connection->HandleTimeout());
      connection->mIsTickled = false;
    });
  };
  for (RCConnectionPtr const& connection : GetAllInUse()) {
    if (connection->mLines.HasMoved()) connection->SetLastHeardFromToNow();
    if (connection->IsReconnecting() || connection->mIsTickled) continue;
    if (connection->GotFromBindCall() && connection->mLines.HasEnded()) {  // he may have been killed
      ask(connection);
      continue;
    }
    std::uint32_t silence = Tick(connection->GetLastHeardFrom()).DiffCurrentmSecs();
    if (silence < kJustNow || connection->PushBackChannelMsgs(false) == 0) continue;
    if (silence > kOneDay) silence = 0;
    if (silence <= longest + (connection->GotFromBindCall() ? 0 : patience.guests.load())) continue;
    longest = silence;
    chosen = connection;
  }
  if (!chosen) return false;
  ask(chosen);
  return true;
}

}  // namespace Velmar
