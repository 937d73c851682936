/*
 * Signs guests in at a shared shop through an authenticator that the tests install themselves, and
 * checks which account they get, what is refused and what the service has heard. The authenticator
 * holds for the whole process, so it goes in after the shop has been set up and out before the
 * shop is torn down. Ask decides by the name and secret of the login; for the cloud Know takes its
 * place and goes by the token, which comes from ZORO over local name and web servers. What the
 * service was told stays in sSeen, where a test reads it afterwards.
 */
#include <dlfcn.h>
#include <netdb.h>

#include <utility>

#include "../orb/TestPeers.h"
#include "../peers/TestCloud.h"
#include "../records/Window.h"
#include "CloudFactory.h"
#include "DBHost.h"
#include "DBUserAccount.h"
#include "NetHostSession.h"
#include "SharedShop.h"
#include "ZORO.h"
#include "network/WebTransfer.h"
#include "vaultine/files/DBEventSender.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/storage/EngineEvents.h"

// The hosts of the cloud are on this machine. The ORB looks for their names, too.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(char const* name, char const* service,
                                                          addrinfo const* hints, addrinfo** found) {
  // RTLD_NEXT finds the definition that comes after this one, which is that of the system. A plain
  // call of getaddrinfo would come back here without end. The static is looked up once, at the
  // first call, and threads that come at the same time wait for it.
  static auto* const ask = reinterpret_cast<decltype(&getaddrinfo)>(::dlsym(RTLD_NEXT, "getaddrinfo"));
  return ask(name && std::string_view(name).ends_with(TestCloud::kDomain) ? "127.0.0.2" : name, service,
             hints, found);
}

namespace Velmar {
namespace {

// An application that asks an identity service who somebody is. Whoever it knows works with the rights of the staff.
class IdentityLoginTest : public SharedShop {
protected:
  using Secrets = DBAuthenticationInfo::OAuthCredentials;

  void SetUp() override {
    SharedShop::SetUp();
    // Ask is static and can't reach the fixture, so the key of Ann's account is left where it
    // finds it. It can be read only once the shop is there.
    sStaff = HBSerialKey<7>(file->GetUserAccountCatalog().GetKeyByName(u"Ann"));
    sSeen.clear();
    DBUserAccountCatalog::SetExternalAuthenticator(&Ask);
  }
  void TearDown() override {
    DBUserAccountCatalog::SetExternalAuthenticator(nullptr);
    SharedShop::TearDown();
  }
  static DBError Ask(DBFileUser const* /*file*/, DBAuthenticationInfo& credentials, HBAbstractKey& account,
                     unsigned, RCConnection const*) {
    std::vector<char> const& more = credentials.GetNTAuthentication();
    // Noted before anything is decided, so that refused logins leave a line, too.
    sSeen += credentials.GetUserNameW().ToUTF8() + std::string(more.begin(), more.end()) + '\n';
    Secrets given;
    if (!credentials.GetOAuthInfo(given) || !(given.second.Get() == u"rose")) return kErrorWrongAccount;
    if (given.first.Get() == u"slow") {
      // The flag goes both ways: true tells the test that the service is at work, and the test
      // sets it to false to let it go on.
      sIsAsked = true;
      WaitFor([] { return !sIsAsked; });
    }
    if (given.first.Get() == u"begin") {
      // The question has 11 characters, so the zero behind it isn't sent. It travels back in the
      // credentials, and the answer arrives as another call of Ask.
      credentials.SetNTAuthentication("Which city?", 11);
      return kErrorNextLoginStep;
    }
    bool const isBen = given.first.Get() == u"Ben";
    credentials.SetToUserNamePassword(isBen ? u"ben@example.com" : u"ann@example.com", {}, false);
    account = sStaff;
    return 0;
  }
  static DBAuthenticationInfo MakeSignIn(char16_t const* first, char16_t const* second,
                                         char16_t const* token = u"") {
    DBAuthenticationInfo credentials;
    credentials.SetOAuthInfo({unistringSecure(first), unistringSecure(second), unistringSecure(token)});
    return credentials;
  }

