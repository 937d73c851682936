#include <atomic>
#include <functional>
#include <new>
#include <optional>
#include <thread>

#include "../records/LateIndex.h"
#include "../support/NoMemory.h"
#include "../support/Sanitized.h"
#include "../support/WaitFor.h"
#include "DBFieldCatalog.h"
#include "DBIndexTree.h"
#include "DBNotifications.h"
#include "DBSchema.h"
#include "DBTableProxy.h"
#include "SharedShop.h"
#include "VQL.h"
#include "support/Thread.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/HostedCopy.h"
#include "vaultine/remote/RCHostTimeStamp.h"

namespace Velmar {
namespace {

// What guests hear of others, and when. Nobody asks for it here.
class GuestNewsTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  }

  // Without a call to the host: it is here, or it isn't yet.
  void WaitUntil(std::function<bool()> const& isHere) const {
    constexpr int kMostSeconds = 60;
    MicroTick const start = MicroTick::CurrentTick();
    while (!isHere()) {
      ASSERT_LT(start.DiffCurrentMicroSecs() / 1000000, kMostSeconds);
      Thread::Sleep(1);
    }
  }

  DBSession hers{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> remote;
};
using GuestNewsThreadsTest = GuestNewsTest;

// The answer that tells of an edit may be another thread's, which is still bringing the definitions.
TEST_F(GuestNewsThreadsTest, NewRecordsHaveWhatFieldsEnterByNow) {
  constexpr int kEdits = 20;
  std::atomic<bool> isDone{false};
  std::jthread const listener([&] {
    while (!isDone) remote->GetHost()->TakeNews();
  });
  std::string entered;
  for (int i = 0; i < kEdits; ++i) {
    unistring const name = unistring::FromASCII("Page" + std::to_string(i));
    AddFields({{name.c_str(), kDataNumber, DBField::kEnterSerial}});
    DBTransaction transaction;
    DBRecordCursor order(*remote, orders);
    EXPECT_EQ(order.Create(transaction), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    entered += Get(DBRecordCursor(*file, orders, order.GetRowKey()), name.c_str());
  }
  isDone = true;
  EXPECT_EQ(entered, std::string(kEdits, '1'));
}

#ifndef VELMAR_SANITIZED
// He is told only once. And who closes the file waits for those who hear of it.
TEST_F(GuestNewsTest, WhatNobodyHasMemoryToFollowComesWithTheNextConnection) {
  static thread_local std::optional<NoMemory> tNone;  // until it is asked for
  int count = 0;
  auto const isLost = [&] {  // else another thread has heard it
    EXPECT_EQ(GetOrders(*remote).size(), 2u);
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    EXPECT_EQ(Put(order, transaction, u"Customer", unistring::FromASCII(std::to_string(++count))), 0);
    EXPECT_EQ(transaction.Commit(), 0);
    HostedCopy::BeginOwnWork();
    EXPECT_GT(RCGetFileSize::Call(*remote), 0);
    std::new_handler const usual = std::set_new_handler([] {
      if (!tNone) return std::this_thread::sleep_for(std::chrono::milliseconds(1));
      tNone.reset();
      throw std::bad_alloc();
    });
    tNone.emplace();
    HostedCopy::EndOwnWork();
    tNone.reset();
    std::set_new_handler(usual);
    return remote->GetMainFile()->GetLossReason() == kErrorHostLost;
  };
  EXPECT_TRUE(WaitFor(isLost));
  EXPECT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Customer"), std::to_string(count));
}
#endif

std::thread::id sAsker;
std::atomic<bool> sIsTold{false};
std::atomic<bool> sHasRead{false};
RCConnection::BackChannelCallback sFollow = nullptr;

// What the host had said before, another thread has yet to follow.
TEST_F(GuestNewsThreadsTest, WhoAsksSeesWhatWasCommittedBefore) {
  ASSERT_EQ(GetOrders(*remote).size(), 2u);
  sAsker = std::this_thread::get_id();
  sFollow = RCConnection::GetBackChannelCallback();
  RCConnection::SetBackChannelCallback(
      [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
        if (std::this_thread::get_id() != sAsker && !sIsTold.exchange(true)) {
          for (int i = 0; i < 300 && !sHasRead; ++i) Thread::Sleep(1);
        }
        sFollow(host, code, data, length);
      });
  for (auto const& ask : {std::function([&] { hers.ProcessNotifications(); }),  // or changes something by SQL
                          std::function([&] { remote->GetHost()->TakeNews(); })}) {
    sIsTold = sHasRead = false;
    AddOrder(u"Cid", u"1", u"1");
    EXPECT_TRUE(WaitFor([] { return sIsTold.load(); }));
    ask();
    EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
    sHasRead = true;
  }
  RCConnection::SetBackChannelCallback(sFollow);
}

// Nor is anything whole that he reads before that.
TEST_F(GuestNewsThreadsTest, WhatNobodyHasFollowedIsNoWholeMoment) {
  ASSERT_EQ(GetOrders(*remote).size(), 2u);
  sAsker = std::this_thread::get_id();
  sIsTold = sHasRead = false;
  sFollow = RCConnection::GetBackChannelCallback();
  RCConnection::SetBackChannelCallback(
      [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
        if (std::this_thread::get_id() != sAsker && !sIsTold.exchange(true)) {
          EXPECT_TRUE(WaitFor([] { return sHasRead.load(); }));
        }
        sFollow(host, code, data, length);
      });
  AddOrder(u"Cid", u"1", u"1");
  EXPECT_TRUE(WaitFor([] { return sIsTold.load(); }));
  int const usual = DBHostedFile::sPatience.exchange(1);
  auto const isWhole = [&](bool isKept) {
    std::vector<HBKey<10>> const all;
    DBFormerRows rows;
    rows.Begin({});
    std::unique_ptr<DBHostMoment> const moment =
        DBHostMoment::sBegin(*remote, {{orders, &all, &rows}}, isKept);
    EXPECT_EQ(moment->IsKept(), isKept);
    if (!isKept) moment->Follow(true);
    return moment->End() && rows.IsWhole();
  };
  for (bool const isKept : {false, true}) EXPECT_FALSE(isWhole(isKept)) << isKept;
  DBHostedFile::sPatience = usual;
  sHasRead = true;
  EXPECT_TRUE(remote->GetHost()->TakeNews());
  for (bool const isKept : {false, true}) EXPECT_TRUE(WaitFor([&] { return isWhole(isKept); })) << isKept;
  EXPECT_EQ(GetOrders(*remote).size(), 3u);
  RCConnection::SetBackChannelCallback(sFollow);
}

struct ListeningRules final : RCCallRules {
  bool MayPerform(RCTransaction const& call) override {
    constexpr int kHearNews = 84;
    if (call.GetOpCode() == kHearNews) isAsked = true;
    return usual.MayPerform(call);
  }
  void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
    usual.PerformAs(call, perform);
  }
  void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
  HostRules usual;
  std::atomic<bool> isAsked{false};
};

// What he knows of one table is half of a commit until he has heard of the others.
TEST_F(GuestNewsThreadsTest, WhoAsksAmidACommitHearsOfAllItsTables) {
  constexpr int kTimes = 20;
  static ListeningRules rules;
  RCNetworkStack::Get().SetCallRules(&rules);
  ASSERT_EQ(GetOrders(*remote).size(), 2u);
  DBNotifyLists changes;
  changes.Add(1, 1, kRecordsChanged);
  DBTableChanges const& heard = remote->GetMainFile()->GetTableChanges(orders);
  for (int i = 0; i < kTimes; ++i) {
    std::uint64_t const before = heard.GetCommitCount();
    std::uint64_t after = 0;
    std::thread asking;
    {
      LockMutex const telling(file->GetMainFile()->GetTellingMutex());
      rules.isAsked = false;
      asking = std::thread([&] {
        remote->GetHost()->TakeNews();
        after = heard.GetCommitCount();
      });
      EXPECT_TRUE(WaitFor([] { return rules.isAsked.load(); }));
      file->GetMainFile()->GetTableChanges(orders).Add(0, changes);
    }
    asking.join();
    EXPECT_EQ(after, before + 1);
  }
}

std::atomic<bool> sHasTaken{false};

// Somebody edits definitions here, and has the copy for himself. A host that had to wait for him would take his guest for lost.
TEST_F(GuestNewsThreadsTest, NoHostWaitsUntilHisGuestHasFollowed) {
  sAsker = std::this_thread::get_id();
  sHasTaken = false;
  sFollow = RCConnection::GetBackChannelCallback();
  RCConnection::SetBackChannelCallback(
      [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
        sFollow(host, code, data, length);
        if (std::this_thread::get_id() != sAsker) sHasTaken = true;
      });
  remote->GetHost()->BeginEdit();
  AddFields({{u"Note", kDataText}});
  EXPECT_TRUE(WaitFor([] { return sHasTaken.load(); }));
  EXPECT_EQ(remote->GetHost()->EndEdit(0), 0);
  RCConnection::SetBackChannelCallback(sFollow);
  hers.ProcessNotifications();
  EXPECT_FALSE(FieldOf(DBRecordCursor(*remote, orders), u"Note").GetKey() == KUnknown);
}

std::atomic<int> sLooks{0};

// An import changes more of a table than somebody far away can follow. Whoever looks at all of it knows what he was told until then.
TEST_F(GuestNewsThreadsTest, ManyNewsOfATableCostOneLook) {
  constexpr int kOrders = 600;  // more than are told one by one
  constexpr int kOften = 300;
  struct Rules final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      ++sLooks;
      usual.PerformAs(call, perform);
    }
    void AddNews(RCConnection& guest) override { usual.AddNews(guest); }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
  } static rules;
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  for (int i = 0; i < kOrders; ++i) ASSERT_EQ(order.Create(transaction), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  remote->GetHost()->TakeNews();
  ASSERT_EQ(GetOrders(*remote).size(), kOrders + 2u);
  sAsker = std::this_thread::get_id();
  sHasTaken = false;
  sFollow = RCConnection::GetBackChannelCallback();
  RCConnection::SetBackChannelCallback(
      [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
        bool const isTable = (code & 0xFF) == DBNotifications::kTableData && !sHasTaken;
        for (int i = 0; i < (isTable ? kOften : 1); ++i) sFollow(host, code, data, length);
        if (isTable) sHasTaken = true;
      });
  DBFile& copy = *remote->GetMainFile();
  remote->GetHost()->BeginEdit();  // nobody follows yet
  DBRecordCursor each(*file, orders);
  while (each.GetNext()) ASSERT_EQ(Put(each, transaction, u"Price", u"5"), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_TRUE(WaitFor([] { return sHasTaken.load(); }));
  RCNetworkStack::Get().SetCallRules(&rules);
  sLooks = 0;
  EXPECT_EQ(remote->GetHost()->EndEdit(0), 0);
  std::uint32_t const definitions = copy.GetSchemaVersion();
  AddFields({{u"Last", kDataText}});  // of which he hears behind all that
  WaitUntil([&] { return copy.GetSchemaVersion() != definitions; });
  EXPECT_LT(sLooks, kOften / 2);
  static HostRules usual;
  RCNetworkStack::Get().SetCallRules(&usual);
  RCConnection::SetBackChannelCallback(sFollow);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
}

// Who finds a lost host again asks that of all sessions, and has the copy for himself meanwhile.
TEST_F(GuestNewsThreadsTest, AListThatIsComingKeepsNobodyFromWhatIsHeld) {
  static std::atomic<DBTableProxy*> sAwaited{nullptr};
  static std::atomic<bool> sHasAsked{false};
  struct Rules final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      if (DBTableProxy* const table = sAwaited.exchange(nullptr)) {
        asker = std::thread([table] {
          EXPECT_EQ(table->FindWorkingValues(HBSerialKey<9>(1)), nullptr);
          sHasAsked = true;
        });
        EXPECT_TRUE(WaitFor([] { return sHasAsked.load(); }, 20));
      }
      usual.PerformAs(call, perform);
    }
    void AddNews(RCConnection& guest) override { usual.AddNews(guest); }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
    std::thread asker;
  } static rules;
  static HostRules usual;
  DBTableProxy& table = remote->GetTableProxy(orders);
  RCNetworkStack::Get().SetCallRules(&rules);
  sAwaited = &table;
  EXPECT_EQ(table.GetMasterRecList().GetCount(), 2u);
  RCNetworkStack::Get().SetCallRules(&usual);
  ASSERT_TRUE(rules.asker.joinable());
  rules.asker.join();
}

