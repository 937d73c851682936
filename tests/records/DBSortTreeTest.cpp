/*
 * Sorts tables of orders whose record numbers follow the order of their making, and compares the
 * rows and group borders that come out with expected ones. Many tests sort a record set, which
 * builds its tree itself, and then read that tree; others build a tree directly and put rows in or
 * take them out by hand. Sorting reports to the task handler of the current thread and may ask
 * formulas for values, so some tests step in there and change records, sort anew or let go of the
 * set in the middle of a sort. Where values change after sorting, AdjustOrder tells the set of it
 * and UpdateOrder then moves the rows, in that order. The last test sorts while another user of
 * the same database changes the texts.
 */
#include "DBSortTree.h"

#include <algorithm>
#include <functional>
#include <new>
#include <random>
#include <set>
#include <utility>

#include "../files/Meanwhile.h"
#include "../files/SessionWith.h"
#include "DBTaskKind.h"
#include "DBValueList.h"
#include "Shop.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

class DBSortTreeTest : public Shop {
protected:
  // Its user does something once while rows are being sorted, and may have enough of that then.
  struct Clicking : TaskHandler {
    // Tasks of other kinds pass by without using up the click. The function is taken out of the
    // member before it is called, so a sort that it begins itself reports here again without
    // calling it a second time. A test can tell from an empty click that the sort really did
    // report.
    bool Continue(Task& task) override {
      if (task.GetKind() != kSorting || !click) return true;
      std::exchange(click, nullptr)();
      return goesOn;
    }
    std::function<void()> click;
    // Holds for the one report at which the click runs; later reports are answered with true
    // again. False breaks off the sort that reported.
    bool goesOn = true;
  };
  // Finds the field's key by its name, so the tests don't depend on the numbers that the schema
  // gives to fields. The entry names the table as orders; tests that need another occurrence
  // replace the field specification afterwards.
  DBSortSpec::Entry By(char16_t const* name, bool isDescending = false,
                       Locale::Type language = Locale::kNone) {
    DBFieldSpec const field(orders, FieldOf(DBRecordCursor(*file, orders), name).GetKey());
    return {isDescending ? DBSortSpec::Entry::kDescending : DBSortSpec::Entry::kAscending,
            field,
            KNull,
            {},
            language};
  }
  // Makes all records in one transaction. The expected rows in the tests count on the first pair
  // becoming record 1, the second one record 2 and so on. A failed ASSERT leaves only this helper,
  // not the test that called it.
  void AddOrders(std::vector<std::pair<unistring, unistring>> const& customersAndQuantities) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    for (auto const& [customer, quantity] : customersAndQuantities) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Customer", customer), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Quantity", quantity), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  // Sorts the set itself, so the tree belongs to it and is read with GetSortTree. Sort, below,
  // builds a tree of its own instead and leaves no order in a set.
  static void SortBy(DBRowSet& set, DBSortSpec::Entry const& by) {
    DBSortSpec spec;
    spec.Add(by);
    ASSERT_EQ(set.Sort(spec), 0);
  }
  // Places count from 1, and GetRow returns false for the first place behind the last row, which
  // ends the loop. A tree without rows gives an empty vector.
  static std::vector<std::uint64_t> GetRows(DBSortTree const& tree) {
    std::vector<std::uint64_t> rows;
    HBSerialKey<9> row;
    for (std::int64_t place = 1; tree.GetRow(place, row); ++place) rows.push_back(row.GetValue());
    return rows;
  }
  // The set only supplies the row numbers and the records to be read. Both set and tree are gone
  // on return, so each call sorts from the beginning.
  std::vector<std::uint64_t> Sort(std::vector<DBSortSpec::Entry> const& entries) {
    DBSortSpec spec;
    for (DBSortSpec::Entry const& entry : entries) spec.Add(entry);
    std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
    DBSortTree tree(*all, spec);
    Task task(130, Task::kCancellable, 0, 0);
    EXPECT_EQ(tree.Build(all->GetRowIdList(), task), 0);
    return GetRows(tree);
  }
};

using Rows = std::vector<std::uint64_t>;

TEST_F(DBSortTreeTest, SortsByLanguagesKindsAndDirections) {
  // Much longer than the part of a text that a key holds, so rows 5 and 6 have equal keys and
  // differ only in their last letter. They come out as 6, 5 only if the whole texts are compared.
  unistring const longText(400, u'x');
  AddOrders({{u"Örebro", u"10"},
             {u"Zagreb", u"9"},
             {u"", u""},
             {u"Orlando", u"-1"},
             {longText + u"b", u"10"},
             {longText + u"a", u"10"},
             {u"  zagreb", u"x"}});
  Locale::Type const swedish = Locale::kSwedish;
  Locale::Type const german = Locale::kGerman;
  // German takes Ö for an O, so Örebro (1) stands before Orlando (4), as e comes before l. Rows 2
  // and 7 differ only in case and leading spaces, count as equal, and keep the order of their
  // numbers.
  EXPECT_EQ(Sort({By(u"Customer", false, german)}), (Rows{3, 1, 4, 6, 5, 2, 7}));
  EXPECT_EQ(Sort({By(u"Customer", false, swedish)}), (Rows{3, 4, 6, 5, 2, 7, 1}));
  // Descending turns the values round but not equal rows: 2 still stands before 7.
  EXPECT_EQ(Sort({By(u"Customer", true, swedish)}), (Rows{1, 2, 7, 5, 6, 4, 3}));
  // Numbers go by value, so 9 (row 2) stands before 10, and the text x (row 7) follows all
  // numbers. The three tens keep the order of their numbers: 1, 5, 6.
  EXPECT_EQ(Sort({By(u"Quantity")}), (Rows{3, 4, 2, 1, 5, 6, 7}));
  // Each entry has its own direction. Among the tens, which stand behind row 7, Customer still
  // ascends: Örebro (1), then the long texts 6 and 5.
  EXPECT_EQ(Sort({By(u"Quantity", true), By(u"Customer")}), (Rows{7, 1, 6, 5, 2, 4, 3}));
}

TEST_F(DBSortTreeTest, WhoeverHearsHowFarItIsMayDeleteRecords) {
  AddOrders({{u"Cid", u"1"}, {u"Ben", u"1"}, {u"Ann", u"1"}});
  DBTransaction changes;
  struct Deleting : TaskHandler {
    bool Continue(Task& task) override {
      // Once the deletion is in the transaction it is no longer empty, so later reports of the
      // same sort don't delete again.
      if (task.GetKind() == kSorting && transaction->IsEmpty()) {
        EXPECT_EQ(order->Delete(*transaction), 0);
      }
      return true;
    }
    DBTransaction* transaction = nullptr;
    DBRecordCursor* order = nullptr;
  } handler;
  DBRecordCursor second(*file, orders, HBSerialKey<9>(2));
  handler.transaction = &changes;
  handler.order = &second;
  std::shared_ptr<DBRecordSet> const all = DBResultSet::Create(*file, orders);
  DBSortSpec spec;
  spec.Add(By(u"Customer"));
  Thread::CurrentThread()->SetTaskHandler(&handler);
  EXPECT_EQ(all->Sort(spec), 0);
  // The handler is a local object and must not stay registered on the thread after the test.
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(changes.GetRowCount(), 1);
  // Ben's row was handed to the sort but is deleted by its end, so only Ann (3) and Cid (1) may
  // have places.
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{3, 1}));
}

