#include <gtest/gtest.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <ctime>
#include <sstream>

#include "../peers/TestCloud.h"
#include "CloudFactory.h"
#include "CloudServices.h"
#include "ZORO.h"
#include "cloud/rest/CloudNames.h"
#include "network/WebTransfer.h"

using namespace io::swagger::client::api;
using namespace io::swagger::client::model;

std::string Json(ModelBase const& model) {
  rapidjson::Document document;
  rapidjson::Value value;
  model.toJson(value, document);
  rapidjson::StringBuffer buffer;
  rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
  value.Accept(writer);
  return buffer.GetString();
}
template <class Model>
Model& Read(Model& model, char const* json) {
  rapidjson::Document document;
  document.Parse(json);
  model.fromJson(document);
  return model;
}

TEST(RestModelTest, SpeaksJsonAndForms) {
  CreateOrganizationParam organization;
  EXPECT_EQ(Json(organization), R"({"Organization_Name":""})");
  organization.setOrganizationName(u"Ä");
  organization.setProperties(std::make_shared<Properties>());
  EXPECT_EQ(Json(organization), R"({"Organization_Name":"Ä","Properties":{}})");
  organization.unsetProperties();
  EXPECT_EQ(Json(organization), R"({"Organization_Name":"Ä"})");
  EXPECT_EQ(organization.getProperties() != nullptr, true);
  Read(organization, R"({"Properties":null})");
  EXPECT_EQ(organization.propertiesIsSet(), true);
  EXPECT_EQ(organization.getOrganizationName(), u"");

  SampleResponse reply;
  reply.setErrcode(u"ok");
  reply.getData() = {u"a", u"b"};
  EXPECT_EQ(Json(reply), R"({"errcode":"ok","data":["a","b"]})");
  Read(reply, R"({"data":["x",7],"csrid":null})");
  EXPECT_EQ(reply.getData(), (std::vector<Velmar::unistring>{u"x", u""}));
  EXPECT_EQ(reply.dataIsSet(), false);
  EXPECT_EQ(reply.csridIsSet(), true);
  Read(reply, R"({"data":{"no":"list"}})");
  EXPECT_EQ(reply.getData().empty(), true);
  for (char const* odd : {"[]", "null", "7", "", "{"}) Read(reply, odd);

  GetUserResponse user;
  Read(user, R"({"Enabled":"true","isManager":true,"Groups":[{"Group_Name":"g"},null]})");
  EXPECT_EQ(user.isEnabled(), false);
  EXPECT_EQ(user.isIsManager(), true);
  EXPECT_EQ(user.getGroups().size(), 2u);
  EXPECT_EQ(user.getGroups()[0]->getGroupName(), u"g");
  EXPECT_EQ(Json(user), R"({"Enabled":false,"Groups":[{"Group_Name":"g"},{}],"isManager":true})");

  auto form = std::make_shared<MultipartFormData>();
  user.toMultipart(form, u"p");
  EXPECT_EQ(ModelBase::stringFromHttpContent(form->getContent(u"p.isManager")), u"1");
  GetUserResponse copy;
  copy.fromMultiPart(form, u"p.");
  EXPECT_EQ(Json(copy), Json(user));

  GetOrganizationResponse deep;
  Read(deep, R"({"data":{"Organization":{"Organization_Name":"Team"}}})");
  EXPECT_EQ(deep.getData()->getOrganization()->getOrganizationName(), u"Team");
  for (char const* bad : {"=", "AA=", "A==", "QUI=X", "QUI", "QU I"}) {
    bool threw = false;
    try {
      ModelBase::fromBase64(Velmar::unistring::FromASCII(bad));
    } catch (std::invalid_argument const&) {
      threw = true;
    }
    EXPECT_EQ(threw, true);
  }
  EXPECT_EQ(ModelBase::stringFromHttpContent(ModelBase::toHttpContent(u"", Velmar::unistring(u"x"))), u"x");
  EXPECT_EQ(ModelBase::toBase64(ModelBase::fromBase64(u"/+8=")), u"/+8=");
}

