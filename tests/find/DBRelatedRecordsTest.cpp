#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <map>
#include <random>
#include <set>
#include <thread>
#include <tuple>
#include <utility>

#include "../files/Accounts.h"
#include "../files/SessionWith.h"
#include "../guests/NotForGuests.h"
#include "../records/FunctionOfTest.h"
#include "../records/LateIndex.h"
#include "../support/FullDisks.h"
#include "DBCalcFormula.h"
#include "DBFilterCalc.h"
#include "DBFunction.h"
#include "DBIndexSet.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBQuery.h"
#include "DBQueryProgramRunner.h"
#include "DBSortSpec.h"
#include "DBTaskKind.h"
#include "DBValueList.h"
#include "DBValueListIter.h"
#include "JoinProgram.h"
#include "RelatedRecords.h"
#include "support/Digits.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/DBCascader.h"
#include "vaultine/records/DBMoment.h"
#include "vaultine/records/DBSortKeys.h"
#include "vaultine/records/RelatedMoment.h"

namespace Velmar {
namespace {

class DBRelatedRecordsTest : public RelatedRecords {
protected:
  static HBSerialKey<5> KeyOf(DBTableAliasCatalog& names, char16_t const* name) {
    HBSerialKey<7> key;
    names.GetKeyByName(name, key, true);
    return HBSerialKey<5>(key);
  }
  // Bob may read everything, but of the sales only some.
  void AddSeller(DBPrivileges& set) {
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Sellers"), 0);
    for (Table const& table : {customers, sales, items}) {
      DBAccess access;
      access.SetRowAccessLevel(DBAccess::kView,
                               table.base == sales.base ? DBAccess::kLimitedRows : DBAccess::kAllRows);
      access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
      set.SetTableAccess(table.base, access);
    }
    ASSERT_EQ(set.Commit(), 0);
    AddAccount(*file, u"Bob", u"x", set.GetKey());
  }
  void LimitSales(DBPrivileges& set, char16_t const* formula) {
    ASSERT_EQ(set.Open(), 0);
    ASSERT_EQ(
        set.SetCalculation(sales.base, DBAccess::kView, sales.alias, Text(unistring(formula)), Locale()), 0);
    ASSERT_EQ(set.Commit(), 0);
  }
  // Its Length is a sum for which the application is asked about each item.
  std::uint64_t AddAskingSale() {
    InstallCalcFunctions();
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    AddTo(schema, items,
          {{u"Asked", kDataNumber, 0, 0, u"Sale"},
           {u"Length", kDataNumber, DBField::kUnstored, 0, u"GetAVPlayerAttribute ( \"duration\" )"}});
    AddTo(schema, sales, {{u"Length", kDataNumber, DBField::kUnstored, 0, u"Sum ( Items::Length )"}});
    EXPECT_EQ(schema.Commit(), 0);
    std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}});
    Add(items, {{u"Sale", u"1"}});
    return sale;
  }
  // Each record is to have another value; the usual formula for that.
  void CheckThatAllDiffer(Table const& table, char16_t const* name) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    Relate(schema, table, AddOccurrence(schema, table, u"Same"), {{name, name}});
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, FieldKey(fields, name));
    ASSERT_EQ(field.Open(), 0);
    field.SetValidationOptions(DBField::kValidCalculation);
    Text const formula(u"Count ( Same::" + unistring(name) + u" ) = 1");
    ASSERT_EQ(field.SetCalculation(DBField::kValidationFormula, table.alias, formula), 0);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Makes sales that have the name and the town of their customer.
  Table RelateByTwo() {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{u"Town", kDataText}});
    Table const both = AddOccurrence(schema, sales, u"Both");
    Relate(schema, customers, both, {{u"Name", u"Who"}, {u"City", u"Town"}});
    EXPECT_EQ(schema.Commit(), 0);
    SetOption(customers, both, DBRelation::kCreateRelated);
    return both;
  }
  // Each customer's largest one comes first.
  void SortSales(char16_t const* field = u"Sum",
                 DBSortSpec::Entry::SortOrder direction = DBSortSpec::Entry::kDescending,
                 HBSerialKey<5> const& values = KNull) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    bool fromLeft = true;
    ASSERT_TRUE(relation.SetAtFirst(customers.alias, sales.alias, fromLeft));
    ASSERT_EQ(relation.Open(), 0);
    DBSortSpec order;
    order.Add(
        {direction, DBFieldSpec(sales.alias, FieldKey(schema.GetFieldCatalog(sales.base), field)), values});
    relation.SetSortSpec(fromLeft, order);
    relation.SetOption(DBRelation::kSortRelated, fromLeft, true);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
};

// Also when he comes between the two steps: the records are found before they are added up.
TEST_F(DBRelatedRecordsTest, TotalsHaveWhatSomebodyPutsInThePlaceOfARecord) {
  struct Replacing : TaskHandler {
    Replacing() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Replacing() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task& task) override {
      if (task.GetKind() == kSorting && replace) std::exchange(replace, nullptr)();
      return true;
    }
    std::function<void()> replace;
  };
  orders = sales.base;
  AddTotal(u"Turnover", u"Sum");
  SortSales();
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"1", u"2", u"4"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  Replacing sorting;
  sorting.replace = [&] {
    DBTransaction both;
    DBRecordCursor sale(*second, sales.base, HBSerialKey<9>(2));
    EXPECT_EQ(sale.Delete(both), 0);
    EXPECT_EQ(sale.Create(both), 0);
    EXPECT_EQ(PutIn(sales, sale, both, {{u"Who", u"Ann"}, {u"Sum", u"2"}}), 0);
    EXPECT_EQ(both.Commit(), 0);
  };
  EXPECT_EQ(Evaluate(customers, ann, u"Sales::Turnover"), "7");
  EXPECT_TRUE(AreGuests() || !sorting.replace);
}

TEST_F(DBRelatedRecordsTest, FormulasReadWhatIsRelated) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  for (char16_t const* const sum : {u"10.5", u"", u"7", u"30"}) Add(sales, {{u"Who", u"ann"}, {u"Sum", sum}});
  Add(items, {{u"Sale", u"1"}, {u"What", u"Pen"}});
  Add(items, {{u"Sale", u"4"}, {u"What", u"Ink"}});
  Add(items, {{u"Sale", u"9"}, {u"What", u"Cup"}});
  std::map<char16_t const*, std::pair<std::string, std::string>> const expected = {
      {u"Total", {"47.5", ""}},     {u"Count", {"3", "0"}},        {u"First", {"10.5", ""}},
      {u"Last", {"30", ""}},        {u"All", {"10.5\r7\r30", ""}}, {u"Most", {"23", ""}},
      {u"Things", {"Pen\rInk", ""}}};
  for (auto const& [name, values] : expected) {
    EXPECT_EQ(Read(customers, ann, name), values.first) << unistring(name).ToUTF8();
    EXPECT_EQ(Read(customers, bob, name), values.second) << unistring(name).ToUTF8();
  }
}

// Of the orders 2, 4, 4, 10; others have none.
TEST_F(DBRelatedRecordsTest, FunctionsOverRelatedValues) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  for (char16_t const* const sum : {u"2", u"4", u"4", u"10"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  struct {
    char16_t const* formula;
    char const* ofAnn;
    char const* ofBob;
  } const cases[] = {
      {u"GetNthRecord ( Sales::Sum ; 4 )", "10", "#14"},
      {u"GetNthRecord ( Sales::Sum ; 5 )", "#14", "#14"},
      {u"Average ( Sales::Sum )", "5", ""},
      {u"VarianceP ( Sales::Sum )", "9", ""},
      {u"StDevP ( Sales::Sum )", "3", ""},
      {u"Variance ( Sales::Sum )", "12", ""},
      {u"Lookup ( Sales::Sum ; \"none\" )", "2", "none"},
      {u"Sum ( Sales::Sum ; 1 ; 2 )", "5", "3"},  // of one record, where there are several arguments
  };
  for (auto const& [formula, ofAnn, ofBob] : cases) {
    EXPECT_EQ(Evaluate(customers, ann, formula), ofAnn) << unistring(formula).ToUTF8();
    EXPECT_EQ(Evaluate(customers, bob, formula), ofBob) << unistring(formula).ToUTF8();
  }
  EXPECT_EQ(Evaluate(customers, ann, u"NPV ( Sales::Sum ; 1 )"), "3.125");
}

// A chain of records may be longer than anybody can follow. What comes from its end is missing in the result then.
TEST_F(DBRelatedRecordsTest, ValuesFromTooFarAwayAreAnError) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, customers,
        {{u"Owed", kDataNumber, DBField::kUnstored, 0, u"1 + GetField ( \"Sales::Owed\" )"}});
  AddTo(schema, sales, {{u"Owed", kDataNumber, DBField::kUnstored, 0, u"Last ( Customers::Owed )"}});
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Ann"}});
  // Where the stack lies decides which of the two formulas comes to its end.
  std::string const owed = Read(customers, ann, u"Owed");
  EXPECT_TRUE(owed == "#" + std::to_string(kErrorTooDeep) || owed == "?") << owed;
}

// Each of several values would go as deep again, and nobody would see the end.
TEST_F(DBRelatedRecordsTest, RepeatedValuesMadeOfTheirOwnTotalAreAnError) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales,
        {{u"Share", kDataNumber, DBField::kUnstored, 0, u"GetField ( \"Customers::Whole\" )"}});
  AddTo(schema, customers,
        {{u"Shares", kDataNumber, DBField::kUnstored, 0, u"Sum ( Sales::Share )"}, {u"Whole", kDataNumber}});
  DBFieldCatalog& fields = schema.GetFieldCatalog(customers.base);
  DBField shares(fields, FieldKey(fields, u"Shares"));
  ASSERT_EQ(shares.Open(), 0);
  shares.SetMaxRepetitions(3);
  ASSERT_EQ(shares.Commit(), 0);
  DBField whole(fields, FieldKey(fields, u"Whole"));
  ASSERT_EQ(whole.Open(), 0);
  whole.SetFieldType(DBField::kSummary);
  DBField::SummaryDef total;
  total.field = {KUnknown, shares.GetKey()};
  whole.SetSummaryDef(total);
  ASSERT_EQ(whole.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Ann"}});
  std::string const read = Read(customers, ann, u"Shares");
  EXPECT_TRUE(read == "#" + std::to_string(kErrorTooDeep) || read == "?") << read;
}

// Who belongs to a record is to follow from who belongs to the others, and so on. Nobody could try all of that.
TEST_F(DBRelatedRecordsTest, MatchFieldsThatRelyOnTheirRelationshipAreAnError) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, customers, {{u"Friend", kDataText}, {u"Fellow", kDataText}});
  Table const others = AddOccurrence(schema, customers, u"Others");
  Table const fellows = AddOccurrence(schema, customers, u"Fellows");
  Relate(schema, customers, others, {{u"Name", u"Friend"}});
  Relate(schema, customers, fellows, {{u"Fellow", u"Fellow"}});
  DBFieldCatalog& fields = schema.GetFieldCatalog(customers.base);
  std::pair<char16_t const*, char16_t const*> const formulas[] = {{u"Friend", u"List ( Others::City )"},
                                                                  {u"Fellow", u"Fellows::City & City"}};
  for (auto const& [name, formula] : formulas) {
    DBField field(fields, FieldKey(fields, name));
    ASSERT_EQ(field.Open(), 0);
    field.SetFieldType(DBField::kCalculation);
    field.SetOptions(DBField::kUnstored);
    ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, customers.alias, Text(unistring(formula))), 0);
    ASSERT_EQ(field.Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const name : {u"Bob", u"Eve"}) Add(customers, {{u"Name", name}});
  for (auto const& [name, formula] : formulas) {
    struct : TaskHandler {  // who would wait for ever otherwise
      bool Continue(Task&) override { return ++count < 100'000; }
      int count = 0;
    } patience;
    Thread::CurrentThread()->SetTaskHandler(&patience);
    std::string const read = Read(customers, ann, name);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    EXPECT_TRUE(read == "#" + std::to_string(kErrorTooDeep) || read == "?") << read;
    EXPECT_LT(patience.count, 100'000);
  }
}

TEST_F(DBRelatedRecordsTest, CursorsGoFromTableToTable) {
  Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"7"}});
  DBRecordCursor cursor;
  EXPECT_FALSE(cursor.GetNext());
  cursor.SetRecordSet(DBRecordSet::Create(*file, customers.alias));
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Evaluate(cursor, customers, u"Name"), "Ann");
  DBRecordCursor const customer(cursor);
  cursor.SetRelatedSet(DBRelatedSet::Create(customer, sales.alias));
  cursor.GetBegin();
  ASSERT_TRUE(cursor.GetNext());
  EXPECT_EQ(Evaluate(cursor, sales, u"Who & Sum"), "Ann7");
  EXPECT_TRUE(DBRelatedSet::IsCached(customer, sales.alias, HBSerialKey<9>(1)));
  EXPECT_FALSE(DBRelatedSet::IsCached(customer, sales.alias, HBSerialKey<9>(2)));
  cursor = customer;
  EXPECT_EQ(Evaluate(cursor, customers, u"Name"), "Ann");
  cursor.Disassociate();
  EXPECT_FALSE(cursor.GetNext());
}

TEST_F(DBRelatedRecordsTest, LookupsFindTheNearestValue) {
  for (auto const& [what, price] :
       {std::pair(u"Cup", u"5"), std::pair(u"Pen", u"3"), std::pair(u"Top", u"9")})
    Add(prices, {{u"What", what}, {u"Price", price}});
  struct {
    char16_t const* what;
    char const* lower;
    char const* higher;
  } const cases[] = {{u"Pen", "3", "3"},
                     {u"Ink", "5", "3"},
                     {u"Ant", "#401", "5"},
                     {u"Zip", "9", "#401"},
                     {u"Ant\rInk", "5", "3"}};
  for (auto const& [what, lower, higher] : cases) {
    std::uint64_t const item = Add(items, {{u"What", what}});
    EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Lower )"), lower);
    EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Higher )"), higher);
  }

  // Texts that differ only late, too, where their keys in the index are the same.
  unistring const folder(300, u'z');
  for (auto const& [name, price] : {std::pair(u"f", u"6"), std::pair(u"b", u"2"), std::pair(u"d", u"4")})
    Add(prices, {{u"What", folder + name}, {u"Price", price}});
  for (auto const& [name, lower, higher] : {std::tuple(u"a", "9", "2"), std::tuple(u"c", "2", "4"),
                                            std::tuple(u"e", "4", "6"), std::tuple(u"g", "6", "#401")}) {
    std::uint64_t const item = Add(items, {{u"What", folder + name}});
    EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Lower )"), lower);
    EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Higher )"), higher);
  }
  std::uint64_t const item = Add(items, {{u"What", u"zz"}});
  EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Higher )"), "2");
}

// There is no room for the index that would tell.
TEST_F(DBRelatedRecordsTest, LookupsFindTheNearestValueOnAFullDiskToo) {
  Add(prices, {{u"What", u"Cup"}, {u"Price", u"5"}});
  std::uint64_t const item = Add(items, {{u"What", u"Ink"}});
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  FullDisks const disks;
  EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Lower )"), "5");
}

