#include <atomic>
#include <map>
#include <random>
#include <set>
#include <thread>

#include "../records/Shop.h"
#include "DBCalcFormula.h"
#include "DBExpressionEnv.h"
#include "DBFilterCalc.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRelatedSet.h"
#include "DBRelation.h"
#include "DBSortSpec.h"
#include "DBTempTableMgr.h"
#include "DBUserAccount.h"

#include "DBValueListIter.h"
#include "support/Thread.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/locks/DBLockError.h"

namespace Velmar {
namespace {

// Customers, their orders, and the items of these.
class DBRelatedRecordsTest : public Shop {
protected:
  struct Table {
    HBSerialKey<5> base;
    HBSerialKey<5> alias;
  };

  void SetUp() override {
    Shop::SetUp();
    InstallFinds();
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    customers = AddTable(schema, u"Customers", {{u"Name", kDataText}, {u"City", kDataText}});
    sales =
        AddTable(schema, u"Sales",
                 {{u"Who", kDataText}, {u"Sum", kDataNumber}, {u"Id", kDataNumber, DBField::kEnterSerial}});
    items =
        AddTable(schema, u"Items", {{u"Sale", kDataNumber}, {u"What", kDataText}, {u"Price", kDataNumber}});
    prices =
        AddTable(schema, u"Prices", {{u"What", kDataText}, {u"Price", kDataNumber}, {u"From", kDataNumber}});
    Relate(schema, customers, u"Name", sales, u"Who");
    Relate(schema, sales, u"Id", items, u"Sale");
    Relate(schema, items, u"What", prices, u"What");
    AddTo(schema, customers,
          {{u"Total", kDataNumber, DBField::kAlwaysEvaluate, 0, u"Sum ( Sales::Sum )"},
           {u"Count", kDataNumber, DBField::kAlwaysEvaluate, 0, u"Count ( Sales::Sum )"},
           {u"First", kDataNumber, 0, 0, u"Sales::Sum"},
           {u"Last", kDataNumber, 0, 0, u"Last ( Sales::Sum )"},
           {u"All", kDataText, 0, 0, u"List ( Sales::Sum )"},
           {u"Most", kDataNumber, 0, 0, u"Max ( Sales::Sum ) - Min ( Sales::Sum )"},
           {u"Things", kDataText, 0, 0, u"List ( Items::What )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }

  void AddTo(DBSchema& schema, Table const& table, std::vector<Field> const& fields) {
    HBSerialKey<5> const former = std::exchange(orders, table.base);
    AddFields(schema, fields);
    orders = former;
  }
  Table AddTable(DBSchema& schema, char16_t const* name, std::vector<Field> const& fields) {
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(name), 0);
    EXPECT_EQ(table.Commit(), 0);
    HBSerialKey<5> const key(table.GetKey());
    Table const made{key, schema.GetTableAliasCatalog().GetFirstTableAliasKey(key)};
    AddTo(schema, made, fields);
    return made;
  }
  static HBSerialKey<5> FieldKey(DBFieldCatalog& fields, char16_t const* name) {
    HBSerialKey<7> key;
    fields.GetKeyByName(name, key, true);
    return HBSerialKey<5>(key);
  }
  Table AddOccurrence(DBSchema& schema, Table const& table, char16_t const* name) {
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    DBTableAlias alias(schema.GetTableAliasCatalog(), KUnknown);
    EXPECT_EQ(alias.Create(table.base), 0);
    EXPECT_EQ(alias.SetName(name), 0);
    EXPECT_EQ(alias.Commit(), 0);
    return {table.base, HBSerialKey<5>(alias.GetKey())};
  }
  static HBSerialKey<5> KeyOf(DBTableAliasCatalog& names, char16_t const* name) {
    HBSerialKey<7> key;
    names.GetKeyByName(name, key, true);
    return HBSerialKey<5>(key);
  }
  void Relate(DBSchema& schema, Table const& left, char16_t const* leftField, Table const& right,
              char16_t const* rightField,
              std::vector<std::pair<char16_t const*, char16_t const*>> const& others = {}) {
    DBRelationCatalog& relations = schema.GetRelationCatalog();
    ASSERT_EQ(relations.Open(), 0);
    DBRelation relation(relations, KUnknown);
    ASSERT_EQ(relation.Create(), 0);
    ASSERT_EQ(relation.SetTables(left.alias, right.alias), 0);
    relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual,
                                         FieldKey(schema.GetFieldCatalog(left.base), leftField),
                                         FieldKey(schema.GetFieldCatalog(right.base), rightField)));
    for (auto const& [own, related] : others) {
      relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual,
                                           FieldKey(schema.GetFieldCatalog(left.base), own),
                                           FieldKey(schema.GetFieldCatalog(right.base), related)));
    }
    ASSERT_EQ(relation.Commit(), 0);
  }
  void SetOption(Table const& from, Table const& to, DBRelation::Options option) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    bool fromLeft = true;
    ASSERT_TRUE(relation.SetAtFirst(from.alias, to.alias, fromLeft));
    ASSERT_EQ(relation.Open(), 0);
    relation.SetOption(option, fromLeft, true);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  using Values = std::vector<std::pair<char16_t const*, unistring>>;
  DBError PutIn(Table const& table, DBRecordCursor& cursor, DBTransaction& transaction,
                Values const& values) {
    for (auto const& [name, text] : values) {
      DBField const field = FieldOf(cursor, name);
      DBData value;
      static_cast<void>(value.SetAsText(text, cursor.GetFileUser().GetLocale(), field.GetDataType()));
      DBError const error =
          cursor.PutData(transaction, value, DBFieldSpec(table.base, field.GetKey()), field);
      if (error != 0) return error;
    }
    return 0;
  }
  std::uint64_t Add(Table const& table, Values const& values) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, table.base);
    EXPECT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(PutIn(table, cursor, transaction, values), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    return cursor.GetRowKey().GetValue();
  }
  void Change(DBFileUser& fileUser, Table const& table, std::uint64_t row, Values const& values) {
    DBTransaction transaction(false);
    DBRecordCursor cursor(fileUser, table.base, HBSerialKey<9>(row));
    EXPECT_EQ(PutIn(table, cursor, transaction, values), 0);
    EXPECT_EQ(transaction.Commit(), 0);
  }
  std::string Read(DBFileUser& fileUser, Table const& table, std::uint64_t row, char16_t const* name) {
    return Get(DBRecordCursor(fileUser, table.alias, HBSerialKey<9>(row)), table, name);
  }
  std::string Get(DBRecordCursor const& cursor, Table const& table, char16_t const* name) {
    DBField const field = FieldOf(cursor, name);
    DBData value;
    DBError const error = cursor.GetData(value, DBFieldSpec(table.alias, field.GetKey()), field);
    return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
  }
  std::string Read(Table const& table, std::uint64_t row, char16_t const* name) {
    return Read(*file, table, row, name);
  }
  std::string Evaluate(DBRecordCursor const& cursor, Table const& table, char16_t const* formula) {
    DBExpressionEnv env(file.get(), table.alias);
    env.SetCursors(&cursor, nullptr);
    DBData value;
    DBError const error = env.Evaluate(Text(unistring(formula)), value);
    return error != 0 ? "#" + std::to_string(error.GetCode()) : value.GetAsText().AsUnistring().ToUTF8();
  }
  std::string Evaluate(Table const& table, std::uint64_t row, char16_t const* formula) {
    return Evaluate(DBRecordCursor(*file, table.alias, HBSerialKey<9>(row)), table, formula);
  }
  std::int64_t Count(Table const& table) {
    return static_cast<std::int64_t>(file->GetTableProxy(table.base).GetRowCount());
  }
  std::shared_ptr<DBFileUser> OpenSecond(DBSession& other) {
    EXPECT_EQ(file->SetShareable(true), 0);
    std::shared_ptr<DBFileUser> second;
    EXPECT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
    return second;
  }
  DBError Delete(Table const& table, std::uint64_t row) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, table.base, HBSerialKey<9>(row));
    DBError const error = cursor.Delete(transaction);
    EXPECT_EQ(transaction.IsEmpty(), error != 0);
    return error != 0 ? error : transaction.Commit();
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
    DBUserAccount account(*file, KUnknown);
    ASSERT_EQ(account.Create(), 0);
    ASSERT_EQ(account.SetName(u"Bob"), 0);
    account.SetPrivilegesKey(set.GetKey());
    ASSERT_EQ(account.SetPassword(u"x", false), 0);
    ASSERT_EQ(account.Commit(), 0);
  }
  void LimitSales(DBPrivileges& set, char16_t const* formula) {
    ASSERT_EQ(set.Open(), 0);
    ASSERT_EQ(
        set.SetCalculation(sales.base, DBAccess::kView, sales.alias, Text(unistring(formula)), Locale()), 0);
    ASSERT_EQ(set.Commit(), 0);
  }

  Table customers;
  Table sales;
  Table items;
  Table prices;
};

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

