#include "support/ImageFormats.h"

#include <gif_lib.h>
#include <png.h>
#include <tiffio.h>

#include <algorithm>
#include <bit>
#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>
#include <string>

#include <jpeglib.h>

#include "support/PlainPNG.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostMemory = std::size_t{1} << 30;
constexpr double kInchesInMeter = 0.0254;

bool SetSize(ImageInfo& info, std::uint64_t width, std::uint64_t height) {
  if (width == 0 || height == 0 || width > kMostPixels || height > kMostPixels / width) return false;
  info.width = static_cast<std::uint32_t>(width);
  info.height = static_cast<std::uint32_t>(height);
  return true;
}

// --- JPEG --------------------------------------------------------------------------------------------------

struct JPEGDecoder {
  jpeg_decompress_struct decoder;  // first: the library's callbacks get its address
  jpeg_error_mgr errors;
  jpeg_progress_mgr progress;
  std::jmp_buf failed;
};

// Inks become colours. Nearly all such files have them inverted, and say who made them.
void ConvertInks(unsigned char* row, std::uint32_t width, bool isInverted) noexcept {
  for (unsigned char* pixel = row; pixel != row + std::size_t{4} * width; pixel += 4) {
    int const black = isInverted ? pixel[3] : 255 - pixel[3];
    for (int i = 0; i < 3; ++i)
      pixel[i] = static_cast<unsigned char>((isInverted ? pixel[i] : 255 - pixel[i]) * black / 255);
    pixel[3] = 255;
  }
}

// Nothing in here has a destructor: the library leaves it by a jump when it fails.
bool DecodeJPEG(JPEGDecoder& state, std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  jpeg_decompress_struct& decoder = state.decoder;
  decoder.err = jpeg_std_error(&state.errors);
  state.errors.error_exit = [](j_common_ptr common) {
    std::longjmp(reinterpret_cast<JPEGDecoder*>(common)->failed, 1);
  };
  state.errors.output_message = [](j_common_ptr) {};
  if (setjmp(state.failed)) return false;
  jpeg_create_decompress(&decoder);
  decoder.mem->max_memory_to_use = kMostMemory;
  // Each further scan of a small file can cost a pass over all pixels.
  decoder.progress = &state.progress;
  state.progress.progress_monitor = [](j_common_ptr common) {
    if (reinterpret_cast<j_decompress_ptr>(common)->input_scan_number > 500) common->err->error_exit(common);
  };
  jpeg_save_markers(&decoder, JPEG_APP0 + 1, 0xFFFF);
  jpeg_mem_src(&decoder, reinterpret_cast<unsigned char const*>(bytes.data()), bytes.size());
  jpeg_read_header(&decoder, TRUE);
  if (!SetSize(info, decoder.image_width, decoder.image_height)) return false;
  if (decoder.saw_JFIF_marker && decoder.density_unit != 0) {
    double const toInches = decoder.density_unit == 2 ? 2.54 : 1;
    info.horizontalDPI = decoder.X_density * toInches;
    info.verticalDPI = decoder.Y_density * toInches;
  }
  // All of the data is read at an eighth of the size too.
  decoder.scale_num = 1;
  decoder.scale_denom = 8;
  if (pixels) {
    while (decoder.scale_denom > 1 && (info.width / decoder.scale_denom < pixels->width ||
                                       info.height / decoder.scale_denom < pixels->height))
      decoder.scale_denom /= 2;
    bool const hasInks = decoder.jpeg_color_space == JCS_CMYK || decoder.jpeg_color_space == JCS_YCCK;
    decoder.out_color_space = hasInks ? JCS_CMYK : JCS_EXT_RGBA;
    jpeg_start_decompress(&decoder);
    if (!pixels->Resize(decoder.output_width, decoder.output_height)) return false;
    while (decoder.output_scanline < decoder.output_height) {
      JSAMPROW row = pixels->GetRow(decoder.output_scanline);
      jpeg_read_scanlines(&decoder, &row, 1);
      if (hasInks) ConvertInks(row, pixels->width, decoder.saw_Adobe_marker);
    }
    return true;
  }
  jpeg_start_decompress(&decoder);
  JSAMPARRAY const row = decoder.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&decoder), JPOOL_IMAGE,
                                                   decoder.output_width * decoder.output_components, 1);
  while (decoder.output_scanline < decoder.output_height) jpeg_read_scanlines(&decoder, row, 1);
  return true;
}

