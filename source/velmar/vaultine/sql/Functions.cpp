/*
 * Works out the SQL operators and functions whose result depends on nothing but their operands,
 * and describes all the others by type alone. A row of kFunctions gives the kinds of operands, the
 * type of the result and, where there is one, the function that computes it. Such a function gets
 * an array of operands and their count, fills the result and returns 0 or an error.
 * GetFunctionInfo finds a row by using the ExprType as its index, and Expr::FindFunction finds one
 * by name. GetSumType and MatchesPattern stand apart from the table: the one types sums and
 * differences, the other matches texts against patterns.
 */
#include "vaultine/sql/Functions.h"

#include <algorithm>
#include <iterator>

#include "support/Text.h"
#include "vaultine/calc/DBBuiltins.h"

namespace VQL {

namespace {

// Space, Concat and ConcatTrim return this when the text would have more than kLongestText units.
// The result is then left as it was.
enum : int { kTooLong = 2 };

using Operands = Value const*;
// As an offset it lies behind any text. Right and Substring test for it, and SetPart cuts it down
// to the length.
constexpr std::uint32_t kPastEnd = TextBuffer::kPastEnd;
constexpr std::int64_t kLongestText = DBArguments::kLongestText;

// --- Texts -------------------------------------------------------------------------------------------------

constexpr bool IsBlank(char16_t c) noexcept {
  // The ranges take in tab to carriage return and the typographic spaces from 0x2000 on, but not
  // the zero-width space 0x200B right behind them.
  return c == u' ' || (c >= u'\t' && c <= u'\r') || c == 0xA0 || (c >= 0x2000 && c <= 0x200A) ||
         c == 0x2028 || c == 0x2029 || c == 0x202F || c == 0x205F || c == 0x3000;
}

// Gives a view into the same characters, so these must outlive it. It goes by UTF-16 units, which
// is enough since blanks and backslashes have one unit.
std::u16string_view TrimFront(std::u16string_view text, auto&& isTrimmed) {
  while (!text.empty() && isTrimmed(text.front())) text.remove_prefix(1);
  return text;
}
std::u16string_view TrimBack(std::u16string_view text, auto&& isTrimmed) {
  while (!text.empty() && isTrimmed(text.back())) text.remove_suffix(1);
  return text;
}

// The template arguments choose the ends. A text of nothing but blanks ends up as an empty view.
template <bool atFront, bool atBack>
int TrimBlanks(Operands a, std::size_t, Value& result) {
  std::u16string_view text = a[0].GetText();
  if (atFront) text = TrimFront(text, IsBlank);
  if (atBack) text = TrimBack(text, IsBlank);
  result.SetText(text);
  return 0;
}
template <bool atFront, bool atBack>
int Trim(Operands a, std::size_t count, Value& result) {
  // The text is the last operand: alone it loses spaces, otherwise the character to trim comes
  // before it.
  std::u16string_view text = a[count - 1].GetText();
  std::u16string_view const given = count == 1 ? u" " : a[0].GetText();
  bool const isPair = (given[0] & 0xFC00) == 0xD800 && given.size() > 1;
  // Only the first character counts, so 'xy' trims x and leaves y. One that begins with a high
  // surrogate takes two units, lest half of it be compared.
  std::u16string_view const trimmed = given.substr(0, isPair ? 2 : 1);
  while (atFront && text.starts_with(trimmed)) text.remove_prefix(trimmed.size());
  while (atBack && text.ends_with(trimmed)) text.remove_suffix(trimmed.size());
  result.SetText(text);
  return 0;
}

std::uint32_t AsCount(std::int64_t number) noexcept {
  // Without the clamp a 64-bit number would wrap in the cast: 4294967297 would become 1. The upper
  // limit also keeps a count from being equal to kPastEnd.
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(number, 0, kPastEnd - 1));
}
int SetPart(TextBuffer const& text, std::uint32_t begin, std::uint32_t end, Value& result) {
  std::u16string_view const units = text.View();
  // Both ends are cut to the length, so kPastEnd as the end means all the rest. The begin must not
  // lie behind the end, since the difference is unsigned and would wrap.
  std::size_t const first = std::min<std::size_t>(begin, units.size());
  result.SetText(units.substr(first, std::min<std::size_t>(end, units.size()) - first));
  return 0;
}

int Length(Operands a, std::size_t, Value& result) {
  // A letter with its combining marks counts as one, and so does a surrogate pair. Left, Right and
  // Substring count in the same way, so a length from here suits them.
  result = Value(FixPt(TextBuffer(a[0].GetText()).CountGraphemes()));
  return 0;
}
int Left(Operands a, std::size_t, Value& result) {
  std::int64_t const count = a[1].GetNumber().AsLongLong();
  if (count < 0) return kErrorOutOfRange;
  TextBuffer const text(a[0].GetText());
  // A count larger than the text gives the whole text, as SetPart limits the end.
  return SetPart(text, 0, text.NextGraphemes(0, AsCount(count)), result);
}
int Right(Operands a, std::size_t, Value& result) {
  std::int64_t const count = a[1].GetNumber().AsLongLong();
  if (count < 0) return kErrorOutOfRange;
  TextBuffer const text(a[0].GetText());
  std::uint32_t const begin = text.PreviousGraphemes(text.GetLength(), AsCount(count));
  // kPastEnd says here that there are fewer graphemes than asked for, so the part starts at the
  // front instead of behind the end.
  return SetPart(text, begin == kPastEnd ? 0 : begin, kPastEnd, result);
}
int Substring(Operands a, std::size_t count, Value& result) {
  TextBuffer const text(a[0].GetText());
  // Positions start at 1. A smaller one is raised before the length is applied, so -2 and 3 on
  // 'abcdef' give 'abc'.
  std::int64_t const start = std::max<std::int64_t>(a[1].GetNumber().AsLongLong(), 1);
  // Without a third operand the length reaches to the end: for 'abcde' from 3 it is 5 + 1 - 3 = 3,
  // which gives 'cde'.
  std::int64_t const length =
      count == 3 ? a[2].GetNumber().AsLongLong() : std::int64_t{text.CountGraphemes()} + 1 - start;
  if (length < 0) return kErrorOutOfRange;
  std::uint32_t const begin = text.NextGraphemes(0, AsCount(start - 1));
  // Nothing begins there, so the result stays as the caller passed it.
  if (begin == kPastEnd) return 0;
  return SetPart(text, begin, text.NextGraphemes(begin, AsCount(length)), result);
}
template <bool upper>
int FoldCase(Operands a, std::size_t, Value& result) {
  // The folding happens in a copy, as the operands are constant.
  Text text(a[0].GetText());
  text.FoldCase(upper, Locale::kExact);
  result.SetText(text.View());
  return 0;
}
int Space(Operands a, std::size_t, Value& result) {
  std::int64_t const count = a[0].GetNumber().AsLongLong();
  // Tested on the full 64-bit number, before memory is taken for the text. A negative count
  // passes, and AsCount makes it 0 blanks.
  if (count > kLongestText) return kTooLong;
  result.SetText(std::u16string(AsCount(count), u' '));
  return 0;
}
int Chr(Operands a, std::size_t, Value& result) {
  auto const code = static_cast<std::uint64_t>(a[0].GetNumber().AsLongLong());
  // The sign is dropped in unsigned arithmetic, which is defined even for the smallest 64-bit
  // number. Then the low eight bits remain: 65, -65 and 321 all give 'A'.
  auto const magnitude = code > INT64_MAX ? 0 - code : code;
  auto const character = static_cast<char16_t>(magnitude & 0xFF);
  result.SetText({&character, 1});
  return 0;
}
int Concat(Operands a, std::size_t, Value& result) {
  // AsText is used since the second operand may be of any type. Expr::IsNullWithAnyOperand
  // excludes both ways of joining, so a NULL operand doesn't settle their result beforehand.
  std::u16string text(a[0].AsText());
  text += a[1].AsText();
  // The limit counts UTF-16 units, not graphemes as Length does.
  if (text.size() > kLongestText) return kTooLong;
  result.SetText(text);
  return 0;
}
// The second one comes before the blanks at the end of the first.
int ConcatTrim(Operands a, std::size_t, Value& result) {
  std::u16string text(a[0].AsText());
  // With 'ab' and two blanks, then 'c', the trimmed size is 2, so 'c' goes in there and the two
  // blanks follow it.
  text.insert(TrimBack(text, IsBlank).size(), a[1].AsText());
  if (text.size() > kLongestText) return kTooLong;
  result.SetText(text);
  return 0;
}

// --- Numbers -----------------------------------------------------------------------------------------------

int Set(Value& result, FixPt const& number, int error = 0) {
  // An error from the computation goes before the test for NaN. In either case the result is left
  // unchanged.
  if (error == 0 && number.IsNaN()) error = kErrorOutOfRange;
  if (error == 0) result = Value(number);
  return error;
}
// Takes a copy, so that the operand keeps its own precision. The additional digits take up the
// rounding of the steps in between.
FixPt WithGuardDigits(FixPt number = {}) {
  AddGuardDigits(number);
  return number;
}
// Makes the number that FixPt's functions write into. Its precision comes from the first operand
// alone, and must be set before the call.
FixPt MakeNumber(Operands a) {
  FixPt number;
  number.SetPrecision(a[0].GetNumber());
  return WithGuardDigits(number);
}
// Serves the members of FixPt that take a second number and fill a third. Their error, as from a
// division, is passed on by Set.
template <int (FixPt::*function)(FixPt const&, FixPt&) const>
int OfTwo(Operands a, std::size_t, Value& result) {
  FixPt number = MakeNumber(a);
  int const error = (a[0].GetNumber().*function)(a[1].GetNumber(), number);
  return Set(result, number, error);
}
template <int (FixPt::*function)(FixPt&) const>
int Logarithm(Operands a, std::size_t, Value& result) {
  FixPt number = MakeNumber(a);
  // Exp and the logarithms have guard digits of their own, which are asked for by the very member
  // that is about to run.
  number.SetExtraPrecision(GetGuardDigits(function));
  int const error = (a[0].GetNumber().*function)(number);
  return Set(result, number, error);
}
// These members compute in double, so the result is no more precise than that, whatever the
// precision of the operand.
template <double (FixPt::*function)() const>
int OfAngle(Operands a, std::size_t, Value& result) {
  return Set(result, FixPt((a[0].GetNumber().*function)()));
}
// For members that change a number in place: they work on a copy, and Set then checks what has
// come out.
template <class Change>
int Changed(Operands a, Value& result, Change&& change) {
  FixPt number = a[0].GetNumber();
  change(number);
  return Set(result, number);
}

int Multiply(Operands a, std::size_t, Value& result) {
  return Set(result, WithGuardDigits(a[0].GetNumber()) * a[1].GetNumber());
}
int ATan2(Operands a, std::size_t, Value& result) {
  return Set(result, FixPt(a[0].GetNumber().ATan2(a[1].GetNumber())));
}
int Sqrt(Operands a, std::size_t, Value& result) {
  FixPt number = MakeNumber(a);
  // The root is the power of 0.5, which a double holds exactly. What Power reports for an operand
  // without a root becomes the error here.
  int const error = a[0].GetNumber().Power(FixPt(0.5), number);
  return Set(result, number, error);
}
int Pi(Operands, std::size_t, Value& result) { return Set(result, GetPi(WithGuardDigits())); }
int Degrees(Operands a, std::size_t, Value& result) {
  FixPt const number = WithGuardDigits(a[0].GetNumber());
  // GetPi takes the number just for its precision, so pi has the guard digits too. Radians does
  // the same the other way round.
  return Set(result, number * FixPt(180) / GetPi(number));
}
int Radians(Operands a, std::size_t, Value& result) {
  FixPt const number = WithGuardDigits(a[0].GetNumber());
  return Set(result, number * GetPi(number) / FixPt(180));
}
int Abs(Operands a, std::size_t, Value& result) {
  return Changed(a, result, [](FixPt& n) { n.Abs(); });
}
int Sign(Operands a, std::size_t, Value& result) { return Set(result, FixPt(a[0].GetNumber().Sign())); }
// Drops the decimals, so -2.5 becomes -2. Floor makes it -3, and Ceiling -2.
int Int(Operands a, std::size_t, Value& result) {
  return Changed(a, result, [](FixPt& n) { n.Truncate(0); });
}
int Floor(Operands a, std::size_t, Value& result) {
  return Changed(a, result, [](FixPt& n) { n.Floor(); });
}
int Ceiling(Operands a, std::size_t, Value& result) {
  return Changed(a, result, [](FixPt& n) { n.Ceiling(); });
}
int Round(Operands a, std::size_t, Value& result) {
  return Changed(a, result, [a](FixPt& n) { n.Round(a[1].GetNumber().AsLong()); });
}
int Negate(Operands a, std::size_t, Value& result) {
  return Changed(a, result, [](FixPt& n) { n.Negate(); });
}
int Positive(Operands a, std::size_t, Value& result) {
  result = a[0];
  return 0;
}
int Min(Operands a, std::size_t, Value& result) {
  // The comparison serves as the index: for 3 and 2 it is true, which picks a[1], the 2. Equal
  // numbers give the first one.
  result = a[a[1].GetNumber() < a[0].GetNumber()];
  return 0;
}
int Max(Operands a, std::size_t, Value& result) {
  // Here the index is 1 when the second number is larger; again the first one wins a tie.
  result = a[a[0].GetNumber() < a[1].GetNumber()];
  return 0;
}

// --- Dates and times ---------------------------------------------------------------------------------------

// Days for a date, seconds for all others.
FixPt ToNumber(Value const& value, bool inSeconds) {
  switch (value.GetType()) {
    case kDataDate: {
      FixPt const days(value.GetTime().GetDaysSinceEpoch());
      // In seconds a date is the midnight it begins with, which can be added to a time or set
      // against a timestamp.
      return inSeconds ? days * FixPt(86400) : days;
    }
    case kDataTime:
      return value.GetTime().GetSecsSinceMidnight();
    case kDataTimeStamp:
      return value.GetTime().GetSecondsSinceEpoch();
    default:
      return value.GetNumber();
  }
}

// What is no date or time any more is NULL.
template <bool subtracts>
int Sum(Operands a, std::size_t, Value& result) {
  // Copies, because a text is converted in place.
  Value operands[2] = {a[0], a[1]};
  for (Value& operand : operands) {
    // A text counts as a number. One that can't be read as such turns into NULL, and the sum then
    // ends without an error or a new result. The types are taken only after this.
    if (operand.GetType() == kDataText) operand.ConvertTo(kDataNumber);
    if (operand.IsNull()) return 0;
  }
  DBDataType const types[2] = {operands[0].GetType(), operands[1].GetType()};
  DBDataType const type = GetSumType(types[0], types[1]);
  // A date needs seconds only when it meets a time or a timestamp. Day 10 and 1:00 give 864000 +
  // 3600 = 867600 seconds, a timestamp. Two dates, or a date and a number, stay in days.
  bool const inSeconds = (types[0] == kDataDate) != (types[1] == kDataDate) && !IsNumberType(types[0]) &&
                         !IsNumberType(types[1]);
  FixPt const first = WithGuardDigits(ToNumber(operands[0], inSeconds));
  FixPt const second = ToNumber(operands[1], inSeconds);
  FixPt const sum = subtracts ? first - second : first + second;
  DateTime time;
  // The type decides how the sum is read back: as days for a date, as seconds for a time or a
  // timestamp. Any other type leaves it a plain number.
  switch (type) {
    case kDataDate:
      time.SetDaysSinceEpoch(sum.AsLongLong());
      break;
    case kDataTime:
      time.SetSecsSinceMidnight(sum);
      break;
    case kDataTimeStamp:
      time.SetSecondsSinceEpoch(sum);
      break;
    default:
      return Set(result, sum);
  }
  result.SetTime(time, type);
  return 0;
}

template <int part>
int PartOfTime(Operands a, std::size_t, Value& result) {
  // The table passes 1 for the year, 2 for the month, 3 for the day, 4 for the hour and 6 for the
  // minute. Seconds, under 7, have a method of their own.
  return Set(result, part == 7 ? a[0].GetTime().GetSeconds() : FixPt(a[0].GetTime().GetComponentValue(part)));
}
int MonthName(Operands a, std::size_t, Value& result) {
  result.SetText(GetSqlLocale().international().GetMonthName(a[0].GetTime().month));
  return 0;
}
int DayName(Operands a, std::size_t, Value& result) {
  // DayOfWeek below returns the same index, so the number and the name of a day agree.
  result.SetText(GetSqlLocale().international().GetWeekdayName(a[0].GetTime().DayOfWeek()));
  return 0;
}
int DayOfWeek(Operands a, std::size_t, Value& result) {
  return Set(result, FixPt(a[0].GetTime().DayOfWeek()));
}

// --- Conversions -------------------------------------------------------------------------------------------

template <DBDataType type, int error>
int Convert(Operands a, std::size_t, Value& result) {
  // A number stands for days or seconds, as in formulas.
  bool const isCounted = type == kDataNumber ? a[0].IsTime() : IsNumberType(a[0].GetType());
  if (isCounted) {
    DBData data;
    // The number itself is carried over and only its type changes, so 90 becomes the time 0:01:30.
    // ConvertTo below is for operands that have to be read or converted.
    a[0].Get(data);
    result.Set(data, type);
  } else {
    result = a[0];
    result.ConvertTo(type);
  }
  if (!result.IsNull()) return 0;
  Value time = a[0];
  time.ConvertTo(kDataTime);
  // A timestamp can fail for want of a date alone. If the operand can be read as a time, like
  // '12:30', the date is to blame; otherwise the error is the one the table gives.
  return type == kDataTimeStamp && !time.IsNull() ? kErrorBadDate : error;
}
int StrVal(Operands a, std::size_t, Value& result) {
  // Booleans get fixed words here, whatever AsText would make of them.
  if (a[0].GetType() == kDataBoolean) {
    result.SetText(a[0].IsTrue() ? u"True" : u"False");
  } else {
    result.SetText(a[0].AsText());
  }
  return 0;
}

// A row without a name can't be found by FindFunction, and one without a function has nothing here
// to compute it. A small letter marks an operand that may be missing, as in Trim and Substring,
// which look at the count. Where the type is kDataNone it depends on the operands; for sums
// GetSumType tells it.
constexpr FunctionInfo kFunctions[] = {
    {kNoExprType, nullptr, "", kDataNumber},
    {kCurrentUser, nullptr, "", kDataText},
    {kEqual, nullptr, "VC", kDataBoolean},
    {kNotEqual, nullptr, "VC", kDataBoolean},
    {kLess, nullptr, "VC", kDataBoolean},
    {kLessEqual, nullptr, "VC", kDataBoolean},
    {kGreater, nullptr, "VC", kDataBoolean},
    {kGreaterEqual, nullptr, "VC", kDataBoolean},
    {kLike, nullptr, "TT", kDataBoolean},
    {kPart, nullptr, "TT", kDataBoolean},
    {kExists, nullptr, "V", kDataBoolean},
    {kUnique, nullptr, "V", kDataBoolean},
    {kIsNull, nullptr, "V", kDataBoolean},
    {kIsNotNull, nullptr, "V", kDataBoolean},
    {kIsEmpty, nullptr, "V", kDataBoolean},
    {kIsTrue, nullptr, "V", kDataBoolean},
    {kIsUnknown, nullptr, "V", kDataBoolean},
    {kIsFalse, nullptr, "V", kDataBoolean},
    {kBetween, nullptr, "VCC", kDataBoolean},
    {kNotBetween, nullptr, "VCC", kDataBoolean},
    {kAnd, nullptr, "V*", kDataBoolean},
    {kOr, nullptr, "V*", kDataBoolean},
    {kNot, nullptr, "V", kDataBoolean},
    {kConcat, nullptr, "TV", kDataText, Concat},
    {kConcatTrim, nullptr, "TV", kDataText, ConcatTrim},
    {kLTrim, nullptr, "T", kDataText, TrimBlanks<true, false>},
    {kRTrim, nullptr, "T", kDataText, TrimBlanks<false, true>},
    {kLength, nullptr, "T", kDataNumber, Length},
    {kLower, nullptr, "T", kDataText, FoldCase<false>},
    {kUpper, nullptr, "T", kDataText, FoldCase<true>},
    {kSpace, nullptr, "N", kDataText, Space},
    {kLeft, nullptr, "TN", kDataText, Left},
    {kSubstring, nullptr, "TNn", kDataText, Substring},
    {kRight, nullptr, "TN", kDataText, Right},
    {kChr, nullptr, "N", kDataText, Chr},
    {kTrimLeading, nullptr, "Tt", kDataText, Trim<true, false>},
    {kTrimTrailing, nullptr, "Tt", kDataText, Trim<false, true>},
    {kTrimBoth, nullptr, "Tt", kDataText, Trim<true, true>},
    {kCurrentTime, nullptr, "v", kDataTime},
    {kCurrentTimestamp, nullptr, "v", kDataTimeStamp},
    {kCurrentDate, nullptr, "", kDataDate},
    {kMonth, nullptr, "D", kDataNumber, PartOfTime<2>},
    {kDay, nullptr, "D", kDataNumber, PartOfTime<3>},
    {kYear, nullptr, "D", kDataNumber, PartOfTime<1>},
    {kMonthName, nullptr, "D", kDataText, MonthName},
    {kDayOfWeek, nullptr, "D", kDataNumber, DayOfWeek},
    {kDayName, nullptr, "D", kDataText, DayName},
    {kHour, nullptr, "H", kDataNumber, PartOfTime<4>},
    {kMinute, nullptr, "H", kDataNumber, PartOfTime<6>},
    {kSecond, nullptr, "H", kDataNumber, PartOfTime<7>},
    {kNumVal, nullptr, "V", kDataNumber, Convert<kDataNumber, kErrorBadNumber>},
    {kDateVal, nullptr, "V", kDataDate, Convert<kDataDate, kErrorBadDate>},
    {kTimeVal, nullptr, "V", kDataTime, Convert<kDataTime, kErrorBadTime>},
    {kTimestampVal, nullptr, "V", kDataTimeStamp, Convert<kDataTimeStamp, kErrorBadTime>},
    {kStrVal, nullptr, "V", kDataText, StrVal},
    {kAdd, nullptr, "VV", kDataNone, Sum<false>},
    {kSubtract, nullptr, "VV", kDataNone, Sum<true>},
    {kNegate, nullptr, "N", kDataNumber, Negate},
    {kPositive, nullptr, "N", kDataNumber, Positive},
    {kMultiply, nullptr, "NN", kDataNumber, Multiply},
    {kDivide, nullptr, "NN", kDataNumber, OfTwo<&FixPt::Divide>},
    {kPower, nullptr, "NN", kDataNumber, OfTwo<&FixPt::Power>},
    {kInt, nullptr, "N", kDataNumber, Int},
    {kRound, nullptr, "NN", kDataNumber, Round},
    {kMin, nullptr, "NN", kDataNumber, Min},
    {kMax, nullptr, "NN", kDataNumber, Max},
    {kDateAdd, nullptr, "VV", kDataNone, Sum<false>},
    {kDateSubtract, nullptr, "VV", kDataNone, Sum<true>},
    {kAbs, "ABS", "N", kDataNumber, Abs},
    {kATan, "ATAN", "N", kDataNumber, OfAngle<&FixPt::ATan>},
    {kATan2, "ATAN2", "NN", kDataNumber, ATan2},
    {kCeiling, "CEILING", "N", kDataNumber, Ceiling},
    {kCos, "COS", "N", kDataNumber, OfAngle<&FixPt::Cos>},
    {kDegrees, "DEGREES", "N", kDataNumber, Degrees},
    {kExp, "EXP", "N", kDataNumber, Logarithm<&FixPt::Exp>},
    {kFloor, "FLOOR", "N", kDataNumber, Floor},
    {kLn, "LN", "N", kDataNumber, Logarithm<&FixPt::Ln>},
    {kLog, "LOG", "N", kDataNumber, Logarithm<&FixPt::Log>},
    {kLg, "LG", "N", kDataNumber, Logarithm<&FixPt::Lg>},
    {kMod, "MOD", "NN", kDataNumber, OfTwo<&FixPt::Mod>},
    {kPi, "PI", "", kDataNumber, Pi},
    {kRadians, "RADIANS", "N", kDataNumber, Radians},
    {kSin, "SIN", "N", kDataNumber, OfAngle<&FixPt::Sin>},
    {kSign, "SIGN", "N", kDataNumber, Sign},
    {kSqrt, "SQRT", "N", kDataNumber, Sqrt},
    {kTan, "TAN", "N", kDataNumber, OfAngle<&FixPt::Tan>},
    {kAggMin, nullptr, "V", kDataNone},
    {kAggMax, nullptr, "V", kDataNone},
    {kAggCount, nullptr, "v", kDataNumber},
    {kAggSum, nullptr, "N", kDataNumber},
    {kAggAvg, nullptr, "N", kDataNumber},
    {kAggEvery, nullptr, "V", kDataBoolean},
    {kAggSome, nullptr, "V", kDataBoolean},
};
// A new ExprType needs a row at its own place. This catches a missing or surplus row, and the
// check below catches rows that are out of order.
static_assert(std::size(kFunctions) == kAggSome + 1);
static_assert([] {
  for (std::size_t i = 0; i < std::size(kFunctions); ++i) {
    // Without this order GetFunctionInfo would silently return the row of another operator.
    if (kFunctions[i].type != i) return false;
  }
  return true;
}());

}  // namespace

