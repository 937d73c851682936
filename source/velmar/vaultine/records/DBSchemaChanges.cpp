#include <algorithm>
#include <functional>
#include <optional>
#include <set>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBIndexTree.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBRelatedSet.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "DBValueList.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/CommitChecks.h"
#include "vaultine/records/DBAccessFilter.h"
#include "vaultine/records/DBCursorValues.h"
#include "vaultine/records/DBCursors.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBMoment.h"
#include "vaultine/records/DBPortalFilter.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/records/FirstRecord.h"
#include "vaultine/records/LongFinds.h"
#include "vaultine/records/MissedValues.h"
#include "vaultine/records/RecordFunctions.h"
#include "vaultine/records/RelatedMoment.h"
#include "vaultine/schema/DBFormerRows.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/KeptNotices.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

// What a changed definition leaves to be done in the records. It is listed with the fields before the change
// is stored, so that an interruption only delays it: the next one who has the file alone goes on.

namespace {

constexpr std::uint32_t kRowsAtOnce = 512;

struct ListedField {
  HBSerialKey<5> key;
  std::uint32_t operations;

  bool IsLate() const noexcept { return operations & DBFieldCatalog::kIsLate; }
  // Later there may be real ones.
  bool TakesMarksOff() const noexcept { return operations & DBFieldCatalog::kTakeMarksOff && !IsLate(); }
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

// Shows how far the work on the calling thread is, and ends none of it when its user has enough, or when the line of a guest
// has gone who has asked for it: only when the program ends.
class Undisturbed final : public TaskHandler {
public:
  Undisturbed() : mFormer(Thread::CurrentThread()->GetTaskHandler()) {
    Thread::CurrentThread()->SetTaskHandler(this);
  }
  ~Undisturbed() override { Thread::CurrentThread()->SetTaskHandler(mFormer); }
  bool CanPresentUI() override { return mFormer && mFormer->CanPresentUI(); }
  void Begin(Task& task) override {
    if (mFormer) mFormer->Begin(task);
  }
  void Reset(Task& task) override {
    if (mFormer) mFormer->Reset(task);
  }
  void End(Task& task) override {
    if (mFormer) mFormer->End(task);
  }
  bool Continue(Task& task) override {
    if (!mFormer) return true;
    static_cast<void>(mFormer->Ask(task, true));
    SetTerminated(mFormer->IsTerminated());
    return true;
  }

private:
  TaskHandler* const mFormer;
};

class SchemaChangeApplier {
public:
  SchemaChangeApplier(DBFileUser& fileUser, HBSerialKey<5> const& table)
      : mFileUser(fileUser), mTable(table), mFields(fileUser.GetTableProxy(table).GetFieldCatalog()) {}

