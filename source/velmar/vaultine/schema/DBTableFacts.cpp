#include "vaultine/schema/DBTableFacts.h"

#include "DBBitmap.h"
#include "DBKeys.h"
#include "vaultine/btree/HPosChange.h"

namespace Velmar {

bool DBTableFacts::ShowRecords(HBFile& file, HBAbstractKey const& table) {
  if (mShowsRecords.load(std::memory_order_acquire)) return true;
  HBKey<15> records;
  records.Concat(table, KItems);
  if (!file.GetSupplier() && HPosInfo::BeginsTwice(file, records)) {
    if (file.IsReadOnly()) return false;
    HBWholeChange const change(&file);
    if (!HPosChange::JoinList(file, records)) return !HPosInfo::BeginsTwice(file, records);
    HBKey<15> indexes;
    indexes.Concat(table, KIndex);
    HBPosition(&file, KNull).Delete(indexes);
  }
  mShowsRecords.store(file.IsOpen(), std::memory_order_release);  // else nobody has looked
  return true;
}

// A disk may have lost what was last written to the page of the counter. Who got the number of a record would write over that.
void DBTableFacts::ReadRowIds(HBFile* file, HBAbstractKey const& table) {
  std::uint64_t stored = 0;
  std::uint64_t newest = 0;
  if (HBPosition node, records; node.GetAnchor(file, table)) {
    HBSerialKey<9> last;
    HBKey<255> row;
    node.Get(KSerNum, last);
    stored = last.GetValue();
    if (records.GetAnchor(node, KItems)) records.GetEnd();
    if (records.GetPrev(row) != HBPosition::kNoNode && DBBitmap::IsRowKey(row))
      newest = row.GetSerialKeyValue();
  }
  std::lock_guard const lock(mMutex);
  if (mHasRowIds) return;  // and others may have been taken
  mStoredRow = stored;
  mLastRow = mRowBefore = std::max(stored, newest);
  mHasRowIds = true;
}

}  // namespace Velmar
