#include "support/Collation.h"

#include <unicode/uclean.h>
#include <unicode/unorm2.h>
#include <unicode/uset.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>
#include <mutex>
#include <vector>

#include "support/FrozenTables.h"
#include "support/MemoryReserve.h"
#include "support/Unicode.h"

namespace Velmar {

// A sort key, in files and never to change:
//
//   first level   for each character its units, 16 bits each, big-endian: the letter, whatever its case,
//                 width or kana kind
//   accents       only when there are some, and only on level 0: 00 00, then for each FF - d and its weight w;
//                 d is the number of units since the last accent's, or since the start
//   weight        w below F0: one byte; else F0 + (w - F0) / 256 and the low byte of w - F0
//
// Plain byte order is the order of the language, and what a text begins with is what its key begins with. In
// English "abc" is 0E9B 0EA9 0EB4, and "ábc" goes on with 0000 FF0D.
//
// Units and weights come from a table for each language. What no table holds:
//
//   characters beyond the first 65,536   FE00 + (n >> 12) and 1 + (n & FFF), n = code point - 10000
//   half a surrogate pair                FDFF
//   language 2, which sorts exactly      code unit + 1, at most FFFD, and no accents

USet const* GetKnownCharacters() noexcept {
  static USet const* const known = [] {
    UErrorCode error = U_ZERO_ERROR;
    USet* const set = uset_openPattern(u"[:Age=15.0:]", -1, &error);
    if (set) uset_freeze(set);
    return set;
  }();
  return known;
}

namespace {

struct Weight {
  char16_t unit;
  char16_t accent;
};

// What the table knows of a character: its unit in the low half, its accent in bits 16 to 28, and three
// marks. Unit FFFF means several weights, whose list the accent numbers. So an entry from 1 to FFFE is a
// plain letter.
using Entry = std::uint32_t;
constexpr char16_t kManyWeights = 0xFFFF;
constexpr Entry kChanges = 0x20000000;     // is another character, or several, in normal form C
constexpr Entry kHasContext = 0x40000000;  // half a pair, or a character that sorts like the kana before it
constexpr Entry kComposes = 0x80000000;    // may become one letter with what precedes it
constexpr bool IsPlainLetter(Entry entry) noexcept { return entry - 1 < 0xFFFE; }
constexpr Weight GetWeight(Entry entry) noexcept {
  return {static_cast<char16_t>(entry), static_cast<char16_t>(entry >> 16 & 0x1FFF)};
}

struct CollationTable {
  Entry entries[65536];
  std::vector<Weight> weights;       // of the characters that have several, one list after the other
  std::vector<std::uint32_t> lists;  // where each list begins; one more for the end
  char16_t highestAccent = 0;
};

// --- Tables ------------------------------------------------------------------------------------------------

// What a newer library composes must not change any key.
UNormalizer2 const* GetComposer() noexcept {
  static UNormalizer2 const* const composer = [] {
    UErrorCode error = U_ZERO_ERROR;
    UNormalizer2 const* const nfc = unorm2_getNFCInstance(&error);
    return const_cast<UNormalizer2 const*>(unorm2_openFiltered(nfc, GetKnownCharacters(), &error));
  }();
  return composer;
}

}  // namespace

void PrepareCharacterLibrary() noexcept {
  UErrorCode error = U_ZERO_ERROR;
  u_init(&error);
  static_cast<void>(unorm2_getNFKCInstance(&error));
  GetComposer();
}

namespace {

std::array<std::atomic<CollationTable const*>, 128> sTables;
std::mutex sTablesMutex;

std::uint32_t Little32(unsigned char const* p) noexcept {
  return p[0] | p[1] << 8 | p[2] << 16 | static_cast<std::uint32_t>(p[3]) << 24;
}
char16_t Little16(unsigned char const* p) noexcept { return static_cast<char16_t>(p[0] | p[1] << 8); }

// Tables after the first are stored as differences to it.
CollationTable const* ReadTable(int type, unsigned char const* place, CollationTable const* first) {
  constexpr std::size_t kCount = 65536;
  constexpr std::size_t kRoom = kCount * 5;
  auto const data = std::make_unique<unsigned char[]>(kRoom);
  std::size_t const size =
      Unpack(GetPackedCollation() + Little32(place), Little32(place + 4), data.get(), kRoom);

  auto table = std::make_unique<CollationTable>();
  unsigned char const* at = data.get() + 4 * kCount + 2;
  for (unsigned char const* const end = data.get() + size; at < end;) {
    table->lists.push_back(static_cast<std::uint32_t>(table->weights.size()));
    for (int n = *at++; n > 0; --n, at += 4) table->weights.push_back({Little16(at), Little16(at + 2)});
  }
  table->lists.push_back(static_cast<std::uint32_t>(table->weights.size()));
  for (Weight const weight : table->weights)
    table->highestAccent = std::max(table->highestAccent, weight.accent);

  for (std::size_t c = 0; c < kCount; ++c) {
    Weight const base = first ? GetWeight(first->entries[c]) : Weight{0, 0};
    char16_t const unit = static_cast<char16_t>(JoinHalves(data.get(), kCount, c) + base.unit);
    char16_t const accent =
        static_cast<char16_t>(JoinHalves(data.get() + 2 * kCount, kCount, c) + base.accent);
    table->entries[c] = unit | static_cast<Entry>(accent) << 16;
    if (unit != kManyWeights) table->highestAccent = std::max(table->highestAccent, accent);
  }
  for (std::size_t c = 0x0300; c < kCount; ++c) {
    bool const isHangulPart = c >= 0x1160 && c < 0x1200;
    bool const isOldIdeograph = c >= 0xF900 && c < 0xFB00;
    char16_t const character = static_cast<char16_t>(c);
    // No others compose, and those that only change keep their weights.
    if (!isHangulPart && !isOldIdeograph && !Unicode::IsMark(character)) continue;
    UErrorCode error = U_ZERO_ERROR;
    if (!unorm2_hasBoundaryBefore(GetComposer(), character)) table->entries[c] |= kComposes;
    if (!unorm2_isNormalized(GetComposer(), &character, 1, &error)) table->entries[c] |= kChanges;
  }
  for (std::size_t c = 0xD800; c < 0xDC00; ++c) table->entries[c] |= kHasContext | kComposes;
  if (type == Locale::kJapanese) {
    for (char16_t const c : std::u16string_view(u"ーｰゝゞヽヾ")) table->entries[c] |= kHasContext;
  }
  return table.release();
}

CollationTable const* LoadTable(int type) {
  unsigned char const* const file = GetPackedCollation();
  unsigned char const* const first = file + 4;  // English, which also stands in for languages without a table
  unsigned char const* entry = first;
  for (std::uint32_t i = 0; i < Little32(file); ++i) {
    if (first[9 * i] == type) entry = first + 9 * i;
  }
  MemoryReserve const reserve;  // who compares texts has nobody to tell
  std::lock_guard const lock(sTablesMutex);
  std::atomic<CollationTable const*>& english = sTables[Locale::kEnglish];
  std::atomic<CollationTable const*>& wanted = sTables[static_cast<std::size_t>(type)];
  if (!english) english = ReadTable(Locale::kEnglish, first + 1, nullptr);
  if (!wanted) wanted = entry == first ? english.load() : ReadTable(type, entry + 1, english);
  return wanted;
}

CollationTable const& GetTable(Locale::Type type) noexcept {
  int const index = std::max<int>(type, 0);
  CollationTable const* const table =
      sTables[static_cast<std::size_t>(index)].load(std::memory_order_acquire);
  return table ? *table : *LoadTable(index);
}

// --- Weights -----------------------------------------------------------------------------------------------

constexpr char16_t GetExactUnit(char16_t c) noexcept { return std::min<char16_t>(c, 0xFFFC) + 1; }

void PutUnit(unsigned char* to, unsigned unit) noexcept {
  to[0] = static_cast<unsigned char>(unit >> 8);
  to[1] = static_cast<unsigned char>(unit);
}

// As katakana of full width, whatever its kind; 0 for other characters.
char16_t GetKana(char16_t c) noexcept {
  bool used;
  Unicode::GetAsKanaZenkaku(c, 0, used);
  Unicode::GetAsKatakana(c);
  return c >= 0x30A1 && c <= 0x30FA ? c : 0;
}

// The vowels in which the katakana from U+30A1 on end.
constexpr char16_t kVowels[] =
    u"アアイイウウエエオオ"
    u"アアイイウウエエオオ"
    u"アアイイウウエエオオ"
    u"アアイイウウウエエオオ"
    u"アイウエオ"
    u"アアアイイイウウウエエエオオオ"
    u"アイウエオ"
    u"アアウウオオ"
    u"アイウエオ"
    u"アアイエオ"
    u"\0"
    u"ウアエ"
    u"アイエオ";
static_assert(std::size(kVowels) == 0x30FA - 0x30A1 + 2);

// Reads the weights of a text one after the other, composed letter by letter, so that a key costs no more
// than the part of a long text that it holds.
class WeightReader {
public:
  WeightReader(CollationTable const& table, std::u16string_view text, std::size_t from) noexcept
      : mTable(table), mText(text), mAt(from) {}
  WeightReader(WeightReader const&) = delete;
  WeightReader& operator=(WeightReader const&) = delete;

