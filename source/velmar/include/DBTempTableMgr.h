#pragma once

#include <map>
#include <memory>

#include "DBError.h"
#include "DBFieldSpec.h"

namespace Velmar {

class DBFieldCatalog;
class DBFileUser;

// Tables that lie in the temporary file of one file user, and that nobody else sees. Their fields are made in the field catalog of their
// DBTableProxy, which is begun with Create; they have no occurrences, and so no relationships.
class VELMAR_EXPORT DBTempTableMgr {
public:
  static DBError CreateTempTable(DBFileUser& fileUser, HBSerialKey<5>& key);  // 8204: no key is left
  static void DestroyTempTable(DBFileUser& fileUser, HBSerialKey<5> const& key);
  static void ClearTempTable(DBFileUser& fileUser, HBSerialKey<5> const& key);
  static bool TableExists(DBFileUser& fileUser, HBSerialKey<5> const& key);
};

// Summary fields that exist for one file user alone. Their definitions lie in temporary tables; cursors read them as
// fields of the table that they summarize. They go with this object.
class VELMAR_EXPORT DBTempSummaryFieldMgr {
public:
  explicit DBTempSummaryFieldMgr(DBFileUser& fileUser);
  ~DBTempSummaryFieldMgr();
  DBTempSummaryFieldMgr(DBTempSummaryFieldMgr const&) = delete;
  DBTempSummaryFieldMgr& operator=(DBTempSummaryFieldMgr const&) = delete;

  // The function is one of those that sub-totals offer; the options, of DBField::SummaryDef, are added to its own.
  DBError CreateTempField(DBFieldSpec const& source, DBFieldSpec& result, unsigned function,
                          std::uint8_t options = 0);
  DBError DestroyTempField(DBFieldSpec const& field);
  // Of a summarized table; null: it has none.
  DBFieldCatalog* GetFieldCatalog(HBSerialKey<5> const& table) const;
  bool FieldExists(DBFieldSpec const& field) const;

protected:
  void ClearFieldCatalogMap();

private:
  DBFileUser& mFileUser;
  std::shared_ptr<DBFileUser> const mOwner;  // lives as long as its fields
  std::map<HBSerialKey<5>, std::unique_ptr<DBFieldCatalog>> mCatalogs;
};

}  // namespace Velmar
