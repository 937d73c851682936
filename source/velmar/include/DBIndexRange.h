#pragma once

#include "DBError.h"
#include "DBRelation.h"
#include "HBPosition.h"

namespace Velmar {

class DBAbstractRidList;
class DBIndexCursor;
class Task;

// The entries of an index between two keys, such as a comparison with a value asks for, and the rows that
// they have.
class VELMAR_EXPORT DBIndexRange {
public:
  DBIndexRange();  // all values
  DBIndexRange(HBAbstractKey const& begin, HBAbstractKey const& end)
      : mBegin(begin), mEnd(end), mHasBegin(true), mHasEnd(true), mUsesBegin(true), mUsesEnd(true) {}

  // What a comparison of the index with a value takes: the value then goes to the ends that it uses.
  void SetRangeEnds(DBJoinPred::Type type);
  void SetRangeEnds(DBJoinPred const& predicate);
  void SetBeginKey(HBAbstractKey const& key) {
    if (mUsesBegin) mBegin = key;
  }
  void SetEndKey(HBAbstractKey const& key) {
    if (mUsesEnd) mEnd = key;
  }
  HBKey<220> const& GetEndKey() const noexcept { return mEnd; }
  HBKey<220>& GetEndKey() noexcept { return mEnd; }
  void SetIncludeBeginEnd(bool begin, bool end) noexcept {
    mHasBegin = begin;
    mHasEnd = end;
  }
  void SetUseBeginEnd(bool begin, bool end) noexcept {
    mUsesBegin = begin;
    mUsesEnd = end;
  }
  bool GetIncludeBegin() const noexcept { return mHasBegin; }
  bool GetIncludeEnd() const noexcept { return mHasEnd; }
  void ClearInverted() noexcept { mIsInverted = false; }

  // The rows of the range, from a position on the list of an index. All candidates but those of one value,
  // where the comparison is with others than that. 1: cancelled; the result then has what was found until
  // here.
  DBError Find(HBPosition& index, DBAbstractRidList& result, DBAbstractRidList& candidates, Task& task) const;
  // The same in the index of a cursor, by the kind that it walks by, for who may see it.
  DBError Find(DBIndexCursor& index, DBAbstractRidList& result, DBAbstractRidList& candidates,
               Task& task) const;

private:
  HBKey<220> mBegin;
  HBKey<220> mEnd;
  bool mHasBegin = false;
  bool mHasEnd = false;
  bool mIsInverted = false;
  bool mUsesBegin = false;
  bool mUsesEnd = false;
};

}  // namespace Velmar
