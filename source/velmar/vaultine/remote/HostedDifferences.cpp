#include "vaultine/remote/HostedCopy.h"

#include <algorithm>
#include <set>
#include <vector>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBRidList.h"
#include "vaultine/remote/HostedPlaces.h"
#include "vaultine/remote/HostedTurns.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/schema/FileOpenings.h"

namespace Velmar {

namespace {

// All of it, which may be a single value.
std::string ReadPlace(HBPosition from, HBAbstractKey const& place) {
  constexpr std::size_t kMost = 64 << 20;
  unsigned char value[4096];
  BlobProxy blob(value, sizeof value);
  HBPosition::NodeState const state = from.Get(place, blob, true);
  std::string all(1, static_cast<char>(state));
  if (state == HBPosition::kLeafNode) all.append(reinterpret_cast<char const*>(value), blob.GetPosition());
  if (state == HBPosition::kBranchNode) from.ReadTree(place, all, kMost);
  return all;
}

// Of a large place most is as it was. To compare all of its nodes one by one takes seconds.
void CopyOthers(HBPosition from, HBPosition to, HBAbstractKey const& place) {
  HBPosition source;
  HBPosition target;
  if (!source.GetAnchor(from, place) || !target.GetAnchor(to, place)) {
    to.CopyFrom(from, place, 0, nullptr);
    return;
  }
  std::set<HBKey<255>> nodes;
  for (HBPosition walk : {source, target}) {
    walk.GetBegin();
    for (HBKey<255> key; walk.GetNext(key) != HBPosition::kNoNode;) nodes.insert(key);
  }
  for (HBKey<255> const& key : nodes) {
    if (ReadPlace(source, key) != ReadPlace(target, key)) CopyOthers(source, target, key);
  }
}

bool AreFields(HBAbstractKey const& place) {
  HBKey<255> second(KNull);
  if (IsBaseTableKey(place) && place.SubKeyCount() == 2) place.Extract(second, 2);
  return second == KCatalog;
}

// The numbers that they give out, and what their last edit has left to do, change at the host without an edit.
HBKey<10> GetEdits(HBPosition from, HBAbstractKey const& fields) {
  HBKey<30> path(fields);
  HBKey<10> count(KNull);
  path.Append(KIndex, KModCount);
  from.Get(path, count);
  return count;
}

// The calculations whose results lie in the records by now, in ascending order.
std::vector<HBKey<10>> FindStoredResults(HBPosition const& root, HBAbstractKey const& place) {
  std::vector<HBKey<10>> found;
  HBKey<30> items(place);
  HBKey<30> deferred(place);
  items.Append(KItems);
  deferred.Append(KIndex, KDeferred);
  HBPosition fields;
  HBPosition list;
  bool const hasDeferred = list.GetAnchor(root, deferred);
  if (!fields.GetAnchor(root, items)) return found;
  for (HBKey<255> key; fields.GetNext(key) != HBPosition::kNoNode;) {
    HBPosition node;
    DBField::FieldDefinition field;
    std::uint32_t operations = 0;
    if (!node.GetAnchor(fields, key) || !field.Read(node) || field.fieldType != DBField::kCalculation ||
        (field.options & (DBField::kUnstored | DBField::kGlobal)))
      continue;
    if (hasDeferred) list.GetSwapped(key, operations);
    if (!(operations & DBFieldCatalog::kEvaluateDependents)) found.emplace_back(key);
  }
  return found;
}

}  // namespace

// The host tells of all that changes from the first reading of a table on, so nothing falls between.
Error HostedCopy::CompareWithHost(bool keepsRecords, FindLast const& findLast) {
  if (Error const error = RefreshPlaces(); error != 0) return error;
  std::vector<std::pair<HBSerialKey<5>, bool>> tables;  // true: nothing is left of its records to compare
  {
    std::lock_guard const lock(mMutex);
    if (!keepsRecords) mToldBefore = mTold;
    // Whoever has looked for a list while there was no host has an empty one.
    for (HBSerialKey<5> const& table : mFile.GetTablesWithList())
      mThere.try_emplace(PathOf(table, KMasterList), CountArrivals());
    for (auto const& [place, arrival] : mThere) {  // there may be no more of a table than its fields
      if (IsBaseTableKey(place) && place.SubKeyCount() > 1)
        mTables.try_emplace(HBSerialKey<5>(TakeFirst(place, 1)));
    }
    for (auto& [table, known] : mTables) {
      tables.emplace_back(table, !keepsRecords || known.isKeptBack);
      if (!keepsRecords) known.gone.Clear();
    }
  }
  for (auto const& [table, haveGone] : tables) {
    DBNotifyLists differences;
    differences.allChanged = haveGone;
    DBTempRidList former;
    if (findLast && HasList(table)) former.Copy(mFile.GetMasterRecList(table));
    Error error;
    if (keepsRecords) error = RefreshList(table, differences);
    if (error != 0) return error;
    Error const compared = haveGone ? Error() : CompareRecords(table, differences);
    // Even if he is lost again: the next comparison finds the new ones in the list, and takes them for known.
    error = TryToFollowRows(table, differences);
    if (compared != 0) return compared;
    if (error != 0 && error != kErrorAccessDenied) return error;  // all is compared with the next host
    ForgetIndexes(table);
    TellOfForgotten(table);
    mFile.GetTableChanges(table).CountCommit();  // lists of values may have come without any record
    if (keepsRecords) continue;
    if (findLast) FollowLoss(table, former, findLast(table));
    // What the former host had besides is gone for now: this one may give the same numbers to its next records.
    std::lock_guard const lock(mMutex);
    mTables[table].gone.Clear();
  }
  return 0;
}

// They had left the copy for their new results, and can't be compared any more. Somebody may still show them as they were.
void HostedCopy::TellOfForgotten(HBSerialKey<5> const& table) {
  {
    std::lock_guard const lock(mMutex);
    if (!std::exchange(mTables[table].hasForgotten, false)) return;
  }
  DBNotifyLists all;
  all.allChanged = true;
  mFile.GetTableChanges(table).Add(0, all);
}

// A host that was killed, or that has an older copy by now, lacks the last of those that there were. He gives their numbers to others, or has
// done so behind the record `same`.
void HostedCopy::FollowLoss(HBSerialKey<5> const& table, DBAbstractRidList& former, std::uint64_t same) {
  HBSerialKey<9> end;
  if (!DBRidListIter(former).GetLastRid(end)) return;
  DBTempRidList lost;
  DBTempRidList left;
  left.AndRids(former, mFile.GetMasterRecList(table));
  auto const findBehind = [&](std::uint64_t row) {
    lost.Clear();
    if (row < end.GetValue())
      lost.AddRange(HBSerialKey<9>(row + 1), static_cast<std::int64_t>(end.GetValue() - row));
  };
  findBehind(same);
  left.PruneRids(lost);
  HBSerialKey<9> last(std::uint64_t{0});
  DBRidListIter(left).GetLastRid(last);
  findBehind(last.GetValue());
  lost.AndRids(former);
  if (lost.IsClear()) return;
  DBNotifyLists news;
  news.replaced.Add(last.GetValue() + 1, end.GetValue());
  mFile.GetTableChanges(table).Add(0, news);
  mFile.GetTableFacts(table).NoteLoss(mFile.GetIncarnationID(), {lost.GetCount(), last.GetValue()});
}

// What catalogs keep. What of it is other at the host comes into its place in one change. Indexes and containers go, since they may
// be large. The caller has begun an edit.
Error HostedCopy::RefreshPlaces() {
  std::uint32_t const edits = mHost.CountEdits();
  std::vector<Place> places;
  std::vector<Place> large;
  {
    std::lock_guard const lock(mMutex);
    for (auto const& [place, arrival] : mThere) {
      if (Locate(place).kind != Where::kPlace || IsRecordList(place)) continue;
      (IsDefinition(place) ? places : large).push_back(place);
    }
  }
  for (Place const& place : large) Forget(place);
  std::vector<Place> gone;
  std::list<std::pair<Place, HBTempPosition>> others;
  for (Place const& place : places) {
    HBTempPosition& now =
        others.emplace_back(std::piecewise_construct, std::tuple(place), std::tuple()).second;
    HBPosition::NodeState state = HBPosition::kNoNode;
    Error const error = mHost.Download(place, now, state, false);
    bool const isHeldBack = error == kErrorLockConflict || error == kErrorAccessDenied;
    if (error == 0 && place == KStatus) FileOpenings::Follow(now, mFile);  // no definition depends on them
    // No table gets its number again. To ask for all that there have ever been would take longer with each of them.
    if (error == 0 && state == HBPosition::kNoNode && IsBaseTableKey(place)) gone.push_back(place);
    if (isHeldBack && !(place == KStatus)) {
      // Whoever wants it waits until it has changed, or asks once somebody is logged in again.
      gone.push_back(place);
    } else if (error != 0 && !isHeldBack) {
      return error;  // all stays as it was, and is compared with the next host
    } else if (isHeldBack || ReadPlace(HBPosition(&mFile, KNull), place) == ReadPlace(now, place)) {
      others.pop_back();  // openings can't wait for what the file says of itself, and so that stays
    }
  }
  FollowRights();
  // Records that are here lack the results of calculations that have been stored since they came.
  for (auto const& [place, now] : others) {
    if (!AreFields(place)) continue;
    std::vector<HBKey<10>> const before = FindStoredResults(HBPosition(&mFile, KNull), place);
    std::vector<HBKey<10>> const after = FindStoredResults(now, place);
    if (std::includes(before.begin(), before.end(), after.begin(), after.end())) continue;
    HBSerialKey<5> const table(TakeFirst(place, 1));
    {
      std::lock_guard const lock(mMutex);
      mTables[table].hasForgotten = true;
    }
    ForgetRows(table, {});
    mFile.GetTableFacts(table).NoteResults(mFile.TouchRecordStamp());
  }
  {
    // Whoever looks for one from here on brings it again. So nothing may be read before it has left the tree, too.
    std::lock_guard const lock(mMutex);
    for (Place const& place : gone) mThere.erase(place);
  }
  if (!others.empty()) {
    DBFile::SchemaChange const change(&mFile);
    HBPosition root(&mFile, KNull);
    for (auto const& [place, now] : others) CopyOthers(now, root, place);
  }
  for (auto& [place, now] : others) {
    if (!now.IsValid(true)) return kErrorReadWrite;  // a full disk has closed the file in which it lay
  }
  mSeenEdits = edits;
  return 0;
}

// Accounts and the like come in several places. Amid an edit nobody else brings newer ones, which this would take back.
Error HostedCopy::RefreshCatalog(HBAbstractKey const& path) {
  Edit const edit(*this);
  Place const whole = Locate(path).place;
  std::vector<Place> places;
  {
    std::lock_guard const lock(mMutex);
    for (auto at = mThere.lower_bound(whole); at != mThere.end() && at->first.Contains(whole); ++at) {
      if (Locate(at->first).kind == Where::kPlace && IsDefinition(at->first)) places.push_back(at->first);
    }
  }
  HBPosition root(&mFile, KNull);
  std::list<std::pair<Place, HBTempPosition>> others;
  for (Place const& place : places) {
    HBTempPosition& now =
        others.emplace_back(std::piecewise_construct, std::tuple(place), std::tuple()).second;
    HBPosition::NodeState state = HBPosition::kNoNode;
    if (Error const error = mHost.Download(place, now, state, true); error != 0) return error;
    if (!now.IsValid(true)) return kErrorReadWrite;
    bool const areFields = AreFields(place) && state != HBPosition::kNoNode;
    if (areFields ? GetEdits(root, place) == GetEdits(now, place)
                  : ReadPlace(root, place) == ReadPlace(now, place)) {
      others.pop_back();
    } else if (areFields || state == HBPosition::kNoNode) {  // it is gone, or kept from him by now
      return kErrorLockConflict;
    }
  }
  if (others.empty()) return 0;
  DBFile::SchemaChange const change(&mFile);
  for (auto const& [place, now] : others) CopyOthers(now, root, place);
  return 0;
}

// Others keep the list itself: so it gets what it lacks and loses what is gone.
Error HostedCopy::RefreshList(HBSerialKey<5> const& table, DBNotifyLists& differences, bool followsNews) {
  Place const place = PathOf(table, KMasterList);
  std::uint64_t const told = mTold;
  if (!HasList(table)) {  // one that comes later has all that
    std::lock_guard const lock(mMutex);
    mTables[table].asked = mTables[table].listed = told;
    return 0;
  }
  DBRidList& all = mFile.GetMasterRecList(table);
  {
    std::unique_lock lock(mMutex);
    WaitForTurn(lock, [&](bool mayBegin) { return mayBegin && !mMoving.contains(place); });
    mMoving[place] = {};
    mTables[table].isRefreshed = true;
    mTables[table].come.clear();  // of a comparison that was left
    if (followsNews) mTables[table].asked = mTold;
  }
  OwnWork const work;
  HBTempPosition now;
  HBPosition::NodeState state = HBPosition::kNoNode;
  Error error =
      AskForPlace([&](bool evenIfLocked) { return mHost.Download(place, now, state, evenIfLocked); });
  if (HasLeft(place)) return RefreshList(table, differences, followsNews);
  if (error == 0) {
    DBRidList fresh(now, place);
    DBTempRidList gone;
    DBTempRidList come;
    HBSerialKey<9> row;
    all.Grab();
    gone.DiffRids(all, fresh);
    come.DiffRids(fresh, all);
    if (!now.IsValid(true)) {  // by a list that can't be read any more all records are gone
      gone.Clear();
      come.Clear();
      error = kErrorReadWrite;
    }
    {
      std::lock_guard const lock(mMutex);
      Table& known = mTables[table];
      if (error == 0) known.listed = known.asked;
      for (std::uint64_t const newer : known.come) gone.Remove(HBSerialKey<9>(newer));
      for (DBRidListIter each(gone); each.NextRid(row);) known.gone.Add(row.GetValue(), row.GetValue());
      for (DBRidListIter each(come); each.NextRid(row);) {
        if (known.gone.FindEnd(row.GetValue()) != 0) come.Remove(row);
      }
    }
    all.PruneRids(gone);
    all.OrRids(come);
    all.Release();
    for (DBRidListIter each(gone); each.NextRid(row);) differences.Add(row.GetValue(), row.GetValue(), 0x400);
    for (DBRidListIter each(come); each.NextRid(row);) differences.Add(row.GetValue(), row.GetValue(), 0x100);
  }
  std::lock_guard const lock(mMutex);
  mTables[table].isRefreshed = false;
  mTables[table].come.clear();
  mMoving.erase(place);
  mChanged.notify_all();
  return error;
}

// By the counts of their changes.
Error HostedCopy::CompareRecords(HBSerialKey<5> const& table, DBNotifyLists& differences) {
  OnlyLooking const looking;
  Place const items = PathOf(table, KItems);
  HBPosition records;
  if (!records.GetAnchor(&mFile, items)) return 0;
  HBTempPosition counts;
  HBPosition wanted;
  wanted.SetAnchor(counts, items);
  HBPosition reader(records);  // whoever reads a node goes there
  HBKey<255> row;
  bool isEmpty = true;
  for (records.GetBegin(); records.GetNext(row) != HBPosition::kNoNode; isEmpty = false) {
    HBKey<255> path(row);
    path.Append(KModCount);
    HBKey<10> count(KNull);
    reader.Get(path, count);
    wanted.Put(row, count);
  }
  if (isEmpty) return 0;
  HBTempPosition changed;
  if (Error const error = mHost.CompareCounts(counts, changed); error != 0) return error;
  HBPosition different;
  different.GetAnchor(changed, items);
  while (different.GetNext(row) != HBPosition::kNoNode)
    differences.Add(row.GetSerialKeyValue(), row.GetSerialKeyValue(), 0x200);
  return changed.IsValid(true) ? Error() : Error(kErrorReadWrite);
}

}  // namespace Velmar
