#include "DBSchema.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRelation.h"
#include "DBResource.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"
#include "support/StackObjects.h"
#include "support/Thread.h"
#include "support/Unicode.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/KeptNotices.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

DBSchema::DBSchema(DBFileUser& fileUser)
    : mFileUser(fileUser),
      mOwner(fileUser.weak_from_this().lock()),
      mTables(std::make_unique<DBTableCatalog>(fileUser)),
      mAliases(std::make_unique<DBTableAliasCatalog>(fileUser)),
      mRelations(std::make_unique<DBRelationCatalog>(fileUser)) {
  mTables->SetSchemaPtr(this);
  mAliases->SetSchemaPtr(this);
  mRelations->SetSchemaPtr(this);
  StackObjects::Note(this);
}

DBSchema::~DBSchema() {
  Abort();
  StackObjects::Forget(this);
}

DBError DBSchema::Open(bool waits) {
  if (mLock) return mIsInPlace ? DBError(kErrorInUse) : DBError();
  if (!mFileUser.HasGlobalAccess()) return kErrorNeedsFullAccess;
  auto lock = std::make_unique<DBLock>(DBLockUser(mFileUser, DBLockMgr::NextTransactionId()),
                                       DBLock::MakePath(mFileUser, KGlobal), kDBLockW);
  if (DBError const error = lock->Lock(waits ? GetPatience(mFileUser) : 0); error != 0)
    return error == kErrorLockConflict ? DBLockError::WithCode(error, 303) : error;
  mLock = std::move(lock);
  mFileUser.FollowSchema();
  return 0;
}

bool DBSchema::IsDirty() const {
  if (!mLock) return false;
  return mTables->IsDirty() || mAliases->IsDirty() || mRelations->IsDirty() ||
         std::any_of(mFieldCatalogs.begin(), mFieldCatalogs.end(),
                     [](auto& catalog) { return catalog->IsDirty(); });
}

DBError DBSchema::Validate(InteractiveErrorHandler* handler) {
  return mIsCommitting ? DBError(kErrorInUse) : ValidateCatalogs(handler);
}

DBError DBSchema::ValidateCatalogs(InteractiveErrorHandler* handler) {
  if (!mLock) return 0;
  DBError error;
  for (std::size_t i = 0; i < mFieldCatalogs.size() && error == 0; ++i)
    error = mFieldCatalogs[i]->Validate(handler);
  if (error == 0) error = mTables->Validate(handler);
  if (error == 0) error = mRelations->Validate(handler);
  if (error == 0) error = mAliases->Validate(handler);
  if (error != 0) ReleaseTableLocks();
  return error;
}

// Who waits for a lock, or changes the records, asks the application. What it presses there may give the edit up or store it once more.
struct DBSchema::Committing {
  explicit Committing(DBSchema& ofWhat) noexcept : schema(ofWhat) { schema.mIsCommitting = true; }
  ~Committing() {
    schema.mIsCommitting = schema.mIsInPlace = false;
    if (std::exchange(schema.mIsGivenUp, false)) schema.Abort();
  }
  DBSchema& schema;
};

DBError DBSchema::Commit(InteractiveErrorHandler* handler, std::function<DBError()> const& store) {
  if (mIsCommitting) return kErrorInUse;
  KeptNotices const kept;  // who hears of the edit may begin the next one
  Committing const committing(*this);
  return Store(handler, store);
}

// Each has asked for itself alone.
static DBError TakeRoomToFlush(DBFile& file, std::vector<DBCatalog*> const& catalogs) {
  std::uint64_t size = 0;
  for (DBCatalog const* const catalog : catalogs) size += catalog->GetLock()->GetRoom(file);
  return DBLockMgr::TakeRoomToFlush(file, 0, size);
}

// What it puts in place.
struct DBSchema::Edit {
  std::vector<DBFieldCatalog*> fields;
  std::vector<DBCatalog*> catalogs;  // these and the others, as far as they are open
  std::vector<HBKey<15>> places;     // of which its session has to forget what it knew
  std::uint32_t before = 0;          // the version of the file's schema
  bool isStored = false;
};

