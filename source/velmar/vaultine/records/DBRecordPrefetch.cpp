/*
 * Brings records that a copy of a file still lacks from its supplier, and reads records ahead in
 * one piece. BringRows gathers the cursor's row and likely successors, then either schedules a
 * RowsJob to fetch them later or has the supplier deliver them at once. StoredRow carries state
 * from one call to the next: the row where the next fetch is expected, the size of the last one,
 * and a buffer of serialized records. ReadNext fills that buffer, and TakeNext serves rows from it
 * while the supplier's count of arrivals stays the same.
 */
#include <algorithm>
#include <utility>
#include <vector>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBNotifications.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "DeferredJob.h"
#include "HBSubTree.h"
#include "HBSupplier.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

// A guest's copy of a file gets the records that somebody reads, and their neighbours in the table. Whoever goes through
// found, related or sorted records needs others next: those of his set.

namespace {

HBKey<15> GetRecordsPath(HBSerialKey<5> const& table) {
  HBKey<15> path;
  path.Concat(table, KItems);
  return path;
}

class RowsJob final : public DeferredJob {
public:
  RowsJob(DBTableProxy const& table, std::vector<std::uint64_t> rows, std::uint64_t wanted)
      : DeferredJob(table.GetFileUser(), table.GetTableKey()), mRows(std::move(rows)), mWanted(wanted) {}

  // The job knows its table by key and looks the proxy up anew, so it ends quietly if the table or
  // the supplier is gone. Notifications follow the delivery, so that whoever reacts to one finds
  // the record.
  void Perform(DBFileUser& fileUser) override {
    HBSupplier* const supplier = fileUser.GetMainFile()->GetSupplier();
    DBTableProxy* const table = fileUser.FindTableProxy(GetBaseTable());
    if (!supplier || !table) return;
    supplier->SupplyRows(GetRecordsPath(GetBaseTable()), mRows);
    for (std::uint64_t const row : mRows)
      table->GetNotifications().AddNotification(HBSerialKey<9>(row), DBNotifications::kLocal);
  }
  // Not symmetric: this job equals another if its rows include the one the other wants. A job for
  // rows 10 to 34 thus covers one that wants 20, whatever neighbours that one lists.
  bool operator==(DeferredJob const& other) const override {
    auto const* const rows = dynamic_cast<RowsJob const*>(&other);
    return rows && DeferredJob::operator==(other) &&
           std::binary_search(mRows.begin(), mRows.end(), rows->mWanted);
  }

private:
  std::vector<std::uint64_t> const mRows;  // ascending
  std::uint64_t const mWanted;
};

}  // namespace

// Its own one, when that is still at the host, and those that come next. 7100: they come later.
DBError DBRecordCursor::BringRows() const {
  constexpr int kMost = 1000;
  HBSupplier* const supplier = mFileUser->GetMainFile()->GetSupplier();
  if (!supplier || mProxy->HasOwnRecords()) return 0;
  bool const accepts = HasAccessFlag(static_cast<AccessFlags>(DBRelatedSet::kAcceptsDeferred)) &&
                       !HasAccessFlag(kEvaluatingDependents);
  // Who has got here without the order must not wait until the set is sorted.
  bool const isSorted = mRowSet->GetRowOrder() != DBRowSet::kUnsorted && !mIgnoresOrder;
  // Neighbours are found by stepping a copy of this cursor, which in a sorted set needs a known
  // offset to start from.
  bool const knowsNext = !mRowSet->HasOwnOrder() && (!isSorted || mRow.IsKnownOffset());
  bool const isUsual = mPrefetchCount == kUsualPrefetchCount;
  // A cursor that can't be deferred has to wait for the supplier, so it goes on only with known
  // successors, and not for the usual count in an unsorted master set.
  if (!accepts && (!knowsNext || (isUsual && !isSorted && mRowSet->IsMasterSet()))) return 0;

  HBSerialKey<5> const& table = mProxy->GetTableKey();
  HBKey<15> const path = GetRecordsPath(table);
  std::uint64_t const row = mRow.GetKey().GetValue();
  // Leaving here keeps nextAtHost as it is, so a reader passing through delivered rows still gets
  // the larger fetch when he arrives there.
  if (supplier->CountMissing(path, {&row, 1}) == 0) return 0;
  DBRidList& all = mFileUser->GetMainFile()->GetMasterRecList(table);
  if (!all.IsSet(mRow.GetKey())) return 0;
  if (!mStored) mStored = std::make_unique<StoredRow>();
  auto count = static_cast<std::size_t>(std::max(std::abs(int{mPrefetchCount}), 1));
  // Whoever reaches the expected row is reading on, so the count doubles: 100, 200, 400, 800, then
  // 1000. A larger prefetch count of the cursor's own is not cut down.
  if (mStored->nextAtHost == row)
    count = std::max(count, std::min<std::size_t>(2 * mStored->broughtCount, kMost));
  mStored->nextAtHost = 0;
  mStored->broughtCount = count;
  std::vector<std::uint64_t> rows{row};
  if (knowsNext && count > 1) {
    DBRecordCursor next(*this);
    next.SetTraversalLevels(0, 0xFFFF);
    next.BeginIteration();
    bool const forward = mPrefetchCount > 0;
    bool hasMore = true;
    // Steps once more than it collects: with a count of 3 it adds two rows to the first, and the
    // third step yields the row for nextAtHost.
    while ((hasMore = forward ? next.GetNext() : next.GetPrev()) && rows.size() < count)
      rows.push_back(next.GetRowKey().GetValue());
    if (hasMore) mStored->nextAtHost = next.GetRowKey().GetValue();
  }
  // The set's order is given up here, because the range test below, GotoRid and the binary search
  // in RowsJob need ascending rows.
  std::sort(rows.begin(), rows.end());
  // Those that lie side by side come by themselves, and ever more of them.
  if (!accepts && isUsual && rows.front() == row && rows.back() - row < 4 * count) return 0;
  // Free places go to the table's records behind the last row, whether or not they are in the set.
  // Backward readers get none.
  if (mPrefetchCount > 0) {
    DBRidListIter behind(all);
    behind.GotoRid(HBSerialKey<9>(rows.back()));
    for (HBSerialKey<9> other; rows.size() < count && behind.NextRid(other);)
      rows.push_back(other.GetValue());
  }
  // The job gets its own copy of the rows. Unless the session answers that the work is deferred,
  // they are still supplied directly below.
  if (accepts) {
    DBError error;
    mFileUser->GetSession().ScheduleJob(std::make_unique<RowsJob>(*mProxy, rows, row), true, error);
    if (error == kErrorWorkDeferred) return error;
  }
  supplier->SupplyRows(path, rows);
  return 0;
}

