/*
 * Keeps a set of row numbers in chunks and answers by row, by rank or by walking, also joined with
 * other lists. A view passes questions and changes on to the lists that its two sources name; the
 * others work on their own chunks, under their mutex if they lock. Changes stay in the chunks
 * until they are written, so a list writes before its node is copied or exchanged. Beside the
 * chunks stand the count, -1 while unknown, and the iterators that walk the list: a method that
 * changes rows has to keep both right.
 */
#include "DBRidList.h"

#include <algorithm>
#include <functional>
#include <ostream>

#include "DBTaskKind.h"
#include "HBFile.h"
#include "support/LockOrder.h"
#include "support/StackObjects.h"
#include "support/Task.h"
#include "vaultine/rowlists/DBRidListView.h"
#include "vaultine/rowlists/RowChunks.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

// A list has no header below its node, and its count is not stored: the blocks tell it.

class DBAbstractRidList::Lock {
public:
  explicit Lock(DBAbstractRidList const& list) : mList(list) {
    if (mList.mLocking) mList.mMutex.Grab();
  }
  ~Lock() {
    if (mList.mLocking) mList.mMutex.Release();
  }
  Lock(Lock const&) = delete;
  Lock& operator=(Lock const&) = delete;

private:
  DBAbstractRidList const& mList;
};

// Several lists, in the order of their addresses and each once.
class DBAbstractRidList::Locks {
public:
  // Without a common order, two threads that combine the same two lists the other way round could
  // wait for each other for ever. std::less<> orders pointers to unrelated objects, for which a
  // plain < promises nothing.
  explicit Locks(std::initializer_list<DBAbstractRidList const*> lists) {
    std::copy(lists.begin(), lists.end(), mLists);
    std::sort(mLists, mLists + lists.size(), std::less<>());
    mEnd = std::unique(mLists, mLists + lists.size());
    for (auto list = mLists; list != mEnd; ++list) {
      if ((*list)->mLocking) (*list)->mMutex.Grab();
    }
  }
  ~Locks() {
    while (mEnd-- != mLists) {
      if ((*mEnd)->mLocking) (*mEnd)->mMutex.Release();
    }
  }
  Locks(Locks const&) = delete;
  Locks& operator=(Locks const&) = delete;

private:
  DBAbstractRidList const* mLists[3];
  DBAbstractRidList const** mEnd;
};

void DBAbstractRidList::Grab() const {
  if (!mMutex.IsMine()) LockOrder::AssertMayWait();
  mMutex.Grab();
}

DBAbstractRidList::DBAbstractRidList(bool locking)
    : mRows(std::make_unique<RowChunks>()), mLocking(locking) {}
DBAbstractRidList::~DBAbstractRidList() = default;

// --- The node ----------------------------------------------------------------------------------------------

bool DBAbstractRidList::Initialize(HBPosition const& position, HBAbstractKey const& key, bool create) {
  Lock const lock(*this);
  // The chunks may hold rows that the old node lacks, and after SetNode they would belong to the
  // new one.
  if (!mUnbound) mRows->Write();
  HBPosition from(position);
  HBPosition& own = GetRidListPosition();
  bool const anchored = from.IsValid(false);
  bool const found =
      anchored && (create ? (own.SetAnchor(from, key), own.IsValid(false)) : own.GetAnchor(from, key));
  mUnbound = !found;
  mRows->SetNode(own);
  mCount = -1;
  // What the iterators have read belongs to the old node. Step sees the mark and starts again from
  // row 0.
  for (DBRidListIter* const iterator : mIterators) iterator->mState = DBRidListIter::kRewound;
  return found;
}

void DBAbstractRidList::InitializeInMemory() {
  mUnbound = false;
  // The position is fetched when the chunks need a node. The function holds this, so the list must
  // not move in memory.
  mRows->SetNodeMaker([this] { return &GetRidListPosition(); });
  mCount = 0;
}

