#pragma once

#include <bit>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

class DBDataArg;
class Locale;
class SwapIStream;
class SwapOStream;
class Text;
class TextIterator;

struct DecimalDigits;
struct DecimalView;

// A decimal number: at most 400 integer digits, magnitudes from 10^-400 to below 10^400. A value of 16 bytes;
// numbers of up to 18 digits allocate nothing, longer ones share their digits. Like an int, one object is not
// for two threads at once, while copies are independent.
//
// Sums and differences are exact, and so are products that are whole or fit the precision. All other results
// are rounded, half away from zero, to the precision and the extra (guard) digits; they stay marked as
// rounded, and so does what is made from them. Integer digits are never cut. Texts, comparisons, keys and
// integers drop the guard digits first, so that 1/3 * 3 equals 1, and a difference that has no others is 0.
// Formulas calculate with two of them; a program has none before SetExtraPrecision, and gets 0.9999999999999999.
class VELMAR_EXPORT FixPt {
public:
  // What the last text held, and so the state of the number. Arithmetic takes kNothing and kNoNumber as 0.
  enum ParsingResults : std::uint8_t {
    kNothing = 0,        // the number is empty
    kNumber = 1,         // also every result of arithmetic
    kNumberAndText = 2,  // other text stands around it, or its digits are grouped as nobody groups them
    kNoNumber = 3,
    kNaN = 4,  // the error value, shown as "?"; equal to itself, above all numbers
  };

  static constexpr int kDefaultPrecision = 16;
  static constexpr int kMaxPrecision = 400;
  static constexpr int kMaxIntegerDigits = 400;

  // The separators of a number text; grouping 0 means none.
  struct Separators {
    char16_t decimal = u'.';
    char16_t grouping = 0;
  };

  constexpr FixPt() noexcept : mCoefficient(0) {}
  constexpr FixPt(ParsingResults state) noexcept : mCoefficient(0), mScale{state, 0, 0} {}
  template <std::integral T>
  FixPt(T value, int precision = kDefaultPrecision) : FixPt() {
    SetPrecision(precision);
    if constexpr (std::signed_integral<T>)
      SetInteger(value < 0,
                 value < 0 ? 0 - static_cast<std::uint64_t>(value) : static_cast<std::uint64_t>(value));
    else
      SetInteger(false, value);
  }
  // Takes the shortest text that reads back as the same double.
  FixPt(double value, int precision = kDefaultPrecision);
  FixPt(std::u16string_view text, Locale const& locale);  // of a unistring or a TextBuffer too
  explicit FixPt(TextIterator const& value);              // the iterator's value, read in its locale
  FixPt(FixPt const& other) noexcept {
    CopyFields(other);
    if (IsLong()) Share();
  }
  FixPt(FixPt&& other) noexcept {
    CopyFields(other);
    other.Forget();
  }
  ~FixPt() {
    if (IsLong()) Drop();
  }
  FixPt& operator=(FixPt const& other) noexcept {
    if (other.IsLong()) other.Share();
    if (IsLong()) Drop();
    CopyFields(other);
    return *this;
  }
  FixPt& operator=(FixPt&& other) noexcept {
    if (this == &other) return *this;
    if (IsLong()) Drop();
    CopyFields(other);
    other.Forget();
    return *this;
  }

  ParsingResults LastParsingResults() const noexcept {
    return static_cast<ParsingResults>(mScale.flags & kStateMask);
  }
  bool IsEmpty() const noexcept { return LastParsingResults() == kNothing; }
  bool IsNaN() const noexcept { return LastParsingResults() == kNaN; }
  bool IsZero() const noexcept { return !IsNaN() && (IsLong() ? false : mCoefficient == 0); }
  bool IsWholeNumber() const noexcept;  // false for the error value
  bool IsRounded() const noexcept { return mScale.flags & kRounded; }
  void SetEmpty() noexcept { SetState(kNothing); }
  void SetToNaN() noexcept { SetState(kNaN); }
  void ForgetOtherText() noexcept {
    if (LastParsingResults() == kNumberAndText) mScale.flags ^= kNumber ^ kNumberAndText;
  }

