/*
 * Sends what lies below a position through buffers as a stream of nodes, and builds trees from
 * such streams. SerializeSubTree fills one buffer per call and keeps its place in the position and
 * in a depth, which is 0 before the first piece and again after the last. DeserializeSubTree takes
 * the pieces in the same order and keeps its own place in the key of the open list. The tests
 * compare streams with each other, with fixed bytes and with models in memory, and also feed in
 * streams that must be refused.
 */
#include "HBSubTree.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "DBKeys.h"
#include "HBSupplier.h"
#include "TreeFile.h"
#include "TreeModel.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {
namespace {

// Reads what lies below a position in buffers of so many bytes, and calls a function between them.
template <class Between>
std::string Serialize(HBPosition position, std::uint32_t capacity, Between const& between) {
  std::string bytes;
  std::vector<unsigned char> buffer(capacity);
  std::int16_t depth = 0;
  for (bool done = false; !done;) {
    std::uint32_t used = 0;
    done = SerializeSubTree(buffer.data(), used, capacity, depth, position);
    EXPECT_EQ(done, depth == 0);
    // A piece that is not the last must bring some bytes, or this loop would never end.
    EXPECT_TRUE(done || used > 0);
    bytes.append(reinterpret_cast<char const*>(buffer.data()), used);
    // Also called after the last piece, when the walk is over.
    between();
  }
  return bytes;
}

// Each node that is missing, for whoever reads it whole. None of them comes into the file.
class Gives final : public HBSupplier {
public:
  bool Supply(HBAbstractKey const&, std::uint64_t) override { return false; }
  Found SupplyTree(HBAbstractKey const&, std::uint64_t, std::string& nodes) override {
    nodes = "given";
    return kHere;
  }
  void SupplyBelow(HBAbstractKey const&) override {}
  void SupplyRows(HBAbstractKey const&, std::uint64_t, std::size_t) override {}
  void SupplyRows(HBAbstractKey const&, std::span<std::uint64_t const>) override {}
  bool ShouldAsk(HBAbstractKey const&) override { return false; }
  std::size_t CountMissing(HBAbstractKey const&, std::span<std::uint64_t const>) override { return 0; }
};

// Not in the midst of the one before it, where the last piece has ended.
TEST(HBSubTreeTest, GoesOnBehindANodeThatWasGiven) {
  TreeFile file;
  HBPosition rows;
  rows.SetAnchorToRoot(file.Get());
  for (char const* const key : {"01.01", "01.02", "01.03", "03"}) rows.Put(Key(key), "value", 5);
  unsigned char bytes[100];
  std::uint32_t used = 0;
  std::int16_t depth = 0;
  // Puts the position at the list 01, where the walk then begins.
  ASSERT_TRUE(rows.NodeExists(Key("01")));
  // Twelve bytes are too few for the list 01, so the walk stops inside it, at depth 2, with
  // children still to come.
  ASSERT_FALSE(SerializeSubTree(bytes, used, 12, depth, rows));
  ASSERT_EQ(depth, 2);
  Gives gives;
  file->SetSupplier(&gives);
  std::string nodes;
  // The file has no 02, so the answer can only come from the supplier. The same position is used
  // on purpose: it still carries the place of the unfinished walk.
  EXPECT_TRUE(rows.ReadTree(Key("02"), nodes, 100));
  EXPECT_EQ(nodes, "given");
  // The supplier is destroyed before the file, which must not keep a pointer to it.
  file->SetSupplier(nullptr);
  used = 0;
  // Depth 0 begins a new walk from where ReadTree has left the position. Its first node has to be
  // 03, not 01.02 or 01.03 from the walk before.
  depth = 0;
  EXPECT_TRUE(SerializeSubTree(bytes, used, sizeof bytes, depth, rows));
  HBKey<255> key;
  HNode(bytes).GetKey(key);
  EXPECT_EQ(key.KeyToText(), u"03");
}

TEST(HBSubTreeTest, TravelsInPieces) {
  TreeFile file;
  HBPosition from;
  from.SetAnchorToRoot(file.Get());
  TreeModel model(1);
  for (int i = 0; i < 6000; ++i) {
    HBPosition at(from);
    model.ChangeAtRandom(at, 3000, true);
  }
  std::string const whole = Serialize(from, 64 << 20, [] {});
  // Ensures that the buffers of 1500 bytes below need at least 334 pieces, so that the walk is
  // interrupted often.
  EXPECT_GT(whole.size(), 500000u);
  // Pages that are changed meanwhile make the walk find its place again.
  HBPosition other(from);
  HBKey<2> const first(0);
  // If the model has made this key itself, putting and deleting it would change the tree, and the
  // streams could not be equal. Then the pages are left alone.
  bool const wasThere = other.NodeExists(first);
  // Compared to a bool, as a failed comparison of the strings would print both of them whole.
  bool const same = Serialize(from, 1500, [&] {
                      if (wasThere) return;
                      other.Put(first, "x", 1);
                      other.Delete(first);
                    }) == whole;
  EXPECT_TRUE(same);

  HBFile second(file.GetPath("second.jkd12"));
  ASSERT_EQ(second.CreateOpen(), 0);
  HBPosition to;
  to.SetAnchorToRoot(&second);
  HBKey<255> openList(KNull);
  std::int16_t depth = 0;
  for (bool done = false; !done;) {
    unsigned char buffer[5000];
    std::uint32_t used = 0;
    bool failed = false;
    done = SerializeSubTree(buffer, used, sizeof buffer, depth, from);
    // The receiver must find the end in the very piece that the sender calls its last, not earlier
    // and not later.
    EXPECT_EQ(DeserializeSubTree(buffer, 0, used, openList, to, failed), done);
    ASSERT_FALSE(failed);
  }
  EXPECT_EQ(model.Compare(to), "");
}

TEST(HBSubTreeTest, WritesNodesAsPagesHoldThem) {
  TreeFile file;
  HBPosition at(file.Get(), HBKey<2>(1));
  at.Put(HBKey<2>(1), "hi", 2);
  at.PutNode(HBKey<2>(2));
  at.GetBegin();
  // Fixed bytes show a change of the format even when writer and reader still agree with each
  // other.
  EXPECT_EQ(Serialize(at, 100, [] {}), std::string("\x80\x02\x01hi\x20\x02\x80\x40\x40", 10));
}

TEST(HBSubTreeTest, RefusesWhatIsNoTree) {
  TreeFile file;
  std::string const deep = [] {
    std::string nodes;
    for (int i = 0; i < 20; ++i) nodes += "\x80\x20\x01";
    return nodes;
  }();
  std::string const longKey = std::string("\x18\xDB", 2) + std::string(219, 'k');
  struct {
    char const* what;
    // The bytes of "no key" have a zero among them, so they need their length given; a bare
    // literal would end there.
    std::string bytes;
    // A refusal ends the exchange too: where failed is expected, done is as well. Only "more to
    // come" leaves it open, with its node stored already.
    bool done;
    bool failed;
    // Null where it does not matter what was stored before the refusal.
    char const* stored;
  } const cases[] = {
      {"one node and the end", std::string("\x80\x02\x01hi\x40", 6), true, false, "01=6869"},
      {"more to come", std::string("\x80\x02\x01hi", 5), false, false, "01=6869"},
      {"a node cut off", std::string("\x80\x02\x01h", 4), true, true, ""},
      {"a length beyond the buffer", std::string("\x80\x07\x01\xFF\xFFhi", 7), true, true, ""},
      {"no marker that there is", std::string("\x80\xC1\x01hi", 5), true, true, ""},
      {"no key", std::string("\x80\x1A\x00\x01hi", 6), true, true, ""},
      {"a list with a value", std::string("\x80\x22\x01hi", 5), true, true, ""},
      {"lists too deep", deep, true, true, nullptr},
      {"a key too long below another",
       "\x80" + std::string("\x38\xDB", 2) + std::string(219, 'k') + "\x80" + longKey, true, true, nullptr},
      {"a list without room for its markers",
       "\x80" + std::string("\x38\xDB", 2) + std::string(219, 'k') + "\x80\x38\x1F" + std::string(31, 'k') +
           "\x80\x40",
       true, true, nullptr},
      {"ends alone", "\x40\x40", true, false, ""},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.what);
    HBPosition at;
    // Has to leave an empty list each time: "a node cut off" expects nothing, though the case
    // before it has stored 01 under the same key.
    at.PutAnchor(file.Get(), HBKey<2>(1));
    HBKey<255> openList(KNull);
    bool failed = false;
    // In memory of its own, so that the address sanitizer sees who reads on.
    std::vector<unsigned char> const bytes(c.bytes.begin(), c.bytes.end());
    EXPECT_EQ(
        DeserializeSubTree(bytes.data(), 0, static_cast<std::uint32_t>(bytes.size()), openList, at, failed),
        c.done);
    EXPECT_EQ(failed, c.failed);
    if (c.stored) {
      EXPECT_EQ(Show(at), c.stored);
    }
  }
  EXPECT_EQ(file->Verify(nullptr), 0);
}

