/*
 * Tests what happens when the items related to a customer have to be found while another holder
 * has the master record list of the items table. The fixture fills three linked tables with a
 * fixed pattern, so that the expected rows and values can be computed from a sale's index. A test
 * then holds the list, asks for related records with a cursor that accepts deferral, and expects
 * either error 7100 now and the records later, or a call that waits and returns the full result.
 * Owners are kept in a vector beside the file, and a test that commits a new owner must change
 * both.
 */
#include <algorithm>
#include <atomic>
#include <chrono>
#include <numeric>
#include <random>
#include <set>
#include <thread>

#include "../files/SessionWith.h"
#include "../support/WaitFor.h"
#include "DBFilterCalc.h"
#include "DBSortSpec.h"
#include "DBValueListIter.h"
#include "RelatedRecords.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

// The items of a customer, by way of his sales, are found by another thread.
class DeferredRelatedSetThreadsTest : public RelatedRecords {
protected:
  // Must not be a multiple of 7, or the values of What would repeat, and must not exceed 9000, or
  // they would outgrow four digits. Four digits keep text order and number order the same, and
  // some tests compare just the first four characters.
  static constexpr std::size_t kSales = 2600;  // with one item each

  void SetUp() override {
    RelatedRecords::SetUp();
    for (char16_t const* const name : {u"Ann", u"Bob", u"Cid"}) Add(customers, {{u"Name", name}});
    DBTransaction transaction;
    DBRecordCursor sale(*file, sales.base);
    DBRecordCursor item(*file, items.base);
    // Sale i and item i both land in row i + 1, which the checks rely on when they turn an index
    // into a row key.
    for (std::size_t i = 0; i < kSales; ++i) {
      ASSERT_EQ(sale.Create(transaction), 0);
      ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", kNames[i % 3]}}), 0);
      ASSERT_EQ(item.Create(transaction), 0);
      // Multiplying by 7 modulo 2600 visits each remainder once, so all values differ and their
      // order is not the order of creation. Index 371 gives 1000 + 2597 = 3597, while index 372
      // wraps round to 1000 + 4 = 1004.
      ASSERT_EQ(PutIn(items, item, transaction,
                      {{u"Sale", ToText(i + 1)}, {u"What", ToText(1000 + i * 7 % kSales)}}),
                0);
      owners.push_back(i % 3);
    }
    ASSERT_EQ(transaction.Commit(), 0);
    DBRecordCursor const any(*file, items.base);
    // The field's key is looked up through the base table, but the sort names the alias, because
    // the sets are asked for by that alias.
    byWhat.Add({DBSortSpec::Entry::kDescending, DBFieldSpec(items.alias, FieldOf(any, u"What").GetKey())});
    Thread::CurrentThread()->SetTaskHandler(&screen);
  }
  // The handler is a member of this fixture, so the thread must let go of it before the fixture is
  // destroyed.
  void TearDown() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }

  static unistring ToText(std::size_t number) { return unistring::FromASCII(std::to_string(number)); }
  // Takes the index used in owners and kNames, from zero, while row keys start at one. The flag
  // lets a request made with this cursor come back unfinished; a cursor made without it waits.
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
  // Tests that read through another file user must pass that user here, so that the list held is
  // the one their own request goes through.
  DBRidList& AllItems(DBFileUser const& user) { return user.GetMainFile()->GetMasterRecList(items.base); }
  // For a second, unless the work is done before: whoever waits for them gets them then.
  void WhileItemsAreHeld(std::function<void()> const& work) {
    // Two flags keep the order: work starts only once the list is really held, and the holder lets
    // go as soon as work is done. The list is held on a second thread because work itself is
    // expected to block on this one.
    std::atomic<bool> isHeld{false};
    std::atomic<bool> isDone{false};
    std::thread other([&] {
      Hold const hold(AllItems(*file));
      isHeld = true;
      static_cast<void>(WaitFor([&] { return isDone.load(); }, 1));
    });
    while (!isHeld) std::this_thread::yield();
    work();
    isDone = true;
    other.join();
  }
  void ExpectItemsOf(std::size_t who, DBRelatedSet& set) {
    std::vector<std::pair<std::size_t, std::size_t>> expected;  // by what they are, from the last on
    for (std::size_t i = 0; i < kSales; ++i) {
      // Subtracting from kSales turns the descending order of What into an ascending sort of
      // pairs. Index 0 has the lowest value and gets place 2600, the last; index 371 gets place 3,
      // near the front.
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

// Ann's request comes back empty with 7100 while the list is held, and the same set fills once the
// hold ends.
TEST_F(DeferredRelatedSetThreadsTest, WhoCannotWaitGetsRecordsLater) {
  DBRecordCursor const ann = CustomerWithoutTime(*file, 0);
  int news = 0;
  DBError error;
  std::shared_ptr<DBRelatedSet> set;
  {
    Hold const hold(AllItems(*file));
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
  // Bob's first sale has index 1, so its item holds 1000 + 7.
  EXPECT_EQ(first, "1007");
  DBRecordCursor const bob = CustomerWithoutTime(*file, 1);
  {
    Hold const hold(AllItems(*file));
    EXPECT_EQ(Evaluate(bob, customers, u"Items::What"), "#7100");
  }
  DBTransaction transaction;
  DBRecordCursor sale(*file, sales.base, HBSerialKey<9>(2));
  ASSERT_EQ(PutIn(sales, sale, transaction, {{u"Who", u"Ann"}}), 0);
  // The transaction is still open, yet its change already counts: sale 2 is now Ann's, so Bob's
  // first is index 4, with 1000 + 28. Bob's cursor accepts deferral, but here the value has to
  // come at once.
  EXPECT_EQ(Evaluate(bob, customers, u"Items::What"), "1028");
  EXPECT_EQ(DBRelatedSet::Create(bob, customers.alias)->GetRowCount(), 1)
      << "no way leads from a record to itself";
}

// Two windows may show the same ones.
TEST_F(DeferredRelatedSetThreadsTest, AllWhoCannotWaitHearWhenTheyAreThere) {
  int news[2] = {};
  std::shared_ptr<DBRelatedSet> set;
  {
    Hold const hold(AllItems(*file));
    for (int& heard : news) {
      DBError error;
      // The second pass replaces the first set, so nothing here owns that one any more, but its
      // callback must still be called.
      set = DBRelatedSet::Create(CustomerWithoutTime(*file, 0), items.alias, nullptr, nullptr, 0, &error,
                                 [&](TaskData const&) { ++heard; });
      EXPECT_EQ(error, 7100);
    }
  }
  EXPECT_TRUE(WaitFor([&] {
    session.ProcessFunctions(TaskHandler::kAsynchronous);
    return news[0] != 0 && news[1] != 0;
  }));
  EXPECT_FALSE(set->IsDeferred());
}

struct Hearing : DBFileUser {
  using DBFileUser::DBFileUser;
  using DBFileUser::OnDataChange;
  void OnDataChange(std::uint32_t, DBTableProxy& table, HBSerialKey<9> const* row,
                    DBFieldSpec const*) override {
    // A change that names no row is skipped, since the test looks for particular rows.
    if (row) heard.emplace(table.GetTableKey(), *row);
  }
  std::set<std::pair<HBSerialKey<5>, HBSerialKey<9>>> heard;
};

// A list of sales shows a field of each one's first item.
TEST_F(DeferredRelatedSetThreadsTest, WhoShowsTheirFieldsHearsWhenTheyAreThere) {
  Table others;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    others = AddOccurrence(schema, items, u"Others");
    // A name never equals a number, so the second condition always holds and each sale still has
    // exactly its own item.
    Relate(schema, sales, others, {{u"Id", u"Sale"}, {u"Who", u"What", DBJoinPred::kJoinNotEqual}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Hearing> hers;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  auto const& heard = static_cast<Hearing&>(*user).heard;
  DBField const what = FieldOf(DBRecordCursor(*user, items.base), u"What");
  DBRecordCursor sale(*user, sales.alias);
  sale.SetAccessFlags(DBRelatedSet::kAcceptsDeferred);
  DBData value;
  auto const read = [&] { return sale.GetData(value, DBFieldSpec(others.alias, what.GetKey()), what); };
  // These are row numbers of sales; the name hides the fixture's task handler inside this test.
  std::vector<std::uint64_t> screen(100);
  std::iota(screen.begin(), screen.end(), 1);
  {
    Hold const hold(AllItems(*user));
    for (std::uint64_t const row : screen) {
      sale.Set(HBSerialKey<9>(row));
      EXPECT_EQ(read(), 7100);
    }
  }
  for (std::uint64_t row = 101; row <= 150; ++row) {  // behind so many, most of these are late, too
    sale.Set(HBSerialKey<9>(row));
    // Nothing is held now, so a row may be answered at once. Only rows that were put off are owed
    // news, and only they join the list to wait for.
    if (read() == 7100) screen.push_back(row);
  }
  EXPECT_TRUE(WaitFor([&] {
    hers.ProcessFunctions(TaskHandler::kAsynchronous);
    return std::all_of(screen.begin(), screen.end(), [&](std::uint64_t row) {
      // News is expected for the sale that shows the field, under its base table, and not for the
      // item that was found.
      return heard.contains({sales.base, HBSerialKey<9>(row)});
    });
  }));
  // Holding the list again shows that the values are already there: a read that had to search anew
  // would give 7100.
  Hold const hold(AllItems(*user));
  for (std::uint64_t const row : screen) {
    sale.Set(HBSerialKey<9>(row));
    EXPECT_EQ(read(), 0);
    // No remainder is needed here, as the highest row, 150, gives 149 * 7 = 1043, well below
    // kSales.
    EXPECT_EQ(value.GetAsText().AsUnistring(), ToText(1000 + (row - 1) * 7));
  }
}

// A window would show none of the sales, and no later news would bring them.
TEST_F(DeferredRelatedSetThreadsTest, FiltersWaitForTheRecordsThatTheyAskFor) {
  Table same;
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    same = AddOccurrence(schema, sales, u"Same");
    Relate(schema, customers, same, {{u"Name", u"Who"}});
    ASSERT_EQ(schema.Commit(), 0);
  }
  HBTempPosition place(file->GetTempFile());
  // The formula is evaluated from the customer, so it counts all of Ann's items and is true for
  // each of her sales. Were the items still missing, the count would be too low and would drop
  // every sale.
  ASSERT_EQ(DBCalcFormula::Set(place, KFormula, Text(unistring(u"Count ( Items::What ) > 1")),
                               customers.alias, &file->GetTableAliasCatalog(), Locale(), 0),
            0);
  DBFilterCalc const filter(*file, place, KFormula);
  WhileItemsAreHeld([&] {
    auto const shown = DBRelatedSet::Create(CustomerWithoutTime(*file, 0), same.alias, nullptr, &filter);
    // Owners go round by threes, so Ann has indexes 0, 3 and so on up to 2598, which makes 867.
    EXPECT_EQ(shown->GetRowCount(), std::count(owners.begin(), owners.end(), 0u));
  });
}

TEST_F(DeferredRelatedSetThreadsTest, ValueListsWaitForTheirValues) {
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Things"), 0);
  list.SetType(DBValueList::kFieldValues);
  list.SetPrimaryFieldSpec(byWhat.GetEntries().front().GetFieldSpec());
  list.SetOptions(DBValueList::kOnlyRelated);
  ASSERT_EQ(list.Commit(), 0);
  WhileItemsAreHeld([&] {
    DBValueListIterPtr const values(list, CustomerWithoutTime(*file, 0), kDataText, file->GetLocale());
    EXPECT_EQ(values->GetStatus(), 0);
    // Since no two items share a value, the number of values equals the number of Ann's items.
    EXPECT_EQ(values->GetSavedCount(), std::count(owners.begin(), owners.end(), 0u));
  });
}

TEST_F(DeferredRelatedSetThreadsTest, WhoSortsThemBeforeTheyAreThereSeesAllOfThem) {
  std::shared_ptr<DBRelatedSet> set;
  {
    Hold const hold(AllItems(*file));
    set = DBRelatedSet::Create(CustomerWithoutTime(*file, 0), items.alias);
    // Sorting must succeed while there is nothing to sort yet, and the order must still apply to
    // the records that arrive later.
    ASSERT_EQ(set->Sort(byWhat), 0);
  }
  while (set->IsDeferred()) std::this_thread::yield();
  ExpectItemsOf(0, *set);
}

// A screen that shows the same records is drawn anew with each of his changes.
TEST_F(DeferredRelatedSetThreadsTest, WhoWorksThroughThemMeetsAllOfThem) {
  std::shared_ptr<DBRelatedSet> const set =
      DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, HBSerialKey<9>(1)), items.alias);
  std::int64_t met = 0;
  for (DBRecordCursor item(set); item.GetNext(); ++met) {
    // Disturbs the walk at the records met as 0, 400 and 800. Each time an item changes and a
    // second request for the same records is put off, and neither may make the walk lose or repeat
    // a record.
    if (met % 400 != 0) continue;
    Change(*file, items, item.GetRowKey().GetValue(), {{u"Price", u"5"}});
    Hold const hold(AllItems(*file));
    DBRelatedSet::Create(CustomerWithoutTime(*file, 0), items.alias);
  }
  EXPECT_EQ(met, std::count(owners.begin(), owners.end(), 0u));
}

// Somebody has looked up where one of them stands, by a value that isn't its own.
TEST_F(DeferredRelatedSetThreadsTest, SortedScreensDoNotWaitForThemselves) {
  DBSortSpec bySale;
  DBRecordCursor const any(*file, sales.base);
  bySale.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(sales.alias, FieldOf(any, u"Id").GetKey())});
  std::shared_ptr<DBRelatedSet> const set = DBRelatedSet::Create(
      DBRecordCursor(*file, customers.alias, HBSerialKey<9>(1)), items.alias, &bySale, nullptr);
  // Ann's items are rows 1, 4, 7 and so on, and offsets count from one, so row 4 stands second.
  EXPECT_EQ(DBRecordCursor(set, HBSerialKey<9>(4)).GetRowOffset(), 2);
  Change(*file, items, 1, {{u"Price", u"5"}});
  Hold const hold(AllItems(*file));
  DBError error;
  // The thread that asks is also the one that holds the list, so waiting here would never end. The
  // change above means that the earlier result can't simply be handed out again.
  DBRelatedSet::Create(CustomerWithoutTime(*file, 0), items.alias, &bySale, nullptr, 0, &error);
  EXPECT_EQ(error, 7100);
}

