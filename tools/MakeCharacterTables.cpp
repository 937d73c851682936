// Makes source/velmar/support/CharacterTables.bin and CollationTables.bin from ICU 72.1.
//
// Both are frozen: sort keys and word indexes in files depend on every value. They were made once; running
// this with a newer ICU would put existing indexes out of order. The source stays to tell where the values
// come from.
//
//   g++ -std=c++20 -O2 tools/MakeCharacterTables.cpp -licui18n -licuuc -lz && ./a.out source/velmar/support
//
// CharacterTables.bin, zlib: for the 65,536 characters of the basic plane, one array after the other, 16-bit
// values as all low bytes and then all high ones:
//   category (8 bits), digit value (8 bits, 255 for none), and, as differences to the character itself, its
//   case folding, its folding without accent, width and kana kind, its lower and its upper case (16 bits
//   each)
//
// CollationTables.bin: u32 count, then for each language u8 type, u32 offset, u32 size of its zlib data;
// little-endian. Unpacked: 65,536 units and 65,536 accents (16 bits, in two halves as above), as differences
// to those of English; a unit of FFFF stands for several, whose list the accent numbers; then the lists: u16
// count, and for each u8 n and n times u16 unit, u16 accent.

#include <unicode/uchar.h>
#include <unicode/ucol.h>
#include <unicode/ucoleitr.h>
#include <unicode/unorm2.h>
#include <unicode/uscript.h>
#include <zlib.h>

#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <map>
#include <string>
#include <vector>

using Unit = std::uint16_t;
constexpr unsigned kCharacters = 65536;

struct Element {
  std::uint32_t primary;
  std::uint32_t secondary;
};
struct Weight {
  Unit unit;
  Unit accent;
  friend bool operator<(Weight a, Weight b) {
    return a.unit != b.unit ? a.unit < b.unit : a.accent < b.accent;
  }
};
struct Table {
  std::vector<Unit> units = std::vector<Unit>(kCharacters);
  std::vector<Unit> accents = std::vector<Unit>(kCharacters);
  std::vector<std::vector<Weight>> lists;
};

static std::vector<Element> ElementsOf(UCollationElements* iterator, char16_t c) {
  UErrorCode error = U_ZERO_ERROR;
  ucol_setText(iterator, &c, 1, &error);
  std::vector<Element> elements;
  for (std::int32_t order; (order = ucol_next(iterator, &error)) != UCOL_NULLORDER;) {
    std::uint32_t const u = order;
    std::uint32_t const primary = u >> 16;
    std::uint32_t const secondary = (u >> 8) & 0xFF;
    if ((u & 0xC0) == 0xC0 && !elements.empty()) {
      // The second half of a long element.
      elements.back().primary |= primary;
      elements.back().secondary |= secondary;
    } else {
      elements.push_back({primary << 16, secondary << 8});
    }
  }
  return elements;
}

