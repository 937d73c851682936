/*
 * Makes storage fail in the middle of work, then checks which error is told and what is found in
 * the file afterwards. Faults come from writes that fail, disks without room, a raised minimum of
 * free space, a log manager that refuses, and ForceClose on the main or the temporary file. A
 * typical test stores a starting state, brings on the fault, compares the answer, takes the fault
 * away and either tries again or opens the file anew to see what was stored. The minimum of free
 * space, the sharing object and the flush delay are set for more than one file or test, so they
 * are put back before the work that needs room again.
 */
#include <stdexcept>
#include <utility>

#include "../files/SessionWith.h"
#include "../guests/NotForGuests.h"
#include "../support/FileFaults.h"
#include "../support/FullDisks.h"
#include "DBIndexTree.h"
#include "DBValueList.h"
#include "Shop.h"
#include "WhileRecordsChange.h"
#include "vaultine/accounts/DBSharing.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/schema/RowKey.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HCacheMgr.h"

namespace Velmar {
namespace {

class DBTransactionFaultsTest : public Shop {
protected:
  // Their index takes more room than other changes leave.
  void AddManyCustomers() {
    // An ASSERT in here ends only this function, so callers wrap the call in
    // ASSERT_NO_FATAL_FAILURE to stop as well.
    DBTransaction transaction;
    for (int i = 0; i < 3000; ++i) {
      DBRecordCursor order(*file, orders);
      ASSERT_EQ(order.Create(transaction), 0);
      // The product comes first so that the values differ from their first characters on: 0, 7919,
      // 15838 and so on, each followed by 200 letters. The largest, 2999 * 7919 = 23749081, still
      // fits an int.
      ASSERT_EQ(Put(order, transaction, u"Customer",
                    unistring::FromASCII(std::to_string(i * 7919) + std::string(200, 'a'))),
                0);
    }
    ASSERT_EQ(transaction.Commit(), 0);
  }
};

// A disk that fails at any one write of a commit and its flush, once for good and once for want of room. What
// answered success is there afterwards, and what did not is there whole or not at all.
TEST_F(DBTransactionFaultsTest, EachWriteOfACommitMayFail) {
  // Flushed before any fault is set, so that the writes counted below are those of the commit
  // under test.
  AddOrder(u"Ada", u"1", u"1");
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  // The next mark is always one above the last one found in the file, so old and new values can't
  // be confused. The first mark is "2"; if it is found, the next is "3", else "2" is tried again.
  int stored = 1;
  for (int const failure : {EIO, ENOSPC}) {
    bool failed = true;
    // Ends by itself at the first n that the commit and flush don't reach: if they need 12 writes,
    // 13 is the last round. The 200 only keeps a commit that never gets through from looping for
    // ever.
    for (int n = 1; failed && n < 200; ++n) {
      SCOPED_TRACE(testing::Message() << failure << " at write " << n);
      std::string const mark = std::to_string(stored + 1);
      DBError committed;
      DBError flushed;
      {
        FileFaults faults;
        faults.Fail(FileFaults::kWrite, n, failure, failure == ENOSPC);
        DBTransaction transaction;
        DBRecordCursor cursor(*file, orders);
        // All orders get the same mark in one transaction, so a commit that is stored in part
        // would show as two different values.
        for (bool more = cursor.GetNext(); more && committed == 0; more = cursor.GetNext())
          committed = Put(cursor, transaction, u"Customer", unistring::FromASCII(mark));
        if (committed == 0) committed = transaction.Commit();
        // Flushes even when the commit has failed, for a later flush must not bring half of it to
        // the disk.
        flushed = file->GetMainFile()->Flush();
        // Counted before the file is closed, so writes of the closing don't prolong the loop. The
        // fault is still set during the closing, though, and may strike there after both answers
        // were success.
        failed = faults.GetCount(FileFaults::kWrite) >= n;
        // The answer is dropped because the closing may well tell of the fault; what counts is
        // what the next opening finds.
        static_cast<void>(session.CloseFileUser(file));
      }
      ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
      std::set<std::string> found;
      DBRecordCursor cursor(*file, orders);
      while (cursor.GetNext()) found.insert(Get(cursor, u"Customer"));
      ASSERT_EQ(found.size(), 1u);
      // This holds in one direction only. After an error the new value may be there or not, as
      // long as it is the same in all orders.
      if (committed == 0 && flushed == 0) {
        EXPECT_EQ(*found.begin(), mark);
      }
      if (*found.begin() == mark) ++stored;
      // At n = 8, 16 and so on the file gets one more order, so that later commits have more to
      // write. It takes the value just found, else the set above would hold two.
      if (n % 8 == 0) AddOrder(unistring::FromUTF8(*found.begin()), u"1", u"1");
    }
    // Still true here would mean that 200 rounds were not enough to get past the last write.
    EXPECT_FALSE(failed);
  }
}

TEST_F(DBTransactionFaultsTest, EachSessionLearnsThatTheFileHasLostChanges) {
  NOT_FOR_GUESTS("a host tells his guests that the file is closed");
  DBSession other;
  std::shared_ptr<DBFileUser> user = OpenSecond(other);
  AddOrder(u"Ada", u"1", u"1");
  // The code given here is what both sessions must get from their closing, not only the first that
  // asks.
  file->GetMainFile()->ForceClose(kErrorDiskFull);
  EXPECT_EQ(session.CloseFileUser(file), kErrorDiskFull);
  EXPECT_EQ(other.CloseFileUser(user), kErrorDiskFull);
}

// The table's other commits would wait for it for ever, and half of it could reach the disk.
TEST_F(DBTransactionFaultsTest, ACommitThatIsBrokenOffIsNowhere) {
  NOT_FOR_GUESTS("the host's process stores it");
  AddOrder(u"Ada", u"1", u"1");
  DBSession other;
  std::shared_ptr<DBFileUser> user = OpenSecond(other);
  auto const before = GetOrders(*user);  // who is told of changes from now on
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  struct Guests final : DBSharing {
    // Throws from within Commit, which has to turn the exception into an error code instead of
    // letting it out to its caller.
    void Announce() override { throw std::length_error("too many"); }
  } guests;
  DBSharing::Install(&guests);
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"2"), 0);
    EXPECT_EQ(transaction.Commit(), kErrorReadWrite);
  }
  // The object is a local of this test, so the pointer to it must be gone before the test ends,
  // and before the closing could call it again.
  DBSharing::Install(nullptr);
  static_cast<void>(other.CloseFileUser(user));
  static_cast<void>(session.CloseFileUser(file));
  // Opened anew so that the comparison is with what the file holds, not with what was left in
  // memory.
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetOrders(*file), before);
}

