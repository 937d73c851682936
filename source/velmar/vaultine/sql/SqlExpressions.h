#pragma once

#include <initializer_list>
#include <map>
#include <memory>
#include <vector>

#include "VQLParameters.h"
#include "vaultine/sql/Messages.h"
#include "vaultine/sql/SelectQuery.h"
#include "vaultine/sql/SqlTree.h"
#include "vaultine/sql/Statement.h"

namespace VQL {

// A query while it is read: the tables that its names can mean, and after them those of the queries around
// it.
struct SqlScope {
  SelectQuery& query;
  SqlScope* outer = nullptr;
  std::vector<TableInfo const*> labelled = {};  // tables that are known by another name
  // What queries within its select list or HAVING read of it must be among its groups' columns.
  bool gathersReferences = false;
  std::vector<FieldRef*> references = {};
  std::size_t correlatedQueries = 0;
  bool isOrdering = false;  // a name means a column of its result first, also within an expression
  bool IsFull() const noexcept {
    return query.GetTables().size() + correlatedQueries > SelectQuery::kMaxTables;
  }
};

// Makes expressions that can be solved of those that were written: finds what their names mean, and whether
// their types go together. The first error is thrown, as a DBError.
class SqlExpressions {
public:
  SqlExpressions(DBFileUser& fileUser, std::shared_ptr<Parameters> const& parameters)
      : mFileUser(fileUser), mParameters(parameters) {}
  virtual ~SqlExpressions() = default;

  [[noreturn]] static void Fail(Token const& at, int message,
                                std::initializer_list<unistring> parameters = {});
  [[noreturn]] static void FailToRead(Token const& at, int message,
                                      std::initializer_list<unistring> parameters = {});
  static Value ReadLiteral(ExprNode const& node);  // without a sign

protected:
  virtual RowQuery& MakeQuery(QueryNode const& node) = 0;  // one within an expression

  template <class Node, class... Arguments>
  Node& Add(Arguments&&... arguments) {
    return mStatement->Add<Node>(std::forward<Arguments>(arguments)...);
  }

  // `aggregates` gets those that are in it, outside of its queries; without it there may be none, and 5 is
  // the error.
  Expression& Make(ExprNode const& node, std::vector<Aggregate*>* aggregates = nullptr);
  Constant& MakeConstant(ExprNode const& node);  // of a literal, also one with a sign
  static bool IsConstant(ExprNode const& node) noexcept;
  static DBDataType GetResultType(Expression const& expression);  // a truth value is a number to others

  // A table by its label or name, from the inner query outwards; `scope` becomes the one that has it.
  TableInfo* FindTable(unistring const& name, SqlScope*& scope) const;
  FieldRef& Refer(TableInfo& table, TableInfo::Column& column, SqlScope& scope);
  std::int16_t GetRepetition(Expression& subscript, Token const& at);  // 0: it is not the same for all rows

  DBFileUser& mFileUser;
  std::shared_ptr<Parameters> const mParameters;
  Statement* mStatement = nullptr;
  SqlScope* mScope = nullptr;         // of the innermost query
  HBSerialKey<5> mTarget = KUnknown;  // of an INSERT
  bool mReadsTarget = false;

private:
  Expression& Make(ExprNode const& node, bool isNegated);
  Expression& MakeOperation(ExprNode const& node, bool isNegated);
  Expression& MakeOperator(ExprNode const& node, bool isNegated);
  Expression& MakeSign(ExprNode const& node);
  Expression& MakeFunction(ExprNode const& node, ExprType type);
  Expression& MakeQuantified(ExprNode const& node, bool isNegated);
  Expression& MakeAggregate(ExprNode const& node);
  RowQuery& MakeInnerQuery(QueryNode const& node);
  Expression& MakeSubquery(ExprNode const& node);
  Expression& MakeCase(ExprNode const& node);
  Expression& MakeCoalesce(ExprNode const& node);
  Expression& MakeNullIf(ExprNode const& node);
  Expression& MakeParameter(ExprNode const& node);
  Expression* FindResult(ExprNode const& node);  // or none, when the name is of a table's column
  FieldRef& MakeColumn(ExprNode const& node);
  FieldRef& MakeRowId(ExprNode const& node);
  Expression& Negate(Expression& condition, bool isNegated);
  static void CheckCaseResult(Expression const* former, Expression const& result, Token const& at);
  // A parameter is of the type of those beside it.
  static void InferTypes(std::vector<DBDataType>& types, Token const& at);

  std::vector<Aggregate*>* mAggregates = nullptr;  // that were found in the expression
  std::map<Token const*, unsigned> mNumbers;       // of parameters without a name
  bool mHasNamedParameters = false;
};

}  // namespace VQL
