#include <algorithm>

#include "support/DecimalDigits.h"
#include "support/Error.h"
#include "support/FixPt.h"

namespace Velmar {

namespace {

constexpr int kShortDigits = 18;

// value * 10^digits stays below 10^18.
bool CanShift(std::uint64_t value, int digits) noexcept {
  return digits < kShortDigits && value < kPower10[kShortDigits - digits];
}

}  // namespace

void FixPt::AddUnaligned(FixPt const& b, int negative, FixPt& result) const {
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return;
  }
  std::uint8_t const rounded = (mFlags | b.mFlags) & kRounded;
  if (!IsLong() && !b.IsLong()) {
    std::uint64_t x = mCoefficient, y = b.mCoefficient;
    int const distance = mExponent - b.mExponent;
    int const exponent = std::min(mExponent, b.mExponent);
    bool const fits = distance >= 0 ? CanShift(x, distance) : CanShift(y, -distance);
    if (fits && exponent <= kHighestSafeExponent) {
      (distance >= 0 ? x : y) *= kPower10[distance >= 0 ? distance : -distance];
      bool const negativeX = mFlags & kNegative, negativeY = negative != 0;
      std::uint64_t const sum = negativeX == negativeY ? x + y : x > y ? x - y : y - x;
      bool const negativeSum = negativeX == negativeY || x > y ? negativeX : negativeY;
      // A rounded sum that the precision may have to cut goes the long way.
      if (sum < kShortLimit && (!rounded || sum < kPower10[std::min<int>(result.mPrecision, kShortDigits)])) {
        result.SetShort(negativeSum, sum, exponent, rounded);
        return;
      }
    }
  }
  std::uint64_t roomX[2], roomY[2];
  DecimalView y = b.View(roomY);
  y.negative = negative != 0;
  DecimalDigits sum;
  sum.SetSum(View(roomX), y);
  if (!rounded) {
    result.SetDigits(sum, false);
    return;
  }
  int const digits = std::max(CountTrueDigits(result.mPrecision), b.CountTrueDigits(result.mPrecision));
  result.SetRounded(sum, digits, true);
}

void FixPt::Multiply(FixPt const& b, FixPt& result) const {
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return;
  }
  std::uint8_t const rounded = (mFlags | b.mFlags) & kRounded;
  bool const negative = (mFlags ^ b.mFlags) & kNegative;
  int const precision = result.mPrecision;
  if (!IsLong() && !b.IsLong()) {
    int const exponent = mExponent + b.mExponent;
    UInt128 const product = UInt128(mCoefficient) * b.mCoefficient;
    bool const inRange = exponent >= -kMaxIntegerDigits && exponent <= kHighestSafeExponent;
    // Whole products are never cut.
    int const exactDigits =
        exponent >= 0 ? kShortDigits : std::min(precision + result.mExtraPrecision, kShortDigits);
    if (inRange && product < kPower10[exactDigits]) {
      result.SetShort(negative, static_cast<std::uint64_t>(product), exponent, rounded);
      return;
    }
    int const digits = std::max({precision, CountTrueDigits(precision), b.CountTrueDigits(precision)});
    int const keep = digits + result.mExtraPrecision;
    if (inRange && keep <= kShortDigits) {
      std::uint64_t low;
      std::uint64_t const high = SplitLimb(product, low);
      int const cut = (high == 0 ? CountDigits(low) : kShortDigits + CountDigits(high)) - keep;
      if (cut > 0 && cut <= kShortDigits && exponent + cut <= 0) {
        std::uint64_t const kept = DivideByPower10(low, cut);
        std::uint64_t const lost = low - kept * kPower10[cut];
        std::uint64_t coefficient = high * kPower10[kShortDigits - cut] + kept;
        int newExponent = exponent + cut;
        if (lost >= kPower10[cut] / 2 && ++coefficient == kShortLimit) {
          coefficient /= 10;
          ++newExponent;
        }
        bool const inexact = rounded || lost != 0;
        if (inexact) result.mPrecision = static_cast<std::uint16_t>(digits);
        result.SetShort(negative, coefficient, newExponent, inexact ? kRounded : 0);
        return;
      }
    }
  }
  std::uint64_t roomX[2], roomY[2];
  DecimalDigits product;
  product.SetProduct(View(roomX), b.View(roomY));
  int const digits = std::max(CountTrueDigits(precision), b.CountTrueDigits(precision));
  result.SetRounded(product, digits, rounded);
}

int FixPt::Divide(FixPt const& b, FixPt& result) const {
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (b.IsZero()) {
    result.SetToNaN();
    return kErrorDivisionByZero;
  }
  bool const rounded = (mFlags | b.mFlags) & kRounded;
  std::uint64_t roomX[2], roomY[2];
  DecimalView const x = View(roomX), y = b.View(roomY);
  int const precision = result.mPrecision;
  int const digits = std::max({precision, CountTrueDigits(precision), b.CountTrueDigits(precision)});
  // Integer digits are never cut, so a large quotient may need more than the precision.
  int const integerDigits = x.count == 0 ? 0 : x.Top() - y.Top() + 1;
  int const needed = std::max(digits + result.mExtraPrecision, integerDigits) + 1;
  DecimalDigits quotient;
  quotient.SetQuotient(x, y, std::min(needed, 3 * kMaxIntegerDigits) / kLimbDigits + 2);
  return result.SetRounded(quotient, digits, rounded);
}

int FixPt::Mod(FixPt const& b, FixPt& result) const {
  if (IsNaN() || b.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (b.IsZero()) {
    result.SetToNaN();
    return kErrorDivisionByZero;
  }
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
  return result.SetDigits(rest, (x.mFlags | y.mFlags) & kRounded);
}

}  // namespace Velmar
