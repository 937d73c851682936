#include <atomic>
#include <cerrno>
#include <filesystem>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <thread>

#include "../support/FileFaults.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "../support/WaitFor.h"
#include "DBBaseDirectory.h"
#include "DBExpressionEnv.h"
#include "DBExternalFunctions.h"
#include "DBPrivileges.h"
#include "DBQueryProgram.h"
#include "DBValueList.h"
#include "Desk.h"
#include "HearingSession.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCFileList.h"
#include "SharedShop.h"
#include "support/ApplicationInfo.h"
#include "support/Digits.h"
#include "support/WatchedCall.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostLogin.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/Hosts.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/storage/EngineEvents.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {
namespace {

using HostTest = SharedShop;

class ServerTest : public HostTest {
protected:
  ServerTest() { ApplicationInfo::SetApplicationType(ApplicationInfo::kServer); }
  ~ServerTest() override { ApplicationInfo::SetApplicationType(mFormer); }

private:
  int const mFormer = ApplicationInfo::GetApplicationType();
};

TEST_F(HostTest, GuestsWorkWithTheRightsOfTheirAccounts) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(file->GuestCount(), 1u);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_FALSE(remote->HasGlobalAccess());
  {
    // As somebody else he keeps what he has open.
    DBTransaction changes;
    DBRecordCursor order(*remote, orders);
    ASSERT_TRUE(order.GetNext());
    ASSERT_EQ(order.OpenRow(changes), 0);
    EXPECT_EQ(remote->Relogin({u"Admin", u"guess"}, false, 1), 212);
    EXPECT_EQ(remote->Relogin({u"Admin", u""}, false, 1), 0);
    EXPECT_TRUE(remote->HasGlobalAccess());
    DBTransaction mine;
    DBRecordCursor same(*file, orders, order.GetRowKey());
    EXPECT_EQ(same.OpenRow(mine), 301);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 4 x 7 = 28");
  EXPECT_EQ(hers.CloseFileUser(remote), 0);
  EXPECT_EQ(file->GuestCount(), 0u);
}

// A window that was forgotten may hold on to the use of the file that its session has left, and keeps no later one there.
TEST_F(HostTest, AFormerUseOfTheFileKeepsNobodyAtTheHost) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> former;
  std::shared_ptr<DBFileUser> anew;
  ASSERT_EQ(hers.OpenFileUser(former, path), 0);
  former->Disconnect({}, false);
  ASSERT_EQ(hers.OpenFileUser(anew, path), 0);
  EXPECT_EQ(file->GuestCount(), 1u);
  EXPECT_EQ(hers.CloseFileUser(anew), 0);
  EXPECT_TRUE(WaitFor([&] { return file->GuestCount() == 0; }));
  ASSERT_EQ(hers.OpenFileUser(anew, path), 0);
  former.reset();
  EXPECT_EQ(file->GuestCount(), 1u);
  EXPECT_EQ(GetOrders(*anew), GetOrders(*file));
}

// Whoever waits until the last one has left may take the file away then.
TEST_F(HostTest, GuestsCountUntilTheyHaveLetTheFileGo) {
  struct Watch : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation != kClose || std::this_thread::get_id() == guest) return 0;
      ++closed;  // his temporary file, by a thread of the host
      counted = file->GuestCount();
      hasToldTooEarly = HasTold();
      return 0;
    }
    void After(Operation, int) override {}
    bool HasTold() const {
      bool hasTold = false;
      while (std::unique_ptr<Msg> const event{events->TryGetMsg()})
        hasTold = hasTold || event->GetCode() == DBEventSender::kLastLogout;
      return hasTold;
    }
    std::shared_ptr<MsgQ> const events = std::make_shared<MsgQ>();
    std::atomic<bool> hasToldTooEarly{false};
    std::thread::id const guest = std::this_thread::get_id();
    DBFileUser* file = nullptr;
    std::atomic<int> closed{0};
    std::atomic<std::uint32_t> counted{0};
  } watch;
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  watch.file = file.get();
  EngineEventSender::SetEngineEventQ(watch.events);
  for (bool const isLost : {false, true}) {
    SCOPED_TRACE(isLost);
    watch.closed = 0;
    watch.counted = 0;
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
    GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
    RCConnectionPtr const line(&index.GetGuests(file->GetSerialNumber()).front()->GetConnection());
    FileWatcher::sWatcher = &watch;
    if (isLost) {
      std::jthread([&] { index.RemoveAll(*line); }).join();
    } else {
      EXPECT_EQ(hers.CloseFileUser(remote), 0);
    }
    EXPECT_TRUE(WaitFor([&] { return file->GuestCount() == 0; }));
    WatchedCall::EndWatch();
    EXPECT_FALSE(watch.hasToldTooEarly);
    EXPECT_TRUE(isLost || WaitFor([&] { return watch.HasTold(); }));
    EXPECT_EQ(watch.closed, 1);
    EXPECT_EQ(watch.counted, 1u);
  }
  EngineEventSender::SetEngineEventQ({});
}

// They come in several pieces, behind others that are there.
TEST_F(HostTest, LongRecordsLeaveTheOthersInPlace) {
  for (int i = 0; i < 40; ++i) AddOrder(unistring(60000, static_cast<char16_t>(u'a' + i % 26)), u"1", u"2");
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  Orders const all = GetOrders(*file);
  for (int time = 0; time < 2; ++time) EXPECT_TRUE(GetOrders(*remote) == all) << time;
}

// Short records go there along with their commit, long ones before it.
TEST_F(HostTest, CommitsOfAnyLengthArrive) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  for (std::size_t const length : {10u, 15'000u, 40'000u, 700'000u, 3u}) {
    DBTransaction transaction;
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(2));
    ASSERT_EQ(Put(order, transaction, u"Customer", unistring(length, u'x')), 0);
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Customer", unistring(length, u'y')), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    EXPECT_TRUE(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(2)), u"Customer") ==
                std::string(length, 'x'));
    EXPECT_TRUE(Get(DBRecordCursor(*file, orders, order.GetRowKey()), u"Customer") ==
                std::string(length, 'y'));
  }
}

// The host looks at what must be unique, even when nobody did so here; the records stay his until he has corrected them.
TEST_F(HostTest, WhoIsRefusedKeepsHisRecords) {
  AddFields({{u"Code", kDataText, DBField::kIndexed, DBField::kUnique}});
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBTransaction changes;
  auto const put = [&](std::uint64_t row, char16_t const* code) {
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(row));
    DBField const field = FieldOf(order, u"Code");
    DBData value;
    EXPECT_EQ(value.SetAsText(unistring(code), remote->GetLocale()), 0);
    return order.PutData(changes, value, DBFieldSpec(orders, field.GetKey()), field, nullptr, false);
  };
  ASSERT_EQ(put(1, u"same"), 0);
  ASSERT_EQ(put(2, u"same"), 0);
  EXPECT_EQ(changes.Commit(), 504);
  DBTransaction others;
  EXPECT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).OpenRow(others), 301);
  ASSERT_EQ(put(2, u"other"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  AddFields({{u"Colour", kDataText}});  // nothing is left that would keep others off
}

// Nobody else has looked whether other records have a value. And what holds for programs, too, no guest can let pass.
TEST_F(HostTest, GuestsLetNothingPassButWhatTheyAreAskedFor) {
  struct : InteractiveErrorHandler {
    void Process(Error& error) override {
      if (letPass.contains(error.GetCode())) error = 0;
    }
    std::set<int> letPass;
  } handler;
  AddFields({{u"Code", kDataText, 0, DBField::kUnique}, {u"Place", kDataText, 0, DBField::kNotEmpty}});
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBTransaction changes;
  for (std::uint64_t const row : {1, 2}) {
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(row));
    ASSERT_EQ(Put(order, changes, u"Code", u"same"), 0);
  }
  handler.letPass = {509};
  EXPECT_EQ(changes.Commit(&handler), 504);
  handler.letPass = {504, 509};
  EXPECT_EQ(changes.Commit(&handler), 0);

  AddFields({{u"Needed", kDataText, 0, DBField::kNotEmpty | DBField::kStrictType}});
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Customer", u"Cem"), 0);
  EXPECT_EQ(changes.Commit(&handler), 509);
  ASSERT_EQ(Put(order, changes, u"Needed", u"yes"), 0);
  EXPECT_EQ(changes.Commit(&handler), 0);
}

