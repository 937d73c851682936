#include "DBFileReference.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>

#include "DBAuthenticationInfo.h"
#include "DBCalcFormula.h"
#include "DBData.h"
#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBTempPosition.h"
#include "DBVarMap.h"
#include "HBStreams.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// Below the node of a reference:
//   10           name
//   82           paths: their number, 4 bytes, and for each its kind, its folders and its name
// and for an external source
//   72           options, 2 bytes: 1 asks for the credentials, 2 to 10 switches of the filter, 20 single sign-on
//   73, 74       formulas of user name and password, as DBCalcFormula.cpp describes them, with text and polish
//                hidden under a stream of bytes that depends on the file and their keys
//   75, 76, 77   names of catalog, schema and table that are shown
//   79           service principal name

namespace {

enum OdbcFlags : std::uint16_t {
  kPrompts = 0x01,
  kFirstSwitch = 0x02,
  kSwitches = 0x1E,
  kSingleSignOn = 0x20
};

constexpr HBKey<2> KUserNameCalc(0x73);
constexpr HBKey<2> KPasswordCalc(0x74);
constexpr HBKey<2> KCatalogName(0x75);
constexpr HBKey<2> KTableName(0x77);
constexpr HBKey<2> KSsoSpn(0x79);
constexpr HBKey<2> KPathString(0x82);

// The file's format: its strength is that of a seed which every copy of the engine knows.
void ToggleHidden(std::vector<char>& bytes, HBAbstractKey const& path, std::uint32_t creation) {
  std::array<unsigned char, 12> const& seed = DBFileReference::sCredentialSeed;
  unsigned char password[8];
  std::copy_n(seed.begin(), 4, password);
  PutBig32(password + 4, creation);
  unsigned char salt[8];
  std::copy_n(seed.begin() + 4, 8, salt);
  std::size_t const length = path.Length() + 1u;
  std::copy_n(path.GetKeyString(), length, salt + sizeof salt - length);
  unsigned char stream[256];
  PKCS5_PBKDF2_HMAC_SHA1(reinterpret_cast<char const*>(password), sizeof password, salt, sizeof salt, 1,
                         sizeof stream, stream);
  for (std::size_t i = 0; i < bytes.size(); ++i)
    bytes[i] = static_cast<char>(bytes[i] ^ stream[i % sizeof stream]);
  OPENSSL_cleanse(stream, sizeof stream);
}

// Between the reference and a node where formulas are read and written as usual; it does both directions.
void CopyCredentials(HBPosition& from, HBPosition& to, DBFileUser const& fileUser) {
  std::uint32_t const creation = fileUser.GetMainFile() ? fileUser.GetMainFile()->InternalCreation() : 0;
  for (HBKey<2> const& formula : {KUserNameCalc, KPasswordCalc}) {
    to.CopyFrom(from, formula, 0, nullptr);
    for (HBKey<2> const& part : {KFormula, KPolish}) {
      HBKey<5> path;
      path.Concat(formula, part);
      std::vector<char> bytes;
      VectorBlobProxy<char> blob(bytes);
      if (from.Get(path, blob) == HBPosition::kNoNode) continue;
      ToggleHidden(bytes, path, creation);
      to.Put(path, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
      OPENSSL_cleanse(bytes.data(), bytes.size());
    }
  }
}

}  // namespace

std::array<unsigned char, 12> DBFileReference::sCredentialSeed{0x5B, 0x1E, 0xC7, 0x92, 0x30, 0xAD,
                                                               0x68, 0xF4, 0x0B, 0xD9, 0x71, 0x26};

DBFileReference::DBFileReference(DBFileRefCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBFileReference::DBFileReference(DBFileUser const& fileUser, HBAbstractKey const& key)
    : DBFileReference(fileUser.GetFileRefCatalog(), key) {}

DBError DBFileReference::ValidateName(unistring const& name) const {
  DBError const error = BasicValidateName(name);
  if (error != 0 && error != kErrorNotFormulaName) return error;
  return static_cast<DBFileRefCatalog&>(GetParentCatalog()).IsNameUnique(name, GetKey())
             ? error
             : DBError(kErrorNameInUse);
}

// Each file hides credentials in its own way.
DBError DBFileReference::Duplicate(DBCatalogMember const& source) {
  if (DBError const error = CreateCopy(source); error != 0) return error;
  DBTempPosition plain(GetFileUser());
  static_cast<DBFileReference const&>(source).ReadCredentials(plain);
  if (HBPosition position; BeginWrite(position)) CopyCredentials(plain, position, GetFileUser());
  return 0;
}

// --- Paths -------------------------------------------------------------------------------------------------

std::vector<UniversalPath> DBFileReference::GetUniversalPathList() const {
  std::vector<UniversalPath> paths;
  HBPosition position;
  if (!GetDataPos(position) || !position.NodeExists(KPathString)) return paths;
  HBCharIStream stream(position, KPathString);
  static_cast<void>(StreamToUniversalPathList(stream, paths));
  return paths;
}

UniversalPath DBFileReference::GetFirstUniversalPath() const {
  UniversalPath path;
  path.Clear();
  std::vector<UniversalPath> const paths = GetUniversalPathList();
  return paths.empty() ? path : paths.front();
}

bool DBFileReference::Set(std::vector<UniversalPath> const& paths) {
  HBPosition position;
  if (!BeginWrite(position)) return false;
  HBCharOStream stream(position, KPathString);
  UniversalPathListToStream(paths, stream);
  return true;
}

unistring DBFileReference::GetUniversalPathListAsString(char16_t separator) const {
  return UniversalPathListToUnistring(GetUniversalPathList(), separator);
}

// A variable alone stands for a whole path, and has no type before it.
bool DBFileReference::SetUniversalPathListFromString(unistring const& text, char16_t separator) {
  std::vector<UniversalPath> paths;
  bool isSound = true;
  for (unistring entry : text.Tokenize({&separator, 1})) {
    UniversalPath path(unistring(), {}, entry);
    if (path.SetUserEntryFormat(entry) || DBVarMap::ValidVariableName(entry)) {
      paths.push_back(std::move(path));
    } else {
      isSound = false;
    }
  }
  return Set(paths) && isSound;
}

bool DBFileReference::HasData() const {
  HBPosition position;
  return GetDataPos(position) && position.NodeExists(KName) && position.NodeExists(KPathString);
}

bool DBFileReference::IsForeignReference(UniversalPath const& path) {
  return path.GetType().CaseInsensitiveEqual(unistring(kType_Odbc));
}

bool DBFileReference::IsQuenlarReference() const {
  UniversalPath const path = GetFirstUniversalPath();
  if (path.IsHosted()) return true;
  if (path.GetType().empty()) {
    unistring name = path.GetName();
    return DBVarMap::ValidVariableName(name);
  }
  return path.GetType().starts_with(kType_File);
}

DBError DBFileReference::GetReferencedFileUser(std::shared_ptr<DBFileUser>& fileUser, bool open,
                                               bool retry) const {
  return GetFileUser().GetReferencedFileUser(GetKey(), fileUser, open, retry);
}

// --- External sources --------------------------------------------------------------------------------------

std::uint16_t DBFileReference::GetOdbcFlags() const {
  std::uint16_t flags = 0;
  GetMemberDataSwapped(KODBCFlags, flags);
  return flags;
}

void DBFileReference::ReadCredentials(HBPosition& plain) const {
  if (HBPosition position; GetDataPos(position)) CopyCredentials(position, plain, GetFileUser());
}

DBFileReference::OdbcAuthProperties DBFileReference::GetOdbcAuthProperties() const {
  OdbcAuthProperties properties;
  DBTempPosition plain(GetFileUser());
  ReadCredentials(plain);
  DBTableAliasCatalog& names = GetFileUser().GetTableAliasCatalog();
  for (auto const& [key, text] :
       {std::pair(&KUserNameCalc, &properties.userName), std::pair(&KPasswordCalc, &properties.password)}) {
    Text formula;
    HBSerialKey<5> context;
    static_cast<void>(DBCalcFormula::Get(plain, *key, formula, context, &names, GetFileUser().GetLocale()));
    *text = formula.AsUnistring();
  }
  std::uint16_t const flags = GetOdbcFlags();
  properties.servicePrincipal = GetMemberData(KSsoSpn);
  properties.prompts = flags & kPrompts;
  properties.usesSingleSignOn = flags & kSingleSignOn;
  return properties;
}

DBError DBFileReference::SetOdbcAuthProperties(OdbcAuthProperties const& properties,
                                               bool& userNameIsInvalid) {
  userNameIsInvalid = false;
  HBPosition position;
  if (!BeginWrite(position)) return kErrorNotOpenForChange;
  DBTempPosition plain(GetFileUser());
  DBTableAliasCatalog& names = GetFileUser().GetTableAliasCatalog();
  auto const store = [&](HBAbstractKey const& key, unistring const& formula) {
    return DBCalcFormula::Set(plain, key, Text(formula), KUnknown, &names, GetFileUser().GetLocale(),
                              DBCalcFormula::kQuoteUnknownNames);
  };
  DBError error = store(KUserNameCalc, properties.userName);
  userNameIsInvalid = error != 0;
  if (error == 0) error = store(KPasswordCalc, properties.password);
  if (error == 0) CopyCredentials(plain, position, GetFileUser());
  SetMemberData(KSsoSpn, properties.servicePrincipal);
  auto flags = static_cast<std::uint16_t>(GetOdbcFlags() & ~(kPrompts | kSingleSignOn));
  if (error != 0 || properties.prompts) {
    flags |= kPrompts;
  } else if (properties.usesSingleSignOn) {
    flags |= kSingleSignOn;
  }
  SetMemberDataSwapped(KODBCFlags, flags);
  return error;
}

void DBFileReference::GetOdbcAuthentication(DBAuthenticationInfo& credentials) const {
  credentials = DBAuthenticationInfo();
  credentials.SetPromptForAuth(true);
  HBPosition position;
  std::uint16_t const flags = GetOdbcFlags();
  if (!GetDataPos(position) || (flags & kPrompts)) return;
  if (flags & kSingleSignOn) {
    credentials.SetSingleSignon(true);
    credentials.SetSingleSignonSPN(GetMemberData(KSsoSpn));
    return;
  }
  DBTempPosition plain(GetFileUser());
  ReadCredentials(plain);
  auto const solve = [&](HBAbstractKey const& key) {
    RefCountedObjPtr<DBCalcFormula> const formula(DBCalcFormula::Get(GetFileUser(), plain, key));
    DBData result;
    bool const isKnown = formula && formula->Solve(result, nullptr, nullptr, nullptr, nullptr, nullptr) == 0;
    return isKnown ? result.GetAsText().AsUnistring() : unistring();
  };
  credentials = DBAuthenticationInfo(solve(KUserNameCalc), solve(KPasswordCalc));
}

DBFileReference::OdbcFilterProperties DBFileReference::GetOdbcFilterProperties() const {
  OdbcFilterProperties properties{
      GetMemberData(KCatalogName), GetMemberData(KSchemaName), GetMemberData(KTableName), {}};
  std::uint16_t const flags = GetOdbcFlags();
  for (std::size_t i = 0; i < properties.switches.size(); ++i)
    properties.switches[i] = flags & kFirstSwitch << i;
  return properties;
}

bool DBFileReference::SetOdbcFilterProperties(OdbcFilterProperties const& properties) {
  if (!IsOpen()) return false;
  SetMemberData(KCatalogName, properties.catalogName);
  SetMemberData(KSchemaName, properties.schemaName);
  SetMemberData(KTableName, properties.tableName);
  unsigned flags = GetOdbcFlags() & ~unsigned{kSwitches};
  for (std::size_t i = 0; i < properties.switches.size(); ++i) {
    if (properties.switches[i]) flags |= unsigned{kFirstSwitch} << i;
  }
  SetMemberDataSwapped(KODBCFlags, static_cast<std::uint16_t>(flags));
  return true;
}

void DBFileReference::StripAllCalculationText() {
  HBPosition position;
  if (!BeginWrite(position)) return;
  for (HBKey<2> const& formula : {KUserNameCalc, KPasswordCalc}) {
    HBKey<5> path;
    path.Concat(formula, KFormula);
    position.Delete(path);
  }
}

bool DBFileReference::CalculationUsesField(std::vector<HBSerialKey<5>> const& tables,
                                           HBSerialKey<5> const& field) const {
  DBTempPosition plain(GetFileUser());
  ReadCredentials(plain);
  return DBCalcFormula::UsesField(plain, KUserNameCalc, tables, field) ||
         DBCalcFormula::UsesField(plain, KPasswordCalc, tables, field);
}

// Paths that can't be read go; the others stay in their order.
bool DBFileReference::DoRecover(Task& task, RecoverInfo& info) {
  bool repaired = DBCatalogMember::DoRecover(task, info);
  repaired |= RecoverName(info, static_cast<DBFileRefCatalog&>(GetParentCatalog()));
  HBPosition position;
  if (!GetDataPos(position) || !position.NodeExists(KPathString)) return repaired;
  std::vector<UniversalPath> paths;
  bool isSound = false;
  {
    HBCharIStream stream(position, KPathString);
    isSound = StreamToUniversalPathList(stream, paths);
  }
  isSound = std::erase_if(paths, [](UniversalPath const& path) { return !path.IsValid(); }) == 0 && isSound;
  return (!isSound && Set(paths)) || repaired;
}

// --- Catalog -----------------------------------------------------------------------------------------------

// They say which files and sources are read with the credentials of whoever opens this one.
DBFileRefCatalog::DBFileRefCatalog(DBFileUser& fileUser)
    : DBCatalog(fileUser, KFileReferences, KFileReferences,
                kPreloadAllMembers | kNeedMemberNameUnique | kNeedsFullAccess),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)) {}