  // Precision: significant digits that rounded results keep, 1 to 400.
  int GetPrecision() const noexcept { return mPrecision + mExtraPrecision; }
  int GetExtraPrecision() const noexcept { return mExtraPrecision; }
  void SetPrecision(int digits) noexcept;
  void SetPrecision(FixPt const& other) noexcept;  // the extra digits too
  void MinPrecision(int digits) noexcept;          // raises it only
  void SetPrecisionExact(int digits);              // also rounds the value to that many digits
  void SetExtraPrecision(int digits) noexcept;
  int RemoveExtraPrecision();  // rounds the guard digits away; returns how many it kept

  // The operations that take a `result` round to the result's own precision; it may be one of the operands.
  // A result out of range is the error value. Those that return an int give 0, 14 (out of range) or 15
  // (division by zero); the result is the error value then.
  void Add(FixPt const& b, FixPt& result) const {
    if (!HasScaleOf(b) || !SetSum(mCoefficient + b.mCoefficient, result)) AddUnaligned(b, false, result);
  }
  void Subtract(FixPt const& b, FixPt& result) const {
    if (!HasScaleOf(b) || !SetSum(mCoefficient - b.mCoefficient, result)) AddUnaligned(b, true, result);
  }
  void Multiply(FixPt const& b, FixPt& result) const {
    if (!SetProduct(b, result)) MultiplyLong(b, result);
  }
  int Divide(FixPt const& b, FixPt& result) const;
  int Mod(FixPt const& b, FixPt& result) const;  // has the sign of b
  int Power(FixPt const& exponent, FixPt& result) const;
  int Exp(FixPt& result) const;
  int Ln(FixPt& result) const { return Logarithm(kNatural, result); }
  int Lg(FixPt& result) const { return Logarithm(kBase2, result); }
  int Log(FixPt& result) const { return Logarithm(kBase10, result); }
  int FallFact(FixPt const& count, FixPt& result) const;  // this * (this - 1) * ..., `count` factors
  // This is the payment or the loan; `rate` and `periods` belong to the same period.
  int Fv(FixPt const& rate, FixPt const& periods, FixPt& result) const {
    return Annuity(kFutureValue, rate, periods, result);
  }
  int Pv(FixPt const& rate, FixPt const& periods, FixPt& result) const {
    return Annuity(kPresentValue, rate, periods, result);
  }
  int Pmt(FixPt const& rate, FixPt const& periods, FixPt& result) const {
    return Annuity(kPayment, rate, periods, result);
  }
  void Pi();  // sets it, to the precision

  // In radians.
  double Sin() const;
  double Cos() const;
  double Tan() const;
  double ATan() const;
  double ATan2(FixPt const& x) const;
  double ACos() const;
  double ASin() const;

  // In place. With `guardDigitsOff` 2.9999999999999999 from a rounded result is 3 before it is cut.
  void Floor(bool guardDigitsOff = true);
  void Ceiling(bool guardDigitsOff = true);
  void Round(int decimals);     // half away from zero; below 0, places left of the point
  void Truncate(int decimals);  // towards zero
  void Abs() noexcept {
    if (IsNegative()) Negate();
  }
  void Negate() noexcept;
  int Sign() const noexcept;                        // -1, 0 or 1
  void Split(FixPt& whole, FixPt& fraction) const;  // both have the number's sign