// A record without a value is related to none, and so keeps nobody from the nearest one.
TEST_F(DBRelatedRecordsTest, LookupsPassRecordsWithoutAValue) {
  Table wanted, offered;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    wanted = AddTable(schema, u"Wanted", {{u"Size", kDataNumber}});
    offered = AddTable(schema, u"Offered", {{u"Size", kDataNumber}, {u"Name", kDataText}});
    Relate(schema, wanted, offered, {{u"Size", u"Size", DBJoinPred::kJoinGreaterThan}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(offered, {{u"Name", u"none"}});
  Add(offered, {{u"Size", u"7"}, {u"Name", u"seven"}});
  Add(offered, {{u"Size", u"5"}, {u"Name", u"five"}});
  std::uint64_t const four = Add(wanted, {{u"Size", u"4"}});
  EXPECT_EQ(Evaluate(wanted, four, u"Count ( Offered::Name )"), "0");
  EXPECT_EQ(Evaluate(wanted, four, u"LookupNext ( Offered::Name ; Higher )"), "five");
}

TEST_F(DBRelatedRecordsTest, ProgramsFindTheNearestValue) {
  for (char16_t const* const what : {u"Cup", u"Pen", u"Top"})
    Add(prices, {{u"What", what}, {u"Price", u"1"}});
  DBQueryProgramRunner runner(*file);
  struct {
    char16_t const* what;
    HBKey<2> higher;
    int error;
    std::uint64_t row;
  } const cases[] = {
      {u"Ink", KFalse, 0, 1}, {u"Ink", KTrue, 0, 2}, {u"Zip", KFalse, 0, 3}, {u"Zip", KTrue, 401, 0}};
  for (auto const& [what, higher, error, row] : cases) {
    std::uint64_t const item = Add(items, {{u"What", what}});
    JoinProgram join(runner, *file, items.alias, prices.alias, DBQueryProgram::kLookupRowOp);
    join.instruction.Put(KLookupHigher, higher);
    DBRidList(join.program.GetRoot(), join.source).Add(HBSerialKey<9>(item));
    EXPECT_EQ(runner.Execute(&session), error);
    join.found.Append(KBegin);
    HBSerialKey<9> nearest(0);
    join.program.GetRoot().Get(join.found, nearest, 10);
    EXPECT_EQ(nearest.GetValue(), row);
  }
}

// Also among records that a transaction has made or changed.
TEST_F(DBRelatedRecordsTest, LookupsKnowWhatIsNotCommitted) {
  std::uint64_t const cup = Add(prices, {{u"What", u"Cup"}, {u"Price", u"5"}});
  Add(prices, {{u"What", u"Pen"}, {u"Price", u"3"}});
  std::uint64_t const item = Add(items, {{u"What", u"Ink"}});
  auto const read = [&] {
    return Evaluate(items, item, u"LookupNext ( Prices::Price ; Lower )") + " " +
           Evaluate(items, item, u"LookupNext ( Prices::Price ; Higher )");
  };
  EXPECT_EQ(read(), "5 3");
  {  // Of equal ones the first, whichever is being changed.
    DBRecordCursor second(*file, prices.base,
                          HBSerialKey<9>(Add(prices, {{u"What", u"Cup"}, {u"Price", u"6"}})));
    DBTransaction other;
    ASSERT_EQ(PutIn(prices, second, other, {{u"Price", u"8"}}), 0);
    EXPECT_EQ(read(), "5 3");
  }
  DBTransaction transaction;
  DBRecordCursor price(*file, prices.base);
  ASSERT_EQ(price.Create(transaction), 0);
  ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", u"Ice"}, {u"Price", u"7"}}), 0);
  EXPECT_EQ(read(), "7 3");
  price.Set(HBSerialKey<9>(cup));
  ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", u"Jar"}}), 0);
  EXPECT_EQ(read(), "7 5");
}

// Also by keys that no index has yet. What is related by fields without an index is read.
TEST_F(DBRelatedRecordsTest, LookupsKnowManyRecordsThatAreNotCommitted) {
  constexpr int kSteps = 1500;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, prices,
          {{u"Id", kDataNumber, DBField::kEnterSerial},
           {u"Same", kDataText, DBField::kNotIndexable},
           {u"Mark", kDataText, 0, 0, u"From & \"Pen\""},
           {u"SameMark", kDataText, DBField::kNotIndexable, 0, u"From & \"Pen\""}});
    Relate(schema, items, AddOccurrence(schema, prices, u"Read"), {{u"What", u"Same"}});
    Relate(schema, items, AddOccurrence(schema, prices, u"Marked"), {{u"What", u"Mark"}});
    Relate(schema, items, AddOccurrence(schema, prices, u"MarkedRead"), {{u"What", u"SameMark"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::mt19937 random(4711u + static_cast<unsigned>(::testing::UnitTest::GetInstance()->random_seed()));
  unistring const lengthy(300, u'x');
  unistring const values[] = {u"Cup",  u"cup",  u"Pen\rCup",    u"",          u"Pen",
                              u"1Pen", lengthy, lengthy + u"y", u"Ink\r\rPen"};
  for (unistring const& value : values) Add(items, {{u"What", value}});
  DBTransaction transactions[2];
  int found = 0;
  for (int step = 0; step < kSteps && !HasFailure(); ++step) {
    DBTransaction& transaction = transactions[random() % 8 == 0];
    unistring const& value = values[random() % std::size(values)];
    DBRecordCursor price(*file, prices.base,
                         HBSerialKey<9>(1 + random() % (1 + static_cast<unsigned>(Count(prices)))));
    unsigned const act = random() % 500;
    if (act < 150 || step < 100) {
      ASSERT_EQ(price.Create(transaction), 0);
      ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", value}, {u"Same", value}}), 0);
    } else if (act < 300) {  // another transaction may have it
      static_cast<void>(PutIn(prices, price, transaction, {{u"What", value}, {u"Same", value}}));
    } else if (act < 400) {
      static_cast<void>(PutIn(prices, price, transaction, {{u"From", random() % 2 ? u"1" : u""}}));
    } else if (act < 450) {
      static_cast<void>(price.Delete(transaction));
    } else if (act < 498) {
      static_cast<void>(transaction.Remove(price));
    } else if (act == 498) {
      ASSERT_EQ(transaction.Commit(), 0);
    } else {
      transaction.Abort();
    }
    std::uint64_t const item = 1 + random() % std::size(values);
    std::string const related = Evaluate(items, item, u"List ( Prices::Id )");
    EXPECT_EQ(related, Evaluate(items, item, u"List ( Read::Id )")) << step;
    EXPECT_EQ(Evaluate(items, item, u"List ( Marked::Id )"),
              Evaluate(items, item, u"List ( MarkedRead::Id )"))
        << step;
    found += !related.empty();
  }
  EXPECT_GT(found, kSteps / 2);
}

// An import makes products, and orders that look up their prices.
TEST_F(DBRelatedRecordsTest, LookupsReadNoRecordsWithOtherKeys) {
  constexpr int kPrices = 10001;  // so many are read with progress
  DBRecordCursor const item(*file, items.alias, HBSerialKey<9>(Add(items, {{u"What", u"7"}})));
  DBTransaction transaction;
  DBRecordCursor price(*file, prices.base);
  for (int i = 0; i < kPrices; ++i) {
    unistring const number = FixPt(i).AsUnistring(Locale(Locale::kExact));
    ASSERT_EQ(price.Create(transaction), 0);
    ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", number}, {u"Price", number}}), 0);
  }
  struct : TaskHandler {
    void Reset(Task&) override { ++count; }
    int count = 0;
  } window;
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(Evaluate(item, items, u"Prices::Price"), "7");
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(window.count, 0);
}

// Each repetition of a match field counts, also in records that are being changed.
TEST_F(DBRelatedRecordsTest, LookupsKnowAllRepetitionsOfWhatIsNotCommitted) {
  Table offered;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    offered = AddTable(schema, u"Offered", {{u"Sizes", kDataNumber, 0, 0, nullptr, 2}, {u"Name", kDataText}});
    Relate(schema, sales, offered, {{u"Sum", u"Sizes"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::uint64_t const sale = Add(sales, {{u"Sum", u"5"}});
  DBRecordCursor shoe(*file, offered.base, HBSerialKey<9>(Add(offered, {{u"Name", u"shoe"}})));
  DBTransaction transaction;
  DBField const sizes = FieldOf(shoe, u"Sizes");
  DBData size;
  size.SetAsNumber(FixPt(7));
  ASSERT_EQ(shoe.PutData(transaction, size, DBFieldSpec(offered.base, sizes.GetKey(), 2), sizes), 0);
  char16_t const* const formula = u"LookupNext ( Offered::Name ; Higher )";
  EXPECT_EQ(Evaluate(sales, sale, formula), "shoe");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Evaluate(sales, sale, formula), "shoe");
}

TEST_F(DBRelatedRecordsTest, ValueListsOfferWhatIsRelated) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  for (char16_t const* const sum : {u"7", u"30", u"7"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  Add(sales, {{u"Who", u"Bob"}, {u"Sum", u"5"}});
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Sums"), 0);
  list.SetType(DBValueList::kFieldValues);
  DBRecordCursor const sale(*file, sales.base);
  list.SetPrimaryFieldSpec(DBFieldSpec(sales.alias, FieldOf(sale, u"Sum").GetKey()));
  list.SetOptions(DBValueList::kOnlyRelated);
  ASSERT_EQ(list.Commit(), 0);
  auto const read = [&](std::uint64_t customer) {
    DBRecordCursor const cursor(*file, customers.alias, HBSerialKey<9>(customer));
    DBValueListIterPtr const values(list, cursor, kDataText, file->GetLocale(), false);
    EXPECT_EQ(values->GetStatus(), 0);
    std::string texts;
    for (DBData display; values->GetNextFull(display);)
      texts += display.GetAsText().AsUnistring().ToUTF8() + " ";
    return texts;
  };
  EXPECT_EQ(read(ann), "7 30 ");
  EXPECT_EQ(read(bob), "5 ");
}

// Also those that were changed since.
TEST_F(DBRelatedRecordsTest, RelationshipsSortTheirRecords) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"7", u"30", u"10"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  EXPECT_EQ(Read(customers, ann, u"All"), "7\r30\r10");
  ASSERT_NO_FATAL_FAILURE(SortSales());
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  for (char16_t const* const sum : {u"1", u"3", u"2"}) Add(sales, {{u"Who", u"Bob"}, {u"Sum", sum}});
  Change(*file, sales, 4, {{u"Sum", u"5"}});
  EXPECT_EQ(Read(customers, bob, u"All"), "5\r3\r2");
  EXPECT_EQ(Evaluate(customers, ann, u"Lookup ( Sales::Sum )"), "30");
}

// What a form shows of the first related record stays one record until it is stored, also when that isn't the first any more.
TEST_F(DBRelatedRecordsTest, ValuesTypedOneAfterTheOtherGetIntoOneRelatedRecord) {
  ASSERT_NO_FATAL_FAILURE(SortSales());
  DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(Add(customers, {{u"Name", u"Ann"}})));
  for (char16_t const* const sum : {u"10", u"9"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBField const sum = FieldOf(DBRecordCursor(*file, sales.base), u"Sum");
  DBField const id = FieldOf(DBRecordCursor(*file, sales.base), u"Id");
  DBTransaction transaction;
  DBData value;
  auto const type = [&](DBField const& field, int number) {
    value.SetAsNumber(FixPt(number));
    EXPECT_EQ(customer.PutData(transaction, value, DBFieldSpec(sales.alias, field.GetKey()), field), 0);
  };
  auto const read = [&] {
    EXPECT_EQ(customer.GetData(value, DBFieldSpec(sales.alias, sum.GetKey()), sum), 0);
    return value.GetAsText().AsUnistring().ToUTF8();
  };
  type(sum, 1);
  EXPECT_EQ(read(), "1");
  EXPECT_EQ(Get(customer, customers, u"First"), "9");
  type(id, 77);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(read(), "9");
  EXPECT_EQ(Read(sales, 1, u"Id") + " " + Read(sales, 2, u"Id"), "77 2");
}

// Nobody knows then which one that is.
TEST_F(DBRelatedRecordsTest, NoneIsTheFirstWhenSomebodyStopsTheirSorting) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"7", u"30", u"10"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  ASSERT_NO_FATAL_FAILURE(SortSales());
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::shared_ptr<DBRelatedSet> const shown = DBRelatedSet::Create(customer, sales.alias);
  DBField const sum = FieldOf(DBRecordCursor(*file, sales.base), u"Sum");
  char16_t const* const formulas[] = {u"Sales::Sum", u"Lookup ( Sales::Sum )", u"Last ( Sales::Sum )",
                                      u"GetNthRecord ( Sales::Sum ; 2 )", u"List ( Sales::Sum )"};
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } stopsAll;
  TaskHandler* const former = Thread::CurrentThread()->GetTaskHandler();
  Thread::CurrentThread()->SetTaskHandler(&stopsAll);
  {
    DBTransaction transaction;
    EXPECT_EQ(DBRecordCursor(shown, HBSerialKey<9>(2)).Delete(transaction, 2), 1);
  }
  for (char16_t const* const formula : formulas)
    EXPECT_EQ(Evaluate(customer, customers, formula), "#1") << unistring(formula).ToUTF8();
  {
    DBTransaction transaction;
    DBRecordCursor writer(customer);
    DBData value;
    value.SetAsNumber(FixPt(99));
    EXPECT_EQ(writer.PutData(transaction, value, DBFieldSpec(sales.alias, sum.GetKey()), sum), 1);
    EXPECT_TRUE(transaction.IsEmpty());
  }
  Thread::CurrentThread()->SetTaskHandler(former);
  std::string values;
  for (char16_t const* const formula : formulas) values += Evaluate(customer, customers, formula) + " ";
  EXPECT_EQ(values, "30 30 7 10 30\r10\r7 ");
}

// Also by what is calculated of records that are not on the way there, while somebody looks at the former order.
TEST_F(DBRelatedRecordsTest, RelationshipsSortByWhatIsNotStored) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sale : {u"1", u"2", u"3"}) {
    Add(sales, {{u"Who", u"Ann"}, {u"Sum", sale}});
    Add(items, {{u"Sale", sale}, {u"Price", sale}});
  }
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales,
        {{u"Pinned", kDataNumber, DBField::kGlobal},
         {u"Value", kDataNumber, 0, 0, u"If ( Sum = Pinned or Sum = $$pinned ; 0 ; Sum ( Items::Price ) )"}});
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_NO_FATAL_FAILURE(SortSales(u"Value", DBSortSpec::Entry::kAscending));
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::shared_ptr<DBRelatedSet> const portal = DBRelatedSet::Create(customer, sales.alias);
  EXPECT_EQ(Read(customers, ann, u"All"), "1\r2\r3");
  Change(*file, items, 1, {{u"Price", u"9"}});
  EXPECT_EQ(Read(customers, ann, u"All"), "2\r3\r1");
  EXPECT_EQ(Read(customers, ann, u"First"), "2");
  Change(*file, sales, 1, {{u"Pinned", u"3"}});
  EXPECT_EQ(Read(customers, ann, u"All"), "3\r2\r1");
  Change(*file, sales, 1, {{u"Pinned", u""}});
  DBData one;
  one.SetAsNumber(FixPt(1));
  file->GetGlobalVars().SetVariableValue(u"$$pinned", one, true);
  EXPECT_EQ(Read(customers, ann, u"All"), "1\r2\r3");
  file->GetGlobalVars().DeleteVariable(u"$$pinned");
  EXPECT_EQ(Read(customers, ann, u"All"), "2\r3\r1");
}

// Here by way of another calculation, whose function reads the variable.
TEST_F(DBRelatedRecordsTest, RelationshipsSortByVariablesOfFunctions) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"1", u"2", u"3"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBFunction pinned(file->GetFunctionCatalog(), KUnknown);
  ASSERT_EQ(pinned.Create(), 0);
  ASSERT_EQ(pinned.Set(u"Pinned", u"", Text(u"$$pinned")), 0);
  ASSERT_EQ(pinned.Commit(), 0);
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales,
        {{u"Chosen", kDataNumber, DBField::kUnstored, 0, u"Sum = Pinned"},
         {u"Value", kDataNumber, DBField::kUnstored, 0, u"If ( Chosen ; 9 ; Sum )"}});
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_NO_FATAL_FAILURE(SortSales(u"Value", DBSortSpec::Entry::kAscending));
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::shared_ptr<DBRelatedSet> const portal = DBRelatedSet::Create(customer, sales.alias);
  EXPECT_EQ(Read(customers, ann, u"All"), "1\r2\r3");
  DBData one;
  one.SetAsNumber(FixPt(1));
  file->GetGlobalVars().SetVariableValue(u"$$pinned", one, true);
  EXPECT_EQ(Read(customers, ann, u"All"), "2\r3\r1");
}

// While a formula judges it, what it decides is so. Then it is as before.
TEST_F(DBRelatedRecordsTest, RefusedGlobalValuesLeaveNothingBehind) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"1", u"2", u"3"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales,
        {{u"Pinned", kDataNumber, DBField::kGlobal},
         {u"Value", kDataNumber, DBField::kUnstored, 0, u"If ( Sum = Pinned ; 0 ; Sum )"}});
  DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
  ASSERT_EQ(fields.Open(), 0);
  DBField pinned(fields, FieldKey(fields, u"Pinned"));
  ASSERT_EQ(pinned.Open(), 0);
  pinned.SetValidationOptions(DBField::kValidCalculation);
  ASSERT_EQ(pinned.SetCalculation(DBField::kValidationFormula, sales.alias, Text(u"Customers::First < 3")),
            0);
  ASSERT_EQ(pinned.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_NO_FATAL_FAILURE(SortSales(u"Value", DBSortSpec::Entry::kAscending));
  EXPECT_EQ(Read(customers, ann, u"All"), "1\r2\r3");
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::shared_ptr<DBRelatedSet> const portal = DBRelatedSet::Create(customer, sales.alias);
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.alias, HBSerialKey<9>(1));
  EXPECT_EQ(PutIn(sales, sale, transaction, {{u"Pinned", u"3"}}), kErrorNotValid);
  EXPECT_EQ(Read(customers, ann, u"All"), "1\r2\r3");
  EXPECT_EQ(PutIn(sales, sale, transaction, {{u"Pinned", u"2"}}), 0);
  EXPECT_EQ(Read(customers, ann, u"All"), "2\r1\r3");
}

// Each has it from its item.
TEST_F(DBRelatedRecordsTest, PortalsSortByFieldsOfAnotherTable) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sale : {u"1", u"2", u"3"}) {
    Add(sales, {{u"Who", u"Ann"}});
    Add(items, {{u"Sale", sale}, {u"Price", sale}});
  }
  DBSortSpec order;
  order.Add(
      {DBSortSpec::Entry::kAscending,
       DBFieldSpec(items.alias, FieldKey(file->GetTableProxy(items.base).GetFieldCatalog(), u"Price"))});
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::shared_ptr<DBRelatedSet> const portal = DBRelatedSet::Create(customer, sales.alias, &order, nullptr);
  auto const read = [&] {
    std::string rows;
    for (DBRecordCursor row(DBRelatedSet::Create(customer, sales.alias, &order, nullptr)); row.GetNext();)
      rows += std::to_string(row.GetRowKey().GetValue());
    return rows;
  };
  EXPECT_EQ(read(), "123");
  Change(*file, items, 1, {{u"Price", u"9"}});
  EXPECT_EQ(read(), "231");
}

// Items sorted by the name of their customer follow when their sale becomes another one, and when that gets another customer.
TEST_F(DBRelatedRecordsTest, SortedSetsFollowTheMatchFieldsOnTheWay) {
  for (char16_t const* const name : {u"Ann", u"Bob", u"Cid"}) {
    Add(customers, {{u"Name", name}});
    std::uint64_t const sale = Add(sales, {{u"Who", name}});
    Add(items, {{u"Sale", unistring::FromASCII(std::to_string(sale))}});
  }
  auto const keyOf = [&](Table const& table, char16_t const* name) {
    return FieldKey(file->GetTableProxy(table.base).GetFieldCatalog(), name);
  };
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(customers.alias, keyOf(customers, u"Name"))});
  std::shared_ptr<DBResultSet> const set = DBResultSet::Create(*file, items.alias);
  ASSERT_EQ(set->Sort(order), 0);
  auto const change = [&](Table const& table, char16_t const* name, char16_t const* value) {
    Change(*file, table, 1, {{name, value}});
    HBSerialKey<9> const row(1);
    DBFieldSpec const field(table.base, keyOf(table, name));
    bool const isMoved = set->AdjustOrder(0x201, table.base, &row, nullptr, &field);
    set->UpdateOrder();
    std::string rows = isMoved ? "" : "-";
    for (DBRecordCursor item(set); item.GetNext();) rows += std::to_string(item.GetRowKey().GetValue());
    return rows;
  };
  EXPECT_EQ(change(items, u"Price", u"7"), "-123");
  EXPECT_EQ(change(items, u"Sale", u"3"), "213");
  EXPECT_EQ(change(items, u"Sale", u"1"), "123");
  EXPECT_EQ(change(sales, u"Who", u"Cid"), "213");
  HBSerialKey<9> const row(1);  // in which others have changed something
  EXPECT_FALSE(set->AdjustOrder(0x200, sales.base, &row, nullptr, nullptr));
  EXPECT_TRUE(set->AdjustOrder(0x200, customers.base, &row, nullptr, nullptr));
}

