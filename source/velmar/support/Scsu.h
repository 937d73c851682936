#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

class Text;
class TextBuffer;

// Compression of stored and sent texts (Unicode Technical Standard 6). What was written once must be read for
// ever; the writer may find shorter forms. Every unit comes back as it was, halves of surrogate pairs too.

// Takes one unit at a time, and the next one only when its pending bytes were taken.
class VELMAR_EXPORT SCSUCompress {
public:
  bool Put(char16_t c) noexcept;  // false while bytes wait
  bool NextByte(unsigned char& byte) noexcept;
  // A run of units at once: appends their bytes, after any that wait.
  void Put(std::u16string_view text, std::string& bytes);
  // The same into room for four bytes a unit, when none wait. Returns their end.
  char* Put(std::u16string_view text, char* room) noexcept;
  // Set from the first unit on that did not become exactly one byte.
  bool HasLongUnits() const noexcept { return mLongUnits; }

private:
  char* Write(char16_t c, char16_t next, char* to) noexcept;
  std::size_t WriteRun(std::u16string_view text, char*& to) noexcept;
  char* PutSome(std::u16string_view text, std::size_t i, std::size_t end, char* to) noexcept;
  int FindWindow(char16_t c) const noexcept;
  bool IsInWindow(char16_t c) const noexcept {
    return c >= mWindows[mWindow] && c < mWindows[mWindow] + 0x80;
  }
  bool IsShort(char16_t c) const noexcept;

  static constexpr std::uint8_t kFirstMovable = 3;  // Latin and Cyrillic letters keep their windows
  char16_t mWindows[8] = {0x0080, 0x00C0, 0x0400, 0x0600, 0x0900, 0x3040, 0x30A0, 0xFF00};
  std::uint8_t mWindow = 0;
  std::uint8_t mNextWindow = kFirstMovable;  // the next to be given another place
  bool mUnicodeMode = false;
  bool mLongUnits = false;
  std::uint8_t mCount = 0;
  std::uint8_t mTaken = 0;
  char mBytes[4];
};

// Takes one byte at a time; false for one that can't stand there.
class VELMAR_EXPORT SCSUExpand {
public:
  bool NextByte(unsigned char byte) noexcept;
  bool GetUnichar(char16_t& c) noexcept;  // false while none is ready
  // A run of bytes at once: appends their units. False for damaged bytes, after what came before them.
  bool Expand(std::string_view bytes, std::u16string& text);
  // The same for a few, into room for twice as many units: a byte can be a surrogate pair.
  static constexpr std::size_t kMostAtOnce = 1024;
  bool ExpandSome(std::string_view bytes, char16_t*& to) noexcept;
  bool IsHalfRead() const noexcept { return mState != kNone || mCount != 0; }
  void Reset() noexcept { *this = SCSUExpand(); }

private:
  enum State : std::uint8_t {
    kNone,
    kQuote,
    kQuoteUnicodeHigh,
    kQuoteUnicodeLow,
    kDefine,
    kDefineExtendedHigh,
    kDefineExtendedLow,
    kUnicodeLow
  };
  void Emit(std::uint32_t codePoint) noexcept;
  std::size_t ReadRun(std::string_view bytes, char16_t*& to) noexcept;

  std::uint32_t mWindows[8] = {0x0080, 0x00C0, 0x0400, 0x0600, 0x0900, 0x3040, 0x30A0, 0xFF00};
  std::uint8_t mWindow = 0;
  std::uint8_t mOther = 0;  // the window of a quote or definition
  State mState = kNone;
  bool mUnicodeMode = false;
  unsigned char mHigh = 0;
  std::uint8_t mCount = 0;
  char16_t mUnits[2];
};

// Whole texts. The first tells through `longUnits` whether some unit took more than one byte; the second
// answers false for damaged bytes and then gives what came before them. Bytes cut anywhere expand to the
// beginning of the text without an error.
VELMAR_EXPORT std::string SCSUCompressFromUnistring(std::u16string_view text, bool* longUnits = nullptr);
VELMAR_EXPORT bool SCSUExpandToUnistring(std::string_view bytes, unistring& text);
VELMAR_EXPORT bool SCSUExpandToText(std::string_view bytes, TextBuffer& text);  // false without memory, too

}  // namespace Velmar
