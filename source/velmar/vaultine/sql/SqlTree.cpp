#include "vaultine/sql/SqlTree.h"

#include <algorithm>

#include "support/FixPt.h"
#include "support/Thread.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/Value.h"

// Last, since it makes macros of the grammar's words.
#include "VQLSQLParser.h"

namespace VQL {

namespace {

using Node = ANTLR3_BASE_TREE;

ANTLR3_COMMON_TREE const& GetCommonTree(Node const& node) noexcept {
  return *static_cast<ANTLR3_COMMON_TREE const*>(node.super);
}
unsigned GetType(Node const& node) noexcept { return GetCommonTree(node).token->type; }
std::size_t CountChildren(Node& node) { return node.getChildCount(&node); }
Node& GetChild(Node& node, std::size_t index) {
  return *static_cast<Node*>(node.getChild(&node, static_cast<ANTLR3_UINT32>(index)));
}

struct Row {
  unsigned type;
  ExprType operation;
};
template <std::size_t N>
ExprType Find(Row const (&rows)[N], unsigned type) noexcept {
  auto const* const found =
      std::find_if(std::begin(rows), std::end(rows), [type](Row const& row) { return row.type == type; });
  return found == std::end(rows) ? kNoExprType : found->operation;
}

constexpr Row kInfixes[] = {{PLUS, kAdd},      {MINUS, kSubtract}, {CONCAT, kConcat},
                            {STAR, kMultiply}, {DIV, kDivide},     {RAISE, kPower}};
// What stands over its operands alone.
constexpr Row kOperators[] = {{EQUALS, kEqual},
                              {NEQ, kNotEqual},
                              {LESS, kLess},
                              {LEQ, kLessEqual},
                              {GREATER, kGreater},
                              {GEQ, kGreaterEqual},
                              {LIKE, kLike},
                              {BETWEEN, kBetween},
                              {PART, kPart},
                              {IS_NULL, kIsNull},
                              {IS_TRUE, kIsTrue},
                              {IS_FALSE, kIsFalse},
                              {IS_UNKNOWN, kIsUnknown},
                              {NOT, kNot},
                              {NEGATE, kNegate},
                              {POSITIVE, kPositive},
                              {CURRENT_USER, kCurrentUser},
                              {CURRENT_DATE, kCurrentDate},
                              {CURRENT_TIME, kCurrentTime},
                              {CURRENT_TIMESTAMP, kCurrentTimestamp}};
constexpr Row kFunctionWords[] = {{CHR, kChr},
                                  {CURRENT_DATE, kCurrentDate},
                                  {CURRENT_TIME, kCurrentTime},
                                  {CURRENT_TIMESTAMP, kCurrentTimestamp},
                                  {CURRENT_USER, kCurrentUser},
                                  {DATE, kCurrentDate},
                                  {DATEVAL, kDateVal},
                                  {DAY, kDay},
                                  {DAYNAME, kDayName},
                                  {DAYOFWEEK, kDayOfWeek},
                                  {HOUR, kHour},
                                  {INT, kInt},
                                  {LEFT, kLeft},
                                  {LENGTH, kLength},
                                  {LOWER, kLower},
                                  {LTRIM, kLTrim},
                                  {MAX_, kMax},
                                  {MIN_, kMin},
                                  {MINUTE, kMinute},
                                  {MONTH, kMonth},
                                  {MONTHNAME, kMonthName},
                                  {NUMVAL, kNumVal},
                                  {PART, kPart},
                                  {RIGHT, kRight},
                                  {ROUND, kRound},
                                  {RTRIM, kRTrim},
                                  {SECOND, kSecond},
                                  {SPACE, kSpace},
                                  {STRVAL, kStrVal},
                                  {SUBSTRING, kSubstring},
                                  {TIME, kCurrentTime},
                                  {TIMESTAMP, kCurrentTimestamp},
                                  {TIMESTAMPVAL, kTimestampVal},
                                  {TIMEVAL, kTimeVal},
                                  {TODAY, kCurrentDate},
                                  {UPPER, kUpper},
                                  {YEAR, kYear}};
constexpr Row kAggregates[] = {{AVG, kAggAvg},     {SUM, kAggSum},     {MIN_, kAggMin}, {MAX_, kAggMax},
                               {COUNT, kAggCount}, {EVERY, kAggEvery}, {SOME, kAggSome}};

// One that the parser was not shown, perhaps with a sign.
ExprNode* ReadLiteral(Token const*& at, std::deque<ExprNode>& nodes) {
  auto const add = [&](ExprNode::Kind kind, Token const* token) {
    ExprNode& node = nodes.emplace_back();
    node.kind = kind;
    node.token = token;
    return &node;
  };
  Token const* const first = at++;
  switch (first->type) {
    case PLUS:
    case MINUS: {
      ExprNode* const number = add(ExprNode::kNumber, at++);
      ExprNode* const sign = add(ExprNode::kOperation, first);
      sign->type = first->type == MINUS ? kNegate : kPositive;
      sign->operands = {number};
      return sign;
    }
    case DATE:
    case TIME:
    case TIMESTAMP: {
      ExprNode* const time = add(ExprNode::kTime, at++);
      time->dataType.type = first->type == DATE   ? kDataDate
                            : first->type == TIME ? kDataTime
                                                  : kDataTimeStamp;
      return time;
    }
    case STRING_CONST:
      return add(ExprNode::kText, first);
    case NULL_:
      return add(ExprNode::kNull, first);
    default:
      return add(ExprNode::kNumber, first);
  }
}

int ReadSize(Token const& token) { return FixPt(token.text, GetSqlLocale()).ToInt(); }

}  // namespace

class SqlTreeReader {
public:
  explicit SqlTreeReader(SqlTree& tree) noexcept : mTree(tree) {}

