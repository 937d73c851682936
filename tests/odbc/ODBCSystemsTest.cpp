#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "../support/Places.h"
#include "../support/WaitFor.h"
#include "MariaDB.h"
#include "ODBCQuery.h"
#include "ScriptedSystem.h"

namespace QNODBC {

using namespace Velmar;

// Systems that no test can have, as their drivers speak.
class ODBCSystemsTest : public testing::Test {
protected:
  static void SetUpTestSuite() { AddDataSource("scripted", std::string("Driver=") + kScriptedDriver); }
  void SetUp() override { ODBCConnection::sFirstWait = 1; }
  void TearDown() override { ODBCConnection::DeleteODBCConnection(connection); }
  DBError Connect(bool autoCommit = true) {
    return connection->Connect(nullptr, u"scripted", {u"anna", u"secret"}, false, autoCommit);
  }
  ODBCConnection* connection = new ODBCConnection;
};

TEST_F(ODBCSystemsTest, BeginsEachSessionAsItsSystemNeedsIt) {
  struct {
    char16_t const* name;
    ODBCConnection::DBMSType type;
    char16_t quote;
    std::vector<std::string> calls;
  } const kCases[] = {
      {u"Oracle",
       ODBCConnection::kDBMS_Oracle,
       u'"',
       {"connect", "automatic", "ALTER SESSION SET NLS_TERRITORY = 'AMERICA'",
        "ALTER SESSION SET NLS_TIMESTAMP_FORMAT = 'YYYY-MM-DD HH24:MI:SS.FF6'"}},
      {u"Microsoft SQL Server for Oracle",
       ODBCConnection::kDBMS_SQLServer,
       0,
       {"connect", "automatic", "SET ARITHABORT, CONCAT_NULL_YIELDS_NULL ON;", "SET NUMERIC_ROUNDABORT OFF;",
        "SET DATEFIRST 7;"}},
      {u"MySQL",
       ODBCConnection::kDBMS_MySQL,
       u'`',
       {"connect", "automatic", "SET SQL_MODE='STRICT_ALL_TABLES'"}},
      {u"mysql", ODBCConnection::kDBMS_Other, 0, {"connect", "automatic"}},
  };
  for (auto const& test : kCases) {
    ScriptedSystem system(u"scripted", test.name, u"10.50.1600");
    system.texts[29] = u" ";  // quotes names with nothing
    EXPECT_EQ(Connect(), 0);
    EXPECT_EQ(connection->GetDBMSType(), test.type);
    EXPECT_EQ(connection->GetQuoteChar(), test.quote);
    EXPECT_TRUE(connection->IsVersion10());
    EXPECT_EQ(connection->GetMaxQueryLength(), 8000u);
    EXPECT_EQ(system.TakeCalls(), test.calls);
    connection->Disconnect(true, false);
  }
}

TEST_F(ODBCSystemsTest, KnowsErrorsOfAllSystems) {
  struct {
    char16_t const* system;
    char const* state;
    int number;
    char16_t const* message;
    int error;
  } const kCases[] = {
      {u"Microsoft SQL Server", "42000", 229, u"denied", kErrorAccessDenied},
      {u"Microsoft SQL Server", "42000", 102, u"syntax", kErrorExternalDatabase},
      {u"Microsoft SQL Server", "08S01", 0, u"link failure", kErrorConnectionLost},
      {u"Oracle", "28000", 1017, u"denied", kErrorAccessDenied},
      {u"Oracle", "42000", 229, u"no table", kErrorExternalDatabase},
      {u"Other", "S1000", 0, u"ORA-12560: TNS:protocol adapter error", kErrorConnectionLost},
      {u"MySQL", "HY000", 1142, u"Access denied", kErrorAccessDenied},
      {u"MySQL", "HY000", 5014, u"Write error", kErrorConnectionLost},
      {u"MySQL", "HY000", 0, u"", kErrorExternalDatabase},
  };
  for (auto const& test : kCases) {
    ScriptedSystem system(u"scripted", test.system, u"9");
    ASSERT_EQ(Connect(false), 0);
    ScriptedSystem::Answer answer;
    answer.state = test.state;
    answer.number = test.number;
    answer.message = test.message;
    system.SetAnswer(u"SELECT", answer);
    EXPECT_EQ(ODBCQuery(*connection).ExecuteDirect(u"SELECT"), test.error)
        << test.state << ' ' << test.number;
    connection->Disconnect(true, false);
  }

  // A login is tried again while nobody answers, and not where it was refused.
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"9");
  system.SetAnswer(u"connect", {.columns = {}, .rows = {}, .state = "28000", .number = 18456});
  EXPECT_EQ(Connect(), kErrorWrongAccount);
  EXPECT_EQ(system.TakeCalls().size(), 1u);
  system.SetAnswer(u"connect", {.columns = {}, .rows = {}, .state = "08001"});
  EXPECT_EQ(Connect(), kErrorConnectionLost);
  EXPECT_EQ(system.TakeCalls().size(), 5u);
}