  DBError Apply(bool takesLock) {
    HBKey<30> path;
    path.Concat(mTable, KCatalog, KIndex, KDeferred);
    HBPosition list;
    if (!list.GetAnchor(mFileUser.GetMainFile(), path)) return 0;
    KeptNotices const kept;
    if (mFileUser.IsReadOnly())
      return DBFileError(kErrorCannotOpenReadOnly, mFileUser.GetUniversalPath(), unistring());
    // What follows from them is stored for everybody, and they with it.
    if (ChangesValues(list)) {
      for (DBTableProxy* const table : GetTables()) table->TakeGlobalsOfOthers();
    }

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
    bool hasGlobals = false;
    std::vector<HBSerialKey<5>> changed;
    std::vector<HBSerialKey<5>> emptied;
    for (ListedField const& field : ReadList(list)) {
      if (field.operations & DBFieldCatalog::kEvaluateDependents) changed.push_back(field.key);
      if (LosesAll(field)) emptied.push_back(field.key);
      if (field.TakesMarksOff()) TakeMarksOffGlobals(field.key);
      if (field.operations & kConvert) ConvertGlobals(field);
      if (field.operations & DBFieldCatalog::kDeleteGlobalValues) {
        DeleteGlobals(field);
        // What follows the field is still to be calculated in the records, also after a kill.
        list.PutSwapped(field.key, field.operations &
                                       (DBFieldCatalog::kEvaluateDependents |
                                        DBFieldCatalog::kUpdateDependencies | DBFieldCatalog::kBuildIndex));
        hasGlobals = true;
      } else if (field.operations & (DBFieldCatalog::kNeedsRecords | DBFieldCatalog::kTakeMarksOff) &
                 ~std::uint32_t{DBFieldCatalog::kBuildIndex}) {
        needsRecords = true;
      }
    }
    Dependents dependents;
    if (!changed.empty()) DBDepend::ExpandDependencyList(mFields, changed, false, dependents);
    std::vector<ListedField> const fields = ReadList(list);
    DBError error;
    if (needsRecords || !dependents.empty()) {
      // The definitions are in place. Those who still read soon let go of the records, and their own waits end with them.
      Undisturbed undisturbed;
      error = DBLockMgr::Get().Upgrade(type, kDBLockXR, user, place, kNoTimeLimit);
      if (error == 0) {
        type = kDBLockXR;
        std::function<DBError()> change = [&] { return ChangeRecords(fields, changed, emptied); };
        for (DBTableProxy* const table : GetTables()) {
          if (!HasStoredGlobals(*table)) continue;  // each takes a piece of the stack
          change = [table, within = std::move(change)] { return table->WithCommonGlobals(within); };
        }
        error = change();
        if (error == 0 && !changed.empty())
          mFileUser.GetTableProxy(mTable).GetFacts().NoteResults(mFileUser.GetMainFile()->TouchRecordStamp());
      }
    }
    if (needsRecords || hasGlobals || !dependents.empty()) NoteRecords(list, fields, dependents, error == 0);
    if (!changed.empty()) DBRecordContext::Get().CalculateGlobals(mFileUser, mTable, changed);
    // Also of records that could not be changed: an index with the former keys would leave some out.
    if (DBError const failure = ChangeIndexes(fields, dependents); error == 0) error = failure;
    {
      DBSessionInfo::FullAccess const all(mFileUser);  // the schema asks for it, whoever has opened the file
      static_cast<void>(mFileUser.GetTableProxy(mTable).UploadGlobalRecord());
    }
    if (error == 0) DeleteList(list, fields, dependents);
    // After a kill the next opening would change all records once more, which guests then take for changed by others. Nothing else is
    // wrong with that when the log has no room.
    static_cast<void>(HardenChanges(*mFileUser.GetMainFile()));
    if (takesLock)
      static_cast<void>(DBLockMgr::Get().Unlock(user, place, type, kRecordsChanged, DBMesgAddr::sNoAddress));
    return error;
  }

private:
  // Else there is only something new, or another name.
  static bool ChangesValues(HBPosition const& list) {
    constexpr std::uint32_t kOfDefinitions =
        DBFieldCatalog::kUpdateDependencies | DBFieldCatalog::kNameChanged | DBFieldCatalog::kFieldDeleted;
    std::vector<ListedField> const fields = ReadList(list);
    return std::any_of(fields.begin(), fields.end(),
                       [](ListedField const& field) { return (field.operations & ~kOfDefinitions) != 0; });
  }
  // Those that the file user has in use. He keeps what he knows of deleted ones, and these may be thousands.
  std::vector<DBTableProxy*> GetTables() const {
    std::vector<DBTableProxy*> tables;
    DBCatalog::DBMemberIterator all(mFileUser.GetTableCatalog(), DBCatalog::kByKey);
    all.SetIgnorePrivileges(true);
    while (all.Next()) {
      if (DBTableProxy* const table = mFileUser.FindTableProxy(all.CurrentKey())) tables.push_back(table);
    }
    return tables;
  }
  // Whether there are some that the file user has entered, and everybody has got.
  static bool HasStoredGlobals(DBTableProxy const& table) {
    std::set<HBKey<10>> const entered = table.GetEnteredGlobals();
    return std::any_of(entered.begin(), entered.end(),
                       [&](HBKey<10> const& value) { return table.IsStoredGlobal(value); });
  }

