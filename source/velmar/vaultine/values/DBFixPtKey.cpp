#include <algorithm>

#include "DBMetaTree.h"

namespace Velmar {

// Keys of numbers and of points in time. These bytes stand in files and never change.
//
// A number: [n + 1][n][e, 2 bytes][digits]. e is the count of all integer digits, with the top bit set; the
// digits follow from the first that is not 0, each as a nibble one higher than itself, at most 200. Negative
// numbers have e and all digits complemented, with FF at the end when the last byte is full; so have positive
// ones in a descending key.
//      0    03 02 80 00        1.5   04 03 80 01 26         -5   04 03 7F FE 9F
//     12    04 03 80 02 23    0.05   04 03 80 00 16        -12   05 04 7F FD DC FF
//
// A point in time: [n + 1][n][date, 3 bytes][seconds since midnight as above, from e on]. The date is 13 bits
// of the year below a set bit, 4 of the month and 6 of the day; without a date 80 00 00; complemented in a
// descending key. Days of later years than 8063 have keys of that one: the next would sort behind KInvalidEntry.

namespace {

constexpr std::uint32_t kMostDigits = 200;
constexpr std::int16_t kLastYear = 8063;

class Digits {
public:
  // 9 digits of the number; `more` tells whether any of those that follow count.
  void AddGroup(std::uint32_t group, bool isFraction, bool more) noexcept {
    for (int place = 8; place >= 0; --place) {
      std::uint32_t const rest = group % FixPt::sPower10[place + 1];
      if (isFraction && !more && rest == 0) return;
      std::uint8_t const digit = static_cast<std::uint8_t>(rest / FixPt::sPower10[place]);
      if (!isFraction && mCount == 0 && digit == 0) continue;
      if (!isFraction) ++mIntegers;
      if (mCount < kMostDigits) mDigits[mCount++] = digit;
    }
  }

