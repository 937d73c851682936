#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBUserAccount.h"
#include "HBEncryptionInfo.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/catalog/Patience.h"
#include "vaultine/files/CloneLanguage.h"
#include "vaultine/files/FileDraft.h"
#include "vaultine/files/UnfinishedFile.h"
#include "vaultine/locks/DBLock.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

namespace {

// The mirrors of all files begin and end together, so one copy is made at a time.
auto& sMirrorMutex = *new LongWaitMutex;

// Its thread has the mutex for good, and shows how far the copy is: whoever began another one there would end the mirrors of both.
thread_local bool sIsCopying = false;

// The first who resumes a file ends the pause for all.
auto& sPauseMutex = *new LongWaitMutex;

// Keeps others from changing the file while a copy is finished. Without a file user nobody else has it.
class ReadLock {
public:
  ReadLock(DBFileUser const* fileUser, char const* caller, std::uint32_t timeout = kNoTimeLimit)
      : mKeepsChangesOff(fileUser ? fileUser->GetMainFile() : nullptr) {
    if (!fileUser) return;
    mLock.emplace(DBLockUser(*fileUser, 0), DBLock::MakePath(*fileUser, KNull), kDBLockR);
    bool const isOwn = KeepsCopiesOff::IsFrom(fileUser->GetMainFile());
    mError = mLock->Lock(isOwn ? 0 : timeout);
    if (mError == 0) return;
    if (isOwn && mError == kErrorLockConflict) mError = kErrorInUse;
    mLock.reset();
    DebugPrint(20) << "**LOCKERR: " << caller << " error " << mError.GetCode() << ", R fileLock on "
                   << fileUser->GetDisplayName();
  }
  ~ReadLock() {
    if (mLock) static_cast<void>(mLock->Unlock(0));
  }
  ReadLock(ReadLock const&) = delete;
  ReadLock& operator=(ReadLock const&) = delete;
  DBError const& GetError() const noexcept { return mError; }

private:
  KeepsChangesOff const mKeepsChangesOff;
  std::optional<DBLock> mLock;
  DBError mError;
};

Error CreateCopy(DBFile const& source, HBFile& target, bool newSalt) {
  target.SetOpeningFlags(HBFile::kOpenNoTranLog);  // nobody commits there
  if (!source.IsEncrypted()) return target.CreateOpen();
  HBEncryptionInfo info = source.GetEncryptionInfo();
  if (newSalt) info.GenerateWithNewSalt(source.GetEncryptionInfo());
  return target.CreateOpen(nullptr, &info);
}

// The mirrors of all files wait with this one. Somebody may keep others from this file and be about to copy one himself: so that is
// waited for only as long as the copy has taken, and another `patience` seconds.
DBError CopyWithPatience(DBFile& file, UniversalPath const& destination, DBFileUser const* fileUser,
                         bool newSalt, std::uint32_t patience) {
  FileDraft draft(destination);
  if (Error const error = draft.Begin(); error != 0) return error;
  HBFile target(draft.GetPath());
  if (Error const error = CreateCopy(file, target, newSalt); error != 0) return error;
  Task task(kCopying, Task::kCancellable, 0, 0);
  task.Begin(destination.GetBasename());
  DBError error;
  {
    LockMutex const mirrors(sMirrorMutex);
    Tick const begin = Tick::CurrentTick();
    HBEngine& engine = *HBEngine::sEngine;
    error = engine.AddMirrorFile(&file, &target);
    if (error == 0) {
      engine.BeginMirroring();
      error = engine.BackupMirroredFile(&file, newSalt);
    }
    if (error == 0) {
      ReadLock const lock(fileUser, "DBFile::Copy", begin.DiffCurrentSecs() + patience);
      error = lock.GetError();
      error == 0 ? engine.EndMirroring() : engine.ClearMirrorFiles();
      ++file.GetContainerUses()->copies;  // it lacks what comes while the disk gets it
    }
  }
  // It has all pages of one moment. Once the disk has them it is a file like others.
  if (error == 0) error = target.Flush();
  if (error == 0) error = FlushJournalFile::SetNeedsJournal(target, false);
  // It may follow the file by a redo log, which knows pages by their numbers. So none may move as it closes.
  bool const hasOtherKeys = newSalt && file.IsEncrypted();
  if (file.GetLogFilePath().IsValid() && !hasOtherKeys) target.GetFreeList().Clear();
  task.End();
  return draft.Finish(target, error);
}

}  // namespace

