#pragma once

#include <string>
#include <string_view>

#include "support/Error.h"

namespace Velmar {

// Bytes as text. Two digits for each byte: CRC::ConvertDataToBase16String.
struct VELMAR_EXPORT ConversionUtils {
  static constexpr std::string_view kBase64Letters =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  // One line with "=" at its end, whatever the flag.
  static Error ConvertToBase64(std::string_view bytes, std::string& text, bool = true);
  // Reads tokens too, which have "-" and "_" and no "=". No bytes after an error.
  static Error ConvertFromBase64(std::string_view text, std::string& bytes);
  // Percent-encoded, but for letters, digits, "-._~" and what is kept.
  static std::string ConvertToURL(std::string_view bytes, std::string_view kept = {});
};

}  // namespace Velmar
