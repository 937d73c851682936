#include "vaultine/odbc/ODBCHost.h"

#include <unistd.h>

#include <set>

#include "../files/Engine.h"
#include "../support/Places.h"
#include "HBFile.h"
#include "HBStreams.h"
#include "MariaDB.h"
#include "ODBCQuery.h"
#include "ScriptedSystem.h"
#include "vaultine/odbc/ODBCBatch.h"
#include "vaultine/odbc/ODBCResultWatch.h"

namespace QNODBC {

using namespace Velmar;

// What a host does for his guests.
class ODBCHostTest : public testing::Test {
protected:
  void SetUp() override { ASSERT_EQ(connection->Connect(nullptr, u"shop", {u"root", {}}, false, true), 0); }
  void TearDown() override { ODBCConnection::DeleteODBCConnection(connection); }

  // As it goes there and comes back.
  DBError Ask(ODBCRequest const& request, ODBCBatch& answer) {
    HBTempPosition sent;
    {
      HBCharOStream stream(sent, KBegin);
      request.Write(7, stream);
    }
    HBCharIStream stream(sent, KBegin);
    ODBCRequest received;
    std::uint32_t number = 0;
    EXPECT_TRUE(received.Read(number, stream));
    EXPECT_EQ(number, 7u);
    return received.Run(*connection, answer.GetPosition(), [] { return true; });
  }
  std::string GetRows(ODBCRequest const& request) {
    ODBCBatch batch(connection->GetDBMSType());
    if (DBError const error = Ask(request, batch); error != 0) return "#" + std::to_string(error.GetCode());
    ODBCBatch::Columns columns;
    ODBCBatch::Columns parameters;
    long count = 0;
    EXPECT_TRUE(batch.Read(count, columns, parameters));
    std::string rows = std::to_string(count) + ":";
    for (DBError error; batch.NextRow(columns, error);) {
      for (auto const& column : columns) {
        DBData value;
        bool const hasValue = column->GetData(value);
        rows += (hasValue ? " " + value.GetAsText().AsUnistring().ToUTF8() : " NULL") + "/" +
                std::to_string(value.GetNativeType());
      }
    }
    return rows;
  }

