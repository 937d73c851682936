#include "DBIndexTree.h"

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBHistogram.h"
#include "DBRidList.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "vaultine/index/DBIndexEntries.h"
#include "vaultine/index/DBIndexWriter.h"
#include "vaultine/index/NeedsIndex.h"
#include "vaultine/schema/DBSchemaContext.h"

namespace Velmar {

// An index lies below its table's key, 01 and its field's key:
//   [kind]         the keys of that kind, each the node of the list of its rows
//   [10 + kind]    16 bytes: rows under all keys, keys. A kind without this is not built.
// Under 02 01 01 are the rows without a value; under FE FF those whose value is none of the field's type;
// under FF 80 those of which a key was cut. The last ones count in no number.
//
//   Ann in row 1, Bob in rows 2 and 40:    00 -> 01 (Ann) -> 1 -> nothing
//                                                01 (Bob) -> 0 -> 00 00 00 04 00 00 01 00
//                                          10 -> 00 00 00 00 00 00 00 03 00 00 00 00 00 00 00 02

std::atomic<std::uint64_t> DBIndexTree::sDropCount{0};

DBIndexTree::DBIndexTree(HBFile* file, HBSerialKey<5> const& table, HBSerialKey<5> const& field)
    : mFile(file), mTable(table), mField(field), mPath(GetIndexPath(table, field)) {}

std::uint8_t DBIndexTree::GetKinds() const {
  HBPosition index;
  std::uint8_t kinds = 0;
  if (!index.GetAnchor(mFile, mPath)) return 0;
  HBKey<255> key;
  for (index.Get(HBKey<2>(kFirstIndexCount - 1)); index.GetNext(key) != HBPosition::kNoNode;) {
    int const kind = key[2] - kFirstIndexCount;
    if (kind < 0 || kind >= kKinds) break;
    kinds |= static_cast<std::uint8_t>(1 << kind);
  }
  return kinds;
}

void DBIndexTree::GetCounts(IndexKind kind, std::int64_t& total, std::int64_t& unique) const {
  HBPosition index;
  DBIndexCounts counts;
  if (index.GetAnchor(mFile, mPath)) counts.Read(index, kind);
  total = counts.total;
  unique = counts.unique;
}

bool DBIndexTree::GetIndexPosition(HBPosition& position, HBFile const* file, HBSerialKey<5> const& table,
                                   HBSerialKey<5> const& field, IndexKind kind) {
  // A list may be there before its index is complete, or have been left by a kill.
  HBKey<20> counts(GetIndexPath(table, field));
  HBKey<20> list(counts);
  counts.Append(IndexCountKey(kind));
  list.Append(HBKey<2>(static_cast<int>(kind)));
  position.SetAnchorToRoot(file);
  if (position.NodeExists(counts) && position.GetAnchor(file, list)) return true;
  position = HBPosition();  // or it would pass for an index that has nothing
  return false;
}

DBError DBIndexTree::Open(HBPosition& position, DBField& field, IndexKind kind) {
  DoesWithoutIndex const doesWithout;
  if (DBError const error = field.BuildIndexIfMissing(GetOption(kind)); error != 0) return error;
  DBFileUser const& owner = field.GetFileUser();
  HBSerialKey<5> const table = field.GetFieldCatalog().GetTableKey();
  HBFile* const file = IsTempTableKey(table) ? owner.GetTempFile() : owner.GetMainFile();
  DBIndexTree const tree(file, table, HBSerialKey<5>(field.GetKey()));
  std::uint64_t const drops = GetDropCount();
  if (tree.GetIndexPosition(position, kind)) return 0;
  // Others may commit faster than it comes to a guest. Then he reads the records.
  if (file->GetSupplier() && drops != GetDropCount()) return kErrorNotPossible;
  // The field's definition has an index that the file has not: it was dropped, or its building was cancelled or killed. Others
  // may drop it again at once.
  for (int attempt = 0; attempt < 10; ++attempt) {
    if (DBError const error = DBIndexContext::Get().Build(field, GetOption(kind)); error != 0) return error;
    if (tree.GetIndexPosition(position, kind)) return 0;
  }
  // Without records there is none. But hosts of former releases build none for a guest after somebody has deleted it.
  if (file->GetSupplier() && !owner.GetMainFile()->GetMasterRecList(table).IsClear())
    return kErrorNotPossible;
  return kErrorNoIndex;
}

bool DBIndexTree::IsLate(DBField const& field) {
  constexpr std::uint32_t kChangesKeys =
      DBFieldCatalog::kBuildIndex | DBFieldCatalog::kDeleteIndex | DBFieldCatalog::kEvaluateDependents;
  // Commits keep no index of a table that lies in its user's temporary file.
  return IsTempTableKey(field.GetFieldCatalog().GetTableKey()) ||
         (field.GetFieldCatalog().GetDeferredOps(field) & kChangesKeys);
}

void DBIndexTree::DeleteCounts(std::uint8_t kinds) {
  FileLock const lock(mFile);
  HBPosition index;
  if (!index.GetAnchor(mFile, mPath)) return;
  for (int kind = 0; kind < kKinds; ++kind) {
    if (kinds >> kind & 1) sDropCount += index.Delete(IndexCountKey(kind));  // while nobody can read the file
  }
}

void DBIndexTree::Delete(std::uint8_t kinds) {
  FileLock const lock(mFile);
  DeleteCounts(kinds);
  HBPosition index;
  if (!index.GetAnchor(mFile, mPath)) return;
  for (int kind = 0; kind < kKinds; ++kind) {
    if (kinds >> kind & 1) index.Delete(HBKey<2>(kind));
  }
  index.GetBegin();
  HBKey<255> key;
  if (index.GetNext(key) == HBPosition::kNoNode && index.HoistAnchor()) index.Delete(mField);
}

// --- Writing -----------------------------------------------------------------------------------------------

void DBIndexTree::Apply(DBIndexChanges const& changes) {
  HBPosition index;
  if (changes.IsEmpty() || !index.GetAnchor(mFile, mPath)) return;
  std::span<DBIndexChanges::Change const> const all = changes.GetAll();
  for (std::size_t begin = 0; begin < all.size();) {
    int const kind = all[begin].kind;
    DBIndexCounts counts;
    bool const isBuilt = counts.Read(index, kind);
    std::optional<DBIndexWriter> writer;
    if (isBuilt) writer.emplace(index, kind, counts);
    for (std::size_t end = begin; begin < all.size() && all[begin].kind == kind; begin = end) {
      std::string_view const key = changes.GetKey(all[begin]);
      while (end < all.size() && all[end].prefix == all[begin].prefix && changes.GetKey(all[end]) == key)
        ++end;
      if (writer) writer->Write(key, all.subspan(begin, end - begin));
    }
    if (!writer) continue;
    counts = writer->GetCounts();
    writer.reset();
    counts.Write(index, kind);
  }
}

// --- Statistics --------------------------------------------------------------------------------------------

DBError DBIndexTree::RecomputeStatistics(DBField const& field) {
  std::int64_t total = 0;
  std::int64_t unique = 0;
  GetCounts(kByValue, total, unique);
  DBHistogramCatalog catalog(field.GetFileUser(), mTable);
  DBHistogram histogram(catalog, mField);
  HBPosition index;
  if (total == 0 || !GetIndexPosition(index, kByValue)) return histogram.Exists() ? histogram.Delete() : 0;
  if (DBError const error = histogram.Exists() ? histogram.Open() : histogram.Create(mField); error != 0)
    return error;
  Task task(kGatheringValues, Task::kCancellable, 0, unique);
  task.Begin(field.GetName());
  DBError error = histogram.BeginBuild(total, 0, 0) ? DBError() : DBError(kErrorNotPossible);
  HBKey<225> last = KNull;
  DBIndexEntries entries(index);
  entries.SetRange({DBMetaTree::KNullEntry}, {DBMetaTree::KTooLongEntry});
  while (error == 0 && entries.Next()) {
    histogram.NextBuild(last = entries.GetKey(), entries.CountRows());
    if (!task.ContinueIncrement(1)) error = task.GetError();
  }
  if (error != 0) {
    histogram.Abort();
    return error;
  }
  histogram.EndBuild(last);
  return histogram.Commit();
}

}  // namespace Velmar
