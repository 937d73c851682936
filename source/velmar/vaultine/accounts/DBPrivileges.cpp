#include "DBPrivileges.h"

#include <algorithm>
#include <set>
#include <utility>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "support/Digest.h"
#include "vaultine/accounts/AccountTexts.h"
#include "vaultine/accounts/ObjectRights.h"
#include "vaultine/accounts/Tampering.h"
#include "vaultine/catalog/DBCatalogList.h"
#include "vaultine/catalog/MemberChange.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// Below the node of a privilege set; DBAccess.cpp describes what is marked with a star:
//   02               levels * of all tables without a rule of their own
//   03               description
//   04               digest, 16 bytes
//   05 / T           rule * of table T
//   05 / T / 05 / F  access to its field F, 1 byte
//   09 / K, 09 / KO  access to objects of kind K and to object O of this kind: two bits for each element,
//                    the first lowest
//   0A               options of the file, 2 bytes, with bits 13 and 14 inverted
//   0C               days until passwords expire, 2 bytes
//   0D               least length of a password, 2 bytes
//   10               name
// In the read-only set 0A holds 03 04 for the options 0x6304, and 09 / 04 holds DE for layouts: 2, 3, 1, 3.

namespace {

constexpr HBKey<2> KApplicationAccess(0x09);
constexpr HBKey<2> KFileOptions(0x0A);
constexpr HBKey<2> KPasswordExpiration(0x0C);
constexpr HBKey<2> KMinPasswordLength(0x0D);
constexpr DBAccess::Selector kSelectors[] = {DBAccess::kCreate, DBAccess::kView, DBAccess::kEdit,
                                             DBAccess::kDelete};
constexpr DBPrivileges::AccessQuad kNoObjects = {DBAccessLevel::kNone, DBAccessLevel::kNone,
                                                 DBAccessLevel::kNone, DBAccessLevel::kReadWrite};
constexpr unsigned char kNoObjectsByte = 0xD5;

// Whoever may create objects of a kind may change new ones.
struct Creation {
  DBPrivileges::FileOptions option;
  HBKey<2> const& kind;
};
constexpr Creation kCreations[] = {{DBPrivileges::kCreateValueLists, KValueLists},
                                   {DBPrivileges::kCreateScripts, KScriptDefs},
                                   {DBPrivileges::kCreateLayouts, KLayoutDefs}};

struct BuiltInTexts {
  std::uint32_t name;
  std::uint32_t description;
  char16_t const* english;
};
BuiltInTexts const* FindBuiltIn(HBAbstractKey const& key) noexcept {
  static constexpr BuiltInTexts texts[] = {
      {121, 122, u"[Full Access]"}, {123, 124, u"[Data Entry Only]"}, {125, 126, u"[Read-Only Access]"}};
  return key.Length() == 2 && key[2] >= 1 && key[2] <= 3 ? &texts[key[2] - 1] : nullptr;
}

HBKey<30> TablePath(HBSerialKey<5> const& table) noexcept {
  HBKey<30> path;
  path.Concat(KItems, table);
  return path;
}

// An occurrence stands for its table, whose key all ask for who are to heed the rule. Another file's table has none here.
HBSerialKey<5> GetRuledTable(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  if (!IsAliasTableKey(table)) return table;
  DBTableAlias const alias(fileUser.GetTableAliasCatalog(), table);
  bool const isElsewhere = !alias.Exists() || (alias.IsExternalTable() && !alias.IsForeignTable(true));
  return isElsewhere ? table : alias.GetBaseTableKey();
}

DBPrivileges::AccessQuad Unpack(unsigned char byte) noexcept {
  DBPrivileges::AccessQuad access;
  for (unsigned i = 0; i < access.size(); ++i) access[i] = static_cast<DBAccessLevel>(byte >> 2 * i & 3);
  return access;
}

unsigned char Pack(DBPrivileges::AccessQuad const& access) noexcept {
  unsigned byte = 0;
  for (unsigned i = 0; i < access.size(); ++i) byte |= (static_cast<unsigned>(access[i]) & 3) << 2 * i;
  return static_cast<unsigned char>(byte);
}

bool ReadByte(HBPosition& position, HBAbstractKey const& key, unsigned char& byte) {
  unsigned char bytes[2];
  std::uint32_t length = 0;
  if (position.Get(key, bytes, length, sizeof bytes) == HBPosition::kNoNode || length != 1) return false;
  byte = bytes[0];
  return true;
}

HBKey<30> ObjectKey(HBAbstractKey const& kind, HBAbstractKey const& object) noexcept {
  HBKey<30> key(kind);
  key.Conjoin(object);
  return key;
}

// The objects of a kind that have an entry.
std::vector<HBKey<30>> GetObjectEntries(HBPosition& entries, HBAbstractKey const& kind) {
  std::vector<HBKey<30>> keys;
  HBKey<255> entry(kind);
  entries.Get(kind);
  while (entries.GetNext(entry) != HBPosition::kNoNode && entry.Length() < 30 &&
         std::memcmp(entry.GetKeyString() + 2, kind.GetKeyString() + 2, kind[1]) == 0) {
    keys.emplace_back(entry);
  }
  return keys;
}

// The children of a node.
template <class Key>
std::vector<Key> GetKeys(HBPosition const& parent, HBAbstractKey const& list) {
  std::vector<Key> keys;
  HBPosition position;
  if (!position.GetAnchor(parent, list)) return keys;
  for (HBKey<255> key; position.GetNext(key) != HBPosition::kNoNode;) {
    if (key.Length() <= 5) keys.emplace_back(key);
  }
  return keys;
}

}  // namespace

