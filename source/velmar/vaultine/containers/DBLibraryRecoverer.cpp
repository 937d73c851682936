#include "DBLibraryRecoverer.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBLibrary.h"
#include "DBLogger.h"
#include "DBRecordCursor.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Digits.h"
#include "vaultine/containers/LibraryEntry.h"

namespace Velmar {

namespace {

unistring GetTableName(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  return table == KUnknown ? unistring() : fileUser.GetTableCatalog().GetMemberName(table);
}

// Whether the database has all that it should have of it. Whoever puts the same again mends files outside.
bool IsWhole(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& entry) {
  DBBinaryData value(&fileUser, table, entry);
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    ByteBuffer* data = nullptr;
    if (value.IsStreamBacked(value.GetType(i))) continue;
    if (value.GetData(i, data) != 0 || data->ForEachPart([](auto...) { return Error(); }) != 0) return false;
  }
  return true;
}

// Makes a record for each, and gives up what kept the content without one when the record is in the file.
class Rescue {
public:
  Rescue(DBFileUser& fileUser, RecoverInfo& info)
      : mFileUser(fileUser),
        mInfo(info),
        mFields(fileUser.GetTableProxy(info.GetTarget().table).GetFieldCatalog()) {}

  DBError Run() {
    constexpr std::size_t kAtOnce = 100;
    std::vector<RecoverInfo::Stranded> const stranded = std::exchange(mInfo.GetStranded(), {});
    for (RecoverInfo::Stranded const& object : stranded) {
      if (DBError const error = Move(object); error != 0) Keep(object, error);
      if (mMoved.size() >= kAtOnce) Commit();
    }
    Commit();
    if (mCount != 0) mInfo.Log(115, 0, std::vector{ToDigits(mCount), ToDigits(mSize)});
    return mFirstError;
  }

private:
  struct Moved {
    RecoverInfo::Stranded object;
    std::uint32_t count;
    std::int64_t size;
  };

  void Keep(RecoverInfo::Stranded const& object, DBError const& error) {
    mInfo.GetStranded().push_back(object);
    if (mFirstError == 0) mFirstError = error;
  }

  DBError Move(RecoverInfo::Stranded const& object) {
    RecoverInfo::Target const& target = mInfo.GetTarget();
    DBData value;
    value.Clear(kDataContainer);
    DBBinaryData& container = value.GetBinaryData(true);
    container.Reset(&mFileUser, object.table, object.entry);
    if (!container.GetStored()) return kErrorMissing;
    std::int64_t embedded = 0;
    std::int64_t external = 0;
    std::int16_t files = 0;
    container.GetTotalSize(embedded, external, files);
    DBRecordCursor record(mFileUser, target.table);
    if (DBError const error = record.Create(mTransaction); error != 0) return error;
    DBError error = Put(record, target.container, value);
    if (unistring const name = GetTableName(mFileUser, object.table); error == 0 && !name.empty()) {
      static_cast<void>(value.SetAsText(name, mFileUser.GetLocale()));
      error = Put(record, target.text, value);
    }
    if (error != 0) {
      static_cast<void>(mTransaction.RemoveRow(record));
      return error;
    }
    mMoved.push_back({object, LibraryEntry::GetCount(mFileUser.GetMainFile(), object.table, object.entry),
                      embedded + external});
    return 0;
  }

  DBError Put(DBRecordCursor& record, HBSerialKey<5> const& key, DBData& value) {
    DBField const field(mFields, key);
    if (!field.Exists()) return kErrorNoField;
    return record.PutData(mTransaction, value, DBFieldSpec(mInfo.GetTarget().table, key), field, nullptr,
                          false);
  }

  void Commit() {
    DBError const error = mTransaction.Commit(nullptr, false);  // nobody enters what else its table requires
    for (Moved const& moved : std::exchange(mMoved, {})) {
      if (error != 0) {
        Keep(moved.object, error);
        continue;
      }
      ++mCount;
      mSize += moved.size;
      DBError const released = DBLibrary::AdjustReferenceCount(
          mFileUser, moved.object.table, moved.object.entry,
          -static_cast<std::int32_t>(std::min<std::uint32_t>(moved.count, INT32_MAX)));
      if (mFirstError == 0) mFirstError = released;
    }
    if (error != 0) mTransaction.Abort();
  }

  DBFileUser& mFileUser;
  RecoverInfo& mInfo;
  DBFieldCatalog& mFields;
  DBTransaction mTransaction;
  std::vector<Moved> mMoved;
  std::int64_t mCount = 0;
  std::int64_t mSize = 0;
  DBError mFirstError;
};

}  // namespace

bool DBLibraryRecoverer::ApplyReferenceCountDeltas(DBLibraryMemberChecker* checker) {
  HBFile* const file = mFileUser.GetMainFile();
  if (!file || file->IsReadOnly()) return false;
  if (checker) {
    DBLibrary library(mFileUser, mTable);
    for (HBSerialKey<5> const& key : LibraryEntry::GetAll(file, mTable)) {
      if (DBLibraryMember member(library, key); (*checker)(member)) ++mFound[key];
    }
  }
  LibraryEntry::Recovered recovered = LibraryEntry::Rebuild(file, mTable, mFound);
  for (auto const& [entry, count] : mFound) {
    if (!IsWhole(mFileUser, mTable, entry)) ++recovered.lost;
  }
  {
    DBContainerUses& uses = *mFileUser.GetMainFile()->GetContainerUses();
    std::lock_guard const lock(uses.mutex);
    uses.knowsLoose = false;
  }
  if (recovered.changes.empty() && recovered.stranded.empty() && recovered.lost == 0) return false;
  unistring const name = GetTableName(mFileUser, mTable);
  unistring const number =
      ToDigits(mTable == KUnknown ? 0 : static_cast<std::int64_t>(mTable.GetSerialKeyValue()));
  mTable == KUnknown ? mInfo.Log(103, 0) : mInfo.Log(104, 0, number);
  for (std::int64_t const change : recovered.changes)
    mInfo.Log(105, 0, std::vector{name, number, ToDigits(change)});
  for (HBSerialKey<5> const& entry : recovered.stranded) mInfo.GetStranded().push_back({mTable, entry});
  if (!recovered.stranded.empty())
    mInfo.Log(106, 0, ToDigits(static_cast<std::int64_t>(recovered.stranded.size())));
  // Whoever reads such a container finds it empty.
  if (recovered.lost != 0) mInfo.Log(107, 0, ToDigits(static_cast<std::int64_t>(recovered.lost)));
  return !recovered.changes.empty();
}

DBError DBLibraryRecoverer::MoveStrandedObjects(DBFileUser& fileUser, RecoverInfo& info) {
  if (info.GetStranded().empty()) return 0;
  if (!fileUser.GetTableCatalog().MemberExists(info.GetTarget().table)) return kErrorNoTable;
  return Rescue(fileUser, info).Run();
}

}  // namespace Velmar
