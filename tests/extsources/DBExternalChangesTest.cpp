#include <atomic>
#include <span>
#include <stdexcept>
#include <thread>

#include "../records/Window.h"
#include "../support/Places.h"
#include "../support/WaitFor.h"
#include "ExternalTables.h"
#include "ScriptedSystem.h"
#include "VQLParserDriver.h"
#include "support/Task.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {

// Changes of records that lie in an external database.
class DBExternalChangesTest : public ExternalTables {
protected:
  // A table of the file itself, whose changes belong to the same transactions.
  HBSerialKey<5> MakeOwnTable() {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(u"Orders"), 0);
    EXPECT_EQ(table.Commit(), 0);
    EXPECT_EQ(schema.Commit(), 0);
    return HBSerialKey<5>(table.GetKey());
  }
  struct Overwrites : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (answer) answer();
      seen = error.GetCode();
      if (seen == kErrorChangedMeanwhile) error = 0;
    }
    std::function<void()> answer;
    int seen = 0;
  };
  // A record with 5 in each field.
  struct Fives : DBRecordValues {
    DBError Get(DBData& value, HBAbstractKey const&, DBDataType, unsigned) const override {
      value.SetAsNumber(FixPt(5));
      return 0;
    }
    bool Has(HBAbstractKey const&) const override { return true; }
    bool GetNext(HBKey<15>&) const override { return false; }
    bool GetPrev(HBKey<15>&) const override { return false; }
  };
  // As people do it where the database has none.
  void NameKey(HBSerialKey<5> const& ofTable, char16_t const* name) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBTable member(schema.GetTableCatalog(), file->GetTableProxy(ofTable).GetTableKey());
    DBFieldCatalog& fields = schema.GetFieldCatalog(member.GetKey());
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(field.GetOptions() | DBField::kDesignatedKey);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(Source().SyncTable(member, DBDataSource::kValidateKey), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // Five pieces, and a table for those that are sold.
  void MakeStock(std::string const& kindOfSales = "InnoDB") {
    server.Run(
        "USE shop; CREATE TABLE stock(id INT PRIMARY KEY, pieces INT); INSERT INTO stock VALUES(1, 5)");
    server.Run("USE shop; CREATE TABLE sales(id INT PRIMARY KEY, pieces INT) ENGINE=" + kindOfSales);
    stock = Import(u"stock");
    sales = Import(u"sales");
  }
  // One of them. The database is lost amid the commit, when that was "saved" or "unsaved".
  void SellAndLose(DBTransaction& changes, char const* when, char16_t const* number = u"1") {
    DBRecordCursor item(*file, stock, HBSerialKey<9>(1));
    DBRecordCursor sale(*file, sales);
    ASSERT_EQ(Put(changes, item, u"pieces", u"4"), 0);
    ASSERT_EQ(sale.Create(changes), 0);
    ASSERT_EQ(Put(changes, sale, u"id", number), 0);
    setenv("LOSES_COMMITS", when, 1);
    EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
    unsetenv("LOSES_COMMITS");
  }
  // What happens as soon as the database is at work.
  static DBError CommitWhile(DBTransaction& changes, std::function<void()> happens, bool dropFailed = false) {
    struct : TaskHandler {
      void Begin(Task&) override {
        if (auto const now = std::exchange(happens, nullptr)) now();
      }
      std::function<void()> happens;
    } watcher;
    watcher.happens = std::move(happens);
    Thread::CurrentThread()->SetTaskHandler(&watcher);
    DBError const error = changes.Commit(nullptr, true, dropFailed);
    Thread::CurrentThread()->SetTaskHandler(nullptr);
    return error;
  }
  HBSerialKey<5> stock = KUnknown;
  HBSerialKey<5> sales = KUnknown;
};

TEST_F(DBExternalChangesTest, CommitsThemWithThoseOfTheFile) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(9) NOT NULL, price "
      "DECIMAL(30,10), day DATE, time TIME(6), at DATETIME(6), notes LONGTEXT, state VARCHAR(9) DEFAULT "
      "'new' "
      "CHECK(state <> 'bad'));"
      "INSERT INTO t VALUES(1, 'one', 1234567890123456789.0123456789, '2024-02-29', '-838:59:59', "
      "'2024-02-29 10:11:12.123456', REPEAT('long 😀 ', 20000), NULL), (2, 'two', 2, NULL, NULL, NULL, '', "
      "'')");
  HBSerialKey<5> const own = MakeOwnTable();
  HBSerialKey<5> const table = Import(u"t");
  DBTableProxy& proxy = file->GetTableProxy(table);
  DBTransaction changes;
  DBRecordCursor order(*file, own);
  ASSERT_EQ(order.Create(changes), 0);
  DBRecordCursor first(*file, table, HBSerialKey<9>(1));
  unistring const notes(600'000, u'ä');
  EXPECT_EQ(Put(changes, first, u"name", u"\\' -- ?椅"), 0);
  EXPECT_EQ(Put(changes, first, u"notes", notes), 0);
  EXPECT_EQ(Put(changes, first, u"day", u""), 0);
  DBRecordCursor second(*file, table, HBSerialKey<9>(2));
  EXPECT_EQ(second.Delete(changes), 0);
  DBRecordCursor made(*file, table);
  ASSERT_EQ(made.Create(changes), 0);
  EXPECT_EQ(Put(changes, made, u"name", u"three"), 0);
  EXPECT_EQ(Put(changes, made, u"time", u"-10:00:00"), 0);
  EXPECT_EQ(Put(changes, made, u"id", u"77"), kErrorNoWriteAccess);
  EXPECT_EQ(Get(made, u"name") + GetAll(table, u"id"), "three1  ");
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(name) FROM t"), "one,two");
  Source().SyncAllTables(nullptr);  // the source counts other records
  EXPECT_EQ(proxy.GetRowCount(), 2u);

  // Everything or nothing.
  EXPECT_EQ(Put(changes, made, u"state", u"bad"), 0);
  EXPECT_EQ(changes.Commit(), kErrorExternalDatabase);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(name) FROM t"), "one,two");
  EXPECT_EQ(file->GetMainFile()->GetMasterRecList(own).GetCount(), 0);
  EXPECT_EQ(Put(changes, made, u"state", u""), 0);
  ASSERT_EQ(changes.Commit(), 0);
  EXPECT_EQ(file->GetMainFile()->GetMasterRecList(own).GetCount(), 1);
  EXPECT_EQ(server.Ask("SELECT id, name, price, day, time, at, LENGTH(notes), state FROM t"),
            "1\t\\\\' -- ?椅\t1234567890123456789.0123456789\tNULL\t-838:59:59.000000\t2024-02-29 "
            "10:11:12.123456\t1200000\tNULL\n3\tthree\tNULL\tNULL\t-10:00:00.000000\tNULL\tNULL\tnew");
  EXPECT_EQ(Get(made, u"state") + ' ' + GetAll(table, u"id"), "new 1 3 ");
  EXPECT_EQ(Get(first, u"notes").size(), 1'200'000u);
  Source().SyncAllTables(nullptr);
  EXPECT_EQ(GetAll(table, u"id"), "1 3 ");
}

