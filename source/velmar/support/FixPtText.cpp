#include <algorithm>
#include <charconv>
#include <cstring>

#include "support/Characters.h"
#include "support/DecimalDigits.h"
#include "support/FixPt.h"
#include "support/Locale.h"
#include "support/TextIterator.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

constexpr int kNotADigit = 10;
constexpr std::int64_t kHugeExponent = 1'000'000'000;
constexpr int kMostDecimals = -DecimalDigits::kLowestPlace * kLimbDigits;
constexpr int kLongestText = FixPt::kMaxIntegerDigits + 2 * kMostDecimals + 16;

// 0 to 9, also for full-width digits.
unsigned GetDigitValue(char16_t c) noexcept {
  unsigned const ascii = c - u'0';
  if (ascii < 10) return ascii;
  unsigned const wide = c - u'\uFF10';
  return wide < 10 ? wide : kNotADigit;
}

// Keyboards that write wide digits write wide signs and separators, too.
char16_t ToNarrowSign(char16_t c) noexcept {
  return c >= 0xFF0B && c <= 0xFF0E ? static_cast<char16_t>(c - 0xFEE0) : c;
}

bool IsMinus(char16_t c) noexcept { return ToNarrowSign(c) == u'-' || c == 0x2212; }

bool IsDash(char16_t c) noexcept { return c >= 0x2010 && c <= 0x2015; }

bool IsSpace(char16_t c) noexcept {
  return c == u' ' || c == 0xA0 || (c >= 0x2000 && c <= 0x200A) || c == 0x202F || c == 0x205F || c == 0x3000;
}

// Languages that group digits by a space have one that is on no keyboard; people type any. So they do with apostrophes.
bool IsGrouping(char16_t c, char16_t grouping) noexcept {
  return grouping != 0 && (ToNarrowSign(c) == grouping || (IsSpace(c) && IsSpace(grouping)) ||
                           (c == 0x2019 && grouping == u'\''));
}

bool IsDigit(char16_t c) noexcept { return GetDigitValue(c) != kNotADigit; }

// The parts of a number text, found in one pass.
struct NumberScan {
  char16_t const* digits;  // from the first digit or the decimal separator
  char16_t const* end;     // behind the last one
  std::int64_t integerDigits = 0;
  std::int64_t fractionDigits = 0;
  std::int64_t significant = 0;   // digits from the first that is not 0
  std::uint64_t coefficient = 0;  // right while there are at most 18 of them
  std::int64_t exponent = 0;
  bool isGrouped = false;
  bool isGroupedOddly = false;

  void Take(unsigned digit) noexcept {
    coefficient = coefficient * 10 + digit;
    significant += coefficient != 0 || significant != 0;
  }

  // Starts at the first digit, or at the separator before it.
  void ScanDigits(char16_t const* from, char16_t const* last, FixPt::Separators separators) noexcept {
    digits = from;
    char16_t const *p = from, *group = from;
    for (; p != last; ++p) {
      unsigned const digit = GetDigitValue(*p);
      if (digit != kNotADigit) {
        Take(digit);
        ++integerDigits;
      } else if (integerDigits == 0 || p + 1 == last || !IsDigit(p[1]) ||
                 !IsGrouping(*p, separators.grouping)) {
        break;
      } else {
        isGroupedOddly |= p - group > 3 || (isGrouped ? p - group == 1 : GetDigitValue(*from) == 0);
        isGrouped = true;
        group = p + 1;
      }
    }
    isGroupedOddly |= isGrouped && p - group != 3;
    if (p != last && ToNarrowSign(*p) == separators.decimal) {
      for (++p; p != last; ++p) {
        unsigned const digit = GetDigitValue(*p);
        if (digit == kNotADigit) break;
        Take(digit);
        ++fractionDigits;
      }
    }
    end = p;
  }

