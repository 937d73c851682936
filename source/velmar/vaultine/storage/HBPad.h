#pragma once

#include <cstdint>

namespace Velmar {

// Scrambles the pages of temporary files of plain databases, so that a look at the disk does not show their values. It
// needs no key and keeps no secret: files that are encrypted have temporary files that are, too.
class HBPad {
public:
  explicit HBPad(std::uint32_t seed) noexcept;
  ~HBPad();
  HBPad(HBPad const&) noexcept = default;
  HBPad& operator=(HBPad const&) noexcept = default;

  std::uint32_t GetInitialSeed() const noexcept { return mInitialSeed; }
  unsigned char const* GetPad(std::uint32_t page) const noexcept { return mTable + GetOffset(page); }
  void Toggle(unsigned char* block,
              std::uint32_t page) const noexcept;  // the second time it is readable again

private:
  static constexpr std::uint32_t kBlock = 4096;
  static constexpr std::uint32_t kWindows = 256;
  static constexpr std::uint32_t kStride = 32;
  std::uint32_t GetOffset(std::uint32_t page) const noexcept { return (mSeed ^ page) % kWindows * kStride; }

  unsigned char mTable[3 * kBlock];
  std::uint32_t mSeed;
  std::uint32_t mInitialSeed;
};

}  // namespace Velmar
