/*
 * Turns parsed SQL expression nodes into expressions that can be solved, which it adds to
 * mStatement; so mStatement has to be set before anything beyond a bare literal is made. Make
 * chooses a method by the kind of node, and that method calls Make again for its operands, then
 * checks their types. Names are looked up from mScope outwards through its outer scopes, and a
 * reference that leaves a query marks the queries it passes as dependent on that table. The list
 * in mAggregates collects aggregates on the way, and is null where none are allowed.
 */
#include "vaultine/sql/SqlExpressions.h"

#include <algorithm>
#include <cctype>

#include "DBFileUser.h"
#include "support/Digits.h"
#include "support/Thread.h"
#include "vaultine/sql/Functions.h"

namespace VQL {

namespace {

// Numbers start at 0, so 0 to 65535 are accepted and the next one is refused.
constexpr std::size_t kMostParameters = 65536;

std::vector<DBDataType> GetTypes(std::vector<Expression*> const& operands) {
  std::vector<DBDataType> types;
  for (Expression const* const operand : operands) types.push_back(operand->GetType());
  return types;
}

unistring GetFunctionName(Token const& token) {
  unistring name = Unquote(token.text);
  name.Uppercase();
  return name;
}

// A pattern without wildcards asks for equality, and then stands for this text.
bool ReadPlainPattern(std::u16string_view pattern, unistring& text) {
  // On false the text may already hold the part before the wildcard, so callers use it only after
  // true.
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] == u'%' || pattern[i] == u'_') return false;
    // A backslash takes the next character literally: 50\% gives the plain text 50%. One at the
    // very end has nothing to protect and is dropped.
    if (pattern[i] == u'\\' && ++i == pattern.size()) break;
    text += pattern[i];
  }
  return true;
}

// Sees only a null that is written as a constant. A parameter or a computed value that turns out
// null counts as not null here.
bool IsNull(Expression const& expression) {
  auto const* const constant = dynamic_cast<Constant const*>(&expression);
  return constant && constant->IsNull();
}

}  // namespace

void SqlExpressions::Fail(Token const& at, int message, std::initializer_list<unistring> parameters) {
  throw DBError(VQLError(VQLError::kMeaning, at.place, message, parameters));
}
void SqlExpressions::FailToRead(Token const& at, int message, std::initializer_list<unistring> parameters) {
  throw DBError(VQLError(VQLError::kSyntax, at.place, message, parameters));
}

DBDataType SqlExpressions::GetResultType(Expression const& expression) {
  DBDataType const type = expression.GetType();
  return type == kDataBoolean ? kDataNumber : type;
}

// --- Names -------------------------------------------------------------------------------------------------

TableInfo* SqlExpressions::FindTable(unistring const& name, SqlScope*& scope) const {
  // When no query has the table, the loop leaves the scope null, so callers must test the result
  // before they use the scope.
  for (scope = mScope; scope; scope = scope->outer) {
    TableInfo* found = nullptr;
    for (std::unique_ptr<TableInfo> const& table : scope->query.GetTables()) {
      if (!table->GetName().CaseInsensitiveEqual(name)) continue;
      bool const isLabel =
          std::find(scope->labelled.begin(), scope->labelled.end(), table.get()) != scope->labelled.end();
      // A labelled table wins at once. One without a label is only remembered until the rest of
      // this query's tables were seen, so of two tables named A in one query the labelled one is
      // meant.
      if (isLabel) return table.get();
      found = table.get();
    }
    // A match in an inner query hides tables of the same name further out.
    if (found) return found;
  }
  return nullptr;
}

