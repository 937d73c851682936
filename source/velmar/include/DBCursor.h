#pragma once

#include <cstdint>
#include <memory>

#include "DBData.h"
#include "DBRow.h"

namespace Velmar {

class DBField;
class DBAbstractRidList;
class DBRidListIter;
class DBRecordValues;
class DBRowSet;
class DBSortTree;
class DBTableProxy;
class DBTransaction;

// A place on one row of a set. The engine reads and writes records and requests through it. One thread at a
// time.
class VELMAR_EXPORT DBCursor {
public:
  enum AccessFlags : std::uint16_t {
    kReadChecked = 0x0001,
    kReadGranted = 0x0002,
    kWriteChecked = 0x0004,
    kWriteGranted = 0x0008,
    kIgnorePrivileges = 0x0010,
    kHideAccessErrors = 0x0020,  // gives hidden fields, too: for the engine's formulas, not for people
    kInFile = 0x0040,            // reads the database file itself, not the changes of its user
    kNoLocking = 0x0080,  // its user has the whole table, and brings the records up to date with its fields
    kNoCascade = 0x0100,
    kEvaluatingDependents = 0x0200,
    kEvaluating = 0x1000,  // an unstored calculation of the row
    kCheckedAccess = 0x000F,
  };
  virtual ~DBCursor();
  virtual std::unique_ptr<DBCursor> MakeCursor() const = 0;  // another one on the same row
  // The same for who may outlast the set, which then has the row among all of its table.
  virtual std::unique_ptr<DBCursor> MakeLastingCursor() const { return MakeCursor(); }
  // Whether both stand on the same row of the same table.
  virtual bool IsSameRow(DBCursor const& other) const {
    return mRow.GetKey() == other.mRow.GetKey() && mProxy == other.mProxy &&
           IsFindRequest() == other.IsFindRequest();
  }
  friend bool operator==(DBCursor const& a, DBCursor const& b) { return a.IsSameRow(b); }

  DBFileUser& GetRecordFileUser() const noexcept { return *mFileUser; }
  // Whose occurrences it knows: those of another file, when that refers to its own.
  DBFileUser& GetAliasFileUser() const noexcept { return *mAliasFileUser; }
  DBTableProxy& GetTableProxy() const noexcept { return *mProxy; }
  DBFileUser& GetBaseTableFile() const noexcept;
  HBSerialKey<5> const& GetBaseTableKey() const noexcept;
  bool IsSameBaseTable(DBCursor const& other) const noexcept { return mProxy == other.mProxy; }
  bool IsSameBaseTable(HBSerialKey<5> const& table) const;  // or an occurrence of it
  // Whether fields of that occurrence, or table, are those of its own rows.
  virtual bool IsSameTableAlias(HBSerialKey<5> const& table) const {
    return table == mTable || table == GetBaseTableKey();
  }
  // From now on it reads its fields through another occurrence of its table. False, and nothing done, when it
  // is none.
  virtual bool SetTableAlias(DBFileUser& fileUser, HBSerialKey<5> const& table) const;
  HBSerialKey<5> const& GetTableAliasKey() const noexcept { return mTable; }  // an occurrence or a table
  DBRow const& GetRow() const noexcept { return mRow; }
  HBSerialKey<9> const& GetRowKey() const noexcept { return mRow.GetKey(); }
  bool IsValidRowKey() const noexcept { return mRow.IsKnownKey(); }
  std::uint16_t GetAccessFlags() const noexcept { return mFlags; }
  bool HasAccessFlag(AccessFlags flag) const noexcept { return mFlags & flag; }
  void SetAccessFlags(std::uint16_t flags) noexcept {
    if ((flags ^ mFlags) & kInFile) ResetState();
    mFlags = flags;
  }

