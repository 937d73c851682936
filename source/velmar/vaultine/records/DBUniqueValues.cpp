#include "vaultine/records/DBUniqueValues.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <iterator>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

#include "DBBitmap.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBRidList.h"
#include "DBRowData.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "HBSupplier.h"
#include "support/Collation.h"
#include "support/ForkLock.h"
#include "support/TextIterator.h"
#include "vaultine/index/DBIndexKeys.h"
#include "vaultine/index/KeepsIndexes.h"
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

// Texts that are equal in their language have the same one. Where keys end, others mostly have another.
std::string GetIdentity(DBField const& field, HBAbstractKey const& key, DBData const& value) {
  std::string identity = GetBytes(key);
  if (DBUniqueValues::IsCut(field, key))
    identity += std::to_string(CollationPattern(field.GetIndexLanguage(), GetFirstValue(value)).GetHash());
  return identity;
}

// Whether one of the repetitions of a field passes.
template <class Test>
bool AnyValue(DBRecordCursor const& record, DBField const& field, Test&& test) {
  DBTempDataPtr value;
  DBFieldSpec spec(record.GetTableAliasKey(), field.GetKey());
  DBFieldIterator repetitions(record, spec, field);
  DBError error;
  do {
    if (record.GetData(*value, spec, field, 0) == 0 && !value->IsEmpty() && test(*value)) return true;
  } while (repetitions.GetNextRepetition(spec, error));
  return false;
}

// The keys under which an index would have the records of a table by the values of a field.
class RowKeys {
public:
  RowKeys(DBTableProxy& table, DBField const& field, std::uint16_t access)
      : mRecord(table.GetFileUser(), table.GetTableKey()),
        mValues(mRecord),
        mKeys(field, 1 << DBIndexTree::kByValue, table.GetFileUser().GetLocale()) {
    mRecord.SetAccessFlags(access);
  }
  template <class Visit>
  void ForEach(HBSerialKey<9> const& row, Visit&& visit) {
    mRecord.Set(row);
    mKeys.Read(mValues);
    mKeys.Any([&](std::string_view key) {
      visit(GetBytes(KeyOf<255>(key)));
      return false;
    });
  }
  bool Has(HBSerialKey<9> const& row, std::string const& wanted) {
    bool found = false;
    ForEach(row, [&](std::string const& key) { found = found || key == wanted; });
    return found;
  }

private:
  DBRecordCursor mRecord;
  DBCursorValues const mValues;
  DBIndexKeys mKeys;
};

// Which stored records of a temporary table may have a value. To read all of them for each value that is entered would take ever longer.
// What a record has had stays here when it changes or goes, so whoever finds it looks there again.
class TempTableValues final : public DBTableProxy::Prepared {
public:
  explicit TempTableValues(DBTableProxy const& table) noexcept : mChanges(table.GetChangeCount()) {}
  static TempTableValues& Of(DBTableProxy& table) {
    std::unique_ptr<DBTableProxy::Prepared>& known = table.GetKnownValues();
    if (!known || static_cast<TempTableValues&>(*known).mChanges != table.GetChangeCount())
      known = std::make_unique<TempTableValues>(table);
    return static_cast<TempTableValues&>(*known);
  }
  bool Has(DBTableProxy& table, DBField const& field, std::string const& key,
           std::function<bool(std::uint64_t)> const& isWanted) {
    auto const [begin, end] = Find(table, field).rows.equal_range(std::hash<std::string>()(key));
    if (begin == end) return false;
    std::vector<std::uint64_t> rows;  // whoever is asked about one may change others
    std::transform(begin, end, std::back_inserter(rows), [](auto const& entry) { return entry.second; });
    RowKeys keys(table, field, kAsEngine);
    return std::any_of(rows.begin(), rows.end(), [&](std::uint64_t row) {
      HBSerialKey<9> const number(row);
      return table.GetMasterRecList().IsSet(number) && keys.Has(number, key) && isWanted(row);
    });
  }
  // False: others have changed the table, too.
  bool Follow(DBTableProxy& table, DBHeldRows const& stored) {
    if (++mChanges != table.GetChangeCount()) return false;
    for (auto entry = mFields.begin(); entry != mFields.end();) {
      Known& known = entry->second;
      DBField const field(table.GetFieldCatalog(), entry->first);
      RowKeys keys(table, field, kAsEngine | DBCursor::kInFile);
      for (DBHeldRow const& held : stored) {
        if (held.state != DBTransaction::kDeleted) known.Add(keys, HBSerialKey<9>(held.row));
      }
      bool const isUseful = known.form == Form(field) && known.rows.size() <= known.most;
      entry = isUseful ? std::next(entry) : mFields.erase(entry);
    }
    return true;
  }

private:
  // What decides about the keys of a field.
  struct Form {
    explicit Form(DBField const& field)
        : type(field.GetDataType()),
          language(field.GetIndexLanguage()),
          repeats(field.GetMaxRepetitions() > 1) {}
    bool operator==(Form const&) const = default;
    DBDataType type;
    Locale::Type language;
    bool repeats;
  };
  struct Known {
    explicit Known(DBField const& field) : form(field) {}
    void Add(RowKeys& keys, HBSerialKey<9> const& row) {
      keys.ForEach(
          row, [&](std::string const& key) { rows.emplace(std::hash<std::string>()(key), row.GetValue()); });
    }
    Form form;
    std::unordered_multimap<std::size_t, std::uint64_t> rows;  // by the hashes of their keys
    std::size_t most = 0;                                      // then it is time to read the table again
  };

