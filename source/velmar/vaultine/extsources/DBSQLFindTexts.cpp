#include "DBMetaTree.h"
#include "support/Digits.h"
#include "support/Unicode.h"
#include "vaultine/extsources/DBSQLDialect.h"
#include "vaultine/find/DBTimeRegex.h"

// What finders want, as conditions.

namespace Velmar {

// --- Patterns ----------------------------------------------------------------------------------------------

namespace {

constexpr char16_t kEscape = u'/';

bool IsIdeograph(char16_t c) { return c >= 0x4E00 && c < 0xA000; }

// Whether no text of ASCII equals one with this letter.
bool IsOfOtherScript(char16_t c) {
  bool const isLatin = c < 0x370 || (c >= 0x1C80 && c < 0x3041) || (c >= 0xA640 && c < 0xAC00) ||
                       (c >= 0xD7B0 && c < 0xFF66) || c > 0xFFDC;
  return !isLatin && !Unicode::IsMark(c) && !Unicode::IsNumber(c);
}

}  // namespace

unistring DBSQLDialect::EscapeForLike(unistring const& text) const {
  unistring escaped;
  for (char16_t const c : text) {
    bool const isSpecial = c == u'%' || c == u'_' || c == kEscape || (IsSQLServer() && c == u'[') ||
                           (IsMySQL() && c == u'\\');  // its own escape character
    if (isSpecial) escaped += kEscape;
    escaped += c;
  }
  return escaped;
}

unistring DBSQLDialect::GetLikePattern(DBFinder const& finder) const {
  unistring pattern;
  auto literal = finder.GetRegexLiterals().begin();
  bool endsOpen = false;
  for (DBRegexType const type : finder.GetRegexTypes()) {
    // Optional characters, and places that take none, are more than LIKE can say: any text may stand there.
    bool const isOpen = type == kRegexAnyChars || type == kRegexOptionalChar || type == kRegexWordBoundary;
    if (type == kRegexLiteral) {
      if (literal != finder.GetRegexLiterals().end())
        pattern += EscapeForLike((literal++)->GetText().AsUnistring());
    } else if (!isOpen) {
      pattern += u'_';
    } else if (!endsOpen) {
      pattern += u'%';
    }
    endsOpen = isOpen;
  }
  if (!endsOpen) pattern += u'%';
  return pattern;
}

unistring DBSQLDialect::WriteLike(unistring const& operand, unistring const& pattern,
                                  std::uint32_t flags) const {
  unistring condition(operand + u" LIKE " + QuoteText(pattern, flags));
  if (pattern.find(kEscape) != unistring::npos) condition += u" ESCAPE '/'";
  return condition;
}

unistring DBSQLDialect::GetLikeCondition(DBSQLColumn const& column, unistring const& pattern) const {
  return WriteLike(QuoteName(column.name), pattern, column.flags);
}

// Each column compares as its database was told to, and the engine by languages: it finds "Łódź" by "lodz" and "Straße" by
// "strasse". They agree on texts of ASCII alone, so the database sorts out those, and the engine looks at the others.
unistring DBSQLDialect::GetTextCondition(DBSQLColumn const& column, unistring const& pattern) const {
  unistring plain;
  unistring ideographs;
  bool hasOtherScript = false;
  for (char16_t const c : pattern) {
    plain += c < 0x80 ? c : u'%';
    hasOtherScript = hasOtherScript || IsOfOtherScript(c);
    if (IsIdeograph(c)) ideographs += unistring(1, c) + u'%';
  }
  if (!ideographs.empty()) ideographs = u'%' + ideographs;
  unistring const name = QuoteName(column.name);
  unistring isPlain;
  unistring isOther;
  if (IsMySQL()) {
    unistring const text(u"CONVERT(" + name + u" USING utf8mb4)");
    isPlain = WriteLike(text + u" COLLATE utf8mb4_general_ci", plain, column.flags);
    isOther = ideographs.empty() ? unistring(u"LENGTH(" + text + u")<>CHAR_LENGTH(" + text + u")")
                                 : WriteLike(text + u" COLLATE utf8mb4_unicode_ci", ideographs, column.flags);
  } else if (IsSQLServer()) {
    unistring const text = column.Has(DBSQLColumn::kGUID | DBSQLColumn::kDatetimeOffset)
                               ? unistring(u"CAST(" + name + u" AS char(36))")
                               : name;
    isPlain = WriteLike(text + u" COLLATE Latin1_General_CI_AI", plain, column.flags);
    isOther = ideographs.empty() ? WriteLike(text + u" COLLATE Latin1_General_BIN", u"%[^ -~]%", column.flags)
                                 : WriteLike(text, ideographs, column.flags);
  } else if (!column.Has(DBSQLColumn::kLongText)) {
    for (char16_t& c : plain) c = c >= u'a' && c <= u'z' ? static_cast<char16_t>(c - 32) : c;
    isPlain = WriteLike(u"UPPER(" + name + u")", plain, column.flags);
    isOther = ideographs.empty() ? unistring(u"ASCIISTR(" + name + u")<>" + name)
                                 : WriteLike(name, ideographs, column.flags);
  } else {
    return {};  // its functions take no long texts
  }
  return hasOtherScript ? isOther : unistring(u"(" + isPlain + u" OR " + isOther + u")");
}

bool DBSQLDialect::IsPlainText(unistring const& text) noexcept {
  return std::all_of(text.begin(), text.end(), [](char16_t c) { return c >= u' ' && c <= u'~'; }) &&
         !text.starts_with(u' ');
}

unistring DBSQLDialect::GetLinesCondition(DBSQLColumn const& column) const {
  unistring const name = QuoteName(column.name);
  return unistring(name + u" LIKE '%\r%' OR " + name + u" LIKE '%\n%'");
}

unistring DBSQLDialect::GetTextSurvey(DBSQLColumn const& column) const {
  if (!IsMySQL()) return {};
  unistring const name = QuoteName(column.name);
  return unistring(u"MAX(LENGTH(CONVERT(" + name + u" USING utf8mb4))<>CHAR_LENGTH(" + name + u") OR " +
                   name + u" LIKE ' %'),MAX(" + GetLinesCondition(column) + u"),MAX(COLLATION(" + name +
                   u"))");
}

// --- Ranges of dates and times -----------------------------------------------------------------------------

namespace {

constexpr std::int16_t kLastYear = 4000;  // that the engine knows
constexpr std::int32_t kLastMillisecond = 999'000;

void DropTime(DateTime& value) {
  value.SetTime(0, 0, 0, 0);
  value.SetTimeStyle(DateTime::kNoTime);
}
bool IsMidnight(DateTime const& value) {
  return value.hour == 0 && value.minute == 0 && value.second == 0 && value.microsecond == 0;
}
bool IsLastSecond(DateTime const& value, int hour, std::int32_t microsecond) {
  return value.hour == hour && value.minute == 59 && value.second == 59 && value.microsecond >= microsecond;
}

// Which way SQL Server rounds a value where it stores it: down, not at all, or up. One type has minutes, the other steps of a
// third of a hundredth second.
int GetRounding(DateTime const& value, bool isSmall) {
  if (isSmall) {
    if (value.second == 0 && value.microsecond == 0) return 0;
    return value.second < 29 || (value.second == 29 && value.microsecond < kLastMillisecond) ? -1 : 1;
  }
  constexpr int kByLastDigit[] = {0, -1, 1, 0, -1, 1, 1, 0, -1, 1};
  return kByLastDigit[value.microsecond / 1000 % 10];
}

}  // namespace

bool DBSQLDialect::KeepsFractions(DBSQLColumn const& column) const noexcept {
  return mHasFractions && !IsRounded(column);
}

// The older types of SQL Server, which also have fewer years.
bool DBSQLDialect::IsRounded(DBSQLColumn const& column) const noexcept {
  return IsSQLServer() && !column.Has(DBSQLColumn::kDatetime2 | DBSQLColumn::kDatetimeOffset) &&
         (column.type == kDataTimeStamp ||
          column.Has(DBSQLColumn::kTimeStampAsDate | DBSQLColumn::kTimeStampAsTime |
                     DBSQLColumn::kSmallDatetime));
}

void DBSQLDialect::ReadBound(HBAbstractKey const& key, DBSQLColumn const& column, Bound& bound) const {
  DBDateTimeKey::Get(key, bound.value);
  if (column.type == kDataTime) bound.value.SetDate(0, 0, 0);
  if (column.type == kDataDate) DropTime(bound.value);
  if (KeepsFractions(column)) return;
  bound.value.SetMSecOnly();
}

// What lies beyond the years of the column's type is no condition, or one that no value can meet.
bool DBSQLDialect::ApplyLimits(DBSQLColumn const& column, bool isUpper, Bound& bound) const {
  if (!IsRounded(column) || !bound.value.HasDate()) return true;
  bool const isSmall = column.Has(DBSQLColumn::kSmallDatetime);
  DateTime const least = isSmall ? DateTime(1900, 1, 1, 0, 0, 0, 0) : DateTime(1753, 1, 1, 0, 0, 0, 0);
  DateTime const greatest =
      isSmall ? DateTime(2079, 6, 6, 23, 59, 59, 0) : DateTime(9999, 12, 31, 23, 59, 59, 0);
  std::int64_t const value = bound.value.GetMicroSecsSinceYearOne();
  bool const isBefore = value < least.GetMicroSecsSinceYearOne();
  bool const isBehind = value > greatest.GetMicroSecsSinceYearOne();
  bound.isOpen = bound.isOpen || (isUpper ? isBehind : isBefore);
  return !(isUpper ? isBefore : isBehind);
}

namespace {

// What comes next behind a day or a month. All of a month ends on its 31st, also where it has none.
bool GoBehind(DBSQLColumn const& column, DateTime& value) {
  if (value.IsValidDate()) {
    ++value.day;
  } else {
    value.SetDate(value.month + 1, 1, value.year);
  }
  column.type == kDataDate ? DropTime(value) : value.SetTime(0, 0, 0, 0);
  return value.NormalizeAsDate() == 0;
}

}  // namespace

bool DBSQLDialect::GetLowerBound(DBFinder const& finder, DBSQLColumn const& column, Bound& bound) const {
  bound = {};
  bound.isOpen = finder.GetBeginKey() == DBMetaTree::KNullEntry;
  if (bound.isOpen) return true;
  bool isIncluded = finder.HasOptions(DBFinder::kIncludeBegin);
  bound.comparison = isIncluded ? kGreaterOrEqual : kGreater;
  ReadBound(finder.GetBeginKey(), column, bound);
  DateTime& value = bound.value;
  if (column.type == kDataTime) {
    // There times are spans, also below zero.
    int const lastHour = IsMySQL() ? 838 : 23;
    bound.isOpen = !IsMySQL() && (value.IsNegative() || (IsMidnight(value) && isIncluded));
    if (value.hour > lastHour ||
        (!isIncluded && IsLastSecond(value, lastHour, IsMySQL() ? 0 : kLastMillisecond)))
      return false;
  } else {
    bound.isOpen = value.year <= 1 && value.month <= 1 && value.day <= 1 && IsMidnight(value) && isIncluded;
    if (!isIncluded && !value.IsValidDate()) {
      isIncluded = true;
      bound.comparison = kGreaterOrEqual;
      if (!GoBehind(column, value)) return false;
    }
  }
  if (!ApplyLimits(column, false, bound)) return false;
  if (bound.isOpen) return true;
  if (column.Has(DBSQLColumn::kTimeStampAsDate | DBSQLColumn::kDateWithTime) &&
      !isIncluded) {  // not at any time of that day
    bound.comparison = kGreaterOrEqual;
    return GoBehind(column, value);
  }
  if (!IsRounded(column) || column.type == kDataDate) return true;
  int const rounding = GetRounding(value, column.Has(DBSQLColumn::kSmallDatetime));
  if (rounding != 0) bound.comparison = rounding < 0 ? kGreater : kGreaterOrEqual;
  return true;
}

bool DBSQLDialect::GetUpperBound(DBFinder const& finder, DBSQLColumn const& column, Bound& bound) const {
  bound = {};
  bound.isOpen = finder.GetEndKey() == DBMetaTree::KInvalidEntry;
  if (bound.isOpen) return true;
  bool const isIncluded = finder.HasOptions(DBFinder::kIncludeEnd);
  bound.comparison = isIncluded ? kLessOrEqual : kLess;
  ReadBound(finder.GetEndKey(), column, bound);
  DateTime& value = bound.value;
  if (column.type == kDataTime) {
    int const lastHour = IsMySQL() ? 838 : 23;
    if (value.IsNegative() && !IsMySQL()) return false;
    bound.isOpen = value.hour > lastHour ||
                   (isIncluded && IsLastSecond(value, lastHour, IsMySQL() ? 0 : kLastMillisecond));
  } else {
    bool const isLastDay = value.year >= kLastYear && value.month == 12 && value.day >= 31;
    bound.isOpen =
        isLastDay && isIncluded && (column.type == kDataDate || IsLastSecond(value, 23, kLastMillisecond));
    bool const hasTimes = column.Has(DBSQLColumn::kTimeStampAsDate | DBSQLColumn::kDateWithTime);
    if (!bound.isOpen && (!value.IsValidDate() || (hasTimes && isIncluded))) {
      bound.comparison = kLess;
      if (!GoBehind(column, value)) return false;
    }
  }
  if (!ApplyLimits(column, true, bound)) return false;
  if (bound.isOpen || !IsRounded(column) || column.type == kDataDate) return true;
  int const rounding = GetRounding(value, column.Has(DBSQLColumn::kSmallDatetime));
  if (rounding != 0) bound.comparison = rounding < 0 ? kLessOrEqual : kLess;
  return true;
}

// --- Patterns of dates and times ---------------------------------------------------------------------------

namespace {

unistring GetBetween(std::int32_t from, std::int32_t to) {
  return from == to ? unistring(u"= " + ToDigits(to))
                    : unistring(u"BETWEEN " + ToDigits(from) + u" AND " + ToDigits(to));
}

}  // namespace

// Days are numbered from Sunday: so each session is set up.
unistring DBSQLDialect::GetWeekdayCondition(std::int32_t const (&daysToMatch)[7],
                                            DBSQLColumn const& column) const {
  unistring const name = QuoteName(column.name);
  unistring const weekday = IsOracle()      ? unistring(u"TO_CHAR(" + name + u",'d')")
                            : IsSQLServer() ? unistring(u"DATEPART(dw," + name + u")")
                                            : unistring(u"DAYOFWEEK(" + name + u")");
  unistring condition;
  int runs = 0;
  for (int first = 1, last; first <= 7; first = last + 1) {
    last = first;
    if (daysToMatch[first - 1] != 0) continue;
    while (last < 7 && daysToMatch[last] == 0) ++last;
    if (runs++ > 0) condition += u" OR ";
    condition += u"(" + weekday + u" " + GetBetween(first, last) + u")";
  }
  if (runs == 0) return u"(1=0)";
  return runs > 1 ? unistring(u"(" + condition + u")") : condition;
}

unistring DBSQLDialect::GetPartCondition(DBTimeRange const& range, int part,
                                         DBSQLColumn const& column) const {
  struct Names {
    char16_t const* oracle;
    char16_t const* sqlServer;
    char16_t const* mySQL;
  };
  constexpr Names kNames[] = {{u"yyyy", u"yy", u"YEAR"}, {u"mm", u"mm", u"MONTH"},
                              {u"dd", u"dd", u"DAY"},    {u"HH24", u"hh", u"HOUR"},
                              {u"MI", u"mi", u"MINUTE"}, {u"SS", u"ss", u"SECOND"}};
  unistring const name = QuoteName(column.name);
  Names const& names = kNames[part];
  unistring const operand = IsOracle() ? unistring(u"TO_CHAR(" + name + u",'" + names.oracle + u"')")
                            : IsSQLServer()
                                ? unistring(unistring(u"DATEPART(") + names.sqlServer + u"," + name + u")")
                                : unistring(unistring(u"EXTRACT(") + names.mySQL + u" FROM " + name + u")");
  std::int32_t const from = DBTimeRange::Get(range.low, part);
  std::int32_t const to = DBTimeRange::Get(range.high, part);
  bool const isBraced = range.IsBraced(part);
  unistring const test = isBraced && range.HasOpenBound(part, false)  ? unistring(u"<= " + ToDigits(to))
                         : isBraced && range.HasOpenBound(part, true) ? unistring(u">= " + ToDigits(from))
                                                                      : GetBetween(from, to);
  return unistring(u"(" + operand + u" " + test + u")");
}

unistring DBSQLDialect::GetDateTimeCondition(DBFinder const& finder, DBSQLColumn const& column,
                                             bool& isExact) const {
  DBTimeRegex const& pattern = finder.GetTimeRegex();
  isExact = pattern.usesWeekday && mKnowsWeekdays;
  if (isExact) return GetWeekdayCondition(pattern.daysToMatch, column);
  if (pattern.usesWeekday || pattern.opcode != DBFindParser::kEqual) return {};
  unistring condition;
  int const end = column.type == kDataDate ? DBTimeRange::kHour : DBTimeRange::kFraction;
  for (int part = column.type == kDataTime ? DBTimeRange::kHour : DBTimeRange::kYear; part < end; ++part) {
    // Both 3:15 and 15:15 may be meant. And the minutes of a time below zero match like others, but are negative there.
    bool const isBoth = part == DBTimeRange::kHour && pattern.value.HasAnyDesignator();
    bool const hasSigns = part > DBTimeRange::kHour && column.type == kDataTime && IsMySQL();
    if (pattern.value.IsOpen(part) || isBoth || hasSigns) continue;
    if (!condition.empty()) condition += u" AND ";
    condition += GetPartCondition(pattern.value, part, column);
  }
  return condition;
}

}  // namespace Velmar