  // Moving. Beyond its ends a set has KBegin and KEnd, and the answer is false. So it is when the file was closed or its host is lost: who
  // has to have all rows asks DBFileUser::IsOpen after the last one.
  DBRowSet* GetRowSet() const noexcept { return mRowSet.get(); }
  void Set(HBSerialKey<9> const& row);
  void GetBegin() { Set(HBSerialKey<9>(KBegin)); }
  void GetEnd() { Set(HBSerialKey<9>(KEnd)); }
  bool Get(std::int64_t offset);  // counted from 1
  bool GetNext() { return mIterator ? Step(true) : Offset(1); }
  bool GetPrev() { return mIterator ? Step(false) : Offset(-1); }
  bool Offset(std::int64_t count);
  // In a sorted set: by groups of rows that agree from the first level of sorting down to some level, which
  // count from the last one. A step goes to the next group at the first of these levels, unless that is 0, and
  // stays in the group behind the last one.
  void SetTraversalLevels(std::uint16_t first, std::uint16_t last) noexcept { mRow.SetLevels(first, last); }
  // To the first row of the next group, or of its own; from there it walks within that group, until the levels are set back
  // to 0 and 0xFFFF. Rows of a group agree in all fields of the order but the last ones, as many as `level` says. GetData
  // gives the group's value of a summary field when `level` + 1 is its last argument.
  bool SetToFirstOfNextBucket(std::uint16_t level);
  bool SetToFirstOfCurrentBucket(std::uint16_t level);
  // On, it walks a sorted set in the order of the rows' ids.
  bool GetTraversalMode() const noexcept { return mIgnoresOrder; }
  void SetTraversalMode(bool byRowId) noexcept;
  // Between these two the walk in the order of the rows' ids takes no search for each step.
  void BeginIteration();
  void EndIteration() noexcept;
  bool GetNearest();  // when its row has gone; whether it moved
  virtual std::int64_t GetRowOffset() const;
  void ResetOffset(std::int64_t behind) noexcept {
    if (mRow.GetOffset() > behind) mRow.ResetOffset();
  }
  // In a sorted set that its row has left: the one behind which it goes on, as the set tells it. Else its own.
  HBSerialKey<9> GetOrderedRowKey() const noexcept {
    return mRow.GetPath().IsClear() ? mRow.GetKey() : HBSerialKey<9>(mRow.GetPath().GetBinPath());
  }
  void GoOnBehind(HBSerialKey<9> const& row);
  bool IsRowInSet() const;
  // The number of a row as text, by which an application finds it again; see SetUniqueId. 101: there is none.
  DBError GetUniqueId(unistring& id) const;
  DBError SetUniqueId(unistring const& id);

  // The value of a field of the row, whatever kind of field it is. 101: there is no such row.
  virtual DBError GetData(DBData& value, DBFieldSpec const& spec, DBField const& field,
                          unsigned parts = DBData::kAllParts, std::uint16_t options = 0xFFFF) const = 0;
  // A whole number in the row that is at hand, for who calculates with it. False for all else, of which GetData tells. The
  // room is for what an application may want to give in its place.
  virtual bool GetWholeNumber(std::int64_t& /*number*/, DBFieldSpec const& /*spec*/, DBField const& /*field*/,
                              DBData& /*room*/) const {
    return false;
  }
  // The stored values of the row, good until the cursor moves. 101 or 200 when it can't be read.
  virtual DBError GetValues(std::shared_ptr<DBRecordValues const>& values) const = 0;
  virtual std::uint64_t GetModCount() const { return 0; }  // of its row
  virtual bool IsReadable() const { return true; }
  virtual bool IsWriteable() const { return true; }
  virtual bool IsDeleteable() const { return true; }
  virtual bool IsFindRequest() const { return false; }
  // A cursor before the first of the records of another occurrence that are related to its own one. 103: no
  // way leads there.
  virtual DBError GetRelated(HBSerialKey<5> const& /*table*/, std::unique_ptr<DBCursor>& /*related*/) const {
    return kErrorNotPossible;
  }
  // The record from which a value is looked up: the first related one or, when there is none, the one with
  // the next lower or higher value in the match field. 401: there is none either.
  enum LookupType : std::uint8_t { kLookupExact = 0, kLookupLower = 1, kLookupHigher = 2 };
  virtual DBError FindLookupRow(HBSerialKey<5> const& /*table*/, std::int16_t /*repetition*/,
                                LookupType /*type*/, HBSerialKey<9>& /*row*/) const {
    return kErrorNotPossible;
  }
  virtual bool RowExists() const { return IsRowInSet(); }
  virtual bool IsEmpty() const = 0;  // its row has no values

