#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <vector>

#include "DBError.h"
#include "DBFieldSpec.h"
#include "HBKey.h"

namespace Velmar {

class DBFile;
class DBHeldCalculator;
class HBPosition;
class DBFileUser;
class DBLockUser;
class DBRecordCursor;
class DBTableProxy;
class DBUniqueValues;
class SwapIStream;
class SwapOStream;
class Task;
struct DBHeldRow;

// Changes of records that come into their files together. It belongs to one thread and one session: it refuses records of others (5). It can
// be used again after a commit. What it still holds when it goes is given up.
class VELMAR_EXPORT DBTransaction {
public:
  enum RowState : std::uint8_t { kNotHeld = 0, kNew = 1, kModified = 2, kDeleted = 3 };

  // For its notices, see DeferLocalNotifications.
  explicit DBTransaction(bool deferLocalNotifications = true);
  // On a host, for one of a guest: its locks have the number that the guest has given it.
  DBTransaction(bool deferLocalNotifications, std::uint32_t lockId);
  ~DBTransaction();
  DBTransaction(DBTransaction const&) = delete;
  DBTransaction& operator=(DBTransaction const&) = delete;

  std::uint32_t GetId() const noexcept { return mId; }
  std::uint32_t GetLockId() const noexcept { return mLockId; }  // for the lock manager
  std::int64_t GetRowCount() const noexcept { return mRowCount; }
  bool IsEmpty() const noexcept { return mRowCount == 0; }
  bool IsCommitting() const noexcept { return mIsCommitting; }  // any thread may ask

  // Others see the changes then. Whether they also survive a kill at once depends on how the engine was started; else
  // HBFile::Flush makes sure of it.
  // Checks every record first. After an error all of them stay held, unchanged in the file: it can be tried
  // again or given up. The handler is asked about each value that fails, and those that it lets pass are
  // committed. With `dropFailed` the records that fail are given up, and the others committed, or all given up after an error.
  // 303: somebody is changing the fields of a table. It takes him a moment; try again then.
  // 8003: somebody has had for long what it needs, or is just storing a value that has to be the only one; the same holds for that.
  // 809: the disk is full, or the file was deleted, or another one has taken its place: whoever opens that anew goes on there.
  // 1: the user has stopped it, which he can while records are checked.
  // 101, 200, 201: a host keeps his guest from storing one of the records, whose rights or original may have gone since. An ErrorDetail
  // tells its table and row: without it the others can be committed.
  // Several hosts, external databases and files can't be made to agree. When one of them refuses its part, or is lost, after
  // another one has stored its own, the rest is stored, too. GetRowCount tells that only the refused records are still held: they
  // can be committed later, those of a lost host once its file is reconnected, see RelockRecords.
  // 1413: an external database was lost, perhaps just after it had saved its part. The next commit asks it what it has. Where it can't
  // tell whether a new record is there, that answers 512: its user has to look, and gives it up or allows it with
  // SetAllowDirtyWrites.
  // An error after which none is held: all was stored, but the disk has failed since, and may have lost it.
  // Whoever is asked meanwhile may give up some of its records, or with Abort all of them, which ends it with 1. 13: or commit them.
  // Changes are refused so, too, once they are checked and it waits for others to store them, and while it gives up those that fail.
  DBError Commit(InteractiveErrorHandler* handler = nullptr, bool validateAll = true,
                 bool dropFailed = false);
  // In a function that a formula calls, it is given up when what the record's formulas have to give is there. Until then Commit answers 13.
  void Abort();
  // What else is to be taken back when it is given up: the last first. What these throw goes no further.
  void AddUndo(std::function<void()> undo) { mUndo.push_back(std::move(undo)); }
  std::int64_t GetAbortedRowCount() const noexcept { return mAbortedRows; }  // of the last commit or abort
  // Checks one of its records as a commit does.
  DBError Validate(DBRecordCursor const& cursor, InteractiveErrorHandler* handler = nullptr);
  // Whether values pass that an external source refuses only for others' changes (512); a handler that lets one pass
  // allows them for the rest of the commit.
  bool AllowDirtyWrites() const noexcept { return mAllowsDirtyWrites; }
  void SetAllowDirtyWrites(bool allow) noexcept { mAllowsDirtyWrites = allow; }

  // What is changed here DBFileUser::OnDataChange hears once for each table, when the transaction goes or this is taken
  // back. Not deferred, it hears of each change at once, and always so of global values and sums, which belong to no record.
  void DeferLocalNotifications(bool defer);
  bool AreNotificationsDeferred() const noexcept { return mDefersNotices; }

  // Whether what is entered with each change is left to its user; see DBRecordCursor::DeferDependencies.
  bool AreDependenciesDeferred() const noexcept { return mDefersDependencies; }

  // The file user of its session that has the file with this serial number open; or null.
  std::shared_ptr<DBFileUser> GetFileUserFromID(std::int32_t fileSerial) const;

