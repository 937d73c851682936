/*
 * Checks that a field declared unique refuses, with error 504, a value that another record has, be
 * that record in the file, in the same transaction, or committed by another session in the
 * meantime. The tests enter values through cursors and let the commit judge them, or ask
 * DBUniqueValues directly when the point is what it keeps between two checks. Handlers passed to
 * Commit change records while it is under way, so that values seen earlier have to be looked at
 * again. The thread tests make the file shareable and let several sessions commit at once, to find
 * values given out twice and commits that block each other.
 */
#include <atomic>
#include <functional>
#include <thread>

#include "../files/Meanwhile.h"
#include "../guests/NotForGuests.h"
#include "DBIndexSet.h"
#include "DBIndexTree.h"
#include "Shop.h"
#include "TempTable.h"
#include "support/Digits.h"
#include "vaultine/records/DBUniqueValues.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

// Gives the orders table of the shop a unique text field, Code, which the tests fill by way of
// Enter and Add.
class DBUniqueValuesTest : public Shop {
protected:
  void SetUp() override {
    Shop::SetUp();
    AddFields({{u"Code", kDataText, 0, DBField::kUnique}});
  }
  // Leaves the new record in the transaction without committing it; it stays there after the local
  // cursor is gone. A 504 can come from here already, when Put finds the value with a record that
  // others have stored.
  DBError Enter(DBTransaction& transaction, DBFileUser& fileUser, unistring const& code) const {
    DBRecordCursor cursor(fileUser, orders);
    if (DBError const error = cursor.Create(transaction); error != 0) return error;
    return Put(cursor, transaction, u"Code", code);
  }
  // Uses a transaction of its own, so after 0 the value is in the file for everybody. The caller
  // can't tell whether an error came from entering or from committing.
  DBError Add(unistring const& code) const {
    DBTransaction transaction;
    DBError const error = Enter(transaction, *file, code);
    return error != 0 ? error : transaction.Commit();
  }
};

TEST_F(DBUniqueValuesTest, RefusesWhatAnotherRecordHas) {
  unistring const start(std::u16string(300, u'x'));  // longer than the keys of an index
  // The cases run in this order against one file, so each builds on those before it. "oslo" is
  // refused because of "Oslo", so case does not matter, while two empty values may stand side by
  // side. The long ones share their first 300 characters: "other" has to pass although it begins
  // like "first", and only the repeated "first" is refused.
  struct {
    unistring code;
    int error;
  } const cases[] = {
      {u"Oslo", 0}, {u"Rome", 0},          {u"oslo", 504},        {u"Oslo 2", 0},          {u"", 0},
      {u"", 0},     {start + u"first", 0}, {start + u"other", 0}, {start + u"first", 504},
  };
  for (auto const& [code, error] : cases) {
    SCOPED_TRACE(code.ToUTF8());
    EXPECT_EQ(Add(code), error);
  }
  DBTransaction transaction;
  ASSERT_EQ(Enter(transaction, *file, u"Bern"), 0);
  ASSERT_EQ(Enter(transaction, *file, u"Bern"), 0);
  // Both records were entered without complaint, as neither was stored yet; it is the commit that
  // compares the records of one transaction with each other.
  EXPECT_EQ(transaction.Commit(), 504);
  // Also one that has stored it since it was entered here.
  for (unistring const& code : {unistring(u"Paris"), unistring(start + u"third")}) {
    DBTransaction later;
    ASSERT_EQ(Enter(later, *file, code), 0);
    ASSERT_EQ(Add(code), 0);
    // Entering found nobody with the value, and Add has stored it since, so the commit may not
    // rely on the earlier answer. The long text takes the same path with a value that does not fit
    // into an index key.
    EXPECT_EQ(later.Commit(), 504) << code.ToUTF8();
  }
}

