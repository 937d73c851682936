#include "vaultine/remote/HostedCopy.h"

#include <algorithm>

#include "DBIndexTree.h"
#include "DBRidList.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/remote/HostedPlaces.h"
#include "vaultine/remote/HostedTurns.h"
#include "vaultine/schema/RowKey.h"

namespace Velmar {

// Nobody misses meanwhile what is only about to come anew.
bool HostedCopy::FollowSchema(std::optional<std::uint32_t> edits) {
  Edit const edit(*this);
  std::uint64_t const told = mTold;
  bool const isOld = !edits || !HasEdits(*edits);  // another thread may have brought them meanwhile
  Error const error = isOld ? RefreshPlaces() : Error();
  if (error != 0) mHost.Lost(error);
  if (isOld) {
    mFile.TouchRights();
    mFile.TouchRecordStamp();
    if (error == 0) mFollowed = told;
  }
  return isOld;
}

void HostedCopy::FollowRights() {
  std::vector<HBSerialKey<5>> tables;
  {
    std::lock_guard const lock(mMutex);
    for (auto& [table, known] : mTables) {
      ++known.news;  // records that are coming along may lack something that he may see by now
      if (known.isKeptBack) tables.push_back(table);
    }
  }
  for (HBSerialKey<5> const& table : tables) ForgetRows(table, {});
}

// From the moment when records or an index of theirs leave the copy until the list is right. Whoever goes by the list meanwhile doesn't
// know which others there are between his records, and who walks through the index finds nothing.
class HostedCopy::Following {
public:
  Following(HostedCopy& copy, HBSerialKey<5> const& table) : mCopy(copy), mTable(table) {
    std::lock_guard const lock(mCopy.mMutex);
    ++mCopy.mTables[mTable].following;
  }
  ~Following() {
    std::lock_guard const lock(mCopy.mMutex);
    Table& known = mCopy.mTables[mTable];
    --known.following;
    ++known.news;
    ++mCopy.mChanges;
  }
  Following(Following const&) = delete;
  Following& operator=(Following const&) = delete;

private:
  HostedCopy& mCopy;
  HBSerialKey<5> const mTable;
};

void HostedCopy::Forget(Place const& place) {
  std::optional<Following> following;
  if (IsBaseTableKey(place)) following.emplace(*this, HBSerialKey<5>(TakeFirst(place, 1)));
  std::unique_lock lock(mMutex);
  WaitForTurn(lock, [](bool mayBegin) { return mayBegin; });
  if (auto const moving = mMoving.find(place); moving != mMoving.end()) moving->second.isOutdated = true;
  if (mThere.erase(place) == 0) return;
  mMoving[place] = {};
  lock.unlock();
  {
    FileLock const alone(&mFile);
    HBPosition(&mFile, KNull).Delete(place);
    if (!IsDefinition(place)) DBIndexTree::CountDrop();  // for whoever is reading it
  }
  lock.lock();
  mMoving.erase(place);
  mChanged.notify_all();
}

void HostedCopy::ForgetIndex(HBSerialKey<5> const& table, HBSerialKey<5> const& field) {
  Place place = PathOf(table, KIndex);
  place.Append(field);
  Forget(place);
}

// Changes of any record may have changed them.
void HostedCopy::ForgetIndexes(HBSerialKey<5> const& table) {
  Place const indexes = PathOf(table, KIndex);
  std::vector<Place> places;
  {
    std::lock_guard const lock(mMutex);
    std::erase_if(mAsked, [&](auto const& asked) { return asked.first.Contains(indexes); });
    for (auto at = mThere.upper_bound(indexes); at != mThere.end() && at->first.Contains(indexes); ++at)
      places.push_back(at->first);
    for (auto const& [place, moving] : mMoving) {
      if (place.Contains(indexes) && place.SubKeyCount() > 2) places.push_back(place);
    }
  }
  for (Place const& place : places) Forget(place);
  Place members = PathOf(table, KLibrary);
  members.Append(KIndex);
  Forget(members);
}

// Ascending rows; none: all.
void HostedCopy::ForgetRows(HBSerialKey<5> const& table, std::vector<std::uint64_t> rows) {
  bool const areAll = rows.empty();
  std::list<MovingRows>::iterator moving;
  {
    std::unique_lock lock(mMutex);
    std::uint64_t const last = areAll ? kLastRow : rows.back();
    WaitForTurn(lock, [&](bool mayBegin) {
      return mayBegin && !IsMoving(table, areAll ? 0 : rows.front(), last, true);
    });
    Table& known = mTables[table];
    ++known.news;
    ++mChanges;
    for (MovingRows& coming : mMovingRows) {
      if (!(coming.table == table)) continue;
      coming.isAllOutdated = coming.isAllOutdated || areAll;
      for (std::uint64_t const row : rows) {
        if (row >= coming.first && row <= coming.last) coming.outdated.insert(row);
      }
    }
    if (areAll) {
      known.held.Clear();
    } else {
      std::erase_if(rows, [&](std::uint64_t row) { return !known.held.Remove(row); });
      if (rows.empty()) return;
    }
    std::uint64_t const first = areAll ? 0 : rows.front();
    // Whoever has locked one and wants it gone, too, waits until it is: he would read it as it was.
    mMovingRows.push_front({table, first, areAll ? kLastRow : rows.back(), true});
    moving = mMovingRows.begin();
  }
  HBPosition root(&mFile, KNull);
  if (areAll) {  // the way to them stays, for whoever is reading them
    OnlyLooking const looking;
    FileLock const alone(&mFile);
    bool const exists = root.NodeExists(PathOf(table, KItems));
    root.Delete(PathOf(table, KItems));
    if (exists) HBPosition().SetAnchor(root, PathOf(table, KItems));
  }
  for (std::uint64_t const row : rows) root.Delete(RowKey(table, row));
  std::lock_guard const lock(mMutex);
  CountArrival();  // before a newer one can come, for those who have read some ahead
  mMovingRows.erase(moving);
  mChanged.notify_all();
}

// All sessions of this process hear of it as of each other. A record leaves before the list tells of it: so nobody takes one that
// is still to come for missing.
void HostedCopy::FollowRows(HBSerialKey<5> const& table, DBNotifyLists const& news, std::uint64_t number) {
  if (Error const error = TryToFollowRows(table, news, number); error != 0) mHost.Lost(error);
}

Error HostedCopy::TryToFollowRows(HBSerialKey<5> const& table, DBNotifyLists const& news,
                                  std::uint64_t number) {
  DBNotifyLists all = news;
  Following const following(*this, table);
  // Ranges that are full also tell of rows between them, to which nothing has happened.
  bool const areAll = news.truncated || news.allChanged || news.created.IsFull() || news.deleted.IsFull() ||
                      news.others.IsFull();
  std::uint64_t const told = mTold;
  Error error;
  if (areAll) {
    ForgetRows(table, {});
    error = RefreshList(table, all);
    if (error == 0 && HasList(table) && mFile.GetMasterRecList(table).IsClear()) {
      Edit const edit(*this);  // nobody brings the next record meanwhile
      if (mFile.GetMasterRecList(table).IsClear()) HBPosition(&mFile, KNull).Delete(PathOf(table, KItems));
    }
  } else {
    std::set<std::uint64_t> all;
    for (DBRowRanges const* const ranges : {&news.created, &news.changed, &news.deleted, &news.others})
      ranges->ForEachRow([&](HBSerialKey<9> const& row) { all.insert(row.GetValue()); });
    if (all.empty()) return 0;
    Rows rows;
    rows.told = number;
    rows.all.assign(all.begin(), all.end());
    news.created.ForEachRow([&](HBSerialKey<9> const& row) { rows.created.push_back(row.GetValue()); });
    news.deleted.ForEachRow([&](HBSerialKey<9> const& row) { rows.deleted.push_back(row.GetValue()); });
    ForgetRows(table, rows.all);
    if (!ChangeList(table, rows, number)) return 0;
  }
  ForgetIndexes(table);
  // Also when his list can't come now: the next comparison takes for known what is in ours by then.
  DBTableChanges& changes = mFile.GetTableChanges(table);
  changes.Add(0, all);
  changes.CountCommit();
  mFile.TouchRecordStamp();
  if (!areAll || error != 0) return error;
  std::lock_guard const lock(mMutex);
  std::uint64_t& followed = mTables[table].followed;
  followed = std::max(followed, told);
  return 0;
}

bool HostedCopy::HasFollowed(HBSerialKey<5> const& table, std::uint64_t told) {
  std::lock_guard const lock(mMutex);
  return told <= mTables[table].followed;
}

void HostedCopy::FollowOwn(HBSerialKey<5> const& table, Rows const& rows, std::uint64_t number) {
  if (rows.all.empty()) return;
  Following const following(*this, table);
  ForgetRows(table, rows.all);
  ChangeList(table, rows, number);
  ForgetIndexes(table);
  mFile.GetTableChanges(table).CountCommit();
  mFile.TouchRecordStamp();
  {
    std::lock_guard const lock(mMutex);
    if (rows.created.empty() || mTables[table].asked < number) return;
  }
  // The list was compared with the host's meanwhile, perhaps because others have deleted them already: that isn't told again.
  // Others who are storing something meanwhile needn't do the same because of this: it would never end.
  DBNotifyLists differences;
  Error error = RefreshList(table, differences, false);
  if (error == 0) error = TryToFollowRows(table, differences);
  if (error != 0) mHost.Lost(error);
}

// News of several calls may overtake each other. But no record has the number of one that is gone, unless the next host has begun with
// nothing and gives it out anew. False: a former host has told them, and they came too late.
bool HostedCopy::ChangeList(HBSerialKey<5> const& table, Rows const& rows, std::uint64_t number) {
  DBRidList* const list = HasList(table) ? &mFile.GetMasterRecList(table) : nullptr;
  if (list) list->Grab();
  std::vector<std::uint64_t> created = rows.created;
  std::unique_lock lock(mMutex);
  bool const isOfThisHost = number > mToldBefore;
  if (isOfThisHost) {
    Table& known = mTables[table];
    for (std::uint64_t const row : rows.deleted) known.gone.Add(row, row);
    if (rows.told <= known.listed) created.clear();  // some may have gone since, and nobody has told which
    std::erase_if(created, [&](std::uint64_t row) { return known.gone.FindEnd(row) != 0; });
    if (known.isRefreshed && rows.told > known.asked)
      known.come.insert(known.come.end(), created.begin(), created.end());
  }
  lock.unlock();
  if (list && isOfThisHost) {
    if (!created.empty()) list->Add(created);
    for (std::uint64_t const row : rows.deleted) list->Remove(HBSerialKey<9>(row));
  }
  if (list) list->Release();
  return isOfThisHost;
}

// Whether the list of all records is here; one that is coming has them all when it is.
bool HostedCopy::HasList(HBSerialKey<5> const& table) {
  Place const place = PathOf(table, KMasterList);
  std::unique_lock lock(mMutex);
  if (mMoving.contains(place)) LeaveOwn();
  mChanged.wait(lock, [&] { return !mMoving.contains(place); });
  return mThere.contains(place);
}

}  // namespace Velmar
