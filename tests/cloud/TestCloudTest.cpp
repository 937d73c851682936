#include "../peers/TestCloud.h"

#include <gtest/gtest.h>

#include "cloud/ObjectStore.h"

using namespace Velmar;

namespace {

// The way of a drive, by hand: CloudFactory, ZORO and Cistern will go it.
TEST(TestCloudTest, HasAllHosts) {
  TestCertificate const authority({.name = "Authority", .isAuthority = true}),
      shown({.name = "*.cloud.test drive.s3.us-east-1.amazonaws.com", .issuer = &authority});
  TestCloud cloud;
  WebServer server(std::ref(cloud), shown);
  WebTransfer::TestWith(authority.certificate, server.GetPort());
  WebTransfer web;
  ASSERT_EQ(web.Perform("GET", "https://www.cloud.test/endpoint/pro_18_0_3_7.json"), 0);
  EXPECT_NE(web.GetBody().find("id.cloud.test"), std::string::npos);
  web.SetBody(R"({"refreshToken":"again"})");
  ASSERT_EQ(web.Perform("POST", "https://id.cloud.test/portal/mgmt-account/authentication/refreshtoken"), 0);
  EXPECT_EQ(cloud.renewals, 1);
  web.SetBody("{}");
  ASSERT_EQ(web.Perform("POST", "https://id.cloud.test/machine/mgmt-cistern/cistern-drives/1/drivetoken"), 0);
  ObjectStore store(
      {.region = "us-east-1", .bucket = "drive", .keyId = "id", .secret = "secret", .sessionToken = "t"});
  ObjectStore::Page page;
  EXPECT_EQ(store.List("p/", true, {}, page), 0);
  WebTransfer::TestWith({});
}

}  // namespace
