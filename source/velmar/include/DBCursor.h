#pragma once

#include <cstdint>
#include <memory>

#include "DBData.h"
#include "DBRow.h"

namespace Velmar {

class DBField;
class DBRowSet;
class DBTransaction;

// A place on one row of a set. The engine reads and writes records through it.
class VELMAR_EXPORT DBCursor {
public:
  enum AccessFlags : std::uint16_t {
    kReadChecked = 0x0001,
    kReadGranted = 0x0002,
    kWriteChecked = 0x0004,
    kWriteGranted = 0x0008,
    kIgnorePrivileges = 0x0010,
    kHideAccessErrors = 0x0020,
    kInFile = 0x0040,        // reads the database file itself, not the changes of its user
    kNoLocking = 0x0080,
    kNoCascade = 0x0100,
    kEvaluating = 0x1000,    // an unstored calculation of the row
  };
  virtual ~DBCursor() = default;

  DBFileUser& GetFileUser() const noexcept { return *mFileUser; }
  HBSerialKey<5> const& GetTableAliasKey() const noexcept { return mTable; }  // an occurrence or a table
  DBRow const& GetRow() const noexcept { return mRow; }
  HBSerialKey<9> const& GetRowKey() const noexcept { return mRow.GetKey(); }
  std::uint16_t GetAccessFlags() const noexcept { return mFlags; }
  bool HasAccessFlag(AccessFlags flag) const noexcept { return mFlags & flag; }

  // The value of a field of the row, whatever kind of field it is. 101: there is no such row.
  virtual DBError GetData(DBData& value, DBFieldSpec const& spec, DBField const& field, unsigned parts = DBData::kAllParts,
                          std::uint16_t options = 0xFFFF) const = 0;

protected:
  DBFileUser* mFileUser = nullptr;
  HBSerialKey<5> mTable = KUnknown;
  DBRow mRow;
  mutable std::uint16_t mFlags = 0;
};

}  // namespace Velmar