// A window with several new records has each of them checked when its user leaves it.
TEST_F(DBUniqueValuesTest, RecordsThatAreCheckedAloneSeeThoseBefore) {
  DBTransaction transaction;
  DBRecordCursor first(*file, orders);
  DBRecordCursor second(first);
  for (DBRecordCursor* const record : {&first, &second}) {
    ASSERT_EQ(record->Create(transaction), 0);
    ASSERT_EQ(Put(*record, transaction, u"Code", u"Bern"), 0);
  }
  // Validate compares a record with the present state of the others in the transaction. The first
  // one passes alone, and the second is refused because of it. Then the first frees "Bern" in two
  // ways, by taking "Rome" and by being deleted with "Bern" still in it, and the second passes
  // each time.
  EXPECT_EQ(transaction.Validate(first), 0);
  EXPECT_EQ(transaction.Validate(second), 504);
  ASSERT_EQ(Put(first, transaction, u"Code", u"Rome"), 0);
  EXPECT_EQ(transaction.Validate(second), 0);
  ASSERT_EQ(Put(first, transaction, u"Code", u"Bern"), 0);
  ASSERT_EQ(first.Delete(transaction), 0);
  EXPECT_EQ(transaction.Validate(second), 0);
}

// What the index still has of a record does not count once its transaction has changed or deleted it. All paths of a folder have one key there.
TEST_F(DBUniqueValuesTest, SeesTheRecordsOfItsTransaction) {
  // The empty start gives short values, the long one gives values that differ only beyond what the
  // index holds.
  for (unistring const& start : {unistring(), unistring(300, u'x')}) {
    for (char16_t const* code : {u"A", u"B", u"C"}) ASSERT_EQ(Add(start + code), 0);
    DBTransaction transaction;
    DBRecordCursor third(*file, orders);
    // Going back from the end finds the three records just added, also in the second round, when
    // those of the first are still in the table: third has C, second has B and first has A.
    third.GetEnd();
    ASSERT_TRUE(third.GetPrev());
    DBRecordCursor second(third);
    ASSERT_TRUE(second.GetPrev());
    DBRecordCursor first(second);
    ASSERT_TRUE(first.GetPrev());
    // Each step takes a value that an earlier step has freed: the deletion frees C for first,
    // which frees A for second, which frees B for the new record. The index still lists A, B and C
    // with their former owners all the while, so the order of these lines matters.
    ASSERT_EQ(third.Delete(transaction), 0);
    ASSERT_EQ(Put(first, transaction, u"Code", start + u"C"), 0);
    ASSERT_EQ(Put(second, transaction, u"Code", start + u"A"), 0);
    ASSERT_EQ(Enter(transaction, *file, start + u"B"), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    // After the commit A belongs to the second record, so it is taken again, while D shows that an
    // unused value still passes.
    EXPECT_EQ(Add(start + u"A"), 504);
    EXPECT_EQ(Add(start + u"D"), 0);
  }
}

// An external database may let the other commit wait for long.
TEST_F(DBUniqueValuesTest, OthersStoreLongTextsThatBeginLikeOneOfACommit) {
  unistring const folder(300, u'x');
  DBTransaction const transaction;
  DBRecordCursor const cursor(*file, orders);
  DBData value;
  ASSERT_EQ(value.SetAsText(folder + u"A", file->GetLocale()), 0);
  DBUniqueValues values(transaction, true);
  ASSERT_EQ(values.Check(cursor, FieldOf(cursor, u"Code"), value), 0);
  values.Lend();
  // Add runs on this very thread while values is still alive. If it had to wait for something that
  // values holds, nobody could let go of it in the meantime.
  EXPECT_EQ(Add(folder + u"B"), 0);
}

// Else an import of many would read them with each of its own as long as anybody works in the file.
TEST_F(DBUniqueValuesTest, ReadsLongTextsOnceWhateverOthersStore) {
  constexpr int kTexts = 300;
  unistring const folder(300, u'x');
  DBTransaction transaction;
  for (int i = 0; i < kTexts; ++i) ASSERT_EQ(Enter(transaction, *file, folder + ToDigits(i)), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBRecordCursor const cursor(*file, orders);
  // The commits below go to a table of their own, so the file changes between the checks but the
  // texts of the orders do not.
  DBRecordCursor other(*file, AddTable(u"Others"));
  DBUniqueValues values(transaction, true);
  HCacheMgr& cache = *HBEngine::sEngine->GetCacheMgr();
  cache.SetStatsGathering(true);
  StatsItem<2> pages;
  for (char16_t const* const name : {u"A", u"B"}) {
    DBTransaction his;
    ASSERT_EQ(other.Create(his), 0);
    ASSERT_EQ(his.Commit(), 0);
    DBData value;
    ASSERT_EQ(value.SetAsText(folder + name, file->GetLocale()), 0);
    // Resetting the counts right before each check drops what the commit above has cost. After the
    // loop they hold the second check alone; the first one may read all texts.
    cache.GetAndResetCacheHitStatsInfo(pages);
    EXPECT_EQ(values.Check(cursor, FieldOf(cursor, u"Code"), value), 0);
  }
  cache.GetAndResetCacheHitStatsInfo(pages);
  // Reading the 300 texts once more would go far beyond 150 page accesses, so the second check has
  // to get by with what the first has learnt.
  EXPECT_LT(pages[0] + pages[1], kTexts / 2);
}

// Another one may have got it by then.
TEST_F(DBUniqueValuesTest, ARecordThatIsGivenUpDuringItsCommitKeepsItsFormerValue) {
  for (char16_t const* code : {u"A", u"B"}) ASSERT_EQ(Add(code), 0);
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction;
  // Record 1 has A and record 2 has B. The second moves on to C before the first takes B, and has
  // no Place, which makes the commit turn to the handler.
  DBRecordCursor first(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor second(*file, orders, HBSerialKey<9>(2));
  ASSERT_EQ(Put(second, transaction, u"Code", u"C"), 0);
  ASSERT_EQ(Put(first, transaction, u"Code", u"B"), 0);
  ASSERT_EQ(Put(first, transaction, u"Place", u"Oslo"), 0);
  // Takes its record out of the transaction in the middle of the commit and leaves the error as it
  // is.
  struct GivesUp : InteractiveErrorHandler {
    GivesUp(DBTransaction& from, DBRecordCursor& which) : transaction(from), record(which) {}
    void Process(Error&) override { static_cast<void>(transaction.RemoveRow(record)); }
    DBTransaction& transaction;
    DBRecordCursor& record;
  } handler(transaction, second);
  // Without its change the second record keeps B in the file, so the B of the first is no longer
  // free, although it was when it was entered.
  EXPECT_EQ(transaction.Commit(&handler), 504);
  transaction.Abort();

  // What it was to get is free for the others.
  ASSERT_EQ(Put(first, transaction, u"Code", u"D"), 0);
  ASSERT_EQ(Put(second, transaction, u"Code", u"D"), 0);
  ASSERT_EQ(Put(second, transaction, u"Place", u"Oslo"), 0);
  // Now the first record lacks a Place and is given up. Its D was never stored, so the second may
  // have it, and the commit succeeds with what is left.
  GivesUp other(transaction, first);
  EXPECT_EQ(transaction.Commit(&other), 0);
}

// Only the second record lacks a Place, so the question comes when the commit has already begun.
// The answer gives both records the same Code, and the commit has to notice that although neither
// had one when it started.
TEST_F(DBUniqueValuesTest, WhatSomebodyEntersDuringACommitIsChecked) {
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBTransaction transaction;
  DBRecordCursor first(*file, orders);
  DBRecordCursor second(*file, orders);
  ASSERT_EQ(first.Create(transaction), 0);
  ASSERT_EQ(Put(first, transaction, u"Place", u"Oslo"), 0);
  ASSERT_EQ(second.Create(transaction), 0);
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      // Errors other than 509, which stands for the empty Place here, pass through untouched;
      // otherwise the 504 would be wiped out as well.
      if (error.GetCode() != 509) return;
      answer();
      error = 0;
    }
    std::function<void()> answer;
  } handler;
  handler.answer = [&] {
    EXPECT_EQ(Put(second, transaction, u"Place", u"Rome"), 0);
    for (DBRecordCursor* const order : {&first, &second})
      EXPECT_EQ(Put(*order, transaction, u"Code", u"A"), 0);
  };
  EXPECT_EQ(transaction.Commit(&handler), 504);
}

// He may take his time, and what others have entered meanwhile counts.
TEST_F(DBUniqueValuesTest, OthersEnterTheirsWhileSomebodyIsAsked) {
  // While the commit asks about the missing Place, another session commits an order of its own.
  // With A and B both get through, so the one who is asked must not hold up the other. With C and
  // C the other was first, and the commit that was asked ends with 504.
  AddFields({{u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (error.GetCode() != 509) return;
      ++asked;
      answer();
      error = 0;
    }
    std::function<void()> answer;
    int asked = 0;
  } handler;
  struct {
    char16_t const* own;
    char16_t const* theirs;
    int error;
  } const cases[] = {{u"A", u"B", 0}, {u"C", u"C", 504}};
  for (auto const& each : cases) {
    // Their order brings a Place, because its commit has no handler to ask. An ASSERT that fails
    // in here leaves the lambda only, not the test.
    handler.answer = [&] {
      DBTransaction transaction;
      DBRecordCursor order(*theirs, orders);
      ASSERT_EQ(order.Create(transaction), 0);
      ASSERT_EQ(Put(order, transaction, u"Code", each.theirs), 0);
      ASSERT_EQ(Put(order, transaction, u"Place", u"Oslo"), 0);
      EXPECT_EQ(transaction.Commit(), 0);
    };
    DBTransaction transaction;
    ASSERT_EQ(Enter(transaction, *file, each.own), 0);
    EXPECT_EQ(transaction.Commit(&handler), each.error);
  }
  // Each of the two commits asks once: checking values again after the answer must not bring the
  // same question again.
  EXPECT_EQ(handler.asked, 2);
}

// Also at the end, when he is asked about numbers that come with the commit.
TEST_F(DBUniqueValuesTest, WhatOthersEnterDuringTheLastQuestionCounts) {
  // The first record gets Id 1 and Badge 1, and its Badge is then changed to 2. The new order is
  // to get 2 for both, so its Badge clashes and the first question comes. The answer makes the Id
  // of the first record 2 as well, which leads to the second question, and during that one the
  // other session takes the Code C.
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique},
             {u"Badge", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique}});
  ASSERT_EQ(Add(u"A"), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  auto const change = [&](char16_t const* name, char16_t const* text) {
    DBTransaction transaction;
    DBRecordCursor order(*theirs, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(order, transaction, name, text), 0);
    EXPECT_EQ(transaction.Commit(), 0);
  };
  change(u"Badge", u"2");
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      // Once the two answers are used up, further errors stay as they are. That ends the questions
      // and lets the 504 for Code reach the caller.
      if (asked == answers.size()) return;
      answers[asked++]();
      error = 0;
    }
    std::vector<std::function<void()>> answers;
    std::size_t asked = 0;
  } handler;
  handler.answers = {[&] { change(u"Id", u"2"); }, [&] { change(u"Code", u"C"); }};
  DBTransaction transaction;
  ASSERT_EQ(Enter(transaction, *file, u"C"), 0);
  EXPECT_EQ(transaction.Commit(&handler), 504);
  EXPECT_EQ(handler.asked, 2u);
}

