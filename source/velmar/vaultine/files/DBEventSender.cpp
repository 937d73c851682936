#include "vaultine/files/DBEventSender.h"

#include "DBResource.h"
#include "DBSession.h"
#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

// Guests have one account in all files, and each reader's language a name for it.
std::unique_ptr<EngineEventMsg> DBEventSender::NewEngineEventMsg(std::int32_t event,
                                                                 DBAuthenticationInfo const& login) {
  if (login.GetUserNameW() == DBAuthenticationInfo::kPredefined)
    return std::make_unique<EngineEventMsg>(event, GetMessageText(119));
  return std::make_unique<EngineEventMsg>(event, login.GetUserNameW(), login.GetOAuthGroupName());
}

void DBEventSender::Send(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser) {
  if (!EngineEventSender::GetEngineEventQ()) return;
  Send(event, login, fileUser,
       event == kLoginSucceeded ? fileUser.GetPrivilegeSetNameNonLocalized() : unistring());
}

void DBEventSender::Send(std::int32_t event, DBAuthenticationInfo const& login, DBFileUser const& fileUser,
                         unistring const& privilegeSetName) {
  std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ();
  if (!queue) return;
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
  message->SetPrivilegeSetName(privilegeSetName);
  queue->PostMsg(message.release());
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

void Post(MsgQ& queue, std::unique_ptr<EngineEventMsg> message, unistring const& privilegeExtension,
          unistring const& sessionName, UniversalPath const& path, std::uint32_t one, std::uint32_t two,
          std::uint32_t three) {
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
    Post(*queue, NewEngineEventMsg(event, login), login.GetPrivilegeExtension(), sessionName, path, one, two,
         three);
  }
}

void DBEventSender::Send(std::int32_t event, unistring const& privilegeExtension,
                         unistring const& sessionName, UniversalPath const& path, std::uint32_t one,
                         std::uint32_t two, std::uint32_t three) {
  if (std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ())
    Post(*queue, std::make_unique<EngineEventMsg>(event), privilegeExtension, sessionName, path, one, two,
         three);
}

}  // namespace Velmar
