#include "ODBCQuery.h"

#include <gtest/gtest.h>

#include <thread>

#include "../support/Killed.h"
#include "MariaDB.h"
#include "support/Digits.h"
#include "support/Thread.h"

namespace QNODBC {

using namespace Velmar;

class ODBCQueryTest : public testing::Test {
protected:
  void SetUp() override {
    ODBCConnection::sFirstWait = 10;
    ASSERT_EQ(Connect(true), 0);
  }
  void TearDown() override { ODBCConnection::DeleteODBCConnection(connection); }
  DBError Connect(bool autoCommit) {
    return connection->Connect(nullptr, u"shop", {u"root", {}}, false, autoCommit);
  }

  // The rest of the rows: values in "|", lines in "\n", "NULL" for none.
  static std::string Rows(ODBCQuery& query) {
    std::string rows;
    while (query.NextRow()) {
      for (int i = 0; i < query.GetNumberOfColumns(); ++i) {
        bool isNull = false;
        unistring const text = query.GetColumnUnistringData(i, &isNull);
        rows += (i == 0 ? "" : "|") + (isNull ? "NULL" : text.ToUTF8());
      }
      rows += '\n';
    }
    EXPECT_EQ(query.GetFetchError(), 0);
    return rows;
  }
  std::string Ask(char16_t const* statement) {
    ODBCQuery query(*connection);
    EXPECT_EQ(query.ExecuteDirect(statement), 0);
    return Rows(query);
  }

