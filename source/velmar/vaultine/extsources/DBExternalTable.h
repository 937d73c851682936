#pragma once

#include <map>
#include <memory>

#include "DBRidList.h"
#include "DBTempPosition.h"
#include "ODBCQuery.h"
#include "vaultine/extsources/DBSQLDialect.h"

namespace Velmar {

class DBFieldCatalog;
class DBOdbcSource;
class DBTable;
class DBTableProxy;

// A table of an ODBC source as one file user has it in use: its columns, those that tell its rows apart, and the numbers that the
// rows have here.
//
// There are as many numbers as the source counts rows, and nobody reads these for that. Numbers get the keys of rows in the order
// of the keys, when somebody asks for the first record that has none. What is known of them lies in the temporary file:
//   05 / R   the key of row R, packed      01 / K   the row with this packed key, or with its digest
// The source's mutex is held wherever it is used.
class DBExternalTable {
public:
  enum KeyKind : std::uint32_t {
    kNoKey = 0,
    kPrimaryKey = 1,
    kSpecialColumns = 2,
    kUniqueIndex = 3,
    kDesignatedKey = 4,  // fields that people have named
  };

  DBExternalTable(DBOdbcSource& source, HBSerialKey<5> const& table);

  // Asks the source for its columns and finds a key. 106: there is no such table; 416: nothing tells its rows apart. All numbers
  // go with a key that is another one.
  DBError Describe(DBTable const& table, DBFieldCatalog& fields, bool validatesKey);
  void MatchFields(DBFieldCatalog& fields);  // once they show the columns
  DBError GetStatus() const;
  // Says nothing about the table. A guest asks the source through his host, who may be lost, too.
  static bool IsLost(DBError const& error) noexcept {
    return error == kErrorConnectionLost || error == kErrorHostLost;
  }
  HBSerialKey<5> const& GetTableKey() const noexcept { return mTable; }  // in the file
  KeyKind GetKeyKind() const noexcept { return mKeyKind; }
  QNODBC::ODBCQuery const& GetDescription() const noexcept {
    return *mDescription;
  }                                        // a column each, without rows
  DBSQLColumn GetColumn(int index) const;  // as the source has it, without its field
  unistring const& GetCatalog() const noexcept { return mCatalog; }
  unistring const& GetTableName() const noexcept { return mTableName; }
  unistring const& GetName() const noexcept { return mName; }  // with its catalog and schema, for statements
  std::vector<DBSQLColumn> const& GetKey() const noexcept { return mKey; }
  std::vector<DBSQLColumn> const& GetColumns() const noexcept { return mColumns; }
  bool IsShort() const noexcept { return mIsShort; }  // so that records may come at once with their keys

  // Brings the list of all rows to what the source counts.
  DBError SyncMasterList(DBRidList& all);
  DBError DropVanished();  // of those that were read before; asks once for each such list
  // Puts records where their table's proxy has its own; those that the source has no more go from the table. `force`: also those
  // that are there. 1414: a key that no statement can hold.
  DBError LoadRows(DBAbstractRidList& rows, bool force);
  DBError RowExists(HBSerialKey<9> const& row, bool& exists);
  DBError GetUniqueId(HBSerialKey<9> const& row, unistring& id);
  DBError FindUniqueId(unistring const& id, HBSerialKey<9>& row);

  // Results whose first columns are those of the key, or whose columns are all that records have.
  DBRowKeyValues ReadKey(QNODBC::ODBCQuery& query) const;
  static void ReadValue(QNODBC::ODBCQuery& query, int index, DBSQLColumn const& column,
                        DBData& value);  // as its field shows it

  // Searches; see DBDataSource.
  DBError Find(std::vector<DBFinder*>& finders, DBAbstractRidList& found);
  DBError FindValues(HBSerialKey<5> const& field, std::vector<unistring> const& values,
                     DBAbstractRidList& found);
  DBError FindBetween(HBSerialKey<5> const& field, DBData const* low, DBData const* high,
                      DBAbstractRidList& found);
  DBError VisitValues(HBSerialKey<5> const& field, HBSerialKey<5> const& second,
                      std::function<bool(DBData&, DBData&)> const& visit);

  // Changes of transactions.
  HBSerialKey<9> TakeRows(std::uint32_t count);  // for new ones
  bool GetKeyOf(HBSerialKey<9> const& row, DBRowKeyValues& values);
  // The source has saved a record under this key, or has it no more; it is read again when somebody asks.
  void NoteSaved(HBSerialKey<9> const& row, DBRowKeyValues const& key);
  void NoteDeleted(HBSerialKey<9> const& row);
  void NoteUnseen();  // one more record that the source has saved, under a key that it has chosen itself
  void NoteTexts() { mTextForms.clear(); }  // of another kind than before

