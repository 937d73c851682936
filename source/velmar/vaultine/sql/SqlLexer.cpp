/*
 * Splits the text of a statement into tokens, leaving out blanks and comments. ReadTokens runs a
 * Lexer, which reads one token after the other from mAt and ends the list with an empty
 * kEndOfText; at the first thing it cannot read it stops, and its position becomes the place of
 * the error. Tokens are views into the given text, so that text must outlive them. Quotes stay in
 * a token until Unquote takes them off.
 */
#include "vaultine/sql/SqlLexer.h"

#include <algorithm>
#include <array>
#include <string>

namespace VQL {

namespace {

constexpr char const* kWords[] = {
#define VQL_TEXT(name, text) text,
    VQL_WORDS(VQL_TEXT)
#undef VQL_TEXT
};
// FindWord's binary search needs this order. The Symbol values must follow the same order, which
// is not checked here.
static_assert(std::is_sorted(std::begin(kWords), std::end(kWords),
                             [](std::string_view a, std::string_view b) { return a < b; }));

constexpr bool IsDigit(char16_t c) noexcept { return c >= u'0' && c <= u'9'; }
constexpr bool IsLetter(char16_t c) noexcept { return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z'); }
constexpr bool IsHexDigit(char16_t c) noexcept {
  return IsDigit(c) || (c >= u'a' && c <= u'f') || (c >= u'A' && c <= u'F');
}
constexpr bool IsNameCharacter(char16_t c) noexcept { return IsLetter(c) || IsDigit(c) || c == u'_'; }

// In any case of letters; a word that isn't known is a name.
Symbol FindWord(std::u16string_view text) {
  std::string word;
  // Only letters, digits and underscores get here, so narrowing to char loses nothing. Subtracting
  // 32 makes a small letter a capital, as 97 for a becomes 65.
  for (char16_t const c : text) word += static_cast<char>(c >= u'a' && c <= u'z' ? c - 32 : c);
  if (word == "SUBSTR") return kWordSubstring;
  auto const* const found = std::lower_bound(std::begin(kWords), std::end(kWords), word,
                                             [](std::string_view a, std::string const& b) { return a < b; });
  if (found == std::end(kWords) || word != *found) return kIdentifier;
  // The position in the list is the distance from the first word's symbol, so the word at index 3
  // is kWordAbsolute + 3.
  return static_cast<Symbol>(kWordAbsolute + (found - std::begin(kWords)));
}

class Lexer {
public:
  explicit Lexer(std::u16string_view text) : mText(text) {}

  bool Read(std::vector<Token>& tokens) {
    do {
      if (!SkipBlanks()) return false;
      // Set after the blanks, so that neither the token's text nor its place includes them.
      mBegin = mAt;
      VQLError::Place const place = GetPlace();
      Symbol symbol = kEndOfText;
      if (mAt < mText.size() && !ReadToken(symbol)) return false;
      tokens.push_back({symbol, mText.substr(mBegin, mAt - mBegin), place});
    } while (tokens.back().symbol != kEndOfText);
    return true;
  }
  // Where reading stopped. Characters of two units count once.
  VQLError::Place GetPlace() {
    // Counting goes on from where it last stopped, so the whole text is gone through just once.
    // This works because mAt never falls behind mCounted.
    for (; mCounted < mAt; ++mCounted) {
      if (mText[mCounted] == u'\n') {
        ++mPlace.line;
        // The second unit of a surrogate pair, 0xDC00 to 0xDFFF, adds no column.
        mPlace.column = 1;
      } else if ((mText[mCounted] & 0xFC00) != 0xDC00) {
        ++mPlace.column;
      }
    }
    return mPlace;
  }

private:
  char16_t Peek(std::size_t ahead = 0) const noexcept {
    // Past the end this gives a null character, so callers can look ahead without testing the
    // length.
    return mAt + ahead < mText.size() ? mText[mAt + ahead] : u'\0';
  }
  bool Take(char16_t c) noexcept {
    if (mAt >= mText.size() || mText[mAt] != c) return false;
    ++mAt;
    return true;
  }
  template <class Test>
  bool TakeAll(Test test) noexcept {  // whether there was any
    std::size_t const begin = mAt;
    while (mAt < mText.size() && test(mText[mAt])) ++mAt;
    return mAt > begin;
  }

  bool SkipBlanks() {
    for (;;) {
      TakeAll([](char16_t c) { return c == u' ' || c == u'\t' || c == u'\r' || c == u'\n'; });
      char16_t const first = Peek();
      char16_t const second = Peek(1);
      if ((first == u'-' && second == u'-') || (first == u'/' && second == u'/')) {
        TakeAll([](char16_t c) { return c != u'\r' && c != u'\n'; });
      } else if (first == u'/' && second == u'*') {
        std::size_t const end = mText.find(u"*/", mAt + 2);
        mAt = std::min(end, mText.size());
        if (end == mText.npos) return false;
        mAt += 2;
      } else {
        return true;
      }
    }
  }

  // In a quoted text the quote stands twice.
  bool TakeQuoted(char16_t quote) noexcept {
    while (mAt < mText.size()) {
      // The opening quote is already taken. A quote followed by another is part of the text, so
      // 'it''s' ends only at its last quote.
      if (mText[mAt++] == quote && !Take(quote)) return true;
    }
    return false;
  }
  bool ReadNumber(Symbol& symbol) noexcept {
    symbol = kUnsigned;
    TakeAll(IsDigit);
    if (Take(u'.')) {
      symbol = kFloat;
      // Digits must follow the point: 1. is an error, while .5 and 1.5 are floats.
      if (!TakeAll(IsDigit)) return false;
    }
    if (!Take(u'e') && !Take(u'E')) return true;
    symbol = kFloat;
    if (!Take(u'+')) Take(u'-');
    // An exponent needs digits too, after one sign at most: 1e-3 is read, 1e is not.
    return TakeAll(IsDigit);
  }
  bool ReadWord(Symbol& symbol) {
    // The quote must follow the letter directly; otherwise the b or x starts an ordinary word. At
    // least one digit is required, so X'' fails.
    bool const isQuoted = Peek(1) == u'\'';
    if (isQuoted && (Peek() == u'b' || Peek() == u'B' || Peek() == u'x' || Peek() == u'X')) {
      symbol = Peek() == u'b' || Peek() == u'B' ? kBits : kHex;
      mAt += 2;
      bool const hasDigits =
          symbol == kHex ? TakeAll(IsHexDigit) : TakeAll([](char16_t c) { return c == u'0' || c == u'1'; });
      return hasDigits && Take(u'\'');
    }
    TakeAll(IsNameCharacter);
    symbol = FindWord(mText.substr(mBegin, mAt - mBegin));
    // A minus directly behind END must lead on to EXEC, in either case of letters. With a blank
    // between them, END and the minus are separate tokens.
    if (symbol != kWordEnd || !Take(u'-')) return true;
    symbol = kWordEndExec;
    for (char16_t const letter : std::u16string_view(u"EXEC")) {
      if (!Take(letter) && !Take(letter + 32)) return false;
    }
    return true;
  }

  bool ReadToken(Symbol& symbol) {
    char16_t const first = Peek();
    if (IsLetter(first)) return ReadWord(symbol);
    if (IsDigit(first) || (first == u'.' && IsDigit(Peek(1)))) return ReadNumber(symbol);
    // The first character is taken before the choice, so the cases below test what follows it.
    ++mAt;
    switch (first) {
      case u'"':
        symbol = kIdentifier;
        return TakeQuoted(first);
      case u'\'':
        symbol = kString;
        return TakeQuoted(first);
      case u'<':
        // The longer signs are tried first, or <= would be read as two tokens.
        symbol = Take(u'=') ? kLessEqualSign : Take(u'>') ? kNotEqualSign : kLessSign;
        return true;
      case u'>':
        symbol = Take(u'=') ? kGreaterEqualSign : kGreaterSign;
        return true;
      case u'!':
        symbol = kNotEqualSign;
        // A single exclamation mark is no token, and neither is a single bar.
        return Take(u'=');
      case u'|':
        symbol = kConcatSign;
        return Take(u'|');
      case u'*':
        symbol = Take(u'*') ? kRaiseSign : kStar;
        return true;
      default:
        break;
    }
    struct Sign {
      char16_t character;
      Symbol symbol;
    };
    constexpr Sign kSigns[] = {{u'(', kOpen},       {u')', kClose},       {u'{', kOpenBrace},
                               {u'}', kCloseBrace}, {u'[', kOpenBracket}, {u']', kCloseBracket},
                               {u'.', kPeriod},     {u'+', kPlus},        {u'-', kMinus},
                               {u'/', kSlash},      {u',', kComma},       {u'=', kEqualSign},
                               {u'^', kRaiseSign},  {u':', kColon},       {u'?', kQuestion}};
    for (Sign const& sign : kSigns) {
      if (sign.character != first) continue;
      symbol = sign.symbol;
      return true;
    }
    // Steps back so that the error points at the unknown character and not behind it.
    --mAt;
    return false;
  }

  std::u16string_view const mText;
  std::size_t mBegin = 0;
  std::size_t mAt = 0;
  std::size_t mCounted = 0;
  VQLError::Place mPlace;
};

}  // namespace

// Tokens are added to what the vector holds, and after an error those read before it remain there.
DBError ReadTokens(std::u16string_view text, std::vector<Token>& tokens) {
  Lexer lexer(text);
  return lexer.Read(tokens) ? DBError() : DBError(VQLError(VQLError::kSyntax, lexer.GetPlace(), 1));
}

unistring Unquote(std::u16string_view text) {
  if (text.empty() || (text[0] != u'"' && text[0] != u'\'')) return unistring(text);
  unistring plain;
  // Leaves out the first and the last character and keeps one of two doubled quotes, so 'it''s'
  // becomes it's. The closing quote is taken for granted, as the lexer accepts no quoted token
  // without it.
  for (std::size_t at = 1; at + 1 < text.size(); ++at) {
    plain += text[at];
    if (text[at] == text[0]) ++at;
  }
  return plain;
}

}  // namespace VQL
