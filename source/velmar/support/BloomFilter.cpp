// A filter travels between machines of any age, so its bits never change. 65,536 bits are 8,192 bytes; bit n
// is bit n mod 8 of byte n / 8. Each text sets four of them, found by its 64-bit FNV-1a hash h over the bytes
// of its UTF-16 units, low byte first: (h + i * ((h >> 32) | 1)) mod 65,536 for i = 0 to 3.
//
//     "a" (61 00)   h = 089BE207B544F1E4   bits F1E4, D3EB, B5F2, 97F9

#include "support/BloomFilter.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <cstring>

namespace Velmar {

namespace {

std::array<std::uint16_t, 4> BitsOf(char16_t const* text, std::size_t length) noexcept {
  std::uint64_t hash = 0xCBF29CE484222325;
  for (std::size_t i = 0; i < length; ++i) {
    hash = (hash ^ (text[i] & 0xFF)) * 0x100000001B3;
    hash = (hash ^ (text[i] >> 8)) * 0x100000001B3;
  }
  std::uint64_t const step = hash >> 32 | 1;
  std::array<std::uint16_t, 4> bits;
  for (std::uint16_t& bit : bits) {
    bit = static_cast<std::uint16_t>(hash);
    hash += step;
  }
  return bits;
}

}  // namespace

BloomFilter::BloomFilter([[maybe_unused]] std::size_t size) noexcept { assert(size == kSize); }

BloomFilter::BloomFilter(void const* bytes, std::size_t count) noexcept {
  std::copy_n(static_cast<unsigned char const*>(bytes), std::min(count, kSize), mBytes.data());
}

void BloomFilter::Add(char16_t const* text, std::size_t length) noexcept {
  for (std::uint16_t const bit : BitsOf(text, length)) mBytes[bit / 8] |= 1 << (bit % 8);
}

bool BloomFilter::Exists(char16_t const* text, std::size_t length) const noexcept {
  for (std::uint16_t const bit : BitsOf(text, length)) {
    if (!(mBytes[bit / 8] >> (bit % 8) & 1)) return false;
  }
  return true;
}

unsigned char* BloomFilter::Serialize(std::size_t& length) const noexcept {
  auto* const copy = static_cast<unsigned char*>(std::malloc(kSize));
  length = copy ? kSize : 0;
  if (copy) std::memcpy(copy, mBytes.data(), kSize);
  return copy;
}

}  // namespace Velmar
