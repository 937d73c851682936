#include <algorithm>
#include <atomic>
#include <map>
#include <random>
#include <thread>

#include "../files/Accounts.h"
#include "../guests/NotForGuests.h"
#include "DBFind.h"
#include "DBFunction.h"
#include "DBRequestSet.h"
#include "DBSortSpec.h"
#include "DBTaskKind.h"
#include "DBTempTableMgr.h"
#include "RelatedRecords.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

class DBSummaryTest : public RelatedRecords {
protected:
  // How often many records are added up.
  struct Counter : TaskHandler {
    Counter() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Counter() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    void Begin(Task& task) override { count += task.GetKind() == kAddingUp; }
    int count = 0;
  };
  void AddTotalOf(Table const& table, unistring const& name, char16_t const* summed, std::uint8_t flags = 0,
                  char16_t const* group = nullptr, Table const* ofTable = nullptr) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField total(fields, KUnknown);
    ASSERT_EQ(total.Create(), 0);
    ASSERT_EQ(total.SetName(name), 0);
    total.SetFieldType(DBField::kSummary);
    total.SetDataType(kDataNumber);
    DBField::SummaryDef summary;
    summary.type = DBField::SummaryDef::kTotal;
    summary.flags = flags;
    summary.field = DBFieldSpec(KUnknown, FieldKey(fields, summed));
    if (ofTable) {
      summary.auxiliary = DBFieldSpec(ofTable->alias, FieldKey(schema.GetFieldCatalog(ofTable->base), group));
    } else if (group) {
      summary.auxiliary = DBFieldSpec(KUnknown, FieldKey(fields, group));
    }
    total.SetSummaryDef(summary);
    ASSERT_EQ(total.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // What a formula gives for each of the first four sales.
  std::string GetSums(std::shared_ptr<DBResultSet> const& sorted, char16_t const* formula) {
    std::string all;
    for (std::uint64_t row = 1; row <= 4; ++row)
      all += Evaluate(DBRecordCursor(sorted, HBSerialKey<9>(row)), sales, formula) + " ";
    return all;
  }
};

// What they come to is kept then, but only for as long as nothing changes.
TEST_F(DBSummaryTest, TotalsOfManyRecordsFollowThem) {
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

// Whatever session changes what, and though nobody asks for news: sums are those of plain maps.
TEST_F(DBSummaryTest, SumsFollowEveryChangeOfEverySession) {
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

// What a transaction has changed counts for its own session at once.
TEST_F(DBSummaryTest, SumsFollowWhatIsNotCommitted) {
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

// Over all records, over those that are related, and up to each.
TEST_F(DBSummaryTest, SummariesFollowTheirRecords) {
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
      {u"SumWeighted", Def::kAverage, Def::kAuxiliary, "", ""},  // all weights are 0
  };
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{u"Weight", kDataNumber}});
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
      if (summary.NeedsAuxField()) summary.auxiliary = DBFieldSpec(KUnknown, FieldKey(fields, u"Weight"));
      field.SetSummaryDef(summary);
      ASSERT_EQ(field.Commit(), 0);
    }
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (char16_t const* const sum : {u"1", u"2", u"3", u"4"})
    Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}, {u"Weight", u"0"}});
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

  // A session may ask for what is known already, and for nothing else.
  DBRecordCursor const last(*file, sales.alias, HBSerialKey<9>(5));
  for (auto const& [wanted, expected] : {std::pair(3, ""), std::pair(1, "120"), std::pair(3, "120")}) {
    session.SetSummaryOpDefault(static_cast<std::uint8_t>(wanted));
    EXPECT_EQ(Get(last, sales, u"SumTotal"), expected);
  }
}

// Values that don't come out even have a few digits more than they show. What they come to is the same by every way.
TEST_F(DBSummaryTest, RoundedValuesAddUpAsInFormulas) {
  using Def = DBField::SummaryDef;
  orders = sales.base;
  AddFields({{u"Hours", kDataNumber, DBField::kUnstored, 0, u"Sum / 60"}});
  struct {
    char16_t const* name;
    std::uint8_t type;
    char16_t const* formula;
    std::string expected;    // of 20, 20 and 20 minutes
    std::string afterwards;  // when an hour went off
  } const kFields[] = {{u"AllHours", Def::kTotal, u"Sum ( Sales::Hours )", "1", "0"},
                       {u"Usual", Def::kAverage, u"Average ( Sales::Hours )", "0.3333333333333333", "0"},
                       {u"Spread", Def::kDeviation, u"StDev ( Sales::Hours )", "0", "0.6666666666666667"}};
  for (auto const& wanted : kFields) AddTotal(wanted.name, u"Hours", wanted.type);
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  for (int i = 0; i < 3; ++i) Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"20"}});
  for (auto const& wanted : kFields) {
    EXPECT_EQ(Read(sales, 1, wanted.name), wanted.expected);
    EXPECT_EQ(Evaluate(customers, ann, wanted.formula), wanted.expected);
  }
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"-60"}});
  for (auto const& wanted : kFields) {
    EXPECT_EQ(Read(sales, 1, wanted.name), wanted.afterwards);
    EXPECT_EQ(Evaluate(customers, ann, wanted.formula), wanted.afterwards);
  }
}

