#include "DocumentPrefs.h"

#include <iterator>

#include "HBStreams.h"

namespace Velmar {

// The record, numbers big-endian, keys with their length in front:
//   flags 4 · order 1 · ascending 1 · keys 0 to 2 · numbers 1 to 3, 2 each
// These were added later, and older files end before them:
//   number 2
//   number 4, 4 bytes · keys 3 and 4 · numbers 5 and 6, 2 each · key 5 · thumbnails 2 · number 7, 2

namespace {

template <class T>
bool ReadNumber(HBCharIStream& stream, T& value) {
  unsigned char bytes[sizeof(T)];
  if (!stream.read(reinterpret_cast<char*>(bytes), sizeof bytes)) return false;
  std::uint64_t number = 0;
  for (unsigned char const byte : bytes) number = number << 8 | byte;
  value = static_cast<T>(number);
  return true;
}

template <class T>
void WriteNumber(HBCharOStream& stream, T value) {
  for (int i = sizeof(T); i-- > 0;) stream.put(static_cast<char>(static_cast<std::uint64_t>(value) >> 8 * i));
}

bool ReadKey(HBCharIStream& stream, HBKey<5>& key) {
  unsigned char raw[6];
  int const length = stream.get();
  if (length < 0 || length > 5) return false;
  raw[0] = static_cast<unsigned char>(length);
  if (!stream.read(reinterpret_cast<char*>(raw + 1), length) || !HBAbstractKey::IsValid(raw)) return false;
  key = raw;
  return true;
}

void WriteKey(HBCharOStream& stream, HBKey<5> const& key) {
  stream.write(reinterpret_cast<char const*>(key.GetKeyString()),
               static_cast<std::streamsize>(key.Length() + 1));
}

bool HasMore(HBCharIStream& stream) {
  return stream.good() && stream.peek() != std::char_traits<char>::eof();
}

}  // namespace

bool DocumentPrefs::Read(HBPosition& position, HBAbstractKey const& key) {
  HBCharIStream stream(position, key);
  std::uint8_t ascending = 0;
  if (!ReadNumber(stream, flags) || !ReadNumber(stream, fieldViewOrder) || !ReadNumber(stream, ascending) ||
      !ReadKey(stream, keys[0]) || !ReadKey(stream, keys[1]) || !ReadKey(stream, keys[2]) ||
      !ReadNumber(stream, numbers[0]) || !ReadNumber(stream, numbers[1])) {
    Initialize();
    return false;
  }
  fieldViewAscending = ascending != 0;
  DocumentPrefs const usual;
  if (!ReadNumber(stream, numbers[2]) || !ReadNumber(stream, number4)) {
    numbers[2] = usual.numbers[2];
    number4 = usual.number4;
  }
  // A record that ends earlier leaves the rest as it was.
  if (HasMore(stream) && (!ReadKey(stream, keys[3]) || !ReadKey(stream, keys[4]))) keys[3] = keys[4] = KNull;
  if (HasMore(stream) && (!ReadNumber(stream, numbers5and6[0]) || !ReadNumber(stream, numbers5and6[1])))
    numbers5and6[0] = numbers5and6[1] = 0;
  if (HasMore(stream) && !ReadKey(stream, keys[5])) keys[5] = KNull;
  if (HasMore(stream) && !ReadNumber(stream, thumbnails)) thumbnails = usual.thumbnails;
  if (HasMore(stream) && !ReadNumber(stream, number7)) number7 = usual.number7;
  return true;
}

void DocumentPrefs::Write(HBPosition& position, HBAbstractKey const& key) const {
  HBCharOStream stream(position, key);
  WriteNumber(stream, flags);
  WriteNumber(stream, fieldViewOrder);
  WriteNumber(stream, static_cast<std::uint8_t>(fieldViewAscending));
  for (int i = 0; i < 3; ++i) WriteKey(stream, keys[i]);
  for (std::uint16_t const number : numbers) WriteNumber(stream, number);
  WriteNumber(stream, number4);
  WriteKey(stream, keys[3]);
  WriteKey(stream, keys[4]);
  for (std::uint16_t const number : numbers5and6) WriteNumber(stream, number);
  WriteKey(stream, keys[5]);
  WriteNumber(stream, thumbnails);
  WriteNumber(stream, number7);
}

void DocumentPrefs::TakeChanges(DocumentPrefs const& asRead, DocumentPrefs const& now) {
  auto const take = [](auto& here, auto const& before, auto const& after) {
    if (!(before == after)) here = after;
  };
  auto const takeBits = [](auto& here, auto before, auto after) {
    auto const changed = before ^ after;
    here = static_cast<decltype(before)>((here & ~changed) | (after & changed));
  };
  takeBits(flags, asRead.flags, now.flags);
  take(fieldViewOrder, asRead.fieldViewOrder, now.fieldViewOrder);
  take(fieldViewAscending, asRead.fieldViewAscending, now.fieldViewAscending);
  for (std::size_t i = 0; i < std::size(keys); ++i) take(keys[i], asRead.keys[i], now.keys[i]);
  for (std::size_t i = 0; i < std::size(numbers); ++i) take(numbers[i], asRead.numbers[i], now.numbers[i]);
  take(number4, asRead.number4, now.number4);
  for (std::size_t i = 0; i < std::size(numbers5and6); ++i)
    take(numbers5and6[i], asRead.numbers5and6[i], now.numbers5and6[i]);
  take(thumbnails, asRead.thumbnails, now.thumbnails);
  takeBits(number7, asRead.number7, now.number7);
}

}  // namespace Velmar
