/*
 * Tells which records of a find's table have to be tested again because others changed something
 * while the find went on. The constructor lays out ways from the find's table to the tables with
 * criteria and gives their tables readers of change notices. GetChanges empties these readers
 * through ReadNews, and FollowBack carries the changed rows along each way to the find's table. A
 * find that only compares records gets no way, so nothing is reported for it.
 */
#include "vaultine/find/DBFindWatch.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBRidList.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Task.h"
#include "vaultine/find/DBJoin.h"

namespace Velmar {

DBFindWatch::DBFindWatch(DBFind const& find) : mFileUser(find.GetFileUser()) {
  // One of equal values that is looked at again would tell nothing of the other. A list of them is of one piece.
  if (find.OnlyComparesRecords()) return;
  HBSerialKey<5> const& table = find.GetFindTableKey();
  for (auto const& request : find.GetRequests()) {
    for (DBFindSubRow const& related : request->GetRelatedSubRows()) {
      std::vector<HBSerialKey<5>> tables;
      if (find.GetIsLocalFind() ||
          !mFileUser.GetTableAliasCatalog().GetRelatedTableList(table, related.GetFindTableKey(), tables))
        continue;
      Watch(tables);
    }
  }
  // Without related criteria to follow, the find's table is watched alone; otherwise it stands
  // first in each way already.
  if (mWays.empty()) Watch({table});
}

void DBFindWatch::Watch(std::vector<HBSerialKey<5>> const& tables) {
  // Ways are told apart by their last table, so several requests with criteria in one table share
  // a way.
  bool const isKnown = std::any_of(mWays.begin(), mWays.end(),
                                   [&](Way const& way) { return way.back().key == tables.back(); });
  if (isKnown) return;
  Way& way = mWays.emplace_back();
  for (HBSerialKey<5> const& key : tables) {
    DBTableProxy& proxy = mFileUser.GetTableProxy(key);
    DBFileUser const& owner = proxy.GetFileUser();
    DBFile* const file = owner.GetMainFile();
    if (file && file->GetHost() && DBHostMoment::sBegin && !mHosted.contains(file))
      mHosted.emplace(file, DBHostMoment::sBegin(owner, {}, false));
    Table& table = way.emplace_back(Table{key, nullptr, nullptr});
    if (file && IsBaseTableKey(proxy.GetTableKey()))
      table.changes = std::make_unique<DBTableChanges::Reader>(file->GetTableChanges(proxy.GetTableKey()),
                                                               owner.GetSessionID());
  }
}

// Adds to what earlier passes have left in table.rows; null there means that no news has come for
// this table.
bool DBFindWatch::ReadNews(Way& way) const {
  bool hasAny = false;
  for (Table& table : way) {
    if (!table.changes || !table.changes->HasNews()) continue;
    DBNotifyLists news;
    table.changes->Read(news);
    if (news.IsEmpty()) continue;
    hasAny = true;
    if (!table.rows) table.rows = std::make_unique<DBTempRidList>(mFileUser);
    if (news.allChanged || news.truncated)
      table.rows->OrRids(mFileUser.GetTableProxy(table.key).GetMasterRecList());
    for (DBRowRanges const* const changed : {&news.created, &news.changed, &news.deleted, &news.others}) {
      changed->ForEachRange([&](std::uint64_t first, std::uint64_t last) {
        // Both ends belong to the range: 5 to 7 are 3 rows.
        table.rows->AddRange(HBSerialKey<9>(first), static_cast<std::int64_t>(last - first + 1));
      });
    }
  }
  return hasAny;
}

// From table to table: what is related to changed records now. Where that isn't the same both ways, FindBack takes longer and misses none.
void DBFindWatch::FollowBack(Way& way, DBAbstractRidList& rows) const {
  Task task(kFollowingRelations, Task::kCancellable, 0, 0);
  task.Begin();
  DBTempRidList changed(mFileUser);
  // With tables A, B, C and a change in C, its rows are taken first, followed to B, joined by B's
  // own changes, and followed to A. At the last table `changed` is still clear, so way[i + 1]
  // isn't read there.
  for (std::size_t i = way.size(); i-- > 0;) {
    if (!changed.IsClear()) {
      DBTempRidList related(mFileUser);
      HBSerialKey<5> const& from = way[i + 1].key;
      HBSerialKey<5> const& to = way[i].key;
      static_cast<void>(DBJoin::LeadsBack(mFileUser, to, from)
                            ? DBJoin::FindAll(mFileUser, from, to, changed, related)
                            : DBJoin::FindBack(mFileUser, from, to, changed, related, task, nullptr));
      changed.Take(related);
    }
    if (way[i].rows) changed.OrRids(*way[i].rows);
  }
  rows.OrRids(changed);
}

bool DBFindWatch::GetChanges(DBAbstractRidList& rows, DBAbstractRidList& found, bool andFound) {
  constexpr int kMost = 10;  // where somebody commits all the time
  bool hasAny = false;
  for (auto const& [file, moment] : mHosted) static_cast<void>(moment->End());
  for (Way& way : mWays) {
    // They may move on while they are followed.
    for (int i = 0; i < kMost && ReadNews(way); ++i) {
      hasAny = true;
      // The rows of earlier passes are still there and are followed again, by the relations as
      // they are now.
      FollowBack(way, rows);
    }
    bool const hasRelated =
        std::any_of(way.begin() + 1, way.end(), [](Table const& table) { return table.rows != nullptr; });
    if (hasRelated && andFound) rows.OrRids(found);
    // The next call starts from nothing; rows left here would be reported again and keep
    // hasRelated true.
    for (Table& table : way) table.rows.reset();
  }
  return hasAny;
}

}  // namespace Velmar
