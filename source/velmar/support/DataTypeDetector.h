#pragma once

#include <cstdint>

#include "support/Export.h"

namespace Velmar {

class ByteBuffer;

// What unknown bytes are, judged by how they begin.
struct VELMAR_EXPORT DataTypeDetector {
  // Style sheets, scripts without "#!" and tables of values look like any other text, and count as that.
  enum KnownDataFormatsType : std::uint32_t {
    kUnknown = 0,
    kBinary = 1,
    kPlainText = 2,
    kHTML = 3,
    kXML = 4,
    kJSON = 7,
    kCSS = 8,
    kScript = 9,
    kRTF = 11,
    kCSV = 12,
  };
  enum UnicodeEncodingBOMType : std::uint32_t { kNoBOM = 0, kUTF8 = 1, kUTF16 = 2, kUTF16Swapped = 3 };

  static KnownDataFormatsType GuessDataType(ByteBuffer const& bytes, UnicodeEncodingBOMType& mark);
  static bool IsText(KnownDataFormatsType type) noexcept { return type >= kPlainText && type <= kCSV; }
};

}  // namespace Velmar