// What one host has stored he can't take back when the next one refuses.
TEST_F(HostTest, FilesOfHostsGetAllOrNothingOfWhatRulesRefuse) {
  AddFields({{u"Code", kDataText, 0, DBField::kUnique}});
  std::shared_ptr<DBFileUser> shared[] = {file, nullptr}, remote[2];
  ASSERT_EQ(file->Copy(engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(session.OpenFileUser(shared[1], engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(shared[1]->SetShareable(true), 0);
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  DBTransaction changes;
  DBField const code = FieldOf(DBRecordCursor(*file, orders), u"Code");
  auto const putCode = [&](DBRecordCursor& order,
                           unistring const& text) {  // whether it is there already or not
    DBData value;
    EXPECT_EQ(value.SetAsText(text, file->GetLocale()), 0);
    EXPECT_EQ(order.PutData(changes, value, DBFieldSpec(orders, code.GetKey()), FieldOf(order, u"Code"),
                            nullptr, false),
              0);
  };
  std::vector<DBRecordCursor> made;
  for (int i : {0, 1}) {
    path.SetName(i == 0 ? u"Shop" : u"Stock");
    ASSERT_EQ(hers.OpenFileUser(remote[i], path), 0);
    DBRecordCursor first(*remote[i], orders, HBSerialKey<9>(1));
    putCode(first, u"taken");
    ASSERT_EQ(changes.Commit(), 0);
    made.emplace_back(*remote[i], orders);
  }
  for (DBRecordCursor& order : made) ASSERT_EQ(order.Create(changes), 0);
  for (int taken : {0, 1}) {
    for (int i : {0, 1}) putCode(made[static_cast<std::size_t>(i)], i == taken ? u"taken" : u"free");
    EXPECT_EQ(changes.Commit(), 504);
    EXPECT_EQ(changes.GetRowCount(), 2);
    for (auto const& each : shared) EXPECT_EQ(GetOrders(*each).size(), 2u);
  }
  putCode(made[1], u"free");
  EXPECT_EQ(changes.Commit(), 0);
  for (auto const& each : shared) EXPECT_EQ(GetOrders(*each).size(), 3u);
}

// The folder of temporary files may be full. Then he loses the file, and nobody looks at it any more. What he had begun to change is
// everybody's again.
TEST_F(HostTest, ACopyMayBreak) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  {
    DBTransaction changes;
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(changes.Add(order), 0);
    remote->GetMainFile()->ForceClose(kErrorDiskFull);
    EXPECT_FALSE(remote->IsOpen());
    changes.Abort();
    DBTransaction others;
    DBRecordCursor same(*file, orders, HBSerialKey<9>(1));
    EXPECT_EQ(others.Add(same), 0);
  }
  static_cast<void>(hers.CloseFileUser(remote));
  remote.reset();
  DBHostedFile::FollowConnections();
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
}

// Who has lost the file where lists and long values lie can save what he has entered, here as where he works beside the host.
TEST_F(HostTest, AFullDiskKeepsNothingThatIsEntered) {
  UniversalPath const place = file->GetUniversalPath();
  for (UniversalPath const& from : {place, path}) {
    DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
    std::shared_ptr<DBFileUser> remote;
    ASSERT_EQ(hers.OpenFileUser(remote, from), 0);
    unistring const quantity = from == place ? u"5" : u"6";
    DBTransaction changes;
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    DBRecordCursor made(*remote, orders);
    ASSERT_EQ(Put(order, changes, u"Quantity", quantity), 0);
    ASSERT_EQ(made.Create(changes), 0);
    ASSERT_EQ(Put(made, changes, u"Quantity", quantity), 0);
    remote->GetTempFile()->ForceClose(kErrorDiskFull);
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Quantity"), quantity.ToUTF8());
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, made.GetRowKey()), u"Quantity"), quantity.ToUTF8());
  }
}

// While one exists no disk has room for what files are to write.
struct NoRoomToFlush : FileWatcher {
  NoRoomToFlush() { sWatcher = this; }
  ~NoRoomToFlush() override { WatchedCall::EndWatch(); }
  int Before(Operation operation, int descriptor, std::int64_t, std::size_t& size) override {
    std::string const place = "/proc/self/fd/" + std::to_string(descriptor);
    return operation == kWrite && size > 4096 && std::filesystem::read_symlink(place).extension() == ".flush"
               ? ENOSPC
               : 0;
  }
  void After(Operation, int) override {}
};

TEST_F(HostTest, GuestsHearThatTheDiskOfTheirHostIsFull) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Customer", unistring(1'000'000, u'x')), 0);
  {
    NoRoomToFlush const disk;
    EXPECT_EQ(changes.Commit(), kErrorDiskFull);
  }
  EXPECT_EQ(changes.Commit(), 0);
}

TEST_F(HostTest, GuestsHearThatThereIsNoRoomForWhatFollowsTheirFields) {
  std::uint64_t const usual = DBSession::GetMinDiskSpaceForWrites();
  QuadChar const fills("Fill");
  auto const fill = [](short, DBExpressionEnv const&, DBDataVect const&, DBData&) -> short {
    DBSession::SetMinDiskSpaceForWrites(UINT64_MAX);
    return 0;
  };
  ASSERT_EQ(DBExternalFunctions::RegisterExternalFunction(fills, 1, u"FillDisk", u"FillDisk ( number )", {},
                                                          1, 1, 0, fill),
            0);
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBSchema schema(*remote);
  ASSERT_EQ(schema.Open(), 0);
  AddFields(schema, {{u"Same", kDataNumber, 0, 0, u"FillDisk ( Quantity )"}});
  EXPECT_EQ(schema.Commit(), kErrorDiskFull);
  DBSession::SetMinDiskSpaceForWrites(usual);
  EXPECT_FALSE(schema.IsOpen());
  EXPECT_TRUE(FieldOf(DBRecordCursor(*remote, orders), u"Same").Exists());
  DBExternalFunctions::UnRegisterExternalFunction(fills, 1);
}

TEST_F(HostTest, GuestsKeepTablesThatTheirHostHasNoRoomToDelete) {
  // Written one by one, since their host has taken the room for some of them already.
  for (int i = 0; i < 4; ++i) {
    DBTransaction changes;
    DBRecordCursor order(*file, orders);
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Customer", unistring(1'000'000, u'x')), 0);
    ASSERT_EQ(changes.Commit(), 0);
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  }
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBSchema schema(*remote);
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  ASSERT_EQ(DBTable(schema.GetTableCatalog(), orders).Delete(), 0);
  {
    NoRoomToFlush const disk;
    EXPECT_EQ(schema.Commit(), kErrorDiskFull);
    EXPECT_TRUE(schema.IsOpen());
    // By the same number he would take what he has sent for stored.
    DBFile::SchemaChange change(remote->GetMainFile());
    remote->GetHost()->NoteEdited(*remote, orders);
    EXPECT_EQ(change.End(), 8510);
  }
  EXPECT_EQ(GetOrders(*remote).size(), 6u);
  EXPECT_EQ(schema.Commit(), 0);
  file->FollowSchema();
  EXPECT_FALSE(file->GetTableCatalog().TableExists(orders));
}

