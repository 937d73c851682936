#pragma once

#include "DBField.h"

namespace Velmar {

// Whether the engine may have entered the value at a guest, where its user may not.
inline bool IsEnteredByEngine(DBField const& field) {
  constexpr std::uint32_t kEnters =
      DBField::kEnterVariable | DBField::kEnterSerial | DBField::kEnterConstant | DBField::kEnterCalculation |
      DBField::kEnterLastVisited | DBField::kEnterSerialOnCommit | DBField::kLookup;
  return field.GetFieldType() == DBField::kCalculation || field.HasAnyOfOptions(kEnters);
}

}  // namespace Velmar
