#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "support/Locale.h"
#include "support/Unistring.h"

namespace Velmar {

class FixPt;
class Text;
class TextIterator;

// A date, a time, or both. The parts are plain numbers that hold whatever is put in, also impossible dates
// and times of any length: finds seek them, and accounts keep flags in the microseconds. IsValid... tells
// whether they mean something, Normalize... carries them. A negative time has every part negative.
//
// Days count from 1 for 1 January of year 1 in the Gregorian calendar, seconds are days × 86,400 + time of
// day; 0 or less is no date.
class VELMAR_EXPORT DateTime {
public:
  enum ParsingResults : std::uint8_t {
    kAsTyped = 0,
    kAdjusted = 1,  // read, after completing the year
    kNothing = 2,
    kUnreadable = 3,
  };
  enum DateState : std::uint8_t {
    kNoDate = 0,
    kComplete = 1,
    kCurrentYear = 2,  // the year was missing and is the current one
  };
  enum TimeStyle : std::uint8_t {
    kNoTime = 0,
    kHours = 1,    // "10 PM"
    kElapsed = 2,  // negative, or 24 hours and more
    kHoursMinutes = 3,
    kWithSeconds = 4,
  };
  enum InitType : std::uint8_t { kEmpty = 0 };

  std::int32_t hour = 0;
  std::int32_t microsecond = 0;
  std::int16_t year = 0;
  std::int16_t month = 0;
  std::int16_t day = 0;
  std::int16_t minute = 0;
  std::int16_t second = 0;
  char16_t dateSeparator = 0;  // between the parts of a date in a find; 0: the locale's
  std::uint16_t mark = 0;      // its owner's; says nothing of the time. 1: the last login failed

  constexpr DateTime(InitType = kEmpty) noexcept {}
  DateTime(int year, int month, int day, int hour, int minute, int second, int microsecond) noexcept;
  DateTime(std::u16string_view text, Locale const& locale) { Set(text, locale); }
  explicit DateTime(TextIterator const& iterator) noexcept;  // its current value, in its locale

  // Marks. An empty value has neither a date nor a time; clearing the time of an empty date keeps it empty.
  bool IsEmpty() const noexcept { return mEmpty && mTimeStyle == kNoTime; }
  void SetEmpty(bool empty) noexcept;
  bool HasDate() const noexcept { return mHasDate; }
  void SetHasDate(bool hasDate) noexcept { mHasDate = hasDate; }
  DateState GetDateState() const noexcept { return mDateState; }
  TimeStyle GetTimeStyle() const noexcept { return mTimeStyle; }
  void SetTimeStyle(TimeStyle style) noexcept { mTimeStyle = style; }
  ParsingResults LastParsingResults() const noexcept { return mParsingResults; }
  void SetParsingResults(ParsingResults results) noexcept { mParsingResults = results; }

  // Store the parts as given. A date of zeros clears the date. A time of zeros is midnight: to drop the time
  // of day, set the time style to kNoTime after it.
  void SetDate(int month, int day, int year, bool complete = false) noexcept;
  void SetTime(int hour, int minute, int second, int microsecond) noexcept;
  void SetTime(DateTime const& time) noexcept;
  void Invalidate() noexcept;

  // Month 13 is January of the next year, day 0 the last of the month before; 75 minutes carry. Fractions of
  // hours and minutes count. 0, or 14 when the result is out of range.
  int SetNormalizedDate(FixPt const& year, FixPt const& month, FixPt const& day);
  int SetNormalizedTime(FixPt const& hours, FixPt const& minutes, FixPt const& seconds);

  // Carries hours into days, and months and days beyond their range. 0, or 14 when the result is out of
  // range.
  int NormalizeAsDate() noexcept;
  // Brings minutes, seconds and microseconds into range under one sign; hours are free. 0 or 14.
  int NormalizeAsElaspedTime() noexcept;

  bool IsValidDate() const noexcept;       // a day of the years 1 to 4000: keys hold no later ones
  bool IsValidTime() const noexcept;       // every part in its range and of one sign; hours are free
  bool IsValidTimeStamp() const noexcept;  // a valid date, 0:00:00 to 23:59:59.999999
  bool IsNegative() const noexcept { return hour < 0 || minute < 0 || second < 0 || microsecond < 0; }
  bool IsMonthDayCombinationValid() const noexcept;  // in any year: 2/29 is, 2/30 is not

  static int GetDaysInMonth(int year, int month) noexcept;  // 0 for an impossible month

