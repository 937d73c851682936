#include <set>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "support/Task.h"
#include "vaultine/cursors/DBAccessFilter.h"
#include "vaultine/cursors/DBCursors.h"
#include "vaultine/cursors/DBDependencyList.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

// What a changed definition leaves to be done in the records. It is listed with the fields before the change
// is stored, so that an interruption only delays it: the next one who has the file alone goes on.

namespace {

constexpr int kReadOnlyFile = 804;
constexpr std::uint32_t kRowsAtOnce = 512;
constexpr std::uint32_t kTableChanged = 0x201;

struct ListedField {
  HBSerialKey<5> key;
  std::uint32_t operations;
};

std::vector<ListedField> ReadList(HBPosition position) {
  std::vector<ListedField> fields;
  HBKey<255> key;
  std::uint32_t operations = 0;
  position.GetBegin();
  while (position.GetNextSwapped(key, operations)) fields.push_back({HBSerialKey<5>(key), operations});
  return fields;
}

// The stored repetitions of a field from one on, below a record.
std::vector<HBKey<10>> FindValues(HBPosition const& record, HBSerialKey<5> const& field, std::int16_t first) {
  std::vector<HBKey<10>> found;
  HBPosition position(record);
  if (first <= 1 && position.NodeExists(field)) found.emplace_back(field);
  HBKey<255> key;
  for (position.Get(field); position.GetNext(key) != HBPosition::kNoNode;) {
    HBKey<10> owner;
    std::int16_t repetition = 1;
    DBFieldSpec::ExtractRepetition(key, owner, repetition);
    if (!(owner == field)) break;
    if (repetition >= first) found.emplace_back(key);
  }
  return found;
}

class SchemaChangeApplier {
public:
  SchemaChangeApplier(DBFileUser& fileUser, HBSerialKey<5> const& table)
      : mFileUser(fileUser), mTable(table), mFields(fileUser.GetTableProxy(table).GetFieldCatalog()) {}

  DBError Apply(bool takesLock) {
    HBKey<30> path;
    path.Concat(mTable, KCatalog, KIndex, KDeferred);
    HBPosition list;
    if (!list.GetAnchor(mFileUser.GetMainFile(), path)) return 0;
    if (mFileUser.IsReadOnly()) return DBFileError(kReadOnlyFile, mFileUser.GetUniversalPath(), unistring());

    HBKey<15> records;
    records.Concat(mTable, KItems);
    DBLockUser const user(mFileUser, 0);
    DBLockPathPtr const place = DBLock::MakePath(mFileUser, records);
    DBLockType type = kDBLockW;
    if (takesLock) {
      if (DBError const error = DBLockMgr::Get().Lock(type, user, place, 0, nullptr); error != 0)
        return error;
    }
    bool needsRecords = false;
    std::vector<HBSerialKey<5>> changed;
    for (ListedField const& field : ReadList(list)) {
      if (field.operations & DBFieldCatalog::kEvaluateDependents) changed.push_back(field.key);
      if (field.operations & DBFieldCatalog::kDeleteGlobalValues) {
        DeleteGlobals(field.key);
        list.Delete(field.key);
      } else if (field.operations & DBFieldCatalog::kNeedsRecords &
                 ~std::uint32_t{DBFieldCatalog::kBuildIndex}) {
        needsRecords = true;
      }
    }
    std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> dependents;
    if (!changed.empty()) DBDepend::ExpandDependencyList(mFields, changed, false, dependents);
    DBError error;
    if (needsRecords || !dependents.empty()) {
      error = DBLockMgr::Get().Upgrade(type, kDBLockXR, user, place, 0xFFFFFFFF);
      if (error == 0) {
        type = kDBLockXR;
        error = ChangeRecords(ReadList(list), dependents);
      }
    }
    if (error == 0) error = ChangeIndexes(ReadList(list), dependents);
    static_cast<void>(mFileUser.GetTableProxy(mTable).UploadGlobalRecord());
    if (error == 0) list.HoistAnchor() ? list.Delete(KDeferred) : false;
    if (takesLock)
      static_cast<void>(DBLockMgr::Get().Unlock(user, place, type, kTableChanged, DBMesgAddr::sNoAddress));
    return error;
  }

private:
  // Of fields whose values or definitions are others now.
  DBError ChangeIndexes(std::vector<ListedField> const& fields,
                        std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> const& dependents) {
    constexpr std::uint32_t kChangesIndex = DBFieldCatalog::kBuildIndex | DBFieldCatalog::kDeleteIndex |
                                            DBFieldCatalog::kDeleteValues | DBFieldCatalog::kDeleteRepetitions |
                                            DBFieldCatalog::kConvertToDate | DBFieldCatalog::kConvertToTimeStamp;
    std::set<HBSerialKey<5>> changed;
    for (ListedField const& field : fields) {
      if (field.operations & kChangesIndex) changed.insert(field.key);
    }
    for (auto const& [number, trigger] : dependents) changed.insert(trigger.field);
    DBError error;
    for (HBSerialKey<5> const& key : changed) {
      if (DBError const failure = DBIndexContext::Get().Rebuild(DBField(mFields, key)); error == 0) error = failure;
    }
    return error;
  }