// They would go with the file.
TEST_F(HostTest, GuestsKeepDefinitionsWhenTheirHostsFileHasBeenDeletedMeanwhile) {
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBSchema schema(*remote);
  ASSERT_EQ(schema.Open(), 0);
  AddFields(schema, {{u"Note", kDataText}});
  ASSERT_EQ(engine.GetPath().Delete(), 0);
  EXPECT_EQ(schema.Commit(), 8510);
  EXPECT_TRUE(schema.IsOpen());
}

TEST_F(HostTest, GuestsKeepDefinitionsThatTheirHostHasNoRoomFor) {
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBValueList list(*remote, KUnknown);
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.SetName(u"Streets"), 0);
  list.SetType(DBValueList::kCustomValues);
  list.SetCustomListData(Text(unistring(1'000'000, u'x')));
  {
    NoRoomToFlush const disk;
    EXPECT_EQ(list.Commit(false), 8510);
  }
  EXPECT_EQ(list.Commit(), 0);
  file->FollowSchema();
  EXPECT_FALSE(file->GetValueListCatalog().GetKeyByName(u"Streets") == KUnknown);
}

// The host may lose its temporary file to a full disk, too, and get no other. What he couldn't take hasn't been done.
TEST_F(HostTest, NothingPassesForDoneThatAFullDiskHasKeptFromIt) {
  constexpr int kCommit = 70;
  constexpr int kReadRecords = 92;
  struct Rules final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      if (call.GetOpCode() != refused) return usual.PerformAs(call, perform);
      HBEngine::sEngine->GetGlobalTempFile()->ForceClose(kErrorDiskFull);
      disk->Fail(FileFaults::kWrite, 1, ENOSPC, true);
      usual.PerformAs(call, perform);
      disk->RestorePower();
    }
    void AddNews(RCConnection& guest) override { usual.AddNews(guest); }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
    FileFaults* disk = nullptr;
    std::atomic<int> refused{0};
  } static rules;
  FileFaults disk;
  rules.disk = &disk;
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  Orders const before = GetOrders(*file);
  ASSERT_EQ(GetOrders(*remote), before);
  RCNetworkStack::Get().SetCallRules(&rules);
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  rules.refused = kCommit;
  EXPECT_NE(changes.Commit(), 0);
  EXPECT_EQ(changes.GetRowCount(), 1);
  EXPECT_EQ(GetOrders(*file), before);
  {
    RCTransaction forged(*remote, kCommit, 100);  // brings nothing, for which there is no room either
    forged.Push(std::uint32_t{0});
    forged.Push(std::uint64_t{0});
    forged.Push(std::uint64_t{0});
    forged.Push(std::int16_t{-1});
    forged.Push(KNull);
    forged.Push(std::uint8_t{1});
    forged.Push(std::uint32_t{1});
    EXPECT_EQ(forged.Send(), 0);
  }
  rules.refused = 0;
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_NE(GetOrders(*file), before);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  AddOrder(unistring(300'000, u'x'), u"1", u"1");  // longer than what travels without that file
  remote->GetHost()->TakeNews();
  rules.refused = kReadRecords;
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(3)), u"Customer"), "#20603");
  rules.refused = 0;
  static HostRules usual;
  RCNetworkStack::Get().SetCallRules(&usual);
}

// Whatever anybody sends who has not logged in: he is told which files there are, and what their passwords are hidden with.
TEST_F(HostTest, NobodyGetsAnythingBeforeALogin) {
  RCConnectionPtr const connection = Connect();
  RCOpen::File opened;
  ASSERT_EQ(RCOpen(connection).Call(path, {}, opened), 0);
  HBKey<15> record;
  record.Concat(orders, KItems, HBSerialKey<9>(1));
  for (int opcode = 1; opcode < 128; ++opcode) {
    if (opcode == 75 || opcode == 77 || opcode == 78 || opcode == 80) continue;
    RCTransaction call(connection, static_cast<signed char>(opcode), 4096, 7, opened.number);
    call.Push(record);
    ASSERT_EQ(call.Send(), 0) << opcode;
    std::string const reply(reinterpret_cast<char const*>(call.GetBuffer()), call.GetTransactionLength());
    EXPECT_EQ(reply.find("Ann"), std::string::npos) << opcode;
    EXPECT_LT(reply.size(), 40u) << opcode;
  }
}

// Whatever a guest's process sends when he has logged in, too: the host goes on, and nobody learns or does more than he may.
TEST_F(HostTest, NothingThatGuestsSendHurtsTheHost) {
  std::mt19937 random(4711);
  auto const choose = [&](std::uint32_t below) { return static_cast<std::uint32_t>(random() % below); };
  AddGuest(u"Reader", u"pear", DBPrivileges::KReadOnly());
  Orders const before = GetOrders(*file);
  DBSession hers(DBAuthenticationInfo(u"Reader", u"pear"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  RCConnectionPtr const connection(remote->GetHost()->GetConnection());
  std::int32_t const number = remote->GetHost()->GetFileId();
  HBKey<2> const places[] = {KAccess, KItems, KIndex, KStatus, KRequests, KCatalog, KGlobal, KMasterList};
  for (int round = 0; round < 3000; ++round) {
    auto const opcode = static_cast<signed char>(1 + choose(127));
    if (opcode == 80 || opcode == 81) continue;  // he stays
    RCTransaction call(connection, opcode, 4096, choose(8) == 0 ? choose(9) : hers.GetSessionID(), number);
    for (std::uint32_t count = choose(9); count > 0; --count) {
      HBKey<30> key(KNull);
      switch (choose(7)) {
        case 0:
          call.Push(static_cast<std::uint8_t>(choose(256)));
          break;
        case 1:
          call.Push(static_cast<std::uint16_t>(choose(100)));
          break;
        case 2:
          call.Push(choose(2) ? static_cast<std::uint32_t>(number) : static_cast<std::uint32_t>(random()));
          break;
        case 3:
          call.Push(std::uint64_t{choose(3)} << choose(64));
          break;
        case 4:
          call.Push(unistring(choose(40), u'x'));
          break;
        default:
          key.Append(choose(2) ? HBKey<10>(orders) : HBKey<10>(places[choose(8)]));
          for (std::uint32_t more = choose(4); more > 0; --more) key.Append(places[choose(8)]);
          call.Push(key);
      }
    }
    static_cast<void>(call.Send());
  }
  EXPECT_EQ(GetOrders(*file), before);
  EXPECT_EQ(GetOrders(*remote), before);
  AddOrder(u"Cleo", u"1", u"100");
  EXPECT_EQ(GetOrders(*file).size(), 3u);
}

// Nor what his formulas and lists don't need: all logins of a process share what it has got.
TEST_F(HostTest, WhatALoginMayNotSeeStaysWithTheHost) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"No orders"), 0);
  set.SetTableAccess(orders, DBAccess());
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Eve", u"pear", set.GetKey());
  DBSession hers(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> here;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(here, engine.GetPath()), 0);
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*here));

  RCConnectionPtr const connection(remote->GetHost()->GetConnection());
  auto const download = [&](HBAbstractKey const& place, std::string& tree) {
    HBTempPosition got;
    HBPosition::NodeState state = HBPosition::kNoNode;
    Error const error = RCDownloadFromHost(connection, hers.GetSessionID(), remote->GetHost()->GetFileId())
                            .Call(place, got, place, state);
    got.ReadTree(place, tree, 1 << 20);
    return error.GetCode();
  };
  std::string tree;
  for (HBKey<2> const* const below : {&KItems, &KIndex, &KLibrary}) {
    HBKey<15> place;
    place.Concat(orders, *below);
    EXPECT_EQ(download(place, tree), 0);
    EXPECT_EQ(tree, "");
  }
  EXPECT_EQ(download(orders, tree), 0);
  EXPECT_EQ(tree, "");
  ASSERT_EQ(download(KUserAccounts, tree), 0);
  EXPECT_NE(tree.find("Eve"), std::string::npos);
  HBKey<30> digest(KUserAccounts);
  digest.Append(KItems, remote->GetUserAccountKey());
  digest.Append(KRequests);
  char value[100];
  std::uint32_t size = 0;
  HBPosition(file->GetMainFile(), KNull).Get(digest, value, size, sizeof value);
  ASSERT_GT(size, 30u);
  EXPECT_EQ(tree.find(std::string(value, size)), std::string::npos);

  DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  EXPECT_EQ(GetOrders(*other), GetOrders(*file));
  EXPECT_EQ(GetOrders(*remote), GetOrders(*here));
}

