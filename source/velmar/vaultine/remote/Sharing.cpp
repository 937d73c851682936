/*
 * Passes what is asked about sharing on to the network stack and to the host session that
 * DBSession hands out. Begin asks for that session with true; the other methods here ask with
 * false and must cope with null, which means that nothing is hosted. The session's index holds the
 * shared files and their guests, and Stop empties it before the session goes. GetHostValue looks
 * the other way: it answers for a file that this side has open over a connection to a host.
 */
#include "vaultine/remote/Sharing.h"

#include "DBData.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/Debug.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/RCHostTimeStamp.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// A host announces itself as long as it shares something.
DBError Sharing::Begin(DBFileUser& fileUser) {
  // The network must be up first: when that fails, no host session is asked for and nothing is
  // shared.
  if (Error const error = RCNetworkStack::Get().Initialize(false); error != 0) return error;
  DBError const error = DBSession::GetNetHostSession(true)->GetIndex().Share(fileUser);
  RCNetworkStack::Get().DoNetworkRegistration(true);
  return error;
}

void Sharing::End(DBFile const& file) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return;
  host->GetIndex().EndSharing(file.GetSerialNumber());
  // Other files may still be shared, so the registration ends only when the index has none left.
  if (host->GetIndex().GetFiles().empty()) RCNetworkStack::Get().DoNetworkRegistration(false);
}

void Sharing::LetGo(DBFile const& file) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return;
  // Goes through the guests of every shared file, not only those of the one given, since each of
  // them is told to let go of it.
  for (GuestIndex::File const& other : host->GetIndex().GetFiles()) {
    for (GuestIndex::Guest const& guest : host->GetIndex().GetGuests(other->GetSerialNumber()))
      guest->LetGo(file);
  }
}

bool Sharing::HasBegun(DBFile const& file) const { return FindSharedFile(file.GetSerialNumber()) != nullptr; }

std::uint32_t Sharing::CountGuests(DBFile const& file) const {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return host ? host->GetIndex().CountGuests(file.GetSerialNumber()) : 0;
}

bool Sharing::GetGuestNames(RCConnection& connection, std::uint32_t session, std::int32_t file,
                            unistring& name, unistring& account) const {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  // A guest is found by all three together: connection, session and file number. Without a host
  // the pointer is null, as when nobody matches.
  RefCountedObjPtr<NetGuestFile> const guest =
      host ? host->GetIndex().FindHolder({&connection, session, file}) : nullptr;
  if (!guest) return false;
  name = guest->GetSession().GetShortSessionName();
  account = guest->GetFileUser().GetAuthenticationInfo().GetUserNameW();
  return true;
}

void Sharing::Disconnect(DBFileUser& fileUser, unistring const& message, bool quick) {
  if (std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false))
    static_cast<void>(host->SendDisconnect(fileUser, message, quick));
}

// No call begins any more when the first file goes.
void Sharing::Stop() {
  static_cast<void>(RCNetworkStack::Get().Uninitialize());
  if (std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false))
    host->GetIndex().Clear();
  // The pointer above has ended with its if statement, so this function holds no session any more
  // when it is deleted.
  static_cast<void>(DBSession::DeleteNetHostSession());
}

void Sharing::Announce() { RCNetworkStack::Announce(); }

void Sharing::NoteOpening(unistring const& fileName, DBError const& error) {
  if (std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false))
    host->SetFileLastError(fileName, error.GetCode());
}

unistring Sharing::GetHostName() const { return RCNetworkStack::Get().GetHostName(); }

bool Sharing::AllowsInsecureFullAccess(DBFile const* file) const {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  // Without a host session the answer is true: only an existing one can forbid it. The two methods
  // below follow the same rule.
  return !host || host->IsInsecureFullAccessAllowed(file);
}

bool Sharing::AllowsAutoLogin(DBFile const* file) const {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return !host || host->IsAutoLoginAllowed(file);
}

bool Sharing::AllowsGuestAccount(DBFile const* file) const {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return !host || host->IsGuestAccountAllowed(file);
}

// False means that there is no such value: the main file has no connection, the selector isn't one
// of these, or the text could not be set.
bool Sharing::GetHostValue(DBFileUser const& fileUser, std::uint16_t selector, DBData& value) const {
  RCConnection const* const host = fileUser.GetMainFile()->GetConnection();
  if (!host) return false;
  auto const text = [&](unistring const& result) {
    return value.SetAsText(result, fileUser.GetLocale()) == 0;
  };
  auto const number = [&](std::int64_t result) {
    value.SetAsNumber(FixPt(result));
    return true;
  };
  switch (selector) {
    case 1006:  // fileSize
      return number(RCGetFileSize::Call(fileUser));
    case 1008:  // hostName
      return text(host->GetRemoteName());
    case 1014:  // multiUserState
      // The same for each file that has a connection, without asking the host.
      return number(2);
    case 1030:  // userCount
      return number(RCGetCalcGuestCount::Call(fileUser));
    case 1060:  // currentHostTimeStamp
      value.SetAsTimeStamp(RCHostTimeStamp(fileUser).Call());
      return true;
    case 1075:  // HostIPAddress
      return text(host->GetRemoteAddress().GetAddressNoBrackets());
    case 1090:  // HostApplicationVersion
      return text(host->GetRemoteVersionString());
    case 1103:  // ConnectionState
      return number(host->GetConnectionType());
    case 1112:  // ConnectionAttributes
      return text(host->GetConnectionAttributes());
    default:
      return false;
  }
}

}  // namespace Velmar
