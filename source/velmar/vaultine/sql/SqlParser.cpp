#include <algorithm>

#include "support/FixPt.h"
#include "support/Thread.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/SqlTree.h"
#include "vaultine/sql/Value.h"

namespace VQL {

// One function for each rule of the grammar, each beginning at its first token. No rule needs to be tried
// before it is taken: a parenthesis may hold a value or a condition, and what is behind it says whether that
// suits. An error ends the statement, and is thrown; one within a predicate is reported where that begins.

namespace {

ExprType ToComparison(Symbol symbol) noexcept {
  switch (symbol) {
    case kEqualSign:
      return kEqual;
    case kNotEqualSign:
      return kNotEqual;
    case kLessSign:
      return kLess;
    case kLessEqualSign:
      return kLessEqual;
    case kGreaterSign:
      return kGreater;
    case kGreaterEqualSign:
      return kGreaterEqual;
    default:
      return kNoExprType;
  }
}

// Functions that are words of the language, and not names.
ExprType ToFunction(Symbol symbol) noexcept {
  struct Row {
    Symbol symbol;
    ExprType type;
  };
  static constexpr Row kRows[] = {
      {kWordChr, kChr},
      {kWordCurdate, kCurrentDate},
      {kWordCurrentDate, kCurrentDate},
      {kWordCurrentTime, kCurrentTime},
      {kWordCurrentTimestamp, kCurrentTimestamp},
      {kWordCurrentUser, kCurrentUser},
      {kWordCurtime, kCurrentTime},
      {kWordCurtimestamp, kCurrentTimestamp},
      {kWordDateval, kDateVal},
      {kWordDay, kDay},
      {kWordDayname, kDayName},
      {kWordDayofweek, kDayOfWeek},
      {kWordHour, kHour},
      {kWordInt, kInt},
      {kWordLeft, kLeft},
      {kWordLength, kLength},
      {kWordLower, kLower},
      {kWordLtrim, kLTrim},
      {kWordMinute, kMinute},
      {kWordMonth, kMonth},
      {kWordMonthname, kMonthName},
      {kWordNumval, kNumVal},
      {kWordRight, kRight},
      {kWordRound, kRound},
      {kWordRtrim, kRTrim},
      {kWordSecond, kSecond},
      {kWordSpace, kSpace},
      {kWordStrval, kStrVal},
      {kWordSubstring, kSubstring},
      {kWordTimestampval, kTimestampVal},
      {kWordTimeval, kTimeVal},
      {kWordToday, kCurrentDate},
      {kWordUpper, kUpper},
      {kWordUser, kCurrentUser},
      {kWordUsername, kCurrentUser},
      {kWordYear, kYear},
  };
  auto const* const found = std::find_if(std::begin(kRows), std::end(kRows),
                                         [symbol](Row const& row) { return row.symbol == symbol; });
  return found == std::end(kRows) ? kNoExprType : found->type;
}

// A value, or a condition that stands in parentheses and may turn out to be no value.
bool IsCondition(ExprNode const& node) noexcept {
  if (node.kind != ExprNode::kOperation || IsAggregate(node.type)) return false;
  return (node.type >= kEqual && node.type <= kNot) || node.modifier == kAny || node.modifier == kAll;
}

}  // namespace

class SqlParser {
public:
  explicit SqlParser(SqlTree& tree) noexcept : mTree(tree), mAt(tree.mTokens.data()) {}

  void ParseStatement() {
    StatementNode& statement = mTree.mStatement;
    switch (mAt->symbol) {
      case kOpen:
      case kWordSelect:
      case kWordTable:
        ParseQueryStatement(statement);
        break;
      case kWordUpdate:
        ParseUpdate(statement);
        break;
      case kWordDelete:
        ParseDelete(statement);
        break;
      case kWordInsert:
        ParseInsert(statement);
        break;
      case kWordDeclare:
      case kWordDeallocate:
      case kWordFetch:
      case kWordOpen:
      case kWordClose:
        ParseCursorStatement(statement);
        break;
      case kWordTruncate:
      case kWordCreate:
      case kWordDrop:
      case kWordAlter:
        ParseSchemaStatement(statement);
        break;
      default:
        Fail();
    }
    Match(kEndOfText);
  }

private:
  // --- Tokens ---

  [[noreturn]] void Fail(Token const& at) const {
    throw DBError(VQLError(VQLError::kSyntax, at.place, kBadSyntax));
  }
  [[noreturn]] void Fail() const { Fail(*mAt); }
  static void CheckStack() {
    if (Thread::OutOfStack()) throw DBError(kErrorTooDeep);
  }
  bool Is(Symbol symbol) const noexcept { return mAt->symbol == symbol; }
  bool IsNext(Symbol symbol) const noexcept { return !Is(kEndOfText) && mAt[1].symbol == symbol; }
  Token const* Take(Symbol symbol) noexcept { return Is(symbol) ? mAt++ : nullptr; }
  Token const* Match(Symbol symbol) {
    if (!Is(symbol)) Fail();
    return mAt++;
  }
  template <class Item>
  void ParseList(Item&& item) {
    do {
      item();
    } while (Take(kComma));
  }