// He clicks another column's head, and may have enough of the first sort then.
TEST_F(DBSortTreeTest, WhoeverHearsHowFarItIsMaySortByAnotherField) {
  AddOrders({{u"Cid", u"1"}, {u"Ann", u"2"}, {u"Ben", u"3"}});
  Clicking handler;
  DBSortSpec two;
  two.Add(By(u"Customer"));
  two.Add(By(u"Quantity"));
  DBSortSpec one;
  one.Add(By(u"Customer", true));
  std::shared_ptr<DBRecordSet> const all = DBResultSet::Create(*file, orders);
  // The outer sort is once carried on and once broken off after the click. Either way it must
  // return 0 and must not replace the order that was made within it.
  for (bool const goesOn : {true, false}) {
    handler.goesOn = goesOn;
    handler.click = [&] {
      // This sort runs inside the other one, on the same set and the same thread. It has finished
      // when the click returns, so its order is the newer one.
      EXPECT_EQ(all->Sort(one), 0);
      DBRecordCursor first(all);
      DBTransaction changes;
      first.Set(HBSerialKey<9>(1));
      // Deleting two records from the first one on needs the order to tell which the second is,
      // and that order is still being made further up the stack. The call is refused instead of
      // deleting a wrong record.
      EXPECT_EQ(first.Delete(changes, 2), kErrorInUse);  // which is the second one?
    };
    Thread::CurrentThread()->SetTaskHandler(&handler);
    EXPECT_EQ(all->Sort(two), 0);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    EXPECT_FALSE(handler.click);
    EXPECT_EQ(all->GetRowOrder(), DBRowSet::kSorted);
    // Customer descending gives Cid (1), Ben (3), Ann (2). The outer specification would have
    // given 2, 3, 1, so its result can't be mistaken for this one.
    EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{1, 3, 2}));
  }
}

TEST_F(DBSortTreeTest, OrChangeThem) {
  AddOrders({{u"Cid", u"1"}, {u"Ben", u"1"}, {u"Ann", u"1"}});
  Clicking handler;
  DBTransaction changes;
  DBRecordCursor second(*file, orders, HBSerialKey<9>(2));
  std::shared_ptr<DBRecordSet> const all = DBResultSet::Create(*file, orders);
  DBSortSpec spec;
  spec.Add(By(u"Customer"));
  handler.click = [&] {
    // The sort may have read Ben's old name already. The set is therefore told of the change at
    // once, while its tree is still in the making, and has to keep that in mind until the sort is
    // over.
    EXPECT_EQ(Put(second, changes, u"Customer", u"Zoe"), 0);
    EXPECT_TRUE(all->AdjustOrder(0x200, orders, &second.GetRowKey(), nullptr, nullptr));
  };
  Thread::CurrentThread()->SetTaskHandler(&handler);
  EXPECT_EQ(all->Sort(spec), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  // The first call puts the noted row in its place and uses up the note, so the second one has
  // nothing left to do and returns false.
  EXPECT_TRUE(all->UpdateOrder());
  EXPECT_FALSE(all->UpdateOrder());
  // Ann (3), Cid (1), Zoe (2). With the name that row 2 had when the sort began, it would stand in
  // the middle.
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{3, 1, 2}));
}

// The found set belongs to the cursor alone.
TEST_F(DBSortTreeTest, WhoIsShownAnotherListMeanwhileHasThat) {
  AddOrders({{u"Ann", u"1"}, {u"Cid", u"1"}, {u"Ben", u"1"}});
  Clicking user;
  auto const sorted = DBResultSet::Create(*file, orders);
  SortBy(*sorted, By(u"Customer"));
  DBTransaction changes;
  // Each of these needs the order of the set and so starts the sort in which the click replaces
  // the cursor. They must notice on their return that the cursor shows something else, and answer
  // that there is nothing, or that the set is in use.
  std::function<void(DBRecordCursor&)> const asks[] = {
      [](DBRecordCursor& shown) { EXPECT_FALSE(shown.GetNext()); },
      [](DBRecordCursor& shown) { EXPECT_FALSE(shown.Get(2)); },
      [](DBRecordCursor& shown) { EXPECT_EQ(shown.GetRowOffset(), 0); },
      [&](DBRecordCursor& shown) { EXPECT_EQ(shown.Delete(changes, 2), kErrorInUse); }};
  Thread::CurrentThread()->SetTaskHandler(&user);
  for (auto const& ask : asks) {
    // A new set for each question, because the first question makes the order and a later one
    // would find it ready, without any sort to step into.
    auto set = DBResultSet::Create(*file, orders);
    set->Copy(*sorted);  // its order is made when somebody asks for it
    DBRecordCursor shown(set, HBSerialKey<9>(1));
    // Leaves the cursor as the owner, so the assignment in the click lets go of the set while it
    // is being sorted.
    set.reset();
    user.click = [&] { shown = DBRecordCursor(*file, orders, HBSerialKey<9>(3)); };
    ask(shown);
    EXPECT_FALSE(user.click);
    // The cursor must keep what the click gave it. A question that wrote its own result back
    // afterwards would move it away from row 3.
    EXPECT_EQ(shown.GetRowKey(), HBSerialKey<9>(3));
  }
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  // The refused deletion has not taken any record with it.
  EXPECT_EQ(GetOrders(*file).size(), 3u);
}

TEST_F(DBSortTreeTest, FormulasFindTheOthersOfTheirSet) {
  AddFields({{u"Share", kDataNumber, DBField::kUnstored, 0, u"GetNthRecord ( Quantity ; 1 ) * Quantity"}});
  AddOrders({{u"Ann", u"-1"}, {u"Ben", u"1"}, {u"Cid", u"3"}, {u"Dan", u"2"}});
  auto const found = DBResultSet::Create(*file, orders);
  // Without row 1 the first record of the set is row 2 with the quantity 1, so the shares are 1, 3
  // and 2 for the rows 2, 3 and 4.
  found->Exclude(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), 1);
  DBSortSpec spec;
  spec.Add(By(u"Share"));
  ASSERT_EQ(found->Sort(spec), 0);
  // Were the formula to count among all records of the table, the first quantity would be -1, the
  // shares -1, -3 and -2, and the rows would come as 3, 4, 2.
  EXPECT_EQ(GetRows(*found->GetSortTree()), (Rows{2, 4, 3}));
}

