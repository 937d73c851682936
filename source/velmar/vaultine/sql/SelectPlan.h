#pragma once

#include <memory>
#include <vector>

#include "vaultine/sql/RowSource.h"
#include "vaultine/sql/SavedJoin.h"

namespace VQL {

class SelectQuery;

// What is done with each combination of rows: an error code, or 0 to go on. Lives as long as what it calls.
class SelectStep {
public:
  template <class Step>
  SelectStep(Step const& step) noexcept
      : mObject(&step), mCall([](void const* object) { return (*static_cast<Step const*>(object))(); }) {}
  int operator()() const { return mCall(mObject); }

private:
  void const* mObject;
  int (*mCall)(void const*);
};

// What a FROM clause joins: a table, or for each row before it all that match it in some tables, and NULLs
// when nothing does.
struct SelectJoin {
  TableInfo* table = nullptr;
  std::vector<SelectJoin> outer;
  std::vector<Expression*> on;
};

// One step of a plan. For each combination of rows of the steps before it, it goes through the rows of a
// table, or of the tables of an outer join.
struct SelectLevel {
  TableInfo* table = nullptr;
  std::unique_ptr<RowSource> rows;
  std::vector<SelectLevel> outer;
  std::vector<TableInfo*> outerTables;
  std::vector<Expression*> conditions;  // that can be decided here and not before
  std::vector<Expression*> general;  // the same for all rows of the table: they ask for none of its columns
  bool isGeneralKnown = false;

  // An outer join that looks at the same rows for each row before it keeps them after a while. This plan finds them, and the
  // rest of its conditions is asked each time.
  std::vector<SelectLevel> kept;
  std::vector<Expression*> askedOfKept;
  std::unique_ptr<SavedJoin> saved;
  std::size_t runs = 0;
};

// Chooses the order of the tables, and an index for each that helps.
class SelectPlanner {
public:
  explicit SelectPlanner(SelectQuery& query) noexcept : mQuery(query) {}
  // 202 with the field in it: its user may not read one that decides about rows.
  DBError CheckFields(std::vector<Expression*> const& conditions, std::vector<SelectJoin> const& joins) const;
  std::vector<SelectLevel> Plan(std::vector<SelectJoin> const& joins,
                                std::vector<Expression*> const& conditions);

private:
  using Mask = std::uint64_t;  // a bit for each table of the query
  struct Condition {
    Expression* expression;
    Mask tables;
  };
  // What is asked of a table when others are known: the more, the sooner it comes.
  enum Tie : std::uint8_t {
    kUntied,
    kTiedLater,  // with tables that are still to come
    kFiltered,   // a condition can be decided once it is there
    kTied,       // one leaves a few of its rows for each combination of those that are known
  };
  // What may come next, and how its rows are found.
  struct Choice {
    SelectJoin const* join = nullptr;
    double rows = 0;
    Tie tie = kUntied;
    RowSource::Criterion criterion;
    bool isHashed = false;
  };
  bool IsNullWith(Expression& value, Mask tables) const;
  bool RejectsNulls(Expression& condition, Mask tables) const;
  void JoinPlainly(std::vector<SelectJoin const*>& joins, std::vector<Condition>& conditions) const;
  Mask GetBit(TableInfo const& table) const;
  Mask GetTables(Expression& expression) const;
  Mask GetTables(SelectJoin const& join) const;
  std::vector<SelectLevel> Plan(std::vector<SelectJoin const*> joins, std::vector<Condition> conditions,
                                Mask known);
  bool WaitsForOthers(TableInfo& table, std::vector<SelectJoin const*> const& joins,
                      std::vector<Condition> const& conditions, Mask known) const;
  Tie GetTie(TableInfo& table, std::vector<Condition> const& conditions, Mask known) const;
  Choice ChooseTable(std::vector<SelectJoin const*> const& joins, std::vector<Condition> const& conditions,
                     Mask known) const;
  SelectJoin const* ChooseOuterJoin(std::vector<SelectJoin const*> const& joins,
                                    std::vector<Condition> const& conditions, Mask known,
                                    bool mustBeTied) const;
  double ChooseRows(TableInfo& table, std::vector<Condition> const& conditions, Mask known,
                    RowSource::Criterion& best, bool& isHashed) const;
  bool GetCriterion(Expression& expression, TableInfo& table, Mask known,
                    RowSource::Criterion& criterion) const;
  bool IsKnown(Expression& expression, TableInfo const& table, Mask known) const;
  SelectLevel PlanOuterJoin(SelectJoin const& join, Mask known);
  bool HasInnerJoinWith(SelectJoin const& join, Mask tables) const;
  bool SearchesFor(std::vector<SelectLevel> const& levels, Mask known) const;

  SelectQuery& mQuery;
};

}  // namespace VQL