bool ReadJPEG(std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  constexpr std::string_view kExif{"Exif\0\0", 6};
  auto const state = std::make_unique<JPEGDecoder>();
  bool const decoded = DecodeJPEG(*state, bytes, info, pixels);
  for (auto const* marker = decoded ? state->decoder.marker_list : nullptr; marker; marker = marker->next) {
    std::string_view const data(reinterpret_cast<char const*>(marker->data), marker->data_length);
    if (data.substr(0, kExif.size()) == kExif) {
      info.exif = Exif::Read(data.substr(kExif.size()));
      break;
    }
  }
  jpeg_destroy_decompress(&state->decoder);
  if (info.horizontalDPI == 0 || info.verticalDPI == 0) {
    info.horizontalDPI = info.exif.horizontalDPI;
    info.verticalDPI = info.exif.verticalDPI;
  }
  return decoded;
}

// --- PNG ---------------------------------------------------------------------------------------------------

bool DecodePNG(png_structp png, png_infop header, std::string_view bytes, std::string& row, ImageInfo& info,
               Pixels* pixels) {
  if (setjmp(png_jmpbuf(png))) return false;
  png_read_info(png, header);
  if (!SetSize(info, png_get_image_width(png, header), png_get_image_height(png, header))) return false;
  info.hasAlpha = (png_get_color_type(png, header) & PNG_COLOR_MASK_ALPHA) != 0 ||
                  png_get_valid(png, header, PNG_INFO_tRNS) != 0;
  info.horizontalDPI = png_get_x_pixels_per_meter(png, header) * kInchesInMeter;
  info.verticalDPI = png_get_y_pixels_per_meter(png, header) * kInchesInMeter;
  if (pixels) {
    int const kind = png_get_color_type(png, header);
    if (png_get_bit_depth(png, header) == 8 &&
        (kind == PNG_COLOR_TYPE_RGB_ALPHA || (kind == PNG_COLOR_TYPE_RGB && !info.hasAlpha)) &&
        png_get_interlace_type(png, header) == PNG_INTERLACE_NONE && ReadPlainPNG(bytes, info, *pixels))
      return true;
    if (!pixels->Resize(info.width, info.height)) return false;
    png_set_expand(png);
    png_set_scale_16(png);
    png_set_gray_to_rgb(png);
    png_set_add_alpha(png, 0xFF, PNG_FILLER_AFTER);
  }
  int const passes = png_set_interlace_handling(png);
  png_read_update_info(png, header);
  row.resize(png_get_rowbytes(png, header));
  for (std::uint64_t i = 0; i < std::uint64_t{info.height} * passes; ++i) {
    png_read_row(png,
                 pixels ? pixels->GetRow(static_cast<std::uint32_t>(i % info.height))
                        : reinterpret_cast<png_bytep>(row.data()),
                 nullptr);
  }
  png_read_end(png, nullptr);
  return true;
}

bool ReadPNG(std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  png_structp png = png_create_read_struct(
      PNG_LIBPNG_VER_STRING, nullptr, [](png_structp failed, png_const_charp) { png_longjmp(failed, 1); },
      [](png_structp, png_const_charp) {});
  if (!png) return false;
  png_infop header = png_create_info_struct(png);
  std::string_view unread = bytes;
  png_set_read_fn(png, &unread, [](png_structp reader, png_bytep to, png_size_t size) {
    auto& rest = *static_cast<std::string_view*>(png_get_io_ptr(reader));
    if (rest.size() < size) png_error(reader, "end");
    std::memcpy(to, rest.data(), size);
    rest.remove_prefix(size);
  });
  std::string row;
  bool const decoded = header && DecodePNG(png, header, bytes, row, info, pixels);
  png_destroy_read_struct(&png, &header, nullptr);
  return decoded;
}