  MariaDB& server = MariaDB::GetEmpty();
  ODBCConnection* connection = new ODBCConnection;
};

TEST_F(ODBCQueryTest, ReadsWhatWasWritten) {
  EXPECT_TRUE(connection->IsMySQL());
  EXPECT_EQ(connection->GetQuoteChar(), u'`');
  EXPECT_TRUE(connection->HasDayOfWeekFunction());

  Ask(u"CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(40) DEFAULT 'x', code CHAR(5), price "
      u"DECIMAL(38,10), "
      u"day DATE, time TIME(6), at DATETIME(6), picture LONGBLOB, notes LONGTEXT, last INT)");
  unistring emoji;
  for (int i = 0; i < 40; ++i) emoji += u"😀";  // as many as fit: 80 units
  unistring notes;
  while (notes.size() < 100000) notes += u"Łódź 東京 😀 ";  // pairs lie across the ends of many pieces
  ODBCQuery query(*connection);
  ASSERT_EQ(query.PrepareAndExecute(u"INSERT INTO t(name, code, price, day, time, at, picture, notes, last) "
                                    u"VALUES(?, ?, ?, ?, ?, ?, REPEAT('ab', 10000), ?, ?)",
                                    {emoji, u"a", u"-1234567890123456789012345678.0123456789", u"2024-02-29",
                                     u"-838:59:58.5", u"2024-02-29 10:11:12.123456", notes, u""}),
            kErrorExternalDatabase);  // the last one is no number
  ASSERT_EQ(query.PrepareAndExecute(u"INSERT INTO t(name, code, price, day, time, at, picture, notes, last) "
                                    u"VALUES(?, ?, ?, ?, ?, ?, REPEAT('ab', 10000), ?, ?)",
                                    {emoji, u"a", u"-1234567890123456789012345678.0123456789", u"2024-02-29",
                                     u"-838:59:58.5", u"2024-02-29 10:11:12.123456", notes, u"7"}),
            0);
  EXPECT_EQ(query.GetNumberOfRows(), 1);
  EXPECT_EQ(query.GetNumberOfColumns(), -1);

  ASSERT_EQ(query.ExecuteDirect(u"SELECT * FROM t"), 0);
  ASSERT_TRUE(query.NextRow());
  EXPECT_EQ(query.GetColumnUnistringData(1), emoji);
  EXPECT_EQ(query.GetColumnUnistringData(2), u"a");
  EXPECT_TRUE(query.GetColumnDBData(3).GetAsNumber() ==
              FixPt(u"-1234567890123456789012345678.0123456789", Locale::kExact));
  EXPECT_EQ(query.GetColumnDBData(4).GetAsDate(), DateTime(2024, 2, 29, 0, 0, 0, 0));
  EXPECT_EQ(query.GetColumnUnistringData(5), u"-838:59:58.500000");
  EXPECT_EQ(query.GetColumnDBData(5).GetAsTime().GetHour(), -838);
  EXPECT_EQ(query.GetColumnUnistringData(6), u"2024-02-29 10:11:12.123456");
  ByteBuffer* bytes = nullptr;
  ASSERT_EQ(query.GetColumnDBData(7).GetBinaryData().GetData(QuadChar::kType_FILE, bytes), 0);
  EXPECT_EQ(bytes->GetSize(), 20000u);
  EXPECT_EQ(query.GetColumnUnistringData(8), notes);
  EXPECT_EQ(query.GetColumnUnistringData(9), u"7");
  EXPECT_EQ(query.GetColumnIndexByName(u"last"), 9);
  EXPECT_EQ(query.GetColumnIndexByName(u"LAST"), -1);
  EXPECT_FALSE(query.NextRow());

  // A result that ends early, and one that begins anew.
  Ask(u"INSERT INTO t(name) VALUES('two'), ('three')");
  ASSERT_EQ(query.ExecuteDirect(u"SELECT id, name, code FROM t WHERE id > 1", 1), 0);
  EXPECT_EQ(Rows(query), "2|two|NULL\n");
  ASSERT_EQ(query.Restart(u"SELECT id, name, code FROM t WHERE id > 1"), 0);
  EXPECT_EQ(Rows(query), "2|two|NULL\n3|three|NULL\n");
}

constexpr char16_t kSeveralStatements[] = u"DSN=shop;UID=root;OPTION=67108864";

TEST_F(ODBCQueryTest, TakesTheFirstResultThatHasColumns) {
  ASSERT_EQ(connection->Connect(nullptr, kSeveralStatements, {}, true, true), 0);
  EXPECT_EQ(Ask(u"CREATE TABLE t(id INT); INSERT INTO t VALUES(1), (2); SELECT * FROM t"), "1\n2\n");

  // Others go on while it is read.
  ODBCQuery query(*connection);
  ASSERT_EQ(query.ExecuteDirect(u"SELECT 3; SELECT 4"), 0);
  EXPECT_EQ(Ask(u"SELECT 5"), "5\n");
  EXPECT_EQ(Rows(query), "3\n");
}

// The driver keeps the connection for the thread that has sent them, and nobody waits for ever for a server that stands still.
TEST_F(ODBCQueryTest, SeveralCommandsKeepNoOtherThreadWaiting) {
  ASSERT_EQ(connection->Connect(nullptr, kSeveralStatements, {}, true, true), 0);
  ODBCQuery query(*connection);
  EXPECT_EQ(query.ExecuteDirect(u"SELECT 3; SELECT 4"), 0);
  std::thread([&] { EXPECT_EQ(Ask(u"SELECT 5"), "5\n"); }).join();
  EXPECT_EQ(query.ExecuteDirect(u"x; SELECT 4"), kErrorExternalDatabase);
  std::thread([&] { EXPECT_EQ(Ask(u"SELECT 5"), "5\n"); }).join();
  Ask(u"CREATE PROCEDURE two() BEGIN SELECT 6; SELECT 7; END");
  EXPECT_EQ(query.ExecuteDirect(u"DO 1; CALL two()"), 0);

  std::uint32_t const patience = ODBCConnection::sPatience.exchange(50);
  server.StandStill(true);
  EXPECT_EQ(query.ExecuteDirect(u"SELECT 3; SELECT 4"), kErrorConnectionLost);
  server.StandStill(false);
  ODBCConnection::sPatience = patience;
}

// Others go on with the connection.
TEST_F(ODBCQueryTest, RefusedTextsKeepNobodyWaiting) {
  Ask(u"CREATE TABLE t(id INT, name VARCHAR(20)); ");
  ODBCQuery query(*connection);
  for (char16_t const* const text :
       {u"INSERT INTO t VALUES(1, 'a'); INSERT INTO t VALUES(2, 'b')", u"x", u" ;"}) {
    EXPECT_EQ(query.ExecuteDirect(text), kErrorExternalDatabase);
    ASSERT_EQ(connection->Commit(0), 0);  // on a thread of its own
  }
  Ask(u"INSERT INTO t VALUES(3, 'a;b')");
  Ask(u"CREATE PROCEDURE p() BEGIN INSERT INTO t VALUES(4, 'c'); INSERT INTO t VALUES(5, 'd'); END");
  Ask(u"CALL p()");
  Ask(u"CREATE TRIGGER changed BEFORE UPDATE ON t FOR EACH ROW BEGIN SET NEW.id = 6; SET NEW.name = 'e'; "
      u"END");
  ASSERT_EQ(query.PrepareAndExecute(u"CREATE OR REPLACE PROCEDURE p() BEGIN DO 1; DO 2; END", {}), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id, name) FROM t"), "3a;b,4c,5d");
}

// With each row of its first result somebody may have something to do there.
TEST_F(ODBCQueryTest, OthersGoOnWhileAProcedureIsRead) {
  Ask(u"CREATE TABLE t(id INT, name VARCHAR(9))");
  Ask(u"INSERT INTO t VALUES(1, 'a'), (2, NULL)");
  Ask(u"CREATE PROCEDURE two() BEGIN SELECT * FROM t; SELECT 3; END");
  Ask(u"CREATE PROCEDURE fails() BEGIN SELECT * FROM t; SIGNAL SQLSTATE '45000'; END");
  ODBCQuery query(*connection);
  for (bool const isPrepared : {false, true}) {
    ASSERT_EQ(isPrepared ? query.PrepareAndExecute(u"CALL two()", {}) : query.ExecuteDirect(u"CALL two()"),
              0);
    ASSERT_TRUE(query.NextRow());
    EXPECT_EQ(query.GetColumnUnistringData(0) + query.GetColumnUnistringData(1), u"1a");
    EXPECT_EQ(Ask(u"SELECT 5"), "5\n");
    EXPECT_EQ(Rows(query), "2|NULL\n");
    EXPECT_EQ(query.ExecuteDirect(u"CALL fails()"), kErrorExternalDatabase);
  }
}

TEST_F(ODBCQueryTest, DescribesTables) {
  Ask(u"CREATE TABLE a_b(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(40) NOT NULL DEFAULT 'x', bits "
      u"BINARY(3))");
  Ask(u"CREATE TABLE aXb(other INT AUTO_INCREMENT PRIMARY KEY INVISIBLE, name INT)");
  Ask(u"CREATE VIEW v AS SELECT * FROM a_b");
  ODBCTables tables(*connection);
  ASSERT_EQ(tables.Initialize(u"'TABLE'", u"shop", {}, {}), 0);
  std::string names;
  while (tables.NextTable()) names += tables.GetName().ToUTF8() + ' ';
  EXPECT_EQ(names, "aXb a_b ");

  ODBCQuery query(*connection);
  ASSERT_EQ(query.PrimaryKeys({}, {}, u"a_b"), 0);
  ASSERT_TRUE(query.NextRow());
  EXPECT_EQ(query.GetColumnUnistringData(3), u"id");
  ASSERT_EQ(query.ColumnInfoOnly({}, {}, u"a_b"), 0);  // and not those of aXb
  ASSERT_EQ(query.GetNumberOfColumns(), 3);
  EXPECT_TRUE(query.GetColumnAutoUniqueValue(0));
  EXPECT_EQ(query.GetColumnDBDataType(0), kDataNumber);
  EXPECT_EQ(query.GetColumnWidth(1), 40u);
  EXPECT_FALSE(query.GetColumnNullable(1));
  EXPECT_TRUE(query.GetColumnHasUnicodeType(1));
  bool isNull = true;
  unistring byDefault;
  query.GetColumnDefaultValueAsUnistring(1, byDefault, isNull);
  EXPECT_EQ(byDefault, u"x");
  EXPECT_EQ(query.GetColumnDBDataType(2), kDataContainer);
  EXPECT_FALSE(query.NextRow());
  ASSERT_EQ(query.ColumnInfoOnly({}, {}, u"aXb"), 0);
  EXPECT_TRUE(query.GetColumnAutoUniqueValue(0));
}

// The database says of some that it has cut them, and has stored nothing.
TEST_F(ODBCQueryTest, KnowsWhichValuesWereRefused) {
  Ask(u"CREATE TABLE t(state ENUM('open', 'closed'), price DECIMAL(5,1), notes LONGTEXT)");
  unistring const longText(10000, u'x');  // which follows the statement
  struct {
    std::vector<unistring> values;
    int result;
  } const kCases[] = {{{u"opn", u"1", u""}, kErrorExternalDatabase},
                      {{u"opn", u"1", longText}, kErrorExternalDatabase},
                      {{u"open", u"1x", u""}, kErrorExternalDatabase},
                      {{u"open", u"1.27", u""}, 0},
                      {{u"open", u"1.27", longText}, 0}};
  ODBCQuery query(*connection);
  for (auto const& test : kCases)
    EXPECT_EQ(query.PrepareAndExecute(u"INSERT INTO t VALUES(?, ?, ?)", test.values), test.result);
  EXPECT_EQ(server.Ask("SELECT state, price, LENGTH(notes) FROM t"), "open\t1.3\t0\nopen\t1.3\t10000");
}

// It has none of the threads on which drivers have just worked.
TEST_F(ODBCQueryTest, ConnectsInANewProcess) {
  Ask(u"SELECT 1");
  pid_t const child = StartProcess([] {
    auto* const own = new ODBCConnection;
    return own->Connect(nullptr, u"shop", {u"root", {}}, false, true) == 0 ? 0 : 1;
  });
  EXPECT_EQ(WaitForProcess(child), 0);
}

TEST_F(ODBCQueryTest, LosesNoChangesUnnoticed) {
  Ask(u"CREATE TABLE t(id INT PRIMARY KEY)");

  // A statement by itself goes on over a new connection, with the same settings.
  ODBCQuery query(*connection);
  server.Kill();
  EXPECT_EQ(query.ExecuteDirect(u"SELECT 1"), kErrorConnectionLost);
  server.Start();
  EXPECT_EQ(Ask(u"SELECT @@sql_mode"), "STRICT_ALL_TABLES\n");
  server.Kill();
  server.Start();
  EXPECT_EQ(Ask(u"SELECT @@sql_mode"), "STRICT_ALL_TABLES\n");
  for (char16_t const* const statement : {u"SELECT 1;", u"INSERT INTO t VALUES(9)", u"DELETE FROM t"}) {
    server.Kill();
    server.Start();
    EXPECT_EQ(query.ExecuteDirect(statement), 0);
    EXPECT_EQ(server.Ask("SELECT * FROM t"), *statement == u'I' ? "9" : "");
  }

  // One of a transaction does not, since what came before it is gone.
  ASSERT_EQ(connection->SetAutoCommitMode(0), 0);
  Ask(u"INSERT INTO t VALUES(1)");
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "");
  ASSERT_EQ(connection->Commit(0), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "1");
  Ask(u"INSERT INTO t VALUES(2)");
  ASSERT_EQ(connection->Commit(1), 0);
  Ask(u"INSERT INTO t VALUES(3)");
  server.Kill();
  server.Start();
  EXPECT_EQ(query.ExecuteDirect(u"INSERT INTO t VALUES(4)"), kErrorConnectionLost);
  EXPECT_NE(connection->Commit(0), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "1");

