#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "support/ByteBuffer.h"
#include "support/Coord.h"
#include "support/DateTime.h"
#include "support/Path.h"
#include "support/QuadChar.h"

namespace Velmar {

struct ImageInfo;

// A picture: JPEG, PNG, GIF, BMP or TIFF, or the first page of a PDF. Its bytes come from anyone; what can't be decoded, and what has
// more than 2^28 pixels, gives no object.
class VELMAR_EXPORT Image2D {
public:
  // An orientation of -1 is read from the data. A picture made from bytes keeps them.
  static std::unique_ptr<Image2D> LoadImage(UniversalPath const& path);
  // The property list that came with it says more than the camera.
  static std::unique_ptr<Image2D> LoadImage(ByteBuffer const& bytes, QuadChar type,
                                            UniversalPath const& path = {}, int orientation = -1,
                                            ByteBuffer const* metadata = nullptr);
  ~Image2D();
  Image2D(Image2D const&) = delete;
  Image2D& operator=(Image2D const&) = delete;

  CoordSize GetDimensions() const;                                        // in pixels, as it is looked at
  bool GetDPI(std::uint32_t& horizontal, std::uint32_t& vertical) const;  // false when it tells none
  bool HasAlpha() const;
  std::uint32_t GetFrameCount() const;
  QuadChar GetType() const noexcept { return mType; }
  UniversalPath const& GetPath() const noexcept { return mPath; }
  ByteBuffer const* GetDataBuffer() const noexcept { return mHasBytes ? &mBytes : nullptr; }

  // How the picture is turned: 1 upright, 2 to 8 turned or mirrored, 0 unknown.
  int GetIntrinsicOrientation() const;  // in its data
  int GetPhotoOrientation() const noexcept { return mOrientation; }
  void SetPhotoOrientation(int orientation) noexcept { mOrientation = orientation; }
  static constexpr bool IsSideways(int orientation) noexcept { return orientation >= 5 && orientation <= 8; }

  // What the camera wrote, in JPEG and TIFF.
  DateTime GetCreationTime() const;
  DateTime GetModificationTime() const;
  std::optional<double> GetLatitude() const;
  std::optional<double> GetLongitude() const;
  unistring GetCameraMake() const;
  unistring GetCameraModel() const;

  // A JPEG or PNG of it, turned as it is looked at, that fits into the size and isn't larger than the picture; pages
  // have no size of their own, and fill it. The size becomes that of the thumbnail. 734: it can't be decoded.
  Error CreateThumbnail(QuadChar type, double quality, CoordSize& size, ByteBuffer& thumbnail) const {
    return CreateThumbnail(type, quality, size, thumbnail, mOrientation);
  }
  Error CreateThumbnail(QuadChar type, double quality, CoordSize& size, ByteBuffer& thumbnail,
                        int orientation) const;
  // The same of a picture that nobody has decoded yet, which is then done only once, and no larger than needed.
  static Error CreateThumbnail(ByteBuffer const& picture, QuadChar source, int orientation, QuadChar type,
                               double quality, CoordSize& size, ByteBuffer& thumbnail);
  static CoordSize MaximumThumbnailDimensions(QuadChar type) noexcept;
  static CoordSize ConstrainThumbnailDimensions(CoordSize const& size, QuadChar type) noexcept;

private:
  Image2D(QuadChar type, UniversalPath const& path, std::unique_ptr<ImageInfo> info, int orientation);

  QuadChar mType;
  UniversalPath mPath;
  std::unique_ptr<ImageInfo const> mInfo;
  int mOrientation;
  ByteBuffer mBytes;
  bool mHasBytes = false;
};

}  // namespace Velmar
