#pragma once

#include "DBDataType.h"

namespace Velmar {

constexpr bool IsDateOrTime(DBDataType type) noexcept {
  return type == kDataDate || type == kDataTime || type == kDataTimeStamp;
}

}  // namespace Velmar