TEST_F(DBRelatedRecordsTest, LookupsFindTheNearestValue) {
  for (auto const& [what, price] :
       {std::pair(u"Cup", u"5"), std::pair(u"Pen", u"3"), std::pair(u"Top", u"9")})
    Add(prices, {{u"What", what}, {u"Price", price}});
  struct {
    char16_t const* what;
    char const* lower;
    char const* higher;
  } const cases[] = {{u"Pen", "3", "3"}, {u"Ink", "5", "3"}, {u"Ant", "#401", "5"}, {u"Zip", "9", "#401"}};
  for (auto const& [what, lower, higher] : cases) {
    std::uint64_t const item = Add(items, {{u"What", what}});
    EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Lower )"), lower);
    EXPECT_EQ(Evaluate(items, item, u"LookupNext ( Prices::Price ; Higher )"), higher);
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
  DBTransaction transaction;
  DBRecordCursor price(*file, prices.base);
  ASSERT_EQ(price.Create(transaction), 0);
  ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", u"Ice"}, {u"Price", u"7"}}), 0);
  EXPECT_EQ(read(), "7 3");
  price.Set(HBSerialKey<9>(cup));
  ASSERT_EQ(PutIn(prices, price, transaction, {{u"What", u"Jar"}}), 0);
  EXPECT_EQ(read(), "7 5");
}