  RowState GetRowState(DBRecordCursor const& cursor) const;
  bool IsNew(DBRecordCursor const& cursor) const { return GetRowState(cursor) == kNew; }
  bool IsHeld(DBRecordCursor const& cursor) const { return GetRowState(cursor) != kNotHeld; }
  // Any record of a table, or of the one behind an occurrence.
  bool IsHeld(DBFileUser const& fileUser, HBSerialKey<5> const& table) const;
  bool IsDirty(DBRecordCursor const& cursor) const;  // not only held, but changed
  std::vector<DBFieldSpec> GetModifiedFields(DBRecordCursor const& cursor) const;
  void ModifiedFields(DBRecordCursor const& cursor, std::vector<DBFieldSpec>& fields) const {
    fields = GetModifiedFields(cursor);
  }
  DBError Add(DBRecordCursor& cursor);  // holds its record, so that nobody else changes it
  DBError Remove(DBRecordCursor const& cursor) { return RemoveRow(cursor); }
  DBError RemoveRow(DBRecordCursor const& cursor);  // gives up the changes of one record

  // When the host of a file was lost and is reconnected: takes the locks of its records again. What he had stored before he could answer is
  // held no longer. 307: somebody has one of them, or has changed it, or a new one belongs to a record that is lost. Then it has none, and
  // can only be given up. 1: the user has stopped waiting for the end of a copy of the file; try again then.
  // 20603: the host is lost again, or its disk is full and a kill would take what it has stored; try again later.
  DBError RelockRecords();
  bool IsInvalid() const noexcept { return mIsInvalid; }

  // For a file user whose session gives up its process, see DBFileUser::SaveForHibernation; and what it needs in a new one, once all
  // files are open there, which takes its locks again. What a host had stored before he could answer is held no longer. 307: somebody has
  // one of its records, as the error tells, or has changed it meanwhile, or the session that was saved has gone on and committed it. What was
  // entered is all there then, but can only be given up.
  void SaveForHibernation(DBFileUser& fileUser, SwapOStream& out);
  DBError RestoreFromHibernation(DBFileUser& fileUser, SwapIStream& in);
  // Whether it takes the locks of the cursor's records.
  bool IsLocking(DBRecordCursor const& cursor) const;

  // On a host: what comes into the file with its records, in the same change.
  void SetAddition(std::function<void(DBFile&)> write);
  // On a host, when a commit has failed: the guest keeps his locks, and may try again.
  void LeaveLocks() noexcept { mLeavesLocks = true; }
  // On a host: a record as a guest's transaction holds it. `records` has it whole, and `fields` names what has changed. Refuses
  // what the guest may not do, or has not locked. `isAllowed`: the rules for the record have been asked, and let him.
  DBError AdoptRow(DBRecordCursor& cursor, RowState state, HBPosition const& records,
                   std::vector<HBKey<10>> fields, bool isAllowed = false);

private:
  friend class DBRecordCursor;
  friend class DBCascader;
  friend class DBCursorValues;
  friend class DBDependents;
  struct Table;
  struct File;
  struct Memory;
  struct Former;
  struct Terms;
  struct Refusal;
  struct Committing;
  class SourceWriter;

  // A table in which it works: the lock on its records as a whole, and ids for new records that were taken
  // from the table and not used yet. What is left of them goes back.
  struct TableUse {
    std::weak_ptr<DBFileUser> fileUser;
    DBTableProxy* proxy;
    HBSerialKey<5> table;
    bool isLocked = false;
    bool isCommitted =
        false;  // or about to be: its lock keeps off those who read the table, or all of the file
    // To its host, which have got the ids that its user has reserved: from each of these on.
    std::map<std::uint64_t, std::uint32_t> keyLogins{};
    std::uint64_t nextRow = 0;
    std::uint64_t endOfRows = 0;
    std::uint32_t blockSize = 0;
    std::uint32_t notices = 0;  // of the kinds below, deferred

    std::shared_ptr<DBFileUser> FindFileUser() const;  // null: gone, or a temporary table was destroyed
  };
  enum : std::uint32_t { kRowsCame = 0x1100, kFieldsChanged = 0x1200, kRowsWent = 0x1400 };
  void NotifyDataChange(DBTableProxy& proxy, std::uint32_t kind, HBSerialKey<9> const* row,
                        DBFieldSpec const* field);
  TableUse& FindUse(DBTableProxy& proxy);
  DBError LockTable(DBTableProxy& proxy);  // 302: somebody has it for himself
  enum Released { kOfAll, kOfStored };     // files
  void ReleaseTables(Released which);
  void ReturnRowIds(TableUse& use);
  DBError CheckFreeSpace(DBFile& file);  // measured for many records at once

