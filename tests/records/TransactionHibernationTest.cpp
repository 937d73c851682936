/*
 * Checks that uncommitted work outlives the process in which it was entered. Typically a window
 * signs in, changes records in its transaction and calls SaveForHibernation(); then the file, its
 * fields, the user's rights or the disk change, and another window restores the session. The
 * result of RestoreFromHibernation() tells whether the session came back at all, and
 * window.restored whether its transaction may go on: with 307 the entered values can still be
 * read, but Commit() refuses. In the fixture, file is the test's own user of the shop file and
 * hers that of the session under test; both are handed from one session to the next.
 */
#include <fstream>
#include <random>

#include "../containers/Album.h"
#include "../files/Accounts.h"
#include "../files/PassPhrase.h"
#include "../guests/NotForGuests.h"
#include "../support/MachineClock.h"
#include "DBIndexTree.h"
#include "DBPrivileges.h"
#include "DBTableAlias.h"
#include "FunctionOfTest.h"
#include "WhileRecordsChange.h"
#include "Window.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/schema/FileOpenings.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {
namespace {

// Prepares the shop file with its orders and Ann's account, and has the steps that the tests
// share: working and going to sleep, replacing the file, changing rights, and restoring. The
// helpers use ASSERT macros, which only leave the helper itself, so a test that can't go on after
// a failure wraps the call in ASSERT_NO_FATAL_FAILURE.
class TransactionHibernationTest : public Album {
protected:
  // The folder for temporary files is set before the base fixture starts, so that anything opened
  // there already uses the test's own folder.
  void SetUp() override {
    ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);  // where a user has one saved state
    Album::SetUp();
    // They become records 1 to 4, each with quantity 1 and price 2, so that the text of the last
    // one is "4 Dora 1 x 2 = 2". The tests address them by these numbers.
    for (char16_t const* const customer : {u"Ann", u"Ben", u"Cleo", u"Dora"}) AddOrder(customer, u"1", u"2");
    // The windows that sign in with this name and password have the rights of data entry until a
    // test gives the account another set.
    AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
  }
  void TearDown() override {
    // This comes before TMPDIR is set back, as the saved state lies in the folder that it names
    // until then.
    DBSession::DeleteHibernationState(true);
    ::setenv("TMPDIR", "/tmp", 1);
  }
  // As if her process had been killed: the file knows of none of her numbers.
  void GoBackTo(UniversalPath const& copy) {
    // The rename uses the copy up, so a test that goes back in each round has to copy again. The
    // file must be closed by then, or its old user would go on with the file that has been
    // replaced.
    ASSERT_EQ(File(copy).Rename(engine.GetPath()), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    // Shared, it can be opened by a window while the test's user stays in it.
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  // The first order has changed, the second is only looked at, the third is to go, and there is a new one with pictures.
  void Work(Window& window) {
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    // Opening alone is enough to take the record into the transaction. The cursor then moves on,
    // but the lock stays with window.work.
    ASSERT_EQ(order.OpenRow(window.work), 0);
    ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
    ASSERT_EQ(Put(order, window.work, u"Customer", longName), 0);
    order.Set(HBSerialKey<9>(2));
    ASSERT_EQ(order.OpenRow(window.work), 0);
    order.Set(HBSerialKey<9>(3));
    // The record is only marked to go: others still see it until the transaction is committed.
    ASSERT_EQ(order.Delete(window.work), 0);
    DBRecordCursor made(*file, orders);
    ASSERT_EQ(made.Create(window.work), 0);
    // Kept because the cursor is gone when the test looks for the record again.
    newRow = made.GetRowKey().GetValue();
    ASSERT_EQ(Put(made, window.work, u"Customer", u"Emil"), 0);
    // Secure and Open are the fields whose pictures can't be restored without their folder, as
    // WaitsForTheFolderOfPictures shows. Inside isn't tried there, so the three together cover
    // more than one way of storing.
    for (char16_t const* const field : {u"Inside", u"Secure", u"Open"})
      ASSERT_EQ(PutPicture(made, window.work, field, picture), 0);
  }
  // Then its process goes, and others come.
  void WorkAndLeave() {
    // The member changes hands here. The session closes it, the window opens the same path into
    // it, and when the window is gone the session opens it again. So Work() runs on Ann's user and
    // with her rights, and afterwards file is the test's user once more.
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      Work(window);
      // Nothing has been committed, so when the window ends after this line her changes are to be
      // found in the saved state and not among the records that others see.
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  // Only fails when the session can't be brought back. What became of the transaction is left in
  // window.restored for the test to check, since 307 is what many of them expect. It demands
  // exactly one open file, so a session with two has to be restored without it.
  void Restore(Window& window) {
    ASSERT_EQ(window.RestoreFromHibernation(), 0);
    auto const open = window.GetFileUserListCopy();
    ASSERT_EQ(open.size(), 1u);
    hers = open.front();
  }
  // Reads through the restored session's user, which sees the values in its own open transaction.
  // GetOrders(*file) reads through the test's user and shows only what is committed.
  std::string GetOfHers(std::uint64_t row, char16_t const* name) {
    return Get(DBRecordCursor(*hers, orders, HBSerialKey<9>(row)), name);
  }
  // Others enter 9 while she sleeps.
  void EnterRateAndLeave(bool asScript) {
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      // The account stays Ann's, but with true its limits no longer hold, as for a script that
      // runs with all rights.
      if (asScript) file->SetPrivileges(file->GetUserAccountKey(), true);
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      ASSERT_EQ(Put(order, window.work, u"Rate", u"7"), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    {
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      // This transaction ends without a commit, and yet the 9 stays: the tests that call this use
      // a global field, whose value doesn't wait for a commit.
      DBTransaction transaction;
      ASSERT_EQ(Put(order, transaction, u"Rate", u"9"), 0);
    }
  }
  void LetHerOnlyRead(HBSerialKey<5> const& field) {
    DBPrivileges rights(*file, KUnknown);
    // Editing is limited by the formula 1, which is true for each record. So it isn't the record
    // that stops her but the level of the one field below.
    LimitRecords(rights, orders, {DBAccess::kView}, DBAccess::kEdit, u"1");
    rights.SetFieldAccess(orders, field, DBAccessLevel::kReadOnly);
    GiveHer(rights);
  }
  void GiveHer(DBPrivileges& rights) {
    // The set is stored first, so that the key which the account takes next belongs to one that
    // exists.
    ASSERT_EQ(rights.Commit(), 0);
    DBUserAccount ann(*file, u"Ann");
    ASSERT_EQ(ann.Open(), 0);
    ann.SetPrivilegesKey(HBSerialKey<7>(rights.GetKey()));
    ASSERT_EQ(ann.Commit(), 0);
  }
  void EnterPictureAndLeave(char16_t const* field, std::string const& bytes) {
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
      ASSERT_EQ(PutPicture(order, window.work, field, bytes), 0);
      // Creating moves the same cursor on to the new record. The quantity and the picture above
      // are in record 1, while newRow and the customer belong to the new one.
      ASSERT_EQ(order.Create(window.work), 0);
      newRow = order.GetRowKey().GetValue();
      ASSERT_EQ(Put(order, window.work, u"Customer", u"Emil"), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  // Takes the caller's window because that one has already tried to restore and failed; the second
  // try has to succeed in the same session. It commits and closes everything at the end, so that
  // the caller's loop can start its next round with the file closed.
  void ExpectAllWithPicture(Window& window, char16_t const* field, std::string const& bytes) {
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, 0);
    EXPECT_TRUE(GetPicture(DBRecordCursor(*hers, orders, HBSerialKey<9>(1)), field) == bytes);
    EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
    EXPECT_EQ(window.work.Commit(), 0);
    // CloseAllFileUsers() answers 13 while somebody still holds a user, as the end of
    // GoesOnWhereItsFileHasAnotherPath shows, so the reference has to go first.
    hers.reset();
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
  }
  // The disk had failed when she was put to sleep. What she had entered is there.
  void ExpectAllWithoutDisk() {
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, 307);
    // Quantity 5 and the long name were in her transaction only, as the file still has Ann with
    // quantity 1.
    EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
    EXPECT_EQ(GetOfHers(1, u"Customer"), longName.ToUTF8());
    EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
  }

  // Each test gets a fixture object of its own and so a fresh folder, and a state that one test
  // leaves can't be taken up by the next.
  TestFolder const temporary;
  std::string const picture = Noise(5000, 1);
  // The letter takes two bytes in UTF-8, so ToUTF8() gives 40000 bytes. A value of this length
  // shows that long texts come back whole, too.
  unistring const longName = unistring(20000, u'ł');
  // The number that the new record had before the sleep. Reading with it after a restore also
  // checks that the record has kept it.
  std::uint64_t newRow = 0;
  std::shared_ptr<DBFileUser> hers;
};

TEST_F(TransactionHibernationTest, GoesOnInAnotherProcess) {
  WorkAndLeave();
  Window window;
  Restore(window);
  ASSERT_EQ(window.restored, 0);
  // The four are record 1 that was changed, 2 that was only opened, 3 that is to go, and the new
  // one.
  EXPECT_EQ(window.work.GetRowCount(), 4);
  EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
  DBTransaction others;
  // The restored transaction has its locks again, also for record 2 in which nothing was changed,
  // so another transaction gets 301 for each.
  for (std::uint64_t const row : {1, 2, 3})
    EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(row)).OpenRow(others), 301) << row;
  // For the test's user nothing has happened yet: record 3 is still there and the new one isn't,
  // which leaves four.
  EXPECT_EQ(GetOrders(*file).size(), 4u);
  ASSERT_EQ(window.work.Commit(), 0);
  hers.reset();
  // Now record 3 is gone and the new one is there as number 5. The first total is 5 x 2 = 10, so
  // it was worked out with the quantity that was entered before the sleep. Emil's order has no
  // quantity or price and thus an empty total.
  EXPECT_EQ(GetOrders(*file), (Orders{"1 " + longName.ToUTF8() + " 5 x 2 = 10", "2 Ben 1 x 2 = 2",
                                      "4 Dora 1 x 2 = 2", "5 Emil  x  = "}));
  DBRecordCursor const made(*file, orders, HBSerialKey<9>(newRow));
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    DBData value;
    EXPECT_EQ(GetValue(made, field, value), 0);
    EXPECT_TRUE(Content(value) == picture) << "as it was put";
  }
}

TEST_F(TransactionHibernationTest, GivesTheTableBackWithTheLastRecord) {
  WorkAndLeave();
  Window window;
  Restore(window);
  ASSERT_EQ(window.restored, 0);
  // Taking a row out of the transaction gives its lock back. All four have to go before the table
  // itself is free.
  for (std::uint64_t const row : {std::uint64_t{1}, std::uint64_t{2}, std::uint64_t{3}, newRow})
    EXPECT_EQ(window.work.RemoveRow(DBRecordCursor(*hers, orders, HBSerialKey<9>(row))), 0);
  // An exclusive lock on the whole table can't be had while a transaction still holds something in
  // it, so this succeeds only if the restored session keeps count of its records as the first one
  // did.
  DBLock table(DBLockUser(*file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*file, orders), kDBLockX);
  EXPECT_EQ(table.Lock(0), 0);
}

// With the price of the original, which their maker may not enter.
TEST_F(TransactionHibernationTest, CopiesGoOn) {
  ASSERT_EQ(file->SetShareable(true), 0);
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  for (DBAccess::Selector const right : {DBAccess::kCreate, DBAccess::kView})
    access.SetRowAccessLevel(right, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(orders, access);
  // Eve may make records and write all other fields, but the price she may only look at. A restore
  // that checked the copied price like an entered one would refuse her record.
  set.SetFieldAccess(orders, FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey(),
                     DBAccessLevel::kReadOnly);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"pear", set.GetKey());
  {
    Window window(DBAuthenticationInfo(u"Eve", u"pear"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    DBRecordCursor const original(*hers, orders, HBSerialKey<9>(1));
    DBRecordCursor copy(*hers, orders);
    // With an original given, the new record starts with the values of order 1, including the
    // price 2.
    ASSERT_EQ(copy.Create(window.work, &original), 0);
    ASSERT_EQ(Put(copy, window.work, u"Quantity", u"4"), 0);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  hers.reset();
  // The total is 4 x 2 = 8. The 4 is Eve's, and the 2 comes from the original and has outlived the
  // sleep.
  EXPECT_EQ(GetOrders(*file).back(), "5 Ann 4 x 2 = 8");
}

TEST_F(TransactionHibernationTest, NumbersThatReplaceRefusedOnesStay) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit, DBField::kUnique}});
  ASSERT_EQ(file->SetShareable(true), 0);
  DBTransaction transaction;
  DBRecordCursor first(*file, orders, HBSerialKey<9>(1));
  // Record 1 takes the number by hand, and the field's own count doesn't learn of it.
  ASSERT_EQ(Put(first, transaction, u"Id", u"1"), 0);  // which the next one is to get
  ASSERT_EQ(transaction.Commit(), 0);
  std::uint64_t row = 0;
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    DBRecordCursor order(*hers, orders);
    ASSERT_EQ(order.Create(window.work), 0);
    // The commit enters the serial number 1, which record 1 already has, and is refused. The new
    // record stays in the transaction, so she can still correct it.
    EXPECT_EQ(window.work.Commit(), kErrorNotUnique);
    // From here on the number is hers. If the saved state didn't tell this, the commit after the
    // restore would enter a serial number over the 7.
    ASSERT_EQ(Put(order, window.work, u"Id", u"7"), 0);
    row = order.GetRowKey().GetValue();
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  Window window;
  Restore(window);
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  EXPECT_EQ(GetOfHers(row, u"Id"), "7");
}

