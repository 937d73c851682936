#pragma once

#include <memory>

#include "DBError.h"
#include "DBQueryProgram.h"

namespace Velmar {

// Runs query programs for a file user, one after the other, and does what works on whole tables. One thread at
// a time; the file user outlives it.
class VELMAR_EXPORT DBQueryProgramRunner {
public:
  explicit DBQueryProgramRunner(DBFileUser& fileUser);

  // Begins a new program; what the last one answered goes. Instructions are added to GetProgram, and after
  // Execute their answers lie at its data keys.
  void SetRemoteConnection(DBFileUser const* fileUser);
  DBProgramPosition& GetProgram() noexcept { return *mProgram; }
  DBError Execute(DBSession* session);
  void Clear();

  // Deletes what is left of a table that the catalog has no more, or with `truncate` all records of one that
  // stays. Then the caller has locked the table for writing under the transaction's id, and gives up the lock
  // in any case. 3: not such a table; 9: only those with full access may.
  DBError DeleteTable(HBSerialKey<5> const& table, bool truncate, std::uint32_t transactionId);

private:
  DBFileUser& mFileUser;
  HBTempPosition mPosition;
  std::unique_ptr<DBProgramPosition> mProgram;
};

}  // namespace Velmar
