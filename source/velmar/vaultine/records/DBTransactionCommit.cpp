#include <algorithm>
#include <functional>
#include <optional>

#include "DBFieldCatalog.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "vaultine/files/DBRowLocks.h"
#include "vaultine/frame/DBMesg.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/DBDependents.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/schema/DBPatience.h"
#include "vaultine/storage/HBTranLogSeam.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kMostWait =
    10;  // seconds for locks that a commit needs: two commits may wait for each other

}  // namespace

// Everything that can fail comes first: the checks, and the locks of all files. Then each file gets its
// changes in one piece, so that what reaches the disk has all of them or none.
DBError DBTransaction::Commit(InteractiveErrorHandler* handler, bool validateAll, bool dropFailed) {
  mAbortedRows = 0;
  if (mRowCount == 0) {
    mUndo.clear();
    Reset();
    return 0;
  }
  if (mIsInvalid) return kErrorLocksLost;
  // All who commit to several files take their locks in one order, and so do not wait for each other.
  std::sort(mFiles.begin(), mFiles.end(), [](auto const& a, auto const& b) {
    return std::less<>()(a->fileUser->GetMainFile(), b->fileUser->GetMainFile());
  });
  // Short commits are over before anybody could see them.
  constexpr std::int64_t kFewRows = 200;
  std::optional<Task> task;
  if (mRowCount > kFewRows) task.emplace(kCommittingRecords, Task::kCancellable, 0, 2 * mRowCount);
  if (task) task->Begin();
  bool const allowedDirtyWrites = mAllowsDirtyWrites;
  mMemory->checksAll = validateAll;
  if (!std::exchange(mMemory->isSecondTry, false)) mMemory->hasLetPass = false;
  Calculate();
  for (auto const& file : mFiles) file->fileUser->FollowSchema();  // its rules hold for what is committed now
  // Before any lock that others wait for only a while. But no copy waits for the answers of a person.
  DBError error = handler ? DBError() : File::LockOutCopiesOfAll(*this);
  // Until the end of the commit nobody else brings the same. One host can't take back what it has stored when another one refuses.
  auto const isAtHost = [](auto const& file) { return file->fileUser->IsRemote() && file->ChangesFile(); };
  bool const hasHosts = std::count_if(mFiles.begin(), mFiles.end(), isAtHost) > 1;
  DBUniqueValues uniqueValues(*this, true, hasHosts);
  if (error == 0)
    error = ValidateRecords(handler, validateAll, dropFailed, uniqueValues, task ? &*task : nullptr);
  if (error == 0 && mRowCount != 0) {
    for (auto const& file : mFiles) Finish(*file);
    Calculate();
    for (auto const& file : mFiles) {
      if (error == 0) error = file->ValidateEntered(*this, handler, validateAll, dropFailed, uniqueValues);
      if (error == 0) error = file->CheckLongValues();
    }
    // A source may let us wait for others, who would wait for our locks here. And nobody waits there for the answer of a person.
    if (error == 0) error = WriteToSources(handler, dropFailed);
    if (error == kErrorChangedMeanwhile && handler && !mAllowsDirtyWrites) {
      static_cast<void>(EndInSources(true));
      handler->Process(error);
      mAllowsDirtyWrites = error == 0;
      if (error == 0) error = WriteToSources(handler, dropFailed);
    }
    if (error == 0) error = File::LockOutCopiesOfAll(*this);
    for (auto const& file : mFiles) {
      if (error == 0) error = LockForCommit(*file);
    }
    for (auto const& file : mFiles) {
      if (error == 0) error = LockIndexes(*file);
    }
    // A host that has gone unnoticed shows before another one has stored its part.
    for (auto const& file : mFiles) {
      if (error != 0 || !hasHosts || !isAtHost(file)) continue;
      file->fileUser->GetHost()->TakeNews();
      if (!file->fileUser->IsOpen()) error = file->fileUser->WhyClosed();
    }
    // Those that can refuse come first: hosts, then external sources. From there on nothing keeps the files from being written.
    bool isLocked = error == 0;
    bool isStored = false;
    for (bool const isRemote : {true, false}) {
      if (!isRemote) {
        DBError const refused = EndInSources(error != 0 && !isStored);
        isStored = isStored || (isLocked && error == 0 && refused == 0);
        if (error == 0) error = refused;
        mAllowsDirtyWrites = allowedDirtyWrites;
      }
      for (auto const& file : mFiles) {
        if (!isLocked || (error != 0 && !isStored) || file->fileUser->IsRemote() != isRemote) continue;
        DBError const failure = Store(*file);
        file->isRefused = failure != 0 && isRemote;
        isStored = isStored || (failure == 0 && file->ChangesFile());
        if (error == 0) error = failure;
        if (task) task->ContinueIncrement(mRowCount / static_cast<std::int64_t>(mFiles.size()));
      }
    }
    bool const isRefused = std::any_of(mFiles.begin(), mFiles.end(), [](auto const& file) {
      return std::any_of(file->tables.begin(), file->tables.end(),
                         [&](auto const& each) { return file->IsRefused(each.second); });
    });
    isLocked = isLocked && isStored;
    for (auto const& file : mFiles) UnlockIndexes(*file);
    for (auto const& file : mFiles) isLocked ? Release(*file) : UnlockAfterFailure(*file);
    if (isLocked) {
      for (auto const& file : mFiles) {
        if (!file->ChangesFile() || file->isRefused) continue;
        if (DBError const failure = HardenChanges(*file->fileUser->GetMainFile()); error == 0)
          error = failure;
      }
      mUndo.clear();
      if (!isRefused) {
        Reset();
        return error;
      }
      File::KeepRefused(*this);
    }
    for (auto const& file : mFiles) {
      file->isRefused = false;
      for (auto& [key, table] : file->tables) table.isRefused = false;
    }
    // A host has no word for why it refuses. So what it looks at is looked at here, too.
    if (isRefused && error == kErrorTableInUse) {
      std::int64_t const dropped = mAbortedRows;
      bool const hadLetPass = mMemory->hasLetPass;
      bool hasOtherRules = false;  // they have come along with its answer
      for (auto const& file : mFiles) hasOtherRules = file->fileUser->FollowSchema() || hasOtherRules;
      DBUniqueValues values(*this, false);
      DBError const found = ValidateRecords(handler, validateAll, dropFailed, values, nullptr);
      if (found != 0) error = found;
      if (std::int64_t const all = mAbortedRows;
          found == 0 && (all != dropped || hasOtherRules || mMemory->hasLetPass != hadLetPass)) {
        mAllowsDirtyWrites = allowedDirtyWrites;
        mMemory->isSecondTry = true;
        error = Commit(handler, validateAll, dropFailed);
        mAbortedRows += all;
        return error;
      }
    }
  }
  mAllowsDirtyWrites = allowedDirtyWrites;
  for (auto const& file : mFiles) file->AllowCopies(*this);
  if (error != 0 && dropFailed) Abort();
  if (mRowCount == 0) Reset();
  return error;
}

