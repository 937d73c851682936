/*
 * Builds lock users from file users and later tells whether the connection or the host login
 * behind them is gone. What DBLockSessions says of a file user is copied at construction, so a
 * later answer can be compared with it.
 */
#include "vaultine/locks/DBLockUser.h"

#include "support/Debug.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

DBLockUser::DBLockUser(DBFileUser const& fileUser, std::uint32_t transactionId)
    : DBLockUser(DBLockSessions::Get().Describe(fileUser), transactionId) {}

DBLockUser::DBLockUser(DBLockFileUser const& fileUser, std::uint32_t transactionId)
    : mSessionId(fileUser.sessionId),
      mTransactionId(transactionId),
      mConnection(fileUser.connection),
      mHostLogin(fileUser.hostLogin),
      mIsLocal(!fileUser.isHosted) {}

// A changed login number means that the host was lost in between, even if it is connected again
// now. Local users have no host to lose.
bool DBLockUser::HasLostLocks(DBFileUser const& fileUser) const {
  return !mIsLocal && mHostLogin != DBLockSessions::Get().Describe(fileUser).hostLogin;
}

// Needs a connection, which IsLost checks first. A call still under way keeps the user from
// counting as lost.
bool DBLockUser::IsConnectionLost() const {
  RCConnectionAccess& connections = RCConnectionAccess::Get();
  return !connections.IsConnected(*mConnection.get()) &&
         connections.GetTransactionCount(*mConnection.get(), mSessionId) == 0;
}

unistring DBLockUser::GetUserNameW(std::int32_t fileId) const {
  unistring account = u"?";
  DBLockSessions::Get().GetAccountName(*this, fileId, account);
  return account;
}

DebugStreamMsg& operator<<(DebugStreamMsg& stream, DBLockUser const& user) {
  if (RCConnection* const connection = user.GetConnection()) {
    unistring name = RCConnectionAccess::Get().GetRemoteName(*connection);
    name.TruncateTo(128);
    stream << "Conn: " << RCConnectionAccess::Get().GetConnectionId(*connection) << " \"" << name << "\" ";
  }
  return stream << "Sess: " << user.GetSessionId() << " Trans: " << user.GetTransactionId();
}

}  // namespace Velmar
