#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "support/Export.h"

namespace Velmar {

// A set of page numbers up to 0x80000000. Numbers lie in blocks of 4,096 bits, made when first needed, below
// two levels of summary bits, so that the first, next or previous number is found in a few steps however thin
// the set is. Not locked.
class VELMAR_EXPORT BitList {
public:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;

  BitList() = default;
  BitList(BitList const& other);
  BitList(BitList&& other) noexcept { *this = std::move(other); }
  BitList& operator=(BitList const& other);
  BitList& operator=(BitList&& other) noexcept;

  bool Add(std::uint32_t number);     // false when it was there already
  bool Remove(std::uint32_t number);  // false when it was not there
  bool Contains(std::uint32_t number) const noexcept;
  std::uint32_t Count() const noexcept { return mCount; }
  bool IsEmpty() const noexcept { return mCount == 0; }
  void Clear() noexcept;

  // kNone when there is none.
  std::uint32_t First() const noexcept { return FindFrom(0); }
  std::uint32_t Last() const noexcept { return FindDownFrom(kMost); }
  std::uint32_t Next(std::uint32_t number) const noexcept {
    return number >= kMost ? kNone : FindFrom(number + 1);
  }
  std::uint32_t Previous(std::uint32_t number) const noexcept {
    return number == 0 ? kNone : FindDownFrom(number - 1);
  }

  friend bool operator==(BitList const& a, BitList const& b) noexcept;

private:
  static constexpr std::uint32_t kMost = 0x80000000;
  static constexpr std::uint32_t kBlockBits = 4096;
  static constexpr std::uint32_t kWords = kBlockBits / 64;

  struct Block {
    std::uint64_t words[kWords] = {};
    std::uint64_t summary = 0;  // a bit for each word that is not 0
  };

  std::uint32_t FindFrom(std::uint32_t number) const noexcept;
  std::uint32_t FindDownFrom(std::uint32_t number) const noexcept;

  std::vector<std::unique_ptr<Block>> mBlocks;
  std::vector<std::uint64_t> mUsedBlocks;  // a bit for each block that is not empty
  std::uint32_t mCount = 0;
};

}  // namespace Velmar
