#include "DBDataSource.h"

#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBFileUser.h"
#include "DBHost.h"
#include "DBSession.h"
#include "DBTable.h"
#include "vaultine/extsources/DBExternalTable.h"

namespace Velmar {

DBDataSource::DBDataSource(DataSourceType type, DBFileReference const& reference)
    : mFileUser(reference.GetFileUser()),
      mReference(reference.GetKey()),
      mName(reference.GetDsn()),
      mType(type) {}

DBDataSource::~DBDataSource() = default;

// --- Connections -------------------------------------------------------------------------------------------

DBError DBDataSource::Connect(DBSchema* schema) {
  if (mIsConnected) return 0;
  if (!mFileUser.HasFile()) return mFileUser.WhyClosed();
  // A host connects no guest who may see none of the tables. He may have got the right since.
  if (mFailure == kErrorNoRecordAccess && mRefusedRights != mFileUser.GetAccessVersion()) mFailure = 0;
  return mFailure != 0 ? mFailure : Connect(DBFileReference(mFileUser, mReference), schema);
}

DBError DBDataSource::Connect(DBFileReference const& reference, DBSchema* schema) {
  if (mIsConnected) return 0;
  // Whoever is asked, or shown how long it takes, may lead the reference elsewhere. Then it goes at the end, and its caller must not go on.
  RefCountedObjPtr<DBDataSource> const self(this);
  auto const isLeft = [this] { return GetRefCount() == 1; };
  DBSession& session = mFileUser.GetSession();
  DBError error;
  // Except for the records that a sleeping session's transactions have there.
  bool const isRestored = mFileUser.GetOpeningFlags() & HBFile::kOpenFromHibernated;
  if (session.GetAutoOpenMode() == DBSession::kAutoOpenRestoring && !isRestored) {
    error = kErrorNotAvailable;
  } else if (mFailure != 0 || !reference.IsOdbcReference()) {
    error = mFailure != 0 ? mFailure : DBError(kErrorNoDataSource);
  } else {
    // People may be asked there.
    DBError there;
    if (session.PerformFunctionOnRenderThreadIfNeeded(false, [&] { there = Connect(reference, schema); }))
      return isLeft() ? DBError(kErrorNoDataSource) : there;
    mRefusedRights = mFileUser.GetAccessVersion();
    mFailure = kErrorNoDataSource;  // for whoever asks meanwhile
    error = Login(reference);
    mFailure = error == 0 || error == kErrorNoRecordAccess ? error : DBError(kErrorNoDataSource);
    if (error == kErrorHostLost) mFailure = 0;  // he connects for his guests, and may be back at any moment
  }
  if (error == kErrorNoRecordAccess || error == kErrorHostLost) return error;  // which is nobody's fault
  if (error != 0) {
    std::shared_ptr<DBFileUser> none;
    static_cast<void>(session.OpenFileUserFailed(error, mReference, mFileUser, none));
    return kErrorNoDataSource;
  }
  mIsConnected = true;
  SyncAllTables(schema);
  return isLeft() ? kErrorNoDataSource : 0;
}

DBError DBDataSource::Login(DBFileReference const& reference) {
  constexpr int kAttempts = 5;
  auto const mayAskAgain = [](DBError const& error) {
    return error == kErrorWrongAccount || error == kErrorWrongPassword || error == kErrorAccessDenied ||
           error == kErrorExternalDatabase;
  };
  mCredentials = DBAuthenticationInfo();
  GetSpecificAuthInfo(reference, mCredentials);
  DBError error = OnConnect();
  if (!mayAskAgain(error) || mCredentials.GetSingleSignon()) return error;

  UniversalPath const path(kType_Odbc, {}, reference.GetName());
  DBHost const* const host = mFileUser.GetHost();  // it connects for its guests
  DBHostIdentity const identity = host ? host->GetIdentity() : DBHostIdentity();
  DBSession::LoginFlags flags;
  flags.bits = DBSession::LoginFlags::kExternalSource;
  DBError previous;  // of what the person has answered
  for (int attempt = 0; attempt < kAttempts && mayAskAgain(error); ++attempt) {
    DBAuthenticationInfo credentials = mCredentials;
    credentials.SetPromptForAuth(true);
    std::unique_ptr<unistringSecure> newPassword;  // none is changed there, and the file has its own
    DBError const answer =
        mFileUser.GetSession().Authenticate(previous, flags, path, credentials, newPassword, identity);
    if (answer != 0) return answer;
    mCredentials = credentials;
    previous = error = OnConnect();
    flags.bits |= DBSession::LoginFlags::kRepeated;
  }
  return error;
}

DBError DBDataSource::Disconnect() {
  mFailure = 0;
  if (!mIsConnected) return 0;
  if (DBError const error = OnDisconnect(false); error != 0) return error;
  mCredentials = DBAuthenticationInfo();
  mIsConnected = false;
  mFileUser.ResetForeignDataSourceTables(this, this);
  return 0;
}

// The numbers that rows have stay theirs.
DBError DBDataSource::Reconnect() {
  if (!mIsConnected) return 0;
  mFailure = 0;
  if (DBError const error = OnDisconnect(true); error != 0) return error;
  mCredentials = DBAuthenticationInfo();
  mIsConnected = false;
  static_cast<void>(Connect());  // the next operation tells
  return 0;
}

// --- Tables ------------------------------------------------------------------------------------------------

void DBDataSource::SyncAllTables(DBSchema* schema) {
  if (!mIsConnected) return;
  DBTableCatalog& catalog = schema ? schema->GetTableCatalog() : mFileUser.GetTableCatalog();
  auto const tables = catalog.MakeTableIterator(DBCatalog::kByKey, mReference);
  tables->SetIgnorePrivileges(true);
  // Each table stands for itself. But a server that has gone would let us wait for it once for each.
  while (DBTable* const table = tables->GetNext()) {
    if (DBExternalTable::IsLost(OnSyncTable(*table, kResetRecords))) return;
  }
}

DBError DBDataSource::InvalidateShadowFields(DBFieldCatalog& fields) {
  if (DBError const error = fields.Open(); error != 0) return error;
  std::vector<HBSerialKey<5>> shown;
  DBMemberTypedIterator<DBField> iterator(fields, DBCatalog::kByKey);
  iterator.SetIgnorePrivileges(true);
  while (DBField const* const field = iterator.GetNext()) {
    if (field->IsShadow() && field->GetFieldType() != DBField::kUntyped) shown.emplace_back(field->GetKey());
  }
  for (HBSerialKey<5> const& key : shown) {
    DBField field(fields, key);
    DBError error = field.Open();
    if (error == 0) {
      field.SetFieldType(DBField::kUntyped);
      error = field.Commit();
    }
    if (error != 0) return error;
  }
  return 0;
}

}  // namespace Velmar
