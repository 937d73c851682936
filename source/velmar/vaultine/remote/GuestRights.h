#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "HBKey.h"
#include "support/RefCounted.h"
#include "vaultine/locks/DBLockType.h"
#include "vaultine/sessions/DBFileView.h"

namespace Velmar {

class DBAbstractRidList;
class DBFileUser;
class NeededFields;
class NetGuestFile;
class RCTransaction;

// Of the process that calls, to the file that it names. They share one copy of the file, so it gets what any of them may have. Those
// for whom the host is at work come last: whoever asks for their rights may have to wait.
std::vector<RefCountedObjPtr<NetGuestFile>> GetLogins(RCTransaction const& call);

// What a call may read of its file. Secrets (SecretNodes) are never among it, nor are the records of tables of which its sender
// may see none. Without a login it is what those read who open a file and log in. Of records, indexes and global values something
// may have to stay all the same: see KeptBack.
bool MayGuestRead(RCTransaction const& call, HBAbstractKey const& place);

// Of a table of which they may see no records, those that they have made themselves.
void AddOwnRows(RCTransaction const& call, HBAbstractKey const& table, DBAbstractRidList& rows);

// The guest with the rights of his account: his own calls go by these, also while a script that the host runs for him may do more.
class OwnRights {
public:
  explicit OwnRights(NetGuestFile const& guest);
  OwnRights(OwnRights const&) = delete;
  OwnRights& operator=(OwnRights const&) = delete;
  explicit operator bool() const noexcept { return mFileUser; }  // false: there is no room to find out
  DBFileUser const& operator*() const noexcept { return *mFileUser; }

private:
  std::optional<DBFileView> mView;
  DBFileUser const* mFileUser;
};

// Whether a file user may change records of a table in any way.
bool MayChangeRecords(DBFileUser const& fileUser, HBSerialKey<5> const& table);
// Whether it may have such a lock at such a place. Others would wait for it, or be refused.
constexpr bool IsGuestReading(DBLockType type) noexcept { return type == kDBLockR || type == kDBLockIR; }
bool MayGuestLock(NetGuestFile const& guest, DBLockType type, HBAbstractKey const& key);
// False: his commit would refuse any change of that record, whatever he does until then. Rules that ask for more than the record and its
// user may allow it by then, and only the commit asks them.
bool MayGuestEverChange(NetGuestFile& guest, HBAbstractKey const& record);
// Whether he may have it only for a moment: others wait for it as long as he does. What somebody changes they are refused at once, and he
// may take his time. Full access leaves him all but what he only reads as one, where he may be waiting for one of them.
bool IsGuestLockShort(NetGuestFile const& guest, DBLockType type, HBAbstractKey const& key);

// What stays at the host since a login may not see it, and needs it for nothing. Any thread may ask.
class HiddenData {
public:
  explicit HiddenData(NetGuestFile& guest) : mGuest(guest) {}
  // Tables of which it may see no records, and no rule, entry or stored formula reads any when it changes something.
  bool HasTable(HBSerialKey<5> const& table);
  std::shared_ptr<NeededFields const> GetNeeds();  // null: it sees everything

private:
  void Renew();  // under the mutex
  void Find(DBFileUser& fileUser);
  void ShowWhatChangesRead(DBFileUser& fileUser, HBSerialKey<5> const& table);
  void ShowWhatRulesRead(DBFileUser& fileUser);
  void ShowWay(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to);

  NetGuestFile& mGuest;
  std::mutex mMutex;
  std::uint32_t mVersion = 0;  // of rights and definitions when it was found out
  bool mAreKnown = false;
  std::set<HBSerialKey<5>> mTables;
  std::shared_ptr<NeededFields const> mNeeds;
};

}  // namespace Velmar