  void DeleteGlobals(HBSerialKey<5> const& field) {
    HBKey<15> path;
    path.Concat(mTable, KGlobal);
    for (HBFile* const file : {mFileUser.GetTempFile(), static_cast<HBFile*>(mFileUser.GetMainFile())}) {
      HBPosition values;
      if (!values.GetAnchor(file, path)) continue;
      for (HBKey<10> const& value : FindValues(values, field, 1)) values.Delete(value);
    }
  }

  // The table is locked as a whole: its records are changed where they are, a few hundred as one change of
  // the file.
  DBError ChangeRecords(std::vector<ListedField> const& fields,
                        std::map<HBSerialKey<7>, DBDepend::DBTriggerRec> const& dependents) {
    DBTableProxy& proxy = mFileUser.GetTableProxy(mTable);
    Task task(143, Task::kNotCancellable, 0, static_cast<std::int64_t>(proxy.GetRowCount()));
    task.Begin();
    DBFile& file = *mFileUser.GetMainFile();
    DBRecordCursor cursor(mFileUser, mTable);
    cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
    std::int64_t count = 0;
    DBRidList const& list = file.GetMasterRecList(mTable);
    for (bool more = cursor.GetNext(); more;) {
      list.Grab();
      HBWholeChange change(&file);
      for (std::uint32_t i = 0; i < kRowsAtOnce && more; ++i, more = cursor.GetNext()) {
        HBKey<30> path;
        path.Concat(mTable, KItems, cursor.GetRowKey());
        HBPosition record;
        if (!record.GetAnchor(&file, path)) continue;
        for (ListedField const& field : fields) ChangeValues(record, field);
        for (auto const& [number, trigger] : dependents) Calculate(cursor, record, trigger);
      }
      DBError const closed = change.End();
      list.Release();
      if (closed != 0) return closed;
      task.Continue(count += kRowsAtOnce);
    }
    proxy.TouchChangeCount();
    proxy.TouchDirtyCount();
    return 0;
  }

  void ChangeValues(HBPosition& record, ListedField const& field) {
    constexpr std::uint32_t kDelete = DBFieldCatalog::kDeleteValues | DBFieldCatalog::kDeleteRepetitions |
                                      DBFieldCatalog::kReleaseContainers;
    if (field.operations & kDelete) {
      bool const onlyLast = field.operations & DBFieldCatalog::kDeleteRepetitions;
      std::int16_t const first =
          onlyLast ? static_cast<std::int16_t>(DBField(mFields, field.key).GetMaxRepetitions() + 1)
                   : std::int16_t{1};
      for (HBKey<10> const& value : FindValues(record, field.key, first)) record.Delete(value);
    }
    if (field.operations & (DBFieldCatalog::kConvertToDate | DBFieldCatalog::kConvertToTimeStamp)) {
      DBDataType const type = field.operations & DBFieldCatalog::kConvertToDate ? kDataDate : kDataTimeStamp;
      for (HBKey<10> const& key : FindValues(record, field.key, 1)) {
        DBTempDataPtr value;
        if (value->Load(mFileUser, record, key, type, DBData::kAllParts, mTable) != 0) continue;
        std::size_t const length = value->GetAsText().GetLength();
        static_cast<void>(value->Validate(type, false, true));
        if (value->GetAsText().GetLength() != length)
          static_cast<void>(value->Save(mFileUser, record, key, type, mTable, nullptr));
      }
    }
  }

  // Calculations that follow from a changed field; what was entered once stays.
  void Calculate(DBRecordCursor const& cursor, HBPosition& record, DBDepend::DBTriggerRec const& trigger) {
    DBField const field(mFields, trigger.field);
    if (trigger.type >= kDependRelational || field.GetFieldType() != DBField::kCalculation ||
        field.HasOptions(DBField::kUnstored))
      return;
    DBCalcFormula* const formula = field.GetCalculationCode(DBField::kFieldFormula);
    if (!formula) return;
    formula->SetAlwaysEvaluate(field.HasOptions(DBField::kAlwaysEvaluate));
    std::int16_t const last = static_cast<std::int16_t>(field.GetMaxRepetitions());
    for (std::int16_t repetition = 1; repetition <= last; ++repetition) {
      DBTempDataPtr value;
      DBFieldSpec const spec(mTable, trigger.field, repetition);
      formula->SetRepNumber(repetition);
      formula->SetHasMoreReps(repetition < last);
      static_cast<void>(formula->Solve(*value, cursor, spec, field));
      value->ConvertData(field.GetDataType());
      HBKey<10> key;
      spec.GetFieldRepetitionKey(key);
      static_cast<void>(value->Save(mFileUser, record, key, field.GetDataType(), mTable, &cursor));
      if (!formula->GetHasMoreReps()) break;
    }
  }

  DBFileUser& mFileUser;
  HBSerialKey<5> const mTable;
  DBFieldCatalog& mFields;
};

class RecordContext : public DBRecordContext {
public:
  DBError ApplySchemaChanges(DBFileUser& fileUser, HBSerialKey<5> const& table, bool takesLock) override {
    return SchemaChangeApplier(fileUser, table).Apply(takesLock);
  }
  std::unique_ptr<DBRowFilter> MakeAccessFilter(DBFileUser& fileUser, HBSerialKey<5> const& table) override {
    return DBAccessFilter::Make(fileUser, table);
  }
};

}  // namespace

void InstallCursors() {
  static RecordContext context;
  DBRecordContext::Install(&context);
}

}  // namespace Velmar