  // The key tells rows apart no more: a change of one would be one of several, so nothing is written.
  bool HasRepeatedKey() const noexcept { return mHasRepeatedKey; }
  void NoteRepeatedKey() noexcept { mHasRepeatedKey = true; }

  bool refusesOutput = false;    // SQL Server doesn't say what it has stored there
  bool hasTransactions = false;  // as far as anybody has asked

  std::uint32_t schemaVersion = 1;  // of the file, when it was described; 1: never
  bool isFetching = true;           // false: records are not looked for once somebody has stopped that

private:
  DBError FindKey(DBFieldCatalog& fields, bool validatesKey);
  DBError FindPrimaryKey();
  DBError FindSpecialColumns();
  DBError FindUniqueIndex();
  DBError CheckNulls(std::vector<DBSQLColumn> const& key, bool& areApart);
  DBError FindDesignatedKey(DBFieldCatalog& fields, bool validatesKey);
  bool AddColumn(unistring const& name, std::vector<DBSQLColumn>& columns) const;  // false: there is none
  bool IsReliable(DBSQLColumn const& column) const;
  DBError CountRows(std::int64_t& count);

  // Numbers and keys.
  class Numbering {
  public:
    explicit Numbering(DBExternalTable& table) : mTable(table) {}
    HBSerialKey<9> Next(unistring const& packed);
    DBError Finish(DBAbstractRidList* wanted);  // takes those out that have a key now

  private:
    DBExternalTable& mTable;
    std::vector<std::uint64_t> mUsed;
    std::vector<std::uint64_t> mMade;
  };
  DBError CountKnown(DBRidList& all, std::int64_t& known);
  DBError NumberTheRest() { return mUnbound.IsClear() ? CountTheRest() : DBError(); }
  DBError CountTheRest();
  std::uint64_t FindRow(unistring const& packed);
  void Bind(HBSerialKey<9> const& row, unistring const& packed);
  void Forget(HBSerialKey<9> const& row);
  DBError BindRows(DBAbstractRidList& wanted, Task& task);
  DBError ReadKeyPage(std::size_t depth, DBAbstractRidList& wanted, std::int64_t& count);
  bool IsNextToBind(DBAbstractRidList& wanted);
  DBError TrimMasterList(DBRidList& all, std::int64_t& known, std::int64_t count);
  DBError FindVanished(std::vector<std::uint64_t>& rows);
  DBError LoadBatch(std::vector<std::uint64_t> const& rows, std::vector<DBRowKeyValues> const& keys,
                    std::size_t begin, std::size_t& taken, DBTempRidList& missing);
  DBError StoreRecord(HBPosition& records, HBSerialKey<9> const& row, QNODBC::ODBCQuery& query);
  void ResetRows();
  HBPosition GetRecords() const;
  DBError FindKeyOf(DBRowKeyValues const& values, DBRowKeyValues& written);
  static unistring PackKey(DBRowKeyValues const& values);
  DBSQLColumn const* FindColumn(HBSerialKey<5> const& field) const;
  DBError TakeAll(DBAbstractRidList& found);
  DBError CompareKeys();
  DBError FindRows(unistring const& condition, DBAbstractRidList& found);  // adds them
  DBError FindRows(unistring const& condition, long long most, std::vector<std::uint64_t>& rows);
  struct TextForm {
    bool isPlain = true;  // so that the column's own order finds what is equal
    bool hasLines = false;
  };
  DBError GetTextForm(DBSQLColumn const& column, TextForm& form);

  DBOdbcSource& mSource;
  HBSerialKey<5> const mTable;
  unistring mCatalog;
  unistring mSchema;
  unistring mTableName;
  unistring mName;  // all three, quoted
  std::unique_ptr<QNODBC::ODBCQuery> mDescription;
  KeyKind mKeyKind = kNoKey;
  std::vector<DBSQLColumn> mKey;
  std::vector<DBSQLColumn> mColumns;  // the key, then all that fields show
  bool mIsShort = false;
  DBError mStatus;

  DBTempPosition mStore;
  HBPosition mKeys;  // below it
  HBPosition mRows;
  DBTempRidList mUnbound;                         // numbers without a key
  std::map<HBSerialKey<5>, TextForm> mTextForms;  // of fields, until the source is counted again
  DBRowKeyValues mLastKey;                        // up to which rows have numbers; empty: none has
  static constexpr long long kPage = 1000;        // rows that are read at once
  std::uint64_t mLastCounted = 0;                 // the highest number when the list of all rows was made
  bool mHasRepeatedKey = false;
  bool mIsReset = false;        // the list of all rows has other ones
  bool mIsOnlyCounted = false;  // others may have put other rows in place of some that are known
  bool mMayLackKnown = false;   // nor have these been asked for since the count
};

}  // namespace Velmar