TEST_F(DBExternalChangesTest, RefusesWhatOthersHaveChanged) {
  server.Run(
      "USE shop; CREATE TABLE t(a INT, b VARCHAR(9), v INT, PRIMARY KEY(a, b)); INSERT INTO t VALUES(1, 'x', "
      "1), "
      "(1, 'y', 2), (2, 'z', 3)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor row(*file, table, HBSerialKey<9>(2));
  EXPECT_EQ(Put(changes, row, u"v", u"20"), 0);
  DBTransaction second;
  EXPECT_EQ(Put(second, row, u"v", u"30"), kErrorRecordInUse);
  server.Run("USE shop; UPDATE t SET v = 200 WHERE b = 'y'");
  DBTempRidList all(*file);
  all.AddRange(HBSerialKey<9>(1), 3);
  EXPECT_EQ(Source().TouchRows(file->GetTableProxy(table).GetTableKey(), all), 0);
  EXPECT_EQ(changes.Commit(), kErrorChangedMeanwhile);
  EXPECT_EQ(Get(row, u"v"), "20");
  changes.Abort();
  EXPECT_EQ(Get(row, u"v"), "200");

  // People may decide for theirs; and keys can change.
  EXPECT_EQ(Put(changes, row, u"b", u"new"), 0);
  server.Run("USE shop; UPDATE t SET v = 2000 WHERE b = 'y'");
  Overwrites handler;
  EXPECT_EQ(changes.Commit(&handler), 0);
  EXPECT_EQ(handler.seen, kErrorChangedMeanwhile);
  EXPECT_FALSE(changes.AllowDirtyWrites());
  EXPECT_EQ(Get(row, u"b") + Get(row, u"v"), "new2000");
  EXPECT_EQ(Put(changes, row, u"v", u"4"), 0);
  server.Run("USE shop; DELETE FROM t WHERE b = 'new'");
  EXPECT_EQ(changes.Commit(), kErrorChangedMeanwhile);
  changes.SetAllowDirtyWrites(true);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t WHERE b = 'new'"), "1\tnew\t4");
  EXPECT_EQ(Get(row, u"v"), "4");

  // Where each record stands for itself, the others are saved.
  changes.SetAllowDirtyWrites(false);
  DBRecordCursor last(*file, table, HBSerialKey<9>(3));
  DBRecordCursor made(*file, table);
  EXPECT_EQ(Put(changes, row, u"v", u"5"), 0);
  EXPECT_EQ(Put(changes, last, u"v", u"6"), 0);
  ASSERT_EQ(made.Create(changes), 0);
  EXPECT_EQ(Put(changes, made, u"a", u"9"), 0);
  EXPECT_EQ(Put(changes, made, u"b", u"m"), 0);
  server.Run("USE shop; UPDATE t SET v = 60 WHERE b = 'z'");
  EXPECT_EQ(changes.Commit(nullptr, true, true), 0);
  EXPECT_EQ(changes.GetAbortedRowCount(), 1);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(b, v) FROM t WHERE v IS NOT NULL"), "new5,x1,z60");
  EXPECT_EQ(GetAll(table, u"b"), "x new z m ");

  // Whoever is asked about one may give it up, or all of them.
  EXPECT_EQ(Put(changes, row, u"v", u"6"), 0);
  EXPECT_EQ(Put(changes, last, u"v", u"8"), 0);
  server.Run("USE shop; UPDATE t SET v = 50 WHERE b = 'new'");
  handler.answer = [&] { EXPECT_EQ(changes.RemoveRow(row), 0); };
  EXPECT_EQ(changes.Commit(&handler, true, true), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(b, v) FROM t WHERE v IS NOT NULL"), "new50,x1,z8");
  handler.answer = [&] { changes.Abort(); };
  for (bool const eachAlone : {false, true}) {
    EXPECT_EQ(Put(changes, row, u"v", u"6"), 0);
    EXPECT_EQ(Put(changes, last, u"v", u"9"), 0);
    server.Run("USE shop; UPDATE t SET v = v + 1 WHERE b = 'new'");
    EXPECT_EQ(changes.Commit(&handler, true, eachAlone), 1);
    EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(b, v) FROM t WHERE v IS NOT NULL"),
              eachAlone ? "new52,x1,z8" : "new51,x1,z8");
  }

  // Or change them, and others that have been written before.
  for (bool const eachAlone : {false, true}) {
    EXPECT_EQ(Put(changes, row, u"v", u"6"), 0);
    EXPECT_EQ(Put(changes, last, u"v", eachAlone ? u"4" : u"9"), 0);
    server.Run("USE shop; UPDATE t SET v = v + 1 WHERE a = 2");
    handler.answer = [&] {
      EXPECT_EQ(Put(changes, row, u"v", u"7"), 0);
      EXPECT_EQ(Put(changes, last, u"b", eachAlone ? u"two" : u"2"), 0);
      handler.answer = nullptr;
    };
    EXPECT_EQ(changes.Commit(&handler, true, eachAlone), 0);
    EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(b, v) FROM t WHERE v IS NOT NULL"),
              eachAlone ? "new7,x1,two4" : "new7,x1,29");
  }
  EXPECT_EQ(Put(changes, last, u"v", u"5"), 0);
  server.Run("USE shop; UPDATE t SET v = v + 1 WHERE a = 2");
  handler.answer = [&] { EXPECT_EQ(last.Delete(changes), 0); };
  EXPECT_EQ(changes.Commit(&handler, true, true), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t WHERE a = 2"), "0");

  // A server that has gone has saved nothing, and the file neither.
  EXPECT_EQ(Put(changes, row, u"v", u"7"), 0);
  server.Kill();
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  server.Start();
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT v FROM t WHERE b = 'new'"), "7");

  // Nor has one saved what somebody cuts off between the writing and the end.
  DBDataSource& source = Source();
  HBSerialKey<9> next;
  ASSERT_EQ(source.CreateRecords(file->GetTableProxy(table).GetTableKey(), 1, next), 0);
  Fives const values;
  EXPECT_EQ(source.ValidateRow(7, file->GetTableProxy(table).GetTableKey(), {next, nullptr, &values, {}}, 0),
            0);
  ASSERT_EQ(source.Disconnect(), 0);
  EXPECT_EQ(source.FinishTransaction(7, false), kErrorConnectionLost);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t WHERE a = 5"), "0");
}

// What its user holds others have deleted, and the database counts as many as before.
TEST_F(DBExternalChangesTest, ShowsWhatHasTakenThePlaceOfHeldRecords) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t(id) VALUES(1), (2), (3)");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"id"), "1 2 3 ");
  DBTransaction changes;
  DBRecordCursor changed(*file, table, HBSerialKey<9>(1));
  EXPECT_EQ(Put(changes, changed, u"v", u"5"), 0);
  EXPECT_EQ(DBRecordCursor(*file, table, HBSerialKey<9>(2)).Delete(changes), 0);
  server.Run("USE shop; DELETE FROM t WHERE id < 3; INSERT INTO t(id) VALUES(4), (5)");
  Source().SyncAllTables(nullptr);
  EXPECT_EQ(GetAll(table, u"id"), "1 3 4 5 ");
}

// An application that is shown how far its commit is, or asked about it, may do anything then.
TEST_F(DBExternalChangesTest, LosesNothingThatComesWhileItIsWritten) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT, w INT); INSERT INTO t VALUES(1, 1, 0)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor row(*file, table, HBSerialKey<9>(1));
  struct : TaskHandler {
    void Begin(Task&) override {
      if (auto const now = std::exchange(change, nullptr)) {
        now();
        change = now;
      }
    }
    std::function<void()> change;
  } watcher;
  int count = 0;
  int taken = 0;
  watcher.change = [&] {
    if (Put(changes, row, u"w", unistring::FromASCII(std::to_string(++count))) == 0) taken = count;
  };
  EXPECT_EQ(Put(changes, row, u"v", u"2"), 0);
  Thread::CurrentThread()->SetTaskHandler(&watcher);
  EXPECT_EQ(changes.Commit(), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_NE(count, 0);
  EXPECT_EQ(server.Ask("SELECT w FROM t"), std::to_string(taken));

  Overwrites handler;
  for (bool const eachAlone : {false, true}) {
    DBRecordCursor first(*file, table);  // its source has counted anew
    ASSERT_TRUE(first.GetNext());
    EXPECT_EQ(Put(changes, first, u"v", u"3"), 0);
    server.Run("USE shop; UPDATE t SET v = v + 10");
    handler.answer = [&] { SetReference(u"\"root\"", u"\"\"", u"other"); };
    EXPECT_EQ(changes.Commit(&handler, true, eachAlone), eachAlone ? 0 : kErrorNoDataSource);
    changes.Abort();
    SetReference(u"\"root\"", u"\"\"");
    EXPECT_EQ(GetAll(table, u"v"), eachAlone ? "22 " : "12 ");
  }
}

// The database may let one wait for long, as for somebody who has locked the row there.
TEST_F(DBExternalChangesTest, OthersGoOnWhileItIsWritten) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY)");
  HBSerialKey<5> const own = MakeOwn(*file, u"codes", {{u"code", kDataText}});
  HBSerialKey<5> const table = Import(u"t");
  for (auto const& [its, name] : {std::pair(own, u"code"), {table, u"id"}}) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableProxy(its).GetTableKey());
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fields.GetKeyByName(name));
    ASSERT_EQ(field.Open(), 0);
    field.SetValidationOptions(DBField::kUnique | DBField::kStrictType);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }

  auto const add = [&](DBTransaction& changes, char16_t const* value) {
    DBRecordCursor made(*file, own);
    EXPECT_EQ(made.Create(changes), 0);
    EXPECT_EQ(Put(changes, made, u"code", value), 0);
  };
  DBTransaction changes;
  DBRecordCursor row(*file, table);
  ASSERT_EQ(row.Create(changes), 0);
  EXPECT_EQ(Put(changes, row, u"id", u"1"), 0);
  add(changes, u"a");
  std::vector<int> answers;
  auto const goOn = [&] {
    for (char16_t const* const value : {u"b", u"a"}) {
      DBTransaction others;
      add(others, value);
      answers.push_back(others.Commit().GetCode());
    }
    answers.push_back(file->Pause(kDBLockR, 0).GetCode());
    EXPECT_EQ(file->Resume(), 0);
  };
  EXPECT_EQ(CommitWhile(changes, goOn), 0);
  EXPECT_EQ(answers, (std::vector<int>{0, kErrorLockConflict, 0}));
  EXPECT_EQ(GetAll(own, u"code"), "a b ");
}

// What its source would take record by record has no place in the file then.
TEST_F(DBExternalChangesTest, SavesNothingWhenTheFileIsPausedForLonger) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY)");
  HBSerialKey<5> const table = Import(u"t");
  HBSerialKey<5> const own = MakeOwnTable();
  DBTransaction changes;
  DBRecordCursor row(*file, table);
  DBRecordCursor order(*file, own);
  ASSERT_EQ(row.Create(changes), 0);
  EXPECT_EQ(Put(changes, row, u"id", u"1"), 0);
  ASSERT_EQ(order.Create(changes), 0);
  auto const pause = [&] { EXPECT_EQ(file->Pause(kDBLockR, 0), 0); };
  EXPECT_EQ(CommitWhile(changes, pause, true), kErrorLockConflict);
  EXPECT_EQ(file->Resume(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t"), "0");
}

// Nothing takes back there what was written before somebody paused the file.
TEST_F(DBExternalChangesTest, WritesNothingTwiceWithoutTransactionsWhileTheFileIsPaused) {
  constexpr int kLongerThanItIsTriedAnew = 1500;  // milliseconds
  server.Run("USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, v INT) ENGINE=MyISAM");
  HBSerialKey<5> const table = Import(u"t");
  HBSerialKey<5> const own = MakeOwnTable();
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession second;
  std::shared_ptr<DBFileUser> his;
  ASSERT_EQ(second.OpenFileUser(his, engine.GetPath()), 0);
  DBTransaction changes;
  DBRecordCursor row(*file, table);
  DBRecordCursor order(*file, own);
  ASSERT_EQ(row.Create(changes), 0);
  EXPECT_EQ(Put(changes, row, u"v", u"1"), 0);
  ASSERT_EQ(order.Create(changes), 0);
  std::atomic<bool> isPaused{false};
  std::thread pausing;
  auto const pause = [&] {
    pausing = std::thread([&] {
      EXPECT_EQ(his->Pause(kDBLockR, 0), 0);
      isPaused = true;
      Thread::Sleep(kLongerThanItIsTriedAnew);
      EXPECT_EQ(his->Resume(), 0);
    });
    EXPECT_TRUE(WaitFor([&] { return isPaused.load(); }));
  };
  EXPECT_EQ(CommitWhile(changes, pause), 0);
  pausing.join();
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t"), "1");
}

// Who repairs a reference mustn't wait for a database that no longer answers.
TEST_F(DBExternalChangesTest, ItsReferenceIsEditedWhileItIsWritten) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor row(*file, table);
  ASSERT_EQ(row.Create(changes), 0);
  EXPECT_EQ(Put(changes, row, u"id", u"1"), 0);
  std::atomic<bool> isEdited{false};
  std::thread editor;
  auto const edit = [&] {
    editor = std::thread([&] {
      SetReference(u"\"root\"", u"\"\"", u"other");
      isEdited = true;
    });
    EXPECT_TRUE(WaitFor([&] { return isEdited.load(); }));
  };
  EXPECT_EQ(CommitWhile(changes, edit), kErrorConnectionLost);
  editor.join();
}

