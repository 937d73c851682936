#include "support/DataTypeDetector.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

#include "support/ByteBuffer.h"

namespace Velmar {

DataTypeDetector::KnownDataFormatsType DataTypeDetector::GuessDataType(ByteBuffer const& bytes,
                                                                       UnicodeEncodingBOMType& mark) {
  constexpr std::size_t kLooked = 4096;
  unsigned char const* begin = nullptr;
  std::uint32_t available = 0;
  mark = kNoBOM;
  if (bytes.GetUnitPointer(0, begin, available) != 0 || available == 0) return kUnknown;
  std::string text(reinterpret_cast<char const*>(begin), std::min<std::size_t>(available, kLooked));
  if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) {
    mark = text[0] == '\xFF' ? kUTF16 : kUTF16Swapped;
    std::erase(text, '\0');
    text.erase(0, 2);
  } else if (text.starts_with("\xEF\xBB\xBF")) {
    mark = kUTF8;
    text.erase(0, 3);
  }

  bool const hasControls = std::any_of(text.begin(), text.end(), [](unsigned char c) {
    return c < ' ' && !std::isspace(c) &&
           c != '\x1B';  // with which some Japanese encodings change their sets
  });
  if ((hasControls && mark != kUTF16 && mark != kUTF16Swapped) || text.starts_with("%PDF-")) return kBinary;
  text.erase(0, text.find_first_not_of(" \t\r\n"));
  std::transform(text.begin(), text.end(), text.begin(), [](unsigned char c) { return std::tolower(c); });
  struct {
    std::string_view beginning;
    KnownDataFormatsType type;
  } constexpr kTypes[] = {{"{\\rtf", kRTF}, {"<!doctype html", kHTML},
                          {"<html", kHTML}, {"<?xml", kXML},
                          {"{", kJSON},     {"[", kJSON},
                          {"#!", kScript}};
  for (auto const& [beginning, type] : kTypes) {
    if (text.starts_with(beginning)) return type;
  }
  return kPlainText;
}

}  // namespace Velmar
