#include "support/DateTime.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <ctime>
#include <iterator>
#include <limits>
#include <mutex>
#include <string>

#include "support/FixPt.h"

namespace Velmar {
namespace {

constexpr std::int64_t kMicrosPerSecond = 1'000'000;
constexpr std::int64_t kMicrosPerHour = 3600 * kMicrosPerSecond;
constexpr std::int64_t kMicrosPerDay = 24 * kMicrosPerHour;
constexpr std::int64_t kLastDay = 3'652'059;  // 31 December 9999
constexpr std::int64_t kFirstDay1970 = 719'163;
constexpr std::int64_t kMaxMicros =
    (std::numeric_limits<std::int32_t>::max() + std::int64_t{1}) * kMicrosPerHour - 1;

constexpr std::int64_t FloorDivide(std::int64_t a, std::int64_t b) noexcept {
  return a / b - (a % b < 0 ? 1 : 0);
}

// Days from 1 for 1 January of year 1, for any month and day beyond their ranges too. Years are counted from
// March, so that the leap day comes last.
constexpr std::int64_t DaysFromDate(std::int64_t year, std::int64_t month, std::int64_t day) noexcept {
  std::int64_t months = year * 12 + month - 3;
  std::int64_t marchYear = FloorDivide(months, 12), marchMonth = months - marchYear * 12;
  return 365 * marchYear + FloorDivide(marchYear, 4) - FloorDivide(marchYear, 100) +
         FloorDivide(marchYear, 400) + (153 * marchMonth + 2) / 5 + day - 306;
}
static_assert(DaysFromDate(1, 1, 1) == 1 && DaysFromDate(2024, 1, 1) == 738'886);
static_assert(DaysFromDate(9999, 12, 31) == kLastDay && DaysFromDate(1970, 1, 1) == kFirstDay1970);

struct Date {
  int year, month, day;
};

constexpr Date DateFromDays(std::int64_t days) noexcept {
  std::int64_t sinceMarch0 = days + 305;
  std::int64_t era = FloorDivide(sinceMarch0, 146'097), dayOfEra = sinceMarch0 - era * 146'097;
  std::int64_t yearOfEra = (dayOfEra - dayOfEra / 1460 + dayOfEra / 36'524 - dayOfEra / 146'096) / 365;
  std::int64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
  std::int64_t marchMonth = (5 * dayOfYear + 2) / 153;
  int month = static_cast<int>(marchMonth < 10 ? marchMonth + 3 : marchMonth - 9);
  return {static_cast<int>(era * 400 + yearOfEra + (month <= 2 ? 1 : 0)), month,
          static_cast<int>(dayOfYear - (153 * marchMonth + 2) / 5 + 1)};
}

constexpr bool IsLeapYear(int year) noexcept { return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0); }

FixPt SecondsFromMicros(std::int64_t micros) {
  static FixPt const kMicro(0.000001);
  FixPt seconds(micros / kMicrosPerSecond);
  if (micros % kMicrosPerSecond) seconds += FixPt(micros % kMicrosPerSecond) * kMicro;
  return seconds;
}

// Whole microseconds, rounded. False for the error value and for what no time can hold.
bool MicrosFromSeconds(FixPt const& seconds, std::int64_t& micros) {
  if (seconds.IsNaN()) return false;
  FixPt whole, fraction;
  seconds.Split(whole, fraction);
  std::int64_t count = whole.AsLongLong();
  constexpr std::int64_t kLimit = kMaxMicros / kMicrosPerSecond;
  if (count >= kLimit || count <= -kLimit) return false;
  fraction *= FixPt(kMicrosPerSecond);
  fraction.Round(0);
  micros = count * kMicrosPerSecond + fraction.AsLongLong();
  return true;
}

std::int16_t Narrow(int part) noexcept {
  constexpr int kMax = std::numeric_limits<std::int16_t>::max();
  return static_cast<std::int16_t>(std::clamp(part, -kMax, kMax));
}

struct Era {
  char16_t letter;
  char16_t sign;
  char16_t const* name;
  std::int64_t firstDay;
  int firstYear;
} constexpr kEras[] = {
    {u'M', u'明', u"明治", DaysFromDate(1868, 1, 25), 1868},
    {u'T', u'大', u"大正", DaysFromDate(1912, 7, 30), 1912},
    {u'S', u'昭', u"昭和", DaysFromDate(1926, 12, 25), 1926},
    {u'H', u'平', u"平成", DaysFromDate(1989, 1, 8), 1989},
    {u'R', u'令', u"令和", DaysFromDate(2019, 5, 1), 2019},
};

}  // namespace

int DateTime::GetDaysInMonth(int year, int month) noexcept {
  constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (month < 1 || month > 12) return 0;
  return month == 2 && IsLeapYear(year) ? 29 : kDays[month - 1];
}

DateTime::DateTime(int newYear, int newMonth, int newDay, int newHour, int newMinute, int newSecond,
                   int newMicrosecond) noexcept {
  SetDate(newMonth, newDay, newYear, true);
  SetTime(newHour, newMinute, newSecond, newMicrosecond);
}

void DateTime::SetEmpty(bool empty) noexcept {
  mEmpty = empty;
  if (empty) {
    mTimeStyle = kNoTime;
    mParsingResults = kNothing;
  }
}

void DateTime::SetDate(int newMonth, int newDay, int newYear, bool complete) noexcept {
  year = Narrow(newYear);
  month = Narrow(newMonth);
  day = Narrow(newDay);
  mHasDate = year != 0 || month != 0 || day != 0;
  if (!mHasDate) {
    mDateState = kNoDate;
    return;
  }
  if (complete) mDateState = kComplete;
  mEmpty = false;
  if (mParsingResults >= kNothing) mParsingResults = kAsTyped;
}

void DateTime::SetTime(int newHour, int newMinute, int newSecond, int newMicrosecond) noexcept {
  hour = newHour;
  minute = Narrow(newMinute);
  second = Narrow(newSecond);
  microsecond = newMicrosecond;
  mTimeStyle = IsNegative() || hour >= 24 ? kElapsed : kWithSeconds;
  if (hour || minute || second || microsecond) {
    mEmpty = false;
    if (mParsingResults >= kNothing) mParsingResults = kAsTyped;
  }
}

void DateTime::SetTime(DateTime const& time) noexcept {
  SetTime(time.hour, time.minute, time.second, time.microsecond);
}

void DateTime::Invalidate() noexcept {
  *this = DateTime();
  mEmpty = false;
  mParsingResults = kUnreadable;
}

int DateTime::SetNormalizedDate(FixPt const& newYear, FixPt const& newMonth, FixPt const& newDay) {
  // Far beyond every date, and small enough that the days of all three still fit.
  constexpr std::int64_t kLimit = 100'000'000'000;
  std::int64_t parts[] = {newYear.AsLongLong(), newMonth.AsLongLong(), newDay.AsLongLong()};
  for (std::int64_t& part : parts) part = std::clamp(part, -kLimit, kLimit);
  std::int64_t days = DaysFromDate(parts[0], parts[1], parts[2]);
  if (newYear.IsNaN() || newMonth.IsNaN() || newDay.IsNaN() || days < 1 || days > kLastDay) {
    Invalidate();
    return kErrorOutOfRange;
  }
  SetDaysSinceEpoch(days);
  return 0;
}

int DateTime::SetNormalizedTime(FixPt const& hours, FixPt const& minutes, FixPt const& seconds) {
  std::int64_t micros;
  if (!MicrosFromSeconds(hours * FixPt(3600) + minutes * FixPt(60) + seconds, micros)) {
    Invalidate();
    return kErrorOutOfRange;
  }
  *this = DateTime();
  SetMicroSecsSinceMidnight(micros);
  return 0;
}

int DateTime::NormalizeAsDate() noexcept {
  if (year == 0 && month == 0 && day == 0) return 0;
  std::int64_t micros = GetMicroSecsSinceMidnight();
  std::int64_t carry = FloorDivide(micros, kMicrosPerDay);
  std::int64_t days = DaysFromDate(year, month, day) + carry;
  if (days < 1 || days > kLastDay) return kErrorOutOfRange;
  // Not through the setters: what is marked empty stays so.
  Date date = DateFromDays(days);
  year = static_cast<std::int16_t>(date.year);
  month = static_cast<std::int16_t>(date.month);
  day = static_cast<std::int16_t>(date.day);
  if (micros != 0) SetMicroSecsSinceMidnight(micros - carry * kMicrosPerDay);
  return 0;
}

int DateTime::NormalizeAsElaspedTime() noexcept {
  std::int64_t micros = GetMicroSecsSinceMidnight();
  if (micros > kMaxMicros || micros < -kMaxMicros) return kErrorOutOfRange;
  if (mTimeStyle != kNoTime || micros != 0) SetMicroSecsSinceMidnight(micros);
  return 0;
}

bool DateTime::IsValidDate() const noexcept {
  return year >= 1 && year <= 4000 && day >= 1 && day <= GetDaysInMonth(year, month);
}

bool DateTime::IsValidTime() const noexcept {
  if (mParsingResults == kUnreadable) return false;
  auto inRange = [](int part, int limit) { return part > -limit && part < limit; };
  bool positive = hour > 0 || minute > 0 || second > 0 || microsecond > 0;
  return inRange(minute, 60) && inRange(second, 60) && inRange(microsecond, kMicrosPerSecond) &&
         !(positive && IsNegative());
}

bool DateTime::IsValidTimeStamp() const noexcept {
  return IsValidDate() && IsValidTime() && !IsNegative() && hour < 24;
}

bool DateTime::IsMonthDayCombinationValid() const noexcept {
  return day >= 1 && day <= GetDaysInMonth(2000, month);
}

std::int64_t DateTime::GetDaysSinceEpoch() const noexcept {
  return year || month || day ? DaysFromDate(year, month, day) : 0;
}

std::int64_t DateTime::GetMicroSecsSinceMidnight() const noexcept {
  return hour * kMicrosPerHour + (minute * 60 + second) * kMicrosPerSecond + microsecond;
}

std::int64_t DateTime::GetMicroSecsSinceYearOne() const noexcept {
  return GetDaysSinceEpoch() * kMicrosPerDay + GetMicroSecsSinceMidnight();
}

FixPt DateTime::GetSecondsSinceEpoch() const { return SecondsFromMicros(GetMicroSecsSinceYearOne()); }

FixPt DateTime::GetSecsSinceMidnight() const { return SecondsFromMicros(GetMicroSecsSinceMidnight()); }

void DateTime::SetDaysSinceEpoch(std::int64_t days) noexcept {
  if (days < 1 || days > kLastDay) {
    Invalidate();
    return;
  }
  *this = DateTime();
  Date date = DateFromDays(days);
  SetDate(date.month, date.day, date.year, true);
}

void DateTime::SetMicroSecsSinceMidnight(std::int64_t micros) noexcept {
  micros = std::clamp(micros, -kMaxMicros, kMaxMicros);
  SetTime(static_cast<int>(micros / kMicrosPerHour), static_cast<int>(micros / (60 * kMicrosPerSecond) % 60),
          static_cast<int>(micros / kMicrosPerSecond % 60), static_cast<int>(micros % kMicrosPerSecond));
  mEmpty = false;
}

void DateTime::SetMicroSecsSinceYearOne(std::int64_t micros) noexcept {
  std::int64_t days = FloorDivide(micros, kMicrosPerDay);
  if (days > kLastDay) {
    Invalidate();
    return;
  }
  if (days < 1) {
    *this = DateTime();
    SetMicroSecsSinceMidnight(micros);
    return;
  }
  SetDaysSinceEpoch(days);
  SetMicroSecsSinceMidnight(micros - days * kMicrosPerDay);
}

void DateTime::SetSecondsSinceEpoch(FixPt const& seconds) {
  std::int64_t micros;
  if (MicrosFromSeconds(seconds, micros)) {
    SetMicroSecsSinceYearOne(micros);
  } else {
    Invalidate();
  }
}

void DateTime::SetSecsSinceMidnight(FixPt const& seconds) {
  std::int64_t micros;
  if (MicrosFromSeconds(seconds, micros)) {
    SetMicroSecsSinceMidnight(micros);
  } else {
    Invalidate();
  }
}

FixPt DateTime::GetSeconds() const { return SecondsFromMicros(second * kMicrosPerSecond + microsecond); }

std::int32_t DateTime::GetComponentValue(int component) const noexcept {
  switch (component) {
    case 1:
      return year;
    case 2:
      return month;
    case 3:
      return day;
    case 4:
      return hour;
    case 6:
      return minute;
    case 7:
      return second;
    default:
      return 0;
  }
}

int DateTime::DayOfWeek() const noexcept {
  std::int64_t days = GetDaysSinceEpoch();
  return static_cast<int>(days - FloorDivide(days, 7) * 7) + 1;  // day 1 was a Monday
}

int DateTime::DayOfYear() const noexcept {
  return static_cast<int>(GetDaysSinceEpoch() - DaysFromDate(year, 1, 0));
}

int DateTime::WeekOfYear() const noexcept { return (DayOfYear() - DayOfWeek() + 13) / 7; }

int DateTime::WeekOfYearFiscal(int firstWeekday) const noexcept {
  // The year that owns a week is that of its fourth day.
  std::int64_t fourthDay = GetDaysSinceEpoch() - (DayOfWeek() - firstWeekday + 7) % 7 + 3;
  return static_cast<int>(fourthDay - DaysFromDate(DateFromDays(fourthDay).year, 1, 1)) / 7 + 1;
}

void DateTime::AdjustForEndOfRange() noexcept {
  if (hour == 23 && minute == 59 && second == 59 && microsecond >= 999'000) microsecond = 999'000;
}

int DateTime::AdjustTwoDigitYear(int shortYear) noexcept {
  return shortYear >= 0 && shortYear <= 99 ? AdjustTwoDigitYear(shortYear, Now().year) : shortYear;
}

int DateTime::AdjustTwoDigitYear(int shortYear, int currentYear) noexcept {
  if (shortYear < 0 || shortYear > 99) return shortYear;
  int last = currentYear + 30;
  int result = last - last % 100 + shortYear;
  return result > last ? result - 100 : result;
}

bool DateTime::IsEmperorYearLetter(char16_t letter, int& first, int& last) noexcept {
  if (letter >= 0xFF21 && letter <= 0xFF5A) letter -= 0xFEE0;
  if (letter >= u'a' && letter <= u'z') letter -= 32;
  for (Era const& era : kEras) {
    if (letter != era.letter && letter != era.sign) continue;
    first = era.firstYear;
    last = &era == std::end(kEras) - 1 ? 0 : (&era + 1)->firstYear;
    return true;
  }
  return false;
}

int DateTime::AdjustEmperorYear(int eraYear, char16_t eraMark, int) noexcept {
  int first, last;
  return IsEmperorYearLetter(eraMark, first, last) ? first + eraYear - 1 : eraYear;
}

void DateTime::GetEmperorYear(DateTime const& date, unistring& out, int format) {
  std::int64_t days = date.GetDaysSinceEpoch();
  int yearOfEra = date.year;
  out.clear();
  for (Era const& era : kEras) {
    if (days < era.firstDay) break;
    yearOfEra = date.year - era.firstYear + 1;
    out = format == 0 ? unistring(era.name) : unistring(1, format == 1 ? era.sign : era.letter);
  }
  for (char digit : std::to_string(yearOfEra)) out += static_cast<char16_t>(digit);
}

std::uint64_t DateTime::NowAsMicroSecSinceEpoch() noexcept {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return static_cast<std::uint64_t>(now.tv_sec) * kMicrosPerSecond + now.tv_nsec / 1000;
}

// Else who travels keeps the zone in which the program began. Where no variable names it the system looks at a file each time, and
// formulas ask for each record what day it is.
static void FollowTimeZone(std::time_t now) noexcept {
  static std::atomic<std::time_t> sLooked{0};
  bool const isNamed = std::getenv("TZ") != nullptr;
  if (!isNamed && sLooked.load(std::memory_order_relaxed) == now) return;
  static std::mutex sMutex;  // the system has one of its own, which sanitizers don't see
  std::lock_guard const lock(sMutex);
  ::tzset();
  sLooked.store(isNamed ? 0 : now, std::memory_order_relaxed);
}

DateTime DateTime::NowMicroSec() noexcept {
  std::uint64_t micros = NowAsMicroSecSinceEpoch();
  std::time_t seconds = static_cast<std::time_t>(micros / kMicrosPerSecond);
  std::tm local;
  FollowTimeZone(seconds);
  localtime_r(&seconds, &local);
  // A leap second has no number of its own.
  return DateTime(local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min,
                  std::min(local.tm_sec, 59), static_cast<int>(micros % kMicrosPerSecond));
}

DateTime DateTime::Now() noexcept {
  DateTime now = NowMicroSec();
  now.microsecond = 0;
  return now;
}

std::int64_t DateTime::GetMicroSecSinceEpoch() const noexcept {
  return GetMicroSecsSinceYearOne() - kFirstDay1970 * kMicrosPerDay;
}

void DateTime::SetMicroSecSinceEpoch(std::int64_t micros, std::uint16_t newMark) noexcept {
  SetMicroSecsSinceYearOne(std::min(micros, kLastDay * kMicrosPerDay) + kFirstDay1970 * kMicrosPerDay);
  mark = newMark;
}

}  // namespace Velmar
