#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "DBError.h"
#include "DBRidList.h"
#include "DBRow.h"
#include "DBSortSpec.h"

namespace Velmar {

class DBCursor;
class DBFileUser;
class DBSortTree;
class DBSummary;
class DBTableProxy;
class DBTempRidList;

// Some rows of one table, as one file user sees them, and the cursors that walk them. Owned by shared
// pointers. What it stores lies at a node of the file user's temporary file.
class VELMAR_EXPORT DBRowSet : public std::enable_shared_from_this<DBRowSet> {
public:
  // kNextKey and kUniqueKey add one more sub-key. At a given one lies the order of an earlier set, unless each
  // set sorts its rows anew.
  enum RowSetKeyType { kGivenKey = 0, kNextKey = 1, kUniqueKey = 2, kGivenKeyWithoutOrder = 3 };
  enum RowOrder : std::uint8_t { kUnsorted = 0, kSorted = 1, kPartlySorted = 2 };

  virtual ~DBRowSet();
  DBRowSet(DBRowSet const&) = delete;
  DBRowSet& operator=(DBRowSet const&) = delete;

  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  // Or the occurrence that it stands for.
  HBSerialKey<5> const& GetTableKey() const noexcept { return mTable; }
  DBTableProxy& GetTableProxy() const noexcept { return mProxy; }
  HBKey<30> const& GetKeyPath() const noexcept { return mKeyPath; }
  HBSerialKey<5> GetSetKey() const;  // the last one of its path
  // 100: the file is closed; 106: no such table.
  DBError const& GetStatus() const noexcept { return mStatus; }
  void SetStatus(DBError const& status) { mStatus = status; }
  bool IsSameBaseTable(DBRowSet const& other) const noexcept { return &mProxy == &other.mProxy; }

  virtual bool IsMasterSet() const { return false; }  // it has all rows, and follows the table
  // Whoever changes it changes the set. That of all records is the table's: there nothing happens, and who wants a part copies it.
  virtual DBAbstractRidList& GetRowIdList() const;
  virtual bool HasRow(HBSerialKey<9> const& row) const { return GetRowIdList().IsSet(row); }
  virtual std::int64_t GetRowCount() const { return GetRowIdList().GetCount(); }
  bool IsEmpty() const { return GetRowIdList().IsClear(); }
  // Its list is that of whoever made it: nobody else finds the set by its key.
  virtual bool IsPrivateRowSet() const { return false; }
  bool HasAnyRowData();  // whether any of its rows has a value
  // The row on which a user is to stand when he comes back to the set; KUnknown when nobody has said so.
  HBSerialKey<9> GetDefaultRowKey() const;
  void SetDefaultRowKey(HBSerialKey<9> const& row);
  virtual std::unique_ptr<DBCursor> MakeCursor() = 0;

  // A set with an order of its own moves rows in it: by so many places, or to one, counted from 1. False
  // beyond its ends, where they are KBegin or KEnd.
  virtual bool HasOwnOrder() const { return false; }
  virtual bool MoveRow(DBRow& /*row*/, std::int64_t /*count*/) { return false; }

  virtual void AddRow(DBRow const& row);
  virtual void AddRow(DBRow const& row, DBRow const& place);  // in the order of a sorted set; KEnd is its end
  virtual bool RemoveRow(DBRow const& row);
  virtual void SaveSet(HBPosition& position, HBAbstractKey const& key);
  virtual void LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder);
  virtual void FlushToDisk();

  // The table tells its sets of what happens to its rows.
  virtual void IncludeRow(HBSerialKey<9> const& /*row*/) {}
  virtual void PruneRow(HBSerialKey<9> const& /*row*/) {}  // KAll: every row
  virtual void IncludeRows(DBAbstractRidList& /*rows*/) {}
  virtual void PruneRows(DBAbstractRidList& /*rows*/) {}
  // Others have these numbers by now, but for new records of its user.
  virtual void LeaveRows(std::uint64_t first, std::uint64_t last);
  virtual void FilterRows();
  virtual void FlushSummary(HBSerialKey<9> const* row, HBSerialKey<5> const* field);

