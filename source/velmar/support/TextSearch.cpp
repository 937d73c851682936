#include <algorithm>

#include "support/Characters.h"
#include "support/Collation.h"
#include "support/Text.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

using Fold = char16_t (*)(char16_t) noexcept;

template <Fold fold>
bool Matches(std::u16string_view text, std::size_t at, std::u16string_view pattern) noexcept {
  if (at > text.size() || pattern.size() > text.size() - at) return false;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (text[at + i] != pattern[i] && fold(text[at + i]) != fold(pattern[i])) return false;
  }
  return true;
}

template <Fold fold>
std::uint32_t Find(std::u16string_view text, std::u16string_view pattern, std::uint32_t start) noexcept {
  if (pattern.empty()) return TextBuffer::kPastEnd;
  char16_t const first = fold(pattern[0]);
  for (std::size_t i = start; i + pattern.size() <= text.size(); ++i) {
    if ((text[i] == first || fold(text[i]) == first) && Matches<fold>(text, i, pattern)) {
      return static_cast<std::uint32_t>(i);
    }
  }
  return TextBuffer::kPastEnd;
}

template <Fold fold>
std::uint32_t GetMatched(std::u16string_view text, std::uint32_t at, std::u16string_view pattern) noexcept {
  return Matches<fold>(text, at, pattern) ? static_cast<std::uint32_t>(pattern.size()) : 0;
}

}  // namespace

std::uint32_t TextBuffer::FindLiteral(std::u16string_view pattern, std::uint32_t start) const noexcept {
  std::size_t const found = pattern.empty() ? std::u16string_view::npos : View().find(pattern, start);
  return found == std::u16string_view::npos ? kPastEnd : static_cast<std::uint32_t>(found);
}

std::uint32_t TextBuffer::FindGrapheme(std::u16string_view pattern, std::uint32_t start) const noexcept {
  for (std::uint32_t at = FindLiteral(pattern, start); at != kPastEnd; at = FindLiteral(pattern, at + 1)) {
    if (IsBetweenCharacters(View(), at) && IsBetweenCharacters(View(), at + pattern.size())) return at;
  }
  return kPastEnd;
}

std::uint32_t TextBuffer::IsMatchLiteral(std::u16string_view pattern, std::uint32_t start) const noexcept {
  std::u16string_view const text = View();
  bool const matches = start < text.size() && text.substr(start, pattern.size()) == pattern;
  return matches ? static_cast<std::uint32_t>(pattern.size()) : 0;
}

std::uint32_t TextBuffer::FindFoldingCase(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return Find<Unicode::FoldCase>(View(), pattern, start);
}

std::uint32_t TextBuffer::FindPrevLiteralFoldingCase(std::u16string_view pattern,
                                                     std::uint32_t start) const noexcept {
  std::u16string_view const text = View();
  if (pattern.empty() || pattern.size() > text.size()) return kPastEnd;
  for (std::size_t i = std::min<std::size_t>(start, text.size() - pattern.size()) + 1; i-- > 0;) {
    if (Matches<Unicode::FoldCase>(text, i, pattern)) return static_cast<std::uint32_t>(i);
  }
  return kPastEnd;
}

std::uint32_t TextBuffer::IsMatchFoldingCase(std::u16string_view pattern,
                                             std::uint32_t start) const noexcept {
  return GetMatched<Unicode::FoldCase>(View(), start, pattern);
}

std::uint32_t TextBuffer::FindFoldingAll(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return Find<Unicode::FoldAll>(View(), pattern, start);
}

std::uint32_t TextBuffer::IsMatchFoldingAll(std::u16string_view pattern, std::uint32_t start) const noexcept {
  return GetMatched<Unicode::FoldAll>(View(), start, pattern);
}

std::uint32_t TextBuffer::IsMatchWithLocale(std::u16string_view pattern, std::uint32_t start,
                                            Locale const& locale) const {
  std::u16string_view const text = View();
  if (start >= text.size() || !IsBetweenCharacters(text, start)) return 0;
  return static_cast<std::uint32_t>(CollationPattern(locale.GetType(), pattern).Match(text, start));
}

std::uint32_t TextBuffer::FindWithLocale(std::u16string_view pattern, std::uint32_t start,
                                         Locale const& locale) const {
  std::u16string_view const text = View();
  CollationPattern const wanted(locale.GetType(), pattern);
  while (start < text.size() && !IsBetweenCharacters(text, start)) ++start;
  for (std::uint32_t at = start; at < text.size(); at = NextGrapheme(at)) {
    if (wanted.Match(text, at) != 0) return at;
  }
  return kPastEnd;
}

int TextBuffer::SortCompare(std::u16string_view other, Locale const& locale, bool equalCase) const {
  std::u16string_view const text = View();
  int const order = CompareCollation(locale.GetType(), text, other);
  if (order || equalCase) return order;
  // Small letters first, as people write lists.
  std::size_t const both = std::min(text.size(), other.size());
  for (std::size_t i = 0; i < both; ++i) {
    bool const isUpperHere = Unicode::GetCategory(text[i]) == Unicode::kUpperCase;
    bool const isUpperThere = Unicode::GetCategory(other[i]) == Unicode::kUpperCase;
    if (isUpperHere != isUpperThere) return isUpperHere ? 1 : -1;
  }
  int const units = text.compare(other);
  return units < 0 ? -1 : units > 0;
}

}  // namespace Velmar
