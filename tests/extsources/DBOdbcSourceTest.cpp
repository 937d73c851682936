#include "DBCalcFormula.h"
#include "ExternalTables.h"

namespace Velmar {

class DBOdbcSourceTest : public ExternalTables {};

TEST_F(DBOdbcSourceTest, ShowsTablesAsThoseOfTheFile) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT AUTO_INCREMENT PRIMARY KEY, name VARCHAR(40) NOT NULL, price "
      "DECIMAL(38,10),"
      "day DATE, time TIME(6), at DATETIME(6), picture BLOB, notes LONGTEXT);"
      "INSERT INTO t(name, price, day, time, at, notes) VALUES('Łódź 東京 😀', "
      "1234567890123456789012345678.0123456789,"
      "'2024-02-29', '838:59:59', '2024-02-29 10:11:12.123456', REPEAT('long 😀 ', 20000)), ('Näme', 1.5, "
      "NULL, '-10:00', NULL, ''),"
      "('third', 3, NULL, NULL, NULL, NULL)");
  HBSerialKey<5> const table = Import(u"t");
  DBTableProxy& proxy = file->GetTableProxy(table);
  EXPECT_EQ(proxy.GetStatus(), 0);
  EXPECT_EQ(proxy.GetRowCount(), 3u);
  EXPECT_EQ(GetAll(table, u"name"), "Łódź 東京 😀 Näme third ");
  {
    DBRecordCursor cursor(*file, table);
    ASSERT_TRUE(cursor.GetNext());
    EXPECT_EQ(Get(cursor, u"price"), "1234567890123456789012345678.0123456789");
    EXPECT_EQ(Get(cursor, u"time"), "838:59:59");
    EXPECT_EQ(Get(cursor, u"picture"), "no field");
    EXPECT_EQ(Get(cursor, u"notes").size(), 20000 * std::string("long 😀 ").size());
    ASSERT_TRUE(cursor.GetNext());
    EXPECT_EQ(Get(cursor, u"time"), "-10:00:00");
    EXPECT_EQ(Get(cursor, u"day"), "");
  }

  // What the engine does with it by itself.
  auto const find = [&](char16_t const* name, char16_t const* criterion) {
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(*file, table);
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(typing), 0);
    HBSerialKey<7> key;
    proxy.GetFieldCatalog().GetKeyByName(name, key, true);
    DBFieldSpec const spec(table, HBSerialKey<5>(key));
    DBData value;
    static_cast<void>(value.SetAsText(unistring(criterion), file->GetLocale()));
    EXPECT_EQ(request.PutData(typing, value, spec, DBField(*file, spec)), 0);
    auto const found = DBResultSet::Create(*file, table);
    EXPECT_EQ(found->Find(requests), 0);
    std::string names;
    for (DBRecordCursor row(found); row.GetNext();) names += Get(row, u"name") + ' ';
    return names;
  };
  EXPECT_EQ(find(u"price", u"<2"), "Näme ");
  EXPECT_EQ(find(u"name", u"th"), "third ");

  // The file knows the table when it is opened again.
  EXPECT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(GetAll(table, u"name"), "Łódź 東京 😀 Näme third ");
}

