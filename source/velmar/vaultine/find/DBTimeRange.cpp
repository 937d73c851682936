/*
 * Holds the arithmetic of one range of dates or times, part by part from year to fraction.
 * CheckDuration settles signs and oversized parts, and ApplyDesignator then turns hours with AM or
 * PM into hours of the day, relying on the kDuration flag set before. FillLow and FillHigh give
 * open parts real bounds, which index keys and the search for the next candidate read. Compare
 * tests a value against the parts, and Write and Read carry the range through a stream.
 */
#include <algorithm>

#include "vaultine/find/DBTimeRegex.h"

namespace Velmar {

namespace {

// Both tables are indexed by Part.
constexpr std::int32_t kLeast[] = {1, 1, 1, 0, 0, 0, 0};
// Days go to 31 whatever the month, so an open day in 2/2019 ends at 31.
constexpr std::int32_t kGreatest[] = {4000, 12, 31, 23, 59, 59, 999'999};

}  // namespace

// What is beyond the second, kFraction included, reads the microseconds.
std::int32_t DBTimeRange::Get(DateTime const& value, int part) noexcept {
  switch (part) {
    case kYear:
      return value.year;
    case kMonth:
      return value.month;
    case kDay:
      return value.day;
    case kHour:
      return value.hour;
    case kMinute:
      return value.minute;
    case kSecond:
      return value.second;
    default:
      return value.microsecond;
  }
}

void DBTimeRange::Set(DateTime& value, int part, std::int32_t number) noexcept {
  // Fields of 16 bits take the nearest number that fits, so 70,000 minutes become 32,767 and do
  // not wrap to another value. Hours and microseconds take the number whole.
  auto const small = static_cast<std::int16_t>(std::clamp(number, -32768, 32767));
  switch (part) {
    case kYear:
      value.year = small;
      break;
    case kMonth:
      value.month = small;
      break;
    case kDay:
      value.day = small;
      break;
    case kHour:
      value.hour = number;
      break;
    case kMinute:
      value.minute = small;
      break;
    case kSecond:
      value.second = small;
      break;
    default:
      value.microsecond = number;
  }
}

// --- Times of any length -----------------------------------------------------------------------------------

// A time of 24 hours and more, of 60 minutes and more without hours, or below zero is a duration.
DBError DBTimeRange::CheckDuration(bool isRaw) {
  bool const isNegative = flags & kNegative;
  bool isDuration = isNegative;
  bool hasNegativeValue = false;
  bool hasHigherPart = false;
  bool partIsNegative[kParts] = {};
  for (int part = kHour; part < kParts; ++part) {
    if (IsOpen(part)) {
      // A typed star counts as a higher part, an hour that nobody wrote does not.
      hasHigherPart = hasHigherPart || IsGiven(part);
      if (!isNegative || isRaw) continue;
      // Below zero an open part can only be zero or less, so it becomes braces with no lower end
      // and 0 as the upper one.
      flags = (flags & ~OpenBit(part)) | BracedBit(part);
      SetOpenBound(part, false);
      Set(high, part, 0);
      partIsNegative[part] = true;  // it is already what it shall be
      continue;
    }
    std::int32_t const from = Get(low, part);
    std::int32_t const to = Get(high, part);
    // Only the first part that was written may exceed its limit: 75:10 as minutes and seconds is a
    // duration, while 10:75 with an hour before it fails with 501.
    bool const isTooLarge = part != kFraction && std::max(from, to) > kGreatest[part];
    if (from < 0 || to < 0) {
      if (hasHigherPart) return kErrorBadTime;
      hasNegativeValue = partIsNegative[part] = true;
    } else if (isTooLarge) {
      if (hasHigherPart) return kErrorBadTime;
      isDuration = true;
    }
    if (!hasHigherPart) {
      // Parts above the first one written are zero, not open. Their braces and both open bounds go
      // as well, since the branch above may just have set them for a time below zero.
      for (int higher = kHour; higher < part; ++higher) {
        flags &= ~(OpenBit(higher) | BracedBit(higher));
        openBounds = static_cast<std::uint16_t>(openBounds & ~(3u << 2 * higher));
        SetBoth(higher, 0);
      }
    }
    hasHigherPart = true;
  }
  if (!isDuration && !hasNegativeValue) return 0;
  flags |= kDuration;
  // A duration has no half of the day, and a minus before the whole time can't be joined with one
  // inside it.
  if ((flags & kAnyDesignator) || (isNegative && hasNegativeValue)) return kErrorBadTime;
  if (isRaw || (!isNegative && !hasNegativeValue)) return 0;
  for (int part = kHour; part < kParts; ++part) {
    if (IsOpen(part)) continue;
    // The sign holds for all parts: an hour of -5 with 30 minutes becomes -5 and -30. Parts that
    // are negative already keep their value.
    if (!partIsNegative[part]) {
      Set(low, part, -Get(low, part));
      Set(high, part, -Get(high, part));
    }
    if (Get(high, part) >= Get(low, part) || HasOpenBound(part, false) || HasOpenBound(part, true)) continue;
    // Negating 10..20 gives -10..-20, so the ends trade places to keep the lower one in `low`.
    std::int32_t const from = Get(low, part);
    Set(low, part, Get(high, part));
    Set(high, part, from);
  }
  return 0;
}

// --- AM and PM ---------------------------------------------------------------------------------------------

// Without one people mean the hour that they write.
DBError DBTimeRange::ApplyDesignator(bool isRaw) {
  if (flags & kDuration) return 0;
  bool const hasDesignator = flags & kAnyDesignator;
  if (IsOpen(kHour)) {
    if (isRaw || !hasDesignator) return 0;
    // AM alone gives the hours 0 to 11, PM 12 to 23, and a star for both 0 to 23.
    Set(low, kHour, HasAnyDesignator() || (flags & kAM) ? 0 : 12);
    Set(high, kHour, HasAnyDesignator() || (flags & kPM) ? 23 : 11);
    flags =
        (flags & ~(OpenBit(kHour) | kAnyDesignator | kNoDesignator)) | BracedBit(kHour) | kDesignatorApplied;
    return 0;
  }
  // An hour above 12 already tells the half of the day. A star beside it says nothing more and is
  // dropped, while AM or PM beside it fails.
  bool const isLate = std::max(low.hour, high.hour) > 12;
  if (HasAnyDesignator() && isLate) {
    if (!isRaw) flags = (flags & ~kAnyDesignator) | kDesignatorApplied;
    return 0;
  }
  if (hasDesignator && isLate) return kErrorBadTime;
  if (isRaw || !hasDesignator) return 0;
  if (HasAnyDesignator()) {
    // Both 3:15 and 15:15. With ends on both sides of noon it is one range.
    if (low.hour == 12) {
      low.hour = 0;
      if (high.hour == 12) high.hour = 0;
    }
    // Both designator flags stay set here, and Compare tries each hour a second time 12 hours
    // later. {10..2} has its ends the other way round, so it becomes 10..14 and needs no second
    // try.
    if (low.hour <= high.hour) return 0;
    high.hour += 12;
  } else {
    for (DateTime* const end : {&low, &high}) {
      // Twelve is the start of its half: 12 AM becomes 0, 12 PM goes to 0 and back to 12, and 3 PM
      // becomes 15.
      if (end->hour == 12) end->hour = 0;
      if (flags & kPM) end->hour += 12;
    }
  }
  flags = (flags & ~kAnyDesignator) | kDesignatorApplied;
  return 0;
}

// --- Bounds ------------------------------------------------------------------------------------------------

void DBTimeRange::FillLow(DBDataType type) noexcept {
  bool const isBelowZero = (flags & kDuration) && ((flags & kNegative) || low.IsNegative());
  for (int part = kYear; part < kParts; ++part) {
    // Only open parts and braces without a lower end are filled; numbers that were typed stay.
    if (!IsOpen(part) && !(IsBraced(part) && HasOpenBound(part, false))) continue;
    std::int32_t least = kLeast[part];
    // Hours of a duration have no lower limit. Below zero the smaller parts run from -59 to 0, so
    // -59 is their least here and 0 their greatest in FillHigh.
    if (part == kHour && (flags & kDuration)) least = INT32_MIN;
    if (part > kHour && isBelowZero) least = -kGreatest[part];
    Set(low, part, least);
  }
  if (type == kDataTime) low.year = low.month = low.day = 0;
  if (type == kDataDate) low.SetTimeStyle(DateTime::kNoTime);
}

void DBTimeRange::FillHigh(DBDataType type) noexcept {
  bool const isBelowZero = (flags & kDuration) && ((flags & kNegative) || high.IsNegative());
  for (int part = kYear; part < kParts; ++part) {
    if (!IsOpen(part) && !(IsBraced(part) && HasOpenBound(part, true))) continue;
    std::int32_t greatest = kGreatest[part];
    if (part == kHour && (flags & kNegative)) greatest = 0;
    if (part > kHour && isBelowZero) greatest = 0;
    Set(high, part, greatest);
  }
  if (type == kDataTime) high.year = high.month = high.day = 0;
  if (type == kDataDate) high.SetTimeStyle(DateTime::kNoTime);
}

// Each part has to fit by itself, whatever the others hold. The first that fails is left in `part`
// for NextCandidate.
int DBTimeRange::Compare(DateTime const& tested, DBDataType type, int& part) const noexcept {
  auto const place = [&](std::int32_t number, std::int32_t from, std::int32_t to) {
    return number < from ? -1 : number > to;
  };
  bool isMirrored = false;
  for (part = type == kDataTime ? kHour : kYear; part < (type == kDataDate ? kHour : kParts); ++part) {
    std::int32_t const number = Get(tested, part);
    // The parts of a time below zero are all negative: 2 minutes to midnight is at -2.
    isMirrored = isMirrored || (number < 0 && !(flags & kNegative) && !low.IsNegative());
    if (IsOpen(part)) continue;
    std::int32_t from = Get(low, part);
    std::int32_t to = Get(high, part);
    if (part == kHour && HasAnyDesignator()) {
      if (number >= from && number <= to) continue;
      if (number >= from + 12 && number <= to + 12) continue;
      if (number < from) return -1;
      if (number > to + 12) return 1;
      // With 3 o'clock in either half, 8 is past the first match and before 15. It counts as too
      // low, and kOtherHalf tells NextCandidate to go to the later hour.
      part = kOtherHalf;
      return -1;
    }
    bool hasFrom = !HasOpenBound(part, false);
    bool hasTo = !HasOpenBound(part, true);
    if (isMirrored && part > kHour) {
      // For a value below zero, minutes 10..20 are tested as -20..-10, and an open bound moves to
      // the other side with its end.
      std::swap(from, to);
      std::swap(hasFrom, hasTo);
      from = -from;
      to = -to;
    }
    // A missing bound becomes the limit of the integer, which no number can pass.
    int const result = place(number, hasFrom ? from : INT32_MIN, hasTo ? to : INT32_MAX);
    if (result != 0) return result;
  }
  return 0;
}

// --- Stored form -------------------------------------------------------------------------------------------

// Big-endian: u32 flags, u16 open bounds, i16 weekday, then both ends, each with 16 bits for year, month and
// day, 32 for the hour, 16 for minute and second, and 32 for the microseconds.
void DBTimeRange::Write(SwapOStream& stream) const {
  stream.Put(flags).Put(openBounds).Put(weekday);
  for (DateTime const* const end : {&low, &high}) {
    stream.Put(end->year).Put(end->month).Put(end->day).Put(end->hour);
    stream.Put(end->minute).Put(end->second).Put(end->microsecond);
  }
}

void DBTimeRange::Read(SwapIStream& stream) {
  stream.Get(flags).Get(openBounds).Get(weekday);
  // What was typed is not stored, so IsGiven is false for each part of a range that was read.
  given = 0;
  for (DateTime* const end : {&low, &high}) {
    stream.Get(end->year).Get(end->month).Get(end->day).Get(end->hour);
    stream.Get(end->minute).Get(end->second).Get(end->microsecond);
  }
}

}  // namespace Velmar
