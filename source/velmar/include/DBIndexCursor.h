#pragma once

#include "DBIndexSet.h"
#include "DBRecordCursor.h"

namespace Velmar {

// Walks records in the order of an index: by value, unless it is told to go by word, or by one of the relaxed
// kinds. It stands on a record and on the entry that has it there.
class VELMAR_EXPORT DBIndexCursor : public DBRecordCursor {
public:
  explicit DBIndexCursor(std::shared_ptr<DBIndexSet> const& set, HBSerialKey<9> const& row = KBegin)
      : DBRecordCursor(set, row) {}
  DBIndexCursor(DBIndexCursor const& other) : DBRecordCursor(other) {}
  std::unique_ptr<DBCursor> MakeCursor() const override { return std::make_unique<DBIndexCursor>(*this); }

  void SetTraversalByValue() { SetTraversal(DBIndexTree::kByValue); }
  void SetTraversalByWord() { SetTraversal(DBIndexTree::kByWord); }
  void SetTraversalByRelaxedValue() { SetTraversal(DBIndexTree::kByRelaxedValue); }
  void SetTraversalByRelaxedWord() { SetTraversal(DBIndexTree::kByRelaxedWord); }
  std::shared_ptr<DBIndexSet> GetIndexSet() const { return std::static_pointer_cast<DBIndexSet>(mRowSet); }

  // Of the kind that it walks by: rows under all entries, and entries. Nothing of a field that its user may not see.
  long long TotalEntriesCounts() const { return GetCounts().first; }
  long long UniqueEntriesCounts() const { return GetCounts().second; }
  // On the list of its entries, for who may see all records.
  bool GetIndexPosition(HBPosition& position) const;

  // The entry where it stands, and the rows there. 9: the field is hidden from its user; 101: the record has none;
  // 107: there is no such index; 200: the record is hidden.
  DBError GetEntryAsKey(HBAbstractKey& key) const;
  // A copy, good until it is released, or the cursor asks for another one.
  DBAbstractRidList& GetEntryRidList() const;
  void ReleaseEntryRidList() const { mEntryRows.reset(); }
  // To the first record of an entry. 101: there is none, and it stands at the next one forward or back, or
  // beyond the end.
  DBError GetByEntryKey(HBAbstractKey const& entry, bool forward);

  // Of the first index by values that the table has, which tells about how large it is. False and -1 when it
  // has none.
  static bool AnyValueEntriesCounts(DBFileUser const& fileUser, HBSerialKey<5> const& table, long long& total,
                                    long long& unique);

private:
  DBIndexTree::IndexKind GetKind() const noexcept {
    return static_cast<DBIndexTree::IndexKind>(mRow.GetFlavor());
  }
  void SetTraversal(DBIndexTree::IndexKind kind) noexcept;
  std::pair<std::int64_t, std::int64_t> GetCounts() const;

  mutable std::unique_ptr<DBAbstractRidList> mEntryRows;
};

}  // namespace Velmar
