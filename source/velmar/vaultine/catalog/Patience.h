#pragma once

#include <cstdint>

#include "DBFile.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

// The time-out of locks for changes. Who copies a file, or has paused it, keeps them off for as long as that takes. Only a
// session that has paused it itself would wait for ever.
inline std::uint32_t GetPatience(DBFileUser const& fileUser) {
  DBFile const* const file = fileUser.GetMainFile();
  bool const isOwn = file && file->IsFilePaused() &&
                     DBLockMgr::Get().FindLock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, KNull),
                                               kDBLockAny) >= kDBLockR;
  return isOwn ? 0 : kNoTimeLimit;
}

}  // namespace Velmar
