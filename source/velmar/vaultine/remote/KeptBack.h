#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "HBPosition.h"
#include "support/RefCounted.h"

namespace Velmar {

class DBAbstractRidList;
class DBFile;
class NeededFields;
class NetGuestFile;
class RCTransaction;

// What of a table's records stays at the host: fields and records that none of the logins of a process sees or needs. They share one
// copy of the file, so it gets what any of them may have. A record that is hidden from them travels all the same when something
// reads fields of it, with these alone: so their own engine comes to the same answer about it.
class KeptBack {
public:
  // Of the table to which a place belongs; of others nothing has to stay.
  KeptBack(RCTransaction const& call, HBAbstractKey const& place);
  ~KeptBack();
  bool IsNothing() const noexcept { return mReaders.empty() && !mIsAll; }
  bool IsAll() const noexcept { return mIsAll; }  // the last of them has logged out since he asked
  bool HasTaken() const noexcept { return mHasTaken; }
  void Note() const;  // so that they hear when they may have it

  // Takes it out of records that have just been read below their table's node: of several in the form in which pages have them, or
  // of one in a copy.
  void TakeFrom(std::string& records);
  void TakeFrom(HBPosition& copy, HBAbstractKey const& row);
  // What a place has without it: a record, a field's index, the table's global values, or what tells nothing of records. Null when
  // all of it stays, as whatever no guest's engine asks for: many records at once, or a single value.
  std::shared_ptr<HBPosition> Copy(HBAbstractKey const& place);
  bool IsWhole(HBAbstractKey const& place) const;  // nothing of it has to stay
  // Whether a place has nothing but what definitions and lists of row numbers tell.
  static bool IsHarmless(HBAbstractKey const& place);

private:
  struct Reader {
    RefCountedObjPtr<NetGuestFile> guest;
    std::shared_ptr<NeededFields const> needs;
    bool seesAll;
    std::vector<RefCountedObjPtr<NetGuestFile>> others;  // of his account: he sees what they have made
  };
  using Sight = std::vector<bool>;  // whether each of them sees a record
  std::vector<Sight> Judge(std::span<std::uint64_t const> rows) const;
  bool Travels(HBAbstractKey const& value, Sight const& sight) const;
  void TakeValues(HBPosition& values, Sight const& sight) const;
  bool IsAsItWas(HBAbstractKey const& row, std::string_view changes);
  std::shared_ptr<HBPosition> CopyGlobals(HBPosition const& values) const;
  std::shared_ptr<HBPosition> CopyIndex(HBPosition const& index, HBSerialKey<5> const& field) const;
  bool HasWholeIndex(HBSerialKey<5> const& field) const;
  void AddSeenRows(HBSerialKey<5> const& field, DBAbstractRidList& rows) const;
  DBFile& GetFile() const;

  HBSerialKey<5> mTable = KUnknown;
  std::vector<Reader> mReaders;  // one for each account
  bool mJudges = false;          // some of them don't see all records
  HBPosition mRecords;
  bool mHasTaken = false;
  bool mIsAll = false;
};

}  // namespace Velmar