// Records whose sums nobody knows are not those without any.
TEST_F(DBSummaryTest, FindsNeedThemEnabled) {
  InstallFinds();
  AddTotalOf(sales, u"Turnover", u"Sum");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers, {{u"Balance", kDataNumber, DBField::kUnstored, 0, u"Sales::Turnover"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Add(customers, {{u"Name", u"Ann"}});
  for (int i = 0; i < 300; ++i) Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"2"}});
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  DBTransaction asked;
  DBRequestCursor request(requests);
  ASSERT_EQ(request.Create(asked), 0);
  DBFieldSpec spec;
  ASSERT_EQ(spec.Set(*file, u"Balance", customers.alias), 0);
  DBData wanted;
  wanted.SetAsNumber(FixPt(600));
  ASSERT_EQ(request.PutData(asked, wanted, spec, DBField(*file, spec)), 0);
  auto const found = DBResultSet::Create(*file, customers.alias);
  struct : TaskHandler {
    bool Continue(Task& task) override { return task.GetKind() != kAddingUp; }
  } impatient;
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  EXPECT_EQ(found->Find(requests), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(found->Find(requests), kErrorCancelled);
  session.SetSummariesEnabled(true);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(found->GetRowCount(), 1);
}

// "?" in its place would be stored for good.
TEST_F(DBSummaryTest, WhatWasEnteredStaysWhenSomebodyStopsThem) {
  AddTotalOf(sales, u"Turnover", u"Sum");
  for (int i = 0; i < 300; ++i) Add(sales, {{u"Sum", u"2"}});
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    constexpr std::uint32_t kFollows = DBField::kEnterCalculation | DBField::kReplaceExisting;
    AddTo(schema, sales, {{u"Noted", kDataNumber, kFollows, 0, u"Turnover + 0 * Sum"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  Change(*file, sales, 1, {{u"Sum", u"3"}});
  ASSERT_EQ(Read(sales, 1, u"Noted"), "601");
  struct : TaskHandler {
    bool Continue(Task& task) override { return task.GetKind() != kAddingUp; }
  } impatient;
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base, HBSerialKey<9>(1));
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  EXPECT_EQ(PutIn(sales, sale, transaction, {{u"Sum", u"4"}}), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Read(sales, 1, u"Noted"), "601");
  session.SetSummariesEnabled(true);
  Change(*file, sales, 1, {{u"Sum", u"5"}});
  EXPECT_EQ(Read(sales, 1, u"Noted"), "603");
}

// Whoever stops them, or wants only what is known, sees no record by that, and misses none that he may see.
TEST_F(DBSummaryTest, RulesNeedThem) {
  AddTotalOf(sales, u"Sold", u"Sum");
  for (char16_t const* const name : {u"Ann", u"Ben"}) Add(customers, {{u"Name", name}});
  {
    DBTransaction transaction;
    for (int i = 0; i < 300; ++i) {
      DBRecordCursor sale(*file, sales.base);
      ASSERT_EQ(sale.Create(transaction), 0);
      ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}, {u"Sum", u"1"}}), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  Add(sales, {{u"Who", u"Ben"}, {u"Sum", u"1"}});
  DBPrivileges set(*file, KUnknown);
  AllowRecords(set, sales.base, {DBAccess::kView});
  DBAccess access = set.GetTableAccess(sales.base);
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  set.SetTableAccess(customers.base, access);
  ASSERT_EQ(set.SetCalculation(customers.base, DBAccess::kView, customers.alias,
                               Text(unistring(u"Sales::Sold ≠ 300")), Locale()),
            0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  ASSERT_EQ(file->SetShareable(true), 0);
  struct : TaskHandler {
    bool Continue(Task& task) override { return task.GetKind() != kAddingUp; }
  } impatient;
  for (TaskHandler* const handler :
       {static_cast<TaskHandler*>(nullptr), static_cast<TaskHandler*>(&impatient)}) {
    DBSession hers({u"Eve", u"x"});
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
    if (!handler) hers.SetSummaryOpDefault(3);
    Thread::CurrentThread()->SetTaskHandler(handler);
    EXPECT_EQ(Read(*user, customers, 1, u"Name"), "#200");
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    EXPECT_EQ(hers.GetSummariesEnabled(), !handler);
    EXPECT_EQ(Read(*user, customers, 2, u"Name"), "Ben");
    user.reset();
  }
}

// Whoever changes them, and though nobody sorts the set again. It goes with its last user, whatever it is sorted by.
TEST_F(DBSummaryTest, GroupsHaveTheSumsOfTheirRecords) {
  AddTotalOf(sales, u"Total", u"Sum");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales,
          {{u"Town", kDataText, DBField::kUnstored, 0, u"Customers::City"},
           {u"Place", kDataText, DBField::kUnstored, 0, u"Town & 1"}});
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
        std::tuple(customers, u"City", u"GetSummary ( Total ; Customers::City )"),
        std::tuple(sales, u"Place", u"GetSummary ( Total ; Place )")}) {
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
    EXPECT_EQ(sums(), "3 3 12 12 ");
    if (unistring(name) != u"Who") {
      Change(*second, customers, bob, {{u"City", u"Łódź"}});
      EXPECT_EQ(sums(), "15 15 15 15 ");
      Change(*second, customers, bob, {{u"City", u"東京"}});
    }
    EXPECT_TRUE(former.expired());
    former = sorted;
  }
  EXPECT_TRUE(former.expired());
}

