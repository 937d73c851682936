#include <gtest/gtest.h>

#include "../support/Bytes.h"
#include "HiddenNodes.h"
#include "TreeFile.h"

namespace Velmar {
namespace {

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
    EXPECT_TRUE(HPosChange::JoinList(*file, Key("04.05")));
    HVerifyStats stats;
    EXPECT_EQ(file->Verify(&stats), 0);
    HBKey<255> row(Key("04.05"));
    row.Append(HBSerialKey<9>(1));
    EXPECT_TRUE(HBPosition(root).NodeExists(row));
  }
}

}  // namespace
}  // namespace Velmar