// As they were at a moment since which nothing has come to the copy or left it.
bool DBRecordCursor::StoredRow::TakeNext(DBRecordCursor const& cursor) {
  if (nextEnd == 0) return false;
  HBSupplier const* const supplier = cursor.mFileUser->GetMainFile()->GetSupplier();
  if (!supplier || supplier->CountArrivals() != arrivals) return false;
  HSubKey const wanted(cursor.mRow.GetKey().GetKeyString() + 1);
  std::uint64_t const row = cursor.mRow.GetKey().GetValue();
  // The tree taken last is skipped only when a later row is wanted, so asking for the same row
  // again finds it again.
  if (row > lastRow) nextAt += std::exchange(takenSize, 0);
  while (std::uint32_t const size = HNode::SizeOfWholeTree(&next[nextAt], nextEnd - nextAt)) {
    HNode const node(&next[nextAt]);
    int const order = node.Compare(wanted);
    // The trees ascend, so a larger key means that the wanted row is not in the buffer.
    if (order > 0) return false;
    if (order == 0) {
      std::uint32_t const head = node.Size() + 1;  // with the begin of its list
      // Leaves out the list's begin and its closing byte: of a tree of 50 bytes whose node takes
      // 6, the 42 bytes from offset 7 remain.
      if (node.HasChildren()) nodes = HNode(node.Bytes() + head).GetBytes(size - head - 1);
      lastRow = row;
      takenSize = size;
      return true;
    }
    nextAt += size;
  }
  return false;
}

void DBRecordCursor::StoredRow::ReadNext(DBRecordCursor const& cursor) {
  constexpr std::uint64_t kNear = 4;
  constexpr std::uint32_t kMost = 8 << 10;
  constexpr std::size_t kRoomToCompare = 8;
  std::uint64_t const row = cursor.mRow.GetKey().GetValue();
  std::uint64_t const former = std::exchange(lastRow, row);
  HBSupplier const* const supplier = cursor.mFileUser->GetMainFile()->GetSupplier();
  nextAt = nextEnd = takenSize = 0;
  // Reading ahead pays for small steps forward: after row 10, rows 11 to 14 fill the buffer, 15
  // does not. The old content is dropped in either case.
  if (former == 0 || row <= former || row - former > kNear || !supplier || cursor.mProxy->HasOwnRecords())
    return;
  // Noted before reading, so that an arrival in between makes TakeNext refuse the buffer.
  arrivals = supplier->CountArrivals();
  next.resize(kMost + kRoomToCompare);
  std::int16_t depth = 0;
  static_cast<void>(SerializeSubTree(next.data(), nextEnd, kMost, depth, cursor.mRows));
}

}  // namespace Velmar
