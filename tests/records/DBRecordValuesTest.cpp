#include <atomic>
#include <set>
#include <thread>

#include "DBFilterCalc.h"
#include "DBRowData.h"
#include "Shop.h"
#include "vaultine/records/DBCursorValues.h"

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
    for (HBKey<15> const& key : change.changed)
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
    HBKey<15> key(forward ? KBegin : KModCount);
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

TEST_F(DBRecordValuesTest, ReadersOfTheFileMayWriteToo) {
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  cursor.SetAccessFlags(DBCursor::kInFile);
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Put(cursor, transaction, u"Quantity", u"5"), 0);
  EXPECT_EQ(Get(cursor, u"Total"), "21");
  EXPECT_EQ(transaction.GetModifiedFields(cursor).size(), 2u);  // with the total
  EXPECT_TRUE(transaction.IsDirty(cursor));
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(cursor, u"Total"), "35");
}

// The page has room for both only one after the other.
TEST_F(DBRecordValuesTest, LongTextsGoFromFieldToField) {
  AddFields({{u"Sent", kDataText}});
  auto const textOf = [](std::uint64_t row) {
    return unistring(850 + row % 100, static_cast<char16_t>(u'a' + row % 26));
  };
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  std::vector<std::uint64_t> rows;
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    rows.push_back(cursor.GetRowKey().GetValue());
    ASSERT_EQ(Put(cursor, transaction, u"Customer", textOf(rows.back())), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  for (std::uint64_t const row : rows) {
    cursor.Set(HBSerialKey<9>(row));
    ASSERT_EQ(Put(cursor, transaction, u"Customer", u""), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Sent", textOf(row)), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  for (std::uint64_t const row : rows) {
    cursor.Set(HBSerialKey<9>(row));
    EXPECT_EQ(Get(cursor, u"Sent"), textOf(row).ToUTF8());
    EXPECT_EQ(Get(cursor, u"Customer"), "");
  }
}

// Number fields give back what was typed into them, with usual digits.
TEST_F(DBRecordValuesTest, TypedNumbersKeepTheirText) {
  std::pair<char16_t const*, char const*> const cases[] = {
      {u"007", "007"}, {u" about １２ ", " about 12 "}, {u"1.50", "1.50"}, {u"−5", "−5"}};
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  for (auto const& [typed, stored] : cases) {
    DBTransaction transaction;
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", typed), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Get(cursor, u"Quantity"), stored);
  }
  EXPECT_EQ(Get(cursor, u"Total"), "-35");
}

// Values of all kinds and sizes, in one record and in its copy, before the commit and after it.
TEST_F(DBRecordValuesTest, KeepWhatWasEntered) {
  AddFields({{u"Notes", kDataText, 0, 0, nullptr, 400}});
  std::vector<unistring> const texts{u"Łódź",
                                     u"東京",
                                     unistring(999, u'ж'),
                                     unistring(1001, u'x'),
                                     unistring(6000, u'漢'),
                                     unistring(300'000, u'é'),
                                     u"5 €"};
  auto const check = [&](DBRecordCursor const& record) {
    for (std::size_t i = 0; i < texts.size(); ++i) {
      auto const repetition = static_cast<std::int16_t>(1 + 60 * i);
      EXPECT_TRUE(Get(record, u"Notes", repetition) == texts[i].ToUTF8()) << i;
      EXPECT_EQ(Get(record, u"Notes", static_cast<std::int16_t>(repetition + 1)), "");
    }
  };
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    for (std::size_t i = texts.size(); i-- > 0;)
      ASSERT_EQ(Put(cursor, transaction, u"Notes", texts[i], static_cast<std::int16_t>(1 + 60 * i)), 0);
    check(cursor);
    ASSERT_EQ(transaction.Commit(), 0);
    check(cursor);
    DBRecordCursor copy(*file, orders);
    ASSERT_EQ(copy.Create(transaction, &cursor), 0);
    check(copy);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  Reopen();
  check(DBRecordCursor(*file, orders, HBSerialKey<9>(4)));

  DBRecordCursor record(*file, orders, HBSerialKey<9>(4));
  DBField const notes = FieldOf(record, u"Notes");
  DBFieldIterator field(record, DBFieldSpec(orders, notes.GetKey()), notes);
  DBFieldSpec spec(orders, notes.GetKey());
  DBError error;
  EXPECT_TRUE(field.GetRepetition(spec, error));
  std::string found;
  while (field.GetNextRepetition(spec, error)) found += std::to_string(spec.GetRepetition()) + " ";
  EXPECT_EQ(found, "61 121 181 241 301 361 ");
  DBRowDataIterator row;
  ASSERT_EQ(row.Reset(record, false), 0);
  EXPECT_TRUE(row.Get(DBFieldSpec(orders, notes.GetKey(), 121)));
  EXPECT_FALSE(row.Get(DBFieldSpec(orders, notes.GetKey(), 122)));
  EXPECT_FALSE(row.Get(HBSerialKey<5>(2)));
  row.GetEnd();
  ASSERT_TRUE(row.GetPrev(spec));
  EXPECT_EQ(spec.GetRepetition(), 361);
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

// A set can work on a list of somebody else's, and all sets lose rows that are deleted together.
TEST_F(DBRecordValuesTest, SetsLoseWhatIsDeleted) {
  for (int i = 0; i < 4; ++i) AddOrder(u"Cleo", u"1", u"1");
  DBRidList rows(file->GetTempFile(), HBKey<2>(0x77));
  rows.AddRange(HBSerialKey<9>(2), 4);
  std::shared_ptr<DBResultSet> const mine = DBResultSet::Create(*file, orders, rows);
  std::shared_ptr<DBResultSet> const all = DBResultSet::Create(*file, orders);
  EXPECT_TRUE(mine->IsPrivateRowSet());
  EXPECT_FALSE(all->IsPrivateRowSet());
  EXPECT_EQ(mine->GetRowCount(), 4);
  EXPECT_TRUE(mine->HasAnyRowData());
  DBTransaction transaction;
  DBRecordCursor cursor(all, HBSerialKey<9>(3));
  ASSERT_EQ(cursor.Delete(transaction, 0), 0);
  EXPECT_TRUE(transaction.IsEmpty());
  ASSERT_EQ(cursor.Delete(transaction, 2), 0);
  EXPECT_EQ(mine->GetRowCount(), 2);
  EXPECT_EQ(all->GetRowCount(), 4);
  EXPECT_TRUE(rows.IsSet(HBSerialKey<9>(5)));
  transaction.Abort();
  EXPECT_EQ(all->GetRowCount(), 6);
  EXPECT_TRUE(mine->GetDefaultRowKey() == KUnknown);
  mine->SetDefaultRowKey(HBSerialKey<9>(5));
  EXPECT_EQ(mine->GetDefaultRowKey().GetValue(), 5u);
}

// That is everybody's.
TEST_F(DBRecordValuesTest, SetsChangeNoListOfTheirTable) {
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
  std::int64_t const count = all->GetRowCount();
  DBRow const first(HBSerialKey<9>(1));
  DBRow const unknown(HBSerialKey<9>(1000));
  for (DBRecordSet* const set : {all.get(), static_cast<DBRecordSet*>(found.get())}) {
    set->AddRow(unknown);
    set->AddRow(unknown, first);
  }
  EXPECT_FALSE(all->RemoveRow(first));
  EXPECT_FALSE(found->RemoveRow(unknown));
  EXPECT_TRUE(found->IsMasterSet());
  EXPECT_TRUE(found->RemoveRow(first));
  EXPECT_FALSE(found->HasRow(first.GetKey()));
  EXPECT_EQ(found->GetRowCount(), count - 1);
  EXPECT_EQ(all->GetRowCount(), count);
}

// A portal shows the rows for which its formula is true; what can't be evaluated stays hidden.
TEST_F(DBRecordValuesTest, FormulasFilterRows) {
  AddOrder(u"Cleo", u"", u"1");
  HBPosition place(file->GetTempFile(), KNull);
  HBKey<2> const key(0x77);
  std::pair<char16_t const*, std::vector<int>> const cases[] = {
      {u"Quantity > 2", {1}}, {u"Quantity - 3", {2, 3}}, {u"1", {1, 2, 3}}, {u"0", {}}, {u"1 / 0", {}}};
  for (auto const& [formula, expected] : cases) {
    DBTableAliasCatalog& names = file->GetTableAliasCatalog();
    ASSERT_EQ(DBCalcFormula::Set(place, key, Text(unistring(formula)), names.GetFirstTableAliasKey(orders),
                                 &names, file->GetLocale(), 0),
              0);
    DBFilterCalc const stored(*file, place, key);
    DBFilterCalc filter(stored);
    EXPECT_TRUE(filter == stored);
    DBTempRidList rows(*file);
    rows.AddRange(HBSerialKey<9>(1), 3);
    rows.FilterByPortalCalc(*file, orders, &filter);
    std::vector<int> left;
    for (int row = 1; row < 4; ++row) {
      if (rows.IsSet(HBSerialKey<9>(static_cast<std::uint64_t>(row)))) left.push_back(row);
    }
    EXPECT_EQ(left, expected) << unistring(formula).ToUTF8();
  }
}

// For long lists an index chooses first. It must not lose a row that the formula takes.
TEST_F(DBRecordValuesTest, FormulasChooseAmongManyAsAmongFew) {
  constexpr int kRows = 150;
  unistring const folder(120, u'x');
  unistring const customers[] = {folder + u"a", folder + u"b",
                                 unistring(109, u'y')};  // the last has the longest whole key
  char16_t const* const quantities[] = {u"", u"0", u"soon", u"5", u"-1", u"?"};
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  for (int i = 0; i < kRows; ++i) {
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Customer", customers[i % 3]), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", quantities[i % 6]), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  DBTableAliasCatalog& names = file->GetTableAliasCatalog();
  HBPosition place(file->GetTempFile(), KNull);
  HBKey<2> const key(0x77);
  for (unistring const& formula : {unistring(u"Quantity = 0"), unistring(u"Quantity < 3"),
                                   unistring(u"Customer = \"" + customers[0] + u"\""),
                                   unistring(u"Customer = \"" + customers[2] + u"\"")}) {
    ASSERT_EQ(DBCalcFormula::Set(place, key, Text(formula), names.GetFirstTableAliasKey(orders), &names,
                                 file->GetLocale(), 0),
              0);
    DBFilterCalc filter(*file, place, key);
    DBRidList& all = file->GetTableProxy(orders).GetMasterRecList();
    DBTempRidList many(*file);
    many.Copy(all);
    many.FilterByPortalCalc(*file, orders, &filter);
    DBTempRidList expected(*file);
    DBRidListIter rows(all);
    for (HBSerialKey<9> row; rows.NextRid(row);) {
      DBTempRidList one(*file);
      one.Add(row);
      one.FilterByPortalCalc(*file, orders, &filter);
      expected.OrRids(one);
    }
    EXPECT_FALSE(expected.IsClear());
    EXPECT_EQ(many.GetCount(), expected.GetCount()) << formula.ToUTF8();
  }
}

// Quantity and total of one record come from the same commit, however busy the one who changes them.
class DBRecordValuesThreadsTest : public Shop {};

TEST_F(DBRecordValuesThreadsTest, RecordsAreReadWhole) {
  AddFields({{u"Difference", kDataNumber, DBField::kUnstored, 0, u"Total - Quantity * Price"}});
  AddOrder(u"Ann", u"1", u"7");
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> isDone{false};
  std::atomic<int> readings{0};
  std::thread writer([&] {
    DBSession other;
    std::shared_ptr<DBFileUser> theirs;
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
    DBTransaction transaction;
    DBRecordCursor cursor(*theirs, orders);
    ASSERT_TRUE(cursor.GetNext());
    for (int i = 2; i < 2000; ++i) {
      ASSERT_EQ(Put(cursor, transaction, u"Quantity", unistring::FromASCII(std::to_string(i))), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", unistring(static_cast<std::size_t>(i), u'ж')), 0);
      ASSERT_EQ(transaction.Commit(), 0);
      // However late the reader gets its turn, it sees some of them.
      for (int const former = readings; i % 400 == 0 && readings < former + 2;) std::this_thread::yield();
    }
    isDone = true;
  });
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  std::set<std::string> seen;
  bool isLast = false;
  for (int i = 0; !isLast; ++i) {
    isLast = isDone;
    if (i % 3 == 1) session.ProcessNotifications();
    std::string const quantity = Get(cursor, u"Quantity");
    std::string const customer = Get(cursor, u"Customer");
    EXPECT_EQ(Get(cursor, u"Total"), std::to_string(7 * std::stoi(quantity)));
    EXPECT_EQ(Get(cursor, u"Difference"), "0");
    EXPECT_EQ(customer.size(), quantity == "1" ? 3u : 2 * static_cast<std::size_t>(std::stoi(quantity)));
    seen.insert(quantity);
    ++readings;
  }
  writer.join();
  EXPECT_GT(seen.size(), 3u);
  EXPECT_TRUE(seen.count("1999"));
}

}  // namespace
}  // namespace Velmar