  using Dependents = std::map<HBSerialKey<7>, DBDepend::DBTriggerRec>;
  static constexpr std::uint32_t kConvert =
      DBFieldCatalog::kConvertToDate | DBFieldCatalog::kConvertToTimeStamp;
  static constexpr std::uint32_t kChangesIndex = DBFieldCatalog::kBuildIndex | DBFieldCatalog::kDeleteIndex |
                                                 DBFieldCatalog::kDeleteValues |
                                                 DBFieldCatalog::kDeleteRepetitions | kConvert;

  // From here on people enter new values, and the next opening does what is left: nothing of that may happen to these. Guests
  // have perhaps fetched the list meanwhile, which their next edit would bring back; so they have to hear of an edit.
  void NoteRecords(HBPosition& list, std::vector<ListedField> const& fields, Dependents const& dependents,
                   bool areChanged) const {
    constexpr std::uint32_t kOnlyIndex = DBFieldCatalog::kBuildIndex;
    DBFile::SchemaChange const change(mFileUser.GetMainFile());
    for (auto const& [key, operations] : fields) {
      std::uint32_t const left = operations & kChangesIndex ? kOnlyIndex : 0;
      list.PutSwapped(key, areChanged ? left : operations | DBFieldCatalog::kIsLate);
    }
    if (!areChanged) return;
    for (auto const& [number, trigger] : dependents) list.PutSwapped(trigger.field, kOnlyIndex);
  }

  // Guests have perhaps fetched the list meanwhile, and indexes with the former keys. As long as nobody tells them they would use none of
  // these fields.
  void DeleteList(HBPosition& list, std::vector<ListedField> const& fields,
                  Dependents const& dependents) const {
    bool const hasIndexes =
        !dependents.empty() || std::any_of(fields.begin(), fields.end(), [](ListedField const& field) {
          return (field.operations & kChangesIndex) != 0;
        });
    DBFile::SchemaChange const change(hasIndexes ? mFileUser.GetMainFile() : nullptr);
    if (list.HoistAnchor()) list.Delete(KDeferred);
  }

  // Of fields whose values or definitions are others now.
  DBError ChangeIndexes(std::vector<ListedField> const& fields, Dependents const& dependents) {
    std::set<HBSerialKey<5>> changed;
    for (ListedField const& field : fields) {
      if (field.operations & kChangesIndex) changed.insert(field.key);
    }
    for (auto const& [number, trigger] : dependents) changed.insert(trigger.field);
    DBError error;
    for (HBSerialKey<5> const& key : changed) {
      DBError const failure = DBIndexContext::Get().Rebuild(DBField(mFields, key));
      // Whoever needs one whose building was stopped builds it. Only one with the former keys has to be kept from them.
      if (failure != 0 && error == 0 && DBIndexTree(mFileUser.GetMainFile(), mTable, key).GetKinds() != 0)
        error = failure;
    }
    return error;
  }

  // Where only the last repetitions go, the others keep their values.
  std::int16_t GetFirstDeleted(ListedField const& field) const {
    bool const onlyLast = (field.operations & DBFieldCatalog::kDeleteRepetitions) &&
                          !(field.operations & DBFieldCatalog::kDeleteValues);
    return onlyLast ? static_cast<std::int16_t>(DBField(mFields, field.key).GetMaxRepetitions() + 1)
                    : std::int16_t{1};
  }

  // One that only holds no containers any more keeps its texts.
  static bool LosesAll(ListedField const& field) {
    return (field.operations & DBFieldCatalog::kDeleteValues) && !field.IsLate();
  }

  // In the database, and where each of those who have it open has his own.
  template <class Change>
  void ChangeGlobals(Change&& change) const {
    HBKey<15> path;
    path.Concat(mTable, KGlobal);
    auto const changeIn = [&](HBFile* file, DBFileUser const* owner) {
      if (HBPosition values; values.GetAnchor(file, path)) change(owner, values);
    };
    changeIn(mFileUser.GetMainFile(), nullptr);
    for (auto const& user : mFileUser.GetMainFile()->GetFileUsers())
      changeIn(user->GetTempFile(), user.get());
  }

