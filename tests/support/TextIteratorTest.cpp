/*
 * Checks how a TextIterator steps through the values of a text, which returns separate, and
 * through the words inside them. The first test walks the values both ways, the second gathers
 * words in nested loops and compares them with lookups by index from either end, and the third
 * steps on from a word that a lookup found.
 */
#include "support/TextIterator.h"

#include <gtest/gtest.h>

namespace Velmar {
namespace {

// The brackets show empty parts: "a" alone gives [a], "a" and an empty value give [a][].
unistring Join(std::vector<unistring> const& parts) {
  unistring out;
  for (unistring const& part : parts) out += u"[" + part + u"]";
  return out;
}

TEST(TextIterator, ValuesForwardsAndBackwards) {
  struct Case {
    char16_t const* text;
    // A return ends a value rather than opening another: one "a" with a return is one value, and
    // only a second return adds an empty one. A line feed stays inside its value.
    std::vector<unistring> values;
  } const cases[] = {
      {u"", {}},
      {u"a", {u"a"}},
      {u"a\r", {u"a"}},
      {u"\r", {u""}},
      {u"a\r\r", {u"a", u""}},
      {u"one\r\rthree", {u"one", u"", u"three"}},
      {u"\ra\nb", {u"", u"a\nb"}},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    TextIterator iterator(c.text, Locale::kEnglish);
    std::vector<unistring> forwards;
    while (iterator.GetNextValue()) forwards.push_back(iterator.GetValue());
    EXPECT_EQ(Join(forwards), Join(c.values));

    std::vector<unistring> backwards;
    iterator.GetEnd();
    EXPECT_FALSE(iterator.GetNextValue());
    // Repeated, so that the walk back starts at the end whatever the failed step did.
    iterator.GetEnd();
    while (iterator.GetPrevValue()) backwards.insert(backwards.begin(), iterator.GetValue());
    EXPECT_EQ(Join(backwards), Join(c.values));

    // From the first value on forwards again.
    if (c.values.size() > 1) {
      // The failed step back leaves the iterator on the first value, so the next one is values[1].
      EXPECT_TRUE(iterator.GetNextValue());
      EXPECT_EQ(iterator.GetValue(), c.values[1]);
    }
  }
}

TEST(TextIterator, WordsOfTheText) {
  struct Case {
    char16_t const* text;
    std::vector<unistring> words;
  } const cases[] = {
      {u" - \r", {}},
      {u"don't pay 3.14, e-mail", {u"don't", u"pay", u"3.14", u"e", u"mail"}},
      {u"first line\r\rnext", {u"first", u"line", u"next"}},
      {u"東京タワーへ行く", {u"東京", u"タワー", u"へ", u"行", u"く"}},
      {u" ,a", {u"a"}},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    unistring const text = c.text;
    TextIterator iterator(text, Locale::kEnglish);
    // Units alone are not enough: " - " holds no word and gives false.
    EXPECT_EQ(iterator.HasNonEmptyValues(), !c.words.empty());
    std::vector<unistring> words;
    while (iterator.GetNextValue()) {
      while (iterator.GetNextWord()) words.push_back(iterator.GetWord());
    }
    EXPECT_EQ(Join(words), Join(c.words));

    std::uint32_t start = 77;
    std::uint32_t end = 77;
    std::uint32_t const count = static_cast<std::uint32_t>(c.words.size());
    for (std::uint32_t i = 0; i < count; ++i) {
      EXPECT_TRUE(iterator.FindWord(i, start, end));
      EXPECT_EQ(text.substr(start, end - start), c.words[i]);
      // Counted from 0 at the last word: with five words, i = 1 asks for 3 from the end.
      EXPECT_TRUE(iterator.FindWordFromEnd(count - 1 - i, start, end));
      EXPECT_EQ(text.substr(start, end - start), c.words[i]);
    }
    EXPECT_FALSE(iterator.FindWord(count, start, end));
    if (count == 0) {
      EXPECT_EQ(start, 77u);
      EXPECT_FALSE(iterator.FindWordFromEnd(0, start, end));
      continue;
    }
    EXPECT_EQ(text.substr(start, end - start), c.words.back());
    // A failed lookup still sets the range to the last word it reached, here the first of the
    // text.
    EXPECT_FALSE(iterator.FindWordFromEnd(~0u, start, end));
    EXPECT_EQ(text.substr(start, end - start), c.words.front());
  }
}

TEST(TextIterator, GoesOnFromAWordThatWasFound) {
  TextIterator iterator(u"a b\rc d", Locale::kEnglish);
  std::uint32_t start = 0;
  std::uint32_t end = 0;
  // Indexes run on across values, so 2 is "c", and the iterator now stands on it.
  ASSERT_TRUE(iterator.FindWord(2, start, end));
  EXPECT_EQ(iterator.GetValue(), u"c d");
  EXPECT_TRUE(iterator.GetNextWord());
  EXPECT_EQ(iterator.GetWord(), u"d");
  EXPECT_FALSE(iterator.GetNextWord());
  EXPECT_FALSE(iterator.GetNextValue());
}

}  // namespace
}  // namespace Velmar