// Though nothing in their own table has changed.
TEST_F(DBSummaryTest, RunningTotalsBeginAnewWhereOtherTablesSay) {
  AddTotalOf(sales, u"SoFar", u"Sum", DBField::SummaryDef::kRunning | DBField::SummaryDef::kGrouped, u"City",
             &customers);
  Add(customers, {{u"Name", u"Ann"}, {u"City", u"Bonn"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}, {u"City", u"Rome"}});
  for (auto const& [who, sum] : {std::pair(u"Ann", u"1"), std::pair(u"Ann", u"2"), std::pair(u"Bob", u"4")})
    Add(sales, {{u"Who", who}, {u"Sum", sum}});
  auto const sorted = DBResultSet::Create(*file, sales.alias);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(customers.alias,
                         FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"City"))});
  ASSERT_EQ(sorted->Sort(order), 0);
  DBRecordCursor const last(sorted, HBSerialKey<9>(3));
  EXPECT_EQ(Get(last, sales, u"SoFar"), "4");
  Change(*file, customers, bob, {{u"City", u"Bonn"}});
  EXPECT_EQ(Get(last, sales, u"SoFar"), "7");

  // Who lives in no city is somebody.
  DBRecordCursor const ofNobody(sorted, HBSerialKey<9>(Add(sales, {{u"Who", u"Cid"}, {u"Sum", u"8"}})));
  for (std::uint64_t customer = 1; customer <= bob; ++customer)
    Change(*file, customers, customer, {{u"City", u""}});
  EXPECT_TRUE(sorted->AdjustOrder(0x201, customers.base, nullptr, nullptr, nullptr));
  EXPECT_TRUE(sorted->UpdateOrder());
  EXPECT_EQ(Get(ofNobody, sales, u"SoFar"), "8");
}

// A set keeps them until it hears of that, and new ones have no place in its order yet.
TEST_F(DBSummaryTest, TotalsOfSortedRecordsFollowWhatOthersDeleteAndReplace) {
  AddTotalOf(sales, u"SoFar", u"Sum", DBField::SummaryDef::kRunning | DBField::SummaryDef::kGrouped, u"Who");
  AddTotalOf(sales, u"Total", u"Sum");
  orders = sales.base;
  AddTotal(u"All", u"Sum", DBField::SummaryDef::kList);
  for (char16_t const* const sum : {u"1", u"2", u"4"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  auto const sorted = DBResultSet::Create(*second, sales.alias);
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(sales.alias, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Who"))});
  ASSERT_EQ(sorted->Sort(order), 0);
  DBRecordCursor const last(sorted, HBSerialKey<9>(3));
  EXPECT_EQ(Get(last, sales, u"SoFar"), "7");
  EXPECT_EQ(Get(last, sales, u"Total"), "7");
  ASSERT_EQ(Delete(sales, 2), 0);
  EXPECT_EQ(Get(last, sales, u"SoFar"), "5");
  Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"2"}});
  EXPECT_EQ(Get(last, sales, u"Total"), "7");
  DBField const total = FieldOf(last, u"Total");
  DBData ofGroup;
  EXPECT_EQ(last.GetData(ofGroup, DBFieldSpec(sales.alias, total.GetKey()), total, DBData::kAllParts, 1), 0);
  EXPECT_EQ(ofGroup.GetAsNumber(), FixPt(7));
  EXPECT_EQ(Get(last, sales, u"All"), "1\r4\r2");
}

// Also when he comes while the places of the groups are looked for.
TEST_F(DBSummaryTest, GroupsHaveWhatSomebodyPutsInThePlaceOfARecord) {
  struct Replacing : TaskHandler {
    Replacing() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Replacing() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task& task) override {
      if (task.GetKind() == kSorting && times != 0) --times, replace();
      return true;
    }
    int times = 0;
    std::function<void()> replace;
  };
  AddTotalOf(sales, u"Total", u"Sum");
  for (char16_t const* const sum : {u"1", u"2", u"4"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  auto const sorted = DBResultSet::Create(*file, sales.alias);
  DBRecordCursor const first(sorted, HBSerialKey<9>(1));
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(sales.alias, FieldOf(first, u"Who").GetKey())});
  ASSERT_EQ(sorted->Sort(order), 0);
  Change(*second, sales, 3, {{u"Who", u"ann"}});
  Replacing sorting;
  sorting.times = 2;
  HBSerialKey<9> replaced(2);
  sorting.replace = [&] {
    DBTransaction both;
    DBRecordCursor sale(*second, sales.base, replaced);
    EXPECT_EQ(sale.Delete(both), 0);
    EXPECT_EQ(sale.Create(both), 0);
    EXPECT_EQ(PutIn(sales, sale, both, {{u"Who", u"Ann"}, {u"Sum", u"2"}}), 0);
    EXPECT_EQ(both.Commit(), 0);
    replaced = sale.GetRowKey();
  };
  EXPECT_EQ(Evaluate(first, sales, u"GetSummary ( Total ; Who )"), "7");
  EXPECT_EQ(sorting.times, 0);

  // But none that isn't in the set.
  auto const few = DBResultSet::Create(*file, sales.alias, KNull, false);
  for (HBSerialKey<9> const& row : {HBSerialKey<9>(1), replaced}) few->AddRow(DBRow(row));
  ASSERT_EQ(few->Sort(order), 0);
  Change(*second, sales, 1, {{u"Who", u"ann"}});
  sorting.times = 2;
  sorting.replace = [&] { Change(*second, sales, 3, {{u"Who", sorting.times == 0 ? u"Ann" : u"ANN"}}); };
  EXPECT_EQ(Evaluate(DBRecordCursor(few, HBSerialKey<9>(1)), sales, u"GetSummary ( Total ; Who )"), "3");
  EXPECT_EQ(sorting.times, 0);

  // And when it is the record itself that he puts into another group, which comes to as much then.
  Add(sales, {{u"Who", u"Bob"}, {u"Sum", u"6"}});
  sorting.times = 2;
  sorting.replace = [&] { Change(*second, sales, 1, {{u"Who", sorting.times == 0 ? u"Bob" : u"Ann"}}); };
  EXPECT_EQ(Evaluate(first, sales, u"Who & \" \" & GetSummary ( Total ; Who )"), "ann 7");
  EXPECT_EQ(sorting.times, 0);
}

