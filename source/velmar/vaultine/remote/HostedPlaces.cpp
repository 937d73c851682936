#include "vaultine/remote/HostedPlaces.h"

#include <algorithm>

namespace Velmar {

namespace {

bool HasItems(HBAbstractKey const& path, int at) {
  HBKey<255> part(KNull);
  if (path.SubKeyCount() >= at) path.Extract(part, at);
  return part == KItems;
}

}  // namespace

HBKey<30> TakeFirst(HBAbstractKey const& path, int count) {
  HBKey<30> first(KNull);
  HBKey<255> part;
  for (int i = 1; i <= count; ++i) {
    path.Extract(part, i);
    first.Append(part);
  }
  return first;
}

Where Locate(HBAbstractKey const& path) {
  Where where;
  HBKey<255> first;
  HBKey<255> second(KNull);
  int const depth = path.SubKeyCount();
  if (depth == 0) return where;
  path.Extract(first, 1);
  if (first[2] == 0xFF) return where;  // temporary nodes
  bool const isTable = (IsBaseTableKey(first) || IsTempTableKey(first)) && !(first == KUnknown);
  if (depth > 1) path.Extract(second, 2);
  bool const areRecords = isTable && second == KItems;
  int const library = isTable ? 2 : 1;
  bool const isOfLibrary = (isTable ? second : first) == KLibrary;
  int const size = isOfLibrary ? library + 1 + HasItems(path, library + 1)
                   : isTable   ? 2 + (areRecords || second == KIndex)
                               : (first == KAccess ? 3 : 1);
  where.place = TakeFirst(path, std::min(size, depth));
  if (where.place == KNowhere) return {};  // longer than any that a sound host has
  if (isTable) where.table = HBSerialKey<5>(first);
  if (depth >= size) {
    where.kind = areRecords ? Where::kRecord : Where::kPlace;
  } else {
    where.kind = isTable && depth == 1 ? Where::kTable : areRecords ? Where::kRecords : Where::kContainer;
  }
  if (where.kind == Where::kRecord) {
    HBKey<255> row;
    path.Extract(row, 3);
    where.row = row.GetSerialKeyValue();
  }
  return where;
}

HBKey<30> PathOf(HBSerialKey<5> const& table, HBAbstractKey const& second) {
  HBKey<30> path;
  path.Concat(table, second);
  return path;
}

bool IsRecordList(HBAbstractKey const& place) {
  HBKey<255> second(KNull);
  if (place.SubKeyCount() > 1) place.Extract(second, 2);
  return IsBaseTableKey(place) && second == KMasterList;
}

bool IsIndex(HBAbstractKey const& place) {
  HBKey<255> second(KNull);
  if (place.SubKeyCount() > 2) place.Extract(second, 2);
  return IsBaseTableKey(place) && second == KIndex;
}

bool IsDefinition(HBAbstractKey const& place) {
  HBKey<255> part(KNull);
  if (IsBaseTableKey(place)) {
    place.Extract(part, 2);
    return !(part == KMasterList || part == KIndex || part == KLibrary);
  }
  place.Extract(part, 1);
  return !(part == KLibrary);
}

}  // namespace Velmar
