#include "support/TextIterator.h"

#include <algorithm>

#include "support/Unicode.h"

namespace Velmar {

// --- Values ------------------------------------------------------------------------------------------------

void TextIterator::GetBegin() noexcept { mBegin = mEnd = mHere = mNext = mWordBegin = mWordEnd = 0; }

void TextIterator::GetEnd() noexcept {
  bool const isClosed = mText.empty() || mText.back() == u'\r';
  mBegin = mEnd = mWordBegin = mWordEnd = static_cast<std::uint32_t>(mText.size());
  mHere = mNext = isClosed ? mEnd : mEnd + 1;
}

bool TextIterator::GetNextValue() noexcept {
  if (mNext >= mText.size()) return false;
  mBegin = mHere = mWordBegin = mWordEnd = mNext;
  mEnd = static_cast<std::uint32_t>(std::min(mText.find(u'\r', mBegin), mText.size()));
  mNext = mEnd + 1;
  return true;
}

bool TextIterator::GetPrevValue() noexcept {
  if (mHere == 0) return false;
  mNext = mHere;
  mEnd = mHere - 1;
  std::size_t const before = mEnd == 0 ? mText.npos : mText.rfind(u'\r', mEnd - 1);
  mBegin = mHere = before == mText.npos ? 0 : static_cast<std::uint32_t>(before + 1);
  mWordBegin = mWordEnd = mBegin;
  return true;
}

// --- Words -------------------------------------------------------------------------------------------------

bool TextIterator::GetNextWord() noexcept {
  std::size_t begin = 0;
  std::size_t end = 0;
  if (!Unicode::FindWord(mText.substr(0, mEnd), mWordEnd, begin, end)) return false;
  mWordBegin = static_cast<std::uint32_t>(begin);
  mWordEnd = static_cast<std::uint32_t>(end);
  return true;
}

void TextIterator::GoToWord(std::size_t begin, std::size_t end) noexcept {
  std::size_t const before = begin == 0 ? mText.npos : mText.rfind(u'\r', begin - 1);
  mNext = before == mText.npos ? 0 : static_cast<std::uint32_t>(before + 1);
  GetNextValue();
  mWordBegin = static_cast<std::uint32_t>(begin);
  mWordEnd = static_cast<std::uint32_t>(end);
}

bool TextIterator::FindWord(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) noexcept {
  std::size_t begin = 0;
  std::size_t stop = 0;
  std::uint32_t count = 0;
  for (std::size_t from = 0; count <= number && Unicode::FindWord(mText, from, begin, stop); from = stop)
    ++count;
  if (count == 0) return false;
  GoToWord(begin, stop);
  start = mWordBegin;
  end = mWordEnd;
  return count > number;
}

bool TextIterator::FindWordFromEnd(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) noexcept {
  auto const isSpace = [](char16_t c) { return Unicode::GetWordBreakClass(c) == Unicode::kWordSpace; };
  std::size_t begin = 0;
  std::size_t wordEnd = 0;
  // Only once: a line may be as long as the text.
  auto const goToLast = [&] {
    if (wordEnd == 0) return;
    GoToWord(begin, wordEnd);
    start = mWordBegin;
    end = mWordEnd;
  };
  // No word reaches over white space, so the text is read from the end in the pieces between.
  for (std::size_t stop = mText.size();;) {
    while (stop > 0 && isSpace(mText[stop - 1])) --stop;
    if (stop == 0) {
      goToLast();
      return false;
    }
    std::size_t first = stop;
    while (first > 0 && !isSpace(mText[first - 1])) --first;

    std::u16string_view const text = mText.substr(0, stop);
    std::uint32_t count = 0;
    for (std::size_t from = first; Unicode::FindWord(text, from, begin, wordEnd); from = wordEnd) ++count;
    if (count != 0) {
      std::uint32_t const before = number < count ? count - 1 - number : 0;
      wordEnd = first;
      for (std::uint32_t i = 0; i <= before; ++i) Unicode::FindWord(text, wordEnd, begin, wordEnd);
      if (number < count) {
        goToLast();
        return true;
      }
      number -= count;
    }
    stop = first;
  }
}

bool TextIterator::HasNonEmptyValues() const noexcept {
  std::size_t begin = 0;
  std::size_t end = 0;
  return Unicode::FindWord(mText, 0, begin, end);
}

}  // namespace Velmar
