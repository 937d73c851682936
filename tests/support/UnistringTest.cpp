#include "support/Unistring.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdint>

#include "support/Unicode.h"

using namespace Velmar;
using namespace std::string_literals;

namespace {

TEST(UnistringTest, HasOneOrderWithoutRegardToCase) {
  std::vector<unistring> const ascending = {u"", u"a", u"A b", u"ab", u"ABC", u"b", u"É", u"ж"};
  for (std::size_t i = 0; i < ascending.size(); ++i) {
    for (std::size_t k = 0; k < ascending.size(); ++k) {
      unistring upper = ascending[i], lower = ascending[k];
      upper.Uppercase();
      lower.Lowercase();
      SCOPED_TRACE(upper.ToUTF8() + " and " + lower.ToUTF8());
      int const expected = (i > k) - (i < k);
      EXPECT_EQ(upper.CaseInsensitiveCompare(lower), expected);
      EXPECT_EQ(upper.CaseInsensitiveEqual(lower), expected == 0);
      EXPECT_EQ(Unicode::StringCaseCompare(upper.data(), upper.size(), lower.data(), lower.size()), expected);
    }
  }
}

TEST(UnistringTest, ReplacesWithoutSearchingWhatItPutIn) {
  unistring text = u"aaaa-aaa";
  EXPECT_EQ(text.ReplaceAll(u"aa", u"aaa"), 3u);
  EXPECT_EQ(text, u"aaaaaa-aaaa");
  EXPECT_EQ(text.ReplaceAll(u"", u"x"), 0u);

  struct {
    char16_t lineEnd;
    char16_t const* expected;
  } const cases[] = {{u'\r', u"a\rb\r\rc\r"}, {0xFFFF, u"a\r\nb\n\rc\r\n"}, {0, u"a\r\nb\r\n\r\nc\r\n"}};
  for (auto const& c : cases) {
    unistring lines = u"a\r\nb\n\rc\r\n";
    lines.ReplaceAllNewLines(c.lineEnd);
    EXPECT_EQ(lines, c.expected) << int{c.lineEnd};
  }
}

TEST(UnistringTest, TakesPiecesBetweenAnyOfTheDelimiters) {
  struct {
    char16_t const *text, *delimiters;
    std::vector<unistring> pieces;
  } const cases[] = {
      {u"a=b=c", u"=", {u"a", u"b", u"c"}}, {u"a", u"=", {u"a"}}, {u"scheme://x", u"/", {u"scheme:", u"x"}},
      {u";a, b;", u";, ", {u"a", u"b"}},    {u"==", u"=", {}},    {u"", u"=", {}}};
  for (auto const& c : cases)
    EXPECT_EQ(unistring(c.text).Tokenize(c.delimiters), c.pieces) << unistring(c.text).ToUTF8();
}

TEST(UnistringTest, ReadsNumbers) {
  struct {
    char16_t const* text;
    std::int64_t number;
  } const numbers[] = {{u"12", 12},
                       {u" \t-7x", -7},
                       {u"+3", 3},
                       {u"", 0},
                       {u"x1", 0},
                       {u"- 1", 0},
                       {u"9223372036854775807", INT64_MAX},
                       {u"9223372036854775808", INT64_MAX},
                       {u"99999999999999999999999", INT64_MAX},
                       {u"-9223372036854775808", INT64_MIN},
                       {u"-99999999999999999999999", INT64_MIN}};
  for (auto const& c : numbers)
    EXPECT_EQ(unistring(c.text).StringToNum(), c.number) << unistring(c.text).ToUTF8();

  EXPECT_TRUE(unistring(u"02").IsAnInteger());
  EXPECT_TRUE(unistring(u"fF").IsAnInteger(16));
  for (char16_t const* const text : {u"", u"x", u"-", u"1.5", u"fF"})
    EXPECT_FALSE(unistring(text).IsAnInteger());

  struct {
    char16_t const* text;
    std::size_t from;
    std::uint64_t number;
    std::size_t begin;
  } const trailing[] = {{u"Table 9", 6, 9, 6}, {u"My Table", 3, 0, 0}, {u"T 123", 3, 23, 3}, {u"7", 5, 0, 0}};
  for (auto const& c : trailing) {
    std::size_t begin = 99;
    EXPECT_EQ(unistring(c.text).ExtractTrailingNumber(c.from, begin), c.number) << unistring(c.text).ToUTF8();
    EXPECT_EQ(begin, c.begin) << unistring(c.text).ToUTF8();
  }
}

TEST(UnistringTest, CutsBetweenCharacters) {
  unistring text = u"ab";
  text.TruncatingAppend(u"😀c", 3);
  EXPECT_EQ(text, u"ab");
  text.TruncatingAppend(u"😀c", 4);
  EXPECT_EQ(text, u"ab😀");

  char buffer[8];
  EXPECT_EQ(unistring(u"aé€").ConvertToCString(buffer, 6), 3u);
  EXPECT_STREQ(buffer, "aé");
  EXPECT_EQ(unistring(u"aé€").ConvertToCString(buffer, 7), 6u);
  EXPECT_STREQ(buffer, "aé€");
}

TEST(UnistringTest, ConvertsUTF8) {
  struct {
    std::string bytes;
    std::u16string text;
    bool isValid;
  } const cases[] = {
      {"a\0é€😀"s, u"a\0é€😀"s, true},
      {"\xEF\xBF\xBF\xF4\x8F\xBF\xBF", u"\uFFFF\U0010FFFF", true},
      {"a\xFF"
       "b",
       u"a\uFFFDb", false},
      {"\x80", u"\uFFFD", false},
      {"\xC0\x80", u"\uFFFD\uFFFD", false},  // longer than needed
      {"\xE0\x80\x80", u"\uFFFD\uFFFD\uFFFD", false},
      {"\xED\xA0\x80", u"\uFFFD\uFFFD\uFFFD", false},  // half a pair
      {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", false},
      {"a\xE2\x82", u"a\uFFFD\uFFFD", false},  // cut short
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.bytes);
    EXPECT_EQ(unistring::FromUTF8(c.bytes), c.text);
    unistring text = u"before";
    EXPECT_EQ(text.ConvertFromStdString(c.bytes, Unicode::kUTF8), c.isValid);
    EXPECT_EQ(text, c.isValid ? c.text : u"");
    if (c.isValid) {
      EXPECT_EQ(text.ToUTF8(), c.bytes);
    }
  }
  // Longer than any piece that is converted at once.
  unistring const longer(10001, u'€');
  EXPECT_EQ(unistring::FromUTF8(longer.ToUTF8()), longer);
  // Wherever a piece ends, invalid bytes cost no character before them.
  for (std::size_t length = 2040; length < 2050; ++length) {
    EXPECT_EQ(unistring::FromUTF8(std::string(length, 'a') + "é\x80\x80\x80"),
              unistring(length, u'a') + u"é\uFFFD\uFFFD\uFFFD")
        << length;
  }

  unistring const half(1, u'\xD83D');
  std::string bytes = "before";
  EXPECT_FALSE(half.ConvertToStdString(bytes, Unicode::kUTF8));
  EXPECT_EQ(bytes, "");
  EXPECT_EQ(half.ToUTF8(), "\uFFFD");
}

TEST(UnistringTest, ConvertsToOtherEncodings) {
  struct {
    char16_t const* name;
    std::u16string text;
    std::string bytes;
  } const cases[] = {
      {u"iso-8859-1", u"é", "\xE9"},
      {u"Windows-1252", u"€", "\x80"},
      {u"Shift_JIS", u"日本", "\x93\xFA\x96\x7B"},
      {u"EUC-JP", u"日", "\xC6\xFC"},
      {u"Big5", u"中", "\xA4\xA4"},
      {u"GB18030", u"中😀", "\xD6\xD0\x94\x39\xFC\x36"},
      {u"EUC-KR", u"한", "\xC7\xD1"},
      {u"UTF-32BE", u"😀", "\x00\x01\xF6\x00"s},
      {u"UTF-16", u"a\xD800"s, "a\0\0\xD8"s},  // every unit, halves of pairs too
      {u"UTF-16LE", u"a\xD800"s, "a\0\0\xD8"s},
      {u"UTF-16BE", u"a\xD800"s, "\0a\xD8\0"s},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.name).ToUTF8());
    Unicode::Encoding const encoding = Unicode::GetEncodingFromIANAName(c.name);
    ASSERT_NE(encoding, Unicode::kUnknown);
    EXPECT_TRUE(Unicode::GetEncodingIANAName(encoding).CaseInsensitiveEqual(c.name));
    std::string bytes;
    EXPECT_TRUE(unistring(c.text).ConvertToStdString(bytes, encoding));
    EXPECT_EQ(bytes, c.bytes);
    unistring text;
    EXPECT_TRUE(text.ConvertFromStdString(c.bytes, encoding));
    EXPECT_EQ(text, c.text);
  }
  EXPECT_EQ(Unicode::GetEncodingFromIANAName(u"latin1"), Unicode::kISO8859_1);
  EXPECT_EQ(Unicode::GetEncodingFromIANAName(u"utf8"), Unicode::kUTF8);
  EXPECT_EQ(Unicode::GetEncodingFromIANAName(u"klingon"), Unicode::kUnknown);
  EXPECT_EQ(Unicode::GetEncodingFromIANAName(u""), Unicode::kUnknown);

  std::string bytes;
  unistring text;
  for (int encoding : {0, 3, 5}) {  // what they lack
    EXPECT_FALSE(unistring(u"a😀").ConvertToStdString(bytes, static_cast<Unicode::Encoding>(encoding)));
    EXPECT_EQ(bytes, "");
  }
  EXPECT_FALSE(text.ConvertFromStdString("a\x93", static_cast<Unicode::Encoding>(5)));
  EXPECT_EQ(text, u"");
  for (int encoding : {2, 40, -1}) {
    EXPECT_FALSE(text.ConvertFromStdString("a", static_cast<Unicode::Encoding>(encoding)));
  }
}

