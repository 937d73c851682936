#include <new>

#include "../support/WaitFor.h"
#include "DBPermittedListManager.h"
#include "RCFileList.h"
#include "SharedShop.h"
#include "support/ApplicationInfo.h"

namespace Velmar {
namespace {

// A server with two files, which tells its files only to those whom it knows.
class FileListTest : public SharedShop {
protected:
  void SetUp() override {
    ApplicationInfo::SetApplicationType(ApplicationInfo::kServer);
    SharedShop::SetUp();
    DBUserAccountCatalog::SetRequiresLoginForFileList(true);
    ASSERT_EQ(session.CreateFileUser(addresses, engine.GetPath("Addresses.jkd12")), 0);
    AddAccount(*addresses, u"Ann", u"rose", DBPrivileges::KDataEntry());
    ASSERT_TRUE(addresses->EnableQnappWithFullAccess());
    ASSERT_EQ(addresses->SetShareable(true), 0);
  }
  void TearDown() override {
    DBUserAccountCatalog::SetRequiresLoginForFileList(false);
    ApplicationInfo::SetApplicationType(mFormer);
  }
  std::shared_ptr<DBFileUser> addresses;

private:
  int const mFormer = ApplicationInfo::GetApplicationType();
};

class TypesPassword final : public RCFileListResults::Authenticator {
public:
  bool GetCredentials(DBAuthenticationInfo& credentials, bool) override {
    credentials = {u"Ann", u"rose"};
    return ++asked == 1;
  }
  int asked = 0;
};

TEST_F(FileListTest, ComesWhileItsUserGoesOn) {
  struct Windows : TaskHandler {
    bool CanPresentUI() override { return true; }
  } windows;
  Thread::CurrentThread()->SetTaskHandler(&windows);
  auto const asked = std::make_shared<TypesPassword>();
  std::vector<std::string> names;
  for (bool const staysThere : {true, false}) {
    auto const list = std::make_shared<RCFileListResults>();
    list->address = address;
    list->authenticator = asked;
    asked->asked = 0;
    std::optional<DBSession> hers(std::in_place);
    hers->AsyncGetRemoteFileList(list, [&] {
      for (UniversalPath const& path : list->files.GetPaths()) names.push_back(path.GetName().ToUTF8());
    });
    if (!staysThere) hers.reset();
    for (Tick const start = Tick::CurrentTick();
         (list->state != RCFileListResults::kFinished || (staysThere && names.empty())) &&
         start.DiffCurrentSecs() < 60;) {
      if (hers) hers->ProcessFunctions(TaskHandler::kAsynchronous);
      Thread::Sleep(5);
    }
    EXPECT_EQ(list->error, 0);
    EXPECT_EQ(asked->asked, 1);
  }
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_EQ(names, (std::vector<std::string>{"Addresses", "Shop"}));
}

TEST_F(FileListTest, EndsWithWhoeverThrowsWhenHeIsAsked) {
  struct Throws final : RCFileListResults::Authenticator {
    bool GetCredentials(DBAuthenticationInfo&, bool) override { throw std::bad_alloc(); }
  };
  auto const list = std::make_shared<RCFileListResults>();
  list->address = address;
  list->authenticator = std::make_shared<Throws>();
  DBSession().AsyncGetRemoteFileList(list, [] {});
  ASSERT_TRUE(WaitFor([&] { return list->state == RCFileListResults::kFinished; }));
  EXPECT_EQ(list->error, 18);
}

// All of them come by one address: that of an office, or of a web server.
TEST_F(FileListTest, WhoIsRightInOneFileGuessesInNone) {
  AddAccount(*file, u"Boss", u"oak", DBPrivileges::KDataEntry());
  AddAccount(*addresses, u"Boss", u"", DBPrivileges::KDataEntry());
  LetGuestsIn(*file);
  auto const ask = [&](unistring const& password) {
    RCFileListResults list;
    list.address = address;
    list.credentials = {u"Boss", password};
    EXPECT_EQ(DBSession().GetRemoteFileList(list), 0);
    return list.files.size() == 1 ? list.files.front().GetPath().GetName() : unistring();
  };
  for (char16_t const* const password : {u"ash", u"beech", u"elm", u"fir", u"lime", u"pine"}) {
    DBUserAccount boss(*addresses, u"Boss");
    ASSERT_EQ(boss.Open(), 0);
    ASSERT_EQ(boss.SetPassword(password, false), 0);
    ASSERT_EQ(boss.Commit(), 0);
    EXPECT_EQ(ask(password), u"Addresses");
  }
  EXPECT_EQ(ask(u"oak"), u"Shop");
}

class CarefulSession : public DBSession {
public:
  bool ShouldCheckPermittedList() const override { return true; }
};

TEST_F(FileListTest, WhoConnectsProvesWhoHeIs) {
  DBSession hers;
  RCConnectionPtr connection;
  EXPECT_EQ(hers.ConnectToServer(address, {}, connection), 18);
  EXPECT_EQ(hers.ConnectToServer(address, {u"Ann", u"lily"}, connection), 9);
  EXPECT_EQ(CarefulSession().ConnectToServer(address, {u"Ann", u"rose"}, connection), kErrorNotEncrypted)
      << "nobody sees her password on its way";
  EXPECT_FALSE(connection);
  EXPECT_EQ(hers.ConnectToServer(address, {u"Ann", u"rose"}, connection), 0);
  EXPECT_EQ(hers.ConnectToServer(address, {}, connection), 0) << "it is known by now";
}

TEST_F(FileListTest, APermissionHoldsOnce) {
  unistring const key = DBPermittedListManager::GetKey(address);
  unistring value;
  for (bool const wasThere : {false, true}) {
    ASSERT_TRUE(!wasThere || DBPermittedListManager::TheManager().SetValue(key, u"20631"));
    RCFileListResults list;
    list.address = address;
    list.credentials = {u"Ann", u"rose"};
    list.permittedError = 20630;
    EXPECT_EQ(DBSession().GetRemoteFileList(list), 0);
    EXPECT_EQ(DBPermittedListManager::TheManager().GetValue(key, value), wasThere);
    EXPECT_EQ(DBSession::CheckPermittedListForHost(key, 20631), wasThere);
    EXPECT_FALSE(DBSession::CheckPermittedListForHost(key, 20630));
  }
  EXPECT_TRUE(DBPermittedListManager::TheManager().DeleteKey(key));
}

// Two files of a host open at once, and the first one is there before the other.
TEST_F(FileListTest, APermissionEndsWithTheLastWhoHasIt) {
  using Permission = DBPermittedListManager::Permission;
  unistring const key = DBPermittedListManager::GetKey(address);
  auto first = std::make_unique<Permission>(address, 20630);
  auto second = std::make_unique<Permission>(address, 20630);
  first.reset();
  EXPECT_TRUE(DBSession::CheckPermittedListForHost(key, 20630));
  EXPECT_FALSE(DBSession::CheckPermittedListForHost(key, 20631));
  second.reset();
  EXPECT_FALSE(DBSession::CheckPermittedListForHost(key, 20630));
}

TEST_F(FileListTest, GuestsAskTheirHostForItsTimeTheSizeAndWhoIsThere) {
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  auto const get = [&](std::uint16_t selector) {
    DBData value;
    EXPECT_EQ(remote->GetValue(selector, nullptr, 1, value), 0);
    return value.GetAsNumber();
  };
  std::int64_t size = 0;
  ASSERT_EQ(file->GetMainFile()->GetEOF(size), 0);
  EXPECT_EQ(get(1006), FixPt(size));
  EXPECT_EQ(get(1030), FixPt(2)) << "she and the host";
  DBData time;
  EXPECT_EQ(remote->GetValue(1060, nullptr, 1, time), 0);
  EXPECT_EQ(time.GetNativeType(), kDataTimeStamp);
}

}  // namespace
}  // namespace Velmar