  bool Next(Weight& weight) noexcept {
    if (mNext == mEnd && mLetter.empty() && mAt < mText.size()) {
      // Most characters stand for themselves, and nothing follows that could change them.
      Entry const entry = mTable.entries[mText[mAt]];
      Entry const next = mAt + 1 < mText.size() ? mTable.entries[mText[mAt + 1]] : 0;
      if (!(entry & (kChanges | kHasContext | kComposes)) && !(next & kComposes)) {
        ++mAt;
        weight = GetWeight(entry);
        if (weight.unit != kManyWeights) return true;
        ReadList(weight);
      }
    }
    while (mNext == mEnd) {
      if (mLetter.empty() && !ReadLetter()) return false;
      ReadCharacter();
    }
    weight = *mNext++;
    return true;
  }

  // Writes the units of the plain letters from here on, at most so many; how many there were.
  std::size_t CopyPlainLetters(unsigned char* out, std::size_t most) noexcept {
    if (mNext != mEnd || !mLetter.empty()) return 0;
    most = std::min(most, mText.size() - mAt);
    std::size_t count = 0;
    for (; count < most; ++count) {
      Entry const entry = mTable.entries[mText[mAt + count]];
      if (!IsPlainLetter(entry)) break;
      PutUnit(out + 2 * count, entry);
    }
    if (count > 0 && mAt + count < mText.size() && mTable.entries[mText[mAt + count]] & kComposes) --count;
    mAt += count;
    return count;
  }

private:
  // More marks than anyone puts on a letter are composed in parts.
  static constexpr std::size_t kLongestLetter = 32;

