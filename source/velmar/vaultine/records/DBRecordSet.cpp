/*
 * Keeps the sets of records that cursors go through: the set of all records of a table, and found
 * sets that hold a choice of them. A found set either follows the table's master list, marked by
 * mHasAll and a stored KAll node, or has a row list of its own; UseOwnList leads from the first
 * state to the second before single rows can go. Sets are registered with the table proxy, which
 * lets later callers share them by key. Stored sets carry the table's change count, by which
 * IsCurrent tells whether they need filtering.
 */
#include "DBRecordSet.h"

#include <atomic>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRecordCursor.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "vaultine/records/TransactionRecords.h"
#include "vaultine/rowlists/DBRidListView.h"
#include "vaultine/schema/FileOpenings.h"

namespace Velmar {

namespace {

// Tables of other files may have the same key, which the reference to their file then lengthens.
HBKey<30> SetKey(DBFileUser const& fileUser, HBSerialKey<5> const& table, DBTableProxy const& proxy,
                 HBAbstractKey const& name) {
  HBKey<15> place(proxy.GetTableKey());
  if (&proxy.GetFileUser() != &fileUser)
    place.Conjoin(DBTableAlias(fileUser.GetTableAliasCatalog(), table).GetBaseTableFileKey());
  HBKey<30> path;
  path.Concat(place, KList, name);
  return path;
}

}  // namespace

// --- All records -------------------------------------------------------------------------------------------

std::shared_ptr<DBRecordSet> DBRecordSet::Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                 DBError* error) {
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  // A bad status does not stop the making of the set, so callers who care have to pass error and
  // look at it.
  if (error) *error = proxy.GetStatus();
  HBKey<30> const key = SetKey(fileUser, table, proxy, KAll);
  auto set = std::dynamic_pointer_cast<DBRecordSet>(proxy.FindRowSet(fileUser, key, table));
  if (set) return set;
  set.reset(new DBRecordSet(fileUser, table, proxy, key, kGivenKey));
  proxy.AddRowSet(set);
  return set;
}

std::unique_ptr<DBCursor> DBRecordSet::MakeCursor() {
  // The set must already be held by a shared_ptr, as Create arranges, or shared_from_this throws.
  return std::make_unique<DBRecordCursor>(std::static_pointer_cast<DBRecordSet>(shared_from_this()));
}

void DBRecordSet::IncludeRow(HBSerialKey<9> const& row) {
  if (!IsMasterSet()) return;
  AppendToOrder(row);
  ResetCursorOffsets();
}

void DBRecordSet::PruneRow(HBSerialKey<9> const& row) {
  if (!IsMasterSet()) {
    if (row == KAll) {
      GetOwnRowIdList().Clear();
    } else if (!GetOwnRowIdList().Remove(row)) {
      // A row that was not in the set leaves the order and the cursors' offsets untouched.
      return;
    }
  }
  if (row == KAll) {
    RebuildOrderLater();
    ResetCursorOffsets();
  } else {
    ResetCursorOffsets(RemoveFromOrder(row));  // who stands on it goes on from there
  }
}

void DBRecordSet::IncludeRows(DBAbstractRidList& rows) {
  if (!IsMasterSet()) return;
  DBRidListIter added(rows);
  // The offsets are reset once after the loop, not for each row.
  for (HBSerialKey<9> row; added.NextRid(row);) AppendToOrder(row);
  ResetCursorOffsets();
}

void DBRecordSet::PruneRows(DBAbstractRidList& rows) {
  if (!IsMasterSet()) GetOwnRowIdList().PruneRids(rows);
  RemoveFromOrder(rows);
  ResetCursorOffsets();
}

// --- Found sets --------------------------------------------------------------------------------------------

DBResultSet::DBResultSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
                         HBAbstractKey const& key, RowSetKeyType type, DBRidList* rows)
    : DBRecordSet(fileUser, table, proxy, key, type),
      mOwnRows(rows ? nullptr : std::make_unique<DBRidList>(GetPosition(), KItems)),
      mRows(rows ? rows : mOwnRows.get()),
      mShownRows(std::make_unique<DBRidListView>(
          [this]() -> DBAbstractRidList& { return mHasAll ? GetTableProxy().GetMasterRecList() : *mRows; },
          [this]() -> DBAbstractRidList& {
            // The second function serves changes. A set of all records first copies the master
            // list, so that the change hits the copy and not the table's own list.
            if (mHasAll) {
              UseOwnList(true);
              ++mChoice;
            } else {
              NoteListChange();
            }
            return *mRows;
          })) {
  // A set that takes the name of another one has none of its choices.
  constexpr std::uint32_t kMostChoices = 1 << 12;
  // Sets without a stored count start 4096 apart, at 0, 4096, 8192 and so on, so their values of
  // mChoice stay distinct until one of them has changed that often.
  static std::atomic<std::uint32_t> sLast{0};
  if (rows || !GetPosition().GetSwapped(KDataModCount, mChoice))
    mChoice = sLast.fetch_add(kMostChoices, std::memory_order_relaxed);
}