TEST_F(DBOdbcSourceTest, FindsTheKeyOfATable) {
  server.Run(
      "USE shop; CREATE TABLE two(a INT, b VARCHAR(20), v INT, PRIMARY KEY(a, b)); INSERT INTO two "
      "VALUES(1,'x',1),(1,'y!$',2),(2,'',3);"
      "CREATE TABLE dates(d DATETIME PRIMARY KEY, n INT NOT NULL UNIQUE); INSERT INTO dates VALUES(NOW(), 7);"
      "CREATE TABLE none(a INT); INSERT INTO none VALUES(1);"
      "CREATE TABLE bytes(b BINARY(4) PRIMARY KEY);"
      "CREATE TABLE nulls(a INT NOT NULL, b INT DEFAULT 0, v INT, UNIQUE(a, b)); INSERT INTO nulls VALUES(1, "
      "NULL, 1), (2, NULL, 2), (2, 1, 3)");
  HBSerialKey<5> const two = Import(u"two");
  EXPECT_EQ(GetAll(two, u"v"), "1 2 3 ");
  EXPECT_EQ(GetAll(Import(u"dates"), u"n"), "7 ");
  HBSerialKey<5> const none = Import(u"none", kErrorNoRowKey);
  EXPECT_EQ(file->GetTableProxy(none).GetStatus(), kErrorNoRowKey);
  EXPECT_EQ(GetAll(none, u"a"), "");
  Import(u"bytes", kErrorNoRowKey);
  HBSerialKey<5> const nulls = Import(u"nulls");
  EXPECT_EQ(GetAll(nulls, u"v"), "1 2 3 ");
  server.Run("USE shop; INSERT INTO nulls VALUES(1, NULL, 4)");  // a second one that it takes for the first
  ASSERT_EQ(Source().Reconnect(), 0);
  EXPECT_EQ(file->GetTableProxy(nulls).GetStatus(), kErrorNoRowKey);

  // Rows have names that hold across sessions.
  HBSerialKey<5> const base = file->GetTableProxy(two).GetTableKey();
  unistring id;
  ASSERT_EQ(Source().GetUniqueIdForRowKey(base, HBSerialKey<9>(2), id), 0);
  EXPECT_EQ(id, u"!1!y!!$$");
  ASSERT_EQ(Source().GetUniqueIdForRowKey(base, HBSerialKey<9>(3), id), 0);
  EXPECT_EQ(id, u"!2$");
  HBSerialKey<9> row;
  EXPECT_EQ(Source().GetRowKeyForUniqueId(base, u"!1!y!!$$", row), 0);
  EXPECT_EQ(row.GetValue(), 2u);
  DBRecordCursor cursor(*file, two);
  EXPECT_EQ(cursor.SetUniqueId(u"!2$"), 0);
  EXPECT_EQ(Get(cursor, u"v"), "3");
  EXPECT_EQ(cursor.GetUniqueId(id), 0);
  EXPECT_EQ(id, u"!2$");
  EXPECT_EQ(cursor.SetUniqueId(u"!3$"), kErrorNoRecord);
  for (char16_t const* const wrong : {u"!1!z", u"!1", u"#1", u"!1!", u"!1 OR 1=1!x", u"!a!x", u"!2-1!x"})
    EXPECT_EQ(Source().GetRowKeyForUniqueId(base, wrong, row), kErrorNoRecord) << unistring(wrong).ToUTF8();
  ASSERT_EQ(Source().GetRowKeyForUniqueId(base, u"!01!X", row), 0);  // the database takes it for the first
  EXPECT_EQ(row.GetValue(), 1u);
  EXPECT_EQ(GetAll(two, u"v"), "1 2 3 ");
}

// Whatever their keys are made of.
TEST_F(DBOdbcSourceTest, TellsAllRowsApart) {
  server.Run(
      "USE shop; CREATE TABLE places(country VARCHAR(9), region VARCHAR(9), town VARCHAR(9), v INT, PRIMARY "
      "KEY(country, region, town)); INSERT INTO places VALUES('DE', '', '', 1), ('DE', 'Hessen', '', 2), "
      "('FR', '', '', 3), ('a', '!b', '', 4), ('a!', 'b', '', 5);"
      "CREATE TABLE ranked(kind ENUM('z', 'a'), parts SET('y', 'b'), n INT, PRIMARY KEY(kind, parts, n)); "
      "INSERT INTO ranked SELECT seq % 2 + 1, seq % 4, seq FROM seq_1_to_5000");
  HBSerialKey<5> const places = Import(u"places");
  DBTransaction changes;
  int count = 0;
  for (DBRecordCursor place(*file, places); place.GetNext(); ++count) {
    std::string const value = Get(place, u"v");
    EXPECT_EQ(Put(changes, place, u"v", unistring::FromASCII(value + "0")), 0);
    unistring id;
    EXPECT_EQ(place.GetUniqueId(id), 0);
    HBSerialKey<9> row;
    EXPECT_EQ(Source().GetRowKeyForUniqueId(file->GetTableProxy(places).GetTableKey(), id, row), 0) << value;
    EXPECT_TRUE(row == place.GetRowKey() || value >= "4");  // those two have one name
  }
  EXPECT_EQ(count, 5);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(country, v ORDER BY v) FROM places"), "DE10,DE20,FR30,a40,a!50");
  std::set<std::string> numbers;
  for (DBRecordCursor each(*file, Import(u"ranked")); each.GetNext();) numbers.insert(Get(each, u"n"));
  EXPECT_EQ(numbers.size(), 5000u);
}

