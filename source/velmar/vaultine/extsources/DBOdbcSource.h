#pragma once

#include <map>

#include "DBDataSource.h"
#include "DBField.h"
#include "support/Locks.h"
#include "vaultine/extsources/DBExternalChanges.h"
#include "vaultine/extsources/DBExternalTable.h"

namespace Velmar {

// Tables of Oracle, SQL Server and MySQL.
class DBOdbcSource : public DBDataSource {
public:
  explicit DBOdbcSource(DBFileReference const& reference) : DBDataSource(kOdbcSource, reference) {}
  ~DBOdbcSource() override;

  QNODBC::ODBCConnection& GetConnection() const;
  DBSQLDialect const& GetDialect() const noexcept { return mDialect; }
  DBAuthenticationInfo GetCredentials() const;  // for a connection
  DBError FindTable(HBSerialKey<5> const& table, DBExternalTable*& found);

  DBError DropVanishedRows(HBSerialKey<5> const& table) override;
  DBError Find(HBSerialKey<5> const& table, std::vector<DBFinder*>& finders,
               DBAbstractRidList& found) override;
  DBError FindValues(HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                     std::vector<unistring> const& values, DBAbstractRidList& found) override;
  DBError FindBetween(HBSerialKey<5> const& table, HBSerialKey<5> const& field, DBData const* low,
                      DBData const* high, DBAbstractRidList& found) override;
  DBError VisitValues(HBSerialKey<5> const& table, HBSerialKey<5> const& field, HBSerialKey<5> const& second,
                      std::function<bool(DBData&, DBData&)> const& visit) override;
  DBError CreateRecords(HBSerialKey<5> const& table, std::uint32_t count, HBSerialKey<9>& first) override;
  DBError ValidateRow(std::uint32_t transaction, HBSerialKey<5> const& table, DBRecordChange const& change,
                      std::uint32_t flags) override;
  DBError FinishTransaction(std::uint32_t transaction, bool rollback) override;
  bool TakesBack(std::uint32_t transaction) override;
  bool MayHaveSaved(std::uint32_t transaction) override;
  void TakeDoubtsOf(DBDataSource& former, std::uint32_t transaction) override;
  DBError GetRowKeyForUniqueId(HBSerialKey<5> const& table, unistring const& id,
                               HBSerialKey<9>& row) override;
  DBError GetUniqueIdForRowKey(HBSerialKey<5> const& table, HBSerialKey<9> const& row,
                               unistring& id) override;
  DBError RowExists(HBSerialKey<5> const& table, HBSerialKey<9> const& row, bool& exists) override;
  void EnableDataFetch(HBSerialKey<5> const& table, bool enable) override;
  bool IsDataFetchEnabled(HBSerialKey<5> const& table) override;

protected:
  DBError OnConnect() override;
  DBError OnDisconnect(bool keepTables) override;
  RefCountedObjPtr<DBTableIdentity> OnTableIdentityFactory() override;
  DBError OnGetTableList(Criteria const& criteria, std::vector<TableInfo>& tables) override;
  DBError OnLookupTable(HBSerialKey<5> const& table, DBSchema* schema) override;
  DBError OnSyncTable(DBTable& table, std::uint32_t flags) override;
  bool OnCanChangeDatatype(HBSerialKey<5> const& table, unistring const& field, TypeFlags& types,
                           DBSchema* schema) override;
  bool OnGetValidationOptions(DBField const& field, std::uint32_t& options) override;
  DBError OnLoadMasterList(DBRidList& rows, HBSerialKey<5> const& table) override;
  DBError OnLoadData(HBSerialKey<5> const& table, DBAbstractRidList& rows) override;
  DBError OnTouchRows(HBSerialKey<5> const& table, DBAbstractRidList& rows) override;
  void GetSpecificAuthInfo(DBFileReference const& reference, DBAuthenticationInfo& credentials) override;

private:
  enum class Numbers { kAsKnown, kAll };  // that the file gives to the table's rows
  template <typename Request>
  DBError AskTable(HBSerialKey<5> const& table, Request const& request);
  template <typename Request>
  DBError ConnectAndAsk(HBSerialKey<5> const& table, Numbers numbers, Request const& request);
  DBError SyncFields(DBExternalTable& source, DBFieldCatalog& fields, bool createsFields);
  DBError CreateField(DBFieldCatalog& fields, unistring const& column, HBSerialKey<5>& key);
  struct Properties {
    unistring column;
    DBField::FieldDefinition definition;
    std::uint32_t flags;  // those of DBSQLColumn