// What they come to is kept then, but only for as long as nothing changes.
TEST_F(DBRelatedRecordsTest, TotalsOfManyRecordsFollowThem) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base);
  for (int i = 1; i <= 1200; ++i) {
    ASSERT_EQ(sale.Create(transaction), 0);
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}, {u"Sum", u".1"}}), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  auto const read = [&] {
    char16_t const* const formula =
        u"Sum ( Sales::Sum ) & \" \" & Count ( Sales::Sum ) & \" \" & Max ( Sales::Sum )";
    std::string const totals = Evaluate(customers, ann, formula);
    EXPECT_EQ(Evaluate(customers, ann, formula), totals);
    return totals;
  };
  EXPECT_EQ(read(), "120 1200 .1");
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  Change(*second, sales, 7, {{u"Sum", u"2.35"}});
  EXPECT_EQ(read(), "122.25 1200 2.35");
  ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Sum", u"10.1"}}), 0);
  EXPECT_EQ(read(), "132.25 1200 10.1");
  transaction.Abort();
  EXPECT_EQ(read(), "122.25 1200 2.35");
  Change(*second, sales, 8, {{u"Who", u"Bob"}});
  EXPECT_EQ(read(), "122.15 1199 2.35");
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
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  bool fromLeft = true;
  ASSERT_TRUE(relation.SetAtFirst(customers.alias, sales.alias, fromLeft));
  ASSERT_EQ(relation.Open(), 0);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kDescending,
             DBFieldSpec(sales.alias, FieldKey(schema.GetFieldCatalog(sales.base), u"Sum"))});
  relation.SetSortSpec(fromLeft, order);
  relation.SetOption(DBRelation::kSortRelated, fromLeft, true);
  ASSERT_EQ(relation.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}});
  for (char16_t const* const sum : {u"1", u"3", u"2"}) Add(sales, {{u"Who", u"Bob"}, {u"Sum", sum}});
  Change(*file, sales, 4, {{u"Sum", u"5"}});
  EXPECT_EQ(Read(customers, bob, u"All"), "5\r3\r2");
}

