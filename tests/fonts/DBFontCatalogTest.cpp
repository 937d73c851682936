#include "DBFontCatalog.h"

#include <algorithm>
#include <string>
#include <thread>

#include "../records/Shop.h"
#include "DBExpressionEnv.h"
#include "DBFontMapper.h"
#include "support/Clock.h"
#include "support/Task.h"
#include "support/Thread.h"
#include "vaultine/catalog/PassingEdit.h"
#include "vaultine/locks/DBLock.h"

namespace Velmar {
namespace {

class DBFontCatalogTest : public Shop {
protected:
  std::string Evaluate(std::string const& formula) const {
    DBExpressionEnv const env(file.get());
    DBData value;
    EXPECT_EQ(env.Evaluate(Text(unistring::FromUTF8(formula)), value), 0) << formula;
    return value.GetAsText().AsUnistring().ToUTF8();
  }
};

// Fonts that the machine doesn't have keep their names in the file.
TEST_F(DBFontCatalogTest, NumbersTheFontsOfAFile) {
  DBFontCatalog& fonts = file->GetFontCatalog();
  std::uint16_t font = 77;
  EXPECT_FALSE(fonts.SearchForBestMatch(u"Nowhere Sans", SystemFontID::kRoman, font, false));
  EXPECT_EQ(font, 77);
  ASSERT_TRUE(fonts.SearchForBestMatch(u"Nowhere Sans", SystemFontID::kRoman, font, true));
  EXPECT_EQ(font, 0);
  ASSERT_TRUE(fonts.SearchForBestMatch(u"Nowhere Serif", SystemFontID::kRoman, font, true));
  EXPECT_EQ(font, 1);
  ASSERT_TRUE(fonts.SearchForBestMatch(u"nowhere sans", SystemFontID::kRoman, font, true));
  EXPECT_EQ(font, 0);
  EXPECT_EQ(
      DBFontEntry(fonts, DBFontEntry::kNoFont).CreateNewOrvikEntry(u"Nowhere Sans", SystemFontID::kRoman),
      12);
  EXPECT_EQ(
      DBFontEntry(fonts, DBFontEntry::kNoFont).CreateNewOrvikEntry(u"Nowhere Sans", SystemFontID::kGreek), 0);
  EXPECT_EQ(fonts.GetFontsByName(u"Nowhere Sans").size(), 2u);
  EXPECT_EQ(DBFontEntry(fonts, 0).Delete(), -1);

  StoredFontInfo info;
  fonts.FontIdToFontInfo(1, info);
  EXPECT_EQ(info.familyName, u"Nowhere Serif");
  EXPECT_EQ(fonts.FontInfoToFontId(info), 1);
  fonts.FontIdToFontInfo(500, info);
  EXPECT_TRUE(info.familyName.empty());
  Reopen();
  EXPECT_EQ(file->GetFontMapper().GetFamilyName(1), u"Nowhere Serif");
}

TEST_F(DBFontCatalogTest, LeavesTheLastNumberFree) {
  DBFontCatalog& fonts = file->GetFontCatalog();
  ASSERT_EQ(fonts.Open(), 0);
  HBInt16Key const last(0xFFFE);
  DBFontEntry entry(fonts, DBFontEntry::kNoFont);
  ASSERT_EQ(entry.Create(&last), 0);
  ASSERT_EQ(entry.SetName(u"Last"), 0);
  ASSERT_EQ(entry.Commit(), 0);
  EXPECT_EQ(DBFontEntry(fonts, DBFontEntry::kNoFont).Create(), -1);
  EXPECT_EQ(fonts.Commit(), 0);
}

TEST_F(DBFontCatalogTest, GivesTextsTheirFonts) {
  std::string const styled = "TextFont(\"a\"; \"Nowhere Sans\") & TextFont(\"b\"; \"Nowhere Serif\")";
  std::string const css = Evaluate("GetAsCSS(" + styled + ")");
  EXPECT_NE(css.find("Nowhere Sans"), css.npos) << css;
  EXPECT_NE(css.find("Nowhere Serif"), css.npos) << css;
  std::string const without = Evaluate("GetAsCSS(TextFontRemove(" + styled + "; \"Nowhere Sans\"))");
  EXPECT_EQ(without.find("Nowhere Sans"), without.npos) << without;
  EXPECT_NE(without.find("Nowhere Serif"), without.npos) << without;
  EXPECT_EQ(Evaluate("GetAsCSS(TextFontRemove(" + styled + "))"), Evaluate("GetAsCSS(\"ab\")"));
  EXPECT_EQ(Evaluate("GetAsCSS(TextFontRemove(" + styled + "; \"Gone\"))"), css);
}

// Also on machines that have neither of them.
TEST_F(DBFontCatalogTest, TextsKeepTheirFontsInOtherFiles) {
  ASSERT_EQ(file->CopyCompressed(engine.GetPath("Other.jkd12"), true), 0);
  std::shared_ptr<DBFileUser> other;
  ASSERT_EQ(session.OpenFileUser(other, engine.GetPath("Other.jkd12")), 0);
  DBTransaction transaction;
  DBRecordCursor order(*other, orders);
  ASSERT_EQ(order.Create(transaction), 0);
  DBData styled;
  Text const formula(u"TextFont(\"a\"; \"Nowhere Sans\") & TextFont(\"b\"; \"Nowhere Serif\")");
  ASSERT_EQ(DBExpressionEnv(file.get()).Evaluate(formula, styled), 0);
  DBField const field = FieldOf(order, u"Customer");
  ASSERT_EQ(order.PutData(transaction, styled, DBFieldSpec(orders, field.GetKey()), field), 0);
  ASSERT_EQ(transaction.Commit(), 0);
  DBExpressionEnv env(other.get(), orders);
  env.SetCursors(&order, nullptr);
  DBData css;
  ASSERT_EQ(env.Evaluate(Text(u"GetAsCSS(Customer)"), css), 0);
  std::string const text = css.GetAsText().AsUnistring().ToUTF8();
  EXPECT_NE(text.find("Nowhere Sans"), text.npos) << text;
  EXPECT_NE(text.find("Nowhere Serif"), text.npos) << text;
}

// To look for all fonts of a file takes a while, in which somebody else may bring one more.
TEST_F(DBFontCatalogTest, TextsKeepFontsThatCameWhileTheOthersWereLookedFor) {
  std::shared_ptr<DBFileUser> letters, theirs;
  ASSERT_EQ(session.CreateFileUser(letters, engine.GetPath("Letters.jkd12")), 0);
  ASSERT_EQ(letters->SetShareable(true), 0);
  DBSession others;
  ASSERT_EQ(others.OpenFileUser(theirs, engine.GetPath("Letters.jkd12")), 0);
  auto const add = [](DBFileUser& user, int number) {
    std::uint16_t font = 0;
    EXPECT_TRUE(user.GetFontCatalog().SearchForBestMatch(
        u"Font " + unistring::FromASCII(std::to_string(number)), SystemFontID::kRoman, font, true));
    return font;
  };
  constexpr int kUsual = 30;
  for (int i = 0; i < kUsual; ++i) add(*letters, i);
  DBFontMapper& fonts = letters->GetFontMapper();
  for (int i = kUsual; i < kUsual + 5; ++i) {
    std::uint16_t font = 0;
    fonts.ClearCachedMapping();
    std::thread adding([&] { font = add(*theirs, i); });
    fonts.MapToSystem(0);
    adding.join();
    session.ProcessNotifications();
    std::uint16_t const here = file->GetFontMapper().MapFromFile(fonts, font);
    EXPECT_EQ(file->GetFontMapper().GetFamilyName(here), fonts.GetFamilyName(font));
  }
}

// Somebody may keep changes off the file for minutes, also since a font was begun. Nobody who reads a text waits for the end of that, and
// texts that come after it have their fonts.
TEST_F(DBFontCatalogTest, NobodyWaitsForWhoeverKeepsFontsAsTheyAre) {
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(others.OpenFileUser(theirs, engine.GetPath()), 0);
  std::shared_ptr<DBFileUser> letters;
  ASSERT_EQ(session.CreateFileUser(letters, engine.GetPath("Letters.jkd12")), 0);
  std::uint16_t font = 0;
  ASSERT_TRUE(
      letters->GetFontCatalog().SearchForBestMatch(u"Nowhere Serif", SystemFontID::kRoman, font, true));
  struct : TaskHandler {
    void Begin(Task& task) override {
      constexpr int kWaitForLock = 3;
      hasWaited |= task.GetKind() == kWaitForLock;
    }
    bool Continue(Task&) override { return !hasWaited; }
    bool hasWaited = false;
  } handler;
  DBLock keeping(DBLockUser(*theirs, 0), DBLock::MakePath(*theirs, KFontList), kDBLockR);
  ASSERT_EQ(keeping.Lock(0), 0);
  Thread::CurrentThread()->SetTaskHandler(&handler);
  EXPECT_EQ(Evaluate("GetAsCSS(TextFont(\"a\"; \"Nowhere Sans\"))"), Evaluate("GetAsCSS(\"a\")"));
  DBFontMapper const& fonts = file->GetFontMapper();
  EXPECT_NE(fonts.GetFamilyName(fonts.MapFromFile(letters->GetFontMapper(), font)), u"Nowhere Serif");
  Thread::CurrentThread()->SetTaskHandler(nullptr);
  EXPECT_FALSE(handler.hasWaited);
  ASSERT_EQ(keeping.Unlock(0), 0);
  EXPECT_EQ(fonts.GetFamilyName(fonts.MapFromFile(letters->GetFontMapper(), font)), u"Nowhere Serif");
}

// Many may bring new fonts at once, and each of them only for a moment. Whoever never comes between them has his font after theirs.
TEST_F(DBFontCatalogTest, WaitsWhileOthersAddTheirFonts) {
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession others;
  std::shared_ptr<DBFileUser> theirs;
  ASSERT_EQ(others.OpenFileUser(theirs, engine.GetPath()), 0);
  DBLock keeping(DBLockUser(*theirs, 0), DBLock::MakePath(*theirs, KFontList), kDBLockW);
  ASSERT_EQ(keeping.Lock(0), 0);
  constexpr std::uint32_t kLongest = 400;  // milliseconds; where one takes longer, nobody has to wait for it
  std::uint32_t longest = 0;
  std::thread adding([&] {
    DBFontCatalog& fonts = theirs->GetFontCatalog();
    Tick const begin = Tick::CurrentTick();
    Tick last = begin;
    for (int i = 0; begin.DiffCurrentmSecs() < 700; ++i) {
      ASSERT_EQ(OpeningUnderHisLock::Open(fonts), 0);
      DBFontEntry font(fonts, DBFontEntry::kNoFont);
      ASSERT_EQ(
          font.CreateNewOrvikEntry(u"Font " + unistring::FromASCII(std::to_string(i)), SystemFontID::kRoman),
          0);
      ASSERT_EQ(fonts.Commit(), 0);
      longest = std::max(longest, last.DiffCurrentmSecs());
      last = Tick::CurrentTick();
    }
    EXPECT_EQ(keeping.Unlock(0), 0);
    longest = std::max(longest, last.DiffCurrentmSecs());
  });
  std::string const styled = Evaluate("GetAsCSS(TextFont(\"a\"; \"Nowhere Sans\"))");
  adding.join();
  if (longest < kLongest) {
    EXPECT_NE(styled.find("Nowhere Sans"), std::string::npos);
  }
}

// A name leads to its substitutes, and circles end.
TEST_F(DBFontCatalogTest, KnowsFontsThatLookAlike) {
  std::vector<unistring> names;
  DBFontEntry::GetSubstituteNames(u"arial", names);
  EXPECT_EQ(names, (std::vector<unistring>{u"Liberation Sans", u"Helvetica", u"Arial"}));
}

}  // namespace
}  // namespace Velmar
