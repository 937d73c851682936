/*
 * Checks the positions through which a tree file is read and changed: values of many kinds, lists
 * and anchors, steps, streams and copies of whole sub-trees. Most tests make changes through a
 * position at the root and compare the tree with the text from Show, where a leaf is written as
 * key=hex and a list as key(...). Larger tests keep a model in memory or verify the file at the
 * end. Suppliers stand in for other users who change the file in the middle of a call.
 */
#include "HBPosition.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "HBBulkPosition.h"
#include "HBStreams.h"
#include "HBSupplier.h"
#include "TreeFile.h"
#include "support/ByteBuffer.h"
#include "vaultine/btree/HPosInfo.h"

namespace Velmar {
namespace {

class HBPositionTest : public ::testing::Test {
protected:
  void SetUp() override { root.SetAnchorToRoot(file.Get()); }

  TreeFile file;
  HBPosition root;
};

// The pattern repeats after 23 letters, which doesn't divide 1000, so swapped or shifted pieces
// would show. Letter 1000 is 'a' + 1000 % 23 = 'a' + 11 = 'l', the 6C in the expected texts.
std::string Letters(std::size_t count) {
  std::string text(count, ' ');
  for (std::size_t i = 0; i < count; ++i) text[i] = static_cast<char>('a' + i % 23);
  return text;
}

void PutText(HBPosition& at, char const* key, std::string const& value) {
  at.Put(Key(key), value.data(), static_cast<std::uint32_t>(value.size()));
}

// --- Values ------------------------------------------------------------------------------------------------

TEST_F(HBPositionTest, StoresValuesInOneNodeOrInPieces) {
  // Up to 1000 bytes stay in a single leaf. A longer value becomes a list, with its size under 00
  // and pieces of at most 1000 bytes from 01 on: 2500 is 9C4 and takes pieces of 1000, 1000 and
  // 500. The flag asLong asks for a list at any size.
  struct {
    std::uint32_t size;
    bool asLong;
    char const* stored;
  } const cases[] = {
      {0, false, "05="},
      {1, false, "05=61"},
      {1000, false, "05=<1000>"},
      {1001, false, "05(00=000003E9 01=<1000> 02=6C)"},
      {2500, false, "05(00=000009C4 01=<1000> 02=<1000> 03=<500>)"},
      {10, true, "05(00=0000000A 01=6162636465666768696A)"},
      {0, true, "05(00=00000000)"},
  };
  // Each replaces the one before it, whatever that was.
  for (auto const& c : cases) {
    SCOPED_TRACE(c.stored);
    std::string const value = Letters(c.size);
    BlobProxy source = BlobProxy::Of(value.data(), c.size);
    root.Put(Key("05"), source, c.asLong);
    EXPECT_EQ(Show(root), c.stored);

    bool const branch = std::string_view(c.stored).find('(') != std::string_view::npos;
    // The question marks show that Get clears the buffer behind the value, up to the 3000 bytes it
    // was given.
    std::string read(3000, '?');
    std::uint32_t size = 0;
    EXPECT_EQ(root.Get(Key("05"), read.data(), size, 3000),
              branch ? HBPosition::kBranchNode : HBPosition::kLeafNode);
    EXPECT_EQ(size, c.size);
    EXPECT_EQ(read, value + std::string(3000 - c.size, '\0'));
    // With true as the last argument just the node itself is read, so a value in pieces yields no
    // bytes.
    BlobProxy nodeOnly(read.data(), 3000);
    root.Get(Key("05"), nodeOnly, true);
    EXPECT_EQ(nodeOnly.GetPosition(), branch ? 0 : c.size);
  }
}

TEST_F(HBPositionTest, ReadsNoMoreThanTheBufferHolds) {
  PutText(root, "01", Letters(1500));
  char buffer[1201];
  // The mark behind the 1200 bytes shows that nothing is written past the given room, although the
  // second piece reaches to byte 1500.
  buffer[1200] = '!';
  std::uint32_t size = 0;
  root.Get(Key("01"), buffer, size, 1200);
  EXPECT_EQ(size, 1200u);
  EXPECT_EQ(std::string(buffer, 1201), Letters(1200) + "!");
}

TEST_F(HBPositionTest, StoresTexts) {
  unistring const wide = u"αβγ世界𝄞";
  // Characters such as ü take one byte here. A text in pieces has its size in bytes and then in
  // units under 00: "aβ" takes 4 bytes for 2 units.
  struct {
    unistring text;
    char const* stored;
  } const cases[] = {
      {u"", "01="},
      {u"Grüße", "01=4772FCDF65"},
      {unistring(1000, u'x'), "01=<1000>"},
      {unistring(1001, u'x'), "01(00=000003E9000003E900000004 01=<1000> 02=78)"},
      // One Greek letter brings its window with it: more bytes than units.
      {u"aβ", "01(00=0000000400000002 01=61"},
  };
  for (auto const& c : cases) {
    root.Put(Key("01"), c.text);
    // Compares just the beginning, since the last expected text stops after the first byte of its
    // piece.
    EXPECT_EQ(Show(root).substr(0, std::strlen(c.stored)), c.stored);
    unistring read = u"old";
    EXPECT_NE(root.Get(Key("01"), read), HBPosition::kNoNode);
    EXPECT_EQ(read, c.text);
  }
  root.Put(Key("02"), wide);
  HBUnicodeIStream stream(root, Key("02"));
  EXPECT_EQ(stream.SizeOf(), wide.size());
  EXPECT_EQ(stream.GetMetaData(), 0u);
  char16_t unit = 0;
  // Seek counts UTF-16 units and not bytes, and works backwards too. Unit 4 is the fifth
  // character, as the first five take one unit each.
  EXPECT_TRUE(stream.Seek(4) && stream.Get(unit));
  EXPECT_EQ(unit, u'界');
  EXPECT_TRUE(stream.Seek(1) && stream.Get(unit));
  EXPECT_EQ(unit, u'β');
  EXPECT_TRUE(stream.CheckStream());

  unistring read = u"old";
  EXPECT_EQ(root.Get(Key("03"), read), HBPosition::kNoNode);
  PutText(root, "03", "\x1D");  // ends in the middle of a unit
  PutText(root, "04", "\x0C");  // no such tag
  EXPECT_EQ(root.Get(Key("04"), read), HBPosition::kNoNode);
  // A failed read empties the text, so the caller doesn't go on with the "old" one.
  EXPECT_EQ(read, u"");
}

TEST_F(HBPositionTest, StoresNumbersBigEndian) {
  root.PutSwapped(Key("01"), 1);
  root.PutSwapped(Key("02"), short{-2});
  root.PutSwapped(Key("03"), 1.0);
  root.PutSwapped(Key("04"), true);
  root.PutSwapped(Key("05"), 0x0102030405060708LL);
  root.PutNode(Key("06"));
  EXPECT_EQ(Show(root), "01=00000001 02=FFFE 03=3FF0000000000000 04=01 05=0102030405060708 06()");

  int four = 0;
  EXPECT_TRUE(root.GetSwapped(Key("01"), four));
  EXPECT_EQ(four, 1);
  long long eight = -1;
  short two = -1;
  // The width has to match exactly: a value of four bytes is read neither as eight nor as two. The
  // sign doesn't matter, so FFFE, stored as -2, comes back as 65534 below.
  EXPECT_FALSE(root.GetSwapped(Key("01"), eight));  // another width
  EXPECT_FALSE(root.GetSwapped(Key("01"), two));
  unsigned short two2 = 0;
  EXPECT_TRUE(root.GetSwapped(Key("02"), two2));
  EXPECT_EQ(two2, 65534);
  PutText(root, "07", "\x02");
  bool flag = false;
  EXPECT_TRUE(root.GetSwapped(Key("07"), flag));
  EXPECT_TRUE(flag);
  EXPECT_FALSE(root.GetSwapped(Key("08"), flag));
  // A missing value resets the flag, which was true from the read before.
  EXPECT_FALSE(flag);

  root.GetBegin();
  std::string found;
  HBKey<255> key;
  // Of the seven nodes, 01 alone has four bytes. The others have two, eight or one, or are a list,
  // and each of them gives a false.
  for (int i = 0; i < 7; ++i) found += root.GetNextSwapped(key, four) ? '4' : '-';
  EXPECT_EQ(found, "4------");
  root.GetEnd();
  EXPECT_TRUE(root.GetPrevSwapped(key, flag));
  EXPECT_EQ(key, Key("07"));
}

TEST_F(HBPositionTest, StoresKeysAsValues) {
  root.Put(Key("01"), Key("05.FFFE"));
  root.Put(Key("02"), KNull);
  // A key is stored with a length byte before each sub-key, so 05.FFFE becomes 01 05 02 FF FE, and
  // the null key an empty value.
  EXPECT_EQ(Show(root), "01=010502FFFE 02=");
  HBKey<255> value;
  EXPECT_EQ(root.Get(Key("01"), value, 0), HBPosition::kLeafNode);
  EXPECT_EQ(value, Key("05.FFFE"));
  EXPECT_EQ(root.Get(Key("02"), value, 0), HBPosition::kLeafNode);
  EXPECT_EQ(value, KNull);

  // A damaged file may have a longer one than there is room for.
  root.Put(Key("03"), "123456789012", 12);
  // The byte after the key shows whether reading twelve bytes into room for seven runs over the
  // end.
  struct {
    HBKey<7> key;
    unsigned char behind = 0x55;
  } shorter;
  root.Get(Key("03"), shorter.key);
  EXPECT_EQ(shorter.key.Length(), 7u);
  EXPECT_EQ(shorter.behind, 0x55);
}

TEST_F(HBPositionTest, TransformsInPlace) {
  struct Append : HBTransformer {
    using HBTransformer::HBTransformer;
    // Gets whether the node exists and finds its value in the blob. The answer decides whether the
    // changed blob is stored or dropped.
    bool operator()(bool exists) override {
      existed = exists;
      Blob().Append("+", 1);
      return stores;
    }
    bool existed = false;
    bool stores = true;
  };
  char buffer[16];
  auto const transform = [&](bool stores) {
    Append append(buffer, sizeof buffer);
    append.stores = stores;
    root.Transform(Key("05.01"), append);
    return append.existed;
  };
  // The first call finds nothing and stores nothing. The next two store "+" and "++", and the last
  // one changes the buffer alone, so the file keeps 2B2B.
  EXPECT_FALSE(transform(false));
  EXPECT_EQ(Show(root), "");
  EXPECT_FALSE(transform(true));
  EXPECT_TRUE(transform(true));
  EXPECT_TRUE(transform(false));
  EXPECT_EQ(Show(root), "05(01=2B2B)");
}

// --- Nodes and anchors -------------------------------------------------------------------------------------

TEST_F(HBPositionTest, ReplacesAndDeletesWholeLists) {
  PutText(root, "05.01.01", "a");
  PutText(root, "05.02", "b");
  PutText(root, "06", "c");
  EXPECT_EQ(Show(root), "05(01(01=61) 02=62) 06=63");
  EXPECT_EQ(root.Get(Key("05")), HBPosition::kBranchNode);
  EXPECT_EQ(root.Get(Key("05.02")), HBPosition::kLeafNode);
  EXPECT_EQ(root.Get(Key("05.02.01")), HBPosition::kNoNode);

  PutText(root, "05.01", "x");  // a value takes the place of a list
  EXPECT_EQ(Show(root), "05(01=78 02=62) 06=63");
  PutText(root, "05.01.07.09", "y");  // and a list that of a value
  EXPECT_EQ(Show(root), "05(01(07(09=79)) 02=62) 06=63");
  // 05 exists, so its children stay. PutNode further down empties the same list.
  root.PutNodeIfMissing(Key("05"));
  EXPECT_EQ(root.Get(Key("05.02")), HBPosition::kLeafNode);
  EXPECT_TRUE(root.Delete(Key("05.01")));
  EXPECT_FALSE(root.Delete(Key("05.01")));
  EXPECT_EQ(Show(root), "05(02=62) 06=63");
  root.PutNode(Key("05"));
  EXPECT_EQ(Show(root), "05() 06=63");

  HBKey<255> marker;
  // List 05 exists and 07 doesn't. In both cases the value is dropped, but the attempt still
  // creates 07 as an empty list.
  for (char const* const end : {"05", "07"}) {
    marker = Key(end);
    marker.Append(HBKey<2>(2, 0x00, 0x01, 0));
    root.Put(marker, "lost", 4);  // the begin of a list is no place for a value
    EXPECT_FALSE(root.Delete(marker));
  }
  EXPECT_EQ(Show(root), "05() 06=63 07()");
  EXPECT_TRUE(root.DeleteBelow());
  EXPECT_EQ(Show(root), "");
  EXPECT_EQ(file->Verify(nullptr), 0);
}

// A record goes in as one change, whether or not it has room where it belongs, is there already or is too
// large for that.
TEST_F(HBPositionTest, PutsWholeLists) {
  HBPosition const rows(file.Get(), HBKey<2>(7));
  std::map<std::uint32_t, std::map<std::uint32_t, std::string>> model;
  std::mt19937 random(3);
  HBPosition record;
  for (std::uint32_t i = 0; i < 3000; ++i) {
    std::uint32_t const row =
        i < 2000 ? i : random() % 4000;  // first in order, then between and over the others
    std::map<std::uint32_t, std::string>& values = model[row];
    values.clear();
    // One record in a hundred gets 80 draws, the others at most 11. Repeated keys overwrite each
    // other in the map, so the list never has duplicates. In one record of fifty a value can have
    // up to 1000 bytes.
    std::uint32_t const count = i % 100 == 99 ? 80 : random() % 12;
    for (std::uint32_t k = 0; k < count; ++k)
      values[random() % 300] = std::string(random() % (i % 50 == 0 ? 1001 : 40), static_cast<char>(k));
    std::vector<HBSerialKey<5>> keys;
    for (auto const& [key, value] : values) keys.emplace_back(key);
    std::vector<HBPosition::KeyValue> list;
    // The list points into keys, which therefore has to be complete first: if it grew now, it
    // could move and leave those pointers dangling.
    for (auto const& [key, value] : values) list.push_back({&keys[list.size()], value});
    // One list in ten is given backwards, so the keys needn't be in order.
    if (i % 10 == 9) std::reverse(list.begin(), list.end());
    record.PutAnchor(rows, HBSerialKey<5>(row), list);
    record.Put(HBSerialKey<5>(1000), "x", 1);  // the position is at the new node
    values[1000] = "x";
  }
  for (auto const& [row, values] : model) {
    SCOPED_TRACE(row);
    ASSERT_TRUE(record.GetAnchor(rows, HBSerialKey<5>(row)));
    std::map<std::uint32_t, std::string> found;
    record.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
      EXPECT_EQ(state, HBPosition::kLeafNode);
      found[static_cast<std::uint32_t>(key.GetSerialKeyValue())] = value;
    });
    EXPECT_EQ(found, values);
  }
  EXPECT_EQ(file->Verify(nullptr), 0);
}

