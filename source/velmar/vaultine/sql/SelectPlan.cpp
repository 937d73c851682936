#include "vaultine/sql/SelectPlan.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "vaultine/sql/SelectQuery.h"

namespace VQL {

namespace {

constexpr double kManyRows = 1000;

void CollectTables(std::vector<SelectJoin> const& joins, std::vector<TableInfo*>& tables) {
  for (SelectJoin const& join : joins) {
    if (join.table) tables.push_back(join.table);
    CollectTables(join.outer, tables);
  }
}

}  // namespace

// --- What expressions need ---------------------------------------------------------------------------------

SelectPlanner::Mask SelectPlanner::GetBit(TableInfo const& table) const {
  auto const& tables = mQuery.GetTables();
  auto const found =
      std::find_if(tables.begin(), tables.end(), [&](auto const& own) { return own.get() == &table; });
  return found == tables.end() ? 0 : Mask{1} << (found - tables.begin());
}

SelectPlanner::Mask SelectPlanner::GetTables(Expression& expression) const {
  Mask tables = 0;
  expression.ForEach([&](Expression& part) {
    if (auto const* const column = dynamic_cast<FieldRef*>(&part)) tables |= GetBit(column->GetTable());
    if (RowQuery const* const query = part.GetSubQuery()) {
      for (TableInfo const* const table : query->GetOuterTables()) tables |= GetBit(*table);
    }
  });
  return tables;
}

SelectPlanner::Mask SelectPlanner::GetTables(SelectJoin const& join) const {
  Mask tables = join.table ? GetBit(*join.table) : 0;
  for (SelectJoin const& inner : join.outer) tables |= GetTables(inner);
  return tables;
}

DBError SelectPlanner::CheckFields(std::vector<Expression*> const& conditions,
                                   std::vector<SelectJoin> const& joins) const {
  DBError error;
  for (Expression* const condition : conditions) {
    condition->ForEach([&](Expression& part) {
      auto const* const reference = dynamic_cast<FieldRef*>(&part);
      DBField const* const field = reference ? reference->GetColumn().field.get() : nullptr;
      if (error != 0 || !field || field->GetAccessLevel() != DBField::kNoAccess) return;
      TableInfo const& table = reference->GetTable();
      error = DBError(DBFieldError(kErrorNoReadAccess, table.GetFileUser(),
                                   DBFieldSpec(table.GetKey(), field->GetKey())));
    });
  }
  for (SelectJoin const& join : joins) {
    if (error == 0) error = CheckFields(join.on, join.outer);
  }
  return error;
}

// --- The order of the tables -------------------------------------------------------------------------------

std::vector<SelectLevel> SelectPlanner::Plan(std::vector<SelectJoin> const& joins,
                                             std::vector<Expression*> const& conditions) {
  std::vector<SelectJoin const*> all;
  for (SelectJoin const& join : joins) all.push_back(&join);
  std::vector<Condition> conjuncts;
  for (Expression* const condition : conditions) conjuncts.push_back({condition, GetTables(*condition)});
  return Plan(std::move(all), std::move(conjuncts), 0);
}

// Whether a condition leaves a few of its rows for each combination of those that are known.
bool SelectPlanner::IsTied(TableInfo& table, std::vector<Condition> const& conditions, Mask known) const {
  return std::any_of(conditions.begin(), conditions.end(), [&](Condition const& condition) {
    RowSource::Criterion criterion;
    return (condition.tables & GetBit(table)) != 0 && (condition.tables & known) != 0 &&
           GetCriterion(*condition.expression, table, known, criterion) && !criterion.values.empty();
  });
}

// Tables come as they were written, unless another one leaves far fewer rows to be looked at. One that is tied to none
// before it multiplies their rows, and waits for those that are; so the first one is none that an outer join can tie.
SelectPlanner::Choice SelectPlanner::ChooseTable(std::vector<SelectJoin const*> const& joins,
                                                 std::vector<Condition> const& conditions, Mask known) const {
  Mask outer = 0;
  for (SelectJoin const* const join : joins) outer |= join->table ? 0 : GetTables(*join);
  auto const waitsForOuter = [&](TableInfo const& table) {
    return std::any_of(conditions.begin(), conditions.end(), [&](Condition const& condition) {
      return (condition.tables & GetBit(table)) != 0 && (condition.tables & outer) != 0;
    });
  };
  Choice best;
  for (SelectJoin const* const join : joins) {
    if (!join->table) continue;
    Choice one;
    one.join = join;
    one.rows = ChooseRows(*join->table, conditions, known, one.criterion, one.isHashed);
    one.fits = known == 0 ? !waitsForOuter(*join->table) : IsTied(*join->table, conditions, known);
    bool const isBetter =
        one.fits == best.fits ? best.rows >= kManyRows && one.rows * 8 <= best.rows : one.fits;
    if (!best.join || isBetter) best = std::move(one);
  }
  return best;
}

// They keep all rows that there are, and come when the tables that they need are known.
SelectJoin const* SelectPlanner::ChooseOuterJoin(std::vector<SelectJoin const*> const& joins, Mask known,
                                                 bool mustBeTied) const {
  auto const found = std::find_if(joins.begin(), joins.end(), [&](SelectJoin const* join) {
    if (join->table) return false;
    Mask needed = 0;
    for (Expression* const condition : join->on) needed |= GetTables(*condition);
    return (needed & ~known & ~GetTables(*join)) == 0 && (!mustBeTied || (needed & known) != 0);
  });
  return found == joins.end() ? nullptr : *found;
}

std::vector<SelectLevel> SelectPlanner::Plan(std::vector<SelectJoin const*> joins,
                                             std::vector<Condition> conditions, Mask known) {
  std::vector<SelectLevel> levels;
  while (!joins.empty()) {
    Choice choice = ChooseTable(joins, conditions, known);
    if (!choice.fits) {
      SelectJoin const* const outer = ChooseOuterJoin(joins, known, choice.join != nullptr);
      if (outer) choice.join = outer;
    }
    SelectJoin const& join = choice.join ? *choice.join : *joins[0];
    joins.erase(std::find(joins.begin(), joins.end(), &join));
    SelectLevel& level = levels.emplace_back();
    if (join.table) {
      level.table = join.table;
      level.rows = std::make_unique<RowSource>(*join.table);
      if (choice.criterion.column && choice.isHashed) {
        level.rows->UseValues(std::move(choice.criterion));
      } else if (choice.criterion.column) {
        level.rows->Use(std::move(choice.criterion));
      }
    } else {
      std::vector<SelectJoin const*> inner;
      for (SelectJoin const& part : join.outer) inner.push_back(&part);
      std::vector<Condition> on;
      for (Expression* const condition : join.on) on.push_back({condition, GetTables(*condition)});
      level.outer = Plan(std::move(inner), std::move(on), known);
      CollectTables(join.outer, level.outerTables);
    }
    known |= GetTables(join);
    auto const isReady = [known](Condition const& condition) { return (condition.tables & ~known) == 0; };
    for (Condition const& condition : conditions) {
      if (isReady(condition)) level.conditions.push_back(condition.expression);
    }
    std::erase_if(conditions, isReady);
  }
  return levels;
}

// --- The rows of a table -----------------------------------------------------------------------------------

bool SelectPlanner::IsKnown(Expression& expression, TableInfo const& table, Mask known) const {
  Mask const tables = GetTables(expression);
  return (tables & GetBit(table)) == 0 && (tables & ~known) == 0;
}

bool SelectPlanner::GetCriterion(Expression& expression, TableInfo& table, Mask known,
                                 RowSource::Criterion& criterion) const {
  auto const isOwnColumn = [&](Expression* operand) {
    auto const* const column = dynamic_cast<FieldRef*>(operand);
    return column && &column->GetTable() == &table && !column->HasDynamicRepetition() &&
           column->GetColumn().repetitions == 1 && column->GetColumn().kind != TableInfo::Column::kRowModId;
  };
  auto const columnOf = [](Expression* operand) { return &static_cast<FieldRef*>(operand)->GetColumn(); };
  if (auto* const list = dynamic_cast<Quantified*>(&expression)) {
    if (!list->IsList() || !isOwnColumn(&list->GetValue())) return false;
    criterion.column = columnOf(&list->GetValue());
    criterion.values = list->GetOthers();
    return std::all_of(criterion.values.begin(), criterion.values.end(),
                       [&](Expression* value) { return IsKnown(*value, table, known); });
  }
  auto const* const comparison = dynamic_cast<Expr*>(&expression);
  if (!comparison) return false;
  ExprType type = comparison->GetExprType();
  std::vector<Expression*> const& operands = comparison->GetArgs();
  if (type == kBetween) {
    if (!isOwnColumn(operands[0]) || !IsKnown(*operands[1], table, known) ||
        !IsKnown(*operands[2], table, known))
      return false;
    criterion.column = columnOf(operands[0]);
    criterion.low = operands[1];
    criterion.high = operands[2];
    return true;
  }
  if (Expr::TransposeType(type) == kNoExprType || type == kNotEqual) return false;
  criterion.convertsValues = isOwnColumn(operands[0]) && IsKnown(*operands[1], table, known);
  Expression* const column = operands[criterion.convertsValues ? 0 : 1];
  Expression* const value = operands[criterion.convertsValues ? 1 : 0];
  if (!isOwnColumn(column) || !IsKnown(*value, table, known)) return false;
  if (!criterion.convertsValues) type = Expr::TransposeType(type);
  criterion.column = columnOf(column);
  if (type == kEqual) {
    criterion.values = {value};
  } else {
    (type == kLess || type == kLessEqual ? criterion.high : criterion.low) = value;
  }
  return true;
}

// Conditions that give both ends of a range are taken together.
double SelectPlanner::ChooseRows(TableInfo& table, std::vector<Condition> const& conditions, Mask known,
                                 RowSource::Criterion& best, bool& isHashed) const {
  auto const all = static_cast<double>(RowSource(table).GetRowCount());
  if (table.IsSystemTable()) return all;
  double least = all;
  std::vector<RowSource::Criterion> ranges;
  for (Condition const& condition : conditions) {
    RowSource::Criterion criterion;
    if (!GetCriterion(*condition.expression, table, known, criterion)) continue;
    if (criterion.values.empty()) {
      auto const other = std::find_if(ranges.begin(), ranges.end(), [&](RowSource::Criterion const& range) {
        return range.column == criterion.column && range.convertsValues == criterion.convertsValues &&
               !(range.low && criterion.low) && !(range.high && criterion.high);
      });
      if (other != ranges.end()) {
        (criterion.low ? other->low : other->high) = criterion.low ? criterion.low : criterion.high;
        criterion = *other;
      } else {
        ranges.push_back(criterion);
      }
    }
    // An external database is fast to answer, but not thousands of times.
    bool const looksOutside = (condition.tables & ~GetBit(table)) != 0;
    bool const isSlow = looksOutside && criterion.column->field && table.GetProxy().IsForeignTable();
    double const rows = isSlow ? -1 : RowSource::Estimate(table, criterion, all);
    bool const needsHash =
        rows < 0 && criterion.values.size() == 1 && criterion.column->field && looksOutside;
    if (rows < 0 && !needsHash) continue;
    if ((needsHash ? all / 2 : rows) >= least) continue;
    least = needsHash ? all / 2 : rows;
    best = std::move(criterion);
    isHashed = needsHash;
  }
  return least;
}

}  // namespace VQL
