#include <algorithm>

#include "support/DecimalDigits.h"
#include "support/Error.h"
#include "support/FixPt.h"

namespace Velmar {

namespace {

constexpr int kShortDigits = kLimbDigits;

}  // namespace

// Short numbers meet in 128 bits: 18 digits times 18 digits, or shifted by as many, have room there.

void FixPt::AddUnaligned(FixPt const& b, bool subtract, FixPt& result) const {
  // Prices and the like: one of them gets as many decimals as the other.
  auto const [lowest, highest] = std::minmax({mScale.exponent, b.mScale.exponent});
  if ((mScale.flags | b.mScale.flags) == kNumber && highest <= 0 && lowest > -kShortDigits) {
    int const apart = mScale.exponent - b.mScale.exponent;
    std::int64_t x, y, sum;
    if (!__builtin_mul_overflow(mCoefficient, static_cast<std::int64_t>(kPower10[std::max(apart, 0)]), &x) &&
        !__builtin_mul_overflow(b.mCoefficient, static_cast<std::int64_t>(kPower10[std::max(-apart, 0)]),
                                &y) &&
        !(subtract ? __builtin_sub_overflow(x, y, &sum) : __builtin_add_overflow(x, y, &sum)) &&
        sum > -static_cast<std::int64_t>(kShortLimit) && sum < static_cast<std::int64_t>(kShortLimit)) {
      result.SetShort(sum < 0, static_cast<std::uint64_t>(sum < 0 ? -sum : sum), lowest, 0);
      return;
    }
  }
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return;
  }
  bool const rounded = (mScale.flags | b.mScale.flags) & kRounded;
  int const precision = result.mPrecision;
  int digits = 0;
  if (rounded) digits = std::max(CountTrueDigits(precision), b.CountTrueDigits(precision));

  // Where all true digits go off, the others tell nothing: 5/3 * 3 - 5 is 0. An exact number may go on behind them.
  auto const findLastTrueDigit = [&] {
    int const last = std::max(FindLastTrueDigit(), b.FindLastTrueDigit());
    auto const goesOn = [&](FixPt const& x) { return !x.IsRounded() && x.GetDecimalPlaces() > -last; };
    return last != kNoDigit && (goesOn(*this) || goesOn(b)) ? kNoDigit : last;
  };
  auto const dropRest = [&](int lastDigit) {
    if (lastDigit == kNoDigit || result.IsNaN() || result.IsZero()) return;
    std::uint64_t room[2];
    DecimalDigits rest(result.View(room));
    if (rest.Top() > lastDigit) return;
    rest.RoundAt(lastDigit);
    if (rest.IsZero()) result.SetShort(false, 0, 0, kRounded);
  };

  int const distance = mScale.exponent - b.mScale.exponent;
  if (!((mScale.flags | b.mScale.flags) & kLong) && distance > -kShortDigits && distance < kShortDigits) {
    Int128 const x = Int128(mCoefficient) * static_cast<std::int64_t>(kPower10[std::max(distance, 0)]);
    Int128 const y = Int128(b.mCoefficient) * static_cast<std::int64_t>(kPower10[std::max(-distance, 0)]);
    Int128 const sum = subtract ? x - y : x + y;
    Int128 const magnitude = sum < 0 ? -sum : sum;
    bool const goesOff = rounded && magnitude < (x < 0 ? -x : x) / 8;
    int const lastDigit = goesOff ? findLastTrueDigit() : kNoDigit;
    std::uint64_t low;
    std::uint64_t const high = SplitLimb(static_cast<UInt128>(magnitude), low);
    int const keep = rounded ? digits + result.mExtraPrecision : 0;
    if (rounded) result.mPrecision = static_cast<std::uint16_t>(digits);
    result.SetWide(sum < 0, high, low, std::min(mScale.exponent, b.mScale.exponent), keep, rounded);
    dropRest(lastDigit);
    return;
  }

