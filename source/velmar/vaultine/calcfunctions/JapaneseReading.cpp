#include "vaultine/calcfunctions/JapaneseReading.h"

#include <dlfcn.h>
#include <mecab.h>

#include <mutex>
#include <string>

#include "support/Unicode.h"

namespace Velmar {

void AppendHalfWidth(unistring& out, char16_t c) {
  char16_t units[2];
  int const count = Unicode::GetAsKanaHankaku(c, units);
  out += count > 0 ? unistring(units, static_cast<std::size_t>(count)) : unistring(1, c);
}

namespace {

// The dictionary, for one text at a time.
class Dictionary {
public:
  static Dictionary& Get() {
    static auto* const dictionary = new Dictionary;  // never closed: threads may end late
    return *dictionary;
  }

  // Calls `use` with each word, the white space before it, and its reading in katakana, if it has one.
  template <class Use>
  void ForEachWord(std::string const& text, Use&& use) {
    std::lock_guard const lock(mMutex);
    if (!mTagger) return;
    char const* end = text.data();
    for (mecab_node_t const* node = mParse(mTagger, text.data(), text.size()); node; node = node->next) {
      if (node->stat == MECAB_BOS_NODE || node->stat == MECAB_EOS_NODE) continue;
      use(std::string_view(end, static_cast<std::size_t>(node->surface - end)),
          std::string_view(node->surface, node->length), GetReading(node->feature));
      end = node->surface + node->length;
    }
    use(std::string_view(end, static_cast<std::size_t>(text.data() + text.size() - end)), std::string_view(),
        std::string_view());
  }

private:
  using New = decltype(&mecab_new2);
  using Parse = decltype(&mecab_sparse_tonode2);

  Dictionary() {
    void* const library = ::dlopen("libmecab.so.2", RTLD_NOW | RTLD_LOCAL);
    if (!library) return;
    auto const open = reinterpret_cast<New>(::dlsym(library, "mecab_new2"));
    mParse = reinterpret_cast<Parse>(::dlsym(library, "mecab_sparse_tonode2"));
    if (open && mParse) mTagger = open("");
  }

  // The eighth of the values that the dictionary has for a word.
  static std::string_view GetReading(std::string_view feature) {
    constexpr int kReading = 7;
    for (int i = 0; i < kReading; ++i) {
      std::size_t const comma = feature.find(',');
      if (comma == feature.npos) return {};
      feature.remove_prefix(comma + 1);
    }
    return feature.substr(0, feature.find(','));
  }

