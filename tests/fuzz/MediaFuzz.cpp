// Reads pictures and sounds of strangers. Build with clang:
//   cmake -B build-fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined
//   ninja -C build-fuzz MediaFuzz
// Begin with some small files of each kind.
#include <string_view>

#include "Check.h"
#include "support/ImageFormats.h"
#include "support/MediaMetadata.h"

using namespace Velmar;

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  std::string_view const bytes(reinterpret_cast<char const*>(data), size);
  Exif::Read(bytes);
  ByteBuffer const buffer(data, size);
  Exif().AddPropertyList(buffer);
  AudioMetadata::Load(buffer, QuadChar::kType_MP3);
  AudioMetadata::Load(buffer, QuadChar::kType_M4A);
  QuadChar const type = FindImageType(bytes);
  ImageInfo info;
  if (type == QuadChar::kType_PDF || !ReadImage(type, bytes, info)) return 0;  // another program reads PDF
  if (std::uint64_t{info.width} * info.height > 1 << 20) return 0;
  for (std::uint32_t const wanted : {1u, 7u, 10000u}) {
    Pixels pixels;
    pixels.width = pixels.height = wanted;
    if (ReadImage(type, bytes, info, &pixels)) {
      Check(pixels.bytes.size() >= std::size_t{4} * pixels.width * pixels.height);
      TurnPixels(pixels, info.exif.orientation);
    }
  }
  return 0;
}