std::shared_ptr<DBResultSet> DBResultSet::Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                 DBRidList& rows, DBError* error) {
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  if (error) *error = proxy.GetStatus();
  std::shared_ptr<DBResultSet> set(
      new DBResultSet(fileUser, table, proxy, SetKey(fileUser, table, proxy, KNull), kUniqueKey, &rows));
  proxy.AddRowSet(set);
  return set;
}

std::shared_ptr<DBResultSet> DBResultSet::Create(DBFileUser& fileUser, HBSerialKey<5> const& table,
                                                 HBSerialKey<5> const& name, bool hasAll, DBError* error) {
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  if (error) *error = proxy.GetStatus();
  HBKey<30> const key = SetKey(fileUser, table, proxy, name);
  bool const isNamed = !name.IsEmpty();
  std::shared_ptr<DBResultSet> set;
  // Only named sets can be found again; a set without a name is made anew at each call.
  if (isNamed) set = std::dynamic_pointer_cast<DBResultSet>(proxy.FindRowSet(fileUser, key));
  if (!set) {
    set.reset(new DBResultSet(fileUser, table, proxy, key, isNamed ? kGivenKey : kNextKey));
    if (set->GetStatus() == 0 && isNamed) {
      set->mHasAll = set->GetPosition().NodeExists(KAll);  // in the order that it had
    } else if (set->GetStatus() == 0 && hasAll) {
      set->IncludeAll(true);
    }
    proxy.AddRowSet(set);
    if (isNamed) set->LeaveReplacedRows();
  }
  // For a named set, hasAll adds no rows. It has a set that was stored at another change count
  // drop the records that are gone.
  if (hasAll && isNamed && set->GetStatus() == 0 && !set->IsCurrent()) set->FilterRows();
  return set;
}

DBResultSet::~DBResultSet() {
  if (GetStatus() != 0) return;
  if (mPersists) {
    FlushToDisk();
  } else if (mOwnRows) {
    mOwnRows->Clear();  // or else it would be written, only to be deleted
  }
  // The list has to go before its nodes are deleted, as it could otherwise still write below the
  // deleted path.
  mOwnRows.reset();
  if (!mPersists) HBPosition(GetFileUser().GetTempFile(), KNull).Delete(GetKeyPath());
}

DBAbstractRidList& DBResultSet::GetRowIdList() const { return *mShownRows; }
// While the set follows the table, its own list is the view, which copies the master list before a
// change. Otherwise callers get the list itself, past the view's NoteListChange.
DBAbstractRidList& DBResultSet::GetOwnRowIdList() const { return mHasAll ? *mShownRows : *mRows; }

// Ends following the table. With all rows the content stays the same, so mChoice does too; an
// emptied set is a new choice and counts up.
void DBResultSet::UseOwnList(bool withAllRows) {
  if (withAllRows) {
    mRows->Copy(GetTableProxy().GetMasterRecList());
  } else {
    mRows->Clear();
    ++mChoice;
  }
  mHasAll = false;
  // Without this, the stored set would be taken for one of all records when it is opened again.
  GetPosition().Delete(KAll);
  if (withAllRows) NoteListChange();  // it hears no more of what others make, nor of what is just leaving
}

// Starts at the cursor's row, or at the next one if it stands on none. A count of 3 adds three
// rows with two steps, and a count of zero or less adds none.
void DBResultSet::Include(DBRecordCursor const& cursor, std::int64_t count) {
  if (!mHasAll) {
    DBRecordCursor row(cursor);
    bool more = row.IsValidRowKey() || row.GetNext();
    while (more && count-- > 0) {
      AddRow(DBRow(row.GetRowKey()));
      more = count > 0 && row.GetNext();
    }
  }
  ResetCursorOffsets();
}

void DBResultSet::Exclude(DBRecordCursor const& cursor, std::int64_t count) {
  if (mHasAll) UseOwnList(true);
  DBRecordCursor row(cursor);
  bool more = row.IsValidRowKey() || row.GetNext();
  while (more && count-- > 0) {
    HBSerialKey<9> const excluded = row.GetRowKey();
    more = count > 0 && row.GetNext();  // while it still knows where it is
    RemoveRow(DBRow(excluded));
    // The removal shifts the rows behind it, so the offset reached by GetNext no longer holds.
    row.ResetOffset(0);
  }
  ResetCursorOffsets();
}

bool DBResultSet::RemoveRow(DBRow const& row) {
  // Removing a row that isn't in the set does not cost it its link to the table.
  if (mHasAll && HasRow(row.GetKey())) UseOwnList(true);
  return DBRecordSet::RemoveRow(row);
}

// With follow, the set shows later records of the table too; without, it keeps a copy of the
// master list as it is now. A set that already has all records keeps its order.
void DBResultSet::IncludeAll(bool follow) {
  if (!mHasAll) ClearOrder();
  if (!follow) {
    UseOwnList(true);
  } else if (!mHasAll) {
    mRows->Clear();
    mHasAll = true;
    GetPosition().Put(KAll, nullptr, 0);
  }
  ResetCursorOffsets();
}

