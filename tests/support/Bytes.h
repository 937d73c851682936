#pragma once

#include <fstream>
#include <iterator>
#include <string>

#include "support/Path.h"

namespace Velmar {

// Bytes that differ from place to place.
inline std::string Counting(std::size_t size) {
  std::string bytes(size, '\0');
  for (std::size_t i = 0; i < size; ++i) bytes[i] = static_cast<char>(i * 7 + i / 251);
  return bytes;
}

inline std::string ReadFile(UniversalPath const& path) {
  std::ifstream stream(path.StdioPath(), std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

}  // namespace Velmar
