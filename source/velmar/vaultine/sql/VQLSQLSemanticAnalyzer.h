/*
 * Declares the step between the tree of a written statement and the Statement that runs. Analyze
 * is the one public way in besides the constructor; the expressions come from SqlExpressions, a
 * private base, so callers see nothing of them. The makers share the current statement and scope,
 * so they depend on being called in the right order. They report errors by throwing, and Analyze
 * turns these into its result.
 */
#pragma once

#include <memory>
#include <vector>

#include "vaultine/sql/SqlExpressions.h"

namespace VQL {

// Used here only in declarations, so users of the analyzer needn't include what defines them.
class InsertStatement;
class SQLCursors;
struct FieldDescription;

// Makes a statement that can be run of one that was written.
class VQLSQLSemanticAnalyzer final : private SqlExpressions {
public:
  VQLSQLSemanticAnalyzer(DBFileUser& fileUser, std::shared_ptr<Parameters> const& parameters,
                         SQLCursors* cursors)
      : SqlExpressions(fileUser, parameters), mCursors(cursors) {}

  DBError Analyze(StatementNode const& node, std::unique_ptr<Statement>& statement);

private:
  // --- Queries ---
  RowQuery& MakeQuery(QueryNode const& node) override;
  // Takes the column names from the left query and wants as many columns of the same types on the
  // right.
  RowQuery& MakeUnion(QueryNode const& node);
  // The result, with order, limit and locks, is null for the parts of a union, which can't have
  // their own.
  SelectQuery& MakeSelect(QueryNode const& node, ResultNode const* result);
  void AddTables(TableNode const& node, std::vector<SelectJoin>& joins, std::vector<Expression*>& conditions);
  TableInfo& AddTable(Token const& nameToken, Token const* label);
  void AddConditions(ExprNode const& node, std::vector<Expression*>& conditions);
  void AddOutputs(QueryNode const& node);
  void AddAllColumns(TableInfo& table, SqlScope& owner);
  void AddOutput(SelectItem const& item);
  // A whole aggregate, or none at all.
  Expression& MakeOutput(ExprNode const& node, Token const& at);
  void AddHaving(ExprNode const& node, std::vector<Expression*>& conditions);
  void CheckGroups(std::vector<Expression*> const& having, Token const& at);
  void AddOrder(OrderItem const& item);
  // True, with a number counted from 0, when the item means a visible output. A number out of
  // range or a name that fits twice throws.
  bool FindOutput(RowQuery& query, OrderItem const& item, std::size_t& column);
  // The query must have its order by then, or WITH TIES is refused.
  static void SetLimit(RowQuery& query, ResultNode const& result);
  void AddRowIds(bool isNeeded);

  std::unique_ptr<SelectStatement> MakeSelectStatement(QueryNode const& query, ResultNode const& result);

  // --- Changes of records ---
  std::unique_ptr<TableInfo> OpenTable(Token const& nameToken, Token const* label);
  std::unique_ptr<TableInfo> OpenTarget(Token const& nameToken);
  std::unique_ptr<Statement> MakeInsert(StatementNode const& node);
  void AddRow(std::vector<ExprNode*> const& row, InsertStatement& statement);
  std::unique_ptr<Statement> MakeUpdate(StatementNode const& node);
  std::unique_ptr<Statement> MakeDelete(StatementNode const& node);
  // Over the one table whose records are changed. Its first columns have their numbers and modification counts.
  SelectQuery& MakeTargetQuery(StatementNode const& node, SqlScope& scope);
  void AddTargetRows(StatementNode const& node);
  Expression& MakeCursorRow(Token const& nameToken, TableInfo& table);
  static TableInfo::Column& FindTargetColumn(TableInfo& table, Token const& nameToken);
  // What can be said before it runs; `lacksValue`: the field asks for one.
  static bool IsAssignable(TableInfo::Column const& column, Expression& value, bool* lacksValue = nullptr);
  static QuadChar ReadStreamType(Token const& token);
  Expression& MakeStored(ExprNode const& node, TableInfo::Column const& column, Expression& value);
  Expression& MakeTotal(StatementNode const& node, ExprNode const& value);

  // --- Other changes ---
  std::unique_ptr<Statement> MakeCursorStatement(StatementNode const& node);
  std::unique_ptr<Statement> MakeSchemaStatement(StatementNode const& node);
  FieldDescription DescribeColumn(ColumnNode const& node);
  void SetDefault(FieldDescription& field, ExprNode const& value);

  // May be null. With cursors, a SELECT over plain records gets their row ids even when it locks
  // nothing.
  SQLCursors* const mCursors;
};

}  // namespace VQL