// Of one table, as employees and their managers are. A copy for another occurrence has the same order.
TEST_F(DBRelatedRecordsTest, SetsAreSortedByRecordsOfTheSameTable) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, customers, {{u"Rank", kDataNumber}});
  Table const friends = AddOccurrence(schema, customers, u"Friends");
  Relate(schema, customers, friends, {{u"City", u"Name"}});
  ASSERT_EQ(schema.Commit(), 0);
  Add(customers, {{u"Name", u"Ann"}, {u"City", u"Cid"}, {u"Rank", u"1"}});
  Add(customers, {{u"Name", u"Bob"}, {u"City", u"Ann"}, {u"Rank", u"2"}});
  Add(customers, {{u"Name", u"Cid"}, {u"City", u"Bob"}, {u"Rank", u"3"}});
  HBSerialKey<5> const rank = FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Rank");
  auto const read = [](std::shared_ptr<DBResultSet> const& set) {
    std::string rows;
    for (DBRecordCursor row(set); row.GetNext();) rows += std::to_string(row.GetRowKey().GetValue());
    return rows;
  };
  auto const sort = [&](Table const& table) {
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kDescending, DBFieldSpec(table.alias, rank)});
    std::shared_ptr<DBResultSet> set = DBResultSet::Create(*file, customers.alias);
    EXPECT_EQ(set->Sort(order), 0);
    return set;
  };
  std::shared_ptr<DBResultSet> const copy = DBResultSet::Create(*file, friends.alias);
  copy->Copy(*sort(customers));
  EXPECT_EQ(read(copy), "321");
  std::shared_ptr<DBResultSet> const byFriends = sort(friends);
  EXPECT_EQ(read(byFriends), "132");
  Change(*file, customers, 1, {{u"Rank", u"9"}});
  DBFieldSpec const changed(customers.base, rank);
  HBSerialKey<9> const ann(1);
  EXPECT_TRUE(byFriends->AdjustOrder(0x201, customers.base, &ann, nullptr, &changed));
  byFriends->UpdateOrder();
  EXPECT_EQ(read(byFriends), "213");
}

// Whoever opens one by another occurrence sees the same values of its records.
TEST_F(DBRelatedRecordsTest, StoredSetsHaveTheirOrderForAllOccurrences) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  Table const friends = AddOccurrence(schema, customers, u"Friends");
  Relate(schema, customers, friends, {{u"City", u"Name"}});
  ASSERT_EQ(schema.Commit(), 0);
  Add(customers, {{u"Name", u"Cid"}, {u"City", u"Bob"}});
  Add(customers, {{u"Name", u"Bob"}, {u"City", u"Ann"}});
  Add(customers, {{u"Name", u"Ann"}, {u"City", u"Cid"}});
  HBSerialKey<5> const name = FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Name");
  auto const read = [](std::shared_ptr<DBRecordSet> const& set) {
    std::string rows;
    for (DBRecordCursor row(set); row.GetNext();) rows += std::to_string(row.GetRowKey().GetValue());
    return rows;
  };
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(customers.alias, name)});
  HBPosition shelf(file->GetTempFile(), HBKey<5>(0x7B));
  HBKey<5> const place(0x01);
  HBSerialKey<5> const number(1000);
  for (HBSerialKey<5> const& first : {customers.alias, customers.base}) {
    std::shared_ptr<DBResultSet> found = DBResultSet::Create(*file, first);
    std::shared_ptr<DBResultSet> named = DBResultSet::Create(*file, first, number);
    named->IncludeAll(true);
    std::shared_ptr<DBRecordSet> all = DBRecordSet::Create(*file, first);
    ASSERT_EQ(found->Sort(order), 0);
    ASSERT_EQ(named->Sort(order), 0);
    ASSERT_EQ(all->Sort(order), 0);
    for (HBSerialKey<5> const& next : {friends.alias, friends.alias, customers.base, customers.alias}) {
      found->SaveSet(shelf, place);
      found = DBResultSet::Create(*file, next);
      found->LoadSet(shelf, place, false);
      EXPECT_EQ(read(found), "321");
      named->SetPersistence(true);
      named.reset();
      named = DBResultSet::Create(*file, next, number);
      EXPECT_EQ(read(named), "321");
      all.reset();
      all = DBRecordSet::Create(*file, next);
      EXPECT_EQ(read(all), "321");
    }
  }
  DBSortSpec byFriends;
  byFriends.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(friends.alias, name)});
  std::shared_ptr<DBResultSet> named = DBResultSet::Create(*file, customers.alias, number);
  named->IncludeAll(true);
  ASSERT_EQ(named->Sort(byFriends), 0);
  for (HBSerialKey<5> const& next : {customers.base, customers.alias}) {
    named->SetPersistence(true);
    named.reset();
    named = DBResultSet::Create(*file, next, number);
  }
  EXPECT_EQ(read(named), "213");
}

// To its records all occurrences are the same, and so each stands where its own value puts it.
TEST_F(DBRelatedRecordsTest, SetsOfTheTableItselfAreSortedByTheirOwnValues) {
  for (char16_t const* const name : {u"Cid", u"Bob", u"Ann"}) Add(customers, {{u"Name", name}});
  DBFieldSpec const name(customers.alias,
                         FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Name"));
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, name});
  std::shared_ptr<DBResultSet> const set = DBResultSet::Create(*file, customers.base);
  HBSerialKey<9> const other(2);
  set->RemoveRow(DBRow(other));
  ASSERT_EQ(set->Sort(order), 0);
  EXPECT_TRUE(DBSortKeys(*set, order).MayRunInParallel());
  EXPECT_FALSE(set->AdjustOrder(0x201, customers.base, &other, nullptr, &name));
}

// What a user does to the list on his screen is nothing to fields of the same records.
TEST_F(DBRelatedRecordsTest, FormulasReadNoListThatItsUserHasChanged) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"30", u"10", u"20"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  DBField const sum = FieldOf(DBRecordCursor(*file, sales.base), u"Sum");
  DBFieldSpec const bySum(sales.alias, sum.GetKey());
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, bySum});
  HBPosition place(file->GetTempFile(), HBKey<2>(0x77));
  ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(unistring(u"Sales::Sum > 15")), customers.alias,
                               &file->GetTableAliasCatalog(), file->GetLocale(), 0),
            0);
  DBFilterCalc filter(*file, place, KFormula);
  DBFilterCalc none(*file, place, KSortOrder);
  struct Case {
    std::function<void(DBRelatedSet&)> change;
    std::string expected;
  } const cases[] = {
      {[&](DBRelatedSet& shown) { EXPECT_EQ(shown.Sort(order), 0); }, "231"},
      {[&](DBRelatedSet& shown) { EXPECT_EQ(DBQuery::PerformJoin(shown, &filter), 0); }, "13"},
      {[&](DBRelatedSet& shown) { EXPECT_EQ(DBQuery::PerformJoin(shown, &none), 0); }, "123"},
      {[&](DBRelatedSet& shown) { EXPECT_TRUE(shown.RemoveRow(DBRow(HBSerialKey<9>(1)))); }, "23"},
  };
  for (Case const& step : cases) {
    std::shared_ptr<DBRelatedSet> const shown = DBRelatedSet::Create(customer, sales.alias);
    auto const read = [&] {
      std::string rows;
      for (DBRecordCursor row(shown); row.GetNext();) rows += std::to_string(row.GetRowKey().GetValue());
      return rows;
    };
    step.change(*shown);
    EXPECT_EQ(read(), step.expected);
    EXPECT_EQ(Read(customers, ann, u"First") + " of " + Read(customers, ann, u"Total"), "30 of 60");
    {
      DBTransaction transaction;
      DBRecordCursor writing(customer);
      DBData value;
      value.SetAsNumber(FixPt(40));
      ASSERT_EQ(writing.PutData(transaction, value, bySum, sum), 0);
      EXPECT_EQ(Read(sales, 1, u"Sum"), "40");
    }
    Change(*file, customers, ann, {{u"City", u"Oslo"}});
    EXPECT_EQ(Read(customers, ann, u"First"), "30");
    shown->FlushToDisk();
    EXPECT_EQ(read(), step.expected);
  }
  EXPECT_EQ(DBRelatedSet::Create(customer, sales.alias, nullptr, &none)->GetRowCount(), 3);
}

// To know the place of a record is to know its part, and so to look at all of them once more.
TEST_F(DBRelatedRecordsTest, RelationshipsSortByPartsOfTheirOwnTotal) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"1", u"2", u"3"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  Add(items, {{u"Price", u"1"}});
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales, {{u"Part", kDataNumber, 0, 0, u"Sum / Customers::Total"}});
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_NO_FATAL_FAILURE(SortSales(u"Part"));
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  DBRecordCursor shown(DBRelatedSet::Create(customer, sales.alias));
  EXPECT_TRUE(shown.GetNext());
  EXPECT_EQ(shown.GetRowKey().GetValue(), 3u);
  Change(*file, items, 1, {{u"Price", u"2"}});
  shown.Set(HBSerialKey<9>(2));
  EXPECT_TRUE(shown.GetNext());
  EXPECT_EQ(shown.GetRowKey().GetValue(), 1u);
  Change(*file, sales, 1, {{u"Sum", u"9"}});
  shown.Set(HBSerialKey<9>(3));
  shown.GetNext();
  shown.GetBegin();
  std::string rows;
  while (shown.GetNext()) rows += std::to_string(shown.GetRowKey().GetValue());
  EXPECT_EQ(rows, "132");
  shown.GetRowSet()->RemoveRow(DBRow(HBSerialKey<9>(3)));
  EXPECT_EQ(shown.GetRowSet()->GetRowCount(), 2);
}

// Also those that others make and delete while a transaction has records of its own.
TEST_F(DBRelatedRecordsTest, TransactionsSeeTheNewRecordsOfOthers) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const first = Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"1"}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBTransaction transaction;
  DBRecordCursor own(*second, sales.base);
  ASSERT_EQ(own.Create(transaction), 0);
  ASSERT_EQ(PutIn(sales, own, transaction, {{u"Who", u"Ann"}, {u"Sum", u"2"}}), 0);
  EXPECT_EQ(Read(*second, customers, ann, u"Total"), "3");
  std::uint64_t const added = Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"4"}});
  EXPECT_EQ(Read(*second, sales, added, u"Sum"), "4");
  EXPECT_EQ(Read(*second, customers, ann, u"Total"), "7");
  EXPECT_EQ(Delete(sales, first), 0);
  EXPECT_EQ(Read(*second, customers, ann, u"Total"), "6");
  EXPECT_EQ(second->GetTableProxy(sales.base).GetRowCount(), 2u);
  transaction.Abort();
  EXPECT_EQ(Read(*second, customers, ann, u"Total"), "4");
}

TEST_F(DBRelatedRecordsTest, ImportsKeepOneOfEqualRecords) {
  ASSERT_NO_FATAL_FAILURE(CheckThatAllDiffer(customers, u"Name"));
  DBTransaction transaction;
  for (char16_t const* const name : {u"Ann", u"Bob", u"Ann", u"Ann", u"Eve"}) {
    DBRecordCursor customer(*file, customers.base);
    ASSERT_EQ(customer.Create(transaction), 0);
    ASSERT_EQ(PutIn(customers, customer, transaction, {{u"Name", name}}), 0);
  }
  EXPECT_EQ(transaction.Commit(nullptr, true, true), 0);
  EXPECT_EQ(transaction.GetAbortedRowCount(), 2);
  EXPECT_EQ(Count(customers), 3);
}

// A customer needs a sale, which needs an item, and that lacks its price.
TEST_F(DBRelatedRecordsTest, CommitsKeepNoRecordThatWasValidByOneThatTheyGiveUp) {
  orders = customers.base;
  ASSERT_NO_FATAL_FAILURE(CheckBy(u"Name", u"Count ( Sales::Who ) > 0"));
  orders = sales.base;
  ASSERT_NO_FATAL_FAILURE(CheckBy(u"Who", u"Count ( Items::Sale ) > 0"));
  orders = items.base;
  ASSERT_NO_FATAL_FAILURE(
      ChangeField(u"Price", [](DBField& price) { price.SetValidationOptions(DBField::kNotEmpty); }));
  DBTransaction transaction;
  auto const add = [&](Table const& table, Values const& values) {
    DBRecordCursor record(*file, table.base);
    EXPECT_EQ(record.Create(transaction), 0);
    EXPECT_EQ(PutIn(table, record, transaction, values), 0);
  };
  for (auto const& [name, sale] : {std::pair{u"Ann", u"1"}, std::pair{u"Bob", u"2"}}) {
    add(customers, {{u"Name", name}});
    add(sales, {{u"Who", name}});
    add(items, {{u"Sale", sale}});
  }
  DBRecordCursor first(*file, items.base);
  ASSERT_TRUE(first.GetNext());
  ASSERT_EQ(PutIn(items, first, transaction, {{u"Price", u"5"}}), 0);
  EXPECT_EQ(transaction.Commit(nullptr, true, true), 0);
  EXPECT_EQ(transaction.GetAbortedRowCount(), 3);
  EXPECT_EQ(Count(customers), 1);
  EXPECT_EQ(Count(sales), 1);
  EXPECT_EQ(Count(items), 1);
}

TEST_F(DBRelatedRecordsTest, RecordsGoWithThoseTheyBelongTo) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  SetOption(items, sales, DBRelation::kCascadeDeletes);  // and back
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  for (int i = 0; i < 6; ++i) {
    std::uint64_t const sale = Add(sales, {{u"Who", i % 2 ? u"Ann" : u"Bob"}});
    unistring const id = unistring::FromUTF8(Read(sales, sale, u"Id"));
    Add(items, {{u"Sale", id}});
    Add(items, {{u"Sale", id}});
  }
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  {
    // Somebody else changes the last item of one of her orders.
    DBTransaction foreign;
    DBRecordCursor held(*second, items.base, HBSerialKey<9>(12));
    ASSERT_EQ(PutIn(items, held, foreign, {{u"What", u"Pen"}}), 0);
    DBError const error = Delete(customers, ann);
    EXPECT_EQ(error, 301);
    DBLockError conflict(0);
    ASSERT_TRUE(conflict.Retrieve(error));  // and who has it
    EXPECT_FALSE(conflict.GetConflictNameList().empty());
    EXPECT_EQ(Count(customers), 2);
    EXPECT_EQ(Count(sales), 6);
    EXPECT_EQ(Count(items), 12);
    // Nothing stays held.
    DBTransaction free;
    DBRecordCursor sale(*second, sales.base, HBSerialKey<9>(2));
    EXPECT_EQ(PutIn(sales, sale, free, {{u"Sum", u"1"}}), 0);
  }
  EXPECT_EQ(Delete(customers, ann), 0);
  EXPECT_EQ(Count(customers), 1);
  EXPECT_EQ(Count(sales), 3);
  EXPECT_EQ(Count(items), 6);
  // From the middle on: nothing asks for the customer.
  EXPECT_EQ(Delete(items, 1), 0);
  EXPECT_EQ(Count(sales), 2);
  EXPECT_EQ(Count(items), 4);
  EXPECT_EQ(Read(customers, bob, u"Name"), "Bob");
}

// Also for those who have deleted others before it was so.
TEST_F(DBRelatedRecordsTest, RecordsGoAsTheirRelationshipSaysNow) {
  for (char16_t const* const name : {u"Ann", u"Bob"}) {
    Add(customers, {{u"Name", name}});
    Add(sales, {{u"Who", name}});
  }
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBRecordCursor customer(*second, customers.base);
  for (std::uint64_t const row : {1, 2}) {
    if (row == 2) SetOption(customers, sales, DBRelation::kCascadeDeletes);
    DBTransaction transaction;
    customer.Set(HBSerialKey<9>(row));
    ASSERT_EQ(customer.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(Count(customers), 0);
  EXPECT_EQ(Count(sales), 1);
}

// An edit has made the field global, and no record has an owner of its own any more, whatever else it has in common with him.
TEST_F(DBRelatedRecordsTest, RecordsStayWhoseOwnerIsInAGlobalField) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  Table const letters = AddTable(schema, u"Letters", {{u"Who", kDataText}, {u"City", kDataText}});
  Relate(schema, customers, letters, {{u"Name", u"Who"}, {u"City", u"City"}});
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}, {u"City", u"Rom"}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  for (Table const& table : {sales, letters}) {
    SetOption(customers, table, DBRelation::kCascadeDeletes);
    Add(table, {{u"Who", u"Ben"}});
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField who(fields, FieldKey(fields, u"Who"));
    ASSERT_EQ(who.Open(), 0);
    who.SetOptions(DBField::kGlobal);
    ASSERT_EQ(who.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(letters, {{u"City", u"Rom"}});
  DBTransaction transaction;
  EXPECT_EQ(DBRecordCursor(*second, customers.base, HBSerialKey<9>(ann)).Delete(transaction), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Count(customers), 0);
  EXPECT_EQ(Count(sales), 1);
  EXPECT_EQ(Count(letters), 2);
}

// Texts were entered before the field became a number, and as numbers they are the same.
TEST_F(DBRelatedRecordsTest, RecordsStayWhoseNumberIsThatOfAnotherOwner) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  for (char16_t const* const name : {u"A-17", u"B-17", u"17"}) {
    Add(customers, {{u"Name", name}});
    Add(sales, {{u"Who", name}});
  }
  orders = sales.base;
  ChangeField(u"Who", [](DBField& who) { who.SetDataType(kDataNumber); });
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  for (std::uint64_t const row : {1, 3}) {
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*second, customers.base, HBSerialKey<9>(row)).Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Count(sales), row == 1 ? 2 : 1);
  }
  EXPECT_EQ(Read(sales, 2, u"Who"), "B-17");
}