// --- GIF ---------------------------------------------------------------------------------------------------

struct GIFCloser {
  void operator()(GifFileType* gif) const noexcept { DGifCloseFile(gif, nullptr); }
};

constexpr int kNoColour = -1;

// Where it lies on the page, which is clear around it.
void PutRow(GifFileType const* gif, std::string const& row, std::uint64_t y, int clear, Pixels& pixels) {
  ColorMapObject const* const colours = gif->Image.ColorMap ? gif->Image.ColorMap : gif->SColorMap;
  std::uint64_t const top = y + static_cast<std::uint32_t>(gif->Image.Top);
  if (!colours || top >= pixels.height) return;
  for (std::size_t x = 0, left = static_cast<std::uint32_t>(gif->Image.Left);
       x < row.size() && left < pixels.width; ++x, ++left) {
    int const index = static_cast<unsigned char>(row[x]);
    if (index == clear || index >= colours->ColorCount) continue;
    GifColorType const& colour = colours->Colors[index];
    unsigned char* const pixel = pixels.GetRow(static_cast<std::uint32_t>(top)) + 4 * left;
    pixel[0] = colour.Red;
    pixel[1] = colour.Green;
    pixel[2] = colour.Blue;
    pixel[3] = 255;
  }
}

bool DecodeFrame(GifFileType* gif, int clear, Pixels* pixels) {
  std::uint64_t const width = static_cast<std::uint32_t>(gif->Image.Width);
  std::uint64_t const height = static_cast<std::uint32_t>(gif->Image.Height);
  if (width == 0 || height == 0 || width * height > kMostPixels) return false;
  std::string row(width, 0);
  constexpr std::uint32_t kPlain[][2] = {{0, 1}};
  constexpr std::uint32_t kInterlaced[][2] = {
      {0, 8}, {4, 8}, {2, 4}, {1, 2}};  // first row and step of each pass
  for (auto const& [first, step] :
       gif->Image.Interlace ? std::span<std::uint32_t const[2]>(kInterlaced) : std::span(kPlain)) {
    for (std::uint64_t y = first; y < height; y += step) {
      if (DGifGetLine(gif, reinterpret_cast<GifPixelType*>(row.data()), static_cast<int>(width)) != GIF_OK)
        return false;
      if (pixels) PutRow(gif, row, y, clear, *pixels);
    }
  }
  return true;
}

bool SkipFrame(GifFileType* gif) {
  int codeSize = 0;
  GifByteType* block = nullptr;
  bool good = DGifGetCode(gif, &codeSize, &block) == GIF_OK;
  while (good && block) good = DGifGetCodeNext(gif, &block) == GIF_OK;
  return good;
}

bool ReadGIF(std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  std::unique_ptr<GifFileType, GIFCloser> const gif(DGifOpen(
      &bytes,
      [](GifFileType* file, GifByteType* to, int size) {
        auto& rest = *static_cast<std::string_view*>(file->UserData);
        std::size_t const count = std::min(rest.size(), static_cast<std::size_t>(size));
        std::memcpy(to, rest.data(), count);
        rest.remove_prefix(count);
        return static_cast<int>(count);
      },
      nullptr));
  if (!gif || gif->SWidth < 0 || gif->SHeight < 0 ||
      !SetSize(info, static_cast<std::uint32_t>(gif->SWidth), static_cast<std::uint32_t>(gif->SHeight))) {
    return false;
  }
  if (pixels && !pixels->Resize(info.width, info.height)) return false;
  int clear = kNoColour;
  info.frames = 0;
  GifRecordType record = UNDEFINED_RECORD_TYPE;
  // Files without their end are common; the frames before it count.
  while (DGifGetRecordType(gif.get(), &record) == GIF_OK && record != TERMINATE_RECORD_TYPE) {
    if (record == IMAGE_DESC_RECORD_TYPE) {
      if (DGifGetImageDesc(gif.get()) != GIF_OK) break;
      if (!(info.frames == 0 ? DecodeFrame(gif.get(), clear, pixels) : SkipFrame(gif.get()))) break;
      ++info.frames;
    } else {
      int kind = 0;
      GifByteType* block = nullptr;
      if (DGifGetExtension(gif.get(), &kind, &block) != GIF_OK) break;
      bool good = true;
      while (good && block) {
        if (kind == GRAPHICS_EXT_FUNC_CODE && block[0] == 4 && (block[1] & 1) != 0) {
          info.hasAlpha = true;
          clear = block[4];
        }
        good = DGifGetExtensionNext(gif.get(), &block) == GIF_OK;
      }
      if (!good) break;
    }
  }
  return info.frames != 0;
}

