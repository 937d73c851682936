#include <algorithm>
#include <iterator>
#include <optional>

#include "DBFieldCatalog.h"
#include "DBFieldSpec.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/DBHeldCalculator.h"
#include "vaultine/records/EnteredValues.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/ValuePlace.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// The guest's process has looked at all of this, too. But it may be anybody's.
DBError DBTransaction::CheckAdopted(DBRecordCursor& cursor, RowState state,
                                    std::vector<HBKey<10>> const& fields, bool isAllowed) const {
  DBTableProxy& proxy = cursor.GetTableProxy();
  DBFileUser const& fileUser = proxy.GetFileUser();
  if (proxy.IsForeignTable() || state < kNew || state > kDeleted) return kErrorNotPossible;
  if (state == kNew) {
    if (cursor.RowExists() || !proxy.GetFacts().WasTaken(fileUser.GetMainFile(), proxy.GetTableKey(),
                                                         cursor.GetRowKey().GetValue()))
      return kErrorRecordInUse;
    if (DBError const error = cursor.GetCreateAccess(); error != 0) return error;
  } else {
    HBKey<30> path;
    path.Concat(proxy.GetTableKey(), KItems, cursor.GetRowKey());
    DBLockUser const user(fileUser, mLockId);
    if (DBLockMgr::Get().FindLock(user, DBLock::MakePath(fileUser, path), kDBLockW) != kDBLockW)
      return kErrorRecordInUse;
    if (!cursor.RowExists()) return kErrorNoRecord;
    if (!isAllowed && !(state == kDeleted ? cursor.IsDeleteable() : cursor.IsWriteable()))
      return kErrorNoRecordAccess;
  }
  return CheckFields(cursor, fields);
}

DBError DBTransaction::CheckFields(DBRecordCursor const& cursor, std::vector<HBKey<10>> const& fields) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  DBFileUser const& fileUser = proxy.GetFileUser();
  if (fileUser.HasGlobalAccess()) return 0;
  auto const isNew = [&] {
    return proxy.HasOwnRecords() ||
           !fileUser.GetMainFile()->GetMasterRecList(proxy.GetTableKey()).IsSet(cursor.GetRowKey());
  };
  for (HBKey<10> const& key : fields) {
    HBSerialKey<5> owner;
    DBFieldSpec::StripRepetition(key, owner);
    if (!(key < KModCount) || fileUser.GetFieldAccess(proxy.GetTableKey(), owner) == DBField::kReadWrite)
      continue;
    if (!IsEnteredByEngine(DBField(proxy.GetFieldCatalog(), owner), isNew())) return kErrorNoWriteAccess;
  }
  return 0;
}

// What has no place in the table's records would stay there for ever. Nor does a guest say how often one has changed: that is counted
// when it is stored, and a second count beside it would damage the file.
static bool IsPlaceOfField(DBFieldCatalog& fields, HBAbstractKey const& key) {
  std::optional<ValuePlace> const place = ValuePlace::Read(key);
  if (!place) return false;
  DBField const field(fields, place->field);
  return field.Exists() && place->repetition <= std::max<int>(field.GetMaxRepetitions(), 1);
}

DBError DBTransaction::AdoptRow(DBRecordCursor& cursor, RowState state, HBPosition const& records,
                                std::vector<HBKey<10>> fields, bool isAllowed) {
  HBSerialKey<9> const& row = cursor.GetRowKey();
  DBTableProxy& proxy = cursor.GetTableProxy();
  if (state != kDeleted && !HBPosition(records).NodeExists(row)) return kErrorNoRecord;
  std::vector<HBKey<10>> copied;  // from another record, whatever the guest may change
  if (state == kNew) {
    copied.swap(fields);
    HBPosition sent;
    HBKey<255> field;
    for (sent.GetAnchor(records, row); sent.GetNext(field) != HBPosition::kNoNode;)
      fields.emplace_back(field);
  }
  DBError error = LockTable(proxy);
  std::erase_if(fields, [&](HBKey<10> const& key) { return !IsPlaceOfField(proxy.GetFieldCatalog(), key); });
  std::vector<HBKey<10>> own;
  if (!copied.empty()) {
    std::ranges::copy_if(fields, std::back_inserter(own), [&](HBKey<10> const& key) {
      return std::ranges::find(copied, key) == copied.end();
    });
  }
  if (error == 0) error = CheckAdopted(cursor, state, copied.empty() ? fields : own, isAllowed);
  if (error != 0) return error;
  if (state == kNew) DBAccess::NoteCreatedRow(proxy.GetFileUser(), proxy.GetTableKey(), row);
  DBHeldRow& held = AddRow(cursor, state);
  held.isFinished = true;
  if (state != kNew)
    proxy.GetRowLocks().NoteMoved(row.GetValue(), mId);  // the lock manager has given it to the guest
  if (state == kDeleted) return 0;
  error = TakeValues(cursor, held, records, row, fields);
  for (HBKey<10> const& key : copied) {  // of what its maker has not seen he has calculated nothing
    DBField const field(proxy.GetFieldCatalog(), DBFieldSpec(HBKey<15>(key)).GetFieldKey());
    if (field.GetFieldType() == DBField::kCalculation) GetCalculator(held).Note(cursor, held, key, false);
  }
  return error;
}

// Those that are not there are emptied.
DBError DBTransaction::TakeValues(DBRecordCursor const& cursor, DBHeldRow& held, HBPosition const& from,
                                  HBAbstractKey const& record, std::vector<HBKey<10>> const& fields) {
  constexpr std::size_t kMostInMemory = 64 << 10;  // of one value
  HBPosition source;
  std::string nodes;
  DBRowValues values;
  if (!HBPosition(from).ReadTree(record, nodes, kMostInMemory) || !source.GetAnchor(from, record))
    return kErrorNoRecord;
  values.LookAt(nodes);
  cursor.GetTableProxy().NoteWorkingValue();
  for (HBKey<10> const& field : fields) {
    DBRowValues::Value const value = values.Find(field);
    if (!value) {
      held.Delete(field);
    } else if (value.GetKind() != DBRowValues::kInFile) {
      held.SetTree(field, value.GetTree());
    } else {
      HBPosition copy;
      copy.SetAnchor(cursor.GetRecordFileUser().GetTempFile(), cursor.GetTableProxy().GetCopyPath(held.row));
      if (!copy.CopyFrom(source, field, 0, nullptr)) return kErrorReadWrite;
      held.Set(field, DBRowValues::kInFile);
    }
  }
  return 0;
}

}  // namespace Velmar
