/*
 * Hands out tables and summary fields that live in a file user's temporary file. A table is a node
 * at the root of that file, and its key comes from a counter that the file user keeps under a
 * mutex. Summary fields go into catalogs, one for each source table, and each catalog sits in a
 * temporary table of its own. Callers name such a field by its source table, from which the
 * manager finds the catalog. When the manager ends, its catalogs and their tables go with it.
 */
#include "DBTempTableMgr.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBTableProxy.h"

namespace Velmar {

namespace {

constexpr std::uint64_t kFirstKey = DBField::kFirstTemporaryField;
constexpr std::uint64_t kLastKey = 0x1020407F;

// The next key that nobody has. After the last one they begin anew.
template <class IsTaken>
DBError TakeKey(std::uint64_t& next, HBSerialKey<5>& key, IsTaken&& isTaken) {
  // The caller holds the mutex that guards the counter. Coming back to this value means that a
  // full round has found no free key.
  std::uint64_t const start = next;
  do {
    key = HBSerialKey<5>(next);
    // The counter moves on before the test, so the next call doesn't begin with a key that was
    // just found taken or given out.
    next = next == kLastKey ? kFirstKey : next + 1;
    if (!isTaken(key)) return 0;
  } while (next != start);
  key = KUnknown;
  return kErrorTooManyTables;
}

}  // namespace

// --- Tables ------------------------------------------------------------------------------------------------

DBError DBTempTableMgr::CreateTempTable(DBFileUser& fileUser, HBSerialKey<5>& key) {
  DBFileUser::TempKeys& keys = fileUser.GetTempKeys();
  HBPosition root(fileUser.GetTempFile(), KNull);
  std::lock_guard const lock(keys.mutex);
  DBError const error =
      TakeKey(keys.nextTable, key, [&](auto const& taken) { return root.NodeExists(taken); });
  // The node is what marks the key as taken: without it the key would be given out again once the
  // counter has come round.
  if (error == 0) root.PutNode(key);
  return error;
}

// A key that isn't temporary is ignored. Otherwise the rows go first, if the table has a proxy,
// and then the node, which makes the key free again for TakeKey.
void DBTempTableMgr::DestroyTempTable(DBFileUser& fileUser, HBSerialKey<5> const& key) {
  if (!IsTempTableKey(key)) return;
  if (DBTableProxy* const proxy = fileUser.FindTableProxy(key)) {
    proxy->DeleteAllRows();
    if (!proxy->IsInTransaction()) fileUser.RemoveTempTableProxy(key);
  }
  // Taken after the work with the proxy, so that others who want a key don't wait while rows are
  // deleted.
  std::lock_guard const lock(fileUser.GetTempKeys().mutex);
  HBPosition(fileUser.GetTempFile(), KNull).Delete(key);
}

void DBTempTableMgr::ClearTempTable(DBFileUser& fileUser, HBSerialKey<5> const& key) {
  if (IsTempTableKey(key)) fileUser.GetTableProxy(key).DeleteAllRows();
}

bool DBTempTableMgr::TableExists(DBFileUser& fileUser, HBSerialKey<5> const& key) {
  return IsTempTableKey(key) && HBPosition(fileUser.GetTempFile(), KNull).NodeExists(key);
}

// --- Summary fields ----------------------------------------------------------------------------------------

DBTempSummaryFieldMgr::DBTempSummaryFieldMgr(DBFileUser& fileUser)
    : mFileUser(fileUser), mOwner(fileUser.weak_from_this().lock()) {}
DBTempSummaryFieldMgr::~DBTempSummaryFieldMgr() { ClearFieldCatalogMap(); }

void DBTempSummaryFieldMgr::ClearFieldCatalogMap() {
  for (auto& [summarized, catalog] : mCatalogs) {
    // Copied first, because the catalog has to go before the table that it sits in.
    HBSerialKey<5> const table = catalog->GetTableKey();
    catalog.reset();
    DBTempTableMgr::DestroyTempTable(mFileUser, table);
  }
  mCatalogs.clear();
}

DBError DBTempSummaryFieldMgr::CreateTempField(DBFieldSpec const& source, DBFieldSpec& result,
                                               unsigned function, std::uint8_t options) {
  DBField::SummaryDef summary;
  if (!DBField::SummaryDef::SetSubTotalFunction(function, summary.type, summary.flags))
    return kErrorNotPossible;
  summary.flags |= options;
  summary.field = DBFieldSpec(KUnknown, source.GetFieldKey());
  DBField const summarized(mFileUser, source);
  // Function and field are checked before anything is created, so a refused request leaves no
  // table or catalog behind.
  if (DBError const error = summary.ValidateSummarizedField(summarized); error != 0) return error;

  // This makes an entry before there is a catalog. It must not stay empty, since
  // ClearFieldCatalogMap uses each catalog without a test; hence the erase below when no table can
  // be had.
  std::unique_ptr<DBFieldCatalog>& catalog = mCatalogs[source.GetTableKey()];
  if (!catalog) {
    HBSerialKey<5> table;
    if (DBError const error = DBTempTableMgr::CreateTempTable(mFileUser, table); error != 0) {
      mCatalogs.erase(source.GetTableKey());
      return error;
    }
    catalog = std::make_unique<DBFieldCatalog>(mFileUser, table, false);
  }
  DBError error = catalog->Open();
  if (error != 0) return error;
  HBSerialKey<5> key;
  {
    DBFileUser::TempKeys& keys = mFileUser.GetTempKeys();
    // The catalogs of all source tables share this counter. It has moved on when the lock ends, so
    // another thread isn't given the same key while this field is still being created.
    std::lock_guard const lock(keys.mutex);
    error = TakeKey(keys.nextField, key, [&](auto const& taken) { return catalog->MemberExists(taken); });
  }
  DBField field(*catalog, KUnknown);
  if (error == 0) error = field.Create(&key);
  if (error == 0) {
    field.SetFieldType(DBField::kSummary);
    field.SetDataType(summary.GetResultType(summarized.GetDataType()));
    field.SetMaxRepetitions(summarized.GetMaxRepetitions());
    field.SetSummaryDef(summary);
    error = field.Commit();
  }
  if (error != 0) {
    catalog->Abort();
    return error;
  }
  // The result bears the key of the source table, not of the temporary one, because
  // GetFieldCatalog searches by it. It is filled before the commit and so counts only if that
  // returns 0.
  result = DBFieldSpec(source.GetTableKey(), key, source.GetRepetition());
  return catalog->Commit();
}

// A field whose source table has no catalog counts as destroyed, without an error. A catalog that
// loses its last field stays until ClearFieldCatalogMap.
DBError DBTempSummaryFieldMgr::DestroyTempField(DBFieldSpec const& field) {
  DBFieldCatalog* const catalog = GetFieldCatalog(field.GetTableKey());
  if (!catalog) return 0;
  if (DBError const error = catalog->Open(); error != 0) return error;
  DBError const error = DBField(*catalog, field.GetFieldKey()).Delete();
  if (error == 0) return catalog->Commit();
  catalog->Abort();
  return error;
}

DBFieldCatalog* DBTempSummaryFieldMgr::GetFieldCatalog(HBSerialKey<5> const& table) const {
  // A search with [] would leave an empty entry for each table that is asked about.
  auto const found = mCatalogs.find(table);
  return found == mCatalogs.end() ? nullptr : found->second.get();
}

bool DBTempSummaryFieldMgr::FieldExists(DBFieldSpec const& field) const {
  DBFieldCatalog const* const catalog = GetFieldCatalog(field.GetTableKey());
  return catalog && catalog->MemberExists(field.GetFieldKey());
}

}  // namespace Velmar
