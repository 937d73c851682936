#include "support/Unicode.h"

#include <algorithm>

#include "support/ErrorCodes.h"
#include "support/FrozenTables.h"

namespace Velmar::Unicode {

char16_t FoldAll(char16_t c) noexcept { return gCharacterTables.foldAll[c]; }
char16_t ToLower(char16_t c) noexcept { return gCharacterTables.lower[c]; }
char16_t ToUpper(char16_t c) noexcept { return gCharacterTables.upper[c]; }

int GetNumericValue(char16_t c) noexcept {
  int const value = gCharacterTables.digit[c];
  return value == 255 ? -1 : value;
}

// --- Characters as people count them -----------------------------------------------------------------------

namespace {

constexpr char16_t kZeroWidthJoiner = 0x200D;
constexpr bool IsJoiner(char16_t c) noexcept { return c == 0x200C || c == kZeroWidthJoiner; }

// Hangul: leading consonants, vowels, trailing consonants, and syllables with and without a trailing one.
enum class Hangul { kNone, kLeading, kVowel, kTrailing, kOpenSyllable, kSyllable };

Hangul GetHangul(char16_t c) noexcept {
  if (c < 0x1100) return Hangul::kNone;
  if (c < 0x1160 || (c >= 0xA960 && c < 0xA97D)) return Hangul::kLeading;
  if (c < 0x11A8 || (c >= 0xD7B0 && c < 0xD7C7)) return Hangul::kVowel;
  if (c < 0x1200 || (c >= 0xD7CB && c < 0xD7FC)) return Hangul::kTrailing;
  if (c >= 0xAC00 && c < 0xD7A4) return (c - 0xAC00) % 28 == 0 ? Hangul::kOpenSyllable : Hangul::kSyllable;
  return Hangul::kNone;
}

}  // namespace

bool IsComplexGraphemeBreak(char16_t unit, char16_t next) noexcept {
  if (next < 0x01AA) return next != u'\n' || unit != u'\r';
  if (IsMark(next) || IsJoiner(next)) return false;
  bool const isSurrogate = GetCategory(next) == kSurrogate;
  if (unit == kZeroWidthJoiner) return !isSurrogate && GetCategory(next) < kFirstSymbol;
  if (isSurrogate) return !(IsHighSurrogate(unit) && IsLowSurrogate(next));
  Hangul const after = GetHangul(next);
  if (after == Hangul::kNone) return true;
  switch (GetHangul(unit)) {
    case Hangul::kLeading:
      return after == Hangul::kTrailing;
    case Hangul::kOpenSyllable:
    case Hangul::kVowel:
      return after != Hangul::kVowel && after != Hangul::kTrailing;
    case Hangul::kSyllable:
    case Hangul::kTrailing:
      return after != Hangul::kTrailing;
    default:
      return true;
  }
}

std::size_t CountGraphemes(std::u16string_view text) noexcept {
  std::size_t count = text.empty() ? 0 : 1;
  for (std::size_t i = 1; i < text.size(); ++i) {
    bool const isPlain = text[i] != u'\n' && text[i] < 0x01AA;
    count += isPlain || IsComplexGraphemeBreak(text[i - 1], text[i]);
  }
  return count;
}

void TruncateGraphemes(unistring& text, std::size_t most) {
  std::size_t count = 0;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (i == 0 || IsComplexGraphemeBreak(text[i - 1], text[i])) ++count;
    if (count > most) {
      text.resize(i);
      return;
    }
  }
}

// --- Trimming and filling in -------------------------------------------------------------------------------

bool IsLeadingTrailingSpace(char16_t c) noexcept {
  Category const category = GetCategory(c);
  return (category >= kSpace && category <= kParagraphSeparator) || (c >= 9 && c <= 13);
}

void StripLeadingSpaces(unistring& text) {
  text.erase(text.begin(), std::find_if_not(text.begin(), text.end(), IsLeadingTrailingSpace));
}

void StripTrailingSpaces(unistring& text) {
  while (!text.empty() && IsLeadingTrailingSpace(text.back())) text.pop_back();
}

void StripLeadingCharacter(unistring& text, char16_t c) {
  text.erase(0, std::min(text.find_first_not_of(c), text.size()));
}

void StripTrailingCharacter(unistring& text, char16_t c) {
  while (!text.empty() && text.back() == c) text.pop_back();
}

