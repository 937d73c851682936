#include "support/DateTime.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <fstream>
#include <sstream>

#include "Places.h"
#include "support/FixPt.h"
#include "support/TextIterator.h"

using namespace Velmar;

namespace {

std::string ToText(DateTime const& value, Locale const& locale = Locale::kExact) {
  return value.AsUnistring(locale).ToUTF8();
}

std::vector<std::string> SplitLine(std::string const& line) {
  std::vector<std::string> fields(1);
  for (char c : line) {
    if (c == '|') {
      fields.emplace_back();
    } else {
      fields.back() += c;
    }
  }
  return fields;
}

TEST(DateTimeTest, ReadsAndWritesTheTextsOfEachLanguage) {
  std::ifstream file(std::string(kTestData) + "/DateTimeTexts.txt");
  int count = 0;
  for (std::string line; std::getline(file, line);) {
    if (line.empty() || line[0] == '#') continue;
    SCOPED_TRACE(line);
    std::vector<std::string> fields = SplitLine(line);
    ASSERT_EQ(fields.size(), 7u);
    Locale locale(static_cast<Locale::Type>(std::stoi(fields[0])));
    DateTime value(unistring::FromUTF8(fields[1]), locale);
    EXPECT_EQ(value.LastParsingResults(), std::stoi(fields[2]));
    EXPECT_EQ(value.GetDateState(), std::stoi(fields[3]));
    EXPECT_EQ(value.GetTimeStyle(), std::stoi(fields[4]));
    EXPECT_EQ(ToText(value), fields[5]);
    EXPECT_EQ(ToText(value, locale), fields[6]);
    if (value.LastParsingResults() <= DateTime::kAdjusted) {
      DateTime again(value.AsUnistring(locale), locale);
      EXPECT_EQ(again.LastParsingResults(), DateTime::kAsTyped);
      EXPECT_EQ(again, value);
    }
    ++count;
  }
  EXPECT_GT(count, 50);
}

TEST(DateTimeTest, ReadsTheValuesOfAText) {
  Text text(u"7.5.2024\r10:30");
  TextIterator iterator(text, Locale::kGerman);
  ASSERT_TRUE(iterator.GetNextValue());
  DateTime date(iterator);
  EXPECT_EQ(ToText(date), "2024-05-07");
  ASSERT_TRUE(iterator.GetNextValue());
  EXPECT_EQ(ToText(DateTime(iterator)), "10:30:00");

  date.GetText(Locale::kEnglish, text);
  EXPECT_EQ(text.AsUnistring(), u"5/7/2024");
  DateTime::Translate(text, Locale::kEnglish, Locale::kGerman);
  EXPECT_EQ(text.AsUnistring(), u"07.05.2024");
}

TEST(DateTimeTest, CompletesAMissingYear) {
  DateTime value(u"5/7", Locale::kEnglish);
  EXPECT_EQ(value.LastParsingResults(), DateTime::kAdjusted);
  EXPECT_EQ(value.GetDateState(), DateTime::kCurrentYear);
  EXPECT_EQ(ToText(value).substr(4), "-05-07");
  EXPECT_LE(DateTime::Now().year - value.year, 1);

  struct {
    int shortYear, currentYear, expected;
  } cases[] = {{24, 2024, 2024}, {54, 2024, 2054}, {55, 2024, 1955}, {0, 2069, 2000},
               {0, 2070, 2100},  {99, 2069, 2099}, {100, 2024, 100}, {2024, 2024, 2024}};
  for (auto const& c : cases) {
    EXPECT_EQ(DateTime::AdjustTwoDigitYear(c.shortYear, c.currentYear), c.expected) << c.shortYear;
  }
}

TEST(DateTimeTest, NowIsThatOfTheZoneWhichIsSet) {
  char const* const value = std::getenv("TZ");
  std::string const former = value ? value : "";
  ASSERT_EQ(::setenv("TZ", "HOME0", 1), 0);
  std::int64_t const here = DateTime::Now().GetMicroSecsSinceYearOne();
  ASSERT_EQ(::setenv("TZ", "AWAY-9", 1), 0);
  std::int64_t const there = DateTime::Now().GetMicroSecsSinceYearOne();
  EXPECT_EQ((there - here) / 3'600'000'000, 9);
  value ? ::setenv("TZ", former.c_str(), 1) : ::unsetenv("TZ");
}

TEST(DateTimeTest, EveryLanguageReadsWhatItWrites) {
  DateTime const values[] = {DateTime(2024, 11, 12, 10, 9, 8, 70), DateTime(1, 1, 1, 0, 0, 0, 0),
                             DateTime(0, 0, 0, -100, -2, -3, 0), DateTime(0, 0, 0, 0, 0, 0, 0)};
  for (int type = 2; type < 80; ++type) {
    Locale locale(static_cast<Locale::Type>(type));
    for (DateTime const& value : values) {
      unistring text = value.AsUnistring(locale);
      SCOPED_TRACE(std::to_string(type) + ": " + text.ToUTF8());
      DateTime again(text, locale);
      EXPECT_EQ(again.LastParsingResults(), DateTime::kAsTyped);
      EXPECT_EQ(again, value);
      DateTime::Translate(text, locale, Locale::kExact);
      EXPECT_EQ(text, value.AsUnistring(Locale::kExact));
    }
  }
  unistring text(u"4/31/2024");
  DateTime::Translate(text, Locale::kEnglish, Locale::kGerman);
  EXPECT_EQ(text, u"4/31/2024") << "a text that can't be read must not be lost";
}

TEST(DateTimeTest, CountsDaysAsTheCalendarDoes) {
  using namespace std::chrono;
  sys_days const dayZero = sys_days(year(1) / 1 / 1) - days(1);
  int wrong = 0;
  for (int day = 1; day <= 3'652'059; ++day) {
    DateTime value;
    value.SetDaysSinceEpoch(day);
    year_month_day expected(dayZero + days(day));
    wrong += value.year != int(expected.year()) || unsigned(value.month) != unsigned(expected.month()) ||
             unsigned(value.day) != unsigned(expected.day()) || value.GetDaysSinceEpoch() != day ||
             value.DayOfWeek() != int(weekday(dayZero + days(day)).c_encoding()) + 1;
  }
  EXPECT_EQ(wrong, 0);

  for (int day : {0, -1, 3'652'060}) {
    DateTime value;
    value.SetDaysSinceEpoch(day);
    EXPECT_EQ(ToText(value), "?") << day;
  }
}

TEST(DateTimeTest, NumbersWeeks) {
  struct {
    char16_t const* date;
    int dayOfYear, week, fiscal1, fiscal2, fiscal5;
  } cases[] = {
      {u"2024-01-01", 1, 1, 1, 1, 53},    {u"2024-01-07", 7, 2, 2, 1, 1},
      {u"2021-01-01", 1, 1, 53, 53, 1},   {u"2022-01-01", 1, 1, 52, 52, 1},
      {u"2024-12-31", 366, 53, 1, 1, 52}, {u"2023-12-31", 365, 53, 1, 52, 53},
  };
  for (auto const& c : cases) {
    DateTime value(c.date, Locale::kExact);
    SCOPED_TRACE(ToText(value));
    EXPECT_EQ(value.DayOfYear(), c.dayOfYear);
    EXPECT_EQ(value.WeekOfYear(), c.week);
    EXPECT_EQ(value.WeekOfYearFiscal(1), c.fiscal1);
    EXPECT_EQ(value.WeekOfYearFiscal(2), c.fiscal2);
    EXPECT_EQ(value.WeekOfYearFiscal(5), c.fiscal5);
  }
}

TEST(DateTimeTest, CarriesPartsBeyondTheirRange) {
  struct {
    std::int64_t year, month, day;
    char const* expected;
  } dates[] = {
      {2024, 13, 1, "2025-01-01"},
      {2024, 3, 0, "2024-02-29"},
      {2023, 0, 31, "2022-12-31"},
      {2024, -11, 1, "2023-01-01"},
      {2024, 1, 366, "2024-12-31"},
      {0, 13, 1, "0001-01-01"},
      {0, 0, 0, "?"},
      {9999, 12, 32, "?"},
      {INT64_MAX, INT64_MAX, INT64_MAX, "?"},
      {INT64_MIN, 1, 1, "?"},
  };
  for (auto const& c : dates) {
    DateTime value;
    int result = value.SetNormalizedDate(FixPt(c.year), FixPt(c.month), FixPt(c.day));
    EXPECT_EQ(ToText(value), c.expected);
    EXPECT_EQ(result, value.HasDate() ? 0 : 14) << c.expected;
  }

  struct {
    double hours, minutes, seconds;
    char const* expected;
  } times[] = {
      {1, 75, 0, "02:15:00"},        {1.5, 0.5, 0.5, "01:30:30.5"},
      {0, 0, -1, "-00:00:01"},       {2, -30, 0, "01:30:00"},
      {100, 0, 0, "100:00:00"},      {0, 0, 59.9999999, "00:01:00"},
      {-1, 0, 0.25, "-00:59:59.75"}, {1e12, 0, 0, "?"},
  };
  for (auto const& c : times) {
    DateTime value;
    int result = value.SetNormalizedTime(FixPt(c.hours), FixPt(c.minutes), FixPt(c.seconds));
    EXPECT_EQ(ToText(value), c.expected);
    EXPECT_EQ(result, c.expected[0] == '?' ? 14 : 0) << c.expected;
  }

  // A date and any time: the time carries into the days.
  DateTime value(2024, 3, 1, -1, -30, 0, 0);
  EXPECT_EQ(value.NormalizeAsDate(), 0);
  EXPECT_EQ(ToText(value), "2024-02-29 22:30:00");
  value = DateTime(9999, 12, 31, 24, 0, 0, 0);
  EXPECT_EQ(value.NormalizeAsDate(), 14);
  value = DateTime(0, 0, 0, 1, -30, 90, 0);
  EXPECT_EQ(value.NormalizeAsElaspedTime(), 0);
  EXPECT_EQ(ToText(value), "00:31:30");
}

TEST(DateTimeTest, TellsWhatIsValid) {
  struct {
    DateTime value;
    bool date, time, timeStamp;
  } cases[] = {
      {DateTime(2024, 2, 29, 23, 59, 59, 999'999), true, true, true},
      {DateTime(2024, 4, 31, 0, 0, 0, 0), false, true, false},
      {DateTime(4000, 12, 31, 24, 0, 0, 0), true, true, false},
      {DateTime(4001, 1, 1, 0, 0, 0, 0), false, true, false},
      {DateTime(2024, 1, 1, -1, -30, 0, 0), true, true, false},
      {DateTime(2024, 1, 1, 1, -30, 0, 0), true, false, false},
      {DateTime(2024, 1, 1, 1, 60, 0, 0), true, false, false},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(ToText(c.value));
    EXPECT_EQ(c.value.IsValidDate(), c.date);
    EXPECT_EQ(c.value.IsValidTime(), c.time);
    EXPECT_EQ(c.value.IsValidTimeStamp(), c.timeStamp);
  }
  EXPECT_TRUE(DateTime(2023, 2, 29, 0, 0, 0, 0).IsMonthDayCombinationValid());
  EXPECT_FALSE(DateTime(2024, 2, 30, 0, 0, 0, 0).IsMonthDayCombinationValid());
}

TEST(DateTimeTest, ConvertsToSecondsAndBack) {
  DateTime value(2024, 1, 1, 0, 0, 1, 1);
  EXPECT_EQ(value.GetSecondsSinceEpoch(), FixPt(unistring(u"63839750401.000001"), Locale::kExact));
  EXPECT_EQ(value.GetSecsSinceMidnight(), FixPt(unistring(u"1.000001"), Locale::kExact));
  DateTime again;
  again.SetSecondsSinceEpoch(value.GetSecondsSinceEpoch());
  EXPECT_EQ(again, value);

  // Without a date the seconds are those of the time alone.
  for (std::int64_t seconds : {3600, 0, -5400, 86'399}) {
    DateTime time;
    time.SetSecondsSinceEpoch(FixPt(seconds));
    EXPECT_FALSE(time.HasDate());
    EXPECT_FALSE(time.IsEmpty());
    EXPECT_EQ(time.GetSecondsSinceEpoch(), FixPt(seconds));
  }
  DateTime invalid;
  invalid.SetSecondsSinceEpoch(FixPt(FixPt::kNaN));
  EXPECT_EQ(ToText(invalid), "?");
}

TEST(DateTimeTest, KeepsEmptyValuesEmpty) {
  DateTime value(u"", Locale::kExact);
  value.SetTime(0, 0, 0, 0);
  value.SetTimeStyle(DateTime::kNoTime);
  EXPECT_TRUE(value.IsEmpty()) << "dropping the time of an empty date";

  DateTime midnight;
  midnight.SetTime(0, 0, 0, 0);
  EXPECT_FALSE(midnight.IsEmpty());
  EXPECT_EQ(ToText(midnight), "00:00:00");

  value.SetDate(1, 1, 1, true);
  value.SetEmpty(true);
  EXPECT_EQ(value.NormalizeAsDate(), 0);
  EXPECT_TRUE(value.IsEmpty()) << "an empty time that became a timestamp";
}

TEST(DateTimeTest, KnowsTheErasOfJapan) {
  struct {
    char16_t const* date;
    char16_t const* texts[3];
  } cases[] = {
      {u"2019-05-01", {u"令和1", u"令1", u"R1"}},   {u"2019-04-30", {u"平成31", u"平31", u"H31"}},
      {u"1926-12-25", {u"昭和1", u"昭1", u"S1"}},   {u"1912-07-29", {u"明治45", u"明45", u"M45"}},
      {u"1868-01-24", {u"1868", u"1868", u"1868"}},
  };
  for (auto const& c : cases) {
    for (int format = 0; format < 3; ++format) {
      unistring text;
      DateTime::GetEmperorYear(DateTime(c.date, Locale::kExact), text, format);
      EXPECT_EQ(text, c.texts[format]);
    }
  }
  int first = 0, last = 0;
  EXPECT_TRUE(DateTime::IsEmperorYearLetter(u'ｓ', first, last));
  EXPECT_EQ(first, 1926);
  EXPECT_EQ(last, 1989);
  EXPECT_TRUE(DateTime::IsEmperorYearLetter(u'令', first, last));
  EXPECT_EQ(last, 0);
  EXPECT_FALSE(DateTime::IsEmperorYearLetter(u'X', first, last));
  EXPECT_EQ(DateTime::AdjustEmperorYear(3, u'R', 1), 2021);
  EXPECT_EQ(DateTime::AdjustEmperorYear(2021, u'+', 4), 2021);
}

TEST(DateTimeTest, EndsADayInARange) {
  DateTime value(2024, 1, 1, 23, 59, 59, 999'999);
  value.AdjustForEndOfRange();
  EXPECT_EQ(value.microsecond, 999'000);
  value = DateTime(2024, 1, 1, 23, 59, 58, 999'999);
  value.AdjustForEndOfRange();
  EXPECT_EQ(value.microsecond, 999'999);
}

}  // namespace
