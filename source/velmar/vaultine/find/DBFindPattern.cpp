#include "vaultine/find/DBFindPattern.h"
#include "support/Characters.h"

#include <algorithm>
#include <utility>

namespace Velmar {

// --- Literals ----------------------------------------------------------------------------------------------

// A letter and a sign may have the same weight, as "tm" and "™" do, but an index of words tells them apart, and it
// helps to find what a pattern matches. Soft hyphens and marks of direction have none.
DBFindPattern::Signs::Signs(std::u16string_view text, Locale::Type language) noexcept {
  for (char16_t const& c : text) {
    int const kind = Unicode::GetWordBreakClass(c);
    if ((kind >= Unicode::kWordLetter && kind != Unicode::kWordJoiner) || Unicode::IsMark(c)) continue;
    ++(CompareCollation(language, {&c, 1}, {}) != 0 ? visible : invisible);
  }
}

DBFindPattern::Literal::Literal(DBFindOperand const& operand, Locale const& locale, bool isWhole)
    : text(operand.GetText().View()),
      language(locale.GetType()),
      isQuoted(operand.IsQuoted()),
      isWhole(isWhole),
      hasWeight(CollationPattern(locale.GetType(), text).Match(text, 0) != 0),
      signs(text, language),
      pattern(locale.GetType(), text),
      tail(text.substr(pattern.Match(text, 0))) {}

std::uint32_t DBFindPattern::Literal::Match(TextBuffer const& tested, std::uint32_t at) const {
  std::u16string_view const whole = tested.View();
  if (at >= whole.size() || !IsBetweenCharacters(whole, at)) return kNone;
  if (!hasWeight) {
    std::uint32_t const size = tested.IsMatchFoldingAll(text, at);
    return size != 0 ? size : kNone;
  }
  std::size_t size = pattern.Match(whole, at);
  if (size != 0 && whole.substr(at + size).starts_with(tail)) size += tail.size();
  if (size == 0) return kNone;
  Signs const found(whole.substr(at, size), language);
  if (found.visible != signs.visible) return kNone;
  // Within other patterns words decide, too, and invisible signs part these in an index.
  if (isWhole && !isQuoted && CompareCollation(language, whole.substr(at + size), {}) == 0)
    return static_cast<std::uint32_t>(whole.size() - at);
  if (found.invisible != 0 && found.invisible != signs.invisible) return kNone;
  // Letters and their accents may be one character here, and several there.
  if (isQuoted && tested.IsMatchFoldingAll(text, at) == 0 &&
      TextBuffer(ComposeLetters(whole.substr(at, size))).IsMatchFoldingAll(ComposeLetters(text), 0) == 0)
    return kNone;
  return static_cast<std::uint32_t>(size);
}

// --- Matching ----------------------------------------------------------------------------------------------

DBFindPattern::DBFindPattern(DBFinder const& finder, Locale const& locale, Task& task)
    : mTask(task), mLocale(locale) {
  bool const isWhole = finder.GetRegexTypes().size() == 1;
  for (DBFindOperand const& literal : finder.GetRegexLiterals())
    mLiterals.emplace_back(literal, locale, isWhole);
  std::uint32_t literal = 0;
  for (DBRegexType const type : finder.GetRegexTypes()) {
    mElements.push_back({type, literal});
    if (type == kRegexLiteral) ++literal;
  }
  mIsComplete = !mElements.empty() && literal <= mLiterals.size();
}

bool DBFindPattern::Matches(TextBuffer const& text) {
  if (!mIsComplete) return false;
  auto const count = static_cast<std::uint32_t>(mElements.size());
  mChoices.clear();
  mPlaces.clear();
  mUntried.assign(count, 0);
  std::uint32_t element = 0;
  std::uint32_t at = 0;
  bool isSameRun = false;
  for (;;) {
    if (element == count && at == text.GetLength()) return true;
    if (element < count && mElements[element].type == kRegexAnyChars && element + 1 == count) return true;
    if (element < count && Step(text, element, at, std::exchange(isSameRun, false))) continue;
    if (mChoices.empty() || !mTask.Continue()) return false;
    element = mChoices.back().element;
    at = mChoices.back().at;
    isSameRun = mChoices.back().isSameRun;
    mChoices.pop_back();
  }
}

// All words at once: one may be as long as the text, and be asked about at each of its letters.
DBFindPattern::Place DBFindPattern::GetPlace(TextBuffer const& text, std::uint32_t at) {
  if (mPlaces.empty()) {
    mPlaces.assign(text.GetLength(), kBetweenWords);
    std::size_t begin = 0;
    std::size_t end = 0;
    for (std::size_t from = 0; Unicode::FindWord(text.View(), from, begin, end); from = end) {
      std::fill(mPlaces.data() + begin, mPlaces.data() + end, kInWord);
      mPlaces[begin] = kWordBegin;
    }
  }
  return mPlaces[at];
}

bool DBFindPattern::TakeCharacter(TextBuffer const& text, std::uint32_t& at) const noexcept {
  if (at >= text.GetLength()) return false;
  at = text.NextGrapheme(at);
  return true;
}

bool DBFindPattern::Step(TextBuffer const& text, std::uint32_t& element, std::uint32_t& at, bool isSameRun) {
  constexpr std::uint32_t kAsksEvery = 256;
  std::uint32_t const length = text.GetLength();
  std::uint32_t next = at;
  Element const& wanted = mElements[element];
  switch (wanted.type) {
    case kRegexLiteral: {
      std::uint32_t const size = mLiterals[wanted.literal].Match(text, at);
      if (size == kNone) return false;
      at += size;
      break;
    }
    case kRegexOneChar:
      if (!TakeCharacter(text, at)) return false;
      break;
    case kRegexOneDigit:
      if (at >= length || !Unicode::IsNumber(text[at])) return false;
      TakeCharacter(text, at);
      break;
    case kRegexWordChar:
      if (at >= length || GetPlace(text, at) == kBetweenWords ||
          (at > 0 && GetPlace(text, at) == kWordBegin && GetPlace(text, at - 1) != kBetweenWords))
        return false;
      TakeCharacter(text, at);
      break;
    case kRegexWordBoundary:
      if (at < length && GetPlace(text, at) == kInWord) return false;
      break;
    case kRegexOptionalChar:
      if (at < mUntried[element]) return false;
      mUntried[element] = at + 1;
      if (TakeCharacter(text, next)) mChoices.push_back({element + 1, next, false});
      break;
    case kRegexAnyChars:
      // From here it reaches whatever another way to it could reach, which would lead here or further on.
      if (!isSameRun) mChoices.clear();
      // A run before a literal goes on to where that stands.
      if (mElements[element + 1].type == kRegexLiteral) {
        Literal const& literal = mLiterals[mElements[element + 1].literal];
        for (; at < length && literal.Match(text, at) == kNone; at = text.NextGrapheme(at)) {
          if (at % kAsksEvery == kAsksEvery - 1 && !mTask.Continue()) return false;
        }
        if (at >= length) return false;
      }
      next = at;
      if (TakeCharacter(text, next)) mChoices.push_back({element, next, true});
      break;
  }
  ++element;
  return true;
}

}  // namespace Velmar
