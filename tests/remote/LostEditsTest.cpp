#include <atomic>
#include <thread>

#include "../support/WaitFor.h"
#include "DBBaseDirectory.h"
#include "DBFunction.h"
#include "DBRecordSet.h"
#include "DBRidList.h"
#include "DBValueList.h"
#include "SharedShop.h"
#include "support/LockOrder.h"
#include "support/Thread.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/RCLogin.h"

namespace Velmar {
namespace {

// Eve edits definitions when her host forgets her, as he does when he has heard nothing of her process for long. Tom, who has the same
// copy of the file, finds him again, and she can go on. But what she had locked others may have changed meanwhile.
class LostEditsTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    AddGuest(u"Eve", u"pear", DBPrivileges::KFullAccess());
    ASSERT_EQ(hers.OpenFileUser(eve, path), 0);
    ASSERT_EQ(his.OpenFileUser(tom, path), 0);
  }
  void LoseAndFindHost() {
    DBFile const& copy = *eve->GetMainFile();
    RCLogout::Call(RCConnectionPtr(copy.GetConnection()), eve->GetSessionID(), copy.GetRemoteSerialNumber());
    eve->GetHost()->TakeNews();
    ASSERT_FALSE(eve->IsOpen());
    ASSERT_EQ(his.ReconnectFile(*tom), 0);
    ASSERT_TRUE(eve->IsOpen());
  }
  void PutOutBoth() {  // of which they hear nothing
    DBFile const& copy = *eve->GetMainFile();
    for (DBFileUser const* const user : {eve.get(), tom.get()})
      RCLogout::Call(RCConnectionPtr(copy.GetConnection()), user->GetSessionID(),
                     copy.GetRemoteSerialNumber());
  }
  void CalculateCostBy(DBFunction& rate) {
    ASSERT_EQ(rate.Create(), 0);
    ASSERT_EQ(rate.Set(u"Rate", u"x", Text(u"x * 2")), 0);
    ASSERT_EQ(rate.Commit(), 0);
    file->FollowSchema();
    AddFields({{u"Cost", kDataNumber, 0, 0, u"Rate(Price)"}});
  }
  DBError Login(unistring const& name, unistring const& password) {
    DBSession other;
    std::shared_ptr<DBFileUser> opened;
    return other.OpenFileUser(opened, path, nullptr, {name, password});
  }

  DBSession hers{DBAuthenticationInfo(u"Eve", u"pear")};
  DBSession his{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> eve;
  std::shared_ptr<DBFileUser> tom;
};

using Commit = std::function<DBError()>;

template <class Member>
Commit AddTo(DBCatalog& catalog, Member&& member, unistring const& name) {
  EXPECT_EQ(member.Create(), 0);
  EXPECT_EQ(member.SetName(name), 0);
  if constexpr (std::is_same_v<Member, DBUserAccount>) {
    member.SetPrivilegesKey(DBPrivileges::KDataEntry());
    EXPECT_EQ(member.SetPassword(u"rose", false), 0);
  }
  if constexpr (std::is_same_v<Member, DBField>) {
    member.SetFieldType(DBField::kDataField);
    member.SetDataType(kDataText);
  }
  if constexpr (std::is_same_v<Member, DBValueList>) member.SetCustomListData(Text(unistring(u"red")));
  EXPECT_EQ(member.Commit(), 0);
  return [&catalog] { return catalog.Commit(); };
}

TEST_F(LostEditsTest, TakeThePlaceOfNothingThatIsNewer) {
  struct Kind {
    char const* name;
    std::function<Commit(DBFileUser&, unistring const&)> add;
    std::function<M_DBNameList&(DBFileUser&)> all;
  };
  Kind const kinds[] = {
      {"account",
       [](DBFileUser& user, unistring const& name) {
         DBUserAccountCatalog& accounts = user.GetUserAccountCatalog();
         EXPECT_EQ(accounts.Open(), 0);
         return AddTo(accounts, DBUserAccount(accounts, KUnknown), name);
       },
       [](DBFileUser& user) -> M_DBNameList& { return user.GetUserAccountCatalog(); }},
      {"value list",
       [](DBFileUser& user, unistring const& name) {
         DBValueListCatalog& lists = user.GetValueListCatalog();
         EXPECT_EQ(lists.Open(), 0);
         return AddTo(lists, DBValueList(lists, KUnknown), name);
       },
       [](DBFileUser& user) -> M_DBNameList& { return user.GetValueListCatalog(); }},
      {"table",
       [](DBFileUser& user, unistring const& name) -> Commit {
         auto const schema = std::make_shared<DBSchema>(user);
         EXPECT_EQ(schema->GetTableCatalog().Open(), 0);
         AddTo(schema->GetTableCatalog(), DBTable(schema->GetTableCatalog(), KUnknown), name);
         return [schema] { return schema->Commit(); };
       },
       [](DBFileUser& user) -> M_DBNameList& { return user.GetTableAliasCatalog(); }},
      {"field",
       [this](DBFileUser& user, unistring const& name) -> Commit {
         auto const schema = std::make_shared<DBSchema>(user);
         DBFieldCatalog& fields = schema->GetFieldCatalog(orders);
         EXPECT_EQ(fields.Open(), 0);
         AddTo(fields, DBField(fields, KUnknown), name);
         return [schema] { return schema->Commit(); };
       },
       [this](DBFileUser& user) -> M_DBNameList& { return user.GetTableProxy(orders).GetFieldCatalog(); }}};
  for (Kind const& kind : kinds) {
    SCOPED_TRACE(kind.name);
    {
      Commit const commit = kind.add(*eve, u"Lost");
      LoseAndFindHost();
      EXPECT_EQ(kind.add(*file, u"New")(), 0);
      EXPECT_EQ(commit(), kErrorHostLost);
    }
    EXPECT_EQ(kind.add(*eve, u"Later")(), 0);
    file->FollowSchema();
    for (auto const& [name, isThere] : {std::pair(u"Lost", false), {u"New", true}, {u"Later", true}}) {
      HBSerialKey<7> key;
      EXPECT_EQ(kind.all(*file).GetKeyByName(name, key, true), isThere) << unistring(name).ToUTF8();
    }
  }
}

// She wants to try it again, and hears each time that it can't go on: without her lock others may have changed the account.
TEST_F(LostEditsTest, AreRefusedAsOftenAsTheyAreTried) {
  DBUserAccountCatalog& accounts = eve->GetUserAccountCatalog();
  DBUserAccount ann(*eve, u"Ann");
  for (bool const isOfAll : {false, true}) {
    SCOPED_TRACE(isOfAll);
    auto const enable = [&](bool isEnabled) {
      EXPECT_EQ(isOfAll ? accounts.Open() : DBError(), 0);
      EXPECT_EQ(ann.Open(), 0);
      ann.SetEnabled(isEnabled);
      EXPECT_EQ(isOfAll ? ann.Commit() : DBError(), 0);
    };
    auto const commit = [&] { return isOfAll ? accounts.Commit(false) : ann.Commit(false); };
    enable(false);
    LoseAndFindHost();
    for (int attempt = 0; attempt < 2; ++attempt) EXPECT_EQ(commit(), kErrorHostLost);
    EXPECT_EQ(Login(u"Ann", u"rose"), 0);
    EXPECT_EQ(DBUserAccount(*file, u"Ann").Open(), 0) << "nobody has it at the next host";
    isOfAll ? accounts.Abort() : ann.Abort();
    enable(false);
    EXPECT_EQ(commit(), 0);
    EXPECT_NE(Login(u"Ann", u"rose"), 0);
    enable(true);
    EXPECT_EQ(commit(), 0);
  }
}

// The host's file is being copied, which may take hours.
TEST_F(LostEditsTest, WhoStopsWaitingLeavesNoLockBehind) {
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  TaskHandler impatient;
  impatient.SetTerminated(true);
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  EXPECT_EQ(DBSchema(*eve).Open(), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  ASSERT_EQ(file->Resume(), 0);
  for (int i = 0; i < 20; ++i) {
    ASSERT_EQ(DBLockMgr::Get().HasLock(*file, KGlobal), kDBLockNone);
    Thread::Sleep(5);
  }
  EXPECT_EQ(DBSchema(*eve).Open(), 0);
  EXPECT_EQ(DBSchema(*file).Open(), 0);
}

// Eve doesn't wait for its end, and tries it again later. Without what depends on what her field would stay empty for ever.
TEST_F(LostEditsTest, FieldsAreCommittedWithWhatTheyDependOn) {
  DBSchema schema(*eve);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  DBField twice(fields, KUnknown);
  ASSERT_EQ(twice.Create(), 0);
  ASSERT_EQ(twice.SetName(u"Twice"), 0);
  twice.SetFieldType(DBField::kCalculation);
  twice.SetDataType(kDataNumber);
  ASSERT_EQ(twice.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(u"Quantity * 2"))), 0);
  ASSERT_EQ(file->Pause(kDBLockR, 0), 0);
  TaskHandler impatient;
  impatient.SetTerminated(true);
  Thread::CurrentThread()->SetTaskHandler(&impatient);
  EXPECT_EQ(twice.Commit(false), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  ASSERT_EQ(file->Resume(), 0);
  EXPECT_EQ(twice.Commit(), 0);
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*eve, orders, HBSerialKey<9>(1)), u"Twice"), "6");
}