// --- Copies ------------------------------------------------------------------------------------------------

DBError DBFile::Copy(UniversalPath const& destination, DBFileUser const* fileUser, bool newSalt) {
  if (sIsCopying) return kErrorInUse;
  struct Copying {
    Copying() noexcept { sIsCopying = true; }
    ~Copying() { sIsCopying = false; }
  } const copying;
  if (KeepsCopiesOff::IsFrom(this)) {
    ReadLock const lock(fileUser, "DBFile::Copy");  // rather than behind all of it
    if (lock.GetError() != 0) return lock.GetError();
  }
  for (std::uint32_t patience = 1;; patience *= 2) {
    DBError const error = CopyWithPatience(*this, destination, fileUser, newSalt, patience);
    if (error != kErrorLockConflict) return error;
    ReadLock const lock(fileUser, "DBFile::Copy");  // without the mirrors
    if (lock.GetError() != 0) return lock.GetError();
  }
}

namespace {

constexpr int kRecordLevel = 2;  // below the key of a table and that of its records
constexpr int kPieceLevel =
    4;  // below the key of a library, that of its entries, an entry and a stream: it may be a film

// The records of a table go from page to page, where the last one has ended. Whoever is asked whether to go on may use
// all files meanwhile.
bool CopyRecords(HBPosition& from, HBPosition& to, Task& task) {
  constexpr int kAtOnce = 256;
  HBKey<255> record;
  std::string nodes;
  for (int count = kAtOnce; count == kAtOnce;) {
    count = 0;
    {
      HBRowWriter writer(to);
      for (; count < kAtOnce && from.GetNext(record) != HBPosition::kNoNode; ++count) {
        nodes.clear();
        if (from.ReadTree(record, nodes, SIZE_MAX) && !nodes.empty() && writer.Put(record, nodes)) continue;
        writer.Pause();
        if (!to.CopyFrom(from, record, 0, nullptr)) return false;
      }
    }
    if (!task.ContinueIncrement(count)) return false;
  }
  return true;
}

// Brings a node to another file in pieces, so that others get at the file in between. Below the given depth each piece is
// copied whole.
bool CopyInSteps(HBPosition const& from, HBPosition const& to, HBAbstractKey const& key, int depth,
                 Task& task) {
  if (depth == kRecordLevel - 1 && key == KLibrary) depth = kPieceLevel;  // of a table
  HBPosition source;
  HBPosition target;
  if (depth == 0 || !source.GetAnchor(from, key)) {
    target = to;
    return target.CopyFrom(from, key, 0, nullptr) && task.ContinueIncrement(1);
  }
  target.SetAnchor(to, key);
  if (depth == 1 && key == KItems) return CopyRecords(source, target, task);
  HBKey<255> child;
  while (source.GetNext(child) != HBPosition::kNoNode) {
    if (!CopyInSteps(source, target, child, depth - 1, task)) return false;
  }
  return true;
}

// The indexes of an empty table are empty, but there: so they are kept from the first record on.
void CloneIndexes(HBPosition const& from, HBPosition const& to) {
  constexpr int kFirstCount = 0x10;
  constexpr int kLastCount = 0x1F;
  HBPosition indexes;
  HBPosition clones;
  if (!indexes.GetAnchor(from, KIndex)) return;
  clones.SetAnchor(to, KIndex);
  HBKey<255> field;
  while (indexes.GetNext(field) != HBPosition::kNoNode) {
    HBPosition index;
    if (!index.GetAnchor(indexes, field)) continue;
    HBPosition clone;
    clone.SetAnchor(clones, field);
    std::uint64_t const none[2] = {};
    for (HBKey<255> key; index.GetNext(key) != HBPosition::kNoNode;) {
      if (key.Length() == 2 && key[2] >= kFirstCount && key[2] <= kLastCount)
        clone.Put(key, none, sizeof none);
    }
  }
}

// The definitions of a table, without its records.
void CloneTable(HBPosition const& from, HBPosition const& to, HBAbstractKey const& key,
                Locale::Type language) {
  HBPosition table;
  HBPosition clone;
  if (!table.GetAnchor(from, key)) return;
  clone.SetAnchor(to, key);
  CloneIndexes(table, clone);
  clone.CopyFrom(table, KCatalog, 0, nullptr);
  DBFieldCatalog::SetupClone(clone, KCatalog, language);
}

DBError CopyNodes(DBFile& source, HBFile& target, bool clone, Task& task) {
  HBPosition from(&source, KNull);
  HBPosition const to(&target, KNull);
  std::vector<HBKey<255>> keys;
  for (HBKey<255> key; from.GetNext(key) != HBPosition::kNoNode;) keys.push_back(key);
  for (HBKey<255> const& key : keys) {
    bool const isTable = IsBaseTableKey(key) && !(key == KUnknown);
    if (clone && isTable) {
      CloneTable(from, to, key, source.GetLocale().GetType());
      if (!task.ContinueIncrement(1)) return kErrorCancelled;
    } else if (!clone || key[2] < 0x80) {
      // Else the copy would lack them without a word.
      if (isTable && !source.GetTableFacts(HBSerialKey<5>(key)).ShowRecords(source, key))
        return kErrorNeedsRecovery;
      int const depth = isTable ? kRecordLevel : key == KLibrary ? kPieceLevel : key == KStatus ? 1 : 0;
      bool const copied = CopyInSteps(from, to, key, depth, task);
      if (!task.Continue()) return kErrorCancelled;
      if (!copied) return kErrorReadWrite;
    }
    if (!source.IsOpen()) return source.Flush();
    if (!target.IsOpen()) return target.Flush();
  }
  return 0;
}

}  // namespace