  // Once that was heard, the next transaction is like any other.
  for (short const end : {0, 1}) {
    EXPECT_EQ(query.ExecuteDirect(u"INSERT INTO t VALUES(5)"), 0);
    server.Kill();
    server.Start();
    EXPECT_EQ(query.ExecuteDirect(u"INSERT INTO t VALUES(6)"), kErrorConnectionLost);
    static_cast<void>(connection->Commit(end));
  }
  EXPECT_EQ(query.ExecuteDirect(u"INSERT INTO t VALUES(7)"), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "1");
  EXPECT_EQ(connection->Commit(0), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id) FROM t"), "1,7");
}

// Nor does anybody wait for it for ever, whatever it was asked.
TEST_F(ODBCQueryTest, GivesUpAServerThatStandsStill) {
  Ask(u"CREATE TABLE t(id INT PRIMARY KEY)");
  ODBCQuery query(*connection);
  std::function<DBError()> const questions[] = {
      [&] { return query.ExecuteDirect(u"SELECT 1"); },
      [&] { return query.ExecuteDirect(u"INSERT INTO t VALUES(1)"); },
      [&] { return query.PrepareAndExecute(u"SELECT ?", {u"1"}); },
      [&] { return query.Columns(u"shop", {}, u"t", {}); },
  };
  std::uint32_t const patience = ODBCConnection::sPatience;
  for (auto const& ask : questions) {
    EXPECT_EQ(Ask(u"SELECT COUNT(*) FROM t"), "0\n");
    ODBCConnection::sPatience = 50;
    server.StandStill(true);
    EXPECT_EQ(ask(), kErrorConnectionLost);
    server.StandStill(false);
    ODBCConnection::sPatience = patience;
  }

  // Of a transaction the rest goes with what came before.
  ASSERT_EQ(connection->SetAutoCommitMode(0), 0);
  Ask(u"INSERT INTO t VALUES(2)");
  ODBCConnection::sPatience = 50;
  server.StandStill(true);
  EXPECT_EQ(query.ExecuteDirect(u"INSERT INTO t VALUES(3)"), kErrorConnectionLost);
  server.StandStill(false);
  ODBCConnection::sPatience = patience;
  EXPECT_EQ(query.ExecuteDirect(u"INSERT INTO t VALUES(4)"), kErrorConnectionLost);
  EXPECT_EQ(connection->Commit(0), kErrorConnectionLost);
  Ask(u"INSERT INTO t VALUES(5)");
  EXPECT_EQ(connection->Commit(0), 0);
  EXPECT_EQ(server.Ask("SELECT * FROM t"), "5");
}

