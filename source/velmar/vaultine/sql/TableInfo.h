#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBMoment.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/sql/ResultRows.h"
#include "vaultine/sql/SystemTable.h"
#include "vaultine/sql/Value.h"

namespace VQL {

// What its user may not read is shown as nothing.
constexpr bool IsAccessError(int error) noexcept {
  return error == kErrorAccessDenied || error == kErrorNoRecordAccess || error == kErrorNoReadAccess;
}

// A table of a FROM clause, and the row of it that a statement works on. Expressions read their columns here.
class TableInfo {
public:
  struct Column {
    enum Kind : std::uint8_t { kField, kRowId, kRowModId };
    Kind kind = kField;
    unistring name;
    DBDataType type = kDataNumber;
    HBSerialKey<5> key = KUnknown;   // of a field
    std::unique_ptr<DBField> field;  // null in a system table
    std::uint16_t index = 0;         // there
    std::uint16_t repetitions = 1;
    Locale::Type language = Locale::Type{};  // of its index
    bool isStored = false;                   // what it has lies in the records
    int place = -1;                          // among the columns that come with the rows
  };

  TableInfo(DBFileUser& fileUser, unistring const& name, HBSerialKey<5> const& table);
  TableInfo(unistring const& name, std::shared_ptr<SystemTable const> table);

  unistring const& GetName() const noexcept { return mName; }  // its label, if it has one
  HBSerialKey<5> const& GetKey() const noexcept { return mKey; }
  bool IsSystemTable() const noexcept { return mSystemTable != nullptr; }
  SystemTable const& GetSystemTable() const noexcept { return *mSystemTable; }
  DBTableProxy& GetProxy() const noexcept { return *mProxy; }
  DBFileUser& GetFileUser() const noexcept { return *mFileUser; }  // that knows the occurrence
  // 200 with the table's name in it: its user sees no records there.
  DBError GetAccess();
  bool ChecksRows() const noexcept { return mChecksRows; }  // a formula tells which of them he sees
  bool HasFormerRules() const;  // they are still the ones by which it has checked them
  DBError OpenCursor();         // for new records, which take no right to see others

  Column* FindColumn(unistring const& name);  // null: there is none
  Column* FindColumn(HBSerialKey<5> const& field);
  Column& GetRowId() { return GetSpecialColumn(Column::kRowId); }
  std::vector<Column*> GetAllColumns();  // in the order of their keys, without those that are hidden
  bool HasAllColumns() const;            // others may have deleted one that was found, or made it another one

  // Its first value is asked for with most rows, and so comes with them. All others are fetched for themselves.
  void Expect(Column& column);
  // It is asked for with the few rows that ReadWhole reads. To be said after all others.
  void ExpectLater(Column& column);
  // The rows to which it will go. They ascend, and stay where they are.
  void ExpectRows(std::span<std::uint64_t const> rows) noexcept {
    if (mReader) mReader->Expect(rows);
  }
  void ExpectAllRows() noexcept {
    if (mReader) mReader->ExpectAll();
  }

  void AddTo(Velmar::DBMoment& moment) const;  // once all columns are known
  // What others have changed since the statement began. Null: it takes the table as it is.
  DBFormerRows const* GetFormerRows() const noexcept {
    return mCursor ? Velmar::DBCursorValues::GetFormerRows(*mCursor) : nullptr;
  }
  DBAbstractRidList& GetAllRows() const {
    DBFormerRows const* const former = GetFormerRows();
    DBAbstractRidList* const own = former ? former->GetList() : nullptr;
    return own ? *own : mProxy->GetMasterRecList();
  }

