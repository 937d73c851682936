#include <gtest/gtest.h>

#include <ctime>
#include <thread>

#include "../peers/TestCloud.h"
#include "../support/MachineClock.h"
#include "../support/TestFolder.h"
#include "CloudFactory.h"
#include "ZOROMgr.h"
#include "network/WebTransfer.h"
#include "support/ApplicationInfo.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/ErrorCodes.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

struct IdentityTest : testing::Test {
  IdentityTest() {
    CloudFactory::TestWith(0);
    WebTransfer::TestWith(authority.certificate, server.GetPort());
    identity.DeserializeTokenInfo("");
    identity.SetClientCredentials(std::string("id"), std::string("secret"));
  }
  ~IdentityTest() override {
    identity.ClearToken(false);
    WebTransfer::TestWith({});
    CloudFactory::TestWith(0);
  }
  // The cloud answers what a test has no answer for.
  WebReply Answer(WebRequest const& request) {
    std::lock_guard const lock(mutex);
    requests.push_back(request);
    for (auto const& [end, reply] : replies) {
      if (request.target.ends_with(end)) return reply;
    }
    return cloud(request);
  }
  std::string GetHost(std::string const& service) const {
    CloudFactory::ServiceURI uri;
    Error const error = CloudFactory::GetURL(service, uri);
    return error == 0 ? uri.host : std::to_string(error.GetCode());
  }
  static std::string Valid(std::string const& claims = {}) {
    return TestCloud::MakeToken(std::time(nullptr) + 100, claims);
  }

  std::mutex mutex;
  std::vector<WebRequest> requests;
  std::map<std::string, WebReply> replies;
  TestCloud cloud;
  TestCertificate const authority{{.name = "Authority", .isAuthority = true}},
      shown{{.name = "*.cloud.test", .issuer = &authority}};
  WebServer server{[this](WebRequest const& request) { return Answer(request); }, shown};
  ZORO& identity = ZORO::GetInstance();
};

struct Observer : NotificationObserver {
  explicit Observer(ZORO& subject) : identity(subject) { identity.Register(this); }
  ~Observer() override { identity.UnRegister(this); }
  void Notified(NotificationSubject&) override {
    ++calls;
    identity.GetToken(false);  // nothing is locked
  }
  ZORO& identity;
  int calls = 0;
};

TEST_F(IdentityTest, TheEndpointMapIsFetchedOnce) {
  TestFolder const folder;
  ASSERT_EQ(ReplaceWholeFile(folder.Get("endpoint.config"), "qa\r\n"), 0);
  Directory::SetDirectory(0, Directory(folder.Get("")));
  std::string const build = std::to_string(ApplicationInfo::GetVelmarBuildNumber());
  replies["_" + build + "_qa.json"] = {404};
  replies["_3_qa.json"] = {200, R"([
    {"version": "18.0.0.0-18.0.3.999999", "zoro": {"host": "a"}, "cistern": {"host": 1}, "kLoom": {"host": "k"},
     "dvt": {"host": "d", "suburl": {"groups": "g/x", "profile": 2}}},
    {"version": "18.0.4.0-19.0.0.0", "zoro": {"host": "later"}},
    {"version": "18.0.3.0--18.0.3.999999", "zoro": {"host": "b", "login": "l"}}])"};
  EXPECT_EQ(GetHost("zoro"), "b");
  EXPECT_EQ(GetHost("kLoom"), "k");
  EXPECT_EQ(GetHost("cistern"), "");
  EXPECT_EQ(GetHost("backoffice"), "22");
  EXPECT_EQ(GetHost("dvt-profile"), "22");
  std::string url;
  EXPECT_EQ(CloudFactory::GetDVTGroupURL("abc", url), 0);
  EXPECT_EQ(url, "https://d/g/x?tid=abc");
  EXPECT_EQ(CloudFactory::GetEndpointChecksum().size(), 64);
  EXPECT_EQ(requests.size(), 2);
  EXPECT_EQ(requests[0].headers["host"], "www.cloud.test");
  Directory::SetDirectory(0, {});
}