HBSerialKey<7> const& DBPrivileges::KFullAccess() noexcept {
  static HBSerialKey<7> const key(1);
  return key;
}
HBSerialKey<7> const& DBPrivileges::KDataEntry() noexcept {
  static HBSerialKey<7> const key(2);
  return key;
}
HBSerialKey<7> const& DBPrivileges::KReadOnly() noexcept {
  static HBSerialKey<7> const key(3);
  return key;
}

DBPrivileges::DBPrivileges(DBPrivilegesCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBPrivileges::DBPrivileges(DBFileUser const& fileUser, HBAbstractKey const& key)
    : DBPrivileges(fileUser.GetPrivilegesCatalog(), key) {}

void DBPrivileges::ClearCachedData() {
  DBCatalogMember::ClearCachedData();
  std::lock_guard const lock(mTablesMutex);
  mTables.clear();
}

// --- Names -------------------------------------------------------------------------------------------------

unistring DBPrivileges::GetName() const {
  BuiltInTexts const* const texts = FindBuiltIn(GetKey());
  return texts ? GetAccountText(texts->name, texts->english) : GetMemberData(KName);
}

unistring DBPrivileges::GetNameNonLocalized() const {
  BuiltInTexts const* const texts = FindBuiltIn(GetKey());
  return texts ? unistring(texts->english) : GetMemberData(KName);
}

unistring DBPrivileges::GetDescription() const {
  BuiltInTexts const* const texts = FindBuiltIn(GetKey());
  return texts ? GetAccountText(texts->description, u"") : GetMemberData(KDescription);
}

DBError DBPrivileges::ValidateName(unistring const& name) const {
  return CheckMemberName(*this, static_cast<DBPrivilegesCatalog&>(GetParentCatalog()), name);
}

// --- Options of the file -----------------------------------------------------------------------------------

std::uint16_t DBPrivileges::GetFileOptions() const {
  std::uint16_t stored = 0;
  GetMemberDataSwapped(KFileOptions, stored);
  return static_cast<std::uint16_t>(stored ^ kNormalMenus);
}

void DBPrivileges::SetFileOptions(std::uint16_t options) {
  SetMemberDataSwapped(KFileOptions, static_cast<std::uint16_t>(options ^ kNormalMenus));
}

std::uint16_t DBPrivileges::GetPasswordExpiration() const {
  std::uint16_t days = 0;
  GetMemberDataSwapped(KPasswordExpiration, days);
  return days;
}

std::uint16_t DBPrivileges::GetMinPasswordLength() const {
  std::uint16_t length = 0;
  GetMemberDataSwapped(KMinPasswordLength, length);
  return length;
}

void DBPrivileges::SetPasswordExpiration(std::uint16_t days) {
  SetMemberDataSwapped(KPasswordExpiration, days);
}
void DBPrivileges::SetMinPasswordLength(std::uint16_t length) {
  SetMemberDataSwapped(KMinPasswordLength, length);
}

// --- Tables ------------------------------------------------------------------------------------------------

bool DBPrivileges::GetTablePos(HBPosition& position, HBSerialKey<5> const& table) const {
  return GetDataPos(position, TablePath(GetRuledTable(GetFileUser(), table)), false);
}

// A table that gets its own rule begins with the usual one.
bool DBPrivileges::SetTablePos(HBPosition& position, HBSerialKey<5> const& table) {
  if (!BeginWrite(position)) return false;
  if (GetTablePos(position, table)) return true;
  DBAccess const usual = GetDefaultTableAccess();
  if (!GetDataPos(position, TablePath(GetRuledTable(GetFileUser(), table)), true)) return false;
  usual.Save(position);
  return true;
}

DBAccess DBPrivileges::GetDefaultTableAccess() const {
  DBAccess access;
  if (HBPosition position; GetDataPos(position)) access.Load(position, GetFileUser());
  return access;
}

void DBPrivileges::SetDefaultTableAccess(DBAccess const& access) {
  if (HBPosition position; BeginWrite(position)) access.Save(position);
}

// Every record asks for it. Nobody reads under the mutex: whoever has the file may be about to take that.
DBAccess DBPrivileges::GetTableAccess(HBSerialKey<5> const& table) const {
  if (IsAliasTableKey(table)) {
    HBSerialKey<5> const ruled = GetRuledTable(GetFileUser(), table);
    return IsAliasTableKey(ruled) ? DBAccess() : GetTableAccess(ruled);
  }
  if (IsOpen()) return LoadTableAccess(table);
  std::uint32_t const version = GetFileUser().GetAccessVersion();
  {
    std::lock_guard const lock(mTablesMutex);
    if (std::exchange(mTablesVersion, version) != version) mTables.clear();
    if (auto const found = mTables.find(table); found != mTables.end()) return found->second;
  }
  DBAccess const access = LoadTableAccess(table);
  std::lock_guard const lock(mTablesMutex);
  if (mTablesVersion == version) mTables.emplace(table, access);
  return access;
}

DBAccess DBPrivileges::LoadTableAccess(HBSerialKey<5> const& table) const {
  HBPosition position;
  if (!GetTablePos(position, table)) return GetDefaultTableAccess();
  DBAccess access;
  access.Load(position, GetFileUser());
  return access;
}

void DBPrivileges::SetTableAccess(HBSerialKey<5> const& table, DBAccess const& access) {
  if (HBPosition position; SetTablePos(position, table)) access.Save(position);
}

void DBPrivileges::ResetTableAccess(HBSerialKey<5> const& table) {
  if (HBPosition position; BeginWrite(position))
    position.Delete(TablePath(GetRuledTable(GetFileUser(), table)));
}

void DBPrivileges::ResetAllTableAccess() {
  if (HBPosition position; BeginWrite(position)) position.Delete(KItems);
}

std::vector<HBSerialKey<5>> DBPrivileges::GetTables() const {
  HBPosition position;
  return GetDataPos(position) ? GetKeys<HBSerialKey<5>>(position, KItems) : std::vector<HBSerialKey<5>>();
}

// --- Fields ------------------------------------------------------------------------------------------------

DBAccessLevel DBPrivileges::GetFieldAccess(HBSerialKey<5> const& table, HBAbstractKey const& field) const {
  HBPosition position;
  HBKey<30> path;
  path.Concat(KItems, field);
  unsigned char level = 0;
  if (GetTablePos(position, table) && ReadByte(position, path, level))
    return static_cast<DBAccessLevel>(level);
  return GetTableAccess(table).GetDefaultFieldAccess();
}

void DBPrivileges::SetFieldAccess(HBSerialKey<5> const& table, HBAbstractKey const& field,
                                  DBAccessLevel level) {
  HBPosition position;
  if (!SetTablePos(position, table)) return;
  HBKey<30> path;
  path.Concat(KItems, field);
  position.Put(path, &level, 1);
}

void DBPrivileges::ResetFieldAccess(HBSerialKey<5> const& table, HBAbstractKey const& field) {
  HBPosition position;
  HBKey<30> path;
  path.Concat(KItems, field);
  if (BeginWrite(position) && GetTablePos(position, table)) position.Delete(path);
}

void DBPrivileges::ResetAllFieldAccess(HBSerialKey<5> const& table) {
  HBPosition position;
  if (BeginWrite(position) && GetTablePos(position, table)) position.Delete(KItems);
}

std::vector<HBSerialKey<5>> DBPrivileges::GetFields(HBSerialKey<5> const& table) const {
  HBPosition position;
  return GetTablePos(position, table) ? GetKeys<HBSerialKey<5>>(position, KItems)
                                      : std::vector<HBSerialKey<5>>();
}

// --- Formulas ----------------------------------------------------------------------------------------------

DBError DBPrivileges::GetCalculationText(HBSerialKey<5> const& table, DBAccess::Selector selector,
                                         HBSerialKey<5>& context, Text& text, Locale const& locale) const {
  HBPosition position;
  DBTableAliasCatalog& aliases = GetFileUser().GetTableAliasCatalog();
  text.Reset();
  context = KUnknown;
  DBError error;
  if (GetTablePos(position, table))
    error = DBCalcFormula::Get(position, DBAccess::GetFormulaKey(selector), text, context, &aliases, locale);
  if (context == KUnknown) context = aliases.GetFirstTableAliasKey(GetRuledTable(GetFileUser(), table));
  return error == kErrorMissing ? DBError() : error;
}

DBError DBPrivileges::SetCalculation(HBSerialKey<5> const& table, DBAccess::Selector selector,
                                     HBSerialKey<5> const& context, Text const& text, Locale const& locale) {
  HBPosition position;
  if (!SetTablePos(position, table)) return kErrorNotOpenForChange;
  return DBCalcFormula::Set(position, DBAccess::GetFormulaKey(selector), text, context,
                            &GetFileUser().GetTableAliasCatalog(), locale, 0);
}

bool DBPrivileges::CalculationUsesField(std::vector<HBSerialKey<5>> const& tables,
                                        HBSerialKey<5> const& field) const {
  HBPosition position;
  for (HBSerialKey<5> const& table : GetTables()) {
    if (!GetDataPos(position, TablePath(table), false)) continue;
    for (DBAccess::Selector const selector : kSelectors) {
      if (DBCalcFormula::UsesField(position, DBAccess::GetFormulaKey(selector), tables, field)) return true;
    }
  }
  return false;
}

void DBPrivileges::StripAllCalculationText() {
  HBPosition position;
  if (!BeginWrite(position)) return;
  for (HBSerialKey<5> const& table : GetTables()) {
    if (!GetDataPos(position, TablePath(table), false)) continue;
    for (DBAccess::Selector const selector : kSelectors)
      DBCalcFormula::DeleteTextualPortion(position, DBAccess::GetFormulaKey(selector));
  }
}

// --- Objects of the application ----------------------------------------------------------------------------

DBPrivileges::AccessQuad DBPrivileges::GetDefaultApplicationAccess(HBAbstractKey const& kind) const {
  return GetApplicationAccess(kind, KNull);
}

DBPrivileges::AccessQuad DBPrivileges::GetApplicationAccess(HBAbstractKey const& kind,
                                                            HBAbstractKey const& object) const {
  HBPosition entries;
  unsigned char byte = kNoObjectsByte;
  if (GetDataPos(entries, KApplicationAccess, false) && !ReadByte(entries, ObjectKey(kind, object), byte))
    ReadByte(entries, kind, byte);
  return Unpack(byte);
}

void DBPrivileges::SetDefaultApplicationAccess(HBAbstractKey const& kind, AccessQuad const& access) {
  SetApplicationAccess(kind, KNull, access);
}

void DBPrivileges::SetApplicationAccess(HBAbstractKey const& kind, HBAbstractKey const& object,
                                        AccessQuad const& access) {
  HBPosition entries;
  unsigned char const byte = Pack(access);
  if (BeginWrite(entries) && GetDataPos(entries, KApplicationAccess, true))
    entries.Put(ObjectKey(kind, object), &byte, 1);
}

void DBPrivileges::ResetApplicationAccess(HBAbstractKey const& kind, HBAbstractKey const& object) {
  HBPosition entries;
  if (BeginWrite(entries) && GetDataPos(entries, KApplicationAccess, false))
    entries.Delete(ObjectKey(kind, object));
}

void DBPrivileges::ResetAllApplicationAccess(HBAbstractKey const& kind) {
  HBPosition entries;
  if (!BeginWrite(entries) || !GetDataPos(entries, KApplicationAccess, false)) return;
  for (HBKey<30> const& entry : GetObjectEntries(entries, kind)) entries.Delete(entry);
}

bool DBPrivileges::AllApplicationAccessDefaulted(HBAbstractKey const& kind) const {
  HBPosition entries;
  return !GetDataPos(entries, KApplicationAccess, false) || GetObjectEntries(entries, kind).empty();
}

DBAccessLevel DBPrivileges::GetMaxApplicationAccess(HBAbstractKey const& kind, unsigned element) const {
  if (element >= kNoObjects.size()) return DBAccessLevel{};
  DBAccessLevel most = GetDefaultApplicationAccess(kind)[element];
  HBPosition entries;
  if (!GetDataPos(entries, KApplicationAccess, false)) return most;
  for (HBKey<30> const& entry : GetObjectEntries(entries, kind)) {
    if (most == DBAccessLevel::kReadWrite) break;
    unsigned char byte = kNoObjectsByte;
    ReadByte(entries, entry, byte);
    most = std::max(most, Unpack(byte)[element]);
  }
  return most;
}

// --- Changes -----------------------------------------------------------------------------------------------

DBError DBPrivileges::Open(bool ignoreCheckOut) {
  return !mAllowsBuiltIns && FindBuiltIn(GetKey()) ? kErrorBuiltIn : DBCatalogMember::Open(ignoreCheckOut);
}

DBError DBPrivileges::Delete(InteractiveErrorHandler* handler) {
  auto const isUsedBy = [&](DBUserAccountCatalog& catalog) {
    DBMemberTypedIterator<DBUserAccount> accounts(catalog, DBCatalog::kByKey);
    while (DBUserAccount const* const account = accounts.GetNext()) {
      if (account->GetPrivilegesKey() == GetKey()) return true;
    }
    return false;
  };
  DBUserAccountCatalog& accounts = GetFileUser().GetUserAccountCatalog();
  if (isUsedBy(accounts)) return kErrorPrivilegesInUse;
  if (accounts.IsOpen()) {
    // The changes there may never be committed.
    DBUserAccountCatalog stored(GetFileUser());
    if (isUsedBy(stored)) return kErrorPrivilegesInExternalUse;
  }
  return DBCatalogMember::Delete(handler);
}

namespace {

// The objects of an application of which a file keeps the names. They are not changed here.
class ObjectNames : public DBCatalog, public M_DBNameList {
public:
  ObjectNames(DBFileUser& fileUser, HBAbstractKey const& kind)
      : DBCatalog(fileUser, kind, kind, 0), M_DBNameList(static_cast<DBCatalog&>(*this)) {}
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const&) override { return nullptr; }
};

// Files number their tables, fields and objects for themselves. KUnknown: none has the same name.
template <class Catalog>
HBSerialKey<7> GetNamesake(Catalog const& catalog, HBAbstractKey const& key, Catalog const& others) {
  HBSerialKey<7> found = KUnknown;
  unistring const name = catalog.GetMemberName(key);
  if (!name.empty()) others.GetKeyByName(name, found, true);
  return found;
}

std::vector<HBSerialKey<7>> GetMembers(DBCatalog& catalog) {
  std::vector<HBSerialKey<7>> keys;
  DBCatalog::DBMemberIterator members(catalog, DBCatalog::kByKey);
  members.SetIgnorePrivileges(true);
  while (members.Next()) keys.push_back(members.CurrentKey());
  return keys;
}

void TakeFieldLevels(DBPrivileges& set, HBSerialKey<5> const& table, DBPrivileges const& original,
                     HBSerialKey<5> const& other, DBAccess& access) {
  std::vector<HBSerialKey<5>> levels = original.GetFields(other);
  if (levels.empty()) return;
  DBFieldCatalog& fields = set.GetFileUser().GetTableProxy(table).GetFieldCatalog();
  DBFieldCatalog& others = original.GetFileUser().GetTableProxy(other).GetFieldCatalog();
  for (HBSerialKey<7> const& field : GetMembers(fields)) {
    HBSerialKey<5> const namesake(GetNamesake(fields, field, others));
    if (namesake == KUnknown) continue;
    set.SetFieldAccess(table, field, original.GetFieldAccess(other, namesake));
    std::erase(levels, namesake);
  }
  if (!levels.empty()) access.SetDefaultFieldAccess(DBAccessLevel::kNone);
}

// False: it can't choose records there.
bool TakeFormula(DBPrivileges& set, HBSerialKey<5> const& table, DBPrivileges const& original,
                 HBSerialKey<5> const& other, DBAccess::Selector selector) {
  Text text;
  HBSerialKey<5> context;
  if (original.GetCalculationText(other, selector, context, text, Locale()) != 0) return false;
  context = GetNamesake(original.GetFileUser().GetTableAliasCatalog(), context,
                        set.GetFileUser().GetTableAliasCatalog());
  return GetRuledTable(set.GetFileUser(), context) == table &&
         set.SetCalculation(table, selector, context, text, Locale()) == 0;
}

// What a rule of the original closes may have another name here. So the usual rule opens nothing when one has no place. The same
// holds for fields and objects.
void TakeTableRules(DBPrivileges& set, DBPrivileges const& original) {
  std::vector<HBSerialKey<5>> rules = set.GetTables();
  if (rules.empty()) return;
  set.ResetAllTableAccess();
  DBTableCatalog& tables = set.GetFileUser().GetTableCatalog();
  for (HBSerialKey<7> const& member : GetMembers(tables)) {
    HBSerialKey<5> const table(member);
    HBSerialKey<5> const other(GetNamesake(tables, table, original.GetFileUser().GetTableCatalog()));
    if (other == KUnknown) continue;
    DBAccess access = original.GetTableAccess(other);
    TakeFieldLevels(set, table, original, other, access);
    for (DBAccess::Selector const selector : kSelectors) {
      if (access.GetRowAccessLevel(selector) == DBAccess::kLimitedRows &&
          !TakeFormula(set, table, original, other, selector))
        access.SetRowAccessLevel(selector, DBAccess::kNoRows);
    }
    set.SetTableAccess(table, access);
    std::erase(rules, other);
  }
  if (!rules.empty()) set.SetDefaultTableAccess(DBAccess());
}

void TakeObjectRules(DBPrivileges& set, DBPrivileges const& original) {
  HBPosition entries;
  if (!set.GetDataPos(entries, KApplicationAccess, false)) return;
  std::vector<HBKey<30>> rules;
  for (HBKey<255> entry; entries.GetNext(entry) != HBPosition::kNoNode;) {
    if (entry[1] > 1) rules.emplace_back(entry);  // others are for all objects of a kind
  }
  for (HBKey<30> const& rule : rules) entries.Delete(rule);
  for (HBKey<30> const& rule : rules) {
    HBKey<2> const kind(rule[2]);
    HBKey<30> object;
    object.Set(rule.GetKeyString() + 3, rule[1] - 1);
    HBSerialKey<7> const own =
        GetNamesake(ObjectNames(original.GetFileUser(), kind), object, ObjectNames(set.GetFileUser(), kind));
    if (!(own == KUnknown)) {
      set.SetApplicationAccess(kind, own, original.GetApplicationAccess(kind, object));
      continue;
    }
    set.SetDefaultApplicationAccess(kind, kNoObjects);
    for (Creation const& creation : kCreations) {
      if (creation.kind == kind)
        set.SetFileOptions(static_cast<std::uint16_t>(set.GetFileOptions() & ~creation.option));
    }
  }
}

}  // namespace

