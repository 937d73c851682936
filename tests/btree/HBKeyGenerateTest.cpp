#include <gtest/gtest.h>

#include "HBPosition.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {
namespace {

class HBKeyGenerate : public ::testing::Test {
protected:
  void SetUp() override { HBEngine::Startup(true, 0, nullptr, false, false); }
  void TearDown() override { HBEngine::Shutdown(); }
};

TEST_F(HBKeyGenerate, HandsOutNumbersFromOneOn) {
  HBTempPosition position;
  HBSerialKey<9> key;
  key.GenerateSerialKey(position);
  EXPECT_EQ(key.GetValue(), 1u);
  key.GenerateSerialKey(position, 5);  // the first of a block
  EXPECT_EQ(key.GetValue(), 2u);
  key.GenerateSerialKey(position, 200);
  EXPECT_EQ(key.GetValue(), 7u);
  key.GenerateSerialKey(position);
  EXPECT_EQ(key.GetValue(), 207u);

  HBPosition nowhere;
  key.GenerateSerialKey(nowhere);
  EXPECT_EQ(key.GetValue(), 207u);
}

TEST_F(HBKeyGenerate, PassesByNumbersThatAreTaken) {
  HBTempPosition position;
  HBSerialKey<9> key;
  key.GenerateSerialKey(position);
  for (std::uint64_t taken = 1; taken <= 130; ++taken) position.Put(HBSerialKey<9>(taken), "x", 1);
  key.RegenerateSerialKey(position, position);
  EXPECT_EQ(key.GetValue(), 131u);
  EXPECT_TRUE(position.NodeExists(key));
  key.GenerateSerialKey(position);
  EXPECT_EQ(key.GetValue(), 132u);
}

}  // namespace
}  // namespace Velmar
