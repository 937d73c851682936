#include <algorithm>

#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

namespace {

DBError Date(DBArguments const& a) {
  DateTime date;
  if (date.SetNormalizedDate(a.GetNumber(2), a.GetNumber(0), a.GetNumber(1)) != 0 || date.year == 0)
    return kErrorBadDate;
  a.Result().SetDateTime(date, kDataDate, a.GetFileUser());
  return 0;
}

DBError Time(DBArguments const& a) {
  DateTime time;
  if (time.SetNormalizedTime(a.GetNumber(0), a.GetNumber(1), a.GetNumber(2)) != 0) return kErrorBadTime;
  a.Result().SetDateTime(time, kDataTime, a.GetFileUser());
  return 0;
}

DBError Timestamp(DBArguments const& a) {
  if (a.GetNumber(0).IsNaN() || a.GetNumber(1).IsNaN() || a.AreAllEmpty()) return 0;
  DateTime const date = a[0].GetData(a.GetFileUser()).GetAsDate();
  DateTime value;
  value.SetDate(date.month, date.day, date.year, true);
  value.SetTime(a[1].GetData(a.GetFileUser()).GetAsTime());
  int const result = value.NormalizeAsDate();
  a.Result().SetDateTime(value, kDataTimeStamp, a.GetFileUser());
  return result == kErrorOutOfRange ? kErrorBadDate : 0;
}

// --- Parts -------------------------------------------------------------------------------------------------

template <class Part>
DBError GetPartOfDate(DBArguments const& a, Part&& part) {
  if (a[0].IsEmpty() || a[0].GetType() == kDataTime) return a.SetText(u"");
  DateTime date = a[0].GetData(a.GetFileUser()).GetAsDate();
  if (date.NormalizeAsDate() != 0) return kErrorBadDate;
  if (date.year == 0) {
    a.Result().SetDateTime(date, kDataDate, a.GetFileUser());
    return 0;
  }
  auto const value = part(date);
  if constexpr (std::is_convertible_v<decltype(value), std::u16string_view>) {
    return a.SetText(value);
  } else {
    a.Result().SetNumber(FixPt(static_cast<int>(value)));
    return 0;
  }
}

DBError Day(DBArguments const& a) {
  return GetPartOfDate(a, [](DateTime const& date) { return date.day; });
}
DBError Month(DBArguments const& a) {
  return GetPartOfDate(a, [](DateTime const& date) { return date.month; });
}
DBError Year(DBArguments const& a) {
  return GetPartOfDate(a, [](DateTime const& date) { return date.year; });
}
DBError DayOfWeek(DBArguments const& a) {
  return GetPartOfDate(a, [](DateTime const& date) { return date.DayOfWeek(); });
}
DBError DayOfYear(DBArguments const& a) {
  return GetPartOfDate(a, [](DateTime const& date) { return date.DayOfYear(); });
}
DBError WeekOfYear(DBArguments const& a) {
  return GetPartOfDate(a, [](DateTime const& date) { return date.WeekOfYear(); });
}
DBError WeekOfYearFiscal(DBArguments const& a) {
  auto const first = static_cast<int>(std::clamp<std::int64_t>(a.GetInteger(1), 1, 7));
  return GetPartOfDate(a, [&](DateTime const& date) { return date.WeekOfYearFiscal(first); });
}

DBError GetDayName(DBArguments const& a, International const& names) {
  return GetPartOfDate(a, [&](DateTime const& date) { return names.GetWeekdayName(date.DayOfWeek()); });
}
DBError GetMonthName(DBArguments const& a, International const& names) {
  return GetPartOfDate(a, [&](DateTime const& date) { return names.GetMonthName(date.month); });
}
DBError DayName(DBArguments const& a) { return GetDayName(a, a.GetLocale(0).international()); }
DBError MonthName(DBArguments const& a) { return GetMonthName(a, a.GetLocale(0).international()); }
DBError DayNameJ(DBArguments const& a) {
  return GetDayName(a, Locale::FixedInternationals(Locale::kJapanese));
}
DBError MonthNameJ(DBArguments const& a) {
  return GetMonthName(a, Locale::FixedInternationals(Locale::kJapanese));
}

template <class Part>
DBError GetPartOfTime(DBArguments const& a, Part&& part) {
  if (a[0].IsEmpty()) return 0;
  DateTime time = a[0].GetData(a.GetFileUser()).GetAsTime();
  if (time.NormalizeAsElaspedTime() != 0) return kErrorBadTime;
  a.Result().SetNumber(FixPt(part(time)));
  return 0;
}

DBError Hour(DBArguments const& a) {
  return GetPartOfTime(a, [](DateTime const& time) { return time.GetHour(); });
}
DBError Minute(DBArguments const& a) {
  return GetPartOfTime(a, [](DateTime const& time) { return time.GetMinute(); });
}
DBError Seconds(DBArguments const& a) {
  return GetPartOfTime(a, [](DateTime const& time) { return time.GetSeconds(); });
}

constexpr DBFunctionInfo kDateFunctions[] = {
    {112, "Date", kThreeArgs, Date},
    {113, "Day", kOneArg, Day},
    {114, "DayName", kOneArg, DayName},
    {115, "DayOfWeek", kOneArg, DayOfWeek},
    {116, "DayOfYear", kOneArg, DayOfYear},
    {117, "Month", kOneArg, Month},
    {118, "MonthName", kOneArg, MonthName},
    {119, "WeekOfYear", kOneArg, WeekOfYear},
    {120, "WeekOfYearFiscal", kTwoArgs, WeekOfYearFiscal},
    {121, "Year", kOneArg, Year},
    {122, "Hour", kOneArg, Hour},
    {123, "Minute", kOneArg, Minute},
    {124, "Seconds", kOneArg, Seconds},
    {125, "Time", kThreeArgs, Time},
    {126, "Timestamp", kTwoArgs, Timestamp},
    {230, "DayNameJ", kOneArg, DayNameJ},
    {231, "MonthNameJ", kOneArg, MonthNameJ},
};

}  // namespace

std::span<DBFunctionInfo const> const gDateFunctions = kDateFunctions;

}  // namespace Velmar
