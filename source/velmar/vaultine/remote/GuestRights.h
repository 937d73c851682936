#pragma once

#include <mutex>
#include <set>

#include "HBKey.h"
#include "vaultine/locks/DBLockType.h"

namespace Velmar {

class DBAbstractRidList;
class DBFileUser;
class NetGuestFile;
class RCTransaction;

// What a call may read of its file. Secrets (SecretNodes) are never among it, nor are the records of tables of which its sender
// may see none. Without a login it is what those read who open a file and log in. The logins of a process share one copy of the
// file, so it gets what any of them may have.
bool MayGuestRead(RCTransaction const& call, HBAbstractKey const& place);

// Of a table of which they may see no records, those that they have made themselves.
void AddOwnRows(RCTransaction const& call, HBAbstractKey const& table, DBAbstractRidList& rows);

// Whether a login may change records of a table in any way.
bool MayChangeRecords(DBFileUser const& fileUser, HBSerialKey<5> const& table);
// Whether it may have such a lock at such a place. Others would wait for it, or be refused.
constexpr bool IsGuestReading(DBLockType type) noexcept { return type == kDBLockR || type == kDBLockIR; }
bool MayGuestLock(DBFileUser const& fileUser, DBLockType type, HBAbstractKey const& key);

// Tables of which a login may see no records and needs none: no rule, entry or stored formula reads them when it changes
// something. Any thread may ask.
class HiddenTables {
public:
  explicit HiddenTables(NetGuestFile& guest) : mGuest(guest) {}
  bool Have(HBSerialKey<5> const& table);

private:
  void Find(DBFileUser& fileUser);
  void ShowWhatChangesRead(DBFileUser& fileUser, HBSerialKey<5> const& table);
  void ShowWhatRulesRead(DBFileUser& fileUser);
  void ShowWay(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to);

  NetGuestFile& mGuest;
  std::mutex mMutex;
  std::uint32_t mVersion = 0;  // of rights and definitions when it was found out
  bool mAreKnown = false;
  std::set<HBSerialKey<5>> mTables;
};

}  // namespace Velmar