// First everything that can be refused, then all catalogs as one change of the file. What it means for the records comes after that.
DBError DBSchema::Store(InteractiveErrorHandler* handler, std::function<DBError()> const& store) {
  if (mLock && mTables->HasLostCopies()) return kErrorReadWrite;
  if (mLock && !mFileUser.HasGlobalAccess()) return kErrorNeedsFullAccess;  // any more
  if (mLock && (HasNewOpenMembers() || HasUncommittedWays())) return kErrorInUse;
  if (mLock) DropFieldsWithoutTable();
  DBError error = ValidateCatalogs(handler);
  if (!mLock || error != 0) return error;
  MemoryReserve const reserve;  // its locks would stay
  Edit edit;
  error = PrepareAll(edit, handler);
  // No copy is of a moment between the new definitions and the values that follow from them. Whoever wants to begin an edit meanwhile is
  // refused, as before: formulas may ask the application, and that must not wait for its own edit. So this has a place for itself.
  DBLock copies(mLock->GetUser(), DBLock::MakePath(mFileUser, KDeferred), kDBLockIX);
  KeepsCopiesOff const own(mFileUser.GetMainFile());
  if (error == 0) error = copies.Lock(GetPatience(mFileUser));
  bool const keepsOffCopies = error == 0;
  if (error == 0 && mIsGivenUp) error = kErrorCancelled;
  if (error == 0) error = PutInPlace(edit);
  // A disk may have room for the definitions alone, but not for the log, or at a host for what follows in the records.
  mIsInPlace = error == 0 || (edit.isStored && error == kErrorDiskFull && mFileUser.HasFile());
  if (mIsInPlace) {
    error = LetRecordsFollow(edit, store, error);
  } else {
    for (DBCatalog* const catalog : edit.catalogs) catalog->GetLock()->Downgrade();
  }
  if (keepsOffCopies) static_cast<void>(copies.Unlock(0));
  mTables->FinishDeletion(false);
  ReleaseTableLocks();
  return error;
}

// Each can still be refused, and has its locks from then on.
DBError DBSchema::PrepareAll(Edit& edit, InteractiveErrorHandler* handler) {
  DBError error = Prepare(*mTables, handler);
  if (error == 0) error = Prepare(*mRelations, handler);
  if (error == 0) error = Prepare(*mAliases, handler);
  for (std::size_t i = 0; i < mFieldCatalogs.size() && error == 0; ++i) {
    if (!mFieldCatalogs[i]->IsOpen()) continue;
    error = Prepare(*mFieldCatalogs[i], handler);
    edit.fields.push_back(mFieldCatalogs[i].get());
  }
  edit.catalogs = {mTables.get(), mRelations.get(), mAliases.get()};
  edit.catalogs.insert(edit.catalogs.end(), edit.fields.begin(), edit.fields.end());
  std::erase_if(edit.catalogs, [](DBCatalog const* catalog) { return !catalog->IsOpen(); });
  if (error == 0 && mFileUser.IsLocal()) error = TakeRoomToFlush(*mFileUser.GetMainFile(), edit.catalogs);
  bool const hasOnlyFields = !mTables->IsOpen() && !mRelations->IsOpen() &&
                             mAliases->GetChangedMembers(false).empty() &&
                             mAliases->GetChangedMembers(true).empty();
  for (DBFieldCatalog* const catalog : edit.fields) edit.places.push_back(catalog->GetCatalogKeyPath());
  if (!hasOnlyFields) edit.places.assign(1, KNull);
  return error;
}

// Whoever writes the first catalog to the disk meanwhile waits for the last one.
DBError DBSchema::PutInPlace(Edit& edit) {
  DBFile* const file = mFileUser.GetMainFile();
  mTables->HoldDeletedLists();
  DBFile::SchemaChange change(file);
  if (file) edit.before = file->GetSchemaVersion() - 1;
  DBError error;
  if (mLock->GetUser().HasLostLocks(mFileUser)) error = kErrorHostLost;
  bool isBegun = false;
  for (DBCatalog* const catalog : edit.catalogs) {
    if (error != 0) break;
    error = catalog->PutInPlace(false);
    if (error != 0 && isBegun) catalog->GiveUpHalf();
    isBegun = true;
  }
  if (error == 0) mTables->FinishDeletion(true);
  edit.isStored = error == 0;
  if (DBError const closed = change.End(error.GetCode()); error == 0) error = closed;
  mTables->FinishDeletion(false);
  return error == 0 && file ? DBError(HardenChanges(*file)) : error;
}

