#pragma once

#include <bitset>
#include <functional>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBDataType.h"
#include "DBError.h"
#include "DBTableIdentity.h"

namespace Velmar {

class DBAbstractRidList;
class DBData;
class DBField;
class DBFieldCatalog;
class DBFileReference;
class DBFileUser;
class DBFinder;
class DBRidList;
class DBSchema;
class DBTable;
struct DBRecordChange;

// A source of tables outside of the engine's files. These tables stand among those of a file, with fields for their columns, and
// the source brings their records when they are asked for. It belongs to one file user and is used on his threads; the same row
// has other numbers for others.
//
// Operations connect when they must. 117: the source can't be reached, which was told to the session once; nothing is tried again
// before ClearConnectionFailure. The floors below its own call what is virtual or inline.
class VELMAR_EXPORT DBDataSource : public RefCountedObj {
public:
  enum DataSourceType : std::uint32_t { kOdbcSource = 10, kDeadSource = 100 };
  struct TableInfo {
    unistring name;
    RefCountedObjPtr<DBTableIdentity> identity;
  };
  // Which tables are listed.
  struct Criteria {
    unistring catalog;
    unistring schema;
    unistring table;
    bool byType = false;
    bool hasTables = false;
    bool hasViews = false;
    bool hasSystemTables = false;
  };
  using TypeFlags = std::bitset<7>;  // by DBDataType
  enum SyncFlags : std::uint32_t {
    kCreateFields = 1,
    kValidateKey = 2,  // one that people have named: its values must not repeat
    kResetRecords = 4,
  };

  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  HBSerialKey<5> const& GetFileRefKey() const noexcept { return mReference; }
  unistring const& GetSourceName() const noexcept { return mName; }
  DataSourceType GetSourceType() const noexcept { return mType; }
  DBAuthenticationInfo const& GetAuthenticationInfo() const noexcept { return mCredentials; }
  std::uint32_t GetAuthType() const noexcept { return mType == kOdbcSource; }
  bool IsConnected() const noexcept { return mIsConnected; }

  // With the credentials of its reference. Where they are refused, the session asks a person, up to five times.
  virtual DBError Connect(DBSchema* schema = nullptr);
  virtual DBError Connect(DBFileReference const& reference, DBSchema* schema);
  virtual DBError Disconnect();  // and forgets what it knows of its tables; 13: its thread is amid a request
  virtual DBError Reconnect();
  void ClearConnectionFailure() noexcept { mFailure = 0; }

  // Its tables, and those of the file that show them.
  DBError GetTableList(Criteria const& criteria, std::vector<TableInfo>& tables) {
    tables.clear();
    DBError const error = Connect();
    return error != 0 ? error : OnGetTableList(criteria, tables);
  }
  RefCountedObjPtr<DBTableIdentity> TableIdentityFactory() { return OnTableIdentityFactory(); }
  // 106: it has no such table; 416: nothing tells its rows apart.
  DBError LookupTable(HBSerialKey<5> const& table, DBSchema* schema = nullptr) {
    return OnLookupTable(table, schema);
  }
  // Gives a table that belongs to an open edit a field for each column, and those whose column has gone none. 8003: one of them is open, and
  // nothing has changed.
  DBError SyncTable(DBTable& table, std::uint32_t flags) {
    return mIsConnected ? OnSyncTable(table, flags) : DBError();
  }
  virtual void SyncAllTables(DBSchema* schema);
  bool CanChangeDatatype(HBSerialKey<5> const& table, unistring const& field, TypeFlags& types,
                         DBSchema* schema) {
    return Connect() == 0 && OnCanChangeDatatype(table, field, types, schema);
  }
  // What of a value the source checks itself.
  bool GetValidationOptions(DBField const& field, std::uint32_t& options) {
    return Connect() == 0 && OnGetValidationOptions(field, options);
  }

  // Records: they are put where their table's proxy has its own.
  DBError LoadMasterList(DBRidList& rows, HBSerialKey<5> const& table) {
    DBError const error = Connect();
    return error != 0 ? error : OnLoadMasterList(rows, table);
  }
  DBError LoadData(HBSerialKey<5> const& table, DBAbstractRidList& rows) {
    DBError const error = Connect();
    return error != 0 ? error : OnLoadData(table, rows);
  }
  DBError TouchRows(HBSerialKey<5> const& table, DBAbstractRidList& rows) {  // also those that are there
    DBError const error = Connect();
    return error != 0 ? error : OnTouchRows(table, rows);
  }

  // The list of all rows says how many there are. Whoever takes all of them as they are asks before whether others have deleted some that
  // were read.
  virtual DBError DropVanishedRows(HBSerialKey<5> const& /*table*/) { return 0; }

