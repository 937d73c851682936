#include "support/Collation.h"

#include <unicode/unorm2.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <mutex>
#include <vector>

#include "support/FrozenTables.h"
#include "support/Unicode.h"

namespace Velmar {

// A sort key, in files and never to change:
//
//   for each character its units of 16 bits, big-endian: the letter, whatever its case, width or kana kind
//   only when some character has an accent, and only on level 0: 00 00, then for each accent FF - d, d the units since
//   the last accent's unit or since the start, and its weight w: one byte below F0, else F0 + (w - F0) / 256 and the
//   low byte of w - F0
//
// Plain byte order is the order of the language, and what a text begins with is what its key begins with. In English
// "abc" is 0E9B 0EA9 0EB4, and "ábc" goes on with 0000 FF0D.

namespace {

constexpr char16_t kManyUnits = 0xFFFF;
constexpr char16_t kHighestUnit = 0xFFFD;

struct Weight {
  char16_t unit;
  char16_t accent;
};

struct CollationTable {
  char16_t units[65536];
  char16_t accents[65536];
  std::vector<Weight> weights;           // of the characters that stand for several, one list after the other
  std::vector<std::uint32_t> lists;      // where each list begins; one more for the end
  char16_t highestAccent = 0;
  bool japanese = false;
};

std::uint32_t Little32(unsigned char const* p) noexcept { return p[0] | p[1] << 8 | p[2] << 16 | static_cast<std::uint32_t>(p[3]) << 24; }
char16_t Little16(unsigned char const* p) noexcept { return static_cast<char16_t>(p[0] | p[1] << 8); }

std::array<std::atomic<CollationTable const*>, 128> sTables;
std::mutex sMutex;

CollationTable const* LoadTable(int type) {
  std::lock_guard lock(sMutex);
  if (CollationTable const* const loaded = sTables[type]) return loaded;
  unsigned char const* const file = GetPackedCollation();
  std::uint32_t const count = Little32(file);
  unsigned char const* entry = file + 4;  // English comes first, and stands in for languages without an entry
  for (std::uint32_t i = 0; i < count; ++i) {
    if (file[4 + 9 * i] == type) entry = file + 4 + 9 * i;
  }
  constexpr std::size_t kCount = 65536;
  std::vector<unsigned char> data(kCount * 4 + 65536);
  std::size_t const size = Unpack(file + Little32(entry + 1), Little32(entry + 5), data.data(), data.size());

  auto* const table = new CollationTable;
  CollationTable const* base = nullptr;
  if (entry != file + 4) {
    base = sTables[Locale::kEnglish];
    if (!base) {
      sMutex.unlock();
      base = LoadTable(Locale::kEnglish);
      sMutex.lock();
    }
  }
  JoinHalves(data.data(), table->units, kCount, base ? base->units : nullptr);
  JoinHalves(data.data() + 2 * kCount, table->accents, kCount, base ? base->accents : nullptr);
  unsigned char const* at = data.data() + 4 * kCount;
  unsigned char const* const end = data.data() + size;
  for (at += 2; at < end;) {
    table->lists.push_back(static_cast<std::uint32_t>(table->weights.size()));
    for (int n = *at++; n > 0; --n, at += 4) table->weights.push_back({Little16(at), Little16(at + 2)});
  }
  table->lists.push_back(static_cast<std::uint32_t>(table->weights.size()));
  for (std::size_t c = 0; c < kCount; ++c) {
    if (table->units[c] != kManyUnits) table->highestAccent = std::max(table->highestAccent, table->accents[c]);
  }
  table->japanese = type == Locale::kJapanese;
  sTables[type].store(table, std::memory_order_release);
  return table;
}

CollationTable const& GetTable(Locale::Type type) {
  int const index = type < 0 ? 0 : type;
  CollationTable const* const table = sTables[index].load(std::memory_order_acquire);
  return table ? *table : *LoadTable(index);
}

// The vowel in which a kana ends, as hiragana; 0 for other characters.
char16_t VowelOf(char16_t c) noexcept {
  if (c >= 0x30A1 && c <= 0x30FA) c = static_cast<char16_t>(c - 0x60);
  if (c < 0x3041 || c > 0x3096) return 0;
  constexpr std::u16string_view kVowels[] = {u"ぁあかがさざただなはばぱまゃやらゎわゕ", u"ぃいきぎしじちぢにひびぴみりゐ",
                                             u"ぅうくぐすずっつづぬふぶぷむゅゆるゔ", u"ぇえけげせぜてでねへべぺめれゑゖ",
                                             u"ぉおこごそぞとどのほぼぽもょよろを"};
  constexpr char16_t kPlain[] = u"あいうえお";
  for (int i = 0; i < 5; ++i) {
    if (kVowels[i].find(c) != std::u16string_view::npos) return kPlain[i];
  }
  return 0;
}

bool IsKana(char16_t c) noexcept { return (c >= 0x3041 && c <= 0x3096) || (c >= 0x30A1 && c <= 0x30FA); }

// Calls `take(unit, accent)` for each weight of a text until it answers false. `before` is the character that stands
// before the text, when that counts.
template <class Take>
void ForEachWeight(Locale::Type type, std::u16string_view text, Take&& take, char16_t before = 0) {
  if (type == Locale::kExact) {
    for (char16_t c : text) {
      if (!take(c < kHighestUnit ? static_cast<char16_t>(c + 1) : kHighestUnit, char16_t{0})) return;
    }
    return;
  }
  // Texts are nearly always composed already. What may compose is a mark, or a part of a Hangul syllable.
  std::u16string composed;
  if (std::any_of(text.begin(), text.end(),
                  [](char16_t c) { return c >= 0x0300 && (Unicode::IsMark(c) || (c >= 0x1100 && c < 0x1200) || (c >= 0xF900 && c < 0xFB50)); })) {
    UErrorCode error = U_ZERO_ERROR;
    UNormalizer2 const* const nfc = unorm2_getNFCInstance(&error);
    composed.resize(text.size() * 3 + 8);
    int const size = unorm2_normalize(nfc, text.data(), static_cast<int>(text.size()), composed.data(),
                                      static_cast<int>(composed.size()), &error);
    if (U_SUCCESS(error)) {
      composed.resize(size);
      text = composed;
    }
  }
  CollationTable const& table = GetTable(type);
  for (std::size_t i = 0; i < text.size(); ++i) {
    char16_t const c = text[i];
    if (Unicode::IsHighSurrogate(c) && i + 1 < text.size() && Unicode::IsLowSurrogate(text[i + 1])) {
      std::uint32_t const n = (c - 0xD800u) << 10 | (text[++i] - 0xDC00u);
      if (!take(static_cast<char16_t>(0xFE00 + (n >> 12)), char16_t{0}) || !take(static_cast<char16_t>(1 + (n & 0xFFF)), char16_t{0})) return;
      continue;
    }
    if (i > 0) before = text[i - 1];
    if (table.japanese && IsKana(before)) {
      // A long vowel sorts like the vowel before it, a repetition like the kana.
      char16_t like = c == 0x30FC ? VowelOf(before) : 0;
      if (c == 0x309D || c == 0x309E || c == 0x30FD || c == 0x30FE) like = before;
      if (like) {
        if (!take(table.units[like], table.highestAccent)) return;
        continue;
      }
    }
    char16_t const unit = table.units[c];
    if (unit != kManyUnits) {
      if (!take(unit, table.accents[c])) return;
      continue;
    }
    std::size_t const list = table.accents[c];
    for (std::uint32_t k = table.lists[list]; k < table.lists[list + 1]; ++k) {
      if (!take(table.weights[k].unit, table.weights[k].accent)) return;
    }
  }
}

struct Accent {
  std::uint32_t distance;
  char16_t weight;
};

}  // namespace

bool MakeCollationKey(Locale::Type type, char16_t const* text, std::size_t count, unsigned char* out, unsigned char& length,
                      int level) noexcept {
  std::uint32_t const room = std::min<std::uint32_t>(length, 253);
  std::uint32_t size = 0;
  std::uint32_t units = 0;
  std::uint32_t lastAccent = 0;
  Accent accents[254];
  std::uint32_t accentCount = 0;
  bool whole = true;
  ForEachWeight(type, {text, count}, [&](char16_t unit, char16_t accent) {
    if (unit) {
      if (size + 2 > room) return whole = false;
      out[size++] = static_cast<unsigned char>(unit >> 8);
      out[size++] = static_cast<unsigned char>(unit);
      ++units;
    }
    if (accent && units && accentCount < 254) {
      accents[accentCount++] = {units - 1 - lastAccent, accent};
      lastAccent = units - 1;
    }
    return true;
  });
  if (accentCount != 0 && level == 0) {
    if (size + 4 > room) whole = false;
    std::uint32_t at = size + 2;
    for (std::uint32_t i = 0; i < accentCount && at + 2 <= room; ++i) {
      char16_t const weight = accents[i].weight;
      std::uint32_t const bytes = weight < 0xF0 ? 2 : 3;
      if (at + bytes > room) {
        whole = false;
        break;
      }
      out[at++] = static_cast<unsigned char>(0xFF - accents[i].distance);
      if (bytes == 3) out[at++] = static_cast<unsigned char>(0xF0 + ((weight - 0xF0) >> 8));
      out[at++] = static_cast<unsigned char>(bytes == 3 ? weight - 0xF0 : weight);
      out[size] = out[size + 1] = 0;
      if (i + 1 == accentCount) accentCount = 0;  // all are in
    }
    if (accentCount != 0) whole = false;
    if (at > size + 2) size = at;
  }
  length = static_cast<unsigned char>(size);
  return whole;
}

namespace {

// The weights of a text, in place for usual lengths.
class Weights {
public:
  Weights(Locale::Type type, std::u16string_view text) {
    std::uint32_t lastAccent = 0;
    ForEachWeight(type, text, [&](char16_t unit, char16_t accent) {
      if (unit) AddUnit(unit);
      if (accent && mUnitCount) {
        mAccents.push_back({mUnitCount - 1 - lastAccent, accent});
        lastAccent = mUnitCount - 1;
      }
      return true;
    });
  }

