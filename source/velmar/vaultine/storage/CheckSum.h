#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// Tells whether bytes came back from a disk as they were written; no help against those who forge them. The sum of one
// piece can begin that of the next.
inline std::uint64_t CheckSum(std::uint64_t sum, void const* data, std::size_t size) noexcept {
  // Four sums side by side, since each step waits for the one before it.
  unsigned char const* const bytes = static_cast<unsigned char const*>(data);
  std::uint64_t sums[4] = {sum, 1, 2, 3};
  auto const add = [&](std::size_t at, unsigned char const* word) {
    std::uint64_t& one = sums[at / 8 % 4];
    one = (one ^ GetBig64(word)) * 0x9E3779B97F4A7C15u;
    one ^= one >> 32;
  };
  std::size_t at = 0;
  for (; at + 8 <= size; at += 8) add(at, bytes + at);
  if (at < size) {
    unsigned char last[8] = {};
    std::copy(bytes + at, bytes + size, last);
    add(at, last);
  }
  for (std::uint64_t const one : sums) sum = (sum ^ one) * 0x9E3779B97F4A7C15u;
  return sum ^ sum >> 32;
}

}  // namespace Velmar
