#include "vaultine/files/DBEventSender.h"

#include "DBResource.h"
#include "DBSession.h"
#include "DBUserAccount.h"
#include "support/Unicode.h"
#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

// Guests have one account in all files, and each reader's language a name for it. No account has a name that is too long for one: some
// clients send a token in its place, and whoever reads that could come with it.
std::unique_ptr<EngineEventMsg> DBEventSender::NewEngineEventMsg(std::int32_t event,
                                                                 DBAuthenticationInfo const& login) {
  unistring const& name = login.GetUserNameW();
  if (name == DBAuthenticationInfo::kPredefined)
    return std::make_unique<EngineEventMsg>(event, GetMessageText(119));
  bool const isToken = Unicode::CountGraphemes(name) > DBCatalogMember::kMaxNameLength;
  return std::make_unique<EngineEventMsg>(event, isToken ? unistring() : name, login.GetOAuthGroupName());
}

void DBEventSender::Send(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser) {
  if (!EngineEventSender::GetEngineEventQ()) return;
  Send(event, login, fileUser,
       event == kLoginSucceeded ? fileUser.GetPrivilegeSetNameNonLocalized() : unistring());
}

void DBEventSender::Send(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser,
                         unistring const& privilegeSetName) {
  std::unique_ptr<EngineEventMsg> message = Make(event, login, fileUser);
  if (!message) return;
  message->SetPrivilegeSetName(privilegeSetName);
  Post(std::move(message));
}

// Who goes on with the next step of his login was refused nothing, and who comes as a guest has told no name.
void DBEventSender::SendRefusal(std::int32_t event, DBAuthenticationInfo const& login,
                                DBFileUser const& fileUser, DBError const& error) {
  bool const hasSignedOn = !login.GetNTAuthentication().empty() && !login.GetIsOAuth();
  bool const isExternal = DBUserAccountCatalog::GetExternalAuthenticator();
  if (error == kErrorNextLoginStep || login.GetType() == DBAuthenticationInfo::kGuest) return;
  if (hasSignedOn && !isExternal) return;
  std::unique_ptr<EngineEventMsg> message = Make(event, login, fileUser);
  if (!message) return;
  message->SetParamOne(hasSignedOn);
  message->SetParamTwo(isExternal);
  message->SetParamThree(static_cast<std::uint32_t>(error.GetCode()));
  Post(std::move(message));
}

std::unique_ptr<EngineEventMsg> DBEventSender::Make(std::int32_t event, DBAuthenticationInfo const& login,
                                                    DBFileUser const& fileUser) {
  if (!EngineEventSender::GetEngineEventQ()) return nullptr;
  auto message = NewEngineEventMsg(event, login);
  message->SetPrivilegeExtension(login.GetPrivilegeExtension());
  message->SetPath(fileUser.GetUniversalPath());
  message->SetFileName(fileUser.GetUniversalPath().GetName());
  message->SetFileSerialNumber(static_cast<std::uint32_t>(fileUser.GetSerialNumber()));
  message->SetSessionId(fileUser.GetSessionID());
  if (RCConnection const* const guest = fileUser.GetGuest()) {
    message->SetSessionId(fileUser.GetGuestSession());
    message->SetConnectionId(RCConnectionAccess::Get().GetConnectionId(*guest));
  }
  message->SetSessionName(fileUser.GetSession().GetSessionName());
  return message;
}

void DBEventSender::Post(std::unique_ptr<EngineEventMsg> message) {
  std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ();
  if (queue && message) queue->PostMsg(message.release());
}

void DBEventSender::Send(std::int32_t event, DBAuthenticationInfo const& login, unistring const& sessionName,
                         std::uint32_t sessionId, RCConnection const& connection) {
  std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ();
  if (!queue) return;
  auto message = NewEngineEventMsg(event, login);
  message->SetPrivilegeExtension(login.GetPrivilegeExtension());
  message->SetSessionName(sessionName);
  message->SetSessionId(sessionId);
  message->SetConnectionId(RCConnectionAccess::Get().GetConnectionId(connection));
  queue->PostMsg(message.release());
}

void DBEventSender::Send(std::int32_t event, DBFileUser const& fileUser) {
  std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ();
  if (!queue) return;
  auto message = NewEngineEventMsg(event, fileUser.GetAuthenticationInfo());
  message->SetPath(fileUser.GetUniversalPath());
  message->SetFileName(fileUser.GetUniversalPath().GetName());
  queue->PostMsg(message.release());
}

namespace {

void PostAboutFile(MsgQ& queue, std::unique_ptr<EngineEventMsg> message, unistring const& privilegeExtension,
                   unistring const& sessionName, UniversalPath const& path, std::uint32_t one,
                   std::uint32_t two, std::uint32_t three) {
  message->SetPrivilegeExtension(privilegeExtension);
  message->SetSessionName(sessionName);
  message->SetPath(path);
  message->SetFileName(path.GetName());
  message->SetParamOne(one);
  message->SetParamTwo(two);
  message->SetParamThree(three);
  queue.PostMsg(message.release());
}

}  // namespace

void DBEventSender::Send(std::int32_t event, DBAuthenticationInfo const& login, unistring const& sessionName,
                         UniversalPath const& path, std::uint32_t one, std::uint32_t two,
                         std::uint32_t three) {
  if (std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ()) {
    PostAboutFile(*queue, NewEngineEventMsg(event, login), login.GetPrivilegeExtension(), sessionName, path,
                  one, two, three);
  }
}

void DBEventSender::Send(std::int32_t event, unistring const& privilegeExtension,
                         unistring const& sessionName, UniversalPath const& path, std::uint32_t one,
                         std::uint32_t two, std::uint32_t three) {
  if (std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ())
    PostAboutFile(*queue, std::make_unique<EngineEventMsg>(event), privilegeExtension, sessionName, path, one,
                  two, three);
}

}  // namespace Velmar
