#pragma once

#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "HBPosition.h"
#include "support/Digest.h"
#include "support/Unistring.h"

namespace Velmar {

class DBFileUser;
class DBHostedFile;

// Which entries the host of a file keeps for which sessions of this process, because they have them in records that are not
// committed yet. What they have sent stays here as long: a host who has been lost meanwhile has forgotten it, and gets it again,
// under another key. When an older copy has taken the place of his file, somebody else's picture may have the former one by then. So
// what was sent for a field has a key here that no host ever gives. Any thread.
class HostedHolds {
public:
  using Key = HBSerialKey<5>;
  using Entry = std::pair<Key, Key>;  // of the library of a table
  struct Sent {
    std::shared_ptr<HBPosition> value;  // null: it was there
    HBKey<15> field = KNull;
    unistring folder{};
    CRC digest{};  // of what was there
  };

  Key MakeOwnKey(Entry const& atHost);
  void Add(Entry const& entry, std::uint32_t session, Sent sent);
  // The call that tells the host so.
  std::function<void()> Release(DBHostedFile& file, Entry const& entry);
  // After a reconnection, of all sessions or of one that comes later. A host who has opened the file anew may have lost the last
  // entries, and have others under their keys.
  void Renew(DBHostedFile& file, bool isSameOpening, std::uint32_t onlySession = 0);
  void Clear();

  CRC GetDigest(Entry const& entry) const;  // none: this process has sent it
  // Where that lies in the copy of the file. Empty: nowhere.
  HBKey<255> FindSent(Entry const& entry) const;
  // The key that an entry has at the host by now; and the same for all that records are about to refer to, or the values that a table has
  // only once.
  Key Translate(Entry const& entry) const;
  void Translate(DBFileUser const& fileUser, HBPosition const& records) const;
  void TranslateGlobals(DBFileUser const& fileUser, Key const& table, HBPosition const& values) const;

private:
  struct Hold {
    std::map<std::uint32_t, std::int32_t> sessions;  // how often for each
    Sent sent;
  };
  using Keys = std::map<Key, Key>;
  std::map<Key, Keys> GetKeysAtHost() const;  // by table

  mutable std::mutex mMutex;
  std::map<Entry, Hold> mHolds;
  std::map<Entry, Key> mKeysAtHost;
  std::uint64_t mOwnKeys = 0;  // that were made so far
};

}  // namespace Velmar
