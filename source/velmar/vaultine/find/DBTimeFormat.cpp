/*
 * Turns parsed criteria back into text in the order, separators and names of a given locale. The
 * parser's Format goes through its patterns; each writes its operator and its ranges, and each
 * range writes its date, then its time with the designator before or after it. A single part ends
 * up in AppendPart, which picks a star, braces or a plain number.
 */
#include "vaultine/find/DBTimeCriteriaParser.h"

namespace Velmar {

// Writes criteria of dates and times, so that they read back as the same ones in another locale.

namespace {

using Range = DBTimeRange;

// The sign comes before the padding, which counts digits alone: -5 with two digits gives -05.
void AppendNumber(Text& text, std::int64_t number, std::size_t digits) {
  std::string const written = std::to_string(number < 0 ? -number : number);
  if (number < 0) text.Append(u'-');
  for (std::size_t i = written.size(); i < digits; ++i) text.Append(u'0');
  for (char const c : written) text.Append(static_cast<char16_t>(c));
}

void AppendFraction(Text& text, std::int32_t microseconds) {
  // The added million keeps leading zeros: 50,000 becomes 1050000, then 050000, and 05 once the
  // zeros at the end are gone. Zero keeps one digit. The sign is dropped.
  std::string digits =
      std::to_string(1'000'000 + (microseconds < 0 ? -microseconds : microseconds)).substr(1);
  while (digits.size() > 1 && digits.back() == '0') digits.pop_back();
  for (char const c : digits) text.Append(static_cast<char16_t>(c));
}

void AppendPart(Text& text, Range const& range, int part, std::size_t digits) {
  auto const append = [&](DateTime const& end) {
    if (part == Range::kFraction) {
      AppendFraction(text, end.microsecond);
    } else {
      AppendNumber(text, Range::Get(end, part), digits);
    }
  };
  if (range.IsOpen(part)) {
    text.Append(u'*');
  } else if (range.IsBraced(part)) {
    text.Append(u'{');
    // An end that was left out stays blank, as in {..5}.
    if (!range.HasOpenBound(part, false)) append(range.low);
    text.Append(u"..");
    if (!range.HasOpenBound(part, true)) append(range.high);
    text.Append(u'}');
  } else {
    // Both ends are the same here, so the lower one stands for the part.
    append(range.low);
  }
}

void AppendDate(Text& text, Range const& range, Locale const& locale) {
  // Indexed by the locale's date order; the numbers are parts, with 0 for the year, so {1, 2, 0}
  // is month, day, year. The digits below are indexed by part too, not by position.
  static constexpr int kOrders[][3] = {{1, 2, 0}, {2, 1, 0}, {0, 1, 2}, {1, 0, 2}, {2, 0, 1}, {0, 2, 1}};
  if (range.flags & Range::kToday) {
    text.Append(u"//");
    return;
  }
  std::size_t const digits[] = {4, locale->HasTwoDigitMonth() ? 2u : 1u, locale->HasTwoDigitDay() ? 2u : 1u};
  int const* const order = kOrders[locale->GetDateOrder()];
  for (int i = 0; i < 3; ++i) {
    if (i > 0) text.Append(locale->GetDateSeparator());
    AppendPart(text, range, order[i], digits[order[i]]);
  }
}

void AppendTime(Text& text, Range const& range, Locale const& locale, DBDataType type) {
  if (range.flags & Range::kNegative) text.Append(u'-');
  // Of a time, what stands before the first part that was typed is left out.
  int first = Range::kHour;
  // Minutes typed without hours got an hour of 0 from CheckDuration. Skipping it writes 90:30
  // again, and not 0:90:30, which would be refused.
  while (type == kDataTime && first < Range::kFraction && !range.IsGiven(first) && !range.IsOpen(first) &&
         !range.IsBraced(first) && Range::Get(range.low, first) == 0)
    ++first;
  for (int part = first; part <= Range::kSecond; ++part) {
    AppendPart(text, range, part, part > Range::kHour || locale->HasTwoDigitHour() ? 2 : 1);
    if (part < Range::kSecond) text.Append(locale->GetTimeSeparator());
  }
  // An open fraction still shows as a star behind a fixed second, as in 10:30:15.*, but is left
  // out when the second is open too and no fraction was typed.
  if (range.IsGiven(Range::kFraction) || !range.IsOpen(Range::kSecond)) {
    text.Append(locale->GetTimeDecimalSeparator());
    AppendPart(text, range, Range::kFraction, 1);
  }
}

unistring GetDesignator(Range const& range, Locale const& locale) {
  if (range.HasAnyDesignator()) return u" *";
  if (!(range.flags & Range::kAnyDesignator)) return {};
  bool const isMorning = range.flags & Range::kAM;
  auto const of = [&](International const& language) {
    return isMorning ? language.GetAMDesignator() : language.GetPMDesignator();
  };
  unistring const name = of(locale.international());
  // A language without names for the halves of the day borrows the English ones, or the half would
  // be lost.
  return name.empty() ? of(Locale::FixedInternationals(Locale::kEnglish)) : name;
}

}  // namespace

void DBTimeRange::Format(Text& text, Locale const& locale, DBDataType type, bool isDesignatorFirst) const {
  if (flags & kNoValue) return;
  if (flags & kWeekday) {
    text.Append(locale->GetWeekdayName(weekday));
    return;
  }
  if (type != kDataTime) AppendDate(text, *this, locale);
  if (type == kDataDate) return;
  if (type == kDataTimeStamp) text.Append(u' ');
  unistring const designator = GetDesignator(*this, locale);
  if (isDesignatorFirst) text.Append(designator);
  AppendTime(text, *this, locale, type);
  if (!isDesignatorFirst) text.Append(designator);
}

void DBTimeRegex::Format(Text& text, Locale const& locale, DBDataType type, bool isDesignatorFirst) const {
  // Indexed by opcode, so it has to follow the order of DBFindParser::Opcode. Operators that take
  // a value must stay at or below kRange there, since only those have one written.
  static constexpr std::u16string_view kOperators[] = {u"",  u"",  u"",  u"<", u"<=", u">", u">=",
                                                       u"",  u"",  u"",  u"",  u"",   u"!", u"!!",
                                                       u"=", u"*", u"?", u"",  u"",   u"=="};
  if (opcode == DBFindParser::kRange) {
    begin.Format(text, locale, type, isDesignatorFirst);
    text.Append(u"...");
  } else {
    text.Append(kOperators[opcode]);
  }
  if (opcode <= DBFindParser::kRange) value.Format(text, locale, type, isDesignatorFirst);
}

void DBTimeCriteriaParser::Format(Text& text, Locale const& locale) const {
  text.Reset();
  for (DBTimeRegex pattern : mPatterns) {
    bool const hasBegin = !(pattern.begin.flags & Range::kNoValue);
    bool const hasEnd = !(pattern.value.flags & Range::kNoValue);
    // An open range would take in the value that stands beside it.
    if (mPatterns.size() > 1 && pattern.opcode == DBFindParser::kRange && hasBegin != hasEnd) {
      // Among several criteria, "5/2019..." is written as ">=5/2019" and "...5/2019" as
      // "<=5/2019". The lower end moves to `value`, where operators other than a range keep their
      // operand.
      pattern.opcode = hasBegin ? DBFindParser::kGreaterOrEqual : DBFindParser::kLessOrEqual;
      if (hasBegin) pattern.value = pattern.begin;
    }
    if (!text.IsEmpty()) text.Append(u' ');
    pattern.Format(text, locale, mType, mDesignatorWasFirst);
  }
}

}  // namespace Velmar
