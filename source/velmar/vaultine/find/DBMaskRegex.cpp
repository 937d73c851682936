#include "DBMaskRegex.h"

#include <algorithm>
#include <tuple>

#include "DBCalcFormula.h"
#include "support/Characters.h"

namespace Velmar {

namespace {

bool IsEscapable(char16_t c) noexcept {
  return std::u16string_view(u"#.?@[]\\{}|«»…↑↓").find(c) != std::u16string_view::npos;
}

}  // namespace

// --- Masks -------------------------------------------------------------------------------------------------

DBError DBMaskRegex::SetRegex(Text const& mask) {
  mMask = mask;
  mElements.clear();
  mWay.clear();
  std::vector<std::uint32_t> groups;  // that are open
  char16_t hidingSign = 0;
  std::uint32_t at = 0;
  auto const fail = [&](int code) {
    mElements.clear();
    return DBScanError(code, at, at + 1);
  };
  auto const isIn = [&](Kind kind) { return !groups.empty() && mElements[groups.back()].kind == kind; };
  auto const add = [&](Kind kind, char16_t c = 0) {
    mElements.push_back({kind, hidingSign != 0 && kind <= kRange, c, c});
  };
  for (; at < mMask.GetLength(); ++at) {
    char16_t const c = mMask[at];
    switch (c) {
      case u'.':
        break;
      case u'#':
        add(kNumber);
        break;
      case u'?':
        add(kLetter);
        break;
      case u'↑':
        add(kUpper);
        break;
      case u'↓':
        add(kLower);
        break;
      case u'@':
        add(kAny);
        break;
      case u'«':
      case u'»':
        if (hidingSign == c) return fail(kErrorFormulaSyntax);
        hidingSign = hidingSign == 0 ? c : char16_t{0};
        break;
      case u'[':
      case u'{':
        groups.push_back(static_cast<std::uint32_t>(mElements.size()));
        add(c == u'[' ? kOpenGroup : kOpenOptional);
        break;
      case u'|':
        if (!isIn(kOpenGroup)) return fail(kErrorFormulaSyntax);
        add(kEndAlternative);
        add(kNextAlternative);
        break;
      case u']':
      case u'}':
        if (!isIn(c == u']' ? kOpenGroup : kOpenOptional)) return fail(kErrorOpenParenthesis);
        groups.pop_back();
        add(c == u']' ? kCloseGroup : kCloseOptional);
        break;
      case u'…': {
        bool const follows =
            isIn(kOpenGroup) && mElements.back().kind == kLiteral && !mElements.back().isHidden;
        if (!follows || at + 2 >= mMask.GetLength()) return fail(kErrorFormulaSyntax);
        ++at;
        if (mMask[at] == u'\\' && IsEscapable(mMask[at + 1])) ++at;
        mElements.back().kind = kRange;
        mElements.back().last = mMask[at];
        break;
      }
      case u'\\':
        if (IsEscapable(mMask[at + 1])) ++at;
        add(kLiteral, mMask[at]);
        break;
      default:
        add(kLiteral, c);
    }
  }
  if (!groups.empty()) return fail(kErrorOpenParenthesis);
  LinkGroups();
  ComputeMinima();
  return 0;
}

// Every link leads forward: from an optional group behind it, from an alternative to the next one, and from
// its end to that of the group.
void DBMaskRegex::LinkGroups() {
  struct Group {
    std::uint32_t end;
    std::uint32_t next = kNone;
  };
  std::vector<Group> groups;
  for (auto i = static_cast<std::uint32_t>(mElements.size()); i-- > 0;) {
    Element& element = mElements[i];
    switch (element.kind) {
      case kCloseOptional:
      case kCloseGroup:
        groups.push_back({i});
        break;
      case kOpenOptional:
        element.link = groups.back().end + 1;
        groups.pop_back();
        break;
      case kOpenGroup:
        element.link = groups.back().next;
        groups.pop_back();
        break;
      case kNextAlternative:
        element.link = std::exchange(groups.back().next, i);
        break;
      case kEndAlternative:
        element.link = groups.back().end;
        break;
      default:
        break;
    }
  }
}

void DBMaskRegex::ComputeMinima() {
  for (auto i = static_cast<std::uint32_t>(mElements.size()); i-- > 0;) {
    Element& element = mElements[i];
    std::uint32_t const next = GetMinimum(i + 1);
    bool const skips = element.kind == kOpenOptional || element.kind == kEndAlternative;
    bool const chooses = element.kind == kOpenGroup || element.kind == kNextAlternative;
    element.minimum = skips ? GetMinimum(element.link) : next + IsPlaceholder(element.kind);
    if (chooses && element.link != kNone) element.minimum = std::min(next, GetMinimum(element.link));
  }
}

// --- Matching ----------------------------------------------------------------------------------------------

// Whether the element takes the character. What it notes of it counts against this way.
bool DBMaskRegex::Fits(Element const& element, char16_t c, Step& step) const noexcept {
  bool fits = true;
  switch (element.kind) {
    case kLiteral:
      step.literals += c != element.first;
      return Unicode::FoldCase(c) == Unicode::FoldCase(element.first);
    case kNumber:
      fits = Unicode::IsNumber(c);
      break;
    case kLetter:
    case kUpper:
    case kLower:
      fits = IsLetter(c);
      if (fits && element.kind == kUpper) step.literals += Unicode::GetCategory(c) != Unicode::kUpperCase;
      if (fits && element.kind == kLower) step.literals += Unicode::GetCategory(c) != Unicode::kLowerCase;
      break;
    case kRange:
      fits = c >= element.first && c <= element.last;
      break;
    default:
      break;
  }
  step.misses += !fits;
  return fits;
}

// From the end of the mask to its start, the best way on from each place of the text is found once, so that
// no mask takes longer than its length times that of the text.
DBMaskRegex::MatchKind DBMaskRegex::Match(Text const& text) {
  mWay.clear();
  std::vector<std::uint32_t> places;  // where its characters begin, and its end
  for (std::uint32_t at = 0; at < text.GetLength(); at = text.NextGrapheme(at)) places.push_back(at);
  auto const end = static_cast<std::uint32_t>(places.size());
  places.push_back(text.GetLength());
  auto const count = static_cast<std::uint32_t>(mElements.size());
  if (end > count) return kNoMatch;  // no element takes more than one

  // `element` and `at` of a step are where its way goes on; `previous` marks places from where none ends.
  std::vector<Step> ways(std::size_t{count + 1} * (end + 1));
  auto const wayFrom = [&](std::uint32_t element, std::uint32_t at) -> Step& {
    return ways[std::size_t{element} * (end + 1) + at];
  };
  auto const cost = [](Step const& step) {
    return std::tuple(step.previous, step.misses, step.groups, step.literals);
  };
  for (std::uint32_t i = count + 1; i-- > 0;) {
    wayFrom(i, end) = {i, end, GetMinimum(i), 0, 0, 0};
    for (std::uint32_t at = 0; at < end; ++at) {
      Step& best = wayFrom(i, at);
      best.previous = kNone;
      if (i == count) continue;
      Element const& element = mElements[i];
      auto const take = [&](std::uint32_t next, std::uint32_t nextAt, Step const& spent) {
        Step const& rest = wayFrom(next, nextAt);
        Step const way{next,
                       nextAt,
                       rest.misses + spent.misses,
                       rest.groups + spent.groups,
                       rest.literals + spent.literals,
                       rest.previous};
        if (cost(way) < cost(best)) best = way;
      };
      Step spent;
      if (element.kind <= kRange) {
        bool const fits = Fits(element, text[places[at]], spent);
        take(i + 1, at + fits, spent);
      } else if (element.kind == kEndAlternative) {
        take(element.link, at, spent);
      } else {
        spent.groups = element.kind == kOpenOptional;
        take(i + 1, at, spent);
        if (element.link != kNone) take(element.link, at, spent);
      }
    }
  }
  Step const& first = wayFrom(0, 0);
  if (first.previous == kNone) return kNoMatch;
  for (std::uint32_t element = 0, at = 0;;) {
    Step const& way = wayFrom(element, at);
    Step step;
    step.element = element;
    step.at = places[at];
    bool const isPlaceholder = element < count && IsPlaceholder(mElements[element].kind);
    step.misses = isPlaceholder && at < end && way.at == at;
    mWay.push_back(step);
    if (at == end) break;
    element = way.element;
    at = way.at;
  }
  return first.misses == 0 ? kFullMatch : kPartialMatch;
}

// --- What comes of it --------------------------------------------------------------------------------------

char16_t DBMaskRegex::GetShown(Element const& element, char16_t c) const noexcept {
  if (element.kind == kUpper) return Unicode::ToUpper(c);
  return element.kind == kLower ? Unicode::ToLower(c) : c;
}

void DBMaskRegex::ApplyMask(Text const& text, Text& out) const {
  Text shown;
  for (std::size_t i = 0; i + 1 < mWay.size(); ++i) {
    Element const& element = mElements[mWay[i].element];
    if (mWay[i].misses != 0) {
      shown.Append(u'_');
    } else if (element.kind == kLiteral) {
      shown.Append(element.first);
    } else if (IsPlaceholder(element.kind) && !element.isHidden) {
      unistring character(text.GetGrapheme(mWay[i].at));
      character[0] = GetShown(element, character[0]);
      shown.Append(character);
    }
  }
  // What was not typed yet.
  for (std::uint32_t i = mWay.empty() ? kNone : mWay.back().element; i < mElements.size();) {
    Element const& element = mElements[i];
    if (element.kind == kLiteral) shown.Append(element.first);
    if (IsPlaceholder(element.kind)) shown.Append(u'_');
    i = element.kind == kOpenOptional || element.kind == kEndAlternative ? element.link : i + 1;
  }
  out = shown;
}

void DBMaskRegex::ExtractDataOnly(Text const& text, Text& out) const {
  Text data;
  for (std::size_t i = 0; i + 1 < mWay.size(); ++i) {
    if (IsPlaceholder(mElements[mWay[i].element].kind) && mWay[i].misses == 0)
      data.Append(text.GetGrapheme(mWay[i].at));
  }
  out = data;
}

}  // namespace Velmar
