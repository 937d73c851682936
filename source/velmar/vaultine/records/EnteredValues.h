#pragma once

#include "DBField.h"

namespace Velmar {

// Whether the engine may have entered the value at a guest, where its user may not: in a new record, or with a change of one.
inline bool IsEnteredByEngine(DBField const& field, bool isNew) {
  constexpr std::uint32_t kAlways = DBField::kEnterCalculation | DBField::kLookup;
  constexpr std::uint32_t kInNewRecords = DBField::kEnterVariable | DBField::kEnterSerial |
                                          DBField::kEnterConstant | DBField::kEnterLastVisited |
                                          DBField::kEnterSerialOnCommit;
  bool const isOfModification =
      field.HasOptions(DBField::kEnterVariable) && field.GetEntryVariable() >= DBField::kModificationDate;
  return field.GetFieldType() == DBField::kCalculation || field.HasAnyOfOptions(kAlways) ||
         isOfModification || (isNew && field.HasAnyOfOptions(kInNewRecords));
}

}  // namespace Velmar
