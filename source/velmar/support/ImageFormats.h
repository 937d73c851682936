#pragma once

#include <cstdint>
#include <string_view>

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

QuadChar FindImageType(std::string_view bytes);  // by how they begin; none when unknown
// Decodes the first frame once, row by row, since only that shows whether the bytes are such a picture.
bool ReadImage(QuadChar type, std::string_view bytes, ImageInfo& info);

}  // namespace Velmar
