#include "DBTable.h"

#include <algorithm>

#include "DBDataSource.h"
#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBRidList.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTempTableMgr.h"
#include "HBStreams.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/RoomToDelete.h"

namespace Velmar {

namespace {

constexpr int kNoSchema = -1;
constexpr int kKeyTaken = -1;
constexpr std::uint64_t kFirstTable = 0x80;
constexpr std::uint64_t kLastTable = 0x10407F;

// Privilege sets keep their rules for a table that is deleted.
bool HasRules(HBFile* file, HBAbstractKey const& table) {
  HBKey<255> path;
  path.Concat(KPrivileges, KItems);
  HBPosition sets;
  if (!sets.GetAnchor(file, path)) return false;
  for (HBKey<255> set; sets.GetNext(set) != HBPosition::kNoNode;) {
    path.Concat(set, KItems, table);
    if (HBPosition(sets).NodeExists(path)) return true;
  }
  return false;
}

// Fields that were committed by themselves, while their table was given up, are there.
bool HasData(HBFile* file, HBAbstractKey const& table) {
  HBPosition data;
  return data.GetAnchor(file, table);
}

}  // namespace

DBTable::DBTable(DBTableCatalog& catalog, HBAbstractKey const& key) : DBSchemaMember(catalog, key) {}

HBSerialKey<5> DBTable::GetFileRefKey() const {
  HBSerialKey<5> key = KLocalToFile;
  GetMemberData(KFileReferences, key, 6);
  return key;
}

RefCountedObjPtr<DBTableIdentity> DBTable::GetTableIdentity() const {
  HBSerialKey<5> const reference = GetFileRefKey();
  if (reference == KLocalToFile) return new QuenlarTableIdentity(HBSerialKey<5>(GetKey()));
  DBDataSource* const source = GetFileUser().GetForeignDataSource(reference, true);
  HBPosition node;
  if (!source || !GetDataPos(node)) return nullptr;
  RefCountedObjPtr<DBTableIdentity> identity = source->TableIdentityFactory();
  HBCharIStream stream(node, KShadowTables);
  return identity && identity->ReadFromStream(stream) && !stream.HasFailed() ? identity : nullptr;
}

void DBTable::SetTableIdentity(DBTableIdentity const& identity) {
  BufferSwapOStream stream;
  identity.WriteToStream(stream);
  SetMemberData(KShadowTables, stream.GetBytes().data(),
                static_cast<std::uint32_t>(stream.GetBytes().size()));
}

bool DBTableFilter::MemberSatisfiesFilter(HBAbstractKey const& key) {
  return DBTable(mCatalog, key).GetFileRefKey() == mSource;
}

std::unique_ptr<DBMemberTypedIterator<DBTable>> DBTableCatalog::MakeTableIterator(
    OrderingID ordering, HBAbstractKey const& source) {
  auto tables = std::make_unique<DBMemberTypedIterator<DBTable>>(*this, ordering);
  if (!(source == KNull)) tables->AddFilter(std::make_unique<DBTableFilter>(*this, source));
  return tables;
}

HBSerialKey<5> DBTable::GetMostLikelyPrimaryKeyField(std::uint16_t least, std::uint16_t* confidence) const {
  HBSerialKey<5> found = KUnknown;
  std::uint16_t highest = 0;
  DBMemberTypedIterator<DBField> fields(GetSchemaCatalog().GetFieldCatalog(GetKey()), DBCatalog::kByKey);
  while (DBField const* const field = fields.GetNext()) {
    std::uint16_t const own = field->GetPrimaryKeyConfidence();
    if (own <= highest || own < least) continue;
    highest = own;
    found = field->GetKey();
  }
  if (confidence) *confidence = highest;
  return found;
}

DBError DBTable::ValidateName(unistring const& name) const {
  DBError const error = CheckName(name, GetTableCatalog());
  return error != 0 || DBFormulaContext::Get().IsTableName(GetTableAliasCatalog(), name)
             ? error
             : DBError(kErrorNotFormulaName);
}

// A new table comes with its first occurrence, which has the table's name, or one like it. Another name goes to the occurrences, too:
// statements would take the former one for this table, also when the next table has got it.
DBError DBTable::DoCommitProcessing(InteractiveErrorHandler* handler) {
  if (IsTempTableKey(GetKey())) return kErrorTemporaryTable;
  if (DBError const error = CheckNameAgain(GetTableCatalog()); error != 0) return error;
  if (!IsNew()) {
    unistring const former = GetParentCatalog().GetMemberName(GetKey());
    bool const isRenamed = !former.empty() && former != GetName();
    return isRenamed ? GetTableAliasCatalog().UpdateAliasNames(*this, former) : DBError();
  }
  if (IsShadowTable()) return 0;
  DBTableAliasCatalog& aliases = GetTableAliasCatalog();
  if (DBError const error = aliases.Open(); error != 0) return error;
  DBTableAlias alias(aliases, KUnknown);
  if (DBError const error = alias.Create(HBSerialKey<5>(GetKey())); error != 0) return error;
  unistring name = GetName();
  DBError error = alias.SetName(name);
  if (error == kErrorNameInUse) {
    DBCatalogUniqueName(kMaxNameLength, &aliases, KUnknown).MakeName(name, true, false);
    error = alias.SetName(name);
  }
  if (error == 0 || error == kErrorNotFormulaName) return alias.Commit(true, handler);
  alias.Abort();
  return error;
}

DBError DBTable::DoDeleteProcessing(InteractiveErrorHandler*) {
  if (IsTempTableKey(GetKey())) return kErrorTemporaryTable;
  if (!GetSchemaPtr()) return kNoSchema;
  GetSchemaCatalog().GetFieldCatalog(GetKey()).Abort();
  return 0;
}

// --- The catalog -------------------------------------------------------------------------------------------

DBTableCatalog::DBTableCatalog(DBFileUser& fileUser)
    : DBSchemaCatalog(fileUser, KTables, KTableCatalog),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)) {}