// What others have stored is done. The rest stays held, so that it can be tried again when its host or source wants it, or is back.
void DBTransaction::File::KeepRefused(DBTransaction& transaction) {
  transaction.mLastProxy = nullptr;
  transaction.ReleaseTables();
  for (auto const& file : transaction.mFiles) {
    std::erase_if(file->tables, [&](auto const& each) {
      if (file->IsRefused(each.second)) return false;
      transaction.mRowCount -= static_cast<std::int64_t>(each.second.GetCount());
      return true;
    });
  }
  std::erase_if(transaction.mFiles, [](auto const& file) { return file->tables.empty(); });
}

// Records of which each stands for itself are saved there at once, and no longer held here. The handler hears why one is refused,
// as it does of the engine's own checks; a source that can't be reached refuses none.
DBError DBTransaction::WriteToSources(InteractiveErrorHandler* handler, bool eachAlone) {
  std::uint32_t const flags = (mAllowsDirtyWrites ? std::uint32_t{DBDataSource::kOverwrite} : 0) |
                              (eachAlone ? std::uint32_t{DBDataSource::kEachAlone} : 0);
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      DBDataSource* const source = table.proxy->GetForeignDataSource();
      if (!source) continue;
      std::vector<std::uint64_t> saved;
      std::vector<std::uint64_t> failed;
      auto const write = [&, &table = table](DBDataSource& to, DBRecordChange const& change) -> DBError {
        HBSerialKey<5> const& name = table.proxy->GetTableKey();
        DBError const refused = to.ValidateRow(mId, name, change, flags);
        if (!eachAlone || refused == kErrorConnectionLost || refused == kErrorHostLost) return refused;
        DBError answer = refused;
        if (refused != 0 && handler) handler->Process(answer);
        bool const mayOverwrite = refused == kErrorChangedMeanwhile && answer == 0;
        bool const isSaved =
            refused == 0 ||
            (mayOverwrite && to.ValidateRow(mId, name, change, flags | DBDataSource::kOverwrite) == 0);
        (isSaved ? saved : failed).push_back(change.row.GetValue());
        return 0;
      };
      // Another record may get what a deleted one had.
      DBError error;
      for (bool const deletes : {true, false}) {
        if (error != 0 || (deletes && table.deleted == 0)) continue;
        error = table.ForEachChange(
            [&](DBDataSource& to, DBRecordChange const& change) {
              return deletes == (change.after == nullptr) ? write(to, change) : DBError();
            },
            *source);
      }
      for (std::uint64_t const row : failed) DropRow(*file, table, *table.Find(row));
      mAbortedRows += static_cast<std::int64_t>(failed.size());
      for (std::uint64_t const row : saved) {
        DBHeldRow const& held = *table.Find(row);
        DeleteCopies(*table.proxy, held);
        CountChange(table, held.state, -1);
        table.Remove(row);
        --mRowCount;
      }
      mLastProxy = nullptr;
      if (error != 0) return error;
    }
  }
  return 0;
}

