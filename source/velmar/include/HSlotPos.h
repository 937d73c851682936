#pragma once

#include <cstdint>

namespace Velmar {

// A place in a page: the tree level of a node, and its index among the nodes of that level in the page.
struct HSlotPos {
  static constexpr std::uint16_t kNone = 0xFFFF;
  std::uint16_t level = kNone;  // 1 to 16; 0 is the page as a whole, the parent of level 1
  std::uint16_t index = 0;
  explicit operator bool() const noexcept { return level != kNone; }
  friend bool operator==(HSlotPos, HSlotPos) = default;
};

}  // namespace Velmar
