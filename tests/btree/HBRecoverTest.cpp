/*
 * Damages copies of one filled tree file and checks what HBFile::RecoverFile brings over into a
 * new one. The fixture fills the file once per test and keeps both its shown text and its raw
 * bytes. Tests write changed bytes to a second path and hand that to Recover, which recovers,
 * verifies and counts. No table of expected values is needed, since ValueOf computes each value
 * again from its list and number.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <fstream>
#include <random>

#include "../support/Bytes.h"
#include "../support/FileFaults.h"
#include "TreeFile.h"

namespace Velmar {
namespace {

void WriteFile(UniversalPath const& path, std::string const& bytes) {
  std::ofstream(path.StdioPath(), std::ios::binary) << bytes;
}

// Lists of lists, long values, and empty lists.
constexpr int kLists = 60;
constexpr int kValues = 40;
// Numbers divisible by 7 get 1500 letters, the others as many as their number: list 2 has "2/3vvv"
// for 3, and "2/7" with 1500 letters for 7. The longest has 1505 bytes, which must stay below the
// 2000 of the buffer in Recover.
std::string ValueOf(int list, int i) {
  return std::to_string(list) + "/" + std::to_string(i) + std::string(i % 7 == 0 ? 1500 : i, 'v');
}
HBKey<255> KeyOf(int list, int i) {
  HBKey<255> key(KNull);
  key.Append(HBSerialKey<9>(list));
  key.Append(HBSerialKey<9>(i));
  return key;
}

void Fill(HBFile* file) {
  HBPosition root(file, KNull);
  for (int list = 1; list <= kLists; ++list) {
    root.PutNode(HBSerialKey<9>(list));
    for (int i = 1; i <= kValues; ++i) {
      std::string const value = ValueOf(list, i);
      root.Put(KeyOf(list, i), value.data(), static_cast<std::uint32_t>(value.size()));
    }
    // This empty list lies behind the last value, at 41, where the count in Recover does not
    // reach; only the shown text can tell of it.
    root.PutNode(KeyOf(list, kValues + 1));
  }
}

// Makes a new file of a damaged one; the number of values that it has as they were.
struct Recovered {
  Error error;
  HRecoverStats stats;
  int values = 0;
  std::string shown;
  bool isSound = false;
};
// If the source cannot be opened, the result has the error, no values and isSound false. The
// target is deleted at the end, so that later rounds can use its name again.
Recovered Recover(TreeFile& engine, UniversalPath const& path) {
  Recovered result;
  HBFile source(path);
  result.error = source.ForceOpen(File::kPermissionRead);
  if (result.error != 0) return result;
  HBFile target(engine.GetPath("recovered.jkd12"));
  HBFile order;
  EXPECT_EQ(target.CreateOpen(), 0);
  EXPECT_EQ(order.CreateOpen(), 0);
  result.error = HBFile::RecoverFile(&source, &target, &order, result.stats);
  result.isSound = target.Verify(nullptr) == 0;
  HBPosition root(&target, KNull);
  result.shown = Show(root);
  for (int list = 1; list <= kLists; ++list) {
    for (int i = 1; i <= kValues; ++i) {
      char value[2000];
      std::uint32_t size = 0;
      // A value counts only if it is there and equal in each byte; one that came over cut or
      // changed is as good as lost.
      if (root.Get(KeyOf(list, i), value, size, sizeof value) != HBPosition::kNoNode &&
          std::string(value, size) == ValueOf(list, i))
        ++result.values;
    }
  }
  EXPECT_EQ(target.Close(), 0);
  static_cast<void>(order.Close());
  static_cast<void>(source.Close());
  static_cast<void>(target.Delete());
  return result;
}

class HBRecoverTest : public testing::Test {
protected:
  HBRecoverTest() {
    Fill(file.Get());
    shown = Show(HBPosition(file.Get(), KNull));
    // Closed before its bytes are read, and because the tests open the same path again as a
    // source.
    EXPECT_EQ(file->Close(), 0);
    bytes = ReadFile(file.GetPath());
  }
  std::uint16_t LevelOf(std::size_t page) const {
    return static_cast<unsigned char>(bytes[page * 4096 + 13]);
  }
  TreeFile file;
  std::string bytes;
  std::string shown;
};

TEST_F(HBRecoverTest, TakesEverythingFromASoundFile) {
  Recovered const result = Recover(file, file.GetPath());
  EXPECT_EQ(result.error, 0);
  EXPECT_TRUE(result.isSound);
  EXPECT_EQ(result.shown, shown);
  EXPECT_EQ(result.stats.rebuilt, result.stats.found);
  EXPECT_EQ(result.stats.duplicates, 0u);
}

// Pages are taken in an order that needs room in the temporary folder.
TEST_F(HBRecoverTest, TellsWhenItCouldNotTakeAllPages) {
  HBFile source(file.GetPath());
  HBFile target(file.GetPath("recovered.jkd12"));
  HBFile order;
  HRecoverStats stats;
  ASSERT_EQ(source.ForceOpen(File::kPermissionRead), 0);
  ASSERT_EQ(target.CreateOpen(), 0);
  EXPECT_EQ(HBFile::RecoverFile(&source, &target, &order, stats), kErrorFileNotOpen);
  ASSERT_EQ(order.CreateOpen(), 0);
  // The reason for the closing has to come through: the same call now gives the full disk, not
  // kErrorFileNotOpen as before.
  order.ForceClose(kErrorDiskFull);
  EXPECT_EQ(HBFile::RecoverFile(&source, &target, &order, stats), kErrorDiskFull);
}

TEST_F(HBRecoverTest, LosesNothingByAReadThatFailsOnce) {
  WriteFile(file.GetPath("damaged.jkd12"), bytes);
  for (int const read : {30, 40}) {  // of pages, after the opening
    FileFaults faults;
    faults.Fail(FileFaults::kRead, read, EIO);
    Recovered const result = Recover(file, file.GetPath("damaged.jkd12"));
    EXPECT_EQ(result.error, 0);
    // Shows that the recovery got past the read that was to fail. Otherwise the test would pass
    // without any fault.
    EXPECT_GT(faults.GetCount(FileFaults::kRead), read);
    EXPECT_EQ(result.values, kLists * kValues);
  }
}

TEST_F(HBRecoverTest, LosesOnlyWhatTheDamageHit) {
  std::mt19937 random(7);
  int const all = kLists * kValues;
  for (int round = 0; round < 30; ++round) {
    SCOPED_TRACE(round);
    std::string damaged = bytes;
    // Each third round also cuts the file, but leaves at least 8192 bytes. With 0 to 4 hits by
    // round % 5, each pairing of cut and hits comes twice in 30 rounds.
    if (round % 3 == 0) damaged.resize(8192 + random() % (bytes.size() - 8192));
    int const hits = round % 5;
    for (int i = 0; i < hits; ++i) {
      // The first 4096 bytes are never hit.
      std::size_t const at = 4096 + random() % (damaged.size() - 4096);
      damaged[at] = static_cast<char>(random());
      // Only a fourth hit clears its whole page: 10000 / 4096 * 4096 is 8192, so 8192 to 12287
      // become zero. The minimum stops at the end of a file whose last page was cut.
      if (i == 3)
        std::fill_n(damaged.begin() + at / 4096 * 4096,
                    std::min<std::size_t>(4096, damaged.size() - at / 4096 * 4096), 0);
    }
    WriteFile(file.GetPath("damaged.jkd12"), damaged);
    Recovered const result = Recover(file, file.GetPath("damaged.jkd12"));
    EXPECT_EQ(result.error, 0);
    EXPECT_TRUE(result.isSound);
    // No page has more than so many values, and some have parts of long ones.
    if (damaged.size() == bytes.size()) {
      // Four hits may cost 280 of the 2400 values. Cut files have no such bound, as the missing
      // end may hold any number of them.
      EXPECT_GE(result.values, all - hits * 70);
    }
  }
}

}  // namespace
}  // namespace Velmar