// It would read as empty.
TEST_F(DBTransactionFaultsTest, ALostFileDoesNotOpenAgainAmidItsTransaction) {
  NOT_FOR_GUESTS("a guest's file is connected again");
  AddOrder(u"Ada", u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(cursor, transaction, u"Quantity", u"2"), 0);
  // The transaction still holds the change of Quantity, and keeps holding it until the test ends.
  // As long as it does, the same path must be refused with an error and the pointer stay null.
  file->GetMainFile()->ForceClose(kErrorReadWrite);
  std::shared_ptr<DBFileUser> again;
  EXPECT_EQ(session.OpenFileUser(again, engine.GetPath()), kErrorFileClosed);
  EXPECT_EQ(again, nullptr);
}

// He takes his time, and what shows him the record meanwhile reads it by the same cursor.
TEST_F(DBTransactionFaultsTest, TheFileMayCloseWhileSomebodyIsAskedAboutAValue) {
  AddOrder(u"Ada", u"1", u"1");
  AddOrder(u"Ben", u"2", u"1");
  DBTransaction transaction;
  DBRecordCursor cursor(*file, orders, HBSerialKey<9>(1));
  struct Asked : InteractiveErrorHandler {
    // The file is closed before the error is set to 0, so PutData goes on with a favourable answer
    // and a file that is no longer there.
    void Process(Error& error) override {
      meanwhile();
      error = 0;
    }
    std::function<void()> meanwhile;
  } asked;
  asked.meanwhile = [&] {
    // This transaction has the second order open when the file closes, and ends only afterwards,
    // as the function returns.
    DBTransaction another;
    EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(2)).OpenRow(another), 0);
    file->GetMainFile()->ForceClose(kErrorReadWrite);
    EXPECT_EQ(Get(cursor, u"Customer"), "#100");
  };
  DBField const day = FieldOf(cursor, u"Day");
  DBData value;
  ASSERT_EQ(value.SetAsText(u"soon", file->GetLocale()), 0);
  // The cleared error must not pass for success: PutData answers 100, the same error that Get
  // shows as "#100" during the question.
  EXPECT_EQ(cursor.PutData(transaction, value, DBFieldSpec(orders, day.GetKey()), day, &asked), 100);
}