  // Returns false for an exponent that breaks off at the end of the text.
  bool ScanExponent(char16_t const* last) noexcept {
    if (end == last || (*end != u'E' && *end != u'e')) return true;
    char16_t const* p = end + 1;
    bool const negative = p != last && IsMinus(*p);
    if (negative || (p != last && ToNarrowSign(*p) == u'+')) ++p;
    if (p == last) return false;
    if (!IsDigit(*p)) return true;
    for (; p != last && IsDigit(*p); ++p)
      exponent = std::min<std::int64_t>(exponent * 10 + GetDigitValue(*p), kHugeExponent);
    if (negative) exponent = -exponent;
    isGroupedOddly |= isGrouped;
    end = p;
    return true;
  }
};

constexpr std::array<char16_t, 200> kTwoDigits = [] {
  std::array<char16_t, 200> table{};
  for (int i = 0; i < 100; ++i) {
    table[2 * i] = static_cast<char16_t>(u'0' + i / 10);
    table[2 * i + 1] = static_cast<char16_t>(u'0' + i % 10);
  }
  return table;
}();

// Writes `count` digits that end before `end`.
void WriteDigits(char16_t* end, std::uint64_t value, int count) noexcept {
  for (; count >= 2; count -= 2, value /= 100) {
    end -= 2;
    std::memcpy(end, &kTwoDigits[2 * (value % 100)], 2 * sizeof(char16_t));
  }
  if (count != 0) end[-1] = static_cast<char16_t>(u'0' + value % 10);
}

// The digits of a number without zeros at either end; none for 0.
struct DigitText {
  char16_t digits[DecimalDigits::kLongest * kLimbDigits];
  int count = 0;
  int exponent = 0;  // of the last digit

  void Set(std::uint64_t coefficient, int power) noexcept {
    if (coefficient == 0) return;
    exponent = power + (coefficient % 10 == 0 ? StripZeros(coefficient) : 0);
    count = CountDigits(coefficient);
    WriteDigits(digits + count, coefficient, count);
  }

  void Set(DecimalView const& view) noexcept {
    char16_t* p = digits;
    for (int i = view.count; i-- > 0; p += kLimbDigits)
      WriteDigits(p + kLimbDigits, view.limbs[i], kLimbDigits);
    char16_t* first = digits;
    while (first != p && *first == u'0') ++first;
    exponent = view.exponent * kLimbDigits;
    for (; first != p && p[-1] == u'0'; --p) ++exponent;
    count = static_cast<int>(p - first);
    std::memmove(digits, first, count * sizeof(char16_t));
  }
};

FixPt::Separators GetSeparators(Locale const& locale) noexcept {
  return {locale->GetDecimalSeparator(), locale->GetGroupingSeparator()};
}

char16_t* Write(char16_t* to, char16_t const* from, int count) noexcept {
  return std::copy_n(from, count, to);
}

char16_t* WriteZeros(char16_t* to, int count) noexcept { return std::fill_n(to, count, u'0'); }

}  // namespace

FixPt::ParsingResults FixPt::Set(std::u16string_view text, Separators separators) {
  char16_t const *first = text.data(), *last = first + text.size();
  while (first != last && Unicode::IsLeadingTrailingSpace(*first)) ++first;
  while (first != last && Unicode::IsLeadingTrailingSpace(last[-1])) --last;
  SetState(kNothing);
  if (first == last) return kNothing;
  if (last - first == 1 && *first == u'?') {
    SetToNaN();
    return kNaN;
  }
  SetState(kNoNumber);

  char16_t const* start = std::find_if(first, last, IsDigit);
  if (start == last) return kNoNumber;
  if (start != first && ToNarrowSign(start[-1]) == separators.decimal) --start;
  // A dash is a minus where nothing stands before it: "7–9" is no -9.
  bool const negative =
      start != first && (IsMinus(start[-1]) || (start - 1 == text.data() && IsDash(start[-1])));
  bool const signedNumber = negative || (start != first && ToNarrowSign(start[-1]) == u'+');

  NumberScan scan;
  scan.ScanDigits(start, last, separators);
  if (!scan.ScanExponent(last)) return kNoNumber;
  // The separator may be meant for that of decimals, as in a price that came from abroad.
  bool const otherText = start - signedNumber != first || scan.end != last || scan.isGroupedOddly;

  std::int64_t const exponent = scan.exponent - scan.fractionDigits;
  if (scan.significant <= kLimbDigits && exponent >= -kMaxIntegerDigits && exponent <= kHighestSafeExponent) {
    SetShort(negative, scan.coefficient, static_cast<int>(exponent), 0);
  } else {
    DigitReader reader(scan.integerDigits + scan.exponent);
    std::int64_t left = scan.integerDigits + scan.fractionDigits;
    for (char16_t const* p = scan.digits; left > 0; ++p) {
      unsigned const digit = GetDigitValue(*p);
      if (digit == kNotADigit) continue;
      reader.Add(digit);
      --left;
    }
    DecimalDigits value;
    bool const inRange = reader.Finish(value);
    value.negative = negative && !value.IsZero();
    if (!inRange || SetDigits(value, value.inexact) != 0) {
      SetState(kNoNumber);
      return kNoNumber;
    }
  }
  MinPrecision(static_cast<int>(std::min<std::int64_t>(scan.significant, kMaxPrecision)));
  if (!otherText) return kNumber;
  mScale.flags ^= kNumber ^ kNumberAndText;
  return kNumberAndText;
}