DBTableCatalog::~DBTableCatalog() { FinishDeletion(false); }

bool DBTableCatalog::TableExists(HBAbstractKey const& key) const {
  return IsTempTableKey(key) ? DBTempTableMgr::TableExists(GetFileUser(), key) : MemberExists(key);
}

bool DBTableCatalog::HasAccessToMember(HBAbstractKey const& key) const {
  DBFileUser& fileUser = GetFileUser();
  return fileUser.HasGlobalAccess() || fileUser.MayUseTable(HBSerialKey<5>(key));
}

// Keys are handed out upwards from the last one and then from the begin, past those in use. The records of a table that this edit
// deletes are there until its end, and would be those of the next one under its key; and so would be what people may do there.
DBError DBTableCatalog::GenerateMemberKey(HBAbstractKey& key) {
  std::vector<HBSerialKey<7>> const deleted = GetChangedMembers(true);
  auto const isLeaving = [&](HBAbstractKey const& table) {
    return std::find(deleted.begin(), deleted.end(), table) != deleted.end();
  };
  if (!key.IsEmpty()) return isLeaving(key) ? kKeyTaken : 0;
  HBPosition data;
  if (!IsOpen() || !GetDataPos(data)) return 0;
  HBSerialKey<7> last;
  data.Get(KSerNum, last);
  std::uint64_t const start =
      last.IsValidSerialKey() && ValidateMemberKey(last) ? last.GetValue() : kLastTable;
  std::uint64_t value = start;
  HBFile* const file = GetFileUser().GetMainFile();
  DBError error;
  do {
    value = value >= kLastTable ? kFirstTable + 1 : value + 1;
    key = HBSerialKey<7>(value);
    if (value == start) error = kErrorTooManyTables;
  } while (error == 0 && (MemberExists(key) || isLeaving(key) || HasRules(file, key) || HasData(file, key)));
  data.Put(KSerNum, key);
  return error;
}

DBError DBTableCatalog::Validate(InteractiveErrorHandler* handler) {
  if (!GetSchemaPtr() || !IsOpen()) return 0;
  for (HBSerialKey<7> const& key : GetChangedMembers(true)) {
    DBFieldCatalog& fields = GetSchemaPtr()->GetFieldCatalog(key);
    if (fields.IsOpen()) fields.Abort();
    if (DBError const error = fields.GrabTableLock(handler); error != 0) return error;
  }
  return 0;
}

DBError DBTableCatalog::DoCommitProcessing(InteractiveErrorHandler* handler) {
  if (!GetSchemaPtr()) return kNoSchema;
  if (DBError const error = Validate(handler); error != 0) return error;
  DBFileUser& fileUser = GetFileUser();
  for (HBSerialKey<7> const& key : GetChangedMembers(false)) {
    DBFieldCatalog& fields = GetSchemaPtr()->GetFieldCatalog(key);
    if (fields.IsOpen() || fields.Exists()) continue;
    if (DBError const error = fields.Create(); error != 0) return error;
  }

  // All locks before the first record goes, so that nothing is lost when somebody works in one of the tables.
  for (HBSerialKey<7> const& key : GetChangedMembers(true)) {
    GetSchemaPtr()->GetFieldCatalog(key).ReleaseTableLock();
    auto lock = std::make_unique<DBLock>(DBLockUser(fileUser, DBLockMgr::NextTransactionId()),
                                         DBLock::MakePath(fileUser, key), kDBLockXR);
    DBError error = DBDepend::DeleteDependencyTable(GetTableAliasCatalog(), HBSerialKey<5>(key));
    if (error == 0) error = lock->Lock(2);
    if (error != 0) {
      FinishDeletion(false);
      return error == kErrorLockConflict ? DBLockError::WithCode(error, 303) : error;
    }
    mDeleted.emplace_back(key, std::move(lock));
  }
  if (mDeleted.empty() || fileUser.GetHost()) return 0;
  std::vector<HBSerialKey<5>> tables;
  for (auto const& [key, lock] : mDeleted) tables.emplace_back(key);
  DBError const error = CheckRoomToDelete(*fileUser.GetMainFile(), tables);
  if (error != 0) FinishDeletion(false);
  return error;
}

