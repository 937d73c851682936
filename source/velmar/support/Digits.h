#pragma once

#include <charconv>
#include <cstdint>
#include <iterator>
#include <string>

#include "support/Unistring.h"

namespace Velmar {

// A whole number as -12, for machines: FixPt writes numbers for people.
template <class Number>
unistring ToDigits(Number number) {
  return unistring::FromASCII(std::to_string(number));
}

// Streams would write it as the locale of the program wants it, with points or blanks within.
inline unistring ToHexDigits(std::uint64_t number) {
  char digits[16];
  char* const end = std::to_chars(std::begin(digits), std::end(digits), number, 16).ptr;
  return unistring::FromASCII(std::string(digits, end));
}

}  // namespace Velmar
