#include "vaultine/remote/RCConnectToServer.h"

#include <algorithm>

#include "DBPassword.h"
#include "DBUserAccount.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "support/ApplicationInfo.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostLogin.h"

namespace Velmar {

namespace {

constexpr std::uint16_t kUsesSessionManager = 1;

}  // namespace

DBError RCConnectToServer::Call(DBAuthenticationInfo const& credentials, unistring const& sessionName,
                                unistring const& keyword) {
  PushCredentials(*this, credentials);
  Push(sessionName);
  Push(keyword);
  Push(credentials.GetUseSessionMgrID() ? kUsesSessionManager : std::uint16_t{0});
  Push(kCallVersion);
  if (Send() != 0 || GetTransactionLength() < 2) return kErrorHostLost;
  DBError error = Pop<std::uint16_t>();
  Pop<std::uint16_t>();
  PopNextStep(*this, DBPassword::GetCallDigest(), error);
  if (error == 0) GetConnection().isConnectedToServer = true;
  return error;
}

bool RCConnectToServer::Perform() {
  Pop<std::uint16_t>();
  auto const flags = Pop<std::uint16_t>();
  unistring const keyword = Pop<unistring>();
  unistring const sessionName = Pop<unistring>();
  DBAuthenticationInfo credentials = PopCredentials(*this);
  if (HasFailed()) return false;
  if (credentials.GetPrivilegeExtension().empty()) credentials.SetPrivilegeExtension(keyword);
  DBError const error = Connect(credentials, sessionName, keyword, flags & kUsesSessionManager);
  ResetPerformPush();
  PushNextStep(*this, DBPassword::GetCallDigest(), error);
  Push(std::uint16_t{0});
  Push(static_cast<std::uint16_t>(error.GetCode()));
  return error == 0;
}

DBError RCConnectToServer::Connect(DBAuthenticationInfo& credentials, unistring const& sessionName,
                                   unistring const& keyword, bool usesSessionManager) {
  if (ApplicationInfo::GetApplicationType() != ApplicationInfo::kServer) return kErrorNotAvailable;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return kErrorAccessDenied;
  RCConnection& connection = GetConnection();
  bool const isKnown = host->GetIndex().IsKnown(connection);
  if (!isKnown) {
    if (DBError const error = Check(credentials, keyword, usesSessionManager); error != 0) return error;
    host->GetIndex().AddSession(connection, GetSessionId());
  }
  connection.isConnectedToServer = true;
  if (connection.GetRemoteApplicationType() == 1) connection.keepsSessions = true;
  DBEventSender::Send(isKnown ? DBEventSender::kConnectedAgain : DBEventSender::kFirstLogin, credentials,
                      sessionName, GetSessionId(), connection);
  return 0;
}

// Whoever can open none of the files has no business here.
DBError RCConnectToServer::Check(DBAuthenticationInfo& credentials, unistring const& keyword,
                                 bool usesSessionManager) {
  if (usesSessionManager) {
    DBUserAccountCatalog::SessionMgrVerify const verify = DBUserAccountCatalog::GetSessionMgrVerify();
    if (!verify || credentials.GetPassword().empty()) return kErrorNoSession;
    return verify(credentials.GetUserNameW().ToUTF8(), credentials.GetPassword().ToUTF8(),
                  GetConnection().GetRemoteAddress().GetAddressNoBrackets().ToUTF8());
  }
  if (credentials.GetType() < DBAuthenticationInfo::kNameAndPassword) return kErrorNoSession;
  if (DBError const error = AskAuthenticator(credentials, GetConnection()); error != 0) return error;
  FileListFilter filter(*this, credentials, keyword, true, true);
  auto const files = DBSession::GetNetHostSession(true)->GetIndex().GetFiles();
  return std::any_of(files.begin(), files.end(), [&](auto const& file) { return filter.Accepts(*file); })
             ? 0
             : kErrorAccessDenied;
}

}  // namespace Velmar