// Whoever may do everything may change accounts from elsewhere. Nobody's password changes by that.
TEST_F(HostTest, AccountsChangeFromElsewhere) {
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  DBSession administrators(DBAuthenticationInfo(u"Admin", u""));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(administrators.OpenFileUser(remote, path), 0);
  DBUserAccount ann(*remote, u"Ann");
  ASSERT_EQ(ann.Open(), 0);
  ASSERT_EQ(ann.SetName(u"Anna"), 0);
  ASSERT_EQ(ann.Commit(), 0);
  AddAccount(*remote, u"Ben", u"pear", DBPrivileges::KReadOnly());
  ASSERT_EQ(administrators.CloseFileUser(remote), 0);
  Reopen();
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession anyone;
  std::shared_ptr<DBFileUser> user;
  for (auto const& [name, password, error] :
       {std::tuple(u"Anna", u"rose", 0), {u"Anna", u"", 212}, {u"Ben", u"pear", 0}, {u"Ann", u"rose", 212}})
    EXPECT_EQ(anyone.OpenFileUser(user, engine.GetPath(), nullptr, {name, password}), error)
        << unistring(name).ToUTF8();
}

// Programs that save the file with its pictures look into its header, whoever has chosen the folders.
TEST_F(HostTest, FoldersChangeFromElsewhere) {
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  DBSession administrators(DBAuthenticationInfo(u"Admin", u""));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(administrators.OpenFileUser(remote, path), 0);
  DBBaseDirectoryCatalog& folders = remote->GetBaseDirectoryCatalog();
  ASSERT_EQ(DBBaseDirectoryEntry(folders, KUnknown).CreateNewEntry(u"Pictures/", true), 0);
  ASSERT_EQ(folders.Commit(), 0);
  std::vector<unistring> paths;
  ASSERT_EQ(DBBaseDirectoryFileHeaderUtility::ReadFile(engine.GetPath(), paths), 0);
  EXPECT_EQ(paths, std::vector<unistring>{u"Pictures/"});
}

// Each of them has read the settings before the others changed some.
TEST_F(HostTest, AdministratorsKeepEachOthersSettings) {
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  DBAuthenticationInfo const administrator(u"Admin", u"");
  DBSession guests(administrator);
  DBSession others;
  std::shared_ptr<DBFileUser> guest;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(guests.OpenFileUser(guest, path), 0);
  ASSERT_EQ(others.OpenFileUser(other, engine.GetPath(), nullptr, administrator), 0);
  file->SetAllowCatalogMods(false);
  file->SavePreferences();
  guest->GetPreferences().flags |= DocumentPrefs::kSharePages;
  guest->SavePreferences();
  other->GetPreferences().keys[2] = KEnd;
  other->SavePreferences();
  guest->GetPreferences().number7 = 2;  // bit 1 comes, and bit 0 goes
  guest->SavePreferences();
  other->GetPreferences().number7 = 5;  // bit 2 comes
  for (DBFileUser* const user : {other.get(), file.get(), guest.get()}) {
    user->SavePreferences();
    DocumentPrefs const& known = user->GetPreferences();
    EXPECT_EQ(known.flags,
              DocumentPrefs().flags | DocumentPrefs::kSharePages | DocumentPrefs::kNoCatalogMods);
    EXPECT_EQ(known.keys[2], KEnd);
    EXPECT_EQ(known.number7, 6);
  }
  std::uint32_t const version = file->GetMainFile()->GetSchemaVersion();
  file->SavePreferences();
  EXPECT_EQ(file->GetMainFile()->GetSchemaVersion(), version) << "all read everything anew";
}

// An administrator forbids changes of definitions. What others have changed and not saved stays.
TEST_F(HostTest, EverybodyHearsOfSettings) {
  ASSERT_TRUE(file->EnableQnappWithFullAccess());
  DBAuthenticationInfo const administrator(u"Admin", u"");
  DBSession his(administrator);
  DBSession hers(administrator);
  std::shared_ptr<DBFileUser> user;
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(user, path), 0);
  ASSERT_EQ(hers.OpenFileUser(other, path), 0);
  for (DBFileUser* const saver : {user.get(), file.get()}) {
    bool const allows = !saver->AllowsCatalogMods();
    other->SetFieldViewAscending(allows);
    saver->SetAllowCatalogMods(allows);
    saver->SavePreferences();
    for (DBFileUser* const each : {file.get(), user.get(), other.get()})
      EXPECT_TRUE(WaitFor([&] {
        each->GetSession().ProcessNotifications();
        return each->AllowsCatalogMods() == allows;
      }));
    EXPECT_EQ(other->GetFieldViewAscending(), allows);
  }
}

// What a process says of itself opens nothing.
// By name, session and line: nobody stays for ever who has gone, or whose place another one has taken.
TEST_F(ServerTest, ApplicationsHearWhoIsThere) {
  auto const events = std::make_shared<MsgQ>();
  EngineEventSender::SetEngineEventQ(events);
  DBSession hers;
  hers.SetSessionName(u"Desk");
  DBAuthenticationInfo const ann(u"Ann", u"rose");
  for (bool const connects : {true, false}) {
    SCOPED_TRACE(connects);
    RCConnectionPtr connection;
    std::shared_ptr<DBFileUser> remote;
    if (connects) {
      ASSERT_EQ(hers.ConnectToServer(address, ann, connection), 0);
    }
    ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, ann), 0);
    EXPECT_EQ(remote->Relogin({u"Admin", u"guess"}, false, 1), 212);
    EXPECT_EQ(remote->Relogin({u"Admin", u""}, false, 1), 0);
    EXPECT_EQ(hers.CloseFileUser(remote), 0);
    std::string heard;
    std::set<std::uint32_t> sessions;
    EXPECT_TRUE(WaitFor([&] {
      bool isLast = false;
      while (std::unique_ptr<Msg> const event{events->TryGetMsg()}) {
        auto const& login = static_cast<EngineEventMsg const&>(*event);
        if (login.GetConnectionId() == 0) continue;  // what this process says as a guest
        heard += std::to_string(event->GetCode()) + " " + login.GetAccountName().ToUTF8() + " ";
        if (login.GetParamThree() != 0) heard += std::to_string(login.GetParamThree()) + " ";
        EXPECT_EQ(login.GetSessionName(), u"Desk") << heard;
        sessions.insert(login.GetSessionId());
        isLast = event->GetCode() == DBEventSender::kLastLogout;
      }
      return isLast;
    }));
    EXPECT_EQ(heard, connects ? "1 Ann 30 Ann 31 Admin 212 32 Ann 30 Admin 32 Admin 2 Admin "
                              : "30 Ann 1 Ann 31 Admin 212 32 Ann 30 Admin 32 Admin 2 Admin ");
    EXPECT_EQ(sessions, (std::set{hers.GetSessionID()}));
  }
}

