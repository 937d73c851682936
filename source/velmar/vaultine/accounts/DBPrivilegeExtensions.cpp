#include "DBPrivilegeExtensions.h"

#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBPrivileges.h"
#include "support/Digest.h"
#include "support/Digits.h"
#include "support/Unicode.h"
#include "vaultine/accounts/AccountTexts.h"
#include "vaultine/accounts/Tampering.h"
#include "vaultine/catalog/DBCatalogList.h"

namespace Velmar {

// Below the node of an extended privilege:
//   02      who has it, as the key of one byte: 00 all privilege sets, 01 those below 05, 02 or none: no set
//   05 / P  an empty value for privilege set P
//   03      description        04  digest, 16 bytes        10  keyword
// "qnapp" for full access alone: 02 holds 01 01, and there is 05 / 01.

namespace {

using Extensions = DBMemberTypedIterator<DBPrivilegeExtensions>;

std::vector<HBSerialKey<7>> GetAllSets(DBFileUser& fileUser) {
  std::vector<HBSerialKey<7>> keys;
  DBCatalog::DBMemberIterator sets(fileUser.GetPrivilegesCatalog(), DBCatalog::kByKey);
  while (sets.Next()) keys.push_back(sets.CurrentKey());
  return keys;
}

HBKey<15> ListEntry(HBAbstractKey const& privilegeSet) noexcept {
  HBKey<15> path;
  path.Concat(KItems, privilegeSet);
  return path;
}

}  // namespace

DBPrivilegeExtensions::DBPrivilegeExtensions(DBPrivilegeExtensionsCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBPrivilegeExtensions::DBPrivilegeExtensions(DBFileUser const& fileUser, HBAbstractKey const& key)
    : DBPrivilegeExtensions(fileUser.GetPrivilegeExtensionsCatalog(), key) {}
DBPrivilegeExtensions::DBPrivilegeExtensions(DBFileUser const& fileUser, BuiltInExtensions which)
    : DBPrivilegeExtensions(
          fileUser, fileUser.GetPrivilegeExtensionsCatalog().GetKeyByName(kBuiltInExtensions[which])) {}

// --- Who has it --------------------------------------------------------------------------------------------

DBPrivilegeExtensions::SharingState DBPrivilegeExtensions::GetSharingState() const {
  HBKey<7> state(KNull);
  bool const isKnown = GetMemberData(KStatus, state, 8) && state.Length() == 2 && state[2] <= kNoSet;
  return isKnown ? static_cast<SharingState>(state[2]) : kNoSet;
}

void DBPrivilegeExtensions::SetSharingState(SharingState state) {
  SetMemberData(KStatus, HBKey<2>(static_cast<int>(state)));
}

bool DBPrivilegeExtensions::IsPrivilegeSetInList(HBAbstractKey const& privilegeSet) const {
  SharingState const state = GetSharingState();
  HBPosition position;
  return state == kAllSets ||
         (state == kListedSets && GetDataPos(position) && position.NodeExists(ListEntry(privilegeSet)));
}

std::vector<HBSerialKey<7>> DBPrivilegeExtensions::GetPrivilegeSetList() const {
  std::vector<HBSerialKey<7>> sets;
  if (GetSharingState() != kNoSet) sets = GetAllSets(GetFileUser());
  std::erase_if(sets, [&](HBSerialKey<7> const& set) { return !IsPrivilegeSetInList(set); });
  return sets;
}

bool DBPrivilegeExtensions::AnyPrivilegeSetInList() const {
  SharingState const state = GetSharingState();
  HBPosition list;
  HBKey<255> entry;
  return state == kAllSets || (state == kListedSets && GetDataPos(list, KItems, false) &&
                               list.GetNext(entry) != HBPosition::kNoNode);
}

void DBPrivilegeExtensions::AddPrivilegeSet(HBAbstractKey const& privilegeSet) {
  switch (GetSharingState()) {
    case kAllSets:
      AddAllPrivilegeSets();
      return;
    case kNoSet:
      RemoveAllPrivilegeSets();
      break;
    case kListedSets:
      break;
  }
  if (HBPosition position; BeginWrite(position)) position.Put(ListEntry(privilegeSet), nullptr, 0);
}

void DBPrivilegeExtensions::AddAllPrivilegeSets() {
  HBPosition position;
  if (!BeginWrite(position)) return;
  for (HBSerialKey<7> const& set : GetAllSets(GetFileUser())) position.Put(ListEntry(set), nullptr, 0);
  SetSharingState(kListedSets);
}

void DBPrivilegeExtensions::RemovePrivilegeSet(HBAbstractKey const& privilegeSet) {
  switch (GetSharingState()) {
    case kAllSets:
      AddAllPrivilegeSets();
      break;
    case kNoSet:
      RemoveAllPrivilegeSets();
      return;
    case kListedSets:
      break;
  }
  if (HBPosition position; BeginWrite(position)) position.Delete(ListEntry(privilegeSet));
}

void DBPrivilegeExtensions::RemoveAllPrivilegeSets() {
  if (HBPosition position; BeginWrite(position)) position.Delete(KItems);
  SetSharingState(kListedSets);
}

// In another file the keys may be those of sets that are not to have it.
DBError DBPrivilegeExtensions::Duplicate(DBCatalogMember const& source) {
  if (DBError const error = CreateCopy(source); error != 0) return error;
  std::vector<HBKey<255>> others;
  HBPosition list;
  if (!GetDataPos(list, KItems, false)) return 0;
  for (HBKey<255> set; list.GetNext(set) != HBPosition::kNoNode;) {
    DBPrivileges const own(GetFileUser(), set);
    DBPrivileges const original(source.GetFileUser(), set);
    if (!own.Exists() || own.GetNameNonLocalized() != original.GetNameNonLocalized()) others.push_back(set);
  }
  for (HBKey<255> const& set : others) list.Delete(set);
  return 0;
}

// --- Keyword and digest ------------------------------------------------------------------------------------

unistring DBPrivilegeExtensions::GetDescription() const {
  static constexpr std::uint32_t kTexts[] = {128, 129, 130, 131, 132, 133, 136, 137, 134};
  unistring const own = GetMemberData(KDescription);
  if (!own.empty()) return own;
  unistring const name = GetName();
  for (std::size_t i = 0; i < std::size(kTexts); ++i) {
    if (name.CaseInsensitiveEqual(kBuiltInExtensions[i])) return GetAccountText(kTexts[i], u"");
  }
  return {};
}

DBError DBPrivilegeExtensions::ValidateName(unistring const& name) const {
  if (int const error = Unicode::ASCIIAlphaNumeric(name); error != 0) return error;
  if (DBError const error = BasicValidateName(name); error != 0) return error;
  return static_cast<DBPrivilegeExtensionsCatalog&>(GetParentCatalog()).IsNameUnique(name, GetKey())
             ? 0
             : kErrorNameInUse;
}

CRC DBPrivilegeExtensions::ComputeCRC() const {
  CRCContext context;
  context.Update(GetName());
  context.Update(GetMemberData(KDescription));
  std::uint8_t const state = GetSharingState();
  context.Update(&state, 1);
  if (HBPosition list; GetDataPos(list, KItems, false)) {
    for (HBKey<255> entry; list.GetNext(entry) != HBPosition::kNoNode;) entry.UpdateCRC(context);
  }
  return context.Get();
}

DBError DBPrivilegeExtensions::DoCommitProcessing(InteractiveErrorHandler* handler) {
  return ValidateAndSeal(*this, handler);
}

bool DBPrivilegeExtensions::DoRecover(Task& task, RecoverInfo& info) {
  constexpr int kDamagedEntry = 8464;
  if (!IsSealed(*this)) RemoveAllPrivilegeSets();  // nobody gets it by what was damaged
  bool repaired = DBCatalogMember::DoRecover(task, info);
  repaired |= RecoverName(info, static_cast<DBPrivilegeExtensionsCatalog&>(GetParentCatalog()));
  std::vector<HBKey<255>> damaged;
  HBPosition list;
  if (!GetDataPos(list, KItems, false)) return repaired;
  for (HBKey<255> set; list.GetNext(set) != HBPosition::kNoNode;) {
    if (!set.IsValidSerialKey()) damaged.push_back(set);
  }
  for (HBKey<255> const& set : damaged) {
    list.Delete(set);
    info.Log(69, kDamagedEntry, ToDigits(set.GetSerialKeyValue()));
  }
  return repaired || !damaged.empty();
}

// --- Catalog -----------------------------------------------------------------------------------------------

DBPrivilegeExtensionsCatalog::DBPrivilegeExtensionsCatalog(DBFileUser& fileUser)
    : DBSecurityCatalog(fileUser, KPrivilegeExtensions, kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)) {}

DBError DBPrivilegeExtensionsCatalog::Create() {
  if (DBError const error = DBCatalog::Create(); error != 0 || !IsNew() || GetMemberCount() != 0)
    return error;
  for (std::size_t i = 0; i < std::size(DBPrivilegeExtensions::kBuiltInExtensions); ++i) {
    DBPrivilegeExtensions extension(*this, KUnknown);
    DBError error = extension.Create();
    if (error == 0) error = extension.SetName(DBPrivilegeExtensions::kBuiltInExtensions[i]);
    if (error == 0) {
      if (i == DBPrivilegeExtensions::kReauthenticate10) extension.AddAllPrivilegeSets();
      error = extension.Commit(true);
    }
    if (error != 0) {
      extension.Abort();
      Abort();
      return error;
    }
  }
  return 0;
}

DBError DBPrivilegeExtensionsCatalog::Open(bool force) {
  DBError const error = MayStore(nullptr, false);
  return error == 0 ? DBCatalog::Open(force) : error;
}

DBError DBPrivilegeExtensionsCatalog::MayStore(DBCatalogMember const*, bool) {
  return GetFileUser().HasAccess(DBPrivileges::kManageExtendedPrivileges) ? 0 : kErrorNeedsFullAccess;
}

bool DBPrivilegeExtensionsCatalog::IsEnabled(unistring const& keyword) {
  std::lock_guard const lock(mMutex);
  if (!mEnabledIsKnown) {
    mEnabled.clear();
    Extensions extensions(*this, kByKey);
    while (DBPrivilegeExtensions const* const extension = extensions.GetNext()) {
      if (extension->AnyPrivilegeSetInList()) mEnabled.insert(extension->GetName());
    }
    mEnabledIsKnown = true;
  }
  return mEnabled.contains(keyword);
}

bool DBPrivilegeExtensionsCatalog::HasBeenTampered() {
  std::vector<HBSerialKey<7>> keys;
  return !GetSealedMembers(keys) || HasChangedMember<DBPrivilegeExtensions>(*this, keys);
}

void DBPrivilegeExtensionsCatalog::DeleteCustomListNodeForConversion() {
  if (IsOpen()) GetList(KCustomList).Clear();
}

void DBPrivilegeExtensionsCatalog::ClearCachedData() {
  {
    std::lock_guard const lock(mMutex);
    mEnabledIsKnown = false;
  }
  DBCatalog::ClearCachedData();
}

void DBPrivilegeExtensionsCatalog::ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) {
  {
    std::lock_guard const lock(mMutex);
    mEnabledIsKnown = false;
  }
  DBCatalog::ClearCachedData(key, spare);
}

}  // namespace Velmar
