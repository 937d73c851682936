#pragma once

#include <span>
#include <string_view>

#include "support/Locale.h"

namespace Velmar {

struct LanguageNames {
  std::u16string_view shortWeekdays[7];  // from Sunday
  std::u16string_view weekdays[7];
  std::u16string_view months[12];
};

// What each language's formats were when the table was made. Frozen, because weekday names stand in saved
// finds and fixed formats must not move with the system's updates.
struct LanguageRow {
  int type;
  std::u16string_view name;
  char16_t separators[6];  // decimal, grouping (0 when digits aren't grouped), list, date, time
  std::uint8_t dateOrder, flags, firstWeekday;
  std::u16string_view am, pm;
  LanguageNames names;
};

// kExact and kGeneral first, then by number.
std::span<LanguageRow const> GetLanguageTable() noexcept;

// The language of a code such as "de" or "zh_TW"; kNone when unknown.
Locale::Type GetTypeFromLanguageCode(std::string_view code) noexcept;

}  // namespace Velmar