enum Stage { kNobody, kFirst, kCompares, kHasRead };
std::atomic<int> sStage{kNobody};
std::atomic<int> sOpening{0};

// The last one who had the file closes it while two others are opening it. Of what changes until they have logged in nobody tells,
// and so the first of them compares the copy with the host's file.
TEST_F(GuestNewsThreadsTest, NobodyReadsACopyBeforeItIsCompared) {
  struct Rules final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      constexpr int kLogin = 80;
      constexpr int kCompare = 89;
      constexpr int kLongEnough = 1;  // for somebody who doesn't wait for it
      if (call.GetOpCode() == kLogin) {
        int const stage = ++sOpening == 1 ? kFirst : kCompares;
        EXPECT_TRUE(WaitFor([&] { return sStage >= stage; }));
      } else if (call.GetOpCode() == kCompare) {
        sStage = kCompares;
        static_cast<void>(WaitFor([] { return sStage == kHasRead; }, kLongEnough));
      }
      usual.PerformAs(call, perform);
    }
    void AddNews(RCConnection& guest) override { usual.AddNews(guest); }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
  } static rules;
  static HostRules usual;
  sStage = kNobody;
  sOpening = 0;
  ASSERT_EQ(GetOrders(*remote).size(), 2u);
  RCNetworkStack::Get().SetCallRules(&rules);
  std::vector<std::thread> others;
  for (int i = 1; i <= 2; ++i) {
    others.emplace_back([&] {
      DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
      std::shared_ptr<DBFileUser> opened;
      EXPECT_EQ(his.OpenFileUser(opened, path), 0);
      if (opened) {
        EXPECT_EQ(GetOrders(*opened), GetOrders(*file));
      }
      sStage = kHasRead;
    });
    EXPECT_TRUE(WaitFor([&] { return sOpening == i; }));
  }
  EXPECT_EQ(hers.CloseFileUser(remote), 0);
  DBTransaction changes;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
  EXPECT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  sStage = kFirst;
  for (std::thread& other : others) other.join();
  RCNetworkStack::Get().SetCallRules(&usual);
}