  // Sorts the rows. From then on those that come stand at the end, or where a user makes them, and changed ones
  // where they were, until the order is brought up to date. 1: cancelled, and then the set is not sorted at all. Where a task handler asks for
  // another order meanwhile, the set has that one in the end.
  DBError Sort(DBSortSpec const& spec);
  DBError Resort();
  void ResortRow(HBSerialKey<9> const& row);
  // Notes a change that DBFileUser::OnDataChange has told of: one row or several, or all when there are neither.
  // Whether the order no longer follows the records; UpdateOrder then puts in place what is out of it, unless
  // the order is one that its user wants to keep (flag 1 of the sort specification), which is partly sorted now.
  // It doesn't see that a calculation by which they are sorted follows records of other tables, as a bill's total does: Resort does.
  bool AdjustOrder(std::uint32_t change, HBSerialKey<5> const& table, HBSerialKey<9> const* row,
                   DBAbstractRidList* rows, DBFieldSpec const* field);
  bool UpdateOrder();  // whether there was anything to do
  void ClearOrder();
  RowOrder GetRowOrder() const noexcept { return mOrder; }
  DBSortSpec const& GetSortSpec() const noexcept { return mSortSpec; }
  // The order of a sorted set is made when somebody asks for it first. Whoever takes a row by its place, and gives its values to
  // others, asks for it before, since any row would pass for the first without it. After an error it is still to be made: whoever
  // asks once more has it, or hears of an error again.
  DBError MakeOrder();
  // Null when the set isn't sorted, or can't be: then it is not sorted at all any more.
  DBSortTree* GetSortTree();
  // The same by the values as they are now, whoever has changed them: users may still see a former order. Null when
  // the set isn't sorted.
  std::shared_ptr<DBSortTree const> GetOrderOfValues();

protected:
  DBRowSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy, HBAbstractKey const& key,
           RowSetKeyType type);
  // The same for the set itself, which brings its order and sums along with what it changes.
  virtual DBAbstractRidList& GetOwnRowIdList() const { return GetRowIdList(); }
  HBPosition& GetPosition();  // of its node, which is made with the first call
  bool FindPosition();        // whether there is one
  // What another thread has sorted for it, when it was these rows by values of this version; otherwise null.
  virtual std::shared_ptr<DBSortTree> TakeSortedRows(DBAbstractRidList& /*rows*/,
                                                     std::string const& /*version*/) {
    return nullptr;
  }
  virtual void StoreOrder();
  virtual void BecomePrivate() {}          // its user gives it an order of his
  void SortLater(DBSortSpec const& spec);  // when somebody asks for the order
  bool HasLostOrder() const noexcept { return mOrder == kUnsorted && mNeedsResort; }  // by an error
  void ResetCursorOffsets(std::int64_t behind = 0);  // they no longer know how many rows are before theirs
  void SetRowOrder(RowOrder order);
  void LoadOrder();
  void CopyOrder(DBRowSet const& other);
  void AppendToOrder(HBSerialKey<9> const& row);
  void AppendRestToOrder();  // what the list has and the order lacks
  void NoteMisplaced(HBSerialKey<9> const& row);
  void NoteAdded(HBSerialKey<9> const& row);
  std::int64_t RemoveFromOrder(HBSerialKey<9> const& row);  // answers its place, or 0
  void RemoveFromOrder(DBAbstractRidList& rows);
  void RebuildOrderLater() noexcept;  // many rows have come or gone
  void NoteListChange();              // somebody else is about to change the list
  std::string GetOrderVersion() const;
  bool MaySortByVariables() const;
  bool IsWalked(std::uint16_t except);  // whether a cursor without these access flags stands on a row
  bool IsSorting() const noexcept;      // or looks for a place: formulas by which it is sorted may be at work

private:
  friend class DBCursor;
  friend class DBSummary;
  bool LacksOrder() const noexcept {
    return mOrder != kUnsorted && (!mSortTree || mIsOutdated || mListHasChanged);
  }
  void FollowList();
  void PlaceInOrder(HBSerialKey<9> const& row, std::int64_t place);
  void CheckOrder();
  DBError SortRows();
  DBError SortRows(DBSortSpec const& spec);
  void AddCursor(DBCursor& cursor);
  void RemoveCursor(DBCursor& cursor);
  void MoveCursors(HBSerialKey<9> const& from, HBSerialKey<9> const& behind);
  std::int64_t FindFormerPlace(HBSerialKey<9> const& row);

  DBError mStatus;
  std::shared_ptr<DBFileUser> const mOwner;  // lives as long as its sets
  std::shared_ptr<DBFileUser> const mTableOwner;
  DBFileUser& mFileUser;
  HBSerialKey<5> const mTable;
  DBTableProxy& mProxy;
  HBKey<30> mKeyPath;
  HBPosition mPosition;
  DBSortSpec mSortSpec;
  RowOrder mOrder = kUnsorted;
  bool mIsSorting = false;  // formulas that it calculates may ask for places
  bool mIsSortingValues = false;
  std::uint16_t mGroupingLevel = 0;  // while groups are told apart by values that may ask for their sums
  std::shared_ptr<DBSortTree> mSortTree;
  std::string mSortVersion;                        // of the values by which it was made
  std::shared_ptr<DBSortTree const> mValuesOrder;  // when the rows stand elsewhere there
  std::string mValuesVersion;
  std::unique_ptr<DBTempRidList> mSortedRows;  // the list may be ahead of it
  std::unique_ptr<DBTempRidList> mMisplacedRows;
  bool mNeedsResort = false;
  bool mIsOutdated = false;      // the order that is there, and stays as long as it is in use
  bool mListHasChanged = false;  // without the order
  std::mutex mCursorsMutex;
  std::vector<DBCursor*> mCursors;
  std::uint64_t mRowChanges = 0;          // of the list
  std::shared_ptr<DBSummary> mSummaries;  // of its rows, as far as somebody has asked for them
};

}  // namespace Velmar
