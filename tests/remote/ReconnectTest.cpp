#include <filesystem>
#include <thread>

#include "../files/SessionWith.h"
#include "../peers/BadNetwork.h"
#include "../records/Window.h"
#include "../support/WaitFor.h"
#include "DBExternalFunctions.h"
#include "DBRecordSet.h"
#include "DBRelation.h"
#include "DBTaskKind.h"
#include "DBValueListIter.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "SharedShop.h"
#include "support/Machine.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/index/DBIndexes.h"
#include "vaultine/locks/DBLockError.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/schema/DBTableFacts.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/valuelists/DBFieldValues.h"
#include "vaultine/values/DBRecordValues.h"

namespace Velmar {
namespace {

// On which a host can't keep his log.
struct FullLog : HBTranLogManager {
  Error Harden() override { return kErrorDiskFull; }
};

class ReconnectTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    way.emplace(address.GetPort());
    RCNetAddress around(u"127.0.0.1");
    around.SetPort(static_cast<std::uint16_t>(way->GetPort()));
    MakePathFromNetAddress(path, around, u"Shop");
    ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
    ASSERT_EQ(GetOrders(*remote).size(), 2u);
  }
  void LoseHost() {
    way.reset();
    remote->GetMainFile()->GetConnection()->Disconnect();
    DBTransaction changes;
    DBRecordCursor order(*remote, orders);
    EXPECT_NE(order.Create(changes), 0);
  }
  void EnterAndComeBack(DBTransaction& changes) {
    int const port = way->GetPort();
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
    LoseHost();
    way.emplace(address.GetPort(), "127.0.0.1", port);
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  }
  // He has stored it, or not, and can't say so any more.
  void CommitWithoutAnswer(DBTransaction& changes, bool isStored) {
    static BadNetwork* line;
    static bool stores;
    struct Cutting final : DBRecordFollower {
      DBError Check(DBRecordChange const&) override {
        if (!stores) line->Cut();
        return stores ? 0 : kErrorReadWrite;
      }
      void Follow(DBRecordChange const&) override { line->Cut(); }
    };
    line = &*way;
    stores = isStored;
    DBRecordFollower::Install(
        [](DBFileUser& fileUser, HBSerialKey<5> const&, std::uint32_t) -> std::unique_ptr<DBRecordFollower> {
          return fileUser.IsLocal() ? std::make_unique<Cutting>() : nullptr;
        });
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
    InstallIndexes();
  }
  void SetPassword(unistring const& name, unistring const& password, bool hasExpired = false) {
    DBUserAccount account(*file, name);
    ASSERT_EQ(account.Open(), 0);
    ASSERT_EQ(account.SetPassword(password, false), 0);
    account.SetForceExpire(hasExpired);
    ASSERT_EQ(account.Commit(), 0);
  }
  void EndHost() {
    remote->GetMainFile()->GetConnection()->Disconnect();
    ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));
    ASSERT_EQ(session.CloseFileUser(file), 0);
  }
  void ShareAnew() {
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
    ASSERT_EQ(file->SetShareable(true), 0);
  }
  // He may be of a release that keeps no numbers of commits.
  void ForgetCommits() {
    DBFile& copy = *remote->GetMainFile();
    copy.SetFlags(copy.GetFlags() & ~DBFile::kKeepsCommitNumbers);
    HBPosition(file->GetMainFile(), KNull).Delete(CommitNumbers::kCommits);
  }
  // Another copy takes the place of the host's file, and she finds it.
  void Exchange(std::string const& from, std::string const& to) {
    ASSERT_NO_FATAL_FAILURE(EndHost());
    std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing);
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  }
  HBSerialKey<5> AddNotes() {
    HBSerialKey<5> const notes = AddTable(u"Notes");
    EXPECT_TRUE(
        WaitFor([&] { return remote->FollowSchema(), remote->GetTableCatalog().TableExists(notes); }));
    return notes;
  }
  std::optional<BadNetwork> way;
  DBSession hers{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> remote;
};

// What has changed meanwhile is there, and those who stand by are asked in their order.
TEST_F(ReconnectTest, GoesToWhomStandsBy) {
  LoseHost();
  AddOrder(u"Cleo", u"1", u"100");
  EXPECT_EQ(hers.ReconnectFile(*remote), 802);
  unistring settings;
  DBFileUser::EncodeStandbySettings({u"", u"127.0.0.4:1", address.GetAddressPortString(true)}, settings);
  remote->SetStandbySettings(settings);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_EQ(GetOrders(*remote).size(), 3u);
  EXPECT_EQ(MakeNetAddressFromPath(remote->GetUniversalPath()), address);
}

// An application has made another session when its host was lost, and still has windows of the former one.
TEST_F(ReconnectTest, LeavesTheFilesOfOtherSessionsAlone) {
  std::shared_ptr<DBFileUser> left;
  {
    DBSession former(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(former.OpenFileUser(left, path), 0);
    EXPECT_EQ(hers.ReconnectFile(*left), 100);
  }
  EXPECT_EQ(hers.ReconnectFile(*left), 100);
  EXPECT_FALSE(left->IsOpen());
}

// Nothing else than the list has come from there that could be compared.
TEST_F(ReconnectTest, HasListsOfValuesAsTheyAreByNow) {
  InstallFinds();
  ASSERT_EQ(hers.CloseFileUser(remote), 0);
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  auto const countCustomers = [&] {
    DBValueListIterPtr values;
    DBField const customer = FieldOf(DBRecordCursor(*remote, orders), u"Customer");
    values.Setup(*remote, DBFieldSpec(orders, customer.GetKey()), remote->GetLocale());
    return values->GetSavedCount();
  };
  EXPECT_EQ(countCustomers(), 2u);
  int const port = way->GetPort();
  way.reset();
  remote->GetMainFile()->GetConnection()->Disconnect();
  AddOrder(u"Cleo", u"1", u"100");
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(countCustomers(), 3u);
}

// An older copy has taken the file's place, and its list has seen as many edits as the one that she has read.
TEST_F(ReconnectTest, HasTypedListsAsTheyAreByNow) {
  DBValueList colours(*file, KUnknown);
  ASSERT_EQ(colours.Create(), 0);
  ASSERT_EQ(colours.SetName(u"Colours"), 0);
  ASSERT_EQ(colours.Commit(), 0);
  HBSerialKey<5> const list(colours.GetKey());
  auto const type = [&](char16_t const* values) {
    DBValueList typed(*file, list);
    ASSERT_EQ(typed.Open(), 0);
    typed.SetCustomListData(Text(unistring(values)));
    ASSERT_EQ(typed.Commit(), 0);
  };
  auto const read = [&] {
    DBValueListIterPtr const values(DBValueList(*remote, list), DBRecordCursor(*remote, orders), kDataText,
                                    remote->GetLocale(), false);
    DBData first;
    EXPECT_TRUE(values->GetNextFull(first));
    return first.GetAsText().AsUnistring();
  };
  std::string const shop = engine.GetPath().StdioPath();
  Exchange(shop, shop + ".former");
  type(u"red");
  remote->GetHost()->TakeNews();
  EXPECT_EQ(read(), u"red");
  ASSERT_NO_FATAL_FAILURE(EndHost());
  std::filesystem::copy_file(shop + ".former", shop, std::filesystem::copy_options::overwrite_existing);
  ASSERT_NO_FATAL_FAILURE(ShareAnew());
  type(u"blue");
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(read(), u"blue");
}

// Nobody has told of them, and windows would go on showing the former fields.
TEST_F(ReconnectTest, TellsAllSessionsOfEdits) {
  struct Watching : DBFileUser {
    using DBFileUser::DBFileUser;
    void OnCatalogChange(HBAbstractKey const&, HBAbstractKey const&) override { hasHeard = true; }
    bool hasHeard = false;
  };
  SessionWith<Watching> his;
  std::shared_ptr<DBFileUser> watching;
  ASSERT_EQ(his.OpenFileUser(watching, path, nullptr, {u"Ann", u"rose"}), 0);
  his.ProcessNotifications();
  auto& hasHeard = static_cast<Watching&>(*watching).hasHeard;
  hasHeard = false;
  int const port = way->GetPort();
  LoseHost();
  AddFields({{u"Note", kDataText}});
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  his.ProcessNotifications();
  EXPECT_TRUE(hasHeard);
}

// Her host has heard that she is gone, but her last work is not done yet. What she had locked is free before she is back.
TEST_F(ReconnectTest, FollowsItsFormerLogin) {
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  GuestIndex::Guest former = index.GetGuests(file->GetSerialNumber()).at(0);
  std::optional<NetGuestFile::Turn> work(std::in_place, *former);
  int const port = way->GetPort();
  LoseHost();
  ASSERT_TRUE(WaitFor([&] { return index.GetGuests(file->GetSerialNumber()).empty(); }));
  // Somebody else's session may have the same number, and he doesn't wait for her work.
  RCConnectionPtr const another(new RCConnection(1, CRC()));
  std::atomic<bool> isIn{false};
  std::thread comingIn([&] {
    NetGuestId const id = former->GetId();
    index.RemoveFormer({another.get(), id.session, id.file});
    isIn = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isIn.load(); }, 20));
  comingIn.join();
  way.emplace(address.GetPort(), "127.0.0.1", port);
  std::atomic<bool> isBack{false};
  std::thread comingBack([&] {
    EXPECT_EQ(hers.ReconnectFile(*remote), 0);
    isBack = true;
  });
  EXPECT_FALSE(WaitFor([&] { return isBack.load(); }, 1));
  work.reset();
  former = nullptr;
  comingBack.join();
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
}

// A full disk keeps them from being safe. Taken for refused, they would be stored again, also those that somebody has deleted since.
TEST_F(ReconnectTest, FindsRecordsThatItsHostHasStoredAndCannotAnswerFor) {
  static FullLog log;
  int const port = way->GetPort();
  for (bool const isDeleted : {false, true}) {
    DBTransaction changes;
    DBRecordCursor order(*remote, orders);
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Customer", u"Cleo"), 0);
    ASSERT_EQ(file->GetMainFile()->TLManager(), nullptr);
    file->GetMainFile()->TLSetManager(&log);
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
    if (isDeleted) {
      file->GetMainFile()->TLSetManager(nullptr);
      DBTransaction others;
      ASSERT_EQ(DBRecordCursor(*file, orders, order.GetRowKey()).Delete(others), 0);
      ASSERT_EQ(others.Commit(), 0);
    }
    way.emplace(address.GetPort(), "127.0.0.1", port);
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    if (!isDeleted) {  // a kill may still take them from him
      EXPECT_EQ(changes.RelockRecords(), kErrorHostLost);
      EXPECT_EQ(changes.GetRowCount(), 1);
      file->GetMainFile()->TLSetManager(nullptr);
    }
    EXPECT_EQ(changes.RelockRecords(), 0);
    EXPECT_TRUE(changes.IsEmpty());
    EXPECT_EQ(GetOrders(*file).size(), 3u);
    EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  }
}

// An administrator puts her out again before she has her records. That says nothing about them.
TEST_F(ReconnectTest, KeepsWhatWasEnteredWhenItsHostGoesAgain) {
  DBTransaction changes;
  ASSERT_NO_FATAL_FAILURE(EnterAndComeBack(changes));
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  for (auto const& guest : index.GetGuests(file->GetSerialNumber())) index.Remove(guest->GetId(), true);
  EXPECT_EQ(changes.RelockRecords(), kErrorHostLost);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
}