DBError DBPrivileges::Duplicate(DBCatalogMember const& source) {
  if (source.GetKey() == KFullAccess()) return kErrorOnlyOneFullAccess;
  if (DBError const error = CreateCopy(source); error != 0) return error;
  if (source.GetFileUser().GetUniversalPath() == GetFileUser().GetUniversalPath()) return 0;
  TakeTableRules(*this, static_cast<DBPrivileges const&>(source));
  TakeObjectRules(*this, static_cast<DBPrivileges const&>(source));
  return 0;
}

DBError DBPrivileges::Validate(InteractiveErrorHandler*) {
  for (Creation const& creation : kCreations) {
    if (HasFileOptions(creation.option) &&
        GetDefaultApplicationAccess(creation.kind)[0] != DBAccessLevel::kReadWrite)
      return kErrorNewItemsFixed;
  }
  return 0;
}

DBError DBPrivileges::DoCommitProcessing(InteractiveErrorHandler* handler) {
  return ValidateAndSeal(*this, handler);
}

void DBPrivileges::SetBuiltInRights() {
  struct {
    HBSerialKey<7> const& key;
    DBAccess::RowLevel changes;  // creating, editing and deleting records
    std::uint16_t options;
    DBAccessLevel objects;
  } const sets[] = {{KFullAccess(), DBAccess::kAllRows, 0xFFFF, DBAccessLevel::kReadWrite},
                    {KDataEntry(), DBAccess::kAllRows, 0x6304, DBAccessLevel::kReadOnly},
                    {KReadOnly(), DBAccess::kNoRows, 0x6304, DBAccessLevel::kReadOnly}};
  for (auto const& wanted : sets) {
    if (!(wanted.key == GetKey())) continue;
    DBAccess access;
    access.SetRowAccessLevel(DBAccess::kCreate, wanted.changes);
    access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
    access.SetRowAccessLevel(DBAccess::kEdit, wanted.changes);
    access.SetRowAccessLevel(DBAccess::kDelete, wanted.changes);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    SetDefaultTableAccess(access);
    SetFileOptions(wanted.options);
    auto const quad = [&](DBAccessLevel second) {
      return AccessQuad{wanted.objects, second, DBAccessLevel::kNone, DBAccessLevel::kReadWrite};
    };
    SetDefaultApplicationAccess(KLayoutDefs, quad(DBAccessLevel::kReadWrite));
    SetDefaultApplicationAccess(KScriptDefs, quad(DBAccessLevel::kNone));
    SetDefaultApplicationAccess(KValueLists, quad(DBAccessLevel::kNone));
  }
}