TEST_F(HBPositionTest, AnchorsAtNodes) {
  PutText(root, "05.01", "a");
  PutText(root, "06", "b");
  HBPosition at;
  // A failed GetAnchor leaves the position without a valid anchor, and reads through it find
  // nothing.
  EXPECT_FALSE(at.GetAnchor(root, Key("07")));
  EXPECT_FALSE(at.IsValid(true));
  EXPECT_EQ(at.Get(Key("01")), HBPosition::kNoNode);
  EXPECT_FALSE(at.GetAnchor(root, Key("06")));  // holds a plain value
  EXPECT_TRUE(at.GetAnchor(root, Key("05")));
  EXPECT_EQ(at.GetAnchorPath(), Key("05"));
  EXPECT_EQ(Show(at), "01=61");

  // SetAnchor answers whether it had to make the list. It keeps one that is there, turns the plain
  // value of 06 into an empty list and makes the missing parent of 07.01.
  EXPECT_FALSE(at.SetAnchor(root, Key("05")));  // it was there
  EXPECT_EQ(Show(at), "01=61");
  EXPECT_TRUE(at.SetAnchor(root, Key("06")));
  EXPECT_TRUE(at.SetAnchor(root, Key("07.01")));
  EXPECT_EQ(at.GetAnchorPath(), Key("07.01"));
  EXPECT_EQ(Show(root), "05(01=61) 06() 07(01())");

  // Unlike SetAnchor, PutAnchor empties a list that exists already.
  at.PutAnchor(root, Key("05"));
  EXPECT_EQ(Show(root), "05() 06() 07(01())");
  PutText(at, "02", "c");

  at.SetAnchor(root, Key("07.01"));
  // Climbs from 07.01 to 07 and then to the root, where there is nothing above and the third call
  // fails.
  EXPECT_TRUE(at.HoistAnchor());
  EXPECT_EQ(Show(at), "01()");
  EXPECT_TRUE(at.HoistAnchor());
  EXPECT_FALSE(at.HoistAnchor());
  HBKey<255> key;
  at.GetBegin();
  EXPECT_EQ(at.GetNext(key), HBPosition::kBranchNode);
  HBPosition below;
  below.SetAnchor(at);  // at the child where it stands
  EXPECT_EQ(Show(below), "02=63");

  // The position below keeps its anchor although the list has gone. IsValid(false) notices that,
  // while IsValid(true) doesn't.
  root.Delete(Key("05"));
  EXPECT_TRUE(below.IsValid(true));
  EXPECT_FALSE(below.IsValid(false));
  EXPECT_EQ(below.Get(Key("02")), HBPosition::kNoNode);
}

