#pragma once

#include <compare>
#include <cstdint>

namespace Velmar {

// A place in the transaction log. Each time that a log file is begun anew it gets a higher generation, so that
// places are in order over all files.
struct TLPosition {
  static constexpr std::uint32_t kBlockSize = 4096;

  std::uint16_t segBlock = 0;  // blocks from the beginning of the segment to this place
  std::uint64_t logAddr = 0;   // generation << 32 | offset in the file; 0 is no place

  static constexpr TLPosition In(std::uint32_t generation, std::uint32_t segment,
                                 std::uint32_t offset) noexcept {
    return {static_cast<std::uint16_t>((offset - segment) / kBlockSize),
            std::uint64_t{generation} << 32 | offset};
  }
  constexpr std::uint32_t GetGeneration() const noexcept { return static_cast<std::uint32_t>(logAddr >> 32); }
  constexpr std::uint32_t GetOffset() const noexcept { return static_cast<std::uint32_t>(logAddr); }
  constexpr std::uint32_t GetSegment() const noexcept {
    return (GetOffset() / kBlockSize - segBlock) * kBlockSize;
  }
  constexpr explicit operator bool() const noexcept { return logAddr != 0; }
  friend constexpr bool operator==(TLPosition a, TLPosition b) noexcept { return a.logAddr == b.logAddr; }
  friend constexpr std::strong_ordering operator<=>(TLPosition a, TLPosition b) noexcept {
    return a.logAddr <=> b.logAddr;
  }
};

}  // namespace Velmar
