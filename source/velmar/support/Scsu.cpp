#include "support/Scsu.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "support/Text.h"

namespace Velmar {

// The bytes begin in the single-byte mode, where 20 to 7F and a few controls are themselves, and 80 to FF
// count from the place of the current one of eight windows. The other bytes are tags: they change or move the
// window, quote one character, or lead to the Unicode mode, where units stand as two bytes, high byte first,
// and E0 to F2 are the tags.
//
//   Öl        D6 6C                        window 0 begins at U+0080
//   да        12 B4 B0                     to window 2, at U+0400
//   5 €       35 20 06 2C                  one quoted sign
//   東京 ab   0F 67 71 4E AC E0 20 61 62   to the Unicode mode and back

namespace {

// Tags of the single-byte mode and, from E0 on, of the Unicode mode.
enum : unsigned char {
  kSQ0 = 0x01,  // one character from window 0 to 7
  kSDX = 0x0B,  // defines a window beyond the basic plane
  kSQU = 0x0E,  // one unit as it is
  kSCU = 0x0F,  // to the Unicode mode
  kSC0 = 0x10,  // to window 0 to 7
  kSD0 = 0x18,  // defines window 0 to 7 and goes there
  kUC0 = 0xE0,
  kUD0 = 0xE8,
  kUQU = 0xF0,
  kUDX = 0xF1,
};

constexpr char16_t kStaticWindows[8] = {0x0000, 0x0080, 0x0100, 0x0300, 0x2000, 0x2080, 0x2100, 0x3000};
constexpr char16_t kFixedWindows[7] = {0x00C0, 0x0250, 0x0370, 0x0530, 0x3040, 0x30A0, 0xFF60};

// The place of a window by the byte that defines it; 0 for a byte that defines none.
constexpr std::uint32_t WindowFor(unsigned char byte) noexcept {
  if (byte == 0) return 0;
  if (byte < 0x68) return byte * 0x80u;
  if (byte < 0xA8) return byte * 0x80u + 0xAC00;
  return byte >= 0xF9 ? kFixedWindows[byte - 0xF9] : 0;
}

// Ideographs, syllables and surrogates.
constexpr bool HasNoWindow(char16_t c) noexcept { return c >= 0x3400 && c < 0xE000; }

// The byte that defines the window of a character, or 0 when it has none.
constexpr unsigned char WindowByteFor(char16_t c) noexcept {
  for (unsigned char i = 0; i < 7; ++i) {
    if (c >= kFixedWindows[i] && c < kFixedWindows[i] + 0x80) return static_cast<unsigned char>(0xF9 + i);
  }
  if (HasNoWindow(c)) return 0;
  return static_cast<unsigned char>((c < 0x3400 ? c : c - 0xAC00) / 0x80);
}

// Typographic signs and accents are single guests: they are quoted from here.
constexpr int FindStaticWindow(char16_t c) noexcept {
  for (int i = 3; i < 8; ++i) {
    if (c >= kStaticWindows[i] && c < kStaticWindows[i] + 0x80) return i;
  }
  return -1;
}

constexpr bool IsPlain(char16_t c) noexcept {
  return (c >= 0x20 && c < 0x80) || c == 0 || c == u'\t' || c == u'\n' || c == u'\r';
}

constexpr std::size_t kCompressedAtOnce = 2048;

// Converts units until `convert` refuses one, by an answer other than 0; how many were done. Mostly it refuses none, and
// compilers make vectors of the first loop: for that all numbers have one size.
template <class From, class To, class Convert>
std::size_t ConvertRun(std::basic_string_view<From> from, To*& to, Convert convert) noexcept {
  using Unit = std::make_unsigned_t<From>;
  constexpr std::size_t kAtOnce = 64;
  std::size_t size = 0;
  while (size < from.size()) {
    From const* __restrict const units = from.data() + size;
    To* __restrict const converted = to;
    std::size_t const count = std::min(kAtOnce, from.size() - size);
    std::uint16_t others = 0;
    for (std::size_t i = 0; i < count; ++i) {
      std::uint16_t unit;
      others |= convert(static_cast<Unit>(units[i]), unit);
      converted[i] = static_cast<To>(unit);
    }
    if (others) break;
    to += count;
    size += count;
  }
  for (std::uint16_t unit; size < from.size() && !convert(static_cast<Unit>(from[size]), unit); ++size)
    *to++ = static_cast<To>(unit);
  return size;
}

}  // namespace

// --- Compressing -------------------------------------------------------------------------------------------

bool SCSUCompress::NextByte(unsigned char& byte) noexcept {
  if (mTaken == mCount) return false;
  byte = static_cast<unsigned char>(mBytes[mTaken++]);
  return true;
}

bool SCSUCompress::Put(char16_t c) noexcept {
  if (mTaken != mCount) return false;
  mTaken = 0;
  mCount = static_cast<std::uint8_t>(Write(c, c, mBytes) - mBytes);
  return true;
}

// The window that holds a character, or -1.
int SCSUCompress::FindWindow(char16_t c) const noexcept {
  if (HasNoWindow(c)) return -1;
  unsigned found = 0;
  for (unsigned i = 0; i < 8; ++i) found |= (c - mWindows[i] + 0u < 0x80 ? 1u : 0u) << i;
  return found ? std::countr_zero(found) : -1;
}

bool SCSUCompress::IsShort(char16_t c) const noexcept { return IsPlain(c) || FindWindow(c) >= 0; }

// Writes a character so that the next one is at home: `next` is the same again where nobody knows it. At most
// four bytes; returns their end.
char* SCSUCompress::Write(char16_t c, char16_t next, char* to) noexcept {
  auto const put = [&to](unsigned byte) { *to++ = static_cast<char>(byte); };
  char* const begin = to;
  if (mUnicodeMode) {
    int const window = IsPlain(c) ? mWindow : FindWindow(c);
    if (window >= 0 && IsShort(next)) {
      mUnicodeMode = false;
      mWindow = static_cast<std::uint8_t>(window);
      put(kUC0 + mWindow);
      put(IsPlain(c) ? c : 0x80 + (c - mWindows[mWindow]));
    } else {
      unsigned const high = c >> 8;
      if (high >= kUC0 && high <= 0xF2) put(kUQU);
      put(high);
      put(c);
    }
  } else if (IsPlain(c)) {
    put(c);
  } else if (c < 0x20) {
    put(kSQ0);  // other controls are tags
    put(c);
  } else if (IsInWindow(c)) {
    put(0x80 + (c - mWindows[mWindow]));
  } else if (int const window = FindWindow(c); window >= 0) {
    bool const isGuest = IsInWindow(next);
    put((isGuest ? kSQ0 : kSC0) + window);
    put(0x80 + (c - mWindows[window]));
    if (!isGuest) mWindow = static_cast<std::uint8_t>(window);
  } else if (int const quoted = FindStaticWindow(c); quoted >= 0) {
    put(kSQ0 + quoted);
    put(c - kStaticWindows[quoted]);
  } else if (unsigned char const place = WindowByteFor(c)) {
    mWindow = mNextWindow;
    mNextWindow = mNextWindow == 7 ? kFirstMovable : mNextWindow + 1;
    mWindows[mWindow] = static_cast<char16_t>(WindowFor(place));
    put(kSD0 + mWindow);
    put(place);
    put(0x80 + (c - mWindows[mWindow]));
  } else if (IsShort(next)) {
    put(kSQU);
    put(c >> 8);
    put(c);
  } else {
    put(kSCU);
    put(c >> 8);  // none of these is a tag
    put(c);
    mUnicodeMode = true;
  }
  if (to - begin != 1) mLongUnits = true;
  return to;
}

// Writes the units that need no tag and no thought; how many there were.
std::size_t SCSUCompress::WriteRun(std::u16string_view text, char*& to) noexcept {
  if (mUnicodeMode) {
    std::size_t i = 0;
    for (; i < text.size() && HasNoWindow(text[i]); ++i) {
      *to++ = static_cast<char>(text[i] >> 8);
      *to++ = static_cast<char>(text[i]);
    }
    return i;
  }
  std::uint16_t const window = mWindows[mWindow];
  auto const convert = [window](std::uint16_t c, std::uint16_t& byte) {
    bool const isPlain = static_cast<std::uint16_t>(c - 0x20) < 0x60;
    std::uint16_t const place = static_cast<std::uint16_t>(c - window);
    byte = isPlain ? c : static_cast<std::uint16_t>(0x80 + place);
    return isPlain ? std::uint16_t{0} : static_cast<std::uint16_t>(place & 0xFF80);
  };
  return ConvertRun(text, to, convert);
}

void SCSUCompress::Put(std::u16string_view text, std::string& bytes) {
  char buffer[kCompressedAtOnce];
  unsigned char byte;
  while (NextByte(byte)) bytes += static_cast<char>(byte);
  for (std::size_t i = 0; i < text.size();) {
    std::size_t const end = std::min(text.size(), i + kCompressedAtOnce / 4);
    char* const to = PutSome(text, i, end, buffer);
    bytes.append(buffer, static_cast<std::size_t>(to - buffer));
    i = end;
  }
}

char* SCSUCompress::Put(std::u16string_view text, char* room) noexcept {
  return PutSome(text, 0, text.size(), room);
}

// From one unit to another: what comes behind them decides, too.
char* SCSUCompress::PutSome(std::u16string_view text, std::size_t i, std::size_t end, char* to) noexcept {
  while ((i += WriteRun(text.substr(i, end - i), to)) < end) {
    to = Write(text[i], text[std::min(i + 1, text.size() - 1)], to);
    ++i;
  }
  return to;
}

std::string SCSUCompressFromUnistring(std::u16string_view text, bool* longUnits) {
  SCSUCompress compress;
  std::string bytes;
  if (text.size() <= kCompressedAtOnce / 4) {
    char buffer[kCompressedAtOnce];
    bytes.assign(buffer, compress.Put(text, buffer));
  } else {
    bytes.reserve(text.size());
    compress.Put(text, bytes);
  }
  if (longUnits) *longUnits = compress.HasLongUnits();
  return bytes;
}

// --- Expanding ---------------------------------------------------------------------------------------------

void SCSUExpand::Emit(std::uint32_t code) noexcept {
  if (code < 0x10000) {
    mUnits[0] = static_cast<char16_t>(code);
    mCount = 1;
  } else {
    mUnits[1] = static_cast<char16_t>(0xD7C0 + (code >> 10));  // given out from the end
    mUnits[0] = static_cast<char16_t>(0xDC00 | (code & 0x3FF));
    mCount = 2;
  }
}

bool SCSUExpand::GetUnichar(char16_t& c) noexcept {
  if (mCount == 0) return false;
  c = mUnits[--mCount];
  return true;
}

bool SCSUExpand::NextByte(unsigned char byte) noexcept {
  State const state = std::exchange(mState, kNone);
  switch (state) {
    case kQuote:
      Emit(byte < 0x80 ? kStaticWindows[mOther] + byte : mWindows[mOther] + byte - 0x80);
      return true;
    case kQuoteUnicodeHigh:
      mHigh = byte;
      mState = kQuoteUnicodeLow;
      return true;
    case kQuoteUnicodeLow:
    case kUnicodeLow:
      Emit(static_cast<std::uint32_t>(mHigh << 8 | byte));
      return true;
    case kDefine: {
      std::uint32_t const window = WindowFor(byte);
      if (window == 0) return false;
      mWindows[mOther] = window;
      mWindow = mOther;
      mUnicodeMode = false;
      return true;
    }
    case kDefineExtendedHigh:
      mHigh = byte;
      mState = kDefineExtendedLow;
      return true;
    case kDefineExtendedLow:
      mWindow = mHigh >> 5;
      mWindows[mWindow] = 0x10000 + ((mHigh & 0x1Fu) << 8 | byte) * 0x80;
      mUnicodeMode = false;
      return true;
    case kNone:
      break;
  }

  if (mUnicodeMode) {
    if (byte < kUC0 || byte > 0xF2) {
      mHigh = byte;
      mState = kUnicodeLow;
    } else if (byte < kUD0) {
      mWindow = byte - kUC0;
      mUnicodeMode = false;
    } else if (byte < kUQU) {
      mOther = byte - kUD0;
      mState = kDefine;
    } else if (byte == kUQU) {
      mState = kQuoteUnicodeHigh;
    } else if (byte == kUDX) {
      mState = kDefineExtendedHigh;
    } else {
      return false;
    }
    return true;
  }
  if (byte >= 0x80) {
    Emit(mWindows[mWindow] + byte - 0x80);
  } else if (IsPlain(byte)) {
    Emit(byte);
  } else if (byte >= kSQ0 && byte < kSQ0 + 8) {
    mOther = byte - kSQ0;
    mState = kQuote;
  } else if (byte == kSDX) {
    mState = kDefineExtendedHigh;
  } else if (byte == kSQU) {
    mState = kQuoteUnicodeHigh;
  } else if (byte == kSCU) {
    mUnicodeMode = true;
  } else if (byte >= kSC0 && byte < kSD0) {
    mWindow = byte - kSC0;
  } else if (byte >= kSD0) {
    mOther = byte - kSD0;
    mState = kDefine;
  } else {
    return false;
  }
  return true;
}

// Reads the bytes that are units by themselves, or in pairs; how many there were.
std::size_t SCSUExpand::ReadRun(std::string_view bytes, char16_t*& to) noexcept {
  if (mState != kNone) return 0;
  if (mUnicodeMode) {
    std::size_t i = 0;
    for (; i + 1 < bytes.size(); i += 2) {
      unsigned const high = static_cast<unsigned char>(bytes[i]);
      if (high >= kUC0 && high <= 0xF2) break;
      *to++ = static_cast<char16_t>(high << 8 | static_cast<unsigned char>(bytes[i + 1]));
    }
    return i;
  }
  if (mWindows[mWindow] >= 0x10000) return 0;
  std::uint16_t const window = static_cast<std::uint16_t>(mWindows[mWindow] - 0x80);
  auto const convert = [window](std::uint16_t byte, std::uint16_t& unit) {
    unit = static_cast<std::uint16_t>(byte + (byte < 0x80 ? std::uint16_t{0} : window));
    return byte < 0x20 ? std::uint16_t{1} : std::uint16_t{0};
  };
  return ConvertRun(bytes, to, convert);
}

bool SCSUExpand::Expand(std::string_view bytes, std::u16string& text) {
  char16_t buffer[2 * kMostAtOnce];
  char16_t unit;
  while (GetUnichar(unit)) text += unit;
  bool isSound = true;
  for (std::size_t i = 0; i < bytes.size() && isSound; i += kMostAtOnce) {
    char16_t* to = buffer;
    isSound = ExpandSome(bytes.substr(i, kMostAtOnce), to);
    text.append(buffer, static_cast<std::size_t>(to - buffer));
  }
  return isSound;
}

bool SCSUExpand::ExpandSome(std::string_view bytes, char16_t*& to) noexcept {
  char16_t unit;
  bool isSound = true;
  for (std::size_t i = 0; isSound && (i += ReadRun(bytes.substr(i), to)) < bytes.size();) {
    isSound = NextByte(static_cast<unsigned char>(bytes[i++]));
    while (GetUnichar(unit)) *to++ = unit;
  }
  return isSound;
}

bool SCSUExpandToUnistring(std::string_view bytes, unistring& text) {
  text.clear();
  text.reserve(bytes.size());
  return SCSUExpand().Expand(bytes, text);
}

bool SCSUExpandToText(std::string_view bytes, TextBuffer& text) {
  if (bytes.size() <= SCSUExpand::kMostAtOnce) {
    char16_t units[2 * SCSUExpand::kMostAtOnce];
    char16_t* end = units;
    bool const good = SCSUExpand().ExpandSome(bytes, end);
    return text.Set(std::u16string_view(units, static_cast<std::size_t>(end - units))) == 0 && good;
  }
  unistring units;
  bool const good = SCSUExpandToUnistring(bytes, units);
  return text.Set(units) == 0 && good;
}

}  // namespace Velmar