// One leaves to the commit what it couldn't do at once, and the other has brought its own numbers.
TEST_F(TransactionHibernationTest, ImportsGoOn) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  ASSERT_EQ(file->SetShareable(true), 0);
  std::uint64_t rows[2] = {};
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    // The unfinished record comes first, and the flag is also the index: rows[1] is the unfinished
    // one, rows[0] the one with its own number.
    for (bool const isUnfinished : {true, false}) {
      DBRecordCursor order(*hers, orders);
      HBTempPosition fields(hers->GetTempFile());
      HBSerialKey<5> const id(FieldOf(order, u"Id").GetKey());
      // Names the field that the import brings: Quantity for the unfinished record, and Id for the
      // other, whose number must then not be replaced.
      fields.Put(FieldOf(order, isUnfinished ? u"Quantity" : u"Id").GetKey(), nullptr, 0);
      static_cast<void>(order.DeferDependencies(window.work, fields, isUnfinished));
      ASSERT_EQ(order.Create(window.work), 0);
      rows[isUnfinished] = order.GetRowKey().GetValue();
      if (!isUnfinished) {
        ASSERT_EQ(Put(order, window.work, u"Id", u"7"), 0);
        continue;
      }
      ASSERT_EQ(Put(order, window.work, u"Price", u"2"), 0);
      ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
      HBKey<30> field;
      // This is the place of the definition of Id in the table's catalog, and a lock on it works
      // like somebody who is editing the field.
      field.Concat(orders, KCatalog, KItems, id);
      DBLock edit(DBLockUser(*file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*file, field),
                  kDBLockW);
      ASSERT_EQ(edit.Lock(0), 0);
      // It runs while the definition of Id is locked by another transaction, so what depends on
      // that field can't be done now and is left to the commit. The lock is given back before the
      // save, as the later commit needs the definition.
      order.DoDeferredDependencies(window.work);
      ASSERT_EQ(edit.Unlock(0), 0);
    }
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  Window window;
  Restore(window);
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  // The restored commit has caught up with both: the serial number 1 was entered, and the total is
  // 5 x 2 = 10.
  EXPECT_EQ(GetOfHers(rows[true], u"Id") + " " + GetOfHers(rows[true], u"Total"), "1 10");
  // No serial number has been entered over the one that the import brought.
  EXPECT_EQ(GetOfHers(rows[false], u"Id"), "7");
}

// While she sleeps, somebody edits that the field enters them at once.
TEST_F(TransactionHibernationTest, NewRecordsHaveTheirNumbers) {
  AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit}});
  ASSERT_EQ(file->SetShareable(true), 0);
  std::uint64_t row = 0;
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    DBRecordCursor order(*hers, orders);
    ASSERT_EQ(order.Create(window.work), 0);
    row = order.GetRowKey().GetValue();
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  // Her record was made while the number was to come with the commit, so it has none yet. With the
  // new option numbers are given when a record is made, which is past for this one. It still has
  // to get its 1.
  ChangeField(u"Id", [](DBField& id) { id.SetOptions(DBField::kEnterSerial); });
  Window window;
  Restore(window);
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  EXPECT_EQ(GetOfHers(row, u"Id"), "1");
}