void DBAbstractRidList::Disassociate() {
  if (mIsView) return;
  Lock const lock(*this);
  // Written before Drop forgets the chunks and the position lets go of the node.
  if (!mUnbound) mRows->Write();
  mUnbound = true;
  mRows->Drop();
  GetRidListPosition().Disassociate();
  mCount = -1;
}

bool DBAbstractRidList::IsValid() const {
  // Can turn false in the midst of a read, when a chunk proves damaged. That is why CountRows asks
  // again before each further chunk.
  return mIsView ? GetShown().IsValid() : !mUnbound && !mRows->IsDamaged() && IsOpen();
}

DBAbstractRidList& DBAbstractRidList::GetShown() const {
  // The cast is unchecked, so mIsView may be true just for a DBRidListView. The source must not
  // give back the view itself, or the calls would go round for ever.
  return mIsView ? static_cast<DBRidListView const&>(*this).mShown() : const_cast<DBAbstractRidList&>(*this);
}

DBAbstractRidList& DBAbstractRidList::ToChange() {
  // For a view this asks for a list that may be changed. Add and Remove of a single row look at
  // the shown list first, so that a call without effect does not ask.
  return mIsView ? static_cast<DBRidListView&>(*this).mToChange() : *this;
}

void DBAbstractRidList::CopyNodeTo(HBPosition& position) {
  if (mIsView) return GetShown().CopyNodeTo(position);
  Lock const lock(*this);
  if (!IsValid()) return;
  // The copy is made from the node, so rows that are still just in memory have to get there first.
  mRows->Write();
  position.CopyFromAnchor(Position(), 0);
}