// There is no way to make several sources agree: the first that refuses ends it.
DBError DBTransaction::EndInSources(bool rollback) {
  DBError error;
  std::vector<DBDataSource*> sources;
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      if (DBDataSource* const source = table.proxy->GetForeignDataSource();
          source && std::find(sources.begin(), sources.end(), source) == sources.end())
        sources.push_back(source);
    }
  }
  for (DBDataSource* const source : sources) {
    DBError const ended = source->FinishTransaction(mId, rollback || error != 0);
    if (error == 0) error = ended;
    for (auto const& file : mFiles) {
      for (auto& [key, table] : file->tables) {
        if (table.proxy->GetForeignDataSource() == source) table.isRefused = error != 0;
      }
    }
  }
  return error;
}

void DBTransaction::Calculate() {
  for (auto const& file : mFiles) {
    for (auto& [key, table] : file->tables) {
      while (DBHeldRow* const held = table.GetStale()) Calculate(*held);
    }
  }
}

// --- Checks ------------------------------------------------------------------------------------------------

namespace {

// The fields that a commit checks.
std::vector<HBSerialKey<5>> GetRequiredFields(DBTableProxy& proxy, bool all) {
  std::vector<HBSerialKey<5>> required;
  DBFieldCatalog const& fields = proxy.GetFieldCatalog();
  if (!fields.Test(all ? DBFieldCatalog::kHasRequiredList : DBFieldCatalog::kHasRequiredBeginList))
    return required;
  HBKey<10> list(KRequired);
  if (!all) list.Append(KBegin);
  HBPosition position;
  HBKey<255> name;
  for (bool more = fields.GetDependencyListPos(position, list);
       more && position.GetNext(name) != HBPosition::kNoNode;) {
    if (!(name == KBegin)) required.emplace_back(name);
  }
  return required;
}

}  // namespace

DBError DBTransaction::ValidateRecords(InteractiveErrorHandler* handler, bool validateAll, bool dropFailed,
                                       DBUniqueValues& uniqueValues, Task* task) {
  for (auto const& file : mFiles) {
    if (!file->fileUser->IsOpen()) return file->fileUser->WhyClosed();
    for (auto& [key, table] : file->tables) {
      std::vector<HBSerialKey<5>> const fields = GetRequiredFields(*table.proxy, validateAll);
      DBError const error = file->Validate(*this, table, fields, handler, dropFailed, uniqueValues, task);
      if (error != 0) return error;
    }
  }
  return 0;
}

DBError DBTransaction::File::Validate(DBTransaction& transaction, Table& table,
                                      std::vector<HBSerialKey<5>> const& fields,
                                      InteractiveErrorHandler* handler, bool dropFailed,
                                      DBUniqueValues& uniqueValues, Task* task) {
  if (fields.empty()) return 0;
  DBRecordCursor cursor(*fileUser, table.proxy->GetTableKey());
  cursor.SetAccessFlags(kAsEngine);
  if (DBError const error = uniqueValues.Lock(cursor, fields, table); error != 0) return error;
  for (bool isDone = false; !isDone;) {
    std::vector<DBHeldRow*> failed;
    for (DBHeldRow& held : table) {
      if (task && !task->ContinueIncrement(1)) return DBError(task->GetError());
      if (held.state == kDeleted) continue;
      cursor.Set(HBSerialKey<9>(held.row));
      DBError const error = transaction.ValidateRow(cursor, fields, uniqueValues, handler);
      if (error == 0) continue;
      if (!dropFailed) return error;
      failed.push_back(&held);
      uniqueValues.Drop(*table.proxy, held.row);
    }
    // They have their former values again, which others may have taken.
    for (DBHeldRow* const held : failed) transaction.DropRow(*this, table, *held);
    transaction.mAbortedRows += static_cast<std::int64_t>(failed.size());
    isDone = failed.empty();
    if (!isDone) uniqueValues.BeginAgain();
  }
  return 0;
}

