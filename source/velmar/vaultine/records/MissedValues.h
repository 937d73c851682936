#pragma once

#include "DBFileUser.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"

namespace Velmar {

// A host goes by the account of his guest, and keeps back what that neither sees nor needs. A script there may do more than its user, and a
// rule of another file reads what the host doesn't know to be needed: they get an error then, and don't take for empty what isn't here.
struct MissedValues {
  // Whether somebody reads the file just now with more rights than its host knows of.
  static bool MayMiss(DBFileUser const& fileUser) {
    DBFileUser const* const ruleOf = DBSessionInfo::Get().ruleOf;
    return ruleOf ? ruleOf != &fileUser : fileUser.IsGivenFullAccess();
  }
  // Whether the host may have values of a field that aren't here: of one record, or of any. KUnknown: whole records.
  static bool Has(DBTableProxy const& table, HBSerialKey<5> const& field,
                  HBSerialKey<9> const* row = nullptr) {
    DBFileUser const& fileUser = table.GetFileUser();
    if (!MayMiss(fileUser) || !fileUser.IsRemote() || table.HasOwnRecords() || table.IsForeignTable())
      return false;
    if (!DBSessionInfo::Get().ruleOf)
      return fileUser.GetAllAccess() == DBFileUser::kFullAccessSet && sAsk(table, field, row);
    DBSessionInfo::OwnRights const own;
    return sAsk(table, field, row);
  }
  static inline bool (*sAsk)(DBTableProxy const& table, HBSerialKey<5> const& field,
                             HBSerialKey<9> const* row) = nullptr;  // is there with the hosts
};

}  // namespace Velmar
