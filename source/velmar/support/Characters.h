#pragma once

#include "support/Unicode.h"

namespace Velmar {

// Whether a character, which may have several units, begins or ends at this place of the text.
inline bool IsBetweenCharacters(std::u16string_view text, std::size_t at) noexcept {
  return at == 0 || at >= text.size() || Unicode::IsComplexGraphemeBreak(text[at - 1], text[at]);
}

inline bool IsLetter(char16_t c) noexcept {
  Unicode::Category const category = Unicode::GetCategory(c);
  return (category >= Unicode::kUpperCase && category <= Unicode::kTitleCase) ||
         category == Unicode::kModifierLetter || category == Unicode::kOtherLetter;
}

}  // namespace Velmar