// A kept one, and one that was open. What others delete meanwhile has gone from them, and what they make has the numbers of what she had
// made.
TEST_F(TransactionHibernationTest, FoundSetsGoAlong) {
  // Copied before she makes anything, so in this copy the numbers 5 and 6 haven't been given out.
  UniversalPath const copy = engine.GetPath("Copy.jkd12");
  ASSERT_EQ(file->Copy(copy), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  // Takes hers by reference, so the same function opens the sets of the first session and later
  // those of the restored one.
  auto const open = [&](std::uint32_t name) {
    return DBResultSet::Create(*hers, orders, HBSerialKey<5>(name));
  };
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    std::shared_ptr<DBResultSet> kept = open(1);
    // The last pointer to this set is dropped before the save. Being persistent, it must be saved
    // nevertheless.
    kept->SetPersistence(true);
    std::shared_ptr<DBResultSet> const used = open(2);
    std::shared_ptr<DBResultSet> const all = open(3);
    all->IncludeAll(true);
    for (std::uint64_t const row : {1, 2, 4}) {
      kept->AddRow(DBRow(HBSerialKey<9>(row)));
      used->AddRow(DBRow(HBSerialKey<9>(row)));
    }
    kept.reset();
    for (char16_t const* const customer : {u"Emil", u"Fay"}) {
      // A record that is made through a set's cursor joins that set. So Emil and Fay are in the
      // used set, but not in the kept one.
      DBRecordCursor made(used);
      ASSERT_EQ(made.Create(window.work), 0);
      ASSERT_EQ(Put(made, window.work, u"Customer", customer), 0);
      // The second round replaces the first, which leaves Fay as the current record of both sets.
      used->SetDefaultRowKey(made.GetRowKey());
      all->SetDefaultRowKey(made.GetRowKey());
    }
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  ASSERT_NO_FATAL_FAILURE(GoBackTo(copy));
  {
    DBTransaction transaction;
    ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(2)).Delete(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  // Gus gets number 5, which Emil had in her session. Her new records have to move to other
  // numbers, and the saved sets must follow them.
  AddOrder(u"Gus", u"1", u"1");
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  auto const getCustomers = [&](std::uint32_t name) {
    std::string customers;
    for (DBRecordCursor order(open(name)); order.GetNext();) customers += Get(order, u"Customer") + " ";
    return customers;
  };
  std::shared_ptr<DBResultSet> const used = open(2);
  // The key of the current record was saved with the old number, and it has to lead to Fay under
  // her new one.
  for (auto const& set : {used, open(3)})
    EXPECT_EQ(Get(DBRecordCursor(*hers, orders, set->GetDefaultRowKey()), u"Customer"), "Fay");
  // The rows were 1, 2 and 4, and Ben has been deleted meanwhile.
  EXPECT_EQ(getCustomers(1), "Ann Dora ");
  // If the set had kept the old numbers, Gus would be in it in place of Emil.
  EXPECT_EQ(getCustomers(2), "Ann Dora Emil Fay ");
}

TEST_F(TransactionHibernationTest, FoundSetsHaveNothingThatOthersHaveMadeInAnOlderCopy) {
  UniversalPath const copy = engine.GetPath("Copy.jkd12");
  ASSERT_EQ(file->Copy(copy), 0);
  // Emil gets number 5 after the copy was made. When the copy returns, this number is free again.
  AddOrder(u"Emil", u"1", u"1");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*hers, orders, HBSerialKey<5>(1), false);
    found->SetPersistence(true);
    // Row 5 means Emil here, who is committed and not part of her transaction, so no restore can
    // bring him back.
    for (std::uint64_t const row : {1, 5}) found->AddRow(DBRow(HBSerialKey<9>(row)));
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  MachineClock::isAhead = -3600;  // it has been set back, too
  ASSERT_NO_FATAL_FAILURE(GoBackTo(copy));
  // Gus takes number 5 in the older copy and must not be mistaken for Emil.
  AddOrder(u"Gus", u"1", u"1");
  // The offset is static and would otherwise shift the clock for everything that follows.
  MachineClock::isAhead = 0;
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  // Only record 1 is left, as row 5 is now somebody whom her set never had.
  EXPECT_EQ(DBResultSet::Create(*hers, orders, HBSerialKey<5>(1))->GetRowCount(), 1);
  // Who knows only one that had a later clock may have seen the file before it had noted any.
  DBFile const& shop = *file->GetMainFile();
  // An ID one above the file's own is one that this copy has no note of. The last row that both
  // are sure to share must then lie below 5.
  EXPECT_LT(FileOpenings(HBPosition(&shop, KNull)).FindLast(orders, {shop.GetIncarnationID() + 1}), 5u);
}

// Each gets the number that the next one had.
TEST_F(TransactionHibernationTest, FoundSetsKeepTheNewRecordsOfAllTransactions) {
  UniversalPath const copy = engine.GetPath("Copy.jkd12");
  ASSERT_EQ(file->Copy(copy), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    DBTransaction second;
    // The window has to know of the second transaction before it saves, or only its own would be
    // in the saved state.
    window.second = &second;
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*hers, orders, HBSerialKey<5>(1), false);
    std::shared_ptr<DBRecordSet> const all = DBRecordSet::Create(*hers, orders);
    // Emil becomes number 5 in the window's own transaction and Fay number 6 in the second, but
    // both are in the same set.
    for (auto const& [changes, customer] : {std::pair(&window.work, u"Emil"), std::pair(&second, u"Fay")}) {
      DBRecordCursor made(found);
      ASSERT_EQ(made.Create(*changes), 0);
      ASSERT_EQ(Put(made, *changes, u"Customer", customer), 0);
      found->SetDefaultRowKey(made.GetRowKey());
      // The set of all records stops at Emil while the found set goes on to Fay, so the two
      // current records can be told apart after the restore.
      if (changes == &window.work) all->SetDefaultRowKey(made.GetRowKey());
    }
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  ASSERT_NO_FATAL_FAILURE(GoBackTo(copy));
  // Gus takes 5, so Emil moves to 6 and Fay to 7. Renumbering the set one transaction after the
  // other would take the new 6 of Emil for the old 6 of Fay and lose one of them.
  AddOrder(u"Gus", u"1", u"1");
  Window window;
  DBTransaction second;
  // The restored session needs a place for the second transaction, too, and it must be there
  // before the restore begins.
  window.second = &second;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*hers, orders, HBSerialKey<5>(1));
  std::string customers;
  for (DBRecordCursor order(found); order.GetNext();) customers += Get(order, u"Customer") + " ";
  EXPECT_EQ(customers, "Emil Fay ");
  auto const getCurrent = [&](DBRowSet const& set) {
    return Get(DBRecordCursor(*hers, orders, set.GetDefaultRowKey()), u"Customer");
  };
  EXPECT_EQ(getCurrent(*found), "Fay");
  EXPECT_EQ(getCurrent(*DBRecordSet::Create(*hers, orders)), "Emil");
  second.Abort();
}

TEST_F(TransactionHibernationTest, FoundSetsHaveAgainWhatIsNotDeletedAfterAll) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto const open = [&] { return DBResultSet::Create(*hers, orders, HBSerialKey<5>(1), false); };
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    std::shared_ptr<DBResultSet> const found = open();
    for (std::uint64_t const row : {1, 2}) found->AddRow(DBRow(HBSerialKey<9>(row)));
    // Record 3 was never in the found set, so it must not come into it when the deletion is
    // undone. Record 2 was.
    for (std::uint64_t const row : {2, 3})
      ASSERT_EQ(DBRecordCursor(*hers, orders, HBSerialKey<9>(row)).Delete(window.work), 0);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  // In the first round the set is opened before the transaction is aborted, in the second only
  // afterwards. So the record has to return to a set that is in memory and also to one that is
  // still stored.
  for (bool const isOpen : {true, false}) {
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    std::shared_ptr<DBResultSet> found = isOpen ? open() : nullptr;
    if (isOpen) {
      EXPECT_EQ(found->GetRowIdList().GetCount(), 1);
      // This is saved before the abort, so the second round again finds both deletions open.
      ASSERT_EQ(window.SaveForHibernation(), 0);  // for the next round
    }
    window.work.Abort();
    found = open();
    // Rows 1 and 2 are there again, and 3 is still none of the set's.
    EXPECT_EQ(found->GetRowIdList().GetCount(), 2);
    EXPECT_TRUE(found->HasRow(HBSerialKey<9>(2)));
    found.reset();
    hers.reset();
  }
}

// A new record gets another number, as somebody has added one meanwhile. That of another file's table stays what it is.
TEST_F(TransactionHibernationTest, FoundSetsOfOtherFilesStayAsTheyWere) {
  UniversalPath const copy = engine.GetPath("Copy.jkd12");
  UniversalPath const other = engine.GetPath("Other.jkd12");
  ASSERT_EQ(file->Copy(copy), 0);
  ASSERT_EQ(file->Copy(other), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  HBSerialKey<9> found;
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    DBRecordCursor made(*hers, orders);
    ASSERT_EQ(made.Create(window.work), 0);
    ASSERT_EQ(Put(made, window.work, u"Customer", u"Emil"), 0);
    // From here on hers is the user of the other file, while the new record of the shop file stays
    // in the window's transaction.
    ASSERT_EQ(window.OpenFileUser(hers, other), 0);
    DBTransaction transaction;
    DBRecordCursor stored(DBResultSet::Create(*hers, orders, HBSerialKey<5>(1)));
    ASSERT_EQ(stored.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    found = stored.GetRowKey();
    // Both files were equal, so each gave its new record the same number. Without this the test
    // would prove nothing, as a mix-up of the files couldn't be seen.
    ASSERT_EQ(found, made.GetRowKey());
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  ASSERT_NO_FATAL_FAILURE(GoBackTo(copy));
  AddOrder(u"Gus", u"1", u"1");
  Window window;
  // The helper isn't used here because it demands exactly one open file, and this session had two.
  ASSERT_EQ(window.RestoreFromHibernation(), 0);
  ASSERT_EQ(window.OpenFileUser(hers, other), 0);
  // In the shop file Gus has taken the number, and Emil gets another one. The set in the other
  // file has to keep the old one, as its record was committed there.
  EXPECT_TRUE(DBResultSet::Create(*hers, orders, HBSerialKey<5>(1))->HasRow(found));
}

// Whoever shares a file has global values of his own.
TEST_F(TransactionHibernationTest, GlobalValuesGoAlong) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}, {u"Logo", kDataContainer, DBField::kGlobal}});
  ASSERT_EQ(file->SetShareable(true), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(hers, engine.GetPath()), 0);
    DBRecordCursor order(*hers, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, window.work, u"Rate", u"7"), 0);
    ASSERT_EQ(PutPicture(order, window.work, u"Logo", picture), 0);
    // Neither value is lost by this, as global values don't belong to the transaction. They have
    // to be saved with the file's user.
    window.work.Abort();
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  Window window;
  Restore(window);
  EXPECT_EQ(GetOfHers(1, u"Rate"), "7");
  DBData value;
  EXPECT_EQ(GetValue(DBRecordCursor(*hers, orders, HBSerialKey<9>(1)), u"Logo", value), 0);
  EXPECT_TRUE(Content(value) == picture);
  // The test's user shares the file and has values of its own, in which her 7 must not appear.
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Rate"), "");
}

