#include "support/Exif.h"

#include <cmath>

#include "support/FixPt.h"
#include "support/PropertyList.h"

namespace Velmar {

// "II" or "MM" tells the order of the bytes, the number 42 follows, and the place of the first directory. A
// directory is a count and that many entries of 12 bytes: tag, type, number of values, and the values or,
// when they are longer than 4 bytes, their place.

namespace {

enum Tag : std::uint16_t {
  kMake = 0x010F,
  kModel = 0x0110,
  kOrientation = 0x0112,
  kHorizontalResolution = 0x011A,
  kVerticalResolution = 0x011B,
  kResolutionUnit = 0x0128,
  kModified = 0x0132,
  kCameraDirectory = 0x8769,
  kPlaceDirectory = 0x8825,
  kCreated = 0x9003,
};
// In the directory of the place the tags count anew.
enum PlaceTag : std::uint16_t { kLatitudeLetter = 1, kLatitude = 2, kLongitudeLetter = 3, kLongitude = 4 };

class ExifReader {
public:
  explicit ExifReader(std::string_view bytes) : mBytes(bytes), mIsBigEndian(bytes.substr(0, 2) == "MM") {}

  std::uint32_t Number(std::size_t at, int size) const {
    if (at > mBytes.size() || mBytes.size() - at < static_cast<std::size_t>(size)) return 0;
    std::uint32_t number = 0;
    for (int i = 0; i < size; ++i) {
      number |= std::uint32_t{static_cast<unsigned char>(mBytes[at + i])}
                << 8 * (mIsBigEndian ? size - 1 - i : i);
    }
    return number;
  }

  struct Entry {
    std::size_t at = 0;  // of its values; 0 when there is no such entry
    std::uint16_t type = 0;
    std::uint32_t count = 0;
  };

  Entry Find(std::size_t directory, std::uint16_t tag) const {
    constexpr int kSizes[] = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8};
    if (directory == 0) return {};
    std::uint32_t const count = Number(directory, 2);
    for (std::uint32_t i = 0; i < count; ++i) {
      std::size_t const at = directory + 2 + 12 * i;
      if (at + 12 > mBytes.size()) break;
      if (Number(at, 2) != tag) continue;
      Entry entry{at + 8, static_cast<std::uint16_t>(Number(at + 2, 2)), Number(at + 4, 4)};
      if (entry.type == 0 || entry.type >= std::size(kSizes)) return {};
      std::uint64_t const size = std::uint64_t{entry.count} * kSizes[entry.type];
      if (size > 4) entry.at = Number(at + 8, 4);
      return size == 0 || entry.at > mBytes.size() || size > mBytes.size() - entry.at ? Entry() : entry;
    }
    return {};
  }

  std::uint32_t GetNumber(std::size_t directory, std::uint16_t tag) const {
    Entry const entry = Find(directory, tag);
    return entry.at == 0 ? 0 : Number(entry.at, entry.type == 3 ? 2 : 4);
  }

  unistring GetText(std::size_t directory, std::uint16_t tag) const {
    Entry const entry = Find(directory, tag);
    if (entry.at == 0 || entry.type != 2) return {};
    std::string_view text = mBytes.substr(entry.at, entry.count);
    text = text.substr(0, text.find('\0'));
    while (!text.empty() && text.back() == ' ') text.remove_suffix(1);
    return unistring::FromUTF8(text);
  }

  // The i-th of several fractions; 0 for one that is none.
  double GetFraction(std::size_t directory, std::uint16_t tag, std::uint32_t i = 0) const {
    Entry const entry = Find(directory, tag);
    if (entry.at == 0 || entry.type != 5 || i >= entry.count) return 0;
    double const divisor = Number(entry.at + 8 * i + 4, 4);
    return divisor == 0 ? 0 : Number(entry.at + 8 * i, 4) / divisor;
  }

private:
  std::string_view mBytes;
  bool mIsBigEndian;
};

// "2024:05:07 13:04:05"
DateTime ReadExifTime(unistring const& text) {
  int parts[6] = {};
  std::size_t at = 0;
  for (int i = 0; i < 6; ++i) {
    int const digits = i == 0 ? 4 : 2;
    for (int n = 0; n < digits; ++n, ++at) {
      if (at >= text.size() || text[at] < u'0' || text[at] > u'9') return {};
      parts[i] = parts[i] * 10 + (text[at] - u'0');
    }
    ++at;
  }
  DateTime const time(parts[0], parts[1], parts[2], parts[3], parts[4], parts[5], 0);
  return time.IsValidTimeStamp() ? time : DateTime();
}

std::optional<double> ReadDegrees(ExifReader const& reader, std::size_t directory, std::uint16_t tag,
                                  std::uint16_t letterTag, char16_t negative) {
  ExifReader::Entry const entry = reader.Find(directory, tag);
  if (entry.at == 0 || entry.count != 3) return {};
  double const degrees = reader.GetFraction(directory, tag, 0) + reader.GetFraction(directory, tag, 1) / 60 +
                         reader.GetFraction(directory, tag, 2) / 3600;
  unistring const letter = reader.GetText(directory, letterTag);
  if (degrees > 180) return {};
  return !letter.empty() && letter[0] == negative ? -degrees : degrees;
}

std::optional<double> ReadDegrees(unistring const& text) {
  FixPt const degrees(text, Locale(Locale::FixedInternationals(Locale::kExact)));
  bool const isValid = degrees.LastParsingResults() == FixPt::kNumber && std::abs(degrees.AsFloat()) <= 180;
  return isValid ? std::optional(degrees.AsFloat()) : std::nullopt;
}

}  // namespace

void Exif::AddPropertyList(ByteBuffer const& list) {
  ForEachProperty(list, [&](std::string_view key, unistring const& text, bool) {
    if (key == "created") created = ReadExifTime(text);
    if (key == "modified") modified = ReadExifTime(text);
    if (key == "latitude") latitude = ReadDegrees(text);
    if (key == "longitude") longitude = ReadDegrees(text);
    if (key == "make") make = text;
    if (key == "model") model = text;
  });
}

Exif Exif::Read(std::string_view bytes) {
  Exif exif;
  ExifReader const reader(bytes);
  if ((bytes.substr(0, 2) != "MM" && bytes.substr(0, 2) != "II") || reader.Number(2, 2) != 42) return exif;
  std::size_t const main = reader.Number(4, 4);
  std::size_t const camera = reader.GetNumber(main, kCameraDirectory);
  std::size_t const place = reader.GetNumber(main, kPlaceDirectory);

  if (std::uint32_t const orientation = reader.GetNumber(main, kOrientation); orientation <= 8) {
    exif.orientation = static_cast<int>(orientation);
  }
  exif.make = reader.GetText(main, kMake);
  exif.model = reader.GetText(main, kModel);
  exif.modified = ReadExifTime(reader.GetText(main, kModified));
  exif.created = ReadExifTime(reader.GetText(camera, kCreated));
  exif.latitude = ReadDegrees(reader, place, kLatitude, kLatitudeLetter, u'S');
  exif.longitude = ReadDegrees(reader, place, kLongitude, kLongitudeLetter, u'W');
  std::uint32_t const unit = reader.GetNumber(main, kResolutionUnit);
  double const toInches = unit == 3 ? 2.54 : unit == 1 ? 0 : 1;
  exif.horizontalDPI = reader.GetFraction(main, kHorizontalResolution) * toInches;
  exif.verticalDPI = reader.GetFraction(main, kVerticalResolution) * toInches;
  return exif;
}

}  // namespace Velmar