// A backup is made when she is back, and lets nobody change anything for a moment.
TEST_F(ReconnectTest, WaitsForTheEndOfACopy) {
  DBTransaction changes;
  ASSERT_NO_FATAL_FAILURE(EnterAndComeBack(changes));
  ASSERT_EQ(file->Pause(kDBLockR, 60), 0);
  std::jthread const copying([&] {
    Thread::Sleep(100);
    EXPECT_EQ(file->Resume(), 0);
  });
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
}

// She gives up waiting, and not what she has entered.
TEST_F(ReconnectTest, KeepsWhatWasEnteredWhenNobodyWaitsForTheEndOfACopy) {
  DBTransaction changes;
  ASSERT_NO_FATAL_FAILURE(EnterAndComeBack(changes));
  ASSERT_EQ(file->Pause(kDBLockR, 60), 0);
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } impatience;
  Thread::CurrentThread()->SetTaskHandler(&impatience);
  EXPECT_EQ(changes.RelockRecords(), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(file->Resume(), 0);
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
}

// Her host takes somebody of her name for her former login, which would go by itself.
TEST_F(ReconnectTest, KeepsWhatWasEnteredWhenNobodyWaitsForTheFormerLogin) {
  DBSession former(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(former.OpenFileUser(other, path), 0);
  DBTransaction changes;
  ASSERT_NO_FATAL_FAILURE(EnterAndComeBack(changes));
  DBTransaction locks;
  DBRecordCursor order(*other, orders, HBSerialKey<9>(1));
  ASSERT_EQ(locks.Add(order), 0);
  struct : TaskHandler {
    bool Continue(Task&) override { return false; }
  } impatience;
  Thread::CurrentThread()->SetTaskHandler(&impatience);
  EXPECT_EQ(changes.RelockRecords(), kErrorCancelled);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  locks.Abort();
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
}

// A disk that was full for a moment has closed what the host has on it for her login, and for the file itself.
TEST_F(ReconnectTest, ItsHostGoesOnWhenItsDiskWasFull) {
  std::int32_t const number = file->GetSerialNumber();
  for (auto const& guest : DBSession::GetNetHostSession(false)->GetIndex().GetGuests(number))
    guest->GetFileUser().GetTempFile()->ForceClose(kErrorDiskFull);
  FindSharedFile(number)->GetTempFile()->ForceClose(kErrorDiskFull);
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  unistring const longName(300'000, u'x');
  ASSERT_EQ(Put(order, changes, u"Customer", longName), 0);
  EXPECT_EQ(changes.Commit(), kErrorHostLost);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Customer"), longName.ToUTF8());
}

// Of three she and somebody else have each sold one.
TEST_F(ReconnectTest, TakesNobodyElsesWorkForItsOwn) {
  int const port = way->GetPort();
  unistring left(u"3");
  for (bool const isSent : {false, true}) {
    SCOPED_TRACE(isSent);
    --left[0];
    DBTransaction changes;
    DBTransaction others;
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Quantity", left), 0);
    LoseHost();
    if (isSent) {
      EXPECT_EQ(changes.Commit(), kErrorHostLost);
    }
    DBRecordCursor same(*file, orders, HBSerialKey<9>(1));
    ASSERT_TRUE(WaitFor([&] { return Put(same, others, u"Quantity", left) == 0; }));
    ASSERT_EQ(others.Commit(), 0);
    way.emplace(address.GetPort(), "127.0.0.1", port);
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    EXPECT_EQ(changes.RelockRecords(), 307);
    changes.Abort();
  }
}

// A host of a former release doesn't know after a kill what he had stored. Long texts, too, are then compared whole: somebody may have changed
// another field.
TEST_F(ReconnectTest, TakesNoLongTextForStoredThatItsHostHasNot) {
  unistring const typed(300'000, u'y');
  auto const put = [&](DBFileUser& fileUser, DBTransaction& changes, char16_t const* field,
                       unistring const& text) {
    DBRecordCursor order(fileUser, orders, HBSerialKey<9>(1));
    return Put(order, changes, field, text);
  };
  for (bool const isStored : {true, false}) {
    SCOPED_TRACE(isStored);
    DBTransaction others;
    ASSERT_EQ(put(*file, others, u"Customer", unistring(300'000, u'x')), 0);
    ASSERT_EQ(others.Commit(), 0);
    remote->GetHost()->TakeNews();
    DBTransaction changes;
    ASSERT_EQ(put(*remote, changes, u"Customer", typed), 0);
    CommitWithoutAnswer(changes, isStored);
    ASSERT_NO_FATAL_FAILURE(EndHost());
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
    if (!isStored) {
      ASSERT_EQ(put(*file, others, u"Quantity", u"9"), 0);
      ASSERT_EQ(others.Commit(), 0);
    }
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    ForgetCommits();
    EXPECT_EQ(changes.RelockRecords(), isStored ? 0 : 307);
    EXPECT_EQ(changes.IsEmpty(), isStored);
    EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Customer"), typed.ToUTF8());
  }
}

// Somebody else's may be equal, and have got its number from a host who has lost hers.
TEST_F(ReconnectTest, TakesNoEqualRecordForItsOwn) {
  std::string const shop = engine.GetPath().StdioPath();
  Exchange(shop, shop + ".former");
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  DBRecordCursor sale(*remote, orders);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"2"), 0);
  ASSERT_EQ(sale.Create(changes), 0);
  ASSERT_EQ(Put(sale, changes, u"Customer", u"Cleo"), 0);
  CommitWithoutAnswer(changes, false);
  ASSERT_NO_FATAL_FAILURE(EndHost());
  std::filesystem::copy_file(shop + ".former", shop, std::filesystem::copy_options::overwrite_existing);
  ASSERT_NO_FATAL_FAILURE(ShareAnew());
  DBTransaction others;
  DBRecordCursor equal(*file, orders);
  ASSERT_EQ(equal.Create(others), 0);
  ASSERT_EQ(Put(equal, others, u"Customer", u"Cleo"), 0);
  ASSERT_EQ(others.Commit(), 0);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  ForgetCommits();
  EXPECT_EQ(changes.RelockRecords(), 307);
  EXPECT_FALSE(changes.IsEmpty());
  changes.Abort();
}

// Nobody could tell by the record: others have sold of the same since.
TEST_F(ReconnectTest, TheFileOfAKilledHostTellsWhatHeHasStored) {
  enum { kStored, kNotStored, kStoredBehindBackup };
  std::string const shop = engine.GetPath().StdioPath();
  for (int const what : {kStored, kNotStored, kStoredBehindBackup}) {
    SCOPED_TRACE(what);
    unistring const left = what == kNotStored ? u"20" : u"30";
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    std::filesystem::copy_file(shop, shop + ".former", std::filesystem::copy_options::overwrite_existing);
    DBTransaction changes;
    DBRecordCursor stock(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(stock, changes, u"Quantity", left), 0);
    CommitWithoutAnswer(changes, what != kNotStored);
    ASSERT_NO_FATAL_FAILURE(EndHost());
    if (what == kStoredBehindBackup)
      std::filesystem::copy_file(shop + ".former", shop, std::filesystem::copy_options::overwrite_existing);
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
    DBTransaction others;
    DBRecordCursor same(*file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(same, others, u"Quantity", what == kStored ? u"29" : left), 0);
    ASSERT_EQ(others.Commit(), 0);
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    EXPECT_EQ(changes.RelockRecords(), what == kStored ? 0 : 307);
    EXPECT_EQ(changes.IsEmpty(), what == kStored);
    changes.Abort();
  }
}

// He was killed when he had stored the part of the first one.
TEST_F(ReconnectTest, FilesOfAHostComeBackOneAfterTheOther) {
  UniversalPath const copy = engine.GetPath("Second.jkd12");
  ASSERT_EQ(file->GetMainFile()->Flush(), 0);
  std::filesystem::copy_file(engine.GetPath().StdioPath(), copy.StdioPath());
  std::shared_ptr<DBFileUser> shared;
  std::shared_ptr<DBFileUser> second;
  UniversalPath there;
  RCNetAddress around(u"127.0.0.1");
  around.SetPort(static_cast<std::uint16_t>(way->GetPort()));
  MakePathFromNetAddress(there, around, u"Second");
  ASSERT_EQ(session.OpenFileUser(shared, copy), 0);
  ASSERT_EQ(shared->SetShareable(true), 0);
  ASSERT_EQ(hers.OpenFileUser(second, there), 0);
  DBTransaction changes;
  for (auto const& each : {remote, second}) {
    DBRecordCursor order(*each, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, changes, u"Quantity", u"2"), 0);
  }
  CommitWithoutAnswer(changes, true);
  second->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_TRUE(WaitFor([&] { return shared->SetShareable(false) == 0; }));
  ASSERT_EQ(session.CloseFileUser(shared), 0);
  ASSERT_NO_FATAL_FAILURE(EndHost());
  ASSERT_NO_FATAL_FAILURE(ShareAnew());
  ASSERT_EQ(session.OpenFileUser(shared, copy), 0);
  ASSERT_EQ(shared->SetShareable(true), 0);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(changes.RelockRecords(), kErrorHostLost);
  ASSERT_EQ(hers.ReconnectFile(*second), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  for (auto const& each : {file, shared})
    EXPECT_EQ(Get(DBRecordCursor(*each, orders, HBSerialKey<9>(1)), u"Quantity"), "2");
  ASSERT_EQ(hers.CloseFileUser(second), 0);
}

// A kill has taken the host's last records, or an older copy of the file was put back. Their numbers are given to new ones.
TEST_F(ReconnectTest, SeesNewRecordsInTheirPlacesThatItsHostHasLost) {
  std::string const shop = engine.GetPath().StdioPath();
  Exchange(shop, shop + ".former");
  AddOrder(u"Cleo", u"1", u"100");
  remote->GetHost()->TakeNews();
  EXPECT_EQ(GetOrders(*remote).size(), 3u);
  Exchange(shop + ".former", shop);
  EXPECT_EQ(GetOrders(*remote).size(), 2u);
  AddOrder(u"Dora", u"2", u"5");
  remote->GetHost()->TakeNews();
  EXPECT_EQ(GetOrders(*file).size(), 3u);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));

  // Somebody there gets the number of one that she has begun, and deletes his. Who has heard that would never see hers under it.
  DBTransaction changes;
  DBRecordCursor begun(*remote, orders);
  ASSERT_EQ(begun.Create(changes), 0);
  Exchange(shop + ".former", shop);
  for (int i = 0; i < 2; ++i) AddOrder(u"Emil", u"1", u"1");
  DBTransaction deletion;
  ASSERT_EQ(DBRecordCursor(*file, orders, begun.GetRowKey()).Delete(deletion), 0);
  ASSERT_EQ(deletion.Commit(), 0);
  EXPECT_EQ(changes.RelockRecords(), 307);
  changes.Abort();
}

// What others have made in a backup since, or in a table that has got the key of a lost one, is nothing that she has found or stands on. So it is
// for the other session of her process, which hasn't noticed, and nothing of what they find from then on goes.
TEST_F(ReconnectTest, HasFoundNoneOfThoseThatHaveTheNumbersOfLostRecords) {
  std::string const shop = engine.GetPath().StdioPath();
  Exchange(shop, shop + ".former");
  HBSerialKey<5> const notes = AddNotes();
  auto const addNote = [&] {
    DBTransaction changes;
    ASSERT_EQ(DBRecordCursor(*file, notes).Create(changes), 0);
    ASSERT_EQ(changes.Commit(), 0);
  };
  AddOrder(u"Cleo", u"1", u"1");
  addNote();
  remote->GetHost()->TakeNews();
  DBSession other{DBAuthenticationInfo(u"Ann", u"rose")};
  std::shared_ptr<DBFileUser> second;
  ASSERT_EQ(other.OpenFileUser(second, path), 0);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*remote, orders, KNull, false);
  std::shared_ptr<DBResultSet> const foundNotes = DBResultSet::Create(*remote, notes, KNull, false);
  std::shared_ptr<DBResultSet> const foundBySecond = DBResultSet::Create(*second, orders, KNull, false);
  for (std::uint64_t const row : {1, 3}) {
    found->AddRow(DBRow(HBSerialKey<9>(row)));
    foundBySecond->AddRow(DBRow(HBSerialKey<9>(row)));
  }
  foundNotes->AddRow(DBRow(HBSerialKey<9>(1)));
  DBRecordCursor ann(*remote, orders, HBSerialKey<9>(1));
  DBRecordCursor cleo(*remote, orders, HBSerialKey<9>(3));
  DBRecordCursor cleoToSecond(*second, orders, HBSerialKey<9>(3));
  ASSERT_EQ(Get(cleo, u"Customer"), "Cleo");
  ASSERT_EQ(Get(cleoToSecond, u"Customer"), "Cleo");
  ASSERT_TRUE(DBRecordCursor(*remote, notes, HBSerialKey<9>(1)).RowExists());

  ASSERT_NO_FATAL_FAILURE(EndHost());
  std::filesystem::copy_file(shop + ".former", shop, std::filesystem::copy_options::overwrite_existing);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  AddOrder(u"Dora", u"1", u"1");
  ASSERT_EQ(AddTable(u"Bills"), notes);
  addNote();
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_NO_FATAL_FAILURE(ShareAnew());
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  {
    DBTransaction changes;
    EXPECT_EQ(Put(cleoToSecond, changes, u"Customer", u"Emil"), 101);
  }
  EXPECT_EQ(foundBySecond->GetRowCount(), 1);
  DBTransaction changes;
  EXPECT_EQ(Put(cleo, changes, u"Customer", u"Emil"), 101);
  EXPECT_EQ(Put(ann, changes, u"Customer", u"Anna"), 0);
  EXPECT_EQ(found->GetRowCount(), 1);
  hers.ProcessNotifications();
  EXPECT_TRUE(foundNotes->IsEmpty());
  found->AddRow(DBRow(HBSerialKey<9>(3)));
  hers.ProcessNotifications();
  EXPECT_EQ(found->GetRowCount(), 2);
}

// So it is whether she or the next order is faster, and also when the file has forgotten its first openings. What is still there stays found.
TEST_F(ReconnectTest, LeavesNoOrderButLostOnes) {
  constexpr int kOpenings = 18;
  std::string const shop = engine.GetPath().StdioPath();
  int count = 2;
  auto const restart = [&](char const* from) {
    ASSERT_NO_FATAL_FAILURE(EndHost());
    if (from)
      std::filesystem::copy_file(shop + from, shop, std::filesystem::copy_options::overwrite_existing);
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
  };
  for (int opening = 0; opening <= kOpenings; ++opening) {
    SCOPED_TRACE(opening);
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    std::filesystem::copy_file(shop, shop + ".left", std::filesystem::copy_options::overwrite_existing);
    AddOrder(u"Cleo", u"1", u"1");
    remote->GetHost()->TakeNews();
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*remote, orders, KNull, false);
    found->IncludeAll(false);
    ASSERT_EQ(found->GetRowCount(), count + 1);
    HBSerialKey<9> last;
    ASSERT_TRUE(DBRidListIter(found->GetRowIdList()).GetLastRid(last));
    DBRecordCursor cleo(*remote, orders, last);
    ASSERT_EQ(Get(cleo, u"Customer"), "Cleo");
    ASSERT_NO_FATAL_FAILURE(restart(".left"));
    bool const isFaster = opening % 2 != 0;
    if (isFaster) {
      ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    }
    AddOrder(u"Dora", u"1", u"1");
    if (!isFaster) {
      ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    }
    DBTransaction changes;
    EXPECT_EQ(Put(cleo, changes, u"Quantity", u"5"), 101);
    hers.ProcessNotifications();
    EXPECT_EQ(found->GetRowCount(), count++);
  }
}

