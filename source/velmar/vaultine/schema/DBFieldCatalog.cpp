#include "DBFieldCatalog.h"

#include <cstdint>
#include <string>

#include "DBFileUser.h"
#include "DBSessionInfo.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "support/Application.h"
#include "support/Collation.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RCSerialize.h"

namespace Velmar {

// A field catalog lies under the key of its table, and the catalog's data hold one more list:
//   80 01 . 03 . 01 . FD . F    what is left to be done in the records for field F, 4 bytes big-endian

namespace {

// Fields of the engine in an external table come after its columns.
constexpr std::uint64_t kLastForeignColumn = 8320;

HBKey<15> CatalogPath(HBAbstractKey const& table) {
  HBKey<15> path(table);
  path.Append(KCatalog);
  return path;
}

}  // namespace

DBFieldCatalog::DBFieldCatalog(DBFileUser& fileUser, HBAbstractKey const& table, bool isForeign)
    : DBSchemaCatalog(fileUser, table, CatalogPath(table)),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)),
      M_DBFieldTypeList(static_cast<DBCatalog&>(*this)),
      mIsForeign(isForeign) {
  if (IsTempTableKey(table)) SetAccessMode(kAccessPrivate);
}

DBFieldCatalog::~DBFieldCatalog() { ReleaseTableLock(); }

bool DBFieldCatalog::HasAccessToMember(HBAbstractKey const& key) const {
  DBFileUser& fileUser = GetFileUser();
  return fileUser.HasGlobalAccess() ||
         fileUser.GetFieldAccess(GetTableKey(), HBSerialKey<5>(key)) != DBField::kNoAccess;
}

void DBFieldCatalog::ClearCachedData() {
  {
    std::lock_guard const lock(mDefinitionsMutex);
    mDefinitions.clear();
    mIndexedFields.reset();
    mNumberedFields.reset();
    ForgetProperties();
  }
  DBSchemaCatalog::ClearCachedData();
}

void DBFieldCatalog::ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) {
  {
    std::lock_guard const lock(mDefinitionsMutex);
    mDefinitions.erase(HBSerialKey<7>(key));
    mIndexedFields.reset();
    mNumberedFields.reset();
    ForgetProperties();
  }
  DBSchemaCatalog::ClearCachedData(key, spare);
}

// --- Editing -----------------------------------------------------------------------------------------------

// A host doesn't tell which serial numbers he gives out, and whoever edits a field sends the next one, too. While the fields are
// open he gives out none.
static DBError FetchSerialNumbers(DBFieldCatalog& catalog) {
  DBFileUser& fileUser = catalog.GetFileUser();
  DBMemberTypedIterator<DBField> fields(catalog, DBCatalog::kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    if (!field->HasAnyOfOptions(DBField::kEnterSerial | DBField::kEnterSerialOnCommit)) continue;
    HBSerialKey<5> const key(field->GetKey());
    unistring next;
    DBError const error =
        RCSerialize::NextSerialValue(fileUser, catalog.GetTableKey(), key, next, 0, RCSerialize::kRead);
    if (error != 0) return error;
    if (next == field->GetNextSerialValue()) continue;
    HBKey<30> path(catalog.GetCatalogKeyPath());
    path.Append(KItems, key);
    DBFile::SchemaChange const change(fileUser.GetMainFile(), false);
    HBPosition(fileUser.GetMainFile(), path).Put(KSerialValue, next);
  }
  return 0;
}

DBError DBFieldCatalog::Open(bool force) {
  bool const wasOpen = IsOpen();
  DBError error = DBSchemaCatalog::Open(force);
  if (error != 0 || wasOpen || GetAccessMode() != kAccessNormal) return error;
  // Others may have deleted the table before this edit began, and its commit would drop these fields. One that is new isn't there yet.
  DBTableCatalog& tables = GetTableCatalog();
  if (!tables.TableExists(GetKey()) && !tables.HasNewOpenMembers(&GetKey())) error = kErrorNoTable;
  if (error == 0 && GetFileUser().IsRemote()) error = FetchSerialNumbers(*this);
  if (error != 0) Abort();
  return error;
}

DBError DBFieldCatalog::Create() {
  if (DBError const error = DBSchemaCatalog::Create(); error != 0) return error;
  HBSerialKey<7> last(kLastForeignColumn);
  if (mIsForeign) static_cast<void>(GenerateMemberKey(last));
  return 0;
}

DBError DBFieldCatalog::Validate(InteractiveErrorHandler* handler) {
  return IsOpen() && HasDeferredItems(kNeedsTableLock | kTakeMarksOff) ? GrabTableLock(handler) : DBError();
}

