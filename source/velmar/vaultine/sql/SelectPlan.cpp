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

// Whether the value is NULL when all columns of these tables are.
bool SelectPlanner::IsNullWith(Expression& value, Mask tables) const {
  if (auto const* const column = dynamic_cast<FieldRef*>(&value))
    return (GetBit(column->GetTable()) & tables) != 0;
  auto const* const function = dynamic_cast<Expr*>(&value);
  return function && function->IsNullWithAnyOperand() &&
         std::any_of(function->GetArgs().begin(), function->GetArgs().end(),
                     [&](Expression* operand) { return IsNullWith(*operand, tables); });
}

// Whether it can't hold when all columns of these tables are NULL.
bool SelectPlanner::RejectsNulls(Expression& condition, Mask tables) const {
  if (auto const* const list = dynamic_cast<Quantified*>(&condition))
    return !list->MayHoldForNull() && IsNullWith(list->GetValue(), tables);
  auto const* const test = dynamic_cast<Expr*>(&condition);
  if (!test) return false;
  std::vector<Expression*> const& operands = test->GetArgs();
  auto const rejects = [&](Expression* operand) { return RejectsNulls(*operand, tables); };
  auto const isNull = [&](Expression* operand) { return IsNullWith(*operand, tables); };
  switch (test->GetExprType()) {
    case kAnd:
      return std::any_of(operands.begin(), operands.end(), rejects);
    case kOr:
      return std::all_of(operands.begin(), operands.end(), rejects);
    case kNotBetween:
    case kIsNotNull:
    case kIsTrue:
    case kIsFalse:
      return isNull(operands[0]);
    case kEqual:
    case kNotEqual:
    case kLess:
    case kLessEqual:
    case kGreater:
    case kGreaterEqual:
    case kLike:
    case kPart:
    case kBetween:
      return std::any_of(operands.begin(), operands.end(), isNull);
    default:
      return false;
  }
}

// An outer join whose NULLs no condition lets pass is a plain one, whose tables may come in any order.
void SelectPlanner::JoinPlainly(std::vector<SelectJoin const*>& joins,
                                std::vector<Condition>& conditions) const {
  for (std::size_t i = 0; i < joins.size();) {
    SelectJoin const& join = *joins[i];
    bool const isPlain =
        !join.table && std::any_of(conditions.begin(), conditions.end(),
                                   [&, tables = GetTables(join)](Condition const& condition) {
                                     return RejectsNulls(*condition.expression, tables);
                                   });
    if (!isPlain) {
      ++i;
      continue;
    }
    for (Expression* const condition : join.on) conditions.push_back({condition, GetTables(*condition)});
    joins.erase(joins.begin() + static_cast<std::ptrdiff_t>(i));
    for (SelectJoin const& part : join.outer)
      joins.insert(joins.begin() + static_cast<std::ptrdiff_t>(i++), &part);
    i = 0;  // its conditions may do the same to others
  }
}

// Whether a table to come leads to a few of its rows by a condition that is no help the other way: "a.x + 1 = b.y" finds rows of b.
bool SelectPlanner::WaitsForOthers(TableInfo& table, std::vector<SelectJoin const*> const& joins,
                                   std::vector<Condition> const& conditions, Mask known) const {
  return std::any_of(conditions.begin(), conditions.end(), [&](Condition const& condition) {
    auto const finds = [&](TableInfo& wanted) {
      RowSource::Criterion criterion;
      return GetCriterion(*condition.expression, wanted, known | (condition.tables & ~GetBit(wanted)),
                          criterion) &&
             !criterion.values.empty();
    };
    Mask const others = condition.tables & ~known & ~GetBit(table);
    if (others == 0 || others == (condition.tables & ~known) || !finds(table)) return false;
    return std::none_of(joins.begin(), joins.end(), [&](SelectJoin const* join) {
      return join->table && (GetBit(*join->table) & others) != 0 && finds(*join->table);
    });
  });
}