// All records go from the copy and come again while they are read from page to page.
TEST_F(GuestNewsThreadsTest, NobodySortsHalfRecords) {
  constexpr int kOrders = 1000;
  constexpr int kChanges = 60;
  DBTransaction transaction;
  DBRecordCursor order(*file, orders);
  for (int i = 0; i < kOrders; ++i) {
    ASSERT_EQ(order.Create(transaction), 0);
    ASSERT_EQ(Put(order, transaction, u"Customer", u"Somebody with a name"), 0);
    ASSERT_EQ(Put(order, transaction, u"Quantity", unistring::FromASCII(std::to_string(kOrders - i))), 0);
  }
  ASSERT_EQ(transaction.Commit(), 0);
  std::atomic<bool> isDone{false};
  std::jthread const others([&] {
    for (int i = 0; i < kChanges; ++i) {
      DBTransaction changes;
      DBRecordCursor each(*file, orders);
      while (each.GetNext())
        EXPECT_EQ(Put(each, changes, u"Price", unistring::FromASCII(std::to_string(i))), 0);
      EXPECT_EQ(changes.Commit(), 0);
    }
    isDone = true;
  });
  auto const set = DBRecordSet::Create(*remote, orders);
  DBSortSpec byQuantity;
  byQuantity.Add({DBSortSpec::Entry::kAscending,
                  DBFieldSpec(orders, FieldOf(DBRecordCursor(*remote, orders), u"Quantity").GetKey())});
  while (!isDone) {
    remote->GetHost()->TakeNews();
    ASSERT_EQ(set->Sort(byQuantity), 0);
    DBRecordCursor first(set);
    ASSERT_TRUE(first.GetNext());
    ASSERT_EQ(first.GetRowKey().GetValue(), kOrders + 2u);
  }
}

