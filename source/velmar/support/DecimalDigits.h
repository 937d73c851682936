#pragma once

#include <array>
#include <bit>
#include <cstdint>

namespace Velmar {

// The arithmetic behind FixPt's longer numbers. A number is a row of limbs, each holding 18 decimal digits,
// the least significant first; a limb's place is a power of 10^18. So the digits of two numbers are always
// aligned, and cutting, printing and making keys need no division by large powers of ten.

constexpr int kLimbDigits = 18;
constexpr std::uint64_t kLimbBase = 1'000'000'000'000'000'000;

constexpr std::array<std::uint64_t, 20> kPower10 = [] {
  std::array<std::uint64_t, 20> powers{1};
  for (std::size_t i = 1; i < powers.size(); ++i) powers[i] = powers[i - 1] * 10;
  return powers;
}();

__extension__ using UInt128 = unsigned __int128;
__extension__ using Int128 = __int128;

// Digits of a number, 0 for zero.
inline int CountDigits(std::uint64_t value) noexcept {
  int const guess = (64 - std::countl_zero(value)) * 1233 >> 12;
  return guess + (value >= kPower10[guess]);
}

// Takes the zeros off the end of a value other than 0; returns how many there were.
int StripZeros(std::uint64_t& value) noexcept;

// value / 10^digits for a value below 10^18 and 1 to 18 digits; a division by a variable takes several times
// as long.
inline std::uint64_t DivideByPower10(std::uint64_t value, int digits) noexcept {
  struct Reciprocal {
    std::uint64_t factor;
    int shift;
  };
  static constexpr std::array<Reciprocal, 19> kReciprocals = [] {
    std::array<Reciprocal, 19> table{};
    for (int i = 1; i <= 18; ++i) {
      // 2^(60 + bits) / 10^i, rounded up, is exact for values below 2^60.
      int const bits = 64 - std::countl_zero(kPower10[i] - 1);
      table[i] = {static_cast<std::uint64_t>((UInt128(1) << (60 + bits)) / kPower10[i] + 1), bits - 4};
    }
    return table;
  }();
  Reciprocal const& r = kReciprocals[digits];
  return static_cast<std::uint64_t>(UInt128(value) * r.factor >> 64) >> r.shift;
}

// Splits a value below 2^64 * 10^18 at 10^18 with two multiplications (Moller and Granlund, "Improved
// division by invariant integers").
inline std::uint64_t SplitLimb(UInt128 value, std::uint64_t& rest) noexcept {
  constexpr int kShift = 4;  // brings the divisor's highest bit to the top
  constexpr std::uint64_t kDivisor = kLimbBase << kShift;
  constexpr auto kInverse = static_cast<std::uint64_t>(~UInt128(0) / kDivisor);
  value <<= kShift;
  UInt128 const estimate = UInt128(kInverse) * static_cast<std::uint64_t>(value >> 64) + value;
  std::uint64_t quotient = static_cast<std::uint64_t>(estimate >> 64) + 1;
  std::uint64_t remainder = static_cast<std::uint64_t>(value) - quotient * kDivisor;
  // As often as not: without a branch.
  std::uint64_t const tooHigh = remainder > static_cast<std::uint64_t>(estimate) ? ~std::uint64_t(0) : 0;
  quotient += tooHigh;
  remainder += tooHigh & kDivisor;
  if (remainder >= kDivisor) [[unlikely]] {
    ++quotient;
    remainder -= kDivisor;
  }
  rest = remainder >> kShift;
  return quotient;
}

// The quotient must have room in 64 bits: then the processor divides in one step.
inline std::uint64_t DivideWide(UInt128 value, std::uint64_t divisor, std::uint64_t& rest) noexcept {
#ifdef __x86_64__
  std::uint64_t quotient;
  __asm__("divq %4"
          : "=a"(quotient), "=d"(rest)
          : "a"(static_cast<std::uint64_t>(value)), "d"(static_cast<std::uint64_t>(value >> 64)), "r"(divisor)
          : "cc");
  return quotient;
#else
  rest = static_cast<std::uint64_t>(value % divisor);
  return static_cast<std::uint64_t>(value / divisor);
#endif
}

// Someone else's limbs.
struct DecimalView {
  std::uint64_t const* limbs;
  int count;     // 0 for zero; else neither the highest nor the lowest limb is 0
  int exponent;  // place of limbs[0]
  bool negative;