  std::uint64_t roomX[2], roomY[2];
  DecimalView const x = View(roomX);
  DecimalView y = b.View(roomY);
  y.negative ^= subtract;
  DecimalDigits sum;
  sum.SetSum(x, y);
  if (rounded) {
    bool const goesOff = x.count != 0 && !sum.IsZero() && sum.Top() < x.Top();
    int const lastDigit = goesOff ? findLastTrueDigit() : kNoDigit;
    result.SetRounded(sum, digits, true);
    dropRest(lastDigit);
  } else {
    result.SetDigits(sum, false);
  }
}

void FixPt::MultiplyLong(FixPt const& b, FixPt& result) const {
  std::uint8_t const flags = mScale.flags | b.mScale.flags;
  if (flags & kNaN) {
    result.SetToNaN();
    return;
  }
  std::uint8_t const rounded = flags & kRounded;
  if (flags & kLong) {
    std::uint64_t roomX[2], roomY[2];
    DecimalDigits product;
    product.SetProduct(View(roomX), b.View(roomY));
    int const digits = std::max(CountTrueDigits(result.mPrecision), b.CountTrueDigits(result.mPrecision));
    result.SetRounded(product, digits, rounded);
    return;
  }

  bool const negative = (mCoefficient ^ b.mCoefficient) < 0;
  int const exponent = mScale.exponent + b.mScale.exponent;
  UInt128 const product = UInt128(GetMagnitude()) * b.GetMagnitude();
  auto low = static_cast<std::uint64_t>(product);
  std::uint64_t const high = product < kShortLimit ? 0 : SplitLimb(product, low);
  if (exponent >= 0) {  // whole products are never cut
    result.SetWide(negative, high, low, exponent, 0, rounded);
    return;
  }
  int const digits = std::max(CountTrueDigits(result.mPrecision), b.CountTrueDigits(result.mPrecision));
  int const keep = digits + result.mExtraPrecision;
  int const cut = (high == 0 ? CountDigits(low) : kShortDigits + CountDigits(high)) - keep;
  if (cut > 0 && keep <= kShortDigits && cut <= std::min(-exponent, kShortDigits) &&
      exponent >= -kMaxIntegerDigits) {
    // What is left fits a short number.
    std::uint64_t const kept = DivideByPower10(low, cut);
    std::uint64_t const lost = low - kept * kPower10[cut];
    std::uint64_t const up = 2 * lost >= kPower10[cut];
    std::uint64_t const coefficient = high * kPower10[kShortDigits - cut] + kept + up;
    if (coefficient < kShortLimit) {
      std::uint8_t const inexact = lost != 0 ? kRounded : rounded;
      if (inexact) result.mPrecision = static_cast<std::uint16_t>(digits);
      result.SetShort(negative, coefficient, exponent + cut, inexact);
      return;
    }
  }
  result.SetWide(negative, high, low, exponent, keep, rounded);
  if (result.mScale.flags & kRounded) result.mPrecision = static_cast<std::uint16_t>(digits);
}