TEST_F(IdentityTest, ABrokenEndpointMapIsFetchedAgain) {
  std::string const end = std::to_string(ApplicationInfo::GetVelmarBuildNumber()) + ".json";
  for (auto const& [list, code] : {std::pair{"no JSON", "-1"},
                                   {"{}", "-1"},
                                   {"[1]", "-1"},
                                   {R"([{"version":1}])", "-1"},
                                   {R"([{"version":"1.0.0.0"}])", "10"},
                                   {R"([{"version":"18.0.3-18.0.4"}])", "10"},
                                   {"[]", "22"}}) {
    replies[end] = {200, list};
    EXPECT_EQ(GetHost("zoro"), code) << list;
  }
}

TEST_F(IdentityTest, DomainsSayThatTheyAreOfTheCloud) {
  NameServer names({{"cloud.test", {"v=spf1", "ISQNCC20"}}, {"other.test", {"isqncc20"}}});
  CloudFactory::TestWith(ntohs(names.GetAddress().sin_port));
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(CloudFactory::IsCloud2HostName(u"db.cloud.test"));
    EXPECT_FALSE(CloudFactory::IsCloud2HostName(u"cloud.test"));
    EXPECT_FALSE(CloudFactory::IsCloud2HostName(u"db.other.test"));
    EXPECT_FALSE(CloudFactory::IsCloud2HostName(u"localhost") || CloudFactory::IsCloud2HostName(u"10.0.0.1"));
  }
  EXPECT_EQ(names.questions, 3);
}

// Who isn't gets no tokens.
TEST_F(IdentityTest, HostsOfTheCloudStandBesideItsServices) {
  for (char const* const host : {"db.cloud.test", "DB.Cloud.Test", "a.b.cloud.test"})
    EXPECT_TRUE(CloudFactory::IsInCloudDomain(host)) << host;
  for (char const* const host :
       {"", "cloud.test", ".cloud.test", "mycloud.test", "cloud.test.evil", "db.evil.test"})
    EXPECT_FALSE(CloudFactory::IsInCloudDomain(host)) << host;
  CloudFactory::TestWith(0);
  replies[".json"] = {404};
  EXPECT_FALSE(CloudFactory::IsInCloudDomain("db.cloud.test"));
}

TEST_F(IdentityTest, OneRenewalServesAllWhoAsk) {
  std::string const old = TestCloud::MakeToken(std::time(nullptr) - 1);
  identity.DeserializeTokenInfo(old + "\nagain\n10.0.0.1");
  std::vector<std::thread> threads;
  std::vector<unistring> tokens(8);
  for (unistring& token : tokens) threads.emplace_back([&] { token = identity.GetToken(false); });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(cloud.renewals, 1);
  EXPECT_EQ(identity.CheckTokenExpiration(tokens[0].ToUTF8()), 0);
  EXPECT_EQ(tokens, std::vector(8, tokens[0]));
  EXPECT_EQ(identity.SerializeTokenInfo(), tokens[0].ToUTF8() + "\nagain\n10.0.0.1");

  Observer observer(identity);
  identity.SetRefreshToken(u"unknown");
  EXPECT_EQ(identity.GetToken(true), u"");
  EXPECT_EQ(observer.calls, 1);
  EXPECT_FALSE(identity.HaveSecurityToken());
  for (std::string const token : {"a.b", "a..c", ".e30.c", "a.e30.c", "a.!.c"})
    EXPECT_EQ(identity.CheckTokenExpiration(token), kErrorWrongAccount) << token;
}

TEST_F(IdentityTest, TokensExpireByAClockThatWasSetRight) {
  std::string const token = Valid();
  EXPECT_EQ(identity.CheckTokenExpiration(token), 0);
  MachineClock::isAhead = 3600;
  EXPECT_EQ(identity.CheckTokenExpiration(token), kErrorWrongAccount);
  MachineClock::isAhead = 0;
}

