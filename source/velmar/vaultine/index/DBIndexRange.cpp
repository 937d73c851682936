#include "DBIndexRange.h"

#include "DBMetaTree.h"
#include "DBRidList.h"
#include "support/Task.h"
#include "vaultine/index/DBIndexRows.h"

namespace Velmar {

DBIndexRange::DBIndexRange() : mBegin(DBMetaTree::KNullEntry), mEnd(DBMetaTree::KInvalidEntry) {}

void DBIndexRange::SetRangeEnds(DBJoinPred::Type type) {
  struct Ends {
    bool usesBegin, usesEnd, hasBegin, hasEnd, isInverted;
  };
  static constexpr Ends kEnds[] = {
      {true, true, true, true, false},     // equal
      {true, true, true, true, true},      // not equal
      {false, true, true, false, false},   // less
      {false, true, true, true, false},    // less or equal
      {true, false, false, false, false},  // greater
      {true, false, true, false, false},   // greater or equal
      {false, false, true, true, false},   // every record
  };
  mUsesBegin = mUsesEnd = false;
  if (type > DBJoinPred::kJoinCartesian) return;
  Ends const& ends = kEnds[type];
  mUsesBegin = ends.usesBegin;
  mUsesEnd = ends.usesEnd;
  mHasBegin = ends.hasBegin;
  mHasEnd = ends.hasEnd;
  mIsInverted = ends.isInverted;
  if (!mUsesBegin) mBegin = DBMetaTree::KNullEntry;
  if (!mUsesEnd) mEnd = DBMetaTree::KInvalidEntry;
}

void DBIndexRange::SetRangeEnds(DBJoinPred const& predicate) {
  if (predicate.GetType() != DBJoinPred::kJoinRange) return SetRangeEnds(predicate.GetType());
  mUsesBegin = mUsesEnd = true;
  mIsInverted = false;
  mHasBegin = predicate.GetBetweenLowType() == DBJoinPred::kJoinGreaterOrEqual;
  mHasEnd = predicate.GetBetweenHighType() == DBJoinPred::kJoinLessOrEqual;
}

DBError DBIndexRange::Find(HBPosition& index, DBAbstractRidList& result, DBAbstractRidList& candidates,
                           Task& task) const {
  result.Clear();
  DBIndexRows rows(index, result);
  int const order = mBegin.Compare(mEnd);
  if (order == 0) {
    if (mHasBegin && mHasEnd) rows.Add(mBegin);
    if (mIsInverted) result.InvertRids(candidates);
    return 0;
  }
  if (order > 0) return 0;
  bool const hasFirst = index.Get(mBegin) != HBPosition::kNoNode;
  if (hasFirst && mHasBegin) {
    rows.Add(mBegin);
    index.Get(mBegin);
  }
  HBKey<255> key;
  while (index.GetNext(key) != HBPosition::kNoNode) {
    int const place = key.Compare(mEnd);
    if (place > 0 || (place == 0 && !mHasEnd)) break;
    rows.Add(key);
    if (place == 0 || !task.Continue()) break;
    index.Get(key);
  }
  return task.GetError();
}

}  // namespace Velmar