// --- TIFF --------------------------------------------------------------------------------------------------

struct TIFFSource {
  std::string_view bytes;
  std::uint64_t at = 0;

  static tmsize_t Read(thandle_t handle, void* to, tmsize_t size) {
    auto& source = *static_cast<TIFFSource*>(handle);
    if (source.at >= source.bytes.size()) return 0;
    std::size_t const count =
        std::min<std::size_t>(source.bytes.size() - source.at, static_cast<std::size_t>(size));
    std::memcpy(to, source.bytes.data() + source.at, count);
    source.at += count;
    return static_cast<tmsize_t>(count);
  }
  static tmsize_t Write(thandle_t, void*, tmsize_t) { return 0; }
  static toff_t Seek(thandle_t handle, toff_t offset, int from) {
    auto& source = *static_cast<TIFFSource*>(handle);
    source.at = offset + (from == SEEK_CUR ? source.at : from == SEEK_END ? source.bytes.size() : 0);
    return source.at;
  }
  static int Close(thandle_t) { return 0; }
  static toff_t Size(thandle_t handle) { return static_cast<TIFFSource*>(handle)->bytes.size(); }
};

struct TIFFCloser {
  void operator()(TIFF* tiff) const noexcept { TIFFClose(tiff); }
  void operator()(TIFFOpenOptions* options) const noexcept { TIFFOpenOptionsFree(options); }
};

bool KeepTIFF(TIFF* tiff, ImageInfo const& info, Pixels& pixels) {
  char reason[1024];
  TIFFRGBAImage image;
  if (!pixels.Resize(info.width, info.height) || !TIFFRGBAImageBegin(&image, tiff, 1, reason)) return false;
  image.orientation = image.req_orientation = ORIENTATION_TOPLEFT;
  // Its numbers have red in the lowest byte.
  std::vector<std::uint32_t> raster(std::size_t{info.width} * info.height);
  bool const decoded = TIFFRGBAImageGet(&image, raster.data(), info.width, info.height) != 0;
  TIFFRGBAImageEnd(&image);
  std::memcpy(pixels.bytes.data(), raster.data(), pixels.bytes.size());
  return decoded;
}

bool DecodeTIFF(TIFF* tiff, ImageInfo const& info, Pixels* pixels) {
  char reason[1024];
  if (!TIFFRGBAImageOK(tiff, reason)) return false;
  bool const tiled = TIFFIsTiled(tiff) != 0;
  tmsize_t const size = tiled ? TIFFTileSize(tiff) : TIFFStripSize(tiff);
  std::uint32_t const count = tiled ? TIFFNumberOfTiles(tiff) : TIFFNumberOfStrips(tiff);
  // Tiles may be larger than the picture, and all of them the same few bytes.
  std::uint64_t const most = (std::uint64_t{64} << 20) + std::uint64_t{16} * info.width * info.height;
  if (size <= 0 || static_cast<std::size_t>(size) > kMostMemory ||
      count > most / static_cast<std::uint64_t>(size))
    return false;
  if (pixels) return KeepTIFF(tiff, info, *pixels);
  std::string piece(static_cast<std::size_t>(size), 0);
  for (std::uint32_t i = 0; i < count; ++i) {
    tmsize_t const read = tiled ? TIFFReadEncodedTile(tiff, i, piece.data(), size)
                                : TIFFReadEncodedStrip(tiff, i, piece.data(), size);
    if (read < 0) return false;
  }
  return count != 0;
}

