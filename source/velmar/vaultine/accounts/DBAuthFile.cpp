#include "DBAuthFile.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBMetaTree.h"
#include "vaultine/accounts/AccountTexts.h"
#include "vaultine/accounts/Tampering.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// Below the data of the catalog:
//   10  identity of the file, 16 random bytes
//   F0  1 when others need an authorisation, 4 bytes
//   09  digest of these two
// Below the node of an authorisation:
//   02  kind, 2 bytes: 0 the other file may open this one (then it is missing), 1 this file may open the other
//   04  digest, 16 bytes
//   0A  identity of the other file
//   0B  key of the date
//   0C  name of the account that authorised it
//   0D  kind 1: the token, 64 bytes; kind 0: 32 bytes, the SHA-256 of
//         0  16  identity of the file that may open this one
//        16   4  when that file was created, in seconds
//        20  64  the token
//        84  16  identity of this file
//   10  name of the other file

namespace {

constexpr HBKey<2> KOtherFile(0x0A);
constexpr HBKey<2> KDate(0x0B);
constexpr HBKey<2> KAccountName(0x0C);
constexpr HBKey<2> KSecret(0x0D);
constexpr std::uint16_t kLastVersionWithout = 10;
enum : int { kNoRandomness = -1 };

template <class Data>
bool ReadExactly(DBCatalogCommon const& source, HBAbstractKey const& key, Data* bytes, std::uint32_t size) {
  unsigned char found[DBAuthFileToken::kSize + 1];
  std::uint32_t length = 0;
  bool const isWhole = source.GetMemberData(key, found, length, sizeof found) && length == size;
  if (isWhole) std::copy_n(found, size, bytes);
  OPENSSL_cleanse(found, sizeof found);
  return isWhole;
}

bool ReadId(DBCatalogCommon const& source, HBAbstractKey const& key, UUniqueID& id) {
  unsigned char bytes[16];
  if (!ReadExactly(source, key, bytes, sizeof bytes)) return false;
  id.SetBytes(bytes);
  return true;
}

template <class Context>
void UpdateNumber(Context& context, std::uint32_t number) {
  unsigned char bytes[4];
  PutBig32(bytes, number);
  context.Update(bytes, sizeof bytes);
}

std::uint32_t GetCreation(DBFileUser const& fileUser) noexcept {
  return fileUser.GetMainFile() ? fileUser.GetMainFile()->InternalCreation() : 0;
}

SHA256 ComputeHash(UUniqueID const& accessing, std::uint32_t creation, DBAuthFileToken const& token,
                   UUniqueID const& protectedId) {
  SHA256Context context;
  context.Update(accessing.GetBytes(), 16);
  UpdateNumber(context, creation);
  token.UpdateSHA256(context);
  context.Update(protectedId.GetBytes(), 16);
  return context.Get();
}

}  // namespace

// --- Tokens ------------------------------------------------------------------------------------------------

DBAuthFileToken::~DBAuthFileToken() { OPENSSL_cleanse(mBytes.data(), kSize); }
bool DBAuthFileToken::Generate() noexcept { return Random_Bytes(mBytes.data(), kSize); }

bool DBAuthFileToken::SetFromHex(unistring const& text) {
  DBAuthFileToken read;
  if (text.size() != 2 * kSize || !CRC::ConvertBase16StringToData(text, read.GetBytes(), kSize)) return false;
  mBytes = read.mBytes;
  return true;
}

// --- One authorisation -------------------------------------------------------------------------------------

DBAuthFile::DBAuthFile(DBAuthFileCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}

DBAuthFile::AuthType DBAuthFile::GetType() const {
  std::uint16_t type = 0;
  GetMemberDataSwapped(KType, type);
  return static_cast<AuthType>(type);
}

bool DBAuthFile::GetAuthUUID(UUniqueID& id) const { return ReadId(*this, KOtherFile, id); }
void DBAuthFile::SetAuthUUID(UUniqueID const& id) { SetMemberData(KOtherFile, id.GetBytes(), 16); }

