/*
 * Turns typed criteria for dates, times and timestamps into a list of patterns, each with an
 * opcode, a value and, for a range, a begin. Parse works in two passes: Tokenize cuts the text
 * into tokens and moves designators typed before a time behind it, then BuildPatterns reads the
 * tokens from mAt on, one criterion after another. For a date or time the parts are first counted
 * by looking ahead, then taken one by one. Looking ahead leaves mAt alone but may rewrite tokens,
 * so it has to come before the reading.
 */
#include "vaultine/find/DBTimeCriteriaParser.h"

#include <algorithm>

namespace Velmar {

namespace {

// Tells that no value stands where one might. It is no failure by itself: BuildPattern can make an
// empty criterion or an open end of a range of it, and BuildPatterns turns what is left into
// kErrorBadCriterion.
enum : int { kNoValue = -1 };
using Range = DBTimeRange;

bool IsBlank(char16_t c) noexcept {
  return c == u' ' || c == u'\t' || c == u'\v' || c == u'\f' || c == u'\r';
}

// Designators are matched from their first letter on, whatever stands between them and the time.
unistring WithoutBlank(unistring const& designator) {
  return designator.empty() || !IsBlank(designator[0]) ? designator : unistring(designator.substr(1));
}

}  // namespace

DBTimeCriteriaParser::DBTimeCriteriaParser(Locale const& locale, bool isStrict)
    : mLocale(locale), mIsStrict(isStrict) {
  International const& english = Locale::FixedInternationals(Locale::kEnglish);
  // Order matters: AddDesignator takes even places for AM and odd ones for PM, and tries those of
  // the locale before the English ones.
  mDesignators[0] = WithoutBlank(mLocale->GetAMDesignator());
  mDesignators[1] = WithoutBlank(mLocale->GetPMDesignator());
  mDesignators[2] = WithoutBlank(english.GetAMDesignator());
  mDesignators[3] = WithoutBlank(english.GetPMDesignator());
}

// Can be called again, as each call starts with empty lists. After an error mPatterns may still
// hold the criteria read before the bad one, so they count only if 0 is returned.
DBError DBTimeCriteriaParser::Parse(TextBuffer const& criterion, DBDataType type, bool isRaw) {
  mType = type;
  mIsRaw = isRaw;
  mPatterns.clear();
  DBError const error = Tokenize(criterion);
  return error != 0 ? error : BuildPatterns();
}

// --- Tokens ------------------------------------------------------------------------------------------------

DBError DBTimeCriteriaParser::Tokenize(TextBuffer const& text) {
  mTokens.clear();
  mDesignatorWasFirst = false;
  for (std::uint32_t at = 0; at < text.GetLength();) {
    // 0 stands for no match, as each reader returns a place behind at. Weekdays and designators
    // are tried before era letters, because an era letter without a digit, star or brace behind it
    // ends the parse with an error.
    std::uint32_t next = mType == kDataTime ? 0 : AddWeekday(text, at);
    if (next == 0 && IsBlank(text[at])) {
      mTokens.push_back({kSpace});
      next = at;
      while (IsBlank(text[next])) ++next;
    }
    if (next == 0) next = AddDesignator(text, at);
    if (next == 0) {
      int first = 0;
      int last = 0;
      char16_t const letter = Unicode::FoldAll(text[at]);
      char16_t const era = DateTime::IsEmperorYearLetter(letter, first, last) ? letter : char16_t{0};
      std::uint32_t const place = at + (era != 0);
      bool const marksYear =
          text[place] == u'*' || text[place] == u'{' || Unicode::GetNumericValue(text[place]) >= 0;
      if (era != 0 && !marksYear) return kErrorBadDate;
      next = AddSign(text, place, era);
      if (next == 0) next = AddNumber(text, place, era);
    }
    if (next == 0) return kErrorBadDate;
    at = next;
  }
  // Goes from the end to the start, so a designator that moves towards the end leaves the tokens
  // still to be looked at in place. kEnd is added only afterwards, since MoveDesignator would walk
  // past it and insert the designator behind it.
  for (std::size_t index = mTokens.size(); index-- > 0;) {
    if (IsBeforeTime(index)) MoveDesignator(index);
  }
  mTokens.push_back({kEnd});
  return 0;
}

// Short names only where they are no words that might stand for something else.
std::uint32_t DBTimeCriteriaParser::AddWeekday(TextBuffer const& text, std::uint32_t at) {
  auto const match = [&](std::u16string_view name) -> std::uint32_t {
    std::uint32_t const size = name.empty() ? 0 : text.IsMatchFoldingAll(name, at);
    int const next = Unicode::GetWordBreakClass(text[at + size]);
    return size != 0 && (next < Unicode::kWordLetter || next == Unicode::kWordJoiner) ? at + size : 0;
  };
  bool const isLetter = Unicode::GetWordBreakClass(text[at]) == Unicode::kWordLetter;
  for (International const* const language :
       {&mLocale.international(), &Locale::FixedInternationals(Locale::kEnglish),
        &Locale::FixedInternationals(mLocale.GetType())}) {
    for (bool const isShort : {true, false}) {
      for (std::int32_t day = 1; day <= 7 && !(isShort && isLetter); ++day) {
        std::uint32_t const next =
            match(isShort ? language->GetShortWeekdayName(day) : language->GetWeekdayName(day));
        if (next == 0) continue;
        mTokens.push_back({kWeekday, 0, day});
        return next;
      }
    }
  }
  return 0;
}

std::uint32_t DBTimeCriteriaParser::AddDesignator(TextBuffer const& text, std::uint32_t at) {
  for (std::int32_t i = 0; i < 4; ++i) {
    std::uint32_t const size = mDesignators[i].empty() ? 0 : text.IsMatchFoldingCase(mDesignators[i], at);
    if (size == 0) continue;
    mTokens.push_back({kDesignator, 0, i % 2});
    return at + size;
  }
  return 0;
}

std::uint32_t DBTimeCriteriaParser::AddSign(TextBuffer const& text, std::uint32_t at, char16_t era) {
  struct Sign {
    std::u16string_view text;
    Kind kind;
  };
  // The first fitting sign is taken, so longer ones stand before those they begin with: with /
  // ahead of //, today would be read as two date separators.
  static constexpr Sign kSigns[] = {
      {u"...", kRange},       {u"..", kRange},        {u"<=", kLessOrEqual}, {u">=", kGreaterOrEqual},
      {u"//", kToday},        {u"=", kEqual},         {u"≤", kLessOrEqual},  {u"≥", kGreaterOrEqual},
      {u"<", kLess},          {u">", kGreater},       {u"!", kDuplicates},   {u"?", kInvalid},
      {u"*", kStar},          {u"{", kOpenBrace},     {u"}", kCloseBrace},   {u"…", kRange},
      {u"/", kDateSeparator}, {u":", kTimeSeparator}, {u"+", kPlus},
  };
  for (Sign const& sign : kSigns) {
    if (!text.View().substr(at).starts_with(sign.text)) continue;
    mTokens.push_back({sign.kind, 0, 0, era});
    return at + static_cast<std::uint32_t>(sign.text.size());
  }
  char16_t const c = text[at];
  Kind kind = kEnd;
  if (c == u'-') {
    kind = mType == kDataTime ? kMinus : kDateSeparator;
  } else if (c == mLocale->GetDateSeparator()) {
    kind = kDateSeparator;
  } else if (c == mLocale->GetTimeSeparator()) {
    kind = kTimeSeparator;
  } else if (c == mLocale->GetTimeDecimalSeparator()) {
    kind = kDecimalSeparator;
  } else if (c == u'.') {
    kind = kDateSeparator;
  }
  if (kind == kEnd || c == 0) return 0;
  mTokens.push_back({kind});
  return at + 1;
}

std::uint32_t DBTimeCriteriaParser::AddNumber(TextBuffer const& text, std::uint32_t at, char16_t era) {
  Token token{kNumber, 0, 0, era};
  std::uint32_t next = at;
  bool isFull = false;
  for (int digit; (digit = Unicode::GetNumericValue(text[next])) >= 0; ++next) {
    // Stops before the value can overflow. Further digits are passed over and not counted, so
    // value and digits still fit together: ten nines give 999999999 with 9 digits, as that is more
    // than 214748364 - 9 when the tenth comes.
    isFull = isFull || (token.digits >= 9 && token.value > 214'748'364 - digit);
    if (isFull) continue;
    token.value = token.value * 10 + digit;
    ++token.digits;
  }
  if (next == at) return 0;
  // A minus that opens the text stays a token, which ParseParts takes as the sign of the whole
  // value. A later one may go into the number itself; the nearest brace before it tells whether
  // the number is inside braces.
  if (mTokens.size() > 1 && mTokens.back().kind == kMinus) {
    auto const brace = std::find_if(mTokens.rbegin(), mTokens.rend(), [](Token const& sign) {
      return sign.kind == kOpenBrace || sign.kind == kCloseBrace;
    });
    bool const isInBraces = brace != mTokens.rend() && brace->kind == kOpenBrace;
    // The sign of -0:30 is that of the whole time: 0 can't keep it.
    if (token.value != 0 || isInBraces) mTokens.pop_back();
    token.value = -token.value;
  }
  mTokens.push_back(token);
  return next;
}

// Some languages have designators there, and their people type them so in files of others, too.
bool DBTimeCriteriaParser::IsBeforeTime(std::size_t index) const noexcept {
  auto const kindAt = [this](std::size_t at) { return at < mTokens.size() ? mTokens[at].kind : kEnd; };
  if (kindAt(index) != kDesignator) return false;
  Kind const next = kindAt(index + (kindAt(index + 1) == kSpace ? 2 : 1));
  if (next != kNumber && next != kStar && next != kOpenBrace && next != kDecimalSeparator) return false;
  // Or it belongs to the time that has just ended. Where it usually stands behind that, this may be only an hour.
  std::size_t before = index;
  if (before > 0 && kindAt(before - 1) == kSpace) --before;
  bool hasNumber = false;
  bool isDate = false;
  bool isInBraces = false;
  // Walks back to the space or range sign before this group. In 3 PM 5 it finds just the number 3,
  // so the PM stays with it where designators follow times. In 1/2/2024 PM 3, typed for a
  // timestamp, the slash shows a date, and the PM goes to the 3.
  for (; before > 0; --before) {
    Token const& token = mTokens[before - 1];
    if (token.kind == kTimeSeparator) return false;
    if (token.kind == kSpace || (token.kind == kRange && !isInBraces)) break;
    isInBraces = token.kind == kCloseBrace || (isInBraces && token.kind != kOpenBrace);
    hasNumber = hasNumber || token.kind == kNumber || token.kind == kStar;
    isDate = isDate || (mType != kDataTime && (token.kind == kDateSeparator || token.digits >= 3));
  }
  return isDate || !hasNumber || !mLocale->IsDesignatorAfterTime();
}

// Values are read with their designator behind them. Both ends of a range may have one.
void DBTimeCriteriaParser::MoveDesignator(std::size_t index) {
  // Relies on IsBeforeTime having found a token behind the designator, so place can be read after
  // the erasing. PM 3...PM 5 becomes 3 PM...5 PM: each goes behind its own time, before the next
  // space or range sign outside braces.
  Token const designator = mTokens[index];
  auto place = mTokens.erase(mTokens.begin() + static_cast<std::ptrdiff_t>(index));
  if (place->kind == kSpace) place = mTokens.erase(place);
  bool isInBraces = false;
  for (; place != mTokens.end() && (isInBraces || (place->kind != kSpace && place->kind != kRange)); ++place)
    isInBraces = place->kind == kOpenBrace || (isInBraces && place->kind != kCloseBrace);
  mTokens.insert(place, designator);
  mDesignatorWasFirst = true;
}

// --- Criteria ----------------------------------------------------------------------------------------------

DBError DBTimeCriteriaParser::BuildPatterns() {
  mAt = 0;
  for (;;) {
    while (Skip(kSpace)) {
    }
    if (Here().kind == kEnd) return 0;
    std::size_t const start = mAt;
    DBTimeRegex pattern;
    DBError const error = BuildPattern(pattern);
    // Without the second test a pattern that takes no token would be added again and again, as the
    // loop ends only at kEnd or with an error.
    if (error == kNoValue || (error == 0 && mAt == start)) return kErrorBadCriterion;
    if (error != 0) return error;
    for (Range* const range : {&pattern.begin, &pattern.value}) {
      range->FillLow(mType);
      range->FillHigh(mType);
    }
    pattern.usesWeekday = (pattern.begin.flags | pattern.value.flags) & Range::kWeekday;
    if (pattern.usesWeekday) pattern.BuildWeekdayTable();
    mPatterns.push_back(pattern);
  }
}

// A star is a criterion of its own if, past an optional space, a weekday or a kind below kStar
// follows, so the order of Kind matters here. With an era letter it stands for years and is not
// lone.
bool DBTimeCriteriaParser::IsLoneStar(std::size_t at) noexcept {
  if (At(at).kind != kStar || At(at).era != 0) return false;
  std::size_t const next = at + 1 + (At(at + 1).kind == kSpace);
  return At(next).kind < kStar || At(next).kind == kWeekday;
}

DBError DBTimeCriteriaParser::BuildPattern(DBTimeRegex& pattern) {
  static constexpr DBFindParser::Opcode kComparisons[] = {
      DBFindParser::kLess, DBFindParser::kLessOrEqual, DBFindParser::kGreater, DBFindParser::kGreaterOrEqual};
  Kind const kind = Here().kind;
  bool const isEqual = Skip(kEqual);
  if (IsLoneStar(mAt)) {
    ++mAt;
    pattern.opcode = DBFindParser::kAnyValue;
    return 0;
  }
  if (isEqual) {
    DBError const error = ParseValue(pattern);
    if (error == kNoValue) pattern.opcode = DBFindParser::kEmpty;
    return error == kNoValue ? DBError() : error;
  }
  if (kind >= kLess && kind <= kGreaterOrEqual) {
    ++mAt;
    // Needs the four kinds to follow one another in the order of the table: for <= the difference
    // is 1, which picks kLessOrEqual. A missing value comes back as kNoValue and ends as
    // kErrorBadCriterion.
    pattern.opcode = kComparisons[kind - kLess];
    return ParseValue(pattern);
  }
  if (kind == kDuplicates || kind == kInvalid) {
    ++mAt;
    pattern.opcode = kind == kInvalid ? DBFindParser::kInvalid : DBFindParser::kDuplicates;
    return 0;
  }
  DBError const error = ParseValue(pattern);
  if (error != 0 && error != kNoValue) return error;
  std::size_t const next = mAt + (Here().kind == kSpace);
  if (At(next).kind != kRange) return error;
  mAt = next + 1;
  pattern.opcode = DBFindParser::kRange;
  // Either end may be missing, but not both: ...5 has the flag kNoValue in begin, 5... has it in
  // value, and a bare ... returns kNoValue, which BuildPatterns refuses.
  pattern.begin = pattern.value;
  DBError const second = ParseValue(pattern);
  return second == kNoValue && error == 0 ? DBError() : second;
}

// --- Values ------------------------------------------------------------------------------------------------

DBError DBTimeCriteriaParser::ParseValue(DBTimeRegex& pattern) {
  std::size_t const start = mAt;
  pattern.value = Range();
  DBError const error = ParseParts(pattern);
  // Back to where the value would have begun, so that BuildPattern finds the range sign of ...5
  // there.
  if (error != 0) mAt = start;
  if (error == kNoValue) pattern.value.flags = Range::kNoValue;
  return error;
}

DBError DBTimeCriteriaParser::ParseParts(DBTimeRegex& pattern) {
  Range& range = pattern.value;
  Skip(kSpace);
  if (Skip(kMinus)) range.flags |= Range::kNegative;
  Kind const kind = Here().kind;
  bool const beginsValue =
      (kind >= kStar && kind <= kDesignator) || kind == kDecimalSeparator || kind >= kNumber;
  if (!beginsValue) return kNoValue;
  if (kind == kWeekday) {
    if (range.flags & Range::kNegative) return kErrorBadCriterion;
    range.flags = Range::kWeekday;
    range.weekday = static_cast<std::int16_t>(Here().value);
    pattern.firstWeekday = static_cast<std::int16_t>(mLocale->GetFirstWeekday());
    ++mAt;
    return 0;
  }
  bool hasDate = false;
  bool hasTime = false;
  DBError error;
  if (mType != kDataTime) error = ParseDate(range, hasDate);
  if (error == 0 && mType != kDataDate) {
    std::size_t const behindDate = mAt;
    if (hasDate) Skip(kSpace);
    error = ParseTime(range, hasTime);
    // Gives back the space too: it may part this criterion from the next, or stand before a
    // designator, and ParseDesignator reads it itself.
    if (!hasTime) mAt = behindDate;
    if (error == 0) error = ParseDesignator(range, !hasDate || hasTime);
    if (error == 0 && mType == kDataTime) error = range.CheckDuration(mIsRaw);
    if (error == 0) error = range.ApplyDesignator(mIsRaw);
  }
  if (error != 0 || mType == kDataTime) return error;
  bool const isAnyYear = range.flags & 0x11;
  bool const hasDay = !(range.flags & 0x66);
  bool const isValid =
      !hasDay || (isAnyYear ? range.high.IsMonthDayCombinationValid() : range.high.IsValidDate());
  return isValid ? 0 : kErrorBadDate;
}

// Takes AM, PM or, after a space, a star for either, as in 3:30 *. If there is none, mAt goes
// back, so the space is left for the caller. Behind a date without a time a designator needs that
// space.
DBError DBTimeCriteriaParser::ParseDesignator(Range& range, bool isAllowed) {
  std::size_t const start = mAt;
  bool const hasSpace = Skip(kSpace);
  std::uint32_t designator = 0;
  if (Here().kind == kDesignator) {
    if (!isAllowed && !hasSpace) return kErrorBadTime;
    designator = Here().value == 0 ? Range::kAM : Range::kPM;
  } else if (Kind const next = At(mAt + 1).kind;
             hasSpace && Here().kind == kStar && (next == kEnd || next == kRange || next == kSpace)) {
    designator = Range::kAnyDesignator;
  }
  if (designator == 0) {
    mAt = start;
    return 0;
  }
  ++mAt;
  range.flags = (range.flags & ~Range::kNoDesignator) | designator;
  range.given |= Range::kGivenDesignator;
  return 0;
}

// --- Dates -------------------------------------------------------------------------------------------------

// A date that was not typed is today, a year the current one.
DBError DBTimeCriteriaParser::ParseDate(Range& range, bool& hasDate) {
  Order order;
  DBError error = ChooseDateOrder(order);
  hasDate = order.count != 0;
  for (int i = 0; i < order.count && error == 0; ++i) {
    if (i > 0 && !Skip(kDateSeparator) && !Skip(kDecimalSeparator)) return kErrorBadCriterion;
    error = ParsePart(range, order.parts[i]);
  }
  if (error != 0) return error;
  DateTime const now = DateTime::Now();
  // With a typed date only a missing year is filled in: 5/6 gets the current year, while 3:30 in a
  // timestamp gets today's year, month and day.
  for (int part = Range::kYear; part <= (hasDate ? Range::kYear : Range::kDay); ++part) {
    if (range.IsGiven(part)) continue;
    range.SetBoth(part, Range::Get(now, part));
    range.flags &= ~Range::OpenBit(part);
  }
  return 0;
}

// Which parts the numbers are: by the locale, unless one of them can only be a year. None when what is there
// is a time.
DBError DBTimeCriteriaParser::ChooseDateOrder(Order& order) {
  // Digits name the parts in the order typed: 0 is the year, 1 the month, 2 the day. Rows go by
  // date order, the columns of kTwo by the place of the year plus 1. For 3/2024 in row 0 the year
  // is in place 1, so column 2 gives 10, month and year; 2024/3 meets the empty entry in column 1
  // and is a bad date.
  static constexpr std::string_view kThree[] = {"120", "210", "012", "102", "201", "021"};
  static constexpr std::string_view kTwo[][3] = {// without a year, the year first, the year second
                                                 {"12", "", "10"},   {"21", "", "10"},   {"12", "01", ""},
                                                 {"12", "02", "10"}, {"21", "01", "20"}, {"21", "01", ""}};
  bool yearLike[4] = {};
  bool isCertain = false;
  bool isYearFirst = false;
  int count = 0;
  DBError const error = CountDateParts(yearLike, count, isCertain, isYearFirst);
  if (error != 0 || count == 0) return error;
  int const locale = isYearFirst ? static_cast<int>(LocaleFormats::kYMD) : mLocale->GetDateOrder();
  int year = -1;
  for (int i = 0; i < count; ++i) {
    if (yearLike[i]) year = i;
  }
  std::string_view parts;
  if (count == 1) {
    // A lone number that doesn't look like a year is an hour in a timestamp, left for ParseTime to
    // read, and a month in a date.
    if (mType != kDataDate && !isCertain && year < 0) return 0;
    parts = year == 0 ? "0" : "1";
  } else {
    parts = count == 2 ? kTwo[locale][year + 1] : kThree[locale];
    if (parts.empty() || (count == 3 && year >= 0 && parts[static_cast<std::size_t>(year)] != '0'))
      return kErrorBadDate;
  }
  order.count = count;
  for (std::size_t i = 0; i < parts.size(); ++i) order.parts[i] = parts[i] - '0';
  return 0;
}

DBError DBTimeCriteriaParser::CountDateParts(bool yearLike[], int& count, bool& isCertain,
                                             bool& isYearFirst) {
  bool const isDate = mType == kDataDate;
  for (std::size_t at = mAt;;) {
    Token& token = At(at);
    bool isYear = token.era != 0;
    switch (token.kind) {
      case kStar:
        isCertain = true;
        ++at;
        break;
      case kNumber:
        isYear = isYear || token.digits >= 3;
        ++at;
        break;
      case kOpenBrace:
        if (DBError const error = ReadBraces(at, isYear); error != 0) return error;
        break;
      case kToday: {
        Kind const next = At(at + 1).kind;
        if (count != 0 || (next != kEnd && next != kRange && next != kSpace)) return kErrorBadCriterion;
        // Counted as a single part that is a year, so ParseDate calls ParsePart once, which then
        // fills year, month and day.
        isCertain = yearLike[0] = true;
        count = 1;
        return 0;
      }
      case kCloseBrace:
        return kErrorBadCriterion;
      case kDesignator:
      case kTimeSeparator:
      case kDecimalSeparator:
        count = 0;
        return isDate ? kErrorBadDate : 0;
      default:
        return 0;
    }
    if (count == 3) return kErrorBadDate;
    if (count == 0 && token.era != 0) isYearFirst = true;
    yearLike[count++] = isYear;

    Token& next = At(at);
    // The plus makes the first part the year, with + as its era if it has none yet. It turns into
    // a date separator itself, so that ParseDate can skip it like the others.
    if (next.kind == kPlus) {
      next.kind = kDateSeparator;
      isYearFirst = yearLike[0] = true;
      if (Here().era == 0) Here().era = u'+';
    }
    // Where the point is the decimal sign only, a timestamp takes 1.2.2024 for a date because a
    // second point follows the 2, while 30.5 has none and counts as a time.
    bool const separates =
        next.kind == kDateSeparator ||
        (next.kind == kDecimalSeparator && (isDate || count == 2 || At(at + 2).kind == kDecimalSeparator));
    if (separates) {
      ++at;
    } else if (next.kind == kDesignator || next.kind == kTimeSeparator || next.kind == kDecimalSeparator) {
      count = 0;
      return isDate ? kErrorBadDate : 0;
    } else {
      return 0;
    }
  }
}

// Moves at behind the closing brace and tells whether a number inside looks like a year. Numbers
// and range signs may follow in any order here; that there are just two bounds is checked later by
// ParsePart.
DBError DBTimeCriteriaParser::ReadBraces(std::size_t& at, bool& isYearLike) {
  char16_t const era = At(at++).era;
  for (; At(at).kind == kNumber || At(at).kind == kRange; ++at) {
    Token const& token = At(at);
    if (token.era != 0 && era != 0 && era != u'+') return kErrorBadDate;
    isYearLike = isYearLike || token.era != 0 || token.digits >= 3;
  }
  return At(at++).kind == kCloseBrace ? 0 : kErrorBadCriterion;
}

// --- Times -------------------------------------------------------------------------------------------------

// Counted from 1 for the hour. With a fraction the parts are counted from their end: 30.5 is a matter of
// seconds. None when what is there is no time.
DBError DBTimeCriteriaParser::CountTimeParts(int& first, int& last) {
  bool const hasSameSign = mLocale->GetDateSeparator() == mLocale->GetTimeDecimalSeparator();
  bool hasFraction = false;
  first = 1;
  last = 0;
  if (Here().era != 0) return Here().kind == kStar ? 0 : kErrorBadTime;
  for (std::size_t at = mAt;;) {
    Token& token = At(at);
    // Where both separators are the same sign, the token itself is changed, so that ParseTime can
    // later skip it as a decimal sign.
    if (token.kind == kDateSeparator && hasSameSign) token.kind = kDecimalSeparator;
    if (token.kind == kDateSeparator) {
      last = 0;
      return 0;
    }
    if (token.kind == kDecimalSeparator) {
      // In 30.5 one part precedes the sign, so first is 3 and last ends at 4: seconds and
      // fraction. 1:30.5 gives 2 to 4, .5 gives 4 to 4, and four parts before the sign give a
      // first of 0, an error.
      first = 4 - last;
      if (hasFraction || first < 1) return kErrorBadTime;
      hasFraction = true;
      last = 3;
      ++at;
      continue;
    }
    if (token.kind == kCloseBrace) return kErrorBadCriterion;
    if (token.kind == kOpenBrace) {
      if (At(at + 1).era != 0) return kErrorBadTime;
      bool ignored = false;
      if (DBError const error = ReadBraces(at, ignored); error != 0) return error;
    } else if (token.kind == kNumber || token.kind == kStar) {
      ++at;
    } else {
      break;
    }
    ++last;
    if (At(at).kind == kTimeSeparator) ++at;
  }
  // A decimal sign alone leaves first at 4 and last at 3 and fails. 1:2:3:4 passes with last at 4,
  // but ParseTime refuses it when no decimal sign follows the third part.
  return (last != 0 && last < first) || last > 4 ? kErrorBadTime : 0;
}

DBError DBTimeCriteriaParser::ParseTime(Range& range, bool& hasTime) {
  int first = 0;
  int last = 0;
  DBError error = CountTimeParts(first, last);
  hasTime = last != 0;
  if (error != 0 || !hasTime) return error;
  if (first == 4 && !Skip(kDecimalSeparator)) return kErrorBadTime;
  for (int part = first; part <= last && error == 0; ++part) {
    error = ParsePart(range, Range::kHour + part - 1);
    if (error != 0 || part == 4) break;
    // Behind the seconds only a decimal sign is taken. It marks the fraction as given even without
    // digits, as in 30., where last stays 3.
    if (part == 3) {
      if (Skip(kDecimalSeparator)) {
        range.given |= Range::GivenBit(Range::kFraction);
      } else if (last > 3) {
        return kErrorBadTime;
      }
    } else if (part < last && !Skip(kTimeSeparator)) {
      return kErrorBadCriterion;
    }
  }
  return error;
}

// --- Parts -------------------------------------------------------------------------------------------------

DBError DBTimeCriteriaParser::ParsePart(Range& range, int part) {
  Token const token = Here();
  if (part != Range::kYear && token.era != 0 && token.era != u'+')
    return part < Range::kHour ? kErrorBadDate : kErrorBadTime;
  range.given |= Range::GivenBit(part);
  switch (token.kind) {
    case kStar:
      ++mAt;
      return token.era != 0 && token.era != u'+' ? SetEra(range, token.era) : DBError();
    case kToday: {
      ++mAt;
      DateTime const now = DateTime::Now();
      for (int each = Range::kYear; each <= Range::kDay; ++each) {
        range.SetBoth(each, Range::Get(now, each));
        range.given |= Range::GivenBit(each);
      }
      range.flags = (range.flags & ~0x77u) | Range::kToday;
      return 0;
    }
    case kNumber:
      range.flags &= ~Range::OpenBit(part);
      return ParseNumber(range, part, true, true);
    case kOpenBrace:
      break;
    default:
      return kErrorBadCriterion;
  }
  ++mAt;
  range.flags = (range.flags & ~Range::OpenBit(part)) | Range::BracedBit(part);
  for (bool const isHigh : {false, true}) {
    if (Here().kind == kNumber) {
      // An era letter before the brace holds for short numbers inside; one with three digits or
      // more, or with a letter of its own, keeps what it has.
      if (Here().era == 0 && Here().digits < 3) Here().era = token.era;
      if (DBError const error = ParseNumber(range, part, !isHigh, isHigh); error != 0) return error;
    } else {
      // {5...} has no upper bound, {...5} no lower one; {5} fails, as a range sign has to follow
      // the first bound.
      range.SetOpenBound(part, isHigh);
    }
    if (!Skip(isHigh ? kCloseBrace : kRange)) return kErrorBadCriterion;
  }
  return 0;
}

// A star behind an era letter covers the whole era, from its first year to its last. If last is 0,
// the upper bound is opened after it was set.
DBError DBTimeCriteriaParser::SetEra(Range& range, char16_t era) {
  int first = 0;
  int last = 0;
  DateTime::IsEmperorYearLetter(era, first, last);
  if (first < 1 || first > 4000 || last < 0 || last > 4000) return kErrorBadDate;
  range.flags = (range.flags & ~Range::OpenBit(Range::kYear)) | Range::BracedBit(Range::kYear);
  Range::Set(range.low, Range::kYear, first);
  Range::Set(range.high, Range::kYear, last);
  if (last == 0) range.SetOpenBound(Range::kYear, true);
  return 0;
}

DBError DBTimeCriteriaParser::ParseNumber(Range& range, int part, bool isLow, bool isHigh) {
  Token const token = Here();
  ++mAt;
  std::int32_t number = token.value;
  if (part == Range::kYear) {
    if (token.era != 0) {
      number = DateTime::AdjustEmperorYear(number, token.era, token.digits);
    } else if (token.digits < 4) {
      // Strict needs four digits. Otherwise one or two digits are completed to a year, and three
      // stay as typed: 987 is the year 987.
      if (mIsStrict) return kErrorBadDate;
      if (token.digits < 3) number = DateTime::AdjustTwoDigitYear(number);
    }
  }
  if (part == Range::kFraction) {
    // Brought to six digits, the scale of the limit below: 5 becomes 500000, 1234567 becomes
    // 123456.
    std::int64_t fraction = number;
    for (int digits = token.digits; digits < 6; ++digits) fraction *= 10;
    for (int digits = token.digits; digits > 6; --digits) fraction /= 10;
    number = static_cast<std::int32_t>(fraction);
  }
  // Indexed by part, from year to fraction. Date parts start at 1 and are held to these limits in
  // each type, time parts only in timestamps: 30 hours pass here in a time but not in a timestamp.
  static constexpr std::int32_t kMost[] = {4000, 12, 31, 23, 59, 59, 999'999};
  if (part < Range::kHour && (number < 1 || number > kMost[part])) return kErrorBadDate;
  if (part >= Range::kHour && mType == kDataTimeStamp && (number < 0 || number > kMost[part]))
    return kErrorBadTime;
  // Parts of durations have any size that their fields can hold.
  if ((part == Range::kMinute || part == Range::kSecond) && (number > INT16_MAX || number < -INT16_MAX))
    return kErrorBadTime;
  if (isLow) Range::Set(range.low, part, number);
  if (isHigh) Range::Set(range.high, part, number);
  return 0;
}

}  // namespace Velmar