// Somebody at the host commits definitions, and then waits for the functions that she has locked.
TEST_F(LostEditsTest, WhoHasLockedFunctionsWaitsForNoDefinitions) {
  DBFunction rate(eve->GetFunctionCatalog(), KUnknown);
  CalculateCostBy(rate);
  ASSERT_EQ(rate.Open(), 0);
  ASSERT_EQ(rate.Set(u"Rate", u"x", Text(u"x * 4")), 0);

  DBLockUser const committer(*file, DBLockMgr::NextTransactionId());
  DBLockPathPtr const definitions = DBLock::MakePath(*file, KGlobal);
  DBLock edit(committer, definitions, kDBLockW);
  DBLock commit(committer, definitions, kDBLockIX);
  ASSERT_EQ(edit.Lock(0), 0);
  ASSERT_EQ(commit.Lock(0), 0);
  std::atomic<bool> isRefused{false};
  std::thread end([&] {
    EXPECT_TRUE(WaitFor([&] { return isRefused.load(); }));
    EXPECT_EQ(commit.Unlock(0), 0);
    EXPECT_EQ(edit.Unlock(0), 0);
  });
  EXPECT_EQ(rate.Commit(false), kErrorSchemaInUse);
  isRefused = true;
  end.join();
  rate.Abort();
  ASSERT_EQ(rate.Open(), 0);
  ASSERT_EQ(rate.Set(u"Rate", u"x", Text(u"x * 4")), 0);
  EXPECT_EQ(rate.Commit(), 0);
  DBRecordCursor order(*file, orders);
  ASSERT_TRUE(order.GetNext());
  EXPECT_EQ(Get(order, u"Cost"), "28");
}