DateTime DBAuthFile::GetAuthDate() const {
  DBDateTimeKey key(DateTime(1024, 1, 1, 0, 0, 0, 0), false);
  DateTime date;
  GetMemberData(KDate, key, DBDateTimeKey::GetByteCount() + 1);
  static_cast<void>(key.Get(date));
  return date;
}

void DBAuthFile::SetAuthDate(DateTime const& date) { SetMemberData(KDate, DBDateTimeKey(date, false)); }
void DBAuthFile::SetAuthDateToNow() {
  constexpr std::uint16_t kHostTimeStamp = 1060;
  DBData now;
  if (GetFileUser().GetValue(kHostTimeStamp, nullptr, 1, now) == 0) SetAuthDate(now.GetAsDate());
}
unistring DBAuthFile::GetAuthUser() const { return GetMemberData(KAccountName); }
void DBAuthFile::SetAuthUser(unistring const& name) { SetMemberData(KAccountName, name); }
bool DBAuthFile::GetAuthHash(SHA256& hash) const {
  return ReadExactly(*this, KSecret, hash.GetBytes(), SHA256::kSize);
}
void DBAuthFile::SetAuthHash(SHA256 const& hash) { SetMemberData(KSecret, hash.GetBytes(), SHA256::kSize); }
bool DBAuthFile::GetAuthToken(DBAuthFileToken& token) const {
  return ReadExactly(*this, KSecret, token.GetBytes(), DBAuthFileToken::kSize);
}
void DBAuthFile::SetAuthToken(DBAuthFileToken const& token) {
  SetMemberData(KSecret, token.GetBytes(), DBAuthFileToken::kSize);
}

// Whom a damaged one let in has to be authorised anew.
bool DBAuthFile::DoRecover(Task& task, RecoverInfo& info) {
  bool const isWhole = IsSealed(*this);
  bool const repaired = DBCatalogMember::DoRecover(task, info);
  return isWhole ? repaired : Delete() == 0 || repaired;
}

CRC DBAuthFile::ComputeCRC() const {
  CRCContext context;
  UpdateNumber(context, GetCreation(GetFileUser()));
  GetKey().UpdateCRC(context);
  unsigned char type[2];
  PutBig16(type, GetType());
  context.Update(type, sizeof type);
  UUniqueID other;
  GetAuthUUID(other);
  context.Update(other.GetBytes(), 16);
  context.Update(GetName());
  DBDateTimeKey(GetAuthDate(), false).UpdateCRC(context);
  context.Update(GetAuthUser());
  if (GetType() == kThisMayOpen) {
    DBAuthFileToken token;
    GetAuthToken(token);
    token.UpdateCRC(context);
  } else {
    SHA256 hash;
    GetAuthHash(hash);
    context.Update(hash.GetBytes(), SHA256::kSize);
  }
  return context.Get();
}

DBError DBAuthFile::DoCommitProcessing(InteractiveErrorHandler* handler) {
  return ValidateAndSeal(*this, handler);
}

// --- Those of a file ---------------------------------------------------------------------------------------

DBAuthFileCatalog::DBAuthFileCatalog(DBFileUser& fileUser) : DBSecurityCatalog(fileUser, KAuthFiles, 0) {}

DBError DBAuthFileCatalog::Create() {
  UUniqueID const id(true);
  if (id.IsNull()) return kNoRandomness;
  if (DBError const error = DBCatalog::Create(); error != 0) return error;
  if (UUniqueID known; !GetUUID(known)) SetUUID(id);  // others know the file by it
  SetRequiresAuthorization(true);
  return 0;
}

bool DBAuthFileCatalog::GetUUID(UUniqueID& id) const { return ReadId(*this, KName, id); }
void DBAuthFileCatalog::SetUUID(UUniqueID const& id) { SetMemberData(KName, id.GetBytes(), 16); }

bool DBAuthFileCatalog::GetRequiresAuthorization() const {
  std::uint32_t flag = 0;
  GetMemberDataSwapped(KFlags, flag);
  return flag != 0;
}