// Others may drop the index between two values, and build it anew.
TEST_F(DBUniqueValuesTest, FollowsAnIndexThatGoes) {
  AddFields({{u"Known", kDataText, 0, DBField::kExisting}});
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    // A value of such a field has to be one that another record has, so the two records vouch for
    // each other.
    for (int i = 0; i < 2; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(Put(cursor, transaction, u"Known", u"A"), 0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
  DBTransaction const transaction;
  DBUniqueValues values(transaction, false);
  DBRecordCursor const cursor(*file, orders, HBSerialKey<9>(1));
  DBField const field = FieldOf(cursor, u"Known");
  DBData value;
  static_cast<void>(value.SetAsText(u"A", file->GetLocale()));
  // Record 1 is checked, and it is record 2 that has the same value. The same object is asked
  // again after the index was deleted, so it may not go on with what it had opened for the first
  // answer.
  EXPECT_EQ(values.Check(cursor, field, value), 0);
  ASSERT_EQ(DBIndexSet::Create(*file, orders, HBSerialKey<5>(field.GetKey()))->DeleteIndex(), 0);
  EXPECT_EQ(values.Check(cursor, field, value), 0);
}

// A session that makes records at the time knows no others that come meanwhile.
TEST_F(DBUniqueValuesTest, LongValuesOfOthersCountAtOnce) {
  unistring const code(std::u16string(300, u'x'));
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBTransaction transaction;
  ASSERT_EQ(Enter(transaction, *theirs, u"Oslo"), 0);
  // Lets this session read the table while its new record is open and before the other one is
  // stored, so that it has a picture of the table that lacks the long value.
  ASSERT_TRUE(DBRecordCursor(*theirs, orders).GetNext());
  ASSERT_EQ(Add(code), 0);
  // Refused on entering, not only by the commit.
  EXPECT_EQ(Enter(transaction, *theirs, code), 504);
}

TEST_F(DBUniqueValuesTest, ExistingValuesAreThoseOfOtherRecords) {
  ASSERT_EQ(Add(u"Oslo"), 0);
  AddFields({{u"Parent", kDataText, 0, DBField::kExisting}});
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders);
  ASSERT_TRUE(cursor.GetNext());
  // The record has "Oslo" in Code, but another field does not count, nor does the value that is
  // just being put into the record itself.
  EXPECT_EQ(Put(cursor, transaction, u"Parent", u"Oslo"), 505);  // nobody has it as a parent
}

// Somebody drops the index, and the field still asks for it.
TEST_F(DBUniqueValuesTest, BuildsAnIndexThatIsGone) {
  ASSERT_EQ(Add(u"Oslo"), 0);
  DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Code");
  ASSERT_EQ(DBIndexSet::Create(*file, orders, HBSerialKey<5>(field.GetKey()))->DeleteIndex(), 0);
  // A missing index must not be taken for an empty one, which would let the second "Oslo" in.
  EXPECT_EQ(Add(u"Oslo"), 504);
  EXPECT_EQ(Add(u"Rome"), 0);
}

// Their records lie with their user, and commits keep no index of them.
TEST_F(DBUniqueValuesTest, TemporaryTablesHaveThemToo) {
  DBSession other;
  std::shared_ptr<DBFileUser> theirs = OpenSecond(other);
  DBFieldSpec const code = MakeTempTable(*theirs, DBField::kUnique);
  DBField const field(theirs->GetTableProxy(code.GetTableKey()).GetFieldCatalog(), code.GetFieldKey());
  // The lambdas share this cursor. Creating a record moves it there, so change works on the record
  // made last unless Set has chosen another one.
  DBRecordCursor cursor(*theirs, code.GetTableKey());
  auto const change = [&](DBTransaction& transaction, char16_t const* text) {
    DBData value;
    static_cast<void>(value.SetAsText(text, theirs->GetLocale()));
    return cursor.PutData(transaction, value, code, field);
  };
  auto const enter = [&](DBTransaction& transaction, char16_t const* text) {
    DBError const error = cursor.Create(transaction);
    return error != 0 ? error : change(transaction, text);
  };
  auto const add = [&](char16_t const* text) {
    DBTransaction transaction;
    DBError const error = enter(transaction, text);
    return error != 0 ? error : transaction.Commit();
  };
  // These become records 1, 2 and 3, which the row keys further down count on.
  for (char16_t const* const text : {u"Rome", u"Bern", u"Oslo"}) EXPECT_EQ(add(text), 0);
  EXPECT_EQ(add(u"bern"), 504);
  DBTransaction transaction;
  cursor.Set(HBSerialKey<9>(3));
  ASSERT_EQ(cursor.Delete(transaction), 0);
  // The deletion is not committed yet, but within its own transaction it already frees "Oslo".
  EXPECT_EQ(enter(transaction, u"Oslo"), 0);
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(enter(transaction, u"Paris"), 0);
  // In this table the second of two equal values in one transaction is refused when it is entered,
  // whereas the orders above hear of it from the commit.
  EXPECT_EQ(enter(transaction, u"Paris"), 504);
  transaction.Abort();
  EXPECT_EQ(add(u"Paris"), 0);

  // What a record had once, others may have; what it has still when a change is taken back, they may not.
  cursor.Set(HBSerialKey<9>(1));
  ASSERT_EQ(change(transaction, u"Riga"), 0);
  // "Riga" is not committed, yet another transaction of the same session may not have it. This
  // call also moves the cursor to a new record, which is why Set is needed again before record 1
  // is changed once more.
  EXPECT_EQ(add(u"Riga"), 504);
  transaction.Abort();
  EXPECT_EQ(add(u"Rome"), 504);
  cursor.Set(HBSerialKey<9>(1));
  ASSERT_EQ(change(transaction, u"Riga"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(add(u"Riga"), 504);
  EXPECT_EQ(add(u"Rome"), 0);
  DBTempTableMgr::ClearTempTable(*theirs, code.GetTableKey());
  // "Rome" was added just before the table was cleared, so the values have to go along with the
  // records.
  EXPECT_EQ(add(u"Rome"), 0);
}

using DBUniqueValuesThreadsTest = DBUniqueValuesTest;

// The first of them also build the index, which somebody else drops all the time.
TEST_F(DBUniqueValuesThreadsTest, OneOfManySessionsGetsAValue) {
  NOT_FOR_GUESTS("Only the host's own sessions delete indexes.");
  constexpr int kSessions = 4;
  constexpr int kCodes = 20;
  ASSERT_EQ(file->SetShareable(true), 0);
  // Four sessions try the same 20 values, A to T. Each value may go to one of them, so 20 commits
  // succeed in total and the other attempts end with 504, which is no failure here. Whatever else
  // happens is kept in other.
  std::atomic<int> taken = 0;
  std::atomic<int> other = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < kSessions; ++i) {
    threads.emplace_back([&] {
      DBSession own;
      std::shared_ptr<DBFileUser> theirs;
      if (own.OpenFileUser(theirs, engine.GetPath()) != 0) return;
      for (int code = 0; code < kCodes; ++code) {
        DBTransaction transaction;
        DBError error = Enter(transaction, *theirs, unistring(std::u16string(1, char16_t(u'A' + code))));
        if (error == 0) error = transaction.Commit();
        if (error == 0) {
          ++taken;
        } else if (error != 504) {
          other = error.GetCode();
        }
      }
    });
  }
  {
    // Lives in a block of its own, so that the index goes away during the work of the sessions and
    // the dropping is over before the counts are compared.
    Meanwhile const dropping(engine, [&](DBFileUser& theirs) {
      HBSerialKey<5> const code(FieldOf(DBRecordCursor(theirs, orders), u"Code").GetKey());
      EXPECT_EQ(DBIndexSet::Create(theirs, orders, code)->DeleteIndex(), 0);
    });
    for (std::thread& thread : threads) thread.join();
  }
  EXPECT_EQ(taken, kCodes);
  EXPECT_EQ(other, 0);
}

// Whoever builds the index of a field has its definition for as long as that takes.
TEST_F(DBUniqueValuesThreadsTest, NumbersAreGivenOutBesideWhoBuildsTheirIndex) {
  NOT_FOR_GUESTS("Only the host's own sessions delete indexes.");
  AddFields(
      {{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}, {u"Ticket", kDataNumber, DBField::kEnterSerial}});
  // Enough records for building an index to take a while, so that the commits below fall into it.
  constexpr int kRecords = 3000;
  DBTransaction many;
  for (int i = 0; i < kRecords; ++i) ASSERT_EQ(DBRecordCursor(*file, orders).Create(many), 0);
  ASSERT_EQ(many.Commit(), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  Meanwhile const building(engine, [&](DBFileUser& theirs) {
    for (char16_t const* const name : {u"Id", u"Ticket"}) {
      DBField field = FieldOf(DBRecordCursor(theirs, orders), name);
      // Deleting the index first makes the following Open build it anew. Its result is ignored,
      // since it may fail when a number is being given out.
      EXPECT_EQ(DBIndexSet::Create(theirs, orders, HBSerialKey<5>(field.GetKey()))->DeleteIndex(), 0);
      HBPosition index;  // which can't be built while a number is given out
      static_cast<void>(DBIndexTree::Open(index, field, DBIndexTree::kByValue));
    }
  });
  for (int i = 1; i <= 100; ++i) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders);
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    // No number may be skipped or given twice while the index is missing or half built: the first
    // of these orders gets 3001, the last 3100. Ticket comes when the record is created and Id
    // with the commit, so both moments are tried.
    ASSERT_EQ(Get(order, u"Id"), std::to_string(kRecords + i));
    ASSERT_EQ(Get(order, u"Ticket"), std::to_string(kRecords + i));
  }
}

// In whatever order records bring their values, commits do not wait for each other. New ones get some numbers only then.
TEST_F(DBUniqueValuesThreadsTest, CommitsTakeFieldsInOneOrder) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique},
             {u"Badge", kDataText, 0, DBField::kUnique}});
  for (char16_t const* code : {u"A", u"B", u"C", u"D"}) ASSERT_EQ(Add(code), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  struct Value {
    std::uint64_t row;  // 0: a new one
    char16_t const* field;
  };
  // Each case pairs two commits that bring the fields in opposite ways. In the first, one has
  // Badge before Code and the other Code before Badge; if each took them in its own order, each
  // could hold what the other needs. In the second, a new record brings a Badge and gets its Id
  // during the commit, beside one that changes both.
  std::vector<Value> const cases[][2] = {{{{1, u"Badge"}, {2, u"Code"}}, {{3, u"Code"}, {4, u"Badge"}}},
                                         {{{1, u"Badge"}, {1, u"Id"}}, {{0, u"Badge"}}}};
  int begin = 1000;
  for (auto const& both : cases) {
    std::atomic<int> failure = 0;
    std::vector<std::thread> threads;
    for (std::vector<Value> const& values : both) {
      // The start is worked out here, on the thread of the test, before the new thread runs. The
      // threads begin at 2000, 3000, 4000 and 5000 and use at most 400 numbers each, so they never
      // enter equal values, and an error comes from something else.
      threads.emplace_back([&, next = begin += 1000]() mutable {
        DBSession own;
        std::shared_ptr<DBFileUser> theirs;
        if (own.OpenFileUser(theirs, engine.GetPath()) != 0) return;
        // An error in either thread ends both loops, so the test does not go on for long after it.
        for (int n = 0; n < 200 && failure == 0; ++n) {
          DBTransaction transaction;
          DBError error;
          for (auto const& [row, field] : values) {
            DBRecordCursor record(*theirs, orders, HBSerialKey<9>(row));
            if (row == 0 && error == 0) error = record.Create(transaction);
            if (error == 0)
              error = Put(record, transaction, field, unistring::FromASCII(std::to_string(++next)));
          }
          if (error == 0) error = transaction.Commit();
          if (error != 0) failure = error.GetCode();
        }
      });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(failure, 0);
  }
}

TEST_F(DBUniqueValuesThreadsTest, CommitsTakeFilesInOneOrder) {
  ASSERT_EQ(Add(u"A"), 0);
  UniversalPath const paths[] = {engine.GetPath(), engine.GetPath("Copy.jkd12")};
  ASSERT_EQ(file->Copy(paths[1]), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> copy;
  ASSERT_EQ(session.OpenFileUser(copy, paths[1]), 0);
  ASSERT_EQ(copy->SetShareable(true), 0);
  std::atomic<int> failure = 0;
  std::vector<std::thread> threads;
  // The first thread opens and fills the original before the copy, the second the copy before the
  // original. A commit that took the files in the order of its records could then wait for the
  // other one for ever.
  for (std::size_t i = 0; i < 2; ++i) {
    threads.emplace_back([&, i] {
      DBSession own;
      std::shared_ptr<DBFileUser> first;
      std::shared_ptr<DBFileUser> second;
      if (own.OpenFileUser(first, paths[i]) != 0 || own.OpenFileUser(second, paths[1 - i]) != 0) return;
      for (int n = 0; n < 200 && failure == 0; ++n) {
        // The suffix keeps the values of the two threads apart, such as "7x" and "7y", so a 504 is
        // not to be expected.
        unistring const text = unistring::FromASCII(std::to_string(n) + (i == 0 ? "x" : "y"));
        DBTransaction transaction;
        DBError error = Enter(transaction, *first, text);
        if (error == 0) error = Enter(transaction, *second, text);
        if (error == 0) error = transaction.Commit();
        if (error != 0) failure = error.GetCode();
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(failure, 0);
}

// Base classes are constructed in the order given, so EngineForOneThread is there before the shop
// of the fixture.
struct UniqueValuesOfOneThreadTest : EngineForOneThread, DBUniqueValuesThreadsTest {};

TEST_F(UniqueValuesOfOneThreadTest, CommitsWithOthersDoNotWaitForEachOther) {
  NOT_FOR_GUESTS("Their hosts commit.");
  AddFields({{u"Badge", kDataText, 0, DBField::kUnique}});
  for (char16_t const* code : {u"A", u"B"}) ASSERT_EQ(Add(code), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  std::atomic<int> failure = 0;
  // The two calls change different records and different fields, so their values, "0" to "199",
  // never clash although they are the same. One runs on a thread of its own, the other on that of
  // the test.
  auto const work = [&](std::uint64_t row, char16_t const* field) {
    DBSession own;
    std::shared_ptr<DBFileUser> theirs;
    // A failure to open also stops the other loop, which looks at the same variable.
    if (own.OpenFileUser(theirs, engine.GetPath()) != 0) return void(failure = -1);
    for (int n = 0; n < 200 && failure == 0; ++n) {
      DBTransaction transaction;
      DBRecordCursor record(*theirs, orders, HBSerialKey<9>(row));
      DBError error = Put(record, transaction, field, unistring::FromASCII(std::to_string(n)));
      if (error == 0) error = transaction.Commit();
      if (error != 0) failure = error.GetCode();
    }
  };
  std::thread other(work, 1, u"Code");
  work(2, u"Badge");
  other.join();
  EXPECT_EQ(failure, 0);
}

}  // namespace
}  // namespace Velmar
