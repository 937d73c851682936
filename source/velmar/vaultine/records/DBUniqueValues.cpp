#include "vaultine/records/DBUniqueValues.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "DBBitmap.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBRidList.h"
#include "DBRowData.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Collation.h"
#include "support/TextIterator.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/index/KeyBytes.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kMostWaitForValue = 10;  // seconds: two commits may wait for each other

// Keys of texts end here, and those of longer ones may be the same.
constexpr std::uint32_t kCutLength = 200;

unistring GetFirstValue(DBData const& value) {
  TextIterator values(value.GetAsText().View(), value.GetLocale());
  return values.GetNextValue() ? values.GetValue() : unistring();
}

std::string GetBytes(HBAbstractKey const& key) {
  return {reinterpret_cast<char const*>(key.GetKeyString()), key.Length() + 1u};
}

}  // namespace

DBUniqueValues::~DBUniqueValues() {
  for (auto& [key, index] : mIndexes) {
    if (index.lock) static_cast<void>(index.lock->Unlock(0));
  }
}

bool DBUniqueValues::IsLeftToHost(DBRecordCursor const& cursor) const {
  DBTableProxy const& proxy = cursor.GetTableProxy();
  return !mLooksForHosts && proxy.GetFileUser().IsRemote() && !IsTempTableKey(proxy.GetTableKey());
}

// As their user sees them.
DBUniqueValues::RowsByKey DBUniqueValues::ReadRows(DBRecordCursor const& cursor, DBField const& field) {
  RowsByKey rows;
  DBRecordCursor record(cursor);
  record.SetAccessFlags(kAsEngine);
  DBCursorValues const values(record);
  DBIndexKeys keys(field, 1 << DBIndexTree::kByValue, cursor.GetTableProxy().GetFileUser().GetLocale());
  DBRidListIter all(cursor.GetTableProxy().GetMasterRecList());
  for (HBSerialKey<9> row; all.NextRid(row);) {
    if (row == cursor.GetRowKey()) continue;
    record.Set(row);
    keys.Read(values);
    keys.Any([&](std::string_view key) {
      rows.emplace(GetBytes(KeyOf<255>(key)), row.GetValue());
      return false;
    });
  }
  return rows;
}

DBError DBUniqueValues::Find(DBRecordCursor const& cursor, DBField const& field, Index*& index) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  HBSerialKey<5> const key(field.GetKey());
  auto const [found, isNew] = mIndexes.try_emplace({&proxy, key});
  index = &found->second;
  if (!isNew && index->IsCurrent()) return 0;
  DBFileUser& fileUser = proxy.GetFileUser();
  HBSerialKey<5> const& table = proxy.GetTableKey();
  if (IsTempTableKey(table)) {
    index->canTell = field.IsIndexable();
    index->others = index->canTell ? ReadRows(cursor, field) : RowsByKey();
    return 0;
  }
  // From here on nobody drops the index. A host locks its own when it stores the records.
  if (isNew && mLocks && !fileUser.IsRemote() && field.HasValidationOptions(DBField::kUnique)) {
    HBKey<15> path;
    path.Concat(table, KIndex, key);
    // Two who write are refused at once; these are to wait for each other.
    DBLock lock(DBLockUser(fileUser, mTransaction.GetLockId()), DBLock::MakePath(fileUser, path), kDBLockX);
    if (DBError const error = lock.Lock(kMostWaitForValue); error != 0) {
      mIndexes.erase(found);
      return error;
    }
    index->lock.emplace(std::move(lock));
  }
  auto const open = [&] {
    index->drops = DBIndexTree::GetDropCount();
    DBField indexed(proxy.GetFieldCatalog(), key);
    return DBIndexTree::Open(index->entries, indexed, DBIndexTree::kByValue);
  };
  DBError error = open();
  for (auto const start = std::chrono::steady_clock::now();
       error == kErrorSchemaInUse &&
       std::chrono::steady_clock::now() - start < std::chrono::seconds(kMostWaitForValue);) {
    std::this_thread::sleep_for(std::chrono::milliseconds(5));  // another session is building it
    error = open();
  }
  index->canTell = error == 0 || error == kErrorNoIndex;
  HBKey<255> first;
  index->exists = error == 0 && index->entries.GetNext(first) != HBPosition::kNoNode;
  if (index->canTell || error == kErrorCannotIndex) return 0;
  if (index->lock) static_cast<void>(index->lock->Unlock(0));
  mIndexes.erase(found);
  return error;
}