// A formula has its own occurrence of the table, and the set may be that of another one.
TEST_F(DBSummaryTest, RunningTotalsBeginAnewWithEachGroupOfEveryOccurrence) {
  AddTotalOf(sales, u"SoFar", u"Sum", DBField::SummaryDef::kRunning | DBField::SummaryDef::kGrouped, u"Who");
  for (char16_t const* const who : {u"Ann", u"Ann", u"Bob"}) Add(sales, {{u"Who", who}, {u"Sum", u"1"}});
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddTo(schema, sales, {{u"Balance", kDataNumber, DBField::kUnstored, 0, u"10 * SoFar"}});
  Table const others = AddOccurrence(schema, sales, u"More sales");
  ASSERT_EQ(schema.Commit(), 0);
  for (Table const& table : {sales, others}) {
    auto const sorted = DBResultSet::Create(*file, table.alias);
    DBSortSpec order;
    order.Add(
        {DBSortSpec::Entry::kAscending,
         DBFieldSpec(table.alias, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Who"))});
    ASSERT_EQ(sorted->Sort(order), 0);
    std::string totals;
    for (DBRecordCursor sale(sorted); sale.GetNext();) {
      totals += Get(sale, table, u"Balance") + ' ';
      totals += Get(sale, table, u"SoFar") + ' ';
    }
    EXPECT_EQ(totals, "10 1 20 2 10 1 ");
  }
}

TEST_F(DBSummaryTest, TotalsHaveTheRecordsThatAreAddedToASet) {
  AddTotalOf(sales, u"Total", u"Sum");
  for (char16_t const* const sum : {u"1", u"2", u"4"}) Add(sales, {{u"Sum", sum}});
  auto const found = DBResultSet::Create(*file, sales.alias, KNull, false);
  DBRecordCursor const last(found, HBSerialKey<9>(3));
  for (auto const& [row, total] : {std::pair(3u, "4"), std::pair(1u, "5"), std::pair(2u, "7")}) {
    found->AddRow(DBRow(HBSerialKey<9>(row)));
    EXPECT_EQ(Get(last, sales, u"Total"), total);
    EXPECT_EQ(last.GetRowOffset(), found->GetRowCount());
  }
}

// Until the set is sorted anew it still stands in the former order.
TEST_F(DBSummaryTest, GroupsFollowAGlobalValueThatTellsThemApart) {
  AddTotalOf(sales, u"Total", u"Sum");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales,
          {{u"Limit", kDataNumber, DBField::kGlobal}, {u"IsMuch", kDataNumber, 0, 0, u"Sum > Limit"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (char16_t const* const sum : {u"1", u"2", u"4", u"8"}) Add(sales, {{u"Sum", sum}});
  Change(*file, sales, 1, {{u"Limit", u"3"}});
  DBFieldSpec const group(sales.alias,
                          FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"IsMuch"));
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending, group});
  auto const sorted = DBResultSet::Create(*file, sales.alias);
  ASSERT_EQ(sorted->Sort(order), 0);
  auto const sums = [&] { return GetSums(sorted, u"GetSummary ( Total ; IsMuch )"); };
  EXPECT_EQ(sums(), "3 3 12 12 ");
  Change(*file, sales, 1, {{u"Limit", u"1"}});
  EXPECT_TRUE(sorted->AdjustOrder(0x1200, sales.base, nullptr, nullptr, &group));
  EXPECT_EQ(sums(), "1 14 14 14 ");
  Change(*file, sales, 1, {{u"Limit", u"5"}});
  EXPECT_TRUE(sorted->AdjustOrder(0x1200, sales.base, nullptr, nullptr, &group));
  EXPECT_EQ(sums(), "7 7 7 8 ");
  EXPECT_TRUE(sorted->UpdateOrder());
  EXPECT_EQ(sums(), "7 7 7 8 ");
}

TEST_F(DBSummaryTest, GroupsFollowAWordThatGoesFromOneGlobalValueToTheNext) {
  AddTotalOf(sales, u"Total", u"Sum");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales,
          {{u"First", kDataText, DBField::kGlobal},
           {u"Second", kDataText, DBField::kGlobal},
           {u"Place", kDataNumber, 0, 0, u"( Who = First ) + 2 * ( Who = Second )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (auto const& [who, sum] :
       {std::pair(u"Ann Lee", u"1"), {u"Bo", u"2"}, {u"Ann", u"4"}, {u"Lee Bo", u"8"}})
    Add(sales, {{u"Who", who}, {u"Sum", sum}});
  Change(*file, sales, 1, {{u"First", u"Ann Lee"}, {u"Second", u"Bo"}});
  DBSortSpec order;
  order.Add(
      {DBSortSpec::Entry::kAscending,
       DBFieldSpec(sales.alias, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Place"))});
  auto const sorted = DBResultSet::Create(*file, sales.alias);
  ASSERT_EQ(sorted->Sort(order), 0);
  char16_t const* const sum = u"GetSummary ( Total ; Place )";
  EXPECT_EQ(GetSums(sorted, sum), "1 2 12 12 ");
  Change(*file, sales, 1, {{u"First", u"Ann"}, {u"Second", u"Lee Bo"}});
  EXPECT_EQ(GetSums(sorted, sum), "3 3 4 8 ");
}

// Whoever names them, the field's formula or a function.
TEST_F(DBSummaryTest, GroupsFollowVariablesThatTellThemApart) {
  AddTotalOf(sales, u"Total", u"Sum");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{u"Limit", kDataNumber, DBField::kGlobal}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  for (auto const& [name, body] : {std::pair(u"Least", u"$$limit"), std::pair(u"Most", u"Sales::Limit")}) {
    DBFunction function(file->GetFunctionCatalog(), KUnknown);
    ASSERT_EQ(function.Create(), 0);
    ASSERT_EQ(function.Set(name, u"", Text(unistring(body))), 0);
    ASSERT_EQ(function.Commit(), 0);
  }
  for (char16_t const* const sum : {u"1", u"2", u"4", u"8"}) Add(sales, {{u"Sum", sum}});
  auto const limit = [&](char16_t const* to) {
    Change(*file, sales, 1, {{u"Limit", to}});
    DBData value;
    ASSERT_EQ(value.SetAsText(to, file->GetLocale()), 0);
    ASSERT_TRUE(file->GetGlobalVars().SetVariableValue(u"$$limit", value, true));
    ASSERT_TRUE(file->GetScopedVars().SetVariableValue(u"$limit", value, true));
  };
  int fields = 0;
  for (char16_t const* const formula :
       {u"$$limit", u"$limit", u"Least", u"Most", u"Let($$limit = Max($$limit; 0); $$limit)"}) {
    unistring const name = u"Group" + unistring::FromASCII(std::to_string(++fields));
    unistring const text = u"Sum > " + unistring(formula);
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, sales, {{name.c_str(), kDataNumber, DBField::kUnstored, 0, text.c_str()}});
    ASSERT_EQ(schema.Commit(), 0);
    limit(u"3");
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending,
               DBFieldSpec(sales.alias,
                           FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), name.c_str()))});
    auto const sorted = DBResultSet::Create(*file, sales.alias);
    ASSERT_EQ(sorted->Sort(order), 0);
    unistring const sum = u"GetSummary ( Total ; " + name + u" )";
    auto const sums = [&] {
      std::string all;
      for (std::uint64_t row = 1; row <= 4; ++row)
        all += Evaluate(DBRecordCursor(sorted, HBSerialKey<9>(row)), sales, sum.c_str()) + " ";
      return all;
    };
    EXPECT_EQ(sums(), "3 3 12 12 ") << text.ToUTF8();
    limit(u"1");
    EXPECT_EQ(sums(), "1 14 14 14 ") << text.ToUTF8();
  }
}

// Where a group stands says nothing of what was there before.
TEST_F(DBSummaryTest, SetsAreSortedAgainByTheSumsOfTheirGroups) {
  AddTotalOf(sales, u"Total", u"Sum");
  for (auto const& [who, sum] : {std::pair(u"Ann", u"9"), std::pair(u"Bob", u"4"), std::pair(u"Cid", u"1")})
    Add(sales, {{u"Who", who}, {u"Sum", sum}});
  DBFieldCatalog& fields = file->GetTableProxy(sales.base).GetFieldCatalog();
  DBSortSpec::Entry byTotal{DBSortSpec::Entry::kAscending,
                            DBFieldSpec(sales.alias, FieldKey(fields, u"Who"))};
  byTotal.SetSummarySpec(DBFieldSpec(sales.alias, FieldKey(fields, u"Total")));
  DBSortSpec order;
  order.Add(byTotal);
  auto const sorted = DBResultSet::Create(*file, sales.alias);
  ASSERT_EQ(sorted->Sort(order), 0);
  for (int i = 0; i < 2; ++i) {
    std::string all;
    for (DBRecordCursor sale(sorted); sale.GetNext();)
      all += Get(sale, sales, u"Who") + Evaluate(sale, sales, u"GetSummary ( Total ; Who )") + " ";
    EXPECT_EQ(all, "Cid1 Bob4 Ann9 ");
    ASSERT_EQ(sorted->Resort(), 0);
  }
  // A copy is sorted by the first question for a sum.
  auto const copy = DBResultSet::Create(*file, sales.alias);
  copy->Copy(*sorted);
  EXPECT_EQ(Evaluate(DBRecordCursor(copy, HBSerialKey<9>(3)), sales, u"GetSummary ( Total ; Who )"), "1");
}

// A report goes from group to group, an export from record to record as they were made.
TEST_F(DBSummaryTest, SumsAreTheSameHoweverSomebodyWalksTheSet) {
  AddTotalOf(sales, u"Total", u"Sum");
  AddTotalOf(sales, u"SoFar", u"Sum", DBField::SummaryDef::kRunning);
  for (auto const& [who, sum] :
       {std::pair(u"Bob", u"1"), std::pair(u"Ann", u"2"), std::pair(u"Bob", u"3"), std::pair(u"Cid", u"4")})
    Add(sales, {{u"Who", who}, {u"Sum", sum}});
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(sales.alias, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Who"))});
  auto const read = [&](auto const& next) {
    auto const found = DBResultSet::Create(*file, sales.alias);
    found->IncludeAll(false);
    EXPECT_EQ(found->Sort(order), 0);
    std::string all;
    for (DBRecordCursor sale(found); next(sale);)
      all += Get(sale, sales, u"Who") + Get(sale, sales, u"SoFar") + "/" + Get(sale, sales, u"Total") + " ";
    return all;
  };
  EXPECT_EQ(read([](DBRecordCursor& sale) { return sale.SetToFirstOfNextBucket(0); }),
            "Ann2/10 Bob3/10 Cid10/10 ");
  auto const asMade = [](DBRecordCursor& sale) {
    sale.SetTraversalMode(true);
    return sale.GetNext();
  };
  EXPECT_EQ(read(asMade), "Bob3/10 Ann2/10 Bob6/10 Cid10/10 ");
}

// Nothing is another value than 0, and a text is sorted from its first word on.
TEST_F(DBSummaryTest, RunningTotalsKeepToTheGroupsOfTheOrder) {
  struct {
    char16_t const* field;
    std::vector<char16_t const*> values;  // of one record each, whose sum is 1
    std::string soFar, atEnd;
  } const kOrders[] = {
      {u"Price", {u"", u"", u"0", u"0", u"0.00", u"1"}, "1 2 1 2 3 1 ", "2 2 5 5 5 6 "},
      {u"What", {u"", u"Ann", u"-Ann", u"-Ann", u"\"Ann", u"Bob"}, "1 1 1 2 1 1 ", "1 2 4 4 5 6 "}};
  for (auto const& wanted : kOrders) {
    unistring const name(wanted.field);
    AddTotalOf(items, u"By" + name, u"Sale", DBField::SummaryDef::kRunning | DBField::SummaryDef::kGrouped,
               wanted.field);
    AddTotalOf(items, u"Until" + name, u"Sale", DBField::SummaryDef::kRunning);
    auto const sorted = DBResultSet::Create(*file, items.alias, KNull, false);
    for (char16_t const* const value : wanted.values)
      sorted->GetRowIdList().Add(HBSerialKey<9>(Add(items, {{u"Sale", u"1"}, {wanted.field, value}})));
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending,
               DBFieldSpec(items.alias,
                           FieldKey(file->GetTableProxy(items.base).GetFieldCatalog(), wanted.field))});
    ASSERT_EQ(sorted->Sort(order), 0);
    std::string soFar, atEnd;
    for (DBRecordCursor item(sorted); item.GetNext();) {
      soFar += Get(item, items, (u"By" + name).c_str()) + " ";
      atEnd += Evaluate(item, items, (u"GetSummary ( Until" + name + u" ; " + name + u" )").c_str()) + " ";
    }
    EXPECT_EQ(soFar, wanted.soFar);
    EXPECT_EQ(atEnd, wanted.atEnd);
  }
}