// The one that it led to would keep half of it to itself.
TEST_F(DBExternalChangesTest, SavesAllOrNothingWhenItsReferenceLeadsElsewhereMeanwhile) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); "
      "CREATE TRIGGER takes_time BEFORE INSERT ON t FOR EACH ROW SET NEW.v = SLEEP(0.02)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  for (char16_t const* const id : {u"1", u"2"}) {
    DBRecordCursor made(*file, table);
    ASSERT_EQ(made.Create(changes), 0);
    EXPECT_EQ(Put(changes, made, u"id", id), 0);
  }
  struct : TaskHandler {
    void Begin(Task&) override {
      if (auto const now = std::exchange(change, nullptr)) now();
    }
    std::function<void()> change;
  } watcher;
  watcher.change = [&] {
    SetReference(u"\"root\"", u"\"\"", u"other");
    SetReference(u"\"root\"", u"\"\"");
  };
  Thread::CurrentThread()->SetTaskHandler(&watcher);
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t"), "0");
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t"), "2");
}

// It has saved them, and is lost before it can say so: nobody knows that, and who tries again has them once.
TEST_F(DBExternalChangesTest, SavesNothingTwice) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(9), v INT DEFAULT 5); "
      "INSERT INTO t(name) VALUES('a'), ('b'), ('c')");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor first(*file, table, HBSerialKey<9>(1));
  DBRecordCursor second(*file, table, HBSerialKey<9>(2));
  DBRecordCursor made(*file, table);
  EXPECT_EQ(Put(changes, first, u"name", u"A"), 0);
  EXPECT_EQ(second.Delete(changes), 0);
  ASSERT_EQ(made.Create(changes), 0);
  EXPECT_EQ(Put(changes, made, u"name", u"d"), 0);
  setenv("LOSES_COMMITS", "1", 1);
  for (int i = 0; i < 2; ++i) EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(changes.GetRowCount(), 3);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(name, v) FROM t"), "A5,c5,d5");
  EXPECT_EQ(GetAll(table, u"name") + Get(made, u"v"), "A c d 5");

  // Also when its user has gone on with it before he tries again.
  DBRecordCursor next(*file, table);
  ASSERT_EQ(next.Create(changes), 0);
  EXPECT_EQ(Put(changes, next, u"name", u"e"), 0);
  EXPECT_EQ(Put(changes, next, u"v", u"6"), 0);
  setenv("LOSES_COMMITS", "1", 1);
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(Put(changes, next, u"name", u"f"), 0);
  EXPECT_EQ(Put(changes, next, u"v", u""), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(name, IFNULL(v, '-')) FROM t"), "A5,c5,d5,f-");
  EXPECT_EQ(GetAll(table, u"name"), "A c d f ");
  EXPECT_EQ(Put(changes, first, u"v", u"6"), 0);
  setenv("LOSES_COMMITS", "1", 1);
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(Put(changes, first, u"v", u"7"), 0);
  EXPECT_EQ(changes.Commit(), 0);  // nobody else has changed it
  EXPECT_EQ(server.Ask("SELECT v FROM t WHERE name = 'A'"), "7");

  // Nor what a column has stored in a form of its own.
  server.Run(
      "USE shop; CREATE TABLE rounded(id INT AUTO_INCREMENT PRIMARY KEY, price DECIMAL(10,2), f FLOAT, d "
      "DOUBLE, "
      "at DATETIME, t TIME, c CHAR(5), n INT)");
  HBSerialKey<5> const rounded = Import(u"rounded");
  DBRecordCursor both[] = {{*file, rounded}, {*file, rounded}};
  for (DBRecordCursor& row : both) {
    ASSERT_EQ(row.Create(changes), 0);
    for (auto const& [name, value] : {std::pair{u"price", u"1.235"},
                                      {u"f", u"0.123456789"},
                                      {u"d", u"0.1234567890123456789"},
                                      {u"at", u"1/2/2024 10:11:12.7"},
                                      {u"t", u"10:11:12.6"},
                                      {u"c", u"ab "},
                                      {u"n", u"3"}})
      EXPECT_EQ(Put(changes, row, name, value), 0);
  }
  setenv("LOSES_COMMITS", "1", 1);
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM rounded"), "2");

  // Nor when each then stands for itself.
  DBRecordCursor several[] = {{*file, rounded}, {*file, rounded}, {*file, rounded}};
  for (DBRecordCursor& row : several) {
    ASSERT_EQ(row.Create(changes), 0);
    EXPECT_EQ(Put(changes, row, u"n", u"4"), 0);
  }
  setenv("LOSES_COMMITS", "1", 1);
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(changes.Commit(nullptr, true, true), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM rounded WHERE n = 4"), "3");

  // Nor when its user ends the connection before he tries again, or leads its reference there by another way.
  for (bool const isReference : {true, false}) {
    SCOPED_TRACE(isReference);
    ASSERT_EQ(next.Create(changes), 0);
    EXPECT_EQ(Put(changes, next, u"name", isReference ? u"g" : u"h"), 0);
    setenv("LOSES_COMMITS", "1", 1);
    EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
    if (isReference) {
      SetReference(u"\"root\"", u"\"\"", u"other");
      SetReference(u"\"root\"", u"\"\"");
    } else {
      ASSERT_EQ(Source().Disconnect(), 0);
    }
    unsetenv("LOSES_COMMITS");
    EXPECT_EQ(changes.Commit(), 0);
  }
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(name) FROM t"), "A,c,d,f,g,h");
  EXPECT_EQ(GetAll(table, u"name"), "h A c d f g ");

  // Nor where the database makes its key, so that only its user can find it.
  server.Run("USE shop; CREATE TABLE named(id VARCHAR(36) PRIMARY KEY DEFAULT UUID(), name VARCHAR(9))");
  DBRecordCursor named(*file, Import(u"named"));
  ASSERT_EQ(named.Create(changes), 0);
  EXPECT_EQ(Put(changes, named, u"name", u"a"), 0);
  setenv("LOSES_COMMITS", "1", 1);
  EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(changes.Commit(), kErrorChangedMeanwhile);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM named"), "1");
  changes.SetAllowDirtyWrites(true);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM named"), "2");
  changes.SetAllowDirtyWrites(false);

  // Nor when its application throws while it is asked about another one.
  server.Run("USE shop; ALTER TABLE t ADD CHECK(name <> 'bad')");
  for (char16_t const* const name : {u"i", u"bad"}) {
    ASSERT_EQ(next.Create(changes), 0);
    EXPECT_EQ(Put(changes, next, u"name", name), 0);
  }
  Overwrites handler;
  handler.answer = [] { throw std::runtime_error("no answer"); };
  EXPECT_EQ(changes.Commit(&handler, true, true), 0);
  EXPECT_EQ(changes.GetAbortedRowCount(), 1);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(name) FROM t"), "A,c,d,f,g,h,i");
}

// Nor where the database enters some values itself, or others than it was given.
TEST_F(DBExternalChangesTest, KnowsWhatTheDatabaseHasMadeOfItsRecords) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(9), twice VARCHAR(18) AS "
      "(CONCAT(name, name)) STORED, n INT, notes TEXT); CREATE TRIGGER made BEFORE INSERT ON t FOR EACH ROW "
      "SET "
      "NEW.n = 7, NEW.name = UPPER(NEW.name)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor made(*file, table);
  auto const lose = [&](char16_t const* name) {
    EXPECT_EQ(Put(changes, made, u"name", name), 0);
    setenv("LOSES_COMMITS", "1", 1);
    EXPECT_EQ(changes.Commit(), kErrorConnectionLost);
    unsetenv("LOSES_COMMITS");
  };
  ASSERT_EQ(made.Create(changes), 0);
  lose(u"a");
  EXPECT_EQ(changes.Commit(), 0);
  ASSERT_EQ(made.Create(changes), 0);
  lose(u"b");
  EXPECT_EQ(Put(changes, made, u"notes", u"new"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(twice, n, IFNULL(notes, '')) FROM t"), "AA7,BB7new");
}

// Of two who sell from one stock the first one loses the database. What the other one does then makes the stock look as if that had been
// saved when it wasn't, and the other way round. The record of the sale tells.
TEST_F(DBExternalChangesTest, TellsItsOwnChangesFromThoseOfOthers) {
  MakeStock();
  for (bool const isSaved : {true, false}) {
    SCOPED_TRACE(isSaved);
    DBTransaction changes;
    ASSERT_NO_FATAL_FAILURE(SellAndLose(changes, isSaved ? "saved" : "unsaved", isSaved ? u"1" : u"2"));
    server.Run(isSaved ? "USE shop; UPDATE stock SET pieces = pieces + 1"
                       : "USE shop; UPDATE stock SET pieces = pieces - 1");
    EXPECT_EQ(changes.Commit(), isSaved ? 0 : int{kErrorChangedMeanwhile});
    EXPECT_EQ(server.Ask("SELECT pieces FROM stock"), isSaved ? "5" : "4");
    EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM sales"), "1");
    changes.Abort();
    Source().SyncAllTables(nullptr);
  }
}

TEST_F(DBExternalChangesTest, KnowsDatesWithoutADayAgain) {
  server.Run(
      "USE shop; SET sql_mode=''; CREATE TABLE t(id INT PRIMARY KEY, n INT, day DATE, at DATETIME); INSERT "
      "INTO "
      "t VALUES(1, 1, '2024-05-00', '1987-00-00 07:00')");
  DBRecordCursor row(*file, Import(u"t"), HBSerialKey<9>(1));
  DBTransaction changes;
  EXPECT_EQ(Put(changes, row, u"n", u"2"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "1\t2\t2024-05-00\t1987-00-00 07:00:00");
  EXPECT_EQ(Put(changes, row, u"n", u"3"), 0);
  server.Run("USE shop; SET sql_mode=''; UPDATE t SET day = '2024-06-00'");
  EXPECT_EQ(changes.Commit(), kErrorChangedMeanwhile);
}

// After a conflict he reads the record anew, and enters what the lost commit had.
TEST_F(DBExternalChangesTest, SavesWhatIsEnteredAnewAfterALoss) {
  MakeStock();
  DBTransaction changes;
  DBRecordCursor item(*file, stock, HBSerialKey<9>(1));
  ASSERT_NO_FATAL_FAILURE(SellAndLose(changes, "saved"));
  ASSERT_EQ(Put(changes, item, u"pieces", u"3"), 0);
  server.Run("USE shop; UPDATE stock SET pieces = pieces + 10");
  EXPECT_EQ(changes.Commit(), kErrorChangedMeanwhile);
  ASSERT_EQ(changes.RemoveRow(item), 0);
  Source().SyncAllTables(nullptr);
  DBRecordCursor again(*file, stock, HBSerialKey<9>(1));
  EXPECT_EQ(Get(again, u"pieces"), "14");
  ASSERT_EQ(Put(changes, again, u"pieces", u"4"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT pieces FROM stock"), "4");
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM sales"), "1");
}

// Which has its rows at once, whatever becomes of the others.
TEST_F(DBExternalChangesTest, BelievesNoTableWithoutTransactions) {
  MakeStock("MyISAM");
  DBTransaction changes;
  ASSERT_NO_FATAL_FAILURE(SellAndLose(changes, "unsaved"));
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT pieces FROM stock"), "4");
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM sales"), "1");
}

// Nothing takes back there what was written before a record that is refused.
TEST_F(DBExternalChangesTest, StatementsWriteNothingTwiceWithoutTransactions) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, v INT CHECK(v < 10)) ENGINE=MyISAM; "
      "CREATE VIEW seen AS SELECT v FROM t");
  Import(u"t");
  NameKey(Import(u"seen", kErrorNoRowKey), u"v");
  DBExpressionEnv const env(file.get());
  DBData result;
  for (char16_t const* const statement :
       {u"INSERT INTO t(v) VALUES(1), (20), (2)", u"INSERT INTO seen(v) VALUES(3), (20), (4)"}) {
    EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(statement), Text(), {}, result, u',', u'|'), 0);
  }
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(v) FROM t"), "1,2,3,4");
}

