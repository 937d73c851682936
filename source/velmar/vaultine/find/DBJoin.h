#pragma once

#include <string>
#include <string_view>
#include <unordered_set>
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
  // All rows of a table that are related to projected ones, as far as the user may see them; see
  // DBQueryProgram. 102: a match field is missing; 9: he may not read one.
  static DBError FindProjected(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                               HBSerialKey<5> const& table, HBPosition& projected, DBAbstractRidList& result);

  // Whether an index entry stands for a value by which rows can be related.
  static bool IsMatchable(std::string_view key) noexcept;
  static HBKey<220> MakeKey(std::string_view key) noexcept;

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
  bool FindFew(DBAbstractRidList& result, HBSerialKey<9> const& row);
  DBError FindEqual(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError FindKeys(DBAbstractRidList& result, Keys& keys, Task& task);
  DBError FindLongValue(DBAbstractRidList& result, unistring const& text, Task& task);
  DBError FindRowByRow(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task);
  DBError AddRelated(DBAbstractRidList& result, std::vector<Keys> const& keys, Task& task);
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
  std::unordered_set<std::string> mKnown;  // values whose related rows are in the result already
};

}  // namespace Velmar
