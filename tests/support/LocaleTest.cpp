#include "support/Locale.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "support/Streams.h"
#include "support/SystemFormats.h"
#include "support/Text.h"

using namespace Velmar;

namespace {

TEST(LocaleTest, FixesTheFormatsThatStoredTextsRelyOn) {
  International const& exact = Locale::FixedInternationals(Locale::kExact);
  EXPECT_EQ(exact.GetFormats(), LocaleFormats());
  EXPECT_EQ(Locale::FixedInternationals(Locale::kGeneral).GetFormats(), LocaleFormats());

  International const& english = Locale::FixedInternationals(Locale::kEnglish);
  EXPECT_EQ(english.GetDateOrder(), LocaleFormats::kMDY);
  EXPECT_EQ(english.GetDateSeparator(), u'/');
  EXPECT_EQ(english.GetDecimalSeparator(), u'.');
  EXPECT_EQ(english.GetAMDesignator(), u"AM");
  EXPECT_EQ(english.GetPMDesignator(), u"PM");
  EXPECT_EQ(english.GetWeekdayName(1), u"Sunday");
  EXPECT_EQ(english.GetShortWeekdayName(7), u"Sat");
  EXPECT_EQ(english.GetMonthName(12), u"December");
  EXPECT_EQ(english.GetMonthName(13), u"");

  International const& japanese = Locale::FixedInternationals(Locale::kJapanese);
  EXPECT_EQ(japanese.GetDateOrder(), LocaleFormats::kYMD);
  EXPECT_EQ(japanese.GetWeekdayName(1), u"日曜日");
  EXPECT_EQ(japanese.GetMonthName(1), u"1月");

  EXPECT_EQ(Locale::FixedInternationals(static_cast<Locale::Type>(99)).GetType(), Locale::kEnglish);
}

TEST(LocaleTest, NamesLanguagesInEnglish) {
  for (int type : {2, 4, 17, 21, 24, 31, 46, 54, 76}) {
    unistring name = Locale::GetNonLocalizedLanguage(static_cast<Locale::Type>(type));
    EXPECT_EQ(Locale::GetTypeFromNonLocalizedLanguage(name), type) << name.ToUTF8();
  }
  EXPECT_EQ(Locale::GetTypeFromNonLocalizedName(u"gerMAN"), Locale::kGerman);
  EXPECT_EQ(Locale::GetTypeFromNonLocalizedName(u"Klingon"), Locale::kNone);
  EXPECT_EQ(Locale::GetNonLocalizedLanguage(static_cast<Locale::Type>(99)), u"");
}

TEST(LocaleTest, FollowsTheEnvironment) {
  struct {
    char const *all, *time, *numbers, *lang;
    Locale::Type type;
    int dateOrder;
    char16_t decimal;
  } cases[] = {
      {"", "", "", "", Locale::kEnglish, LocaleFormats::kMDY, u'.'},
      {"", "", "", "C.UTF-8", Locale::kEnglish, LocaleFormats::kMDY, u'.'},
      {"", "", "", "de_DE.UTF-8", Locale::kGerman, LocaleFormats::kDMY, u','},
      {"", "en_GB.UTF-8", "de_DE", "ja_JP", Locale::kJapanese, LocaleFormats::kDMY, u','},
      {"sv_SE", "en_US", "en_US", "en_US", Locale::kSwedish, LocaleFormats::kYMD, u','},
      {"", "", "", "sw_KE", Locale::kEnglish, LocaleFormats::kDMY, u'.'},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.lang);
    setenv("LC_ALL", c.all, 1);
    setenv("LC_TIME", c.time, 1);
    setenv("LC_NUMERIC", c.numbers, 1);
    setenv("LANG", c.lang, 1);
    International const& found = ReadEnvironment();
    EXPECT_EQ(found.GetType(), c.type);
    EXPECT_EQ(found.GetDateOrder(), c.dateOrder);
    EXPECT_EQ(found.GetDecimalSeparator(), c.decimal);
    EXPECT_EQ(&found, &ReadEnvironment()) << "equal settings must be one object";
  }

