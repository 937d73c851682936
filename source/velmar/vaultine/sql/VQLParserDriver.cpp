#include "VQLParserDriver.h"

#include <limits>
#include <tuple>

#include "DBFileUser.h"
#include "vaultine/sql/Statement.h"
#include "vaultine/sql/VQLSQLSemanticAnalyzer.h"

// Last, since they make macros of the grammar's words.
#include "VQLSQLLexer.h"
#include "VQLSQLParser.h"

namespace VQL {

namespace {

// Objects of the runtime are freed through themselves.
struct Free {
  template <class Object>
  void operator()(Object* object) const {
    object->free(object);
  }
  void operator()(ANTLR3_INPUT_STREAM* input) const { input->close(input); }
};

// Only the first error counts, and it ends the parse. The runtime would go on behind it, in a time that grows with the
// square of the nesting: each rule leaves the error to the one that called it.
void EndAtError(ANTLR3_BASE_RECOGNIZER*) {}
void* FailAtMismatch(ANTLR3_BASE_RECOGNIZER* recognizer, ANTLR3_UINT32, ANTLR3_BITSET_LIST*) {
  recognizer->exConstruct(recognizer);
  return nullptr;
}

}  // namespace

struct VQLParserDriver::Recognizers {
  std::unique_ptr<ANTLR3_INPUT_STREAM, Free> input;
  std::unique_ptr<VQLSQLLexer, Free> lexer;
  std::unique_ptr<ANTLR3_COMMON_TOKEN_STREAM, Free> tokenStream;
  std::unique_ptr<VQLSQLParser, Free> parser;

