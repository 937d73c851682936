#include "support/Scsu.h"

#include <utility>

#include "support/Text.h"

namespace Velmar {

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

// The byte that defines the window of a character, or 0: ideographs, syllables and surrogates have none.
constexpr unsigned char WindowByteFor(char16_t c) noexcept {
  for (unsigned char i = 0; i < 7; ++i) {
    if (c >= kFixedWindows[i] && c < kFixedWindows[i] + 0x80) return static_cast<unsigned char>(0xF9 + i);
  }
  if (c >= 0x80 && c < 0x3400) return static_cast<unsigned char>(c / 0x80);
  if (c >= 0xE000) return static_cast<unsigned char>((c - 0xAC00) / 0x80);
  return 0;
}

constexpr bool IsPlain(char16_t c) noexcept {
  return (c >= 0x20 && c < 0x80) || c == 0 || c == u'\t' || c == u'\n' || c == u'\r';
}

}  // namespace

// --- Compressing ----------------------------------------------------------------------------------------------

bool SCSUCompress::NextByte(unsigned char& byte) noexcept {
  if (mTaken == mCount) return false;
  byte = mBytes[mTaken++];
  return true;
}

bool SCSUCompress::Put(char16_t c) noexcept {
  if (mTaken != mCount) return false;
  mTaken = mCount = 0;
  if (mUnicodeMode) {
    PutInUnicodeMode(c);
  } else if (!PutInSingleByteMode(c)) {
    // A first ideograph is quoted; with the second the mode pays.
    if (mQuotedLast || (c & 0xF800) == 0xD800) {
      Emit(kSCU);
      mUnicodeMode = true;
      mQuotedLast = false;
      PutInUnicodeMode(c);
    } else {
      Emit(kSQU);
      Emit(c >> 8);
      Emit(c & 0xFF);
      mQuotedLast = true;
    }
  }
  if (mCount != 1) mLongUnits = true;
  return true;
}

bool SCSUCompress::PutInSingleByteMode(char16_t c) noexcept {
  bool const quotedLast = mQuotedLast;
  if (IsPlain(c)) {
    Emit(c);
  } else if (c < 0x20) {
    Emit(kSQ0);  // other controls are tags
    Emit(c);
  } else if (c >= mWindows[mWindow] && c < mWindows[mWindow] + 0x80) {
    Emit(0x80 + (c - mWindows[mWindow]));
  } else {
    for (std::uint8_t i = 0; i < 8; ++i) {
      if (c < mWindows[i] || c >= mWindows[i] + 0x80) continue;
      mWindow = i;
      Emit(kSC0 + i);
      Emit(0x80 + (c - mWindows[i]));
      mQuotedLast = false;
      return true;
    }
    // Typographic signs are single guests.
    for (std::uint8_t i = 3; i < 8; ++i) {
      if (c < kStaticWindows[i] || c >= kStaticWindows[i] + 0x80) continue;
      Emit(kSQ0 + i);
      Emit(c - kStaticWindows[i]);
      mQuotedLast = false;
      return true;
    }
    unsigned char const byte = WindowByteFor(c);
    if (!byte) {
      mQuotedLast = quotedLast;
      return false;
    }
    mWindow = mNextWindow;
    mNextWindow = static_cast<std::uint8_t>((mNextWindow + 1) % 8);
    mWindows[mWindow] = static_cast<char16_t>(WindowFor(byte));
    Emit(kSD0 + mWindow);
    Emit(byte);
    Emit(0x80 + (c - mWindows[mWindow]));
  }
  mQuotedLast = false;
  return true;
}

void SCSUCompress::PutInUnicodeMode(char16_t c) noexcept {
  if (IsPlain(c) && c >= 0x20) {
    Emit(kUC0 + mWindow);
    Emit(c);
    mUnicodeMode = false;
    return;
  }
  unsigned const high = c >> 8;
  if (high >= kUC0 && high <= 0xF2) Emit(kUQU);
  Emit(high);
  Emit(c & 0xFF);
}

std::string SCSUCompressFromUnistring(std::u16string_view text, bool* longUnits) {
  std::string bytes;
  bytes.reserve(text.size());
  SCSUCompress compress;
  unsigned char byte;
  for (char16_t c : text) {
    compress.Put(c);
    while (compress.NextByte(byte)) bytes += static_cast<char>(byte);
  }
  if (longUnits) *longUnits = compress.HasLongUnits();
  return bytes;
}

// --- Expanding ------------------------------------------------------------------------------------------------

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
    case kUnicodeLow: Emit(static_cast<std::uint32_t>(mHigh << 8 | byte)); return true;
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
    case kNone: break;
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

bool SCSUExpandToUnistring(std::string_view bytes, unistring& text) {
  text.clear();
  text.reserve(bytes.size());
  SCSUExpand expand;
  char16_t c;
  for (char const byte : bytes) {
    if (!expand.NextByte(static_cast<unsigned char>(byte))) return false;
    while (expand.GetUnichar(c)) text += c;
  }
  return true;
}

bool SCSUExpandToText(std::string_view bytes, TextBuffer& text) {
  unistring units;
  bool const good = SCSUExpandToUnistring(bytes, units);
  text.Set(units);
  return good;
}

}  // namespace Velmar