// Nobody waits for it for ever. What it does with the changes in the end it does once.
TEST_F(DBExternalChangesTest, GivesUpAServerThatStandsStill) {
  server.Run("USE shop; CREATE TABLE t(a INT PRIMARY KEY, v INT)");
  HBSerialKey<5> const table = file->GetTableProxy(Import(u"t")).GetTableKey();
  DBDataSource& source = Source();
  HBSerialKey<9> row;
  ASSERT_EQ(source.CreateRecords(table, 1, row), 0);
  Fives const values;
  DBRecordChange const change{row, nullptr, &values, {}};
  std::uint32_t const patience = QNODBC::ODBCConnection::sPatience;
  for (bool const rollback : {true, false}) {
    ASSERT_EQ(source.ValidateRow(7, table, change, 0), 0);
    QNODBC::ODBCConnection::sPatience = 50;
    server.StandStill(true);
    EXPECT_EQ(source.FinishTransaction(7, rollback), kErrorConnectionLost);
    EXPECT_EQ(source.ValidateRow(7, table, change, 0), kErrorConnectionLost);
    server.StandStill(false);
    QNODBC::ODBCConnection::sPatience = patience;
  }
  ASSERT_EQ(source.ValidateRow(7, table, change, 0), 0);
  EXPECT_EQ(source.FinishTransaction(7, false), 0);
  EXPECT_EQ(server.Ask("SELECT a, v FROM t"), "5\t5");
}

// Transactions and found sets know rows by their numbers, whatever becomes of the source meanwhile.
TEST_F(DBExternalChangesTest, NeverMeansAnotherRow) {
  struct {
    char16_t const* table;
    std::function<void()> happens;
    DBError commits;
  } const kCases[] = {
      {u"connected", [&] { ASSERT_EQ(Source().Disconnect(), 0); }, kErrorNoRecord},
      {u"changed", [&] { server.Run("USE shop; ALTER TABLE changed MODIFY id BIGINT"); }, kErrorNoRecord},
      {u"lost",
       [&] {
         server.Kill();
         Source().SyncAllTables(nullptr);
         server.Start();
       },
       0},
  };
  for (auto const& test : kCases) {
    std::string const name = unistring(test.table).ToUTF8();
    SCOPED_TRACE(name);
    server.Run("USE shop; CREATE TABLE " + name + "(id INT PRIMARY KEY, v VARCHAR(9)); INSERT INTO " + name +
               " VALUES(1, 'a'), (2, 'b'), (3, 'c'), (4, 'd')");
    HBSerialKey<5> const table = Import(test.table);
    EXPECT_EQ(GetAll(table, u"v"), "a b c d ");
    DBTransaction changes;
    DBRecordCursor second(*file, table, HBSerialKey<9>(2));
    DBRecordCursor made(*file, table);
    ASSERT_EQ(made.Create(changes), 0);
    EXPECT_EQ(Put(changes, made, u"id", u"9"), 0);
    EXPECT_EQ(DBRecordCursor(second).Delete(changes), 0);
    server.Run("USE shop; DELETE FROM " + name + " WHERE id = 1");
    test.happens();
    Source().SyncAllTables(nullptr);
    bool const isSame = test.commits == 0;
    EXPECT_EQ(GetAll(table, u"id"), isSame ? "3 4 9 " : "9 2 3 4 ");
    EXPECT_EQ(changes.Commit(), test.commits);
    EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id) FROM " + name), isSame ? "3,4,9" : "2,3,4");
    EXPECT_EQ(Get(second, u"v"), "#101");
    changes.Abort();
    Source().SyncAllTables(nullptr);
    EXPECT_EQ(GetAll(table, u"id"), isSame ? "3 4 9 " : "2 3 4 ");

    // A new record doesn't mind.
    DBRecordCursor last(*file, table);
    ASSERT_EQ(last.Create(changes), 0);
    EXPECT_EQ(Put(changes, last, u"id", u"10"), 0);
    ASSERT_EQ(Source().Disconnect(), 0);
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(GetAll(table, u"id"), isSame ? "10 3 4 9 " : "10 2 3 4 ");
  }
}

// What was entered there would go with success: though the database still has the column, or since that has gone.
TEST_F(DBExternalChangesTest, SavesNoRecordWithoutAFieldThatWasDeletedMeanwhile) {
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession second;
  std::shared_ptr<DBFileUser> his;
  ASSERT_EQ(second.OpenFileUser(his, engine.GetPath()), 0);
  for (char16_t const* const name : {u"fields", u"columns"}) {
    std::string const shown = unistring(name).ToUTF8();
    SCOPED_TRACE(shown);
    server.Run("USE shop; CREATE TABLE " + shown +
               "(id INT PRIMARY KEY, name VARCHAR(9), v INT); INSERT INTO " + shown + " VALUES(1, 'a', 1)");
    HBSerialKey<5> const table = Import(name);
    DBTransaction changes;
    DBTransaction additions;
    DBTransaction others;
    DBRecordCursor row(*his, table, HBSerialKey<9>(1));
    DBRecordCursor made(*his, table);
    ASSERT_EQ(Put(changes, row, u"name", u"b"), 0);
    ASSERT_EQ(made.Create(additions), 0);
    ASSERT_EQ(Put(additions, made, u"id", u"2"), 0);
    ASSERT_EQ(Put(additions, made, u"name", u"c"), 0);
    ASSERT_EQ(made.Create(others), 0);
    ASSERT_EQ(Put(others, made, u"id", u"3"), 0);
    if (shown == "columns") {
      server.Run("ALTER TABLE shop.columns CHANGE name title VARCHAR(9)");
      his->SyncAllDataSources();
    } else {
      DBSchema schema(*file);
      ASSERT_EQ(schema.Open(), 0);
      DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableProxy(table).GetTableKey());
      ASSERT_EQ(fields.Open(), 0);
      ASSERT_EQ(DBField(fields, fields.GetKeyByName(u"name")).Delete(), 0);
      ASSERT_EQ(schema.Commit(), 0);
    }
    EXPECT_EQ(changes.Commit(), kErrorNoField);
    EXPECT_EQ(additions.Commit(), kErrorNoField);
    EXPECT_EQ(others.Commit(), 0);
    EXPECT_EQ(server.Ask("SELECT * FROM " + shown), "1\ta\t1\n3\tNULL\tNULL");
  }
}

// What a field enters by itself is missed by nobody when its column has gone.
TEST_F(DBExternalChangesTest, SavesNewRecordsWithoutTheColumnOfAFieldThatEntersData) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, state VARCHAR(9))");
  HBSerialKey<5> const table = Import(u"t");
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableProxy(table).GetTableKey());
  ASSERT_EQ(fields.Open(), 0);
  DBField state(fields, fields.GetKeyByName(u"state"));
  ASSERT_EQ(state.Open(), 0);
  state.SetOptions(DBField::kEnterConstant);
  state.SetEntryConstant(u"new");
  ASSERT_EQ(state.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);
  auto const add = [&](char16_t const* id) {
    DBTransaction changes;
    DBRecordCursor made(*file, table);
    EXPECT_EQ(made.Create(changes), 0);
    EXPECT_EQ(Put(changes, made, u"id", id), 0);
    return changes.Commit();
  };
  EXPECT_EQ(add(u"1"), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "1\tnew");
  server.Run("ALTER TABLE shop.t DROP state");
  file->SyncAllDataSources();
  EXPECT_EQ(add(u"2"), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "1\n2");
}

