#pragma once

#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "vaultine/records/DBPortalFilter.h"

namespace Velmar {

// Takes those records out of a list that a privilege set hides.
class DBAccessFilter : public DBRowFilter {
public:
  // Null when it hides none.
  static std::unique_ptr<DBRowFilter> Make(DBFileUser& fileUser, HBSerialKey<5> const& table) {
    DBAccess const access(fileUser, fileUser.GetTableProxy(table).GetTableKey());
    if (access.GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows) return nullptr;
    return std::make_unique<DBAccessFilter>(fileUser, table, access);
  }
  DBAccessFilter(DBFileUser& fileUser, HBSerialKey<5> const& table, DBAccess const& access)
      : mAccess(access), mCursor(fileUser, table) {}

  void Narrow(DBAbstractRidList& rows) override {
    DBFileUser& fileUser = mCursor.GetRecordFileUser();
    DBTempRidList created(fileUser);
    DBAccess::AddCreatedRows(fileUser, mCursor.GetBaseTableKey(), created);
    if (DBCalcFormula const* const formula = mAccess.GetAccessFilter(DBAccess::kView)) {
      DBFilterCalc filter(fileUser, *formula);
      DBPortalFilter::KeepPossible(mCursor, filter, rows, &created);
    } else {
      rows.AndRids(created);
    }
  }

  bool Admits(HBSerialKey<9> const& row) override {
    mCursor.Set(row);
    return mAccess.HasRowAccess(DBAccess::kView, &mCursor);
  }
  bool IsInterrupted() override { return !mCursor.GetRecordFileUser().HasFile(); }

private:
  DBAccess const mAccess;
  DBRecordCursor mCursor;
};

}  // namespace Velmar