// All queries between the column and its own one give other rows for each of its values.
FieldRef& SqlExpressions::Refer(TableInfo& table, TableInfo::Column& column, SqlScope& scope) {
  FieldRef& reference = Add<FieldRef>(table, column, scope.query);
  // The scope must be mScope or one of those around it, because the loop has no other end. For a
  // column of the innermost query it does nothing.
  for (SqlScope* inner = mScope; inner != &scope; inner = inner->outer) inner->query.AddOuterTable(table);
  if (mScope != &scope) table.Expect(column);  // with each of its rows
  // Kept so that the grouping query can later compare what its inner queries read with its group
  // columns.
  if (mScope != &scope && scope.gathersReferences) scope.references.push_back(&reference);
  bool const isLabelled =
      std::find(scope.labelled.begin(), scope.labelled.end(), &table) != scope.labelled.end();
  // The flag is only ever raised in this class, and a table under a label does not raise it.
  if (!table.IsSystemTable() && table.GetKey() == mTarget && !isLabelled) mReadsTarget = true;
  return reference;
}

// A name with a repetition is one of the table: the result has no other repetitions.
Expression* SqlExpressions::FindResult(ExprNode const& node) {
  if (node.table || node.subscript) return nullptr;
  unistring const name = Unquote(node.token->text);
  std::vector<RowQuery::Column> const& columns = mScope->query.GetColumns();
  auto const isMeant = [&](RowQuery::Column const& column) { return column.name.CaseInsensitiveEqual(name); };
  auto const found = std::find_if(columns.begin(), columns.end(), isMeant);
  if (found == columns.end()) return nullptr;
  if (std::find_if(found + 1, columns.end(), isMeant) != columns.end())
    Fail(*node.token, kAmbiguousColumn, {name});
  // Columns and outputs share their positions, since shown outputs are added before those that
  // only serve sorting: the third column is GetOutputs()[2].
  Expression* const result = mScope->query.GetOutputs()[static_cast<std::size_t>(found - columns.begin())];
  // The result's own expression is reused and not copied, so one that contains an aggregate is
  // refused here.
  result->ForEach([&](Expression& part) {
    if (dynamic_cast<Aggregate*>(&part)) Fail(*node.token, kCompositeAggregate);
  });
  return result;
}

FieldRef& SqlExpressions::MakeColumn(ExprNode const& node) {
  unistring const name = Unquote(node.token->text);
  TableInfo* table = nullptr;
  TableInfo::Column* column = nullptr;
  SqlScope* scope = mScope;
  if (node.table) {
    unistring const tableName = Unquote(node.table->text);
    table = FindTable(tableName, scope);
    if (!table) Fail(*node.table, kUnknownQualifier, {tableName});
    column = table->FindColumn(name);
    if (!column) Fail(*node.table, kNoSuchColumn, {tableName, name});
  }
  // Skipped for a qualified name, whose column is known by now. Otherwise the tables of one query
  // are searched to the end, so that a name found in two of them is ambiguous; only when none has
  // it does the search go outwards. An inner column thus hides an outer one without an error.
  while (!column && scope) {
    for (std::unique_ptr<TableInfo> const& candidate : scope->query.GetTables()) {
      TableInfo::Column* const found = candidate->FindColumn(name);
      if (found && column) Fail(*node.token, kAmbiguousColumn, {name});
      if (!found) continue;
      table = candidate.get();
      column = found;
    }
    if (!column) scope = scope->outer;
  }
  // Also covers the case that the scopes ran out, so table, column and scope can be dereferenced
  // below.
  if (!column) Fail(*node.token, kUnknownColumn, {name});
  FieldRef& reference = Refer(*table, *column, *scope);
  if (!node.subscript) return reference;
  Expression& subscript = Make(*node.subscript, false);
  // A fixed repetition is stored as a number, while 0 means that the subscript has to be solved
  // for the row.
  if (std::int16_t const repetition = GetRepetition(subscript, *node.subscript->token); repetition != 0) {
    reference.SetRepetition(repetition);
  } else {
    reference.SetSubscript(&subscript);
  }
  return reference;
}

