#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

// What is known of characters. The tables behind it are frozen: keys in files depend on them.
namespace Unicode {

inline unistring const kEmptyString;

enum Encoding : int {
  kISO8859_1 = 0,
  kUTF8 = 1,
  kUnknown = 2,
  // The others, from 3 on, stand in Encodings.cpp.
  kUTF16BigEndian = 10,
  kUTF16LittleEndian = 11,
  kUTF16 = 39,  // in the machine's order
};

enum Category : std::uint8_t {
  kUnassigned = 0,
  kUpperCase = 1,
  kLowerCase = 2,
  kTitleCase = 3,
  kDecimalDigit = 4,
  kLetterNumber = 5,
  kOtherNumber = 6,
  kSpace = 7,
  kLineSeparator = 8,
  kParagraphSeparator = 9,
  kControl = 10,
  kFormat = 11,
  kPrivate = 12,
  kSurrogate = 13,
  kModifierLetter = 14,
  kOtherLetter = 15,
  kFirstMark = 16,
  kLastMark = 18,
  kFirstPunctuation = 19,
  kLastPunctuation = 25,
  kFirstSymbol = 26,
  kLastSymbol = 29,
};

// By high and low byte: gCategoryTable[c >> 8][c & 0xFF].
VELMAR_EXPORT extern std::uint8_t const (*const gCategoryTable)[256];
inline Category GetCategory(char16_t c) noexcept {
  return static_cast<Category>(gCategoryTable[c >> 8][c & 0xFF]);
}
inline bool IsNumber(char16_t c) noexcept {
  return GetCategory(c) >= kDecimalDigit && GetCategory(c) <= kOtherNumber;
}
inline bool IsMark(char16_t c) noexcept {
  return GetCategory(c) >= kFirstMark && GetCategory(c) <= kLastMark;
}

VELMAR_EXPORT extern char16_t const* const gFoldTable;
inline char16_t FoldCase(char16_t c) noexcept { return gFoldTable[c]; }  // towards lower case
VELMAR_EXPORT char16_t FoldAll(char16_t c) noexcept;  // also without accent, width and kana kind
VELMAR_EXPORT char16_t ToLower(char16_t c) noexcept;
VELMAR_EXPORT char16_t ToUpper(char16_t c) noexcept;
VELMAR_EXPORT int GetNumericValue(char16_t c) noexcept;  // of a decimal digit of any script; -1 for others
// Full-width forms of ASCII to ASCII, and the ideographic space to a space; all else stays.
inline char16_t ConvertToASCII(char16_t c) noexcept {
  return c >= 0xFF01 && c <= 0xFF5E ? static_cast<char16_t>(c - 0xFEE0) : c == 0x3000 ? u' ' : c;
}

inline char16_t NybbleToHex(unsigned value) noexcept {
  return static_cast<char16_t>(value < 10 ? u'0' + value : u'A' + value - 10);
}
inline int DecodeHexNybble(char16_t c) noexcept {
  if (c >= u'0' && c <= u'9') return c - u'0';
  char16_t const lower = c | 32;
  return lower >= u'a' && lower <= u'f' && c < 128 ? lower - u'a' + 10 : -1;
}

inline bool IsHighSurrogate(char16_t c) noexcept { return (c & 0xFC00) == 0xD800; }
inline bool IsLowSurrogate(char16_t c) noexcept { return (c & 0xFC00) == 0xDC00; }

// Whether a new character, as people count them, begins between two units: the one rule by which the engine
// counts characters. Where `next` is neither U+000A nor at least U+01AA there is always one, so that callers
// can do without.
VELMAR_EXPORT bool IsComplexGraphemeBreak(char16_t unit, char16_t next) noexcept;
VELMAR_EXPORT std::size_t CountGraphemes(std::u16string_view text) noexcept;
VELMAR_EXPORT void TruncateGraphemes(unistring& text, std::size_t most);

VELMAR_EXPORT bool IsLeadingTrailingSpace(char16_t c) noexcept;
VELMAR_EXPORT void StripLeadingSpaces(unistring& text);
VELMAR_EXPORT void StripTrailingSpaces(unistring& text);
VELMAR_EXPORT void StripLeadingCharacter(unistring& text, char16_t c);
VELMAR_EXPORT void StripTrailingCharacter(unistring& text, char16_t c);

// Replaces U+007F and a digit, counted from 0, by the texts.
VELMAR_EXPORT unistring ParamText(std::u16string_view frame, std::vector<unistring> const& texts);
VELMAR_EXPORT int ASCIIAlphaNumeric(
    std::u16string_view text) noexcept;  // 0, or 19 when other characters are in it
VELMAR_EXPORT int StringCaseCompare(char16_t const* a, std::size_t lengthA, char16_t const* b,
                                    std::size_t lengthB) noexcept;

// One character, a pair counting as one, as UTF-8. Returns the units read, 0 for half a pair.
VELMAR_EXPORT std::size_t ConvertFromUTF16(char16_t const* text, std::size_t count, std::string& out);

// kUnknown for a name that it does not know.
VELMAR_EXPORT Encoding GetEncodingFromIANAName(std::u16string_view name);
VELMAR_EXPORT unistring GetEncodingIANAName(Encoding encoding);

// --- Words -------------------------------------------------------------------------------------------------
// Frozen like the tables: word indexes are stored.

enum WordBreakClass : int {
  kWordSpace = 0,   // end of text, white space, controls
  kWordSign = 1,    // other punctuation and symbols
  kWordLetter = 2,  // letters, digits and "_" of all scripts without a class of their own
  kWordKanji = 3,
  kWordHiragana = 4,
  kWordKatakana = 5,
  kWordJoiner = 6,  // ' and ’ join letters; . and , join digits
};
VELMAR_EXPORT int GetWordBreakClass(char16_t c) noexcept;
VELMAR_EXPORT int GetWordBreakClassRev(char16_t c) noexcept;  // 0 where a chunk of Japanese text may end
// The word that begins at or after `from`: false when there is none.
VELMAR_EXPORT bool FindWord(std::u16string_view text, std::size_t from, std::size_t& begin,
                            std::size_t& end) noexcept;

// --- Japanese ----------------------------------------------------------------------------------------------
// Each tells whether the character converts.

VELMAR_EXPORT bool GetAsKatakana(char16_t& c) noexcept;
VELMAR_EXPORT bool GetAsHiragana(char16_t& c, char16_t next, bool& used) noexcept;
VELMAR_EXPORT int GetAsKanaHankaku(char16_t c, char16_t out[2]) noexcept;  // how many units it takes; 0: none
// `used` tells that a voiced mark was taken with it.
VELMAR_EXPORT bool GetAsKanaZenkaku(char16_t& c, char16_t next, bool& used) noexcept;
VELMAR_EXPORT bool GetAsRomanHankaku(char16_t& c) noexcept;
VELMAR_EXPORT bool GetAsRomanZenkaku(char16_t& c) noexcept;
VELMAR_EXPORT bool GetAsKanjiNumeral(char16_t& c) noexcept;
VELMAR_EXPORT bool GetAsOldKanjiNumeral(char16_t& c) noexcept;

}  // namespace Unicode
}  // namespace Velmar