SelectPlanner::Tie SelectPlanner::GetTie(TableInfo& table, std::vector<Condition> const& conditions,
                                         Mask known) const {
  Mask const own = GetBit(table);
  Tie tie = kUntied;
  for (Condition const& condition : conditions) {
    if ((condition.tables & own) == 0) continue;
    RowSource::Criterion criterion;
    bool const isReady = (condition.tables & ~known & ~own) == 0;
    if (isReady && (condition.tables & known) != 0 &&
        GetCriterion(*condition.expression, table, known, criterion) && !criterion.values.empty())
      return kTied;
    tie = std::max(tie, isReady ? kFiltered : kTiedLater);
  }
  return tie;
}

// Tables come as they were written, unless another one leaves far fewer rows to be looked at. One that is tied to none
// before it multiplies their rows, and waits for those that are; so the first one is none that an outer join can tie.
SelectPlanner::Choice SelectPlanner::ChooseTable(std::vector<SelectJoin const*> const& joins,
                                                 std::vector<Condition> const& conditions, Mask known) const {
  Mask outer = 0;
  Mask neededByOuter = 0;
  for (SelectJoin const* const join : joins) {
    if (join->table) continue;
    outer |= GetTables(*join);
    for (Expression* const condition : join->on) neededByOuter |= GetTables(*condition);
  }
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
    one.tie = GetTie(*join->table, conditions, known);
    if ((neededByOuter & GetBit(*join->table)) != 0) one.tie = std::max(one.tie, kTiedLater);
    if (known == 0) one.tie = waitsForOuter(*join->table) ? kUntied : one.tie == kUntied ? kTiedLater : kTied;
    if (joins.size() > 1 && (known == 0 || one.tie != kTied) &&
        WaitsForOthers(*join->table, joins, conditions, known))
      one.tie = kUntied;
    bool const isBetter =
        one.tie == best.tie ? best.rows >= kManyRows && one.rows * 8 <= best.rows : one.tie > best.tie;
    if (!best.join || isBetter) best = std::move(one);
  }
  return best;
}

// They keep all rows that there are, and come when the tables that they need are known.
SelectJoin const* SelectPlanner::ChooseOuterJoin(std::vector<SelectJoin const*> const& joins,
                                                 std::vector<Condition> const& conditions, Mask known,
                                                 bool mustBeTied) const {
  auto const found = std::find_if(joins.begin(), joins.end(), [&](SelectJoin const* join) {
    if (join->table) return false;
    Mask const own = GetTables(*join);
    Mask needed = 0;
    for (Expression* const condition : join->on) needed |= GetTables(*condition);
    bool const isTied =
        (needed & known) != 0 || std::any_of(conditions.begin(), conditions.end(), [&](Condition const& one) {
          return (one.tables & own) != 0 && (one.tables & known) != 0 && (one.tables & ~known & ~own) == 0;
        });
    return (needed & ~known & ~own) == 0 && (!mustBeTied || isTied);
  });
  return found == joins.end() ? nullptr : *found;
}

std::vector<SelectLevel> SelectPlanner::Plan(std::vector<SelectJoin const*> joins,
                                             std::vector<Condition> conditions, Mask known) {
  JoinPlainly(joins, conditions);
  std::vector<SelectLevel> levels;
  while (!joins.empty()) {
    Choice choice = ChooseTable(joins, conditions, known);
    if (choice.tie != kTied) {
      SelectJoin const* const outer = ChooseOuterJoin(joins, conditions, known, choice.join != nullptr);
      if (outer) choice.join = outer;
    }
    SelectJoin const& join = choice.join ? *choice.join : *joins[0];
    joins.erase(std::find(joins.begin(), joins.end(), &join));
    SelectLevel& level = levels.emplace_back(join.table ? SelectLevel() : PlanOuterJoin(join, known));
    if (join.table) {
      level.table = join.table;
      level.rows = std::make_unique<RowSource>(*join.table);
      if (choice.criterion.column && choice.isHashed) {
        level.rows->UseValues(std::move(choice.criterion));
      } else if (choice.criterion.column) {
        level.rows->Use(std::move(choice.criterion));
      }
    }
    known |= GetTables(join);
    auto const isReady = [known](Condition const& condition) { return (condition.tables & ~known) == 0; };
    for (Condition const& condition : conditions) {
      bool const isGeneral = join.table && (condition.tables & GetBit(*join.table)) == 0;
      if (isReady(condition)) (isGeneral ? level.general : level.conditions).push_back(condition.expression);
    }
    std::erase_if(conditions, isReady);
  }
  return levels;
}