  MariaDB& server = MariaDB::GetEmpty();
  Engine engine;
  ODBCConnection* connection = new ODBCConnection;
};

TEST_F(ODBCHostTest, KnowsWhatOnlyReads) {
  auto const onlyReads = [&](char16_t const* statement) {
    ODBCRequest request;
    request.operation = ODBCRequest::kExecute;
    request.texts[0] = statement;
    return request.OnlyReads(*connection);
  };
  for (char16_t const* const statement :
       {u"SELECT id FROM t WHERE name = 'it''s; DELETE' AND `update` > -1", u" (select 1) ORDER BY \"into\"",
        u"SELECT share FROM t", u"SELECT 'C:\\\\'", u"SELECT list[1] FROM t"})
    EXPECT_TRUE(onlyReads(statement)) << unistring(statement).ToUTF8();
  for (char16_t const* const statement :
       {u"", u"DELETE FROM t", u"SELECT 1; DELETE FROM t", u"SELECT 1 DELETE FROM t",
        u"SELECT 1e1DELETE FROM t", u"SELECT 1 delete\u00A0t", u"SELECT * INTO u FROM t",
        u"WITH a AS (DELETE FROM t) SELECT 1", u"SELECT 1 /*!; DELETE FROM t */",
        u"SELECT '\\'; DELETE FROM t -- '", u"SELECT 1 # '\n; DELETE FROM t", u"SELECT 'open", u"CALL p()",
        u"SELECT * FROM t LOCK IN SHARE MODE", u"SELECT * FROM t FOR KEY SHARE",
        u"SELECT * FROM t WITH (TABLOCKX)", u"SELECT list[']', 1]; DELETE FROM t --'",
        u"SELECT q'[']' FROM t FOR UPDATE --'"})
    EXPECT_FALSE(onlyReads(statement)) << unistring(statement).ToUTF8();

  // Names of SQL Server may have brackets in them, and quotes.
  AddDataSource("scripted", std::string("Driver=") + kScriptedDriver);
  ScriptedSystem system(u"scripted", u"Microsoft SQL Server", u"15");
  connection->Disconnect(true, false);
  ASSERT_EQ(connection->Connect(nullptr, u"scripted", {}, false, true), 0);
  EXPECT_TRUE(onlyReads(u"SELECT [a]]'s; DELETE] FROM t"));
  EXPECT_FALSE(onlyReads(u"SELECT 1 AS [a]]' ] DELETE FROM t --'"));
  connection->Disconnect(true, false);
}

// Some drivers do that by themselves, and take brackets around a statement away.
TEST_F(ODBCHostTest, KnowsWhatSendsFiles) {
  auto const sendsFiles = [](char16_t const* statement, ODBCRequest::Operation operation) {
    return ODBCRequest{operation, {statement}}.SendsFiles();
  };
  for (char16_t const* const statement :
       {u"LOAD DATA LOCAL INFILE '/etc/passwd' INTO TABLE t", u" {load xml local infile 'a' into table t}",
        u"/* a */ -- b\n#c\n Load/**/data local infile 'a' into table t",
        u"/*!LOAD*/ DATA LOCAL INFILE 'a' INTO TABLE t", u"/*M!LOAD DATA*/ LOCAL INFILE 'a' INTO TABLE t"}) {
    EXPECT_TRUE(sendsFiles(statement, ODBCRequest::kExecute)) << unistring(statement).ToUTF8();
    EXPECT_TRUE(sendsFiles(statement, ODBCRequest::kPrepareAndExecute));
    EXPECT_FALSE(sendsFiles(statement, ODBCRequest::kTables));
  }
  for (char16_t const* const statement : {u"", u"/* LOAD", u"SELECT load FROM t", u"/* LOAD */ DELETE FROM t",
                                          u"INSERT INTO t VALUES ('LOAD DATA')"})
    EXPECT_FALSE(sendsFiles(statement, ODBCRequest::kExecute)) << unistring(statement).ToUTF8();
}

TEST_F(ODBCHostTest, SendsResults) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, name VARCHAR(20), price DECIMAL(20,4), day DATE, time "
      "TIME, at "
      "DATETIME(3)); INSERT INTO t VALUES(1, 'Łódź 😀', -1.5, '2024-02-29', '-838:59:59', '2024-02-29 "
      "10:11:12.125'), (2, '', "
      "NULL, NULL, NULL, NULL), (3, 'c', 3, NULL, NULL, NULL)");
  EXPECT_EQ(GetRows({ODBCRequest::kExecute, {u"SELECT * FROM t ORDER BY id", u"2"}}),
            "2: 1/2 Łódź 😀/1 -1.5000/2 2024-02-29/3 -838:59:59/4 2024-02-29 10:11:12.125/5 2/2 /1 NULL/2 "
            "NULL/3 NULL/4 NULL/5");
  EXPECT_EQ(
      GetRows({ODBCRequest::kPrepareAndExecute, {u"SELECT id FROM t WHERE name = ?"}, {0, 0, 1}, {u"c"}}),
      "1: 3/2");
  EXPECT_EQ(GetRows({ODBCRequest::kExecute, {u"UPDATE t SET name = 'x' WHERE id > 1"}}), "2:");
  EXPECT_EQ(GetRows({ODBCRequest::kPrimaryKeys, {u"shop", {}, u"t"}}).find("PRIMARY") != std::string::npos,
            true);
  EXPECT_EQ(GetRows({ODBCRequest::kExecute, {u"SELECT nonsense"}}), "#1408");
  GetRows(
      {ODBCRequest::kExecute, {u"CREATE PROCEDURE fails() BEGIN SELECT 1; SIGNAL SQLSTATE '45000'; END"}});
  EXPECT_EQ(GetRows({ODBCRequest::kExecute, {u"CALL fails()"}}), "#1408");
  EXPECT_EQ(GetRows({static_cast<ODBCRequest::Operation>(9), {}}), "#5");

  ODBCBatch batch(connection->GetDBMSType());
  ASSERT_EQ(Ask({ODBCRequest::kColumnInfo, {u"shop", {}, u"t"}}, batch), 0);
  ODBCBatch::Columns columns;
  ODBCBatch::Columns parameters;
  long count = 0;
  ASSERT_TRUE(batch.Read(count, columns, parameters));
  ASSERT_EQ(columns.size(), 6u);
  EXPECT_EQ(columns[1]->name, u"name");
  EXPECT_EQ(columns[1]->width, 20u);
  EXPECT_TRUE(columns[1]->flags & ODBCColumn::kUnicode);

  // A disk that fails leaves a part of them.
  ODBCQuery query(*connection);
  ODBCBatch rows(connection->GetDBMSType());
  ODBCBatch::Columns read;
  DBError error;
  ASSERT_EQ(query.ExecuteDirect(u"SELECT id FROM t"), 0);
  ASSERT_EQ(query.BatchResults(rows.GetPosition(), 2, 0), 0);
  ASSERT_TRUE(rows.Read(count, read, parameters));
  EXPECT_TRUE(rows.NextRow(read, error));
  rows.GetPosition().GetFilePtr()->ForceClose(kErrorReadWrite);
  EXPECT_FALSE(rows.NextRow(read, error));
  EXPECT_EQ(error, kErrorReadWrite);
  EXPECT_EQ(query.BatchResults(rows.GetPosition(), -1, 0), kErrorReadWrite);
}

