#include "support/Encodings.h"

#include <unicode/ucnv.h>

#include <array>
#include <memory>

namespace Velmar {

namespace {

// The encodings from number 3 on, by their names in the converter library and to the world. Numbers are passed
// between applications: add names at the end.
constexpr std::array<char const*, 36> kNames = {
    "US-ASCII",     "windows-1252", "Shift_JIS",    "EUC-JP",       "Big5",         "GB18030",      "EUC-KR",      "UTF-16BE",
    "UTF-16LE",     "UTF-32BE",     "UTF-32LE",     "macintosh",    "ISO-8859-2",   "ISO-8859-3",   "ISO-8859-4",  "ISO-8859-5",
    "ISO-8859-6",   "ISO-8859-7",   "ISO-8859-8",   "ISO-8859-9",   "ISO-8859-13",  "ISO-8859-15",  "windows-1250", "windows-1251",
    "windows-1253", "windows-1254", "windows-1255", "windows-1256", "windows-1257", "windows-1258", "ISO-2022-JP", "KOI8-R",
    "KOI8-U",       "GB2312",       "GBK",          "TIS-620"};
constexpr int kFirstNamed = 3;

struct CloseConverter {
  void operator()(UConverter* converter) const noexcept { ucnv_close(converter); }
};

std::unique_ptr<UConverter, CloseConverter> OpenConverter(Unicode::Encoding encoding) {
  int const index = encoding - kFirstNamed;
  if (index < 0 || index >= static_cast<int>(kNames.size())) return nullptr;
  UErrorCode error = U_ZERO_ERROR;
  std::unique_ptr<UConverter, CloseConverter> converter(ucnv_open(kNames[index], &error));
  if (U_FAILURE(error)) return nullptr;
  ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
  ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
  return converter;
}

}  // namespace

void AppendCodePoint(std::u16string& text, std::uint32_t codePoint) {
  if (codePoint < 0x10000) {
    text += static_cast<char16_t>(codePoint);
  } else {
    text += static_cast<char16_t>(0xD7C0 + (codePoint >> 10));
    text += static_cast<char16_t>(0xDC00 | (codePoint & 0x3FF));
  }
}

bool DecodeUTF8(std::string_view bytes, std::u16string& out, bool goOn) {
  out.clear();
  out.reserve(bytes.size());
  for (std::size_t i = 0; i < bytes.size();) {
    unsigned char const first = static_cast<unsigned char>(bytes[i]);
    if (first < 0x80) {
      out += first;
      ++i;
      continue;
    }
    std::size_t const length = first >= 0xC2 && first < 0xE0 ? 2 : first >= 0xE0 && first < 0xF0 ? 3 : first >= 0xF0 && first < 0xF5 ? 4 : 0;
    std::uint32_t code = length == 2 ? first & 0x1F : length == 3 ? first & 0x0F : first & 0x07;
    bool good = length != 0 && i + length <= bytes.size();
    for (std::size_t k = 1; good && k < length; ++k) {
      unsigned char const next = static_cast<unsigned char>(bytes[i + k]);
      good = (next & 0xC0) == 0x80;
      code = code << 6 | (next & 0x3F);
    }
    // Longer forms than needed, halves of pairs and numbers beyond the last character are invalid too.
    good = good && !(length == 3 && (code < 0x800 || (code >= 0xD800 && code < 0xE000))) && !(length == 4 && (code < 0x10000 || code > 0x10FFFF));
    if (!good) {
      if (!goOn) return false;
      out += char16_t{0xFFFD};
      ++i;
      continue;
    }
    AppendCodePoint(out, code);
    i += length;
  }
  return true;
}

bool Encode(std::u16string_view text, Unicode::Encoding encoding, std::string& out) {
  out.clear();
  switch (encoding) {
    case Unicode::kISO8859_1:
      for (char16_t c : text) {
        if (c > 0xFF) return false;
        out += static_cast<char>(c);
      }
      return true;
    case Unicode::kUTF8:
      for (std::size_t i = 0; i < text.size();) {
        std::size_t const used = Unicode::ConvertFromUTF16(text.data() + i, text.size() - i, out);
        if (used == 0) return false;
        i += used;
      }
      return true;
    case Unicode::kUTF16:
      out.assign(reinterpret_cast<char const*>(text.data()), text.size() * 2);
      return true;
    default: break;
  }
  auto const converter = OpenConverter(encoding);
  if (!converter) return false;
  UErrorCode error = U_ZERO_ERROR;
  out.resize(text.size() * 8 + 16);
  int const size = ucnv_fromUChars(converter.get(), out.data(), static_cast<int>(out.size()), text.data(), static_cast<int>(text.size()), &error);
  out.resize(U_SUCCESS(error) ? size : 0);
  return U_SUCCESS(error);
}

bool Decode(std::string_view bytes, Unicode::Encoding encoding, std::u16string& out) {
  switch (encoding) {
    case Unicode::kISO8859_1:
      out.clear();
      for (char c : bytes) out += static_cast<unsigned char>(c);
      return true;
    case Unicode::kUTF8: return DecodeUTF8(bytes, out, false);
    case Unicode::kUTF16:
      if (bytes.size() % 2) return false;
      out.resize(bytes.size() / 2);
      std::copy(bytes.begin(), bytes.end(), reinterpret_cast<char*>(out.data()));
      return true;
    default: break;
  }
  auto const converter = OpenConverter(encoding);
  if (!converter) return false;
  UErrorCode error = U_ZERO_ERROR;
  out.resize(bytes.size() * 2 + 16);
  int const size = ucnv_toUChars(converter.get(), out.data(), static_cast<int>(out.size()), bytes.data(), static_cast<int>(bytes.size()), &error);
  out.resize(U_SUCCESS(error) ? size : 0);
  return U_SUCCESS(error);
}

namespace Unicode {

std::size_t ConvertFromUTF16(char16_t const* text, std::size_t count, std::string& out) {
  if (count == 0) return 0;
  std::uint32_t code = text[0];
  std::size_t used = 1;
  if (IsHighSurrogate(text[0]) && count > 1 && IsLowSurrogate(text[1])) {
    code = 0x10000 + ((text[0] - 0xD800u) << 10 | (text[1] - 0xDC00u));
    used = 2;
  } else if ((text[0] & 0xF800) == 0xD800) {
    return 0;
  }
  if (code < 0x80) {
    out += static_cast<char>(code);
  } else if (code < 0x800) {
    out += static_cast<char>(0xC0 | code >> 6);
    out += static_cast<char>(0x80 | (code & 0x3F));
  } else {
    if (code < 0x10000) {
      out += static_cast<char>(0xE0 | code >> 12);
    } else {
      out += static_cast<char>(0xF0 | code >> 18);
      out += static_cast<char>(0x80 | (code >> 12 & 0x3F));
    }
    out += static_cast<char>(0x80 | (code >> 6 & 0x3F));
    out += static_cast<char>(0x80 | (code & 0x3F));
  }
  return used;
}

Encoding GetEncodingFromIANAName(std::u16string_view name) {
  unistring const wanted(name);
  if (wanted.CaseInsensitiveEqual(u"ISO-8859-1")) return kISO8859_1;
  if (wanted.CaseInsensitiveEqual(u"UTF-8")) return kUTF8;
  if (wanted.CaseInsensitiveEqual(u"UTF-16")) return kUTF16;
  for (std::size_t i = 0; i < kNames.size(); ++i) {
    if (ucnv_compareNames(kNames[i], wanted.ToUTF8().c_str()) == 0) return static_cast<Encoding>(kFirstNamed + i);
  }
  return kUnknown;
}

unistring GetEncodingIANAName(Encoding encoding) {
  if (encoding == kISO8859_1) return u"ISO-8859-1";
  if (encoding == kUTF8) return u"UTF-8";
  if (encoding == kUTF16) return u"UTF-16";
  int const index = encoding - kFirstNamed;
  return index >= 0 && index < static_cast<int>(kNames.size()) ? unistring::FromASCII(kNames[index]) : unistring();
}

}  // namespace Unicode
}  // namespace Velmar
