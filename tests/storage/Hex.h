/*
 * Turns hex digits into bytes and back, so that tests can state binary content as text; Hex writes
 * capitals with single spaces between bytes.
 */
#pragma once

#include <string>
#include <string_view>

namespace Velmar {

// "20 41 80" as bytes, and back.
inline std::string Bytes(std::string_view hex) {
  std::string bytes;
  int digits = 0;
  for (char const c : hex) {
    if (c == ' ') continue;
    // Setting 0x20 makes a capital small: 'C' becomes 'c', and 99 - 97 + 10 is 12.
    int const value = c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10;
    if (digits++ % 2 == 0) {
      bytes += static_cast<char>(value << 4);
    } else {
      bytes.back() = static_cast<char>(bytes.back() | value);
    }
  }
  return bytes;
}

inline std::string Hex(void const* data, std::size_t size) {
  std::string text;
  for (std::size_t i = 0; i < size; ++i) {
    unsigned char const byte = static_cast<unsigned char const*>(data)[i];
    if (i) text += ' ';
    text += "0123456789ABCDEF"[byte >> 4];
    text += "0123456789ABCDEF"[byte & 15];
  }
  return text;
}

}  // namespace Velmar