TEST_F(ServerTest, CredentialsOfTheHostAreNothingFromOutside) {
  DBSession stranger;
  std::shared_ptr<DBFileUser> remote;
  DBAuthenticationInfo const own(DBAuthenticationInfo::kDefaultAdministrator);
  EXPECT_NE(stranger.OpenFileUser(remote, path, nullptr, own), 0);
  RCFileListResults wanted;
  wanted.address = address;
  wanted.credentials = own;
  DBUserAccountCatalog::SetRequiresLoginForFileList(true);
  EXPECT_EQ(stranger.GetRemoteFileList(wanted), 18);
  wanted.credentials = {u"Ann", u"guess"};
  EXPECT_EQ(stranger.GetRemoteFileList(wanted), 9);
  wanted.credentials = {u"Ann", u"rose"};
  EXPECT_EQ(stranger.GetRemoteFileList(wanted), 0);
  ASSERT_EQ(wanted.files.size(), 1u);
  EXPECT_EQ(wanted.files.front().GetPath().GetName(), u"Shop");
  DBUserAccountCatalog::SetRequiresLoginForFileList(false);
}

TEST_F(ServerTest, WhoGuessesIsLockedOut) {
  for (int guess = 0; guess < 7; ++guess) {
    DBSession stranger;
    std::shared_ptr<DBFileUser> remote;
    unistring const password = unistring::FromASCII("guess" + std::to_string(guess));
    EXPECT_EQ(stranger.OpenFileUser(remote, path, nullptr, {u"ann", password}), guess < 5 ? 212 : 214)
        << guess;
  }
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 214);
  EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Admin", u""}), 0) << "others are";
}

// Whatever the host's application makes of what he sends along.
TEST_F(ServerTest, WhoGuessesForANewPasswordIsLockedOut) {
  DBSession stranger(DBAuthenticationInfo(u"Admin", u""));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(stranger.OpenFileUser(remote, path), 0);
  DBUserAccountCatalog::SetExternalAuthenticator(
      [](DBFileUser const*, DBAuthenticationInfo&, HBAbstractKey&, unsigned, RCConnection const*) {
        return DBError(kErrorWrongAccount);
      });
  unistring const wanted(u"mine");
  for (int guess = 0; guess < 7; ++guess) {
    DBAuthenticationInfo credentials(u"Ann", ToDigits(guess));
    credentials.SetNTAuthentication("?", 1);
    HBKey<255> account(KNull);
    EXPECT_EQ(remote->GetHost()->Login(*remote, credentials, &wanted, account), guess < 5 ? 212 : 214)
        << guess;
  }
  DBUserAccountCatalog::SetExternalAuthenticator(nullptr);
}

// An application that checks logins itself may leave passwords to the file.
TEST_F(ServerTest, WhoGuessesPastTheApplicationIsLockedOut) {
  DBSession stranger(DBAuthenticationInfo(u"Admin", u""));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(stranger.OpenFileUser(remote, path), 0);
  DBUserAccountCatalog::SetExternalAuthenticator([](DBFileUser const* user, DBAuthenticationInfo& credentials,
                                                    HBAbstractKey& account, unsigned, RCConnection const*) {
    return DBUserAccountCatalog::InternalAuthenticator(user, credentials, account);
  });
  for (int guess = 0; guess < 7; ++guess) {
    DBAuthenticationInfo credentials(u"Ann", ToDigits(guess));
    credentials.SetNTAuthentication("?", 1);
    HBKey<255> account(KNull);
    EXPECT_EQ(remote->GetHost()->Login(*remote, credentials, nullptr, account), guess < 5 ? 212 : 214)
        << guess;
  }
  DBUserAccountCatalog::SetExternalAuthenticator(nullptr);
}

// One that was lost and is back, and one that was opened meanwhile.
TEST_F(HostTest, WhoClosesOneCopyWaitsForNoEditOfTheOther) {
  DBSession sessions[] = {DBSession(DBAuthenticationInfo(u"Ann", u"rose")),
                          DBSession(DBAuthenticationInfo(u"Ann", u"rose"))};
  std::shared_ptr<DBFileUser> copies[2];
  ASSERT_EQ(sessions[0].OpenFileUser(copies[0], path), 0);
  RCNetworkStack::Get().GetConnectionList().DisconnectAll();
  DBHostedFile::FollowConnections();
  ASSERT_EQ(sessions[1].OpenFileUser(copies[1], path), 0);
  ASSERT_EQ(sessions[0].ReconnectFile(*copies[0]), 0);
  ASSERT_NE(copies[0]->GetMainFile(), copies[1]->GetMainFile());
  DBHost& host = *copies[0]->GetHost();
  ASSERT_EQ(host.GetConnection(), copies[1]->GetHost()->GetConnection());
  host.BeginEdit();
  DBHostedFile::FollowEdits(*host.GetConnection(), host.GetFileId(), 1);  // once this edit has ended
  std::atomic<bool> isClosed{false};
  std::jthread const closing([&] {
    EXPECT_EQ(sessions[1].CloseFileUser(copies[1]), 0);
    isClosed = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isClosed.load(); }));
  static_cast<void>(host.EndEdit(kErrorCancelled));
}

using HostThreadsTest = HostTest;
TEST_F(HostThreadsTest, HearsOfChangesWhileOthersAskWhoMayComeIn) {
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(DBSession::GetNetHostSession(true)->OpenFileUser(opened, engine.GetPath()), 0);
  auto& own = static_cast<NetHostInternalFileUser&>(*opened);
  std::jthread const news([&](std::stop_token const& end) {
    while (!end.stop_requested()) own.NotifyCatalogChange(KUserAccounts, false);
  });
  for (int i = 0; i < 100; ++i) {
    NetHostInternalFileUser::Question const question(own);
    EXPECT_TRUE(DBUserAccount(own, u"Ann").IsEnabled());
  }
}

// At somebody who shares a file of his own people may try longer. Programs can't.
TEST_F(HostTest, WhoGuessesOnAndOnIsLockedOut) {
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(DBSession::GetNetHostSession(true)->OpenFileUser(opened, engine.GetPath()), 0);
  auto& own = static_cast<NetHostInternalFileUser&>(*opened);
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"guess"}), 212);
  for (int guess = 2; guess <= 50; ++guess) {
    DBAuthenticationInfo other(u"Ann", ToDigits(guess));
    other.SetPrivilegeExtension(u"qnapp");
    EXPECT_EQ(own.IncrementBadAttemptCount(other, u"127.0.0.1"), guess == 50) << guess;
  }
  EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 214);
}

