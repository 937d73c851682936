#pragma once

#include <atomic>
#include <cstdint>
#include <iosfwd>
#include <memory>
#include <span>
#include <vector>

#include "DBBitmap.h"
#include "DBRow.h"
#include "HBPosition.h"
#include "support/Locks.h"

namespace Velmar {

class DBFileUser;
class DBFilterCalc;
class DBRidListIter;
class DBRidListView;
class DBRowFilter;
class DBTempRidList;
class RowChunks;

// A set of rows of one table, stored below one node of a file. The rows that were needed stay in memory, and
// changes are made there: Flush stores them, and so does the end of the list. Meanwhile nobody else may
// change that node; Flush(true) makes the list read it anew. Operations on a list without a node do nothing
// and answer false or 0. When a stored list proves to be damaged, its file is closed and the list has no node
// any more. A locking list may be shared between threads.
class VELMAR_EXPORT DBAbstractRidList {
public:
  // Keeps the list for the calling thread, but not the table's behind that of a set which has all rows. It reads its file while it is
  // locked, so whoever changes it with the file locked must have taken the list before the file.
  void Grab() const;
  void Release() const { mMutex.Release(); }

  DBAbstractRidList(DBAbstractRidList const&) = delete;
  DBAbstractRidList& operator=(DBAbstractRidList const&) = delete;
  virtual ~DBAbstractRidList();

  void Disassociate();
  bool IsValid() const;
  HBKey<255> GetAnchorPath() const { return Position().GetAnchorPath(); }
  void CopyNodeTo(HBPosition& position);
  void CopyNodeFrom(HBPosition const& position);
  void Flush(bool drop);
  // The list whose rows this one has: itself, unless it is that of a set that has all records of its table.
  DBAbstractRidList& GetShown() const;

  std::int64_t GetCount();
  bool IsClear();
  bool HasOneRid();
  bool IsSet(HBSerialKey<9> const& rid);
  static bool IsSet(HBPosition const& position, HBAbstractKey const& key, HBSerialKey<9> const& rid);

  // The rank of a row, counted from 1; 0 and false when it is not in the list.
  bool GetRowOffset(DBRow& row);
  // Move a row to a rank, or by so many ranks. False beyond the ends: the row is then KBegin or KEnd.
  bool GetRidAbsolute(std::int64_t rank, DBRow& row);
  bool GetRidRelative(std::int64_t delta, DBRow& row);

  void Add(HBSerialKey<9> const& rid);
  void AddRange(HBSerialKey<9> const& rid, std::int64_t count);
  void Add(std::span<std::uint64_t const> rows);  // many at once, in any order
  bool Remove(HBSerialKey<9> const& rid);         // whether it was there
  void Clear();
  void Copy(DBAbstractRidList& other);
  void Take(DBTempRidList& other);  // as Copy, but the other one is left without rows, which costs less
  void AndRids(DBAbstractRidList& other);
  void OrRids(DBAbstractRidList& other);
  void PruneRids(DBAbstractRidList& other);   // takes the other's rows away
  void InvertRids(DBAbstractRidList& other);  // the other's rows without these
  void AndRids(DBAbstractRidList& a, DBAbstractRidList& b);
  void OrRids(DBAbstractRidList& a, DBAbstractRidList& b);
  void DiffRids(DBAbstractRidList& a, DBAbstractRidList& b);  // a without b

  // Leave the rows that a user may see, or that the filter of a portal lets through. A cancelled filter
  // leaves none.
  void FilterByAccess(DBFileUser const& fileUser, HBSerialKey<5> const& table);
  void FilterByPortalCalc(DBFileUser const& fileUser, HBSerialKey<5> const& table, DBFilterCalc* filter);

  // "1, 5..9, 12"
  friend std::ostream& operator<<(std::ostream& stream, DBAbstractRidList& list);

protected:
  explicit DBAbstractRidList(bool locking);
  bool Initialize(HBPosition const& position, HBAbstractKey const& key, bool create);
  void InitializeInMemory();  // the node is asked for once there is much to be stored

private:
  friend class DBRidListIter;
  friend class DBRidListView;
  class Lock;
  class Locks;

  virtual HBPosition& GetRidListPosition() = 0;
  virtual bool IsOpen() const { return Position().IsValid(true); }
  HBPosition& Position() const { return const_cast<DBAbstractRidList*>(this)->GetRidListPosition(); }

  DBAbstractRidList& ToChange();

  // Under the list's lock.
  bool HasRow(std::uint64_t row);
  void InternalClear();
  void NotifyOfChange(std::uint64_t from, std::uint64_t to) noexcept;
  void Combine(int operation, DBAbstractRidList& a, DBAbstractRidList& b);
  std::int64_t CountRows(std::int64_t most = INT64_MAX);  // stops when there are more
  bool FindRank(std::int64_t rank, DBRow& row, bool isRelative);
  std::uint32_t FindRows(std::uint64_t from, bool forward, std::uint64_t& first, std::uint16_t* places,
                         std::uint32_t most);