// They are another user's business neither when they are made nor afterwards.
TEST_F(DBSummaryTest, SummariesForOneUserAlone) {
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

TEST_F(DBSummaryTest, SummariesForOneUserKeepHisFileOpen) {
  DBTempSummaryFieldMgr fields(*file);
  DBFieldSpec const source(sales.base, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Sum"));
  DBFieldSpec total;
  ASSERT_EQ(fields.CreateTempField(source, total, 0), 0);
  EXPECT_EQ(session.CloseFileUser(file), 13);
}

// Whoever asks may have read his record before others changed it.
TEST_F(DBSummaryTest, SharesAreOfTheCommitThatTheirTotalIsOf) {
  orders = sales.base;
  AddTotal(u"Share", u"Sum", DBField::SummaryDef::kFraction);
  for (char16_t const* const sum : {u"1", u"3"}) Add(sales, {{u"Who", u"Ann"}, {u"Sum", sum}});
  DBSession other;
  std::shared_ptr<DBFileUser> const second = OpenSecond(other);
  DBRecordCursor const sale(*file, sales.alias, HBSerialKey<9>(1));
  EXPECT_EQ(Get(sale, sales, u"Who"), "Ann");
  Change(*second, sales, 1, {{u"Sum", u"9"}});
  EXPECT_EQ(Get(sale, sales, u"Share"), "0.75");
}

class DBSummaryThreadsTest : public DBSummaryTest {};

// Money moves from order to order, and orders to another customer and back: no total has a commit by half, also when it takes
// long.
TEST_F(DBSummaryThreadsTest, TotalsHaveWholeCommits) {
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}});
  int count = 0;
  for (auto const& [wanted, commits] : {std::pair(300, 1520), std::pair(10'500, 400)}) {
    DBTransaction transaction;
    DBRecordCursor sale(*file, sales.base);
    for (; count < wanted; ++count) {
      ASSERT_EQ(sale.Create(transaction), 0);
      ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}, {u"Sum", u"10"}}), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
    std::atomic<bool> isDone{false};
    std::thread moving([&, commits = commits] {
      DBSession other;
      std::shared_ptr<DBFileUser> second;
      ASSERT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
      for (int i = 0; i < commits; ++i) {
        DBTransaction both;
        DBRecordCursor first(*second, sales.base, HBSerialKey<9>(static_cast<std::uint64_t>(i % 20 + 1)));
        DBRecordCursor last(*second, sales.base, HBSerialKey<9>(static_cast<std::uint64_t>(count - i % 20)));
        bool const isBack = i / 20 % 2;
        bool const leaves = i % 2;
        EXPECT_EQ(PutIn(sales, first, both, {{u"Sum", isBack ? u"10" : leaves ? u"20" : u"3"}}), 0);
        EXPECT_EQ(leaves ? PutIn(sales, last, both, {{u"Who", isBack ? u"Ann" : u"Bob"}})
                         : PutIn(sales, last, both, {{u"Sum", isBack ? u"10" : u"17"}}),
                  0);
        EXPECT_EQ(both.Commit(), 0);
      }
      isDone = true;
    });
    std::string const total = std::to_string(count) + "0";
    int torn = 0;
    while (!isDone) torn += Read(customers, ann, u"Total") != total;
    moving.join();
    EXPECT_EQ(torn, 0) << count;
  }
}