// As people see them with their owner; but what only looks like his number may have been anybody's.
TEST_F(DBRelatedRecordsTest, OrphansGoWhoseNumberIsOnlyWrittenOtherwise) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  orders = sales.base;
  ChangeField(u"Who", [](DBField& who) { who.SetDataType(kDataNumber); });
  struct {
    char16_t const* deleted;
    char16_t const* kept;
    char16_t const* number;
    bool goes;
  } const cases[] = {{u"0011", u"", u"11", true},       {u" 12 ", u"", u"12", true},
                     {u"13.0", u"A13", u"13", true},    {u"14", u"", u"014", true},
                     {u"A15", u"", u"15", false},       {u"16 B", u"", u"16", false},
                     {u"0017", u"17", u"17", false},    {u"18", u"A18", u"A18", false},
                     {u"0019\rA20", u"", u"20", false}, {u"0021", u"021", u"21", true}};
  for (auto const& [deleted, kept, number, goes] : cases) {
    SCOPED_TRACE(unistring(deleted).ToUTF8());
    std::uint64_t const owner = Add(customers, {{u"Name", deleted}});
    Add(customers, {{u"Name", kept}});
    std::uint64_t const sale = Add(sales, {{u"Who", number}, {u"Sum", u"1"}});
    EXPECT_EQ(Read(customers, owner, u"Count"), "1");
    EXPECT_EQ(Delete(customers, owner), 0);
    EXPECT_EQ(DBRecordCursor(*file, sales.base, HBSerialKey<9>(sale)).RowExists(), !goes);
  }
}

TEST_F(DBRelatedRecordsTest, RecordsGoWhoseLongMatchTextIsOnlyWrittenOtherwise) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  orders = sales.base;
  ChangeField(u"Who", [](DBField& who) { who.SetIndexLanguage(Locale::kGerman); });
  unistring const path(130, u'x');
  std::uint64_t const owner = Add(customers, {{u"Name", path + u"\u00FC"}});
  Add(sales, {{u"Who", path + u"U\u0308"}});
  std::uint64_t const other = Add(sales, {{u"Who", path + u"u"}});
  EXPECT_EQ(Delete(customers, owner), 0);
  EXPECT_EQ(Count(sales), 1);
  EXPECT_TRUE(DBRecordCursor(*file, sales.base, HBSerialKey<9>(other)).RowExists());
}

// A copy has a number of its own, and what is made of that, only with the commit.
TEST_F(DBRelatedRecordsTest, RecordsStayWhenACopyOfTheirOwnerGoes) {
  constexpr std::uint32_t kEntered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  Table const bills =
      AddTable(schema, u"Bills", {{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}, {u"Who", kDataText}});
  AddTo(schema, bills,
        {{u"Key", kDataText, 0, 0, u"\"B\" & Id"}, {u"Code", kDataText, kEntered, 0, u"\"C\" & Id"}});
  struct Owned {
    char16_t const* name;
    char16_t const* by;
    char16_t const* first;
    Table table;
  } all[] = {{u"Lines", u"Id", u"1", {}}, {u"Notes", u"Key", u"B1", {}}, {u"Stamps", u"Code", u"C1", {}}};
  for (auto& [name, by, first, table] : all) {
    table = AddTable(schema, name, {{u"Bill", kDataText}});
    Relate(schema, bills, table, {{by, u"Bill"}});
  }
  ASSERT_EQ(schema.Commit(), 0);
  DBRecordCursor const bill(*file, bills.base, HBSerialKey<9>(Add(bills, {{u"Who", u"Ann"}})));
  for (Owned const& owned : all) {
    SetOption(bills, owned.table, DBRelation::kCascadeDeletes);
    Add(owned.table, {{u"Bill", owned.first}});
  }
  DBTransaction transaction;
  DBRecordCursor copy(*file, bills.base);
  ASSERT_EQ(copy.Create(transaction, &bill), 0);
  ASSERT_EQ(copy.Delete(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  for (Owned const& owned : all) EXPECT_EQ(Count(owned.table), 1) << unistring(owned.by).ToUTF8();
  ASSERT_EQ(copy.Create(transaction, &bill), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  std::string values;
  for (char16_t const* const name : {u"Id", u"Key", u"Code", u"Who"})
    values += Read(bills, copy.GetRowKey().GetValue(), name) + " ";
  EXPECT_EQ(values, "2 B2 C2 Ann ");
}

// Or a key that nobody else has, from the beginning.
TEST_F(DBRelatedRecordsTest, RecordsStayWhenACopyOfTheirOwnerGoesThatHasMadeItsKey) {
  constexpr std::uint32_t kOnce = DBField::kEnterCalculation;
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  Table const tours = AddTable(schema, u"Tours",
                               {{u"Key", kDataText, kOnce, DBField::kUnique, u"Get ( UUID )"},
                                {u"Title", kDataText, kOnce, 0, u"\"UUID\""}});
  AddTo(schema, tours, {{u"Sign", kDataText, 0, 0, u"\"T\" & Key"}});
  Table const stops = AddTable(schema, u"Stops", {{u"Tour", kDataText}});
  Table const signs = AddTable(schema, u"Signs", {{u"Tour", kDataText}});
  Relate(schema, tours, stops, {{u"Key", u"Tour"}});
  Relate(schema, tours, signs, {{u"Sign", u"Tour"}});
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const alps = Add(tours, {{u"Title", u"Alps"}});
  for (auto const& [table, by] : {std::pair(stops, u"Key"), {signs, u"Sign"}}) {
    SetOption(tours, table, DBRelation::kCascadeDeletes);
    Add(table, {{u"Tour", unistring::FromUTF8(Read(tours, alps, by))}});
  }
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBRecordCursor const tour(*second, tours.base, HBSerialKey<9>(alps));
  for (bool const isBesideImport : {false, true}) {
    SCOPED_TRACE(isBesideImport);
    DBTransaction transaction;
    HBTempPosition fields(second->GetTempFile());
    if (isBesideImport)
      static_cast<void>(DBRecordCursor(*second, stops.base).DeferDependencies(transaction, fields, false));
    DBRecordCursor copy(*second, tours.base);
    ASSERT_EQ(copy.Create(transaction, &tour), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    std::string const key = Get(copy, tours, u"Key");
    EXPECT_EQ(Get(copy, tours, u"Title") + Get(copy, tours, u"Sign"), "AlpsT" + key);
    EXPECT_EQ(key.size(), Read(tours, alps, u"Key").size());
    ASSERT_EQ(copy.Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Count(stops) + Count(signs), 2);
  }
}

// Whoever deletes waits for the other's order, and gets it when it is somebody else's.
TEST_F(DBRelatedRecordsTest, RecordsThatChangeHandsMeanwhileStay) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  SetOption(sales, items, DBRelation::kCascadeDeletes);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const id : {u"1", u"2"}) {
    Add(sales, {{u"Who", u"Ann"}});
    Add(items, {{u"Sale", id}});
  }
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBTransaction foreign;
  DBRecordCursor moved(*second, sales.base, HBSerialKey<9>(2));
  ASSERT_EQ(PutIn(sales, moved, foreign, {{u"Who", u"Bob"}}), 0);
  struct Waiting : InteractiveErrorHandler {
    explicit Waiting(DBTransaction& transaction) : foreign(transaction) {}
    void Process(Error& error) override {
      EXPECT_EQ(error, 301);
      error = foreign.Commit();
    }
    DBTransaction& foreign;
  } handler(foreign);
  DBTransaction transaction;
  DBRecordCursor customer(*file, customers.base, HBSerialKey<9>(ann));
  ASSERT_EQ(customer.Delete(transaction, 1, &handler), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Count(sales), 1);
  EXPECT_EQ(Count(items), 1);
  EXPECT_EQ(Read(sales, 2, u"Who"), "Bob");
  Change(*second, sales, 2, {{u"Sum", u"1"}});  // nobody holds it
}

// Somebody else has a record, and keeps it.
TEST_F(DBRelatedRecordsTest, DeletionsEndForWhoLetsEverythingPass) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  HBSerialKey<9> const ann(Add(customers, {{u"Name", u"Ann"}}));
  Add(sales, {{u"Who", u"Ann"}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBTransaction foreign;
  ASSERT_EQ(DBRecordCursor(*file, sales.base, HBSerialKey<9>(1)).OpenRow(foreign), 0);
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (++asked < 1000) error = 0;
    }
    int asked = 0;
  } handler;
  struct : TaskHandler {
    bool Continue(Task&) override { return *asked < 3; }
    int const* asked = nullptr;
  } impatient;
  impatient.asked = &handler.asked;
  TaskHandler* const former = Thread::CurrentThread()->GetTaskHandler();
  DBTransaction transaction;
  DBRecordCursor customer(*second, customers.base, ann);
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  EXPECT_EQ(customer.Delete(transaction, 1, &handler), 1);
  Thread::CurrentThread()->SetTaskHandler(former);
  EXPECT_TRUE(transaction.IsEmpty());
  EXPECT_EQ(customer.Delete(foreign, 1, &handler), 5);  // of another session
  EXPECT_LT(handler.asked, 5);
}

// Asked about the sale, he gives up all that he has, and lets the error pass.
TEST_F(DBRelatedRecordsTest, DeletionsEndForWhoGivesThemUpWhenHeIsAsked) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  DBRecordCursor customer(*file, customers.base, HBSerialKey<9>(Add(customers, {{u"Name", u"Ann"}})));
  HBSerialKey<9> const sold(Add(sales, {{u"Who", u"Ann"}}));
  DBTransaction window;
  ASSERT_EQ(DBRecordCursor(*file, sales.base, sold).OpenRow(window), 0);
  struct GivesUp : InteractiveErrorHandler {
    explicit GivesUp(DBTransaction& mine, DBTransaction& other) : transaction(mine), window(other) {}
    void Process(Error& error) override {
      transaction.Abort();
      window.Abort();
      error = 0;
      ASSERT_LT(++asked, 5);
    }
    DBTransaction& transaction;
    DBTransaction& window;
    int asked = 0;
  };
  DBTransaction transaction;
  GivesUp handler(transaction, window);
  EXPECT_EQ(customer.Delete(transaction, 1, &handler), 1);
  EXPECT_EQ(handler.asked, 1);
  EXPECT_TRUE(transaction.IsEmpty());
}

struct Curious : DBFileUser {
  using DBFileUser::DBFileUser;
  using DBFileUser::OnDataChange;
  void OnDataChange(std::uint32_t, DBTableProxy&, HBSerialKey<9> const*, DBFieldSpec const*) override {
    if (look) look();
  }
  std::function<void()> look;
};

// When he hears of the first one, all of them are to go.
TEST_F(DBRelatedRecordsTest, WhoeverHearsOfADeletedRecordMayStoreItWithAllThatGoAlong) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Curious> hers;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  for (bool const isStored : {true, false}) {
    DBTransaction transaction(false);
    DBRecordCursor customer(*user, customers.base);
    ASSERT_EQ(customer.Create(transaction), 0);
    ASSERT_EQ(PutIn(customers, customer, transaction, {{u"Name", u"Ann"}}), 0);
    for (int i = 0; i < 2; ++i) {
      DBRecordCursor sale(*user, sales.base);
      ASSERT_EQ(sale.Create(transaction), 0);
      ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}}), 0);
    }
    if (isStored) {
      ASSERT_EQ(transaction.Commit(), 0);
    }
    static_cast<Curious&>(*user).look = [&] { EXPECT_EQ(transaction.Commit(), 0); };
    EXPECT_EQ(customer.Delete(transaction), 0);
    static_cast<Curious&>(*user).look = nullptr;
    EXPECT_TRUE(transaction.IsEmpty());
    EXPECT_EQ(Count(customers), 0) << isStored;
    EXPECT_EQ(Count(sales), 0) << isStored;
  }
}

// A window gives up that it had moved the order to Ann.
TEST_F(DBRelatedRecordsTest, RecordsThatAnotherWindowGivesBackMeanwhileStay) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Bob"}});
  DBTransaction window;
  DBRecordCursor moved(*file, sales.base, HBSerialKey<9>(1));
  ASSERT_EQ(PutIn(sales, moved, window, {{u"Who", u"Ann"}}), 0);
  struct Waiting : InteractiveErrorHandler {
    explicit Waiting(DBTransaction& transaction) : window(transaction) {}
    void Process(Error& error) override {
      EXPECT_EQ(error, 301);
      window.Abort();
      error = 0;
    }
    DBTransaction& window;
  } handler(window);
  DBTransaction transaction;
  DBRecordCursor customer(*file, customers.base, HBSerialKey<9>(ann));
  ASSERT_EQ(customer.Delete(transaction, 1, &handler), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Count(customers), 0);
  EXPECT_EQ(Count(sales), 1);
}

// Until another window has stored that its order is somebody else's, or gone, it may give that up.
TEST_F(DBRelatedRecordsTest, RecordsThatAnotherWindowHasTakenAwayKeepTheirOwner) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const who : {u"Ann", u"Ann", u"Bob"}) Add(sales, {{u"Who", who}});
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  AddSeller(set);
  ASSERT_EQ(set.Open(), 0);
  for (Table const& table : {customers, sales}) {  // of which he may delete only some
    DBAccess access;
    for (DBAccess::Selector const selector : {DBAccess::kView, DBAccess::kEdit, DBAccess::kDelete})
      access.SetRowAccessLevel(selector, DBAccess::kAllRows);
    if (table.base == sales.base) access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kLimitedRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    set.SetTableAccess(table.base, access);
  }
  ASSERT_EQ(set.SetCalculation(sales.base, DBAccess::kDelete, sales.alias, Text(u"Who > \"A\""), Locale()),
            0);
  ASSERT_EQ(set.Commit(), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBSession third;
  std::shared_ptr<DBFileUser> seller;
  ASSERT_EQ(third.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
  for (std::shared_ptr<DBFileUser> const& fileUser : {file, second, seller}) {
    std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
    for (std::uint64_t const row : {1, 2}) {
      DBTransaction window;
      DBRecordCursor sale(*fileUser, sales.base, HBSerialKey<9>(row));
      ASSERT_EQ(row == 1 ? sale.Delete(window) : PutIn(sales, sale, window, {{u"Who", u"Cid"}}), 0);
      DBTransaction transaction;
      EXPECT_EQ(DBRecordCursor(*fileUser, customers.base, HBSerialKey<9>(ann)).Delete(transaction), 301)
          << row;
      EXPECT_TRUE(transaction.IsEmpty());
      // It was never his.
      EXPECT_EQ(DBRecordCursor(*fileUser, customers.base, HBSerialKey<9>(bob)).Delete(transaction), 0);
    }
  }
  EXPECT_EQ(Delete(customers, ann), 0);
  EXPECT_EQ(Count(sales), 1);
}

// They go with whichever customer, so none of these is their owner.
TEST_F(DBRelatedRecordsTest, RecordsThatBelongToAGlobalValueKeepNobody) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, customers, {{u"Chosen", kDataText, DBField::kGlobal}});
  Table const letters = AddTable(schema, u"Letters", {{u"Who", kDataText}});
  Relate(schema, customers, letters, {{u"Chosen", u"Who"}});
  ASSERT_EQ(schema.Commit(), 0);
  SetOption(customers, letters, DBRelation::kCascadeDeletes);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(letters, {{u"Who", u"Bob"}});
  DBTransaction window;
  ASSERT_EQ(DBRecordCursor(*file, letters.base, HBSerialKey<9>(1)).Delete(window), 0);
  EXPECT_EQ(Delete(customers, ann), 0);
}

// From Ann, whose orders are looked for last, to Bob, whose own have been found by then.
TEST_F(DBRelatedRecordsTest, RecordsThatMoveBetweenDeletedOnesGoAlong) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  for (char16_t const* const name : {u"Ann", u"Bob"}) Add(customers, {{u"Name", name}});
  Add(sales, {{u"Who", u"Ann"}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  static std::function<void()> meanwhile;
  meanwhile = [&] { Change(*second, sales, 1, {{u"Who", u"Bob"}}); };
  DBCascader::Install([](DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                         DBAbstractRidList& rows, DBAbstractRidList& related) {
    for (std::uint64_t const row : {2, 1}) {
      DBTempRidList one(fileUser);
      DBTempRidList found(fileUser);
      if (rows.IsSet(HBSerialKey<9>(row))) one.Add(HBSerialKey<9>(row));
      EXPECT_EQ(DBJoin::FindDeletedWith(fileUser, from, to, one, found), 0);
      related.OrRids(found);
      if (auto const move = std::exchange(meanwhile, nullptr)) move();
    }
    return DBError();
  });
  DBTransaction transaction;
  EXPECT_EQ(DBRecordCursor(*file, customers.base).DeleteAll(transaction), 0);
  DBCascader::Install(DBJoin::FindDeletedWith);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Count(customers), 0);
  EXPECT_EQ(Count(sales), 0);
}

