#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>
#include <vector>

#include "DBBitmap.h"
#include "DBRow.h"
#include "HBPosition.h"
#include "support/Locks.h"

namespace Velmar {

class DBFileUser;
class DBFilterCalc;
class DBRidListIter;
class DBRowFilter;

// A set of rows of one table, kept as blocks below one node of a file. What has changed last is in memory until another
// block is needed, and with Flush. Operations on a list without a node do nothing and answer false or 0. A locking list
// may be shared between threads.
class VELMAR_EXPORT DBAbstractRidList {
public:
  DBAbstractRidList(DBAbstractRidList const&) = delete;
  DBAbstractRidList& operator=(DBAbstractRidList const&) = delete;
  virtual ~DBAbstractRidList();

  void Disassociate();
  bool IsValid() const;
  HBKey<255> GetAnchorPath() const { return Position().GetAnchorPath(); }
  void CopyNodeTo(HBPosition& position);
  void CopyNodeFrom(HBPosition const& position);
  void Flush(bool drop);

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
  bool Remove(HBSerialKey<9> const& rid);  // whether it was there
  void Clear();
  void Copy(DBAbstractRidList& other);
  void AndRids(DBAbstractRidList& other);
  void OrRids(DBAbstractRidList& other);
  void PruneRids(DBAbstractRidList& other);   // takes the other's rows away
  void InvertRids(DBAbstractRidList& other);  // the other's rows without these
  void AndRids(DBAbstractRidList& a, DBAbstractRidList& b);
  void OrRids(DBAbstractRidList& a, DBAbstractRidList& b);
  void DiffRids(DBAbstractRidList& a, DBAbstractRidList& b);  // a without b

  // Leave the rows that a user may see, or that the filter of a portal lets through. A cancelled filter leaves none.
  void FilterByAccess(DBFileUser const& fileUser, HBSerialKey<5> const& table);
  void FilterByPortalCalc(DBFileUser const& fileUser, HBSerialKey<5> const& table, DBFilterCalc* filter);

  // "1, 5..9, 12"
  friend std::ostream& operator<<(std::ostream& stream, DBAbstractRidList& list);

protected:
  explicit DBAbstractRidList(bool locking) : mLocking(locking) {}
  bool Initialize(HBPosition const& position, HBAbstractKey const& key, bool create);

private:
  friend class DBRidListIter;
  class Lock;
  enum class Operation { kAnd, kOr, kDiff, kInvert };

  virtual HBPosition& GetRidListPosition() = 0;
  HBPosition& Position() const { return const_cast<DBAbstractRidList*>(this)->GetRidListPosition(); }

  // Under the list's lock.
  void InternalClear();
  void WriteCached() { mCached.Flush(Position()); }
  void GoToBlock(std::uint64_t row);  // makes it the cached one
  bool LoadBlock(DBBitmap& block, std::uint64_t row);
  bool LoadNextBlock(DBBitmap& block, std::uint64_t first);
  bool LoadPrevBlock(DBBitmap& block, std::uint64_t behind);
  void StoreBlock(DBBitmap const& block);
  void NotifyOfChange(std::uint64_t from, std::uint64_t to) noexcept;
  void Combine(DBAbstractRidList& other, Operation operation);
  void InternalCopy(DBAbstractRidList& other);
  std::int64_t CountRows();
  bool FindRank(std::int64_t rank, DBRow& row);
  void Filter(std::unique_ptr<DBRowFilter> filter, DBFileUser const& fileUser);

  std::int64_t mCount = -1;  // -1: not known
  DBBitmap mCached;          // while it is valid, it holds what counts for its block
  std::vector<DBRidListIter*> mIterators;
  bool mUnbound = true;
  bool const mLocking;
  mutable Mutex mMutex;
};

// At a node of a file.
class VELMAR_EXPORT DBRidList : public DBAbstractRidList {
public:
  explicit DBRidList(bool locking = true) : DBAbstractRidList(locking) {}
  DBRidList(HBPosition const& position, HBAbstractKey const& key, bool locking = true) : DBRidList(locking) { Initialize(position, key, true); }
  DBRidList(HBFile* file, HBAbstractKey const& key, bool locking = true) : DBRidList(HBPosition(file, KNull), key, locking) {}
  ~DBRidList() override { Flush(false); }
  bool Initialize(HBPosition const& position, HBAbstractKey const& key, bool create) {
    return DBAbstractRidList::Initialize(position, key, create);
  }

private:
  HBPosition& GetRidListPosition() override { return mPosition; }
  HBPosition mPosition;
};

// At a node of its own, which goes with it. For one thread.
class VELMAR_EXPORT DBTempRidList : public DBAbstractRidList {
public:
  DBTempRidList();
  explicit DBTempRidList(DBFileUser const& fileUser);
  ~DBTempRidList() override = default;

private:
  explicit DBTempRidList(HBFile* file);
  HBPosition& GetRidListPosition() override { return mPosition; }
  HBTempPosition mPosition;
};

// Walks a list in the order of the rows, also while rows are added and removed. Must not outlive its list.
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

  void GetBegin() noexcept { mRow = 0; }
  void GetEnd() noexcept { mRow = DBBitmap::kEndRow; }
  bool AtEOF() const noexcept { return mRow == DBBitmap::kEndRow; }
  bool NextRid(HBSerialKey<9>& out);
  bool PrevRid(HBSerialKey<9>& out);
  void GotoRid(HBSerialKey<9> const& rid) noexcept { mRow = DBBitmap::RowNumber(rid); }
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
  bool Step(DBAbstractRidList& list, bool forward);
  void Invalidate() noexcept {
    GetBegin();
    mBlock.SetValid(false);
  }

  DBAbstractRidList* mList = nullptr;
  DBBitmap mBlock;
  std::uint64_t mRow = 0;  // where it stands: 0 before the first row, kEndRow behind the last
};

std::ostream& operator<<(std::ostream& stream, DBAbstractRidList& list);

}  // namespace Velmar