std::size_t FixPt::Format(unsigned options, int decimals, Separators separators, char16_t* text) const {
  if (IsNaN()) {
    *text = u'?';
    return 1;
  }
  if (IsEmpty() || LastParsingResults() == kNoNumber) return 0;
  decimals = std::clamp(decimals, 0, kMostDecimals);
  bool const withExponent = options == kFormatExponent;

  FixPt room;
  FixPt const* shown = &WithoutGuardDigits(room);
  if (options == kFormatWhole || decimals > 0) {
    if (shown != &room) room = *shown;
    shown = &room;
    if (options == kFormatWhole) {
      room.Truncate(0);
      decimals = 0;
    } else if (!withExponent) {
      room.Round(decimals);
    } else if (!room.IsZero()) {
      std::uint64_t limbs[2];
      room.Round(decimals + 1 - room.View(limbs).Top());
    }
  }

  DigitText number;
  if (shown->IsLong()) {
    std::uint64_t limbs[2];
    number.Set(shown->View(limbs));
  } else {
    number.Set(shown->GetMagnitude(), shown->mScale.exponent);
  }

  char16_t* p = text;
  if (shown->IsNegative()) *p++ = u'-';
  int const power = number.count + number.exponent - 1;  // of the first digit
  // Digits in front of the point; the others follow it, after `gap` zeros.
  int const whole = withExponent ? std::min(number.count, 1) : std::clamp(power + 1, 0, number.count);
  int const gap = withExponent || number.count == 0 ? 0 : std::max(0, -power - 1);
  int const fraction = number.count - whole;
  p = Write(p, number.digits, whole);
  if (whole == 0) *p++ = u'0';
  if (!withExponent) p = WriteZeros(p, number.count == 0 ? 0 : std::max(0, number.exponent));
  if (fraction > 0 || decimals > 0) {
    *p++ = separators.decimal;
    p = WriteZeros(p, fraction == 0 ? 0 : gap);
    p = Write(p, number.digits + whole, fraction);
    p = WriteZeros(p, std::max(0, decimals - (fraction == 0 ? 0 : gap + fraction)));
  }
  if (withExponent) {
    *p++ = u'E';
    int const exponent = number.count == 0 ? 0 : power;
    if (exponent < 0) *p++ = u'-';
    int const digits = std::max(1, CountDigits(static_cast<std::uint64_t>(std::abs(exponent))));
    p += digits;
    WriteDigits(p, static_cast<std::uint64_t>(std::abs(exponent)), digits);
  }
  return static_cast<std::size_t>(p - text);
}

unistring FixPt::AsUnistring(Separators separators) const {
  return GetFormattedText(kFormatGeneral, 0, separators);
}

unistring FixPt::AsUnistring(Locale const& locale) const { return AsUnistring(GetSeparators(locale)); }

unistring FixPt::GetFormattedText(unsigned options, int decimals, Separators separators) const {
  char16_t text[kLongestText];
  return unistring(text, Format(options, decimals, separators, text));
}