// Numbers that new records have got only now.
DBError DBTransaction::File::ValidateEntered(DBTransaction& transaction, InteractiveErrorHandler* handler,
                                             bool validateAll, bool dropFailed,
                                             DBUniqueValues& uniqueValues) {
  for (auto& [key, table] : tables) {
    DBFieldCatalog& catalog = table.proxy->GetFieldCatalog();
    if (table.made == 0 || !catalog.Test(DBFieldCatalog::kHasModificationList)) continue;
    std::vector<HBSerialKey<5>> fields = GetRequiredFields(*table.proxy, validateAll);
    std::erase_if(fields, [&](HBSerialKey<5> const& field) {
      return !DBField(catalog, field).HasOptions(DBField::kEnterSerialOnCommit);
    });
    DBError const error = Validate(transaction, table, fields, handler, dropFailed, uniqueValues, nullptr);
    if (error != 0) return error;
  }
  return 0;
}

// With a handler all errors of the record are found first. It clears those that its user lets pass.
DBError DBTransaction::ValidateRow(DBRecordCursor& cursor, std::vector<HBSerialKey<5>> const& fields,
                                   DBUniqueValues& uniqueValues, InteractiveErrorHandler* handler) {
  std::vector<std::pair<DBFieldSpec, DBError>> found;
  DBError error = cursor.ValidateRow(GetModifiedFields(cursor), IsNew(cursor), fields, uniqueValues,
                                     handler ? &found : nullptr);
  for (auto& [field, failure] : found) {
    if (error != 0) break;
    bool const isDirtyWrite = failure == kErrorChangedMeanwhile;
    if (isDirtyWrite && mAllowsDirtyWrites) continue;
    ProcessFieldError(cursor.GetRecordFileUser(), field, handler, failure);
    error = failure;
    mMemory->hasLetPass = mMemory->hasLetPass || error == 0;
    mAllowsDirtyWrites = mAllowsDirtyWrites || (isDirtyWrite && error == 0);
  }
  return error;
}

DBError DBTransaction::Validate(DBRecordCursor const& cursor, InteractiveErrorHandler* handler) {
  if (RowState const state = GetRowState(cursor); state == kNotHeld || state == kDeleted) return 0;
  std::vector<HBSerialKey<5>> const fields = GetRequiredFields(cursor.GetTableProxy(), true);
  if (fields.empty()) return 0;
  DBRecordCursor own(cursor);
  own.SetAccessFlags(kAsEngine);
  DBUniqueValues uniqueValues(*this, false);
  return ValidateRow(own, fields, uniqueValues, handler);
}

// What is entered when a record is changed.
void DBTransaction::Finish(File& file) {
  if (mDefersDependencies) return;
  for (auto& [key, table] : file.tables) {
    if (!table.proxy->GetFieldCatalog().Test(DBFieldCatalog::kHasModificationList)) continue;
    DBRecordCursor cursor(*file.fileUser, key);
    cursor.SetAccessFlags(kAsEngine);
    for (DBHeldRow& held : table) {
      if (held.state == kDeleted || held.isFinished || (held.state == kModified && held.IsEmpty())) continue;
      held.isFinished = true;
      cursor.Set(HBSerialKey<9>(held.row));
      static_cast<void>(cursor.GetDependencies().Eval(*this, KModification, DBDependents::kOnModify, 1));
    }
  }
}

// --- Locks of a commit -------------------------------------------------------------------------------------

DBError DBTransaction::File::LockOutCopies(DBTransaction& transaction, std::uint32_t timeout) {
  if (!fileUser->IsOpen()) return fileUser->WhyClosed();
  if (fileUser->IsRemote()) return 0;
  DBLockUser const user(*fileUser, transaction.mLockId);
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords()) continue;
    TableUse& use = transaction.FindUse(*table.proxy);
    if (!use.isLocked || use.isCommitted) continue;
    // Beside the one that it has: a change of that would take far longer.
    DBError const error = DBLockMgr::Get().Lock(kDBLockIX, user, RecordsPath(*table.proxy), timeout, nullptr);
    if (error != 0) return error;
    use.isCommitted = true;
  }
  return 0;
}

