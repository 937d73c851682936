#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "DBBinaryData.h"
#include "support/Clock.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

class DBFileUser;
class DBRecordCursor;
class NetGuestFile;
class NetHostInternalFileUser;
class StoredContainer;

// A guest's login and the containers of a file: which he may have, where he may put some, and those that the host keeps for him
// until his records have them, or he is gone. Any thread may ask.
class GuestContainers {
public:
  using Key = HBSerialKey<5>;
  using Entry = std::pair<Key, Key>;  // of the library of a table
  explicit GuestContainers(NetGuestFile& guest) : mGuest(guest) {}

  // Of one member of a library travels what says what is in it. Its long streams are asked for by themselves.
  static bool IsEntry(HBAbstractKey const& place);
  static std::shared_ptr<HBPosition> CopyShortStreams(HBPosition const& entry);

  // Whether a place of the file's tree shows none that his rights hide from him: what no record has in a field that he may see.
  bool MayRead(HBAbstractKey const& place);
  // `hasTurn`: of the caller, who holds it.
  bool MayHave(Entry const& entry, bool hasTurn = false);

  // An entry that he may have. It stays while he reads it: until he has read it to its end, or no more of it for a while.
  std::shared_ptr<StoredContainer> Read(Entry const& entry);
  void EndReading(Entry const& entry);
  void EndIdleReading();  // once a second
  // Once a second, too: what no record of the file has, and nobody will read any more.
  static void SweepFormer(NetHostInternalFileUser& file);

  DBError CheckPut(Key const& table, HBAbstractKey const& field);
  // As the field wants it, or as it is there already. The value may be a film: nobody waits for his turn meanwhile.
  DBError Save(DBBinaryData& value, Key const& table, HBAbstractKey const& field, unistring const& folder,
               Key& key);
  // How often he has an entry in his hands, which stays so long; answers the new number.
  std::uint32_t ChangeHolds(Entry const& entry, std::int32_t delta);
  // How many records have it; false when he may not have it, or change that number.
  bool ChangeCount(Entry const& entry, std::int32_t delta, std::uint32_t& count);
  // What he writes may only refer to entries that he may have. They stay until `holds` goes. By whoever has his turn.
  using Holds = std::vector<std::shared_ptr<DBStoredContainer>>;
  // Of a record: below its key, and null for all its values.
  DBError TakeReferences(DBRecordCursor const& record, HBPosition const& records,
                         std::vector<HBKey<10>> const* changed, Holds& holds);
  // Of the values that tables have only once, in a program that writes them.
  DBError TakeReferences(HBPosition const& program, Holds& holds);
  void Clear();  // he is gone

private:
  struct Held {
    std::shared_ptr<DBStoredContainer> stored;
    std::uint32_t count = 0;
  };
  struct Reading {
    Entry entry;
    std::shared_ptr<StoredContainer> stored;
    Tick last;
  };
  // What is found out about a table holds as long as the versions.
  struct Table {
    enum { kNothing, kSome, kAll } visible = kNothing;
    std::uint32_t rights = 0;
    std::uint32_t records = 0;
    bool isSearched = false;
    std::set<Key> found;
    std::uint64_t seen = 0;                           // of the records that he has read
    std::shared_ptr<DBTableChanges::Reader> changes;  // since somebody has looked for one
  };

  template <class Ends>
  void EndReading(Ends const& ends);
  DBError TakeReferences(Key const& table, HBPosition const& values, std::vector<HBKey<10>> const* changed,
                         Holds& holds);
  bool MayPut(DBFileUser& fileUser, Key const& table, HBAbstractKey const& field) const;
  Table Judge(DBFileUser& fileUser, Key const& table) const;
  void Search(DBFileUser& fileUser, Entry const& wanted, Table& known) const;

  NetGuestFile& mGuest;
  std::mutex mMutex;  // of all that follows; nobody waits for anything under it
  bool mIsGone = false;
  std::map<Entry, Held> mHeld;
  std::vector<Reading> mReading;
  std::map<Key, Table> mTables;
};

}  // namespace Velmar