// Whoever adds up many records sees them as they were when he began. The portal of one of them shows what belongs to it now.
TEST_F(DBRelatedRecordsTest, WhatBelongedToARecordAMomentAgoDoesSoNoLonger) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const who : {u"Ann", u"Bob", u"Bob"}) Add(sales, {{u"Who", who}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::shared_ptr<DBRelatedSet> const portal = DBRelatedSet::Create(customer, sales.alias);
  ASSERT_EQ(portal->GetRowCount(), 1);
  DBRecordCursor sum(customer);
  DBMoment moment;
  moment.Add(sum);
  moment.Begin(0);
  Change(*second, customers, ann, {{u"Name", u"Bob"}});
  EXPECT_EQ(DBRelatedSet::Create(sum, sales.alias)->GetRowCount(), 1);
  EXPECT_EQ(DBRelatedSet::Create(customer, sales.alias)->GetRowCount(), 2);
  EXPECT_TRUE(moment.End());
  EXPECT_EQ(DBRelatedSet::Create(customer, sales.alias)->GetRowCount(), 2);

  // Value lists have what is stored, and not what somebody has just entered.
  DBTransaction transaction;
  DBRecordCursor typed(customer);
  ASSERT_EQ(PutIn(customers, typed, transaction, {{u"Name", u"Ann"}}), 0);
  DBRecordCursor stored(customer);
  stored.SetAccessFlags(DBCursor::kInFile);
  EXPECT_EQ(DBRelatedSet::Create(stored, sales.alias)->GetRowCount(), 2);
  EXPECT_EQ(DBRelatedSet::Create(customer, sales.alias)->GetRowCount(), 1);
}

TEST_F(DBRelatedRecordsTest, LookupsTakeThePriceOfTheDayAndKeepIt) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(items.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField price(fields, FieldKey(fields, u"Price"));
    ASSERT_EQ(price.Open(), 0);
    price.SetOptions(price.GetOptions() | DBField::kLookup);
    DBField::LookupDef lookup;
    lookup.source = DBFieldSpec(prices.alias, FieldKey(schema.GetFieldCatalog(prices.base), u"Price"));
    lookup.context = items.alias;
    price.SetLookupDef(lookup);
    ASSERT_EQ(price.Commit(), 0);
    AddTo(schema, items,
          {{u"Today", kDataNumber, 0, 0, u"Prices::Price"},
           {u"Cost", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Today"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::uint64_t const pen = Add(prices, {{u"What", u"Pen"}, {u"Price", u"3"}});
  Add(prices, {{u"What", u"Ink"}, {u"Price", u"8"}});
  std::uint64_t const item = Add(items, {{u"What", u"Pen"}});
  EXPECT_EQ(Read(items, item, u"Price"), "3");
  Change(*file, prices, pen, {{u"Price", u"4"}});
  EXPECT_EQ(Read(items, item, u"Price"), "3");
  Change(*file, items, item, {{u"What", u"Ink"}});
  EXPECT_EQ(Read(items, item, u"Price"), "8");
  Change(*file, items, item, {{u"What", u"Cup"}});  // nobody sells it
  EXPECT_EQ(Read(items, item, u"Price"), "8");

  // Nobody has entered anything into the record when its fields change.
  auto const edit = [&](auto&& action) {
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(items.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField what(fields, FieldKey(fields, u"What"));
    ASSERT_EQ(what.Open(), 0);
    action(what);
    ASSERT_EQ(schema.Commit(), 0);
  };
  Change(*file, items, item, {{u"What", u"Pen"}});
  Change(*file, prices, pen, {{u"Price", u"5"}});
  edit([](DBField& what) {
    what.SetMaxRepetitions(2);
    ASSERT_EQ(what.Commit(), 0);
  });
  EXPECT_EQ(Read(items, item, u"Price"), "4");
  EXPECT_EQ(Read(items, item, u"Cost"), "4");
  edit([](DBField& what) { ASSERT_EQ(what.Delete(), 0); });
  EXPECT_EQ(Read(items, item, u"Price"), "4");
  EXPECT_EQ(Read(items, item, u"Cost"), "4");
}

TEST_F(DBRelatedRecordsTest, EachRepetitionLooksUpTheValueNextToItsOwn) {
  Table parcels, rates;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels",
                       {{u"Weight", kDataNumber, 0, 0, nullptr, 2}, {u"Rate", kDataText, 0, 0, nullptr, 2}});
    rates = AddTable(schema, u"Rates", {{u"From", kDataNumber}, {u"Name", kDataText}});
    Relate(schema, parcels, rates, {{u"Weight", u"From"}});
    LookUp(schema, parcels, u"Rate", rates, u"Name", DBCursor::kLookupLower);
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(rates, {{u"From", u"10"}, {u"Name", u"small"}});
  Add(rates, {{u"From", u"20"}, {u"Name", u"large"}});
  // There is no index yet, and none can be made while somebody edits the fields.
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBSchema edited(*second);
  ASSERT_EQ(edited.GetFieldCatalog(rates.base).Open(), 0);
  DBRecordCursor parcel(*file, parcels.alias, HBSerialKey<9>(Add(parcels, {{u"Weight", u"15"}})));
  DBTransaction transaction;
  DBField const weight = FieldOf(parcel, u"Weight");
  DBData value;
  value.SetAsNumber(FixPt(25));
  ASSERT_EQ(parcel.PutData(transaction, value, DBFieldSpec(parcels.alias, weight.GetKey(), 2), weight), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"List ( Rate )"), "small\rlarge");
}

TEST_F(DBRelatedRecordsTest, WhatAUserStopsWhileAnImportLooksItUpIsNotLeftOut) {
  Table parcels, rates;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels", {{u"Weight", kDataNumber}, {u"Rate", kDataText}});
    rates = AddTable(schema, u"Rates", {{u"From", kDataNumber}, {u"Name", kDataText}});
    Relate(schema, parcels, rates, {{u"Weight", u"From"}});
    LookUp(schema, parcels, u"Rate", rates, u"Name", DBCursor::kLookupLower);
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(rates, {{u"From", u"10"}, {u"Name", u"small"}});
  DBRecordCursor parcel(*file, parcels.alias);
  DBTransaction transaction;
  ASSERT_EQ(parcel.Create(transaction), 0);
  HBTempPosition fields(file->GetTempFile());
  fields.Put(FieldOf(parcel, u"Weight").GetKey(), nullptr, 0);
  ASSERT_TRUE(parcel.DeferDependencies(transaction, fields, false));
  ASSERT_EQ(PutIn(parcels, parcel, transaction, {{u"Weight", u"15"}}), 0);
  TaskHandler impatient;
  impatient.SetTerminated(true);
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  parcel.DoDeferredDependencies(transaction);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"Rate"), "small");
}

// Also by way of another record.
TEST_F(DBRelatedRecordsTest, EachRepetitionLooksUpTheValueNextToThatOfItsOwnRecord) {
  Table parcels, towns;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels",
                       {{u"Town", kDataText, 0, 0, nullptr, 2}, {u"Rate", kDataText, 0, 0, nullptr, 2}});
    towns = AddTable(schema, u"Towns", {{u"Name", kDataText}, {u"Distance", kDataNumber, 0, 0, nullptr, 2}});
    Table const rates = AddTable(schema, u"Rates", {{u"From", kDataNumber}, {u"Name", kDataText}});
    Relate(schema, parcels, towns, {{u"Town", u"Name"}});
    Relate(schema, towns, rates, {{u"Distance", u"From"}});
    LookUp(schema, parcels, u"Rate", rates, u"Name", DBCursor::kLookupLower);
    ASSERT_EQ(schema.Commit(), 0);
    for (auto const& [name, distance] : {std::pair(u"Ulm", u"15"), std::pair(u"Rom", u"25")})
      Add(towns, {{u"Name", name}, {u"Distance", distance}});
    for (auto const& [from, name] : {std::pair(u"10", u"near"), std::pair(u"20", u"far")})
      Add(rates, {{u"From", from}, {u"Name", name}});
  }
  DBRecordCursor parcel(*file, parcels.alias, HBSerialKey<9>(Add(parcels, {{u"Town", u"Ulm"}})));
  DBTransaction transaction;
  DBField const town = FieldOf(parcel, u"Town");
  DBData value;
  static_cast<void>(value.SetAsText(u"Rom", Locale()));
  ASSERT_EQ(parcel.PutData(transaction, value, DBFieldSpec(parcels.alias, town.GetKey(), 2), town), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"List ( Rate )"), "near\rfar");

  // That one has several distances itself, and the farthest counts.
  DBRecordCursor ulm(*file, towns.alias, HBSerialKey<9>(1));
  DBField const distance = FieldOf(ulm, u"Distance");
  value.SetAsNumber(FixPt(25));
  ASSERT_EQ(ulm.PutData(transaction, value, DBFieldSpec(towns.alias, distance.GetKey(), 2), distance), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"LookupNext ( Rates::Name ; Lower )"), "far");
}

