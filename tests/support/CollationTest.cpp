#include "support/Collation.h"

#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "NoMemory.h"
#include "Places.h"
#include "Sanitized.h"
#include "support/MemoryReserve.h"
#include "support/Text.h"
#include "support/Thread.h"
#include "support/Unicode.h"

using namespace Velmar;

namespace {

struct Key {
  std::string bytes;
  bool isWhole;
};

Key MakeKey(Locale::Type type, std::u16string_view text, int level = 0, unsigned char room = 253) {
  unsigned char bytes[256];
  std::fill(std::begin(bytes), std::end(bytes), 0xEE);
  unsigned char length = room;
  bool const isWhole = MakeCollationKey(type, text.data(), text.size(), bytes, length, level);
  EXPECT_LE(length, room);
  EXPECT_EQ(bytes[room], 0xEE) << "wrote beyond its room";
  return {{reinterpret_cast<char*>(bytes), length}, isWhole};
}

std::string PrintUnits(std::string const& key) {
  std::string text;
  for (std::size_t i = 0; i < key.size(); ++i) {
    if (i > 0 && i % 2 == 0) text += ' ';
    text += static_cast<char>(Unicode::NybbleToHex(static_cast<unsigned char>(key[i]) >> 4));
    text += static_cast<char>(Unicode::NybbleToHex(key[i] & 15));
  }
  return text;
}

unistring ReadText(std::string_view text) {
  unistring const raw = unistring::FromUTF8(text);
  unistring result;
  for (std::size_t i = 0; i < raw.size(); ++i) {
    if (raw[i] == u'\\') {
      result += static_cast<char16_t>(std::stoi(unistring(raw.substr(i + 2, 4)).ToUTF8(), nullptr, 16));
      i += 5;
    } else {
      result += raw[i];
    }
  }
  return result;
}

TEST(CollationTest, MakesTheKeysThatFilesHold) {
  std::ifstream file(std::string(kTestData) + "/collation_keys.txt");
  int rows = 0;
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    SCOPED_TRACE(line);
    std::size_t const first = line.find(" | ");
    std::size_t const second = line.find(" |", first + 3);
    ASSERT_NE(second, line.npos);
    auto const type = static_cast<Locale::Type>(std::stoi(line));
    unistring const text = ReadText(std::string_view(line).substr(first + 3, second - first - 3));
    std::string const expected = line.size() > second + 3 ? line.substr(second + 3) : "";
    EXPECT_EQ(PrintUnits(MakeKey(type, text).bytes), expected);
    ++rows;
  }
  EXPECT_GT(rows, 30);
}

TEST(CollationTest, SortsAsEachLanguageDoes) {
  struct {
    int language;
    std::vector<std::u16string> ascending;
  } const cases[] = {
      {21, {u"", u"-", u"1", u"10", u"2", u"a", u"ä", u"aa", u"åb", u"b", u"co-op", u"coop", u"z"}},
      {41, {u"a", u"z", u"å", u"ä", u"ö"}},         // Swedish
      {19, {u"a", u"z", u"æ", u"ø", u"å"}},         // Danish
      {39, {u"n", u"nz", u"ñ", u"o"}},              // Spanish
      {18, {u"c", u"cz", u"č", u"d", u"h", u"i"}},  // Czech
      {43, {u"h", u"ı", u"i", u"j"}},               // Turkish
      {36, {u"е", u"ё", u"ж", u"я"}},               // Russian
      {45, {u"北京", u"上海", u"中国"}},            // Chinese, by sound
      {31, {u"あい", u"カアド", u"カード", u"がか", u"きゃく", u"東京"}},
      {2, {u"A", u"B", u"a", u"ab", u"b", u"ä"}},
  };
  for (auto const& c : cases) {
    auto const type = static_cast<Locale::Type>(c.language);
    for (std::size_t i = 1; i < c.ascending.size(); ++i) {
      std::u16string const &a = c.ascending[i - 1], &b = c.ascending[i];
      SCOPED_TRACE(std::to_string(c.language) + ": " + unistring(a).ToUTF8() + " < " + unistring(b).ToUTF8());
      EXPECT_LT(MakeKey(type, a).bytes, MakeKey(type, b).bytes);
      EXPECT_EQ(CompareCollation(type, a, b), -1);
      EXPECT_EQ(CompareCollation(type, b, a), 1);
    }
  }
}

