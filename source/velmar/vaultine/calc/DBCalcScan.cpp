/*
 * Cuts the text of a formula into tokens, one for each call of ScanToken, and resolves names to
 * variables, functions or fields on the way. Begin has to come first, as it sets the text, the
 * cursor mPosition and the variables that the lookups read. White space and comments are skipped,
 * then each kind of token is tried in a fixed order, with plain words last because they take
 * whatever is left. A failed attempt leaves its error in the token, which ScanToken turns into
 * kDBErrorOp. With an output stream in mTokens, the skipped text and the good tokens are also
 * saved there.
 */
#include "DBCalcScan.h"

#include <algorithm>

#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBTableAlias.h"
#include "support/TextIterator.h"
#include "vaultine/calc/DBFunctionTable.h"
#include "vaultine/calc/DBLetVarHelper.h"

namespace Velmar {

namespace {

constexpr char16_t kFieldByKeys = u'\uE003';
// Stands in a string for a line break typed between the quotes, so that it stays distinct from the
// u'\r' that a paragraph sign gives.
constexpr char16_t kTypedBreak = u'\uE004';
constexpr char16_t kParagraph = u'\u00B6';

// GetPunct compares these with the folded character, and only after the operators of two
// characters, or "<=" would be cut into "<" and "=".
constexpr struct {
  char16_t character;
  std::uint16_t opcode;
} kPunctuation[] = {
    {u'(', DBCalc::kDBLParenOp},
    {u')', DBCalc::kDBRParenOp},
    {u'[', DBCalc::kDBLBraceOp},
    {u']', DBCalc::kDBRBraceOp},
    {u'+', DBCalc::kDBAddOp},
    {u'-', DBCalc::kDBSubOp},
    {u'*', DBCalc::kDBMultOp},
    {u'/', DBCalc::kDBDivideOp},
    {u'^', DBCalc::kDBPowerOp},
    {u'=', DBCalc::kDBIsEqualOp},
    {u'\u2260', DBCalc::kDBIsSingleCharNotEqualOp},
    {u'\u2264', DBCalc::kDBIsSingleCharLessThanOrEqlOp},
    {u'\u2265', DBCalc::kDBIsSingleCharGrtrThanOrEqlOp},
    {u'<', DBCalc::kDBIsLessThanOp},
    {u'>', DBCalc::kDBIsGrtrThanOp},
    {u'&', DBCalc::kDBConcatOp},
    {u';', DBCalc::kDBSeparatorOp},
    {kParagraph, DBCalc::kDBParagraphOp},
};

}  // namespace

// The names may be null. No table or field can then be found: FindTable answers kErrorNoTable and
// FindField kErrorFileClosed.
DBCalcScan::DBCalcScan(Locale const& locale, DBTableAliasCatalog* names) : mLocale(locale), mNames(names) {
  if (names) mFunctions = names->GetFileUser().GetFunctionCatalog().GetCalcParsingInfo();
}

void DBCalcScan::SetIgnorePrivileges(bool ignore) {
  // The functions are fetched anew only when the setting changes. That also replaces entries
  // GetCustomCall has added, which it adds again when they are next needed.
  if (mNames && ignore != mIgnorePrivileges)
    mFunctions = mNames->GetFileUser().GetFunctionCatalog().GetCalcParsingInfo(ignore);
  mIgnorePrivileges = ignore;
}

// The variables are kept by pointer and the text as a view, so both must stay alive and unchanged
// until the last ScanToken. The options, the remaps and the calls of the former formula are not
// reset here.
void DBCalcScan::Begin(Text const& text, HBSerialKey<5> const& context, Variables& variables,
                       SwapOStream* tokens) {
  mText = text.View();
  mPosition = 0;
  // Must go back to 0 with each text, because GetWord skips ahead to this position without looking
  // at the characters before it.
  mWordsEnd = 0;
  mContext = context;
  mVariables = &variables;
  mTokens = tokens;
  mResolvesSymbols = true;
  mExpectsSelector = false;
  mFunction = 0;
}

// Gives the position behind the last character before position that is not white space. It stops
// at the start of the text, not at the start of a word, so callers that need such a limit apply it
// themselves.
std::uint32_t DBCalcScan::SkipBack(std::uint32_t position) const noexcept {
  while (position > 0 && IsWhitespace(mText[position - 1])) --position;
  return position;
}

// Leaves the position on the character found, not behind it, or at the end of the text when there
// is none.
bool DBCalcScan::SkipTill(char16_t c) noexcept {
  while (mPosition < mText.size() && Folded(mPosition) != c) ++mPosition;
  return mPosition < mText.size();
}

// --- One token ---------------------------------------------------------------------------------------------

DBCalcScan::Token DBCalcScan::ScanToken() {
  Token token;
  // White space and comments can follow each other in any number, so both are skipped until
  // neither is left. An unclosed comment ends the loop too, with its error in the token.
  do {
    SkipWhite();
    token.begin = token.end = mPosition;
    if (mPosition >= mText.size()) {
      token.opcode = DBCalc::kDBEofOp;
      return token;
    }
  } while (SkipComment(token));
  if (token.error == 0) {
    // Tested before all else, so a character the locale uses to separate a list is never taken for
    // punctuation or for part of a number.
    if (Folded(mPosition) == mLocale.international().GetListSeparator()) {
      ++mPosition;
      token.opcode = DBCalc::kDBSeparatorOp;
    } else if (!GetPunct(token) && !GetLiteralString(token) && !GetNumber(token) &&
               !GetFieldFromKeys(token) && !GetBracketedReference(token)) {
      GetWord(token);
    }
    // Scanners that set no end of their own get the position they stopped at.
    if (token.end == token.begin) token.end = std::max(token.end, mPosition);
  }
  if (token.error != 0) {
    // An error can come after a node was made, as when GetFieldReference finds a field but no
    // relationship to its table. Opcode and node are both replaced so that no caller can use half
    // a result.
    token.opcode = DBCalc::kDBErrorOp;
    token.node.reset();
  } else if (mTokens) {
    Save(token);
  }
  return token;
}

void DBCalcScan::SkipWhite() {
  std::uint32_t const begin = mPosition;
  while (mPosition < mText.size() && IsWhitespace(mText[mPosition])) ++mPosition;
  // White space at the very end of the text is skipped but not saved.
  if (mTokens && mPosition > begin && mPosition < mText.size())
    SaveText(DBCalc::kDBWhiteSpaceOp, mText.substr(begin, mPosition - begin));
}

// "/*" to "*/", which can hold others, or "//" to the end of the line. True when there was one.
bool DBCalcScan::SkipComment(Token& token) {
  if (At(mPosition) != u'/' || (At(mPosition + 1) != u'*' && At(mPosition + 1) != u'/')) return false;
  std::uint32_t const begin = mPosition + 2;
  if (At(mPosition + 1) == u'/') {
    mPosition = begin;
    // The carriage return belongs to the comment, and so to the text saved for it. A comment in
    // the last line has none.
    if (SkipTill(u'\r')) ++mPosition;
    if (mTokens) SaveText(DBCalc::kDBCmmtOp, mText.substr(begin, mPosition - begin));
    return true;
  }
  mPosition = begin;
  for (int depth = 1; depth > 0;) {
    if (!SkipTill(u'*')) {
      token.error = kErrorOpenComment;
      token.end = mPosition;
      return false;
    }
    bool const opens = mPosition > begin && At(mPosition - 1) == u'/';
    bool const closes = !opens && At(mPosition + 1) == u'/';
    depth += opens ? 1 : closes ? -1 : 0;
    mPosition += closes ? 2 : 1;
  }
  if (mTokens) SaveText(DBCalc::kDBCCmmtOp, mText.substr(begin, mPosition - 2 - begin));
  return true;
}

bool DBCalcScan::GetPunct(Token& token) {
  char16_t const first = At(mPosition);
  // Characters that may be part of a name are left to GetWord.
  if (IsIdentifierChar(first)) return false;
  char16_t const second = At(mPosition + 1);
  // Operators of two characters go first. "=" with U+0338, the combining stroke, is another
  // spelling of the single character U+2260 and gets the same opcode. When no pair matches,
  // kDBErrorOp is just a mark for the test below; token.error stays 0 and the next scanner sets
  // the opcode.
  token.opcode = first == u'<' && second == u'>'        ? DBCalc::kDBIsNotEqualOp
                 : first == u'=' && second == u'\u0338' ? DBCalc::kDBIsSingleCharNotEqualOp
                 : first == u'<' && second == u'='      ? DBCalc::kDBIsLessThanOrEqlOp
                 : first == u'>' && second == u'='      ? DBCalc::kDBIsGrtrThanOrEqlOp
                                                        : DBCalc::kDBErrorOp;
  if (token.opcode != DBCalc::kDBErrorOp) {
    mPosition += 2;
    return true;
  }
  char16_t const c = Folded(mPosition);
  for (auto const& [character, opcode] : kPunctuation) {
    if (character != c) continue;
    token.opcode = opcode;
    ++mPosition;
    return true;
  }
  return false;
}

bool DBCalcScan::GetLiteralString(Token& token) {
  // True means that a string began here, also when it has an error, so that ScanToken tries no
  // other scanner.
  if (Folded(mPosition) != u'"') return false;
  ++mPosition;
  unistring text;
  while (true) {
    if (mPosition >= mText.size()) {
      token.error = kErrorOpenText;
      token.end = mPosition;
      return true;
    }
    char16_t const c = mText[mPosition++];
    // The position is already behind c, so this is the character after it.
    char16_t const next = Folded(mPosition);
    switch (Unicode::ConvertToASCII(c)) {
      case u'"':
        // Two quotes in a row stand for one and do not end the string: "a""b" between its outer
        // quotes gives a, one quote, b.
        if (next != u'"') {
          token.opcode = DBCalc::kDBStringData;
          token.node = std::make_unique<DBCalc>(DBCalc::kDBStringData, std::move(text));
          return true;
        }
        text += At(mPosition++);
        break;
      case u'\\':
        // A backslash disappears only before a quote, a paragraph sign or another backslash, which
        // is then taken as it is. Before anything else it stays: with \n both characters end up in
        // the text, the n in the next round.
        text += next == u'"' || next == kParagraph || next == u'\\' ? At(mPosition++) : c;
        break;
      case kParagraph:
        text += u'\r';
        break;
      case u'\r':
        text += kTypedBreak;
        break;
      default:
        text += c;
        break;
    }
  }
}

bool DBCalcScan::GetNumber(Token& token) {
  char16_t const decimal = mLocale.international().GetDecimalSeparator();
  auto const isDigit = [&](std::uint32_t at) { return Folded(at) >= u'0' && Folded(at) <= u'9'; };
  std::uint32_t end = mPosition;
  while (isDigit(end)) ++end;
  // One separator is allowed, with or without digits on either side. In "1.5e-3" the end moves
  // behind "1", ".", "5", "e", "-" and "3" in turn.
  if (Folded(end) == decimal) ++end;
  while (end > mPosition && isDigit(end)) ++end;
  // Nothing has been consumed, so the next scanner starts at the same place.
  if (end == mPosition) return false;
  bool const hasExponent = Folded(end) == u'E' || Folded(end) == u'e';
  if (hasExponent) {
    ++end;
    if (Folded(end) == u'+' || Folded(end) == u'-') ++end;
    while (isDigit(end)) ++end;
  }
  DBCalc::Number number;
  number.format = hasExponent ? FixPt::kFormatExponent : FixPt::kFormatPlain;
  bool const isNumber = number.value.Set(mText.substr(mPosition, end - mPosition), mLocale) == FixPt::kNumber;
  mPosition = token.end = end;
  // An exponent needs a digit at its end, so "12e" and "12e+" are errors whatever Set makes of
  // them.
  if (isNumber && (!hasExponent || isDigit(end - 1))) {
    token.opcode = DBCalc::kDBNumData;
    token.node = std::make_unique<DBCalc>(DBCalc::kDBNumData, number);
  } else {
    token.error = kErrorBadLiteral;
  }
  return true;
}

// Scanners share the one table behind DBFunctionTable::Get for their lookups of built-in and
// external functions, so this concerns all of them and not a single scan.
void DBCalcScan::Setup() { DBFunctionTable::Get().Reload(); }
void DBCalcScan::UnSetup() { DBFunctionTable::Get().Clear(); }

// --- Names -------------------------------------------------------------------------------------------------

// U+E003 "(" table "|" field ")", both as numbers: what other parts of the engine write into formulas.
bool DBCalcScan::GetFieldFromKeys(Token& token) {
  if (At(mPosition) != kFieldByKeys) return false;
  ++mPosition;
  // The table comes first, then the field: "(129|7)" behind the mark gives 129 and 7.
  std::uint64_t numbers[2] = {};
  constexpr char16_t kBefore[] = u"(|";
  // In step with kBefore: a missing "(" means there is no value at all, a missing "|" that the
  // second one is lacking.
  constexpr int kErrors[] = {kErrorValueExpected, kErrorTooFewParameters};
  for (int i = 0; i < 2; ++i) {
    if (Folded(mPosition) != kBefore[i]) {
      token.error = kErrors[i];
      return true;
    }
    for (++mPosition; Folded(mPosition) >= u'0' && Folded(mPosition) <= u'9'; ++mPosition)
      numbers[i] = numbers[i] * 10 + (Folded(mPosition) - u'0');
  }
  constexpr std::uint64_t kMaxKey = 0x1020407F;  // of four bytes
  if (Folded(mPosition) != u')') token.error = kErrorTooManyParameters;
  if (numbers[0] > kMaxKey || numbers[1] > kMaxKey) token.error = kErrorBadLiteral;
  if (token.error != 0) return true;
  ++mPosition;
  DBFieldSpec const field{HBSerialKey<5>(numbers[0]), HBSerialKey<5>(numbers[1])};
  // The table is marked as part of the reference only when the field is from another table than
  // the context.
  std::uint8_t const format = field.GetTableKey() == mContext ? 0 : DBCalc::kWithTable;
  token.opcode = DBCalc::kDBFieldOp;
  token.node = std::make_unique<DBCalc>(DBCalc::kDBFieldOp, DBCalc::FieldReference{field, format});
  return true;
}

// "${" name "}"; false, and the position stays, when there is none.
bool DBCalcScan::GetBracketedName(unistring& name, Token& token) {
  if (Folded(mPosition) != u'$' || Folded(mPosition + 1) != u'{') return false;
  std::uint32_t const start = mPosition;
  std::uint32_t const begin = mPosition += 2;
  // Begin moves behind "${", so that the token starts at the name itself.
  token.begin = begin;
  if (!SkipTill(u'}')) {
    token.error = kErrorOpenParenthesis;
    token.end = mPosition;
    // The position goes back to the "$", while the token keeps the end reached. The result is
    // still true, so callers must look at token.error before they use the name.
    mPosition = start;
    return true;
  }
  // Everything up to the brace belongs to the name, also blanks, signs and words such as "and"
  // that would end or cut a plain word.
  name = mText.substr(begin, mPosition - begin);
  token.end = ++mPosition;
  if (name.empty()) token.error = kErrorUnknownName;
  return true;
}

// A field before a variable, unlike a plain word.
bool DBCalcScan::GetBracketedReference(Token& token) {
  unistring name;
  std::uint32_t const begin = mPosition;
  if (!GetBracketedName(name, token)) return false;
  if (token.error != 0) return true;
  if (Folded(mPosition) == u':' && Folded(mPosition + 1) == u':') {
    GetFieldReference(name, true, token);
    if (token.error != 0 && mKeepsUnknownNames) KeepUnknownName(begin, token);
    return true;
  }
  // FindField changes the token only on success, so its error can wait here until the name has
  // also failed as a variable, as a "$" variable and as a symbol.
  int const error = FindField(mContext, name, DBCalc::kBracketedField, token);
  if (error == 0 || FindVariable(name, token)) return true;
  if (Unicode::ConvertToASCII(name.front()) == u'$') {
    token.opcode = DBCalc::kDBScopedVarOp;
    token.node = std::make_unique<DBCalc>(DBCalc::kDBScopedVarOp, std::move(name));
  } else if (!mResolvesSymbols || mKeepsUnknownNames) {
    token.opcode = DBCalc::kDBSymbolOp;
    token.node = std::make_unique<DBCalc>(DBCalc::kDBSymbolOp, DBCalc::Symbol{std::move(name), true});
  } else {
    token.error = error;
  }
  return true;
}

// Leaves the token alone when there is no such variable, so callers can go on with other meanings
// of the name.
bool DBCalcScan::FindVariable(unistring const& name, Token& token) const {
  int const number = DBLetVarHelper::Find(*mVariables, name);
  if (number < 0) return false;
  token.opcode = DBCalc::kDBVarOp;
  token.node = std::make_unique<DBCalc>(DBCalc::kDBVarOp, static_cast<std::uint16_t>(number));
  return true;
}

// Whether a variable with "$" is read whole without brackets.
bool DBCalcScan::IsVariableWord(unistring const& name) const {
  auto const isDollar = [](char16_t c) { return Unicode::ConvertToASCII(c) == u'$'; };
  bool const looksBracketed = name.size() > 1 && Unicode::ConvertToASCII(name[1]) == u'{';
  // These tests follow the way GetWord reads: it drops blanks at the end, stops at "::" and at
  // characters foreign to names, and cuts at a word operator. "$a and b" would come out as "$a",
  // so it fails here.
  return !name.empty() && isDollar(name.front()) && !looksBracketed && !IsWhitespace(name.back()) &&
         name.find(u"::") == name.npos &&
         std::all_of(name.begin(), name.end(),
                     [&](char16_t c) { return IsIdentifierChar(c) || isDollar(c); }) &&
         FindWordOperator(name) == name.npos;
}

bool DBCalcScan::HasZeroArgFunctionName(unistring const& name) const {
  DBFunctionNames::Function const* const custom = mFunctions.Find(name);
  DBPluginOpcode external;
  DBFunctionTable const& table = DBFunctionTable::Get();
  if ((custom && custom->arity == 0) || table.FindBare(name) || table.FindBareExternal(name, external))
    return true;
  // Names with a word operator inside count as well, since GetWord would cut them: "a and b" gives
  // true though no function has that name.
  return FindWordOperator(name) != name.npos;
}

// Names may hold blanks, so "a and b" looks like one. Where to cut it, or npos.
std::size_t DBCalcScan::FindWordOperator(std::u16string_view text) const {
  // Without white space there is nothing to cut. A lone "and" thus stays whole, and GetBareName
  // gives it its opcode.
  if (std::none_of(text.begin(), text.end(), IsWhitespace)) return text.npos;
  // "No." and "Q.or" are names. Signs belong to no word, unlike the letters of "数量or".
  auto const isSign = [](char16_t c) {
    return IsIdentifierChar(c) && Unicode::GetCategory(c) >= Unicode::kFirstPunctuation;
  };
  // Most operators come soon, and a formula may be one long row of them.
  for (std::size_t length = 256;; length *= 2) {
    TextIterator words(text.substr(0, length), mLocale);
    while (words.GetNextValue()) {
      while (words.GetNextWord()) {
        std::size_t const begin = words.GetWordBegin();
        std::size_t const end = words.GetWordEnd();
        // The word may go on behind the window, so it is left for the next, longer round.
        if (end == length && length < text.size()) break;  // perhaps only the begin of a word
        if ((begin > 0 && isSign(text[begin - 1])) || (end < text.size() && isSign(text[end]))) continue;
        std::uint16_t const opcode = DBFunctionTable::Get().FindBare(words.GetWordView());
        // This relies on the opcodes of the word operators lying together from kNotOp to kXorOp;
        // names of other functions do not cut. "a and b" gives 2, which leaves "a". The next word,
        // "and b", has its operator at 0, so the end 3 is given and "and" comes out alone.
        if (opcode >= DBCalc::kNotOp && opcode <= DBCalc::kXorOp) return begin ? begin : end;
      }
    }
    if (length >= text.size()) return text.npos;
  }
}

void DBCalcScan::GetWord(Token& token) {
  std::uint32_t const begin = mPosition;
  token.begin = begin;
  // After a cut, the rest of the same run of characters has been checked already. Going straight
  // to its end spares a long row of operators from being read again for every word.
  mPosition = std::max(mPosition, mWordsEnd);
  for (; mPosition < mText.size(); ++mPosition) {
    char16_t const c = mText[mPosition];
    if (!IsIdentifierChar(c) && Unicode::ConvertToASCII(c) != u'$') break;
    // Only a double colon ends the word; a single one may belong to a name.
    if (Unicode::ConvertToASCII(c) == u':' && Folded(mPosition + 1) == u':') break;
  }
  mWordsEnd = mPosition;
  if (mPosition == begin) {
    token.error = kErrorValueExpected;
    token.end = begin;
    return;
  }
  // Blanks before the "(" are part of the run, so "f (" is a call too.
  bool isCall = Folded(mPosition) == u'(';
  bool isTable = Folded(mPosition) == u':';
  // What follows the run belongs to its last word. When an operator cuts the run, as in "a and
  // f(", the word "a" is therefore neither a call nor a table. For a table the position stays at
  // the colon, where GetFieldReference looks for "::".
  token.end = SkipBack(mPosition);
  if (std::size_t const cut = FindWordOperator(mText.substr(begin, token.end - begin)); cut != mText.npos) {
    token.end = SkipBack(begin + static_cast<std::uint32_t>(cut));
    isCall = isTable = false;
  }
  // White space behind a word is a token of its own.
  if (!isTable) mPosition = token.end;
  unistring const word(mText.substr(begin, token.end - begin));
  if (!mResolvesSymbols) {
    // With names left unresolved, length is the one thing checked, in graphemes and not in code
    // units.
    if (Unicode::CountGraphemes(word) > DBCatalogMember::kMaxNameLength) {
      token.error = kErrorInvalidName;
      return;
    }
    token.opcode = DBCalc::kDBSymbolOp;
    token.node = std::make_unique<DBCalc>(DBCalc::kDBSymbolOp, DBCalc::Symbol{word, false});
  } else if (FindVariable(word, token)) {
    // "x()" is a function of the file also where a variable has its name.
    if (isCall) GetCustomCall(word, token);
  } else if (Unicode::ConvertToASCII(word.front()) == u'$') {
    unistring name = word;
    // The dollar signs may be typed in another form that folds to "$". Up to two are rewritten, so
    // that one variable has one spelling.
    name[0] = u'$';
    if (name.size() > 1 && Unicode::ConvertToASCII(name[1]) == u'$') name[1] = u'$';
    token.opcode = DBCalc::kDBScopedVarOp;
    token.node = std::make_unique<DBCalc>(DBCalc::kDBScopedVarOp, std::move(name));
  } else if (isCall) {
    GetCall(word, token);
  } else if (!GetBareName(word, token)) {
    GetFieldReference(word, false, token);
    // A function without its arguments, unless the text may be no formula.
    constexpr unsigned kMayBeText =
        DBCalcFormula::kQuoteUnknownNames | DBCalcFormula::kQuoteNonFormulas | DBCalcFormula::kQuoteAll;
    if ((token.error == kErrorNoField || token.error == kErrorFileClosed) && !isTable &&
        !(mOptions & kMayBeText)) {
      // A token of its own, so that the error of the field search survives when there is no such
      // function either.
      Token call;
      GetCall(word, call);
      if (call.error == 0) {
        token.opcode = call.opcode;
        token.node = std::move(call.node);
        token.error = 0;
      }
    }
    if (token.error != 0 && mKeepsUnknownNames) KeepUnknownName(begin, token);
  }
}

// As it is written, with its table.
void DBCalcScan::KeepUnknownName(std::uint32_t begin, Token& token) {
  // The position is still at "::" when the table was unknown. When only the field was, it has been
  // read already, and the text from begin holds both.
  if (Folded(mPosition) == u':' && Folded(mPosition + 1) == u':') {
    mPosition += 2;
    unistring field;
    if (!GetBracketedName(field, token)) GetIdentifierName(token);
  }
  token.error = 0;
  token.opcode = DBCalc::kDBSymbolOp;
  unistring name(mText.substr(begin, mPosition - begin));
  token.node = std::make_unique<DBCalc>(DBCalc::kDBSymbolOp, DBCalc::Symbol{std::move(name), false});
}

// A function of the file, or one that comes to it under another name together with this formula.
bool DBCalcScan::GetCustomCall(unistring const& name, Token& token) {
  // The function list is searched by the new name, the remap by the name as written.
  unistring today = name;
  if (mFunctionRemap) mFunctionRemap->RemapFunctionName(today);
  DBFunctionNames::Function const* function = mFunctions.Find(today);
  if (!function && mFunctionRemap) {
    HBSerialKey<7> const key = mFunctionRemap->GetFunctionKey(name);
    if (key.IsEmpty()) return false;
    // The entry stays in mFunctions for later calls. GetBareName depends on it, as it looks up the
    // arity by the key in the node.
    mFunctions.AddFunction(today, HBSerialKey<5>(key), mFunctionRemap->GetFuncArity(name));
    function = mFunctions.Find(today);
  }
  if (!function) return false;
  token.opcode = DBCalc::kDBFncCallOp;
  token.node = std::make_unique<DBCalc>(DBCalc::kDBFncCallOp, function->key);
  return true;
}

void DBCalcScan::SetFormerFormula(std::string_view polish) {
  // Cleared first, so a former formula that gives no tree leaves no calls of an older one behind.
  mFormerCalls.clear();
  BufferSwapIStream stream(polish.data(), polish.size());
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  if (!tree) return;
  tree->ForEach([&](DBCalc const& node) {
    if (node.GetOpcode() == DBCalc::kDBPluginOp) mFormerCalls.push_back(node.Get<DBPluginOpcode>());
    return true;
  });
}

bool DBCalcScan::GetExternalCall(unistring const& name, bool isBare, Token& token) {
  DBFunctionTable const& table = DBFunctionTable::Get();
  DBPluginOpcode id;
  // Calls of the former formula win over the table. If several external functions share a name,
  // the formula keeps the one it had. The function must still be found, and must do without
  // arguments when it is written bare.
  auto const former = std::find_if(mFormerCalls.begin(), mFormerCalls.end(), [&](DBPluginOpcode const& call) {
    ExternalFunction function;
    return FindExternalFunction(call, function) && (!isBare || function.minArgs <= 0) &&
           (name.CaseInsensitiveEqual(function.name) || name.CaseInsensitiveEqual(function.localizedName));
  });
  if (former != mFormerCalls.end()) {
    id = *former;
  } else if (!(isBare ? table.FindBareExternal(name, id) : table.FindExternal(name, id))) {
    return false;
  }
  token.opcode = DBCalc::kDBPluginOp;
  token.node = std::make_unique<DBCalc>(DBCalc::kDBPluginOp, id);
  return true;
}

void DBCalcScan::GetCall(unistring const& name, Token& token) {
  DBFunctionTable const& table = DBFunctionTable::Get();
  // Built-in functions go before those of the file here, while GetBareName asks the file first.
  // They need no node, the opcode says it all.
  if (std::uint16_t const opcode = table.FindCall(name)) {
    token.opcode = opcode;
  } else if (!GetCustomCall(name, token) && !GetExternalCall(name, false, token)) {
    token.error = kErrorUnknownFunction;
  }
}

bool DBCalcScan::GetBareName(unistring const& name, Token& token) {
  DBFunctionTable const& table = DBFunctionTable::Get();
  // A function of the file that takes arguments is found but refused here. Its result is in a
  // separate token, so the search can go on as if nothing had happened. Find by key cannot fail,
  // since GetCustomCall has just found or added the function.
  if (Token call;
      GetCustomCall(name, call) && mFunctions.Find(call.node->Get<HBSerialKey<5>>())->arity == 0) {
    token.opcode = call.opcode;
    token.node = std::move(call.node);
  } else if (std::uint16_t const opcode = table.FindBare(name)) {
    token.opcode = opcode;
  } else if (GetExternalCall(name, true, token)) {
  } else if (std::uint16_t const selector = mExpectsSelector ? table.FindSelector(name) : 0) {
    // Selectors come last and only where one is expected, so elsewhere the same word can be a
    // field.
    token.opcode = selector;
  } else {
    return false;
  }
  return true;
}

// --- Fields ------------------------------------------------------------------------------------------------

unistring DBCalcScan::GetIdentifierName(Token& token) {
  // May give an empty name, which GetFieldReference reports as kErrorNoField. A word operator cuts
  // it as in GetWord: from "f and g" only "f" is taken.
  std::uint32_t const begin = mPosition;
  while (mPosition < mText.size() && IsIdentifierChar(mText[mPosition])) ++mPosition;
  mPosition = std::max(begin, SkipBack(mPosition));
  if (std::size_t const cut = FindWordOperator(mText.substr(begin, mPosition - begin)); cut != mText.npos) {
    mPosition = std::max(begin, SkipBack(begin + static_cast<std::uint32_t>(cut)));
  }
  token.end = mPosition;
  return unistring(mText.substr(begin, mPosition - begin));
}

// field, or table "::" field.
void DBCalcScan::GetFieldReference(unistring const& word, bool isBracketed, Token& token) {
  std::uint8_t format = isBracketed ? DBCalc::kBracketedTable : 0;
  if (Folded(mPosition) != u':' || Folded(mPosition + 1) != u':') {
    token.error = FindField(mContext, word, 0, token);
    return;
  }
  HBSerialKey<5> table = mContext;
  int const relation = FindTable(word, table);
  // A missing relationship is not final yet, because whether the field needs one is known only
  // after it has been found. FindTable has set the table in this case.
  if (relation != 0 && relation != kErrorNoRelationship) {
    token.error = relation;
    return;
  }
  format |= DBCalc::kWithTable;
  mPosition += 2;
  unistring name;
  if (GetBracketedName(name, token)) {
    format |= DBCalc::kBracketedField;
    if (token.error != 0) return;
  } else {
    name = GetIdentifierName(token);
  }
  token.error = name.empty() ? kErrorNoField : FindField(table, name, format, token);
  if (token.error == 0 && relation == kErrorNoRelationship &&
      !MayUseUnrelated(token.node->Get<DBCalc::FieldReference>().field))
    token.error = kErrorNoRelationship;
}

// The name is a copy because the remap may change it.
int DBCalcScan::FindTable(unistring name, HBSerialKey<5>& table) const {
  if (name.empty() || !mNames) return kErrorNoTable;
  if (mRemap) mRemap->RemapTableName(name);
  HBKey<7> key;
  if (!mNames->GetKeyByName(name, key, mIgnorePrivileges)) return kErrorNoTable;
  table = key;
  HBKey<7> relation;
  // With an empty or unknown context there is nothing to be related to, so every table found will
  // do.
  bool const isRelated = mContext.IsEmpty() || mContext == KUnknown || table == mContext ||
                         mNames->GetNextRelation(mContext, table, relation);
  return isRelated ? 0 : kErrorNoRelationship;
}

int DBCalcScan::FindField(HBSerialKey<5> const& table, unistring name, std::uint8_t format,
                          Token& token) const {
  if (!mNames) return kErrorFileClosed;
  if (table == KUnknown) return kErrorNoField;
  DBFieldCatalog& fields = mNames->DBSchemaCatalog::GetFieldCatalog(table);
  // The difference matters to GetWord, which tries a word as a function after kErrorFileClosed but
  // not after kErrorNoTable.
  if (!fields.Exists()) return fields.GetFileUser().HasFile() ? kErrorNoTable : kErrorFileClosed;
  if (mRemap) mRemap->RemapFieldName(table, name);
  HBKey<7> key;
  if (!fields.GetKeyByName(name, key, mIgnorePrivileges)) return kErrorNoField;
  token.opcode = DBCalc::kDBFieldOp;
  token.node =
      std::make_unique<DBCalc>(DBCalc::kDBFieldOp, DBCalc::FieldReference{DBFieldSpec(table, key), format});
  return 0;
}

// Fields that have one value for their whole table need no relationship.
bool DBCalcScan::MayUseUnrelated(DBFieldSpec const& field) const {
  // The tests that need no catalog go first, so the field is looked at only when they fail. mNames
  // is not null here, or FindField would have failed before.
  return mRemap || (mOptions & DBCalcFormula::kAnySummary) || mFunction == DBCalc::kGetFieldNameOp ||
         DBField(mNames->DBSchemaCatalog::GetFieldCatalog(field.GetTableKey()), field.GetFieldKey())
             .HasOptions(DBField::kGlobal);
}

// Writes what GetFieldFromKeys reads: table 129 and field 7 become the mark U+E003 and "(129|7)".
unistring DBCalcScan::MakeFieldReferenceKeys(HBSerialKey<5> const& table, HBSerialKey<5> const& field) {
  return unistring(kFieldByKeys + unistring::FromASCII("(" + std::to_string(table.GetValue()) + "|" +
                                                       std::to_string(field.GetValue()) + ")"));
}

}  // namespace Velmar