TEST_F(IdentityTest, OnlyARefusalSignsOut) {
  Observer observer(identity);
  std::string const tokens = TestCloud::MakeToken(std::time(nullptr) - 1) + "\nagain\n10.0.0.1";
  for (auto const& [reply, isSignedOut] : {std::pair{WebReply{503}, false},
                                           {WebReply{200, R"({"errcode":"Expired"})"}, true},
                                           {WebReply{400}, true},
                                           {WebReply{401}, true}}) {
    identity.DeserializeTokenInfo(tokens);
    replies["/refreshtoken"] = reply;
    int const calls = observer.calls;
    EXPECT_EQ(identity.GetToken(false), u"");
    EXPECT_EQ(observer.calls - calls, isSignedOut) << reply.status;
    replies.erase("/refreshtoken");
    EXPECT_EQ(identity.GetToken(false).empty(), isSignedOut) << reply.status;
  }
}

TEST_F(IdentityTest, SignsInWithTheCodeOfAPage) {
  Observer observer(identity);
  std::string url;
  EXPECT_EQ(identity.GetZOROLoginURL("r", "txm", static_cast<OAuthProviderInfo::AuthType>(2), url, true), 0);
  EXPECT_EQ(url,
            "https://id.cloud.test/"
            "#login?clientId=id&audience=txm&redirectUrl=r&authtype=2&embedded=true&relogin=true");
  EXPECT_EQ(identity.GetZOROLogoutURL("r", url), 0);
  EXPECT_EQ(url, "https://id.cloud.test/#logout?redirectUrl=r&audience=txm&clientId=id");

  int const type = ApplicationInfo::GetApplicationType();
  ApplicationInfo::SetApplicationType(1);
  unistring token, kind;
  struct {
    char16_t const* url;
    int error;
  } const cases[] = {{u"", 21},
                     {u"jkdoauth19://zoro?code=code&authtype=3", 21},
                     {u"jkdoauth18://zoro", 1627},
                     {u"jkdoauth18://zoro?code=code", 10},
                     {u"JKDOAUTH18://ZORO?x=1?&&authtype=3& code =code&code=b", 0}};
  for (auto const& [landing, error] : cases) {
    EXPECT_EQ(identity.GetTokenFromURL(landing, token, kind), error) << unistring(landing).ToUTF8();
  }
  ApplicationInfo::SetApplicationType(type);
  EXPECT_EQ(kind, u"3");
  EXPECT_EQ(token, identity.GetToken(false));
  EXPECT_EQ(observer.calls, 1);

  std::size_t const asked = requests.size();
  std::string same;
  EXPECT_EQ(identity.GetTokenFromCode("code", {}, same), 0);
  EXPECT_EQ(requests.size(), asked);
  EXPECT_EQ(same, token.ToUTF8());
  EXPECT_EQ(identity.GetTokenFromCode("", {}, same), kErrorMissing);
  EXPECT_EQ(identity.GetTokenFromCode("wrong", {}, same), kErrorBadReply);
  EXPECT_EQ(identity.GetToken(false), token);
  identity.ClearToken(false);
  EXPECT_EQ(identity.GetTokenFromCode("code", {}, same), 0);  // it is asked again
  EXPECT_FALSE(same.empty());
}