  Known const& Find(DBTableProxy& table, DBField const& field) {
    auto const [found, isNew] = mFields.try_emplace(HBSerialKey<5>(field.GetKey()), field);
    Known& known = found->second;
    if (!isNew && known.form == Form(field)) return known;
    known = Known(field);
    RowKeys keys(table, field, kAsEngine | DBCursor::kInFile);
    HBKey<15> path;
    path.Concat(table.GetTableKey(), KItems);
    HBPosition records;
    HBKey<255> row;
    for (bool more = records.GetAnchor(table.GetRecordFile(), path);
         more && records.GetNext(row) != HBPosition::kNoNode;)
      known.Add(keys, HBSerialKey<9>(row));
    known.most = 2 * known.rows.size() + 1000;
    return known;
  }

  std::uint32_t mChanges;  // of the table, with those that are known here
  std::map<HBSerialKey<5>, Known> mFields;
};

}  // namespace

// Checked values of a field, which a commit is about to store.
struct DBUniqueValues::Lent {
  DBUniqueValues const* by;
  DBFile const* file;
  HBSerialKey<5> table;
  HBSerialKey<5> field;
  RowsByKey const* values;

  bool IsOf(DBRecordCursor const& cursor, DBField const& wanted) const {
    return file == cursor.GetRecordFileUser().GetMainFile() && table == cursor.GetBaseTableKey() &&
           field == wanted.GetKey();
  }

  // Threads that commit while the process ends still need them.
  static inline std::mutex sMutex;
  static inline ForkLock const sMutexAtFork{sMutex};
  static inline std::condition_variable& sChanged = *new std::condition_variable;
  static inline std::list<Lent>& sAll = *new std::list<Lent>;
};

DBUniqueValues::~DBUniqueValues() {
  Release();
  TakeBack();
}

void DBUniqueValues::TakeBack() {
  if (!std::exchange(mIsLent, false)) return;
  std::lock_guard const lock(Lent::sMutex);
  Lent::sAll.remove_if([this](Lent const& lent) { return lent.by == this; });
  ++sReturns;
  Lent::sChanged.notify_all();
}

void DBUniqueValues::Lend() {
  mIsLent = true;
  {
    std::lock_guard const lock(Lent::sMutex);
    for (auto const& [key, index] : mIndexes) {
      auto const& [table, field] = key;
      if (index.lock)
        Lent::sAll.push_back(
            {this, table->GetFileUser().GetMainFile(), table->GetTableKey(), field, &index.checked});
    }
  }
  Release();
}

// False: he may be waiting for this commit elsewhere, with the same values the other way round.
bool DBUniqueValues::AwaitLent(DBRecordCursor const& cursor, DBField const& field,
                               std::string const& identity) {
  constexpr std::chrono::seconds kMostWait(1);
  auto const isFree = [&] {
    return std::none_of(Lent::sAll.begin(), Lent::sAll.end(), [&](Lent const& lent) {
      return lent.IsOf(cursor, field) && lent.values->contains(identity);
    });
  };
  std::unique_lock lock(Lent::sMutex);
  return Lent::sChanged.wait_for(lock, kMostWait, isFree);
}

bool DBUniqueValues::Release() {
  for (auto& [key, index] : mIndexes) {
    if (!index.lock) continue;
    static_cast<void>(index.lock->Unlock(0));
    index.lock.reset();
    mIsReleased = true;
  }
  return mIsReleased;
}

bool DBUniqueValues::IsLeftToHost(DBRecordCursor const& cursor) const {
  DBTableProxy const& proxy = cursor.GetTableProxy();
  return !mLooksForHosts && proxy.GetFileUser().IsRemote() && !IsTempTableKey(proxy.GetTableKey());
}