// Those that were not her own are as others have left them, and none goes into another field.
TEST_F(TransactionHibernationTest, GlobalValuesFollowTheirFields) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal},
             {u"Fee", kDataNumber, DBField::kGlobal, 0, u"Rate * 2"},
             {u"Motto", kDataText, DBField::kGlobal},
             {u"Logo", kDataContainer, DBField::kGlobal}});
  // Writes through whoever file belongs to at that moment: the test's user first, then Ann's, then
  // the test's again.
  auto const put = [&](char16_t const* name, char16_t const* text) {
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    DBTransaction transaction;
    ASSERT_EQ(Put(order, transaction, name, text), 0);
  };
  put(u"Motto", u"old");
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  // The first round changes the fields that she has values for. The second puts an older copy in
  // the place of the file, where a new field gets the number of one that only she knew.
  for (bool const isBackup : {false, true}) {
    SCOPED_TRACE(isBackup);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    if (isBackup) {
      // Copied before Diary is added, so that News, added to the copy later, gets the same number
      // as Diary had.
      ASSERT_EQ(file->Copy(backup), 0);
      AddFields({{u"Diary", kDataText, DBField::kGlobal}});
    }
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      put(u"Rate", u"7");
      if (isBackup) {
        put(u"Diary", u"for nobody");
      } else {
        DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
        ASSERT_EQ(PutPicture(order, window.work, u"Logo", picture), 0);
      }
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    if (isBackup) {
      ASSERT_EQ(File(backup).Rename(engine.GetPath()), 0);
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    put(u"Motto", u"new");
    if (isBackup) {
      AddFields({{u"News", kDataText, DBField::kGlobal}});
    } else {
      // Her picture can't become the text of this field, so it is dropped, and the field stays
      // empty.
      ChangeField(u"Logo", [](DBField& field) { field.SetDataType(kDataText); });
      // Her saved result was 7 * 2 = 14. With the new formula it must be worked out again, which
      // gives 7 * 3 = 21.
      ChangeField(u"Fee", [](DBField& field) {
        ASSERT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(u"Rate * 3"))), 0);
      });
    }
    ASSERT_EQ(session.CloseFileUser(file), 0);
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    // She has the file alone here, so closing it leaves her values in it, and the test's user
    // reads them from there.
    hers.reset();
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    DBRecordCursor const order(*file, orders, HBSerialKey<9>(1));
    // Rate is her own entry. Motto was only what she had found, so the newer one of the others
    // stays.
    EXPECT_EQ(Get(order, u"Rate") + " " + Get(order, u"Fee") + " " + Get(order, u"Motto"), "7 21 new");
    // The field with the changed type has nothing of the picture, and News has nothing of her
    // diary.
    EXPECT_EQ(Get(order, isBackup ? u"News" : u"Logo"), "");
  }
}

// Closing the file stores them, so that it has the same when she sleeps again.
TEST_F(TransactionHibernationTest, GlobalValuesStayHersHoweverOftenSheSleeps) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  auto const put = [&](char16_t const* rate) {
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    DBTransaction transaction;
    ASSERT_EQ(Put(order, transaction, u"Rate", rate), 0);
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    put(u"7");
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  {
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    // Nothing is entered between the two sleeps. The second state has to say again that the 7 is
    // hers, although it may by now equal what the file has.
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  // The file has 9 from here on, so a state that had forgotten whose the 7 was would show the 9
  // instead.
  put(u"9");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(GetOfHers(1, u"Rate"), "7");
}

// Others have stored theirs since she stored hers.
TEST_F(TransactionHibernationTest, GlobalValuesThatSheHasStoredAreNotStoredAgain) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}, {u"Motto", kDataText, DBField::kGlobal}});
  auto const store = [&](DBFileUser& user, char16_t const* name, char16_t const* text) {
    DBRecordCursor order(user, orders, HBSerialKey<9>(1));
    DBTransaction transaction;
    ASSERT_EQ(Put(order, transaction, name, text), 0);
    // Stores the global values at once and not only when the file is closed, so the two users can
    // do it one after the other.
    ASSERT_EQ(user.GetTableProxy(orders).UploadGlobalRecord(), 0);
  };
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    hers = OpenSecond(window);
    store(*hers, u"Rate", u"7");
    // This is stored after hers, so the file has 9 while she still has 7.
    store(*file, u"Rate", u"9");
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  // Storing the motto must not send her old rate along with it. She had already stored that one,
  // and the 9 is newer.
  store(*hers, u"Motto", u"new");
  EXPECT_EQ(GetOfHers(1, u"Rate"), "7");
  // A new session has no values of its own yet and shows what the file has.
  DBSession next;
  std::shared_ptr<DBFileUser> const fresh = OpenSecond(next);
  DBRecordCursor const order(*fresh, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Get(order, u"Rate") + " " + Get(order, u"Motto"), "9 new");
}

// Who has the file alone leaves them for others, but not where he may only look by now.
TEST_F(TransactionHibernationTest, GlobalValuesFollowTheRightsOfTheirUser) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  HBSerialKey<5> const rate(FieldOf(DBRecordCursor(*file, orders), u"Rate").GetKey());
  ASSERT_NO_FATAL_FAILURE(EnterRateAndLeave(false));
  // Comes after she has entered her 7, which she was still allowed to do then. It is the right at
  // the time of the restore that counts.
  ASSERT_NO_FATAL_FAILURE(LetHerOnlyRead(rate));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  // Closing would leave her 7 in the file, as in GlobalValuesFollowTheirFields, if she might still
  // write the field.
  hers.reset();
  ASSERT_EQ(window.CloseAllFileUsers(), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Rate"), "9");
}

// The session was saved while a script had all rights.
TEST_F(TransactionHibernationTest, GlobalValuesOfScriptsStay) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  HBSerialKey<5> const rate(FieldOf(DBRecordCursor(*file, orders), u"Rate").GetKey());
  // Here the right is taken before she enters anything, so the 7 can only come from the script,
  // and it stays after the restore.
  ASSERT_NO_FATAL_FAILURE(LetHerOnlyRead(rate));
  ASSERT_NO_FATAL_FAILURE(EnterRateAndLeave(true));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(Get(DBRecordCursor(*hers, orders, HBSerialKey<9>(1)), u"Rate"), "7");
}

// Hers are none any more where she may only look by now, but what a script has entered for her stays.
TEST_F(TransactionHibernationTest, ValuesOfScriptsStay) {
  NOT_FOR_GUESTS("a host takes nothing by the rights of a guest's script");
  HBSerialKey<5> const price(FieldOf(DBRecordCursor(*file, orders), u"Price").GetKey());
  // In the first round she enters the price herself and loses the right later. In the second the
  // right is still gone, and only the script can enter it.
  for (bool const isByScript : {false, true}) {
    SCOPED_TRACE(isByScript);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      HBKey<30> const account(file->GetUserAccountKey());
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
      if (isByScript) {
        EXPECT_EQ(Put(order, window.work, u"Price", u"7"), kErrorNoWriteAccess);
        file->SetPrivileges(account, true);
      }
      ASSERT_EQ(Put(order, window.work, u"Price", u"7"), 0);
      // The rights are her own again before the save. So the state has to tell for each value by
      // whose right it was entered, as the rights at that moment say nothing about it.
      file->SetPrivileges(account, false);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    // The set of rights stays in the file, so the second round starts with it.
    if (!isByScript) {
      ASSERT_NO_FATAL_FAILURE(LetHerOnlyRead(price));
    }
    ASSERT_EQ(file->SetShareable(true), 0);
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, isByScript ? 0 : 307);
    // She can read both values in either case, even where the commit is refused.
    EXPECT_EQ(GetOfHers(1, u"Quantity") + " x " + GetOfHers(1, u"Price"), "5 x 7");
    EXPECT_EQ(window.work.Commit() == 0, isByScript);
    hers.reset();
  }
  // Only the second round was committed, which gives 5 x 7 = 35.
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 5 x 7 = 35");
}