std::int16_t SqlExpressions::GetRepetition(Expression& subscript, Token const& at) {
  constexpr std::int64_t kMostRepetitions = 32000;
  auto const* const constant = dynamic_cast<Constant*>(&subscript);
  bool const isNumber = GetResultType(subscript) == kDataNumber;
  // For a number that is not constant, such as x[n] with a numeric column n, the repetition is
  // known only while running.
  if (isNumber && !constant) return 0;
  // A subscript that is no number becomes 0 and fails the range check with the same message: x[2]
  // gives 2, but x[0], x[32001] and x['a'] are errors. The upper bound also keeps the cast to 16
  // bits from losing anything.
  std::int64_t const repetition = isNumber ? constant->GetValue().GetNumber().AsLongLong() : 0;
  if (repetition < 1 || repetition > kMostRepetitions) Fail(at, kBadRepetition, {u"32000"});
  return static_cast<std::int16_t>(repetition);
}

FieldRef& SqlExpressions::MakeRowId(ExprNode const& node) {
  TableInfo* table = nullptr;
  SqlScope* scope = mScope;
  if (node.table) {
    unistring const name = Unquote(node.table->text);
    table = FindTable(name, scope);
    if (!table) Fail(*node.table, kUnknownQualifier, {name});
  } else {
    // Without a qualifier only the innermost query is considered, and it must have exactly one
    // table. Outside of a query there is no scope at all.
    if (!scope || scope->query.GetTables().size() != 1) Fail(*node.token, kUnqualifiedRowId);
    table = scope->query.GetTables()[0].get();
  }
  return Refer(*table, table->GetRowId(), *scope);
}

// --- Values ------------------------------------------------------------------------------------------------

bool SqlExpressions::IsConstant(ExprNode const& node) noexcept {
  // Signs may be nested, so - -5 is still a constant.
  if (node.kind == ExprNode::kOperation)
    return (node.type == kNegate || node.type == kPositive) && IsConstant(*node.operands[0]);
  // Depends on the order of the node kinds: those from kNumber to kDefault must remain the
  // literals.
  return node.kind >= ExprNode::kNumber && node.kind <= ExprNode::kDefault;
}

Value SqlExpressions::ReadLiteral(ExprNode const& node) {
  Token const& token = *node.token;
  switch (node.kind) {
    case ExprNode::kNumber: {
      FixPt number(token.text, GetSqlLocale());
      if (number.LastParsingResults() != FixPt::kNumber) FailToRead(token, kBadSyntax);
      return Value(std::move(number));
    }
    case ExprNode::kText:
      return Value(Unquote(token.text));
    case ExprNode::kTime: {
      unistring const text = Unquote(token.text);
      DateTime const time(text, GetSqlLocale());
      DBDataType const type = node.dataType.type;
      DateTime::TimeStyle const style = time.GetTimeStyle();
      // Without its year a date would be another one next year.
      bool const isDated = type == kDataTime ? !time.HasDate() : time.GetDateState() == DateTime::kComplete;
      // A date must have no time with it, a time must have one, and a timestamp needs at least
      // hours and minutes.
      bool const isTimed = type == kDataDate   ? style == DateTime::kNoTime
                           : type == kDataTime ? style != DateTime::kNoTime
                                               : style >= DateTime::kHoursMinutes;
      Value value;
      // The value stays null unless all three tests pass, so the one check below reports an
      // unreadable text as well as a wrong mix of date and time.
      if (isDated && isTimed && time.LastParsingResults() != DateTime::kUnreadable) value.SetTime(time, type);
      if (value.IsNull()) FailToRead(token, kBadTimeLiteral, {text});
      return value;
    }
    case ExprNode::kBinary: {
      // X'0A1B' and B'00001111'
      std::u16string_view const digits = token.text.substr(2, token.text.size() - 3);
      bool const isHex = token.text[0] == u'x' || token.text[0] == u'X';
      // Two hexadecimal digits of four bits, or eight binary ones, fill a byte.
      std::size_t const perByte = isHex ? 2 : 8;
      // Incomplete bytes are refused and not padded: X'0A1' has three digits and fails.
      if (digits.empty() || digits.size() % perByte != 0) Fail(token, kBadBinary, {unistring(token.text)});
      std::string bytes(digits.size() / perByte, '\0');
      for (std::size_t i = 0; i < digits.size(); ++i) {
        int const digit = Unicode::DecodeHexNybble(digits[i]);
        char& byte = bytes[i / perByte];
        // Each digit moves the earlier ones of its byte up: for X'1B' the byte is 1 first, then 1
        // * 16 + 11 = 27.
        byte = static_cast<char>(static_cast<unsigned char>(byte) << (isHex ? 4 : 1) | digit);
      }
      DBBinaryData container;
      if (Error const error =
              container.Add(QuadChar::kType_VQLConst, static_cast<std::uint32_t>(bytes.size()), bytes.data());
          error != 0)
        throw DBError(error);
      Value value;
      value.SetContainer(container);
      return value;
    }
    case ExprNode::kTrue:
    case ExprNode::kFalse:
      return Value::FromBool(node.kind == ExprNode::kTrue);
    // A literal of another kind becomes a null value. That includes DEFAULT, which MakeConstant
    // marks separately.
    default:
      return {};
  }
}

