#pragma once

#include <cstddef>
#include <cstdint>

namespace Velmar {

// Memory for the slots of pages with many small nodes. New pages come in rows, and what the system hands out
// in small pieces takes longer to get than to be filled with records. So it comes in huge pages, like that of
// the pages themselves. Any thread may call it.
class HSlotMemory {
public:
  static void* Take(std::size_t& size);  // at least so many bytes; afterwards how many they are
  static void Give(void* block, std::size_t size) noexcept;  // of as many bytes as it had then
};

}  // namespace Velmar
