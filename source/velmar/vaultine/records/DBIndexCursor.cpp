#include "DBIndexCursor.h"

#include "DBFileUser.h"
#include "DBIndexRange.h"
#include "DBKeys.h"
#include "DBTableProxy.h"
#include "vaultine/index/NeedsIndex.h"

namespace Velmar {

void DBIndexCursor::SetTraversal(DBIndexTree::IndexKind kind) noexcept {
  mRow.SetFlavor(static_cast<char>(kind));
}

std::pair<std::int64_t, std::int64_t> DBIndexCursor::GetCounts() const {
  std::pair<std::int64_t, std::int64_t> counts;
  DBIndexSet const& set = *GetIndexSet();
  if (set.GetReadError() != 0) return counts;
  NeedsIndex const waits;
  if (set.SeesAllRecords()) {
    set.GetIndexTree().GetCounts(GetKind(), counts.first, counts.second);
  } else {
    set.CountVisible(GetKind(), counts.first, counts.second);
  }
  return counts;
}

bool DBIndexCursor::GetIndexPosition(HBPosition& position) const {
  NeedsIndex const waits;
  return GetIndexSet()->GetReadError() == 0 && GetIndexSet()->SeesAllRecords() &&
         GetIndexSet()->GetIndexTree().GetIndexPosition(position, GetKind());
}

DBError DBIndexCursor::GetEntryAsKey(HBAbstractKey& key) const {
  if (DBError const error = GetIndexSet()->GetReadError(); error != 0) return error;
  NeedsIndex const waits;
  if (!GetIndexSet()->GetIndexTree().HasIndexFlavor(GetKind())) return kErrorNoIndex;
  HBKey<255> const entry = GetIndexSet()->GetEntryKey(mRow);
  if (entry.IsEmpty()) return kErrorNoRecord;
  if (!IsReadable()) return kErrorNoRecordAccess;
  key = entry;
  return 0;
}

DBAbstractRidList& DBIndexCursor::GetEntryRidList() const {
  HBPosition entries;
  HBKey<255> key;
  NeedsIndex const waits;
  if (GetEntryAsKey(key) == 0 && GetIndexSet()->GetIndexTree().GetIndexPosition(entries, GetKind())) {
    // What others have is the index itself, and would change with it.
    mEntryRows = std::make_unique<DBTempRidList>(GetAliasFileUser());
    mEntryRows->Copy(*GetIndexSet()->GetEntryRows(entries, key));
  } else {
    mEntryRows = std::make_unique<DBRidList>(false);
  }
  return *mEntryRows;
}

DBError DBIndexCursor::GetByEntryKey(HBAbstractKey const& entry, bool forward) {
  forward ? GetBegin() : GetEnd();
  if (DBError const error = GetIndexSet()->GetReadError(); error != 0) return error;
  HBPosition entries;
  NeedsIndex const waits;
  if (!GetIndexSet()->GetIndexTree().GetIndexPosition(entries, GetKind())) return kErrorNoIndex;
  HBPosition const list(entries);
  HBKey<255> key(entry);
  bool isThere = entries.Get(entry) != HBPosition::kNoNode;
  while (isThere || (forward ? entries.GetNext(key) : entries.GetPrev(key)) != HBPosition::kNoNode) {
    if (!isThere && key == DBMetaTree::KTooLongEntry) continue;  // walks don't come there, either
    std::unique_ptr<DBAbstractRidList> const rows = GetIndexSet()->GetEntryRows(list, key);
    if (DBRow row; rows->GetRidAbsolute(forward ? 1 : rows->GetCount(), row)) {
      DBMetaTree::Path path;
      path.SetBinPath(HBKey<2>(mRow.GetFlavor()), key);
      Set(row.GetKey());
      mRow.SetPath(path);
      return isThere ? 0 : kErrorNoRecord;
    }
    isThere = false;  // others than its user have records there
  }
  return kErrorNoRecord;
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
  NeedsIndex const waits;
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

DBError DBIndexRange::Find(DBIndexCursor& index, DBAbstractRidList& result, DBAbstractRidList& candidates,
                           Task& task) const {
  result.Clear();
  DBIndexSet const& set = *index.GetIndexSet();
  if (DBError const error = set.GetReadError(); error != 0) return error;
  HBPosition entries;
  NeedsIndex const waits;
  auto const kind = static_cast<DBIndexTree::IndexKind>(index.GetRow().GetFlavor());
  if (!set.GetIndexTree().GetIndexPosition(entries, kind)) return kErrorNoIndex;
  DBError const error = Find(entries, result, candidates, task);
  set.KeepVisible(result);
  return error;
}

}  // namespace Velmar
