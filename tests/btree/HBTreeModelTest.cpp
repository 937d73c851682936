#include <gtest/gtest.h>

#include "TreeFile.h"
#include "TreeModel.h"
#include "support/ApplicationInfo.h"

namespace Velmar {
namespace {

// Whatever is put and deleted, the tree holds what a map would, positions keep their place, and it stays sound, also over pages that leave
// the cache and come back. With --gtest_shuffle --gtest_repeat=100 each round takes other changes.
class HBTreeModelTest : public ::testing::TestWithParam<int> {};

TEST_P(HBTreeModelTest, HoldsWhatAMapWould) {
  ApplicationInfo::SetApplicationType(ApplicationInfo::kTool);  // verifies the most
  TreeFile file;
  TreeModel model(GetParam() + 1000u * ::testing::UnitTest::GetInstance()->random_seed());
  // Some trees have many small values, others few large ones.
  std::uint32_t const longest = GetParam() % 2 ? 3000 : 100;
  for (int round = 0; round < 4; ++round) {
    SCOPED_TRACE(round);
    HBPosition root;
    root.SetAnchorToRoot(file.Get());
    for (auto& walker : model.walkers) walker = {};
    for (int i = 0; i < 8000; ++i) {
      model.ChangeAtRandom(root, longest, round % 2 == 0);
      model.WalkAtRandom(root);
      if (std::uint32_t freed = 0; i % 2000 == 1000) {
        ASSERT_EQ(file->MergeBlocks(freed), 0);
      }
    }
    ASSERT_EQ(file->Verify(nullptr), 0);
    ASSERT_EQ(model.Compare(root), "");
    ASSERT_EQ(file->Close(), 0);
    ASSERT_EQ(file->Open(File::kPermissionReadWrite), 0);
    root.SetAnchorToRoot(file.Get());
    ASSERT_EQ(file->Verify(nullptr), 0);
    ASSERT_EQ(model.Compare(root), "");
  }
}

INSTANTIATE_TEST_SUITE_P(Seeds, HBTreeModelTest, ::testing::Range(1, 7));

}  // namespace
}  // namespace Velmar
