#include "support/Image2D.h"

#include <algorithm>
#include <cmath>

#include "support/ImageFormats.h"
#include "support/Streams.h"
#include "support/WholeFile.h"

namespace Velmar {

Image2D::Image2D(QuadChar type, UniversalPath const& path, std::unique_ptr<ImageInfo> info, int orientation)
    : mType(type), mPath(path), mInfo(std::move(info)), mOrientation(orientation) {
  if (orientation < 0) mOrientation = mInfo->exif.orientation;
}

Image2D::~Image2D() = default;

std::unique_ptr<Image2D> Image2D::LoadImage(UniversalPath const& path) {
  std::string bytes;
  auto info = std::make_unique<ImageInfo>();
  if (ReadWholeFile(path, bytes) != 0) return nullptr;
  QuadChar const type = FindImageType(bytes);
  if (!ReadImage(type, bytes, *info)) return nullptr;
  return std::unique_ptr<Image2D>(new Image2D(type, path, std::move(info), -1));
}

std::unique_ptr<Image2D> Image2D::LoadImage(ByteBuffer const& bytes, QuadChar type, UniversalPath const& path,
                                            int orientation, ByteBuffer const* metadata) {
  constexpr std::uint64_t kMostBytes = std::uint64_t{2} << 30;
  ByteBuffer whole(bytes);
  std::string_view content;
  auto info = std::make_unique<ImageInfo>();
  if (bytes.GetSize() > kMostBytes || whole.GetWhole(content) != 0 || !ReadImage(type, content, *info))
    return nullptr;
  if (metadata) info->exif.AddPropertyList(*metadata);
  std::unique_ptr<Image2D> image(new Image2D(type, path, std::move(info), orientation));
  image->mBytes = bytes;
  image->mHasBytes = true;
  return image;
}

namespace {

Error MakeThumbnail(std::string_view picture, QuadChar source, int orientation, QuadChar type, double quality,
                    CoordSize& size, ByteBuffer& thumbnail) {
  auto const toPixels = [](double side) {
    return static_cast<std::uint32_t>(std::clamp(std::round(side), 1.0, 16384.0));
  };
  ImageInfo info;
  Pixels pixels;  // how it lies in the data isn't known yet
  pixels.width = pixels.height = toPixels(std::max<double>(size.width, size.height));
  if (!ReadImage(source, picture, info, &pixels)) return kErrorNoPicture;
  if (orientation < 0) orientation = info.exif.orientation;
  double width = toPixels(size.width);
  double height = toPixels(size.height);
  if (Image2D::IsSideways(orientation)) std::swap(width, height);
  double const scale = std::min({1.0, width / pixels.width, height / pixels.height});
  double const fittingWidth = toPixels(pixels.width * scale);
  double const fittingHeight = toPixels(pixels.height * scale);
  // Who has reckoned the size himself has rounded, too, and gets that.
  bool const isReckoned = std::abs(width - fittingWidth) <= 1 && std::abs(height - fittingHeight) <= 1 &&
                          width <= pixels.width && height <= pixels.height;
  if (scale < 1)
    pixels = ShrinkPixels(pixels, toPixels(isReckoned ? width : fittingWidth),
                          toPixels(isReckoned ? height : fittingHeight));
  if (orientation > 1) pixels = TurnPixels(pixels, orientation);
  std::string bytes;
  if (!WriteImage(type, quality, pixels, bytes)) return kErrorNoPicture;
  size = {static_cast<double>(pixels.width), static_cast<double>(pixels.height)};
  return thumbnail.Set(bytes.data(), bytes.size());
}

}  // namespace

Error Image2D::CreateThumbnail(QuadChar type, double quality, CoordSize& size, ByteBuffer& thumbnail,
                               int orientation) const {
  if (mHasBytes) return CreateThumbnail(mBytes, mType, orientation, type, quality, size, thumbnail);
  std::string bytes;
  if (Error const error = ReadWholeFile(mPath, bytes); error != 0) return error;
  return MakeThumbnail(bytes, mType, orientation, type, quality, size, thumbnail);
}

Error Image2D::CreateThumbnail(ByteBuffer const& picture, QuadChar source, int orientation, QuadChar type,
                               double quality, CoordSize& size, ByteBuffer& thumbnail) {
  ByteBuffer whole(picture);
  std::string_view bytes;
  if (Error const error = whole.GetWhole(bytes); error != 0) return error;
  return MakeThumbnail(bytes, source, orientation, type, quality, size, thumbnail);
}

CoordSize Image2D::MaximumThumbnailDimensions(QuadChar) noexcept { return {1024, 1024}; }

CoordSize Image2D::ConstrainThumbnailDimensions(CoordSize const& size, QuadChar type) noexcept {
  CoordSize const most = MaximumThumbnailDimensions(type);
  double const scale = std::min({1.0, most.width / size.width, most.height / size.height});
  return {size.width * scale, size.height * scale};
}

CoordSize Image2D::GetDimensions() const {
  Coord const width = mInfo->width;
  Coord const height = mInfo->height;
  return IsSideways(mOrientation) ? CoordSize{height, width} : CoordSize{width, height};
}

bool Image2D::GetDPI(std::uint32_t& horizontal, std::uint32_t& vertical) const {
  constexpr double kMost = 65535;  // as much as is stored
  double const x = std::round(mInfo->horizontalDPI);
  double const y = std::round(mInfo->verticalDPI);
  if (!(x >= 1 && x <= kMost && y >= 1 && y <= kMost)) return false;
  horizontal = static_cast<std::uint32_t>(x);
  vertical = static_cast<std::uint32_t>(y);
  return true;
}

bool Image2D::HasAlpha() const { return mInfo->hasAlpha; }
std::uint32_t Image2D::GetFrameCount() const { return mInfo->frames; }
int Image2D::GetIntrinsicOrientation() const { return mInfo->exif.orientation; }
DateTime Image2D::GetCreationTime() const { return mInfo->exif.created; }
DateTime Image2D::GetModificationTime() const { return mInfo->exif.modified; }
std::optional<double> Image2D::GetLatitude() const { return mInfo->exif.latitude; }
std::optional<double> Image2D::GetLongitude() const { return mInfo->exif.longitude; }
unistring Image2D::GetCameraMake() const { return mInfo->exif.make; }
unistring Image2D::GetCameraModel() const { return mInfo->exif.model; }

}  // namespace Velmar
