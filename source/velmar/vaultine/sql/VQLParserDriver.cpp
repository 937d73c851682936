#include "VQLParserDriver.h"

#include "DBFileUser.h"
#include "vaultine/sql/Statement.h"
#include "vaultine/sql/VQLSQLSemanticAnalyzer.h"

namespace VQL {

VQLParserDriver::VQLParserDriver(unistring const& sql, DBFileUser& fileUser,
                                 std::shared_ptr<Parameters> parameters, SQLCursors* cursors)
    : mText(sql),
      mFileUser(fileUser),
      mParameters(parameters ? std::move(parameters) : std::make_shared<Parameters>()),
      mCursors(cursors) {}
VQLParserDriver::~VQLParserDriver() = default;

DBError VQLParserDriver::ParseQuery(bool parseOnly) {
  mQuery.reset();
  if (!mFileUser.IsOpen()) return kErrorFileClosed;
  try {
    return Read(parseOnly);
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
}

DBError VQLParserDriver::Read(bool parseOnly) {
  SqlTree tree;
  if (DBError const error = tree.Parse(mText); error != 0 || parseOnly) return error;
  std::unique_ptr<Statement> statement;
  VQLSQLSemanticAnalyzer analyzer(mFileUser, mParameters, mCursors);
  if (DBError const error = analyzer.Analyze(tree.GetStatement(), statement); error != 0) return error;
  mQuery = std::make_unique<Query>(std::move(statement));
  return 0;
}

DBError VQLParserDriver::GetParamValue(DBData& value) {
  value.Clear(kDataText);
  std::vector<Token> tokens;
  if (DBError const error = ReadTokens(mText, tokens); error != 0) return error;
  Token const* at = tokens.data();
  if (at->symbol == kEndOfText) return kErrorEndOfFile;
  bool const hasSign = at->symbol == kPlus || at->symbol == kMinus;
  bool const isNegative = at->symbol == kMinus;
  at += hasSign;
  ExprNode literal;
  literal.kind = ExprNode::kNull;
  literal.token = at;
  DBDataType& type = literal.dataType.type;
  if (at->symbol == kWordDate) type = kDataDate;
  if (at->symbol == kWordTime) type = kDataTime;
  if (at->symbol == kWordTimestamp) type = kDataTimeStamp;
  if (type != kDataNone) literal.token = ++at;
  bool isLiteral = !hasSign && type == kDataNone;
  switch (at->symbol) {
    case kUnsigned:
    case kFloat:
      literal.kind = ExprNode::kNumber;
      isLiteral = type == kDataNone;
      break;
    case kString:
      literal.kind = type == kDataNone ? ExprNode::kText : ExprNode::kTime;
      isLiteral = !hasSign;
      break;
    case kHex:
    case kBits:
      literal.kind = ExprNode::kBinary;
      break;
    case kWordTrue:
    case kWordFalse:
      literal.kind = at->symbol == kWordTrue ? ExprNode::kTrue : ExprNode::kFalse;
      break;
    case kWordNull:
      break;
    default:
      isLiteral = false;
  }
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
