#pragma once

#include <cstdint>
#include <string_view>

#include "support/Locale.h"
#include "support/Text.h"

namespace Velmar {

// Walks the values of a text, which returns separate, and the words in them. The text must outlive it. An empty text
// has no value, and a return at its end adds none; empty values in between are values.
class VELMAR_EXPORT TextIterator {
public:
  TextIterator(TextBuffer const& text, Locale const& locale) noexcept : mText(text.View()), mLocale(locale) {}
  TextIterator(std::u16string_view text, Locale const& locale) noexcept : mText(text), mLocale(locale) {}

  void Reset() noexcept;
  bool GetNextValue() noexcept;
  bool GetPrevValue() noexcept;
  std::uint32_t GetBegin() const noexcept { return mBegin; }
  std::uint32_t GetEnd() const noexcept { return mEnd; }
  std::u16string_view GetValueView() const noexcept { return mText.substr(mBegin, mEnd - mBegin); }
  unistring GetValue() const { return unistring(GetValueView()); }

  // The words of the current value.
  bool GetNextWord() noexcept;
  std::uint32_t GetWordBegin() const noexcept { return mWordBegin; }
  std::uint32_t GetWordEnd() const noexcept { return mWordEnd; }
  std::u16string_view GetWordView() const noexcept { return mText.substr(mWordBegin, mWordEnd - mWordBegin); }
  unistring GetWord() const { return unistring(GetWordView()); }

  // The words of the whole text, counted from 0. Beyond the last one false, and the places stay on the last reached.
  bool FindWord(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) const noexcept;
  bool FindWordFromEnd(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) const noexcept;

  Locale const& GetLocale() const noexcept { return mLocale; }

private:
  std::u16string_view mText;
  Locale mLocale;
  bool mStarted = false;
  std::uint32_t mBegin = 0;
  std::uint32_t mEnd = 0;
  std::uint32_t mWordBegin = 0;
  std::uint32_t mWordEnd = 0;
};

}  // namespace Velmar