TEST_F(DBRelatedRecordsTest, AFormulaReplacesTheRepetitionThatItIsFor) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, prices, {{u"Steps", kDataText, 0, 0, nullptr, 3}});
    AddTo(schema, items,
          {{u"Steps", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"What", 3}});
    LookUp(schema, items, u"Steps", prices, u"Steps");
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor price(*file, prices.alias);
  ASSERT_EQ(price.Create(transaction), 0);
  ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", u"Pen"}}), 0);
  DBField const looked = FieldOf(price, u"Steps");
  DBData value;
  for (std::int16_t i = 1; i <= 3; ++i) {
    ASSERT_EQ(value.SetAsText(ToDigits(i), file->GetLocale()), 0);
    ASSERT_EQ(price.PutData(transaction, value, DBFieldSpec(prices.alias, looked.GetKey(), i), looked), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  DBRecordCursor const item(*file, items.alias, HBSerialKey<9>(Add(items, {{u"What", u"Pen"}})));
  EXPECT_EQ(Evaluate(item, items, u"List ( Steps )"), "Pen\r2\r3");
}

// Also by way of a calculation that is made when somebody reads it.
TEST_F(DBRelatedRecordsTest, WhatIsEnteredFollowsAnotherRelatedRecord) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, items,
          {{u"Today", kDataNumber, 0, 0, u"Prices::Price"},
           {u"Twice", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Today * 2"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(prices, {{u"What", u"Pen"}, {u"Price", u"3"}});
  Add(prices, {{u"What", u"Ink"}, {u"Price", u"8"}});
  std::uint64_t const item = Add(items, {{u"What", u"Pen"}});
  EXPECT_EQ(Read(items, item, u"Twice"), "6");
  Change(*file, items, item, {{u"What", u"Ink"}});
  EXPECT_EQ(Read(items, item, u"Twice"), "16");
}

// By way of its town a parcel finds all that go there, and itself.
TEST_F(DBRelatedRecordsTest, WhatIsEnteredFindsItsOwnRecordByWhatFollowsFromTheSameField) {
  Table parcels;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels",
                       {{u"Town", kDataText},
                        {u"Street", kDataText},
                        {u"House", kDataText},
                        {u"Floor", kDataText},
                        {u"Door", kDataText},
                        {u"Name", kDataText},
                        {u"Code", kDataText, 0, 0, u"Town & Street & House & Floor & Door & Name & 1"}});
    Table const others = AddOccurrence(schema, parcels, u"Others");
    Relate(schema, parcels, customers, {{u"Town", u"City"}});
    Relate(schema, customers, others, {{u"Name", u"Code"}});
    AddTo(schema, parcels,
          {{u"Together", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
            u"Count ( Others::Town )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (auto const& [name, city] : {std::pair(u"Ulm1", u"Ulm"), std::pair(u"Rom1", u"Rom")})
    Add(customers, {{u"Name", name}, {u"City", city}});
  std::uint64_t const parcel = Add(parcels, {{u"Town", u"Ulm"}});
  EXPECT_EQ(Read(parcels, parcel, u"Together"), "1");
  Change(*file, parcels, parcel, {{u"Town", u"Rom"}});
  EXPECT_EQ(Read(parcels, parcel, u"Together"), "1");
}

TEST_F(DBRelatedRecordsTest, GlobalCalculationsFollowAnotherRelatedRecord) {
  Table settings;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    settings = AddTable(schema, u"Settings", {{u"Who", kDataText, DBField::kGlobal}});
    Relate(schema, settings, customers, {{u"Who", u"Name"}});
    AddTo(schema, settings, {{u"Where", kDataText, DBField::kGlobal, 0, u"Customers::City"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (auto const& [name, city] : {std::pair(u"Ann", u"Ulm"), std::pair(u"Ben", u"Rom")})
    Add(customers, {{u"Name", name}, {u"City", city}});
  std::uint64_t const row = Add(settings, {{u"Who", u"Ann"}});
  EXPECT_EQ(Read(settings, row, u"Where"), "Ulm");
  Change(*file, settings, row, {{u"Who", u"Ben"}});
  EXPECT_EQ(Read(settings, row, u"Where"), "Rom");
}

// A parcel goes by way of several towns.
TEST_F(DBRelatedRecordsTest, WhatIsEnteredFollowsEachRepetitionOfAMatchField) {
  Table parcels;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels", {{u"Town", kDataText, 0, 0, nullptr, 2}});
    Relate(schema, parcels, customers, {{u"Town", u"City"}});
    AddTo(schema, parcels,
          {{u"Who", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
            u"List ( Customers::Name )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (auto const& [name, city] : {std::pair(u"Ann", u"Ulm"), std::pair(u"Ben", u"Rom")})
    Add(customers, {{u"Name", name}, {u"City", city}});
  DBRecordCursor parcel(*file, parcels.alias, HBSerialKey<9>(Add(parcels, {{u"Town", u"Ulm"}})));
  DBTransaction transaction;
  DBField const town = FieldOf(parcel, u"Town");
  DBData value;
  static_cast<void>(value.SetAsText(u"Rom", Locale()));
  ASSERT_EQ(parcel.PutData(transaction, value, DBFieldSpec(parcels.alias, town.GetKey(), 2), town), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"Who"), "Ann\rBen");
}

// The next towns of a parcel are those that it has not left, and the first one it has.
TEST_F(DBRelatedRecordsTest, CalculatedMatchFieldsFollowTheRepetitionThatIsWritten) {
  Table parcels;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels",
                       {{u"Town", kDataText, 0, 0, nullptr, 3},
                        {u"Left", kDataText, 0, 0, nullptr, 3},
                        {u"Next", kDataText, 0, 0, u"If ( IsEmpty ( Left ) ; Town & 1 )", 3}});
    Relate(schema, parcels, customers, {{u"Next", u"City"}});
    AddTo(schema, parcels,
          {{u"Note", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Town & 2"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(customers, {{u"Name", u"Ben"}, {u"City", u"Rom1"}});
  DBRecordCursor parcel(*file, parcels.alias, HBSerialKey<9>(Add(parcels, {{u"Left", u"yes"}})));
  DBTransaction transaction;
  DBField const town = FieldOf(parcel, u"Town");
  DBData value;
  static_cast<void>(value.SetAsText(u"Rom", Locale()));
  ASSERT_EQ(parcel.PutData(transaction, value, DBFieldSpec(parcels.alias, town.GetKey(), 3), town), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"List ( Customers::Name )"), "Ben");
}

// Formulas know it with one, and nobody changes them.
TEST_F(DBRelatedRecordsTest, WhatIsEnteredFollowsAMatchFieldThatGetsMoreRepetitions) {
  Table parcels;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    parcels = AddTable(schema, u"Parcels", {{u"Town", kDataText}});
    Relate(schema, parcels, customers, {{u"Town", u"City"}});
    AddTo(schema, parcels,
          {{u"Who", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
            u"List ( Customers::Name )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(customers, {{u"Name", u"Ben"}, {u"City", u"Rom"}});
  DBRecordCursor parcel(*file, parcels.alias, HBSerialKey<9>(Add(parcels, {})));
  HBSerialKey<5> const key(FieldOf(parcel, u"Town").GetKey());
  {
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(parcels.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField town(fields, key);
    ASSERT_EQ(town.Open(), 0);
    town.SetMaxRepetitions(2);
    ASSERT_EQ(town.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBData value;
  static_cast<void>(value.SetAsText(u"Rom", Locale()));
  DBField const town = FieldOf(parcel, u"Town");
  ASSERT_EQ(parcel.PutData(transaction, value, DBFieldSpec(parcels.alias, key, 2), town), 0);
  EXPECT_EQ(Evaluate(parcel, parcels, u"Who"), "Ben");
}

// Formulas ask for each new record, and a transaction may make thousands.
TEST_F(DBRelatedRecordsTest, WhoHasNoNameIsSoughtInNoRecord) {
  struct Counting : DBFileUser {
    using DBFileUser::DBFileUser;
    DBError OnDataRequest(DBCursor const&, DBField const&, std::int16_t, DBData&) override {
      ++count;
      return kErrorMissing;
    }
    int count = 0;
  };
  SessionWith<Counting> other;
  std::shared_ptr<DBFileUser> second = OpenSecond(other);
  std::uint64_t const nobody = Add(customers, {{u"City", u"Bonn"}});
  DBTransaction transaction;
  DBRecordCursor sale(*second, sales.base);
  for (int i = 0; i < 100; ++i) ASSERT_EQ(sale.Create(transaction), 0);
  int& count = static_cast<Counting&>(*second).count;
  count = 0;
  EXPECT_EQ(Read(*second, customers, nobody, u"Count"), "0");
  EXPECT_LT(count, 100);
}

// What has been entered stays, be it the number of nobody's orders.
TEST_F(DBRelatedRecordsTest, WhatNewRecordsCountIsEnteredWhenThereIsSomething) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers,
          {{u"Orders", kDataNumber, DBField::kEnterCalculation, 0, u"Count ( Sales::Sum )"},
           {u"Spread", kDataNumber, 0, 0, u"StDev ( Sales::Sum )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"5"}});
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  EXPECT_EQ(Read(customers, ann, u"Orders"), "1");
  EXPECT_EQ(Read(customers, ann, u"Spread"), "?");  // one value has none, but isn't nothing
}

// Each is among them itself.
TEST_F(DBRelatedRecordsTest, NewRecordsCountThoseOfTheirTransaction) {
  Table tickets;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    tickets =
        AddTable(schema, u"Tickets", {{u"Counter", kDataText, DBField::kEnterCalculation, 0, u"\"A\""}});
    Table const others = AddOccurrence(schema, tickets, u"Others");
    Relate(schema, tickets, others, {{u"Counter", u"Counter"}});
    AddTo(schema, tickets,
          {{u"Number", kDataNumber, DBField::kEnterCalculation, 0, u"Count ( Others::Counter )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction transaction;
  DBRecordCursor ticket(*file, tickets.alias);
  for (char const* const number : {"1", "2", "3"}) {
    ASSERT_EQ(ticket.Create(transaction), 0);
    EXPECT_EQ(Get(ticket, tickets, u"Number"), number);
  }
}

// Not those that go with the same commit.
TEST_F(DBRelatedRecordsTest, ChecksCountWhatIsThereWithTheirCommit) {
  ASSERT_NO_FATAL_FAILURE(CheckThatAllDiffer(prices, u"What"));
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  for (int i = 0; i < 2; ++i) {
    DBTransaction transaction;
    DBRecordCursor price(*second, prices.base);
    ASSERT_EQ(price.DeleteAll(transaction), 0);
    for (char16_t const* const what : {u"Pen", u"Ink", u"Cup"}) {
      ASSERT_EQ(price.Create(transaction), 0);
      ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", what}}), 0);
    }
    EXPECT_EQ(transaction.Commit(), 0);
  }
}

TEST_F(DBRelatedRecordsTest, TypingIntoARelatedFieldMakesItsRecord) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  DBField const sum(file->GetTableProxy(sales.base).GetFieldCatalog(),
                    FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Sum"));
  DBField const what(file->GetTableProxy(items.base).GetFieldCatalog(),
                     FieldKey(file->GetTableProxy(items.base).GetFieldCatalog(), u"What"));
  auto const type = [&](Table const& table, DBField const& field, char16_t const* text) {
    DBTransaction transaction;
    DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(ann));
    DBData value;
    static_cast<void>(value.SetAsText(unistring(text), file->GetLocale(), field.GetDataType()));
    DBError const error =
        customer.PutData(transaction, value, DBFieldSpec(table.alias, field.GetKey()), field);
    return error != 0 ? error : transaction.Commit();
  };
  EXPECT_EQ(type(sales, sum, u"9"), 101);
  SetOption(customers, sales, DBRelation::kCreateRelated);
  EXPECT_EQ(type(sales, sum, u"9"), 0);
  EXPECT_EQ(Read(customers, ann, u"Total"), "9");
  EXPECT_EQ(Read(sales, 1, u"Who"), "Ann");
  EXPECT_EQ(type(sales, sum, u"5"), 0);  // into the one that is there
  EXPECT_EQ(Count(sales), 1);
  EXPECT_EQ(Read(customers, ann, u"Total"), "5");
  SetOption(sales, items, DBRelation::kCreateRelated);
  EXPECT_EQ(type(items, what, u"Pen"), 0);
  EXPECT_EQ(Read(customers, ann, u"Things"), "Pen");
}

TEST_F(DBRelatedRecordsTest, WhoeverHearsOfSuchAValueMayTakeItsCursorElsewhere) {
  Table const both = RelateByTwo();
  HBSerialKey<9> const ann(Add(customers, {{u"Name", u"Ann"}, {u"City", u"Rom"}}));
  HBSerialKey<9> const former(Add(sales, {{u"Who", u"Ben"}}));
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Curious> hers;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  DBTransaction transaction(false);
  DBRecordCursor sale(DBRelatedSet::Create(DBRecordCursor(*user, customers.alias, ann), both.alias));
  sale.GetEnd();
  static_cast<Curious&>(*user).look = [&] { sale.Set(former); };
  EXPECT_EQ(PutIn(sales, sale, transaction, {{u"Sum", u"9"}}), 0);
  static_cast<Curious&>(*user).look = nullptr;
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Read(sales, 1, u"Who") + Read(sales, 1, u"Town"), "Ben");
  EXPECT_EQ(Read(sales, 2, u"Who") + Read(sales, 2, u"Town"), "AnnRom");
}

// What a record has got by itself stays when it is related by that.
TEST_F(DBRelatedRecordsTest, RecordsMadeWithinARangeKeepTheirOwnValue) {
  Table recent;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers, {{u"From", kDataNumber}});
    recent = AddOccurrence(schema, sales, u"Recent");
    Relate(schema, customers, recent, {{u"Name", u"Who"}, {u"From", u"Id", DBJoinPred::kJoinLessOrEqual}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  SetOption(customers, recent, DBRelation::kCreateRelated);
  Add(sales, {{u"Who", u"Bob"}});
  Add(sales, {{u"Who", u"Bob"}});
  for (auto const& [from, id] : {std::pair(u"2", "3"), std::pair(u"50", "50")}) {
    HBSerialKey<9> const ann(Add(customers, {{u"Name", u"Ann"}, {u"From", from}}));
    DBRecordCursor sale(DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, ann), recent.alias));
    sale.GetEnd();
    DBTransaction transaction;
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Sum", u"9"}}), 0);
    EXPECT_EQ(Get(sale, sales, u"Id"), id);
    EXPECT_EQ(Get(sale, sales, u"Who"), "Ann");
  }
}

TEST_F(DBRelatedRecordsTest, TypingAGlobalValueBehindTheLastRecordMakesNone) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales,
          {{u"Rate", kDataNumber, DBField::kGlobal},
           {u"Tax", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0, u"Rate * Sum"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  SetOption(customers, sales, DBRelation::kCreateRelated);
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(Add(customers, {{u"Name", u"Ann"}})));
  DBRecordCursor sale(DBRelatedSet::Create(customer, sales.alias));
  sale.GetEnd();
  DBTransaction transaction;
  EXPECT_EQ(PutIn(sales, sale, transaction, {{u"Rate", u"7"}}), 0);
  EXPECT_TRUE(transaction.IsEmpty());
  EXPECT_EQ(Get(sale, sales, u"Rate"), "7");
}

// By two fields, of which one stays empty on both sides: nobody's record is made or changed.
TEST_F(DBRelatedRecordsTest, RefusedRecordsLeaveNothingBehind) {
  Table const both = RelateByTwo();
  std::uint64_t const nobody = Add(customers, {});
  DBTransaction transaction;
  DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(nobody));
  DBFieldCatalog& fields = file->GetTableProxy(sales.base).GetFieldCatalog();
  auto const type = [&](char16_t const* name, char16_t const* text) {
    DBField const field(fields, FieldKey(fields, name));
    DBData value;
    static_cast<void>(value.SetAsText(unistring(text), file->GetLocale()));
    return customer.PutData(transaction, value, DBFieldSpec(both.alias, field.GetKey()), field);
  };
  DBError const refused = type(u"Who", u"Ann");
  EXPECT_EQ(refused, 510);
  ASSERT_TRUE(DBFieldError::Retrieve(refused));
  EXPECT_EQ(DBFieldError::Retrieve(refused)->GetFieldSpec(),
            DBFieldSpec(customers.alias, FieldOf(customer, u"City").GetKey()));
  EXPECT_TRUE(transaction.IsEmpty());
  EXPECT_EQ(Read(customers, nobody, u"Name"), "");
  EXPECT_EQ(Count(sales), 0);
  ASSERT_EQ(PutIn(customers, customer, transaction, {{u"City", u"Łódź"}}), 0);
  EXPECT_EQ(type(u"Who", u"Ann"), 0);
  EXPECT_EQ(Read(customers, nobody, u"Name"), "Ann");
  EXPECT_EQ(Read(sales, 2, u"Town"), "Łódź");
}

// The second of two match values is none for the customer, who has got the first one by then.
TEST_F(DBRelatedRecordsTest, RefusedRecordsLeaveNoMatchValueBehind) {
  Table const both = RelateByTwo();
  orders = customers.base;
  ChangeField(u"City", [](DBField& city) {
    city.SetDataType(kDataNumber);
    city.SetValidationOptions(DBField::kMustBeNumber);
  });
  HBSerialKey<9> const nobody(Add(customers, {}));
  orders = sales.base;
  ChangeField(u"Town", [](DBField& town) {
    town.SetOptions(DBField::kEnterConstant);
    town.SetEntryConstant(u"Rom");
  });
  for (bool const isHeld : {false, true}) {
    DBTransaction transaction;
    DBRecordCursor customer(*file, customers.alias, nobody);
    if (isHeld) {
      ASSERT_EQ(customer.OpenRow(transaction), 0);
    }
    DBRecordCursor sale(DBRelatedSet::Create(customer, both.alias));
    sale.GetEnd();
    EXPECT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}}), 502);
    EXPECT_EQ(transaction.GetRowCount(), isHeld);
    EXPECT_EQ(Get(customer, customers, u"Name"), "");
  }
}

// Her first sale and its item are made on the way to a price. But the item has no name by which that could be found.
TEST_F(DBRelatedRecordsTest, RefusedRecordsLeaveNoneOnTheWayToThem) {
  SetOption(customers, sales, DBRelation::kCreateRelated);
  SetOption(sales, items, DBRelation::kCreateRelated);
  SetOption(items, prices, DBRelation::kCreateRelated);
  DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(Add(customers, {{u"Name", u"Ann"}})));
  DBRecordCursor price(DBRelatedSet::Create(customer, prices.alias));
  price.GetEnd();
  DBTransaction transaction;
  EXPECT_EQ(PutIn(prices, price, transaction, {{u"Price", u"9"}}), 510);
  EXPECT_TRUE(transaction.IsEmpty());
  EXPECT_EQ(PutIn(prices, price, transaction, {{u"What", u"Pen"}}), 0);
  EXPECT_EQ(transaction.GetRowCount(), 3);
}

// In an order of its own, with those that a formula lets through, and one more when somebody types behind the last.
TEST_F(DBRelatedRecordsTest, PortalsFilterSortAndMakeRecords) {
  SetOption(customers, sales, DBRelation::kCreateRelated);
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers, {{u"Least", kDataNumber}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}, {u"Least", u"147"}});
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base);
  for (int i = 1; i <= 150; ++i) {
    ASSERT_EQ(sale.Create(transaction), 0);
    ASSERT_EQ(PutIn(sales, sale, transaction,
                    {{u"Who", u"Ann"}, {u"Sum", unistring::FromASCII(std::to_string(i))}}),
              0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  HBTempPosition place(file->GetTempFile());
  ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(unistring(u"Sales::Sum ≥ Least and Sales::Sum ≠ 148")),
                               customers.alias, &file->GetTableAliasCatalog(), Locale(), 0),
            0);
  DBFilterCalc const filter(*file, place, KFormula);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kDescending,
             DBFieldSpec(sales.alias, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Sum"))});
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  auto const read = [&] {
    DBError error;
    DBRecordCursor row(DBRelatedSet::Create(customer, sales.alias, &order, &filter, 0, &error));
    EXPECT_EQ(error, 0);
    std::string sums;
    while (row.GetNext()) sums += Get(row, sales, u"Sum") + " ";
    return sums;
  };
  EXPECT_EQ(read(), "150 149 147 ");
  Change(*file, customers, ann, {{u"Least", u"149"}});
  EXPECT_EQ(read(), "150 149 ");

  DBRecordCursor row(DBRelatedSet::Create(customer, sales.alias));
  row.GetEnd();
  ASSERT_EQ(PutIn(sales, row, transaction, {{u"Sum", u"200"}}), 0);
  EXPECT_EQ(read(), "200 150 149 ");
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Read(sales, row.GetRowKey().GetValue(), u"Who"), "Ann");
  EXPECT_EQ(Count(sales), 151);
  DBRecordCursor behind(*file, sales.alias);  // of all records, which nothing relates to a new one
  behind.GetEnd();
  EXPECT_EQ(PutIn(sales, behind, transaction, {{u"Sum", u"1"}}), 101);
}

// Such as the latest visit of each patient.
TEST_F(DBRelatedRecordsTest, FiltersCompareARecordWithAllThatAreRelated) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales,
          {{u"Above", kDataNumber, DBField::kUnstored, 0, u"If ( Sum > $sum ; 1 ; \"\" )"},
           {u"Rated", kDataNumber, DBField::kUnstored, 0, u"Let ( $seen = Sum ; $seen * $$rate )"},
           {u"IsNew", kDataNumber, DBField::kUnstored, 0, u"If ( $a = \"new\" and $b ≠ \"\" ; 1 ; \"\" )"},
           {u"Wanted", kDataNumber, DBField::kUnstored, 0, u"$sum"}});
    Relate(schema, sales, AddOccurrence(schema, sales, u"Twins"), {{u"Wanted", u"Sum"}});
    AddTo(schema, sales, {{u"Found", kDataNumber, DBField::kUnstored, 0, u"Twins::Sum"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (auto const& [who, sum] : {std::pair{u"Bob", u"30"}, {u"Ann", u"2"}, {u"Ann", u"10"}, {u"Ann", u"4"}})
    Add(sales, {{u"Who", who}, {u"Sum", sum}});
  DBData rate;
  rate.SetAsNumber(FixPt(2));
  ASSERT_TRUE(file->GetGlobalVars().SetVariableValue(u"$$rate", rate, false));
  std::uint64_t changes = 0;
  HBTempPosition place(file->GetTempFile());
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  for (auto const& [formula, expected] :
       {std::pair{u"Sales::Sum = Max ( Sales::Sum )", "10 "},
        {u"Sales::Sum < Average ( Sales::Sum )", "2 4 "},
        {u"Sales::Sum = GetNthRecord ( Sales::Sum ; 1 )", "2 "},
        {u"Let ( $sum = Sales::Sum ; Count ( Sales::Above ) < 2 )", "10 4 "},
        {u"Let ( $sum = Sales::Sum ; Max ( Sales::Found ) = Sales::Sum )", "2 10 4 "},
        {u"Let ( [ $a = If ( Sales::Sum = 2 ; \"new red\" ; \"new\" ) ; $b = If ( Sales::Sum = 2 ; \"pen\" ; "
         u"\"red pen\" ) ] ; Count ( Sales::IsNew ) = 0 )",
         "2 "},
        {u"Let ( $n = $n + 1 ; Sales::Sum * 3 < Average ( Sales::Rated ) )", "2 "}}) {
    changes = file->GetScopedVars().CountChanges();
    ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(unistring(formula)), customers.alias,
                                 &file->GetTableAliasCatalog(), Locale(), 0),
              0);
    DBFilterCalc const filter(*file, place, KFormula);
    DBRecordCursor row(DBRelatedSet::Create(customer, sales.alias, nullptr, &filter));
    std::string sums;
    while (row.GetNext()) sums += Get(row, sales, u"Sum") + " ";
    EXPECT_EQ(sums, expected) << unistring(formula).ToUTF8();
  }
  EXPECT_EQ(file->GetScopedVars().CountChanges() - changes, 6u) << "the average is worked out once";
}

class DBRelatedRecordsThreadsTest : public DBRelatedRecordsTest {
protected:
  static void SetLanguage(DBFileUser& user, Table const& table, char16_t const* name, Locale::Type language) {
    SetIndexLanguage(user, table.base, KeyOf(user, table, name), language);
  }
  static HBSerialKey<5> KeyOf(DBFileUser& user, Table const& table, char16_t const* name) {
    return HBSerialKey<5>(user.GetTableProxy(table.base).GetFieldCatalog().GetKeyByName(name));
  }
  // Others give a field another language, and a commit keeps them from its index while something is tried.
  void TryBeforeIndexFollows(Table const& table, char16_t const* name, Locale::Type language,
                             std::function<void()> const& attempt) {
    DBSession others;
    std::shared_ptr<DBFileUser> user = OpenSecond(others);
    LateIndex index(*user, *file, table.base, KeyOf(*file, table, name), language);
    attempt();
    index.Follow();
  }
};

// A filter may ask the index of a field, which has the keys of its former language until others have built it anew.
TEST_F(DBRelatedRecordsThreadsTest, PortalsHaveAllRecordsBeforeTheIndexFollows) {
  NOT_FOR_GUESTS("it keeps the host from changing an index");
  Locale::Type const language = file->GetLocale().GetType();
  SetLanguage(*file, sales, u"Who", Locale::kSwedish);
  std::uint64_t const olaf = Add(customers, {{u"Name", u"\u00D6laf"}});
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base);
  for (int i = 0; i < 150; ++i) {
    ASSERT_EQ(sale.Create(transaction), 0);
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"\u00D6laf"}}), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  HBTempPosition place(file->GetTempFile());
  ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(unistring(u"Sales::Who = \"\u00D6laf\"")),
                               customers.alias, &file->GetTableAliasCatalog(), Locale(), 0),
            0);
  DBFilterCalc const filter(*file, place, KFormula);
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(olaf));
  auto const count = [&] {
    DBError error;
    auto const related = DBRelatedSet::Create(customer, sales.alias, nullptr, &filter, 0, &error);
    EXPECT_EQ(error, 0);
    return related->GetRowCount();
  };
  EXPECT_EQ(count(), 150);
  TryBeforeIndexFollows(sales, u"Who", language, [&] { EXPECT_EQ(count(), 150); });
  EXPECT_EQ(count(), 150);
}

// In Swedish the last letter is Ö, and in other languages it stands beside O.
TEST_F(DBRelatedRecordsThreadsTest, LookupsFindTheNearestValueBeforeTheIndexFollows) {
  NOT_FOR_GUESTS("it keeps the host from changing an index");
  Locale::Type const language = file->GetLocale().GetType();
  SetLanguage(*file, prices, u"What", Locale::kSwedish);
  for (auto const& [what, price] : {std::pair(u"Ink", u"1"), std::pair(u"\u00D6l", u"5")})
    Add(prices, {{u"What", what}, {u"Price", price}});
  std::uint64_t const pen = Add(items, {{u"What", u"Pen"}});
  auto const lookUp = [&] { return Evaluate(items, pen, u"LookupNext ( Prices::Price ; Lower )"); };
  EXPECT_EQ(lookUp(), "1");
  TryBeforeIndexFollows(prices, u"What", language, [&] { EXPECT_EQ(lookUp(), "5"); });
  EXPECT_EQ(lookUp(), "5");
}

TEST_F(DBRelatedRecordsThreadsTest, ProgramsKnowTheValuesBeforeTheIndexFollows) {
  NOT_FOR_GUESTS("it keeps the host from changing an index");
  Locale::Type const language = file->GetLocale().GetType();
  SetLanguage(*file, prices, u"What", Locale::kSwedish);
  for (char16_t const* const what : {u"Ink", u"\u00D6l"}) Add(prices, {{u"What", what}});
  std::uint64_t const pen = Add(items, {{u"What", u"Pen"}});
  HBSerialKey<5> const field = KeyOf(*file, prices, u"What");
  auto const lookUp = [&] {
    DBQueryProgramRunner runner(*file);
    JoinProgram lookup(runner, *file, items.alias, prices.alias, DBQueryProgram::kLookupRowOp);
    lookup.instruction.Put(KLookupHigher, KFalse);
    DBRidList(lookup.program.GetRoot(), lookup.source).Add(HBSerialKey<9>(pen));
    EXPECT_EQ(runner.Execute(&session), 0);
    lookup.found.Append(KBegin);
    HBSerialKey<9> nearest(0);
    lookup.program.GetRoot().Get(lookup.found, nearest, 10);
    return nearest.GetValue();
  };
  auto const exists = [&](char16_t const* what) {
    HBKey<220> key;
    DBMetaTree::MakeIndexKey(key, TextBuffer(unistring(what)), DBField(*file, prices.base, field));
    DBQueryProgramRunner runner(*file);
    runner.SetRemoteConnection(file.get());
    DBProgramPosition& program = runner.GetProgram();
    HBKey<15> wanted;
    HBKey<20> answer;
    program.GetNextUploadDataKey(wanted);
    program.GetNextDownloadDataKey(answer);
    program.AddInstruction(DBQueryProgram::kExistsInIndexOp, *file, prices.base, wanted, answer)
        .Put(KFieldKey, field);
    HBPosition data;
    program.GetDataPosition(data, wanted);
    data.Put(key, nullptr, 0);
    EXPECT_EQ(runner.Execute(&session), 0);
    answer.Append(KBegin);
    HBKey<5> told(KNull);
    program.GetRoot().Get(answer, told);
    EXPECT_EQ(DBQuery::IsExisting(DBRecordCursor(*file, prices.alias), field, key), told == KTrue);
    return told == KTrue;
  };
  auto const test = [&](std::uint64_t nearest) {
    EXPECT_EQ(lookUp(), nearest);
    EXPECT_TRUE(exists(u"\u00D6l"));
    EXPECT_FALSE(exists(u"Oil"));
  };
  test(1);
  TryBeforeIndexFollows(prices, u"What", language, [&] { test(2); });
  test(2);
}

// What the other one had must not take back what was typed.
TEST_F(DBRelatedRecordsTest, EitherOfTwoFieldsIsTypedAndEntersTheOther) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{u"Town", kDataText}, {u"Net", kDataNumber}, {u"Gross", kDataNumber}});
    AddTo(schema, sales,
          {{u"Phone", kDataText}, {u"Digits", kDataText, 0, 0, u"Filter ( Phone ; \"0123456789\" )"}});
    Table const towns = AddOccurrence(schema, customers, u"Towns");
    Relate(schema, sales, towns, {{u"Town", u"City"}});
    LookUp(schema, sales, u"Town", customers, u"City");
    LookUp(schema, sales, u"Who", towns, u"Name");
    DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
    for (auto const& [name, formula] :
         {std::pair(u"Net", u"Gross / 1.25"), {u"Gross", u"Net * 1.25"}, {u"Phone", u"Digits"}}) {
      DBField field(fields, FieldKey(fields, name));
      ASSERT_EQ(field.Open(), 0);
      field.SetOptions(DBField::kEnterCalculation | DBField::kReplaceExisting);
      ASSERT_EQ(field.SetCalculation(DBField::kEntryFormula, KUnknown, Text(unistring(formula))), 0);
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(customers, {{u"Name", u"Ann"}, {u"City", u"Rome"}});
  Add(customers, {{u"Name", u"Bob"}, {u"City", u"Oslo"}});
  std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}, {u"Net", u"4"}});
  auto const read = [&] {
    return Evaluate(sales, sale, u"Who & \" \" & Town & \" \" & Net & \" \" & Gross");
  };
  EXPECT_EQ(read(), "Ann Rome 4 5");
  Change(*file, sales, sale, {{u"Town", u"Oslo"}, {u"Gross", u"10"}});
  EXPECT_EQ(read(), "Bob Oslo 8 10");
  Change(*file, sales, sale, {{u"Who", u"Ann"}, {u"Net", u"12"}});
  EXPECT_EQ(read(), "Ann Rome 12 15");
  Change(*file, sales, sale, {{u"Phone", u"12-34"}});  // which is calculated of itself
  EXPECT_EQ(Read(sales, sale, u"Phone"), "1234");

  auto const bringIn = [&](Values const& values) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, sales.base, HBSerialKey<9>(sale));
    HBTempPosition given(file->GetTempFile());
    for (auto const& [name, value] : values) given.Put(FieldOf(cursor, name).GetKey(), nullptr, 0);
    EXPECT_TRUE(cursor.DeferDependencies(transaction, given, true));
    EXPECT_EQ(PutIn(sales, cursor, transaction, values), 0);
    cursor.DoDeferredDependencies(transaction);
    EXPECT_EQ(transaction.Commit(), 0);
  };
  bringIn({{u"Town", u"Oslo"}, {u"Gross", u"10"}, {u"Phone", u"5 6"}});
  EXPECT_EQ(read() + " " + Read(sales, sale, u"Phone"), "Bob Oslo 8 10 56");
  bringIn({{u"Who", u"Ann"}, {u"Net", u"12"}});
  EXPECT_EQ(read(), "Ann Rome 12 15");
  bringIn({{u"Who", u"Bob"}, {u"Town", u""}});  // each is looked up by the other one
  EXPECT_EQ(read(), "Bob Oslo 12 15");
}