// Long values wait for the commit in the temporary file.
TEST_F(DBTransactionFaultsTest, WithoutOneOfItsValuesNothingOfACommitIsStored) {
  AddOrder(u"Ada", u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor ada(*file, orders);
  ASSERT_TRUE(ada.GetNext());
  ASSERT_EQ(Put(ada, transaction, u"Quantity", u"2"), 0);
  DBRecordCursor ben(*file, orders);
  ASSERT_EQ(ben.Create(transaction), 0);
  unistring const letter(std::u16string(600'000, u'b'));
  ASSERT_EQ(Put(ben, transaction, u"Customer", letter), 0);
  // Takes the waiting value out of the temporary file under its key of table, items and row. That
  // it can be deleted also proves that it was there and not in memory.
  HBKey<30> copy;
  copy.Concat(orders, KItems, ben.GetRowKey());
  ASSERT_TRUE(HBPosition(file->GetTempFile(), KNull).Delete(copy));

  EXPECT_EQ(transaction.Commit(), kErrorReadWrite);
  DBRecordCursor stored(*file, orders);
  // Reads what is stored and leaves out the pending change, so "1" is expected although the
  // transaction has set 2.
  stored.SetAccessFlags(DBCursor::kInFile);
  ASSERT_TRUE(stored.GetNext());
  EXPECT_EQ(Get(stored, u"Quantity"), "1");
  // Only Ada counts; the row created for Ben must not have got into the list of records.
  EXPECT_EQ(file->GetMainFile()->GetMasterRecList(orders).GetCount(), 1);

  // Only the lost value is entered again. The change of Ada's Quantity is still in the
  // transaction, as the "2" below shows.
  ASSERT_EQ(Put(ben, transaction, u"Customer", letter), 0) << "it can be tried again";
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(ben, u"Customer").size(), 600'000u);
  EXPECT_EQ(Get(ada, u"Quantity"), "2");
}

TEST_F(DBTransactionFaultsTest, NoFormerValueStaysForWantOfRoomForTheNewOne) {
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  unistring const longer(std::u16string(900, u'b'));
  // Pages depends on Letter, which depends on Customer, so a failure to store Letter has to reach
  // Pages too.
  AddFields({{u"Letter", kDataText, 0, 0, u"Customer & Customer"},
             {u"Pages", kDataNumber, 0, 0, u"Length ( Letter )"}});
  AddOrder(u"Ada", u"1", u"1");
  AddOrder(u"Ben", u"1", u"1");
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  DBRecordCursor other(*file, orders, HBSerialKey<9>(2));
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"2"), 0);
  ASSERT_EQ(other.OpenRow(transaction), 0);
  // No disk has this much free, so whatever asks for room from here on is told that the disk is
  // full.
  DBSession::SetMinDiskSpaceForWrites(UINT64_MAX);
  EXPECT_EQ(Put(order, transaction, u"Customer", longer), 0);
  // Both must show the error. The former values, "AdaAda" and 6, would look right and be wrong for
  // the new Customer.
  EXPECT_EQ(Get(order, u"Letter") + Get(order, u"Pages"), "#20409#20409");
  EXPECT_EQ(transaction.Commit(), kErrorDiskFull);
  // Others are changed meanwhile.
  EXPECT_EQ(Put(other, transaction, u"Customer", u"Cleo"), 0);
  EXPECT_EQ(Get(other, u"Letter") + Get(order, u"Pages"), "CleoCleo#20409");
  DBSession::SetMinDiskSpaceForWrites(usual);
  // Worked out anew as it is read, without entering anything again: 900 letters twice make 1800.
  EXPECT_EQ(Get(order, u"Pages"), "1800");
  EXPECT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(Get(order, u"Letter").size(), 1800u);
  EXPECT_EQ(Get(other, u"Letter") + Get(other, u"Pages"), "CleoCleo8");

  // What is entered by itself follows at once, and whoever has entered the rest hears of it.
  AddFields({{u"Copy", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"Customer & Customer"}});
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"3"), 0);
  DBSession::SetMinDiskSpaceForWrites(UINT64_MAX);
  // The same value was taken with 0 above. Here a calculation that enters its result runs within
  // Put, so Put itself has to tell that it failed.
  EXPECT_EQ(Put(order, transaction, u"Customer", longer), kErrorDiskFull);
  DBSession::SetMinDiskSpaceForWrites(usual);
}

