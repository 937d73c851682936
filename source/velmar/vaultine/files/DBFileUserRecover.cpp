#include "DBAuthFile.h"
#include "DBFieldCatalog.h"
#include "DBFileReference.h"
#include "DBFileUser.h"
#include "DBFontCatalog.h"
#include "DBFunction.h"
#include "DBLogger.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBResource.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "DBUserAccount.h"
#include "DBValueList.h"
#include "support/Directory.h"
#include "support/Task.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {

namespace {

void RecoverIndexes(DBFileUser& fileUser, Task& task, RecoverInfo& info) {
  DBCatalog::DBMemberIterator tables(fileUser.GetTableCatalog(), DBCatalog::kByKey);
  tables.SetIgnorePrivileges(true);
  while (task.Continue() && tables.Next()) {
    info.Log(56, 0, tables.Current().GetName());
    DBTableProxy& table = fileUser.GetTableProxy(tables.CurrentKey());
    DBError const error = table.GetFieldCatalog().RebuildAllIndexes(info);
    info.LogFailure(error);
    table.ClearCachedData();
  }
}

UniversalPath GetWritablePath(DBFileUser const& fileUser, int category, int id) {
  unistring const name =
      DBResource::GetResourceString(static_cast<std::uint32_t>(category), static_cast<std::uint64_t>(id), 1);
  if (!fileUser.IsRemote()) {
    UniversalPath path = fileUser.GetUniversalPath();
    path.SetName(name);
    if (FindWritableFile(path)) return path;
  }
  UniversalPath path = Directory::GetDirectory(6).MakeUniversalPath(name);
  FindWritableFile(path);
  return path;
}

}  // namespace

DBLogger::DBLogger(DBFileUser const& fileUser, int category, int id, bool append)
    : DBLogger(GetWritablePath(fileUser, category, id), append) {}

void DBFileUser::Recover(Task& task, RecoverInfo& info) {
  constexpr std::uint32_t kFonts = 21;
  if (!IsLocal() || !HasGlobalAccess()) {
    info.Log(66, 0);
    return;
  }
  if (info.HasAnyOption(RecoverInfo::kFonts) && task.Continue()) mFontCatalog->Recover(task, kFonts, info);
  SetAllowCatalogMods(true);
  SavePreferences();
  if (info.HasAnyOption(RecoverInfo::kSchema)) {
    info.Log(57, 0);
    if (task.Continue()) DBSchema(*this).Recover(task, info);
    if (task.Continue()) static_cast<void>(DBContainerStore::Get().Recover(*this, KUnknown, {}, info));
  } else {
    info.Log(59, 0);
  }
  // An index that still names what was removed finds the wrong records.
  RecoverInfo::Counts const& counts = info.GetCounts();
  if (info.HasAnyOption(RecoverInfo::kIndexes) || counts.removedRecords + counts.removedValues != 0) {
    RecoverIndexes(*this, task, info);
  } else {
    info.Log(60, 0);
  }
  if (info.HasAnyOption(RecoverInfo::kSecurity) && task.Continue()) {
    DBError const error = mUserAccountCatalog->CreateLost();
    info.LogFailure(error);
  }
  struct {
    DBCatalog& catalog;
    std::uint32_t option;
    std::uint32_t name;
  } const catalogs[] = {
      {*mFunctionCatalog, RecoverInfo::kFunctions, 25},
      // Accounts refer to privilege sets, and their digests begin with the identity of the file.
      {*mAuthFileCatalog, RecoverInfo::kSecurity, 29},
      {*mPrivilegesCatalog, RecoverInfo::kSecurity, 27},
      {*mUserAccountCatalog, RecoverInfo::kSecurity, 26},
      {*mPrivilegeExtensionsCatalog, RecoverInfo::kSecurity, 28},
      {*mFileRefCatalog, RecoverInfo::kFileReferences, 30},
      {*mValueListCatalog, RecoverInfo::kValueLists, 31},
  };
  for (auto const& [catalog, option, name] : catalogs) {
    if (!task.Continue()) break;
    if (info.HasAnyOption(option)) {
      catalog.Recover(task, name, info);
    } else {
      info.Log(61, 0, catalog.GetCatalogName());
    }
  }
}

}  // namespace Velmar