// Whatever session changes what, and though nobody asks for news: sums are those of plain maps.
TEST_F(DBRelatedRecordsTest, SumsFollowEveryChangeOfEverySession) {
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  std::mt19937 random(3);
  std::vector<unistring> const names = {u"Ann", u"Bob", u"Cid"};
  std::vector<std::uint64_t> rows;
  for (unistring const& name : names) rows.push_back(Add(customers, {{u"Name", name}}));
  std::map<std::uint64_t, std::pair<std::size_t, int>> model;
  for (int step = 0; step < 150; ++step) {
    std::size_t const who = random() % names.size();
    int const sum = static_cast<int>(random() % 100) + 1;
    unistring const text = unistring::FromASCII(std::to_string(sum));
    if (model.size() < 5 || random() % 3 == 0) {
      model[Add(sales, {{u"Who", names[who]}, {u"Sum", text}})] = {who, sum};
    } else {
      auto const changed = std::next(model.begin(), static_cast<long>(random() % model.size()));
      if (random() % 4 == 0) {
        ASSERT_EQ(Delete(sales, changed->first), 0);
        model.erase(changed);
      } else {
        Change(random() % 2 ? *file : *second, sales, changed->first, {{u"Who", names[who]}, {u"Sum", text}});
        changed->second = {who, sum};
      }
    }
    std::vector<int> sums(names.size());
    for (auto const& [row, sale] : model) sums[sale.first] += sale.second;
    for (std::size_t i = 0; i < names.size(); ++i) {
      std::string const expected = sums[i] ? std::to_string(sums[i]) : "";
      ASSERT_EQ(Read(*file, customers, rows[i], u"Total"), expected) << step;
      ASSERT_EQ(Read(*second, customers, rows[i], u"Total"), expected) << step;
    }
  }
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

// What a transaction has changed counts for its own session at once.
TEST_F(DBRelatedRecordsTest, SumsFollowWhatIsNotCommitted) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  std::uint64_t const sale = Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"5"}});
  DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(ann));
  EXPECT_EQ(Get(customer, customers, u"Total"), "5");
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, sales.base, HBSerialKey<9>(sale));
    ASSERT_EQ(PutIn(sales, cursor, transaction, {{u"Sum", u"6"}}), 0);
    EXPECT_EQ(Get(customer, customers, u"Total"), "6");
    ASSERT_EQ(PutIn(sales, cursor, transaction, {{u"Sum", u"7"}}), 0);
    EXPECT_EQ(Get(customer, customers, u"Total"), "7");
    ASSERT_EQ(PutIn(sales, cursor, transaction, {{u"Who", u"Bob"}}), 0);
    EXPECT_EQ(Get(customer, customers, u"Total"), "");
  }
  EXPECT_EQ(Get(customer, customers, u"Total"), "5");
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

