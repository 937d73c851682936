#pragma once

#include "DBKeys.h"

namespace Velmar {

constexpr HBKey<2> KIncarnationID(0xFD);  // below a record or a saved file: see DBFile::GetIncarnationID

// Where a file has a record.
inline HBKey<30> RowKey(HBAbstractKey const& table, std::uint64_t row) {
  HBKey<30> path;
  path.Concat(table, KItems, HBSerialKey<9>(row));
  return path;
}

}  // namespace Velmar
