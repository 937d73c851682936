/*
 * Tests schema edits that run beside other work on the same file: readers, a pause for a copy,
 * writers of records and a job that reads global values. Most tests make the file shareable and
 * open it in a second session, whose work goes on in a thread while the main thread edits through
 * its own user. Where the order matters, a latch or atomic flags enforce it; elsewhere the threads
 * run freely and the checks must hold however they meet. Each thread is joined before the last
 * checks or the end of its test.
 */
#include <atomic>
#include <latch>
#include <thread>

#include "../guests/NotForGuests.h"
#include "DBFunction.h"
#include "DBRecordCursor.h"
#include "DBTransaction.h"
#include "SchemaTest.h"
#include "vaultine/values/DBContainerStore.h"

namespace Velmar {
namespace {

class DBSchemaThreadsTest : public SchemaTest {};

// Others read the schema while it grows, and find every table with all that belongs to it.
TEST_F(DBSchemaThreadsTest, ReadersSeeWholeEdits) {
  ASSERT_EQ(user->SetShareable(true), 0);
  DBSession first;
  std::shared_ptr<DBFileUser> firstUser;
  ASSERT_EQ(first.OpenFileUser(firstUser, engine.GetPath()), 0);
  std::atomic<bool> isDone{false};
  // Each reader opens a session of its own inside its thread and processes its own notifications
  // there.
  auto const read = [&] {
    DBSession other;
    std::shared_ptr<DBFileUser> theirs;
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
    std::uint32_t seen = 0;
    // To guests the last news may still be on its way.
    for (int looks = 6000; looks > 0 && (!isDone || seen < 60); looks -= isDone) {
      if (isDone) std::this_thread::sleep_for(std::chrono::milliseconds(10));
      other.ProcessNotifications();
      DBTableAliasCatalog& aliases = theirs->GetTableAliasCatalog();
      DBMemberTypedIterator<DBTable> tables(theirs->GetTableCatalog(), DBCatalog::kByKey);
      for (seen = 0; DBTable* const table = tables.GetNext(); ++seen) {
        DBFieldCatalog& fields = theirs->GetTableProxy(table->GetKey()).GetFieldCatalog();
        // The edit adds A, then B, and swaps them before its commit. A reader that finds another
        // order or a missing field has caught half an edit.
        ASSERT_EQ(Names(fields, DBCatalog::kByCustomOrder), "B, A");
        ASSERT_FALSE(aliases.GetKeyByName(table->GetName()) == KUnknown);
        HBPosition triggers;
        ASSERT_TRUE(fields.GetDependencyListPos(triggers, fields.GetKeyByName(u"A")));
      }
    }
    EXPECT_EQ(seen, 60u);
  };
  std::thread readers[] = {std::thread(read), std::thread(read)};
  for (int i = 0; i < 60; ++i) {
    DBSchema schema(*user);
    HBSerialKey<5> const table = AddTable(schema, unistring::FromASCII("T" + std::to_string(i)));
    AddField(schema, table, u"A", {kDataNumber});
    AddField(schema, table, u"B", {kDataNumber, u"A+1"});
    schema.GetFieldCatalog(table).ShiftItemPosition(1, 1);
    EXPECT_EQ(schema.Commit(), 0);
  }
  // Set after the last commit and before the joins, since the readers would never stop without it.
  isDone = true;
  for (std::thread& reader : readers) reader.join();
}

// A copy that begins in the midst of an edit holds that up, and takes nothing from it.
TEST_F(DBSchemaThreadsTest, AnEditWaitsForACopy) {
  NOT_FOR_GUESTS("Only the host's own sessions pause a file.");
  ASSERT_EQ(user->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  DBSchema schema(*user);
  ASSERT_EQ(schema.Open(), 0);
  // The latch makes sure that the pause holds before the edit goes on. Opening the next catalog
  // then has to wait until the copy resumes, some 50 milliseconds later, and must succeed instead
  // of reporting a conflict.
  std::latch isPaused(1);
  std::thread copy([&] {
    EXPECT_EQ(theirs->Pause(kDBLockR, 0), 0);
    isPaused.count_down();
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_EQ(theirs->Resume(), 0);
  });
  isPaused.wait();
  EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  copy.join();
}

// Waiting would never end here, because the thread that commits is also the one that must resume.
// The commit therefore fails with a conflict, and the same edit goes through after Resume. A
// function committed without a DBSchema follows the same rule.
TEST_F(DBSchemaThreadsTest, NoEditWaitsForAPauseOfItsOwnSession) {
  DBSchema schema(*user);
  AddTable(schema, u"T");
  ASSERT_EQ(user->Pause(kDBLockR, 0), 0);
  EXPECT_EQ(schema.Commit(), kErrorLockConflict);
  ASSERT_EQ(user->Resume(), 0);
  EXPECT_EQ(schema.Commit(), 0);
  DBFunctionCatalog& functions = user->GetFunctionCatalog();
  DBFunction one(functions, KUnknown);
  ASSERT_EQ(one.Create(), 0);
  ASSERT_EQ(one.SetName(u"One"), 0);
  ASSERT_EQ(user->Pause(kDBLockR, 0), 0);
  EXPECT_EQ(one.Commit(false), kErrorLockConflict);
  ASSERT_EQ(user->Resume(), 0);
  EXPECT_EQ(one.Commit(false), 0);
}

// Lists of records are read when they are first asked for, also by commits that have the file locked.
TEST_F(DBSchemaThreadsTest, TablesAreFirstUsedDuringCommits) {
  constexpr int kTables = 300;
  std::vector<HBSerialKey<5>> tables;
  DBSchema schema(*user);
  for (int i = 0; i < kTables; ++i)
    tables.push_back(AddTable(schema, unistring::FromASCII("T" + std::to_string(i))));
  ASSERT_EQ(schema.Commit(), 0);
  ASSERT_EQ(user->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  std::thread writer([&] {
    for (HBSerialKey<5> const& table : tables) {
      DBTransaction changes;
      DBRecordCursor record(*theirs, table);
      ASSERT_EQ(record.Create(changes), 0);
      ASSERT_EQ(changes.Commit(), 0);
    }
  });
  // Goes through the tables from the last to the first while the writer starts at the first, so
  // many are first asked for in the midst of the writer's commits. A count may be 0 or 1 here;
  // after the join it must be 1.
  for (auto table = tables.rbegin(); table != tables.rend(); ++table)
    EXPECT_LE(user->GetTableProxy(*table).GetRowCount(), 1u);
  writer.join();
  for (HBSerialKey<5> const& table : tables) EXPECT_EQ(user->GetTableProxy(table).GetRowCount(), 1u);
}

// A job of the session reads the global values of a table for the first time while that is deleted, and has to wait for the file.
TEST_F(DBSchemaThreadsTest, ATableGoesWhileItsGlobalValuesAreRead) {
  NOT_FOR_GUESTS("Their host deletes the records.");
  // Brings the two threads together at the worst moment. HoldGlobals keeps the job waiting until
  // the deletion calls ReleaseAll, then reads the main file while the commit is at work on it.
  struct Store : DBContainerStore {
    explicit Store(DBFileUser& user) : user(user) { Install(this); }
    ~Store() override { Install(nullptr); }
    bool HoldGlobals(DBFileUser const&, HBFile*, HBSerialKey<5> const& table, Globals&) override {
      isReading = true;
      isReading.notify_all();
      isDeleting.wait(false);
      static_cast<void>(HBPosition(user.GetMainFile(), KNull).NodeExists(table));
      return true;
    }
    void ReleaseAll(DBFileUser const&, HBSerialKey<5> const&) override {
      isDeleting = true;
      isDeleting.notify_all();
    }
    DBFileUser& user;
    std::atomic<bool> isReading{false};
    std::atomic<bool> isDeleting{false};
  };
  DBSchema schema(*user);
  HBSerialKey<5> const table = AddTable(schema, u"T");
  ASSERT_EQ(schema.Commit(), 0);
  DBTableProxy& proxy = user->GetTableProxy(table);
  static_cast<void>(proxy.GetFieldCatalog());
  // Puts a value below the table's KGlobal node, so that there are global values to read.
  HBKey<15> value(table);
  value.Append(KGlobal);
  value.Append(KName);
  HBPosition(user->GetMainFile(), KNull).Put(value, "x", 1);
  Store store(*user);
  std::thread job([&] {
    HBPosition values;
    EXPECT_EQ(proxy.GetGlobalRowPos(values), 0);
  });
  // Without this wait the deletion could be over before the job had begun to read.
  store.isReading.wait(false);
  EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
  EXPECT_EQ(DBTable(schema.GetTableCatalog(), table).Delete(), 0);
  EXPECT_EQ(schema.Commit(), 0);
  // The store must outlive the job, which may still be inside HoldGlobals until here.
  job.join();
}

// New calculations are made for all records there are, which keeps the table for a moment: nobody who changes it meanwhile
// is sent away for that.
TEST_F(DBSchemaThreadsTest, ChangesOfRecordsWaitForNewCalculations) {
  HBSerialKey<5> table;
  {
    DBSchema schema(*user);
    table = AddTable(schema, u"T");
    AddField(schema, table, u"A", {kDataNumber});
    ASSERT_EQ(schema.Commit(), 0);
  }
  ASSERT_EQ(user->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
  constexpr int kRecords = 100;
  std::thread writer([&] {
    for (int i = 0; i < kRecords; ++i) {
      DBTransaction changes;
      DBRecordCursor record(*theirs, table);
      ASSERT_EQ(record.Create(changes), 0);
      ASSERT_EQ(changes.Commit(), 0);
    }
  });
  // Twenty edits each add a calculation on A while the writer makes 100 records, each in a
  // transaction of its own. Neither side may be refused, and in the end no record may be missing.
  for (int i = 0; i < 20; ++i) {
    DBSchema schema(*user);
    AddField(schema, table, unistring::FromASCII("C" + std::to_string(i)), {kDataNumber, u"A+1"});
    EXPECT_EQ(schema.Commit(), 0);
  }
  writer.join();
  EXPECT_EQ(user->GetTableProxy(table).GetRowCount(), static_cast<std::uint64_t>(kRecords));
}

}  // namespace
}  // namespace Velmar
