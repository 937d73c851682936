/*
 * Applies one criterion, either to single values or to an index. AddFinders turns it into index
 * ranges or matches where these suffice, and otherwise hands a copy of the pattern to a finder.
 * Such a pattern works by turns: Test reports how and at which part a value fails, and
 * NextCandidate uses both to skip ahead to a value worth testing. Weekdays go through a table of
 * distances, which BuildWeekdayTable must fill first and Read rebuilds.
 */
#include "vaultine/find/DBTimeRegex.h"

#include <algorithm>

#include "DBFind.h"
#include "DBMetaTree.h"

namespace Velmar {

// --- Weekdays ----------------------------------------------------------------------------------------------

// Weekdays compare by their place in the locale's week.
void DBTimeRegex::BuildWeekdayTable() noexcept {
  // Gives 0 to 6. In a week that starts with weekday 2, weekday 1 comes last: (1 - 2 + 7) % 7 = 6.
  auto const place = [this](int weekday) { return (weekday - firstWeekday + 7) % 7; };
  // A range without an end runs to the last day of the week, one without a beginning starts at the
  // first.
  int const last = value.weekday != 0 ? place(value.weekday) : 6;
  int const first = begin.weekday != 0 ? place(begin.weekday) : 0;
  auto const matches = [&](int day) {
    switch (opcode) {
      case DBFindParser::kEqual:
        return day == last;
      case DBFindParser::kLess:
        return day < last;
      case DBFindParser::kLessOrEqual:
        return day <= last;
      case DBFindParser::kGreater:
        return day > last;
      case DBFindParser::kGreaterOrEqual:
        return day >= last;
      case DBFindParser::kRange:
        // A range may run over the end of the week: Friday to Monday, in a week from Sunday, has
        // places 5 and 1 and takes 5, 6, 0 and 1.
        return first <= last ? first <= day && day <= last : day >= first || day <= last;
      default:
        return false;
    }
  };
  for (int weekday = 1; weekday <= 7; ++weekday) {
    int days = 0;
    while (days < 7 && !matches(place(weekday + days))) ++days;
    // Counts the days up to the next match: 0 when the weekday itself matches, 7 when none in the
    // week does.
    daysToMatch[weekday - 1] = days;
  }
}

// --- Testing values ----------------------------------------------------------------------------------------

int DBTimeRegex::Test(DateTime const& tested, DBDataType type, int& part) const noexcept {
  if (!usesWeekday) return value.Compare(tested, type, part);
  int const weekday = tested.DayOfWeek();
  // The distance in days serves as the step for NextCandidate. `part` is not set for weekdays.
  return weekday >= 1 && weekday <= 7 ? daysToMatch[weekday - 1] : 7;
}

bool DBTimeRegex::NextCandidate(DateTime& candidate, DBDataType type, int step, int part) const noexcept {
  if (usesWeekday) {
    // No weekday matches, as with "before" the first day of the week, so going on would never end.
    if (std::all_of(std::begin(daysToMatch), std::end(daysToMatch), [](int days) { return days == 7; }))
      return false;
    if (step == 7) return true;
    // The next matching day has to be entered at its very start, or its earlier times would be
    // skipped. A day past the end of the month, such as 31 + 3, is left to NormalizeAsDate.
    candidate.SetTime(0, 0, 0, 0);
    candidate.day = static_cast<std::int16_t>(candidate.day + step);
    return candidate.NormalizeAsDate() == 0;
  }
  if (candidate.IsNegative()) return true;
  static constexpr std::int32_t kLeast[] = {1, 1, 1, 0, 0, 0, 0};
  static constexpr std::int32_t kGreatest[] = {4000, 12, 31, 23, 59, 59};
  int const failed = part == DBTimeRange::kOtherHalf ? static_cast<int>(DBTimeRange::kHour) : part;
  // A value too low at a part moves up to the range's lower end from that part on, which needs
  // FillLow to have set the open parts. One too high starts again from the least values, and the
  // carry below raises a higher part.
  for (int lower = failed; lower < DBTimeRange::kParts; ++lower)
    DBTimeRange::Set(candidate, lower, step < 0 ? DBTimeRange::Get(value.low, lower) : kLeast[lower]);
  // The lower end is in the first half: 8:20 against 3:15 in either half becomes 3:15 here, then
  // 15:15.
  if (part == DBTimeRange::kOtherHalf) candidate.hour += 12;
  if (step < 0) return true;
  int const first = type == kDataTime ? DBTimeRange::kHour : DBTimeRange::kYear;
  // For months 1 to 3, 7/10/2019 became 1/1/2019 above and now becomes 1/1/2020. A part already at
  // its greatest falls back to its least and carries on to the next. When nothing is left to
  // raise, no later value can match.
  for (int higher = failed - 1; higher >= first; --higher) {
    std::int32_t const next = DBTimeRange::Get(candidate, higher) + 1;
    // Times may go beyond 23 hours, so their hour never carries over.
    bool const isFree = higher == DBTimeRange::kHour && type == kDataTime;
    bool const fits = isFree || next <= kGreatest[higher];
    DBTimeRange::Set(candidate, higher, fits ? next : kLeast[higher]);
    if (fits) return true;
  }
  return false;
}

// --- Finders -----------------------------------------------------------------------------------------------

namespace {

// Whether all values from the lowest to the highest match: nothing is fixed behind what is open or a range.
bool IsOneSpan(DBTimeRange const& range, DBDataType type) noexcept {
  // Hours in both halves of the day are two spans.
  if (range.flags & DBTimeRange::kAnyDesignator) return false;
  int const first = type == kDataTime ? DBTimeRange::kHour : DBTimeRange::kYear;
  int const end = type == kDataDate ? DBTimeRange::kHour : DBTimeRange::kParts;
  bool isWide = false;
  for (int part = first; part < end; ++part) {
    // Months 1 to 3 of 2019 with open days are one span, from January 1 to March 31. With the day
    // fixed at 5 they are three single days.
    if (isWide && !range.IsOpen(part)) return false;
    isWide = isWide || range.IsOpen(part) || range.IsBraced(part);
  }
  return true;
}

bool IsOneValue(DBTimeRange const& range, DBDataType type) noexcept {
  // The masks join the open and braced bits of the parts that the type has: 0x07 and 0x70 for
  // dates, 0x0F00 and 0xF000 for times.
  std::uint32_t const open = type == kDataDate ? 0x77u : type == kDataTime ? 0xFF00u : 0xFF77u;
  return !(range.flags & (open | DBTimeRange::kAnyDesignator));
}

}  // namespace

void DBTimeRegex::AddFinders(DBDataType type, DBFieldSpec const& field, DBFindRow& row) const {
  auto const addRange = [&](HBAbstractKey const& from, HBAbstractKey const& to, std::uint8_t options) {
    auto finder = std::make_unique<DBFinder>(field, from, to);
    finder->SetOptions(options);
    row.OnlyAdd(std::move(finder));
  };
  auto const add = [&](DBFinder::FindKind kind, HBAbstractKey const& key) {
    auto finder = std::make_unique<DBFinder>(field, kind);
    finder->SetBeginKey(key);
    row.OnlyAdd(std::move(finder));
  };
  auto const addPattern = [&] {
    auto finder = std::make_unique<DBFinder>(field, DBFinder::kDateTimeMatch);
    // The finder owns its own copy, so it doesn't depend on how long this criterion lives.
    finder->SetTimeRegex(std::make_unique<DBTimeRegex>(*this));
    row.OnlyAdd(std::move(finder));
  };
  if (usesWeekday) return addPattern();
  DBDateTimeKey const low(value.low, false);
  DBDateTimeKey const high(value.high, false);
  constexpr std::uint8_t kBoth = DBFinder::kIncludeBegin | DBFinder::kIncludeEnd;
  switch (opcode) {
    case DBFindParser::kEqual:
      if (IsOneValue(value, type)) return add(DBFinder::kIndexMatch, low);
      return IsOneSpan(value, type) ? addRange(low, high, kBoth) : addPattern();
    case DBFindParser::kLess:
      // The operators differ in the end they use: "<2019" stops before the first moment of the
      // year, "<=2019" takes in its last, and ">2019" begins after that. The null and invalid
      // entries only bound the ranges and are themselves left out.
      return addRange(DBMetaTree::KNullEntry, low, 0);
    case DBFindParser::kLessOrEqual:
      return addRange(DBMetaTree::KNullEntry, high, DBFinder::kIncludeEnd);
    case DBFindParser::kGreater:
      return addRange(high, DBMetaTree::KInvalidEntry, 0);
    case DBFindParser::kGreaterOrEqual:
      return addRange(low, DBMetaTree::KInvalidEntry, DBFinder::kIncludeBegin);
    case DBFindParser::kRange: {
      bool const hasBegin = !(begin.flags & DBTimeRange::kNoValue);
      bool const hasEnd = !(value.flags & DBTimeRange::kNoValue);
      // An end that was not given keeps the entry set here and is not included.
      HBKey<220> from = DBMetaTree::KNullEntry;
      HBKey<220> to = DBMetaTree::KInvalidEntry;
      if (hasBegin) from = DBDateTimeKey(begin.low, false);
      if (hasEnd) to = high;
      return addRange(from, to,
                      static_cast<std::uint8_t>((hasBegin ? DBFinder::kIncludeBegin : 0) |
                                                (hasEnd ? DBFinder::kIncludeEnd : 0)));
    }
    case DBFindParser::kDuplicates:
      return add(DBFinder::kFindDuplicates, KBegin);
    case DBFindParser::kLaterDuplicates:
      return add(DBFinder::kFindDupsMinusFirst, KBegin);
    case DBFindParser::kEmpty:
    case DBFindParser::kExactlyEmpty:
      return add(DBFinder::kIndexMatch, DBMetaTree::KNullEntry);
    case DBFindParser::kAnyValue:
      return add(DBFinder::kNotIndexMatch, DBMetaTree::KNullEntry);
    case DBFindParser::kInvalid:
      return add(DBFinder::kIndexMatch, DBMetaTree::KInvalidEntry);
    default:
      return;
  }
}

// --- Stored form -------------------------------------------------------------------------------------------

void DBTimeRegex::Write(SwapOStream& stream) const {
  stream.Put(static_cast<std::uint8_t>(opcode));
  begin.Write(stream);
  value.Write(stream);
  stream.Put(firstWeekday);
}

void DBTimeRegex::Read(SwapIStream& stream) {
  opcode = static_cast<DBFindParser::Opcode>(stream.Get<std::uint8_t>());
  begin.Read(stream);
  value.Read(stream);
  stream.Get(firstWeekday);
  auto const isWeekday = [](int weekday) { return weekday >= 0 && weekday <= 7; };
  // The table's arithmetic needs weekdays from 0 to 7. Others are replaced by 1 before it is
  // built, and the stream is marked as failed.
  if (!isWeekday(begin.weekday) || !isWeekday(value.weekday) || !isWeekday(firstWeekday)) {
    begin.weekday = value.weekday = firstWeekday = 1;
    stream.SetFailed();
  }
  // A range may name a weekday at one end only, so the flags of both count.
  usesWeekday = (begin.flags | value.flags) & DBTimeRange::kWeekday;
  if (usesWeekday) BuildWeekdayTable();
}

}  // namespace Velmar