  // Somebody who answers what the service asks.
  struct Person : DBSession {
    // Answers only when the login wants another step: it fills in new credentials and returns 0,
    // which makes the session try again. Other errors go back as they came and end the attempt.
    DBError Authenticate(DBError const& previous, LoginFlags, UniversalPath const&,
                         DBAuthenticationInfo& credentials, std::unique_ptr<unistringSecure>&,
                         DBHostIdentity const& host) override {
      // The question stands in the credentials that the answer below replaces, so it is noted
      // first.
      std::vector<char> const& question = credentials.GetNTAuthentication();
      asked += std::to_string(previous.GetCode()) + ' ' + std::string(question.begin(), question.end()) +
               ' ' + host.name.ToUTF8() + '\n';
      if (previous != kErrorNextLoginStep) return previous;
      credentials = MakeSignIn(u"Łódź", u"rose");
      return 0;
    }
    std::string asked;
  };

  static inline HBSerialKey<7> sStaff = KUnknown;
  static inline std::string sSeen;
  // Atomic, since the service sets it in a thread of the host while the test looks at it in its
  // own.
  static inline std::atomic<bool> sIsAsked = false;
};

TEST_F(IdentityLoginTest, GivesTheRightsOfTheAccountThatTheServiceNames) {
  for (UniversalPath const& place : {path, file->GetUniversalPath()}) {
    DBSession hers;
    std::shared_ptr<DBFileUser> opened;
    // The wrong secret comes first, on the same session, so that a refusal is also shown to leave
    // nothing behind that would hinder the right one.
    EXPECT_EQ(hers.OpenFileUser(opened, place, nullptr, MakeSignIn(u"Łódź", u"tulip")), 212);
    ASSERT_EQ(hers.OpenFileUser(opened, place, nullptr, MakeSignIn(u"Łódź", u"rose")), 0);
    EXPECT_EQ(opened->GetUserAccountKey(), sStaff);
    EXPECT_FALSE(opened->HasGlobalAccess());
    EXPECT_EQ(opened->GetAuthenticationInfo().GetUserNameW(), u"ann@example.com");
    EXPECT_EQ(hers.CloseFileUser(opened), 0);
  }
}

// The service still accepts "rose" and names the account, so 210 is owed to the state of the
// account and not to Ask.
TEST_F(IdentityLoginTest, OpensNothingWithADisabledAccount) {
  DBUserAccount account(*file, sStaff);
  ASSERT_EQ(account.Open(), 0);
  account.SetEnabled(false);
  ASSERT_EQ(account.Commit(), 0);
  DBUserAccountCatalog::SetExternalAuthenticator(nullptr);  // it doesn't know who shares the file
  Reopen();
  DBUserAccountCatalog::SetExternalAuthenticator(&Ask);
  ASSERT_EQ(file->SetShareable(true), 0);
  for (UniversalPath const& place : {path, file->GetUniversalPath()}) {
    DBSession hers;
    std::shared_ptr<DBFileUser> opened;
    EXPECT_EQ(hers.OpenFileUser(opened, place, nullptr, MakeSignIn(u"Łódź", u"rose")), 210);
  }
}

TEST_F(IdentityLoginTest, AsksInSeveralSteps) {
  Person her;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(her.OpenFileUser(remote, path, nullptr, MakeSignIn(u"begin", u"rose")), 0);
  // One line only: the first call got the question, and the answer "Łódź" with "rose" was accepted
  // at once. 8400 is the code that Person took for the next step, as it would have given back any
  // other.
  EXPECT_EQ(her.asked, "8400 Which city? 127.0.0.2\n");
  EXPECT_EQ(remote->GetUserAccountKey(), sStaff);
}

// Their account is the same. But what she has entered is hers.
TEST_F(IdentityLoginTest, NobodyElseComesBackInHerPlace) {
  Window her;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(her.OpenFileUser(remote, path, nullptr, MakeSignIn(u"Ann", u"rose")), 0);
  // This record isn't committed when the line is lost. It waits in her transaction, and whoever
  // came back in her place could store it.
  DBRecordCursor order(*remote, orders);
  ASSERT_EQ(order.Create(her.work), 0);
  ASSERT_EQ(Put(order, her.work, u"Customer", u"Cleo"), 0);
  remote->GetMainFile()->GetConnection()->Disconnect();
  her.typed = MakeSignIn(u"Ben", u"rose");
  // Ask gives Ben the same account key as Ann. That he gets 212 shows that the name from the
  // service is compared as well.
  EXPECT_EQ(her.ReconnectFile(*remote), 212);
  std::shared_ptr<DBFileUser> his;
  EXPECT_EQ(her.OpenFileUser(his, path, nullptr, her.typed), 212);
  // After the refusal the file is still without its host, so the record must neither be stored nor
  // dropped.
  EXPECT_EQ(her.work.Commit(), kErrorHostLost);
  her.typed = MakeSignIn(u"Ann", u"rose");
  ASSERT_EQ(her.ReconnectFile(*remote), 0);
  EXPECT_EQ(remote->GetUserNameW(), u"ann@example.com");
  // The locks went with the old connection, and have to be taken again before the commit.
  ASSERT_EQ(her.work.RelockRecords(), 0);
  EXPECT_EQ(her.work.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).back(), "3 Cleo  x  = ");
}

// An application that leaves names and passwords to the file.
TEST_F(IdentityLoginTest, PasswordsChangeOrStay) {
  // An external authenticator is installed here, too, but it hands the question on to the accounts
  // of the file, so that changing passwords must work behind it.
  DBUserAccountCatalog::SetExternalAuthenticator([](DBFileUser const* user, DBAuthenticationInfo& credentials,
                                                    HBAbstractKey& account, unsigned, RCConnection const*) {
    return DBUserAccountCatalog::InternalAuthenticator(user, credentials, account);
  });
  DBSession hers;
  std::shared_ptr<DBFileUser> remote;
  ASSERT_EQ(hers.OpenFileUser(remote, path, nullptr, {u"Ann", u"rose"}), 0);
  DBUserAccount account(*remote, u"Ann");
  ASSERT_EQ(account.Open(), 0);
  ASSERT_EQ(account.SetPassword(u"tulip", true), 0);
  EXPECT_EQ(account.Commit(), 0);
  HBKey<255> key(KNull);
  DBAuthenticationInfo credentials(u"Ann", u"tulip");
  // The credentials of this login are right, so 11 is for the new password of 101 characters. The
  // last login shows that "tulip" has stayed in force.
  unistring const tooLong(101, u'x');
  EXPECT_EQ(remote->GetHost()->Login(*remote, credentials, &tooLong, key), 11);
  DBSession again;
  EXPECT_EQ(again.OpenFileUser(remote, path, nullptr, {u"Ann", u"tulip"}), 0);
}

// The service may take long, and the host has others to open its files for.
TEST_F(IdentityLoginTest, KeepsNobodyElseWaiting) {
  DBSession hers;
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(hers.OpenFileUser(opened, path, nullptr, MakeSignIn(u"Łódź", u"rose")), 0);
  auto const events = std::make_shared<MsgQ>();
  // Set after the first login and before the slow one, so that the queue has only what happens
  // during the check.
  EngineEventSender::SetEngineEventQ(events);
  std::thread slow([&] {
    DBAuthenticationInfo credentials = MakeSignIn(u"slow", u"rose");
    HBKey<255> account(KNull);
    DBFile const& main = *file->GetMainFile();
    std::uint32_t const number = main.GetRndSeed() + main.InternalCreation();
    EXPECT_EQ(RCLogin(*opened).Call(*opened, number, credentials, RCLogin::kCheck, nullptr, account), 0);
    EXPECT_EQ(account, sStaff);
  });
  // Only when Ask has begun is it certain that the other call meets a busy service. This is no
  // ASSERT, because returning with a thread that hasn't been joined would end the program.
  EXPECT_TRUE(WaitFor([] { return sIsAsked.load(); }));
  std::atomic<bool> isOpen = false;
  std::thread other([&] {
    RCOpen::File found;
    EXPECT_EQ(RCOpen(Connect()).Call(path, u"", found), 0);
    isOpen = true;
  });
  EXPECT_TRUE(WaitFor([&] { return isOpen.load(); }, 30));
  // Must come before the join: the slow thread sits in Ask until the flag is false.
  sIsAsked = false;
  slow.join();
  other.join();
  EngineEventSender::SetEngineEventQ({});
  // Asking with kCheck must not look like a login that replaces the one before, so no logout may
  // be among the events. The loop ends when the queue has no more.
  while (std::unique_ptr<Msg> const event{events->TryGetMsg()})
    EXPECT_NE(event->GetCode(), DBEventSender::kLogout) << "nobody has gone";
}

// Any host could call itself one of the cloud, and collect them.
TEST_F(IdentityLoginTest, TellsNoTokenToStrangers) {
  // Some clients have it in the place of a name.
  DBAuthenticationInfo const asName(unistring(101, u'a') + u".eyJleHAiOjF9.secret", u"");
  for (DBAuthenticationInfo const& token : {MakeSignIn(u"", u"", u"secret.token.signed"), asName}) {
    DBSession hers;
    std::shared_ptr<DBFileUser> remote;
    EXPECT_EQ(hers.OpenFileUser(remote, path, nullptr, token), 212);
    RCConnectionPtr connection;
    EXPECT_NE(hers.ConnectToServer(address, token, connection, true), 0);
  }
  // Ask writes down the user name it gets, so a token handed over in the place of a name would be
  // found here.
  EXPECT_EQ(sSeen.find("secret"), sSeen.npos);
}

// A host of the cloud, and somebody who is signed in there.
class CloudLoginTest : public IdentityLoginTest {
protected:
  void SetUp() override {
    TestCertificates::Get().Use();
    listening = RCNetworkStack::kListensEncrypted;
    CloudFactory::TestWith(ntohs(names.GetAddress().sin_port));
    CloudFactory::SetCloud20Flag();
    WebTransfer::TestWith(TestCertificates::Get().authority.certificate, services.GetPort());
    // The certificates, the encrypted listening and the ports of the helpers are set before this,
    // because the shop is shared in here. Know comes after it, as this call installs Ask.
    IdentityLoginTest::SetUp();
    DBUserAccountCatalog::SetExternalAuthenticator(&Know);
    std::string token;
    identity.SetClientCredentials(std::string("id"), std::string("secret"));
    ASSERT_EQ(identity.GetTokenFromCode("code", {}, token), 0);
  }
  void TearDown() override {
    // ZORO is one for the process. With the token left in it, the next test would begin with
    // somebody signed in.
    identity.ClearToken(false);
    IdentityLoginTest::TearDown();
    WebTransfer::TestWith({});
    CloudFactory::TestWith(0);
  }
  // Takes whoever brings a token for the person in sName, so that a test can change who that is
  // while the token stays the same. Without a token sSeen becomes empty and the login is refused.
  static DBError Know(DBFileUser const*, DBAuthenticationInfo& credentials, HBAbstractKey& account, unsigned,
                      RCConnection const*) {
    Secrets given;
    credentials.GetOAuthInfo(given);
    sSeen = given.token.Get().ToUTF8();
    credentials.SetToUserNamePassword(sName, {}, false);
    account = sStaff;
    return sSeen.empty() ? DBError(kErrorWrongAccount) : DBError();
  }
  UniversalPath PathAt(char16_t const* host) const {
    RCNetAddress there{unistring(host)};
    there.SetPort(RCNetworkStack::GetListeningPort());
    UniversalPath place;
    MakePathFromNetAddress(place, there, u"Shop");
    return place;
  }