  // --- Expressions ---

  ExprNode* Make(ExprNode::Kind kind, Token const* token, std::vector<ExprNode*> operands = {}) {
    ExprNode& node = mTree.mExpressions.emplace_back();
    node.kind = kind;
    node.token = token;
    node.operands = std::move(operands);
    return &node;
  }
  ExprNode* Make(ExprType type, Token const* token, std::vector<ExprNode*> operands = {}) {
    ExprNode* const node = Make(ExprNode::kOperation, token, std::move(operands));
    node->type = type;
    return node;
  }
  ExprNode* Negate(bool isNegated, Token const* token, ExprNode* node) {
    return isNegated ? Make(kNot, token, {node}) : node;
  }
  void RequireValue(ExprNode const& node, Token const& begin) const {
    if (IsCondition(node)) Fail(begin);
  }

  ExprNode* ParseSearchTerm() {
    Token const& begin = *mAt;
    ExprNode* const term = ParseOr();
    if (!IsCondition(*term)) FailPredicate(begin);
    return term;
  }
  // Behind the parentheses that open a predicate.
  [[noreturn]] void FailPredicate(Token const& begin) const {
    Token const* at = &begin;
    while (at->symbol == kOpen) ++at;
    Fail(*at);
  }
  ExprNode* RequireCondition(ExprNode* node, Token const& begin) const {
    if (!IsCondition(*node)) FailPredicate(begin);
    return node;
  }

  // Chains of OR and AND have one node with all their terms.
  ExprNode* ParseOr() {
    CheckStack();
    Token const& begin = *mAt;
    ExprNode* const first = ParseAnd();
    if (!Is(kWordOr)) return first;
    ExprNode* const all = Make(kOr, mAt, {RequireCondition(first, begin)});
    while (Take(kWordOr)) {
      Token const& next = *mAt;
      all->operands.push_back(RequireCondition(ParseAnd(), next));
    }
    return all;
  }
  ExprNode* ParseAnd() {
    Token const& begin = *mAt;
    ExprNode* const first = ParseNot();
    if (!Is(kWordAnd)) return first;
    ExprNode* const all = Make(kAnd, mAt, {RequireCondition(first, begin)});
    while (Take(kWordAnd)) {
      Token const& next = *mAt;
      all->operands.push_back(RequireCondition(ParseNot(), next));
    }
    return all;
  }
  ExprNode* ParseNot() {
    Token const* const first = mAt;
    bool isNegated = false;
    while (Take(kWordNot)) isNegated = !isNegated;
    Token const& begin = *mAt;
    ExprNode* test = ParsePredicate();
    while (Is(kWordIs)) test = ParseTruthTest(RequireCondition(test, begin));
    if (mAt != first && first->symbol == kWordNot) RequireCondition(test, begin);
    return Negate(isNegated, first, test);
  }
  ExprNode* ParseTruthTest(ExprNode* tested) {
    Match(kWordIs);
    Token const* const negation = Take(kWordNot);
    ExprType const type = Is(kWordTrue)      ? kIsTrue
                          : Is(kWordFalse)   ? kIsFalse
                          : Is(kWordUnknown) ? kIsUnknown
                                             : kNoExprType;
    if (type == kNoExprType) Fail();
    return Negate(negation, negation, Make(type, mAt++, {tested}));
  }

