#include "support/TextIterator.h"

#include <algorithm>
#include <vector>

#include "support/Unicode.h"

namespace Velmar {

void TextIterator::Reset() noexcept {
  mStarted = false;
  mBegin = mEnd = mWordBegin = mWordEnd = 0;
}

bool TextIterator::GetNextValue() noexcept {
  std::size_t const begin = mStarted ? mEnd + 1u : 0;
  if (begin >= mText.size()) return false;
  mStarted = true;
  mBegin = static_cast<std::uint32_t>(begin);
  mEnd = static_cast<std::uint32_t>(std::min(mText.find(u'\r', begin), mText.size()));
  mWordBegin = mWordEnd = mBegin;
  return true;
}

bool TextIterator::GetPrevValue() noexcept {
  if (!mStarted || mBegin == 0) return false;
  mEnd = mBegin - 1;
  std::size_t const before = mEnd == 0 ? mText.npos : mText.rfind(u'\r', mEnd - 1);
  mBegin = before == mText.npos ? 0 : static_cast<std::uint32_t>(before + 1);
  mWordBegin = mWordEnd = mBegin;
  return true;
}

bool TextIterator::GetNextWord() noexcept {
  std::size_t begin = 0;
  std::size_t end = 0;
  if (!Unicode::FindWord(mText.substr(0, mEnd), mWordEnd, begin, end)) return false;
  mWordBegin = static_cast<std::uint32_t>(begin);
  mWordEnd = static_cast<std::uint32_t>(end);
  return true;
}

bool TextIterator::FindWord(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) const noexcept {
  std::size_t begin = 0;
  std::size_t stop = 0;
  for (std::size_t from = 0; Unicode::FindWord(mText, from, begin, stop); from = stop) {
    start = static_cast<std::uint32_t>(begin);
    end = static_cast<std::uint32_t>(stop);
    if (number-- == 0) return true;
  }
  return false;
}

bool TextIterator::FindWordFromEnd(std::uint32_t number, std::uint32_t& start, std::uint32_t& end) const noexcept {
  std::uint32_t count = 0;
  std::size_t begin = 0;
  std::size_t stop = 0;
  for (std::size_t from = 0; Unicode::FindWord(mText, from, begin, stop); from = stop) ++count;
  if (count == 0) return false;
  bool const there = number < count;
  FindWord(there ? count - 1 - number : 0, start, end);
  return there;
}

}  // namespace Velmar
