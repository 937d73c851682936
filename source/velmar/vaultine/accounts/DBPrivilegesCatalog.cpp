#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBPrivileges.h"
#include "vaultine/accounts/Tampering.h"

namespace Velmar {

namespace {

using Sets = DBMemberTypedIterator<DBPrivileges>;

// The sets of every file.
DBError CreateMissingBuiltIns(DBPrivilegesCatalog& catalog) {
  for (HBSerialKey<7> const* const key :
       {&DBPrivileges::KFullAccess(), &DBPrivileges::KDataEntry(), &DBPrivileges::KReadOnly()}) {
    if (catalog.MemberExists(*key)) continue;
    DBPrivileges set(catalog, KUnknown);
    set.AllowModificationsOfBuiltIns(true);
    DBError error = set.Create(key);
    if (error == 0) error = set.SetName(set.GetName());
    if (error == 0 || error == kErrorNotFormulaName) {
      set.SetBuiltInRights();
      error = set.Commit(true);
    }
    if (error != 0) {
      set.Abort();
      return error;
    }
  }
  return 0;
}

}  // namespace

DBPrivilegesCatalog::DBPrivilegesCatalog(DBFileUser& fileUser)
    : DBSecurityCatalog(fileUser, KPrivileges, kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)),
      M_DBCrcIndex(static_cast<DBCatalog&>(*this)) {}

DBError DBPrivilegesCatalog::Create() {
  if (DBError const error = DBCatalog::Create(); error != 0) return error;
  DBError const error = CreateMissingBuiltIns(*this);
  if (error != 0) Abort();
  return error;
}

DBError DBPrivilegesCatalog::Open(bool force) {
  return GetFileUser().HasGlobalAccess() ? DBCatalog::Open(force) : kErrorNeedsFullAccess;
}

// The sets of every file don't open as others do.
bool DBPrivilegesCatalog::DoPostMemberRecover(Task& task, RecoverInfo& info) {
  bool repaired = false;
  Sets sets(*this, kByKey);
  while (DBPrivileges* const set = sets.GetNext()) {
    if (IsSealed(*set)) continue;
    set->AllowModificationsOfBuiltIns(true);
    repaired |= set->Open(true) == 0 && set->DoRecover(task, info) && set->Commit(true) == 0;
  }
  info.LogFailure(CreateMissingBuiltIns(*this));  // a file without any would be refused
  return DBSecurityCatalog::DoPostMemberRecover(task, info) || repaired;
}

// Every file has the three sets.
bool DBPrivilegesCatalog::HasBeenTampered() {
  std::vector<HBSerialKey<7>> keys;
  return !GetSealedMembers(keys) || keys.empty() || HasChangedMember<DBPrivileges>(*this, keys);
}

DBError DBPrivilegesCatalog::StripAllCalculationText() {
  Sets sets(*this, kByKey);
  while (DBPrivileges* const set = sets.GetNext()) {
    DBError const refused = set->Open();
    if (refused == kErrorBuiltIn) continue;  // the sets of every file have no formulas
    if (refused != 0) return refused;
    set->StripAllCalculationText();
    if (DBError const error = set->Commit(false); error != 0) return error;
  }
  return Commit(false);
}

HBSerialKey<7> DBPrivilegesCatalog::FindFieldReference(std::vector<HBSerialKey<5>> const& tables,
                                                       HBSerialKey<5> const& field) {
  Sets sets(*this, kByKey);
  while (DBPrivileges const* const set = sets.GetNext()) {
    if (set->CalculationUsesField(tables, field)) return set->GetKey();
  }
  return KUnknown;
}

}  // namespace Velmar