  static std::size_t GetLength(std::u16string_view text, std::size_t at) noexcept {
    return at + 1 < text.size() && Unicode::IsHighSurrogate(text[at]) && Unicode::IsLowSurrogate(text[at + 1])
               ? 2
               : 1;
  }
  static UChar32 GetCodePoint(std::u16string_view text, std::size_t at) noexcept {
    return 0x10000 + ((text[at] - 0xD800) << 10 | (text[at + 1] - 0xDC00));
  }
  bool Composes(std::size_t at) const noexcept {
    if (GetLength(mText, at) == 2) return !unorm2_hasBoundaryBefore(GetComposer(), GetCodePoint(mText, at));
    return mTable.entries[mText[at]] & kComposes;
  }

  bool ReadLetter() noexcept {
    if (mAt >= mText.size()) return false;
    std::size_t end = mAt + GetLength(mText, mAt);
    while (end < mText.size() && end - mAt < kLongestLetter - 1 && Composes(end))
      end += GetLength(mText, end);
    mLetter = mText.substr(mAt, end - mAt);
    mLetterAt = mAt;
    mAt = end;
    if (mLetter.size() > 1 || mTable.entries[mLetter[0]] & kChanges) {
      UErrorCode error = U_ZERO_ERROR;
      int const size = unorm2_normalize(GetComposer(), mLetter.data(), static_cast<int>(mLetter.size()),
                                        mComposed, static_cast<int>(std::size(mComposed)), &error);
      if (U_SUCCESS(error)) mLetter = {mComposed, static_cast<std::size_t>(size)};
    }
    return true;
  }