// By the kind of client and the address, so that nobody locks out the others.
TEST_F(ServerTest, GuessesAreCountedByWhereTheyComeFrom) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(true);
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(host->OpenFileUser(opened, engine.GetPath()), 0);
  auto& own = static_cast<NetHostInternalFileUser&>(*opened);
  auto const guess = [&](char16_t const* name, char16_t const* password, char16_t const* from) {
    return own.IncrementBadAttemptCount({name, password}, from);
  };
  for (char16_t const* const password : {u"a", u"b", u"b", u"c", u"", u"c"})
    EXPECT_FALSE(guess(u"Ann", password, u"::1"));
  EXPECT_FALSE(own.IsAtBadAttemptLimit({u"ANN", u""}, u"::1"));
  EXPECT_TRUE(guess(u"aNN", u"d", u"::1"));
  EXPECT_FALSE(guess(u"Ann", u"e", u"::1")) << "it was the fifth before";
  EXPECT_TRUE(own.IsAtBadAttemptLimit({u"Ann", u"rose"}, u"::1"));
  EXPECT_FALSE(own.IsAtBadAttemptLimit({u"Ann", u"rose"}, u"::2"));
  DBAuthenticationInfo other(u"Ann", u"rose");
  other.SetPrivilegeExtension(u"qnxdbc");
  EXPECT_FALSE(own.IsAtBadAttemptLimit(other, u"::1"));
  own.FlushBadAttempts(false);
  EXPECT_TRUE(own.IsAtBadAttemptLimit({u"Ann", u"rose"}, u"::1"));
  own.FlushBadAttempts(true);
  EXPECT_FALSE(own.IsAtBadAttemptLimit({u"Ann", u"rose"}, u"::1"));
  for (char16_t const* const kind : {u"a", u"b", u"c", u"d", u"e"}) {  // that the file doesn't know
    other = DBAuthenticationInfo(u"Ann", kind);
    other.SetPrivilegeExtension(kind);
    EXPECT_EQ(own.IncrementBadAttemptCount(other, u"::1"), *kind == u'e');
  }
  own.FlushBadAttempts(true);
  for (int i = 1; i <= 50; ++i) {  // that another file accepts: its owner may have set them
    DBAuthenticationInfo const known(u"Ann", ToDigits(i));
    EXPECT_EQ(own.IncrementBadAttemptCount(known, u"::1"), i == 50) << i;
    own.ForgiveBadAttempt(known, u"::1");
  }
  EXPECT_TRUE(own.IsAtBadAttemptLimit({u"Ann", u"rose"}, u"::1"));
}

// A file that refers to this one opens it with the login of whoever works there.
TEST_F(ServerTest, WhoHasThatPasswordInAnotherFileGuessesNothing) {
  std::shared_ptr<DBFileUser> stock;
  ASSERT_EQ(session.CreateFileUser(stock, engine.GetPath("Stock.jkd12")), 0);
  AddAccount(*stock, u"Ann", u"", DBPrivileges::KDataEntry());
  LetGuestsIn(*stock);
  ASSERT_EQ(stock->SetShareable(true), 0);
  UniversalPath toStock;
  MakePathFromNetAddress(toStock, address, u"Stock");
  DBSession others(DBAuthenticationInfo(u"Admin", u""));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(others.OpenFileUser(remote, path), 0);
  HBKey<255> account(KNull);
  for (char16_t const* const password : {u"ash", u"beech", u"elm", u"fir", u"lime", u"pine"}) {
    DBUserAccount ann(*stock, u"Ann");
    ASSERT_EQ(ann.Open(), 0);
    ASSERT_EQ(ann.SetPassword(password, false), 0);
    ASSERT_EQ(ann.Commit(), 0);
    DBAuthenticationInfo credentials(u"Ann", password);
    DBSession hers(credentials);
    std::shared_ptr<DBFileUser> there;
    ASSERT_EQ(hers.OpenFileUser(there, toStock), 0);
    EXPECT_EQ(remote->GetUserAccountCatalog().LoginValid(credentials, account), 212);
  }
  DBAuthenticationInfo own(u"Ann", u"rose");
  EXPECT_EQ(remote->GetUserAccountCatalog().LoginValid(own, account), 0);
}

// Five at once, before the first of them is known to be wrong.
TEST_F(ServerTest, GuessesCountWhileTheyAreTried) {
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(DBSession::GetNetHostSession(true)->OpenFileUser(opened, engine.GetPath()), 0);
  auto& own = static_cast<NetHostInternalFileUser&>(*opened);
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  RCTransaction const call(*remote, 80, 100);
  auto const login = [&](int password, std::function<DBError()> const& check) {
    return HostLoginFileUser(own, {u"Ann", ToDigits(password)}, call, false, check).GetCode();
  };
  for (int const answer : {0, int{kErrorWrongAccount}}) {
    std::string tried;
    std::function<DBError(int)> const check = [&](int password) -> DBError {
      tried += std::to_string(password) + " ";
      if (password == 5) {
        EXPECT_EQ(login(3, [] { return DBError(); }), 0) << "no other guess";
      }
      int const next = password + 1;
      int const error = next < 10 ? login(next, [&] { return check(next); }) : 0;
      EXPECT_EQ(error, password < 5 ? answer : kErrorAccountLocked);
      return answer;
    };
    EXPECT_EQ(login(1, [&] { return check(1); }), answer);
    EXPECT_EQ(tried, "1 2 3 4 5 ");
  }
  EXPECT_EQ(login(6, [] { return DBError(); }), kErrorAccountLocked);
}

// A program may have its files open in the host's session and nowhere else. They stay shared when the last guest has gone.
TEST_F(HostTest, TheHostsOwnSessionMayShareFiles) {
  std::shared_ptr<DBFileUser> own;
  ASSERT_EQ(file->Copy(engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(DBSession::GetNetHostSession(true)->OpenFileUser(own, engine.GetPath("Stock.jkd12")), 0);
  ASSERT_EQ(own->SetShareable(true), 0);
  path.SetName(u"Stock");
  for (int time = 0; time < 2; ++time) {
    DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
    std::shared_ptr<DBFileUser> remote;
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0) << time;
    EXPECT_EQ(hers.CloseFileUser(remote), 0);
  }
  EXPECT_EQ(DBSession::GetNetHostSession(true)->CloseFileUser(own), 0);
}

// Who comes back over another line ends what is left of his former login. Others can tell the same of themselves, but know no password.
TEST_F(HostTest, OnlyAPasswordEndsAFormerLogin) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  RCNetworkStack::Get().SetNewConnectionPerBind(true);
  RCConnectionPtr const line = Connect();
  RCNetworkStack::Get().SetNewConnectionPerBind(false);
  DBFile const& main = *file->GetMainFile();
  GuestIndex& index = DBSession::GetNetHostSession(true)->GetIndex();
  for (bool const isRight : {false, true}) {
    DBAuthenticationInfo credentials(u"Ann", isRight ? u"rose" : u"guess");
    HBKey<255> account(KNull);
    DBError const error = RCLogin(line, 80, 9001, hers.GetSessionID(), main.GetSerialNumber())
                              .Call(*remote, main.GetRndSeed() + main.InternalCreation(), credentials,
                                    RCLogin::kNew, nullptr, account);
    EXPECT_EQ(error == 0, isRight);
    auto const guests = index.GetGuests(main.GetSerialNumber());
    ASSERT_EQ(guests.size(), 1u);
    EXPECT_EQ(guests.front()->GetConnection().GetConnectionId() == line->GetConnectionId(), isRight);
  }
}