// Without any loss the numbers go on, and what she finds or makes at her new host stays, however late her other session hears of him.
TEST_F(ReconnectTest, KeepsWhatSheFindsAfterAnOrdinaryRestart) {
  AddOrder(u"Cleo", u"1", u"1");
  remote->GetHost()->TakeNews();
  ASSERT_NO_FATAL_FAILURE(EndHost());
  ASSERT_NO_FATAL_FAILURE(ShareAnew());
  AddOrder(u"Dora", u"1", u"1");
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*remote, orders, KNull, false);
  for (std::uint64_t const row : {1, 3, 4}) found->AddRow(DBRow(HBSerialKey<9>(row)));
  DBRecordCursor dora(*remote, orders, HBSerialKey<9>(4));
  hers.ProcessNotifications();
  EXPECT_EQ(found->GetRowCount(), 3);
  DBTransaction changes;
  EXPECT_EQ(Put(dora, changes, u"Customer", u"Dorothy"), 0);
}

// Two offices began with copies of one file, and their hosts have the same address. What she has entered in one waits until she is back.
TEST_F(ReconnectTest, GoesOnInNoOtherFileThatBeganAsACopyOfTheSame) {
  std::string const shop = engine.GetPath().StdioPath();
  auto const put = [&](char const* office) {
    ASSERT_NO_FATAL_FAILURE(EndHost());
    std::filesystem::copy_file(shop + office, shop, std::filesystem::copy_options::overwrite_existing);
    Machine::SetPersistentID(unistring::FromASCII(office));
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
  };
  unistring const machine = Machine::GetPersistentID();
  Exchange(shop, shop + ".north");
  AddOrder(u"Sam", u"1", u"1");
  Exchange(shop, shop + ".south");
  Exchange(shop + ".north", shop);
  AddOrder(u"Nils", u"1", u"1");
  Exchange(shop, shop + ".north");
  DBTransaction changes;
  DBRecordCursor made(*remote, orders);
  ASSERT_EQ(made.Create(changes), 0);
  ASSERT_EQ(Put(made, changes, u"Customer", u"Nora"), 0);
  put(".south");
  EXPECT_EQ(hers.ReconnectFile(*remote), 100);
  put(".north");
  EXPECT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  Machine::SetPersistentID(machine);
}

// More records have come and gone since then than a host gives numbers for at once.
TEST_F(ReconnectTest, ANewRecordKeepsItsPlaceInAMuchOlderFile) {
  constexpr std::uint32_t kMany = (1 << 24) + 1'000;
  std::string const shop = engine.GetPath().StdioPath();
  Exchange(shop, shop + ".former");
  file->GetTableProxy(orders).GetFacts().TakeRowIds(file->GetMainFile(), orders, kMany);
  DBTransaction changes;
  DBRecordCursor made(*remote, orders);
  ASSERT_EQ(made.Create(changes), 0);
  ASSERT_EQ(Put(made, changes, u"Customer", u"Cleo"), 0);
  ASSERT_GT(made.GetRowKey().GetValue(), kMany);
  Exchange(shop + ".former", shop);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).size(), 3u);
}

// Its host was lost when the commit had numbered only the first of them, and has forgotten that he gave that number.
TEST_F(ReconnectTest, NewRecordsOfACommitGetNoNumberThatOneOfThemHas) {
  AddFields({{u"Receipt", kDataNumber, DBField::kEnterSerialOnCommit}});
  std::string const shop = engine.GetPath().StdioPath();
  Exchange(shop, shop + ".former");
  DBTransaction changes;
  DBRecordCursor first(*remote, orders);
  DBRecordCursor second(*remote, orders);
  ASSERT_EQ(first.Create(changes), 0);
  ASSERT_EQ(Put(first, changes, u"Receipt", u"1"), 0);  // takes the number, as a commit does
  ASSERT_EQ(second.Create(changes), 0);
  Exchange(shop + ".former", shop);
  EXPECT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(first, u"Receipt"), "1");
  EXPECT_EQ(Get(second, u"Receipt"), "2");
}

// Two people have just begun records when their host is killed, and somebody there makes one before they are back. Or a backup from before
// that takes its place. Whoever comes first takes no number that the other one still has.
TEST_F(ReconnectTest, NewRecordsOfAllKeepTheirPlacesAtTheNextHost) {
  std::string const shop = engine.GetPath().StdioPath();
  DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  for (bool const isBackup : {true, false}) {
    SCOPED_TRACE(isBackup ? "backup" : "kill");
    std::size_t const before = GetOrders(*file).size();
    auto const keep = [&] {
      std::filesystem::copy_file(shop, shop + ".left", std::filesystem::copy_options::overwrite_existing);
    };
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    if (isBackup) keep();
    DBTransaction first;
    DBTransaction second;
    DBRecordCursor hersNew(*remote, orders);
    DBRecordCursor hisNew(*other, orders);
    ASSERT_EQ(hersNew.Create(first), 0);
    ASSERT_EQ(Put(hersNew, first, u"Customer", u"Cleo"), 0);
    ASSERT_EQ(hisNew.Create(second), 0);
    ASSERT_EQ(Put(hisNew, second, u"Customer", u"Dora"), 0);
    if (!isBackup) keep();
    ASSERT_NO_FATAL_FAILURE(EndHost());
    std::filesystem::copy_file(shop + ".left", shop, std::filesystem::copy_options::overwrite_existing);
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
    if (!isBackup) AddOrder(u"Emil", u"1", u"1");
    ASSERT_EQ(his.ReconnectFile(*other), 0);
    EXPECT_EQ(second.RelockRecords(), 0);
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    EXPECT_EQ(first.RelockRecords(), 0);
    EXPECT_EQ(first.Commit(), 0);
    EXPECT_EQ(second.Commit(), 0);
    EXPECT_EQ(GetOrders(*file).size(), before + (isBackup ? 2 : 3));
    EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
    AddOrder(u"Fay", u"1", u"1");
    Orders const all = GetOrders(*file);
    auto const getNumber = [](std::string const& order) { return order.substr(0, order.find(' ')); };
    EXPECT_EQ(std::count_if(all.begin(), all.end(),
                            [&](auto const& order) { return getNumber(order) == getNumber(all.back()); }),
              1);
  }
}

using ReconnectThreadsTest = ReconnectTest;

// Whatever way each of them goes: one opens it anew while another still has what was lost, and both may call for it at once.
TEST_F(ReconnectThreadsTest, AllSessionsOfAProcessGetTheirFileAgain) {
  int const port = way->GetPort();
  DBAuthenticationInfo const ann(u"Ann", u"rose");
  DBSession his(ann);
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  for (int i = 0; i < 3; ++i) {
    LoseHost();
    AddOrder(u"Cleo", u"1", u"100");
    way.emplace(address.GetPort(), "127.0.0.1", port);
    DBSession third(ann);
    std::shared_ptr<DBFileUser> anew;
    EXPECT_EQ(third.OpenFileUser(anew, path), 0);
    std::thread both([&] { EXPECT_EQ(his.ReconnectFile(*other), 0); });
    EXPECT_EQ(hers.ReconnectFile(*remote), 0);
    both.join();
    for (auto const& each : {remote, other, anew}) {
      ASSERT_TRUE(each && each->IsOpen()) << i;
      EXPECT_EQ(GetOrders(*each), GetOrders(*file)) << i;
    }
    AddOrder(u"Dora", u"1", u"1");
    remote->GetHost()->TakeNews();
    for (auto const& each : {remote, other, anew}) EXPECT_EQ(GetOrders(*each), GetOrders(*file)) << i;
  }
}