DBError DBTableCatalog::Commit(bool abortOnError, InteractiveErrorHandler* handler) {
  DBError const error = DBSchemaCatalog::Commit(abortOnError, handler);
  FinishDeletion(false);
  return error;
}

// The records of deleted tables go with their entries, as one change of the file. What others may hold is taken
// before it.
DBError DBTableCatalog::StoreCommitted() {
  if (mDeleted.empty()) return DBSchemaCatalog::StoreCommitted();
  if (GetLock()->GetLock()) {
    DBError const error = GetLock()->Upgrade(GetFileUser().GetMainFile(), GetPatience(GetFileUser()));
    if (error != 0) return error;
  }
  HoldDeletedLists();
  DBFile::SchemaChange change(GetFileUser().GetMainFile());
  DBError error = PutInPlace(false);
  if (error == 0) FinishDeletion(true);
  if (DBError const closed = change.End(error.GetCode()); error == 0) error = closed;
  if (error == 0) LetGo(false);
  return error;
}

void DBTableCatalog::DeleteData(DBFileUser& fileUser, HBSerialKey<5> const& table) {
  if (DBHost* const host = fileUser.GetHost()) return host->NoteEdited(fileUser, table);
  HBPosition(fileUser.GetMainFile(), table).Delete(KGlobal);  // whose pictures would stay
  // Reads the last number of a record while it is there.
  DBTableFacts& facts = fileUser.GetMainFile()->GetTableFacts(table);
  static_cast<void>(facts.TakeRowIds(fileUser.GetMainFile(), table, 0));
  // Who has never used the table gets no proxy for it any more.
  DBTableProxy* const used = fileUser.FindTableProxy(table);
  used ? used->DeleteAllRows() : DBTableProxy(fileUser, table).DeleteAllRows();
  // The list of all records is one for all sessions, and would come back. Whoever has the file has taken the list before that.
  // Its node goes, too: if another table gets the key, the first commit there makes a new one.
  DBRidList& rows = fileUser.GetMainFile()->GetMasterRecList(table);
  rows.Grab();
  rows.Clear();
  rows.Disassociate();
  rows.Release();
  // Its pictures go when nobody has them in his hands any more, and with them their files outside.
  HBPosition node;
  HBKey<255> key;
  std::vector<HBKey<30>> parts;
  for (bool more = node.GetAnchor(fileUser.GetMainFile(), table);
       more && node.GetNext(key) != HBPosition::kNoNode;)
    parts.emplace_back(key);
  bool const hasLibrary = std::erase(parts, HBKey<30>(KLibrary)) != 0;
  for (HBKey<30> const& part : parts) node.Delete(part);
  if (!hasLibrary) HBPosition(fileUser.GetMainFile(), KNull).Delete(table);
  facts.Forget();
}

// A host deletes the records himself. And whoever waits for his turn to edit a copy must not keep what the one before him needs.
void DBTableCatalog::HoldDeletedLists() {
  if (GetFileUser().GetHost()) return;
  for (auto const& [key, lock] : mDeleted)
    GetFileUser().GetMainFile()->GetMasterRecList(HBSerialKey<5>(key)).Grab();
  mHoldsDeletedLists = true;
}

void DBTableCatalog::FinishDeletion(bool committed) {
  DBFileUser& fileUser = GetFileUser();
  for (auto const& [key, lock] : mDeleted) {
    if (committed) DeleteData(fileUser, HBSerialKey<5>(key));
    if (mHoldsDeletedLists) fileUser.GetMainFile()->GetMasterRecList(HBSerialKey<5>(key)).Release();
  }
  mHoldsDeletedLists = false;
  // A host is asked to unlock them, and so is the application, which may need the file.
  if (committed) return;
  for (auto const& [key, lock] : std::exchange(mDeleted, {})) static_cast<void>(lock->Unlock(0));
}

}  // namespace Velmar
