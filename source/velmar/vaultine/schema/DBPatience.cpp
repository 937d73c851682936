#include "vaultine/schema/DBPatience.h"

#include "support/Thread.h"
#include "vaultine/locks/DBLockError.h"

namespace Velmar {

DBError LockOutCopies(DBLock& change, DBFileUser const& fileUser) {
  DBError error = kErrorLockConflict;
  while (error == kErrorLockConflict && GetPatience(fileUser) != 0) {
    error = change.Lock(GetPatience(fileUser));
    if (error == kErrorLockConflict) Thread::Sleep(5);  // some pauses let nobody stand in line
  }
  return error;
}

// An edit of the schema has the table while its new fields come into place: mostly that is over in a moment, but the lock manager
// refuses at once. An edit of this session would wait for its own end.
DBError LockRecords(DBTableProxy const& table, DBLockUser const& user) {
  constexpr int kMostAttempts = 200;
  constexpr std::int32_t kPause = 5;  // milliseconds
  DBFileUser const& fileUser = table.GetFileUser();
  DBLockPathPtr const records = RecordsPath(table);
  std::uint32_t const patience = GetPatience(fileUser);
  auto const lock = [&] { return DBLockMgr::Get().Lock(kDBLockIW, user, records, patience, nullptr); };
  DBError error = lock();
  if (error == kErrorLockConflict && patience != 0 &&
      DBLockMgr::Get().FindLock(DBLockUser(fileUser, 0), records, kDBLockAny) == kDBLockNone) {
    for (int i = 0; i < kMostAttempts && error == kErrorLockConflict; ++i) {
      Thread::Sleep(kPause);
      error = lock();
    }
  }
  return error == kErrorLockConflict ? DBLockError::WithCode(error, kErrorTableInUse) : error;
}

}  // namespace Velmar
