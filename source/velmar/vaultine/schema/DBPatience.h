#pragma once

#include "DBTableProxy.h"
#include "vaultine/catalog/Patience.h"

namespace Velmar {

// Where all who change records of a table have a lock, which grows stronger (kDBLockIX) when they commit.
inline DBLockPathPtr RecordsPath(DBTableProxy const& table) {
  HBKey<15> records;
  records.Concat(table.GetTableKey(), KItems);
  return DBLock::MakePath(table.GetFileUser(), records);
}

// Until it is given back nobody pauses or copies the file. Waits for who does, unless that is this session (8003).
DBError LockOutCopies(DBLock& change, DBFileUser const& fileUser);

// Such a lock, until the user gives it back. 302: somebody has the table as a whole, or changes it.
DBError LockRecords(DBTableProxy const& table, DBLockUser const& user);

}  // namespace Velmar