bool ReadTIFF(std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  TIFFSource source{bytes};
  std::unique_ptr<TIFFOpenOptions, TIFFCloser> const options(TIFFOpenOptionsAlloc());
  if (!options) return false;
  auto const ignore = [](TIFF*, void*, char const*, char const*, va_list) { return 1; };
  TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), static_cast<tmsize_t>(kMostMemory));
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), ignore, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
  std::unique_ptr<TIFF, TIFFCloser> const tiff(
      TIFFClientOpenExt("", "rm", &source, TIFFSource::Read, TIFFSource::Write, TIFFSource::Seek,
                        TIFFSource::Close, TIFFSource::Size, nullptr, nullptr, options.get()));
  std::uint32_t width = 0;
  std::uint32_t height = 0;
  if (!tiff || !TIFFGetField(tiff.get(), TIFFTAG_IMAGEWIDTH, &width) ||
      !TIFFGetField(tiff.get(), TIFFTAG_IMAGELENGTH, &height) || !SetSize(info, width, height) ||
      !DecodeTIFF(tiff.get(), info, pixels)) {
    return false;
  }
  std::uint16_t extras = 0;
  std::uint16_t* kinds = nullptr;
  if (TIFFGetField(tiff.get(), TIFFTAG_EXTRASAMPLES, &extras, &kinds) && extras != 0) {
    info.hasAlpha = std::any_of(kinds, kinds + extras,
                                [](std::uint16_t kind) { return kind != EXTRASAMPLE_UNSPECIFIED; });
  }
  info.frames = TIFFNumberOfDirectories(tiff.get());
  info.exif = Exif::Read(bytes);
  info.horizontalDPI = info.exif.horizontalDPI;
  info.verticalDPI = info.exif.verticalDPI;
  return true;
}

// --- BMP ---------------------------------------------------------------------------------------------------

std::uint32_t GetNumber(std::string_view bytes, std::size_t at, int size) noexcept {
  std::uint32_t value = 0;
  for (int i = 0; i < size; ++i) value |= std::uint32_t{static_cast<unsigned char>(bytes[at + i])} << 8 * i;
  return value;
}

struct BMPLayout {
  std::uint32_t header;
  std::uint32_t bits;
  std::uint32_t packing;
  std::uint32_t pixels;  // where they begin
  bool isOld;
  bool isFromTop;
};

// Pairs of a count and a colour. A count of 0 begins something else: 0 the next row, 1 the end, 2 a step to the right
// and down, more so many colours as they are. Each colour takes `bits`.
std::string UnpackBMP(std::string_view packed, std::uint32_t bits, std::uint32_t width,
                      std::uint32_t height) {
  std::string colours(std::size_t{width} * height, 0);
  std::uint64_t x = 0;
  std::uint64_t y = 0;
  auto const put = [&](unsigned colour) {
    if (x < width && y < height) colours[y * width + x] = static_cast<char>(colour);
    ++x;
  };
  auto const get = [&](std::size_t at, unsigned i) {
    unsigned const byte = static_cast<unsigned char>(packed[at + (bits == 8 ? i : i / 2)]);
    return bits == 8 ? byte : i % 2 == 0 ? byte >> 4 : byte & 15;
  };
  for (std::size_t at = 0; at + 2 <= packed.size() && y < height;) {
    unsigned const count = static_cast<unsigned char>(packed[at]);
    unsigned const what = static_cast<unsigned char>(packed[at + 1]);
    at += 2;
    if (count != 0) {
      for (unsigned i = 0; i < count; ++i) put(get(at - 1, bits == 8 ? 0 : i % 2));
    } else if (what == 0) {
      x = 0;
      ++y;
    } else if (what == 1) {
      break;
    } else if (what == 2) {
      if (at + 2 > packed.size()) break;
      x += static_cast<unsigned char>(packed[at]);
      y += static_cast<unsigned char>(packed[at + 1]);
      at += 2;
    } else {
      std::size_t const size = bits == 8 ? what : (what + 1) / 2;
      if (at + size > packed.size()) break;
      for (unsigned i = 0; i < what; ++i) put(get(at, i));
      at += size + size % 2;
    }
  }
  return colours;
}