void DBAuthFileCatalog::SetRequiresAuthorization(bool isRequired) {
  SetMemberDataSwapped(KFlags, std::uint32_t{isRequired});
}

CRC DBAuthFileCatalog::ComputeCRC() const {
  CRCContext context;
  UUniqueID id;
  GetUUID(id);
  UpdateNumber(context, GetCreation(GetFileUser()));
  context.Update(id.GetBytes(), 16);
  UpdateNumber(context, GetRequiresAuthorization());
  return context.Get();
}

DBError DBAuthFileCatalog::DoCommitProcessing(InteractiveErrorHandler* handler) {
  DBError const error = Validate(handler);
  if (error == 0) UpdateCRC();
  return error;
}

// A commit makes the digest that fits. An identity that can be read stays, because other files know this one by it.
bool DBAuthFileCatalog::DoRecover(Task& task, RecoverInfo& info) {
  bool const repaired = DBCatalog::DoRecover(task, info);
  CRC stored;
  if (GetCatalogCRC(stored) == 0 && stored == ComputeCRC()) return repaired;
  if (UUniqueID id; !GetUUID(id)) SetUUID(UUniqueID(true));
  SetRequiresAuthorization(true);
  ++info.GetCounts().repairedItems;
  return true;
}

void DBAuthFileCatalog::UpdateCRC() { SetMemberData(KSummary, ComputeCRC().GetBytes(), CRC::kSize); }

DBError DBAuthFileCatalog::GetCatalogCRC(CRC& crc) const {
  return ReadExactly(*this, KSummary, crc.GetBytes(), CRC::kSize) ? DBError() : DBError(kErrorMissing);
}

bool DBAuthFileCatalog::GetDBFileVersion(std::uint16_t& version) const {
  HBKey<5> path;
  path.Concat(KStatus, KVersion);
  return GetMainRoot(GetFileUser()).GetSwapped(path, version);
}

// Older files have no such catalog.
bool DBAuthFileCatalog::HasBeenTampered() {
  if (!Exists()) {
    std::uint16_t version = 0;
    return !GetDBFileVersion(version) || version > kLastVersionWithout;
  }
  CRC stored;
  std::vector<HBSerialKey<7>> keys;
  return GetCatalogCRC(stored) != 0 || !(stored == ComputeCRC()) || !GetSealedMembers(keys) ||
         HasChangedMember<DBAuthFile>(*this, keys);
}

namespace {

// Copies of a file keep its identity, so there may be several.
std::vector<std::unique_ptr<DBAuthFile>> FindAll(DBAuthFileCatalog& catalog, UUniqueID const& other,
                                                 DBAuthFile::AuthType type) {
  std::vector<std::unique_ptr<DBAuthFile>> found;
  DBMemberTypedIterator<DBAuthFile> files(catalog, DBCatalog::kByKey);
  while (DBAuthFile const* const file = files.GetNext()) {
    if (UUniqueID id; file->GetType() == type && file->GetAuthUUID(id) && id == other)
      found.push_back(std::make_unique<DBAuthFile>(catalog, file->GetKey()));
  }
  return found;
}

// An authorisation: the keys of its halves, and what binds them. Without one the keys are KUnknown.
struct Authorization {
  HBSerialKey<7> here = KUnknown;
  HBSerialKey<7> there = KUnknown;
  DBAuthFileToken token;
};

bool FindAuthorization(DBAuthFileCatalog& here, DBAuthFileCatalog& there, Authorization& found) {
  UUniqueID own;
  UUniqueID other;
  if (!here.GetUUID(own) || !there.GetUUID(other)) return false;
  std::uint32_t const creation = GetCreation(there.GetFileUser());
  auto const allowed = FindAll(here, other, DBAuthFile::kMayOpenThis);
  for (std::unique_ptr<DBAuthFile> const& held : FindAll(there, own, DBAuthFile::kThisMayOpen)) {
    if (!held->GetAuthToken(found.token)) continue;
    SHA256 const wanted = ComputeHash(other, creation, found.token, own);
    for (std::unique_ptr<DBAuthFile> const& file : allowed) {
      if (SHA256 hash; !file->GetAuthHash(hash) || !(hash == wanted)) continue;
      found.here = file->GetKey();
      found.there = held->GetKey();
      return true;
    }
  }
  return false;
}

}  // namespace