// Somebody changes her record before she has it again. The thread that hears of it has yet to follow.
TEST_F(ReconnectThreadsTest, WritesOverNothingOfWhichAnotherThreadHears) {
  static std::thread::id asker;
  static std::atomic<bool> isTold{false};
  static std::atomic<bool> hasLocked{false};
  static RCConnection::BackChannelCallback follow = nullptr;
  DBTransaction changes;
  ASSERT_NO_FATAL_FAILURE(EnterAndComeBack(changes));
  asker = std::this_thread::get_id();
  follow = RCConnection::GetBackChannelCallback();
  RCConnection::SetBackChannelCallback(
      [](RCConnection& host, std::int32_t code, unsigned char const* data, std::uint16_t length) {
        if (std::this_thread::get_id() != asker && !isTold.exchange(true)) {
          for (int i = 0; i < 500 && !hasLocked; ++i) Thread::Sleep(1);
        }
        follow(host, code, data, length);
      });
  DBTransaction others;
  DBRecordCursor same(*file, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(same, others, u"Quantity", u"9"), 0);
  ASSERT_EQ(others.Commit(), 0);
  EXPECT_TRUE(WaitFor([] { return isTold.load(); }));
  EXPECT_EQ(changes.RelockRecords(), 307);
  hasLocked = true;
  RCConnection::SetBackChannelCallback(follow);
}

// She gives up a host that stands still, and has him again, while another one of her process is asked whether he goes on waiting.
TEST_F(ReconnectThreadsTest, WhoHearsLateOfALossTakesTheNextHostFromNobody) {
  struct Hesitating final : TaskHandler {
    bool Continue(Task&) override {
      isAsked = true;
      return WaitFor([&] { return isBack.load(); });
    }
    std::atomic<bool> isAsked{false};
    std::atomic<bool> isBack{false};
  } user;
  int const port = way->GetPort();
  DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  way->standsStill = true;
  std::thread asking([&] {
    Thread::CurrentThread()->SetTaskHandler(&user);
    other->GetHost()->TakeNews();
    Thread::CurrentThread()->SetTaskHandler(nullptr);
  });
  EXPECT_TRUE(WaitFor([&] { return user.isAsked.load(); }));
  remote->GetMainFile()->GetConnection()->GiveUp();
  way.reset();
  way.emplace(address.GetPort(), "127.0.0.1", port);
  EXPECT_EQ(hers.ReconnectFile(*remote), 0);
  user.isBack = true;
  asking.join();
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
}

// Amid an edit somebody gives up his lost host. Another one of his process has asked it for news, and waits for the end of the edit.
TEST_F(ReconnectThreadsTest, WhoGivesUpWaitsForNobodyWhoWaitsForHim) {
  struct Rules final : RCCallRules {
    bool MayPerform(RCTransaction const& call) override { return !refuses && usual.MayPerform(call); }
    void PerformAs(RCTransaction const& call, std::function<void()> const& perform) override {
      constexpr int kAskForNews = 84;
      usual.PerformAs(call, perform);
      if (call.GetOpCode() == kAskForNews) hasAnswered = true;
    }
    void Disconnected(RCConnection& peer) override { usual.Disconnected(peer); }
    HostRules usual;
    std::atomic<bool> refuses{false};
    std::atomic<bool> hasAnswered{false};
  } static rules;
  rules.refuses = rules.hasAnswered = false;
  DBSession his(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  RCNetworkStack::Get().SetCallRules(&rules);
  std::atomic<bool> edits{false};
  std::atomic<bool> isDone{false};
  std::jthread const editor([&] {
    DBHost& host = *remote->GetHost();
    host.BeginEdit();
    edits = true;
    EXPECT_TRUE(WaitFor([&] { return rules.hasAnswered.load(); }));
    rules.refuses = true;
    EXPECT_NE(hers.ReconnectFile(*remote), 0);
    static_cast<void>(host.EndEdit(kErrorCancelled));
    isDone = true;
  });
  ASSERT_TRUE(WaitFor([&] { return edits.load(); }));
  SetPassword(u"Ann", u"oak");  // of which he hears now
  std::jthread const asking([&] { EXPECT_NE(his.ReconnectFile(*other), 0); });
  if (!WaitFor([&] { return isDone.load(); })) {
    ADD_FAILURE() << "they wait for each other";
    std::_Exit(1);
  }
}

// It takes her host longer to look at what she has saved than he waits for the end of her former login.
TEST_F(ReconnectThreadsTest, HearsOfACommitOnceItsHostHasStoredIt) {
  static std::atomic<std::thread::id> saver;
  static std::atomic<bool> isAtWork;
  static std::atomic<bool> mayEnd;
  isAtWork = mayEnd = false;
  QuadChar const slow("Slow");
  auto const check = [](short, DBExpressionEnv const&, DBDataVect const&, DBData& result) -> short {
    if (std::this_thread::get_id() != saver) {
      isAtWork = true;
      EXPECT_TRUE(WaitFor([] { return mayEnd.load(); }));
    }
    result.SetAsNumber(FixPt(1));
    return 0;
  };
  ASSERT_EQ(DBExternalFunctions::RegisterExternalFunction(slow, 1, u"Check", u"Check ( number )", {}, 1, 1, 0,
                                                          check),
            0);
  CheckBy(u"Quantity", u"Check ( Quantity )");
  remote->GetHost()->TakeNews();
  remote->FollowSchema();
  DBTransaction changes;
  DBRecordCursor order(*remote, orders);
  ASSERT_EQ(order.Create(changes), 0);
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  ASSERT_EQ(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)).OpenRow(changes), 0);
  auto const askWhoHasIt = [&] {
    DBTransaction mine;
    DBLockError conflict(0);
    EXPECT_TRUE(conflict.Retrieve(DBRecordCursor(*file, orders, HBSerialKey<9>(1)).OpenRow(mine)));
    return conflict.GetUserNameList();
  };
  unistring const she = askWhoHasIt();
  std::thread saving([&] {
    saver = std::this_thread::get_id();
    EXPECT_EQ(changes.Commit(), kErrorHostLost);
  });
  EXPECT_TRUE(WaitFor([] { return isAtWork.load(); }));
  remote->GetMainFile()->GetConnection()->Disconnect();
  saving.join();
  GuestIndex const& index = DBSession::GetNetHostSession(false)->GetIndex();
  EXPECT_TRUE(WaitFor([&] { return index.GetGuests(file->GetSerialNumber()).empty(); }));
  EXPECT_EQ(askWhoHasIt(), she);  // else nobody would wait for what she still has by it
  unistring const machine = Machine::GetPersistentID();
  Machine::SetPersistentID(u"another");  // for which he doesn't wait at all
  EXPECT_EQ(hers.ReconnectFile(*remote), 0);
  Machine::SetPersistentID(machine);
  struct : TaskHandler {
    bool Continue(Task&) override { return mayEnd = true; }
  } patience;
  Thread::CurrentThread()->SetTaskHandler(&patience);
  EXPECT_EQ(changes.RelockRecords(), 0);
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  mayEnd = true;
  EXPECT_TRUE(changes.IsEmpty());
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).size(), 3u);
  DBExternalFunctions::UnRegisterExternalFunction(slow, 1);
}

// Whoever has got another one meanwhile is asked for it, and still has what he has entered.
TEST_F(ReconnectTest, ANewPasswordKeepsNobodyElseFromTheFile) {
  int const port = way->GetPort();
  AddGuest(u"Ben", u"pine", DBPrivileges::KDataEntry());
  Window his;
  std::shared_ptr<DBFileUser> other;
  DBAuthenticationInfo asks;
  asks.SetForceAuthenticate(true);
  his.typed = {u"Ben", u"pine"};
  ASSERT_EQ(his.OpenFileUser(other, path, nullptr, asks), 0);
  DBRecordCursor order(*other, orders);
  ASSERT_EQ(order.Create(his.work), 0);
  ASSERT_EQ(Put(order, his.work, u"Customer", u"Cleo"), 0);
  LoseHost();
  SetPassword(u"Ben", u"oak");
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_EQ(Get(DBRecordCursor(*other, orders, HBSerialKey<9>(1)), u"Customer"), "#20603");
  his.typed = {};
  std::shared_ptr<DBFileUser> again;
  EXPECT_EQ(his.OpenFileUser(again, path), 212);
  EXPECT_EQ(his.ReconnectFile(*other), 212);
  his.typed = {u"Ben", u"oak"};
  ASSERT_EQ(his.ReconnectFile(*other), 0);
  ASSERT_EQ(his.work.RelockRecords(), 0);
  EXPECT_EQ(his.work.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).back(), "3 Cleo  x  = ");
}

TEST_F(ReconnectTest, WhoWasPutOutComesBackAsHisSessionsUser) {
  remote->DisconnectFromNotify();
  AddOrder(u"Cleo", u"1", u"100");
  std::shared_ptr<DBFileUser> found;
  EXPECT_FALSE(hers.FindFileUser(found, u"Shop", nullptr));
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  EXPECT_TRUE(hers.FindFileUser(found, u"Shop", nullptr));
}

// The host has let in Ben alone when he was back. She mistypes her password once, and later attempts go by the right one again.
TEST_F(ReconnectTest, AMistypedPasswordIsForgotten) {
  int const port = way->GetPort();
  AddGuest(u"Ben", u"pine", DBPrivileges::KDataEntry());
  DBSession his(DBAuthenticationInfo(u"Ben", u"pine"));
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(his.OpenFileUser(other, path), 0);
  LoseHost();
  SetPassword(u"Ann", u"lily");
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(his.ReconnectFile(*other), 0);
  ASSERT_FALSE(remote->IsOpen());
  SetPassword(u"Ann", u"rose");
  std::shared_ptr<DBFileUser> again;
  EXPECT_EQ(hers.OpenFileUser(again, path, nullptr, {u"Ann", u"rise"}), 212);
  EXPECT_EQ(hers.ReconnectFile(*remote), 0);
}

// Somebody still has the file as its former user had it, whose password is another one by now.
TEST_F(ReconnectTest, NobodyComesBackByTheLoginOfTheNextUser) {
  AddGuest(u"Ben", u"pine", DBPrivileges::KDataEntry());
  AddGuest(u"Tim", u"fir", KIndex);
  DBSession theirs;
  std::shared_ptr<DBFileUser> former;
  std::shared_ptr<DBFileUser> next;
  ASSERT_EQ(theirs.OpenFileUser(former, path, nullptr, {u"Tim", u"fir"}), 0);
  former->DisconnectFromNotify();
  SetPassword(u"Tim", u"oak");
  ASSERT_EQ(theirs.OpenFileUser(next, path, nullptr, {u"Ben", u"pine"}), 0);
  EXPECT_EQ(theirs.ReconnectFile(*former), kErrorWrongAccount);
  EXPECT_FALSE(former->IsOpen());
  EXPECT_EQ(GetOrders(*next), GetOrders(*file));
}

// Her own disk was full. What she has entered can still be stored, and the rest needs a new opening.
TEST_F(ReconnectTest, AFileThatADiskHasClosedStaysSo) {
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  remote->GetTempFile()->ForceClose(kErrorDiskFull);
  std::shared_ptr<DBFileUser> again;
  EXPECT_EQ(hers.OpenFileUser(again, path), kErrorReadWrite);
  EXPECT_EQ(hers.ReconnectFile(*remote), kErrorReadWrite);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(hers.CloseFileUser(remote), kErrorInUse);
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
}

