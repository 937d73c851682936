#include "DBValueList.h"

#include <set>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/valuelists/CopiedValues.h"
#include "vaultine/valuelists/ListRights.h"

namespace Velmar {

// Below the node of a value list:
//   02  definition: type 1 · options 2 · first field · second field · key of the start table · key of the file
//       reference · key of the list there · separator · sort order, unless it is empty
//   03  typed values, one text
//   04  for each file of another language from which it was copied: its formats, and the typed values of then
//   10  name
// Keys begin with the byte of their length, and 02 01 00 stands for none. A list of typed values without any
// of this begins with 00 00 00. The catalog's data keep the lists by kind and name:
//   06 / 00 type N   N is the collation key of the name in English

DBValueList::DBValueList(DBValueListCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBValueList::DBValueList(DBFileUser const& fileUser, HBAbstractKey const& key)
    : DBValueList(fileUser.GetValueListCatalog(), key) {}

void DBValueList::ClearCachedData() {
  mIsLoaded = false;
  DBCatalogMember::ClearCachedData();
}

// --- Who may do what ---------------------------------------------------------------------------------------

namespace {

DBAccessLevel GetLevel(DBValueList const& list) {
  return static_cast<DBValueListCatalog&>(list.GetParentCatalog()).GetValueListAccess(list.GetKey());
}

}  // namespace

DBError DBValueList::Create(HBAbstractKey const* key) {
  if (!GetFileUser().HasAccess(DBPrivileges::kCreateValueLists)) return kErrorAccessDenied;
  mChangesOnlyValues = false;
  return DBCatalogMember::Create(key);
}

DBError DBValueList::Duplicate(DBCatalogMember const& source) {
  // Whoever copies a list that is hidden from him would see it.
  if (GetLevel(static_cast<DBValueList const&>(source)) == DBAccessLevel::kNone) return kErrorAccessDenied;
  if (DBError const error = DBCatalogMember::Duplicate(source); error != 0) return error;
  Locale const from = source.GetFileUser().GetLocale();
  HBPosition position;
  if (!from.Equivalent(GetFileUser().GetLocale()) && BeginWrite(position)) CopiedValues::Note(position, from);
  return 0;
}

DBError DBValueList::Open(bool ignoreCheckOut) {
  if (!IsNew() && GetLevel(*this) != DBAccessLevel::kReadWrite) return kErrorAccessDenied;
  DBError const error = DBCatalogMember::Open(ignoreCheckOut);
  if (error == 0) mChangesOnlyValues = false;
  return error;
}

DBError DBValueList::OpenCustomListEdit() {
  DBAccessLevel const level = GetLevel(*this);
  if (level == DBAccessLevel::kNone) return kErrorAccessDenied;
  DBError const error = DBCatalogMember::Open(false);
  if (error == 0) mChangesOnlyValues = level != DBAccessLevel::kReadWrite;
  return error;
}

DBError DBValueList::Delete(InteractiveErrorHandler* handler) {
  if (!IsNew() && GetLevel(*this) != DBAccessLevel::kReadWrite) return kErrorAccessDenied;
  return DBCatalogMember::Delete(handler);
}

DBError DBValueList::SetName(unistring const& name) {
  return mChangesOnlyValues ? DBError(kErrorAccessDenied) : DBCatalogMember::SetName(name);
}

DBError DBValueList::ValidateName(unistring const& name) const {
  return CheckMemberName(*this, static_cast<DBValueListCatalog&>(GetParentCatalog()), name);
}

// --- Definition --------------------------------------------------------------------------------------------

// Older lists end behind the second field.
DBValueList::Definition const& DBValueList::GetDefinition() const {
  if (!mIsLoaded) {
    ReadDefinition();
    mIsLoaded = true;  // not before: memory may run short
  }
  return mDefinition;
}

void DBValueList::ReadDefinition() const {
  mDefinition = Definition();
  HBPosition position;
  if (!GetDataPos(position) || !position.NodeExists(KType)) return;
  HBCharIStream bytes(position, KType);
  SwapIStream& stream = bytes;
  Definition read;
  stream.Get(read.type).Get(read.options);
  read.primary.Read(stream);
  read.secondary.Read(stream);
  if (stream.HasFailed()) return;
  mDefinition = read;
  ReadKey(stream, read.startTable);
  ReadKey(stream, read.externalFile);
  ReadKey(stream, read.externalList);
  stream.InternalSCSUExpand(read.separator);
  if (stream.HasFailed()) return;
  mDefinition = read;
  if (!read.sortSpec.Read(stream)) read.sortSpec = DBSortSpec();
  mDefinition.sortSpec = read.sortSpec;
}

void DBValueList::PutDefinition() {
  HBPosition position;
  if (!BeginWrite(position)) return;
  HBCharOStream bytes(position, KType);
  SwapOStream& stream = bytes;
  stream.Put(mDefinition.type).Put(mDefinition.options);
  mDefinition.primary.Write(stream);
  mDefinition.secondary.Write(stream);
  stream.PutKey(mDefinition.startTable.GetKeyString())
      .PutKey(mDefinition.externalFile.GetKeyString())
      .PutKey(mDefinition.externalList.GetKeyString())
      .InternalSCSUCompress(mDefinition.separator);
  if (!mDefinition.sortSpec.IsEmpty()) mDefinition.sortSpec.Write(stream);
}

void DBValueList::SetExternal(HBSerialKey<7> const& file, HBSerialKey<7> const& list) {
  Change([&](Definition& definition) {
    definition.type = kExternalList;
    definition.externalFile = file;
    definition.externalList = list;
  });
}

bool DBValueList::GetCustomListData(Text& values) const {
  HBPosition position;
  if (!GetDataPos(position)) return false;
  DBData data(GetFileUser(), &values, kDataText);
  return data.ReadText(position, KTypedValues, DBData::kAllParts) == 0;
}

void DBValueList::SetCustomListData(Text const& values) {
  HBPosition position;
  if (!BeginWrite(position)) return;
  CopiedValues::KeepOnly(position, values);
  if (values.IsEmpty()) {
    position.Delete(KTypedValues);
    return;
  }
  DBData data;
  static_cast<void>(data.SetAsText(values, &GetFileUser()));
  data.WriteText(position, KTypedValues);
}

// --- Questions ---------------------------------------------------------------------------------------------

DBError DBValueList::ResolveExternalValueList(DBValueList const& list, std::shared_ptr<DBFileUser>& fileUser,
                                              HBSerialKey<7>& key) {
  std::set<std::pair<std::int32_t, HBSerialKey<7>>> visited{
      {list.GetFileUser().GetSerialNumber(), list.GetKey()}};
  fileUser = list.GetFileUser().weak_from_this().lock();
  Definition next = list.GetDefinition();
  for (;;) {
    std::shared_ptr<DBFileUser> const from = fileUser;
    DBFileUser& here = from ? *from : list.GetFileUser();
    if (DBError const error = here.GetReferencedFileUser(next.externalFile, fileUser); error != 0)
      return error;
    if (!fileUser) return kErrorFileClosed;
    if (!fileUser->IsOpen()) return fileUser->WhyClosed();
    key = next.externalList;
    if (!visited.emplace(fileUser->GetSerialNumber(), key).second) return kErrorListRefersToItself;
    DBValueList const found(*fileUser, key);
    if (!found.Exists()) return fileUser->HasFile() ? DBError(kErrorNoValueList) : fileUser->WhyClosed();
    if (found.GetType() != kExternalList) return 0;
    next = found.GetDefinition();
  }
}

DBError DBValueList::CycleCheck(DBValueList const& list) {
  if (list.GetType() > kExternalList) return -1;
  std::shared_ptr<DBFileUser> fileUser;
  HBSerialKey<7> key;
  return list.GetType() == kExternalList ? ResolveExternalValueList(list, fileUser, key) : DBError();
}

bool DBValueList::IsCustomList() const {
  if (GetType() != kExternalList) return GetType() == kCustomValues;
  std::shared_ptr<DBFileUser> fileUser;
  HBSerialKey<7> key;
  return ResolveExternalValueList(*this, fileUser, key) == 0 &&
         DBValueList(*fileUser, key).GetType() == kCustomValues;
}

bool DBValueList::HasSecondaryField(DBValueList const& list, std::uint16_t mask) {
  if (list.GetType() == kExternalList) {
    std::shared_ptr<DBFileUser> fileUser;
    HBSerialKey<7> key;
    return ResolveExternalValueList(list, fileUser, key) == 0 &&
           HasSecondaryField(DBValueList(*fileUser, key), mask);
  }
  return list.GetType() == kFieldValues && list.GetSecondaryFieldSpec().HasSpec() &&
         (mask == 0 || (list.GetOptions() & mask) != 0);
}

bool DBValueList::SupportsAutoComplete() const {
  if (GetType() != kFieldValues) return GetType() == kCustomValues;
  if (GetOptions() & (kShowOnlySecondary | kSortBySecondary)) return false;
  DBField const field(GetFileUser().GetTableProxy(GetPrimaryFieldSpec().GetTableKey()).GetFieldCatalog(),
                      GetPrimaryFieldSpec().GetFieldKey());
  return (field.GetDataType() == kDataText && field.IsIndexable()) ||
         (field.IsShadow() && !field.HasOptions(DBField::kEngineField));
}

// --- Catalog -----------------------------------------------------------------------------------------------

bool M_DBValueListTypeList::Update(DBCatalogMember& member, bool deleting) {
  HBKey<255> name;
  name.SetTextKeyValue(member.GetName(), Locale::kEnglish, 208);
  HBKey<255> ordered{HBInt16Key(static_cast<DBValueList const&>(member).GetType())};
  ordered.ConjoinData((name.IsEmpty() ? HBKey<255>(KUnknown) : name).GetKeyString() + 1);
  return MoveTo(member, deleting, ordered);
}

DBValueListCatalog::DBValueListCatalog(DBFileUser& fileUser)
    : DBCatalog(fileUser, KValueLists, KValueLists, kPreloadAllMembers | kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)),
      M_DBValueListTypeList(static_cast<DBCatalog&>(*this)) {}

// Whoever has asked for related records meanwhile has them in the order of a list as the edit had it.
void DBValueListCatalog::Abort() {
  bool const wasEdited = !GetChangedMembers(false).empty() || !GetChangedMembers(true).empty();
  DBCatalog::Abort();
  if (wasEdited) GetFileUser().NotifyCatalogChange(KValueLists, false);
}

// Who may only see a list may change its typed values. Fields are checked by all values of a list, whoever enters something: so nobody makes
// one of what is hidden from him.
DBError DBValueListCatalog::MayStore(DBCatalogMember const* member, bool deleting) {
  bool isAllowed = true;
  if (!member) {
    isAllowed = AnyValueListEditable();  // the orders of all lists, and whether they are checked out
  } else {
    auto const& list = static_cast<DBValueList const&>(*member);
    DBValueListCatalog stored(GetFileUser());
    auto const changesOnly = [&](std::initializer_list<HBKey<2>> values) {
      return ChangesOnly(DBValueList(stored, list.GetKey()), list, values);
    };
    DBAccessLevel const level = GetValueListAccess(list.GetKey());
    bool const mayDefine = list.IsNew() ? GetFileUser().HasAccess(DBPrivileges::kCreateValueLists)
                                        : level == DBAccessLevel::kReadWrite;
    isAllowed = mayDefine ? deleting || GetFileUser().HasGlobalAccess() ||
                                changesOnly({KTypedValues, KCopiedValues, KName}) || SeesAllValues(list)
                          : level == DBAccessLevel::kReadOnly && !deleting &&
                                changesOnly({KTypedValues, KCopiedValues});
  }
  return isAllowed ? 0 : kErrorAccessDenied;
}

DBAccessLevel DBValueListCatalog::GetValueListAccess(HBAbstractKey const& key) const {
  if (GetFileUser().HasGlobalAccess()) return DBAccessLevel::kReadWrite;
  DBPrivileges const* const privileges = GetFileUser().GetPrivileges();
  return privileges ? GetPrivileges(*privileges, key) : DBAccessLevel::kNone;
}

bool DBValueListCatalog::AnyValueListEditable() const {
  DBPrivileges const* const privileges = GetFileUser().GetPrivileges();
  return GetFileUser().HasAccess(DBPrivileges::kCreateValueLists) ||
         (privileges && privileges->GetMaxApplicationAccess(KValueLists, 0) == DBAccessLevel::kReadWrite);
}

namespace {

// Value lists use the first of the four levels that a privilege set keeps for every kind of objects.
DBPrivileges::AccessQuad MakeQuad(DBAccessLevel level) noexcept {
  return {level, DBAccessLevel::kNone, DBAccessLevel::kNone, DBAccessLevel::kReadWrite};
}

}  // namespace

DBAccessLevel DBValueListCatalog::GetDefaultPrivileges(DBPrivileges const& set) {
  return set.GetDefaultApplicationAccess(KValueLists)[0];
}
void DBValueListCatalog::SetDefaultPrivileges(DBPrivileges& set, DBAccessLevel level) {
  set.SetDefaultApplicationAccess(KValueLists, MakeQuad(level));
}
DBAccessLevel DBValueListCatalog::GetPrivileges(DBPrivileges const& set, HBAbstractKey const& list) {
  return set.GetApplicationAccess(KValueLists, list)[0];
}
void DBValueListCatalog::SetPrivileges(DBPrivileges& set, HBAbstractKey const& list, DBAccessLevel level) {
  set.SetApplicationAccess(KValueLists, list, MakeQuad(level));
}
void DBValueListCatalog::ResetPrivileges(DBPrivileges& set, HBAbstractKey const& list) {
  set.ResetApplicationAccess(KValueLists, list);
}
void DBValueListCatalog::ResetAllPrivileges(DBPrivileges& set) { set.ResetAllApplicationAccess(KValueLists); }
bool DBValueListCatalog::AllPrivilegesDefaulted(DBPrivileges const& set) {
  return set.AllApplicationAccessDefaulted(KValueLists);
}

bool DBValueList::DoRecover(Task& task, RecoverInfo& info) {
  bool const repaired = DBCatalogMember::DoRecover(task, info);
  return RecoverName(info, static_cast<DBValueListCatalog&>(GetParentCatalog())) || repaired;
}

}  // namespace Velmar
