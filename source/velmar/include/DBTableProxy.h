#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

#include "DBDataSource.h"
#include "DBError.h"
#include "DBKeys.h"
#include "DBRidList.h"
#include "DBTableReferences.h"
#include "HBPosition.h"

namespace Velmar {

class DBFieldCatalog;
class DBFieldSpec;
class DBFileUser;
class DBRecordNotifications;
class DBRecordSet;
class DBRowSet;
class DBRowRanges;
class DBRowLocks;
class DBStoredContainer;
class DBTableFacts;
class DBHeldRows;
struct DBHeldRow;

// A table as one file user has it in use: its fields, the list of its records, and the sets of records that
// are open on it. Everything is made when it is first asked for. File users own their tables' proxies and
// hand them out.
class VELMAR_EXPORT DBTableProxy {
public:
  DBTableProxy(DBFileUser& fileUser, HBAbstractKey const& table);
  virtual ~DBTableProxy();
  DBTableProxy(DBTableProxy const&) = delete;
  DBTableProxy& operator=(DBTableProxy const&) = delete;

  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  // KUnknown for one that does not exist.
  HBSerialKey<5> const& GetTableKey() const noexcept { return mTable; }
  DBError GetStatus() const;  // 100: the file is not open; 106: no such table
  bool IsReadOnly() const;
  bool IsForeignTable() const noexcept { return static_cast<bool>(mSource); }
  DBDataSource* GetForeignDataSource() const noexcept { return mSource.get(); }
  // Its records belong to this file user alone, and lie in his temporary file: those of a temporary table, and what he has read of
  // one in an external source. The same row of such a one has another number for others.
  bool HasOwnRecords() const noexcept { return IsTempTableKey(mTable) || IsForeignTable(); }
  HBFile* GetRecordFile() const noexcept;
  // Where a transaction keeps values that are too long for memory, in the temporary file: not over a record that lies there.
  HBKey<30> GetCopyPath(std::uint64_t row) const;
  // Brings records of an external source that are not there yet: these, or one with those behind it, which are mostly asked for next.
  DBError LoadRecords(DBAbstractRidList& rows);
  DBError LoadRecordsFrom(HBSerialKey<9> const& row, std::int64_t count);
  // The rows of an external source have their numbers for good once somebody has read them. Until then new ones of others may take these. So
  // whoever takes what is left of all records, or a copy of their list to read them, asks for this first.
  DBError NumberRecords();
  // Why its source has not said which records there are, when somebody has wanted their list since this was asked last.
  DBError TakeListError() const;
  // They have gone from the source. Sets hear of it with the notifications.
  void ForgetRows(DBAbstractRidList& rows);
  void DropLoadedRecords();  // of an external source, which brings them again
  // What was read of it goes, and is asked of this source when it is needed.
  void ResetForeignDataSource(DBDataSource* source);
  // Numbers for rows of an external source, this many from the first on. None comes twice while the file is open: transactions
  // and sets keep theirs, whatever the source forgets. Used on the source's threads.
  std::uint64_t TakeRowNumbers(std::uint64_t count) noexcept {
    return std::exchange(mNextForeignRow, mNextForeignRow + count);
  }
  std::uint64_t GetRowCount() { return GetMasterRecList().GetCount(); }

  DBFieldCatalog& GetFieldCatalog() {
    DBFieldCatalog* const made = mMadeFields.load(std::memory_order_acquire);
    return made && !mSource ? *made : MakeFieldCatalog();
  }
  bool HasFieldCatalog() const noexcept { return mFields != nullptr; }
  // All its records. The list is everybody's, and changes with them alone; sets give that one away in which others change nothing.
  DBRidList& GetMasterRecList();
  DBAbstractRidList& GetShownRecList() { return *mShownList; }