// But for one that only takes long. A busy machine may need a while to see that others get answers.
TEST_F(ODBCQueryTest, AwaitsWhatTakesLong) {
  std::uint32_t const patience = ODBCConnection::sPatience;
  DBError error = kErrorConnectionLost;
  for (std::uint32_t wait = 50; error != 0 && wait < 20000; wait *= 4) {
    ODBCConnection::sPatience = wait;
    error = ODBCQuery(*connection).ExecuteDirect(u"SELECT SLEEP(" + ToDigits(wait * 5 / 2) + u" / 1000)");
  }
  EXPECT_EQ(error, 0);
  ODBCConnection::sPatience = patience;
}

TEST_F(ODBCQueryTest, TellsWhyItRefuses) {
  auto const connect = [](char16_t const* source, char16_t const* user, char16_t const* password) {
    auto* const other = new ODBCConnection;
    DBError const error = other->Connect(nullptr, source, {user, password}, false, true);
    ODBCConnection::DeleteODBCConnection(other);
    return error;
  };
  EXPECT_EQ(connect(u"shop", u"anna", u"secret"), 0);
  EXPECT_EQ(connect(u"shop", u"anna", u"wrong"), kErrorWrongAccount);
  EXPECT_EQ(connect(u"nowhere", u"anna", u"secret"), kErrorExternalDatabase);

  ODBCQuery query(*connection);
  DBError const error = query.ExecuteDirect(u"SELEKT");
  EXPECT_EQ(error, kErrorExternalDatabase);
  auto const* const detail = dynamic_cast<ErrorString*>(ExtendedError::GetPtr(error));
  ASSERT_TRUE(detail);
  EXPECT_NE(detail->GetText().find(u"SELEKT"), unistring::npos) << detail->GetText().ToUTF8();

  DSNList sources;
  GetDSNList(nullptr, sources, false);
  EXPECT_EQ(
      std::count_if(sources.begin(), sources.end(), [](auto const& each) { return each.name == u"shop"; }),
      1);

  // A connection that nobody uses closes only after two minutes; a statement keeps even a deleted one.
  ODBCConnection::CloseInactiveConnections();
  ODBCConnection::Shutdown();
  ODBCConnection::DeleteODBCConnection(std::exchange(connection, nullptr));
  EXPECT_EQ(query.ExecuteDirect(u"SELECT 1"), 0);
}

}  // namespace QNODBC