// They hear of the field before its index is built anew, and use none of it until then.
TEST_F(GuestNewsThreadsTest, IndexesThatHaveFollowedTheirFieldsAreUsedAgain) {
  ASSERT_EQ(FieldOf(DBRecordCursor(*file, orders), u"Customer").BuildIndexIfMissing(DBField::kIndexed), 0);
  DBField const customer(remote->GetTableProxy(orders).GetFieldCatalog(),
                         FieldOf(DBRecordCursor(*remote, orders), u"Customer").GetKey());
  DBSession others;
  std::shared_ptr<DBFileUser> user;
  ASSERT_EQ(others.OpenFileUser(user, engine.GetPath()), 0);
  LateIndex index(*file, *user, orders, HBSerialKey<5>(customer.GetKey()), Locale::kSwedish);
  WaitUntil([&] { return DBIndexTree::IsLate(customer); });
  index.Follow();
  remote->GetHost()->TakeNews();
  EXPECT_FALSE(DBIndexTree::IsLate(customer));
}

// As for sessions of one process: else it would lack what the edit gives to all records.
TEST_F(GuestNewsTest, NobodyChangesATableWhileAGuestMakesARecord) {
  auto const addCalculation = [&] {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    AddFields(schema, {{u"Twice", kDataNumber, 0, 0, u"Quantity * 2"}});
    return schema.Commit();
  };
  DBTransaction transaction;
  DBRecordCursor order(*remote, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  ASSERT_EQ(Put(order, transaction, u"Quantity", u"4"), 0);
  EXPECT_EQ(addCalculation(), kErrorSchemaInUse);
  ASSERT_EQ(transaction.Commit(), 0);
  EXPECT_EQ(addCalculation(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, order.GetRowKey()), u"Twice"), "8");
}

