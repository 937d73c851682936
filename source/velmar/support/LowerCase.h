#pragma once

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

namespace Velmar {

// For what protocols and web pages write, where only the letters of ASCII have a case that matters.
inline std::string LowerCase(std::string_view text) {
  std::string lower(text);
  std::transform(lower.begin(), lower.end(), lower.begin(), [](unsigned char c) { return std::tolower(c); });
  return lower;
}

}  // namespace Velmar