  // A value alone comes back, too, for whoever opened a parenthesis.
  ExprNode* ParsePredicate() {
    if (Is(kWordExists) || Is(kWordUnique)) {
      ExprNode* const node = Make(Is(kWordExists) ? kExists : kUnique, mAt);
      ++mAt;
      Match(kOpen);
      node->query = ParseQueryExpression();
      Match(kClose);
      return node;
    }
    Token const& begin = *mAt;
    try {
      ExprNode* const value = ParseExpression();
      return IsCondition(*value) ? value : ParseComparison(value);
    } catch (DBError const& error) {
      if (error != VQLError::kSyntax || begin.symbol == kOpen) throw;
      Fail(begin);
    }
  }
  ExprNode* ParseComparison(ExprNode* value) {
    if (Is(kWordIs)) {
      bool const isNegated = IsNext(kWordNot);
      if (mAt[isNegated ? 2 : 1].symbol != kWordNull) return ParseTruthTest(value);
      Token const* const is = mAt;
      mAt += isNegated ? 3 : 2;
      return Negate(isNegated, is, Make(kIsNull, is, {value}));
    }
    Token const* const negation = Take(kWordNot);
    Token const* const sign = mAt;
    if (ExprType const type = ToComparison(sign->symbol); type != kNoExprType) {
      ++mAt;
      if (Is(kWordAll) || Is(kWordAny) || Is(kWordSome))
        return Negate(negation, negation, ParseQuantified(type, sign, value));
      if (negation) Fail();
      return Make(type, sign, {value, ParseValue()});
    }
    switch (sign->symbol) {
      case kWordLike:
        ++mAt;
        return Negate(negation, negation, Make(kLike, sign, {value, ParseValue()}));
      case kWordBetween: {
        ++mAt;
        ExprNode* const low = ParseValue();
        Match(kWordAnd);
        return Negate(negation, negation, Make(kBetween, sign, {value, low, ParseValue()}));
      }
      case kWordPart:
        ++mAt;
        Match(kWordOf);
        return Negate(negation, negation, Make(kPart, sign, {value, ParseValue()}));
      case kWordIn:
        ++mAt;
        return Negate(negation, negation, ParseTarget(Compare(kEqual, sign, value, kAny)));
      default:
        if (negation) Fail();
        return value;
    }
  }
  ExprNode* Compare(ExprType type, Token const* sign, ExprNode* value, Modifier modifier) {
    ExprNode* const node = Make(type, sign, {value});
    node->modifier = modifier;
    return node;
  }
  // Values in parentheses, or one query.
  ExprNode* ParseTarget(ExprNode* comparison) {
    Match(kOpen);
    if (Is(kWordSelect)) {
      comparison->query = ParseQuerySpecification();
    } else {
      ParseList([&] { comparison->operands.push_back(ParseValue()); });
    }
    Match(kClose);
    return comparison;
  }
  // SOME with a condition in its parentheses is a value: whether the condition holds for some row.
  ExprNode* ParseQuantified(ExprType type, Token const* sign, ExprNode* value) {
    bool const isSome = Is(kWordSome);
    Token const* const word = mAt++;
    ExprNode* const comparison = Compare(type, sign, value, word->symbol == kWordAll ? kAll : kAny);
    if (!isSome || IsNext(kWordSelect)) return ParseTarget(comparison);
    Match(kOpen);
    if (Is(kWordDistinct) || Is(kWordAll)) {
      mAt = word;
      return Make(type, sign, {value, ParseValue()});
    }
    Token const& begin = *mAt;
    ExprNode* const first = ParseOr();
    if (IsCondition(*first)) {
      ExprNode* const some = Make(kAggSome, word, {first});
      some->modifier = kAll;
      Match(kClose);
      return Make(type, sign, {value, ParseExpression(some)});
    }
    RequireValue(*first, begin);
    comparison->operands.push_back(first);
    while (Take(kComma)) comparison->operands.push_back(ParseValue());
    Match(kClose);
    return comparison;
  }

  ExprNode* ParseValue() {
    Token const& begin = *mAt;
    ExprNode* const value = ParseExpression();
    RequireValue(*value, begin);
    return value;
  }
  // With a first operand that was read already. A condition in parentheses comes back as it is.
  ExprNode* ParseExpression(ExprNode* first = nullptr) {
    CheckStack();
    return ParseOperators(first, 0);
  }
  struct Operator {
    Symbol symbol;
    ExprType type;
    int level;
  };
  ExprNode* ParseOperators(ExprNode* first, int level) {
    static constexpr Operator kOperators[] = {{kPlus, kAdd, 0},
                                              {kMinus, kSubtract, 0},
                                              {kConcatSign, kConcat, 0},
                                              {kStar, kMultiply, 1},
                                              {kSlash, kDivide, 1}};
    if (level == 2) return ParsePower(first);
    Token const& begin = *mAt;
    ExprNode* left = ParseOperators(first, level + 1);
    for (;;) {
      auto const* const found =
          std::find_if(std::begin(kOperators), std::end(kOperators),
                       [&](Operator const& row) { return row.level == level && Is(row.symbol); });
      if (found == std::end(kOperators)) return left;
      Token const* const sign = mAt++;
      RequireValue(*left, begin);
      Token const& next = *mAt;
      ExprNode* const right = ParseOperators(nullptr, level + 1);
      RequireValue(*right, next);
      left = Make(found->type, sign, {left, right});
    }
  }
  ExprNode* ParsePower(ExprNode* first) {
    Token const& begin = *mAt;
    ExprNode* const base = first ? first : ParseSigned();
    if (!Is(kRaiseSign)) return base;
    CheckStack();
    Token const* const sign = mAt++;
    RequireValue(*base, begin);
    Token const& next = *mAt;
    ExprNode* const exponent = ParsePower(nullptr);
    RequireValue(*exponent, next);
    return Make(kPower, sign, {base, exponent});
  }
  // Signs are of one kind.
  ExprNode* ParseSigned() {
    Token const* const sign = mAt;
    if (Take(kPlus)) {
      while (Take(kPlus)) continue;
      Token const& begin = *mAt;
      ExprNode* const value = ParsePrimary();
      RequireValue(*value, begin);
      return Make(kPositive, sign, {value});
    }
    bool isNegative = false;
    while (Take(kMinus)) isNegative = !isNegative;
    Token const& begin = *mAt;
    ExprNode* const value = ParsePrimary();
    if (mAt != sign && sign->symbol == kMinus) RequireValue(*value, begin);
    return isNegative ? Make(kNegate, sign, {value}) : value;
  }

