#include "support/Image2D.h"

#include <gtest/gtest.h>
#include <png.h>

#include <cmath>
#include <random>

#include "Places.h"
#include "TestFolder.h"
#include "support/ImageFormats.h"
#include "support/Streams.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

UniversalPath Picture(std::string const& name) {
  return UniversalPath(unistring::FromUTF8(std::string(kTestData) + "/pictures/" + name));
}

std::string Content(std::string const& name) {
  std::string bytes;
  EXPECT_EQ(ReadWholeFile(Picture(name), bytes), 0);
  return bytes;
}

struct {
  char const* name;
  QuadChar type;
  double width;
  double height;
  std::uint32_t dpi;  // 0 when it tells none
  bool hasAlpha;
  std::uint32_t frames;
  int orientation;
} const cases[] = {
    {"camera.jpg", QuadChar::kType_JPEG, 30, 40, 144, false, 1, 6},
    {"alpha.png", QuadChar::kType_PNG, 20, 10, 144, true, 1, 0},
    {"moving.gif", QuadChar::kType_GIFf, 16, 8, 0, true, 3, 0},
    {"pages.tif", QuadChar::kType_TIFF, 9, 12, 300, false, 2, 8},
    {"plain.bmp", QuadChar::kType_BMP, 5, 4, 72, false, 1, 0},
};

}  // namespace

TEST(Image2D, ReadsEveryFormat) {
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    auto const image = Image2D::LoadImage(Picture(c.name));
    ASSERT_TRUE(image);
    EXPECT_EQ(image->GetType(), c.type);
    EXPECT_EQ(image->GetDimensions(), (CoordSize{c.width, c.height}));
    std::uint32_t horizontal = 0;
    std::uint32_t vertical = 0;
    EXPECT_EQ(image->GetDPI(horizontal, vertical), c.dpi != 0);
    EXPECT_EQ(horizontal, c.dpi);
    EXPECT_EQ(vertical, c.dpi);
    EXPECT_EQ(image->HasAlpha(), c.hasAlpha);
    EXPECT_EQ(image->GetFrameCount(), c.frames);
    EXPECT_EQ(image->GetPhotoOrientation(), c.orientation);
    EXPECT_FALSE(image->GetDataBuffer());
    image->SetPhotoOrientation(1);
    EXPECT_EQ(image->GetDimensions().width, Image2D::IsSideways(c.orientation) ? c.height : c.width);
  }
}

TEST(Image2D, TellsWhatTheCameraWrote) {
  std::string const bytes = Content("camera.jpg");
  ByteBuffer const buffer(bytes.data(), bytes.size());
  EXPECT_FALSE(Image2D::LoadImage(buffer, QuadChar::kType_PNG));
  auto const image = Image2D::LoadImage(buffer, QuadChar::kType_JPEG, UniversalPath(unistring(u"a.jpg")), 1);
  ASSERT_TRUE(image);
  EXPECT_EQ(image->GetDataBuffer()->GetSize(), bytes.size());
  EXPECT_EQ(image->GetPhotoOrientation(), 1);
  EXPECT_EQ(image->GetIntrinsicOrientation(), 6);
  EXPECT_EQ(image->GetCreationTime(), DateTime(2023, 12, 31, 23, 59, 59, 0));
  EXPECT_EQ(image->GetModificationTime(), DateTime(2024, 5, 7, 13, 4, 5, 0));
  EXPECT_DOUBLE_EQ(image->GetLatitude().value(), -33.5);
  EXPECT_DOUBLE_EQ(image->GetLongitude().value(), 151.205);
  EXPECT_EQ(image->GetCameraMake(), u"Maker");
  EXPECT_EQ(image->GetCameraModel(), u"Model 7");
}

TEST(Image2D, MakesThumbnailsOfEveryFormat) {
  for (auto const& c : cases) {
    for (QuadChar const type : {QuadChar::kType_JPEG, QuadChar::kType_PNG}) {
      SCOPED_TRACE(std::string(c.name) + " as " + type.GetQuadAsText().ToUTF8());
      CoordSize size{c.width / 2, c.height};
      ByteBuffer thumbnail;
      ASSERT_EQ(Image2D::LoadImage(Picture(c.name))->CreateThumbnail(type, 0.8, size, thumbnail), 0);
      auto const image = Image2D::LoadImage(thumbnail, type);
      ASSERT_TRUE(image);
      EXPECT_EQ(image->GetDimensions(), size);
      EXPECT_EQ(size.width, std::round(c.width / 2));
      EXPECT_EQ(size.height, std::round(c.height * std::round(c.width / 2) / c.width));
      EXPECT_EQ(image->GetPhotoOrientation(), 0);
      size = {1000, 1000};  // none becomes larger
      std::string const bytes = Content(c.name);
      ASSERT_EQ(Image2D::CreateThumbnail(ByteBuffer(bytes.data(), bytes.size()), c.type, -1, type, 0.8, size,
                                         thumbnail),
                0);
      EXPECT_EQ(size, (CoordSize{c.width, c.height}));
    }
  }
}