// The index isn't checked, so the type must be one that has a row. kNoExprType has one too, the
// first.
FunctionInfo const& GetFunctionInfo(ExprType type) noexcept { return kFunctions[type]; }

ExprType Expr::FindFunction(unistring const& name) noexcept {
  // A row holds a single name, so second names are looked up ahead of the table.
  if (name.CaseInsensitiveEqual(u"CEIL")) return kCeiling;
  if (name.CaseInsensitiveEqual(u"DEG")) return kDegrees;
  for (FunctionInfo const& info : kFunctions) {
    // Operators and functions without a name are passed over, so a name never leads to them. Case
    // doesn't matter.
    if (info.name && name.CaseInsensitiveEqual(unistring::FromASCII(info.name))) return info.type;
  }
  return kNoExprType;
}

DBDataType GetSumType(DBDataType a, DBDataType b) noexcept {
  constexpr auto o = kDataNone;
  constexpr auto n = kDataNumber;
  constexpr auto d = kDataDate;
  constexpr auto t = kDataTime;
  constexpr auto s = kDataTimeStamp;
  // Text, number, date, time, timestamp, container.
  constexpr DBDataType kTypes[7][7] = {{o, o, o, o, o, o, o}, {o, n, n, d, t, s, n}, {o, n, n, d, t, s, n},
                                       {o, d, d, n, s, t, n}, {o, t, t, s, t, s, n}, {o, s, s, t, s, t, n},
                                       {o, n, n, n, n, n, n}};
  // A parameter takes the type of the other operand. This must come before the lookup, as
  // kUndetermined is 8 and the table has seven rows. Two parameters leave the type open.
  if (a == kUndetermined) a = b;
  if (b == kUndetermined) b = a;
  if (a == kUndetermined) return kDataNone;
  // Booleans have no row of their own and count as numbers.
  auto const place = [](DBDataType type) { return type == kDataBoolean ? kDataNumber : type; };
  // The table is symmetric and serves differences as well: two dates give a number of days, a date
  // and a time a timestamp, two timestamps a time.
  return kTypes[place(a)][place(b)];
}