  ExprNode* ParsePrimary() {
    Token const* const token = mAt;
    switch (token->symbol) {
      case kIdentifier:
        return IsNext(kOpen) ? ParseCall() : ParseColumn();
      case kWordRowid:
        return ParseColumn();
      case kUnsigned:
      case kFloat:
        return Make(ExprNode::kNumber, mAt++);
      case kString:
        return Make(ExprNode::kText, mAt++);
      case kBits:
      case kHex:
        return Make(ExprNode::kBinary, mAt++);
      case kQuestion:
        return Make(ExprNode::kDynamicParameter, mAt++);
      case kColon:
        ++mAt;
        return Make(ExprNode::kNamedParameter, Match(kIdentifier));
      case kOpen:
        return ParseParenthesis();
      case kWordDate:
      case kWordTime:
      case kWordTimestamp:
        if (IsNext(kString)) return ParseTimeLiteral();
        if (!IsNext(kOpen) || mAt[2].symbol != kClose) Fail();
        mAt += 3;
        return Make(token->symbol == kWordDate   ? kCurrentDate
                    : token->symbol == kWordTime ? kCurrentTime
                                                 : kCurrentTimestamp,
                    token);
      case kWordAvg:
      case kWordSum:
      case kWordMin:
      case kWordMax:
      case kWordCount:
      case kWordEvery:
      case kWordSome:
        return ParseAggregate();
      case kWordExtract:
        return ParseExtract();
      case kWordTrim:
        return ParseTrim();
      case kWordNullif:
        return ParseArguments(Make(ExprNode::kNullIf, mAt++), 2);
      case kWordCoalesce:
        return ParseArguments(Make(ExprNode::kCoalesce, mAt++), 0);
      case kWordCase:
        return ParseCase();
      case kWordCast: {
        ExprNode* const node = Make(ExprNode::kCast, mAt++);
        Match(kOpen);
        node->operands.push_back(ParseValue());
        Match(kWordAs);
        node->dataType = ParseType();
        Match(kClose);
        return node;
      }
      default: {
        ExprType const type = ToFunction(token->symbol);
        if (type == kNoExprType) Fail();
        ExprNode* const node = Make(type, mAt++);
        return Is(kOpen) ? ParseArguments(node, 0) : node;
      }
    }
  }
  ExprNode* ParseArguments(ExprNode* node, std::size_t count) {  // 0: any number
    Match(kOpen);
    ParseList([&] { node->operands.push_back(ParseValue()); });
    if (count != 0 && node->operands.size() != count) Fail();
    Match(kClose);
    return node;
  }
  ExprNode* ParseCall() {
    ExprNode* const node = Make(ExprNode::kCall, mAt++);
    if (!IsNext(kClose)) return ParseArguments(node, 0);
    mAt += 2;
    return node;
  }
  // A third name in front is that of a schema, and says nothing.
  ExprNode* ParseColumn(bool mayHaveSubscript = true) {
    Token const* const first = mAt;
    if (Take(kWordRowid)) return Make(ExprNode::kRowId, first);
    Match(kIdentifier);
    std::vector<Token const*> names = {first};
    while (names.size() < 3 && Take(kPeriod)) {
      if (names.size() == 1 && Is(kWordRowid)) {
        ExprNode* const node = Make(ExprNode::kRowId, mAt++);
        node->table = first;
        return node;
      }
      names.push_back(Match(kIdentifier));
    }
    ExprNode* const node = Make(ExprNode::kColumn, names.back());
    if (names.size() > 1) node->table = names[names.size() - 2];
    if (mayHaveSubscript && Take(kOpenBracket)) {
      node->subscript = ParseValue();
      Match(kCloseBracket);
    }
    return node;
  }
  ExprNode* ParseParenthesis() {
    CheckStack();
    Token const* const open = Match(kOpen);
    if (Is(kWordSelect)) {
      ExprNode* const node = Make(ExprNode::kSubquery, open + 1);
      node->query = ParseQuerySpecification();
      Match(kClose);
      return node;
    }
    ExprNode* const inner = ParseOr();
    Match(kClose);
    return inner;
  }
  ExprNode* ParseTimeLiteral() {
    ExprNode* const node = Make(ExprNode::kTime, mAt + 1);
    node->dataType.type = Is(kWordDate) ? kDataDate : Is(kWordTime) ? kDataTime : kDataTimeStamp;
    mAt += 2;
    return node;
  }
  ExprNode* ParseAggregate() {
    Token const* const word = mAt++;
    Match(kOpen);
    if (word->symbol == kWordCount && Take(kStar)) {
      Match(kClose);
      ExprNode* const count = Make(kAggCount, word);
      count->modifier = kAll;
      return count;
    }
    Token const* const quantifier = Is(kWordAll) || Is(kWordDistinct) ? mAt++ : nullptr;
    bool const isCondition = word->symbol == kWordEvery || word->symbol == kWordSome;
    ExprNode* const operand = isCondition ? ParseSearchTerm() : ParseValue();
    bool const isOfTwo =
        !quantifier && (word->symbol == kWordMin || word->symbol == kWordMax) && Take(kComma);
    if (isOfTwo) {
      ExprNode* const other = ParseValue();
      Match(kClose);
      return Make(word->symbol == kWordMin ? kMin : kMax, word, {operand, other});
    }
    Match(kClose);
    ExprType type = kNoExprType;
    switch (word->symbol) {
      case kWordAvg:
        type = kAggAvg;
        break;
      case kWordSum:
        type = kAggSum;
        break;
      case kWordMin:
        type = kAggMin;
        break;
      case kWordMax:
        type = kAggMax;
        break;
      case kWordCount:
        type = kAggCount;
        break;
      default:
        type = word->symbol == kWordEvery ? kAggEvery : kAggSome;
    }
    ExprNode* const node = Make(type, word, {operand});
    node->modifier = quantifier && quantifier->symbol == kWordDistinct ? kDistinct : kAll;
    return node;
  }
  ExprNode* ParseExtract() {
    Token const* const word = mAt++;
    Match(kOpen);
    ExprType const type = ToFunction(mAt->symbol);
    if (type != kYear && type != kMonth && type != kDay && type != kHour && type != kMinute &&
        type != kSecond)
      Fail();
    ++mAt;
    Match(kWordFrom);
    ExprNode* const node = Make(type, word, {ParseValue()});
    Match(kClose);
    return node;
  }
  // The character comes first, when one is given.
  ExprNode* ParseTrim() {
    Token const* const word = mAt++;
    Match(kOpen);
    bool const hasSide = Is(kWordBoth) || Is(kWordLeading) || Is(kWordTrailing);
    ExprType const type = Is(kWordLeading) ? kTrimLeading : Is(kWordTrailing) ? kTrimTrailing : kTrimBoth;
    if (hasSide) ++mAt;
    ExprNode* const node = Make(type, word);
    if (!Is(kWordFrom)) node->operands.push_back(ParseValue());
    if (hasSide || Is(kWordFrom)) {
      if (!hasSide && node->operands.empty()) Fail();
      Match(kWordFrom);
      node->operands.push_back(ParseValue());
    }
    Match(kClose);
    return node;
  }
  ExprNode* ParseCase() {
    CheckStack();
    Token const* const word = mAt++;
    bool const isSimple = !Is(kWordWhen);
    ExprNode* const node = Make(isSimple ? ExprNode::kSimpleCase : ExprNode::kSearchedCase, word);
    if (isSimple) node->operands.push_back(ParseValue());
    do {
      Match(kWordWhen);
      node->operands.push_back(isSimple ? ParseValue() : ParseSearchTerm());
      Match(kWordThen);
      node->operands.push_back(ParseCaseResult());
    } while (Is(kWordWhen));
    node->operands.push_back(Take(kWordElse) ? ParseCaseResult() : Make(ExprNode::kNull, word));
    Match(kWordEnd);
    return node;
  }
  ExprNode* ParseCaseResult() { return Is(kWordNull) ? Make(ExprNode::kNull, mAt++) : ParseValue(); }

