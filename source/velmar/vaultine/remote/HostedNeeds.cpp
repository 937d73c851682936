#include "vaultine/remote/HostedNeeds.h"

#include "DBFilterCalc.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "vaultine/remote/NeededFields.h"
#include "vaultine/sessions/DBFileView.h"

namespace Velmar {

// Null: there is no room to find out.
std::shared_ptr<NeededFields const> HostedNeeds::Get(DBFileUser const& fileUser, HBSerialKey<7> const& set) {
  DBFile const& file = *fileUser.GetMainFile();
  std::uint32_t const version = file.GetSchemaVersion() + file.GetRightsVersion();
  {
    std::lock_guard const lock(mMutex);
    if (mNeeds && mSet == set && mVersion == version) return mNeeds;
  }
  DBFileView const view(fileUser);
  if (!view.GetFileUser()) return nullptr;
  auto const needs = std::make_shared<NeededFields const>(*view.GetFileUser());
  std::lock_guard const lock(mMutex);
  mSet = set;
  mVersion = version;
  return mNeeds = needs;
}

// By its own values, as they are at the host.
static bool IsSeen(DBTableProxy const& table, DBAccess const& access, HBSerialKey<9> const& row) {
  DBFileUser& fileUser = table.GetFileUser();
  DBRecordCursor record(fileUser, table.GetTableKey(), row);
  record.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kInFile);
  if (DBAccess::WasCreatedHere(fileUser, record)) return true;
  DBCalcFormula const* const rule = access.GetAccessFilter(DBAccess::kView);
  if (!rule) return access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows;
  DBSessionInfo::Rule const mayReadAll(fileUser);
  DBTempDataPtr result;
  return DBFilterCalc(fileUser, *rule).Solve(*result, &record) == 0 && result->GetAsBoolean();
}

bool HostedNeeds::IsKeptBack(DBTableProxy const& table, HBSerialKey<5> const& field,
                             HBSerialKey<9> const* row) {
  DBFileUser const& fileUser = table.GetFileUser();
  HBSerialKey<7> const set = DBUserAccount(fileUser, fileUser.GetUserAccountKey()).GetPrivilegesKey();
  if (set == DBPrivileges::KFullAccess()) return false;
  HBSerialKey<5> const& key = table.GetTableKey();
  DBAccess const access = DBPrivileges(fileUser, set).GetTableAccess(key);
  // Of a table of which he sees none perhaps no record comes, whatever is needed.
  if (!row && access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kNoRows) return true;
  if (field == KUnknown) return false;
  std::shared_ptr<NeededFields const> const needs = Get(fileUser, set);
  if (!needs || !needs->Has(key, field, true)) return true;
  if (!needs->HidesRecords(key) || needs->Has(key, field, false)) return false;
  return !row || !IsSeen(table, access, *row);
}

}  // namespace Velmar