// Somebody else makes each second list of them after it was missed and before it is made.
class Overtaking : public HBSupplier {
public:
  explicit Overtaking(HBFile* file) : mFile(file) {}
  bool Supply(HBAbstractKey const& path, std::uint64_t) override {
    // OnlyLooking keeps the Put below from coming back here. The counter moves on just for paths
    // of two sub-keys, so the first, third and fifth such request make the list. The answer is
    // false even then, so the caller goes on to make a list that is already there.
    if (OnlyLooking::IsOn() || path.SubKeyCount() != 2 || mCount++ % 2 != 0) return false;
    OnlyLooking const looking;
    HBPosition(mFile, path).Put(HBKey<2>(1), "first", 5);
    return false;
  }
  Found SupplyTree(HBAbstractKey const&, std::uint64_t, std::string&) override { return kNothing; }
  void SupplyBelow(HBAbstractKey const&) override {}
  void SupplyRows(HBAbstractKey const&, std::uint64_t, std::size_t) override {}
  void SupplyRows(HBAbstractKey const&, std::span<std::uint64_t const>) override {}
  bool ShouldAsk(HBAbstractKey const&) override { return false; }
  std::size_t CountMissing(HBAbstractKey const&, std::span<std::uint64_t const>) override { return 0; }

protected:
  HBFile* const mFile;
  unsigned mCount = 0;
};

