// The binary form of a number, in formulas, caches and files.
//
//     0      u8   0 empty, 1 error value, 2 no number: nothing follows
//                 8 a number, + 1 when negative, + 2 when rounded
//     1..2   i16  exponent of ten, big-endian
//     3      u8   n
//     4..    n bytes: the coefficient, big-endian, without leading zero bytes or trailing decimal zeros
//
// -1.5 is 09 FF FF 01 0F; 0 is 08 00 00 00. A number of more than 614 digits is rounded to these: more do not
// fit 255 bytes.

#include <algorithm>

#include "support/DecimalDigits.h"
#include "support/FixPt.h"
#include "support/Streams.h"

namespace Velmar {

namespace {

constexpr unsigned char kEmptyMark = 0, kErrorMark = 1, kNoNumberMark = 2;
constexpr unsigned char kNumberMark = 8, kNegativeMark = 1, kRoundedMark = 2;
constexpr int kHeaderSize = 4;
constexpr int kMostDigits = 614;

}  // namespace

int FixPt::WriteAsPolish(unsigned char* bytes) const {
  if (IsNaN() || IsEmpty() || LastParsingResults() == kNoNumber) {
    bytes[0] = IsNaN() ? kErrorMark : IsEmpty() ? kEmptyMark : kNoNumberMark;
    return 1;
  }
  FixPt room;
  DecimalDigits value = WithoutGuardDigits(room).GetDigits();
  std::fill_n(bytes, kHeaderSize, 0);
  bytes[0] = kNumberMark;
  if (value.IsZero()) return kHeaderSize;

  bool const cut = value.RoundAt(value.Top() - kMostDigits);
  if (value.negative) bytes[0] |= kNegativeMark;
  if (cut || mScale.flags & kRounded) bytes[0] |= kRoundedMark;
  int const exponent = value.Bottom();
  value.ShiftDigits(-exponent);

  std::uint64_t words[(kMaxPolishSize + 7) / 8] = {};
  int wordCount = 0;
  for (int i = value.count; i-- > 0;) {
    std::uint64_t carry = value.limbs[i];
    for (int k = 0; k < wordCount; ++k) {
      UInt128 const product = UInt128(words[k]) * kLimbBase + carry;
      words[k] = static_cast<std::uint64_t>(product);
      carry = static_cast<std::uint64_t>(product >> 64);
    }
    if (carry != 0) words[wordCount++] = carry;
  }
  int const size = 8 * wordCount - std::countl_zero(words[wordCount - 1]) / 8;
  bytes[1] = static_cast<unsigned char>(exponent >> 8);
  bytes[2] = static_cast<unsigned char>(exponent);
  bytes[3] = static_cast<unsigned char>(size);
  for (int i = 0; i < size; ++i)
    bytes[kHeaderSize + size - 1 - i] = static_cast<unsigned char>(words[i / 8] >> (i % 8 * 8));
  return kHeaderSize + size;
}

int FixPt::ReadAsPolish(std::span<unsigned char const> bytes) {
  SetState(kNoNumber);
  if (bytes.empty()) return 0;
  unsigned char const mark = bytes[0];
  if (mark <= kNoNumberMark) {
    SetState(mark == kEmptyMark ? kNothing : mark == kErrorMark ? kNaN : kNoNumber);
    return 1;
  }
  if ((mark & ~(kNegativeMark | kRoundedMark)) != kNumberMark || bytes.size() < kHeaderSize) return 0;
  std::size_t const size = bytes[3];
  if (bytes.size() < kHeaderSize + size) return 0;
  int const exponent = static_cast<std::int16_t>(bytes[1] << 8 | bytes[2]);
  if (exponent < DecimalDigits::kLowestPlace * kLimbDigits || exponent >= kMaxIntegerDigits) return 0;

  if (size < sizeof(std::uint64_t) && exponent >= -kMaxIntegerDigits && exponent <= kHighestSafeExponent) {
    std::uint64_t coefficient = 0;
    for (std::size_t i = 0; i < size; ++i) coefficient = coefficient << 8 | bytes[kHeaderSize + i];
    SetShort(mark & kNegativeMark, coefficient, exponent, mark & kRoundedMark ? kRounded : 0);
    MinPrecision(CountDigits(coefficient));
    return kHeaderSize + static_cast<int>(size);
  }

  DecimalDigits value;
  for (std::size_t i = 0; i < size; ++i) {
    std::uint64_t carry = bytes[kHeaderSize + i];
    for (int k = 0; k < value.count; ++k)
      carry = SplitLimb((UInt128(value.limbs[k]) << 8) + carry, value.limbs[k]);
    if (carry != 0) value.limbs[value.count++] = carry;
  }
  value.Trim();
  value.negative = mark & kNegativeMark && !value.IsZero();
  int const digits = value.IsZero() ? 0 : value.Top() - value.Bottom();
  value.ShiftDigits(exponent);
  if (SetDigits(value, mark & kRoundedMark) != 0) {
    SetState(kNoNumber);
    return 0;
  }
  MinPrecision(digits);
  return kHeaderSize + static_cast<int>(size);
}

void FixPt::WriteAsPolish(SwapOStream& stream) const {
  unsigned char bytes[kMaxPolishSize];
  stream.PutBytes(bytes, static_cast<std::size_t>(WriteAsPolish(bytes)));
}

bool FixPt::ReadAsPolish(SwapIStream& stream) {
  unsigned char bytes[kMaxPolishSize];
  std::size_t size = 1;
  bytes[0] = stream.GetByte();
  if (bytes[0] >= kNumberMark && stream.GetBytes(bytes + 1, kHeaderSize - 1)) {
    size = kHeaderSize + bytes[3];
    stream.GetBytes(bytes + kHeaderSize, bytes[3]);
  }
  if (!stream.HasFailed() && ReadAsPolish({bytes, size}) != 0) return true;
  SetState(kNoNumber);
  stream.SetFailed();
  return false;
}

bool FixPt::SkipAsPolish(SwapIStream& stream) {
  unsigned char const mark = stream.GetByte();
  if (mark >= kNumberMark) {
    unsigned char rest[kHeaderSize - 1];
    if (stream.GetBytes(rest, sizeof(rest))) stream.Skip(rest[2]);
  }
  return !stream.HasFailed();
}

}  // namespace Velmar
