/*
 * Turns the text of a statement into a Query, or the text of a single literal into a value for a
 * parameter. ParseQuery has the text cut into tokens, made a tree and analyzed, and keeps the
 * result in mQuery. GetParamValue stops after the tokens and reads the literal from them itself.
 * Both hand errors back as DBError, running out of memory included.
 */
#include "VQLParserDriver.h"

#include <optional>
#include <tuple>

#include "DBFileUser.h"
#include "vaultine/sql/SqlParser.h"
#include "vaultine/sql/Statement.h"
#include "vaultine/sql/VQLSQLSemanticAnalyzer.h"

// Last, since it makes macros of the grammar's words.
#include "VQLSQLParser.h"

namespace VQL {

// Without parameters from the caller it makes its own, so mParameters is not null.
VQLParserDriver::VQLParserDriver(unistring const& sql, DBFileUser& fileUser,
                                 std::shared_ptr<Parameters> parameters, SQLCursors* cursors)
    : mText(sql),
      mFileUser(fileUser),
      mParameters(parameters ? std::move(parameters) : std::make_shared<Parameters>()),
      mCursors(cursors) {}
VQLParserDriver::~VQLParserDriver() = default;

DBError VQLParserDriver::ParseQuery(bool parseOnly) {
  // Dropped first, so that after a failure no query of an earlier call is left.
  mQuery.reset();
  if (!mFileUser.IsOpen()) return mFileUser.WhyClosed();
  try {
    DBError error = Read(parseOnly);
    // Only an error of meaning is tried again, and only once: the text is the same, but its names
    // may be known by now.
    if (error == VQLError::kMeaning && HasNewSchema()) error = Read(parseOnly);
    // Without its host nobody knows what a name means.
    return error != 0 && !mFileUser.IsOpen() ? mFileUser.WhyClosed() : error;
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
}

// What a guest doesn't find may have come a moment ago.
bool VQLParserDriver::HasNewSchema() const {
  DBHost* const host = mFileUser.GetHost();
  if (host) host->TakeNews();
  return host && mFileUser.FollowSchema();
}

DBError VQLParserDriver::Read(bool parseOnly) {
  // Outlives the parser, which is given back before the analysis starts; the tokens move into the
  // tree with their list.
  SqlTree tree;
  {
    std::unique_ptr<SqlParser> parser = SqlParser::Borrow();
    std::vector<Token> tokens;
    DBError error = parser->ReadTokens(mText, tokens);
    if (error == 0 && !parser->GetError()) {
      TokenList list(std::move(tokens));
      ANTLR3_BASE_TREE_struct* root = nullptr;
      error = parser->MakeTree(list, root);
      if (error == 0 && !parser->GetError()) error = tree.Read(std::move(list), *root);
    }
    if (error != 0) return error;
    if (parser->GetError()) return VQLError(VQLError::kSyntax, *parser->GetError(), kBadSyntax);
    // Reached only without an error; a parser that failed is destroyed with its pointer and not
    // given back.
    SqlParser::GiveBack(std::move(parser));
  }
  if (parseOnly) return 0;
  std::unique_ptr<Statement> statement;
  VQLSQLSemanticAnalyzer analyzer(mFileUser, mParameters, mCursors);
  if (DBError const error = analyzer.Analyze(tree.GetStatement(), statement); error != 0) return error;
  mQuery = std::make_unique<Query>(std::move(statement));
  return 0;
}

DBError VQLParserDriver::GetParamValue(DBData& value) {
  value.Clear(kDataText);
  try {
    return ReadValue(value);
  } catch (DBError const& error) {
    return error;
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
}

DBError VQLParserDriver::ReadValue(DBData& value) const {
  std::unique_ptr<SqlParser> parser = SqlParser::Borrow();
  std::vector<Token> tokens;
  if (DBError const error = parser->ReadTokens(mText, tokens); error != 0) return error;
  std::optional<VQLError::Place> const broken = parser->GetError();
  SqlParser::GiveBack(std::move(parser));
  Token const* at = tokens.data();
  // A broken place counts only when it comes before the token in hand: one at column 9 is ignored
  // when the literal is at column 1 of that line. At the end token it counts wherever it is.
  auto const isBroken = [&] {
    return broken && (at->type == ANTLR3_TOKEN_EOF ||
                      std::tie(broken->line, broken->column) < std::tie(at->place.line, at->place.column));
  };
  if (at->type == ANTLR3_TOKEN_EOF && !isBroken()) return kErrorEndOfFile;
  bool const hasSign = at->type == PLUS || at->type == MINUS;
  bool const isNegative = at->type == MINUS;
  if (hasSign) ++at;
  ExprNode literal;
  literal.kind = ExprNode::kNull;
  // A reference into the literal, so the word DATE, TIME or TIMESTAMP sets the type of the node
  // itself.
  DBDataType& type = literal.dataType.type;
  if (at->type == DATE) type = kDataDate;
  if (at->type == TIME) type = kDataTime;
  if (at->type == TIMESTAMP) type = kDataTimeStamp;
  if (type != kDataNone) ++at;
  literal.token = at;
  // This stands for TRUE, FALSE, NULL and hex or bit constants, which take neither a sign nor a
  // type word. Below, a number is allowed a sign, and a string a type word.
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
  if (isBroken()) return VQLError(VQLError::kSyntax, *broken, kBadSyntax);
  if (!isLiteral) return VQLError(VQLError::kSyntax, at->place, kBadSyntax);
  Value const read = SqlExpressions::ReadLiteral(literal);
  if (!isNegative) {
    read.Get(value);
    return 0;
  }
  // Only a number gets here with a minus, so GetNumber fits: for -5 the token 5 is read and its
  // value negated.
  FixPt number = read.GetNumber();
  number.Negate();
  Value(std::move(number)).Get(value);
  return 0;
}

}  // namespace VQL