// In the order of their making, other records follow upon the first one. Whoever only walks them begins no new sort with each step.
TEST_F(DBSortTreeTest, AnOrderThatSomebodyHasStoppedIsStillToBeMade) {
  AddOrders({{u"Ann", u"1"}, {u"Cid", u"1"}, {u"Ben", u"1"}});
  auto const sorted = DBResultSet::Create(*file, orders);
  SortBy(*sorted, By(u"Customer"));
  auto const copy = DBResultSet::Create(*file, orders);
  auto const walked = DBResultSet::Create(*file, orders);
  copy->Copy(*sorted);
  walked->Copy(*sorted);
  TaskHandler user;
  Thread::CurrentThread()->SetTaskHandler(&user);
  // From here on each sort that asks the handler is broken off, until the flag is taken back.
  user.SetTerminated(true);
  DBRecordCursor first(copy, HBSerialKey<9>(1));
  DBTransaction deleted;
  // The order is needed to find the second record. Since it can't be made, the call fails and
  // leaves the transaction without a deletion, so the same transaction serves again below.
  EXPECT_EQ(first.Delete(deleted, 2), kErrorCancelled);
  EXPECT_EQ(copy->MakeOrder(), kErrorCancelled);
  EXPECT_FALSE(walked->GetSortTree());
  user.SetTerminated(false);
  // The set remembers that its order was broken off and doesn't try again merely because somebody
  // looks for the tree. An operation that depends on the order, like Delete below, does try again.
  EXPECT_FALSE(walked->GetSortTree());
  EXPECT_EQ(first.Delete(deleted, 2), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(deleted.Commit(), 0);
  // By Customer the rows are Ann (1), Ben (3), Cid (2), so 1 and 3 go and Cid stays. In the order
  // of their making 1 and 2 would have gone, and Ben would be left.
  EXPECT_EQ(GetOrders(*file), (Orders{"2 Cid 1 x  = 0"}));
}

// As it does without memory.
TEST_F(DBSortTreeTest, WhatBreaksOffMayBeSortedAgain) {
  struct Throwing : DBFileUser {
    using DBFileUser::DBFileUser;
    DBError OnDataRequest(DBCursor const&, DBField const&, std::int16_t, DBData&) override {
      // The flag is cleared as it is read, so only one request throws and the second sort gets its
      // values.
      if (std::exchange(throws, false)) throw std::bad_alloc();
      return kErrorMissing;
    }
    bool throws = false;
  };
  // The field is unstored, so its values are worked out during the sort, which is where the
  // request to the user comes in.
  AddFields({{u"Place", kDataNumber, DBField::kUnstored, 0, u"Quantity"}});
  AddOrders({{u"Ann", u"2"}, {u"Ben", u"1"}});
  // The file has to be shareable before a second session can open it.
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Throwing> hers;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  std::shared_ptr<DBRecordSet> const all = DBResultSet::Create(*user, orders);
  DBSortSpec spec;
  spec.Add(By(u"Place"));
  static_cast<Throwing&>(*user).throws = true;
  EXPECT_THROW(static_cast<void>(all->Sort(spec)), std::bad_alloc);
  // The same specification once more: the set must not take itself for sorted after the exception
  // and skip the work. Quantities 2 and 1 then give the rows 2, 1.
  EXPECT_EQ(all->Sort(spec), 0);
  ASSERT_TRUE(all->GetSortTree());
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{2, 1}));
}

// Each may have other neighbours by the time when its values are known, and subtotals stand where neighbours differ.
TEST_F(DBSortTreeTest, GroupsAreRightWhateverAFormulaDoesToTheOrder) {
  struct Asked : DBFileUser {
    using DBFileUser::DBFileUser;
    DBError OnDataRequest(DBCursor const&, DBField const&, std::int16_t, DBData&) override {
      // While a click is waiting, left counts the requests down. With left at 2, two requests pass
      // and the third one runs the click. The function is taken out first, so requests that it
      // causes itself don't run it again.
      if (click && left-- == 0) std::exchange(click, nullptr)();
      return kErrorMissing;
    }
    std::function<void()> click;
    int left = 0;
  };
  AddFields({{u"Place", kDataNumber, DBField::kUnstored, 0, u"Quantity"}});
  // Row 4 shares its value 3 with row 5, has the values 2 of rows 2 and 3 before it and the 4 of
  // row 6 behind it. So each kind of neighbour, equal or different, can appear or vanish while row
  // 4 is being placed.
  AddOrders({{u"", u"1"}, {u"", u"2"}, {u"", u"2"}, {u"", u"3"}, {u"", u"3"}, {u"", u"4"}});
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Asked> hers;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(hers.OpenFileUser(user, engine.GetPath()), 0);
  auto& asked = static_cast<Asked&>(*user);
  std::shared_ptr<DBRecordSet> const all = DBResultSet::Create(*user, orders);
  DBSortSpec spec;
  spec.Add(By(u"Place"));
  HBSerialKey<9> const late(4);
  int changes = 0;
  for (std::uint64_t const other : {1, 2, 3, 5, 6}) {
    for (bool const comes : {false, true}) {
      bool isOver = false;
      // Lets the change happen at the first request, then at the second, and so on, until placing
      // row 4 ends before the click's turn comes. That way each moment at which the formula is
      // asked is tried.
      for (int at = 0; !isOver; ++at) {
        SCOPED_TRACE(testing::Message() << other << (comes ? " comes" : " goes") << " at " << at);
        // Stops the test if the click keeps being reached and the loop would not end.
        ASSERT_LT(at, 200);
        DBSortTree tree(*all, spec);
        DBSortTree calm(*all, spec);
        // The tree starts in the state before the change, calm in the state after it. If row 5
        // comes, tree begins with 1, 2, 3, 6 and calm with 1, 2, 3, 5, 6; if it goes, the other
        // way round.
        for (std::uint64_t const row : {1, 2, 3, 5, 6}) {
          if (row != other || !comes) tree.Add(HBSerialKey<9>(row));
          if (row != other || comes) calm.Add(HBSerialKey<9>(row));
        }
        calm.Add(late);
        // Set only after both trees are filled, so the count begins with the requests that placing
        // row 4 makes.
        asked.left = at;
        asked.click = [&] {
          ++changes;
          comes ? tree.Add(HBSerialKey<9>(other)) : tree.Remove(HBSerialKey<9>(other));
        };
        tree.Add(late);
        isOver = asked.click != nullptr;
        // The click refers to the tree of this round. Left in place, it would run while the next
        // round fills its trees, when this one no longer exists.
        asked.click = nullptr;
        if (isOver) break;
        EXPECT_EQ(GetRows(tree), GetRows(calm));
        for (std::int64_t place = 1; place <= tree.GetCount(); ++place)
          EXPECT_EQ(tree.GetNextGroup(place, 1), calm.GetNextGroup(place, 1)) << place;
      }
    }
  }
  // Shows that the formula was asked and the clicks took place. If no request ever came, each
  // inner loop would end at once without comparing anything.
  EXPECT_GT(changes, 10);
}

// Keys end after a hundred letters.
TEST_F(DBSortTreeTest, TextsThatGoOnFollowThoseThatEnd) {
  for (std::size_t const length : {101, 100, 150, 99}) AddOrder(unistring(length, u'x'), u"1", u"1");
  // The texts of 100, 101 and 150 letters have the same key, so their length beyond it must
  // decide: 99 (row 4), 100 (2), 101 (1), 150 (3).
  EXPECT_EQ(Sort({By(u"Customer")}), (Rows{4, 2, 1, 3}));
  EXPECT_EQ(Sort({By(u"Customer", true)}), (Rows{3, 1, 2, 4}));
}