// A rule that was lost would leave more rights than there were, and so would one that somebody wrote into the
// file. A damaged set has none until somebody gives it some; those of every file get theirs back.
bool DBPrivileges::DoRecover(Task& task, RecoverInfo& info) {
  bool const isWhole = IsSealed(*this);
  bool const repaired = DBCatalogMember::DoRecover(task, info);
  HBPosition node;
  if (isWhole || !GetDataPos(node)) return repaired;
  // What it asks of passwords takes nothing from nobody.
  HBKey<2> const harmless[] = {KName, KDescription, KModCount, KPasswordExpiration, KMinPasswordLength};
  std::vector<HBKey<255>> rights;
  node.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
    if (std::none_of(std::begin(harmless), std::end(harmless),
                     [&](auto const& other) { return other == key; }))
      rights.emplace_back(key);
  });
  for (HBKey<255> const& key : rights) node.Delete(key);
  ClearCachedData();
  SetBuiltInRights();
  return true;
}

CRC DBPrivileges::ComputeCRC() const {
  CRCContext context;
  GetDefaultTableAccess().UpdateCRC(context);
  DBFile const* const file = GetFileUser().GetMainFile();
  unsigned char numbers[8];
  PutBig32(numbers, GetFileOptions() + (file ? file->InternalCreation() : 0));
  context.Update(numbers, 4);
  context.Update(GetMemberData(KDescription));
  PutBig16(numbers, GetPasswordExpiration());
  PutBig16(numbers + 2, GetMinPasswordLength());
  context.Update(numbers, 4);
  // Of what older builds have stored for an occurrence they have counted the fields alone.
  for (HBSerialKey<5> const& table : GetTables()) {
    HBPosition rule;
    DBAccess access;
    if (GetDataPos(rule, TablePath(table), false) && !IsAliasTableKey(table))
      access.Load(rule, GetFileUser());
    table.UpdateCRC(context);
    access.UpdateCRC(context);
    for (HBSerialKey<5> const& field : GetKeys<HBSerialKey<5>>(rule, KItems)) {
      auto level = static_cast<unsigned char>(access.GetDefaultFieldAccess());
      HBKey<30> path;
      path.Concat(KItems, field);
      ReadByte(rule, path, level);
      field.UpdateCRC(context);
      context.Update(&level, 1);
    }
  }
  HBPosition entries;
  if (GetDataPos(entries, KApplicationAccess, false)) {
    unsigned char byte[2] = {};
    std::uint32_t length = 0;
    for (HBKey<255> entry; entries.GetNext(entry, byte, length, sizeof byte) != HBPosition::kNoNode;) {
      if (length != 1) byte[0] = kNoObjectsByte;
      entry.UpdateCRC(context);
      context.Update(byte, 1);
    }
  }
  return context.Get();
}