// Records of some sizes come in runs, as somebody asks for them, behind and between those that are there; some have gone again.
TEST(HBSubTreeTest, RunsOfRecordsComeBetweenOthers) {
  std::mt19937 random(7);
  for (int round = 0; round < 60; ++round) {
    TreeFile file;
    HBPosition rows(file.Get(), KItems);
    rows.SetAnchor(file.Get(), KItems);
    std::map<std::uint64_t, std::string> expected;
    for (int run = 0; run < 60; ++run) {
      std::uint64_t row = 1 + random() % 3000;
      std::string trees;
      for (std::size_t count = 1 + random() % (random() % 3 == 0 ? 500 : 20); count > 0; --count, ++row) {
        // The row still moves on, so the trees stay in ascending order with gaps: with 12 there
        // already, a run of four from 11 brings 11, 13 and 14. If all its rows are there, the run
        // is empty.
        if (expected.contains(row)) continue;
        std::string const value(1 + random() % (random() % 50 == 0 ? 900 : 60),
                                static_cast<char>('a' + row % 26));
        HBSerialKey<9> const key(row);
        HNode::OpenList(trees, HSubKey(key.GetKeyString() + 1));
        HBKey<2> const field(1);
        HNode::AppendTo(trees, HSubKey(field.GetKeyString() + 1), value);
        HNode::CloseList(trees);
        expected[row] = value;
      }
      PutTreesInOrder(rows, trees);
      for (int gone = static_cast<int>(random() % 6); gone > 0 && !expected.empty(); --gone) {
        // Takes the first record at or behind a random row, and none if that lies behind the last
        // one.
        auto const at = expected.lower_bound(random() % 3000);
        if (at == expected.end()) continue;
        EXPECT_TRUE(rows.Delete(HBSerialKey<9>(at->first)));
        expected.erase(at);
      }
    }
    std::map<std::uint64_t, std::string> found;
    HBKey<255> row;
    HBPosition reader(rows);
    for (rows.GetBegin(); rows.GetNext(row) != HBPosition::kNoNode;) {
      HBKey<255> path(row);
      path.Append(HBKey<2>(1));
      char value[1000];
      std::uint32_t size = 0;
      // A second position, so that reading does not disturb the walk over the rows. A value that
      // is not found stays empty and so differs from the expected one, which has at least one
      // byte.
      reader.Get(path, value, size, sizeof value);
      found[row.GetSerialKeyValue()] = std::string(value, size);
    }
    ASSERT_EQ(found, expected) << round;
  }
}

}  // namespace
}  // namespace Velmar
