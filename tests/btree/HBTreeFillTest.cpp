/*
 * Measures how full the pages of a file get when values or whole lists arrive in various orders.
 * Each test fills a tree, through single puts or through HBRowWriter with PutTrees for what the
 * writer leaves. Most then set the bytes that went in against the pages of the file, and read
 * everything back in order. MakeLists and ExpectLists belong together: both derive the content of
 * a list from its number, so a change to one needs the same change in the other.
 */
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
    // For 40000 values this is 4240000 bytes, or a little over 1040 full pages. At 95 percent the
    // file may have 1094 pages, at 45 percent 2311. Each page of the file counts, also those
    // without values.
    EXPECT_GE(kCount * 106.0 / (pages * 4076.0) * 100, c.leastPercent);
    EXPECT_EQ(file->Verify(nullptr), 0);
    std::uint32_t count = 0;
    HBKey<255> key;
    // Whatever the order of arrival, the keys must come out as 1, 2, 3 without a gap or a repeat.
    for (at.GetBegin(); at.GetNext(key) != HBPosition::kNoNode;) EXPECT_EQ(key.GetSerialKeyValue(), ++count);
    EXPECT_EQ(count, kCount);
  }
}

// Lists with up to three children each, of whose number all lengths follow.
std::string MakeLists(std::uint32_t first, std::uint32_t end) {
  std::string nodes;
  for (std::uint32_t i = first; i < end; ++i) {
    HNode::OpenList(nodes, HSubKey(HBSerialKey<5>(i).GetKeyString() + 1));
    for (std::uint32_t child = 0; child <= i % 3; ++child)
      HNode::AppendTo(nodes, HSubKey(HBSerialKey<5>(child).GetKeyString() + 1), std::string(i % 50, 'x'));
    HNode::CloseList(nodes);
  }
  return nodes;
}
// Expects the lists from 1 to the given number without gaps. The least filling is a fraction here,
// not a percentage.
void ExpectLists(TreeFile& file, HBPosition& at, std::uint32_t expected, std::size_t bytes,
                 double leastFilled) {
  std::uint32_t pages = 0;
  ASSERT_EQ(file->Flush(), 0);
  ASSERT_EQ(file->GetPagedEOF(pages, HPage::kBlockSize), 0);
  EXPECT_GE(static_cast<double>(bytes) / (pages * 4076.0), leastFilled);
  EXPECT_EQ(file->Verify(nullptr), 0);
  std::uint32_t count = 0;
  HBPosition list;
  HBKey<255> key;
  for (at.GetBegin(); at.GetNext(key) != HBPosition::kNoNode;) {
    EXPECT_EQ(key.GetSerialKeyValue(), ++count);
    ASSERT_TRUE(list.GetAnchor(at, key));
    std::uint32_t children = 0;
    list.VisitChildren([&](HBAbstractKey const&, HBPosition::NodeState, std::string_view value) {
      // Counts only children whose value has the right length, so a wrong length shows up like a
      // missing child.
      children += value.size() == count % 50;
    });
    EXPECT_EQ(children, count % 3 + 1);
  }
  EXPECT_EQ(count, expected);
}

// Whole lists behind the last one, between other nodes of the file.
TEST(HBTreeFillTest, AppendedTreesFillPages) {
  TreeFile file;
  // Neighbours on both sides, so that the end of this list is not the end of the tree.
  for (int const neighbour : {1, 3}) HBPosition(file.Get(), HBKey<2>(neighbour)).Put(KItems, "neighbour", 9);
  HBPosition at(file.Get(), HBKey<2>(2));
  std::size_t bytes = 0;
  std::uint32_t made = 0;
  for (std::uint32_t round = 0; made < kCount; ++round) {
    std::uint32_t const first = made + 1;
    // Rounds bring 1, 38, 75 and so on, up to 2000 lists. The last one may go beyond kCount, so
    // the check below takes the number made.
    made += 1 + round * 37 % 2000;
    std::string const nodes = MakeLists(first, made + 1);
    bytes += nodes.size();
    std::size_t const appended = HBRowWriter(at).PutTrees(nodes);
    // Only the very first list may have to begin with the usual way.
    if (appended < nodes.size()) {
      EXPECT_EQ(round, 0u);
      at.PutTrees(std::string_view(nodes).substr(appended));
    }
  }
  ExpectLists(file, at, made, bytes, 0.85);
  // What is there already is left alone.
  std::string nodes;
  // The key of a list in the middle, which exists: the writer has to take nothing of it and return
  // 0.
  HNode::AppendTo(nodes, HSubKey(HBSerialKey<5>(made / 2).GetKeyString() + 1), "x");
  EXPECT_EQ(HBRowWriter(at).PutTrees(nodes), 0u);
}

