/*
 * Tests a transaction whose records lie in six places: two hosts reached through the network, two
 * scripted databases and two files of this process. The session others shares the files of the
 * hosts, and session opens them again as a guest. A Meddler stands between each guest's file and
 * its host, so that a test can refuse a commit or do something just before or after it. Most tests
 * fill a transaction, let a commit fail, compare Count and the rows left with what is expected,
 * and commit again.
 */
#include <array>
#include <atomic>
#include <functional>
#include <future>
#include <thread>

#include "../extsources/ExternalTables.h"
#include "../files/Accounts.h"
#include "../records/TempTable.h"
#include "../support/Places.h"
#include "../support/WaitFor.h"
#include "Desk.h"
#include "HBSupplier.h"
#include "NetHostSession.h"
#include "RCNetworkStack.h"
#include "ScriptedSystem.h"
#include "support/Task.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/records/CommitParts.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/Hosts.h"

namespace Velmar {
namespace {

// Stands between a file and its host, so that something happens just when he is to store his part of a commit.
class Meddler final : public DBHost {
public:
  // The host is fetched in the initializer list, before the body puts this object in its place.
  // The other way round it would forward to itself.
  explicit Meddler(DBFile& file) : mFile(file), mHost(*file.GetHost()) { (file.*Access::kSetHost)(this); }
  // Gives the file its own host back, so the file must still exist here.
  ~Meddler() { (mFile.*Access::kSetHost)(&mHost); }
  Meddler(Meddler const&) = delete;
  Meddler& operator=(Meddler const&) = delete;

  std::function<void()> before = [] {};
  std::function<void()> after = [] {};
  std::function<void()> asked = [] {};  // whether there is news
  DBError refusal;                      // in place of a commit
  DBError hasNoNumbers;                 // why
  bool isFormer = true;                 // a release that takes each file for itself

  // Calls before, then the host unless refusal is set, then after. The callback after runs for a
  // refused commit too, so a test that counts there counts attempts, not successes.
  DBError Commit(DBFileUser const& fileUser, std::uint32_t transaction, HBPosition const& records,
                 HBPosition const& held, bool checksAll) override {
    // This answer comes before any callback runs, so a former host's callbacks see no commit that
    // brings parts of other files along.
    if (isFormer && HBPosition(held).NodeExists(GetPathOfParts())) return kErrorNotPossible;
    before();
    // The refusal is read only now, so before may still set or clear it for the very commit that
    // it precedes.
    DBError const error =
        refusal != 0 ? refusal : mHost.Commit(fileUser, transaction, records, held, checksAll);
    after();
    // A loss during the commit or in after wins over the host's answer. So the guest hears of a
    // lost line even when the host has stored his part, and cannot tell from the error whether he
    // has.
    return mFile.GetLossReason() != 0 ? mFile.GetLossReason() : error;
  }

  RCConnection* GetConnection() const noexcept override { return mHost.GetConnection(); }
  std::int32_t GetFileId() const noexcept override { return mHost.GetFileId(); }
  // Must agree with the check in Commit, which turns down combined parts as long as isFormer is
  // set.
  bool StoresFilesTogether() const noexcept override { return !isFormer; }
  DBHostIdentity GetIdentity() const override { return mHost.GetIdentity(); }
  DBError Login(DBFileUser& fileUser, DBAuthenticationInfo& credentials, unistring const* newPassword,
                HBAbstractKey& account) override {
    return mHost.Login(fileUser, credentials, newPassword, account);
  }
  DBError CheckLogin(DBFileUser& fileUser, DBAuthenticationInfo const& credentials,
                     HBAbstractKey& account) override {
    return mHost.CheckLogin(fileUser, credentials, account);
  }
  void Logout(DBFileUser const& fileUser) override { mHost.Logout(fileUser); }
  DBError Reconnect(DBSession& session, unistring const& standby) override {
    return mHost.Reconnect(session, standby);
  }
  void NoteChanged(HBSerialKey<5> const& table, HBSerialKey<9> const& row) override {
    mHost.NoteChanged(table, row);
  }
  DBError ReserveRows(DBFileUser const& fileUser, std::uint32_t transaction, HBSerialKey<5> const& table,
                      std::uint32_t count, HBSerialKey<9>& first) override {
    return mHost.ReserveRows(fileUser, transaction, table, count, first);
  }
  DBError Run(DBFileUser const& fileUser, HBPosition& program) override {
    return mHost.Run(fileUser, program);
  }
  DBError NextSerialValue(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                          HBSerialKey<5> const& field, unistring& value, std::int32_t step,
                          std::uint32_t flags) override {
    // The host isn't asked at all then, so a failed attempt uses up none of his numbers.
    if (hasNoNumbers != 0) return hasNoNumbers;
    return mHost.NextSerialValue(fileUser, table, field, value, step, flags);
  }
  DBError BuildIndex(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& field,
                     std::uint32_t options) override {
    return mHost.BuildIndex(fileUser, table, field, options);
  }
  DBError Upload(DBFileUser const& fileUser, HBAbstractKey const& key) override {
    return mHost.Upload(fileUser, key);
  }
  void BeginEdit() override { mHost.BeginEdit(); }
  void NoteEdited(DBFileUser const& fileUser, HBAbstractKey const& path) override {
    mHost.NoteEdited(fileUser, path);
  }
  Error EndEdit(Error const& error) override { return mHost.EndEdit(error); }
  bool TakeNews() override {
    // Runs before the host is asked, so that what the callback changes can already be among the
    // news.
    asked();
    return mHost.TakeNews();
  }

private:
  // A protected member can only be named through the derived class. The pointer still has the type
  // of a member of DBFile, so it can be applied to mFile, which is no Access.
  struct Access : DBFile {
    static constexpr auto kSetHost = &Access::SetHost;
  };
  DBFile& mFile;
  DBHost& mHost;
};

// One transaction with a record for each of two hosts, two external databases and two files of this process.
class CommitOfManyPlacesTest : public ExternalTables {
protected:
  // Places 0 and 1 are the hosts, 2 and 3 the databases, 4 and 5 the files. The arrays users and
  // tables and the Counts follow this order, and so do the bare numbers in the tests.
  static constexpr std::size_t kPlaces = 6;  // hosts, databases, files
  // What a database answers to an INSERT: the id of the new row. It is 7 for each record, since
  // nothing is really stored there.
  ScriptedSystem::Answer const kInserted{.columns = {{u"id", 4}}, .rows = {{u"7"}}};
  using Counts = std::array<int, kPlaces>;

