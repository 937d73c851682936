#include "DBCatalogCommon.h"

#include "DBFileUser.h"
#include "vaultine/catalog/DBObjectTags.h"
#include "vaultine/locks/DBBundleLock.h"

namespace Velmar {

// Where catalogs and their members lie is described in DBCatalog.cpp.

struct DBCatalogCommon::HeldKey {
  explicit HeldKey(DBCatalogCommon const& owner) : fileUser(owner.GetFileUser()) {
    owner.GetKeyPath(path);
    fileUser.AddSafeDeleteKey(path, false);
  }
  ~HeldKey() { fileUser.RemoveSafeDeleteKey(path); }
  DBFileUser const& fileUser;
  HBKey<255> path;
  int count = 0;
};

DBCatalogCommon::DBCatalogCommon(HBAbstractKey const& key) : mKey(key) {}
DBCatalogCommon::~DBCatalogCommon() = default;

void DBCatalogCommon::HoldKey() {
  if (!mHeldKey) mHeldKey = std::make_unique<HeldKey>(*this);
  ++mHeldKey->count;
}

void DBCatalogCommon::ReleaseKey() noexcept {
  if (mHeldKey && --mHeldKey->count == 0) mHeldKey.reset();
}

void DBCatalogCommon::ForgetHolds() noexcept { mHeldKey.reset(); }

void DBCatalogCommon::SetKey(HBAbstractKey const& key) {
  if (IsOpen() || key == mKey) return;
  ClearCachedData();
  mKey = key;
  mIsNew = false;
}

// Every value is in the file as soon as it is set, and no commit asks for rights.
DBError DBCatalogCommon::MayWorkDirectly() const {
  if (GetAccessMode() != kAccessDirect) return 0;
  if (!GetFileUser().HasGlobalAccess()) return kErrorNeedsFullAccess;
  if (GetFileUser().IsRemote()) return kErrorNotChangeable;  // a guest has only a copy of it
  return 0;
}

// --- Positions ---------------------------------------------------------------------------------------------

HBPosition DBCatalogCommon::GetMainRoot(DBFileUser const& fileUser) {
  return fileUser.GetMainFile() ? HBPosition(fileUser.GetMainFile(), KNull) : HBPosition();
}

bool DBCatalogCommon::HasLostCopies() const {
  HBFile const* const file = GetFileUser().GetTempFile();
  return file && !file->IsOpen() && GetAccessMode() != kAccessDirect;
}

void DBCatalogCommon::GiveUpHalf() const {
  if (GetFileUser().IsLocal()) GetFileUser().GetMainFile()->ForceClose(kErrorReadWrite);
}

HBPosition DBCatalogCommon::GetTempRoot(DBFileUser const& fileUser) {
  return fileUser.GetTempFile() ? HBPosition(fileUser.GetTempFile(), KNull) : HBPosition();
}

// A file of this machine is read where it is; what lies on another one is read from its copy in the temporary
// file.
HBPosition DBCatalogCommon::GetRoot() const {
  AccessMode const mode = GetAccessMode();
  DBBundleLock* const lock = GetLock();
  if (lock && mode != kAccessDirect && mode != kAccessPrivate) return lock->GetPosition();
  DBFileUser const& fileUser = GetFileUser();
  return WorksInFile() ? GetMainRoot(fileUser) : GetTempRoot(fileUser);
}

std::uint32_t DBCatalogCommon::GetSettledVersion() const {
  DBFile const* const file = GetFileUser().GetMainFile();
  return !file || IsOpen() ? 0 : file->GetSettledSchemaVersion();
}

bool DBCatalogCommon::GetDataPos(HBPosition& position) const { return GetDataPos(position, KNull, false); }

bool DBCatalogCommon::GetDataPos(HBPosition& position, HBAbstractKey const& key, bool create) const {
  if (mKey.IsEmpty()) return false;
  HBKey<255> path;
  HBKey<15> data;
  GetKeyPath(path);
  GetDataPosKey(data);
  path.Append(data);
  path.Append(key);
  HBPosition const root = GetRoot();
  if (create && IsOpen() && !position.GetAnchor(root, path)) position.SetAnchor(root, path);
  return position.GetAnchor(root, path);
}

// --- Values ------------------------------------------------------------------------------------------------

unistring DBCatalogCommon::GetMemberData(HBAbstractKey const& key) const {
  unistring text;
  HBPosition position;
  if (GetDataPos(position)) position.Get(key, text);
  return text;
}

bool DBCatalogCommon::GetMemberData(HBAbstractKey const& key, DBData& value, DBDataType type) const {
  HBPosition position;
  if (!GetDataPos(position)) {
    value.Clear(type);
    return false;
  }
  return value.Load(GetFileUser(), position, key, type, DBData::kAllParts, HBSerialKey<5>(KUnknown)) == 0;
}

bool DBCatalogCommon::GetMemberData(HBAbstractKey const& key, HBAbstractKey& value,
                                    std::uint16_t room) const {
  HBPosition position;
  unsigned char const length = value[0];
  if (GetDataPos(position) && position.Get(key, value, room) != HBPosition::kNoNode) return true;
  value.GetKeyString()[0] = length;  // what the caller had there stays
  return false;
}

bool DBCatalogCommon::GetMemberData(HBAbstractKey const& key, void* bytes, std::uint32_t& length,
                                    std::uint32_t room) const {
  HBPosition position;
  length = 0;
  std::memset(bytes, 0, room);
  return GetDataPos(position) && position.Get(key, bytes, length, room) != HBPosition::kNoNode;
}

bool DBCatalogCommon::BeginWrite(HBPosition& position) {
  if (!IsOpen() || !GetDataPos(position)) return false;
  mIsDirty = true;
  return true;
}

void DBCatalogCommon::SetMemberData(HBAbstractKey const& key, unistring const& text) {
  HBPosition position;
  if (!BeginWrite(position)) return;
  if (text.empty()) {
    position.Delete(key);
  } else {
    position.Put(key, text);
  }
}

void DBCatalogCommon::SetMemberData(HBAbstractKey const& key, void const* bytes, std::uint32_t length) {
  HBPosition position;
  if (!BeginWrite(position)) return;
  if (length == 0) {
    position.Delete(key);
  } else {
    position.Put(key, bytes, length);
  }
}

void DBCatalogCommon::SetMemberData(HBAbstractKey const& key, HBAbstractKey const& value) {
  HBPosition position;
  if (!BeginWrite(position)) return;
  if (value.IsEmpty()) {
    position.Delete(key);
  } else {
    position.Put(key, value);
  }
}

// --- Tags and counts ---------------------------------------------------------------------------------------

bool DBCatalogCommon::HasTag(unistring const& tag) const {
  return DBObjectTags::HasTag(GetTagListString(), tag);
}

void DBCatalogCommon::AddTag(unistring const& tag) {
  unistring tags = GetTagListString();
  if (DBObjectTags::HasTag(tags, tag)) return;
  DBObjectTags::Add(tags, tag);
  SetTagListString(tags);
}

void DBCatalogCommon::RemoveTag(unistring const& tag) {
  unistring tags = GetTagListString();
  if (!DBObjectTags::HasTag(tags, tag)) return;
  DBObjectTags::Remove(tags, tag);
  SetTagListString(tags);
}

HBSerialKey<9> DBCatalogCommon::GetModCount() const {
  HBSerialKey<9> count;
  GetMemberData(KModCount, count, 10);
  return count;
}

void DBCatalogCommon::IncrementModCount() {
  HBPosition position;
  if (!GetDataPos(position)) return;
  HBSerialKey<9> count;
  position.Get(KModCount, count);
  position.Put(KModCount, HBSerialKey<9>(count.IsEmpty() ? 1 : count.GetValue() + 1));
}

}  // namespace Velmar
