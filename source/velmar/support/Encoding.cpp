#include "support/Encoding.h"

#include <array>
#include <cstdint>

namespace Velmar {

namespace {

constexpr std::string_view kLetters = ConversionUtils::kBase64Letters;

constexpr std::array<std::int8_t, 256> kValues = [] {
  std::array<std::int8_t, 256> values{};
  values.fill(-1);
  for (std::size_t i = 0; i < kLetters.size(); ++i) {
    values[static_cast<unsigned char>(kLetters[i])] = static_cast<std::int8_t>(i);
  }
  values['-'] = 62;
  values['_'] = 63;
  return values;
}();

}  // namespace

Error ConversionUtils::ConvertToBase64(std::string_view bytes, std::string& text, bool) {
  std::string result((bytes.size() + 2) / 3 * 4, '=');
  char* to = result.data();
  for (std::size_t at = 0; at < bytes.size(); at += 3, to += 4) {
    std::size_t const count = std::min<std::size_t>(bytes.size() - at, 3);
    std::uint32_t bits = 0;
    for (std::size_t i = 0; i < count; ++i)
      bits |= std::uint32_t{static_cast<unsigned char>(bytes[at + i])} << (16 - 8 * i);
    for (std::size_t i = 0; i <= count; ++i) to[i] = kLetters[bits >> (18 - 6 * i) & 63];
  }
  text = std::move(result);
  return 0;
}

Error ConversionUtils::ConvertFromBase64(std::string_view text, std::string& bytes) {
  std::string result;
  // Padding, where there is any, fills up the last four letters.
  if (text.size() % 4 == 0) {
    for (int i = 0; i < 2 && !text.empty() && text.back() == '='; ++i) text.remove_suffix(1);
  }
  bool good = text.size() % 4 != 1;
  result.reserve(text.size() / 4 * 3 + 2);
  std::uint32_t bits = 0;
  int held = 0;
  for (char const letter : text) {
    int const value = kValues[static_cast<unsigned char>(letter)];
    good = good && value >= 0;
    bits = bits << 6 | static_cast<std::uint32_t>(value);
    held += 6;
    if (held < 8) continue;
    held -= 8;
    result += static_cast<char>(bits >> held);
  }
  if (!good) result.clear();
  bytes = std::move(result);
  return good ? 0 : kErrorEncoding;
}

std::string ConversionUtils::ConvertToURL(std::string_view bytes, std::string_view kept) {
  constexpr char kHex[] = "0123456789ABCDEF";
  std::string url;
  for (char const c : bytes) {
    auto const byte = static_cast<unsigned char>(c);
    bool const isPlain = (byte >= '0' && byte <= '9') || ((byte | 32) >= 'a' && (byte | 32) <= 'z') ||
                         std::string_view("-._~").find(c) != std::string_view::npos ||
                         kept.find(c) != kept.npos;
    if (isPlain)
      url += c;
    else
      url += {'%', kHex[byte >> 4], kHex[byte & 15]};
  }
  return url;
}

}  // namespace Velmar
