#include <algorithm>

#include "DBCalc.h"
#include "DBFileUser.h"
#include "support/TextIterator.h"
#include "vaultine/calc/DBBuiltins.h"

namespace Velmar {

// Counts and positions are characters as people count them, from 1. Styles stay with their characters.

namespace {

constexpr std::uint32_t kPastEnd = TextBuffer::kPastEnd;

// Below 0: more than any text has, as what is too large for a place is.
std::uint32_t AsCount(std::int64_t value) {
  return value < 0 || value > kPastEnd ? kPastEnd : static_cast<std::uint32_t>(value);
}

DBError Concat(DBArguments const& a) {
  if (!a.values[1].GetText(a.GetFileUser()).IsEmpty()) {
    Text const& other = a.GetText(1);
    return a.EditText().Append(other);
  }
  a.EditText();
  return 0;
}

DBError Exact(DBArguments const& a) {
  DBFileUser const* const fileUser = a.GetFileUser();
  bool const areContainers = a[0].GetType() == kDataContainer && a[1].GetType() == kDataContainer;
  a.Result().SetBool(areContainers
                         ? DBData::ExactEqual(a[0].GetData(fileUser), a[1].GetData(fileUser), kDataContainer)
                         : a.GetText(0).View() == a.GetText(1).View());
  return 0;
}

DBError Length(DBArguments const& a) {
  if (a[0].GetType() == kDataContainer && a[0].GetData(a.GetFileUser()).GetBinaryData().GetCount() > 0) {
    a.Result().SetNumber(FixPt(a[0].GetData(a.GetFileUser()).GetBinaryData().GetMasterSize()));
  } else {
    a.Result().SetCount(a.GetText(0).CountGraphemes());
  }
  return 0;
}

DBError WordCount(DBArguments const& a) {
  TextIterator words(a.GetText(0), a.GetLocale(0));
  std::uint32_t count = 0;
  while (words.GetNextValue()) {
    while (words.GetNextWord()) ++count;
  }
  a.Result().SetCount(count);
  return 0;
}

DBError Lower(DBArguments const& a) {
  Locale const locale = a.GetLocale(0);
  a.EditText().FoldCase(false, locale.GetType());
  return 0;
}
DBError Upper(DBArguments const& a) {
  Locale const locale = a.GetLocale(0);
  a.EditText().FoldCase(true, locale.GetType());
  return 0;
}
DBError Proper(DBArguments const& a) {
  Locale const locale = a.GetLocale(0);
  a.EditText().ProperCase(locale);
  return 0;
}

// --- Parts -------------------------------------------------------------------------------------------------

// Leaves the units from begin to end.
DBError Keep(DBArguments const& a, std::uint32_t begin, std::uint32_t end) {
  if (Text const& text = a.GetText(0); text.GetStyleEntryCount() == 0) {
    begin = std::min(begin, text.GetLength());
    return a.SetText(text.View().substr(begin, end > begin ? end - begin : 0));
  }
  Text& text = a.EditText();
  if (end < text.GetLength()) text.Delete(end, kPastEnd);
  return text.Delete(0, std::min(begin, text.GetLength()));
}

DBError Left(DBArguments const& a) {
  return Keep(a, 0, a.GetText(0).NextGraphemes(0, AsCount(a.GetInteger(1))));
}

DBError Right(DBArguments const& a) {
  Text const& text = a.GetText(0);
  std::uint32_t const begin = text.PreviousGraphemes(text.GetLength(), AsCount(a.GetInteger(1)));
  return Keep(a, begin == kPastEnd ? 0 : begin, kPastEnd);
}

DBError Middle(DBArguments const& a) {
  Text const& text = a.GetText(0);
  std::int64_t const start = std::max<std::int64_t>(a.GetInteger(1), 1);
  std::uint32_t const count = AsCount(a.GetInteger(2));
  std::uint32_t const begin = text.NextGraphemes(0, AsCount(start - 1));
  return Keep(a, begin,
              begin == kPastEnd || count >= text.GetLength() ? kPastEnd : text.NextGraphemes(begin, count));
}

DBError LeftWords(DBArguments const& a) {
  std::uint32_t const count = AsCount(a.GetInteger(1));
  TextIterator words(a.GetText(0), a.GetLocale(0));
  std::uint32_t begin = 0;
  std::uint32_t end = 0;
  std::uint32_t unused = 0;
  if (count == 0 || !words.FindWord(0, begin, end)) return a.SetText(u"");
  words.FindWord(count - 1, unused, end);
  return Keep(a, begin, end);
}

DBError RightWords(DBArguments const& a) {
  std::uint32_t const count = AsCount(a.GetInteger(1));
  TextIterator words(a.GetText(0), a.GetLocale(0));
  std::uint32_t begin = 0;
  std::uint32_t end = 0;
  std::uint32_t unused = 0;
  if (count == 0 || !words.FindWordFromEnd(0, begin, end)) return a.SetText(u"");
  words.FindWordFromEnd(count - 1, begin, unused);
  return Keep(a, begin, end);
}

DBError MiddleWords(DBArguments const& a) {
  std::int64_t const start = std::max<std::int64_t>(a.GetInteger(1) - 1, 0);
  std::int64_t const count = a.GetInteger(2);
  TextIterator words(a.GetText(0), a.GetLocale(0));
  std::uint32_t begin = 0;
  std::uint32_t end = 0;
  std::uint32_t unused = 0;
  if (count < 1 || !words.FindWord(AsCount(start), begin, end)) return a.SetText(u"");
  words.FindWord(AsCount(std::min<std::int64_t>(start + count - 1, kPastEnd)), unused, end);
  return Keep(a, begin, end);
}

// --- Searching ---------------------------------------------------------------------------------------------

DBError PatternCount(DBArguments const& a) {
  Text const& text = a.GetText(0);
  Text const& pattern = a.GetText(1);
  std::uint32_t count = 0;
  for (std::uint32_t at = 0; !pattern.IsEmpty() && (at = text.FindFoldingCase(pattern, at)) != kPastEnd;
       at += pattern.GetLength())
    ++count;
  a.Result().SetCount(count);
  return 0;
}

DBError Position(DBArguments const& a) {
  if (a.AreAllEmpty()) return 0;
  Text const& text = a.GetText(0);
  Text const& pattern = a.GetText(1);
  std::uint32_t const length = pattern.GetLength();
  std::int64_t const start = a.GetInteger(2);
  std::int32_t occurrence = a.GetNumber(3).IsNaN() ? 0 : a.GetNumber(3).AsLong();
  std::uint32_t at =
      start < 0 ? kPastEnd : text.GetPositionFromGraphemeCount(start == 0 ? 1 : AsCount(start));
  if (occurrence < 0 && at >= text.GetLength()) at = text.GetLength() - 1;
  std::uint32_t found = kPastEnd;
  if (length > 0 && !text.IsEmpty() && at < text.GetLength()) {
    while (occurrence > 0 && (found = text.FindFoldingCase(pattern, at)) != kPastEnd && --occurrence > 0)
      at = found + length;
    while (occurrence < 0 && (found = text.FindPrevLiteralFoldingCase(pattern, at)) != kPastEnd &&
           ++occurrence < 0) {
      if (found < length) {
        found = kPastEnd;
        break;
      }
      at = found - length;
    }
  }
  a.Result().SetCount(found == kPastEnd ? 0 : text.GetGraphemeCountFromPosition(found));
  return 0;
}

DBError Replace(DBArguments const& a) {
  Text const& text = a.GetText(0);
  std::uint32_t const length = text.GetLength();
  std::int64_t const start = std::clamp<std::int64_t>(a.GetInteger(1) - 1, 0, length);
  std::int64_t const size = std::clamp<std::int64_t>(a.GetInteger(2), 0, length - start);
  std::uint32_t const begin = std::min(text.NextGraphemes(0, AsCount(start)), length);
  std::uint32_t const end =
      begin == length ? length : std::min(text.NextGraphemes(begin, AsCount(size)), length);
  Text const replacement(a.GetText(3));
  return a.EditText().Replace(begin, end - begin, replacement);
}

// Pairs of search and replacement, one after the other. Letter case counts.
DBError Substitute(DBArguments const& a) {
  Text& text = a.EditText();
  Locale const former = a.GetLocale(0);
  for (std::uint32_t i = 1; i + 1 < a.count; i += 2) {
    Text const& search = a.GetText(i);
    Text const& replacement = a.GetText(i + 1);
    std::uint32_t at = search.IsEmpty() ? kPastEnd : text.FindLiteral(search);
    if (at == kPastEnd) continue;
    Text result;
    std::uint32_t done = 0;
    for (; at != kPastEnd; at = text.FindLiteral(search, done)) {
      AppendWhole(result, text, done, at + search.GetLength() - done);
      if (result.Replace(result.GetLength() - search.GetLength(), search.GetLength(), replacement) != 0)
        return kErrorOutOfMemory;
      done = at + search.GetLength();
      if (result.GetLength() > DBArguments::kLongestText) return kErrorOutOfMemory;
    }
    AppendWhole(result, text, done, text.GetLength() - done);
    text = std::move(result);
    // What statements write with a point is to be read as the file writes it from here on.
    bool const isOtherPoint = search.GetLength() == 1 &&
                              search[0] == former.international().GetDecimalSeparator() && a.GetFileUser() &&
                              !(former == a.GetFileUser()->GetLocale());
    if (isOtherPoint) a.Result().EditData(a.GetFileUser()).SetLocale(a.GetFileUser()->GetLocale());
  }
  return 0;
}

// --- Cleaning ----------------------------------------------------------------------------------------------

bool IsSpace(char16_t c) { return Unicode::ConvertToASCII(c) == u' '; }

DBError Trim(DBArguments const& a) {
  Text& text = a.EditText();
  std::uint32_t begin = 0;
  std::uint32_t end = text.GetLength();
  while (begin < end && IsSpace(text[begin])) ++begin;
  while (end > begin && IsSpace(text[end - 1])) --end;
  text.Delete(end, kPastEnd);
  return text.Delete(0, begin);
}

// Types: 0 one space between what is not Asian; 1 also where the two kinds meet; 2 one but between Asian; 3
// none at all.
DBError TrimAll(DBArguments const& a) {
  constexpr char16_t kFirstAsian = u'\u2F00';
  constexpr char16_t kWideSpace = u'\u3000';
  bool const trimsWide = a.GetInteger(1) != 0;
  std::int64_t const type = a.GetInteger(2);
  auto const isSpace = [&](char16_t c) { return c == u' ' || (trimsWide && c == kWideSpace); };
  Text& text = a.EditText();
  std::uint32_t const length = text.GetLength();
  Text trimmed;
  std::uint32_t done = 0;  // what lies before it is trimmed
  for (std::uint32_t at = 0; at < length;) {
    std::uint32_t end = at;
    while (end < length && isSpace(text[end])) ++end;
    char16_t const before = at > 0 ? text[at - 1] : 0;
    char16_t const after = text[end];
    bool const isAsianBefore = before >= kFirstAsian;
    bool const isAsianAfter = after >= kFirstAsian;
    bool const isInside = at > 0 && end < length;
    bool const isBetweenWords = before > u' ' && after > u' ' && before != kWideSpace && after != kWideSpace;
    bool const isRun = end > at;
    bool keeps = isInside;
    if (type == 1) {
      keeps = isInside && isBetweenWords && !(isAsianBefore && isAsianAfter) &&
              (isRun || isAsianBefore != isAsianAfter);
    } else if (type == 2) {
      keeps = isInside && isRun && !(isAsianBefore && isAsianAfter);
    } else if (type == 3) {
      keeps = false;
    } else {
      keeps = isInside && isRun && !isAsianBefore && !isAsianAfter;
    }
    if (isRun || keeps) {
      AppendWhole(trimmed, text, done, at - done);
      done = end;
    }
    if (keeps) {
      AppendWhole(trimmed, text, isRun ? at : at - 1, 1u);  // with the style that it had
      std::uint32_t const last = trimmed.GetLength() - 1;
      if (trimmed[last] != u' ') trimmed.Replace(last, 1, std::u16string_view(u" "));
    }
    at = end < length ? std::min(text.NextGrapheme(end), length) : length;
  }
  if (done == 0) return 0;
  AppendWhole(trimmed, text, done, length - done);
  text = std::move(trimmed);
  return 0;
}

DBError Filter(DBArguments const& a) {
  Text const allowed(a.GetText(1));
  Text& text = a.EditText();
  Text kept;
  for (std::uint32_t at = 0; at < text.GetLength();) {
    std::uint32_t const next = std::min(text.NextGrapheme(at), text.GetLength());
    if (allowed.FindGrapheme(text.GetGrapheme(at)) != kPastEnd) AppendWhole(kept, text, at, next - at);
    at = next;
  }
  text = std::move(kept);
  return 0;
}

constexpr DBFunctionInfo kTextFunctions[] = {
    {80, kSign, kTwoArgs, Concat},
    {81, "Exact", kTwoArgs, Exact},
    {82, "Length", kOneArg, Length},
    {83, "WordCount", kOneArg, WordCount},
    {84, "Lower", kOneArg, Lower},
    {85, "Upper", kOneArg, Upper},
    {86, "Proper", kOneArg, Proper},
    {87, "Left", kTwoArgs, Left},
    {88, "Middle", kThreeArgs, Middle},
    {89, "Right", kTwoArgs, Right},
    {90, "LeftWords", kTwoArgs, LeftWords},
    {91, "MiddleWords", kThreeArgs, MiddleWords},
    {92, "RightWords", kTwoArgs, RightWords},
    {96, "PatternCount", kTwoArgs, PatternCount},
    {97, "Position", kFourArgs, Position},
    {98, "Replace", kFourArgs, Replace},
    {99, "Substitute", kVarArgs, Substitute, {2, 0}},
    {100, "Trim", kOneArg, Trim},
    {101, "Filter", kTwoArgs, Filter},
    {243, "TrimAll", kThreeArgs, TrimAll},
};

}  // namespace

std::span<DBFunctionInfo const> const gTextFunctions = kTextFunctions;

}  // namespace Velmar
