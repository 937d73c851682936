#include <algorithm>
#include <utility>

#include "DBBitmap.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBLogger.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "HBStreams.h"
#include "support/Digits.h"
#include "support/Task.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/schema/ValuePlace.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

namespace {

// Plain letters need no look at how they are compressed, and most values have nothing else.
bool IsPlain(std::string_view bytes) noexcept {
  return std::all_of(bytes.begin(), bytes.end(), [](char c) { return c >= 0x20 && c < 0x7F; });
}

// Reads all records of a table in a file that was damaged. What is no record or no value goes; values without a field get
// one back; and the list of all records is made of those that are there. The caller has the fields open in an edit. Nobody
// else works in the table meanwhile.
class RecordRecovery {
public:
  RecordRecovery(DBFieldCatalog& fields, Task& task, RecoverInfo& info)
      : mFields(fields),
        mTask(task),
        mInfo(info),
        mTable(fields.GetFileUser().GetMainFile(), fields.GetTableKey()) {}

  // Whether something was repaired. A stopped one leaves the list and the counter: they would lack records.
  bool Run() {
    DBFileUser& fileUser = mFields.GetFileUser();
    DBTempRidList rows(fileUser);
    HBSerialKey<9> last(KNull);
    if (!CheckRecords(rows, last)) return mHasRepaired;
    HBPosition global;
    if (global.GetAnchor(mTable, KGlobal)) CheckRecord(global, true);
    if (DBContainerStore::Get().Recover(fileUser, HBSerialKey<5>(mFields.GetTableKey()), mContainers, mInfo))
      mHasRepaired = true;

    HBKey<15> known(KNull);
    bool const isCounted = mTable.Get(KSerNum, known) == HBPosition::kLeafNode && DBBitmap::IsRowKey(known);
    if (!last.IsEmpty() && !(isCounted && !(known < last))) {
      mTable.Put(KSerNum, last);
      mInfo.Log(101, 8478);
      mHasRepaired = true;
    }
    DBRidList& all = fileUser.GetMainFile()->GetMasterRecList(mFields.GetTableKey());
    all.Grab();
    all.Clear();  // it may be damaged, and is not read
    all.Copy(rows);
    {
      HBWholeChange const change(fileUser.GetMainFile());  // a part of it would hide records
      all.Flush(false);
    }
    all.Release();
    fileUser.GetMainFile()->GetTableChanges(mFields.GetTableKey()).CountCommit();
    fileUser.GetTableProxy(mFields.GetTableKey()).TouchChangeCount();
    return mHasRepaired;
  }

private:
  bool CheckRecords(DBTempRidList& rows, HBSerialKey<9>& last) {
    HBPosition records;
    if (!records.GetAnchor(mTable, KItems)) return true;
    std::vector<HBKey<255>> damaged;
    HBKey<255> key;
    std::int64_t count = 0;
    for (HBPosition::NodeState state; (state = records.GetNext(key)) != HBPosition::kNoNode;) {
      if (!mTask.Continue(++count)) return false;
      if (state != HBPosition::kBranchNode || !DBBitmap::IsRowKey(key)) {
        damaged.push_back(key);
        continue;
      }
      last = key;
      rows.Add(last);
      if (HBPosition record; record.GetAnchor(records, key)) CheckRecord(record, false);
    }
    for (HBKey<255> const& gone : damaged) {
      Remove(records, gone);
      ++mInfo.GetCounts().removedRecords;
      mInfo.Log(63, 8460);
    }
    return true;
  }

