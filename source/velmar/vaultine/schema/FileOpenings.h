#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <set>
#include <string_view>
#include <vector>

#include "DBFile.h"
#include "HBPosition.h"
#include "vaultine/schema/RowKey.h"

namespace Velmar {

// The last openings of a file in which somebody has made records, with the last number that each of their tables had given out before. Who has
// lost his host knows those until then. What an opening that he doesn't know has made since has nothing to do with records that he has found under
// the same numbers: the host was killed before he had stored them, or an older copy has taken the file's place.
class FileOpenings {
public:
  using Names = std::set<std::uint64_t>;  // see DBFile::GetIncarnationID
  static constexpr std::uint64_t kAll = UINT64_MAX;

  // Amid the change that stores the first number of an opening.
  static void Note(DBFile& file, HBAbstractKey const& table, std::uint64_t last) {
    HBSerialKey<9> const opening(file.GetIncarnationID());
    HBPosition openings;
    openings.SetAnchor(&file, GetPath());
    std::vector<HBKey<10>> former;
    openings.VisitChildren(
        [&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) { former.emplace_back(key); });
    if (former.size() >= kMost && !openings.NodeExists(opening)) openings.Delete(former.front());
    HBKey<15> path;
    path.Concat(opening, table);
    openings.Put(path, HBSerialKey<9>(last));
  }
  // What was read of a file does as well.
  explicit FileOpenings(HBPosition const& root) {
    HBPosition openings;
    if (!openings.GetAnchor(root, GetPath())) return;
    for (HBKey<255> opening; openings.GetNext(opening) != HBPosition::kNoNode;) {
      HBPosition tables;
      if (!opening.IsValidSerialKey() || !tables.GetAnchor(openings, opening)) continue;
      Tables& before = mAll[opening.GetSerialKeyValue()];
      HBKey<10> last(KNull);
      for (HBKey<255> table; tables.GetNext(table, last) != HBPosition::kNoNode;) {
        if (table.IsValidSerialKey() && last.IsValidSerialKey())
          before.emplace(table, last.GetSerialKeyValue());
      }
    }
  }
  // For a copy that is compared with its host.
  static void Follow(HBPosition const& now, HBFile& copy) {
    HBPosition(&copy, KNull).CopyFrom(now, GetPath(), GetPath(), 0, nullptr);
  }
  static Names GetNames(HBPosition const& root) { return ReadNames(root, GetPath()); }
  // For who keeps numbers of records beyond this opening, by a copy of these below his own node.
  static void Keep(DBFile const& file, HBPosition const& own) {
    Names names = GetNames(HBPosition(&file, KNull));
    names.insert(file.GetIncarnationID());
    if (names == ReadNames(own, KIncarnationID)) return;
    HBPosition kept;
    HBPosition(own).Delete(KIncarnationID);
    kept.SetAnchor(own, KIncarnationID);
    for (std::uint64_t const name : names) kept.Put(HBSerialKey<9>(name), nullptr, 0);
  }
  static Names GetKept(HBPosition const& own) { return ReadNames(own, KIncarnationID); }
  // Up to this number a table's records are those that somebody has seen who knows these openings.
  std::uint64_t FindLast(HBSerialKey<5> const& table, Names const& known) const {
    // Nobody lacks the first ones before the file has forgotten some, and an earlier one may then be new: the clock has been set back.
    bool const lacksFirst = known.size() >= kMost;
    std::uint64_t last = kAll;
    for (auto const& [opening, tables] : mAll) {
      bool const isForgotten = lacksFirst && opening < *known.begin();
      auto const before = tables.find(table);
      if (before != tables.end() && !isForgotten && !known.contains(opening))
        last = std::min(last, before->second);
    }
    return last;
  }

  // Each has seen one that the other lacks, of those that both still know of.
  static bool HaveParted(Names const& one, Names const& other) {
    auto const hasOwn = [](Names const& its, Names const& others) {
      return !others.empty() && std::any_of(its.lower_bound(*others.begin()), its.end(),
                                            [&](std::uint64_t name) { return !others.contains(name); });
    };
    return hasOwn(one, other) && hasOwn(other, one);
  }

private:
  static constexpr std::uint32_t kMost = 16;
  using Tables = std::map<HBSerialKey<5>, std::uint64_t>;
  static HBKey<5> GetPath() {
    HBKey<5> path;
    path.Concat(KStatus, HBKey<2>(0xF7));
    return path;
  }
  static Names ReadNames(HBPosition const& root, HBAbstractKey const& path) {
    Names names;
    HBPosition openings;
    if (!openings.GetAnchor(root, path)) return names;
    openings.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
      if (key.IsValidSerialKey()) names.insert(key.GetSerialKeyValue());
    });
    return names;
  }
  std::map<std::uint64_t, Tables> mAll;
};

}  // namespace Velmar