  // Changes, which go into a transaction. With `validate` the value is what somebody has entered, and has to be in the
  // field's range and value list, no longer than its longest, and of its type. Programs may store others, unless the field
  // has kStrictType. What has to be there, to be unique or to please a formula is so at every commit.
  // 1, 809, 20603: its user has stopped it, the disk is full, or the host was lost. The value may be there nevertheless, without all that
  // follows from it: whoever goes on with the record puts it there once more. Else a host who was lost enters the rest with the commit, where
  // nobody else has entered anything meanwhile, but not into one repetition of several.
  virtual DBError PutData(DBTransaction& transaction, DBData& value, DBFieldSpec const& spec,
                          DBField const& field, InteractiveErrorHandler* handler = nullptr,
                          bool validate = true) = 0;
  // A new row, behind its own in the set or at the end, with the values of a source of the same table but for what fields enter themselves.
  // Formulas leave what the source has there, unless they replace it, or make a key by Get(UUID): each row has another one.
  // From a source in another table or file it gets no values: they are put there one by one.
  virtual DBError Create(DBTransaction& transaction, DBCursor const* source = nullptr,
                         bool atEnd = false) = 0;
  // From its row on, in the order of the set.
  virtual DBError Delete(DBTransaction& transaction, std::int64_t count = 1,
                         InteractiveErrorHandler* handler = nullptr) = 0;
  virtual DBError DeleteAll(DBTransaction& transaction, InteractiveErrorHandler* handler = nullptr) = 0;
  // For changes, which do it themselves when it was not done.
  virtual DBError OpenRow(DBTransaction& transaction) = 0;

  DBData& GetUtilityBuffer() const;  // for values on their way

  // How many rows of its set a cursor on a hosted file gets from the host at a time, its own one among them; below 0 it gets those
  // before its own. Whoever goes on and on gets more.
  static constexpr std::int16_t kUsualPrefetchCount = 25;
  std::int16_t GetPrefetchCount() const noexcept { return mPrefetchCount; }
  void SetPrefetchCount(std::int16_t count) noexcept { mPrefetchCount = count; }

  // Whether new rows get what their fields enter: all or, once there was a list, those of the last one. Commits enter who has changed one.
  bool IsAutoEntryEnabled(HBSerialKey<5> const* field = nullptr) const noexcept;
  void SetAutoEntryEnabled(bool on, std::vector<HBSerialKey<5>> const* fields = nullptr);

  // It then has no rows, and nothing but moves may be asked of it until it gets another set.
  void Disassociate();

protected:
  DBCursor();
  virtual void SetRowSet(std::shared_ptr<DBRowSet> const& set);
  virtual void ResetState() const noexcept {
    mFlags &= static_cast<std::uint16_t>(~kCheckedAccess);
  }  // after a move

  std::shared_ptr<DBRowSet> mRowSet;
  DBTableProxy* mProxy = nullptr;
  DBFileUser* mFileUser = nullptr;
  mutable DBFileUser* mAliasFileUser = nullptr;
  mutable HBSerialKey<5> mTable = KUnknown;
  mutable DBRow mRow;
  mutable std::uint16_t mFlags = 0;
  bool mEntersData = true;
  std::shared_ptr<std::vector<HBSerialKey<5>> const> mEnteredFields;

  std::int16_t mPrefetchCount = kUsualPrefetchCount;
  bool mIgnoresOrder = false;

private:
  bool Step(bool forward);
  bool IsInOrder() const noexcept;  // walks it, rather than the list of rows
  bool MakeOrder() const;
  DBSortTree* GetOrder() const;
  std::unique_ptr<DBRidListIter> mIterator;
  mutable std::unique_ptr<DBData, DBData::unique_ptr_deleter> mUtilityBuffer;
  DBAbstractRidList* mIterated = nullptr;
};

}  // namespace Velmar
