#pragma once

#include <cstdint>

#include "DBKeys.h"
#include "DBRidList.h"
#include "HBKey.h"

namespace Velmar {

// The places of a hosted file, each of which comes and goes as one, and what they are to its copy here.
struct Where {
  enum Kind {
    kNowhere,    // not the host's
    kContainer,  // of places
    kTable,
    kRecords,
    kRecord,
    kPlace
  } kind = kNowhere;
  HBKey<30> place = KNull;
  HBSerialKey<5> table = KUnknown;  // of records
  std::uint64_t row = 0;
};

// How much comes at once: of a table each record, each index and each container by itself, all else of it in pieces that belong
// together. What is told of accounts before a login is a piece of its own.
Where Locate(HBAbstractKey const& path);

HBKey<30> TakeFirst(HBAbstractKey const& path, int count);
HBKey<30> PathOf(HBSerialKey<5> const& table, HBAbstractKey const& second);
bool IsRecordList(HBAbstractKey const& place);
bool IsIndex(HBAbstractKey const& place);
bool IsDefinition(HBAbstractKey const& place);  // of what catalogs keep, rather than of records

constexpr std::uint64_t kLastRow = DBBitmap::kEndRow - 1;

}  // namespace Velmar
