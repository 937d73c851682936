/*
 * Holds decimal numbers in two forms: short, a signed coefficient times a power of ten, or long, a
 * counted block of limbs with 18 digits to a limb. Results arrive in SetDigits or, as two limbs,
 * in SetWide; both take the short form where it fits and mark with kRounded what has lost digits.
 * View turns either form back into limbs for comparing, rounding and converting. A rounded number
 * may carry mExtraPrecision guard digits past mPrecision, which WithoutGuardDigits takes off.
 */
#include "support/FixPt.h"

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <new>

#include "support/DecimalDigits.h"
#include "support/Error.h"

namespace Velmar {

namespace {

constexpr int kGroupDigits = 9;  // of the groups that keys are made of

}  // namespace

// A block of limbs with its header in front.
struct FixPt::LongDigits {
  // With a count of one the block may be written in place; whoever takes it to zero frees it.
  std::atomic<std::uint32_t> owners{1};
  std::uint8_t count = 0;
  std::uint8_t capacity;
  std::int16_t place = 0;     // of the lowest limb, as a power of 10^18
  std::uint64_t highest = 0;  // a copy of the highest limb, which decides most comparisons
  std::uint64_t* Limbs() noexcept { return reinterpret_cast<std::uint64_t*>(this + 1); }
  DecimalView View(bool negative = false) noexcept { return {Limbs(), count, place, negative}; }