  bool IsFixed() const noexcept { return mIsStoring || mIsEnding; }  // what it holds
  DBHeldRow* Find(DBRecordCursor const& cursor) const;
  static DBHeldCalculator& GetCalculator(DBHeldRow const& held);
  static DBError Calculate(DBHeldRow& held);  // what waits of it
  DBHeldRow& AddRow(DBRecordCursor const& cursor, RowState state);
  static void CountChange(Table& table, std::uint8_t state, int step);
  static void PruneNewRows(File const& file, Table const& table);
  std::uint32_t Revert(File& file, Table& table, DBHeldRow& held);
  void DropRow(File& file, Table& table, DBHeldRow& held);
  void DeleteHeld(DBRecordCursor& cursor, std::vector<std::uint64_t> const& rows);
  void Reset();
  void ReleaseIfIdle();
  DBError CheckAdopted(DBRecordCursor& cursor, RowState state, std::vector<HBKey<10>> const& fields,
                       bool isAllowed) const;
  static DBError CheckFields(DBRecordCursor const& cursor, std::vector<HBKey<10>> const& fields);
  static DBError TakeValues(DBRecordCursor const& cursor, DBHeldRow& held, HBPosition const& from,
                            HBAbstractKey const& record, std::vector<HBKey<10>> const& fields);
  void ForEachHeld(std::function<void(DBTableProxy&, DBHeldRow const&)> const& visit) const;
  static DBError SaveRow(DBTableProxy& table, DBHeldRow const& held, HBPosition const& record);
  void RestoreTable(DBRecordCursor& cursor, HBPosition& saved, HBPosition& rows, Former const& former,
                    DBError& error);
  void RestoreRow(DBRecordCursor& cursor, HBPosition& record, Former const& former, DBError& error);
  DBError RestoreValues(DBRecordCursor& cursor, DBHeldRow& held, HBPosition const& record);
  DBError TakeRowNumber(DBRecordCursor& cursor, Former const& former);
  DBError LockAgain(DBRecordCursor& cursor, bool toDelete, Former const& former);
  static unistring GetHolderName(DBFileUser const& fileUser);
  static DBError LockPatiently(DBFileUser const& fileUser, unistring const& formerHolder,
                               std::function<DBError()> const& lock);
  std::uint64_t GetLockedVersion(DBTableProxy& table, std::uint64_t row) const;
  DBError KeepNumbers(Table const& table);
  DBError LockAgainAtHost(File const& file);
  void NoteLockedAtHost(DBTableProxy& proxy, std::uint64_t row);

  // The steps of a commit.
  Refusal TryCommit(Terms& terms);
  DBError CheckRecords(Terms& terms, DBUniqueValues& uniqueValues);
  DBError WriteToSources(Terms& terms, DBUniqueValues& uniqueValues);
  DBError WriteBesideCopies(std::function<DBError()> const& write);
  DBError LockPlaces();
  Refusal StoreInPlaces(Terms const& terms);
  DBError LetGo();
  bool MayTryAgain(Terms& terms, DBError& error, int attempt);

  DBError ValidateRecords(Terms& terms, DBUniqueValues& uniqueValues, bool areEntered);
  DBError ValidateRow(DBRecordCursor& cursor, std::vector<HBSerialKey<5>> const& fields,
                      DBUniqueValues& uniqueValues, Terms& terms);
  std::uint64_t CountChanges() const;
  DBError Calculate();
  void RollBackSources();
  bool HasSeveralHosts() const;
  bool IsStoredInTurn() const;
  DBError LockForCommit(File& file);
  void UnlockAfterFailure(File& file);
  DBError LockIndexes(File& file);
  static void UnlockIndexes(File& file);
  DBError Store(File& file);
  DBError StoreAtHost(File& file, Terms const& terms);
  void TellOthers(File& file);
  static void Release(Table& table);
  void DropStored();

  std::uint32_t mId;
  std::uint32_t mLockId;
  std::uint32_t mSessionId = 0;
  std::unique_ptr<Memory> mMemory;          // of the held records
  std::list<std::unique_ptr<File>> mFiles;  // whoever is asked by a commit may add others
  std::vector<TableUse> mTables;
  // The record that was asked for last, and the table that has it, if there is one.
  mutable DBTableProxy const* mLastProxy = nullptr;
  mutable Table* mLastTable = nullptr;
  mutable std::uint64_t mLastRow = 0;
  mutable DBHeldRow* mLastHeld = nullptr;
  std::vector<std::function<void()>> mUndo;
  bool mReleasesContainers = false;
  std::int64_t mRowCount = 0;
  std::int64_t mAbortedRows = 0;
  std::uint64_t mFreeSpace = 0;
  std::uint32_t mSpaceChecks = 0;
  bool mAllowsDirtyWrites = false;
  bool mIsInvalid = false;
  bool mIsEnding = false;
  std::atomic<bool> mIsCommitting{false};
  bool mIsGivenUp = false;  // within its commit
  bool mIsStoring = false;  // what was checked stays as it is
  bool mLeavesLocks = false;
  bool mDefersNotices;
  bool mDefersDependencies = false;
};

}  // namespace Velmar