TEST_F(HBPositionTest, EntersListsThatOthersMakeMeanwhile) {
  constexpr std::uint32_t kLists = 3001;
  HBPosition lists(file.Get(), Key("01"));
  Overtaking others(file.Get());
  file->SetSupplier(&others);
  for (std::uint32_t i = 0; i < kLists; ++i) {
    HBPosition list;
    // 1000 and 3001 have no common factor, so i * 1000 % 3001 reaches each number from 0 to 3000
    // once: the keys run 1, 1001, 2001, 3001, 1000 and so on. For an even i the other one was
    // first, so SetAnchor finds the list and answers false.
    ASSERT_EQ(list.SetAnchor(lists, HBSerialKey<5>(1 + i * 1000 % kLists)), i % 2 != 0);  // in all places
    list.Put(HBKey<2>(2), "second", 6);
  }
  // The supplier is a local variable and the file outlives it, so it must be taken out before the
  // test ends.
  file->SetSupplier(nullptr);
  for (std::uint32_t i = 0; i < kLists; ++i) {
    HBPosition list;
    ASSERT_TRUE(list.GetAnchor(lists, HBSerialKey<5>(1 + i * 1000 % kLists)));
    // Where the other one was first, its value must still stand beside the second, not be wiped by
    // a list made over it.
    ASSERT_EQ(Show(list), i % 2 != 0 ? "02=7365636F6E64" : "01=6669727374 02=7365636F6E64");
  }
  EXPECT_EQ(file->Verify(nullptr), 0);
}

