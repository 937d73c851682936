#include "vaultine/records/DBRowReader.h"

#include <random>

#include "Shop.h"
#include "support/Stats.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

class DBRowReaderTest : public Shop {
protected:
  // Texts of all lengths, so that values and records begin in one page and end in another.
  unistring MakeText() {
    constexpr unsigned kLengths[] = {0, 1, 12, 12, 40, 300, 900, 5000};
    std::u16string text;
    for (unsigned left = kLengths[mRandom() % std::size(kLengths)]; left > 0; --left)
      text += static_cast<char16_t>(mRandom() % 9 ? u'a' + left % 26 : u'Ж');
    return unistring(text);
  }
  void Fill(int count) {
    DBTransaction transaction;
    for (int i = 0; i < count; ++i) {
      DBRecordCursor cursor(*file, orders);
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", MakeText()), 0);
      if (i % 3) {
        ASSERT_EQ(Put(cursor, transaction, u"Quantity", unistring::FromUTF8(std::to_string(i % 100))), 0);
      }
      ASSERT_EQ(Put(cursor, transaction, u"Price", u"1.25"), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  // Reads some rows both ways, and answers how many differ.
  int CountDifferences(std::vector<std::uint64_t> const& rows, bool expectsAll) {
    DBRecordCursor cursor(*file, orders);
    DBField const fields[] = {FieldOf(cursor, u"Total"), FieldOf(cursor, u"Customer"),
                              FieldOf(cursor, u"Quantity")};
    DBRowReader reader(cursor);
    for (DBField const& field : fields) reader.AddField(field);
    expectsAll ? reader.ExpectAll() : reader.Expect(rows);
    int differences = 0;
    DBData value;
    DBData expected;
    for (std::uint64_t const row : rows) {
      reader.SetRow(row);
      DBRecordCursor const other(*file, orders, HBSerialKey<9>(row));
      for (std::size_t i = 0; i < std::size(fields); ++i) {
        DBError const error = other.GetData(expected, DBFieldSpec(orders, fields[i].GetKey()), fields[i]);
        bool const isSame = reader.GetData(value, i) == error &&
                            value.GetNativeType() == expected.GetNativeType() &&
                            value.GetAsText().AsUnistring() == expected.GetAsText().AsUnistring();
        std::string_view bytes;
        differences += !isSame || (reader.GetBytes(bytes, i) && bytes.empty() != expected.IsEmpty());
      }
    }
    return differences;
  }

  std::mt19937 mRandom{5};
};

TEST_F(DBRowReaderTest, GivesWhatCursorsGive) {
  Fill(900);
  std::vector<std::uint64_t> all;
  std::vector<std::uint64_t> some;
  for (std::uint64_t row = 1; row <= 905; ++row) {  // the last ones don't exist
    all.push_back(row);
    if (mRandom() % 40 == 0) some.push_back(row);
  }
  auto const check = [&] {
    return CountDifferences(all, true) + CountDifferences(all, false) + CountDifferences(some, true) +
           CountDifferences(some, false);
  };
  EXPECT_EQ(check(), 0);

  DBTransaction transaction;
  for (std::uint64_t row = 3; row < 900; row += 1 + mRandom() % 50) {
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(row));
    ASSERT_EQ(row % 4 ? Put(cursor, transaction, u"Quantity", u"77") : cursor.Delete(transaction), 0);
  }
  EXPECT_EQ(check(), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(check(), 0);
}

// A record that ends in another page than it begins in hides none of those that follow it there.
TEST_F(DBRowReaderTest, FindsTheRowsBehindLongOnes) {
  Fill(900);
  HBKey<15> path;
  path.Concat(orders, KItems);
  DBRecordCursor const cursor(*file, orders);
  HBRowReader reader(HBPosition(file->GetMainFile(), path),
                     {HBKey<10>(FieldOf(cursor, u"Customer").GetKey())});
  reader.ReadFrom(1, 1000);
  EXPECT_EQ(reader.GetRows().size(), 900u);
}

// Every find of a transaction asks for all that it has made.
TEST_F(DBRowReaderTest, SearchesPagesOnceForWhatIsNotCommitted) {
  Fill(50);
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  std::vector<std::uint64_t> rows;
  for (int i = 0; i < 600; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    rows.push_back(cursor.GetRowKey().GetValue());
  }
  DBField const quantity = FieldOf(cursor, u"Quantity");
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetStatsGathering(true);
  for (bool const expectsAll : {true, false}) {
    DBRowReader reader(cursor);
    reader.AddField(quantity);
    expectsAll ? reader.ExpectAll() : reader.Expect(rows);
    StatsItem<2> pages;
    cache.GetAndResetCacheHitStatsInfo(pages);
    for (std::uint64_t const row : rows) reader.SetRow(row);
    cache.GetAndResetCacheHitStatsInfo(pages);
    EXPECT_LT(pages[0] + pages[1], expectsAll ? 20 : 2 * rows.size());
  }
}

TEST_F(DBRowReaderTest, ShowsLaterCommits) {
  Fill(50);
  DBRecordCursor cursor(*file, orders);
  DBField const quantity = FieldOf(cursor, u"Quantity");
  DBRowReader reader(cursor);
  reader.AddField(quantity);
  reader.ExpectAll();
  DBData value;
  for (std::uint64_t row = 1; row <= 50; ++row) {
    DBTransaction transaction;
    DBRecordCursor writer(*file, orders, HBSerialKey<9>(row));
    ASSERT_EQ(Put(writer, transaction, u"Quantity", u"1000"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    reader.SetRow(row);
    ASSERT_EQ(reader.GetData(value, 0), 0);
    ASSERT_EQ(value.GetAsNumber().AsLongLong(), 1000) << row;
  }
}

}  // namespace
}  // namespace Velmar
