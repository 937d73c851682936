#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "support/Unistring.h"

namespace Velmar {

class RCConnection;

// What the floors below the network ask of its connections. The network installs its one instance while the
// library loads; before that there is no connection to ask about.
class VELMAR_EXPORT RCConnectionAccess {
public:
  static RCConnectionAccess& Get() noexcept { return *sInstance; }
  static void Install(RCConnectionAccess& access) noexcept { sInstance = &access; }

  virtual void AddReference(RCConnection& connection) noexcept = 0;
  virtual void ReleaseReference(RCConnection& connection) noexcept = 0;
  virtual bool IsConnected(RCConnection const& connection) = 0;
  virtual std::uint32_t GetTransactionCount(RCConnection const& connection,
                                            std::uint32_t sessionId) = 0;  // calls in progress
  virtual std::uint32_t GetConnectionId(RCConnection const& connection) = 0;
  virtual unistring GetRemoteName(RCConnection const& connection) = 0;
  // Also when two ways lead there. What hosts say of themselves is no proof of it.
  virtual bool HaveSameHost(RCConnection const& a, RCConnection const& b) noexcept { return &a == &b; }
  // A message for the session that it names at the other end; nobody waits for it.
  virtual void Tell(RCConnection& connection, std::uint32_t code, std::unique_ptr<unsigned char[]> bytes,
                    std::uint32_t size) = 0;
  virtual void Disconnect(RCConnection& connection) = 0;
  virtual void SetStandbyAddress(RCConnection& connection, unistring const& address) = 0;

protected:
  ~RCConnectionAccess() = default;

private:
  static inline RCConnectionAccess* sInstance = nullptr;
};

// Holds one reference of a connection, or none.
class RCConnectionPtr {
public:
  constexpr RCConnectionPtr() noexcept = default;
  RCConnectionPtr(RCConnection* connection) noexcept : mConnection(connection) {
    if (mConnection) RCConnectionAccess::Get().AddReference(*mConnection);
  }
  RCConnectionPtr(RCConnectionPtr const& other) noexcept : RCConnectionPtr(other.mConnection) {}
  RCConnectionPtr(RCConnectionPtr&& other) noexcept
      : mConnection(std::exchange(other.mConnection, nullptr)) {}
  ~RCConnectionPtr() {
    if (mConnection) RCConnectionAccess::Get().ReleaseReference(*mConnection);
  }
  RCConnectionPtr& operator=(RCConnectionPtr other) noexcept {
    std::swap(mConnection, other.mConnection);
    return *this;
  }

  RCConnection* get() const noexcept { return mConnection; }
  RCConnection& operator*() const noexcept { return *mConnection; }
  RCConnection* operator->() const noexcept { return mConnection; }
  explicit operator bool() const noexcept { return mConnection != nullptr; }
  friend bool operator==(RCConnectionPtr const& a, RCConnectionPtr const& b) noexcept {
    return a.mConnection == b.mConnection;
  }

private:
  RCConnection* mConnection = nullptr;
};

// Names a session: one of this process, or one that a connection leads to.
class DBMesgAddr {
public:
  DBMesgAddr() noexcept = default;
  DBMesgAddr(std::uint32_t sessionId, RCConnection* connection) noexcept
      : mSessionId(sessionId), mConnection(connection) {}
  static DBMesgAddr const sNoAddress;

  void Set(std::uint32_t sessionId, RCConnection* connection) noexcept {
    *this = DBMesgAddr(sessionId, connection);
  }
  std::uint32_t GetSessionId() const noexcept { return mSessionId; }
  RCConnection* GetConnection() const noexcept { return mConnection.get(); }
  friend bool operator==(DBMesgAddr const&, DBMesgAddr const&) noexcept = default;

private:
  std::uint32_t mSessionId = 0;
  RCConnectionPtr mConnection;
};

inline DBMesgAddr const DBMesgAddr::sNoAddress;

}  // namespace Velmar