// By two fields, of which one stays empty on both sides: nobody's record is made or changed.
TEST_F(DBRelatedRecordsTest, RefusedRecordsLeaveNothingBehind) {
  Table both;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{u"Town", kDataText}});
    both = AddOccurrence(schema, sales, u"Both");
    Relate(schema, customers, u"Name", both, u"Who", {{u"City", u"Town"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  SetOption(customers, both, DBRelation::kCreateRelated);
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
  EXPECT_EQ(type(u"Who", u"Ann"), 510);
  EXPECT_TRUE(transaction.IsEmpty());
  EXPECT_EQ(Read(customers, nobody, u"Name"), "");
  EXPECT_EQ(Count(sales), 0);
  ASSERT_EQ(PutIn(customers, customer, transaction, {{u"City", u"Łódź"}}), 0);
  EXPECT_EQ(type(u"Who", u"Ann"), 0);
  EXPECT_EQ(Read(customers, nobody, u"Name"), "Ann");
  EXPECT_EQ(Read(sales, 2, u"Town"), "Łódź");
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
  class HearingSession : public DBSession {
    DBError CreateFileUserObject(DBFile* opened, std::unique_ptr<HBFile> tempFile,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      fileUser = DBFileUser::Initialize(std::make_unique<Hearing>(*this, opened, std::move(tempFile)));
      return 0;
    }
  } other;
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

// Over all records, over those that are related, and up to each.
TEST_F(DBRelatedRecordsTest, SummariesFollowTheirRecords) {
  using Def = DBField::SummaryDef;
  struct {
    char16_t const* name;
    std::uint8_t type;
    std::uint8_t flags;
    std::string expected;    // at the last of 1, 2, 3 and 4
    std::string afterwards;  // when that is 14
  } const kFields[] = {
      {u"SumTotal", Def::kTotal, 0, "10", "20"},
      {u"SumAverage", Def::kAverage, 0, "2.5", "5"},
      {u"SumCount", Def::kCount, 0, "4", "4"},
      {u"SumLeast", Def::kMinimum, 0, "1", "1"},
      {u"SumMost", Def::kMaximum, 0, "4", "14"},
      {u"SumShare", Def::kFraction, 0, "0.4", "0.7"},
      {u"SumList", Def::kList, 0, "1\r2\r3\r4", "1\r2\r3\r14"},
      {u"SumSoFar", Def::kTotal, Def::kRunning, "10", "20"},
  };
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
    ASSERT_EQ(fields.Open(), 0);
    for (auto const& wanted : kFields) {
      DBField field(fields, KUnknown);
      ASSERT_EQ(field.Create(), 0);
      ASSERT_EQ(field.SetName(wanted.name), 0);
      field.SetFieldType(DBField::kSummary);
      field.SetDataType(wanted.type == Def::kList ? kDataText : kDataNumber);
      Def summary;
      summary.type = wanted.type;
      summary.flags = wanted.flags;
      summary.field = DBFieldSpec(KUnknown, FieldKey(fields, u"Sum"));
      field.SetSummaryDef(summary);
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (char16_t const* const sum : {u"1", u"2", u"3", u"4"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  for (auto const& wanted : kFields)
    EXPECT_EQ(Read(sales, 4, wanted.name), wanted.expected) << unistring(wanted.name).ToUTF8();
  EXPECT_EQ(Read(sales, 2, u"SumSoFar"), "3");
  DBSession other;
  Change(*OpenSecond(other), sales, 4, {{u"Sum", u"14"}});
  for (auto const& wanted : kFields)
    EXPECT_EQ(Read(sales, 4, wanted.name), wanted.afterwards) << unistring(wanted.name).ToUTF8();

  // Of one customer's alone.
  Add(sales, {{u"Who", u"Bob"}, {u"Sum", u"100"}});
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  DBRecordCursor const customer(*file, customers.alias, HBSerialKey<9>(ann));
  DBFieldCatalog& fields = file->GetTableProxy(sales.base).GetFieldCatalog();
  DBField const total(fields, FieldKey(fields, u"SumTotal"));
  DBData value;
  ASSERT_EQ(customer.GetData(value, DBFieldSpec(sales.alias, total.GetKey()), total), 0);
  EXPECT_EQ(value.GetAsNumber(), FixPt(20));
  EXPECT_EQ(Read(sales, 5, u"SumTotal"), "120");

  // Of a group of a sorted set.
  auto const sorted = DBResultSet::Create(*file, sales.alias);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(sales.alias, FieldKey(fields, u"Who"))});
  ASSERT_EQ(sorted->Sort(order), 0);
  DBRecordCursor const first(sorted, HBSerialKey<9>(1));
  EXPECT_EQ(Evaluate(first, sales, u"GetSummary ( SumTotal ; SumTotal )"), "120");
  EXPECT_EQ(Evaluate(first, sales, u"GetSummary ( SumTotal ; Who )"), "20");
  EXPECT_EQ(Evaluate(first, sales, u"GetSummary ( SumTotal ; Sum )"), "");  // it is not sorted by that
  EXPECT_EQ(Evaluate(DBRecordCursor(sorted, HBSerialKey<9>(5)), sales, u"GetSummary ( SumTotal ; Who )"),
            "100");
  Change(*file, sales, 2, {{u"Who", u"Bob"}});
  EXPECT_EQ(Evaluate(first, sales, u"GetSummary ( SumTotal ; Who )"), "18");
  EXPECT_EQ(Evaluate(DBRecordCursor(sorted, HBSerialKey<9>(5)), sales, u"GetSummary ( SumTotal ; Who )"),
            "102");
}

// Whoever changes them, and though nobody sorts the set again. It goes with its last user, whatever it is sorted by.
TEST_F(DBRelatedRecordsTest, GroupsHaveTheSumsOfTheirRecords) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField total(fields, KUnknown);
    ASSERT_EQ(total.Create(), 0);
    ASSERT_EQ(total.SetName(u"Total"), 0);
    total.SetFieldType(DBField::kSummary);
    total.SetDataType(kDataNumber);
    DBField::SummaryDef summary;
    summary.type = DBField::SummaryDef::kTotal;
    summary.field = DBFieldSpec(KUnknown, FieldKey(fields, u"Sum"));
    total.SetSummaryDef(summary);
    ASSERT_EQ(total.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(customers, {{u"Name", u"Ann"}, {u"City", u"Łódź"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}, {u"City", u"東京"}});
  for (auto const& [who, sum] :
       {std::pair(u"Ann", u"1"), std::pair(u"Ann", u"2"), std::pair(u"Bob", u"4"), std::pair(u"Bob", u"8")})
    Add(sales, {{u"Who", who}, {u"Sum", sum}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  std::weak_ptr<DBRowSet> former;
  for (auto const& [table, name, formula] :
       {std::tuple(sales, u"Who", u"GetSummary ( Total ; Who )"),
        std::tuple(customers, u"City", u"GetSummary ( Total ; Customers::City )")}) {
    auto const sorted = DBResultSet::Create(*file, sales.alias);
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending,
               DBFieldSpec(table.alias, FieldKey(file->GetTableProxy(table.base).GetFieldCatalog(), name))});
    ASSERT_EQ(sorted->Sort(order), 0);
    auto const sums = [&, text = formula] {
      std::string all;
      for (std::uint64_t row = 1; row <= 4; ++row)
        all += Evaluate(DBRecordCursor(sorted, HBSerialKey<9>(row)), sales, text) + " ";
      return all;
    };
    EXPECT_EQ(sums(), "3 3 12 12 ");
    {
      DBTransaction own;
      DBRecordCursor sale(*file, sales.base, HBSerialKey<9>(2));
      ASSERT_EQ(PutIn(sales, sale, own, {{u"Who", u"Bob"}}), 0);
      EXPECT_EQ(sums(), "1 14 14 14 ");
    }
    EXPECT_EQ(sums(), "3 3 12 12 ");
    Change(*second, sales, 3, {{u"Who", u"Ann"}});
    EXPECT_EQ(sums(), "7 7 7 8 ");
    Change(*second, sales, 3, {{u"Who", u"Bob"}});
    if (table.base == customers.base) {
      Change(*second, customers, bob, {{u"City", u"Łódź"}});
      EXPECT_EQ(sums(), "15 15 15 15 ");
    }
    EXPECT_TRUE(former.expired());
    former = sorted;
  }
  EXPECT_TRUE(former.expired());
}

// They are another user's business neither when they are made nor afterwards.
TEST_F(DBRelatedRecordsTest, SummariesForOneUserAlone) {
  for (char16_t const* const sum : {u"1", u"2", u"6"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBRecordCursor const sale(*file, sales.base, HBSerialKey<9>(1));
  DBFieldSpec const source(sales.base, FieldOf(sale, u"Sum").GetKey());
  HBSerialKey<5> table;
  {
    DBTempSummaryFieldMgr fields(*file);
    auto const read = [&](DBFieldSpec const& spec) {
      DBField const field(*fields.GetFieldCatalog(sales.base), spec.GetFieldKey());
      DBData value;
      EXPECT_EQ(sale.GetData(value, spec, field), 0);
      return value.GetAsNumber().AsLongLong();
    };
    DBFieldSpec total, average;
    ASSERT_EQ(fields.CreateTempField(source, total, 0), 0);
    ASSERT_EQ(fields.CreateTempField(source, average, 2), 0);
    EXPECT_NE(fields.CreateTempField(source, average, 99), 0);
    EXPECT_EQ(total.GetTableKey(), sales.base);
    EXPECT_EQ(read(total), 9);
    EXPECT_EQ(read(average), 3);
    Change(*file, sales, 3, {{u"Sum", u"12"}});
    EXPECT_EQ(read(total), 15);
    EXPECT_EQ(fields.DestroyTempField(total), 0);
    EXPECT_FALSE(fields.FieldExists(total));
    EXPECT_TRUE(fields.FieldExists(average));
    table = fields.GetFieldCatalog(sales.base)->GetTableKey();
    EXPECT_TRUE(DBTempTableMgr::TableExists(*file, table));
  }
  EXPECT_FALSE(DBTempTableMgr::TableExists(*file, table));
  HBSerialKey<5> next;
  ASSERT_EQ(DBTempTableMgr::CreateTempTable(*file, next), 0);
  EXPECT_EQ(next.GetValue(), table.GetValue() + 1);
  DBTempTableMgr::DestroyTempTable(*file, next);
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
    Relate(schema, customers, u"Wanted", chosen, u"Who");
    Relate(schema, customers, u"Shown", computed, u"Who");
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

class DBRelatedRecordsThreadsTest : public DBRelatedRecordsTest {};

// Money moves from order to order: no total has a commit by half.
TEST_F(DBRelatedRecordsThreadsTest, TotalsHaveWholeCommits) {
  constexpr int kSales = 300;
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base);
  for (int i = 0; i < kSales; ++i) {
    ASSERT_EQ(sale.Create(transaction), 0);
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}, {u"Sum", u"10"}}), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<bool> isDone{false};
  std::thread moving([&] {
    DBSession other;
    std::shared_ptr<DBFileUser> second;
    ASSERT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
    for (int i = 0; i < 1500; ++i) {
      DBTransaction both;
      DBRecordCursor first(*second, sales.base, HBSerialKey<9>(static_cast<std::uint64_t>(i % 20 + 1)));
      DBRecordCursor last(*second, sales.base, HBSerialKey<9>(static_cast<std::uint64_t>(kSales - i % 20)));
      EXPECT_EQ(PutIn(sales, first, both, {{u"Sum", i / 20 % 2 ? u"10" : u"3"}}), 0);
      EXPECT_EQ(PutIn(sales, last, both, {{u"Sum", i / 20 % 2 ? u"10" : u"17"}}), 0);
      EXPECT_EQ(both.Commit(), 0);
    }
    isDone = true;
  });
  int torn = 0;
  while (!isDone) torn += Read(customers, ann, u"Total") != "3000";
  moving.join();
  EXPECT_EQ(torn, 0);
}

// Small numbers are not lost beside large ones that cancel each other.
TEST_F(DBRelatedRecordsTest, TotalsAreExactInAnyOrder) {
  std::vector<char16_t const*> sums = {u"100000000000000000000", u".01", u"-100000000000000000000"};
  std::sort(sums.begin(), sums.end());
  do {
    unistring const name = unistring(sums[0]) + sums[1];
    std::uint64_t const row = Add(customers, {{u"Name", name}});
    for (char16_t const* const sum : sums) Add(sales, {{u"Who", name}, {u"Sum", sum}});
    EXPECT_EQ(Read(customers, row, u"Total"), "0.01");
  } while (std::next_permutation(sums.begin(), sums.end()));
}

// The items of a customer, by way of his sales, are found by another thread.
class DeferredRelatedSetThreadsTest : public DBRelatedRecordsTest {
protected:
  static constexpr std::size_t kSales = 2600;  // with one item each

  void SetUp() override {
    DBRelatedRecordsTest::SetUp();
    for (char16_t const* const name : {u"Ann", u"Bob", u"Cid"}) Add(customers, {{u"Name", name}});
    DBTransaction transaction;
    DBRecordCursor sale(*file, sales.base);
    DBRecordCursor item(*file, items.base);
    for (std::size_t i = 0; i < kSales; ++i) {
      ASSERT_EQ(sale.Create(transaction), 0);
      ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", kNames[i % 3]}}), 0);
      ASSERT_EQ(item.Create(transaction), 0);
      ASSERT_EQ(PutIn(items, item, transaction,
                      {{u"Sale", ToText(i + 1)}, {u"What", ToText(1000 + i * 7 % kSales)}}),
                0);
      owners.push_back(i % 3);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    DBRecordCursor const any(*file, items.base);
    byWhat.Add({DBSortSpec::Entry::kDescending, DBFieldSpec(items.alias, FieldOf(any, u"What").GetKey())});
    Thread::CurrentThread()->SetTaskHandler(&screen);
  }
  void TearDown() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }

  static unistring ToText(std::size_t number) { return unistring::FromASCII(std::to_string(number)); }
  DBRecordCursor CustomerWithoutTime(DBFileUser& fileUser, std::size_t who) {
    DBRecordCursor customer(fileUser, customers.alias, HBSerialKey<9>(who + 1));
    customer.SetAccessFlags(DBRelatedSet::kAcceptsDeferred);
    return customer;
  }
  // Nobody finds items while somebody has their list.
  struct Hold {
    explicit Hold(DBRidList& list) : list(list) { list.Grab(); }
    ~Hold() { list.Release(); }
    DBRidList& list;
  };
  DBRidList& AllItems() { return file->GetMainFile()->GetMasterRecList(items.base); }
  void ExpectItemsOf(std::size_t who, DBRelatedSet& set) {
    std::vector<std::pair<std::size_t, std::size_t>> expected;  // by what they are, from the last on
    for (std::size_t i = 0; i < kSales; ++i) {
      if (owners[i] == who) expected.emplace_back(kSales - i * 7 % kSales, i + 1);
    }
    std::sort(expected.begin(), expected.end());
    ASSERT_EQ(set.GetRowCount(), static_cast<std::int64_t>(expected.size()));
    std::unique_ptr<DBCursor> const cursor = set.MakeCursor();
    for (auto const& [place, row] : expected) {
      ASSERT_TRUE(cursor->GetNext());
      ASSERT_EQ(cursor->GetRowKey().GetValue(), row);
    }
  }

  struct Screen : TaskHandler {
    bool CanPresentUI() override { return true; }
  } screen;
  unistring const kNames[3] = {u"Ann", u"Bob", u"Cid"};
  std::vector<std::size_t> owners;  // of the sales
  DBSortSpec byWhat;
};

TEST_F(DeferredRelatedSetThreadsTest, WhoCannotWaitGetsRecordsLater) {
  DBRecordCursor const ann = CustomerWithoutTime(*file, 0);
  int news = 0;
  DBError error;
  std::shared_ptr<DBRelatedSet> set;
  {
    Hold const hold(AllItems());
    set =
        DBRelatedSet::Create(ann, items.alias, &byWhat, nullptr, 0, &error, [&](TaskData const&) { ++news; });
    EXPECT_EQ(error, 7100);
    EXPECT_TRUE(set->IsDeferred());
    EXPECT_TRUE(set->IsEmpty());
    EXPECT_EQ(Evaluate(ann, customers, u"Items::What"), "#7100");
  }
  while (set->IsDeferred()) std::this_thread::yield();
  ExpectItemsOf(0, *set);
  while (news == 0) session.ProcessFunctions(TaskHandler::kAsynchronous);
  // Others wait, and so does whoever changes something.
  std::string const first = Read(customers, 2, u"Things").substr(0, 4);
  EXPECT_EQ(first, "1007");
  DBRecordCursor const bob = CustomerWithoutTime(*file, 1);
  {
    Hold const hold(AllItems());
    EXPECT_EQ(Evaluate(bob, customers, u"Items::What"), "#7100");
  }
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base, HBSerialKey<9>(2));
  ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}}), 0);
  EXPECT_EQ(Evaluate(bob, customers, u"Items::What"), "1028");
}