TEST_F(DBOdbcSourceTest, FollowsTheColumnsOfATable) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, old INT, stays INT); INSERT INTO t VALUES(1, 2, 3)");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"old") + GetAll(table, u"stays"), "2 3 ");
  server.Run(
      "USE shop; ALTER TABLE t DROP old, ADD `new\tone` VARCHAR(5) DEFAULT 'x', ADD word ENUM('a') NOT NULL");
  server.Run("USE shop; ALTER TABLE t MODIFY stays VARCHAR(9); UPDATE t SET stays = 'three'");
  ASSERT_EQ(Source().Reconnect(), 0);
  EXPECT_EQ(GetAll(table, u"old") + GetAll(table, u"stays"), "#202 three ");
  DBFieldCatalog& fields = file->GetTableProxy(table).GetFieldCatalog();
  EXPECT_EQ(DBField(fields, fields.GetKeyByName(u"stays")).GetDataType(), kDataText);
  server.Run("USE shop; UPDATE t SET stays = '3'");
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBTable member(schema.GetTableCatalog(), file->GetTableProxy(table).GetTableKey());
  ASSERT_EQ(Source().SyncTable(member, DBDataSource::kCreateFields), 0);
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(
      GetAll(table, u"old") + GetAll(table, u"stays") + GetAll(table, u"new one") + GetAll(table, u"word"),
      "#202 3 x a ");
}

// An edit follows all columns or, while the application has a field open that would change, none. One whose change a summary refuses
// keeps no other from that.
TEST_F(DBOdbcSourceTest, FollowsColumnsAsAWhole) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY, a INT, b INT, c INT)");
  HBSerialKey<5> const table = Import(u"t");
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBTable member(schema.GetTableCatalog(), file->GetTableProxy(table).GetTableKey());
  DBFieldCatalog& fields = schema.GetFieldCatalog(member.GetKey());
  DefineField(fields, u"Total", DBField::kSummary, kDataNumber, [&](DBField& total) {
    DBField::SummaryDef summary;
    summary.field = DBFieldSpec(KUnknown, fields.GetKeyByName(u"a"));
    total.SetSummaryDef(summary);
  });
  server.Run(
      "USE shop; ALTER TABLE t MODIFY a VARCHAR(9), MODIFY b VARCHAR(9), MODIFY c VARCHAR(9), ADD d INT");
  auto const getTypes = [&] {
    std::string types;
    for (char16_t const* const name : {u"a", u"b", u"c", u"d"}) {
      HBSerialKey<7> key;
      types +=
          fields.GetKeyByName(name, key, true) ? std::to_string(DBField(fields, key).GetDataType()) : "-";
    }
    return types;
  };
  DBField edited(fields, fields.GetKeyByName(u"c"));
  ASSERT_EQ(edited.Open(), 0);
  EXPECT_EQ(Source().SyncTable(member, DBDataSource::kCreateFields), kErrorLockConflict);
  EXPECT_EQ(getTypes(), "222-");
  edited.Abort();
  EXPECT_EQ(Source().SyncTable(member, DBDataSource::kCreateFields), kErrorTypeIsSummarized);
  EXPECT_EQ(getTypes(), "2112");
}

