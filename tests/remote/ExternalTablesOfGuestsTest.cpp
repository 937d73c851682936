#include <pwd.h>
#include <sqlext.h>
#include <unistd.h>

#include <fstream>
#include <optional>

#include "../extsources/ExternalTables.h"
#include "../files/Accounts.h"
#include "../peers/BadNetwork.h"
#include "../support/Places.h"
#include "../support/WaitFor.h"
#include "DBPrivileges.h"
#include "DBUserAccount.h"
#include "HBStreams.h"
#include "ODBCQuery.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "ScriptedSystem.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/Hosts.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCODBC.h"

namespace Velmar {
namespace {

using QNODBC::ODBCConnection;
using QNODBC::ODBCHostedConnection;

// A guest has none of the drivers and data sources that the tables of his file need. The host connects for him.
class ExternalTablesOfGuestsTest : public ExternalTables {
protected:
  void SetUp() override {
    InstallHosts();
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
    ExternalTables::SetUp();
    server.Run(
        "USE shop; CREATE TABLE goods(id INT PRIMARY KEY, name VARCHAR(60)); INSERT INTO goods SELECT seq, "
        "CONCAT('thing ', seq) FROM seq_1_to_3000");
    goods = Import(u"goods");
    LetGuestsIn(*file);
    ASSERT_EQ(file->SetShareable(true), 0);
    RCNetAddress address(u"127.0.0.2");  // the ORB takes its usual address for a way around the network
    address.SetPort(RCNetworkStack::GetListeningPort());
    UniversalPath path;
    MakePathFromNetAddress(path, address, file->GetMainFile()->GetPath().GetName());
    ASSERT_EQ(guest.OpenFileUser(remote, path), 0);
    ASSERT_TRUE(remote->IsRemote());
  }
  // Without those who ask: a busy server still has the former one for a moment.
  int CountClients() const {
    return std::stoi(
        server.Ask("USE mysql; SELECT COUNT(*) FROM information_schema.processlist WHERE db = 'shop'"));
  }
  DBError Connect(ODBCConnection& connection, unistring const& source, bool isConnectionString) const {
    return connection.Connect(remote.get(), source, {u"root", u""}, isConnectionString, true);
  }
  Session guest;
  std::shared_ptr<DBFileUser> remote;
  HBSerialKey<5> goods = KUnknown;
};

TEST_F(ExternalTablesOfGuestsTest, AreThoseOfTheHost) {
  DBRecordCursor all(*remote, goods);
  std::size_t count = 0;
  std::string last;
  for (; all.GetNext(); ++count) last = Get(all, u"name");
  EXPECT_EQ(count, 3000u);
  EXPECT_EQ(last, "thing 3000");

  DBTransaction changes;
  DBRecordCursor thing(*remote, goods, HBSerialKey<9>(7));
  EXPECT_EQ(Put(changes, thing, u"name", u"\\' -- 椅"), 0);
  DBRecordCursor made(*remote, goods);
  ASSERT_EQ(made.Create(changes), 0);
  EXPECT_EQ(Put(changes, made, u"id", u"7"), 0);
  EXPECT_EQ(changes.Commit(), kErrorExternalDatabase);  // the key is there: neither is written
  EXPECT_EQ(server.Ask("USE shop; SELECT name FROM goods WHERE id = 7"), "thing 7");
  EXPECT_EQ(Put(changes, made, u"id", u"3001"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("USE shop; SELECT name FROM goods WHERE id = 7"), "\\\\' -- 椅");
  EXPECT_EQ(server.Ask("USE shop; SELECT COUNT(*) FROM goods"), "3001");

  auto const requests = DBRequestSet::Create(*remote, goods);
  DBRequestCursor request(requests);
  DBTransaction typing;
  ASSERT_EQ(request.Create(typing), 0);
  DBFieldSpec const name(goods, HBSerialKey<5>(all.GetTableProxy().GetFieldCatalog().GetKeyByName(u"name")));
  DBData typed;
  ASSERT_EQ(typed.SetAsText(u"thing 300", remote->GetLocale()), 0);
  ASSERT_EQ(request.PutData(typing, typed, name, DBField(*remote, name)), 0);
  auto const found = DBResultSet::Create(*remote, goods);
  EXPECT_EQ(found->Find(requests), 0);
  EXPECT_EQ(found->GetRowCount(), 2u);  // 300 and 3000

  QNODBC::DSNList sources;
  QNODBC::GetDSNList(remote.get(), sources, false);
  QNODBC::DSNList own;
  QNODBC::GetDSNList(nullptr, own, false);
  ASSERT_FALSE(own.empty());
  EXPECT_EQ(sources.size(), own.size());
  EXPECT_EQ(sources.front().name, own.front().name);
}

// He waits for the host to tell what fields a table has, and his application draws a window with that table meanwhile.
TEST_F(ExternalTablesOfGuestsTest, MayBeShownWhileTheirFieldsCome) {
  struct Late final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      constexpr int kReadPlace = 90;
      usual.PerformAs(call, perform);
      if (call.GetOpCode() == kReadPlace && --calls == 0) WaitFor([&] { return isAsked || isDone; });
    }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
    std::atomic<int> calls{0};
    std::atomic<bool> isAsked{false};
    std::atomic<bool> isDone{false};
  };
  struct Window : TaskHandler {
    bool Continue(Task&) override {
      if (late.calls > 0 || late.isAsked.exchange(true)) return true;
      table.GetFieldCatalog();
      return true;
    }
    Window(Late& late, DBTableProxy& table) : late(late), table(table) {}
    Late& late;
    DBTableProxy& table;
  };
  static Late late;
  RCNetworkStack::Get().SetCallRules(&late);
  UniversalPath const path = remote->GetUniversalPath();
  int call = 0;
  do {
    SCOPED_TRACE(++call);
    ASSERT_EQ(guest.CloseFileUser(remote), 0);
    ASSERT_EQ(guest.OpenFileUser(remote, path), 0);
    Window window(late, remote->GetTableProxy(goods));
    late.isAsked = late.isDone = false;
    late.calls = call;
    std::thread showing([&] {
      Thread::CurrentThread()->SetTaskHandler(&window);
      EXPECT_TRUE(DBRecordCursor(*remote, goods).GetNext());
      Thread::CurrentThread()->SetTaskHandler(nullptr);
      late.isDone = true;
    });
    if (!WaitFor([&] { return late.isDone.load(); })) {
      ADD_FAILURE() << "it waits for itself";
      std::_Exit(1);
    }
    showing.join();
  } while (late.isAsked);
  EXPECT_GT(call, 1);
}

// For the host, who reads them later, their rows have other numbers.
TEST_F(ExternalTablesOfGuestsTest, AreRelatedWhereTheyAreUsed) {
  HBSerialKey<5> const wishes = MakeOwn(*remote, u"wishes", {{u"thing", kDataNumber}});
  Relate(*remote, wishes, u"thing", goods, u"id");

  AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
  DBSession session(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(session.OpenFileUser(hers, remote->GetUniversalPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*hers, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
  server.Run("INSERT INTO shop.goods VALUES (0, 'first')");
  DBTransaction changes;
  DBRecordCursor wish(*hers, wishes);
  ASSERT_EQ(wish.Create(changes), 0);
  for (char16_t const* const wanted : {u"2000", u"7", u"3000"}) {
    ASSERT_EQ(Put(changes, wish, u"thing", wanted), 0);
    ASSERT_EQ(changes.Commit(), 0);
    DBRecordCursor related(DBRelatedSet::Create(wish, goods));
    ASSERT_TRUE(related.GetNext());
    EXPECT_EQ(Get(related, u"name"), "thing " + unistring(wanted).ToUTF8());
    EXPECT_FALSE(related.GetNext());
  }
}

// The file knows by which name the database knows each account, and guests are not told.
TEST_F(ExternalTablesOfGuestsTest, AreReadInTheNameOfTheAccount) {
  AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
  DBFileReference shop(*remote, reference);
  ASSERT_EQ(shop.Open(), 0);
  bool isInvalid = false;
  ASSERT_EQ(shop.SetOdbcAuthProperties({u"If ( Get ( AccountName ) = \"Ann\" ; \"anna\" ; \"root\" )",
                                        u"If ( Get ( AccountName ) = \"Ann\" ; \"secret\" ; \"\" )",
                                        {}},
                                       isInvalid),
            0);
  ASSERT_EQ(shop.Commit(), 0);
  auto const countAnnas = [&] {
    return server.Ask("SELECT COUNT(*) FROM information_schema.processlist WHERE user = 'anna'");
  };
  DBAuthenticationInfo const ann(u"Ann", u"rose");
  for (UniversalPath const& place : {file->GetUniversalPath(), remote->GetUniversalPath()}) {
    SCOPED_TRACE(place.GetUserEntryFormat().ToUTF8());
    for (bool const comesLater : {false, true}) {
      DBSession hers;
      std::shared_ptr<DBFileUser> open;
      ASSERT_EQ(
          hers.OpenFileUser(open, place, nullptr, comesLater ? DBAuthenticationInfo(u"Admin", u"") : ann), 0);
      EXPECT_EQ(Get(DBRecordCursor(*open, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
      EXPECT_EQ(countAnnas(), comesLater ? "0" : "1");
      ASSERT_EQ(comesLater ? open->Relogin(ann, false, 1) : DBError(), 0);
      EXPECT_EQ(Get(DBRecordCursor(*open, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
      EXPECT_EQ(countAnnas(), "1");
    }
  }
}

// Several references may lead to one database, with other accounts.
TEST_F(ExternalTablesOfGuestsTest, AreReadAsTheirReferenceSays) {
  DBFileReference second(file->GetFileRefCatalog(), KUnknown);
  ASSERT_EQ(second.Create(), 0);
  ASSERT_EQ(second.SetName(u"Anna's"), 0);
  second.SetDsn(u"shop");
  bool isInvalid = false;
  ASSERT_EQ(second.SetOdbcAuthProperties({u"\"anna\"", u"\"secret\"", {}}, isInvalid), 0);
  ASSERT_EQ(second.Commit(), 0);
  guest.ProcessNotifications();
  ASSERT_EQ(remote->GetForeignDataSource(second.GetKey(), true)->Connect(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM information_schema.processlist WHERE user = 'anna'"), "1");

  // Into others, of which the file knows nothing, the host lets nobody as itself.
  QNODBC::AddDataSource("payroll", std::string("Driver=") + kAnswersMySQL);
  AddAccount(*file, u"Ann", u"rose", DBPrivileges::KReadOnly());
  DBSession session(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(session.OpenFileUser(hers, remote->GetUniversalPath()), 0);
  for (char16_t const* const source : {u"payroll", u"DSN=payroll", u"DSN=shop;UID="}) {
    auto* const refused = new ODBCConnection;
    bool const isString = unistring(source).starts_with(u"DSN");
    EXPECT_EQ(refused->Connect(hers.get(), source, {}, isString, true), 212) << unistring(source).ToUTF8();
    ODBCConnection::DeleteODBCConnection(refused);
  }
  // Nor by the name of the account that runs it, which databases of its machine may know without a password. A driver takes a zero or
  // half a letter for no name, and then that one.
  unistring const own = unistring::FromUTF8(::getpwuid(::geteuid())->pw_name);
  for (unistring const& name : {own, unistring(1, u'\0'), unistring(1, char16_t{0xD800})}) {
    for (bool const isString : {false, true}) {
      auto* const refused = new ODBCConnection;
      EXPECT_EQ(
          refused->Connect(hers.get(), isString ? unistring(u"DSN=shop;UID=" + name) : unistring(u"shop"),
                           {name, u""}, isString, true),
          212);
      ODBCConnection::DeleteODBCConnection(refused);
    }
  }
}

// Another window of the process has brought the host back. This one's user types his new password, and looks there meanwhile.
TEST_F(ExternalTablesOfGuestsTest, AreFoundWhileTheirHostComesBack) {
  struct Looking : DBSession {
    DBError Authenticate(DBError const& previous, LoginFlags, UniversalPath const&,
                         DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>&,
                         DBHostIdentity const&) override {
      if (!look) return previous;
      look();
      credentials = DBAuthenticationInfo(u"Ann", u"lily");
      return 0;
    }
    std::function<void()> look;
  } his;
  AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
  std::shared_ptr<DBFileUser> window;
  ASSERT_EQ(his.OpenFileUser(window, remote->GetUniversalPath(), nullptr, {u"Ann", u"rose"}), 0);
  DBUserAccount ann(*file, u"Ann");
  ASSERT_EQ(ann.Open(), 0);
  ASSERT_EQ(ann.SetPassword(u"lily", false), 0);
  ASSERT_EQ(ann.Commit(), 0);
  remote->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_TRUE(WaitFor([&] { return remote->GetHost()->TakeNews(), !remote->HasFile(); }));
  ASSERT_EQ(guest.ReconnectFile(*remote), 0);
  bool hasLooked = false;
  his.look = [&] {
    hasLooked = true;
    EXPECT_FALSE(window->HasFile());
    window->GetTableProxy(goods);
  };
  ASSERT_EQ(his.ReconnectFile(*window), 0);
  EXPECT_TRUE(hasLooked);
  EXPECT_EQ(DBRecordSet::Create(*window, goods)->GetRowCount(), 3000);
}

// The host is lost again when the table is looked at once more. Its rows are still those that she has changed.
TEST_F(ExternalTablesOfGuestsTest, KeepTheirRowsWhenTheHostIsLostTwice) {
  int number = 0;
  for (long part = 0; part < 16; ++part) {
    SCOPED_TRACE(part);
    BadNetwork way(RCNetworkStack::GetListeningPort());
    RCNetAddress around(u"127.0.0.1");
    around.SetPort(static_cast<std::uint16_t>(way.GetPort()));
    UniversalPath path;
    MakePathFromNetAddress(path, around, file->GetMainFile()->GetPath().GetName());
    Session session;
    std::shared_ptr<DBFileUser> hers;
    ASSERT_EQ(session.OpenFileUser(hers, path), 0);
    DBTransaction changes;
    DBRecordCursor thing(*hers, goods, HBSerialKey<9>(7));
    std::string const name = "changed " + std::to_string(++number);
    ASSERT_EQ(Put(changes, thing, u"name", unistring::FromUTF8(name)), 0);
    auto const lose = [&] {
      way.last = 0;
      hers->GetMainFile()->GetConnection()->Disconnect();
      way.Cut();
      ASSERT_TRUE(WaitFor([&] { return hers->GetHost()->TakeNews(), !hers->HasFile(); }));
      ASSERT_EQ(session.ReconnectFile(*hers), 0);
    };
    ASSERT_NO_FATAL_FAILURE(lose());
    ASSERT_EQ(changes.RelockRecords(), 0);
    way.last = way.bytes + 200 + part * 100;
    if (changes.Commit() != 0) {
      ASSERT_NO_FATAL_FAILURE(lose());
      EXPECT_EQ(changes.RelockRecords(), 0);
      EXPECT_EQ(changes.Commit(), 0);
    }
    EXPECT_EQ(server.Ask("SELECT name FROM shop.goods WHERE id = 7"), name);
    changes.Abort();
    way.last = 1;
  }
}

// What the host has stored is done by then. The rest isn't lost.
TEST_F(ExternalTablesOfGuestsTest, StayHeldWhileTheirDatabaseRefuses) {
  HBSerialKey<5> const wishes = MakeOwn(*remote, u"wishes", {{u"thing", kDataNumber}});
  DBTransaction changes;
  DBRecordCursor wish(*remote, wishes);
  ASSERT_EQ(wish.Create(changes), 0);
  EXPECT_EQ(Put(changes, wish, u"thing", u"7"), 0);
  DBRecordCursor thing(*remote, goods, HBSerialKey<9>(7));
  EXPECT_EQ(Put(changes, thing, u"name", u"wished"), 0);
  // Statements go on there, and commits wait in vain.
  server.Run("SET GLOBAL lock_wait_timeout = 1");
  auto* const backup = new ODBCConnection;
  EXPECT_EQ(Connect(*backup, u"shop", false), 0);
  EXPECT_EQ(QNODBC::ODBCQuery(*backup).ExecuteDirect(u"BACKUP STAGE START"), 0);
  EXPECT_EQ(QNODBC::ODBCQuery(*backup).ExecuteDirect(u"BACKUP STAGE BLOCK_COMMIT"), 0);
  EXPECT_EQ(changes.Commit(), kErrorExternalDatabase);
  EXPECT_EQ(changes.GetRowCount(), 1);
  EXPECT_EQ(Get(thing, u"name"), "wished");
  ODBCConnection::DeleteODBCConnection(backup);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT name FROM goods WHERE id = 7"), "wished");
  EXPECT_EQ(DBRecordSet::Create(*remote, wishes)->GetRowCount(), 1);
  server.Run("SET GLOBAL lock_wait_timeout = 86400");
}

// The file lends its credentials to everybody who has it open. His own process may ask with any statement.
TEST_F(ExternalTablesOfGuestsTest, ChangeForThoseWhoMayChangeThem) {
  AddAccount(*file, u"Eve", u"pear", DBPrivileges::KReadOnly());
  DBSession session(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(session.OpenFileUser(hers, remote->GetUniversalPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*hers, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
  for (auto const& [by, result] : {std::pair(hers, 201), {remote, 0}}) {
    auto* const connection = new ODBCConnection;
    ASSERT_EQ(connection->Connect(by.get(), u"shop", {}, false, true), 0);
    QNODBC::ODBCQuery query(*connection);
    EXPECT_EQ(query.ExecuteDirect(u"SELECT name FROM goods"), 0);
    EXPECT_EQ(query.ExecuteDirect(u"DELETE FROM goods WHERE id = 7"), result);
    EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM shop.goods WHERE id = 7"), result == 0 ? "0" : "1");
    ODBCConnection::DeleteODBCConnection(connection);
  }
  auto* const left = new ODBCConnection;
  ASSERT_EQ(left->Connect(hers.get(), u"shop", {}, false, true), 0);
  EXPECT_EQ(session.CloseFileUser(hers), 0);
  EXPECT_NE(QNODBC::ODBCQuery(*left).ExecuteDirect(u"SELECT name FROM goods"), 0) << "after the logout";
  ODBCConnection::DeleteODBCConnection(left);
}

// A driver sends those of its own machine, also to the database of somebody who has no right to anything here.
TEST_F(ExternalTablesOfGuestsTest, ReadNoFilesOfTheHost) {
  TestFolder const folder;
  std::string const path = folder.GetPath() + "/secret";
  std::ofstream(path) << "rosebud\n";
  server.Run("CREATE TABLE shop.taken(line TEXT)");
  auto* const connection = new ODBCConnection;
  EXPECT_EQ(Connect(*connection, u"shop", false), 0);
  EXPECT_EQ(QNODBC::ODBCQuery(*connection)
                .ExecuteDirect(unistring(u"LOAD DATA LOCAL INFILE '" + unistring::FromUTF8(path) +
                                         u"' INTO TABLE taken")),
            kErrorAccessDenied);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM taken"), "0");
  ODBCConnection::DeleteODBCConnection(connection);

  // Where a database is a file, its driver asks nobody who he is.
  QNODBC::AddDataSource("ledger", std::string("Driver=") + kScriptedDriver);
  ScriptedSystem ledger(u"ledger", u"SQLite", u"3");
  ledger.numbers[SQL_FILE_USAGE] = SQL_FILE_CATALOG;
  AddAccount(*file, u"Eve", u"pear", DBPrivileges::KDataEntry());
  DBSession session(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(session.OpenFileUser(hers, remote->GetUniversalPath()), 0);
  for (auto const& [by, result] : {std::pair(hers, 212), {remote, 0}}) {
    auto* const opened = new ODBCConnection;
    EXPECT_EQ(opened->Connect(by.get(), u"ledger", {u"anybody", u""}, false, true), result);
    ODBCConnection::DeleteODBCConnection(opened);
  }
}

// Several references may lead to one database, and somebody may change the tables of one of them.
TEST_F(ExternalTablesOfGuestsTest, ChangeByEachReference) {
  server.Run("CREATE TABLE shop.wares(id INT PRIMARY KEY)");
  DBFileReference second(file->GetFileRefCatalog(), KUnknown);
  ASSERT_EQ(second.Create(), 0);
  ASSERT_EQ(second.SetName(u"Again"), 0);
  second.SetDsn(u"shop");
  bool isInvalid = false;
  ASSERT_EQ(second.SetOdbcAuthProperties({u"\"root\"", u"\"\"", {}}, isInvalid), 0);
  ASSERT_EQ(second.Commit(), 0);
  reference = second.GetKey();
  HBSerialKey<5> const wares = Import(u"wares");
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Wares"), 0);
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kCreate, DBAccess::kAllRows);
  set.SetTableAccess(wares, access);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Max", u"pear", set.GetKey());
  LetGuestsIn(*file);
  DBSession session(DBAuthenticationInfo(u"Max", u"pear"));
  std::shared_ptr<DBFileUser> his;
  ASSERT_EQ(session.OpenFileUser(his, remote->GetUniversalPath()), 0);
  auto* const connection = new ODBCConnection;
  ASSERT_EQ(connection->Connect(his.get(), u"shop", {}, false, true), 0);
  EXPECT_EQ(QNODBC::ODBCQuery(*connection).ExecuteDirect(u"INSERT INTO wares VALUES (1)"), 0);
  ODBCConnection::DeleteODBCConnection(connection);
}

// A host judges his own records as he has them. Of these he has none.
TEST_F(ExternalTablesOfGuestsTest, GoOnceAChangeAllowsIt) {
  HBSerialKey<5> const table = file->GetTableProxy(goods).GetTableKey();
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  for (DBAccess::Selector const right : {DBAccess::kView, DBAccess::kEdit})
    access.SetRowAccessLevel(right, DBAccess::kAllRows);
  access.SetRowAccessLevel(DBAccess::kDelete, DBAccess::kLimitedRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(table, access);
  ASSERT_EQ(set.SetCalculation(table, DBAccess::kDelete, goods, Text(u"name = \"gone\""), Locale()), 0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Max", u"pear", set.GetKey());
  LetGuestsIn(*file);
  DBSession session(DBAuthenticationInfo(u"Max", u"pear"));
  std::shared_ptr<DBFileUser> his;
  ASSERT_EQ(session.OpenFileUser(his, remote->GetUniversalPath()), 0);
  DBTransaction changes;
  DBRecordCursor thing(*his, goods, HBSerialKey<9>(7));
  EXPECT_EQ(thing.Delete(changes), 200);
  EXPECT_EQ(Put(changes, thing, u"name", u"gone"), 0);
  EXPECT_EQ(thing.Delete(changes), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM shop.goods WHERE id = 7"), "0");
}

// The host gives them other numbers.
TEST_F(ExternalTablesOfGuestsTest, TakeNobodyElsesRecordsWithThem) {
  HBSerialKey<5> const notes = MakeOwn(*file, u"notes", {{u"thing", kDataNumber}});
  Relate(*file, notes, u"thing", goods, u"id");
  DBTransaction changes;
  for (char16_t const* const thing : {u"1", u"2", u"734", u"735"}) {
    DBRecordCursor note(*file, notes);
    ASSERT_EQ(note.Create(changes), 0);
    ASSERT_EQ(Put(changes, note, u"thing", thing), 0);
  }
  ASSERT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, goods, HBSerialKey<9>(2)), u"name"), "thing 2");
  DBPrivileges set(*file, KUnknown);
  LimitRecords(set, file->GetTableProxy(notes).GetTableKey(), {DBAccess::kEdit, DBAccess::kDelete},
               DBAccess::kView, u"thing > 700");
  HBSerialKey<5> const things = file->GetTableProxy(goods).GetTableKey();
  set.SetTableAccess(things, set.GetTableAccess(file->GetTableProxy(notes).GetTableKey()));
  ASSERT_EQ(
      set.SetCalculation(things, DBAccess::kView, goods, Text(unistring(u"id = 734 or id = 735")), Locale()),
      0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Max", u"pear", set.GetKey());
  LetGuestsIn(*file);
  auto const cascade = [&](bool fromGoods) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    bool fromLeft = true;
    ASSERT_TRUE(relation.SetAtFirst(goods, notes, fromLeft));
    ASSERT_EQ(relation.Open(), 0);
    relation.SetOption(DBRelation::kCascadeDeletes, fromLeft, fromGoods);
    relation.SetOption(DBRelation::kCascadeDeletes, !fromLeft, !fromGoods);
    ASSERT_EQ(relation.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  };
  for (bool const fromGoods : {true, false}) {
    ASSERT_NO_FATAL_FAILURE(cascade(fromGoods));
    Session session;
    std::shared_ptr<DBFileUser> his;
    ASSERT_EQ(session.OpenFileUser(his, remote->GetUniversalPath(), nullptr, {u"Max", u"pear"}), 0);
    if (!fromGoods) {
      EXPECT_EQ(Get(DBRecordCursor(*his, goods, HBSerialKey<9>(1)), u"id"), "#200");
    }
    DBRecordCursor note(*his, notes, HBSerialKey<9>(fromGoods ? 4 : 3));
    DBRecordCursor thing(DBRelatedSet::Create(note, goods));
    ASSERT_TRUE(thing.GetNext());
    EXPECT_EQ(Get(thing, u"name"), fromGoods ? "thing 735" : "thing 734");
    EXPECT_EQ(thing.GetRowKey().GetValue(), fromGoods ? 1u : 734u);
    EXPECT_EQ((fromGoods ? thing : note).Delete(changes), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
  EXPECT_EQ(GetAll(notes, u"thing"), "1 2 ");
  EXPECT_EQ(server.Ask("SELECT COUNT(*), SUM(id IN (734, 735)) FROM shop.goods"), "2998\t0");
}

TEST_F(ExternalTablesOfGuestsTest, ServeTheirGuestAlone) {
  int const before = CountClients();
  auto* const connection = new ODBCConnection;
  EXPECT_EQ(Connect(*connection, u"shop", false), 0);
  EXPECT_TRUE(connection->IsRemoteConnection());
  EXPECT_EQ(CountClients(), before + 1);

  // Others can guess its number.
  RCConnectionPtr const stranger(new RCConnection(9, CRC()));
  for (std::uint32_t number = 0; number < 20; ++number) {
    QNODBC::RCODBCCommand sent(stranger);
    sent.Push(std::uint16_t{ODBCHostedConnection::kDisconnect});
    sent.Push(number);
    QNODBC::RCODBCCommand come(stranger.get(), 514, sent.GetBuffer(), sent.GetTransactionLength());
    EXPECT_TRUE(come.Perform());
    EXPECT_EQ(come.Pop<std::uint16_t>(), 5);
  }
  EXPECT_EQ(CountClients(), before + 1);
  ODBCConnection::DeleteODBCConnection(connection);
  EXPECT_EQ(CountClients(), before);

  // Drivers load libraries that a connection string names.
  for (char16_t const* const source :
       {u"DSN=shop;PLUGIN_DIR=/tmp", u"DRIVER=/tmp/libdriver.so", u"DSN=shop;INITSTMT=DROP TABLE goods"}) {
    auto* const refused = new ODBCConnection;
    EXPECT_EQ(Connect(*refused, source, true), 212) << unistring(source).ToUTF8();
    ODBCConnection::DeleteODBCConnection(refused);
  }

  // Who goes without a word leaves nothing open.
  auto* const left = new ODBCConnection;
  EXPECT_EQ(Connect(*left, u"shop", false), 0);
  EXPECT_EQ(CountClients(), before + 1);
  EXPECT_EQ(guest.CloseFileUser(remote), 0);
  RCNetworkStack::Get().GetConnectionList().DisconnectAll();
  for (int i = 0; i < 600 && CountClients() > before; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
  EXPECT_EQ(CountClients(), before);
  ODBCConnection::DeleteODBCConnection(left);
}

// A statement as somebody writes it whose process may send anything.
class ForgedStatement final : public RCUploadDownload {
public:
  explicit ForgedStatement(RCConnectionPtr const& host) : RCUploadDownload(host, 23, 1048624, 0, 0) {}
  static std::string Write(std::uint32_t connection, unistring const& statement) {
    HBTempPosition place;
    {
      HBCharOStream stream(place, KBegin);
      QNODBC::ODBCRequest{QNODBC::ODBCRequest::kExecute, {statement}}.Write(connection, stream);
    }
    HBCharIStream stream(place, KBegin);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  int Send(std::string const& bytes) {
    HBTempPosition sent;
    HBTempPosition back;
    HBCharOStream(sent, KBegin).write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    Error const error = Exchange(&sent, &back);
    return error != 0 ? error.GetCode() : mResult;
  }

private:
  void PopResult() override {
    mResult = Pop<std::uint16_t>();
    Pop<unistring>();
  }
  int mResult = 0;
};

// Whose statements they are only the line tells over which they come.
TEST_F(ExternalTablesOfGuestsTest, RunNoForgedStatements) {
  AddAccount(*file, u"Eve", u"pear", DBPrivileges::KReadOnly());
  DBSession session(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> hers;
  RCNetAddress address(u"127.0.0.3");
  address.SetPort(RCNetworkStack::GetListeningPort());
  UniversalPath path;
  MakePathFromNetAddress(path, address, file->GetMainFile()->GetPath().GetName());
  RCNetworkStack::Get().SetNewConnectionPerBind(true);
  ASSERT_EQ(session.OpenFileUser(hers, path), 0);
  RCNetworkStack::Get().SetNewConnectionPerBind(false);
  QNODBC::ODBCDescription ignored;
  std::uint32_t ofOther = 0;
  std::uint32_t own = 0;
  ASSERT_EQ(QNODBC::RCODBCConnect(*remote).Call(u"shop", {u"root", u""}, false, true, ignored, ofOther), 0);
  ASSERT_EQ(QNODBC::RCODBCConnect(*hers).Call(u"shop", {}, false, true, ignored, own), 0);
  RCConnectionPtr const line(hers->GetHost()->GetConnection());
  ASSERT_NE(line.get(), remote->GetHost()->GetConnection());
  unistring const deletes = u"DELETE FROM goods";
  EXPECT_EQ(ForgedStatement(line).Send(ForgedStatement::Write(own, u"SELECT 1")), 0);
  EXPECT_EQ(ForgedStatement(line).Send(ForgedStatement::Write(own, deletes)), kErrorNoWriteAccess);
  for (std::uint32_t const number : {ofOther, 0u, 1u << 31, UINT32_MAX}) {
    EXPECT_EQ(ForgedStatement(line).Send(ForgedStatement::Write(number, deletes)), kErrorNotPossible);
    EXPECT_EQ(QNODBC::RCODBCCommand(line).Call(number, ODBCHostedConnection::kDisconnect), kErrorNotPossible);
  }
  std::string const whole = ForgedStatement::Write(own, deletes);
  for (std::size_t i = 0; i < whole.size(); ++i) {
    std::string changed = whole;
    changed[i] = static_cast<char>(0xFF);
    EXPECT_NE(ForgedStatement(line).Send(whole.substr(0, i)), 0);
    static_cast<void>(ForgedStatement(line).Send(changed));  // a catalog has answers to odd questions, too
  }
  EXPECT_EQ(QNODBC::RCODBCCommand(line).Call(own, 99), 4);
  EXPECT_EQ(session.CloseFileUser(hers), 0);
  EXPECT_NE(ForgedStatement(line).Send(ForgedStatement::Write(own, u"SELECT 1")), 0);
  EXPECT_EQ(server.Ask("SELECT COUNT(*) FROM goods"), "3000");
}

// The file's credentials are for its tables.
TEST_F(ExternalTablesOfGuestsTest, AreNoWayToHiddenOnes) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Strangers"), 0);
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"pear", set.GetKey());
  LetGuestsIn(*file);
  DBSession session(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(session.OpenFileUser(hers, remote->GetUniversalPath()), 0);
  QNODBC::ODBCDescription ignored;
  std::uint32_t number = 0;
  auto const show = [&](bool isSeen) {
    DBAccess access;
    if (isSeen) access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
    EXPECT_EQ(set.Open(), 0);
    set.SetTableAccess(file->GetTableProxy(goods).GetTableKey(), access);
    EXPECT_EQ(set.Commit(), 0);
    session.ProcessNotifications();
  };
  for (bool const isSeen : {false, true}) {
    show(isSeen);
    EXPECT_EQ(QNODBC::RCODBCConnect(*hers).Call(u"shop", {}, false, true, ignored, number) == 0, isSeen);
  }
  RCConnectionPtr const line(hers->GetHost()->GetConnection());
  std::string const reads = ForgedStatement::Write(number, u"SELECT 1");
  EXPECT_EQ(ForgedStatement(line).Send(reads), 0);
  show(false);
  EXPECT_EQ(ForgedStatement(line).Send(reads), kErrorAccessDenied);
  for (auto const& atHost : file->GetMainFile()->GetFileUsers()) {  // beside a script that may do more
    if (atHost->GetGuest()) atHost->SetPrivileges(atHost->GetUserAccountKey(), true);
  }
  EXPECT_EQ(ForgedStatement(line).Send(reads), kErrorAccessDenied);
}

// A page of a large table takes no longer than that of a small one.
TEST_F(ExternalTablesOfGuestsTest, SendTheirHostNoMoreThanTheirGuestWants) {
  auto* const connection = new ODBCConnection;
  ASSERT_EQ(Connect(*connection, u"shop", false), 0);
  auto const countSent = [&] {
    return std::stoi(server.Ask(
        "SELECT variable_value FROM information_schema.global_status WHERE variable_name = 'ROWS_SENT'"));
  };
  int const before = countSent();
  {
    QNODBC::ODBCQuery query(*connection);
    EXPECT_EQ(query.ExecuteDirect(u"SELECT * FROM goods", 10), 0);
    int rows = 0;
    while (query.NextRow()) ++rows;
    EXPECT_EQ(rows, 10);
  }
  EXPECT_LT(countSent() - before, 100);
  ODBCConnection::DeleteODBCConnection(connection);
}

TEST_F(ExternalTablesOfGuestsTest, LeaveRoomAtTheHost) {
  QNODBC::ODBCDescription ignored;
  std::uint32_t last = 0;
  auto const connect = [&] {
    return QNODBC::RCODBCConnect(*remote).Call(u"shop", {u"root", u""}, false, true, ignored, last).GetCode();
  };
  for (int i = 0; i < 97; ++i) ASSERT_EQ(connect(), 0) << i;
  std::uint32_t const first = last;
  std::atomic<int> added{0};
  std::vector<std::thread> together;
  for (int i = 0; i < 10; ++i) {
    together.emplace_back([&] {
      QNODBC::ODBCDescription description;
      std::uint32_t number = 0;
      QNODBC::RCODBCConnect call(*remote);
      added += call.Call(u"shop", {u"root", u""}, false, true, description, number) == 0;
    });
  }
  for (std::thread& each : together) each.join();
  EXPECT_EQ(added, 3);
  EXPECT_NE(connect(), 0);
  RCConnectionPtr const line(remote->GetHost()->GetConnection());
  EXPECT_EQ(QNODBC::RCODBCCommand(line).Call(first, ODBCHostedConnection::kDisconnect), 0);
  EXPECT_EQ(connect(), 0);

  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  DBSession::SetMinDiskSpaceForWrites(std::uint64_t{1} << 62);
  int const result = ForgedStatement(line).Send(ForgedStatement::Write(last, u"SELECT * FROM goods"));
  DBSession::SetMinDiskSpaceForWrites(usual);
  EXPECT_EQ(result, kErrorDiskFull);
}

TEST_F(ExternalTablesOfGuestsTest, KeepNoHostFromItsEnd) {
  auto* const connection = new ODBCConnection;
  ASSERT_EQ(Connect(*connection, u"shop", false), 0);
  std::thread asking(
      [&] { EXPECT_NE(QNODBC::ODBCQuery(*connection).ExecuteDirect(u"SELECT SLEEP(3600)"), 0); });
  std::string running;
  EXPECT_TRUE(WaitFor([&] {
    running = server.Ask("SELECT id FROM information_schema.processlist WHERE info = 'SELECT SLEEP(3600)'");
    return !running.empty();
  }));
  std::atomic<bool> hasEnded = false;
  std::thread ending([&] {
    EXPECT_EQ(RCNetworkStack::Get().Uninitialize(), 0);
    hasEnded = true;
  });
  EXPECT_TRUE(WaitFor([&] { return hasEnded.load(); }));
  server.Run("KILL QUERY " + running);
  ending.join();
  asking.join();
  ODBCConnection::DeleteODBCConnection(connection);
}

// The settings of a data source may have the password of an account, which is the host's.
TEST_F(ExternalTablesOfGuestsTest, LendNoPasswordsOfTheHost) {
  QNODBC::AddDataSource("payroll", std::string("Driver=") + kAnswersMySQL + "\nDATABASE=shop\nSOCKET=" +
                                       server.Ask("SELECT @@socket") + "\nUID=anna\nPWD=secret");
  AddAccount(*file, u"Eve", u"pear", DBPrivileges::KReadOnly());
  DBSession session(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(session.OpenFileUser(hers, remote->GetUniversalPath()), 0);
  struct {
    char16_t const* source;
    char16_t const* password;
    int result;
  } const kCases[] = {{u"payroll", u"secret", 0},
                      {u"payroll", u"", 212},
                      {u"payroll", u"\xD800", 212},
                      {u"DSN=payroll;UID=anna;PWD=secret", u"", 0},
                      {u"DSN=payroll;UID=anna;PWD=", u"", 212},
                      {u"DSN=payroll;UID=anna", u"", 212}};
  for (auto const& test : kCases) {
    bool const isString = unistring(test.source).starts_with(u"DSN");
    auto* const connection = new ODBCConnection;
    EXPECT_EQ(connection->Connect(hers.get(), test.source, {u"anna", test.password}, isString, true),
              test.result)
        << unistring(test.source).ToUTF8() << " with " << unistring(test.password).ToUTF8();
    ODBCConnection::DeleteODBCConnection(connection);
  }
}

TEST_F(ExternalTablesOfGuestsTest, AreThereAgainForWhoIsBack) {
  DBRecordCursor thing(*remote, goods, HBSerialKey<9>(7));
  EXPECT_EQ(Get(thing, u"name"), "thing 7");
  DBTransaction changes;
  EXPECT_EQ(Put(changes, thing, u"name", u"held"), 0);
  DBTransaction each;
  DBRecordCursor other(*remote, goods, HBSerialKey<9>(8));
  EXPECT_EQ(Put(each, other, u"name", u"alone"), 0);
  RCNetworkStack::Get().GetConnectionList().DisconnectAll();
  EXPECT_EQ(changes.Commit(), 20603);
  EXPECT_EQ(each.Commit(nullptr, true, true), 20603);
  EXPECT_EQ(Get(DBRecordCursor(*remote, goods, HBSerialKey<9>(2000)), u"name"), "#20603");
  ASSERT_EQ(guest.ReconnectFile(*remote), 0);
  EXPECT_EQ(Get(DBRecordCursor(*remote, goods, HBSerialKey<9>(2000)), u"name"), "thing 2000");
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(server.Ask("SELECT name FROM goods WHERE id = 7"), "held");
}

// Others of his process are still there, and so is the line to the host.
TEST_F(ExternalTablesOfGuestsTest, AreThereAgainForWhoWasPutOutAlone) {
  EXPECT_EQ(Get(DBRecordCursor(*remote, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
  DBFile const& copy = *remote->GetMainFile();
  RCLogout::Call(RCConnectionPtr(copy.GetConnection()), remote->GetSessionID(), copy.GetRemoteSerialNumber());
  EXPECT_NE(Get(DBRecordCursor(*remote, goods, HBSerialKey<9>(2000)), u"name"), "thing 2000");
  ASSERT_EQ(guest.ReconnectFile(*remote), 0);
  EXPECT_EQ(Get(DBRecordCursor(*remote, goods, HBSerialKey<9>(2000)), u"name"), "thing 2000");
}

// A part of what an application wanted to commit as one went with its host's connection.
TEST_F(ExternalTablesOfGuestsTest, CommitNothingInPart) {
  auto* const connection = new ODBCConnection;
  ASSERT_EQ(Connect(*connection, u"shop", false), 0);
  ASSERT_EQ(connection->SetAutoCommitMode(0), 0);
  auto const add = [&](unistring const& row) {
    return QNODBC::ODBCQuery(*connection).ExecuteDirect(u"INSERT INTO goods VALUES(" + row + u", 'new')");
  };
  auto const loginAgain = [&] {
    DBFile const& copy = *remote->GetMainFile();
    RCLogout::Call(RCConnectionPtr(copy.GetConnection()), remote->GetSessionID(),
                   copy.GetRemoteSerialNumber());
    static_cast<void>(Get(DBRecordCursor(*remote, goods, HBSerialKey<9>(2000)), u"name"));
    ASSERT_EQ(guest.ReconnectFile(*remote), 0);
  };
  EXPECT_EQ(add(u"4001"), 0);
  ASSERT_NO_FATAL_FAILURE(loginAgain());
  EXPECT_EQ(add(u"4002"), 20603);
  EXPECT_EQ(connection->Commit(0), 20603);
  EXPECT_EQ(connection->SetAutoCommitMode(1), 0);
  EXPECT_EQ(add(u"4003"), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id) FROM goods WHERE id > 4000"), "4003");

  // Once he has heard of it, the next transaction is like any other.
  ASSERT_EQ(connection->SetAutoCommitMode(0), 0);
  for (short const end : {0, 1}) {
    EXPECT_EQ(add(u"4004"), 0);
    ASSERT_NO_FATAL_FAILURE(loginAgain());
    EXPECT_EQ(add(u"4005"), 20603);
    EXPECT_EQ(connection->Commit(end), 20603);
  }
  EXPECT_EQ(add(u"4006"), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id) FROM goods WHERE id > 4000"), "4003");
  EXPECT_EQ(connection->Commit(0), 0);
  EXPECT_EQ(server.Ask("SELECT GROUP_CONCAT(id) FROM goods WHERE id > 4000"), "4003,4006");
  ODBCConnection::DeleteODBCConnection(connection);
}

// Who connects is the first to notice that it is lost.
TEST_F(ExternalTablesOfGuestsTest, AreThereOnceTheirHostIs) {
  std::optional<BadNetwork> way(std::in_place, RCNetworkStack::GetListeningPort());
  int const port = way->GetPort();
  RCNetAddress around(u"127.0.0.1");
  around.SetPort(static_cast<std::uint16_t>(port));
  UniversalPath path;
  MakePathFromNetAddress(path, around, file->GetMainFile()->GetPath().GetName());
  Session other;
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(other.OpenFileUser(hers, path), 0);
  DBDataSource& source = *hers->GetForeignDataSource(reference, true);
  ASSERT_TRUE(DBFileReference(*hers, reference).IsOdbcReference());
  way.reset();
  EXPECT_TRUE(hers->HasFile());
  EXPECT_EQ(source.Connect(), 20603);
  way.emplace(RCNetworkStack::GetListeningPort(), "127.0.0.1", port);
  ASSERT_EQ(other.ReconnectFile(*hers), 0);
  EXPECT_EQ(Get(DBRecordCursor(*hers, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
}

TEST_F(ExternalTablesOfGuestsTest, AreThereForWhoLogsInAfterSomebodyElse) {
  AddAccount(*file, u"Ann", u"rose", DBPrivileges::KDataEntry());
  SetReference(u"\"anna\"", u"If ( Get ( AccountName ) = \"Ann\" ; \"secret\" ; \"wrong\" )");
  for (UniversalPath const& place : {file->GetUniversalPath(), remote->GetUniversalPath()}) {
    SCOPED_TRACE(place.GetUserEntryFormat().ToUTF8());
    DBSession next;
    std::shared_ptr<DBFileUser> open;
    ASSERT_EQ(next.OpenFileUser(open, place, nullptr, {u"Admin", u""}), 0);
    EXPECT_EQ(Get(DBRecordCursor(*open, goods, HBSerialKey<9>(7)), u"name"), "#117");
    ASSERT_EQ(open->Relogin({u"Ann", u"rose"}, false, 1), 0);
    EXPECT_EQ(Get(DBRecordCursor(*open, goods, HBSerialKey<9>(7)), u"name"), "thing 7");
  }
}

// What somebody enters may have to be a value of a table that he doesn't see, or leads there. The host looks, and lends him nothing.
TEST_F(ExternalTablesOfGuestsTest, TakeEntriesOfWhoSeesNoneOfThem) {
  HBSerialKey<5> const wishes =
      MakeOwn(*file, u"wishes", {{u"thing", kDataNumber}, {u"name", kDataText}, {u"again", kDataText}});
  HBSerialKey<5> const base = file->GetTableProxy(wishes).GetTableKey();
  Relate(*file, wishes, u"thing", goods, u"id");
  auto const fieldOf = [&](HBSerialKey<5> const& table, char16_t const* name) {
    return HBSerialKey<5>(file->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name));
  };
  for (char16_t const* const name : {u"name", u"again"}) {
    DBValueList names(*file, KUnknown);
    ASSERT_EQ(names.Create(), 0);
    ASSERT_EQ(names.SetName(name), 0);
    names.SetType(DBValueList::kFieldValues);
    names.SetPrimaryFieldSpec({goods, fieldOf(goods, u"name")});
    if (name[0] == u'a') {
      names.SetSecondaryFieldSpec({goods, fieldOf(goods, u"id")});
      names.SetOptions(DBValueList::kSortBySecondary);
    }
    ASSERT_EQ(names.Commit(), 0);
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(base);
    ASSERT_EQ(fields.Open(), 0);
    DBField field(fields, fieldOf(wishes, name));
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(DBField::kLookup);
    field.SetLookupDef({.source = {goods, fieldOf(goods, u"name")}, .context = wishes});
    field.SetValidationOptions(DBField::kMemberOfValueList);
    field.SetValidValueListKey(HBSerialKey<5>(names.GetKey()));
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  DBPrivileges set(*file, KUnknown);
  AllowRecords(set, base, {DBAccess::kView, DBAccess::kEdit, DBAccess::kCreate});
  ASSERT_EQ(set.Commit(), 0);
  AddAccount(*file, u"Eve", u"pear", set.GetKey());
  LetGuestsIn(*file);
  Session eve;
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(eve.OpenFileUser(hers, remote->GetUniversalPath(), nullptr, {u"Eve", u"pear"}), 0);
  QNODBC::ODBCDescription ignored;
  std::uint32_t number = 0;
  EXPECT_NE(QNODBC::RCODBCConnect(*hers).Call(u"shop", {}, false, true, ignored, number), 0);
  DBTransaction changes;
  DBRecordCursor wish(*hers, wishes);
  ASSERT_EQ(wish.Create(changes), 0);
  EXPECT_EQ(Put(changes, wish, u"thing", u"7"), 0);
  EXPECT_EQ(Get(wish, u"name"), "");
  for (char16_t const* const name : {u"name", u"again"}) {
    EXPECT_EQ(Put(changes, wish, name, u"thing 9"), 0);
    EXPECT_EQ(Put(changes, wish, name, u"nothing"), 506);
  }
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(eve.asked, "");
  EXPECT_TRUE(eve.failures.empty());
}

}  // namespace
}  // namespace Velmar