DBError DBFieldCatalog::GrabTableLock(InteractiveErrorHandler* handler) {
  AccessMode const mode = GetAccessMode();
  if (mHasTableLock || mode == kAccessTemporary || mode == kAccessPrivate) return 0;
  DBRecordContext::Get().LetChange();
  HBKey<15> path(GetKey());
  path.Append(KItems);
  DBFileUser const& fileUser = GetFileUser();
  DBLockUser const user(fileUser, 0);
  DBLockPathPtr const place = DBLock::MakePath(fileUser, path);
  DBLock lock(user, place, kDBLockW);
  DBError error = lock.Lock(2);
  if (error == kErrorLockConflict && handler) {
    // One at a time asks its user whether to try again.
    DBLock turn(user, place, kDBLockRR);
    if (turn.Lock(0) == 0) {
      while (error != 0) {
        DBError answer = error;
        if (!AskApplication([&] { return handler->Process(answer), true; })) answer = 0;
        if (answer != kErrorRetry) {
          // Others still work in the table, whether or not its user minds.
          if (answer != 0) error = answer;
          break;
        }
        error = lock.Lock(0);
      }
      static_cast<void>(turn.Unlock(0));
    }
  }
  mHasTableLock = error == 0;
  return error == kErrorLockConflict ? DBLockError::WithCode(error, kErrorSchemaInUse) : error;
}

void DBFieldCatalog::ReleaseTableLock() {
  if (!std::exchange(mHasTableLock, false)) return;
  HBKey<15> path(GetKey());
  path.Append(KItems);
  DBFileUser const& fileUser = GetFileUser();
  static_cast<void>(DBLockMgr::Get().Unlock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, path),
                                            kDBLockAny, 0, DBMesgAddr::sNoAddress));
}

DBError DBFieldCatalog::Commit(bool abortOnError, InteractiveErrorHandler* handler) {
  if (!IsOpen()) return 0;
  if (DBError const error = DBSchemaCatalog::Commit(abortOnError, handler); error != 0) {
    ReleaseTableLock();
    return error;
  }
  return ApplyDeferred();
}

DBError DBFieldCatalog::ApplyDeferred() {
  if (GetAccessMode() == kAccessPrivate) {
    ReleaseTableLock();
    return 0;
  }
  DBError const error = DBRecordContext::Get().ApplySchemaChanges(GetFileUser(), GetTableKey(), false);
  return error == kErrorCancelled ? DBError() : error;  // an index: whoever needs it builds it
}

void DBFieldCatalog::Abort() {
  ReleaseTableLock();
  DBSchemaCatalog::Abort();
}

bool DBFieldCatalog::UpdateCatalog(DBCatalogMember& member, bool deleting) {
  auto& field = static_cast<DBField&>(member);
  if (!(GetDeferredOps(field) & kUpdateDependencies)) return false;
  DBDepend::UpdateDependencies(field, deleting);
  ForgetProperties();
  return true;
}

static std::string ReadSummary(HBPosition& node) {
  std::string bytes(UINT8_MAX, '\0');
  std::uint32_t size = 0;
  node.Get(KSummary, bytes.data(), size, UINT8_MAX);
  bytes.resize(size);
  return bytes;
}

// Summaries have the type that follows from their field.
DBError DBFieldCatalog::UpdateDependents(DBField const& changed) {
  DBField const stored(*this, changed.GetKey());
  if (changed.IsNew() || stored.GetDataType() == changed.GetDataType()) return 0;
  DBMemberTypedIterator<DBField> fields(*this, kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField* const summaryField = fields.GetNext()) {
    DBField::SummaryDef summary;
    if (!summaryField->GetSummaryDef(summary)) continue;
    DBError error;
    if (summary.field.GetTableKey() == KUnknown && summary.field.GetFieldKey() == changed.GetKey()) {
      error = summary.ValidateSummarizedField(changed);
      DBDataType const type = summary.GetResultType(changed.GetDataType());
      if (error == 0 && type != summaryField->GetDataType() && !summaryField->IsCheckedOut()) {
        HBPosition node;
        std::string const former = summaryField->GetDataPos(node) ? ReadSummary(node) : std::string();
        error = ChangeInEdit(*summaryField, GetRoot(), [&](HBPosition& copy) {
          DBField::FieldDefinition definition;
          definition.Read(copy);
          // The application may be making something else of it.
          if (definition.fieldType != DBField::kSummary || ReadSummary(copy) != former) return;
          definition.dataType = static_cast<std::uint8_t>(type);
          definition.Write(copy);
        });
      }
    } else if (summary.NeedsAuxField() && summary.auxiliary.GetFieldKey() == changed.GetKey() &&
               (summary.auxiliary.GetTableKey() == KUnknown ||
                &GetFieldCatalog(summary.auxiliary.GetTableKey()) == this)) {
      error = summary.ValidateAuxField(changed);
    }
    if (error != 0) return ErrorString(kErrorTypeIsSummarized, summaryField->GetName());
  }
  return 0;
}