// They are sorted from their first word on, but "<18" and ">18" are two values.
TEST_F(DBSortTreeTest, TextsThatDifferBeforeTheirFirstWordAreNoGroup) {
  for (char16_t const* const text : {u"<18", u">18", u"18", u"<18", u"★★", u"", u"★★★", u" ", u"★★", u" <18"})
    AddOrder(text, u"1", u"1");
  unistring const longText(400, u'x');
  for (char16_t const* const text : {u">", u"<", u"", u">"}) AddOrder(text + longText, u"1", u"1");
  AddOrder(u"★★\r18", u"1", u"1");
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  auto const getGroups = [&](DBSortSpec::Entry const& by) {
    SortBy(*all, by);
    DBSortTree const& tree = *all->GetSortTree();
    std::string groups;
    HBSerialKey<9> row;
    for (std::int64_t place = 1; tree.GetRow(place, row); ++place) {
      // A place begins a group if it is its own group's beginning. The first place always does, so
      // it gets no bar. For instance " 3 | 1 4 10" means that row 3 stands alone and the next
      // three rows count as one value.
      groups += tree.GetGroupBegin(place, 1) == place && place != 1 ? " | " : " ";
      groups += std::to_string(row.GetValue());
    }
    return groups;
  };
  // Rows 1, 4 and 10 are one group although row 10 begins with a space, while ">18" (2) is another
  // one. The two stars of 5 and 9, the same with a second line (15) and three stars (7) have no
  // word to be sorted by at their beginning, and still stay apart.
  EXPECT_EQ(getGroups(By(u"Customer")), " 6 8 | 5 9 | 15 | 7 | 3 | 1 4 10 | 2 | 13 | 12 | 11 14");
  // The groups come in the opposite order, but the rows within each one still follow their
  // numbers.
  EXPECT_EQ(getGroups(By(u"Customer", true)), " 11 14 | 12 | 13 | 2 | 1 4 10 | 3 | 7 | 15 | 5 9 | 6 8");
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Stars"), 0);
  list.SetCustomListData(Text(u"★★★\r★★\r18"));
  ASSERT_EQ(list.Commit(), 0);
  // Rows whose values are in the list come first, in the order of the list: three stars (7), two
  // stars (5 and 9), 18 (3). Row 15, which begins with two stars, stands behind those in a group
  // of its own, and the remaining rows follow in their usual order.
  DBSortSpec::Entry byList = By(u"Customer");
  byList.SetValueListKey(HBSerialKey<5>(list.GetKey()));
  EXPECT_EQ(getGroups(byList), " 7 | 5 9 | 15 | 3 | 6 8 | 1 4 10 | 2 | 13 | 12 | 11 14");
}

TEST_F(DBSortTreeTest, SpecificationsAreCheckedAgainstTheSchema) {
  DBTableAliasCatalog& occurrences = file->GetTableAliasCatalog();
  DBFieldSpec const customer = By(u"Customer").GetFieldSpec();
  DBSortSpec spec;
  // No field has this key, so Validate takes the entry out and still returns 0. The entry behind
  // it moves up to level 1.
  spec.Add({DBSortSpec::Entry::kAscending, DBFieldSpec(orders, HBSerialKey<5>(99))});
  spec.Add({DBSortSpec::Entry::kAscending, customer});
  EXPECT_EQ(spec.Validate(occurrences), 0);
  EXPECT_EQ(spec.GetMaxLevel(), 1);  // the other field is gone
  // The same field seen through another occurrence of the table. FindEntryLevel compares the
  // occurrence too and returns 0 for none, while the search by base table finds it at level 1.
  DBFieldSpec const sameField(occurrences.GetFirstTableAliasKey(orders), customer.GetFieldKey());
  EXPECT_EQ(spec.FindEntryLevel(sameField), 0);
  EXPECT_EQ(spec.FindEntryLevelByBaseTable(*file, *file, sameField), 1);
  DBSortSpec::Entry byList = By(u"Price");
  // A value list that isn't there is treated differently from a missing field: it makes the
  // validation fail instead of dropping the entry.
  byList.SetValueListKey(HBSerialKey<5>(7));
  spec.Add(byList);
  EXPECT_EQ(spec.Validate(occurrences), 404);
}

// Groups stand in the order of their totals, and equal ones in that of their own values.
TEST_F(DBSortTreeTest, SortsGroupsBySummaries) {
  AddTotal(u"Sum", u"Quantity");
  AddOrders(
      {{u"Ada", u"5"}, {u"Ben", u"9"}, {u"Cleo", u"1"}, {u"Ada", u"2"}, {u"Dora", u"7"}, {u"Cleo", u"1"}});
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  auto const sort = [&](bool isDescending) {
    DBSortSpec spec;
    DBSortSpec::Entry first = By(u"Customer", isDescending);
    // The groups are formed by Customer but ordered by the total of each one. The second entry
    // only orders the rows within a group.
    first.SetSummarySpec(DBFieldSpec(orders, FieldOf(DBRecordCursor(*file, orders), u"Sum").GetKey()));
    spec.Add(first);
    spec.Add(By(u"Quantity"));
    EXPECT_EQ(all->Sort(spec), 0);
    return GetRows(*all->GetSortTree());
  };
  // The totals are Ada 7, Ben 9, Cleo 2 and Dora 7. That gives Cleo (3, 6), then Ada (4, 1) before
  // Dora (5) as their totals are equal, then Ben (2).
  EXPECT_EQ(sort(false), (Rows{3, 6, 4, 1, 5, 2}));
  // Descending also turns round the groups with equal totals, so Dora comes before Ada. Quantity
  // still ascends within them: Ada's 2 (row 4) stands before her 5 (row 1).
  EXPECT_EQ(sort(true), (Rows{2, 5, 4, 1, 3, 6}));
  // Level 2 is the group by Customer alone, as levels count from the last entry of the
  // specification. Ada has the places 3 and 4, so the next group begins at 5.
  EXPECT_EQ(all->GetSortTree()->GetNextGroup(3, 2), 5);
  EXPECT_EQ(all->GetSortTree()->Find(HBSerialKey<9>(1)), 4);

  // Another total moves its whole group.
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(3));
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"20"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBFieldSpec const changed(orders, FieldOf(cursor, u"Quantity").GetKey());
  EXPECT_TRUE(all->AdjustOrder(0x100, orders, &cursor.GetRowKey(), nullptr, &changed));
  EXPECT_TRUE(all->UpdateOrder());
  // Cleo's total is now 21, so her group goes from the end to the front, and row 6 moves although
  // only row 3 has changed. Within the group 1 stands before 20.
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{6, 3, 2, 5, 4, 1}));

  // So does a record that leaves it.
  ASSERT_EQ(cursor.Delete(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_TRUE(all->UpdateOrder());
  // Without row 3 Cleo's total falls to 1, and row 6 goes to the end behind Ada.
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{2, 5, 4, 1, 6}));
}

// Also when the session began to change records only after it had sorted them.
TEST_F(DBSortTreeTest, FollowsWhatIsNotCommittedYet) {
  AddOrders({{u"Ada", u"1"}, {u"Ben", u"1"}, {u"Cleo", u"1"}});
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  SortBy(*all, By(u"Customer"));
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Zoe"), 0);
  DBFieldSpec const changed(orders, FieldOf(cursor, u"Customer").GetKey());
  EXPECT_TRUE(all->AdjustOrder(0x100, orders, &cursor.GetRowKey(), nullptr, &changed));
  EXPECT_TRUE(all->UpdateOrder());
  // Nothing has been committed, yet the session sees its own new name: Ben (2), Cleo (3), Zoe (1).
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{2, 3, 1}));
}

// Two are placed while another one has changed, of which the set hears later, or never.
TEST_F(DBSortTreeTest, RecordsGetTheirPlacesAlsoBesideThoseThatHaveChangedUnheard) {
  std::vector<std::pair<unistring, unistring>> letters;
  for (char16_t letter = u'A'; letter <= u'I'; ++letter) letters.emplace_back(unistring(1, letter), u"1");
  AddOrders(letters);
  for (bool const isDeleted : {false, true}) {
    std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
    SortBy(*all, By(u"Customer"));
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    DBFieldSpec const changed(orders, FieldOf(order, u"Customer").GetKey());
    for (auto const& [row, name] : {std::pair(6, u"Z"), {1, u"GG"}, {2, u"HH"}}) {
      order.Set(HBSerialKey<9>(row));
      ASSERT_EQ(Put(order, transaction, u"Customer", name), 0);
      // The set isn't told about row 6, which keeps F's place in the tree while its record already
      // says Z. Comparing the rows 1 and 2 with it as it is now would lead the search astray.
      if (row == 6) continue;
      EXPECT_TRUE(all->AdjustOrder(0x100, orders, &order.GetRowKey(), nullptr, &changed));
      EXPECT_TRUE(all->UpdateOrder());
    }
    order.Set(HBSerialKey<9>(6));
    if (isDeleted) {
      ASSERT_EQ(order.Delete(transaction), 0);
    } else {
      EXPECT_TRUE(all->AdjustOrder(0x100, orders, &order.GetRowKey(), nullptr, &changed));
    }
    EXPECT_TRUE(all->UpdateOrder());
    // GG belongs between G (7) and H (8), and HH between H and I (9). Row 6 ends behind all of
    // them as Z, or is gone.
    EXPECT_EQ(GetRows(*all->GetSortTree()),
              isDeleted ? (Rows{3, 4, 5, 7, 1, 8, 2, 9}) : (Rows{3, 4, 5, 7, 1, 8, 2, 9, 6}));
    // Gives the letters back to the records, so the second round begins with the same data.
    transaction.Abort();
  }
}

