#include "support/Fonts.h"

#include <gtest/gtest.h>

namespace Velmar {

TEST(Fonts, NamesLeadBackToTheSameFont) {
  SystemFontManager manager;
  manager.Init();
  SystemFontID const standIn = manager.GetFontByName(u"Arial", true);
  if (!standIn) GTEST_SKIP() << "no fonts on this machine";
  manager.RebuildMenuListAsync(nullptr);
  manager.WaitUntilMenuListIsBuilt();
  std::vector<unistring> const families = manager.GetMenuList();
  ASSERT_FALSE(families.empty());
  for (unistring family : families) {
    SystemFontID const font = manager.GetFontByName(family, false);
    ASSERT_TRUE(font);
    EXPECT_EQ(manager.GetFontByName(manager.GetPostScriptName(font), false), font);
    EXPECT_EQ(manager.GetFontByName(manager.GetPostScriptName(font), false, manager.GetCodeSet(font)), font);
    family.Uppercase();
    EXPECT_EQ(manager.GetFontByName(family, false), font);
  }
  manager.Init();
  EXPECT_EQ(manager.GetFontByName(u"Arial", true), standIn);
  EXPECT_FALSE(manager.GetFontByName(u"No Such Font", false));
  EXPECT_TRUE(manager.GetFontByName(u"No Such Font", true));
  EXPECT_FALSE(manager.GetFontByName(u"", true));
  EXPECT_TRUE(manager.GetFamilyName(SystemFontID(0)).empty());
}

}  // namespace Velmar