Constant& SqlExpressions::MakeConstant(ExprNode const& node) {
  // The cast holds only for nodes that IsConstant accepts: MakeSign then finds a Constant as its
  // operand and returns it or a negated new one.
  if (node.kind == ExprNode::kOperation) return static_cast<Constant&>(MakeSign(node));
  return Add<Constant>(ReadLiteral(node), node.kind == ExprNode::kDefault);
}

Expression& SqlExpressions::MakeParameter(ExprNode const& node) {
  bool const isNamed = node.kind == ExprNode::kNamedParameter;
  // One set of parameters is addressed either by name or by position. Whichever way comes first
  // decides, and the other then fails.
  if (isNamed ? !mNumbers.empty() : mHasNamedParameters) Fail(*node.token, kMixedParameters);
  unsigned number = 0;
  if (isNamed) {
    mHasNamedParameters = true;
    unistring const name = Unquote(node.token->text);
    // A name without a value yet is entered with an empty one, so that it has a number for the
    // second lookup. A value that was set before is left alone.
    if (!mParameters->LookupParamNo(name, number)) mParameters->SetParameter(name, DBData());
    mParameters->LookupParamNo(name, number);
  } else {
    // The first unnamed parameter gets 0, the next 1, in the order in which they are made. The
    // token is the key, so making the same node twice yields the same number.
    number = mNumbers.try_emplace(node.token, static_cast<unsigned>(mNumbers.size())).first->second;
    if (number >= kMostParameters) throw DBError(kErrorTooManyParameters);
  }
  return Add<Param>(*mParameters, number, isNamed);
}

Expression& SqlExpressions::Make(ExprNode const& node, std::vector<Aggregate*>* aggregates) {
  // The surrounding list is put back afterwards, so aggregates go to the innermost call that gave
  // a list. Mind the overloads: Make(node, nullptr) takes the list away, while Make(node, false)
  // keeps the current one.
  std::vector<Aggregate*>* const former = std::exchange(mAggregates, aggregates);
  Expression& expression = Make(node, false);
  mAggregates = former;
  return expression;
}

