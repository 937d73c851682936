#include <random>
#include <set>

#include "../files/Accounts.h"
#include "../files/Meanwhile.h"
#include "../guests/NotForGuests.h"
#include "../support/Sanitized.h"
#include "DBFilterCalc.h"
#include "DBFind.h"
#include "DBMetaTree.h"
#include "DBPrivileges.h"
#include "DBQuery.h"
#include "DBQueryProgramRunner.h"
#include "DBQuickFind.h"
#include "DBRelatedSet.h"
#include "DBRequestSet.h"
#include "DBSortSpec.h"
#include "DBTaskKind.h"
#include "JoinProgram.h"
#include "RelatedTables.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

using RowSet = std::set<std::uint64_t>;
using Criteria = std::vector<std::pair<char16_t const*, char16_t const*>>;

class DBRelatedFindTest : public RelatedTables {
protected:
  struct Record {
    std::vector<unistring> values;
  };

  void SetUp() override {
    RelatedTables::SetUp();
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    customers =
        AddTable(schema, u"Customers", {{u"Name", kDataText}, {u"City", kDataText}, {u"Limit", kDataNumber}});
    sales =
        AddTable(schema, u"Sales",
                 {{u"Who", kDataText}, {u"Sum", kDataNumber}, {u"Paid", kDataText}, {u"Id", kDataNumber}});
    items = AddTable(schema, u"Items", {{u"Sale", kDataNumber}, {u"What", kDataText}});
    Relate(schema, customers, sales, {{u"Name", u"Who"}});
    Relate(schema, sales, items, {{u"Id", u"Sale"}});
    ASSERT_EQ(schema.Commit(), 0);
  }