  // The values of its global fields. They begin with those of the file. What its user has entered stays his as long as the file user
  // lives, whatever others store. An upload stores what he has entered since the last one, and the rest is again as the file has it.
  DBError GetGlobalRowPos(HBPosition& position);
  void SetGlobalRecordDirty(HBAbstractKey const& value = KNull);  // KNull: he may have entered any of them
  std::uint64_t CountGlobalChanges() const noexcept { return mGlobalsCount; }
  // 200: its user may not change records; 8003: others were storing theirs for half a minute; 809: also when the open file was deleted or
  // replaced, unless a copy is about to save it.
  DBError UploadGlobalRecord(bool isForCopy = false);
  bool HasOtherGlobals() const;  // than the file has by now, as far as they were read
  // Unless some are still to be stored: all as the file has them, and none is his own any more.
  void RenewGlobalRecord();
  void GiveUpGlobals();        // so in any case, since somebody else goes on with the file user
  void TakeGlobalsOfOthers();  // all but those that he has entered himself
  // What is stored for everybody follows the values that everybody gets: those of the file, and what an upload would store now. The file
  // user has them while this is at work, and then his own again.
  DBError WithCommonGlobals(std::function<DBError()> const& work);
  bool IsEnteredGlobal(HBAbstractKey const& value) const;
  std::set<HBKey<10>> GetEnteredGlobals() const;
  void ForgetEnteredGlobal(HBAbstractKey const& value);   // which an edit has deleted, and not he
  bool IsStoredGlobal(HBAbstractKey const& value) const;  // an entered one, and an upload has stored it since
  void SetStoredGlobal(HBAbstractKey const& value);       // so when its user wakes
  // No record has what lies there, so the table keeps it until then.
  void KeepGlobalContainer(HBAbstractKey const& value, std::shared_ptr<DBStoredContainer> container) {
    mGlobalContainers[HBKey<10>(value)] = std::move(container);
  }
  // As it was read, when a host has given it up meanwhile. Null: it was never there.
  std::shared_ptr<DBStoredContainer> GetKeptContainer(HBAbstractKey const& value);
  // Nor does the file know of a temporary table's records, which have theirs until all of them are deleted.
  void KeepContainer(std::shared_ptr<void const> container) { mOwnContainers.insert(std::move(container)); }