TEST_F(ODBCHostTest, SendsPictures) {
  server.Run(
      "USE shop; CREATE TABLE pictures(id INT PRIMARY KEY, picture LONGBLOB, note TEXT); INSERT INTO "
      "pictures "
      "VALUES(1, CONCAT(X'89504E470D0A00FF', REPEAT('x', 300000)), '0x41'), (2, '', ''), (3, NULL, NULL)");
  char16_t const* const statement = u"SELECT picture, note FROM pictures ORDER BY id";
  ODBCBatch batch(connection->GetDBMSType());
  ASSERT_EQ(Ask({ODBCRequest::kExecute, {statement}}, batch), 0);
  ODBCBatch::Columns columns;
  ODBCBatch::Columns parameters;
  long count = 0;
  ASSERT_TRUE(batch.Read(count, columns, parameters));
  ODBCQuery own(*connection);
  ASSERT_EQ(own.ExecuteDirect(statement), 0);
  auto const getBytes = [](DBData& value) {
    ByteBuffer* bytes = nullptr;
    EXPECT_EQ(value.GetBinaryData().GetData(QuadChar::kType_FILE, bytes), 0);
    return bytes ? *bytes : ByteBuffer();
  };
  for (int row = 1; row <= 3; ++row) {
    DBError error;
    ASSERT_TRUE(batch.NextRow(columns, error) && own.NextRow());
    DBData sent;
    EXPECT_EQ(columns[0]->GetData(sent), row < 3);
    if (row < 3) {
      EXPECT_EQ(getBytes(sent), getBytes(own.GetColumnDBData(0)));
    }
    columns[1]->GetData(sent);
    EXPECT_EQ(sent.GetAsText().AsUnistring(), own.GetColumnUnistringData(1));
  }
  DBData ofOlderHost;
  columns[0]->SetValue(u"0x.png", connection->GetDBMSType());
  EXPECT_TRUE(columns[0]->GetData(ofOlderHost));
  EXPECT_EQ(ofOlderHost.GetAsText().AsUnistring(), u"0x.png");
}

