#include "vaultine/remote/GuestIndex.h"

#include <sys/resource.h>

#include <algorithm>
#include <chrono>

#include "DBNotifications.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "RCTransaction.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/RCODBC.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

RefCountedObjPtr<NetGuestFile> FindGuest(RCTransaction const& call) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return nullptr;
  return host->GetIndex().Find(
      {&call.GetConnection(), call.GetSessionId(), static_cast<std::int32_t>(call.GetFileId())});
}

std::shared_ptr<NetHostInternalFileUser> FindSharedFile(std::int32_t file) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  return host ? host->GetIndex().FindFile(file) : nullptr;
}
std::shared_ptr<NetHostInternalFileUser> FindSharedFile(RCTransaction const& call) {
  return FindSharedFile(static_cast<std::int32_t>(call.GetFileId()));
}

// --- Files -------------------------------------------------------------------------------------------------

DBError GuestIndex::Share(DBFileUser& fileUser) {
  if (FindFile(fileUser.GetSerialNumber())) return 0;
  // Guests ask for a file by its name alone, and without the extension. When this is a backup, and the other one is closed for a moment,
  // those who come back would go on in here.
  UniversalPath const path = fileUser.GetUniversalPath();
  std::uint32_t const created = fileUser.GetMainFile()->InternalCreation();
  for (File const& other : GetFiles()) {
    if (!other->HasFile() || other->IsMarkedExclusive()) continue;
    UniversalPath const known = other->GetUniversalPath();
    bool const isCopy =
        known.GetBasename() == path.GetBasename() && other->GetMainFile()->InternalCreation() == created;
    if (isCopy || known.GetName() == path.GetName()) return kErrorNameInUse;
  }
  std::shared_ptr<DBFileUser> own;
  if (&fileUser.GetSession() == &mSession) {
    own = fileUser.shared_from_this();
  } else if (DBError const error = mSession.OpenFileUser(own, fileUser.GetUniversalPath()); error != 0) {
    return error;
  }
  std::lock_guard const lock(mMutex);
  mFiles.emplace(fileUser.GetSerialNumber(), std::static_pointer_cast<NetHostInternalFileUser>(own));
  ++mSharings;
  return 0;
}

void GuestIndex::EndSharing(std::int32_t file) {
  File last;  // closed outside of the mutex
  std::lock_guard const lock(mMutex);
  auto const found = mFiles.find(file);
  if (found == mFiles.end()) return;
  for (auto const& [id, guest] : mGuests) {
    if (id.file == file) return;
  }
  last = std::move(found->second);
  mFiles.erase(found);
}

GuestIndex::File GuestIndex::FindFile(std::int32_t file) const {
  std::lock_guard const lock(mMutex);
  auto const found = mFiles.find(file);
  return found != mFiles.end() ? found->second : nullptr;
}

std::vector<GuestIndex::File> GuestIndex::GetFiles() const {
  std::vector<File> files;
  std::lock_guard const lock(mMutex);
  for (auto const& [serial, file] : mFiles) files.push_back(file);
  return files;
}

// Whoever edits one of them has that file alone, and may ask here meanwhile who has locked something. What takes the place of another file
// has seen as many as that one had when it was opened: so each sharing counts as more edits than anybody makes.
std::uint32_t GuestIndex::CountEdits() {
  constexpr std::uint32_t kMoreThanAny = 0x9E3779B1;
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return 0;
  std::uint32_t edits = host->GetIndex().mSharings * kMoreThanAny;
  for (File const& file : host->GetIndex().GetFiles())
    edits += file->GetMainFile()->GetSettledSchemaVersion() + 1;
  return edits;
}

// --- Guests ------------------------------------------------------------------------------------------------

GuestIndex::Guest GuestIndex::Find(NetGuestId const& id) const {
  std::lock_guard const lock(mMutex);
  auto const found = mGuests.find(id);
  return found != mGuests.end() ? found->second : nullptr;
}

GuestIndex::Guest GuestIndex::FindHolder(NetGuestId const& id) const {
  if (Guest guest = Find(id)) return guest;
  std::lock_guard const lock(mMutex);
  auto const found =
      std::find_if(mLeaving.begin(), mLeaving.end(), [&](Leaving const& guest) { return guest.id == id; });
  return found != mLeaving.end() ? found->guest : nullptr;
}

std::vector<GuestIndex::Guest> GuestIndex::GetGuests(RCConnection const& connection) const {
  std::vector<Guest> guests;
  std::lock_guard const lock(mMutex);
  for (auto const& [id, guest] : mGuests) {
    if (id.connection == &connection) guests.push_back(guest);
  }
  return guests;
}