  // Changes of records, as others count them.
  std::uint32_t GetChangeCount() const noexcept { return mChangeCount.load(std::memory_order_relaxed); }
  void TouchChangeCount() noexcept { mChangeCount.fetch_add(1, std::memory_order_relaxed); }
  std::uint32_t GetDirtyCount() const noexcept { return mDirtyCount.load(std::memory_order_relaxed); }
  void TouchDirtyCount() noexcept { mDirtyCount.fetch_add(1, std::memory_order_relaxed); }
  // Another number after any change of its records, whoever made it and whether or not this session has heard
  // of it, and after any value that this file user's transactions give them. Nor does it come again when the file was closed meanwhile.
  std::uint64_t GetDataVersion() const;
  void NoteWorkingValue() noexcept {
    // Only the session's own thread writes: no need to lock the count.
    mValueCount.store(mValueCount.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
  }

  // The record before the current one: its values can be entered into new records.
  HBSerialKey<9> const& GetLastVisitedRow() const noexcept { return mLastVisitedRow; }
  void SetNextVisitedRow(HBSerialKey<9> const& row);

  // The sets of records that follow the table. Rows that this file user's transactions make or delete are in
  // them, or gone, at once; others learn of them when they are settled.
  void AddRowSet(std::shared_ptr<DBRowSet> const& set);
  void GetRowSetPtrList(std::vector<std::shared_ptr<DBRowSet>>& sets) const;
  // The one that a file user has open under a key, of some occurrence or of any; null: none.
  std::shared_ptr<DBRowSet> FindRowSet(DBFileUser const& fileUser, HBAbstractKey const& key,
                                       HBSerialKey<5> const& table = KUnknown) const;
  void NoteRow(HBSerialKey<9> const& row, bool exists);  // in the list of all records alone
  void ExtendRecordSets(HBSerialKey<9> const& row, DBRowSet const* except = nullptr);
  void PruneRecordSets(HBSerialKey<9> const& row);  // KAll: everything
  void ExtendRecordSets(DBAbstractRidList& rows, DBRowSet const* except = nullptr);
  void PruneRecordSets(DBAbstractRidList& rows);
  DBRowLocks& GetRowLocks() { return mRowLocks ? *mRowLocks : *(mRowLocks = &FindRowLocks()); }
  DBTableFacts& GetFacts() { return mFacts ? *mFacts : *(mFacts = &FindFacts()); }
  // Adds the records that this file user's transactions have made, and those that they have deleted.
  void GetPendingRows(DBAbstractRidList& made, DBAbstractRidList& deleted);
  // Those that transactions hold: what they have made or deleted is seen by this file user alone.
  void AddHeldRows(DBHeldRows& rows);
  void RemoveHeldRows(DBHeldRows& rows);
  // The values that a transaction gives a record; null when none of this file user changes it.
  DBHeldRow* FindWorkingValues(HBSerialKey<9> const& row);
  // Whether its transactions hold any record, and this one, be it to make, change or delete it.
  bool HasHeldRows();
  bool IsInTransaction();  // that has held some, and will ask for this proxy
  bool IsHeld(std::uint64_t row);
  std::vector<DBHeldRows*> GetHeldRows();  // of each transaction
  // Adds the records that transactions of this file user have made or changed, be it only in one field; whether there are any.
  bool GetHeldRows(DBAbstractRidList& rows, HBAbstractKey const* field = nullptr);

  // What others have done to its records: the session works it off, and tells the sets and the application.
  DBRecordNotifications& GetNotifications() noexcept { return *mNotifications; }
  bool HasNotifications() const;
  void ProcessNotifications();
  // Before its user finds records, or changes one that he has found: after his host was killed, or an older copy has taken the file's place,
  // others may have its number. What he has found of these has gone then.
  void FollowReplacedRows();
  void NotifyDataChange(std::uint32_t kind, HBSerialKey<9> const* row, DBFieldSpec const* field);
  void FlushSummaries(HBSerialKey<9> const* row, HBSerialKey<5> const* field);

  // Where an application shows its records. The engine only keeps the list.
  using TableReference = DBTableReferences::Reference;
  using TableReferenceList = DBTableReferences;
  TableReferenceList& GetWindowList() noexcept { return mWindows; }

  // What a higher floor wants to have at hand with the next transaction in the table.
  struct Prepared {
    virtual ~Prepared() = default;
  };
  std::unique_ptr<Prepared> TakePrepared() noexcept { return std::move(mPrepared); }
  void KeepPrepared(std::unique_ptr<Prepared> prepared) noexcept { mPrepared = std::move(prepared); }
  // And what it knows of the stored records of a temporary table, whose indexes no commit keeps.
  std::unique_ptr<Prepared>& GetKnownValues() noexcept { return mKnownValues; }

  // Unless the table is a temporary one, this takes full access and the file itself: a guest empties one by TRUNCATE TABLE,
  // which also tells when it has failed, and waits for the log.
  void DeleteAllRows();
  void ClearCachedData();

private:
  DBFileUser& mFileUser;
  HBSerialKey<5> mTable;
  mutable std::mutex mLoadMutex;
  std::unique_ptr<DBFieldCatalog> mFields;
  std::atomic<DBFieldCatalog*> mMadeFields{nullptr};
  DBFieldCatalog& MakeFieldCatalog();
  bool CopyFields();
  std::uint32_t mFieldsVersion = 1;  // of the schema, when those of an external table were copied; 1: never
  DBRidList& GetOwnList();
  RefCountedObjPtr<DBDataSource> mSource;
  bool mHasLoadedList = false;  // of an external source
  mutable DBError mListError;
  std::uint64_t mNextForeignRow = 1;
  DBRidList& GetForeignList();
  void NoteRows(DBAbstractRidList& rows, bool exist);
  void NotifyDataChange(std::uint32_t kind, DBRowRanges const& rows);
  void NoteForeignChange(std::uint32_t kind) noexcept;
  mutable std::mutex mRowsMutex;
  std::unique_ptr<DBRidList>
      mOwnList;  // the rows of a temporary table, or those of the file with what is pending
  DBRowLocks& FindRowLocks();
  DBTableFacts& FindFacts();
  DBRowLocks* mRowLocks = nullptr;  // the file's, as are those below
  DBTableFacts* mFacts = nullptr;
  DBRidList* mStoredList = nullptr;
  bool HasPendingRows() const noexcept;
  std::vector<DBHeldRows*> mHeldRows;
  std::atomic<bool> mOwnListIsCurrent{false};
  mutable std::atomic<std::uint32_t> mKnownVersion{1};  // of the schema, when the table was there
  void FollowGlobalFields();
  HBPosition mGlobalRow;
  std::int64_t mGlobalsVersion = -1;  // of the schema, when these were counted; -1: never
  struct GlobalField {
    HBSerialKey<9> changes;
    std::uint64_t identity;
  };
  std::map<HBSerialKey<5>, GlobalField> mGlobalFields;
  std::atomic<bool> mGlobalRecordIsDirty{false};
  std::set<HBKey<10>> mEnteredGlobals;
  std::set<HBKey<10>> mUnstoredGlobals;  // of these, since the last upload
  std::set<HBKey<10>> TakeGlobals(std::set<HBKey<10>> const& except);
  DBError StoreGlobals(bool isForCopy);
  std::atomic<std::uint64_t> mGlobalsCount{0};  // of their changes
  std::map<HBKey<10>, std::shared_ptr<DBStoredContainer>> mGlobalContainers;
  std::set<std::shared_ptr<void const>> mOwnContainers;
  std::unique_ptr<DBRecordNotifications> const mNotifications;
  std::atomic<std::uint32_t> mChangeCount{0};
  std::atomic<std::uint32_t> mDirtyCount{0};
  std::atomic<std::uint64_t> mValueCount;
  HBSerialKey<9> mLastVisitedRow = KUnknown;
  HBSerialKey<9> mNextVisitedRow = KUnknown;
  mutable std::mutex mRowSetsMutex;
  struct OpenSet {
    std::uint32_t hash;     // of its key
    DBRowSet const* place;  // only to tell it from others
    std::weak_ptr<DBRowSet> set;
  };
  std::vector<OpenSet> mRowSets;
  TableReferenceList mWindows;
  std::unique_ptr<Prepared> mPrepared;  // goes before the fields
  std::unique_ptr<Prepared> mKnownValues;
  std::unique_ptr<DBAbstractRidList> const mShownList;
};

}  // namespace Velmar
