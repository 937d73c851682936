/*
 * Checks HPage with fixed byte strings and with random changes that are repeated on a simple tree,
 * the Model, and compared. In the bytes, 80 opens a list, 40 closes it and 20 marks a node with
 * children; on index pages both top bits together mark the last node of a list. Read turns such
 * bytes into a page and NodesOf turns a page back into bytes. Positions are level and index, with
 * {0, 0} for the page itself, whose nodes are on level 1.
 */
#include "vaultine/storage/HPageSplit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "Hex.h"

namespace Velmar {
namespace {

constexpr std::uint16_t kNodeArea = 4076;

// A page as a file holds it: no neighbours but a previous page, so that any first byte will do.
std::unique_ptr<HPage> Read(std::string const& nodes, std::uint16_t level, bool& read, bool repair = false) {
  auto page = std::make_unique<HPage>();
  unsigned char* const image = page->GetImage();
  PutBig32(image + 4, 7);
  PutBig16(image + 12, level);
  // Used and free bytes add up to the node area, so 10 bytes of nodes leave 4066. More nodes than
  // the area holds would wrap around here.
  PutBig16(image + 14, static_cast<std::uint16_t>(kNodeArea - nodes.size()));
  PutBig32(image + 16, 1);
  std::copy(nodes.begin(), nodes.end(), image + HPage::kHeaderSize);
  page->SetNodeAreaSize(kNodeArea);
  page->HeaderFromDisk();
  read = page->FromDiskFmt(repair);
  return page;
}

std::string NodesOf(HPage const& page) {
  unsigned char block[HPage::kBlockSize];
  page.ToDiskFmt(block);
  return std::string(reinterpret_cast<char*>(block) + HPage::kHeaderSize, page.UsedBytes());
}

std::string KeyOf(HPage const& page, HSlotPos pos) {
  HBKey<255> key;
  page.GetKeyOfSlot(pos, key);
  return Hex(key.GetKeyString(), key.Length() + 1);
}

// All leaves with their full keys and their data.
std::vector<std::string> LeavesOf(HPage const& page) {
  std::vector<std::string> leaves;
  for (HSlotPos leaf = page.FirstLeafBelow({0, 0}); leaf; leaf = page.NextLeaf(leaf)) {
    HNode const node = page.GetNode(leaf);
    leaves.push_back(KeyOf(page, leaf) + ": " + Hex(node.Data(), node.DataLength()));
  }
  return leaves;
}

// --- The disk form -----------------------------------------------------------------------------------------

TEST(HPage, WritesTheFirstPagesOfAFile) {
  HPage root, data;
  for (HPage* const page : {&root, &data}) {
    page->SetNodeAreaSize(kNodeArea);
    page->FormatEmpty();
    page->SetModificationCount(0x1'0000'0002);
  }
  root.SetNextPage(2);
  root.SetLevel(1);
  root.InsertNode({0, 0}, 0, HSubKey(KBeginH.GetKeyString()), "\0\0\0\2", 4);
  data.AddHierarchy({0, 0});

  unsigned char block[HPage::kBlockSize];
  // Not zero, so that the check for zeros below notices any byte behind the nodes that ToDiskFmt
  // leaves unwritten.
  std::fill(std::begin(block), std::end(block), 0xEE);
  root.ToDiskFmt(block);
  // The modification count is split: its high half 1 opens the header and its low half 2 ends it.
  // Behind these 20 bytes stands one entry of 7 bytes, which leaves 4076 - 7 = 4069, or 0F E5. The
  // entry is DB, an empty key with its marker 01, and the page number 2.
  EXPECT_EQ(Hex(block, 28),
            "00 00 00 01 00 00 00 00 00 00 00 02 00 01 0F E5 00 00 00 02 DB 00 01 00 00 00 02 00");
  EXPECT_TRUE(std::all_of(block + 27, std::end(block), [](unsigned char byte) { return byte == 0; }));
  data.ToDiskFmt(block);
  EXPECT_EQ(Hex(block, 23), "00 00 00 01 00 00 00 00 00 00 00 00 00 00 0F EA 00 00 00 02 80 40 00");
}

TEST(HPage, ReadsWhatItWrites) {
  // The low three bits of a node's first byte give the form of its data: 0 to 5 mean 0, 1, 2, 4, 6
  // or 8 bytes, 6 puts one length byte in front and 7 two, as in 01 00 for 256. The next two bits
  // do so for the key: 1, 2 or 3 bytes, or a length byte. The depth in `levels` also counts lists
  // that began on an earlier page.
  struct {
    char const* name;
    std::uint16_t level;
    std::string nodes;
    int levels;
  } const cases[] = {
      {"a value below a node", 0, Bytes("80 20 41 80 02 01 68 69 40 40"), 2},
      {"continued from and to other pages", 0, Bytes("20 41 20 42 00 43"), 3},
      {"every length of data", 0,
       Bytes("80 00 01 01 02 AA 02 03 AA BB 03 04 AA BB CC DD 04 05 AA BB CC DD EE FF 05 06 01 02 03 04 05 "
             "06 07 08"
             " 06 07 03 AA BB CC 07 08 01 00") +
           std::string(256, 'x') + "\x40",
       1},
      {"every length of key", 0, Bytes("80 00 01 08 02 02 10 03 03 03 18 04 04 04 04 04 40"), 1},
      {"index entries that share their first sub-key", 2,
       Bytes("1B 00 01 00 00 00 02 20 41 03 42 00 00 00 03 C3 43 00 00 00 04 E0 44 C3 45 00 00 00 05"), 2},
      {"nothing", 0, "", 0},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    bool read = false;
    auto const page = Read(c.nodes, c.level, read);
    ASSERT_TRUE(read);
    EXPECT_EQ(page->MaxLevel(), c.levels);
    EXPECT_EQ(Hex(NodesOf(*page).data(), c.nodes.size()), Hex(c.nodes.data(), c.nodes.size()));
  }
}

// The only data page of a file stays when its last node goes.
TEST(HPage, AnEmptiedPageIsNoDamage) {
  HPage page;
  page.SetNodeAreaSize(kNodeArea);
  page.FormatEmpty();
  unsigned char block[HPage::kBlockSize];
  page.ToDiskFmt(block);
  std::copy(std::begin(block), std::end(block), page.GetImage());
  page.HeaderFromDisk();
  EXPECT_TRUE(page.FromDiskFmt(false));
  EXPECT_EQ(page.GetFreeSpace(), kNodeArea);
}

TEST(HPage, RefusesDamageAndKeepsWhatLiesBefore) {
  std::string tooDeep = "\x80";
  // A node with children that is directly followed by another node holds it, so each 20 41 leads
  // one level down: 16 + 1 = 17 levels.
  for (int i = 0; i < 16; ++i) tooDeep += Bytes("20 41");
  tooDeep += Bytes("00 41");
  struct {
    char const* name;
    std::string nodes;
    std::uint32_t kept;
  } const cases[] = {
      {"a value cut short", Bytes("80 00 41 02 42 68"), 2},
      {"a key length behind the end", Bytes("80 00 41 18"), 2},
      {"a key that is longer than the rest", Bytes("80 00 41 18 FF 42 43"), 2},
      {"an empty key without its marker", Bytes("80 00 41 18 00"), 2},
      {"a data length behind the end", Bytes("80 00 41 06 42"), 2},
      {"half a long data length", Bytes("80 00 41 07 42 01"), 2},
      {"data that is longer than the rest", Bytes("80 00 41 07 42 FF FF 00"), 2},
      {"more ends than lists", Bytes("80 00 41 40 40"), 3},
      {"seventeen levels", tooDeep, 2},
      {"the flag of an index page", Bytes("80 00 41 E0 42 00 43"), 2},
      {"a sector of zeros", Bytes("80 20 41 80 00 41 00 00 00 00 00 42 40 40"), 2},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    bool read = true;
    auto page = Read(c.nodes, 0, read);
    EXPECT_FALSE(read);
    // Without repair, nothing of the page may stay, not even the nodes that were read before the
    // damage.
    EXPECT_EQ(page->MaxLevel(), 0);
    page = Read(c.nodes, 0, read, true);
    EXPECT_TRUE(read);
    EXPECT_EQ(page->CountOf(1), c.kept);
  }

  // A free space beyond the page, and a block that was never written.
  for (std::uint16_t const freeSpace :
       {std::uint16_t{kNodeArea + 1}, std::uint16_t{0xFFFF}, std::uint16_t{0}}) {
    // 4077 and FFFF would make the used bytes negative, while 0 declares the whole area used. Each
    // is refused at first and, with repair, has to end in a free space that fits the area.
    HPage page;
    page.SetNodeAreaSize(kNodeArea);
    PutBig16(page.GetImage() + 14, freeSpace);
    page.HeaderFromDisk();
    EXPECT_FALSE(page.FromDiskFmt(false)) << freeSpace;
    page.HeaderFromDisk();
    EXPECT_TRUE(page.FromDiskFmt(true)) << freeSpace;
    EXPECT_LE(page.GetFreeSpace(), kNodeArea);
  }
}

// A node can announce children that a damaged page no longer has; its next sibling must not become one.
TEST(HPage, SiblingsStaySiblingsBehindLostChildren) {
  bool read = false;
  auto const page = Read(Bytes("80 20 41"), 0, read);
  ASSERT_TRUE(read);
  page->InsertNode({0, 0}, 2, HSubKey(HBKey<2>(0x42).GetKeyString() + 1), nullptr, 0);
  std::string const nodes = NodesOf(*page);
  // 41 is flagged as having children, but nothing follows it. If the flag stayed, 42 would
  // directly follow such a node and be read as its child, so the first byte of 41 must turn from
  // 20 into 00.
  EXPECT_EQ(Hex(nodes.data(), nodes.size()), "80 00 41 00 42");
}

// --- Finding the way ---------------------------------------------------------------------------------------

TEST(HPage, FindsIndexEntries) {
  // Entries: the begin of the root's list, 41.42, 41.43, 44 and 45.(begin).
  bool read = false;
  auto const page =
      Read(Bytes("1B 00 01 00 00 00 02 20 41 03 42 00 00 00 03 C3 43 00 00 00 04 03 44 00 00 00 05"
                 " E0 45 DB 00 01 00 00 00 06"),
           1, read);
  ASSERT_TRUE(read);
  // The last entry that is not behind the key wins. Key 41 stands before 41.42 and so belongs to
  // page 2, but 45 belongs to page 6, since the entry 45.(begin) takes in the node itself. The
  // sub-key 41 00 sorts behind everything below 41, hence page 4.
  struct {
    char const* key;
    std::uint32_t page;
  } const cases[] = {
      {"02 01 00", 2},  // before all others
      {"02 01 41", 2},  // the node itself stands before the list below it
      {"04 01 41 00 01", 2},
      {"04 01 41 01 41", 2},
      {"04 01 41 01 42", 3},
      {"05 01 41 02 42 00", 3},
      {"06 01 41 01 42 01 99", 3},
      {"04 01 41 01 FF", 4},
      {"03 02 41 00", 4},
      {"02 01 44", 5},
      {"02 01 45", 6},
      {"04 01 45 01 00", 6},
      {"02 00 FF", 6},
  };
  for (auto const& c : cases) {
    std::string const key = Bytes(c.key);
    HSlotPos const entry =
        page->FindEntry(HSubKeys(HBKey<255>(reinterpret_cast<unsigned char const*>(key.data()))));
    EXPECT_EQ(page->GetEntryPage(entry), c.page) << c.key;
  }
}

TEST(HPage, TellsWhetherListsReachIntoOtherPages) {
  bool read = false;
  // No 80 stands in front of 41 or of 42, so both of their lists began on an earlier page; the 40
  // ends the one below 41. The list below 43 begins here, but neither it nor the page's own list
  // has a 40, so both go on.
  auto const page = Read(Bytes("20 41 00 42 40 20 43 80 00 44"), 0, read);
  ASSERT_TRUE(read);
  EXPECT_TRUE(page->ContinuedFromPrevious({0, 0}));
  EXPECT_TRUE(page->ContinuesToNext({0, 0}));
  EXPECT_TRUE(page->ContinuedFromPrevious({1, 0}));
  EXPECT_FALSE(page->ContinuesToNext({1, 0}));
  EXPECT_FALSE(page->ContinuedFromPrevious({1, 1}));
  EXPECT_TRUE(page->ContinuesToNext({1, 1}));
  HBKey<255> key;
  page->GetFirstKey(key);
  EXPECT_EQ(Hex(key.GetKeyString(), 5), "04 01 41 01 42");
  page->GetLastKey(key);
  EXPECT_EQ(Hex(key.GetKeyString(), 5), "04 01 43 01 44");
}

// --- Changes, against a model ------------------------------------------------------------------------------

// What a page of whole lists ought to hold.
struct Model {
  std::map<std::string, Model> children;  // strings and sub-keys sort alike
  // Not the same as having children: an empty list is written as 80 40, no list as nothing.
  bool hasList = false;
  std::string data;