// It would be lost with the closing, and with it what others have stored since the last flush.
TEST_F(DBTransactionFaultsTest, NothingIsStoredThatNoFlushHasRoomFor) {
  // One that is under way as the next commit asks leaves it the room of the former.
  struct NoOtherFlushes {
    NoOtherFlushes() { HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(1000); }
    // A failed ASSERT leaves the test early, and the destructor sets the delay back then too.
    ~NoOtherFlushes() { HBEngine::sEngine->GetCacheMgr()->SetFlushDelay(0); }
  } const noOthers;
  // Commits the same transaction twice: first it must be refused, then, once the inner block has
  // ended and the disks have room again, it must go through with nothing entered anew.
  auto const commit = [&](DBTransaction& transaction) {
    {
      FullDisks const disks;  // as by a quota: what they say is free is not ours
      EXPECT_EQ(transaction.Commit(), kErrorDiskFull);
    }
    EXPECT_EQ(transaction.Commit(), 0);
  };
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  // 300 orders of 60000 letters make 18 million in a single commit.
  unistring const letter(std::u16string(60000, u'a'));
  for (int i = 0; i < 300; ++i) {
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Customer", letter), 0);
  }
  commit(transaction);
  // Deleting must be refused in the same way, for it has changes to write as well.
  ASSERT_EQ(order.DeleteAll(transaction), 0);
  commit(transaction);
  // An index may be much larger than what it is of.
  DBField customer = FieldOf(order, u"Customer");
  ASSERT_EQ(customer.BuildIndexIfMissing(DBIndexTree::GetOption(DBIndexTree::kByWord)), 0);
  for (char16_t const first : {u'b', u'c', u'd', u'e', u'f', u'g', u'h'}) {
    std::u16string words;
    for (unsigned word = 0; word < 60000; ++word) {
      words += first;
      // Writes the number as four digits of base 16 with the letters a to p. 59999 is 0xEA5F,
      // which gives "okfp", and "bokfp" with the first letter. All 60000 numbers fit four digits,
      // so no word comes twice, and the seven first letters make 420000 different words.
      for (unsigned const shift : {12, 8, 4, 0}) words += static_cast<char16_t>(u'a' + (word >> shift & 15));
      words += u' ';
    }
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Customer", unistring(words)), 0);
  }
  commit(transaction);
}

// Somebody else has asked for the record before, so that the lock manager has its lock.
TEST_F(DBTransactionFaultsTest, ACommitThatFoundNoRoomKeepsNobodyOffLater) {
  AddOrder(u"Ada", u"1", u"2");
  DBSession second;
  std::shared_ptr<DBFileUser> user = OpenSecond(second);
  DBRecordCursor mine(*file, orders, HBSerialKey<9>(1));
  DBRecordCursor theirs(*user, orders, HBSerialKey<9>(1));
  DBTransaction transaction;
  DBTransaction others;
  // Long enough that the commit can't do without room on the disk.
  ASSERT_EQ(Put(mine, transaction, u"Customer", std::u16string(12000000, u'a')), 0);
  EXPECT_EQ(theirs.OpenRow(others), 301);
  {
    FullDisks const disks;
    EXPECT_EQ(transaction.Commit(), kErrorDiskFull);
  }
  // The refused commit keeps its change and with it the lock. Only the commit that succeeds may
  // give it up.
  EXPECT_EQ(DBLockMgr::Get().HasLock(*file, RowKey(orders, 1)), kDBLockW);  // they may read it meanwhile
  EXPECT_EQ(transaction.Commit(), 0);
  ASSERT_EQ(DBLockMgr::Get().HasLock(*file, RowKey(orders, 1)),
            kDBLockNone);  // else they would wait for ever
  EXPECT_EQ(theirs.OpenRow(others), 0);
}