// She may only look at records. What a script has done with them for her she commits, also when she has slept meanwhile.
TEST_F(TransactionHibernationTest, RecordsOfScriptsStay) {
  DBPrivileges rights(*file, KUnknown);
  AllowRecords(rights, orders, {DBAccess::kView});
  ASSERT_EQ(rights.Commit(), 0);
  DBUserAccount ann(*file, u"Ann");
  ASSERT_EQ(ann.Open(), 0);
  ann.SetPrivilegesKey(HBSerialKey<7>(rights.GetKey()));
  ASSERT_EQ(ann.Commit(), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    HBKey<30> const account(file->GetUserAccountKey());
    // Her own rights don't even let her open the record, so all that follows is the script's work.
    EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).OpenRow(window.work), kErrorNoRecordAccess);
    file->SetPrivileges(account, true);
    Work(window);
    file->SetPrivileges(account, false);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 0);
  // She commits with rights that allow nothing but looking. The restored transaction must not
  // check the script's changes against them.
  EXPECT_EQ(window.work.Commit(), 0);
  EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
  EXPECT_FALSE(DBRecordCursor(*hers, orders, HBSerialKey<9>(3)).RowExists());
  EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
}

// She may change and delete her own orders, and finish what she has made. With others a script has worked for her.
TEST_F(TransactionHibernationTest, RecordsThatRulesKeepFromHerStay) {
  // Of the four orders only the first is Ann's by this rule.
  constexpr char16_t const* kIsHers = u"Customer = Get ( AccountName )";
  DBPrivileges rights(*file, KUnknown);
  LimitRecords(rights, orders, {DBAccess::kView, DBAccess::kCreate}, DBAccess::kEdit, kIsHers);
  DBAccess access = rights.GetTableAccess(orders);
  // The helper above has set the rule for editing, and deleting gets the same one here.
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kLimitedRows);
  rights.SetTableAccess(orders, access);
  ASSERT_EQ(rights.SetCalculation(orders, DBAccess::kDelete,
                                  file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                                  Text(unistring(kIsHers)), Locale()),
            0);
  ASSERT_NO_FATAL_FAILURE(GiveHer(rights));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    DBRecordCursor made(*file, orders);
    ASSERT_EQ(made.Create(window.work), 0);
    ASSERT_EQ(Put(made, window.work, u"Customer", u"Emil"), 0);
    ASSERT_EQ(window.work.Commit(), 0);
    // This record's customer is Emil, so the rule doesn't hold for it, and it is already
    // committed. She may still change it because she made it in this session, and the restored one
    // has to know that.
    ASSERT_EQ(Put(made, window.work, u"Quantity", u"3"), 0);
    HBKey<30> const account(file->GetUserAccountKey());
    // The same two steps are refused with her own rights and then succeed with those of the
    // script.
    for (bool const isByScript : {false, true}) {
      DBError const answer = isByScript ? DBError() : DBError(kErrorNoRecordAccess);
      file->SetPrivileges(account, isByScript);
      DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
      EXPECT_EQ(Put(order, window.work, u"Quantity", u"5"), answer);
      EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(3)).Delete(window.work), answer);
    }
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 0);
  // The session was saved while the script still had all rights. They must not come back with it:
  // an order that isn't hers and wasn't touched is closed to her.
  EXPECT_EQ(DBRecordCursor(*hers, orders, HBSerialKey<9>(4)).OpenRow(window.work), kErrorNoRecordAccess);
  EXPECT_EQ(window.work.Commit(), 0);
  // Ben's quantity and the deletion of record 3 are the script's, and the 3 for Emil is hers. With
  // an empty price his total is 0.
  EXPECT_EQ(GetOrders(*hers),
            (Orders{"1 Ann 1 x 2 = 2", "2 Ben 5 x 2 = 10", "4 Dora 1 x 2 = 2", "5 Emil 3 x  = 0"}));
}

// As it is written for a record.
void AddTo(CRCContext& digest, HBPosition const& place) {
  std::vector<HBKey<255>> branches;
  place.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
    // The checksum itself is stored under this key, as the test below does it, and can't be part
    // of what it is made from.
    if (key == HBKey<2>(0xDC)) return;
    digest.Update(key.GetKeyString(), key.Length() + 1u);
    digest.Update(value.data(), value.size());
    // The branches are only noted here and entered after the visit, so all entries of a node come
    // before those below it.
    if (state == HBPosition::kBranchNode) branches.emplace_back(key);
  });
  for (HBKey<255> const& key : branches) AddTo(digest, HBPosition(place, key));
}

// Somebody can write the file in which her work is saved, and gives her there what she has lost meanwhile.
TEST_F(TransactionHibernationTest, NobodyHasRightsByWhatIsSaved) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
    // Is called with the saved file during the save, and alters it there.
    window.change = [&](HBFile& saved) {
      HBKey<5> all;
      all.Concat(KHibernation, KItems);
      HBPosition places(&saved, all);
      HBPosition record;
      // Looks through the saved items until one has the path to record 1 of the orders, which is
      // the one that she has changed.
      for (HBKey<255> each; !record.IsAssociated() && places.GetNext(each) != HBPosition::kNoNode;) {
        HBKey<255> place;
        place.Concat(each, HBSerialKey<5>(1), KItems, orders, HBSerialKey<9>(1));
        record.GetAnchor(places, place);
      }
      record.Put(KFlags, nullptr, 0);
      // The checksum is made again for the altered record, so that it passes as undamaged. What
      // must stop the commit is then the check of her present rights.
      CRCContext digest;
      AddTo(digest, record);
      record.Put(HBKey<2>(0xDC), digest.Get().GetBytes(), CRC::kSize);
    };
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  DBPrivileges rights(*file, KUnknown);
  AllowRecords(rights, orders, {DBAccess::kView});
  ASSERT_NO_FATAL_FAILURE(GiveHer(rights));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  // She may only look at records now, so her change can't be committed, whatever the saved file
  // says about it.
  EXPECT_EQ(window.restored, 307);
  EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
  EXPECT_EQ(window.work.Commit(), 307);
}

// Whatever others have done: it can't be committed, and all that was entered can still be read.
TEST_F(TransactionHibernationTest, NothingIsLostOrWrittenOverWhenOthersWereThere) {
  DBTransaction others;
  auto const change = [&](std::uint64_t row) {
    DBRecordCursor order(*file, orders, HBSerialKey<9>(row));
    EXPECT_EQ(order.OpenRow(others), 0);
    EXPECT_EQ(Put(order, others, u"Price", u"3"), 0);
  };
  // The rounds use the same file one after the other, and each has another of the records 1 to 3
  // that she holds: first 2, which she only looked at, then 3, which she deletes, then 1, which
  // she has changed.
  std::pair<char const*, std::function<void()>> const cases[] = {
      {"one has a record", [&] { change(2); }},
      {"one has changed it",
       [&] {
         change(3);
         EXPECT_EQ(others.Commit(), 0);
       }},
      {"one has deleted it",
       [&] {
         EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).Delete(others), 0);
         EXPECT_EQ(others.Commit(), 0);
       }},
  };
  for (auto const& [what, happen] : cases) {
    SCOPED_TRACE(what);
    WorkAndLeave();
    happen();
    Orders const before = GetOrders(*file);
    Window window;
    Restore(window);
    EXPECT_EQ(window.restored, 307);
    DBLockError conflict(0);
    // In the first case the other transaction is still open and has the lock, so the error can
    // name who it is. In the other two it was committed and is empty, and there is nobody to name.
    EXPECT_EQ(conflict.Retrieve(window.restored), !others.IsEmpty());
    EXPECT_EQ(conflict.GetUserNameList().empty(), others.IsEmpty());
    EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
    EXPECT_EQ(GetOfHers(1, u"Customer"), longName.ToUTF8());
    EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
    // The record is free from here on, but the commit is refused all the same: a restore that
    // failed isn't made good when the obstacle goes away.
    others.Abort();
    EXPECT_EQ(window.work.Commit(), 307);
    // Nobody has touched record 4, and a refused session must not keep others from it.
    EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(4)).OpenRow(others), 0);
    others.Abort();
    window.work.Abort();
    hers.reset();
    // Neither her deletion nor her new record has reached the file.
    EXPECT_EQ(GetOrders(*file).size(), before.size());
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
  }
}