// Else a list of many would take the longer for each of them.
TEST_F(DBSummaryTest, RecordsAndGroupsShareWhatWasAddedUp) {
  using Def = DBField::SummaryDef;
  constexpr int kRows = 250;
  AddTotalOf(sales, u"SoFar", u"Sum", Def::kRunning);
  orders = sales.base;
  AddFields({{u"Due", kDataNumber, DBField::kUnstored, 0, u"Sum + Count ( Customers::Name )"},
             {u"Seller", kDataText, DBField::kUnstored, 0, u"Lower ( Who )"}});
  AddTotal(u"Share", u"Sum", Def::kFraction);
  AddTotal(u"Total", u"Sum");
  AddTotal(u"AllDue", u"Due");
  AddTotalOf(sales, u"OfSeller", u"Sum", Def::kRunning | Def::kGrouped, u"Seller");
  Add(customers, {{u"Name", u"Ann"}});
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base);
  for (int i = 0; i < kRows; ++i) {
    ASSERT_EQ(sale.Create(transaction), 0);
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", i % 2 ? u"Ann" : u"Bob"}, {u"Sum", u"2"}}), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  DBSortSpec order;
  for (char16_t const* const by : {u"Who", u"Seller"})
    order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(sales.alias, FieldOf(sale, by).GetKey())});
  auto const read = [&] {
    auto const sorted = DBResultSet::Create(*file, sales.alias);
    ASSERT_EQ(sorted->Sort(order), 0);
    for (auto const& [formula, ofFirst, ofLast] :
         {std::tuple(u"Total", "500", "500"), std::tuple(u"Share", "0.004", "0.004"),
          std::tuple(u"GetSummary ( Share ; Who )", "0.5", "0.5"),
          std::tuple(u"GetSummary ( SoFar ; Who )", "250", "500"), std::tuple(u"AllDue", "625", "625"),
          std::tuple(u"GetSummary ( OfSeller ; Seller )", "250", "250")}) {
      Counter const sums;
      DBRecordCursor each(sorted);
      for (int i = 0; i < kRows; ++i) {
        ASSERT_TRUE(each.GetNext());
        ASSERT_EQ(Evaluate(each, sales, formula), i < kRows / 2 ? ofFirst : ofLast) << i;
      }
      EXPECT_TRUE(AreGuests() || sums.count <= 1) << unistring(formula).ToUTF8() << sums.count;
    }
  };
  read();
  ASSERT_EQ(file->SetShareable(true), 0);
  AddAccount(*file, u"Eve", u"x", DBPrivileges::KDataEntry());
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, sales.base, {}, DBAccess::kView, u"Sum > 0");
  set.SetTableAccess(customers.base,
                     DBPrivileges(*file, DBPrivileges::KDataEntry()).GetTableAccess(customers.base));
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Pia", u"x", HBSerialKey<7>(set.GetKey()));
  for (char16_t const* const name : {u"Eve", u"Pia"}) {
    DBSession other;
    std::shared_ptr<DBFileUser> user;
    ASSERT_EQ(other.OpenFileUser(user, engine.GetPath(), nullptr, {name, u"x"}), 0);
    std::swap(file, user);
    read();
    std::swap(file, user);
  }
}