std::vector<GuestIndex::Guest> GuestIndex::GetGuests(std::int32_t file) const {
  std::vector<Guest> guests;
  std::lock_guard const lock(mMutex);
  for (auto const& [id, guest] : mGuests) {
    if (id.file == file) guests.push_back(guest);
  }
  return guests;
}

std::uint32_t GuestIndex::CountGuests(std::int32_t file) const {
  std::lock_guard const lock(mMutex);
  return CountPresent(file);
}

std::uint32_t GuestIndex::CountPresent(std::int32_t file) const {
  auto const guests = std::count_if(mGuests.begin(), mGuests.end(),
                                    [&](auto const& guest) { return guest.first.file == file; });
  auto const leaving = std::count_if(mLeaving.begin(), mLeaving.end(),
                                     [&](Leaving const& guest) { return guest.id.file == file; });
  return static_cast<std::uint32_t>(guests + leaving);
}

bool GuestIndex::HasLogin(RCConnection const& connection, std::uint32_t session) const {
  std::lock_guard const lock(mMutex);
  return HasFile(connection, session);
}

bool GuestIndex::HasFile(RCConnection const& connection, std::uint32_t session) const {
  return std::any_of(mGuests.begin(), mGuests.end(), [&](auto const& guest) {
    return guest.first.connection == &connection && guest.first.session == session;
  });
}

// Two thirds of what the others have left, as with their locks: so there is always room for somebody else.
bool GuestIndex::HasRoom(RCConnection const& connection) const {
  rlimit files{};
  if (::getrlimit(RLIMIT_NOFILE, &files) != 0) return true;
  std::size_t const most = files.rlim_cur / 4 * 3;
  std::lock_guard const lock(mMutex);
  auto const own =
      static_cast<std::size_t>(std::count_if(mGuests.begin(), mGuests.end(), [&](auto const& guest) {
        return guest.first.connection == &connection;
      }));
  return mGuests.size() < most && own < 2 * (most - mGuests.size());
}

DBError GuestIndex::Add(Guest const& guest) {
  NetGuestId const& id = guest->GetId();
  bool isFirst = false;
  {
    // Their accounts may have to be read, and whoever has the file alone may ask here meanwhile who has locked something.
    std::vector<Guest> sameSet;
    std::vector<Guest> sameUser;
    for (Guest const& known : GetGuests(*id.connection)) {
      if (known->GetId().file != id.file || !NetGuestFile::HaveSamePrivileges(*known, *guest)) continue;
      sameSet.push_back(known);
      if (NetGuestFile::AreSameUser(*known, *guest)) sameUser.push_back(known);
    }
    auto const isOneOf = [](std::vector<Guest> const& guests, Guest const& known) {
      return std::find(guests.begin(), guests.end(), known) != guests.end();
    };
    std::lock_guard const lock(mMutex);
    if (!mFiles.contains(id.file) || mClosing.contains(id.file)) return kErrorFileClosed;
    bool const isNew =
        !mSessions.contains({id.connection, id.session}) && !HasFile(*id.connection, id.session);
    bool isOnly = true;
    bool isSetKnown = false;
    bool isUserKnown = false;
    for (auto const& [other, known] : mGuests) {
      if (other.connection != id.connection || other.file != id.file) continue;
      guest->ShareNews(*known);
      isOnly = false;
      isSetKnown = isSetKnown || isOneOf(sameSet, known);
      isUserKnown = isUserKnown || isOneOf(sameUser, known);
    }
    if (!isOnly && !isUserKnown) guest->GetNews().NoteOtherUser(!isSetKnown);
    if (!mGuests.emplace(id, guest).second) return kErrorSingleUser;
    guest->Activate();
    isFirst = isNew && !id.connection->keepsSessions;
  }
  DBFileUser const& fileUser = guest->GetFileUser();
  if (isFirst) DBEventSender::Send(DBEventSender::kFirstLogin, fileUser.GetAuthenticationInfo(), fileUser);
  return 0;
}

bool GuestIndex::Remove(NetGuestId const& id, bool isLost) {
  Guest guest;
  std::list<Leaving>::iterator leaving;
  {
    std::lock_guard const lock(mMutex);
    auto const found = mGuests.find(id);
    if (found == mGuests.end()) return false;
    guest = std::move(found->second);
    mGuests.erase(found);
    leaving = mLeaving.insert(mLeaving.end(), Leaving{id, id.connection, guest});
  }
  End(leaving, std::move(guest), isLost);
  return true;
}