// Two rows of red, green and blue, and of yellow, white and black.
TEST(Image2D, KeepsColoursInTheirPlaces) {
  std::string const plain(
      "\0\0\xFF\0\xFF\0\xFF\0\0\0\0\0"
      "\0\xFF\xFF\xFF\xFF\xFF\0\0\0\0\0\0",
      24);
  std::string bmp("BM\0\0\0\0\0\0\0\0\x36\0\0\0\x28\0\0\0\3\0\0\0\xFE\xFF\xFF\xFF\1\0\x18\0", 30);
  bmp.resize(54);
  bmp += plain;
  // By what is seen from the left in both rows, once it is turned.
  char const* const turned[] = {"",         "RGB YWK",  "BGR KWY",  "KWY BGR", "YWK RGB",
                                "RY GW BK", "YR WG KB", "KB WG YR", "BK GW RY"};
  for (int orientation = 1; orientation <= 8; ++orientation) {
    CoordSize size{3, 3};
    ByteBuffer png;
    ASSERT_EQ(Image2D::CreateThumbnail(ByteBuffer(bmp.data(), bmp.size()), QuadChar::kType_BMP, orientation,
                                       QuadChar::kType_PNG, 1, size, png),
              0);
    std::string bytes(png.GetSize(), 0);
    ASSERT_EQ(png.Get(0, bytes.size(), bytes.data()), 0);
    ImageInfo info;
    Pixels pixels;
    ASSERT_TRUE(ReadImage(QuadChar::kType_PNG, bytes, info, &pixels));
    std::string seen;
    for (std::uint32_t y = 0; y < pixels.height; ++y) {
      if (y != 0) seen += ' ';
      for (std::uint32_t x = 0; x < pixels.width; ++x) {
        unsigned char const* const p = pixels.GetRow(y) + 4 * x;
        seen += "KRGYB??W"[(p[0] ? 1 : 0) + (p[1] ? 2 : 0) + (p[2] ? 4 : 0)];
      }
    }
    EXPECT_EQ(seen, turned[orientation]) << orientation;
  }
}