TEST_F(DBOdbcSourceTest, LetsTheDatabaseSearch) {
  server.Run(
      "USE shop; CREATE TABLE big(id INT PRIMARY KEY, v VARCHAR(60), day DATE, at DATETIME, kind "
      "VARCHAR(9)); "
      "INSERT INTO big SELECT seq, CONCAT('The ', seq, ' \\' it'), '2024-01-01' + INTERVAL seq DAY, "
      "'2024-01-01' + "
      "INTERVAL seq MINUTE, IF(seq % 10, CONCAT('k', seq % 3), IF(seq % 20, '', NULL)) FROM seq_1_to_3000; "
      "SET "
      "GLOBAL general_log = 1, GLOBAL log_output = 'TABLE'");
  HBSerialKey<5> const table = Import(u"big");
  DBTableProxy& proxy = file->GetTableProxy(table);
  auto const find = [&](char16_t const* name, char16_t const* criterion) {
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(*file, table);
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(typing), 0);
    DBFieldSpec const spec(table, HBSerialKey<5>(proxy.GetFieldCatalog().GetKeyByName(name)));
    DBData value;
    static_cast<void>(value.SetAsText(unistring(criterion), file->GetLocale()));
    EXPECT_EQ(request.PutData(typing, value, spec, DBField(*file, spec)), 0);
    auto const found = DBResultSet::Create(*file, table);
    DBError const error = found->Find(requests);
    std::vector<int> ids;
    for (DBRecordCursor row(found); error == 0 && row.GetNext();)
      ids.push_back(std::atoi(Get(row, u"id").c_str()));
    std::sort(ids.begin(), ids.end());
    std::string text = error != 0 ? "#" + std::to_string(error.GetCode()) : std::to_string(ids.size()) + ":";
    for (std::size_t i = 0; i < ids.size() && i < 3; ++i) text += " " + std::to_string(ids[i]);
    return text;
  };
  server.Run("TRUNCATE mysql.general_log");
  EXPECT_EQ(find(u"id", u"2345"), "1: 2345");
  server.Run("TRUNCATE mysql.general_log");
  EXPECT_EQ(find(u"id", u"2346"), "1: 2346");  // and one statement brings the record, too
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM mysql.general_log WHERE command_type = 'Execute'"), "1");
  EXPECT_EQ(find(u"id", u"<3"), "2: 1 2");
  EXPECT_EQ(find(u"id", u"2998...4000"), "3: 2998 2999 3000");
  EXPECT_EQ(find(u"v", u"2345"), "1: 2345");
  EXPECT_EQ(find(u"v", u"*45*"), "60: 45 145 245");
  EXPECT_EQ(find(u"v", u"\"' OR 1=1 -- \""), "#401");
  EXPECT_EQ(find(u"v", u"=="), "#401");
  EXPECT_EQ(find(u"kind", u"="), "300: 10 20 30");
  EXPECT_EQ(find(u"kind", u"*"), "2700: 1 2 3");
  EXPECT_EQ(find(u"kind", u"K1"), "900: 1 4 7");
  EXPECT_EQ(find(u"kind", u"!"), "2700: 1 2 3");
  EXPECT_EQ(find(u"v", u"!"), "#401");
  EXPECT_EQ(find(u"day", u"1/3/2024"), "1: 2");
  EXPECT_EQ(find(u"day", u"2/2024"), "29: 31 32 33");
  EXPECT_EQ(find(u"at", u"1/2/2024"), "1440: 1440 1441 1442");

  // What a transaction holds is found as it will be.
  DBTransaction changes;
  DBRecordCursor row(*file, table, HBSerialKey<9>(5));
  std::string const id = Get(row, u"id");
  EXPECT_EQ(Put(changes, row, u"v", u"unheard"), 0);
  EXPECT_EQ(find(u"v", u"unheard"), "1: " + id);
  EXPECT_EQ(find(u"v", unistring::FromUTF8(id).c_str()), "#401");
  changes.Abort();
  EXPECT_EQ(find(u"v", u"unheard"), "#401");
}