TEST_F(DBTransactionFaultsTest, AnEditTellsThatADiskHasNoRoomForItsRecords) {
  AddOrder(u"Ada", u"1", u"2");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    AddFields(schema, {{u"Letter", kDataText, 0, 0, u"Customer & Customer"}});
    std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
    WhileRecordsChange const others([] { DBSession::SetMinDiskSpaceForWrites(UINT64_MAX); });
    EXPECT_EQ(schema.Commit(), kErrorDiskFull);
    // The edit is over although Commit has told an error, so nobody can commit it again. The
    // record still gets its Letter, which is read after the file is opened anew.
    EXPECT_FALSE(schema.IsOpen());
    DBSession::SetMinDiskSpaceForWrites(usual);
  }
  Reopen();
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Letter"), "AdaAda");
}

// Long results lie on another disk until the file takes them, which may have room for all the rest.
TEST_F(DBTransactionFaultsTest, AnEditTellsThatADiskHasNoRoomForItsResults) {
  NOT_FOR_GUESTS("The disk is their host's.");
  class Disk : public DBFileUser {
  public:
    using DBFileUser::DBFileUser;
    // Called by the formulas below, which makes it a switch in the middle of the calculation:
    // "full" takes the room away, any other name gives it back.
    DBError GetAVPlayerAttribute(DBData const& name, DBData&) override {
      DBSession::SetMinDiskSpaceForWrites(name.GetAsText() == Text(u"full") ? UINT64_MAX : mUsual);
      return 0;
    }

  private:
    // Read when the object is made, before any formula has raised the limit.
    std::uint64_t const mUsual = DBSession::GetMinDiskSpaceForWrites();
  };
  AddOrder(unistring(std::u16string(1500, u'a')), u"1", u"2");
  ASSERT_EQ(file->SetShareable(true), 0);
  SessionWith<Disk> other;
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(other.OpenFileUser(second, engine.GetPath()), 0);
  {
    DBSchema schema(*second);
    ASSERT_EQ(schema.Open(), 0);
    // Room is gone just as the result of Letter, 1500 characters, has to be put down. The formula
    // of Pages then restores it, so the error must be remembered even though the rest succeeds.
    AddFields(schema, {{u"Letter", kDataText, 0, 0, u"Customer & GetAVPlayerAttribute ( \"full\" )"},
                       {u"Pages", kDataNumber, 0, 0, u"Length ( Letter ) & GetAVPlayerAttribute ( \"\" )"}});
    EXPECT_EQ(schema.Commit(), kErrorDiskFull);
  }
  // Only the edit has failed, not the file, so the closing tells no error.
  EXPECT_EQ(other.CloseFileUser(second), 0);
  Reopen();
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Letter").size(), 1500u);
}

TEST_F(DBTransactionFaultsTest, RecordsFollowAnEditForWhichTheLogHadNoRoom) {
  AddOrder(u"Ada", u"1", u"2");
  static struct FullLog final : HBTranLogManager {
    // Gives its error once and 0 from then on, so just the first call after the manager is set
    // fails.
    Error Harden() override { return std::exchange(error, 0); }
    int error = 0;
  } log;  // a flush that has begun by then still has it
  log.error = kErrorDiskFull;
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  AddFields(schema, {{u"Letter", kDataText, 0, 0, u"Customer & Customer"}});
  // Set only now, so that adding the order and opening the schema don't use up the one error.
  file->GetMainFile()->TLSetManager(&log);
  EXPECT_EQ(schema.Commit(), kErrorDiskFull);
  file->GetMainFile()->TLSetManager(nullptr);
  EXPECT_FALSE(schema.IsOpen());
  // Read without opening the file again: the record must already follow the new definition
  // although Commit told an error.
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Letter"), "AdaAda");
}

// Whoever hears that the disk is full enters it again.
TEST_F(DBTransactionFaultsTest, NothingIsStoredThatTheLogHasNoRoomFor) {
  NOT_FOR_GUESTS("The log is their host's.");
  AddOrder(u"Ada", u"1", u"2");
  static struct FullLog final : HBTranLogManager {
    bool HasRoom(std::uint64_t, std::uint64_t) override { return false; }
    Error Harden() override { return kErrorDiskFull; }
  } log;
  DBTransaction transaction;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, transaction, u"Customer", u"Bob"), 0);
  // Made and named before the log is exchanged, so that its Commit is the first step of it to meet
  // the full log.
  DBValueList list(*file, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Streets"), 0);
  file->GetMainFile()->TLSetManager(&log);
  EXPECT_EQ(transaction.Commit(), kErrorDiskFull);
  EXPECT_EQ(list.Commit(false), kErrorDiskFull);
  file->GetMainFile()->TLSetManager(nullptr);
  // A refused commit leaves the change in the transaction, and it is for the caller to try again
  // or, as here, to abort.
  EXPECT_FALSE(transaction.IsEmpty());
  transaction.Abort();
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Customer"), "Ada");
  EXPECT_TRUE(file->GetValueListCatalog().GetKeyByName(u"Streets") == KUnknown);
  // The same object can be committed again once the log has room; it needn't be filled anew.
  EXPECT_EQ(list.Commit(false), 0);
  EXPECT_FALSE(file->GetValueListCatalog().GetKeyByName(u"Streets") == KUnknown);
}