// Whatever it and others do meanwhile.
TEST_F(DeferredRelatedSetThreadsTest, SessionsGoOnWhileRecordsAreFound) {
  DBSession other;
  std::shared_ptr<DBFileUser> second = OpenSecond(other);
  std::mt19937 random(5);
  for (int round = 0; round < 12; ++round) {
    std::size_t const who = random() % 3;
    DBRecordCursor const customer = CustomerWithoutTime(round % 2 ? *file : *second, who);
    std::shared_ptr<DBRelatedSet> set;
    DBError error = kErrorWorkDeferred;
    for (int i = 0; error == kErrorWorkDeferred; ++i) {
      set = DBRelatedSet::Create(customer, items.alias, &byWhat, nullptr, 0, &error);
      if (i > 2) continue;
      std::size_t const sale = random() % kSales;
      owners[sale] = random() % 3;
      Change(random() % 2 ? *file : *second, sales, sale + 1, {{u"Who", kNames[owners[sale]]}});
      Read(customers, 1 + random() % 3, u"Count");
      session.ProcessNotifications();
      error = kErrorWorkDeferred;
    }
    ASSERT_EQ(error, 0);
    ExpectItemsOf(who, *set);
  }
}

// The set, the file and the session may go while it is at work; a set that was stopped is made anew.
TEST_F(DeferredRelatedSetThreadsTest, RecordsThatNobodyWaitsForAreLeft) {
  DBError error;
  for (int i = 0; i < 2; ++i) {
    std::shared_ptr<DBRelatedSet> set;
    {
      Hold const hold(AllItems());
      set = DBRelatedSet::Create(CustomerWithoutTime(*file, 0), items.alias, &byWhat, nullptr, 0, &error);
      EXPECT_EQ(error, 7100);
      set->GetDeferredTaskHandler()->SetTerminated(true);
    }
    if (i == 0) continue;  // it goes at once
    set->StopDeferredSetup(true);
    EXPECT_FALSE(set->IsDeferred());
    EXPECT_EQ(set->GetStatus(), 1);
    set = DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, HBSerialKey<9>(1)), items.alias,
                               &byWhat, nullptr, 0, &error);
    EXPECT_EQ(error, 0);
    ExpectItemsOf(0, *set);
  }
  std::shared_ptr<DBRelatedSet> late;
  auto other = std::make_unique<DBSession>();
  std::shared_ptr<DBFileUser> second = OpenSecond(*other);
  {
    Hold const hold(AllItems());
    late = DBRelatedSet::Create(CustomerWithoutTime(*second, 1), items.alias, &byWhat, nullptr, 0, &error);
    EXPECT_EQ(error, 7100);
  }
  second.reset();
  other.reset();
  EXPECT_FALSE(late->IsDeferred());
  late.reset();
  EXPECT_EQ(session.CloseFileUser(file), 0);
}

}  // namespace
}  // namespace Velmar
