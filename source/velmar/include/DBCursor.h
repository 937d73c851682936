#pragma once

#include <cstdint>
#include <memory>

#include "DBData.h"
#include "DBRow.h"

namespace Velmar {

class DBField;
class DBRidListIter;
class DBRowSet;

// A place on one row of a set. The engine reads and writes records through it. One thread at a time.
class VELMAR_EXPORT DBCursor {
public:
  enum AccessFlags : std::uint16_t {
    kReadChecked = 0x0001,
    kReadGranted = 0x0002,
    kWriteChecked = 0x0004,
    kWriteGranted = 0x0008,
    kIgnorePrivileges = 0x0010,
    kHideAccessErrors = 0x0020,
    kInFile = 0x0040,  // reads the database file itself, not the changes of its user
    kNoLocking = 0x0080,
    kNoCascade = 0x0100,
    kEvaluatingDependents = 0x0200,
    kEvaluating = 0x1000,  // an unstored calculation of the row
    kCheckedAccess = 0x000F,
  };
  virtual ~DBCursor() = default;

  DBFileUser& GetFileUser() const noexcept { return *mFileUser; }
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

  // Moving. Beyond its ends a set has KBegin and KEnd, and the answer is false.
  DBRowSet* GetRowSet() const noexcept { return mRowSet.get(); }
  void Set(HBSerialKey<9> const& row);
  void GetBegin() { Set(HBSerialKey<9>(KBegin)); }
  void GetEnd() { Set(HBSerialKey<9>(KEnd)); }
  bool Get(std::int64_t offset);  // counted from 1
  bool GetNext() { return Offset(1); }
  bool GetPrev() { return Offset(-1); }
  bool Offset(std::int64_t count);
  bool GetNearest();  // when its row has gone; whether it moved
  virtual std::int64_t GetRowOffset() const;
  void ResetOffset(std::int64_t behind) noexcept {
    if (mRow.GetOffset() > behind) mRow.ResetOffset();
  }
  bool IsRowInSet() const;

  // The value of a field of the row, whatever kind of field it is. 101: there is no such row.
  virtual DBError GetData(DBData& value, DBFieldSpec const& spec, DBField const& field,
                          unsigned parts = DBData::kAllParts, std::uint16_t options = 0xFFFF) const = 0;
  virtual std::uint64_t GetModCount() const { return 0; }  // of its row
  virtual bool IsReadable() const { return true; }
  virtual bool IsWriteable() const { return true; }

protected:
  DBCursor() = default;
  void SetRowSet(std::shared_ptr<DBRowSet> const& set);
  virtual void ResetState() const noexcept {
    mFlags &= static_cast<std::uint16_t>(~kCheckedAccess);
  }  // after a move

  std::shared_ptr<DBRowSet> mRowSet;
  DBFileUser* mFileUser = nullptr;
  HBSerialKey<5> mTable = KUnknown;
  mutable DBRow mRow;
  mutable std::uint16_t mFlags = 0;
};

}  // namespace Velmar
