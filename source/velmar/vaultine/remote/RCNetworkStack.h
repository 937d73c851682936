#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/remote/RCConnection.h"
#include "vaultine/remote/RCTransaction.h"

namespace omni {
class giopConnection;
}

namespace Velmar {

// The process's part in the client/server protocol: its ORB, the calls that it knows, and its connections.
class RCNetworkStack final : public RCConnectionAccess {
public:
  static RCNetworkStack& Get();

  struct Options {
    std::uint16_t port = 5003;
    std::string certificate;  // PEM with certificate and key; a host without one listens plainly
    std::string authorities;  // PEM; whom a guest believes
  };
  Error Initialize(bool clientOnly, Options const& options);
  void Uninitialize();

  using Factory = std::unique_ptr<RCTransaction> (*)(RCConnection&, std::uint32_t capacity,
                                                     unsigned char* buffer, std::uint32_t length);
  void RegisterTransactionClass(int opcode, Factory factory, char const* name) {
    mClasses[static_cast<std::int8_t>(opcode)] = {factory, name};
  }
  template <class Call>
  void Register(int opcode, char const* name) {
    RegisterTransactionClass(
        opcode,
        [](RCConnection& connection, std::uint32_t capacity, unsigned char* buffer, std::uint32_t length) {
          return std::unique_ptr<RCTransaction>(new Call(connection, capacity, buffer, length));
        },
        name);
  }
  // The length of the reply; 0 for a call that is refused.
  std::uint32_t Dispatch(RCConnection& connection, std::uint32_t capacity, unsigned char* buffer,
                         std::uint32_t length);

  // The connection to a host, made when there is none.
  Error Bind(std::string const& host, std::uint16_t port, RCConnectionPtr& connection);

  std::uint64_t CountSent() {
    std::lock_guard const lock(mMutex);
    std::uint64_t count = 0;
    for (auto const& [id, connection] : mHosts) count += connection->sent;
    return count;
  }

  void CheckGuest(std::uint32_t id);
  void StartPushes();  // tells guests that are silent what is new, and asks silent hosts whether they live
  static std::int64_t Now() noexcept {
    return std::chrono::duration_cast<std::chrono::milliseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
  }
  std::atomic<std::uint32_t> silence{60000};   // of a host, in milliseconds, before it is asked
  std::atomic<std::uint32_t> patience{30000};  // for its answer

  // What the ORB has opened to a peer. Cut, all calls on it end.
  void AddTransport(char const* peer, omni::giopConnection* connection);
  void CutTransports(std::string const& peer);

  // For the servant.
  std::uint32_t Accept(RCJKD12_ptr caller, OctetSeq& information);
  std::shared_ptr<RCConnection> Find(std::uint32_t id, bool isHost = false);
  void SetConnectionLostHandler(std::function<void(RCConnection&)> handler) { mLost = std::move(handler); }
  using Pack = void (*)(RCConnection& connection, std::string& block);
  bool (*hasNews)(RCConnection&) = nullptr;
  Pack pack = nullptr;  // what there is to tell a guest
  void Lose(RCConnection& connection) {
    if (mLost) mLost(connection);
  }

  void AddReference(RCConnection& connection) noexcept override { connection.AddReference(); }
  void ReleaseReference(RCConnection& connection) noexcept override { connection.Release(); }
  bool IsConnected(RCConnection const& connection) override { return connection.IsConnected(); }
  std::uint32_t GetTransactionCount(RCConnection const& connection, std::uint32_t) override {
    return connection.calls;
  }
  std::uint32_t GetConnectionId(RCConnection const& connection) override { return connection.GetId(); }
  unistring GetRemoteName(RCConnection const& connection) override { return connection.remoteName; }

private:
  struct Class {
    Factory factory;
    char const* name;
  };
  void WriteInformation(OctetSeq& to, std::uint32_t at, bool refused);

  std::map<std::int8_t, Class> mClasses;
  std::mutex mMutex;
  std::vector<std::shared_ptr<RCConnection>> mHeld;
  std::map<std::uint32_t, std::shared_ptr<RCConnection>>
      mGuests;  // under the ids that this process gave them
  std::map<std::uint32_t, std::shared_ptr<RCConnection>>
      mHosts;                                    // under those that they gave it, which may be the same
  std::map<std::string, std::uint32_t> mPlaces;  // of hosts, by address
  std::mutex mTransportMutex;
  std::multimap<std::string, omni::giopConnection*> mTransports;  // by the peer's address
  std::map<std::string, std::string> mPeers;                      // those addresses, by the place asked for
  std::uint32_t mNextId = 3;
  std::function<void(RCConnection&)> mLost;
  std::jthread mPushes;
  CORBA::ORB_var mORB;
  RCJKD12_var mSelf;
  PortableServer::POA_var mAdapter;
};

}  // namespace Velmar