// One by one they took minutes in large sets, and came to wrong places.
TEST_F(DBSortTreeTest, AreSortedAnewWhereAllHaveChangedUnheard) {
  constexpr std::uint64_t kRows = 300;
  std::vector<std::pair<unistring, unistring>> all;
  for (std::uint64_t row = 1; row <= kRows; ++row)
    all.emplace_back(u"Ada", unistring::FromASCII(std::to_string(row)));
  AddOrders(all);
  std::shared_ptr<DBRecordSet> const set = DBRecordSet::Create(*file, orders);
  SortBy(*set, By(u"Quantity"));
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  DBFieldSpec const changed(orders, FieldOf(order, u"Quantity").GetKey());
  Rows expected;
  // Goes from the largest number down, so expected comes out in order without sorting: -300 is the
  // smallest quantity, so row 300 stands first.
  for (std::uint64_t row = kRows; row > 0; --row) {
    expected.push_back(row);
    order.Set(HBSerialKey<9>(row));
    ASSERT_EQ(Put(order, transaction, u"Quantity", unistring::FromASCII("-" + std::to_string(row))), 0);
  }
  // Only row 100 is reported, while each of the 300 rows has changed. Looking for its place among
  // rows that still stand by their old values would give a wrong one, and so the whole order has
  // to be made anew.
  order.Set(HBSerialKey<9>(kRows / 3));
  EXPECT_TRUE(set->AdjustOrder(0x100, orders, &order.GetRowKey(), nullptr, &changed));
  EXPECT_TRUE(set->UpdateOrder());
  EXPECT_EQ(GetRows(*set->GetSortTree()), expected);
}

TEST_F(DBSortTreeTest, NewRecordsStandWhereTheyAreMade) {
  AddOrders({{u"Cleo", u"1"}, {u"Ben", u"1"}, {u"Ada", u"1"}});
  std::shared_ptr<DBRecordSet> const all[] = {DBRecordSet::Create(*file, orders),
                                              DBResultSet::Create(*file, orders)};
  for (auto const& set : all) {
    SortBy(*set, By(u"Customer"));
    DBTransaction transaction;
    DBRecordCursor first(set);
    ASSERT_TRUE(first.GetNext());
    // Copied before the first creation, because Create moves its cursor to the new record.
    DBRecordCursor last(first);
    ASSERT_EQ(first.Create(transaction), 0);
    // With true the record goes to the end of the order instead of behind the cursor's row.
    ASSERT_EQ(last.Create(transaction, nullptr, true), 0);
    std::uint64_t const made = first.GetRowKey().GetValue();
    // The new records have no name yet and would stand elsewhere if they were sorted. They stay
    // where they were made: one behind Ada (3), where the cursor stood, and one behind Cleo (1).
    EXPECT_EQ(GetRows(*set->GetSortTree()), (Rows{3, made, 2, 1, made + 1}));
    transaction.Abort();
    EXPECT_EQ(GetRows(*set->GetSortTree()), (Rows{3, 2, 1}));
  }
}