DBError DBFile::CopyCompressed(UniversalPath const& destination, DBFileUser const* fileUser, bool clone) {
  FileDraft draft(destination);
  if (Error const error = draft.Begin(); error != 0) return error;
  HBFile target(draft.GetPath());
  if (Error const error = CreateCopy(*this, target, true); error != 0) return error;
  UnfinishedFile::Begin(target);
  Task task(kCopying, Task::kCancellable, 0, 0);
  DBError error;
  {
    ReadLock const lock(fileUser, "CopyCompressed");
    error = lock.GetError();
    task.Begin(destination.GetBasename());
    target.SetAreCompressing(true);  // all nodes come in their order
    if (error == 0) error = CopyNodes(*this, target, clone, task);
    // Containers come and go, also while nobody may change records.
    if (error == 0) DBContainerStore::Get().SettleCopy(target);
    target.SetAreCompressing(false);
  }
  if (error == 0 && !clone) error = target.Cluster();
  task.End();
  ++mContainerUses->copies;
  if (error == 0) error = CopyRemoteContainerHeaderTo(target);
  if (error == 0 && clone) {
    CloneLanguage::Begin(target);
    DBUserAccountCatalog::DoPostClone(HBPosition(&target, KNull));
  }
  if (error == 0) UnfinishedFile::End(target);
  return draft.Finish(target, error);
}

// --- What a user may do with his file ----------------------------------------------------------------------