  // Whoever had entered one has not emptied it: an upload would store that over what others have entered since.
  void DeleteGlobals(ListedField const& field) const {
    bool const areContainers = field.operations & DBFieldCatalog::kReleaseContainers;
    ChangeGlobals([&](DBFileUser const* owner, HBPosition& values) {
      // After a kill in between it would count for less a second time.
      HBWholeChange const change(owner ? nullptr : mFileUser.GetMainFile());
      DBTableProxy* const table = owner ? owner->FindTableProxy(mTable) : nullptr;
      std::set<HBKey<10>> const entered = table ? table->GetEnteredGlobals() : std::set<HBKey<10>>();
      for (HBKey<10> const& value : FindDeleted(values, field, DBField::kGlobal, entered)) {
        DBTempDataPtr text;
        HBSerialKey<5> entry;
        // Only what the database has counts.
        if (areContainers && !owner &&
            text->Load(mFileUser, values, value, kDataText, DBData::kAllParts, mTable) == 0 &&
            DBData::ReadContainerKey(text->GetAsText(), entry))
          static_cast<void>(DBBinaryData::AdjustReferenceCount(mFileUser, mTable, entry, -1));
        values.Delete(value);
        if (table) table->ForgetEnteredGlobal(value);
      }
    });
  }

  // A text that would pass for a reference to a container of the table, and is none.
  bool TakeMarkOff(DBData& value) const {
    HBSerialKey<5> entry;
    if (!DBData::ReadContainerKey(value.GetAsText(), entry)) return false;
    unistring text = value.GetAsText().AsUnistring();
    text.pop_back();
    return value.SetAsText(text, mFileUser.GetLocale(), kDataText) == 0;
  }

  void TakeMarksOffGlobals(HBSerialKey<5> const& field) const {
    ChangeGlobals([&](DBFileUser const*, HBPosition& values) {
      for (HBKey<10> const& key : FindValues(values, field, 1)) {
        DBTempDataPtr value;
        if (value->Load(mFileUser, values, key, kDataText, DBData::kAllParts, mTable) == 0 &&
            TakeMarkOff(*value))
          static_cast<void>(value->Save(mFileUser, values, key, kDataText, mTable, nullptr));
      }
    });
  }

  // "5/7" in a text field would be a day of each year anew. False where the value stays as it is.
  bool LoadConverted(DBData& value, HBPosition const& values, HBAbstractKey const& key,
                     ListedField const& field) const {
    DBDataType const type = field.operations & DBFieldCatalog::kConvertToDate ? kDataDate : kDataTimeStamp;
    if (value.Load(mFileUser, values, key, type, DBData::kAllParts, mTable) != 0) return false;
    Text const former = value.GetAsText();
    static_cast<void>(value.Validate(type, false, true));
    return !(value.GetAsText() == former);
  }

  void ConvertGlobals(ListedField const& field) const {
    ChangeGlobals([&](DBFileUser const*, HBPosition& values) {
      for (HBKey<10> const& key : FindValues(values, field.key, 1)) {
        DBTempDataPtr value;
        if (LoadConverted(*value, values, key, field))
          static_cast<void>(value->Save(mFileUser, values, key, value->GetNativeType(), mTable, nullptr));
      }
    });
  }

  // Of what a record has, or of the global values, some of which their user may have emptied.
  std::vector<HBKey<10>> FindDeleted(HBPosition const& values, ListedField const& field, std::uint32_t place,
                                     std::set<HBKey<10>> const& entered = {}) const {
    std::int16_t const first = GetFirstDeleted(field);
    std::vector<HBKey<10>> found = FindValues(values, field.key, first);
    for (HBKey<10> const& value : entered) {
      DBFieldSpec const spec{HBKey<15>(value)};
      if (spec.GetFieldKey() == field.key && spec.GetRepetition() >= first &&
          !HBPosition(values).NodeExists(value))
        found.push_back(value);
    }
    if (first == 1 && !LosesAll(field))
      std::erase_if(found, [&](auto const& value) { return !IsLeftOver(values, field.key, value, place); });
    return found;
  }