  // Results have the first operand's precision.
  friend FixPt operator+(FixPt const& a, FixPt const& b) {
    FixPt r;
    r.SetPrecision(a);
    a.Add(b, r);
    return r;
  }
  friend FixPt operator-(FixPt const& a, FixPt const& b) {
    FixPt r;
    r.SetPrecision(a);
    a.Subtract(b, r);
    return r;
  }
  friend FixPt operator*(FixPt const& a, FixPt const& b) {
    FixPt r;
    r.SetPrecision(a);
    a.Multiply(b, r);
    return r;
  }
  friend FixPt operator/(FixPt const& a, FixPt const& b) {
    FixPt r;
    r.SetPrecision(a);
    a.Divide(b, r);
    return r;
  }
  friend FixPt operator%(FixPt const& a, FixPt const& b) {
    FixPt r;
    r.SetPrecision(a);
    a.Mod(b, r);
    return r;
  }
  FixPt operator-() const {
    FixPt r(*this);
    r.Negate();
    return r;
  }
  FixPt& operator+=(FixPt const& b) {
    Add(b, *this);
    return *this;
  }
  FixPt& operator-=(FixPt const& b) {
    Subtract(b, *this);
    return *this;
  }
  FixPt& operator*=(FixPt const& b) {
    Multiply(b, *this);
    return *this;
  }
  FixPt& operator/=(FixPt const& b) {
    Divide(b, *this);
    return *this;
  }

  int Compare(FixPt const& b) const {  // -1, 0 or 1
    if (HasScaleOf(b)) [[likely]]
      return (mCoefficient > b.mCoefficient) - (mCoefficient < b.mCoefficient);
    return CompareUnaligned(b);
  }
  friend bool operator==(FixPt const& a, FixPt const& b) {
    if (a.HasScaleOf(b)) [[likely]]
      return a.mCoefficient == b.mCoefficient;
    return a.CompareUnaligned(b) == 0;
  }
  friend bool operator<(FixPt const& a, FixPt const& b) {
    if (a.HasScaleOf(b)) [[likely]]
      return a.mCoefficient < b.mCoefficient;
    return a.CompareUnaligned(b) < 0;
  }
  friend bool operator>(FixPt const& a, FixPt const& b) { return b < a; }
  friend bool operator<=(FixPt const& a, FixPt const& b) { return !(b < a); }
  friend bool operator>=(FixPt const& a, FixPt const& b) { return !(a < b); }

  // The whole part, towards zero; the nearest limit when it does not fit. 0 for the error value.
  std::int32_t AsLong() const;
  std::int64_t AsLongLong() const;
  std::int32_t ToInt() const { return AsLong(); }
  std::uint32_t ToUInt32() const;
  double AsFloat() const;
  double AsCoord() const { return AsFloat(); }

  // The digits in groups of nine, for keys: group 0 ends at the decimal point, -1 begins behind it. Groups
  // outside the two counts are 0.
  std::uint32_t GetDigit(int group) const;
  int GetIntegerGroups() const;
  int GetFractionGroups() const;
  int GetDecimalPlaces() const;  // without trailing zeros
  static constexpr std::uint32_t sPower10[10] = {1,      10,      100,      1000,      10000,
                                                 100000, 1000000, 10000000, 100000000, 1000000000};
  // From single digits, the most significant first.
  void Set(bool negative, std::span<std::uint8_t const> integerDigits,
           std::span<std::uint8_t const> fractionDigits);

  // Raises the precision to the digits read.
  ParsingResults Set(std::u16string_view text, Separators separators);
  ParsingResults Set(std::u16string_view text, Locale const& locale);
  ParsingResults Set(TextIterator const& value, Locale const& locale);

  enum FormatOptions : unsigned {
    kFormatGeneral = 0,
    kFormatPlain = 32,
    kFormatWhole = 48,     // the whole part only
    kFormatExponent = 64,  // 1.5E-7
  };
  // Plain ASCII digits, never grouped, without trailing zeros; an empty number gives an empty text.
  void GetText(Locale const& locale, Text& text) const;
  unistring AsUnistring(Locale const& locale) const;
  unistring AsUnistring(Separators separators) const;
  // `decimals` 0 writes as many as there are, any other number exactly so many.
  unistring GetFormattedText(unsigned options, int decimals, Locale const& locale) const;
  unistring GetFormattedText(unsigned options, int decimals, Separators separators) const;
  // Replaces the separators of a number text, and nothing else.
  static void Translate(Text& text, Locale const& from, Locale const& to);

