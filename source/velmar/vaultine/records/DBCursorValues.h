#pragma once

#include <optional>

#include "DBRecordCursor.h"
#include "vaultine/values/DBRecordValues.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

class DBFormerRows;
class DBRelatedSet;

// A record as it lies in the file.
struct DBRecordCursor::StoredRow {
  // What a transaction gives to the record that is at hand, or what lies in the file.
  static DBRowValues::Value Find(DBRecordCursor const& cursor, HBAbstractKey const& key) {
    DBHeldRow const* const working = cursor.mWorking;
    DBRowValues::Value const own = working ? working->Find(key) : DBRowValues::Value();
    return own || (working && working->isWhole) ? own : cursor.GetStored().Find(key);
  }

  // Whoever goes from one record of a guest's copy to the next reads many at once. False: this one has to be read by itself.
  bool Read(DBRecordCursor const& cursor);  // as it lies in the file. Whether it is there
  bool TakeNext(DBRecordCursor const& cursor);
  void ReadNext(DBRecordCursor const& cursor);  // behind the one that was read
  bool IsAwaited(DBField const& calculation);   // see DBRowReader::IsAwaited

  std::string nodes;
  DBRowValues values;
  std::shared_ptr<DBFormerRows const> former;
  std::vector<unsigned char> next;  // in the form of pages
  std::uint32_t nextAt = 0;         // the record that was read or taken last
  std::uint32_t takenSize = 0;
  std::uint32_t nextEnd = 0;
  std::uint64_t arrivals = 0;  // in the copy, when they were read
  std::uint64_t lastRow = 0;
  std::vector<std::shared_ptr<DBRelatedSet>> awaited;  // those of its related sets that take long
  struct Written {
    HBSerialKey<9> parent;
    HBSerialKey<5> table;
    HBSerialKey<9> row;
    std::uint32_t transaction;
  };
  std::vector<Written> written;  // one of each related table to which the cursor has written
  std::uint64_t nextAtHost = 0;  // behind those that BringRows has brought
  std::size_t broughtCount = 0;
  std::optional<std::uint32_t> settledSchema;  // in which no result is awaited
};

// The values of the record on which a cursor stands, with the changes of its user's transactions; those of
// the file alone when the cursor has the flag kInFile. Good until the cursor moves.
class DBCursorValues final : public DBRecordValues {
public:
  explicit DBCursorValues(DBRecordCursor const& cursor) noexcept : mCursor(cursor) {}

  DBError Get(DBData& value, HBAbstractKey const& key, DBDataType type,
              unsigned parts = DBData::kAllParts) const override;
  bool Has(HBAbstractKey const& key) const override;
  bool GetNext(HBKey<15>& key) const override { return Step(key, true); }
  bool GetPrev(HBKey<15>& key) const override { return Step(key, false); }

  // From now on a cursor reads what others have changed as it was before. Null: as it is.
  static void SetFormerRows(DBRecordCursor& cursor, std::shared_ptr<DBFormerRows const> rows);
  static DBFormerRows const* GetFormerRows(DBRecordCursor const& cursor) noexcept {
    return cursor.mStored ? cursor.mStored->former.get() : nullptr;
  }

  // The related record whose fields are read and written as if they were the cursor's own: the first one, or that to which it has
  // written in a transaction that isn't over yet, and which may no longer be the first by that.
  static DBError GetShownRelated(DBRecordCursor const& cursor, HBSerialKey<5> const& table,
                                 std::unique_ptr<DBCursor>& related);
  static void NoteWritten(DBRecordCursor const& cursor, DBTransaction const& transaction,
                          HBSerialKey<5> const& table, HBSerialKey<9> const& row);

private:
  bool Step(HBKey<15>& key, bool forward) const;
  DBRecordCursor const& mCursor;
};

// Values that lie below one node of a file, such as the global ones of a table.
class DBNodeValues final : public DBRecordValues {
public:
  // Without a file user they can be walked, and not read.
  explicit DBNodeValues(HBPosition const& row) : mRow(row) {}
  DBNodeValues(DBFileUser& fileUser, HBPosition const& row, HBSerialKey<5> const& table)
      : mFileUser(&fileUser), mRow(row), mTable(table) {}

  DBError Get(DBData& value, HBAbstractKey const& key, DBDataType type,
              unsigned parts = DBData::kAllParts) const override;
  bool Has(HBAbstractKey const& key) const override { return mRow.NodeExists(key); }
  bool GetNext(HBKey<15>& key) const override { return Step(key, true); }
  bool GetPrev(HBKey<15>& key) const override { return Step(key, false); }

private:
  bool Step(HBKey<15>& key, bool forward) const;
  DBFileUser* mFileUser = nullptr;
  mutable HBPosition mRow;
  HBSerialKey<5> mTable = KUnknown;
};

}  // namespace Velmar