TEST(RestClientTest, SendsWhatItIsAsked) {
  TestCertificate const authority({.name = "Authority", .isAuthority = true}),
      shown({.name = "admin.cloud.test", .issuer = &authority});
  WebRequest last;
  int status = 200;
  std::string reply = R"({"errcode":"ok","data":{"Organization":{"Organization_Name":"Team"}}})";
  WebServer server(
      [&](WebRequest const& request) {
        last = request;
        return WebReply{status, reply};
      },
      shown);
  std::string const token = TestCloud::MakeToken(std::time(nullptr) + 100);
  Velmar::ZORO::GetInstance().DeserializeTokenInfo(token + "\nagain\n10.0.0.1");
  Velmar::WebTransfer::TestWith(authority.certificate, server.GetPort());

  auto const settings = std::make_shared<ApiConfiguration>();
  settings->setBaseUrl(u"admin.cloud.test");
  auto const client = std::make_shared<ApiClient>(settings);
  OrganizationApi organizations(client);
  EXPECT_EQ(organizations.getOrganizationById(u"a/b ü")->getData()->getOrganization()->getOrganizationName(),
            u"Team");
  EXPECT_EQ(last.target, "/portal/mgmt-account/organizations/a%2Fb%20%C3%BC");
  EXPECT_EQ(last.headers["authorization"], "Bearer " + token);
  EXPECT_EQ(last.headers["accept"], "application/json");
  settings->setApiKey("Authorization", "mine");
  organizations.getOrganizationById(u"1");
  EXPECT_EQ(last.head.find("Authorization: mine") < last.head.find("Authorization: Bearer token"), true);

  last = {};
  EXPECT_EQ(organizations.getOrganizationById(u"..")->getData() == nullptr, true);
  EXPECT_EQ(organizations.createOrganization(nullptr)->errcodeIsSet(), false);
  EXPECT_EQ(AdminApi(client).corpAdminJwtvalidationGet(u"a\r\nb", u"", u"")->errcodeIsSet(), false);
  EXPECT_EQ(last.verb, "");

  AdminApi(client).corpAdminUserGet(u"id", u"", u"a, b");
  EXPECT_EQ(last.target, "/corp/admin/user?username=a&username=b");
  EXPECT_EQ(last.head.find("\r\nSignature:") != std::string::npos, true);
  auto const read = std::make_shared<NotificationReadRequestParams>();
  NotificationApi(client).portalMgmtAccountUsersUserIDNotificationsPatch(u"u", read, Velmar::unistring());
  EXPECT_EQ(last.verb + " " + last.target + " " + last.body,
            "PATCH /portal/mgmt-account/users/u/notifications?Show_Unread_Count= {}");
  EXPECT_EQ(last.headers.contains("content-type"), false);
  OAuthApi(client).portalMgmtOauthServerServerIDPost(u"s", boost::none);
  EXPECT_EQ(last.body, "null");
  EXPECT_EQ(last.headers["content-type"], "application/json");
  UserApi(client).getAllUserOrganizations(u"u", boost::none, true);
  EXPECT_EQ(last.target, "/portal/mgmt-group/user/u/organizations?serverReady=1");
  DriveApi(client).machineMgmtCisternCisternDrivesAttachOptions();
  EXPECT_EQ(last.verb, "OPTIONS");
  DriveApi(client).machineMgmtCisternCisternDrivesAttachPost();
  EXPECT_EQ(last.headers["content-length"], "0");
  DriveApi(client).machineMgmtCisternCisternDrivesEarkeyPut();
  EXPECT_EQ(last.verb + last.headers["content-length"], "PUT0");
  auto const file = std::make_shared<HttpContent>();
  file->setFileName(u"f");
  file->setData(std::make_shared<std::istringstream>("bytes"));
  HTTPResponse const sent = client->callApi(u"/form", u"POST", {}, nullptr, {}, {{u"a", u"1"}},
                                            {{u"b", file}}, u"multipart/form-data");
  EXPECT_EQ(sent.error, 0);
  EXPECT_EQ(sent.headers.size(), 2);
  std::string const boundary = last.headers["content-type"].substr(30);
  EXPECT_EQ(last.body.starts_with("\r\n--" + boundary + "\r\n"), true);
  EXPECT_EQ(last.body.ends_with("filename=\"f\"\r\n\r\nbytes\r\n--" + boundary + "--\r\n"), true);
  client->callApi(u"/form", u"POST", {}, nullptr, {}, {{u"a", u"1"}}, {}, u"application/json");
  EXPECT_EQ(last.body, R"({"a":"1"})");
  EXPECT_EQ(client->callApi(u"/form", u"POST", {}, nullptr, {}, {}, {{u"b", file}}, u"").error, -1);
  status = 404;
  EXPECT_EQ(organizations.getOrganizationById(u"1")->errcodeIsSet(), false);
  status = 200;
  reply = R"({"errcode":"ok","data":)" + std::string(3000000, '[');  // too deep for anybody's stack
  EXPECT_EQ(organizations.getOrganizationById(u"1")->errcodeIsSet(), false);
  Velmar::WebTransfer::TestWith({});
}

TEST(CloudNamesTest, IdsHaveNames) {
  using namespace Velmar;
  TestCertificate const authority({.name = "Authority", .isAuthority = true}),
      shown({.name = "*.cloud.test", .issuer = &authority});
  TestCloud cloud;
  int asked = 0;
  WebServer server(
      [&](WebRequest const& request) {
        bool const renews = request.target.ends_with("/refreshtoken");
        if (!renews && !request.target.starts_with("/portal/mgmt-group/")) return cloud(request);
        ++asked;
        if (renews) return WebReply{503};
        return WebReply{200, request.target.ends_with("/groups")
                                 ? R"({"data":{"items":[{"Group_ID":"G","Group_Name":"Group"}]}})"
                                 : R"({"data":{"items":[{"User_ID":"U","Email":"u@test"}]}})"};
      },
      shown);
  CloudFactory::TestWith(0);
  WebTransfer::TestWith(authority.certificate, server.GetPort());
  ZORO::GetInstance().DeserializeTokenInfo(TestCloud::MakeToken(std::time(nullptr) + 100) +
                                           "\nagain\n10.0.0.1");
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(FetchGroupNameFromZOROGroupID(u"t", u"g"), u"Group");
    EXPECT_EQ(FetchEmailNameFromZOROEmailID(u"t", u"u"), u"u@test");
  }
  EXPECT_EQ(asked, 2);
  EXPECT_EQ(FetchGroupNameFromZOROGroupID(u"t", u"other"), u"other");
  EXPECT_EQ(FetchTeamNameFromZOROTeamID(u""), u"<Unknown>");
  EXPECT_EQ(FetchTeamNameFromZOROTeamID(u"t"), u"t");

  // Formulas ask for each record, and would wait each time.
  asked = 0;
  ZORO::GetInstance().DeserializeTokenInfo(TestCloud::MakeToken(std::time(nullptr) - 100) +
                                           "\nagain\n10.0.0.1");
  for (int i = 0; i < 2; ++i) EXPECT_EQ(FetchGroupNameFromZOROGroupID(u"t", u"unknown"), u"unknown");
  EXPECT_EQ(asked, 1);
  WebTransfer::TestWith({});
  CloudFactory::TestWith(0);
}