  // The binary form of formulas and files. `bytes` needs room for kMaxPolishSize; both return the bytes used,
  // ReadAsPolish 0 when they are cut short or no number.
  static constexpr int kMaxPolishSize = 4 + 255;
  int WriteAsPolish(unsigned char* bytes) const;
  int ReadAsPolish(std::span<unsigned char const> bytes);
  void WriteAsPolish(SwapOStream& stream) const;
  // False, with the stream marked as failed, when there is no number in this form.
  bool ReadAsPolish(SwapIStream& stream);
  static bool SkipAsPolish(SwapIStream& stream);

private:
  friend class DBDataArg;
  static constexpr std::uint8_t kStateMask = 0x07, kRounded = 0x08, kLong = 0x10;
  // Sign and size of a long number in one: n + 1000 when it has n integer digits, negative for a negative
  // one. Most comparisons end there.
  static constexpr int kSizeBase = 1000;
  static constexpr std::uint64_t kShortLimit = 1'000'000'000'000'000'000;
  static constexpr int kHighestSafeExponent = kMaxIntegerDigits - 18;

  // Compared as one word.
  struct Scale {
    std::uint8_t flags = kNumber;
    std::uint8_t kind = 0;      // what a value of a formula is that is no number in place, see DBDataArg
    std::int16_t exponent = 0;  // of ten; of a long number its size, see kSizeBase
  };

  // Digits beyond 18, shared by copies and never changed while shared.
  struct LongDigits;

  bool IsLong() const noexcept { return mScale.flags & kLong; }
  // In one piece, which the processor can read again at once.
  void CopyFields(FixPt const& other) noexcept {
    std::memcpy(static_cast<void*>(this), static_cast<void const*>(&other), sizeof *this);
  }
  void Forget() noexcept {
    mCoefficient = 0;
    mScale.exponent = 0;
    mScale.flags = kNumber;
  }
  void Share() const noexcept;
  void Drop() noexcept;
  void SetState(ParsingResults state) noexcept;
  void SetInteger(bool negative, std::uint64_t magnitude);
  // Rounds high * 10^18 + low, both below 10^18, to `keep` digits; 0 keeps all.
  int SetWide(bool negative, std::uint64_t high, std::uint64_t low, int exponent, int keep, bool rounded);
  void SetLong(DecimalView const& digits, std::uint8_t rounded);
  void SetShort(bool negative, std::uint64_t coefficient, int exponent, std::uint8_t rounded) noexcept {
    if (IsLong()) Drop();
    auto const magnitude = static_cast<std::int64_t>(coefficient);
    mCoefficient = negative ? -magnitude : magnitude;
    mScale.exponent = static_cast<std::int16_t>(coefficient == 0 ? 0 : exponent);
    mScale.flags = kNumber | rounded;
  }