  void SetUp() override {
    InstallHosts();
    // Port 0 lets the system choose a free one. The addresses below ask for it with
    // GetListeningPort.
    RCNetworkStack::SetListeningPort(0);
    RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
    ExternalTables::SetUp();
    // Each turn sets up one host and one database. The host's file is created by others and then
    // opened a second time by session, through the network.
    for (std::size_t i : {0, 1}) {
      char const* const name = i == 0 ? "North" : "South";
      ASSERT_EQ(others.CreateFileUser(shared[i], engine.GetPath(std::string(name) + ".jkd12")), 0);
      tables[i] = MakeOwn(*shared[i], u"things", {{u"n", kDataNumber}});
      LetGuestsIn(*shared[i]);
      ASSERT_EQ(shared[i]->SetShareable(true), 0);
      RCNetAddress address(u"127.0.0.2");  // the ORB takes its usual address for a way around the network
      address.SetPort(RCNetworkStack::GetListeningPort());
      UniversalPath path;
      MakePathFromNetAddress(path, address, shared[i]->GetMainFile()->GetPath().GetName());
      ASSERT_EQ(session.OpenFileUser(users[i], path), 0);
      // The Meddler goes on the guest's file, not on the one in shared. What a test does through
      // shared[i] therefore goes round it and triggers no callback.
      hosts[i].emplace(*users[i]->GetMainFile());

      char16_t const* const source = i == 0 ? u"first" : u"second";
      QNODBC::AddDataSource(unistring(source).ToUTF8(), std::string("Driver=") + kScriptedDriver);
      databases[i].emplace(source, u"Microsoft SQL Server", u"15");
      // Both databases are reached through the same file, which is place 4 as well. Only the table
      // tells these places apart.
      users[2 + i] = file;
      tables[2 + i] = ImportFrom(*databases[i], source);
    }
    users[4] = file;
    ASSERT_EQ(session.CreateFileUser(users[5], engine.GetPath("Notes.jkd12")), 0);
    for (std::size_t i : {4, 5}) tables[i] = MakeOwn(*users[i], u"things", {{u"n", kDataNumber}});
  }
  void TearDown() override {
    // The hosts have to be given back while the files are there. Members are destroyed in reverse
    // order, so users would be released before hosts, and a Meddler might then reach for a file
    // that is gone.
    for (auto& host : hosts) host.reset();
  }
  // Scripts what the driver tells about a table with an identity id and a number n, then imports
  // that table. The answers must be in place before Connect and Import, which ask for them.
  HBSerialKey<5> ImportFrom(ScriptedSystem& system, char16_t const* source) {
    system.texts[29] = u"\"";  // around names
    ScriptedSystem::Answer columns;
    columns.columns.resize(13);
    // The columns come in the order of SQLColumns: the name is the fourth, the type the fifth and
    // sixth, and the eleventh tells whether it may be null. So id may not be null and n may.
    columns.rows = {{u"", u"", u"", u"id", u"4", u"int identity", u"10", u"", u"0", u"", u"0", u"", u"NULL"},
                    {u"", u"", u"", u"n", u"4", u"int", u"10", u"", u"0", u"", u"1", u"", u"NULL"}};
    system.SetAnswer(u"Columns(", columns);
    ScriptedSystem::Answer keys;
    keys.columns.resize(6);
    keys.rows = {{u"", u"", u"", u"id", u"1", u""}};
    system.SetAnswer(u"PrimaryKeys(", keys);
    system.SetAnswer(u"SELECT COUNT", {.columns = {{u"n", 4}}, .rows = {{u"0"}}});
    system.SetAnswer(u"INSERT", kInserted);
    // The member outlives the call, so each call starts from an unknown key and not from the one
    // that the other call has left.
    reference = KUnknown;
    SetReference(u"\"anna\"", u"\"\"", source, source);
    EXPECT_EQ(Source().Connect(), 0);
    return Import(source, ODBCTableIdentity(reference, {}, {}, source));
  }

