#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "DBData.h"
#include "ODBCConnection.h"

namespace Velmar {
class HBPosition;
}

namespace QNODBC {

class ODBCBatch;
class ODBCColumn;
struct ODBCRequest;
struct ODBCValue;

// One statement at a time, and its result. Used by one thread at a time. Columns and parameters count from 0; one that does not
// exist is empty.
//
// A statement whose connection was lost runs once more on a new one, unless it belongs to a transaction, or may have changed something
// there before that.
class VELMAR_EXPORT ODBCQuery {
public:
  explicit ODBCQuery(ODBCConnection& connection, bool scrollable = false);
  ~ODBCQuery();
  ODBCQuery(ODBCQuery const&) = delete;
  ODBCQuery& operator=(ODBCQuery const&) = delete;

  // Drivers keep a whole result in memory, so that who needs its beginning alone says how many rows; -1: all.
  DBError ExecuteDirect(unistring const& statement, long long maxRows = -1);
  // Each "?" stands for a value. What has none is an output parameter.
  DBError PrepareAndExecute(unistring const& statement, std::vector<unistring> const& values);
  DBError Restart(unistring const& statement);  // so that the next row is the first
  void Release();                               // the result goes, what is known of its columns stays

  // What the source has. An empty name stands for all; others are taken literally.
  DBError Tables(unistring const& types, unistring const& catalog, unistring const& schema,
                 unistring const& table);
  DBError Columns(unistring const& catalog, unistring const& schema, unistring const& table,
                  unistring const& column);
  DBError Statistics(unistring const& catalog, unistring const& schema, unistring const& table,
                     unsigned short unique, unsigned short reserved);
  DBError PrimaryKeys(unistring const& catalog, unistring const& schema, unistring const& table);
  DBError SpecialColumns(short identifierType, unistring const& catalog, unistring const& schema,
                         unistring const& table, unsigned short scope, unsigned short nullable);
  // Describes the columns of a table as those of a result without rows.
  DBError ColumnInfoOnly(unistring const& catalog, unistring const& schema, unistring const& table);

  // Writes what the statement answers below a node, for the statement of a guest. -1: all rows. The first parameters are those that
  // went in.
  DBError BatchResults(Velmar::HBPosition& batch, long long maxRows, std::size_t inputs);

  // False at the end, and when the row can't be read: then GetFetchError says why, and nothing is known of the rows behind it.
  bool NextRow();
  DBError const& GetFetchError() const noexcept { return mFetchError; }

  ODBCConnection& GetODBCConnection() const noexcept { return *mConnection; }
  long GetNumberOfRows() const noexcept { return mRowCount; }         // that were changed; -1: not known
  short GetNumberOfColumns() const noexcept { return mColumnCount; }  // -1: no result
  unistring GetColumnName(int index) const;
  int GetColumnIndexByName(unistring const& name);  // the last one of that name, or -1
  short GetColumnType(int index) const;             // by the numbers of ODBC
  Velmar::DBDataType GetColumnDBDataType(int index) const;
  short GetFixedDateTimeType(unsigned long long width) const;
  std::uint32_t GetColumnWidth(int index) const;  // in characters
  short GetColumnScale(int index) const;
  bool GetColumnNullable(int index) const;
  bool GetColumnAutoUniqueValue(int index) const;
  bool GetColumnHasUnicodeType(int index) const;
  bool GetColumnHasDatetimeSecondPrecision(int index) const;
  bool GetColumnIsGUID(int index) const;
  bool GetColumnIsDatetimeOffset(int index) const;
  bool GetColumnIsDatetime2(int index) const;
  bool GetColumnIsEnumeration(int index) const;
  bool GetColumnIsRanked(int index) const;  // its texts are sorted by numbers that the system gives them
  bool GetColumnHasDefaultValue(int index) const;
  void GetColumnDefaultValueAsUnistring(int index, unistring& text, bool& isNull) const;