// Programs that tell people of the error and end leave nothing in memory that the next opening could not find.
TEST_F(DBTransactionFaultsTest, AFileIsClosedOnAFullDiskToo) {
  NOT_FOR_GUESTS("The disk is their host's.");
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  AddOrder(u"Ada", u"1", u"2");
  FileFaults faults;
  faults.Fail(FileFaults::kWrite, 1, ENOSPC, true);
  DBSession::SetMinDiskSpaceForWrites(UINT64_MAX);
  EXPECT_EQ(session.CloseFileUser(file), kErrorDiskFull);
  DBSession::SetMinDiskSpaceForWrites(usual);
  // The pointer is null although the closing failed, so the caller isn't left holding a file that
  // is half closed.
  EXPECT_FALSE(file);
}

// An index and definitions would fill what is left beside the file for its last flush, and that would be lost as a whole.
TEST_F(DBTransactionFaultsTest, RecordsOfAFullDiskStayWhateverElseIsDoneThere) {
  NOT_FOR_GUESTS("The disk is their host's.");
  ASSERT_NO_FATAL_FAILURE(AddManyCustomers());
  // Holds only the names whose Commit answered success; these must be found at the end.
  std::vector<unistring> lists;
  std::function<void()> const deeds[] = {
      [&] {
        DBField customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
        EXPECT_EQ(customer.BuildIndexIfMissing(DBField::kIndexed), kErrorDiskFull);
      },
      [&] {
        DBError error;
        for (int i = 0; i < 100; ++i) {
          unistring const name = unistring::FromASCII("list " + std::to_string(i));
          DBValueList list(*file, KUnknown);
          error = list.Create();
          // Later steps are skipped after an error, so the first one is what the test compares. If
          // all 100 lists found room, error would be 0 and the check below would fail.
          if (error == 0) error = list.SetName(name);
          list.SetType(DBValueList::kCustomValues);
          list.SetCustomListData(Text(unistring(20000, u'v')));
          if (error == 0) error = list.Commit();
          if (error != 0) break;
          lists.push_back(name);
        }
        EXPECT_EQ(error, kErrorDiskFull);
      }};
  for (auto const& deed : deeds) {
    Reopen();
    // Stored and flushed while there is room, so that Bob is what the last flush still has to
    // bring to the disk.
    AddOrder(u"Ada", u"1", u"1");
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    std::size_t const count = GetOrders(*file).size();
    {
      FullDisks const disks;
      // Accepted on a full disk, so it must survive whatever the deed tries to store after it.
      AddOrder(u"Bob", u"1", u"2");
      deed();
      static_cast<void>(session.CloseFileUser(file));
    }
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    // The one more is Bob.
    EXPECT_EQ(GetOrders(*file).size(), count + 1);
  }
  for (unistring const& name : lists)
    EXPECT_FALSE(file->GetValueListCatalog().GetKeyByName(name) == KUnknown);
  DBField customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
  EXPECT_EQ(customer.BuildIndexIfMissing(DBField::kIndexed), 0);
}