// Nobody can refuse it any more. `error` is what came of putting it in place.
DBError DBSchema::LetRecordsFollow(Edit const& edit, std::function<DBError()> const& store, DBError error) {
  // Until here a host may have refused them, and he gives out no serial numbers of fields that come at the end of the change.
  for (DBCatalog* const catalog : edit.catalogs) catalog->LetGo(false);
  DBMesgAddr from;
  mLock->GetUser().GetAddress(from);
  mFileUser.FollowOwnEdit(edit.before, edit.places);
  KeptNotices::TellOfCatalogs(mFileUser, KNull);
  // After a kill the next opening does what is listed with the fields.
  if (store && !AskApplication([&] { return error = store(), true; })) error = kErrorPlugInFailed;
  for (DBFieldCatalog* const catalog : edit.fields) {
    DBError const left = catalog->ApplyDeferred();
    if (error == 0) error = left;
  }
  std::unique_ptr<DBLock> const lock = std::move(mLock);
  static_cast<void>(lock->Unlock(3, from));
  return error;
}

// Those of a new table that was given up after they were opened.
void DBSchema::DropFieldsWithoutTable() {
  for (auto const& catalog : mFieldCatalogs) {
    if (catalog->IsOpen() && !mTables->TableExists(catalog->GetKey())) catalog->Abort();
  }
}

bool DBSchema::HasNewOpenMembers() {
  return mTables->HasNewOpenMembers() || mAliases->HasNewOpenMembers() || mRelations->HasNewOpenMembers() ||
         std::any_of(mFieldCatalogs.begin(), mFieldCatalogs.end(),
                     [](auto& catalog) { return catalog->HasNewOpenMembers(); });
}

// They are in the graph already, which would be stored with them.
bool DBSchema::HasUncommittedWays() const {
  std::vector<DBCatalogMember*> relations;
  {
    std::lock_guard const lock(mRelations->mMembersMutex);
    relations.assign(mRelations->mMembers.begin(), mRelations->mMembers.end());
  }
  return std::any_of(relations.begin(), relations.end(), [](DBCatalogMember const* relation) {
    return static_cast<DBRelation const*>(relation)->HasUncommittedWay();
  });
}

DBError DBSchema::Prepare(DBCatalog& catalog, InteractiveErrorHandler* handler) {
  if (!catalog.IsOpen()) return 0;
  if (DBError const error = catalog.DoCommitProcessing(handler); error != 0) return error;
  return catalog.GetLock()->Upgrade(catalog.GetFileUser().GetMainFile(), GetPatience(catalog.GetFileUser()));
}

void DBSchema::Abort() {
  if (mIsCommitting) {
    mIsGivenUp = true;
    return;
  }
  if (!mLock) return;
  mTables->Abort();
  mAliases->Abort();
  mRelations->Abort();
  {
    std::lock_guard const lock(mFieldCatalogsMutex);
    for (auto const& catalog : mFieldCatalogs) catalog->Abort();
  }
  std::unique_ptr<DBLock> const lock = std::move(mLock);
  static_cast<void>(lock->Unlock(0));
}

void DBSchema::ReleaseTableLocks() {
  for (auto const& catalog : mFieldCatalogs) catalog->ReleaseTableLock();
}

DBFieldCatalog& DBSchema::GetFieldCatalog(HBAbstractKey const& table) {
  DBTableAlias const alias(*mAliases, table);
  if (alias.IsForeignTable(true)) return FindFieldCatalog(alias.GetBaseTableKey());
  // An occurrence of another file's table may be new in this edit.
  if (std::shared_ptr<DBFileUser> other;
      alias.IsExternalTable() && mFileUser.GetReferencedFileUser(alias.GetBaseTableFileKey(), other) == 0)
    return other->GetTableProxy(alias.GetBaseTableKey()).GetFieldCatalog();
  if (alias.GetBaseTableKey() == KUnknown || alias.IsExternalTable())
    return mFileUser.GetTableProxy(table).GetFieldCatalog();
  return FindFieldCatalog(alias.GetBaseTableKey());
}