// A colour's part of a pixel, spread over 0 to 255.
unsigned char GetPart(std::uint32_t pixel, std::uint32_t mask) noexcept {
  if (mask == 0) return 0;
  int const shift = std::countr_zero(mask);
  return static_cast<unsigned char>(std::uint64_t{(pixel & mask) >> shift} * 255 / (mask >> shift));
}

bool KeepBMP(std::string_view bytes, BMPLayout const& layout, ImageInfo const& info, Pixels& pixels) {
  if (!pixels.Resize(info.width, info.height)) return false;
  std::uint32_t masks[4] = {0xFF0000, 0xFF00, 0xFF, 0};
  if (layout.bits == 16) std::copy_n(std::begin({0x7C00u, 0x3E0u, 0x1Fu}), 3, masks);
  if (layout.packing == 3 || layout.packing == 6) {
    if (bytes.size() < 70) return false;
    for (int i = 0; i < 3; ++i) masks[i] = GetNumber(bytes, 54 + 4 * i, 4);
  }
  if (info.hasAlpha) masks[3] = GetNumber(bytes, 66, 4);
  bool const isPacked = layout.packing == 1 || layout.packing == 2;
  std::string const unpacked =
      isPacked ? UnpackBMP(bytes.substr(layout.pixels), layout.bits, info.width, info.height) : std::string();
  std::size_t const rowSize =
      static_cast<std::size_t>((std::uint64_t{info.width} * layout.bits + 31) / 32 * 4);
  std::size_t const palette = 14 + layout.header;
  std::size_t const entry = layout.isOld ? 3 : 4;
  for (std::uint32_t y = 0; y < info.height; ++y) {
    unsigned char* to = pixels.GetRow(layout.isFromTop ? y : info.height - 1 - y);
    std::size_t const row = layout.pixels + (isPacked ? 0 : y * rowSize);
    for (std::uint32_t x = 0; x < info.width; ++x, to += 4) {
      to[3] = 255;
      if (layout.bits > 8) {
        std::uint32_t const pixel =
            GetNumber(bytes, row + std::size_t{x} * (layout.bits / 8), static_cast<int>(layout.bits / 8));
        for (int i = 0; i < 3; ++i) to[i] = GetPart(pixel, masks[i]);
        if (info.hasAlpha) to[3] = GetPart(pixel, masks[3]);
        continue;
      }
      std::size_t const bit = std::size_t{x} * layout.bits;
      std::uint32_t const index =
          isPacked
              ? static_cast<unsigned char>(unpacked[std::size_t{info.width} * y + x])
              : GetNumber(bytes, row + bit / 8, 1) >> (8 - layout.bits - bit % 8) & ((1u << layout.bits) - 1);
      std::size_t const colour = palette + index * entry;
      if (colour + 3 > layout.pixels) continue;  // black
      for (int i = 0; i < 3; ++i) to[i] = static_cast<unsigned char>(bytes[colour + 2 - i]);
    }
  }
  return true;
}

