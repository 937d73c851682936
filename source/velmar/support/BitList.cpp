#include "support/BitList.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace Velmar {

BitList::BitList(BitList const& other) : mUsedBlocks(other.mUsedBlocks), mCount(other.mCount) {
  mBlocks.reserve(other.mBlocks.size());
  for (auto const& block : other.mBlocks)
    mBlocks.push_back(block ? std::make_unique<Block>(*block) : nullptr);
}

BitList& BitList::operator=(BitList const& other) {
  if (this != &other) *this = BitList(other);
  return *this;
}

BitList& BitList::operator=(BitList&& other) noexcept {
  if (this == &other) return *this;
  mBlocks = std::exchange(other.mBlocks, {});
  mUsedBlocks = std::exchange(other.mUsedBlocks, {});
  mCount = std::exchange(other.mCount, 0);
  return *this;
}

bool BitList::Add(std::uint32_t number) {
  if (number > kMost) return false;
  std::size_t const at = number / kBlockBits;
  if (at >= mBlocks.size()) {
    mBlocks.resize(at + 1);
    mUsedBlocks.resize(at / 64 + 1);
  }
  if (!mBlocks[at]) mBlocks[at] = std::make_unique<Block>();
  Block& block = *mBlocks[at];
  std::uint32_t const word = number % kBlockBits / 64;
  std::uint64_t const bit = std::uint64_t{1} << (number % 64);
  if (block.words[word] & bit) return false;
  block.words[word] |= bit;
  block.summary |= std::uint64_t{1} << word;
  mUsedBlocks[at / 64] |= std::uint64_t{1} << (at % 64);
  ++mCount;
  return true;
}

bool BitList::Remove(std::uint32_t number) {
  if (!Contains(number)) return false;
  std::size_t const at = number / kBlockBits;
  Block& block = *mBlocks[at];
  std::uint32_t const word = number % kBlockBits / 64;
  block.words[word] &= ~(std::uint64_t{1} << (number % 64));
  if (block.words[word] == 0) block.summary &= ~(std::uint64_t{1} << word);
  if (block.summary == 0) mUsedBlocks[at / 64] &= ~(std::uint64_t{1} << (at % 64));
  --mCount;
  return true;
}

bool BitList::Contains(std::uint32_t number) const noexcept {
  std::size_t const at = number / kBlockBits;
  return at < mBlocks.size() && mBlocks[at] &&
         (mBlocks[at]->words[number % kBlockBits / 64] >> (number % 64) & 1);
}

void BitList::Clear() noexcept {
  mBlocks.clear();
  mUsedBlocks.clear();
  mCount = 0;
}

std::uint32_t BitList::FindFrom(std::uint32_t number) const noexcept {
  std::size_t at = number / kBlockBits;
  if (at >= mBlocks.size()) return kNone;
  if (mBlocks[at]) {
    Block const& block = *mBlocks[at];
    std::uint32_t const word = number % kBlockBits / 64;
    if (std::uint64_t const rest = block.words[word] >> (number % 64)) return number + std::countr_zero(rest);
    std::uint64_t const later = word == 63 ? 0 : block.summary >> (word + 1) << (word + 1);
    if (later) {
      std::uint32_t const next = std::countr_zero(later);
      return static_cast<std::uint32_t>(at * kBlockBits + next * 64 + std::countr_zero(block.words[next]));
    }
  }
  ++at;
  for (std::size_t i = at / 64; i < mUsedBlocks.size(); ++i) {
    std::uint64_t used = mUsedBlocks[i];
    if (i == at / 64) used &= ~std::uint64_t{0} << (at % 64);
    if (!used) continue;
    std::size_t const found = i * 64 + std::countr_zero(used);
    std::uint32_t const word = std::countr_zero(mBlocks[found]->summary);
    return static_cast<std::uint32_t>(found * kBlockBits + word * 64 +
                                      std::countr_zero(mBlocks[found]->words[word]));
  }
  return kNone;
}

std::uint32_t BitList::FindDownFrom(std::uint32_t number) const noexcept {
  if (mCount == 0) return kNone;
  std::size_t at = number / kBlockBits;
  if (at >= mBlocks.size()) {
    at = mBlocks.size();
  } else if (mBlocks[at]) {
    Block const& block = *mBlocks[at];
    std::uint32_t const word = number % kBlockBits / 64;
    if (std::uint64_t const rest = block.words[word] << (63 - number % 64))
      return number - std::countl_zero(rest);
    std::uint64_t const earlier = block.summary & ((std::uint64_t{1} << word) - 1);
    if (earlier) {
      std::uint32_t const next = 63 - std::countl_zero(earlier);
      return static_cast<std::uint32_t>(at * kBlockBits + next * 64 + 63 -
                                        std::countl_zero(block.words[next]));
    }
  }
  // `at` itself is no longer a candidate.
  for (std::size_t i = std::min(at / 64 + 1, mUsedBlocks.size()); i-- > 0;) {
    std::uint64_t used = mUsedBlocks[i];
    if (i == at / 64) used &= (std::uint64_t{1} << (at % 64)) - 1;
    if (!used) continue;
    std::size_t const found = i * 64 + 63 - std::countl_zero(used);
    std::uint32_t const word = 63 - std::countl_zero(mBlocks[found]->summary);
    return static_cast<std::uint32_t>(found * kBlockBits + word * 64 + 63 -
                                      std::countl_zero(mBlocks[found]->words[word]));
  }
  return kNone;
}

VELMAR_EXPORT bool operator==(BitList const& a, BitList const& b) noexcept {
  if (a.mCount != b.mCount) return false;
  std::size_t const blocks = std::min(a.mBlocks.size(), b.mBlocks.size());
  std::uint32_t same = 0;
  for (std::size_t i = 0; i < blocks; ++i) {
    if (!a.mBlocks[i] || !b.mBlocks[i]) continue;
    if (std::memcmp(a.mBlocks[i]->words, b.mBlocks[i]->words, sizeof a.mBlocks[i]->words) != 0) return false;
    for (std::uint64_t word : a.mBlocks[i]->words) same += std::popcount(word);
  }
  // Numbers in blocks that only one of them has leave the equal ones short of the count.
  return same == a.mCount;
}

}  // namespace Velmar