static Table MakeCollation(char const* locale) {
  UErrorCode error = U_ZERO_ERROR;
  UCollator* const collator = ucol_open(locale, &error);
  ucol_setAttribute(collator, UCOL_ALTERNATE_HANDLING, UCOL_NON_IGNORABLE, &error);
  ucol_setStrength(collator, UCOL_PRIMARY);
  UCollationElements* const iterator = ucol_openElements(collator, u"a", 1, &error);

  // A weight, or the weights of a Hangul syllable together, and the first character that has just these.
  using Weights = std::vector<std::uint32_t>;
  std::vector<std::vector<Element>> all(kCharacters);
  std::map<Weights, char16_t> first;
  std::vector<std::uint32_t> accents;
  std::vector<std::uint32_t> primaries;
  for (unsigned i = 0; i < kCharacters; ++i) {
    if (i >= 0xD800 && i < 0xE000) continue;
    all[i] = ElementsOf(iterator, static_cast<char16_t>(i));
    Weights weights;
    for (Element const& element : all[i]) {
      if (element.primary) weights.push_back(element.primary);
      accents.push_back(element.secondary);
    }
    primaries.insert(primaries.end(), weights.begin(), weights.end());
    if (weights.size() == 1 || (i >= 0xAC00 && i <= 0xD7A3 && weights.size() > 1)) {
      first.try_emplace(weights, static_cast<char16_t>(i));
    }
  }
  std::vector<std::pair<Weights, char16_t>> order(first.begin(), first.end());
  std::stable_sort(order.begin(), order.end(),
                   [&](auto& a, auto& b) { return ucol_strcoll(collator, &a.second, 1, &b.second, 1) < 0; });
  // Weights found only in expansions follow the next lower one.
  std::sort(primaries.begin(), primaries.end());
  primaries.erase(std::unique(primaries.begin(), primaries.end()), primaries.end());
  for (std::uint32_t primary : primaries) {
    if (first.count({primary})) continue;
    auto best = order.end();
    for (auto i = order.begin(); i != order.end(); ++i) {
      if (i->first.size() == 1 && i->first[0] < primary &&
          (best == order.end() || i->first[0] > best->first[0]))
        best = i;
    }
    order.insert(best == order.end() ? order.begin() : best + 1, {{primary}, 0});
  }
  std::map<Weights, Unit> unitOf;
  Unit next = 0x0100;
  for (auto const& entry : order) unitOf[entry.first] = next++;
  std::sort(accents.begin(), accents.end());
  accents.erase(std::unique(accents.begin(), accents.end()), accents.end());
  std::erase(accents, 0x0500u);
  std::erase(accents, 0u);
  auto const accentOf = [&](std::uint32_t secondary) -> Unit {
    if (secondary == 0x0500 || secondary == 0) return 0;
    return static_cast<Unit>(1 +
                             (std::lower_bound(accents.begin(), accents.end(), secondary) - accents.begin()));
  };

  Table table;
  std::map<std::vector<Weight>, Unit> lists;
  for (unsigned i = 0; i < kCharacters; ++i) {
    std::vector<Element> const& elements = all[i];
    std::vector<Weight> weights;
    for (std::size_t k = 0; k < elements.size();) {
      std::size_t length = 1;
      if (elements[k].primary) {
        for (std::size_t most = std::min<std::size_t>(3, elements.size() - k); most > 1; --most) {
          Weights together;
          for (std::size_t j = 0; j < most; ++j) together.push_back(elements[k + j].primary);
          if (unitOf.count(together)) {
            length = most;
            break;
          }
        }
      }
      Weights together;
      for (std::size_t j = 0; j < length; ++j) together.push_back(elements[k + j].primary);
      Unit accent = 0;
      for (std::size_t j = 0; j < length; ++j) accent = std::max(accent, accentOf(elements[k + j].secondary));
      weights.push_back({elements[k].primary ? unitOf[together] : Unit(0), accent});
      k += length;
    }
    if (i >= 0xD800 && i < 0xE000) weights = {{0xFDFF, 0}};
    if (weights.empty()) weights = {{0, 0}};
    if (weights.size() == 1) {
      table.units[i] = weights[0].unit;
      table.accents[i] = weights[0].accent;
      continue;
    }
    auto const [entry, isNew] = lists.try_emplace(weights, static_cast<Unit>(table.lists.size()));
    if (isNew) table.lists.push_back(weights);
    table.units[i] = 0xFFFF;
    table.accents[i] = entry->second;
  }
  std::printf("%s: last unit %04X, %zu accents, %zu lists\n", locale, next - 1, accents.size(),
              table.lists.size());
  ucol_closeElements(iterator);
  ucol_close(collator);
  return table;
}

static void PutHalves(std::string& out, std::vector<Unit> const& values) {
  for (Unit value : values) out += static_cast<char>(value);
  for (Unit value : values) out += static_cast<char>(value >> 8);
}

static void Put16(std::string& out, unsigned value) {
  out += static_cast<char>(value);
  out += static_cast<char>(value >> 8);
}

static void Put32(std::string& out, std::uint32_t value) {
  Put16(out, value & 0xFFFF);
  Put16(out, value >> 16);
}

static std::string Pack(std::string const& data) {
  uLongf size = compressBound(data.size());
  std::string packed(size, 0);
  compress2(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<Bytef const*>(data.data()),
            data.size(), 9);
  packed.resize(size);
  return packed;
}

static std::string PackTable(Table const& table, Table const* english) {
  std::vector<Unit> units = table.units;
  std::vector<Unit> accents = table.accents;
  for (unsigned i = 0; english && i < kCharacters; ++i) {
    units[i] = static_cast<Unit>(units[i] - english->units[i]);
    accents[i] = static_cast<Unit>(accents[i] - english->accents[i]);
  }
  std::string data;
  PutHalves(data, units);
  PutHalves(data, accents);
  Put16(data, static_cast<unsigned>(table.lists.size()));
  for (auto const& list : table.lists) {
    data += static_cast<char>(list.size());
    for (Weight const& weight : list) {
      Put16(data, weight.unit);
      Put16(data, weight.accent);
    }
  }
  return Pack(data);
}