// What a field would have without its records can't be told from a value.
TEST_F(DeferredRelatedSetThreadsTest, CalculatedFieldsWaitForRecords) {
  std::atomic<bool> isHeld = false;
  std::thread other([&] {
    Hold const hold(AllItems(*file));
    isHeld = true;
    // The hold ends by time and not by a signal, because Get is not meant to return before the
    // list is free.
    std::this_thread::sleep_for(std::chrono::milliseconds(150));
  });
  while (!isHeld) std::this_thread::yield();
  EXPECT_EQ(Get(CustomerWithoutTime(*file, 0), customers, u"Things").substr(0, 4), "1000");
  other.join();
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
    // The first three passes change a sale after asking and then reset the error, so that the loop
    // goes on whatever the answer was. From the fourth pass on nothing changes, and it asks until
    // the answer is no longer put off. The last request therefore comes after the last change, and
    // owners matches the file.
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
      Hold const hold(AllItems(*file));
      set = DBRelatedSet::Create(CustomerWithoutTime(*file, 0), items.alias, &byWhat, nullptr, 0, &error);
      EXPECT_EQ(error, 7100);
      // Told to stop while the list is still held, so the work can't have finished before.
      set->GetDeferredTaskHandler()->SetTerminated(true);
    }
    if (i == 0) continue;  // it goes at once
    set->StopDeferredSetup(true);
    EXPECT_FALSE(set->IsDeferred());
    EXPECT_EQ(set->GetStatus(), 1);
    // This cursor doesn't accept deferral, so it must get the full list, not what the stopped set
    // left behind.
    set = DBRelatedSet::Create(DBRecordCursor(*file, customers.alias, HBSerialKey<9>(1)), items.alias,
                               &byWhat, nullptr, 0, &error);
    EXPECT_EQ(error, 0);
    ExpectItemsOf(0, *set);
  }
  std::shared_ptr<DBRelatedSet> late;
  auto other = std::make_unique<DBSession>();
  std::shared_ptr<DBFileUser> second = OpenSecond(*other);
  {
    Hold const hold(AllItems(*second));
    late = DBRelatedSet::Create(CustomerWithoutTime(*second, 1), items.alias, &byWhat, nullptr, 0, &error);
    EXPECT_EQ(error, 7100);
  }
  // The file user goes before its session, and the set outlives both; by then it must no longer
  // count as being at work.
  second.reset();
  other.reset();
  EXPECT_FALSE(late->IsDeferred());
  late.reset();
  EXPECT_EQ(session.CloseFileUser(file), 0);
}

}  // namespace
}  // namespace Velmar