  int Compare(Weights const& other) const noexcept {
    char16_t const* const a = GetUnits();
    char16_t const* const b = other.GetUnits();
    std::uint32_t const both = std::min(mUnitCount, other.mUnitCount);
    for (std::uint32_t i = 0; i < both; ++i) {
      if (a[i] != b[i]) return a[i] < b[i] ? -1 : 1;
    }
    if (mUnitCount != other.mUnitCount) return mUnitCount < other.mUnitCount ? -1 : 1;
    std::size_t const accents = std::min(mAccents.size(), other.mAccents.size());
    for (std::size_t i = 0; i < accents; ++i) {
      Accent const& x = mAccents[i];
      Accent const& y = other.mAccents[i];
      if (x.distance != y.distance) return x.distance > y.distance ? -1 : 1;
      if (x.weight != y.weight) return x.weight < y.weight ? -1 : 1;
    }
    return mAccents.size() == other.mAccents.size() ? 0 : mAccents.size() < other.mAccents.size() ? -1 : 1;
  }

  char16_t const* GetUnits() const noexcept { return mMore.empty() ? mFirst.data() : mMore.data(); }
  std::uint32_t GetUnitCount() const noexcept { return mUnitCount; }

private:
  void AddUnit(char16_t unit) {
    if (mUnitCount < mFirst.size()) {
      mFirst[mUnitCount++] = unit;
      return;
    }
    if (mMore.empty()) mMore.assign(mFirst.begin(), mFirst.end());
    mMore.push_back(unit);
    ++mUnitCount;
  }