TEST_F(DBOdbcSourceTest, AsksForValuesByTheWay) {
  server.Run(
      "USE shop; CREATE TABLE items(id INT PRIMARY KEY, v VARCHAR(60), kind VARCHAR(9)); INSERT INTO items "
      "SELECT "
      "seq, CONCAT('v', seq), CONCAT('k', seq % 3) FROM seq_1_to_3000; UPDATE items SET kind = 'b\ra' WHERE "
      "id = 7; "
      "SET GLOBAL general_log = 1, GLOBAL log_output = 'TABLE'; TRUNCATE mysql.general_log");
  HBSerialKey<5> const items = Import(u"items");
  auto const fieldOf = [&](char16_t const* name) {
    return HBSerialKey<5>(file->GetTableProxy(items).GetFieldCatalog().GetKeyByName(name));
  };
  HBSerialKey<5> const orders = MakeOwn(*file, u"Orders", {{u"Item", kDataText}});
  Relate(*file, orders, u"Item", items, u"id");
  // By two fields, of which one must be smaller.
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  ASSERT_EQ(schema.GetTableAliasCatalog().Open(), 0);
  ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
  DBTableAlias twin(schema.GetTableAliasCatalog(), KUnknown);
  ASSERT_EQ(twin.Create(HBSerialKey<5>(file->GetTableProxy(items).GetTableKey()), reference), 0);
  ASSERT_EQ(twin.SetName(u"twin"), 0);
  ASSERT_EQ(twin.Commit(), 0);
  HBSerialKey<5> const same(twin.GetKey());
  DBRelation below(schema.GetRelationCatalog(), KUnknown);
  ASSERT_EQ(below.Create(), 0);
  ASSERT_EQ(below.SetTables(items, same), 0);
  below.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinGreaterThan, fieldOf(u"id"), fieldOf(u"id")));
  below.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, fieldOf(u"kind"), fieldOf(u"kind")));
  ASSERT_EQ(below.Commit(), 0);
  ASSERT_EQ(schema.Commit(), 0);

  DBTransaction changes;
  DBRecordCursor order(*file, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(Put(changes, order, u"Item", u"2345\r17"), 0);
  std::string related;
  for (DBRecordCursor row(DBRelatedSet::Create(order, items)); row.GetNext();)
    related += Get(row, u"v") + ' ';
  EXPECT_EQ(related.size(), std::string("v2345 v17 ").size()) << related;
  HBSerialKey<9> tenth;
  ASSERT_EQ(Source().GetRowKeyForUniqueId(file->GetTableProxy(items).GetTableKey(), u"!10", tenth), 0);
  auto const before = DBRelatedSet::Create(DBRecordCursor(*file, items, tenth), same);
  EXPECT_EQ(before->GetRowIdList().GetCount(), 2);  // 1 and 4; 7 is of another kind
  DBData result;
  DBExpressionEnv const env(file.get());
  EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(u"SELECT v FROM items WHERE id IN (5, 2999)"), Text(),
                                          DBDataVect(), result, u',', u'|'),
            0);
  EXPECT_EQ(result.GetAsText().AsUnistring().size(), unistring(u"v5|v2999").size());
  DBValueListIterPtr values;
  values.Setup(*file, DBFieldSpec(items, fieldOf(u"kind")), file->GetLocale());
  EXPECT_EQ(values->GetStatus(), 0);
  std::string kinds;
  for (DBData value; values->GetNextPrimary(value);) kinds += value.GetAsText().AsUnistring().ToUTF8() + ' ';
  EXPECT_EQ(kinds, "a b k0 k1 k2 ");
  // The keys of all rows would be four statements.
  EXPECT_LT(std::stoi(server.Ask(
                "SELECT COUNT(*) FROM mysql.general_log WHERE argument LIKE 'SELECT id%ORDER BY%'")),
            3);
}