TEST_F(HBPositionTest, LeavesListsThatOthersMakeMeanwhile) {
  Overtaking others(file.Get());
  file->SetSupplier(&others);
  // The list is missing when it is looked for and exists when it should be made. It must not be
  // emptied then.
  root.PutNodeIfMissing(Key("01.05"));
  file->SetSupplier(nullptr);
  EXPECT_EQ(Show(root), "01(05(01=6669727374))");
}

// Or replaces a long text whenever the file is free.
class Replacing final : public Overtaking {
public:
  using Overtaking::Overtaking;
  // Writes 3000 equal letters, from b to u by turns, so a text put together from two versions
  // would have two different letters.
  void SupplyBelow(HBAbstractKey const&) override {
    HBPosition(mFile, KNull).Put(Key("01"), unistring(3000, static_cast<char16_t>(u'b' + mCount++ % 20)));
  }
};

TEST_F(HBPositionTest, ReadsLongTextsInOnePiece) {
  root.Put(Key("01"), unistring(3000, u'a'));
  Replacing others(file.Get());
  file->SetSupplier(&others);
  unistring text;
  EXPECT_EQ(root.Get(Key("01"), text), HBPosition::kBranchNode);
  // Which version is read is left open. It only has to be the same letter from the first unit to
  // the last, over all its pieces.
  EXPECT_EQ(text, unistring(3000, text.at(0)));
  std::string bytes(3000, ' ');
  std::uint32_t size = 0;
  root.Get(Key("01"), bytes.data(), size, 3000);
  EXPECT_EQ(bytes, std::string(3000, bytes[0]));
  file->SetSupplier(nullptr);
}

TEST_F(HBPositionTest, DoesNothingWithoutAnOpenFile) {
  PutText(root, "01", "a");
  HBPosition const copy(root);
  ASSERT_EQ(file->Close(), 0);
  HBPosition nowhere;
  // One position never had a file and the other's file has been closed. Both must refuse
  // everything quietly, and the size stays at 7 since nothing was read.
  for (HBPosition* const position : {&nowhere, &root}) {
    char buffer[4];
    std::uint32_t size = 7;
    HBKey<255> key;
    PutText(*position, "02", "b");
    position->PutNode(Key("03"));
    position->GetBegin();
    EXPECT_EQ(position->Get(Key("01"), buffer, size, 4), HBPosition::kNoNode);
    EXPECT_EQ(size, 7u);
    EXPECT_EQ(position->GetNext(key), HBPosition::kNoNode);
    EXPECT_FALSE(position->Delete(Key("01")) || position->DeleteBelow() || position->HoistAnchor() ||
                 position->IsValid(false));
    EXPECT_FALSE(HBPosition().GetAnchor(*position, Key("01")));
  }
  ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
  // The position is anchored anew after the file was reopened. The old value is still there, and
  // none of the attempts in between has left anything.
  root.SetAnchorToRoot(file.Get());
  EXPECT_EQ(Show(root), "01=61");
}

