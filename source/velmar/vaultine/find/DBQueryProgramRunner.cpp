#include "DBQueryProgramRunner.h"

#include "DBFileUser.h"
#include "DBNotifications.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {

namespace {

constexpr int kNotPossible = 3;
constexpr int kAccessDenied = 9;
constexpr std::uint32_t kNoTimeLimit = 0xFFFFFFFF;
constexpr std::uint32_t kRowsDeleted = std::uint32_t{DBNotifications::kDeleted} | DBNotifications::kRecord;

}  // namespace

DBQueryProgramRunner::DBQueryProgramRunner(DBFileUser& fileUser)
    : mFileUser(fileUser), mPosition(fileUser.GetTempFile()) {}

void DBQueryProgramRunner::Clear() {
  mProgram.reset();
  mPosition.DeleteBelow();
}

// NOT BUILT YET: programs for files on hosts, which travel there. All others run here.
void DBQueryProgramRunner::SetRemoteConnection(DBFileUser const* /*fileUser*/) {
  Clear();
  mProgram = std::make_unique<DBProgramPosition>();
  mProgram->SetRootPosition(mPosition, KIndex);
}

DBError DBQueryProgramRunner::Execute(DBSession* session) {
  return mProgram ? DBQueryProgram(mProgram->GetRoot()).Execute(session) : DBError(-1);
}

DBError DBQueryProgramRunner::DeleteTable(HBSerialKey<5> const& table, bool truncate,
                                          std::uint32_t transactionId) {
  if (!mFileUser.GetMainFile()) return -1;
  DBError error;
  if (!IsBaseTableKey(table)) {
    error = kNotPossible;
  } else if (!mFileUser.HasGlobalAccess()) {
    error = kAccessDenied;
  } else if (mFileUser.GetTableCatalog().TableExists(table) != truncate) {
    error = kNotPossible;
  }
  if (!truncate) {
    if (error == 0) DBTableCatalog::DeleteData(mFileUser, table);
    return error;
  }

  DBLockMgr& locks = DBLockMgr::Get();
  DBLockUser const user(mFileUser, transactionId);
  DBLockPathPtr const place = DBLock::MakePath(mFileUser, table);
  if (error == 0) error = locks.Upgrade(kDBLockW, kDBLockX, user, place, kNoTimeLimit);
  if (error != 0) {
    static_cast<void>(locks.Unlock(user, place, kDBLockW, 0, DBMesgAddr::sNoAddress));
    return error;
  }
  mFileUser.GetTableProxy(table).DeleteAllRows();
  return locks.Unlock(user, place, kDBLockX, kRowsDeleted, DBMesgAddr(mFileUser.GetSessionID(), nullptr));
}

}  // namespace Velmar
