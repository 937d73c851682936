#include <memory>

#include "HBFile.h"
#include "HBPosition.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {

std::atomic<std::uint64_t> DBLockMgr::sMinDiskSpaceForWrites{52428800};

namespace {

// Stays alive meanwhile: who waited for it in the background may have left, and others may have closed it.
struct LetFileGo {
  void operator()(HBFile* file) const { file->LetGo(); }
};
using KeptFile = std::unique_ptr<HBFile, LetFileGo>;

KeptFile FindFile(std::int32_t fileId) {
  KeptFile found;
  if (!HBEngine::sEngine) return found;
  HBEngine::sEngine->GetFileList().ForEach([&](HBFile* file) {
    if (file->GetSerialNumber() != fileId) return true;
    file->Keep();
    found.reset(file);
    return false;
  });
  return found;
}

}  // namespace

// Tells the requester what state of the node he has locked: the stored count; KNull, a count without bytes;
// KBegin, a node without a count; KEnd, a row that the table has never had; or nothing, for one that is gone.
void DBLockMgr::ReadModCount(HBFile& file, HBAbstractKey const& key, HBAbstractKey& count) {
  HBPosition root(&file, KNull);
  HBKey<DBLockPathObj::kMaxKeyLength + 2> countKey;
  countKey.Concat(key, KModCount);
  count.Clear();
  PStringProxy value(count.GetKeyString(), 0, count.GetRoom() + 1);
  if (root.Get(countKey, value) != HBPosition::kNoNode) return;  // without bytes it is KNull already
  if (root.Get(key) != HBPosition::kNoNode) {
    count = KBegin;
    return;
  }
  if (key.SubKeyCount() != 3 || !IsBaseTable(key)) return;
  HBKey<DBLockPathObj::kMaxKeyLength> table, items, row;
  key.Extract(table, 1);
  key.Extract(items, 2);
  key.Extract(row, 3);
  if (items != KItems || !table.IsValidSerialKey() || !row.IsValidSerialKey()) return;
  HBPosition rows;
  HBSerialKey<9> last;
  bool const hasLast = rows.GetAnchor(&file, table) && rows.Get(KSerNum, last) == HBPosition::kLeafNode;
  if (!hasLast || row.GetSerialKeyValue() > (last.Length() < 2 ? 0 : last.GetValue())) count = KEnd;
}

std::uint64_t DBLockMgr::GetFreeSpace(std::int32_t fileId) {
  constexpr std::uint32_t kMilliseconds = 16;  // too short for a disk to fill up unnoticed
  std::uint64_t const now = static_cast<std::uint64_t>(static_cast<std::uint32_t>(fileId)) << 32 |
                            (Tick::CurrentmSec() / kMilliseconds);
  FreeSpace& known = mFreeSpaces[static_cast<std::uint32_t>(fileId) % kFreeSpaces];
  if (known.stamp.load(std::memory_order_acquire) == now) {
    std::uint64_t const bytes = known.bytes.load(std::memory_order_acquire);
    if (known.stamp.load(std::memory_order_relaxed) == now) return bytes;  // still of the same file
  }
  KeptFile const file = FindFile(fileId);
  std::uint64_t const bytes = file ? file->GetFreeSpaceOnVol() : UINT64_MAX;
  LockMutex hold(known.gate);
  known.stamp.store(0, std::memory_order_relaxed);
  known.bytes.store(bytes, std::memory_order_release);
  known.stamp.store(now, std::memory_order_release);
  return bytes;
}

void DBLockMgr::SendLowDiskEvent(HBFile const& file, std::uint64_t freeBytes) {
  constexpr std::int32_t kLowDisk = 33;
  EngineEventSender::Send(kLowDisk, file, static_cast<std::uint32_t>(freeBytes >> 10), 0xFFFFFFFF, 0);
}

DBError DBLockMgr::TakeRoomToFlush(HBFile& file, std::uint64_t changed, std::uint64_t made,
                                   std::shared_ptr<void>* kept) {
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  if (file.GetHardLinkCount() != 0 && cache.TakeRoomToFlush(file, changed, made, kept)) return {};
  SendLowDiskEvent(file, file.GetFreeSpaceOnVol());
  return kErrorDiskFull;
}

// What follows every granted lock, at once or after a wait. When it fails the lock is given back.
DBError DBLockMgr::CompleteLocalLock(DBLockType type, DBLockUser const& user, DBLockPathPtr const& path,
                                     DBLockArgs const* args, bool isBlocking) {
  if (user.IsLost()) {
    static_cast<void>(mTable.Unlock(user, *path, type));
    return kErrorLockCancelled;
  }
  std::int32_t fileId = path->GetHostFileId();
  if (args && args->GetModCount()) {
    fileId = args->GetFileId();
    KeptFile const file = FindFile(fileId);
    if (!file) return {};
    ReadModCount(*file, path->GetKey(), *args->GetModCount());
  }
  if (type != kDBLockW && type != kDBLockXR && type != kDBLockRR) return {};
  std::uint64_t const free = GetFreeSpace(fileId),
                      least = sMinDiskSpaceForWrites.load(std::memory_order_relaxed);
  if (free >= least) return {};
  // Who has it exclusively only goes back to less. Were he refused, he would keep it so, and the others would wait for ever.
  if (mTable.FindLock(user, *path, kDBLockX) == kDBLockX) return {};

  static_cast<void>(mTable.Unlock(user, *path, type));
  if (KeptFile const file = FindFile(fileId)) {
    DebugPrint(10) << (isBlocking ? "LocalLock" : "LocalLockNonBlocking")
                   << " kDiskFull ERROR: lock cancelled due to low disk space " << (free >> 10)
                   << " KB, min. disk space = " << (least >> 10) << " KB, user " << user << ", file "
                   << file->GetPath().GetUserEntryFormat();
    SendLowDiskEvent(*file, free);
  }
  return kErrorDiskFull;
}

}  // namespace Velmar
