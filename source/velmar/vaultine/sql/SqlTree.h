#pragma once

#include <cstdint>
#include <deque>
#include <span>
#include <string_view>
#include <vector>

#include "DBData.h"
#include "vaultine/sql/TokenList.h"

struct ANTLR3_BASE_TREE_struct;  // of the generated parser

namespace VQL {

// A name without its quotes, and the characters of a string.
unistring Unquote(std::u16string_view text);

// What an expression does. Those from kAggMin on gather many rows.
// clang-format off
enum ExprType : std::uint8_t {
  kNoExprType, kCurrentUser, kEqual, kNotEqual, kLess, kLessEqual, kGreater, kGreaterEqual, kLike, kPart,
  kExists, kUnique, kIsNull, kIsNotNull, kIsEmpty, kIsTrue, kIsUnknown, kIsFalse, kBetween, kNotBetween,
  kAnd, kOr, kNot, kConcat, kConcatTrim, kLTrim, kRTrim, kLength, kLower, kUpper, kSpace, kLeft,
  kSubstring, kRight, kChr, kTrimLeading, kTrimTrailing, kTrimBoth, kCurrentTime, kCurrentTimestamp,
  kCurrentDate, kMonth, kDay, kYear, kMonthName, kDayOfWeek, kDayName, kHour, kMinute, kSecond, kNumVal,
  kDateVal, kTimeVal, kTimestampVal, kStrVal, kAdd, kSubtract, kNegate, kPositive, kMultiply, kDivide,
  kPower, kInt, kRound, kMin, kMax, kDateAdd, kDateSubtract, kAbs, kATan, kATan2, kCeiling, kCos, kDegrees,
  kExp, kFloor, kLn, kLog, kLg, kMod, kPi, kRadians, kSin, kSign, kSqrt, kTan, kAggMin, kAggMax, kAggCount,
  kAggSum, kAggAvg, kAggEvery, kAggSome,
};
// clang-format on
constexpr bool IsAggregate(ExprType type) noexcept { return type >= kAggMin; }

enum Modifier : std::uint8_t {
  kNoModifier = 0,
  kAny = 1,  // a comparison that holds for one of many values
  kAll = 2,  // or for each of them
  kDistinct = 3,
};

// A statement as it is written, before any name in it is looked up. Everything belongs to the tree.

struct QueryNode;

struct TypeNode {
  DBDataType type = kDataNone;
  int size = -1;
  int scale = -1;
  Token const* path = nullptr;      // of containers outside of the file
  Token const* openPath = nullptr;  // a formula
};

struct ExprNode {
  enum Kind : std::uint8_t {
    kOperation,  // operators, predicates and functions, by their type
    kCall,       // of a function by its name, which may be unknown
    kColumn,     // the name, and perhaps that of its table
    kRowId,
    kNumber,
    kText,
    kBinary,
    kTime,  // of the type that is written before it
    kTrue,
    kFalse,
    kNull,
    kDefault,
    kNamedParameter,
    kDynamicParameter,
    kSubquery,
    kSimpleCase,    // an operand, then pairs of a value and a result, then the last result
    kSearchedCase,  // pairs of a condition and a result, then the last result
    kCoalesce,
    kNullIf,
    kCast,
  };
  Kind kind;
  Token const* token;  // where it begins, or its operator; that of a literal
  ExprType type = kNoExprType;
  Modifier modifier = kNoModifier;  // with one, the first operand is compared with the others or a subquery
  std::vector<ExprNode*> operands;
  Token const* table = nullptr;
  ExprNode* subscript = nullptr;
  QueryNode* query = nullptr;
  TypeNode dataType;
  Token const* stream = nullptr;  // of a container: its type, or the name of a file
  bool isFile = false;
};

struct TableNode {
  enum Kind : std::uint8_t { kTable, kInnerJoin, kLeftJoin, kCrossJoin };
  Kind kind = kTable;
  Token const* name = nullptr;
  Token const* label = nullptr;
  TableNode* left = nullptr;
  TableNode* right = nullptr;
  ExprNode* on = nullptr;
};

struct SelectItem {
  ExprNode* value = nullptr;      // null: all columns of a table
  Token const* name = nullptr;    // that it gets, or the table's
  Token const* stream = nullptr;  // GETAS: a type, or the word DEFAULT
  Token const* getAs = nullptr;
};

struct OrderItem {
  ExprNode* value;
  Token const* token;
  bool isDescending;
};

struct QueryNode {
  Token const* token = nullptr;
  bool isDistinct = false;
  QueryNode* left = nullptr;  // of a union; then it has nothing else
  QueryNode* right = nullptr;
  bool hasAllColumns = false;
  std::vector<SelectItem> items;
  std::vector<TableNode*> tables;
  ExprNode* where = nullptr;
  Token const* group = nullptr;
  std::vector<ExprNode*> groupBy;
  ExprNode* having = nullptr;
};

// ORDER BY and what follows it.
struct ResultNode {
  std::vector<OrderItem> orderBy;
  Token const* offset = nullptr;  // the word, and its number
  Token const* offsetCount = nullptr;
  Token const* fetch = nullptr;
  Token const* fetchCount = nullptr;  // null: 1
  bool isPercent = false;
  bool hasTies = false;
  bool isForUpdate = false;
};

struct ColumnNode {
  Token const* name;
  TypeNode type;
  Token const* repetitions = nullptr;  // null: 1
  ExprNode* defaultValue = nullptr;
  bool isNotNull = false;
  bool isUnique = false;
  bool isGlobal = false;
};

struct Assignment {
  Token const* column;
  ExprNode* value;
  ExprNode* subscript;
};

struct StatementNode {
  enum Kind : std::uint8_t {
    kQuery,
    kInsert,
    kUpdate,
    kDelete,
    kTruncate,
    kCreateTable,
    kDropTable,
    kCreateIndex,
    kDropIndex,
    kAddColumn,
    kDropColumn,
    kSetDefault,
    kDropDefault,
    kDeclare,
    kOpenCursor,
    kFetch,
    kCloseCursor,
    kDeallocate
  };
  Kind kind = kQuery;
  Token const* name = nullptr;    // of a table or a cursor
  Token const* column = nullptr;  // of an index or a default
  QueryNode* query = nullptr;
  ResultNode result;
  ExprNode* where = nullptr;
  Token const* cursor = nullptr;  // WHERE CURRENT OF
  std::vector<Assignment> assignments;
  struct InsertColumn {
    Token const* name;
    Token const* repetition;
  };
  std::vector<InsertColumn> insertColumns;
  struct Row {
    std::vector<ExprNode*> values;
    std::span<Token const> literals;  // more rows behind it, see LiteralRows
  };
  std::vector<Row> rows;
  Token const* defaultValues = nullptr;
  std::vector<ColumnNode> columns;
  bool isAbsolute = false;  // a fetch
  bool isBackward = false;
  std::uint32_t count = 1;
};

// Rows of nothing but literals, of which there may be more than trees have room for.
class LiteralRows {
public:
  explicit LiteralRows(std::span<Token const> tokens)
      : mAt(tokens.data()), mEnd(tokens.data() + tokens.size()) {}
  bool Next();
  std::vector<ExprNode*> const& GetValues() const noexcept { return mValues; }  // until the next one

private:
  Token const* mAt;
  Token const* const mEnd;
  std::deque<ExprNode> mNodes;
  std::vector<ExprNode*> mValues;
};

class SqlTree {
public:
  // What the parser has made of these tokens. 7: it is nested too deeply.
  DBError Read(TokenList tokens, ANTLR3_BASE_TREE_struct& root);
  StatementNode const& GetStatement() const noexcept { return mStatement; }

private:
  friend class SqlTreeReader;
  TokenList mTokens;
  std::deque<ExprNode> mExpressions;
  std::deque<TableNode> mTables;
  std::deque<QueryNode> mQueries;
  StatementNode mStatement;
};

}  // namespace VQL