  void ReadStatement(Node& node) {
    StatementNode& statement = mTree.mStatement;
    switch (GetType(node)) {
      case QUERY_STATEMENT:
        return ReadQueryStatement(node, statement);
      case UPDATE:
      case UPDATE_CURSOR:
        statement.kind = StatementNode::kUpdate;
        return ReadChange(node, statement);
      case DELETE_:
      case DELETE_CURSOR:
        statement.kind = StatementNode::kDelete;
        return ReadChange(node, statement);
      case INSERT:
        return ReadInsert(node, statement);
      case DECLARE_CURSOR:
        statement.name = At(GetChild(node, 0));
        ReadQueryStatement(GetChild(node, 1), statement);
        statement.kind = StatementNode::kDeclare;
        return;
      case FETCH_CURSOR:
        statement.name = At(GetChild(node, 0));
        return ReadFetchOrientation(GetChild(node, 1), statement);
      case CREATE_TABLE:
        statement.kind = StatementNode::kCreateTable;
        statement.name = At(GetChild(node, 0));
        for (std::size_t i = 1; i < CountChildren(node); ++i)
          statement.columns.push_back(ReadColumnDefinition(GetChild(node, i)));
        return;
      case ALTER_TABLE:
        statement.name = At(GetChild(node, 0));
        return ReadAlteration(GetChild(node, 1), statement);
      default:
        ReadNames(node, statement);
    }
  }

private:
  // --- Tokens ---

