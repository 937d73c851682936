#pragma once

#include <string>
#include <string_view>

#include "support/ImageFormats.h"

namespace Velmar {

// The pixels of a PNG with 8 bits for each colour, no palette and a single pass, as photos and screens have them, with all of its data
// in memory: in half the time that libpng takes. False for others, for damaged ones, and for those that are too large. As with
// ReadImage, `pixels` have the wanted size first, and may be means of several.
bool ReadPlainPNG(std::string_view bytes, ImageInfo const& info, Pixels& pixels);
// Such a PNG, without the alpha where nothing is clear.
bool WritePlainPNG(Pixels const& pixels, std::string& bytes);

}  // namespace Velmar