bool MayStoreObject(DBFileUser const& fileUser, HBAbstractKey const& place) {
  HBKey<255> kind;
  HBKey<255> part(KNull);
  HBKey<255> object(KNull);
  int const depth = place.SubKeyCount();
  place.Extract(kind, 1);
  if (depth > 1) place.Extract(part, 2);
  if (depth > 2) place.Extract(object, 3);
  DBPrivileges const* const set = fileUser.GetPrivileges();
  auto const* const creation =
      std::find_if(std::begin(kCreations), std::end(kCreations),
                   [&](Creation const& each) { return each.kind == kind && !(each.kind == KValueLists); });
  if (!set || creation == std::end(kCreations)) return false;
  bool const mayCreate = fileUser.HasAccess(creation->option);
  if (part == KIndex)
    return depth == 2 && (mayCreate || set->GetMaxApplicationAccess(kind, 0) == DBAccessLevel::kReadWrite);
  if (!(part == KItems) || !object.IsValidSerialKey()) return false;
  HBKey<30> stored;
  stored.Concat(kind, KItems, object);
  return HBPosition(fileUser.GetMainFile(), KNull).NodeExists(stored)
             ? set->GetApplicationAccess(kind, object)[0] == DBAccessLevel::kReadWrite
             : mayCreate;
}

