#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>

#include "TreeFile.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {
namespace {

constexpr std::uint32_t kCount = 40000;

// The keys in the order in which they arrive.
std::vector<std::uint32_t> Sorted(std::function<std::uint32_t(std::uint32_t)> const& rank) {
  std::vector<std::uint32_t> keys(kCount);
  std::iota(keys.begin(), keys.end(), 1);
  std::stable_sort(keys.begin(), keys.end(), [&](auto a, auto b) { return rank(a) < rank(b); });
  return keys;
}

// Pages that are split in the wrong place stay half empty, or worse, however many more values come.
TEST(HBTreeFillTest, ArrivalsLeaveFewGaps) {
  struct {
    char const* order;
    std::vector<std::uint32_t> keys;
    int leastPercent;
  } const cases[] = {
      {"in order", Sorted([](std::uint32_t) { return 0; }), 95},
      {"each later thousand before the earlier ones", Sorted([](auto key) { return kCount - key / 1000; }),
       90},
      {"every eighth, then those behind them", Sorted([](auto key) { return key % 8; }), 75},
      {"backwards", Sorted([](auto key) { return kCount - key; }), 45},
      {"at random", Sorted([](auto key) { return key * 0x9E3779B1u; }), 60},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.order);
    TreeFile file;
    HBPosition at(file.Get(), HBKey<2>(1));
    char const value[100] = {};
    for (std::uint32_t const key : c.keys) at.Put(HBSerialKey<5>(key), value, sizeof value);

    std::uint32_t pages = 0;
    ASSERT_EQ(file->Flush(), 0);
    ASSERT_EQ(file->GetPagedEOF(pages, HPage::kBlockSize), 0);
    EXPECT_GE(kCount * 106.0 / (pages * 4076.0) * 100, c.leastPercent);
    EXPECT_EQ(file->Verify(nullptr), 0);
    std::uint32_t count = 0;
    HBKey<255> key;
    for (at.GetBegin(); at.GetNext(key) != HBPosition::kNoNode;) EXPECT_EQ(key.GetSerialKeyValue(), ++count);
    EXPECT_EQ(count, kCount);
  }
}

}  // namespace
}  // namespace Velmar