// A new record has what its fields were at that time: a calculation that is another one by now would be wrong in it for ever.
TEST_F(TransactionHibernationTest, NewRecordsFollowTheirFields) {
  struct {
    Field added;
    int restored;
  } const cases[] = {{{u"Note", kDataText}, 0}, {{u"Double", kDataNumber, 0, 0, u"Quantity * 2"}, 307}};
  for (auto const& [added, restored] : cases) {
    SCOPED_TRACE(unistring(added.name).ToUTF8());
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      DBRecordCursor made(*file, orders);
      ASSERT_EQ(made.Create(window.work), 0);
      newRow = made.GetRowKey().GetValue();
      ASSERT_EQ(Put(made, window.work, u"Quantity", u"5"), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    AddFields({added});
    ASSERT_EQ(file->SetShareable(true), 0);
    Window window;
    Restore(window);
    EXPECT_EQ(window.restored, restored);
    EXPECT_EQ(GetOfHers(newRow, u"Quantity"), "5");
    // The first round commits its record, and the second is refused just as the restore was.
    EXPECT_EQ(window.work.Commit(), restored);
    window.work.Abort();
    hers.reset();
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
  }
}

// It was made smaller and encrypted meanwhile, and is another one for the disk.
TEST_F(TransactionHibernationTest, GoesOnInAFileThatWasMadeAnew) {
  constexpr int kDocuments = 6;
  // This setting is static, so the end of the test takes it back for those that follow.
  Directory::SetDirectory(kDocuments, Directory(engine.GetPath("")));
  WorkAndLeave();
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Small.jkd12"), false), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  // The path stays the same, but behind it is another file now, so the two can't be matched by
  // what the file system says of them.
  std::filesystem::rename(engine.GetPath("Small.jkd12").StdioPath(), engine.GetPath().StdioPath());
  ASSERT_EQ(EncryptFile(engine.GetPath()), 0);
  // Has to be there before the restore, which opens the encrypted file.
  PassPhraseAnswer const answer;
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  ASSERT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
  EXPECT_TRUE(GetPicture(DBRecordCursor(*hers, orders, HBSerialKey<9>(newRow)), u"Secure") == picture);
  hers.reset();
  ASSERT_EQ(window.CloseAllFileUsers(), 0);
  Directory::SetDirectory(kDocuments, {});
}

// What was entered goes into what its field has become, or the awakened one hears that it can't.
TEST_F(TransactionHibernationTest, ValuesFollowTheirFields) {
  AddFields({{u"Code", kDataText}, {u"Names", kDataText, 0, 0, nullptr, 3}});
  ASSERT_EQ(file->SetShareable(true), 0);
  struct {
    char const* what;
    char16_t const* name;
    std::function<void(DBField&)> change;
    int restored;
    char const* value;
  } const cases[] = {
      {"a name", u"Code", [](DBField& field) { ASSERT_EQ(field.SetName(u"Key"), 0); }, 0, "7"},
      {"a number", u"Key", [](DBField& field) { field.SetDataType(kDataNumber); }, 0, "7"},
      {"a picture", u"Inside", [](DBField& field) { field.SetDataType(kDataText); }, 307, "photo.jpg"},
      {"once for all", u"Key", [](DBField& field) { field.SetOptions(DBField::kGlobal); }, 307, ""},
      {"fewer", u"Names", [](DBField& field) { field.SetMaxRepetitions(1); }, 307, "a"},
  };
  for (auto const& each : cases) {
    SCOPED_TRACE(each.what);
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      // The expected value tells what to enter: a picture, the same text in two repetitions, or a
      // 7.
      if (each.value == std::string("photo.jpg")) {
        ASSERT_EQ(PutPicture(order, window.work, each.name, picture), 0);
      } else if (each.value == std::string("a")) {
        for (std::int16_t const i : {1, 2}) ASSERT_EQ(Put(order, window.work, each.name, u"a", i), 0);
      } else {
        ASSERT_EQ(Put(order, window.work, each.name, u"7"), 0);
      }
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    // The name is read after the change, as the first case alters it.
    unistring name;
    ChangeField(each.name, [&](DBField& field) {
      each.change(field);
      name = field.GetName();
    });
    ASSERT_EQ(file->SetShareable(true), 0);
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, each.restored);
    // She reads what has become of her entry in either case: the picture shows as its file name in
    // a text field, and of two repetitions the first is left. A field that is global by now has
    // nothing from her record.
    EXPECT_EQ(GetOfHers(1, name.c_str()), each.value);
    EXPECT_EQ(window.work.Commit(), each.restored);
    window.work.Abort();
    hers.reset();
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
    // After a refusal the file has nothing of her entry, also where she could still read it.
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), name.c_str()),
              each.restored == 0 ? each.value : "");
  }
}

// Nothing of it is given up because her disk is full when she comes back.
TEST_F(TransactionHibernationTest, WaitsForRoomOnTheDisk) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  // The size is 2 << 20, which is 2097152.
  std::string const large = Noise(2 << 20, 2);  // what is short always finds some
  for (char16_t const* const field : {u"Logo", u"Inside", u"Secure"}) {
    SCOPED_TRACE(unistring(field).ToUTF8());
    ASSERT_NO_FATAL_FAILURE(EnterPictureAndLeave(field, large));
    std::uint64_t const least = DBSession::GetMinDiskSpaceForWrites();
    // No disk has that much room, so writing is refused as if it were full. The limit is static,
    // hence the old value is kept above and set again before the second try.
    DBSession::SetMinDiskSpaceForWrites(std::uint64_t{1} << 60);
    Window window;
    EXPECT_EQ(window.RestoreFromHibernation(), kErrorDiskFull);
    // The attempt is taken back as a whole. A half restored session with an open file would stand
    // in the way of the next one.
    EXPECT_FALSE(window.HasFileUsers());
    DBSession::SetMinDiskSpaceForWrites(least);
    ASSERT_NO_FATAL_FAILURE(ExpectAllWithPicture(window, field, large));
  }
}

// Nor because the folder for her pictures lies on a disk that isn't there yet.
TEST_F(TransactionHibernationTest, WaitsForTheFolderOfPictures) {
  AddOutside(u"Logo", DBField::kGlobal | DBField::kRemoteContainer);
  for (char16_t const* const field : {u"Logo", u"Secure", u"Open"}) {
    SCOPED_TRACE(unistring(field).ToUTF8());
    ASSERT_NO_FATAL_FAILURE(EnterPictureAndLeave(field, picture));
    // The folder is moved away and a plain file gets its name, so that the folder can't simply be
    // made anew.
    std::filesystem::rename(GetFolder(), GetFolder() + ".away");
    std::ofstream(GetFolder()) << "no folder";
    Window window;
    EXPECT_EQ(window.RestoreFromHibernation(), kErrorCannotStoreFile);
    EXPECT_FALSE(window.HasFileUsers());
    std::filesystem::remove(GetFolder());
    std::filesystem::rename(GetFolder() + ".away", GetFolder());
    // The first try must not have used up the saved state, or there would be nothing for this one.
    ASSERT_NO_FATAL_FAILURE(ExpectAllWithPicture(window, field, picture));
  }
}

