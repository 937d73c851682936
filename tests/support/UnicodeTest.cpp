#include "support/Unicode.h"

#include <gtest/gtest.h>

#include <cstring>

#include "support/QuadChar.h"

using namespace Velmar;

namespace {

// Built while the library loads, when other global objects already compare texts.
bool const sFoldsEarly = unistring(u"É").CaseInsensitiveEqual(u"é") && Unicode::IsMark(0x0301);

TEST(UnicodeTest, KnowsCharactersBeforeAnythingElseRuns) { EXPECT_TRUE(sFoldsEarly); }

TEST(UnicodeTest, TellsCategories) {
  struct {
    char16_t c;
    int category;
  } const cases[] = {{u'A', 1},   {u'a', 2},    {u'5', 4},    {u' ', 7},   {0x2028, 8},  {0x2029, 9},
                     {u'\n', 10}, {0xE000, 12}, {0xD800, 13}, {u'漢', 15}, {0x0301, 16}, {0x0378, 0}};
  for (auto const& c : cases)
    EXPECT_EQ(Unicode::gCategoryTable[c.c >> 8][c.c & 0xFF], c.category) << int{c.c};
  for (char16_t const c : std::u16string_view(u"-(_!«"))
    EXPECT_TRUE(Unicode::GetCategory(c) >= 19 && Unicode::GetCategory(c) <= 25);
  for (char16_t const c : std::u16string_view(u"+$^©"))
    EXPECT_TRUE(Unicode::GetCategory(c) >= 26 && Unicode::GetCategory(c) <= 29);
}

TEST(UnicodeTest, Folds) {
  struct {
    char16_t c, foldCase, foldAll;
  } const cases[] = {{u'A', u'a', u'a'},    {u'É', u'é', u'e'},  {u'Ж', u'ж', u'ж'},
                     {u'Ａ', u'ａ', u'a'},  {u'ｶ', u'ｶ', u'か'}, {u'ガ', u'ガ', u'か'},
                     {u'한', u'한', u'한'}, {u'ß', u'ß', u'ß'},  {0xD83D, 0xD83D, 0xD83D}};
  for (auto const& c : cases) {
    EXPECT_EQ(Unicode::FoldCase(c.c), c.foldCase) << int{c.c};
    EXPECT_EQ(Unicode::FoldAll(c.c), c.foldAll) << int{c.c};
  }
  EXPECT_EQ(Unicode::GetNumericValue(u'７'), 7);
  EXPECT_EQ(Unicode::GetNumericValue(u'x'), -1);
}

TEST(UnicodeTest, CountsCharactersAsPeopleDo) {
  struct {
    std::u16string text;
    std::size_t count;
  } const cases[] = {
      {u"", 0},
      {u"ab", 2},
      {u"a\r\nb\n\r", 5},
      {u"e\u0301\u0327x", 2},
      {u"😀😀", 2},
      {u"👩\u200D👧", 1},
      {u"❤\uFE0F+", 2},
      {u"a\u200Db", 2},
      {u"\u200D+\u200D©", 3},  // below the characters where a joiner counts
      {u"\u1112\u1161\u11AB한\u11A8", 2},
      {u"하\u11AB", 1},
      {u"\xDE00\xD83D", 2},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    EXPECT_EQ(Unicode::CountGraphemes(c.text), c.count);
    // A text cut to a number of characters has that many.
    for (std::size_t most = 0; most <= c.count; ++most) {
      unistring cut = c.text;
      Unicode::TruncateGraphemes(cut, most);
      EXPECT_EQ(Unicode::CountGraphemes(cut), most);
    }
  }
}

TEST(UnicodeTest, FindsWords) {
  struct {
    std::u16string text;
    std::vector<std::u16string> words;
  } const cases[] = {
      {u"3.14 don't e-mail", {u"3.14", u"don't", u"e", u"mail"}},
      {u"'a' 1,000. a.b 1'2", {u"a", u"1,000", u"a", u"b", u"1", u"2"}},
      {u"_id2 x\u0301y", {u"_id2", u"x\u0301y"}},
      {u"❤\uFE0F \u0301 - 😀", {}},  // marks alone are no word
      {u"hi😀there", {u"hi", u"there"}},
      {u"東京のカード、二〇二四年", {u"東京", u"の", u"カード", u"二〇二四年"}},
      {u"𠮷田さん らーめん", {u"𠮷田", u"さん", u"らーめん"}},
      {u"می\u200Cخواهم", {u"می\u200Cخواهم"}},  // joined by hand
      {u"한글 привет", {u"한글", u"привет"}},
  };
  for (auto const& c : cases) {
    std::vector<std::u16string> words;
    std::size_t begin, end = 0;
    while (Unicode::FindWord(c.text, end, begin, end)) words.push_back(c.text.substr(begin, end - begin));
    EXPECT_EQ(words, c.words) << unistring(c.text).ToUTF8();
  }
  EXPECT_EQ(Unicode::GetWordBreakClassRev(u'あ'), 0);
  EXPECT_EQ(Unicode::GetWordBreakClassRev(u'漢'), 3);
}

TEST(UnicodeTest, StripsAndFillsIn) {
  unistring text = u"\u3000\r\t a b \u2029\n";
  Unicode::StripLeadingSpaces(text);
  EXPECT_EQ(text, u"a b \u2029\n");
  Unicode::StripTrailingSpaces(text);
  EXPECT_EQ(text, u"a b");
  text = u"  ";
  Unicode::StripLeadingSpaces(text);
  EXPECT_EQ(text, u"");
  text = u"//a/";
  Unicode::StripLeadingCharacter(text, u'/');
  Unicode::StripTrailingCharacter(text, u'/');
  EXPECT_EQ(text, u"a");

  EXPECT_EQ(Unicode::ParamText(u"\u007F1 of \u007F0\u007F7\u007F", {u"\u007F1", u"b"}),
            u"b of \u007F1\u007F");
  EXPECT_EQ(Unicode::ASCIIAlphaNumeric(u"aZ09"), 0);
  EXPECT_EQ(Unicode::ASCIIAlphaNumeric(u"a-b"), 19);
  EXPECT_EQ(Unicode::ASCIIAlphaNumeric(u"é"), 19);
}

TEST(UnicodeTest, ConvertsJapanese) {
  struct {
    char16_t c, next, hiragana, zenkaku;
    bool used;
  } const kana[] = {{u'ｶ', u'ﾞ', u'が', u'ガ', true},   {u'ﾊ', u'ﾟ', u'ぱ', u'パ', true},
                    {u'ｱ', u'ﾞ', u'あ', u'ア', false},  {u'ｳ', u'ﾞ', u'ゔ', u'ヴ', true},
                    {u'ﾜ', u'ﾞ', 0x30F7, 0x30F7, true}, {u'ｰ', u'x', u'ー', u'ー', false},
                    {u'カ', u'x', u'か', 0, false},     {u'a', u'x', 0, 0, false}};
  for (auto const& k : kana) {
    SCOPED_TRACE(unistring(1, k.c).ToUTF8());
    char16_t c = k.c;
    bool used = false;
    EXPECT_EQ(Unicode::GetAsHiragana(c, k.next, used), k.hiragana != 0);
    EXPECT_EQ(c, k.hiragana ? k.hiragana : k.c);
    EXPECT_EQ(used, k.used);
    c = k.c;
    EXPECT_EQ(Unicode::GetAsKanaZenkaku(c, k.next, used), k.zenkaku != 0);
    EXPECT_EQ(c, k.zenkaku ? k.zenkaku : k.c);
    char16_t back[2] = {};
    if (k.zenkaku) {
      EXPECT_EQ(Unicode::GetAsKanaHankaku(c, back), k.used ? 2 : 1);
      EXPECT_EQ(back[0], k.c);
      EXPECT_EQ(back[1], k.used ? k.next : 0);
    }
  }
  struct {
    bool (*convert)(char16_t&) noexcept;
    char16_t from, to;
  } const others[] = {
      {Unicode::GetAsKatakana, u'が', u'ガ'},        {Unicode::GetAsRomanHankaku, u'Ａ', u'A'},
      {Unicode::GetAsRomanHankaku, u'\u3000', u' '}, {Unicode::GetAsRomanZenkaku, u'~', u'～'},
      {Unicode::GetAsKanjiNumeral, u'0', u'〇'},     {Unicode::GetAsKanjiNumeral, u'９', u'九'},
      {Unicode::GetAsOldKanjiNumeral, u'1', u'壱'}};
  for (auto const& o : others) {
    char16_t c = o.from;
    EXPECT_TRUE(o.convert(c));
    EXPECT_EQ(c, o.to);
    c = u'漢';
    EXPECT_FALSE(o.convert(c));
    EXPECT_EQ(c, u'漢');
  }
}

TEST(QuadCharTest, HoldsItsCharactersInOrder) {
  QuadChar const code("QNDR");
  EXPECT_EQ(std::memcmp(&code, "QNDR", 4), 0);
  EXPECT_EQ(QuadChar(), QuadChar::kType_None);
  EXPECT_NE(QuadChar(QuadChar::kType_main), QuadChar::kType_MAIN);
  // By the numbers, in which the last character counts most.
  EXPECT_LT(QuadChar("ZAAA"), QuadChar("AAAB"));
}

}  // namespace