unistring ParamText(std::u16string_view frame, std::vector<unistring> const& texts) {
  unistring result;
  for (std::size_t i = 0; i < frame.size(); ++i) {
    if (frame[i] == 0x7F && i + 1 < frame.size() && frame[i + 1] >= u'0' && frame[i + 1] <= u'9') {
      std::size_t const number = frame[++i] - u'0';
      if (number < texts.size()) result += texts[number];
    } else {
      result += frame[i];
    }
  }
  return result;
}

int ASCIIAlphaNumeric(std::u16string_view text) noexcept {
  return std::all_of(text.begin(), text.end(),
                     [](char16_t c) {
                       char16_t const lower = c | 32;
                       return (c >= u'0' && c <= u'9') || (c < 128 && lower >= u'a' && lower <= u'z');
                     })
             ? 0
             : kErrorNotPlain;
}

int StringCaseCompare(char16_t const* a, std::size_t lengthA, char16_t const* b,
                      std::size_t lengthB) noexcept {
  std::size_t const both = std::min(lengthA, lengthB);
  for (std::size_t i = 0; i < both; ++i) {
    if (a[i] == b[i]) continue;
    int const difference = FoldCase(a[i]) - FoldCase(b[i]);
    if (difference) return difference < 0 ? -1 : 1;
  }
  return lengthA == lengthB ? 0 : lengthA < lengthB ? -1 : 1;
}

// --- Words -------------------------------------------------------------------------------------------------

namespace {

constexpr bool IsBetween(char16_t c, char16_t first, char16_t last) noexcept {
  return c >= first && c <= last;
}

constexpr bool IsKanji(char16_t c) noexcept {
  return IsBetween(c, 0x3005, 0x3007) || IsBetween(c, 0x3400, 0x4DBF) || IsBetween(c, 0x4E00, 0x9FFF) ||
         IsBetween(c, 0xF900, 0xFAFF) ||
         IsBetween(c, 0xD840, 0xD8BF);  // the last: first halves of the rare ones
}
constexpr bool IsHiragana(char16_t c) noexcept {
  return IsBetween(c, 0x3041, 0x3096) || c == 0x309D || c == 0x309E;
}
constexpr bool IsKatakana(char16_t c) noexcept {
  return IsBetween(c, 0x30A1, 0x30FA) || IsBetween(c, 0x30FC, 0x30FE) || IsBetween(c, 0x31F0, 0x31FF) ||
         IsBetween(c, 0xFF66, 0xFF9F);
}

// Belongs to what precedes it, and begins no word.
bool IsContinuation(char16_t c) noexcept { return IsMark(c) || IsJoiner(c) || IsLowSurrogate(c); }

}  // namespace

int GetWordBreakClass(char16_t c) noexcept {
  if (c == u'\'' || c == 0x2019 || c == u'.' || c == u',') return kWordJoiner;
  if (c == u'_' || IsJoiner(c)) return kWordLetter;
  if (c >= 0x3000) {
    if (IsKanji(c)) return kWordKanji;
    if (IsHiragana(c)) return kWordHiragana;
    if (IsKatakana(c)) return kWordKatakana;
    if (IsBetween(c, 0xD83C, 0xD83E)) return kWordSign;  // first halves of emoji and other pictures
  }
  Category const category = GetCategory(c);
  if (category == kUnassigned || (category >= kSpace && category <= kFormat)) return kWordSpace;
  return category >= kFirstPunctuation ? kWordSign : kWordLetter;
}

int GetWordBreakClassRev(char16_t c) noexcept {
  int const found = GetWordBreakClass(c);
  return found == kWordKanji || found == kWordKatakana || found == kWordJoiner ? found : 0;
}

bool FindWord(std::u16string_view text, std::size_t from, std::size_t& begin, std::size_t& end) noexcept {
  auto const isWord = [](int found) { return found >= kWordLetter && found <= kWordKatakana; };
  std::size_t i = from;
  while (i < text.size() && (IsContinuation(text[i]) || !isWord(GetWordBreakClass(text[i])))) ++i;
  if (i >= text.size()) return false;
  int const word = GetWordBreakClass(text[i]);
  begin = i;
  for (++i; i < text.size(); ++i) {
    char16_t const c = text[i];
    if (IsContinuation(c)) continue;
    // The long-vowel mark belongs to whichever kana it follows.
    if (c == 0x30FC && (word == kWordHiragana || word == kWordKatakana)) continue;
    int const found = GetWordBreakClass(c);
    if (found == word) continue;
    if (found != kWordJoiner || word != kWordLetter || i + 1 >= text.size() ||
        GetWordBreakClass(text[i + 1]) != kWordLetter)
      break;
    bool const digits = GetNumericValue(text[i - 1]) >= 0 && GetNumericValue(text[i + 1]) >= 0;
    bool const letters = GetNumericValue(text[i - 1]) < 0 && GetNumericValue(text[i + 1]) < 0;
    if (c == u'.' || c == u',' ? !digits : !letters) break;
  }
  end = i;
  return true;
}