  // All tokens, blanks and comments included, so that each stands at its index. They end with one for the end.
  std::vector<Token> GetTokens(std::u16string_view text) const {
    std::vector<Token> tokens;
    ANTLR3_VECTOR* const all = tokenStream->tokens;
    tokens.reserve(all->count + 1);
    for (ANTLR3_UINT32 i = 0; i < all->count; ++i)
      tokens.push_back(GetToken(*static_cast<ANTLR3_COMMON_TOKEN const*>(all->elements[i].element), text));
    ANTLR3_COMMON_TOKEN const& end = tokenStream->tstream->tokenSource->eofToken;
    tokens.push_back({ANTLR3_TOKEN_EOF, {}, {static_cast<int>(end.line), end.charPosition + 1}});
    return tokens;
  }

private:
  // The runtime counts bytes from the text's address, up to the last one of a token.
  static Token GetToken(ANTLR3_COMMON_TOKEN const& token, std::u16string_view text) {
    auto const begin = static_cast<std::size_t>(token.start - reinterpret_cast<ANTLR3_MARKER>(text.data()));
    auto const size = static_cast<std::size_t>(token.stop + 1 - token.start);
    return {token.type,
            text.substr(begin / sizeof(char16_t), size / sizeof(char16_t)),
            {static_cast<int>(token.line), token.charPosition + 1}};
  }
};

VQLParserDriver::VQLParserDriver(unistring const& sql, DBFileUser& fileUser,
                                 std::shared_ptr<Parameters> parameters, SQLCursors* cursors)
    : mText(sql),
      mFileUser(fileUser),
      mParameters(parameters ? std::move(parameters) : std::make_shared<Parameters>()),
      mCursors(cursors) {}
VQLParserDriver::~VQLParserDriver() = default;

DBError VQLParserDriver::CreateTokenStream() {
  mSyntaxError.reset();
  mRecognizers = std::make_unique<Recognizers>();
  auto& [input, lexer, tokenStream, parser] = *mRecognizers;
  std::size_t const size = mText.size() * sizeof(char16_t);
  if (size > std::numeric_limits<ANTLR3_UINT32>::max()) return kErrorOutOfMemory;
  auto* const text = reinterpret_cast<pANTLR3_UINT8>(const_cast<char16_t*>(mText.data()));
  char name[] = "VQLInputStream";
  input.reset(antlr3StringStreamNew(text, ANTLR3_ENC_UTF16, static_cast<ANTLR3_UINT32>(size),
                                    reinterpret_cast<pANTLR3_UINT8>(name)));
  if (!input) return kErrorOutOfMemory;
  input->setCharPositionInLine(input.get(), 0);  // the runtime begins the first line one before it
  lexer.reset(VQLSQLLexerNewSSD(input.get(), nullptr));
  if (!lexer) return kErrorOutOfMemory;
  ANTLR3_BASE_RECOGNIZER& recognizer = *lexer->pLexer->rec;
  recognizer.displayRecognitionError = CaptureError;
  recognizer.state->userp = this;
  tokenStream.reset(antlr3CommonTokenStreamSourceNew(ANTLR3_SIZE_HINT, recognizer.state->tokSource));
  if (!tokenStream) return kErrorOutOfMemory;
  tokenStream->tstream->_LT(tokenStream->tstream, 1);  // reads them all
  // The runtime leaves the end without its column.
  recognizer.state->tokSource->eofToken.line = input->line;
  recognizer.state->tokSource->eofToken.charPosition = input->charPositionInLine;
  return 0;
}

void VQLParserDriver::CaptureError(ANTLR3_BASE_RECOGNIZER* recognizer, pANTLR3_UINT8*) {
  auto& driver = *static_cast<VQLParserDriver*>(recognizer->state->userp);
  ANTLR3_EXCEPTION const& error = *recognizer->state->exception;
  if (!driver.mSyntaxError)
    driver.mSyntaxError = {static_cast<int>(error.line), static_cast<int>(error.charPositionInLine) + 1};
}

DBError VQLParserDriver::ParseQuery(bool parseOnly) {
  mQuery.reset();
  if (!mFileUser.IsOpen()) return kErrorFileClosed;
  try {
    DBError const error = Read(parseOnly);
    mRecognizers.reset();
    return error;
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
}

DBError VQLParserDriver::Read(bool parseOnly) {
  if (DBError const error = CreateTokenStream(); error != 0) return error;
  if (mSyntaxError) return VQLError(VQLError::kSyntax, *mSyntaxError, kBadSyntax);
  auto& parser = mRecognizers->parser;
  parser.reset(VQLSQLParserNewSSD(mRecognizers->tokenStream.get(), nullptr));
  if (!parser) return kErrorOutOfMemory;
  ANTLR3_BASE_RECOGNIZER& recognizer = *parser->pParser->rec;
  recognizer.displayRecognitionError = CaptureError;
  recognizer.recover = EndAtError;
  recognizer.recoverFromMismatchedToken = FailAtMismatch;
  recognizer.state->userp = this;
  ANTLR3_BASE_TREE* const root = parser->sql_statement(parser.get()).tree;
  if (parser->isTooDeep) return kErrorTooDeep;
  if (mSyntaxError) return VQLError(VQLError::kSyntax, *mSyntaxError, kBadSyntax);
  SqlTree tree;
  if (DBError const error = tree.Read(mRecognizers->GetTokens(mText), *root); error != 0 || parseOnly)
    return error;
  mRecognizers.reset();
  std::unique_ptr<Statement> statement;
  VQLSQLSemanticAnalyzer analyzer(mFileUser, mParameters, mCursors);
  if (DBError const error = analyzer.Analyze(tree.GetStatement(), statement); error != 0) return error;
  mQuery = std::make_unique<Query>(std::move(statement));
  return 0;
}

DBError VQLParserDriver::GetParamValue(DBData& value) {
  value.Clear(kDataText);
  if (DBError const error = CreateTokenStream(); error != 0) return error;
  std::vector<Token> const tokens = mRecognizers->GetTokens(mText);
  mRecognizers.reset();
  auto const skipBlanks = [](Token const* at) {
    while (at->type == WS || at->type == COMMENT) ++at;
    return at;
  };
  Token const* at = skipBlanks(tokens.data());
  auto const isBroken = [&] {
    return mSyntaxError &&
           (at->type == ANTLR3_TOKEN_EOF ||
            std::tie(mSyntaxError->line, mSyntaxError->column) < std::tie(at->place.line, at->place.column));
  };
  if (at->type == ANTLR3_TOKEN_EOF && !isBroken()) return kErrorEndOfFile;
  bool const hasSign = at->type == PLUS || at->type == MINUS;
  bool const isNegative = at->type == MINUS;
  if (hasSign) at = skipBlanks(at + 1);
  ExprNode literal;
  literal.kind = ExprNode::kNull;
  DBDataType& type = literal.dataType.type;
  if (at->type == DATE) type = kDataDate;
  if (at->type == TIME) type = kDataTime;
  if (at->type == TIMESTAMP) type = kDataTimeStamp;
  if (type != kDataNone) at = skipBlanks(at + 1);
  literal.token = at;
  bool isLiteral = !hasSign && type == kDataNone;
  switch (at->type) {
    case UNSIGNED_CONST:
    case FLOAT_CONST:
      literal.kind = ExprNode::kNumber;
      isLiteral = type == kDataNone;
      break;
    case STRING_CONST:
      literal.kind = type == kDataNone ? ExprNode::kText : ExprNode::kTime;
      isLiteral = !hasSign;
      break;
    case HEX_CONST:
    case BIT_CONST:
      literal.kind = ExprNode::kBinary;
      break;
    case VQL_TRUE:
    case VQL_FALSE:
      literal.kind = at->type == VQL_TRUE ? ExprNode::kTrue : ExprNode::kFalse;
      break;
    case NULL_:
      break;
    default:
      isLiteral = false;
  }
  if (isBroken()) return VQLError(VQLError::kSyntax, *mSyntaxError, kBadSyntax);
  if (!isLiteral) return VQLError(VQLError::kSyntax, at->place, kBadSyntax);
  try {
    Value const read = SqlExpressions::ReadLiteral(literal);
    if (!isNegative) {
      read.Get(value);
      return 0;
    }
    FixPt number = read.GetNumber();
    number.Negate();
    Value(std::move(number)).Get(value);
  } catch (DBError const& error) {
    return error;
  }
  return 0;
}

}  // namespace VQL