Expression& SqlExpressions::Make(ExprNode const& node, bool isNegated) {
  // The recursion is as deep as the written expression is nested, so a long enough statement could
  // otherwise exhaust the stack.
  if (Thread::OutOfStack()) throw DBError(kErrorTooDeep);
  switch (node.kind) {
    case ExprNode::kOperation:
      return MakeOperation(node, isNegated);
    case ExprNode::kCall:
      return MakeFunction(node, Expr::FindFunction(Unquote(node.token->text)));
    case ExprNode::kColumn:
      if (mScope && mScope->isOrdering && mAggregates) {  // what is added up is of the table's rows
        if (Expression* const result = FindResult(node)) return *result;
      }
      return MakeColumn(node);
    case ExprNode::kRowId:
      return MakeRowId(node);
    case ExprNode::kNamedParameter:
    case ExprNode::kDynamicParameter:
      return MakeParameter(node);
    case ExprNode::kSubquery:
      return MakeSubquery(node);
    case ExprNode::kSimpleCase:
    case ExprNode::kSearchedCase:
      return MakeCase(node);
    case ExprNode::kCoalesce:
      return MakeCoalesce(node);
    case ExprNode::kNullIf:
      return MakeNullIf(node);
    case ExprNode::kCast: {
      Expression& value = Make(*node.operands[0], false);
      // A cast is made as the function that converts to the type. Types without a case here cannot
      // be cast to.
      switch (node.dataType.type) {
        case kDataText:
          return Add<Expr>(kStrVal, std::vector{&value});
        case kDataNumber:
          return Add<Expr>(kNumVal, std::vector{&value});
        case kDataDate:
          return Add<Expr>(kDateVal, std::vector{&value});
        case kDataTime:
          return Add<Expr>(kTimeVal, std::vector{&value});
        case kDataTimeStamp:
          return Add<Expr>(kTimestampVal, std::vector{&value});
        default:
          Fail(*node.token, kBadCast);
      }
    }
    default:
      return MakeConstant(node);
  }
}

// --- Operators and functions -------------------------------------------------------------------------------

Expression& SqlExpressions::Negate(Expression& condition, bool isNegated) {
  return isNegated ? Add<Expr>(kNot, std::vector{&condition}) : condition;
}

Expression& SqlExpressions::MakeOperation(ExprNode const& node, bool isNegated) {
  ExprType const type = node.type;
  // NOT adds no expression itself but flips the flag for what is below: NOT NOT a = b is made just
  // like a = b.
  if (type == kNot) return Make(*node.operands[0], !isNegated);
  if (type == kExists || type == kUnique)
    return Negate(Add<SubQueryExpr>(MakeInnerQuery(*node.query), type), isNegated);
  if (IsAggregate(type)) return MakeAggregate(node);
  if (type == kNegate || type == kPositive) return MakeSign(node);
  // Has to come before the test for operators, because the type of a quantified node is its
  // comparison, and x = ANY (...) would be taken for a plain one.
  if (node.modifier == kAny || node.modifier == kAll) return MakeQuantified(node, isNegated);
  if (type == kCurrentUser && node.operands.empty()) return Add<CurrentUser>(mFileUser);
  // These ranges depend on the order of the ExprType values. What lies outside of them is treated
  // as a function.
  bool const isOperator = (type >= kEqual && type <= kConcat) || (type >= kAdd && type <= kPower);
  return isOperator ? MakeOperator(node, isNegated) : MakeFunction(node, type);
}

void SqlExpressions::InferTypes(std::vector<DBDataType>& types, Token const& at) {
  // Types are taken from this copy, so that one which was just inferred is not passed on as if it
  // had been given.
  std::vector<DBDataType> const given = types;
  for (std::size_t i = 0; i < types.size(); ++i) {
    if (given[i] != kUndetermined) continue;
    // The nearest known type wins, and the left one at equal distance: number, unknown, text
    // becomes number, number, text. When nothing is known, as in ? = ?, the statement is refused.
    for (std::size_t distance = 1; distance < types.size() && types[i] == kUndetermined; ++distance) {
      if (distance <= i) types[i] = given[i - distance];
      if (types[i] == kUndetermined && i + distance < types.size()) types[i] = given[i + distance];
    }
    if (types[i] == kUndetermined) Fail(at, kUnknownType);
  }
}