// His last work and his locks end first, then his session. An application that hears of it may close the file at once.
void GuestIndex::End(std::list<Leaving>::iterator leaving, Guest guest, bool isLost) {
  constexpr std::size_t kMostRemembered = 1'000;
  NetGuestId const id = guest->GetId();
  guest->Detach();
  QNODBC::DropODBCConnections(id);
  HBSerialKey<7> const account(guest->GetAccountKey());
  bool isLast = false;
  {
    std::lock_guard const lock(mMutex);
    isLast = !HasFile(*id.connection, id.session) && !id.connection->keepsSessions;
    if (isLast) mSessions.erase({id.connection, id.session});
    if (isLost) {
      for (GivenRows::Range const& rows : guest->GetGivenRows().GetStored())
        mCreatedByLost.emplace_back(id.file, rows);
      for (GivenRows::Range const& rows : guest->GetGivenRows().GetAll())
        mGivenToLost.push_back({id.file, account, rows});
      for (std::uint64_t const commit : guest->GetGivenRows().GetCommits())
        mStoredForLost.emplace_back(id.file, commit);
    }
    leaving->guest.reset();
    while (mCreatedByLost.size() > kMostRemembered) mCreatedByLost.pop_front();
    while (mGivenToLost.size() > kMostRemembered) mGivenToLost.pop_front();
    while (mStoredForLost.size() > 100 * kMostRemembered) mStoredForLost.pop_front();
  }
  std::unique_ptr<EngineEventMsg> news;
  if (isLast) {
    DBFileUser const& fileUser = guest->GetFileUser();
    news = DBEventSender::Make(isLost ? DBEventSender::kLost : DBEventSender::kLastLogout,
                               fileUser.GetAuthenticationInfo(), fileUser);
  }
  guest.reset();
  EndUnused(id.file);
  {
    std::lock_guard const lock(mMutex);
    mLeaving.erase(leaving);
  }
  mLeft.notify_all();
  DBEventSender::Post(std::move(news));
}

// Nobody has it any more but the host, who has opened it for guests alone.
void GuestIndex::EndUnused(std::int32_t serial) {
  if (File const file = FindFile(serial);
      file && !file->InitiatedSharing() && file->GetMainFile()->CountFileUsers() == 1)
    EndSharing(serial);
}

// None of them is held here while another one takes long to end his work.
void GuestIndex::RemoveAll(RCConnection& connection) {
  std::vector<NetGuestId> lost;
  {
    std::lock_guard const lock(mMutex);
    std::erase_if(mSessions, [&](auto const& session) { return session.first == &connection; });
    for (auto const& [id, guest] : mGuests) {
      if (id.connection == &connection) lost.push_back(id);
    }
  }
  for (NetGuestId const& id : lost) Remove(id, true);
}

void GuestIndex::Clear() {
  std::map<NetGuestId, Guest> guests;
  std::map<std::int32_t, File> files;
  {
    std::lock_guard const lock(mMutex);
    guests.swap(mGuests);
    files.swap(mFiles);
    mSessions.clear();
  }
  for (auto const& [id, guest] : guests) guest->Detach();
  guests.clear();
}

void GuestIndex::RemoveLost() {
  std::vector<NetGuestId> lost;
  {
    std::lock_guard const lock(mMutex);
    for (auto const& [id, guest] : mGuests) {
      if (!id.connection->IsConnected() && id.connection->GetTransactionCount(id.session) == 0)
        lost.push_back(id);
    }
  }
  for (NetGuestId const& id : lost) Remove(id, true);
  // A call that was under way may have had a file for longer than the login for which it came.
  for (File const& file : GetFiles()) EndUnused(file->GetMainFile()->GetSerialNumber());
}

// Machines of different networks may have the same addresses.
static bool IsSameProcess(RCConnection const& a, RCConnection const& b) {
  return a.GetPeerObject() == b.GetPeerObject() && a.GetRemotePersistentID() == b.GetRemotePersistentID();
}

void GuestIndex::RemoveFormer(NetGuestId const& id) {
  auto const isAlike = [&id](NetGuestId const& other) {
    return other.session == id.session && other.file == id.file && other.connection != id.connection;
  };
  auto const isSameProcess = [&id](NetGuestId const& other) {
    return IsSameProcess(*other.connection, *id.connection);
  };
  std::vector<NetGuestId> former;
  {
    std::lock_guard const lock(mMutex);
    for (auto const& [other, guest] : mGuests) {
      if (isAlike(other) && (!other.connection->IsConnected() || isSameProcess(other)))
        former.push_back(other);
    }
  }
  for (NetGuestId const& other : former) Remove(other, true);
  // Another thread may have noticed it first, and be about to end his login. But a script of his may take hours. The sessions of other
  // people have the same numbers, and nobody waits for these.
  constexpr std::chrono::seconds kPatience(30);
  std::unique_lock lock(mMutex);
  mLeft.wait_for(lock, kPatience, [&] {
    return std::none_of(mLeaving.begin(), mLeaving.end(),
                        [&](Leaving const& other) { return isAlike(other.id) && isSameProcess(other.id); });
  });
}

