#pragma once

#include "DBIndexTree.h"
#include "DBRecordSet.h"

namespace Velmar {

class DBIndexDispatchQueueGroup;

// The records of a table in the order of a field's index; a DBIndexCursor walks them. Commits keep the index as
// the records are, and the set reads it where it lies, so it has nothing to be brought up to date. A record
// stands in it once for each of its values, or words.
//
// Its user meets only records that he may see. 9: he may not see the field, or not change its index. 107: there is no such
// index.
class VELMAR_EXPORT DBIndexSet : public DBRecordSet {
public:
  static std::shared_ptr<DBIndexSet> Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                            HBSerialKey<5> const& field, DBError* error = nullptr);
  ~DBIndexSet() override;

  DBField GetField() const;
  DBIndexTree GetIndexTree() const;
  bool HasAnyIndex() const { return GetIndexTree().GetKinds() != 0; }
  bool HasIndex(std::uint32_t options) const {  // exactly the kinds that these options ask for
    return GetIndexTree().GetKinds() == DBIndexTree::GetKinds(options);
  }
  bool HasAggregates() const noexcept { return false; }

  // Anybody who may see a field may have an index added, as finds do. The rest is for those who may do everything.
  // 1: cancelled. 2055: the field can't have it. Others go on with their work, and wait only when they commit.
  DBError IndexAll(std::uint32_t options);  // these kinds afresh, and no others
  // The same on the threads of a group, which has the result.
  DBError IndexAll(std::uint32_t options, DBIndexDispatchQueueGroup* group, HBPosition* records = nullptr);
  DBError AddFlavor(std::uint32_t option);  // one kind more, unless it is there
  DBError DeleteIndex();
  DBError RecomputeStatistics();
  // The place of an entry among those of its kind, counted from 1. 101: there is none, and this is the place
  // of the next one, or the last.
  DBError GetEntryKeyOffset(DBIndexTree::IndexKind kind, HBAbstractKey const& entry, long long& offset) const;

  std::unique_ptr<DBCursor> MakeCursor() override;
  bool HasOwnOrder() const override { return true; }
  bool MoveRow(DBRow& row, std::int64_t count) override;
  DBError GetReadError() const;
  bool SeesAllRecords() const;
  void KeepVisible(DBAbstractRidList& rows) const;  // takes out those that the set's user may not see
  void CountVisible(DBIndexTree::IndexKind kind, std::int64_t& total, std::int64_t& unique) const;
  // The rows of an entry; empty when there is none, or nothing of it to be seen.
  std::unique_ptr<DBAbstractRidList> GetEntryRows(HBPosition const& entries, HBAbstractKey const& key) const;
  // The entry under which a row stands in the kind that it walks by. KNull: it isn't there.
  HBKey<255> GetEntryKey(DBRow const& row) const;

private:
  class Entry;
  DBIndexSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
             HBSerialKey<5> const& field);
  Entry& Open(HBPosition const& entries, HBAbstractKey const& key, char kind);

  HBSerialKey<5> const mField;
  std::unique_ptr<Entry> mEntry;  // that was looked at last
};

}  // namespace Velmar
