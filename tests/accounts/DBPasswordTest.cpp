#include "DBPassword.h"

#include "DBAuthenticationInfo.h"

namespace Velmar {
namespace {

TEST(DBPasswordTest, RatesPasswords) {
  struct {
    char16_t const* password;
    unsigned quality;
    ePasswordStrength strength;
  } const cases[] = {
      {u"", 0, kPasswordWeak},
      {u"abc", 1, kPasswordWeak},
      {u"Tr0ub4dor&3", 11, kPasswordWeak},             // 11 bytes are never enough
      {u"abcdefghijkl", 11, kPasswordWeak},            // sum 0.27
      {u"aB3$aB3$aB3$", 21, kPasswordMedium},          // 12 * 1.3 * 3 * 1.0 / 2.2
      {u"aB3$aB3$aB3$aB3$aB3$", 59, kPasswordStrong},  // 20 * 1.3 * 5 * 1.0 / 2.2
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.password).ToUTF8());
    EXPECT_EQ(EARPaswordQuality(c.password), c.quality);
    EXPECT_EQ(EARPaswordStrength(c.password), c.strength);
  }
}

TEST(DBAuthenticationInfoTest, KnowsItsKind) {
  using Info = DBAuthenticationInfo;
  EXPECT_EQ(Info().GetType(), Info::kNone);
  EXPECT_EQ(Info(u"", u"secret").GetType(), Info::kNone);
  EXPECT_EQ(Info(Info::kGuest).GetType(), Info::kGuest);
  EXPECT_EQ(Info(u"[\uE002]", u"").GetType(), Info::kGuest);
  EXPECT_EQ(Info(Info::kDefaultAdministrator).GetType(), Info::kDefaultAdministrator);
  EXPECT_EQ(Info(u"Ann", u"x"), Info(u"ANN", u"x"));
  EXPECT_FALSE(Info(u"Ann", u"x") == Info(u"Ann", u"X"));
  Info client(u"Ann", u"x");
  client.SetPrivilegeExtension(u"qnapp");
  EXPECT_FALSE(client == Info(u"Ann", u"x"));
  client.SetToUserNamePassword(u"Ben", u"y", true);
  EXPECT_EQ(client, Info(u"Ben", u"y"));
}

}  // namespace
}  // namespace Velmar
