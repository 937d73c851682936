#include "vaultine/files/DBEventSender.h"

#include "DBResource.h"
#include "DBSession.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

void DBEventSender::Send(Event event, DBAuthenticationInfo const& login, DBFileUser const& fileUser) {
  std::shared_ptr<MsgQ> const queue = EngineEventSender::GetEngineEventQ();
  if (!queue) return;
  bool const isGuest = login.GetUserNameW() == DBAuthenticationInfo::kPredefined;
  auto message = std::make_unique<EngineEventMsg>(
      event, isGuest ? DBResource::GetResourceString(129, 119, 1) : login.GetUserNameW());
  message->SetPrivilegeExtension(login.GetPrivilegeExtension());
  message->SetPath(fileUser.GetUniversalPath());
  message->SetFileName(fileUser.GetUniversalPath().GetName());
  message->SetFileSerialNumber(static_cast<std::uint32_t>(fileUser.GetSerialNumber()));
  message->SetSessionId(fileUser.GetSessionID());
  message->SetSessionName(fileUser.GetSession().GetSessionName());
  if (event == kLoginSucceeded) message->SetPrivilegeSetName(fileUser.GetPrivilegeSetNameNonLocalized());
  queue->PostMsg(message.release());
}

}  // namespace Velmar
