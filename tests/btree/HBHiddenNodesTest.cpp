/*
 * Hides the nodes of one list in a tree file and checks what brings them back: a join in place,
 * the same join after compacting, or recovery into a new file. Each test fills the file, hides
 * what the list has so far and then puts more rows, so that the list begins twice. Where contents
 * are compared, a second file gets the same nodes without any hiding, and Show() of both must
 * agree.
 */
#include <gtest/gtest.h>

#include "../support/Bytes.h"
#include "HiddenNodes.h"
#include "TreeFile.h"

namespace Velmar {
namespace {

// Both ends are included, and nothing is put when last is below first. Callers rely on that: with
// 1 hidden and 0 since, the call is for rows 2 to 1.
void PutRows(HBPosition const& root, int first, int last) {
  HBPosition rows;
  rows.SetAnchor(root, Key("04.05"));
  for (int i = first; i <= last; ++i) {
    HBKey<15> value;
    value.Concat(HBSerialKey<9>(i), HBKey<2>(1));
    rows.Put(value, &i, sizeof i);
  }
}

// With neighbours before and behind them.
void PutAll(HBPosition const& root, int rows) {
  HBPosition at(root);
  for (int i = 1; i <= 100; ++i) at.Put(HBSerialKey<9>(i + 1000), "behind", 6);
  at.Put(Key("04.04"), "before", 6);
  PutRows(root, 1, rows);
  at.Put(Key("04.06"), "behind", 6);
}

// Also with those that were put into the list since.
TEST(HBHiddenNodesTest, ComeBackAndLeaveASoundTree) {
  struct {
    int hidden;
    int since;
  } const cases[] = {{1, 0}, {10, 1}, {10, 2000}, {1000, 0}, {1000, 2000}};
  for (auto const& c : cases) {
    SCOPED_TRACE(std::to_string(c.hidden) + " and " + std::to_string(c.since));
    TreeFile file;
    HBFile sound(file.GetPath("sound.jkd12"));
    ASSERT_EQ(sound.CreateOpen(), 0);
    HBPosition root(file.Get(), KNull);
    HBPosition const soundRoot(&sound, KNull);
    // The sound file gets all rows in one go. For {10, 2000} it has rows 1 to 2010, while the
    // other gets 1 to 10 here and 11 to 2010 once these are hidden.
    PutAll(soundRoot, c.hidden + c.since);
    PutAll(root, c.hidden);
    HVerifyStats stats;
    ASSERT_EQ(file->Verify(&stats), 0);
    EXPECT_FALSE(HPosChange::JoinList(*file, Key("04.05")));

    HideNodes(*file, Key("04.05"));
    PutRows(root, c.hidden + 1, c.hidden + c.since);
    EXPECT_FALSE(root.NodeExists(Key("04.05.01")));
    EXPECT_EQ(file->Verify(&stats), 805);
    ASSERT_EQ(file->Close(), 0);
    // Read between two closes, to show that JoinList refuses a file opened for reading and leaves
    // each byte as it was, though the list does begin twice.
    std::string const bytes = ReadFile(file.GetPath());
    ASSERT_EQ(file->Open(File::kPermissionRead), 0);
    EXPECT_TRUE(HPosInfo::BeginsTwice(*file, Key("04.05")));
    EXPECT_FALSE(HPosChange::JoinList(*file, Key("04.05")));
    ASSERT_EQ(file->Close(), 0);
    EXPECT_EQ(ReadFile(file.GetPath()), bytes);

    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    EXPECT_TRUE(HPosChange::JoinList(*file, Key("04.05")));
    EXPECT_FALSE(HPosInfo::BeginsTwice(*file, Key("04.05")));
    EXPECT_TRUE(Show(HBPosition(file.Get(), KNull)) == Show(soundRoot));
    EXPECT_EQ(file->Verify(&stats), 0);
    // Counts from the end backwards, so the way to previous nodes must lead through the joined
    // place as well.
    HBPosition rows(file.Get(), Key("04.05"));
    rows.GetEnd();
    int count = 0;
    for (HBKey<255> key; rows.GetPrev(key) != HBPosition::kNoNode;) ++count;
    EXPECT_EQ(count, c.hidden + c.since);
  }
}

// As one with its neighbour, the page would damage the tree.
TEST(HBHiddenNodesTest, CompactingLeavesThemWhereTheyAre) {
  for (int const since : {0, 5}) {
    TreeFile file;
    HBPosition const root(file.Get(), KNull);
    PutAll(root, 10);
    HideNodes(*file, Key("04.05"));
    PutRows(root, 11, 10 + since);
    std::uint32_t freed = 0;
    ASSERT_EQ(file->MergeBlocks(freed), 0);
    // True means there was still something to join, so MergeBlocks has kept the hidden part apart.
    EXPECT_TRUE(HPosChange::JoinList(*file, Key("04.05")));
    HVerifyStats stats;
    EXPECT_EQ(file->Verify(&stats), 0);
    // Row 1 is one of the ten that were hidden. The key ends with the serial number, without the 1
    // that PutRows adds behind it.
    HBKey<255> row(Key("04.05"));
    row.Append(HBSerialKey<9>(1));
    EXPECT_TRUE(HBPosition(root).NodeExists(row));
  }
}

// An earlier release has made one page of some that begin or end the list.
TEST(HBHiddenNodesTest, AreNotLostInJoinedPages) {
  struct {
    int last;
    int before;        // other nodes, so that the last page of the file is none of these
    char const* page;  // the one with this key
    int joined;        // and how many after it
    bool comeBack;     // without being recovered
  } const cases[] = {{15, 0, "04.05", 1, true},
                     {450, 1000, "04.05.8142", 1, true},
                     {15, 0, "04.04", 1, false},
                     {15, 0, "04.04", 2, false}};
  // In the second case rows 1 to 10 are hidden, 11 to 450 follow, and then come 1000 others under
  // "03".
  for (auto const& c : cases) {
    SCOPED_TRACE(std::string(c.page) + " and " + std::to_string(c.joined));
    TreeFile file;
    HBFile sound(file.GetPath("sound.jkd12"));
    ASSERT_EQ(sound.CreateOpen(), 0);
    auto const putBefore = [&](HBFile* to) {
      HBPosition others;
      others.SetAnchor(HBPosition(to, KNull), Key("03"));
      for (int i = 1; i <= c.before; ++i) others.Put(HBSerialKey<9>(i), "before", 6);
    };
    PutAll(HBPosition(&sound, KNull), c.last);
    putBefore(&sound);
    std::string const all = Show(HBPosition(&sound, KNull));
    PutAll(HBPosition(file.Get(), KNull), 10);
    HideNodes(*file, Key("04.05"));
    PutRows(HBPosition(file.Get(), KNull), 11, c.last);
    putBefore(file.Get());
    std::uint32_t const page = HPosInfo::FindDataPage(*file, Key(c.page));
    // The page number stays the same, so a count of 2 joins two successors into one page.
    for (int i = 0; i < c.joined; ++i) JoinWithNext(*file, page);
    ASSERT_EQ(file->Close(), 0);

    // Recovery comes first and only reads this file, so JoinList below still meets the pages as
    // they were joined here.
    ASSERT_EQ(file->ForceOpen(File::kPermissionRead), 0);
    HBFile target(file.GetPath("recovered.jkd12"));
    HBFile order;
    HRecoverStats stats;
    ASSERT_EQ(target.CreateOpen(), 0);
    ASSERT_EQ(order.CreateOpen(), 0);
    EXPECT_EQ(HBFile::RecoverFile(file.Get(), &target, &order, stats), 0);
    EXPECT_EQ(stats.badNodes, 0u);
    EXPECT_EQ(Show(HBPosition(&target, KNull)), all);
    ASSERT_EQ(file->Close(), 0);

    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    // Where the list can't come back in place, JoinList has to say so, and the recovery above was
    // the way to get the rows.
    EXPECT_EQ(HPosChange::JoinList(*file, Key("04.05")), c.comeBack);
    if (!c.comeBack) continue;
    EXPECT_EQ(Show(HBPosition(file.Get(), KNull)), all);
    ASSERT_EQ(file->Close(), 0);
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    HVerifyStats found;
    EXPECT_EQ(file->Verify(&found), 0);
  }
}

}  // namespace
}  // namespace Velmar
