/*
 * Checks the Text class from range edits and moves through graphemes, streams and conversions to
 * searching, sorting and word borders. Most tests send a table of cases through the same calls and
 * name the failing row in a trace. Positions and lengths are counted in UTF-16 units, except where
 * a call counts graphemes. A small stream class makes up its letters and records how many were
 * taken, so the tests can tell when a text really reads.
 */
#include "support/Text.h"

#include <gtest/gtest.h>

#include "support/Unicode.h"

namespace Velmar {
namespace {

// As a count it means all that follows, as a start for searching backwards the end of the text,
// and as a result that nothing was found.
constexpr std::uint32_t kNone = TextBuffer::kPastEnd;

TEST(Text, EditsRanges) {
  for (unistring const& tail : {unistring(), unistring(40, u'z')}) {  // inline, and in memory of its own
    Text text(u"abcdef" + tail);
    EXPECT_EQ(text.Replace(1, 2, u"XYZ"), 0);
    EXPECT_EQ(text, u"aXYZdef" + tail);
    EXPECT_EQ(text.Insert(0, u"-"), 0);
    // Nothing lies behind the end, so nothing changes, and this still counts as success.
    EXPECT_EQ(text.Delete(text.GetLength(), 5), 0);
    EXPECT_EQ(text.Replace(1000, 1, u"?"), 0);  // starts past the end
    EXPECT_EQ(text, u"-aXYZdef" + tail);
    EXPECT_EQ(text.Delete(3, kNone), 0);
    EXPECT_EQ(text, u"-aX");
    EXPECT_EQ(text.Append(text.View()), 0);  // its own characters
    // The view points into the buffer that is being changed. "-aX-aX" receives its own first three
    // units at 1 and becomes "--aXaX-aX"; reading them after the tail has moved would give
    // something else.
    EXPECT_EQ(text.Insert(1, text.View().substr(0, 3)), 0);
    EXPECT_EQ(text, u"--aXaX-aX");
    EXPECT_EQ(text.Set(text.View().substr(2, 3)), 0);
    EXPECT_EQ(text, u"aXa");
    EXPECT_EQ(text[2], u'a');
    // Reading at the length itself gives 0.
    EXPECT_EQ(text[3], 0);
  }
}

TEST(Text, MovesAndCopies) {
  for (unistring const& content : {unistring(u"short"), unistring(100, u'x')}) {
    Text first(content);
    Text second(std::move(first));
    EXPECT_EQ(second, content);
    // A text that was moved from can be filled again.
    first = u"again";
    EXPECT_EQ(first, u"again");
    first = second;
    // Changes the source after the copy, which must not show in first.
    second.Append(u'!');
    EXPECT_EQ(first, content);
    first = std::move(second);
    EXPECT_EQ(first, content + u"!");
    EXPECT_TRUE(second.IsEmpty());
  }
}

// --- Characters --------------------------------------------------------------------------------------------

TEST(Text, CountsCharactersAsPeopleDo) {
  // e with an accent of its own, a pair, a family of joined pictures, a returned line, a syllable in parts
  Text const text(u"e\u0301a\U0001F600\U0001F468\u200D\U0001F469\r\n\u1112\u1161\u11ABz");
  // Where each of the seven graphemes begins, with the length last. The family takes 5 to 9, two
  // pairs and a joiner, and the return with its line feed takes 10 and 11.
  std::uint32_t const borders[] = {0, 2, 3, 5, 10, 12, 15, 16};
  EXPECT_EQ(text.CountGraphemes(), 7u);
  for (std::uint32_t i = 0; i < 7; ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(text.NextGrapheme(borders[i]), borders[i + 1]);
    EXPECT_EQ(text.NextGraphemes(0, i), borders[i]);
    EXPECT_EQ(text.PreviousGraphemes(text.GetLength(), 7 - i), borders[i]);
    // Here graphemes are numbered from 1, while positions start at 0.
    EXPECT_EQ(text.GetPositionFromGraphemeCount(i + 1), borders[i]);
    EXPECT_EQ(text.GetGraphemeCountFromPosition(borders[i]), i + 1);
    // The last unit of a grapheme gives the same number as its first: 5 and 9 are both in the
    // fourth.
    EXPECT_EQ(text.GetGraphemeCountFromPosition(borders[i + 1] - 1), i + 1);
  }
  EXPECT_EQ(text.NextGrapheme(16), kNone);
  EXPECT_EQ(text.NextGraphemes(3, 0), 3u);
  // Too many steps forwards give kNone, but backwards they stop at 0, as 99 steps from 5 do below.
  EXPECT_EQ(text.NextGraphemes(0, 8), kNone);
  EXPECT_EQ(text.NextGraphemes(0, static_cast<std::uint32_t>(-1)), kNone);
  EXPECT_EQ(text.PreviousGraphemes(5, 99), 0u);
  EXPECT_EQ(text.GetGrapheme(3), u"\U0001F600");
  EXPECT_EQ(text.GetGrapheme(16), u"");
  EXPECT_EQ(Text().CountGraphemes(), 0u);
}

// --- Streams -----------------------------------------------------------------------------------------------

class Letters : public IUnicodeStreamShim {
public:
  // What SizeOf claims and what Read delivers are set apart, so that a stream can end before its
  // promised size.
  Letters(std::uint64_t promised, std::uint64_t size) : mPromised(promised), mSize(size) {}
  std::uint64_t SizeOf() const override { return mPromised; }
  std::size_t Read(char16_t* to, std::size_t count) override {
    // Compared in 64 bits before narrowing. Once all is read this gives 0 units.
    count = static_cast<std::size_t>(std::min<std::uint64_t>(count, mSize - mRead));
    // The unit at n is the letter n % 26, so a test can check any position without keeping the
    // content.
    for (std::size_t i = 0; i < count; ++i) to[i] = static_cast<char16_t>(u'a' + mRead++ % 26);
    return count;
  }
  std::uint64_t GetRead() const { return mRead; }

private:
  std::uint64_t mPromised;
  std::uint64_t mSize;
  std::uint64_t mRead = 0;
};

TEST(Text, ReadsItsStreamWhenAsked) {
  RefCountedObjPtr<Letters> const stream(new Letters(100000, 100000));
  Text text(u"old");
  text.Reset(stream);
  // Reset only takes hold of the stream.
  EXPECT_EQ(stream->GetRead(), 0u);
  EXPECT_EQ(text.GetStream(), stream.get());
  EXPECT_FALSE(text.IsEmpty());
  // Asking for one unit reads as far as needed and somewhat ahead, but far from all 100000.
  EXPECT_EQ(text[5000], u'a' + 5000 % 26);
  EXPECT_LT(stream->GetRead(), 10000u);
  // A copy needs the whole content, so it makes the source read the rest.
  Text const copy = text;
  EXPECT_EQ(stream->GetRead(), 100000u);
  EXPECT_EQ(copy.GetLength(), 100000u);
  EXPECT_EQ(text, copy);
  EXPECT_EQ(text.FullyLoadFromStream(), 0);
  EXPECT_EQ(text.GetStream(), nullptr);
  EXPECT_EQ(stream->GetRefCount(), 1);  // given back, so that a file can close

  text.Reset(new Letters(3, 3));
  // An edit loads the stream first, so the new unit lands behind "abc".
  EXPECT_EQ(text.Append(u"!"), 0);
  EXPECT_EQ(text, u"abc!");
  text.Reset(new Letters(0, 0));
  EXPECT_TRUE(text.IsEmpty());
}

TEST(Text, AStreamThatEndsEarlyIsReportedWheneverAsked) {
  // The second promise does not even fit the 32-bit positions of a text. In both cases the 3000
  // units that do arrive are kept.
  for (std::uint64_t const promised : {std::uint64_t{5000}, std::uint64_t{1} << 40}) {
    Text text;
    text.Reset(new Letters(promised, 3000));
    EXPECT_EQ(text.GetLength(), 3000u);
    EXPECT_NE(text.FullyLoadFromStream(), 0);
    // The failure belongs to the content: a copy carries it along, and Reset clears it.
    Text copy = text;
    EXPECT_NE(copy.FullyLoadFromStream(), 0);
    text.Reset();
    EXPECT_EQ(text.FullyLoadFromStream(), 0);
  }
}

// --- Forms -------------------------------------------------------------------------------------------------

TEST(Text, Conversions) {
  // In a literal ¶ stands for a return, so a ¶ of the text's own gets a backslash. The unit E004
  // becomes a real return, and GetLiteral undoes all of this.
  auto const literal = [](Text& text) { text.MakeLiteral(); };
  auto const back = [](Text& text) { text.GetLiteral(); };
  auto const number = [](Text& text) { text.NumberDateTimeCleaner(false); };
  // Both forms trim blanks and narrow full-width digits. The number form also makes the minus sign
  // a hyphen, which the date form leaves as it is.
  auto const date = [](Text& text) { text.NumberDateTimeCleaner(true); };
  // A return with a line feed is one line end, but a line feed followed by a return is two.
  auto const returns = [](Text& text) { text.ReplaceAllNewLines(u'\r'); };
  // With 0 in place of a unit, each line end becomes a return and a line feed.
  auto const both = [](Text& text) { text.ReplaceAllNewLines(0); };
  auto const url = [](Text& text) { text.URLEncode(); };
  struct Case {
    char const* name;
    void (*change)(Text&);
    char16_t const* text;
    char16_t const* expected;
  } const cases[] = {
      {"literal", literal, u"a\"b¶\\\r\xE004", u"a\\\"b\\¶\\\\¶\r"},
      {"full-width quotation marks end a literal too", literal, u"＂＼", u"\\＂\\＼"},
      {"from a literal", back, u"a\\\"b\\¶\\\\¶\r", u"a\"b¶\\\r\xE004"},
      {"a backslash before a letter stays", back, u"C:\\new\\", u"C:\\new\\"},
      {"number", number, u"\u3000 −１，２３４．５ \r", u"-1,234.5"},
      {"letters stay full-width", number, u"１ＡＢ", u"1ＡＢ"},
      {"date", date, u" ２０２４／５／７−", u"2024/5/7−"},
      {"blanks alone", date, u" \t ", u""},
      {"line ends", returns, u"a\r\nb\nc\rd\n\r", u"a\rb\rc\rd\r\r"},
      {"two characters each", both, u"a\r\nb\nc\r", u"a\r\nb\r\nc\r\n"},
      {"URL", url, u"a b/é~", u"a%20b%2F%C3%A9~"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    Text text(c.text);
    c.change(text);
    EXPECT_EQ(text.AsUnistring(), unistring(c.expected));
  }
  Text part(u"x １ y");
  // Cleans only the three units from 1 on, the digit and the blanks around it, so x and y close
  // up.
  part.NumberDateTimeCleaner(false, 1, 3);
  EXPECT_EQ(part, u"x1y");
}

TEST(Text, BytesThatDoNotConvertChangeNothing) {
  Text text(u"kept");
  // FF occurs nowhere in UTF-8. The valid "a" before it must not get into the text either.
  EXPECT_FALSE(text.ConvertFromUTF8("a\xFF"));
  EXPECT_EQ(text, u"kept");
  EXPECT_TRUE(text.ConvertFromUTF8("né"));
  EXPECT_EQ(text, u"né");
  EXPECT_TRUE(text.ConvertFromNonUnichars("n\xE9", Unicode::kISO8859_1));
  std::string bytes;
  EXPECT_TRUE(text.ConvertToUTF8(bytes));
  EXPECT_EQ(bytes, "né");
  // Half a pair is no character and has no UTF-8 form.
  text.Append(char16_t{0xD800});
  EXPECT_FALSE(text.ConvertToUTF8(bytes));
}

TEST(Text, LetterCase) {
  struct Case {
    char const* name;
    Locale::Type language;
    char16_t const* text;
    char16_t const* lower;
    // May be longer than the text, since each ß gives SS.
    char16_t const* upper;
    // Letters made of pairs are lowered but not raised: U+10400 becomes U+10428 even where a word
    // begins.
    char16_t const* proper;
  } const cases[] = {
      {"plain", Locale::kEnglish, u"it's a TEST", u"it's a test", u"IT'S A TEST", u"It's A Test"},
      {"sharp s", Locale::kGerman, u"Große Straße", u"große straße", u"GROSSE STRASSE", u"Große Straße"},
      {"final sigma", Locale::kEnglish, u"ΟΔΟΣ ΣΟΦΟΣ", u"οδος σοφος", u"ΟΔΟΣ ΣΟΦΟΣ", u"Οδος Σοφος"},
      {"Turkish", Locale::kTurkish, u"Iğdır izin", u"ığdır izin", u"IĞDIR İZİN", u"Iğdır İzin"},
      {"pairs", Locale::kEnglish, u"\U00010400 \U00010428", u"\U00010428 \U00010428",
       u"\U00010400 \U00010400", u"\U00010428 \U00010428"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    Text text(c.text);
    text.FoldCase(false, c.language);
    EXPECT_EQ(text.AsUnistring(), unistring(c.lower));
    // The conversion works in place, so each one needs the original text again.
    text = c.text;
    text.FoldCase(true, c.language);
    EXPECT_EQ(text.AsUnistring(), unistring(c.upper));
    text = c.text;
    text.ProperCase(c.language);
    EXPECT_EQ(text.AsUnistring(), unistring(c.proper));
  }
  // Halves without a partner must pass through unchanged, although the ß between them grows and
  // turns 3 units into 4.
  unistring const lone(u"\xD800ß\xDC00", 3);
  Text text(lone);
  text.FoldCase(true, Locale::kEnglish);
  EXPECT_EQ(text.AsUnistring(), unistring(u"\xD800SS\xDC00", 4));
}

// Index keys are made of these spellings.
TEST(Text, RelaxedJapaneseNeverChanges) {
  struct Case {
    char16_t const* text;
    // Katakana become hiragana, small kana large ones, and long marks, voicing and dots between
    // kana go: スーパー gives すは. A repeat mark becomes the character before it, but not across a
    // return, where it stays as it is.
    char16_t const* relaxed;
  } const cases[] = {
      {u"スーパー・マーケット", u"すはまけつと"},
      {u"ｶﾞｷﾞ ﾊﾟﾋﾟ", u"かきはひ"},
      {u"か\u3099ゔヴヷヺ゛", u"かううわを"},
      {u"ぁっゃゎヵヶㇰㇿ", u"あつやわかけくろ"},
      {u"人々 いすゞ こゝろ", u"人人 いすすこころ"},
      {u"A・B 10〜20 一 二", u"A・B 10〜20 一 二"},
      {u"カー2", u"か2"},
      {u"サーバ\rクライアント \r々", u"さは\rくらいあんと\r々"},
      {u"ＡＢＣ㍿", u"ABC株式会社"},
      {u"\uFDFA", u"صلى الله عليه وسلم"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    Text text(c.text);
    text.RelaxText(Locale::FixedInternationals(Locale::kJapanese));
    EXPECT_EQ(text.AsUnistring().ToUTF8(), unistring(c.relaxed).ToUTF8());
    text = c.text;
    // The same texts must stay untouched under another language.
    text.RelaxText(Locale::FixedInternationals(Locale::kEnglish));
    EXPECT_EQ(text, c.text);
  }
}

// --- Searching ---------------------------------------------------------------------------------------------

TEST(Text, FindsAsEachOperationPromises) {
  struct Case {
    char16_t const* text;
    char16_t const* pattern;
    // Where each kind of search finds the pattern. The literal one compares units and finds "cafe"
    // in front of a combining accent, which the grapheme one refuses, as the accent belongs to the
    // e. Folding all also ignores accents and width, but only the search with a language takes ß
    // for ss. The previous one starts at the end, so "bc" in "abcabc" is at 4 and not 1.
    std::uint32_t literal, grapheme, foldingCase, previous, foldingAll, locale;
  } const cases[] = {
      {u"abcabc", u"bc", 1, 1, 1, 4, 1, 1},
      {u"xABC abc", u"abc", 5, 5, 1, 5, 1, 1},
      {u"Résumé", u"resume", kNone, kNone, kNone, kNone, 0, 0},
      {u"cafe\u0301", u"cafe", 0, kNone, 0, 0, 0, 0},
      {u"cafe\u0301", u"e\u0301", 3, 3, 3, 3, 3, 3},
      {u"ＡＢ", u"ab", kNone, kNone, kNone, kNone, 0, 0},
      {u"abc", u"", kNone, kNone, kNone, kNone, kNone, kNone},
      {u"ab", u"abc", kNone, kNone, kNone, kNone, kNone, kNone},
      {u"Straße", u"strasse", kNone, kNone, kNone, kNone, kNone, 0},
      {u"\U0001F600x", u"x", 2, 2, 2, 2, 2, 2},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8() + " / " + unistring(c.pattern).ToUTF8());
    Text const text(c.text);
    unistring const pattern(c.pattern);
    EXPECT_EQ(text.FindLiteral(pattern), c.literal);
    EXPECT_EQ(text.FindGrapheme(pattern), c.grapheme);
    EXPECT_EQ(text.FindFoldingCase(pattern), c.foldingCase);
    EXPECT_EQ(text.FindPrevLiteralFoldingCase(pattern, kNone), c.previous);
    EXPECT_EQ(text.FindFoldingAll(pattern), c.foldingAll);
    EXPECT_EQ(text.FindWithLocale(pattern, 0, Locale::kGerman), c.locale);
    std::uint32_t const length = pattern.length32();
    // A match returns its length in units and 0 for none. Starting at kNone, as after a failed
    // search, must give 0 too.
    auto const matched = [&](std::uint32_t found) { return found == kNone ? 0 : length; };
    EXPECT_EQ(text.IsMatchLiteral(pattern, c.literal), matched(c.literal));
    EXPECT_EQ(text.IsMatchFoldingCase(pattern, c.foldingCase), matched(c.foldingCase));
    EXPECT_EQ(text.IsMatchFoldingAll(pattern, c.foldingAll), matched(c.foldingAll));
  }
  // The start itself is searched: the A at 1 is found from 1, and the last unit from 3. A start at
  // the length finds nothing.
  EXPECT_EQ(Text(u"aAa").FindPrevLiteralFoldingCase(u"a", 1), 1u);
  EXPECT_EQ(Text(u"aaaa").FindFoldingCase(u"a", 3), 3u);
  EXPECT_EQ(Text(u"aaaa").FindFoldingCase(u"a", 4), kNone);
}

TEST(Text, MatchesWholeCharactersInALanguage) {
  struct Case {
    Locale::Type language;
    char16_t const* text;
    std::uint32_t start;
    char16_t const* pattern;
    // Units of the text that match, which can differ from the pattern's length: "strasse" has 7
    // and matches the 6 of "Straße", while "CAFÉ" has 4 and matches 5 with the accent apart. 0
    // means no match, as for an empty pattern or a start at the end.
    std::uint32_t length;
  } const cases[] = {
      {Locale::kGerman, u"Straße", 0, u"strasse", 6},  {Locale::kGerman, u"cafe\u0301s", 0, u"CAFÉ", 5},
      {Locale::kEnglish, u"cafe\u0301s", 4, u"s", 0},  // begins inside a character
      {Locale::kGerman, u"Straße", 0, u"stras", 0},    // ends inside one
      {Locale::kSwedish, u"åra", 0, u"ara", 0},        {Locale::kEnglish, u"åra", 0, u"ara", 3},
      {Locale::kJapanese, u"かーど", 0, u"カード", 3}, {Locale::kJapanese, u"カード", 0, u"カ", 1},
      {Locale::kExact, u"abc", 0, u"AB", 0},           {Locale::kEnglish, u"abc", 0, u"", 0},
      {Locale::kEnglish, u"abc", 3, u"a", 0},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8() + " / " + unistring(c.pattern).ToUTF8());
    EXPECT_EQ(Text(c.text).IsMatchWithLocale(c.pattern, c.start, c.language), c.length);
  }
}

TEST(Text, SortsByLanguageThenByCase) {
  Locale const english = Locale::kEnglish;
  EXPECT_TRUE(Text(u"Smith").SortEqual(u"smith", english));
  EXPECT_FALSE(Text(u"Smith").SortEqual(u"smith", Locale::kExact));
  // Case decides only between words that are otherwise equal, and then the small letter comes
  // first. Against "Smitt" the h before t settles it, whatever the case.
  EXPECT_EQ(Text(u"Smith").SortCompare(u"smith", english, false), 1);
  EXPECT_EQ(Text(u"smith").SortCompare(u"Smith", english, false), -1);
  EXPECT_EQ(Text(u"smith").SortCompare(u"smith", english, false), 0);
  EXPECT_EQ(Text(u"smith").SortCompare(u"Smitt", english, false), -1);
  EXPECT_FALSE(Text(u"a") == Text(u"A"));
  // The operators know no language and go by unit values, where capitals come before small
  // letters.
  EXPECT_TRUE(Text(u"B") < Text(u"a"));
}

TEST(Text, KnowsWordsAtPositions) {
  // For each unit: "b" where a word begins, "w" inside one, "." elsewhere.
  struct Case {
    char16_t const* text;
    // The point in 3.14 and the apostrophe in "don't" are inside their words, but quotation marks
    // around a word are not. Words may touch: 東京タワー has a second b directly after the first word.
    char const* marks;
  } const cases[] = {
      {u"my cat, 3.14!", "bw.bww..bwww."},
      {u"don't 'tis'", "bwwww..bww."},
      {u"東京タワー", "bwbww"},
      {u"e\u0301a b", "bww.b"},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    Text const text(c.text);
    std::string marks;
    for (std::uint32_t i = 0; i < text.GetLength(); ++i) {
      bool const isBreak = text.IsWordBreak(i, Locale::kEnglish);
      // No position may be both a beginning and a break. One that is gives "?", which no expected
      // string contains.
      marks += text.IsWordBegin(i, Locale::kEnglish) ? (isBreak ? '?' : 'b') : isBreak ? '.' : 'w';
    }
    EXPECT_EQ(marks, c.marks);
    // The end of a text counts as a break, even directly behind a word.
    EXPECT_TRUE(text.IsWordBreak(text.GetLength(), Locale::kEnglish));
  }
}

}  // namespace
}  // namespace Velmar