  // Values of the current row. Their texts have the form of Locale::kExact.
  void GetColumnData(int index, Velmar::DBData& data);
  Velmar::DBData& GetColumnDBData(int index);  // until the next value is asked for
  Velmar::DBData& GetTempDBData();
  unistring GetColumnUnistringData(int index, bool* isNull = nullptr);
  void GetOutputParameterAsUnistring(int index, unistring& text, bool& isNull);

private:
  friend struct ODBCRequest;
  DBError AskHost(ODBCRequest const& request);
  short Await(std::function<short()> const& call);  // of the driver
  bool RunDriver(bool hasSeveral, std::function<short()> const& call, short& result);
  DBError Execute(std::function<DBError(bool&)> const& operation);
  DBError AskCatalog(std::function<short(void*)> const& function);  // gets the statement
  bool Prepare(unistring const& text);
  bool MayHaveSeveral(unistring const& text) const;  // commands
  bool NeedsCare(unistring const& text);
  bool RefusesCommands(unistring const& text);
  bool IsReady(unistring const& statement) const;
  DBError GetErrorOf(unistring const& statement, bool& mayHaveRun) const;
  DBError SetupStatement();
  DBError SetupParameters(std::vector<unistring> const& values);
  bool NextResult(short& result);
  DBError SetupColumns(bool mayBind);
  DBError KeepRows(unistring const& statement, bool needsCare);
  DBError HearRest();
  short FetchAhead();
  DBError FixupMySQLTypes(unistring const& catalog, unistring const& table);
  DBError GetError() const;
  void Reset();
  ODBCColumn const* FindColumn(int index) const;
  bool GetFlag(int index, std::uint32_t flag) const;

  Velmar::RefCountedObjPtr<ODBCConnection> const mConnection;
  void* mHandle = nullptr;
  std::uint32_t mOpening = 0;  // of the connection, when the statement was made
  long mRowCount = -1;
  short mColumnCount = -1;
  bool const mWantsScrolling;
  bool mIsOfGuest = false;
  bool mIsScrollable = false;
  bool mHasFetched = false;
  bool mMayHaveMore = false;  // results
  DBError mFetchError;
  std::unique_ptr<ODBCBatch> mBatch;         // that a host has sent, in place of the statement
  std::deque<std::vector<ODBCValue>> mRows;  // that the driver has already given
  bool mIsWhole = false;                     // it has no more
  std::vector<std::shared_ptr<ODBCColumn>> mColumns;
  std::vector<std::shared_ptr<ODBCColumn>> mParameters;
  std::map<unistring, int> mIndexes;
  std::unique_ptr<Velmar::DBData, Velmar::DBData::unique_ptr_deleter> mValue;
};

// The tables of a source, one by one.
class VELMAR_EXPORT ODBCTables : public ODBCQuery {
public:
  explicit ODBCTables(ODBCConnection& connection) : ODBCQuery(connection) {}
  DBError Initialize(unistring const& types, unistring const& catalog, unistring const& schema,
                     unistring const& table) {
    return Tables(types, catalog, schema, table);
  }
  bool NextTable() { return NextRow(); }
  unistring GetCatalog() { return GetColumnUnistringData(0); }
  unistring GetSchema() { return GetColumnUnistringData(1); }
  unistring GetName() { return GetColumnUnistringData(2); }
  unistring GetType() { return GetColumnUnistringData(3); }
  unistring GetRemarks() { return GetColumnUnistringData(4); }
};

// The columns of tables, one by one.
class VELMAR_EXPORT ODBCColumns : public ODBCQuery {
public:
  explicit ODBCColumns(ODBCConnection& connection) : ODBCQuery(connection) {}
  DBError Initialize(unistring const& catalog, unistring const& schema, unistring const& table,
                     unistring const& column) {
    return Columns(catalog, schema, table, column);
  }
  bool Next() { return NextRow(); }
  unistring GetCatalog() { return GetColumnUnistringData(0); }
  unistring GetSchema() { return GetColumnUnistringData(1); }
  unistring GetTableName() { return GetColumnUnistringData(2); }
  unistring GetColumnName() { return GetColumnUnistringData(3); }
  short GetType() { return static_cast<short>(GetColumnUnistringData(4).StringToNum()); }
  unistring GetRemarks() { return GetColumnUnistringData(11); }
  bool IsOracle() const noexcept { return GetODBCConnection().IsOracle(); }
  bool IsMSSQLServer() const noexcept { return GetODBCConnection().IsMSSQLServer(); }
  bool IsMySQL() const noexcept { return GetODBCConnection().IsMySQL(); }
  bool IsMSAccess() const noexcept { return GetODBCConnection().IsMSAccess(); }
};

}  // namespace QNODBC