// --- Japanese ----------------------------------------------------------------------------------------------

namespace {

// Half-width kana from U+FF61 on, as the full-width ones they stand for.
constexpr char16_t kZenkaku[] =
    u"。「」、・ヲァィゥェォャュョッーアイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモ"
    u"ヤユヨラリルレロワン゛゜";
constexpr char16_t kVoicedHankaku = 0xFF9E;
constexpr char16_t kSemiVoicedHankaku = 0xFF9F;
constexpr char16_t kDigits[] = u"〇一二三四五六七八九";
constexpr char16_t kOldDigits[] = u"零壱弐参四伍六七八九";

// カ to ガ and ハ to バ or パ; 0 when there is no such kana.
char16_t WithMark(char16_t kana, char16_t mark) noexcept {
  bool const semi = mark == kSemiVoicedHankaku || mark == 0x309C;
  if (!semi && mark != kVoicedHankaku && mark != 0x309B) return 0;
  if (kana >= 0x30CF && kana <= 0x30DB && (kana - 0x30CF) % 3 == 0)
    return static_cast<char16_t>(kana + (semi ? 2 : 1));
  if (semi) return 0;
  if (kana == 0x30A6) return 0x30F4;
  if (kana >= 0x30AB && kana <= 0x30C1 && kana % 2 == 1) return kana + 1;
  if (kana == 0x30C4 || kana == 0x30C6 || kana == 0x30C8) return kana + 1;
  if (kana == 0x30EF || kana == 0x30F2) return kana + 8;
  return 0;
}

}  // namespace

bool GetAsKatakana(char16_t& c) noexcept {
  if (!((c >= 0x3041 && c <= 0x3096) || c == 0x309D || c == 0x309E)) return false;
  c = static_cast<char16_t>(c + 0x60);
  return true;
}

bool GetAsKanaZenkaku(char16_t& c, char16_t next, bool& used) noexcept {
  used = false;
  if (c < 0xFF61 || c > 0xFF9F) return false;
  c = kZenkaku[c - 0xFF61];
  if (next == kVoicedHankaku || next == kSemiVoicedHankaku) {
    if (char16_t const marked = WithMark(c, next)) {
      c = marked;
      used = true;
    }
  }
  return true;
}

bool GetAsHiragana(char16_t& c, char16_t next, bool& used) noexcept {
  bool const wasHalf = GetAsKanaZenkaku(c, next, used);
  if (!((c >= 0x30A1 && c <= 0x30F6) || c == 0x30FD || c == 0x30FE)) return wasHalf;
  c = static_cast<char16_t>(c - 0x60);
  return true;
}

int GetAsKanaHankaku(char16_t c, char16_t out[2]) noexcept {
  if (c < 0x3001 || c > 0x30FC) return 0;
  std::u16string_view const full(kZenkaku);
  if (std::size_t const at = full.find(c); at != full.npos) {
    out[0] = static_cast<char16_t>(0xFF61 + at);
    return 1;
  }
  for (std::size_t i = 0; i < full.size(); ++i) {
    for (char16_t const mark : {kVoicedHankaku, kSemiVoicedHankaku}) {
      if (WithMark(full[i], mark) != c) continue;
      out[0] = static_cast<char16_t>(0xFF61 + i);
      out[1] = mark;
      return 2;
    }
  }
  return 0;
}

bool GetAsRomanHankaku(char16_t& c) noexcept {
  char16_t const before = c;
  c = ConvertToASCII(c);
  return c != before;
}

bool GetAsRomanZenkaku(char16_t& c) noexcept {
  if (c < 0x20 || c > 0x7E) return false;
  c = c == u' ' ? char16_t{0x3000} : static_cast<char16_t>(c + 0xFEE0);
  return true;
}

bool GetAsKanjiNumeral(char16_t& c) noexcept {
  int const value = GetNumericValue(c);
  if (value < 0) return false;
  c = kDigits[value];
  return true;
}

bool GetAsOldKanjiNumeral(char16_t& c) noexcept {
  int const value = GetNumericValue(c);
  if (value < 0) return false;
  c = kOldDigits[value];
  return true;
}

}  // namespace Velmar::Unicode