// She has looked there before, and there was none.
TEST_F(ReconnectTest, TheFirstRecordsOfATableAreThere) {
  HBSerialKey<5> const notes = AddNotes();
  EXPECT_FALSE(DBRecordCursor(*remote, notes).GetNext());
  unistring settings;
  DBFileUser::EncodeStandbySettings({address.GetAddressPortString(true)}, settings);
  remote->SetStandbySettings(settings);
  LoseHost();
  DBTransaction changes;
  ASSERT_EQ(DBRecordCursor(*file, notes).Create(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_TRUE(DBRecordCursor(*remote, notes).GetNext());
}

// She looks there for the first time when her host is gone, and finds nothing.
TEST_F(ReconnectTest, ATableThatCouldNotComeIsNotEmpty) {
  int const port = way->GetPort();
  HBSerialKey<5> const notes = AddNotes();
  DBTransaction changes;
  ASSERT_EQ(DBRecordCursor(*file, notes).Create(changes), 0);
  ASSERT_EQ(changes.Commit(), 0);
  way.reset();  // of which nobody has heard before she looks
  EXPECT_FALSE(DBRecordCursor(*remote, notes).GetNext());
  EXPECT_FALSE(remote->HasFile());
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  EXPECT_TRUE(DBRecordCursor(*remote, notes).GetNext());
}

TEST_F(ReconnectTest, NothingIsReadOfWhatHasNotCome) {
  AddOrder(u"Cleo", u"1", u"100");
  remote->GetHost()->TakeNews();
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
  ASSERT_EQ(order.HoldRow(changes), 0);
  LoseHost();
  DBField const field = FieldOf(order, u"Customer");
  DBData value;
  DBError const error = order.GetData(value, DBFieldSpec(orders, field.GetKey()), field);
  EXPECT_TRUE(error == kErrorHostLost || value.GetAsText().AsUnistring() == u"Cleo") << error.GetCode();
}

class PricesTest : public ReconnectTest {
protected:
  // By which orders look up theirs.
  void AddPrices(std::uint32_t options = 0) {
    {
      DBSchema schema(*file);
      DBTableAliasCatalog& graph = schema.GetTableAliasCatalog();
      DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
      ASSERT_EQ(schema.GetRelationCatalog().Open(), 0);
      ASSERT_EQ(fields.Open(), 0);
      prices = AddTable(schema, u"Prices");
      DBFieldCatalog& others = schema.GetFieldCatalog(prices);
      ASSERT_EQ(others.Open(), 0);
      for (int const i : {0, 1}) {
        DBField field(others, KUnknown);
        ASSERT_EQ(field.Create(), 0);
        ASSERT_EQ(field.SetName(i == 0 ? u"Who" : u"Price"), 0);
        field.SetFieldType(DBField::kDataField);
        field.SetDataType(i == 0 ? kDataText : kDataNumber);
        if (i == 0) field.SetOptions(options);
        ASSERT_EQ(field.Commit(), 0);
        columns[i] = HBSerialKey<5>(field.GetKey());
      }
      HBSerialKey<5> const from = graph.GetFirstTableAliasKey(orders),
                           to = graph.GetFirstTableAliasKey(prices);
      DBRelation relation(schema.GetRelationCatalog(), KUnknown);
      ASSERT_EQ(relation.Create(), 0);
      ASSERT_EQ(relation.SetTables(from, to), 0);
      relation.AddJoinPredicate(
          DBJoinPred(DBJoinPred::kJoinEqual, HBSerialKey<5>(fields.GetKeyByName(u"Customer")), columns[0]));
      ASSERT_EQ(relation.Commit(), 0);
      DBField price(fields, fields.GetKeyByName(u"Price"));
      ASSERT_EQ(price.Open(), 0);
      price.SetOptions(DBField::kLookup);
      price.SetLookupDef({.source = {to, columns[1]}, .context = from});
      ASSERT_EQ(price.Commit(), 0);
      ASSERT_EQ(schema.Commit(), 0);
    }
    {
      DBTransaction changes;
      DBRecordCursor price(*file, prices);
      ASSERT_EQ(price.Create(changes), 0);
      for (int const i : {0, 1}) {
        DBData value;
        ASSERT_EQ(value.SetAsText(i == 0 ? u"Ben" : u"8", Locale()), 0);
        DBField const field(price.GetTableProxy().GetFieldCatalog(), columns[i]);
        ASSERT_EQ(price.PutData(changes, value, DBFieldSpec(prices, columns[i]), field), 0);
      }
      ASSERT_EQ(changes.Commit(), 0);
    }
  }
  // Who has it: the number that it gets by itself.
  unistring AddPrice(DBFileUser& fileUser, DBTransaction& changes) {
    DBRecordCursor price(fileUser, prices);
    DBData who;
    EXPECT_EQ(price.Create(changes), 0);
    EXPECT_EQ(price.GetData(who, DBFieldSpec(prices, columns[0]),
                            DBField(price.GetTableProxy().GetFieldCatalog(), columns[0])),
              0);
    return who.GetAsText().AsUnistring();
  }
  HBSerialKey<5> prices;
  HBSerialKey<5> columns[2];
};

// What can't be looked up isn't taken for missing. Whoever goes on with the order gets it with the commit, unless he has typed it.
TEST_F(PricesTest, NothingIsLookedUpWithoutItsHost) {
  struct {
    char16_t const* field;
    char16_t const* then;  // what she enters there when her host is back
    std::string price;
    std::string order;
  } const cases[] = {{u"Customer", u"Ben", "8", "Ben 5 x 8 = 40"},
                     {u"Quantity", u"6", "", "Ben 6 x 8 = 48"},
                     {u"Price", u"7", "7", "Ben 5 x 7 = 35"}};
  InstallFinds();
  int const port = way->GetPort();
  AddPrices();
  for (auto const& [field, then, price, whole] : cases) {
    remote->GetHost()->TakeNews();
    DBTransaction changes;
    DBRecordCursor order(*remote, orders);
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Customer", u"Cleo"), 0);
    ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
    way.reset();  // of which nobody has heard before he looks there
    EXPECT_EQ(Put(order, changes, u"Customer", u"Ben"), 20603);
    way.emplace(address.GetPort(), "127.0.0.1", port);
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    ASSERT_EQ(changes.RelockRecords(), 0);
    EXPECT_EQ(Put(order, changes, field, then), 0);
    EXPECT_EQ(Get(order, u"Price"), price);
    EXPECT_EQ(changes.Commit(), 0);
    std::string const stored = GetOrders(*file).back();
    EXPECT_EQ(stored.substr(stored.find(' ') + 1), whole);
  }
}

// Her host would look up the first one as well, which is that of a former day.
TEST_F(PricesTest, OtherPricesOfTheOrderStay) {
  InstallFinds();
  int const port = way->GetPort();
  AddPrices();
  for (char16_t const* const name : {u"Customer", u"Price"})
    ChangeField(name, [](DBField& field) { field.SetMaxRepetitions(2); });
  DBRecordCursor const stored(*file, orders, HBSerialKey<9>(2));
  remote->GetHost()->TakeNews();
  DBTransaction changes;
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(2));
  ASSERT_EQ(Put(order, changes, u"Quantity", u"5"), 0);
  way.reset();
  EXPECT_EQ(Put(order, changes, u"Customer", u"Ben", 2), 20603);
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  ASSERT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(stored, u"Customer", 2) + " " + Get(stored, u"Price"), "Ben 1.5");
}

// A kill has taken the last customer from the host, and the next one has his number, or will get it.
TEST_F(PricesTest, ANewOrderGoesToNobodyElse) {
  enum { kToLost, kToFormer, kToNobody, kToOwn };
  struct {
    int goes;
    bool isLost;
    bool isTaken;
    int error;
  } const cases[] = {{kToLost, false, true, 0},  {kToLost, true, false, 307}, {kToLost, true, true, 307},
                     {kToFormer, true, true, 0}, {kToNobody, true, true, 0},  {kToOwn, true, true, 0}};
  InstallFinds();
  AddPrices(DBField::kEnterSerial);
  remote->GetHost()->TakeNews();
  remote->FollowSchema();
  std::string const shop = engine.GetPath().StdioPath();
  auto const check = [&](int goes, bool isLost, bool isTaken, int error, bool isByHost) {
    DBFileUser& seller = isByHost ? *file : *remote;  // who gets the same rows again, too
    DBTransaction others;
    unistring const former = AddPrice(seller, others);
    ASSERT_EQ(others.Commit(), 0);
    ASSERT_EQ(file->GetMainFile()->Flush(), 0);
    std::filesystem::copy_file(shop, shop + ".left", std::filesystem::copy_options::overwrite_existing);
    unistring const last = AddPrice(seller, others);
    ASSERT_EQ(others.Commit(), 0);
    remote->GetHost()->TakeNews();
    DBTransaction changes;
    unistring const own = goes == kToOwn ? AddPrice(*remote, changes) : u"";
    DBRecordCursor order(*remote, orders);
    ASSERT_EQ(order.Create(changes), 0);
    ASSERT_EQ(Put(order, changes, u"Customer",
                  goes == kToLost     ? last
                  : goes == kToFormer ? former
                  : goes == kToNobody ? u"Cleo"
                                      : own),
              0);
    ASSERT_NO_FATAL_FAILURE(EndHost());
    if (isLost)
      std::filesystem::copy_file(shop + ".left", shop, std::filesystem::copy_options::overwrite_existing);
    ASSERT_NO_FATAL_FAILURE(ShareAnew());
    if (isTaken) {
      EXPECT_EQ(AddPrice(*file, others) == last, isLost);
      ASSERT_EQ(others.Commit(), 0);
    }
    ASSERT_EQ(hers.ReconnectFile(*remote), 0);
    EXPECT_EQ(changes.RelockRecords(), error);
    EXPECT_EQ(changes.Commit(), error);
    changes.Abort();
  };
  for (auto const& [goes, isLost, isTaken, error] : cases) {
    for (bool const isByHost : {false, true}) {
      SCOPED_TRACE(testing::Message() << goes << isLost << isTaken << isByHost);
      ASSERT_NO_FATAL_FAILURE(check(goes, isLost, isTaken, error, isByHost));
    }
  }
}

// She hears of it while another record is calculated than the one that she changes.
TEST_F(PricesTest, EachRecordIsCalculatedWhenItsHostIsBack) {
  InstallFinds();
  int const port = way->GetPort();
  AddPrices();
  AddFields({{u"Worth", kDataNumber, 0, 0, u"Quantity * Lookup ( Prices::Price ; 0 )"}});
  for (int i = 0; i < 2; ++i) AddOrder(u"Ben", u"1", u"1");
  remote->GetHost()->TakeNews();
  DBTransaction changes;
  DBRecordCursor first(*remote, orders, HBSerialKey<9>(3));
  DBRecordCursor second(*remote, orders, HBSerialKey<9>(4));
  for (DBRecordCursor* const order : {&first, &second}) ASSERT_EQ(order->OpenRow(changes), 0);
  ASSERT_EQ(Put(first, changes, u"Quantity", u"2"), 0);
  way.reset();
  EXPECT_EQ(Put(second, changes, u"Quantity", u"3"), 0);
  EXPECT_FALSE(remote->HasFile());
  way.emplace(address.GetPort(), "127.0.0.1", port);
  ASSERT_EQ(hers.ReconnectFile(*remote), 0);
  ASSERT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(3)), u"Worth"), "16");
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(4)), u"Worth"), "24");
}

