#pragma once

#include <cmath>

namespace Velmar {

// Places and sizes on a page or in a picture. Streams write a coordinate as the double that it is.
class Coord {
public:
  constexpr Coord(double value = 0) noexcept : mValue(value) {}
  constexpr operator double() const noexcept { return mValue; }
  constexpr int AsInt() const noexcept { return static_cast<int>(mValue); }
  int RoundToInt() const noexcept { return static_cast<int>(std::lround(mValue)); }

private:
  double mValue;
};

struct CoordSize {
  Coord width;
  Coord height;
  constexpr bool IsEmpty() const noexcept { return width == 0 || height == 0; }
  friend constexpr bool operator==(CoordSize const&, CoordSize const&) = default;
};

struct CoordRect {
  Coord left;
  Coord top;
  Coord right;
  Coord bottom;
  friend constexpr bool operator==(CoordRect const&, CoordRect const&) = default;
};

}  // namespace Velmar
