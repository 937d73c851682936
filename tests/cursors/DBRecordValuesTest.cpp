#include "Shop.h"
#include "vaultine/cursors/DBCursorValues.h"

namespace Velmar {
namespace {

// What commits tell those who keep something up to date with the records: "2: Ben > Bo [2]"
class Follower : public DBRecordFollower {
public:
  static inline Orders sChecked, sFollowed;
  static inline std::string sUnique;  // a customer that nobody else may have

  static std::unique_ptr<DBRecordFollower> Make(DBFileUser&, HBSerialKey<5> const&, std::uint32_t) {
    return std::make_unique<Follower>();
  }
  DBError Check(DBRecordChange const& change) override {
    sChecked.push_back(Describe(change));
    return change.after && Customer(change.after) == sUnique ? 504 : 0;
  }
  void Follow(DBRecordChange const& change) override { sFollowed.push_back(Describe(change)); }

private:
  static std::string Customer(DBRecordValues const* values) {
    DBData value;
    if (!values || values->Get(value, HBSerialKey<5>(2), kDataText) != 0) return "-";
    return value.GetAsText().AsUnistring().ToUTF8();
  }
  static std::string Describe(DBRecordChange const& change) {
    std::string text = std::to_string(change.row.GetValue()) + ": " + Customer(change.before) + " > " +
                       Customer(change.after) + " [";
    for (HBKey<10> const& key : change.changed)
      text += std::to_string(DBFieldSpec(key).GetFieldKey().GetValue()) + " ";
    return text + "]";
  }
};

class DBRecordValuesTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    AddOrder(u"Ann", u"3", u"7");
    AddOrder(u"Ben", u"2", u"5");
  }
  void TearDown() override { DBRecordFollower::Install(nullptr); }
  std::string KeysOf(DBRecordCursor const& cursor, bool forward = true) const {
    DBCursorValues const values(cursor);
    std::string keys;
    HBKey<10> key(forward ? KBegin : KModCount);
    while (forward ? values.GetNext(key) : values.GetPrev(key)) keys += std::to_string(key[2]) + " ";
    return keys;
  }
};

TEST_F(DBRecordValuesTest, CommitsTellWhatTheyDo) {
  DBRecordFollower::Install(Follower::Make);
  Follower::sUnique = "Eve";
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.Get(2));
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Bo"), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"4"), 0);
  ASSERT_TRUE(cursor.Get(1));
  ASSERT_EQ(cursor.Delete(transaction), 0);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Eve"), 0);
  EXPECT_EQ(transaction.Commit(), 504);
  EXPECT_EQ(Follower::sFollowed, Orders());
  EXPECT_EQ(Follower::sChecked, (Orders{"1: Ann > - []", "2: Ben > Bo [2 4 6 ]", "3: - > Eve []"}));

  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Cleo"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Follower::sFollowed, (Orders{"1: Ann > - []", "2: Ben > Bo [2 4 6 ]", "3: - > Cleo []"}));
  EXPECT_EQ(GetOrders(*file), (Orders{"2 Bo 4 x 5 = 20", "3 Cleo  x  = "}));
}

TEST_F(DBRecordValuesTest, ChangesLieOverWhatIsStored) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(KeysOf(cursor), "1 2 4 5 6 ");
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u""), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Day", u"5/7/2024"), 0);
  EXPECT_EQ(KeysOf(cursor), "1 3 4 5 6 ");
  EXPECT_EQ(KeysOf(cursor, false), "6 5 4 3 1 ");
  DBRecordCursor stored(cursor);
  stored.SetAccessFlags(DBCursor::kInFile);
  EXPECT_EQ(KeysOf(stored), "1 2 4 5 6 ");
}

TEST_F(DBRecordValuesTest, CursorsReadThroughAnotherOccurrence) {
  HBSerialKey<5> second;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
    ASSERT_EQ(alias.Create(orders), 0);
    ASSERT_EQ(alias.SetName(u"Orders of a customer"), 0);
    ASSERT_EQ(alias.Commit(), 0);
    second = HBSerialKey<5>(alias.GetKey());
    ASSERT_EQ(schema.Commit(), 0);
  }
  HBSerialKey<5> const first = file->GetTableAliasCatalog().GetFirstTableAliasKey(orders);
  DBRecordCursor cursor(*file, first);
  ASSERT_TRUE(cursor.GetNext());
  DBField const field = FieldOf(cursor, u"Customer");
  DBFieldSpec const spec(second, field.GetKey());
  DBData value;
  EXPECT_EQ(cursor.GetData(value, spec, field), 5);  // of a related record
  EXPECT_TRUE(cursor.SetTableAlias(*file, second));
  EXPECT_EQ(cursor.GetData(value, spec, field), 0);
  EXPECT_EQ(value.GetAsText().AsUnistring().ToUTF8(), "Ann");
  EXPECT_FALSE(cursor.SetTableAlias(*file, HBSerialKey<5>(0x204085)));  // no occurrence of this table
  EXPECT_EQ(cursor.GetTableAliasKey(), second);
}

TEST_F(DBRecordValuesTest, RowsHaveNumbersAsTexts) {
  DBRecordCursor cursor(*file, orders);
  unistring id;
  EXPECT_EQ(cursor.GetUniqueId(id), 101);
  EXPECT_EQ(cursor.SetUniqueId(u"2"), 0);
  EXPECT_EQ(Get(cursor, u"Customer"), "Ben");
  EXPECT_EQ(cursor.GetUniqueId(id), 0);
  EXPECT_EQ(id, u"2");
  EXPECT_EQ(cursor.SetUniqueId(u"x"), 101);
  EXPECT_EQ(cursor.GetRowKey().GetValue(), 2u);
  EXPECT_EQ(cursor.SetUniqueId(u"9"), 101);
  EXPECT_EQ(cursor.SetUniqueId(u"72624976668147840"), 101);
  EXPECT_TRUE(cursor.GetRowKey() == KEnd);
}

TEST_F(DBRecordValuesTest, WalksGoOnWhileRowsComeAndGo) {
  AddOrder(u"Cleo", u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  cursor.BeginIteration();
  std::string seen;
  while (cursor.GetNext()) {
    seen += Get(cursor, u"Customer") + " ";
    if (cursor.GetRowKey().GetValue() != 1) continue;
    DBRecordCursor other(*file, orders, HBSerialKey<9>(2));
    ASSERT_EQ(other.Delete(transaction), 0);
    ASSERT_EQ(other.Create(transaction), 0);
    ASSERT_EQ(Put(other, transaction, u"Customer", u"Dan"), 0);
  }
  EXPECT_EQ(seen, "Ann Cleo Dan ");
  EXPECT_TRUE(cursor.GetPrev());
  EXPECT_EQ(Get(cursor, u"Customer"), "Dan");
}

}  // namespace
}  // namespace Velmar