// A laptop is closed in the midst of work and opened in another network. What its user has open is hers again, or she hears who has
// it by now; and nothing that she has typed is lost, or written twice.
class LaptopTest : public ReconnectTest {
protected:
  void SetUp() override {
    ReconnectTest::SetUp();
    ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);  // where a user has one saved state
    remote.reset();
    AddOrder(u"Cleo", u"1", u"1");
    unistring settings;
    DBFileUser::EncodeStandbySettings({address.GetAddressPortString(true)}, settings);
    laptop.emplace(DBAuthenticationInfo(u"Ann", u"rose"));
    ASSERT_EQ(laptop->OpenFileUser(remote, path), 0);
    remote->SetStandbySettings(settings);
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(order.OpenRow(laptop->work), 0);
    ASSERT_EQ(Put(order, laptop->work, u"Quantity", u"5"), 0);
    order.Set(HBSerialKey<9>(2));
    ASSERT_EQ(order.OpenRow(laptop->work), 0);
    DBRecordCursor made(*remote, orders);
    ASSERT_EQ(made.Create(laptop->work), 0);
    ASSERT_EQ(Put(made, laptop->work, u"Customer", u"Dora"), 0);
    newRow = made.GetRowKey().GetValue();
  }
  void TearDown() override {
    DBSession::DeleteHibernationState(true);
    ::setenv("TMPDIR", "/tmp", 1);
  }
  DBError OpenHere(std::uint64_t row, DBTransaction& mine) {
    return DBRecordCursor(*file, orders, HBSerialKey<9>(row)).OpenRow(mine);
  }
  // Until the host has noticed that she is gone.
  void WaitUntilFree(std::uint64_t row) {
    DBTransaction mine;
    ASSERT_TRUE(WaitFor([&] { return OpenHere(row, mine) == 0; }));
  }
  void ExpectHerWork() {
    DBTransaction mine;
    for (std::uint64_t const row : {1, 2}) EXPECT_EQ(OpenHere(row, mine), 301) << row;
    EXPECT_EQ(OpenHere(3, mine), 0);
    mine.Abort();
    EXPECT_EQ(laptop->work.Commit(), 0);
    EXPECT_EQ(GetOrders(*file),
              (Orders{"1 Ann 5 x 7 = 35", "2 Ben 2 x 1.5 = 3", "3 Cleo 1 x 1 = 1", "4 Dora  x  = "}));
    EXPECT_EQ(GetOrders(*remote), GetOrders(*file));
  }
  void ExpectOthersWork(DBError const& error) {
    EXPECT_EQ(error, 307);
    EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
    EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(newRow)), u"Customer"), "Dora");
    EXPECT_EQ(laptop->work.Commit(), 307);
    EXPECT_EQ(GetOrders(*file).size(), 3u);
  }
  // Her host stores it, and is lost before he can say so.
  void CommitWithoutAnswer() {
    static FullLog log;  // a flush that has begun by then still has it
    file->GetMainFile()->TLSetManager(&log);
    EXPECT_EQ(laptop->work.Commit(), kErrorHostLost);
    file->GetMainFile()->TLSetManager(nullptr);
  }
  // By its number. 504: it is stored.
  static DBError AskForCommit(DBFileUser const& fileUser, std::uint64_t number) {
    HBTempPosition const records(fileUser.GetTempFile());
    HBTempPosition held(fileUser.GetTempFile());
    held.PutSwapped(KEnd, number);
    return fileUser.GetHost()->Commit(fileUser, 77, records, held, true);
  }
  // Her host shares a copy of the file, too, and she has both open.
  void OpenCopy(std::shared_ptr<DBFileUser>& copy, std::shared_ptr<DBFileUser>& remoteCopy) {
    ASSERT_EQ(file->Copy(engine.GetPath("Copy.jkd12")), 0);
    ASSERT_EQ(session.OpenFileUser(copy, engine.GetPath("Copy.jkd12")), 0);
    ASSERT_EQ(copy->SetShareable(true), 0);
    UniversalPath copyPath;
    MakePathFromNetAddress(copyPath, MakeNetAddressFromPath(path), u"Copy");
    ASSERT_EQ(laptop->OpenFileUser(remoteCopy, copyPath), 0);
  }
  void Hibernate(bool isMoved) {
    if (!isMoved) remote->SetStandbySettings(u"");
    ASSERT_EQ(laptop->SaveForHibernation(), 0);
    if (isMoved) way.reset();
    remote.reset();
    laptop.emplace();
  }
  void GoBackTo(UniversalPath const& backup) {
    ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));
    ASSERT_EQ(session.CloseFileUser(file), 0);
    ASSERT_EQ(File(backup).Rename(engine.GetPath()), 0);
    ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  }
  void SetTotal(char16_t const* formula) {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(orders);
    ASSERT_EQ(fields.Open(), 0);
    DBField total(fields, fields.GetKeyByName(u"Total"));
    ASSERT_EQ(total.Open(), 0);
    ASSERT_EQ(total.SetCalculation(DBField::kFieldFormula, KUnknown, Text(unistring(formula))), 0);
    ASSERT_EQ(total.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  void WakeUp() {
    ASSERT_EQ(laptop->RestoreFromHibernation(), 0);
    auto const open = laptop->GetFileUserListCopy();
    ASSERT_EQ(open.size(), 1u);
    remote = open.front();
  }

  TestFolder const temporary;
  std::optional<Window> laptop;
  std::uint64_t newRow = 0;
};

TEST_F(LaptopTest, FindsItsHostAgain) {
  LoseHost();
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ExpectHerWork();
}

TEST_F(LaptopTest, AsksForAPasswordThatHasChangedMeanwhile) {
  LoseHost();
  SetPassword(u"Ann", u"lily");
  EXPECT_EQ(laptop->ReconnectFile(*remote), 212);
  laptop->typed = {u"Ann", u"lily"};
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ExpectHerWork();
}

// It was valid for a day more when she went, or is one that an administrator has made up for her. The next time her new one counts.
TEST_F(LaptopTest, AsksForANewPasswordWhenHersHasExpired) {
  LoseHost();
  SetPassword(u"Ann", u"lily", true);
  laptop->typed = {u"Ann", u"lily"};
  EXPECT_EQ(laptop->ReconnectFile(*remote), 211);
  laptop->chosen = u"tulip";
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  laptop->typed = {};
  remote->GetMainFile()->GetConnection()->Disconnect();
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ExpectHerWork();
}

TEST_F(LaptopTest, GoesOnWhenHerAccountHasGotAnotherName) {
  LoseHost();
  DBUserAccount account(*file, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  ASSERT_EQ(account.SetName(u"Anna"), 0);
  ASSERT_EQ(account.Commit(), 0);
  laptop->typed = {u"Anna", u"rose"};
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ExpectHerWork();
}

// The numbers that her transaction had left for new records were those of her former login.
TEST_F(LaptopTest, GoesOnAddingRecords) {
  ASSERT_EQ(DBRecordCursor(*remote, orders).Create(laptop->work), 0);
  LoseHost();
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ASSERT_EQ(DBRecordCursor(*remote, orders).Create(laptop->work), 0);
  EXPECT_EQ(laptop->work.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).size(), 6u);
}

// It knows neither her login nor the numbers that it has given out.
TEST_F(LaptopTest, FindsItsHostThatHasBegunAnew) {
  LoseHost();
  ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));  // her locks go before her login does
  Reopen();
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ExpectHerWork();
  AddOrder(u"Emil", u"1", u"1");
  EXPECT_EQ(GetOrders(*file).size(), 5u);
}

TEST_F(LaptopTest, HearsThatOthersHaveChangedARecordMeanwhile) {
  LoseHost();
  WaitUntilFree(2);
  DBTransaction mine;
  DBRecordCursor order(*file, orders, HBSerialKey<9>(2));
  ASSERT_EQ(Put(order, mine, u"Quantity", u"9"), 0);
  ASSERT_EQ(mine.Commit(), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ExpectOthersWork(laptop->work.RelockRecords());
}

// She tries to save before she hears of it, or leaves. What a calculation needs of its record lies at the host.
TEST_F(LaptopTest, CalculatesNothingWithoutItsHost) {
  LoseHost();
  for (std::uint64_t const row : {std::uint64_t{1}, newRow})
    EXPECT_FALSE(
        laptop->work.GetModifiedFields(DBRecordCursor(*remote, orders, HBSerialKey<9>(row))).empty());
  EXPECT_EQ(laptop->work.Commit(), 20603);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  ASSERT_EQ(laptop->work.RelockRecords(), 0);
  ExpectHerWork();
}

TEST_F(LaptopTest, KeepsWhatWasEnteredWhenItsHostIsLost) {
  LoseHost();
  Hibernate(true);
  WakeUp();
  EXPECT_EQ(laptop->restored, 307) << "a total is missing";
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(newRow)), u"Customer"), "Dora");
}

// The total would be the one of the former quantity.
TEST_F(LaptopTest, CommitsNoImportOfWhichNobodyHasFollowedTheRest) {
  laptop->work.Abort();
  {
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    HBTempPosition fields(remote->GetTempFile());
    fields.Put(FieldOf(order, u"Quantity").GetKey(), nullptr, 0);
    ASSERT_TRUE(order.DeferDependencies(laptop->work, fields, false));
    ASSERT_EQ(Put(order, laptop->work, u"Quantity", u"4"), 0);
  }
  LoseHost();
  Hibernate(true);
  WakeUp();
  EXPECT_EQ(laptop->restored, 307);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Quantity"), "4");
  EXPECT_EQ(laptop->work.Commit(), 307);
}

// Somebody closes it while her host stores what she has entered, and he can still say so, or not. A next process would store it again.
TEST_F(LaptopTest, SleepsBeforeItsHostHasAnsweredACommit) {
  static std::atomic<bool> isSaved;
  struct SlowLog : HBTranLogManager {
    Error Harden() override {
      return WaitFor([] { return isSaved.load(); }) ? 0 : kErrorReadWrite;
    }
  };
  static SlowLog log;  // a flush that has begun by then still has it
  struct Closing : TaskHandler {
    explicit Closing(std::function<void()> action) : action(std::move(action)) {
      Thread::CurrentThread()->SetTaskHandler(this);
    }
    ~Closing() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    bool Continue(Task&) override {
      if (std::function<void()> const now = std::exchange(action, nullptr)) now();
      return true;
    }
    std::function<void()> action;
  };
  std::size_t count = 3;
  for (bool const isAnswered : {true, false}) {
    SCOPED_TRACE(isAnswered);
    ASSERT_EQ(DBRecordCursor(*remote, orders).Create(laptop->work), 0);
    count += isAnswered ? 2 : 1;  // with the one that she had made before
    isSaved = false;
    file->GetMainFile()->TLSetManager(&log);
    {
      Closing const closing([&] {
        remote->SetStandbySettings(u"");
        EXPECT_EQ(laptop->SaveForHibernation(), 0);
        if (!isAnswered) remote->GetMainFile()->GetConnection()->Disconnect();
        isSaved = true;
      });
      EXPECT_EQ(laptop->work.Commit(), isAnswered ? 0 : kErrorHostLost);
    }
    file->GetMainFile()->TLSetManager(nullptr);
    remote.reset();
    laptop.emplace();
    WakeUp();
    EXPECT_EQ(laptop->restored, 0);
    EXPECT_TRUE(laptop->work.IsEmpty());
    EXPECT_EQ(GetOrders(*file).size(), count);
  }
}

