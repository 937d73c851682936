#pragma once

#include <cstdint>

namespace Velmar {

// The kinds of values. The numbers stand in files.
enum DBDataType : std::uint32_t {
  kDataNone = 0,
  kDataText = 1,
  kDataNumber = 2,
  kDataDate = 3,
  kDataTime = 4,
  kDataTimeStamp = 5,
  kDataContainer = 6,
  kDataBoolean = 7,  // what logical operators give; in all else a number
};

constexpr bool IsNumberType(DBDataType type) noexcept { return type == kDataNumber || type == kDataBoolean; }
constexpr bool IsDateTimeType(DBDataType type) noexcept {
  return type >= kDataDate && type <= kDataTimeStamp;
}

}  // namespace Velmar
