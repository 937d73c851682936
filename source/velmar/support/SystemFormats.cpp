/*
 * Derives a LocaleFormats from ICU's data by opening a short date format, a medium time format, a
 * number format and a calendar, then examining their patterns and symbols. Field order, separators
 * and digit widths come from where letters stand in the cleaned patterns; designators, number
 * signs and the first weekday are asked for directly. One UErrorCode runs through every step: ICU
 * calls do nothing once it holds a failure, so it is checked only at a few points. The caller's
 * formats are written only after the last check.
 */
#include "support/SystemFormats.h"

#include <unicode/ucal.h>
#include <unicode/udat.h>
#include <unicode/unum.h>

#include <algorithm>

namespace Velmar {
namespace {

// The letters and signs of a pattern, without its quoted texts, blanks and direction marks.
std::u16string ReadPattern(UDateFormat* format, UErrorCode& status) {
  char16_t buffer[128];
  // A pattern that doesn't fit sets a failure status, so the loop below never runs and the result
  // is empty.
  std::int32_t length = udat_toPattern(format, false, buffer, 128, &status);
  std::u16string pattern;
  bool quoted = false;
  for (std::int32_t i = 0; U_SUCCESS(status) && i < length; ++i) {
    if (buffer[i] == u'\'') {
      // A doubled quote, which stands for a literal one, flips this twice and so leaves the state
      // as it was.
      quoted = !quoted;
    } else if (!quoted && buffer[i] > u' ' && buffer[i] < 0x7F) {
      pattern += buffer[i];
    }
  }
  return pattern;
}

bool Holds(std::u16string const& pattern, std::u16string_view part) {
  return pattern.find(part) != std::u16string::npos;
}

// One character, as everything that reads numbers expects.
char16_t ReadSymbol(UNumberFormat* format, UNumberFormatSymbol symbol, UErrorCode& status) {
  char16_t buffer[16];
  std::int32_t length = unum_getSymbol(format, symbol, buffer, 16, &status);
  return U_SUCCESS(status) && length > 0 ? buffer[0] : 0;
}

unistring ReadDesignator(UDateFormat* format, int index, UErrorCode& status) {
  char16_t buffer[64];
  std::int32_t length = udat_getSymbols(format, UDAT_AM_PMS, index, buffer, 64, &status);
  // After a failure the buffer's content doesn't count, so the text is empty.
  unistring text(buffer, U_SUCCESS(status) ? length : 0);
  for (char16_t& c : text) {
    if (c == 0x00A0 || c == 0x202F) c = u' ';  // nobody types these
  }
  return text;
}

}  // namespace

bool ReadSystemFormats(std::string const& timeLocale, std::string const& numberLocale,
                       LocaleFormats& formats) {
  UErrorCode status = U_ZERO_ERROR;
  // The keywords override a locale's own calendar and digits, so that years and numerals are
  // Gregorian and Latin everywhere.
  std::string calendar = timeLocale + "@calendar=gregorian;numbers=latn";
  auto open = [&](UDateFormatStyle timeStyle, UDateFormatStyle dateStyle) {
    return udat_open(timeStyle, dateStyle, calendar.c_str(), nullptr, 0, nullptr, 0, &status);
  };
  icu::LocalUDateFormatPointer date(open(UDAT_NONE, UDAT_SHORT));
  icu::LocalUDateFormatPointer time(open(UDAT_MEDIUM, UDAT_NONE));
  icu::LocalUNumberFormatPointer number(
      unum_open(UNUM_DECIMAL, nullptr, 0, (numberLocale + "@numbers=latn").c_str(), nullptr, &status));
  icu::LocalUCalendarPointer days(ucal_open(nullptr, 0, calendar.c_str(), UCAL_GREGORIAN, &status));
  if (U_FAILURE(status)) return false;

  std::u16string pattern = ReadPattern(date.getAlias(), status);
  std::size_t y = pattern.find(u'y'), m = pattern.find(u'M'), d = pattern.find(u'd');
  std::size_t separator = pattern.find_first_of(u"/.-");
  // npos is the largest size_t, so the maximum equals it as soon as one of the four is missing.
  if (U_FAILURE(status) || std::max({y, m, d, separator}) == std::u16string::npos) return false;

  LocaleFormats result;
  result.dateSeparator = pattern[separator];
  // For "dd.MM.yy" d is 0, m is 3 and y is 6: neither test holds, nor does y < m, which gives
  // kDMY. "M/d/yy" has 0 for m, 2 for d and 4 for y, hence kMDY.
  if (y < m && y < d) {
    result.dateOrder = m < d ? LocaleFormats::kYMD : LocaleFormats::kYDM;
  } else if (m < d) {
    result.dateOrder = y < d ? LocaleFormats::kMYD : LocaleFormats::kMDY;
  } else {
    result.dateOrder = y < m ? LocaleFormats::kDYM : LocaleFormats::kDMY;
  }
  result.flags = 0;
  if (Holds(pattern, u"MM")) result.flags |= LocaleFormats::kTwoDigitMonth;
  if (Holds(pattern, u"dd")) result.flags |= LocaleFormats::kTwoDigitDay;

  pattern = ReadPattern(time.getAlias(), status);
  if (Holds(pattern, u"HH") || Holds(pattern, u"hh")) result.flags |= LocaleFormats::kTwoDigitHour;
  if (Holds(pattern, u"H")) result.flags |= LocaleFormats::k24Hours;
  // Only a pattern that opens with the designator, as "ah:mm:ss" does, goes without the flag; one
  // with no designator gets it too.
  if (pattern.find_first_of(u"ab") == std::u16string::npos || pattern.find_first_of(u"ab") > 0) {
    result.flags |= LocaleFormats::kDesignatorAfterTime;
  }
  // Some languages write 10.30.15; read back, that would be a date.
  result.timeSeparator = u':';
  result.am = ReadDesignator(time.getAlias(), 0, status);
  result.pm = ReadDesignator(time.getAlias(), 1, status);
  result.firstWeekday = static_cast<std::uint8_t>(ucal_getAttribute(days.getAlias(), UCAL_FIRST_DAY_OF_WEEK));

  result.decimalSeparator = ReadSymbol(number.getAlias(), UNUM_DECIMAL_SEPARATOR_SYMBOL, status);
  result.groupingSeparator = ReadSymbol(number.getAlias(), UNUM_GROUPING_SEPARATOR_SYMBOL, status);
  if (result.groupingSeparator == 0x2019) result.groupingSeparator = u'\'';  // which people type
  // A decimal comma would make lists ambiguous, so 1,5 and 2,5 are parted by a semicolon.
  result.listSeparator = result.decimalSeparator == u',' ? u';' : u',';
  // A missing grouping sign is accepted as 0, a missing decimal sign is not.
  if (U_FAILURE(status) || result.decimalSeparator == 0) return false;
  formats = std::move(result);
  return true;
}

}  // namespace Velmar
