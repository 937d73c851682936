#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "support/Export.h"

namespace Velmar {

// Tells of a text that it was surely not added, or that it may have been. Guests fill one and hosts ask it.
// Its owner guards it.
class VELMAR_EXPORT BloomFilter {
public:
  static constexpr std::size_t kSize = 8192;

  explicit BloomFilter(std::size_t size = kSize) noexcept;     // no other size is understood elsewhere
  BloomFilter(void const* bytes, std::size_t count) noexcept;  // as serialized; bytes that are missing are 0

  void Add(char16_t const* text, std::size_t length) noexcept;
  bool Exists(char16_t const* text, std::size_t length) const noexcept;
  // A copy for the caller, who frees it; null when there is no memory.
  [[nodiscard]] unsigned char* Serialize(std::size_t& length) const noexcept;

private:
  std::array<unsigned char, kSize> mBytes{};
};

}  // namespace Velmar