  // Nobody wants rows any more whose column comes behind this value. Null: all of them.
  void SkipBehind(Column const* column, Value const& last, bool isDescending) {
    mSkipped = {column, last, isDescending};
  }
  bool SkipsRows() const noexcept { return mSkipped.column != nullptr; }
  // The others from `next` on, see DBRowReader.
  bool FindRows(std::uint64_t& next, std::vector<std::uint64_t>& rows);
  // Records of an external database are read again by whoever doesn't let it search for them.
  void ExpectNews();
  void TakeNews(bool ofAllRows);
  // The row. Those that the user may not see, or that have gone, are not there.
  bool SetRow(std::uint64_t row);
  // The same row once more, with all its expected values, as one commit has left them.
  void ReadWhole();
  std::uint64_t GetRow() const noexcept { return mRow; }
  DBRecordCursor& GetCursor() const noexcept { return *mCursor; }
  void SetToNull(bool isNull) noexcept { mIsNull = isNull; }  // all its columns are
  bool IsNull() const noexcept { return mIsNull; }
  // An error leaves the value NULL. 101: the record has gone meanwhile.
  int Read(Column const& column, std::int16_t repetition, Value& value);
  // Why some of what was read since the last BeginReading is no answer; see Velmar::GetLoss.
  void BeginReading() noexcept { mLoss = 0; }
  bool HasLoss() const noexcept { return mLoss != 0; }  // so far
  // A record was hidden from its user, who sees all of them as far as this process knows.
  bool WasRefused() const noexcept { return mWasRefused; }
  DBError GetLoss() const { return mLoss != 0 || mSystemTable ? mLoss : Velmar::GetLoss(*mProxy); }

  // While a statement looks at groups, it reads the columns by which rows were grouped from these.
  struct GroupValue {
    TableInfo const* table;
    Column const* column;
    std::int16_t repetition;
    Value value;
  };
  void SetGroup(std::vector<GroupValue> const* group) noexcept { mGroup = group; }

private:
  friend class SavedRows;
  std::uint32_t GetResultsStamp() const;  // see DBTableFacts
  Column& GetSpecialColumn(Column::Kind kind);
  Column& AddField(HBSerialKey<5> const& field);
  std::unique_ptr<DBRowReader> MakeReader(std::size_t columns);
  bool IsAtHand(Column const& column) const noexcept {
    return column.place >= 0 && (mIsWhole || static_cast<std::size_t>(column.place) < mWithEachRow);
  }
  int ReadExpected(Column const& column, Value& value);
  int NoteError(DBError const& error);

  unistring const mName;
  HBSerialKey<5> const mKey = KUnknown;
  DBFileUser* mFileUser = nullptr;
  DBTableProxy* mProxy = nullptr;
  std::uint32_t const mResultsStamp = 0;  // when the statement was read
  std::shared_ptr<SystemTable const> const mSystemTable;
  std::deque<Column> mColumns;
  std::vector<Column*> mExpected;
  std::size_t mWithEachRow = 0;  // so many of them, and the rest later
  std::unique_ptr<DBRecordCursor> mCursor;
  std::unique_ptr<DBRowReader> mReader;
  std::unique_ptr<DBRowReader> mWholeReader;
  bool mIsWhole = false;
  struct Skipped {
    Column const* column = nullptr;
    Value last = {};
    bool isDescending = false;
  } mSkipped;
  std::uint64_t mRow = 0;
  Value const* mSaved = nullptr;  // the row's expected values, when it came back to it
  bool mIsNull = false;
  bool mHasNews = false;
  bool mChecksRows = false;
  DBAccess mAccess;  // while it does
  bool mWasRefused = false;
  std::vector<GroupValue> const* mGroup = nullptr;
  DBError mLoss;
  DBData mData;
};

// Rows of a table with their expected values, to come back to them in any order.
class SavedRows {
public:
  explicit SavedRows(TableInfo& table) noexcept : mTable(table) {}
  ~SavedRows() { mTable.mSaved = nullptr; }
  SavedRows(SavedRows const&) = delete;
  SavedRows& operator=(SavedRows const&) = delete;
  void Clear();
  std::size_t GetCount() const noexcept { return mRows.size(); }
  bool IsFull() const noexcept { return mIsFull; }  // they have taken their room in memory
  void Add();                                       // the one on which the table stands
  bool Enter(std::size_t number) const;             // false: its user does not see it any more

private:
  struct Row {
    std::uint64_t number;
    bool hasValues;
  };
  TableInfo& mTable;
  std::vector<Row> mRows;
  ResultRows mValues;
  bool mIsFull = false;
};

}  // namespace VQL