std::unique_ptr<DBAuthFile> DBAuthFileCatalog::Find(UUniqueID const& other, DBAuthFile::AuthType type) {
  auto found = FindAll(*this, other, type);
  return found.empty() ? nullptr : std::move(found.front());
}

DBError DBAuthFileCatalog::VerifyAuthorization(DBFileUser const& accessing) {
  Authorization found;
  if (GetFileUser().HasFile() && accessing.HasFile() &&
      FindAuthorization(*this, accessing.GetAuthFileCatalog(), found))
    return 0;
  return DBFileError(kErrorNotAuthorized, accessing.GetUniversalPath(),
                     GetFileUser().GetUniversalPath().GetName());
}

namespace {

// Writes one half, a new one without a key. The catalog is committed with it unless it was open before.
template <class Fill>
DBError PutAuthorization(DBAuthFileCatalog& catalog, HBSerialKey<7>& key, UUniqueID const& other,
                         DBAuthFile::AuthType type, Fill fill) {
  bool const wasOpen = catalog.IsOpen();
  if (DBError const error = catalog.Open(); error != 0) return error;
  DBAuthFile file(catalog, key);
  DBError error = key == KUnknown ? file.Create() : file.Open();
  if (error == 0) {
    file.SetType(type);
    file.SetAuthUUID(other);
    file.SetAuthDateToNow();
    fill(file);
    error = file.Commit(true);
  }
  if (error == 0) key = file.GetKey();
  if (wasOpen) return error;
  if (error == 0) return catalog.Commit(true);
  catalog.Abort();
  return error;
}

}  // namespace

DBError DBAuthFileCatalog::AddAuthorization(DBFileUser const& accessing, DBFileUser const& protectedFile,
                                            unistring const* accessingUser, unistring const* protectedUser) {
  unistring const administrator = GetAccountText(121, u"[Full Access]");
  DBAuthFileCatalog& there = accessing.GetAuthFileCatalog();
  DBAuthFileCatalog& here = protectedFile.GetAuthFileCatalog();
  UUniqueID own;
  UUniqueID other;
  for (DBAuthFileCatalog* const catalog : {&here, &there}) {
    if (DBError const error = catalog->MayStore(nullptr, false); error != 0) return error;
  }
  if (!here.GetUUID(own)) return kErrorMissing;
  if (!there.GetUUID(other)) {
    DBError error = there.Create();
    if (error == 0) error = there.Commit(true);
    if (error != 0) return error;
    if (!there.GetUUID(other)) return kErrorMissing;
  }
  // Copies of either file may be let in by the token of one that there is already.
  Authorization pair;
  bool const isKnown = FindAuthorization(here, there, pair);
  if (!isKnown && !pair.token.Generate()) return kNoRandomness;
  DBError error = PutAuthorization(there, pair.there, own, DBAuthFile::kThisMayOpen, [&](DBAuthFile& file) {
    file.SetAuthToken(pair.token);
    file.SetAuthUser(accessingUser ? *accessingUser : administrator);
    file.SetMemberData(KName, protectedFile.GetUniversalPath().GetBasename());
  });
  if (error != 0) return error;
  error = PutAuthorization(here, pair.here, other, DBAuthFile::kMayOpenThis, [&](DBAuthFile& file) {
    file.SetAuthHash(ComputeHash(other, GetCreation(accessing), pair.token, own));
    file.SetAuthUser(protectedUser ? *protectedUser : administrator);
    file.SetMemberData(KName, accessing.GetUniversalPath().GetBasename());
  });
  // Or each attempt would leave another half.
  if (error != 0 && !isKnown) static_cast<void>(DBAuthFile(there, pair.there).Delete());
  return error;
}

}  // namespace Velmar