TEST_F(DBOdbcSourceTest, FollowsWhatOthersDo) {
  server.Run(
      "USE shop; CREATE TABLE big(id INT PRIMARY KEY, v VARCHAR(60)); INSERT INTO big SELECT seq, "
      "CONCAT('v', seq) FROM seq_1_to_5000");
  HBSerialKey<5> const table = Import(u"big");
  DBTableProxy& proxy = file->GetTableProxy(table);
  auto const all = DBRecordSet::Create(*file, table);
  DBRecordCursor cursor(*file, table, HBSerialKey<9>(4321));
  EXPECT_EQ(Get(cursor, u"v"), "v4321");  // in the middle, before any other

  server.Run("USE shop; DELETE FROM big WHERE id IN (10, 4400, 4990)");
  EXPECT_EQ(Get(DBRecordCursor(*file, table, HBSerialKey<9>(10)), u"v"), "#101");
  session.ProcessNotifications();
  EXPECT_EQ(all->GetRowIdList().GetCount(), 4999);
  Source().SyncAllTables(nullptr);
  EXPECT_EQ(proxy.GetRowCount(), 4997u);
  std::string last;
  std::size_t count = 0;
  for (DBRecordCursor each(*file, table); each.GetNext(); ++count) last = Get(each, u"v");
  EXPECT_EQ(count, 4997u);
  EXPECT_EQ(last, "v5000");
  auto const countValues = [&] {
    DBFieldCatalog& fields = proxy.GetFieldCatalog();
    DBValueListIterPtr values;
    values.Setup(*file, DBFieldSpec(table, fields.GetKeyByName(u"v")), file->GetLocale());
    return values->GetSavedCount();
  };
  EXPECT_EQ(countValues(), 4997u);
  server.Run("USE shop; INSERT INTO big VALUES(0, 'new'), (6000, 'newer')");
  Source().SyncAllTables(nullptr);
  EXPECT_EQ(countValues(), 4999u);
  std::string const values = GetAll(table, u"v");
  EXPECT_EQ(values.substr(values.size() - 10), "newer new ");  // from the last known key on, and around

  server.Run("USE shop; INSERT INTO big VALUES(7000, 'newest')");
  HBSerialKey<9> newest;
  EXPECT_EQ(Source().GetRowKeyForUniqueId(proxy.GetTableKey(), u"!7000", newest), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, table, newest), u"v"), "newest");
  EXPECT_EQ(proxy.GetRowCount(), 5000u);

  // A server that has gone leaves what is known, and says so of the rest.
  server.Kill();
  DBTempRidList one(*file);
  one.Add(HBSerialKey<9>(1));
  EXPECT_EQ(Source().TouchRows(proxy.GetTableKey(), one), kErrorConnectionLost);
  EXPECT_EQ(proxy.GetRowCount(), 5000u);
  server.Start();
  EXPECT_EQ(Source().TouchRows(proxy.GetTableKey(), one), 0);

  // Others have numbers of their own.
  ASSERT_EQ(file->SetShareable(true), 0);
  Session second;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(second.OpenFileUser(other, engine.GetPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*other, table, HBSerialKey<9>(1)), u"v"), "new");
  EXPECT_EQ(Get(DBRecordCursor(*file, table, HBSerialKey<9>(1)), u"v"), "v1");
  EXPECT_EQ(second.CloseFileUser(other), 0);
}

// Rows of others that came after the count, whoever meets them first, hide none that were counted.
TEST_F(DBOdbcSourceTest, LosesNoRowsToNewerOnes) {
  server.Run("USE shop; CREATE TABLE crowd(id INT PRIMARY KEY, v VARCHAR(60))");
  HBSerialKey<5> const table = Import(u"crowd");
  DBTableProxy& proxy = file->GetTableProxy(table);
  for (bool const isFoundFirst : {false, true}) {
    server.Run("USE shop; DELETE FROM crowd; INSERT INTO crowd SELECT seq, 'old' FROM seq_1001_to_4000");
    Source().SyncAllTables(nullptr);
    ASSERT_EQ(proxy.GetRowCount(), 3000u);
    server.Run("USE shop; INSERT INTO crowd SELECT seq, 'new' FROM seq_1_to_" +
               std::string(isFoundFirst ? "1000" : "10"));
    if (isFoundFirst) {
      DBTempRidList found(*file);
      EXPECT_EQ(
          Source().FindValues(proxy.GetTableKey(), HBSerialKey<5>(proxy.GetFieldCatalog().GetKeyByName(u"v")),
                              {u"new"}, found),
          0);
      EXPECT_EQ(found.GetCount(), 1000);
    }
    std::map<std::string, int> counts;
    for (DBRecordCursor each(*file, table); each.GetNext();) ++counts[Get(each, u"v")];
    EXPECT_EQ(counts["old"], 3000) << isFoundFirst;
    EXPECT_EQ(counts.size(), 2u);
    EXPECT_EQ(proxy.GetRowCount(), isFoundFirst ? 4000u : 3010u);
  }
  // One with another key is another one.
  server.Run("USE shop; UPDATE crowd SET id = id + 9000 WHERE id > 3998");
  Source().SyncAllTables(nullptr);
  std::map<std::string, int> counts;
  for (DBRecordCursor each(*file, table); each.GetNext();) ++counts[Get(each, u"v")];
  EXPECT_EQ(counts["old"], 3000);
  EXPECT_EQ(proxy.GetRowCount(), 4000u);
}

