#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "support/Exif.h"
#include "support/QuadChar.h"

namespace Velmar {

// What the decoders tell about a picture.
struct ImageInfo {
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::uint32_t frames = 1;
  double horizontalDPI = 0;
  double verticalDPI = 0;
  bool hasAlpha = false;
  Exif exif;
};

// A picture from a stranger must not take all memory.
constexpr std::uint64_t kMostPixels = std::uint64_t{1} << 28;

// The first frame of a picture: red, green, blue and alpha of each pixel, from the top and as it lies in the data.
struct Pixels {
  static constexpr std::uint64_t kMost = std::uint64_t{1} << 26;  // 256 MB

  std::uint32_t width = 0;
  std::uint32_t height = 0;
  std::vector<unsigned char> bytes;

  bool Resize(std::uint64_t newWidth, std::uint64_t newHeight);  // false: too many
  unsigned char* GetRow(std::uint32_t y) noexcept { return &bytes[std::size_t{4} * width * y]; }
  unsigned char const* GetRow(std::uint32_t y) const noexcept { return &bytes[std::size_t{4} * width * y]; }
};

// Makes one shorter row of many, by means.
class PixelSums {
public:
  PixelSums(std::uint32_t from, std::uint32_t to);    // pixels in a row
  void Add(unsigned char const* row, bool hasAlpha);  // without it the next byte is read, too
  void Take(unsigned char* to);                       // and begins anew

private:
  std::vector<std::uint32_t> mEnds;
  std::vector<std::uint64_t>
      mSums;  // for each new pixel of the colours, as far as they show, and of the alpha
  std::uint32_t mRows = 0;
};

QuadChar FindImageType(std::string_view bytes);  // by how they begin; none when unknown
// Decodes the first frame once, row by row, since only that shows whether the bytes are such a picture.
// With `pixels` it also keeps what it decodes; their size is the one wanted, and becomes the one that they have, which
// may be smaller than the picture's, but not than what was wanted.
bool ReadImage(QuadChar type, std::string_view bytes, ImageInfo& info, Pixels* pixels = nullptr);

Pixels ShrinkPixels(Pixels const& from, std::uint32_t width, std::uint32_t height);        // averages them
Pixels TurnPixels(Pixels const& from, int orientation);                                    // as in Image2D
bool WriteImage(QuadChar type, double quality, Pixels const& pixels, std::string& bytes);  // JPEG or PNG

// The first page as a PNG, by a program of its own, which a hostile file may ruin. The size is that of its longer side,
// 0 for that of the paper at 72 dots an inch. False also without the program.
bool RenderPDF(std::string_view bytes, std::uint32_t size, std::string& png);

}  // namespace Velmar