DBError DBFieldCatalog::StripAllCalculationText() {
  DBMemberTypedIterator<DBField> fields(*this, kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField* const field = fields.GetNext()) {
    if (DBError const error = field->Open(true); error != 0) return error;
    field->StripAllCalculationText();
    if (DBError const error = field->Commit(true, nullptr); error != 0) return error;
  }
  return 0;
}

// --- What records ask --------------------------------------------------------------------------------------

// The upper half of the word counts the changes of the fields, so that what was read before one is not
// remembered behind it.
void DBFieldCatalog::ForgetProperties() const noexcept {
  std::uint32_t word = mProperties.load(std::memory_order_relaxed);
  while (!mProperties.compare_exchange_weak(word, (word | 0xFFFF) + 1, std::memory_order_release)) {
  }
}

void DBFieldCatalog::Remember(std::uint32_t asked, std::uint32_t bits) const noexcept {
  std::uint32_t word = asked;
  while (word >> 16 == asked >> 16 &&
         !mProperties.compare_exchange_weak(word, word | bits, std::memory_order_release)) {
  }
}

std::vector<HBSerialKey<5>> DBFieldCatalog::FindFields(std::uint32_t options, KnownFields& known) const {
  std::uint32_t const asked = mProperties.load(std::memory_order_acquire);
  {
    std::lock_guard const lock(mDefinitionsMutex);
    if (known) return *known;
  }
  std::vector<HBSerialKey<5>> found;
  DBMemberTypedIterator<DBField> fields(const_cast<DBFieldCatalog&>(*this), kByKey);
  fields.SetIgnorePrivileges(true);
  while (DBField const* const field = fields.GetNext()) {
    if (field->HasAnyOfOptions(options)) found.emplace_back(field->GetKey());
  }
  std::lock_guard const lock(mDefinitionsMutex);
  if (mProperties.load(std::memory_order_relaxed) >> 16 == asked >> 16) known = found;
  return found;
}

bool DBFieldCatalog::Test(std::uint32_t properties) const {
  constexpr std::uint32_t kKnown = 0x001;
  std::uint32_t known = mProperties.load(std::memory_order_acquire);
  if (!(known & kKnown)) {
    std::uint32_t const found = ReadProperties() | kKnown;
    Remember(known, found);
    known = found;
  }
  return known & properties;
}

std::uint32_t DBFieldCatalog::ReadProperties() const {
  struct {
    HBKey<3> list;
    std::uint32_t bit;
  } const lists[] = {{KCreation, kHasCreationList},
                     {KCreationPure, kHasCreationPureList},
                     {KModification, kHasModificationList},
                     {KContainer, kHasContainerList},
                     {KRequired, kHasRequiredList}};
  std::uint32_t bits = 0;
  HBPosition position;
  for (auto const& [list, bit] : lists) {
    if (!GetDependencyListPos(position, list)) continue;
    bits |= bit;
    if (bit == kHasRequiredList && position.NodeExists(KBegin)) bits |= kHasRequiredBeginList;
  }
  HBKey<255> key;
  auto& fields = const_cast<DBFieldCatalog&>(*this);
  for (bool more = GetDependencyListPos(position, KSummaryFields);
       more && position.GetNext(key) != HBPosition::kNoNode;) {
    DBField::SummaryDef summary;
    if (DBField(fields, key).GetSummaryDef(summary) && summary.type == DBField::SummaryDef::kList)
      return bits | kHasSummaryDependents;
    HBPosition triggers;
    DBDepend::DBTriggerRec trigger;
    HBKey<255> place;
    for (bool has = GetDependencyListPos(triggers, key); has && trigger.ReadNext(triggers, place);) {
      if (trigger.GetFieldType() == DBField::kSummary) return bits | kHasSummaryDependents;
    }
  }
  return bits;
}

bool DBFieldCatalog::AnyField(std::uint32_t answer, std::uint32_t known, std::uint32_t option) const {
  std::uint32_t const asked = mProperties.load(std::memory_order_acquire);
  std::uint32_t bits = asked;
  if (!(bits & known)) {
    bits = known;
    DBMemberTypedIterator<DBField> fields(const_cast<DBFieldCatalog&>(*this), kByKey);
    fields.SetIgnorePrivileges(true);
    while (DBField const* const field = fields.GetNext()) {
      if (field->HasOptions(option)) bits |= answer;
    }
    Remember(asked, bits);
  }
  return bits & answer;
}

