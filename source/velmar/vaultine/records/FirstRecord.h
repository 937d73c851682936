#pragma once

#include <memory>

#include "DBCursor.h"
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

}  // namespace Velmar
