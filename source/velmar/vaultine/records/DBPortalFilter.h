#pragma once

#include "DBFileUser.h"
#include "DBFilterCalc.h"
#include "DBRecordCursor.h"
#include "vaultine/values/DBValueContext.h"

namespace Velmar {

// Takes those records out of a list for which a formula isn't true.
class DBPortalFilter : public DBRowFilter {
public:
  DBPortalFilter(DBFileUser& fileUser, HBSerialKey<5> const& table, DBFilterCalc& filter)
      : mFilter(filter), mCursor(fileUser, table) {}

  void Narrow(DBAbstractRidList& rows) override { KeepPossible(mCursor, mFilter, rows); }

  // Leaves the rows of a list that a filter may admit. More may be needed than the index tells: those that the user's
  // transactions have changed.
  static void KeepPossible(DBRecordCursor const& cursor, DBFilterCalc& filter, DBAbstractRidList& rows,
                           DBAbstractRidList* more = nullptr) {
    DBFileUser& fileUser = cursor.GetAliasFileUser();
    HBSerialKey<5> table = cursor.GetTableAliasKey();
    if (!IsAliasTableKey(table) && filter.GetCalcFormula()) {
      table = filter.GetCalcFormula()->GetCalcTableAliasKey();
      if (!cursor.IsSameTableAlias(table)) return;
    }
    filter.SetFilterType(table);
    DBTempRidList possible(fileUser);
    if (!filter.IsOptimizable() || filter.GetFilteredSet(fileUser, table, possible) != 0) return;
    cursor.GetTableProxy().GetHeldRows(possible);
    if (more) possible.OrRids(*more);
    rows.AndRids(possible);
  }

  // One that can't be evaluated hides its record.
  bool Admits(HBSerialKey<9> const& row) override {
    mCursor.Set(row);
    mFilter.SetAutoExtend(true);
    DBTempDataPtr value;
    if (mFilter.Solve(*value, &mCursor) != 0 || value->IsEmpty()) return false;
    if (value->GetNativeType() == kDataContainer) return true;
    FixPt const& number = value->GetAsNumber();
    return !number.IsNaN() && !number.IsZero();
  }
  bool IsInterrupted() override { return !mCursor.GetRecordFileUser().HasFile(); }

private:
  DBFilterCalc& mFilter;
  DBRecordCursor mCursor;
};

}  // namespace Velmar