bool DBFieldCatalog::GetDependencyListPos(HBPosition& position, HBAbstractKey const& list) const {
  HBPosition tables;
  HBKey<255> path;
  path.Concat(KDependencies, GetTableKey(), list);
  return GetFileUser().HasFile() && GetTableAliasCatalog().GetDataPos(tables) &&
         position.GetAnchor(tables, path);
}

std::uint32_t DBFieldCatalog::GetDependencyListVersion(DBFileUser const& fileUser,
                                                       HBSerialKey<5> const& table) {
  if (!fileUser.IsLocal()) return 0;
  HBKey<30> path;
  path.Concat(KTableAliasCatalog, KIndex, KDependencies, table);
  HBPosition lists;
  return lists.GetAnchor(fileUser.GetMainFile(), path) ? DBDepend::ReadVersion(lists) : 0;
}

DBError DBFieldCatalog::RebuildDependencyLists(DBFileUser& fileUser) {
  DBSessionInfo::FullAccess const access(fileUser);
  DBSchema schema(fileUser);
  if (schema.GetTableAliasCatalog().Open() == 0) static_cast<void>(schema.Commit(nullptr));
  return 0;
}

// A copy for another language lets its fields follow the file.
void DBFieldCatalog::SetupClone(HBPosition const& position, HBAbstractKey const& catalogPath,
                                Locale::Type language) {
  HBKey<255> path(catalogPath);
  path.Append(KItems);
  HBPosition fields;
  if (!fields.GetAnchor(position, path)) return;
  HBKey<255> key;
  while (fields.GetNext(key) != HBPosition::kNoNode) {
    HBPosition field;
    DBField::FieldDefinition definition;
    if (!field.GetAnchor(fields, key) || !definition.Read(field) || definition.indexLanguage == 0 ||
        definition.indexLanguage != static_cast<std::uint32_t>(language)) {
      continue;
    }
    definition.indexLanguage = 0;
    definition.Write(field);
  }
}

// --- What is left to be done in the records ----------------------------------------------------------------

std::uint32_t DBFieldCatalog::GetDeferredOps(DBField const& field) const {
  HBPosition list;
  std::uint32_t operations = 0;
  if (GetDataPos(list, KDeferred, false)) list.GetSwapped(field.GetKey(), operations);
  return operations;
}

void DBFieldCatalog::PutDeferredOps(DBField const& field, std::uint32_t operations) {
  HBPosition list;
  if (!IsOpen() || !GetDataPos(list, KDeferred, true)) return;
  if (operations == 0) {
    list.Delete(field.GetKey());
  } else {
    list.PutSwapped(field.GetKey(), operations);
  }
}

bool DBFieldCatalog::HasDeferredItems(std::uint32_t operations) const {
  HBPosition list;
  HBKey<255> key;
  std::uint32_t deferred = 0;
  if (!GetDataPos(list, KDeferred, false)) return false;
  while (list.GetNextSwapped(key, deferred)) {
    if (deferred & operations) return true;
  }
  return false;
}

void DBFieldCatalog::ClearDeferred() {
  HBPosition data;
  if (GetDataPos(data)) data.Delete(KDeferred);
}

DBError DBFieldCatalog::ApplySchemaChanges(DBTableProxy& table) {
  DBError const error =
      DBRecordContext::Get().ApplySchemaChanges(table.GetFileUser(), table.GetTableKey(), true);
  return error == kErrorLockConflict ? DBError() : error;
}

// --- The order of kinds ------------------------------------------------------------------------------------

// One sub-key: field type × 256 + data type × 4 + 1 for a global field, in 2 bytes, then the sort key of the
// name.
bool M_DBFieldTypeList::Update(DBCatalogMember& member, bool deleting) {
  auto const& field = static_cast<DBField const&>(member);
  HBKey<255> name;
  name.SetTextKeyValue(field.GetName(), Locale::kEnglish, 208);
  auto const kind = static_cast<std::uint16_t>(field.GetFieldType() << 8 | field.GetDataType() << 2 |
                                               (field.HasOptions(DBField::kGlobal) ? 1 : 0));
  HBKey<255> ordered{HBInt16Key(kind)};
  if (name.IsEmpty()) {
    ordered.ConjoinData(HBKey<2>(0).GetKeyString() + 1);
  } else {
    ordered.ConjoinData(name.GetKeyString() + 1);
  }
  return MoveTo(member, deleting, ordered);
}

}  // namespace Velmar
