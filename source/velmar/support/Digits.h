#pragma once

#include <string>

#include "support/Unistring.h"

namespace Velmar {

// A whole number as -12, for machines: FixPt writes numbers for people.
template <class Number>
unistring ToDigits(Number number) {
  return unistring::FromASCII(std::to_string(number));
}

}  // namespace Velmar
