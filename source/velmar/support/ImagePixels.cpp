#include <algorithm>
#include <csetjmp>
#include <cstdlib>
#include <cstring>
#include <memory>

#include <jpeglib.h>

#include "support/ImageFormats.h"
#include "support/PlainPNG.h"

namespace Velmar {

bool Pixels::Resize(std::uint64_t newWidth, std::uint64_t newHeight) {
  if (newWidth * newHeight > kMost) return false;
  width = static_cast<std::uint32_t>(newWidth);
  height = static_cast<std::uint32_t>(newHeight);
  bytes.assign(static_cast<std::size_t>(4 * newWidth * newHeight), 0);
  return true;
}

PixelSums::PixelSums(std::uint32_t from, std::uint32_t to) : mEnds(to), mSums(std::size_t{4} * to) {
  for (std::uint32_t x = 0; x < to; ++x)
    mEnds[x] = static_cast<std::uint32_t>((std::uint64_t{x} + 1) * from / to);
}

namespace {

template <bool kHasAlpha>
void AddRow(unsigned char const* row, std::vector<std::uint32_t> const& ends, std::uint64_t* to) noexcept {
  using Bytes = unsigned char __attribute__((vector_size(4)));
  using Products = std::uint16_t __attribute__((vector_size(8)));
  using Sums = std::uint32_t __attribute__((vector_size(16)));
  constexpr std::uint32_t kMost = 60000;  // whose sums have 32 bits
  std::uint32_t x = 0;
  for (std::uint32_t const end : ends) {
    while (x < end) {
      Sums sums{};
      for (std::uint32_t const stop = std::min(end, x + kMost); x < stop; ++x, row += kHasAlpha ? 4 : 3) {
        Bytes bytes;
        std::memcpy(&bytes, row, sizeof bytes);
        std::uint16_t const alpha = kHasAlpha ? bytes[3] : 255;
        bytes[3] = 1;
        sums += __builtin_convertvector(__builtin_convertvector(bytes, Products) * alpha, Sums);
      }
      for (int c = 0; c < 4; ++c) to[c] += sums[c];
    }
    to += 4;
  }
}

}  // namespace

// What is clear has no colour that would show.
void PixelSums::Add(unsigned char const* row, bool hasAlpha) {
  ++mRows;
  (hasAlpha ? AddRow<true> : AddRow<false>)(row, mEnds, mSums.data());
}

void PixelSums::Take(unsigned char* to) {
  std::uint32_t begin = 0;
  std::uint64_t* sums = mSums.data();
  for (std::uint32_t const end : mEnds) {
    // One division for all of it, which is what takes the time here.
    double const toColour = sums[3] == 0 ? 0 : 1.0 / static_cast<double>(sums[3]);
    for (int c = 0; c < 3; ++c)
      to[c] = static_cast<unsigned char>(static_cast<double>(sums[c]) * toColour + 0.5);
    std::uint64_t const count = std::uint64_t{end - begin} * mRows;
    to[3] = static_cast<unsigned char>((sums[3] + count / 2) / count);
    begin = end;
    to += 4;
    sums += 4;
  }
  std::fill(mSums.begin(), mSums.end(), 0);
  mRows = 0;
}

// Each new pixel is the mean of those that it covers.
Pixels ShrinkPixels(Pixels const& from, std::uint32_t width, std::uint32_t height) {
  Pixels to;
  if (!to.Resize(width, height)) return to;
  PixelSums sums(from.width, width);
  for (std::uint32_t y = 0, row = 0; y < height; ++y) {
    auto const end = static_cast<std::uint32_t>((std::uint64_t{y} + 1) * from.height / height);
    for (; row < end; ++row) sums.Add(from.GetRow(row), true);
    sums.Take(to.GetRow(y));
  }
  return to;
}

Pixels TurnPixels(Pixels const& from, int orientation) {
  if (orientation < 2 || orientation > 8) return from;
  bool const isSideways = orientation >= 5;
  Pixels to;
  to.Resize(isSideways ? from.height : from.width, isSideways ? from.width : from.height);
  std::uint32_t const right = from.width - 1;
  std::uint32_t const bottom = from.height - 1;
  for (std::uint32_t y = 0; y < to.height; ++y) {
    unsigned char* out = to.GetRow(y);
    for (std::uint32_t x = 0; x < to.width; ++x, out += 4) {
      std::uint32_t column = isSideways ? y : x;
      std::uint32_t row = isSideways ? x : y;
      if (orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8)
        column = right - column;
      if (orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7) row = bottom - row;
      std::memcpy(out, from.GetRow(row) + std::size_t{4} * column, 4);
    }
  }
  return to;
}

// --- Writing -----------------------------------------------------------------------------------------------

namespace {

struct JPEGEncoder {
  jpeg_compress_struct encoder;  // first: the library's callbacks get its address
  jpeg_error_mgr errors;
  std::jmp_buf failed;
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  unsigned char* row = nullptr;
  bool hasBytes = false;

  ~JPEGEncoder() {
    jpeg_destroy_compress(&encoder);
    std::free(bytes);
  }
};

// Nothing in here has a destructor, as in the decoder.
bool EncodeJPEG(JPEGEncoder& state, int quality, Pixels const& pixels) {
  jpeg_compress_struct& encoder = state.encoder;
  encoder.err = jpeg_std_error(&state.errors);
  state.errors.error_exit = [](j_common_ptr common) {
    std::longjmp(reinterpret_cast<JPEGEncoder*>(common)->failed, 1);
  };
  state.errors.output_message = [](j_common_ptr) {};
  if (setjmp(state.failed)) {
    // Only its end tells where they are by now: the library has freed the former ones.
    if (state.hasBytes) encoder.dest->term_destination(&encoder);
    return false;
  }
  jpeg_create_compress(&encoder);
  jpeg_mem_dest(&encoder, &state.bytes, &state.size);
  state.hasBytes = true;
  encoder.image_width = pixels.width;
  encoder.image_height = pixels.height;
  encoder.input_components = 3;
  encoder.in_color_space = JCS_RGB;
  jpeg_set_defaults(&encoder);
  jpeg_set_quality(&encoder, quality, TRUE);
  jpeg_start_compress(&encoder, TRUE);
  JSAMPARRAY const row =
      encoder.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&encoder), JPOOL_IMAGE, pixels.width * 3, 1);
  while (encoder.next_scanline < encoder.image_height) {
    // On white.
    unsigned char const* from = pixels.GetRow(encoder.next_scanline);
    for (unsigned char* to = row[0]; to != row[0] + std::size_t{3} * pixels.width; to += 3, from += 4) {
      for (int c = 0; c < 3; ++c)
        to[c] = static_cast<unsigned char>((from[c] * from[3] + 255 * (255 - from[3]) + 127) / 255);
    }
    jpeg_write_scanlines(&encoder, row, 1);
  }
  jpeg_finish_compress(&encoder);
  return true;
}

}  // namespace

bool WriteImage(QuadChar type, double quality, Pixels const& pixels, std::string& bytes) {
  if (pixels.bytes.empty()) return false;
  if (type == QuadChar::kType_JPEG) {
    auto const state = std::make_unique<JPEGEncoder>();
    if (!EncodeJPEG(*state, std::clamp(static_cast<int>(quality * 100), 1, 100), pixels)) return false;
    bytes.assign(reinterpret_cast<char const*>(state->bytes), state->size);
    return true;
  }
  return type == QuadChar::kType_PNG && WritePlainPNG(pixels, bytes);
}

}  // namespace Velmar