// A database that was lost before it could answer may have done all that it was asked for.
TEST_F(ODBCSystemsTest, AsksAgainOnlyForWhatChangesNothing) {
  struct {
    char16_t const* statement;
    std::ptrdiff_t times;
  } const kCases[] = {{u"SELECT 1", 2}, {u"INSERT INTO t VALUES(1)", 1}, {u"SELECT 1 INTO t", 1}};
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"9");
  ASSERT_EQ(Connect(), 0);
  for (char16_t const* const begin : {u"SELECT", u"INSERT"})
    system.SetAnswer(begin, {.columns = {}, .rows = {}, .state = "08S01"});
  for (auto const& test : kCases) {
    std::string const statement = unistring(test.statement).ToUTF8();
    for (bool const isPrepared : {false, true}) {
      system.TakeCalls();
      ODBCQuery query(*connection);
      EXPECT_EQ(
          isPrepared ? query.PrepareAndExecute(test.statement, {}) : query.ExecuteDirect(test.statement),
          kErrorConnectionLost);
      std::vector<std::string> const calls = system.TakeCalls();
      EXPECT_EQ(std::count(calls.begin(), calls.end(), statement), test.times) << statement;
      EXPECT_EQ(std::count(calls.begin(), calls.end(), "connect"), 1) << statement;  // for the next one
    }
  }
}

// While somebody finds out that it takes no other login any more.
TEST_F(ODBCSystemsTest, TakesAnswersThatComeLate) {
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"15");
  ASSERT_EQ(Connect(), 0);
  std::atomic<bool> isDoubted{false};
  std::atomic<pid_t> driver{0};
  std::uint32_t const patience = ODBCConnection::sPatience.exchange(1000);  // until the driver is at work
  system.SetAnswer(u"SELECT", {.columns = {}, .rows = {}, .happens = [&] {
                                 ODBCConnection::sPatience = patience;
                                 EXPECT_TRUE(WaitFor([&] { return isDoubted.load(); }));
                                 driver = ::gettid();
                               }});
  system.SetAnswer(u"connect", {.columns = {}, .rows = {}, .state = "08001", .happens = [&] {
                                  isDoubted = true;
                                  EXPECT_TRUE(WaitUntilItWaits(driver));
                                }});
  EXPECT_EQ(ODBCQuery(*connection).ExecuteDirect(u"SELECT 1"), 0);
}

TEST_F(ODBCSystemsTest, CorrectsWhatDriversSayOfColumns) {
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"15");
  ASSERT_EQ(Connect(), 0);
  ScriptedSystem::Answer columns;
  columns.columns.resize(13);
  auto const add = [&columns](char16_t const* name, char16_t const* type, char16_t const* number,
                              char16_t const* size) {
    columns.rows.push_back(
        {u"c", u"s", u"t", name, number, type, size, u"", u"0", u"", u"1", u"", u"(NULL)"});
  };
  add(u"id", u"int identity", u"4", u"10");
  add(u"guid", u"uniqueidentifier", u"-11", u"36");
  add(u"text", u"nvarchar", u"-9", u"0");
  add(u"tree", u"xml", u"-152", u"0");
  add(u"time", u"time", u"-154", u"16");
  system.SetAnswer(u"Columns(c,s,t\\_1", columns);
  ODBCQuery query(*connection);
  ASSERT_EQ(query.ColumnInfoOnly(u"c", u"s", u"t_1"), 0);
  ASSERT_EQ(query.GetNumberOfColumns(), 5);
  EXPECT_TRUE(query.GetColumnAutoUniqueValue(0));
  EXPECT_FALSE(query.GetColumnHasDefaultValue(0));
  EXPECT_TRUE(query.GetColumnIsGUID(1));
  EXPECT_EQ(query.GetColumnType(1), 12);
  EXPECT_EQ(query.GetColumnType(2), -10);
  EXPECT_TRUE(query.GetColumnHasUnicodeType(2));
  EXPECT_EQ(query.GetColumnDBDataType(3), kDataContainer);
  EXPECT_EQ(query.GetColumnDBDataType(4), kDataTime);
}