// Portals are to be drawn anew when the field changes by which their records are found.
TEST_F(DBRelatedRecordsTest, ApplicationsHearThatOthersAreRelated) {
  class Hearing : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    void OnRelationChange(HBSerialKey<5> const& from, HBSerialKey<5> const& to, HBSerialKey<9> const* row,
                          HBAbstractKey const*) override {
      heard.emplace(from, to, row ? row->GetValue() : 0);
    }
    std::set<std::tuple<HBSerialKey<5>, HBSerialKey<5>, std::uint64_t>> heard;
  };
  SessionWith<Hearing> other;
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  Change(*second, customers, ann, {{u"City", u"Rome"}});
  auto const& heard = static_cast<Hearing&>(*second).heard;
  EXPECT_TRUE(heard.empty());
  Change(*second, customers, ann, {{u"Name", u"Bob"}});
  EXPECT_TRUE(heard.contains({customers.alias, sales.alias, ann}));
  EXPECT_TRUE(heard.contains({customers.alias, items.alias, ann}));
  EXPECT_FALSE(heard.contains({sales.alias, items.alias, ann}));
}

// Somebody else saves the related records anew while they are looked for: there is none that was not there all the time. The user hears
// of each value that is read, and lets it happen between the first two.
TEST_F(DBRelatedRecordsTest, RecordsThatOthersReplaceMeanwhileAreNotMissed) {
  class Witness : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError OnDataRequest(DBCursor const& cursor, DBField const&, std::int16_t, DBData&) override {
      if (replace && cursor.GetTableProxy().GetTableKey() == table &&
          cursor.GetRowKey().GetValue() != first) {
        if (first != 0) {
          std::exchange(replace, nullptr)();
        } else {
          first = cursor.GetRowKey().GetValue();
        }
      }
      return kErrorMissing;
    }
    HBSerialKey<5> table;
    std::uint64_t first = 0;
    std::function<void()> replace;
  };
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{u"Rank", kDataNumber, DBField::kUnstored, 0, u"Sum"}});
    AddTo(schema, customers, {{u"Looked", kDataNumber}});
    LookUp(schema, customers, u"Looked", sales, u"Sum");
    ASSERT_EQ(schema.Commit(), 0);
  }
  ASSERT_NO_FATAL_FAILURE(SortSales(u"Rank"));
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  SessionWith<Witness> others;
  std::shared_ptr<DBFileUser> const second = OpenSecond(others);
  auto& witness = static_cast<Witness&>(*second);
  witness.table = sales.base;
  auto const enter = [&](DBTransaction& changes) {
    for (int i = 0; i < 3; ++i) {
      DBRecordCursor sale(*file, sales.base);
      EXPECT_EQ(sale.Create(changes), 0);
      EXPECT_EQ(PutIn(sales, sale, changes, {{u"Who", u"Ann"}, {u"Sum", u"5"}}), 0);
    }
  };
  {
    DBTransaction changes;
    enter(changes);
    ASSERT_EQ(changes.Commit(), 0);
  }
  auto const replaceMeanwhile = [&] {
    witness.first = 0;
    witness.replace = [&] {
      DBTransaction changes;
      EXPECT_EQ(DBRecordCursor(DBResultSet::Create(*file, sales.alias)).DeleteAll(changes), 0);
      enter(changes);
      EXPECT_EQ(changes.Commit(), 0);
    };
  };
  DBRecordCursor const customer(*second, customers.alias, HBSerialKey<9>(ann));
  for (char16_t const* const formula : {u"Sales::Sum", u"Last ( Sales::Sum )",
                                        u"GetNthRecord ( Sales::Sum ; 2 )", u"Lookup ( Sales::Sum )"}) {
    replaceMeanwhile();
    DBExpressionEnv env(second.get(), customers.alias);
    env.SetCursors(&customer, nullptr);
    DBData value;
    EXPECT_EQ(env.Evaluate(Text(unistring(formula)), value), 0);
    EXPECT_EQ(value.GetAsText().AsUnistring().ToUTF8(), "5") << unistring(formula).ToUTF8();
    EXPECT_FALSE(witness.replace);
  }
  replaceMeanwhile();
  DBTransaction entry;
  DBRecordCursor entered(*second, customers.base);
  ASSERT_EQ(entered.Create(entry), 0);
  ASSERT_EQ(PutIn(customers, entered, entry, {{u"Name", u"Ann"}}), 0);
  EXPECT_EQ(Get(entered, customers, u"Looked"), "5");
  EXPECT_FALSE(witness.replace);
  entry.Abort();
  HBTempPosition place(file->GetTempFile());
  ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(unistring(u"Sales::Sum > 0")), customers.alias,
                               &file->GetTableAliasCatalog(), Locale(), 0),
            0);
  DBFilterCalc const filter(*second, place, KFormula);
  replaceMeanwhile();
  EXPECT_EQ(DBRelatedSet::Create(customer, sales.alias, nullptr, &filter)->GetRowCount(), 3);
  EXPECT_FALSE(witness.replace);
}

// The field's index has gone, and nobody builds it anew while somebody edits the field.
TEST_F(DBRelatedRecordsTest, RecordsAreFoundWhileTheirFieldIsEdited) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"5"}});
  Add(sales, {{u"Who", u"Bob"}, {u"Sum", u"7"}});
  HBSerialKey<5> const who(FieldOf(DBRecordCursor(*file, sales.base), u"Who").GetKey());
  DBSession others;
  std::shared_ptr<DBFileUser> const second = OpenSecond(others);
  EXPECT_EQ(Read(customers, ann, u"All"), "5");  // by the index
  ASSERT_EQ(DBIndexSet::Create(*file, sales.base, who)->DeleteIndex(), 0);
  {
    DBSchema schema(*second);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, who);
    ASSERT_EQ(field.Open(), 0);
    EXPECT_EQ(Read(customers, bob, u"All"), "7");
  }
  EXPECT_EQ(Read(customers, bob, u"All"), "7");
}

// With each commit a sum begins anew, and at last it keeps others from it. When the application writes down what it was asked, itself or by
// another thread for which it waits, it must not wait for its own sum.
TEST_F(DBRelatedRecordsTest, ApplicationsMayKeepWhatFormulasAskThem) {
  class Player : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError GetAVPlayerAttribute(DBData const&, DBData& value) override {
      value.SetAsNumber(FixPt(7));
      ++questions;
      if (!other) return Keep(*this), 0;
      std::future<void> const kept = std::async(std::launch::async, [&] { Keep(*other); });
      while (kept.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) Silence::EndLong(0);
      return 0;
    }
    void Keep(DBFileUser& fileUser) const {
      DBTransaction changes;
      EXPECT_EQ(DBRecordCursor(fileUser, table).Create(changes), 0);
      EXPECT_EQ(changes.Commit(), 0);
    }
    HBSerialKey<5> table;
    DBFileUser* other = nullptr;
    int questions = 0;
  };
  std::uint64_t const sale = AddAskingSale();
  SessionWith<Player> session2;
  std::shared_ptr<DBFileUser> const second = OpenSecond(session2);
  auto& player = static_cast<Player&>(*second);
  player.table = items.base;
  for (DBFileUser* const other : {static_cast<DBFileUser*>(nullptr), file.get()}) {
    if (other && AreGuests()) break;  // their host ends it
    player.other = other;
    EXPECT_EQ(Read(*second, sales, sale, u"Length"), "7");
    EXPECT_EQ(Count(items), 1 + player.questions);
  }
}

// Somebody is just storing a commit when she adds up, amid changes of her own. Without waiting for him she would count half of the next one.
TEST_F(DBRelatedRecordsTest, SumsAmidChangesWaitForCommitsOfOthers) {
  std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"5"}});
  DBSession hers;
  std::shared_ptr<DBFileUser> const second = OpenSecond(hers);
  DBTransaction changes;
  DBRecordCursor held(*second, sales.base, HBSerialKey<9>(sale));
  ASSERT_EQ(PutIn(sales, held, changes, {{u"Sum", u"6"}}), 0);
  DBLock commit(DBLockUser(*file, DBLockMgr::NextTransactionId()),
                RecordsPath(file->GetTableProxy(sales.base)), kDBLockIX);
  ASSERT_EQ(commit.Lock(0), 0);
  std::jthread const storing([commit]() mutable {
    Thread::Sleep(20);
    EXPECT_EQ(commit.Unlock(0), 0);
  });
  Silence const silence(second->GetTableProxy(sales.base));
  EXPECT_NE(commit.Lock(0), 0);
}

// By then it has locked its tables. Whoever waited for that would keep others from committing, too: they stand back for him.
TEST_F(DBRelatedRecordsTest, SumsThatCheckACommitDontWaitForIt) {
  FunctionOfTest const function;
  orders = sales.base;
  CheckBy(u"Sum", u"Meanwhile");
  DBSession others;
  std::shared_ptr<DBFileUser> const second = OpenSecond(others);
  FunctionOfTest::sWork = [] {};
  DBTransaction changes;
  DBRecordCursor sale(*file, sales.base);
  ASSERT_EQ(sale.Create(changes), 0);
  ASSERT_EQ(PutIn(sales, sale, changes, {{u"Sum", u"5"}}), 0);
  bool isKeptOff = false;
  FunctionOfTest::sWork = [&] {
    std::atomic<bool> isDone{false};
    std::jthread const committing([&] {
      DBLock commit(DBLockUser(*second, DBLockMgr::NextTransactionId()),
                    RecordsPath(second->GetTableProxy(sales.base)), kDBLockIX);
      while (!isDone && !isKeptOff) isKeptOff = commit.Lock(0) != 0 || commit.Unlock(0) != 0;
    });
    Silence const silence(file->GetTableProxy(sales.base));
    isDone = true;
  };
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_FALSE(isKeptOff);
}

// Who fills a field of all records looks for related ones at each of them.
TEST_F(DBRelatedRecordsTest, RecordsThatChangeElsewhereAreNotAskedByWhatTheyAreRelated) {
  class Counter : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError OnDataRequest(DBCursor const&, DBField const&, std::int16_t, DBData&) override {
      ++requests;
      return kErrorMissing;
    }
    int requests = 0;
  };
  constexpr int kSales = 50;
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (int i = 0; i < kSales; ++i) Add(sales, {{u"Who", i == 7 ? u"Ann" : u"Bob"}, {u"Sum", u"1"}});
  SessionWith<Counter> others;
  std::shared_ptr<DBFileUser> const second = OpenSecond(others);
  DBTransaction transaction;
  DBRecordCursor sale(*second, sales.base);
  while (sale.GetNext()) ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Sum", u"2"}}), 0);
  int& requests = static_cast<Counter&>(*second).requests;
  requests = 0;
  EXPECT_EQ(Read(*second, customers, ann, u"Total"), "2");
  EXPECT_TRUE(AreGuests() || requests < kSales / 2) << requests;
  DBRecordCursor moved(*second, sales.base, HBSerialKey<9>(1));
  ASSERT_EQ(PutIn(sales, moved, transaction, {{u"Who", u"Ann"}}), 0);
  EXPECT_EQ(Read(*second, customers, ann, u"Total"), "4");
}

// Who changes the definition of a field, or empties a table, takes it as a whole, and the sum reads it.
TEST_F(DBRelatedRecordsTest, ApplicationsMayTakeTablesWhereFormulasAskThem) {
  class Player : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError GetAVPlayerAttribute(DBData const&, DBData& value) override {
      constexpr int kAttempts = 4;  // changes disturb all but the last
      value.SetAsNumber(FixPt(7));
      if (++questions % kAttempts == 0 && empties) {
        std::uint32_t const id = DBLockMgr::NextTransactionId();
        DBLockPathPtr const place = DBLock::MakePath(*this, table);
        EXPECT_EQ(DBLockMgr::Get().Lock(kDBLockW, DBLockUser(*this, id), place, 0, nullptr), 0);
        EXPECT_EQ(DBQueryProgramRunner(*this).DeleteTable(table, true, id), 0);
        return 0;
      }
      DBSchema schema(*this);
      DBFieldCatalog& fields = schema.GetFieldCatalog(table);
      EXPECT_EQ(fields.Open(), 0);
      DBField field(fields, fields.GetKeyByName(u"Asked"));
      EXPECT_EQ(field.Open(), 0);
      EXPECT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown,
                                     Text(u"Sale * " + unistring::FromASCII(std::to_string(questions)))),
                0);
      EXPECT_EQ(field.Commit(), 0);
      EXPECT_EQ(schema.Commit(), 0);
      return 0;
    }
    HBSerialKey<5> table;
    int questions = 0;
    bool empties = false;
  };
  std::uint64_t const sale = AddAskingSale();
  SessionWith<Player> other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  auto& player = static_cast<Player&>(*second);
  player.table = items.base;
  EXPECT_EQ(Read(*second, sales, sale, u"Length"), "7");
  EXPECT_GT(player.questions, 1);
  player.empties = true;
  EXPECT_EQ(Read(*second, sales, sale, u"Length"), "7");
  EXPECT_EQ(Count(items), 0);
}

// As an application does that draws the record anew while it is asked.
TEST_F(DBRelatedRecordsTest, ResultsFollowThoughTheyWereReadWhileTheirSourceWasCalculated) {
  class Player : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    DBError GetAVPlayerAttribute(DBData const&, DBData&) override {
      if (auto const now = std::exchange(draw, nullptr)) now();
      return 0;
    }
    std::function<void()> draw;
  };
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, customers,
        {{u"Title", kDataText, 0, 0, u"Name & GetAVPlayerAttribute ( \"title\" )"},
         {u"Called", kDataText, 0, 0, u"Title & \"!\""},
         {u"Loudly", kDataText, 0, 0, u"Called & \"!\""}});
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  SessionWith<Player> other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBTransaction transaction;
  DBRecordCursor customer(*second, customers.base, HBSerialKey<9>(ann));
  ASSERT_EQ(PutIn(customers, customer, transaction, {{u"Name", u"Bob"}}), 0);
  static_cast<Player&>(*second).draw = [&] { Read(*second, customers, ann, u"Loudly"); };
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_FALSE(static_cast<Player&>(*second).draw);
  EXPECT_EQ(Read(customers, ann, u"Called") + Read(customers, ann, u"Loudly"), "Bob!Bob!!");
}