TEST_F(HBPositionTest, RefusesKeysThatAreTooDeepOrTooLongOrDamaged) {
  HBKey<255> deep(KNull);
  // Sixteen levels are the most a path can have, and the seventeenth is refused further down
  // without an error.
  for (int i = 1; i <= 16; ++i) deep.Append(HBKey<2>(i));
  root.Put(deep, "x", 1);
  EXPECT_EQ(root.Get(deep), HBPosition::kLeafNode);
  HBPosition at;
  EXPECT_FALSE(at.SetAnchor(root, deep));            // there is no level below it
  EXPECT_EQ(root.Get(deep), HBPosition::kLeafNode);  // which costs it nothing
  deep.Append(HBKey<2>(17));
  root.Put(deep, "x", 1);
  EXPECT_EQ(root.Get(deep), HBPosition::kNoNode);

  std::string const bytes(200, 'k');
  HBKey<255> const longKey(bytes.data(), 200);
  at.SetAnchor(root, longKey);
  at.Put(longKey, "x", 1);  // 402 bytes in all
  EXPECT_EQ(Show(at), "");
  // The markers of a list need room behind its path.
  for (int i = 0; i < 100; ++i) {
    HBKey<255> list(longKey);
    // The path has 201 + 53 = 254 bytes with its length bytes and would still fit into 255, but a
    // marker such as 02 00 01 behind it would make 257.
    list.Append(HBKey<53>((std::to_string(100 + i) + bytes).data(), 52));
    root.PutNode(list);
  }
  EXPECT_EQ(Show(at), "");

  // What a damaged file has for a key: its sub-key would end behind it.
  unsigned char const bytesOfKey[] = {3, 9, 'a', 'b'};
  HBKey<255> const damaged(bytesOfKey);
  root.Put(damaged, "x", 1);
  EXPECT_EQ(root.Get(damaged), HBPosition::kNoNode);
  EXPECT_EQ(file->Verify(nullptr), 0);
}

// --- Steps -------------------------------------------------------------------------------------------------

// Lists that fill one page, several, or many, between others that are short.
TEST_F(HBPositionTest, StepsOverPagesAndNestedLists) {
  for (unsigned const count : {1u, 30u, 3000u}) {
    SCOPED_TRACE(count);
    root.DeleteBelow();
    PutText(root, "01", "first");
    HBPosition list;
    list.SetAnchor(root, Key("02"));
    for (unsigned i = 1; i <= count; ++i) {
      HBPosition below;
      below.SetAnchor(list, HBSerialKey<9>(i));
      for (int k = 1; k <= 3; ++k) below.Put(HBKey<2>(k), Letters(50).data(), 50);
    }
    PutText(root, "03", "last");

    HBKey<255> key;
    std::string found;
    // A whole list counts as one step, so 02 appears once in each direction however many pages it
    // fills. At either end the position stays beyond the last node, and the first step back gives
    // that node again.
    root.GetBegin();
    while (root.GetNext(key) != HBPosition::kNoNode) found += key.KeyToText().ToUTF8() + ' ';
    EXPECT_EQ(root.GetNext(key), HBPosition::kNoNode);  // stays at the end
    while (root.GetPrev(key) != HBPosition::kNoNode) found += key.KeyToText().ToUTF8() + ' ';
    EXPECT_EQ(root.GetPrev(key), HBPosition::kNoNode);
    EXPECT_EQ(found, "01 02 03 03 02 01 ");

    unsigned steps = 0;
    list.GetBegin();
    for (; list.GetNext(key) == HBPosition::kBranchNode; ++steps)
      ASSERT_EQ(key.GetSerialKeyValue(), steps + 1);
    EXPECT_EQ(steps, count);
    // The loop above ended behind the last list with steps equal to count, so going back must meet
    // the same numbers in reverse.
    for (; list.GetPrev(key) == HBPosition::kBranchNode; --steps) ASSERT_EQ(key.GetSerialKeyValue(), steps);
    EXPECT_EQ(steps, 0u);
    root.Get(Key("02"));
    // Each list holds three values of 50 bytes. Only values count, not keys, so 30 lists give
    // 4500.
    EXPECT_EQ(root.SizeOfBelow(), count * 150);  // of the child where it stands
  }
}

TEST_F(HBPositionTest, GoesOnFromWhereItStoodAfterChanges) {
  for (char const* key : {"02", "04", "06", "08"}) PutText(root, key, "x");
  HBKey<255> key;
  struct {
    char const* at;
    char const* deleted;
    char const* next;
    char const* previous;
  } const cases[] = {
      {"04", nullptr, "06", "02"}, {"05", nullptr, "06", "04"},  // a gap
      {"01", nullptr, "02", ""},   {"09", nullptr, "", "08"},
      {"04", "04", "06", "02"},  // what it stood on is gone
      {"08", "08", "", "06"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.at);
    for (bool const forward : {true, false}) {
      HBPosition walk(root);
      HBPosition other(root);
      walk.Get(Key(c.at));
      // Going forward, the walking position deletes its own node, and going backward another one
      // does it. A list that comes and goes elsewhere shifts the nodes in between.
      if (c.deleted) {
        (forward ? walk : other).Delete(Key(c.deleted));
        PutText(other, "01.01", "elsewhere");
        other.Delete(Key("01"));
      }
      HBPosition::NodeState const state = forward ? walk.GetNext(key) : walk.GetPrev(key);
      EXPECT_EQ(state ? key.KeyToText().ToUTF8() : "", forward ? c.next : c.previous);
      // Puts the node back, so that each case starts with 02, 04, 06 and 08.
      if (c.deleted) PutText(root, c.deleted, "x");
    }
  }
}

