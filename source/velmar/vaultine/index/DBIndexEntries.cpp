/*
 * Copies stretches of an index into vectors of entries, key bytes and rows, and lets the caller
 * look at them after the file has been let go. SetRange, Find and FindEach drop what was read
 * before and set up a new walk. Next and SkipTo move within the copy and turn to Read when it is
 * used up. Take does the copying, and the functions for rows go back to the index where the copied
 * list falls short.
 */
#include "vaultine/index/DBIndexEntries.h"

#include <bit>

#include "DBBitmap.h"
#include "DBRidList.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPosAhead.h"
#include "vaultine/index/KeyBytes.h"

namespace Velmar {

namespace {

// Words are big-endian, with the lowest row in their last bit; a row by itself has none.
void AppendRows(std::vector<std::uint64_t>& rows, HBAbstractKey const& key, unsigned char const* words,
                std::uint32_t length) {
  if (!DBBitmap::IsRowKey(key)) return;
  std::uint64_t const first = key.GetSerialKeyValue();
  if (length == 0) rows.push_back(first);
  // The bytes 00 00 00 04 00 00 01 00 with first 0 give row 2, from bit 2 of the first word, and
  // row 40, from bit 8 of the word at byte 4: 0 + 4 * 8 + 8. Bytes at the end that don't fill a
  // word are passed over.
  for (std::uint32_t at = 0; at + 4 <= length; at += 4) {
    // Clearing the lowest set bit each time brings the rows out in ascending order.
    for (std::uint32_t bits = GetBig32(words + at); bits != 0; bits &= bits - 1)
      rows.push_back(first + at * 8 + static_cast<std::uint32_t>(std::countr_zero(bits)));
  }
}

}  // namespace

void DBIndexEntries::Forget() noexcept {
  mEntries.clear();
  mKeys.clear();
  mRows.clear();
  mAt = 0;
}

void DBIndexEntries::SetRange(End const& low, End const& high, bool forward) {
  End const& from = forward ? low : high;
  End const& to = forward ? high : low;
  mFrom = from.key;
  mHasFrom = from.isIncluded;
  mTo = to.key;
  mHasTo = to.isIncluded;
  mIsForward = forward;
  mHasBegun = false;
  // Crossed ends make an empty range, while equal ones still hold one key if both are included.
  mIsDone = low.key.Compare(high.key) > 0;
  mAtOnce = kFirstAtOnce;
  Forget();
}

bool DBIndexEntries::Next() {
  // The sum also wraps the SIZE_MAX that FindEach leaves to 0, so that ++mAt lands on the first
  // entry.
  if (mAt + 1 < mEntries.size()) {
    ++mAt;
    return true;
  }
  return Read();
}

// An entry already at or behind the key stays current, so a call need not move the walk.
bool DBIndexEntries::SkipTo(HBAbstractKey const& key) {
  while (mAt < mEntries.size() && CompareOnWay(GetKey(), key) < 0) ++mAt;
  if (mAt < mEntries.size()) return true;
  // If the key equals mFrom, mHasFrom stays as it is, so that an excluded end remains excluded.
  if (CompareOnWay(mFrom, key) < 0) {
    mFrom = key;
    mHasFrom = true;
    mHasBegun = false;
    mAtOnce = kFirstAtOnce;
  }
  return Read();
}

bool DBIndexEntries::Find(HBAbstractKey const& key) {
  Forget();
  // Read gives up at once then, so Next answers false after the one entry.
  mIsDone = true;
  if (!mIndex.IsValid(true)) return false;
  FileShare const share(mIndex.GetFilePtr());
  HPosInfo walker(mIndex.GetSlot(), HPosInfo::Access::kReadPages);
  if (!walker.FindKey(key)) return false;
  Take(walker);
  return true;
}

void DBIndexEntries::FindEach(std::span<std::string const> keys) {
  Forget();
  mIsDone = true;
  if (!mIndex.IsValid(true)) return;
  auto const keyAt = [&](std::size_t i) { return KeyOf<225>(keys[i]); };
  FileShare const share(mIndex.GetFilePtr());
  HPosAhead walker(mIndex.GetSlot());
  walker.FindEach(keys.size(), keyAt, [&](HSlotPos) {
    Take(walker);
    return true;
  });
  mAt = SIZE_MAX;  // Next begins with the first one
}

bool DBIndexEntries::Read() {
  Forget();
  if (mIsDone || !mIndex.IsValid(true)) return false;
  FileShare const share(mIndex.GetFilePtr());
  HPosInfo walker(mIndex.GetSlot(), HPosInfo::Access::kReadPages);
  auto const step = [&] { return mIsForward ? walker.NextSlot() : walker.PrevSlot(); };
  bool isThere = !mHasBegun && walker.FindKey(mFrom) && mHasFrom;
  if (!isThere) isThere = step();
  mHasBegun = true;
  for (; isThere && mEntries.size() < mAtOnce; isThere = step()) {
    int const place = CompareOnWay(walker.GetCurrentKey(), mTo);
    if (place > 0 || (place == 0 && !mHasTo)) break;
    Take(walker);
    if (mEntries.size() == mAtOnce) {
      // The batch size grows from 16 to 64, 256 and at last 512 entries.
      mAtOnce = std::min(mAtOnce * 4, kMostAtOnce);
      return true;  // the next one begins behind this
    }
  }
  // The index or the range has ended. What this batch holds is still handed out, and the next Read
  // answers false before it opens anything.
  mIsDone = true;
  return !mEntries.empty();
}

void DBIndexEntries::Take(HPosInfo const& walker) {
  unsigned char const* const raw = walker.GetCurrentKey().GetKeyString();
  // Entries hold offsets instead of pointers, since both vectors may move as they grow. The key
  // keeps its length byte in front, from which GetKey makes it again.
  Entry entry{static_cast<std::uint32_t>(mKeys.size()), static_cast<std::uint32_t>(mRows.size()), 0, false};
  mKeys.insert(mKeys.end(), raw, raw + raw[0] + 1);
  bool const isWhole = walker.VisitChildren([&](HNode const& node) {
    HBSerialKey<9> key;
    if (node.KeyLength() > 8) return true;
    key.Set(node.KeyBytes(), static_cast<std::int32_t>(node.KeyLength()));
    AppendRows(mRows, key, node.Data(), node.DataLength());
    // The limit is checked after a node's rows are in, so an entry can hold more than kMostRows.
    return mRows.size() - entry.firstRow <= kMostRows;
  });
  entry.rowCount = static_cast<std::uint32_t>(mRows.size()) - entry.firstRow;
  entry.hasAllRows = isWhole;
  mEntries.push_back(entry);
}

// --- Rows --------------------------------------------------------------------------------------------------

bool DBIndexEntries::ReadRows(std::vector<std::uint64_t>& rows, HBPosition const& index,
                              HBAbstractKey const& key, std::size_t most) {
  // The limit counts from what the caller already has. After false, some of the new rows are left
  // in the vector, and the caller has to cut them off or drop it.
  std::size_t const end = rows.size() + most;
  HBPosition entry;
  if (!entry.GetAnchor(index, key)) return true;
  entry.VisitChildren([&](HBAbstractKey const& row, HBPosition::NodeState, std::string_view words) {
    if (rows.size() > end) return;
    AppendRows(rows, row, reinterpret_cast<unsigned char const*>(words.data()),
               static_cast<std::uint32_t>(words.size()));
  });
  return rows.size() <= end;
}

bool DBIndexEntries::ReadRows(std::vector<std::uint64_t>& rows, std::size_t most) const {
  // Only a list that was read whole and fits is copied from memory; others are read from the index
  // as it is now.
  if (!HasAllRows() || GetRows().size() > most) return ReadRows(rows, mIndex, GetKey(), most);
  rows.insert(rows.end(), GetRows().begin(), GetRows().end());
  return true;
}

std::int64_t DBIndexEntries::CountRows() const {
  if (HasAllRows()) return mEntries[mAt].rowCount;
  DBRidList rows(false);
  return rows.Initialize(mIndex, GetKey(), false) ? rows.GetCount() : 0;
}

void DBIndexEntries::UniteRowsWith(DBAbstractRidList& rows, HBPosition const& index,
                                   HBAbstractKey const& key) {
  DBRidList all(false);
  if (all.Initialize(index, key, false)) rows.OrRids(all);
}

void DBIndexEntries::AddRowsTo(DBAbstractRidList& rows, HBPosition const& index, HBAbstractKey const& key) {
  std::vector<std::uint64_t> few;
  few.reserve(kMostRows);
  // Up to 4096 rows are added together. At 4097 the vector is dropped and the entry united
  // instead, so no half-read list gets into the result.
  ReadRows(few, index, key, kLongList) ? rows.Add(few) : UniteRowsWith(rows, index, key);
}

// Half of SIZE_MAX is no real limit, and it keeps the sum in ReadRows from overflowing.
void DBIndexEntries::AppendRowsTo(std::vector<std::uint64_t>& rows) const { ReadRows(rows, SIZE_MAX / 2); }

}  // namespace Velmar