// The driver keeps all of it in memory.
TEST_F(ODBCHostTest, LeavesRoomForOthers) {
  std::uint64_t const usual = ODBCResultWatch::sUsual;
  constexpr std::uint64_t kAll = std::uint64_t{1} << 40;
  struct {
    std::uint64_t usual;
    std::uint64_t left;
    int result;
  } const kCases[] = {{0, kAll, kErrorOutOfMemory}, {0, 1, 0}, {usual, kAll, 0}};
  for (auto const& test : kCases) {
    ODBCResultWatch::sUsual = test.usual;
    ODBCResultWatch::sLeftForOthers = test.left;
    for (ODBCRequest::Operation const operation : {ODBCRequest::kExecute, ODBCRequest::kPrepareAndExecute}) {
      ODBCBatch batch(connection->GetDBMSType());
      EXPECT_EQ(Ask({operation, {u"SELECT REPEAT('x', 1000000) FROM mysql.seq_1_to_9"}}, batch), test.result);
    }
  }
  // Also of what a procedure answers behind its first result.
  ODBCResultWatch::sUsual = 8;
  GetRows(
      {ODBCRequest::kExecute,
       {u"CREATE PROCEDURE two() BEGIN SELECT 1; SELECT REPEAT('x', 1000000) FROM mysql.seq_1_to_30; END"}});
  EXPECT_EQ(GetRows({ODBCRequest::kExecute, {u"CALL two()"}}), "#2");
  ODBCResultWatch::sLeftForOthers = 0;
  ODBCResultWatch::sUsual = usual;
}

// To begin one for each takes longer than most statements.
TEST_F(ODBCHostTest, UsesThreadsAgain) {
  std::set<pid_t> threads;
  auto const note = [&]() -> DBError {
    threads.insert(gettid());
    return 0;
  };
  for (int i = 0; i < 100; ++i) EXPECT_EQ(ODBCResultWatch::Await(note, [] { return true; }), 0);
  EXPECT_LT(threads.size(), 50u);
}

// A driver does what its connection string says, and some load libraries.
TEST_F(ODBCHostTest, RefusesWhatCouldLoadLibraries) {
  struct {
    char16_t const* asked;
    char16_t const* allowed;  // null: refused
  } const kCases[] = {
      {u"DSN=shop;UID=root;PWD={a;b}", u"DSN=shop;UID=root;PWD={a;b};"},
      {u"DSN=shop;UID=root", u"DSN=shop;UID=root;PWD=;"},  // and not with the password of the host
      {u" driver ={MariaDB Unicode}; Server= db ;PORT=3306; ",
       u"DRIVER={MariaDB Unicode};SERVER=db;PORT=3306;"},
      {u"DRIVER=/tmp/evil.so;SERVER=db", nullptr},
      {u"DRIVER={MariaDB Unicode};DRIVER=/tmp/evil.so", nullptr},
      {u"DSN=shop;PLUGIN_DIR=/tmp", nullptr},
      {u"DSN=shop;UID=eve;UID=root", nullptr},
      {u"DSN=shop;SERVER={db};PLUGIN_DIR={/tmp}", nullptr},
      {u"DSN=shop;SERVER={db;PLUGIN_DIR=/tmp", nullptr},
      {u"DSN=shop;SERVER={db}x;UID=a", nullptr},
      {u"DSN=shop;SERVER={db;plugin-dir=/tmp}", nullptr},  // MariaDB's takes it for settings
      {u"DSN=shop;SERVER=plugin-dir=/tmp", nullptr},
      {u"DSN=shop;SERVER=[::1]:3306;DATABASE={My shop}", u"DSN=shop;SERVER=[::1]:3306;DATABASE={My shop};"},
      {u"DSN=shop;DATABASE=/home/anna/diary", nullptr},
      {u"DSN=shop;SERVER=a\u0000;PLUGIN_DIR=/tmp", u"DSN=shop;SERVER=a;"},  // a text ends there
      {u"FILEDSN=/tmp/evil.dsn", nullptr},
      {u"DSN=unknown;SERVER=db", nullptr},
      {u"", nullptr},
  };
  for (auto const& test : kCases) {
    unistring source(test.asked);
    unistring account;
    bool const isAllowed = RestrictConnection(source, true, account, {});
    EXPECT_EQ(isAllowed ? source : unistring(u"refused"), test.allowed ? test.allowed : u"refused")
        << unistring(test.asked).ToUTF8();
  }
  unistring name(u"shop");
  unistring account(u"anna");
  EXPECT_TRUE(RestrictConnection(name, false, account, {}));
  name = u"shop;PLUGIN_DIR=/tmp";
  EXPECT_FALSE(RestrictConnection(name, false, account, {}));
  name = u"DSN=shop;UID=eve";
  EXPECT_TRUE(RestrictConnection(name, true, account, {}));
  EXPECT_EQ(account, u"eve");
}

}  // namespace QNODBC