TEST_F(HBPositionTest, ReadsInBulk) {
  // The keys are the even numbers up to 1000, and key 2 * i has i % 100 letters: key 42 belongs to
  // i = 21 and has 21.
  for (int i = 1; i <= 500; ++i) root.Put(HBSerialKey<9>(2 * i), Letters(i % 100).data(), i % 100);
  HBBulkPosition bulk;
  HBPosition nowhere;
  EXPECT_FALSE(bulk.Grab(nowhere));
  ASSERT_TRUE(bulk.Grab(root));
  char buffer[100];
  std::uint32_t length = 0;
  HBKey<255> key;
  EXPECT_EQ(bulk.Get(HBSerialKey<9>(42), buffer, length, 100), HBPosition::kLeafNode);
  EXPECT_EQ(std::string(buffer, length), Letters(21));
  EXPECT_EQ(bulk.Get(HBSerialKey<9>(43), buffer, length, 100), HBPosition::kNoNode);
  // The search for the missing 43 has left the position in the gap, so the next key is 44, which
  // is i = 22.
  for (std::uint64_t i = 22; i <= 500; ++i) {
    ASSERT_EQ(bulk.GetNext(key, buffer, length, 100), HBPosition::kLeafNode);
    ASSERT_EQ(key.GetSerialKeyValue(), 2 * i);
    ASSERT_EQ(std::string(buffer, length), Letters(i % 100));
  }
  EXPECT_EQ(bulk.GetNext(key), HBPosition::kNoNode);
  bulk.Release();
  // The bulk reader moved root itself to the end, so one step back gives the last key.
  EXPECT_EQ(root.GetPrev(key), HBPosition::kLeafNode);
  EXPECT_EQ(key.GetSerialKeyValue(), 1000u);
}

// --- Streams -----------------------------------------------------------------------------------------------

TEST_F(HBPositionTest, StreamsBytesInPieces) {
  // The parts are written with a flush() between them, which ends a piece, so 10 and 5 bytes make
  // a list with the size 0F. A single part of up to 1000 bytes becomes a plain leaf, and no part
  // at all an empty one.
  struct {
    std::vector<std::uint32_t> parts;
    char const* stored;
  } const cases[] = {
      {{64}, "05(06=<64>)"},
      {{1000}, "05(06=<1000>)"},
      {{1001}, "05(06(00=000003E9 01=<1000> 02=6C))"},
      {{10, 5}, "05(06(00=0000000F 01=6162636465666768696A 02=6162636465))"},
      {{}, "05(06=)"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.stored);
    HBPosition at(root);
    HBCharOStream stream(&at, Key("05.06"));
    for (std::size_t i = 0; i < c.parts.size(); ++i) {
      if (i > 0) stream.flush();  // ends a piece
      stream.write(Letters(c.parts[i]).data(), c.parts[i]);
    }
    stream.Flush();
    EXPECT_EQ(Show(root), c.stored);
    EXPECT_EQ(at.GetAnchorPath(), KNull);  // back where the caller had it
  }

  {
    HBPosition at(root);
    HBCharOStream stream(&at, Key("05.06"));
    stream << Letters(1001);
    // Reposition finishes the first value before it turns to the next key, and the end of the
    // scope finishes the second. No Flush is needed for either.
    stream.Reposition(at, Key("05.07"));
    stream << 'a';
  }
  EXPECT_EQ(Show(root), "05(06(00=000003E9 01=<1000> 02=6C) 07=61)");

  std::string const value = Letters(5000);
  root.Put(Key("07"), ByteBuffer(value.data(), value.size()));
  HBCharIStream stream(root, Key("07"));
  EXPECT_EQ(stream.SizeOf(), 5000u);
  // Jumps back and forth between pieces, with 999 and 1000 on both sides of a border and 4999 as
  // the last byte.
  for (int const at : {1500, 4999, 3, 1000, 999, 0}) {
    stream.seekg(at);
    EXPECT_EQ(stream.get(), value[at]) << at;
  }
  stream.seekg(0);
  std::string read(6000, ' ');
  stream.read(read.data(), 6000);
  // Asking for more than there is gives the 5000 bytes that exist.
  EXPECT_EQ(stream.gcount(), 5000);
  EXPECT_EQ(read.substr(0, 5000), value);

  HBCharIStream missing(root, Key("08"));
  EXPECT_TRUE(missing.fail());
  EXPECT_EQ(missing.GetNodeState(), HBPosition::kNoNode);
  // A stream that failed on a missing key can be used again once it is moved to one that exists.
  missing.Reposition(root, Key("07"));
  EXPECT_FALSE(missing.fail());
}