// Also of a file that was closed within the commit: who still has it could wait for this for ever.
void DBTransaction::File::AllowCopies(DBTransaction& transaction) {
  DBLockUser const user(*fileUser, transaction.mLockId);
  for (auto& [key, table] : tables) {
    if (table.proxy->HasOwnRecords() || !std::exchange(transaction.FindUse(*table.proxy).isCommitted, false))
      continue;
    static_cast<void>(
        DBLockMgr::Get().Unlock(user, RecordsPath(*table.proxy), kDBLockIX, 0, DBMesgAddr::sNoAddress));
  }
}

// While it waits for one file it has no other: who keeps it off may be about to copy that.
DBError DBTransaction::File::LockOutCopiesOfAll(DBTransaction& transaction) {
  auto const& files = transaction.mFiles;
  File* awaited = files.size() == 1 ? files.front().get() : nullptr;
  for (;;) {
    File* busy = nullptr;
    DBError error =
        awaited ? awaited->LockOutCopies(transaction, GetPatience(*awaited->fileUser)) : DBError();
    for (auto const& file : files) {
      if (error != 0) break;
      error = file->LockOutCopies(transaction, 0);
      if (error == kErrorLockConflict) busy = file.get();
    }
    if (error == 0) return 0;
    for (auto const& file : files) file->AllowCopies(transaction);
    if (!busy) return error;
    awaited = busy;
  }
}

// Whoever reads a record under a lock has to be waited for. Those without a lock read it whole, before or after.
DBError DBTransaction::LockForCommit(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote()) return 0;  // its host does
  if (!fileUser.IsOpen()) return fileUser.WhyClosed();
  DBLockUser const user(fileUser, mLockId);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (std::uint64_t const row : table.proxy->GetRowLocks().BeginCommit(mId)) {
      DBError const error = DBLockMgr::Get().Upgrade(kDBLockW, kDBLockX, user,
                                                     DBLock::MakePath(fileUser, RowKey(key, row)), kMostWait);
      if (error != 0) return error;
    }
  }
  return 0;
}

void DBTransaction::UnlockAfterFailure(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote() || !fileUser.IsOpen()) return;
  DBLockUser const user(fileUser, mLockId);
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    for (std::uint64_t const row : table.proxy->GetRowLocks().CancelCommit(mId)) {
      DBLockPathPtr const path = DBLock::MakePath(fileUser, RowKey(key, row));
      if (DBLockMgr::Get().FindLock(user, path, kDBLockX) == kDBLockX)
        static_cast<void>(DBLockMgr::Get().Upgrade(kDBLockX, kDBLockW, user, path, 0));
    }
  }
}

// Whoever builds an index has all of them, and then no commit may pass. With that lock nothing stands in the
// way of the changes but values that must be unique.
DBError DBTransaction::LockIndexes(File& file) {
  DBFileUser& fileUser = *file.fileUser;
  if (fileUser.IsRemote()) return 0;
  for (auto& [key, table] : file.tables) {
    if (table.proxy->HasOwnRecords()) continue;
    bool const sharesFiles = HBEngine::sEngine->MultithreadedAccess();
    HBKey<15> path;
    path.Concat(key, KIndex);
    if (sharesFiles) path.Append(KEnd);
    table.indexLock.emplace(DBLockUser(fileUser, mLockId), DBLock::MakePath(fileUser, path),
                            sharesFiles ? kDBLockR : kDBLockX);
    if (DBError const error = table.indexLock->Lock(kMostWait); error != 0) {
      table.indexLock.reset();
      return error;
    }
    // Only now: an index may have been built until here.
    table.follower = DBRecordFollower::Make(fileUser, key, mId);
    if (!table.follower) continue;
    DBError const error = table.ForEachChange(
        [](DBRecordFollower& follower, DBRecordChange const& change) { return follower.Check(change); });
    if (error != 0) return error;
    mReleasesContainers = mReleasesContainers || table.follower->ReleasesContainers();
    if (!table.follower->HasWork()) table.follower.reset();
  }
  return 0;
}

void DBTransaction::UnlockIndexes(File& file) {
  for (auto& [key, table] : file.tables) {
    table.follower.reset();
    if (table.indexLock) static_cast<void>(table.indexLock->Unlock(0));
    table.indexLock.reset();
  }
}

}  // namespace Velmar