// Tom has an order open, and so she is refused. Meanwhile he reads the copy of the file that she has edited.
TEST_F(LostEditsTest, OthersCalculateWithNoFunctionThatIsRefused) {
  DBFunction rate(eve->GetFunctionCatalog(), KUnknown);
  CalculateCostBy(rate);
  tom->GetHost()->TakeNews();
  his.ProcessNotifications();
  DBTransaction changes;
  DBRecordCursor order(*tom, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Price", u"1"), 0);
  std::atomic<bool> isRefused{false};
  std::thread edit([&] {
    EXPECT_EQ(rate.Open(), 0);
    EXPECT_EQ(rate.Set(u"Rate", u"x", Text(u"x * 4")), 0);
    EXPECT_EQ(rate.Commit(), kErrorSchemaInUse);
    isRefused = true;
  });
  bool isRight = true;
  while (isRight && !isRefused) {
    tom->FollowSchema();
    isRight = Put(order, changes, u"Price", u"5") == 0 && Get(order, u"Cost") == "10";
  }
  EXPECT_TRUE(isRight);
  edit.join();
  EXPECT_EQ(changes.Commit(), 0);
}

// As people at the host do: else nobody could edit the fields of a table in which there is always somebody who changes a record.
TEST_F(LostEditsTest, WaitForWhoeverChangesARecordForAMoment) {
  HBKey<15> records(orders);
  records.Append(KItems);
  DBTransaction changes;
  DBRecordCursor order(*tom, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Price", u"1"), 0);
  constexpr std::uint32_t kPatience = 60;
  DBLock all(DBLockUser(*eve, 0), DBLock::MakePath(*eve, records), kDBLockW);
  EXPECT_EQ(all.Lock(0), kErrorLockConflict);
  std::thread edit([&] { EXPECT_EQ(all.Lock(kPatience), 0); });
  Thread::Sleep(100);
  changes.Abort();
  edit.join();
  EXPECT_EQ(all.Unlock(0), 0);
}

// Somebody may still have the file whose session has gone.
TEST_F(LostEditsTest, NobodyIsLoggedInAgainWithoutASession) {
  alignas(DBSession) unsigned char place[sizeof(DBSession)];
  auto* const theirs = new (place) DBSession(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> kept;
  ASSERT_EQ(theirs->OpenFileUser(kept, path), 0);
  theirs->~DBSession();
  std::fill(std::begin(place), std::end(place), 0xFF);
  LoseAndFindHost();
  EXPECT_FALSE(kept->IsOpen());
  kept.reset();
  EXPECT_TRUE(tom->IsOpen());
}

// What she has entered waits until it is locked again.
TEST_F(LostEditsTest, RecordsAreLockedAgain) {
  DBTransaction changes;
  DBRecordCursor order(*eve, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  LoseAndFindHost();
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  EXPECT_EQ(hers.ReconnectFile(*eve), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 5 x 7 = 35");
}

// So do records under numbers that her former login had got for them.
TEST_F(LostEditsTest, ReservedNumbersAreLockedAgain) {
  DBTransaction changes;
  DBRecordCursor order(*eve, orders);
  HBSerialKey<9> first;
  ASSERT_EQ(order.CreateKeys(changes, first, 2), 0);
  LoseAndFindHost();
  EXPECT_EQ(hers.ReconnectFile(*eve), 0);
  for (std::uint64_t const row : {first.GetValue(), first.GetValue() + 1}) {
    EXPECT_EQ(order.CreateWithKey(changes, HBSerialKey<9>(row)), 0);
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
    EXPECT_EQ(changes.RelockRecords(), 0);
  }
  // Those that she gets now are her new login's.
  ASSERT_EQ(order.CreateKeys(changes, first, 1), 0);
  EXPECT_EQ(order.CreateWithKey(changes, first), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).size(), 5u);
}

// Eve is still there, and by her login their process asks whether the host is.
TEST_F(LostEditsTest, WhoIsPutOutAloneComesBack) {
  DBTransaction changes;
  DBRecordCursor order(*tom, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  DBFile const& copy = *tom->GetMainFile();
  RCLogout::Call(RCConnectionPtr(copy.GetConnection()), tom->GetSessionID(), copy.GetRemoteSerialNumber());
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  EXPECT_EQ(his.ReconnectFile(*tom), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 5 x 7 = 35");
}

// His host has ended his login, and he hasn't noticed it when somebody else takes his place.
TEST_F(LostEditsTest, WhoIsPutOutCanLogInAgain) {
  AddGuest(u"Ben", u"lily", DBPrivileges::KDataEntry());
  for (bool const isAlone : {false, true}) {
    SCOPED_TRACE(isAlone);
    if (isAlone) {
      ASSERT_EQ(hers.CloseFileUser(eve), 0);
    }
    DBFile const& copy = *tom->GetMainFile();
    RCLogout::Call(RCConnectionPtr(copy.GetConnection()), tom->GetSessionID(), copy.GetRemoteSerialNumber());
    AddOrder(u"Cleo", u"1", u"100");
    std::uint32_t const former = tom->GetHostLogin();
    EXPECT_EQ(tom->Relogin({u"Ben", u"rose"}, false, 1), 212);
    EXPECT_EQ(tom->Relogin({u"Ben", u"lily"}, false, 1), 0);
    EXPECT_NE(tom->GetHostLogin(), former);
    EXPECT_EQ(GetOrders(*tom), GetOrders(*file));
  }
}

constexpr int kHearNews = 84;
constexpr int kReadPlace = 90;
constexpr int kCompareRecords = 89;
constexpr int kReadRows = 92;

constexpr int kOpenFile = 78;
constexpr int kUnlock = 62;
constexpr int kEdit = -1;  // to lock, to store or to unlock what somebody edits

// Her host does all that it is asked for, and `lose` once it has done one of these calls and not answered yet.
struct LosingRules final : RCCallRules {
  bool MayPerform(RCTransaction const& call) override {
    if (call.GetOpCode() == kHearNews && isLate.exchange(false)) await();
    bool const mayPerform = call.GetOpCode() != refused && usual.MayPerform(call);
    if (!mayPerform && call.GetOpCode() == kHearNews) {
      ++refusals;
      if (refuse) std::thread(refuse).join();
    }
    return mayPerform;
  }
  void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
    usual.PerformAs(call, perform);
    int const made = call.GetOpCode();
    bool const isOfEdit = made == 60 || made == 61 || made == 62 || made == 86;
    if ((made == opCode || (opCode == kEdit && isOfEdit)) && --calls == 0) std::thread(lose).join();
  }
  void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
  void LoseAfter(int call, int count) {
    opCode = call;
    calls = count;
  }
  HostRules usual;
  std::atomic<int> opCode{0};
  std::atomic<int> calls{0};
  std::atomic<int> refused{0};   // a call that nobody may make
  std::atomic<int> refusals{0};  // of those who ask for news, and aren't logged in any more
  std::function<void()> lose;
  std::function<void()> refuse;
  std::atomic<bool> isLate{false};  // for who asks for news next
  std::function<void()> await;
};
constexpr int kLock = 60;
constexpr int kCreateRecord = 71;

// A new account gets its number by one lock and its place by the next. The host that comes after either may give both to somebody else.
TEST_F(LostEditsTest, UseNoNumbersOfFormerLogins) {
  static LosingRules rules;
  rules.lose = [this] { LoseAndFindHost(); };
  RCNetworkStack::Get().SetCallRules(&rules);
  for (auto const& [lock, name] : {std::pair(1, u"Max"), {2, u"Zoe"}}) {
    rules.LoseAfter(kLock, lock);
    EXPECT_EQ(DBUserAccount(*eve, KUnknown).Create(), kErrorHostLost) << lock;
    AddAccount(*eve, name, u"rose", DBPrivileges::KDataEntry());
    EXPECT_EQ(Login(name, u"rose"), 0);
  }
}

// A record that is locked for a former login nobody could commit, and the host would have no word for why.
TEST_F(LostEditsTest, RecordsBeginWithOneLogin) {
  static LosingRules rules;
  rules.lose = [this] { LoseAndFindHost(); };
  RCNetworkStack::Get().SetCallRules(&rules);
  DBTransaction changes;
  DBRecordCursor order(*eve, orders, HBSerialKey<9>(1));
  rules.LoseAfter(kLock, 1);
  EXPECT_EQ(Put(order, changes, u"Quantity", u"5"), kErrorHostLost);
  EXPECT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  EXPECT_EQ(changes.Commit(), 0);
  rules.LoseAfter(kCreateRecord, 1);
  EXPECT_EQ(order.Create(changes), kErrorHostLost);
  EXPECT_EQ(order.Create(changes), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
}

// The application closes something while one of its threads waits for a host.
struct Closing : TaskHandler {
  bool Continue(Task&) override {
    if (!mayClose || isAsked.exchange(true)) return true;
    close();
    hasClosed = true;
    return true;
  }
  void ClosesDuring(std::function<void()> const& work) {
    std::atomic<bool> isDone{false};
    std::jthread const waiting([&] {
      Thread::CurrentThread()->SetTaskHandler(this);
      work();
      Thread::CurrentThread()->SetTaskHandler(nullptr);
      isDone = true;
    });
    if (WaitFor([&] { return isDone.load(); })) return;
    ADD_FAILURE() << "it waits for itself";
    std::_Exit(1);
  }
  std::function<void()> close;
  std::atomic<bool> mayClose{true};
  std::atomic<bool> isAsked{false};
  std::atomic<bool> hasClosed{false};
};

// Her host takes long to tell what is new, and she doesn't wait for him.
TEST_F(LostEditsTest, WhoWaitsForNewsMayCloseTheFile) {
  static LosingRules rules;
  Closing closing;
  closing.close = [this] { eve->Disconnect({}, true); };
  rules.lose = [&] { WaitFor([&] { return closing.isAsked.load(); }); };
  RCNetworkStack::Get().SetCallRules(&rules);
  ASSERT_EQ(his.CloseFileUser(tom), 0);  // or she may ask by his login
  rules.LoseAfter(kHearNews, 1);
  closing.ClosesDuring([this] { eve->GetHost()->TakeNews(); });
  EXPECT_TRUE(closing.isAsked);
  EXPECT_FALSE(eve->IsOpen());
}

// Her host takes long over one call after the other by which she does something, and her application is asked meanwhile. How often she has
// done it by then.
int AskAmidEachCall(int opCode, std::function<void(int)> const& work, std::function<void()> const& asked) {
  static LosingRules rules;
  Closing closing;
  closing.close = asked;
  std::atomic<bool> isStored{false};
  rules.lose = [&] { WaitFor([&] { return closing.isAsked || isStored; }); };
  RCNetworkStack::Get().SetCallRules(&rules);
  int call = 0;
  do {
    SCOPED_TRACE(++call);
    closing.isAsked = isStored = false;
    rules.LoseAfter(opCode, call);
    closing.ClosesDuring([&] {
      work(call);
      isStored = true;
    });
  } while (closing.isAsked);
  rules.LoseAfter(0, 0);
  return call;
}

// Others may need it, and so may she.
TEST_F(LostEditsTest, WhoWaitsForTheirHostKeepsNobodyFromTheFile) {
  auto const add = [this](int number) {
    unistring const name = unistring::FromASCII(std::to_string(number));
    AddTo(eve->GetValueListCatalog(), DBValueList(*eve, KUnknown), name);
  };
  auto const deleteTable = [this](int) {
    HBSerialKey<5> const notes = AddTable(u"Notes");
    eve->GetHost()->TakeNews();
    DBSchema schema(*eve);
    ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
    EXPECT_EQ(DBTable(schema.GetTableCatalog(), notes).Delete(), 0);
    EXPECT_EQ(schema.Commit(), 0);
  };
  auto const hasFile = [] { EXPECT_FALSE(LockOrder::HasFile()); };
  EXPECT_GT(AskAmidEachCall(kEdit, add, hasFile), 5);
  EXPECT_GT(AskAmidEachCall(kUnlock, deleteTable, hasFile), 3);
}

// What she adds amid that is there, or she is told that it isn't.
TEST_F(LostEditsTest, NothingIsAddedToWhatNobodyStores) {
  DBValueListCatalog& lists = eve->GetValueListCatalog();
  std::vector<unistring> added;
  auto const add = [&](char const* what) -> DBError {
    unistring const name = unistring::FromASCII(what + std::to_string(added.size()));
    DBValueList list(lists, KUnknown);
    DBError error = list.Create();
    if (error == 0) error = list.SetName(name);
    if (error == 0) error = list.Commit();
    if (error == 0) added.push_back(name);
    return error;
  };
  int refused = 0;
  auto const addAmidThat = [&] {
    DBError const error = add("Other");
    EXPECT_TRUE(error == 0 || error == kErrorLockConflict) << error.GetCode();
    refused += error != 0;
    lists.Abort();  // she has nothing open there
  };
  AskAmidEachCall(
      kEdit, [&](int) { EXPECT_EQ(add("Own"), 0); }, addAmidThat);
  EXPECT_GT(refused, 0);
  file->FollowSchema();
  for (unistring const& name : added) {
    HBSerialKey<7> key;
    ASSERT_TRUE(file->GetValueListCatalog().GetKeyByName(name, key, true)) << name.ToUTF8();
    EXPECT_EQ(DBValueList(*file, key).GetName(), name);
  }
}

// Another window has added one, too. By then the host has given back what both need.
TEST_F(LostEditsTest, WhatIsFreeMayBeUsedWhileTheHostAnswers) {
  DBValueListCatalog lists(*eve);
  DBValueList first(lists, KUnknown);
  ASSERT_EQ(first.Create(), 0);
  ASSERT_EQ(first.SetName(u"First"), 0);
  static LosingRules rules;
  Closing closing;
  closing.close = [&] { EXPECT_EQ(first.Commit(), 0); };
  rules.lose = [&] { WaitFor([&] { return closing.isAsked.load(); }); };
  RCNetworkStack::Get().SetCallRules(&rules);
  rules.LoseAfter(kUnlock, 1);
  closing.ClosesDuring([this] { AddTo(eve->GetValueListCatalog(), DBValueList(*eve, KUnknown), u"Second"); });
  EXPECT_TRUE(closing.isAsked);
  file->FollowSchema();
  for (char16_t const* const name : {u"First", u"Second"}) {
    HBSerialKey<7> key;
    EXPECT_TRUE(file->GetValueListCatalog().GetKeyByName(name, key, true));
  }
}

// Tom has all value lists open in another window of the same application, and ends his edit there.
TEST_F(LostEditsTest, WhoWaitsForAnotherWindowLetsItStoreItsEdit) {
  static LosingRules rules;
  DBValueListCatalog& lists = tom->GetValueListCatalog();
  ASSERT_EQ(lists.Open(), 0);
  Commit const commit = AddTo(lists, DBValueList(lists, KUnknown), u"Colours");
  Closing closing;
  closing.close = [&] { EXPECT_EQ(commit(), 0); };
  rules.lose = [&] { WaitFor([&] { return closing.isAsked.load(); }); };
  RCNetworkStack::Get().SetCallRules(&rules);
  rules.LoseAfter(kLock, 1);
  closing.ClosesDuring([&] { static_cast<void>(DBValueList(*eve, KUnknown).Create()); });
  EXPECT_TRUE(closing.isAsked);
  file->FollowSchema();
  HBSerialKey<7> key;
  EXPECT_TRUE(file->GetValueListCatalog().GetKeyByName(u"Colours", key, true));
}

// She wants to give it up after all, and then to store it once more, while her host takes long to store it.
TEST_F(LostEditsTest, WhatIsBeingStoredIsStoredOnce) {
  DBValueListCatalog& lists = eve->GetValueListCatalog();
  std::vector<unistring> names;
  std::function<void()> goOn;
  int refused = 0;
  for (bool const isWhole : {false, true}) {
    SCOPED_TRACE(isWhole);
    auto const store = [&](int) {
      names.push_back(unistring::FromASCII("List" + std::to_string(names.size())));
      EXPECT_EQ(isWhole ? lists.Open() : DBError(), 0);
      DBValueList list(lists, KUnknown);
      EXPECT_EQ(list.Create(), 0);
      EXPECT_EQ(list.SetName(names.back()), 0);
      EXPECT_EQ(isWhole ? list.Commit() : DBError(), 0);
      auto const commit = [&] { return isWhole ? lists.Commit() : list.Commit(); };
      goOn = [&] {
        if (isWhole) {
          EXPECT_EQ(DBValueList(lists, KUnknown).Create(), kErrorLockConflict);
        }
        isWhole ? lists.Abort() : list.Abort();
        EXPECT_EQ(commit(), kErrorLockConflict);
        ++refused;
      };
      EXPECT_EQ(commit(), 0);
      goOn = nullptr;
    };
    AskAmidEachCall(kEdit, store, [&] {
      if (goOn) goOn();
    });
    EXPECT_GT(std::exchange(refused, 0), 1);
  }
  file->FollowSchema();
  for (unistring const& name : names) {
    HBSerialKey<7> key;
    EXPECT_TRUE(file->GetValueListCatalog().GetKeyByName(name, key, true)) << name.ToUTF8();
  }
}

// Where records follow, their tables are locked first.
TEST_F(LostEditsTest, FunctionsThatAreBeingStoredAreNotGivenUp) {
  DBFunction rate(eve->GetFunctionCatalog(), KUnknown);
  CalculateCostBy(rate);
  int factor = 2;
  bool isBeingStored = false;
  auto const store = [&](int) {
    EXPECT_EQ(rate.Open(), 0);
    EXPECT_EQ(rate.Set(u"Rate", u"x", Text(unistring::FromASCII("x * " + std::to_string(++factor)))), 0);
    isBeingStored = true;
    EXPECT_EQ(rate.Commit(), 0);
    isBeingStored = false;
    EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Cost"), std::to_string(factor * 7));
  };
  AskAmidEachCall(kEdit, store, [&] {
    if (isBeingStored) rate.Abort();
  });
}

// What becomes of pictures belongs to the folders, and lasts with their commit.
TEST_F(LostEditsTest, FoldersThatAreBeingStoredKeepTheirOptions) {
  DBBaseDirectoryCatalog& folders = eve->GetBaseDirectoryCatalog();
  bool isBeingStored = false;
  auto const store = [&](int) {
    bool const generates = !folders.GetGenerateThumbnails();
    EXPECT_EQ(folders.Open(), 0);
    folders.SetGenerateThumbnails(generates);
    isBeingStored = true;
    EXPECT_EQ(folders.Commit(), 0);
    isBeingStored = false;
    EXPECT_EQ(folders.GetGenerateThumbnails(), generates);
  };
  AskAmidEachCall(kEdit, store, [&] {
    if (isBeingStored) folders.Abort();
  });
}

// Each table has its global values, which windows show, and so may what she draws while the first of them comes.
TEST_F(LostEditsTest, GlobalValuesMayBeReadWhileTheyCome) {
  AddFields({{u"Rate", kDataText, DBField::kGlobal}});
  {
    DBTransaction changes;
    DBRecordCursor order(*file, orders);
    ASSERT_EQ(Put(order, changes, u"Rate", u"7"), 0);
    ASSERT_EQ(file->GetTableProxy(orders).UploadGlobalRecord(), 0);
  }
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  auto const read = [&] { return Get(DBRecordCursor(*eve, orders), u"Rate"); };
  auto const readFirst = [&](int) {
    EXPECT_EQ(hers.CloseFileUser(eve), 0);
    EXPECT_EQ(hers.OpenFileUser(eve, path), 0);
    EXPECT_EQ(read(), "7");
  };
  auto const readAgain = [&] { EXPECT_EQ(eve ? read() : "7", "7"); };
  EXPECT_GT(AskAmidEachCall(kReadPlace, readFirst, readAgain), 3);
}

// Somebody else has edited the same catalog a moment before. His fields come only after the call, since records follow them.
TEST_F(LostEditsTest, WhoEditsAmidACallKeepsWhatOthersHaveEdited) {
  struct {
    std::function<DBError(DBFileUser&, unistring const&)> add;
    std::function<M_DBNameList&()> all;
    int refusal;
  } const kinds[] = {{[](DBFileUser& user, unistring const& name) {
                        AddTo(user.GetValueListCatalog(), DBValueList(user, KUnknown), name);
                        return DBError();
                      },
                      [this]() -> M_DBNameList& { return file->GetValueListCatalog(); }, 0},
                     {[](DBFileUser& user, unistring const& name) {
                        DBValueListCatalog& lists = user.GetValueListCatalog();
                        EXPECT_EQ(lists.Open(), 0);
                        return AddTo(lists, DBValueList(lists, KUnknown), name)();
                      },
                      [this]() -> M_DBNameList& { return file->GetValueListCatalog(); }, 0},
                     {[](DBFileUser& user, unistring const& name) {
                        AddTo(user.GetUserAccountCatalog(), DBUserAccount(user, KUnknown), name);
                        return DBError();
                      },
                      [this]() -> M_DBNameList& { return file->GetUserAccountCatalog(); }, 0},
                     {[this](DBFileUser& user, unistring const& name) {
                        DBSchema schema(user);
                        DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
                        if (DBError const error = fields.Open(); error != 0) return error;
                        AddTo(fields, DBField(fields, KUnknown), name);
                        return schema.Commit();
                      },
                      [this]() -> M_DBNameList& { return file->GetTableProxy(orders).GetFieldCatalog(); },
                      kErrorLockConflict}};
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  int count = 0;
  bool mayAdd = false;
  for (auto const& kind : kinds) {
    std::vector<unistring> names;
    auto const add = [&] {
      if (!mayAdd) return;
      bool isAlone = true;
      for (DBFileUser* const user : {eve.get(), eve.get(), file.get(), eve.get(), eve.get()}) {
        unistring const name = unistring::FromASCII("Name" + std::to_string(++count));
        DBError const error = kind.add(*user, name);
        if (error == 0) names.push_back(name);
        isAlone = isAlone && user != file.get();
        EXPECT_TRUE(error == 0 || (!isAlone && user == eve.get() && error == kind.refusal))
            << error.GetCode();
      }
    };
    auto const read = [&](int) {
      EXPECT_EQ(hers.CloseFileUser(eve), 0);
      EXPECT_EQ(hers.OpenFileUser(eve, path), 0);
      for (M_DBNameList* const list :
           {static_cast<M_DBNameList*>(&eve->GetValueListCatalog()),
            static_cast<M_DBNameList*>(&eve->GetTableProxy(orders).GetFieldCatalog())}) {
        HBSerialKey<7> key;
        EXPECT_FALSE(list->GetKeyByName(u"None", key, true));
      }
      mayAdd = true;
      EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
      mayAdd = false;
    };
    auto const store = [&](int) {
      eve->GetHost()->TakeNews();
      DBFunction rate(eve->GetFunctionCatalog(), KUnknown);
      mayAdd = true;
      EXPECT_EQ(rate.Create(), 0);
      EXPECT_EQ(rate.Set(unistring::FromASCII("Rate" + std::to_string(++count)), u"x", Text(u"x")), 0);
      EXPECT_EQ(rate.Commit(), 0);
      mayAdd = false;
    };
    EXPECT_GT(AskAmidEachCall(kReadRows, read, add), 1);
    EXPECT_GT(AskAmidEachCall(kEdit, store, add), 1);
    EXPECT_FALSE(names.empty());
    file->FollowSchema();
    for (unistring const& name : names) {
      HBSerialKey<7> key;
      EXPECT_TRUE(kind.all().GetKeyByName(name, key, true)) << name.ToUTF8();
    }
  }
}

// A file that comes back may be closed meanwhile, or opened anew.
TEST_F(LostEditsTest, WhatIsClosedWhileItComesBackStaysClosed) {
  static LosingRules rules;
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  for (bool const opensAnew : {false, true}) {
    SCOPED_TRACE(opensAnew);
    std::shared_ptr<DBFileUser> anew;
    Closing closing;
    closing.close = [&] {
      if (opensAnew) {
        eve->Disconnect({}, true);
        EXPECT_EQ(hers.OpenFileUser(anew, path), 0);
      } else {
        EXPECT_EQ(hers.CloseFileUser(eve), kErrorInUse);
      }
    };
    rules.lose = [&] { WaitFor([&] { return closing.isAsked.load(); }); };
    RCNetworkStack::Get().SetCallRules(&rules);
    RCConnectionPtr(eve->GetMainFile()->GetConnection())->Disconnect();
    rules.LoseAfter(kOpenFile, 1);
    closing.ClosesDuring([&] { EXPECT_EQ(hers.ReconnectFile(*eve), 100); });
    EXPECT_TRUE(closing.isAsked);
    EXPECT_TRUE(!eve || !eve->IsOpen());
    eve = nullptr;
    EXPECT_EQ(anew ? DBError() : hers.OpenFileUser(anew, path), 0);
    EXPECT_EQ(GetOrders(*anew), GetOrders(*file));
    eve = std::move(anew);
  }
}

// Tom asks by her login, and goes on with the file.
TEST_F(LostEditsTest, WhoClosesTheFileAmidACallTakesItFromNobodyElse) {
  static LosingRules rules;
  Closing closing;
  closing.close = [this] { EXPECT_EQ(hers.CloseFileUser(eve), 0); };
  rules.await = [&] { WaitFor([&] { return closing.hasClosed.load(); }); };
  RCNetworkStack::Get().SetCallRules(&rules);
  rules.isLate = true;
  closing.ClosesDuring([this] { tom->GetHost()->TakeNews(); });
  EXPECT_TRUE(closing.hasClosed);
  EXPECT_TRUE(tom->IsOpen());
  EXPECT_TRUE(WaitFor([this] { return file->GuestCount() == 1; }));
}

// What has changed since is compared once the answer is there. Where that can't be, she hears that the host is lost.
TEST_F(LostEditsTest, WhoReadsTheFileMayCloseAndOpenItMeanwhile) {
  static LosingRules rules;
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  RCNetworkStack::Get().SetCallRules(&rules);
  for (int const refused : {0, kCompareRecords}) {
    SCOPED_TRACE(refused);
    Closing closing;
    closing.close = [&] {
      eve->Disconnect({}, true);
      DBTransaction changes;
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      EXPECT_EQ(Put(order, changes, u"Quantity", refused == 0 ? u"8" : u"9"), 0);
      EXPECT_EQ(changes.Commit(), 0);
      rules.refused = refused;
      EXPECT_EQ(hers.OpenFileUser(eve, path), 0);
    };
    rules.lose = [&] { WaitFor([&] { return closing.hasClosed.load(); }); };
    ASSERT_EQ(hers.CloseFileUser(eve), 0);
    ASSERT_EQ(hers.OpenFileUser(eve, path), 0);
    GetOrders(*eve);
    std::shared_ptr<DBFileUser> const former = eve;
    HBKey<30> index(orders);
    index.Append(KIndex, HBSerialKey<5>(1));
    rules.LoseAfter(kReadPlace, 1);
    closing.ClosesDuring([&] { HBPosition(former->GetMainFile(), KNull).NodeExists(index); });
    EXPECT_TRUE(closing.hasClosed);
    EXPECT_EQ(eve->IsOpen(), refused == 0);
    rules.refused = 0;
    EXPECT_EQ(hers.ReconnectFile(*eve), 0);
    EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
  }
}

TEST_F(LostEditsTest, WhoClosesAFileOnceMoreKeepsItsNextOpening) {
  std::shared_ptr<DBFileUser> const former = eve;
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  former->Disconnect({}, true);
  ASSERT_EQ(hers.OpenFileUser(eve, path), 0);
  former->Disconnect({}, true);
  EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
}

// Whatever he was just waiting for.
TEST_F(LostEditsTest, WhoReadsTheFileMayUseItMeanwhile) {
  static LosingRules rules;
  RCNetworkStack::Get().SetCallRules(&rules);
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  for (auto const& [call, count, name] : {std::tuple(kReadPlace, 1, u"Max"),
                                          {kReadPlace, 2, u"Zoe"},
                                          {kReadPlace, 3, u"Kim"},
                                          {kReadRows, 1, u"Lea"}}) {
    SCOPED_TRACE(unistring(name).ToUTF8());
    ASSERT_EQ(hers.CloseFileUser(eve), 0);
    ASSERT_EQ(hers.OpenFileUser(eve, path), 0);
    Closing closing;
    closing.mayClose = false;
    closing.close = [&, name = name] {
      EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
      AddAccount(*eve, name, u"rose", DBPrivileges::KDataEntry());
    };
    rules.lose = [&] {
      closing.mayClose = true;
      WaitFor([&] { return closing.hasClosed.load(); });
    };
    rules.LoseAfter(call, count);
    closing.ClosesDuring([&] { EXPECT_EQ(GetOrders(*eve), GetOrders(*file)); });
    EXPECT_TRUE(closing.hasClosed);
    EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
  }
}

// He reads what he was waiting for, also when he has let go of it for something else.
TEST_F(LostEditsTest, WhoGoesThroughRecordsMayEditMeanwhile) {
  static LosingRules rules;
  RCNetworkStack::Get().SetCallRules(&rules);
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  auto const countRecords = [&] {
    HBKey<15> path;
    path.Concat(orders, KItems);
    HBPosition records(eve->GetMainFile(), path);
    HBKey<255> row;
    std::size_t count = 0;
    while (records.GetNext(row) != HBPosition::kNoNode) ++count;
    return count;
  };
  Closing closing;
  closing.mayClose = false;
  closing.close = [&] { AddAccount(*eve, u"Max", u"rose", DBPrivileges::KDataEntry()); };
  rules.lose = [&] {
    closing.mayClose = true;
    WaitFor([&] { return closing.hasClosed.load(); });
  };
  rules.LoseAfter(kReadRows, 1);
  closing.ClosesDuring([&] { EXPECT_EQ(countRecords(), GetOrders(*file).size()); });
  EXPECT_TRUE(closing.hasClosed);
}

// In each file one thread asks by somebody else's login, which the other thread ends meanwhile.
TEST_F(LostEditsTest, WhoCloseFilesAmidCallsDoNotWaitForEachOther) {
  UniversalPath const copy = engine.GetPath("Second.jkd12");
  UniversalPath there;
  MakePathFromNetAddress(there, address, u"Second");
  DBSession max{DBAuthenticationInfo(u"Eve", u"pear")};
  DBSession zoe{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> second;
  std::shared_ptr<DBFileUser> asked;
  std::shared_ptr<DBFileUser> asking;
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  std::filesystem::copy_file(engine.GetPath().StdioPath(), copy.StdioPath());
  ASSERT_EQ(session.OpenFileUser(second, copy), 0);
  ASSERT_EQ(second->SetShareable(true), 0);
  ASSERT_EQ(max.OpenFileUser(asked, there), 0);
  ASSERT_EQ(zoe.OpenFileUser(asking, there), 0);

  static LosingRules rules;
  Closing closings[2];
  std::atomic<int> calls{0};
  rules.await = [&] {
    if (++calls == 1) rules.isLate = true;
    WaitFor([&] { return closings[0].hasClosed && closings[1].hasClosed; });
  };
  RCNetworkStack::Get().SetCallRules(&rules);
  rules.isLate = true;
  auto const close = [&](DBSession& owner, std::shared_ptr<DBFileUser>& fileUser) {
    EXPECT_TRUE(WaitFor([&] { return calls == 2; }));
    EXPECT_EQ(owner.CloseFileUser(fileUser), 0);
  };
  closings[0].close = [&] { close(max, asked); };
  closings[1].close = [&] { close(hers, eve); };
  {
    std::jthread const other([&] { closings[0].ClosesDuring([&] { tom->GetHost()->TakeNews(); }); });
    closings[1].ClosesDuring([&] { asking->GetHost()->TakeNews(); });
  }
  EXPECT_TRUE(tom->IsOpen() && asking->IsOpen());
  for (DBFileUser const* const host : {file.get(), second.get()})
    EXPECT_TRUE(WaitFor([&] { return host->GuestCount() == 1; }));
  EXPECT_EQ(zoe.CloseFileUser(asking), 0);
}

// What a host has told of one file a thread may hear amid its work with another one.
TEST_F(LostEditsTest, WhoFollowsNewsMayCloseTheirFile) {
  constexpr std::uint32_t kMany = 1'000'000;
  static LosingRules rules;
  Closing closing;
  closing.mayClose = false;
  closing.close = [this] { EXPECT_EQ(hers.CloseFileUser(eve), 0); };
  rules.lose = [&] {
    closing.mayClose = true;
    WaitFor([&] { return closing.isAsked.load(); });
  };
  RCNetworkStack::Get().SetCallRules(&rules);
  ASSERT_EQ(his.CloseFileUser(tom), 0);
  RCConnectionPtr const host(eve->GetMainFile()->GetConnection());
  std::int32_t const number = eve->GetMainFile()->GetRemoteSerialNumber();
  rules.LoseAfter(kReadPlace, 1);
  closing.ClosesDuring([&] { DBHostedFile::FollowEdits(*host, number, kMany); });
  EXPECT_TRUE(closing.hasClosed);
  EXPECT_TRUE(WaitFor([this] { return file->GuestCount() == 0; }));
  ASSERT_EQ(hers.OpenFileUser(eve, path), 0);
  EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
}

// He may have no room for them just then.
TEST_F(LostEditsTest, StayUntilTheirHostTakesThem) {
  constexpr int kProgram = 86;
  static LosingRules rules;
  RCNetworkStack::Get().SetCallRules(&rules);
  DBSchema schema(*eve);
  DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
  ASSERT_EQ(fields.Open(), 0);
  AddTo(fields, DBField(fields, KUnknown), u"Colour");
  ASSERT_EQ(schema.GetTableCatalog().Open(), 0);
  AddTo(schema.GetTableCatalog(), DBTable(schema.GetTableCatalog(), KUnknown), u"Colours");
  rules.refused = kProgram;
  DBError const error = schema.Commit();
  EXPECT_NE(error, 0);
  EXPECT_TRUE(schema.IsOpen());
  EXPECT_EQ(schema.Commit(), error);
  rules.refused = 0;
  EXPECT_LE(DBLockMgr::Get().HasLock(*file, fields.GetCatalogKeyPath()), kDBLockW)
      << "nobody else reads them";
  EXPECT_FALSE(FieldOf(DBRecordCursor(*tom, orders), u"Colour").Exists());
  EXPECT_EQ(schema.Commit(), 0);
  EXPECT_FALSE(schema.IsOpen());
  file->FollowSchema();
  for (DBFileUser* const user : {file.get(), eve.get(), tom.get()}) {
    EXPECT_TRUE(FieldOf(DBRecordCursor(*user, orders), u"Colour").Exists());
    EXPECT_FALSE(user->GetTableAliasCatalog().GetKeyByName(u"Colours") == KUnknown);
  }
}

// Tom was about to look into it for the first time, and does so while Eve finds their host again.
TEST_F(LostEditsTest, ATableThatIsOpenedMeanwhileIsNotEmpty) {
  constexpr int kLogin = 80;
  static LosingRules rules;
  rules.lose = [this] { EXPECT_TRUE(tom->GetMainFile()->GetMasterRecList(orders).IsClear()); };
  RCNetworkStack::Get().SetCallRules(&rules);
  RCConnectionPtr(eve->GetMainFile()->GetConnection())->Disconnect();
  rules.LoseAfter(kLogin, 1);
  ASSERT_EQ(hers.ReconnectFile(*eve), 0);
  EXPECT_EQ(GetOrders(*tom), GetOrders(*file));
}

// The host has put out both, gives them nothing, and then lets somebody else in whom he tells that all is well.
TEST_F(LostEditsTest, ATableIsNotEmptyForWhomItsHostHasPutOut) {
  static LosingRules rules;
  std::thread comingIn;
  rules.lose = [&] {
    comingIn = std::thread([this] { static_cast<void>(Login(u"Eve", u"pear")); });
    EXPECT_TRUE(WaitFor([] { return rules.refusals >= 2; }));
  };
  RCNetworkStack::Get().SetCallRules(&rules);
  PutOutBoth();
  rules.LoseAfter(kReadPlace, 1);
  EXPECT_TRUE(!eve->GetMainFile()->GetMasterRecList(orders).IsClear() || !eve->HasFile());
  comingIn.join();
  ASSERT_EQ(hers.ReconnectFile(*eve), 0);
  EXPECT_EQ(GetOrders(*eve), GetOrders(*file));
}

// Tom has looked for a table while there was no host, and goes on when Eve has just found him.
TEST_F(LostEditsTest, ATableThatWasOutOfReachIsNotMissing) {
  struct Found final : DBRecordSet {
    Found(DBFileUser& user, HBSerialKey<5> const& table)
        : DBRecordSet(user, table, user.GetTableProxy(KUnknown), KNull, kNextKey) {}
  };
  EXPECT_EQ(Found(*tom, orders).GetStatus(), kErrorHostLost);
  EXPECT_EQ(Found(*tom, HBSerialKey<5>(orders.GetValue() + 50)).GetStatus(), kErrorNoTable);
}

// Nor does a field seem to be missing that he knows as none from then. Whoever reads the copy keeps off its changes.
TEST_F(LostEditsTest, WhatWasOutOfReachIsUnknownOnceTheHostIsThere) {
  DBFile const& copy = *tom->GetMainFile();
  for (int attempt = 0; attempt < 3; ++attempt) {
    std::uint32_t const former = copy.GetSchemaVersion();
    RCConnectionPtr(copy.GetConnection())->Disconnect();
    tom->GetHost()->TakeNews();
    ASSERT_FALSE(copy.IsOpen());
    std::atomic<bool> isBack{false};
    std::atomic<bool> isStale{false};
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i) {
      readers.emplace_back([&] {
        while (!isBack) {
          FileShare const share(&copy);
          Thread::Sleep(2);
          if (copy.IsOpen() && copy.GetSchemaVersion() == former) isStale = true;
        }
      });
    }
    EXPECT_EQ(hers.ReconnectFile(*eve), 0);
    isBack = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_FALSE(isStale);
  }
}

// She has asked for a field just then, as a relationship does, and goes on with it.
TEST_F(LostEditsTest, AFieldThatWasOutOfReachIsNotClosedToHer) {
  HBSerialKey<7> const key = FieldOf(DBRecordCursor(*file, orders), u"Customer").GetKey();
  DBFieldCatalog& fields = eve->GetTableProxy(orders).GetFieldCatalog();
  RCConnectionPtr(eve->GetMainFile()->GetConnection())->Disconnect();
  eve->GetHost()->TakeNews();
  DBField const customer(fields, key);
  EXPECT_EQ(customer.GetDataType(), kDataNone);
  ASSERT_EQ(hers.ReconnectFile(*eve), 0);
  DBRecordCursor order(*eve, orders, HBSerialKey<9>(1));
  DBTransaction changes;
  EXPECT_EQ(Put(order, changes, u"Customer", u"Cleo"), 0);
  EXPECT_EQ(customer.GetDataType(), kDataText);
}

// Two come at the same time, and each finds that the other is there, but nobody whom the host has told of news.
TEST_F(LostEditsTest, WhoComesAfterThemHasWhatNobodyWasTold) {
  static LosingRules rules;
  static std::atomic<bool> sIsFirst{true};
  DBSession theirs;
  std::shared_ptr<DBFileUser> other;
  rules.refuse = [&] {
    if (sIsFirst.exchange(false)) {
      EXPECT_EQ(theirs.OpenFileUser(other, path, nullptr, {u"Eve", u"pear"}), 0);
    }
  };
  RCNetworkStack::Get().SetCallRules(&rules);
  EXPECT_EQ(GetOrders(*eve).size(), 2u);
  PutOutBoth();
  AddOrder(u"Cleo", u"1", u"100");
  DBSession mine;
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(mine.OpenFileUser(opened, path, nullptr, {u"Eve", u"pear"}), 0);
  EXPECT_FALSE(sIsFirst);
  EXPECT_EQ(GetOrders(*opened), GetOrders(*file));
}

// With an administrator who works elsewhere.
class SealedByGuestTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  }
  static void MakeClerks(DBPrivileges& set) {
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Clerks"), 0);
  }

  DBSession hers{DBAuthenticationInfo(u"Admin", u"")};
  std::shared_ptr<DBFileUser> remote;
};

// An administrator changes the rights from elsewhere, while somebody at the host changes others of which her copy has yet to hear.
TEST_F(SealedByGuestTest, RightsAreSealedAsTheHostHasThem) {
  DBPrivileges set(*remote, KUnknown);
  MakeClerks(set);
  ASSERT_TRUE(DBPrivileges(*remote, DBPrivileges::KReadOnly()).Exists());
  HBKey<30> digest;
  digest.Concat(KPrivileges, KItems, DBPrivileges::KReadOnly());
  digest.Append(KCount);
  HBPosition(remote->GetMainFile(), KNull).Put(digest, "as it was before", 16);
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_FALSE(DBPrivilegesCatalog(*file).HasBeenTampered());
}

// She has seen no set yet, and those of the host come while she commits hers.
TEST_F(SealedByGuestTest, TheFirstSetOfAnAdministratorStays) {
  DBPrivileges set(*remote, KUnknown);
  MakeClerks(set);
  HBSerialKey<7> const key(set.GetKey());
  ASSERT_EQ(set.Commit(), 0);
  EXPECT_EQ(DBPrivileges(*file, key).GetName().ToUTF8(), "Clerks");
  EXPECT_EQ(DBPrivileges(*remote, key).GetName().ToUTF8(), "Clerks");
}

struct GuestsOfOneThreadTest : EngineForOneThread, SealedByGuestTest {};

// The host needs the one lock of all files for his answer.
TEST_F(GuestsOfOneThreadTest, MakeWhatTheirHostHasNotSentYet) {
  DBPrivileges set(*remote, KUnknown);
  MakeClerks(set);
  EXPECT_EQ(set.Commit(), 0);
}

}  // namespace
}  // namespace Velmar
