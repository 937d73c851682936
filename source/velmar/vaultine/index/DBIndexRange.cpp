/*
 * Turns the comparison of a join into a range of index keys and collects the rows filed within it.
 * SetRangeEnds settles which ends count and whether they are included, and has to run before Find,
 * which walks the entries between them.
 */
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
  // Indexed by the predicate's type, so the lines must keep the order of that enumeration.
  static constexpr Ends kEnds[] = {
      {true, true, true, true, false},     // equal
      {true, true, true, true, true},      // not equal
      {false, true, true, false, false},   // less
      {false, true, true, true, false},    // less or equal
      {true, false, false, false, false},  // greater
      {true, false, true, false, false},   // greater or equal
      {false, false, true, true, false},   // every record
  };
  if (type > DBJoinPred::kJoinCartesian) return;
  Ends const& ends = kEnds[type];
  mUsesBegin = ends.usesBegin;
  mUsesEnd = ends.usesEnd;
  mHasBegin = ends.hasBegin;
  mHasEnd = ends.hasEnd;
  mIsInverted = ends.isInverted;
  // An end that isn't used is reset, or a key from an earlier comparison would still narrow the
  // range.
  if (!mUsesBegin) mBegin = DBMetaTree::KNullEntry;
  if (!mUsesEnd) mEnd = DBMetaTree::KInvalidEntry;
}

void DBIndexRange::SetRangeEnds(DBJoinPred const& predicate) {
  if (predicate.GetType() != DBJoinPred::kJoinRange) return SetRangeEnds(predicate.GetType());
  mUsesBegin = mUsesEnd = true;
  // Cleared because an earlier "not equal" may have set it.
  mIsInverted = false;
  mHasBegin = predicate.GetBetweenLowType() == DBJoinPred::kJoinGreaterOrEqual;
  mHasEnd = predicate.GetBetweenHighType() == DBJoinPred::kJoinLessOrEqual;
}

DBError DBIndexRange::Find(HBPosition& index, DBAbstractRidList& result, DBAbstractRidList& candidates,
                           Task& task) const {
  result.Clear();
  DBIndexEntries entries(index);
  entries.SetRange({mBegin, mHasBegin}, {mEnd, mHasEnd});
  DBIndexRows rows(result);
  while (entries.Next() && task.Continue()) rows.Add(entries);
  // Rows may still wait in the buffer, so this must come before the list is inverted. After a
  // cancelled task the list is incomplete, which only the returned error tells.
  rows.Finish();
  if (mIsInverted && mBegin == mEnd) result.InvertRids(candidates);
  return task.GetError();
}

}  // namespace Velmar