// He hasn't noticed yet. Of what has changed since then nobody has told his process.
TEST_F(HostTest, WhoOpensAFileAfterAnotherWasPutOutReadsItAsItIs) {
  DBAuthenticationInfo const ann(u"Ann", u"rose");
  GuestIndex& index = DBSession::GetNetHostSession(true)->GetIndex();
  for (bool const isOlder : {true, false}) {
    std::optional<DBSession> his;
    if (isOlder) his.emplace(ann);
    DBSession hers(ann);
    std::shared_ptr<DBFileUser> remote;
    std::shared_ptr<DBFileUser> other;
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
    ASSERT_EQ(GetOrders(*remote), GetOrders(*file));
    for (GuestIndex::Guest const& guest : index.GetGuests(file->GetSerialNumber()))
      index.Remove(guest->GetId());
    AddOrder(u"Cleo", u"1", u"1");
    DBTransaction changes;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Quantity", isOlder ? u"5" : u"6"), 0);
    ASSERT_EQ(changes.Commit(), 0);
    if (!isOlder) his.emplace(ann);
    ASSERT_EQ(his->OpenFileUser(other, path), 0);
    EXPECT_EQ(GetOrders(*other), GetOrders(*file)) << isOlder;
  }
}

// His password was still being checked when he went. Another one may get his place in memory.
TEST_F(HostTest, NobodyIsKnownWhoHasGone) {
  GuestIndex& index = DBSession::GetNetHostSession(true)->GetIndex();
  RCConnectionPtr const hers = Connect();
  ASSERT_TRUE(hers);
  RCConnectionPtr const guest =
      RCNetworkStack::Get().GetConnectionList().GetAndIncrementIfConnected(hers->GetConnectionId());
  ASSERT_TRUE(guest);
  guest->GiveUp();
  index.AddSession(*guest, 1);
  EXPECT_FALSE(index.IsKnown(*guest));
}

// A guest who is cut off has no locks any more, and others go on.
TEST_F(HostTest, WhoIsLostLosesHisLocks) {
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  DBTransaction changes;
  DBRecordCursor order(*remote, orders);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(order.OpenRow(changes), 0);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
  DBTransaction mine;
  DBRecordCursor same(*file, orders, order.GetRowKey());
  ASSERT_EQ(same.OpenRow(mine), 301);
  remote->GetMainFile()->GetConnection()->Disconnect();
  EXPECT_EQ(changes.Commit(), 20603);
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(same.OpenRow(mine), 0);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 3 x 7 = 21");
}

// The host has put him out, and his process goes on without knowing it.
TEST_F(HostTest, WhoIsPutOutWaitsForNoLock) {
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  DBRecordCursor order(*remote, orders);
  ASSERT_TRUE(order.GetNext());
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  for (GuestIndex::Guest const& guest : index.GetGuests(file->GetSerialNumber()))
    index.Remove(guest->GetId());
  DBTransaction changes;
  EXPECT_NE(order.OpenRow(changes), 0);
}

// A file with guests doesn't close behind their backs. They are asked to leave, and lose it when they don't.
TEST_F(HostTest, GuestsAreToldBeforeAFileCloses) {
  HearingSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  EXPECT_EQ(file->SetShareable(false), 823);
  EXPECT_EQ(session.CloseFileUser(file), 823);
  std::shared_ptr<DBFileUser> found;
  EXPECT_TRUE(session.FindFileUser(found, file->GetUniversalPath()));
  EXPECT_EQ(found, file) << "it is open as before";
  found.reset();
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  EXPECT_EQ(host->PolitelyCloseFileUser(file, u"Inventory at six", 5, false, false), 823);
  ASSERT_TRUE(file);
  hers.ProcessNotifications();
  EXPECT_EQ(GetOrders(*remote).size(), 2u) << "an answer brings what there is to be told";
  hers.ProcessMessages();
  EXPECT_EQ(static_cast<HearingFileUser&>(*remote).heard, "64 Inventory at six\n");
  EXPECT_EQ(host->ForceCloseFileUser(file, u"Closed", true), 0);
  EXPECT_FALSE(file);
  remote->GetHost()->TakeNews();
  EXPECT_FALSE(remote->IsOpen()) << "what he has read so far is no file without its host";
  EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 802) << "nobody shares it any more";
}

// Also one whose line breaks meanwhile. Nobody else gets in.
TEST_F(HostTest, GuestsSaveBeforeTheyLeave) {
  DBPrivileges clerks(*file, KUnknown);
  LimitRecords(clerks, orders, {DBAccess::kView}, DBAccess::kEdit, u"Price < 50");
  ASSERT_EQ(clerks.Commit(), 0);
  AddGuest(u"Cleo", u"tulip", HBSerialKey<7>(clerks.GetKey()));
  HearingSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Cleo", u"tulip"}), 0);
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  {
    DBTransaction changes;
    DBRecordCursor order(*remote, orders);
    ASSERT_TRUE(order.GetNext());
    ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
    EXPECT_EQ(host->PolitelyCloseFileUser(file, u"Inventory at six", 5, false, true), 823);
    remote->GetMainFile()->GetConnection()->Disconnect();
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    ASSERT_EQ(changes.RelockRecords(), 0);
    EXPECT_EQ(changes.Commit(), 0);
  }
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 4 x 7 = 28");

  RCOpen::File found;
  EXPECT_EQ(RCOpen(Connect()).Call(path, u"", found), kErrorDoesNotExist);
  std::shared_ptr<DBFileUser> other;
  EXPECT_EQ(DBSession().OpenFileUser(other, engine.GetPath()), 803);
  EXPECT_EQ(hers.CloseFileUser(remote), 0);
  EXPECT_EQ(host->PolitelyCloseFileUser(file, u"Inventory at six", 5, false, true), 0);
  EXPECT_FALSE(file);
}

// A thread that still works for him may be the last to know him, and what he follows lies with the file. That his line has gone ends
// nothing of the file, which needs no verification when somebody opens it again.
TEST_F(HostTest, AGuestMayBeTheLastWhoHasTheFile) {
  struct Lost final : TaskHandler {
    Lost() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Lost() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task&) override { return false; }
  };
  {
    DBTransaction changes;
    DBRecordCursor order(*file, orders);
    for (int i = 0; i < 500; ++i) ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
    DBRecordCursor former(*file, orders);
    for (int i = 0; i < 400 && former.GetNext(); ++i) ASSERT_EQ(former.Delete(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
  }
  ASSERT_FALSE(file->GetMainFile()->IsFreeListClear());
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(GetOrders(*remote).size(), 102u);
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  std::int32_t const serial = file->GetSerialNumber();
  GuestIndex::Guest guest = host->GetIndex().GetGuests(serial).front();
  NetGuestId const id = guest->GetId();
  EXPECT_TRUE(host->GetIndex().Remove(id));
  file.reset();
  host->GetIndex().EndSharing(serial);
  ASSERT_EQ(guest->GetFileUser().GetMainFile()->CountFileUsers(), 1);
  {
    Lost const lost;
    guest.reset();
  }
  EXPECT_FALSE(session.HasFileUsers());
  unistring name;
  std::uint64_t lastChange = 0;
  EXPECT_TRUE(HBFile::GetDBInfo(engine.GetPath(), name, lastChange)) << "it was not closed cleanly";
}

// He is lost while the host still does something for him. Others may open the file for themselves then.
TEST_F(HostTest, NobodyKeepsAFileWhoseLastGuestHasGone) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  GuestIndex::Guest guest = host->GetIndex().GetGuests(file->GetSerialNumber()).front();
  file.reset();
  EXPECT_TRUE(host->GetIndex().Remove(guest->GetId(), true));
  guest.reset();
  host->ProcessNotifications();
  EXPECT_EQ(File(engine.GetPath()).Open(File::kPermissionReadWrite), 0);
}

