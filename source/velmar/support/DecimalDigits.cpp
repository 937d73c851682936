#include "support/DecimalDigits.h"

#include <algorithm>
#include <cstring>

namespace Velmar {

namespace {

// The limb that has a place; those right of the point are negative.
int LimbOf(int place) noexcept {
  return place >= 0 ? place / kLimbDigits : -((kLimbDigits - 1 - place) / kLimbDigits);
}

}  // namespace

int StripZeros(std::uint64_t& value) noexcept {
  int zeros = 0;
  while (value % 10'000 == 0) {
    value /= 10'000;
    zeros += 4;
  }
  while (value % 10 == 0) {
    value /= 10;
    ++zeros;
  }
  return zeros;
}

int CompareMagnitudes(DecimalView const& a, DecimalView const& b) noexcept {
  if (a.count == 0 || b.count == 0) return (a.count != 0) - (b.count != 0);
  if (a.End() != b.End()) return a.End() < b.End() ? -1 : 1;
  std::uint64_t const *x = a.limbs + a.count, *y = b.limbs + b.count;
  for (int left = std::min(a.count, b.count); left > 0; --left) {
    --x, --y;
    if (*x != *y) return *x < *y ? -1 : 1;
  }
  // The lowest limb is never 0, so the longer number is the larger one.
  return (a.count > b.count) - (a.count < b.count);
}

DecimalDigits::DecimalDigits(std::uint64_t value) noexcept {
  limbs[0] = value % kLimbBase;
  limbs[1] = value / kLimbBase;
  count = 2;
  Trim();
}

DecimalDigits& DecimalDigits::operator=(DecimalDigits const& other) noexcept {
  if (this == &other) return *this;
  *this = DecimalView(other);
  inexact = other.inexact;
  return *this;
}

DecimalDigits& DecimalDigits::operator=(DecimalView const& view) noexcept {
  count = view.count;
  exponent = view.exponent;
  negative = view.negative;
  inexact = false;
  std::memcpy(limbs, view.limbs, count * sizeof(limbs[0]));
  return *this;
}

int DecimalView::Bottom() const noexcept {
  int i = 0;
  while (limbs[i] == 0) ++i;
  std::uint64_t limb = limbs[i];
  return (exponent + i) * kLimbDigits + StripZeros(limb);
}

void DecimalDigits::SetSum(DecimalView const& a, DecimalView const& b) noexcept {
  inexact = false;
  if (a.count == 0 || b.count == 0) {
    *this = a.count == 0 ? b : a;
    return;
  }
  bool const subtract = a.negative != b.negative;
  int const order = subtract ? CompareMagnitudes(a, b) : 0;
  if (subtract && order == 0) {
    count = 0;
    negative = false;
    return;
  }
  DecimalView const& x = order < 0 ? b : a;  // the larger one, when the signs differ
  DecimalView const& y = order < 0 ? a : b;
  exponent = std::min(x.exponent, y.exponent);
  count = std::max(x.End(), y.End()) - exponent;
  negative = x.negative;

  int const offsetX = x.exponent - exponent, offsetY = y.exponent - exponent;
  std::fill_n(limbs, offsetX, 0);
  std::memcpy(limbs + offsetX, x.limbs, x.count * sizeof(limbs[0]));
  std::fill(limbs + offsetX + x.count, limbs + count, 0);

  std::uint64_t* to = limbs + offsetY;
  std::uint64_t* const end = limbs + count;
  std::uint64_t carry = 0;
  if (subtract) {
    for (int i = 0; i < y.count; ++i, ++to) {
      std::uint64_t const difference = *to - y.limbs[i] - carry;
      carry = difference >> 63;
      *to = difference + (-carry & kLimbBase);
    }
    for (; carry; ++to) {
      carry = *to == 0;
      *to = carry ? kLimbBase - 1 : *to - 1;
    }
  } else {
    for (int i = 0; i < y.count; ++i, ++to) {
      std::uint64_t const sum = *to + y.limbs[i] + carry;
      carry = sum >= kLimbBase;
      *to = sum - (-carry & kLimbBase);
    }
    for (; carry && to != end; ++to) {
      carry = *to == kLimbBase - 1;
      *to = carry ? 0 : *to + 1;
    }
    if (carry) limbs[count++] = 1;
  }
  Trim();
}

void DecimalDigits::SetProduct(DecimalView const& a, DecimalView const& b) noexcept {
  inexact = false;
  if (a.count == 0 || b.count == 0) {
    count = 0;
    negative = false;
    return;
  }
  // Column by column: the products of a column are summed in 128 bits and divided once. Eight products stay
  // below 8 * 10^36, which is taken off in time for the next eight to fit.
  constexpr UInt128 kBlock = UInt128(8 * kLimbBase) * kLimbBase;
  UInt128 sum = 0;
  count = a.count + b.count;
  for (int column = 0; column < count - 1; ++column) {
    UInt128 blocks = 0;
    int const first = std::max(0, column - b.count + 1);
    std::uint64_t const* x = a.limbs + first;
    std::uint64_t const* const end = a.limbs + std::min(column + 1, a.count);
    std::uint64_t const* y = b.limbs + (column - first);
    for (; end - x >= 8; x += 8, y -= 8) {
      for (int i = 0; i < 8; ++i) sum += UInt128(x[i]) * y[-i];
      if (sum >= kBlock) {
        sum -= kBlock;
        blocks += 8 * kLimbBase;
      }
    }
    for (; x != end; ++x, --y) sum += UInt128(*x) * *y;
    sum = blocks + SplitLimb(sum, limbs[column]);
  }
  limbs[count - 1] = static_cast<std::uint64_t>(sum);
  exponent = a.exponent + b.exponent;
  negative = a.negative != b.negative;
  Trim();
}

// Long division (Knuth, volume 2, 4.3.1, algorithm D) in base 10^18.
void DecimalDigits::SetQuotient(DecimalView const& a, DecimalView const& b, int limbsWanted) noexcept {
  inexact = false;
  if (a.count == 0) {
    count = 0;
    negative = false;
    return;
  }
  // The divisor's first limb is brought to at least half the base, so that each guess is at most 2 too high.
  std::uint64_t const scale = kLimbBase / (b.limbs[b.count - 1] + 1);
  std::uint64_t divisor[kCapacity];
  std::uint64_t carry = 0;
  for (int i = 0; i < b.count; ++i) carry = SplitLimb(UInt128(b.limbs[i]) * scale + carry, divisor[i]);

  int const quotientLimbs = std::max(limbsWanted + 1, a.count - b.count + 1);
  int const dividendLimbs = quotientLimbs + b.count - 1;
  int const zeros = dividendLimbs - a.count;
  std::uint64_t rest[2 * kCapacity];
  carry = 0;
  std::fill_n(rest, zeros, 0);
  for (int i = 0; i < a.count; ++i) carry = SplitLimb(UInt128(a.limbs[i]) * scale + carry, rest[zeros + i]);
  rest[dividendLimbs] = carry;

  std::uint64_t const first = divisor[b.count - 1];
  std::uint64_t const second = b.count > 1 ? divisor[b.count - 2] : 0;
  for (int j = quotientLimbs; j-- > 0;) {
    std::uint64_t* const part = rest + j;
    UInt128 const head = UInt128(part[b.count]) * kLimbBase + part[b.count - 1];
    auto guess = static_cast<std::uint64_t>(part[b.count] >= first ? UInt128(kLimbBase - 1) : head / first);
    UInt128 remainder = head - UInt128(guess) * first;
    std::uint64_t const next = b.count > 1 ? part[b.count - 2] : 0;
    while (remainder < kLimbBase && UInt128(guess) * second > remainder * kLimbBase + next) {
      --guess;
      remainder += first;
    }
    // The products don't wait for each other's carry, so that the processor computes several at once.
    std::uint64_t borrow = 0;
    for (int i = 0; i < b.count; ++i) {
      std::uint64_t low;
      std::uint64_t const high = SplitLimb(UInt128(guess) * divisor[i], low);
      low += borrow;
      std::uint64_t const over = low >= kLimbBase;
      std::uint64_t const difference = part[i] - low + (-over & kLimbBase);
      std::uint64_t const below = difference >> 63;
      part[i] = difference + (-below & kLimbBase);
      borrow = high + over + below;
    }
    if (part[b.count] < borrow) {
      --guess;
      std::uint64_t over = 0;
      for (int i = 0; i < b.count; ++i) {
        std::uint64_t const sum = part[i] + divisor[i] + over;
        over = sum >= kLimbBase;
        part[i] = sum - (over ? kLimbBase : 0);
      }
    }
    part[b.count] = 0;
    limbs[j] = guess;
  }
  inexact = std::any_of(rest, rest + b.count, [](std::uint64_t limb) { return limb != 0; });
  count = quotientLimbs;
  exponent = a.exponent - zeros - b.exponent;
  negative = a.negative != b.negative;
  Trim();
}

void DecimalDigits::MultiplyBy(std::uint64_t factor) noexcept {
  std::uint64_t carry = 0;
  for (int i = 0; i < count; ++i) carry = SplitLimb(UInt128(limbs[i]) * factor + carry, limbs[i]);
  if (carry) limbs[count++] = carry;
  Trim();
}

void DecimalDigits::DivideBy(std::uint64_t divisor, int limbsWanted) noexcept {
  if (count == 0) return;
  if (int const missing = limbsWanted + 1 - count; missing > 0) {
    std::memmove(limbs + missing, limbs, count * sizeof(limbs[0]));
    std::fill_n(limbs, missing, 0);
    count += missing;
    exponent -= missing;
  }
  std::uint64_t rest = 0;
  for (int i = count; i-- > 0;) {
    UInt128 const value = UInt128(rest) * kLimbBase + limbs[i];
    limbs[i] = static_cast<std::uint64_t>(value / divisor);
    rest = static_cast<std::uint64_t>(value % divisor);
  }
  inexact |= rest != 0;
  Trim();
}

void DecimalDigits::ShiftDigits(int digits) noexcept {
  int const places = LimbOf(digits);
  exponent += places;
  if (int const rest = digits - places * kLimbDigits; rest != 0) MultiplyBy(kPower10[rest]);
}

bool DecimalDigits::RoundAt(int position, Rounding rounding) noexcept {
  int const place = LimbOf(position);
  int const digits = position - place * kLimbDigits;  // of the limb at `place`, cut
  int const index = place - exponent;
  if (count == 0 || index < 0 || (index == 0 && digits == 0)) return false;

  std::uint64_t const limb = index < count ? limbs[index] : 0;
  std::uint64_t const cut = limb % kPower10[digits];
  bool const lost =
      cut != 0 || std::any_of(limbs, limbs + std::min(index, count), [](std::uint64_t l) { return l != 0; });
  bool up = rounding == kAwayFromZero && lost;
  if (rounding == kHalfAway) {
    if (digits > 0)
      up = cut >= 5 * kPower10[digits - 1];
    else
      up = index <= count && limbs[index - 1] >= kLimbBase / 2;
  }
  if (!lost) return false;

  if (index < count) {
    count -= index;
    std::memmove(limbs, limbs + index, count * sizeof(limbs[0]));
    limbs[0] -= cut;
  } else {
    count = 1;
    limbs[0] = 0;
  }
  exponent = place;
  if (up) {
    std::uint64_t add = kPower10[digits];
    for (int i = 0; add != 0; ++i) {
      if (i == count) limbs[count++] = 0;
      limbs[i] += add;
      add = limbs[i] >= kLimbBase;
      if (add) limbs[i] -= kLimbBase;
    }
  }
  inexact = true;
  Trim();
  return true;
}

void DecimalDigits::KeepLimbs(int limbsWanted) noexcept {
  if (count > limbsWanted) RoundAt((exponent + count - limbsWanted) * kLimbDigits, kTowardsZero);
}

void DecimalDigits::Trim() noexcept {
  while (count > 0 && limbs[count - 1] == 0) --count;
  int zeros = 0;
  while (zeros < count && limbs[zeros] == 0) ++zeros;
  if (zeros > 0) {
    count -= zeros;
    exponent += zeros;
    std::memmove(limbs, limbs + zeros, count * sizeof(limbs[0]));
  }
  if (count == 0) {
    exponent = 0;
    negative = false;
  }
}

bool DigitReader::Start(std::uint64_t digit) noexcept {
  if (digit == 0) return false;
  if (mTooLarge || mPosition >= (DecimalDigits::kHighestPlace + 1) * kLimbDigits) {
    mTooLarge = true;
    return false;
  }
  if (mPosition < kBelow * kLimbDigits) {
    mCut = true;
    return false;
  }
  mStarted = true;
  int const position = static_cast<int>(mPosition);
  mHighest = mPlace = LimbOf(position);
  mRoom = position - mPlace * kLimbDigits + 1;
  return true;
}

void DigitReader::Flush() noexcept {
  if (mPlace >= kBelow)
    mLimbs[mPlace - kBelow] = mLimb;
  else
    mCut |= mLimb != 0;
  --mPlace;
  mLimb = 0;
  mRoom = kLimbDigits;
}

bool DigitReader::Finish(DecimalDigits& value) noexcept {
  if (mTooLarge) return false;
  if (mStarted && mRoom != kLimbDigits) {
    mLimb *= kPower10[mRoom];
    Flush();
  }
  int const lowest = mStarted ? std::max(mPlace + 1, kBelow) : mHighest + 1;
  value = DecimalView{mLimbs + (lowest - kBelow), mHighest - lowest + 1, lowest, false};
  value.inexact = mCut;
  value.Trim();
  return true;
}

}  // namespace Velmar
