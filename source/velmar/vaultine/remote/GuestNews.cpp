#include "vaultine/remote/GuestNews.h"

#include <algorithm>
#include <utility>

#include "DBFile.h"
#include "DBKeys.h"
#include "DBNotifications.h"
#include "HBPosition.h"
#include "vaultine/remote/GuestIndex.h"

namespace Velmar {

GuestNews::GuestNews(DBFile& file)
    : mFile(file),
      mSeenEdits(GuestIndex::CountEdits()),
      mSeenSchema(file.GetSettledSchemaVersion()),
      mSeenRights(file.GetRightsVersion()) {}

bool GuestNews::HasMoreToRead() const {
  return mHasLess && (mAreRightsOther || mSeenEdits != GuestIndex::CountEdits());
}

void GuestNews::Follow(HBAbstractKey const& place) {
  HBKey<255> table(KNull);
  place.Extract(table, 1);
  if (place.SubKeyCount() < 2 || !IsBaseTableKey(table) || table == KUnknown) return;
  HBSerialKey<5> const key(table);
  {
    std::lock_guard const lock(mMutex);
    if (mTables.contains(key)) return;
  }
  // What is kept for tables that anybody has made up would fill the memory.
  if (!HBPosition(&mFile, KNull).NodeExists(key)) return;
  std::lock_guard const lock(mMutex);
  auto reader = std::make_unique<DBTableChanges::Reader>(mFile.GetTableChanges(key), kNobody);
  mTables.try_emplace(key, std::move(reader));  // whole, or not at all
}

void GuestNews::NoteRead(HBSerialKey<5> const& table, std::span<HBKey<30> const> rows) {
  constexpr std::size_t kMost = 4096;
  std::lock_guard const lock(mMutex);
  if (!mTables.contains(table)) return;
  Read& read = mRead[table];
  for (HBKey<30> const& row : rows) {
    if (row.IsValidSerialKey()) read.rows.push_back(HBSerialKey<9>(row).GetValue());
  }
  if (read.rows.size() < 2 * kMost) return;
  std::size_t const old = read.rows.size() - kMost;
  read.rows.erase(read.rows.begin(), read.rows.begin() + static_cast<std::ptrdiff_t>(old));
  read.forgotten += old;
}

std::vector<std::uint64_t> GuestNews::GetRead(HBSerialKey<5> const& table, std::uint64_t& seen) {
  std::lock_guard const lock(mMutex);
  Read const& read = mRead[table];
  std::uint64_t const first = std::max(seen, read.forgotten) - read.forgotten;
  seen = read.forgotten + read.rows.size();
  return {read.rows.begin() + static_cast<std::ptrdiff_t>(first), read.rows.end()};
}

void GuestNews::NoteHiddenRecords(HBSerialKey<5> const& table) {
  NoteKeptBack();
  std::lock_guard const lock(mMutex);
  mHiding.insert(table);
}

void GuestNews::NoteOtherUser(bool hasOtherRights) noexcept {
  (hasOtherRights ? mAreRightsOther : mIsUserOther) = true;
}

void GuestNews::Take(Tell const& tell) {
  bool const hasMore = HasMoreToRead();
  if (hasMore) {
    mSeenEdits = GuestIndex::CountEdits();
    mAreRightsOther = false;
  }
  bool const isOther = mIsUserOther.exchange(false);
  std::lock_guard const lock(mMutex);
  std::uint32_t const schema =
      mFile.GetSchemaVersion() & ~1u;  // an edit that is under way is told when it has ended
  std::uint32_t const rights = mFile.GetRightsVersion();
  if (schema != mSeenSchema || rights != mSeenRights || hasMore) {
    mSeenSchema = schema;
    mSeenRights = rights;
    tell(DBNotifications::kAllCatalogs, KNull);
  }
  if (isOther) {
    for (HBSerialKey<5> const& table : mHiding) tell(DBNotifications::kTableData, table);
  }
  for (auto const& [table, changes] : mTables) {
    if (changes->HasNews()) TakeTable(*changes, table, tell);
  }
}

bool GuestNews::HasAny() {
  if (HasMoreToRead() || mIsUserOther) return true;
  std::lock_guard const lock(mMutex);
  return mFile.GetSchemaVersion() != mSeenSchema || mFile.GetRightsVersion() != mSeenRights ||
         std::any_of(mTables.begin(), mTables.end(),
                     [](auto const& table) { return table.second->HasNews(); });
}

bool GuestNews::HasDefinitions() {
  std::uint32_t const schema = mFile.GetSettledSchemaVersion();
  std::lock_guard const lock(mMutex);
  return schema != mSeenSchema;
}

// Each record has a message of its own. Of many he hears that any may have changed.
void GuestNews::TakeTable(DBTableChanges::Reader& changes, HBSerialKey<5> const& table, Tell const& tell) {
  constexpr std::uint64_t kMost = 500;
  DBNotifyLists news;
  changes.Read(news);
  std::uint64_t count = 0;
  for (DBRowRanges const* const rows : {&news.created, &news.changed, &news.deleted})
    rows->ForEachRange([&](std::uint64_t first, std::uint64_t last) { count += last - first + 1; });
  if (news.truncated || news.allChanged || count > kMost) return tell(DBNotifications::kTableData, table);
  auto const tellRows = [&](DBRowRanges const& rows, std::uint32_t flag) {
    rows.ForEachRow([&](HBSerialKey<9> const& row) {
      HBKey<30> key;
      key.Concat(table, KItems, row);
      tell(flag | DBNotifications::kRecord, key);
    });
  };
  tellRows(news.created, DBNotifications::kCreated);
  tellRows(news.changed, DBNotifications::kChanged);
  tellRows(news.deleted, DBNotifications::kDeleted);
}

}  // namespace Velmar