// Behind 14 bytes, in which the place of the pixels stands at 10, follows a header that begins with its own
// size: 12 bytes with 16-bit dimensions, or at least 40 with 32-bit ones, where the height is negative for
// rows from top to bottom. Numbers are little-endian.
bool ReadBMP(std::string_view bytes, ImageInfo& info, Pixels* kept) {
  auto const number = [bytes](std::size_t at, int size) { return GetNumber(bytes, at, size); };
  if (bytes.size() < 26) return false;
  std::uint32_t const pixels = number(10, 4);
  std::uint32_t const header = number(14, 4);
  if ((header != 12 && header < 40) || header > bytes.size() - 14) return false;
  bool const isOld = header == 12;
  std::uint32_t const width = isOld ? number(18, 2) : number(18, 4);
  auto const height = static_cast<std::int32_t>(isOld ? number(20, 2) : number(22, 4));
  std::uint32_t const bits = isOld ? number(24, 2) : number(28, 2);
  std::uint32_t const packing = isOld ? 0 : number(30, 4);
  constexpr std::uint32_t kBits[] = {1, 4, 8, 16, 24, 32};
  if (std::find(std::begin(kBits), std::end(kBits), bits) == std::end(kBits) ||
      !SetSize(info, width, static_cast<std::uint64_t>(std::abs(std::int64_t{height})))) {
    return false;
  }
  std::uint64_t const row = (std::uint64_t{width} * bits + 31) / 32 * 4;
  if (pixels < 14 + header || pixels >= bytes.size()) return false;
  bool const isPlain = packing == 0 || packing == 3 || packing == 6;
  if (isPlain && row * info.height > bytes.size() - pixels) return false;
  if (!isPlain && !(packing == 1 && bits == 8) && !(packing == 2 && bits == 4)) return false;
  if (!isOld) {
    info.horizontalDPI = number(38, 4) * kInchesInMeter;
    info.verticalDPI = number(42, 4) * kInchesInMeter;
  }
  info.hasAlpha = header >= 56 && bits == 32 && number(66, 4) != 0;
  return !kept || KeepBMP(bytes, {header, bits, packing, pixels, isOld, height < 0 && !isOld}, info, *kept);
}

// --- PDF ---------------------------------------------------------------------------------------------------

bool ReadPDF(std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  std::string page;
  if (!RenderPDF(bytes, pixels ? std::max(pixels->width, pixels->height) : 0, page) ||
      !ReadPNG(page, info, pixels))
    return false;
  info.horizontalDPI = info.verticalDPI = 72;
  info.hasAlpha = false;
  return true;
}

}  // namespace

QuadChar FindImageType(std::string_view bytes) {
  using namespace std::string_view_literals;
  constexpr std::pair<std::string_view, QuadChar::Type> kBeginnings[] = {
      {"\xFF\xD8\xFF"sv, QuadChar::kType_JPEG}, {"\x89PNG\r\n\x1A\n"sv, QuadChar::kType_PNG},
      {"GIF8"sv, QuadChar::kType_GIFf},         {"II*\0"sv, QuadChar::kType_TIFF},
      {"MM\0*"sv, QuadChar::kType_TIFF},        {"BM"sv, QuadChar::kType_BMP},
      {"%PDF-"sv, QuadChar::kType_PDF},
  };
  for (auto const& [beginning, type] : kBeginnings) {
    if (bytes.substr(0, beginning.size()) == beginning) return type;
  }
  return {};
}

bool ReadImage(QuadChar type, std::string_view bytes, ImageInfo& info, Pixels* pixels) {
  if (type == QuadChar() || FindImageType(bytes) != type) return false;
  switch (type.GetValue()) {
    case QuadChar::kType_JPEG:
      return ReadJPEG(bytes, info, pixels);
    case QuadChar::kType_PNG:
      return ReadPNG(bytes, info, pixels);
    case QuadChar::kType_GIFf:
      return ReadGIF(bytes, info, pixels);
    case QuadChar::kType_TIFF:
      return ReadTIFF(bytes, info, pixels);
    case QuadChar::kType_PDF:
      return ReadPDF(bytes, info, pixels);
    default:
      return ReadBMP(bytes, info, pixels);
  }
}

}  // namespace Velmar