void DBAbstractRidList::CopyNodeFrom(HBPosition const& position) {
  if (mIsView) return ToChange().CopyNodeFrom(position);
  Lock const lock(*this);
  if (!IsValid()) return;
  mRows->Drop();
  mRows->GetNode()->CopyFromAnchor(position, 0);
  mCount = -1;
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::Flush(bool drop) {
  if (mIsView) return GetShown().Flush(drop);
  Lock const lock(*this);
  if (!IsValid()) return;
  mRows->Write();
  if (drop) mRows->Drop();
}

void DBAbstractRidList::NotifyOfChange(std::uint64_t from, std::uint64_t to) noexcept {
  for (DBRidListIter* const iterator : mIterators) {
    // An iterator cares about the one chunk it has read from: with mFirst = 0 a change from
    // RowChunk::kRows on leaves it alone. The range from 0 to kEndRow reaches them all.
    if (from >= iterator->mFirst + RowChunk::kRows || to < iterator->mFirst) continue;
    // One that was sent back to the begin stays so.
    std::uint8_t current = DBRidListIter::kCurrent;
    iterator->mState.compare_exchange_strong(current, DBRidListIter::kStale);
  }
}

// --- Single rows -------------------------------------------------------------------------------------------

void DBAbstractRidList::Add(HBSerialKey<9> const& rid) {
  if (mIsView) {
    if (!IsSet(rid)) ToChange().Add(rid);
    return;
  }
  std::uint64_t const row = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (row == DBBitmap::kEndRow || mUnbound || !mRows->Get(RowChunk::NumberOf(row)).Set(row % RowChunk::kRows))
    return;
  // An unknown count stays unknown; -1 raised by one would pass for an empty list.
  if (mCount >= 0) ++mCount;
  NotifyOfChange(row, row);
}

void DBAbstractRidList::AddRange(HBSerialKey<9> const& rid, std::int64_t count) {
  if (mIsView) return ToChange().AddRange(rid, count);
  std::uint64_t const first = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (first == DBBitmap::kEndRow || count < 1 || mUnbound) return;
  std::uint64_t const last = first + static_cast<std::uint64_t>(count) - 1;
  std::int64_t added = 0;
  for (std::uint64_t row = first; row <= last;) {
    RowChunk& chunk = mRows->Get(RowChunk::NumberOf(row));
    // Both ends are inclusive, and the range is cut where the chunk ends. Five rows from row 10
    // on, with 12 there already, give last = 14 and added = 4.
    std::uint64_t const end = std::min(last, chunk.GetFirstRow() + RowChunk::kRows - 1);
    added += chunk.SetRun(static_cast<std::uint32_t>(row - chunk.GetFirstRow()),
                          static_cast<std::uint32_t>(end - chunk.GetFirstRow()));
    row = end + 1;
  }
  if (added == 0) return;
  if (mCount >= 0) mCount += added;
  NotifyOfChange(first, last);
}

void DBAbstractRidList::Add(std::span<std::uint64_t const> rows) {
  if (mIsView) return ToChange().Add(rows);
  Lock const lock(*this);
  if (mUnbound || rows.empty()) return;
  mRows->Add(rows);
  // The chunks do not tell how many rows were new or where, so the count is given up and all
  // iterators are told.
  mCount = -1;
  NotifyOfChange(0, DBBitmap::kEndRow);
}

bool DBAbstractRidList::Remove(HBSerialKey<9> const& rid) {
  if (mIsView) return IsSet(rid) && ToChange().Remove(rid);
  std::uint64_t const row = DBBitmap::RowNumber(rid);
  Lock const lock(*this);
  if (row == DBBitmap::kEndRow || mUnbound ||
      !mRows->Get(RowChunk::NumberOf(row)).Clear(row % RowChunk::kRows))
    return false;
  if (mCount > 0) --mCount;
  NotifyOfChange(row, row);
  return true;
}

bool DBAbstractRidList::HasRow(std::uint64_t row) {
  return row != DBBitmap::kEndRow && !mUnbound &&
         mRows->Get(RowChunk::NumberOf(row)).Test(row % RowChunk::kRows);
}

bool DBAbstractRidList::IsSet(HBSerialKey<9> const& rid) {
  if (mIsView) return GetShown().IsSet(rid);
  Lock const lock(*this);
  return HasRow(DBBitmap::RowNumber(rid));
}

bool DBAbstractRidList::IsSet(HBPosition const& position, HBAbstractKey const& key,
                              HBSerialKey<9> const& rid) {
  // Asks the stored node without building a list, so rows that a list has yet to write are not
  // seen.
  HBPosition node;
  return node.GetAnchor(position, key) && DBBitmap::Test(node, rid);
}

// --- Counting ----------------------------------------------------------------------------------------------

std::int64_t DBAbstractRidList::CountRows(std::int64_t most) {
  // Stops once the count passes most; the result then just means "more than that" and is not kept.
  // With most = 1, a first chunk of 3 rows gives 3, and HasOneRid says no.
  if (mCount >= 0) return mCount;
  std::int64_t count = 0;
  std::uint64_t number = 0;
  while (RowChunk const* const chunk = IsValid() ? mRows->GetNext(number) : nullptr) {
    count += chunk->GetCount();
    if (count > most) return count;
    number = chunk->GetNumber() + 1;
  }
  return mCount = IsValid() ? count : 0;
}

std::int64_t DBAbstractRidList::GetCount() {
  if (mIsView) return GetShown().GetCount();
  Lock const lock(*this);
  return CountRows();
}

bool DBAbstractRidList::IsClear() {
  if (mIsView) return GetShown().IsClear();
  Lock const lock(*this);
  return CountRows(0) == 0;
}

bool DBAbstractRidList::HasOneRid() {
  if (mIsView) return GetShown().HasOneRid();
  Lock const lock(*this);
  return CountRows(1) == 1;
}

bool DBAbstractRidList::GetRowOffset(DBRow& row) {
  if (mIsView) return GetShown().GetRowOffset(row);
  Lock const lock(*this);
  std::uint64_t const wanted = DBBitmap::RowNumber(row.GetKey());
  row.SetOffset(0);
  if (!HasRow(wanted)) return false;
  std::int64_t before = 0;
  std::uint64_t number = 0;
  while (RowChunk const* const chunk = mRows->GetNext(number)) {
    number = chunk->GetNumber();
    if (number == RowChunk::NumberOf(wanted)) {
      // Offsets count from 1, since GetRank includes the row itself: behind 10 rows in earlier
      // chunks, the third of this one gets 13.
      row.SetOffset(before + chunk->GetRank(wanted % RowChunk::kRows));
      return true;
    }
    before += chunk->GetCount();
    ++number;
  }
  return false;
}

bool DBAbstractRidList::FindRank(std::int64_t rank, DBRow& row, bool isRelative) {
  // Counts on from the row's own chunk when that lies on the way. Others may have taken rows out before this one, and its
  // offset does not know yet: so a rank that was reckoned from it is looked for from there in any case.
  std::int64_t before = 0;
  std::uint64_t number = 0;
  std::uint64_t const from = DBBitmap::RowNumber(row.GetKey());
  bool const isThere = HasRow(from);
  if (row.IsKnownOffset() && row.IsKnownKey() && !mUnbound &&
      (isRelative || (isThere && rank >= row.GetOffset()))) {
    number = RowChunk::NumberOf(from);
    // The rows before this chunk, reckoned back from the offset. 13 for the third row of its chunk
    // gives 13 - 3 = 10. If that row has been taken out, GetRank finds just 2, and the 1 makes up
    // for it: 13 - 1 - 2 = 10.
    before = row.GetOffset() - !isThere - mRows->Get(number).GetRank(from % RowChunk::kRows);
    // Goes back until the rank lies in the chunk or behind it. If no chunk is left before that,
    // the row goes to the begin.
    while (RowChunk const* const chunk = rank <= before ? mRows->GetPrevious(number) : nullptr) {
      number = chunk->GetNumber();
      before -= chunk->GetCount();
    }
  }
  if (rank <= before) {
    row.Set(KBegin, 0);
    return false;
  }
  while (RowChunk const* const chunk = IsValid() ? mRows->GetNext(number) : nullptr) {
    if (rank <= before + chunk->GetCount()) {
      // GetPlace counts from 1 within the chunk. When rows were added in front and the offset is
      // old, before can be negative and the rank 0 or less; max keeps such a rank out of the
      // offset.
      row.Set(
          HBSerialKey<9>(chunk->GetFirstRow() + chunk->GetPlace(static_cast<std::uint32_t>(rank - before))),
          std::max<std::int64_t>(rank, 0));
      return true;
    }
    before += chunk->GetCount();
    number = chunk->GetNumber() + 1;
  }
  row.Set(KEnd, 0);
  return false;
}

bool DBAbstractRidList::GetRidAbsolute(std::int64_t rank, DBRow& row) {
  if (mIsView) return GetShown().GetRidAbsolute(rank, row);
  Lock const lock(*this);
  // The last one is the last one, also when others have taken some out before this row, and its offset does not know yet.
  if (rank == mCount) row.ResetOffset();
  if (row.GetOffset() == rank && row.IsKnownOffset() && row.IsKnownKey() &&
      HasRow(DBBitmap::RowNumber(row.GetKey())))
    return true;
  return FindRank(rank, row, false);
}

bool DBAbstractRidList::GetRidRelative(std::int64_t delta, DBRow& row) {
  if (mIsView) return GetShown().GetRidRelative(delta, row);
  Lock const lock(*this);
  std::uint64_t at = DBBitmap::RowNumber(row.GetKey());
  if (row.IsKnownOffset()) {
    // A row that was taken out of the list left its rank to the next one.
    std::int64_t rank = 0;
    // A sum that overflows lies far behind the end, and so does delta itself, which takes its
    // place.
    if (__builtin_add_overflow(row.GetOffset(), delta, &rank)) rank = delta;
    // With the 13th row gone, the next one has rank 13 now, so a step of 1 has to look for 13 and
    // not 14. Going back, 12 is right as it is.
    if (delta > 0 && !HasRow(at)) --rank;
    return FindRank(rank, row, true);
  }
  // Without a rank it goes at least one step, back for 0.
  for (std::int64_t step = std::max<std::int64_t>(delta > 0 ? delta : -delta, 1); step > 0; --step) {
    std::uint64_t first = 0;
    std::uint16_t place = 0;
    if (FindRows(at, delta > 0, first, &place, 1) == 0) {
      row.Set(delta > 0 ? KEnd : KBegin, 0);
      return false;
    }
    at = first + place;
    row.Set(HBSerialKey<9>(at), 0);
  }
  return true;
}

// --- Two lists ---------------------------------------------------------------------------------------------

void DBAbstractRidList::InternalClear() {
  // Tests nothing: the callers have found the list valid and hold its mutex if it locks.
  mRows->Clear();
  mCount = 0;
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::Clear() {
  if (mIsView) return ToChange().Clear();
  Lock const lock(*this);
  if (IsValid()) InternalClear();
}

void DBAbstractRidList::Copy(DBAbstractRidList& other) {
  if (mIsView || other.mIsView) return ToChange().Copy(other.GetShown());
  if (&other == this) return;
  Locks const locks{this, &other};
  if (!IsValid()) return;
  if (!other.IsValid()) return InternalClear();
  mCount = -1;  // it is counted anew when memory runs out
  mRows->Copy(*other.mRows);
  mCount = other.mCount;
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::Take(DBTempRidList& other) {
  if (mIsView) return ToChange().Take(other);
  if (&other == this) return;
  // One lock is enough, since a DBTempRidList is made without locking.
  Lock const lock(*this);
  if (!IsValid()) return;
  if (!other.IsValid()) return InternalClear();
  mRows->Take(*other.mRows);
  // Read before other is cleared, which sets its count to 0.
  mCount = other.mCount;
  NotifyOfChange(0, DBBitmap::kEndRow);
  other.InternalClear();
}

// Makes this what two valid lists give. A damaged one is found while it is read; without its rows nothing is
// right.
void DBAbstractRidList::Combine(int operation, DBAbstractRidList& a, DBAbstractRidList& b) {
  mCount = -1;
  mRows->Combine(static_cast<RowChunk::Operation>(operation), *a.mRows, *b.mRows);
  if (!a.IsValid() || !b.IsValid()) mRows->Clear();
  NotifyOfChange(0, DBBitmap::kEndRow);
}

void DBAbstractRidList::AndRids(DBAbstractRidList& other) {
  if (mIsView || other.mIsView) return ToChange().AndRids(other.GetShown());
  if (&other == this) return;
  Locks const locks{this, &other};
  if (!IsValid()) return;
  // Nothing is in both when the other is not valid. OrRids and PruneRids leave the rows as they
  // are in that case.
  if (other.IsValid()) {
    Combine(RowChunk::kAnd, *this, other);
  } else {
    InternalClear();
  }
}

void DBAbstractRidList::OrRids(DBAbstractRidList& other) {
  if (mIsView || other.mIsView) return ToChange().OrRids(other.GetShown());
  if (&other == this) return;
  Locks const locks{this, &other};
  if (IsValid() && other.IsValid()) Combine(RowChunk::kOr, *this, other);
}

void DBAbstractRidList::PruneRids(DBAbstractRidList& other) {
  if (mIsView || other.mIsView) return ToChange().PruneRids(other.GetShown());
  if (&other == this) return Clear();
  Locks const locks{this, &other};
  if (IsValid() && other.IsValid()) Combine(RowChunk::kDiff, *this, other);
}

void DBAbstractRidList::InvertRids(DBAbstractRidList& other) {
  if (mIsView || other.mIsView) return ToChange().InvertRids(other.GetShown());
  if (&other == this) return Clear();
  Locks const locks{this, &other};
  // The other way round from PruneRids: {1, 2} with other {2, 3} gives {3}, while PruneRids gives
  // {1}.
  if (IsValid() && other.IsValid()) Combine(RowChunk::kDiff, other, *this);
}

bool DBAbstractRidList::CombineAll(int operation, DBAbstractRidList& a, DBAbstractRidList& b) {
  Locks const locks{this, &a, &b};
  // On false nothing has changed and the caller settles the case. If it is this list that is not
  // valid, Copy and Clear do nothing either.
  if (&a == &b || !IsValid() || !a.IsValid() || !b.IsValid()) return false;
  Combine(operation, a, b);
  return true;
}

void DBAbstractRidList::AndRids(DBAbstractRidList& a, DBAbstractRidList& b) {
  if (mIsView || a.mIsView || b.mIsView) return ToChange().AndRids(a.GetShown(), b.GetShown());
  if (CombineAll(RowChunk::kAnd, a, b)) return;
  // Both valid means here that they are the same list, or that this one is not valid and Copy
  // returns at once.
  if (a.IsValid() && b.IsValid()) {
    Copy(a);
  } else {
    Clear();
  }
}

void DBAbstractRidList::OrRids(DBAbstractRidList& a, DBAbstractRidList& b) {
  if (mIsView || a.mIsView || b.mIsView) return ToChange().OrRids(a.GetShown(), b.GetShown());
  // Serves for twice the same list too. If neither is valid, Copy gets b and clears this one.
  if (!CombineAll(RowChunk::kOr, a, b)) Copy(a.IsValid() ? a : b);
}

void DBAbstractRidList::DiffRids(DBAbstractRidList& a, DBAbstractRidList& b) {
  if (mIsView || a.mIsView || b.mIsView) return ToChange().DiffRids(a.GetShown(), b.GetShown());
  if (CombineAll(RowChunk::kDiff, a, b)) return;
  // A list without itself is empty, but a without an invalid b is all of a.
  if (&a != &b && a.IsValid()) {
    Copy(a);
  } else {
    Clear();
  }
}

// --- Filters -----------------------------------------------------------------------------------------------

void DBAbstractRidList::FilterByAccess(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  Filter(DBValueContext::Get().MakeAccessFilter(fileUser, table));
}

void DBAbstractRidList::FilterByPortalCalc(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                           DBFilterCalc* filter) {
  if (filter) Filter(DBValueContext::Get().MakePortalFilter(fileUser, table, *filter));
}

void DBAbstractRidList::Filter(std::unique_ptr<DBRowFilter> filter) {
  if (!filter) return;
  if (mIsView) return ToChange().Filter(std::move(filter));
  constexpr std::int64_t kFew = 100;  // asked about sooner than looked up
  // A longer list is first narrowed by the filter as a whole; what is left is then asked about row
  // by row. Counting for this test stops soon after kFew.
  if (CountRows(kFew) > kFew) filter->Narrow(*this);
  Task task(kFinding, Task::kCancellable, 0, GetCount());
  task.Begin();
  DBRidListIter iterator(*this);
  HBSerialKey<9> row;
  for (std::int64_t done = 0; iterator.NextRid(row); ++done) {
    // A list that was filtered by half would show what nobody has checked.
    if (filter->IsInterrupted() || !task.Continue(done)) {
      Clear();
      break;
    }
    // Taking out rows on the way is allowed: Remove marks the places that the iterator has read as
    // stale, and Step reads them anew.
    if (!filter->Admits(row)) Remove(row);
  }
  task.End();
}

// --- Temporary lists ---------------------------------------------------------------------------------------

DBTempRidList::DBTempRidList() : DBTempRidList(static_cast<HBFile*>(nullptr)) {}
DBTempRidList::DBTempRidList(DBFileUser const& fileUser)
    : DBTempRidList(DBValueContext::Get().GetTempFile(fileUser)) {}
DBTempRidList::DBTempRidList(HBFile* file) : DBAbstractRidList(false), mFile(file) {
  if (mFile || HBEngine::sEngine) InitializeInMemory();
}

HBPosition& DBTempRidList::GetRidListPosition() {
  // Made at the first need. Until then IsOpen finds no position and says yes.
  if (!mPosition) mPosition = std::make_unique<HBTempPosition>(mFile);
  return *mPosition;
}

// What is in memory needs no file, and outlives one that was lost.
bool DBTempRidList::IsOpen() const { return !mPosition || mPosition->IsValid(true); }

// --- Iterators ---------------------------------------------------------------------------------------------

void DBRidListIter::Associate(DBAbstractRidList& given) {
  // An iterator over a view is kept by the list behind it, since changes are announced there.
  DBAbstractRidList& list = given.GetShown();
  Disassociate();
  DBAbstractRidList::Lock const lock(list);
  mList = &list;
  // The list keeps a plain pointer, so the iterator has to disassociate before it goes away.
  list.mIterators.push_back(this);
  StackObjects::Note(this);
}

void DBRidListIter::Disassociate() {
  if (mList) {
    DBAbstractRidList::Lock const lock(*mList);
    std::erase(mList->mIterators, this);
    StackObjects::Forget(this);
  }
  mList = nullptr;
  GetBegin();
}

// The next rows behind one, or the last before it: their places in a chunk that begins at `first`, ascending.
// Row 0 is never one: it stands for the place before the first.
std::uint32_t DBAbstractRidList::FindRows(std::uint64_t from, bool forward, std::uint64_t& first,
                                          std::uint16_t* places, std::uint32_t most) {
  if (from == (forward ? DBBitmap::kEndRow : 0) || !IsValid()) return 0;
  // Going back from the end there is no chunk to begin in, so GetPrevious is asked at once.
  std::uint64_t number = from == DBBitmap::kEndRow ? RowChunk::kNone : RowChunk::NumberOf(from);
  std::uint32_t count = 0;
  if (number != RowChunk::kNone) {
    RowChunk const& chunk = mRows->Get(number);
    first = chunk.GetFirstRow();
    std::uint32_t const place = from % RowChunk::kRows;
    count =
        forward ? chunk.GetPlacesFrom(place + 1, places, most) : chunk.GetPlacesBefore(place, places, most);
  }
  if (count == 0) {
    RowChunk const* const chunk = forward ? mRows->GetNext(number + 1) : mRows->GetPrevious(number);
    if (!chunk) return 0;
    first = chunk->GetFirstRow();
    count = forward ? chunk->GetPlacesFrom(0, places, most)
                    : chunk->GetPlacesBefore(RowChunk::kRows, places, most);
  }
  // Row 0 can be just the first place of the chunk that begins at 0, so dropping one is enough:
  // {0, 3, 5} leaves 3 and 5.
  if (first != 0 || count == 0 || places[0] != 0) return count;
  std::copy(places + 1, places + count, places);
  return count - 1;
}

bool DBRidListIter::Step(bool forward) {
  if (!mList) return false;
  DBAbstractRidList::Lock const lock(*mList);
  // Stale until the new places are in. After a rewind the old row says nothing about the new node,
  // so the search starts at 0.
  if (mState.exchange(kStale) == kRewound) mRow = 0;
  mCount = mList->FindRows(mRow, forward, mFirst, mPlaces, kMostPlaces);
  if (mCount == 0) {
    // Now it stands at that end: another step the same way finds nothing, and one the other way
    // finds the nearest row.
    mRow = forward ? DBBitmap::kEndRow : 0;
    return false;
  }
  // The places ascend in both directions, so going back begins with the last.
  mAt = forward ? 0 : mCount - 1;
  mState = kCurrent;
  return true;
}

bool DBRidListIter::GetRid(HBSerialKey<9> const& rid) {
  GotoRid(rid);
  return mList && mList->IsSet(rid);
}

// --- Text --------------------------------------------------------------------------------------------------

std::ostream& operator<<(std::ostream& stream, DBAbstractRidList& list) {
  DBRidListIter iterator(list);
  HBSerialKey<9> row;
  char const* separator = "";
  bool more = iterator.NextRid(row);
  while (more) {
    // Gathers neighbours; the row that breaks the stretch begins the next one. Rows 1, 4, 5, 7, 8,
    // 9 are written as "1, 4, 5, 7..9": two neighbours singly, three or more as a range.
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