// A percent sign stands for any characters, a low line for one, and a backslash makes the next one plain.
bool MatchesPattern(std::u16string_view text, std::u16string_view pattern) noexcept {
  // Backslashes at the end pair up, each pair being a plain one. An odd one would make the
  // comparison below read behind the pattern, so it is dropped: three become two.
  std::size_t const slashes =
      pattern.size() - TrimBack(pattern, [](char16_t c) { return c == u'\\'; }).size();
  if (slashes % 2 == 1) pattern.remove_suffix(1);  // nothing is left for it
  constexpr std::size_t kNone = std::u16string_view::npos;
  std::size_t at = 0;
  std::size_t next = 0;
  std::size_t behindAny = kNone;  // in the pattern; the text from `retry` on may still match there
  std::size_t retry = 0;
  // A surrogate pair is one character, so a low line or a percent sign never takes half of it.
  auto const stepOver = [text](std::size_t place) {
    bool const isPair = (text[place] & 0xFC00) == 0xD800 && place + 1 < text.size();
    return place + (isPair ? 2 : 1);
  };
  for (;;) {
    if (next < pattern.size() && pattern[next] == u'%') {
      // The percent sign is first tried with no characters at all. Only the latest one is
      // remembered: what stood before it has already matched as early as possible, so going
      // further back would find nothing more.
      behindAny = ++next;
      retry = at;
      continue;
    }
    if (next == pattern.size() && at == text.size()) return true;
    if (next < pattern.size() && at < text.size()) {
      bool const isAnyOne = pattern[next] == u'_';
      bool const isEscaped = pattern[next] == u'\\';
      // An escaped sign is compared one place further on, and both units are then skipped. As its
      // own place holds the backslash, it is never taken for a percent sign or a low line.
      if (isAnyOne || text[at] == pattern[next + isEscaped]) {
        at = isAnyOne ? stepOver(at) : at + 1;
        next += 1 + isEscaped;
        continue;
      }
    }
    // It fails for good when there was no percent sign, or when the last one has already taken all
    // the text.
    if (behindAny == kNone || retry >= text.size()) return false;
    // The percent sign takes one more character and the rest of the pattern starts anew. With
    // 'abcbd' and '%bd' the b at 1 fails on c, so the retry moves to 2 and then to 3, where 'bd'
    // matches up to the end.
    at = retry = stepOver(retry);
    next = behindAny;
  }
}

}  // namespace VQL
