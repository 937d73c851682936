#pragma once

#include <cstdint>

#include "support/Unistring.h"
#include "vaultine/frame/DBMesgAddr.h"

namespace Velmar {

class DBFileUser;
class DebugStreamMsg;
struct DBLockFileUser;

// Who holds a lock: a transaction of a session, here or at the other end of a connection. Local says that
// this process keeps the lock; otherwise the request goes to the host behind the connection.
class VELMAR_EXPORT DBLockUser {
public:
  DBLockUser() noexcept = default;
  DBLockUser(DBFileUser const& fileUser, std::uint32_t transactionId);
  DBLockUser(DBLockFileUser const& fileUser, std::uint32_t transactionId);
  DBLockUser(std::uint32_t sessionId, std::uint32_t transactionId, RCConnection* connection) noexcept
      : DBLockUser(sessionId, transactionId, connection, connection == nullptr) {}
  DBLockUser(std::uint32_t sessionId, std::uint32_t transactionId, RCConnection* connection,
             bool isLocal) noexcept
      : mSessionId(sessionId), mTransactionId(transactionId), mConnection(connection), mIsLocal(isLocal) {}

  std::uint32_t GetSessionId() const noexcept { return mSessionId; }
  void SetSessionId(std::uint32_t id) noexcept { mSessionId = id; }
  std::uint32_t GetTransactionId() const noexcept { return mTransactionId; }
  RCConnection* GetConnection() const noexcept { return mConnection.get(); }
  void SetConnection(RCConnection* connection) noexcept { mConnection = connection; }
  bool IsLocal() const noexcept { return mIsLocal; }
  void Clear() noexcept { mConnection = nullptr; }

  friend bool operator==(DBLockUser const& a, DBLockUser const& b) noexcept {
    return a.mTransactionId == b.mTransactionId && a.IsSameSession(b);
  }
  bool IsSameSession(DBLockUser const& other) const noexcept {
    return mSessionId == other.mSessionId && mConnection == other.mConnection;
  }
  void GetAddress(DBMesgAddr& address) const noexcept { address.Set(mSessionId, mConnection.get()); }
  // A guest whose connection is gone, and for whom no call is under way any more.
  bool IsLost() const { return mConnection && IsConnectionLost(); }
  // Whether the file user has lost his host since, with all that was locked there. Another session may have found it again: what was
  // read under these locks is no longer what the file has.
  bool HasLostLocks(DBFileUser const& fileUser) const;
  unistring GetUserNameW(std::int32_t fileId) const;

private:
  bool IsConnectionLost() const;

  std::uint32_t mSessionId = 0;
  std::uint32_t mTransactionId = 0;
  RCConnectionPtr mConnection;
  std::uint32_t mHostLogin = 0;
  bool mIsLocal = true;
};

DebugStreamMsg& operator<<(DebugStreamMsg& stream, DBLockUser const& user);

}  // namespace Velmar