Expression& SqlExpressions::MakeOperator(ExprNode const& node, bool isNegated) {
  ExprType type = node.type;
  bool const isLogical = type == kAnd || type == kOr;
  // InvertOperation changes the type in place when it has an opposite, so < becomes >=. Otherwise
  // the type stays, and a NOT is put around the result at the end.
  bool isStillNegated = isNegated && !Expr::InvertOperation(type);
  std::vector<Expression*> operands;
  for (ExprNode const* const operand : node.operands)
    operands.push_back(&Make(*operand, isLogical && isNegated));
  // Conditions joined by AND or OR, and operators with a single operand, need no common type. The
  // code below relies on a second operand.
  if (isLogical || operands.size() == 1) return Negate(Add<Expr>(type, std::move(operands)), isStillNegated);

  std::vector<DBDataType> types = GetTypes(operands);
  InferTypes(types, *node.token);
  bool const areTexts = types[0] == kDataText && types[1] == kDataText;
  if (areTexts) {
    if (type == kAdd) type = kConcat;
    // Plus and minus between texts join them, the latter by kConcatTrim.
    if (type == kSubtract) type = kConcatTrim;
  } else if (IsDateTimeType(types[0]) && types[1] == kDataNumber) {
    // Only a date or time on the left with a number on the right is changed; the reverse order
    // keeps its operator.
    if (type == kAdd) type = kDateAdd;
    if (type == kSubtract) type = kDateSubtract;
  }
  auto const* const pattern = dynamic_cast<Constant*>(operands[1]);
  if (type == kLike && pattern && pattern->GetType() == kDataText) {
    unistring text;
    // A LIKE 'abc' is made as a = 'abc'.
    if (ReadPlainPattern(pattern->IsNull() ? std::u16string_view() : pattern->GetValue().GetText(), text)) {
      operands[1] = &Add<Constant>(Value(text));
      // The negation goes into the comparison, so NOT LIKE 'abc' becomes <> 'abc'. The flag is
      // cleared, or the result would be negated twice.
      type = isStillNegated ? kNotEqual : kEqual;
      isStillNegated = false;
    }
  }
  Expr& made = Add<Expr>(type, std::move(operands));
  // Two combinations pass without asking FindInvalidOperand: text joined with a value of whatever
  // type, and two operands that are both dates or times. The inferred types are checked, so a
  // parameter counts as what stands beside it.
  bool const isAccepted = (type == kConcat && types[0] == kDataText) ||
                          (types.size() == 2 && IsDateTimeType(types[0]) && IsDateTimeType(types[1]));
  if (!isAccepted && made.FindInvalidOperand(types) >= 0) Fail(*node.token, kIncompatible);
  return Negate(made, isStillNegated);
}

Expression& SqlExpressions::MakeSign(ExprNode const& node) {
  Expression& value = Make(*node.operands[0], false);
  DBDataType const type = GetResultType(value);
  // An undetermined type is let through, since it may still turn out to be a number.
  if (type != kDataNumber && type != kUndetermined) Fail(*node.token, kIncompatible);
  if (node.type == kPositive) return value;
  auto const* const constant = dynamic_cast<Constant*>(&value);
  if (!constant) return Add<Expr>(kNegate, std::vector{&value});
  // The sign is worked into a constant at once, so -5 is one Constant. MakeConstant's cast and the
  // range check in GetRepetition need that.
  FixPt number = constant->GetValue().GetNumber();
  number.Negate();
  return Add<Constant>(Value(std::move(number)));
}

Expression& SqlExpressions::MakeFunction(ExprNode const& node, ExprType type) {
  if (type == kNoExprType) Fail(*node.token, kUnknownFunction, {unistring(node.token->text)});
  std::vector<Expression*> operands(node.operands.size());
  // The text that is trimmed comes first, also where parameters are counted.
  bool const isTrim = type >= kTrimLeading && type <= kTrimBoth;
  for (std::size_t i = 0; i < operands.size(); ++i) {
    // With two operands, those of a trim are made in the order 1, 0, so unnamed parameters in the
    // last operand get the lower numbers. They still end up in their own places.
    std::size_t const place = isTrim ? operands.size() - 1 - i : i;
    operands[place] = &Make(*node.operands[place], false);
  }
  // The types must be read before the operands are moved into the function.
  std::vector<DBDataType> const types = GetTypes(operands);
  Expr& function = Add<Expr>(type, std::move(operands));
  if (!function.IsValid()) Fail(*node.token, kArgumentCount, {GetFunctionName(*node.token)});
  int const invalid = function.FindInvalidOperand(types);
  // The function was built first to check its arguments and to tell the type; then an expression
  // that gets the statement's environment takes its place.
  if (invalid < 0 && type >= kCurrentTime && type <= kCurrentDate)
    return Add<CurrentMoment>(mStatement->GetEnv(), function.GetType());
  if (invalid < 0) return function;
  unistring const name = GetFunctionName(*node.token);
  if (isTrim || name == u"EXTRACT") Fail(*node.token, kIncompatible);
  // The index counts from 0, the message from 1.
  Fail(*node.token, kArgumentType, {ToDigits(invalid + 1), name});
}