  std::mutex mMutex;
  Parse mParse = nullptr;
  mecab_t* mTagger = nullptr;
};

// Latin, Korean, Arabic and the like are no Japanese, wherever they stand.
bool IsJapanese(char16_t c) {
  constexpr struct {
    char16_t first;
    char16_t last;
  } kOthers[] = {{0x3105, 0x312D}, {0x3131, 0x3163}, {0x3200, 0x321C}, {0x3261, 0x327B}, {0xAC00, 0xD7A3},
                 {0xFB20, 0xFDFD}, {0xFE70, 0xFEFC}, {0xFEFF, 0xFF5E}, {0xFFA0, 0xFFDC}};
  for (auto const& other : kOthers) {
    if (c >= other.first && c <= other.last) return false;
  }
  return c >= 0x3001;
}

template <class Convert>
unistring Change(unistring text, Convert&& convert) {
  for (char16_t& c : text) convert(c);
  return text;
}

unistring AsHalfWidth(unistring const& katakana) {
  unistring out;
  for (char16_t const c : katakana) AppendHalfWidth(out, c);
  return out;
}

enum Kind { kHiragana = 1, kKatakana, kLatin, kHalfKatakana, kHalfLatin };

unistring ConvertReading(unistring const& katakana, int kind) {
  if (kind == kKatakana) return katakana;
  if (kind == kHalfKatakana) return AsHalfWidth(katakana);
  if (kind == kHalfLatin) return Romanise(AsHalfWidth(katakana));
  if (kind == kLatin) return Change(Romanise(AsHalfWidth(katakana)), Unicode::GetAsRomanZenkaku);
  return Change(katakana, [](char16_t& c) {
    bool used = false;
    Unicode::GetAsHiragana(c, 0, used);
  });
}

unistring ConvertOther(unistring const& text, int kind) {
  if (kind == kHalfKatakana || kind == kHalfLatin) return Change(text, Unicode::GetAsRomanHankaku);
  return kind >= kHiragana && kind <= kLatin ? Change(text, Unicode::GetAsRomanZenkaku) : text;
}

}  // namespace

static void AppendReading(std::u16string_view text, int kind, unistring& result) {
  std::string const bytes = unistring(text).ToUTF8();
  Dictionary::Get().ForEachWord(bytes, [&](auto space, auto word, auto reading) {
    unistring const shown = unistring::FromUTF8(word);
    bool const isJapanese = std::any_of(shown.begin(), shown.end(), IsJapanese);
    result += ConvertOther(unistring::FromUTF8(space), kind);
    if (!isJapanese) {
      result += ConvertOther(shown, kind);
    } else if (reading.empty()) {  // a word that it doesn't know may be kana
      result += ConvertReading(Change(shown, Unicode::GetAsKatakana), kind);
    } else {
      result += ConvertReading(unistring::FromUTF8(reading), kind);
    }
  });
}

// A line, or the sentences or words of a long one that are not too much for one look into the dictionary: that needs memory for each
// character, and, where no word ends, time for each two of them. Amid a word it would be read otherwise; behind を none goes on.
static std::u16string_view GetPart(std::u16string_view text) {
  constexpr std::size_t kMost = 2000;
  std::u16string_view const part = text.substr(0, kMost);
  if (std::size_t const line = part.find(u'\r'); line != part.npos) return part.substr(0, line + 1);
  if (part.size() == text.size()) return part;
  for (char16_t const* const ends : {u"。！？", u"、，・　 ", u"を"}) {
    if (std::size_t const end = part.find_last_of(ends); end != part.npos) return part.substr(0, end + 1);
  }
  return part.substr(0, kMost - Unicode::IsHighSurrogate(part.back()));
}

unistring GetJapaneseReading(std::u16string_view text, int kind) {
  unistring result;
  while (!text.empty()) {
    std::u16string_view const part = GetPart(text);
    AppendReading(part, kind, result);
    text.remove_prefix(part.size());
  }
  return result;
}

// --- Latin letters -----------------------------------------------------------------------------------------

unistring Romanise(std::u16string_view kana) {
  constexpr char16_t kFirst = 0xFF66;
  constexpr char16_t kVoiced = 0xFF9E;
  constexpr char16_t kSemiVoiced = 0xFF9F;
  constexpr char16_t kSmallTsu = 0xFF6F;
  constexpr char const* kPlain[] = {
      "wo",  "a",  "i",  "u",  "e",  "o",  "ya", "yu", "yo",  "tsu", "-",  "a",  "i",  "u",
      "e",   "o",  "ka", "ki", "ku", "ke", "ko", "sa", "shi", "su",  "se", "so", "ta", "chi",
      "tsu", "te", "to", "na", "ni", "nu", "ne", "no", "ha",  "hi",  "hu", "he", "ho", "ma",
      "mi",  "mu", "me", "mo", "ya", "yu", "yo", "ra", "ri",  "ru",  "re", "ro", "wa", "n"};
  static_assert(std::size(kPlain) == kVoiced - kFirst);
  constexpr char const* kVoicedFromKa[] = {"ga", "gi", "gu", "ge", "go", "za", "ji", "zu",
                                           "ze", "zo", "da", "ji", "zu", "de", "do"};
  constexpr char const* kVoicedFromHa[] = {"ba", "bi", "bu", "be", "bo"};
  constexpr char const* kSemiVoicedFromHa[] = {"pa", "pi", "pu", "pe", "po"};
  constexpr char16_t kKa = u'ｶ';
  constexpr char16_t kHa = u'ﾊ';
  auto const at = [&](std::size_t i) { return i < kana.size() ? kana[i] : u'\0'; };
  auto const isKana = [](char16_t c) { return c >= kFirst && c < kVoiced; };
  // The spelling of one sound, and how many characters it takes.
  auto const spell = [&](std::size_t i, std::size_t& used) -> std::string {
    char16_t const c = at(i);
    used = 2;
    if (at(i + 1) == kVoiced && c >= kKa && c < kKa + 15) return kVoicedFromKa[c - kKa];
    if (at(i + 1) == kVoiced && c >= kHa && c < kHa + 5) return kVoicedFromHa[c - kHa];
    if (at(i + 1) == kSemiVoiced && c >= kHa && c < kHa + 5) return kSemiVoicedFromHa[c - kHa];
    used = 1;
    return isKana(c) ? kPlain[c - kFirst] : "";
  };
  std::string out;
  for (std::size_t i = 0; i < kana.size();) {
    std::size_t used = 1;
    std::string sound = spell(i, used);
    char16_t const small = at(i + used);
    std::size_t unused = 0;
    if (at(i) == kSmallTsu && isKana(at(i + 1))) {
      std::string const next = spell(i + 1, unused);
      if (next.size() > 1) sound = next[0];  // a doubled consonant
    } else if (small >= u'ｬ' && small <= u'ｮ' && sound.size() > 1 && sound.back() == 'i') {
      sound.pop_back();  // ki and a small ya: kya; shi, chi and ji lose their y
      if (sound != "sh" && sound != "ch" && sound != "j") sound += 'y';
      sound += "auo"[small - u'ｬ'];
      ++used;
    }
    out += sound;
    i += used;
  }
  return unistring::FromASCII(out);
}

}  // namespace Velmar