  // Both are short and exact, with the same exponent: the common case of sums and comparisons.
  bool HasScaleOf(FixPt const& b) const noexcept {
    constexpr auto kPlain = std::bit_cast<std::uint32_t>(Scale{kNumber, 0, 0});
    constexpr auto kAllFlags = std::bit_cast<std::uint32_t>(Scale{0xFF, 0xFF, 0});
    auto const scale = std::bit_cast<std::uint32_t>(mScale);
    return scale == std::bit_cast<std::uint32_t>(b.mScale) && (scale & kAllFlags) == kPlain;
  }
  // False when the sum has more digits than a short number.
  bool SetSum(std::int64_t sum, FixPt& result) const noexcept {
    constexpr auto kLimit = static_cast<std::int64_t>(kShortLimit);
    if (sum <= -kLimit || sum >= kLimit || mScale.exponent > kHighestSafeExponent || result.IsLong())
      return false;
    result.mCoefficient = sum;
    result.mScale.exponent = mScale.exponent;
    result.mScale.flags = kNumber;
    return true;
  }
  // False when the product may have more digits than the precision keeps.
  bool SetProduct(FixPt const& b, FixPt& result) const noexcept {
    constexpr std::int64_t kLimit = 10'000'000'000'000'000;
    std::int64_t product;
    int const exponent = mScale.exponent + b.mScale.exponent;
    if ((mScale.flags | b.mScale.flags) != kNumber || result.IsLong() ||
        result.mPrecision < kDefaultPrecision ||
        __builtin_mul_overflow(mCoefficient, b.mCoefficient, &product) || product <= -kLimit ||
        product >= kLimit || exponent < -kMaxIntegerDigits || exponent > kHighestSafeExponent)
      return false;
    result.mCoefficient = product;
    result.mScale = {kNumber, 0, static_cast<std::int16_t>(exponent)};
    return true;
  }
  void MultiplyLong(FixPt const& b, FixPt& result) const;

  bool IsNegative() const noexcept { return IsLong() ? mScale.exponent < 0 : mCoefficient < 0; }
  // Of a short number.
  std::uint64_t GetMagnitude() const noexcept {
    auto const value = static_cast<std::uint64_t>(mCoefficient);
    return mCoefficient < 0 ? 0 - value : value;
  }
  int CompareUnaligned(FixPt const& b) const;
  int CompareDigits(FixPt const& b) const noexcept;

  void AddUnaligned(FixPt const& b, bool subtract, FixPt& result) const;

  // The digits as limbs; those of a short number are written to `room`.
  DecimalView View(std::uint64_t (&room)[2]) const noexcept;
  // Significant digits that are no guard digits, or `least` when there are fewer.
  int CountTrueDigits(int least) const noexcept {
    constexpr std::uint64_t kLimit = 10'000'000'000'000'000;
    return !IsLong() && GetMagnitude() < kLimit && least >= 16 ? least : CountManyDigits(least);
  }
  int CountManyDigits(int least) const noexcept;
  // The power of ten of the last digit that is true, when guard digits follow it; else kNoDigit.
  int FindLastTrueDigit() const noexcept;
  static constexpr int kNoDigit = -10 * kMaxIntegerDigits;  // below all others
  // The number without its guard digits; `room` holds it when that makes a difference.
  FixPt const& WithoutGuardDigits(FixPt& room) const;
  DecimalDigits GetDigits() const noexcept;

public:
  // As GetText, into `room` of at least 1400 units.
  std::size_t WriteText(Locale const& locale, char16_t* room) const;
  // The same as ASCII. 0 when it is none, or has no room.
  std::size_t WriteBytes(Locale const& locale, std::span<char> room) const;

private:
  // Writes a text to `room`, which has at least kLongestText units; returns its length.
  std::size_t Format(unsigned options, int decimals, Separators separators, char16_t* room) const;
  void RoundFraction(int decimals, int rounding, bool guardDigitsOff);
  // Keep the precision; both return 0 or 14.
  int SetDigits(DecimalDigits& value, bool rounded);
  int SetRounded(DecimalDigits& value, int trueDigits, bool rounded);
  int SetFunction(int error, DecimalDigits& value, int trueDigits, bool rounded);

  enum LogarithmBase { kNatural, kBase2, kBase10 };
  int Logarithm(LogarithmBase base, FixPt& result) const;
  enum AnnuityKind { kFutureValue, kPresentValue, kPayment };
  int Annuity(AnnuityKind kind, FixPt const& rate, FixPt const& periods, FixPt& result) const;

  union {
    std::int64_t mCoefficient;  // with its sign, below 10^18
    LongDigits* mLong;
  };
  Scale mScale;
  std::uint16_t mPrecision = kDefaultPrecision;
  std::uint8_t mExtraPrecision = 0;
};

static_assert(sizeof(FixPt) == 16);

}  // namespace Velmar