// A statement of SQL that the database refuses has failed.
TEST_F(DBExternalChangesTest, SaysWhatTheDatabaseRefuses) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT CHECK(v < 10), state ENUM('open', 'closed')); "
      "INSERT INTO t(id, v) VALUES(1, 1), (2, 2)");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"v"), "1 2 ");
  auto const run = [&](char16_t const* statement) {
    DBExpressionEnv const env(file.get());
    DBData result;
    return VQL::ExecuteFileSQLTextResult(&env, Text(statement), Text(), DBDataVect(), result, u',', u'|');
  };
  EXPECT_EQ(run(u"INSERT INTO t(id, v) VALUES(1, 3)"), kErrorExternalDatabase);
  EXPECT_EQ(run(u"UPDATE t SET v = 20 WHERE id = 1"), kErrorExternalDatabase);
  EXPECT_EQ(run(u"INSERT INTO t(id, state) VALUES(4, 'opn')"), kErrorExternalDatabase);
  EXPECT_EQ(run(u"INSERT INTO t(id, v) VALUES(3, 3)"), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, v) FROM t"), "11,22,33");

  // Another record may get the key of one that goes.
  DBTransaction changes;
  DBRecordCursor first(*file, table, HBSerialKey<9>(1));
  DBRecordCursor last(*file, table, HBSerialKey<9>(2));
  EXPECT_EQ(Put(changes, first, u"id", u"2"), 0);
  EXPECT_EQ(last.Delete(changes), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, v) FROM t"), "21,33");
  EXPECT_EQ(Get(first, u"id") + ' ' + GetAll(table, u"id"), "2 2 3 ");

  // One that is refused is left out. Of those that are lost no part is there: who tries again would change that twice.
  EXPECT_EQ(run(u"UPDATE t SET v = v + 7"), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, v) FROM t"), "28,33");
  setenv("LOSES_COMMITS", "1", 1);
  EXPECT_EQ(run(u"UPDATE t SET v = v + 1"), kErrorConnectionLost);
  unsetenv("LOSES_COMMITS");
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, v) FROM t"), "29,34");
  EXPECT_EQ(GetAll(table, u"v"), "9 4 ");

  server.Kill();
  EXPECT_EQ(run(u"INSERT INTO t(id, v) VALUES(4, 4)"), kErrorConnectionLost);
  EXPECT_EQ(Put(changes, first, u"v", u"5"), 0);
  EXPECT_EQ(changes.Commit(nullptr, true, true), kErrorConnectionLost);
  server.Start();
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, v) FROM t"), "29,34");
}