  // --- Queries ---

  QueryNode* MakeQuery() { return &mTree.mQueries.emplace_back(); }

  QueryNode* ParseQueryExpression() {
    CheckStack();
    QueryNode* query = ParseQueryPrimary();
    while (Is(kWordUnion)) {
      QueryNode* const all = MakeQuery();
      all->token = mAt++;
      all->isDistinct = !Take(kWordAll);
      all->left = query;
      all->right = ParseQueryPrimary();
      query = all;
    }
    return query;
  }
  QueryNode* ParseQueryPrimary() {
    if (Take(kOpen)) {
      QueryNode* const query = ParseQueryExpression();
      Match(kClose);
      return query;
    }
    if (!Is(kWordTable)) return ParseQuerySpecification();
    QueryNode* const query = MakeQuery();
    query->token = mAt++;
    query->hasAllColumns = true;
    TableNode& table = mTree.mTables.emplace_back();
    table.name = Match(kIdentifier);
    query->tables.push_back(&table);
    return query;
  }
  QueryNode* ParseQuerySpecification() {
    CheckStack();
    QueryNode* const query = MakeQuery();
    query->token = Match(kWordSelect);
    query->isDistinct = Is(kWordDistinct);
    if (Is(kWordDistinct) || Is(kWordAll)) ++mAt;
    query->hasAllColumns = Take(kStar);
    if (!query->hasAllColumns) ParseList([&] { query->items.push_back(ParseSelectItem()); });
    Match(kWordFrom);
    ParseList([&] { query->tables.push_back(ParseTableReference()); });
    if (Take(kWordWhere)) query->where = ParseSearchTerm();
    if (Is(kWordGroup)) {
      query->group = mAt++;
      Match(kWordBy);
      ParseList([&] { query->groupBy.push_back(ParseColumn(false)); });
    }
    if (Take(kWordHaving)) query->having = ParseSearchTerm();
    return query;
  }
  SelectItem ParseSelectItem() {
    SelectItem item;
    if (Is(kIdentifier) && IsNext(kPeriod) && mAt[2].symbol == kStar) {
      item.name = mAt;
      mAt += 3;
      return item;
    }
    if (Is(kWordGetas)) {
      item.getAs = mAt++;
      Match(kOpen);
      item.value = ParseColumn(false);
      Match(kComma);
      item.stream = Is(kWordDefault) ? mAt++ : Match(kString);
      Match(kClose);
    } else {
      item.value = ParseValue();
    }
    if (Take(kWordAs) || Is(kIdentifier)) item.name = Match(kIdentifier);
    return item;
  }
  TableNode* ParseTableReference() {
    CheckStack();
    TableNode* left = ParseTablePrimary();
    for (;;) {
      TableNode::Kind kind = TableNode::kInnerJoin;
      if (Take(kWordCross)) {
        kind = TableNode::kCrossJoin;
      } else if (Take(kWordLeft)) {
        kind = TableNode::kLeftJoin;
        Take(kWordOuter);
      } else if (!Take(kWordInner) && !Is(kWordJoin)) {
        return left;
      }
      Match(kWordJoin);
      TableNode& join = mTree.mTables.emplace_back();
      join.kind = kind;
      join.left = left;
      join.right = ParseTablePrimary();
      if (kind != TableNode::kCrossJoin) {
        Match(kWordOn);
        join.on = ParseSearchTerm();
      }
      left = &join;
    }
  }
  TableNode* ParseTablePrimary() {
    if (Take(kOpen)) {
      TableNode* const inner = ParseTableReference();
      Match(kClose);
      return inner;
    }
    TableNode& table = mTree.mTables.emplace_back();
    table.name = Match(kIdentifier);
    if (Take(kPeriod)) table.name = Match(kIdentifier);
    if (Take(kWordAs) || Is(kIdentifier)) table.label = Match(kIdentifier);
    return &table;
  }