  void AddRecords(Table const& table, std::vector<char16_t const*> const& names,
                  std::vector<Record> const& records) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, table.base);
    for (Record const& record : records) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      for (std::size_t i = 0; i < names.size(); ++i)
        ASSERT_EQ(PutIn(table, cursor, transaction, {{names[i], record.values[i]}}), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }

  // Adds a request; fields are named with their table, as "Sales::Sum".
  void AddRequest(std::shared_ptr<DBRequestSet> const& requests, Criteria const& criteria,
                  bool omits = false) {
    DBTransaction transaction;
    DBRequestCursor request(requests);
    ASSERT_EQ(request.Create(transaction), 0);
    for (auto const& [name, text] : criteria) {
      DBFieldSpec spec;
      ASSERT_EQ(spec.Set(*file, name, requests->GetTableKey()), 0);
      DBField const field(file->GetTableProxy(spec.GetTableKey()).GetFieldCatalog(), spec.GetFieldKey());
      DBData value;
      static_cast<void>(value.SetAsText(unistring(text), file->GetLocale(), field.GetDataType()));
      ASSERT_EQ(request.PutData(transaction, value, spec, field), 0);
    }
    ASSERT_EQ(request.SetOmitState(transaction, omits), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  static RowSet ToRows(DBAbstractRidList& list) {
    RowSet rows;
    DBRidListIter iterator(list);
    for (HBSerialKey<9> row; iterator.NextRid(row);) rows.insert(row.GetValue());
    return rows;
  }
  RowSet Find(Table const& table, Criteria const& criteria, int expected = 0) {
    auto const requests = DBRequestSet::Create(*file, table.alias);
    AddRequest(requests, criteria);
    auto const found = DBResultSet::Create(*file, table.alias);
    EXPECT_EQ(found->Find(requests), expected);
    return ToRows(found->GetRowIdList());
  }

  // Whoever looks for a related record finds just those that show it. A field there has the numbers of the records.
  void ExpectToFindWhatLeads(Table const& from, Table const& to, unistring const& id) {
    std::uint64_t const count = file->GetTableProxy(to.alias).GetRowCount();
    std::vector<RowSet> leading(count + 1);
    for (DBRecordCursor record(*file, from.alias); record.GetNext();) {
      for (std::uint64_t const related : ToRows(DBRelatedSet::Create(record, to.alias)->GetRowIdList()))
        leading[related].insert(record.GetRowKey().GetValue());
    }
    for (std::uint64_t row = 1; row <= count; ++row) {
      unistring const wanted = u"=" + unistring::FromASCII(std::to_string(row));
      EXPECT_EQ(Find(from, {{id.c_str(), wanted.c_str()}}, leading[row].empty() ? 401 : 0), leading[row])
          << id.ToUTF8() << wanted.ToUTF8();
    }
  }

  // The same for two tables that are related in several ways, from both sides, by two users. `number` is such a field of the first; the
  // second one has it as Id.
  void ExpectToFindWhatLeads(Table const& from, Table const& to, unistring const& number,
                             std::vector<std::vector<Match>> const& relationships) {
    std::vector<std::pair<unistring, Table>> occurrences;
    {
      DBSchema schema(*file);
      ASSERT_EQ(schema.Open(), 0);
      for (auto const& matches : relationships) {
        unistring const name = u"Others" + unistring::FromASCII(std::to_string(occurrences.size()));
        occurrences.emplace_back(name, AddOccurrence(schema, to, name.c_str()));
        Relate(schema, from, occurrences.back().second, matches);
      }
      ASSERT_EQ(schema.Commit(), 0);
    }
    DBSession other;
    std::shared_ptr<DBFileUser> second = OpenSecond(other);
    for (int i = 0; i < 2; ++i, file.swap(second)) {
      for (auto const& [name, others] : occurrences) {
        ExpectToFindWhatLeads(from, others, name + u"::Id");
        ExpectToFindWhatLeads(others, from, number);
      }
    }
  }

  // What each customer has bought, made when it is asked for.
  void AddTotals() {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers, {{u"Total", kDataNumber, DBField::kUnstored, 0, u"Sum ( Sales::Sum )"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBSortSpec ByTotal() const {
    DBRecordCursor const customer(*file, customers.alias);
    DBSortSpec spec;
    spec.Add({DBSortSpec::Entry::kAscending, {customers.alias, FieldOf(customer, u"Total").GetKey()}});
    return spec;
  }

  void AddSales() {
    AddRecords(customers, {u"Name", u"City", u"Limit"},
               {{{u"Ann", u"Oslo", u"50"}},
                {{u"Bob", u"Oslo", u"500"}},
                {{u"Cid", u"Bergen", u"100"}},
                {{u"Dan", u"Oslo", u""}}});
    AddRecords(sales, {u"Who", u"Sum", u"Paid", u"Id"},
               {{{u"ann", u"150", u"yes", u"1"}},
                {{u"Ann", u"20", u"no", u"2"}},
                {{u"Bob", u"300", u"yes", u"3"}},
                {{u"Cid\rDan", u"400", u"yes", u"4"}}});
    AddRecords(items, {u"Sale", u"What"},
               {{{u"1", u"Apple"}}, {{u"2", u"Pear"}}, {{u"3", u"Pear"}}, {{u"4", u"Apple pie"}}});
  }
};

// A window shows the sum, and another one the find or the sort around it. Who closes the first one stops both.
TEST_F(DBRelatedFindTest, WhoeverStopsASumDoesNotMissItsRecord) {
  ASSERT_NO_FATAL_FAILURE(AddTotals());
  AddRecords(customers, {u"Name"}, {{{u"Ann"}}, {{u"Bob"}}, {{u"Cid"}}});
  std::vector<Record> const all(300, {{u"Ann\rBob\rCid", u"1"}});
  AddRecords(sales, {u"Who", u"Sum"}, all);
  struct : TaskHandler {
    bool Continue(Task& task) override {
      return task.GetKind() != kFollowingRelations || std::exchange(hasStopped, true);
    }
    bool hasStopped = false;
  } impatient;
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  Find(customers, {{u"Total", u"300"}}, kErrorCancelled);
  EXPECT_EQ(Find(customers, {{u"Total", u"300"}}), (RowSet{1, 2, 3}));
  auto const found = DBResultSet::Create(*file, customers.alias);
  impatient.hasStopped = false;
  EXPECT_EQ(found->Sort(ByTotal()), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
}

// It asks for the same related records as the formula by which that is sorted.
TEST_F(DBRelatedFindTest, WhatAWindowShowsOutlivesAListThatIsBeingSorted) {
  ASSERT_NO_FATAL_FAILURE(AddTotals());
  AddRecords(customers, {u"Name"}, {{{u"Ann"}}, {{u"Bob"}}, {{u"Cid"}}});
  AddRecords(sales, {u"Who", u"Sum"}, std::vector<Record>(300, {{u"Ann\rBob\rCid", u"1"}}));
  struct : TaskHandler {
    bool Continue(Task& task) override {
      if (task.GetKind() == kFollowingRelations && draw) std::exchange(draw, nullptr)();
      return true;
    }
    std::function<void()> draw;
  } window;
  std::vector<std::shared_ptr<DBRelatedSet>> shown;
  window.draw = [&] {
    for (int row = 1; row <= 3; ++row)
      shown.push_back(
          DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, HBSerialKey<9>(row)), sales.alias));
  };
  DBRecordCursor const last(*file, customers.alias, HBSerialKey<9>(3));
  auto found = DBResultSet::Create(*file, customers.alias);
  found->Exclude(last, 1);
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(found->Sort(ByTotal()), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  found.reset();
  ASSERT_EQ(shown.size(), 3u);
  for (auto const& related : shown) {
    EXPECT_TRUE(related->GetParent().GetRowSet()->IsMasterSet());
    EXPECT_EQ(related->GetRowCount(), 300);
  }
}

// Sales are sorted by the totals of their customers, which are made anew for the place of each that comes or goes. An application that shows
// how far that is lets its user do one more thing.
TEST_F(DBRelatedFindTest, SortedListsAreWholeWhateverHappensWhileTheyFollow) {
  ASSERT_NO_FATAL_FAILURE(AddTotals());
  std::vector<Record> people;
  std::vector<Record> sold;
  for (char16_t const* const name : {u"Ann", u"Ben", u"Cid", u"Dan", u"Eve", u"Fay"}) {
    people.push_back({{name}});
    sold.push_back({{name, unistring(1, static_cast<char16_t>(u'0' + people.size()))}});
  }
  AddRecords(customers, {u"Name"}, people);
  AddRecords(sales, {u"Who", u"Sum"}, sold);

  struct Work : TaskHandler {
    void Hear() {
      if (click && calls++ == at) std::exchange(click, nullptr)();
    }
    void Begin(Task&) override { Hear(); }
    void End(Task&) override { Hear(); }
    std::shared_ptr<DBResultSet> lists[2];
    DBTransaction own, others;
    std::function<void()> click;
    int calls = 0;
    int at = 0;
  };
  HBSerialKey<9> const third(3);
  auto const omitSecond = [&](Work& work) {
    for (auto const& list : work.lists)
      list->Exclude(DBRecordCursor(*file, sales.alias, HBSerialKey<9>(2)), 1);
  };
  struct {
    char const* name;
    std::function<void(Work&)> run;
  } const cases[] = {
      {"a deletion that is given up",
       [&](Work& work) {
         RowSet const before = ToRows(work.lists[1]->GetRowIdList());
         work.click = [&] { work.own.Abort(); };
         static_cast<void>(DBRecordCursor(*file, sales.alias, third).Delete(work.own));
         if (!work.click) {
           EXPECT_EQ(ToRows(work.lists[1]->GetRowIdList()), before);
         }
       }},
      {"a deletion while another one is omitted",
       [&](Work& work) {
         work.click = [&] { omitSecond(work); };
         static_cast<void>(DBRecordCursor(*file, sales.alias, third).Delete(work.own));
       }},
      {"a new one while another one is omitted",
       [&](Work& work) {
         work.click = [&] { omitSecond(work); };
         static_cast<void>(DBRecordCursor(*file, sales.alias).Create(work.own));
       }},
      {"a new one that is given up while others are saved",
       [&](Work& work) {
         DBRecordCursor made(work.lists[0]);
         ASSERT_EQ(made.Create(work.own), 0);
         ASSERT_EQ(DBRecordCursor(*file, sales.alias).Create(work.own), 0);
         DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(1));
         ASSERT_EQ(PutIn(customers, customer, work.others, {{u"City", u"Rome"}}), 0);
         work.click = [&] { EXPECT_EQ(work.others.Commit(), 0); };
         EXPECT_EQ(work.own.RemoveRow(made), 0);
         EXPECT_FALSE(DBRecordSet::Create(*file, sales.alias)->HasRow(made.GetRowKey()));
       }},
  };
  for (auto const& step : cases) {
    for (bool const isChosen : {false, true}) {
      bool isOver = false;
      for (int at = 0; !isOver; ++at) {
        SCOPED_TRACE(testing::Message() << step.name << ", chosen " << isChosen << ", at " << at);
        ASSERT_LT(at, 200);
        Work work;
        work.at = at;
        for (auto& list : work.lists) {
          list = DBResultSet::Create(*file, sales.alias);
          if (isChosen) list->Exclude(DBRecordCursor(*file, sales.alias, HBSerialKey<9>(6)), 1);
          ASSERT_EQ(list->Sort(ByTotal()), 0);
        }
        // The totals that are known by now are outdated.
        DBTransaction changes;
        DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(1));
        ASSERT_EQ(PutIn(customers, customer, changes, {{u"City", at % 2 == 0 ? u"Oslo" : u"Bergen"}}), 0);
        ASSERT_EQ(changes.Commit(), 0);
        Thread::CurrentThread()->SetTaskHandler(&work);
        step.run(work);
        isOver = work.click != nullptr;
        work.click = nullptr;
        Thread::CurrentThread()->SetTaskHandler(nullptr);
        for (auto const& list : work.lists) {
          std::multiset<std::uint64_t> walked;
          for (DBRecordCursor sale(list); sale.GetNext();) walked.insert(sale.GetRowKey().GetValue());
          RowSet const rows = ToRows(list->GetRowIdList());
          EXPECT_EQ(walked, (std::multiset<std::uint64_t>(rows.begin(), rows.end())));
        }
      }
    }
  }
}

// What an index would tell is read from the records then.
TEST_F(DBRelatedFindTest, WhoeverStopsAnIndexFindsAllTheSame) {
  AddSales();
  struct : TaskHandler {
    bool Continue(Task& task) override {
      hasStopped = hasStopped || task.GetKind() == kIndexing;
      return task.GetKind() != kIndexing;
    }
    bool hasStopped = false;
  } hasty;
  Thread::CurrentThread()->SetTaskHandler(&hasty);
  EXPECT_EQ(Find(customers, {{u"City", u"Bergen"}}), RowSet{3});
  EXPECT_EQ(Find(customers, {{u"Sales::Paid", u"no"}}), RowSet{1});
  EXPECT_TRUE(hasty.hasStopped);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
}

// Nobody can follow it to an end. What the others have says nothing of that.
TEST_F(DBRelatedFindTest, ARecordThatLeadsBackToItselfHidesNoOthers) {
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    Table const wholes = AddOccurrence(schema, items, u"Wholes");
    Relate(schema, items, wholes, {{u"What", u"Sale"}});
    AddTo(schema, items,
          {{u"Path", kDataText, DBField::kUnstored, 0, u"GetField ( \"Wholes::Path\" ) & \"/\" & Sale"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  AddRecords(items, {u"Sale", u"What"}, {{{u"3", u"3"}}, {{u"1", u"2"}}, {{u"2", u""}}});
  EXPECT_EQ(Find(items, {{u"Path", u"*2*"}}), (RowSet{2, 3}));
}

TEST_F(DBRelatedFindTest, FindsByWhatRelatedRecordsHave) {
  AddSales();
  EXPECT_EQ(Find(customers, {{u"City", u"Oslo"}, {u"Sales::Sum", u">100"}}), (RowSet{1, 2, 4}));
  EXPECT_EQ(Find(customers, {{u"Items::What", u"apple"}}), (RowSet{1, 3, 4}));
  EXPECT_EQ(Find(items, {{u"Customers::City", u"Bergen"}}), (RowSet{4}));
  // One order must satisfy both: Ann has paid one and bought pears with another.
  EXPECT_EQ(Find(customers, {{u"Sales::Paid", u"yes"}, {u"Items::What", u"pear"}}), (RowSet{2}));
  EXPECT_EQ(Find(customers, {{u"Sales::Sum", u">1000"}}, 401), RowSet{});

  auto const requests = DBRequestSet::Create(*file, customers.alias);
  AddRequest(requests, {{u"City", u"Oslo"}, {u"Sales::Sum", u">100"}});
  AddRequest(requests, {{u"Sales::Paid", u"no"}}, true);
  auto const found = DBResultSet::Create(*file, customers.alias);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{2, 4}));
}

// A portal that a global field filters: finds agree with what it shows, and so they do on its other side.
TEST_F(DBRelatedFindTest, GlobalMatchFieldsCountInFinds) {
  AddSales();
  AddRecords(items, {u"Sale", u"What"}, {{{u"2\r3", u"Fig"}}});
  Table shown;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddTo(schema, customers, {{u"Chosen", kDataText, DBField::kGlobal}});
    shown = AddOccurrence(schema, sales, u"Shown");
    Relate(schema, customers, shown, {{u"Name", u"Who"}, {u"Chosen", u"Paid"}});
    Relate(schema, shown, AddOccurrence(schema, items, u"Parts"), {{u"Id", u"Sale"}});
    Relate(schema, customers, AddOccurrence(schema, sales, u"Everyones"), {{u"Chosen", u"Paid"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  EXPECT_EQ(Find(customers, {{u"Everyones::Sum", u">10"}}, 401), RowSet{});
  DBSession other;
  std::shared_ptr<DBFileUser> second = OpenSecond(other);
  for (int i = 0; i < 2; ++i, file.swap(second)) {
    DBTransaction transaction;
    DBRecordCursor customer(*file, customers.base, HBSerialKey<9>(1));
    ASSERT_EQ(PutIn(customers, customer, transaction, {{u"Chosen", u"no"}}), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_EQ(Find(customers, {{u"Shown::Sum", u">10"}}), RowSet{1});
    EXPECT_EQ(Find(customers, {{u"Shown::Sum", u">100"}}, 401), RowSet{});
    EXPECT_EQ(Find(customers, {{u"Parts::What", u"Fig"}}), RowSet{1});
    EXPECT_EQ(Find(customers, {{u"Everyones::Sum", u"20"}}), (RowSet{1, 2, 3, 4}));
    EXPECT_EQ(Find(customers, {{u"Everyones::Sum", u">100"}}, 401), RowSet{});
    DBRecordCursor const paid(*file, shown.alias, HBSerialKey<9>(1));
    EXPECT_EQ(DBRelatedSet::Create(paid, customers.alias)->GetRowCount(), 1);
    EXPECT_EQ(Find(shown, {{u"Customers::Name", u"Ann"}}), (RowSet{1, 2}));
  }
}

// A record without a value differs from all others for them, but not for itself.
TEST_F(DBRelatedFindTest, FindsThoseToWhichADifferentRecordIsRelated) {
  std::vector<Record> people;
  std::vector<Record> sold;
  for (char16_t const* const name : {u"", u"a", u"b\rA", u"c"}) {
    for (char16_t const* const number : {u"", u"1", u"none"}) {
      unistring const id = unistring::FromASCII(std::to_string(people.size() + 1));
      people.push_back({{name, id, number}});
      sold.push_back({{name, id, number}});
    }
  }
  AddRecords(customers, {u"Name", u"City", u"Limit"}, people);
  AddRecords(sales, {u"Who", u"Id", u"Sum"}, sold);
  constexpr DBJoinPred::Type kDiffer = DBJoinPred::kJoinNotEqual;
  ExpectToFindWhatLeads(customers, sales, u"Customers::City",
                        {{{u"Name", u"Who", kDiffer}},
                         {{u"Limit", u"Sum", kDiffer}},
                         {{u"Limit", u"Sum"}, {u"Name", u"Who", kDiffer}},
                         {{u"Name", u"Who", kDiffer}, {u"Limit", u"Sum", kDiffer}}});
}

// As a number 1 is the same as "1 pcs", and as a text it isn't.
TEST_F(DBRelatedFindTest, FindsNobodyByWhatOnlyBeginsWithHisNumber) {
  std::vector<Record> people;
  std::vector<Record> sold;
  for (char16_t const* const number : {u"", u"1", u"2", u"17"}) people.push_back({{number}});
  for (char16_t const* const text : {u"", u"1", u"1 pcs", u"2\r1 pcs", u"A-17", u"17\r2", u"0017", u"none"})
    sold.push_back({{text, unistring::FromASCII(std::to_string(sold.size() + 1))}});
  AddRecords(customers, {u"Limit"}, people);
  AddRecords(sales, {u"Paid", u"Id"}, sold);
  Table tally;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    tally = AddOccurrence(schema, sales, u"Tally");
    Relate(schema, customers, tally, {{u"Limit", u"Paid"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  ExpectToFindWhatLeads(customers, tally, u"Tally::Id");
}

// 0017 leads to 17, and a day to its midnight: from there an index of the other type knows only one form of them.
TEST_F(DBRelatedFindTest, FindsByFieldsOfOtherTypesWhatTheyLeadTo) {
  constexpr DBJoinPred::Type kLess = DBJoinPred::kJoinLessThan;
  constexpr DBJoinPred::Type kFrom = DBJoinPred::kJoinGreaterOrEqual;
  constexpr DBJoinPred::Type kDiffer = DBJoinPred::kJoinNotEqual;
  Table entries;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    entries = AddTable(schema, u"Entries",
                       {{u"Id", kDataNumber},
                        {u"Text", kDataText},
                        {u"Number", kDataNumber},
                        {u"Day", kDataDate},
                        {u"Moment", kDataTimeStamp}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  AddRecords(entries, {u"Id", u"Text", u"Number", u"Day", u"Moment"},
             {{{u"1", u"17", u"17", u"5/7/2026", u"5/7/2026 0:00"}},
              {{u"2", u"0017", u"2", u"5/8/2026", u"5/7/2026 10:00"}},
              {{u"3", u"2\r17.0", u"", u"5/7/2026", u"5/8/2026 0:00"}},
              {{u"4", u"05/07/2026", u"17", u"", u"5/9/2026 0:00"}},
              {{u"5", u"", u"5", u"5/9/2026", u""}}});
  ExpectToFindWhatLeads(entries, entries, u"Entries::Id",
                        {{{u"Text", u"Number"}},
                         {{u"Text", u"Day"}},
                         {{u"Day", u"Moment"}},
                         {{u"Text", u"Number", kLess}},
                         {{u"Text", u"Number", kDiffer}},
                         {{u"Day", u"Moment", kFrom}},
                         {{u"Text", u"Number"}, {u"Day", u"Moment", kLess}},
                         {{u"Day", u"Moment", kFrom}, {u"Day", u"Moment", kDiffer}}});
}

// Their keys are cut in an index, and the texts themselves compared.
TEST_F(DBRelatedFindTest, LongTextsOfTwoLanguagesLeadWhereTheyAreTheSame) {
  orders = sales.base;
  ChangeField(u"Who", [](DBField& who) { who.SetIndexLanguage(Locale::kGerman); });
  unistring const path(130, u'x');
  AddRecords(customers, {u"Name"}, {{{path + u"\u00FC"}}, {{path + u"U\u0308"}}, {{path + u"u"}}});
  AddRecords(sales, {u"Who", u"Sum"}, {{{path + u"u\u0308", u"1"}}, {{path + u"U", u"2"}}});
  EXPECT_EQ(Find(customers, {{u"Sales::Sum", u"1"}}), (RowSet{1, 2}));
  EXPECT_EQ(Find(customers, {{u"Sales::Sum", u"2"}}), RowSet{3});
}

// The paths of a folder begin alike, and so an index has one key for all of them.
TEST_F(DBRelatedFindTest, LongTextsAreLookedForTogether) {
  constexpr int kRecords = 10'001;  // so many are read with progress
  constexpr int kPaths = 7;
  Table both;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    both = AddOccurrence(schema, sales, u"Both");
    Relate(schema, customers, both, {{u"Name", u"Who"}, {u"City", u"Paid"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  auto const makePath = [](char16_t letter, int number) {
    return unistring(250, letter) + unistring::FromASCII(std::to_string(number));
  };
  std::vector<Record> folders;
  std::vector<Record> files;
  for (int i = 0; i < kPaths; ++i) folders.push_back({{makePath(u'x', i), i % 2 ? u"Rome" : u"Oslo"}});
  for (int i = 0; i < kRecords; ++i) files.push_back({{makePath(u'X', i), i % 3 ? u"Oslo" : u"Rome"}});
  AddRecords(customers, {u"Name", u"City"}, folders);
  AddRecords(sales, {u"Who", u"Paid"}, files);
  struct : TaskHandler {
    void Reset(Task&) override { ++count; }
    int count = 0;
  } window;
  Thread::CurrentThread()->SetTaskHandler(&window);
  EXPECT_EQ(Find(sales, {{u"Customers::City", u"*"}}), (RowSet{1, 2, 3, 4, 5, 6, 7}));
  EXPECT_EQ(Find(both, {{u"Customers::City", u"*"}}), (RowSet{3, 4, 5}));
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_LT(window.count, kPaths);
}

TEST_F(DBRelatedFindTest, RequestsWorkFromTheFirstToTheLast) {
  AddSales();
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  auto const found = DBResultSet::Create(*file, customers.alias);
  EXPECT_EQ(found->Find(requests), 400);
  EXPECT_EQ(found->GetRowCount(), 4);  // as it was
  AddRequest(requests, {{u"City", u"Oslo"}});
  AddRequest(requests, {{u"Name", u"Ann"}}, true);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{2, 4}));
  AddRequest(requests, {{u"Limit", u"50"}});
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{1, 2, 4}));

  auto const narrower = DBRequestSet::Create(*file, customers.alias);
  AddRequest(narrower, {{u"Limit", u"="}}, true);
  EXPECT_EQ(found->Constrain(narrower), 0);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{1, 2}));
  auto const more = DBRequestSet::Create(*file, customers.alias);
  AddRequest(more, {{u"City", u"Bergen"}});
  DBSortSpec byName;
  byName.Add({DBSortSpec::Entry::kDescending,
              DBFieldSpec(customers.alias,
                          FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Name"))});
  ASSERT_EQ(found->Sort(byName), 0);
  EXPECT_EQ(found->Extend(more), 0);
  std::vector<std::uint64_t> rows;
  for (DBRecordCursor row(found); row.GetNext();) rows.push_back(row.GetRowKey().GetValue());
  EXPECT_EQ(rows, (std::vector<std::uint64_t>{3, 2, 1}));  // still in its order
  auto const none = DBRequestSet::Create(*file, customers.alias);
  AddRequest(none, {{u"City", u"Rome"}});
  EXPECT_EQ(found->Extend(none), 401);
  EXPECT_EQ(found->GetRowCount(), 3);
  EXPECT_EQ(found->Constrain(none), 401);
  EXPECT_EQ(found->GetRowCount(), 0);

  // Requests come back when their transaction is given up.
  DBRequestCursor request(requests);
  {
    DBTransaction transaction;
    EXPECT_EQ(request.DeleteAll(transaction), 0);
    EXPECT_EQ(requests->GetRowCount(), 0);
  }
  EXPECT_EQ(requests->GetRowCount(), 3);
  auto const copy = DBRequestSet::Create(*file, customers.alias);
  copy->Copy(*requests);
  EXPECT_EQ(found->Find(copy), 0);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{1, 2, 4}));
}

// A found set takes requests that were made for another occurrence of its table.
TEST_F(DBRelatedFindTest, RequestsOfAnotherOccurrence) {
  AddSales();
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  DBTableAlias other(schema.GetTableAliasCatalog(), KUnknown);
  ASSERT_EQ(other.Create(), 0);
  ASSERT_EQ(other.SetName(u"Others"), 0);
  other.SetBaseTableKey(customers.base);
  ASSERT_EQ(other.Commit(), 0);
  HBSerialKey<5> const others(other.GetKey());
  ASSERT_EQ(schema.Commit(), 0);
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  AddRequest(requests, {{u"City", u"Oslo"}, {u"Sales::Sum", u">200"}});
  auto const found = DBResultSet::Create(*file, others);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{2, 4}));
  // What is found in another table has numbers that records of this one have, too.
  auto const paid = DBRequestSet::Create(*file, sales.alias);
  AddRequest(paid, {{u"Paid", u"yes"}});
  DBFind find(*file, sales.alias);
  ASSERT_EQ(find.Parse(paid), 0);
  EXPECT_EQ(found->Find(find), kErrorNoRelationship);
  EXPECT_EQ(ToRows(found->GetRowIdList()), (RowSet{2, 4}));
}

// Others delete a field by which some are omitted, and somebody asks once more for what he has found.
TEST_F(DBRelatedFindTest, FindsByAllOfItsRequestsOrNone) {
  AddSales();
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  AddRequest(requests, {{u"City", u"Oslo"}});
  AddRequest(requests, {{u"Limit", u"50"}}, true);
  DBFind find(*file, customers.alias);
  ASSERT_EQ(find.Parse(requests), 0);
  DBTempRidList found(*file);
  EXPECT_EQ(find.Find(found), 0);
  EXPECT_EQ(ToRows(found), (RowSet{2, 4}));
  DBSession others;
  std::shared_ptr<DBFileUser> user = OpenSecond(others);
  {
    DBSchema schema(*user);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(customers.base);
    ASSERT_EQ(fields.Open(), 0);
    ASSERT_EQ(DBField(fields, FieldKey(fields, u"Limit")).Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTempRidList more(*file);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(find.Find(found), kErrorBadCriterion);
    EXPECT_EQ(find.Constrain(more, more), kErrorBadCriterion);
    EXPECT_EQ(find.Extend(more, more), kErrorBadCriterion);
  }
  find.Clear();
  EXPECT_EQ(find.Find(found), kErrorNoRequest);
}

// The last find once more, from a window that shows its table as another occurrence.
TEST_F(DBRelatedFindTest, CopiedRequestsAskForTheFieldsOfTheirOwnOccurrence) {
  AddSales();
  Table others;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    others = AddOccurrence(schema, customers, u"Others");
    Relate(schema, customers, others, {{u"City", u"City"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  AddRequest(requests, {{u"Name", u"Bob"}, {u"Others::Name", u"Ann"}});
  auto const copy = DBRequestSet::Create(*file, others.alias);
  auto const single = DBRequestSet::Create(*file, others.alias);
  auto const loaded = DBRequestSet::Create(*file, others.alias);
  copy->Copy(*requests);
  HBTempPosition shelf(file->GetTempFile());
  requests->SaveSet(shelf, HBKey<5>(0x01));
  loaded->LoadSet(shelf, HBKey<5>(0x01), false);
  DBTransaction transaction;
  DBRequestCursor source(requests);
  ASSERT_TRUE(source.GetNext());
  ASSERT_EQ(DBRequestCursor(single).Create(transaction, &source), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  for (auto const& [set, table] :
       {std::pair(requests, customers), {copy, others}, {single, others}, {loaded, others}}) {
    auto const found = DBResultSet::Create(*file, table.alias);
    EXPECT_EQ(found->Find(set), 0);
    EXPECT_EQ(ToRows(found->GetRowIdList()), RowSet{2});
  }
}

TEST_F(DBRelatedFindTest, QuickFindsLookForEachWordEverywhere) {
  AddSales();
  AddRecords(customers, {u"Name", u"City", u"Limit"}, {{{u"New York", u"*oslo* a<b", u"7"}}});
  auto const quick = [&](char16_t const* text) {
    DBQuickFind find(*file, file->GetLocale(), customers.alias);
    for (char16_t const* const name : {u"Name", u"City", u"Limit"}) {
      DBFieldSpec spec;
      EXPECT_EQ(spec.Set(*file, name, customers.alias), 0);
      find.AddFieldSpec(spec);
    }
    EXPECT_EQ(find.ParseString(text), 0);
    auto const found = DBResultSet::Create(*file, customers.alias);
    DBError const error = found->Find(find);
    EXPECT_EQ(error, found->GetRowCount() == 0 ? 401 : 0);
    return ToRows(found->GetRowIdList());
  };
  EXPECT_EQ(quick(u"oslo"), (RowSet{1, 2, 4, 5}));
  EXPECT_EQ(quick(u" oslo  500 "), (RowSet{2}));
  EXPECT_EQ(quick(u"*oslo*"), (RowSet{5}));
  EXPECT_EQ(quick(u"a<b"), (RowSet{5}));
  EXPECT_EQ(quick(u"\"new york\""), (RowSet{5}));
  EXPECT_EQ(quick(u"\"new york"), (RowSet{5}));
  EXPECT_EQ(quick(u"\""), RowSet{});
  EXPECT_EQ(quick(u"oslo rome"), RowSet{});

  // Without the file nobody knows whether it has any.
  auto const found = DBResultSet::Create(*file, customers.alias);
  DBQuickFind late(*file, file->GetLocale(), customers.alias);
  late.AddFieldSpec(DBFieldSpec(customers.alias, HBSerialKey<5>(1)));
  file->Disconnect({}, false);
  EXPECT_EQ(late.ParseString(u"oslo"), 0);
  EXPECT_EQ(found->Find(late), 100);
}

// What this user has changed counts, though no index has it yet.
TEST_F(DBRelatedFindTest, FindsWhatIsNotCommittedYet) {
  AddSales();
  EXPECT_EQ(Find(customers, {{u"City", u"Bergen"}}), (RowSet{3}));
  DBTransaction transaction;
  DBRecordCursor cursor(*file, customers.base, HBSerialKey<9>(1));
  ASSERT_EQ(PutIn(customers, cursor, transaction, {{u"City", u"Bergen"}}), 0);
  cursor.Set(HBSerialKey<9>(3));
  ASSERT_EQ(PutIn(customers, cursor, transaction, {{u"Name", u"Bob"}}), 0);
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(PutIn(customers, cursor, transaction, {{u"City", u"Bergen"}}), 0);
  EXPECT_EQ(Find(customers, {{u"City", u"Bergen"}}), (RowSet{1, 3, 5}));
  EXPECT_EQ(Find(customers, {{u"Sales::Sum", u"300"}}), (RowSet{2, 3}));
}

TEST_F(DBRelatedFindTest, RelatedSetsFollowWhatTheyDependOn) {
  AddSales();
  DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(1));
  DBError error;
  auto const set = DBRelatedSet::Create(customer, sales.alias, 0, &error);
  ASSERT_EQ(error, 0);
  EXPECT_EQ(ToRows(set->GetRowIdList()), (RowSet{1, 2}));
  EXPECT_EQ(ToRows(DBRelatedSet::Create(customer, items.alias)->GetRowIdList()), (RowSet{1, 2}));
  EXPECT_EQ(DBRelatedSet::Create(customer, sales.alias), set);
  AddRecords(sales, {u"Who"}, {{{u"Ann"}}});
  EXPECT_EQ(ToRows(DBRelatedSet::Create(customer, sales.alias)->GetRowIdList()), (RowSet{1, 2, 5}));
  customer.Set(HBSerialKey<9>(4));
  EXPECT_EQ(ToRows(DBRelatedSet::Create(customer, sales.alias)->GetRowIdList()), (RowSet{4}));
  DBRelatedSet::Create(customer, orders, 0, &error);
  EXPECT_EQ(error, 103);
}

// A portal may have an order and a filter of its own, which compares both records.
TEST_F(DBRelatedFindTest, RelatedSetsMayBeSortedAndFiltered) {
  AddSales();
  DBRecordCursor customer(*file, customers.alias, HBSerialKey<9>(1));
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(sales.alias, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Sum"))});
  DBError error;
  auto const sorted = DBRelatedSet::Create(customer, sales.alias, &order, nullptr, 0, &error);
  ASSERT_EQ(error, 0);
  EXPECT_TRUE(sorted->IsCustomSortOrder());
  DBRecordCursor sale(sorted);
  ASSERT_TRUE(sale.GetNext());
  EXPECT_EQ(sale.GetRowKey().GetValue(), 2u);
  EXPECT_NE(sorted, DBRelatedSet::Create(customer, sales.alias));

  // It may have been written for either side.
  for (HBSerialKey<5> const& context : {sales.alias, customers.alias}) {
    HBPosition place(file->GetTempFile(), KNull);
    ASSERT_EQ(DBCalcFormula::Set(place, HBKey<2>(0x77), Text(unistring(u"Sales::Sum > Customers::Limit")),
                                 context, &file->GetTableAliasCatalog(), file->GetLocale(), 0),
              0);
    DBFilterCalc const filter(*file, place, HBKey<2>(0x77));
    auto const count = [&](std::uint64_t row) {
      customer.Set(HBSerialKey<9>(row));
      return DBRelatedSet::Create(customer, sales.alias, nullptr, &filter)->GetRowCount();
    };
    EXPECT_EQ(count(1), 1);
    EXPECT_EQ(count(2), 0);
    EXPECT_EQ(count(3), 1);
    DBTransaction transaction;
    customer.Set(HBSerialKey<9>(1));
    ASSERT_EQ(PutIn(customers, customer, transaction, {{u"Limit", u"10"}}), 0);
    EXPECT_EQ(count(1), 2);
  }
}

// What somebody looks for leads to records as a value would, and follows what he types.
TEST_F(DBRelatedFindTest, RequestsHaveRelatedRecords) {
  AddSales();
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  AddRequest(requests, {{u"Name", u"ann"}});
  DBRequestCursor request(requests, HBSerialKey<9>(1));
  auto const related = [&](Table const& table) {
    std::unique_ptr<DBCursor> records;
    EXPECT_EQ(request.GetRelated(table.alias, records), 0);
    return ToRows(records->GetRowSet()->GetRowIdList());
  };
  EXPECT_EQ(related(sales), (RowSet{1, 2}));
  EXPECT_EQ(related(items), (RowSet{1, 2}));
  std::uint64_t const before = request.GetModCount();
  {
    DBTransaction transaction;
    DBFieldSpec name;
    ASSERT_EQ(name.Set(*file, u"Name", customers.alias), 0);
    DBField const field(file->GetTableProxy(customers.alias).GetFieldCatalog(), name.GetFieldKey());
    DBData value;
    static_cast<void>(value.SetAsText(u"Bob", file->GetLocale()));
    ASSERT_EQ(request.PutData(transaction, value, name, field), 0);
    EXPECT_GT(request.GetModCount(), before);
    EXPECT_EQ(related(sales), (RowSet{3}));
  }
  EXPECT_EQ(related(sales), (RowSet{1, 2}));
  EXPECT_FALSE(DBRelatedSet::Create(request, sales.alias)->CanCreateRelated());
}

// Every kind of comparison gives what nested loops over all records give, also of texts that differ behind what an index
// has of them.
TEST_F(DBRelatedFindTest, JoinsAreThoseOfNestedLoops) {
  std::mt19937 random(5);
  auto const makeNumber = [&] { return unistring::FromASCII(std::to_string(10 + random() % 20)); };
  int tables = 0;
  for (unistring const& beginning : {unistring(), unistring(150, u'x')}) {
    DBDataType const kind = beginning.empty() ? kDataNumber : kDataText;
    std::vector<Record> left;
    std::vector<Record> right;
    for (int i = 0; i < 40; ++i) left.push_back({{u"c", beginning + makeNumber()}});
    for (int i = 0; i < 60; ++i) right.push_back({{i % 3 ? u"x" : u"y", beginning + makeNumber()}});
    for (int type = 0; type <= static_cast<int>(DBJoinPred::kJoinGreaterOrEqual); ++type) {
      DBSchema schema(*file);
      ASSERT_EQ(schema.Open(), 0);
      unistring const number = unistring::FromASCII(std::to_string(++tables));
      customers = AddTable(schema, (u"L" + number).c_str(), {{u"Name", kDataText}, {u"Limit", kind}});
      sales = AddTable(schema, (u"R" + number).c_str(), {{u"Who", kDataText}, {u"Sum", kind}});
      Relate(schema, customers, sales, {{u"Limit", u"Sum", static_cast<DBJoinPred::Type>(type)}});
      ASSERT_EQ(schema.Commit(), 0);
      AddRecords(customers, {u"Name", u"Limit"}, left);
      AddRecords(sales, {u"Who", u"Sum"}, right);
      RowSet expected;
      for (std::size_t l = 0; l < left.size(); ++l) {
        for (Record const& other : right) {
          unistring const& a = left[l].values[1];
          unistring const& b = other.values[1];
          bool const related[] = {a == b, a != b, a<b, a <= b, a> b, a >= b};
          if (other.values[0] == u"y" && b < beginning + u"18" && related[type]) expected.insert(l + 1);
        }
      }
      unistring const table = u"R" + number;
      unistring const least = u"<" + beginning + u"18";
      EXPECT_EQ(
          Find(customers, {{(table + u"::Who").c_str(), u"y"}, {(table + u"::Sum").c_str(), least.c_str()}},
               expected.empty() ? 401 : 0),
          expected)
          << type;
    }
  }
}

// All records of a set lead to what each of them leads to.
TEST_F(DBRelatedFindTest, SetsLeadToSets) {
  AddSales();
  auto const from = DBResultSet::Create(*file, customers.alias, KNull, false);
  RowSet expected;
  for (std::uint64_t const row : {1, 4}) {
    from->GetRowIdList().Add(HBSerialKey<9>(row));
    RowSet const related =
        ToRows(DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, HBSerialKey<9>(row)), items.alias)
                   ->GetRowIdList());
    expected.insert(related.begin(), related.end());
  }
  auto const to = DBResultSet::Create(*file, items.alias);
  DBRecordCursor const cursor(from);
  EXPECT_EQ(DBQuery::FullJoin(cursor, to), 0);
  EXPECT_EQ(ToRows(to->GetRowIdList()), expected);
  EXPECT_FALSE(expected.empty());
  EXPECT_EQ(DBQuery::FullJoin(cursor, DBResultSet::Create(*file, orders)), 103);
  EXPECT_FALSE(DBQuery::HasRepeatingMatchFields(cursor, items.alias));
}

// For one record and for many at once.
TEST_F(DBRelatedFindTest, SeveralMatchFieldsLeadToWhatHasThemAll) {
  Table tables[2];
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    for (Table& table : tables) {
      table = AddTable(schema, &table == tables ? u"Wanted" : u"Offered",
                       {{u"Kind", kDataNumber}, {u"Colours", kDataText}});
    }
    Relate(schema, tables[0], tables[1], {{u"Kind", u"Kind"}, {u"Colours", u"Colours"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  constexpr int kRows = 120;
  std::mt19937 random(5);
  std::pair<int, std::set<int>> values[2][kRows];
  for (int side = 0; side < 2; ++side) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, tables[side].base);
    for (auto& [kind, colours] : values[side]) {
      kind = static_cast<int>(random() % 30);
      unistring text;
      for (unsigned count = random() % 8 == 0 ? 2 : 1; count > 0; --count) {
        int const colour = *colours.insert(static_cast<int>(random() % 5)).first;
        text += (text.empty() ? u"" : u"\r") + unistring::FromASCII("colour " + std::to_string(colour));
      }
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(PutIn(tables[side], cursor, transaction,
                      {{u"Kind", unistring::FromASCII(std::to_string(kind))}, {u"Colours", text}}),
                0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  RowSet all;
  for (std::uint64_t row = 1; row <= kRows; ++row) {
    RowSet expected;
    auto const& [kind, colours] = values[0][row - 1];
    for (std::uint64_t other = 1; other <= kRows; ++other) {
      auto const& [itsKind, itsColours] = values[1][other - 1];
      bool const isAlike = std::any_of(colours.begin(), colours.end(),
                                       [&known = itsColours](int colour) { return known.contains(colour); });
      if (kind == itsKind && isAlike) expected.insert(other);
    }
    DBRecordCursor const record(*file, tables[0].alias, HBSerialKey<9>(row));
    EXPECT_EQ(ToRows(DBRelatedSet::Create(record, tables[1].alias)->GetRowIdList()), expected) << row;
    all.insert(expected.begin(), expected.end());
  }
  auto const offered = DBResultSet::Create(*file, tables[1].alias);
  EXPECT_EQ(DBQuery::FullJoin(DBRecordCursor(DBResultSet::Create(*file, tables[0].alias)), offered), 0);
  EXPECT_EQ(ToRows(offered->GetRowIdList()), all);
}

// The two halves of a join, as instructions, give what the relationship gives.
TEST_F(DBRelatedFindTest, ProgramsJoinInTwoHalves) {
  AddSales();
  DBQueryProgramRunner runner(*file);
  EXPECT_EQ(runner.Execute(&session), -1);
  auto const join = [&](Table const& from, Table const& to, RowSet const& given) {
    JoinProgram join(runner, *file, from.alias, to.alias, DBQueryProgram::kJoinProjectionOp);
    {
      DBRidList rows(join.program.GetRoot(), join.source);
      for (std::uint64_t const row : given) rows.Add(HBSerialKey<9>(row));
    }
    EXPECT_EQ(runner.Execute(&session), 0);
    DBRidList rows(join.program.GetRoot(), join.found);
    return ToRows(rows);
  };
  EXPECT_EQ(join(customers, sales, {1, 4}), (RowSet{1, 2, 4}));
  EXPECT_EQ(join(sales, customers, {4}), (RowSet{3, 4}));
  EXPECT_EQ(join(sales, items, {1, 4}), (RowSet{1, 4}));
  EXPECT_EQ(join(sales, customers, {}), RowSet{});

  // What fails ends the program, and what came before it stays.
  DBProgramPosition& program = runner.GetProgram();
  HBPosition instruction;
  HBSerialKey<5> number;
  program.GetRoot().Put(KDownload, nullptr, 0);
  program.CreateNextInstruction(DBQueryProgram::kDeleteNodeOp, instruction, number);
  instruction.Put(KDest, KDownload);
  program.CreateNextInstruction(99, instruction, number);
  program.CreateNextInstruction(DBQueryProgram::kDeleteNodeOp, instruction, number);
  instruction.Put(KDest, KUpload);
  program.GetRoot().PutNodeIfMissing(KUpload);
  EXPECT_EQ(runner.Execute(&session), -1);
  EXPECT_FALSE(program.GetRoot().NodeExists(KDownload));
  EXPECT_TRUE(program.GetRoot().NodeExists(KUpload));
}

TEST_F(DBRelatedFindTest, CanBeCancelled) {
  AddSales();
  TaskHandler stopped;
  stopped.SetTerminated(true);
  Thread::CurrentThread()->SetTaskHandler(&stopped);
  Find(customers, {{u"City", u"Oslo"}}, 1);
  Find(customers, {{u"City", u"a...z"}}, 1);
  Find(customers, {{u"City", u"O*l"}}, 1);
  Find(customers, {{u"Sales::Sum", u">100"}}, 1);
  EXPECT_EQ(Find(customers, {{u"City", u"=Oslo"}, {u"Sales::Sum", u"=20"}}, 1), RowSet{});  // both count
  auto const others = DBRequestSet::Create(*file, customers.alias);
  AddRequest(others, {{u"City", u"=Oslo"}}, true);
  auto const found = DBResultSet::Create(*file, customers.alias);
  EXPECT_EQ(found->Find(others), 1);
  EXPECT_EQ(found->GetRowCount(), 0);  // least of all those that were to be omitted
  found->IncludeAll(false);
  EXPECT_EQ(found->Constrain(others), 1);
  EXPECT_EQ(found->GetRowCount(), 4) << "nobody knows which of them are left";
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(Find(customers, {{u"City", u"O*l*"}}), (RowSet{1, 2, 4}));
}

// What is lost seems to have neither records nor relationships, and whoever has to wait for it to want no more.
TEST_F(DBRelatedFindTest, TellsThatTheFileIsLost) {
  NOT_FOR_GUESTS("They have the records elsewhere.");
  AddSales();
  struct : TaskHandler {
    bool Continue(Task&) override {
      file->ForceClose(kErrorReadWrite);
      return false;
    }
    HBFile* file = nullptr;
  } loses;
  loses.file = file->GetMainFile();
  DBRecordCursor const cursor(*file, customers.alias);
  Thread::CurrentThread()->SetTaskHandler(&loses);
  Find(customers, {{u"City", u"O*l"}}, kErrorFileClosed);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(DBQuery::FullJoin(cursor, DBResultSet::Create(*file, orders)), kErrorFileClosed);
}

// What a user may not see he neither finds, nor does it lead him to anything else.
TEST_F(DBRelatedFindTest, HiddenRecordsStayHidden) {
  AddSales();
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Readers"), 0);
  DBAccess all;
  all.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  all.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  set.SetTableAccess(customers.base, all);
  set.SetFieldAccess(customers.base,
                     FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Limit"),
                     DBAccessLevel::kNone);
  DBAccess some(all);
  some.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  set.SetTableAccess(sales.base, some);
  DBAccess none(all);
  none.SetRowAccessLevel(DBAccess::kView, DBAccess::kNoRows);
  set.SetTableAccess(items.base, none);
  ASSERT_EQ(set.SetCalculation(sales.base, DBAccess::kView, sales.alias, Text(u"Paid = \"yes\""), Locale()),
            0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"x", set.GetKey());
  DBSession other;
  std::shared_ptr<DBFileUser> reader;
  ASSERT_EQ(other.OpenFileUser(reader, engine.GetPath(), nullptr, {u"Eve", u"x"}), 0);

  EXPECT_EQ(Find(sales, {{u"Who", u"!"}}), (RowSet{1, 2}));
  {  // nor do those that their user has just deleted
    DBTransaction changes;
    ASSERT_EQ(DBRecordCursor(*file, sales.alias, HBSerialKey<9>(2)).Delete(changes), 0);
    EXPECT_EQ(Find(sales, {{u"Who", u"!"}}, 401), RowSet{});
    changes.Abort();
  }
  std::swap(file, reader);
  EXPECT_EQ(Find(sales, {{u"Who", u"!"}}, 401), RowSet{});
  EXPECT_EQ(Find(sales, {{u"Who", u"ann"}}), (RowSet{1}));
  EXPECT_EQ(Find(customers, {{u"Sales::Sum", u"<100"}}, 401), RowSet{});
  EXPECT_EQ(Find(customers, {{u"Sales::Sum", u">100"}}), (RowSet{1, 2, 3, 4}));
  // Not even how many there are where he sees none at all.
  DBRecordCursor const ann(*file, customers.alias, HBSerialKey<9>(1));
  EXPECT_EQ(DBRelatedSet::Create(ann, sales.alias)->GetRowCount(), 1);
  EXPECT_EQ(DBRelatedSet::Create(ann, items.alias)->GetRowCount(), 0);
  DBRequestCursor request(DBRequestSet::Create(*file, customers.alias));
  DBTransaction transaction;
  ASSERT_EQ(request.Create(transaction), 0);
  DBFieldSpec limit(customers.alias,
                    FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Limit"));
  DBField const field(file->GetTableProxy(customers.base).GetFieldCatalog(), limit.GetFieldKey());
  DBData value;
  static_cast<void>(value.SetAsText(u"50", file->GetLocale(), kDataNumber));
  EXPECT_EQ(request.PutData(transaction, value, limit, field), 201);
  // An index does not tell either.
  DBFinder finder(limit, DBFinder::kIndexMatch);
  finder.SetBeginKey(DBFixPtKey(50, false));
  DBTempRidList found(*file);
  Task task(137, Task::kCancellable, 0, 0);
  DBRidList& records = file->GetTableProxy(customers.base).GetMasterRecList();
  EXPECT_EQ(finder.Find(*file, found, records, task), 0);
  EXPECT_TRUE(found.IsClear());
  std::swap(file, reader);
}

// A session may not have heard yet that a match field has another language, and its index other keys.
TEST_F(DBRelatedFindTest, RelatesByFieldsThatOthersHaveChanged) {
  AddRecords(customers, {u"Name"}, {{{u"\u00D6rn"}}});
  AddRecords(sales, {u"Who"}, {{{u"\u00D6rn"}}, {{u"Bob"}}, {{u"\u00F6rn"}}});
  ASSERT_EQ(file->SetShareable(true), 0);
  auto const countRelated = [&] {
    return DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, HBSerialKey<9>(1)), sales.alias, 0)
        ->GetRowCount();
  };
  auto const parse = [&] {
    DBQuickFind find(*file, file->GetLocale(), sales.alias);
    DBFieldSpec who;
    EXPECT_EQ(who.Set(*file, u"Who", sales.alias), 0);
    find.AddFieldSpec(who);
    EXPECT_EQ(find.ParseString(u"\u00F6rn"), 0);
    return find;
  };
  auto const countFound = [&](DBQuickFind const& find) {
    auto const found = DBResultSet::Create(*file, sales.alias);
    static_cast<void>(found->Find(find));
    return found->GetRowCount();
  };
  DBQuickFind const kept = parse();
  DBSession others;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(others.OpenFileUser(user, engine.GetPath()), 0);
  auto const change = [&](Locale::Type language) {
    DBSchema schema(*user);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField who(fields, FieldKey(fields, u"Who"));
    ASSERT_EQ(who.Open(), 0);
    who.SetIndexLanguage(language);
    ASSERT_EQ(who.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  EXPECT_EQ(countRelated(), 2);
  change(Locale::kSwedish);
  EXPECT_EQ(countRelated(), 2);
  EXPECT_EQ(countFound(kept), 2);
  change(Locale::kEnglish);
  EXPECT_EQ(countFound(parse()), 2);
}

// Two orders that change hands in one commit leave both customers with one.
class DBRelatedFindThreadsTest : public DBRelatedFindTest {
protected:
  void AddCustomers(int count) {
    std::vector<Record> names;
    std::vector<Record> orders;
    for (int i = 0; i < count; ++i) {
      unistring const name = u"c" + FixPt(i).AsUnistring(Locale(Locale::kExact));
      names.push_back({{name}});
      orders.push_back({{name, u"150"}});
    }
    AddRecords(customers, {u"Name"}, names);
    AddRecords(sales, {u"Who", u"Sum"}, orders);
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  auto Exchange(unsigned count, char16_t const* by = u"Who") {
    return [this, count, by, random = std::mt19937(4)](DBFileUser& user) mutable {
      DBTransaction transaction;
      DBRecordCursor one(user, sales.base, HBSerialKey<9>(1 + random() % count));
      DBRecordCursor other(user, sales.base, HBSerialKey<9>(1 + random() % count));
      DBField const who = FieldOf(one, by);
      DBFieldSpec const spec(sales.base, who.GetKey());
      DBData ones;
      DBData others;
      ASSERT_EQ(one.GetData(ones, spec, who), 0);
      ASSERT_EQ(other.GetData(others, spec, who), 0);
      ASSERT_EQ(one.PutData(transaction, others, spec, who), 0);
      ASSERT_EQ(other.PutData(transaction, ones, spec, who), 0);
      ASSERT_EQ(transaction.Commit(), 0);
    };
  }
  // Each order has some customer all the time.
  void CountRelated(int count, int times) {
    DBRecordCursor const all(DBResultSet::Create(*file, customers.alias));
    auto const related = DBResultSet::Create(*file, sales.alias);
    for (int i = 0; i < times; ++i) {
      EXPECT_EQ(DBQuery::FullJoin(all, related), 0);
      EXPECT_EQ(related->GetRowCount(), count);
    }
  }
};

TEST_F(DBRelatedFindThreadsTest, FindWhatIsRelatedToOthersMeanwhile) {
  constexpr int kCustomers = 1500;
  AddCustomers(kCustomers);
  Meanwhile const writing(engine, Exchange(kCustomers));
  for (int i = 0; i < 60; ++i) EXPECT_EQ(Find(customers, {{u"Sales::Sum", u">100"}}).size(), kCustomers);
  CountRelated(kCustomers, 60);
}

// From the number of an order no index finds a customer who writes it otherwise.
TEST_F(DBRelatedFindThreadsTest, FindWhatIsRelatedByOtherTypesMeanwhile) {
#ifdef VELMAR_SANITIZED
  constexpr int kCustomers = 300;  // it asks each of them about each order
#else
  constexpr int kCustomers = 1500;
#endif
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    Relate(schema, customers, AddOccurrence(schema, sales, u"Numbered"), {{u"City", u"Id"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  std::vector<Record> people;
  std::vector<Record> orders;
  for (int i = 1; i <= kCustomers; ++i) {
    unistring const number = unistring::FromASCII(std::to_string(i));
    people.push_back({{u"00" + number}});
    orders.push_back({{number, u"150"}});
  }
  AddRecords(customers, {u"City"}, people);
  AddRecords(sales, {u"Id", u"Sum"}, orders);
  ASSERT_EQ(file->SetShareable(true), 0);
  Meanwhile const writing(engine, Exchange(kCustomers, u"Id"));
  for (int i = 0; i < 60; ++i) EXPECT_EQ(Find(customers, {{u"Numbered::Sum", u">100"}}).size(), kCustomers);
}

// No commit waits for a table that takes long to read, but for one of some size.
TEST_F(DBRelatedFindThreadsTest, FindWhatIsRelatedToManyMeanwhile) {
#ifdef VELMAR_SANITIZED
  constexpr int kCustomers = 100;
#else
  constexpr int kCustomers = 20'100;
#endif
  AddCustomers(kCustomers);
  Meanwhile const writing(engine, Exchange(kCustomers));
  CountRelated(kCustomers, 3);
}

}  // namespace
}  // namespace Velmar