// Most of its rows are still to come when somebody begins to look at all of them.
TEST_F(DBOdbcSourceTest, HasAllRowsOfAWholeTable) {
  server.Run(
      "USE shop; CREATE TABLE orders(id INT PRIMARY KEY, total INT, state VARCHAR(9)); "
      "INSERT INTO orders SELECT seq, seq * 10, 'old' FROM seq_1001_to_4000");
  HBSerialKey<5> const table = Import(u"orders");
  DBTableProxy& proxy = file->GetTableProxy(table);
  auto const ask = [&](char16_t const* statement) {
    DBExpressionEnv const env(file.get());
    DBData result;
    EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(statement), Text(), DBDataVect(), result, u',', u'|'),
              0);
    return result.GetAsText().AsUnistring().ToUTF8();
  };
  EXPECT_EQ(ask(u"SELECT id FROM orders ORDER BY total DESC FETCH FIRST 3 ROWS ONLY"), "4000|3999|3998");

  // Others put new rows before those that were counted.
  auto const countThenAdd = [&](std::string const& rows) {
    ASSERT_EQ(Source().Disconnect(), 0);
    ASSERT_GE(proxy.GetRowCount(), 3000u);
    server.Run("USE shop; INSERT INTO orders SELECT seq, 0, 'new' FROM " + rows);
  };
  countThenAdd("seq_1_to_10");
  EXPECT_EQ(ask(u"SELECT state, COUNT(id), MAX(id) FROM orders GROUP BY state"), "new,10,10|old,3000,4000");
  countThenAdd("seq_11_to_20");
  DBTempRidList all(*file);  // since the source can't say which texts lie between others
  HBSerialKey<5> const state(proxy.GetFieldCatalog().GetKeyByName(u"state"));
  EXPECT_EQ(Source().FindBetween(proxy.GetTableKey(), state, nullptr, nullptr, all), 0);
  EXPECT_EQ(all.GetCount(), 3020);
}

// Whoever looks at them in an order of his own has those of others at once.
TEST_F(DBOdbcSourceTest, SortsWhatOthersHaveMade) {
  server.Run(
      "USE shop; CREATE TABLE t(id INT PRIMARY KEY, v INT); INSERT INTO t VALUES(1, 7), (2, 6), (3, 5)");
  HBSerialKey<5> const table = Import(u"t");
  DBSortSpec order;
  order.Add({DBSortSpec::Entry::kAscending,
             DBFieldSpec(table, file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(u"v"))});
  auto const all = DBRecordSet::Create(*file, table);
  ASSERT_EQ(all->Sort(order), 0);
  EXPECT_EQ(GetAll(table, u"v"), "5 6 7 ");
  for (auto const& [change, sorted] :
       {std::pair("INSERT INTO t VALUES(4, 4)", "4 5 6 7 "),
        {"DELETE FROM t WHERE id = 2; INSERT INTO t VALUES(5, 3)", "3 4 5 7 "}}) {
    server.Run(std::string("USE shop; ") + change);
    Source().SyncAllTables(nullptr);
    EXPECT_EQ(GetAll(table, u"v"), sorted);
  }
}

