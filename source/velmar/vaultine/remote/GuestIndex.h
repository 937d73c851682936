#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <list>
#include <map>
#include <mutex>
#include <set>
#include <vector>

#include "support/ForkLock.h"
#include "vaultine/remote/NetGuestFile.h"

namespace Velmar {

class NetHostInternalFileUser;
class NetHostSession;
class RCTransaction;

constexpr std::uint16_t kCallVersion = 7;   // of the calls with which a guest begins
constexpr std::uint32_t kMostNames = 1024;  // letters, of those who have what a guest wants

// Which files a host shares, and who uses them. Any thread may ask; it holds its mutex for a look alone.
class GuestIndex {
public:
  using Guest = RefCountedObjPtr<NetGuestFile>;
  using File = std::shared_ptr<NetHostInternalFileUser>;

  explicit GuestIndex(NetHostSession& session) : mSession(session) {}

  // --- Files -------------------------------------------------------------------------------------------------------------
  DBError Share(DBFileUser& fileUser);  // opens it for the host itself
  void EndSharing(std::int32_t file);   // unless it has guests
  File FindFile(std::int32_t file) const;
  std::vector<File> GetFiles() const;
  static std::uint32_t CountEdits();  // of the definitions of all files; for equality only

  // --- Guests ------------------------------------------------------------------------------------------------------------
  Guest Find(NetGuestId const& id) const;
  Guest FindHolder(NetGuestId const& id) const;  // of locks: also one whose last work is not done yet
  std::vector<Guest> GetGuests(RCConnection const& connection) const;
  std::vector<Guest> GetGuests(std::int32_t file) const;
  // Each until his last work is done and he has let the file go.
  std::uint32_t CountGuests(std::int32_t file) const;
  bool HasLogin(RCConnection const& connection, std::uint32_t session) const;  // to any file
  // For one more login over this line. Each has a temporary file.
  bool HasRoom(RCConnection const& connection) const;
  DBError Add(Guest const& guest);  // 803: the session has the file already; 100: it is no longer shared
  // Ends a login; false when there is none. What calls under way still use of it goes with them.
  bool Remove(NetGuestId const& id, bool isLost = false);
  void RemoveAll(RCConnection& connection);  // it has ended
  void Clear();                              // the engine stops
  void RemoveLost();                         // of whom nothing is under way any more, and what they alone had
  // A guest who comes back over another connection: the host may not know yet that the former one is gone, and would refuse him
  // his own locks. They are free when it returns, unless his last work takes long.
  void RemoveFormer(NetGuestId const& id);
  // For any of them, or none is there any more; or one who has this connection has not followed all yet.
  bool HasNews(std::int32_t file, RCConnection const& ofGuest) const;
  // Whether another login will create a record under this number.
  bool IsGivenToOther(NetGuestId const& id, HBSerialKey<5> const& table, std::uint64_t row) const;
  // Or somebody with another account was about to when he was lost. He comes back for it.
  bool WasGivenToLost(NetGuestFile const& guest, HBSerialKey<5> const& table, std::uint64_t row) const;
  // Whether another login asks for a lock there, and has not got it yet.
  bool IsAwaitedByOther(NetGuestId const& id, DBLockPathObj const& path) const;
  // Whether one who was lost has created it with his last commit. He may not have heard that it is stored, and would create it again.
  bool WasCreatedByLost(std::int32_t file, HBSerialKey<5> const& table, std::uint64_t row) const;
  // Whether this was the last commit of one who was lost. When he is back he asks, since others may have changed its records by then.
  // It may be under way still: answers when it has ended. Or he comes in another process, and his former login is still there.
  bool WasStoredForLost(NetGuestId const& id, std::uint64_t commit) const;
  bool WaitUntilLeft(std::int32_t file, std::uint32_t milliseconds) const;
  // While it lives nobody new gets into the file, since those who are there are put out.
  class Closing {
  public:
    Closing(GuestIndex& index, std::int32_t file) : mIndex(index), mFile(file) {
      std::lock_guard const lock(mIndex.mMutex);
      mIndex.mClosing.insert(file);
    }
    ~Closing() {
      std::lock_guard const lock(mIndex.mMutex);
      mIndex.mClosing.erase(mIndex.mClosing.find(mFile));
    }
    Closing(Closing const&) = delete;
    Closing& operator=(Closing const&) = delete;

  private:
    GuestIndex& mIndex;
    std::int32_t const mFile;
  };

  // Connections and sessions that have said who they are, with a file or before they open one.
  bool HasConnections() const;
  bool IsKnown(RCConnection const& connection) const;
  void AddSession(RCConnection& connection, std::uint32_t session);

private:
  // Whose login is just ending. Whoever comes back may still ask for the connection then.
  struct Leaving {
    NetGuestId id;
    RCConnectionPtr connection;
    Guest guest;  // until his last work has ended
  };
  bool HasFile(RCConnection const& connection, std::uint32_t session) const;  // under the mutex
  std::uint32_t CountPresent(std::int32_t file) const;                        // under the mutex
  void End(std::list<Leaving>::iterator leaving, Guest guest, bool isLost);
  void EndUnused(std::int32_t serial);

  NetHostSession& mSession;
  mutable std::mutex mMutex;
  ForkLock const mAtFork{mMutex};
  mutable std::condition_variable mLeft;
  std::map<std::int32_t, File> mFiles;
  std::atomic<std::uint32_t> mSharings{0};  // that have begun so far
  std::map<NetGuestId, Guest> mGuests;
  std::list<Leaving> mLeaving;
  std::multiset<std::int32_t> mClosing;
  std::set<std::pair<RCConnection const*, std::uint32_t>> mSessions;
  std::deque<std::pair<std::int32_t, GivenRows::Range>> mCreatedByLost;  // in which file; the last ones
  struct Given {
    std::int32_t file;
    HBSerialKey<7> account;
    GivenRows::Range rows;
  };
  std::deque<Given> mGivenToLost;
  std::deque<std::pair<std::int32_t, std::uint64_t>> mStoredForLost;
};

// The login for which a call was sent: null when there is none.
RefCountedObjPtr<NetGuestFile> FindGuest(RCTransaction const& call);
// The file that it names, as the host has it: null when it isn't shared.
std::shared_ptr<NetHostInternalFileUser> FindSharedFile(RCTransaction const& call);
std::shared_ptr<NetHostInternalFileUser> FindSharedFile(std::int32_t file);

}  // namespace Velmar