DBFieldCatalog& DBSchema::FindFieldCatalog(HBAbstractKey const& baseTable) {
  std::lock_guard const lock(mFieldCatalogsMutex);
  for (auto const& catalog : mFieldCatalogs) {
    if (catalog->GetKey() == baseTable) return *catalog;
  }
  mFieldCatalogs.push_back(
      std::make_unique<DBFieldCatalog>(mFileUser, baseTable, DBTable(*mTables, baseTable).IsShadowTable()));
  mFieldCatalogs.back()->SetSchemaPtr(this);
  return *mFieldCatalogs.back();
}

DBError DBSchema::StripAllCalculationText() {
  DBCatalog::DBMemberIterator tables(*mTables, DBCatalog::kByKey);
  while (tables.Next()) {
    DBFieldCatalog& fields = GetFieldCatalog(tables.CurrentKey());
    DBError error = fields.Open();
    if (error == 0) error = fields.StripAllCalculationText();
    if (error != 0) return error;
  }
  return Commit();
}

DBError DBSchema::CreateDefaultTable(HBSerialKey<5>* key) {
  if (DBError const error = mTables->Open(); error != 0) return error;
  DBTable table(*mTables, KUnknown);
  if (DBError const error = table.Create(); error != 0) return error;
  unistring name = mFileUser.GetUniversalPath().GetBasename();
  Unicode::StripLeadingSpaces(name);
  Unicode::StripTrailingSpaces(name);
  if (name.size() > DBCatalogMember::kMaxNameLength) name.TruncateTo(DBCatalogMember::kMaxNameLength);
  DBError const refused = table.ValidateName(name);
  table.DBCatalogCommon::SetMemberData(KName, refused == 0 || refused == 8200 ? name : GetMessageText(99));
  HBSerialKey<5> const created(table.GetKey());
  DBError const error = table.Commit(true, nullptr);
  if (key) *key = created;
  return error;
}

// --- The catalogs of a schema ------------------------------------------------------------------------------

DBError DBSchemaCatalog::Open(bool force) {
  if (GetAccessMode() == kAccessPrivate) return DBCatalog::Open(false);
  if (!mSchema) return -1;
  DBError error = mSchema->Open();
  if (error == 0) error = DBCatalog::Open(force);
  if (error != kErrorLockConflict) return error;
  // Nobody else edits the schema meanwhile, but a copy of the file may have begun, here or at its host. Whoever opens a catalog in the midst
  // of an edit, such as that of the dependencies, has no way back: he waits for its end, and keeps the next one off for a moment.
  DBFileUser& fileUser = GetFileUser();
  MemoryReserve const reserve;  // copies wait for the lock's end
  DBLock change(DBLockUser(fileUser, DBLockMgr::NextTransactionId()), DBLock::MakePath(fileUser, KNull),
                kDBLockIX);
  if (DBError const refused = LockOutCopies(change, fileUser); refused != 0) return refused;
  error = DBCatalog::Open(force);
  static_cast<void>(change.Unlock(0));
  return error;
}

DBTableCatalog& DBSchemaCatalog::GetTableCatalog() const {
  return mSchema ? mSchema->GetTableCatalog() : GetFileUser().GetTableCatalog();
}

DBTableAliasCatalog& DBSchemaCatalog::GetTableAliasCatalog() const {
  return mSchema ? mSchema->GetTableAliasCatalog() : GetFileUser().GetTableAliasCatalog();
}

DBRelationCatalog& DBSchemaCatalog::GetRelationCatalog() const {
  return mSchema ? mSchema->GetRelationCatalog() : GetFileUser().GetRelationCatalog();
}

DBFieldCatalog& DBSchemaCatalog::GetFieldCatalog(HBAbstractKey const& table) const {
  return mSchema ? mSchema->GetFieldCatalog(table) : GetFileUser().GetTableProxy(table).GetFieldCatalog();
}

// Spaces at an end are a warning alone, so that everything else is looked for first.
DBError DBSchemaMember::CheckName(unistring const& name, M_DBNameList const& names) const {
  return CheckMemberName(*this, names, name);
}

DBError DBSchemaMember::CheckNameAgain(M_DBNameList const& names) const {
  unistring const name = GetName();
  if (!IsNew() && name == GetParentCatalog().GetMemberName(GetKey())) return 0;
  DBError const error = CheckName(name, names);
  return error == kErrorNotFormulaName ? DBError() : error;
}

}  // namespace Velmar
