#pragma once

#include <cstdint>
#include <vector>

#include "DBError.h"
#include "support/Text.h"

namespace Velmar {

// Lays texts over a mask, such as ###-#### for telephone numbers, and finds the best way to do it: people may
// leave out its signs, and not have typed everything yet. One thread at a time.
//
//     # a number    ? a letter    ↑ ↓ a capital or small one    @ any character    \ the next one itself
//     { } may be missing    [ | ] one of several    [a…f] a range    « » and » « hide what is typed
class VELMAR_EXPORT DBMaskRegex {
public:
  enum MatchKind : std::uint32_t { kNoMatch = 0, kPartialMatch = 1, kFullMatch = 2 };

  // 1200: a misplaced sign; 1207: brackets that don't match. Both name the place by a DBScanError.
  DBError SetRegex(Text const& mask);
  Text const& GetRegex() const noexcept { return mMask; }
  MatchKind Match(Text const& text);
  // By the last match: the text in the form of the mask, "_" for what is missing; or what was typed alone.
  void ApplyMask(Text const& text, Text& out) const;
  void ExtractDataOnly(Text const& text, Text& out) const;

private:
  enum Kind : std::uint8_t {
    kLiteral,
    kAny,
    kNumber,
    kLetter,
    kUpper,
    kLower,
    kRange,
    kOpenOptional,
    kCloseOptional,
    kOpenGroup,
    kEndAlternative,
    kNextAlternative,
    kCloseGroup,
  };
  static constexpr std::uint32_t kNone = 0xFFFFFFFF;
  struct Element {
    Kind kind;
    bool isHidden = false;
    char16_t first = 0;
    char16_t last = 0;
    std::uint32_t link = kNone;  // the next alternative, or what stands behind a group
    std::uint32_t minimum = 0;   // placeholders that must still be filled from here on
  };
  // A place on the way of a text through the mask. Fewer misses are better, then fewer optional groups, then
  // fewer signs that were not typed.
  struct Step {
    std::uint32_t element = 0;
    std::uint32_t at = 0;
    std::uint32_t misses = 0;
    std::uint32_t groups = 0;
    std::uint32_t literals = 0;
    std::uint32_t previous = kNone;
  };
  static bool IsPlaceholder(Kind kind) noexcept { return kind >= kAny && kind <= kRange; }
  bool Fits(Element const& element, char16_t c, Step& step) const noexcept;
  void LinkGroups();
  void ComputeMinima();
  std::uint32_t GetMinimum(std::uint32_t element) const noexcept {
    return element < mElements.size() ? mElements[element].minimum : 0;
  }
  char16_t GetShown(Element const& element, char16_t c) const noexcept;

  Text mMask;
  std::vector<Element> mElements;
  std::vector<Step> mWay;  // of the best match, from its start
};

}  // namespace Velmar
