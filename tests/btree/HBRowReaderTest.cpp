#include "vaultine/btree/HBRowReader.h"

#include <gtest/gtest.h>

#include "TreeFile.h"

namespace Velmar {
namespace {

// A sorted list that changes while it is read can have a row twice. That is no damage of the file.
TEST(HBRowReaderTest, GivesEachRowOnce) {
  TreeFile file;
  HBPosition const rows(file.Get(), HBKey<2>(1));
  constexpr std::uint64_t kStep = 100;  // those that lie far from each other are searched side by side
  for (std::uint64_t row = 1; row <= 50 * kStep; ++row) {
    HBPosition(rows, HBSerialKey<9>(row)).Put(HBKey<2>(5), "value", 5);
  }
  HBRowReader reader(rows, {HBKey<10>(HBKey<2>(5))});
  for (std::uint64_t const step : {std::uint64_t{1}, kStep}) {
    std::vector<std::uint64_t> const wanted{step, 2 * step, 2 * step, 3 * step, 49 * step, 49 * step};
    reader.Read(wanted);
    EXPECT_EQ(reader.GetRows(), (std::vector<std::uint64_t>{step, 2 * step, 3 * step, 49 * step}));
    EXPECT_TRUE(file->IsOpen());
  }
}

}  // namespace
}  // namespace Velmar
