#include "support/Encodings.h"

#include <unicode/ucnv.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

namespace Velmar {

namespace {

// The encodings by their numbers, with their names in the converter library and in the world. Number 2 is
// "not known". Numbers are passed between applications: none may change.
constexpr std::array<char const*, 40> kNames = {"ISO-8859-1",   "UTF-8",        "",
                                                "US-ASCII",     "windows-1252", "Shift_JIS",
                                                "EUC-JP",       "Big5",         "GB18030",
                                                "EUC-KR",       "UTF-16BE",     "UTF-16LE",
                                                "UTF-32BE",     "UTF-32LE",     "macintosh",
                                                "ISO-8859-2",   "ISO-8859-3",   "ISO-8859-4",
                                                "ISO-8859-5",   "ISO-8859-6",   "ISO-8859-7",
                                                "ISO-8859-8",   "ISO-8859-9",   "ISO-8859-13",
                                                "ISO-8859-15",  "windows-1250", "windows-1251",
                                                "windows-1253", "windows-1254", "windows-1255",
                                                "windows-1256", "windows-1257", "windows-1258",
                                                "ISO-2022-JP",  "KOI8-R",       "KOI8-U",
                                                "GB2312",       "GBK",          "TIS-620",
                                                "UTF-16"};

struct CloseConverter {
  void operator()(UConverter* converter) const noexcept { ucnv_close(converter); }
};

std::unique_ptr<UConverter, CloseConverter> OpenConverter(Unicode::Encoding encoding) {
  unsigned const index = static_cast<unsigned>(encoding);
  if (index >= kNames.size() || encoding == Unicode::kUnknown) return nullptr;
  UErrorCode error = U_ZERO_ERROR;
  std::unique_ptr<UConverter, CloseConverter> converter(ucnv_open(kNames[index], &error));
  if (U_FAILURE(error)) return nullptr;
  ucnv_setFromUCallBack(converter.get(), UCNV_FROM_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
  ucnv_setToUCallBack(converter.get(), UCNV_TO_U_CALLBACK_STOP, nullptr, nullptr, nullptr, &error);
  return converter;
}

constexpr std::size_t kBuffered = 1024;

void SwapPairs(char* bytes, std::size_t size) noexcept {
  for (std::size_t i = 0; i < size; i += 2) std::swap(bytes[i], bytes[i + 1]);
}

char* WriteUTF8(std::uint32_t code, char* to) noexcept {
  auto const put = [&to](std::uint32_t byte) { *to++ = static_cast<char>(byte); };
  if (code < 0x80) {
    put(code);
    return to;
  }
  if (code < 0x800) {
    put(0xC0 | code >> 6);
  } else {
    if (code < 0x10000) {
      put(0xE0 | code >> 12);
    } else {
      put(0xF0 | code >> 18);
      put(0x80 | (code >> 12 & 0x3F));
    }
    put(0x80 | (code >> 6 & 0x3F));
  }
  put(0x80 | (code & 0x3F));
  return to;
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

namespace {

// Bytes that are characters by themselves, in blocks that compilers turn into vectors; how many there were.
std::size_t WidenPlain(char const* from, std::size_t size, char16_t* to) noexcept {
  constexpr std::size_t kBlock = 8;
  std::size_t done = 0;
  for (; size - done >= kBlock; done += kBlock) {
    std::uint64_t word;
    std::memcpy(&word, from + done, sizeof word);
    if (word & 0x8080808080808080) break;
    unsigned char block[kBlock];
    char16_t units[kBlock];
    std::memcpy(block, &word, sizeof block);
    for (std::size_t i = 0; i < kBlock; ++i) units[i] = block[i];
    std::memcpy(to + done, units, sizeof units);
  }
  return done;
}

}  // namespace

char16_t* DecodeUTF8(std::string_view bytes, char16_t* to, bool goOn) {
  for (std::size_t i = 0; i < bytes.size();) {
    unsigned char const first = static_cast<unsigned char>(bytes[i]);
    if (first < 0x80) {
      *to++ = first;
      ++i;
      std::size_t const plain = WidenPlain(bytes.data() + i, bytes.size() - i, to);
      to += plain;
      i += plain;
      continue;
    }
    if (first >= 0xC2 && first < 0xE0 && i + 1 < bytes.size() && (bytes[i + 1] & 0xC0) == 0x80) {
      *to++ = static_cast<char16_t>((first & 0x1F) << 6 | (bytes[i + 1] & 0x3F));
      i += 2;
      continue;
    }
    std::size_t const length = first >= 0xF0 ? 4 : first >= 0xE0 ? 3 : 2;
    std::uint32_t code = first & (0x7Fu >> length);
    bool isSound = first >= 0xC0 && first < 0xF8 && length <= bytes.size() - i;
    for (std::size_t k = 1; isSound && k < length; ++k) {
      unsigned char const next = static_cast<unsigned char>(bytes[i + k]);
      isSound = (next & 0xC0) == 0x80;
      code = code << 6 | (next & 0x3F);
    }
    // Longer forms than needed, halves of pairs and numbers beyond the last character are invalid too.
    constexpr std::uint32_t kLowest[] = {0x80, 0x800, 0x10000};
    isSound = isSound && code >= kLowest[length - 2] && code <= 0x10FFFF && (code & 0xFFFFF800) != 0xD800;
    if (!isSound) {
      if (!goOn) return nullptr;
      *to++ = 0xFFFD;
      ++i;
      continue;
    }
    if (code >= 0x10000) {
      *to++ = static_cast<char16_t>(0xD7C0 + (code >> 10));
      code = 0xDC00 | (code & 0x3FF);
    }
    *to++ = static_cast<char16_t>(code);
    i += length;
  }
  return to;
}

bool DecodeUTF8(std::string_view bytes, std::u16string& out, bool goOn) {
  char16_t buffer[kBuffered];
  out.clear();
  while (!bytes.empty()) {
    // No character is cut: up to three bytes that begin with the bits 10 follow its first one.
    auto const isFirst = [&](std::size_t at) { return at == bytes.size() || (bytes[at] & 0xC0) != 0x80; };
    std::size_t const most = std::min(bytes.size(), kBuffered);
    std::size_t size = most;
    while (size + 3 > most && !isFirst(size)) --size;
    if (!isFirst(size)) size = most;  // more of them belong to no character
    char16_t* const end = DecodeUTF8(bytes.substr(0, size), buffer, goOn);
    if (!end) return false;
    out.append(buffer, static_cast<std::size_t>(end - buffer));
    bytes.remove_prefix(size);
  }
  return true;
}

bool EncodeUTF8(std::u16string_view text, std::string& out, bool goOn) {
  char buffer[kBuffered];
  out.clear();
  for (std::size_t i = 0; i < text.size();) {
    char* to = buffer;
    for (std::size_t const end = std::min(text.size(), i + kBuffered / 4); i < end; ++i) {
      std::uint32_t code = text[i];
      if (code < 0x80) {
        *to++ = static_cast<char>(code);
        continue;
      }
      if (Unicode::IsHighSurrogate(text[i]) && i + 1 < text.size() && Unicode::IsLowSurrogate(text[i + 1])) {
        code = 0x10000 + ((code - 0xD800) << 10 | (text[++i] - 0xDC00u));
      } else if ((code & 0xF800) == 0xD800) {
        if (!goOn) return false;
        code = 0xFFFD;
      }
      to = WriteUTF8(code, to);
    }
    out.append(buffer, static_cast<std::size_t>(to - buffer));
  }
  return true;
}

bool Encode(std::u16string_view text, Unicode::Encoding encoding, std::string& out) {
  switch (encoding) {
    case Unicode::kUTF8:
      return EncodeUTF8(text, out, false);
    case Unicode::kISO8859_1:
      out.assign(text.begin(), text.end());
      return std::all_of(text.begin(), text.end(), [](char16_t c) { return c <= 0xFF; });
    // Every unit as it is, halves of pairs too, which a converter would refuse.
    case Unicode::kUTF16:
    case Unicode::kUTF16LittleEndian:
    case Unicode::kUTF16BigEndian:
      out.assign(reinterpret_cast<char const*>(text.data()), text.size() * 2);
      if (encoding == Unicode::kUTF16BigEndian) SwapPairs(out.data(), out.size());
      return true;
    default:
      break;
  }
  out.clear();
  auto const converter = OpenConverter(encoding);
  if (!converter) return false;
  char buffer[kBuffered];
  char16_t const* from = text.data();
  UErrorCode error;
  do {
    error = U_ZERO_ERROR;
    char* to = buffer;
    ucnv_fromUnicode(converter.get(), &to, std::end(buffer), &from, text.data() + text.size(), nullptr, true,
                     &error);
    out.append(buffer, static_cast<std::size_t>(to - buffer));
  } while (error == U_BUFFER_OVERFLOW_ERROR);
  return U_SUCCESS(error);
}

bool Decode(std::string_view bytes, Unicode::Encoding encoding, std::u16string& out) {
  switch (encoding) {
    case Unicode::kUTF8:
      return DecodeUTF8(bytes, out, false);
    case Unicode::kISO8859_1:
      out.resize(bytes.size());
      std::transform(bytes.begin(), bytes.end(), out.begin(),
                     [](char c) { return static_cast<unsigned char>(c); });
      return true;
    case Unicode::kUTF16:
    case Unicode::kUTF16LittleEndian:
    case Unicode::kUTF16BigEndian:
      out.resize(bytes.size() / 2);
      std::copy_n(bytes.begin(), out.size() * 2, reinterpret_cast<char*>(out.data()));
      if (encoding == Unicode::kUTF16BigEndian)
        SwapPairs(reinterpret_cast<char*>(out.data()), out.size() * 2);
      return bytes.size() % 2 == 0;
    default:
      break;
  }
  out.clear();
  auto const converter = OpenConverter(encoding);
  if (!converter) return false;
  char16_t buffer[kBuffered];
  char const* from = bytes.data();
  UErrorCode error;
  do {
    error = U_ZERO_ERROR;
    char16_t* to = buffer;
    ucnv_toUnicode(converter.get(), &to, std::end(buffer), &from, bytes.data() + bytes.size(), nullptr, true,
                   &error);
    out.append(buffer, static_cast<std::size_t>(to - buffer));
  } while (error == U_BUFFER_OVERFLOW_ERROR);
  return U_SUCCESS(error);
}

namespace Unicode {

std::size_t ConvertFromUTF16(char16_t const* text, std::size_t count, std::string& out) {
  std::size_t const used =
      count > 1 && IsHighSurrogate(text[0]) && IsLowSurrogate(text[1]) ? 2 : std::min<std::size_t>(count, 1);
  std::string bytes;
  if (!EncodeUTF8({text, used}, bytes, false)) return 0;
  out += bytes;
  return used;
}

Encoding GetEncodingFromIANAName(std::u16string_view name) {
  std::string const wanted = unistring(name).ToUTF8();
  UErrorCode error = U_ZERO_ERROR;
  char const* const standard = ucnv_getStandardName(wanted.c_str(), "MIME", &error);
  for (std::size_t i = 0; i < kNames.size(); ++i) {
    if (i == kUnknown) continue;
    if (ucnv_compareNames(kNames[i], wanted.c_str()) == 0) return static_cast<Encoding>(i);
  }
  for (std::size_t i = 0; standard && i < kNames.size(); ++i) {
    if (ucnv_compareNames(kNames[i], standard) == 0) return static_cast<Encoding>(i);
  }
  return kUnknown;
}

unistring GetEncodingIANAName(Encoding encoding) {
  unsigned const index = static_cast<unsigned>(encoding);
  return index < kNames.size() ? unistring::FromASCII(kNames[index]) : unistring();
}

}  // namespace Unicode
}  // namespace Velmar