  void ReadCharacter() noexcept {
    mNext = mOwn;
    mEnd = mOwn + 1;
    if (GetLength(mLetter, 0) == 2) {
      UChar32 const beyond = GetCodePoint(mLetter, 0) - 0x10000;
      mOwn[0] = {static_cast<char16_t>(0xFE00 + (beyond >> 12)), 0};
      mOwn[1] = {static_cast<char16_t>(1 + (beyond & 0xFFF)), 0};
      mEnd = mOwn + 2;
      mLetter.remove_prefix(2);
      return;
    }
    char16_t const c = mLetter[0];
    mLetter.remove_prefix(1);
    Entry const entry = mTable.entries[c];
    if (char16_t const like = entry & kHasContext ? GetKanaLike(c) : 0) {
      mOwn[0] = {GetFirstUnit(like), mTable.highestAccent};
    } else {
      mOwn[0] = GetWeight(entry);
      if (mOwn[0].unit == kManyWeights) ReadList(mOwn[0]);
    }
  }

  void ReadList(Weight many) noexcept {
    std::uint32_t const* const list = &mTable.lists[many.accent];
    mNext = mTable.weights.data() + list[0];
    mEnd = mTable.weights.data() + list[1];
  }

  // A long vowel sorts like the vowel before it, a repetition like the kana; 0 when there is none.
  char16_t GetKanaLike(char16_t c) const noexcept {
    std::size_t at = mLetterAt;
    auto const isVoicing = [](char16_t m) {
      return m == 0x3099 || m == 0x309A || m == 0xFF9E || m == 0xFF9F;
    };
    while (at > 0 && isVoicing(mText[at - 1])) --at;
    char16_t const kana = at > 0 ? GetKana(mText[at - 1]) : 0;
    return kana && (c == u'ー' || c == u'ｰ') ? kVowels[kana - 0x30A1] : kana;
  }

  char16_t GetFirstUnit(char16_t c) const noexcept {
    Weight const weight = GetWeight(mTable.entries[c]);
    return weight.unit == kManyWeights ? mTable.weights[mTable.lists[weight.accent]].unit : weight.unit;
  }