// As when commits come in another order than the numbers of their records.
TEST(HBTreeFillTest, TreesAmongLaterOnesFillPages) {
  for (std::uint32_t const atOnce : {1, 10, 100, 1000}) {
    SCOPED_TRACE(atOnce);
    TreeFile file;
    HBPosition(file.Get(), HBKey<2>(3)).Put(KItems, "neighbour", 9);
    HBPosition at(file.Get(), HBKey<2>(2));
    std::size_t bytes = 0;
    for (std::uint32_t group = 0; group * 8 * atOnce < kCount; ++group) {
      // Each place from 0 to 7 comes once, so a group leaves no gap when it is done. With 10 at
      // once, the first group brings 31 to 40, then 1 to 10, 11 to 20 and 71 to 80.
      for (std::uint32_t const place : {3, 0, 1, 7, 6, 2, 5, 4}) {
        std::uint32_t const first = (group * 8 + place) * atOnce + 1;
        std::string const nodes = MakeLists(first, first + atOnce);
        bytes += nodes.size();
        for (std::string_view left = nodes; !left.empty();) {
          std::size_t size = HBRowWriter(at).PutTrees(left);
          // Where the writer takes nothing, one whole tree goes in the usual way and the writer
          // tries again behind it. Without this step the loop would never end.
          if (size == 0) {
            size = HNode::SizeOfTree(reinterpret_cast<unsigned char const*>(left.data()), left.size());
            at.PutTrees(left.substr(0, size));
          }
          left.remove_prefix(size);
        }
      }
    }
    std::uint32_t const groups = (kCount + 8 * atOnce - 1) / (8 * atOnce);
    ExpectLists(file, at, groups * 8 * atOnce, bytes, 0.5);
  }
}

// Pages whose first lists have gone still have their keys, also those that end a list.
TEST(HBTreeFillTest, TreesComeBackToTheirPages) {
  constexpr std::uint32_t kLists = 2000;
  for (std::uint32_t const atOnce : {40u, 300u}) {
    SCOPED_TRACE(atOnce);
    TreeFile file;
    HBPosition(file.Get(), HBKey<2>(3)).Put(KItems, "neighbour", 9);
    HBPosition at(file.Get(), HBKey<2>(2));
    at.PutTrees(MakeLists(1, kLists + 1));
    // Goes backwards by half a window, so half of the lists deleted in a round were put back in
    // the one before. The condition keeps the first number at 1 or more.
    for (std::uint32_t end = kLists + 1; end > atOnce; end -= atOnce / 2) {
      for (std::uint32_t i = end - atOnce; i < end; ++i) ASSERT_TRUE(at.Delete(HBSerialKey<5>(i)));
      std::string const nodes = MakeLists(end - atOnce, end);
      std::size_t const done = HBRowWriter(at).PutTrees(nodes);
      // Empty if the writer took everything; otherwise the rest goes in the usual way.
      at.PutTrees(std::string_view(nodes).substr(done));
      ASSERT_EQ(file->Verify(nullptr), 0) << end;
      for (std::uint32_t i = end - atOnce; i < end; ++i) {
        ASSERT_EQ(at.Get(HBSerialKey<5>(i)), HBPosition::kBranchNode) << i;
      }
    }
  }
}

}  // namespace
}  // namespace Velmar