  void Write(HBAbstractKey& key, bool inverted) const noexcept {
    unsigned char* const bytes = key.GetKeyString();
    std::uint32_t length = 2;
    std::uint16_t const size = static_cast<std::uint16_t>(inverted ? mIntegers ^ 0x7FFF : mIntegers | 0x8000);
    bytes[2] = static_cast<unsigned char>(size >> 8);
    bytes[3] = static_cast<unsigned char>(size);
    unsigned char const flip = inverted ? 0xFF : 0;
    for (std::uint32_t i = 0; i < mCount; i += 2) {
      unsigned const low = i + 1 < mCount ? mDigits[i + 1] + 1u : 0;
      bytes[2 + length++] = static_cast<unsigned char>(((mDigits[i] + 1u) << 4 | low) ^ flip);
    }
    if (inverted && mCount % 2 == 0) bytes[2 + length++] = 0xFF;
    bytes[0] = static_cast<unsigned char>(length + 1);
    bytes[1] = static_cast<unsigned char>(length);
  }

private:
  std::uint8_t mDigits[kMostDigits];
  std::uint32_t mCount = 0;
  std::uint32_t mIntegers = 0;
};

constexpr HBKey<3> kZero{3, 2, 0x80, 0x00};

}  // namespace

void DBFixPtKey::Set(FixPt const& number, bool descending) {
  int const sign = number.Sign();
  if (sign == 0) {
    *this = kZero;
    return;
  }
  Digits digits;
  for (int group = number.GetIntegerGroups() - 1; group >= 0; --group)
    digits.AddGroup(number.GetDigit(group), false, false);
  int last = number.GetFractionGroups();
  while (last > 0 && number.GetDigit(-last) == 0) --last;
  for (int group = 1; group <= last; ++group) digits.AddGroup(number.GetDigit(-group), true, group < last);
  digits.Write(*this, (sign < 0) != descending);
}

void DBFixPtKey::Set(long long number, bool descending) noexcept {
  if (number == 0) {
    *this = kZero;
    return;
  }
  constexpr std::uint64_t kGroup = 1'000'000'000;
  std::uint64_t const magnitude =
      number < 0 ? 0 - static_cast<std::uint64_t>(number) : static_cast<std::uint64_t>(number);
  Digits digits;
  digits.AddGroup(static_cast<std::uint32_t>(magnitude / kGroup / kGroup), false, false);
  digits.AddGroup(static_cast<std::uint32_t>(magnitude / kGroup % kGroup), false, false);
  digits.AddGroup(static_cast<std::uint32_t>(magnitude % kGroup), false, false);
  digits.Write(*this, (number < 0) != descending);
}

FixPt::ParsingResults DBFixPtKey::Get(HBAbstractKey const& key, FixPt& number) {
  number = FixPt(FixPt::kNothing);
  if (key == DBMetaTree::KNullEntry) return FixPt::kNothing;
  std::uint32_t const length = key.Length() ? key[1] : 0;
  if (key == DBMetaTree::KInvalidEntry || key.Length() < 3 || length + 1 != key.Length())
    return FixPt::kNoNumber;
  unsigned char const* const bytes = key.GetKeyString();
  std::uint32_t const size = static_cast<std::uint32_t>(bytes[2] << 8 | bytes[3]);
  bool const negative = !(size & 0x8000);
  std::uint32_t const integers = negative ? size ^ 0x7FFF : size & 0x7FFF;

  std::uint8_t digits[2 * 255];
  std::uint32_t count = 0;
  for (std::uint32_t at = 4; at < length + 2; ++at) {
    unsigned char const pair = static_cast<unsigned char>(negative ? ~bytes[at] : bytes[at]);
    if ((pair >> 4) == 0) continue;
    digits[count++] = static_cast<std::uint8_t>((pair >> 4) - 1);
    if (pair & 15) digits[count++] = static_cast<std::uint8_t>((pair & 15) - 1);
  }
  // Of a longer number only the first digits are in the key.
  if (integers > count && count == kMostDigits && integers <= FixPt::kMaxIntegerDigits) {
    std::fill(digits + count, digits + integers, std::uint8_t{0});
    count = integers;
  }
  if (integers > count || std::any_of(digits, digits + count, [](std::uint8_t digit) { return digit > 9; }))
    return FixPt::kNoNumber;
  number.Set(negative, {digits, integers}, {digits + integers, count - integers});
  return FixPt::kNumber;
}

// --- Dates and times ---------------------------------------------------------------------------------------

void DBDateTimeKey::Set(DateTime const& value, bool descending) {
  std::uint32_t date = 0x800000;
  if (value.year != 0) {
    date = (0x2000u | (static_cast<std::uint32_t>(std::min(value.year, kLastYear)) & 0x1FFF)) << 10 |
           (static_cast<std::uint32_t>(value.month) & 15) << 6 | (static_cast<std::uint32_t>(value.day) & 63);
  }
  if (descending) date = ~date;
  unsigned char* const bytes = GetKeyString();
  bytes[0] = 4;
  bytes[1] = 3;
  bytes[2] = static_cast<unsigned char>(date >> 16);
  bytes[3] = static_cast<unsigned char>(date >> 8);
  bytes[4] = static_cast<unsigned char>(date);
  ConjoinData(DBFixPtKey(value.GetSecsSinceMidnight(), descending).GetKeyString() + 1);
}

DateTime::ParsingResults DBDateTimeKey::Get(HBAbstractKey const& key, DateTime& value) {
  value = DateTime();
  auto const result = [&](DateTime::ParsingResults results) {
    value.SetParsingResults(results);
    return results;
  };
  if (key == DBMetaTree::KNullEntry) return result(DateTime::kNothing);
  if (key.Length() < 5 || key[1] + 1u != key.Length()) return result(DateTime::kUnreadable);
  unsigned char const* const bytes = key.GetKeyString();
  HBKey<255> seconds;
  seconds.Set(bytes + 5, bytes[1] - 3);
  FixPt number;
  if (DBFixPtKey::Get(seconds, number) == FixPt::kNumber) value.SetSecsSinceMidnight(number);
  std::uint32_t const date = static_cast<std::uint32_t>(bytes[2] << 16 | bytes[3] << 8 | bytes[4]);
  int const year = static_cast<int>(date >> 10 & 0x1FFF);
  if (year != 0) value.SetDate(static_cast<int>(date >> 6 & 15), static_cast<int>(date & 63), year, true);
  return result(DateTime::kAsTyped);
}

}  // namespace Velmar