// She has opened the file anew, and still looks at what she had entered before.
TEST_F(LaptopTest, KeepsWhatWasEnteredBeforeItsFileWasOpenedAnew) {
  int const port = way->GetPort();
  LoseHost();
  way.emplace(address.GetPort(), "127.0.0.1", port);
  std::shared_ptr<DBFileUser> anew;
  ASSERT_EQ(laptop->OpenFileUser(anew, path), 0);
  ASSERT_NE(anew, remote);
  ASSERT_EQ(laptop->SaveForHibernation(), 0);
  anew.reset();
  remote.reset();
  laptop.emplace();
  WakeUp();
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
}

// An administrator may have thought that she had gone.
TEST_F(LaptopTest, KeepsWhatWasEnteredWhenItsHostHasPutHerOut) {
  remote->DisconnectFromNotify();
  ASSERT_FALSE(laptop->HasFileUsers());
  Hibernate(false);
  WakeUp();
  EXPECT_EQ(laptop->restored, 307) << "a total is missing";
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(newRow)), u"Customer"), "Dora");
}

// Her other network leads there, too. A second login would take the records from the first one.
TEST_F(LaptopTest, HasAFileOnceByWhicheverWaySheComes) {
  UniversalPath direct;
  std::shared_ptr<DBFileUser> again;
  MakePathFromNetAddress(direct, address, u"Shop");
  ASSERT_EQ(laptop->OpenFileUser(again, direct), 0);
  EXPECT_EQ(again, remote);
  ExpectHerWork();
  way.reset();  // of which nobody has heard yet
  ASSERT_EQ(laptop->OpenFileUser(again, direct), 0);
  EXPECT_NE(again, remote);
  EXPECT_EQ(GetOrders(*again), GetOrders(*file));
}

// What the new record has was calculated by the former definitions.
TEST_F(LaptopTest, HearsThatFieldsHaveChangedMeanwhile) {
  for (DBRecordCursor order(*remote, orders, HBSerialKey<9>(1)); order.GetRowKey().GetValue() < 3;
       order.Set(HBSerialKey<9>(order.GetRowKey().GetValue() + 1)))
    ASSERT_EQ(laptop->work.Remove(order), 0);
  LoseHost();
  ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));  // her locks go before her login does
  AddFields({{u"Initial", kDataText, 0, 0, u"Left ( Customer ; 1 )"}});
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  EXPECT_EQ(laptop->work.RelockRecords(), 307);
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(newRow)), u"Customer"), "Dora");
  EXPECT_EQ(laptop->work.Commit(), 307);
  EXPECT_EQ(GetOrders(*file).size(), 3u);
}

// A backup has taken the place of the file, and somebody has made a field and a table there, which have got the same numbers.
TEST_F(LaptopTest, PutsNothingIntoAnotherField) {
  laptop->work.Abort();
  ASSERT_EQ(file->Copy(engine.GetPath("Backup.jkd12")), 0);
  AddOrder(u"Eve", u"1", u"1");
  AddFields({{u"Diary", kDataText}});
  HBSerialKey<5> const notes = AddNotes();
  DBTransaction made;
  ASSERT_EQ(DBRecordCursor(*remote, notes).Create(made), 0);
  {
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
    ASSERT_EQ(Put(order, laptop->work, u"Diary", u"for nobody"), 0);
  }
  remote->GetHost()->TakeNews();
  ASSERT_EQ(GetOrders(*remote).size(), 4u);  // of which the next host lacks one
  LoseHost();
  ASSERT_NO_FATAL_FAILURE(GoBackTo(engine.GetPath("Backup.jkd12")));
  AddFields({{u"News", kDataText}});
  for (char16_t const* const tag : {u"new", u"for all"})  // more edits than the other one has seen
    ChangeField(u"News", [&](DBField& field) { field.SetTagListString(tag); });
  ASSERT_EQ(AddTable(u"Bills"), notes);
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  EXPECT_EQ(laptop->work.RelockRecords(), 307);
  EXPECT_EQ(made.RelockRecords(), 307);
}

// Her host has only closed the file for a while.
TEST_F(LaptopTest, KeepsItsWorkWhenAFieldGetsAnotherName) {
  ASSERT_EQ(GetOrders(*remote).size(), 4u);
  LoseHost();
  ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ChangeField(u"Quantity", [](DBField& field) { EXPECT_EQ(field.SetName(u"Pieces"), 0); });
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  EXPECT_EQ(laptop->work.RelockRecords(), 0);
  EXPECT_EQ(laptop->work.Commit(), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Pieces"), "5");
}

// Nor does a value that only she has show there.
TEST_F(LaptopTest, HasNoGlobalValueInAnotherField) {
  laptop->work.Abort();
  ASSERT_EQ(file->Copy(engine.GetPath("Backup.jkd12")), 0);
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  remote->GetHost()->TakeNews();
  remote->FollowSchema();
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(1));
  ASSERT_EQ(Put(order, laptop->work, u"Rate", u"7"), 0);
  LoseHost();
  ASSERT_NO_FATAL_FAILURE(GoBackTo(engine.GetPath("Backup.jkd12")));
  AddFields({{u"Discount", kDataNumber, DBField::kGlobal}});
  ASSERT_EQ(file->SetShareable(true), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  remote->FollowSchema();  // as all do who begin something
  EXPECT_EQ(Get(order, u"Discount"), "");
}

// A backup has taken the place of the file, and somebody has entered a lost formula once more, not quite as it was.
TEST_F(LaptopTest, HasNoResultsOfALostFormula) {
  for (bool const sleeps : {false, true}) {
    SCOPED_TRACE(sleeps);
    laptop->work.Abort();
    ASSERT_EQ(file->Copy(engine.GetPath("Backup.jkd12")), 0);
    ASSERT_NO_FATAL_FAILURE(SetTotal(u"Quantity * 2"));
    {
      DBRecordCursor made(*remote, orders);
      ASSERT_EQ(made.Create(laptop->work), 0);
      ASSERT_EQ(Put(made, laptop->work, u"Quantity", u"5"), 0);
    }
    sleeps ? Hibernate(false) : LoseHost();
    ASSERT_NO_FATAL_FAILURE(GoBackTo(engine.GetPath("Backup.jkd12")));
    ASSERT_NO_FATAL_FAILURE(SetTotal(sleeps ? u"Quantity * 4" : u"Quantity * 3"));
    ASSERT_EQ(file->SetShareable(true), 0);
    if (sleeps) {
      WakeUp();
      EXPECT_EQ(laptop->restored, 307);
    } else {
      ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
      EXPECT_EQ(laptop->work.RelockRecords(), 307);
    }
  }
}

TEST_F(LaptopTest, GoesOnWhenAFormulaHasGotAComment) {
  for (bool const sleeps : {false, true}) {
    SCOPED_TRACE(sleeps);
    sleeps ? Hibernate(false) : LoseHost();
    ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));
    ASSERT_NO_FATAL_FAILURE(SetTotal(sleeps ? u"Quantity * Price // in euros" : u"Quantity * Price // net"));
    ASSERT_EQ(file->SetShareable(true), 0);
    if (sleeps) {
      WakeUp();
      EXPECT_EQ(laptop->restored, 0);
    } else {
      ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
      EXPECT_EQ(laptop->work.RelockRecords(), 0);
    }
  }
  ExpectHerWork();
}

// Her own disk was full, and has closed what she had of the file. No host brings that back, but she can still save what she has typed.
TEST_F(LaptopTest, KeepsWhatWasEnteredWhenItsCopyIsLost) {
  remote->GetMainFile()->ForceClose(kErrorDiskFull);
  EXPECT_EQ(laptop->ReconnectFile(*remote), kErrorReadWrite);
  Hibernate(false);
  WakeUp();
  EXPECT_EQ(laptop->restored, 307) << "a total is missing";
  EXPECT_EQ(Get(DBRecordCursor(*remote, orders, HBSerialKey<9>(1)), u"Quantity"), "5");
}

TEST_F(LaptopTest, GoesOnInAnotherProcess) {
  Hibernate(false);
  WakeUp();
  ASSERT_EQ(laptop->restored, 0);
  ExpectHerWork();
}

// Her host has stored the new record, and was lost before he could say so. Somebody has changed or deleted it meanwhile. What she has typed
// since then isn't stored.
TEST_F(LaptopTest, AddsNothingOnceMore) {
  for (auto const& [isDeleted, isChanged] :
       {std::pair(false, false), {true, false}, {false, true}, {true, true}}) {
    SCOPED_TRACE(testing::Message() << isDeleted << isChanged);
    laptop->work.Abort();
    newRow = [&, isChanged = isChanged] {
      DBRecordCursor made(*remote, orders);
      EXPECT_EQ(made.Create(laptop->work), 0);
      CommitWithoutAnswer();
      EXPECT_EQ(laptop->ReconnectFile(*remote), 0);
      if (isChanged) {
        EXPECT_EQ(Put(made, laptop->work, u"Customer", u"Emil"), 0);
      }
      return made.GetRowKey().GetValue();
    }();
    Hibernate(false);
    WaitUntilFree(newRow);
    DBTransaction others;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(newRow));
    ASSERT_EQ(isDeleted ? order.Delete(others) : Put(order, others, u"Quantity", u"9"), 0);
    ASSERT_EQ(others.Commit(), 0);
    Orders const now = GetOrders(*file);
    WakeUp();
    EXPECT_EQ(laptop->restored, isChanged ? 307 : 0);
    EXPECT_EQ(laptop->work.IsEmpty(), !isChanged);
    EXPECT_EQ(laptop->work.Commit(), laptop->restored);
    EXPECT_EQ(GetOrders(*file), now);
  }
}

// A kill would still take it from her host.
TEST_F(LaptopTest, SleepsOnUntilWhatItsHostHasStoredIsSafe) {
  static FullLog log;
  file->GetMainFile()->TLSetManager(&log);
  EXPECT_EQ(laptop->work.Commit(), kErrorHostLost);
  Hibernate(false);
  EXPECT_EQ(laptop->RestoreFromHibernation(), kErrorDiskFull);
  file->GetMainFile()->TLSetManager(nullptr);
  WakeUp();
  EXPECT_EQ(laptop->restored, 0);
  EXPECT_TRUE(laptop->work.IsEmpty());
  EXPECT_EQ(GetOrders(*file).back(), "4 Dora  x  = ");
}

// Nobody could tell by the record any more. What she has typed since then isn't stored.
TEST_F(LaptopTest, HearsThatItsCommitWasStoredWhateverOthersHaveMadeOfIt) {
  for (bool const isChanged : {false, true}) {
    SCOPED_TRACE(isChanged);
    laptop->work.Abort();
    DBRecordCursor made(*remote, orders);
    ASSERT_EQ(made.Create(laptop->work), 0);
    ASSERT_EQ(Put(made, laptop->work, u"Customer", u"Dora"), 0);
    CommitWithoutAnswer();
    EXPECT_EQ(laptop->work.Commit(), kErrorHostLost);
    WaitUntilFree(made.GetRowKey().GetValue());
    DBTransaction others;
    DBRecordCursor order(*file, orders, made.GetRowKey());
    ASSERT_EQ(Put(order, others, u"Quantity", u"9"), 0);
    ASSERT_EQ(others.Commit(), 0);
    ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
    if (isChanged) {
      ASSERT_EQ(Put(made, laptop->work, u"Customer", u"Emil"), 0);
    }
    EXPECT_EQ(laptop->work.RelockRecords(), isChanged ? 307 : 0);
    EXPECT_EQ(laptop->work.IsEmpty(), !isChanged);
    EXPECT_EQ(Get(order, u"Customer") + Get(order, u"Quantity"), "Dora9");
  }
}

