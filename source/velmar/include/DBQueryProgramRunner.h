#pragma once

#include "DBError.h"
#include "HBKey.h"

namespace Velmar {

// Work on whole tables of a file. One thread at a time; the file user outlives it.
class VELMAR_EXPORT DBQueryProgramRunner {
public:
  explicit DBQueryProgramRunner(DBFileUser& fileUser) noexcept : mFileUser(fileUser) {}

  // Deletes what is left of a table that the catalog has no more, or with `truncate` all records of one that
  // stays. Then the caller has locked the table for writing under the transaction's id, and gives up the lock
  // in any case. 3: not such a table; 9: only those with full access may.
  DBError DeleteTable(HBSerialKey<5> const& table, bool truncate, std::uint32_t transactionId);

private:
  DBFileUser& mFileUser;
};

}  // namespace Velmar