  // Whether the value can be none of the field as it is now.
  bool IsLeftOver(HBPosition const& record, HBSerialKey<5> const& key, HBAbstractKey const& value,
                  std::uint32_t place) const {
    DBField const field(mFields, key);
    if (!field.Exists() || (field.GetOptions() & (DBField::kGlobal | DBField::kUnstored)) != place ||
        DBFieldSpec(HBKey<15>(value)).GetRepetition() > field.GetMaxRepetitions())
      return true;
    DBTempDataPtr text;
    HBSerialKey<5> entry;
    return field.GetDataType() != kDataContainer &&
           text->Load(mFileUser, record, value, kDataText, DBData::kAllParts, mTable) == 0 &&
           DBData::ReadContainerKey(text->GetAsText(), entry);
  }

  // The calculations that were edited themselves, and all whose formulas name one of them or of these. Others follow an edited function, or
  // have the same results, and what was entered stays then. So it does where the same edit has brought the formula that enters: that is for
  // later changes of records.
  std::vector<HBSerialKey<5>> FindUsers(std::vector<ListedField> const& fields) const {
    constexpr std::uint32_t kEdited =
        DBFieldCatalog::kEvaluateDependents | DBFieldCatalog::kUpdateDependencies;
    std::set<HBSerialKey<5>> found;
    std::set<HBSerialKey<5>> kept;
    for (ListedField const& field : fields) {
      bool const keeps = field.operations & DBFieldCatalog::kKeepsResults;
      if (DBField(mFields, field.key).GetFieldType() != DBField::kCalculation) {
        if (keeps && !LosesAll(field)) kept.insert(field.key);
      } else if (!keeps && (field.operations & kEdited) == kEdited) {
        found.insert(field.key);
      }
    }
    HBKey<15> path;
    path.Concat(KDependencies, KDirect);
    for (std::size_t known = 0; known != found.size();) {
      known = found.size();
      HBPosition formulas;
      HBKey<255> field;
      for (bool more = mFields.GetDataPos(formulas, path, false);
           more && formulas.GetNext(field) != HBPosition::kNoNode;) {
        if (field.Length() <= 5 && kept.contains(HBSerialKey<5>(field))) continue;
        HBPosition used;
        HBKey<255> name;
        for (bool uses = used.GetAnchor(formulas, field);
             uses && used.GetNext(name) != HBPosition::kNoNode;) {
          if (name.Length() <= 5 && found.contains(HBSerialKey<5>(name))) found.emplace(field);
        }
      }
    }
    return {found.begin(), found.end()};
  }

  // Its user has the table alone. Some hundred records at a time become one change of the file.
  DBError ChangeRecords(std::vector<ListedField> const& fields, std::vector<HBSerialKey<5>> const& changed,
                        std::vector<HBSerialKey<5>> const& emptied) {
    DBTableProxy& proxy = mFileUser.GetTableProxy(mTable);
    Task task(kChangingRecords, Task::kNotCancellable, 0, static_cast<std::int64_t>(proxy.GetRowCount()));
    task.Begin();
    DBRecordCursor cursor(mFileUser, mTable);
    cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors | DBCursor::kNoLocking);
    cursor.SetTraversalMode(true);  // the order of a sorted set lacks what others have made since
    // Nobody has entered anything. What formulas have entered, such as the moment of a change, follows other formulas only, and is
    // entered where a field has nothing of its own yet.
    std::vector<HBSerialKey<5>> entered = FindUsers(fields);
    entered.insert(entered.end(), emptied.begin(), emptied.end());
    DBTempDependents dependents(cursor, changed);
    struct Release {
      Release(DBTableFacts& all, std::vector<ListedField> const& fields) : facts(all) {
        DBTableFacts::Fields released;
        DBTableFacts::Fields texts;
        for (ListedField const& field : fields) {
          if (field.operations & DBFieldCatalog::kReleaseContainers) released.push_back(field.key);
          if (field.TakesMarksOff()) texts.push_back(field.key);
        }
        facts.SetReleasedFields(std::move(released), std::move(texts));
      }
      ~Release() { facts.SetReleasedFields({}); }
      DBTableFacts& facts;
    } const release(proxy.GetFacts(), fields);
    std::optional<DBTableReaders::LongChange> formerRows;
    if (mFileUser.IsShared()) formerRows.emplace(*proxy.GetFacts().GetReaders(), mFileUser);
    DBTransaction transaction;
    LetsAllPass overrideAllErrors;
    std::int64_t count = 0;
    DBError error;
    for (bool more = cursor.GetNext(); more && error == 0;) {
      for (std::uint32_t i = 0; i < kRowsAtOnce && more && error == 0; ++i, more = cursor.GetNext()) {
        error = cursor.OpenRow(transaction);
        if (error != 0) break;
        std::vector<HBSerialKey<5>> enteredHere = entered;
        for (ListedField const& field : fields) {
          ChangeValues(cursor, field);
          if (HadOnlyContainers(cursor, field)) enteredHere.push_back(field.key);
        }
        cursor.SetAutoEntryEnabled(true, &enteredHere);
        // The former results would stay for good.
        if (dependents.HasDependencies() &&
            dependents.Eval(transaction, DBDependents::kKeepsLookups) == kErrorDiskFull)
          error = kErrorDiskFull;
      }
      if (error == 0) error = transaction.Commit(&overrideAllErrors);
      task.Continue(count += kRowsAtOnce);
    }
    return error;
  }