  explicit LongDigits(int room) noexcept : capacity(static_cast<std::uint8_t>(room)) {}
  static LongDigits* Make(int room) {
    return new (::operator new(sizeof(LongDigits) + room * sizeof(std::uint64_t))) LongDigits(room);
  }
};

FixPt::FixPt(double value, int precision) : FixPt() {
  SetPrecision(precision);
  if (!std::isfinite(value)) {
    SetToNaN();
    return;
  }
  char text[32];
  // Without a precision to_chars writes the shortest digits that lead back to the same double: 0.1
  // becomes exactly 0.1, not 0.1000000000000000055. The longest take 24 characters.
  char const* const end = std::to_chars(text, text + sizeof(text), value, std::chars_format::scientific).ptr;
  char16_t wide[32];
  std::copy(static_cast<char const*>(text), end, wide);
  Set(std::u16string_view(wide, end - text), Separators());
}

void FixPt::Share() const noexcept { mLong->owners.fetch_add(1, std::memory_order_relaxed); }

void FixPt::Drop() noexcept {
  // Release hands over what this owner did with the block, and acquire lets the last one see it
  // before the memory goes.
  if (mLong->owners.fetch_sub(1, std::memory_order_acq_rel) == 1) ::operator delete(mLong);
}

void FixPt::SetState(ParsingResults state) noexcept {
  if (IsLong()) Drop();
  Forget();
  mScale.flags = state;
}

void FixPt::SetInteger(bool negative, std::uint64_t magnitude) {
  if (magnitude < kShortLimit) {
    SetShort(negative, magnitude, 0, 0);
    return;
  }
  DecimalDigits value(magnitude);
  value.negative = negative;
  SetDigits(value, false);
}

bool FixPt::IsWholeNumber() const noexcept {
  if (IsNaN()) return false;
  FixPt room;
  std::uint64_t limbs[2];
  DecimalView const view = WithoutGuardDigits(room).View(limbs);
  // Bottom is the place of the lowest digit that isn't zero: 2 for 1200, -2 for 1.25. Guard digits
  // are off by now.
  return view.count == 0 || view.Bottom() >= 0;
}

void FixPt::SetPrecision(int digits) noexcept {
  mPrecision = static_cast<std::uint16_t>(std::clamp(digits, 1, kMaxPrecision));
}

void FixPt::SetPrecision(FixPt const& other) noexcept {
  mPrecision = other.mPrecision;
  mExtraPrecision = other.mExtraPrecision;
}

void FixPt::MinPrecision(int digits) noexcept {
  if (digits > mPrecision) SetPrecision(digits);
}

void FixPt::SetPrecisionExact(int digits) {
  SetPrecision(digits);
  if (IsNaN()) return;
  std::uint64_t room[2];
  DecimalDigits value(View(room));
  // Precision counts from the highest digit, but digits before the point stay: with 4 digits
  // 123.456 is rounded at place -1 to 123.5, while 123456 would be cut at 2, which min makes 0.
  if (value.IsZero() || !value.RoundAt(std::min(0, value.Top() - mPrecision))) return;
  SetDigits(value, true);
}

void FixPt::SetExtraPrecision(int digits) noexcept {
  mExtraPrecision = static_cast<std::uint8_t>(std::clamp(digits, 0, 255));
}

int FixPt::RemoveExtraPrecision() {
  FixPt room;
  if (FixPt const& shown = WithoutGuardDigits(room); &shown != this) *this = std::move(room);
  return std::exchange(mExtraPrecision, 0);
}

DecimalView FixPt::View(std::uint64_t (&room)[2]) const noexcept {
  bool const negative = IsNegative();
  if (IsLong()) return mLong->View(negative);
  if (mCoefficient == 0) return {room, 0, 0, false};
  // Raised by 100 limbs, the exponent is positive and the division rounds down below zero as well.
  // 123.45 is 12345 with exponent -2: place is -1, the coefficient is multiplied by 10^16, and the
  // limbs are 450000000000000000 and 123.
  int const place = (mScale.exponent + 100 * kLimbDigits) / kLimbDigits - 100;
  room[1] = SplitLimb(UInt128(GetMagnitude()) * kPower10[mScale.exponent - place * kLimbDigits], room[0]);
  if (room[0] == 0) return {room + 1, 1, place + 1, negative};
  return {room, room[1] == 0 ? 1 : 2, place, negative};
}

int FixPt::CountManyDigits(int least) const noexcept {
  int digits, top;
  if (!IsLong()) {
    std::uint64_t coefficient = GetMagnitude();
    digits = CountDigits(coefficient);
    if (digits <= least) return least;
    top = digits + mScale.exponent;
    if (coefficient % 10 == 0) digits -= StripZeros(coefficient);
  } else {
    std::uint64_t room[2];
    DecimalView const view = View(room);
    top = view.Top();
    digits = top - view.exponent * kLimbDigits;
    if (digits <= least) return least;
    digits = top - view.Bottom();
  }
  // What a rounded number has beyond its precision are guard digits and don't count, but digits
  // before the point do.
  if (mScale.flags & kRounded) digits = std::min(digits, std::max<int>(mPrecision, top));
  return std::max(digits, least);
}

// A rounded 2.6666 with precision 3 has top 1, so its last true digit is at place -2; with nothing
// below that, as in 2.66, the answer is kNoDigit.
int FixPt::FindLastTrueDigit() const noexcept {
  std::uint64_t room[2];
  if (!(mScale.flags & kRounded) || (!IsLong() && CountDigits(GetMagnitude()) <= mPrecision)) return kNoDigit;
  DecimalView const view = View(room);
  int const last = std::min(0, view.Top() - mPrecision);
  return view.Bottom() < last ? last : kNoDigit;
}

// The result is this number itself or `room`, so the caller keeps `room` as long as it uses the
// reference.
FixPt const& FixPt::WithoutGuardDigits(FixPt& room) const {
  if (!(mScale.flags & kRounded) || mExtraPrecision == 0) return *this;
  std::uint64_t limbs[2];
  DecimalDigits value(View(limbs));
  if (value.IsZero() || !value.RoundAt(std::min(0, value.Top() - mPrecision))) return *this;
  room.SetPrecision(*this);
  room.SetDigits(value, true);
  return room;
}

int FixPt::SetDigits(DecimalDigits& value, bool rounded) {
  if (value.RoundAt(DecimalDigits::kLowestPlace * kLimbDigits)) rounded = true;
  std::uint8_t const mark = rounded ? kRounded : 0;
  int const top = value.IsZero() ? -kMaxIntegerDigits : value.Top();
  if (top > kMaxIntegerDigits) {
    SetToNaN();
    return kErrorOutOfRange;
  }
  if (top <= -kMaxIntegerDigits) {
    SetShort(false, 0, 0, mark);
    return 0;
  }

  std::uint64_t low = value.limbs[0];
  int const zeros = StripZeros(low);
  int const exponent = value.exponent * kLimbDigits + zeros;
  if (value.count == 1) {
    SetShort(value.negative, low, exponent, mark);
    return 0;
  }
  // Zeros stripped from the low limb may make room for the high one. For 123.45 the low limb
  // 450000000000000000 loses 16 zeros and becomes 45, the exponent is -18 + 16 = -2, and 123 *
  // 10^2 + 45 gives the coefficient 12345.
  if (value.count == 2 && CountDigits(value.limbs[1]) <= zeros) {
    SetShort(value.negative, value.limbs[1] * kPower10[kLimbDigits - zeros] + low, exponent, mark);
    return 0;
  }

  SetLong(value, mark);
  return 0;
}

// The number's own block is used again when nobody shares it: sums that grow allocate once.
void FixPt::SetLong(DecimalView const& digits, std::uint8_t rounded) {
  if (!IsLong() || mLong->owners.load(std::memory_order_acquire) != 1 || mLong->capacity < digits.count) {
    // Made before the old one is dropped: when the allocation throws, the number is still whole.
    LongDigits* const block = LongDigits::Make(digits.count);
    if (IsLong()) Drop();
    mLong = block;
  }
  mLong->count = static_cast<std::uint8_t>(digits.count);
  mLong->place = static_cast<std::int16_t>(digits.exponent);
  mLong->highest = digits.limbs[digits.count - 1];
  std::memcpy(mLong->Limbs(), digits.limbs, digits.count * sizeof(std::uint64_t));
  // A long number's exponent isn't a power of ten but its size from the top digit, with the
  // number's sign. So unequal exponents decide a comparison without a look at the limbs.
  int const size = kSizeBase + digits.Top();
  mScale.exponent = static_cast<std::int16_t>(digits.negative ? -size : size);
  mScale.flags = kNumber | kLong | rounded;
}

// Takes (high * 10^18 + low) * 10^exponent. With `keep` above 0 the digits past that many are
// rounded off, as far as they lie behind the point.
int FixPt::SetWide(bool negative, std::uint64_t high, std::uint64_t low, int exponent, int keep,
                   bool rounded) {
  int cut = 0;
  if (keep > 0 && exponent < 0) {
    int const digits = high == 0 ? CountDigits(low) : kLimbDigits + CountDigits(high);
    cut = std::min(digits - keep, -exponent);
  }
  if (cut > 0 && cut <= kLimbDigits) {
    // High 1, low 234567890123456789 and exponent -10 are 19 digits and lose 3 when 16 are kept:
    // low becomes 10^15 + 234567890123456, the lost 789 is at least 500, so it ends as
    // 1234567890123457 with exponent -7. Since at most 18 digits go, they come from the low limb
    // alone.
    std::uint64_t const highKept = DivideByPower10(high, cut);
    std::uint64_t const lowKept = DivideByPower10(low, cut);
    std::uint64_t const lost = low - lowKept * kPower10[cut];
    low = (high - highKept * kPower10[cut]) * kPower10[kLimbDigits - cut] + lowKept;
    high = highKept;
    exponent += cut;
    rounded |= lost != 0;
    low += lost >= kPower10[cut] / 2;
    if (low == kLimbBase) [[unlikely]] {
      low = 0;
      ++high;
    }
    cut = 0;
  }
  std::uint8_t const mark = rounded ? kRounded : 0;
  bool const safe =
      cut <= 0 && exponent >= -kMaxIntegerDigits && exponent <= kHighestSafeExponent - kLimbDigits;
  if (safe && high == 0) {
    SetShort(negative, low, exponent, mark);
    return 0;
  }
  // A last digit other than zero below a high limb means at least 19 digits, so SetDigits needn't
  // look for a short form.
  if (safe && low % 10 != 0) {
    int const place = (exponent + 100 * kLimbDigits) / kLimbDigits - 100;
    int const shift = exponent - place * kLimbDigits;
    std::uint64_t limbs[3] = {low, high, 0};
    if (shift != 0) {
      std::uint64_t const carry = SplitLimb(UInt128(low) * kPower10[shift], limbs[0]);
      limbs[2] = SplitLimb(UInt128(high) * kPower10[shift] + carry, limbs[1]);
    }
    SetLong({limbs, limbs[2] == 0 ? 2 : 3, place, negative}, mark);
    return 0;
  }
  DecimalDigits value;
  value.limbs[0] = low;
  value.limbs[1] = high;
  value.count = 2;
  value.negative = negative;
  value.Trim();
  value.ShiftDigits(exponent);
  if (cut > 0) rounded |= value.RoundAt(exponent + cut);
  return SetDigits(value, rounded);
}

int FixPt::SetRounded(DecimalDigits& value, int trueDigits, bool rounded) {
  int const keep = std::clamp<int>(trueDigits, mPrecision, kMaxPrecision);
  if (!value.IsZero()) value.RoundAt(std::min(0, value.Top() - keep - mExtraPrecision));
  rounded |= value.inexact;
  // The digits that an operand had beyond the precision must not pass for guard digits.
  if (rounded) mPrecision = static_cast<std::uint16_t>(keep);
  return SetDigits(value, rounded);
}

int FixPt::CompareUnaligned(FixPt const& b) const {
  // Prices and the like.
  if (int const distance = mScale.exponent - b.mScale.exponent;
      (mScale.flags | b.mScale.flags) == kNumber && distance >= -kLimbDigits && distance <= kLimbDigits) {
    // One factor is 10^0, so just the side with the higher exponent is scaled: 1.5 against 1.25
    // compares 150 with 125. A 64-bit coefficient times at most 10^18 fits into 128 bits.
    Int128 const x = Int128(mCoefficient) * static_cast<std::int64_t>(kPower10[std::max(distance, 0)]);
    Int128 const y = Int128(b.mCoefficient) * static_cast<std::int64_t>(kPower10[std::max(-distance, 0)]);
    return (x > y) - (x < y);
  }
  if (mScale.flags == (kNumber | kLong) && b.mScale.flags == mScale.flags) {
    if (mScale.exponent != b.mScale.exponent) return mScale.exponent < b.mScale.exponent ? -1 : 1;
    int const sign = mScale.exponent < 0 ? -1 : 1;
    // Equal exponents mean the same sign and top, so the highest limbs stand at the same place;
    // among negatives the larger one is the lesser.
    if (mLong->highest != b.mLong->highest) return mLong->highest < b.mLong->highest ? -sign : sign;
    return sign * CompareMagnitudes(mLong->View(), b.mLong->View());
  }
  // NaN sorts after the numbers and equals another NaN.
  if (IsNaN() || b.IsNaN()) return IsNaN() - b.IsNaN();
  if (mExtraPrecision + b.mExtraPrecision != 0 && (mScale.flags | b.mScale.flags) & kRounded) {
    FixPt roomA, roomB;
    return WithoutGuardDigits(roomA).CompareDigits(b.WithoutGuardDigits(roomB));
  }
  return CompareDigits(b);
}

int FixPt::CompareDigits(FixPt const& b) const noexcept {
  int const sign = Sign();
  if (int const other = b.Sign(); sign != other) return sign < other ? -1 : 1;
  if (sign == 0) return 0;
  int const distance = mScale.exponent - b.mScale.exponent;
  if (!((mScale.flags | b.mScale.flags) & kLong) && distance >= -kLimbDigits && distance <= kLimbDigits) {
    UInt128 const x = UInt128(GetMagnitude()) * kPower10[std::max(distance, 0)];
    UInt128 const y = UInt128(b.GetMagnitude()) * kPower10[std::max(-distance, 0)];
    return x == y ? 0 : x < y ? -sign : sign;
  }
  std::uint64_t limbsX[2], limbsY[2];
  return sign * CompareMagnitudes(View(limbsX), b.View(limbsY));
}

int FixPt::Sign() const noexcept {
  if (IsNaN() || IsZero()) return 0;
  return IsNegative() ? -1 : 1;
}

void FixPt::Negate() noexcept {
  // The sign of a long number lies outside its block, which can therefore stay shared.
  if (IsLong())
    mScale.exponent = static_cast<std::int16_t>(-mScale.exponent);
  else
    mCoefficient = -mCoefficient;
}

void FixPt::Floor(bool guardDigitsOff) {
  RoundFraction(0, IsNegative() ? DecimalDigits::kAwayFromZero : DecimalDigits::kTowardsZero, guardDigitsOff);
}

void FixPt::Ceiling(bool guardDigitsOff) {
  RoundFraction(0, IsNegative() ? DecimalDigits::kTowardsZero : DecimalDigits::kAwayFromZero, guardDigitsOff);
}

// 2.5 becomes 3 and -2.5 becomes -3; negative decimals round before the point, so -2 makes 1200 of
// 1234.
void FixPt::Round(int decimals) { RoundFraction(decimals, DecimalDigits::kHalfAway, true); }

void FixPt::Truncate(int decimals) { RoundFraction(decimals, DecimalDigits::kTowardsZero, true); }

// An exact number stays exact when it is cut on purpose: a sum of rounded prices is no approximation.
void FixPt::RoundFraction(int decimals, int rounding, bool guardDigitsOff) {
  if (IsNaN()) return;
  FixPt room;
  FixPt const& shown = guardDigitsOff ? WithoutGuardDigits(room) : *this;
  std::uint64_t limbs[2];
  DecimalDigits value(shown.View(limbs));
  int const position = -std::clamp(decimals, -2 * kMaxIntegerDigits, 4 * kMaxIntegerDigits);
  bool const cut = value.RoundAt(position, static_cast<DecimalDigits::Rounding>(rounding));
  // Guard digits taken off must be stored even if nothing else was cut: a rounded 2.99999 with
  // precision 3 becomes 3 in `shown`, and rounding that to 0 decimals takes nothing away.
  if (cut || &shown != this) SetDigits(value, mScale.flags & kRounded);
}

void FixPt::Split(FixPt& whole, FixPt& fraction) const {
  // A copy, since `whole` or `fraction` may be this number.
  FixPt const number(*this);
  whole = number;
  whole.Truncate(0);
  number.Subtract(whole, fraction);
}

std::int64_t FixPt::AsLongLong() const {
  constexpr std::int64_t kLimit = std::numeric_limits<std::int64_t>::max();
  if (IsNaN()) return 0;
  if (!(mScale.flags & (kLong | kRounded)) && mScale.exponent == 0) return mCoefficient;
  FixPt whole(*this);
  whole.Truncate(0);
  std::uint64_t room[2];
  DecimalView const view = whole.View(room);
  if (view.count == 0) return 0;
  // More than two limbs mean 10^36 or more; 2^64 serves for these, as it too lies above the limit.
  UInt128 const magnitude = view.End() > 2 ? UInt128(1) << 64 : UInt128(view.At(1)) * kLimbBase + view.At(0);
  if (magnitude > static_cast<std::uint64_t>(kLimit)) return view.negative ? -kLimit - 1 : kLimit;
  auto const value = static_cast<std::int64_t>(magnitude);
  return view.negative ? -value : value;
}

std::int32_t FixPt::AsLong() const {
  constexpr std::int64_t kLowest = std::numeric_limits<std::int32_t>::min();
  constexpr std::int64_t kHighest = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(std::clamp(AsLongLong(), kLowest, kHighest));
}

std::uint32_t FixPt::ToUInt32() const {
  constexpr std::int64_t kHighest = std::numeric_limits<std::uint32_t>::max();
  return static_cast<std::uint32_t>(std::clamp<std::int64_t>(AsLongLong(), 0, kHighest));
}

double FixPt::AsFloat() const {
  constexpr std::uint64_t kExactlyHeld = 1ull << 53;
  if (IsNaN()) return std::numeric_limits<double>::quiet_NaN();
  // Both operands are exact as doubles, so the one division rounds correctly: 123.45 is 12345 /
  // 100.
  if (!IsLong() && GetMagnitude() < kExactlyHeld && mScale.exponent >= -18 && mScale.exponent <= 0) {
    return static_cast<double>(mCoefficient) / static_cast<double>(kPower10[-mScale.exponent]);
  }
  unistring const text = GetFormattedText(kFormatExponent, 0, Separators());
  char bytes[2 * DecimalDigits::kLongest * kLimbDigits];
  std::copy(text.begin(), text.end(), bytes);
  double value = 0;
  // Out of range, from_chars leaves `value` alone, so the place of the top digit tells too large
  // from too small.
  if (std::from_chars(bytes, bytes + text.size(), value).ec != std::errc::result_out_of_range) return value;
  std::uint64_t room[2];
  value = View(room).Top() > 0 ? std::numeric_limits<double>::infinity() : 0.0;
  return IsNegative() ? -value : value;
}

int FixPt::GetDecimalPlaces() const {
  FixPt room;
  std::uint64_t limbs[2];
  DecimalView const view = WithoutGuardDigits(room).View(limbs);
  return view.count == 0 ? 0 : std::max(0, -view.Bottom());
}

int FixPt::GetIntegerGroups() const {
  FixPt room;
  std::uint64_t limbs[2];
  DecimalView const view = WithoutGuardDigits(room).View(limbs);
  // Rounds up: 1234567890 has 10 digits and takes 2 groups. Below one the top is 0 or less, which
  // gives 0.
  return view.count == 0 ? 0 : std::max(0, (view.Top() + kGroupDigits - 1) / kGroupDigits);
}

int FixPt::GetFractionGroups() const { return (GetDecimalPlaces() + kGroupDigits - 1) / kGroupDigits; }

std::uint32_t FixPt::GetDigit(int group) const {
  constexpr int kNoGroup = 200;
  if (group > kNoGroup || group < -kNoGroup) return 0;
  if (mScale.flags == kNumber) {
    // Group 0 holds the nine digits before the point and group -1 the nine behind it. For
    // 12345.678, coefficient 12345678 with exponent -3, group 0 has shift 3 and gives 12345; group
    // -1 has shift -6, so the last 3 digits are taken and multiplied by 10^6: 678000000.
    int const shift = group * kGroupDigits - mScale.exponent;
    std::uint64_t const coefficient = GetMagnitude();
    if (shift > 0)
      return shift < kLimbDigits
                 ? static_cast<std::uint32_t>(DivideByPower10(coefficient, shift) % sPower10[9])
                 : 0;
    if (shift <= -kGroupDigits) return 0;
    return static_cast<std::uint32_t>(coefficient % sPower10[kGroupDigits + shift]) * sPower10[-shift];
  }
  FixPt room;
  std::uint64_t limbs[2];
  DecimalView const view = WithoutGuardDigits(room).View(limbs);
  // Two groups to a limb, rounded down below zero: groups -1 and -2 both lie in limb -1, the first
  // in its upper half.
  int const place = group >= 0 ? group / 2 : -((1 - group) / 2);
  std::uint64_t const limb = view.At(place);
  return static_cast<std::uint32_t>(group - 2 * place == 1 ? limb / sPower10[9] : limb % sPower10[9]);
}

void FixPt::Set(bool negative, std::span<std::uint8_t const> integerDigits,
                std::span<std::uint8_t const> fractionDigits) {
  // Not std::vector: this is called for each number key that is read back.
  std::size_t const total = integerDigits.size() + fractionDigits.size();
  // Up to 18 digits fit into the coefficient as they come: 12 and 5 give 125 with exponent -1.
  if (total <= static_cast<std::size_t>(kLimbDigits)) {
    std::uint64_t coefficient = 0;
    for (std::uint8_t digit : integerDigits) coefficient = coefficient * 10 + digit;
    for (std::uint8_t digit : fractionDigits) coefficient = coefficient * 10 + digit;
    SetShort(negative, coefficient, -static_cast<int>(fractionDigits.size()), 0);
    return;
  }
  DigitReader reader(static_cast<long long>(integerDigits.size()));
  for (std::uint8_t digit : integerDigits) reader.Add(digit);
  for (std::uint8_t digit : fractionDigits) reader.Add(digit);
  DecimalDigits value;
  if (!reader.Finish(value)) {
    SetToNaN();
    return;
  }
  value.negative = negative;
  SetDigits(value, value.inexact);
}

}  // namespace Velmar
