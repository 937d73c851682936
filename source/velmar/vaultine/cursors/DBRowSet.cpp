#include "DBRowSet.h"

#include <algorithm>

#include "DBCursor.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBTableProxy.h"

namespace Velmar {

// The node of a set, in the temporary file or wherever it was saved:
//   03  the row on which its user stands, as a key
//   05  its rows     02  their order, 1 byte     0A  by what they are sorted     FF  nothing: it has all rows

namespace {

constexpr HBKey<2> kDefaultRow(0x03);
std::atomic<std::uint32_t> sLastUnique{0};
std::mutex sNextKeyMutex;

// The next number that no set below the node has.
void AppendNextKey(HBFile* file, HBKey<30>& path) {
  std::lock_guard const lock(sNextKeyMutex);
  HBPosition sets;
  sets.SetAnchor(file, path);
  HBSerialKey<5> last = KBegin;
  sets.Get(KSerNum, last, 6);
  do last.IncrementSerialKey(1);
  while (sets.NodeExists(last));
  sets.Put(KSerNum, last);
  path.Append(last);
}

}  // namespace

DBRowSet::DBRowSet(DBFileUser& fileUser, HBSerialKey<5> const& table, DBTableProxy& proxy,
                   HBAbstractKey const& key, RowSetKeyType type)
    : mStatus(proxy.GetStatus()),
      mOwner(fileUser.weak_from_this().lock()),
      mTableOwner(proxy.GetFileUser().weak_from_this().lock()),
      mFileUser(fileUser),
      mTable(table),
      mProxy(proxy),
      mKeyPath(key) {
  if (mStatus != 0) return;
  if (type == kNextKey) AppendNextKey(fileUser.GetTempFile(), mKeyPath);
  if (type == kUniqueKey) {
    std::uint32_t const number = sLastUnique.fetch_add(1, std::memory_order_relaxed) + 1;
    unsigned char const bytes[] = {0xFF, static_cast<unsigned char>(number >> 16),
                                   static_cast<unsigned char>(number >> 8),
                                   static_cast<unsigned char>(number)};
    mKeyPath.Append(bytes, sizeof bytes);
  }
  SetupPosition();
}

DBRowSet::~DBRowSet() = default;

void DBRowSet::SetupPosition() { mPosition.SetAnchor(mFileUser.GetTempFile(), mKeyPath); }
DBAbstractRidList& DBRowSet::GetRowIdList() const { return mProxy.GetMasterRecList(); }

void DBRowSet::AddRow(DBRow const& row) { GetRowIdList().Add(row.GetKey()); }

// NOT BUILT YET: sorted sets. The others have their rows in the order of their ids.
void DBRowSet::AddRow(DBRow const& row, DBRow const& /*place*/) {
  AddRow(row);
  ResetCursorOffsets();
}

bool DBRowSet::HasAnyRowData() {
  std::unique_ptr<DBCursor> const cursor = MakeCursor();
  while (cursor->GetNext()) {
    if (!cursor->IsEmpty()) return true;
  }
  return false;
}

HBSerialKey<9> DBRowSet::GetDefaultRowKey() const {
  HBSerialKey<9> row;
  HBPosition position(mPosition);
  return position.Get(kDefaultRow, row, 10) == HBPosition::kNoNode ? HBSerialKey<9>(KUnknown) : row;
}

void DBRowSet::SetDefaultRowKey(HBSerialKey<9> const& row) { mPosition.Put(kDefaultRow, row); }

bool DBRowSet::RemoveRow(DBRow const& row) {
  bool const was = GetRowIdList().Remove(row.GetKey());
  ResetCursorOffsets(row.GetOffset());
  return was;
}

void DBRowSet::SetRowOrder(RowOrder order) {
  mOrder = order;
  mPosition.PutSwapped(KStatus, static_cast<std::uint8_t>(order));
}

// --- Stored sets -------------------------------------------------------------------------------------------

void DBRowSet::FlushToDisk() { GetRowIdList().Flush(false); }

void DBRowSet::SaveSet(HBPosition& position, HBAbstractKey const& key) {
  if (mStatus != 0) {
    position.Delete(key);
    return;
  }
  FlushToDisk();
  position.CopyFrom(mPosition, KNull, key, 0, nullptr);
}

void DBRowSet::LoadSet(HBPosition const& position, HBAbstractKey const& key, bool resetOrder) {
  if (mStatus != 0) return;
  HBPosition(mFileUser.GetTempFile(), KNull).CopyFrom(position, key, mKeyPath, 0, nullptr);
  SetupPosition();
  std::uint8_t order = kUnsorted;
  if (resetOrder) {
    mPosition.Delete(KSortOrder);
    mPosition.Delete(KSorted);
  } else {
    mPosition.GetSwapped(KStatus, order);
  }
  mSortSpec = DBSortSpec();
  if (order != kUnsorted) mSortSpec.Read(mPosition, KSortOrder);
  SetRowOrder(static_cast<RowOrder>(order));
  ResetCursorOffsets();
}

void DBRowSet::FilterRows() { ResetCursorOffsets(); }

// --- Cursors -----------------------------------------------------------------------------------------------

void DBRowSet::AddCursor(DBCursor& cursor) {
  std::lock_guard const lock(mCursorsMutex);
  mCursors.push_back(&cursor);
}

void DBRowSet::RemoveCursor(DBCursor& cursor) {
  std::lock_guard const lock(mCursorsMutex);
  std::erase(mCursors, &cursor);
}

void DBRowSet::ResetCursorOffsets(std::int64_t behind) {
  std::lock_guard const lock(mCursorsMutex);
  ++mRowChanges;
  for (DBCursor* const cursor : mCursors) cursor->ResetOffset(behind);
}

}  // namespace Velmar