  // As the file still has it.
  bool FindRecord(DBRecordCursor const& cursor, HBPosition& record) const {
    HBKey<30> path;
    path.Concat(mTable, KItems, cursor.GetRowKey());
    return record.GetAnchor(mFileUser.GetMainFile(), path);
  }

  // Or nothing, in a field that holds none any more.
  bool HadOnlyContainers(DBRecordCursor const& cursor, ListedField const& field) const {
    if (!(field.operations & DBFieldCatalog::kReleaseContainers) || field.IsLate() ||
        GetFirstDeleted(field) > 1)
      return false;
    HBPosition record;
    return !FindRecord(cursor, record) ||
           FindDeleted(record, field, 0).size() == FindValues(record, field.key, 1).size();
  }

  void ChangeValues(DBRecordCursor const& cursor, ListedField const& field) {
    constexpr std::uint32_t kDelete = DBFieldCatalog::kDeleteValues | DBFieldCatalog::kDeleteRepetitions |
                                      DBFieldCatalog::kReleaseContainers;
    if (!(field.operations & (kDelete | kConvert | DBFieldCatalog::kTakeMarksOff))) return;
    DBRowValues& values = *mFileUser.GetTableProxy(mTable).FindWorkingValues(cursor.GetRowKey());
    HBPosition record;
    if (!FindRecord(cursor, record)) return;
    if (field.operations & kDelete) {
      for (HBKey<10> const& value : FindDeleted(record, field, 0)) values.Set(value, DBRowValues::kDeleted);
    }
    if (field.TakesMarksOff()) {
      for (HBKey<10> const& key : FindValues(record, field.key, 1)) {
        DBTempDataPtr value;
        std::string tree;
        // As it is read from now on: what a guest has sent may not be the same text for all who read it.
        if (DBCursorValues(cursor).Get(*value, key, kDataText) == 0 && TakeMarkOff(*value) &&
            value->SaveTree(key, tree))
          values.SetTree(key, tree);
      }
    }
    if (field.operations & kConvert) {
      for (HBKey<10> const& key : FindValues(record, field.key, 1)) {
        DBTempDataPtr value;
        char bytes[DBData::kMostInNode];
        if (!LoadConverted(*value, record, key, field)) continue;
        if (std::optional<std::size_t> const size =
                value->SaveBytes(mFileUser, value->GetNativeType(), bytes))
          values.Set(key, *size == 0 ? DBRowValues::kDeleted : DBRowValues::kBytes, {bytes, *size});
      }
    }
  }

