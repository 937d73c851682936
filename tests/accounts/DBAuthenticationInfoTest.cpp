#include "DBAuthenticationInfo.h"

#include <gtest/gtest.h>

namespace Velmar {
namespace {

std::string GetPacked(DBAuthenticationInfo const& info) {
  return {info.GetNTAuthentication().begin(), info.GetNTAuthentication().end()};
}

TEST(DBAuthenticationInfoTest, KnowsHowSomebodyLogsIn) {
  EXPECT_EQ(DBAuthenticationInfo(u"", u"x").GetType(), DBAuthenticationInfo::kNone);
  EXPECT_EQ(DBAuthenticationInfo(DBAuthenticationInfo::kPredefined, u"x").GetType(),
            DBAuthenticationInfo::kGuest);
  EXPECT_EQ(DBAuthenticationInfo(DBAuthenticationInfo::kOAuth).GetType(), DBAuthenticationInfo::kNone);
  EXPECT_EQ(DBAuthenticationInfo(u"Ann", u"x", 2).GetPrivilegeExtension(), u"qnapp");
  EXPECT_EQ(DBAuthenticationInfo(u"Ann", u"x", 9).GetPrivilegeExtension(), u"");
  DBAuthenticationInfo const ann(u"Ann", u"x");
  EXPECT_TRUE(ann == DBAuthenticationInfo(u"ANN", u"x"));
  EXPECT_FALSE(ann == DBAuthenticationInfo(u"Ann", u"X"));
  DBAuthenticationInfo windows = ann;
  windows.SetNTAuthentication("ticket", 6);
  EXPECT_FALSE(ann == windows);
  DBAuthenticationInfo older(u"same", u"same");
  older.ClearBackwardCompatibilityUserName();
  EXPECT_EQ(older.GetType(), DBAuthenticationInfo::kNone);
}

TEST(DBAuthenticationInfoTest, PacksWhatIdentityServicesGive) {
  DBAuthenticationInfo info(u"Ann", u"x");
  info.SetOAuthInfo({u"", u"", u"Tøken"});
  EXPECT_EQ(GetPacked(info), "OAUTH;QNIDTOKEN;Tøken");
  EXPECT_EQ(info.GetAccountType(), 42u);
  EXPECT_TRUE(info.GetUserNameW().empty());
  DBAuthenticationInfo received;
  received.SetNTAuthentication("OAUTH;a;b;c", 11);
  received.ExtractOAuth();
  EXPECT_FALSE(received.GetIsOAuth());
  received.SetNTAuthentication(info.GetNTAuthentication().data(), info.GetNTAuthentication().size());
  received.ExtractOAuth();
  DBAuthenticationInfo::OAuthCredentials credentials;
  ASSERT_TRUE(received.GetIsOAuth() && received.GetOAuthInfo(credentials));
  EXPECT_EQ(credentials.token.Get(), u"Tøken");
  info.SetOAuthInfo({u"one", u"two", u"three"});
  EXPECT_EQ(GetPacked(info), "OAUTH;one;two");
  info.ClearOAuthInfo();
  EXPECT_TRUE(GetPacked(info).empty());
  EXPECT_FALSE(info.GetOAuthInfo(credentials));
  info.SetToPredefined(DBAuthenticationInfo::kOAuth);
  EXPECT_EQ(info.GetType(), DBAuthenticationInfo::kOAuth);
}

}  // namespace
}  // namespace Velmar