void DBResultSet::ExcludeAll() {
  UseOwnList(false);
  ClearOrder();
}

void DBResultSet::Union(DBRecordSet& other) {
  if (!IsSameBaseTable(other)) return;
  // Nothing can be added to all records, so the order stays, but the set stops following the
  // table.
  if (mHasAll) return UseOwnList(true);
  if (other.IsMasterSet()) {
    UseOwnList(true);
  } else {
    mRows->OrRids(other.GetRowIdList());
  }
  ClearOrder();
}

void DBResultSet::Difference(DBRecordSet& other) {
  if (!IsSameBaseTable(other)) return;
  // Taken apart because the list would otherwise be pruned by itself while it is being read.
  if (&other == this) return ExcludeAll();
  if (mHasAll) UseOwnList(true);
  mRows->PruneRids(other.GetRowIdList());
  ClearOrder();
}

void DBResultSet::Intersection(DBRecordSet& other) {
  if (!IsSameBaseTable(other)) return;
  if (mHasAll) UseOwnList(true);
  if (&other != this) mRows->AndRids(other.GetRowIdList());
  ++mChoice;
  ClearOrder();
}

void DBResultSet::Inverse() {
  if (mHasAll) {
    UseOwnList(false);
  } else {
    // The rows to choose from are those of the master list, so an empty set becomes a copy of it.
    mRows->InvertRids(GetTableProxy().GetMasterRecList());
    ++mChoice;
  }
  ClearOrder();
}

void DBResultSet::Copy(DBRecordSet& other) {
  // Copying a set to itself must end here, since UseOwnList(false) would empty the list before it
  // is read.
  if (!IsSameBaseTable(other) || &other == this) return;
  if (other.IsMasterSet()) {
    IncludeAll(true);
  } else {
    other.FlushToDisk();
    UseOwnList(false);
    mRows->Copy(other.GetRowIdList());
  }
  // Comes last, because IncludeAll may clear the order.
  CopyOrder(other);
}

// --- Stored found sets -------------------------------------------------------------------------------------

// A set that was stored is as good as the table's count of changes then.
bool DBResultSet::IsCurrent() const {
  HBKey<15> path;
  path.Concat(KModified, GetTableProxy().GetTableKey());
  std::uint32_t count = 0;
  HBPosition position = const_cast<DBResultSet*>(this)->GetPosition();
  // A set without a stored count has nothing to compare and passes as current.
  return !position.GetSwapped(path, count) || count == GetTableProxy().GetChangeCount();
}

void DBResultSet::FlushToDisk() {
  mRows->Flush(false);
  HBKey<15> path;
  path.Concat(KModified, GetTableProxy().GetTableKey());
  // IsCurrent compares this count later, and the constructor takes up mChoice from the next line,
  // so a reopened set goes on with its own numbers.
  GetPosition().PutSwapped(path, GetTableProxy().GetChangeCount());
  GetPosition().PutSwapped(KDataModCount, mChoice);
  if (!GetTableProxy().IsForeignTable() && !GetPosition().NodeExists(KAlias))
    GetPosition().Put(KAlias, GetTableKey());
  if (DBFile const* const file = GetTableProxy().GetFileUser().GetMainFile();
      file && !GetTableProxy().HasOwnRecords())
    FileOpenings::Keep(*file, GetPosition());
}

// An older copy may have taken the file's place since it was stored.
void DBResultSet::LeaveReplacedRows() {
  DBFile const* const file = GetTableProxy().GetFileUser().GetMainFile();
  if (GetStatus() != 0 || mHasAll || !file) return;
  FileOpenings::Names const known = FileOpenings::GetKept(GetPosition());
  // If the set was stored with this very incarnation of the file, its rows still mean the same
  // records.
  if (known.empty() || known.contains(file->GetIncarnationID())) return;
  std::uint64_t const last =
      FileOpenings(HBPosition(file, KNull)).FindLast(GetTableProxy().GetTableKey(), known);
  // Rows up to the last common one stay: if that is 500, those from 501 on leave. kAll means that
  // none has to go.
  if (last != FileOpenings::kAll) LeaveRows(last + 1, FileOpenings::kAll);
}

void DBResultSet::LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder) {
  if (GetStatus() != 0) return;
  ++mChoice;
  // The list lets go of the old position before the base class loads new content, and is attached
  // again afterwards.
  mRows->Disassociate();
  DBRecordSet::LoadSet(position, key, resetOrder);
  mRows->Initialize(GetPosition(), KItems, true);
  mHasAll = GetPosition().NodeExists(KAll);
  FilterRows();  // the table's count of changes may have begun anew since
}

// Keeps the rows that the master list still has. A set that follows the table needs no such step,
// but the base class does its part for both.
void DBResultSet::FilterRows() {
  if (GetStatus() == 0 && !mHasAll) {
    for (DBHeldRows* const held : GetTableProxy().GetHeldRows()) PruneLaterSets(*held);
    mRows->AndRids(GetTableProxy().GetMasterRecList());
  }
  DBRecordSet::FilterRows();
}

}  // namespace Velmar
