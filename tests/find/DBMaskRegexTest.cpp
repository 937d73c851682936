#include "DBMaskRegex.h"

#include <gtest/gtest.h>

#include "DBCalcFormula.h"

namespace Velmar {
namespace {

struct Case {
  char16_t const* mask;
  char16_t const* text;
  DBMaskRegex::MatchKind kind;
  char16_t const* shown;
  char16_t const* data;
};

TEST(DBMaskRegexTest, LaysTextsOverMasks) {
  constexpr auto kNone = DBMaskRegex::kNoMatch;
  constexpr auto kPartial = DBMaskRegex::kPartialMatch;
  constexpr auto kFull = DBMaskRegex::kFullMatch;
  Case const cases[] = {
      {u"##-##", u"123", kPartial, u"12-3_", u"123"},
      {u"##-##", u"1234", kFull, u"12-34", u"1234"},
      {u"##-##", u"12-34", kFull, u"12-34", u"1234"},
      {u"##-##", u"", kPartial, u"__-__", u""},
      {u"#?#", u"55", kPartial, u"5_5", u"55"},
      {u"###", u"a", kNone, u"", u""},
      {u"#{#}#", u"12", kFull, u"12", u"12"},
      {u"#{#}#", u"123", kFull, u"123", u"123"},
      {u"", u"", kFull, u"", u""},
      {u"", u"x", kNone, u"", u""},
      {u"\\##.#", u"12", kFull, u"#12", u"12"},
      {u"↑↓↓", u"aBC", kFull, u"Abc", u"aBC"},
      {u"[a…c|x]-#", u"b7", kFull, u"b-7", u"b7"},
      {u"[a…c|x]-#", u"x7", kFull, u"x-7", u"7"},
      {u"#«##»#", u"1234", kFull, u"14", u"1234"},
      {u"@@", u"e\u0301x", kFull, u"e\u0301x", u"e\u0301x"},
  };
  for (Case const& test : cases) {
    DBMaskRegex mask;
    ASSERT_EQ(mask.SetRegex(Text(test.mask)), 0);
    std::string const name = unistring(test.mask).ToUTF8() + " " + unistring(test.text).ToUTF8();
    Text out;
    EXPECT_EQ(mask.Match(Text(test.text)), test.kind) << name;
    if (test.kind == kNone) continue;
    mask.ApplyMask(Text(test.text), out);
    EXPECT_EQ(out.AsUnistring(), test.shown) << name;
    mask.ExtractDataOnly(Text(test.text), out);
    EXPECT_EQ(out.AsUnistring(), test.data) << name;
  }
  // Many ways through the mask take no longer than one.
  DBMaskRegex mask;
  Text many;
  for (int i = 0; i < 60; ++i) many.Append(u"{#}[#|?]");
  ASSERT_EQ(mask.SetRegex(many), 0);
  EXPECT_EQ(mask.Match(Text(unistring(200, u'1'))), kNone);
}

TEST(DBMaskRegexTest, NamesThePlaceOfAnError) {
  struct {
    char16_t const* mask;
    int code;
    std::uint32_t place;
  } const cases[] = {{u"#|#", 1200, 1}, {u"a…c", 1200, 1},  {u"[a…]", 1200, 2}, {u"««", 1200, 1},
                     {u"#]", 1207, 1},  {u"[{]}", 1207, 2}, {u"{#", 1207, 2}};
  for (auto const& test : cases) {
    DBMaskRegex mask;
    DBError const error = mask.SetRegex(Text(test.mask));
    EXPECT_EQ(error, test.code) << test.place;
    DBScanError const* const place = DBScanError::Retrieve(error);
    ASSERT_TRUE(place);
    EXPECT_EQ(place->Begin(), test.place);
  }
}

}  // namespace
}  // namespace Velmar