// Nor because somebody's change of the fields is being written into all records just then.
TEST_F(TransactionHibernationTest, WaitsForAChangeOfFields) {
  // Says no as soon as it is asked whether to go on, so a wait ends at once with kErrorCancelled.
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } impatience;
  AddFields({{u"Memo", kDataText}});
  {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
    // With a value in Memo the change of its type has something to convert in the records.
    ASSERT_EQ(Put(order, transaction, u"Memo", u"12"), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  Window window;
  bool hasTried = false;
  {
    // Lets the function run in the midst of the change below. The restore has to wait there for a
    // change that can't end before the function returns, hence the impatient handler.
    WhileRecordsChange const amid([&] {
      hasTried = true;
      Thread::CurrentThread()->SetTaskHandler(&impatience);
      EXPECT_EQ(window.RestoreFromHibernation(), kErrorCancelled);
      Thread::CurrentThread()->SetTaskHandler(nullptr);
    });
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField memo(fields, fields.GetKeyByName(u"Memo"));
    ASSERT_EQ(memo.Open(), 0);
    memo.SetDataType(kDataContainer);
    ASSERT_EQ(memo.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Without this the test would also pass if the function had never been called.
  EXPECT_TRUE(hasTried);
  // The change is finished now, and the same window gets everything with its second try.
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  hers.reset();
}

// A backup has taken the place of the file, and somebody has added a field there, which has got the same number.
TEST_F(TransactionHibernationTest, NothingGoesIntoAnotherField) {
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  // The first round enters the text in record 1, the second in a new one. Both have to be refused.
  for (bool const isNew : {false, true}) {
    SCOPED_TRACE(isNew);
    // Taken before Diary exists, so the next field that is added to this copy gets the number of
    // Diary.
    ASSERT_EQ(file->Copy(backup), 0);
    AddFields({{u"Diary", kDataText}});
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      if (isNew) {
        ASSERT_EQ(order.Create(window.work), 0);
      }
      // In the first round this is just record 1, so that both rounds can read the same way below.
      newRow = order.GetRowKey().GetValue();
      ASSERT_EQ(Put(order, window.work, u"Diary", u"for nobody"), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    ASSERT_EQ(File(backup).Rename(engine.GetPath()), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    AddFields({{isNew ? u"Rumours" : u"News", kDataText}});
    ASSERT_EQ(file->SetShareable(true), 0);
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, 307);
    // The field has the same number as Diary but is another one, so her text must not appear in
    // it.
    EXPECT_EQ(GetOfHers(newRow, isNew ? u"Rumours" : u"News"), "");
    EXPECT_EQ(window.work.Commit(), 307);
    window.work.Abort();
    hers.reset();
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
  }
}

TEST_F(TransactionHibernationTest, NothingGoesIntoAnotherTable) {
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  ASSERT_EQ(file->Copy(backup), 0);
  HBSerialKey<5> const notes = AddTable(u"Notes");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(DBRecordCursor(*file, notes).Create(window.work), 0);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  ASSERT_EQ(File(backup).Rename(engine.GetPath()), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  // Makes sure that the new table has really got the key of the lost one, as there would be
  // nothing to mix up otherwise.
  ASSERT_EQ(AddTable(u"Bills"), notes);
  ASSERT_EQ(file->SetShareable(true), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 307);
  EXPECT_EQ(window.work.Commit(), 307);
}

TEST_F(TransactionHibernationTest, WhoseTableIsGoneHearsThatNothingIsCommitted) {
  WorkAndLeave();
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), orders);
    ASSERT_EQ(table.Open(), 0);
    ASSERT_EQ(table.Delete(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Once more asleep, it is gone as before.
  for (int i = 0; i < 2; ++i) {
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, 307);
    EXPECT_EQ(window.work.Commit(), 307);
    // The refused transaction is saved again. The second round must hear 307 as well, and not find
    // an empty transaction that commits without a word.
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
}

// What she has entered would let her see the record.
TEST_F(TransactionHibernationTest, ShowsNothingThatHasBeenTakenFromItsUser) {
  WorkAndLeave();
  DBPrivileges rights(*file, KUnknown);
  ASSERT_EQ(rights.Create(), 0);
  ASSERT_EQ(rights.SetName(u"Big orders"), 0);
  DBAccess access;
  // She may edit all records but see only those for which the formula below holds.
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kLimitedRows);
  access.SetRowAccessLevel(DBAccess::kEdit, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  rights.SetTableAccess(orders, access);
  // In the file the quantity of record 1 is 1, so she may not see it. Only her own uncommitted 5
  // would make the formula true, and that must not count.
  ASSERT_EQ(rights.SetCalculation(orders, DBAccess::kView,
                                  file->GetTableAliasCatalog().GetFirstTableAliasKey(orders),
                                  Text(unistring(u"Quantity = 5")), Locale()),
            0);
  ASSERT_EQ(rights.Commit(), 0);
  DBUserAccount ann(*file, u"Ann");
  ASSERT_EQ(ann.Open(), 0);
  ann.SetPrivilegesKey(HBSerialKey<7>(rights.GetKey()));
  ASSERT_EQ(ann.Commit(), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 307);
  EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
  // The 5 she typed herself, but the price 2 comes from the file and is kept from her.
  EXPECT_EQ(GetOfHers(1, u"Price"), "");
}

// In the copy that has taken the place of the file somebody else's record has the number of hers, and she may add none any more.
TEST_F(TransactionHibernationTest, MixesNoNewRecordWithAnothers) {
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  ASSERT_EQ(file->Copy(backup), 0);
  WorkAndLeave();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(File(backup).Rename(engine.GetPath()), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  while (!DBRecordCursor(*file, orders, HBSerialKey<9>(newRow)).RowExists()) AddOrder(u"Gil", u"3", u"7");
  // By now another's order has the number of her new record.
  DBUserAccount ann(*file, u"Ann");
  ASSERT_EQ(ann.Open(), 0);
  ann.SetPrivilegesKey(DBPrivileges::KReadOnly());
  ASSERT_EQ(ann.Commit(), 0);
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 307);
  EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
  // The other order has the quantity 3. She never entered one, and must see an empty field instead
  // of it.
  EXPECT_EQ(GetOfHers(newRow, u"Quantity"), "");
}

// She has pulled it out amid her work.
TEST_F(TransactionHibernationTest, KeepsWhatWasEnteredWhenItsDiskIsGone) {
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    Work(window);
    // Writes out what is committed so far, so that the file can be opened again after it has been
    // closed by force.
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    // Closes the file with an error beneath its user, as when the disk goes. The save after it has
    // to do without the file.
    file->GetMainFile()->ForceClose(kErrorReadWrite);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  ExpectAllWithoutDisk();
}

// It fails amid her commit.
TEST_F(TransactionHibernationTest, KeepsWhatADiskHasNotStored) {
  // Closes the file as soon as the commit reports a record that it has changed. Check() lets
  // everything pass, so that the commit really gets that far.
  class Failure : public DBRecordFollower {
  public:
    explicit Failure(HBFile* file) : mFile(file) {}
    DBError Check(DBRecordChange const&) override { return 0; }
    void Follow(DBRecordChange const&) override { mFile->ForceClose(kErrorReadWrite); }

  private:
    HBFile* const mFile;
  };
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    Work(window);
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    DBRecordFollower::Install(
        [](DBFileUser& fileUser, HBSerialKey<5> const&, std::uint32_t) -> std::unique_ptr<DBRecordFollower> {
          return std::make_unique<Failure>(fileUser.GetMainFile());
        });
    // It ends in the midst of writing, and what was entered must still be in the transaction for
    // the save.
    EXPECT_NE(window.work.Commit(), 0);
    // Takes the place of the failing follower, which was installed for everybody and not just for
    // this file.
    InstallIndexes();
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  ExpectAllWithoutDisk();
}

// She was not put to sleep after all, has gone on with it, and her process ended later. The commit may have entered more than she had.
TEST_F(TransactionHibernationTest, CommitsNothingTwice) {
  for (bool const isNumbered : {false, true}) {
    SCOPED_TRACE(isNumbered);
    // These fields are filled by the commit: a serial number, a time, and a label that depends on
    // the number. So the committed record differs from the saved one in more than what she
    // entered, and must still be recognised as the same.
    if (isNumbered)
      AddFields({{u"Id", kDataNumber, DBField::kEnterSerialOnCommit},
                 {u"Changed", kDataTimeStamp, DBField::kEnterVariable, 0, nullptr, 1,
                  DBField::kModificationTimeStamp},
                 {u"Label", kDataText, 0, 0, u"Customer & Id"}});
    std::size_t const before = GetOrders(*file).size();
    ASSERT_EQ(session.CloseFileUser(file), 0);
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      DBRecordCursor made(*file, orders);
      ASSERT_EQ(made.Create(window.work), 0);
      ASSERT_EQ(Put(made, window.work, u"Customer", u"Emil"), 0);
      ASSERT_EQ(PutPicture(made, window.work, u"Secure", picture), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      // This comes after the save, so the saved state is older than what gets committed two lines
      // further on.
      ASSERT_EQ(Put(made, window.work, u"Quantity", u"7"), 0);
      ASSERT_EQ(window.work.Commit(), 0);
      file.reset();
    }
    {
      Window window;
      ASSERT_NO_FATAL_FAILURE(Restore(window));
      EXPECT_EQ(window.restored, 307);
      EXPECT_EQ(window.work.Commit(), 307);
      window.work.Abort();
      // Exactly one record was added, the one from the commit. The saved one must not have come in
      // beside it.
      EXPECT_EQ(GetOrders(*hers).size(), before + 1);
      hers.reset();
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  }
}

// A formula may have shown it to her, and other records refer to it.
TEST_F(TransactionHibernationTest, ANewRecordKeepsItsNumberWhenItsProcessIsKilled) {
  UniversalPath const left = engine.GetPath("Left.jkd12");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    Work(window);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    // The copy is made after the save and while the window is still open, so it shows the file as
    // a killed process would leave it.
    std::filesystem::copy_file(engine.GetPath().StdioPath(), left.StdioPath());
    file.reset();
  }
  ASSERT_NO_FATAL_FAILURE(GoBackTo(left));
  // Gus must not get the number of Emil's record, although that one isn't committed. So the save
  // has to leave a note of it in the file itself.
  AddOrder(u"Gus", u"1", u"1");
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
}

// It gives their serial numbers out once more.
TEST_F(TransactionHibernationTest, NewRecordsHaveNumbersOfTheirOwnWhenABackupTakesThePlaceOfTheirFile) {
  UniversalPath const backup = engine.GetPath("Backup.jkd12");
  // In round 0 nobody gets her serial number, in 1 Gus gets it, and in 2 he gets it while the
  // field is locked.
  for (int const i : {0, 1, 2}) {
    SCOPED_TRACE(i);
    bool const isGiven = i != 0;
    bool const isEdited = i == 2;  // the field, so that its index can't be built
    // Each round makes the copy anew, as going back uses it up.
    ASSERT_EQ(file->Copy(backup), 0);
    // Her new record gets this one in WorkAndLeave(), and the backup, which knows nothing of that,
    // will give it out again.
    std::string const number =
        FieldOf(DBRecordCursor(*file, orders), u"Number").GetNextSerialValue().ToUTF8();
    ASSERT_NO_FATAL_FAILURE(WorkAndLeave());
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_NO_FATAL_FAILURE(GoBackTo(backup));
    if (isGiven) AddOrder(u"Gus", u"1", u"1");
    DBField const field = FieldOf(DBRecordCursor(*file, orders), u"Number");
    // Without its index the field can't be searched at once. The restore has to notice the double
    // number all the same, even if it can't build the index because of the lock below.
    DBIndexTree(file->GetMainFile(), orders, field.GetKey()).Delete(0xF);
    HBKey<30> path;
    path.Concat(orders, KCatalog, KItems, field.GetKey());
    // Held by another transaction during the restore, in the last round only.
    DBLock edit(DBLockUser(*file, DBLockMgr::NextTransactionId()), DBLock::MakePath(*file, path), kDBLockW);
    ASSERT_EQ(isEdited ? edit.Lock(0) : 0, 0);
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    ASSERT_EQ(isEdited ? edit.Unlock(0) : 0, 0);
    // A host gives rows numbers far ahead, and nothing tells there that somebody has got the same.
    EXPECT_EQ(window.restored, isGiven && !hers->IsRemote() ? 307 : 0);
    EXPECT_EQ(GetOfHers(newRow, u"Number"), number);
    AddOrder(u"Hal", u"1", u"1");
    // The text of an order begins with its number. Hal's must be another one than that of her
    // record, which is still open here.
    EXPECT_NE(GetOrders(*file).back().substr(0, number.size()), number);
    window.work.Abort();
    hers.reset();
    ASSERT_EQ(window.CloseAllFileUsers(), 0);
  }
}

// The folder for documents has another name by now; or she has opened it by a link, and another window by its own name.
TEST_F(TransactionHibernationTest, GoesOnWhereItsFileHasAnotherPath) {
  constexpr int kDocuments = 6;
  ASSERT_EQ(session.CloseFileUser(file), 0);
  // The first round renames the folder while she sleeps. In the second the folder has two names
  // all the time, its own and that of a link.
  for (bool const isLinked : {false, true}) {
    SCOPED_TRACE(isLinked);
    TestFolder const place;
    std::string const own = place.GetPath() + "/own";
    std::string const other = place.GetPath() + "/other";
    auto const getShop = [](std::string const& folder) {
      return UniversalPath(unistring::FromUTF8(folder + "/Shop.jkd12"));
    };
    auto const useDocuments = [](std::string const& folder) {
      Directory::SetDirectory(kDocuments, Directory(UniversalPath(unistring::FromUTF8(folder + "/"))));
    };
    std::filesystem::create_directory(own);
    // Each round works on a fresh copy, so the shop file of the fixture stays as it is.
    std::filesystem::copy_file(engine.GetPath().StdioPath(), getShop(own).StdioPath());
    if (isLinked) {
      std::filesystem::create_directory_symlink(own, other);
    } else {
      useDocuments(own);
    }
    {
      Window window(DBAuthenticationInfo(u"Ann", u"rose"));
      ASSERT_EQ(window.OpenFileUser(hers, getShop(isLinked ? other : own)), 0);
      DBRecordCursor order(*hers, orders, HBSerialKey<9>(1));
      ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      hers.reset();
    }
    if (isLinked) {
      // The test's user opens the file by its own name while the saved session knows it by the
      // link. The restore has to see that both are the same file and share it.
      ASSERT_EQ(session.OpenFileUser(file, getShop(own)), 0);
      ASSERT_EQ(file->SetShareable(true), 0);
    } else {
      std::filesystem::rename(own, other);
      useDocuments(other);
    }
    {
      Window window;
      ASSERT_NO_FATAL_FAILURE(Restore(window));
      EXPECT_EQ(window.restored, 0);
      EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
      window.work.Abort();
      hers.reset();
    }
    // In the second round the test still holds file, so closing answers 13. In the first the
    // session has no file open and nothing is held.
    ASSERT_EQ(session.CloseAllFileUsers(), file ? 13 : 0);
    file.reset();
    Directory::SetDirectory(kDocuments, {});
  }
}

// What others have changed during the first sleep isn't written over after the second.
TEST_F(TransactionHibernationTest, SleepMakesNothingGood) {
  WorkAndLeave();
  DBTransaction others;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  // This commits a new quantity for the record in which her saved work has a 5.
  ASSERT_EQ(Put(order, others, u"Quantity", u"9"), 0);
  ASSERT_EQ(others.Commit(), 0);
  // Each round restores what the last one saved. If a save took the present state of the file as
  // its new base, the second round would find no conflict and write her 5 over the 9.
  for (int i = 0; i < 3; ++i) {
    Window window;
    ASSERT_NO_FATAL_FAILURE(Restore(window));
    EXPECT_EQ(window.restored, 307) << i;
    EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
    EXPECT_EQ(GetOfHers(newRow, u"Customer"), "Emil");
    EXPECT_EQ(window.work.Commit(), 307);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    hers.reset();
  }
  EXPECT_EQ(Get(order, u"Quantity"), "9");
}

// Somebody closes it while a formula waits for other records. What depends on the new quantity isn't there yet.
TEST_F(TransactionHibernationTest, NothingIsCommittedThatWasHalfEntered) {
  FunctionOfTest const function;
  // The formula calls this whenever it is worked out, so there has to be something to call from
  // the start.
  FunctionOfTest::sWork = [] {};
  AddFields({{u"Due", kDataNumber, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Meanwhile * Quantity"}});
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    // The save now runs from inside the formula of Due, when the quantity is already entered but
    // the result that depends on it isn't.
    FunctionOfTest::sWork = [&] { EXPECT_EQ(window.SaveForHibernation(), 0); };
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, window.work, u"Quantity", u"5"), 0);
    // The function above refers to the window, which is gone after this block.
    FunctionOfTest::sWork = [] {};
    file.reset();
  }
  Window window;
  ASSERT_NO_FATAL_FAILURE(Restore(window));
  // She can read the 5, but a commit would store a quantity without the Due that belongs to it.
  EXPECT_EQ(window.restored, 307);
  EXPECT_EQ(GetOfHers(1, u"Quantity"), "5");
  EXPECT_EQ(window.work.Commit(), 307);
}

// Bytes that are other ones, a file that is cut off, pages that have changed places: it goes on as it was, or not at all.
TEST_F(TransactionHibernationTest, NothingDamagedIsCommitted) {
  Orders const before = GetOrders(*file);
  WorkAndLeave();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  // Holds the bytes of the shop file and of each file in the temporary folder, so that every round
  // can start from the same state.
  std::map<UniversalPath, std::string> saved{{engine.GetPath(), {}}};
  Directory const folder = Directory::GetTemporaryDirectory();
  for (Directory::Entry const& entry :
       folder.EnumerateContents([](Directory::Entry const& found) { return !found.isFolder; }))
    saved[folder.MakeUniversalPath(entry.name)];
  // They are the shop file and three that the saved session has left.
  ASSERT_EQ(saved.size(), 4u);
  for (auto& [path, bytes] : saved) ASSERT_EQ(ReadWholeFile(path, bytes), 0);
  // The seed is fixed, so a round that fails does the same damage when it is run again.
  std::mt19937 random(1);
  Orders whole;
  for (int round = 0; round < 60; ++round) {
    for (auto const& [path, original] : saved) {
      std::string bytes = original;
      constexpr std::size_t kPage = 4096;
      // Round 0 damages nothing and shows what a whole restore leads to. Later only the temporary
      // files suffer, and only those with at least one page.
      if (round > 0 && path.GetExtension() == u"qntmp" && bytes.size() >= kPage) {
        std::size_t const at = random() % bytes.size();
        // A page that starts on a multiple of 4096: in a file of 40960 bytes the remainder is 0 to
        // 9, so it starts between 0 and 36864.
        std::size_t const page = random() % (bytes.size() / kPage) * kPage;
        // The rounds take turns: 3 cuts the file off, 4 swaps its first page with another, 5
        // overwrites up to 20 bytes, and so on.
        if (round % 3 == 0) {
          bytes.resize(at);
        } else if (round % 3 == 1) {
          std::swap_ranges(bytes.begin(), bytes.begin() + kPage,
                           bytes.begin() + static_cast<std::ptrdiff_t>(page));
        } else {
          for (std::size_t i = at; i < std::min(at + 20, bytes.size()); ++i)
            bytes[i] = static_cast<char>(random());
        }
      }
      // All files are written again, also the shop file, which undoes what the round before has
      // committed.
      std::ofstream(path.StdioPath(), std::ios::binary) << bytes;
    }
    Window window;
    DBError const restored = window.RestoreFromHibernation();
    bool const isWhole = restored == 0 && window.restored == 0;
    // An empty transaction would commit without an error, so it only counts when there are rows in
    // it.
    bool const isCommitted = window.work.GetRowCount() != 0 && window.work.Commit() == 0;
    // Damage may hit bytes that don't matter, so a damaged round may still be whole. But then all
    // of it has to be committed, and otherwise nothing.
    EXPECT_EQ(isCommitted, isWhole) << round;
    window.work.Abort();
    EXPECT_EQ(window.CloseAllFileUsers(), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    if (round == 0) whole = GetOrders(*file);
    EXPECT_EQ(GetOrders(*file), isWhole ? whole : before) << round;
    EXPECT_EQ(session.CloseFileUser(file), 0);
  }
  // If the undamaged commit had changed nothing, the comparisons above would hold for any outcome.
  EXPECT_NE(whole, before);
}

}  // namespace
}  // namespace Velmar