bool KeepsOthersListed(DBFileUser const& fileUser, HBAbstractKey const& kind, HBPosition const& sent) {
  HBPosition const file(fileUser.GetMainFile(), KNull);
  DBPrivileges const* const set = fileUser.GetPrivileges();
  HBKey<30> path;
  path.Concat(kind, KItems);
  HBPosition objects;
  std::set<HBKey<7>> others;
  if (!set || !objects.GetAnchor(file, path)) return true;
  for (HBKey<255> object; objects.GetNext(object) != HBPosition::kNoNode;) {
    if (object.Length() <= 7 && set->GetApplicationAccess(kind, object)[0] != DBAccessLevel::kReadWrite)
      others.emplace(object);
  }
  if (others.empty()) return true;
  path.Concat(kind, KIndex);
  HBPosition stored;
  static_cast<void>(stored.GetAnchor(file, path));
  // Where users have arranged them, all move when one comes or goes.
  auto const find = [&](HBPosition const& lists, HBKey<2> const& which) {
    std::set<std::pair<HBKey<255>, HBKey<7>>> found;
    DBCatalogList list(lists, HBPosition(), which);
    HBKey<255> entry;
    for (HBKey<7> object; list.GetNext(entry, object);) {
      if (which == KList && entry.Length() <= 7) object = entry;
      if (others.contains(object)) found.emplace(which == KNameList ? entry : HBKey<255>(KNull), object);
    }
    return found;
  };
  HBKey<2> const lists[] = {KList, KNameList, KCustomList};
  return std::all_of(std::begin(lists), std::end(lists),
                     [&](HBKey<2> const& list) { return find(stored, list) == find(sent, list); });
}

}  // namespace Velmar
