#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "vaultine/accounts/Tampering.h"

namespace Velmar {

namespace {

constexpr int kInsufficientAccess = 207;
constexpr int kSpacesAround = 8200;

using Sets = DBMemberTypedIterator<DBPrivileges>;

DBPrivileges::AccessQuad Quad(int object, int second) noexcept {
  return {static_cast<DBAccessLevel>(object), static_cast<DBAccessLevel>(second), DBAccessLevel::kNone,
          DBAccessLevel::kReadWrite};
}

}  // namespace

DBPrivilegesCatalog::DBPrivilegesCatalog(DBFileUser& fileUser)
    : DBSecurityCatalog(fileUser, KPrivileges, kNeedMemberNameUnique),
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)),
      M_DBCrcIndex(static_cast<DBCatalog&>(*this)) {}

DBError DBPrivilegesCatalog::Create() {
  if (DBError const error = DBCatalog::Create(); error != 0) return error;
  struct {
    HBSerialKey<7> const& key;
    DBAccess::RowLevel changes;  // creating, editing and deleting records
    std::uint16_t options;
    int objects;
  } const sets[] = {{DBPrivileges::KFullAccess(), DBAccess::kAllRows, 0xFFFF, 3},
                    {DBPrivileges::KDataEntry(), DBAccess::kAllRows, 0x6304, 2},
                    {DBPrivileges::KReadOnly(), DBAccess::kNoRows, 0x6304, 2}};
  for (auto const& wanted : sets) {
    DBPrivileges set(*this, KUnknown);
    set.AllowModificationsOfBuiltIns(true);
    DBError error = set.Create(&wanted.key);
    if (error == 0) error = set.SetName(set.GetName());
    if (error == 0 || error == kSpacesAround) {
      DBAccess access;
      access.SetRowAccessLevel(DBAccess::kCreate, wanted.changes);
      access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
      access.SetRowAccessLevel(DBAccess::kEdit, wanted.changes);
      access.SetRowAccessLevel(DBAccess::kDelete, wanted.changes);
      access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
      set.SetDefaultTableAccess(access);
      set.SetFileOptions(wanted.options);
      set.SetDefaultApplicationAccess(KLayoutDefs, Quad(wanted.objects, 3));
      set.SetDefaultApplicationAccess(KScriptDefs, Quad(wanted.objects, 1));
      set.SetDefaultApplicationAccess(KValueLists, Quad(wanted.objects, 1));
      error = set.Commit(true);
    }
    if (error != 0) {
      set.Abort();
      Abort();
      return error;
    }
  }
  return 0;
}

DBError DBPrivilegesCatalog::Open(bool force) {
  return GetFileUser().HasGlobalAccess() ? DBCatalog::Open(force) : kInsufficientAccess;
}

// The sets of every file don't open as others do.
bool DBPrivilegesCatalog::DoPostMemberRecover(Task& task, RecoverInfo& info) {
  bool repaired = false;
  Sets sets(*this, kByKey);
  while (DBPrivileges* const set = sets.GetNext()) {
    CRC kept;
    static_cast<void>(set->GetCRC(kept));
    if (kept == set->ComputeCRC()) continue;
    set->AllowModificationsOfBuiltIns(true);
    repaired |= set->Open(true) == 0 && set->Commit(true) == 0;
  }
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
    if (set->Open() != 0) continue;  // the sets of every file have no formulas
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
