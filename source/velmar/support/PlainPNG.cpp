#include "support/PlainPNG.h"

#include <libdeflate.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>

namespace Velmar {

namespace {

// All bytes of a pixel at once: each depends on the pixel before, so that it is the order that takes the time.
using Bytes = unsigned char __attribute__((vector_size(4)));
using Parts = short __attribute__((vector_size(8)));

Parts Load(unsigned char const* from) noexcept {
  Bytes bytes;
  std::memcpy(&bytes, from, sizeof bytes);
  return __builtin_convertvector(bytes, Parts);
}

template <std::size_t kSize>
void Store(unsigned char* to, Parts parts) noexcept {
  Bytes const bytes = __builtin_convertvector(parts, Bytes);
  std::memcpy(to, &bytes, kSize);
}

Parts GetDistance(Parts difference) noexcept {
  Parts const sign = difference >> 15;
  return (difference ^ sign) - sign;
}

// Whichever is closest to left + up - corner; of equals the first.
inline Parts Predict(Parts left, Parts up, Parts corner) noexcept {
  Parts const toLeft = GetDistance(up - corner);
  Parts const toUp = GetDistance(left - corner);
  Parts const toCorner = GetDistance(left + up - corner - corner);
  Parts const isLeft = (toLeft <= toUp) & (toLeft <= toCorner);
  Parts const isUp = toUp <= toCorner;
  return (isLeft & left) | (~isLeft & ((isUp & up) | (~isUp & corner)));
}

enum Filter : unsigned char { kNone, kLeft, kUp, kMean, kClosest };

// A row has differences from what its filter makes of its neighbours. Behind each row is room for a byte.
template <std::size_t kSize>
void Restore(Filter filter, unsigned char* row, unsigned char const* above, std::size_t size) noexcept {
  Parts left{};
  Parts corner{};
  auto const restore = [&](auto const& predict) {
    for (std::size_t i = 0; i < size; i += kSize) {
      Parts const up = Load(above + i);
      left = (predict(up) + Load(row + i)) & 0xFF;
      corner = up;
      Store<kSize>(row + i, left);
    }
  };
  if (filter == kLeft) restore([&](Parts) { return left; });
  if (filter == kMean) restore([&](Parts up) { return (left + up) >> 1; });
  if (filter == kClosest) restore([&](Parts up) { return Predict(left, up, corner); });
  if (filter != kUp) return;
  for (std::size_t i = 0; i < size; ++i) row[i] = static_cast<unsigned char>(row[i] + above[i]);
}

std::size_t GetBig(std::string_view bytes) noexcept {
  std::size_t value = 0;
  for (char const byte : bytes) value = value << 8 | static_cast<unsigned char>(byte);
  return value;
}

// Behind 8 bytes each chunk has its length, its type, its data and a checksum.
std::string CollectData(std::string_view bytes) {
  std::string data;
  data.reserve(bytes.size());
  for (std::size_t at = 8; at + 12 <= bytes.size();) {
    std::size_t const size = GetBig(bytes.substr(at, 4));
    std::string_view const type = bytes.substr(at + 4, 4);
    if (size > bytes.size() - at - 12 || type == "IEND") break;
    if (type == "IDAT") data += bytes.substr(at + 8, size);
    at += size + 12;
  }
  return data;
}

void CopyRow(unsigned char const* from, bool hasAlpha, unsigned char* to, std::uint32_t width) noexcept {
  if (hasAlpha) return static_cast<void>(std::memcpy(to, from, std::size_t{4} * width));
  for (std::uint32_t x = 0; x < width; ++x, from += 3, to += 4) {
    std::memcpy(to, from, 4);
    to[3] = 255;
  }
}

}  // namespace

bool ReadPlainPNG(std::string_view bytes, ImageInfo const& info, Pixels& pixels) {
  constexpr std::size_t kMostMemory = std::size_t{256} << 20;
  std::size_t const part = info.hasAlpha ? 4 : 3;
  std::size_t const row = part * info.width;
  std::size_t const size = (row + 1) * info.height;
  if (size > kMostMemory) return false;
  auto const data = std::make_unique_for_overwrite<unsigned char[]>(size + 1);
  {
    std::string const packed = CollectData(bytes);
    std::unique_ptr<libdeflate_decompressor, void (*)(libdeflate_decompressor*)> const unpacker(
        libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    if (!unpacker || libdeflate_zlib_decompress(unpacker.get(), packed.data(), packed.size(), data.get(),
                                                size, nullptr) != LIBDEFLATE_SUCCESS)
      return false;
  }
  // So many that the next step has a choice.
  auto const getStep = [](std::uint32_t side, std::uint32_t wanted) {
    return std::max<std::uint32_t>(1, side / 2 / std::max<std::uint32_t>(1, wanted));
  };
  std::uint32_t const step = std::min(getStep(info.width, pixels.width), getStep(info.height, pixels.height));
  if (!pixels.Resize(info.width / step, info.height / step)) return false;
  PixelSums sums(info.width / step * step, pixels.width);
  std::unique_ptr<unsigned char[]> const nothing(new unsigned char[row + 1]());
  unsigned char const* above = nothing.get();
  for (std::uint32_t y = 0; y < info.height; ++y) {
    unsigned char* const filter = data.get() + (row + 1) * y;
    if (*filter > kClosest) return false;
    (info.hasAlpha ? Restore<4> : Restore<3>)(static_cast<Filter>(*filter), filter + 1, above, row);
    above = filter + 1;
    if (step == 1) {
      CopyRow(above, info.hasAlpha, pixels.GetRow(y), pixels.width);
      continue;
    }
    sums.Add(above, info.hasAlpha);
    if ((y + 1) % step == 0) sums.Take(pixels.GetRow(y / step));
  }
  return true;
}

// --- Writing -----------------------------------------------------------------------------------------------

namespace {

std::string ToBig(std::size_t value) {
  std::string bytes;
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

void AddChunk(std::string& bytes, std::string const& type, std::string_view data) {
  std::size_t const begin = bytes.size() + 4;
  bytes += ToBig(data.size()) + type;
  bytes += data;
  bytes += ToBig(libdeflate_crc32(0, bytes.data() + begin, bytes.size() - begin));
}

// All rows have their differences from the closest neighbours, which suits pictures that were made smaller.
template <std::size_t kSize>
std::string GetDifferences(Pixels const& pixels) {
  std::vector<unsigned char> const nothing(std::size_t{4} * pixels.width);
  std::string bytes;
  bytes.reserve((kSize * pixels.width + 1) * pixels.height);
  for (std::uint32_t y = 0; y < pixels.height; ++y) {
    unsigned char const* const row = pixels.GetRow(y);
    unsigned char const* const above = y == 0 ? nothing.data() : pixels.GetRow(y - 1);
    Parts left{};
    Parts corner{};
    bytes += static_cast<char>(kClosest);
    for (std::size_t i = 0; i < std::size_t{4} * pixels.width; i += 4) {
      Parts const up = Load(above + i);
      Parts const own = Load(row + i);
      unsigned char difference[4];
      Store<4>(difference, (own - Predict(left, up, corner)) & 0xFF);
      bytes.append(reinterpret_cast<char const*>(difference), kSize);
      left = own;
      corner = up;
    }
  }
  return bytes;
}

}  // namespace

bool WritePlainPNG(Pixels const& pixels, std::string& bytes) {
  constexpr int kUsualLevel = 6;
  bool isOpaque = true;
  for (std::size_t i = 3; i < pixels.bytes.size(); i += 4) isOpaque = isOpaque && pixels.bytes[i] == 255;
  std::string const differences = isOpaque ? GetDifferences<3>(pixels) : GetDifferences<4>(pixels);
  std::unique_ptr<libdeflate_compressor, void (*)(libdeflate_compressor*)> const packer(
      libdeflate_alloc_compressor(kUsualLevel), libdeflate_free_compressor);
  if (!packer) return false;
  std::string packed(libdeflate_zlib_compress_bound(packer.get(), differences.size()), '\0');
  packed.resize(libdeflate_zlib_compress(packer.get(), differences.data(), differences.size(), packed.data(),
                                         packed.size()));
  bytes = "\x89PNG\r\n\x1A\n";
  // 8 bits for each colour, without a palette and in one pass.
  std::string const kind{8, static_cast<char>(isOpaque ? 2 : 6), 0, 0, 0};
  AddChunk(bytes, "IHDR", ToBig(pixels.width) + ToBig(pixels.height) + kind);
  AddChunk(bytes, "IDAT", packed);
  AddChunk(bytes, "IEND", {});
  return !packed.empty();
}

}  // namespace Velmar
