#pragma once

#include <cstddef>
#include <string_view>

#include "support/Locale.h"

namespace Velmar {

// Writes the sort key of a text in a language; see Collation.cpp for its bytes. `length` holds the room (at most
// 253) and then the bytes written. False when the key was cut short. Level 1 leaves out the accents.
bool MakeCollationKey(Locale::Type type, char16_t const* text, std::size_t count, unsigned char* out, unsigned char& length,
                      int level) noexcept;

// The sign of the order of the uncut keys.
int CompareCollation(Locale::Type type, std::u16string_view a, std::u16string_view b);

// How many units of the text `b` matches `a` on the first level of weights; whole characters at both ends.
bool MatchesCollation(Locale::Type type, std::u16string_view text, std::u16string_view pattern, std::size_t& matched);

}  // namespace Velmar