  // What the parser was not shown behind a node.
  std::span<Token const> GetHiddenAfter(Node const& node) const noexcept {
    return mTree.mTokens.GetHidden(static_cast<std::size_t>(GetCommonTree(node).stopIndex) + 1);
  }
  // A node that was made of no token stands where its rule began, behind the parentheses around it.
  Token const* At(Node const& node) const noexcept {
    ANTLR3_COMMON_TREE const& tree = GetCommonTree(node);
    if (tree.token->line != 0) return &mTree.mTokens[static_cast<std::size_t>(tree.token->index)];
    Token const* token = &mTree.mTokens[static_cast<std::size_t>(tree.startIndex)];
    while (token->type == OPAREN) ++token;
    return token;
  }
  // Null for a number that the grammar has put there itself.
  Token const* AtNumber(Node const& node) const noexcept {
    Token const* const token = At(node);
    return GetCommonTree(node).token->line != 0 && token->type == UNSIGNED_CONST ? token : nullptr;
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
  std::vector<ExprNode*> ReadAll(Node& node, std::size_t first = 0) {
    std::vector<ExprNode*> all;
    for (std::size_t i = first; i < CountChildren(node); ++i) all.push_back(Read(GetChild(node, i)));
    return all;
  }
  static void CheckStack() {
    if (Thread::OutOfStack()) throw DBError(kErrorTooDeep);
  }

  ExprNode* Read(Node& node) {
    CheckStack();
    unsigned const type = GetType(node);
    switch (type) {
      case COLUMN_REF:
        return ReadColumn(node);
      case NUMERIC_CONST:
        return Read(GetChild(node, 0));
      case UNSIGNED_CONST:
      case FLOAT_CONST:
        return Make(ExprNode::kNumber, At(node));
      case STRING_CONST:
        return Make(ExprNode::kText, At(node));
      case BIT_CONST:
      case HEX_CONST:
        return Make(ExprNode::kBinary, At(node));
      case DATE_LITERAL:
      case TIME_LITERAL:
      case TIMESTAMP_LITERAL: {
        ExprNode* const time = Make(ExprNode::kTime, At(GetChild(node, 0)));
        time->dataType.type = type == DATE_LITERAL   ? kDataDate
                              : type == TIME_LITERAL ? kDataTime
                                                     : kDataTimeStamp;
        return time;
      }
      case VQL_TRUE:
        return Make(ExprNode::kTrue, At(node));
      case VQL_FALSE:
        return Make(ExprNode::kFalse, At(node));
      case NULL_:
        return Make(ExprNode::kNull, At(node));
      case DEFAULT:
        return Make(ExprNode::kDefault, At(node));
      case DYNAMIC_PARAM:
        return Make(ExprNode::kDynamicParameter, At(node));
      case NAMED_PARAM:
        return Make(ExprNode::kNamedParameter, At(GetChild(node, 0)));
      case PUTAS:
      case ASFILE: {
        ExprNode* const value = Read(GetChild(node, 0));
        value->stream = At(GetChild(node, 1));
        value->isFile = type == ASFILE;
        return value;
      }
      case AGGREGATION_FUNC:
        return ReadAggregate(node);
      case FUNCTION:
        return ReadFunction(node);
      case SUBQUERY: {
        ExprNode* const subquery = Make(ExprNode::kSubquery, At(node));
        subquery->query = ReadQuery(GetChild(node, 0));
        return subquery;
      }
      case NULLIF:
        return Make(ExprNode::kNullIf, At(node), ReadAll(node));
      case COALESCE:
        return Make(ExprNode::kCoalesce, At(node), ReadAll(node));
      case SIMPLE_CASE:
      case SEARCHED_CASE:
        return ReadCase(node);
      case CAST: {
        ExprNode* const cast = Make(ExprNode::kCast, At(node), {Read(GetChild(node, 0))});
        cast->dataType = ReadType(GetChild(node, 1));
        return cast;
      }
      case AND:
      case OR:
        return ReadJunction(node);
      case EXISTS:
      case UNIQUE: {
        ExprNode* const test = Make(type == EXISTS ? kExists : kUnique, At(node));
        test->query = ReadQuery(GetChild(node, 0));
        return test;
      }
      case ANY:
      case ALL:
        return ReadQuantified(node);
      default:
        if (Find(kInfixes, type) != kNoExprType) return ReadInfix(node);
        return Make(Find(kOperators, type), At(node), ReadAll(node));
    }
  }

  // Sums and products lean to the left, and may be long: they are read from their first operand on.
  ExprNode* ReadInfix(Node& node) {
    std::vector<Node*> signs;
    Node* first = &node;
    for (; Find(kInfixes, GetType(*first)) != kNoExprType; first = &GetChild(*first, 0))
      signs.push_back(first);
    ExprNode* left = Read(*first);
    for (std::size_t i = signs.size(); i-- > 0;) {
      Node& sign = *signs[i];
      left = Make(Find(kInfixes, GetType(sign)), At(sign), {left, Read(GetChild(sign, 1))});
    }
    return left;
  }
  // So do chains of AND and OR, which have one node with all their terms.
  ExprNode* ReadJunction(Node& node) {
    unsigned const type = GetType(node);
    std::vector<ExprNode*> terms;
    Node* first = &node;
    Node* innermost = first;
    for (; GetType(*first) == type; first = &GetChild(*first, 0)) {
      innermost = first;
      terms.push_back(Read(GetChild(*first, 1)));
    }
    terms.push_back(Read(*first));
    std::reverse(terms.begin(), terms.end());
    return Make(type == AND ? kAnd : kOr, At(*innermost), std::move(terms));
  }
  // The quantifier stands over the comparison's sign, the value, and the others or a subquery.
  ExprNode* ReadQuantified(Node& node) {
    Node& sign = GetChild(node, 0);
    Node& target = GetChild(node, 2);
    ExprNode* const comparison = Make(Find(kOperators, GetType(sign)), At(sign), {Read(GetChild(node, 1))});
    comparison->modifier = GetType(node) == ALL ? kAll : kAny;
    if (GetType(target) == SUBQUERY) {
      comparison->query = ReadQuery(GetChild(target, 0));
    } else {
      for (ExprNode* const value : ReadAll(target)) comparison->operands.push_back(value);
      std::span<Token const> const others = GetHiddenAfter(GetChild(target, 0));
      for (Token const* at = others.data(); at != others.data() + others.size();)
        comparison->operands.push_back(ReadLiteral(++at, mTree.mExpressions));
    }
    return comparison;
  }

  // The name comes first, then those of its table and its schema, which says nothing, then the subscript.
  ExprNode* ReadColumn(Node& node) {
    Node& name = GetChild(node, 0);
    bool const isRowId = GetType(name) == ROWID;
    ExprNode* const column = Make(isRowId ? ExprNode::kRowId : ExprNode::kColumn, At(name));
    std::size_t const count = CountChildren(node);
    if (count > 1 && GetType(GetChild(node, 1)) == IDENTIFIER) column->table = At(GetChild(node, 1));
    if (count == 1 || GetType(GetChild(node, count - 1)) == IDENTIFIER) return column;
    if (isRowId) {
      Token const* bracket = column->token;
      while (bracket->type != OBRACKET) ++bracket;
      throw DBError(VQLError(VQLError::kSyntax, bracket->place, kBadSyntax));
    }
    column->subscript = Read(GetChild(node, count - 1));
    return column;
  }
  ExprNode* ReadAggregate(Node& node) {
    Node& word = GetChild(node, 0);
    if (GetType(word) == COUNT_STAR) {
      ExprNode* const count = Make(kAggCount, At(node));
      count->modifier = kAll;
      return count;
    }
    ExprNode* const aggregate = Make(Find(kAggregates, GetType(word)), At(word), {Read(GetChild(node, 2))});
    aggregate->modifier = GetType(GetChild(node, 1)) == DISTINCT ? kDistinct : kAll;
    return aggregate;
  }
  ExprNode* ReadFunction(Node& node) {
    Node& word = GetChild(node, 0);
    switch (GetType(word)) {
      case IDENTIFIER:
        return Make(ExprNode::kCall, At(word), ReadAll(node, 1));
      case EXTRACT:
        return Make(Find(kFunctionWords, GetType(GetChild(node, 1))), At(word), ReadAll(node, 2));
      case TRIM: {
        unsigned const side = GetType(GetChild(node, 1));
        std::vector<ExprNode*> operands = ReadAll(node, 2);
        std::reverse(operands.begin(), operands.end());  // the character comes first, when one is given
        return Make(side == LEADING    ? kTrimLeading
                    : side == TRAILING ? kTrimTrailing
                                       : kTrimBoth,
                    At(word), std::move(operands));
      }
      default:
        return Make(Find(kFunctionWords, GetType(word)), At(word), ReadAll(node, 1));
    }
  }
  ExprNode* ReadCase(Node& node) {
    bool const isSimple = GetType(node) == SIMPLE_CASE;
    ExprNode* const all = Make(isSimple ? ExprNode::kSimpleCase : ExprNode::kSearchedCase, At(node));
    std::size_t const last = CountChildren(node) - 1;
    if (isSimple) all->operands.push_back(Read(GetChild(node, 0)));
    for (std::size_t i = isSimple; i < last; ++i) {
      for (ExprNode* const part : ReadAll(GetChild(node, i))) all->operands.push_back(part);
    }
    Node& otherwise = GetChild(node, last);
    bool const isWritten = GetCommonTree(otherwise).token->line != 0;
    all->operands.push_back(isWritten ? Read(GetChild(otherwise, 0)) : Make(ExprNode::kNull, all->token));
    return all;
  }

  // --- Queries ---

  QueryNode* ReadQuery(Node& node) {
    CheckStack();
    QueryNode* const query = &mTree.mQueries.emplace_back();
    query->token = At(node);
    query->isDistinct = GetType(GetChild(node, 0)) == DISTINCT;
    if (GetType(node) == UNION) {
      query->left = ReadQuery(GetChild(node, 1));
      query->right = ReadQuery(GetChild(node, 2));
      return query;
    }
    Node& from = GetChild(node, 1);
    Node& list = GetChild(node, 2);
    Node& first = GetChild(list, 0);
    query->hasAllColumns = GetType(first) == ALL_COLUMNS && CountChildren(first) == 0;
    for (std::size_t i = 0; i < CountChildren(list) && !query->hasAllColumns; ++i)
      query->items.push_back(ReadSelectItem(GetChild(list, i)));
    for (std::size_t i = 0; i < CountChildren(from); ++i)
      query->tables.push_back(ReadTable(GetChild(from, i)));
    for (std::size_t i = 3; i < CountChildren(node); ++i) {
      Node& clause = GetChild(node, i);
      switch (GetType(clause)) {
        case WHERE_PRED:
          query->where = Read(GetChild(clause, 0));
          break;
        case GROUPING:
          query->group = At(clause);
          query->groupBy = ReadAll(GetChild(clause, 0));
          break;
        default:
          query->having = Read(GetChild(clause, 0));
      }
    }
    return query;
  }
  SelectItem ReadSelectItem(Node& node) {
    SelectItem item;
    Node& first = GetChild(node, 0);
    std::size_t labelAt = 1;
    if (GetType(node) == ALL_COLUMNS) {
      labelAt = 0;
    } else if (GetType(first) == GETAS) {
      bool const isDefault = GetType(GetChild(node, 1)) == DEFAULT;
      item.getAs = At(first);
      item.value = Read(GetChild(node, isDefault ? 2 : 1));
      item.stream = At(GetChild(node, isDefault ? 1 : 2));
      labelAt = 3;
    } else {
      item.value = Read(first);
    }
    if (CountChildren(node) > labelAt) item.name = At(GetChild(node, labelAt));
    return item;
  }
  TableNode* ReadTable(Node& node) {
    CheckStack();
    TableNode& table = mTree.mTables.emplace_back();
    unsigned const type = GetType(node);
    if (type == TABLE_NAME) {
      table.name = At(GetChild(node, 0));
      if (CountChildren(node) > 1) table.label = At(GetChild(node, 1));
      return &table;
    }
    table.kind = type == INNER_JOIN   ? TableNode::kInnerJoin
                 : type == LEFT_OUTER ? TableNode::kLeftJoin
                                      : TableNode::kCrossJoin;
    table.left = ReadTable(GetChild(node, 0));
    table.right = ReadTable(GetChild(node, 1));
    if (CountChildren(node) > 2) table.on = Read(GetChild(GetChild(node, 2), 0));
    return &table;
  }

  void ReadQueryStatement(Node& node, StatementNode& statement) {
    statement.query = ReadQuery(GetChild(node, 0));
    ResultNode& result = statement.result;
    for (std::size_t i = 1; i < CountChildren(node); ++i) {
      Node& clause = GetChild(node, i);
      switch (GetType(clause)) {
        case ORDERING:
          for (std::size_t k = 0; k < CountChildren(clause); ++k) {
            Node& item = GetChild(clause, k);
            result.orderBy.push_back(
                {Read(GetChild(item, 0)), At(item), GetType(GetChild(item, 1)) == DESCENDING});
          }
          break;
        case RESULT_OFFSET:
          result.offset = At(clause);
          result.offsetCount = At(GetChild(clause, 0));
          break;
        case FETCH_COUNT:
          result.fetch = At(clause);
          for (std::size_t k = 0; k < CountChildren(clause); ++k) {
            Node& part = GetChild(clause, k);
            if (GetType(part) == NUMERIC_CONST) result.fetchCount = At(part);
            if (GetType(part) == PERCENT) result.isPercent = true;
            if (GetType(part) == TIES) result.hasTies = true;
          }
          break;
        default:
          result.isForUpdate = true;
      }
    }
  }
  void ReadFetchOrientation(Node& node, StatementNode& statement) {
    unsigned const type = GetType(node);
    statement.kind = StatementNode::kFetch;
    statement.isAbsolute = type == ABSOLUTE_FRONT || type == ABSOLUTE_BACK;
    statement.isBackward = type == ABSOLUTE_BACK || type == RELATIVE_BACK;
    if (Token const* const count = AtNumber(GetChild(node, 0)))
      statement.count = FixPt(count->text, GetSqlLocale()).ToUInt32();
  }

  // --- Changes ---

  void ReadChange(Node& node, StatementNode& statement) {
    statement.name = At(GetChild(node, 0));
    for (std::size_t i = 1; i < CountChildren(node); ++i) {
      Node& part = GetChild(node, i);
      switch (GetType(part)) {
        case WHERE_CURSOR:
          statement.cursor = At(GetChild(part, 0));
          break;
        case WHERE_PRED:
          statement.where = Read(GetChild(part, 0));
          break;
        default:
          for (std::size_t k = 0; k < CountChildren(part); ++k) {
            Node& set = GetChild(part, k);
            ExprNode* const value = Read(GetChild(set, 1));
            ExprNode* const subscript = CountChildren(set) > 2 ? Read(GetChild(set, 2)) : nullptr;
            statement.assignments.push_back({At(GetChild(set, 0)), value, subscript});
          }
      }
    }
  }
  void ReadInsert(Node& node, StatementNode& statement) {
    statement.kind = StatementNode::kInsert;
    statement.name = At(GetChild(node, 0));
    for (std::size_t i = 1; i < CountChildren(node); ++i) {
      Node& part = GetChild(node, i);
      switch (GetType(part)) {
        case IDENTIFIER_LIST:
          for (std::size_t k = 0; k < CountChildren(part); k += 2)
            statement.insertColumns.push_back(
                {At(GetChild(part, k)), AtNumber(GetChild(GetChild(part, k + 1), 0))});
          break;
        case VALUES:
          statement.rows.push_back({ReadAll(part), GetHiddenAfter(part)});
          break;
        case DEFAULT:
          statement.defaultValues = At(part);
          break;
        default:
          statement.query = ReadQuery(part);
      }
    }
  }

  // --- The schema and cursors ---

  // A statement that has nothing but the names of what it is about.
  void ReadNames(Node& node, StatementNode& statement) {
    struct Kind {
      unsigned type;
      StatementNode::Kind kind;
    };
    static constexpr Kind kKinds[] = {
        {DROP_TABLE, StatementNode::kDropTable},         {TRUNCATE_TABLE, StatementNode::kTruncate},
        {CREATE_INDEX, StatementNode::kCreateIndex},     {DROP_INDEX, StatementNode::kDropIndex},
        {OPEN_CURSOR, StatementNode::kOpenCursor},       {CLOSE_CURSOR, StatementNode::kCloseCursor},
        {DEALLOCATE_CURSOR, StatementNode::kDeallocate},
    };
    for (Kind const& row : kKinds) {
      if (row.type == GetType(node)) statement.kind = row.kind;
    }
    statement.name = At(GetChild(node, 0));
    if (CountChildren(node) > 1) statement.column = At(GetChild(node, 1));
  }
  TypeNode ReadType(Node& node) {
    TypeNode type;
    std::size_t const count = CountChildren(node);
    Token const* const first = count > 1 ? At(GetChild(node, 1)) : nullptr;
    Token const* const second = count > 2 ? At(GetChild(node, 2)) : nullptr;
    switch (GetType(GetChild(node, 0))) {
      case NUMERIC:
        type.type = kDataNumber;
        break;
      case DATE:
        type.type = kDataDate;
        break;
      case TIME:
        type.type = kDataTime;
        break;
      case TIMESTAMP:
        type.type = kDataTimeStamp;
        break;
      case VARCHAR:
        type.type = kDataText;
        break;
      default:
        type.type = kDataContainer;
        type.path = first;
        type.openPath = second;
        return type;
    }
    if (first) type.size = ReadSize(*first);
    if (second) type.scale = ReadSize(*second);
    return type;
  }
  ColumnNode ReadColumnDefinition(Node& node) {
    ColumnNode column{At(GetChild(node, 0)), ReadType(GetChild(node, 1))};
    column.repetitions = AtNumber(GetChild(GetChild(node, 2), 0));
    for (std::size_t i = 3; i < CountChildren(node); ++i) {
      Node& part = GetChild(node, i);
      if (GetType(part) == DEFAULT_VALUE) {
        column.defaultValue = Read(GetChild(part, 0));
        continue;
      }
      for (std::size_t k = 0; k < CountChildren(part); ++k) {
        unsigned const constraint = GetType(GetChild(part, k));
        column.isNotNull = column.isNotNull || constraint == NOT_NULL || constraint == PRIMARY_KEY;
        column.isUnique = column.isUnique || constraint == UNIQUE || constraint == PRIMARY_KEY;
        column.isGlobal = column.isGlobal || constraint == GLOBAL;
      }
    }
    return column;
  }
  void ReadAlteration(Node& node, StatementNode& statement) {
    Node& first = GetChild(node, 0);
    if (GetType(node) == ADD_COLUMN) {
      statement.kind = StatementNode::kAddColumn;
      statement.columns.push_back(ReadColumnDefinition(first));
      return;
    }
    statement.column = At(first);
    statement.kind = GetType(node) == DROP_COLUMN    ? StatementNode::kDropColumn
                     : GetType(node) == DROP_DEFAULT ? StatementNode::kDropDefault
                                                     : StatementNode::kSetDefault;
    if (statement.kind != StatementNode::kSetDefault) return;
    ColumnNode column{statement.column, {}};
    column.defaultValue = Read(GetChild(GetChild(node, 1), 0));
    statement.columns.push_back(column);
  }

  SqlTree& mTree;
};

// Before each row stands a comma, and each of its values has a parenthesis or a comma before it.
bool LiteralRows::Next() {
  mNodes.clear();
  mValues.clear();
  if (mAt == mEnd) return false;
  ++mAt;
  do {
    mValues.push_back(ReadLiteral(++mAt, mNodes));
  } while (mAt->type == COMMA);
  ++mAt;
  return true;
}

DBError SqlTree::Read(TokenList tokens, ANTLR3_BASE_TREE& root) {
  mTokens = std::move(tokens);
  try {
    SqlTreeReader(*this).ReadStatement(root);
  } catch (DBError const& error) {
    return error;
  }
  return 0;
}

unistring Unquote(std::u16string_view text) {
  if (text.empty() || (text[0] != u'"' && text[0] != u'\'')) return unistring(text);
  unistring plain;
  for (std::size_t at = 1; at + 1 < text.size(); ++at) {
    plain += text[at];
    if (text[at] == text[0]) ++at;
  }
  return plain;
}

}  // namespace VQL
