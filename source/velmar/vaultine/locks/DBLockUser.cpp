#include "vaultine/locks/DBLockUser.h"

#include "support/Debug.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

DBLockUser::DBLockUser(DBFileUser const& fileUser, std::uint32_t transactionId)
    : mTransactionId(transactionId) {
  DBLockFileUser const described = DBLockSessions::Get().Describe(fileUser);
  mSessionId = described.sessionId;
  mConnection = described.connection;
  mIsLocal = !described.isHosted;
}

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
