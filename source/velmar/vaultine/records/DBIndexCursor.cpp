#include "DBIndexCursor.h"

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBTableProxy.h"

namespace Velmar {

void DBIndexCursor::SetTraversal(DBIndexTree::IndexKind kind) noexcept {
  mRow.SetFlavor(static_cast<char>(kind));
}

std::pair<std::int64_t, std::int64_t> DBIndexCursor::GetCounts() const {
  std::pair<std::int64_t, std::int64_t> counts;
  GetIndexSet()->GetIndexTree().GetCounts(GetKind(), counts.first, counts.second);
  return counts;
}

bool DBIndexCursor::GetIndexPosition(HBPosition& position) const {
  return GetIndexSet()->GetIndexTree().GetIndexPosition(position, GetKind());
}

DBError DBIndexCursor::GetEntryAsKey(HBAbstractKey& key) const {
  if (!GetIndexSet()->GetIndexTree().HasIndexFlavor(GetKind())) return kErrorNoIndex;
  HBKey<255> const entry = GetIndexSet()->GetEntryKey(mRow);
  if (entry.IsEmpty()) return kErrorNoRecord;
  key = entry;
  return 0;
}

DBAbstractRidList& DBIndexCursor::GetEntryRidList() const {
  HBPosition entries;
  HBKey<255> key;
  mEntryRows.Disassociate();
  if (GetEntryAsKey(key) == 0 && GetIndexPosition(entries)) mEntryRows.Initialize(entries, key, false);
  return mEntryRows;
}

DBError DBIndexCursor::GetByEntryKey(HBAbstractKey const& entry, bool forward) {
  forward ? GetBegin() : GetEnd();
  HBPosition entries;
  if (!GetIndexPosition(entries)) return kErrorNoIndex;
  bool const isThere = entries.Get(entry) != HBPosition::kNoNode;
  HBKey<255> key(entry);
  if (!isThere && (forward ? entries.GetNext(key) : entries.GetPrev(key)) == HBPosition::kNoNode)
    return kErrorNoRecord;
  DBRidList rows(false);
  DBRow row;
  if (!rows.Initialize(entries, key, false) || !rows.GetRidAbsolute(forward ? 1 : rows.GetCount(), row))
    return kErrorNoRecord;
  DBMetaTree::Path path;
  path.SetBinPath(HBKey<2>(mRow.GetFlavor()), key);
  Set(row.GetKey());
  mRow.SetPath(path);
  return isThere ? 0 : kErrorNoRecord;
}

bool DBIndexCursor::AnyValueEntriesCounts(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                          long long& total, long long& unique) {
  total = unique = -1;
  DBTableProxy& proxy = const_cast<DBFileUser&>(fileUser).GetTableProxy(table);
  HBSerialKey<5> const& base = proxy.GetTableKey();
  DBFileUser& owner = proxy.GetFileUser();
  HBFile* const file = IsTempTableKey(base) ? owner.GetTempFile() : owner.GetMainFile();
  HBKey<15> path;
  path.Concat(base, KIndex);
  HBPosition indexes;
  if (!indexes.GetAnchor(file, path)) return false;
  for (HBKey<255> field; indexes.GetNext(field) != HBPosition::kNoNode;) {
    DBIndexTree const tree(file, base, HBSerialKey<5>(field));
    if (!tree.HasIndexFlavor(DBIndexTree::kByValue)) continue;
    std::int64_t rows = 0;
    std::int64_t keys = 0;
    tree.GetCounts(DBIndexTree::kByValue, rows, keys);
    total = rows;
    unique = keys;
    return true;
  }
  return false;
}

}  // namespace Velmar