// He has locked the table that he deletes, and reads its list of records once more.
TEST_F(GuestNewsTest, GuestsMakeAndDeleteTables) {
  DBSession owners{DBAuthenticationInfo(u"Admin", u"")};
  std::shared_ptr<DBFileUser> owner;
  ASSERT_EQ(owners.OpenFileUser(owner, path), 0);
  DBExpressionEnv const env(owner.get(), KUnknown);
  for (char16_t const* const statement : {u"CREATE TABLE Short (Number INT)", u"DROP TABLE Short"}) {
    DBRowVect rows;
    EXPECT_EQ(VQL::ExecuteFileSQL(&env, Text(unistring(statement)), Text(), DBDataVect(), rows), 0);
  }
  EXPECT_EQ(owner->GetMainFile()->GetLossReason(), 0);
  EXPECT_EQ(GetOrders(*owner).size(), 2u);
}

// Nothing here wakes now and then to look for news: whoever changes something makes the host tell it.
TEST_F(GuestNewsTest, WhoSaysNothingHearsAtOnceWhatOthersHaveDone) {
  DBFile& copy = *remote->GetMainFile();
  ASSERT_EQ(GetOrders(*remote).size(), 2u);
  for (int i = 0; i < 5; ++i) {
    AddOrder(u"Cid", u"1", u"1");
    WaitUntil([&] { return GetOrders(*remote) == GetOrders(*file); });
    std::uint32_t const definitions = copy.GetSchemaVersion();
    AddFields({{unistring::FromASCII("Note" + std::to_string(i)).c_str(), kDataText}});
    WaitUntil([&] { return copy.GetSchemaVersion() != definitions; });
  }
}

}  // namespace
}  // namespace Velmar