// As their user sees them.
DBUniqueValues::RowsByKey DBUniqueValues::ReadHeldRows(DBTableProxy& table, DBField const& field) {
  RowsByKey rows;
  DBTempRidList held(table.GetFileUser());
  if (!table.GetHeldRows(held)) return rows;
  held.AndRids(table.GetMasterRecList());  // another transaction may have deleted what one has made
  RowKeys keys(table, field, kAsEngine);
  DBRidListIter all(held);
  for (HBSerialKey<9> row; all.NextRid(row);)
    keys.ForEach(row, [&](std::string const& key) { rows.emplace(key, row.GetValue()); });
  return rows;
}

void DBUniqueValues::NoteStored(DBTableProxy& table, DBHeldRows const& rows) {
  std::unique_ptr<DBTableProxy::Prepared>& known = table.GetKnownValues();
  if (known && !static_cast<TempTableValues&>(*known).Follow(table, rows)) known.reset();
}

DBError DBUniqueValues::Find(DBRecordCursor const& cursor, DBField const& field, Index*& index) {
  DBTableProxy& proxy = cursor.GetTableProxy();
  HBSerialKey<5> const key(field.GetKey());
  auto const [found, isNew] = mIndexes.try_emplace({&proxy, key});
  index = &found->second;
  if (!isNew && (index->IsCurrent() || !index->canTell)) return 0;
  DBFileUser& fileUser = proxy.GetFileUser();
  HBSerialKey<5> const& table = proxy.GetTableKey();
  if (IsTempTableKey(table)) {
    index->canTell = field.IsIndexable();
    index->held = index->canTell ? ReadHeldRows(proxy, field) : RowsByKey();
    return 0;
  }
  // From here on nobody drops the index. A host locks its own when it stores the records.
  if (isNew && mLocks && !mIsReleased && !fileUser.IsRemote() &&
      field.HasValidationOptions(DBField::kUnique)) {
    HBKey<15> path;
    path.Concat(table, KIndex, key);
    // Two who write are refused at once; these are to wait for each other.
    DBLock lock(DBLockUser(fileUser, mTransaction.GetLockId()), DBLock::MakePath(fileUser, path), kDBLockX);
    bool const waits = !BuildsIndex::IsHere(fileUser.GetMainFile(), table);
    if (DBError const error = lock.Lock(waits ? kMostWaitForValue : 0); error != 0) {
      mIndexes.erase(found);
      return error;
    }
    index->lock.emplace(std::move(lock));
  }
  auto const open = [&] {
    index->drops = DBIndexTree::GetDropCount();
    index->returns = sReturns;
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
  // Others may commit faster than it comes to a guest, who had better ask his host then.
  if (index->canTell || error == kErrorCannotIndex || error == kErrorNotPossible) return 0;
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
  HBKey<255> otherKey;
  return AnyValue(record, field, [&](DBData const& other) {
    DBMetaTree::MakeIndexKey(otherKey, other, field);
    return otherKey == key &&
           (!IsCut(field, key) ||
            CompareCollation(field.GetIndexLanguage(), GetFirstValue(value), GetFirstValue(other)) == 0);
  });
}

// While the index is kept, only those who had lent their values add some, and then they are fewer.
DBUniqueValues::RowsByKey const& DBUniqueValues::ReadLongTexts(DBRecordCursor const& cursor,
                                                               DBField const& field, HBAbstractKey const& key,
                                                               Index& index) {
  auto const countLent = [&] {
    std::lock_guard const lock(Lent::sMutex);
    return std::count_if(Lent::sAll.begin(), Lent::sAll.end(),
                         [&](Lent const& lent) { return lent.IsOf(cursor, field); });
  };
  std::ptrdiff_t const lent = countLent();
  LongTexts& texts = index.longTexts[GetBytes(key)];
  if (texts.lent == lent) return texts.rows;
  RowsByKey read;
  DBRecordCursor record(cursor);
  record.SetAccessFlags(kAsEngine | DBCursor::kInFile);
  DBRidList rows(false);
  if (rows.Initialize(index.entries, key, false)) {
    DBRidListIter iterator(rows);
    for (HBSerialKey<9> row; iterator.NextRid(row);) {
      record.Set(row);
      AnyValue(record, field, [&](DBData const& value) {
        read.emplace(GetIdentity(field, key, value), row.GetValue());
        return false;
      });
    }
  }
  texts = {lent, std::move(read)};
  return texts.rows;
}

void DBUniqueValues::BeginAgain() {
  TakeBack();
  mDropped.clear();
  if (std::exchange(mIsReleased, false)) mIndexes.clear();  // they come with their locks, and in their order
  for (auto& [key, index] : mIndexes) index.checked.clear();
}

void DBUniqueValues::AddThoseBefore(DBHeldRow const& held) {
  constexpr std::size_t kMost = 200;
  if (held.rows.GetCount() > kMost) return;
  for (DBHeldRow const& other : held.rows) {
    if (other.row < held.row) mBefore.push_back(other.row);
  }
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
  auto const hasAnother = [&](RowsByKey const& known, std::string const& by) {
    auto const [first, end] = known.equal_range(by);
    return std::any_of(first, end, [&](auto const& each) { return isAnother(each.second); });
  };
  std::string const identity = GetIdentity(field, key, value);
  DBRidList rows(false);
  if (index.exists && index.lock && IsCut(field, key)) {
    if (hasAnother(ReadLongTexts(cursor, field, key, index), identity)) return true;
  } else if (index.exists && rows.Initialize(index.entries, key, false)) {
    DBRidListIter iterator(rows);
    for (HBSerialKey<9> row; iterator.NextRid(row);) {
      if (isAnother(row.GetValue())) return true;
    }
  }
  if (hasAnother(index.checked, identity) || (index.held && hasAnother(*index.held, GetBytes(key))))
    return true;
  auto const isHeldBefore = [&](std::uint64_t row) {
    other.Set(HBSerialKey<9>(row));
    return mTransaction.IsHeld(other) && isAnother(row);
  };
  if (std::any_of(mBefore.begin(), mBefore.end(), isHeldBefore)) return true;
  DBTableProxy& table = cursor.GetTableProxy();
  return index.held && TempTableValues::Of(table).Has(table, field, GetBytes(key), isAnother);
}

// False: the copy has to tell.
bool DBUniqueValues::AskHost(DBRecordCursor const& cursor, DBField const& field, DBData const& value,
                             DBError& answer) {
  DBTableProxy& table = cursor.GetTableProxy();
  if (!sHostSearch || !table.GetFileUser().IsRemote() || table.HasOwnRecords() || value.IsEmpty())
    return false;
  HBKey<255> key;
  DBMetaTree::MakeIndexKey(key, value, field);
  DBTempRidList except(table.GetFileUser());
  except.Add(cursor.GetRowKey());
  bool exists = false;
  if (key == DBMetaTree::KNullEntry || !sHostSearch(field, key, except, exists)) return false;
  DBTempRidList made(table.GetFileUser());
  table.GetPendingRows(made, except);
  if (exists) {
    // He has those that the user has changed as they were.
    table.GetHeldRows(except);
    if (IsCut(field, key) || (except.GetCount() > 1 && !(sHostSearch(field, key, except, exists) && exists)))
      return false;
  }
  bool const isFirst = table.GetMasterRecList().GetCount() <= made.GetCount();
  if (exists && field.HasValidationOptions(DBField::kUnique)) {
    answer = kErrorNotUnique;
  } else if (!exists && !isFirst && field.HasValidationOptions(DBField::kExisting)) {
    answer = kErrorNotExisting;
  }
  return true;
}

DBError DBUniqueValues::CheckEntered(DBRecordCursor const& cursor, DBField const& field,
                                     DBData const& value) {
  // In the time of one question so many records of an index come. Who enters many has more use for that, as long as nobody else commits:
  // each commit takes the index from his copy, and with the next value all of it would come again.
  constexpr std::int64_t kRecordsForQuestion = 400;
  DBTableProxy& table = cursor.GetTableProxy();
  DBFile* const file = table.GetFileUser().GetMainFile();
  HBSupplier* const supplier = file ? file->GetSupplier() : nullptr;
  HBKey<15> index;
  index.Concat(table.GetTableKey(), KIndex, field.GetKey());
  DBError answer;
  bool const isTold =
      supplier &&
      supplier->CountQuestions(index) * kRecordsForQuestion <= table.GetMasterRecList().GetCount() &&
      AskHost(cursor, field, value, answer);
  return isTold ? answer : Check(cursor, field, value);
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
    if (index->lock) {
      if (!AwaitLent(cursor, field, GetIdentity(field, key, value))) return kErrorLockConflict;
      if (DBError const error = Find(cursor, field, index); error != 0) return error;
    }
    DBError answer;
    bool const canTell = index->canTell;
    if (!canTell && (!AskHost(cursor, field, value, answer) || answer != 0)) return answer;
    isFound = HasAnother(cursor, field, key, value, *index);
    if (!canTell) break;
  }
  if (field.HasValidationOptions(DBField::kUnique) && isFound) return kErrorNotUnique;
  if (field.HasValidationOptions(DBField::kExisting) && !isFound && index->exists) return kErrorNotExisting;
  index->checked.emplace(GetIdentity(field, key, value), cursor.GetRowKey().GetValue());
  return 0;
}

}  // namespace Velmar