unistring FixPt::GetFormattedText(unsigned options, int decimals, Locale const& locale) const {
  return GetFormattedText(options, decimals, GetSeparators(locale));
}

std::size_t FixPt::WriteText(Locale const& locale, char16_t* room) const {
  // Most numbers are short and whole.
  if (mScale.flags == kNumber && mScale.exponent == 0 && GetMagnitude() < kShortLimit) {
    char16_t* to = room;
    if (IsNegative()) *to++ = u'-';
    std::uint64_t const number = GetMagnitude();
    int const digits = std::max(1, CountDigits(number));
    WriteDigits(to + digits, number, digits);
    return static_cast<std::size_t>(to + digits - room);
  }
  return Format(kFormatGeneral, 0, GetSeparators(locale), room);
}

std::size_t FixPt::WriteBytes(Locale const& locale, std::span<char> room) const {
  if (mScale.flags == kNumber && mScale.exponent == 0) {
    auto const [end, error] = std::to_chars(room.data(), room.data() + room.size(), mCoefficient);
    return error == std::errc() ? static_cast<std::size_t>(end - room.data()) : 0;
  }
  char16_t units[kLongestText];
  std::size_t const length = WriteText(locale, units);
  if (length > room.size() || std::any_of(units, units + length, [](char16_t c) { return c > 0x7E; }))
    return 0;
  std::copy_n(units, length, room.data());
  return length;
}

void FixPt::GetText(Locale const& locale, Text& text) const {
  char16_t units[kLongestText];
  text.Set(std::u16string_view(units, WriteText(locale, units)));
}

FixPt::FixPt(std::u16string_view text, Locale const& locale) : FixPt() { Set(text, locale); }

FixPt::FixPt(TextIterator const& value) : FixPt() { Set(value, value.GetLocale()); }

FixPt::ParsingResults FixPt::Set(std::u16string_view text, Locale const& locale) {
  return Set(text, GetSeparators(locale));
}

FixPt::ParsingResults FixPt::Set(TextIterator const& value, Locale const& locale) {
  return Set(value.GetValueView(), locale);
}

// Unit by unit, so that the text keeps its styles.
void FixPt::Translate(Text& text, Locale const& fromLocale, Locale const& toLocale) {
  Separators const from = GetSeparators(fromLocale), to = GetSeparators(toLocale);
  if (from.decimal == to.decimal && from.grouping == to.grouping) return;
  bool afterDigit = false;
  bool isInFraction = false;  // or in the exponent: no digits are grouped there
  auto const beginsExponent = [&text](std::uint32_t at) {
    return (text[at] == u'E' || text[at] == u'e') && !IsLetter(text[at + 1]);
  };
  for (std::uint32_t i = 0; i < text.GetLength(); ++i) {
    char16_t const c = text[i];
    bool const beforeDigit = IsDigit(text[i + 1]);
    // "12." and "1.E5" are numbers too, but in "12. and" the point may end a sentence.
    bool const beforeExponent = afterDigit && beginsExponent(i + 1);
    bool const atEnd = afterDigit && i + 1 == text.GetLength();
    bool const isDecimal = ToNarrowSign(c) == from.decimal && (beforeDigit || beforeExponent || atEnd);
    if (isDecimal) {
      text.Replace(i, 1, std::u16string_view(&to.decimal, 1));
    } else if (afterDigit && beforeDigit && !isInFraction && IsGrouping(c, from.grouping)) {
      text.Replace(i, 1, std::u16string_view(&to.grouping, to.grouping != 0));
      if (to.grouping == 0) --i;
    } else if ((beforeDigit || beforeExponent) &&
               (ToNarrowSign(c) == to.decimal || IsGrouping(c, to.grouping))) {
      text.Insert(++i, u" ");  // where the number has ended, it ends there, too
    }
    isInFraction =
        isDecimal || (afterDigit && beginsExponent(i)) || (isInFraction && (IsDigit(c) || !afterDigit));
    afterDigit = IsDigit(c);
  }
}

}  // namespace Velmar
