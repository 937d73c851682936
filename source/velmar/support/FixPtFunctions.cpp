#include <algorithm>
#include <cmath>

#include "support/DecimalDigits.h"
#include "support/Error.h"
#include "support/FixPt.h"

namespace Velmar {

namespace {

// Functions compute with two limbs more than they return, so at least 18 digits absorb the errors of the
// steps.
constexpr int kGuardLimbs = 2;
constexpr int kConstantLimbs = (FixPt::kMaxPrecision + 255) / kLimbDigits + 2 * kGuardLimbs + 2;

using Real = DecimalDigits;

int LimbsFor(int digits) noexcept {
  return std::min((digits + kLimbDigits - 1) / kLimbDigits + kGuardLimbs, kConstantLimbs - 1);
}

Real Sum(DecimalView const& a, DecimalView const& b, int limbs) noexcept {
  Real sum;
  if (a.count != 0 && b.count != 0 && std::abs(a.End() - b.End()) > limbs) {
    sum = a.End() > b.End() ? a : b;  // the other one lies below all digits that are kept
  } else {
    sum.SetSum(a, b);
  }
  sum.KeepLimbs(limbs);
  return sum;
}

Real Negative(Real value) noexcept {
  value.negative = !value.negative && !value.IsZero();
  return value;
}

Real Difference(DecimalView const& a, DecimalView const& b, int limbs) noexcept {
  return Sum(a, {b.limbs, b.count, b.exponent, !b.negative}, limbs);
}

Real Product(DecimalView const& a, DecimalView const& b, int limbs) noexcept {
  Real product;
  product.SetProduct(a, b);
  product.KeepLimbs(limbs);
  return product;
}

Real Quotient(DecimalView const& a, DecimalView const& b, int limbs) noexcept {
  Real quotient;
  quotient.SetQuotient(a, b, limbs);
  quotient.KeepLimbs(limbs);
  return quotient;
}

Real Half(Real value, int limbs) noexcept {
  value.DivideBy(2, limbs);
  return value;
}

double ToDouble(Real const& value) noexcept {
  if (value.IsZero()) return 0;
  double const low = value.count > 1 ? static_cast<double>(value.limbs[value.count - 2]) / 1e18 : 0;
  double const head = static_cast<double>(value.limbs[value.count - 1]) + low;
  double const magnitude = head * std::pow(1e18, value.exponent + value.count - 1);
  return value.negative ? -magnitude : magnitude;
}

Real FromDouble(double value) noexcept {
  Real scaled(static_cast<std::uint64_t>(std::llround(std::abs(value) * 1e15)));
  scaled.ShiftDigits(-15);
  scaled.negative = value < 0 && !scaled.IsZero();
  return scaled;
}

// log10 of the magnitude, good for estimates.
double EstimateLog10(Real value) noexcept {
  int const top = value.Top();
  value.ShiftDigits(-top);
  return top + std::log10(std::abs(ToDouble(value)));
}

// factor * (1/n + 1/(3 n^3) + 1/(5 n^5) ...), or with alternating signs: the inverse (hyperbolic) tangent.
Real ArcTangentOfInverse(std::uint64_t n, std::uint64_t factor, bool alternating) noexcept {
  Real power(factor), sum;
  power.DivideBy(n, kConstantLimbs);
  for (std::uint64_t i = 1; !power.IsZero() && power.exponent + power.count > -kConstantLimbs; i += 2) {
    Real term(power);
    term.DivideBy(i, kConstantLimbs);
    term.negative = alternating && i % 4 == 3;
    sum = Sum(sum, term, kConstantLimbs + 1);
    power.DivideBy(n * n, kConstantLimbs);
    power.KeepLimbs(kConstantLimbs);
  }
  return sum;
}

Real const& GetPi() noexcept {
  static Real const pi =
      Difference(ArcTangentOfInverse(5, 16, true), ArcTangentOfInverse(239, 4, true), kConstantLimbs);
  return pi;
}

// Both logarithms are combinations of the same three series.
Real SumOfLogarithms(std::uint64_t a, std::uint64_t b, std::uint64_t c) noexcept {
  Real const first =
      Sum(ArcTangentOfInverse(31, a, false), ArcTangentOfInverse(49, b, false), kConstantLimbs);
  return Sum(first, ArcTangentOfInverse(161, c, false), kConstantLimbs);
}

Real const& GetLn2() noexcept {
  static Real const ln2 = SumOfLogarithms(14, 10, 6);
  return ln2;
}

Real const& GetLn10() noexcept {
  static Real const ln10 = SumOfLogarithms(46, 34, 20);
  return ln10;
}

// False when the result is 10^400 or more; 0 when it is too small.
bool Exponential(Real const& x, int limbs, Real& result) noexcept {
  constexpr double kLargest = 921.1;  // ln(10^400), and a little more: the caller checks the range exactly
  double const estimate = x.IsZero() || x.Top() > 4 ? (x.negative   ? -1e4
                                                       : x.IsZero() ? 0
                                                                    : 1e4)
                                                    : ToDouble(x);
  if (estimate > kLargest) return false;
  if (estimate < -kLargest) {
    result = Real(0);
    return true;
  }
  // e^x = 10^n * (e^r)^(2^halvings), with a small r whose series is short.
  int const n = static_cast<int>(std::lround(estimate / std::log(10.0)));
  Real shift(GetLn10());
  shift.MultiplyBy(static_cast<std::uint64_t>(std::abs(n)));
  shift.negative = n > 0;
  int const work = limbs + 1;
  int const halvings = 6 + limbs;
  Real r = Sum(x, shift, work);
  r.DivideBy(1ull << halvings, work);
  r.KeepLimbs(work);

  Real sum(1), term(1);
  for (std::uint64_t i = 1; !r.IsZero(); ++i) {
    term = Product(term, r, work);
    term.DivideBy(i, work);
    term.KeepLimbs(work);
    if (term.exponent + term.count < -work) break;
    sum = Sum(sum, term, work + 1);
  }
  for (int i = 0; i < halvings; ++i) sum = Product(sum, sum, work + 1);
  sum.ShiftDigits(n);
  result = sum;
  return true;
}

// Of a number above 0.
Real NaturalLogarithm(Real const& x, int limbs) noexcept {
  int const work = limbs + 1;
  double const head = x.Top() > 1 || x.Top() < 0 ? 0 : ToDouble(x);
  bool const nearOne = head > 0.5 && head < 2;
  if (nearOne) {
    Real const distance = Difference(x, Real(1), DecimalDigits::kLongest);
    if (distance.IsZero()) return distance;
    if (distance.Top() < -8) {
      // ln(1 + d) = 2 artanh(d / (2 + d)): keeps all digits where e^y could no longer tell y from 0.
      Real const ratio = Quotient(distance, Sum(Real(2), distance, work), work);
      Real const square = Product(ratio, ratio, work);
      Real power(ratio), sum(ratio);
      for (std::uint64_t i = 3; i < 1000; i += 2) {
        power = Product(power, square, work);
        if (power.exponent + power.count < sum.exponent + sum.count - work) break;
        Real term(power);
        term.DivideBy(i, work);
        sum = Sum(sum, term, work);
      }
      sum.MultiplyBy(2);
      return sum;
    }
  }
  int const shift = nearOne ? 0 : x.Top();
  Real mantissa(x);
  mantissa.ShiftDigits(-shift);
  // Newton's iteration in Halley's form on e^y = mantissa: each step triples the digits.
  Real y = FromDouble(std::log(ToDouble(mantissa)));
  for (int digits = 14, done = 0; done < work * kLimbDigits;) {
    done = digits = digits * 3 - 2;
    int const step = std::min(work, digits / kLimbDigits + 2);
    Real power;
    Exponential(y, step, power);
    Real correction = Quotient(Difference(mantissa, power, step + 1), Sum(mantissa, power, step + 1), step);
    correction.MultiplyBy(2);
    y = Sum(y, correction, work);
  }
  Real whole(GetLn10());
  whole.MultiplyBy(static_cast<std::uint64_t>(std::abs(shift)));
  whole.negative = shift < 0;
  return Sum(y, whole, work);
}

// Of a number above 0, by Heron's iteration: each step doubles the digits.
Real SquareRoot(Real const& x, int limbs) noexcept {
  int const shift = (x.Top() + 1000) / 2 - 500;
  Real mantissa(x);
  mantissa.ShiftDigits(-2 * shift);
  Real root = FromDouble(std::sqrt(ToDouble(mantissa)));
  for (int digits = 13; digits < limbs * kLimbDigits;) {
    digits = digits * 2 - 1;
    int const step = std::min(limbs, digits / kLimbDigits + 2);
    root = Half(Sum(root, Quotient(mantissa, root, step), step + 1), step);
    root.KeepLimbs(step);
  }
  root.ShiftDigits(shift);
  // The last digits are wrong by a few units; without them an exact root is found again.
  root.RoundAt(root.Top() - (limbs - kGuardLimbs) * kLimbDigits - 9);
  Real square;
  square.SetProduct(root, root);
  root.inexact = CompareMagnitudes(square, x) != 0;
  return root;
}

// By squaring; `inexact` tells whether digits were cut.
Real WholePower(Real base, std::uint64_t exponent, int limbs) noexcept {
  Real result(1);
  bool inexact = false;
  while (true) {
    if (exponent & 1) {
      result = Product(result, base, limbs);
      inexact |= result.inexact;
    }
    exponent >>= 1;
    if (exponent == 0) break;
    base = Product(base, base, limbs);
    inexact |= base.inexact;
  }
  result.inexact = inexact;
  return result;
}

// Returns 0, 14 or 15.
int Raise(Real x, Real const& y, int limbs, Real& result) noexcept {
  constexpr double kLargestBySquaring = 1e6;
  result = Real(1);
  if (y.IsZero()) return 0;
  if (x.IsZero()) {
    result = x;
    return y.negative ? kErrorDivisionByZero : 0;
  }
  bool const whole = y.IsWhole();
  if (!whole && x.negative) return kErrorOutOfRange;
  if (whole && y.Top() <= 7 && std::abs(ToDouble(y)) <= kLargestBySquaring) {
    double const exponent = ToDouble(y);
    double const top = exponent * EstimateLog10(x);
    if (top > FixPt::kMaxIntegerDigits + 1) return kErrorOutOfRange;
    if (top < -FixPt::kMaxIntegerDigits - 1) {
      result = Real(0);
      return 0;
    }
    // Whole powers are exact, however long.
    int const room = x.IsWhole() ? std::max(limbs, FixPt::kMaxIntegerDigits / kLimbDigits + 2) : limbs;
    result = WholePower(x, static_cast<std::uint64_t>(std::abs(exponent)), room);
    if (exponent < 0) {
      bool const inexact = result.inexact;
      result = Quotient(Real(1), result, limbs);
      result.inexact |= inexact;
    }
    return 0;
  }
  Real half(5);
  half.ShiftDigits(-1);
  if (!y.negative && CompareMagnitudes(y, half) == 0) {
    result = SquareRoot(x, limbs);
    return 0;
  }
  bool const odd = whole && y.exponent == 0 && y.limbs[0] % 2 != 0;
  bool const negative = x.negative && odd;
  x.negative = false;
  Real const logarithm = NaturalLogarithm(x, limbs + 1);
  if (!Exponential(Product(logarithm, y, limbs + 1), limbs, result)) return kErrorOutOfRange;
  result.negative = negative && !result.IsZero();
  result.inexact = !logarithm.IsZero();
  return 0;
}

}  // namespace

DecimalDigits FixPt::GetDigits() const noexcept {
  std::uint64_t room[2];
  return DecimalDigits(View(room));
}

// Stores the result of a function, or the error value when there is none.
int FixPt::SetFunction(int error, DecimalDigits& value, int trueDigits, bool rounded) {
  if (error != 0) {
    SetToNaN();
    return error;
  }
  return SetRounded(value, trueDigits, rounded);
}

int FixPt::Power(FixPt const& exponent, FixPt& result) const {
  if (IsNaN() || exponent.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  FixPt room;
  Real const y = exponent.WithoutGuardDigits(room).GetDigits();
  int const digits = CountTrueDigits(result.mPrecision);
  Real power;
  int const error = Raise(GetDigits(), y, LimbsFor(digits + result.mExtraPrecision), power);
  return result.SetFunction(error, power, digits, (mScale.flags | exponent.mScale.flags) & kRounded);
}

int FixPt::Exp(FixPt& result) const {
  if (IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  int const digits = CountTrueDigits(result.mPrecision);
  Real power;
  bool const inRange = Exponential(GetDigits(), LimbsFor(digits + result.mExtraPrecision), power);
  return result.SetFunction(inRange ? 0 : kErrorOutOfRange, power, digits, !IsZero());
}

int FixPt::Logarithm(LogarithmBase base, FixPt& result) const {
  if (IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (Sign() <= 0) {
    result.SetToNaN();
    return kErrorOutOfRange;
  }
  // That of a number so near to 1 would have no true digits.
  if (*this == FixPt(1)) {
    result.SetShort(false, 0, 0, 0);
    return 0;
  }
  int const digits = CountTrueDigits(result.mPrecision);
  int const limbs = LimbsFor(digits + result.mExtraPrecision);
  Real logarithm = NaturalLogarithm(GetDigits(), limbs);
  if (base != kNatural) logarithm = Quotient(logarithm, base == kBase2 ? GetLn2() : GetLn10(), limbs);
  return result.SetFunction(0, logarithm, digits, !logarithm.IsZero());
}

int FixPt::FallFact(FixPt const& count, FixPt& result) const {
  if (IsNaN() || count.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (count.Sign() < 0 || !count.IsWholeNumber()) {
    result.SetToNaN();
    return kErrorOutOfRange;
  }
  FixPt roomA, roomB;
  FixPt product(1), factor(IsWholeNumber() ? WithoutGuardDigits(roomA) : *this),
      left(count.WithoutGuardDigits(roomB));
  product.SetPrecision(result);
  // Ends soon for any count: the product reaches 0 or leaves the range after a few hundred factors.
  for (; left.Sign() > 0 && !product.IsNaN() && !product.IsZero(); left -= 1, factor -= 1) product *= factor;
  result = std::move(product);
  return result.IsNaN() ? kErrorOutOfRange : 0;
}

int FixPt::Annuity(AnnuityKind kind, FixPt const& rate, FixPt const& periods, FixPt& result) const {
  if (IsNaN() || rate.IsNaN() || periods.IsNaN()) {
    result.SetToNaN();
    return 0;
  }
  if (rate.IsZero()) {
    if (kind == kPayment) return Divide(periods, result);
    Multiply(periods, result);
    return result.IsNaN() ? kErrorOutOfRange : 0;
  }
  Real const b = rate.GetDigits(), one(1);
  int const digits = std::max(CountTrueDigits(result.mPrecision), rate.CountTrueDigits(result.mPrecision));
  // A small rate leaves little of the power but 1, which is subtracted.
  int const limbs = LimbsFor(digits + result.mExtraPrecision + std::max(0, -b.Top()));
  FixPt room;
  Real exponent = periods.WithoutGuardDigits(room).GetDigits();
  if (kind != kFutureValue) exponent = Negative(exponent);
  Real power;
  int error = Raise(Sum(b, one, DecimalDigits::kLongest), exponent, limbs, power);
  if (error != 0) return result.SetFunction(error, power, digits, true);

  // The sum of the powers that the payments grow or shrink by.
  Real factor = kind == kFutureValue ? Difference(power, one, limbs) : Difference(one, power, limbs);
  factor = Quotient(factor, b, limbs);
  Real value;
  if (kind != kPayment)
    value = Product(GetDigits(), factor, limbs);
  else if (factor.IsZero())
    error = kErrorDivisionByZero;
  else
    value = Quotient(GetDigits(), factor, limbs);
  return result.SetFunction(error, value, digits, true);
}

void FixPt::Pi() {
  Real pi(GetPi());
  SetRounded(pi, 0, true);
}

double FixPt::Sin() const { return std::sin(AsFloat()); }
double FixPt::Cos() const { return std::cos(AsFloat()); }
double FixPt::Tan() const { return std::tan(AsFloat()); }
double FixPt::ATan() const { return std::atan(AsFloat()); }
double FixPt::ATan2(FixPt const& x) const { return std::atan2(AsFloat(), x.AsFloat()); }
double FixPt::ACos() const { return std::acos(AsFloat()); }
double FixPt::ASin() const { return std::asin(AsFloat()); }

}  // namespace Velmar