  void CheckRecord(HBPosition& record, bool isGlobal) {
    mDamaged.clear();
    mDoubtful.clear();
    mValues.clear();
    record.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
      if (key == KModCount || key == KIncarnationID) return;
      std::optional<ValuePlace> const place = ValuePlace::Read(key);
      if (!place) {
        mDamaged.emplace_back(key);
        return;
      }
      if (mValues.empty() || !(mValues.back().first == place->field))
        mValues.emplace_back(place->field, place->repetition);
      mValues.back().second = place->repetition;
      if (state == HBPosition::kBranchNode || !IsPlain(value)) mDoubtful.emplace_back(place->field, key);
    });
    for (auto const& [field, key] : mDoubtful) {
      if (Know(field).isContainer) {
        CountContainer(record, key);
      } else if (!HBUnicodeIStream(record, key).CheckStream()) {
        mDamaged.push_back(key);
      }
    }
    for (HBKey<255> const& key : mDamaged) {
      Remove(record, key);
      ++mInfo.GetCounts().removedValues;
      mInfo.Log(64, 8461);
    }
    for (auto const& [field, repetitions] : mValues) {
      if (repetitions > Know(field).repetitions) RecoverField(field, repetitions, isGlobal);
    }
  }

  // Indexes that name it go first: they are built anew in the end, which a kill may prevent.
  void Remove(HBPosition& from, HBAbstractKey const& key) {
    if (!std::exchange(mHasRemoved, true)) mTable.Delete(KIndex);
    from.Delete(key);
    mHasRepaired = true;
  }

  void CountContainer(HBPosition const& record, HBAbstractKey const& key) {
    DBTempDataPtr value;
    HBSerialKey<5> entry;
    if (value->Load(mFields.GetFileUser(), record, key, kDataText, DBData::kAllParts, KUnknown) == 0 &&
        DBData::ReadContainerKey(value->GetAsText(), entry))
      ++mContainers[entry];
  }

  struct Known {
    std::int32_t repetitions = 0;  // 0: there is no such field
    bool isContainer = false;
  };
  Known& Know(HBSerialKey<5> const& key) {
    auto const [known, isNew] = mKnown.try_emplace(key);
    if (isNew) {
      DBField const field(mFields, key);
      DBDataType const type = field.GetDataType();
      if (field.Exists() && type != kDataNone)
        known->second = {std::max<std::int32_t>(field.GetMaxRepetitions(), 1), type == kDataContainer};
    }
    return known->second;
  }

  void RecoverField(HBSerialKey<5> const& key, std::int16_t repetitions, bool isGlobal) {
    Known& known = Know(key);
    bool const isLost = known.repetitions == 0;
    known.repetitions = repetitions;  // it is tried once
    DBField field(mFields, key);
    if ((isLost && !field.Exists() ? field.Create(&key) : field.Open(true)) != 0) return;
    field.SetMaxRepetitions(static_cast<std::uint16_t>(repetitions));
    if (isLost) {
      field.SetFieldType(DBField::kDataField);
      field.SetDataType(kDataText);
      if (isGlobal) field.SetOptions(DBField::kGlobal);
      field.RecoverName(mInfo, mFields);
      unistring const name = field.GetName();
      DBError error = field.Commit(false, nullptr);
      if (error == kErrorTypeIsSummarized) {
        field.SetDataType(kDataNumber);
        error = field.Commit(false, nullptr);
      }
      if (error != 0) return field.Abort();
      ++mInfo.GetCounts().restoredFields;
      mInfo.Log(89, 8474, name);
    } else {
      unistring const name = field.GetName();
      if (field.Commit(true, nullptr) != 0) return;
      mInfo.Log(102, 8479, name);
    }
    mHasRepaired = true;
  }

  DBFieldCatalog& mFields;
  Task& mTask;
  RecoverInfo& mInfo;
  HBPosition mTable;
  std::map<HBSerialKey<5>, Known> mKnown;
  DBContainerStore::Counts mContainers;  // by how many values each is used
  bool mHasRepaired = false;
  bool mHasRemoved = false;
  // Of the record at hand.
  std::vector<HBKey<255>> mDamaged;
  std::vector<std::pair<HBSerialKey<5>, HBKey<255>>> mDoubtful;
  std::vector<std::pair<HBSerialKey<5>, std::int16_t>> mValues;  // each field with its last repetition
};

}  // namespace

bool DBFieldCatalog::DoRecover(Task& task, RecoverInfo& info) {
  bool const repaired = DBSchemaCatalog::DoRecover(task, info);
  DBFileUser& fileUser = GetFileUser();
  if (!IsBaseTableKey(GetTableKey()) || !fileUser.GetMainFile()) return repaired;
  HBKey<15> path;
  path.Concat(GetTableKey(), KItems);
  DBLock lock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, path), kDBLockXR);
  if (lock.Lock(0) != 0) {
    info.Log(66, 0);
    return repaired;
  }
  info.Log(100, 0, GetTableCatalog().GetMemberName(GetTableKey()));
  bool const hasRepaired = RecordRecovery(*this, task, info).Run();
  static_cast<void>(lock.Unlock(kRecordsChanged));
  if (hasRepaired && !repaired) ++info.GetCounts().repairedItems;
  return hasRepaired || repaired;
}

DBError DBFieldCatalog::RebuildAllIndexes(RecoverInfo& info) {
  constexpr std::uint32_t kWithoutIndex = 0x07FFFFFF;
  constexpr unsigned kFirstCount = 91;
  if (mIsForeign) return 0;
  bool drops = info.HasOptions(RecoverInfo::kDropIndexes);
  DBError error;
  for (HBSerialKey<5> const& key : GetIndexedFields()) {
    DBField field(*this, key);
    DBIndexContext& indexes = DBIndexContext::Get();
    auto const before = indexes.CountKeys(field);
    error = indexes.BuildAnew(field, drops ? 0 : field.GetOptions() & DBField::kIndexMask);
    if (error == kErrorCancelled) {
      drops = true;
      error = 0;
    } else if (drops) {
      info.Log(97, 0, field.GetName());
    }
    if (error != 0) return error;
    if (drops) {
      field.OverrideOptions(field.GetOptions() & kWithoutIndex, true);
      continue;
    }
    auto const after = indexes.CountKeys(field);
    for (unsigned kind = 0; kind < after.size(); ++kind) {
      if (before[kind] == 0 || after[kind] == 0) continue;
      info.Log(kFirstCount + kind, 0,
               std::vector<unistring>{field.GetName(), ToDigits(after[kind]),
                                      ToDigits(after[kind] - before[kind])});
    }
  }
  return error;
}

}  // namespace Velmar
