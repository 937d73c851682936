#include <algorithm>

#include "DBFileUser.h"
#include "vaultine/sql/CursorStatement.h"
#include "vaultine/sql/RecordChanges.h"
#include "vaultine/sql/VQLSQLSemanticAnalyzer.h"

namespace VQL {

// --- Targets -----------------------------------------------------------------------------------------------

std::unique_ptr<TableInfo> VQLSQLSemanticAnalyzer::OpenTarget(Token const& nameToken) {
  std::unique_ptr<TableInfo> table = OpenTable(nameToken, nullptr);
  if (table->IsSystemTable()) Fail(nameToken, kSystemTable, {table->GetName()});
  return table;
}

TableInfo::Column& VQLSQLSemanticAnalyzer::FindTargetColumn(TableInfo& table, Token const& nameToken) {
  unistring const name = Unquote(nameToken.text);
  TableInfo::Column* const column = table.FindColumn(name);
  if (!column || column->kind != TableInfo::Column::kField) Fail(nameToken, kUnknownColumn, {name});
  return *column;
}

bool VQLSQLSemanticAnalyzer::IsAssignable(TableInfo::Column const& column, Expression& value,
                                          bool* lacksValue) {
  DBDataType type = GetResultType(value);
  Value known;
  if (dynamic_cast<Param*>(&value)) {
    if (value.Solve(known) != 0 || known.IsNull()) return true;
    type = known.GetType() == kDataBoolean ? kDataNumber : known.GetType();
  } else if (auto const* const constant = dynamic_cast<Constant*>(&value); constant && constant->IsNull()) {
    bool const isMissing = !constant->IsDefault() && column.field->HasValidationOptions(DBField::kNotEmpty);
    if (lacksValue) *lacksValue = isMissing;
    return !isMissing;
  }
  return type == column.type || type == kUndetermined || (column.type == kDataContainer && type == kDataText);
}

// PUTAS(?, 'JPEG') and ? AS 'photo.jpg'
Expression& VQLSQLSemanticAnalyzer::MakeStored(ExprNode const& node, TableInfo::Column const& column,
                                               Expression& value) {
  if (!node.stream) return value;
  Token const& at = *node.stream;
  unistring const name = Unquote(at.text);
  if (column.type != kDataContainer) Fail(at, kStreamOfOtherType, {column.name});
  return node.isFile ? Add<ContainerExpr>(value, QuadChar(), name)
                     : Add<ContainerExpr>(value, ReadStreamType(at), unistring());
}

QuadChar VQLSQLSemanticAnalyzer::ReadStreamType(Token const& token) {
  unistring const name = Unquote(token.text);
  bool const isPrintable = name.size() == 4 && std::all_of(name.begin(), name.end(),
                                                           [](char16_t c) { return c >= 32 && c <= 126; });
  QuadChar type;
  if (isPrintable) {
    char text[5] = {};
    std::copy(name.begin(), name.end(), text);
    type = QuadChar(text);
  }
  if (type == QuadChar() || type.IsReservedType()) Fail(token, kBadStream, {name});
  return type;
}

// --- INSERT ------------------------------------------------------------------------------------------------

std::unique_ptr<Statement> VQLSQLSemanticAnalyzer::MakeInsert(StatementNode const& node) {
  auto statement = std::make_unique<InsertStatement>(mFileUser);
  mStatement = statement.get();
  TableInfo& table = statement->SetTable(OpenTarget(*node.name));
  for (StatementNode::InsertColumn const& column : node.insertColumns) {
    TargetField target{&FindTargetColumn(table, *column.name)};
    if (column.repetition) {
      Value number{FixPt(column.repetition->text, GetSqlLocale())};
      target.repetition = GetRepetition(Add<Constant>(std::move(number)), *column.repetition);
    }
    statement->AddTarget(target);
  }
  if (node.insertColumns.empty()) {
    for (TableInfo::Column* const column : table.GetAllColumns()) statement->AddTarget({column});
  }
  std::vector<TargetField> const& targets = statement->GetTargets();
  if (node.defaultValues)
    statement->AddRow(std::vector<Expression*>(targets.size(), &Add<Constant>(Value(), true)));

  if (node.query) {
    RowQuery& source = MakeQuery(*node.query);
    Token const& at = *node.query->token;
    if (source.GetColumns().size() != targets.size()) Fail(at, kWrongColumnCount);
    auto const* const select = dynamic_cast<SelectQuery*>(&source);
    for (std::size_t i = 0; i < targets.size(); ++i) {
      TableInfo::Column const& column = *targets[i].column;
      bool const isAssignable = select ? IsAssignable(column, *select->GetOutputs()[i])
                                       : source.GetColumns()[i].type == column.type;
      if (!isAssignable) Fail(at, kWrongType);
    }
    statement->SetSource(source);
  }

  mTarget = table.GetKey();
  for (StatementNode::Row const& row : node.rows) {
    AddRow(row.values, *statement);
    for (LiteralRows literals(row.literals); literals.Next();) AddRow(literals.GetValues(), *statement);
  }
  return statement;
}

void VQLSQLSemanticAnalyzer::AddRow(std::vector<ExprNode*> const& row, InsertStatement& statement) {
  std::vector<TargetField> const& targets = statement.GetTargets();
  Token const& at = *row[0]->token;
  std::vector<Expression*> values;
  values.reserve(row.size());
  for (ExprNode const* const value : row) values.push_back(&Make(*value));
  if (values.size() != targets.size()) Fail(at, kWrongValueCount);
  if (mReadsTarget) Fail(at, kReadsTarget);
  for (std::size_t i = 0; i < targets.size(); ++i) {
    bool lacksValue = false;
    bool const isAssignable = IsAssignable(*targets[i].column, *values[i], &lacksValue);
    if (lacksValue) throw DBError(kErrorMustNotBeEmpty);
    if (!isAssignable) Fail(at, kWrongType);
    values[i] = &MakeStored(*row[i], *targets[i].column, *values[i]);
  }
  statement.AddRow(std::move(values));
}

// --- UPDATE and DELETE -------------------------------------------------------------------------------------

SelectQuery& VQLSQLSemanticAnalyzer::MakeTargetQuery(StatementNode const& node, SqlScope& scope) {
  mScope = &scope;
  scope.query.GetTables().push_back(OpenTarget(*node.name));
  TableInfo& table = *scope.query.GetTables()[0];
  scope.query.AddJoin({.table = &table, .outer = {}, .on = {}});
  scope.query.AddOutput(Refer(table, table.GetRowId(), scope));
  return scope.query;
}

void VQLSQLSemanticAnalyzer::AddTargetRows(StatementNode const& node) {
  SelectQuery& query = mScope->query;
  std::vector<Expression*> conditions;
  if (node.cursor) conditions.push_back(&MakeCursorRow(*node.cursor, *query.GetTables()[0]));
  if (node.where) AddConditions(*node.where, conditions);
  for (Expression* const condition : conditions) query.AddCondition(*condition);
}

std::unique_ptr<Statement> VQLSQLSemanticAnalyzer::MakeUpdate(StatementNode const& node) {
  auto statement = std::make_unique<UpdateStatement>(mFileUser);
  mStatement = statement.get();
  SqlScope scope{.query = Add<SelectQuery>(statement->GetEnv())};
  SelectQuery& query = MakeTargetQuery(node, scope);
  std::vector<Expression*> values;
  for (Assignment const& assignment : node.assignments) {
    TargetField target{&FindTargetColumn(*query.GetTables()[0], *assignment.column)};
    std::vector<Aggregate*> aggregates;
    values.push_back(&Make(*assignment.value, &aggregates));
    if (assignment.subscript) {
      target.repetition = GetRepetition(Make(*assignment.subscript), *assignment.subscript->token);
      if (target.repetition == 0) Fail(*assignment.subscript->token, kVariableRepetition);
    }
    if (!IsAssignable(*target.column, *values.back())) Fail(*assignment.column, kWrongType);
    values.back() = &MakeStored(*assignment.value, *target.column, *values.back());
    statement->AddTarget(target);
    if (!aggregates.empty()) values.back() = nullptr;
  }
  AddTargetRows(node);
  for (std::size_t i = 0; i < values.size(); ++i)
    query.AddOutput(values[i] ? *values[i] : MakeTotal(node, *node.assignments[i].value));
  statement->SetResult(query);
  mScope = nullptr;
  return statement;
}

// A total of all records that are changed is a query of its own.
Expression& VQLSQLSemanticAnalyzer::MakeTotal(StatementNode const& node, ExprNode const& value) {
  SqlScope* const outer = mScope;
  SqlScope scope{.query = Add<SelectQuery>(mStatement->GetEnv())};
  mScope = &scope;
  scope.query.GetTables().push_back(OpenTarget(*node.name));
  scope.query.AddJoin({.table = scope.query.GetTables()[0].get(), .outer = {}, .on = {}});
  Expression& total = MakeOutput(value, *value.token);
  scope.query.AddOutput(total);
  scope.query.GetColumns().push_back({{}, GetResultType(total), {}});
  AddTargetRows(node);
  mScope = outer;
  return Add<SubQueryExpr>(scope.query);
}

std::unique_ptr<Statement> VQLSQLSemanticAnalyzer::MakeDelete(StatementNode const& node) {
  auto statement = std::make_unique<DeleteStatement>(mFileUser);
  mStatement = statement.get();
  SqlScope scope{.query = Add<SelectQuery>(statement->GetEnv())};
  statement->SetResult(MakeTargetQuery(node, scope));
  AddTargetRows(node);
  mScope = nullptr;
  return statement;
}

// --- Cursors -----------------------------------------------------------------------------------------------

Expression& VQLSQLSemanticAnalyzer::MakeCursorRow(Token const& nameToken, TableInfo& table) {
  unistring const name = Unquote(nameToken.text);
  SQLCursorEntry const* const cursor = mCursors ? mCursors->FindCursor(name) : nullptr;
  if (!cursor) Fail(nameToken, kUnknownCursor, {name});
  Statement const& selection = *cursor->GetQuery().mStatement;
  if (selection.GetRowIdColumn() == 0) Fail(nameToken, kCursorHasNoRecords, {name});
  TableInfo const& selected = *static_cast<SelectQuery&>(*selection.GetResult()).GetTables()[0];
  if (&selected.GetProxy() != &table.GetProxy()) Fail(nameToken, kCursorOfOtherTable, {name});
  Expression& rowId = Refer(table, table.GetRowId(), *mScope);
  Expression& row = Add<CursorRow>(*mCursors, cursor->GetId());
  return Add<Expr>(kEqual, std::vector{&rowId, &row});
}

std::unique_ptr<Statement> VQLSQLSemanticAnalyzer::MakeCursorStatement(StatementNode const& node) {
  if (!mCursors) Fail(*node.name, kNoCursorSupport);
  unistring const name = Unquote(node.name->text);
  SQLCursorEntry const* const cursor = mCursors->FindCursor(name);
  if (node.kind == StatementNode::kDeclare) {
    std::unique_ptr<Statement> declared = MakeSelectStatement(*node.query, node.result);
    declared->parameters = mParameters;
    if (cursor) Fail(*node.name, kCursorExists, {name});
    return std::make_unique<CursorStatement>(mFileUser, *mCursors, name,
                                             std::make_shared<Query>(std::move(declared)));
  }
  if (!cursor) Fail(*node.name, kUnknownCursor, {name});
  bool const needsOpen = node.kind == StatementNode::kFetch || node.kind == StatementNode::kCloseCursor;
  if (cursor->IsOpen() != needsOpen) Fail(*node.name, needsOpen ? kCursorIsClosed : kCursorIsOpen, {name});
  return std::make_unique<CursorStatement>(mFileUser, *mCursors, cursor->GetId(), node);
}

}  // namespace VQL
