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
      "CREATE TABLE bytes(b BINARY(4) PRIMARY KEY)");
  HBSerialKey<5> const two = Import(u"two");
  EXPECT_EQ(GetAll(two, u"v"), "1 2 3 ");
  EXPECT_EQ(GetAll(Import(u"dates"), u"n"), "7 ");
  HBSerialKey<5> const none = Import(u"none", kErrorNoRowKey);
  EXPECT_EQ(file->GetTableProxy(none).GetStatus(), kErrorNoRowKey);
  EXPECT_EQ(GetAll(none, u"a"), "");
  Import(u"bytes", kErrorNoRowKey);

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
  for (char16_t const* const wrong : {u"!1!z", u"!1", u"#1", u"!1!", u"!1 OR 1=1!x"})
    EXPECT_EQ(Source().GetRowKeyForUniqueId(base, wrong, row), kErrorNoRecord) << unistring(wrong).ToUTF8();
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
  server.Run("USE shop; INSERT INTO big VALUES(0, 'new'), (6000, 'newer')");
  Source().SyncAllTables(nullptr);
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

TEST_F(DBOdbcSourceTest, AsksWhereCredentialsAreRefused) {
  server.Run("USE shop; CREATE TABLE t(id INT PRIMARY KEY)");
  SetReference(u"\"anna\"", u"\"wrong\"");
  session.answers = {u"secret", u"wrong again"};
  EXPECT_EQ(Source().Connect(), 0);
  EXPECT_EQ(session.asked, "Shop; Shop again; ");
  EXPECT_EQ(Source().GetAuthenticationInfo().GetPassword(), u"secret");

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