// A database may choose the key of a record itself, when it saves that.
TEST_F(DBExternalChangesTest, ShowsRecordsWhoseKeysTriggersMake) {
  server.Run(
      "USE shop; CREATE TABLE t(id VARCHAR(36) PRIMARY KEY, v VARCHAR(9)); INSERT INTO t VALUES('1', 'a'), "
      "('2', 'b'); CREATE TRIGGER made BEFORE INSERT ON t FOR EACH ROW SET NEW.id = CONCAT('id of ', NEW.v)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor made(*file, table);
  ASSERT_EQ(made.Create(changes), 0);
  EXPECT_EQ(Put(changes, made, u"v", u"c"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetAll(table, u"v"), "a b c ");

  server.Run(
      "USE shop; CREATE TRIGGER changed BEFORE UPDATE ON t FOR EACH ROW SET NEW.id = CONCAT(OLD.id, '!')");
  DBRecordCursor second(*file, table, HBSerialKey<9>(2));
  EXPECT_EQ(Put(changes, second, u"v", u"B"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT id FROM t WHERE v = 'B'"), "2!");
  EXPECT_FALSE(second.RowExists());  // nobody can tell which one it is now
  EXPECT_EQ(GetAll(table, u"v"), "a c B ");

  // Where the typed one is another record's.
  server.Run(
      "USE shop; CREATE TABLE numbered(id INT PRIMARY KEY, v INT); INSERT INTO numbered VALUES(5, 50); "
      "CREATE "
      "TRIGGER numbers BEFORE INSERT ON numbered FOR EACH ROW SET NEW.id = (SELECT MAX(id) + 1 FROM "
      "numbered)");
  DBRecordCursor sixth(*file, Import(u"numbered"));
  ASSERT_EQ(sixth.Create(changes), 0);
  EXPECT_EQ(Put(changes, sixth, u"id", u"5"), 0);
  EXPECT_EQ(Put(changes, sixth, u"v", u"60"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Put(changes, sixth, u"v", u"61"), kErrorNoRecord);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, ':', v) FROM numbered"), "5:50,6:60");

  // A new one is its user's also where others see it before the commit.
  server.Run(
      "USE shop; CREATE TABLE loud(id INT PRIMARY KEY, v VARCHAR(9)) ENGINE=MyISAM; CREATE TRIGGER shouts "
      "BEFORE INSERT ON loud FOR EACH ROW SET NEW.v = UPPER(NEW.v)");
  DBRecordCursor loud(*file, Import(u"loud"));
  ASSERT_EQ(loud.Create(changes), 0);
  EXPECT_EQ(Put(changes, loud, u"id", u"1"), 0);
  EXPECT_EQ(Put(changes, loud, u"v", u"a"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(loud, u"v"), "A");
}

TEST_F(DBExternalChangesTest, DeletesRecordsThatNobodyHasRead) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t SELECT seq, seq FROM "
      "seq_1_to_3000");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  EXPECT_EQ(DBRecordCursor(*file, table, HBSerialKey<9>(2)).Delete(changes), 0);
  EXPECT_EQ(DBRecordCursor(*file, table, HBSerialKey<9>(2500)).Delete(changes), 0);
  HBSerialKey<9> row;
  EXPECT_EQ(Source().GetRowKeyForUniqueId(file->GetTableProxy(table).GetTableKey(), u"!700", row), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*), SUM(id) FROM t"), "2998\t" + std::to_string(3000 * 3001 / 2 - 2502));
  EXPECT_EQ(file->GetTableProxy(table).GetRowCount(), 2998u);
  DBExpressionEnv const env(file.get());
  DBData result;
  EXPECT_EQ(
      VQL::ExecuteFileSQLTextResult(&env, Text(u"DELETE FROM t"), Text(), DBDataVect(), result, u',', u'|'),
      0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t"), "0");
}

// Not what others have changed since it was read, so that it suits the statement no longer.
TEST_F(DBExternalChangesTest, StatementsDeleteWhatIsThereNow) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t VALUES(1, 1), (2, 2), (3, 3)");
  HBSerialKey<5> const table = Import(u"t");
  VQL::VQLParserDriver driver(u"DELETE FROM t WHERE v * 1 < 5", *file);  // which no database is asked
  ASSERT_EQ(driver.ParseQuery(), 0);
  std::unique_ptr<VQL::Query> const query = driver.TakeQuery();
  Task task(0, Task::kCancellable, 0, 0);
  DBTransaction changes;
  EXPECT_EQ(GetAll(table, u"v"), "1 2 3 ");
  for (int const left : {2, 1}) {
    server.Run("UPDATE shop.t SET v = 100 WHERE id = " + std::to_string(left));
    EXPECT_EQ(query->Execute(changes, task), 0);
    EXPECT_EQ(changes.GetRowCount(), left);
    if (left != 1) changes.Abort();
  }
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id) FROM t"), "1,2");
}

// Also to what others have added since the table was read.
TEST_F(DBExternalChangesTest, StatementsHappenToAllRecords) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t VALUES(1, 1), (2, 2)");
  MakeOwn(*file, u"copies", {{u"id", kDataNumber}, {u"v", kDataNumber}});
  EXPECT_EQ(GetAll(Import(u"t"), u"v"), "1 2 ");
  Task task(0, Task::kCancellable, 0, 0);
  int records = 2;
  for (char16_t const* const statement : {u"INSERT INTO copies SELECT * FROM t", u"UPDATE t SET v = v + 1",
                                          u"DELETE FROM t WHERE v * 1 < 20"}) {
    records += 2;
    server.Run("INSERT INTO shop.t VALUES(-" + std::to_string(records) + ", 5), (1" +
               std::to_string(records) + ", 6)");
    VQL::VQLParserDriver driver(statement, *file);
    ASSERT_EQ(driver.ParseQuery(), 0);
    DBTransaction changes;
    EXPECT_EQ(driver.TakeQuery()->Execute(changes, task), 0);
    EXPECT_EQ(changes.GetRowCount(), records);
    EXPECT_EQ(changes.Commit(), 0);
  }
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM t"), "0");
}

// People who name the key of a table may be wrong, and others may make them so.
TEST_F(DBExternalChangesTest, ChangesNothingWhereAKeyRepeats) {
  server.Run(
      "USE shop; CREATE TABLE t(code VARCHAR(9), v INT); INSERT INTO t VALUES('a', 1), ('b', 2), ('c', 3)");
  HBSerialKey<5> const table = Import(u"t", kErrorNoRowKey);
  NameKey(table, u"code");
  EXPECT_EQ(GetAll(table, u"v"), "1 2 3 ");
  DBTransaction changes;
  DBRecordCursor row(*file, table, HBSerialKey<9>(1));
  EXPECT_EQ(Put(changes, row, u"v", u"10"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  server.Run("USE shop; INSERT INTO t VALUES('b', 20), ('c', 30)");
  EXPECT_EQ(DBRecordCursor(*file, table, HBSerialKey<9>(2)).Delete(changes), 0);
  EXPECT_EQ(changes.Commit(), kErrorNoRowKey);
  changes.Abort();
  EXPECT_EQ(Put(changes, row, u"v", u"11"), 0);
  EXPECT_EQ(changes.Commit(), kErrorNoRowKey);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(code, v) FROM t"), "a10,b2,c3,b20,c30");
  changes.Abort();

  // No row is found by a number that the database shows with fewer digits than it has.
  server.Run("USE shop; CREATE TABLE measured(x FLOAT); INSERT INTO measured VALUES(7), (8)");
  HBSerialKey<5> const measured = Import(u"measured", kErrorNoRowKey);
  NameKey(measured, u"x");
  EXPECT_EQ(GetAll(measured, u"x"), "7 8 ");
  server.Run("USE shop; INSERT INTO measured VALUES(0.1)");
  ASSERT_EQ(Source().Reconnect(), 0);
  EXPECT_EQ(file->GetTableProxy(measured).GetStatus(), kErrorNoRowKey);

  // Nor where a key has got another column while the file has the table open.
  for (char16_t const* const name : {u"changed", u"deleted"}) {
    std::string const shown = unistring(name).ToUTF8();
    server.Run("USE shop; CREATE TABLE " + shown + "(id INT PRIMARY KEY, v INT); INSERT INTO " + shown +
               " VALUES(1, 1), (2, 2)");
    HBSerialKey<5> const widened = Import(name);
    DBRecordCursor first(*file, widened, HBSerialKey<9>(1));
    EXPECT_EQ(Get(first, u"v"), "1");
    server.Run(
        "USE shop; ALTER TABLE " + shown +
        " ADD lang VARCHAR(2) DEFAULT 'de', DROP PRIMARY KEY, ADD PRIMARY KEY(id, lang); INSERT INTO " +
        shown + " SELECT id, v, 'en' FROM " + shown);
    EXPECT_EQ(shown == "deleted" ? first.Delete(changes) : Put(changes, first, u"v", u"10"), 0);
    EXPECT_EQ(changes.Commit(), kErrorNoRowKey);
    changes.Abort();
    EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, lang, v) FROM " + shown), "1de1,1en1,2de2,2en2");
  }
}

TEST_F(DBExternalChangesTest, LeavesColumnsWithoutText) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, a VARCHAR(9) NOT NULL, b VARCHAR(9) NOT NULL DEFAULT "
      "'x', c "
      "ENUM('one', 'two') NOT NULL, n INT NOT NULL DEFAULT 7); INSERT INTO t VALUES(1, '', '', 'two', 1)");
  HBSerialKey<5> const table = Import(u"t");
  DBTransaction changes;
  DBRecordCursor row(*file, table, HBSerialKey<9>(1));
  EXPECT_EQ(Put(changes, row, u"n", u"2"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Put(changes, row, u"b", u"text"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Put(changes, row, u"b", u""), 0);
  EXPECT_EQ(changes.Commit(), 0);
  DBRecordCursor made(*file, table);
  ASSERT_EQ(made.Create(changes), 0);
  EXPECT_EQ(Put(changes, made, u"id", u"2"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT CONCAT_WS('/', id, a, b, c, n) FROM t"), "1///two/2\n2//x/one/7");
}

// Texts and numbers at their ends, names that only their case tells apart, and one that is a word of SQL.
TEST_F(DBExternalChangesTest, KeepsWhatIsUnusual) {
  server.Run(
      "USE shop; CREATE TABLE Twin(id INT PRIMARY KEY, upper INT); CREATE TABLE twin(lower INT, code INT "
      "PRIMARY KEY); "
      "INSERT INTO Twin VALUES(1, 10); INSERT INTO twin VALUES(20, 2);"
      "CREATE TABLE t(id FLOAT PRIMARY KEY, `range` DOUBLE, n INT NOT NULL UNIQUE); INSERT INTO t "
      "VALUES(0.1, 1, "
      "1), (3.14159, 2, 2)");
  EXPECT_EQ(GetAll(Import(u"Twin"), u"upper"), "10 ");
  EXPECT_EQ(GetAll(Import(u"Lowered", ODBCTableIdentity(reference, u"shop", {}, u"twin")), u"lower"), "20 ");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"id"), "0.1 3.14159 ");
  DBTransaction changes;
  DBRecordCursor row(*file, table, HBSerialKey<9>(1));
  for (std::string const number : {"1e100", "-1.25e300", "2.2e-308", "12345678901234567000"}) {
    EXPECT_EQ(Put(changes, row, u"range", unistring::FromASCII(number)), 0);
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(server.Ask("SELECT t.range = " + number + " FROM t WHERE n = 1"), "1") << number;
  }
}

// Each system tells in its own way under which key it has saved a row.
TEST_F(DBExternalChangesTest, WritesAsEachSystemUnderstandsIt) {
  struct {
    char16_t const* system;
    char16_t const* version;
    char16_t const* table;
    std::vector<std::string> calls;
  } const kCases[] = {
      {u"Microsoft SQL Server",
       u"15",
       u"new",
       {"INSERT INTO new(n) OUTPUT INSERTED.id,INSERTED.code VALUES(42)",
        "SELECT id,code,n FROM new WITH (UPDLOCK) WHERE id=7 AND code=N'X'",
        "UPDATE new SET code=? OUTPUT INSERTED.id,INSERTED.code WHERE id=7 AND code=N'X' <- it's",
        "SELECT id,code FROM new WITH (UPDLOCK) WHERE id=7 AND code=N'X'",
        "DELETE FROM new WHERE id=7 AND code=N'X'"}},
      {u"Microsoft SQL Server",
       u"08",
       u"old",
       {"declare @c2 nvarchar(9);select @c2=('X');INSERT INTO old(code,n) VALUES(@c2,42);select "
        "scope_identity(),@c2",
        "SELECT id,code,n FROM old WITH (UPDLOCK) WHERE id=7 AND code=N'X'",
        "UPDATE old SET code=? WHERE id=7 AND code=N'X' <- it's",
        "SELECT id,code,n FROM old WHERE id=7 AND code=N'it''s'",
        "SELECT id,code FROM old WITH (UPDLOCK) WHERE id=7 AND code=N'X'",
        "DELETE FROM old WHERE id=7 AND code=N'X'"}},
      {u"Microsoft SQL Server",
       u"16",
       u"triggered",
       {"INSERT INTO triggered(n) OUTPUT INSERTED.id,INSERTED.code VALUES(42)",
        "declare @c2 nvarchar(9);select @c2=('X');INSERT INTO triggered(code,n) VALUES(@c2,42);select "
        "scope_identity(),@c2",
        "SELECT id,code,n FROM triggered WITH (UPDLOCK) WHERE id=7 AND code=N'X'",
        "UPDATE triggered SET code=? WHERE id=7 AND code=N'X' <- it's",
        "SELECT id,code,n FROM triggered WHERE id=7 AND code=N'it''s'",
        "SELECT id,code FROM triggered WITH (UPDLOCK) WHERE id=7 AND code=N'X'",
        "DELETE FROM triggered WHERE id=7 AND code=N'X'"}},
      {u"Oracle",
       u"12",
       u"ORA",
       {R"(BEGIN INSERT INTO "ORA"("id","code","n") VALUES(7,?,42) RETURNING ROWIDTOCHAR(ROWID) INTO ?; END; <- x)",
        R"(SELECT "id","code","n" FROM "ORA" WHERE ROWID='AAB''x')",
        R"(SELECT "id","code","n" FROM "ORA" WHERE "id"=7 AND "code"='X' FOR UPDATE)",
        R"(BEGIN UPDATE "ORA" SET "code"=? WHERE "id"=7 AND "code"='X' RETURNING ROWIDTOCHAR(ROWID) INTO ?; END; <- it's)",
        R"(SELECT "id","code","n" FROM "ORA" WHERE ROWID='AAB''x')",
        R"(DELETE FROM "ORA" WHERE "id"=7 AND "code"='X')"}},
  };
  QNODBC::AddDataSource("scripted", std::string("Driver=") + kScriptedDriver);
  SetReference(u"\"anna\"", u"\"\"", u"scripted");
  for (auto const& test : kCases) {
    ScriptedSystem system(u"scripted", test.system, test.version);
    system.texts[29] = u"\"";  // around names
    ScriptedSystem::Answer columns;
    columns.columns.resize(13);
    columns.rows = {{u"", u"", u"", u"id", u"4", u"int identity", u"10", u"", u"0", u"", u"0", u"", u"NULL"},
                    {u"", u"", u"", u"code", u"12", u"varchar", u"9", u"", u"0", u"", u"0", u"", u"('X')"},
                    {u"", u"", u"", u"n", u"4", u"int", u"10", u"", u"0", u"", u"1", u"", u"NULL"}};
    system.SetAnswer(u"Columns(", columns);
    ScriptedSystem::Answer keys;
    keys.columns.resize(6);
    keys.rows = {{u"", u"", u"", u"id", u"1", u""}, {u"", u"", u"", u"code", u"2", u""}};
    system.SetAnswer(u"PrimaryKeys(", keys);
    system.SetAnswer(u"SELECT COUNT", {.columns = {{u"n", 4}}, .rows = {{u"0"}}});
    ASSERT_EQ(Source().Connect(), 0);
    HBSerialKey<5> const table = Import(test.table, ODBCTableIdentity(reference, {}, {}, test.table));
    // What was saved, and what is read of it.
    ScriptedSystem::Answer const key{.columns = {{u"id", 4}, {u"code"}}, .rows = {{u"7", u"X"}}};
    ScriptedSystem::Answer row = key;
    row.columns.push_back({u"n", 4});
    row.rows[0].push_back(u"42");
    system.SetAnswer(u"INSERT", key);
    system.SetAnswer(
        u"INSERT INTO triggered(n) OUTPUT",
        {.columns = {}, .rows = {}, .state = "42000", .number = 334, .message = u"no OUTPUT clause"});
    system.SetAnswer(u"declare", key);
    system.SetAnswer(u"BEGIN", {.columns = {}, .rows = {}, .output = u"AAB'x"});
    system.SetAnswer(u"SELECT", row);
    system.SetAnswer(u"UPDATE", key);
    DBTransaction changes;
    DBRecordCursor made(*file, table);
    static_cast<void>(system.TakeCalls());
    ASSERT_EQ(made.Create(changes), 0);
    EXPECT_EQ(Put(changes, made, u"n", u"42"), 0);
    if (test.table == std::u16string(u"ORA")) {  // it numbers no rows
      EXPECT_EQ(Put(changes, made, u"id", u"7"), 0);
      EXPECT_EQ(Put(changes, made, u"code", u"x"), 0);
    }
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(Get(made, u"code"), "X");
    EXPECT_EQ(Put(changes, made, u"code", u"it's"), 0);
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(made.Delete(changes), 0);
    EXPECT_EQ(changes.Commit(), 0);
    std::vector<std::string> calls = system.TakeCalls();
    std::erase_if(calls, [](std::string const& call) {
      bool const isChange = call.find(" INTO ") != std::string::npos || call.starts_with("UPDATE");
      bool const isReading =
          call.find(" WHERE (") != std::string::npos || call.find("COUNT") != std::string::npos;
      return !isChange && (isReading || call.find(" FROM ") == std::string::npos);
    });
    EXPECT_EQ(calls, test.calls);
    ASSERT_EQ(Source().Disconnect(), 0);
  }
}

// There a date has a time of day, which its field doesn't show.
TEST_F(DBExternalChangesTest, OracleTellsRowsApartByTheTimesOfDates) {
  QNODBC::AddDataSource("scripted", std::string("Driver=") + kScriptedDriver);
  SetReference(u"\"anna\"", u"\"\"", u"scripted");
  ScriptedSystem system(u"scripted", u"Oracle", u"12");
  system.texts[29] = u"\"";  // around names
  ScriptedSystem::Answer columns;
  columns.columns.resize(13);
  columns.rows = {{u"", u"", u"", u"at", u"93", u"DATE", u"19", u"", u"0", u"", u"0", u"", u"NULL"},
                  {u"", u"", u"", u"n", u"4", u"int", u"10", u"", u"0", u"", u"1", u"", u"NULL"}};
  system.SetAnswer(u"Columns(", columns);
  ScriptedSystem::Answer keys;
  keys.columns.resize(6);
  keys.rows = {{u"", u"", u"", u"at", u"1", u""}};
  system.SetAnswer(u"PrimaryKeys(", keys);
  system.SetAnswer(u"SELECT COUNT", {.columns = {{u"n", 4}}, .rows = {{u"2"}}});
  // What the driver takes for a date comes without its time.
  for (auto const& [column, size] : {std::pair(u"\"at\"", 19ul), {u"CAST(\"at\" AS TIMESTAMP)", 26ul}}) {
    std::u16string const select = std::u16string(u"SELECT ") + column + u",\"n\" FROM \"T\"";
    ScriptedSystem::Answer rows{.columns = {{u"at", 93, size}, {u"n", 4}},
                                .rows = {{u"2024-01-31 10:00:00", u"1"}, {u"2024-01-31 11:30:00", u"2"}}};
    system.SetAnswer(select, rows);
    rows.rows.clear();
    system.SetAnswer(select + u" WHERE", rows);
    rows.rows = {{u"2024-01-31 11:30:00", u"2"}};
    system.SetAnswer(select + u" WHERE \"at\"=TO_DATE('2024-01-31 11:30:00','YYYY-MM-DD HH24:MI:SS') FOR",
                     rows);
  }
  ASSERT_EQ(Source().Connect(), 0);
  HBSerialKey<5> const table = Import(u"T", ODBCTableIdentity(reference, {}, {}, u"T"));
  EXPECT_EQ(GetAll(table, u"n"), "1 2 ");
  EXPECT_EQ(GetAll(table, u"at"), "1/31/2024 1/31/2024 ");
  static_cast<void>(system.TakeCalls());
  DBTempRidList found(*file);
  HBSerialKey<5> const at(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"at"));
  EXPECT_EQ(
      Source().FindValues(file->GetTableProxy(table).GetTableKey(), at, {u"1/31/2024", u"2/1/2024"}, found),
      0);
  EXPECT_TRUE(system.TakeCalls().back().ends_with(
      R"(WHERE ("at">={d '2024-01-31'} AND "at"<{d '2024-01-31'}+1) OR ("at">={d '2024-02-01'} AND "at"<{d '2024-02-01'}+1))"));
  DBTransaction changes;
  DBRecordCursor second(*file, table, HBSerialKey<9>(2));
  EXPECT_EQ(Put(changes, second, u"n", u"3"), 0);
  static_cast<void>(system.TakeCalls());
  EXPECT_EQ(changes.Commit(), 0);
  std::vector<std::string> calls = system.TakeCalls();
  std::erase_if(calls, [](std::string const& call) { return !call.starts_with("UPDATE"); });
  EXPECT_EQ(calls,
            std::vector<std::string>{
                R"(UPDATE "T" SET "n"=3 WHERE "at"=TO_DATE('2024-01-31 11:30:00','YYYY-MM-DD HH24:MI:SS'))"});
  ASSERT_EQ(Source().Disconnect(), 0);
}

// Own records and external ones come together or not at all, whichever statement is refused and wherever the connection is lost. Who then
// tries again has each of them once.
TEST_F(DBExternalChangesTest, EachStepMayFail) {
  server.Run("USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(9), v INT)");
  HBSerialKey<5> const own = MakeOwn(*file, u"orders", {{u"n", kDataNumber}});
  HBSerialKey<5> const table = Import(u"t");
  DBRecordCursor order(*file, own);
  {
    DBTransaction changes;
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  auto const find = [&](std::string const& name) {
    DBRecordCursor row(*file, table);
    while (row.GetNext() && Get(row, u"name") != name) {
    }
    return row;
  };
  auto const getStored = [&] {
    DBRecordCursor stored(order);
    stored.SetAccessFlags(DBCursor::kInFile);
    return server.Ask("SELECT GROUP_CONCAT(name, IFNULL(v, '-') ORDER BY name) FROM t") + ' ' +
           Get(stored, u"n");
  };
  int number = 0;
  for (std::string const how : {"refused", "before", "after"}) {
    for (int step = 1, hasFailed = true; hasFailed; ++step) {
      SCOPED_TRACE(std::to_string(step) + ' ' + how);
      server.Run("USE shop; DELETE FROM t; INSERT INTO t(name, v) VALUES('a', 1), ('b', 2), ('c', 3)");
      Source().SyncAllTables(nullptr);
      std::string const former = number == 0 ? "" : std::to_string(number);
      std::string const last = std::to_string(++number);
      DBTransaction changes;
      DBRecordCursor first = find("a");
      EXPECT_EQ(Put(changes, first, u"v", u"10"), 0);
      EXPECT_EQ(Put(changes, first, u"name", u"A"), 0);
      EXPECT_EQ(find("b").Delete(changes), 0);
      DBRecordCursor made(*file, table);
      ASSERT_EQ(made.Create(changes), 0);
      EXPECT_EQ(Put(changes, made, u"name", u"d"), 0);
      EXPECT_EQ(Put(changes, order, u"n", unistring::FromASCII(last)), 0);

      setenv("STEP_FAILS", (std::to_string(step) + ' ' + how).c_str(), 1);
      DBError const error = changes.Commit();
      hasFailed = getenv("STEP_FAILED") != nullptr;
      unsetenv("STEP_FAILS");
      unsetenv("STEP_FAILED");
      if (error != 0) {
        EXPECT_EQ(changes.GetRowCount(), 4);
        // Only who is cut off behind the end of a transaction can't know.
        std::string const stored = getStored();
        EXPECT_TRUE(stored == "a1,b2,c3 " + former || (how == "after" && stored == "A10,c3,d- " + former))
            << stored;
        EXPECT_EQ(changes.Commit(), 0);
      }
      EXPECT_EQ(getStored(), "A10,c3,d- " + last);
    }
    EXPECT_GT(number, 5);
  }
}

// Whichever table comes first here: a database wants parents before their children, and the other way round when they go, or deletes the
// children itself.
TEST_F(DBExternalChangesTest, WritesRecordsThatNeedEachOther) {
  server.Run(
      "USE shop; CREATE TABLE a(id INT PRIMARY KEY); CREATE TABLE b(id INT PRIMARY KEY); CREATE TABLE c(id "
      "INT "
      "PRIMARY KEY); CREATE TABLE ofa(id INT, FOREIGN KEY(id) REFERENCES a(id), PRIMARY KEY(id)); CREATE "
      "TABLE ofb LIKE ofa; ALTER TABLE ofb ADD FOREIGN KEY(id) REFERENCES b(id); CREATE TABLE ofc LIKE ofa; "
      "ALTER TABLE ofc ADD FOREIGN KEY(id) REFERENCES c(id) ON DELETE CASCADE");
  std::vector<DBRecordCursor> records;
  for (char16_t const* const name : {u"ofa", u"a", u"b", u"ofb", u"c", u"ofc"})
    records.emplace_back(*file, Import(name));
  auto const count = [&] {
    return server.Ask("SELECT (SELECT COUNT(*) FROM a) + (SELECT COUNT(*) FROM ofb) + COUNT(*) FROM ofc");
  };
  DBTransaction changes;
  for (bool const eachAlone : {false, true}) {
    std::span const used(records.data(), eachAlone ? 4 : 6);
    for (DBRecordCursor& record : used) {
      ASSERT_EQ(record.Create(changes), 0);
      EXPECT_EQ(Put(changes, record, u"id", u"1"), 0);
    }
    EXPECT_EQ(changes.Commit(nullptr, true, eachAlone), 0);
    EXPECT_EQ(changes.GetAbortedRowCount(), 0);
    EXPECT_EQ(count(), eachAlone ? "2" : "3");
    for (DBRecordCursor& record : used) EXPECT_EQ(record.Delete(changes), 0);
    EXPECT_EQ(changes.Commit(nullptr, true, eachAlone), 0);
    EXPECT_EQ(changes.GetAbortedRowCount(), 0);
    EXPECT_EQ(count(), "0");
  }
  // It changes hands before its former parent goes, and keeps what nobody sees here.
  DBRecordCursor& child = records[5];
  DBRecordCursor parents[] = {records[4], records[4]};
  for (std::size_t i = 0; i < 2; ++i) {
    ASSERT_EQ(parents[i].Create(changes), 0);
    EXPECT_EQ(Put(changes, parents[i], u"id", i == 0 ? u"1" : u"2"), 0);
  }
  ASSERT_EQ(child.Create(changes), 0);
  EXPECT_EQ(Put(changes, child, u"id", u"1"), 0);
  ASSERT_EQ(changes.Commit(), 0);
  server.Run("USE shop; ALTER TABLE ofc ADD unseen INT; UPDATE ofc SET unseen = 7");
  EXPECT_EQ(Put(changes, child, u"id", u"2"), 0);
  EXPECT_EQ(parents[0].Delete(changes), 0);
  changes.SetAllowDirtyWrites(true);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT CONCAT(id, ' ', unseen) FROM ofc"), "2 7");
  // Also when the next one is new.
  ASSERT_EQ(parents[0].Create(changes), 0);
  EXPECT_EQ(Put(changes, parents[0], u"id", u"3"), 0);
  EXPECT_EQ(Put(changes, child, u"id", u"3"), 0);
  EXPECT_EQ(parents[1].Delete(changes), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT CONCAT(id, ' ', unseen) FROM ofc"), "3 7");
  // Tables without transactions can't take back what they have.
  server.Run("USE shop; CREATE TABLE notes(id INT AUTO_INCREMENT PRIMARY KEY) ENGINE=MyISAM");
  DBRecordCursor note(*file, Import(u"notes"));
  for (DBRecordCursor* const record : {&records[0], &records[1], &note})
    ASSERT_EQ(record->Create(changes), 0);
  for (int i : {0, 1}) EXPECT_EQ(Put(changes, records[i], u"id", u"3"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM notes"), "1");
  // One that has another key by now is there, and not deleted with the others.
  changes.SetAllowDirtyWrites(false);
  DBRecordCursor pair[] = {records[2], records[2]};
  for (std::size_t i = 0; i < 2; ++i) {
    ASSERT_EQ(pair[i].Create(changes), 0);
    EXPECT_EQ(Put(changes, pair[i], u"id", i == 0 ? u"5" : u"6"), 0);
  }
  ASSERT_EQ(changes.Commit(), 0);
  for (DBRecordCursor& record : pair) EXPECT_EQ(record.Delete(changes), 0);
  server.Run("USE shop; UPDATE b SET id = 7 WHERE id = 6");
  EXPECT_EQ(changes.Commit(), kErrorStatementFailed);
  changes.Abort();
  // One whose parent is missing is refused as ever.
  ASSERT_EQ(records[0].Create(changes), 0);
  EXPECT_EQ(Put(changes, records[0], u"id", u"2"), 0);
  EXPECT_EQ(changes.Commit(), kErrorExternalDatabase);
}

// What a record looks up there is missing then, and so the statement has failed: the transaction that held the record before has it
// unchanged.
TEST_F(DBExternalChangesTest, LeavesRecordsAsTheyWereWithoutALookup) {
  server.Run(
      "USE shop; CREATE TABLE prices(id INT PRIMARY KEY, price INT); INSERT INTO prices VALUES(1, 10), (2, "
      "20)");
  HBSerialKey<5> const own =
      MakeOwn(*file, u"orders", {{u"ware", kDataNumber}, {u"price", kDataNumber}, {u"n", kDataNumber}});
  HBSerialKey<5> const prices = Import(u"prices");
  Relate(*file, own, u"ware", prices, u"id");
  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableProxy(own).GetTableKey());
    ASSERT_EQ(fields.Open(), 0);
    DBField price(fields, fields.GetKeyByName(u"price"));
    ASSERT_EQ(price.Open(), 0);
    price.SetOptions(DBField::kLookup);
    price.SetLookupDef(
        {.source = {prices, file->GetTableProxy(prices).GetFieldCatalog().GetKeyByName(u"price")},
         .context = own});
    ASSERT_EQ(price.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBTransaction changes;
  DBRecordCursor order(*file, own);
  ASSERT_EQ(order.Create(changes), 0);
  EXPECT_EQ(Put(changes, order, u"ware", u"1"), 0);
  EXPECT_EQ(Put(changes, order, u"n", u"5"), 0);
  EXPECT_EQ(Get(order, u"ware") + ' ' + Get(order, u"price"), "1 10");
  ASSERT_EQ(DBRecordCursor(*file, own).Create(changes), 0);  // one that looks up nothing
  Task task(0, Task::kCancellable, 0, 0);
  auto const update = [&] {
    VQL::VQLParserDriver driver(u"UPDATE orders SET n = 6, ware = CASE WHEN n = 5 THEN 2 END", *file);
    EXPECT_EQ(driver.ParseQuery(), 0);
    return driver.TakeQuery()->Execute(changes, task);
  };
  server.Kill();
  EXPECT_NE(update(), 0);
  EXPECT_EQ(Get(order, u"n") + ' ' + Get(order, u"ware") + ' ' + Get(order, u"price"), "5 1 10");
  server.Start();
  EXPECT_EQ(update(), 0);
  EXPECT_EQ(Get(order, u"n") + ' ' + Get(order, u"ware") + ' ' + Get(order, u"price"), "6 2 20");
}

// Only what is found in the source is forgotten, where records may have other numbers by then.
TEST_F(DBExternalChangesTest, FoundSetsOfOtherFilesGoAlongWhenASessionSleeps) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY); INSERT INTO t VALUES(1)");
  UniversalPath const path = engine.GetPath("Other.jkd12");
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(session.CreateFileUser(other, path), 0);
  HBSerialKey<5> const own = MakeOwn(*other, u"Orders", {{u"Id", kDataNumber}});
  HBSerialKey<5> const table = Import(u"t");
  ASSERT_EQ(other->GetTableProxy(own).GetTableKey(), file->GetTableProxy(table).GetTableKey());
  auto const open = [](DBFileUser& fileUser, HBSerialKey<5> const& of) {
    return DBResultSet::Create(fileUser, of, HBSerialKey<5>(1), false);
  };
  {
    DBTransaction transaction;
    DBRecordCursor made(open(*other, own));
    ASSERT_EQ(made.Create(transaction), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    std::shared_ptr<DBResultSet> const external = open(*file, table);
    external->AddRow(DBRow(HBSerialKey<9>(1)));
    auto const all = {DBRecordSet::Create(*other, own), DBRecordSet::Create(*file, table)};
    for (auto const& set : all) set->SetDefaultRowKey(HBSerialKey<9>(1));
    ASSERT_EQ(session.SaveForHibernation(), 0);
    for (auto const& set : all) EXPECT_EQ(set->GetDefaultRowKey(), HBSerialKey<9>(1));
  }
  ASSERT_EQ(session.CloseFileUser(other), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.RestoreFromHibernation(), 0);
  ASSERT_EQ(session.OpenFileUser(other, path), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(open(*other, own)->GetRowCount(), 1);
  EXPECT_EQ(open(*file, table)->GetRowCount(), 0);
  EXPECT_EQ(DBRecordSet::Create(*other, own)->GetDefaultRowKey(), HBSerialKey<9>(1));
  EXPECT_EQ(DBRecordSet::Create(*file, table)->GetDefaultRowKey(), HBSerialKey<9>(KUnknown));
  ASSERT_EQ(session.CloseFileUser(other), 0);
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ::setenv("TMPDIR", "/tmp", 1);
}

// One of the source can't be held again, and what was entered there is missing.
TEST_F(DBExternalChangesTest, WhatWasOnlyLookedAtKeepsNobodyFromGoingOnAfterASleep) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t VALUES(1, 5)");
  HBSerialKey<5> const own = MakeOwn(*file, u"Orders", {{u"Id", kDataNumber}});
  HBSerialKey<5> const table = Import(u"t");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  for (bool const isChanged : {false, true}) {
    {
      Window window;
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      ASSERT_EQ(DBRecordCursor(*file, own).Create(window.work), 0);
      DBRecordCursor external(*file, table, HBSerialKey<9>(1));
      EXPECT_EQ(isChanged ? Put(window.work, external, u"v", u"6") : external.OpenRow(window.work), 0);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      file.reset();
    }
    Window window;
    ASSERT_EQ(window.RestoreFromHibernation(), 0);
    EXPECT_EQ(window.work.Commit(), isChanged ? 307 : 0);
  }
  ::setenv("TMPDIR", "/tmp", 1);
}

// And are saved once, also when their session has gone on after all, and ended later.
TEST_F(DBExternalChangesTest, NewRecordsGoOnAfterASleep) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  server.Run("USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, v INT)");
  HBSerialKey<5> const table = Import(u"t");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  auto const commit = [](Window& window) { EXPECT_EQ(window.work.Commit(), 0); };
  auto const lose = [](Window& window) {
    ::setenv("LOSES_COMMITS", "1", 1);
    EXPECT_EQ(window.work.Commit(), kErrorConnectionLost);
    ::unsetenv("LOSES_COMMITS");
  };
  struct {
    char const* name;
    std::function<void(Window&)> before;  // it is saved
    std::function<void(Window&)> after;
    int restored;
  } const cases[] = {{"asleep", {}, {}, 0},
                     {"committed", {}, commit, 307},
                     {"committed alone",
                      {},
                      [](Window& window) { EXPECT_EQ(window.work.Commit(nullptr, true, true), 0); },
                      307},
                     {"given up", {}, [](Window& window) { window.work.Abort(); }, 0},
                     {"refused",
                      {},
                      [this](Window& window) {
                        server.Run("ALTER TABLE shop.t ADD CONSTRAINT few CHECK(v < 5)");
                        EXPECT_EQ(window.work.Commit(nullptr, true, true), 0);
                        EXPECT_EQ(window.work.GetAbortedRowCount(), 1);
                        server.Run("ALTER TABLE shop.t DROP CONSTRAINT few");
                      },
                      0},
                     {"lost before", lose, {}, 307},
                     {"lost", {}, lose, 307},
                     {"saved again",
                      {},
                      [&](Window& window) {
                        commit(window);
                        DBRecordCursor made(*file, table);
                        ASSERT_EQ(made.Create(window.work), 0);
                        ASSERT_EQ(window.SaveForHibernation(), 0);
                      },
                      0}};
  for (auto const& test : cases) {
    SCOPED_TRACE(test.name);
    server.Run("TRUNCATE shop.t");
    {
      Window window;
      ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
      DBRecordCursor made(*file, table);
      ASSERT_EQ(made.Create(window.work), 0);
      ASSERT_EQ(Put(window.work, made, u"v", u"7"), 0);
      if (test.before) test.before(window);
      ASSERT_EQ(window.SaveForHibernation(), 0);
      if (test.after) test.after(window);
      file.reset();
    }
    Window window;
    ASSERT_EQ(window.RestoreFromHibernation(), 0);
    EXPECT_EQ(window.restored, test.restored);
    EXPECT_EQ(window.work.GetRowCount(), 1);  // it can be read in any case
    EXPECT_EQ(window.work.Commit(), test.restored);
    EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM shop.t WHERE v = 7"), "1");
  }
  ::setenv("TMPDIR", "/tmp", 1);
}

// Others may give out the same numbers there, and after a sleep the record is another row of the source.
TEST_F(DBExternalChangesTest, NewRecordsKeepNumbersThatOthersHaveAfterASleep) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  server.Run(
      "USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, n INT); INSERT INTO t(n) VALUES(8)");
  HBSerialKey<5> const table = Import(u"t");
  {
    DBSchema schema(*file);
    DBFieldCatalog& fields = schema.GetFieldCatalog(file->GetTableProxy(table).GetTableKey());
    ASSERT_EQ(fields.Open(), 0);
    DBField number(fields, fields.GetKeyByName(u"n"));
    ASSERT_EQ(number.Open(), 0);
    number.SetOptions(number.GetOptions() | DBField::kEnterSerial);
    ASSERT_EQ(number.SetNextSerialValue(u"7"), 0);
    ASSERT_EQ(number.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  ASSERT_EQ(session.CloseFileUser(file), 0);
  {
    Window window;
    ASSERT_EQ(window.OpenFileUser(file, engine.GetPath()), 0);
    DBTransaction givenUp;
    EXPECT_EQ(DBRecordCursor(*file, table).Create(givenUp), 0);
    givenUp.Abort();
    EXPECT_EQ(DBRecordCursor(*file, table).Create(window.work), 0);
    ASSERT_EQ(window.SaveForHibernation(), 0);
    file.reset();
  }
  Window window;
  ASSERT_EQ(window.RestoreFromHibernation(), 0);
  EXPECT_EQ(window.restored, 0);
  EXPECT_EQ(window.work.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(n) FROM shop.t"), "8,8");
  ::setenv("TMPDIR", "/tmp", 1);
}

}  // namespace Velmar
