#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "support/ByteBuffer.h"
#include "support/DateTime.h"
#include "support/Unistring.h"

namespace Velmar {

// What a camera writes into its pictures; empty or 0 what it left out.
struct Exif {
  int orientation = 0;
  DateTime created;
  DateTime modified;
  std::optional<double> latitude;  // in degrees, north and east positive
  std::optional<double> longitude;
  unistring make;
  unistring model;
  double horizontalDPI = 0;
  double verticalDPI = 0;

  // From bytes in the form of a TIFF file, whose offsets nobody has checked.
  static Exif Read(std::string_view bytes);
  // A property list that came with the picture counts more: created, modified, latitude, longitude, make, model.
  void AddPropertyList(ByteBuffer const& list);
};

}  // namespace Velmar
