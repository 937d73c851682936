#pragma once

#include <atomic>

#include "DBRowSet.h"

namespace Velmar {

class DBFind;
class DBQuickFind;
class DBRecordCursor;
class DBRequestSet;

// All records of a table, as a file user sees them: those that its own transactions have made are there
// already, and whoever copies each one while he walks them comes to the copies, too. He walks a found set.
// A file user has one for each table or occurrence: once it is sorted, every cursor that is made of these two walks in its order, also
// when the set has gone, until somebody calls ClearOrder. Who wants an order of his own sorts a DBResultSet.
class VELMAR_EXPORT DBRecordSet : public DBRowSet {
public:
  static std::shared_ptr<DBRecordSet> Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                             DBError* error = nullptr);

  bool IsMasterSet() const override { return true; }
  std::unique_ptr<DBCursor> MakeCursor() override;
  void IncludeRow(HBSerialKey<9> const& row) override;
  void PruneRow(HBSerialKey<9> const& row) override;
  void IncludeRows(DBAbstractRidList& rows) override;
  void PruneRows(DBAbstractRidList& rows) override;

protected:
  DBRecordSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
              HBAbstractKey const& key, RowSetKeyType type)
      : DBRowSet(fileUser, table, proxy, key, type) {}
};

// A found set: some records of a table. While it has all of them it follows the table; then it keeps a list
// of its own, and so it does as soon as somebody changes what GetRowIdList gives him.
class VELMAR_EXPORT DBResultSet : public DBRecordSet {
public:
  // A new set has all records, or without `hasAll` none. With a name, the set can be found again in the file user's
  // temporary file as long as that exists, if it had SetPersistence(true) when it went. A new one has no records then.
  // One that is found without `hasAll` may still have records that were deleted meanwhile.
  static std::shared_ptr<DBResultSet> Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                             HBSerialKey<5> const& name = KNull, bool hasAll = true,
                                             DBError* error = nullptr);
  // Over a list that stays its maker's, and must outlive the set.
  static std::shared_ptr<DBResultSet> Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                             DBRidList& rows, DBError* error = nullptr);
  ~DBResultSet() override;

  void SetPersistence(bool persists) noexcept { mPersists = persists; }
  bool IsMasterSet() const override { return mHasAll; }
  DBAbstractRidList& GetRowIdList() const override;
  bool IsPrivateRowSet() const override { return !mOwnRows; }
  bool RemoveRow(DBRow const& row) override;  // it no longer follows the table then

  // Rows from the cursor's on, in its order.
  void Include(DBRecordCursor const& cursor, std::int64_t count);
  void Exclude(DBRecordCursor const& cursor, std::int64_t count);
  void IncludeAll(bool follow);
  void ExcludeAll();

  // With another set of the same table; sets of others change nothing.
  void Union(DBRecordSet& other);
  void Difference(DBRecordSet& other);
  void Intersection(DBRecordSet& other);
  void Inverse();
  void Copy(DBRecordSet& other);
  // What is looked for takes the place of the set, narrows it or is added to it. 1: cancelled; 103: it is in another table; 400: there is no
  // request; 401: no record was found, or is left. After errors the set may have its former records: a single quotation mark finds none (401).
  DBError Find(DBFind& find);
  DBError Find(DBQuickFind const& find);
  DBError Find(std::shared_ptr<DBRequestSet> const& requests);
  DBError Constrain(DBFind& find);
  DBError Constrain(std::shared_ptr<DBRequestSet> const& requests);
  DBError Extend(DBFind& find);
  DBError Extend(std::shared_ptr<DBRequestSet> const& requests);
  bool IsPartialResult() const noexcept { return mIsPartial; }  // a find is filling it
  // Another one when other records have taken the place of those that it had, or it was narrowed down.
  std::uint32_t GetChoice() const noexcept { return mChoice; }

  void LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder) override;
  void FlushToDisk() override;
  void FilterRows() override;

private:
  DBResultSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
              HBAbstractKey const& key, RowSetKeyType type, DBRidList* rows = nullptr);
  DBAbstractRidList& GetOwnRowIdList() const override;
  void UseOwnList(bool withAllRows);
  bool IsCurrent() const;
  void LeaveReplacedRows();

  std::unique_ptr<DBRidList> mOwnRows;
  DBRidList* mRows;
  bool mHasAll = false;
  bool mPersists = false;
  std::atomic<bool> mIsPartial{false};
  std::uint32_t mChoice = 0;
  std::unique_ptr<DBAbstractRidList> const mShownRows;  // hears of who changes them
};

}  // namespace Velmar