// Each way to store a row, with and without clearness, beside what libpng makes of it.
TEST(Image2D, ReadsLargePNGsAsLibpngDoes) {
  constexpr int kWidth = 403;
  constexpr int kHeight = 210;
  for (int const size : {3, 4}) {
    for (int const filter :
         {PNG_FILTER_NONE, PNG_FILTER_SUB, PNG_FILTER_UP, PNG_FILTER_AVG, PNG_FILTER_PAETH}) {
      SCOPED_TRACE(filter + size);
      std::string bytes;
      std::vector<unsigned char> row(static_cast<std::size_t>(kWidth * size));
      png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
      png_infop header = png_create_info_struct(png);
      png_set_write_fn(
          png, &bytes,
          [](png_structp to, png_bytep data, png_size_t length) {
            static_cast<std::string*>(png_get_io_ptr(to))->append(reinterpret_cast<char*>(data), length);
          },
          nullptr);
      png_set_IHDR(png, header, kWidth, kHeight, 8, size == 3 ? PNG_COLOR_TYPE_RGB : PNG_COLOR_TYPE_RGB_ALPHA,
                   PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
      png_set_filter(png, 0, filter);
      png_write_info(png, header);
      std::mt19937 random(1);
      for (int y = 0; y < kHeight; ++y) {
        for (unsigned char& part : row)
          part = static_cast<unsigned char>(random() % 4 == 0 ? random() : part + y);
        png_write_row(png, row.data());
      }
      png_write_end(png, header);
      png_destroy_write_struct(&png, &header);

      Pixels expected;
      ASSERT_TRUE(expected.Resize(kWidth, kHeight));
      png_image image{};
      image.version = PNG_IMAGE_VERSION;
      ASSERT_TRUE(png_image_begin_read_from_memory(&image, bytes.data(), bytes.size()));
      image.format = PNG_FORMAT_RGBA;
      ASSERT_TRUE(png_image_finish_read(&image, nullptr, expected.bytes.data(), 0, nullptr));
      std::string again;
      std::vector<unsigned char> written(expected.bytes.size());
      ASSERT_TRUE(WriteImage(QuadChar::kType_PNG, 1, expected, again));
      ASSERT_TRUE(png_image_begin_read_from_memory(&image, again.data(), again.size()));
      EXPECT_EQ(image.format & PNG_FORMAT_FLAG_ALPHA, size == 3 ? 0u : 1u);
      image.format = PNG_FORMAT_RGBA;
      ASSERT_TRUE(png_image_finish_read(&image, nullptr, written.data(), 0, nullptr));
      EXPECT_EQ(written, expected.bytes);
      for (std::uint32_t const wanted : {1000u, 20u}) {
        ImageInfo info;
        Pixels pixels;
        pixels.width = pixels.height = wanted;
        ASSERT_TRUE(ReadImage(QuadChar::kType_PNG, bytes, info, &pixels));
        EXPECT_EQ(pixels.width, wanted == 1000 ? 403u : 80u);
        EXPECT_TRUE(wanted != 1000 || pixels.bytes == expected.bytes);
        for (int part = 0; part < 4; ++part)
          EXPECT_NEAR(ShrinkPixels(pixels, 1, 1).bytes[part], ShrinkPixels(expected, 1, 1).bytes[part], 2);
      }
      bytes[bytes.size() / 2] ^= 1;
      ImageInfo info;
      Pixels pixels;
      EXPECT_FALSE(ReadImage(QuadChar::kType_PNG, bytes, info, &pixels));
    }
  }
}

TEST(Image2D, ShowsTheFirstPageOfADocument) {
  std::string bytes;
  ASSERT_EQ(ReadWholeFile(Picture("page.pdf"), bytes), 0);
  ByteBuffer const buffer(bytes.data(), bytes.size());
  auto const image = Image2D::LoadImage(buffer, QuadChar::kType_PDF);
  ASSERT_TRUE(image) << "pdftoppm is in the package poppler-utils";
  EXPECT_EQ(image->GetDimensions(), (CoordSize{200, 100}));
  CoordSize size{600, 600};
  ByteBuffer page;
  ASSERT_EQ(image->CreateThumbnail(QuadChar::kType_PNG, 0.8, size, page), 0);
  EXPECT_EQ(size, (CoordSize{600, 300}));
  EXPECT_FALSE(Image2D::LoadImage(ByteBuffer(bytes.data(), 200), QuadChar::kType_PDF));
}

// Run under the address sanitizer, this finds what a hostile file would.
TEST(Image2D, BadBytesGiveNoPicture) {
  EXPECT_FALSE(Image2D::LoadImage(Picture("huge.png")));
  EXPECT_FALSE(Image2D::LoadImage(Picture("missing.png")));
  EXPECT_FALSE(Image2D::LoadImage(UniversalPath(unistring::FromUTF8(__FILE__))));
  std::mt19937 random(1);
  for (auto const& c : cases) {
    SCOPED_TRACE(c.name);
    std::string const bytes = Content(c.name);
    for (std::size_t size : {std::size_t{0}, std::size_t{3}, std::size_t{20}, bytes.size() / 4}) {
      EXPECT_FALSE(Image2D::LoadImage(ByteBuffer(bytes.data(), size), c.type)) << size;
    }
    for (int i = 0; i < 500; ++i) {
      std::string damaged = bytes;
      for (int n = 0; n < 4; ++n) damaged[random() % damaged.size()] = static_cast<char>(random());
      auto const image = Image2D::LoadImage(ByteBuffer(damaged.data(), damaged.size()), c.type);
      if (image) {
        EXPECT_FALSE(image->GetDimensions().IsEmpty());
      }
      CoordSize size{10, 10};
      ByteBuffer thumbnail;
      if (Image2D::CreateThumbnail(ByteBuffer(damaged.data(), damaged.size()), c.type, -1,
                                   QuadChar::kType_PNG, 0.8, size, thumbnail) == 0) {
        EXPECT_LE(size.width, 10);
      }
    }
  }
}

}  // namespace Velmar
