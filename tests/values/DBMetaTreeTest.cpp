/*
 * Checks the keys that DBMetaTree, DBFixPtKey and DBDateTimeKey make from values: against literal
 * bytes, against the order that DBData::Compare gives, and by reading number and date keys back.
 * Text goes through MakeKey, which places a TextIterator before the key is made, and Show turns a
 * key into hex for comparison. The random values come from one generator with a fixed seed that
 * the cases use in turn, so adding or moving a case changes the values of those after it.
 */
#include "DBMetaTree.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "../storage/Hex.h"
#include "DBData.h"
#include "support/TextIterator.h"

namespace Velmar {
namespace {

struct Made {
  HBKey<255> key;
  // What MakeSortIndexKey returned: false if text was cut to fit, or if a timestamp lacks its date
  // or its time.
  bool isWhole;
};

Made MakeKey(std::u16string_view text, DBDataType type, bool descending = false,
             Locale::Type language = Locale::kExact, DBMetaTree::MakeKeyType part = DBMetaTree::kIndexValue,
             int level = 0) {
  Made made;
  TextIterator iterator(text, Locale(language));
  // Moves to the first value and then to its first word, so that kIndexWord has a word to cover.
  // Empty text has no value to move to; its key is expected to hold the single byte 01.
  if (iterator.GetNextValue()) iterator.GetNextWord();
  made.isWhole = DBMetaTree::MakeSortIndexKey(made.key, iterator, type, language, part, descending, level);
  return made;
}

// Length() leaves out the leading length byte, hence one more; an empty key shows as "00".
std::string Show(HBAbstractKey const& key) { return Hex(key.GetKeyString(), key.Length() + 1); }

// The first byte counts all that follow, the second those of the entry. Empty input gives 01, and
// input that does not fit the type FE FF. A number starts with 80 and its count of digits before
// the point, then has half a byte per digit, one higher than the digit, so that 0 can mark the
// end: 12 is 80 02 23, and 1.50 is 80 01 26 without its last zero. Negative numbers have all these
// bits flipped.
TEST(DBMetaTreeTest, MakesTheKeysThatFilesHold) {
  struct {
    // Date and time types take three bytes for the day, then the seconds of the day in number
    // form: 0:01:00.5 ends in 80 02 71 60, which is 60.5.
    DBDataType type;
    char16_t const* text;
    bool isWhole;
    // Descending keys have their bits flipped. The FF bytes added at the end let a text that
    // begins a longer one sort after it. Null means that this direction is not checked.
    char const *ascending, *descending;
  } const cases[] = {
      {kDataText, u"", true, "02 01 01", "04 03 FE FF FF"},
      {kDataText, u"ab", true, "06 05 01 00 62 00 63", "0A 09 FE FF 9D FF 9C FF FF FF FF"},
      {kDataNumber, u"", true, "02 01 01", "04 03 FE FF FF"},
      {kDataNumber, u"apples", true, "03 02 FE FF", "05 04 01 00 FF FF"},
      {kDataNumber, u"0", true, "03 02 80 00", "03 02 80 00"},
      {kDataNumber, u"5", true, "04 03 80 01 60", "04 03 7F FE 9F"},
      {kDataNumber, u"12", true, "04 03 80 02 23", "05 04 7F FD DC FF"},
      {kDataNumber, u"0.05", true, "04 03 80 00 16", "05 04 7F FF E9 FF"},
      {kDataNumber, u"1.50", true, "04 03 80 01 26", "05 04 7F FE D9 FF"},
      {kDataNumber, u"-5", true, "04 03 7F FE 9F", "04 03 80 01 60"},
      {kDataNumber, u"-12", true, "05 04 7F FD DC FF", "04 03 80 02 23"},
      {kDataNumber, u"-0.5", true, "04 03 7F FF 9F", "04 03 80 00 60"},
      {kDataNumber, u"1000000000000000000", true, "0D 0C 80 13 21 11 11 11 11 11 11 11 11 10", nullptr},
      {kDataDate, u"2024-05-07", true, "06 05 9F A1 47 80 00", "06 05 60 5E B8 80 00"},
      {kDataDate, u"9999-12-31", true, "06 05 FD FF 1F 80 00", "06 05 02 00 E0 80 00"},
      {kDataDate, u"10:30", true, "03 02 FE FF", "05 04 01 00 FF FF"},
      {kDataDate, u"", true, "02 01 01", nullptr},
      {kDataTime, u"0:00", true, "06 05 80 00 00 80 00", nullptr},
      {kDataTime, u"0:01:00.5", true, "08 07 80 00 00 80 02 71 60", nullptr},
      {kDataTime, u"2024-05-07", true, "03 02 FE FF", nullptr},
      {kDataTimeStamp, u"2024-05-07 0:00:05", true, "07 06 9F A1 47 80 01 60", nullptr},
      {kDataTimeStamp, u"2024-05-07", false, "06 05 9F A1 47 80 00", nullptr},
      {kDataTimeStamp, u"0:00:05", false, "07 06 80 04 41 80 01 60", nullptr},
      {kDataTimeStamp, u"apples", true, "03 02 FE FF", nullptr},
      {kDataContainer, u"a", true, "03 02 FE FF", nullptr},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    Made const made = MakeKey(c.text, c.type);
    EXPECT_EQ(Show(made.key), c.ascending);
    EXPECT_EQ(made.isWhole, c.isWhole);
    if (c.descending) {
      EXPECT_EQ(Show(MakeKey(c.text, c.type, true).key), c.descending);
    }
  }
}

TEST(DBMetaTreeTest, CoversThePartThatWasAskedFor) {
  struct {
    // A key of the long text for part has to equal the key of text alone for whole.
    DBMetaTree::MakeKeyType part, whole;
    char16_t const* text;
    // Limit in bytes including the length byte, so Length() may reach one less: 200 to 202 for a
    // limit of 203.
    std::uint32_t most;
  } const cases[] = {
      {DBMetaTree::kSortText, DBMetaTree::kSortText, u"two words\rof two", 203},
      {DBMetaTree::kSortValue, DBMetaTree::kSortValue, u" two words", 203},
      {DBMetaTree::kIndexValue, DBMetaTree::kSortValue, u" two words", 221},
      {DBMetaTree::kIndexWord, DBMetaTree::kSortValue, u"two", 221},
  };
  for (auto const& c : cases) {
    EXPECT_EQ(MakeKey(u" two words\rof two", kDataText, false, Locale::kEnglish, c.part).key,
              MakeKey(c.text, kDataText, false, Locale::kEnglish, c.whole).key)
        << c.part;
    Made const cut = MakeKey(unistring(500, u'x'), kDataText, false, Locale::kEnglish, c.part);
    EXPECT_FALSE(cut.isWhole);
    EXPECT_LE(cut.key.Length(), c.most - 1);
    EXPECT_GT(cut.key.Length(), c.most - 4);
  }
}

// Values that differ little, so that their order depends on every part of a key.
std::vector<unistring> MakeValues(DBDataType type, std::mt19937& random) {
  static constexpr std::u16string_view kLetters = u"aAäbcçzZøß 1.-漢カか가";
  std::vector<unistring> values;
  auto const below = [&](int limit) { return static_cast<int>(random() % limit); };
  for (int i = 0; i < 300; ++i) {
    unistring text;
    switch (type) {
      // One to five characters without a carriage return, so each text is a single value.
      case kDataText:
        for (int length = 1 + below(5); length > 0; --length) text += kLetters[random() % kLetters.size()];
        break;
      case kDataNumber:
        // Digits are 0, 4 or 8, with up to 23 on either side of a fixed 0. Leading and trailing
        // zeros and "-0" occur, so different spellings of one number have to give the same key.
        if (below(2)) text += u'-';
        for (int length = below(24); length > 0; --length) text += static_cast<char16_t>(u'0' + below(3) * 4);
        text += u'0';
        if (below(2)) text += u'.';
        for (int length = below(24); length > 0; --length) text += static_cast<char16_t>(u'0' + below(3) * 4);
        break;
      default: {
        // Days stop at 28, which every month has.
        DateTime const value(1 + below(3999), 1 + below(12), 1 + below(28), below(24), below(60), below(60),
                             below(3) * 500);
        text = value.AsUnistring(Locale::kExact);
        // Relies on a date of ten characters and one separator before the time.
        if (type == kDataDate) text = text.substr(0, 10);
        if (type == kDataTime) text = text.substr(11);
      }
    }
    values.push_back(text);
  }
  return values;
}

TEST(DBMetaTreeTest, KeysSortAsTheirValues) {
  std::mt19937 random(7);
  struct {
    DBDataType type;
    Locale::Type language;
  } const cases[] = {
      {kDataText, Locale::kEnglish},  {kDataText, Locale::kGerman},  {kDataText, Locale::kSwedish},
      {kDataText, Locale::kJapanese}, {kDataText, Locale::kKorean},  {kDataText, Locale::kExact},
      {kDataText, Locale::kGeneral},  {kDataText, Locale::kTurkish}, {kDataNumber, Locale::kExact},
      {kDataDate, Locale::kExact},    {kDataTime, Locale::kExact},   {kDataTimeStamp, Locale::kExact},
  };
  for (auto const& c : cases) {
    std::vector<unistring> const values = MakeValues(c.type, random);
    for (std::size_t i = 1; i < values.size(); ++i) {
      DBData a, b;
      ASSERT_EQ(a.SetAsText(values[i - 1], c.language, c.type), 0);
      ASSERT_EQ(b.SetAsText(values[i], c.language, c.type), 0);
      // Has to be exactly -1, 0 or 1, since it is compared with a sign below. Equal values must
      // give equal keys.
      int const order = DBData::Compare(a, b, c.type);
      auto const keyOrder = [&](bool descending) {
        int const compared = MakeKey(values[i - 1], c.type, descending, c.language)
                                 .key.Compare(MakeKey(values[i], c.type, descending, c.language).key);
        // Reduces the result to its sign, as only the direction matters.
        return (compared > 0) - (compared < 0);
      };
      ASSERT_EQ(keyOrder(false), order)
          << c.language << ": " << values[i - 1].ToUTF8() << " and " << values[i].ToUTF8();
      ASSERT_EQ(keyOrder(true), -order)
          << c.language << ", descending: " << values[i - 1].ToUTF8() << " and " << values[i].ToUTF8();
    }
  }
}

TEST(DBMetaTreeTest, NumberKeysGiveTheirNumberBack) {
  for (char16_t const* const text : {u"0", u"5", u"-12", u"0.05", u"-1234567890123456789.000000001", u"1e150",
                                     u"9999999999", u"1e200", u"-2e250"}) {
    for (bool const descending : {false, true}) {
      FixPt const number(std::u16string_view(text), Locale::kExact);
      FixPt read;
      ASSERT_EQ(DBFixPtKey(number, descending).Get(read), FixPt::kNumber);
      // The descending key of a number is the ascending key of its negative: 5 descending and -5
      // ascending are both 7F FE 9F. Get cannot tell them apart and returns the negated number.
      EXPECT_EQ(read, descending ? -number : number) << unistring(text).ToUTF8();
    }
  }
  for (long long const number :
       {0LL, 7LL, -1000000000LL, 1234567890123456789LL, std::numeric_limits<long long>::min()}) {
    // Whole numbers take their own constructor, which must give the same bytes. The smallest long
    // long is included because its positive counterpart does not fit the type.
    EXPECT_EQ(DBFixPtKey(number, false), DBFixPtKey(FixPt(number, 30), false)) << number;
  }
  // At most 200 digits.
  FixPt const first(std::u16string(200, u'7') + std::u16string(100, u'1'), Locale::kExact);
  FixPt const second(std::u16string(200, u'7') + std::u16string(100, u'2'), Locale::kExact);
  EXPECT_EQ(DBFixPtKey(first, true), DBFixPtKey(second, true));
  // One length byte, two for sign and digit count, 100 for 200 digits, and a closing FF.
  EXPECT_EQ(DBFixPtKey(first, true).Length(), 104u);

  // But all of them count.
  auto const keyOf = [](char16_t const* text) {
    return DBFixPtKey(FixPt(std::u16string_view(text), Locale::kExact), false);
  };
  // Both have more than 200 digits, so the count before the point must stay 221 and 251; capped at
  // 200, the leading digits would decide and reverse the order.
  EXPECT_TRUE(keyOf(u"2e220") < keyOf(u"1e250"));
  EXPECT_TRUE(keyOf(u"-1e250") < keyOf(u"-2e220"));

  struct {
    // The bad keys are, in turn: no entry, an entry without bytes, a missing digit count, two
    // digits where three are announced, a half byte too high for a digit, and a second entry after
    // a valid zero.
    char const* key;
    FixPt::ParsingResults results;
  } const cases[] = {
      {"02 01 01", FixPt::kNothing},
      {"03 02 FE FF", FixPt::kNoNumber},
      {"00", FixPt::kNoNumber},
      {"01 00", FixPt::kNoNumber},
      {"02 01 80", FixPt::kNoNumber},
      {"04 03 80 03 23", FixPt::kNoNumber},
      {"04 03 80 02 FF", FixPt::kNoNumber},
      {"06 02 80 00 02 80 00", FixPt::kNoNumber},
  };
  for (auto const& c : cases) {
    // Starts at one, so that the zero below proves that Get resets the number when it fails.
    FixPt number(1);
    std::string const bytes = Bytes(c.key);
    EXPECT_EQ(DBFixPtKey::Get(HBKey<255>(reinterpret_cast<unsigned char const*>(bytes.data())), number),
              c.results)
        << c.key;
    EXPECT_TRUE(number.IsZero());
  }
}

TEST(DBMetaTreeTest, DateKeysGiveTheirPointInTimeBack) {
  for (char16_t const* const text :
       {u"2024-05-07", u"13:04:05.25", u"2024-05-07 13:04:05", u"4000-12-31 23:59:59.999999"}) {
    DateTime const value(text, Locale::kExact);
    DateTime read;
    EXPECT_EQ(DBDateTimeKey(value, false).Get(read), DateTime::kAsTyped);
    // Compares microseconds, so the six decimals of the last text must survive.
    EXPECT_EQ(read.GetMicroSecsSinceYearOne(), value.GetMicroSecsSinceYearOne()) << unistring(text).ToUTF8();
  }
  DateTime read;
  EXPECT_EQ(DBDateTimeKey::Get(DBMetaTree::KNullEntry, read), DateTime::kNothing);
  EXPECT_EQ(DBDateTimeKey::Get(DBMetaTree::KInvalidEntry, read), DateTime::kUnreadable);
  EXPECT_TRUE(read.IsEmpty());
}

// A fragment drops the leading 01, zero bytes at either end, and everything from a zero unit on,
// such as FF 0D in the second case. Units are two bytes: in the third case the inner 00 00 belongs
// to 0E00 and 009B and has to stay.
TEST(DBMetaTreeTest, AFragmentBeginsTheKeysOfLongerTexts) {
  struct {
    char const *key, *fragment;
  } const cases[] = {
      {"06 05 01 00 00 41 00", "02 01 41"},
      {"08 07 01 0E 9B 00 00 FF 0D", "03 02 0E 9B"},
      {"08 07 01 0E 00 00 9B 00 00", "05 04 0E 00 00 9B"},
      {"00", "00"},
  };
  for (auto const& c : cases) {
    std::string const bytes = Bytes(c.key);
    HBKey<255> key(reinterpret_cast<unsigned char const*>(bytes.data()));
    DBMetaTree::ConvertToIndexKeyFragment(key);
    EXPECT_EQ(Show(key), c.fragment);
  }
  for (Locale::Type const language : {Locale::kEnglish, Locale::kJapanese}) {
    // Differs from "meter" in case and accent, neither of which may remain in the fragment.
    HBKey<255> fragment = MakeKey(u"Mé", kDataText, false, language).key;
    DBMetaTree::ConvertToIndexKeyFragment(fragment);
    HBKey<255> const longer = MakeKey(u"meter", kDataText, false, language).key;
    // Skips two length bytes in both keys, and also the 01 that only the full key still has.
    EXPECT_EQ(Hex(longer.GetKeyString() + 3, fragment[1]), Hex(fragment.GetKeyString() + 2, fragment[1]));
  }
}

}  // namespace
}  // namespace Velmar