static std::string MakeCollationFile() {
  struct {
    unsigned char type;
    char const* locale;
  } const languages[] = {
      {21, "en"}, {4, "root"}, {17, "hr"}, {18, "cs"}, {19, "da"}, {20, "nl"}, {22, "et"},      {23, "fi"},
      {24, "ca"}, {25, "fr"},  {26, "de"}, {27, "el"}, {28, "hu"}, {29, "is"}, {30, "it"},      {31, "ja"},
      {32, "nb"}, {33, "lt"},  {34, "pt"}, {35, "pl"}, {36, "ru"}, {37, "sk"}, {38, "sl"},      {39, "es"},
      {40, "lv"}, {41, "sv"},  {42, "ro"}, {43, "tr"}, {44, "uk"}, {45, "zh"}, {46, "zh_Hant"}, {47, "ar"},
      {48, "he"}, {49, "th"},  {50, "vi"}, {51, "hi"}, {52, "bg"}, {53, "sr"}, {54, "id"},      {76, "ko"}};
  constexpr std::uint32_t kCount = sizeof languages / sizeof languages[0];
  Table const english = MakeCollation("en");
  std::string index;
  std::string data;
  std::map<std::string, std::uint32_t> known;  // languages that sort alike share their data
  Put32(index, kCount);
  for (auto const& language : languages) {
    bool const isEnglish = language.type == 21;
    std::string const packed =
        PackTable(isEnglish ? english : MakeCollation(language.locale), isEnglish ? nullptr : &english);
    std::uint32_t const at = 4 + 9 * kCount + static_cast<std::uint32_t>(data.size());
    auto const [entry, isNew] = known.try_emplace(packed, at);
    if (isNew) data += packed;
    index += static_cast<char>(language.type);
    Put32(index, entry->second);
    Put32(index, static_cast<std::uint32_t>(packed.size()));
  }
  return index + data;
}

static unsigned CategoryOf(UChar32 c) {
  static unsigned char const categories[] = {
      0,  1,  2,  3,  14, 15,  // unassigned, upper, lower, title case, modifier letter, other letter
      16, 17, 18,              // marks: nonspacing, enclosing, spacing
      4,  5,  6,               // decimal digit, letter number, other number
      7,  8,  9,               // space, line, paragraph separator
      10, 11, 12, 13,          // control, format, private, surrogate
      19, 20, 21, 22, 23,      // punctuation: dash, start, end, connector, other
      26, 27, 28, 29,          // symbols: math, currency, modifier, other
      24, 25};                 // punctuation: initial, final
  return categories[u_charType(c)];
}

static std::string MakeCharacterFile() {
  UErrorCode error = U_ZERO_ERROR;
  UNormalizer2 const* const nfkd = unorm2_getNFKDInstance(&error);
  std::string data;
  for (unsigned c = 0; c < kCharacters; ++c) data += static_cast<char>(CategoryOf(c));
  for (unsigned c = 0; c < kCharacters; ++c)
    data += static_cast<char>(u_charDigitValue(c) < 0 ? 255 : u_charDigitValue(c));
  std::vector<Unit> fold(kCharacters), foldAll(kCharacters), lower(kCharacters), upper(kCharacters);
  auto const difference = [](UChar32 to, unsigned c) {
    return static_cast<Unit>(to < 0 || to > 0xFFFF ? 0 : to - c);
  };
  for (unsigned c = 0; c < kCharacters; ++c) {
    fold[c] = difference(u_foldCase(c, U_FOLD_CASE_DEFAULT), c);
    lower[c] = difference(u_tolower(c), c);
    upper[c] = difference(u_toupper(c), c);
    UChar32 all = c;
    if (c < 0xD800 || c >= 0xE000) {
      char16_t parts[32];
      int const count = unorm2_getDecomposition(nfkd, c, parts, 32, &error);
      // One character with marks is that character; what stands for several stays.
      if (count > 0 &&
          std::all_of(parts + 1, parts + count, [](char16_t p) { return u_getCombiningClass(p) != 0; }))
        all = parts[0];
      if (all >= 0x30A1 && all <= 0x30F6) all -= 0x60;
      all = u_foldCase(all, U_FOLD_CASE_DEFAULT);
    }
    foldAll[c] = difference(all, c);
  }
  for (auto const* values : {&fold, &foldAll, &lower, &upper}) PutHalves(data, *values);
  return Pack(data);
}

int main(int count, char** arguments) {
  std::string const folder = count > 1 ? arguments[1] : ".";
  std::string const characters = MakeCharacterFile();
  std::string const collation = MakeCollationFile();
  std::ofstream(folder + "/CharacterTables.bin", std::ios::binary) << characters;
  std::ofstream(folder + "/CollationTables.bin", std::ios::binary) << collation;
  std::printf("%zu and %zu bytes\n", characters.size(), collation.size());
}
