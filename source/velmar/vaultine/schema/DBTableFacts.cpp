#include "vaultine/schema/DBTableFacts.h"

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

}  // namespace Velmar
