#include "vaultine/remote/HostRules.h"

#include "DBNotifications.h"
#include "DBSessionInfo.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "SpoofUser.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/RCODBC.h"

namespace Velmar {

namespace {

// By opcode. Anybody may ask for files and say who he is. Whoever reads nodes without a login gets little; see GuestSecrets.
constexpr std::int8_t kBeforeLogin[] = {75, 77, 78, 80, 90};
// These name a connection to an external database, which belongs to the line over which they come.
constexpr std::int8_t kOnDatabases[] = {22, 23};
constexpr std::int8_t kFromHosts[] = {66, 82, 93, -64, -67};

template <std::size_t count>
bool IsOneOf(std::int8_t opcode, std::int8_t const (&opcodes)[count]) {
  return std::find(std::begin(opcodes), std::end(opcodes), opcode) != std::end(opcodes);
}

}  // namespace

bool HostRules::MayPerform(RCTransaction const& call) {
  if (call.GetConnection().GotFromBindCall()) return IsOneOf(call.GetOpCode(), kFromHosts);
  if (IsOneOf(call.GetOpCode(), kBeforeLogin)) return true;
  if (IsOneOf(call.GetOpCode(), kOnDatabases)) return QNODBC::HasODBCConnections(call.GetConnection());
  if (call.GetFileId() != 0) return FindGuest(call) != nullptr;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return host && host->GetIndex().HasLogin(call.GetConnection(), call.GetSessionId());
}

void HostRules::PerformAs(RCTransaction const& call, std::function<void()> const& perform) {
  struct Acting {
    explicit Acting(RCTransaction const& call) {
      SpoofUser::Get().SetAll(call.GetSessionId(), &call.GetConnection());
      if (RefCountedObjPtr<NetGuestFile> const guest = FindGuest(call))
        DBSessionInfo::Get().sessionId = guest->GetSession().GetSessionID();
    }
    ~Acting() {
      SpoofUser::Get().Clear();
      DBSessionInfo::Get() = DBSessionInfo();
    }
  } const acting(call);
  perform();
}

void HostRules::TellNews(RCConnection& connection) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return;
  for (RefCountedObjPtr<NetGuestFile> const& guest : host->GetIndex().GetGuests(connection)) {
    guest->GetSession().ProcessMessages();
    guest->GetNews().Take([&](std::uint32_t code, HBAbstractKey const& key) {
      DBMesg message(DBMesg::kUsualCapacity + key.Length());
      message.SendTo().Set(guest->GetId().session, &connection);
      message.AttnCode() = code | DBNotifications::kHostFileId;
      message.Push(guest->GetId().file);
      message.Push(key);
      message.Push(connection.NumberNews());
      DBNotifications::SendMesg(message, true);
    });
  }
}

std::vector<std::pair<std::uint32_t, std::uint32_t>> HostRules::GetSessions() {
  std::vector<std::pair<std::uint32_t, std::uint32_t>> sessions;
  DBSession::GetSessionList().ForEach([&](DBSession* session) {
    sessions.emplace_back(session->GetSessionID(), session->SecondsIdle());
    return true;
  });
  return sessions;
}

void HostRules::Disconnected(RCConnection& peer) {
  QNODBC::DropODBCConnections(peer);
  DBHostedFile::FollowConnections();
  if (std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false))
    host->GetIndex().RemoveAll(peer);
}

}  // namespace Velmar
