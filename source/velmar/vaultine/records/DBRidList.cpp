/*
 * Keeps a set of row numbers as bitmap blocks below a node, with single changes, counts, ranks,
 * set operations and walks over it. Single changes go to one cached block, mCached, which is
 * written when another block is wanted; scans then read what is stored. mCount holds the number of
 * rows, or -1 when they have to be counted again. The helpers that load or combine blocks expect
 * their caller to hold the Lock. An iterator keeps its own copy of a block and is registered with
 * its list, which drops that copy when rows in it change.
 */
#include "DBRidList.h"

#include <algorithm>
#include <functional>
#include <ostream>

#include "HBFile.h"
#include "support/Task.h"
#include "vaultine/records/DBValueContext.h"

namespace Velmar {

// A list has no header below its node, and its count is not stored: the blocks tell it.

// Holds one list, or two in the order of their addresses.
class DBAbstractRidList::Lock {
public:
  // Both references are the same here, so mSecond becomes null and the one mutex is grabbed once.
  explicit Lock(DBAbstractRidList const& list) : Lock(list, list) {}
  Lock(DBAbstractRidList const& a, DBAbstractRidList const& b) : mFirst(&a), mSecond(&b == &a ? nullptr : &b) {
    // One fixed order for both mutexes keeps two threads that combine the same lists, one as a
    // with b and the other as b with a, from waiting for each other forever.
    if (mSecond && std::less<>()(mSecond, mFirst)) std::swap(mFirst, mSecond);
    // The destructor asks mLocking again, so the flag must not change while a Lock is held, or
    // Grab and Release would no longer pair up.
    if (mFirst->mLocking) mFirst->mMutex.Grab();
    if (mSecond && mSecond->mLocking) mSecond->mMutex.Grab();
  }
  ~Lock() {
    if (mSecond && mSecond->mLocking) mSecond->mMutex.Release();
    if (mFirst->mLocking) mFirst->mMutex.Release();
  }
  Lock(Lock const&) = delete;
  Lock& operator=(Lock const&) = delete;

private:
  DBAbstractRidList const* mFirst;
  DBAbstractRidList const* mSecond;
};

// Nothing is written and no iterator is told here. Changes in the cached block need a Flush
// before, and an iterator must leave the list while it still exists, because Disassociate locks
// it.
DBAbstractRidList::~DBAbstractRidList() = default;

// --- The node -------------------------------------------------------------------------------------------------

bool DBAbstractRidList::Initialize(HBPosition const& position, HBAbstractKey const& key, bool create) {
  Lock const lock(*this);
  // Pending changes belong to the old node, so they are written before the position moves.
  if (!mUnbound) WriteCached();
  // The copy keeps the starting point intact when the caller passes the list's own position, which
  // is about to be changed.
  HBPosition from(position);
  bool const anchored = from.IsValid(false);
  mUnbound = !anchored;
  // With create the anchor is set and the position then tested; without it, GetAnchor must find a
  // node that is already there. An invalid start skips both and leaves the list unbound.
  bool const found = anchored && (create ? (Position().SetAnchor(from, key), Position().IsValid(false)) : Position().GetAnchor(from, key));
  if (!found) mUnbound = true;
  mCached.SetValid(false);
  mCount = -1;
  for (DBRidListIter* const iterator : mIterators) iterator->Invalidate();
  return found;
}

void DBAbstractRidList::Disassociate() {
  Lock const lock(*this);
  if (!mUnbound) WriteCached();
  mUnbound = true;
  mCached.SetValid(false);
  Position().Disassociate();
  mCount = -1;
}

bool DBAbstractRidList::IsValid() const { return !mUnbound && Position().IsValid(true); }

void DBAbstractRidList::CopyNodeTo(HBPosition& position) {
  Lock const lock(*this);
  // Rows that so far exist only in the cached block would be missing from the copy.
  WriteCached();
  position.CopyFromAnchor(Position(), 0);
}

void DBAbstractRidList::CopyNodeFrom(HBPosition const& position) {
  Lock const lock(*this);
  // The cached block is dropped unwritten, since everything below the node is about to be
  // replaced; written later, it would put old rows into the new content.
  mCached.SetValid(false);
  Position().CopyFromAnchor(position, 0);
  mCount = -1;
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::Flush(bool drop) {
  Lock const lock(*this);
  if (!IsValid()) return;
  WriteCached();
  if (drop) mCached.SetValid(false);
}

// --- Blocks ---------------------------------------------------------------------------------------------------
// Whoever looks beyond the cached block writes it first, so that what is stored tells which blocks have rows.

void DBAbstractRidList::GoToBlock(std::uint64_t row) {
  // Changes to rows of one block stay in memory and cost no write until a row of another block is
  // asked for.
  if (mCached.IsValid() && mCached.Contains(row)) return;
  WriteCached();
  // The result is not looked at: a block with nothing stored becomes the cached one too, so that
  // Add can set the first row in it.
  mCached.Load(Position(), row);
  mCached.SetValid(true);
}

bool DBAbstractRidList::LoadBlock(DBBitmap& block, std::uint64_t row) {
  // The cached block may be newer than the stored one, so it is preferred. Returns whether the
  // block has any rows.
  if (!mCached.IsValid() || !mCached.Contains(row)) return block.Load(Position(), row);
  block = mCached;
  // The copy is for reading; the changes remain the business of mCached, which stays dirty.
  block.SetDirty(false);
  return !block.IsClear();
}

bool DBAbstractRidList::LoadNextBlock(DBBitmap& block, std::uint64_t first) {
  WriteCached();
  // A block that starts at first counts as well, so loops go on with GetFirst() + kRows to get
  // past the one they have.
  return block.LoadNext(Position(), first);
}

bool DBAbstractRidList::LoadPrevBlock(DBBitmap& block, std::uint64_t behind) {
  WriteCached();
  return block.LoadPrev(Position(), behind);
}

void DBAbstractRidList::StoreBlock(DBBitmap const& block) {
  // A cached block for other rows is written before it is replaced. One for the same rows is
  // simply superseded. mCount and the iterators are left alone, so a caller has to see to both.
  if (!mCached.IsValid() || mCached.GetFirst() != block.GetFirst()) WriteCached();
  mCached = block;
  mCached.SetValid(true);
  mCached.SetDirty(true);
}

void DBAbstractRidList::NotifyOfChange(std::uint64_t from, std::uint64_t to) noexcept {
  for (DBRidListIter* const iterator : mIterators) {
    DBBitmap& block = iterator->mBlock;
    // Both ends belong to the range. Only the copied block is dropped, not the iterator's row, so
    // its next step loads the block afresh and goes on from the same place.
    if (from <= block.GetLast() && to >= block.GetFirst()) block.SetValid(false);
  }
}

// --- Single rows ----------------------------------------------------------------------------------------------

void DBAbstractRidList::Add(HBSerialKey<9> const& rid) {
  std::uint64_t const row = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (row == DBBitmap::kEndRow || mUnbound) return;
  GoToBlock(row);
  // A row that is already set changes nothing, so neither the count nor the iterators are touched.
  if (!mCached.SetRow(row)) return;
  if (mCount >= 0) ++mCount;
  NotifyOfChange(row, row);
}

void DBAbstractRidList::AddRange(HBSerialKey<9> const& rid, std::int64_t count) {
  std::uint64_t const first = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (first == DBBitmap::kEndRow || count < 1 || mUnbound) return;
  std::int64_t added = 0;
  std::int64_t rest = count;
  for (std::uint64_t row = first; rest > 0;) {
    GoToBlock(row);
    // SetBits fills up to the end of the block and moves row and rest on, so the next pass starts
    // in the following block. It returns just the rows that were new: with 10 and 11 in the list,
    // a range of 5 from row 10 adds 3.
    added += mCached.SetBits(row, rest);
  }
  if (added == 0) return;
  if (mCount >= 0) mCount += added;
  NotifyOfChange(first, first + static_cast<std::uint64_t>(count));
}

bool DBAbstractRidList::Remove(HBSerialKey<9> const& rid) {
  std::uint64_t const row = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (row == DBBitmap::kEndRow || mUnbound) return false;
  GoToBlock(row);
  if (!mCached.ClearRow(row)) return false;
  // An unknown count of -1 must stay as it is; counting down from it would make no sense.
  if (mCount > 0) --mCount;
  NotifyOfChange(row, row);
  return true;
}

bool DBAbstractRidList::IsSet(HBSerialKey<9> const& rid) {
  std::uint64_t const row = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (row == DBBitmap::kEndRow || mUnbound) return false;
  GoToBlock(row);
  return mCached.TestRow(row);
}

bool DBAbstractRidList::IsSet(HBPosition const& position, HBAbstractKey const& key, HBSerialKey<9> const& rid) {
  HBPosition node;
  // Reads the stored blocks directly, without a list object. Rows that some list still holds in
  // its cached block are not seen until that list is flushed.
  return node.GetAnchor(position, key) && DBBitmap::Test(node, rid);
}

// --- Counting -------------------------------------------------------------------------------------------------

std::int64_t DBAbstractRidList::CountRows() {
  if (mCount >= 0) return mCount;
  std::int64_t count = 0;
  DBBitmap block;
  // Blocks without rows are skipped by the search, so the cost depends on the blocks in use and
  // not on the highest row number. A list that is not valid counts as 0.
  for (std::uint64_t first = 0; IsValid() && LoadNextBlock(block, first); first = block.GetFirst() + DBBitmap::kRows) count += block.GetCount();
  return mCount = count;
}

std::int64_t DBAbstractRidList::GetCount() {
  Lock const lock(*this);
  return CountRows();
}

bool DBAbstractRidList::IsClear() {
  Lock const lock(*this);
  if (mCount >= 0) return mCount == 0;
  // One row in the cached block settles the matter without a write or a search.
  if (mCached.IsValid() && !mCached.IsClear()) return false;
  DBBitmap block;
  if (IsValid() && LoadNextBlock(block, 0)) return false;
  // The search found no block, so the count is now known as well.
  mCount = 0;
  return true;
}

bool DBAbstractRidList::HasOneRid() {
  Lock const lock(*this);
  if (mCount >= 0) return mCount == 1;
  std::int64_t count = 0;
  DBBitmap block;
  for (std::uint64_t first = 0; count <= 1 && IsValid() && LoadNextBlock(block, first); first = block.GetFirst() + DBBitmap::kRows) {
    count += block.GetCount();
  }
  // Above 1 the loop stopped early and later blocks were not read. With blocks of 1 and 3 rows,
  // count is 4 and mCount stays unknown.
  if (count <= 1) mCount = count;
  return count == 1;
}

bool DBAbstractRidList::GetRowOffset(DBRow& row) {
  Lock const lock(*this);
  std::uint64_t const number = DBBitmap::RowNumber(row.GetKey());
  std::int64_t before = 0;
  DBBitmap block;
  row.SetOffset(0);
  for (std::uint64_t first = 0; IsValid() && LoadNextBlock(block, first); first = block.GetFirst() + DBBitmap::kRows) {
    // Whole blocks before the row add their counts. A row in a gap between blocks meets a later
    // block first, where TestRow fails.
    if (block.GetLast() < number) {
      before += block.GetCount();
      continue;
    }
    if (!block.TestRow(number)) return false;
    // Ranks start at 1. With 4 rows in earlier blocks, the third row of this one gets offset 7.
    row.SetOffset(before + block.GetRank(number));
    return true;
  }
  return false;
}

bool DBAbstractRidList::FindRank(std::int64_t rank, DBRow& row) {
  if (rank < 1) {
    row.Set(KBegin, 0);
    return false;
  }
  // Counts on from the row's own block when that lies on the way.
  std::int64_t before = 0;
  std::uint64_t first = 0;
  DBBitmap block;
  std::uint64_t const number = DBBitmap::RowNumber(row.GetKey());
  // The offset in row must still fit the list, since only the presence of the row is checked. A
  // rank below the offset is counted from the start.
  if (row.IsKnownOffset() && row.IsKnownKey() && rank >= row.GetOffset() && LoadBlock(block, number) && block.TestRow(number)) {
    // A row with offset 7 that is third in its block has 4 rows before the block. Rank 9 is then
    // the fifth row here, and the earlier blocks need not be read.
    before = row.GetOffset() - block.GetRank(number);
    first = block.GetFirst();
  }
  while (IsValid() && LoadNextBlock(block, first)) {
    std::int64_t const count = block.GetCount();
    if (before + count >= rank) {
      row.Set(HBSerialKey<9>(block.GetRow(static_cast<std::uint32_t>(rank - before))), rank);
      return true;
    }
    before += count;
    first = block.GetFirst() + DBBitmap::kRows;
  }
  // The rank is beyond the last row, so row is set to the end with offset 0.
  row.Set(KEnd, 0);
  return false;
}

bool DBAbstractRidList::GetRidAbsolute(std::int64_t rank, DBRow& row) {
  Lock const lock(*this);
  // The row already has this rank, so it is enough that it is still in the list.
  if (row.GetOffset() == rank && row.IsKnownOffset() && row.IsKnownKey()) {
    DBBitmap block;
    std::uint64_t const number = DBBitmap::RowNumber(row.GetKey());
    if (LoadBlock(block, number) && block.TestRow(number)) return true;
  }
  return FindRank(rank, row);
}

bool DBAbstractRidList::GetRidRelative(std::int64_t delta, DBRow& row) {
  Lock const lock(*this);
  std::uint64_t const number = DBBitmap::RowNumber(row.GetKey());
  if (row.IsKnownOffset()) {
    DBBitmap block;
    // A row that was taken out of the list left its rank to the next one.
    bool const isThere = number != DBBitmap::kEndRow && LoadBlock(block, number) && block.TestRow(number);
    std::int64_t rank = 0;
    // The sum overflows only for a delta near the limit of its type, and such a delta alone
    // already leads past the end.
    if (__builtin_add_overflow(row.GetOffset(), delta, &rank)) rank = delta;
    // In a list of 5, 8 and 9, take out 8, which had rank 2. One step forward gives 2 + 1 - 1 = 2,
    // now the rank of 9. Going back needs no correction, as the rows before kept their ranks.
    if (!isThere && delta > 0) --rank;
    return FindRank(rank, row);
  }
  // This iterator is not associated with the list. Step is called on it directly because the Lock
  // is already held here.
  DBRidListIter iterator;
  iterator.mRow = number;
  // Without a rank it goes at least one step, back for 0.
  for (std::int64_t step = std::max<std::int64_t>(delta > 0 ? delta : -delta, 1); step > 0; --step) {
    if (!iterator.Step(*this, delta > 0)) {
      row.Set(delta > 0 ? KEnd : KBegin, 0);
      return false;
    }
    row.Set(HBSerialKey<9>(iterator.mRow), 0);
  }
  return true;
}

// --- Two lists ------------------------------------------------------------------------------------------------

void DBAbstractRidList::InternalClear() {
  if (mCount != 0 && IsValid()) Position().DeleteBelow();
  mCount = 0;
  mCached.SetValid(false);
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::Clear() {
  Lock const lock(*this);
  if (mUnbound) return;
  // Forces the deletion even at a known count of 0. The cached block may hold removals that are
  // not stored yet, and dropping it would bring those rows back.
  mCount = -1;
  InternalClear();
}

void DBAbstractRidList::InternalCopy(DBAbstractRidList& other) {
  if (!IsValid()) return;
  if (other.IsValid()) {
    // The copy is made from what is stored, so the other list's pending changes have to be there
    // first. Its own cached block is dropped instead, as its content is replaced.
    other.WriteCached();
    mCached.SetValid(false);
    if (Position().CopyFromAnchor(other.Position(), 0)) {
      mCount = other.mCount;
      NotifyOfChange(0, DBBitmap::kEndRow);
      return;
    }
  }
  // Reached when the other list is not valid or the copy failed: the list ends up empty rather
  // than with its former rows.
  mCount = -1;
  InternalClear();
}

void DBAbstractRidList::Copy(DBAbstractRidList& other) {
  if (&other == this) return;
  Lock const lock(*this, other);
  InternalCopy(other);
}

// Works through the blocks that the operation can change. Both lists are valid and locked.
void DBAbstractRidList::Combine(DBAbstractRidList& other, Operation operation) {
  WriteCached();
  other.WriteCached();
  // Results are stored past the cache, so a block kept there would be out of date and LoadBlock
  // would still prefer it.
  mCached.SetValid(false);
  // And can only take rows from blocks this list has, so its own are walked. The other operations
  // change nothing outside the other list's blocks.
  bool const walksOther = operation != Operation::kAnd;
  DBAbstractRidList& walked = walksOther ? other : *this;
  DBAbstractRidList& looked = walksOther ? *this : other;
  DBBitmap block;
  DBBitmap match;
  std::int64_t added = 0;
  std::int64_t removed = 0;
  for (std::uint64_t first = 0; walked.LoadNextBlock(block, first); first = block.GetFirst() + DBBitmap::kRows) {
    looked.LoadBlock(match, block.GetFirst());
    // The result belongs to this list, whichever of the two is walked. A block that one side lacks
    // takes part as an empty one.
    DBBitmap& mine = walksOther ? match : block;
    std::uint32_t changed = 0;
    switch (operation) {
      case Operation::kAnd: removed += changed = block.And(match); break;
      case Operation::kOr: added += changed = match.Or(block); break;
      case Operation::kDiff: removed += changed = match.Diff(block); break;
      case Operation::kInvert:
        // Leaves the other's rows without this list's: {2, 5} less {2} gives {5}. The swap puts
        // that into match, which is stored. Both blocks cover the same rows, so the loop can still
        // step on from block.
        block.Diff(match);
        std::swap(block, match);
        changed = 1;
        break;
    }
    if (changed) mine.Store(Position());
  }
  // Or and Diff report how many rows changed, so a known count is kept up: 10 rows and 3 added
  // make 13. Invert reports no number, and the count becomes unknown.
  mCount = mCount < 0 || operation == Operation::kInvert ? -1 : mCount + added - removed;
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::AndRids(DBAbstractRidList& other) {
  if (&other == this) return;
  Lock const lock(*this, other);
  if (!IsValid()) return;
  if (other.IsValid()) {
    Combine(other, Operation::kAnd);
  } else {
    // A list that is not valid counts as empty, and so does the intersection with it.
    InternalClear();
  }
}

void DBAbstractRidList::OrRids(DBAbstractRidList& other) {
  if (&other == this) return;
  Lock const lock(*this, other);
  if (IsValid() && other.IsValid()) Combine(other, Operation::kOr);
}

void DBAbstractRidList::PruneRids(DBAbstractRidList& other) {
  if (&other == this) {
    // Clear takes the Lock itself, so this comes before the one below.
    Clear();
    return;
  }
  Lock const lock(*this, other);
  if (IsValid() && other.IsValid()) Combine(other, Operation::kDiff);
}

void DBAbstractRidList::InvertRids(DBAbstractRidList& other) {
  if (&other == this) {
    Clear();
    return;
  }
  Lock const lock(*this, other);
  if (!IsValid() || !other.IsValid()) {
    InternalCopy(other);
    return;
  }
  // Rows that only this list has go first, and the walk over the other's blocks does the rest.
  Combine(other, Operation::kAnd);
  // The result is other without this list. From {2, 4} and {2, 5}, And leaves {2} and this makes
  // {5}. Without the And, row 4 would survive if the other list had no block there.
  Combine(other, Operation::kInvert);
}

void DBAbstractRidList::AndRids(DBAbstractRidList& a, DBAbstractRidList& b) {
  if (this == &a) {
    AndRids(b);
  } else if (this == &b) {
    // Copying a first would overwrite b, which is this list. The order of the two makes no
    // difference to And.
    AndRids(a);
  } else {
    Copy(a);
    AndRids(b);
  }
}

void DBAbstractRidList::OrRids(DBAbstractRidList& a, DBAbstractRidList& b) {
  if (!a.IsValid()) {
    Copy(b);
  } else if (!b.IsValid()) {
    Copy(a);
  } else if (this == &a) {
    OrRids(b);
  } else if (this == &b) {
    OrRids(a);
  } else {
    Copy(a);
    OrRids(b);
  }
}

void DBAbstractRidList::DiffRids(DBAbstractRidList& a, DBAbstractRidList& b) {
  if (!a.IsValid() || &a == &b) {
    Clear();
  } else if (!b.IsValid()) {
    Copy(a);
  } else if (this == &b) {
    // This list is what gets subtracted, so a copy of a would destroy it; InvertRids computes a
    // without b in place.
    InvertRids(a);
  } else {
    Copy(a);
    PruneRids(b);
  }
}

// --- Filters --------------------------------------------------------------------------------------------------

void DBAbstractRidList::FilterByAccess(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  Filter(DBValueContext::Get().MakeAccessFilter(fileUser, table), fileUser);
}

void DBAbstractRidList::FilterByPortalCalc(DBFileUser const& fileUser, HBSerialKey<5> const& table, DBFilterCalc* filter) {
  if (filter) Filter(DBValueContext::Get().MakePortalFilter(fileUser, table, *filter), fileUser);
}

void DBAbstractRidList::Filter(std::unique_ptr<DBRowFilter> filter, DBFileUser const& fileUser) {
  if (!filter) return;
  DBTempRidList admitted(fileUser);
  // A filter that can name its rows as a set is applied in one And. Otherwise the rows are asked
  // one by one below, with no Lock held across the loop, as NextRid and Remove take their own.
  if (filter->GetSet(admitted)) {
    AndRids(admitted);
    return;
  }
  Task task(137, Task::kCancellable, 0, GetCount());
  task.Begin();
  DBRidListIter iterator(*this);
  HBSerialKey<9> row;
  for (std::int64_t done = 0; iterator.NextRid(row); ++done) {
    // A list that was filtered by half would show what nobody has checked.
    if (filter->IsInterrupted() || !task.Continue(done)) {
      Clear();
      break;
    }
    // Removing the row the iterator stands on only drops its block. It keeps the row number and
    // finds the next row from there.
    if (!filter->Admits(row)) Remove(row);
  }
  task.End();
}

// --- Temporary lists ------------------------------------------------------------------------------------------

DBTempRidList::DBTempRidList() : DBTempRidList(static_cast<HBFile*>(nullptr)) {}
DBTempRidList::DBTempRidList(DBFileUser const& fileUser) : DBTempRidList(DBValueContext::Get().GetTempFile(fileUser)) {}
// Initialize has to run in the body, when mPosition exists. It gets that position as its start.
DBTempRidList::DBTempRidList(HBFile* file) : DBAbstractRidList(false), mPosition(file) { Initialize(mPosition, KNull, true); }

// --- Iterators ------------------------------------------------------------------------------------------------

void DBRidListIter::Associate(DBAbstractRidList& list) {
  Disassociate();
  DBAbstractRidList::Lock const lock(list);
  mList = &list;
  Invalidate();
  // From here on NotifyOfChange and Initialize reach this iterator.
  list.mIterators.push_back(this);
}

void DBRidListIter::Disassociate() {
  if (!mList) return;
  {
    // The list must still exist here. The inner block releases its mutex before mList is given up.
    DBAbstractRidList::Lock const lock(*mList);
    std::erase(mList->mIterators, this);
  }
  mList = nullptr;
  Invalidate();
}

bool DBRidListIter::NextRid(HBSerialKey<9>& out) {
  if (!mList) return false;
  DBAbstractRidList::Lock const lock(*mList);
  if (!Step(*mList, true)) return false;
  out = mRow;
  return true;
}

bool DBRidListIter::PrevRid(HBSerialKey<9>& out) {
  if (!mList) return false;
  DBAbstractRidList::Lock const lock(*mList);
  if (!Step(*mList, false)) return false;
  out = mRow;
  return true;
}

// Under the list's lock. Running off an end leaves it there.
bool DBRidListIter::Step(DBAbstractRidList& list, bool forward) {
  // Going forward ends at kEndRow and going back ends at 0. From either place a step in the other
  // direction enters the list again. In found, kEndRow means nothing found, whatever the
  // direction.
  std::uint64_t const offEnd = forward ? DBBitmap::kEndRow : 0;
  if (mRow == offEnd || list.mUnbound) return false;
  std::uint64_t found = DBBitmap::kEndRow;
  // Uses the copied block while it still holds the row. A dropped one is loaded again, and that
  // fails when the block has no rows.
  if ((mBlock.IsValid() && mBlock.Contains(mRow)) || (mRow != DBBitmap::kEndRow && list.LoadBlock(mBlock, mRow))) {
    found = forward ? mBlock.NextRow(mRow) : mBlock.PrevRow(mRow);
  }
  std::uint64_t const first = mRow == DBBitmap::kEndRow ? mRow : DBBitmap::FirstOfBlock(mRow);
  while (found == DBBitmap::kEndRow) {
    // After a failed load mBlock may not tell where the row lies, so the start computed from the
    // row number is used. Going back from kEndRow, the search begins behind the last block.
    std::uint64_t const from = mBlock.IsValid() && mBlock.Contains(mRow) ? mBlock.GetFirst() : first;
    bool const more = forward ? list.LoadNextBlock(mBlock, from + DBBitmap::kRows) : list.LoadPrevBlock(mBlock, from);
    if (!more) break;
    mRow = forward ? mBlock.GetFirst() : mBlock.GetLast();
    // Asks for the outermost row of the new block: the first one going forward, the last one going
    // back.
    found = forward ? mBlock.NextRow(DBBitmap::kEndRow) : mBlock.PrevRow(mBlock.GetLast() + 1);
  }
  mRow = found == DBBitmap::kEndRow ? offEnd : found;
  // Row 0 is never one: it stands for the place before the first.
  return mRow != offEnd;
}

bool DBRidListIter::GetRid(HBSerialKey<9> const& rid) {
  // The iterator stays at rid even when that row is not in the list, so NextRid goes on with the
  // first row after it.
  GotoRid(rid);
  if (!mList || mRow == DBBitmap::kEndRow) return false;
  DBAbstractRidList::Lock const lock(*mList);
  if (!(mBlock.IsValid() && mBlock.Contains(mRow))) mList->LoadBlock(mBlock, mRow);
  return mBlock.TestRow(mRow);
}

// --- Text -----------------------------------------------------------------------------------------------------

std::ostream& operator<<(std::ostream& stream, DBAbstractRidList& list) {
  DBRidListIter iterator(list);
  HBSerialKey<9> row;
  char const* separator = "";
  bool more = iterator.NextRid(row);
  while (more) {
    // The inner loop reads one row too far, and that row starts the next run. Rows 1, 2, 3, 5, 6,
    // 9 come out as 1..3, 5, 6, 9: two neighbours are listed, three or more become a range.
    std::uint64_t const first = row.GetValue();
    std::uint64_t last = first;
    while ((more = iterator.NextRid(row)) && row.GetValue() == last + 1) ++last;
    stream << separator << first;
    if (last > first) stream << (last == first + 1 ? ", " : "..") << last;
    separator = ", ";
  }
  return stream;
}

}  // namespace Velmar
