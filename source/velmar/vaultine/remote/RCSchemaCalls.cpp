#include "vaultine/remote/RCSchemaCalls.h"

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBIndexTree.h"
#include "DBKeys.h"
#include "DBTable.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/GuestRights.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RCSerialize.h"

namespace Velmar {

namespace {

// The names of those who have what somebody wants.
unistring GetHolders(DBError const& error, bool& isSelfConflict) {
  DBLockError detail(error.GetCode());
  if (!detail.Retrieve(error)) return {};
  isSelfConflict = detail.IsSelfConflict();
  return unistring(detail.GetUserNameList().substr(0, kMostNames));
}

bool IsTable(DBFileUser const& fileUser, HBAbstractKey const& table) {
  return table.IsValidSerialKey() && IsBaseTableKey(table) && fileUser.GetTableCatalog().TableExists(table);
}

// Whoever may enter them also says what the next one is, as in DBField::SetNextSerialValue.
bool MayTakeNumbers(NetGuestFile const& guest, HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                    std::uint32_t flags) {
  OwnRights const own(guest);
  if (!own) return false;
  DBFileUser const& fileUser = *own;
  if (fileUser.HasGlobalAccess()) return true;
  std::uint8_t const access = fileUser.GetFieldAccess(table, field);
  if (flags == RCSerialize::kRead) return access != DBField::kNoAccess;
  if (fileUser.IsReadOnly()) return false;
  return flags & RCSerialize::kStore ? access == DBField::kReadWrite && fileUser.MayEnterRecords(table)
                                     : MayChangeRecords(fileUser, table);
}

// As the field has it. By a step of his own a guest could lead the numbers back, and others would get the same ones again.
std::int32_t GetSerialStep(NetGuestFile const& guest, HBAbstractKey const& table, HBAbstractKey const& field,
                           std::int32_t wanted) {
  if (guest.MayDoAll()) return wanted;
  HBKey<30> path;
  path.Concat(table, KCatalog, KItems, field);
  HBPosition place;
  DBField::FieldDefinition definition;
  if (place.GetAnchor(guest.GetFileUser().GetMainFile(), path)) definition.Read(place);
  return definition.serialIncrement;
}

}  // namespace

// --- Serial numbers ----------------------------------------------------------------------------------------

DBError RCHostSerialize::Call(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                              HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                              std::uint32_t flags) {
  ResetCallPush();
  Push(table);
  Push(field);
  Push(value);
  Push(step);
  Push(flags);
  if (Error const error = Send(); error != 0) return DBError(error);
  Pop(value);
  auto const error = Pop<std::int32_t>();
  if (HasFailed()) return kErrorHostLost;
  if (error != kErrorSchemaInUse) return error;
  DBLockError detail(error, kDBLockX, DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, table));
  unistring names;
  Pop(names);
  detail.SetUserNameList(names);
  detail.SetSelfConflict(Pop<std::uint8_t>() != 0);
  return DBError(detail);
}

bool RCHostSerialize::Perform() {
  auto const flags = Pop<std::uint32_t>();
  auto const step = Pop<std::int32_t>();
  unistring value;
  Pop(value);
  HBKey<10> field(KNull);
  HBKey<10> table(KNull);
  Pop(field);
  Pop(table);
  DBError error = kErrorTooManyGuests;
  if (RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this)) {
    DBFileUser& fileUser = guest->GetFileUser();
    error = !IsTable(fileUser, table) || !field.IsValidSerialKey() ? DBError(kErrorNoField)
            : !MayTakeNumbers(*guest, table, field, flags)
                ? DBError(kErrorAccessDenied)
                : RCSerialize::NextSerialValue(fileUser, table, field, value,
                                               GetSerialStep(*guest, table, field, step), flags);
    if (error == 0 && (flags & RCSerialize::kAdvance)) error = guest->KeepSerialNumbers();
  }
  ResetPerformPush();
  if (error == kErrorSchemaInUse) {
    bool isSelfConflict = false;
    unistring const names = GetHolders(error, isSelfConflict);
    Push(std::uint8_t{isSelfConflict});
    Push(names);
  }
  Push(static_cast<std::int32_t>(error.GetCode()));
  Push(value);
  return true;
}

// --- Tables ------------------------------------------------------------------------------------------------

DBError RCUpdateTable::Call(HBSerialKey<5> const& table) {
  ResetCallPush();
  Push(table);
  return DBError(Send());
}

bool RCUpdateTable::Perform() {
  HBKey<10> table(KNull);
  Pop(table);
  if (RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this)) {
    NetGuestFile::Turn const turn(*guest);
    // The guest has the lock of the table.
    if (turn && guest->GetFileUser().HasGlobalAccess() && IsTable(guest->GetFileUser(), table)) {
      guest->ReadGlobalsOfFile();
      static_cast<void>(
          DBRecordContext::Get().ApplySchemaChanges(guest->GetFileUser(), HBSerialKey<5>(table), false));
    }
  }
  ResetPerformPush();
  return true;
}

// --- Indexes -----------------------------------------------------------------------------------------------

DBError RCBuildIndex::Call(HBSerialKey<5> const& table, HBSerialKey<5> const& field, std::uint32_t options) {
  ResetCallPush();
  Push(options);
  Push(field);
  Push(table);
  if (Error const error = Send(); error != 0) return DBError(error);
  auto const error = Pop<std::uint16_t>();
  unistring names;
  Pop(names);
  if (HasFailed()) return kErrorHostLost;
  if (names.empty()) return int{error};
  DBLockError detail(error);
  detail.SetUserNameList(names);
  return DBError(detail);
}

bool RCBuildIndex::Perform() {
  HBKey<10> table(KNull);
  HBKey<10> field(KNull);
  Pop(table);
  Pop(field);
  auto const options = Pop<std::uint32_t>();
  DBError error = kErrorFileClosed;
  if (RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this)) {
    NetGuestFile::Turn const turn(*guest);
    if (turn && IsTable(guest->GetFileUser(), table) && field.IsValidSerialKey()) {
      DBFileUser& fileUser = guest->GetFileUser();
      DBField wanted(fileUser, HBSerialKey<5>(table), HBSerialKey<5>(field));
      error = wanted.BuildIndexIfMissing(options);
      // Its definition may still ask for one that somebody has deleted.
      DBIndexTree const tree(fileUser.GetMainFile(), HBSerialKey<5>(table), HBSerialKey<5>(field));
      bool const isGone = (DBIndexTree::GetKinds(options) & ~tree.GetKinds()) != 0;
      if (error == 0 && isGone) error = DBIndexContext::Get().Build(wanted, options);
    }
  }
  bool isSelfConflict = false;
  unistring const names = GetHolders(error, isSelfConflict);
  ResetPerformPush();
  Push(names);
  Push(static_cast<std::uint16_t>(error.GetCode()));
  return true;
}

}  // namespace Velmar
