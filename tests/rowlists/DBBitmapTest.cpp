#include "DBBitmap.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <sstream>

#include "../btree/TreeFile.h"
#include "../storage/Hex.h"
#include "DBRow.h"

namespace Velmar {
namespace {

constexpr std::uint64_t kFirst = 2 * DBBitmap::kRows;  // 7936

class DBBitmapTest : public ::testing::Test {
protected:
  void SetUp() override { list.SetAnchor(file.Get(), Key("05")); }

  void Put(std::uint64_t row, std::string_view hex) {
    std::string const bytes = Bytes(hex);
    list.Put(HBSerialKey<9>(row), bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  }
  // "7936=00000006 8006="
  std::string ShowRows() {
    std::string text;
    HBKey<255> key;
    unsigned char value[DBBitmap::kWords * 4];
    std::uint32_t size = 0;
    for (list.GetBegin(); list.GetNext(key, value, size, sizeof value) != HBPosition::kNoNode;) {
      text += (text.empty() ? "" : " ") + std::to_string(key.GetSerialKeyValue()) + "=";
      for (std::uint32_t i = 0; i < std::min(size, 24u); ++i) {
        text += Hex(value + i, 1);
      }
      if (size > 24) text += "..." + std::to_string(size);
    }
    return text;
  }

  TreeFile file;
  HBPosition list;
};

TEST_F(DBBitmapTest, StoresRunsAndLonelyRows) {
  // Each block replaces the one before it; the rows are counted from its first.
  struct {
    std::vector<std::uint32_t> rows;
    char const* stored;
  } const cases[] = {
      {{1, 2, 40}, "7936=0000000600000100"},
      {{70}, "8006="},
      {{0}, "7936="},
      {{70, 71}, "8000=000000C0"},
      {{5, 6, 160, 161}, "7936=00000060 8096=00000003"},
      {{5, 6, 128, 129}, "7936=0000006000000000000000000000000000000003"},
      {{31, 3967}, "7967= 11903="},
      {{3935, 3966, 3967}, "11840=80000000C0000000"},
      {{}, ""},
  };
  Put(kFirst - 1, "");
  Put(kFirst + DBBitmap::kRows, "80 00 00 01");
  for (auto const& c : cases) {
    SCOPED_TRACE(c.stored);
    DBBitmap block;
    block.Initialize(kFirst);
    for (std::uint32_t const row : c.rows) EXPECT_TRUE(block.SetRow(kFirst + row));
    block.Store(list);
    EXPECT_FALSE(block.IsDirty());
    std::string const between = std::string(c.stored) + (*c.stored ? " " : "");
    EXPECT_EQ(ShowRows(), "7935= " + between + "11904=80000001");
    DBBitmap read;
    EXPECT_EQ(read.Load(list, kFirst + 99), !c.rows.empty());
    EXPECT_EQ(read.GetCount(), c.rows.size());
    for (std::uint32_t const row : c.rows) {
      EXPECT_TRUE(read.TestRow(kFirst + row));
      EXPECT_TRUE(DBBitmap::Test(list, HBSerialKey<9>(kFirst + row)));
      EXPECT_EQ(DBBitmap::Test(list, HBSerialKey<9>(kFirst + row + 1)),
                row == 3967 || read.TestRow(kFirst + row + 1));
    }
  }
}

TEST_F(DBBitmapTest, StoresAnyBlockSoThatItComesBack) {
  std::mt19937 random(3);
  for (int round = 0; round < 200; ++round) {
    DBBitmap block;
    block.Initialize(kFirst);
    std::uint64_t row = kFirst;
    std::int64_t count = round % 3 ? 0 : DBBitmap::kRows;
    for (int i = static_cast<int>(random() % 60); i > 0; --i) {
      row = kFirst + random() % DBBitmap::kRows;
      count = 1 + random() % (round % 2 ? 3 : 200);
      block.SetBits(row, count);
    }
    block.Store(list);
    DBBitmap read;
    ASSERT_EQ(read.Load(list, kFirst), !block.IsClear());
    for (std::uint32_t i = 0; i < DBBitmap::kWords; ++i)
      ASSERT_EQ(read[i], block[i]) << round << ", word " << i;
  }
}

TEST_F(DBBitmapTest, RefusesDamagedEntries) {
  struct {
    std::uint64_t row;
    char const* bytes;
  } const cases[] = {
      {0, "00 00 01"},                    // half a word
      {3, "00 00 00 01"},                 // a run that begins within a word
      {3936, "00 00 00 01 00 00 00 01"},  // and one that leaves the block
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.bytes);
    TreeFile damaged;
    list.SetAnchor(damaged.Get(), Key("05"));
    Put(kFirst + c.row, c.bytes);
    DBBitmap block;
    EXPECT_FALSE(block.Load(list, kFirst));
    EXPECT_TRUE(block.IsClear());
    EXPECT_FALSE(damaged->IsOpen());
  }
}

TEST(DBBitmapRowsTest, SetsRunsAndCounts) {
  DBBitmap block;
  block.Initialize(kFirst);
  std::uint64_t row = kFirst + 3960;
  std::int64_t count = 20;
  EXPECT_EQ(block.SetBits(row, count), 8u);
  EXPECT_EQ(row, kFirst + DBBitmap::kRows);
  EXPECT_EQ(count, 12);
  EXPECT_FALSE(block.Set(KEnd) || block.Clr(KEnd) || block.Test(KEnd));
  EXPECT_TRUE(block.SetRow(kFirst + 5));
  EXPECT_FALSE(block.SetRow(kFirst + 5));
  EXPECT_FALSE(block.SetRow(kFirst - 1));

  DBRow at(HBSerialKey<9>(kFirst + 3961));
  EXPECT_TRUE(block.GetRowOffset(at));
  EXPECT_EQ(at.GetOffset(), 3);
  at.SetOffset(2);
  EXPECT_TRUE(block.GetRid(at));
  EXPECT_EQ(at.GetKey().GetValue(), kFirst + 3960);
  for (int const rank : {0, 10}) {
    at.SetOffset(rank);
    EXPECT_FALSE(block.GetRid(at));
  }
  EXPECT_EQ(block.NextRow(kFirst + 5), kFirst + 3960);
  EXPECT_EQ(block.NextRow(kFirst + 3967), DBBitmap::kEndRow);
  EXPECT_EQ(block.PrevRow(kFirst + 3960), kFirst + 5);
  EXPECT_EQ(block.PrevRow(kFirst + 5), DBBitmap::kEndRow);
  std::ostringstream text;
  text << block;
  EXPECT_EQ(text.str().substr(0, 42), "---- -X-- ---- ---- ---- ---- ---- ---- \n-");

  // What was changed before is still to be stored.
  block.SetValid(true);
  DBBitmap const same(block);
  EXPECT_EQ(block.Or(same), 0u);
  EXPECT_TRUE(block.IsDirty());
}

}  // namespace
}  // namespace Velmar