  DBFileUser& mFileUser;
  HBSerialKey<5> const mTable;
  DBFieldCatalog& mFields;
};

class RecordReader : public DBRecordReader {
public:
  RecordReader(DBFileUser& fileUser, HBSerialKey<5> const& table, bool inFile) : mCursor(fileUser, table) {
    if (inFile) mCursor.SetAccessFlags(DBCursor::kInFile);
  }
  bool HasWholeIndex(DBField const& field) const override {
    return !MissedValues::Has(mCursor.GetTableProxy(), HBSerialKey<5>(field.GetKey()));
  }
  DBError Get(HBSerialKey<9> const& row, DBFieldSpec const& spec, DBField const& field,
              DBData& value) override {
    mCursor.Set(row);
    DBError const error =
        mCursor.IsReadable() ? mCursor.GetData(value, spec, field, 0) : DBError(kErrorNoRecordAccess);
    if (error != 0 && mLoss == 0) mLoss = Velmar::GetLoss(mCursor.GetTableProxy(), error);
    return error;
  }
  DBError GetLoss() const override {
    return mLoss != 0 ? mLoss : Velmar::GetLoss(mCursor.GetAliasFileUser());
  }
  void BeginMoment(std::vector<DBField const*> const& fields, int attempt) override {
    DBFileUser const& owner = mCursor.GetRecordFileUser();
    bool const areEnough =
        std::all_of(fields.begin(), fields.end(),
                    [&](DBField const* field) {
                      return field->GetMaxRepetitions() == 1 &&
                             &field->GetParentCatalog() == &mCursor.GetTableProxy().GetFieldCatalog() &&
                             DBRowReader::IsStored(*field);
                    }) &&
        (owner.HasGlobalAccess() ||
         DBAccess(owner, mCursor.GetTableProxy().GetTableKey()).GetRowAccessLevel(DBAccess::kView) ==
             DBAccess::kAllRows);
    std::vector<HBKey<10>> keys;
    for (std::size_t i = 0; areEnough && i < fields.size(); ++i) keys.emplace_back(fields[i]->GetKey());
    mMoment.emplace().Add(mCursor, std::move(keys));
    mMoment->Begin(attempt);
  }
  bool EndMoment() override {
    bool const wasWhole = !mMoment || mMoment->End();
    mMoment.reset();
    return wasWhole;
  }
  std::size_t CountChanged() const override {
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mCursor);
    if (former) former->Follow();
    return former && former->HasAny() ? former->GetCount() : 0;
  }
  void AddChanged(std::vector<std::uint64_t>& rows) const override {
    if (DBFormerRows const* const former = DBCursorValues::GetFormerRows(mCursor)) former->AddTo(rows);
  }
  DBAbstractRidList* GetKeptRows() const override {
    DBFormerRows const* const former = DBCursorValues::GetFormerRows(mCursor);
    return former ? former->GetList() : nullptr;
  }

private:
  DBError mLoss;
  DBRecordCursor mCursor;
  std::optional<DBMoment> mMoment;  // ends before its cursor
};

DBError AddRelated(DBCursor const& parent, HBSerialKey<5> const& table, std::vector<HBSerialKey<9>>& rows) {
  DBError error;
  std::shared_ptr<DBRelatedSet> const related = DBRelatedSet::Create(parent, table, 0, &error);
  if (error == 0) error = related->MakeOrder();
  if (error != 0) return error;
  for (DBRecordCursor row(related); row.GetNext();) rows.push_back(row.GetRowKey());
  return 0;
}

