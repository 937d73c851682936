#include "DBIndexRange.h"

#include <vector>

#include "DBBitmap.h"
#include "DBMetaTree.h"
#include "DBRidList.h"
#include "support/Task.h"

namespace Velmar {

namespace {

// Gathers the rows of many entries: most of them have a few, which are added one by one.
class RowGatherer {
public:
  RowGatherer(HBPosition& index, DBAbstractRidList& result) : mIndex(index), mResult(result) {}

  void Add(HBAbstractKey const& key) {
    mRows.clear();
    if (!mEntry.GetAnchor(mIndex, key)) return;
    mEntry.VisitChildren([this](HBAbstractKey const& row, HBPosition::NodeState, std::string_view bits) {
      if (!DBBitmap::IsRowKey(row) || mRows.size() > kMostAtOnce) return;
      std::uint64_t const first = row.GetSerialKeyValue();
      if (bits.empty()) mRows.push_back(first);
      for (std::size_t at = 0; at < bits.size(); ++at) {
        // Words are big-endian, with the lowest row in their last bit.
        for (auto byte = static_cast<unsigned char>(bits[at]); byte != 0;
             byte &= static_cast<unsigned char>(byte - 1))
          mRows.push_back(first + at / 4 * 32 + (3 - at % 4) * 8 +
                          static_cast<unsigned>(__builtin_ctz(byte)));
      }
    });
    if (mRows.size() <= kMostAtOnce) {
      for (std::uint64_t const row : mRows) mResult.Add(HBSerialKey<9>(row));
      return;
    }
    DBRidList rows(false);
    if (rows.Initialize(mIndex, key, false)) mResult.OrRids(rows);
  }

private:
  static constexpr std::size_t kMostAtOnce = 256;
  HBPosition& mIndex;
  HBPosition mEntry;
  DBAbstractRidList& mResult;
  std::vector<std::uint64_t> mRows;
};

}  // namespace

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
  RowGatherer rows(index, result);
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