  std::array<char16_t, 128> mFirst;
  std::vector<char16_t> mMore;
  std::uint32_t mUnitCount = 0;
  std::vector<Accent> mAccents;
};

}  // namespace

int CompareCollation(Locale::Type type, std::u16string_view a, std::u16string_view b) {
  return a == b ? 0 : Weights(type, a).Compare(Weights(type, b));
}

CollationPattern::CollationPattern(Locale::Type type, std::u16string_view pattern) : mType(type) {
  ForEachWeight(type, pattern, [&](char16_t unit, char16_t) {
    if (unit) mWeights += unit;
    return true;
  });
}

std::size_t CollationPattern::Match(std::u16string_view text, std::size_t from) const {
  std::size_t count = 0;
  for (std::size_t end = from; end < text.size() && count < mWeights.size();) {
    std::size_t next = end + 1;
    while (next < text.size() && !Unicode::IsComplexGraphemeBreak(text[next - 1], text[next])) ++next;
    bool matches = true;
    ForEachWeight(
        mType, text.substr(end, next - end),
        [&](char16_t unit, char16_t) {
          if (unit) matches = count < mWeights.size() && mWeights[count++] == unit;
          return matches;
        },
        end > from ? text[end - 1] : char16_t{0});
    if (!matches) return 0;
    end = next;
    if (count == mWeights.size()) return end - from;
  }
  return 0;
}

}  // namespace Velmar