class RecordContext : public DBRecordContext {
public:
  DBError ApplySchemaChanges(DBFileUser& fileUser, HBSerialKey<5> const& table, bool takesLock) override {
    return fileUser.IsRemote() ? DBError()
                               : SchemaChangeApplier(fileUser, table).Apply(takesLock);  // its host does
  }
  void CalculateGlobals(DBFileUser& fileUser, HBSerialKey<5> const& table,
                        std::vector<HBSerialKey<5>> const& changed) override {
    DBRecordCursor cursor(fileUser, table);
    DBTempDependents dependents(cursor, changed);
    DBTransaction transaction;
    static_cast<void>(dependents.Eval(transaction, DBDependents::kOnlyGlobals));
  }
  void NotifyUnstored(DBFileUser& fileUser, HBSerialKey<5> const& table, HBSerialKey<9> const& row,
                      DBFieldSpec const& field) override {
    DBDependencyList::NotifyUnstored(fileUser, table, row, field);
  }
  std::unique_ptr<DBRowFilter> MakeAccessFilter(DBFileUser& fileUser, HBSerialKey<5> const& table) override {
    DBTableProxy& proxy = fileUser.GetTableProxy(table);  // the file that has the table decides
    return DBAccessFilter::Make(proxy.GetFileUser(), proxy.GetTableKey());
  }
  std::unique_ptr<DBRecordReader> MakeReader(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                             bool inFile) override {
    return std::make_unique<RecordReader>(fileUser, table, inFile);
  }
  DBError GetRelatedRows(DBCursor const& from, DBFileUser& fileUser, HBSerialKey<5> const& start,
                         HBSerialKey<5> const& table, std::vector<HBSerialKey<9>>& rows) override {
    auto const* const record = dynamic_cast<DBRecordCursor const*>(&from);
    if (!record) return kErrorNoRelationship;  // a find request
    DBRecordCursor parent(*record);
    // A list has all of them at once, and nobody would tell a window that doesn't wait when they are there.
    WaitForLongFinds(parent);
    bool const isOnStart = start != KUnknown && parent.SetTableAlias(fileUser, start);
    // Its occurrences are those of its own file, and lead nowhere in this one.
    if (!isOnStart && &record->GetAliasFileUser() != &fileUser) return kErrorNoRelationship;
    if (isOnStart || start == KUnknown) return AddRelated(parent, table, rows);
    std::unique_ptr<DBCursor> first;
    DBError const error = GetFirstRelated(parent, start, first);
    return error == 0 && first->IsValidRowKey() ? AddRelated(*first, table, rows) : error;
  }
  DBError ReadRelated(DBCursor const& from, DBFileUser& fileUser, HBSerialKey<5> const& start,
                      HBSerialKey<5> const& table, std::function<DBError()> const& read) override {
    std::vector<HBSerialKey<5>> way;
    if (&from.GetAliasFileUser() == &fileUser) way.push_back(from.GetTableAliasKey());
    if (start != KUnknown && (way.empty() || !(way.front() == start))) way.push_back(start);
    way.push_back(table);
    return ReadAtOneMoment(fileUser.GetTableProxy(table), fileUser, way, false, read);
  }
  void GiveUpTransactions(DBFileUser& fileUser) override {
    auto& transactions = fileUser.GetSession().GetTransactionList();
    std::set<DBTransaction*> holding;
    for (DBTableProxy const* const table : fileUser.GetTableProxyList()) {
      transactions.ForEach([&](DBTransaction* transaction) {
        if (transaction->IsHeld(fileUser, table->GetTableKey())) holding.insert(transaction);
        return true;
      });
    }
    for (DBTransaction* const transaction : holding) {
      bool isThere = false;  // whoever hears of one may end the next
      transactions.ForEach([&](DBTransaction* other) {
        isThere = isThere || other == transaction;
        return !isThere;
      });
      if (isThere) transaction->Abort();
    }
  }
  void LetChange() override { Silence::EndOwn(); }
  bool FindValueList(DBFileUser& fileUser, HBSerialKey<5> const& occurrence, unistring& name) override {
    DBMemberTypedIterator<DBValueList> lists(fileUser.GetValueListCatalog(), DBCatalog::kByKey);
    lists.SetIgnorePrivileges(true);
    while (DBValueList const* const list = lists.GetNext()) {
      if (list->GetType() != DBValueList::kFieldValues || list->HasOptions(DBValueList::kOnlyRelated) ||
          !(list->GetPrimaryFieldSpec().GetTableKey() == occurrence))
        continue;
      name = list->GetName();
      return true;
    }
    return false;
  }
  std::unique_ptr<DBRowFilter> MakePortalFilter(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                DBFilterCalc& filter) override {
    return std::make_unique<DBPortalFilter>(fileUser, table, filter);
  }
};

}  // namespace

void InstallCursors() {
  InstallRecordFunctions();
  static auto& context = *new RecordContext;
  DBRecordContext::Install(&context);
}

}  // namespace Velmar
