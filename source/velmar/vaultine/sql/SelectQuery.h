#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "vaultine/sql/RowQuery.h"
#include "vaultine/sql/SelectPlan.h"

namespace VQL {

// A SELECT: it goes through the tables one within the other, each by the shortest way to the rows that suit
// those outside of it, and makes a row of its results for each combination that passes, or for each group.
class SelectQuery final : public RowQuery {
public:
  static constexpr std::size_t kMaxTables = 31;

  using RowQuery::RowQuery;

  std::vector<std::unique_ptr<TableInfo>>& GetTables() noexcept { return mTables; }
  void AddJoin(SelectJoin join) { mJoins.push_back(std::move(join)); }
  void AddCondition(Expression& condition) { mConditions.push_back(&condition); }
  // By whoever only asks whether there is a row for which it holds. Others may still come.
  void SetDecisive(Expression& condition) noexcept { mDecisive = &condition; }

  // Columns that are shown come first, and the names and types of RowQuery belong to them; others are there
  // to sort by.
  std::size_t AddOutput(Expression& value) {
    mOutputs.push_back(&value);
    return mOutputs.size() - 1;
  }
  std::vector<Expression*> const& GetOutputs() const noexcept { return mOutputs; }
  void AddAggregate(Aggregate& aggregate) { mAggregates.push_back(&aggregate); }
  bool HasAggregates() const noexcept { return !mAggregates.empty(); }
  void AddGroupColumn(FieldRef& column) { mGroupBy.push_back(&column); }
  std::vector<FieldRef*> const& GetGroupColumns() const noexcept { return mGroupBy; }
  void AddGroupCondition(Expression& condition) { mGroupConditions.push_back(&condition); }
  bool IsGrouped() const noexcept {
    return HasAggregates() || !mGroupBy.empty() || !mGroupConditions.empty();
  }

  DBError Prepare() override;

protected:
  int Gather(std::size_t most) override;

private:
  static constexpr std::size_t kFew = 100;

  int RunLevels(std::vector<SelectLevel>& levels, std::size_t at, SelectStep next);
  int RunTable(std::vector<SelectLevel>& levels, std::size_t at, SelectStep next);
  RowSource* FindSearched(std::vector<SelectLevel>& levels, std::size_t at) const;
  int RunTogether(std::vector<SelectLevel>& levels, std::size_t at, RowSource& searched, SelectStep next);
  int EnterRow(SelectLevel& level, bool& passes);
  int RunOuterJoin(std::vector<SelectLevel>& levels, std::size_t at, SelectStep next);
  void KeepJoin(SelectLevel& level);
  int RunKept(SelectLevel const& level, SelectStep next);
  static void ForgetKept(std::vector<SelectLevel>& levels);
  bool WantsFew() const noexcept { return !IsGrouped() && !HasOrder() && mMost < kFew; }
  int Passes(std::vector<Expression*> const& conditions, bool& passes);
  int AddRow();
  void SkipBehindKept();
  int SolveOutputs(Value* row, std::size_t from, std::size_t to);  // in their order
  void ExpectColumns();
  void FindShownLevels();
  int CheckTables() const;
  int GatherGroups();
  bool CountsAllRows() const;

  std::vector<std::unique_ptr<TableInfo>> mTables;
  std::vector<SelectJoin> mJoins;
  std::vector<Expression*> mConditions;
  Expression* mDecisive = nullptr;
  bool mFindsDecisive = false;  // and no other rows
  std::vector<Expression*> mOutputs;
  std::vector<Aggregate*> mAggregates;
  std::vector<FieldRef*> mGroupBy;
  std::vector<Expression*> mGroupConditions;
  std::vector<SelectLevel> mPlan;
  std::size_t mShownLevels = 0;  // the rows of later ones only decide whether those of these are results
  std::vector<std::size_t> mOutputOrder;  // those by which rows are sorted come first
  bool mReadsRestLater = false;           // of the columns, for rows that stay
  std::size_t mMost = 0;
  Value mTest;
};

}  // namespace VQL