TEST_F(IdentityTest, KnowsTheUser) {
  replies["/authentication/token"] = {200, R"({"errcode":"OK","data":[
    {"organizationid":"o","groups":[{"groupname":"n","groupid":"i","grouptype":"+2"},
      {"groupname":"n","groupid":"j","grouptype":2.5},{"groupname":"n","groupid":"k"}]},
    {"organizationid":1}, {"organizationid":"p"}]})"};
  std::string const token = Valid(R"(,"sub":"u","email":{"a":1},"given_name":"Łucja")");
  ZORO::ZOROProfile profile;
  EXPECT_EQ(identity.GetProfileFromToken(token, profile), 0);
  EXPECT_EQ(requests.back().headers["authorization"], "Bearer " + token);
  EXPECT_EQ(profile.userID + profile.email + profile.givenName, "uŁucja");
  ASSERT_EQ(profile.organizations.size(), 2);
  ASSERT_EQ(profile.organizations["o"].size(), 2);
  EXPECT_EQ(profile.organizations["o"][0].groupType, 2);
  EXPECT_EQ(profile.organizations["o"][1].groupType, 4);
  EXPECT_EQ(identity.GetUserInfoFromToken("a.b", profile), kErrorBadReply);
  EXPECT_EQ(profile.userID, "");
  replies["/authentication/token"] = {200, R"({"errcode":"no"})"};
  EXPECT_EQ(identity.GetProfileFromToken(token, profile), 9);
  EXPECT_EQ(profile.organizations.size(), 2);
}

TEST_F(IdentityTest, UpdatesWhatTheServiceKnows) {
  WebReply const ok{200, R"({"errcode":"ok"})"}, no{200, R"({"errcode":"no"})"};
  replies["/register"] = replies["/onpremise/a%2Fb"] = ok;
  EXPECT_EQ(identity.UpdateRedirectURL("p", "https://r"), 0);
  // printf https://r | openssl dgst -sha256 -hmac secret -binary | base64
  EXPECT_NE(requests.back().body.find("f9DQEgnFOX"), std::string::npos) << requests.back().body;
  EXPECT_EQ(identity.UpdateSelectedOrganization("o", "a/b", "t"), 0);
  std::size_t const asked = requests.size();
  EXPECT_EQ(identity.UpdateSelectedOrganization("o", "..", "t"), kErrorBadReply);
  EXPECT_EQ(requests.size(), asked);
  EXPECT_EQ(identity.UpdateWhiteListIP(), kErrorEmpty);
  for (auto const& [reply, error] : {std::pair{ok, 0}, {no, -1}, {{200, ""}, 0}, {{401, ""}, 1627}}) {
    replies["/whitelist/ip"] = reply;
    EXPECT_EQ(identity.UpdateWhiteListIP("t"), error);
  }
}

TEST_F(IdentityTest, AServerHasManyIdentities) {
  ZOROMgr& manager = ZOROMgr::GetInstance();
  EXPECT_EQ(manager.AddZOROByCode("", "id", "secret", ""), nullptr);
  EXPECT_EQ(manager.AddZOROByCode("wrong", "id", "secret", ""), nullptr);
  std::shared_ptr<ZORO> const added = manager.AddZOROByCode("code", "id", "secret", "");
  ASSERT_NE(added, nullptr);
  EXPECT_EQ(manager.GetZOROByToken(added->GetToken(false).ToUTF8()), added);
  EXPECT_EQ(manager.GetZOROByToken(""), nullptr);
  ASSERT_TRUE(manager.Start());
  manager.Shutdown();
  manager.Wait();
}

TEST_F(IdentityTest, SecretsAreNotPrinted) {
  std::string printed;
  for (int const level : {56, 57, 65}) gDebugger.SetBit(level, true);
  gDebugger.SetOutput([&](std::string_view line) { printed += line; });
  std::string token;
  EXPECT_EQ(identity.GetTokenFromCode("code", {}, token), 0);
  ZORO::ZOROProfile profile;
  EXPECT_EQ(identity.GetProfileFromToken(token, profile), kErrorTransferFailed);
  identity.GetToken(true);
  gDebugger.SetOutput({});
  for (int const level : {56, 57, 65}) gDebugger.SetBit(level, false);
  EXPECT_NE(printed.find("id.cloud.test/portal"), printed.npos);
  for (std::string const& secret : {token, std::string("secret"), std::string("again")})
    EXPECT_EQ(printed.find(secret), printed.npos) << printed;
}

}  // namespace

}  // namespace Velmar