TEST_F(LaptopTest, HearsThatItsCommitWasStoredOnceAllItsFilesAreBack) {
  std::shared_ptr<DBFileUser> copy;
  std::shared_ptr<DBFileUser> remoteCopy;
  ASSERT_NO_FATAL_FAILURE(OpenCopy(copy, remoteCopy));
  ASSERT_EQ(DBRecordCursor(*remoteCopy, orders, HBSerialKey<9>(1)).OpenRow(laptop->work), 0);
  CommitWithoutAnswer();
  WaitUntilFree(newRow);
  DBTransaction others;
  ASSERT_EQ(DBRecordCursor(*file, orders, HBSerialKey<9>(newRow)).Delete(others), 0);
  ASSERT_EQ(others.Commit(), 0);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  EXPECT_EQ(laptop->work.RelockRecords(), kErrorHostLost);
  ASSERT_EQ(laptop->ReconnectFile(*remoteCopy), 0);
  EXPECT_EQ(laptop->work.Commit(), kErrorHostLost);
  EXPECT_EQ(laptop->work.RelockRecords(), 0);
  EXPECT_EQ(laptop->work.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).size(), 3u);
}

// She may lose her host once more while he answers that.
TEST_F(LaptopTest, HearsEachTimeThatACommitHasNeverArrived) {
  EXPECT_EQ(AskForCommit(*remote, 42), 0);
  remote->GetMainFile()->GetConnection()->Disconnect();
  WaitUntilFree(1);
  ASSERT_EQ(laptop->ReconnectFile(*remote), 0);
  EXPECT_EQ(AskForCommit(*remote, 42), 0);
}

// Her network went without a word, and she is back in another process before her host notices.
TEST_F(LaptopTest, HearsOfACommitWhileItsHostHasHerFormerLogin) {
  EXPECT_EQ(laptop->work.Commit(), 0);
  auto const logins = DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetSerialNumber());
  ASSERT_EQ(logins.size(), 1u);
  std::shared_ptr<DBFileUser> again;
  ASSERT_EQ(hers.OpenFileUser(again, path), 0);
  EXPECT_EQ(AskForCommit(*again, logins[0]->GetGivenRows().GetCommits().back()), kErrorNotUnique);
}

// A copy of the file is open, too. Its records must not go there.
TEST_F(LaptopTest, GivesEachFileItsOwnRecords) {
  std::shared_ptr<DBFileUser> copy;
  std::shared_ptr<DBFileUser> remoteCopy;
  ASSERT_NO_FATAL_FAILURE(OpenCopy(copy, remoteCopy));
  remoteCopy->SetStandbySettings(remote->GetStandbySettings());
  {
    DBRecordCursor made(*remoteCopy, orders);
    ASSERT_EQ(made.Create(laptop->work), 0);
    ASSERT_EQ(Put(made, laptop->work, u"Customer", u"Emil"), 0);
  }
  remoteCopy.reset();
  Hibernate(true);
  WaitUntilFree(2);
  ASSERT_EQ(laptop->RestoreFromHibernation(), 0);
  EXPECT_EQ(laptop->restored, 0);
  EXPECT_EQ(laptop->work.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).back(), "4 Dora  x  = ");
  EXPECT_EQ(GetOrders(*copy).back(), "5 Emil  x  = ");
}

// The network is there for a moment, and gone again before all is as it was.
TEST_F(LaptopTest, LosesNothingWhenItsHostGoesAgain) {
  Hibernate(false);
  {
    class Unlucky : public Window {
      DBError FinishFileUserObject(DBFileUser& fileUser, bool isNew) override {
        DBError const error = Window::FinishFileUserObject(fileUser, isNew);
        fileUser.GetMainFile()->GetConnection()->Disconnect();
        return error;
      }
    } hasty;
    EXPECT_EQ(hasty.RestoreFromHibernation(), 20603);
  }
  WakeUp();
  ASSERT_EQ(laptop->restored, 0);
  ExpectHerWork();
}

// What her windows have got back until then keeps nothing from the next attempt.
TEST_F(LaptopTest, TriesAgainInTheSameSession) {
  {
    DBTransaction second;
    DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
    ASSERT_EQ(order.OpenRow(second), 0);
    ASSERT_EQ(Put(order, second, u"Quantity", u"9"), 0);
    laptop->second = &second;
    remote->SetStandbySettings(u"");
    ASSERT_EQ(laptop->SaveForHibernation(), 0);
  }
  remote.reset();
  laptop.reset();
  class Unlucky : public Window {
    class Guest : public User {
    public:
      using User::User;
      DBError RestoreFromHibernation(SwapIStream& in) override {
        DBError const error = User::RestoreFromHibernation(in);
        int const attempt = ++static_cast<Unlucky&>(GetSession()).mAttempts;
        if (attempt == 1) GetSession().PostponeRestoring(kErrorCancelled);
        if (attempt == 2) GetMainFile()->GetConnection()->Disconnect();
        return error;
      }
    };
    DBError CreateFileUserObject(DBFile* opened, std::unique_ptr<HBFile> tempFile,
                                 std::shared_ptr<DBFileUser>& fileUser) override {
      fileUser = DBFileUser::Initialize(std::make_unique<Guest>(*this, opened, std::move(tempFile)));
      return 0;
    }
    int mAttempts = 0;
  } hasty;
  DBTransaction second;
  hasty.second = &second;
  for (int const error : {1, 20603, 0}) {
    EXPECT_EQ(hasty.RestoreFromHibernation(), error);
    EXPECT_EQ(hasty.HasFileUsers(), error == 0) << error;
  }
  EXPECT_EQ(hasty.restored, 0);
  EXPECT_EQ(hasty.work.Commit(), 0);
  EXPECT_EQ(second.Commit(), 0);
  EXPECT_EQ(GetOrders(*file),
            (Orders{"1 Ann 5 x 7 = 35", "2 Ben 2 x 1.5 = 3", "3 Cleo 9 x 1 = 9", "4 Dora  x  = "}));
}

// In the other network somebody shares a file of the same name.
TEST_F(LaptopTest, PutsNothingIntoAnothersFile) {
  std::uint32_t const created = file->GetMainFile()->InternalCreation();
  Hibernate(false);
  ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::string const shop = engine.GetPath().StdioPath();
  std::filesystem::rename(shop, shop + ".away");
  ASSERT_TRUE(WaitFor([&] { return static_cast<std::uint32_t>(CurrentTime()) != created; }));
  Shop::SetUp();
  AddGuest(u"Ann", u"rose", DBPrivileges::KDataEntry());
  ASSERT_EQ(file->SetShareable(true), 0);
  EXPECT_EQ(laptop->RestoreFromHibernation(), 100);
  EXPECT_FALSE(laptop->HasFileUsers());
  EXPECT_EQ(laptop->SaveForHibernation(), 0);
  EXPECT_TRUE(GetOrders(*file).empty());
  ASSERT_TRUE(WaitFor([&] { return file->SetShareable(false) == 0; }));
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::filesystem::rename(shop + ".away", shop);
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  ASSERT_EQ(file->SetShareable(true), 0);
  WakeUp();
  ASSERT_EQ(laptop->restored, 0);
  ExpectHerWork();
}

TEST_F(LaptopTest, HearsWhoHasARecordByNow) {
  Hibernate(true);
  WaitUntilFree(2);
  DBTransaction mine;
  ASSERT_EQ(OpenHere(2, mine), 0);
  WakeUp();
  DBLockError conflict(0);
  EXPECT_TRUE(conflict.Retrieve(laptop->restored));
  EXPECT_FALSE(conflict.GetUserNameList().empty());
  ExpectOthersWork(laptop->restored);
}

TEST_F(ReconnectTest, NobodyTakesWhatIsLostForEmpty) {
  AddOrder(u"Cleo", u"1", u"100");
  remote->GetHost()->TakeNews();
  DBFieldSpec const customer(orders, FieldOf(DBRecordCursor(*remote, orders), u"Customer").GetKey());
  DBFieldValuesSpec list;
  list.primary = customer;
  DBFieldValues values(*remote, list);
  auto const all = DBResultSet::Create(*remote, orders);
  way.reset();
  remote->GetMainFile()->GetConnection()->Disconnect();
  RefCountedObjPtr<DBValueListData> customers;
  Task task(kFinding, Task::kCancellable, 0, 0);
  EXPECT_EQ(values.Generate(customers, task, nullptr), 20603);
  DBSortSpec byCustomer;
  byCustomer.Add(DBSortSpec::Entry(DBSortSpec::Entry::kAscending, customer));
  EXPECT_EQ(all->Sort(byCustomer), 20603);
  std::shared_ptr<DBFileUser> found;
  EXPECT_FALSE(hers.FindFileUser(found, u"Shop", nullptr));
  DBRecordCursor order(*remote, orders, HBSerialKey<9>(3));
  for (char16_t const* const field : {u"Customer", u"Total"}) EXPECT_EQ(Get(order, field), "#20603");
  DBTransaction changes;
  EXPECT_EQ(Put(order, changes, u"Quantity", u"2"), 20603);
  EXPECT_EQ(order.Create(changes), 20603);
}

TEST(StandbySettings, HaveAMarkBehindEachField) {
  std::vector<unistring> fields;
  for (auto const& [text, count] : {std::pair(u"", 0u),
                                    {u"a", 0u},
                                    {u"\xE004", 0u},
                                    {u"\xE004"
                                     u"a",
                                     0u},
                                    {u"\xE004"
                                     u"a\xE004\xE004"
                                     u"b\xE004",
                                     3u}}) {
    DBFileUser::ParseStandbySettings(text, fields);
    EXPECT_EQ(fields.size(), count);
  }
  EXPECT_EQ(fields, (std::vector<unistring>{u"a", u"", u"b"}));
}

using SharingTest = SharedShop;

// The one who shares a file goes to sleep while others have it, and is back when they have gone.
TEST_F(SharingTest, EndsWithTheLastOneWhoHasTheFile) {
  TestFolder const temporary;
  ::setenv("TMPDIR", temporary.GetPath().c_str(), 1);
  UniversalPath const place = file->GetUniversalPath();
  DBSession hers(DBAuthenticationInfo(u"Ann", u"rose"));
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path), 0);
  std::optional<DBSession> sharing(std::in_place);
  ASSERT_EQ(sharing->OpenFileUser(file, place), 0);
  ASSERT_EQ(session.CloseAllFileUsers(), 0);
  ASSERT_EQ(sharing->SaveForHibernation(), 0);
  file.reset();
  sharing.emplace();
  EXPECT_EQ(sharing->RestoreFromHibernation(), 0);
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  std::int32_t const serial = sharing->GetFileUserListCopy().front()->GetSerialNumber();
  GuestIndex::Guest leaving = host->GetIndex().GetGuests(serial).front();
  EXPECT_EQ(hers.CloseFileUser(remote), 0);
  EXPECT_EQ(sharing->CloseAllFileUsers(), 13) << "the host is still at work for her";
  leaving.reset();
  host->ProcessNotifications();
  EXPECT_EQ(File(place).Open(File::kPermissionReadWrite), 0);
  DBSession::DeleteHibernationState(true);
  ::setenv("TMPDIR", "/tmp", 1);
}

}  // namespace
}  // namespace Velmar
