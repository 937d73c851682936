#include "vaultine/locks/DBBundleLock.h"

#include "HBFile.h"
#include "support/Debug.h"
#include "support/LockOrder.h"
#include "support/MemoryReserve.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/btree/HPosInfo.h"
#include "vaultine/locks/AskPatiently.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/locks/DBLockSessions.h"

namespace Velmar {

DBBundleLock::~DBBundleLock() {
  static_cast<void>(Unlock(0, nullptr));  // an object that is given up has nobody to tell
}

DBError DBBundleLock::Try(std::unique_ptr<DBBundleLock>& outBundle, DBFileUser const& fileUser,
                          HBAbstractKey const& key, DBLockType type, HBAbstractKey* modCount) {
  outBundle = nullptr;
  DBLockFileUser const described = DBLockSessions::Get().Describe(fileUser);
  if (!described.isOpen) return kErrorFileClosed;
  if (HBFile const* const tempFile = described.tempFile) {
    std::uint64_t const free = tempFile->GetFreeSpaceOnVol(), least = DBLockMgr::sMinDiskSpaceForWrites;
    if (free < least) {
      DebugPrint(10) << "CreateLock kDiskFull ERROR: lock failed due to low temp disk space " << (free >> 10)
                     << " KB, min. disk space = " << (least >> 10) << " KB, database "
                     << DBLockSessions::Get().GetDisplayName(fileUser) << ", temp file "
                     << tempFile->GetPath().GetUserEntryFormat();
      DBLockMgr::SendLowDiskEvent(*tempFile, free);
      return kErrorDiskFull;
    }
  }

  MemoryReserve const reserve;  // a lock that nobody has in his hands would stay
  DBLockUser const user(described, DBLockMgr::NextTransactionId());
  DBLockPathPtr const path = DBLock::MakePath(described.hostFileId, key, described.clientFileId);
  DBLockArgs const args(described.hostFileId, modCount);
  DBError const error = DBLockMgr::Get().Lock(type, user, path, 0, &args);
  if (error.IsError()) return error;
  outBundle = std::make_unique<DBBundleLock>(described.tempFile);
  outBundle->mLock = std::make_unique<DBLock>(user, path, type, args);
  return {};
}

bool DBBundleLock::IsLost(DBFileUser const& fileUser) const {
  return mLock && mLock->GetUser().HasLostLocks(fileUser);
}

// Who puts something into its place may be a guest whose machine falls asleep just then.
DBError DBBundleLock::Create(std::unique_ptr<DBBundleLock>& outBundle, DBFileUser const& fileUser,
                             HBAbstractKey const& key, DBLockType type, HBAbstractKey* modCount) {
  LockOrder::AssertMayWait();
  auto const isPassing = [](DBError const& error) {
    DBLockError conflict(error.GetCode());
    return conflict.Retrieve(error) && conflict.IsPassing();
  };
  return AskPatiently([&] { return Try(outBundle, fileUser, key, type, modCount); }, 5, isPassing);
}

DBError DBBundleLock::Await(std::unique_ptr<DBBundleLock>& outBundle, DBFileUser const& fileUser,
                            HBAbstractKey const& key, DBLockType type) {
  constexpr int kWaitForLock = 3;
  Task task(kWaitForLock, Task::kCancellable, 0, 0);
  DBError error;
  while ((error = Try(outBundle, fileUser, key, type, nullptr)) == kErrorLockConflict) {
    if (!task.Continue()) return task.GetError();
    Thread::Sleep(5);
  }
  return error;
}

std::uint64_t DBBundleLock::GetRoom(HBFile& file) const {
  if (!mLock || !mPosition.GetFilePtr()) return 0;
  std::uint64_t const pages = HPosInfo::CountDataPages(*mPosition.GetFilePtr(), mPosition.GetAnchorPath()) +
                              HPosInfo::CountDataPages(file, mLock->GetPath()->GetKey());
  return pages * HPage::kBlockSize;
}

// Who has it exclusively already may be in the midst of a change, and a host looks for room himself.
DBError DBBundleLock::Upgrade(HBFile* file, std::uint32_t timeout) {
  if (!mLock) return {};
  bool const begins = file && mLock->IsLocal() && mLock->Type() != kDBLockX;
  DBError const error = begins ? DBLockMgr::TakeRoomToFlush(*file, 0, GetRoom(*file)) : DBError();
  return error != 0 ? error : mLock->Upgrade(kDBLockX, timeout);
}

// Its user has both for a moment, so that nobody comes in between.
void DBBundleLock::Downgrade() {
  if (!mLock || mLock->Type() != kDBLockX) return;
  DBLock shared(*mLock);
  shared.SetType(kDBLockW);
  if (shared.Lock(0) != 0) return;
  static_cast<void>(mLock->Unlock(0));  // a host who is lost has let it go
  *mLock = shared;
}

DBError DBBundleLock::Unlock(std::uint32_t code, DBLockUser const* user) {
  if (!mLock) return {};
  DBMesgAddr from;
  if (user) user->GetAddress(from);
  std::unique_ptr<DBLock> const lock = std::move(mLock);
  return lock->Unlock(code, from);
}

}  // namespace Velmar
