#pragma once

#include <cstdint>

#include "vaultine/frame/DBMesgAddr.h"
#include "vaultine/locks/DBLockPathObj.h"
#include "vaultine/locks/DBLockType.h"

namespace Velmar {

class DBLockBlock;
struct DBLocksPerUser;

enum DBLockStatus : std::uint8_t {
  kDBLockInvalid = 0,  // in no list
  kDBLockWaiting = 1,
  kDBLockGranted = 2,
  kDBLockIsNotify = 3,
  kDBLockTimeout = 4,
  kDBLockRejected = 5,
  kDBLockCanceled = 6,
};

// One lock in the table: of one user, of one type, on one level of a path. The bucket's mutex guards it; the
// links of its user are guarded by that user's share. Pooled, and not aligned: the heap takes several times as
// long for a million that are.
struct DBInternalLock {
  DBInternalLock* next = nullptr;  // in the bucket's list
  DBLockPathPtr path;
  DBLocksPerUser* user = nullptr;
  std::uint32_t refCount = 1;  // requests that were granted
  std::uint8_t level = 0;
  DBLockType type = kDBLockNone;
  DBLockType upgradeFrom = kDBLockNone;  // what its user holds already, and gives back for it
  DBLockStatus status = kDBLockInvalid;
  DBLockBlock* block = nullptr;  // while the request has not yet taken notice of its outcome
  DBInternalLock* nextOfUser = nullptr;
  DBInternalLock* previousOfUser = nullptr;

  // Notify locks alone.
  std::uint32_t notifyMask = 0;
  DBMesgAddr notifyAddr;

  bool IsAt(DBLockPathObj const& place, int atLevel) const noexcept {
    return level == atLevel && path->IsSameTo(atLevel, place);
  }
  bool IsIntent() const noexcept { return level < path->Depth(); }
};

}  // namespace Velmar