    bool AreThoseOf(DBField const& field) const;
  };
  Properties GetProperties(DBExternalTable const& source, int column, DBField const& field);
  static DBError SetProperties(DBField& field, Properties const& wanted);

  ReentrantMutex mMutex;  // for all below; never taken behind a lock of a table's proxy
  DBOdbcConnectionPtr mConnection;
  DBSQLDialect mDialect;
  std::map<HBSerialKey<5>, std::unique_ptr<DBExternalTable>> mTables;  // of the file
  std::map<HBSerialKey<5>, std::unique_ptr<DBExternalTable>> mEdited;  // of an edit
  std::map<std::uint32_t, DBExternalChanges> mChanges;                 // by transaction
};

// In place of a source that can't exist.
class DBDeadSource : public DBDataSource {
public:
  DBDeadSource(DBFileReference const& reference, DBError const& error)
      : DBDataSource(kDeadSource, reference), mError(error) {}
  DBError GetRowKeyForUniqueId(HBSerialKey<5> const&, unistring const&, HBSerialKey<9>&) override {
    return mError;
  }
  DBError GetUniqueIdForRowKey(HBSerialKey<5> const&, HBSerialKey<9> const&, unistring&) override {
    return mError;
  }
  DBError RowExists(HBSerialKey<5> const&, HBSerialKey<9> const&, bool&) override { return mError; }
  DBError Find(HBSerialKey<5> const&, std::vector<DBFinder*>&, DBAbstractRidList&) override { return mError; }
  DBError FindValues(HBSerialKey<5> const&, HBSerialKey<5> const&, std::vector<unistring> const&,
                     DBAbstractRidList&) override {
    return mError;
  }
  DBError FindBetween(HBSerialKey<5> const&, HBSerialKey<5> const&, DBData const*, DBData const*,
                      DBAbstractRidList&) override {
    return mError;
  }
  DBError VisitValues(HBSerialKey<5> const&, HBSerialKey<5> const&, HBSerialKey<5> const&,
                      std::function<bool(DBData&, DBData&)> const&) override {
    return mError;
  }
  DBError CreateRecords(HBSerialKey<5> const&, std::uint32_t, HBSerialKey<9>&) override { return mError; }
  DBError ValidateRow(std::uint32_t, HBSerialKey<5> const&, DBRecordChange const&, std::uint32_t) override {
    return mError;
  }
  DBError FinishTransaction(std::uint32_t, bool) override { return mError; }
  void EnableDataFetch(HBSerialKey<5> const&, bool) override {}
  bool IsDataFetchEnabled(HBSerialKey<5> const&) override { return false; }

protected:
  DBError OnConnect() override { return mError; }
  DBError OnDisconnect(bool) override { return mError; }
  RefCountedObjPtr<DBTableIdentity> OnTableIdentityFactory() override {
    return new DBDeadIdentity(GetFileRefKey());
  }
  DBError OnGetTableList(Criteria const&, std::vector<TableInfo>&) override { return mError; }
  DBError OnLookupTable(HBSerialKey<5> const&, DBSchema*) override { return mError; }
  DBError OnSyncTable(DBTable&, std::uint32_t) override { return mError; }
  bool OnCanChangeDatatype(HBSerialKey<5> const&, unistring const&, TypeFlags&, DBSchema*) override {
    return false;
  }
  bool OnGetValidationOptions(DBField const&, std::uint32_t&) override { return false; }
  DBError OnLoadMasterList(DBRidList&, HBSerialKey<5> const&) override { return mError; }
  DBError OnLoadData(HBSerialKey<5> const&, DBAbstractRidList&) override { return mError; }
  DBError OnTouchRows(HBSerialKey<5> const&, DBAbstractRidList&) override { return mError; }
  void GetSpecificAuthInfo(DBFileReference const&, DBAuthenticationInfo&) override {}

private:
  DBError const mError;
};

}  // namespace Velmar
