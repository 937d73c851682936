#include "HBKey.h"

#include <gtest/gtest.h>

#include "Hex.h"

namespace Velmar {
namespace {

HBKey<255> Key(std::string_view hex) {
  return HBKey<255>(reinterpret_cast<unsigned char const*>(Bytes(hex).data()));
}
std::string HexOf(HBAbstractKey const& key) { return Hex(key.GetKeyString(), key.Length() + 1); }

TEST(HBKey, SortsBySubKeysNotByEncodedBytes) {
  // Ascending. 00 01 and 00 FF are the begin and the end of a list.
  char const* const ordered[] = {
      "00",
      "02 00 01",           // the begin of the root's list
      "02 01 00",           // 00
      "02 01 01",           // 01
      "04 01 01 00 01",     // the begin of 01's list
      "04 01 01 01 00",     // 01.00
      "04 01 01 01 02",     // 01.02
      "05 01 01 02 02 03",  // 01.0203
      "04 01 01 00 FF",     // the end of 01's list
      "03 02 01 00",        // 0100
      "03 02 01 03",        // 0103
      "02 01 02",           // 02
      "02 01 FF",           // FF
      "02 00 FF",
  };
  for (std::size_t i = 0; i < std::size(ordered); ++i) {
    for (std::size_t j = 0; j < std::size(ordered); ++j) {
      SCOPED_TRACE(std::string(ordered[i]) + " with " + ordered[j]);
      int const order = Key(ordered[i]).Compare(Key(ordered[j]));
      EXPECT_EQ(order < 0, i < j);
      EXPECT_EQ(order == 0, i == j);
      EXPECT_EQ(Key(ordered[i]) == Key(ordered[j]), i == j);
    }
  }
}

TEST(HBKey, SerialNumbersKeepTheirOrderAsBytes) {
  struct {
    std::uint64_t number;
    char const* key;
  } const cases[] = {
      {0, "02 01 00"},
      {1, "02 01 01"},
      {127, "02 01 7F"},
      {128, "03 02 80 00"},
      {300, "03 02 80 AC"},
      {16'511, "03 02 BF FF"},
      {16'512, "04 03 C0 00 00"},
      {1'000'000, "04 03 CF 01 C0"},
      {2'113'663, "04 03 DF FF FF"},
      {2'113'664, "05 04 E0 00 00 00"},
      {270'549'120, "06 05 F0 00 00 00 00"},
      {4'294'967'296, "06 05 F0 EF DF BF 80"},
      {72'624'976'668'147'839, "09 08 FE FF FF FF FF FF FF FF"},
      {72'624'976'668'147'840, "0A 09 FF 00 00 00 00 00 00 00 00"},
      {~0ull, "0A 09 FF FE FD FB F7 EF DF BF 7F"},
  };
  HBKey<10> previous(KNull);
  for (auto const& c : cases) {
    SCOPED_TRACE(c.number);
    HBKey<10> key(KNull);
    key.SetSerialKeyValue(c.number);
    EXPECT_EQ(HexOf(key), c.key);
    EXPECT_EQ(key.GetSerialKeyValue(), c.number);
    EXPECT_LT(previous.Compare(key), 0);
    EXPECT_EQ(key.IsValidSerialKey(), key.Length() <= 9);
    previous = key;
  }
}

TEST(HBKey, SerialNumbersCountAcrossLengths) {
  for (std::uint64_t const edge : {128ull, 16'512ull, 2'113'664ull, 270'549'120ull}) {
    HBSerialKey<7> key(edge - 1);
    key.IncrementSerialKey(1);
    EXPECT_EQ(key, HBSerialKey<7>(edge));
    key.DecrementSerialKey(1);
    EXPECT_EQ(key, HBSerialKey<7>(edge - 1));
  }
  HBKey<2> empty(KNull);
  empty.IncrementSerialKey(1);
  EXPECT_EQ(HexOf(empty), "02 01 01");
  empty.Clear();
  empty.DecrementSerialKey(1);
  EXPECT_EQ(HexOf(empty), "02 01 00");
}

TEST(HBKey, CutsASerialNumberOutOfALongerSubKey) {
  HBSerialKey<5> number;
  HBAbstractKey::TruncateSerialKey(Key("05 04 80 AC 41 42"), number);
  EXPECT_EQ(HexOf(number), "03 02 80 AC");
  HBAbstractKey::TruncateSerialKey(Key("02 01 80"), number);  // promises more than there is
  EXPECT_EQ(HexOf(number), "02 01 80");
  EXPECT_FALSE(number.IsValidSerialKey());
  EXPECT_FALSE(Key("04 01 05 01 06").IsValidSerialKey());
}

TEST(HBKey, TakesKeysApart) {
  HBKey<255> key = Key("07 01 41 02 42 43 00 01");
  EXPECT_EQ(key.SubKeyCount(), 3);
  HBKey<255> part;
  struct {
    int i;
    char const* expected;
  } const cases[] = {{0, "00"}, {1, "02 01 41"}, {2, "03 02 42 43"}, {3, "02 00 01"}, {4, "00"}};
  for (auto const& c : cases) {
    key.Extract(part, c.i);
    EXPECT_EQ(HexOf(part), c.expected) << c.i;
  }
  key.ExtractLast(part);
  EXPECT_EQ(HexOf(part), "02 00 01");
  key.TruncateLast();
  EXPECT_EQ(HexOf(key), "05 01 41 02 42 43");
  EXPECT_TRUE(key.Contains(Key("02 01 41")));
  EXPECT_TRUE(key.Contains(KNull));
  EXPECT_FALSE(key.Contains(Key("03 02 41 02")));
  EXPECT_FALSE(Key("02 01 41").Contains(key));
  EXPECT_TRUE(key.SubKeyEqual(Key("03 02 42 43"), 9));
  EXPECT_TRUE(Key("04 03 41 42 43").SubContains(Key("03 02 42 43")));
  EXPECT_FALSE(Key("04 03 41 42 43").SubContains(Key("03 02 41 43")));
}

TEST(HBKey, BuildsKeys) {
  HBKey<255> key(KNull);
  key.Append(reinterpret_cast<unsigned char const*>("AB"), 2);
  key += HBKey<2>(0x43);
  EXPECT_EQ(HexOf(key), "05 02 41 42 01 43");
  key.Prepend(HBKey<2>(0x40));
  EXPECT_EQ(HexOf(key), "07 01 40 02 41 42 01 43");
  key.ConjoinData(reinterpret_cast<unsigned char const*>("\2XY"));
  EXPECT_EQ(HexOf(key), "09 01 40 02 41 42 03 43 58 59");
  key.CombineSubKeys();
  EXPECT_EQ(HexOf(key), "09 08 40 02 41 42 03 43 58 59");
  key.Concat(key, HBKey<2>(1), HBKey<2>(2));
  EXPECT_EQ(key.SubKeyCount(), 3);

  EXPECT_EQ(HexOf(HBSerialKey<3>(~std::uint64_t{0})), "03 02 BF FF");

  // Inverted keys sort the other way, the longer one first.
  HBKey<255> shorter = Key("02 01 41"), longer = Key("03 02 41 42");
  shorter.Invert();
  longer.Invert();
  EXPECT_EQ(HexOf(shorter), "04 03 BE FF FF");
  EXPECT_LT(longer.Compare(shorter), 0);

  HBKey<255> raw = Key("03 02 FF FF");
  raw.IncrementRawKey();
  EXPECT_EQ(HexOf(raw), "04 03 01 00 00");

  HBKey<255> between;
  EXPECT_FALSE(between.Interpolate(Key("03 02 41 10"), Key("03 02 41 20")));
  EXPECT_EQ(HexOf(between), "03 02 41 18");
  EXPECT_TRUE(between.Interpolate(Key("02 01 41"), Key("02 01 41")));
}

// Other machines and damaged files have keys of any length.
TEST(HBKey, WritesNotBehindItsRoom) {
  unsigned char const bytes[] = {'A', 'B', 'C', 'D', 'E', 'F', 'G', 'H', 'I'};
  HBKey<255> const longest(std::string(254, 'x').data(), 254);
  struct {
    char const* what;
    void (*change)(HBAbstractKey& key, HBAbstractKey const& other, unsigned char const* bytes);
    char const* expected;
  } const cases[] = {
      {"assigned", [](auto& key, auto& other, auto*) { key = other; }, "00"},
      {"one sub-key", [](auto& key, auto&, auto* bytes) { key.Set(bytes, 5); }, "00"},
      {"as long as can be", [](auto& key, auto&, auto* bytes) { key.Set(bytes, 4); }, "05 04 41 42 43 44"},
      {"a part", [](auto& key, auto& other, auto*) { HBKey<255>(other).Extract(key, 1); }, "00"},
      {"a number", [](auto& key, auto&, auto*) { key.SetSerialKeyValue(~0ull); }, "00"},
      // A path that is cut would lead to a node above the one that was meant, and what follows below that.
      {"a path", [](auto& key, auto& other, auto*) { key.Concat(KItems, other); }, "02 00 00"},
      {"bytes", [](auto& key, auto&, auto* bytes) { key.Append(bytes, 3); }, "02 00 00"},
      {"more behind", [](auto& key, auto& other, auto*) { key.Concat(KItems, other, KItems); },
       "04 00 00 01 05"},
      {"in front", [](auto& key, auto& other, auto*) { key.Prepend(other); }, "02 00 00"},
      {"a longer sub-key", [](auto& key, auto& other, auto*) { key.ConjoinData(other.GetKeyString() + 1); },
       "02 01 41"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.what);
    struct {
      HBKey<5> key{0x41};
      unsigned char behind[256] = {};
    } place;
    c.change(place.key, longest, bytes);
    EXPECT_EQ(HexOf(place.key), c.expected);
    EXPECT_TRUE(
        std::all_of(std::begin(place.behind), std::end(place.behind), [](auto byte) { return byte == 0; }));
  }
}

TEST(HBKey, AcceptsOnlySoundKeysFromOutside) {
  struct {
    char const* key;
    bool valid;
  } const cases[] = {
      {"00", true}, {"02 00 41", true}, {"01 00", false}, {"03 01 41 01", false}, {"02 05 41", false}};
  for (auto const& c : cases) {
    SCOPED_TRACE(c.key);
    HBKey<255> const key = Key(c.key);
    HBKey<255> copy;
    EXPECT_EQ(copy.CopyValid(key, 255), c.valid);
    EXPECT_EQ(copy, c.valid ? key : HBKey<255>(KBegin));
  }
  HBKey<4> small;
  EXPECT_FALSE(small.CopyValid(Key("05 04 41 42 43 44"), HBKey<4>::GetByteCount()));
}

TEST(HBKey, Hashes) {
  EXPECT_EQ(KNull.Hash(), 0u);
  EXPECT_EQ(Key("03 02 01 02").Hash(), 8u);
  HBKey<255> const key = Key("05 01 41 02 42 43");
  EXPECT_EQ(key.SubKeyHash(2), Key("03 02 42 43").Hash());
  EXPECT_EQ(key.SubKeyHash(7), key.SubKeyHash(2));
}

// Damaged files and other machines send sub-keys that say that they are longer than the key.
TEST(HBKey, EndsWithItsLastByte) {
  auto const make = [](std::initializer_list<int> bytes, int behind) {
    HBKey<255> key(KNull);
    std::memset(key.GetKeyString(), behind, 256);
    std::copy(bytes.begin(), bytes.end(), key.GetKeyString());
    return key;
  };
  for (std::initializer_list<int> const bytes :
       {std::initializer_list<int>{3, 200, 1, 2}, {4, 1, 7, 90, 1}, {3, 1, 7, 0}}) {
    HBKey<255> const key = make(bytes, 5), same = make(bytes, 0xFF);
    EXPECT_FALSE(key.IsValid());
    EXPECT_EQ(key.Compare(same), 0);
    EXPECT_TRUE(key.Contains(same));
    EXPECT_TRUE(key.SubKeyEqual(same, 1));
    EXPECT_EQ(key.SubKeyHash(2), same.SubKeyHash(2));
    EXPECT_EQ(key.KeyToText(), same.KeyToText());
  }
}

TEST(HBKey, TextForm) {
  EXPECT_EQ(Key("06 01 01 03 20 03 00").KeyToText(), u"01.200300");
  EXPECT_EQ(KNull.KeyToText(), u"");
  struct {
    std::u16string text;
    int capacity;
    char const* key;
  } const cases[] = {
      {u"0a.B", 256, "04 01 0A 01 0B"},
      {u"1.2.", 256, "04 01 01 01 02"},
      {u"F00\uE00001", 256, "05 02 0F 00 01 01"},
      {u"", 256, "00"},
      {u"01020304", 6, "05 04 01 02 03 04"},
      {u"0102030405", 6, nullptr},
      {u"1..2", 256, nullptr},
      {u".1", 256, nullptr},
      {u"xy", 256, nullptr},
      {std::u16string(441, u'1'), 256, nullptr},
      {std::u16string(440, u'1') + u"." + std::u16string(70, u'1'), 300, nullptr},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    HBKey<255> key;
    ASSERT_EQ(key.TextToKey(c.text, c.capacity), c.key != nullptr);
    if (c.key) {
      EXPECT_EQ(HexOf(key), c.key);
    }
  }
  HBKey<255> longest;
  ASSERT_TRUE(longest.TextToKey(std::u16string(440, u'f'), 256));
  EXPECT_EQ(longest.Length(), 221u);
}

TEST(HBKey, TextsSortAsTheirLanguageHasIt) {
  HBKey<127> a, b, empty;
  a.SetTextKeyValue(u"apple", Locale::Type(), 128);
  b.SetTextKeyValue(u"Banana", Locale::Type(), 128);
  empty.SetTextKeyValue(u"", Locale::Type(), 128);
  EXPECT_LT(a.Compare(b), 0);
  EXPECT_TRUE(a.IsValid());
  EXPECT_EQ(empty, KBegin);
}

TEST(HBKey, FixedWidthNumbers) {
  HBInt16Key shortKey(0xFFFF);
  EXPECT_EQ(HexOf(shortKey), "03 02 FF FF");
  shortKey.Increment(2);
  EXPECT_EQ(shortKey.GetValue(), 1);
  HBInt32Key longKey(0x01020304);
  EXPECT_EQ(HexOf(longKey), "05 04 01 02 03 04");
  longKey.Decrement(5);
  EXPECT_EQ(longKey.GetValue(), 0x010202FFu);
}

}  // namespace
}  // namespace Velmar