// A table would have other columns than it has.
TEST_F(ODBCSystemsTest, DescribesNoTableInPart) {
  ScriptedSystem system(u"scripted", u"MySQL", u"8");
  ASSERT_EQ(Connect(), 0);
  ScriptedSystem::Answer columns;
  columns.columns.resize(13);
  columns.rows = {{u"c", u"", u"t", u"id", u"4", u"INT", u"10", u"", u"0", u"", u"0", u"", u""}};
  system.SetAnswer(u"Columns(", columns);
  system.SetAnswer(u"DESCRIBE", {.columns = {}, .rows = {}, .state = "08S01"});
  ODBCQuery query(*connection);
  EXPECT_EQ(query.ColumnInfoOnly(u"c", {}, u"t"), kErrorConnectionLost);
}

TEST_F(ODBCSystemsTest, ReadsWhatEachSystemMeans) {
  struct {
    char16_t const* system;
    short type;
    unsigned long size;
    char16_t const* sent;
    DBDataType is;
    char const* text;
  } const kCases[] = {
      {u"ACCESS", 93, 23, u"1899-12-30 14:30:00", kDataTime, "14:30:00"},
      {u"ACCESS", 93, 23, u"2020-05-01 00:00:00", kDataDate, "2020-05-01"},
      {u"ACCESS", 93, 23, u"2020-05-01 14:30:00", kDataTimeStamp, "2020-05-01 14:30:00"},
      {u"Oracle", 93, 19, u"2020-05-01", kDataDate, "2020-05-01"},
      {u"Microsoft SQL Server", -154, 16, u"2024-01-01 10:11:12.1234567", kDataTime, "10:11:12.123456"},
      {u"Microsoft SQL Server", 93, 27, u"2024-01-01 10:11:12.1200007", kDataTimeStamp,
       "2024-01-01 10:11:12.1200007"},
      {u"Microsoft SQL Server", 1, 10, u"ab        ", kDataText, "ab"},
      {u"Microsoft SQL Server", 12, 10, u"ab ", kDataText, "ab "},
      {u"Oracle", 1, 10, u"    ", kDataText, " "},
      {u"Oracle", 2, 38, u"1.50", kDataNumber, "1.50"},
  };
  for (auto const& test : kCases) {
    ScriptedSystem system(u"scripted", test.system, u"12");
    ASSERT_EQ(Connect(), 0);
    ScriptedSystem::Answer answer;
    answer.columns = {{u"value", test.type, test.size}};
    answer.rows = {{test.sent}, {std::nullopt}};
    system.SetAnswer(u"SELECT", answer);
    ODBCQuery query(*connection);
    ASSERT_EQ(query.ExecuteDirect(u"SELECT"), 0);
    ASSERT_TRUE(query.NextRow());
    EXPECT_EQ(query.GetColumnDBData(0).GetNativeType(), test.is) << test.text;
    EXPECT_EQ(query.GetColumnUnistringData(0).ToUTF8(), test.text);
    ASSERT_TRUE(query.NextRow());
    bool isNull = false;
    query.GetColumnUnistringData(0, &isNull);
    EXPECT_TRUE(isNull);
  }
}

// The driver manager would leave a byte of each letter.
TEST_F(ODBCSystemsTest, SpeaksToDriversWithoutWideCharacters) {
  AddDataSource("narrow", std::string("Driver=") + kNarrowDriver);
  ScriptedSystem system(u"narrow", u"", u"");
  ASSERT_EQ(connection->Connect(nullptr, u"narrow", {}, false, true), 0);
  EXPECT_EQ(ODBCQuery(*connection).ExecuteDirect(u"INSERT INTO t VALUES('Łódź 😀')"), 0);
  EXPECT_EQ(ODBCQuery(*connection).PrepareAndExecute(u"INSERT INTO t VALUES('東京')", {}), 0);
  EXPECT_EQ(system.TakeCalls(),
            (std::vector<std::string>{"INSERT INTO t VALUES('Łódź 😀')", "INSERT INTO t VALUES('東京')"}));
}

