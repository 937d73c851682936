#include "vaultine/extsources/DBOdbcSource.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileReference.h"
#include "DBFileUser.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "support/ApplicationInfo.h"
#include "support/Digits.h"
#include "support/Task.h"
#include "vaultine/extsources/DBDataSources.h"

namespace Velmar {

using QNODBC::ODBCConnection;
using QNODBC::ODBCTables;

void InstallDataSources() {
  DBDataSource::Install([](DBFileReference const& reference) -> RefCountedObjPtr<DBDataSource> {
    constexpr int kNeverHasSources = 2;
    if (reference.IsOdbcReference() && ApplicationInfo::GetApplicationType() != kNeverHasSources)
      return new DBOdbcSource(reference);
    return new DBDeadSource(reference, reference.Exists() ? kErrorNoDataSource : kErrorNoFileReference);
  });
}

DBOdbcSource::~DBOdbcSource() { static_cast<void>(OnDisconnect(false)); }

// --- Connections -------------------------------------------------------------------------------------------

void DBOdbcSource::GetSpecificAuthInfo(DBFileReference const& reference, DBAuthenticationInfo& credentials) {
  reference.GetOdbcAuthentication(credentials);
}

// A guest doesn't know those that his file has. Its host does, and several references may lead to one data source with different
// ones: in place of a password he says which reference he means.
DBAuthenticationInfo DBOdbcSource::GetCredentials() const {
  DBAuthenticationInfo credentials = GetAuthenticationInfo();
  if (GetFileUser().IsRemote() && credentials.GetUserNameW().empty())
    credentials.SetNewPassword(ToDigits(GetFileRefKey().GetValue()));
  return credentials;
}

// A request that its caller watches over may have lost it meanwhile. Then its statements fail.
ODBCConnection& DBOdbcSource::GetConnection() const {
  static auto const& none = *new DBOdbcConnectionPtr(new ODBCConnection);
  return mConnection ? *mConnection : *none;
}

DBError DBOdbcSource::OnConnect() {
  LockMutex const lock(mMutex);
  mConnection.reset(new ODBCConnection);
  DBError error = mConnection->Connect(&GetFileUser(), GetSourceName(), GetCredentials(), false, true);
  bool const isKnown = mConnection->IsOracle() || mConnection->IsMSSQLServer() || mConnection->IsMySQL();
  if (error == 0 && !isKnown) error = kErrorOtherSystem;
  if (error != 0) {
    mConnection.reset();
  } else {
    mDialect = DBSQLDialect(*mConnection);
  }
  return error;
}

DBError DBOdbcSource::OnDisconnect(bool keepTables) {
  if (!keepTables && mMutex.IsMine()) return kErrorInUse;  // by the request that its caller watches over
  LockMutex const lock(mMutex);
  if (!keepTables) {
    std::erase_if(mChanges,
                  [](auto const& each) { return !each.second.IsConnected() && !each.second.IsInDoubt(); });
    for (auto& [transaction, changes] : mChanges) {
      if (changes.IsConnected()) changes.GiveUp();
    }
    mTables.clear();
    mEdited.clear();
  }
  mConnection.reset();
  return 0;
}

// --- Tables ------------------------------------------------------------------------------------------------

RefCountedObjPtr<DBTableIdentity> DBOdbcSource::OnTableIdentityFactory() {
  return new ODBCTableIdentity(GetFileRefKey());
}

// Their names say as much as it takes to tell them apart.
DBError DBOdbcSource::OnGetTableList(Criteria const& criteria, std::vector<TableInfo>& tables) {
  unistring types;
  auto const addType = [&types](bool isWanted, char16_t const* type) {
    if (isWanted) types += (types.empty() ? u"" : u", ") + unistring(type);
  };
  if (criteria.byType) {
    addType(criteria.hasTables, u"'TABLE'");
    addType(criteria.hasViews, u"'VIEW'");
    addType(criteria.hasSystemTables, u"'SYSTEM TABLE'");
  }
  LockMutex const lock(mMutex);
  if (!mConnection) return kErrorNoDataSource;
  ODBCTables query(*mConnection);
  if (DBError const error = query.Initialize(types, criteria.catalog, criteria.schema, criteria.table);
      error != 0)
    return error;
  std::vector<RefCountedObjPtr<ODBCTableIdentity>> found;
  while (query.NextTable())
    found.push_back(
        new ODBCTableIdentity(GetFileRefKey(), query.GetCatalog(), query.GetSchema(), query.GetName()));
  // Drivers also give those whose names differ in case alone.
  auto const isOther = [&criteria](auto const& each) { return each->GetTableName() != criteria.table; };
  if (!criteria.table.empty() && !std::all_of(found.begin(), found.end(), isOther))
    std::erase_if(found, isOther);
  auto const hasSeveral = [&found](auto const& getName) {
    return std::any_of(found.begin(), found.end(),
                       [&](auto const& each) { return getName(*each) != getName(*found[0]); });
  };
  bool const hasCatalogs = hasSeveral([](auto const& each) { return each.GetCatalogName(); });
  bool const hasSchemas = hasSeveral([](auto const& each) { return each.GetSchemaName(); });
  for (auto const& identity : found) {
    unistring name = identity->GetTableName();
    if (hasCatalogs || hasSchemas) name = identity->GetSchemaName() + u"." + name;
    if (hasCatalogs) name = identity->GetCatalogName() + u"." + name;
    tables.push_back({name, identity});
  }
  return query.GetFetchError();
}

// As the file has it now: an edit may have added it, or given it other fields.
DBError DBOdbcSource::FindTable(HBSerialKey<5> const& table, DBExternalTable*& found) {
  if (!mConnection) return kErrorNoDataSource;
  if (!GetFileUser().HasFile()) return GetFileUser().WhyClosed();
  std::uint32_t const version = GetFileUser().GetMainFile()->GetSchemaVersion() & ~1u;
  auto known = mTables.find(table);
  bool const isCurrent = known != mTables.end() && known->second->schemaVersion == version &&
                         !DBExternalTable::IsLost(known->second->GetStatus());
  if (!isCurrent) {
    DBTable member(GetFileUser().GetTableCatalog(), table);
    if (!member.Exists() || !(member.GetFileRefKey() == GetFileRefKey())) return kErrorNoTable;
    DBError const error = OnSyncTable(member, known == mTables.end() ? 0 : std::uint32_t{kResetRecords});
    if (error != 0 && error != kErrorNoRowKey) return error;
    known = mTables.find(table);
    known->second->schemaVersion = version;
  }
  found = known->second.get();
  return found->GetStatus();
}

DBError DBOdbcSource::OnLookupTable(HBSerialKey<5> const& table, DBSchema* schema) {
  LockMutex const lock(mMutex);
  if (!mConnection) return 0;
  if (schema) {
    if (auto const edited = mEdited.find(table); edited != mEdited.end()) return edited->second->GetStatus();
  }
  DBExternalTable* found = nullptr;
  return FindTable(table, found);
}

// A table without a key keeps its fields: it is listed, and its records are refused.
DBError DBOdbcSource::OnSyncTable(DBTable& table, std::uint32_t flags) {
  LockMutex const lock(mMutex);
  if (!mConnection) return kErrorNoDataSource;
  HBSerialKey<5> const key(table.GetKey());
  bool const isEdit = table.GetSchemaPtr() && table.GetSchemaPtr()->IsOpen();
  if (!isEdit) mEdited.clear();
  std::unique_ptr<DBExternalTable>& known = isEdit ? mEdited[key] : mTables[key];
  if (!known) known = std::make_unique<DBExternalTable>(*this, key);
  DBFieldCatalog& fields = isEdit ? table.GetSchemaCatalog().GetFieldCatalog(key)
                                  : GetFileUser().GetTableProxy(key).GetFieldCatalog();
  DBError const described = known->Describe(table, fields, flags & kValidateKey);
  if (described != 0 && described != kErrorNoRowKey) {
    if (isEdit) static_cast<void>(InvalidateShadowFields(fields));
    return described;
  }
  DBError const error = SyncFields(*known, fields, flags & kCreateFields);
  if (isEdit) return error != 0 ? error : described;
  if (fields.IsOpen()) static_cast<void>(fields.Commit());  // of the file user's own
  known->MatchFields(fields);
  DBTableProxy* const proxy = GetFileUser().FindTableProxy(key);
  if (proxy && (flags & kResetRecords)) proxy->ResetForeignDataSource(this);
  return described;
}

// --- Records -----------------------------------------------------------------------------------------------

template <typename Request>
DBError DBOdbcSource::AskTable(HBSerialKey<5> const& table, Request const& request) {
  RefCountedObjPtr<DBOdbcSource> const self(this);  // its reference may lead elsewhere meanwhile
  LockMutex const lock(mMutex);
  DBExternalTable* found = nullptr;
  DBError const error = FindTable(table, found);
  return error != 0 ? error : DBError(request(*found));
}

template <typename Request>
DBError DBOdbcSource::ConnectAndAsk(HBSerialKey<5> const& table, Numbers numbers, Request const& request) {
  RefCountedObjPtr<DBOdbcSource> const self(this);
  if (DBError const error = Connect(); error != 0) return error;
  if (numbers == Numbers::kAll) GetFileUser().GetTableProxy(table).GetMasterRecList();
  return AskTable(table, request);
}

DBError DBOdbcSource::OnLoadMasterList(DBRidList& rows, HBSerialKey<5> const& table) {
  return AskTable(table, [&](DBExternalTable& known) {
    known.isFetching = true;
    return known.SyncMasterList(rows);
  });
}

DBError DBOdbcSource::OnLoadData(HBSerialKey<5> const& table, DBAbstractRidList& rows) {
  return AskTable(table, [&](DBExternalTable& known) { return known.LoadRows(rows, false); });
}

DBError DBOdbcSource::OnTouchRows(HBSerialKey<5> const& table, DBAbstractRidList& rows) {
  return AskTable(table, [&](DBExternalTable& known) { return known.LoadRows(rows, true); });
}

DBError DBOdbcSource::DropVanishedRows(HBSerialKey<5> const& table) {
  return ConnectAndAsk(table, Numbers::kAll, [](DBExternalTable& known) { return known.DropVanished(); });
}

// --- Searches ----------------------------------------------------------------------------------------------

DBError DBOdbcSource::Find(HBSerialKey<5> const& table, std::vector<DBFinder*>& finders,
                           DBAbstractRidList& found) {
  return ConnectAndAsk(table, Numbers::kAll, [&](DBExternalTable& known) {
    known.isFetching = true;
    return known.Find(finders, found);
  });
}

DBError DBOdbcSource::FindValues(HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                                 std::vector<unistring> const& values, DBAbstractRidList& found) {
  return ConnectAndAsk(table, Numbers::kAll, [&](DBExternalTable& known) {
    known.isFetching = true;
    return known.FindValues(field, values, found);
  });
}

DBError DBOdbcSource::FindBetween(HBSerialKey<5> const& table, HBSerialKey<5> const& field, DBData const* low,
                                  DBData const* high, DBAbstractRidList& found) {
  return ConnectAndAsk(table, Numbers::kAll, [&](DBExternalTable& known) {
    known.isFetching = true;
    return known.FindBetween(field, low, high, found);
  });
}

DBError DBOdbcSource::VisitValues(HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                                  HBSerialKey<5> const& second,
                                  std::function<bool(DBData&, DBData&)> const& visit) {
  return ConnectAndAsk(table, Numbers::kAsKnown,
                       [&](DBExternalTable& known) { return known.VisitValues(field, second, visit); });
}

// --- Changes -----------------------------------------------------------------------------------------------

DBError DBOdbcSource::CreateRecords(HBSerialKey<5> const& table, std::uint32_t count, HBSerialKey<9>& first) {
  return ConnectAndAsk(table, Numbers::kAll, [&](DBExternalTable& known) {
    first = known.TakeRows(count);
    return 0;
  });
}

DBError DBOdbcSource::ValidateRow(std::uint32_t transaction, HBSerialKey<5> const& table,
                                  DBRecordChange const& change, std::uint32_t flags) {
  return ConnectAndAsk(table, Numbers::kAsKnown, [&](DBExternalTable& known) {
    DBExternalChanges& changes = mChanges.try_emplace(transaction, *this).first->second;
    DBError error = changes.Connect();
    if (error == 0 && (flags & kTakesBack)) {
      if (!changes.TakesBack(known)) error = kErrorNotAvailable;
    }
    if (error == 0) error = changes.Write(known, change, flags & kOverwrite);
    if (!(flags & kEachAlone)) return error;
    DBError const ended = changes.End(error != 0);
    return error != 0 ? error : ended;
  });
}

DBError DBOdbcSource::FinishTransaction(std::uint32_t transaction, bool rollback) {
  LockMutex const lock(mMutex);
  auto const known = mChanges.find(transaction);
  if (known == mChanges.end()) return 0;
  DBError const error = known->second.End(rollback);
  bool const isOver = !rollback && error == 0;
  if (!isOver && known->second.IsInDoubt()) {
    known->second.Disconnect();
  } else {
    mChanges.erase(known);
  }
  return error;
}

bool DBOdbcSource::TakesBack(std::uint32_t transaction) {
  LockMutex const lock(mMutex);
  auto const known = mChanges.find(transaction);
  return known == mChanges.end() || known->second.TakesBack();
}

bool DBOdbcSource::MayHaveSaved(std::uint32_t transaction) {
  LockMutex const lock(mMutex);
  auto const known = mChanges.find(transaction);
  return known != mChanges.end() && known->second.IsInDoubt();
}

void DBOdbcSource::TakeDoubtsOf(DBDataSource& former, std::uint32_t transaction) {
  auto* const other = dynamic_cast<DBOdbcSource*>(&former);
  if (!other) return;
  LockMutex const lockOfOther(other->mMutex);
  auto const known = other->mChanges.find(transaction);
  if (known == other->mChanges.end() || !known->second.IsInDoubt()) return;
  LockMutex const lock(mMutex);
  mChanges.try_emplace(transaction, *this, known->second);
}

// --- Names of rows -----------------------------------------------------------------------------------------

DBError DBOdbcSource::GetRowKeyForUniqueId(HBSerialKey<5> const& table, unistring const& id,
                                           HBSerialKey<9>& row) {
  return ConnectAndAsk(table, Numbers::kAll,
                       [&](DBExternalTable& known) { return known.FindUniqueId(id, row); });
}

DBError DBOdbcSource::GetUniqueIdForRowKey(HBSerialKey<5> const& table, HBSerialKey<9> const& row,
                                           unistring& id) {
  return ConnectAndAsk(table, Numbers::kAsKnown,
                       [&](DBExternalTable& known) { return known.GetUniqueId(row, id); });
}

DBError DBOdbcSource::RowExists(HBSerialKey<5> const& table, HBSerialKey<9> const& row, bool& exists) {
  exists = false;
  return ConnectAndAsk(table, Numbers::kAsKnown,
                       [&](DBExternalTable& known) { return known.RowExists(row, exists); });
}

void DBOdbcSource::EnableDataFetch(HBSerialKey<5> const& table, bool enable) {
  LockMutex const lock(mMutex);
  if (auto const known = mTables.find(table); known != mTables.end()) known->second->isFetching = enable;
}

bool DBOdbcSource::IsDataFetchEnabled(HBSerialKey<5> const& table) {
  LockMutex const lock(mMutex);
  auto const known = mTables.find(table);
  return known != mTables.end() && known->second->isFetching;
}

}  // namespace Velmar