// Else it would take the longer for each record to enter its share of a total, or the balance.
TEST_F(DBSummaryTest, WhatElseTheirRecordsGetLeavesTotalsAsTheyAre) {
  orders = sales.base;
  AddFields({{u"Share", kDataNumber},
             {u"Twice", kDataNumber, 0, 0, u"2 * Sum"},
             {u"Due", kDataNumber, DBField::kUnstored, 0, u"Sum + Length ( Customers::City )"}});
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}, {u"City", u"Rome"}});
  AddTotal(u"Total", u"Sum");
  AddTotal(u"AllTwice", u"Twice");
  AddTotal(u"AllShares", u"Share");
  AddTotal(u"AllDue", u"Due");
  AddTotalOf(sales, u"Balance", u"Sum", DBField::SummaryDef::kRunning);
  for (int i = 0; i < 250; ++i) Add(sales, {{u"Who", u"Ann"}, {u"Sum", u"2"}});
  DBSession other;
  std::shared_ptr<DBFileUser> second = OpenSecond(other);
  for (int user = 0; user < 2; ++user, std::swap(file, second)) {
    auto const sorted = DBResultSet::Create(*file, sales.alias);
    DBRecordCursor sale(sorted);
    auto const sortBy = [&](char16_t const* name) {
      DBSortSpec order;
      order.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(sales.alias, FieldOf(sale, name).GetKey())});
      ASSERT_EQ(sorted->Sort(order), 0);
    };
    auto const read = [&] {
      return Get(sale, sales, u"Total") + " " + Get(sale, sales, u"AllDue") + " " +
             Evaluate(sale, sales, u"GetSummary ( AllTwice ; Who ) & \" \" & GetSummary ( Balance ; Who )");
    };
    // Somebody has looked at the former shares.
    sortBy(u"Share");
    sale.Set(HBSerialKey<9>(1));
    EXPECT_EQ(Get(sale, sales, u"AllShares"), "");
    sortBy(u"Who");
    sale.GetBegin();
    DBTransaction transaction;
    {
      Counter const sums;
      for (int balance = 2; sale.GetNext(); balance += 2) {
        ASSERT_EQ(read(), "500 1500 1000 500");
        ASSERT_EQ(Get(sale, sales, u"Balance"), std::to_string(balance));
        ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Share", u".004"}}), 0);
      }
      // A guest hears only when he asks that the customers are as they were.
      EXPECT_EQ(sums.count, file->IsRemote() ? 253 : 4);
    }
    sale.Set(HBSerialKey<9>(1));
    EXPECT_EQ(Get(sale, sales, u"AllShares"), "1");
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Sum", u"12"}}), 0);
    EXPECT_EQ(read(), "510 1510 1020 510");
    ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Bob"}}), 0);
    EXPECT_EQ(read(), "510 1506 24 12");
    DBRecordCursor customer(*file, customers.base, HBSerialKey<9>(ann));
    ASSERT_EQ(PutIn(customers, customer, transaction, {{u"City", u"Paris"}}), 0);
    EXPECT_EQ(Get(sale, sales, u"AllDue"), "1755");
    transaction.Abort();
    EXPECT_EQ(read(), "500 1500 1000 500");
    EXPECT_EQ(Get(sale, sales, u"AllShares"), "");
  }
}