  // All parts, and whether there is a date or nothing at all.
  friend bool operator==(DateTime const& a, DateTime const& b) noexcept {
    return a.hour == b.hour && a.microsecond == b.microsecond && a.year == b.year && a.month == b.month &&
           a.day == b.day && a.minute == b.minute && a.second == b.second && a.IsEmpty() == b.IsEmpty() &&
           a.mHasDate == b.mHasDate;
  }

  // Numbers. Without a date the seconds are those of the time alone.
  std::int64_t GetDaysSinceEpoch() const noexcept;
  FixPt GetSecondsSinceEpoch() const;
  FixPt GetSecsSinceMidnight() const;
  void SetDaysSinceEpoch(std::int64_t days) noexcept;
  void SetSecondsSinceEpoch(FixPt const& seconds);
  void SetSecsSinceMidnight(FixPt const& seconds);
  // The same in whole microseconds, for what compares or sorts many values.
  std::int64_t GetMicroSecsSinceYearOne() const noexcept;
  std::int64_t GetMicroSecsSinceMidnight() const noexcept;
  void SetMicroSecsSinceYearOne(std::int64_t microseconds) noexcept;
  void SetMicroSecsSinceMidnight(std::int64_t microseconds) noexcept;

  std::int32_t GetHour() const noexcept { return hour; }
  std::int32_t GetMinute() const noexcept { return minute; }
  FixPt GetSeconds() const;  // with their fraction
  std::int32_t GetUSec() const noexcept { return microsecond; }
  // 1 year, 2 month, 3 day, 4 hour, 6 minute, 7 second.
  std::int32_t GetComponentValue(int component) const noexcept;

  int DayOfWeek() const noexcept;  // 1 Sunday to 7 Saturday
  int DayOfYear() const noexcept;
  int WeekOfYear() const noexcept;  // weeks begin on Sunday, 1 January lies in week 1
  // Weeks begin on the given weekday; week 1 is the first with at least four days in the year, so that the
  // first days of a year can lie in the last week of the year before.
  int WeekOfYearFiscal(int firstWeekday) const noexcept;

  void SetMSecOnly() noexcept { microsecond -= microsecond % 1000; }
  // 23:59:59.999 and whatever follows in that second become 23:59:59.999000, the end of a day in a range.
  void AdjustForEndOfRange() noexcept;

  // Years of one or two digits fall into the 100 years that end 30 years from now; others stay.
  static int AdjustTwoDigitYear(int year) noexcept;
  static int AdjustTwoDigitYear(int year, int currentYear) noexcept;

  // Japanese eras. The letters are M T S H R and 明 大 昭 平 令, in any case and width.
  // `last` is 0 for the running era.
  static bool IsEmperorYearLetter(char16_t letter, int& first, int& last) noexcept;
  // The year of the calendar; the mark "+" stands for a year that is one already.
  static int AdjustEmperorYear(int year, char16_t mark, int digits) noexcept;
  // The era and its year: 令和3 for format 0, 令3 for 1, R3 for 2. The year alone before the first era.
  static void GetEmperorYear(DateTime const& date, unistring& out, int format);

  static DateTime Now() noexcept;                           // local time, to the second
  static DateTime NowMicroSec() noexcept;                   // local time
  static std::uint64_t NowAsMicroSecSinceEpoch() noexcept;  // UTC, since 1970
  static unistring NowAsUnistringLog();                     // local time, "2024-05-07 13:04:05.123"
  // Microseconds from the start of 1970 to this value as it stands, in whatever time zone it is meant.
  std::int64_t GetMicroSecSinceEpoch() const noexcept;
  void SetMicroSecSinceEpoch(std::int64_t microseconds, std::uint16_t newMark = 0) noexcept;

  // Texts. A date is three numbers in the locale's order, or year first when the first has three digits or
  // more; an impossible one is unreadable. Times are written with 24 hours, so that they may also be
  // durations, and read with or without AM or PM. What is written reads back as the same value.
  ParsingResults Set(std::u16string_view text, Locale const& locale) noexcept;
  void GetText(Locale const& locale, Text& out) const;
  // The same as ASCII, for a date alone. 0 when it is none, or has no room.
  std::size_t WriteBytes(Locale const& locale, std::span<char> room) const noexcept;
  unistring AsUnistring(Locale const& locale) const;
  // Rewrites a text for another locale; one that can't be read stays as it is.
  static void Translate(Text& text, Locale const& from, Locale const& to);
  static void Translate(unistring& text, Locale const& from, Locale const& to);

private:
  bool mEmpty = true;
  bool mHasDate = false;
  DateState mDateState = kNoDate;
  TimeStyle mTimeStyle = kNoTime;
  ParsingResults mParsingResults = kNothing;
};

}  // namespace Velmar