  void AppendTo(std::string& nodes) const {
    if (!hasList) return;
    nodes += '\x80';
    for (auto const& [key, child] : children) {
      unsigned char node[HPage::kBlockSize];
      std::string const subKey = static_cast<char>(key.size()) + key;
      unsigned char* const end =
          HNode::Write(node, HSubKey(reinterpret_cast<unsigned char const*>(subKey.data())),
                       child.data.data(), static_cast<std::uint32_t>(child.data.size()));
      if (child.hasList) node[0] |= HNode::kChildren;
      nodes.append(reinterpret_cast<char*>(node), end - node);
      child.AppendTo(nodes);
    }
    nodes += '\x40';
  }
};

class HPageChanges : public ::testing::TestWithParam<int> {
protected:
  std::uint32_t Random(std::uint32_t limit) {
    return std::uniform_int_distribution<std::uint32_t>(0, limit - 1)(mRandom);
  }
  std::string RandomKey() {
    // Few values and shared beginnings, so that keys meet, and now and then a long one.
    std::string key(1 + Random(Random(8) ? 3 : 20), 'a');
    // 00 and FF are among the four values, so that a comparison of signed bytes or a stop at a
    // zero byte would show.
    for (char& c : key) c = static_cast<char>("\0ab\xFF"[Random(4)]);
    return key;
  }

