#pragma once

#include "DBFileUser.h"
#include "DBFilterCalc.h"
#include "DBRecordCursor.h"
#include "vaultine/records/DBValueContext.h"

namespace Velmar {

// Takes those records out of a list for which a formula isn't true.
class DBPortalFilter : public DBRowFilter {
public:
  DBPortalFilter(DBFileUser& fileUser, HBSerialKey<5> const& table, DBFilterCalc& filter)
      : mFilter(filter), mCursor(fileUser, table) {}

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
  bool IsInterrupted() override { return mCursor.GetFileUser().IsAboutToClose(); }

private:
  DBFilterCalc& mFilter;
  DBRecordCursor mCursor;
};

}  // namespace Velmar