  void ParseQueryStatement(StatementNode& statement) {
    statement.query = ParseQueryExpression();
    ResultNode& result = statement.result;
    if (Take(kWordOrder)) {
      Match(kWordBy);
      ParseList([&] {
        Token const* const token = mAt;
        ExprNode* const value = ParseValue();
        bool const isDescending = Take(kWordDesc);
        if (!isDescending) Take(kWordAsc);
        result.orderBy.push_back({value, token, isDescending});
      });
    }
    if (Is(kWordOffset)) {
      result.offset = mAt++;
      result.offsetCount = Match(kUnsigned);
      MatchRows();
    }
    if (Is(kWordFetch)) {
      result.fetch = mAt++;
      Match(kWordFirst);
      if (Is(kUnsigned) || Is(kFloat)) {
        result.fetchCount = mAt++;
        result.isPercent = Take(kWordPercent);
        if (!result.isPercent && result.fetchCount->symbol == kFloat) Fail();
      }
      MatchRows();
      result.hasTies = Take(kWordWith);
      Match(result.hasTies ? kWordTies : kWordOnly);
    }
    if (!Take(kWordFor)) return;
    if (Take(kWordRead)) {
      Match(kWordOnly);
      return;
    }
    Match(kWordUpdate);
    result.isForUpdate = true;
    if (Take(kWordOf)) ParseList([&] { ParseColumn(false); });
  }
  void MatchRows() {
    if (!Take(kWordRow)) Match(kWordRows);
  }

  void ParseCursorStatement(StatementNode& statement) {
    Symbol const word = (mAt++)->symbol;
    switch (word) {
      case kWordDeclare:
        statement.kind = StatementNode::kDeclare;
        statement.name = Match(kIdentifier);
        Match(kWordCursor);
        Match(kWordFor);
        return ParseQueryStatement(statement);
      case kWordFetch:
        statement.kind = StatementNode::kFetch;
        ParseFetchOrientation(statement);
        Take(kWordFrom);
        break;
      case kWordOpen:
        statement.kind = StatementNode::kOpenCursor;
        break;
      case kWordClose:
        statement.kind = StatementNode::kCloseCursor;
        break;
      default:
        statement.kind = StatementNode::kDeallocate;
    }
    statement.name = Match(kIdentifier);
  }
  void ParseFetchOrientation(StatementNode& statement) {
    statement.isAbsolute = Is(kWordFirst) || Is(kWordLast) || Is(kWordAbsolute);
    statement.isBackward = Is(kWordLast) || Is(kWordPrior);
    if (Take(kWordAbsolute) || Take(kWordRelative)) {
      statement.isBackward = Take(kMinus);
      statement.count = FixPt(Match(kUnsigned)->text, GetSqlLocale()).ToUInt32();
    } else if (Is(kWordNext) || Is(kWordPrior) || Is(kWordFirst) || Is(kWordLast)) {
      ++mAt;
    }
  }