  // The web server keeps a reference to the cloud, so the cloud is declared before it and outlives
  // it.
  TestCloud cloud;
  NameServer names{{{TestCloud::kDomain, {"ISQNCC20"}}}};
  WebServer services{std::ref(cloud), TestCertificates::Get().host};
  ZORO& identity = ZORO::GetInstance();
  static inline unistring sName = u"ann@example.com";  // of who is signed in
};

TEST_F(CloudLoginTest, BringsItsTokenToHostsThatHaveProvedToBelongThere) {
  DBSession hers;
  std::shared_ptr<DBFileUser> opened;
  ASSERT_EQ(hers.OpenFileUser(opened, PathAt(u"db.cloud.test")), 0);
  EXPECT_EQ(sSeen, identity.GetToken(false).ToUTF8());
  EXPECT_EQ(opened->GetUserAccountKey(), sStaff);
  EXPECT_EQ(hers.CloseFileUser(opened), 0);

  // A name that isn't the cloud's proves nothing, though the certificate has it.
  sSeen.clear();
  RCNetworkStack::Get().SetNewConnectionPerBind(true);
  EXPECT_NE(hers.OpenFileUser(opened, PathAt(u"127.0.0.2")), 0);
  RCNetworkStack::Get().SetNewConnectionPerBind(false);
  EXPECT_EQ(sSeen, "");
}

// Her login has left no password here. Its host sees the address of a gateway, and hears of her own.
TEST_F(CloudLoginTest, BringsItsTokenAgainAfterALostLine) {
  DBSession hers;
  std::shared_ptr<DBFileUser> opened;
  auto const getName = [&] {
    // This looks at the guests as the host lists them, and takes the last; with nobody there the
    // name is empty.
    auto const guests =
        DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetMainFile()->GetSerialNumber());
    return guests.empty() ? unistring() : guests.back()->GetSession().GetSessionName();
  };
  ASSERT_EQ(hers.OpenFileUser(opened, PathAt(u"db.cloud.test")), 0);
  // The escape takes four digits, so this is the character U+E000 followed by 10.0.0.1. It
  // separates the name of the session from the address that the gateway has told.
  EXPECT_EQ(getName(), hers.GetSessionName() + u"\uE00010.0.0.1");
  DBTransaction changes;
  DBRecordCursor order(*opened, orders);
  ASSERT_TRUE(order.GetNext());
  ASSERT_EQ(Put(order, changes, u"Quantity", u"4"), 0);
  opened->GetMainFile()->GetConnection()->Disconnect();
  // The token is the same as before, but the service now says it is Ben's. The reconnection has to
  // fail although account and token fit.
  unistring const name = std::exchange(sName, u"ben@example.com");
  EXPECT_EQ(hers.ReconnectFile(*opened), 212) << "what she has entered isn't his";
  sName = name;
  sSeen.clear();
  ASSERT_EQ(hers.ReconnectFile(*opened), 0);
  EXPECT_EQ(sSeen, identity.GetToken(false).ToUTF8());
  EXPECT_EQ(getName(), hers.GetSessionName() + u"\uE00010.0.0.1");
  ASSERT_EQ(changes.RelockRecords(), 0);
  EXPECT_EQ(changes.Commit(), 0);
  EXPECT_EQ(GetOrders(*file).front(), "1 Ann 4 x 7 = 28");
}

// Guesses are counted where there is a name, and not for who signs in elsewhere.
TEST_F(IdentityLoginTest, NobodyGuessesPasswordsAsASignIn) {
  DBUserAccountCatalog::SetExternalAuthenticator(nullptr);
  // Name and password are right, and would open the shop by themselves. What refuses them is the
  // entry of 9 bytes below, which makes them look like a sign-in from elsewhere.
  DBAuthenticationInfo guess(u"Ann", u"rose");
  guess.SetNTAuthentication("OAUTH;a;b", 9);
  DBSession his;
  std::shared_ptr<DBFileUser> remote;
  EXPECT_EQ(his.OpenFileUser(remote, path, nullptr, guess), 212);
}

}  // namespace
}  // namespace Velmar