int FixPt::Divide(FixPt const& b, FixPt& result) const {
  if (HasScaleOf(b) && b.mCoefficient != 0 && mCoefficient % b.mCoefficient == 0) {
    std::int64_t const quotient = mCoefficient / b.mCoefficient;
    result.SetShort(quotient < 0, static_cast<std::uint64_t>(quotient < 0 ? -quotient : quotient), 0, 0);
    return 0;
  }
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (b.IsZero()) {
    result.SetToNaN();
    return kErrorDivisionByZero;
  }
  bool const rounded = (mScale.flags | b.mScale.flags) & kRounded;
  bool const negative = IsNegative() != b.IsNegative();
  int const precision = result.mPrecision;
  int const digits = std::max(CountTrueDigits(precision), b.CountTrueDigits(precision));
  int const keep = digits + result.mExtraPrecision;

  if (!((mScale.flags | b.mScale.flags) & kLong) && keep <= kShortDigits && mCoefficient != 0) {
    // Shifted so that the quotient has `keep` digits or one more.
    int const shift = keep - CountDigits(GetMagnitude()) + CountDigits(b.GetMagnitude());
    int const exponent = mScale.exponent - b.mScale.exponent - shift;
    if (shift >= 0 && exponent <= 0 && exponent >= -kMaxIntegerDigits) {
      int const first = std::min(shift, kShortDigits);
      UInt128 const dividend = UInt128(GetMagnitude()) * kPower10[first] * kPower10[shift - first];
      std::uint64_t rest;
      std::uint64_t quotient = DivideWide(dividend, b.GetMagnitude(), rest);
      bool inexact = rest != 0;
      int cut = 0;
      if (quotient >= kPower10[keep] && exponent < 0) {
        cut = 1;
        std::uint64_t const last = quotient % 10;
        quotient = quotient / 10 + (last >= 5);
        inexact |= last != 0;
      } else {
        quotient += 2 * rest >= b.GetMagnitude();
      }
      if (!inexact) cut += StripZeros(quotient);
      if (quotient < kShortLimit) {
        if (inexact || rounded) result.mPrecision = static_cast<std::uint16_t>(digits);
        result.SetShort(negative, quotient, exponent + cut, inexact || rounded ? kRounded : 0);
        return 0;
      }
    }
  }

  std::uint64_t roomX[2], roomY[2];
  DecimalView const x = View(roomX), y = b.View(roomY);
  // Integer digits are never cut, so a large quotient may need more than the precision.
  int const integerDigits = x.count == 0 ? 0 : x.Top() - y.Top() + 1;
  int const needed = std::max(keep, integerDigits) + 1;
  DecimalDigits quotient;
  quotient.SetQuotient(x, y, std::min(needed, 3 * kMaxIntegerDigits) / kLimbDigits + 2);
  return result.SetRounded(quotient, digits, rounded);
}

int FixPt::Mod(FixPt const& b, FixPt& result) const {
  if (HasScaleOf(b) && b.mCoefficient != 0) {
    std::int64_t rest = mCoefficient % b.mCoefficient;
    if (rest != 0 && (rest < 0) != (b.mCoefficient < 0)) rest += b.mCoefficient;
    if (SetSum(rest, result)) return 0;
  }
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (b.IsZero()) {
    result.SetToNaN();
    return kErrorDivisionByZero;
  }
  int precision = 0;  // of the less precise one, when the divisor is no number that people see as a whole one
  if (b.FindLastTrueDigit() != kNoDigit && !b.IsWholeNumber())
    precision = FindLastTrueDigit() != kNoDigit ? std::min(mPrecision, b.mPrecision) : b.mPrecision;
  FixPt roomA, roomB;
  FixPt const& x = WithoutGuardDigits(roomA);
  FixPt const& y = b.WithoutGuardDigits(roomB);
  std::uint64_t limbsX[2], limbsY[2];
  DecimalView const dividend = x.View(limbsX), divisor = y.View(limbsY);
  // The whole quotient, exactly: its digits and those of the divisor bound the product's.
  DecimalDigits quotient, product, rest;
  int const places = dividend.count == 0 ? 1 : std::max(1, dividend.End() - divisor.End() + 1);
  quotient.SetQuotient(dividend, divisor, places);
  quotient.RoundAt(0, DecimalDigits::kTowardsZero);
  product.SetProduct(quotient, divisor);
  product.negative = !product.negative && !product.IsZero();
  rest.SetSum(dividend, product);
  if (!rest.IsZero() && rest.negative != divisor.negative) {
    DecimalDigits const towardsZero(rest);
    rest.SetSum(towardsZero, divisor);
  }
  // 1 / (1/3) is 3, and leaves nothing: not 1E-16, nor nearly another third.
  if (precision != 0 && dividend.count != 0) {
    DecimalDigits missing;
    missing.SetSum(divisor, {rest.limbs, rest.count, rest.exponent, !rest.negative});
    for (DecimalDigits part : {rest, missing}) {
      part.RoundAt(dividend.Top() - precision + 1);
      if (part.IsZero()) rest = DecimalDigits(0);
    }
  }
  return result.SetDigits(rest, (x.mScale.flags | y.mScale.flags) & kRounded);
}

}  // namespace Velmar