  // Searches, which the source does by itself. It knows nothing of what transactions hold. `finders` keeps those that it can't
  // judge alone: they are to be asked of what was found.
  virtual DBError Find(HBSerialKey<5> const& table, std::vector<DBFinder*>& finders,
                       DBAbstractRidList& found) = 0;
  // Rows with one of these texts in a field, and perhaps others.
  virtual DBError FindValues(HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                             std::vector<unistring> const& values, DBAbstractRidList& found) = 0;
  // Those with a value from `low` to `high`, and perhaps others; null: it has no such end.
  virtual DBError FindBetween(HBSerialKey<5> const& table, HBSerialKey<5> const& field, DBData const* low,
                              DBData const* high, DBAbstractRidList& found) = 0;
  // The different values of a field, or pairs of it and a second one, until `visit` answers false. Without a second one, KNull,
  // its value is empty.
  virtual DBError VisitValues(HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                              HBSerialKey<5> const& second,
                              std::function<bool(DBData&, DBData&)> const& visit) = 0;

  // Changes. A transaction writes there on a connection of its own, and nobody sees any of it before it finishes.
  enum WriteFlags : std::uint32_t {
    kOverwrite = 1,  // what others have changed since it was read; else 512
    kEachAlone = 2,  // each record is saved at once, or refused
    kTakesBack = 4,  // 3, and nothing is written: the table couldn't take it back when another one is refused
  };
  virtual DBError CreateRecords(HBSerialKey<5> const& table, std::uint32_t count, HBSerialKey<9>& first) = 0;
  virtual DBError ValidateRow(std::uint32_t transaction, HBSerialKey<5> const& table,
                              DBRecordChange const& change, std::uint32_t flags) = 0;
  // An error says that nothing was saved, or that nobody knows.
  virtual DBError FinishTransaction(std::uint32_t transaction, bool rollback) = 0;
  // Whether it can give up all that the transaction has written.
  virtual bool TakesBack(std::uint32_t /*transaction*/) { return true; }
  // Whether it was lost amid the end of the transaction, and has still to be asked what it has saved of that.
  virtual bool MayHaveSaved(std::uint32_t /*transaction*/) { return false; }
  // The reference of that one leads here now, perhaps to the same database by another name: what is in doubt there is asked here.
  virtual void TakeDoubtsOf(DBDataSource& /*former*/, std::uint32_t /*transaction*/) {}

  // Names of rows that hold across sessions. 101: there is no such row.
  virtual DBError GetRowKeyForUniqueId(HBSerialKey<5> const& table, unistring const& id,
                                       HBSerialKey<9>& row) = 0;
  virtual DBError GetUniqueIdForRowKey(HBSerialKey<5> const& table, HBSerialKey<9> const& row,
                                       unistring& id) = 0;
  virtual DBError RowExists(HBSerialKey<5> const& table, HBSerialKey<9> const& row, bool& exists) = 0;
  virtual bool HandlesNotifications() { return false; }
  virtual void EnableDataFetch(HBSerialKey<5> const& table, bool enable) = 0;
  virtual bool IsDataFetchEnabled(HBSerialKey<5> const& table) = 0;

  // Never null: what can't be a source answers an error to everything.
  using Factory = RefCountedObjPtr<DBDataSource> (*)(DBFileReference const& reference);
  static void Install(Factory factory) noexcept { sFactory = factory; }
  static RefCountedObjPtr<DBDataSource> FactoryCreate(DBFileReference const& reference) {
    return sFactory ? sFactory(reference) : nullptr;
  }

protected:
  DBDataSource(DataSourceType type, DBFileReference const& reference);
  ~DBDataSource() override;

  // The steps. Callers may have connected before, or not.
  virtual DBError OnConnect() = 0;
  virtual DBError OnDisconnect(bool keepTables) = 0;
  virtual RefCountedObjPtr<DBTableIdentity> OnTableIdentityFactory() = 0;
  virtual DBError OnGetTableList(Criteria const& criteria, std::vector<TableInfo>& tables) = 0;
  virtual DBError OnLookupTable(HBSerialKey<5> const& table, DBSchema* schema) = 0;
  virtual DBError OnSyncTable(DBTable& table, std::uint32_t flags) = 0;
  virtual bool OnCanChangeDatatype(HBSerialKey<5> const& table, unistring const& field, TypeFlags& types,
                                   DBSchema* schema) = 0;
  virtual bool OnGetValidationOptions(DBField const& field, std::uint32_t& options) = 0;
  virtual DBError OnLoadMasterList(DBRidList& rows, HBSerialKey<5> const& table) = 0;
  virtual DBError OnLoadData(HBSerialKey<5> const& table, DBAbstractRidList& rows) = 0;
  virtual DBError OnTouchRows(HBSerialKey<5> const& table, DBAbstractRidList& rows) = 0;
  virtual void GetSpecificAuthInfo(DBFileReference const& reference, DBAuthenticationInfo& credentials) = 0;

  // For a table that can't be described any more: none of its fields shows a column.
  static DBError InvalidateShadowFields(DBFieldCatalog& fields);

private:
  DBError Login(DBFileReference const& reference);

  static inline Factory sFactory = nullptr;
  DBFileUser& mFileUser;
  HBSerialKey<5> const mReference;
  unistring const mName;
  DataSourceType const mType;
  DBAuthenticationInfo mCredentials;
  bool mIsConnected = false;
  DBError mFailure;                  // of the last attempt to connect
  std::uint32_t mRefusedRights = 0;  // the version of those with which its host has refused it to a guest
};

}  // namespace Velmar
