#pragma once

#include <cstdint>
#include <utility>

#include "DBFile.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

// While a thread keeps changes off a file. The application hears there how far that is, and may want to change something.
class KeepsChangesOff {
public:
  explicit KeepsChangesOff(DBFile const* file) noexcept : mOuter(std::exchange(sFile, file)) {}
  ~KeepsChangesOff() { sFile = mOuter; }
  KeepsChangesOff(KeepsChangesOff const&) = delete;
  KeepsChangesOff& operator=(KeepsChangesOff const&) = delete;
  static bool IsFrom(DBFile const* file) noexcept { return file && file == sFile; }

private:
  static inline thread_local DBFile const* sFile = nullptr;
  DBFile const* const mOuter;
};

// The time-out of locks for changes. Who copies a file, or has paused it, keeps them off for as long as that takes. Only a
// session that does so itself would wait for ever.
inline std::uint32_t GetPatience(DBFileUser const& fileUser) {
  DBFile const* const file = fileUser.GetMainFile();
  bool const isOwn = KeepsChangesOff::IsFrom(file) ||
                     (file && file->IsFilePaused() &&
                      DBLockMgr::Get().FindLock(DBLockUser(fileUser, 0), DBLock::MakePath(fileUser, KNull),
                                                kDBLockAny) >= kDBLockR);
  return isOwn ? 0 : kNoTimeLimit;
}

}  // namespace Velmar
