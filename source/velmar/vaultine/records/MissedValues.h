#pragma once

#include "DBFileUser.h"
#include "DBTableProxy.h"

namespace Velmar {

// A host goes by the account of his guest, and keeps back what that neither sees nor needs. A script there may do more than its user: it
// gets an error then, and doesn't take for empty what isn't here.
struct MissedValues {
  // Whether the host may have values of a field that aren't here: of one record, or of any. KUnknown: whole records.
  static bool Has(DBTableProxy const& table, HBSerialKey<5> const& field,
                  HBSerialKey<9> const* row = nullptr) {
    DBFileUser const& fileUser = table.GetFileUser();
    return fileUser.IsGivenFullAccess() && fileUser.IsRemote() && !table.HasOwnRecords() &&
           !table.IsForeignTable() && fileUser.GetAllAccess() == DBFileUser::kFullAccessSet &&
           sAsk(table, field, row);
  }
  static inline bool (*sAsk)(DBTableProxy const& table, HBSerialKey<5> const& field,
                             HBSerialKey<9> const* row) = nullptr;  // is there with the hosts
};

}  // namespace Velmar