// Also when it was looked at before the table had any records.
TEST_F(DBSortTreeTest, FollowsTheFirstRecordsOfATable) {
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  DBRecordCursor cursor(all);
  DBFieldSpec const field(orders, FieldOf(cursor, u"Customer").GetKey());
  // Makes an order without any row, which the records below then have to join.
  SortBy(*all, By(u"Customer"));
  for (char16_t const* const name : {u"Cleo", u"Ben", u"Ada"}) {
    DBTransaction transaction;
    ASSERT_EQ(cursor.Create(transaction), 0);
    EXPECT_TRUE(all->UpdateOrder());  // it has no name yet
    ASSERT_EQ(Put(cursor, transaction, u"Customer", name), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    // The record already has a place from the time when it had no name, and the set has to hear of
    // the name to move it.
    EXPECT_TRUE(all->AdjustOrder(0x100, orders, &cursor.GetRowKey(), nullptr, &field));
    EXPECT_TRUE(all->UpdateOrder());
  }
  EXPECT_EQ(GetRows(*all->GetSortTree()), (Rows{3, 2, 1}));
}

// Whoever works through a sorted set meets each record once, also when his own one goes: by others, with many more, or by himself.
TEST_F(DBSortTreeTest, WalksGoOnFromRecordsThatHaveGone) {
  for (int i = 1; i <= 200; ++i) AddOrder(u"Ada", unistring::FromASCII(std::to_string(i)), u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
  DBSortSpec::Entry latest = By(u"Quantity", true);
  // The entry names no occurrence of the table. It is still sorted by, as the steps below expect
  // the quantities to descend.
  latest.SetFieldSpec(DBFieldSpec(KUnknown, latest.GetFieldSpec().GetFieldKey()));
  SortBy(*found, latest);
  // Takes the cursor by value, so the caller's one stays on the record that is gone and can be
  // asked in both directions. 0 means that there is no record that way.
  auto const step = [](DBRecordCursor cursor, bool forward) {
    bool const isThere = forward ? cursor.GetNext() : cursor.GetPrev();
    return isThere ? cursor.GetRowKey().GetValue() : 0;
  };
  struct {
    std::uint64_t row;
    std::uint64_t first;
    std::int64_t count;
  } const cases[] = {{150, 150, 1}, {161, 160, 3}, {50, 20, 60}, {200, 200, 1}};
  // Quantities descend, so the next record has the next lower number. In the second case 160 to
  // 162 go, and from 161 the walk goes on to 159 or back to 163. In the last one nothing stands
  // before 200, and the way back gives 0.
  for (auto const& [row, first, count] : cases) {
    // One cursor walks to its record and the other is set to it by its number. Both have to know
    // afterwards where the record stood.
    DBRecordCursor byPlace(found);
    ASSERT_TRUE(byPlace.GetNext());
    while (byPlace.GetRowKey().GetValue() != row) ASSERT_TRUE(byPlace.GetNext());
    DBRecordCursor const byNumber(found, HBSerialKey<9>(row));
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*theirs, orders, HBSerialKey<9>(first)).Delete(transaction, count), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    // Only here does this session hear of the deletion and take the rows out of its set. The
    // cursors were placed before that and are asked after it.
    session.ProcessNotifications();
    std::uint64_t const behind = first + static_cast<std::uint64_t>(count);
    for (DBRecordCursor const* const cursor : {&std::as_const(byPlace), &byNumber}) {
      EXPECT_EQ(step(*cursor, true), first - 1) << row;
      EXPECT_EQ(step(*cursor, false), behind > 200 ? 0 : behind) << row;
    }
  }
  DBTransaction transaction;
  DBRecordCursor own(found, HBSerialKey<9>(100));
  ASSERT_EQ(own.Delete(transaction), 0);
  // His own deletion counts at once, before any commit. After the abort the record is back, and
  // its neighbours are still 99 and 101.
  EXPECT_EQ(step(own, true), 99u);
  transaction.Abort();
  EXPECT_EQ(step(own, true), 99u);
  EXPECT_EQ(step(own, false), 101u);
}

// Somebody raises the numbers by which his records are sorted, while others clear out many: first some that he hasn't found.
TEST_F(DBSortTreeTest, WalksMeetEachRecordOnceWhileManyOthersGo) {
  for (int i = 1; i <= 400; ++i) AddOrder(u"Ada", unistring::FromASCII(std::to_string(i)), u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
  // Rows 301 to 400 are left out, so the set has 300 rows, but they remain in the table for the
  // others to delete.
  found->Exclude(DBRecordCursor(found, HBSerialKey<9>(301)), 100);
  SortBy(*found, By(u"Quantity"));
  Rows met;
  // The bound ends the loop if the walk should meet records again and again.
  for (DBRecordCursor order(found); met.size() <= 400 && order.GetNext();) {
    std::uint64_t const row = order.GetRowKey().GetValue();
    met.push_back(row);
    DBTransaction transaction;
    // More than any quantity in the set, so the record belongs at the end from now on. A walk that
    // followed it there would skip the ones between, and one that met it there again would count
    // it twice.
    ASSERT_EQ(Put(order, transaction, u"Quantity", u"1000"), 0);
    if (row == 20) {
      DBRecordCursor added(found, HBSerialKey<9>(30));
      for (int i = 0; i < 60; ++i) ASSERT_EQ(added.Create(transaction), 0);
    }
    // At row 20 the change is undone together with the 60 new records, which come and go within
    // the set while it is being walked.
    row == 20 ? transaction.Abort() : static_cast<void>(transaction.Commit());
    // At row 5 the others delete 301 to 400, which the set doesn't have, and at row 40 they delete
    // 101 to 200, which it does. 0 stands for no deletion at this step.
    std::uint64_t const first = row == 5 ? 301 : row == 40 ? 101 : 0;
    if (first == 0) continue;
    ASSERT_EQ(DBRecordCursor(*theirs, orders, HBSerialKey<9>(first)).Delete(transaction, 100), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    session.ProcessNotifications();
  }
  Rows expected;
  for (std::uint64_t row = 1; row <= 300; ++row) {
    // Each record that was left in the set when the walk came to it, once and in the original
    // order: 1 to 100 and 201 to 300.
    if (row <= 100 || row > 200) expected.push_back(row);
  }
  EXPECT_EQ(met, expected);
}

// Somebody doesn't delete his record after all, sorts the others in another way, and then does.
TEST_F(DBSortTreeTest, WalksForgetWhereARecordStoodBeforeItCameBack) {
  for (int i = 1; i <= 9; ++i) AddOrder(u"Ada", unistring::FromASCII(std::to_string(i)), u"1");
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
  SortBy(*found, By(u"Quantity"));
  DBRecordCursor cursor(found, HBSerialKey<9>(3));
  DBTransaction transaction;
  ASSERT_EQ(cursor.Delete(transaction), 0);
  transaction.Abort();
  SortBy(*found, By(u"Quantity", true));
  ASSERT_EQ(cursor.Delete(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  ASSERT_TRUE(cursor.GetNext());
  // Descending, 2 follows upon 3. If the place from the first, undone deletion were still
  // remembered, the walk would go on from the old order and come to 4 instead.
  EXPECT_EQ(cursor.GetRowKey(), HBSerialKey<9>(2));
}

// Against a plain vector: places, groups at each level, rows that come and go.
TEST_F(DBSortTreeTest, WalksAndFollowsChanges) {
  // A fixed seed, so that each run makes the same data and the same changes.
  std::mt19937 random(3);
  char16_t const* const customers[] = {u"Ada", u"Ben", u"Cleo", u"Dora", u"Eve"};
  std::vector<std::pair<unistring, unistring>> data;
  for (int i = 0; i < 6000; ++i) {
    data.emplace_back(customers[random() % 5], unistring::FromASCII(std::to_string(random() % 20)));
  }
  AddOrders(data);
  DBSortSpec spec;
  spec.Add(By(u"Customer"));
  spec.Add(By(u"Quantity"));
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  DBSortTree tree(*all, spec);
  Task task(130, Task::kCancellable, 0, 0);
  ASSERT_EQ(tree.Build(all->GetRowIdList(), task), 0);

  // Row numbers begin at 1, so row 1 is data[0]. The quantity is compared as a number; as texts,
  // 10 would stand before 9.
  auto const keyOf = [&](std::uint64_t row) {
    auto const& [customer, quantity] = data[row - 1];
    return std::pair(customer.ToUTF8(), std::stoi(quantity.ToUTF8()));
  };
  Rows rows(data.size());
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = i + 1;
  // The row number decides between equal keys, as it does in the tree. So no two rows are equal
  // here, and a binary search finds exactly the row that it is asked for.
  auto const isBefore = [&](std::uint64_t a, std::uint64_t b) {
    return std::pair(keyOf(a), a) < std::pair(keyOf(b), b);
  };
  std::sort(rows.begin(), rows.end(), isBefore);
  ASSERT_EQ(GetRows(tree), rows);
  // A small machine brings them to the disk in parts, but each processor has room for a thousand. So few are left to one.
  constexpr std::uint64_t kFew = 4000;
  DBTempRidList few(*file);
  few.AddRange(HBSerialKey<9>(1), kFew);
  Rows first = rows;
  std::erase_if(first, [](std::uint64_t row) { return row > kFew; });
  DBSortTree part(*all, spec);
  Machine::sMemoryForWork = 20'000;
  EXPECT_EQ(Sort(spec.GetEntries()), rows);
  EXPECT_EQ(part.Build(few, task), 0);
  // The limit is static and would otherwise hold for the sorts of later tests as well.
  Machine::sMemoryForWork = SIZE_MAX;
  EXPECT_EQ(GetRows(part), first);

  for (int i = 0; i < 500; ++i) {
    if (random() % 3 == 0) {  // where it doesn't belong, for a while
      std::uint64_t const row = random() % data.size() + 1;
      if (std::binary_search(rows.begin(), rows.end(), row, isBefore)) continue;
      auto const place = static_cast<std::int64_t>(random() % rows.size() + 1);
      // The row is put at a place that has nothing to do with its key. Remove must still find it
      // and return that very place, which a search by its values alone could not do.
      tree.AddAt(HBSerialKey<9>(row), place);
      ASSERT_EQ(tree.Remove(HBSerialKey<9>(row)), place);
    } else if (random() % 2) {
      std::size_t const at = random() % rows.size();
      // Remove returns the place that the row had, counted from 1, so index 0 of the vector
      // answers to place 1.
      ASSERT_EQ(tree.Remove(HBSerialKey<9>(rows[at])), static_cast<std::int64_t>(at + 1));
      rows.erase(rows.begin() + static_cast<std::ptrdiff_t>(at));
    } else {
      std::uint64_t const row = random() % data.size() + 1;
      if (std::binary_search(rows.begin(), rows.end(), row, isBefore)) continue;
      // Inserts into the vector at the same place where the tree should put the row, and the
      // returned place is compared with it.
      auto const place = rows.insert(std::lower_bound(rows.begin(), rows.end(), row, isBefore), row);
      ASSERT_EQ(tree.Add(HBSerialKey<9>(row)), place - rows.begin() + 1);
    }
  }
  ASSERT_EQ(GetRows(tree), rows);

  // Many at once: first all that stand where they don't belong, then others.
  DBTempRidList gone(*file);
  // Remembered before foreign rows are pushed in right behind place 99. They split what stood
  // there, and once they are gone the group must end where it did.
  std::int64_t const groupBehind = tree.GetNextGroup(99, 2);
  for (std::uint64_t row = 1; row <= data.size(); ++row) {
    if (std::binary_search(rows.begin(), rows.end(), row, isBefore)) continue;
    tree.AddAt(HBSerialKey<9>(row), 100);
    gone.Add(HBSerialKey<9>(row));
  }
  tree.Remove(gone);
  ASSERT_EQ(GetRows(tree), rows);
  ASSERT_EQ(tree.GetNextGroup(99, 2), groupBehind);
  gone.Clear();
  for (std::uint64_t row = 1; row <= data.size(); ++row) {
    // Takes out a whole customer and every fourth row of the others. The list also names rows that
    // may have left the tree earlier, and Remove has to pass over those.
    if (row % 4 == 0 || keyOf(row).first == "Cleo") gone.Add(HBSerialKey<9>(row));
  }
  tree.Remove(gone);
  std::erase_if(rows, [&](std::uint64_t row) { return gone.IsSet(HBSerialKey<9>(row)); });
  ASSERT_EQ(GetRows(tree), rows);

  // Level 1 compares both customer and quantity, level 2 the customer alone. Place 5 begins a
  // group if rows[4] differs in that from rows[3]; the first place always begins one.
  auto const isGroupBegin = [&](std::int64_t place, int level) {
    if (place <= 1) return true;
    auto const a = keyOf(rows[static_cast<std::size_t>(place - 2)]);
    auto const b = keyOf(rows[static_cast<std::size_t>(place - 1)]);
    return level == 2 ? a.first != b.first : a != b;
  };
  auto const count = static_cast<std::int64_t>(rows.size());
  for (int i = 0; i < 300; ++i) {
    auto const place = static_cast<std::int64_t>(random() % rows.size() + 1);
    for (int const level : {1, 2}) {
      std::int64_t begin = place;
      while (!isGroupBegin(begin, level)) --begin;
      std::int64_t next = place + 1;
      while (next <= count && !isGroupBegin(next, level)) ++next;
      std::int64_t previous = begin - 1;
      while (previous > 0 && !isGroupBegin(previous, level)) --previous;
      ASSERT_EQ(tree.GetGroupBegin(place, level), begin);
      // 0 stands for no further group. Backwards it comes by itself: from the first group, begin -
      // 1 is already 0 and the loop doesn't run.
      ASSERT_EQ(tree.GetNextGroup(place, level), next > count ? 0 : next);
      ASSERT_EQ(tree.GetPrevGroup(place, level), previous);
    }
  }
}

// A formula by which a set is sorted may ask for places in it, and for sums of its groups.
TEST_F(DBSortTreeTest, SetsAreSortedByWhatFollowsFromTheirOrder) {
  AddTotal(u"All", u"Quantity");
  AddFields({{u"Place", kDataNumber, DBField::kUnstored, 0, u"Get(RecordNumber)"},
             {u"Bought", kDataNumber, DBField::kUnstored, 0, u"GetSummary(All; Customer)"}});
  AddOrders({{u"Ada", u"1"}, {u"Ben", u"5"}, {u"Ada", u"2"}, {u"Cleo", u"4"}, {u"Ada", u"0"}});
  HBSerialKey<5> const occurrence(file->GetTableAliasCatalog().GetFirstTableAliasKey(orders));
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, occurrence);
  auto const sort = [&](std::vector<DBSortSpec::Entry> const& entries) {
    DBSortSpec spec;
    for (DBSortSpec::Entry entry : entries) {
      // The entries come with the key of orders, but the set shows another occurrence of that
      // table, so they are moved to the set's own one.
      entry.SetFieldSpec(DBFieldSpec(occurrence, entry.GetFieldSpec().GetFieldKey()));
      spec.Add(entry);
    }
    return found->Sort(spec);
  };
  auto const walk = [&] {
    Rows rows;
    for (DBRecordCursor row(found); row.GetNext();) rows.push_back(row.GetRowKey().GetValue());
    return rows;
  };
  DBRecordCursor ada(found, HBSerialKey<9>(3));
  ASSERT_EQ(sort({By(u"Place", true)}), 0);
  // The places are those from before the sort, 1 to 5, so descending turns the rows round. They
  // must not be read from the order that is just being made.
  EXPECT_EQ(walk(), (Rows{5, 4, 3, 2, 1}));
  ada.Set(HBSerialKey<9>(1));
  EXPECT_EQ(ada.GetRowOffset(), 5);

  ASSERT_EQ(sort({By(u"Bought", true), By(u"Customer")}), 0);
  // The sums are Ada 3, Ben 5 and Cleo 4, so descending gives Ben (2), Cleo (4) and then Ada's
  // rows 1, 3 and 5.
  EXPECT_EQ(walk(), (Rows{2, 4, 1, 3, 5}));
  EXPECT_EQ(Get(ada, u"Bought"), "3");
  DBTransaction transaction;
  ASSERT_EQ(Put(ada, transaction, u"Quantity", u"7"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  // The sum follows at once, 7 + 2 + 0, but the rows move only with Resort. Then Ada leads with 9.
  EXPECT_EQ(Get(ada, u"Bought"), "9");
  ASSERT_EQ(found->Resort(), 0);
  EXPECT_EQ(walk(), (Rows{1, 3, 5, 2, 4}));
  ASSERT_EQ(ada.Delete(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  // Ada's sum is only 2 now, which would put her last. A deletion takes out its row and leaves the
  // others where they are until the set is sorted again.
  EXPECT_EQ(walk(), (Rows{3, 5, 2, 4}));
}

// A found set that its user sorts, and works with.
TEST_F(DBSortTreeTest, SetsKeepTheirOrder) {
  AddOrders({{u"Cleo", u"1"}, {u"Ada", u"2"}, {u"Ben", u"1"}, {u"Dora", u"3"}, {u"Ada", u"1"}});
  DBSortSpec spec;
  spec.Add(By(u"Customer"));
  spec.Add(By(u"Quantity", true));
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*file, orders);
  DBRecordCursor cursor(found);
  cursor.Set(HBSerialKey<9>(3));
  // Row 3 has the place 3 before the sort and after it, first by its number and then behind the
  // two Adas.
  ASSERT_EQ(cursor.GetRowOffset(), 3);
  ASSERT_EQ(found->Sort(spec), 0);
  auto const walk = [](DBRowSet& set) {
    Rows rows;
    std::unique_ptr<DBCursor> const row = set.MakeCursor();
    row->BeginIteration();
    while (row->GetNext()) {
      EXPECT_EQ(row->GetRowOffset(), std::int64_t(rows.size() + 1));
      rows.push_back(row->GetRowKey().GetValue());
    }
    Rows back;
    while (row->GetPrev()) back.insert(back.begin(), row->GetRowKey().GetValue());
    EXPECT_EQ(back, rows);
    return rows;
  };
  EXPECT_EQ(walk(*found), (Rows{2, 5, 3, 1, 4}));
  EXPECT_EQ(cursor.GetRowOffset(), 3);  // Ben
  EXPECT_TRUE(cursor.Get(4));
  EXPECT_EQ(cursor.GetRowKey().GetValue(), 1u);

  // Its user leaves one out, makes one and deletes one.
  cursor.Get(2);
  // The cursor stands at place 2, which is row 5, the Ada with the smaller quantity. The others
  // keep their order.
  found->Exclude(cursor, 1);
  EXPECT_EQ(walk(*found), (Rows{2, 3, 1, 4}));
  {
    DBTransaction transaction;
    cursor.Set(HBSerialKey<9>(3));
    ASSERT_EQ(cursor.Create(transaction), 0);
    EXPECT_EQ(walk(*found), (Rows{2, 3, 6, 1, 4}));
    DBRecordCursor ada(found);
    ASSERT_TRUE(ada.GetNext());
    ASSERT_EQ(ada.Delete(transaction), 0);
    // The cursor still stands on the record that it has just deleted and goes on from there to Ben
    // (3).
    ASSERT_TRUE(ada.GetNext());
    EXPECT_EQ(ada.GetRowKey().GetValue(), 3u);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  EXPECT_EQ(walk(*found), (Rows{3, 6, 1, 4}));
  // Row 3 would have to go behind row 1 if it were taken for a new one. It neither moves nor
  // appears twice.
  found->AddRow(DBRow(HBSerialKey<9>(3)), DBRow(HBSerialKey<9>(1)));  // it has that one already
  EXPECT_EQ(walk(*found), (Rows{3, 6, 1, 4}));
  ASSERT_EQ(found->Resort(), 0);
  // Only now is row 6 sorted by its values. It was made without a name and comes before Ben.
  EXPECT_EQ(walk(*found), (Rows{6, 3, 1, 4}));

  // The order is stored with the set, and a copy has it.
  HBPosition shelf(file->GetTempFile(), HBKey<5>(0x7B));
  found->SaveSet(shelf, HBKey<5>(0x01));
  std::shared_ptr<DBResultSet> const copy = DBResultSet::Create(*file, orders);
  copy->Copy(*found);
  EXPECT_EQ(walk(*copy), (Rows{6, 3, 1, 4}));
  copy->Inverse();
  // Row 2 is deleted and the others were in the set, so row 5, which was left out, is the only one
  // that remains.
  EXPECT_EQ(walk(*copy), (Rows{5}));
  copy->LoadSet(shelf, HBKey<5>(0x01), false);
  EXPECT_EQ(walk(*copy), (Rows{6, 3, 1, 4}));
  // With true the set is loaded without its stored order, and the rows come by their numbers.
  copy->LoadSet(shelf, HBKey<5>(0x01), true);
  EXPECT_EQ(walk(*copy), (Rows{1, 3, 4, 6}));
  found->ClearOrder();
  EXPECT_EQ(walk(*found), (Rows{1, 3, 4, 6}));
}

TEST_F(DBSortTreeTest, SetsThatAreOpenedAgainHaveTheirOrder) {
  AddOrders({{u"Cleo", u"1"}, {u"Ada", u"2"}, {u"Ben", u"1"}});
  for (bool const hasAll : {true, false}) {
    std::shared_ptr<DBResultSet> found = DBResultSet::Create(*file, orders, HBSerialKey<5>(1));
    found->IncludeAll(hasAll);
    SortBy(*found, By(u"Customer"));
    found->SetPersistence(true);
    // The set is let go first, so the next Create with the same key has to get the rows and their
    // order from what was kept.
    found.reset();
    found = DBResultSet::Create(*file, orders, HBSerialKey<5>(1));
    ASSERT_TRUE(found->GetSortTree());
    EXPECT_EQ(GetRows(*found->GetSortTree()), (Rows{2, 3, 1}));
  }
}

// Others have made one of which he has not heard yet. When he leaves one out, it is either shown or not in the set: who deletes all that
// he has found would delete it unseen.
TEST_F(DBSortTreeTest, SetsShowAllThatTheyHaveWhenOneIsLeftOut) {
  AddOrders({{u"Cleo", u"1"}, {u"Ada", u"2"}, {u"Ben", u"1"}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*theirs, orders);
  SortBy(*found, By(u"Customer"));
  DBRecordCursor cursor(found);
  ASSERT_TRUE(cursor.GetNext());
  AddOrder(u"Dora", u"1", u"1");
  // The set hasn't heard of Dora yet, as the notifications are handled only afterwards. Her record
  // may end up in the set or outside it, but the walk and the count must agree on that.
  found->Exclude(cursor, 1);
  other.ProcessNotifications();
  std::int64_t shown = 0;
  for (cursor.GetBegin(); cursor.GetNext();) ++shown;
  EXPECT_EQ(shown, found->GetRowCount());
}

// The order of a long set lies there. Whoever works in such a set may still commit what he has entered.
TEST_F(DBSortTreeTest, TakesRecordsWhenItsDiskIsGone) {
  constexpr std::int64_t kMany = 500;
  AddOrders(std::vector<std::pair<unistring, unistring>>(kMany, {u"Ada", u"1"}));
  std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*file, orders);
  SortBy(*all, By(u"Customer"));
  DBRecordCursor cursor(all);
  ASSERT_TRUE(cursor.Get(1));
  // Later access to the temporary file fails with this error. The order that the new record should
  // join can't be read or written any more, which must not keep the record itself from being
  // committed.
  file->GetTempFile()->ForceClose(kErrorReadWrite);
  DBTransaction transaction;
  ASSERT_EQ(cursor.Create(transaction), 0);
  ASSERT_EQ(Put(cursor, transaction, u"Customer", u"Ben"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  // The records are in the main file, which is still open, so the new one is counted there.
  EXPECT_EQ(file->GetMainFile()->GetMasterRecList(orders).GetCount(), kMany + 1);
}

using DBSortTreeThreadsTest = DBSortTreeTest;

// Texts that begin alike are compared as they are then.
TEST_F(DBSortTreeThreadsTest, BearsTextsThatOthersChange) {
  constexpr std::size_t kRecords = 6000;
  std::vector<std::pair<unistring, unistring>> data;
  auto const makeText = [](unsigned number) {
    // The 150 equal letters go beyond what a key holds, so the sort has to read the texts
    // themselves while others change them. The factor scatters the numbers, so that neighbouring
    // rows don't get neighbouring texts.
    return unistring(150, u'x') + unistring::FromASCII(std::to_string(number * 7919 % 10007));
  };
  for (unsigned i = 0; i < kRecords; ++i) data.emplace_back(makeText(i), u"1");
  AddOrders(data);
  ASSERT_EQ(file->SetShareable(true), 0);
  // The counter lives in the lambda, so a further call goes on with the next 200 numbers instead
  // of repeating the first ones.
  Meanwhile const others(engine, [&, i = 1u](DBFileUser& theirs) mutable {
    DBTransaction transaction;
    for (unsigned const end = i + 200; i < end; ++i) {
      // 31 has no common factor with 6000, so no row repeats within 6000 steps, and the changes
      // spread over the whole table: 1 gives row 32, 2 gives row 63, and 200 gives 6200 % 6000 + 1
      // = 201.
      DBRecordCursor cursor(theirs, orders, HBSerialKey<9>(i * 31 % kRecords + 1));
      ASSERT_EQ(Put(cursor, transaction, u"Customer", makeText(i)), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  });
  for (int i = 0; i < 4; ++i) {
    Rows const rows = Sort({By(u"Customer", i % 2)});
    // Which order is right can't be told while the texts change. What must hold is that no row is
    // lost or doubled, so the rows are counted once as they are and once as a set.
    EXPECT_EQ(rows.size(), kRecords);
    EXPECT_EQ(std::set<std::uint64_t>(rows.begin(), rows.end()).size(), kRecords);
  }
}

}  // namespace
}  // namespace Velmar