Expression& SqlExpressions::MakeAggregate(ExprNode const& node) {
  // No list means that this place allows no aggregate.
  if (!mAggregates) Fail(*node.token, kCompositeAggregate);
  Expression* operand = nullptr;
  if (!node.operands.empty()) {
    // The null list makes an aggregate within this operand fail, so SUM(SUM(x)) is refused by the
    // inner call.
    operand = &Make(*node.operands[0], nullptr);  // of a row: no aggregate has another one in it
    DBDataType const type = operand->GetType();
    // Only totals and averages need numbers; other aggregates take an operand of whatever type.
    bool const isTotal = node.type == kAggSum || node.type == kAggAvg;
    if (isTotal && !IsNumberType(type) && type != kUndetermined)
      Fail(*node.token, kArgumentType, {u"1", GetFunctionName(*node.token)});
  }
  Aggregate& aggregate = Add<Aggregate>(node.type, operand, node.modifier == kDistinct);
  mAggregates->push_back(&aggregate);
  return aggregate;
}

// A query that reads the rows of its surroundings counts there like a table.
RowQuery& SqlExpressions::MakeInnerQuery(QueryNode const& node) {
  // The query has to be made first: whether it is correlated shows only after its names were
  // looked up. MakeQuery must leave mScope as it found it, for the count below belongs to the
  // surrounding query.
  RowQuery& query = MakeQuery(node);
  if (mScope && query.IsCorrelated()) {
    ++mScope->correlatedQueries;
    // With 30 tables one correlated query still fits, as the limit is 31; a second one fails.
    if (mScope->IsFull()) Fail(*node.token, kManyTables);
  }
  return query;
}

Expression& SqlExpressions::MakeSubquery(ExprNode const& node) {
  RowQuery& query = MakeInnerQuery(*node.query);
  if (query.GetColumns().size() != 1) Fail(*node.token, kOneColumnOnly);
  return Add<SubQueryExpr>(query);
}

Expression& SqlExpressions::MakeQuantified(ExprNode const& node, bool isNegated) {
  Expression& value = Make(*node.operands[0], false);
  DBDataType const type = GetResultType(value);
  ExprType comparison = node.type;
  // A negated comparison swaps the quantifier and the operator together: NOT (x = ANY (...))
  // becomes x <> ALL (...).
  bool const isAll = (node.modifier == kAll) != isNegated;
  if (isNegated) Expr::InvertOperation(comparison);
  std::vector<Expression*> others;
  RowQuery* query = nullptr;
  if (node.query) {
    query = &MakeInnerQuery(*node.query);
    if (query->GetColumns().size() != 1) Fail(*node.query->token, kOneColumnOnly);
    if (!Expr::IsComparable(type, query->GetColumns()[0].type)) Fail(*node.token, kNotComparable);
  }
  // Operand 0 is the value on the left, so the list starts at 1.
  for (std::size_t i = 1; i < node.operands.size(); ++i) {
    others.push_back(&Make(*node.operands[i], false));
    if (!Expr::IsComparable(type, others.back()->GetType())) Fail(*node.token, kNotComparable);
  }
  auto& made = Add<Quantified>(comparison, isAll ? kAll : kAny, value, std::move(others), query);
  // It runs for each row around it, and finds by an index what it would otherwise gather each time.
  auto* const select = query && query->IsCorrelated() ? dynamic_cast<SelectQuery*>(query) : nullptr;
  // Done only when the query's result is a plain column, as only that can be looked up in an
  // index.
  if (select && dynamic_cast<FieldRef*>(select->GetOutputs()[0])) {
    Solved& solved = Add<Solved>(type);
    made.SetSolved(solved);
    // The solved value stands for the left side here, so that the condition can be tested within
    // the query.
    Expression& holds = Add<Expr>(comparison, std::vector<Expression*>{&solved, select->GetOutputs()[0]});
    // One row settles the answer: for ANY a row where the comparison holds, for ALL one where it
    // does not. For x > ALL (...) the condition is therefore the negation of x > column.
    select->SetDecisive(Negate(holds, isAll));
  }
  return made;
}

