#pragma once

#include <cstdint>
#include <string_view>

#include "support/Locale.h"
#include "support/Text.h"

namespace Velmar {

// Walks the values of a text, which returns separate, and the words in them. The text must outlive it and
// stay as it is. An empty text has no value, and a return at its end adds none; empty values in between are
// values.
class VELMAR_EXPORT TextIterator {
public:
  TextIterator(std::u16string_view text, Locale const& locale) noexcept : mText(text), mLocale(locale) {}
  TextIterator(std::u16string_view text, International const& international) noexcept
      : TextIterator(text, Locale(international)) {}

  // Each but Reset answers whether there is such a value, and stays where it is when not. GetBegin and GetEnd
  // go before the first and behind the last one.
  void Reset() noexcept { GetBegin(); }
  void GetBegin() noexcept;
  void GetEnd() noexcept;
  bool GetNextValue() noexcept;
  bool GetPrevValue() noexcept;
  std::uint32_t GetValueBegin() const noexcept { return mBegin; }
  std::uint32_t GetValueEnd() const noexcept { return mEnd; }
  std::u16string_view GetValueView() const noexcept { return mText.substr(mBegin, mEnd - mBegin); }
  unistring GetValue() const { return unistring(GetValueView()); }

  // The words of the current value.
  bool GetNextWord() noexcept;
  std::uint32_t GetWordBegin() const noexcept { return mWordBegin; }
  std::uint32_t GetWordEnd() const noexcept { return mWordEnd; }
  std::u16string_view GetWordView() const noexcept { return mText.substr(mWordBegin, mWordEnd - mWordBegin); }
  unistring GetWord() const { return unistring(GetWordView()); }

  // Goes to a word of the whole text, counted from 0, and to its value. Beyond the last one false, and the
  // places are those of the last word reached; they stay as they were when there is none.
  bool FindWord(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) noexcept;
  bool FindWordFromEnd(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) noexcept;
  bool HasNonEmptyValues() const noexcept;  // whether some value has a word

  std::u16string_view GetText() const noexcept { return mText; }
  Locale const& GetLocale() const noexcept { return mLocale; }

private:
  void GoToWord(std::size_t begin, std::size_t end) noexcept;

  std::u16string_view mText;
  Locale mLocale;
  std::uint32_t mBegin = 0;
  std::uint32_t mEnd = 0;
  std::uint32_t mHere = 0;  // mBegin, or where a value behind the last one would begin
  std::uint32_t mNext = 0;  // where the next value begins
  std::uint32_t mWordBegin = 0;
  std::uint32_t mWordEnd = 0;
};

}  // namespace Velmar
