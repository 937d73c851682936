/*
 * Splits a typed find criterion into operators and pieces of text and hands them to Process with
 * an opcode. ParsePredicate runs the loop: GetOpcode tells what stands at a position, and a helper
 * reads the operand with GetNextText. Position, next and end are places in mText and must move
 * along when Substitute changes its length. A range comes in two steps, its beginning from
 * ParseText and its end from ParseRange, joined by hasRangeBegin.
 */
#include "DBFindParser.h"

#include "DBData.h"

namespace Velmar {

namespace {

constexpr char16_t kEllipsis = u'…';

bool IsTypedSpace(char16_t c) noexcept { return c == u' ' || c == 0x3000; }

Text& MakeText(DBData& criterion) {
  criterion.GetAsText();
  return *criterion.operator->();
}

}  // namespace

DBFindParser::DBFindParser(DBData& criterion, DBDataType type, bool keepsBackslashes)
    : DBFindParser(MakeText(criterion), criterion.GetLocale(), type, keepsBackslashes) {}

// --- Characters --------------------------------------------------------------------------------------------

bool DBFindParser::IsWhiteSpace(char16_t c) noexcept {
  // Relies on the enum keeping the space and separator categories side by side. Tab to carriage
  // return are control characters in Unicode, so they need a test of their own.
  Unicode::Category const category = Unicode::GetCategory(c);
  return (category >= Unicode::kSpace && category <= Unicode::kParagraphSeparator) ||
         (category == Unicode::kControl && c >= 0x09 && c <= 0x0D);
}

void DBFindParser::SkipWhiteSpaces(TextBuffer const& text, std::uint32_t& position) noexcept {
  while (position < text.GetLength() && IsWhiteSpace(text[position])) ++position;
}

bool DBFindParser::IsFindOperator(char16_t c) noexcept {
  return std::u16string_view(u"!<=>?…≤≥").find(Unicode::ConvertToASCII(c)) != std::u16string_view::npos;
}

bool DBFindParser::IsRangeOperation(std::uint32_t position, std::uint32_t& length) const noexcept {
  // "1...5" gives 3 at its first dot, "1..5" gives 2, and "1.5" gives 0 and false, so a decimal
  // point stays in its number.
  length = 0;
  if (At(position) == kEllipsis) {
    length = 1;
  } else if (At(position) == u'.' && At(position + 1) == u'.') {
    length = At(position + 2) == u'.' ? 3 : 2;
  }
  return length != 0;
}

bool DBFindParser::EndsText(std::uint32_t position) const noexcept {
  std::uint32_t length = 0;
  char16_t const c = At(position);
  if (c == u'?') return mType != kDataText;
  return IsFindOperator(c) || (c == u'~' && At(position + 1) == u'=') || IsRangeOperation(position, length);
}

bool DBFindParser::IsGroupingSpace(TextBuffer const& text, std::uint32_t position) const noexcept {
  // Where the locale groups digits with a space, "1 234" in a number field stays one token,
  // because a digit follows; "1 x" ends at the space.
  char16_t const next = Unicode::ConvertToASCII(text[position + 1]);
  return mType == kDataNumber && IsWhiteSpace(mLocale->GetGroupingSeparator()) && next >= u'0' &&
         next <= u'9';
}

// --- Operators ---------------------------------------------------------------------------------------------

DBFindParser::Opcode DBFindParser::GetOpcode(std::uint32_t position, std::uint32_t& next,
                                             bool& relaxed) const noexcept {
  relaxed = false;
  // Plain text leaves next here, so the caller reads it from its first character; operators move
  // next behind their signs.
  next = position;
  std::uint32_t const size = mText.GetLength();
  if (position >= size) return kNothing;
  char16_t const following = At(position + 1);
  auto const found = [&](Opcode opcode, std::uint32_t length) {
    next = position + length;
    return opcode;
  };
  std::uint32_t length = 0;
  switch (At(position)) {
    case u'?':
      return found(kInvalid, 1);
    case u'~':
      // "~" alone asks for relaxed text, "~=" for relaxed equality and "~==" for a relaxed exact
      // match.
      relaxed = true;
      if (following != u'=') return found(kText, 1);
      return At(position + 2) == u'=' ? found(kExact, 3) : found(kEqual, 2);
    case u'≤':
      return found(kLessOrEqual, 1);
    case u'≥':
      return found(kGreaterOrEqual, 1);
    case kEllipsis:
    case u'.':
      return IsRangeOperation(position, length) ? found(kRange, length) : kText;
    case u'\r':
      return found(kSeparator, 1);
    case u' ':
      return found(kSeparator, 1);
    case u'!':
      return found(kDuplicates, 1);
    case u'<':
      return following == u'=' ? found(kLessOrEqual, 2) : found(kLess, 1);
    case u'>':
      return following == u'=' ? found(kGreaterOrEqual, 2) : found(kGreater, 1);
    case u'=':
      // "==" with nothing behind it means exactly empty, otherwise an exact match. One "=" means
      // empty at the end or before a space or an operator: "=abc" compares, but "= abc" is kEmpty,
      // with the text read on its own afterwards.
      if (following == u'=') return found(position + 2 == size ? kExactlyEmpty : kExact, 2);
      return found(position + 1 == size || IsTypedSpace(mText[position + 1]) || IsFindOperator(following)
                       ? kEmpty
                       : kEqual,
                   1);
    default:
      return kText;
  }
}

// Quotes stay in the text; what a backslash protects stands without it. A doubled quote is one that is meant.
std::uint32_t DBFindParser::GetNextText(Text& out, std::uint32_t& position, std::uint32_t end) const {
  SkipWhiteSpaces(mText, position);
  out.Reset();
  bool isQuoted = false;
  bool hasText = false;
  for (std::uint32_t i = position; i < end; ++i) {
    char16_t const c = At(i);
    // Has to come before the test for a single quote, where the pair would just open and close a
    // quotation: 5"" becomes 5\" in the result.
    if (mKeepsBackslashes && c == u'"' && At(i + 1) == u'"' && i + 1 < end) {
      out.Append(u"\\\"");
      hasText = true;
      ++i;
      continue;
    }
    if (c == u'\\') {
      if (mKeepsBackslashes) out.Append(c);
      // The protected character skips the tests below, so an operator, a space or a quote behind a
      // backslash can't end the token or begin a quotation.
      if (++i < end) out.Append(mText[i]);
      hasText = true;
      continue;
    }
    if (c == u'"') {
      isQuoted = !isQuoted;
    } else if (!isQuoted) {
      if (EndsText(i)) return i;
      if (c == u'\r' && mType == kDataText && hasText) return i;
      if (IsTypedSpace(mText[i]) && hasText && !IsGroupingSpace(mText, i)) return i;
    }
    out.Append(mText[i]);
    // Blanks and tildes don't count as text yet, so in "=~ abc" the space doesn't end the operand
    // before its word has come.
    hasText = hasText || (c != u' ' && c != u'~');
  }
  // SkipWhiteSpaces goes by the length of mText and may pass end, so the result is kept from
  // falling behind position.
  return std::max(position, end);
}

DBError DBFindParser::Substitute(std::u16string_view replacement, std::uint32_t start, std::uint32_t count,
                                 std::uint32_t& position, std::uint32_t& end) {
  int const error = mText.Replace(start, count, replacement);
  // A shorter replacement wraps around, and adding that subtracts: 2 characters for 5 give
  // 4294967293, which takes position from 10 to 7.
  std::uint32_t const change = static_cast<std::uint32_t>(replacement.size()) - count;
  position += change;
  end += change;
  return error;
}

// --- The whole criterion -----------------------------------------------------------------------------------

DBError DBFindParser::ParsePredicate() {
  if (mType == kDataContainer) return kErrorBadCriterion;
  std::uint32_t position = 0;
  std::uint32_t end = mText.GetLength();
  bool hasRangeBegin = false;
  bool isFirst = true;
  DBError error;
  while (position < end && error == 0) {
    SkipWhiteSpaces(mText, position);
    std::uint32_t next = position;
    bool relaxed = false;
    Text token;
    Opcode const opcode = GetOpcode(position, next, relaxed);
    position = next;
    switch (opcode) {
      case kEqual:
      case kLess:
      case kLessOrEqual:
      case kGreater:
      case kGreaterOrEqual:
        error = ParseComparison(opcode, relaxed, position, next, end);
        break;
      case kExact:
        // Takes all that is left, spaces and operators too: "==a b<c" has the operand "a b<c".
        // Setting next to end finishes the loop.
        token.Set(mText.View().substr(position));
        next = end;
        error = Process(token, position, opcode, relaxed, next, end);
        break;
      case kDuplicates:
      case kEmpty:
      case kExactlyEmpty:
        error = Process(token, position, opcode, relaxed, next, end);
        break;
      case kRange:
        // The flag is used up here, so in "1..5 ..9" the second range doesn't take the beginning
        // of the first.
        error = ParseRange(std::exchange(hasRangeBegin, false), position, next, end);
        break;
      case kInvalid:
        error = ParseInvalid(isFirst, next, end);
        break;
      case kText:
        error = ParseText(relaxed, hasRangeBegin, position, next, end);
        break;
      default:
        break;
    }
    isFirst = isFirst && (opcode == kSeparator || opcode == kNothing);
    position = next;
  }
  return error;
}

DBError DBFindParser::ParseComparison(Opcode opcode, bool relaxed, std::uint32_t position,
                                      std::uint32_t& next, std::uint32_t& end) {
  Text token;
  next = GetNextText(token, position, end);
  // "~=" with nothing behind it is accepted and adds nothing, whereas "<" alone is an error.
  if (token.IsEmpty()) return opcode == kEqual ? 0 : kErrorBadCriterion;
  return Process(token, position, opcode, relaxed, next, end);
}

DBError DBFindParser::ParseRange(bool hasBegin, std::uint32_t position, std::uint32_t& next,
                                 std::uint32_t& end) {
  Text token;
  next = GetNextText(token, position, end);
  // "..5" has no beginning of its own, so an open one is passed on first; "5.." got its beginning
  // in ParseText and ends here with kOpenEnd.
  if (!hasBegin) {
    Text none;
    DBError const error = Process(none, position, kOpenBegin, false, next, end);
    if (error != 0) return error;
  }
  return Process(token, position, token.IsEmpty() ? kOpenEnd : kRangeEnd, false, next, end);
}

// It stands alone, or not at all.
DBError DBFindParser::ParseInvalid(bool isFirst, std::uint32_t& next, std::uint32_t& end) {
  while (next < end && At(next) == u' ') ++next;
  if (!isFirst || next < end) return kErrorBadCriterion;
  Text none;
  return Process(none, next, kInvalid, false, next, end);
}

DBError DBFindParser::ParseText(bool relaxed, bool& hasRangeBegin, std::uint32_t position,
                                std::uint32_t& next, std::uint32_t& end) {
  Text token;
  next = GetNextText(token, position, end);
  if (token.IsEmpty()) return 0;
  std::uint32_t after = 0;
  std::uint32_t ignored = 0;
  bool isRelaxed = false;
  Opcode following = GetOpcode(next, after, isRelaxed);
  // Looks past one separator, so "1 ..5" is a range from 1 just as "1..5" is.
  if (following == kSeparator && GetOpcode(after, ignored, isRelaxed) == kRange) following = kRange;
  Opcode opcode = kText;
  if (following == kRange) {
    opcode = kRangeBegin;
    hasRangeBegin = true;
  } else if (following == kNothing && mType != kDataText) {
    // Outside text fields, a token with nothing behind it is an equality: "5" gives kEqual there,
    // while in a text field it stays kText.
    opcode = kEqual;
  }
  return Process(token, position, opcode, relaxed, next, end);
}

}  // namespace Velmar