// Whatever that is: other records, global values, definitions, variables, and which records the user may see.
TEST_F(DBSummaryTest, TotalsFollowAllThatIsCalculatedForThem) {
  orders = sales.base;
  AddFields({{u"Fee", kDataNumber, DBField::kGlobal},
             {u"Due", kDataNumber, DBField::kUnstored, 0, u"Sum + Length ( Customers::City ) + Fee"},
             {u"Later", kDataNumber, DBField::kUnstored, 0, u"Due + $$later"}});
  AddTotal(u"AllDue", u"Due");
  AddTotal(u"AllLater", u"Later");
  std::uint64_t const ann = Add(customers, {{u"Name", u"Ann"}, {u"City", u"Rome"}});
  std::uint64_t const bob = Add(customers, {{u"Name", u"Bob"}, {u"City", u"Bonn"}});
  for (char16_t const* const who : {u"Ann", u"Bob"}) Add(sales, {{u"Who", who}, {u"Sum", u"10"}});
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, sales.base, {}, DBAccess::kView, u"Length ( Customers::City ) < 9");
  set.SetTableAccess(customers.base,
                     DBPrivileges(*file, DBPrivileges::KDataEntry()).GetTableAccess(customers.base));
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Pia", u"x", HBSerialKey<7>(set.GetKey()));
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> pia;
  ASSERT_EQ(other.OpenFileUser(pia, engine.GetPath(), nullptr, {u"Pia", u"x"}), 0);
  DBRecordCursor const sale(*file, sales.alias, HBSerialKey<9>(1));
  DBRecordCursor const hers(*pia, sales.alias, HBSerialKey<9>(1));
  auto const expect = [&](std::string const& all, std::string const& ofHers) {
    EXPECT_EQ(Get(sale, sales, u"AllDue") + " " + Get(sale, sales, u"AllLater"), all);
    EXPECT_EQ(Get(hers, sales, u"AllDue"), ofHers);
  };
  expect("28 28", "28");
  Change(*pia, customers, ann, {{u"City", u"Paris"}});
  expect("29 29", "29");
  Change(*file, customers, bob, {{u"City", u"Amsterdam"}});
  expect("34 34", "15");
  Change(*file, sales, 1, {{u"Fee", u"1"}});
  expect("36 36", "15");
  DBData value;
  value.SetAsNumber(FixPt(2));
  ASSERT_TRUE(file->GetGlobalVars().SetVariableValue(u"$$later", value, true));
  expect("36 40", "15");
  {
    DBTransaction transaction;
    DBRecordCursor customer(*file, customers.base, HBSerialKey<9>(ann));
    ASSERT_EQ(PutIn(customers, customer, transaction, {{u"City", u""}}), 0);
    expect("31 35", "15");
  }
  expect("36 40", "15");
}

// Small numbers are not lost beside large ones that cancel each other.
TEST_F(DBSummaryTest, TotalsAreExactInAnyOrder) {
  std::vector<char16_t const*> sums = {u"100000000000000000000", u".01", u"-100000000000000000000"};
  std::sort(sums.begin(), sums.end());
  do {
    unistring const name = unistring(sums[0]) + sums[1];
    std::uint64_t const row = Add(customers, {{u"Name", name}});
    for (char16_t const* const sum : sums) Add(sales, {{u"Who", name}, {u"Sum", sum}});
    EXPECT_EQ(Read(customers, row, u"Total"), "0.01");
  } while (std::next_permutation(sums.begin(), sums.end()));
}

}  // namespace
}  // namespace Velmar