  // Changes a random node of page and model alike.
  void Change(HPage& page, Model& root) {
    HSlotPos pos{0, 0};
    Model* model = &root;
    for (;;) {
      std::string const key = RandomKey();
      std::string const subKey = static_cast<char>(key.size()) + key;
      std::string const data(Random(4) ? Random(10) : Random(300), 'd');
      HSubKey const wanted(reinterpret_cast<unsigned char const*>(subKey.data()));
      std::uint16_t const level = static_cast<std::uint16_t>(pos.level + 1);
      std::uint32_t index = 0;
      // If the key is missing, `index` is the place where it belongs; the insertions below depend
      // on this to keep the list sorted.
      bool const found = page.SearchLevel(wanted, level, page.GetChildRange(pos), index);
      ASSERT_EQ(found, model->children.count(key) == 1);
      HSlotPos const at{level, static_cast<std::uint16_t>(index)};
      if (!found) {
        if (!page.HasRoom(static_cast<std::int32_t>(
                HNode::SizeFor(wanted.length, static_cast<std::uint32_t>(data.size())))))
          return;
        // The tree takes 36 bytes at most: 22 for a key of 20 bytes, 12 for the child with 9 bytes
        // of value and 2 for the marks. Its child stands one level deeper, hence the limit on
        // `level`.
        if (Random(3) == 0 && level < HPage::kMostLevels && page.HasRoom(60)) {
          std::string const value(Random(10), 'v');
          std::string tree;
          HNode::OpenList(tree, wanted);
          HNode::AppendTo(tree, HSubKey(reinterpret_cast<unsigned char const*>("\1a")), value);
          HNode::CloseList(tree);
          page.InsertTree(pos, index, tree);
          model->children[key].hasList = true;
          model->children[key].children["a"].data = value;
          return;
        }
        page.InsertNode(pos, index, wanted, data.data(), static_cast<std::uint32_t>(data.size()));
        model->children[key].data = data;
        return;
      }
      ASSERT_EQ(page.GetParent(at), pos);
      Model& child = model->children[key];
      // With a list, 0 to 4 go down, 5 removes the node and 6 or 7 only its list. Without one, 5
      // also removes the node, 0 to 2 give it an empty list in place of its data, and the rest
      // replace the data. If depth or room forbids the list, 0 to 2 replace the data too.
      std::uint32_t const what = Random(8);
      if (child.hasList && what < 5) {
        pos = at;
        model = &child;
        continue;
      }
      if (what == 5) {
        page.RemoveNodes(level, {index, index + 1});
        model->children.erase(key);
      } else if (child.hasList) {
        page.RemoveChildren(at);
        child = Model();
      } else if (what < 3 && level < HPage::kMostLevels && page.HasRoom(2)) {
        page.ReplaceData(at, nullptr, 0);
        page.AddHierarchy(at);
        child = Model();
        child.hasList = true;
      } else if (page.HasRoom(static_cast<std::int32_t>(data.size()) + 2)) {
        page.ReplaceData(at, data.data(), static_cast<std::uint32_t>(data.size()));
        child.data = data;
      }
      return;
    }
  }

