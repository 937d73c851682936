#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "RCConnection.h"
#include "support/Locks.h"

namespace Velmar {

// All connections of the process, by their ids. The ids of its hosts are those that they have given; those of its guests it
// has given itself. They differ from each other but where the process is its own guest, and so both kinds are looked up apart.
class VELMAR_EXPORT RCConnectionList {
public:
  enum Peers : bool { kGuests = false, kHosts = true };

  RCConnectionList() = default;
  ~RCConnectionList() { RemoveAll(); }
  RCConnectionList(RCConnectionList const&) = delete;
  RCConnectionList& operator=(RCConnectionList const&) = delete;

  void Add(RCConnection* connection);  // deletes it one day
  void RemoveAll();                    // those that somebody counts on go with him
  void DisconnectAll();                // and tells their peers

  // Those that are connected; with a reference, or null.
  RCConnectionPtr GetAndIncrementIfConnected(std::uint32_t id, Peers peers = kGuests) const;
  RCConnectionPtr GetAndIncrementIfConnected(RCNetAddress const& address, bool bindOnly) const;
  RCConnectionPtr GetAndIncrementIfConnected(unistring const& macAddress, unistring const& persistentId,
                                             RCConnection::ProtocolEnum protocol, std::uint16_t port,
                                             bool bindOnly) const;  // one machine may have several hosts
  std::vector<RCConnectionPtr> GetHostsLike(RCConnection::Peer const& peer) const;  // at any port
  // Keeps the list as it is until ReleaseHold, which must follow also after null.
  RCConnection* GrabAndHold(std::uint32_t id, Peers peers = kGuests) const;
  void ReleaseHold() const { mLock.ReaderRelease(); }
  std::uint32_t GetConnectionId(
      RCConnection const* connection) const;  // 0: not connected, or none of the list
  SharingLock& GetListLock() const noexcept { return mLock; }
  std::vector<RCConnectionPtr> GetAllInUse() const;  // on which somebody counts

  // Tells the guests who have been silent for a moment what waits for them. Answers after how many milliseconds somebody is who
  // isn't yet; 0: all are.
  std::uint32_t PushNews();
  // Once a second: lets those go on which nobody has counted for a minute, tells the guests what waits for them, and sees to the
  // connection that has been silent for too long. A host is asked whether it lives; a guest has had his time.
  bool TickleAConnection();
  // Asks the guests whose lines have ended whether they live, and lets go of those who don't.
  void CheckGuests() const;

  void SetStatsGathering(bool on);
  void GatherStatistics(std::vector<RCStatsItem>& items, bool reset);
  void GetTotalStatistics(RCStatsItem& total, bool reset);

private:
  friend class RCNetworkStack;
  using Key = std::pair<Peers, std::uint32_t>;
  template <class Visit>
  void ForEach(Visit&& visit) const {
    SharingLockHolder const lock(mLock, SharingLockHolder::kShared);
    for (auto const& [key, connection] : mConnections) visit(*connection);
  }
  static RCConnectionPtr TakeOut(RCConnection* connection);
  void RemoveUnused(std::uint32_t longest, std::size_t most);
  RCConnection* FindNoLock(std::uint32_t id, Peers peers) const;
  RCConnection* FindNoLock(RCNetAddress const& address, bool bindOnly) const;

  mutable SharingLock mLock{SharingLock::kReadersFirst};
  std::map<Key, RCConnection*> mConnections;
};

}  // namespace Velmar
