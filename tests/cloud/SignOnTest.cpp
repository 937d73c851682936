#include <gtest/gtest.h>

#include "../peers/TestCloud.h"
#include "KeyStorageRequestor.h"
#include "Keystile.h"
#include "OAuthServiceRequestor.h"
#include "OpenSSL.h"
#include "network/WebTransfer.h"
#include "support/ApplicationInfo.h"
#include "support/ErrorCodes.h"

namespace Velmar {

namespace {

// Every host is the test.
struct SignOnTest : testing::Test {
  SignOnTest() { WebTransfer::TestWith(authority.certificate, secure.GetPort()); }
  ~SignOnTest() override { WebTransfer::TestWith({}); }
  WebReply Answer(WebRequest const& request) {
    last = request;
    ++requests;
    return reply.status ? reply : cloud(request);
  }
  TestCloud cloud;
  WebReply reply{0};
  WebRequest last;
  int requests = 0;
  TestCertificate const authority{{.name = "Authority", .isAuthority = true}},
      shown{{.name = "db.test *.organisation.test", .issuer = &authority}};
  WebServer secure{[this](WebRequest const& request) { return Answer(request); }, shown};
};

TEST_F(SignOnTest, EmployeesOfOthersSignIn) {
  Keystile& service = Keystile::GetInstance();
  Keystile::ProfileResults profile;
  EXPECT_EQ(service.GetLoginURL("", 1), "");
  EXPECT_EQ(service.GetProfileFromCookie("kscok=a", "::1", profile), -1);
  EXPECT_FALSE(service.Init("id", "key", "", false, false));
  EXPECT_TRUE(service.Init("id", "key", "word", false, false));
  EXPECT_EQ(service.GetLoginURL("x", -5),
            "https://signon.organisation.test/KSTLWebAuth/signin?appIdKey=key&path=x&rv=-5");

  reply = {200, R"({"status":"0","employeeId":"7","allGroups":"a;b","divisionNum":"d","emailAddress":1})"};
  EXPECT_EQ(service.GetProfileFromCookie("a=1; kscok=X&Y;kscok=Z", "::1", profile), 0);
  EXPECT_EQ(last.headers["host"], "signon-inside.organisation.test");
  EXPECT_EQ(last.verb + ' ' + last.target,
            "POST /KSTLWebAuth/validate?cookie=X%26Y&ip=%3A%3A1&appId=id&appAdminPassword=word&format=json"
            "&func=employeeId;emailAddress;departmentNum;divisionNum;allGroups");
  EXPECT_EQ(profile.EmployeeID + profile.EmailAddress, "7");
  EXPECT_EQ(profile.Groups, (std::vector<std::string>{"a", "b", "d"}));
  struct {
    char const *cookies, *body;
    int error;
  } const cases[] = {{"", "", 5},
                     {"kscok-uat=a", "", 18},
                     {"kscok=a=b", "", 18},
                     {"kscok=a", R"({"status":"12","reason":"old"})", -1},
                     {"kscok=a", R"({"status":"4294967296"})", -1},
                     {"kscok=a", R"({"status":0})", -1},
                     {"kscok=a", "{}", -1},
                     {"kscok=a", "<html>", -1}};
  for (auto const& [cookies, body, error] : cases) {
    reply.body = body;
    EXPECT_EQ(service.GetProfileFromCookie(cookies, "::1", profile), error) << cookies << body;
    EXPECT_EQ(profile.EmployeeID, "");
  }
}

TEST_F(SignOnTest, DatabaseServersSayHowPeopleSignIn) {
  OAuthServiceRequestor server;
  server.SetHost(std::string("db.test"), 0);
  server.SetSSL(true, true, false);
  OAuthServiceRequestor::Providers providers;
  EXPECT_EQ(server.GetOAuthProviders(providers), 0);
  ASSERT_TRUE(providers.contains("Test"));
  EXPECT_EQ(providers["Test"]->ResponseType + std::to_string(providers["Test"]->ProviderID), "code2");
  OAuthLoginURL login;
  EXPECT_EQ(
      server.GetOAuthLoginURLAndRequestID(u"a&b", 1, u"18", u"t", u"P & Q", OAuthProviderInfo::kOAuth, login),
      0);
  EXPECT_EQ(login.RequestID + login.LoginURL, "1https://id.test/login");
  EXPECT_EQ(last.target,
            "/oauth/getoauthurl?trackingID=t&provider=P%20%26%20Q&address=a&b&X-JKV-OAuth-AuthType=1");
  unistring session;
  EXPECT_EQ(server.GetQNSession(u"1", u"who", session), 0);
  std::string key;
  EXPECT_EQ(server.ZOROTokenForSession("token", key), 0);
  EXPECT_EQ(session.ToUTF8() + key, "sessionsession");
  EXPECT_EQ(last.headers["x-jkv-jwt"], "token");
  EXPECT_EQ(server.ZOROTokenForSession("", key), 10);

  reply = {200, R"({"data":{"sessionKey":1}})"};
  EXPECT_EQ(server.ZOROTokenForSession("token", key), 9);
  EXPECT_EQ(server.GetQNSession(u"1", u"who", session), -1);
  EXPECT_EQ(server.GetOAuthLoginURLAndRequestID(u"a", u"P", OAuthProviderInfo::kOAuth, login), -1);
  EXPECT_EQ(login.LoginURL, "");
  EXPECT_EQ(server.GetOAuthProviders(providers), 0);
  reply.body = "<html>";
  EXPECT_EQ(server.GetOAuthProviders(providers), 20680);
}

TEST(OAuthServiceRequestorTest, ReadsWhatAPageHandsOver) {
  struct {
    char16_t const* parameters;
    int error;
    char16_t const* found;
    int type;
  } const cases[] = {{u"oauth_identifier=A&tracking_id=B&error=0", 0, u"AB", 1},
                     {u"oauth_identifier=A&tracking_id=B&error=0&authtype=3", 0, u"AB", 3},
                     {u"oauth_identifier=A&tracking_id=B&error=5", 1627, u"AB", 1},
                     {u"oauth_identifier=A&tracking_id=B&authtype=1", -1, u"AB", 1},
                     {u"oauth_identifier=A&tracking_id=B", -1, u"", 1},
                     {u"tracking_id=B&x&error=0", -1, u"B", 1},
                     {u"tracking_id=B&x=1&error=0", -1, u"", 1}};
  for (auto const& [parameters, error, found, kind] : cases) {
    unistring identifier = u"old", tracking = u"old";
    OAuthProviderInfo::AuthType type;
    EXPECT_EQ(OAuthServiceRequestor::GetIdentifierAndTrackingID(unistring(u"jkdoauth18://") + parameters,
                                                                identifier, tracking, type),
              error);
    EXPECT_EQ(identifier + tracking, found);
    EXPECT_EQ(type, kind);
  }
}

TEST(KeyStorageRequestorTest, TheHelperKeepsSecrets) {
  std::string publicKey, privateKey;
  ASSERT_TRUE(OpenSSL::GenerateKeypairs(publicKey, privateKey, "", 2048));
  unsigned char const shared[32] = {1};
  KeyStorageProvider::SetCryptKey(PasswordHash(shared, sizeof shared));
  std::map<std::string, std::string> kept;
  std::string session;
  auto const open = [&](std::string const& base64) {
    std::string plain;
    OpenSSL::DecryptedWithPrivateKey(privateKey, HTTPHeader("", base64).GetBase64Value(), plain, "");
    return plain;
  };
  WebServer helper([&](WebRequest request) -> WebReply {
    std::string const prefix = "x-jkv-keystorerequestprocessor-";
    std::string const key = request.headers[prefix + "key"], operation = request.headers[prefix + "op"];
    std::string text;
    if (request.target == "/helper/serverinfo") {
      for (char const c : publicKey) text += c == '\n' ? "\\n" : std::string(1, c);
      return {200, R"({"data":{"PublicKey":")" + text + R"(","ServerID":"me"}})"};
    }
    if (request.target == "/helper/session") session = open(request.headers["x-jkv-session-key"]);
    if (operation == "SET") kept[key] = open(request.headers[prefix + "value"]);
    if (operation == "GET" && kept.contains(key)) KeyStorageProvider::CryptData(0, 1, kept[key], text);
    if (operation == "Delete") {
      KeyStorageProvider::CryptData(1, 1, HTTPHeader("", key).GetBase64Value(), text);
      return {kept.erase(text) ? 200 : 404};
    }
    return {200, text};
  });
  WebTransfer::TestWith("", helper.GetPort());
  KeyStorageRequestor& store = *KeyStorageRequestor::GetInstance();
  unistring value;
  EXPECT_TRUE(store.SetValue(u"key", u"Łódź", true));
  EXPECT_EQ(kept["key"], "Łódź");
  EXPECT_TRUE(store.GetValue(u"key", value, true));
  EXPECT_EQ(value, u"Łódź");
  EXPECT_FALSE(store.SetValue(u"key", unistring(246, u'x'), true));
  EXPECT_TRUE(store.DeleteKey(u"key", true));
  EXPECT_FALSE(store.DeleteKey(u"key", true) || store.GetValue(u"key", value, true));
  std::string id;
  EXPECT_TRUE(store.GetServerID(id));
  EXPECT_EQ(id, "me");
  EXPECT_TRUE(store.SetHelperSession("s", "a", "u"));
  EXPECT_EQ(session, "s");
  EXPECT_FALSE(store.CalculateServerID("", id));
  EXPECT_TRUE(store.CalculateServerID("text", id));
  EXPECT_EQ(id.size(), 64);
  WebTransfer::TestWith({});
  KeyStorageProvider::SetCryptKey({});
}

}  // namespace

}  // namespace Velmar
