#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>

namespace Velmar {

// Memory that begins at a multiple of `alignment`, a power of two; null when there is none. It goes back
// through ReleaseAligned.
[[nodiscard]] inline void* AllocateAligned(std::size_t size, std::size_t alignment) noexcept {
  std::size_t const rounded = (size + alignment - 1) & ~(alignment - 1);
  return rounded < size ? nullptr : std::aligned_alloc(alignment, rounded);
}
inline void ReleaseAligned(void* memory) noexcept { std::free(memory); }

// Turns over the bits of `target` that are set in `mask`; the same mask turns them back.
inline void xorset(void* target, void const* mask, std::size_t count) noexcept {
  auto* to = static_cast<unsigned char*>(target);
  auto const* from = static_cast<unsigned char const*>(mask);
  for (; count >= 8; count -= 8, to += 8, from += 8) {
    std::uint64_t a, b;
    std::memcpy(&a, to, 8);
    std::memcpy(&b, from, 8);
    a ^= b;
    std::memcpy(to, &a, 8);
  }
  for (; count > 0; --count) *to++ ^= *from++;
}

}  // namespace Velmar