TEST(UnistringTest, WritesAndReadsURLs) {
  unistring const text = u"Q1 Report/50%~é.dat";
  EXPECT_EQ(text.ConvertToUTF8URL(), "Q1%20Report%2F50%25~%C3%A9.dat");
  unistring back;
  EXPECT_TRUE(back.ConvertFromUTF8URL(text.ConvertToUTF8URL()));
  EXPECT_EQ(back, text);
  EXPECT_TRUE(back.ConvertFromUTF8URL("http://a.b/c?d=e%zz%4"));
  EXPECT_EQ(back, u"http://a.b/c?d=e%zz%4");
  EXPECT_FALSE(back.ConvertFromUTF8URL("%FF"));
}

TEST(UnistringTest, ReadsXMLEntities) {
  unistring text = u"&lt;a&amp;lt;&#x41;&#66;&#128512;&quot;&apos;&gt; &none; &; &#; &#xG; &#1114112; &amp";
  text.ConvertFromXMLEntities();
  EXPECT_EQ(text, u"<a&lt;AB😀\"'> &none; &; &#; &#xG; &#1114112; &amp");
}

TEST(UnistringTest, LeavesNoSecretsBehind) {
  for (char16_t const* const secret : {u"short", u"a password that needs memory of its own"}) {
    unistringSecure text(secret);
    EXPECT_EQ(text.Get(), secret);
    std::size_t const size = text.size();
    char16_t const* const memory = text.Get().data();
    text.Clear();
    EXPECT_TRUE(text.empty());
    EXPECT_TRUE(std::all_of(memory, memory + size, [](char16_t c) { return c == 0; }));
  }
  unistringSecure text(u"ab");
  for (int i = 0; i < 5; ++i) text.Append(text.Get());
  EXPECT_EQ(text.size(), 64u);
  unistringSecure const moved(std::move(text));
  EXPECT_EQ(moved.size(), 64u);
  EXPECT_TRUE(text.empty());
}

}  // namespace