// --- Cases -------------------------------------------------------------------------------------------------

void SqlExpressions::CheckCaseResult(Expression const* former, Expression const& result, Token const& at) {
  // The first result has nothing to be compared with, and a written NULL goes with each type.
  if (!former || IsNull(*former) || IsNull(result)) return;
  if (!Expr::IsComparable(former->GetType(), result.GetType())) Fail(at, kIncompatible);
}

Expression& SqlExpressions::MakeCase(ExprNode const& node) {
  Case& made = Add<Case>();
  bool const isSimple = node.kind == ExprNode::kSimpleCase;
  Expression* const operand = isSimple ? &Make(*node.operands[0], false) : nullptr;
  if (operand) made.SetOperand(*operand);
  Expression const* former = nullptr;
  bool isAllNull = true;
  auto const check = [&](Expression const& result, Token const& at) {
    CheckCaseResult(former, result, at);
    isAllNull = isAllNull && IsNull(result);
    former = &result;
  };
  std::size_t const last = node.operands.size() - 1;
  // The operands are the compared value of a simple case, then pairs of condition and result, and
  // last the ELSE, which must be there. A simple case with two pairs has the value at 0, pairs at
  // 1 and 3, and the ELSE at 5.
  for (std::size_t i = isSimple; i < last; i += 2) {
    Token const& at = *node.operands[i]->token;
    Expression& condition = Make(*node.operands[i], false);
    if (operand) {
      std::vector const types = {operand->GetType(), condition.GetType()};
      // This comparison is temporary and serves only to check the types; Case gets the operand and
      // the condition separately.
      if (Expr(kEqual, {operand, &condition}).FindInvalidOperand(types) >= 0) Fail(at, kIncompatible);
    }
    Expression& result = Make(*node.operands[i + 1], false);
    made.Add(condition, result);
    check(result, *node.operands[i + 1]->token);
  }
  Expression& result = Make(*node.operands[last], false);
  made.SetElse(result);
  check(result, *node.operands[last]->token);
  // With nothing but NULL as results there would be no type for the whole.
  if (isAllNull) Fail(*node.operands[last]->token, kAllNull);
  return made;
}

Expression& SqlExpressions::MakeCoalesce(ExprNode const& node) {
  if (node.operands.size() < 2) Fail(*node.token, kArgumentCount, {GetFunctionName(*node.token)});
  std::vector<Expression*> values;
  bool isAllNull = true;
  for (ExprNode const* const operand : node.operands) {
    Expression& value = Make(*operand, false);
    // The value is compared with the one directly before it.
    CheckCaseResult(values.empty() ? nullptr : values.back(), value, *node.token);
    isAllNull = isAllNull && IsNull(value);
    values.push_back(&value);
  }
  if (isAllNull) Fail(*node.token, kAllNull);
  return Add<Alternative>(Alternative::kFirstValue, std::move(values));
}

Expression& SqlExpressions::MakeNullIf(ExprNode const& node) {
  // A changed copy of the node goes through MakeOperator, so both operands get the same type
  // inference and checks as in a = b. The cast is valid because an equality that is not negated
  // comes back as the Expr itself.
  ExprNode comparison = node;
  comparison.kind = ExprNode::kOperation;
  comparison.type = kEqual;
  auto const& condition = static_cast<Expr&>(MakeOperator(comparison, false));
  return Add<Alternative>(Alternative::kUnlessEqual, condition.GetArgs());
}

}  // namespace VQL
