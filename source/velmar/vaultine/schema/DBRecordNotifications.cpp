#include "vaultine/schema/DBRecordNotifications.h"

#include <algorithm>

#include "DBRidList.h"

namespace Velmar {

namespace {

enum : std::uint32_t { kCreated = 0x100, kChanged = 0x200, kDeleted = 0x400 };

}  // namespace

// --- Rows --------------------------------------------------------------------------------------------------

void DBRowRanges::Add(std::uint64_t first, std::uint64_t last) {
  auto at = mRanges.upper_bound(first);
  bool const touches = at != mRanges.begin() && std::prev(at)->second + 1 >= first;
  if (touches || (HasNoRoom() && at != mRanges.begin())) {
    mHasOthers = mHasOthers || !touches;
    --at;
    at->second = std::max(at->second, last);
  } else {
    at = mRanges.emplace_hint(at, first, last);
  }
  for (auto next = std::next(at); next != mRanges.end() && next->first <= at->second + 1;
       next = mRanges.erase(next)) {
    at->second = std::max(at->second, next->second);
  }
}

void DBRowRanges::Add(DBRowRanges const& other) {
  for (auto const& [first, last] : other.mRanges) Add(first, last);
  mHasOthers = mHasOthers || other.mHasOthers;
}

bool DBNotifyLists::IsEmpty() const noexcept {
  return created.IsEmpty() && changed.IsEmpty() && deleted.IsEmpty() && others.IsEmpty() &&
         replaced.IsEmpty() && !allChanged && !truncated;
}

void DBNotifyLists::Clear() noexcept {
  for (DBRowRanges* const list : {&created, &changed, &deleted, &others, &replaced}) list->Clear();
  allChanged = truncated = false;
}

void DBNotifyLists::Add(std::uint64_t first, std::uint64_t last, std::uint32_t code) {
  if (code & kChanged) {
    if (!allChanged) changed.Add(first, last);
    if (changed.IsFull()) Add(kChanged);
  } else {
    (code & kCreated ? created : code & kDeleted ? deleted : others).Add(first, last);
  }
}

void DBNotifyLists::Add(std::uint32_t code) {
  if (code & kChanged) {
    allChanged = true;
    changed.Clear();
  } else if (code & kDeleted) {
    Clear();
    truncated = true;
  }
}

void DBNotifyLists::Add(DBNotifyLists const& later) {
  if (later.truncated) Add(kDeleted);
  AddBeside(later);
}

void DBNotifyLists::AddBeside(DBNotifyLists const& same) {
  truncated = truncated || same.truncated;
  if (same.allChanged) Add(kChanged);
  created.Add(same.created);
  deleted.Add(same.deleted);
  others.Add(same.others);
  replaced.Add(same.replaced);
  same.changed.ForEachRange([&](std::uint64_t first, std::uint64_t last) { Add(first, last, kChanged); });
}

// --- The changes of a table --------------------------------------------------------------------------------

DBNotifyLists& DBTableChanges::Part::Of(std::uint32_t sessionId) {
  for (auto& [session, lists] : changes) {
    if (session == sessionId) return lists;
  }
  return changes.emplace_back(sessionId, DBNotifyLists()).second;
}

void DBTableChanges::Add(std::uint32_t sessionId, DBNotifyLists const& changes) {
  LockMutex const lock(mMutex);
  mParts.back().Of(mFollowersOf.contains(sessionId) ? sessionId : kOthers).Add(changes);
  mCount.fetch_add(1, std::memory_order_release);
  if (!changes.replaced.IsEmpty()) mReplaced.fetch_add(1, std::memory_order_release);
}

// At the end: what has come before is not for him, or he has just read it.
void DBTableChanges::Enter(std::list<Part>::iterator& place) {
  if (!mParts.back().changes.empty()) mParts.emplace_back();
  place = std::prev(mParts.end());
  ++place->readers;
}

// Nobody goes on here any more: the part becomes one with what lies before it, or is gone when that was all
// read.
void DBTableChanges::Leave(std::list<Part>::iterator place) {
  if (--place->readers != 0) return;
  if (place != mParts.begin()) {
    Part& former = *std::prev(place);
    for (auto const& [session, lists] : place->changes) former.Of(session).Add(lists);
    mParts.erase(place);
    return;
  }
  while (mParts.size() > 1 && mParts.front().readers == 0) mParts.pop_front();
  if (mParts.front().readers == 0) mParts.front().changes.clear();
}

// Each part has lists for as many sessions as follow the table, at most.
void DBTableChanges::ForgetSession(std::uint32_t sessionId) {
  for (Part& part : mParts) {
    auto const own = std::find_if(part.changes.begin(), part.changes.end(),
                                  [&](auto const& changes) { return changes.first == sessionId; });
    if (own == part.changes.end()) continue;
    DBNotifyLists const lists = std::move(own->second);
    part.changes.erase(own);
    part.Of(kOthers).AddBeside(lists);
  }
}

DBTableChanges::Reader::Reader(DBTableChanges& changes, std::uint32_t sessionId, bool isSecond)
    : mChanges(changes), mSessionId(sessionId), mWeight(isSecond ? 0 : 1) {
  LockMutex const lock(mChanges.mMutex);
  mChanges.Enter(mNext);
  ++mChanges.mFollowersOf[sessionId];
  mSeen = mChanges.mCount.load(std::memory_order_relaxed);
  mSeenReplaced = mChanges.mReplaced.load(std::memory_order_relaxed);
  mChanges.mReaders.fetch_add(mWeight, std::memory_order_release);
}

DBTableChanges::Reader::~Reader() {
  LockMutex const lock(mChanges.mMutex);
  mChanges.mReaders.fetch_sub(mWeight, std::memory_order_release);
  mChanges.Leave(mNext);
  auto const followers = mChanges.mFollowersOf.find(mSessionId);
  if (--followers->second != 0) return;
  mChanges.mFollowersOf.erase(followers);
  mChanges.ForgetSession(mSessionId);
}

void DBTableChanges::Reader::Read(DBNotifyLists& news) {
  LockMutex const lock(mChanges.mMutex);
  for (auto part = mNext; part != mChanges.mParts.end(); ++part) {
    // Whoever has emptied the table ends what came before this part. What others did in it may have come behind him.
    for (auto const& [session, lists] : part->changes) {
      if (session != mSessionId && lists.truncated) news.Add(kDeleted);
    }
    for (auto const& [session, lists] : part->changes) {
      if (session != mSessionId) news.AddBeside(lists);
    }
  }
  auto const former = mNext;
  mChanges.Enter(mNext);
  mChanges.Leave(former);
  mSeen = mChanges.mCount.load(std::memory_order_relaxed);
  mSeenReplaced = mChanges.mReplaced.load(std::memory_order_relaxed);
}

// --- What one file user is told ----------------------------------------------------------------------------

void DBEntryCounts::NoteValue(HBAbstractKey const& value) {
  if (!mHasFields.load(std::memory_order_relaxed)) return;  // an import needn't wait for what nobody asks
  HBSerialKey<5> field;
  HBAbstractKey::TruncateSerialKey(value, field);
  LockMutex const lock(mMutex);
  mCount.fetch_add(1, std::memory_order_relaxed);
  if (auto const known = mOfFields.find(field); known != mOfFields.end()) ++known->second;
}

std::uint64_t DBEntryCounts::CountOthers(std::set<HBSerialKey<5>> const& fields) {
  LockMutex const lock(mMutex);
  mHasFields = true;
  std::uint64_t count = mCount.load(std::memory_order_relaxed);
  for (HBSerialKey<5> const& field : fields) count -= mOfFields[field];
  return count;
}

DBRecordNotifications::DBRecordNotifications(DBTableChanges* changes, std::uint32_t sessionId)
    : mChanges(changes), mSessionId(sessionId) {
  if (changes) mReader = std::make_unique<DBTableChanges::Reader>(*changes, sessionId);
}

void DBRecordNotifications::AddNotification(HBSerialKey<9> const& row, std::uint32_t code) {
  LockMutex const lock(mMutex);
  mLists[mCurrent].Add(row.GetValue(), row.GetValue(), code);
}

void DBRecordNotifications::AddNotification(DBAbstractRidList& rows, std::uint32_t code) {
  DBRidListIter all(rows);
  LockMutex const lock(mMutex);
  for (HBSerialKey<9> row; all.NextRid(row);) mLists[mCurrent].Add(row.GetValue(), row.GetValue(), code);
}

void DBRecordNotifications::AddNotification(std::uint32_t code) {
  LockMutex const lock(mMutex);
  mLists[mCurrent].Add(code);
}

bool DBRecordNotifications::HasNotifications() const {
  if (mReader && mReader->HasNews()) return true;
  LockMutex const lock(mMutex);
  return !mLists[mCurrent].IsEmpty();
}

void DBRecordNotifications::Clear() {
  SwapLists();
  mLists[1 - mCurrent].Clear();
}

void DBRecordNotifications::FollowRecords() {
  mRecordsReader.reset();
  if (mChanges) mRecordsReader = std::make_unique<DBTableChanges::Reader>(*mChanges, mSessionId, true);
}

void DBRecordNotifications::SwapLists() {
  mLists[1 - mCurrent].Clear();
  {
    LockMutex const lock(mMutex);
    mCurrent = 1 - mCurrent;
  }
  if (mReader) mReader->Read(mLists[1 - mCurrent]);
}

}  // namespace Velmar