  // The test parameter is the seed, so a failing run can be repeated by its number, given the same
  // standard library.
  std::mt19937 mRandom{static_cast<unsigned>(GetParam())};
};

TEST_P(HPageChanges, KeepThePageEqualToAModel) {
  HPage page;
  int inPlace = 0;
  int siblingsInPlace = 0;
  page.SetNodeAreaSize(kNodeArea);
  page.FormatEmpty();
  page.SetPreviousPage(7);
  page.AddHierarchy({0, 0});
  Model root;
  root.hasList = true;
  for (int i = 0; i < 3000; ++i) {
    ASSERT_NO_FATAL_FAILURE(Change(page, root));
    if (i % 16) continue;
    std::string expected;
    root.AppendTo(expected);
    ASSERT_EQ(page.UsedBytes(), static_cast<std::int32_t>(expected.size()));
    ASSERT_TRUE(NodesOf(page) == expected) << "after change " << i;
    for (std::uint16_t level = 1; level < HPage::kMostLevels; ++level) {
      for (std::uint16_t index = 0; index < page.CountOf(level); ++index) {
        // AppendListTo copies the same bytes, without the marks around the list. An empty view is
        // accepted here, so only the final count shows that views were handed out at all.
        std::string_view const list = page.GetListInPlace({level, index});
        std::string nodes;
        page.AppendListTo(nodes, {level, index});
        ASSERT_TRUE(list.empty() || list == nodes) << "after change " << i;
        inPlace += !list.empty();

        HSlotPos next{level, index};
        // Moves `next` behind the siblings whose trees it returns, in at most i bytes, so the
        // limit grows from 0 to 2992 during the test. The loop below collects the same siblings
        // singly and adds the marks that AppendListTo leaves out.
        std::string_view const trees = page.GetTreesInPlace(next, i);
        std::string siblings;
        for (HSlotPos at{level, index}; at.index < next.index; ++at.index) {
          HNode const node = page.GetNode(at);
          siblings += node.GetBytes(node.Size());
          if (!node.HasChildren()) continue;
          siblings += static_cast<char>(HNode::kBegin);
          page.AppendListTo(siblings, at);
          siblings += static_cast<char>(HNode::kEnd);
        }
        ASSERT_TRUE(trees == siblings && trees.size() <= static_cast<std::size_t>(i)) << "after change " << i;
        siblingsInPlace += !trees.empty();
      }
    }

    // Leaves in both directions, each with a higher key than the one before.
    std::vector<HSlotPos> leaves;
    HBKey<255> previous(KNull), key;
    for (HSlotPos leaf = page.FirstLeafBelow({0, 0}); leaf; leaf = page.NextLeaf(leaf)) {
      page.GetKeyOfSlot(leaf, key);
      ASSERT_LT(previous.Compare(key), 0);
      previous = key;
      leaves.push_back(leaf);
    }
    ASSERT_EQ(leaves.back(), page.LastLeafBelow({0, 0}));
    for (HSlotPos leaf = leaves.back(); leaf; leaf = page.PrevLeaf(leaf)) {
      ASSERT_EQ(leaf, leaves.back());
      leaves.pop_back();
    }
    ASSERT_TRUE(leaves.empty());
  }
  EXPECT_GT(inPlace, 100);
  EXPECT_GT(siblingsInPlace, 0);
}

// A page that outgrew its block is shared out between two, each of which can be read by itself; put together
// they are the old page again.
TEST_P(HPageChanges, SplitAndJoinedPagesAreTheOldOne) {
  // The extra half block lets the nodes outgrow the node area. Changes go on until at most 300
  // bytes are free; then comes a node of up to 1 + 3 + 2 + 999 = 1005 bytes, so the free space can
  // fall below 0.
  HPage overfull(HPage::kBlockSize / 2);
  overfull.SetNodeAreaSize(kNodeArea);
  overfull.FormatEmpty();
  overfull.AddHierarchy({0, 0});
  Model root;
  root.hasList = true;
  while (overfull.GetFreeSpace() > 300) ASSERT_NO_FATAL_FAILURE(Change(overfull, root));
  std::string const value(Random(1000), 'v');
  HSlotPos const last = overfull.LastLeafBelow({0, 0});
  overfull.InsertNode({0, 0}, last.index, HSubKey(reinterpret_cast<unsigned char const*>("\3\xFF\xFF\xFF")),
                      value.data(), static_cast<std::uint32_t>(value.size()));

  HPage left, right;
  left.SetNodeAreaSize(kNodeArea);
  right.SetNodeAreaSize(kNodeArea);
  HSlotPos const split = HPageSplit::InHalves(overfull);
  ASSERT_TRUE(left.TakeParts(overfull, split, right));
  EXPECT_GE(left.GetFreeSpace(), 0);
  EXPECT_GE(right.GetFreeSpace(), 0);
  HBKey<255> lastLeft, firstRight;
  left.GetLastKey(lastLeft);
  right.GetFirstKey(firstRight);
  EXPECT_LT(lastLeft.Compare(firstRight), 0);
  EXPECT_EQ(Hex(lastLeft.GetKeyString(), lastLeft.Length() + 1), KeyOf(overfull, split));

  HPage joined(HPage::kBlockSize / 2);
  joined.SetNodeAreaSize(kNodeArea);
  ASSERT_TRUE(joined.CopyNodes(left));
  joined.AppendPage(right);
  EXPECT_EQ(LeavesOf(joined), LeavesOf(overfull));
  // Equal leaves would not reveal a mark or a parent node that is there twice at the seam, but
  // equal sizes do.
  EXPECT_EQ(joined.UsedBytes(), overfull.UsedBytes());
}

// Crafted nodes can be larger than any that we write, so that no split makes them fit.
TEST(HPage, DoesNotSplitWhatCannotFit) {
  bool read = false;
  // 0F A0 is 4000, so the nodes take 5 + 4000 + 1 = 4006 bytes and fit. The node added below needs
  // 1004 more, and 5010 is beyond the area.
  auto const page = Read(Bytes("80 07 41 0F A0") + std::string(4000, 'x') + "\x40", 0, read);
  ASSERT_TRUE(read);
  HPage overfull(HPage::kBlockSize / 2);
  overfull.SetNodeAreaSize(kNodeArea);
  EXPECT_TRUE(overfull.CopyNodes(*page));
  std::string const value(1000, 'v');
  overfull.InsertNode({0, 0}, 1, HSubKey(HBKey<2>(0x40).GetKeyString() + 1), value.data(), 1000);
  HPage left, right;
  for (HPage* const part : {&left, &right}) {
    part->SetNodeAreaSize(kNodeArea);
    part->FormatEmpty();
  }
  EXPECT_FALSE(left.TakeParts(overfull, {1, 2}, right));
  EXPECT_EQ(left.UsedBytes(), 0);
}

// A page that is made up of what is left of others gets its missing markers one by one.
TEST(HPage, OpensAndClosesLevels) {
  bool read = false;
  auto const page = Read(Bytes("20 41 02 01 68 69"), 0, read);
  ASSERT_TRUE(read);
  // All four marks are missing. The calls for level 2 put 80 and 40 around the node 01, those for
  // level 1 around 41 and its list, and 6 bytes become 10.
  EXPECT_TRUE(page->OpenLevel(2));
  EXPECT_TRUE(page->CloseLevel(2));
  EXPECT_TRUE(page->OpenLevel(1));
  EXPECT_TRUE(page->CloseLevel(1));
  EXPECT_EQ(NodesOf(*page), Bytes("80 20 41 80 02 01 68 69 40 40"));
  EXPECT_TRUE(page->OpenLevel(4));  // nothing is there to stand below
  EXPECT_EQ(page->UsedBytes(), 10);
}

INSTANTIATE_TEST_SUITE_P(Random, HPageChanges, ::testing::Range(0, 8));

}  // namespace
}  // namespace Velmar