  // Creates one record with 1 in n for each place from first on. With 2 the hosts are left out,
  // with 4 the databases too. It only adds to the transaction, which may already have other
  // records.
  void Fill(DBTransaction& changes, std::size_t first) const {
    for (std::size_t i = first; i < kPlaces; ++i) {
      DBRecordCursor thing(*users[i], tables[i]);
      ASSERT_EQ(thing.Create(changes), 0) << i;
      ASSERT_EQ(Put(changes, thing, u"n", u"1"), 0) << i;
    }
  }
  // Changes the field n by way of the file that is passed. With a file from shared, the guest
  // doesn't take part and learns of the change only afterwards.
  static void SetUpField(DBFileUser& file, HBSerialKey<5> const& table,
                         std::function<void(DBField&)> const& setUp) {
    DBSchema schema(file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(file.GetTableProxy(table).GetTableKey());
    ASSERT_EQ(fields.Open(), 0);
    HBSerialKey<7> key;
    ASSERT_TRUE(fields.GetKeyByName(u"n", key, true));
    DBField field(fields, key);
    ASSERT_EQ(field.Open(), 0);
    setUp(field);
    // The field goes into the schema first and the schema into the file after that, so the order
    // matters.
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  // The refused commit still appears among the calls of the database, so isRefusing tells Count
  // not to take it for a success. Count judges earlier calls by the present flag, so it has to run
  // before the refusal is lifted.
  void RefuseCommits(std::size_t database, bool refuses) {
    databases[database]->SetAnswer(
        u"commit", refuses ? ScriptedSystem::Answer{.columns = {}, .rows = {}, .state = "40001", .number = 1}
                           : ScriptedSystem::Answer{});
    isRefusing[database] = refuses;
  }
  // Both hosts are lost when it returns: another thread may be the one who notices.
  void CutLines() {
    RCNetworkStack::Get().GetConnectionList().DisconnectAll();
    for (std::size_t const i : {0, 1})
      EXPECT_TRUE(WaitFor([&] { return users[i]->GetMainFile()->GetLossReason() != 0; }));
  }
  // How many records each place has by now.
  Counts Count() {
    // The databases hold no rows, so their calls are counted. INSERTs gather in written until a
    // commit adds them to saved or a rollback drops them: INSERT, commit, INSERT, rollback gives
    // 1. The sums are members because the calls are taken away each time.
    for (std::size_t i : {0, 1}) {
      for (std::string const& call : databases[i]->TakeCalls()) {
        if (call.starts_with("INSERT")) ++written[i];
        if (call == "commit" && !isRefusing[i]) saved[i] += written[i];
        if (call == "commit" || call == "rollback") written[i] = 0;
      }
    }
    Counts counts{0, 0, saved[0], saved[1], 0, 0};
    for (std::size_t i : {0, 1, 4, 5}) {
      // For the hosts it counts in the file that stores the records. The guest may still know an
      // older state.
      DBFileUser& where = i < 2 ? *shared[i] : *users[i];
      HBSerialKey<5> const& base = where.GetTableProxy(tables[i]).GetTableKey();
      counts[i] = static_cast<int>(where.GetMainFile()->GetMasterRecList(base).GetCount());
    }
    return counts;
  }

  DBSession others;
  std::array<std::shared_ptr<DBFileUser>, 2> shared;
  // Optional, since a Meddler needs its file when it is made and can't be assigned later.
  std::array<std::optional<Meddler>, 2> hosts;
  std::array<std::optional<ScriptedSystem>, 2> databases;
  std::array<bool, 2> isRefusing{};
  // INSERTs since the last commit or rollback of each database.
  std::array<int, 2> written{};
  std::array<int, 2> saved{};
  std::array<std::shared_ptr<DBFileUser>, kPlaces> users;
  std::array<HBSerialKey<5>, kPlaces> tables{KUnknown, KUnknown, KUnknown, KUnknown, KUnknown, KUnknown};
};

// Until one has stored its part, nothing has happened anywhere. From then on only those who refuse wait for the next commit.
TEST_F(CommitOfManyPlacesTest, EachOfThemMayRefuse) {
  Counts expected{};
  // The bits follow the places: 5 means that the first host and the first database refuse. It
  // starts at 1 because somebody has to refuse, and the two files of this process never do here.
  for (std::size_t refusing = 1; refusing < 16; ++refusing) {
    auto const refuses = [&](std::size_t place) { return (refusing >> place & 1) != 0; };
    // With hosts and without them.
    for (std::size_t const first : {0, 2}) {
      // A host without a record in the transaction has nothing to refuse. So only 4, 8 and 12 are
      // tried without hosts.
      if (first == 2 && (refusing & 3) != 0) continue;
      SCOPED_TRACE(testing::Message() << refusing << " from " << first);
      DBTransaction changes;
      Fill(changes, first);
      for (std::size_t i : {0, 1}) {
        hosts[i]->refusal = refuses(i) ? kErrorHostLost : 0;
        RefuseCommits(i, refuses(2 + i));
      }
      EXPECT_NE(changes.Commit(), 0);
      // Counted before the refusals are lifted, as RefuseCommits needs it.
      Counts stored = Count();
      for (std::size_t i = 0; i < kPlaces; ++i) stored[i] -= expected[i];
      // Either nothing is stored anywhere, or everything except what was refused. Which of the two
      // depends on who is asked first, so both are accepted.
      if (stored != Counts{}) {
        for (std::size_t i = first; i < kPlaces; ++i) EXPECT_EQ(stored[i], !refuses(i)) << i;
      }
      // What a place has stored leaves the transaction, and the rest stays. If stored is {0, 1, 1,
      // 1, 1, 1}, one row is left.
      EXPECT_EQ(changes.GetRowCount(), std::count(stored.begin() + first, stored.end(), 0));
      for (std::size_t i : {0, 1}) {
        hosts[i]->refusal = 0;
        RefuseCommits(i, false);
      }
      // Brings only what is left. If it stored a record a second time, the counts below would be
      // too high.
      EXPECT_EQ(changes.Commit(), 0);
      EXPECT_TRUE(changes.IsEmpty());
      for (std::size_t i = first; i < kPlaces; ++i) ++expected[i];
      EXPECT_EQ(Count(), expected);
    }
  }
}

// A record that is only held is stored nowhere, and so the others may still be refused as a whole.
TEST_F(CommitOfManyPlacesTest, WhoOnlyHoldsRecordsHasStoredNothing) {
  DBTransaction changes;
  Fill(changes, 0);
  // Puts a record into each table, so that there is one to hold below.
  ASSERT_EQ(changes.Commit(), 0);
  Counts expected = Count();
  for (std::size_t const refusing : {0, 1}) {
    SCOPED_TRACE(refusing);
    // The held record is at the other host. With refusing 0 it lies at place 1, and the new ones
    // are at places 0 and 5.
    DBRecordCursor held(*users[1 - refusing], tables[1 - refusing]);
    ASSERT_TRUE(held.GetNext());
    ASSERT_EQ(changes.Add(held), 0);
    for (std::size_t const i : {refusing, std::size_t{5}}) {
      DBRecordCursor thing(*users[i], tables[i]);
      ASSERT_EQ(thing.Create(changes), 0);
    }
    hosts[refusing]->refusal = kErrorHostLost;
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
    // The held record and both new ones are still there. Had the host of the held one counted as
    // having stored something, the file at place 5 would have got its record.
    EXPECT_EQ(changes.GetRowCount(), 3);
    EXPECT_EQ(Count(), expected);
    hosts[refusing]->refusal = 0;
    EXPECT_EQ(changes.Commit(), 0);
    ++expected[refusing];
    ++expected[5];
    EXPECT_EQ(Count(), expected);
  }
}

TEST_F(CommitOfManyPlacesTest, TemporaryRecordsWaitForTheHosts) {
  for (std::size_t const refusing : {0, 1}) {
    SCOPED_TRACE(refusing);
    DBFileUser& other = *users[1 - refusing];
    DBTransaction changes;
    // The temporary record belongs to the file whose host does not refuse. It still has to wait
    // for the other host, so both rows are left after the failure.
    DBRecordCursor note(other, MakeTempTable(other).GetTableKey());
    DBRecordCursor thing(*users[refusing], tables[refusing]);
    ASSERT_EQ(note.Create(changes), 0);
    ASSERT_EQ(thing.Create(changes), 0);
    hosts[refusing]->refusal = kErrorHostLost;
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
    EXPECT_EQ(changes.GetRowCount(), 2);
    hosts[refusing]->refusal = 0;
    EXPECT_EQ(changes.Commit(), 0);
  }
}

// Whoever hears of a failure may enter all of it again.
TEST_F(CommitOfManyPlacesTest, NobodyFailsForWhatHeOnlyHolds) {
  DBTransaction changes;
  Fill(changes, 0);
  ASSERT_EQ(changes.Commit(), 0);
  Counts expected = Count();
  DBRecordCursor held(*users[0], tables[0]);
  ASSERT_TRUE(held.GetNext());
  ASSERT_EQ(changes.Add(held), 0);
  DBRecordCursor note(*users[5], tables[5]);
  ASSERT_EQ(note.Create(changes), 0);
  // This host has only the held record of this transaction, so his refusal must neither fail the
  // commit nor keep the note from being stored.
  hosts[0]->refusal = kErrorHostLost;
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_TRUE(changes.IsEmpty());
  ++expected[5];
  EXPECT_EQ(Count(), expected);
  // Goes to the host's file directly and changes the first record there. That shows that the
  // refusal has left no lock behind on the held one.
  DBRecordCursor thing(*shared[0], tables[0]);
  ASSERT_TRUE(thing.GetNext());
  EXPECT_EQ(Put(changes, thing, u"n", u"2"), 0);
  EXPECT_EQ(changes.Commit(), 0);
}

// Where a record is left out, what stands for itself is saved at once, and stays so when another place refuses its part.
TEST_F(CommitOfManyPlacesTest, WhoStandsOnASavedRecordReadsItAnew) {
  DBTransaction changes;
  DBRecordCursor saved(*users[2], tables[2]);
  DBRecordCursor leftOut(*users[3], tables[3]);
  DBRecordCursor refused(*users[0], tables[0]);
  for (DBRecordCursor* const thing : {&saved, &leftOut, &refused}) {
    ASSERT_EQ(thing->Create(changes), 0);
    ASSERT_EQ(Put(changes, *thing, u"n", u"1"), 0);
  }
  // The second database refuses its record, which is the one to be left out. So the commit reports
  // the host's refusal and not this one.
  databases[1]->SetAnswer(u"INSERT", {.columns = {}, .rows = {}, .state = "23000", .number = 1});
  // The database answers with 2 where 1 was entered. Reading 2 at the end therefore proves that
  // the saved record was fetched again.
  databases[0]->SetAnswer(u"SELECT", {.columns = {{u"id", 4}, {u"n", 4}}, .rows = {{u"7", u"2"}}});
  hosts[0]->refusal = kErrorHostLost;
  EXPECT_EQ(changes.Commit(nullptr, true, true), kErrorHostLost);
  EXPECT_EQ(Count(), (Counts{0, 0, 1, 0, 0, 0}));
  EXPECT_EQ(Get(saved, u"n"), "2");
}

// What a database refuses at once keeps the others from storing anything.
TEST_F(CommitOfManyPlacesTest, AStatementMayBeRefused) {
  Counts expected{};
  for (auto& database : databases) {
    DBTransaction changes;
    Fill(changes, 0);
    // Here the statement itself fails, before the database is asked to commit. That is early
    // enough for nothing to be stored anywhere, so six rows are left.
    database->SetAnswer(u"INSERT", {.columns = {}, .rows = {}, .state = "23000", .number = 1});
    EXPECT_NE(changes.Commit(), 0);
    EXPECT_EQ(changes.GetRowCount(), 6);
    EXPECT_EQ(Count(), expected);
    database->SetAnswer(u"INSERT", kInserted);
    EXPECT_EQ(changes.Commit(), 0);
    for (int& count : expected) ++count;
    EXPECT_EQ(Count(), expected);
  }
}

// What it has locked in a database others need there, and a pause may take long.
TEST_F(CommitOfManyPlacesTest, DatabasesDoNotWaitForTheEndOfAPause) {
  ASSERT_EQ(file->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> his;
  ASSERT_EQ(others.OpenFileUser(his, engine.GetPath()), 0);
  DBTransaction changes;
  Fill(changes, 2);
  std::thread pause;
  struct : TaskHandler {
    void Begin(Task&) override {
      // Emptied before it is called, so the pause starts once, however many tasks begin after
      // that.
      if (auto const now = std::exchange(begin, nullptr)) now();
    }
    std::function<void()> begin;
  } watcher;
  // Another thread pauses the file while the commit is held up here until the pause has begun.
  // Otherwise the commit might be through before it.
  watcher.begin = [&] {
    std::promise<void> isPaused;
    pause = std::thread([&] {
      EXPECT_EQ(his->Pause(kDBLockR, 0), 0);
      isPaused.set_value();
      // The pause ends only after the database has been told to roll back. A commit that kept its
      // locks there while it waited would let this run out of time.
      EXPECT_TRUE(WaitFor([&] {
        std::vector<std::string> const calls = databases[0]->TakeCalls();
        return std::find(calls.begin(), calls.end(), "rollback") != calls.end();
      }));
      EXPECT_EQ(his->Resume(), 0);
    });
    isPaused.get_future().wait();
  };
  Thread::CurrentThread()->SetTaskHandler(&watcher);
  EXPECT_EQ(changes.Commit(), 0);
  // The watcher is a local object, so the thread must forget it before the test returns.
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  pause.join();
  // What was rolled back counts for nothing. After the pause the commit has entered it again, once
  // for each place.
  EXPECT_EQ(Count(), (Counts{0, 0, 1, 1, 1, 1}));
}

// One of them may stand still, which shows only after a minute and a half, or have paused his file for a backup.
TEST_F(CommitOfManyPlacesTest, UntilTheHostsCanStoreOthersGoOnHere) {
  HBSerialKey<5> const codes = MakeOwn(*users[5], u"codes", {{u"n", kDataNumber}});
  SetUpField(*users[5], codes, [](DBField& field) { field.SetValidationOptions(DBField::kUnique); });
  ASSERT_EQ(users[5]->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(others.OpenFileUser(theirs, users[5]->GetMainFile()->GetPath()), 0);
  int last = 0;
  // Each call takes the next number, so the codes of the two sessions don't collide in the unique
  // field unless last is set back.
  auto const add = [&](DBTransaction& changes, DBFileUser& file) {
    DBRecordCursor code(file, codes);
    EXPECT_EQ(code.Create(changes), 0);
    EXPECT_EQ(Put(changes, code, u"n", unistring::FromASCII(std::to_string(++last)).c_str()), 0);
  };
  DBTransaction changes;
  Fill(changes, 0);
  add(changes, *users[5]);
  int asked = 0;
  // While the commit asks for news, somebody else stores codes in the file at place 5. The first
  // question also pauses the first host's file and the third one resumes it, so the commit has to
  // wait in between.
  hosts[0]->asked = [&] {
    if (++asked > 3) return;
    DBTransaction his;
    add(his, *theirs);
    EXPECT_EQ(his.Commit(), 0);
    if (asked == 1) {
      EXPECT_EQ(shared[0]->Pause(kDBLockR, 10), 0);
    }
    if (asked == 3) {
      EXPECT_EQ(shared[0]->Resume(), 0);
    }
  };
  int stored = 0;
  for (auto& host : hosts) {
    host->before = [&] {
      // Resume fails when nothing is paused, which is what is wanted: no host may be asked to
      // store before the pause is over.
      EXPECT_NE(shared[0]->Resume(), 0) << "it is still paused";  // else it would wait for ever
      DBTransaction his;
      add(his, *theirs);
      EXPECT_EQ(his.Commit(), 0) << "he may be the host's own guest, for whom it waits";
      if (++stored != 1) return;
      // Sets the counter back so that the next code is 1, the value that the waiting transaction
      // brings itself. Its commit can't be decided until the hosts have answered. Afterwards the
      // counter goes on where it was, so that later codes are new again.
      int const next = std::exchange(last, 0);
      add(his, *theirs);
      last = next;
      EXPECT_EQ(his.Commit(), 8003) << "nobody knows yet whose value that is";
    };
  }
  EXPECT_EQ(changes.Commit(), 0);
  // With fewer questions the pause would not have been ended by the callback.
  EXPECT_GE(asked, 3);
  // The callbacks refer to local variables of the test, while the hosts live on until TearDown.
  for (auto& host : hosts) host->asked = host->before = [] {};
}

// Whoever brings the same looks at the index while it has none of them yet.
TEST_F(CommitOfManyPlacesTest, TheFirstValueOfATableComesOnce) {
  HBSerialKey<5> const codes = MakeOwn(*users[5], u"codes", {{u"n", kDataNumber}});
  SetUpField(*users[5], codes, [](DBField& field) { field.SetValidationOptions(DBField::kUnique); });
  ASSERT_EQ(users[5]->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(others.OpenFileUser(theirs, users[5]->GetMainFile()->GetPath()), 0);
  auto const add = [&](DBTransaction& changes, DBFileUser& file) {
    DBRecordCursor code(file, codes);
    EXPECT_EQ(code.Create(changes), 0);
    EXPECT_EQ(Put(changes, code, u"n", u"1"), 0);
  };
  // In the first turn the table has never had a record. In the second its only one has been
  // deleted, so the index is empty again but has been in use.
  for (bool const hadOne : {false, true}) {
    SCOPED_TRACE(hadOne);
    DBTransaction changes;
    DBRecordCursor thing(*users[0], tables[0]);
    ASSERT_EQ(thing.Create(changes), 0);
    add(changes, *users[5]);
    std::atomic<pid_t> number{0};
    std::thread other;
    // By now the value 1 is on its way but not yet stored in this file. The other session brings
    // the same one at just this moment.
    hosts[0]->before = [&] {
      other = std::thread([&] {
        DBTransaction his;
        add(his, *theirs);
        number = ::gettid();
        DBError error;
        do error = his.Commit();
        while (error == kErrorLockConflict);  // it takes long until the other one has stored his
        // The value is taken by then. A result of 0 would mean that it had been stored twice.
        EXPECT_EQ(error, 504);
      });
      // The host goes on only when the other thread is really waiting. Otherwise it might not have
      // looked for the value yet, and the test would show nothing.
      EXPECT_TRUE(WaitFor([&] { return number != 0; }) && WaitUntilItWaits(number));
    };
    EXPECT_EQ(changes.Commit(), 0);
    other.join();
    hosts[0]->before = [] {};
    DBRecordCursor code(*users[5], codes);
    ASSERT_TRUE(code.GetNext());
    ASSERT_EQ(code.Delete(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
}

// For a backup, which would lack what the second one gets.
TEST_F(CommitOfManyPlacesTest, NobodyPausesTheFilesOfAHostBetweenTheirParts) {
  // Only tries whether a pause is possible and ends it at once, so that the check itself holds
  // nobody up.
  auto const mayPause = [&](std::size_t i) {
    bool const isPaused = shared[i]->Pause(kDBLockR, 0) == 0;
    return isPaused && shared[i]->Resume() == 0;
  };
  for (bool const isLost : {false, true}) {
    SCOPED_TRACE(isLost);
    DBTransaction changes;
    Fill(changes, 0);
    int stored = 0;
    for (std::size_t const i : {0, 1}) {  // either may be the first
      hosts[i]->after = [&, i] {
        // Only the first part matters here: its file may be paused again, while the other one must
        // not be, as its own part is still to come.
        if (++stored != 1) return;
        EXPECT_TRUE(mayPause(i));
        EXPECT_FALSE(mayPause(1 - i));
        // Now the second host refuses, so the part that its file has been kept ready for doesn't
        // arrive.
        if (isLost) hosts[1 - i]->refusal = kErrorHostLost;
      };
    }
    EXPECT_EQ(changes.Commit(), isLost ? kErrorHostLost : 0);
    // A refused commit reaches the callback too, so there are two calls in both cases.
    EXPECT_EQ(stored, 2);
    for (std::size_t const i : {0, 1}) {
      hosts[i]->after = [] {};
      hosts[i]->refusal = 0;
      // Nor for ever when one doesn't come.
      for (auto const& guest : DBSession::GetNetHostSession(false)->GetIndex().GetGuests(
               shared[i]->GetMainFile()->GetSerialNumber()))
        guest->EndShortLocks(0);
      // Once the short locks of the guests have ended, a pause is possible again, even at the host
      // whose part never came.
      EXPECT_TRUE(mayPause(i));
    }
    EXPECT_EQ(changes.Commit(), 0);
  }
}

// He refuses, and each time there are definitions that may have been the reason.
TEST_F(CommitOfManyPlacesTest, NobodyAsksAHostForEver) {
  DBTransaction changes;
  int made = 0;
  for (int const refusal : {kErrorTableInUse, kErrorLockConflict}) {
    SCOPED_TRACE(refusal);
    Fill(changes, 0);
    int asked = 0;
    for (auto& host : hosts) {  // either may be asked first
      host->refusal = refusal;
      // Each refusal comes together with a new table that the guest takes up at once. So there is
      // a fresh reason to try again every time, and only a limit in the commit itself can end it.
      host->before = [&] {
        // The limit keeps a commit that never gives up from going unnoticed. The assertion leaves
        // only the callback, not the test.
        ASSERT_LT(++asked, 1000);
        MakeOwn(*shared[0], unistring::FromASCII("more" + std::to_string(++made)).c_str(),
                {{u"n", kDataNumber}});
        hosts[0]->TakeNews();
      };
    }
    // Both refusals end in the same error once the commit has given up.
    EXPECT_EQ(changes.Commit(), 303);
    EXPECT_GT(asked, 1);
    EXPECT_EQ(changes.GetRowCount(), 6);
    for (auto& host : hosts) {
      host->refusal = 0;
      host->before = [] {};
    }
    EXPECT_EQ(changes.Commit(), 0);
  }
}

// Another user's value may have kept the records out, and be gone when their guest looks for it.
TEST_F(CommitOfManyPlacesTest, HostsAreAskedAgainWhenNothingIsWrong) {
  DBTransaction changes;
  int refusals = 0;
  // The refusal is decided anew before each attempt. With refusals at 1, the first attempt fails
  // and the next one is let through.
  for (auto& host : hosts)
    host->before = [&, &host = *host] { host.refusal = refusals-- > 0 ? int{kErrorTableInUse} : 0; };
  Fill(changes, 0);
  refusals = 1;
  EXPECT_EQ(changes.Commit(), 0);
  Fill(changes, 0);
  refusals = 1000;
  EXPECT_EQ(changes.Commit(), kErrorTableInUse);
  // At most nine attempts have been made: the counter starts at 1000 and falls by one with each.
  EXPECT_GT(refusals, 990);
  EXPECT_EQ(changes.GetRowCount(), 6);
}

// One of them has got a rule that the guest doesn't know yet. He enters what is missing, and brings both again.
TEST_F(CommitOfManyPlacesTest, AHostStoresAllOfItsFilesOrNone) {
  // From here on both files go to the host in one commit.
  for (auto& host : hosts) host->isFormer = false;
  for (std::size_t const strict : {0, 1}) {
    SCOPED_TRACE(strict);
    Counts expected = Count();
    DBTransaction changes;
    std::vector<DBRecordCursor> things;
    for (std::size_t const i : {0, 1}) {
      ASSERT_EQ(things.emplace_back(*users[i], tables[i]).Create(changes), 0);
      // The empty value is allowed when it is entered. The rule against it is made only when the
      // host is asked, too late for the guest's own check.
      ASSERT_EQ(Put(changes, things[i], u"n", i == strict ? u"" : u"1"), 0);
    }
    int asked = 0;
    for (auto& host : hosts) {
      host->before = [&] {
        if (++asked == 1)
          SetUpField(*shared[strict], tables[strict],
                     [](DBField& field) { field.SetValidationOptions(DBField::kNotEmpty); });
      };
    }
    EXPECT_EQ(changes.Commit(), 509);
    EXPECT_EQ(changes.GetRowCount(), 2);
    // The record of the other file was fine, but it came with the refused one and must not be
    // stored alone.
    EXPECT_EQ(Count(), expected);
    // The same transaction goes on: the missing value is filled in, and both records are brought
    // again.
    ASSERT_EQ(Put(changes, things[strict], u"n", u"5"), 0);
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_TRUE(changes.IsEmpty());
    for (std::size_t const i : {0, 1}) {
      ++expected[i];
      EXPECT_EQ(Get(things[i], u"n"), i == strict ? "5" : "1");
    }
    EXPECT_EQ(Count(), expected);
  }
  for (auto& host : hosts) host->before = [] {};
}

// Who stores all or nothing looks for it himself. Else the index has to come, again after each commit of others.
TEST_F(CommitOfManyPlacesTest, AHostKnowsWhichValuesOthersHave) {
  InstallFinds();
  SetUpField(*shared[0], tables[0], [](DBField& field) { field.SetValidationOptions(DBField::kUnique); });
  DBTransaction changes;
  // With files at 1 the second host's record is only held, so just one file has something to
  // store.
  auto const fill = [&](char16_t const* value, std::size_t files) {
    for (std::size_t const i : {0, 1}) {
      DBRecordCursor thing(*users[i], tables[i]);
      if (i >= files) {
        ASSERT_TRUE(thing.GetNext());
        ASSERT_EQ(changes.Add(thing), 0);  // only held
        continue;
      }
      ASSERT_EQ(thing.Create(changes), 0);
      ASSERT_EQ(Put(changes, thing, u"n", value), 0);
    }
  };
  DBFieldCatalog& fields = users[0]->GetTableProxy(tables[0]).GetFieldCatalog();
  HBKey<15> index;
  // The path of the index of n in the guest's copy of the file. ShouldAsk tells whether it would
  // still have to be fetched from the host.
  index.Concat(fields.GetTableKey(), KIndex, HBSerialKey<5>(fields.GetKeyByName(u"n")));
  // Commits and checks, when a host is first asked to store, whether the guest has had to fetch
  // the index for it. Later questions of the same commit are passed over by the exchange.
  auto const commit = [&](bool isFormer, bool needsIndex) {
    bool isAsked = false;
    for (auto& host : hosts) {
      host->isFormer = isFormer;
      host->before = [&] {
        if (std::exchange(isAsked, true)) return;
        EXPECT_EQ(users[0]->GetMainFile()->GetSupplier()->ShouldAsk(index), !needsIndex);
      };
    }
    DBError const error = changes.Commit();
    for (auto& host : hosts) host->before = [] {};
    EXPECT_TRUE(isAsked);
    return error;
  };
  fill(u"1", 2);
  // Former hosts store each file for itself, so the guest must know beforehand that the value is
  // free, and needs the index.
  EXPECT_EQ(commit(true, true), 0);
  fill(u"2", 2);
  EXPECT_EQ(commit(false, false), 0);
  fill(u"3", 1);
  // Even a former host needs no index here. Only one file has something to store, and so it is all
  // or nothing anyway.
  EXPECT_EQ(commit(true, false), 0);
  fill(u"4", 2);
  DBTransaction his;
  DBRecordCursor thing(*shared[0], tables[0]);
  ASSERT_EQ(thing.Create(his), 0);
  ASSERT_EQ(Put(his, thing, u"n", u"4"), 0);
  ASSERT_EQ(his.Commit(), 0);
  Counts const before = Count();
  // Somebody else has stored 4 directly at the host. The guest hasn't fetched the index, so it is
  // the host who finds the value, and he stores neither record.
  EXPECT_EQ(commit(false, false), 504);
  EXPECT_EQ(Count(), before);
}

// A rule of one asks for what the other one gets with the same commit. Whichever comes first, the host has both for it, and stores none when
// that is refused nevertheless.
TEST_F(CommitOfManyPlacesTest, FilesOfAHostMayNeedEachOther) {
  for (auto& host : hosts) host->isFormer = false;
  enum What { kIsNew, kIsGone, kHasNoLocks };
  // One file has the rule, the other one the record that it asks for. Both ways are tried, since
  // the host may take either file first.
  for (std::size_t const limiting : {0, 1}) {
    std::size_t const needed = 1 - limiting;
    char16_t const* const name = limiting == 0 ? u"Ann" : u"Eve";
    HBSerialKey<5> const there = AddOrders(*shared[needed], tables[needed], *shared[limiting]);
    Relate(*shared[limiting], tables[limiting], u"n", there, u"n");
    DBPrivileges set(*shared[limiting], KUnknown);
    // A record may only be edited if its n has a partner in the other file.
    LimitRecords(set, HBSerialKey<5>(shared[limiting]->GetTableProxy(tables[limiting]).GetTableKey()),
                 {DBAccess::kView, DBAccess::kCreate}, DBAccess::kEdit, u"not IsEmpty ( There::n )");
    ASSERT_EQ(set.Commit(), 0);
    DBSession hers(DBAuthenticationInfo(name, u"rose"));
    std::array<std::shared_ptr<DBFileUser>, 2> files;
    for (std::size_t const i : {0, 1}) {
      // Only the file with the rule gets the limited privileges, so a refusal can't come from the
      // other one.
      AddAccount(*shared[i], name, u"rose", i == limiting ? set.GetKey() : DBPrivileges::KDataEntry());
      LetGuestsIn(*shared[i]);
      ASSERT_EQ(hers.OpenFileUser(files[i], users[i]->GetUniversalPath()), 0);
    }
    for (What const what : {kIsNew, kIsGone, kHasNoLocks}) {
      SCOPED_TRACE(testing::Message() << limiting << " " << what);
      // Gives each case a number of its own, so that no partner of an earlier case fits: 10 to 12
      // in the first turn and 20 to 22 in the second.
      std::string const number = std::to_string(10 + 10 * limiting + what);
      unistring const text = unistring::FromASCII(number);
      DBTransaction changes;
      std::vector<DBRecordCursor> made;
      for (std::size_t const i : {limiting, needed}) {
        // Only kIsGone starts with a stored partner. In the other cases it comes with the commit
        // under test.
        if (i == needed && what != kIsGone) continue;
        ASSERT_EQ(made.emplace_back(*shared[i], tables[i]).Create(changes), 0);
        ASSERT_EQ(Put(changes, made.back(), u"n", text.c_str()), 0);
      }
      ASSERT_EQ(changes.Commit(), 0);
      for (auto& host : hosts) host->TakeNews();
      DBRecordCursor limited(*files[limiting], tables[limiting], made[0].GetRowKey());
      DBRecordCursor other(*files[needed], tables[needed]);
      if (what != kIsGone) {
        // Without a partner the guest refuses the edit himself. The same edit works below, once
        // the partner is part of the transaction.
        EXPECT_EQ(Put(changes, limited, u"n", u"9"), 200);
      }
      ASSERT_EQ(other.Create(changes), 0);
      // In the case kIsGone the new record gets 1 and is no partner. The edit is allowed only
      // because of the stored one, which is deleted next.
      ASSERT_EQ(Put(changes, other, u"n", what == kIsGone ? u"1" : text.c_str()), 0);
      ASSERT_EQ(Put(changes, limited, u"n", u"9"), 0);
      if (what == kIsGone) {
        // The partner goes away at the host after the guest has made his check, so the host has to
        // find out for himself.
        DBTransaction his;
        ASSERT_EQ(made[1].Delete(his), 0);
        ASSERT_EQ(his.Commit(), 0);
      }
      if (what == kHasNoLocks) {
        for (auto const& guest :
             DBSession::GetNetHostSession(false)->GetIndex().GetGuests(shared[limiting]->GetSerialNumber())) {
          NetGuestId const& id = guest->GetId();
          // Takes the guest's locks away at the host while he still believes that he has them.
          DBLockMgr::Get().LocalKillAllLocks({id.session, 0, id.connection, true}, id.file, true);
        }
      }
      Counts expected = Count();
      bool const isStored = what == kIsNew;
      // A new partner from the same commit satisfies the rule, a deleted one gives 200, and
      // missing locks give 302. In the last two cases both rows stay.
      EXPECT_EQ(changes.Commit(), isStored ? 0 : what == kIsGone ? 200 : 302);
      EXPECT_EQ(changes.GetRowCount(), isStored ? 0 : 2);
      expected[needed] += isStored;
      EXPECT_EQ(Count(), expected);
      EXPECT_EQ(Get(made[0], u"n"), isStored ? "9" : number);
    }
  }
}

// So may a check of what is entered, which the host makes once he has taken all.
TEST_F(CommitOfManyPlacesTest, ChecksOfAFileFindWhatAnotherOneGets) {
  for (auto& host : hosts) host->isFormer = false;
  for (std::size_t const checked : {0, 1}) {
    SCOPED_TRACE(checked);
    std::size_t const needed = 1 - checked;
    char16_t const* const name = checked == 0 ? u"Ann" : u"Eve";
    static_cast<void>(AddOrders(*shared[needed], tables[needed], *shared[checked]));
    SetUpField(*shared[checked], tables[checked], [](DBField& field) {
      // The formula looks for the entered number in the other file's table and is true only if it
      // is found there.
      field.SetValidationOptions(DBField::kValidCalculation);
      Text const known(
          unistring(u"not IsEmpty ( ExecuteSQL ( \"SELECT n FROM There WHERE n = ?\" ; \"\" ; \"\" ; n ) )"));
      ASSERT_EQ(field.SetCalculation(DBField::kValidationFormula, KUnknown, known), 0);
    });
    DBSession hers(DBAuthenticationInfo(name, u"rose"));
    DBTransaction changes;
    std::array<std::shared_ptr<DBFileUser>, 2> files;
    // The needed record goes first, so it is in the transaction when the checked one is entered.
    for (std::size_t const i : {needed, checked}) {
      AddAccount(*shared[i], name, u"rose", DBPrivileges::KDataEntry());
      LetGuestsIn(*shared[i]);
      ASSERT_EQ(hers.OpenFileUser(files[i], users[i]->GetUniversalPath()), 0);
      DBRecordCursor thing(*files[i], tables[i]);
      ASSERT_EQ(thing.Create(changes), 0);
      // Each turn has its own number, so no record of the first turn helps in the second. By then
      // both fields have the formula, and each record needs the one in the other file.
      ASSERT_EQ(Put(changes, thing, u"n", checked == 0 ? u"7" : u"8"), 0);
    }
    Counts expected = Count();
    EXPECT_EQ(changes.Commit(), 0);
    ++expected[0];
    ++expected[1];
    EXPECT_EQ(Count(), expected);
  }
}

// The first who notices that a host is gone, or that its disk is full, may be the one who asks him for a number.
TEST_F(CommitOfManyPlacesTest, NumbersThatAHostCannotGiveAreEnteredLater) {
  HBSerialKey<5> const numbered = MakeOwn(*shared[0], u"numbered", {{u"n", kDataNumber}});
  SetUpField(*shared[0], numbered, [](DBField& field) { field.SetOptions(DBField::kEnterSerialOnCommit); });
  // The table was made at the host, so the guest has to learn of it before he can use it.
  hosts[0]->TakeNews();
  DBTransaction changes;
  DBRecordCursor thing(*users[0], numbered);
  for (ErrorCode const reason : {kErrorHostLost, kErrorDiskFull}) {
    ASSERT_EQ(thing.Create(changes), 0);
    hosts[0]->hasNoNumbers = reason;
    // The reason is passed on as it is, and the record stays for the next commit.
    EXPECT_EQ(changes.Commit(), reason);
    EXPECT_EQ(changes.GetRowCount(), 1);
    hosts[0]->hasNoNumbers = 0;
    EXPECT_EQ(changes.Commit(), 0);
    // The numbers follow each other without a gap, since the failed commits never got as far as
    // the host.
    EXPECT_EQ(Get(thing, u"n"), reason == kErrorHostLost ? "1" : "2");
  }
}

// Another file can be closed while a host takes his time.
TEST_F(CommitOfManyPlacesTest, LocksInAllFilesOfAHostAreGivenBackAtOnce) {
  DBTransaction changes;
  std::array<HBKey<30>, 2> things;
  for (std::size_t const i : {0, 1}) {
    ASSERT_EQ(DBRecordCursor(*shared[i], tables[i]).Create(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
    // The path of the first record of the table, which was created just before.
    things[i].Concat(shared[i]->GetTableProxy(tables[i]).GetTableKey(), KItems, HBSerialKey<9>(1));
    // The lock is taken as a guest, under the same number 7 by which KillAllLocks finds it again
    // below.
    ASSERT_EQ(DBLock(DBLockUser(*users[i], 7), DBLock::MakePath(*users[i], things[i]), kDBLockW).Lock(0), 0);
  }
  auto const isLocked = [&](std::size_t i) {
    return DBLockMgr::Get().HasLock(*shared[i], things[i]) != kDBLockNone;
  };
  // Declared outside the block, so that the turn is given back before the thread is joined.
  // Otherwise each would wait for the other.
  std::jthread ends;
  {
    // Keeps the second file's guest busy at the host, so that giving back its lock has to wait.
    NetGuestFile::Turn const turn(
        *DBSession::GetNetHostSession(false)->GetIndex().GetGuests(shared[1]->GetSerialNumber()).front());
    EXPECT_TRUE(isLocked(0));
    ends = std::jthread([&] { DBLockMgr::Get().KillAllLocks(DBLockUser(*users[0], 7), 0, true); });
    // The first file's lock must go although the second one can't be given back yet.
    EXPECT_TRUE(WaitFor([&] { return !isLocked(0); }));
    EXPECT_TRUE(isLocked(1));
    // Closing another file must not wait for the thread that is still held up.
    EXPECT_EQ(session.CloseFileUser(users[5]), 0);
  }
  ends.join();
  EXPECT_FALSE(isLocked(1));
}

// Its disk has failed while the hosts were storing their parts.
TEST_F(CommitOfManyPlacesTest, AFileMayBeGoneByThen) {
  for (std::size_t const first : {0, 4}) {
    SCOPED_TRACE(first);
    Counts expected = Count();
    // The records of the former turn have to be on the disk, since the file is closed by force and
    // opened again.
    ASSERT_EQ(users[5]->GetMainFile()->Flush(), 0);
    DBTransaction changes;
    Fill(changes, first);
    auto const close = [&] { users[5]->GetMainFile()->ForceClose(kErrorReadWrite); };
    // With hosts, the file fails while they are storing. Without them, it is gone before the
    // commit begins.
    if (first == 0) hosts[0]->before = close;
    if (first == 4) close();
    EXPECT_EQ(changes.Commit(), first == 0 ? kErrorReadWrite : kErrorFileClosed);
    hosts[0]->before = [] {};
    if (first == 0) {
      // The other five places have stored their parts, and only the record of the lost file is
      // left.
      EXPECT_EQ(changes.GetRowCount(), 1);
      for (std::size_t i = 0; i < 5; ++i) ++expected[i];
    } else {
      // Here the loss is known from the start, so the file at place 4 stores nothing either.
      EXPECT_EQ(changes.GetRowCount(), 2);
    }
    EXPECT_NE(changes.Commit(), 0);
    // The records are given up before the file is closed and opened anew.
    changes.Abort();
    static_cast<void>(session.CloseFileUser(users[5]));
    ASSERT_EQ(session.OpenFileUser(users[5], engine.GetPath("Notes.jkd12")), 0);
    EXPECT_EQ(Count(), expected);
  }
}

// The line is cut when a host has stored his part, or just before that.
TEST_F(CommitOfManyPlacesTest, WhatALostHostHasStoredIsDone) {
  auto const cut = [this] { CutLines(); };
  auto const nothing = [] {};
  // An odd way cuts the line after the host has stored, an even one before. Ways 2 and 3 bring
  // both files in one commit: 3 means both are stored and then the line is cut.
  for (int const way : {0, 1, 2, 3}) {
    bool const isStored = way % 2 != 0;
    bool const areTogether = way / 2 != 0;  // at one host, who stores both or none
    for (auto& host : hosts) host->isFormer = !areTogether;
    std::vector<DBRecordCursor> things;
    for (std::size_t const i : {0, 1, 5}) things.emplace_back(*users[i], tables[i]);
    // The same three records are created with 1, changed to 2 and then deleted, so each kind of
    // change meets the cut.
    for (char16_t const* const value : {u"1", u"2", u""}) {
      SCOPED_TRACE(testing::Message() << way << " " << unistring(value).ToUTF8());
      DBTransaction changes;
      for (DBRecordCursor& thing : things) {
        if (unistring(value) == u"1") {
          ASSERT_EQ(thing.Create(changes), 0);
        }
        ASSERT_EQ(*value ? Put(changes, thing, u"n", value) : thing.Delete(changes), 0);
      }
      for (auto& host : hosts) (isStored ? host->after : host->before) = cut;
      EXPECT_EQ(changes.Commit(), kErrorHostLost);
      // The guest can't know yet what has been stored, so no row is dropped.
      EXPECT_EQ(changes.GetRowCount(), 3);
      for (auto& host : hosts) host->before = host->after = nothing;
      for (std::size_t i : {0, 1}) ASSERT_EQ(session.ReconnectFile(*users[i]), 0);
      EXPECT_EQ(changes.RelockRecords(), 0);
      // Only after reconnecting does it show what the hosts have. Nothing stored leaves 3 rows,
      // one host's part leaves 2, and both parts of a combined commit leave just the one of the
      // local file.
      EXPECT_EQ(changes.GetRowCount(), !isStored ? 3 : areTogether ? 1 : 2);
      EXPECT_EQ(changes.Commit(), 0);
      for (std::size_t i : {0, 1, 5}) {
        std::string found;
        // Joins the values of all records, so a record stored twice would read 11 instead of 1.
        for (DBRecordCursor all(i < 2 ? *shared[i] : *users[i], tables[i]); all.GetNext();)
          found += Get(all, u"n");
        EXPECT_EQ(found, unistring(value).ToUTF8()) << i;
      }
    }
  }
}

// By the time that he is back somebody else works with what one host has stored, or has changed what the other one has not.
TEST_F(CommitOfManyPlacesTest, WhatIsStoredIsDoneWhateverOthersDoMeanwhile) {
  others.SetSessionName(u"Somebody else");  // else it would be waited for as a former login
  for (bool const isRefused : {false, true}) {
    SCOPED_TRACE(isRefused);
    DBTransaction changes;
    std::vector<DBRecordCursor> things;
    for (std::size_t const i : {0, 1, 5}) {
      DBRecordCursor& thing = things.emplace_back(*users[i], tables[i]);
      ASSERT_EQ(thing.Create(changes), 0);
      ASSERT_EQ(Put(changes, thing, u"n", u"1"), 0);
    }
    if (isRefused) {
      ASSERT_EQ(changes.Commit(), 0);
      for (DBRecordCursor& thing : things) ASSERT_EQ(Put(changes, thing, u"n", u"2"), 0);
    }
    // 2 is no host, so the assertion below notices if neither of them has stored anything.
    std::size_t stored = 2;  // either may be asked first
    for (std::size_t const i : {0, 1}) {
      hosts[i]->after = [&, i] {
        stored = i;
        CutLines();
      };
    }
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
    for (auto& host : hosts) host->after = [] {};
    ASSERT_LT(stored, 2u);

    DBTransaction his;
    // If refused, he changes the record that was not stored. Otherwise he takes the one that was.
    std::size_t const place = isRefused ? 1 - stored : stored;
    DBRecordCursor theirs(*shared[place], tables[place], things[place].GetRowKey());
    // The lost guest's lock may last a little longer, so this is tried until it is gone.
    EXPECT_TRUE(WaitFor([&] { return Put(his, theirs, u"n", u"9") == 0; }));
    if (isRefused) {
      EXPECT_EQ(his.Commit(), 0);
    }
    for (std::size_t const i : {0, 1}) ASSERT_EQ(session.ReconnectFile(*users[i]), 0);
    // The record that somebody else has changed can't be taken back, which gives 307. An edit of
    // the stored one doesn't matter, as it is done with.
    EXPECT_EQ(changes.RelockRecords(), isRefused ? 307 : 0);
    EXPECT_EQ(changes.GetRowCount(), 2);
    // The stored record has left the transaction in both cases. The other host's and the local one
    // are the two rows.
    EXPECT_FALSE(changes.IsHeld(*users[stored], things[stored].GetBaseTableKey()));
    EXPECT_EQ(changes.Commit(), isRefused ? 307 : 0);
    changes.Abort();
    his.Abort();
    // His 9 is either at the other host or given up by now, so this is what the interrupted commit
    // has stored.
    EXPECT_EQ(Get(DBRecordCursor(*shared[stored], tables[stored], things[stored].GetRowKey()), u"n"),
              isRefused ? "2" : "1");
  }
}

}  // namespace
}  // namespace Velmar
