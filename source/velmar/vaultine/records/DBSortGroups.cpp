#include <algorithm>
#include <numeric>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRowSet.h"
#include "DBSession.h"
#include "DBSortTree.h"
#include "DBTableProxy.h"
#include "support/Task.h"
#include "vaultine/records/DBSummary.h"

namespace Velmar {

// Groups that stand in the order of a summary's values. The rows are sorted by their fields first: so all groups are known, and
// each lies in one piece. Then they change places, from the first field to the last, within the groups around them.

namespace {

struct Group {
  std::int64_t first;    // its place
  std::uint32_t parent;  // of the groups one level up
  HBKey<105> key;        // of the summary's value
};

HBKey<105> MakeKey(DBCursor& row, DBSortSpec::Entry const& entry, std::uint16_t level) {
  DBFieldSpec const& spec = entry.GetSummarySpec();
  DBField const field(row.GetAliasFileUser().GetTableProxy(spec.GetTableKey()).GetFieldCatalog(),
                      spec.GetFieldKey());
  DBTempDataPtr value;
  auto const* const record = dynamic_cast<DBRecordCursor const*>(&row);
  if (!record || DBSummary::GetData(*value, *record, spec, field, level) != 0 || value->GetAsNumber().IsNaN())
    return DBMetaTree::KInvalidEntry;
  return DBFixPtKey(value->GetAsNumber(), entry.GetSortOrder() == DBSortSpec::Entry::kDescending);
}

}  // namespace

bool DBSortTree::HasSummary(DBSortSpec::Entry const& entry) noexcept {
  return !(entry.GetSummarySpec().GetTableKey() == KUnknown);
}

DBError DBSortTree::SortGroups(DBSortSpec const& spec, Task& task) {
  std::lock_guard const lock(mMutex);
  int lowest = 1;
  while (lowest <= mLevels && !HasSummary(spec.GetEntryByLevel(static_cast<std::uint16_t>(lowest)))) ++lowest;
  if (lowest > mLevels || mBlocks.empty()) return 0;

  std::vector<std::vector<Group>> groups(static_cast<std::size_t>(mLevels) + 2);  // by level
  groups.back().push_back({1, 0, KNull});                                         // all rows
  std::unique_ptr<DBCursor> const cursor = mRows.MakeCursor();
  Entry entry;
  for (std::int64_t place = 1; place != 0 && GetEntry(place, entry); place = GetNextGroup(place, lowest)) {
    if (!task.Continue()) return task.GetError();
    cursor->Set(HBSerialKey<9>(entry.row));
    for (int level = std::min<int>(entry.level, mLevels); level >= lowest; --level) {
      auto const at = static_cast<std::size_t>(level);
      DBSortSpec::Entry const& by = spec.GetEntryByLevel(static_cast<std::uint16_t>(level));
      groups[at].push_back(
          {place, static_cast<std::uint32_t>(groups[at + 1].size() - 1),
           HasSummary(by) ? MakeKey(*cursor, by, static_cast<std::uint16_t>(level)) : HBKey<105>(KNull)});
    }
    if (!mRows.GetFileUser().GetSession().GetSummariesEnabled()) return kErrorCancelled;
  }

  std::vector<std::uint32_t> order{0};
  for (auto level = static_cast<std::size_t>(mLevels); level >= static_cast<std::size_t>(lowest); --level) {
    std::vector<std::uint32_t> places(order.size());
    for (std::uint32_t i = 0; i < order.size(); ++i) places[order[i]] = i;
    std::vector<Group> const& all = groups[level];
    order.resize(all.size());
    std::iota(order.begin(), order.end(), 0);
    std::stable_sort(order.begin(), order.end(), [&](std::uint32_t a, std::uint32_t b) {
      if (all[a].parent != all[b].parent) return places[all[a].parent] < places[all[b].parent];
      return all[a].key.Compare(all[b].key) < 0;
    });
  }
  MoveGroups(
      order, [&](std::uint32_t group) { return groups[static_cast<std::size_t>(lowest)][group].first; },
      [&](std::uint32_t a, std::uint32_t b) {
        // The most significant level in which two groups differ.
        auto level = static_cast<std::size_t>(lowest);
        while (groups[level][a].parent != groups[level][b].parent) {
          a = groups[level][a].parent;
          b = groups[level][b].parent;
          ++level;
        }
        return static_cast<std::uint8_t>(level);
      });
  mHasKeyOrder = false;
  return 0;
}

// Writes the order anew, behind the blocks of the former one.
template <class First, class LevelBetween>
void DBSortTree::MoveGroups(std::vector<std::uint32_t> const& order, First const& first,
                            LevelBetween const& levelBetween) {
  std::int64_t const end = FirstOf(mBlocks.size()) + 1;
  std::vector<std::int64_t> const firsts = mFirst;
  std::size_t const formerBlocks = mBlocks.size();
  std::vector<Entry> entries;
  for (std::size_t i = 0; i < order.size(); ++i) {
    std::int64_t place = first(order[i]);
    std::int64_t const behind = order[i] + 1 < order.size() ? first(order[i] + 1) : end;
    std::uint8_t const level = i == 0 ? 0xFF : levelBetween(order[i - 1], order[i]);
    auto block =
        static_cast<std::size_t>(std::lower_bound(firsts.begin(), firsts.end(), place) - firsts.begin()) - 1;
    for (bool isFirst = true; place < behind; ++place, isFirst = false) {
      if (place > firsts[block + 1]) ++block;
      entries.push_back(Load(block)[static_cast<std::size_t>(place - 1 - firsts[block])]);
      if (isFirst) entries.back().level = level;
      if (entries.size() < kMostEntries) continue;
      Append(entries);
      entries.clear();
    }
  }
  if (!entries.empty()) Append(entries);
  Store();
  for (std::size_t i = 0; i < formerBlocks; ++i) mNode.Delete(HBSerialKey<5>(mBlocks[i].id));
  mBlocks.erase(mBlocks.begin(), mBlocks.begin() + static_cast<std::ptrdiff_t>(formerBlocks));
  mFirst.clear();
  mLoaded = ~std::size_t{0};
}

}  // namespace Velmar