  int End() const noexcept { return exponent + count; }
  // The number is below 10^Top and at least a tenth of it.
  int Top() const noexcept { return (End() - 1) * kLimbDigits + CountDigits(limbs[count - 1]); }
  // The power of ten of the last digit that is not 0.
  int Bottom() const noexcept;
  std::uint64_t At(int place) const noexcept {
    return place >= exponent && place < End() ? limbs[place - exponent] : 0;
  }
};

int CompareMagnitudes(DecimalView const& a, DecimalView const& b) noexcept;

// A number while it is computed. Lives on the stack: the range of FixPt bounds its size.
struct DecimalDigits {
  static constexpr int kLowestPlace = -60;  // digits below 10^-1080 are rounded away
  static constexpr int kHighestPlace = 22;
  static constexpr int kLongest = kHighestPlace - kLowestPlace + 1;
  static constexpr int kCapacity = 2 * kLongest + 4;  // room for a product

  int count = 0;
  int exponent = 0;
  bool negative = false;
  bool inexact = false;  // digits other than 0 were cut
  std::uint64_t limbs[kCapacity];

  DecimalDigits() noexcept {}
  DecimalDigits(std::uint64_t value) noexcept;
  explicit DecimalDigits(DecimalView const& view) noexcept { *this = view; }
  DecimalDigits(DecimalDigits const& other) noexcept { *this = other; }
  DecimalDigits& operator=(DecimalDigits const& other) noexcept;
  DecimalDigits& operator=(DecimalView const& view) noexcept;

  operator DecimalView() const noexcept { return {limbs, count, exponent, negative}; }
  bool IsZero() const noexcept { return count == 0; }
  int Top() const noexcept { return DecimalView(*this).Top(); }
  int Bottom() const noexcept { return DecimalView(*this).Bottom(); }
  bool IsWhole() const noexcept { return count == 0 || Bottom() >= 0; }

  // Operands may not be this object itself.
  void SetSum(DecimalView const& a, DecimalView const& b) noexcept;
  void SetProduct(DecimalView const& a, DecimalView const& b) noexcept;
  // At least `limbsWanted` limbs of the quotient, the rest cut off.
  void SetQuotient(DecimalView const& a, DecimalView const& b, int limbsWanted) noexcept;

  void MultiplyBy(std::uint64_t factor) noexcept;  // below 10^18
  void DivideBy(std::uint64_t divisor, int limbsWanted) noexcept;
  void ShiftDigits(int digits) noexcept;  // times 10^digits, either way

  enum Rounding { kHalfAway, kTowardsZero, kAwayFromZero };
  // Cuts the digits below 10^position; false when there were none but 0.
  bool RoundAt(int position, Rounding rounding = kHalfAway) noexcept;
  void KeepLimbs(int limbsWanted) noexcept;  // cuts the lower ones
  void Trim() noexcept;                      // takes off limbs of 0 at both ends
};

// Collects single digits, the most significant first, however many there are.
class DigitReader {
public:
  // `top` digits stand before the decimal point.
  explicit DigitReader(long long top) noexcept : mPosition(top) {}

  void Add(std::uint64_t digit) noexcept {
    --mPosition;
    if (!mStarted && !Start(digit)) return;
    mLimb = mLimb * 10 + digit;
    if (--mRoom == 0) Flush();
  }
  // False when the number is too large.
  bool Finish(DecimalDigits& value) noexcept;

private:
  bool Start(std::uint64_t digit) noexcept;
  void Flush() noexcept;

  static constexpr int kBelow = DecimalDigits::kLowestPlace - 1;  // one place more, to round by

  long long mPosition;  // of the last digit, as a power of ten
  bool mStarted = false;
  bool mTooLarge = false;
  bool mCut = false;
  int mRoom = 0;  // digits that still go into mLimb
  int mPlace = 0;
  int mHighest = kBelow - 1;
  std::uint64_t mLimb = 0;
  std::uint64_t mLimbs[DecimalDigits::kHighestPlace - kBelow + 1];
};

}  // namespace Velmar
