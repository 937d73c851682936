#pragma once

#include <vector>

#include "DBFinder.h"
#include "support/Collation.h"
#include "support/Task.h"

namespace Velmar {

// The pattern of a finder, made ready to be matched with many texts.
class DBFindPattern {
public:
  DBFindPattern(DBFinder const& finder, Locale const& locale, Task& task);
  // The whole text must match. The time is bounded by the lengths of both: what has failed once at a place is
  // not tried there again. It doesn't when the task is stopped.
  bool Matches(TextBuffer const& text);

private:
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct Element {
    DBRegexType type;
    std::uint32_t literal = 0;
  };
  // What stands between words, and what nobody sees.
  struct Signs {
    Signs(std::u16string_view text, Locale::Type language) noexcept;
    std::size_t visible = 0;
    std::size_t invisible = 0;
  };
  struct Literal {
    Literal(DBFindOperand const& operand, Locale const& locale, bool isWhole);
    std::uint32_t Match(TextBuffer const& text, std::uint32_t at) const;  // units, kNone: not here
    unistring text;
    Locale::Type language;
    bool isQuoted;
    bool isWhole;    // all of the pattern
    bool hasWeight;  // others are compared by their characters alone
    Signs signs;
    CollationPattern pattern;
    unistring tail;  // what has no weight at its end, as marks of direction
  };
  struct Choice {
    std::uint32_t element;
    std::uint32_t at;
    bool isSameRun;
  };
  bool Step(TextBuffer const& text, std::uint32_t& element, std::uint32_t& at, bool isSameRun);
  enum Place : std::uint8_t { kBetweenWords, kWordBegin, kInWord };
  Place GetPlace(TextBuffer const& text, std::uint32_t at);
  bool TakeCharacter(TextBuffer const& text, std::uint32_t& at) const noexcept;

  Task& mTask;
  Locale const mLocale;
  std::vector<Element> mElements;
  std::vector<Literal> mLiterals;
  bool mIsComplete = true;
  std::vector<Choice> mChoices;
  std::vector<std::uint32_t> mUntried;  // from where on: places come in their order
  std::vector<Place> mPlaces;           // of the text's units, once they are asked for
};

}  // namespace Velmar