// By a field that the file has, and the database doesn't.
TEST_F(DBOdbcSourceTest, CalculatesWithItsColumns) {
  server.Run(
      "USE shop; CREATE TABLE goods(id INT PRIMARY KEY, price INT); INSERT INTO goods VALUES(1, 7), (2, 5)");
  HBSerialKey<5> const goods = Import(u"goods");
  DBSchema schema(*file);
  ASSERT_EQ(schema.Open(), 0);
  DBFieldCatalog& fields = schema.GetFieldCatalog(goods);
  for (auto const& [name, type, formula] :
       {std::tuple(u"twice", kDataNumber, u"price * 2"), {u"called", kDataText, u"GetFieldName ( Self )"}}) {
    DefineField(fields, name, DBField::kCalculation, type, [text = Text(formula)](DBField& field) {
      EXPECT_EQ(field.SetCalculation(DBField::kFieldFormula, KUnknown, text, DBCalcFormula::kAllowSelf), 0);
    });
  }
  ASSERT_EQ(schema.Commit(), 0);
  EXPECT_EQ(GetAll(goods, u"twice"), "14 10 ");
  EXPECT_EQ(GetAll(goods, u"called"), "goods::called goods::called ");
  DBTransaction changes;
  DBRecordCursor first(*file, goods, HBSerialKey<9>(1));
  EXPECT_EQ(Put(changes, first, u"price", u"4"), 0);
  EXPECT_EQ(Get(first, u"twice"), "8");
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetAll(goods, u"twice"), "8 10 ");
  DBExpressionEnv const env(file.get());
  DBData result;
  EXPECT_EQ(VQL::ExecuteFileSQLTextResult(&env, Text(u"SELECT id FROM goods WHERE twice > 9 ORDER BY twice"),
                                          Text(), DBDataVect(), result, u',', u' '),
            0);
  EXPECT_EQ(result.GetAsText().AsUnistring(), u"2");
  EXPECT_EQ(Source().Reconnect(), 0);
  EXPECT_EQ(GetAll(goods, u"twice"), "8 10 ");
}

TEST_F(DBOdbcSourceTest, GoesWhereItsReferenceLeadsByNow) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY); INSERT INTO t VALUES(7)");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"id"), "7 ");
  SetReference(u"\"root\"", u"\"\"", u"nowhere");
  EXPECT_EQ(GetAll(table, u"id"), "");
  SetReference(u"\"root\"", u"\"\"");
  EXPECT_EQ(GetAll(table, u"id"), "7 ");
}

TEST_F(DBOdbcSourceTest, ReadsItsTablesWithItsNewLogin) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY); INSERT INTO t VALUES(7)");
  SetReference(u"\"anna\"", u"\"secret\"");
  HBSerialKey<5> const table = Import(u"t");
  EXPECT_EQ(GetAll(table, u"id"), "7 ");
  server.Run("ALTER USER anna IDENTIFIED BY 'other'; INSERT INTO shop.t VALUES(8)");
  server.Run(
      server.Ask("SELECT GROUP_CONCAT('KILL ', id SEPARATOR ';') FROM information_schema.processlist WHERE "
                 "user = 'anna'"));
  session.answers = {u"other"};
  EXPECT_EQ(Source().Reconnect(), 0);
  EXPECT_EQ(GetAll(table, u"id"), "7 8 ");
  server.Run("ALTER USER anna IDENTIFIED BY 'secret'");
}

TEST_F(DBOdbcSourceTest, AsksWhereCredentialsAreRefused) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY)");
  SetReference(u"\"anna\"", u"\"wrong\"");
  session.answers = {u"secret", u"wrong again"};
  session.chosen = u"tulip";
  EXPECT_EQ(Source().Connect(), 0);
  EXPECT_EQ(session.asked, "Shop; Shop again; ");
  EXPECT_EQ(Source().GetAuthenticationInfo().GetPassword(), u"secret");
  EXPECT_EQ(file->GetUpdatedPassword(), u"") << "what somebody has here opens no file";

  ASSERT_EQ(Source().Disconnect(), 0);
  EXPECT_EQ(Source().Connect(), kErrorNoDataSource);
  EXPECT_EQ(session.failures, std::vector<int>{kErrorWrongAccount});
  EXPECT_EQ(Source().Connect(), kErrorNoDataSource);  // it is told once
  EXPECT_EQ(session.failures.size(), 1u);
  Source().ClearConnectionFailure();
  SetReference(u"\"root\"", u"\"\"");
  EXPECT_EQ(Source().Connect(), 0);
}

}  // namespace Velmar