  // Its sign between thousands is on no keyboard.
  LocaleFormats swiss;
  ASSERT_TRUE(ReadSystemFormats("de_CH", "de_CH", swiss));
  EXPECT_EQ(swiss.groupingSeparator, u'\'');
}

TEST(LocaleTest, TellsWhetherTextsNeedTranslating) {
  EXPECT_TRUE(Locale(Locale::kExact).Equivalent(Locale::kGeneral));
  EXPECT_FALSE(Locale(Locale::kExact).IsSameLanguage(Locale::kGeneral));
  EXPECT_FALSE(Locale(Locale::kEnglish).Equivalent(Locale::kGerman));
  EXPECT_TRUE(Locale(Locale::kEnglish) == Locale(Locale::kEnglish));
  EXPECT_NE(Locale(Locale::kEnglish) < Locale(Locale::kGerman),
            Locale(Locale::kGerman) < Locale(Locale::kEnglish));
}

TEST(LocaleTest, KeepsItsSettingsInFiles) {
  BufferSwapOStream english;
  Locale(Locale::kEnglish).Write(english);
  EXPECT_EQ(english.GetBytes(), std::string("\x01\x15\0.\0,\0,\0/\0:\0\x10\x01\x02"
                                            "AM\x02PM",
                                            21));

  setenv("LC_ALL", "en_GB", 1);
  LocaleFormats const& british = ReadEnvironment().GetFormats();
  std::string bytes = english.GetBytes();
  bytes[12] = static_cast<char>(british.dateOrder);
  bytes[13] = static_cast<char>(british.flags);
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    BufferSwapIStream cut(bytes.data(), size);
    Locale locale(Locale::kGerman);
    EXPECT_NE(locale.Read(cut), 0) << size;
    EXPECT_TRUE(locale == Locale(Locale::kGerman));
  }
  BufferSwapIStream whole(bytes.data(), bytes.size());
  Locale locale(Locale::kGerman);
  ASSERT_EQ(locale.Read(whole), 0);
  EXPECT_EQ(locale.GetType(), Locale::kEnglish);
  EXPECT_EQ(locale->GetDateOrder(), LocaleFormats::kDMY);
  EXPECT_FALSE(locale.Equivalent(Locale::kEnglish));

  for (auto [offset, value] : {std::pair{0, 2}, {3, 0}, {3, '5'}, {12, 6}, {14, 8}}) {
    std::string damaged = bytes;
    damaged[offset] = static_cast<char>(value);
    BufferSwapIStream stream(damaged.data(), damaged.size());
    EXPECT_NE(Locale().Read(stream), 0) << offset;
  }
}

TEST(LocaleTest, SortsAsTheLanguageDoes) {
  International const& english = Locale::FixedInternationals(Locale::kEnglish);
  International const& swedish = Locale::FixedInternationals(Locale::kSwedish);
  EXPECT_LT(english.Compare(u"å", u"z"), 0);
  EXPECT_GT(swedish.Compare(u"å", u"z"), 0);
  EXPECT_EQ(english.Compare(u"smith", u"Smith"), 0);
  EXPECT_NE(Locale(Locale::kExact)->Compare(u"smith", u"Smith"), 0);

  unsigned char key[253], part[253], length = 253, partLength = 253;
  EXPECT_TRUE(english.MakeKey(u"abc", key, length, false, 0));
  EXPECT_TRUE(english.MakeKey(part, partLength, TextBuffer(u"x abc y"), 2, 3, true, 0));
  EXPECT_EQ(std::string(key, key + length), std::string(part, part + partLength));
  length = 4;
  EXPECT_FALSE(english.MakeKey(u"abc", key, length, false, 0));
  EXPECT_EQ(length, 4);
  partLength = 253;
  EXPECT_TRUE(english.MakeKey(part, partLength, TextBuffer(u"abc"), 9, 3, true, 0));
  EXPECT_EQ(partLength, 0);
}

}  // namespace