  bool CombineAll(int operation, DBAbstractRidList& a,
                  DBAbstractRidList& b);  // false when one has no node, or both are one
  void Filter(std::unique_ptr<DBRowFilter> filter);

  std::int64_t mCount = -1;  // -1: not known
  std::unique_ptr<RowChunks> mRows;
  std::vector<DBRidListIter*> mIterators;
  bool mUnbound = true;
  bool const mLocking;
  bool mIsView = false;
  mutable ReentrantMutex mMutex;
};

// At a node of a file.
class VELMAR_EXPORT DBRidList : public DBAbstractRidList {
public:
  explicit DBRidList(bool locking = true) : DBAbstractRidList(locking) {}
  DBRidList(HBPosition const& position, HBAbstractKey const& key, bool locking = true) : DBRidList(locking) {
    Initialize(position, key, true);
  }
  DBRidList(HBFile* file, HBAbstractKey const& key, bool locking = true)
      : DBRidList(HBPosition(file, KNull), key, locking) {}
  ~DBRidList() override { Flush(false); }
  bool Initialize(HBPosition const& position, HBAbstractKey const& key, bool create) {
    return DBAbstractRidList::Initialize(position, key, create);
  }

private:
  HBPosition& GetRidListPosition() override { return mPosition; }
  HBPosition mPosition;
};

// In memory, and at a node of its own once it is too large for that; the node goes with it. For one thread.
class VELMAR_EXPORT DBTempRidList : public DBAbstractRidList {
public:
  DBTempRidList();
  explicit DBTempRidList(DBFileUser const& fileUser);
  ~DBTempRidList() override = default;

private:
  explicit DBTempRidList(HBFile* file);
  HBPosition& GetRidListPosition() override;
  bool IsOpen() const override;
  HBFile* const mFile;  // null: the engine's temporary file, whichever that is then
  std::unique_ptr<HBTempPosition> mPosition;
};

// Walks a list in the order of the rows, also while rows are added and removed. Must not outlive its list.
// One thread at a time; others may change the list meanwhile.
class VELMAR_EXPORT DBRidListIter {
public:
  DBRidListIter() noexcept = default;
  explicit DBRidListIter(DBAbstractRidList& list) { Associate(list); }
  ~DBRidListIter() { Disassociate(); }
  DBRidListIter(DBRidListIter const&) = delete;
  DBRidListIter& operator=(DBRidListIter const&) = delete;

  void Associate(DBAbstractRidList& list);
  void Disassociate();
  bool IsAssociated() const noexcept { return mList != nullptr; }

  void GetBegin() noexcept { GoTo(0); }
  void GetEnd() noexcept { GoTo(DBBitmap::kEndRow); }
  bool AtEOF() const noexcept { return mRow == DBBitmap::kEndRow && mState != kRewound; }
  bool NextRid(HBSerialKey<9>& out) {
    if (mState.load(std::memory_order_acquire) == kCurrent && mAt + 1 < mCount) {
      ++mAt;
    } else if (!Step(true)) {
      return false;
    }
    out = mRow = mFirst + mPlaces[mAt];
    return true;
  }
  bool PrevRid(HBSerialKey<9>& out) {
    if (mState.load(std::memory_order_acquire) == kCurrent && mAt > 0) {
      --mAt;
    } else if (!Step(false)) {
      return false;
    }
    out = mRow = mFirst + mPlaces[mAt];
    return true;
  }
  void GotoRid(HBSerialKey<9> const& rid) noexcept { GoTo(DBBitmap::RowNumber(rid)); }
  bool GetRid(HBSerialKey<9> const& rid);  // goes there too
  bool GetFirstRid(HBSerialKey<9>& out) {
    GetBegin();
    return NextRid(out);
  }
  bool GetLastRid(HBSerialKey<9>& out) {
    GetEnd();
    return PrevRid(out);
  }

private:
  friend class DBAbstractRidList;
  // A list marks its iterators when it changes. Rewound: it has another node now, and the walk begins again.
  enum State : std::uint8_t { kStale, kCurrent, kRewound };
  static constexpr std::uint32_t kMostPlaces = 64;

  void GoTo(std::uint64_t row) noexcept {
    mRow = row;
    mState = kStale;
  }
  bool Step(bool forward);  // to rows that are not at hand

  DBAbstractRidList* mList = nullptr;
  std::uint64_t mRow = 0;  // where it stands: 0 before the first row, kEndRow behind the last
  // Rows around that one, as the list had them when they were taken out.
  std::uint64_t mFirst = 0;
  std::uint32_t mAt = 0;
  std::uint32_t mCount = 0;
  std::atomic<std::uint8_t> mState{kStale};
  std::uint16_t mPlaces[kMostPlaces];
};

VELMAR_EXPORT std::ostream& operator<<(std::ostream& stream, DBAbstractRidList& list);

}  // namespace Velmar