  CollationTable const& mTable;
  std::u16string_view const mText;
  std::size_t mAt;
  std::size_t mLetterAt = 0;
  std::u16string_view mLetter;  // what is left of it
  Weight const* mNext = nullptr;
  Weight const* mEnd = nullptr;
  Weight mOwn[2];
  char16_t mComposed[kLongestLetter * 3];  // the most that composing makes of it
};

}  // namespace

// --- Keys --------------------------------------------------------------------------------------------------

bool MakeCollationKey(Locale::Type type, char16_t const* text, std::size_t count, unsigned char* out,
                      unsigned char& length, int level) noexcept {
  std::size_t const room = std::min<std::size_t>(length, 253);
  std::size_t const fitting = std::min(count, room / 2);
  if (type == Locale::kExact) {
    for (std::size_t i = 0; i < fitting; ++i) PutUnit(out + 2 * i, GetExactUnit(text[i]));
    length = static_cast<unsigned char>(2 * fitting);
    return fitting == count;
  }

  std::size_t size = 0;
  unsigned char accents[253];
  std::size_t accentSize = 0;
  std::size_t lastAccent = 0;
  bool isWhole = true;
  WeightReader reader(GetTable(type), {text, count}, 0);
  for (Weight weight;;) {
    size += 2 * reader.CopyPlainLetters(out + size, (room - size) / 2);
    if (!reader.Next(weight)) break;
    if (weight.unit) {
      if (size + 2 > room) {
        isWhole = false;
        break;
      }
      PutUnit(out + size, weight.unit);
      size += 2;
    }
    if (!weight.accent || size == 0 || level != 0) continue;
    bool const isLong = weight.accent >= 0xF0;
    if (accentSize + 2 + isLong > sizeof accents) {
      isWhole = false;
      continue;
    }
    std::size_t const unit = size / 2 - 1;
    accents[accentSize++] = static_cast<unsigned char>(0xFF - (unit - lastAccent));
    if (isLong) accents[accentSize++] = static_cast<unsigned char>(0xF0 + ((weight.accent - 0xF0) >> 8));
    accents[accentSize++] = static_cast<unsigned char>(isLong ? weight.accent - 0xF0 : weight.accent);
    lastAccent = unit;
  }

  std::size_t taken = 0;
  while (taken < accentSize) {
    std::size_t const next = taken + (accents[taken + 1] < 0xF0 ? 2 : 3);
    if (size + 2 + next > room) {
      isWhole = false;
      break;
    }
    taken = next;
  }
  if (taken > 0) {
    PutUnit(out + size, 0);
    std::copy_n(accents, taken, out + size + 2);
    size += 2 + taken;
  }
  length = static_cast<unsigned char>(size);
  return isWhole;
}

void GetPlainUnits(Locale::Type type, char16_t (&units)[128]) noexcept {
  for (char16_t c = 0; c < 128; ++c) {
    Entry const entry = type == Locale::kExact ? GetExactUnit(c) : GetTable(type).entries[c];
    units[c] = IsPlainLetter(entry) ? static_cast<char16_t>(entry) : char16_t{0};
  }
}

namespace {

int CompareExactly(std::u16string_view a, std::u16string_view b) noexcept {
  std::size_t const both = std::min(a.size(), b.size());
  for (std::size_t i = 0; i < both; ++i) {
    int const difference = GetExactUnit(a[i]) - GetExactUnit(b[i]);
    if (difference) return difference < 0 ? -1 : 1;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

struct Accent {
  std::size_t position = 0;
  char16_t weight = 0;  // 0 when there are no more
};

// Walks through units or accents alone.
class LevelReader {
public:
  LevelReader(CollationTable const& table, std::u16string_view text, std::size_t from) noexcept
      : mReader(table, text, from), mUnits(from) {}

  char16_t NextUnit(bool& hasAccents) noexcept {
    Weight weight;
    while (mReader.Next(weight)) {
      if (weight.accent) hasAccents = true;
      if (weight.unit) return weight.unit;
    }
    return 0;
  }
  Accent NextAccent() noexcept {
    Weight weight;
    while (mReader.Next(weight)) {
      if (weight.unit) ++mUnits;
      if (weight.accent && mUnits) return {mUnits, weight.accent};
    }
    return {};
  }

private:
  WeightReader mReader;
  std::size_t mUnits;
};

}  // namespace

int CompareCollation(Locale::Type type, std::u16string_view a, std::u16string_view b) noexcept {
  if (type == Locale::kExact) return CompareExactly(a, b);
  CollationTable const& table = GetTable(type);
  std::size_t const both = std::min(a.size(), b.size());
  auto const composesAt = [&](std::u16string_view text, std::size_t at) {
    return at < text.size() && table.entries[text[at]] & kComposes;
  };
  std::size_t i = 0;
  for (; i < both; ++i) {
    Entry const entryA = table.entries[a[i]];
    Entry const entryB = table.entries[b[i]];
    if (entryA == entryB && GetWeight(entryA).unit != 0 && entryA < kChanges) continue;
    if (!IsPlainLetter(entryA) || !IsPlainLetter(entryB) || composesAt(a, i + 1) || composesAt(b, i + 1))
      break;
    return entryA < entryB ? -1 : 1;
  }
  if (i == a.size() && i == b.size()) return 0;
  if (i > 0) --i;

  bool hasAccents = false;
  {
    LevelReader readerA(table, a, i);
    LevelReader readerB(table, b, i);
    for (;;) {
      char16_t const unitA = readerA.NextUnit(hasAccents);
      char16_t const unitB = readerB.NextUnit(hasAccents);
      if (unitA != unitB) return unitA < unitB ? -1 : 1;
      if (unitA == 0) break;
    }
  }
  if (!hasAccents) return 0;
  LevelReader readerA(table, a, i);
  LevelReader readerB(table, b, i);
  for (;;) {
    Accent const accentA = readerA.NextAccent();
    Accent const accentB = readerB.NextAccent();
    if (!accentA.weight || !accentB.weight) return (accentA.weight != 0) - (accentB.weight != 0);
    // In a key the distance is taken from FF: the later accent sorts first.
    if (accentA.position != accentB.position) return accentA.position > accentB.position ? -1 : 1;
    if (accentA.weight != accentB.weight) return accentA.weight < accentB.weight ? -1 : 1;
  }
}

int CompareCharacters(Locale::Type type, std::u16string_view a, std::u16string_view b) noexcept {
  if (type == Locale::kExact) return CompareExactly(a, b);
  CollationTable const& table = GetTable(type);
  constexpr char16_t kFirstMark = 0x0300;
  // Stands for itself, whatever surrounds it: its unit, or 0 for all others.
  auto const getUnit = [&](std::u16string_view text, std::size_t at) -> char16_t {
    bool const isAlone =
        text[at] < kFirstMark && text[at] != u'\r' && (at + 1 == text.size() || text[at + 1] < kFirstMark);
    char16_t const unit = isAlone ? GetWeight(table.entries[text[at]]).unit : char16_t{0};
    return unit == kManyWeights ? char16_t{0} : unit;
  };
  auto const getEnd = [](std::u16string_view text, std::size_t at) {
    for (++at; at < text.size() && !Unicode::IsComplexGraphemeBreak(text[at - 1], text[at]);) ++at;
    return at;
  };
  std::size_t atA = 0;
  std::size_t atB = 0;
  while (atA < a.size() && atB < b.size()) {
    char16_t const unitA = getUnit(a, atA);
    char16_t const unitB = unitA ? getUnit(b, atB) : char16_t{0};
    if (unitB) {
      if (unitA != unitB) return unitA < unitB ? -1 : 1;
      ++atA;
      ++atB;
      continue;
    }
    constexpr unsigned char kRoom = 30;
    unsigned char keyA[kRoom];
    unsigned char keyB[kRoom];
    unsigned char lengthA = kRoom;
    unsigned char lengthB = kRoom;
    std::size_t const endA = getEnd(a, atA);
    std::size_t const endB = getEnd(b, atB);
    MakeCollationKey(type, a.data() + atA, endA - atA, keyA, lengthA, 1);
    MakeCollationKey(type, b.data() + atB, endB - atB, keyB, lengthB, 1);
    int const order = std::memcmp(keyA, keyB, std::min(lengthA, lengthB));
    if (order != 0) return order < 0 ? -1 : 1;
    if (lengthA != lengthB) return lengthA < lengthB ? -1 : 1;
    atA = endA;
    atB = endB;
  }
  return (atA < a.size()) - (atB < b.size());
}

// --- Searching ---------------------------------------------------------------------------------------------

static std::u16string Normalize(UNormalizer2 const* normalizer, std::u16string_view text) {
  constexpr std::size_t kMost = 4;  // that one character becomes
  std::u16string changed(kMost * text.size(), u'\0');
  UErrorCode error = U_ZERO_ERROR;
  std::int32_t const size =
      unorm2_normalize(normalizer, text.data(), static_cast<std::int32_t>(text.size()), changed.data(),
                       static_cast<std::int32_t>(changed.size()), &error);
  if (U_FAILURE(error)) return std::u16string(text);
  changed.resize(static_cast<std::size_t>(size));
  return changed;
}

std::u16string ComposeLetters(std::u16string_view text) { return Normalize(GetComposer(), text); }

std::u16string DecomposeLetters(std::u16string_view text) {
  UErrorCode error = U_ZERO_ERROR;
  return Normalize(unorm2_getNFDInstance(&error), text);
}

CollationPattern::CollationPattern(Locale::Type type, std::u16string_view pattern) : mType(type) {
  if (type == Locale::kExact) {
    std::transform(pattern.begin(), pattern.end(), std::back_inserter(mUnits), GetExactUnit);
    return;
  }
  WeightReader reader(GetTable(type), pattern, 0);
  for (Weight weight; reader.Next(weight);) {
    if (weight.unit) mUnits += weight.unit;
  }
}

std::size_t CollationPattern::Match(std::u16string_view text, std::size_t from) const noexcept {
  std::size_t matched = 0;
  std::size_t end = from;
  while (end < text.size() && matched < mUnits.size()) {
    std::size_t const begin = end++;
    while (end < text.size() && !Unicode::IsComplexGraphemeBreak(text[end - 1], text[end])) ++end;
    auto const takes = [&](char16_t unit) { return matched < mUnits.size() && mUnits[matched++] == unit; };
    if (mType == Locale::kExact) {
      for (std::size_t i = begin; i < end; ++i) {
        if (!takes(GetExactUnit(text[i]))) return 0;
      }
      continue;
    }
    CollationTable const& table = GetTable(mType);
    if (Entry const entry = table.entries[text[begin]]; end - begin == 1 && IsPlainLetter(entry)) {
      if (!takes(static_cast<char16_t>(entry))) return 0;
      continue;
    }
    WeightReader reader(table, text.substr(0, end), begin);
    for (Weight weight; reader.Next(weight);) {
      if (weight.unit && !takes(weight.unit)) return 0;
    }
  }
  if (matched != mUnits.size() || matched == 0) return 0;
  // Marks of half-width kana are characters of their own, and still belong to the kana before them.
  while (mType != Locale::kExact && end < text.size() && (text[end] == 0xFF9E || text[end] == 0xFF9F)) ++end;
  return end - from;
}

}  // namespace Velmar
