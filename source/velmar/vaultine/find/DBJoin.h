#pragma once

#include <string>
#include <vector>

#include "DBFinder.h"
#include "DBRelation.h"

namespace Velmar {

class DBRelatedSet;

// The way over one relationship: from rows of one occurrence to all rows of its neighbour that are related to
// any of them, which the user may see.
class DBJoin {
public:
  DBJoin(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to);
  // 103: there is no such relationship, or it compares nothing. 1: cancelled.
  DBError Find(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  // All the way from the record of a related set to its own ones.
  static DBError FindRelated(DBRelatedSet const& set, DBAbstractRidList& result);
  // All rows that are related to given ones over one relationship, also those that the user may not see.
  static DBError FindAll(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                         DBAbstractRidList& rows, DBAbstractRidList& result);

private:
  // How a field of the rows that are looked for compares with one of those that are given.
  struct Predicate {
    DBJoinPred::Type type;
    HBSerialKey<5> wanted;
    HBSerialKey<5> given;
  };
  using Keys = std::vector<std::string>;  // of one field of one row, in their order

  class Projection;
  DBError Setup();
  DBError FindEqual(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError FindKeys(DBAbstractRidList& result, Keys& keys, Task& task);
  DBError FindLongValue(DBAbstractRidList& result, unistring const& text, Task& task);
  DBError FindRowByRow(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError FindPredicate(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                        Keys const& keys, Task& task);

  DBFileUser& mFileUser;
  HBSerialKey<5> const mFrom;
  HBSerialKey<5> const mTo;
  bool mTakesAll = false;        // whatever a row holds, everything is related to it
  bool mIsHidden = false;        // a field that the user may not read decides
  bool mIsUnrestricted = false;  // nothing is hidden from its user
  std::int16_t mRepetition = 0;  // of the given fields; 0: all
  std::vector<Predicate> mPredicates;
};

}  // namespace Velmar