// He is leaving already, and hears nothing any more of why he should.
TEST_F(HostTest, WhoeverClosesAFileByForceWaitsForThoseWhoLeave) {
  struct Watch : FileWatcher {
    int Before(Operation operation, int, std::int64_t, std::size_t&) override {
      if (operation != kClose || std::this_thread::get_id() == closer || isLeaving.exchange(true)) return 0;
      for (int i = 0; i < 300 && !hasAnswered; ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
      return 0;
    }
    void After(Operation, int) override {}
    std::thread::id const closer = std::this_thread::get_id();
    std::atomic<bool> isLeaving{false};  // his temporary file closes, by a thread of the host
    std::atomic<bool> hasAnswered{false};
  } watch;
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  NetGuestId const id =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front()->GetId();
  FileWatcher::sWatcher = &watch;
  std::jthread leaving([&] { DBSession::GetNetHostSession(false)->GetIndex().Remove(id); });
  EXPECT_TRUE(WaitFor([&] { return watch.isLeaving.load(); }));
  EXPECT_EQ(DBSession::GetNetHostSession(false)->ForceCloseFileUser(file, u"Closed", false), 0);
  watch.hasAnswered = true;
  leaving.join();
  WatchedCall::EndWatch();
  EXPECT_FALSE(file);
}

// She waits for its end with what she saves, and would be waited for.
TEST_F(HostTest, WhoeverClosesAPausedFileByForceEndsThePause) {
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  DBTransaction changes;
  {
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  }
  GuestIndex::Guest guest =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber()).front();
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  std::thread saving([&] {
    EXPECT_EQ(changes.Commit(), 0);
    EXPECT_EQ(hers.CloseFileUser(remote), 0);
  });
  EXPECT_TRUE(WaitFor([&] { return guest->IsAtWork(); }));
  guest.reset();
  std::atomic<bool> isClosed = false;
  std::thread closing([&] {
    file->Disconnect(u"Closed", false);
    isClosed = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isClosed.load(); }));
  static_cast<void>(file->Resume());
  closing.join();
  saving.join();
}

// He may put another file in its place then. To refuse somebody takes a moment, in which the host still has it.
TEST_F(HostTest, WhoeverClosesAFileWaitsForThoseWhoAreRefused) {
  std::jthread const guess([&] {
    DBSession stranger;
    std::shared_ptr<DBFileUser> remote;
    EXPECT_EQ(stranger.OpenFileUser(remote, path, nullptr, {u"Ann", u"guess"}), 212);
  });
  EXPECT_TRUE(WaitFor([&] { return file->GetMainFile()->CountFileUsers() == 3; }));
  std::int32_t const closed = DBFileUser::GetCloseCount();
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_GT(DBFileUser::GetCloseCount(), closed);
}

// She works in another one that refers to it, by which the host has it open for her.
TEST_F(HostTest, GuestsOfOtherFilesKeepNoneOpen) {
  std::shared_ptr<DBFileUser> desk;
  HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  AddAccount(*desk, u"Ann", u"rose", DBPrivileges::KDataEntry());
  LetGuestsIn(*desk);
  ASSERT_EQ(desk->SetShareable(true), 0);
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  MakePathFromNetAddress(path, address, u"Desk");
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  HBTempPosition root;
  DBProgramPosition program;
  program.SetRootPosition(root, KIndex);
  HBKey<15> answer;
  program.GetNextDownloadDataKey(answer);
  program.AddInstruction(DBQueryProgram::kSimpleFindOp, *remote, there, KUpload, answer);
  ASSERT_EQ(DBRemoteQueryProgram(*remote).Call(program.GetRoot()), 0);
  ASSERT_EQ(file->GetMainFile()->CountFileUsers(), 3);
  std::int32_t const closed = DBFileUser::GetCloseCount();
  EXPECT_EQ(session.CloseFileUser(file), 0);
  EXPECT_EQ(DBFileUser::GetCloseCount(), closed + 1);
}

// Nobody has it then, whichever comes last.
TEST_F(HostTest, TwoSessionsMayCloseAFileAtOnce) {
  for (int i = 0; i < 20; ++i) {
    DBSession other;
    std::shared_ptr<DBFileUser> theirs;
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
    std::int32_t const closed = DBFileUser::GetCloseCount();
    std::jthread closing([&] { static_cast<void>(other.CloseFileUser(theirs)); });
    while (file->GetMainFile()->HasFileUser([&](DBFileUser const& user) {
      return &user != file.get() && user.IsValid() && !user.GetSession().IsOfHost();
    }))
      std::this_thread::yield();
    static_cast<void>(session.CloseFileUser(file));
    closing.join();
    EXPECT_EQ(DBFileUser::GetCloseCount(), closed + 1);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
  }
}

// Somebody wants its tables at the very moment. He would have it for himself, and its owner could not open it again.
TEST_F(HostTest, NobodyOpensAFileAnewThatIsJustClosed) {
  struct LateSession : DBSession {
    using DBSession::OpenFileUser;
    DBError OpenFileUser(std::shared_ptr<DBFileUser>& fileUser, std::vector<UniversalPath> const& paths,
                         DBFileUser const* parent, DBAuthenticationInfo const& credentials,
                         std::uint32_t flags, QNCertVerifyCallBackInfo* check) override {
      if (parent) close();
      return DBSession::OpenFileUser(fileUser, paths, parent, credentials, flags, check);
    }
    std::function<void()> close;
  } late;
  late.close = [&] { EXPECT_EQ(session.CloseFileUser(file), 0); };
  std::shared_ptr<DBFileUser> desk;
  HBSerialKey<5> const there = AddDesk(session, *file, orders, engine.GetPath("Desk.jkd12"), desk);
  ASSERT_EQ(desk->SetShareable(true), 0);
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(late.OpenFileUser(theirs, engine.GetPath("Desk.jkd12")), 0);
  EXPECT_EQ(theirs->GetTableProxy(there).GetTableKey(), KUnknown);
  EXPECT_FALSE(file);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  late.close = [] {};
  EXPECT_EQ(theirs->GetTableProxy(there).GetTableKey(), orders);
}

TEST_F(HostTest, NobodyComesInWhileOthersArePutOut) {
  HearingSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  std::jthread closing(
      [&] { EXPECT_EQ(DBSession::GetNetHostSession(false)->ForceCloseFileUser(file, u"Closed", false), 0); });
  EXPECT_TRUE(WaitFor([&] {
    hers.ProcessNotifications();
    hers.ProcessMessages();
    return static_cast<HearingFileUser&>(*remote).heard == "96 Closed\n";
  }));
  DBSession his;
  std::shared_ptr<DBFileUser> late;
  EXPECT_NE(his.OpenFileUser(late, path, nullptr, {u"Ann", u"rose"}), 0);
  EXPECT_EQ(hers.CloseFileUser(remote), 0);
  closing.join();
  EXPECT_FALSE(file);
}

#ifndef VELMAR_SANITIZED
// The background thread does so each second, and would end the program.
TEST_F(HostTest, LooksAfterItsFilesWithoutMemory) {
  NoMemoryBeyondReserve const none;
  EXPECT_NO_THROW(TickHosts());
  EXPECT_TRUE(none.WasAsked());
}
#endif

TEST_F(HostTest, GuestsHearWhyAFileIsNotThere) {
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  host->SetFileLastError(u"Old.jkd12", 805);
  host->SetFileLastError(u"Odd.jd5", 12345);
  struct Case {
    char16_t const* name;
    int error;
  };
  for (auto const& [name, error] :
       {Case{u"Old", 8506}, {u"Old.jkd12", 8506}, {u"Odd", 12345}, {u"Odder", 0}, {u"None", 0}})
    EXPECT_EQ(host->GetFileLastError(name), error) << unistring(name).ToUTF8();
  host->SetFileLastError(u"Old.jkd12", 0);
  EXPECT_EQ(host->GetFileLastError(u"Old"), 0);
}

}  // namespace
}  // namespace Velmar