namespace {

// Who has the file alone leaves its global values there when he closes it, and a copy is to be no older.
DBError UploadGlobals(DBFileUser const& fileUser) {
  if (!fileUser.IsExclusive() || fileUser.GetMainFile()->IsFilePaused()) return 0;
  if (!fileUser.IsOpen()) return 0;  // a full disk has taken them, and the file is to be saved all the same
  for (DBTableProxy* const table : fileUser.GetTableProxyList()) {
    DBError const error = table->UploadGlobalRecord(true);
    if (error != 0 && error != kErrorNoRecordAccess) return error;
  }
  return 0;
}

}  // namespace

DBError DBFileUser::Copy(UniversalPath const& destination) {
  if (!HasAccess(DBPrivileges::kCopyFile)) return kErrorAccessDenied;
  if (IsRemote()) return kErrorNotOnThisMachine;
  if (!HasFile()) return kErrorFileIsClosing;
  MemoryReserve const reserve;  // no copy is left half made, nor anybody kept waiting for one
  if (DBError const error = UploadGlobals(*this); error != 0) return error;
  return mFile->Copy(destination, this, true);
}

// What is here of another machine's file lacks pictures and passwords.
DBError DBFileUser::CopyCompressed(UniversalPath const& destination, bool clone) {
  if (!HasAccess(DBPrivileges::kCopyFile)) return kErrorAccessDenied;
  if (IsRemote()) return kErrorNotOnThisMachine;
  if (!HasFile()) return kErrorFileIsClosing;
  MemoryReserve const reserve;  // no copy is left half made, nor anybody kept waiting for one
  if (DBError const error = clone ? DBError() : UploadGlobals(*this); error != 0) return error;
  return mFile->CopyCompressed(destination, this, clone);
}

DBError DBFileUser::Compact() {
  if (!IsLocal()) return kErrorNotAvailable;
  MemoryReserve const reserve;  // others wait until it resumes the file
  if (DBError const error = Pause(kDBLockR, kNoTimeLimit); error != 0) return error;
  std::uint32_t freed = 0;
  DBError const error = mFile->MergeBlocks(freed);
  static_cast<void>(Resume());
  return error;
}

DBError DBFileUser::Optimize() {
  if (!IsLocal()) return kErrorNotAvailable;
  MemoryReserve const reserve;  // others wait until it resumes the file
  if (DBError const error = Pause(kDBLockR, kNoTimeLimit); error != 0) return error;
  DBError const error = mFile->Cluster();
  static_cast<void>(Resume());
  return error;
}

// Others can't change anything until he resumes it.
DBError DBFileUser::Pause(std::uint32_t lockType, std::uint32_t timeout) {
  if (!HasGlobalAccess()) return kErrorAccessDenied;
  if (!HasFile()) return WhyClosed();
  if (!IsLocal() || mPauseLock || mFile->IsFilePaused()) return kErrorNotPossible;
  auto lock = std::make_unique<DBLock>(DBLockUser(*this, 0), DBLock::MakePath(*this, KNull),
                                       static_cast<DBLockType>(lockType));
  bool const isWithinOwn = KeepsCopiesOff::IsFrom(mFile) || KeepsChangesOff::IsFrom(mFile);
  if (DBError const error = lock->Lock(isWithinOwn ? 0 : timeout); error != 0) return error;
  KeepsChangesOff const keepsChangesOff(mFile);
  LockMutex const turn(sPauseMutex);
  if (DBError const error = mFile->IsFilePaused() ? kErrorNotPossible : DBError(mFile->Pause()); error != 0) {
    static_cast<void>(lock->Unlock(0));
    return error;
  }
  mPauseLock = std::move(lock);
  if (lockType >= kDBLockR) PausingThreads::Note(*mFile);  // else nobody waits for it
  ++mFile->GetContainerUses()->copies;                     // which others may make now
  return 0;
}

DBError DBFileUser::Resume() {
  if (!IsLocal() || !mPauseLock) return kErrorNotPossible;
  PausingThreads::Forget(*mFile);
  mFile->Resume();
  ++mFile->GetContainerUses()->copies;  // he may have made one
  std::unique_ptr<DBLock> const lock = std::move(mPauseLock);
  return lock->Unlock(0);
}

}  // namespace Velmar
