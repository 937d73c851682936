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

// Every call that this process performs for others, with what else decides about it, and where. One without a row is refused.
constexpr HostRules::Rule HostRules::kRules[] = {
    // To begin with
    {75, kNothing},  // is there a file for him? Account and password, whose guesses are counted: HostLogin
    {77, kNothing},  // names of files. Where that needs a login, those that he may open: HostLogin
    {78, kNothing},  // what a file is, when it is shared with his kind of application: RCOpen
    {80, kNothing},  // logs in. Account and password, as above; room for one more: GuestIndex
    {81, kFile},     // logs out
    // Reading
    {15, kFile},     // a node. No secrets, no tables and pictures that are hidden from him: GuestRights
    {90, kNothing},  // the same, when nobody changes it. Before a login only what that needs: GuestRights
    {92, kFile},     // some records, as a node
    {100, kFile},    // records as they were when he began to read. As what he gets of them now: RCFormerRows
    {89, kFile},     // which nodes have changed, as a node
    {83, kFile},     // the file's size
    {84, kFile},     // how many have the file open
    {82, kSession, true},  // the time
    {93, kHost, true},     // variables of the session here for which that host works: RCDownloadFromTemp
    // Changing
    {13, kFile},  // catalogs and global values, with his rights: DBQueryProgram, GuestEdits
    {91, kFile},  // the same, where he may lock it: GuestRights
    {14, kFile},  // what his next commit has, where it is looked at
    {70, kFile},  // commits. Each record and field with his rights, new ones where he may: RCCommitRecords
    {71, kFile},  // numbers for new records. The right to create some, and room on the disk: RCCommitRecords
    {72, kFile},  // serial numbers. Read and set with the field, taken by who changes records: RCSchemaCalls
    {73, kFile},  // a table follows its definition. Full access: RCSchemaCalls
    {85, kFile},  // builds an index, as anybody's find does
    {86, kFile},  // finds, and edits. Each instruction, field and record with his rights: DBQueryProgram
    {30, kFile},  // a script. The application judges: RCPerformScriptOnHost
    // Locks: DBRemoteLocks
    {60, kFile},         // gets one, where he may: GuestRights; and as many as others leave: DBGuestLockCount
    {61, kFile},         // a stronger one, as above
    {62, kFile},         // gives back one of his own
    {65, kFile},         // or all
    {63, kFile},         // is told of changes, once for each place
    {-64, kFile, true},  // tells of changes, or asks to close the file. That it is closed only its host says
    {-67, kFile, true},  // asks those who have a place to give it back
    {66, kHost, true},   // that this process has a lock for which it has waited
    // Pictures that he sees, has put or may put: GuestContainers
    {87, kFile},  // keeps one, and lets go
    {88, kFile},  // puts one
    {95, kFile},  // a part of one
    {96, kFile},  // a small one
    {97, kFile},  // whether its files are there
    {98, kFile},  // its URL, which the application makes
    {99, kFile},  // moves one to where its field wants it, as a change of the record: DBContainerTransfer
    // External databases: RCODBC
    {20, kFile},  // names of data sources
    {21, kFile},  // connects. Known sources, with his or the file's credentials, a hundred times at most
    {22, kDataSource},  // commits
    {23, kDataSource},  // a statement. By the file's credentials he only reads, unless he may change a table
};

HostRules::Rule const* HostRules::Find(std::int8_t call) {
  auto const* const found =
      std::find_if(std::begin(kRules), std::end(kRules), [&](Rule const& rule) { return rule.call == call; });
  return found != std::end(kRules) ? found : nullptr;
}

bool HostRules::MayPerform(RCTransaction const& call) {
  Rule const* const rule = Find(call.GetOpCode());
  if (!rule) return false;
  if (call.GetConnection().GotFromBindCall()) return rule->isForHosts;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  switch (rule->guest) {
    case kNothing:
      return true;
    case kSession:
      return host && host->GetIndex().HasLogin(call.GetConnection(), call.GetSessionId());
    case kFile:
      return FindGuest(call) != nullptr;
    case kDataSource:
      return QNODBC::HasODBCConnections(call.GetConnection());
    case kHost:
      return false;
  }
  return false;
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