// Whoever has asked for a table meanwhile was led where the edit said, and would stay there.
void DBFileRefCatalog::Abort() {
  bool const wasEdited = !GetChangedMembers(false).empty() || !GetChangedMembers(true).empty();
  DBCatalog::Abort();
  if (wasEdited) GetFileUser().NotifyCatalogChange(KFileReferences, false);
}

namespace {

template <class Condition>
std::unique_ptr<DBFileReference> FindFirst(DBFileRefCatalog& catalog, Condition&& isWanted) {
  DBMemberTypedIterator<DBFileReference> references(catalog, DBCatalog::kByKey);
  while (DBFileReference const* const reference = references.GetNext()) {
    if (isWanted(*reference)) return std::make_unique<DBFileReference>(catalog, reference->GetKey());
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<DBFileReference> DBFileRefCatalog::Find(unistring const& name) {
  return FindFirst(*this, [&](DBFileReference const& reference) { return reference.GetName() == name; });
}

std::unique_ptr<DBFileReference> DBFileRefCatalog::Find(UniversalPath const& path) {
  return FindFirst(*this, [&](DBFileReference const& reference) {
    std::vector<UniversalPath> const paths = reference.GetUniversalPathList();
    return std::find(paths.begin(), paths.end(), path) != paths.end();
  });
}

std::unique_ptr<DBFileReference> DBFileRefCatalog::Find(std::vector<UniversalPath> const& paths) {
  return FindFirst(
      *this, [&](DBFileReference const& reference) { return reference.GetUniversalPathList() == paths; });
}

std::unique_ptr<DBFileReference> DBFileRefCatalog::Find(DBFileUser const& fileUser) {
  return FindFirst(*this, [&](DBFileReference const& reference) {
    std::shared_ptr<DBFileUser> found;
    return !reference.IsForeignReference() && reference.GetReferencedFileUser(found, false) == 0 &&
           found.get() == &fileUser;
  });
}

DBError DBFileRefCatalog::StripAllCalculationText() {
  DBMemberTypedIterator<DBFileReference> references(*this, kByKey);
  while (DBFileReference* const reference = references.GetNext()) {
    if (DBError const error = reference->Open(); error != 0) return error;
    reference->StripAllCalculationText();
    if (DBError const error = reference->Commit(); error != 0) return error;
  }
  return IsOpen() ? Commit() : DBError();
}

HBSerialKey<7> DBFileRefCatalog::FindFieldReference(std::vector<HBSerialKey<5>> const& tables,
                                                    HBSerialKey<5> const& field) {
  std::unique_ptr<DBFileReference> const found = FindFirst(
      *this, [&](DBFileReference const& reference) { return reference.CalculationUsesField(tables, field); });
  return found ? found->GetKey() : HBSerialKey<7>(KUnknown);
}

}  // namespace Velmar