TEST_F(ODBCSystemsTest, ReadsRowsAsTheyCome) {
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"15");
  ASSERT_EQ(Connect(), 0);
  ScriptedSystem::Answer answer;
  answer.columns = {{u"number", 4, 10}, {u"text"}, {u"at", 93, 23}, {u"notes", -10, 0}};
  std::u16string const longText(20000, u'x');
  answer.rows = {{u"1", u"one", u"2024-02-29 10:11:12", longText},
                 {std::nullopt, std::nullopt, std::nullopt, std::nullopt},
                 {u"12", u"twelve", u"2024-02-29 00:00:00", u"short"}};
  answer.rowCount = -1;
  system.SetAnswer(u"SELECT", answer);
  ODBCQuery query(*connection);
  ASSERT_EQ(query.ExecuteDirect(u"SELECT"), 0);
  std::string rows;
  while (query.NextRow()) {
    for (int i = 0; i < 4; ++i) {
      unistring const text = query.GetColumnUnistringData(i);
      rows += (text == longText ? "long" : text.ToUTF8()) + (i < 3 ? "|" : "\n");
    }
  }
  EXPECT_EQ(query.GetFetchError(), 0);
  EXPECT_EQ(rows, "1|one|2024-02-29 10:11:12|long\n|||\n12|twelve|2024-02-29 00:00:00|short\n");

  // Nobody waits for ever for the next one.
  ASSERT_EQ(query.ExecuteDirect(u"SELECT"), 0);
  system.SetAnswer(u"connect", {.columns = {}, .rows = {}, .state = "08001"});
  std::uint32_t const patience = ODBCConnection::sPatience.exchange(50);
  ScriptedSystem::sStandsStill = true;
  while (query.NextRow()) {
  }
  EXPECT_EQ(query.GetFetchError(), kErrorConnectionLost);
  ScriptedSystem::sStandsStill = false;
  ODBCConnection::sPatience = patience;
}

// There may be more than memory.
TEST_F(ODBCSystemsTest, WaitsForNoRowsOfASelect) {
  ScriptedSystem system(u"scripted", u"MySQL", u"10");
  ASSERT_EQ(Connect(), 0);
  system.SetAnswer(u"connect", {.columns = {}, .rows = {}, .state = "08001"});
  system.SetAnswer(u"SELECT", {.columns = {{u"number", 4, 10}}, .rows = {{u"1"}, {u"2"}}, .rowCount = -1});
  ScriptedSystem::sStandsStill = true;
  for (char16_t const* const statement : {u"SELECT 1", u"SELECT 1;\n"})
    EXPECT_EQ(ODBCQuery(*connection).ExecuteDirect(statement), 0);
  ScriptedSystem::sStandsStill = false;
}

// Nobody waits any more for what a procedure has yet to answer, but its driver still writes that.
TEST_F(ODBCSystemsTest, ParametersStayForWhatComesLate) {
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"15");
  auto const hears = [&](std::string const& call) {
    return WaitFor([&] {
      std::vector<std::string> const calls = system.TakeCalls();
      return std::find(calls.begin(), calls.end(), call) != calls.end();
    });
  };
  std::uint32_t const patience = ODBCConnection::sPatience;
  for (std::size_t const columns : {0, 1}) {
    system.SetAnswer(u"connect", {});
    ASSERT_EQ(Connect(), 0);
    system.SetAnswer(u"connect", {.columns = {}, .rows = {}, .state = "08001"});
    std::vector<ScriptedSystem::Column> const ofRows(columns);
    system.SetAnswer(u"EXEC", {.columns = ofRows, .rows = {}, .rowCount = -1, .happens = [] {
                                 ODBCConnection::sPatience = 50;
                                 ScriptedSystem::sStandsStill = true;
                               }});
    {
      ODBCQuery query(*connection);
      EXPECT_EQ(query.PrepareAndExecute(u"EXEC p ?", {}), columns == 0 ? kErrorConnectionLost : 0);
      EXPECT_FALSE(query.NextRow());
    }
    EXPECT_TRUE(hears("waits"));
    ScriptedSystem::sStandsStill = false;
    EXPECT_TRUE(hears("output"));
    ODBCConnection::sPatience = patience;
  }
}

// A driver that stands still as it closes what nobody uses.
TEST_F(ODBCSystemsTest, OthersConnectWhileAnIdleConnectionCloses) {
  ScriptedSystem const system(u"scripted", u"Other", u"9");
  ASSERT_EQ(Connect(), 0);
  ScriptedSystem::sStandsStill = true;
  ODBCConnection::CloseInactiveConnections();
  EXPECT_TRUE(WaitFor([] { return ScriptedSystem::sLeaving != 0; }));
  auto* const another = new ODBCConnection;
  std::atomic<bool> isConnected{false};
  std::jthread connecting([&] {
    EXPECT_EQ(another->Connect(nullptr, u"scripted", {u"anna", u"secret"}, false, true), 0);
    isConnected = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isConnected.load(); }));
  ScriptedSystem::sStandsStill = false;
  connecting.join();
  ODBCConnection::DeleteODBCConnection(another);
  ODBCConnection::Shutdown();
}

}  // namespace QNODBC