SelectLevel SelectPlanner::PlanOuterJoin(SelectJoin const& join, Mask known) {
  SelectLevel level;
  std::vector<SelectJoin const*> inner;
  for (SelectJoin const& part : join.outer) inner.push_back(&part);
  std::vector<Condition> on;
  for (Expression* const condition : join.on) on.push_back({condition, GetTables(*condition)});
  level.outer = Plan(inner, on, known);
  CollectTables(join.outer, level.outerTables);
  if (SearchesFor(level.outer, known) || HasInnerJoinWith(join, known)) return level;
  auto const own = std::stable_partition(
      on.begin(), on.end(), [known](Condition const& condition) { return (condition.tables & known) != 0; });
  for (auto condition = on.begin(); condition != own; ++condition)
    level.askedOfKept.push_back(condition->expression);
  level.kept = Plan(std::move(inner), {own, on.end()}, 0);
  return level;
}

// Whether an outer join within this one asks for tables outside of both.
bool SelectPlanner::HasInnerJoinWith(SelectJoin const& join, Mask tables) const {
  return std::any_of(join.outer.begin(), join.outer.end(), [&](SelectJoin const& inner) {
    return HasInnerJoinWith(inner, tables) ||
           std::any_of(inner.on.begin(), inner.on.end(),
                       [&](Expression* condition) { return (GetTables(*condition) & tables) != 0; });
  });
}

// Whether they find a few of their rows by values of the tables that are known. A range with one end still has many, which counts
// when others are joined to them.
bool SelectPlanner::SearchesFor(std::vector<SelectLevel> const& levels, Mask known) const {
  auto const isOutside = [&](Expression* value) { return value && (GetTables(*value) & known) != 0; };
  return std::any_of(levels.begin(), levels.end(), [&](SelectLevel const& level) {
    if (!level.rows) return SearchesFor(level.outer, known);
    RowSource::Criterion const& criterion = level.rows->GetCriterion();
    int const ends = isOutside(criterion.low) + isOutside(criterion.high);
    return ends == 2 || (ends == 1 && levels.size() == 1) ||
           std::any_of(criterion.values.begin(), criterion.values.end(), isOutside);
  });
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
  if (type == kOr) {  // of values of one column it is a list
    return std::all_of(operands.begin(), operands.end(), [&](Expression* operand) {
      RowSource::Criterion one;
      bool const asksForValues = GetCriterion(*operand, table, known, one) && !one.values.empty();
      bool const isFirst = !criterion.column;
      if (!asksForValues ||
          (!isFirst && (one.column != criterion.column || one.convertsValues != criterion.convertsValues)))
        return false;
      criterion.column = one.column;
      criterion.convertsValues = one.convertsValues;
      criterion.values.insert(criterion.values.end(), one.values.begin(), one.values.end());
      return true;
    });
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
  std::vector<RowSource::Criterion> rivals;  // of the best one, which seem to leave as many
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
    double const left = needsHash ? all / 2 : rows;
    // What an index has counted is no guess, and worth no look at the rows.
    bool const isGuess = criterion.column->field && !criterion.column->field->HasOptions(DBField::kIndexed);
    if (isGuess && left == least && needsHash == isHashed && !best.values.empty() &&
        !criterion.values.empty())
      rivals.push_back(criterion);
    if (left >= least) continue;
    least = left;
    best = std::move(criterion);
    isHashed = needsHash;
    rivals.clear();
  }
  // A look at some rows must ask neither a host nor a formula, which may run statements of its own.
  DBTableProxy const& proxy = table.GetProxy();
  bool const isLocal = !proxy.GetFileUser().IsRemote() && !proxy.IsForeignTable();
  if (rivals.empty() || all < kManyRows || !isLocal || table.ChecksRows()) return least;
  double fewest = RowSource::CountAlike(table, *best.column, all);
  for (RowSource::Criterion& rival : rivals) {
    double const alike = RowSource::CountAlike(table, *rival.column, all);
    if (alike >= fewest) continue;
    fewest = alike;
    best = std::move(rival);
  }
  return least;
}

}  // namespace VQL
