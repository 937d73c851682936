#pragma once

#include <memory>

#include "DBCursor.h"
#include "DBFileUser.h"
#include "DBHost.h"
#include "DBRowSet.h"

namespace Velmar {

// To the first record in the order of the cursor's set; IsValidRowKey tells whether there is one. After an error any record could pass
// for the first.
inline DBError GoToFirst(DBCursor& records) {
  DBError const error = records.GetRowSet()->MakeOrder();
  if (error == 0) records.GetNext();
  return error;
}

inline DBError GetFirstRelated(DBCursor const& record, HBSerialKey<5> const& table,
                               std::unique_ptr<DBCursor>& first) {
  DBError const error = record.GetRelated(table, first);
  return error != 0 ? error : GoToFirst(*first);
}

// For who finds a record and reads it afterwards. When it has gone in between, somebody may just have put another one in its place, and
// all begins anew. `read` leaves in `record` what it has found.
template <class Record, class Read>
DBError ReadFound(std::unique_ptr<Record>& record, Read const& read) {
  constexpr int kAttempts = 10;
  HBSerialKey<9> gone;
  for (int attempt = 1;; ++attempt) {
    DBError const error = read();
    if (error != kErrorNoRecord || attempt == kAttempts || !record || !record->IsValidRowKey()) return error;
    if (DBHost* const host = record->GetRecordFileUser().GetHost()) host->TakeNews();
    if (record->RowExists() || record->GetRowKey() == gone) return error;
    gone = record->GetRowKey();
  }
}

}  // namespace Velmar