// An edit is over when they hear of it. While it calculates values, a formula may ask them, and they are told at once that others edit.
TEST_F(DBRelatedRecordsTest, ApplicationsMayAnswerAnEditWithTheNext) {
  class Editor : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    void OnCatalogChange(HBAbstractKey const&, HBAbstractKey const&) override {
      if (edits == 0) return;
      --edits;
      DBSchema schema(*this);
      EXPECT_EQ(schema.Open(), 0);
      EXPECT_EQ(schema.Commit(), 0);
    }
    DBError GetAVPlayerAttribute(DBData const&, DBData& value) override {
      value.SetAsNumber(FixPt(7));
      EXPECT_EQ(DBSchema(*this).Open(), 303);
      return 0;
    }
    int edits = 0;
  };
  std::uint64_t const item = Add(items, {{u"Sale", u"1"}});
  SessionWith<Editor> other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBSchema schema(*second);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, items, {{u"Length", kDataNumber, 0, 0, u"GetAVPlayerAttribute ( \"duration\" ) + Sale"}});
  auto& editor = static_cast<Editor&>(*second);
  editor.edits = 2;
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_EQ(editor.edits, 0);
  EXPECT_EQ(Read(*second, items, item, u"Length"), AreGuests() ? "1" : "8");
}

// A match field that is calculated, or one for the whole table, changes without any record of the way.
TEST_F(DBRelatedRecordsTest, MatchFieldsMayChangeWithoutTheirRecords) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers,
          {{u"Wanted", kDataText, DBField::kGlobal},
           {u"Shown", kDataText, DBField::kUnstored, 0, u"Wanted & \"\""}});
    Table const chosen = AddOccurrence(schema, sales, u"Chosen");
    Table const computed = AddOccurrence(schema, sales, u"Computed");
    Relate(schema, customers, chosen, {{u"Wanted", u"Who"}});
    Relate(schema, customers, computed, {{u"Shown", u"Who"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"1"}});
  Add(sales, {{u"Who", u"Bob"}, {u"Sum", u"2"}});
  DBRecordCursor const held(*file, customers.alias, HBSerialKey<9>(ann));
  std::unique_ptr<DBCursor> chosen, computed;
  for (auto const& [name, sum] : {std::pair(u"Ann", "1"), std::pair(u"Bob", "2"), std::pair(u"Cid", "")}) {
    Change(*file, customers, ann, {{u"Wanted", name}});
    EXPECT_EQ(Evaluate(held, customers, u"Sum ( Chosen::Sum )"), sum);
    EXPECT_EQ(Evaluate(held, customers, u"Sum ( Computed::Sum )"), sum);
    // Sets that somebody holds follow, too.
    DBFileUser& fileUser = *file;
    DBTableAliasCatalog& names = fileUser.GetTableAliasCatalog();
    ASSERT_EQ(held.GetRelated(KeyOf(names, u"Chosen"), chosen), 0);
    ASSERT_EQ(held.GetRelated(KeyOf(names, u"Computed"), computed), 0);
  }
}

// An index answers most of it, and must not show more or less than the formula does.
TEST_F(DBRelatedRecordsTest, LongListsHaveWhatUsersMaySee) {
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base);
  for (int i = 0; i < 300; ++i) {
    char16_t const* const names[] = {u"Ann", u"bob", u"", u"Ann\rBob", u"BÓB"};
    ASSERT_EQ(sale.Create(transaction), 0);
    ASSERT_EQ(PutIn(sales, sale, transaction,
                    {{u"Who", names[i % 5]}, {u"Sum", unistring::FromASCII(std::to_string(i % 50))}}),
              0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  AddSeller(set);
  struct {
    char16_t const* formula;
    std::int64_t count;
  } const cases[] = {{u"Who = Get ( AccountName )", 120},
                     {u"Who = \"Ann\" or Sum ≥ 48", 72},
                     {u"Sum < 5 and Who ≠ \"Bob\"", 18},
                     {u"2 > Sum", 12},
                     {u"Sum = \"7\"", 6},
                     {u"Who < \"B\" and Sum ≤ 0", 6},
                     {u"IsEmpty ( Who )", 60},
                     {u"Who = \"\"", 60}};
  for (auto const& [formula, count] : cases) {
    LimitSales(set, formula);
    DBSession other;
    std::shared_ptr<DBFileUser> seller;
    ASSERT_EQ(other.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
    DBTempRidList seen(*seller);
    seen.Copy(seller->GetTableProxy(sales.base).GetMasterRecList());
    seen.FilterByAccess(*seller, sales.base);
    EXPECT_EQ(seen.GetCount(), count) << unistring(formula).ToUTF8();
    DBRecordCursor row(*seller, sales.base);
    while (row.GetNext())
      ASSERT_EQ(seen.IsSet(row.GetRowKey()), row.IsReadable())
          << unistring(formula).ToUTF8() << row.GetRowOffset();
  }
}

// Records of other tables may decide which ones a user sees; a set that somebody holds follows them.
TEST_F(DBRelatedRecordsTest, RelatedRecordsFollowWhatHidesThem) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"1", u"2"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  std::uint64_t const item = Add(items, {{u"Sale", u"2"}});
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  AddSeller(set);
  LimitSales(set, u"Items::What ≠ \"Secret\"");
  DBSession other;
  std::shared_ptr<DBFileUser> seller;
  ASSERT_EQ(other.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
  DBRecordCursor const customer(*seller, customers.alias, HBSerialKey<9>(ann));
  std::unique_ptr<DBCursor> held;
  for (auto const& [what, all] :
       {std::pair(u"Secret", "1"), std::pair(u"Pen", "1\r2"), std::pair(u"Secret", "1")}) {
    Change(*file, items, item, {{u"What", what}});
    EXPECT_EQ(Get(customer, customers, u"All"), all);
    ASSERT_EQ(customer.GetRelated(sales.alias, held), 0);
  }
  // And the rights themselves, while nothing else changes.
  for (auto const& [formula, count] : {std::pair(u"Sum > 0", 2), std::pair(u"Sum = 1", 1)}) {
    LimitSales(set, formula);
    ASSERT_EQ(customer.GetRelated(sales.alias, held), 0);
    EXPECT_EQ(held->GetRowSet()->GetRowCount(), count);
  }
}

TEST_F(DBRelatedRecordsTest, RecordsStayHiddenWhenNothingRelatesThemAnyMore) {
  SetOption(customers, sales, DBRelation::kCascadeDeletes);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}, {u"City", u"Oslo"}});
  std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"1"}});
  Add(items, {{u"Sale", u"1"}, {u"What", u"Secret"}});
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  AddSeller(set);
  DBSession other;
  std::shared_ptr<DBFileUser> seller;
  ASSERT_EQ(other.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
  for (auto const& [rule, table, field] : {std::tuple(u"Customers::City ≠ \"Oslo\"", sales, u"Who"),
                                           std::tuple(u"Items::What ≠ \"Secret\"", items, u"Sale")}) {
    LimitSales(set, rule);
    other.ProcessNotifications();
    std::string const hidden = Read(*seller, sales, sale, u"Sum");
    EXPECT_NE(hidden, "1");
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.base);
    ASSERT_EQ(fields.Open(), 0);
    ASSERT_EQ(DBField(fields, FieldKey(fields, field)).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
    other.ProcessNotifications();
    EXPECT_EQ(Read(*seller, sales, sale, u"Sum"), hidden);
  }
  EXPECT_EQ(Delete(customers, ann), 0);
  EXPECT_EQ(Read(sales, sale, u"Sum"), "1");
}

// They may stand in the order of a value list, and somebody may look at them in the midst of an edit.
TEST_F(DBRelatedRecordsTest, RelatedRecordsLeaveAnOrderThatIsGivenUp) {
  DBValueListCatalog& lists = file->GetValueListCatalog();
  DBValueList sizes(lists, KUnknown);
  ASSERT_EQ(sizes.Create(), 0);
  ASSERT_EQ(sizes.SetName(u"Sizes"), 0);
  sizes.SetCustomListData(Text(u"1\r2"));
  ASSERT_EQ(sizes.Commit(), 0);
  SortSales(u"Sum", DBSortSpec::Entry::kAscending, HBSerialKey<5>(sizes.GetKey()));
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"2", u"1"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  std::unique_ptr<DBCursor> held;
  ASSERT_EQ(customer.GetRelated(sales.alias, held), 0);
  EXPECT_EQ(Get(customer, customers, u"First"), "1");
  ASSERT_EQ(lists.Open(), 0);
  ASSERT_EQ(sizes.Open(), 0);
  sizes.SetCustomListData(Text(u"2\r1"));
  ASSERT_EQ(sizes.Commit(), 0);
  Change(*file, sales, 1, {{u"Who", u"ann"}});
  EXPECT_EQ(Get(customer, customers, u"First"), "2");
  lists.Abort();
  EXPECT_EQ(Get(customer, customers, u"First"), "1");
}

// By a list of values that are hidden from some.
TEST_F(DBRelatedRecordsTest, RelationshipsSortForEverybodyAlike) {
  HBSerialKey<5> const what = FieldKey(file->GetTableProxy(items.base).GetFieldCatalog(), u"What");
  DBValueList sizes(*file, KUnknown);
  ASSERT_EQ(sizes.Create(), 0);
  ASSERT_EQ(sizes.SetName(u"Sizes"), 0);
  sizes.SetType(DBValueList::kFieldValues);
  sizes.SetPrimaryFieldSpec({items.alias, what});
  ASSERT_EQ(sizes.Commit(), 0);
  SortSales(u"Sum", DBSortSpec::Entry::kAscending, HBSerialKey<5>(sizes.GetKey()));
  Add(items, {{u"What", u"30"}});
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (int sum = 1; sum <= 30; ++sum)
    Add(sales, {{u"Who", u"Ann"}, {u"Sum", unistring::FromASCII(std::to_string(sum))}});
  DBPrivileges set(*file, AddClerks(*file, items.base, what));
  ASSERT_EQ(set.Open(), 0);
  for (Table const& table : {customers, sales})
    set.SetTableAccess(table.base, set.GetTableAccess(items.base));
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Bob", u"x", set.GetKey());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> seller;
  ASSERT_EQ(other.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
  EXPECT_EQ(Read(customers, ann, u"First"), "30");
  EXPECT_EQ(Read(*seller, customers, ann, u"First"), "30");
}

// Nothing in the file changes with what a rule asks for, such as the time, or how its user wants to be called.
TEST_F(DBRelatedRecordsTest, RelatedRecordsFollowARuleThatChangesByItself) {
  NOT_FOR_GUESTS("the host decides, and knows the name of their login");
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"1", u"2"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  AddSeller(set);
  LimitSales(set, u"Sum = Get ( UserName )");
  struct : DBSession {
    unistring GetShortSessionName() const override { return name; }
    unistring name = u"1";
  } other;
  std::shared_ptr<DBFileUser> seller;
  ASSERT_EQ(other.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
  DBRecordCursor const customer(*seller, customers.alias, HBSerialKey<9>(ann));
  std::unique_ptr<DBCursor> held;
  for (char16_t const* const name : {u"1", u"2", u"3"}) {
    other.name = name;
    ASSERT_EQ(customer.GetRelated(sales.alias, held), 0);
    EXPECT_EQ(held->GetRowSet()->GetRowCount(), other.name == u"3" ? 0 : 1);
    EXPECT_EQ(Get(customer, customers, u"All"), other.name == u"3" ? "" : other.name.ToUTF8());
  }
}

// Nor does a formula that reads nothing else say that there is something.
TEST_F(DBRelatedRecordsTest, FormulasOfHiddenFieldsAreEmpty) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"7"}});
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  AddSeller(set);
  ASSERT_EQ(set.Open(), 0);
  set.SetFieldAccess(sales.base, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Sum"),
                     DBAccessLevel::kNone);
  ASSERT_EQ(set.Commit(), 0);
  LimitSales(set, u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> seller;
  ASSERT_EQ(other.OpenFileUser(seller, engine.GetPath(), nullptr, {u"Bob", u"x"}), 0);
  EXPECT_EQ(Read(*seller, customers, ann, u"First"), "");
}

// The field that leads there is another one then.
TEST_F(DBRelatedRecordsTest, LookupsFollowAnotherWay) {
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  Table const near = AddTable(schema, u"Near", {{u"Key", kDataText}, {u"What", kDataText}});
  Table const far = AddTable(schema, u"Far", {{u"Key", kDataText}, {u"What", kDataText}});
  Table const start =
      AddTable(schema, u"Start", {{u"Near", kDataText}, {u"Far", kDataText}, {u"Price", kDataNumber}});
  Relate(schema, start, near, {{u"Near", u"Key"}});
  Relate(schema, start, far, {{u"Far", u"Key"}});
  Relate(schema, near, prices, {{u"What", u"What"}});
  DBFieldCatalog& fields = schema.GetFieldCatalog(start.base);
  DBField price(fields, FieldKey(fields, u"Price"));
  ASSERT_EQ(price.Open(), 0);
  DBField::LookupDef lookup;
  lookup.context = start.alias;
  lookup.source = DBFieldSpec(prices.alias, FieldKey(schema.GetFieldCatalog(prices.base), u"Price"));
  price.SetOptions(DBField::kLookup);
  price.SetLookupDef(lookup);
  ASSERT_EQ(price.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  Add(prices, {{u"What", u"ham"}, {u"Price", u"7"}});
  Add(prices, {{u"What", u"egg"}, {u"Price", u"3"}});
  Add(near, {{u"Key", u"a"}, {u"What", u"ham"}});
  Add(far, {{u"Key", u"b"}, {u"What", u"egg"}});
  std::uint64_t const row = Add(start, {{u"Near", u"a"}});
  EXPECT_EQ(Read(start, row, u"Price"), "7");

  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  ASSERT_TRUE(relation.SetAtFirst(near.alias, prices.alias, fromLeft));
  ASSERT_EQ(relation.Open(), 0);
  ASSERT_EQ(relation.SetTables(far.alias, prices.alias), 0);
  ASSERT_EQ(relation.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  Change(*file, start, row, {{u"Far", u"b"}});
  EXPECT_EQ(Read(start, row, u"Price"), "3");
}

// The newest price is still the newest one.
TEST_F(DBRelatedRecordsTest, RelationshipsKeepTheirOrderWhereverTheyLead) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (char16_t const* const sum : {u"7", u"30", u"10"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  SortSales();
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBRelationCatalog& relations = schema.GetRelationCatalog();
  ASSERT_EQ(relations.Open(), 0);
  DBRelation relation(relations, KUnknown), copy(relations, KUnknown);
  bool fromLeft = true;
  ASSERT_TRUE(relation.SetAtFirst(customers.alias, sales.alias, fromLeft) && fromLeft);
  ASSERT_EQ(copy.Duplicate(relation), 0);
  ASSERT_EQ(copy.Commit(), 0);  // its tables may be chosen later
  for (auto const& [moved, name] : {std::pair(&copy, u"Copied"), std::pair(&relation, u"Moved")}) {
    ASSERT_EQ(moved->Open(), 0);
    ASSERT_EQ(moved->SetTables(customers.alias, AddOccurrence(schema, sales, name).alias), 0);
    ASSERT_EQ(moved->Commit(), 0);
  }
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Evaluate(customers, ann, u"Copied::Sum"), "30");
  EXPECT_EQ(Evaluate(customers, ann, u"Moved::Sum"), "30");
}

// Among the records that it adds up, or where it looks for them. The function may be missing, or fail.
TEST_F(DBRelatedRecordsTest, RulesHideWhatAFunctionDoesNotTell) {
  auto function = std::make_unique<FunctionOfTest>();
  FunctionOfTest::sWork = [] {};
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales, {{u"Debt", kDataNumber, DBField::kUnstored, 0, u"Sum * Meanwhile"}});
  AddTo(schema, customers, {{u"Key", kDataText, DBField::kUnstored, 0, u"Left ( Name ; 3 * Meanwhile )"}});
  Relate(schema, customers, AddOccurrence(schema, sales, u"Owing"), {{u"Key", u"Who"}});
  ASSERT_EQ(schema.Commit(), 0);
  for (auto const& [name, sum] : {std::pair(u"Ann", u"500"), {u"Ben", u"5"}}) {
    Add(customers, {{u"Name", name}});
    Add(sales, {{u"Who", name}, {u"Sum", sum}});
  }
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, customers.base, {}, DBAccess::kView, u"1");
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  LetGuestsIn(*file);
  ASSERT_EQ(file->SetShareable(true), 0);
  auto const getNames = [&] {
    DBSession hers({u"Eve", u"x"});
    std::shared_ptr<DBFileUser> user;
    EXPECT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
    return Read(*user, customers, 1, u"Name") + " " + Read(*user, customers, 2, u"Name");
  };
  for (char16_t const* const rule : {u"Sum ( Sales::Debt ) < 100", u"Sum ( Owing::Sum ) < 100"}) {
    ASSERT_EQ(set.Open(), 0);
    ASSERT_EQ(
        set.SetCalculation(customers.base, DBAccess::kView, customers.alias, Text(unistring(rule)), Locale()),
        0);
    ASSERT_EQ(set.Commit(), 0);
    EXPECT_EQ(getNames(), "#200 Ben");
    for (short const error : {1, 1234}) {
      FunctionOfTest::sError = error;
      EXPECT_EQ(getNames(), "#200 #200") << error;
    }
    function.reset();
    EXPECT_EQ(getNames(), "#200 #200");
    function = std::make_unique<FunctionOfTest>();
    FunctionOfTest::sWork = [] {};
  }
}

}  // namespace
}  // namespace Velmar