TEST(CollationTest, CutsBetweenUnits) {
  struct {
    char16_t const* text;
    int level;
    unsigned char room;
    char const* key;
    bool isWhole;
  } const cases[] = {
      {u"abc", 0, 6, "0E9B 0EA9 0EB4", true},
      {u"abc", 0, 5, "0E9B 0EA9", false},
      {u"abc", 0, 0, "", false},
      {u"", 0, 0, "", true},
      {u"ábć", 0, 12, "0E9B 0EA9 0EB4 0000 FF0D FD0D", true},
      {u"ábć", 0, 11, "0E9B 0EA9 0EB4 0000 FF0D", false},
      {u"ábć", 0, 9, "0E9B 0EA9 0EB4", false},
      {u"ábć", 1, 9, "0E9B 0EA9 0EB4", true},
      {u"a\u0301\u0301", 0, 2, "0E9B", false},
      {u"æ", 0, 2, "0E9B", false},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8() + " in " + std::to_string(c.room));
    Key const key = MakeKey(Locale::kEnglish, c.text, c.level, c.room);
    EXPECT_EQ(PrintUnits(key.bytes), c.key);
    EXPECT_EQ(key.isWhole, c.isWhole);
  }
  std::u16string const marks(100000, u'\u0301');
  EXPECT_FALSE(MakeKey(Locale::kEnglish, u"a" + marks).isWhole);
}

// What finds rely on, for any text at all: the order of keys is that of the uncut comparison, a key begins
// with the first level of whatever its text begins with, and no unit is 0 or reaches the end mark of ranges.
TEST(CollationTest, KeepsItsPromisesForAnyText) {
  std::mt19937 random(1);
  constexpr char16_t kUsual[] =
      u"abcåäöéßæ -1カがーゝｶﾞｰ漢字한글\u0301\u0308\u0327\u1112\u1161\u11AB\u200D\xD83D\xDE00กั้";
  auto const makeText = [&] {
    std::u16string text;
    for (auto left = random() % 12; left > 0; --left) {
      text += random() % 4 ? kUsual[random() % (std::size(kUsual) - 1)] : static_cast<char16_t>(random());
    }
    return text;
  };
  for (int type : {2, 4, 21, 31, 41, 45, 49, 76}) {
    auto const language = static_cast<Locale::Type>(type);
    for (int i = 0; i < 3000; ++i) {
      std::u16string const text = makeText();
      std::u16string other = random() % 2 ? makeText() : text;
      if (!other.empty()) other[random() % other.size()] = kUsual[random() % (std::size(kUsual) - 1)];
      SCOPED_TRACE(std::to_string(type) + ": " + unistring(text).ToUTF8() + " | " +
                   unistring(other).ToUTF8());

      std::string const key = MakeKey(language, text).bytes;
      int const order = key.compare(MakeKey(language, other).bytes);
      ASSERT_EQ(CompareCollation(language, text, other), (order > 0) - (order < 0));

      std::string const first = MakeKey(language, text, 1).bytes;
      ASSERT_EQ(MakeKey(language, text + u"bc").bytes.compare(0, first.size(), first), 0);
      for (std::size_t at = 0; at < first.size(); at += 2) {
        int const unit =
            static_cast<unsigned char>(first[at]) << 8 | static_cast<unsigned char>(first[at + 1]);
        ASSERT_TRUE(unit > 0 && unit < 0xFFFE) << unit;
      }
    }
  }
}

#ifndef VELMAR_SANITIZED
// The first text of a language may come in such a moment, and who compares it has nobody to tell.
TEST(CollationTest, BeginsALanguageWithoutMemory) {
  Thread::InitializeSupport();
  MemoryReserve::Install();
  International const& japanese = Locale::FixedInternationals(Locale::kJapanese);
  Text kana(u"ガ");
  int order = 0;
  {
    NoMemory const none;
    EXPECT_THROW(kana.RelaxText(japanese), std::bad_alloc);
    order = CompareCollation(Locale::kSwedish, u"ö", u"z");
  }
  MemoryReserve::Remove();
  Thread::ShutdownSupport();
  EXPECT_EQ(order, 1);
  kana.RelaxText(japanese);
  EXPECT_EQ(kana, u"か");
}
#endif

}  // namespace