// Else each opening would have to finish the edit, and be refused as long as the disk is so full.
TEST_F(DBTransactionFaultsTest, AnEditNeedsNoRoomToDropAnIndex) {
  NOT_FOR_GUESTS("The disk is their host's.");
  ASSERT_NO_FATAL_FAILURE(AddManyCustomers());
  // Built while there is room, so that the edit below has an index to drop.
  ASSERT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Customer").BuildIndexIfMissing(DBField::kIndexed), 0);
  Reopen();
  AddOrder(u"Ada", u"1", u"1");
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  {
    FullDisks const disks;
    // An index sorted for the former language is of no use for the new one. Dropping it must
    // succeed on the full disk, and so must the closing.
    ChangeField(u"Customer", [](DBField& field) { field.SetIndexLanguage(Locale::kSwedish); });
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  DBField customer = FieldOf(DBRecordCursor(*file, orders), u"Customer");
  EXPECT_EQ(customer.GetIndexLanguage(), Locale::kSwedish);
  EXPECT_EQ(customer.BuildIndexIfMissing(DBField::kIndexed), 0);
}

// They lie in the temporary file until then.
TEST_F(DBTransactionFaultsTest, ClosingTellsThatGlobalValuesAreLost) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  DBTransaction transaction;
  {
    // The cursor refers to the open file and so has to end before Reopen.
    DBRecordCursor any(*file, orders);
    ASSERT_EQ(Put(any, transaction, u"Rate", u"7"), 0);
  }
  // This closing succeeds and brings the 7 into the file; it is what the failed closing below
  // falls back on.
  Reopen();
  {
    DBRecordCursor any(*file, orders);
    EXPECT_EQ(Get(any, u"Rate"), "7");
    ASSERT_EQ(Put(any, transaction, u"Rate", u"8"), 0);
  }
  file->GetTempFile()->ForceClose(kErrorDiskFull);
  // The closing tells of a read or write error, not of the full disk that the temporary file was
  // closed with.
  EXPECT_EQ(session.CloseFileUser(file), kErrorReadWrite);
  EXPECT_FALSE(file);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders), u"Rate"), "7");
}

TEST_F(DBTransactionFaultsTest, LostGlobalValuesAreNotEmpty) {
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  DBTransaction transaction;
  DBRecordCursor any(*file, orders);
  ASSERT_EQ(Put(any, transaction, u"Rate", u"7"), 0);
  file->GetTempFile()->ForceClose(kErrorDiskFull);
  // An empty value would be taken for what somebody has entered, so reading shows the error, and
  // entering a new value fails too.
  EXPECT_EQ(Get(any, u"Rate"), "#20409");
  EXPECT_EQ(Put(any, transaction, u"Rate", u"8"), kErrorReadWrite);
}

// What somebody has entered by then can still be stored, also when his formulas have errors of their own.
TEST_F(DBTransactionFaultsTest, RecordsCanBeStoredWithoutTheTemporaryFile) {
  std::uint32_t const entered = DBField::kEnterCalculation | DBField::kReplaceExisting;
  // Share divides by zero once Quantity is 0, and GetField takes the text in Customer for the name
  // of a field. Such errors belong to the result and mustn't be mistaken for the loss of the
  // temporary file.
  AddFields({{u"Share", kDataNumber, entered | DBField::kAlwaysEvaluate, 0, u"1 / Quantity"},
             {u"Chosen", kDataText, entered | DBField::kAlwaysEvaluate, 0, u"GetField ( Customer )"}});
  file->GetTempFile()->ForceClose(kErrorDiskFull);
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  EXPECT_EQ(Put(order, transaction, u"Customer", u"Ada"), 0);
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"2"), 0);
  EXPECT_EQ(Get(order, u"Share"), "0.5");
  // The formula fails with "?", yet entering the 0 succeeds, and so does the commit.
  EXPECT_EQ(Put(order, transaction, u"Quantity", u"0"), 0);
  EXPECT_EQ(Get(order, u"Share"), "?");
  EXPECT_EQ(transaction.Commit(), 0);
}

// A list of records that can't be read any more reads as empty.
TEST_F(DBTransactionFaultsTest, NobodyHearsThatAllIsDeletedWhenNothingIs) {
  AddOrder(u"Ada", u"1", u"1");
  auto const found = DBResultSet::Create(*file, orders);
  DBTransaction transaction;
  // With this status the list can't be read. DeleteAll must hand the status on, since 0 would say
  // that the records are gone.
  found->SetStatus(kErrorHostLost);
  EXPECT_EQ(DBRecordCursor(found).DeleteAll(transaction), kErrorHostLost);
  // Reset so that the second error can come only from the loss of the temporary file.
  found->SetStatus(0);
  file->GetTempFile()->ForceClose(kErrorDiskFull);
  EXPECT_EQ(DBRecordCursor(found).DeleteAll(transaction), kErrorReadWrite);
}

}  // namespace
}  // namespace Velmar
