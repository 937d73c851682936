/*
 * Checks the tree of a query against the tables it names and builds the objects that can be run.
 * Analyze picks the maker by the kind of statement; a DBError thrown below it becomes its return
 * value. Each SELECT gets a scope on the stack, linked through mScope to the one around it. Its
 * parts are made in a fixed order: tables first, since names are looked up in them, then outputs,
 * conditions, groups, order, limit and row ids. An output without an entry in GetColumns is hidden
 * from the user.
 */
#include "vaultine/sql/VQLSQLSemanticAnalyzer.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "support/Thread.h"

namespace VQL {

namespace {

// The parts of a condition that must hold each for itself.
void Split(Expression& condition, std::vector<Expression*>& parts) {
  // a AND (b OR c) gives two parts, a and the whole of b OR c; a condition that is no AND is its
  // own only part.
  auto const* const conjunction = dynamic_cast<Expr*>(&condition);
  if (!conjunction || conjunction->GetExprType() != kAnd) return parts.push_back(&condition);
  for (Expression* const part : conjunction->GetArgs()) Split(*part, parts);
}

bool HasAggregate(Expression& expression) {
  bool hasAny = false;
  expression.ForEach([&](Expression& part) { hasAny = hasAny || dynamic_cast<Aggregate*>(&part); });
  return hasAny;
}

bool ReadCount(FixPt const& number, std::size_t& count) {
  constexpr std::int64_t kMost = 2'147'483'647;
  // Whole numbers from 0 to 2147483647 pass; 2.5, -1 and 2147483648 don't. On failure the count is
  // left as it was.
  bool const isValid = number.LastParsingResults() == FixPt::kNumber && number.IsWholeNumber() &&
                       number >= FixPt(0) && number <= FixPt(kMost);
  if (isValid) count = static_cast<std::size_t>(number.AsLongLong());
  return isValid;
}

}  // namespace

DBError VQLSQLSemanticAnalyzer::Analyze(StatementNode const& node, std::unique_ptr<Statement>& statement) {
  // A maker that throws leaves the caller's statement as it was. Running out of memory isn't
  // caught here but in ParseQuery.
  try {
    switch (node.kind) {
      case StatementNode::kQuery:
        statement = MakeSelectStatement(*node.query, node.result);
        break;
      case StatementNode::kInsert:
        statement = MakeInsert(node);
        break;
      case StatementNode::kUpdate:
        statement = MakeUpdate(node);
        break;
      case StatementNode::kDelete:
        statement = MakeDelete(node);
        break;
      case StatementNode::kDeclare:
      case StatementNode::kOpenCursor:
      case StatementNode::kFetch:
      case StatementNode::kCloseCursor:
      case StatementNode::kDeallocate:
        statement = MakeCursorStatement(node);
        break;
      default:
        statement = MakeSchemaStatement(node);
    }
    statement->parameters = mParameters;
  } catch (DBError const& error) {
    return error;
  }
  return 0;
}

std::unique_ptr<SelectStatement> VQLSQLSemanticAnalyzer::MakeSelectStatement(QueryNode const& query,
                                                                             ResultNode const& result) {
  auto statement = std::make_unique<SelectStatement>(mFileUser);
  // Has to be set before a query is made: the makers take the environment from it and tell it
  // which files are used.
  mStatement = statement.get();
  if (!query.left) {
    // A single SELECT sees to its order and limit itself, while its scope is still there to find
    // columns outside the select list.
    statement->SetResult(MakeSelect(query, &result));
    return statement;
  }
  statement->SetType(Query::kUnionQuery);
  RowQuery& all = MakeUnion(query);
  statement->SetResult(all);
  for (OrderItem const& item : result.orderBy) {
    std::size_t column = 0;
    // A union can be ordered only by one of its outputs. For a name that isn't one, the error
    // shows the unknown column, or the qualifier if it has one, as t in t.name; an expression like
    // a + b is not possible at all.
    if (!FindOutput(all, item, column)) {
      bool const isName = item.value->kind == ExprNode::kColumn && !item.value->subscript;
      if (!isName) throw DBError(kErrorNotPossible);
      Token const& name = item.value->table ? *item.value->table : *item.value->token;
      Fail(name, item.value->table ? kUnknownQualifier : kUnknownColumn, {Unquote(name.text)});
    }
    all.AddOrder({column, item.isDescending});
  }
  // Comes after the orders, since WITH TIES is refused for a query that has none.
  SetLimit(all, result);
  if (result.isForUpdate) statement->LockRows(nullptr);
  return statement;
}

RowQuery& VQLSQLSemanticAnalyzer::MakeQuery(QueryNode const& node) {
  return node.left ? MakeUnion(node) : MakeSelect(node, nullptr);
}

// A chain of unions of one kind is one union of many queries.
RowQuery& VQLSQLSemanticAnalyzer::MakeUnion(QueryNode const& node) {
  if (Thread::OutOfStack()) throw DBError(kErrorTooDeep);
  RowQuery& left = MakeQuery(*node.left);
  RowQuery& right = MakeQuery(*node.right);
  std::vector<RowQuery::Column> const& columns = left.GetColumns();
  if (columns.size() != right.GetColumns().size()) Fail(*node.token, kUnionCount);
  for (std::size_t i = 0; i < columns.size(); ++i) {
    DBDataType const type = columns[i].type;
    // Types have to be the same, place by place; two columns without a type are refused though
    // they match.
    if (type != right.GetColumns()[i].type || type == kDataNone) Fail(*node.token, kUnionTypes);
    if (node.isDistinct && type == kDataContainer) Fail(*node.token, kUnionContainers);
  }
  auto* all = dynamic_cast<UnionQuery*>(&left);
  // a UNION ALL b UNION ALL c ends as one UnionQuery with three inputs. In a UNION b UNION ALL c
  // the kinds differ, so the first union becomes an input of a second one. A union on the right
  // side stays an input of its own.
  if (!all || all->IsDistinct() != node.isDistinct) {
    all = &Add<UnionQuery>(mStatement->GetEnv());
    all->SetDistinct(node.isDistinct);
    all->GetColumns() = columns;
    all->AddInput(left);
  }
  all->AddInput(right);
  return *all;
}

// --- Tables ------------------------------------------------------------------------------------------------

SelectQuery& VQLSQLSemanticAnalyzer::MakeSelect(QueryNode const& node, ResultNode const* result) {
  SelectQuery& query = Add<SelectQuery>(mStatement->GetEnv());
  SqlScope scope{.query = query, .outer = mScope};
  // Must be set before the tables are added, which go into the current scope, and put back before
  // this one goes out of life.
  mScope = &scope;
  std::vector<SelectJoin> joins;
  std::vector<Expression*> conditions;
  for (TableNode const* const table : node.tables) AddTables(*table, joins, conditions);
  for (SelectJoin& join : joins) query.AddJoin(std::move(join));
  query.SetDistinct(node.isDistinct);

  // Columns noted while this is on must be grouped ones, see CheckGroups. WHERE and GROUP BY are
  // left out, because they work on rows before there are groups.
  scope.gathersReferences = true;
  AddOutputs(node);
  scope.gathersReferences = false;
  if (node.where) AddConditions(*node.where, conditions);
  // The cast isn't checked, so what Make returns for a GROUP BY item has to be a FieldRef.
  for (ExprNode const* const column : node.groupBy)
    query.AddGroupColumn(static_cast<FieldRef&>(Make(*column)));
  scope.gathersReferences = true;
  std::vector<Expression*> having;
  if (node.having) AddHaving(*node.having, having);
  for (Expression* const condition : conditions) query.AddCondition(*condition);
  // Where an ungrouped column is reported when there is no GROUP BY: at the first item, or at the
  // query's own token if no value stands first.
  Token const& list = node.items.empty() || !node.items[0].value ? *node.token : *node.items[0].value->token;
  CheckGroups(having, node.group ? *node.group : list);
  if (result) {
    scope.isOrdering = true;
    for (OrderItem const& item : result->orderBy) AddOrder(item);
    scope.isOrdering = false;
    // Checked again, since ordering may have added outputs; an error is shown at the last item.
    if (!result->orderBy.empty()) CheckGroups(having, *result->orderBy.back().token);
    SetLimit(query, *result);
    AddRowIds(result->isForUpdate);
  }
  mScope = scope.outer;
  return query;
}

// Conditions of inner joins are like those of the whole query, or of the outer join that they are in.
void VQLSQLSemanticAnalyzer::AddTables(TableNode const& node, std::vector<SelectJoin>& joins,
                                       std::vector<Expression*>& conditions) {
  if (Thread::OutOfStack()) throw DBError(kErrorTooDeep);
  if (node.kind == TableNode::kTable) {
    joins.push_back({.table = &AddTable(*node.name, node.label), .outer = {}, .on = {}});
    return;
  }
  AddTables(*node.left, joins, conditions);
  SelectJoin outer;
  bool const isOuter = node.kind == TableNode::kLeftJoin;
  // With a LEFT JOIN (b JOIN c ON p) ON q, the list gets a and one entry that holds b, c, p and q.
  // With a JOIN b ON p, it gets a and b, and p goes to the conditions.
  AddTables(*node.right, isOuter ? outer.outer : joins, isOuter ? outer.on : conditions);
  // Made only now, as it may name tables of both sides.
  if (node.on) Split(Make(*node.on), isOuter ? outer.on : conditions);
  if (isOuter) joins.push_back(std::move(outer));
}

std::unique_ptr<TableInfo> VQLSQLSemanticAnalyzer::OpenTable(Token const& nameToken, Token const* label) {
  unistring const name = Unquote(nameToken.text);
  unistring const shown = label ? Unquote(label->text) : name;
  HBSerialKey<7> found = KUnknown;
  // The alias catalog goes first; a system table is looked for only when no alias has the name.
  if (mFileUser.GetTableAliasCatalog().GetKeyByName(name, found, true)) {
    auto table = std::make_unique<TableInfo>(mFileUser, shown, HBSerialKey<5>(found));
    // The table may belong to another file than mFileUser, so its owner is asked whether it is
    // open and is made known to the statement.
    DBFileUser& owner = table->GetProxy().GetFileUser();
    if (!owner.IsOpen()) throw DBError(owner.WhyClosed());  // no column would be found
    mStatement->UseFile(owner);
    return table;
  }
  if (auto const system = SystemTable::Make(mFileUser, name))
    return std::make_unique<TableInfo>(shown, system);
  Fail(nameToken, kUnknownTable, {name});
}

TableInfo& VQLSQLSemanticAnalyzer::AddTable(Token const& nameToken, Token const* label) {
  SelectQuery& query = mScope->query;
  std::unique_ptr<TableInfo> table = OpenTable(nameToken, label);
  unistring const& shown = table->GetName();
  // Without a label it is known by its name, and may be there once.
  for (std::unique_ptr<TableInfo> const& other : query.GetTables()) {
    bool const isLabel =
        std::find(mScope->labelled.begin(), mScope->labelled.end(), other.get()) != mScope->labelled.end();
    // Labels clash with labels and names with names, but not with each other. Orders a, Orders b
    // is fine, and so is Orders next to Items Orders, while Orders, Orders fails.
    if (isLabel == (label != nullptr) && other->GetName().CaseInsensitiveEqual(shown))
      Fail(label ? *label : nameToken, kTableTwice, {shown});
  }
  // The plain pointer stays good after the move below, which hands over the TableInfo without
  // moving it.
  if (label) mScope->labelled.push_back(table.get());
  query.GetTables().push_back(std::move(table));
  if (mScope->IsFull()) Fail(nameToken, kManyTables);
  return *query.GetTables().back();
}

void VQLSQLSemanticAnalyzer::AddConditions(ExprNode const& node, std::vector<Expression*>& conditions) {
  std::vector<Aggregate*> aggregates;
  Expression& condition = Make(node, &aggregates);
  if (!aggregates.empty()) Fail(*node.token, kAggregateInWhere);
  Split(condition, conditions);
}

// --- The select list ---------------------------------------------------------------------------------------

void VQLSQLSemanticAnalyzer::AddOutputs(QueryNode const& node) {
  if (node.hasAllColumns) {
    for (std::unique_ptr<TableInfo> const& table : mScope->query.GetTables()) AddAllColumns(*table, *mScope);
  }
  for (SelectItem const& item : node.items) {
    if (item.value) {
      AddOutput(item);
      continue;
    }
    unistring const name = Unquote(item.name->text);
    SqlScope* owner = nullptr;
    // The table may be one of another scope, which comes back in owner and is needed to refer to
    // its columns.
    TableInfo* const table = FindTable(name, owner);
    if (!table) Fail(*item.name, kUnknownTable, {name});
    AddAllColumns(*table, *owner);
  }
}

void VQLSQLSemanticAnalyzer::AddAllColumns(TableInfo& table, SqlScope& owner) {
  SelectQuery& query = mScope->query;
  for (TableInfo::Column* const column : table.GetAllColumns()) {
    query.AddOutput(Refer(table, *column, owner));
    // Outputs and columns are added in pairs, so that the same number means the same column in
    // both.
    query.GetColumns().push_back({column->name, column->type, {}});
  }
}

Expression& VQLSQLSemanticAnalyzer::MakeOutput(ExprNode const& node, Token const& at) {
  std::vector<Aggregate*> aggregates;
  Expression& value = Make(node, &aggregates);
  bool const isAggregate = dynamic_cast<Aggregate*>(&value) != nullptr;
  // SUM(x) gives one aggregate and is one itself; a plain column gives none and is none. SUM(x) +
  // 1 gives one but is none, and fails.
  if (aggregates.size() != std::size_t{isAggregate}) Fail(at, kCompositeAggregate);
  for (Aggregate* const aggregate : aggregates) mScope->query.AddAggregate(*aggregate);
  return value;
}

void VQLSQLSemanticAnalyzer::AddOutput(SelectItem const& item) {
  Expression& value = MakeOutput(*item.value, *item.value->token);
  QuadChar stream;
  if (item.getAs) {
    if (value.GetType() != kDataContainer) Fail(*item.value->token, kArgumentType, {u"1", u"GETAS"});
    // Only a word in quotes is read as a stream type; anything else means the main stream.
    bool const isNamed = item.stream->text.front() == u'\'';
    stream = isNamed ? ReadStreamType(*item.stream) : QuadChar(QuadChar::kType_main);
  }
  unistring name;
  if (item.name) {
    name = Unquote(item.name->text);
  } else if (auto const* const column = dynamic_cast<FieldRef*>(&value)) {
    name = column->GetColumn().name;
  }
  mScope->query.AddOutput(value);
  mScope->query.GetColumns().push_back({name, GetResultType(value), stream});
}

// --- Groups ------------------------------------------------------------------------------------------------

// What holds for a whole group, or for none of its rows, is asked of each row.
void VQLSQLSemanticAnalyzer::AddHaving(ExprNode const& node, std::vector<Expression*>& conditions) {
  SelectQuery& query = mScope->query;
  std::vector<Aggregate*> aggregates;
  Split(Make(node, &aggregates), conditions);
  for (Aggregate* const aggregate : aggregates) query.AddAggregate(*aggregate);
  for (Expression* const condition : conditions) {
    // With GROUP BY city, the part city = 'Rome' drops rows before they are grouped, while
    // COUNT(*) > 2 waits for the groups. Without GROUP BY there is one group even over no rows;
    // dropping rows wouldn't drop it, so each condition has to wait.
    if (query.GetGroupColumns().empty() || HasAggregate(*condition)) {
      query.AddGroupCondition(*condition);
    } else {
      query.AddCondition(*condition);
    }
  }
}

void VQLSQLSemanticAnalyzer::CheckGroups(std::vector<Expression*> const& having, Token const& at) {
  SelectQuery& query = mScope->query;
  if (!query.IsGrouped()) return;
  auto const check = [&](FieldRef const& column) {
    // Columns of another query aren't for this one to group.
    if (&column.GetQuery() != &query) return;
    std::vector<FieldRef*> const& groups = query.GetGroupColumns();
    bool const isGrouped = std::any_of(groups.begin(), groups.end(),
                                       [&](FieldRef const* group) { return group->IsSameColumn(column); });
    if (!isGrouped) Fail(at, kNotGrouped);
  };
  auto const checkAll = [&](Expression& expression) {
    expression.ForEach([&](Expression& part) {
      if (auto const* const column = dynamic_cast<FieldRef*>(&part)) check(*column);
    });
  };
  for (Expression* const output : query.GetOutputs()) checkAll(*output);
  for (Expression* const condition : having) checkAll(*condition);
  for (FieldRef const* const column : mScope->references) check(*column);
}

// --- Order and limits --------------------------------------------------------------------------------------

// By the name of a column, or by its number. A name with a repetition is one of the table: the result has no other repetitions.
bool VQLSQLSemanticAnalyzer::FindOutput(RowQuery& query, OrderItem const& item, std::size_t& column) {
  ExprNode const& node = *item.value;
  std::vector<RowQuery::Column> const& columns = query.GetColumns();
  if (IsConstant(node)) {
    Value const& ordinal = MakeConstant(node).GetValue();
    std::size_t number = 0;
    bool const isNumber = ordinal.GetType() == kDataNumber && ReadCount(ordinal.GetNumber(), number);
    // Counts from 1 and only over what the user sees: of three columns, 3 becomes 2, while 0, 4
    // and a text fail.
    if (!isNumber || number < 1 || number > columns.size())
      Fail(*item.token, kBadOrdinal, {ordinal.AsText()});
    column = number - 1;
    return true;
  }
  if (node.kind != ExprNode::kColumn || node.table || node.subscript) return false;
  unistring const name = Unquote(node.token->text);
  std::size_t found = 0;
  for (std::size_t i = 0; i < columns.size(); ++i) {
    if (!columns[i].name.CaseInsensitiveEqual(name)) continue;
    column = i;
    ++found;
  }
  // None found isn't an error yet: AddOrder goes on to make an expression of the item, and a union
  // reports it.
  if (found > 1) Fail(*node.token, kAmbiguousColumn, {name});
  return found == 1;
}

void VQLSQLSemanticAnalyzer::AddOrder(OrderItem const& item) {
  SelectQuery& query = mScope->query;
  std::size_t column = 0;
  if (!FindOutput(query, item, column)) {
    Expression& value = MakeOutput(*item.value, *item.token);
    auto const* const reference = dynamic_cast<FieldRef*>(&value);
    std::vector<Expression*> const& outputs = query.GetOutputs();
    // ORDER BY t.name after SELECT name uses the output that is there. ORDER BY age adds one
    // without an entry in GetColumns, so rows are sorted by it but it isn't shown.
    auto const known = std::find_if(outputs.begin(), outputs.end(), [&](Expression* output) {
      auto const* const other = dynamic_cast<FieldRef*>(output);
      return reference && other && reference->IsSameColumn(*other);
    });
    column =
        known == outputs.end() ? query.AddOutput(value) : static_cast<std::size_t>(known - outputs.begin());
  }
  query.AddOrder({column, item.isDescending});
}

void VQLSQLSemanticAnalyzer::SetLimit(RowQuery& query, ResultNode const& result) {
  RowQuery::Limit limit;
  if (result.offset && !ReadCount(FixPt(result.offsetCount->text, GetSqlLocale()), limit.offset))
    Fail(*result.offset, kBadOffset);
  if (result.fetch) {
    if (result.hasTies && !query.HasOrder()) FailToRead(*result.fetch, kTiesWithoutOrder);
    limit.count = result.fetchCount ? FixPt(result.fetchCount->text, GetSqlLocale()) : FixPt(1);
    std::size_t whole = 0;
    // A percentage may be a fraction, so 2.5 PERCENT passes and 2.5 ROWS fails; zero fails for
    // both.
    bool const isValid = result.isPercent ? limit.count.LastParsingResults() == FixPt::kNumber
                                          : !result.fetchCount || ReadCount(limit.count, whole);
    if (!isValid || limit.count.IsZero()) Fail(*result.fetch, kBadFetch);
    // From 100 percent on nothing is cut off, so the count is dropped along with percent and ties,
    // and only the offset stays.
    limit.hasCount = !result.isPercent || limit.count < FixPt(100);
    limit.isPercent = limit.hasCount && result.isPercent;
    limit.hasTies = limit.hasCount && result.hasTies;
  }
  query.SetLimit(limit);
}

// Rows that are records can be locked, and changed where a cursor stands.
void VQLSQLSemanticAnalyzer::AddRowIds(bool isNeeded) {
  if (!isNeeded && !mCursors) return;
  SelectQuery& query = mScope->query;
  TableInfo& table = *query.GetTables()[0];
  std::vector<Expression*> const& outputs = query.GetOutputs();
  bool const arePlain = std::all_of(outputs.begin(), outputs.end(), [](Expression* output) {
    auto const* const column = dynamic_cast<FieldRef*>(output);
    return column && column->GetColumn().kind == TableInfo::Column::kField && !column->HasDynamicRepetition();
  });
  // A row must stand for one record: a single table that is no system table, no groups, no
  // DISTINCT, only plain fields. An output added for ordering makes the two sizes differ and rules
  // it out too.
  bool const areRecords = query.GetTables().size() == 1 && !table.IsSystemTable() && !query.IsGrouped() &&
                          !query.IsDistinct() && arePlain && outputs.size() == query.GetColumns().size();
  // The cast needs a SelectStatement, which MakeSelectStatement has set before it gives MakeSelect
  // a result.
  auto& statement = static_cast<SelectStatement&>(*mStatement);
  // Goes behind the visible columns, and the statement keeps its place.
  if (areRecords) statement.SetRowIdColumn(query.AddOutput(Refer(table, table.GetRowId(), *mScope)));
  if (isNeeded) statement.LockRows(areRecords ? &table : nullptr);
}

}  // namespace VQL