// --- Whole sub-trees ---------------------------------------------------------------------------------------

TEST_F(HBPositionTest, CopiesSubTrees) {
  HBFile second(file.GetPath("second.jkd12"));
  ASSERT_EQ(second.CreateOpen(), 0);
  HBPosition there;
  there.SetAnchorToRoot(&second);
  PutText(root, "01", "a");
  PutText(root, "02.01", "b");
  PutText(root, "02.03.01", Letters(2500));
  PutText(root, "04", "d");
  PutText(there, "01.07", "old");
  PutText(there, "02", "old");
  PutText(there, "03", "old");
  PutText(there, "05", "old");

  // The copy replaces everything below the target, so 01.07, 03 and 05 disappear and the value at
  // 02 becomes a list.
  EXPECT_TRUE(there.CopyFrom(root, 0, nullptr));
  EXPECT_EQ(Show(there), "01=61 02(01=62 03(01(00=000009C4 01=<1000> 02=<1000> 03=<500>))) 04=64");
  EXPECT_TRUE(there.ContentsIdentical(root));
  EXPECT_TRUE(there.CopyFrom(root, Key("01"), Key("06.01"), 0, nullptr));
  EXPECT_FALSE(there.ContentsIdentical(root));
  EXPECT_TRUE(there.CopyFrom(root, Key("09"), Key("06.01"), 0, nullptr));  // a missing source deletes
  EXPECT_TRUE(there.CopyFrom(root, Key("09"), Key("04"), 1, nullptr));     // or empties
  EXPECT_TRUE(there.CopyFrom(root, Key("04"), Key("02"), 0, nullptr));
  EXPECT_EQ(Show(there), "01=61 02=64 04= 06()");
  // Takes over the direct children only: 03 arrives as an empty list, without the long value below
  // it.
  EXPECT_TRUE(there.ShallowCopyFrom(root, Key("02"), 1));
  EXPECT_EQ(Show(there), "01=61 02(01=62 03()) 04= 06()");

  HBPosition a, b;
  // Anchoring turns the values of 01 and 04 into empty lists. Those are alike although their paths
  // differ, as just what lies below the anchors is compared.
  a.SetAnchor(there, Key("01"));
  b.SetAnchor(there, Key("04"));
  EXPECT_TRUE(a.ContentsIdentical(b));
  PutText(a, "01", "x");
  PutText(b, "01", "y");
  EXPECT_FALSE(a.ContentsIdentical(b));
  EXPECT_EQ(second.Verify(nullptr), 0);
}

TEST_F(HBPositionTest, KnowsHowManyPagesADeletionFrees) {
  for (int const count : {0, 1, 100, 100000}) {
    SCOPED_TRACE(count);
    // The lists 04 and 06 surround the one that is deleted, so its first and last page may also
    // hold nodes of theirs and then aren't freed.
    for (char const* const key : {"04", "05", "06"}) {
      HBPosition below;
      below.SetAnchor(root, Key(key));
      for (int i = 1; i <= count; ++i) below.Put(HBSerialKey<9>(i), "twenty bytes of text", 20);
    }
    // The pages have to be counted before the deletion. The comparison allows a difference of 2
    // plus a fiftieth, so 22 for 1000 pages.
    std::uint32_t const pages = HPosInfo::CountDataPages(*file, Key("05"));
    std::uint32_t const before = file->GetFreeList().Count();
    ASSERT_TRUE(root.Delete(Key("05")));
    std::uint32_t const freed = file->GetFreeList().Count() - before;
    EXPECT_NEAR(pages, freed, 2 + pages / 50);  // those that others share, and the index
  }
}

TEST_F(HBPositionTest, KeepsTemporaryNodesApart) {
  // Each temporary position gets a numbered node of its own below FF00. It lives on the heap so
  // that it can end before the second one, whose node must stay.
  auto first = std::make_unique<HBTempPosition>(file.Get());
  HBTempPosition second(file.Get());
  PutText(*first, "01", "a");
  PutText(second, "01", "b");
  EXPECT_EQ(Show(root), "FF00(01(01=61) 02(01=62))");
  first.reset();
  EXPECT_EQ(Show(root), "FF00(02(01=62))");
  // Disassociate removes the node at once, without waiting for the destructor. The common parent
  // FF00 remains as an empty list.
  second.Disassociate();
  EXPECT_EQ(Show(root), "FF00()");
}

}  // namespace
}  // namespace Velmar
