#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <numeric>

#include "TreeFile.h"
#include "vaultine/btree/HBRowWriter.h"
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

// Whole lists behind the last one, between other nodes of the file.
TEST(HBTreeFillTest, AppendedTreesFillPages) {
  TreeFile file;
  for (int const neighbour : {1, 3}) HBPosition(file.Get(), HBKey<2>(neighbour)).Put(KItems, "neighbour", 9);
  HBPosition at(file.Get(), HBKey<2>(2));
  std::size_t bytes = 0;
  std::uint32_t made = 0;
  for (std::uint32_t round = 0; made < kCount; ++round) {
    std::string nodes;
    for (std::uint32_t i = 0; i < 1 + round * 37 % 2000; ++i) {
      HNode::OpenList(nodes, HSubKey(HBSerialKey<5>(++made).GetKeyString() + 1));
      for (std::uint32_t child = 0; child <= made % 3; ++child)
        HNode::AppendTo(nodes, HSubKey(HBSerialKey<5>(child).GetKeyString() + 1),
                        std::string(made % 50, 'x'));
      HNode::CloseList(nodes);
    }
    bytes += nodes.size();
    std::size_t const appended = HBRowWriter(at).PutTrees(nodes);
    // Only the very first list may have to begin with the usual way.
    if (appended < nodes.size()) {
      EXPECT_EQ(round, 0u);
      at.PutTrees(std::string_view(nodes).substr(appended));
    }
  }
  std::uint32_t pages = 0;
  ASSERT_EQ(file->Flush(), 0);
  ASSERT_EQ(file->GetPagedEOF(pages, HPage::kBlockSize), 0);
  EXPECT_GE(static_cast<double>(bytes) / (pages * 4076.0), 0.85);
  EXPECT_EQ(file->Verify(nullptr), 0);
  std::uint32_t count = 0;
  HBPosition list;
  HBKey<255> key;
  for (at.GetBegin(); at.GetNext(key) != HBPosition::kNoNode;) {
    EXPECT_EQ(key.GetSerialKeyValue(), ++count);
    ASSERT_TRUE(list.GetAnchor(at, key));
    std::uint32_t children = 0;
    list.VisitChildren([&](HBAbstractKey const&, HBPosition::NodeState, std::string_view value) {
      children += value.size() == count % 50;
    });
    EXPECT_EQ(children, count % 3 + 1);
  }
  EXPECT_EQ(count, made);
  // What is there already is left alone.
  std::string nodes;
  HNode::AppendTo(nodes, HSubKey(HBSerialKey<5>(made / 2).GetKeyString() + 1), "x");
  EXPECT_EQ(HBRowWriter(at).PutTrees(nodes), 0u);
}

}  // namespace
}  // namespace Velmar
