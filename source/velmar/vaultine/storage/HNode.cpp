#include <algorithm>
#include <iterator>

#include "vaultine/storage/HPage.h"

namespace Velmar {

// A node: its slot byte, its sub-key, its data.
//
//   slot byte   0x20  it has children
//               0x18  length of the sub-key: 0, 1, 2 for 1, 2, 3 bytes; 3: a length byte follows, and for an
//                     empty sub-key its marker
//               0x07  length of the data: 0, 1, 2, 4, 6, 8 bytes for 0 to 5; 6 and 7: a length of one or two
//                     bytes stands before them
//   0x80, 0x40  the begin and the end of a list of nodes, one byte each
//
// The sub-key 01 with the data "hi" is 02 01 68 69.

namespace {

constexpr std::uint32_t DataCode(std::uint32_t length) noexcept {
  constexpr std::uint8_t kCodes[] = {0, 1, 2, 6, 3, 6, 4, 6, 5};
  return length < std::size(kCodes) ? kCodes[length] : length <= 255 ? 6 : 7;
}

}  // namespace

std::uint32_t HNode::CheckedSize(std::uint32_t room) const noexcept {
  if (room == 0) return 0;
  if (IsMarker()) return IsBegin() || IsEnd() ? 1 : 0;
  // The slot byte may promise a length byte that the page does not hold.
  if ((mAt[0] & 0x18) == 0x18 && room < 3) return 0;
  std::uint32_t const code = mAt[0] & 7;
  std::uint32_t const head = 1 + KeyPartLength() + (code < 6 ? 0 : code - 5);
  if (head > room) return 0;
  std::uint32_t const size = head + DataLength();
  return size <= room ? size : 0;
}

void HNode::AppendKeyTo(HBAbstractKey& key) const noexcept {
  if (std::uint32_t const length = KeyLength()) {
    key.Append(KeyBytes(), static_cast<int>(length));
  } else {
    key.Append(HBKey<2>(2, 0, EmptyKeyMarker(), 0));
  }
}

std::uint32_t HNode::SizeFor(std::uint32_t keyLength, std::uint32_t dataLength) noexcept {
  std::uint32_t const keyPart =
      keyLength >= 1 && keyLength <= 3 ? keyLength : std::max<std::uint32_t>(keyLength + 1, 2);
  std::uint32_t const code = DataCode(dataLength);
  return 1 + keyPart + (code < 6 ? 0 : code - 5) + dataLength;
}

unsigned char* HNode::Write(unsigned char* to, unsigned char const* key, std::uint32_t keyLength,
                            void const* data, std::uint32_t dataLength) noexcept {
  std::uint32_t const code = DataCode(dataLength);
  bool const implicit = keyLength >= 1 && keyLength <= 3;
  *to++ = static_cast<unsigned char>((implicit ? keyLength - 1 : 3) << 3 | code);
  if (implicit) {
    to[0] = key[0];
    if (keyLength > 1) to[1] = key[1];
    if (keyLength > 2) to[2] = key[2];
    to += keyLength;
  } else {
    *to++ = static_cast<unsigned char>(keyLength);
    std::uint32_t const keyBytes = keyLength ? keyLength : 1;
    std::memcpy(to, key, keyBytes);
    to += keyBytes;
  }
  if (code == 6) *to++ = static_cast<unsigned char>(dataLength);
  if (code == 7) {
    PutBig16(to, static_cast<std::uint16_t>(dataLength));
    to += 2;
  }
  if (dataLength) std::memcpy(to, data, dataLength);
  return to + dataLength;
}

}  // namespace Velmar