DBError DBUniqueValues::Lock(DBRecordCursor const& cursor, std::vector<HBSerialKey<5>> const& fields,
                             DBHeldRows const& rows) {
  if (IsLeftToHost(cursor)) return 0;
  for (HBSerialKey<5> const& key : fields) {
    DBField const field(cursor.GetTableProxy().GetFieldCatalog(), key);
    if (!field.HasValidationOptions(DBField::kUnique) || field.HasOptions(DBField::kGlobal)) continue;
    // Any of several, and numbers that new records get only later on.
    bool isChanged =
        field.GetMaxRepetitions() > 1 || (rows.made != 0 && field.HasOptions(DBField::kEnterSerialOnCommit));
    for (auto row = rows.begin(); !isChanged && row != rows.end(); ++row) {
      isChanged = (*row).state != DBTransaction::kDeleted && (*row).Find(key);
    }
    Index* index = nullptr;
    if (DBError const error = isChanged ? Find(cursor, field, index) : DBError(); error != 0) return error;
  }
  return 0;
}

bool DBUniqueValues::IsCut(DBField const& field, HBAbstractKey const& key) {
  return field.GetDataType() == kDataText && key.Length() >= kCutLength;
}

bool DBUniqueValues::Has(DBRecordCursor& other, DBField const& field, HBAbstractKey const& key,
                         DBData const& value) const {
  DBTransaction::RowState const state = mTransaction.GetRowState(other);
  if (state == DBTransaction::kDeleted) return false;
  if (state == DBTransaction::kNotHeld && !IsCut(field, key)) return true;
  // While a transaction makes records, what others have committed since is not among those that its user sees.
  other.SetAccessFlags(state == DBTransaction::kNotHeld ? kAsEngine | DBCursor::kInFile : kAsEngine);
  return HasValue(other, field, key, value);
}

bool DBUniqueValues::HasValue(DBRecordCursor const& record, DBField const& field, HBAbstractKey const& key,
                              DBData const& value) {
  DBTempDataPtr others;
  HBKey<255> otherKey;
  DBFieldSpec spec(record.GetTableAliasKey(), field.GetKey());
  DBFieldIterator repetitions(record, spec, field);
  DBError error;
  do {
    if (record.GetData(*others, spec, field, 0) != 0 || others->IsEmpty()) continue;
    DBMetaTree::MakeIndexKey(otherKey, *others, field);
    if (otherKey == key &&
        (!IsCut(field, key) ||
         CompareCollation(field.GetIndexLanguage(), GetFirstValue(value), GetFirstValue(*others)) == 0))
      return true;
  } while (repetitions.GetNextRepetition(spec, error));
  return false;
}

void DBUniqueValues::BeginAgain() {
  mDropped.clear();
  for (auto& [key, index] : mIndexes) index.checked.clear();
}

bool DBUniqueValues::HasAnother(DBRecordCursor const& cursor, DBField const& field, HBAbstractKey const& key,
                                DBData const& value, Index& index) const {
  std::uint64_t const own = cursor.GetRowKey().GetValue();
  DBRecordCursor other(cursor);
  auto const isAnother = [&](std::uint64_t row) {
    if (row == own || mDropped.contains({&cursor.GetTableProxy(), row})) return false;
    other.Set(HBSerialKey<9>(row));
    return Has(other, field, key, value);
  };
  DBRidList rows(false);
  if (index.exists && rows.Initialize(index.entries, key, false)) {
    DBRidListIter iterator(rows);
    for (HBSerialKey<9> row; iterator.NextRid(row);) {
      if (isAnother(row.GetValue())) return true;
    }
  }
  auto const hasAnother = [&](RowsByKey const& known) {
    auto const [first, end] = known.equal_range(GetBytes(key));
    return std::any_of(first, end, [&](auto const& each) { return isAnother(each.second); });
  };
  return (index.others && hasAnother(*index.others)) || hasAnother(index.checked);
}

DBError DBUniqueValues::Check(DBRecordCursor const& cursor, DBField const& field, DBData const& value) {
  constexpr int kAttempts = 10;
  HBKey<255> key;
  if (value.IsEmpty() || IsLeftToHost(cursor)) return 0;
  DBMetaTree::MakeIndexKey(key, value, field);
  if (key == DBMetaTree::KNullEntry) return 0;
  Index* index = nullptr;
  bool isFound = false;
  // An index that goes while it is read has only a part of the values.
  for (int i = 0; i == 0 || (i < kAttempts && !isFound && !index->IsCurrent()); ++i) {
    if (DBError const error = Find(cursor, field, index); error != 0) return error;
    if (!index->canTell) return 0;
    isFound = HasAnother(cursor, field, key, value, *index);
  }
  if (field.HasValidationOptions(DBField::kUnique) && isFound) return kErrorNotUnique;
  if (field.HasValidationOptions(DBField::kExisting) && !isFound && index->exists) return kErrorNotExisting;
  index->checked.emplace(GetBytes(key), cursor.GetRowKey().GetValue());
  return 0;
}

}  // namespace Velmar