  // --- Changes ---

  // What a container takes: bytes or a parameter, as a stream or a file.
  ExprNode* ParseStreamArgument() {
    if (!Is(kHex) && !Is(kBits) && !Is(kColon) && !Is(kQuestion)) Fail();
    return ParsePrimary();
  }
  ExprNode* ParseNewValue() {
    if (Is(kWordNull)) return Make(ExprNode::kNull, mAt++);
    if (Take(kWordPutas)) {
      Match(kOpen);
      ExprNode* const value = ParseStreamArgument();
      Match(kComma);
      value->stream = Match(kString);
      Match(kClose);
      return value;
    }
    ExprNode* const value = ParseValue();
    if (Is(kWordAs)) {
      bool const isStream = value->kind == ExprNode::kBinary || value->kind == ExprNode::kNamedParameter ||
                            value->kind == ExprNode::kDynamicParameter;
      if (!isStream) Fail();
      ++mAt;
      value->stream = Match(kString);
      value->isFile = true;
    }
    return value;
  }
  void ParseCondition(StatementNode& statement) {
    if (Is(kEndOfText)) return;
    Match(kWordWhere);
    if (!Take(kWordCurrent)) {
      statement.where = ParseSearchTerm();
      return;
    }
    Match(kWordOf);
    statement.cursor = Match(kIdentifier);
  }
  void ParseUpdate(StatementNode& statement) {
    statement.kind = StatementNode::kUpdate;
    ++mAt;
    statement.name = Match(kIdentifier);
    Match(kWordSet);
    ParseList([&] {
      Assignment assignment{Match(kIdentifier), nullptr, nullptr};
      if (Take(kOpenBracket)) {
        assignment.subscript = ParseValue();
        Match(kCloseBracket);
      }
      Match(kEqualSign);
      assignment.value = ParseNewValue();
      statement.assignments.push_back(assignment);
    });
    ParseCondition(statement);
  }
  void ParseDelete(StatementNode& statement) {
    statement.kind = StatementNode::kDelete;
    ++mAt;
    Match(kWordFrom);
    statement.name = Match(kIdentifier);
    ParseCondition(statement);
  }
  void ParseInsert(StatementNode& statement) {
    statement.kind = StatementNode::kInsert;
    ++mAt;
    Match(kWordInto);
    statement.name = Match(kIdentifier);
    if (Is(kWordDefault)) {
      statement.defaultValues = mAt++;
      Match(kWordValues);
      return;
    }
    if (Is(kOpen) && IsNext(kIdentifier)) {
      ++mAt;
      ParseList([&] {
        Token const* const name = Match(kIdentifier);
        statement.insertColumns.push_back({name, ParseRepetitions()});
      });
      Match(kClose);
    }
    if (!Take(kWordValues)) {
      statement.query = ParseQueryExpression();
      return;
    }
    ParseList([&] {
      Match(kOpen);
      std::vector<ExprNode*>& row = statement.rows.emplace_back();
      ParseList([&] { row.push_back(Is(kWordDefault) ? Make(ExprNode::kDefault, mAt++) : ParseNewValue()); });
      Match(kClose);
    });
  }

  // --- The schema ---

