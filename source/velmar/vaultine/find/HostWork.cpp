#include "vaultine/find/HostWork.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "HBSupplier.h"

namespace Velmar {

// For him rows of external sources have other numbers.
bool HostWork::MayAsk(DBTableProxy const& table) {
  DBFileUser const& owner = table.GetFileUser();
  if (!sIsWanted || !owner.IsRemote() || table.HasOwnRecords()) return false;
  DBFileUser::AllAccess const why = owner.GetAllAccess();
  if (why != DBFileUser::kFullAccessSet) return why == DBFileUser::kNotAll;
  // A script of somebody who may do all anyway gets the same answer here, but all records would have to come for it.
  return !owner.IsGivenFullAccess() ||
         DBUserAccount(owner, owner.GetUserAccountKey()).GetPrivilegesKey() == DBPrivileges::KFullAccess();
}

// Whoever has changed one has others than the file.
bool HostWork::KnowsGlobals(DBFileUser const& fileUser) {
  std::vector<DBTableProxy*> const tables = fileUser.GetTableProxyList();
  return std::none_of(tables.begin(), tables.end(),
                      [](DBTableProxy const* table) { return table->HasOtherGlobals(); });
}

bool HostWork::KnowsValues(DBField const& field) {
  if (field.HasOptions(DBField::kGlobal) || field.GetFieldType() == DBField::kSummary) return false;
  if (!field.HasOptions(DBField::kUnstored)) return true;
  // A formula may read any table, and there what the user's transactions have changed.
  DBFileUser const& fileUser = field.GetFileUser();
  std::vector<DBTableProxy*> const tables = fileUser.GetTableProxyList();
  return !field.HasOptions(DBField::kForeignData) && KnowsGlobals(fileUser) &&
         std::none_of(tables.begin(), tables.end(), [](DBTableProxy* table) { return table->HasHeldRows(); });
}

bool HostWork::ShouldAsk(DBTableProxy const& table, HBSerialKey<5> const& field) {
  HBSupplier* const supplier = table.GetFileUser().GetMainFile()->GetSupplier();
  HBKey<30> path;
  path.Concat(table.GetTableKey(), field == KUnknown ? KItems : KIndex);
  if (!(field == KUnknown)) path.Append(field);
  return supplier && supplier->ShouldAsk(path);
}

bool HostWork::ShouldReadRows(DBTableProxy const& table, HBSerialKey<5> const& field,
                              DBAbstractRidList& rows) {
  constexpr std::int64_t kFew = 1000;
  return MayAsk(table) && rows.GetCount() <= kFew && ShouldAsk(table, field);
}

}  // namespace Velmar