bool GuestIndex::HasNews(std::int32_t file, RCConnection const& ofGuest) const {
  std::vector<Guest> const guests = GetGuests(file);
  return guests.empty() || std::any_of(guests.begin(), guests.end(), [&](Guest const& guest) {
           RCConnection& connection = guest->GetConnection();
           return guest->GetNews().HasAny() || connection.HasBackChannelMsgs() ||
                  guest->GetSession().GetNotificationQueue().CountMessages() > 0 ||
                  // At last: what was taken meanwhile has a number by now.
                  (connection.GetConnectionId() == ofGuest.GetConnectionId() &&
                   !ofGuest.HasFollowed(connection.CountNews()));
         });
}

bool GuestIndex::IsGivenToOther(NetGuestId const& id, HBSerialKey<5> const& table, std::uint64_t row) const {
  std::lock_guard const lock(mMutex);
  return std::any_of(mGuests.begin(), mGuests.end(), [&](auto const& each) {
    return each.first.file == id.file && each.first != id && each.second->GetGivenRows().Have(table, row);
  });
}

bool GuestIndex::WasGivenToLost(NetGuestFile const& guest, HBSerialKey<5> const& table,
                                std::uint64_t row) const {
  HBSerialKey<7> const account(guest.GetAccountKey());
  std::lock_guard const lock(mMutex);
  auto const last = std::find_if(mGivenToLost.rbegin(), mGivenToLost.rend(), [&](Given const& given) {
    return given.file == guest.GetId().file && given.rows.Has(table, row);
  });
  return last != mGivenToLost.rend() && !(last->account == account);
}

bool GuestIndex::IsAwaitedByOther(NetGuestId const& id, DBLockPathObj const& path) const {
  std::lock_guard const lock(mMutex);
  return std::any_of(mGuests.begin(), mGuests.end(), [&](auto const& each) {
    return each.first.file == id.file && each.first != id && each.second->Awaits(path);
  });
}

bool GuestIndex::WasCreatedByLost(std::int32_t file, HBSerialKey<5> const& table, std::uint64_t row) const {
  std::lock_guard const lock(mMutex);
  return std::any_of(mCreatedByLost.begin(), mCreatedByLost.end(),
                     [&](auto const& rows) { return rows.first == file && rows.second.Has(table, row); });
}

bool GuestIndex::WasStoredForLost(NetGuestId const& id, std::uint64_t commit) const {
  std::unique_lock lock(mMutex);
  mLeft.wait(lock, [&] {
    return std::none_of(mLeaving.begin(), mLeaving.end(), [&](Leaving const& other) {
      return other.guest && other.guest->GetGivenRows().HasBegun(commit);
    });
  });
  return std::find(mStoredForLost.begin(), mStoredForLost.end(), std::pair(id.file, commit)) !=
             mStoredForLost.end() ||
         std::any_of(mGuests.begin(), mGuests.end(), [&](auto const& each) {
           return each.first.file == id.file && each.first != id &&
                  each.second->GetGivenRows().HasStored(commit);
         });
}

bool GuestIndex::WaitUntilLeft(std::int32_t file, std::uint32_t milliseconds) const {
  std::unique_lock lock(mMutex);
  return mLeft.wait_for(lock, std::chrono::milliseconds(milliseconds),
                        [&] { return CountPresent(file) == 0; });
}

// --- Who has said who he is --------------------------------------------------------------------------------

bool GuestIndex::HasConnections() const {
  std::lock_guard const lock(mMutex);
  return !mSessions.empty() || !mGuests.empty();
}

bool GuestIndex::IsKnown(RCConnection const& connection) const {
  std::lock_guard const lock(mMutex);
  for (auto const& [known, session] : mSessions) {
    if (known == &connection) return true;
  }
  for (auto const& [id, guest] : mGuests) {
    if (id.connection == &connection) return true;
  }
  return false;
}

void GuestIndex::AddSession(RCConnection& connection, std::uint32_t session) {
  std::lock_guard const lock(mMutex);
  // Whoever has gone meanwhile would stay, and the next one at his place in memory pass for him.
  if (connection.IsConnected()) mSessions.emplace(&connection, session);
}

}  // namespace Velmar