  Token const* ParseRepetitions() {
    if (!Take(kOpenBracket)) return nullptr;
    Token const* const count = Match(kUnsigned);
    Match(kCloseBracket);
    return count;
  }
  int ParseSize() { return FixPt(Match(kUnsigned)->text, GetSqlLocale()).ToInt(); }
  TypeNode ParseType() {
    TypeNode type;
    Symbol const word = (mAt++)->symbol;
    bool hasSize = true;
    switch (word) {
      case kWordDecimal:
      case kWordNumeric:
      case kWordInt:
        type.type = kDataNumber;
        hasSize = word != kWordInt;
        break;
      case kWordDate:
        type.type = kDataDate;
        hasSize = false;
        break;
      case kWordTime:
        type.type = kDataTime;
        break;
      case kWordTimestamp:
        type.type = kDataTimeStamp;
        break;
      case kWordCharacter:
        Match(kWordVarying);
        [[fallthrough]];
      case kWordVarchar:
        type.type = kDataText;
        break;
      case kWordBinary:
        Match(kWordVarying);
        [[fallthrough]];
      case kWordBlob:
      case kWordVarbinary:
      case kWordLongvarbinary:
        type.type = kDataContainer;
        hasSize = false;
        break;
      default:
        Fail(mAt[-1]);
    }
    if (hasSize && Take(kOpen)) {
      type.size = ParseSize();
      if (type.type == kDataNumber && Take(kComma)) type.scale = ParseSize();
      Match(kClose);
    }
    if (type.type == kDataContainer && Take(kWordExternal)) {
      type.path = Match(kString);
      if (!Take(kWordSecure)) {
        Match(kWordOpen);
        type.openPath = Match(kString);
      }
    }
    return type;
  }
  ExprNode* ParseDefault() {
    Match(kWordDefault);
    Token const* const sign = mAt;
    switch (sign->symbol) {
      case kPlus:
      case kMinus: {
        ++mAt;
        if (!Is(kUnsigned) && !Is(kFloat)) Fail(*sign);
        ExprNode* const number = Make(ExprNode::kNumber, mAt++);
        return sign->symbol == kMinus ? Make(kNegate, sign, {number}) : number;
      }
      case kWordTrue:
      case kWordFalse:
        return Make(sign->symbol == kWordTrue ? ExprNode::kTrue : ExprNode::kFalse, mAt++);
      case kWordNull:
        return Make(ExprNode::kNull, mAt++);
      case kWordDate:
      case kWordTime:
      case kWordTimestamp:
        if (!IsNext(kString)) Fail();
        return ParseTimeLiteral();
      case kUnsigned:
      case kFloat:
      case kString:
      case kBits:
      case kHex:
        return ParsePrimary();
      default: {
        ExprType const type = ToFunction(sign->symbol);
        if (type != kCurrentUser && type != kCurrentDate && type != kCurrentTime && type != kCurrentTimestamp)
          Fail();
        if (sign->symbol == kWordToday) Fail();
        return Make(type, mAt++);
      }
    }
  }
  ColumnNode ParseColumnDefinition() {
    ColumnNode column{Match(kIdentifier), ParseType()};
    column.repetitions = ParseRepetitions();
    if (Is(kWordDefault)) column.defaultValue = ParseDefault();
    for (;;) {
      if (Take(kWordNot)) {
        Match(kWordNull);
        column.isNotNull = true;
      } else if (Take(kWordPrimary)) {
        Match(kWordKey);
        column.isNotNull = column.isUnique = true;
      } else if (Take(kWordUnique)) {
        column.isUnique = true;
      } else if (Take(kWordGlobal)) {
        column.isGlobal = true;
      } else {
        return column;
      }
    }
  }
  void ParseIndex(StatementNode& statement) {
    Match(kWordIndex);
    Take(kWordOn);
    statement.name = Match(kIdentifier);
    bool const hasParentheses = Take(kOpen);
    if (!hasParentheses) Match(kPeriod);
    statement.column = Match(kIdentifier);
    if (hasParentheses) Match(kClose);
  }
  void ParseSchemaStatement(StatementNode& statement) {
    Symbol const word = (mAt++)->symbol;
    bool const isIndex = Is(kWordIndex) && (word == kWordCreate || word == kWordDrop);
    if (isIndex) {
      statement.kind = word == kWordCreate ? StatementNode::kCreateIndex : StatementNode::kDropIndex;
      return ParseIndex(statement);
    }
    Match(kWordTable);
    statement.name = Match(kIdentifier);
    switch (word) {
      case kWordTruncate:
        statement.kind = StatementNode::kTruncate;
        return;
      case kWordDrop:
        statement.kind = StatementNode::kDropTable;
        return;
      case kWordCreate:
        statement.kind = StatementNode::kCreateTable;
        Match(kOpen);
        ParseList([&] { statement.columns.push_back(ParseColumnDefinition()); });
        Match(kClose);
        return;
      default:
        ParseAlteration(statement);
    }
  }
  void ParseAlteration(StatementNode& statement) {
    Token const* const action = mAt;
    if (!Take(kWordAdd) && !Take(kWordDrop)) Match(kWordAlter);
    Take(kWordColumn);
    if (action->symbol == kWordAdd) {
      statement.kind = StatementNode::kAddColumn;
      bool const hasParentheses = Take(kOpen);
      statement.columns.push_back(ParseColumnDefinition());
      if (hasParentheses) Match(kClose);
      return;
    }
    statement.column = Match(kIdentifier);
    if (action->symbol == kWordDrop) {
      statement.kind = StatementNode::kDropColumn;
    } else if (Take(kWordDrop)) {
      statement.kind = StatementNode::kDropDefault;
      Match(kWordDefault);
    } else {
      Match(kWordSet);
      statement.kind = StatementNode::kSetDefault;
      ColumnNode column{statement.column, {}};
      column.defaultValue = ParseDefault();
      statement.columns.push_back(column);
    }
  }

  SqlTree& mTree;
  Token const* mAt;
};

DBError SqlTree::Parse(std::u16string_view text) {
  if (DBError const error = ReadTokens(text, mTokens); error != 0) return error;
  try {
    SqlParser(*this).ParseStatement();
  } catch (DBError const& error) {
    return error;
  }
  return 0;
}

}  // namespace VQL
